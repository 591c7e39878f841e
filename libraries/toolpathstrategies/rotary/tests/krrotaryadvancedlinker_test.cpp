/*
 * Checks the links between rotary cuts: along the layer, through the air, down into the material
 * and back out. Each test fills a LinkJob, adds cuts by angle, height and radius, and calls Link,
 * which runs the linker over the job's own cuts and hands back the part of the path to look at.
 * Linked points are turned back into radius, height and angle through the job's space, and
 * markFlag tells rapid motion from feed.
 */
#include "toolpathstrategies/rotary/krrotaryadvancedlinker.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "misc/krupdatehandlermanager.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krlastexit.h"
#include "params/krleadcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkparams.h"
#include "params/krmovehandling.h"
#include "params/krpercentorvalueparameter.h"

namespace {

using Point3d = cadcam::krTPoint3d<double>;
using Contours = std::vector<misc::krAutoPointer<CContour>>;

constexpr double kCutRadius = 20, kClearance = 50, kDepthStep = 2;

// Holds what the linker needs, with defaults for a cut at radius 20 in a stock of 25, where the
// layer above was at 22. The fields are read only when Link is called, so a test has to change
// them before that. Cuts are linked in the order in which they are added.
struct LinkJob {
  // Along the axis, at an angle in degrees.
  void AddCut(double degrees, double start, double end, double radius = kCutRadius) {
    // Points are still unrolled here: angle in radians, place along the axis and radius, with the
    // tool pointing straight out. The links that come back from Link hold positions in space.
    const auto contour = misc::MakeAutoPointer<CContour>();
    for (const double x : {start, end})
      contour->AddTail({{degrees * mathdef::kDegToRad, x, radius}, {0, 0, 1}});
    contour->points.front().marker = true;  // in the material
    cuts.GetPassList().back().GetSliceList().back().GetContList().push_back(contour);
  }
  // What leads from the first cut to the second, or to the first if it is the only one.
  Contours Link() {
    auto progress = interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
    krRotaryAdvancedLinker(params, 10, collisions,
                           {.space = space,
                            .clearanceRadius = kClearance,
                            .stockRadius = kCutRadius + 5,
                            .coneAngle = 0,
                            .uncutFrom = uncutFrom,
                            .depthStep = kDepthStep,
                            .leavesOverhang = leavesOverhang,
                            .passReach = passReach,
                            .allowsRamps = true,
                            .cutsWholeLayers = cutsWholeLayers,
                            .axialLimits = axialLimits})
        .AddRealLinks(cuts, progress);
    ContourList& path = cuts.GetPassList().front().GetSliceList().front().GetContList();
    const auto isCut = [](const auto& contour) { return !contour->linkType; };
    const auto first = std::find_if(path.begin(), path.end(), isCut);
    const auto second = std::find_if(std::next(first), path.end(), isCut);
    // At least one cut must have been added. With two, this is the way between them; with one, it
    // is the approach, and the exit has to be looked up at the end of the job's own list.
    return second == path.end() ? Contours(path.begin(), first) : Contours(std::next(first), second);
  }

  std::pair<double, double> axialLimits{-1e9, 1e9};
  double uncutFrom = kCutRadius + 3, passReach = 1;
  bool leavesOverhang = false, cutsWholeLayers = true;
  // The axis lies askew and off the origin, so radius and height can only be read through this
  // space.
  rotary::CylinderSpace space{{1, 2, 3}, Point3d(1, 1, 0).Normalized()};
  kr5axParams params{measures::krUnitsFactory::Metric};
  krLinkCollisionUtils collisions{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()),
                                  0.01};
  // AddCut takes the last slice of the last pass, so one of each has to be there from the start.
  TPCuts cuts = [] {
    TPCuts result;
    result.GetPassList().emplace_back().GetSliceList().emplace_back();
    return result;
  }();
};

