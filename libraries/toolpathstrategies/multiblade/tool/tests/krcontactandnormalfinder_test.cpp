/*
 * Checks that krContactAndNormalFinder gives each move of a path the point where its ball touches
 * the hub. The moves are made from known contacts and normals, and the contacts found are compared
 * with those.
 */
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A bar of radius 70 that goes over into a cone, and a ball that rolls round the corner.
TEST(krContactAndNormalFinder, BallsTouchTheNearestPointOfTheHub) {
  constexpr double kBall = 3, kCorner = 40;
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  const krContactAndNormalFinder finder(misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBall),
                                        krContour::FromPoints({{70, 0}, {70, kCorner}, {40, kCorner + 20}}),
                                        space, kBall);
  cadcam::krToolPath path(measures::krUnitsFactory::Metric);
  const auto pass = misc::MakeAutoPointer<cadcam::krTPPass>();
  const auto slice = misc::MakeAutoPointer<cadcam::krTPSlice>();
  path.GetChildren().push_back(pass);
  pass->GetChildren().push_back(slice);
  slice->GetChildren().push_back(misc::MakeAutoPointer<cadcam::krTPContour>());
  std::vector<misc::krAutoPointer<cadcam::kr5axMove>> moves;
  const auto add = [&](const Point& contact, const Point& normal) {
    moves.push_back(misc::MakeAutoPointer<cadcam::kr5axMove>());
    // The ball's center is its radius off the contact, and the tip is as far below that, as the
    // tool is upright. A contact at (70, 0, 5) with a normal along x puts the tip at (73, 0, 2).
    moves.back()->SetPosition(contact + normal * kBall - Point(0, 0, kBall));
    moves.back()->SetToolOrientation(mathdef::krTVector3<double>(0, 0, 1));
    path.AddMove(moves.back());
    return contact;
  };
  std::vector<Point> contacts;
  for (const double z : {5.0, 30.0, 39.0}) contacts.push_back(add({70, 0, z}, {1, 0, 0}));
  // On the corner the contact stays while the ball rolls on. Both angles lie between the normals
  // of the bar, at 0, and of the cone, at about 0.98.
  for (const double angle : {0.2, 0.6})
    contacts.push_back(add({70, 0, kCorner}, {std::cos(angle), 0, std::sin(angle)}));
  contacts.push_back(add({67, 0, kCorner + 2}, Point(2, 0, 3).Normalized()));
  finder.AttachContactPointsAndNormals(path);
  for (size_t i = 0; i < contacts.size(); ++i)
    EXPECT_LT(cadcam::Distance(Point(moves[i]->GetContactPoint()), contacts[i]), 1e-6) << i;
}

}  // namespace
