/*
 * Follows closed curves of the parameter plane on a quarter cylinder and checks the polygon of
 * parameter points that comes back. Accuracy is measured in space, on the surface, while closure,
 * area and limits are checked in parameters. Further tests take cases where a loose tolerance,
 * many spans or the border of the domain could spoil the loop.
 */
#include "nurbs/kit/kitcurveonsurface.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"

namespace {

using namespace kit;

// A quarter of a cylinder of radius 50 and height 100: u from 0 to 1 around it, v from 0 to 100 along it.
Surface MakeCylinder() {
  const Curve arc = MakeEllipticArc({}, 50, 50, 0, 90).value;
  Surface surface{2, 1, 3, 2, {}, arc.knots, {0, 0, 100, 100}};
  for (const cadcam::krControlPoint& p : arc.points) {
    surface.net.push_back(p);
    // The net holds both points along v for one point of the arc before the next. Coordinates
    // carry the weight, so the height does too.
    surface.net.push_back({p.x, p.y, 100 * p.weight, p.weight});
  }
  return MakeSurface(surface).value;
}

// A circle of the parameter plane, drawn out along v.
Curve MakeLoop(double radius) {
  return MakeEllipticArc({{0.5, 50, 0}}, radius, 100 * radius, 0, 360).value;
}

TEST(KitCurveOnSurface, StaysWithinTheTolerance) {
  const Surface surface = MakeCylinder();
  const Curve loop = MakeLoop(0.4);
  size_t fewest = 0;
  for (double tolerance : {1.0, 0.01, 1e-4}) {
    const auto points = FollowCurveOnSurface(surface, loop, tolerance).value;
    EXPECT_EQ(points.front(), points.back());
    // The distance of the curve from the nearest chord on the surface, by dense samples of both.
    double error = 0;
    for (int i = 0; i < 500; ++i) {
      const Point p = Evaluate(loop, i / 500.0), place = Evaluate(surface, p.x, p.y);
      double nearest = 1e9;
      for (size_t k = 1; k < points.size(); ++k) {
        const Point a = Evaluate(surface, points[k - 1].x, points[k - 1].y),
                    b = Evaluate(surface, points[k].x, points[k].y);
        // Far chords are passed over for speed. Leaving one out can only make the distance found
        // larger, so the test grows stricter by it, not laxer.
        if ((place - a).Length() > 2 * (b - a).Length()) continue;
        Point last = a;
        for (int m = 1; m <= 20; ++m) {
          // A side that is straight in parameters bends on the surface, so it is split into 20
          // short steps there.
          const ParameterPoint q = points[k - 1] + (m / 20.0) * (points[k] - points[k - 1]);
          const Point next = Evaluate(surface, q.x, q.y), step = next - last;
          const double share = std::clamp((place - last).Dot(step) / step.SquaredLength(), 0.0, 1.0);
          nearest = std::min(nearest, (last + share * step - place).Length());
          last = next;
        }
      }
      error = std::max(error, nearest);
    }
    EXPECT_LE(error, tolerance * 1.1);
    EXPECT_GT(points.size(), fewest);
    // Chords of a circle of radius 40, with 60 percent and 16 points to spare: a tolerance of 1
    // allows 38 points.
    EXPECT_LT(double(points.size()), 1.6 * std::acos(-1) / std::acos(1 - tolerance / 40) + 16);
    fewest = points.size();
  }
}

// As CAD files give it: interpolated through many points.
TEST(KitCurveOnSurface, ManySpansNeedNoMorePoints) {
  const Surface surface = MakeCylinder();
  std::vector<Point> points;
  for (int i = 0; i <= 1024; ++i) points.push_back(Evaluate(MakeLoop(0.4), i / 1024.0));
  const Curve fine = Interpolate(points, 3).value;
  for (const double tolerance : {1.0, 0.1, 0.01}) {
    const auto few = FollowCurveOnSurface(surface, MakeLoop(0.4), tolerance).value;
    const auto many = FollowCurveOnSurface(surface, fine, tolerance).value;
    EXPECT_LT(many.size(), 2.5 * static_cast<double>(few.size())) << tolerance;
    EXPECT_GT(2 * many.size(), few.size()) << tolerance;
  }
}

TEST(KitCurveOnSurface, SmallLoopsStayLoops) {
  const Surface surface = MakeCylinder();
  // This loop reaches only 0.01 from its centre, far below the tolerance of 1, yet must not shrink
  // to a point.
  EXPECT_GE(FollowCurveOnSurface(surface, MakeLoop(1e-4), 1).value.size(), 9);
  EXPECT_EQ(FollowCurveOnSurface(surface, MakeLoop(0.1), 1e-8).status, Status::InvalidInput);
  EXPECT_EQ(FollowCurveOnSurface(surface, MakeLoop(0.1), NAN).status, Status::InvalidInput);
  // It encloses nothing, as the way back covers the way out.
  const Curve thereAndBack{1, {{0, 0, 0, 1}, {1, 1, 0, 1}, {0, 0, 0, 1}}, {0, 0, 1, 2, 2}};
  EXPECT_EQ(FollowCurveOnSurface(surface, thereAndBack, 0.1).status, Status::InvalidInput);
}

TEST(KitCurveOnSurface, ThinLensesStayLoops) {
  for (const double gap : {0.0, 1e-9}) {  // between the ends
    const Curve lens{2,
                     {{0, 50, 0, 1}, {0.5, 50.01, 0, 1}, {1, 50, 0, 1}, {0.5, 49.99, 0, 1}, {gap, 50, 0, 1}},
                     {0, 0, 0, 1, 1, 2, 2, 2}};
    const auto points = FollowCurveOnSurface(MakeCylinder(), lens, 1).value;
    double area = 0;
    // This order of factors counts clockwise loops as positive. Each half of the lens fills two
    // thirds of its control triangle, 2/3 * 0.005, which makes 0.0067 together.
    for (size_t i = 1; i < points.size(); ++i) area += points[i].Cross(points[i - 1]) / 2;
    EXPECT_NEAR(area, 2 * 0.01 / 3, 0.003) << gap;
  }
}

TEST(KitCurveOnSurface, PointsStayInsideTheDomain) {
  const Curve square{
      1, {{-1, 20, 0, 1}, {0.5, 20, 0, 1}, {0.5, 400, 0, 1}, {-1, 20, 0, 1}}, {0, 0, 1, 2, 3, 3}};
  const auto points = FollowCurveOnSurface(MakeCylinder(), square, 0.1).value;
  // The curve starts at u = -1, so its start is moved to the border at u = 0.
  EXPECT_EQ(points.front(), ParameterPoint(0, 20));
  for (const ParameterPoint& p : points) {
    EXPECT_GE(p.x, 0);
    EXPECT_LE(p.y, 100);
  }
}

}  // namespace
