/*
 * Splits a triangle mesh into the surfaces that hang together and lays them out for box queries.
 * FindParts joins triangles by equal corners. The constructor then sorts the triangle numbers part
 * by part into one array and gives the tree each part's box with its range of that array, which
 * VisitWithin hands out.
 */
#include "collision/checking/krconnectedparts.h"

#include "cadcam/mesh/findequalpoints.h"
#include "misc/krdisjointsets.h"
#include "platform/os/largepages.h"

namespace cc {

namespace {

// For each triangle its part, and how many there are. Parts are numbered by their first triangles.
std::pair<std::vector<uint32_t>, uint32_t> FindParts(
    const std::vector<cadcam::krTriangleCorners>& triangles) {
  std::vector<cadcam::krTPoint3d<double>> corners;
  os::ReserveLarge(corners, 3 * triangles.size());
  for (const auto& [a, b, c] : triangles) corners.insert(corners.end(), {a, b, c});
  misc::krDisjointSets joined(cadcam::FindEqualPoints(corners, 0.0));
  for (uint32_t i = 0; i < corners.size(); i += 3) {
    joined.Join(i, i + 1);
    joined.Join(i, i + 2);
  }
  std::vector<uint32_t> parts(triangles.size());
  uint32_t count = 0;
  for (uint32_t i = 0; i < parts.size(); ++i) {
    const uint32_t first = joined.Find(3 * i);
    // Needs Find to give the lowest corner of a set, so that parts[first / 3] is already filled.
    // With triangles 0 and 2 touching and 1 alone, the parts become 0, 1, 0.
    parts[i] = first == 3 * i ? count++ : parts[first / 3];
  }
  return {std::move(parts), count};
}

}  // namespace

krConnectedParts::krConnectedParts(const std::vector<cadcam::krTriangleCorners>& triangles) {
  const auto [partOf, count] = FindParts(triangles);
  std::vector<Part> parts(count);
  for (size_t i = 0; i < triangles.size(); ++i) {
    Part& part = parts[partOf[i]];
    ++part.count;
    for (const auto* corner : {&triangles[i].p0, &triangles[i].p1, &triangles[i].p2})
      part.box.Extend(*corner);
  }
  uint32_t first = 0;
  for (Part& part : parts) {
    part.first = first;
    first += part.count;
    // The count starts again from zero as the fill position of the next loop, which brings it back
    // to its old value.
    part.count = 0;
  }
  numbers_.resize(triangles.size());
  for (uint32_t i = 0; i < triangles.size(); ++i) {
    Part& part = parts[partOf[i]];
    numbers_[part.first + part.count++] = i;
  }
  tree_ = cadcam::krBinarySpatialTree<Part, Box>(std::move(parts),
                                                 [](const Part& part) -> const Box& { return part.box; });
}

}  // namespace cc
