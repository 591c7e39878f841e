/*
 * Marks the triangles of flat faces in two passes. First, neighbours across shared sides are
 * merged into planes, and those that bend slightly round the axis are marked as round. Then the
 * width around the axis and the largest radius of each plane are gathered under the index of its
 * largest triangle, and every triangle takes the verdict of its plane. Merging runs in one thread
 * and in a fixed order, since an early merge changes the normal that later ones are measured
 * against.
 */
#include "toolpathstrategies/rotary/flatfaces.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "cadcam/mesh/findequalpoints.h"
#include "misc/krdisjointsets.h"
#include "misc/threads/krlargearray.h"
#include "misc/threads/krparallelfor.h"

namespace rotary {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;

// Triangles that hang together in one plane.
class Planes {
 public:
  // The mesh and the settings are held by reference and must outlive this object.
  Planes(const Mesh& mesh, const FlatFaceSettings& settings)
      : mesh_(mesh), settings_(settings), joined_(mesh.GetNumberOfTriangles()) {
    const size_t count = mesh.GetNumberOfTriangles();
    normals_ = misc::MakeLargeArray<Point>(count);
    misc::krParallelForEach({}, normals_, [&](Point& normal, size_t i) {
      normal = cadcam::GetFaceNormal(mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                                     mesh.GetTrianglePoint(i, 2));
    });
    // At first each triangle is a plane of its own and the largest in it.
    largest_.resize(count);
    isRound_.resize(count);
    std::iota(largest_.begin(), largest_.end(), 0);
    JoinNeighbours();
  }

  // The largest one tells the direction best.
  const Point& GetNormal(uint32_t triangle) const { return normals_[triangle]; }
  // Entries are up to date only at the index that Find() returns, so they have to be read through
  // it.
  uint32_t GetLargest(uint32_t triangle) { return largest_[joined_.Find(triangle)]; }
  // Whether the surface goes on with a slight bend beside the triangle, round the axis. The hollow floors of
  // grooves bend away from it.
  bool IsRound(uint32_t triangle) const { return isRound_[triangle]; }

 private:
  // In the order of their sides: which planes grow together first decides how far they reach.
  void JoinNeighbours() {
    // The first equal side has the lowest number, so a side is joined with an earlier one or, if
    // it is itself the first, with none. Where more than two triangles share a side, the later
    // ones are compared with the first.
    const std::vector<uint32_t> first = FindEqualSides();
    for (uint32_t side = 0; side < first.size(); ++side) {
      if (first[side] != side) Join(side, first[side]);
    }
  }

