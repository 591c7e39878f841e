#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace RotConfSpace {

namespace {

using Point = krBallOnContourCollisionChecker::Point;

// How deep a ball may lie in a mesh that it only touches, as a part of its radius.
constexpr double kTouch = 1e-6;

double GetDistance(const cadcam::kr3dBoundingBox<double>& box, const Point& p) {
  const auto beyond = [](double x, double low, double high) { return std::max({0.0, low - x, x - high}); };
  return std::hypot(beyond(p.x, box.min.x, box.max.x), beyond(p.y, box.min.y, box.max.y),
                    beyond(p.z, box.min.z, box.max.z));
}

double GetDistance(const cc::collTri& triangle, const Point& p) {
  return cadcam::Distance(cadcam::ClosestPointOnTriangle3d(triangle, p), p);
}

}  // namespace

void krBallOnContourCollisionChecker::AddMesh(const Mesh& mesh, double clearance) {
  const uint64_t count =
      entries_.empty() ? 0 : entries_.back().firstTriangle + entries_.back().mesh->GetTriangles().size();
  entries_.push_back({mesh, clearance, count});
}

const cc::collTri& krBallOnContourCollisionChecker::GetTriangleByIndex(uint64_t index) const {
  for (const Entry& entry : entries_) {
    const auto& triangles = entry.mesh->GetTriangles();
    if (index - entry.firstTriangle < triangles.size()) return triangles[index - entry.firstTriangle];
  }
  throw misc::krException(0, L"GetTriangleByIndex: index out of range");
}

krBallOnContourCollisionChecker::Gap krBallOnContourCollisionChecker::FindGap(const Point& center,
                                                                              double widening,
                                                                              uint64_t onlyTriangle,
                                                                              double limit) const {
  Gap gap{limit, NoTriangle};
  for (const Entry& entry : entries_) {
    const double reach = radius_ + widening + entry.clearance;
    const auto look = [&](uint64_t triangle, const cc::collTri& piece) {
      const double width = GetDistance(piece, center) - reach;
      if (width < gap.width) gap = {width, triangle};
    };
    if (onlyTriangle != NoTriangle) {
      const auto& triangles = entry.mesh->GetTriangles();
      if (onlyTriangle - entry.firstTriangle < triangles.size())
        look(onlyTriangle, triangles[onlyTriangle - entry.firstTriangle]);
      continue;
    }
    entry.mesh->GetTree().VisitNearest(
        [&](const auto& box) { return GetDistance(box, center); }, [&] { return gap.width + reach; },
        [&](uint32_t number, const cc::collTri& piece) { look(entry.firstTriangle + number, piece); });
  }
  return gap;
}

bool krBallOnContourCollisionChecker::Check(const Ball& ball, double angle) const {
  return Check(GetCenter(ball, angle), ball.widening);
}

bool krBallOnContourCollisionChecker::Check(const Point& center, double widening) const {
  return FindGap(center, widening, NoTriangle, 0).width < -kTouch * radius_;
}

uint64_t krBallOnContourCollisionChecker::FindNearestTriangle(const Point& center) const {
  return FindGap(center, 0, NoTriangle, 1e308).triangle;
}

// Turns as far as the gap, or its depth, allows: nothing can change on that way.
krBallOnContourCollisionChecker::Contact krBallOnContourCollisionChecker::Turn(const Ball& ball, double angle,
                                                                               bool towardsLargerAngles,
                                                                               bool isFree,
                                                                               uint64_t onlyTriangle,
                                                                               double farthest) const {
  constexpr double kTurn = 2 * mathdef::kPi;
  const double sign = towardsLargerAngles ? 1 : -1;
  const double shortest = kTouch * radius_;
  for (double turned = 0; turned < std::min(kTurn, farthest);) {
    const Gap gap = FindGap(GetCenter(ball, angle + sign * turned), ball.widening, onlyTriangle, 1e308);
    const double way = isFree ? gap.width : -gap.width;
    if (way <= shortest && gap.triangle != NoTriangle) return {angle + sign * turned, gap.triangle};
    if (gap.triangle == NoTriangle || ball.r <= 0) break;
    turned += way / ball.r;
  }
  return {angle + sign * kTurn, NoTriangle};
}

krBallOnContourCollisionChecker::Contact krBallOnContourCollisionChecker::MoveOutOfCollision(
    const Ball& ball, double angle, bool towardsLargerAngles, uint64_t onlyTriangle, double farthest) const {
  const Gap gap = FindGap(GetCenter(ball, angle), ball.widening, onlyTriangle, 0);
  if (gap.width >= -kTouch * radius_) return {angle, gap.triangle};
  return Turn(ball, angle, towardsLargerAngles, false, onlyTriangle, farthest);
}

krBallOnContourCollisionChecker::Contact krBallOnContourCollisionChecker::FindCollisionStatusChange(
    const Ball& ball, double angle, bool towardsLargerAngles) const {
  return Turn(ball, angle, towardsLargerAngles, !Check(ball, angle), NoTriangle);
}

}  // namespace RotConfSpace
