#include "collision/checking/krconnectedparts.h"

#include "cadcam/mesh/findequalpoints.h"
#include "platform/os/largepages.h"

namespace cc {

namespace {

// For each triangle its part, and how many there are. Parts are numbered by their first triangles.
std::pair<std::vector<uint32_t>, uint32_t> FindParts(
    const std::vector<cadcam::krTriangleCorners>& triangles) {
  std::vector<cadcam::krTPoint3d<double>> corners;
  os::ReserveLarge(corners, 3 * triangles.size());
  for (const auto& [a, b, c] : triangles) corners.insert(corners.end(), {a, b, c});
  // Each corner leads to an earlier one of its part, the first one to itself.
  std::vector<uint32_t> earlier = cadcam::FindEqualPoints(corners, 0.0);
  const auto findFirst = [&](uint32_t corner) {
    while (earlier[corner] != corner) corner = earlier[corner] = earlier[earlier[corner]];
    return corner;
  };
  for (uint32_t i = 0; i < earlier.size(); i += 3) {
    for (const uint32_t next : {i + 1, i + 2}) {
      const uint32_t a = findFirst(i), b = findFirst(next);
      earlier[std::max(a, b)] = std::min(a, b);
    }
  }
  std::vector<uint32_t> parts(triangles.size());
  uint32_t count = 0;
  for (uint32_t i = 0; i < parts.size(); ++i) {
    const uint32_t first = findFirst(3 * i);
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
