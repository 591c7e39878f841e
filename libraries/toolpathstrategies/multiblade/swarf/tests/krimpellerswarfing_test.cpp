/*
 * Cuts blades of computed wheels with krImpellerSwarfing and measures the tool positions against
 * the blade, the hub or limits for turns and steps. A Wheel gives the blade's mesh, the points of
 * both rails and the hub's profile, from which a krBullNoseDropper is made. These go with tool and
 * parameters into krImpellerSwarfing, whose CalculateToolpath returns a section of positions.
 * MakeRound and CutRound do this for rails that run round the blade, CutDivided for scaled and
 * rounded wheels. The dropper has to describe the same tip as the tool, and lengths have to be in
 * the units of the parameters. The checks work out distances anew from each tool's point and axis.
 */
#include "toolpathstrategies/multiblade/swarf/krimpellerswarfing.h"

#include <gtest/gtest.h>

#include <ranges>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using RotConfSpace::krContour;
using RotConfSpace::krVirtualContour;
using RotConfSpace::test::Wheel;
using Point = Wheel::Point;

// The last place repeats the first, which closes the rail. Adding kPlaces before the remainder
// allows a negative start: with first = -kRound the rail begins at place kPlaces - kRound.
std::vector<Point> MakeRail(const Wheel& wheel, double height, bool isReversed, int first = 0) {
  std::vector<Point> rail;
  for (int place = 0; place <= Wheel::kPlaces; ++place)
    rail.push_back(wheel.GetPlace(0, (first + place + Wheel::kPlaces) % Wheel::kPlaces, height));
  if (isReversed) std::reverse(rail.begin(), rail.end());
  return rail;
}

// Within each hundredth of the way.
void ExpectEvenTurns(const krImpellerSwarfing::Section& section, double radius) {
  // Ways are measured at a point one radius above the tip, which is the centre of a ball. Both
  // lists keep one entry per position, as the first way is 0.
  std::vector<Point> centers;
  std::vector<double> ways{0};
  for (const auto& position : section) {
    centers.push_back(position.tool.point + position.tool.axis * radius);
    if (centers.size() > 1)
      ways.push_back(ways.back() + cadcam::Distance(*(centers.end() - 2), centers.back()));
  }
  // As ways don't shrink, from needs no way back. On a way of 200 mm it stays within 2 mm behind
  // to, and it can't pass it, since the way from a position to itself is 0.
  for (size_t from = 0, to = 1; to < section.size(); ++to) {
    while (ways[to] - ways[from] > ways.back() / 100) ++from;
    // A greater cosine is a smaller angle: the axes at both ends of such a stretch differ by less
    // than 10 degrees.
    EXPECT_GT(section[from].tool.axis.Dot(section[to].tool.axis), std::cos(10 * mathdef::kDegToRad)) << to;
  }
}

// It counts whether there is a test, not what it answers. A test that blocks nothing still lets
// the tool lean freely, while an empty one keeps it to little lean.
krSwarfLean GetLean(const krBlockedTest& isBlocked) {
  return isBlocked ? krSwarfLean::Freely : krSwarfLean::Little;
}

