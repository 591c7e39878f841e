/*
 * Finds how often surfaces repeat themselves round an axis: it turns their triangles and looks
 * whether they land on the surfaces again, within a tolerance. CountSectors goes down from the
 * largest number and takes the first that holds, HaveSectors tests a single number, and AreSame
 * compares two surfaces without a turn. All of them rest on Repetition, which tries a few samples
 * first, then blocks of triangles in parallel.
 */
#include "toolpathstrategies/multiblade/wheel/countsectors.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <tuple>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTriangleCorners;

constexpr int kMostSectors = 200;

Point GetMiddle(const Triangle& triangle) {
  return (triangle.p0 + triangle.p1 + triangle.p2) / 3;
}

// Keeps references to the list and the space, so both must outlive it. Nothing changes after
// construction, and the parallel blocks rely on that.
class Repetition {
 public:
  Repetition(const std::vector<const cadcam::krTriangleTree*>& surfaces,
             const cadcam::krTCylCoordSpace<double>& space, double tolerance)
      : surfaces_(surfaces), space_(space), tolerance_(tolerance) {
    constexpr double kDetail = 0.01;  // of the whole
    for (const cadcam::krTriangleTree* surface : surfaces) {
      if (surface->GetTriangles().empty()) continue;
      const Point size = surface->GetBoundingBox().GetSize();
      detail_ = std::max({detail_, kDetail * size.x, kDetail * size.y, kDetail * size.z});
    }
  }

  // Without triangles nothing could fail in Holds, so each count would pass and CountSectors would
  // return the largest one.
  bool IsEmpty() const {
    return std::ranges::all_of(surfaces_,
                               [](const auto* surface) { return surface->GetTriangles().empty(); });
  }

  // What stood out anywhere would have to stand out one sector on, and so all round. But on a wheel that runs
  // out of true, little steps from sector to sector add up to the other side.
  bool HasSectors(int count) const {
    const double sector = 2 * mathdef::kPi / count;
    // The half is rounded down: 7 sectors are also turned by 3 of them, about 154 degrees. For 2
    // and 3 it would be the same turn as before.
    return RepeatsAfter(sector) && (count < 4 || RepeatsAfter(count / 2 * sector));
  }

