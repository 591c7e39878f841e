// What is found out about generated wheels.
#include "toolpathstrategies/multiblade/wheel/findwheel.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/stl/krstlreader.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "misc/tests/scratchfolder.h"
#include "params/krimpellermachlayerdefparams.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "toolpathstrategies/multiblade/wheel/floorsurfaces.h"

namespace {

using meshtools::test::PlanePoint;
using meshtools::test::Point;
using TestWheel = meshtools::test::Wheel;
using RotConfSpace::FindWheel;
using RotConfSpace::krContour;
using RotConfSpace::krFindWheelInput;
using RotConfSpace::krWheel;
using Fillets = RotConfSpace::krFindWheelOptions::Fillets;

// Tests that hand in an axis copy these and set the flag in their copy, so the others still have
// the axis found from the hub.
const krImpellerParams kParams(measures::krUnitsFactory::Metric);

// Points beyond an end of the contour are measured to that end, as the clamp keeps t between 0 and
// the length.
double GetDistance(const krContour& contour, const PlanePoint& p) {
  const double t = std::clamp(contour.GetTAtPoint(p.x, p.y), 0.0, contour.GetLength());
  return (contour.FindT(t).GetPoint() - p).Length();
}

// The largest distance of the formula from the contour.
double GetError(const krContour& contour, const std::function<PlanePoint(double)>& formula, double from,
                double to) {
  double error = 0;
  // Takes 101 places of the formula and looks for the contour beside them, not the other way
  // round. A contour that goes on beyond the formula's ends has no error here, so tests that care
  // check its length, too.
  for (int i = 0; i <= 100; ++i) {
    error = std::max(error, GetDistance(contour, formula(from + (to - from) * i / 100)));
  }
  return error;
}

// The profile, with round corners between its ends.
std::vector<PlanePoint> RoundCorners(const std::vector<PlanePoint>& corners, double radius) {
  constexpr int kSteps = 8;
  std::vector<PlanePoint> profile = {corners.front()};
  for (size_t i = 1; i + 1 < corners.size(); ++i) {
    // Both directions have length 1, so neighbouring corners must not coincide.
    const PlanePoint in = (corners[i] - corners[i - 1]).Normalized(),
                     out = (corners[i + 1] - corners[i]).Normalized();
    const double turn = std::acos(std::clamp(in.Dot(out), -1.0, 1.0));
    // The way from the corner back to where the arc begins. A right angle with radius 1 gives
    // tan(45°) = 1. The sides must be long enough for the arcs at both of their ends.
    const double length = radius * std::tan(turn / 2);
    const PlanePoint start = corners[i] - in * length;
    // What is left of the way out without its part along the way in has the length sin(turn), so
    // this has length 1 and points into the bend. The lower limit avoids a division by zero where
    // the profile goes straight on.
    const PlanePoint side = (out - in * in.Dot(out)) / std::max(std::sin(turn), 1e-12);
    // Nine points for a corner, with the ends of its arc. With radius 0 they all fall on the
    // corner itself, which ShroudsMayBeThick uses for its sharp edges.
    for (int k = 0; k <= kSteps; ++k) {
      const double angle = turn * k / kSteps;
      profile.push_back(start + (in * std::sin(angle) + side * (1 - std::cos(angle))) * radius);
    }
  }
  profile.push_back(corners.back());
  return profile;
}

// Tests that need other blades, another hub or a shroud replace or add them afterwards. What isn't
// set here keeps the defaults of krFindWheelInput.
krFindWheelInput GetInput(const TestWheel& wheel) {
  krFindWheelInput input;
  input.blades = wheel.MakeBlades();
  input.hub = {wheel.MakeHub()};
  input.toolRadius = 3;
  return input;
}

TEST(FindWheel, FindsTheProfilesOfWheels) {
  // The inner function outlives the call that makes it, so it has to hold copies of both ends. It
  // goes from a at 0 to b at 1.
  const auto line = [](PlanePoint a, PlanePoint b) { return [=](double s) { return a + (b - a) * s; }; };
  const std::pair<const char*, TestWheel> cases[] = {
      {"centrifugal", {}},
      {"conical", {.hub = line({80, 0}, {40, 50}), .tips = line({95, 10}, {60, 60})}},
      {"axial", {.hub = line({50, 0}, {50, 60}), .tips = line({80, 0}, {80, 60})}},
      {"with tips far beyond the hub", {.hub = line({50, 0}, {50, 30}), .tips = line({80, -30}, {80, 60})}},
      {"about x", {.place = [](const Point& p) { return Point(-p.z, p.y, p.x); }}},
      {"about y", {.place = [](const Point& p) { return Point(p.x, p.z, -p.y); }}},
  };
  for (const auto& [name, wheel] : cases) {
    SCOPED_TRACE(name);
    krFindWheelInput input = GetInput(wheel);
    // Splitters stand midway between the five blades and end at 0.6. The contours must still reach
    // as far as the long blades do.
    TestWheel splitter = wheel;
    splitter.bladeEnd = 0.6;
    for (int i = 0; i < 5; ++i)
      input.blades.push_back(splitter.MakeBlade(2 * std::numbers::pi * (i + 0.5) / 5));
    const krWheel found = FindWheel(kParams, input, {});
    // The places in these cases turn the wheel about the origin without shifting it, so they map a
    // direction as they map a point.
    EXPECT_LT(Distance(found.space->GetRotationAxis(), wheel.place({0, 0, 1})), 1e-12);
    EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
    // The tips are known just where there are blades, so this contour is compared from bladeStart
    // to bladeEnd, while that of the hub must fit from 0 to 1.
    EXPECT_LT(GetError(*found.topContour, wheel.tips, wheel.bladeStart, wheel.bladeEnd), 0.3);
    const auto atStart = [&](double s) {
      return wheel.hub(wheel.bladeStart) + (wheel.tips(wheel.bladeStart) - wheel.hub(wheel.bladeStart)) * s;
    };
    const auto atEnd = [&](double s) {
      return wheel.hub(wheel.bladeEnd) + (wheel.tips(wheel.bladeEnd) - wheel.hub(wheel.bladeEnd)) * s;
    };
    // Either end of the blades may be the trailing one, depending on the direction that was found.
    // The contour has to be the straight line from hub to tip at one of them.
    EXPECT_LT(
        std::min(GetError(*found.trailContour, atStart, 0, 1), GetError(*found.trailContour, atEnd, 0, 1)),
        0.3);
    // These distances have signs. The blades rise from about 0 to more than 7 above the hub, and
    // reach from the shroud down to less than -7.
    EXPECT_NEAR(found.hubDistance.min, 0, 0.1);
    EXPECT_GT(found.hubDistance.max, 7);
    // Without a shroud the tips stand for it.
    EXPECT_NEAR(found.shroudDistance.max, 0, 0.1);
    EXPECT_LT(found.shroudDistance.min, -7);
  }
}

TEST(FindWheel, TellsTheFloorFromTheBodyOfTheHub) {
  const struct {
    const char* name;
    std::vector<PlanePoint> rest;  // of the body's profile, from the upper end of the floor to the lower one
    size_t collars;                // faces that stand out
    int rows = 90;                 // of the floor's facets
  } cases[] = {
      {"bore and flat back", {{8, 60}, {8, -8}, {100, -8}}, 0},
      {"grooved back", {{8, 60}, {8, -8}, {60, -8}, {62, -4}, {80, -4}, {82, -8}, {100, -8}}, 0},
      {"shafts on both sides", {{15, 60}, {15, 90}, {0, 90}, {0, -60}, {15, -60}, {15, -8}, {100, -8}}, 0},
      {"a nut before the blades", {{20, 65}, {40, 65}, {40, 70}, {8, 70}, {8, -8}, {100, -8}}, 3},
      {"a flange behind them", {{8, 60}, {8, -8}, {120, -8}, {120, 5}, {110, 5}, {110, 0}}, 3},
      {"a rim rounded into floor and back",
       {{8, 60}, {8, -8}, {100, -8}, {102, -7.5}, {103.5, -6}, {104, -4}, {103.5, -2}, {102, -0.5}},
       0,
       36},
      {"a rim, a back and a shaft with round edges",
       {{8, 60},
        {8, -60},
        {26, -60},
        {27, -59.7},
        {27.7, -59},
        {28, -58},
        {28, -10},
        {28.3, -9},
        {29, -8.3},
        {30, -8},
        {100, -8},
        {102, -7.5},
        {103.5, -6},
        {104, -4},
        {103.5, -2},
        {102, -0.5}},
       0},
  };
  // Moves the coordinates on by one, so the axis z of the generated wheel becomes x. The check of
  // the axis below expects just that.
  const TestWheel wheel = {.place = [](const Point& p) { return Point(p.z, p.x, p.y); }};
  for (const auto& [name, rest, collars, rows] : cases) {
    SCOPED_TRACE(name);
    std::vector<PlanePoint> profile;
    // The floor comes first, from 0 to 1, then the rest of the body. The last point repeats the
    // first one, which closes the profile. With fewer rows the facets of the floor are longer.
    for (int i = 0; i <= rows; ++i) profile.push_back(wheel.hub(static_cast<double>(i) / rows));
    profile.insert(profile.end(), rest.begin(), rest.end());
    profile.push_back(wheel.hub(0));
    krFindWheelInput input = GetInput(wheel);
    // With true the last column is joined to the first, so 180 columns stand 2 degrees apart and
    // none is repeated. Open grids below have one column more than steps.
    input.hub = {meshtools::test::MakeGrid(
        static_cast<uint32_t>(profile.size()), 180, true,
        [&](uint32_t i, uint32_t j) { return wheel.GetPoint(profile[i], 2 * std::numbers::pi * j / 180); })};
    const krWheel found = FindWheel(kParams, input, {});
    EXPECT_LT(Distance(found.space->GetRotationAxis(), {1, 0, 0}), 1e-12);
    EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
    // Bores, grooves in the back and shafts must give no collars. Just the nut and the flange do,
    // with three faces each.
    EXPECT_EQ(found.collars.size(), collars);
  }
}

// In one mesh with the rest of its profile. The floor has so many rows; at each corner a mark rises so high.
meshtools::krMeshPointer MakeMarkedHub(const TestWheel& wheel, uint32_t rows, uint32_t columns,
                                       const std::vector<PlanePoint>& rest,
                                       const std::function<double(double, double)>& getRise) {
  // The floor has one line of points more than rows, and the points of the rest follow as further
  // lines.
  const uint32_t count = rows + 1 + static_cast<uint32_t>(rest.size());
  return meshtools::test::MakeGrid(count, columns, true, [&](uint32_t i, uint32_t j) {
    // The mark rises along the axis, whatever the slope of the floor there. The function gets the
    // numbers of row and column, not lengths, and the rest of the profile stays round.
    const PlanePoint p = i > rows ? rest[i - rows - 1]
                                  : wheel.hub(static_cast<double>(i) / rows) + PlanePoint(0, getRise(i, j));
    return wheel.GetPoint(p, 2 * std::numbers::pi * j / columns);
  });
}

// Without sharp edges it is one surface with the floor. Which way a whole body's axis seems to point may hang
// on rounding, and so on its place.
TEST(FindWheel, FindsFloorsWithSoftMarksAtAnyHeight) {
  for (const double height : {-100, -30, 0}) {
    SCOPED_TRACE(height);
    const TestWheel wheel = {.place = [&](const Point& p) { return Point(p.x, p.y, p.z + height); }};
    krFindWheelInput input = GetInput(wheel);
    input.hub = {MakeMarkedHub(
        wheel, 180, 180,
        {{15, 60}, {15, 90}, {0, 90}, {0, -60}, {15, -60}, {15, -8}, {100, -8}, wheel.hub(0)},
        [](double i, double j) {
          // A mark of height 1.5 about row 90 and column 60. It is at its full height up to 6 rows
          // from the middle and slopes down to nothing at 12 rows or 6 columns: at row 99 and
          // column 60 it is min(3, 6) / 6 * 1.5 = 0.75 high.
          return 1.5 * std::clamp(std::min(12 - std::abs(i - 90), 6 - std::abs(j - 60)) / 6, 0.0, 1.0);
        })};
    const krWheel found = FindWheel(kParams, input, {});
    // The heights of the contour are those of the space, so the formula has to be shifted along
    // with the wheel. The limit of 0.1 is far below the 1.5 of the mark, which the profile must
    // not follow.
    EXPECT_LT(GetError(
                  *found.hubContour, [&](double s) { return wheel.hub(s) + PlanePoint(0, height); }, 0, 1),
              0.1);
  }
}

// Both halves of a turned face have a mark, and one a low seam from end to end: its profile would fit, too.
TEST(FindWheel, SeamsOfMarkedHubsAreNoFloor) {
  const TestWheel wheel = {.hub = [](double s) { return PlanePoint(50, 60 * s); },
                           .tips = [](double s) { return PlanePoint(80, 60 * s); }};
  krFindWheelInput input = GetInput(wheel);
  input.hub.clear();
  // The flag also tells the halves apart: the first covers the angles from 0 to 180 degrees, the
  // second, which has the seam, those from 180 to 360.
  for (const bool hasSeam : {false, true}) {
    input.hub.push_back(meshtools::test::MakeGrid(31, 46, false, [&](uint32_t i, uint32_t j) {
      // The mark covers rows and columns 11 to 19. The seam is the whole column 30, so a cut
      // through the mesh there gives a straight profile, too, but at radius 50.3.
      const bool isMark = i > 10 && i < 20 && j > 10 && j < 20, isSeam = hasSeam && j == 30;
      return wheel.GetPoint({50 + 1.0 * isMark + 0.3 * isSeam, 2.0 * i},
                            std::numbers::pi * (hasSeam + j / 45.0));
    }));
  }
  const krWheel found = FindWheel(kParams, input, {});
  // The seam's profile would be off by 0.3, fifteen times what is allowed.
  EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
}

// A mark keeps the disc of a fan from being round, but not the side of its boss.
TEST(FindWheel, SidesOfBossesAreNoFloor) {
  const TestWheel wheel = {.hub = [](double s) { return PlanePoint(92 - 56 * s, 10 * s); },
                           .tips = [](double s) { return PlanePoint(92 - 56 * s, 22 + 10 * s); },
                           .bladeStart = 0.05,
                           .bladeEnd = 0.9};
  krFindWheelInput input = GetInput(wheel);
  // The side of the boss goes from the floor's end at radius 36 and height 10 up to height 25. It
  // is a plain cylinder, whereas the floor has a mark of height 2 about row 15 and column 24.
  input.hub = {MakeMarkedHub(
      wheel, 30, 120, {{36, 25}, {0, 25}, {0, -10}, {92, -10}, wheel.hub(0)}, [](double i, double j) {
        // Flat on top up to 3 rows and 9 columns from its middle, then down to nothing at 6 rows
        // or 12 columns.
        return 2 * std::clamp(std::min(6 - std::abs(i - 15), 12 - std::abs(j - 24)) / 3, 0.0, 1.0);
      })};
  const krWheel found = FindWheel(kParams, input, {});
  EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.1);
}