TEST(ImpellerSwarfing, TheFlankFollowsTheBlade) {
  constexpr double kTolerance = 0.01;
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  // Lengths are in mm, taper is in degrees, and the other angles go to the wheel as they are.
  // Cases that leave out the later values get a ball of radius 3.
  const struct {
    double twist, taper, offset, lift;
    bool isUpperReversed;
    double lean = 0, radius = 3;
    double thickness = 2.4, from = 1.8, to = 85.5;
    int upperStart = 0;
  } cases[] = {{1.1, 0, 0, 0, false},
               {0.5, 4, 0.3, 0, true},
               {-1, 0, 0, 5, false},
               {0.4, 8, 0, 0, false},
               {0.72, 0, 0, 0, false, 0.1, 5.4},
               {-0.18, 0, 0, 0, false, -0.17, 6.4},
               // The blade's top corner cuts deepest.
               {-0.26, 0, 0, 0, false, 0.02, 6, 3.6, 12, 77},
               {0.77, 0, 0, 0, false, 0.08, 4.8, 2.8, 14, 84},
               // The rails begin at either side of the edge.
               {1.1, 0, 0, 0, false, 0, 3, 1, 1.8, 85.5, -Wheel::kRound}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const Wheel wheel{.thickness = c.thickness, .twist = c.twist, .from = c.from, .to = c.to, .lean = c.lean};
    const meshtools::krMeshes blade = {wheel.MakeBlade(0)};
    const auto hub =
        krVirtualContour::CreateReal(krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90)));
    // The lift is put into the hub's contour, not into the tool. With a lift of 5 and a radius of
    // 3, the ball's centre has to stand 8 from the real hub, as is checked below.
    const krBullNoseDropper dropper(space, hub->Offset(c.lift), 2 * c.radius, c.radius, kTolerance);
    const krSwarfTool tool{c.radius, c.radius, c.taper * std::numbers::pi / 180};
    krSwarfParams params;
    params.SetUnits(measures::krUnitsFactory::Metric);
    params.SetStockRemain(c.offset);
    params.SetCutTolerance(kTolerance);
    // The lower rail begins a little below height 0. The upper one may run the other way or begin
    // elsewhere, so rails can't be matched by the index of their points.
    const krImpellerSwarfing swarfing(tool, params, blade, MakeRail(wheel, -0.1, false),
                                      MakeRail(wheel, 1, c.isUpperReversed, c.upperStart), dropper);
    const auto section = swarfing.CalculateToolpath();
    ASSERT_GT(section.size(), 100);
    ExpectEvenTurns(section, c.radius);
    const distTool::krDistToolMeshPoint distance({{0, blade.front().Get()}});
    const auto contour = hub->GetContour(1e-3);
    double worst = 0;
    // Begins with the second position, because each round looks at the move from the one before.
    // The first position would count as one after a gap.
    for (size_t i = 1; i < section.size(); ++i) {
      EXPECT_FALSE(section[i].isAfterGap) << i;
      // Also on the way to the next position.
      for (int step = 1; step <= 8; ++step) {
        // Eight steps end at a share of 1, which is the position itself. There the ball's height
        // has to be right within 1.5 tolerances, on the way within 5.
        const double share = step / 8.0;
        const auto &from = section[i - 1], &to = section[i];
        const Point tip = from.tool.point + (to.tool.point - from.tool.point) * share;
        const Point axis = mathdef::TurnTowards(from.tool.axis, to.tool.axis, share);
        EXPECT_NEAR(contour->GetSignedDistance(space, tip + axis * c.radius), c.radius + c.lift,
                    (share < 1 ? 5 : 1.5) * kTolerance);
        // The gap is the least room between tool and blade, and left is the most that stays on the
        // flank below both reaches.
        double gap = 1e9, left = 0;
        // The limit is at least one radius, so that the height of the ball's centre is looked at
        // even if the reach is negative.
        for (double height = c.radius; height <= std::max(to.reach, 0.0) + c.radius; height += 0.25) {
          // Balls that touch a cone from inside grow with the sine of its angle. With a taper of 4
          // degrees, 10 mm above the ball's centre the tool's radius has grown by about 0.7 mm,
          // which is taken off the room.
          const double room = distance.GetDistance(tip + axis * height) - c.radius - c.offset -
                              (height - c.radius) * std::sin(tool.taperAngle);
          gap = std::min(gap, room);
          // Above the lower of the two reaches, one end of the move doesn't claim to cut, so what
          // stays there isn't counted.
          if (height < std::min(from.reach, to.reach)) left = std::max(left, room);
        }
        EXPECT_GT(gap, -1.05 * kTolerance);
        // Where both ends reach above the ball's centre the tool has to touch the blade too:
        // staying off it would pass the check for cuts, but not this one.
        if (std::min(from.reach, to.reach) > c.radius) {
          ASSERT_LT(gap, 0.05);
          worst = std::max(worst, left);
        }
      }
    }
    // Beside the low ends of the blade there is little flank for large balls.
    if (c.radius <= 3) {
      EXPECT_LT(worst, 0.13);
      // The rest that swarfing measures itself has to agree with what was found here. The pass is
      // a single piece, as there was no gap.
      std::list<cc::krStaticPos> pass;
      for (const auto& position : section) pass.push_back(position.tool);
      EXPECT_LT(swarfing.MakeRest().Measure({.pieces = {pass}}).most, worst + kTolerance);
    }
  }
}

// The flank of a leaning blade is bent upwards, but nearly straight along lines that lean along the blade.
TEST(ImpellerSwarfing, TheToolLeansAlongLeaningBladesWhereNothingIsInItsWay) {
  // With this radius, points less than 3 mm from the hub are left out below, where the ball leaves
  // a fillet however it leans.
  constexpr double kRadius = 2;
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  const Wheel wheel{.twist = 0.5, .lean = 0.25};
  const meshtools::krMeshes blade = {wheel.MakeBlade(0)};
  const auto hub =
      krVirtualContour::CreateReal(krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90)));
  const krBullNoseDropper dropper(space, hub, 2 * kRadius, kRadius, 0.01);
  krSwarfParams params;
  params.SetUnits(measures::krUnitsFactory::Metric);
  params.SetCutTolerance(0.01);
  // What nine tenths of the flank keep at most.
  const auto getRest = [&](const krBlockedTest& isBlocked) {
    const auto section =
        krImpellerSwarfing({kRadius, kRadius, 0}, params, blade, MakeRail(wheel, -0.1, false),
                           MakeRail(wheel, 1, false), dropper, GetLean(isBlocked), isBlocked)
            .CalculateToolpath();
    std::vector<double> rests;
    for (const Point& point : std::as_const(*blade.front()).GetPoints()) {
      if (Wheel::GetWayFromHub(point).first < 1.5 * kRadius) continue;
      double rest = 1e9;
      for (const auto& [tool, reach, way, isAfterGap] : section) {
        // Below its centre the tool is a ball, above it a cylinder. A point 1 mm above the tip is
        // therefore measured from the centre at 2 mm, and one at 5 mm from the axis beside it.
        const double height = std::max(kRadius, (point - tool.point).Dot(tool.axis));
        rest = std::min(rest, cadcam::Distance(tool.point + tool.axis * height, point) - kRadius);
      }
      rests.push_back(rest);
    }
    std::ranges::sort(rests);
    return rests[rests.size() * 9 / 10];
  };
  // Both runs have nothing in their way. They differ in that a test is given here and none below,
  // which GetLean turns into leaning freely or little.
  const double leaning = getRest([](const cc::krStaticPos&) { return false; });
  EXPECT_LT(leaning, 0.8 * getRest({}));
}

