/*
 * Checks how the surfaces of drilled holes are recognised and grouped, and how the closest point
 * among several surfaces is found. The shapes are lines turned about the z axis, mixed with faces
 * that resemble a hole but aren't one. Shapes come back in the order in which their first surface
 * was added, and the indices in the checks rely on that.
 */
#include "nurbs/surfaces/krsurfacetools.h"

#include <gtest/gtest.h>

#include <numbers>

#include "mathdef/krangles.h"
#include "nurbs/surfaces/krsurfacebuilder.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

using mathdef::kPi;

// The points lie in the plane y = 0, so their x is the radius and their z the height.
krSurface Revolve(const Point& a, const Point& b, double start, double end) {
  return krSurfaceBuilder::CreateRevolvedSurface({0, 0, 0}, {0, 0, 1},
                                                 krCurve({a, b}, {1, 1}, 1, {0, 0, 1, 1}), start, end);
}

TEST(DrillingShapeFinder, GroupsTheSurfacesOfAHole) {
  // Of the eight surfaces five belong to holes: two halves of one cylinder, a cone, a wider
  // cylinder and a truncated cone. The ring, the patch and the square tube have to be left out,
  // which makes four shapes.
  krSurfArray surfaces;
  surfaces.AddSurface(Revolve({5, 0, 0}, {5, 0, 20}, 0, kPi));
  surfaces.AddSurface(Revolve({5, 0, 20}, {0, 0, 23}, 0, 2 * kPi));
  surfaces.AddSurface(Revolve({5, 0, 20}, {5, 0, 0}, kPi, 2 * kPi));  // the other half, upside down
  surfaces.AddSurface(Revolve({6, 0, 0}, {6, 0, 20}, 0, 2 * kPi));    // same ends, another radius
  surfaces.AddSurface(Revolve({5, 0, 0}, {9, 0, 0}, 0, 2 * kPi));     // a flat ring
  surfaces.AddSurface(Revolve({5, 0, 20}, {7, 0, 25}, 0, 2 * kPi));
  surfaces.AddSurface(
      krSurfaceBuilder::CreateBilinearCoonsPatch(krCurve({{0, 0, 0}, {1, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1}),
                                                 krCurve({{0, 1, 0}, {1, 1, 1}}, {1, 1}, 1, {0, 0, 1, 1}),
                                                 krCurve({{0, 0, 0}, {0, 1, 0}}, {1, 1}, 1, {0, 0, 1, 1}),
                                                 krCurve({{1, 0, 0}, {1, 1, 1}}, {1, 1}, 1, {0, 0, 1, 1})));
  krCurvArray squares;  // whose corners lie on a circle
  for (const double z : {0.0, 20.0}) {
    // The corners are 5 from the axis, but the middles of the sides just 5 / sqrt(2), about 3.54.
    // Looking at the corners alone would make it a cylinder of radius 5.
    squares.AddCurve(krCurve({{5, 0, z}, {0, 5, z}, {-5, 0, z}, {0, -5, z}, {5, 0, z}}, {1, 1, 1, 1, 1}, 1,
                             {0, 0, 1, 2, 3, 4, 4}));
  }
  surfaces.AddSurface(krSurfaceBuilder::CreateSkinSurface(squares, 1));
  const auto shapes = krSurfaceTools::DrillingShapeFinder::FindDrillingShapes(surfaces);
  ASSERT_EQ(shapes.size(), 4);
  const auto cylinder = shapes[0].shape.DynamicCast<const cadcam::krCylinder<double>>();
  ASSERT_TRUE(cylinder);
  EXPECT_NEAR(cylinder->GetRadius(), 5, 1e-9);
  // Both halves are in one group, though their lines run in opposite directions.
  EXPECT_EQ(shapes[0].surfaces.Size(), 2);
  const auto cone = shapes[1].shape.DynamicCast<const cadcam::krCone<double>>();
  ASSERT_TRUE(cone);
  // The second centre is the tip, where the radius has gone down to 0.
  EXPECT_LT((cone->GetCenter2() - Point(0, 0, 23)).Length(), 1e-9);
  EXPECT_EQ(shapes[2].surfaces.Size(), 1);
  EXPECT_TRUE(shapes[3].shape.DynamicCast<const cadcam::krTruncatedCone<double>>());
}

// Parts have faces like thin lenses, and some whose outline lies beside their surface.
TEST(DrillingShapeFinder, FacesWithoutWidthAreNoReasonToStop) {
  const krSurfaceInt plate(kit::Surface{
      1, 1, 2, 2, {{0, 0, 0, 1}, {0, 10, 0, 1}, {10, 0, 0, 1}, {10, 10, 0, 1}}, {0, 0, 1, 1}, {0, 0, 1, 1}});
  // 5 mm long and 6 um wide.
  using Points2d = std::vector<cadcam::krUVControlPoint>;
  // The poles are 0.0006 off the middle line, and a quadratic piece reaches half of that. On the
  // 10 mm plate this makes 3 um to either side.
  const krCurveInt lens(
      Points2d{{0.2, 0.5, 1}, {0.45, 0.5006, 1}, {0.7, 0.5, 1}, {0.45, 0.4994, 1}, {0.2, 0.5, 1}}, 2,
      {0, 0, 0, 1, 1, 2, 2, 2});
  // The plate ends at u = 1, so nothing of this outline lies on it.
  const krCurveInt beside(Points2d{{2, 0, 1}, {3, 0.2, 1}, {3, 1, 1}, {2, 0.6, 1}, {2, 0, 1}}, 1,
                          {0, 0, 1, 2, 3, 4, 4});
  krSurfArray surfaces;
  for (const krCurveInt& outline : {lens, beside})
    surfaces.AddSurface(krSurface(krSurfaceInt(plate, {krTrimLoopInt(outline)}, true, true)));
  // Added last, so it is found only if the two faces before it don't end the search.
  surfaces.AddSurface(Revolve({5, 0, 0}, {5, 0, 20}, 0, 2 * kPi));
  EXPECT_EQ(krSurfaceTools::DrillingShapeFinder::FindDrillingShapes(surfaces).size(), 1);
}

TEST(SurfaceTools, ClosestPointOfSeveralSurfaces) {
  krSurfArray surfaces;
  // Half tubes on the side of positive y, with the radii 5 and 9.
  surfaces.AddSurface(Revolve({5, 0, 0}, {5, 0, 20}, 0, kPi));
  surfaces.AddSurface(Revolve({9, 0, 0}, {9, 0, 20}, 0, kPi));
  Point closest(1, 1, 1), normal(2, 2, 2);
  // The nearest surface is 30 - 9 = 21 away, more than the 5 allowed, and the results stay as they
  // were.
  EXPECT_FALSE(krSurfaceTools::GetClosestPoint(surfaces, {0, 30, 10}, 5, closest, normal));
  EXPECT_EQ(closest, Point(1, 1, 1));
  // The inner tube is 3 away and the outer one 1, so the outer one has to win although it comes
  // second.
  EXPECT_TRUE(krSurfaceTools::GetClosestPoint(surfaces, {0, 8, 10}, 5, closest, normal));
  EXPECT_LT((closest - Point(0, 9, 10)).Length(), 1e-6);
  // The sign depends on the direction of the surface, so just the axis is compared.
  EXPECT_NEAR(std::abs(normal.y), 1, 1e-6);
  EXPECT_FALSE(krSurfaceTools::GetClosestPoint({}, {0, 8, 10}, 5, closest, normal));
}

}  // namespace
