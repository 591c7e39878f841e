/*
 * Checks which column of the host's tilt lines and positions a blade's rails are made from, and
 * what the rails hold. The helpers put the points of a column at an x equal to its number, so the
 * x of a rail's first point tells which column was taken. Blades get their own place the same way,
 * through the rail positions they start with.
 */
#include "toolpathstrategies/multiblade/rails/createswarftiltrails.h"

#include <gtest/gtest.h>

#include "engine/job/kronthefly5axdata.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"

namespace {

using namespace RotConfSpace;
using Point = krAllRails::Point;

krTiltPosition MakePoint(double x) {
  return misc::MakeAutoPointer<Point>(x, 0.0, 0.0);
}
krTiltLine MakeLine(double x) {
  // The line runs from (x, 0, 0) to (x, 0, 5 + x). Lines thus differ in length but not in
  // direction, and the rails are expected to hold the unit vector (0, 0, 1) for them.
  return misc::MakeAutoPointer<std::pair<krTiltPosition, krTiltPosition>>(
      MakePoint(x), misc::MakeAutoPointer<Point>(x, 0.0, 5.0 + x));
}
// Lines and positions at K = 1 and height 0.25 on the left, K = 2 and 0.5 on the right; a line at the top has
// no position.
krBladeBothSidesTiltInfo<krTiltLine> MakeLines(double x) {
  return {{{{1, 0.25}, MakeLine(x)}}, {{{2, 0.5}, MakeLine(x)}}, {{0.75, MakeLine(x)}}};
}
krBladeBothSidesTiltInfo<krTiltPosition> MakePositions(double x) {
  return {{{{1, 0.25}, MakePoint(x)}}, {{{2, 0.5}, MakePoint(x)}}, {}};
}

krBlades MakeBlades(const std::vector<double>& places) {
  krBlades blades;
  for (const double x : places) {
    blades.push_back(std::make_shared<krBlade>());
    blades.back()->push_back(std::make_shared<krSlice>());
    blades.back()->SetTiltRail(misc::MakeAutoPointer<krTiltLinesData>());
    // K from 0 to 4 becomes u from 0 to 2. The left line at K = 1 is therefore found at u = 0.5 in
    // the rails, the right one at K = 2 at u = 1.
    blades.back()->GetTiltRail()->kToU = krPiecewiseQuadraticMap({{0, 0, 0}, {4, 2, 0}});
    blades.back()->GetTiltRail()->railPositions = MakePositions(x);
  }
  return blades;
}
// Where the first point of a blade's rail lies tells its column.
double GetColumn(const krBlade& blade) {
  return blade.GetTiltRail()->allRails->rails.begin()->second.GetGeometry().begin()->second.x;
}

// Layers may begin with another blade than the host's columns do, and lack some of them.
TEST(DoCreateSwarfTiltRails, BladesGetTheColumnsMadeAlongThem) {
  krOnTheFly5axData host(measures::krUnitsFactory::Metric);
  krImpellerFinishingTiltLines::BothSides lines;
  krImpellerFinishingTiltPositions::BothSides positions;
  krBlades untouched = MakeBlades({0});
  // The host has no tilt lines or positions yet, so the blade must come back without rails.
  DoCreateSwarfTiltRails(host, {}, untouched);
  EXPECT_FALSE(untouched.front()->GetTiltRail()->allRails);

  for (int i = 0; i < 7; ++i) {
    lines.push_back(MakeLines(i));
    // A column without positions lies nowhere, not on the axis.
    positions.push_back(i == 0 ? krBladeBothSidesTiltInfo<krTiltPosition>() : MakePositions(i));
  }
  host.SetFinishingTiltLines(krImpellerFinishingTiltLines(lines, false));
  host.SetFinishingTiltPositions(krImpellerFinishingTiltPositions(positions));
  krBlades blades = MakeBlades({4.3, 5.9, 0.4, 2});
  // This blade has no tilt rail and is expected to lose its slice. It is taken off again before
  // the loop below, which reads the rail of every blade.
  blades.push_back(std::make_shared<krBlade>());
  blades.back()->push_back(std::make_shared<krSlice>());
  DoCreateSwarfTiltRails(host, {}, blades);
  EXPECT_TRUE(blades.back()->empty());
  blades.pop_back();
  std::vector<double> columns;
  for (const auto& blade : blades) {
    columns.push_back(GetColumn(*blade));
    const auto& rails = blade->GetTiltRail()->allRails->rails;
    // One rail at height 0.25 and one at 0.5. The line at the top, at 0.75, has no position to go
    // with it and makes none.
    ASSERT_EQ(rails.size(), 2u);
    EXPECT_EQ(rails.at(0.25).GetValues().at(0.5), Point(0, 0, 1));
    EXPECT_EQ(rails.at(0.5).GetValues().at(1), Point(0, 0, 1));
  }
  // 4.3 goes to column 4 and 5.9 to column 6. 0.4 would be nearer to x = 0, but column 0 has no
  // positions, so column 1 is expected.
  EXPECT_EQ(columns, (std::vector<double>{4, 6, 1, 2}));
}

TEST(DoCreateSwarfTiltRails, ChannelsHaveOneSideOfTheOutermostBlades) {
  krOnTheFly5axData host(measures::krUnitsFactory::Metric);
  // The first blade borders the channels with its right side and the last one with its left, so
  // the outer columns are halves.
  const auto left = MakeLines(1).GetTiltInfoRight(), right = MakeLines(3).GetTiltInfoLeft();
  host.SetRoughingTiltLines({left, {MakeLines(2)}, right, false});
  host.SetRoughingTiltPositions(
      {MakePositions(1).GetTiltInfoRight(), {MakePositions(2)}, MakePositions(3).GetTiltInfoLeft()});
  krBlades blades = MakeBlades({1, 2, 3});
  krSwarfTiltRailOptions options;
  options.needsChannels = true;
  DoCreateSwarfTiltRails(host, options, blades);
  double column = 1;
  for (const auto& blade : blades) EXPECT_EQ(GetColumn(*blade), column++);
  EXPECT_EQ(blades.front()->GetTiltRail()->allRails->rails.size(), 1u);
  // The height of the right side; a rail at 0.25 would have come from the left one.
  EXPECT_EQ(blades.front()->GetTiltRail()->allRails->rails.begin()->first, 0.5);
}

}  // namespace
