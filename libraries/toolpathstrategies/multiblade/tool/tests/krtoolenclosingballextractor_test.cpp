/*
 * Compares the ball that the extractor derives from a mill with values worked out from the mill's
 * dimensions. One test runs a table of common shapes, the other takes a barrel mill, where the
 * ball depends on the profile's arc.
 */
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"

namespace {

using cadcam::krBarrelAdvancedMill;
using cadcam::krBullMill;
using cadcam::krDrill;
using cadcam::krEndMill;
using cadcam::krSpherMill;
using cadcam::krTaperMill;
using cadcam::krTool;
using cadcam::krTypedRevolvedTool;
using RotConfSpace::krToolEnclosingBallExtractor;

TEST(krToolEnclosingBallExtractor, MillsAreBallsAtAHeight) {
  const krTypedRevolvedTool::Dimensions d = cadcam::test::MakeDimensions();
  const double tenDegrees = std::acos(-1) / 18;
  // For the taper mill the corner's centre lies 3 off the axis at height 2. The line through it at
  // right angles to the flank meets the axis 3 * tan(10°) higher, at about 2.53, and from there
  // the ball reaches 3 / cos(10°) + 2, about 5.05, to the outside of the corner.
  const struct {
    const char* name;
    misc::krAutoPointer<krTool> tool;
    // The offset is how far the corner's centre lies from the axis: 5 - 2 = 3 for the bull mill,
    // and the full 5 for the end mill with its sharp corner.
    double radius, centerHeight, cornerOffset;
  } cases[] = {
      {"ball", krSpherMill(d).Clone(), 5, 5, 0},
      {"end", krEndMill(d).Clone(), 5, 0, 5},
      {"bull", krBullMill(d, 2).Clone(), 5, 2, 3},
      {"taper", krTaperMill(d, {.angle = 10, .cornerRadius = 2}).Clone(), 3 / std::cos(tenDegrees) + 2,
       3 * std::tan(tenDegrees) + 2, 3},
      {"drill", krDrill().Clone(), 0, 0, 0},
  };
  for (const auto& c : cases) {
    const krToolEnclosingBallExtractor ball(*c.tool);
    EXPECT_NEAR(ball.GetRadius(), c.radius, 1e-12) << c.name;
    EXPECT_NEAR(ball.GetCenterHeight(), c.centerHeight, 1e-12) << c.name;
    EXPECT_NEAR(ball.cornerOffset, c.cornerOffset, 1e-12) << c.name;
  }
}

// The corner's arc and the profile's arc touch each other, and the ball stands where the profile is widest.
TEST(krToolEnclosingBallExtractor, BarrelsStandAboveTheirTip) {
  const krBarrelAdvancedMill mill;
  const krToolEnclosingBallExtractor ball(mill);
  const double profile = mill.GetProfileRadius(), corner = mill.GetCornerRadius();
  // Only if the mill narrows towards its upper end does the widest place differ from that end.
  ASSERT_LT(mill.GetUpperDiameter(), mill.GetToolDiameter());
  EXPECT_EQ(ball.GetRadius(), mill.GetToolDiameter() / 2);
  EXPECT_EQ(ball.GetCenterHeight(), mill.GetAxialDistance());
  const auto arcs = krBarrelAdvancedMill::ComputeFilletParameters(profile, corner, mill.GetAxialDistance(),
                                                                  mill.GetRadialDistance());
  // Arcs that touch from inside have their centres profile - corner apart, and the sine of the
  // angle gives the x part of that distance.
  EXPECT_NEAR(std::sin(ball.profileAngle) * (profile - corner), arcs.cornerCentre.x - arcs.barrelCentre.x,
              1e-9);
}

}  // namespace
