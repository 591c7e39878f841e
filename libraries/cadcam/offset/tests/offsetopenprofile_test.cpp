#include "cadcam/offset/offsetopenprofile.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

using Point = cadcam::krTPoint2d<double>;

TEST(OffsetOpenProfile, EndsBesideTheProfilesEnds) {
  constexpr double kTolerance = 0.005;
  for (int degrees = 1; degrees < 360; degrees += 7) {
    const double angle = degrees * std::numbers::pi / 180;
    const Point along(std::cos(angle), std::sin(angle)), left(-along.y, along.x);
    const Point start = Point(70, 40) + left * degrees, end = start + along * 30;
    // Points that were measured lie a little beside the line, also right beside its ends.
    cadcam::kr2dPolyLine<double> profile;
    profile.AddPoint(start + left * 1e-5);
    for (const double place : {0.0, 0.2, 9.0, 19.0, 29.8, 30.0}) {
      const double beside = place == 0.2 || place == 29.8 ? 1e-5 : 0;
      profile.AddPoint(start + along * place + left * beside);
    }
    profile.AddPoint(end + left * 1e-5);
    for (const double distance : {-60.0, -6.0, 6.0, 60.0}) {
      SCOPED_TRACE(testing::Message() << distance << " beside a line at " << degrees << " degrees");
      const auto offset = cadcam::OffsetOpenProfile(profile, distance, kTolerance);
      ASSERT_EQ(offset.size(), 1);
      EXPECT_LT((offset[0].GetStartPoint() - (start + left * distance)).Length(), 2 * kTolerance);
      EXPECT_LT((offset[0].GetEndPoint() - (end + left * distance)).Length(), 2 * kTolerance);
    }
  }
}

}  // namespace