// Between the floor of mixed-flow wheels and a flat flange the edge turns by so little that they seem one.
TEST(FindWheel, TellsTheFloorFromAFlangeThatGoesOnAlmostAsItDoes) {
  using MixedWheel = RotConfSpace::test::Wheel;
  // This switch is static, so it holds for every wheel of that class. It has to be on while the
  // blades and the hub's points are made, and off again afterwards, or wheels in other tests would
  // change their shape.
  MixedWheel::isMixed = true;
  krFindWheelInput input;
  input.blades = MixedWheel{.bladeCount = 4, .fillet = 3}.MakeBlades();
  std::vector<PlanePoint> profile;
  for (int i = 0; i <= 90; ++i) profile.push_back(MixedWheel::GetHub(i));
  MixedWheel::isMixed = false;
  // Kept apart before body and flange are added, so that the check goes through the points of the
  // floor alone.
  const std::vector<PlanePoint> floor = profile;
  profile.insert(profile.end(), {{8, 72}, {8, -6}, {102, -6}, {102, 0}, {90, 0}});
  input.hub = {meshtools::test::MakeGrid(
      static_cast<uint32_t>(profile.size()), 225, true, [&](uint32_t i, uint32_t j) {
        return TestWheel().GetPoint(profile[i], 2 * std::numbers::pi * j / 225);
      })};
  input.toolRadius = 3;
  const krWheel found = FindWheel(kParams, input, {});
  // GetHub takes places from 0 to 90 here and not shares from 0 to 1, so the points are compared
  // one by one instead of by GetError.
  for (const PlanePoint& p : floor) EXPECT_LT(GetDistance(*found.hubContour, p), 0.02);
}

TEST(FindWheel, HubsMayHaveTheBladesToo) {
  krImpellerParams params = kParams;
  params.GetMachLayerDefParams().SetUserDefinedRotaryAxisFlg(true);
  const TestWheel wheel;
  krFindWheelInput input = GetInput(wheel);
  // The same meshes are in both lists. The floor must be found between them, and blades that are
  // known as such must not become collars.
  input.hub.insert(input.hub.end(), input.blades.begin(), input.blades.end());
  // Once with an axis from the parameters and once with the one found from the hub.
  for (const krImpellerParams& each : {params, kParams}) {
    const krWheel found = FindWheel(each, input, {});
    EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
    EXPECT_TRUE(found.collars.empty());
  }
  // What stands out of a wrong floor is the right one, or blades.
  input.blades.pop_back();
  EXPECT_THROW(FindWheel(params, input, {}), misc::krException);
}

TEST(FindWheel, BladesMayReachAsFarBelowTheFloorAsAboveIt) {
  const TestWheel wheel;
  const PlanePoint rest[] = {{20, 60}, {0, 60}, {0, 0}, {100, 0}};
  // A separate mesh below the floor, with a face at either end and a bottom. The deeper blades
  // come nearer to it than they would on a plain wheel.
  const auto body = meshtools::test::MakeGrid(4, 180, true, [&](uint32_t i, uint32_t j) {
    return wheel.GetPoint(rest[i], 2 * std::numbers::pi * j / 180);
  });
  for (const double depth : {0.6, 0.8, 0.95}) {
    SCOPED_TRACE(depth);
    // hub + (hub - tips) * depth: the feet lie below the floor by that share of the blade's
    // height. With 0.95 a blade that is 10 high above the floor begins 9.5 below it.
    const TestWheel deeper = {
        .hub = [&](double s) { return wheel.hub(s) * (1 + depth) - wheel.tips(s) * depth; }};
    krFindWheelInput input = GetInput(deeper);
    input.hub = {wheel.MakeHub(), body};
    const krWheel found = FindWheel(kParams, input, {});
    EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
    // Heights still count from the true floor. Had the surface at the feet been taken for it, the
    // other checks would fail as well.
    EXPECT_GT(found.hubDistance.max, 7);
    EXPECT_TRUE(found.collars.empty());
  }
}

// Turned together with the blades, the side of the rim is one face with their ends.
TEST(FindWheel, RimsMayHaveTheEndsOfBlades) {
  const TestWheel wheel = {.bladeStart = 0, .twist = 0};
  constexpr double kHalf = 0.012;  // of a blade, in radians
  krFindWheelInput input = GetInput(wheel);
  input.blades.clear();
  for (int blade = 0; blade < 5; ++blade) {
    // Each blade consists of two open flanks, 0.024 radians apart, with nothing between them at
    // ends, tips or feet. At radius 100 that is a width of 2.4.
    for (const double side : {-kHalf, kHalf}) {
      input.blades.push_back(meshtools::test::MakeGrid(20, 40, false, [&](uint32_t i, uint32_t j) {
        // The blades begin at 0, right at the rim, so the gap between their flanks lies in one
        // face with its side.
        const double s = 0.95 * j / 39;
        return wheel.GetPoint(wheel.GetPlace(s, i / 19.0), 2 * std::numbers::pi * blade / 5 + side);
      }));
    }
  }
  // From the middle of one channel to the next: where the side of the rim is high.
  const struct {
    const char* name;
    double from, to;
    bool isRound, standsOut;
  } cases[] = {{"ends", -kHalf, kHalf, false, false},
               {"collar", -kHalf, kHalf, true, true},
               {"bosses between the blades", 0.2, 0.3, false, true},
               {"bosses beside the blades", -kHalf, 0.2, false, true}};
  for (const auto& [name, from, to, isRound, standsOut] : cases) {
    SCOPED_TRACE(name);
    constexpr int kSteps = 12;  // for a blade
    // The second mesh is the side of the rim: a ring from height -8 up to 0, or up to 8 where it
    // is high. It has 12 columns for each blade, whose angles are uneven.
    input.hub = {wheel.MakeHub(), meshtools::test::MakeGrid(2, 5 * kSteps, true, [&](uint32_t i, uint32_t j) {
                   const int step = static_cast<int>(j) % kSteps;
                   const double foot = 1e-6, middle = (from + to) / 2;
                   // They must increase from one column to the next. The steps by foot, a
                   // millionth of a radian, make the side jump almost upright between low and
                   // high. All lie within 0.6 of the blade, less than half of the 1.257 from blade
                   // to blade, so the sets don't overlap.
                   const double angles[kSteps] = {-0.6,      -0.5,      from - foot, from, middle, to,
                                                  to + foot, to + 0.01, to + 0.02,   0.4,  0.5,    0.6};
                   // Columns 3 to 5 are those at from, middle and to.
                   const bool isHigh = isRound || (step >= 3 && step <= 5);
                   // j / kSteps divides whole numbers and so gives the number of the blade, to
                   // whose angle that of the column is added.
                   return wheel.GetPoint({100, i == 0   ? -8.0
                                               : isHigh ? 8.0
                                                        : 0.0},
                                         2 * std::numbers::pi * (j / kSteps) / 5 + angles[step]);
                 })};
    const krWheel found = FindWheel(kParams, input, {});
    EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
    // A side that is high just between the flanks is the blade's own end. As soon as it reaches
    // farther round, or lies elsewhere, tools could run into it.
    EXPECT_EQ(!found.collars.empty(), standsOut);
  }

  // The blades are closed there, too, and at their tips and leading ends.
  input.hub = {wheel.MakeHub()};
  // In this test lids are looked for with a tolerance set, and on a hub without the side of the
  // rim.
  input.tolerance = 0.01;
  const krWheel found = FindWheel(kParams, input, {});
  // Three for each of the five blades, at both ends and along the tip, so there is none at the
  // foot.
  ASSERT_EQ(found.bladeLids.size(), 15);
  const distTool::krDistToolMeshPoint toLids(meshtools::NumberMeshes(found.bladeLids));
  for (int blade = 0; blade < 5; ++blade) {
    const double angle = 2 * std::numbers::pi * blade / 5;
    // Midway between hub and tip, and midway between the flanks, where without a lid there would
    // be nothing near.
    for (const double s : {0.0, 0.95})
      EXPECT_LT(toLids.GetDistance(wheel.GetPoint((wheel.hub(s) + wheel.tips(s)) / 2, angle)), 0.02) << s;
    EXPECT_LT(toLids.GetDistance(wheel.GetPoint(wheel.tips(0.5), angle)), 0.02);
  }
}

// As those of propellers and fans. CAD systems hand in each of their faces by itself, or leave out the narrow
// one between the flanks.
TEST(FindWheel, BladesMayBeRoundFromHubToHub) {
  constexpr double kHalf = 0.07;  // of a blade, in radians
  const TestWheel wheel = {.hub = [](double s) { return PlanePoint(30, 80 * s); }};
  krFindWheelInput input = GetInput(wheel);
  input.tolerance = 0.01;
  for (const bool isOpen : {false, true}) {
    SCOPED_TRACE(isOpen);
    input.blades.clear();
    for (int blade = 0; blade < 5; ++blade) {
      for (const double side : {-kHalf, kHalf}) {
        input.blades.push_back(meshtools::test::MakeGrid(20, 60, false, [&](uint32_t i, uint32_t j) {
          // Along the outline the angle goes from 0 to 180 degrees, and the tip from the hub up to
          // 40 above it and back. So the blade has no ends apart from its tip.
          const double around = std::numbers::pi * j / 59, tip = 40 * std::sin(around), up = i / 19.0;
          // With up = 1 this is hypot(sin, cos) = 1, and so it is at both ends, where the sine is
          // 0. Inside the outline it is smaller.
          const double rim = std::hypot(up * std::sin(around), std::cos(around));  // 1 there
          // The feet lie at radius 29, 1 below the floor, and the highest tip at 70. Closed flanks
          // come together where rim is 1; open ones stay 0.14 radians apart everywhere.
          return wheel.GetPoint({29 + (1 + tip) * up, 40 - 30 * std::cos(around)},
                                2 * std::numbers::pi * blade / 5 + (isOpen ? side : side * (1 - rim)));
        }));
      }
    }
    const krWheel found = FindWheel(kParams, input, {});
    // A single lid follows the whole outline of an open blade. Closed blades need none.
    EXPECT_EQ(found.bladeLids.size(), isOpen ? 5 : 0);
  }
}

// The back is nearer than the floor to what runs into the hub.
TEST(FindWheel, BladesMayReachThroughThinDiscs) {
  const TestWheel wheel = {.hub = [](double s) { return PlanePoint(100 - 70 * s, 3 * s); },
                           .tips = [](double s) { return PlanePoint(100 - 70 * s, 12 + 3 * s); }};
  TestWheel deeper = wheel;
  // The floor lies at heights 0 to 3 and the back at -2. The feet are 5 below the floor, so at the
  // rim they are at -5: 3 from the back, but 5 from the floor.
  deeper.hub = [&](double s) { return wheel.hub(s) - PlanePoint(0, 5); };
  krFindWheelInput input = GetInput(wheel);
  input.blades = deeper.MakeBlades();
  const PlanePoint rest[] = {{30, 3}, {30, -2}, {100, -2}, {100, 0}};
  input.hub.push_back(meshtools::test::MakeGrid(4, 180, true, [&](uint32_t i, uint32_t j) {
    return wheel.GetPoint(rest[i], 2 * std::numbers::pi * j / 180);
  }));
  const krWheel found = FindWheel(kParams, input, {});
  EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
}

