#include "cadcam/contours/restorearcs.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/planar/kr2dgeometrypolygonizer.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

constexpr double kTolerance = 0.01;

PolyLine Polygonize(const kr2dGeometry<double>& geometry) {
  return kr2dGeometryPolygonizer<double>::Polygonize(geometry, kTolerance);
}

std::string Restore(const Contour& contour, const Contour& reference) {
  const auto result = kr2dContourUtils::RestoreArcs({contour}, {Contour(), reference}, kTolerance);
  EXPECT_EQ(result.size(), 1u);
  EXPECT_TRUE(result[0].IsValid(0));
  EXPECT_EQ(result[0].IsClosed(), contour.IsClosed());
  return ToText(result[0]);
}

const Arc kCircle({1, 0}, 2, 0, 360);

TEST(RestoreArcs, OfPolygonsMadeFromThem) {
  const Contour slot = Chain(Line({-3, -1}, {3, -1}), Arc({3, 0}, {3, -1}, {3, 1}, false),
                             Line({3, 1}, {-3, 1}), Arc({-3, 0}, {-3, 1}, {-3, -1}, false));
  Contour reversed = slot;
  reversed.Reverse();
  EXPECT_EQ(Restore(Contour(Polygonize(slot)), slot), ToText(slot));
  EXPECT_EQ(Restore(Contour(Polygonize(reversed)), slot), ToText(reversed));
  EXPECT_EQ(Restore(slot, slot), ToText(slot));
  EXPECT_EQ(Restore(slot, Contour()), ToText(slot));

  // A circle has no start of its own.
  PolyLine circle = Polygonize(kCircle);
  EXPECT_EQ(Restore(Contour(circle), Chain(kCircle)), "3,0 (360) 3,0");
  const Point start = circle.GetPoints()[5];
  circle.SetBegin(circle.GetPoints().begin() + 5);
  circle.Reverse();
  EXPECT_EQ(Restore(Contour(circle), Chain(kCircle)), ToText(start) + " (-360) " + ToText(start));
}

TEST(RestoreArcs, LeavesStraightCutsStraight) {
  const PolyLine circle = Polygonize(kCircle);
  const size_t half = circle.GetPoints().size() / 2;
  ASSERT_EQ(circle.GetPoints().size() % 2, 1u);
  PolyLine disc(std::vector<Point>(circle.GetPoints().begin(), circle.GetPoints().begin() + half + 1));
  disc.Close();
  const struct {
    const char* name;
    PolyLine polyline;
    const char* expected;
  } cases[] = {
      {"half a disc", disc, "3,0 (180) -1,0 - 3,0"},
      {"a square in the circle", {{3, 0}, {1, 2}, {-1, 0}, {1, -2}, {3, 0}}, "3,0 - 1,2 - -1,0 - 1,-2 - 3,0"},
      {"a single chord",
       {{0, 0}, circle.GetPoints()[0], circle.GetPoints()[1], {0, 0}},
       "0,0 - 3,0 - 2.9616,0.39018 - 0,0"},
  };
  for (const auto& [name, polyline, expected] : cases) {
    EXPECT_EQ(Restore(Contour(polyline), Chain(kCircle)), expected) << name;
  }
}

TEST(RestoreArcs, AnywhereInThePlane) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> coordinate(-2000, 2000), radius(0.1, 500), angle(0, 360),
      sweep(-360, 360);
  for (int round = 0; round < 500; ++round) {
    const Arc arc({coordinate(random), coordinate(random)}, radius(random), angle(random), sweep(random));
    const PolyLine chords = Polygonize(arc);
    if (chords.GetPoints().size() < 3) continue;
    ASSERT_EQ(Restore(Contour(chords), Chain(arc)), ToText(Chain(arc))) << round;
  }
}

}  // namespace
