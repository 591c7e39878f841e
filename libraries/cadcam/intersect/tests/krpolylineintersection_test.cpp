/*
 * Checks how boxes, polylines, lines and arcs meet, mostly against one closed unit square. The
 * early cases cover boxes and plain contact between curves. Later ones ask where a curve meets a
 * polyline, which parts of a polyline lie inside or outside a closed one, and whether two closed
 * ones overlap. Many cases sit on borders and corners, where the answers of the various functions
 * differ.
 */
#include "cadcam/intersect/krpolylineintersection.h"

#include <gtest/gtest.h>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/intersect/krboxrelation.h"

namespace {

using namespace cadcam;
using namespace cadcam::krIntersection;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Box = kr2dBoundingBox<double>;

const PolyLine kSquare{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};

TEST(BoxRelation, TellsWhatBoxesShare) {
  EXPECT_EQ(GetBoxRelation({{0, 0}, {1, 1}}, {{1, 1}, {2, 2}}), BoxRelation::Corner);
  EXPECT_EQ(GetBoxRelation({{0, 0}, {1, 1}}, {{1, 0}, {2, 1}}), BoxRelation::Side);
  EXPECT_EQ(GetBoxRelation({{0, 0}, {2, 2}}, {{1, 1}, {3, 3}}), BoxRelation::Area);
  EXPECT_EQ(GetBoxRelation({{0, 0}, {1, 1}}, {{2, 0}, {3, 3}}), BoxRelation::Disjoint);
  // A default box holds no point, so it shares nothing even with a box around the origin.
  EXPECT_EQ(GetBoxRelation({{0, 0}, {1, 1}}, {}), BoxRelation::Disjoint);
}

TEST(BoxRelation, BoxAsPolyline) {
  using Points = std::vector<krTPoint2d<double>>;
  const auto getPoints = [](const Box& box) {
    return kr2dPolyLineUtils::CreateFromBoundingBox(box).GetPoints();
  };
  EXPECT_EQ(getPoints({{0, 0}, {2, 1}}), (Points{{0, 0}, {0, 1}, {2, 1}, {2, 0}, {0, 0}}));
  // A box without width gives a line there and back, which still ends where it starts.
  EXPECT_EQ(getPoints({{1, 0}, {1, 2}}), (Points{{1, 0}, {1, 2}, {1, 0}}));
  EXPECT_EQ(getPoints({}), Points());
  EXPECT_THROW(getPoints({{1, 1}, {1, 1}}), krcadcamException);
}

TEST(PolyLineIntersection, Polylines) {
  // The box of the zigzag overlaps the square, yet its segments pass around it, so comparing boxes
  // alone would give a wrong answer. The touching line runs from a corner of the square to a
  // corner of the zigzag, and the point lies on the square's right side.
  const PolyLine zigzag{{-1, 0.5}, {-0.5, 2}, {2, 2}, {2, 0.5}}, touching{{1, 1}, {2, 2}}, point{{1, 0.5}};
  EXPECT_FALSE(PolyLinesIntersect(kSquare, zigzag));
  EXPECT_TRUE(PolyLinesIntersect(touching, kSquare));
  EXPECT_TRUE(PolyLinesIntersect(touching, zigzag));
  EXPECT_TRUE(PolyLinesIntersect(point, kSquare));
  EXPECT_TRUE(PolyLinesIntersect(kSquare, point));
  EXPECT_FALSE(PolyLinesIntersect(point, zigzag));
  EXPECT_FALSE(PolyLinesIntersect(point, PolyLine()));
  EXPECT_FALSE(PolyLinesIntersect(kSquare, PolyLine()));
}

TEST(PolyLineIntersection, ParametersAlongPolylines) {
  const PolyLine bridge{{1, -1}, {1, 1}, {3, 1}, {3, -1}};
  std::vector<double> parameters;
  // The parameters belong to the line, not to the bridge: it is 4 long and meets the bridge at x =
  // 1 and x = 3, hence 1/4 and 3/4.
  EXPECT_TRUE(GetLineParametersAlongPolyLine({{0, 0}, {4, 0}}, bridge, parameters));
  EXPECT_EQ(parameters, (std::vector<double>{0.25, 0.75}));
  parameters.clear();
  EXPECT_TRUE(GetParametersAlongPolyLine(Line({0, 0}, {4, 0}), bridge, parameters));
  EXPECT_EQ(parameters, (std::vector<double>{0.25, 0.75}));
  EXPECT_FALSE(GetLineParametersAlongPolyLine({{0, 5}, {4, 5}}, bridge, parameters));

  // The arc passes through the corner of the polyline.
  const Arc arc({0, 0}, 5, 0, 90);
  parameters.clear();
  EXPECT_TRUE(GetParametersAlongPolyLine(arc, PolyLine{{9, 9}, {3, 4}, {9, 9}}, parameters));
  // Both segments end at (3, 4), so the number of hits is left open, but each must lie at about
  // 53.13 of the arc's 90 degrees, near 0.59.
  for (const double t : parameters) EXPECT_NEAR(t, std::atan2(4, 3) / std::atan2(1, 0), 1e-12);
}

TEST(PolyLineIntersection, PartsInsideAndOutside) {
  const struct {
    const char* name;
    PolyLine polyline;
    bool inside, outside;
  } cases[] = {
      {"inside", {{0.2, 0.2}, {0.8, 0.2}, {0.5, 0.8}, {0.2, 0.2}}, true, false},
      {"around", {{-1, -1}, {3, -1}, {0, 9}, {-1, -1}}, false, true},
      {"crossing", {{0.5, 0.5}, {5, 0.5}}, true, true},
      {"crossing from outside to outside", {{-1, 0.5}, {5, 0.5}}, true, true},
      {"leaves late", {{0.2, 0.2}, {0.8, 0.2}, {0.5, 0.8}, {0.5, 1.5}}, true, true},
      {"leaves at a corner", {{0.5, 0.5}, {1, 1}, {2, 2}}, true, true},
      {"equal", kSquare, false, false},
      {"neighbour", {{1, 0}, {2, 0}, {2, 1}, {1, 1}, {1, 0}}, false, true},
      {"longer along a side", {{0.5, 0}, {1.5, 0}}, false, true},
      {"a point", {{0.5, 0.5}}, false, false},
  };
  // Only stretches off the border count. The square against itself therefore gives neither, and
  // the line from (0.5, 0) to (1.5, 0) is outside only by its second half.
  for (const auto& c : cases) {
    EXPECT_EQ(IsSomeOfPolyLineInside(c.polyline, kSquare), c.inside) << c.name;
    EXPECT_EQ(IsSomeOfPolyLineOutside(c.polyline, kSquare), c.outside) << c.name;
  }
  EXPECT_THROW(IsSomeOfPolyLineInside(kSquare, PolyLine{{0, 0}, {1, 0}}), misc::krException);
}

TEST(PolyLineIntersection, ClosedPolylinesOverlap) {
  // The boxes of this triangle and the square overlap, but its slanted side runs along x + y =
  // 2.5, beyond the square's corner at (1, 1).
  const PolyLine corner{{2, 0.5}, {2, 2}, {0.5, 2}, {2, 0.5}},
      inner{{0.2, 0.2}, {0.3, 0.2}, {0.2, 0.3}, {0.2, 0.2}};
  const PolyLine neighbour{{1, 0}, {2, 0}, {2, 1}, {1, 0}};
  EXPECT_FALSE(ClosedPolyLinesOverlap(kSquare, corner));
  EXPECT_TRUE(ClosedPolyLinesOverlap(kSquare, inner));
  EXPECT_TRUE(ClosedPolyLinesOverlap(inner, kSquare));
  // These two share just the point (1, 0), and that is enough for an overlap.
  EXPECT_TRUE(ClosedPolyLinesOverlap(kSquare, neighbour));
  EXPECT_FALSE(ClosedPolyLinesOverlap(kSquare, PolyLine()));
}

}  // namespace