// Past wide holes round the blades, the faces of a short hub are nearer to these than its floor.
TEST(FindWheel, FacesOfShortHubsAreNoFloor) {
  const TestWheel wheel = {.hub = [](double s) { return PlanePoint(50, 30 * s); },
                           .tips = [](double s) { return PlanePoint(80, 30 * s); },
                           .twist = 0};
  krFindWheelInput input = GetInput(wheel);
  input.hub.clear();
  // Pieces of the floor from 0.3 to 0.7 of the way between two blades. At radius 50 that way is
  // about 63 long, so the nearest floor is some 19 away from a blade.
  for (int blade = 0; blade < 5; ++blade) {
    input.hub.push_back(meshtools::test::MakeGrid(20, 20, false, [&](uint32_t i, uint32_t j) {
      return wheel.GetPoint(wheel.hub(i / 19.0), 2 * std::numbers::pi / 5 * (blade + 0.3 + 0.4 * j / 19));
    }));
  }
  // Upper face, bore and lower face, which go all round and so reach under the blades.
  const PlanePoint rest[] = {{50, 30}, {25, 30}, {25, 0}, {50, 0}};
  input.hub.push_back(meshtools::test::MakeGrid(4, 180, true, [&](uint32_t i, uint32_t j) {
    return wheel.GetPoint(rest[i], 2 * std::numbers::pi * j / 180);
  }));
  const krWheel found = FindWheel(kParams, input, {});
  // The floor is 30 long and the faces are 25, so the length tells which one was taken.
  EXPECT_NEAR(found.hubContour->GetLength(), 30, 0.1);
}

// The rims of a hollow hub are nearest to most of the blades: its faces touch them, too.
TEST(FindWheel, FacesOfHollowHubsAreNoFloor) {
  const struct {
    // depth is how far the hub is hollowed out, slope how much its upper end is wider than the
    // lower one, and bladeStart how far the blades keep away from either end.
    double depth, slope, bladeStart;
  } cases[] = {{1, 2, 0.02}, {3, 2, 0.02}, {6, 2, 0.02}, {6, 6, 0.1}};
  for (const auto& [depth, slope, bladeStart] : cases) {
    for (const bool hasLowerFace : {false, true}) {
      // The sums 3, 5, 8 and 12 differ, which is enough to tell the cases apart in a message.
      SCOPED_TRACE(depth + slope);
      // 4 * s * (1 - s) is 1 in the middle and 0 at the ends, so there the hub is lower by just
      // depth. With depth 6 and slope 2 its radius is 50, 45 and 52 at 0, 0.5 and 1.
      const TestWheel wheel = {
          .hub = [&](double s) { return PlanePoint(50 + slope * s - 4 * depth * s * (1 - s), 40 * s); },
          .tips = [](double s) { return PlanePoint(80, 40 * s); },
          .bladeStart = bladeStart,
          .bladeEnd = 1 - bladeStart};
      std::vector<PlanePoint> profile;
      // With this point the profile begins on the axis and has a face at height 0, too. The upper
      // face is always there.
      if (hasLowerFace) profile.emplace_back(0, 0);
      for (int i = 0; i <= 60; ++i) profile.push_back(wheel.hub(i / 60.0));
      profile.emplace_back(0, 40);
      krFindWheelInput input = GetInput(wheel);
      input.hub = {meshtools::test::MakeGrid(
          static_cast<uint32_t>(profile.size()), 180, true,
          [&](uint32_t i, uint32_t j) { return wheel.GetPoint(profile[i], std::numbers::pi * j / 90); })};
      const krWheel found = FindWheel(kParams, input, {});
      const Point axis = found.space->GetRotationAxis();
      EXPECT_NEAR(std::abs(axis.z), 1, 1e-12);
      // Either direction of the axis will do. Heights count along it, so they change their sign
      // when it points down, and the expected profile has to follow.
      const auto getPlace = [&](double s) {
        return PlanePoint(wheel.hub(s).x, wheel.hub(s).y * (axis.z < 0 ? -1 : 1));
      };
      EXPECT_LT(GetError(*found.hubContour, getPlace, 0, 1), 0.02);
    }
  }
}

// As those of blisks and drums. Much of short, high blades is nearer to the flanges.
TEST(FindWheel, FlangesOnBothSidesAreNoFloor) {
  const auto line = [](PlanePoint a, PlanePoint b) { return [=](double s) { return a + (b - a) * s; }; };
  const struct {
    const char* name;
    PlanePoint lower, upper;  // ends of the floor
    double lowerFlange, upperFlange;
  } cases[] = {{"blisk", {50, 0}, {50, 20}, 12, 12},
               {"with a low flange behind the blades", {50, 0}, {48, 20}, 3, 15},
               {"drum", {50, 0}, {45, 40}, 6, 6},
               {"cone", {70, 0}, {40, 40}, 8, 8}};
  for (const auto& [name, lower, upper, lowerFlange, upperFlange] : cases) {
    SCOPED_TRACE(name);
    const TestWheel wheel = {.hub = line(lower, upper), .tips = line({100, 0}, {100, upper.y}), .twist = 0.2};
    krFindWheelInput input = GetInput(wheel);
    // The flanges begin where the floor ends. For the blisk both reach radius 62, 12 above the
    // floor, and the upper one ends at height 30.
    const double low = lower.x + lowerFlange, high = upper.x + upperFlange, end = upper.y + 10;
    // From the floor's upper end out along the face of the flange, round the body at radius 20,
    // and back along the lower flange's face to the floor's lower end.
    const PlanePoint rest[] = {upper,     {high, upper.y}, {high, end}, {20, end},
                               {20, -10}, {low, -10},      {low, 0},    lower};
    input.hub.push_back(meshtools::test::MakeGrid(8, 180, true, [&](uint32_t i, uint32_t j) {
      return wheel.GetPoint(rest[i], 2 * std::numbers::pi * j / 180);
    }));
    const krWheel found = FindWheel(kParams, input, {});
    EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
    // GetError would not notice a contour that climbs on along the flanges, but the length does.
    EXPECT_NEAR(found.hubContour->GetLength(), Distance(lower, upper), 0.1);
    // Enough for a face and a side of both flanges.
    EXPECT_GE(found.collars.size(), 4);  // no tool runs into the flanges
  }
}

// Tools go straight over them.
TEST(FindWheel, FloorsMayHaveGroovesBetweenTheBlades) {
  const TestWheel wheel = {.hub = [](double s) { return PlanePoint(50, 40 * s); },
                           .tips = [](double s) { return PlanePoint(80, 40 * s); }};
  for (const double depth : {1, 4}) {
    SCOPED_TRACE(depth);
    krFindWheelInput input = GetInput(wheel);
    // The groove lies between heights 16 and 24. Below 0 there is a step as well, whose radius is
    // 54.
    const PlanePoint body[] = {{50, 0},  {50, 16},  {50 - depth, 16}, {50 - depth, 24}, {50, 24}, {50, 40},
                               {20, 40}, {20, -10}, {54, -10},        {54, 0},          {50, 0}};
    input.hub = {meshtools::test::MakeGrid(11, 180, true, [&](uint32_t i, uint32_t j) {
      return wheel.GetPoint(body[i], 2 * std::numbers::pi * j / 180);
    })};
    const krWheel found = FindWheel(kParams, input, {});
    // The expected floor is the plain cylinder of radius 50. A contour that followed the groove
    // would be off by its depth, 1 or 4.
    EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
  }
}

// Beyond the cone between the blades the disc goes on as a cylinder, which stands out of the cone.
TEST(FindWheel, FloorsGoOnBesideTheBlades) {
  const TestWheel wheel = {.hub = [](double s) { return PlanePoint(50 + 3 * s, 60 * s); },
                           .tips = [](double s) { return PlanePoint(80, 60 * s); }};
  krFindWheelInput input = GetInput(wheel);
  // Below height 0 the side of the disc goes on at radius 50 down to -20.
  const PlanePoint rest[] = {{50, 0}, {50, -20}, {30, -20}, {30, 60}, {53, 60}};
  input.hub.push_back(meshtools::test::MakeGrid(5, 180, true, [&](uint32_t i, uint32_t j) {
    return wheel.GetPoint(rest[i], 2 * std::numbers::pi * j / 180);
  }));
  const krWheel found = FindWheel(kParams, input, {});
  EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
  // The contour must include the cylinder. The cone led on to this height would have the radius 50
  // - 3 * 15 / 60 = 49.25, which is 0.75 off.
  EXPECT_LT(GetDistance(*found.hubContour, {50, -15}), 0.02);
}

// The hub between three upright blades, with the fillets at their feet.
struct FilletedHub {
  // The blades are 2 thick and stand upright from height 10 to 50, so fillets must be smaller than
  // 10 to have room on the hub.
  static constexpr double kRadius = 50, kHalfWidth = 1, kFrom = 10, kTo = 50, kLength = 60;
  static constexpr int kBlades = 3;
  // Places round the hub are lengths at the radius of the floor, not angles, with about 104.7 from
  // one blade to the next. GetPoint turns them into angles.
  static constexpr double kPitch = 2 * std::numbers::pi * kRadius / kBlades;

  // With the rest of its profile, from the floor's upper end to its lower one, it is a whole cone.
  explicit FilletedHub(double radius, const std::vector<PlanePoint>& rest = {})
      : fillet(radius), isCone(!rest.empty()) {
    // One mesh of everything, one of the flat floor, and one for either side of the blades. The
    // rest of a cone's profile goes into the first alone.
    cadcam::krTriangleCollector<double> all(1e-9), even(1e-9), left(1e-9), right(1e-9);
    const std::vector<double> places = GetPlaces(), heights = GetHeights();
    for (size_t column = 1; column < places.size(); ++column) {
      for (size_t row = 1; row < heights.size(); ++row) {
        Point corners[4];
        // They start from the ends of what GetRise gives, so any corner can only narrow them down
        // to the true ones.
        double lowest = fillet, highest = 0;
        for (int i = 0; i < 4; ++i) {
          // Goes round the cell: corners 0 and 3 are on the earlier column, 0 and 1 on the lower
          // row. The order decides which way the triangles face.
          const double place = places[column - (i == 0 || i == 3)], height = heights[row - (i < 2)];
          const double rise = GetRise(place, height);
          lowest = std::min(lowest, rise);
          highest = std::max(highest, rise);
          corners[i] = GetPoint(place, height, rise);
        }
        // Inside the outline of a blade each corner rises by the whole fillet. Such cells are left
        // out, so the hub has a hole below the blade, and the fillets end at its border.
        if (lowest > fillet - 1e-6) continue;  // below a blade
        const double middle = (places[column - 1] + places[column]) / 2;
        // Positive just after the middle of a blade and negative just before the next one. Midway
        // between the blades the sign changes.
        auto* side = std::remainder(middle, kPitch) > 0 ? &left : &right;  // of a blade
        // A cell with a single raised corner already belongs to a fillet, so the floor has none
        // that slopes.
        for (auto* mesh : {&all, highest > 1e-6 ? side : &even}) {
          mesh->AddTriangle(corners[0], corners[1], corners[2]);
          mesh->AddTriangle(corners[0], corners[2], corners[3]);
        }
      }
      // Adds a strip round the axis for each part of the rest. Its first and last points must be
      // the ends of the floor, as nothing else joins them to it.
      for (size_t i = 1; i < rest.size(); ++i) {
        const double from = places[column - 1] / kRadius, to = places[column] / kRadius;
        const Point a = TestWheel().GetPoint(rest[i - 1], from), b = TestWheel().GetPoint(rest[i], to);
        all.AddTriangle(a, TestWheel().GetPoint(rest[i - 1], to), b);
        all.AddTriangle(a, b, TestWheel().GetPoint(rest[i], from));
      }
    }
    whole = MakeMesh(all);
    floor = MakeMesh(even);
    // The left ones come first, which tests rely on when they pick them by number.
    fillets = {MakeMesh(left), MakeMesh(right)};
    // Faces that were meshed one by one have no corners in common.
    fillets[1]->ChangePoints([](auto& points) {
      for (Point& point : points) point.z += 1e-7;
    });
  }