// Makes both rails from the ends of the blade's columns, so the lower one follows the foot of a
// fillet if there is one. MakeRail takes a fixed height instead.
krImpellerSwarfing MakeRound(const Wheel& wheel, const krSwarfTool& tool, double tolerance,
                             const krBlockedTest& isBlocked = {}, int first = 0) {
  std::vector<Point> lower, upper;
  for (int place = 0; place <= Wheel::kPlaces; ++place) {
    const std::vector<Point> column = wheel.MakeColumn(0, (first + place + Wheel::kPlaces) % Wheel::kPlaces);
    lower.push_back(column.front());
    upper.push_back(column.back());
  }
  const auto hub =
      krVirtualContour::CreateReal(krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90)));
  krSwarfParams params;
  params.SetUnits(measures::krUnitsFactory::Metric);
  params.SetCutTolerance(tolerance);
  // The dropper gets its diameter and corner from the tool, so that both agree on the shape of the
  // tip. A corner as large as the radius makes a ball, and 0 a flat end.
  return {tool,
          params,
          {wheel.MakeBlade(0)},
          lower,
          upper,
          {{{0, 0, 0}, {0, 0, 1}, {1, 0, 0}}, hub, 2 * tool.radius, tool.centerHeight, tolerance},
          GetLean(isBlocked),
          isBlocked};
}

// Fits tools without taper: what krSwarfTool has beyond radius and corner keeps its defaults.
krImpellerSwarfing::Section CutRound(const Wheel& wheel, double radius, double corner, double tolerance,
                                     const krBlockedTest& isBlocked = {}, int first = 0) {
  return MakeRound(wheel, {radius, corner}, tolerance, isBlocked, first).CalculateToolpath();
}

// Something is in its way beside the leading edge, however little it leans.
TEST(ImpellerSwarfing, TheToolDoesNotLieAcrossTheBladeToEvadeWhatIsInItsWay) {
  const Wheel wheel{.twist = 0.9, .from = 14, .to = 75, .lean = -0.18};
  const Point foot = wheel.GetMiddle(0, wheel.to, 0),
              edge = (wheel.GetMiddle(0, wheel.to, 1) - foot).Normalized();
  const double mostLean = std::cos(30 * mathdef::kDegToRad);
  // Blocks a tool near the foot of the edge if its axis is within 30 degrees of the edge. A tool
  // could get free by lying farther over.
  const auto isBlocked = [&](const cc::krStaticPos& tool) {
    return cadcam::Distance(tool.point, foot) < 10 && tool.axis.Dot(edge) > mostLean;
  };
  const auto section = CutRound(wheel, 3, 3, 0.01, isBlocked);
  ASSERT_GT(section.size(), 100);
  for (const auto& position : section) {
    // The test blocks up to 10 mm from the foot, but the lean is checked up to 7. In between the
    // tool may still be turning.
    if (cadcam::Distance(position.tool.point, foot) > 7) continue;
    // These are the very leans that are blocked. As leaning less doesn't help here, the tool has
    // to stay along the edge and not lie across the blade.
    EXPECT_GT(position.tool.axis.Dot(edge), mostLean);
  }
}

// Little of the blade's side is left above such fillets, and their feet lie far out.
TEST(ImpellerSwarfing, TheToolLeansAsTheBladeDoesAboveLargeFillets) {
  // The fillets are larger than the balls, by a tenth in the first and the last case and by half
  // in the second.
  const struct {
    double radius, fillet, thickness, twist, from;
  } cases[] = {{3, 3.3, 0.7, -0.8, 14}, {3, 4.5, 1.5, -0.8, 30}, {4.4, 4.84, 0.7, 0.5, 30}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const Wheel wheel{
        .thickness = c.thickness, .twist = c.twist, .from = c.from, .to = 85, .fillet = c.fillet};
    // The rails begin half way round an end of the blade, not at the start of a side.
    const auto section = CutRound(wheel, c.radius, c.radius, 0.01, {}, -Wheel::kRound / 2);
    ASSERT_GT(section.size(), 50);
    for (const auto& position : section) {
      // Looks for the place of the blade beside the upper end of the cut, since the feet of such
      // fillets lie too far out to tell where the tool is.
      const Point top = position.tool.point + position.tool.axis * position.reach;
      const auto getDistance = [&](int place) { return cadcam::Distance(wheel.GetPlace(0, place, 1), top); };
      const int nearest = std::ranges::min(std::views::iota(0, Wheel::kPlaces), {}, getDistance);
      // A side of kAlong places is followed by kRound places round an edge. The remainder counts
      // places alike on both sides, so one test leaves out both edges.
      const int along = nearest % (Wheel::kAlong + Wheel::kRound);
      if (along < 5 || along > Wheel::kAlong - 5) continue;  // it turns round the edges
      // The line from foot to top at the nearest place shows how the blade leans there. The tool
      // may be 15 degrees off it.
      const Point ruling = wheel.GetPlace(0, nearest, 1) - wheel.GetPlace(0, nearest, 0);
      EXPECT_GT(position.tool.axis.Dot(ruling.Normalized()), std::cos(15 * mathdef::kDegToRad)) << nearest;
    }
  }
}

// Below a blade that leans over, the tool doesn't get into the corner, and the one above the blade is nearer.
TEST(ImpellerSwarfing, WhatStaysOnThinBladesIsMeasuredOnItsSide) {
  constexpr double kRadius = 4, kTolerance = 0.01;
  const Wheel wheel{.thickness = 1, .twist = -0.8, .from = 14, .to = 75, .lean = -0.2};
  const krImpellerSwarfing swarfing = MakeRound(wheel, {kRadius, kRadius}, kTolerance);
  // Measure takes the tools alone. Reach and way of the positions are left behind.
  std::list<cc::krStaticPos> pass;
  for (const auto& position : swarfing.CalculateToolpath()) pass.push_back(position.tool);
  // From the other side the whole thickness would count.
  EXPECT_LT(swarfing.MakeRest().Measure({.pieces = {pass}}).most, 0.75 * wheel.thickness);
}

