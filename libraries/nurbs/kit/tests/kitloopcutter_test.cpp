/*
 * Cuts closed loops to a box of 2 by 1 and compares the area of what remains with one worked out
 * by hand. The table goes through the ways a loop can meet the box: inside, round it, across sides
 * and corners, in several pieces or just touching. The checks after it cover loops without a
 * common area and a box without one.
 */
#include "nurbs/kit/kitloopcutter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/tests/getarea.h"

namespace {

using namespace kit;

const cadcam::kr2dBoundingBox<double> kBox({0, 0}, {2, 1});

// Corner i gets the parameter i; four points give the knots 0, 0, 1, 2, 3, 3. The polygon is
// closed only if the caller repeats the first point at the end.
Curve MakePolygon(const std::vector<Point>& points) {
  Curve curve{1, {}, {0}};
  for (size_t i = 0; i < points.size(); ++i) {
    curve.points.push_back(ToControlPoint(points[i]));
    curve.knots.push_back(double(i));
  }
  curve.knots.push_back(curve.knots.back());
  return curve;
}

TEST(KitLoopCutter, KeepsWhatLoopAndBoxHaveInCommon) {
  constexpr double kPi = std::numbers::pi;
  const auto circle = [](double x, double y, double radius, double turn = 360) {
    return MakeEllipticArc({{x, y, 0}}, radius, radius, 0, turn).value;
  };
  const struct {
    const char* name;
    Curve loop;
    // Area shared with the box. All but a corner: 2 - 0.5 * 0.5 / 2 = 1.875. Arms from the right:
    // 2 * 1 * 0.2 = 0.4. Arms from the left: 0.5 * 0.2 + 0.4 * 0.3 = 0.22.
    double area;
  } cases[] = {
      {"inside", circle(1, 0.5, 0.3), 0.09 * kPi},
      {"clockwise", circle(1, 0.5, 0.3, -360), 0.09 * kPi},
      {"half", circle(0, 0.5, 0.3), 0.045 * kPi},
      {"quarter round the lowest corner", circle(0, 0, 0.3), 0.0225 * kPi},
      {"quarter round another corner", circle(2, 1, 0.3), 0.0225 * kPi},
      {"all but a corner",
       MakePolygon({{0.5, -9, 0},
                    {9, -9, 0},
                    {9, 9, 0},
                    {-9, 9, 0},
                    {-9, 0.5, 0},
                    {0, 0.5, 0},
                    {0.5, 0, 0},
                    {0.5, -9, 0}}),
       1.875},
      {"round the box", circle(1, 0.5, 3), 2},
      {"open half circle", MakeEllipticArc({{1, 0.2, 0}}, 0.3, 0.3, 0, 180).value, 0.045 * kPi},
      {"two arms from the right",
       MakePolygon({{3, 0.1, 0},
                    {3, 0.9, 0},
                    {1, 0.9, 0},
                    {1, 0.7, 0},
                    {2.5, 0.7, 0},
                    {2.5, 0.3, 0},
                    {1, 0.3, 0},
                    {1, 0.1, 0},
                    {3, 0.1, 0}}),
       0.4},
      {"two arms from the left, past the corner",
       MakePolygon({{-1, -0.5, 0},
                    {1, -0.5, 0},
                    {1, 0.2, 0},
                    {0.5, 0.2, 0},
                    {0.5, -0.2, 0},
                    {-0.5, -0.2, 0},
                    {-0.5, 0.5, 0},
                    {0.4, 0.5, 0},
                    {0.4, 0.8, 0},
                    {-1, 0.8, 0},
                    {-1, -0.5, 0}}),
       0.22},
      {"from corner to corner, with a tip on the border",
       MakePolygon({{1, 1, 0}, {1, -1, 0}, {3, -1, 0}, {2, 0, 0}, {1, 1, 0}}), 0.5},
      {"round the box, touching its side",
       MakePolygon({{2.5, -0.5, 0}, {2.5, 1.5, 0}, {-1, 1.5, 0}, {-1, -0.5, 0}, {1, 0, 0}, {2.5, -0.5, 0}}),
       2},
      {"along a side", MakePolygon({{0.5, 0, 0}, {1.5, 0, 0}, {1.5, 0.5, 0}, {0.5, 0.5, 0}, {0.5, 0, 0}}),
       0.5},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const Result<Curve> cut = CutLoopToBox(row.loop, kBox, 1e-9);
    ASSERT_EQ(cut.status, Status::Success);
    EXPECT_NEAR(GetArea(cut.value), row.area, 1e-4);
    // This holds also for the open half circle, and where the loop falls into two arms: the result
    // is one closed curve whose links between the arms add no area.
    EXPECT_TRUE(IsClosed(cut.value));
    for (const auto& p : cut.value.points) {
      const Point point = ToPoint(p);
      // Control points of an arc may lie outside the box although the curve doesn't, so they are
      // checked for polygons alone.
      if (p.weight == 1 && cut.value.degree == 1) {
        EXPECT_TRUE(point.x >= -1e-12 && point.x <= 2 + 1e-12 && point.y >= -1e-12 && point.y <= 1 + 1e-12);
      }
    }
  }
  EXPECT_EQ(CutLoopToBox(circle(5, 5, 1), kBox, 0).status, Status::OutsideOfDomain);
  // Rests on a corner from outside.
  EXPECT_EQ(
      CutLoopToBox(MakePolygon({{2, 0, 0}, {2, 0, 0}, {1.5, -0.5, 0}, {2.5, -0.5, 0}, {2, 0, 0}}), kBox, 1e-9)
          .status,
      Status::OutsideOfDomain);
  // The loop encloses the whole box, so no crossing offers a start. The result begins at the
  // lowest corner.
  EXPECT_EQ(CutLoopToBox(circle(1, 0.5, 3), kBox, 0).value.points.front(), ToControlPoint({0, 0, 0}));
  // This box has no width. The circle lies outside as well, so the box must be judged first to get
  // this status.
  EXPECT_EQ(CutLoopToBox(circle(5, 5, 1), {{0, 0}, {0, 1}}, 0).status, Status::InvalidInput);
}

}  // namespace
