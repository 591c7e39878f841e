/*
 * Checks predicates on plane geometries and on parent arrays of contours. Kinds, closedness and
 * extremes are asked of single geometries, while AreTwins compares two, which must have the same
 * points in the same direction. Twins are tried in both orders, so the relation must be symmetric.
 */
#include "cadcam/measure/krgeometryutils.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/intersect/krcontourinclusion.h"

namespace {

using namespace cadcam;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Contour = kr2dContour<double>;

TEST(GeometryUtils, TellsKindsApart) {
  Contour inner, outer;
  inner.AddGeometry(misc::MakeAutoPointer<Line>(krTPoint2d<double>(0, 0), krTPoint2d<double>(1, 0)));
  inner.AddGeometry(misc::MakeAutoPointer<Arc>(krTPoint2d<double>(0, 0), 1, 0, 90));
  outer.AddGeometry(misc::MakeAutoPointer<Contour>(inner));
  EXPECT_TRUE(krGeometryUtils::IsContour(inner) && krGeometryUtils::IsLine(*inner.GetElements()[0]) &&
              krGeometryUtils::IsArc(*inner.GetElements()[1]));
  EXPECT_FALSE(krGeometryUtils::IsArc(inner) || krGeometryUtils::IsLine(inner));
  EXPECT_TRUE(krGeometryUtils::ContainsArc(inner));
  // Only direct elements are looked at; the arc in outer lies one level deeper.
  EXPECT_FALSE(krGeometryUtils::ContainsArc(outer));
}

TEST(GeometryUtils, IsClosedWithinTheTolerance) {
  // The gap between the ends is 1e-3, just between the two tolerances.
  const Contour contour(kr2dPolyLine<double>{{0, 0}, {1, 0}, {0, 1}, {0, 1e-3}});
  EXPECT_TRUE(krGeometryUtils::IsClosed(contour, 1.1e-3));
  EXPECT_FALSE(krGeometryUtils::IsClosed(contour, 0.9e-3));
}

TEST(GeometryUtils, ExtremaInEndpoints) {
  // A quarter from 0 to 90 degrees has its extremes at its ends; the half has its top at 90
  // inside, and the arc from 10 to -10 its rightmost point at 0.
  EXPECT_TRUE(krGeometryUtils::IsExtremumPointsInEndpoints(Arc({5, 7}, 1, 0, 90)));
  EXPECT_FALSE(krGeometryUtils::IsExtremumPointsInEndpoints(Arc({5, 7}, 1, 0, 180)));
  EXPECT_FALSE(krGeometryUtils::IsExtremumPointsInEndpoints(Arc({5, 7}, 1, 10, -20)));
  EXPECT_TRUE(krGeometryUtils::IsExtremumPointsInEndpoints(Line({2, 3}, {-1, 9})));
}

TEST(GeometryUtils, TwinsGoTheSameWay) {
  // An end moved by 5e-11 still matches and one moved by 2e-10 doesn't, so the tolerance lies
  // between.
  const Line line({100, 0}, {0, 7});
  const Arc upper({0, 0}, 1, 0, 180), circle({0, 0}, 1, 0, 360);
  Arc turnedTwice({0, 0}, 1, 180, -180);  // by way of the same points, given from the other end
  turnedTwice.Reverse();
  const Contour contour(kr2dPolyLine<double>{{0, 0}, {1, 0}, {0, 1}, {0, 0}}),
      later(kr2dPolyLine<double>{{1, 0}, {0, 1}, {0, 0}, {1, 0}}),
      shorter(kr2dPolyLine<double>{{0, 0}, {1, 0}, {0, 1}});
  // A point isn't a twin even of itself.
  const kr2dPoint<double> point(1, 2);
  const struct {
    const char* name;
    const kr2dGeometry<double>&a, &b;
    bool areTwins;
  } cases[] = {
      {"rounded line", line, Line({100, 0}, {5e-11, 7}), true},
      {"moved line", line, Line({100, 0}, {2e-10, 7}), false},
      {"line back", line, Line({0, 7}, {100, 0}), false},
      {"chord", Line({1, 0}, {-1, 0}), upper, false},
      {"arc", upper, turnedTwice, true},
      {"lower half", upper, Arc({0, 0}, 1, 0, -180), false},
      {"clockwise circle", circle, Arc({0, 0}, 1, 0, -360), false},
      {"contour", contour, Contour(contour), true},
      {"contour from another corner", contour, later, false},
      {"open contour", contour, shorter, false},
      {"contours without elements", Contour(), Contour(), true},
      {"points", point, point, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(AreTwins(c.a, c.b), c.areTwins) << c.name;
    EXPECT_EQ(AreTwins(c.b, c.a), c.areTwins) << c.name;
  }
}

TEST(ParentArray, DepthsAndChildren) {
  // An entry that names itself is a root, here 0 and 3. Element 2 has parent 1 and grandparent 0,
  // hence depth 2; roots aren't listed as their own children.
  const std::vector<size_t> parents = {0, 0, 1, 3, 1};
  EXPECT_EQ(kr2dContourUtils::CalculateDepths(parents), (std::vector<size_t>{0, 1, 2, 0, 2}));
  EXPECT_EQ(kr2dContourUtils::CalculateChildren(parents),
            (std::vector<std::vector<size_t>>{{1}, {2, 4}, {}, {}, {}}));
}

}  // namespace
