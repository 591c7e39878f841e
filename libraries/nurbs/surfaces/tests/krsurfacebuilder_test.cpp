/*
 * Builds planes, patches between four borders, surfaces of revolution and skins, and compares
 * single points with values worked out by hand. The borders are straight lines with parameters
 * from 0 to 1, so corners and middles are easy to tell. Input that doesn't fit together has to
 * raise, and the message names the step that failed.
 */
#include "nurbs/surfaces/krsurfacebuilder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "misc/tests/getexception.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

krCurve MakeLine(const Point& a, const Point& b) {
  return krCurve({a, b}, {1, 1}, 1, {0, 0, 1, 1});
}
Point GetPoint(const krSurface& surface, double u, double v) {
  Point point;
  surface.EvaluatePoint(u, v, point);
  return point;
}

TEST(SurfaceBuilder, Planes) {
  const krTrimLoop square(
      krCurve(std::vector<cadcam::krUVControlPoint>{{1, 1, 1}, {3, 1, 1}, {3, 2, 1}, {1, 2, 1}, {1, 1, 1}}, 1,
              {0, 0, 1, 2, 3, 4, 4}));
  // The plane goes through the normal times 5, without making its length 1: (0, 2, 0) gives y =
  // 10. The axes of u and v depend on the normal and form a right-handed system with it, so v runs
  // along -y for a normal looking down. The tiny tilt of the second row mustn't make the axes
  // jump.
  const struct {
    Point normal, at;  // of the parameters (3, 2)
  } cases[] = {{{0, 0, 1}, {3, 2, 5}},
               {{1e-7, 0, 1}, {3, 2, 5}},
               {{0, 0, -1}, {3, -2, -5}},
               {{0, 2, 0}, {3, 10, -2}},
               {{1, 0, 0}, {5, 2, -3}}};
  for (const auto& row : cases) {
    const krSurface plane = krSurfaceBuilder::CreateTrimmedPlanSurface(row.normal, 5, {square});
    EXPECT_LT((GetPoint(plane, 3, 2) - row.at).Length(), 1e-5)
        << row.at.x << " " << row.at.y << " " << row.at.z;
    EXPECT_EQ(plane.GetMinU(), 1);
    EXPECT_EQ(plane.GetTrimLoops().size(), 1);
  }
  EXPECT_EQ(misc::GetExceptionCode([] { krSurfaceBuilder::CreateTrimmedPlanSurface({0, 0, 1}, 5, {}); }),
            2079);
}

TEST(SurfaceBuilder, PatchesAndSweeps) {
  // The borders share their corners, whose heights are 0, 0, 5 and 0. The middle therefore lies at
  // 5 / 4 = 1.25.
  const krCurve low = MakeLine({0, 0, 0}, {10, 0, 0}), high = MakeLine({0, 10, 5}, {10, 10, 0}),
                left = MakeLine({0, 0, 0}, {0, 10, 5}), right = MakeLine({10, 0, 0}, {10, 10, 0});
  const krSurface bilinear = krSurfaceBuilder::CreateBilinearCoonsPatch(low, high, left, right);
  const krSurface bicubic = krSurfaceBuilder::CreateBicubicCoonsPatchWithAdiniTwist(low, high, left, right);
  EXPECT_LT((GetPoint(bilinear, 0.5, 0.5) - Point(5, 5, 1.25)).Length(), 1e-12);
  // Between straight borders both kinds of patch are the same surface.
  EXPECT_LT((GetPoint(bicubic, 0.3, 0.8) - GetPoint(bilinear, 0.3, 0.8)).Length(), 1e-12);
  EXPECT_EQ(misc::GetException([&] {
              // The left border in place of the right one doesn't meet the end of the low one at
              // (10, 0, 0).
              krSurfaceBuilder::CreateBilinearCoonsPatch(low, high, left, left);
            }).GetMessage(),
            L"N_ascblc failed");

  // The end (2, 0, 8) of the line after half a turn is (-2, 0, 8). The axis needn't have length 1.
  const krSurface cone = krSurfaceBuilder::CreateRevolvedSurface(
      {0, 0, -1}, {0, 0, 3}, MakeLine({4, 0, 0}, {2, 0, 8}), 0, std::numbers::pi);
  EXPECT_LT((GetPoint(cone, 1, 1) - Point(-2, 0, 8)).Length(), 1e-12);
  krCurvArray sections;
  // One section spans no surface. Two are enough, even though degree 3 is asked for.
  sections.AddCurve(low);
  EXPECT_EQ(misc::GetException([&] { krSurfaceBuilder::CreateSkinSurface(sections, 3); }).GetMessage(),
            L"N_ascgsk failed");
  sections.AddCurve(high);
  EXPECT_LT((GetPoint(krSurfaceBuilder::CreateSkinSurface(sections, 3), 0, 1) - Point(0, 10, 5)).Length(),
            1e-12);
}

}  // namespace
