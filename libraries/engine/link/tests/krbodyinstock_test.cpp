/*
 * Runs cuts through a bar with a mill whose flutes are short, and asks krBodyInStock whether shank
 * or holder meet what is left standing. Two remedies are tried: CutWayForShank adds detours to the
 * cuts, and LeaveOutHits takes out the parts that hit. Afterwards Occurs is asked again, and in
 * the basic cases a separate measurement over a grid of points has to agree with it. MakeCheck
 * sets the blank that the job's stock is built from, so it has to run before the job's Occurs or
 * CutWayForShank.
 */
#include "engine/link/krbodyinstock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>

#include "engine/link/collectplaces.h"
#include "engine/link/tests/barjob.h"

namespace {

using namespace barjob;

// From here up to kShank the tool is there but doesn't cut: an upright cut deeper than 12 brings
// the shank into stock, unless earlier cuts took what stands there.
constexpr double kFlutes = 12;

struct ShankJob : BarJob {
  explicit ShankJob(const std::vector<Cut>& ways, double degrees = 0) : BarJob(ways, kFlutes, degrees) {}

  // Replaces the job's blank as well, since check and stock have to speak of the same bar. What
  // the predicate says was cut before is missing from the bar from the start.
  krBodyInStock MakeCheck(const krBlankMap::WasCutBefore& wasCutBefore = {},
                          const krBodyInStock::Options& options = {}) {
    blank = krBlankMap(GetBar(), wasCutBefore);
    return {blank, outline, options};
  }
  // Built anew for each question from the contours as they are now, so that detours added by an
  // earlier call count.
  krShrinkingStock MakeStock() const { return {blank, outline, GetContours(cuts)}; }
  bool Occurs(const krBodyInStock& check, krBodyInStock::Ways ways = krBodyInStock::Ways::All) {
    krShrinkingStock stock = MakeStock();
    return check.Occurs(cuts, stock, progress, ways);
  }
  krBodyInStock::Ways CutWayForShank(const krBodyInStock& check, krLinkCollisionUtils& collisions) {
    krShrinkingStock stock = MakeStock();
    return check.CutWayForShank(cuts, stock, collisions, progress);
  }

  // How deep shank and holder get into the bar's middle section: each point stands until flutes have been
  // there.
  double MeasureDepth() const {
    // Grid points of the section x = 0 are held against the places in the order of the cuts. Once
    // flutes cover a point it is gone, and the break keeps later places from counting it. Rapid
    // places are left out, as they neither cut nor are measured.
    std::vector<CIntersectionPoint> places = GetPoints();
    std::erase_if(places,
                  [](const CIntersectionPoint& p) { return std::abs(p.position.x) > 0.5 || p.markFlag; });
    double deepest = 0;
    for (double y = -kBarRadius; y < kBarRadius; y += 0.25) {
      for (double z = 0; z < kTop; z += 0.25) {
        for (const CIntersectionPoint& place : places) {
          const Point way = Point(0, y, z) - place.position, axis(place.toolAxis);
          const double height = way.Dot(axis), aside = (way - axis * height).Length();
          // The radius stops growing at kShank, where the holder begins.
          const double radius = kRadius + taper * std::min(height, kShank);
          if (height >= 0 && height <= kFlutes && aside <= radius) break;
          // A point is as deep in a body as its way out is short, through the lower end or the
          // side. With a cut of 13 the tip is at 47; the grid point at z = 59.75 on the axis is
          // 12.75 up, so 0.75 deep in the shank.
          deepest = std::max({deepest, std::min(height - kFlutes, radius - aside),
                              std::min(height - kShank, kHolderRadius - aside)});
        }
      }
    }
    return deepest;
  }