  // With so many steps along them and up.
  meshtools::krMeshes MakeBlades(uint32_t steps = 1, double height = 30) const {
    meshtools::krMeshes blades;
    for (int blade = 0; blade < kBlades; ++blade) {
      blades.push_back(
          meshtools::test::MakeGrid(steps + 1, 2 * steps + 2, true, [&](uint32_t row, uint32_t i) {
            // The columns go up along the left side, then back down the right one. With one step
            // that is 0, 1, 1, 0: the four corners of a box without bottom or top.
            const bool isLeft = i <= steps;
            const double along = static_cast<double>(isLeft ? i : 2 * steps + 1 - i) / steps;
            // The lowest row is at the height of the fillet, where the fillets end. So the blades
            // have no feet of their own, and the height must be above that.
            return GetPoint(blade * kPitch + (isLeft ? kHalfWidth : -kHalfWidth),
                            std::lerp(kFrom, kTo, along),
                            std::lerp(fillet, height, static_cast<double>(row) / steps));
          }));
    }
    return blades;
  }
  // What else belongs to the hub, from the floor's upper end to its lower one.
  static meshtools::krMeshPointer MakeBody(const std::vector<PlanePoint>& profile) {
    // The ring is closed round the axis but not along the profile. A profile that begins and ends
    // at the floor leaves a gap there for it.
    const auto count = static_cast<uint32_t>(profile.size());
    return meshtools::test::MakeGrid(count, 180, true, [&](uint32_t i, uint32_t j) {
      return TestWheel().GetPoint(profile[i], 2 * std::numbers::pi * j / 180);
    });
  }
  // How high the meshes rise above the floor.
  static double GetHighest(const meshtools::krMeshes& meshes) {
    double highest = 0;
    for (const auto& mesh : meshes) {
      for (const Point& p : std::as_const(*mesh).GetPoints()) {
        // Heights count from the cylinder of radius 50, so this is not meant for cones. Points at
        // the ends or beyond them are left out, as steps and flanges there are higher than any
        // fillet. Without a point in between the result is 0.
        if (p.z > 0 && p.z < kLength) highest = std::max(highest, std::hypot(p.x, p.y) - kRadius);
      }
    }
    return highest;
  }

  double fillet;
  bool isCone;
  meshtools::krMeshPointer whole, floor;
  meshtools::krMeshes fillets;  // on either side of the blades

 private:
  static meshtools::krMeshPointer MakeMesh(const cadcam::krTriangleCollector<double>& triangles) {
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
    mesh->Assign(triangles);
    return mesh;
  }
  Point GetPoint(double place, double height, double up) const {
    PlanePoint p(kRadius + up, height);
    // On the cone, height runs along (-0.6, 0.8) and up along (0.8, 0.6), both of length 1 and at
    // right angles. The floor thus goes from (50, 0) to (50 - 36, 48) = (14, 48) at height 60.
    if (isCone) p = {kRadius + 0.8 * up - 0.6 * height, 0.6 * up + 0.8 * height};
    return TestWheel().GetPoint(p, place / kRadius);
  }
  double GetRise(double place, double height) const {
    // The remainder lies between minus and plus half a pitch, so this is the distance from the
    // middle of the nearest blade, also across the seam at 0.
    const double x = std::abs(std::remainder(place, kPitch));
    // The distance from the outline of the blade, round its corners as well, and 0 inside it.
    const double away =
        std::hypot(std::max(x - kHalfWidth, 0.0), std::max({kFrom - height, height - kTo, 0.0}));
    // A quarter of a circle, upright at the blade and level at the floor. With a fillet of 4 the
    // rise is 4 at the blade, 4 - sqrt(16 - 4) = 0.54 at a distance of 2, and 0 from 4 on.
    const double rest = std::max(fillet - away, 0.0);
    return fillet - std::sqrt(fillet * fillet - rest * rest);
  }
  // Lines of the mesh on the unrolled hub, dense where the fillets are.
  std::vector<double> GetSteps() const {
    std::vector<double> steps;
    // Eleven distances from 0 to the whole fillet, closest together at the blade, where the fillet
    // is steep. With a fillet of 4 the first step is 0.05 wide and the last one 0.63.
    for (int i = 0; i <= 10; ++i) steps.push_back(fillet * (1 - std::cos(i * std::numbers::pi / 20)));
    return steps;
  }
  std::vector<double> GetPlaces() const {
    std::vector<double> half;  // of the way to the next blade
    for (const double step : GetSteps()) half.push_back(kHalfWidth + step);
    // Seven more lines up to the middle between the blades, which is itself left out. The limits
    // need a fillet smaller than half a pitch less the half width.
    for (int i = 1; i < 8; ++i) half.push_back(std::lerp(kHalfWidth + fillet, kPitch / 2, i / 8.0));
    // They must increase, as the constructor makes cells of neighbours. After each blade comes its
    // half, then the half before the next blade read backwards, then that blade's middle. The last
    // place is the whole way round and so meets the first.
    std::vector<double> places = {0};
    for (int blade = 0; blade < kBlades; ++blade) {
      for (const double place : half) places.push_back(blade * kPitch + place);
      for (size_t i = half.size(); i-- > 0;) places.push_back((blade + 1) * kPitch - half[i]);
      places.push_back((blade + 1) * kPitch);
    }
    return places;
  }
  std::vector<double> GetHeights() const {
    const std::vector<double> steps = GetSteps();
    std::vector<double> heights = {0};
    // The steps are taken backwards here, so the heights still increase: from 10 less the fillet
    // up to 10. Above the blade they go from 50 up to 50 plus the fillet.
    for (size_t i = steps.size(); i-- > 0;) heights.push_back(kFrom - steps[i]);
    for (const int i : {1, 2}) heights.push_back(std::lerp(kFrom, kTo, i / 3.0));
    for (const double step : steps) heights.push_back(kTo + step);
    heights.push_back(kLength);
    return heights;
  }
};

// Hosts that pick all faces between the blades have the fillets among them, often as one mesh with the floor.
// With small ones the floor fits, but would be too high.
class HubsWithFillets : public testing::TestWithParam<double> {};
// One size well below the tool's radius of 3, and one above it.
INSTANTIATE_TEST_SUITE_P(FindWheel, HubsWithFillets, testing::Values(0.4, 4));
TEST_P(HubsWithFillets, HaveTheirFloor) {
  const FilletedHub given(GetParam());
  const auto &whole = given.whole, &floor = given.floor, &left = given.fillets[0], &right = given.fillets[1];
  // Three ways to go on at the ends of the floor: a plain bore, a step that is 6 higher from
  // height 60 on, and a flange that is 3 higher below 0.
  const auto body = FilletedHub::MakeBody({{50, 60}, {20, 60}, {20, 0}, {50, 0}}),
             step = FilletedHub::MakeBody({{50, 60}, {56, 60}, {56, 75}, {20, 75}, {20, 0}, {50, 0}}),
             flange = FilletedHub::MakeBody({{50, 60}, {20, 60}, {20, -20}, {53, -20}, {53, 0}, {50, 0}});
  const struct {
    const char* name;
    meshtools::krMeshes hub;
    bool haveBladesFillets = false;
  } cases[] = {
      {"as one", {whole}},
      {"apart", {floor, left, right}},
      {"as one, with the hub's body", {whole, body}},
      {"apart, with the hub's body", {body, left, right, floor}},
      {"as one, behind a step", {whole, step}},
      {"apart, behind a step", {floor, left, right, step}},
      {"as one, before a flange", {whole, flange}},
      {"apart, before a flange", {floor, left, right, flange}},
      {"with the blades, too", {floor, left, right}, true},
  };
  for (const auto& [name, hub, haveBladesFillets] : cases) {
    SCOPED_TRACE(name);
    krFindWheelInput input;
    input.toolRadius = 3;
    input.hub = hub;
    input.blades = given.MakeBlades();
    // The same meshes are now in the hub and among the blades. They count as parts of the blades
    // then, and none is reported as a fillet.
    if (haveBladesFillets) input.blades.insert(input.blades.end(), {left, right});
    const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
    const auto getFloor = [](double s) { return PlanePoint(FilletedHub::kRadius, FilletedHub::kLength * s); };
    // In proportion to the fillets: 0.06 for the small ones and 0.6 for the large ones. A floor
    // fitted through the tops of the fillets would be off by their whole size.
    EXPECT_LT(GetError(*found.hubContour, getFloor, 0, 1), 0.15 * given.fillet);
    EXPECT_EQ(found.separateBlades.size(), FilletedHub::kBlades);
    // The parts taken out of the hub must reach the top of the fillets, and what stays in the hub
    // may rise by a fifth of them.
    EXPECT_NEAR(FilletedHub::GetHighest(found.fillets), haveBladesFillets ? 0 : given.fillet, 1e-6);
    EXPECT_EQ(found.fillets.empty(), haveBladesFillets);
    EXPECT_LT(FilletedHub::GetHighest(found.hub), 0.2 * given.fillet);
  }
}

// Meshes from CAD have such triangles where faces meet. One that is no more than a line has no normal, and
// others beside it have any.
TEST(FindWheel, FilletsMayHaveSliversInAnyUnit) {
  const FilletedHub given(4);
  const auto flange = FilletedHub::MakeBody({{50, 60}, {20, 60}, {20, -20}, {53, -20}, {53, 0}, {50, 0}});
  for (const double unit : {1.0, 25.4}) {
    SCOPED_TRACE(unit);
    const auto units = unit == 1 ? measures::krUnitsFactory::Metric : measures::krUnitsFactory::Inch;
    // Makes a new mesh of the same triangles, with lengths divided by the unit, so the given one
    // can be converted again.
    const auto convert = [&](const meshtools::krMeshPointer& mesh) {
      cadcam::krTMesh<double>::Points points = std::as_const(*mesh).GetPoints();
      for (Point& point : points) point = point / unit;
      return misc::MakeAutoPointer<cadcam::krTMesh<double>>(
          std::move(points), cadcam::krTMesh<double>::Triangles(std::as_const(*mesh).GetTriangles()), units);
    };
    // A copy for each unit, or the second round would add slivers to a mesh that has some already.
    const auto hub = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*given.whole);
    // Two upon an edge half-way up each fillet's side: the first is 1e-8 mm wide, the other 1e-5.
    size_t slivers = 0;
    auto points = std::as_const(*hub).GetPoints();
    auto triangles = std::as_const(*hub).GetTriangles();
    // The count is taken before, so that the triangles added at the end aren't visited.
    for (size_t i = 0, count = triangles.size(); i < count; ++i) {
      const auto [a, b, c] = triangles[i].vertices;
      const Point middle = (points[a] + points[b]) / 2, outwards = Point(middle.x, middle.y, 0).Normalized();
      const double rise = std::hypot(middle.x, middle.y) - FilletedHub::kRadius;
      // Looks for long edges that lie 0.5 to 1 above the floor, on the sides of the fillets. Just
      // the edge from the first to the second corner is tried.
      if (rise < 0.5 || rise > 1 || Distance(points[a], points[b]) < 5) continue;
      const auto m = static_cast<uint32_t>(points.size()), n = m + 1;
      // m is the middle of the edge and n the middle between a and m, moved outwards by 1e-8 and
      // 1e-5.
      points.push_back(middle + outwards * 1e-8);
      points.push_back((points[a] + middle) / 2 + outwards * 1e-5);
      // The triangle becomes three, which meet at c and pass through n and m. Between them and the
      // old edge a gap is left, which the two slivers a, m, n and a, b, m fill. So the neighbour
      // still finds its edge from a to b.
      triangles[i] = {a, n, c};
      triangles.emplace_back(n, m, c);
      triangles.emplace_back(m, b, c);
      triangles.emplace_back(a, m, n);
      triangles.emplace_back(a, b, m);
      ++slivers;
    }
    ASSERT_GT(slivers, 0);
    hub->ChangePoints([&](auto& changed) { changed = std::move(points); });
    hub->ChangeTriangles([&](auto& changed) { changed = std::move(triangles); });

    krFindWheelInput input;
    // Lengths handed in are in the unit of the meshes, and so is the limit of the error below.
    input.toolRadius = 3 / unit;
    input.hub = {convert(hub), convert(flange)};
    for (const auto& blade : given.MakeBlades()) input.blades.push_back(convert(blade));
    const krImpellerParams params(units);
    const krWheel found = FindWheel(params, input, {});
    const auto getFloor = [&](double s) {
      return PlanePoint(FilletedHub::kRadius, FilletedHub::kLength * s) / unit;
    };
    EXPECT_LT(GetError(*found.hubContour, getFloor, 0, 1), 0.1 / unit);
  }
}