// A link on the layer is as long as the shorter way around it, and never leaves the layer by more than a
// chord.
TEST(krRotaryAdvancedLinker, TakesTheShortWayOnTheLayer) {
  // Whole turns don't count: 725 degrees is the same place as 5, and -10 the same as 350, so the
  // short way between them is 15.
  const struct {
    const char* name;
    double from, to, end, start;
    double turn;  // degrees
  } cases[] = {
      {"forward over the seam", 350, 10, 0, 0, 20},
      {"backward over the seam", 10, 350, 0, 0, 20},
      {"some turns on", 725, -10, 0, 0, 15},
      {"along the axis", 30, 30, 0, 8, 0},
      {"both", 30, 75, 4, 10, 45},
  };
  for (const auto& c : cases) {
    for (const auto action :
         {krMoveHandling::Action::ActionGapDirect, krMoveHandling::Action::ActionGapBlendSpline}) {
      SCOPED_TRACE(c.name);
      LinkJob job;
      krGapsAlongCut& gaps = job.params.GetLinkParams().GetGapsAlongCut();
      gaps.GetGapSize().SetPercent(1000);
      gaps.GetSmallMoveHandling().SetAction(action);
      job.AddCut(c.from, c.end - 20, c.end);
      job.AddCut(c.to, c.start, c.start + 20);
      const Contours links = job.Link();
      ASSERT_EQ(1, links.size());
      double length = 0;
      const std::vector<CIntersectionPoint>& points = links.front()->points;
      for (size_t i = 0; i < points.size(); ++i) {
        const auto place = job.space.ToCylindrical(points[i].position);
        EXPECT_NEAR(kCutRadius, place.radius, 1e-9);
        // A point one unit farther out at the same angle and height gives the unit vector along
        // which the tool must point.
        const Point3d outwards =
            job.space.ToCartesian({kCutRadius + 1, place.height, place.angle}) - points[i].position;
        EXPECT_LT(Distance(outwards, Point3d(points[i].toolAxis)), 1e-9);
        if (i == 0) continue;
        const Point3d middle = (points[i - 1].position + points[i].position) * 0.5;
        // Between two points on the layer, a chord lies deepest at its middle, so checking there
        // covers the whole piece.
        EXPECT_GT(job.space.ToCylindrical(middle).radius, kCutRadius - 0.91 * job.params.GetCutTolerance());
        length += Distance(points[i - 1].position, points[i].position);
      }
      // Unrolled, the shortest way is a straight line: in the last case 15.7 round and 6 along
      // give 16.8. A spline may differ from that by up to half.
      const double shortest = std::hypot(kCutRadius * c.turn * mathdef::kDegToRad, c.start - c.end);
      const bool isBlended = action == krMoveHandling::Action::ActionGapBlendSpline;
      EXPECT_NEAR(shortest, length, isBlended ? 0.5 * shortest : 0.01);
    }
  }
}

TEST(krRotaryAdvancedLinker, BlendsWithinTheAxialLimits) {
  // The first cut goes up to height 20 and the second comes back down from there, so a free blend
  // swings out beyond both, to about 21.3. A limit of 20 has to hold it back.
  for (const double limit : {1000.0, 20.0}) {
    LinkJob job;
    job.axialLimits.second = limit;
    job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(
        krMoveHandling::Action::ActionGapBlendSpline);
    job.AddCut(0, 0, 20);
    job.AddCut(15, 20, 0);
    const Contours links = job.Link();
    ASSERT_EQ(1, links.size());
    double farthest = 0;
    for (const CIntersectionPoint& point : links.front()->points)
      farthest = std::max(farthest, job.space.ToCylindrical(point.position).height);
    EXPECT_NEAR(farthest, limit == 20 ? 20 : 21.3, 0.1);
  }
}

TEST(krRotaryAdvancedLinker, BlendsFromLeadsThatEndBeyondTheAxialLimits) {
  LinkJob job;
  job.axialLimits.second = 20;
  job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(
      krMoveHandling::Action::ActionGapBlendSpline);
  job.AddCut(0, 0, 22);
  job.AddCut(15, 19, 0);
  const Contours links = job.Link();
  ASSERT_EQ(1, links.size());
  const auto getHeight = [&](const CIntersectionPoint& point) {
    return job.space.ToCylindrical(point.position).height;
  };
  // The limit must not pull in the ends of the link, or it would no longer meet the contours that
  // it joins, the first of which ends 2 beyond.
  EXPECT_NEAR(getHeight(links.front()->points.front()), 22, 1e-9);
  EXPECT_NEAR(getHeight(links.front()->points.back()), 19, 1e-9);
}

