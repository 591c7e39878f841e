/*
 * Tests that replace arcs by the tangent lines at their ends, with corners where those tangents
 * meet and an optional limit on how far a corner may reach. Eliminate builds a contour of one arc
 * and a point, and the tests compare the ends, joints and number of the resulting elements. The
 * last test is separate and compares line segments.
 */
#include "cadcam/contours/kr2darcseliminator.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/krgeometryutils.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;

// The point adds no element to the result, so the expected element counts belong to the arc alone.
kr2dContour<double> Eliminate(const Arc& arc, double limit, bool keep = false) {
  kr2dContour<double> contour;
  contour.AddGeometry(misc::MakeAutoPointer<Arc>(arc));
  contour.AddGeometry(misc::MakeAutoPointer<kr2dPoint<double>>(0, 0));
  return kr2dArcsEliminator(limit).EliminateArcs(contour, keep);
}

TEST(ArcsEliminator, PutsCornersWhereTangentsMeet) {
  // The unit quarter from 0 to 90 degrees has its corner at (1, 1), 1 along each tangent. With
  // limit 0.5 the tangents stop at (1, 0.5) and (0.5, 1) and a third element joins them. The 270
  // degree arc is split into three quarters and gives six lines.
  const double none = kr2dArcsEliminator::kNoLimit, root = std::sqrt(0.5);
  const struct {
    const char* name;
    Arc arc;
    double limit;
    std::vector<Point> ends;
  } cases[] = {
      {"quarter", {{0, 0}, 1, 0, 90}, none, {{1, 1}, {0, 1}}},
      {"clockwise quarter", {{0, 0}, 1, 90, -90}, none, {{1, 1}, {1, 0}}},
      {"limited quarter", {{0, 0}, 1, 0, 90}, 0.5, {{1, 0.5}, {0.5, 1}, {0, 1}}},
      {"limited half circle", {{0, 0}, 1, 0, 180}, 3, {{1, 3}, {-1, 3}, {-1, 0}}},
      {"three quarters", {{0, 0}, 1, 0, 270}, none, {{1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}}},
      {"limited full circle",
       {{0, 0}, root, 45, 360},
       2,
       {{0, 1}, {-0.5, 0.5}, {-1, 0}, {-0.5, -0.5}, {0, -1}, {0.5, -0.5}, {1, 0}, {0.5, 0.5}}},
  };
  for (const auto& c : cases) {
    const auto result = Eliminate(c.arc, c.limit);
    EXPECT_TRUE(result.IsValid(1e-12)) << c.name;
    EXPECT_LT(Distance(result.GetStartPoint(), c.arc.GetStartPoint()), 1e-15) << c.name;
    // The loop below indexes the result by the expected count, so a wrong size has to end the test
    // here.
    ASSERT_EQ(result.GetElements().size(), c.ends.size()) << c.name;
    for (size_t i = 0; i < c.ends.size(); ++i) {
      EXPECT_LT(Distance(result.GetElements()[i]->GetEndPoint(), c.ends[i]), 1e-14) << c.name << i;
    }
  }
}

TEST(ArcsEliminator, RoundsCornersBeyondTheLimitOrKeepsTheArc) {
  const Arc quarter({0, 0}, 1, 0, 90);
  const auto rounded = Eliminate(quarter, 0.5);
  // Element 1 joins the two shortened tangents. It is a quarter circle of radius 0.5 around (0.5,
  // 0.5), hence the length pi / 4.
  const Arc* rounding = krGeometryUtils::FindArc(*rounded.GetElements()[1]);
  ASSERT_TRUE(rounding);
  EXPECT_LT(Distance(rounding->GetCenter(), {0.5, 0.5}), 1e-15);
  EXPECT_NEAR(rounding->GetLength(), M_PI / 4, 1e-15);
  for (const double sweep : {90, -90, 180, 190}) {
    EXPECT_EQ(Eliminate({{0, 0}, 1, 0, sweep}, 0.5, true).GetElements().size(), 1) << sweep;
  }
  // Each quarter of this arc needs only 1 along its tangents, which is within 1.5, so even with
  // keep set it becomes lines.
  EXPECT_EQ(Eliminate({{0, 0}, 1, 0, 270}, 1.5, true).GetElements().size(), 6);
}

// Random half circles, whose tangents are parallel only but for rounding.
TEST(ArcsEliminator, RefusesHalfCirclesWithoutLimit) {
  for (double angle = 0.1; angle < 360; angle += 7.3) {
    EXPECT_THROW(Eliminate({{angle, 1}, 1 + angle, angle, 180}, kr2dArcsEliminator::kNoLimit),
                 misc::krException);
  }
}

TEST(GeometryUtils, KnowsTheSameSegment) {
  const kr2dLine<double> line({1, 2}, {3, 4});
  EXPECT_TRUE(AreLinesCoincident(line, line));
  // The direction of a segment doesn't matter.
  EXPECT_TRUE(AreLinesCoincident(line, {{3, 4}, {1, 2}}));
  EXPECT_FALSE(AreLinesCoincident(line, {{1, 2}, {3, 5}}));
}

}  // namespace
}  // namespace cadcam