// A nut's sides rise on their way round the axis, as feet of fillets do, and may seem to be the floor.
TEST_P(HubsWithFillets, HaveTheFloorOfBareHubsBehindNuts) {
  const FilletedHub given(GetParam());
  const auto nut = meshtools::test::MakeGrid(4, 180, true, [&](uint32_t i, uint32_t j) {
    const double angle = std::numbers::pi * j / 90;
    // A hexagon: 50.5 in the middle of each flat side, and 50.5 / cos(30°) = 58.3 at the corners.
    // So the sides are just 0.5 above the floor at their lowest.
    const double radius = 50.5 / std::cos(std::remainder(angle, std::numbers::pi / 3));
    const PlanePoint profile[] = {{50, 60}, {radius, 60.5}, {radius, 72}, {20, 72}};
    return TestWheel().GetPoint(profile[i], angle);
  });
  const auto chamfer = FilletedHub::MakeBody({{50, 0}, {50, -1}, {56.5, -8}, {56.5, -16}, {20, -16}});
  krFindWheelInput input;
  input.toolRadius = 3;
  input.blades = given.MakeBlades(8, 45);
  // First the fillets are handed in as such, apart from the hub. That gives the result to compare
  // with.
  input.hub = {given.floor, nut, chamfer};
  input.fillets = given.fillets;
  const krWheel bare = FindWheel(kParams, input, {});
  // Now the same fillets are among the hub's faces instead. Contour and collars must come out as
  // before, though the feet of fillets and the sides of the nut look much alike.
  input.hub.insert(input.hub.end(), given.fillets.begin(), given.fillets.end());
  input.fillets = {};
  const krWheel found = FindWheel(kParams, input, {});
  EXPECT_NEAR(found.hubContour->GetLength(), bare.hubContour->GetLength(), 0.1);
  EXPECT_EQ(found.collars.size(), bare.collars.size());
}

// The lowest parts of the fillets stay on the floor, which seems to lie off its contour by them. That of a
// piece of the floor would fit better.
TEST(FindWheel, ConesWithFilletsHaveTheirWholeFloor) {
  // The rest begins and ends with the ends of the cone's floor, (14, 48) and (50, 0), so the mesh
  // is one closed profile.
  const FilletedHub given(1, {{14, 48}, {12, -55}, {13, -55}, {50, -14}, {50.5, -13}, {50, 0}});
  krFindWheelInput input;
  input.toolRadius = 3;
  input.blades = given.MakeBlades(8);
  input.hub = {given.whole};
  const krWheel found = FindWheel(kParams, input, {});
  // The same line as that of the cone in FilletedHub, from its lower end to the upper one.
  const auto getFloor = [](double s) { return PlanePoint(50 - 36 * s, 48 * s); };
  EXPECT_LT(GetError(*found.hubContour, getFloor, 0, 1), 0.15);
}

// Nose and rim may go over into the floor as smoothly as the fillets do.
TEST(FindWheel, HubsWithFilletsMayHaveRoundEdges) {
  // The nose goes on from the upper end of the floor, the rim comes back to the lower one.
  // RoundCorners keeps the first and last points, so both still meet the floor.
  std::vector<PlanePoint> rest = RoundCorners({{14, 48}, {11, 52}, {6, 52}}, 1);
  const std::vector<PlanePoint> rim = RoundCorners({{6, -10}, {53, -10}, {53, -4}, {50, 0}}, 1);
  rest.insert(rest.end(), rim.begin(), rim.end());
  for (const double fillet : {2, 4}) {
    SCOPED_TRACE(fillet);
    const FilletedHub given(fillet, rest);
    krFindWheelInput input;
    input.toolRadius = 3;
    input.blades = given.MakeBlades(8);
    input.hub = {given.whole};
    const krWheel found = FindWheel(kParams, input, {});
    const auto getFloor = [](double s) { return PlanePoint(50 - 36 * s, 48 * s); };
    EXPECT_LT(GetError(*found.hubContour, getFloor, 0, 1), 0.1);
    EXPECT_FALSE(found.fillets.empty());
  }
}

// Where facets of a curved floor are coarse, some turn by more than edges of marks do.
TEST(FindWheel, FloorsMayHaveCoarseFacets) {
  const TestWheel wheel = {.hub =
                               [](double s) {
                                 // A quarter of an ellipse, from radius 100 at height 0 to radius
                                 // 25 at height 70.
                                 const double a = s * std::numbers::pi / 2;
                                 return PlanePoint(100 - 75 * std::sin(a), 70 - 70 * std::cos(a));
                               },
                           .bladeStart = 0.03,
                           .bladeEnd = 0.7};
  constexpr uint32_t kRows = 15, kAround = 60;
  krFindWheelInput input = GetInput(wheel);
  input.hub = {meshtools::test::MakeGrid(kRows + 1, kAround, true, [&](uint32_t i, uint32_t j) {
    // Moves the points along the profile by up to 0.35 of a row, so rows can't cross, while those
    // at the borders stay where they are. The sine gives uneven values that are the same in each
    // run.
    const double off = i == 0 || i == kRows ? 0 : 0.35 * std::sin(i * 12.9898 + j * 78.233);
    return wheel.GetPoint(wheel.hub((i + off) / kRows), 2 * std::numbers::pi * j / kAround);
  })};
  const krWheel found = FindWheel(kParams, input, {});
  // So wide a limit because the flat facets themselves lie off the curve between their corners.
  EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 1);
}

// A coarse mesh lies off the profile of a bulging floor, but not off that of a flange's sloping face.
TEST(FindWheel, FloorsMayBeCoarserThanFlanges) {
  struct Case {
    double fillet;
    PlanePoint rim;    // of the flange
    double begin = 0;  // of the floor: blades may end on the flange
  };
  for (const auto& [fillet, rim, begin] : {Case{5, {70, -3}}, Case{2, {70, -6}}, Case{5, {80, 7}, 10}}) {
    SCOPED_TRACE(rim.y);
    // A rest that isn't empty makes this a cone, with the flange as its second part. The bulge
    // below then turns the cone into a barrel.
    const FilletedHub given(fillet, {rim, {50, 0}});
    const auto getFloor = [](double s) {
      return PlanePoint(50 + 3 * std::sin(s * std::numbers::pi), 60 * s);
    };
    // Makes the cone a barrel, on which rows of facets wind between the blades.
    const auto bulge = [&](auto& points) {
      for (Point& p : points) {
        const double out = std::hypot(p.x, p.y) - 50, angle = std::atan2(p.y, p.x);
        // Undoes what GetPoint does for cones: up is the way off the floor, and s the share of the
        // way along it, from 0 to 1.
        const double up = 0.8 * out + 0.6 * p.z, s = (0.8 * p.z - 0.6 * out) / 60;
        // Points of the flange have a clearly negative share and stay where they are. The small
        // margin keeps the floor's first row from being taken for them by rounding.
        if (s < -1e-6) continue;  // the flange
        // Shifts rows by up to a twentieth of the floor, which is 3. The shift is 0 at both ends
        // and at the three blades, where 1.5 times the angle is a multiple of 180 degrees.
        const double wind = std::sin(s * std::numbers::pi) * std::pow(std::sin(1.5 * angle), 2) / 20;
        // Fillets and blades aren't shifted, just points on the floor itself. Where the floor
        // begins at 10, all that lies before it is moved up to there.
        const double place = std::max(up < 1e-6 ? s + wind : s, begin / 60);
        p = TestWheel().GetPoint(getFloor(place) + PlanePoint(up, 0), angle);
      }
    };
    krFindWheelInput input;
    input.toolRadius = 3;
    input.blades = given.MakeBlades(1, 20);
    input.hub = {given.whole};
    // Changes the very meshes that the input already points to. The blades have to go along, or
    // they would no longer stand on the floor.
    for (const auto& mesh : {given.whole, input.blades[0], input.blades[1], input.blades[2]})
      mesh->ChangePoints(bulge);
    const krWheel found = FindWheel(kParams, input, {});
    EXPECT_LT(GetError(*found.hubContour, getFloor, begin / 60, 1), 0.5);
    EXPECT_FALSE(found.fillets.empty());
  }
}

// It is tried along other surfaces, too, on which all of them may lie at one place.
TEST(IsProfileOfFloor, WantsBladesToStandAlongIt) {
  const cadcam::krTCylCoordSpace<double> space(Point(), {0, 0, 1});
  const auto contour = krContour::FromPoints({{50, 0}, {50, 60}});
  const meshtools::krMeshes body = {FilletedHub::MakeBody({{50, 60}, {50, 0}})};
  for (const double width : {0, 40}) {
    const auto blade = meshtools::test::MakeGrid(2, 2, false, [&](uint32_t i, uint32_t j) {
      // The foot is at radius 50 and as long as width, the tip at radius 80 and always 40 long.
      // With width 0 both corners of the foot fall on one place at height 30.
      return Point(i == 0 ? 50 : 80, 0, 30 + (j - 0.5) * (i == 0 ? width : 40));
    });
    const RotConfSpace::krRange feet = FindFeet(space, *contour, {blade});
    // Contour and body are the same in both rounds, so the answer depends on the feet alone:
    // without any length along the contour, the blade doesn't tell that this is the floor.
    EXPECT_EQ(IsProfileOfFloor(space, *contour, body, feet), width > 0);
  }
}

// Those of fans are far higher than their feet are long.
TEST(GetSizeOfFeet, HeedsNoHeight) {
  const cadcam::krTCylCoordSpace<double> space(Point(), {0, 0, 1});
  const meshtools::krMeshes hub = {FilletedHub::MakeBody({{50, 60}, {50, 0}})};
  for (const double gap : {0, 2}) {
    // The blade is 40 high and its foot 13 long. Its lowest points are on the floor or 2 above it.
    const auto blade = meshtools::test::MakeGrid(
        41, 14, false, [&](uint32_t i, uint32_t j) { return Point(50 + gap + i, 0, 20 + j); });
    // Within a tenth of the foot's length. The blade's height would give about 40.
    EXPECT_NEAR(RotConfSpace::GetSizeOfFeet(space, hub, {blade}), 13, 1.3);
  }
}

TEST(FindWheel, ShroudsRunLikeTheHub) {
  // The mesh of the shroud is made from the tips in the opposite direction. The contour must not
  // depend on that.
  const TestWheel wheel, upsideDown = {.hub = [&](double s) { return wheel.tips(1 - s); }};
  for (const bool reversed : {false, true}) {
    krFindWheelInput input = GetInput(wheel);
    input.shroud = {upsideDown.MakeHub()};
    // Otherwise the direction might be chosen from the wheel, and the flag set next would not
    // decide alone.
    input.autoReverse = false;
    input.reversed = reversed;
    const krWheel found = FindWheel(kParams, input, {});
    const auto getStart = [](const krContour& contour) { return contour.GetElements().front().GetPoint(); };
    // The flag stands for the place here: false is 0, the lower end, and true is 1, the upper one.
    // Hub and shroud must both begin there.
    EXPECT_LT((getStart(*found.hubContour) - wheel.hub(reversed)).Length(), 0.2);
    EXPECT_LT((getStart(*found.shroudContour) - wheel.tips(reversed)).Length(), 0.2);
    EXPECT_NE(found.shroudDistance.max, 0);
  }
}

TEST(FindWheel, ShroudsMayBeThick) {
  const TestWheel wheel;
  // Along the tips, back on the outer side, and to the start.
  const auto getOuter = [&](double s) { return wheel.tips(s) + (PlanePoint(100, 60) - wheel.tips(s)) * 0.1; };
  // With 0 the edges are sharp.
  for (const double edge : {0, 1}) {
    SCOPED_TRACE(edge);
    // The profile starts a 59th before the end of the tips, goes round the upper edge and comes
    // back a tenth of the way towards (100, 60).
    std::vector<PlanePoint> profile =
        RoundCorners({wheel.tips(58 / 59.0), wheel.tips(1), getOuter(1), getOuter(58 / 59.0)}, edge);
    for (int i = 57; i > 0; --i) profile.push_back(getOuter(i / 59.0));
    const auto lowerEnd =
        RoundCorners({getOuter(1 / 59.0), getOuter(0), wheel.tips(0), wheel.tips(1 / 59.0)}, edge);
    profile.insert(profile.end(), lowerEnd.begin(), lowerEnd.end());
    // Ends at 58 / 59, where the profile began, so the ring is closed.
    for (int i = 2; i < 59; ++i) profile.push_back(wheel.tips(i / 59.0));
    krFindWheelInput input = GetInput(wheel);
    input.shroud = {FilletedHub::MakeBody(profile)};
    const krWheel found = FindWheel(kParams, input, {});
    // Leaves out both ends, where round edges take the shroud away from the line of the tips.
    EXPECT_LT(GetError(*found.shroudContour, wheel.tips, 0.02, 0.98), 0.1);
  }
}

// Those of pumps turn from the disc to the eye as tightly as other shrouds have round edges.
TEST(FindWheel, ShroudsMayHaveTightBends) {
  constexpr double kBend = 5, kThickness = 4;
  // The corner lies at (40, 22) on the inner side and at (44, 26) on the outer one, so the wall is
  // about 4 thick.
  const std::vector<PlanePoint> inner = RoundCorners({{100, 14}, {40, 22}, {40, 60}}, kBend),
                                outer = RoundCorners({{100, 18}, {44, 26}, {44, 60}}, kBend + kThickness);
  const auto contour = krContour::FromPoints(inner);
  // The tips follow the inner side by its length, bend included, so the blades touch the shroud.
  // The hub is a curve of its own below.
  const TestWheel wheel = {
      .hub =
          [](double s) {
            const double a = s * std::numbers::pi / 2;
            return PlanePoint(100 - 85 * std::sin(a), 55 - 55 * std::cos(a));
          },
      .tips = [&](double s) { return contour->FindT(s * contour->GetLength()).GetPoint(); },
      .bladeEnd = 0.75};
  // Along the inner side, back along the outer one, and to the start again.
  std::vector<PlanePoint> profile = inner;
  profile.insert(profile.end(), outer.rbegin(), outer.rend());
  profile.push_back(inner.front());
  krFindWheelInput input = GetInput(wheel);
  input.shroud = {FilletedHub::MakeBody(profile)};
  const krWheel found = FindWheel(kParams, input, {});
  EXPECT_LT(GetError(*found.shroudContour, wheel.tips, 0, 1), 0.05);
}

