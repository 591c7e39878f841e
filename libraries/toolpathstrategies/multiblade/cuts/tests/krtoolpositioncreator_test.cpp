/*
 * Places balls on revolved contours and measures how far they are from the surface. The fixture
 * makes a creator from a profile, and MakePosition sets t and angle before the creator works out
 * the center from them. GetHeight checks that center by its own formula, which fits only the cone
 * of the constructor; the test with a corner sets another profile and so just counts positions.
 */
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <iterator>

#include "meshtools/revolved/krcontour.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A ball on a cone about z that runs out at its upper end.
struct ConeLayer : testing::Test {
  static constexpr double kBallRadius = 3;

  ConeLayer() { SetProfile({{50, 0}, {30, 40}}); }
  void SetProfile(const std::vector<krContour::Point>& profile) {
    krToolPositionCreator::Layer layer;
    layer.cylCoordSpace =
        misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
    layer.contour = misc::MakeAutoPointer<krCachedContour>(krContour::FromPoints(profile));
    layer.toolRadius = kBallRadius;
    creator = krToolPositionCreator(layer);
  }
  std::shared_ptr<krToolPosition> MakePosition(double t, double angle) const {
    auto position = std::make_shared<krToolPosition>();
    position->SetT(t);
    position->SetAngleAroundPart(angle);
    creator.UpdateSphereCenter(*position, false, true, true);
    return position;
  }
  // Of a ball's lowest point above the cone.
  static double GetHeight(const Point& center) {
    const double r = std::hypot(center.x, center.y);
    return ((r - 50) * 2 + center.z) / std::sqrt(5) - kBallRadius;
  }

  krToolPositionCreator creator;
};

TEST_F(ConeLayer, CutsFollowItRoundThePart) {
  constexpr double kTolerance = 0.005;
  krCut cut;
  for (const double angle : {0.0, 0.001, 0.4, 0.9}) cut.push_back(MakePosition(10 + 5 * angle, angle));
  const krCut before = cut;
  creator.FollowLayer(cut, kTolerance);
  for (auto p = cut.begin(), next = std::next(p); next != cut.end(); p = next++) {
    // Halfway a straight step runs nearer to the axis: at radius 48, one of 0.4 radians by 48 * (1
    // - cos 0.2), almost 1. That is why positions must be added.
    const Point middle = ((*p)->GetSphereCenter() + (*next)->GetSphereCenter()) / 2;
    EXPECT_NEAR(GetHeight(middle), 0, 2 * kTolerance);
    EXPECT_NEAR(GetHeight((*next)->GetSphereCenter()), 0, 2 * kTolerance);
  }
  // The copied cut shares its positions, so this compares pointers: the step of 0.001 gets nothing
  // in between.
  EXPECT_EQ(*std::next(cut.begin()), *std::next(before.begin()));
  EXPECT_EQ(cut.back(), before.back());
  EXPECT_LT(cut.size(), 50);
}

// Beside the corner each step lifts its middle, and none comes closer to the layer for that.
TEST_F(ConeLayer, CutsPassACornerInFewSteps) {
  SetProfile({{50, 0}, {50, 20}, {62.9, 4.7}});
  krCut cut;
  for (double t = 0; t <= 39; t += 3) cut.push_back(MakePosition(t, 0.1 * t));
  creator.FollowLayer(cut, 0.005);
  EXPECT_LT(cut.size(), 500);
}

TEST_F(ConeLayer, PlacesBetweenWalls) {
  // From left to right the angle grows: 6 to 0.5 is 0.7832 over 0, and half of it gives 6.3916,
  // not brought back below a full turn. A right wall 1e-13 short of the left one must not count as
  // almost a full turn.
  const struct {
    double left, right, fraction, angle;
  } cases[] = {
      {1, 1.5, 0.2, 1.1},
      {6, 0.5, 0.5, 6.3915926535897930},  // over the angle 0
      {1, 1, 0.5, 1},
      {1, 1 - 1e-13, 0.5, 1},  // walls that touch, but for rounding
  };
  for (const auto& c : cases) {
    const auto position = creator.CreateToolPositionInterpolatedInArea(
        *MakePosition(20, c.left), *MakePosition(20, c.right), c.fraction, false);
    EXPECT_NEAR(position->GetAngleAroundPart(), c.angle, 1e-9);
    EXPECT_NEAR(GetHeight(position->GetSphereCenter()), 0, 1e-9);
  }
}

}  // namespace
