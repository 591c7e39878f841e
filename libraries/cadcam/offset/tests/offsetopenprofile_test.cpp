/*
 * Offsets open profiles to both sides and checks that tiny disturbances in the points, far below
 * the tolerance, neither split the result nor shift it. Positive distances lie to the left of the
 * direction of travel. One test compares end points with those of the ideal line, the other
 * compares lengths with the offset of the undisturbed profile.
 */
#include "cadcam/offset/offsetopenprofile.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

using Point = cadcam::krTPoint2d<double>;

TEST(OffsetOpenProfile, EndsBesideTheProfilesEnds) {
  constexpr double kTolerance = 0.005;
  // Steps of 7 from 1 miss 90, 180 and 270, so no line is parallel to an axis.
  for (int degrees = 1; degrees < 360; degrees += 7) {
    const double angle = degrees * std::numbers::pi / 180;
    const Point along(std::cos(angle), std::sin(angle)), left(-along.y, along.x);
    const Point start = Point(70, 40) + left * degrees, end = start + along * 30;
    // Points that were measured lie a little beside the line, also right beside its ends.
    cadcam::kr2dPolyLine<double> profile;
    // The first segment is 1e-5 long and at right angles to the line. An end placed by its
    // direction alone would land up to 60 along the line instead of beside it.
    profile.AddPoint(start + left * 1e-5);
    for (const double place : {0.0, 0.2, 9.0, 19.0, 29.8, 30.0}) {
      const double beside = place == 0.2 || place == 29.8 ? 1e-5 : 0;
      profile.AddPoint(start + along * place + left * beside);
    }
    profile.AddPoint(end + left * 1e-5);
    // 60 is twice the length of the line, which magnifies errors in direction.
    for (const double distance : {-60.0, -6.0, 6.0, 60.0}) {
      SCOPED_TRACE(testing::Message() << distance << " beside a line at " << degrees << " degrees");
      const auto offset = cadcam::OffsetOpenProfile(profile, distance, kTolerance);
      ASSERT_EQ(offset.size(), 1);
      EXPECT_LT((offset[0].GetStartPoint() - (start + left * distance)).Length(), 2 * kTolerance);
      EXPECT_LT((offset[0].GetEndPoint() - (end + left * distance)).Length(), 2 * kTolerance);
    }
  }
}

// Profiles that were cut from meshes turn back by rounding. It shows where the step back runs between the
// directions of both sides of a corner.
TEST(OffsetOpenProfile, StaysOnItsSideWhereProfilesTurnBack) {
  constexpr double kTolerance = 0.01;
  const Point start(10, 40), corner(40, 40), end(70, 50);
  // Sums the reversed directions of both sides, so the step leads back between them, here about
  // (-0.99, -0.16).
  const Point back = ((start - corner).Normalized() + (corner - end).Normalized()).Normalized();
  for (const double step : {4e-6, 4e-5, 4e-4}) {
    for (const double distance : {-3.0, 3.0}) {
      SCOPED_TRACE(testing::Message() << distance << " beside a step back by " << step);
      const cadcam::kr2dPolyLine<double> plain{start, corner, end};
      const cadcam::kr2dPolyLine<double> profile{start, corner, corner + back * step, end};
      const auto offset = cadcam::OffsetOpenProfile(profile, distance, kTolerance);
      ASSERT_EQ(offset.size(), 1);
      const auto expected = cadcam::OffsetOpenProfile(plain, distance, kTolerance);
      EXPECT_NEAR(offset[0].GetLength(), expected[0].GetLength(), kTolerance);
    }
  }
}

}  // namespace
