#include "platform/tpengine/impeller/krbullnosedropper.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "meshtools/krcontour.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
constexpr double kRadius = 50, kMajor = 4, kMinor = 1, kTolerance = 0.001;

// On a round bar along z; the tool leans by an angle from x towards z.
TEST(krBullNoseDropper, TipsTouchTheSurfaceFromEitherSide) {
  const krBullNoseDropper dropper(cadcam::krTCylCoordSpace<double>({0, 0, 0}, {0, 0, 1}),
                                  RotConfSpace::krVirtualContour::CreateReal(
                                      RotConfSpace::krContour::FromPoints({{kRadius, 0}, {kRadius, 100}})),
                                  2 * (kMajor + kMinor), kMinor, kTolerance);
  for (const double degrees : {0.0, 20.0, -45.0}) {
    const double angle = degrees * mathdef::kDegToRad;
    const Point axis(std::cos(angle), 0, std::sin(angle));
    for (const double height : {30.0, 0.01, -5.0}) {
      cc::krStaticPos tool(Point(kRadius, 0, 50) + axis * height, axis, {0, 1, 0});
      ASSERT_TRUE(dropper.Drop(tool));
      // The lowest point of the disc's rim, and the round corner below it.
      EXPECT_NEAR(tool.point.x + kMinor * axis.x - kMajor * std::abs(axis.z) - kMinor, kRadius,
                  2 * kTolerance)
          << degrees << " " << height;
      EXPECT_NEAR((tool.point - Point(kRadius, 0, 50)).Cross(axis).Length(), 0, 1e-9);
    }
  }
  cc::krStaticPos away({70, 0, 50}, {0, 0, 1}, {1, 0, 0});
  EXPECT_FALSE(dropper.Drop(away));
  EXPECT_EQ(Point(70, 0, 50), away.point);
}

}  // namespace