TEST(ImpellerSwarfing, ToolsLeanAlongTheirWayBeyondTheBladesLines) {
  // These aren't unit vectors: ahead and back are 45 degrees from up, along the way and against
  // it, while aside leans across the way.
  const Point up(0, 0, 1), way(0.1, 0, 0), ahead(1, 0, 1), back(-1, 0, 1), aside(0, 1, 1);
  constexpr double kHalf = std::numbers::pi / 4;
  const struct {
    Point axis, line, way;
    // Lean counts from where the axis is beyond both upright and the blade's line. Upright beside
    // a line that leans ahead gives 0, while leaning back there gives 45 degrees, not the 90
    // between the two. The length of the way makes no difference, and a way or a line of no length
    // gives 0, as does a line along the way.
    double lean;
  } cases[] = {{ahead, up, way, kHalf},
               {back, up, way, kHalf},
               {aside, up, way, 0},
               {ahead, ahead, way, 0},
               {up, ahead, way, 0},
               {back, ahead, way, kHalf},
               {ahead, back, way * 1e3, kHalf},
               {ahead, up, Point(), 0},
               {ahead, Point(), way, 0},
               {ahead, way, way, 0}};
  for (const auto& c : cases) EXPECT_NEAR(MeasureLean(c.axis, c.line, c.way), c.lean, 1e-9) << &c - cases;
}

// Where something tore a pass, a strip of the blade as high as itself stays. Edges are no sides.
TEST(ImpellerSwarfing, NarrowStripsOfTheSidesCountAsRest) {
  constexpr double kRadius = 2, kTolerance = 0.01;
  // The blade is twice as thick as the tool's radius, so its round ends are clearly apart from its
  // sides.
  const Wheel wheel{.thickness = 4, .twist = 0.5};
  const krImpellerSwarfing swarfing = MakeRound(wheel, {kRadius, kRadius}, kTolerance);
  const auto section = swarfing.CalculateToolpath();
  // Tears the pass at one place and measures what this leaves. Positions are dropped where the
  // ball's centre comes within 3.5 mm of a point beside the foot.
  const auto getRest = [&](int place) {
    const Point foot = wheel.GetPlace(0, place, 0, kRadius);
    // Starts with one empty piece, because positions are added to the last piece and there has to
    // be one.
    krSwarfPass pass{.pieces = {{}}};
    for (const auto& position : section) {
      if (cadcam::Distance(position.tool.point + position.tool.axis * kRadius, foot) > 3.5)
        pass.pieces.back().push_back(position.tool);
      else if (!pass.pieces.back().empty())
        pass.pieces.emplace_back();
    }
    return swarfing.MakeRest().Measure(pass).most;
  };
  EXPECT_GT(getRest(Wheel::kAlong / 2), 0.3);
  EXPECT_GT(getRest(Wheel::kAlong - 4), 0.3);  // where the side ends
  // The same tear in the middle of the round edge has to count for less than at the sides, so a
  // limit from above is right here.
  EXPECT_LT(getRest(Wheel::kAlong + Wheel::kRound / 2), 0.2);
}

TEST(ImpellerSwarfing, TheToolGoesRoundInOnePass) {
  constexpr double kTolerance = 0.01;
  // The bulge is the widest gap allowed between tool and flank. It is 1.3 mm unless a case sets
  // more, as the two with bulging blades do.
  const struct {
    const char* name;
    Wheel wheel;
    double radius;
    bool isFlat = false;
    double bulge = 1.3;
  } cases[] = {
      {"standing on a fillet larger than the ball", {.twist = 0.5, .from = 15, .fillet = 4}, 2},
      {"flat, on a fillet",
       {.thickness = 3.5, .twist = -1.08, .from = 14, .to = 65, .fillet = 0.6, .lean = -0.01},
       3.2,
       true},
      {"small enough to fit into the blade",
       {.thickness = 4.2, .twist = -0.46, .from = 11, .to = 78, .lean = -0.09},
       1.1},
      {"small beside a blade that bulges",
       {.thickness = 3.46, .twist = -0.01, .from = 11, .to = 67, .lean = -0.26},
       1.05,
       false,
       4},
      {"flat beside a blade that bulges",
       {.thickness = 4.83, .twist = -0.12, .from = 7, .to = 78, .lean = -0.19},
       1.22,
       true,
       4},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto section = CutRound(c.wheel, c.radius, c.isFlat ? 0 : c.radius, kTolerance);
    ASSERT_GT(section.size(), 100);
    ExpectEvenTurns(section, c.radius);
    // The rails end where they begin, so the tool should come back to its first lean, within one
    // degree. This isn't asked where the fillet is larger than the ball.
    if (c.wheel.fillet < c.radius) {
      EXPECT_GT(section.front().tool.axis.Dot(section.back().tool.axis), std::cos(mathdef::kDegToRad));
    }
    const meshtools::krMeshes blade = {c.wheel.MakeBlade(0)};
    const distTool::krDistToolMeshPoint distance({{0, blade.front().Get()}});
    for (const auto& position : section) {
      // Compares addresses to find the first position. It alone comes after a gap, which makes the
      // whole section a single pass.
      EXPECT_EQ(position.isAfterGap, &position == &section.front());
      for (double height = c.radius; height < position.reach; height += 0.25) {
        // The flank may be up to a tolerance inside the tool. Heights start at one radius, so what
        // lies beside the tip isn't judged here.
        const double gap = distance.GetDistance(position.tool.point + position.tool.axis * height) - c.radius;
        EXPECT_GT(gap, -kTolerance);
        EXPECT_LT(gap, c.bulge);
      }
    }
  }
}

