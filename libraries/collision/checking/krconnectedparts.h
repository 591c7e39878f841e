// Surfaces parted into those that hang together: where nothing touches one, all of it lies on the same side.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "cadcam/spatial/krtriangletree.h"

namespace cc {

class krConnectedParts {
 public:
  using Box = cadcam::kr3dBoundingBox<double>;

  krConnectedParts() = default;
  // Triangles hang together where they have a corner in common.
  explicit krConnectedParts(const std::vector<cadcam::krTriangleCorners>& triangles);

  // Hands over the parts that lie in a box, as the rising numbers of their triangles; visit(numbers) returns
  // true to stop. Returns whether it was stopped.
  template <class Visitor>
  bool VisitWithin(const Box& box, const Visitor& visit) const {
    const auto isReaching = [&](const Box& other) {
      return other.min.x <= box.max.x && other.min.y <= box.max.y && other.min.z <= box.max.z &&
             other.max.x >= box.min.x && other.max.y >= box.min.y && other.max.z >= box.min.z;
    };
    return tree_.Visit(isReaching, [&](const Part& part) {
      const auto& [low, high] = part.box;
      const bool isWithin = low.x >= box.min.x && low.y >= box.min.y && low.z >= box.min.z &&
                            high.x <= box.max.x && high.y <= box.max.y && high.z <= box.max.z;
      return isWithin && visit(std::span(numbers_).subspan(part.first, part.count));
    });
  }

 private:
  struct Part {
    Box box;
    uint32_t first = 0, count = 0;
  };

  std::vector<uint32_t> numbers_;  // part by part
  cadcam::krBinarySpatialTree<Part, Box> tree_;
};

}  // namespace cc
