/*
 * Checks that the corners of a polyline move to the nearest place on trimmed surfaces, be it
 * within a face, on a border or at a corner, and that the projecting mode adds points so that the
 * line follows the surface. The tests send their points through Snap, which returns the corners of
 * the one resulting curve. Expected places are worked out by hand or bounded by a dense grid of
 * samples.
 */
#include "nurbs/surfaces/nurbssnapper.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/kit/kitbuildsurface.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Points = std::vector<Point>;

// A cylinder of radius 10 above z = 0, and a plate of 40 by 40 at its foot with a hole around it, from x =
// -12 to 12 and y = -12 to 12.
krSurfArray MakePart() {
  krSurfArray part;
  part.AddSurface(krSurface(krSurfaceInt(
      kit::MakeRevolvedSurface({}, {0, 0, 1}, kit::MakeLine({10, 0, 0}, {10, 0, 20}), 0, 360).value)));
  // Knots from -20 to 20 over the same lengths make u and v equal to x and y, so the squares below
  // are given in plain coordinates.
  const kit::Surface plate{1,
                           1,
                           2,
                           2,
                           {{-20, -20, 0, 1}, {-20, 20, 0, 1}, {20, -20, 0, 1}, {20, 20, 0, 1}},
                           {-20, -20, 20, 20},
                           {-20, -20, 20, 20}};
  const auto makeSquare = [](double size) {
    return krTrimLoopInt(krCurveInt(
        std::vector<cadcam::krUVControlPoint>{
            {-size, -size, 1}, {size, -size, 1}, {size, size, 1}, {-size, size, 1}, {-size, -size, 1}},
        1, {0, 0, 1, 2, 3, 4, 4}));
  };
  part.AddSurface(krSurface(krSurfaceInt(krSurfaceInt(plate), {makeSquare(20), makeSquare(12)})));
  return part;
}

Points Snap(const Points& polyline, bool project, const krSurfArray& part = MakePart()) {
  const auto curves = NURBSSnapper::SnapPolylineToSurface(part, polyline, 0.01, project);
  EXPECT_EQ(curves->Size(), 1);
  Points corners;
  for (const cadcam::krControlPoint& p : curves->GetCurve(0).GetCurveNet())
    corners.push_back({p.x, p.y, p.z});
  return corners;
}

TEST(NurbsSnapper, PointsMoveToTheNearestPlace) {
  const struct {
    Point point, expected;
  } cases[] = {
      {{13, 0, 15}, {10, 0, 15}},                               // the wall from outside and from inside
      {{0, 6, 15}, {0, 10, 15}},   {{15, 16, 2}, {15, 16, 0}},  // the plate
      {{11.5, 0, -3}, {12, 0, 0}},                              // the border of its hole
      {{30, 30, 1}, {20, 20, 0}},                               // its corner
      {{0, 13, 30}, {0, 10, 20}},                               // the cylinder's rim
  };
  Points given;
  // Trimming decides the fourth point: from (11.5, 0, -3) the hole's border at x = 12 is 3.04 away
  // and the foot of the wall 3.35, while the plate straight above is cut out.
  for (const auto& row : cases) given.push_back(row.point);
  const Points snapped = Snap(given, false);
  ASSERT_EQ(snapped.size(), std::size(cases) + 1);  // closed
  for (size_t i = 0; i < std::size(cases); ++i)
    EXPECT_LT((snapped[i] - cases[i].expected).Length(), 1e-6) << i;
  EXPECT_EQ(snapped.front(), snapped.back());
}