// Gaps count from cut to cut, up to the mill's diameter. Where only walls are cut, stock may stand beside
// them.
TEST(krRotaryAdvancedLinker, StaysDownBesideACutThatHasLongLeads) {
  // In the first case the leads end 16 apart, but the cuts themselves meet at the same height, 5
  // degrees apart, so the tool stays down. In the last case the cuts are 20 apart along the axis,
  // which is too far.
  const struct {
    double end, leadOut, leadIn, start;  // along the axis
    bool cutsWholeLayers, staysDown;
  } cases[] = {{20, 28, 12, 20, true, true},
               {20, 28, 12, 20, false, false},
               {20, 24, 26, 32, true, true},
               {20, 28, 45, 40, true, false}};
  for (const auto& c : cases) {
    LinkJob job;
    job.cutsWholeLayers = c.cutsWholeLayers;
    job.AddCut(0, 0, c.end);
    job.AddCut(0, c.end, c.leadOut);
    job.AddCut(5, c.leadIn, c.start);
    job.AddCut(5, c.start, 60);
    ContourList& path = job.cuts.GetPassList().front().GetSliceList().front().GetContList();
    const auto leadOut = std::next(path.begin()), leadIn = std::next(leadOut);
    (*leadOut)->sectionKind = CContour::kLeadOut;
    (*leadIn)->sectionKind = CContour::kLeadIn;
    job.Link();
    // Both iterators were taken before linking. A distance of 2 means that one link was put in
    // between, while going through the air takes three.
    EXPECT_EQ(std::distance(leadOut, leadIn) == 2, c.staysDown) << c.leadIn << ' ' << c.cutsWholeLayers;
  }
}

TEST(krRotaryAdvancedLinker, GoesToAnotherLayerThroughTheAir) {
  LinkJob job;
  job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(
      krMoveHandling::Action::ActionGapDirect);
  job.AddCut(0, 0, 20, kCutRadius + kDepthStep);
  job.AddCut(5, 20, 0);
  const Contours links = job.Link();
  ASSERT_EQ(3, links.size());
  for (const CIntersectionPoint& point : links[1]->points) {
    EXPECT_TRUE(point.markFlag);
    EXPECT_NEAR(kClearance, job.space.ToCylindrical(point.position).radius, 1e-9);
  }
}

// On the outermost layer the whole stock stands above the cut, later what the layer above has left, with the
// ridges between its passes.
TEST(krRotaryAdvancedLinker, FeedsThroughUncutStockWithALeaningTool) {
  // At radius 23 nothing has been cut yet, so the stock's 25 counts. At 20 the layer above was at
  // 22, and a ridge 1 beside the middle of its pass stands at hypot(22, 1), about 22.02.
  for (const auto& [radius, surface] :
       {std::pair(kCutRadius + 3, kCutRadius + 5),
        {kCutRadius, std::hypot(kCutRadius + kDepthStep, LinkJob().passReach)}}) {
    LinkJob job;
    job.params.GetLinkParams().SetApproachFeedPlaneIncremental(0.5);
    job.AddCut(0, 0, 20, radius);
    // The tool leans 60 degrees away from straight out, so a feed distance of 0.5 along it lifts
    // the tool by only 0.25 in radius.
    for (CIntersectionPoint& point :
         job.cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points)
      point.toolAxis = {0, std::sqrt(0.75), 0.5};
    const std::vector<CIntersectionPoint>& way = job.Link().front()->points;
    ASSERT_EQ(3, way.size());
    EXPECT_TRUE(way[1].markFlag);
    EXPECT_NEAR(surface + 0.5 * 0.5, job.space.ToCylindrical(way[1].position).radius, 1e-6);
  }
}