// Who picks all faces above the channels has the fillets among them.
TEST(FindWheel, ShroudsMayHaveTheirFillets) {
  constexpr double kHub = 50, kShroud = 80;
  // Made as a hub with blades outside and turned inside out below. The true hub is a plain
  // cylinder and stays as it is.
  const FilletedHub insideOut(4);
  krFindWheelInput input;
  input.hub = {FilletedHub::MakeBody({{kHub, 60}, {kHub, 0}})};
  input.blades = insideOut.MakeBlades(8);
  input.shroud = {insideOut.whole};
  input.toolRadius = 3;
  for (const auto& meshes : {input.blades, input.shroud}) {
    for (const auto& mesh : meshes) {
      mesh->ChangePoints([](auto& points) {
        for (Point& p : points) {
          // A radius r becomes 130 - r, with angle and height unchanged. So the floor at 50
          // becomes the shroud at 80, fillets that reached up to 54 hang down to 76, and the tips
          // at 80 stand on the hub at 50.
          const double radius = std::hypot(p.x, p.y), scale = (kHub + kShroud - radius) / radius;
          p = {p.x * scale, p.y * scale, p.z};
        }
      });
    }
  }
  const krWheel found = FindWheel(kParams, input, {});
  EXPECT_LT(GetError(*found.shroudContour, [](double s) { return PlanePoint(kShroud, 60 * s); }, 0, 1), 0.1);
  EXPECT_GT(found.blades.size(), input.blades.size());  // tools would reach through fillets of the shroud
}

TEST(FindWheel, FindsEdgesBetweenSurfaces) {
  // The blade ends square, with a face along each edge.
  const TestWheel wheel;
  krFindWheelInput input = GetInput(wheel);
  const auto getCorner = [&](double s, double height, double side) {
    // side is a length across the blade, which the division by the radius turns into an angle. The
    // blade itself winds by s radians.
    const PlanePoint p = wheel.GetPlace(s, height);
    return wheel.GetPoint(p, s + side / p.x);
  };
  input.blades = {meshtools::test::MakeGrid(20, 42, true, [&](uint32_t i, uint32_t j) {
    // From 0.1 to 0.9 on one side and back on the other. The grid is closed, so each end gets a
    // flat face 2 wide with an edge on either side of it.
    const double s = 0.1 + 0.8 * (j < 21 ? j : 41 - j) / 20;
    return getCorner(s, i / 19.0, j < 21 ? 1 : -1);
  })};
  const krWheel found = FindWheel(kParams, input, {});
  ASSERT_TRUE(found.bladeEdges);
  for (const double s : {0.1, 0.9}) {
    EXPECT_LT(found.bladeEdges->Calculate(getCorner(s, 0.5, 1)).distance, 0.1);
  }
  // The distance is that from the ends of the blade, so it has to be large on the middle of the
  // flank.
  EXPECT_GT(found.bladeEdges->Calculate(getCorner(0.5, 0.5, 1)).distance, 20);
}

TEST(FindWheel, SortsSurfacesByBlades) {
  // Each blade comes in two pieces; every second one is a splitter, which starts later.
  const TestWheel wheel, splitter = {.bladeStart = 0.02, .bladeEnd = 0.6};
  krFindWheelInput input = GetInput(wheel);
  input.blades.clear();
  // The order in which blades are handed in must not matter: those found are to be sorted by their
  // angle.
  const auto shuffled = {3, 0, 5, 1, 4, 2};
  // First the lower halves of all blades, then the upper ones, so the pieces of a blade are six
  // places apart in the list. Rows 0 to 7 over 14 cover half of the height.
  for (const double half : {0.0, 0.5}) {
    for (const int i : shuffled) {
      const TestWheel& shape = i % 2 ? splitter : wheel;
      const double angle = i * std::numbers::pi / 3;
      input.blades.push_back(meshtools::test::MakeGrid(8, 40, false, [&](uint32_t row, uint32_t column) {
        const double s = shape.bladeStart + (shape.bladeEnd - shape.bladeStart) * column / 39;
        const PlanePoint p = shape.hub(s) + (shape.tips(s) - shape.hub(s)) * (half + row / 14.0);
        return shape.GetPoint(p, angle + s);
      }));
    }
  }
  const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
  ASSERT_EQ(found.separateBlades.size(), 6u);
  for (size_t i = 0; i < 6; ++i) {
    const auto& blade = found.separateBlades[i];
    EXPECT_EQ(blade.size(), 2u);
    // The angle of the middle of a blade's first piece. The remainder of k makes the last blade's
    // neighbour the first one.
    const auto getAngle = [&](size_t k) {
      const Point p = std::as_const(*found.separateBlades[k % 6][0]).GetBoundingBox().GetCenter();
      return std::atan2(p.y, p.x);
    };
    // With its sign, so blades in the opposite order would give about -60 degrees and fail. The
    // margin of 0.3 is for splitters, whose middle lies at another angle than that of long blades.
    const double turn = std::remainder(getAngle(i + 1) - getAngle(i), 2 * std::numbers::pi);
    EXPECT_NEAR(turn, std::numbers::pi / 3, 0.3);
  }
}

// However large the tool is.
TEST(FindWheel, JoinsBladesAndSmallFillets) {
  using Filleted = RotConfSpace::test::Wheel;
  const Filleted wheel = {.fillet = 1};
  krFindWheelInput input;
  input.hub = {Filleted::MakeHub()};
  // Fifteen times the fillet. The flank and the fillet of a blade must still be joined, and
  // neighbours kept apart.
  input.toolRadius = 15;
  for (int i = 0; i < wheel.bladeCount; ++i) {
    for (const auto part : {Filleted::Part::Flank, Filleted::Part::Fillet})
      input.blades.push_back(wheel.MakeBlade(i, part));
  }
  const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
  EXPECT_EQ(found.separateBlades.size(), 5);
}

// As where a blade's root is a face of its own.
TEST(FindWheel, FacesInsideTheHubAreNoBlades) {
  using Whole = RotConfSpace::test::Wheel;
  const Whole wheel;
  krFindWheelInput input;
  input.hub = {Whole::MakeHub()};
  input.toolRadius = 3;
  for (int i = 0; i < wheel.bladeCount; ++i) {
    // Two rings for each blade. With foot -0.1 it goes from -0.1 to -0.05 and so stays inside the
    // hub; with foot -0.05 it goes on from there to the tip at 1.
    for (const double foot : {-0.1, -0.05}) {
      input.blades.push_back(
          meshtools::test::MakeGrid(2, Whole::kPlaces, true, [&](uint32_t row, uint32_t column) {
            return wheel.GetPlace(i, static_cast<int>(column), row == 0 ? foot : foot < -0.05 ? -0.05 : 1);
          }));
    }
  }
  const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
  EXPECT_EQ(found.separateBlades.size(), 5);
}

// Where the feet are surfaces of their own, the next one may be nearer to their upper border than the tool's
// radius.
TEST(FindWheel, PartsBladesWhoseFeetMeet) {
  const TestWheel wheel = {.twist = 0};
  krFindWheelInput input = GetInput(wheel);
  // Four blades in one piece, then thirty whose feet are surfaces of their own.
  for (const auto& [count, hasOwnFeet] : {std::pair(4, false), std::pair(30, true)}) {
    input.blades.clear();
    for (int i = 0; i < count; ++i) {
      const auto add = [&](uint32_t from, uint32_t to) {
        input.blades.push_back(
            meshtools::test::MakeGrid(to - from + 1, 40, false, [&](uint32_t row, uint32_t column) {
              const double s = 0.02 + 0.93 * column / 39;
              // Half the way to the next blade, less 1e-4 radians. Even blades have their foot
              // bent forwards and odd ones backwards, so the feet of blades 0 and 1 end 2e-4
              // apart, while those of 1 and 2 point away from each other.
              const double foot = (i % 2 ? -1 : 1) * (std::numbers::pi / count - 1e-4);
              const PlanePoint p = wheel.GetPlace(s, (from + row) / 19.0);
              // Just the lowest row of all is bent. The row above it stands upright over the
              // blade's angle.
              return wheel.GetPoint(p, 2 * std::numbers::pi * i / count + (from + row == 0 ? foot : 0));
            }));
      };
      if (hasOwnFeet) add(0, 1);
      // Begins with row 1 where the foot was added by itself, else with row 0. Both pieces share
      // the points of row 1.
      add(hasOwnFeet, 19);
    }
    const krWheel found = FindWheel(kParams, input, {.fillets = Fillets::Given});
    EXPECT_EQ(found.separateBlades.size(), count);
  }
}

// Above the hub every second foot reaches through the next one and through its upper border.
TEST(FindWheel, PartsBladesWhoseFeetRunThroughEachOther) {
  const TestWheel wheel = {.twist = 0};
  krFindWheelInput input = GetInput(wheel);
  input.blades.clear();
  constexpr int kCount = 10;
  for (int i = 0; i < kCount; ++i) {
    // Even blades have feet up to 0.4 of the height that reach 1.4 times the way to the next
    // blade, so they go past it. Odd ones end at 0.1 and reach 0.3 of the way.
    const double angle = 2 * std::numbers::pi * i / kCount, footHeight = i % 2 ? 0.1 : 0.4;
    const double reach = (i % 2 ? 0.3 : 1.4) * 2 * std::numbers::pi / kCount;
    const auto add = [&](double from, double to) {
      input.blades.push_back(meshtools::test::MakeGrid(20, 80, true, [&](uint32_t row, uint32_t column) {
        // Goes from 0 to 1 on one side and back on the other, as the ring has 80 columns.
        const double share = std::min(column, 79 - column) / 39.0, s = 0.02 + 0.93 * share;
        const double height = from + (to - from) * row / 19;
        // Widest at the hub in the middle of the blade, and nothing at both ends and from
        // footHeight up.
        const double foot =
            reach * std::sin(std::numbers::pi * share) * std::max(0.0, 1 - height / footHeight);
        const PlanePoint p = wheel.GetPlace(s, height);
        return wheel.GetPoint(p, angle + (column < 40 ? 1 : -1) * (0.5 / p.x + foot));
      }));
    };
    // Foot and blade meet in the same points at footHeight, so each blade has two surfaces, as the
    // last check expects.
    add(0, footHeight);
    add(footHeight, 1);
  }
  const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
  ASSERT_EQ(found.separateBlades.size(), kCount);
  for (const auto& blade : found.separateBlades) EXPECT_EQ(blade.size(), 2u);
}

// Between fillets that reach the tip a bit of the flank may be left.
TEST(FindWheel, CountsNoBitsOfFlanksAsBlades) {
  const TestWheel wheel = {.twist = 0};
  krFindWheelInput input = GetInput(wheel);
  // A patch 1 high, at radii 8 and 9 above those of the floor and at 0.6 radians, about midway
  // between two of the five blades. It touches none of them.
  input.blades.push_back(meshtools::test::MakeGrid(2, 2, false, [&](uint32_t row, uint32_t column) {
    return wheel.GetPoint(wheel.hub(0.5 + 0.01 * column) + PlanePoint(8.0 + row, 0), 0.6);
  }));
  const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
  // The patch is counted in the input but must not become a blade.
  EXPECT_EQ(found.separateBlades.size(), input.blades.size() - 1);
}

// Where fillets are given apart, blades are open at their feet, too.
TEST(FindWheel, PartsBladesWithOpenTips) {
  const TestWheel wheel = {.twist = 0};
  krFindWheelInput input = GetInput(wheel);
  input.toolRadius = 11;  // wider than the way from one tip to the next
  // false has to come first, as the fillets collected in the second round are not cleared.
  for (const bool hasFillets : {false, true}) {
    input.blades.clear();
    for (int i = 0; i < 30; ++i) {
      const auto add = [&](uint32_t from, uint32_t to, meshtools::krMeshes& meshes) {
        meshes.push_back(
            meshtools::test::MakeGrid(to - from + 1, 80, true, [&](uint32_t row, uint32_t column) {
              // Both flanks in one ring, 1 apart and open at foot and tip.
              const double s = 0.02 + 0.93 * std::min(column, 79 - column) / 39;
              const double side = column < 40 ? 0.5 : -0.5;
              const PlanePoint p = wheel.GetPlace(s, (from + row) / 19.0);
              return wheel.GetPoint(p, 2 * std::numbers::pi * i / 30 + side / p.x);
            }));
      };
      // Fillets get rows 0 to 2 and the blade goes on from row 2, so their borders have the same
      // points. Without fillets the blade begins at row 0.
      if (hasFillets) add(0, 2, input.fillets);
      add(hasFillets ? 2 : 0, 19, input.blades);
    }
    const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
    EXPECT_EQ(found.separateBlades.size(), 30u);
  }
}

