#include "toolpathstrategies/multiblade/wheel/countsectors.h"

#include <algorithm>
#include <atomic>
#include <cmath>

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

class Repetition {
 public:
  Repetition(const std::vector<const cadcam::krTriangleTree*>& surfaces,
             const cadcam::krTCylCoordSpace<double>& space, double tolerance)
      : surfaces_(surfaces), space_(space), tolerance_(tolerance) {}

  bool IsEmpty() const {
    return std::ranges::all_of(surfaces_,
                               [](const auto* surface) { return surface->GetTriangles().empty(); });
  }

  // What stood out anywhere would have to stand out one sector on, and so all round. But on a wheel that runs
  // out of true, little steps from sector to sector add up to the other side.
  bool HasSectors(int count) const {
    const double sector = 2 * mathdef::kPi / count;
    return RepeatsAfter(sector) && (count < 4 || RepeatsAfter(count / 2 * sector));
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
    Point operator()(const Point& p) const {
      const Point way = p - origin_, along = axis_ * way.Dot(axis_);
      return origin_ + along + (way - along) * cosine_ + axis_.Cross(way) * sine_;
    }

   private:
    Point origin_, axis_;
    double sine_, cosine_;
  };

  // Whether all surfaces come to lie on others when they are turned by the angle.
  bool RepeatsAfter(double angle) const {
    constexpr size_t kFew = 16, kBlock = 1000;
    const Turn turn(space_, angle);
    for (const cadcam::krTriangleTree* surface : surfaces_) {
      // A few places tell most angles that are wrong.
      const auto& triangles = surface->GetTriangles();
      for (size_t i = 0; i < triangles.size(); i += triangles.size() / kFew + 1) {
        if (!Find(turn(GetMiddle(triangles[i]))).surface) return false;
      }
    }
    std::atomic<bool> repeats = true;
    for (const cadcam::krTriangleTree* surface : surfaces_) {
      const auto& triangles = surface->GetTriangles();
      misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>((triangles.size() + kBlock - 1) / kBlock),
                          [&](int32_t block) {
                            const size_t begin = static_cast<size_t>(block) * kBlock;
                            const size_t end = std::min(begin + kBlock, triangles.size());
                            if (repeats && !Repeats(triangles, begin, end, turn)) repeats = false;
                          });
    }
    return repeats;
  }

  // Sectors are mostly parted into the same triangles, in the same order: then each one lies on the next.
  bool Repeats(const std::vector<Triangle>& triangles, size_t begin, size_t end, const Turn& turn) const {
    Place place;
    for (size_t i = begin; i < end; ++i) {
      const Triangle turned{turn(triangles[i].p0), turn(triangles[i].p1), turn(triangles[i].p2)};
      ++place.triangle;
      if (place.surface && place.triangle < place.surface->GetTriangles().size() &&
          LiesOn(turned, place.surface->GetTriangles()[place.triangle]))
        continue;
      place = Find(GetMiddle(turned));
      if (!place.surface) return false;
      if (LiesOn(turned, place.surface->GetTriangles()[place.triangle])) continue;
      for (const Point& corner : {turned.p0, turned.p1, turned.p2}) {
        if (!Find(corner).surface) return false;
      }
    }
    return true;
  }

  bool IsNear(const Point& point, const Triangle& triangle) const {
    return SquaredDistance(cadcam::ClosestPointOnTriangle3d(triangle, point), point) <=
           tolerance_ * tolerance_;
  }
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

}  // namespace RotConfSpace