// Finishing follows the walls of a whole bar: where they slope, the bar reaches over deeper cuts.
TEST(krRotaryAdvancedLinker, FeedsOutOfUncutStock) {
  // With uncutFrom at 0 the cut counts as lying in uncut stock, so the tool feeds out as far as
  // the stock's 25. With 23 the cut lies deeper than that, and 0.5 above it is enough.
  for (const auto& [uncutFrom, height] : {std::pair(0.0, 5.0), {kCutRadius + 3, 0.5}}) {
    LinkJob job;
    job.uncutFrom = uncutFrom;
    job.params.GetLinkParams().SetRetractFeedPlaneIncremental(0.5);
    job.AddCut(0, 0, 20);
    job.AddCut(90, 0, 20);
    const std::vector<CIntersectionPoint>& way = job.Link().front()->points;
    ASSERT_EQ(3, way.size());
    EXPECT_FALSE(way[1].markFlag);
    EXPECT_NEAR(kCutRadius + height, job.space.ToCylindrical(way[1].position).radius, 1e-6);
  }
}

// Wide passes on a thin shaft leave ridges that stand out of the layer above.
TEST(krRotaryAdvancedLinker, ComesDownSlowlyToRidges) {
  // With a reach of 10 the ridges stand at hypot(22, 10), about 24.17, so rapid motion has to end
  // at 24.67 instead of 22.52.
  for (const double passReach : {1.0, 10.0}) {
    LinkJob job;
    job.passReach = passReach;
    job.params.GetLinkParams().SetApproachFeedPlaneIncremental(0.5);
    job.AddCut(0, 0, 20);
    double lowest = kClearance;  // in rapid motion
    for (const CIntersectionPoint& point : job.Link().front()->points)
      if (point.markFlag) lowest = std::min(lowest, job.space.ToCylindrical(point.position).radius);
    EXPECT_NEAR(lowest, std::hypot(kCutRadius + kDepthStep, passReach) + 0.5, 1e-6);
  }
}

// What stands above the layer hangs over. Ramps still begin where the layer above was.
TEST(krRotaryAdvancedLinker, FeedsPastOverhangs) {
  LinkJob job;
  job.leavesOverhang = true;
  krLinkParams& links = job.params.GetLinkParams();
  links.SetApproachFeedPlaneIncremental(0.5);
  krLeadController& lead = links.GetFirstEntry().GetLeadController();
  lead.SetIsUsed(true);
  lead.GetLeadParams().SetAngle(5);
  job.AddCut(0, 0, 30);
  const Contours way = job.Link();
  ASSERT_EQ(way.size(), 2);
  const auto getRadius = [&](const CIntersectionPoint& point) {
    return job.space.ToCylindrical(point.position).radius;
  };
  const std::vector<CIntersectionPoint>& down = way[0]->points;
  ASSERT_EQ(down.size(), 3);
  EXPECT_TRUE(down[1].markFlag);
  // Rapid motion ends 0.5 above the stock's 25, not above the layer at 22, because of what hangs
  // over.
  EXPECT_NEAR(getRadius(down[1]), kCutRadius + 5.5, 1e-6);
  EXPECT_NEAR(getRadius(way[1]->points.front()), kCutRadius + kDepthStep, 0.1);

  // Link returned only what comes before the cut. The exit is the last contour of the list, and it
  // feeds up to the stock's radius before rapid motion begins.
  const ContourList& path = job.cuts.GetPassList().front().GetSliceList().front().GetContList();
  const std::vector<CIntersectionPoint>& up = path.back()->points;
  ASSERT_EQ(up.size(), 3);
  EXPECT_FALSE(up[1].markFlag);
  EXPECT_NEAR(getRadius(up[1]), kCutRadius + 5, 1e-6);
}