// A loop with four corners whose sides are arcs in space.
TEST(NurbsSnapper, RoundBordersCountAsRound) {
  const kit::Surface wall =
      kit::MakeRevolvedSurface({}, {0, 0, 1}, kit::MakeLine({10, 0, 0}, {10, 0, 20}), 0, 360).value;
  const krTrimLoopInt loop(krCurveInt(
      std::vector<cadcam::krUVControlPoint>{
          {0.1, 0.2, 1}, {0.6, 0.2, 1}, {0.6, 0.8, 1}, {0.1, 0.8, 1}, {0.1, 0.2, 1}},
      1, {0, 0, 1, 2, 3, 4, 4}));
  krSurfArray patch;
  patch.AddSurface(krSurface(krSurfaceInt(krSurfaceInt(wall), {loop})));
  std::vector<double> u, v;
  // The grid includes the borders, and its nearest sample can't be closer than the true nearest
  // place, so the snapped distance may exceed it by the tolerance at most. The loop's sides along
  // u span half a turn; taken as straight lines in space they would cut through the axis.
  for (int i = 0; i <= 400; ++i) u.push_back(0.1 + 0.5 * i / 400), v.push_back(0.2 + 0.6 * i / 400);
  const Points samples = kit::EvaluateGrid(wall, u, v);
  Points given;
  for (int i = 0; i < 200; ++i)
    given.push_back({25 * std::sin(1.0 * i), 25 * std::sin(1.7 * i + 1), 10 + 20 * std::sin(2.3 * i)});
  const Points snapped = Snap(given, false, patch);
  for (size_t i = 0; i < given.size(); ++i) {
    double nearest = INFINITY;
    for (const Point& sample : samples) nearest = std::min(nearest, (sample - given[i]).Length());
    EXPECT_LT((snapped[i] - given[i]).Length(), nearest + 0.01) << i;
  }
}

// A cone of 20 that was cut at half its height. On the way round its parameters the whole tip is one point.
TEST(NurbsSnapper, RimsOfConesWithATip) {
  const kit::Surface whole =
      kit::MakeRevolvedSurface({}, {0, 0, 1}, kit::MakeLine({20, 0, -20}, {0, 0, 20}), 0, 360).value;
  const krTrimLoopInt loop(krCurveInt(
      std::vector<cadcam::krUVControlPoint>{{0, 0.5, 1}, {0, 1, 1}, {1, 1, 1}, {1, 0.5, 1}, {0, 0.5, 1}}, 1,
      {0, 0, 1, 2, 3, 4, 4}));
  krSurfArray cone;
  cone.AddSurface(krSurface(krSurfaceInt(krSurfaceInt(whole), {loop})));
  Points given;
  // At z = -1 the uncut cone has a radius of 10.5 and would be closer, but the loop keeps only v
  // from 0.5, which is z = 0 and radius 10. The rim is thus nearest, 1 away both across and down:
  // sqrt(2).
  for (int i = 0; i < 50; ++i) given.push_back({11 * std::cos(1.0 * i), 11 * std::sin(1.0 * i), -1});
  const Points snapped = Snap(given, false, cone);
  for (size_t i = 0; i < given.size(); ++i) {
    EXPECT_NEAR((snapped[i] - given[i]).Length(), std::sqrt(2), 0.01) << i;
    EXPECT_NEAR(snapped[i].z, 0, 1e-9) << i;
  }
}

TEST(NurbsSnapper, ProjectedLinesFollowTheSurface) {
  const Points line = Snap({{12, 0, 5}, {0, 12, 10}, {-12, 0, 5}, {0, -12, 5}}, true);
  // At radius 10 a chord that strays by 0.01 spans about 0.09 radians, so a full round takes some
  // 70 of them. The bounds leave room for other ways to split.
  EXPECT_GT(line.size(), 40);
  EXPECT_LT(line.size(), 400);
  for (size_t i = 1; i < line.size(); ++i) {
    // A chord strays most at its middle, so this is the place to measure.
    const Point middle = 0.5 * (line[i - 1] + line[i]);
    EXPECT_NEAR(std::hypot(middle.x, middle.y), 10, 0.01);
  }
  // From the plate across the gap to the wall.
  EXPECT_LT(Snap({{15, 0, 0}, {10, 0, 3}}, true).size(), 40);
}

TEST(NurbsSnapper, RefusesNothing) {
  const krSurfArray part = MakePart();
  EXPECT_THROW(NURBSSnapper::SnapPolylineToSurface(part, {}, 0.01, false), misc::krException);
  EXPECT_THROW(NURBSSnapper::SnapPolylineToSurface({}, {{1, 2, 3}}, 0.01, false), misc::krException);
  EXPECT_THROW(NURBSSnapper::SnapPolylineToSurface(part, {{1, 2, 3}}, 0, false), misc::krException);
}

}  // namespace