// Only the sides are given, of blades lower than the tool's radius.
TEST(FindWheel, JoinsTheSidesOfLowBlades) {
  TestWheel wheel = {.twist = 0};
  // Holds a copy of the hub's formula, so it doesn't depend on the wheel it is stored in. The tips
  // lie 5 above the hub along a direction of length 1, less than the tool's radius of 6.
  wheel.tips = [hub = wheel.hub](double s) {
    const double a = s * std::numbers::pi / 2;
    return hub(s) + PlanePoint(std::sin(a), std::cos(a)) * 5;
  };
  krFindWheelInput input = GetInput(wheel);
  input.toolRadius = 6;
  input.blades.clear();
  for (int i = 0; i < 10; ++i) {
    input.blades.push_back(meshtools::test::MakeGrid(10, 40, false, [&](uint32_t row, uint32_t column) {
      const double s = 0.02 + 0.93 * column / 39;
      const PlanePoint p = wheel.GetPlace(s, row / 9.0);
      // i / 2 divides whole numbers, so surfaces 0 and 1 stand at the same blade, one on each side
      // and 2 apart.
      return wheel.GetPoint(p, 2 * std::numbers::pi * (i / 2) / 5 + (i % 2 ? 1 : -1) / p.x);
    }));
  }
  const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
  EXPECT_EQ(found.separateBlades.size(), 5u);
}

TEST(FindWheel, FacesMayReachOutOfTheHubWithOneCorner) {
  const TestWheel wheel = {.twist = 0};
  krFindWheelInput input = GetInput(wheel);
  input.blades.clear();
  for (int i = 0; i < 5; ++i) {
    const auto getPoint = [&](double s, double height) {
      return wheel.GetPoint(wheel.GetPlace(s, height), 2 * std::numbers::pi * i / 5);
    };
    input.blades.push_back(meshtools::test::MakeGrid(10, 40, false, [&](uint32_t row, uint32_t column) {
      return getPoint(0.02 + 0.93 * column / 39, row / 9.0);
    }));
    // A triangle in the plane of the blade, with two corners below the hub and one above. If it
    // were taken for a blade there would be ten.
    input.blades.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(
        std::vector{getPoint(0.4, -0.1), getPoint(0.6, -0.1), getPoint(0.5, 0.1)},
        std::vector{cadcam::krTTriangle<double>(0, 1, 2)}, measures::krUnitsFactory::Metric));
  }
  const krWheel found = FindWheel(kParams, input, {.splitBlades = true});
  EXPECT_EQ(found.separateBlades.size(), 5u);
}

TEST(FindWheel, PartsBladesThatMeetInsideTheHub) {
  const TestWheel wheel = {.twist = 0};
  krFindWheelInput input = GetInput(wheel);
  input.blades.clear();
  for (int i = 0; i < 5; ++i) {
    input.blades.push_back(meshtools::test::MakeGrid(20, 40, false, [&](uint32_t row, uint32_t column) {
      const double s = 0.02 + 0.93 * column / 39;
      // Row 0 lies 0.55 of the height below the floor and the last row at the tip.
      const PlanePoint p = wheel.GetPlace(s, -0.55 + 1.55 * row / 19);
      return wheel.GetPoint(p, 2 * std::numbers::pi * i / 5);
    }));
    // A surface of its own closes most of its root.
    input.blades.push_back(meshtools::test::MakeGrid(2, 40, false, [&](uint32_t row, uint32_t column) {
      // Closes the root from 0.4 to 0.95, while the blade itself begins at 0.02. The rest of the
      // root stays open.
      const double s = 0.4 + 0.55 * column / 39;
      const PlanePoint p = wheel.GetPlace(s, -0.55);
      return wheel.GetPoint(p, 2 * std::numbers::pi * i / 5 + 0.01 * row);
    }));
  }
  const krWheel found = FindWheel(kParams, input, {.fillets = Fillets::Given});
  EXPECT_EQ(found.separateBlades.size(), 5u);
  // The blades already go deep into the hub, so there is nothing to lead on.
  EXPECT_TRUE(found.bladeExtensions.empty());
}

// The flanks round off towards the hub.
meshtools::krMeshPointer MakeBladeWithFillets(const TestWheel& wheel, double angle, double radius) {
  const uint32_t rows = 40, steps = 80;
  return meshtools::test::MakeGrid(rows + 2, 2 * steps, true, [&](uint32_t i, uint32_t j) {
    // The first 80 columns go along one side, the others back along the other. The cosine sets
    // them closer together at both edges, where the blade is round.
    const double round = std::numbers::pi * j / steps, along = (1 - std::cos(round)) / 2;
    const double s = wheel.bladeStart + (wheel.bladeEnd - wheel.bladeStart) * along;
    const PlanePoint way = wheel.tips(s) - wheel.hub(s);
    // Half of the rows are in the fillet.
    const double toTop = radius / way.Length();
    // Rows 0 to 20 cover the fillet evenly and rows 20 to 40 the flank up to the tip. Row 41 would
    // lie beyond it and is held at the height of 1.
    const double height =
        i < 20 ? toTop * i / 20 : std::min(1.0, toTop + (1 - toTop) * (i - 20) / (rows - 20));
    // How much of the fillet is still above this place. With radius 3 the flank is wider by 3 at
    // the hub, by 3 - sqrt(9 - 2.25) = 0.4 halfway up, and by nothing from there on at the top.
    const double inFillet = std::max(0.0, radius - height * way.Length());
    const double wider = radius - std::sqrt(radius * radius - inFillet * inFillet);
    // Half the thickness along most of the blade, which goes down to 0 at both ends. The limit
    // keeps rounding from giving the root of a negative number.
    const double half = std::sqrt(std::max(0.0, 1 - std::pow(2 * along - 1, 8))) * wheel.thickness / 2;
    const PlanePoint p = wheel.hub(s) + way * height;
    const double side = (j < steps ? 1 : -1) * (half + wider);
    // The last row has no width: both sides meet in the middle, which closes the tip.
    return wheel.GetPoint(p, angle + wheel.twist * along + (i > rows ? 0 : side / p.x));
  });
}

TEST(FindWheel, ContinuesBladesWithoutTheirFillets) {
  constexpr double kFillet = 3;
  const TestWheel wheel;
  krFindWheelInput input = GetInput(wheel);
  input.blades.clear();
  meshtools::krMeshes sharp;
  std::map<int, const cadcam::krTMesh<double>*> sharpByKey;
  for (int i = 0; i < 5; ++i) {
    input.blades.push_back(MakeBladeWithFillets(wheel, 2 * std::numbers::pi * i / 5, kFillet));
    // The same blade with a fillet of a thousandth, to compare the extensions with. These meshes
    // must stay alive as long as toSharp, which gets plain pointers to them.
    sharp.push_back(MakeBladeWithFillets(wheel, 2 * std::numbers::pi * i / 5, 1e-3));
    sharpByKey[i] = sharp.back().Get();
  }
  const distTool::krDistToolMeshPoint toSharp(sharpByKey);
  for (const bool contactBasedSlicing : {false, true}) {
    input.contactBasedSlicing = contactBasedSlicing;
    const krWheel found = FindWheel(kParams, input, {.fillets = Fillets::Detected});
    EXPECT_EQ(found.separateBlades.size(), 5u);
    EXPECT_EQ(found.fillets.size(), 5u);
    EXPECT_EQ(found.blades.size(), 5u);
    ASSERT_EQ(found.bladeExtensions.size(), 5u);
    for (const auto& extension : found.bladeExtensions) {
      double low = 1e9, high = -1e9, aside = 0;
      for (const Point& p : extension->GetPoints()) {
        // Height above the hub, negative below it.
        const double height = found.hubContour->GetSignedDistance(*found.space, p);
        low = std::min(low, height);
        high = std::max(high, height);
        // Round the edges of a blade the border of its fillet is ragged.
        const double radius = std::hypot(p.x, p.y);
        // Parts below the floor and near both ends of the blade don't count for the distance, but
        // they do for the lowest and highest points.
        if (height < -0.01 || radius < 25 || radius > 90) continue;
        aside = std::max(aside, toSharp.GetDistance(p));
      }
      EXPECT_LT(high, kFillet);
      // With contactBasedSlicing the blades are led on to the floor, otherwise as far below it as
      // the fillet is high.
      EXPECT_NEAR(low, contactBasedSlicing ? 0 : -kFillet, 0.5);
      // An extension that followed the fillet would be up to 3 aside. One that goes on as the
      // flank does stays within 1.
      EXPECT_LT(aside, kFillet / 3);
    }
  }
}

// How the blades of a wheel are handed in.
struct FootCase {
  using Whole = RotConfSpace::test::Wheel;

  const char* name;
  Whole wheel;
  double missing = 0;       // radius of the fillets that aren't handed in
  bool isInFaces = false;   // flanks and edges apart
  double tolerance = 0;     // of what is led on; 0 where the blades stay as they are
  bool hasFillets = false;  // among the blades, as surfaces of their own
  bool hasTips = false;     // the same
  // What is cut out of the blades, from one radius to another one, and heights above the hub.
  struct Cut {
    double from = 0, to = 0, low = 0, high = 0;
  };
  // A cut that ends at radius 0 is none.
  Cut cut = {};

  meshtools::krMeshes MakeBlades() const {
    // The columns go round the blade: one flank, a round edge, the other flank from here on, and
    // the second edge.
    constexpr int kBack = Whole::kAlong + Whole::kRound;
    std::vector<int> ends = {0, Whole::kPlaces};
    // Borders between the faces, as numbers of columns. Without faces the blade is one ring.
    if (isInFaces) ends = {0, Whole::kAlong, kBack, kBack + Whole::kAlong, Whole::kPlaces};
    // Blades that go on beyond the hub's end have faces of their own there, with a free lower edge.
    int beyond = 0;
    if (wheel.from < 0) {
      // How many columns of a flank lie before place 0, rounded up, so that the column at the
      // border may already be above the hub.
      beyond = static_cast<int>(std::ceil(Whole::kAlong * -wheel.from / (wheel.to - wheel.from)));
      ends.insert(ends.begin() + 1, beyond);
      // On the way back these columns come last on the flank. The position counts from the end of
      // the list and so needs the borders of all faces: from < 0 goes together with isInFaces.
      ends.insert(ends.end() - 2, kBack + Whole::kAlong - beyond);
    }
    Whole filleted = wheel;
    filleted.fillet = missing;
    // The rows of a fillet come first in a column, so skipping them leaves the blade to begin
    // above its fillet.
    const uint32_t foot = missing > 0 ? Whole::kArc + 1 : 0;
    meshtools::krMeshes blades;
    for (int blade = 0; blade < wheel.bladeCount; ++blade) {
      std::vector<std::vector<Point>> columns;
      for (int place = 0; place < Whole::kPlaces; ++place)
        columns.push_back(filleted.MakeColumn(blade, place));
      // Takes rows from to to and columns first to last. A face has its last column, too, so
      // neighbours share a border; a ring is closed instead.
      const auto add = [&](uint32_t from, uint32_t to, int first, int last) {
        blades.push_back(meshtools::test::MakeGrid(
            to - from + 1, last - first + isInFaces, !isInFaces, [&](uint32_t row, uint32_t column) {
              return columns[(first + column) % Whole::kPlaces][from + row];
            }));
        CutOut(*blades.back());
      };
      for (size_t i = 1; i < ends.size(); ++i) {
        // The two parts of the flanks beyond the hub's end, and the round edge between them, begin
        // at row 4, which leaves their lower edge free.
        const bool isBeyond =
            beyond > 0 && (ends[i] == beyond || ends[i - 1] >= kBack + Whole::kAlong - beyond);
        add(isBeyond ? 4 : foot, static_cast<uint32_t>(columns[0].size()) - 1, ends[i - 1], ends[i]);
        // Shares the row at foot with the blade above it.
        if (hasFillets) add(0, foot, ends[i - 1], ends[i]);
      }
      if (hasTips) blades.push_back(MakeTip(columns));
    }
    return blades;
  }

  // Reaches across the blade, from the middle of one edge to that of the other.
  static meshtools::krMeshPointer MakeTip(const std::vector<std::vector<Point>>& columns) {
    // The middle of one round edge. From there one side counts forwards and the other backwards,
    // each half of the way round, so the strip has no width at its first and last step.
    constexpr uint32_t kFirst = Whole::kAlong + Whole::kRound / 2;
    return meshtools::test::MakeGrid(2, Whole::kPlaces / 2 + 1, false, [&](uint32_t side, uint32_t step) {
      return columns[(kFirst + (side == 0 ? step : Whole::kPlaces - step)) % Whole::kPlaces].back();
    });
  }

