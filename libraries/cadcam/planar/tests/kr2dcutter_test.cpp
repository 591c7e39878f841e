/*
 * Checks cutters that tell which parts of a curve lie outside a disc or a polygon, and the
 * trimming of whole contours by them. Cut returns pairs of numbers, the start and end of each part
 * that is kept, as fractions of the curve from 0 to 1. What merely touches or follows the outline
 * is kept. The last test trims many lines at two sizes of polygon and compares the times.
 */
#include "cadcam/planar/kr2dcutter.h"

#include <gtest/gtest.h>

#include <chrono>

#include "cadcam/geometry/kr2dpoint.h"

namespace intersect {
namespace {

using namespace cadcam;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Intervals = std::vector<double>;

void ExpectNear(const Intervals& found, const Intervals& expected, const char* name) {
  // The assertion leaves this helper before the loop could read past the shorter list; the caller
  // goes on with its next case.
  ASSERT_EQ(found.size(), expected.size()) << name;
  for (size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], expected[i], 1e-12) << name;
}

TEST(Cutter, LeavesWhatLiesOutside) {
  const kr2dCircleCutter disc({0, 0}, 1);
  const kr2dPolygonBasedCutter square({{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}});
  const Line across({-2, 0}, {2, 0}), inside({0.2, 0.2}, {0.5, 0.5}), outside({3, 3}, {4, 4});
  const Line touching({-1, 1}, {1, 1}), edge({1, 1}, {1, 0}), longerThanEdge({1, -1}, {1, 3});
  const Arc outline({0, 0}, 1, 30, 200), inner({0, 0}, 0.5, 0, 360), half({0, 0}, 0.5, 45, 180);
  const Arc around({0.5, 0.5}, 2, 0, 360), aroundCorner({0, 0}, 0.5, 0, 360);
  const struct {
    const char* name;
    const kr2dCutter& cutter;
    const kr2dGeometry<double>& curve;
    // The line from x = -2 to 2 is 4 long and meets the disc at -1 and 1, hence at 0.25 and 0.75.
    // The half circle starts at 45 degrees and leaves the square at 90, which is 45 of 180 degrees
    // or 0.25. An empty list means that nothing is left.
    Intervals kept;
  } cases[] = {
      {"line across the disc", disc, across, {0, 0.25, 0.75, 1}},
      {"line in the disc", disc, inside, {}},
      {"line far from the disc", disc, outside, {0, 1}},
      {"line that touches the disc", disc, touching, {0, 1}},
      {"arc on the circle", disc, outline, {0, 1}},
      {"arc in the disc", disc, inner, {}},
      {"line in the square", square, inside, {}},
      {"edge backwards", square, edge, {0, 1}},
      {"line along an edge", square, longerThanEdge, {0, 1}},
      {"circle around the square", square, around, {0, 1}},
      {"circle around a corner", square, aroundCorner, {0.25, 1}},
      {"half circle that leaves the square", square, half, {0.25, 1}},
  };
  for (const auto& c : cases) ExpectNear(c.cutter.Cut(c.curve), c.kept, c.name);
}

TEST(Cutter, KnowsItsBoxAndOutline) {
  const kr2dCircleCutter disc({1, 2}, 3);
  EXPECT_EQ(disc.GetBoundingBox(), kr2dBoundingBox<double>({-2, -1}, {4, 5}));
  EXPECT_NEAR(disc.BuildBoundary().GetLength(), 6 * M_PI, 1e-12);
  const kr2dPolygonBasedCutter triangle({{0, 0}, {3, 0}, {0, 4}, {0, 0}});
  EXPECT_EQ(triangle.GetBoundingBox(), kr2dBoundingBox<double>({0, 0}, {3, 4}));
  EXPECT_EQ(triangle.BuildBoundary().GetLength(), 12);
}

// Polylines, points and lines without length are no curves to cut, and a polygon must repeat its
// first point at the end.
TEST(Cutter, RefusesOtherCurves) {
  const kr2dCircleCutter disc({0, 0}, 1);
  EXPECT_THROW(disc.Cut(kr2dPoint<double>(0, 0)), misc::krException);
  EXPECT_THROW(disc.Cut(kr2dPolyLine<double>({{0, 0}, {1, 1}})), misc::krException);
  EXPECT_THROW(disc.Cut(Line({0, 0}, {0, 0})), misc::krException);
  EXPECT_THROW(kr2dPolygonBasedCutter({{0, 0}, {1, 0}, {1, 1}}), misc::krException);
}

// Chords of a disc whose outline has very many edges: each line meets two of them.
TEST(TrimContour, LooksAtTheEdgesNearEachLine) {
  constexpr int kLines = 2000;
  const auto trim = [&](int edges) {
    kr2dPolyLine<double> polygon;
    for (int i = 0; i < edges; ++i)
      polygon.AddPoint(std::cos(2 * M_PI * i / edges), std::sin(2 * M_PI * i / edges));
    polygon.Close();
    kr2dContour<double> lines;
    double cut = 0;
    for (int i = 0; i < kLines; ++i) {
      // The half step keeps the lines off the top and the bottom of the disc: y runs from -0.9995
      // to 0.9995.
      const double y = (i + 0.5) * 2 / kLines - 1;
      lines.AddGeometry(misc::MakeAutoPointer<Line>(krTPoint2d<double>(-2, y), krTPoint2d<double>(2, y)));
      cut += 2 * std::sqrt(1 - y * y);
    }
    const auto start = std::chrono::steady_clock::now();
    TrimContour(lines, {misc::MakeAutoPointer<kr2dPolygonBasedCutter>(polygon)});
    const auto time = std::chrono::steady_clock::now() - start;
    // The polygon is a little smaller than the disc, by an amount that falls with the square of
    // its edges. The limit follows that: 4 for 100 edges, 0.0001 for 20000, over all the lines.
    EXPECT_NEAR(lines.GetLength(), 4 * kLines - cut, 20.0 * kLines / edges / edges);
    return time;
  };
  const auto few = trim(100);
  // There are 200 times as many edges. Looking at all of them for each line would cost about as
  // many times the time, so the factor of 100 rules that out.
  EXPECT_LT(trim(20'000), 100 * few);
}

}  // namespace
}  // namespace intersect