  // Whether others come to lie on these surfaces when they are turned by the angle.
  bool Holds(const std::vector<const cadcam::krTriangleTree*>& others, double angle) const {
    constexpr size_t kFew = 16, kBlock = 1000;
    const Turn turn(space_, angle);
    for (const cadcam::krTriangleTree* surface : others) {
      // A few places tell most angles that are wrong.
      const auto& triangles = surface->GetTriangles();
      // Gives 16 samples at most, spread over the list: 1000 triangles are taken in steps of 63,
      // 10 triangles one by one.
      for (size_t i = 0; i < triangles.size(); i += triangles.size() / kFew + 1) {
        if (!Find(turn(GetMiddle(triangles[i]))).surface) return false;
      }
    }
    std::atomic<bool> holds = true;
    for (const cadcam::krTriangleTree* surface : others) {
      const auto& triangles = surface->GetTriangles();
      misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>((triangles.size() + kBlock - 1) / kBlock),
                          [&](int32_t block) {
                            const size_t begin = static_cast<size_t>(block) * kBlock;
                            const size_t end = std::min(begin + kBlock, triangles.size());
                            if (holds && !Holds(triangles, begin, end, turn)) holds = false;
                          });
    }
    return holds;
  }

 private:
  struct Place {
    const cadcam::krTriangleTree* surface = nullptr;
    size_t triangle = 0;
  };
  class Turn {
   public:
    Turn(const cadcam::krTCylCoordSpace<double>& space, double angle)
        : origin_(space.GetOrigin()),
          axis_(space.GetRotationAxis()),
          sine_(std::sin(angle)),
          cosine_(std::cos(angle)) {}
    // The part along the axis stays and the rest turns, which needs an axis of length 1. About the
    // z axis, 90 degrees take (1, 0, 5) to (0, 1, 5).
    Point operator()(const Point& p) const {
      const Point way = p - origin_, along = axis_ * way.Dot(axis_);
      return origin_ + along + (way - along) * cosine_ + axis_.Cross(way) * sine_;
    }

   private:
    Point origin_, axis_;
    double sine_, cosine_;
  };

  bool RepeatsAfter(double angle) const { return Holds(surfaces_, angle); }

  // Sectors are mostly parted into the same triangles, in the same order: then each one lies on the next.
  bool Holds(const std::vector<Triangle>& triangles, size_t begin, size_t end, const Turn& turn) const {
    Place place;
    for (size_t i = begin; i < end; ++i) {
      const Triangle turned{turn(triangles[i].p0), turn(triangles[i].p1), turn(triangles[i].p2)};
      // Guesses that the partner follows the previous one, which saves a search in the tree. At
      // the start of a block, past the end of a surface or on a mismatch, Find begins a new run.
      ++place.triangle;
      if (place.surface && place.triangle < place.surface->GetTriangles().size() &&
          LiesOn(turned, place.surface->GetTriangles()[place.triangle]))
        continue;
      place = Find(GetMiddle(turned));
      if (!place.surface) return false;
      if (LiesOn(turned, place.surface->GetTriangles()[place.triangle])) continue;
      // The triangle may still be spread over several others. Its corners are cheap to test before
      // it is cut up.
      for (const Point& corner : {turned.p0, turned.p1, turned.p2}) {
        if (!Find(corner).surface) return false;
      }
      if (!HoldsPieces(turned)) return false;
    }
    return true;
  }

  // Of a triangle whose corners lie on the surfaces, and its middle: they may have a gap between these.
  bool HoldsPieces(const Triangle& triangle) const {
    // Halves the longest side until each piece lies on one triangle or is no longer than detail_,
    // which ends the recursion. Callers must have found the corners and the middle already.
    auto [a, b, c] = triangle;
    const double ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
    if (std::max({ab, bc, ca}) <= detail_) return true;
    // Renames the corners in a cycle so that ab is the longest side: of ab = 3, bc = 5, ca = 4,
    // the side bc becomes ab. The tuple holds copies, so none is overwritten too early.
    if (ab < std::max(bc, ca)) std::tie(a, b, c) = bc < ca ? std::tuple(c, a, b) : std::tuple(b, c, a);
    const Point between = (a + b) / 2;
    if (!Find(between).surface) return false;
    return std::ranges::all_of(
        std::array{Triangle{a, between, c}, Triangle{between, b, c}}, [&](const Triangle& half) {
          const Place place = Find(GetMiddle(half));
          return place.surface &&
                 (LiesOn(half, place.surface->GetTriangles()[place.triangle]) || HoldsPieces(half));
        });
  }

  bool IsNear(const Point& point, const Triangle& triangle) const {
    return SquaredDistance(cadcam::ClosestPointOnTriangle3d(triangle, point), point) <=
           tolerance_ * tolerance_;
  }
  // The corners are enough: a triangle is convex, so no point between them is farther from b than
  // the farthest corner.
  bool LiesOn(const Triangle& a, const Triangle& b) const {
    return IsNear(a.p0, b) && IsNear(a.p1, b) && IsNear(a.p2, b);
  }

  // A triangle on which the point lies.
  Place Find(const Point& point) const {
    Place place;
    for (const cadcam::krTriangleTree* surface : surfaces_) {
      const bool isFound = surface->Visit(
          [&](const auto& box) { return box.GetSquaredDistance(point) <= tolerance_ * tolerance_; },
          [&](uint32_t number, const Triangle& part) {
            if (!IsNear(point, part)) return false;
            place = {surface, number};
            return true;
          });
      if (isFound) break;
    }
    return place;
  }

  const std::vector<const cadcam::krTriangleTree*>& surfaces_;
  const cadcam::krTCylCoordSpace<double>& space_;
  double tolerance_;
  double detail_ = 0;  // triangles with longer sides are looked at in pieces
};

}  // namespace

int CountSectors(const std::vector<const cadcam::krTriangleTree*>& surfaces,
                 const cadcam::krTCylCoordSpace<double>& space, double tolerance) {
  const Repetition repetition(surfaces, space, tolerance);
  if (repetition.IsEmpty()) return 1;
  for (int count = kMostSectors; count > 1; --count) {
    if (repetition.HasSectors(count)) return count;
  }
  return 1;
}

bool HaveSectors(const std::vector<const cadcam::krTriangleTree*>& surfaces,
                 const cadcam::krTCylCoordSpace<double>& space, int count, double tolerance) {
  return count == 1 || Repetition(surfaces, space, tolerance).HasSectors(count);
}

bool AreSame(const cadcam::krTriangleTree& a, const cadcam::krTriangleTree& b, double tolerance) {
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const auto holds = [&](const cadcam::krTriangleTree& surface, const cadcam::krTriangleTree& other) {
    // The list in braces lives until the end of this statement, long enough for Holds although
    // Repetition only refers to it. With an angle of 0 the axis doesn't matter.
    return Repetition({&surface}, space, tolerance).Holds({&other}, 0);
  };
  // A part of a surface lies on the whole, but not the whole on the part.
  return holds(a, b) && holds(b, a);
}

}  // namespace RotConfSpace