  // Made from the tool that the base class has built by then.
  const krToolOutline outline{C5AxisTool(tool)};
  krBlankMap blank;
};

// Each case goes through the same steps: measure, ask, cut the way, then measure and ask again.
// With the holder 2 deep in the bar at a cut of 47 no detour helps, so that job has to keep its
// points as they were.
TEST(krBodyInStock, FlutesGoFirstWhereTheShankWouldMeetStock) {
  const struct {
    const char* name;
    std::vector<Cut> cuts;
    bool meetsStock, staysInStock = false;
  } cases[] = {
      {"no deeper than the flutes", {{11.5}}, false},
      {"layer by layer", {{10}, {20}, {30}}, false},
      {"a little too deep", {{13}}, true},
      {"the lower layer first", {{20}, {10}}, true},
      {"three times too deep", {{40}}, true},
      {"what was passed rapidly stands", {{10, 0, 0, true}, {20}}, true},
      {"scrapes along the wall", {{10}, {20, 0.7}}, true},
      {"leans against the wall", {{10}, {20, 0, 10}}, true},
      {"a thin web between two slots", {{10, -5.2}, {10, 5.2}, {20}}, true},
      {"the holder", {{10}, {20}, {30}, {40}, {47}}, true, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    ShankJob job(c.cuts);
    const krBodyInStock check = job.MakeCheck();
    // Proves the table by the grid before the check is asked, so that a wrong case isn't blamed on
    // the check.
    ASSERT_EQ(job.MeasureDepth() > 0.1, c.meetsStock);
    EXPECT_EQ(job.Occurs(check), c.meetsStock);
    const std::vector<CIntersectionPoint> before = job.GetPoints();
    krLinkCollisionUtils collisions(job.tool, 0.01);
    // The returned ways are handed to the next Occurs, which has to give the right answer with
    // them too.
    const auto ways = job.CutWayForShank(check, collisions);
    EXPECT_EQ(job.MeasureDepth() > 0.1, c.staysInStock);
    EXPECT_EQ(job.Occurs(check, ways), c.staysInStock);

    // All that was cut before still is, in its order.
    const std::vector<CIntersectionPoint> after = job.GetPoints();
    EXPECT_EQ(after.size() > before.size(), c.meetsStock && !c.staysInStock);
    // Goes up only when the next of the old points turns up, so it reaches the old count only if
    // all of them are still there in the same order, with new ones allowed between.
    size_t found = 0;
    for (const auto& point : after)
      found += found < before.size() && point.position == before[found].position;
    EXPECT_EQ(found, before.size());
  }
}

// The lower cut leans against a wall of the upper ones, which tapered flutes don't reach along its axis.
TEST(krBodyInStock, TaperedFlutesGoUpAlongTheSideOfTheirShank) {
  for (const double side : {1, -1}) {
    SCOPED_TRACE(side);
    ShankJob job({{10, -6 * side}, {10}, {20, -6 * side}, {20, 0, 4 * side}}, 5);
    // Only the half of the bar on the side that the last cut leans to still stands.
    const krBodyInStock check = job.MakeCheck([&](const Point& p) { return side * p.y < 0; });
    ASSERT_TRUE(job.Occurs(check));
    krLinkCollisionUtils collisions(job.tool, 0.01);
    job.CutWayForShank(check, collisions);
    EXPECT_FALSE(job.Occurs(check));
  }
}

// A cut that hits is torn in two, one piece on each side of the bar, while the others stay whole.
// With 4 cuts of which 1 is whole, 2 * 4 - 1 = 7 contours are left.
TEST(krBodyInStock, CutsEndBeforeStockAndGoOnBehindIt) {
  const struct {
    const char* name;
    std::vector<Cut> cuts;
    size_t wholeCuts;  // the first ones
    double reach = 0;  // of what meets the bar on the others
  } cases[] = {
      {"layer by layer", {{10}, {20}, {30}}, 3},
      {"the shank", {{10}, {20, 3}}, 1, kRadius},
      {"the holder", {{10}, {20}, {30}, {40}, {47}}, 4, kHolderRadius},
      {"what one cut leaves stops the next", {{10}, {20, 3}, {20, 3}, {30, 3}}, 1, kRadius},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    ShankJob job(c.cuts);
    // A mark on the last point: whole cuts have to keep it, while torn pieces must end at 100
    // percent.
    for (const auto& contour : job.contours) contour->points.back().feedRatePercent = 400;
    const krBodyInStock check = job.MakeCheck();
    EXPECT_EQ(check.LeaveOutHits(job.cuts, job.progress).isAnyLeftOut, c.wholeCuts < c.cuts.size());
    EXPECT_LT(job.MeasureDepth(), 0.1);
    EXPECT_FALSE(job.Occurs(check));
    ASSERT_EQ(job.contours.size(), 2 * c.cuts.size() - c.wholeCuts);
    size_t number = 0;
    for (const auto& contour : job.contours) {
      const CIntersectionPoint &first = contour->points.front(), &last = contour->points.back();
      if (number++ < c.wholeCuts) {
        EXPECT_EQ(last.position.x - first.position.x, 160);
        EXPECT_EQ(last.feedRatePercent, 400);
      } else {
        // The end of a piece that is nearer to the bar. It has to be outside the radius of 30, but
        // by no more than the reach of the body that hits and two steps of 4: up to 43 for the
        // shank and 53 for the holder.
        const double inner = std::min(std::abs(first.position.x), std::abs(last.position.x));
        EXPECT_GT(inner, kBarRadius);
        EXPECT_LE(inner, kBarRadius + c.reach + 8);
        EXPECT_EQ(last.feedRatePercent, 100);
      }
    }
  }
}

// The shank stops each of them.
TEST(krBodyInStock, AsksTheHostNoMoreForEachOfManyCuts) {
  // Counts how often it is asked whether to stop. The counter is atomic, so it stays right even
  // when several threads ask.
  struct Host : interact::krUpdateHandlerExecutant {
    Host() : krUpdateHandlerExecutant(interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"")) {}
    void CheckAbort() override { ++questions; }
    std::atomic<int> questions = 0;
  };
  const auto countQuestions = [](size_t cuts) {
    ShankJob job(std::vector(cuts, Cut{20}));
    Host host;
    job.MakeCheck().LeaveOutHits(job.cuts, host);
    EXPECT_EQ(job.contours.size(), 2 * cuts);
    return host.questions.load();
  };
  // Four times the cuts may cost about four times the questions. Growth with the square would give
  // sixteen times and fail.
  EXPECT_LT(countQuestions(400), 6 * countQuestions(100));
}

// Two walls stand, and between them the tool has room. The upper cuts take what was above them.
TEST(krBodyInStock, CutsGoOnBehindEachWall) {
  // What stands are two walls with |x| from 18 to 26. A tool of radius 5 fits between them while
  // |x| is below 13, and is clear outside from 31 on.
  constexpr double kNear = 18, kFar = 26;
  ShankJob job({{24}, {10}, {21}, {40}});
  const krBodyInStock check =
      job.MakeCheck([&](const Point& p) { return std::abs(p.x) < kNear || std::abs(p.x) > kFar; });
  EXPECT_TRUE(check.LeaveOutHits(job.cuts, job.progress).isAnyLeftOut);
  std::vector<double> depths;
  for (const auto& contour : job.contours) {
    depths.push_back(kTop - contour->points.front().position.z);
    for (const CIntersectionPoint& point : contour->points) {
      const double x = std::abs(point.position.x);
      EXPECT_TRUE(depths.back() <= 21 || x < kNear - kRadius || x > kFar + kRadius) << x;
    }
  }
  // The cut at 24 comes first, meets both walls with its shank and falls into three pieces. Those
  // at 10 and 21 stay whole, as each takes no more than 11 of new depth. The one at 40 has 19
  // above its tip still standing and is torn again.
  EXPECT_EQ(depths, std::vector<double>({24, 24, 24, 10, 21, 40, 40, 40}));
}

// Only a crumb stands, which the holder's side passes through: the points that are looked at mostly miss it.
TEST(krBodyInStock, CutsDontGoOnInWhatHasEndedThem) {
  // The crumb is a ball whose middle is 14.5 from the cut's plane, just within the holder's radius
  // of 15. Its height above the holder's lower end changes from run to run.
  constexpr double kCrumb = 1.2, kAside = 14.5;
  int torn = 0;
  for (double z = 2; z < 9; z += 0.5) {
    SCOPED_TRACE(z);
    ShankJob job({Cut{55}});
    auto& points = job.contours.front()->points;
    points.clear();
    for (double x = -40; x <= 40; ++x) points.push_back({{x, 0, kTop - 55}, {0, 0, 1}});
    const Point crumb(0, kAside, kTop - 55 + kShank + z);
    const krBodyInStock check = job.MakeCheck([&](const Point& p) { return Distance(p, crumb) > kCrumb; });
    torn += check.LeaveOutHits(job.cuts, job.progress).isAnyLeftOut;
    const Point start = job.contours.back()->points.front().position;
    // Where the last piece begins, the crumb may reach into the holder's side by no more than
    // 0.75. A cut that wasn't torn starts at x = -40 and passes easily.
    EXPECT_GT(std::hypot(start.x, kAside) - kCrumb, kHolderRadius - 0.15 * kRadius);
  }
  // At least 7 of the 14 heights have to tear the cut, or the test would pass with a check that
  // never sees the crumb.
  EXPECT_GT(torn, 6);
}

// Flutes cut a hole for a straight shank on their way down.
TEST(krBodyInStock, CutsBeginWhereTheToolCanComeDown) {
  // The tool stands at one place and then goes up. With 5 degrees the flutes open a hole of radius
  // 6.05 at their upper end, but 24 above the tip, at the bar's top, the shank has 7.1 and would
  // rub.
  for (const double taper : {0, 5}) {
    ShankJob job({Cut{24}}, taper);
    auto& points = job.contours.front()->points;
    points = {{{0, 0, kTop - 24}, {0, 0, 1}}, {{0, 0, kTop + 20}, {0, 0, 1}}};
    EXPECT_EQ(job.MakeCheck().LeaveOutHits(job.cuts, job.progress).isAnyLeftOut, taper > 0);
  }
}

// Both cuts run along the same line. Once the first is through at 24, only 10 is left above the
// tip of the second, less than the flutes, so no points may be added to it.
TEST(krBodyInStock, WhatOneDetourHasCutNeedsNoOther) {
  ShankJob job({Cut{24}, Cut{34}});
  krLinkCollisionUtils collisions(job.tool, 0.01);
  const size_t count = job.contours.back()->points.size();
  job.CutWayForShank(job.MakeCheck(), collisions);
  EXPECT_GT(job.contours.front()->points.size(), count);
  EXPECT_EQ(job.contours.back()->points.size(), count);
}

// Bars have a lot above their wheel: it is looked at until it is cut, not for each of the cuts below.
TEST(krBodyInStock, TheTimeGrowsWithWhatStandsInTheWay) {
  // The predicate counts how many points are looked at. The counter is raised before it is
  // compared, so it isn't 0 and the whole bar stands.
  const auto countPoints = [](size_t cuts) {
    std::atomic<size_t> standing = 0;
    ShankJob job(std::vector(cuts, Cut{40}));
    const krBodyInStock check = job.MakeCheck([&](const Point&) { return ++standing == 0; });
    krLinkCollisionUtils collisions(job.tool, 0.01);
    job.CutWayForShank(check, collisions);
    return standing.load();
  };
  // The same cut 40 times over: after the first has cleared the way, the others may add less than
  // twice its effort.
  EXPECT_LT(countPoints(40), 3 * countPoints(1));
}

// In the bar's middle the tool leans back as it goes on, so that its axis stands still at the bar's top, or
// above or below that.
TEST(krBodyInStock, DetoursDontTurnOnTheSpot) {
  constexpr double kFastest = 9 * mathdef::kDegToRad;
  for (const double pivot : {14, 18, 22}) {
    SCOPED_TRACE(pivot);
    ShankJob job({Cut{20}});
    auto& points = job.contours.front()->points;
    points.clear();
    for (double x = -80; x <= 80; x += 0.25) {
      // Turned by x / pivot against its way, the axis stays nearly still at the height of pivot
      // above the tip. The bar's top is 20 above the tip, between the pivots tried.
      const double angle = -std::clamp(x, -5.0, 5.0) / pivot;
      job.contours.front()->AddTail(
          {{x, 0, kTop - 20}, CIntersectionPoint::Vector(Point(std::sin(angle), 0, std::cos(angle)))});
    }
    krLinkCollisionUtils collisions(job.tool, 0.01);
    const krBodyInStock check = job.MakeCheck({}, {.fastestTurn = kFastest});
    ASSERT_TRUE(job.Occurs(check));
    job.CutWayForShank(check, collisions);
    EXPECT_FALSE(job.Occurs(check));
    double fastest = 0;
    for (size_t i = 1; i < points.size(); ++i) {
      const Point turn = Point(points[i].toolAxis) - Point(points[i - 1].toolAxis);
      // The way is measured one radius above the tip. For a pivot of 14 the cut itself turns by
      // 1/14 on 9/14 of a unit there, 0.111 for each unit and below the limit of 0.157, so only a
      // detour could exceed it.
      const double way = (points[i].position - points[i - 1].position + turn * kRadius).Length();
      if (way > 0) fastest = std::max(fastest, turn.Length() / way);
    }
    EXPECT_LT(fastest, 1.01 * kFastest);
  }
}

// Along most of the cut little stands above the flutes, and a tower at one end.
TEST(krBodyInStock, DetoursGoHighOnlyWhereStockIsHigh) {
  for (const double side : {1, -1}) {
    SCOPED_TRACE(side);
    ShankJob job({Cut{42}});
    const krBodyInStock check =
        job.MakeCheck([&](const Point& p) { return side * p.x < 22 && p.z > kTop - 25; });
    krLinkCollisionUtils collisions(job.tool, 0.01);
    job.CutWayForShank(check, collisions);
    EXPECT_FALSE(job.Occurs(check));
    // To and fro above the cut, and the cut itself.
    EXPECT_EQ(3, std::ranges::count(job.GetPoints(), side * -16, [](const auto& p) { return p.position.x; }));
  }
}

// The tool rocks about a place of its shank, and meets a low rest twice. Then it moves aside, into a rest as
// high as that place, which has hardly moved since the cut began.
TEST(krBodyInStock, DetoursBeginWhereTheToolIs) {
  // The tool swings about a point 38 above its tip, to 40 degrees on either side in steps of 2.
  constexpr double kPivot = 38, kStep = 2, kFarthest = 40;
  const Point pivot(0, 0, 50);
  const auto getAxis = [](double degrees) {
    return Point(std::sin(degrees * mathdef::kDegToRad), 0, std::cos(degrees * mathdef::kDegToRad));
  };
  ShankJob job({});
  const auto cut = job.contours.emplace_back(misc::MakeAutoPointer<CContour>());
  const auto add = [&](double degrees, double aside) {
    cut->AddTail({pivot + Point(0, aside, 0) - getAxis(degrees) * kPivot,
                  CIntersectionPoint::Vector(getAxis(degrees))});
  };
  double degrees = -kFarthest;
  for (const double end : {kFarthest, -kFarthest, kFarthest, 0.0}) {
    // Stops short of each end, which the next swing adds as its first point; the move aside adds
    // the last one. Whole degrees are exact, so the comparison does end the loop.
    for (; degrees != end; degrees += std::copysign(kStep, end - degrees)) add(degrees, 0);
  }
  for (double aside = 0; aside <= 3; aside += 0.5) add(0, aside);
  // The low rest lies 18 above the tip, 6 above the flutes, and 12 degrees beyond the swing: at 40
  // degrees its middle is 4.2 from the axis, inside the shank. The high one begins 5.5 aside and
  // is met only once the tool has moved over.
  const Point low = pivot - getAxis(kFarthest + 12) * (kPivot - kFlutes - 6), high = pivot + Point(0, 7.5, 0);
  const krBodyInStock check =
      job.MakeCheck([&](const Point& p) { return std::min(Distance(p, low), Distance(p, high)) > 2; });
  ASSERT_TRUE(job.Occurs(check));
  krLinkCollisionUtils collisions(job.tool, 0.01);
  job.CutWayForShank(check, collisions);
  EXPECT_FALSE(job.Occurs(check));
  double largestTurn = 0;
  for (size_t i = 1; i < cut->points.size(); ++i) {
    largestTurn = std::max(
        largestTurn, mathdef::GetAngle3d(Point(cut->points[i - 1].toolAxis), Point(cut->points[i].toolAxis)));
  }
  // No step, detours included, may turn more than the cut's own steps do. A detour that began at
  // an earlier place would jump in angle.
  EXPECT_LT(largestTurn * mathdef::kRadToDeg, 1.01 * kStep);
}

TEST(krBodyInStock, LinksAreFollowedThoughCutsWereClear) {
  ShankJob job({Cut{10}});
  krLinkCollisionUtils collisions(job.tool, 0.01);
  const auto ways = job.CutWayForShank(job.MakeCheck(), collisions);
  // Comes from a job of its own, since the cut has to be added after the ways were found. At 20
  // deep and 15 aside its shank runs through stock that the first cut left.
  job.contours.push_back(ShankJob({Cut{20, 15}}).contours.front());
  MakeContourALink(*job.contours.back(), cadcam::krTPLink::Connection);
  EXPECT_TRUE(job.Occurs(job.MakeCheck(), ways));
}

// No detour helps against that, and it is told of once.
TEST(krBodyInStock, HoldersAreNotFollowedOnceTheyMetStock) {
  ShankJob job({{55}, {55, 8}, {55, -8}});
  std::atomic<int> standing = 0, besideShank = 0;
  const krBodyInStock check = job.MakeCheck([&](const Point& p) {
    ++standing;
    // Points more than 13 aside are out of the shank's reach even for the outer cuts, so only
    // looking for the holder leads there.
    besideShank += std::abs(p.y) > 8 + kRadius;
    return false;
  });
  constexpr int kOneRing = 100;  // points, at most
  EXPECT_TRUE(job.Occurs(check));
  // The holder is 10 deep in the bar on the very first cut, and a look at about one ring of points
  // has to settle the answer.
  EXPECT_LT(standing, kOneRing);
  besideShank = 0;
  krLinkCollisionUtils collisions(job.tool, 0.01);
  // Stock is still met, so all ways have to be followed by the next check.
  EXPECT_EQ(job.CutWayForShank(check, collisions), krBodyInStock::Ways::All);
  EXPECT_LT(besideShank, kOneRing);
}

// To free the shank the tool would have to rise by 8, but the clamp leaves it only 3. The cut has
// to stay clear of the clamp, and the hit in the stock is still reported.
TEST(krBodyInStock, ToolsDontGoUpIntoClamps) {
  ShankJob job({Cut{20}});
  krLinkCollisionUtils collisions(job.tool, 0.01);
  collisions.AddMeshes({job.MakeClamp(20)}, 0);
  job.CutWayForShank(job.MakeCheck(), collisions);
  EXPECT_FALSE(collisions.IsCollide(*job.contours.front()));
  EXPECT_TRUE(job.Occurs(job.MakeCheck()));
}

}  // namespace
