/*
 * Checks tool directions in roughing channels against weighted sums of the directions beside the
 * blades. Rails here have a single sample, so a blade gives the same direction wherever it is
 * asked. A blade and a free area are matched by the area's number, with a flag that is true for
 * the blade at the area's left. The last two numbers of a free area are the channel's index and
 * how many channels share the area, which sets the weights.
 */
#include "toolpathstrategies/multiblade/rails/krroughingtiltlineorientationfinder.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/rails/krallrails.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

// A blade whose tools all lean into one direction; it stands beside these free areas.
std::shared_ptr<krBlade> MakeBlade(const Point& direction, const std::set<std::pair<uint64_t, bool>>& areas) {
  auto blade = std::make_shared<krBlade>();
  blade->areas = areas;
  blade->SetTiltRail(misc::MakeAutoPointer<krTiltLinesData>());
  auto rails = misc::MakeAutoPointer<krAllRails>();
  rails->cylCoordSpace =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
  rails->contour = misc::MakeAutoPointer<krCachedContour>(krContour::FromPoints({{10, 0}, {10, 100}}));
  rails->rails[0].AddGeometry(0, {10, 0, 50});
  rails->rails[0].AddValue(0, direction);
  blade->GetTiltRail()->allRails = rails;
  return blade;
}

TEST(krRoughingTiltLineOrientationFinder, DirectionsGoOverFromWallToWall) {
  const Channel channel;
  // Beside the second free area another blade begins at the left.
  krBlades blades;
  const Point left = Point(2, 0, 1).Normalized(), splitter = Point(2, 1, 0).Normalized(), right(1, 0, 0);
  blades.push_back(MakeBlade(left, {{1, true}}));
  blades.push_back(MakeBlade(splitter, {{2, true}}));
  blades.push_back(MakeBlade(right, {{1, false}, {2, false}}));
  krRoughingArea area;
  // The first area reaches from t = 0 to 50 and the second from 50 to 100. At t = 50 the left wall
  // changes from one blade to another, while the right wall stays the same.
  area.freeAreas[0] = {1, 0, 50, 0, 1};
  area.freeAreas[50] = {2, 50, 100, 0, 1};
  area.first = std::make_shared<krDirRoughingArea>();
  const std::vector<double> ts = {10, 50, 52, 70};
  for (const double place : {0.0, 0.5, 1.0}) {
    (*area.first)[place] = channel.MakeSlice([place](double) { return place; }, {ts});
  }
  krRoughingTiltLineOrientationFinder finder(channel.creator, blades, 4);
  finder.Do(area);
  // The change starts at t = 50, where the first blade still counts fully. With a length of 4, t =
  // 52 is halfway, and t = 70 is well past the end.
  const Point walls[] = {left, left, (left + splitter).Normalized(), splitter};
  for (size_t i = 0; i < ts.size(); ++i) {
    const auto get = [&](double place) {
      return (*std::next(area.first->at(place)->front()->begin(), i))->GetToolDir();
    };
    EXPECT_LT(cadcam::Distance(get(0), walls[i]), 1e-9) << ts[i];
    EXPECT_LT(cadcam::Distance(get(1), right), 1e-9);
    // At t = 52 the mean of both left directions is shorter than 1 and goes into the sum as it is.
    // Normalizing it first would give the left wall too much weight.
    const Point sum = i == 2 ? (left + splitter) * 0.5 + right : walls[i] + right;
    EXPECT_LT(cadcam::Distance(get(0.5), sum.Normalized()), 1e-9);
  }

  // Without blades, tools point away from the hub.
  const auto first = channel.MakePosition(1, 10), last = channel.MakePosition(2, 10);
  // This differs from the hub direction, so the check below shows that the tool was turned.
  first->SetToolDir({0, 0, 1});
  krRoughingTiltLineOrientationFinder(channel.creator, {}, 4).OrientPair(area, *first, *last);
  EXPECT_EQ(first->GetToolDir(), first->GetHubDir());
}

// Two channels share the room round a single blade. Between them, at the wheel's other side, the tool leans
// away from the axis as it does beside the blade.
TEST(krRoughingTiltLineOrientationFinder, DirectionsTurnWithThePart) {
  const Channel channel;
  // Half a turn about the z axis changes the sign of x and keeps z.
  const Point beside = Point(2, 0, 1).Normalized(), opposite = Point(-2, 0, 1).Normalized();
  krBlades blades;
  blades.push_back(MakeBlade(beside, {{1, true}, {1, false}}));
  for (const krFlank flank : {krFlank::Right, krFlank::Left}) {
    blades.front()->push_back(channel.MakeSlice([](double) { return 0; }, {{0, 100}}));
    // The slice just added gets one flank. Both flanks stand at angle 0, so the room from one
    // round to the other is a full turn.
    for (const auto& position : *blades.front()->back()->front()) position->flank = flank;
  }
  krRoughingArea area;
  // The first of two channels takes half of the room, from angle 0 to pi, and its last wall is
  // opposite the blade.
  area.freeAreas[0] = {1, 0, 100, 0, 2};
  const auto first = channel.MakePosition(0, 10), last = channel.MakePosition(3.141592653589793, 10);
  krRoughingTiltLineOrientationFinder(channel.creator, blades, 4).OrientPair(area, *first, *last);
  EXPECT_LT(cadcam::Distance(first->GetToolDir(), beside), 1e-9);
  // The same blade is on both sides, so blending alone would give its own direction here too; it
  // has to turn with the angle about the part.
  EXPECT_LT(cadcam::Distance(last->GetToolDir(), opposite), 1e-9);
}

// The middle one of three channels that become two, between the same two blades.
TEST(krRoughingTiltLineOrientationFinder, DirectionsGoOverWhereAChannelEnds) {
  const Channel channel;
  const Point left = Point(2, 0, 1).Normalized(), right(1, 0, 0);
  krBlades blades;
  blades.push_back(MakeBlade(left, {{1, true}, {2, true}}));
  blades.push_back(MakeBlade(right, {{1, false}, {2, false}}));
  krRoughingArea area;
  // Index 1 of 2 channels puts the first wall halfway between the blades, index 1 of 3 puts it at
  // a third.
  area.freeAreas[0] = {1, 0, 50, 1, 2};
  area.freeAreas[50] = {2, 50, 100, 1, 3};
  const krRoughingTiltLineOrientationFinder finder(channel.creator, blades, 4);
  const auto getDirection = [&](double t) {
    const auto first = channel.MakePosition(1, t), last = channel.MakePosition(2, t);
    finder.OrientPair(area, *first, *last);
    return first->GetToolDir();
  };
  EXPECT_LT(cadcam::Distance(getDirection(49), (left + right).Normalized()), 1e-9);
  // The second area begins here, but the share is still the old one of a half; a sudden change to
  // a third would make the tool jump.
  EXPECT_LT(cadcam::Distance(getDirection(50), (left + right).Normalized()), 1e-9);
  // The change is over. At a third of the way the weights are 2/3 and 1/3, so the left direction
  // counts twice.
  EXPECT_LT(cadcam::Distance(getDirection(60), (left * 2 + right).Normalized()), 1e-9);
}

}  // namespace
