#include "toolpathstrategies/multiblade/wheel/countsectors.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>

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
  // Triangles with longer sides than the detail are looked at in pieces. Between their corners, others may
  // have a gap.
  Repetition(const std::vector<const cadcam::krTriangleTree*>& surfaces,
             const cadcam::krTCylCoordSpace<double>& space, double tolerance,
             double detail = std::numeric_limits<double>::max())
      : surfaces_(surfaces), space_(space), tolerance_(tolerance), detail_(detail) {}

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

  // Whether others come to lie on these surfaces when they are turned by the angle.
  bool Holds(const std::vector<const cadcam::krTriangleTree*>& others, double angle) const {
    constexpr size_t kFew = 16, kBlock = 1000;
    const Turn turn(space_, angle);
    for (const cadcam::krTriangleTree* surface : others) {
      // A few places tell most angles that are wrong.
      const auto& triangles = surface->GetTriangles();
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
      ++place.triangle;
      if (place.surface && place.triangle < place.surface->GetTriangles().size() &&
          LiesOn(turned, place.surface->GetTriangles()[place.triangle]))
        continue;
      place = Find(GetMiddle(turned));
      if (!Holds(turned, place)) return false;
    }
    return true;
  }

  // The place is that of its middle.
  bool Holds(const Triangle& triangle, const Place& place) const {
    if (!place.surface) return false;
    if (LiesOn(triangle, place.surface->GetTriangles()[place.triangle])) return true;
    const auto& [a, b, c] = triangle;
    for (const Point& corner : {a, b, c}) {
      if (!Find(corner).surface) return false;
    }
    const double ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
    if (std::max({ab, bc, ca}) <= detail_) return true;
    const auto holdsHalves = [&](const Point& p, const Point& q, const Point& top) {
      const Point middle = (p + q) / 2;
      const Triangle halves[] = {{p, middle, top}, {middle, q, top}};
      return std::ranges::all_of(halves,
                                 [&](const Triangle& half) { return Holds(half, Find(GetMiddle(half))); });
    };
    if (ab >= std::max(bc, ca)) return holdsHalves(a, b, c);
    return bc >= ca ? holdsHalves(b, c, a) : holdsHalves(c, a, b);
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
  double tolerance_, detail_;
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
  constexpr double kDetail = 0.005;  // of the whole
  const auto size = a.GetBoundingBox().GetSize();
  const double detail = kDetail * std::max({size.x, size.y, size.z});
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const auto holds = [&](const cadcam::krTriangleTree& surface, const cadcam::krTriangleTree& other) {
    return Repetition({&surface}, space, tolerance, detail).Holds({&other}, 0);
  };
  return holds(a, b) && holds(b, a);
}

}  // namespace RotConfSpace