  // For each side of a triangle the first one with the same ends, which may be itself.
  std::vector<uint32_t> FindEqualSides() const {
    const std::vector<uint32_t> same = cadcam::FindEqualPoints(mesh_.GetPoints(), 0.0);
    const auto& triangles = mesh_.GetTriangles();
    const auto forEachSide = [&](const auto& visit) {
      uint32_t side = 0;
      for (const auto& triangle : triangles) {
        const auto& [a, b, c] = triangle.vertices;
        for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}}) {
          // Neighbours may run along their common side in opposite directions; ordering the ends
          // makes both look the same.
          const auto [low, high] = std::minmax({same[from], same[to]});
          visit(side++, low, high);
        }
      }
    };
    // Sides with the same lower end go side by side. Where they begin moves on to where they end.
    std::vector<uint32_t> places(same.size() + 1);
    // A counting sort. For three points and lower ends 0, 0 and 2 the sums are 0, 2, 2, 3, where
    // entry i is the start of point i's sides. Filling them in moves the entries to 2, 2, 3, 3, so
    // a point's sides then begin where those of the point before it end.
    forEachSide([&](uint32_t, uint32_t low, uint32_t) { ++places[low + 1]; });
    std::partial_sum(places.begin(), places.end(), places.begin());
    struct Side {
      uint32_t high, number;
      auto operator<=>(const Side&) const = default;
    };
    auto sides = misc::MakeLargeArray<Side>(3 * triangles.size());
    forEachSide([&](uint32_t side, uint32_t low, uint32_t high) { sides[places[low]++] = {high, side}; });

    auto first = misc::MakeLargeArray<uint32_t>(sides.size());
    misc::krParallelForEach({}, same, [&](uint32_t, size_t point) {
      const auto begin = sides.begin() + (point == 0 ? 0 : places[point - 1]),
                 end = sides.begin() + places[point];
      // Sorting by the other end, then by number, puts equal sides next to each other with the
      // lowest number in front. The loop hands that number on from one to the next, so it has to
      // run forwards. Points own separate ranges of sides, which lets them run in parallel.
      std::sort(begin, end);
      for (auto side = begin; side != end; ++side) {
        const bool isFirst = side == begin || side[-1].high != side->high;
        first[side->number] = isFirst ? side->number : first[side[-1].number];
      }
    });
    return first;
  }

  void Join(uint32_t side, uint32_t other) {
    constexpr double kSlight = 0.9;  // the cosine
    uint32_t large = GetLargest(side / 3), small = GetLargest(other / 3);
    if (large == small) return;
    // The smaller plane is measured against the larger one's normal. The sides are swapped along
    // with the planes, so that "other" belongs to the smaller one.
    if (normals_[large].SquaredLength() < normals_[small].SquaredLength()) {
      std::swap(large, small);
      std::swap(side, other);
    }
    const Point& normal = normals_[large];
    // This is the distance times the normal's length, hence the factor in the comparison. With a
    // thickness of 0.01 and a normal of length 50, a corner 0.004 off the plane gives 0.2, which
    // is within 0.5, and the planes join.
    const double height = (GetCornerOpposite(other) - GetCorner(side)).Dot(normal);
    if (std::abs(height) <= settings_.thickness * normal.Length()) {
      joined_.Join(small, large);
      // Either index may stand for the joined set, so the largest triangle is entered anew.
      largest_[joined_.Find(large)] = large;
    } else if (height * GetWayToAxis(GetCorner(side)).Dot(normal) > 0 &&
               normal.Dot(normals_[small]) > kSlight * normal.Length() * normals_[small].Length()) {
      isRound_[side / 3] = isRound_[other / 3] = true;
    }
  }

  Point GetCorner(uint32_t side) const { return mesh_.GetTrianglePoint(side / 3, side % 3); }
  // Side 7 is in triangle 2 and runs from corner 1 to corner 2; corner 0 is opposite.
  Point GetCornerOpposite(uint32_t side) const { return mesh_.GetTrianglePoint(side / 3, (side + 2) % 3); }
  Point GetWayToAxis(const Point& p) const {
    const Axis& axis = settings_.axis;
    return axis.base + axis.direction * axis.GetPosition(p) - p;
  }

  const Mesh& mesh_;
  const FlatFaceSettings& settings_;
  std::vector<Point> normals_;
  misc::krDisjointSets joined_;
  std::vector<uint32_t> largest_;  // of the first triangle's plane
  std::vector<bool> isRound_;
};

}  // namespace

std::vector<bool> FindFlatFaces(const Mesh& mesh, const FlatFaceSettings& settings) {
  constexpr double kAcross = 0.1;  // the sine of a face's angle to an upright one
  struct Extent {
    double low = 1e300, high = -1e300, radius = 0;
    size_t triangles = 0;
    bool isRound = false;
  };
  Planes planes(mesh, settings);
  std::vector<Extent> extents(mesh.GetNumberOfTriangles());
  for (uint32_t i = 0; i < extents.size(); ++i) {
    const uint32_t largest = planes.GetLargest(i);
    const Point normal = planes.GetNormal(largest), around = settings.axis.direction.Cross(normal);
    const double length = around.Length();
    // This leaves out planes within about 6 degrees of upright to the axis, and triangles without
    // a normal, for which both sides are zero.
    if (length <= kAcross * normal.Length()) continue;
    Extent& extent = extents[largest];
    ++extent.triangles;
    extent.isRound |= planes.IsRound(i);
    for (uint32_t k = 0; k < 3; ++k) {
      const Point way = mesh.GetTrianglePoint(i, k) - settings.axis.base;
      const double aside = way.Dot(around) / length;
      extent.low = std::min(extent.low, aside);
      extent.high = std::max(extent.high, aside);
      extent.radius = std::max(extent.radius, way.Cross(settings.axis.direction).Length());
    }
  }
  std::vector<bool> isFlat(extents.size());
  for (uint32_t i = 0; i < extents.size(); ++i) {
    const auto& [low, high, radius, triangles, isRound] = extents[planes.GetLargest(i)];
    // A chord of width w on radius r strays from its arc by about w * w / (8 * r). With a radius
    // of 50 and a deviation of 0.01 the limit is 4, so a plane is wide from 2 on.
    const bool isWide = (high - low) * (high - low) >= 8 * radius * settings.maximumDeviation;
    // Planes that were left out above still have their starting values, whose width overflows and
    // would pass as wide; their count of zero keeps them out. A narrow plane counts as long as
    // none of its triangles is round.
    isFlat[i] = triangles > 1 && (isWide || !isRound);
  }
  return isFlat;
}

}  // namespace rotary
