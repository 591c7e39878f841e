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

// Where along * cos + ahead * sin + rest falls to 0, as an angle; it is above 0 at the angle 0.
double FindZero(double along, double ahead, double rest) {
  const double most = std::hypot(along, ahead);
  if (!(rest < most)) return 2 * mathdef::kPi;
  return std::atan2(ahead, along) + std::acos(std::min(-rest / most, 1.0));
}

}  // namespace

// The way of a ball's centre about the part: middle + outward * cos + ahead * sin.
struct krBallOnContourCollisionChecker::Circle {
  Point middle, outward, ahead;

  Circle(const cadcam::krTCylCoordSpace<double>& space, const Ball& ball, double angle, double sign)
      : middle(space.ToCartesian({0, ball.h, 0})),
        outward(space.ToCartesian({ball.r, ball.h, angle}) - middle),
        ahead(space.GetTangentDirection(angle) * (sign * ball.r)) {}

  // How far it turns until it is as near to the plane in front of it.
  double TurnToPlane(const Point& onPlane, const Point& normal, double distance) const {
    return FindZero(outward.Dot(normal), ahead.Dot(normal), (middle - onPlane).Dot(normal) - distance);
  }
  // How far it turns until it is as far from the point, to which it is nearer.
  double TurnAwayFrom(const Point& point, double distance) const {
    const Point toMiddle = middle - point;
    return FindZero(-2 * toMiddle.Dot(outward), -2 * toMiddle.Dot(ahead),
                    distance * distance - toMiddle.SquaredLength() - outward.SquaredLength());
  }
};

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

// Hands over what may be nearer to the ball than the limit, which may shrink meanwhile: look(triangle, its
// piece, how near the ball's centre may come to it).
template <class Limit, class Look>
void krBallOnContourCollisionChecker::VisitNearest(const Point& center, double widening,
                                                   uint64_t onlyTriangle, const Limit& limit,
                                                   const Look& look) const {
  for (const Entry& entry : entries_) {
    const double reach = radius_ + widening + entry.clearance;
    if (onlyTriangle != NoTriangle) {
      const auto& triangles = entry.mesh->GetTriangles();
      if (onlyTriangle - entry.firstTriangle < triangles.size())
        look(onlyTriangle, triangles[onlyTriangle - entry.firstTriangle], reach);
      continue;
    }
    entry.mesh->GetTree().VisitNearest(
        [&](const auto& box) { return GetDistance(box, center); }, [&] { return limit() + reach; },
        [&](uint32_t number, const cc::collTri& piece) { look(entry.firstTriangle + number, piece, reach); });
  }
}

krBallOnContourCollisionChecker::Gap krBallOnContourCollisionChecker::FindGap(const Point& center,
                                                                              double widening,
                                                                              uint64_t onlyTriangle,
                                                                              double limit) const {
  Gap gap{limit, NoTriangle};
  VisitNearest(
      center, widening, onlyTriangle, [&] { return gap.width; },
      [&](uint64_t triangle, const cc::collTri& piece, double reach) {
        const double width = GetDistance(piece, center) - reach;
        if (width < gap.width) gap = {width, triangle};
      });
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

// A free ball touches no triangle before it comes to the plane that parts it from this one.
double krBallOnContourCollisionChecker::GetFreeTurn(const Ball& ball, const Circle& circle,
                                                    uint64_t onlyTriangle) const {
  const Point center = circle.middle + circle.outward;
  double turn = 2 * mathdef::kPi;
  VisitNearest(
      center, ball.widening, onlyTriangle, [&] { return turn * ball.r; },
      [&](uint64_t, const cc::collTri& piece, double reach) {
        const Point nearest = cadcam::ClosestPointOnTriangle3d(piece, center);
        turn = std::min(turn, circle.TurnToPlane(nearest, (center - nearest).Normalized(), reach));
      });
  return turn;
}

// A colliding one isn't free before it lets go of the point that it is deepest in.
double krBallOnContourCollisionChecker::GetCollidingTurn(const Circle& circle, const Gap& gap) const {
  const Point center = circle.middle + circle.outward;
  const Point deepest = cadcam::ClosestPointOnTriangle3d(GetTriangleByIndex(gap.triangle), center);
  return circle.TurnAwayFrom(deepest, cadcam::Distance(center, deepest) - gap.width);
}

// Turns as far as the gap, or its depth, allows: nothing can change on that way. Along a face that lies
// across the axis they stay as they are, and may be tiny: there the ball's circle tells how far it can turn.
// That would be right, and quick, from the first step on, but for the last bits of the angle: paths are to
// stay as they are wherever they could be calculated without it.
krBallOnContourCollisionChecker::Contact krBallOnContourCollisionChecker::Turn(const Ball& ball, double angle,
                                                                               bool towardsLargerAngles,
                                                                               bool isFree,
                                                                               uint64_t onlyTriangle,
                                                                               double farthest) const {
  constexpr double kTurn = 2 * mathdef::kPi;
  constexpr int kShortSteps = 1000;
  const double sign = towardsLargerAngles ? 1 : -1;
  const double shortest = kTouch * radius_;
  double turned = 0;
  for (int step = 0; turned < std::min(kTurn, farthest); ++step) {
    const double at = angle + sign * turned;
    const Gap gap = FindGap(GetCenter(ball, at), ball.widening, onlyTriangle, 1e308);
    const double way = isFree ? gap.width : -gap.width;
    if (way <= shortest && gap.triangle != NoTriangle) return {at, gap.triangle};
    if (gap.triangle == NoTriangle || ball.r <= 0) break;
    double turn = way / ball.r;
    if (step >= kShortSteps) {
      const Circle circle(*space_, ball, at, sign);
      turn = std::max(turn, isFree ? GetFreeTurn(ball, circle, onlyTriangle) : GetCollidingTurn(circle, gap));
    }
    turned += turn;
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