// Where the tool leans along the blade, its tip moves far with each degree and with all that lifts it.
TEST(ImpellerSwarfing, TheTipDoesNotRunBackAndForth) {
  // Corner is the radius of the tip's rounding: the second case has a flat tip, the others have
  // balls.
  const struct {
    const char* name;
    Wheel wheel;
    double radius, corner;
    bool leansFreely = false;
  } cases[] = {
      {"beside the edge of a thin blade",
       {.thickness = 1, .twist = 0.74, .from = 7, .to = 81, .fillet = 2.4, .lean = -0.16},
       4.5,
       4.5},
      {"where a fillet lets a flat tip down far or not at all",
       {.thickness = 3.4, .twist = 0.33, .from = 16, .to = 71, .fillet = 4.7, .lean = -0.18},
       3.7,
       0},
      {"swinging over at the edge",
       {.thickness = 2.1, .twist = 0, .from = 2, .to = 69, .lean = 0.23},
       1.7,
       1.7,
       true},
      {"above a large fillet",
       {.thickness = 1.8, .twist = 0.44, .from = 15, .to = 67, .fillet = 3.7, .lean = -0.25},
       3,
       3,
       true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // Neither choice blocks anything. The first makes a test that answers no, for tools that lean
    // freely, and the second an empty one.
    const auto section =
        CutRound(c.wheel, c.radius, c.corner, 0.01,
                 c.leansFreely ? [](const cc::krStaticPos&) { return false; } : krBlockedTest());
    ASSERT_GT(section.size(), 100);
    // Two moves need three positions, so the first pair of moves ends at index 2.
    for (size_t i = 2; i < section.size(); ++i) {
      EXPECT_FALSE(section[i].isAfterGap) << section[i].way;
      const Point before = section[i - 1].tool.point - section[i - 2].tool.point;
      const Point after = section[i].tool.point - section[i - 1].tool.point;
      // The move before is a direction and the one after keeps its length, so the product is in
      // mm: the tip may go back by less than 0.1 mm along the way it came.
      EXPECT_GT(before.Normalized().Dot(after), -0.1) << section[i].way;
    }
  }
}

// A flat tip stands on the hub or in the fillet, where a ball in the tool would stop long before.
TEST(ImpellerSwarfing, EndMillsStandAsLowAsTheirShapeAllows) {
  constexpr double kTolerance = 0.01;
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  // Corner is the rounding of the tip, 0 for a flat one. The stock is what has to stay on the
  // blade, and a rising of 0 allows no position that stands higher than it must.
  const struct {
    double corner, fillet, stock, radius = 3.2, lean = 0;
    double rising = 0;  // share of the places at which the tool steps over the edge of a fillet
  } cases[] = {
      {0, 0, 0},
      {0, 3.5, 0},
      {1, 3.5, 0},
      {0, 2, 0.4, 3.2, 0, 0.015},
      {0, 1.2, 0, 1.14, 0.33, 0.21},
      {0, 1.2, 0, 1.14, -0.1, 0.085},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const Wheel wheel{
        .thickness = 2.5, .twist = -0.5, .from = 14, .to = 65, .fillet = c.fillet, .lean = c.lean};
    // The surface gathers the points of whole columns, fillets included, since it is often the
    // fillet that holds a flat tip.
    std::vector<Point> lower, upper, surface;
    for (int place = 0; place <= Wheel::kPlaces; ++place) {
      const std::vector<Point> column = wheel.MakeColumn(0, place % Wheel::kPlaces);
      lower.push_back(column.front());
      upper.push_back(column.back());
      surface.insert(surface.end(), column.begin(), column.end());
    }
    const auto hub =
        krVirtualContour::CreateReal(krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90)));
    // The dropper works to half of the tolerance that the toolpath gets.
    const krBullNoseDropper dropper(space, hub, 2 * c.radius, c.corner, kTolerance / 2);
    krSwarfParams params;
    params.SetUnits(measures::krUnitsFactory::Metric);
    params.SetCutTolerance(kTolerance);
    params.SetStockRemain(c.stock);
    const auto section =
        krImpellerSwarfing({c.radius, c.corner}, params, {wheel.MakeBlade(0)}, lower, upper, dropper)
            .CalculateToolpath();
    ASSERT_GT(section.size(), 100);
    // The distance of a point from the solid tool, negative inside.
    const auto getDistance = [&](const Point& point, const cc::krStaticPos& tool) {
      const Point from = point - tool.point;
      const double height = from.Dot(tool.axis), radius = (from - tool.axis * height).Length();
      // Out counts from the edge of the flat part, down from the height of the corner's centre.
      // For radius 3.2 and corner 1, a point 3.2 beside the axis at height 1 has out = 1 and down
      // = 0, so its distance is 0. At height 0 both are 1, and it is 0.41 away from the rounding.
      const double out = radius - (c.radius - c.corner), down = c.corner - height;
      return (out > 0 && down > 0 ? std::hypot(out, down) : std::max(out, down)) - c.corner;
    };
    const auto contour = hub->GetContour(1e-3);
    // Follows the circle on which the centres of the corner lie and takes the least room above the
    // hub. For a flat tip this is the rim itself. The angle steps by 0.02, which makes 315 points.
    const auto getHubRoom = [&](const Point& tip, const Point& axis) {
      const Point side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
      double room = 1e308;
      for (double angle = 0; angle < 2 * std::numbers::pi; angle += 0.02) {
        const Point rim = tip + axis * c.corner +
                          (side * std::cos(angle) + other * std::sin(angle)) * (c.radius - c.corner);
        room = std::min(room, contour->GetSignedDistance(space, rim) - c.corner);
      }
      return room;
    };
    size_t risingCount = 0;
    for (const auto& position : section) {
      double room = 1e308, lowRoom = 1e308;
      // So much lower the tool would cut into what holds it.
      cc::krStaticPos low = position.tool;
      // Lowers a copy of the tool along its axis by a sixth of its radius: about 0.53 mm for 3.2
      // and 0.19 mm for 1.14.
      low.point -= low.axis * (c.radius / 6);
      for (const Point& point : surface) {
        room = std::min(room, getDistance(point, position.tool));
        lowRoom = std::min(lowRoom, getDistance(point, low));
      }
      // Adding the sixth again gives back the real tip. So the hub is measured from where the tool
      // stands, while the blade is tested against the lowered copy too.
      const double hubRoom = getHubRoom(low.point + low.axis * (c.radius / 6), low.axis);
      EXPECT_GT(room, c.stock - kTolerance);
      EXPECT_GT(hubRoom, -kTolerance);
      // Such a position is held by nothing: the hub is more than 0.02 mm away, and even the
      // lowered tool would leave the stock on the blade.
      if (hubRoom > 2 * kTolerance && lowRoom > c.stock) ++risingCount;
    }
    // With a share of 0.015, a section of 1000 positions may have 15 of them.
    EXPECT_LE(risingCount, c.rising * section.size());
    // Nor does it cut into the hub on its way.
    for (size_t i = 1; i < section.size(); ++i) {
      // A position after a gap isn't reached by a cut from the one before, so there is no move to
      // look at.
      if (section[i].isAfterGap) continue;
      const cc::krStaticPos &from = section[i - 1].tool, &to = section[i].tool;
      // Looks half way, with half of the turn done. There the tip may go slightly deeper than at
      // the positions themselves.
      EXPECT_GT(getHubRoom((from.point + to.point) / 2, mathdef::TurnTowards(from.axis, to.axis, 0.5)),
                -1.2 * kTolerance);
    }
  }
}