// Also where the tool stands still: along x the ends of an exit without length have the same bits.
TEST(krRotaryAdvancedLinker, ReportsAnExitInAClamp) {
  for (const double distance : {0, 3}) {
    LinkJob job;
    job.space = {{}, {1, 0, 0}};
    job.params.GetLinkParams().GetLastExit().SetType(krLastExit::Type::UseRapidDistance);
    job.params.GetLinkParams().SetRetractPlaneIncremental(distance);
    // The triangle lies 5 above the cut's end, at heights 28 to 32 around 30 and on both sides of
    // the cut's angle. So the tool is in it there whether it moves out or not.
    job.collisions.AddMeshes(
        {misc::MakeAutoPointer<cadcam::krTMesh<double>>(
            std::vector{job.space.ToCartesian({kCutRadius + 5, 28, 0.1}),
                        job.space.ToCartesian({kCutRadius + 5, 28, -0.1}),
                        job.space.ToCartesian({kCutRadius + 5, 32, 0})},
            std::vector{cadcam::krTTriangle<double>(0, 1, 2)}, measures::krUnitsFactory::Metric)},
        0);
    job.AddCut(0, 0, 30);
    job.Link();
    const ContourList& path = job.cuts.GetPassList().front().GetSliceList().front().GetContList();
    EXPECT_TRUE(path.back()->linkType && path.back()->points.front().isColliding) << distance;
  }
}

// It falls at the asked angle at most, from above the material to the start of the cut, and along the cut
// alone.
TEST(krRotaryAdvancedLinker, RampsIntoTheMaterial) {
  LinkJob job;
  krLeadController& lead = job.params.GetLinkParams().GetFirstEntry().GetLeadController();
  lead.SetIsUsed(true);
  lead.GetLeadParams().SetAngle(5);
  job.AddCut(40, 0, 30);
  const Contours links = job.Link();
  ASSERT_EQ(2, links.size());
  const std::vector<CIntersectionPoint>& ramp = links[1]->points;
  EXPECT_LT(Distance(links[0]->points.back().position, ramp.front().position), 1e-9);
  EXPECT_GT(job.space.ToCylindrical(ramp.front().position).radius, kCutRadius + kDepthStep);
  EXPECT_LT(Distance(ramp.back().position, job.space.ToCartesian({kCutRadius, 0, 40 * mathdef::kDegToRad})),
            1e-9);
  // Falling from 22 to 20 at 5 degrees takes 2 / tan(5 degrees), about 22.9, of way, while the
  // ramp may not go beyond height 10. Height may therefore change in either direction from point
  // to point, which is why the slope uses its absolute difference. The radius must not rise.
  for (size_t i = 1; i < ramp.size(); ++i) {
    const auto a = job.space.ToCylindrical(ramp[i - 1].position),
               b = job.space.ToCylindrical(ramp[i].position);
    EXPECT_NEAR(40 * mathdef::kDegToRad, b.angle, 1e-9);
    EXPECT_GE(a.radius, b.radius);
    EXPECT_LE(std::atan2(a.radius - b.radius, std::abs(a.height - b.height)), 5.001 * mathdef::kDegToRad);
    EXPECT_LE(b.height, 10 + 1e-9);
  }
}

// At both ends of the cut, the shank passes 0.3 beside a clamp, below which the cut has more room: its arbor
// is thinner there.
TEST(krRotaryAdvancedLinker, RampsKeepTheDistanceThatCutsKeep) {
  // The corners nearest to the cut lie 5.3 beyond its ends at 0 and 30. With 0.3 of room, a
  // distance of 0.2 is kept and one of 0.5 is not, and the answer has to be the same with a ramp
  // and without.
  for (const double distance : {0.2, 0.5}) {
    for (const bool isRamp : {false, true}) {
      LinkJob job;
      krLeadController& lead = job.params.GetLinkParams().GetFirstEntry().GetLeadController();
      lead.SetIsUsed(isRamp);
      lead.GetLeadParams().SetAngle(5);
      std::vector<Point3d> corners;
      for (const auto& [height, degrees] :
           {std::pair(-5.3, 37), {-5.3, 43}, {-9.0, 40}, {35.3, 37}, {35.3, 43}, {39.0, 40}})
        corners.push_back(job.space.ToCartesian({kCutRadius + 41.2, height, degrees * mathdef::kDegToRad}));
      job.collisions.AddMeshes({misc::MakeAutoPointer<cadcam::krTMesh<double>>(
                                   corners, std::vector{cadcam::krTTriangle<double>(0, 1, 2), {3, 4, 5}},
                                   measures::krUnitsFactory::Metric)},
                               distance);
      job.AddCut(40, 0, 30);
      EXPECT_EQ(job.Link().front()->points.front().isColliding, distance > 0.3) << distance << isRamp;
    }
  }
}

}  // namespace