  void CutOut(cadcam::krTMesh<double>& mesh) const {
    if (cut.to == 0) return;
    const std::vector<Point> points = std::as_const(mesh).GetPoints();
    mesh.ChangeTriangles([&](auto& triangles) {
      std::erase_if(triangles, [&](const auto& triangle) {
        // The first corner decides for the whole triangle, so the borders of the cut follow the
        // mesh.
        const Point& p = points[triangle.vertices[0]];
        const double radius = std::hypot(p.x, p.y), height = Whole::GetWayFromHub(p).first;
        return cut.from < radius && radius < cut.to && cut.low < height && height < cut.high;
      });
    });
  }
};

TEST(FindWheel, LeadsBladesOnToTheHubThatComeWithoutTheirFillets) {
  // The numbers after the wheel are the radius of the missing fillets, whether the blade is in
  // faces, and how far the result may be off. Where the last one is left out, the blades must come
  // back as they are.
  const FootCase cases[] = {
      {"upright", {.twist = 0}, 3, false, 0.02},
      {"low ends, of which less is there than is missing", {.twist = 0.5, .lean = 0.05}, 4, false, 0.5},
      {"leaning the other way, in faces", {.twist = 0.5, .lean = -0.05}, 2, true, 0.2},
      {"upright, in faces", {.twist = 0, .lean = 0.1}, 2, true, 0.1},
      {"small ones, one flank ends almost at the hub", {.twist = 0.5, .lean = 0.35}, 1, true, 0.3},
      {"whole", {.lean = 0.1}, 0},
      {"with fillets of their own", {.lean = 0.1}, 3, false, 0, true},
      {"with fillets of their own, in faces", {.lean = 0.1}, 3, true, 0, true},
      {"as far above the hub as it may be meshed", {}, 0.2},
      {.name = "whole, with tips of their own", .wheel = {.lean = 0.4}, .hasTips = true},
      {"whole, with tips that face the hub round thin edges",
       {.bladeCount = 1, .thickness = 1.27, .twist = -2.6, .from = 2.2, .to = 60, .lean = 0.65}},
      {.name = "faces beyond the hub's end", .wheel = {.from = -6}, .isInFaces = true},
      {.name = "slots", .wheel = {}, .cut = {50, 70, 4, 9}},
  };
  for (const FootCase& c : cases) {
    SCOPED_TRACE(c.name);
    krFindWheelInput input;
    input.blades = c.MakeBlades();
    input.hub = {FootCase::Whole::MakeHub()};
    input.toolRadius = 3;
    const krWheel found = FindWheel(kParams, input, {});
    if (c.tolerance == 0) {
      ASSERT_EQ(found.blades.size(), input.blades.size());
      // The same addresses, not just equal shapes.
      for (size_t i = 0; i < input.blades.size(); ++i)
        EXPECT_EQ(found.blades[i].Get(), input.blades[i].Get());
      continue;
    }
    const distTool::krDistToolMeshPoint toBlades(meshtools::NumberMeshes(found.blades));
    double farthest = 0;
    for (int place = 0; place < FootCase::Whole::kPlaces; ++place) {
      // Places low on the blade as it would be without fillets, where the surface was left out.
      // One blade is enough for the comparison.
      for (const double height : {0.02, 0.1, 0.2, 0.3, 0.5}) {
        const Point point = c.wheel.GetPlace(0, place, height);
        // Leaning blades may have such a place below the floor, where nothing has to be led on.
        if (FootCase::Whole::GetWayFromHub(point).first > 0)
          farthest = std::max(farthest, toBlades.GetDistance(point));
      }
    }
    EXPECT_LT(farthest, c.tolerance);
  }
}

// Copies have the same triangles, but their points may be numbered otherwise, or shared by fewer corners.
TEST(FindWheel, LeadsBladesOnAlikeWhateverTheNumbersOfTheirPoints) {
  const FootCase part{"upright", {.twist = 0}, 3};
  krFindWheelInput input;
  input.blades = part.MakeBlades();
  // The first blade stays as it is made. The others get a point of their own for each corner, so
  // that no two triangles share one.
  for (size_t i = 1; i < input.blades.size(); ++i) {
    const auto& mesh = std::as_const(*input.blades[i]);
    cadcam::krTMesh<double>::Points points;
    cadcam::krTMesh<double>::Triangles triangles = mesh.GetTriangles();
    for (auto& triangle : triangles) {
      for (uint32_t& vertex : triangle.vertices) {
        points.push_back(mesh.GetPoints()[vertex]);
        vertex = static_cast<uint32_t>(points.size()) - 1;
      }
    }
    input.blades[i] = misc::MakeAutoPointer<cadcam::krTMesh<double>>(std::move(points), std::move(triangles),
                                                                     measures::krUnitsFactory::Metric);
  }
  input.hub = {FootCase::Whole::MakeHub()};
  input.toolRadius = 3;
  const krWheel found = FindWheel(kParams, input, {});
  const size_t count = found.blades[0]->GetNumberOfTriangles();
  // First makes sure that something was added at all, or equal numbers would prove nothing.
  EXPECT_GT(count, input.blades[0]->GetNumberOfTriangles());
  for (const auto& blade : found.blades) EXPECT_EQ(blade->GetNumberOfTriangles(), count);
}

TEST(FindWheel, UsesTheAxisOfTheJob) {
  const TestWheel wheel = {.place = [](const Point& p) { return Point(p.x + 5, p.y - 3, p.z); }};
  krImpellerParams params(measures::krUnitsFactory::Metric);
  params.GetMachLayerDefParams().SetUserDefinedRotaryAxisFlg(true);
  // The base point is where the wheel was moved to. The contour is measured from this axis, so it
  // can be compared with the formula as it stands.
  params.GetMachLayerDefParams().SetRotaryAxisBasePoint({5, -3, 0});
  params.GetMachLayerDefParams().SetRotaryAxisDirection({0, 0, 1});
  const krWheel found = FindWheel(params, GetInput(wheel), {});
  EXPECT_LT(GetError(*found.hubContour, wheel.hub, 0, 1), 0.02);
}

// They fit any axis that stands on them.
TEST(FindWheel, FlatHubsShowTheirAxisByTheirBorders) {
  constexpr double kAll = 2 * std::numbers::pi;
  // shift moves the wheel off the origin, angle is how much of the whole turn the hub covers, and
  // notches how deep the rim is cut.
  const auto isFound = [](double shift, double angle, double notches, bool isSolid) {
    const TestWheel wheel = {.hub = [](double s) { return PlanePoint(100 - 80 * s, 0); },
                             .tips = [](double s) { return PlanePoint(100 - 80 * s, 20); },
                             .twist = 0,
                             .place = [&](const Point& p) { return Point(p.x + shift, p.y, p.z); }};
    krFindWheelInput input;
    input.toolRadius = 3;
    input.blades = {wheel.MakeBlade(0.3), wheel.MakeBlade(0.9)};
    // Ten rows are the flat floor alone. The three others add the bore, the bottom and the side of
    // the rim, which are round about the axis.
    const uint32_t rows = isSolid ? 13 : 10;
    input.hub = {meshtools::test::MakeGrid(rows, 91, false, [&](uint32_t i, uint32_t j) {
      const PlanePoint rest[] = {{20, -10}, {100, -10}, {100, 0}};
      PlanePoint p = i < 10 ? wheel.hub(i / 9.0) : rest[i - 10];
      // Moves the rim inwards by up to notches, once in every 15 columns, which makes six cut-outs
      // over the 90 steps. The points inside of radius 99 stay.
      if (p.x > 99) p.x -= notches * std::pow(std::sin(j * std::numbers::pi / 15), 2);
      return wheel.GetPoint(p, angle * j / 90);
    })};
    try {
      const krWheel found = FindWheel(kParams, input, {});
      return true;
    } catch (const misc::krException& e) {
      // Another error would be a fault of its own and fails the test here.
      EXPECT_EQ(e.GetMessage(), L"Could not detect rotary axis from hub surface");
      return false;
    }
  };
  for (const bool isSolid : {false, true}) {
    EXPECT_TRUE(isFound(0, kAll, 0, isSolid));
    EXPECT_TRUE(isFound(0, 1.3, 0, isSolid));   // a part of the wheel
    EXPECT_TRUE(isFound(0, 0.6, 5, isSolid));   // with cut-outs
    EXPECT_TRUE(isFound(0, 0.12, 0, isSolid));  // one channel of many
    EXPECT_TRUE(isFound(0, kAll, 5, isSolid));  // cut-outs between the blades
    // The borders are whole circles still, but about an axis that doesn't go through the origin.
    for (const double shift : {5, 50, 200}) EXPECT_FALSE(isFound(shift, kAll, 0, isSolid)) << shift;
  }
}

TEST(FindWheel, TellsWhatIsMissing) {
  krImpellerParams withAxis = kParams;
  withAxis.GetMachLayerDefParams().SetUserDefinedRotaryAxisFlg(true);
  // Gives both code and message, as some checks below compare one and some the other. Without an
  // error the code is ~0, which none of them expects.
  const auto getCode = [](const krFindWheelInput& input, const krImpellerParams& params = kParams) {
    try {
      FindWheel(params, input, {});
    } catch (const misc::krException& e) {
      return std::pair(e.GetErrorCode(), e.GetMessage());
    }
    return std::pair(~0u, misc::krstring());
  };
  // The height is the product of both steps, so the surface is round about no axis.
  const auto saddle = meshtools::test::MakeGrid(
      10, 10, false, [](uint32_t i, uint32_t j) { return Point(20 + i * 5.0, j * 5.0, i * j * 1.0); });
  krFindWheelInput input = GetInput({});
  input.hub = {};
  EXPECT_EQ(getCode(input).second, L"Could not detect rotary axis from hub surface");
  // A wheel beside the origin, and one that lies askew.
  const auto shift = [](const Point& p) { return Point(p.x + 50, p.y, p.z); };
  const auto lean = [](const Point& p) { return Point(0.8 * p.x + 0.6 * p.z, p.y, 0.8 * p.z - 0.6 * p.x); };
  for (const auto& place :
       {std::function<Point(const Point&)>(shift), std::function<Point(const Point&)>(lean)})
    EXPECT_EQ(getCode(GetInput({.place = place})).second, L"Could not detect rotary axis from hub surface");
  input.hub = {saddle};
  // The axis is given here, so the search for it can't fail first and hide the error of the floor.
  EXPECT_EQ(getCode(input, withAxis).first, 3135);
  // Made anew before each further check, so that what was spoiled for one doesn't cause the error
  // of the next.
  input = GetInput({});
  // The hub stands for the blades, and nothing of it rises above its own floor.
  input.blades = input.hub;
  EXPECT_EQ(getCode(input).second, L"The blades of an impeller job must stand out of its hub");
  input = GetInput({});
  input.shroud = {saddle};
  EXPECT_EQ(getCode(input).first, 3134);
  input.shroud = {
      meshtools::test::MakeGrid(4, 4, false, [](uint32_t, uint32_t) { return Point(70, 0, 40); })};
  EXPECT_EQ(getCode(input).first, 3134);
  input = GetInput({});
  // A single coordinate that is not a number, in one point of one blade, must be noticed.
  input.blades[2]->ChangePoints([](auto& points) { points[7].y = std::nan(""); });
  EXPECT_EQ(getCode(input).first, 3514);
}

TEST(FindWheel, WritesOnlyStlFiles) {
  const ScratchFolder folder;
  krFindWheelInput input = GetInput({});
  input.stockMeshTolerance = 0.01;
  // The order matters: the name that remains in the input is the one with the ending stl, and that
  // file is read below.
  for (const char* name : {"settings", "stock.stl"}) {
    input.stockFileName = folder.Path(name);
    FindWheel(kParams, input, {});
  }
  EXPECT_FALSE(std::filesystem::exists(folder.At("settings")));
  cadcam::krTMesh<double> stock(measures::krUnitsFactory::Metric);
  cadcam::krSTLReader::ReadFile(input.stockFileName, stock);
  // The file holds the stock as a mesh, while this outline is the profile it should have been
  // turned from.
  const auto outline = FindWheel(kParams, input, {}).bladeSilhouette.GetPoints();
  double volume = 0;  // of the cones between circles
  for (size_t i = 1; i < outline.size(); ++i) {
    const PlanePoint &a = outline[i - 1], &b = outline[i];
    // The volume between two circles of radii a.x and b.x. For a cylinder it is pi / 3 * 3 * r * r
    // times the height. Parts where the outline goes up count negative, so what lies inside of it
    // is taken off again.
    volume += std::numbers::pi / 3 * (a.x * a.x + a.x * b.x + b.x * b.x) * (a.y - b.y);
  }
  EXPECT_NEAR(cadcam::test::Measure(stock).volume, volume, 0.002 * volume);
}

}  // namespace