// While the tip slides down beside the blade, so does the shank.
TEST(ImpellerSwarfing, ThickShanksStayOffTheBladeAboveLowTips) {
  constexpr double kTolerance = 0.01, kCorner = 1;
  const Wheel wheel{.thickness = 4, .twist = -0.5, .from = 14, .to = 65, .fillet = 4.5, .lean = 0.1};
  // The shank is 0.3 mm thicker than the cutting part and begins 14 mm above the tip. So it can
  // touch the blade where the flutes below just fit.
  const krSwarfTool tool{.radius = 4, .centerHeight = kCorner, .fluteLength = 14, .shankRadius = 4.3};
  const auto section = MakeRound(wheel, tool, kTolerance).CalculateToolpath();
  ASSERT_GT(section.size(), 100);
  const meshtools::krMeshPointer blade = wheel.MakeBlade(0);
  for (const auto& position : section) {
    for (const Point& point : std::as_const(*blade).GetPoints()) {
      const Point way = point - position.tool.point;
      const double height = way.Dot(position.tool.axis);
      // Points below the shank are left to the flutes. What remains has to be at least 4.285 mm
      // from the axis, the shank's radius less 1.5 tolerances.
      if (height < tool.fluteLength) continue;
      ASSERT_GT((way - position.tool.axis * height).Length(), tool.shankRadius - 1.5 * kTolerance);
    }
  }
}

TEST(ImpellerSwarfing, NothingIsCutWhereTheHubIsFarBelow) {
  constexpr double kRadius = 3;
  const Wheel wheel;
  // A contour so far away gives the tool nothing near the blade to stand on.
  const auto hub = krVirtualContour::CreateReal(krContour::FromPoints({{1e8, 0}, {1e8, 50}}));
  const krBullNoseDropper dropper({{0, 0, 0}, {0, 0, 1}, {1, 0, 0}}, hub, 2 * kRadius, kRadius, 0.01);
  krSwarfParams params;
  params.SetUnits(measures::krUnitsFactory::Metric);
  params.SetCutTolerance(0.01);
  const krImpellerSwarfing swarfing({kRadius, kRadius}, params, {wheel.MakeBlade(0)},
                                    MakeRail(wheel, -0.1, false), MakeRail(wheel, 1, false), dropper);
  // Having nothing to cut is an ordinary result: the section is empty, and callers have to expect
  // that.
  EXPECT_TRUE(swarfing.CalculateToolpath().empty());
}

