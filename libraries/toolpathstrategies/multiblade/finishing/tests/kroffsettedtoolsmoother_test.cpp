/*
 * Lets a ball touch a wavy wall at many heights, smooths the resulting cut and checks that the
 * waves are gone while the ball still keeps off the wall. The same collision checker serves three
 * times: to find the contacts, inside the smoother, and for the final check. The cut is rebuilt
 * for each flank since the smoother changes it in place.
 */
#include "toolpathstrategies/multiblade/finishing/kroffsettedtoolsmoother.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A wavy wall beside the ball, towards smaller angles.
TEST(OffsettedToolSmoother, BallsKeepOffTheWallThatTheyTouch) {
  constexpr double kTolerance = 0.01;
  const test::Channel channel;
  // The wave is 4 long in t and 0.01 radians high, about 0.11 at the ball centre's radius of 11.
  const auto onWall = [](double r, double t) {
    const double angle = 0.01 * std::sin(2 * M_PI * t / 4);
    return Point(r * std::cos(angle), r * std::sin(angle), t);
  };
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // The wall reaches from radius 9 to 14, past the ball on both sides, so the ball meets its face
  // and not its rim.
  for (double t = 0; t < 100; t += 0.25) {
    triangles.AddTriangle(onWall(9, t), onWall(14, t), onWall(14, t + 0.25));
    triangles.AddTriangle(onWall(9, t), onWall(14, t + 0.25), onWall(9, t + 0.25));
  }
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(triangles);
  const auto wall = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0)),
      test::Channel::kBallRadius);
  wall->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{mesh}), 0);

  // The flank is that of the channel's border, which may have come to run along the other blade.
  for (const krFlank flank : {krFlank::Right, krFlank::Left}) {
    krSlice slice;
    krCut cut;
    for (double t = 5; t <= 95; t += 0.25) {
      // Starts at angle 0, inside the wall, and moves out towards larger angles until the ball
      // only touches. The triangle it touches is kept with the position.
      const auto contact = wall->MoveOutOfCollision({11, t}, 0, true);
      cut.push_back(channel.MakePosition(contact.angle, t));
      cut.back()->flank = flank;
      cut.back()->SetOnSurface(true);
      cut.back()->SetSphereTriangle(contact.triangle);
    }
    // The smoother gets half the tolerance that is checked below, which leaves room for rounding.
    // Its longest wave of 20 is well above the 4 of the wall.
    krOffsettedToolSmoother(
        channel.creator, wall,
        {.minStep = kTolerance / 4, .tolerance = kTolerance / 2, .longestWave = 20, .maxLift = 1})(slice,
                                                                                                   cut);
    double lowest = 1, highest = 0;
    for (const auto& position : cut) {
      EXPECT_FALSE(wall->Check(position->GetSphereCenter(), -kTolerance)) << position->GetT();
      // The ends have neighbours on one side only, so flatness is judged at least 15 away from
      // them.
      if (position->GetT() < 20 || position->GetT() > 80) continue;
      lowest = std::min(lowest, position->GetAngleAroundPart());
      highest = std::max(highest, position->GetAngleAroundPart());
    }
    // Unsmoothed, the angles would swing by about 0.02, as the wall does.
    EXPECT_LT(highest - lowest, 0.005);  // the waves are gone
  }
}

}  // namespace
