/*
 * Checks arcs by sampling them rather than by comparing control points. One table of angle ranges
 * feeds both the exact elliptic arcs and the polynomial ones that only keep a tolerance. The last
 * test turns a full circle into a polyline and counts its points.
 */
#include "nurbs/kit/kitconics.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "nurbs/kit/kitpolyline.h"

namespace {

using namespace kit;

// The arc plane is x = 1, so swapped axes or a forgotten origin show up in the samples.
const Frame kFrame{{1, 2, 3}, {0, 1, 0}, {0, 0, 1}};

struct ArcCase {
  double start, end;
  size_t points;
};
// Three points for up to a quarter turn and two more for each further piece: 30 to 275 is 245
// degrees, three pieces, 7 points. 0 to 1000 is cut to one full turn.
const ArcCase kArcs[] = {{0, 360, 9},   {0, 90, 3},    {90, 0, 3},  {30, 275, 7},
                         {10, -350, 9}, {45, 45.5, 3}, {0, 1000, 9}};

TEST(KitConics, ArcsLieOnTheirEllipse) {
  for (const ArcCase& arc : kArcs) {
    SCOPED_TRACE(testing::Message() << arc.start << " to " << arc.end);
    const Result<Curve> curve = MakeEllipticArc(kFrame, 3, 2, arc.start, arc.end);
    ASSERT_EQ(curve.status, Status::Success);
    EXPECT_EQ(curve.value.points.size(), arc.points);
    double turned = 0;
    Point last;
    for (int i = 0; i <= 100; ++i) {
      const Point p = Evaluate(curve.value, i / 100.0) - kFrame.origin;
      const Point onCircle(p.y / 3, p.z / 2, 0);
      EXPECT_NEAR(onCircle.Length(), 1, 1e-14);
      EXPECT_EQ(p.x, 0);
      // Signed angles between neighbouring samples add up to the sweep, so direction and full
      // turns are told apart, which the end points alone could not do.
      if (i > 0) turned += std::atan2(last.Cross(onCircle).z, last.Dot(onCircle));
      last = onCircle;
    }
    EXPECT_NEAR(turned * 180 / std::numbers::pi, std::clamp(arc.end - arc.start, -360.0, 360.0), 1e-9);
    if (arc.points == 9) {
      EXPECT_EQ(curve.value.points.front(), curve.value.points.back());
    }
  }
  EXPECT_EQ(Evaluate(MakeEllipticArc(kFrame, 3, 2, 0, 90).value, 1), Point(1, 2, 5));
  EXPECT_EQ(MakeEllipticArc(kFrame, 3, 0, 0, 90).status, Status::InvalidInput);
  EXPECT_EQ(MakeEllipticArc(kFrame, 3, 2, 90, 90).status, Status::InvalidInput);
}

TEST(KitConics, PolynomialArcsKeepTheTolerance) {
  for (const ArcCase& arc : kArcs) {
    for (double tolerance : {1e-2, 1e-5, 1e-9}) {
      const Result<Curve> curve = MakePolynomialArc(kFrame, 5, arc.start, arc.end, tolerance);
      ASSERT_EQ(curve.status, Status::Success);
      EXPECT_FALSE(IsRational(curve.value));
      double error = 0;
      for (int i = 0; i <= 5000; ++i) {
        error = std::max(error, std::abs((Evaluate(curve.value, i / 5000.0) - kFrame.origin).Length() - 5));
      }
      EXPECT_LE(error, tolerance * 1.0001) << arc.start << " to " << arc.end;
    }
  }
}

// Points that an arc of this sagitta takes at least.
TEST(KitPolyline, CircleTakesFewPoints) {
  const Curve circle = MakeEllipticArc({}, 100, 100, 0, 360).value;
  for (double tolerance : {1.0, 0.01, 1e-5}) {
    const auto polyline = MakePolyline(circle, tolerance).value;
    // Half the angle of a chord with this sagitta is acos(1 - tolerance / 100): a tolerance of 1
    // gives 0.1415 and about 22.2 chords, so at most 34 points pass.
    const double fewest = std::numbers::pi / std::acos(1 - tolerance / 100);
    EXPECT_LT(double(polyline.size()), 1.15 * fewest + 9);
    for (size_t i = 1; i < polyline.size(); ++i) {
      const Point middle = 0.5 * (polyline[i].point + polyline[i - 1].point);
      EXPECT_GE(middle.Length(), 100 - tolerance * 1.000001);
    }
  }
}

}  // namespace