// Hosts work in millimetres or in inch, and store surfaces with the digits of a float.
// Of a wheel whose lengths are divided, as single precision keeps them.
krImpellerSwarfing::Section CutDivided(const Wheel& wheel, double radius, double divisor,
                                       measures::krUnitsFactory::Units units, bool isFlat = false,
                                       double tolerance = 0.01) {
  // The tolerance is passed in mm and becomes about 0.0004 inch. The divisor doesn't change it, so
  // callers who want it to shrink with the wheel divide it themselves.
  if (units == measures::krUnitsFactory::Inch) tolerance /= 25.4;
  // Going through float leaves some seven digits: a coordinate near 85 mm moves by up to about
  // 0.000004 mm.
  const auto divide = [&](const Point& p) -> Point {
    return {static_cast<float>(p.x / divisor), static_cast<float>(p.y / divisor),
            static_cast<float>(p.z / divisor)};
  };
  cadcam::krTriangleCollector<double> triangles(1e-9);
  std::vector<Point> lower, upper, before;
  for (int place = 0; place <= Wheel::kPlaces; ++place) {
    std::vector<Point> column = wheel.MakeColumn(0, place % Wheel::kPlaces);
    for (Point& point : column) point = divide(point);
    lower.push_back(column.front());
    upper.push_back(column.back());
    // Joins neighbouring columns with two triangles for each step up. In the first round before is
    // empty and nothing is added. The last round repeats the first column and closes the blade,
    // with exactly the same rounded points.
    for (size_t i = 1; i < before.size(); ++i) {
      triangles.AddTriangle(before[i - 1], column[i - 1], column[i]);
      triangles.AddTriangle(before[i - 1], column[i], before[i]);
    }
    before = column;
  }
  const auto blade = misc::MakeAutoPointer<cadcam::krTMesh<double>>(units);
  blade->Assign(triangles);
  // The hub is divided but not rounded, unlike the blade and its rails.
  std::vector<Wheel::PlanePoint> profile = wheel.MakeProfile(Wheel::GetHub, 0, 90);
  for (auto& point : profile) point = point / divisor;
  // Callers pass the radius for the undivided wheel. It has to be divided before corner and
  // dropper are made from it.
  radius /= divisor;
  const double corner = isFlat ? 0 : radius;
  const krBullNoseDropper dropper({{0, 0, 0}, {0, 0, 1}, {1, 0, 0}},
                                  krVirtualContour::CreateReal(krContour::FromPoints(profile)), 2 * radius,
                                  corner, tolerance / 2);
  krSwarfParams params;
  params.SetUnits(units);
  params.SetCutTolerance(tolerance);
  return krImpellerSwarfing({radius, corner}, params, {blade}, lower, upper, dropper).CalculateToolpath();
}

TEST(ImpellerSwarfing, RoundingMovesNothing) {
  constexpr double kTolerance = 0.01, kInch = 25.4;
  const struct {
    Wheel wheel;
    double radius;
  } cases[] = {
      {{.thickness = 1.5, .twist = -0.74, .from = 6, .to = 68, .fillet = 4.5, .lean = 0.09}, 2.4},
      {{.thickness = 3.3, .twist = -0.79, .from = 6, .to = 76, .fillet = 3.1, .lean = -0.1}, 4.2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    // The divisor of 1 leaves the size as it is, but the points are still rounded to floats. So
    // both runs start from rounded wheels, rounded differently.
    const auto metric = CutDivided(c.wheel, c.radius, 1, measures::krUnitsFactory::Metric);
    const auto inch = CutDivided(c.wheel, c.radius, kInch, measures::krUnitsFactory::Inch);
    ASSERT_GT(metric.size(), 100);
    for (const auto& position : metric) {
      double away = 1e308;
      // The two sections needn't have their positions at the same places. So each metric tip is
      // measured from the inch path's straight moves, brought back to mm. Without any moves the
      // distance stays huge and the check fails.
      for (size_t i = 1; i < inch.size(); ++i) {
        const Point from = inch[i - 1].tool.point * kInch, way = inch[i].tool.point * kInch - from;
        // The share is kept between 0 and 1 so that the nearest point is on the move and not
        // beyond its ends. The small number avoids dividing by 0 where two tips coincide.
        const double share = std::clamp(
            (position.tool.point - from).Dot(way) / std::max(way.SquaredLength(), 1e-12), 0.0, 1.0);
        away = std::min(away, cadcam::Distance(position.tool.point, from + way * share));
      }
      EXPECT_LT(away, kTolerance / 2);
    }
  }
}

// In degrees within a millimetre, which a place so high above the tip moves.
double GetFastestTurn(const krImpellerSwarfing::Section& section, double height) {
  const auto getCenter = [&](size_t i) { return section[i].tool.point + section[i].tool.axis * height; };
  double worst = 0;
  for (size_t from = 0; from < section.size(); ++from) {
    double way = 0;
    for (size_t to = from + 1; to < section.size(); ++to) {
      way += cadcam::Distance(getCenter(to - 1), getCenter(to));
      // The way grows with each step, so nothing farther on can be within the millimetre again.
      if (way > 1) break;
      // Rounding can make the product of two equal axes slightly more than 1, for which acos gives
      // no number.
      worst = std::max(worst, std::acos(std::min(1.0, section[from].tool.axis.Dot(section[to].tool.axis))));
    }
  }
  return worst / mathdef::kDegToRad;
}

// Round the low ends of small blades, whose sides are little more than fillets, too.
TEST(ImpellerSwarfing, TheToolTurnsNoFasterThanMachinesFollow) {
  constexpr double kMost = 8;
  // Radius and wheel are given undivided. The first case is cut as a blade 2.1 times smaller, with
  // a ball of about 2.38 mm.
  const struct {
    Wheel wheel;
    double radius, divisor;
    bool isFlat = false;
  } cases[] = {
      {{.thickness = 2, .twist = -0.76, .from = 3, .to = 75, .fillet = 6, .lean = 0.15}, 5, 2.1},
      {{.thickness = 2.6, .twist = -1.16, .from = 3, .to = 75, .fillet = 6.4}, 8.7, 2.3},
      {{.thickness = 1.6, .twist = 0.69, .from = 3, .to = 75, .fillet = 6.3}, 5.3, 3.1},
      {{.thickness = 0.8, .twist = 1.03, .from = 3, .to = 80, .fillet = 6.5}, 8, 1, true},
      // A fillet suddenly holds the tool higher.
      {{.thickness = 0.95, .twist = -0.6, .from = 12.1, .to = 68, .fillet = 3.3, .lean = 0.29},
       4.17,
       1,
       true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto section = CutDivided(c.wheel, c.radius, c.divisor, measures::krUnitsFactory::Metric, c.isFlat);
    ASSERT_GT(section.size(), 50);
    // The section has the divided size, so the radius has to be divided as well to find the ball's
    // centre. A flat tool is measured at its tip.
    EXPECT_LT(GetFastestTurn(section, c.isFlat ? 0 : c.radius / c.divisor), kMost);
  }
}

// Beside the round end of a blade a fillet suddenly holds the ball higher.
TEST(ImpellerSwarfing, TheToolTurnsWhileItStepsUp) {
  constexpr double kRadius = 3.24;
  const Wheel wheel{.thickness = 2.07, .twist = 0.65, .from = 2.5, .to = 53, .fillet = 3.14, .lean = -0.24};
  // The rails begin ten places before the start of a side, that is on the round end. The test
  // blocks nothing and lets the tool lean freely.
  const auto section =
      CutRound(wheel, kRadius, kRadius, 0.01, [](const cc::krStaticPos&) { return false; }, -10);
  ASSERT_GT(section.size(), 100);
  EXPECT_LT(GetFastestTurn(section, kRadius), 6);
}

// Round a small blade there is as much to turn as round a large one.
TEST(ImpellerSwarfing, SmallBladesAreCutAsCloselyAsLargeOnes) {
  const Wheel wheel{.thickness = 1.4, .twist = 1.06, .from = 6.6, .to = 85.7, .fillet = 3, .lean = 0.17};
  constexpr double kRadius = 4.5;
  // The tolerance is divided along with the wheel, so both runs are the same task at another size
  // and have to keep the same limit.
  for (const double divisor : {1, 10}) {
    SCOPED_TRACE(divisor);
    const auto section =
        CutDivided(wheel, kRadius, divisor, measures::krUnitsFactory::Metric, false, 0.01 / divisor);
    double left = 0;
    int count = 0;
    // Ten places at either end of the side are left out, where the tool turns round the edges.
    for (int place = 10; place < Wheel::kAlong - 10; ++place, ++count) {
      const Point side = wheel.GetPlace(0, place, 0.9);
      double nearest = 1e308;
      for (const auto& position : section) {
        // The tip is brought back to full size, so that what is left can be compared with the
        // undivided wheel and radius.
        const Point way = side - position.tool.point * divisor;
        // The axis has length 1, so the length of the cross product is the distance from the axis.
        // Less the radius, it is what the nearest tool leaves at nine tenths of the height.
        nearest = std::min(nearest, way.Cross(position.tool.axis).Length() - kRadius);
      }
      left += nearest;
    }
    // The mean over the side has to be small. Single places may keep more.
    EXPECT_LT(left / count, 0.2);
  }
}

TEST(ImpellerSwarfing, TheToolRunsOnBeyondTheEnds) {
  constexpr double kRadius = 3, kTolerance = 0.01;
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  const Wheel wheel{.twist = 0.5};
  const meshtools::krMeshes blade = {wheel.MakeBlade(0)};
  const auto hub =
      krVirtualContour::CreateReal(krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90)));
  const krBullNoseDropper dropper(space, hub, 2 * kRadius, kRadius, kTolerance);
  // Cuts the closed rail down to one side, kAlong steps with a point at both ends. An open rail
  // has the ends at which the tool can run on.
  const auto makeRail = [&](double height) {
    std::vector<Point> rail = MakeRail(wheel, height, false);
    rail.resize(Wheel::kAlong + 1);  // one side, from end to end
    return rail;
  };
  const auto calculate = [&](double start, double end, double angle) {
    const krSwarfTool tool{kRadius, kRadius};
    krSwarfParams params;
    params.SetUnits(measures::krUnitsFactory::Metric);
    params.SetCutTolerance(kTolerance);
    params.SetExtendPolylineLengthAtFront(start);
    params.SetExtendPolylineLengthAtEnd(end);
    params.SetExtendAngle(angle);
    return krImpellerSwarfing(tool, params, blade, makeRail(-0.1), makeRail(1), dropper).CalculateToolpath();
  };
  // The plain path is there to measure the lengths from. The turned one has the same 2 mm at its
  // front as the extended one, so the two differ there by the angle alone.
  const auto plain = calculate(0, 0, 0), extended = calculate(2, 4, 0), turned = calculate(2, 0, 0.5);
  const auto getLength = [](const auto& a, const auto& b) {
    return cadcam::Distance(a.tool.point, b.tool.point);
  };
  // The hub bends below the tool.
  EXPECT_NEAR(getLength(extended.front(), plain.front()), 2, 0.2);
  EXPECT_NEAR(getLength(extended.back(), plain.back()), 4, 0.4);
  // Turning a piece of 2 mm by 0.5 rad moves its end along a chord of 2 * 2 * sin(0.25), about
  // 0.99 mm.
  EXPECT_NEAR(getLength(turned.front(), extended.front()), 4 * std::sin(0.25), 0.2);
  const distTool::krDistToolMeshPoint distance({{0, blade.front().Get()}});
  const auto getGap = [&](const auto& position) {
    return distance.GetDistance(position.tool.point + position.tool.axis * kRadius) - kRadius;
  };
  // The distance alone would also fit a turn into the blade. The gap shows that the tool turns
  // away from it: by up to 2 * sin(0.5), about 0.96 mm, of which 0.5 are asked for.
  EXPECT_GT(getGap(turned.front()), getGap(extended.front()) + 0.5);
  const auto contour = hub->GetContour(1e-3);
  // Beyond the ends, too, the tool has to stay out of the blade and keep its ball on the hub.
  for (const auto& position : extended) {
    EXPECT_GT(getGap(position), -2 * kTolerance);
    EXPECT_NEAR(contour->GetSignedDistance(space, position.tool.point + position.tool.axis * kRadius),
                kRadius, 1.5 * kTolerance);
  }
}

}  // namespace
