/*
 * Runs the cartesian linker on small made-up jobs and checks the tool path that comes out. A test
 * sets up a Job, whose defaults are a round table, a post and a clearance plane, adds cuts and
 * rings that stand in the way, and calls Link. Link hands the job to the linker, which puts its
 * links between the cuts in place, then gathers the contours in order and checks that they join up
 * and keep off the post. Tests then compare the kinds of the contours, the places where rapid
 * motion ends, or the collisions found. Parameters, blank and flags must be set before Link, since
 * it builds the clearance and the linker from them.
 */
#include "engine/link/krcartesianlinker.h"

#include <gtest/gtest.h>

#include <atomic>

#include "cadcam/shapes/krmeshfactory.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/link/collectplaces.h"
#include "mathdef/krangles.h"
#include "misc/krupdatehandlermanager.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krlastexit.h"
#include "params/krleadcontroller.h"
#include "params/krleadinoutcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenslices.h"
#include "params/krmovehandling.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krtpengineex.h"

namespace {

using Point = CIntersectionPoint::Point;
using Action = krMoveHandling::Action;
using cadcam::krTPLink;

// kToolRadius has to agree with the tool that MakeDimensions gives: Link passes it to the
// clearance and, doubled, to the linker, while collisions are found with the tool itself. Expected
// heights and distances below are worked out from these five numbers.
constexpr double kPlane = 40, kPostRadius = 8, kPostHeight = 20, kToolRadius = 5, kMaterial = 2;

// Counts the links that are built, and stops the job at a question.
struct Host : interact::krUpdateHandlerExecutant {
  Host() : krUpdateHandlerExecutant(interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"")) {}
  // A report of progress counts as one link, whatever fraction it carries.
  void SetFraction(double) override { ++links; }
  void CheckAbort() override {
    // Questions are counted from 1, so the default of -1 is not met and the job runs through. With
    // stopAt = 3 the third question throws, and the exception leaves through Link.
    if (++questions == stopAt) throw misc::krException(6000, L"USER_BREAK");
  }
  // Atomic, so that the counts stay right even if reports come from several threads.
  std::atomic<int> links = 0, questions = 0;
  int stopAt = -1;
};

// A round table at z = 0 with a post in its middle.
struct Job {
  // The members declared further down already have their default values here, so the body can use
  // part, params and collisions.
  Job() {
    krLinkParams& links = params.GetLinkParams();
    links.SetClearanceType(krLinkParams::ClearanceType::ClearancePlane);
    links.SetClearanceAxis(krLinkParams::ClearanceAxis::AxisZ);
    links.SetClearancePlaneHeight(kPlane);
    // The negative offset lets links sink up to 2.5 cut tolerances into the table and the post.
    // Tests with cuts that lie deeper start from this same number.
    collisions.AddMeshes({part}, -2.5 * params.GetCutTolerance());
  }

  // In the way of links, round the z-axis.
  krClearanceBody::Mesh AddRing(double innerRadius, double outerRadius, double low, double high) {
    // The first point comes again at the end to close the outline, as a ring need not touch the
    // axis. With an inner radius of 0 it becomes a full disc, which serves as ceiling or roof.
    const cadcam::kr2dPolyLine<double> meridian({{innerRadius, low},
                                                 {outerRadius, low},
                                                 {outerRadius, high},
                                                 {innerRadius, high},
                                                 {innerRadius, low}});
    const auto ring =
        misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::krMeshFactory::CreateRevolvedMesh(
            measures::krUnitsFactory::Metric, meridian, 0.01, cadcam::krRevolutionAxis::Z));
    // No offset here, unlike for the part: links may not sink into a ring at all.
    collisions.AddMeshes({ring}, 0);
    // A ring is only an obstacle for the collision check. If the clearance has to enclose it too,
    // the caller adds the returned mesh to enclosed before Link.
    return ring;
  }

  // The tool stands upright at both ends. Tests that need a leaning tool or a normal overwrite
  // these in the points afterwards.
  static CContour MakeCut(const Point& from, const Point& to) {
    CContour cut;
    cut.AddTail({from, {0, 0, 1}});
    cut.AddTail({to, {0, 0, 1}});
    return cut;
  }
  // Behind the cuts so far.
  void AddCut(const Point& from, const Point& to) {
    // Pass and slice are made when the first cut needs them. A test that appends an empty slice or
    // pass thereby sends the cuts that follow into it.
    if (cuts.GetPassList().empty()) cuts.GetPassList().emplace_back();
    std::list<slice>& slices = cuts.GetPassList().back().GetSliceList();
    if (slices.empty()) slices.emplace_back();
    slices.back().GetContList().push_back(misc::MakeAutoPointer<CContour>(MakeCut(from, to)));
  }

  // All contours in the order in which they are run. They must make one way, on which the tool keeps off the
  // post and moves rapidly only above the material.
  std::vector<misc::krAutoPointer<CContour>> Link() {
    // Built at this moment from the parameters, so that changes a test made to the clearance type,
    // height or radius after constructing the Job still count.
    const krClearanceBody clearance(params.GetLinkParams(), enclosed, kToolRadius);
    krCartesianLinker linker(params, 2 * kToolRadius, collisions, clearance, kMaterial);
    linker.SetSharpTurn(sharpTurn, 1);
    if (leadsToSides) linker.LeadToSides();
    const krToolOutline outline{C5AxisTool(mill)};
    // With isSolid unset the function answers no for all points. With it set, it answers by the
    // shape of the uncut blank, whatever the cuts have removed.
    if (blank)
      linker.SetBlank(*blank, outline, [&](const Point& p) { return isSolid && blank->IsInside(p); });
    if (rest) linker.SetRest(*rest, outline);
    // Without a blank the map stays empty, so the body below can be built either way and is only
    // handed over if the test asks for it.
    const krBlankMap map = blank ? krBlankMap(*blank) : krBlankMap();
    const krBodyInStock body(map, outline, {});
    if (keepsOutOfStock) linker.KeepOutOfStock(body);
    // The linker changes the lists of cuts themselves: links are put in between, and cuts it can't
    // reach are taken out. Hence the path is read from the same lists afterwards.
    hasLeftOut = linker.LinkReachableCuts(cuts, progress);
    enclosedPlace = linker.GetEnclosedPlace();
    std::vector<misc::krAutoPointer<CContour>> path;
    for (const pass& p : cuts.GetPassList()) {
      for (const slice& s : p.GetSliceList())
        path.insert(path.end(), s.GetContList().begin(), s.GetContList().end());
    }
    // Kept across contours, so that the join from the end of one to the beginning of the next is
    // looked at like any other move.
    const CIntersectionPoint* last = nullptr;
    for (const auto& contour : path) {
      if (last) {
        // Contours must meet exactly but for rounding. A gap would be a move that nobody has
        // checked for collisions.
        EXPECT_LT(Distance(last->position, contour->points.front().position), 1e-9);
      }
      for (const CIntersectionPoint& point : contour->points) {
        if (last) CheckMove(*last, point);
        last = &point;
      }
    }
    return path;
  }

  static void CheckMove(const CIntersectionPoint& from, const CIntersectionPoint& to) {
    // Looks at nine places on the straight move, both ends included: 0.125 is exact in binary, so
    // t reaches 1 without rounding.
    for (double t = 0; t <= 1; t += 0.125) {
      const Point p = from.position + (to.position - from.position) * t;
      // The flag at a point belongs to the move that leads to it, and means rapid motion.
      if (to.markFlag) {
        EXPECT_GT(p.z, kMaterial);
      }
      // Takes the tool as an upright cylinder round its tip. Below the post's top at 20 the tip
      // must stay more than 8 + 5 - 0.1 = 12.9 from the axis. The 0.1 admits cuts that lie
      // slightly in the post, such as one at 12.92 further down.
      if (p.z < kPostHeight) {
        EXPECT_GT(std::hypot(p.x, p.y), kPostRadius + kToolRadius - 0.1);
      }
    }
  }

  // The outline begins and ends on the axis, so turning it gives a closed body: a table of radius
  // 80 from z = -5 to 0, and the post on it up to 20.
  const krClearanceBody::Mesh part =
      misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::krMeshFactory::CreateRevolvedMesh(
          measures::krUnitsFactory::Metric,
          cadcam::kr2dPolyLine<double>(
              {{0, -5}, {80, -5}, {80, 0}, {kPostRadius, 0}, {kPostRadius, kPostHeight}, {0, kPostHeight}}),
          0.01, cadcam::krRevolutionAxis::Z));
  // Initialized from part, so it must be declared after it.
  std::vector<krClearanceBody::Mesh> enclosed{part};
  kr5axParams params{measures::krUnitsFactory::Metric};
  // Collisions are looked for with an end mill, while the outline for blank and rest comes from
  // mill below. Tests in which both must be the same tool replace collisions, and then have to add
  // again those meshes that still matter.
  krLinkCollisionUtils collisions{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()),
                                  0.01};
  std::optional<krTurnedBlank> blank, rest;
  bool isSolid = false, keepsOutOfStock = false, leadsToSides = false;
  double sharpTurn = 0;
  misc::krAutoPointer<cadcam::krTool> mill =
      misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions());
  TPCuts cuts;
  Host progress;
  bool hasLeftOut = false;
  std::optional<CIntersectionPoint> enclosedPlace;
};

// -1 for cuts, 10 for leads.
std::vector<int> GetKinds(const std::vector<misc::krAutoPointer<CContour>>& path) {
  // Links give the number of their krTPLink type. In the lists of the tests 0 is an approach, 2 a
  // connection and 5 a retract, so {0, -1, 5} is one cut with a way in and a way out.
  std::vector<int> kinds;
  for (const auto& contour : path)
    kinds.push_back(contour->linkType      ? static_cast<int>(*contour->linkType)
                    : contour->sectionKind ? 10
                                           : -1);
  return kinds;
}

TEST(krCartesianLinker, StaysDownOnlyWhereNothingIsInTheWay) {
  // Staying down takes one connection between the cuts. Going up takes three links: retract,
  // connection above, approach.
  const std::vector<int> kDown{krTPLink::Approach, -1, krTPLink::Connection, -1, krTPLink::Retract};
  const std::vector<int> kUp{krTPLink::Approach, -1, krTPLink::Retract, krTPLink::Connection,
                             krTPLink::Approach, -1, krTPLink::Retract};
  const struct {
    const char* name;
    Action action;
    Point next;
    std::vector<int> kinds;
  } cases[] = {
      {"direct", Action::ActionGapDirect, {-20, 30, 0}, kDown},
      {"blended", Action::ActionGapBlendSpline, {-20, 30, 0}, kDown},
      {"the post is in the way", Action::ActionGapDirect, {20, 0, 0}, kUp},
      {"the table is in the way", Action::ActionGapDirect, {-20, 30, -1}, kUp},
      {"over the plane", Action::ActionGapRapidPlane, {-20, 30, 0}, kUp},
      {"cuts that meet", Action::ActionGapRapidPlane, {-20, 0, 0}, {0, -1, -1, 5}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job;
    krGapsAlongCut& gaps = job.params.GetLinkParams().GetGapsAlongCut();
    // 500 percent of the tool's diameter is 50. The gaps here are 30 to 40 long, so all count as
    // small and the action set below decides.
    gaps.GetGapSize().SetPercent(500);
    gaps.GetSmallMoveHandling().SetAction(c.action);
    // The first cut ends at (-20, 0, 0). From there the straight way to (20, 0, 0) runs through
    // the post, and a way to z = -1 ends below the table's top. Cuts that meet need no link, even
    // if the action is to go up.
    job.AddCut({-60, 0, 0}, {-20, 0, 0});
    job.AddCut(c.next, c.next + Point(0, 20, 0));
    EXPECT_EQ(c.kinds, GetKinds(job.Link()));
  }
}

// The straight way between two cuts on a cylinder leads through it.
TEST(krCartesianLinker, StaysDownOnALayerThatBulges) {
  // Both ball centers lie 20.02 from the axis, 0.4 radians apart. Halfway on the straight line
  // between them the distance is 20.02 * cos(0.2) = 19.62, so the ball would sink 0.38 into the
  // cylinder. The expected connection must therefore bend outwards, although the action is a
  // direct one.
  constexpr double kRadius = 15;
  Job job;
  // Replaces the end mill, as the place computed below is right for a ball only. The part is
  // dropped with it, which does no harm as the ring stands above the post's top.
  job.collisions = krLinkCollisionUtils(job.mill, 0.01);
  job.AddRing(0, kRadius, 22, 36);
  krGapsAlongCut& gaps = job.params.GetLinkParams().GetGapsAlongCut();
  gaps.GetSmallMoveHandling().SetAction(Action::ActionGapDirect);
  for (const double angle : {0.0, 0.4}) {
    const Point out(std::cos(angle), std::sin(angle), 0), axis = (out + Point(0, 0, 1)).Normalized();
    // Goes from the axis out to the ball's center, 0.02 off the wall, then back along the leaning
    // tool axis by the radius to the tip.
    const Point place = out * (kRadius + kToolRadius + 0.02) - axis * kToolRadius;
    job.AddCut(place + Point(0, 0, 27), place + Point(0, 0, 31));
    for (CIntersectionPoint& point :
         job.cuts.GetPassList().back().GetSliceList().back().GetContList().back()->points) {
      point.toolAxis = CIntersectionPoint::Vector(axis);
      point.normal = CIntersectionPoint::Vector(out);
    }
  }
  EXPECT_EQ((std::vector<int>{krTPLink::Approach, -1, krTPLink::Connection, -1, krTPLink::Retract}),
            GetKinds(job.Link()));
}

// Under a ceiling that the tool's end would meet on its way along the axis.
TEST(krCartesianLinker, LeavesALeaningAxisWhereItWouldTouch) {
  // The tool leans by 45 degrees towards the middle. From a tip at (-70, 5) its 90 of length end
  // near x = -6.4, z = 68.6, below the disc, and a move along the axis would carry that end up
  // against it. The kinds tell how the linker gets out: a leading or closing 2 means that it
  // leaves the axis in the air, a double 0 or 5 that it needs a further piece near the cut.
  const struct {
    double height, radius;  // of the ceiling
    std::vector<int> kinds;
  } cases[] = {
      {100, 10, {2, 0, -1, 5, 2, 0, -1, 5, 2}},
      {76, 5, {2, 0, -1, 5, 2, 0, -1, 5, 2}},           // so near that the tool must lean aside at once
      {100, 200, {0, 0, -1, 5, 5, 2, 0, 0, -1, 5, 5}},  // so wide that it must lie down
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.radius);
    Job job;
    job.AddRing(0, c.radius, c.height, c.height + 5);
    job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(
        Action::ActionGapRapidPlane);
    job.AddCut({-70, -5, 5}, {-70, 0, 5});
    job.AddCut({-74, 0, 5}, {-74, 5, 5});
    for (const auto& cut : job.cuts.GetPassList().front().GetSliceList().front().GetContList()) {
      for (CIntersectionPoint& point : cut->points) point.toolAxis = {std::sqrt(0.5), 0, std::sqrt(0.5)};
    }
    const auto path = job.Link();
    EXPECT_EQ(c.kinds, GetKinds(path));
    for (const auto& contour : path) {
      // Cuts and the moves across in between aren't held to the limit on turning, approaches and
      // retracts are.
      if (!contour->linkType || *contour->linkType == krTPLink::Connection) continue;
      EXPECT_FALSE(contour->points.front().isColliding);
      // On a long turn each machine would take the tool another way than the one that is free.
      for (size_t i = 1; i < contour->points.size(); ++i) {
        // The dot product of two unit axes is the cosine of the angle between them, so greater
        // means less turning. The 0.01 degrees allow for rounding.
        EXPECT_GT(contour->points[i - 1].toolAxis.Dot(contour->points[i].toolAxis),
                  std::cos((job.params.GetMaxAngleChange() + 0.01) * mathdef::kDegToRad));
      }
    }
    for (const auto& contour : path) EXPECT_FALSE(job.collisions.IsCollide(*contour));
  }
}

// The ball came in from the side, and has no room on its way up, while its neck has.
TEST(krCartesianLinker, MovesABallOnAThinNeckFromUnderAnOverhang) {
  Job job;
  cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
  // The flutes are made so short that the thin neck begins right above the ball. Mill and
  // collision tool are the same here, because the neck is what makes the way out possible.
  dimensions.fluteLength = 9;
  const auto mill = misc::MakeAutoPointer<cadcam::krLolMill>(dimensions, 4);
  job.collisions = krLinkCollisionUtils(mill, 0.01);
  // The ball spans 65 to 75 from the axis and the overhang reaches out to 67.8, so 2.8 of the ball
  // lie below it. Straight up it would hit the overhang at 15, thus it has to move outwards first.
  job.AddRing(0, 67.8, 15, 35);
  job.AddCut({-70, -5, 2}, {-70, 5, 2});
  for (const auto& contour : job.Link()) {
    EXPECT_FALSE(contour->points.front().isColliding);
    EXPECT_FALSE(job.collisions.IsCollide(*contour));
  }
}

// Its cuts have cleared all round it, but for ridges that longer flutes would have taken.
TEST(krCartesianLinker, FeedsABallOnAThinNeckOutOfTheBlank) {
  constexpr double kTop = 25;
  Job job;
  cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
  dimensions.fluteLength = 9;
  job.mill = misc::MakeAutoPointer<cadcam::krLolMill>(dimensions, 4);
  job.collisions = krLinkCollisionUtils(job.mill, 0.01);
  job.AddRing(0, 67.8, 15, 35);
  // A blank is given by its axis, here through the origin, and a closed outline of radius and
  // height.
  job.blank = {{Point(), Point(0, 0, 1)},
               cadcam::kr2dPolyLine<double>({{0, 0}, {90, 0}, {90, kTop}, {0, kTop}, {0, 0}})};
  // Twelve layers from z = 25 down to 3, each with eight cuts from x = -88 to -74. They clear the
  // room beside the last cut, which lies at x = -70 next to the overhang.
  for (double z = kTop; z > 2; z -= 2) {
    for (double x = -88; x <= -73; x += 2) job.AddCut({x, -15, z}, {x, 15, z});
  }
  job.AddCut({-70, -5, 2}, {-70, 5, 2});
  const CIntersectionPoint* last = nullptr;
  for (const auto& contour : job.Link()) {
    EXPECT_FALSE(contour->points.front().isColliding);
    for (const CIntersectionPoint& place : contour->points) {
      // The cross product with the unit axis leaves the part of the move that goes sideways. Moves
      // along the axis stay below 0.1 and may be rapid inside the blank.
      const bool isAside =
          last && Point(last->toolAxis).Cross(place.position - last->position).Length() > 0.1;
      if (place.markFlag && isAside) {
        // Measured at the ball's center, one radius up the axis from the tip. The blank here is
        // the uncut one, so sideways rapid motion is accepted only where there has never been
        // material.
        EXPECT_FALSE(job.blank->IsInside(last->position + Point(last->toolAxis) * kToolRadius));
        EXPECT_FALSE(job.blank->IsInside(place.position + Point(place.toolAxis) * kToolRadius));
      }
      last = &place;
    }
  }
}

// Rapid moves end above the layer of material round a cut, however far the tool leans over.
TEST(krCartesianLinker, FeedsThroughTheMaterialWithALeaningTool) {
  for (const double degrees : {0, 45, 80}) {
    SCOPED_TRACE(degrees);
    Job job;
    job.params.GetLinkParams().SetApproachFeedPlaneIncremental(0.5);
    job.AddCut({-60, 0, 60}, {-60, 20, 60});
    const auto& cut = job.cuts.GetPassList().front().GetSliceList().front().GetContList().front();
    const double angle = degrees * mathdef::kDegToRad;
    for (CIntersectionPoint& point : cut->points) {
      point.toolAxis = {-std::sin(angle), 0, std::cos(angle)};
      point.normal = {0, 0, 1};
    }
    // The cut at 60 lies above the usual plane at 40, so the plane has to go up.
    job.params.GetLinkParams().SetClearancePlaneHeight(100);
    const auto path = job.Link();
    ASSERT_EQ((std::vector<int>{0, -1, 5}), GetKinds(path));
    const std::vector<CIntersectionPoint>& points = path.front()->points;
    // The start, the end of the rapid move, and the beginning of the cut, which is reached at
    // feed.
    ASSERT_EQ(3, points.size());
    EXPECT_TRUE(points[1].markFlag);
    EXPECT_FALSE(points[2].markFlag);
    // The layer counts by its full thickness upwards, the feed distance along the tool. So the
    // height is 62.5 for an upright tool, 62.35 at 45 degrees and 62.09 at 80.
    EXPECT_NEAR(60 + kMaterial + 0.5 * std::cos(angle), points[1].position.z, 1e-6);
  }
}

// Nearly flat on the layer, the tool goes up over what the next cuts remove.
TEST(krCartesianLinker, FeedsOverWhatLaterCutsRemove) {
  // The middle cut ends at (-30, 0, 60) and the tool leans towards +x, over x = 0. If the next cut
  // removes material there, the tool must feed 30 to get to it and one radius of 5 to get past it.
  // In the other cases the next cut isn't in the way and the ordinary feed distance of 5 is
  // enough.
  const struct {
    const char* name;
    double degrees;
    Point next;
    double feedWay;
  } cases[] = {
      {"in its way", 88, {0, -10, 60}, 30 + kToolRadius},      {"beside its way", 88, {0, 20, 60}, 5},
      {"on the layer below", 88, {0, -10, 60 - kMaterial}, 5}, {"behind it", 88, {-60, -10, 60}, 5},
      {"above it an upright tool", 0, {0, -10, 60}, 5},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job;
    job.params.GetLinkParams().SetClearancePlaneHeight(100);
    job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(
        Action::ActionGapRapidPlane);
    job.AddCut({0, -20, 60}, {0, 0, 60});  // done before: it isn't in the way any more
    job.AddCut({-30, -20, 60}, {-30, 0, 60});
    job.AddCut(c.next, c.next + Point(0, 20, 0));
    const double angle = c.degrees * mathdef::kDegToRad;
    for (const auto& cut : job.cuts.GetPassList().front().GetSliceList().front().GetContList()) {
      for (CIntersectionPoint& point : cut->points) {
        point.toolAxis = {std::sin(angle), 0, std::cos(angle)};
        point.normal = {0, 0, 1};
      }
    }
    const auto path = job.Link();
    ASSERT_EQ((std::vector<int>{0, -1, 5, 2, 0, -1, 5, 2, 0, -1, 5}), GetKinds(path));
    // Number 6 in the list is the retract of the middle cut, the one whose way may lead over the
    // cut that follows.
    const std::vector<CIntersectionPoint>& way = path[6]->points;
    ASSERT_EQ(3, way.size());
    EXPECT_FALSE(way[1].markFlag);
    EXPECT_TRUE(way[2].markFlag);
    EXPECT_NEAR(c.feedWay, Distance(way[0].position, way[1].position), 0.1);
  }
}

// Where a roughing job has cut the layer above, the tool comes down in rapid motion, and nowhere else.
TEST(krCartesianLinker, FeedsThroughWhatEarlierCutsLeft) {
  // The blank reaches up to 30 and out to 70. The first two cuts lie on top of each other, at z =
  // 20 and 18, so the second finds the upper layer gone.
  constexpr double kTop = 30, kAbove = 0.5;
  Job job;
  job.params.GetLinkParams().SetApproachFeedPlaneIncremental(kAbove);
  job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(Action::ActionGapRapidPlane);
  job.blank = {{Point(), Point(0, 0, 1)},
               cadcam::kr2dPolyLine<double>({{0, 0}, {70, 0}, {70, kTop}, {0, kTop}, {0, 0}})};
  job.AddCut({-60, 0, 20}, {-20, 0, 20});
  job.AddCut({-60, 0, 20 - kMaterial}, {-20, 0, 20 - kMaterial});
  job.AddCut({-40, 8, 20 - kMaterial}, {-20, 8, 20 - kMaterial});  // half beside them
  job.AddCut({-77, 0, 20 - kMaterial}, {-20, 0, 20 - kMaterial});  // comes from beside the blank
  std::vector<double> ends;
  for (const auto& contour : job.Link()) {
    // Cuts have no link type and are passed over here as well.
    if (contour->linkType != krTPLink::Approach) continue;
    ASSERT_EQ(3, contour->points.size());
    EXPECT_TRUE(contour->points[1].markFlag);
    EXPECT_FALSE(contour->points[2].markFlag);
    ends.push_back(contour->points[1].position.z);
  }
  ASSERT_EQ(4, ends.size());
  // Nothing is cut yet, so rapid motion ends above the blank's top: from about 30.5 up to 31.75,
  // as the linker may stop somewhat early but hardly later.
  EXPECT_NEAR(kTop + kAbove + 0.125 * kToolRadius, ends[0], 0.126 * kToolRadius);
  // The first cut has cleared down to 20, so the tool may come down rapidly to 20.5, which is its
  // own depth of 18 plus the layer of 2 and the feed distance.
  EXPECT_NEAR(20 + kAbove, ends[1], 1e-9);
  // The cut at y = 8 spans 3 to 13, and the cuts before it cleared up to 5. The rest still stands
  // at full height.
  EXPECT_NEAR(kTop + kAbove, ends[2], 0.5 * kToolRadius);  // the ball's side meets the edge
  // At x = -77 the tool's side is at 72, beside the blank. The layer of 2 above the cut still
  // counts, hence 20.5 and not less.
  EXPECT_NEAR(20 + kAbove, ends[3], 1e-9);
}

// Its side would leave marks on what it has cut. A little beside the post it moves as anywhere else.
TEST(krCartesianLinker, SlidesAlongWallsAtFeedOnly) {
  // With the tip at 15 the ball's center is level with the post's top at 20, and nothing above it
  // touches the wall any more. Feeding may end there instead of at the clearance.
  constexpr double kFeedWay = 5, kPast = kPostHeight - kToolRadius;  // its ball is thinner below
  // Up to 0.005 from the wall the tool counts as sliding along it and feeds up to 15. From 0.03 on
  // it uses the ordinary 5.
  for (const auto& [room, highest] :
       {std::pair(0.0, kPast), {0.005, kPast}, {0.03, kFeedWay}, {3.0, kFeedWay}}) {
    SCOPED_TRACE(room);
    Job job;
    // Finer than in other tests, because distances of a few thousandths decide here. The part
    // comes back with an offset of one tolerance instead of 2.5.
    job.collisions = krLinkCollisionUtils(job.mill, 0.25 * job.params.GetCutTolerance());
    job.collisions.AddMeshes({job.part}, -job.params.GetCutTolerance());
    job.params.GetLinkParams().SetRetractFeedPlaneIncremental(kFeedWay);
    // An approach adds the layer of 2 to its feed distance, a retract doesn't. Taking it off here
    // makes both end at 5 above the cut.
    job.params.GetLinkParams().SetApproachFeedPlaneIncremental(kFeedWay - kMaterial);
    job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(
        Action::ActionGapRapidPlane);
    const double aside = kPostRadius + kToolRadius + room;
    job.AddCut({aside, -20, 0}, {aside, 0, 0});
    // Lies 0.001 lower, so that the cuts don't meet exactly. Otherwise there would be no links
    // between them at the post to look at.
    job.AddCut({aside, 0, -0.001}, {aside, 20, -0.001});
    const auto path = job.Link();
    ASSERT_EQ((std::vector<int>{0, -1, 5, 2, 0, -1, 5}), GetKinds(path));
    // The first cut begins at y = -20, well away from the wall, so its approach isn't lengthened.
    EXPECT_NEAR(path[0]->points[1].position.z, kFeedWay, 0.01) << "far from the post";
    EXPECT_NEAR(path[2]->points[1].position.z, highest, 1.5);
    EXPECT_NEAR(path[4]->points[1].position.z, highest, 1.5);
  }
}

// A cut reaches below what an earlier job may have left, and its shank runs into that.
TEST(krCartesianLinker, FeedsThroughWhatOtherJobsMayHaveLeft) {
  constexpr double kLow = 20, kTop = 30;
  Job job;
  // What may be left is a disc between 20 and 30. The tip cuts below it at 0, while the shank at x
  // = -40 stands right in it.
  job.rest = {{Point(), Point(0, 0, 1)},
              cadcam::kr2dPolyLine<double>({{0, kLow}, {50, kLow}, {50, kTop}, {0, kTop}, {0, kLow}})};
  // The tool can leave the disc only upwards, so it feeds until its tip has passed 30. At x = -70
  // its side is 15 away from the rim and it need not feed that far.
  job.AddCut({-40, 0, 0}, {-40, 20, 0});
  job.AddCut({-70, 0, 0}, {-70, 20, 0});  // beside it
  std::vector<double> highestFeeds;
  for (const auto& contour : job.Link()) {
    if (contour->linkType != krTPLink::Approach && contour->linkType != krTPLink::Retract) continue;
    double highest = 0;
    for (size_t i = 1; i < contour->points.size(); ++i) {
      // A move is at feed if its end isn't marked. Both its ends count, as an approach is highest
      // at its start and a retract at its end.
      if (!contour->points[i].markFlag)
        highest = std::max({highest, contour->points[i - 1].position.z, contour->points[i].position.z});
    }
    highestFeeds.push_back(highest);
  }
  ASSERT_EQ(highestFeeds.size(), 4);
  // Two links for each cut, in the order of the path: 0 and 1 belong to the cut inside the disc, 2
  // and 3 to the one beside it.
  for (const size_t i : {0, 1}) {
    EXPECT_GE(highestFeeds[i], kTop - 0.1);
    EXPECT_LT(highestFeeds[i], kTop + 2 * kToolRadius);
  }
  for (const size_t i : {2, 3}) EXPECT_LT(highestFeeds[i], kLow);
}

// The ball comes down beside a bar whose rim it meets anywhere between its tip and its side.
TEST(krCartesianLinker, RapidMovesEndAboveTheRimOfTheBlank) {
  constexpr double kBar = 60, kTop = 21;
  // Nine distances from 0.5 to 4.5 between the tool's axis and the bar's side. The farther out,
  // the higher on the ball the rim touches it.
  for (double aside = 0.5; aside < kToolRadius; aside += 0.5) {
    Job job;
    job.params.GetLinkParams().SetApproachFeedPlaneIncremental(0.5);
    job.blank = {{Point(), Point(0, 0, 1)},
                 cadcam::kr2dPolyLine<double>({{0, 0}, {kBar, 0}, {kBar, kTop}, {0, kTop}, {0, 0}})};
    job.AddCut({-kBar - aside, 0, 20 - kMaterial}, {-20, 0, 20 - kMaterial});
    const auto way = job.Link().front();
    ASSERT_EQ(3, way->points.size());
    ASSERT_TRUE(way->points[1].markFlag);
    const Point center = way->points[1].position + Point(0, 0, kToolRadius);
    // Distance from the ball's center to the rim, or to the side if the center is below the top.
    // At 0.5 aside the tip must be no lower than 20.98, above the 20.5 that layer and feed
    // distance alone would give. At 3 aside 20 would do.
    const double toRim = std::hypot(aside, std::max(0.0, center.z - kTop));
    EXPECT_GT(toRim, kToolRadius - 0.01) << aside;
  }
}

// Flutes that are shorter than the layers are thick leave something between these, however wide the shank is.
TEST(krCartesianLinker, FeedsUpThroughWhatShortFlutesLeft) {
  // From the tip at 5, flutes of 20 reach up to 25 and take all up to the upper layer. Flutes of 8
  // end at 13 and leave stock between 13 and 20, so the tool must feed the 15 up to the upper cut.
  constexpr double kUpper = 20, kLower = 5, kAbove = 0.5;
  const struct {
    double fluteLength, shank, start;  // of the cut on the lower layer
    double feedWay;
  } cases[] = {
      {20, 7, -60, kAbove},  {8, 7, -60, kUpper - kLower}, {8, 10, -60, kUpper - kLower},
      {20, 14, -60, kAbove},  // only the shank stands in what is left, and has been there
      {8, 7, 10, kAbove},     // where the job has no cut above
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.fluteLength << ", shank " << c.shank << " from " << c.start);
    Job job;
    cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
    dimensions.fluteLength = c.fluteLength;
    // The shoulder begins where the flutes end, so the shank width given here applies from there
    // on.
    job.mill = misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions.WithShoulder(c.shank, c.fluteLength));
    krLinkParams& links = job.params.GetLinkParams();
    links.SetRetractFeedPlaneIncremental(kAbove);
    links.GetGapsAlongCut().GetSmallMoveHandling().SetAction(Action::ActionGapRapidPlane);
    job.blank = {{Point(), Point(0, 0, 1)},
                 cadcam::kr2dPolyLine<double>({{0, 0}, {70, 0}, {70, 30}, {0, 30}, {0, 0}})};
    job.AddCut({-60, 20, kUpper}, {-30, 20, kUpper});
    job.AddCut({c.start, 20, kLower}, {c.start + 20, 20, kLower});
    const auto path = job.Link();
    // The last contour is the retract of the lower cut: where it begins, where feeding ends, and
    // where rapid motion ends.
    const std::vector<CIntersectionPoint>& way = path.back()->points;
    ASSERT_EQ(3, way.size());
    EXPECT_FALSE(way[1].markFlag);
    EXPECT_TRUE(way[2].markFlag);
    EXPECT_NEAR(c.feedWay, Distance(way[0].position, way[1].position), 0.25 * kToolRadius);
  }
}

// The cut has run the arbor into the blank, twice: with its rim, or only between rim and shank.
TEST(krCartesianLinker, FeedsWhileAnyPartOfTheToolIsInSolidStock) {
  // The arbor begins 20 above the tip. In a cut at 3 its lower face is at 23, that is 7 below the
  // blank's top.
  constexpr double kTop = 30, kTip = 3, kShank = 20;
  for (const double outer : {25, 5}) {
    SCOPED_TRACE(outer);
    Job job;
    cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
    dimensions.fluteLength = dimensions.shoulderLength = kShank;
    dimensions.arbor = cadcam::CreateCylindricalArbor(80, 30, dimensions.units);
    job.mill = misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions);
    job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(
        Action::ActionGapRapidPlane);
    const Point middle(40, 0, 0);
    job.blank = {{middle, Point(0, 0, 1)},
                 cadcam::kr2dPolyLine<double>({{0, 0}, {outer, 0}, {outer, kTop}, {0, kTop}, {0, 0}})};
    // The blank counts as solid wherever its outline is, although the arbor has been there before.
    job.isSolid = true;
    // The flutes stay 12 away from the blank, so that only the arbor above gets into it. Its
    // radius of 40 reaches over the far side of the thin blank, and ends inside the wide one.
    const double aside = outer + kToolRadius + 12;
    job.AddCut({40, aside, kTip}, {42, aside, kTip});
    // The same cut again: the way the first one has made must not tempt the second into rapid
    // motion.
    job.AddCut({40, aside, kTip}, {42, aside, kTip});
    const auto path = job.Link();
    const CIntersectionPoint* last = nullptr;
    for (const auto& contour : path) {
      for (const CIntersectionPoint& place : contour->points) {
        if (last && place.markFlag) {
          // The lower end of a rapid move decides. With it the arbor's face must be at the top of
          // 30 or above, but for 0.2, so the tip has to be higher than 9.8.
          EXPECT_GT(std::min(last->position.z, place.position.z) + kShank, kTop - 0.2);
        }
        last = &place;
      }
    }
  }
}

// Both cuts lie beside the blank, which is higher than the flutes or not.
TEST(krCartesianLinker, StaysDownOnlyWhereTheShankIsClearOfStock) {
  // The flutes reach from 3 up to 15. Over a blank of height 10 nothing but flutes goes through
  // it, and the tool stays down. At 30 the shank would run into stock, so it has to go up.
  for (const auto& [top, kinds] :
       {std::pair(10.0, std::vector{0, -1, 2, -1, 5}), {30.0, {0, -1, 5, 2, 0, -1, 5}}}) {
    SCOPED_TRACE(top);
    Job job;
    cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
    dimensions.fluteLength = 12;
    job.mill = misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions);
    // The gap from y = -20 to 20 is 40, far more than the tool's diameter, so the handling for
    // large moves decides.
    job.params.GetLinkParams().GetGapsAlongCut().GetLargeMoveHandling().SetAction(Action::ActionGapDirect);
    job.blank = {{Point(40, 0, 0), Point(0, 0, 1)},
                 cadcam::kr2dPolyLine<double>({{0, 0}, {10, 0}, {10, top}, {0, top}, {0, 0}})};
    job.keepsOutOfStock = true;
    job.AddCut({40, -40, 3}, {40, -20, 3});
    job.AddCut({40, 20, 3}, {40, 40, 3});
    EXPECT_EQ(kinds, GetKinds(job.Link()));
  }
}

// Under a ceiling it turns outwards on its way: above what stands beside the cut, or if the ceiling is too
// low for that, through it.
TEST(krCartesianLinker, MovesRapidlyOnlyOutsideOfWhatStandsBesideTheCut) {
  // In the cut at 2 the tool ends at 92. Below a ceiling at 122 it can rise by 30, well over the
  // stock at 15, and turn there. Below 102.5 it can rise by 10.5 at most, to 12.5, so it must turn
  // inside the stock, which takes an extra piece at feed on either side.
  constexpr double kTop = 15;
  const struct {
    double ceiling;
    std::vector<int> kinds;
  } cases[] = {{122, {2, 0, -1, 5, 2}}, {102.5, {2, 0, 0, -1, 5, 5, 2}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.ceiling);
    Job job;
    job.params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
    job.AddRing(0, 75, c.ceiling, c.ceiling + 3);
    job.blank = {{Point(), Point(0, 0, 1)},
                 cadcam::kr2dPolyLine<double>({{0, 0}, {70, 0}, {70, kTop}, {0, kTop}, {0, 0}})};
    job.AddCut({50, -5, 2}, {50, 5, 2});
    const auto path = job.Link();
    EXPECT_EQ(c.kinds, GetKinds(path));
    const CIntersectionPoint* last = nullptr;
    for (const auto& contour : path) {
      EXPECT_FALSE(contour->points.front().isColliding);
      for (const CIntersectionPoint& place : contour->points) {
        // Only rapid moves are sampled. Without a last point, or at feed, the loop doesn't run.
        for (double t = 0; last && place.markFlag && t <= 1; t += 0.125) {
          const Point p = last->position + (place.position - last->position) * t;
          EXPECT_FALSE(p.x > 51 && job.blank->IsInside(p));  // beside the hole that the tool has made
        }
        last = &place;
      }
    }
  }
}

// On its usual way out from under the ceiling the tool would lean its shank against a pin of stock.
TEST(krCartesianLinker, LeavesItsAxisWhereTheShankIsClearOfStock) {
  constexpr double kTop = 25;
  // Both ceilings are run with and without the check against stock, to show that it is this check
  // that makes the difference.
  for (const auto& [ceiling, keepsOut] :
       {std::pair(102.5, false), {102.5, true}, {108, false}, {108, true}}) {
    SCOPED_TRACE(ceiling);
    Job job;
    cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
    // The shank begins at 10, so most of the pin of height 25 faces the shank and not the flutes.
    // The pin's near side is at x = 56, only 1 from the tool's side.
    dimensions.fluteLength = 8;
    job.mill = misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions);
    job.params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
    job.AddRing(0, 75, ceiling, ceiling + 3);
    job.blank = {{Point(60, 0, 0), Point(0, 0, 1)},
                 cadcam::kr2dPolyLine<double>({{0, 0}, {4, 0}, {4, kTop}, {0, kTop}, {0, 0}})};
    job.isSolid = true;
    job.keepsOutOfStock = keepsOut;
    job.AddCut({50, -1, 2}, {50, 1, 2});
    EXPECT_FALSE(krCartesianLinker::IsAnyColliding(job.Link()));
    const krBlankMap blank(*job.blank);
    const krToolOutline outline{C5AxisTool(job.mill)};
    // Has to come after Link, which has put the links into job.cuts, so that the contours checked
    // here are the whole path.
    krShrinkingStock stock(blank, outline, GetContours(job.cuts));
    // Without keeping out, the body must be found in stock. This proves that the job really has
    // the problem that the other runs avoid.
    EXPECT_NE(krBodyInStock(blank, outline, {}).Occurs(job.cuts, stock, job.progress), keepsOut);
  }
}

// The arc is always set up, and isUsed decides whether it is run. Its diameter is 10 percent of
// the tool's, which is 1, so it hardly needs any room.
krLeadController MakeShortLead(bool isUsed) {
  krLeadParams arc(measures::krUnitsFactory::Metric);
  arc.SetType(krLeadParams::Type::VerticalTangArc);
  arc.SetArcDiaOverToolDia(10);
  krLeadController lead(arc);
  lead.SetIsUsed(isUsed);
  return lead;
}

// The tool lies on its side, below something that leaves no room for an arc up from the surface.
TEST(krCartesianLinker, ArcsComeFromTheSideWhereTheyMay) {
  using Type = krLeadParams::Type;
  // An arc of radius 5 rises from the surface by 5, or runs in along the tool's axis by 5. Under
  // the ring only the second fits, and only if leads to the sides are allowed, otherwise there is
  // no lead. The fifth case runs the cut the other way, which must not change the side it comes
  // from.
  const struct {
    Type type;
    bool leadsToSides, hasRing, hasLead;
    double start = -5;  // of the cut, which runs to the other side
  } cases[] = {{Type::TangentialArc, false, false, true},  {Type::TangentialArc, false, true, false},
               {Type::TangentialArc, true, false, true},   {Type::TangentialArc, true, true, true},
               {Type::TangentialArc, true, true, true, 5}, {Type::VerticalTangArc, true, true, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << static_cast<int>(c.type) << c.leadsToSides << c.hasRing << c.start);
    Job job;
    job.leadsToSides = c.leadsToSides;
    job.params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
    // Wide enough to lie outside of the ring, whose radius is 100.
    job.params.GetLinkParams().SetClearanceRadius(120);
    // The lying tool reaches up to 10 and the ring begins at 11, so there is 1 left above it.
    if (c.hasRing) job.AddRing(0, 100, 5 + kToolRadius + 1, 25);
    krLeadParams arc(measures::krUnitsFactory::Metric);
    arc.SetType(c.type);
    arc.SetArcDiaOverToolDia(100);
    arc.SetArcSweep(90);
    krLeadController lead(arc);
    lead.SetIsUsed(true);
    job.params.GetLinkParams().GetFirstEntry().SetLeadController(lead);
    job.AddCut({-70, c.start, 5}, {-70, -c.start, 5});
    for (CIntersectionPoint& point :
         job.cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points) {
      point.toolAxis = {-1, 0, 0};
      point.normal = {0, 0, 1};
    }
    const auto path = job.Link();
    // Cuts and links have no section kind, so the first contour with one is the lead into the cut.
    const auto found =
        std::ranges::find_if(path, [](const auto& contour) { return contour->sectionKind.has_value(); });
    ASSERT_EQ(found != path.end(), c.hasLead);
    if (!c.hasLead) continue;
    EXPECT_FALSE(job.collisions.IsCollide(**found));
    const Point& start = (*found)->points.front().position;
    // Either the lead starts 5 higher and right above the cut, or at the same height and 5 farther
    // out, at x = -75.
    EXPECT_NEAR(start.z - 5, c.hasRing ? 0 : kToolRadius, 0.01);
    // Never from deeper down, where the next cuts are still to be made.
    EXPECT_NEAR(-70 - start.x, c.hasRing ? kToolRadius : 0, 0.01);
  }
}

// It ends under a ceiling right above the tool, maybe with a short way out. Cuts that lie a little too deep
// must not hide the ceiling.
TEST(krCartesianLinker, GoesBackAlongACutThatEndsWithoutRoomAboveIt) {
  const struct {
    bool hasLead;
    double depth;  // in the table, beyond what links may have
  } cases[] = {{false, 0}, {true, 0}, {false, 0.025}, {true, 0.025}};
  for (const auto& [hasLead, depth] : cases) {
    SCOPED_TRACE(testing::Message() << hasLead << " " << depth);
    Job job;
    // Links may sink 2.5 tolerances into the part. The cut goes beyond that by depth, so the tool
    // touches the table all along it, and this touch must not be mixed up with that of the
    // ceiling.
    const double z = depth > 0 ? -2.5 * job.params.GetCutTolerance() - depth : 0;
    krLeadInOutController leads(measures::krUnitsFactory::Metric);
    leads.SetLeadOutController(MakeShortLead(hasLead));
    krGapsAlongCut& gaps = job.params.GetLinkParams().GetGapsAlongCut();
    // Set for both sizes of gap, so that the lead out is run whichever of them applies.
    for (krMoveHandling* moves : {&gaps.GetSmallMoveHandling(), &gaps.GetLargeMoveHandling()})
      moves->SetMoveLeadController(leads);
    job.AddRing(0, 30, 95, 100);
    job.AddCut({-78, 0, z}, {-60, 0, z});
    const auto& cut = job.cuts.GetPassList().front().GetSliceList().front().GetContList().front();
    // Further points on the way to the middle. At x = -30 the tool ends at 90, with the ceiling
    // just 5 above it.
    for (const double x : {-50, -40, -30}) cut->AddTail({{x, 0, z}, {0, 0, 1}});
    job.AddCut({-78, 40, z}, {-78, 50, z});
    const auto path = job.Link();
    // Two retracts follow the first cut: one back along it at its own depth, the next one up. The
    // short lead out, if there is one, comes between cut and retract.
    std::vector<int> kinds{0, -1, 5, 5, 2, 0, -1, 5};
    if (hasLead) kinds.insert(kinds.begin() + 2, 10);
    ASSERT_EQ(kinds, GetKinds(path));
    // It goes back only as far as it must, and not to the beginning of the cut.
    EXPECT_LT(-78, path[2 + hasLead]->points.back().position.x);
    for (const auto& contour : path) {
      EXPECT_FALSE(contour->points.front().isColliding);
      EXPECT_FALSE(job.collisions.IsCollide(*contour));
    }
  }
}

// Also in the middle of the job, and into the first cut, maybe with a short way in.
TEST(krCartesianLinker, ComesDownFartherOnWhereACutBeginsWithoutRoomAboveIt) {
  for (const auto& [isFirst, hasLead] :
       {std::pair(true, false), {true, true}, {false, false}, {false, true}}) {
    SCOPED_TRACE(testing::Message() << isFirst << " " << hasLead);
    Job job;
    const krLeadController lead = MakeShortLead(hasLead);
    krLeadInOutController leads(measures::krUnitsFactory::Metric);
    leads.SetLeadInController(lead);
    krLinkParams& links = job.params.GetLinkParams();
    links.GetGapsAlongCut().GetLargeMoveHandling().SetMoveLeadController(leads);
    // The first entry has a lead of its own, apart from the gaps. Both are set, since the cut may
    // be the first one or a later one.
    links.GetFirstEntry().SetLeadController(lead);
    job.AddRing(0, 30, 95, 100);
    if (!isFirst) job.AddCut({-78, 40, 0}, {-78, 50, 0});
    job.AddCut({-30, 0, 0}, {-40, 0, 0});
    const auto& cut = job.cuts.GetPassList().back().GetSliceList().back().GetContList().back();
    // The cut begins under the ceiling and leads out of it, to x = -78. Somewhere on the way there
    // is room to come down.
    for (const double x : {-50, -60, -78}) cut->AddTail({{x, 0, 0}, {0, 0, 1}});
    const auto path = job.Link();
    for (const auto& contour : path) EXPECT_FALSE(job.collisions.IsCollide(*contour));
    // The path ends with the way back to the beginning, the lead if there is one, the cut and its
    // retract. So the way back is third from the end, or fourth with a lead.
    const size_t back = path.size() - 3 - hasLead;
    EXPECT_EQ(hasLead ? 10 : -1, GetKinds(path)[back + 1]);
    EXPECT_EQ(0, GetKinds(path)[back]);
    // The tool has come down beyond x = -40, and from there it goes to the beginning at feed.
    EXPECT_GT(-40, path[back]->points.front().position.x);
    for (const CIntersectionPoint& point : path[back]->points) EXPECT_FALSE(point.markFlag);
  }
}

// The holder stands right below a roof, which covers all of the cut and far more.
TEST(krCartesianLinker, ThreadsTheToolInAndOutBelowARoof) {
  Job job;
  // The tool ends at 90, so it has 2 to rise before it meets the roof. It must tilt and move out
  // step by step.
  job.AddRing(0, 60, 92, 100);
  job.AddCut({-40, -3, 0}, {-40, 3, 0});
  const auto path = job.Link();
  ASSERT_EQ((std::vector<int>{0, 0, -1, 5, 5}), GetKinds(path));
  EXPECT_FALSE(job.hasLeftOut);
  for (const auto& contour : path) {
    EXPECT_FALSE(contour->points.front().isColliding);
    EXPECT_FALSE(job.collisions.IsCollide(*contour));
  }
  // These are the pieces next to the cut, in and out, on which the tool winds its way below the
  // roof. They run at feed, and turn by no more than the allowed angle a move.
  for (const size_t i : {1, 3}) {
    const std::vector<CIntersectionPoint>& points = path[i]->points;
    for (const CIntersectionPoint& point : points) EXPECT_FALSE(point.markFlag);
    for (size_t k = 1; k < points.size(); ++k) {
      EXPECT_LT(mathdef::GetAngle3d(Point(points[k - 1].toolAxis), Point(points[k].toolAxis)),
                1.01 * job.params.GetMaxAngleChange() * mathdef::kDegToRad);
    }
  }
}

// The tool hangs down into a ditch. Its tip gets above the outer wall at once, but the holder stays behind
// it.
TEST(krCartesianLinker, LeavesOutCutsFromWhichOnlyTheTipGetsOut) {
  Job job;
  job.params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
  // Floor and wall make the ditch. The wall reaches from -40 up to 60, so a tip at 62 is above it
  // from the start.
  job.AddRing(0, 170, -41, -40);
  // Added to what the clearance encloses, so that the way out has to lead past the wall.
  job.enclosed.push_back(job.AddRing(170, 171, -40, 60));
  job.AddCut({-100, -3, 62}, {-100, 3, 62});
  job.AddCut({176, -3, 16}, {176, 3, 16});  // beyond the wall
  const auto& contours = job.cuts.GetPassList().front().GetSliceList().front().GetContList();
  // The axis points downwards: the tool's end lies about 45 farther out and 78 lower than the tip,
  // near z = -16 and behind the wall.
  for (CIntersectionPoint& point : contours.front()->points) point.toolAxis = {-0.5, 0, -0.8660254};
  for (CIntersectionPoint& point : contours.back()->points) point.toolAxis = {1, 0, 0};
  // The cuts themselves are free, so that a cut can be left out only for want of a way to it.
  for (const auto& contour : contours) EXPECT_FALSE(job.collisions.IsCollide(*contour));
  const auto path = job.Link();
  EXPECT_TRUE(job.hasLeftOut);
  EXPECT_EQ((std::vector<int>{0, -1, 5}), GetKinds(path));
  for (const auto& contour : path) EXPECT_FALSE(job.collisions.IsCollide(*contour));
}

// Towards its middle the roof is so low that the tool can only go back along its cut.
TEST(krCartesianLinker, ThreadsTheToolAtTheOtherEndOfACut) {
  const struct {
    double outer, inner;
    bool leadsIn;
  } cases[] = {{-180, -20, true}, {-180, -20, false}, {-156, -148, true}, {-156, -148, false}};
  for (const auto& [outer, inner, leadsIn] : cases) {
    SCOPED_TRACE(testing::Message() << inner << " " << leadsIn);
    Job job;
    // The roof has two steps. Farther out than 150 the tool has 2 above it, nearer to the middle
    // only 0.1, too little to tilt. So one end of the cut has to serve for both ways, in and out.
    job.AddRing(0, 200, 92, 100);
    job.AddRing(0, 150, 90.1, 100);
    // Widens the table to a radius of 300, slightly lower, so that the tool can't dive below its
    // rim to get out.
    job.AddRing(0, 300, -5, -0.1);
    job.AddCut({-400, -5, 0}, {-400, 5, 0});
    // Swapped if the cut is to begin under the low part. Then the approach has to go along the
    // cut, otherwise the retract.
    Point from(outer, 0, 0), to(inner, 0, 0);
    if (!leadsIn) std::swap(from, to);
    job.AddCut(from, to);
    const auto path = job.Link();
    EXPECT_FALSE(job.hasLeftOut);
    for (const auto& contour : path) EXPECT_FALSE(job.collisions.IsCollide(*contour));
  }
}

// A hood stands over the cuts near the post.
TEST(krCartesianLinker, LeavesOutCutsThatTheToolCannotGetTo) {
  for (const bool hasOthers : {true, false}) {
    SCOPED_TRACE(hasOthers);
    Job job;
    // These three rings close the hood: a lid 1 above the tool, a pole in the middle and a wall
    // around.
    job.AddRing(0, 45, 91, 100);
    job.AddRing(0, 4, 0, 100);
    job.AddRing(37, 45, -1, 100);
    if (hasOthers) job.AddCut({-75, -5, 0}, {-75, 5, 0});
    job.AddCut({-20, -3, 0}, {-20, 0, 0});
    job.AddCut({-20, 0, 0}, {-20, 3, 0});
    job.AddCut({-20, 3, 0}, {-20, 6, 0});  // the one before has no links as long as this one follows
    if (hasOthers) job.AddCut({75, -5, 0}, {75, 5, 0});
    const auto path = job.Link();
    // If no cut at all can be reached, nothing is left out: all three stay, with links that are
    // marked as colliding. With two free cuts beside them, the three under the hood go.
    EXPECT_EQ(hasOthers, job.hasLeftOut);
    EXPECT_EQ(hasOthers ? 2 : 3, std::ranges::count(GetKinds(path), -1));
    EXPECT_EQ(!hasOthers, path.front()->points.front().isColliding);
    if (!hasOthers) continue;
    // The place that is reported as enclosed lies on one of the cuts under the hood.
    EXPECT_EQ(job.enclosedPlace->position.x, -20);
    for (const auto& contour : path) EXPECT_FALSE(job.collisions.IsCollide(*contour));
  }
}

// Each cut begins where the last one ends, as arcs do. They lead through the wall of a hood, in or out.
TEST(krCartesianLinker, LeavesOutRowsOfCutsAtOnce) {
  for (const bool leadsIn : {true, false}) {
    SCOPED_TRACE(leadsIn);
    Job job;
    job.AddRing(0, 45, 90.1, 100);
    job.AddRing(0, 4, 0, 100);
    job.AddRing(37, 45, -1, 100);
    constexpr int kInside = 12, kOutside = 3;
    std::vector<Point> places;
    // Three places outside, twelve inside and one more inside make 16 places and 15 cuts. Two of
    // them lie wholly outside, one goes through the wall, and twelve lie inside.
    for (int i = 0; i < kOutside; ++i) places.emplace_back(-75, 10 - 5 * i, 0);
    for (int i = 0; i < kInside; ++i) places.emplace_back(-20, 0.5 * i, 0);
    places.emplace_back(-20, -1, 0);
    if (!leadsIn) std::ranges::reverse(places);
    for (size_t i = 1; i < places.size(); ++i) job.AddCut(places[i - 1], places[i]);
    const auto path = job.Link();
    EXPECT_TRUE(job.hasLeftOut);
    // Just the two outer cuts remain. The one through the wall has an end that can't be reached,
    // so it goes too.
    EXPECT_EQ(kOutside - 1, std::ranges::count(GetKinds(path), -1));
    // Fewer than 32 links for 16 places. Dropping one cut after another and trying each new end
    // again would build far more.
    EXPECT_LT(job.progress.links, 2 * std::ssize(places));
  }
}

TEST(krCartesianLinker, CanBeStoppedWhileItSearchesAWay) {
  Job job;
  // The low roof makes the linker search for a way, so that there are enough questions for the
  // third one to stop it.
  job.AddRing(0, 60, 92, 100);
  job.AddCut({-40, -3, 0}, {-40, 3, 0});
  job.progress.stopAt = 3;
  EXPECT_THROW(job.Link(), misc::krException);
}

// Only where a cut lies a little too deep may its links.
TEST(krCartesianLinker, AvoidsALittleTouchAtTheUpperEndOfAWay) {
  constexpr double kToolLength = 90;
  for (const double depth : {-0.03, 0.03}) {
    SCOPED_TRACE(depth);
    Job job;
    // With its tip on the plane at 40 the tool ends at 130. The ring begins 0.03 above or below
    // that, so a straight way is free or touches it just at its very end. That small touch already
    // calls for a turn.
    job.AddRing(0, 200, kPlane + kToolLength - depth, 200);
    job.AddCut({-60, -5, 0}, {-60, 5, 0});
    const std::vector<int> straight{0, -1, 5}, turned{0, 0, -1, 5, 5};
    EXPECT_EQ(depth > 0 ? turned : straight, GetKinds(job.Link()));
  }
}

// A cut may end nearer to the post than the job keeps off, but where it ends in it, the tool goes back first.
TEST(krCartesianLinker, ComesAsNearToAnOffsetSurfaceAsTheCut) {
  const struct {
    double distance;
    std::vector<int> kinds;
  } cases[] = {{0.6, {0, -1, 5}}, {0.1, {0, -1, 5}}, {-0.08, {0, -1, 5, 5}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.distance);
    Job job;
    job.collisions =
        krLinkCollisionUtils(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()), 0.01);
    // The tool should keep 0.5 off the part. Collisions are built anew first, or the default
    // negative offset would stay in force beside this one.
    job.collisions.AddMeshes({job.part}, 0.5);
    // At 0.6 the cut keeps the distance, at 0.1 it is nearer but still free, and its links may be
    // as near. At -0.08 its end lies in the post, so a retract along the cut comes first.
    const double x = kPostRadius + kToolRadius + c.distance;
    job.AddCut({x, -20, 1}, {x, 0, 1});
    const auto path = job.Link();
    EXPECT_EQ(c.kinds, GetKinds(path));
    for (const auto& end : {path.front(), path.back()}) EXPECT_FALSE(end->points.front().isColliding);
  }
}

TEST(krCartesianLinker, PassesOverWhatReachesAboveTheClearance) {
  // A ring up to 35 stays below the plane. One up to 70 makes the tool rise beyond it. Over 1000
  // there is no way, and then the connection is kept but marked as colliding.
  const struct {
    double top;  // of a ring on the way across
    bool isFree;
  } cases[] = {{kPlane - 5, true}, {kPlane + 30, true}, {1000, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.top);
    Job job;
    job.AddRing(20, 30, 10, c.top);
    job.AddCut({-60, -5, 0}, {-60, 5, 0});
    job.AddCut({60, -5, 0}, {60, 5, 0});
    const auto path = job.Link();
    ASSERT_EQ((std::vector<int>{0, -1, 5, 2, 0, -1, 5}), GetKinds(path));
    EXPECT_EQ(!c.isFree, path[3]->points.front().isColliding);
    EXPECT_EQ(!c.isFree, job.collisions.IsCollide(*path[3]));
  }
}

TEST(krCartesianLinker, LinksCutsThatMeetWithOtherDirectionsOfTheTool) {
  // Up to a small angle the cuts just follow each other. The lower edge of the flat end sinks by 5
  // * sin(angle): 2.5 at 30 degrees, which the height of 3 allows, but 4.3 at 60, which would
  // reach into the table.
  const struct {
    double degrees;
    std::vector<int> kinds;
    Action action = Action::ActionGapDirect;
  } cases[] = {{2, {0, -1, -1, 5}},
               {30, {0, -1, 2, -1, 5}},
               {30, {0, -1, 2, -1, 5}, Action::ActionGapBlendSpline},
               {60, {0, -1, 5, 2, 0, -1, 5}}};  // the last would cut into the table
  for (const auto& c : cases) {
    SCOPED_TRACE(c.degrees);
    Job job;
    job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(c.action);
    job.AddCut({-30, -10, 3}, {-30, 0, 3});
    job.AddCut({-30, 0, 3}, {-30, 10, 3});
    const double angle = c.degrees * mathdef::kDegToRad;
    for (CIntersectionPoint& point :
         job.cuts.GetPassList().front().GetSliceList().front().GetContList().back()->points)
      point.toolAxis = {-std::sin(angle), 0, std::cos(angle)};
    const auto path = job.Link();
    ASSERT_EQ(c.kinds, GetKinds(path));
    if (c.degrees == 30) {
      // Ten moves for 30 degrees, and the point they begin at.
      EXPECT_EQ(11, path[2]->points.size());  // 3 degrees a move
    }
  }
}

// Where it turns by 30 degrees from one to the next.
TEST(krCartesianLinker, GoesUpRatherThanToTurnFastBetweenCuts) {
  const std::vector<int> kDown{0, -1, 2, -1, 5}, kUp{0, -1, 5, 2, 0, -1, 5};
  // The turn is 30 degrees throughout, and the second number is the limit. Where the cuts meet, 20
  // is too little and the tool goes up. A gap of 2 spreads the turn, so that 20 is enough but 10
  // isn't. A limit of 0 turns the check off.
  for (const auto& [gap, degrees, kinds] :
       {std::tuple{0., 40, kDown}, {0., 20, kUp}, {2., 20, kDown}, {2., 10, kUp}, {2., 0, kDown}}) {
    SCOPED_TRACE(gap + degrees);
    Job job;
    job.sharpTurn = degrees * mathdef::kDegToRad;
    job.AddCut({-30, -10, 3}, {-30, 0, 3});
    job.AddCut({-30, gap, 3}, {-30, 10, 3});
    const Point axis(-0.5, 0, std::sqrt(0.75));
    for (CIntersectionPoint& point :
         job.cuts.GetPassList().front().GetSliceList().front().GetContList().back()->points) {
      // Tip plus radius times axis is the ball's center. Shifting the tip by the difference of the
      // axes keeps it in place. This needs the old axis, so it has to come before the next line.
      point.position += (Point(point.toolAxis) - axis) * kToolRadius;  // the ball stays where it is
      point.toolAxis = CIntersectionPoint::Vector(axis);
    }
    EXPECT_EQ(kinds, GetKinds(job.Link()));
  }
}

// Between a ceiling and a rim on the way out, over which the tool would hardly pass from the lowest place.
TEST(krCartesianLinker, KeepsItsDistanceInTheAirWhereThereIsRoom) {
  Job job;
  krLinkParams& links = job.params.GetLinkParams();
  links.SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
  links.SetAirMoveSafetyDistance(4);
  job.AddRing(0, 75, 122, 125);
  // The rim reaches up to 9, so with a distance of 4 the tip has to pass at 13 or higher, while
  // the ceiling limits how far it can rise.
  job.AddRing(80, 85, -5, 9);
  job.AddCut({60, -5, 5}, {60, 5, 5});
  const auto path = job.Link();
  EXPECT_EQ((std::vector<int>{2, 0, -1, 5, 2}), GetKinds(path));
  // The first and last contours are the moves through the air. They must keep the full 4 from
  // everything, not merely be free of collisions.
  for (const size_t i : {0, 4}) EXPECT_FALSE(job.collisions.IsCollide(*path[i], 4));
}

TEST(krCartesianLinker, ChoosesTheLinkByTheGapAndByWhatLiesBetween) {
  Job job;
  krLinkParams& links = job.params.GetLinkParams();
  // A different action for each kind of gap, so that the kinds and the number of points tell which
  // settings were used.
  links.GetGapsAlongCut().GetSmallMoveHandling().SetAction(Action::ActionGapDirect);
  links.GetLinkBetweenSlices().GetSmallMoveHandling().SetAction(Action::ActionGapBlendSpline);
  links.GetLinkBetweenPasses().GetSmallMoveHandling().SetAction(Action::ActionGapRapidPlane);
  // The gaps are 9, 11, 9 and 9, and up to 10 they count as small. The first is bridged directly,
  // the second is too wide and goes up, the third changes the slice and gets a spline, the last
  // changes the pass and goes up.
  job.AddCut({20, 0, 0}, {40, 0, 0});
  job.AddCut({40, 9, 0}, {20, 9, 0});
  job.AddCut({20, 20, 0}, {40, 20, 0});  // too far for the tool's diameter
  job.cuts.GetPassList().back().GetSliceList().emplace_back();
  job.AddCut({40, 29, 0}, {20, 29, 0});
  job.cuts.GetPassList().emplace_back();
  job.AddCut({20, 38, 0}, {40, 38, 0});
  const auto path = job.Link();
  EXPECT_EQ((std::vector<int>{0, -1, 2, -1, 5, 2, 0, -1, 2, -1, 5, 2, 0, -1, 5}), GetKinds(path));
  // A direct link is a single move, a spline is made of many.
  EXPECT_EQ(2, path[2]->points.size());
  EXPECT_LT(10, path[8]->points.size());
}

TEST(krCartesianLinker, RefusesLinksThatItCannotBuild) {
  Job job;
  // The gap of 9 counts as small, so this action is asked for. The linker must throw rather than
  // take another one.
  job.params.GetLinkParams().GetGapsAlongCut().GetSmallMoveHandling().SetAction(Action::ActionGapFollowSurfs);
  job.AddCut({20, 0, 0}, {40, 0, 0});
  job.AddCut({40, 9, 0}, {20, 9, 0});
  EXPECT_THROW(job.Link(), krTpengineEx);
}

TEST(krCartesianLinker, BeginsAndEndsWhereTheJobWantsIt) {
  using Entry = krFirstEntry::Type;
  using Exit = krLastExit::Type;
  // A short entry adds the layer of 2 to its distance, 10 for rapid and 5 for feed, while an exit
  // has nothing to add. Direct ones begin and end on the cut itself, unless the home position is
  // used.
  const struct {
    Entry entry;
    Exit exit;
    bool usesHome;
    double start, end;  // heights of both ends of the way
  } cases[] = {
      {Entry::FromRapidPlane, Exit::BackToRapidPlane, false, kPlane, kPlane},
      {Entry::UseRapidDistance, Exit::UseRapidDistance, false, kMaterial + 10, 10},
      {Entry::UseFeedDistance, Exit::UseFeedDistance, false, kMaterial + 5, 5},
      {Entry::Direct, Exit::Direct, false, 0, 0},
      {Entry::Direct, Exit::Direct, true, 90, 90},
  };
  for (const auto& c : cases) {
    Job job;
    krLinkParams& links = job.params.GetLinkParams();
    links.SetHomePosition({0, 0, 90});
    // Stands between the home position and the table, so that the links from and to home collide.
    // They have to be built all the same, and be marked.
    job.AddRing(0, 14, 60, 65);  // under it
    links.GetFirstEntry().SetType(c.entry);
    links.GetFirstEntry().SetUseHomePositionFlg(c.usesHome);
    links.GetLastExit().SetType(c.exit);
    links.GetLastExit().SetUseHomePositionFlg(c.usesHome);
    job.AddCut({30, 0, 0}, {30, 10, 0});
    const auto path = job.Link();
    EXPECT_DOUBLE_EQ(c.start, path.front()->points.front().position.z);
    EXPECT_DOUBLE_EQ(c.end, path.back()->points.back().position.z);
    for (const auto& end : {path.front(), path.back()})
      EXPECT_EQ(c.usesHome, end->points.front().isColliding);
  }
}

TEST(krCartesianLinker, GoesAllTheWayWhereAShortEntryOrExitWouldTouch) {
  using Entry = krFirstEntry::Type;
  using Exit = krLastExit::Type;
  for (const auto& [entry, exit] : {std::pair(Entry::UseRapidDistance, Exit::UseRapidDistance),
                                    std::pair(Entry::UseFeedDistance, Exit::UseFeedDistance)}) {
    for (const bool hasOthers : {false, true}) {
      SCOPED_TRACE(hasOthers);
      Job job;
      job.params.GetLinkParams().GetFirstEntry().SetType(entry);
      job.params.GetLinkParams().GetLastExit().SetType(exit);
      // The tool ends at 90 and the roof begins at 92, so already a short way of 5 or 10 upwards
      // would touch. The linker must then take the whole way out instead.
      job.AddRing(0, 60, 92, 100);
      job.AddCut({-40, -3, 0}, {-40, 3, 0});
      if (hasOthers) {
        job.AddCut({-100, -3, 0}, {-100, 3, 0});
        job.AddCut({40, -3, 0}, {40, 3, 0});
      }
      const auto path = job.Link();
      EXPECT_EQ(hasOthers ? 3 : 1, std::ranges::count(GetKinds(path), -1));
      for (const auto& contour : path) EXPECT_FALSE(job.collisions.IsCollide(*contour));
    }
  }
}

TEST(krCartesianLinker, LeadsInAndOutOnArcs) {
  Job job;
  krLeadParams arc(measures::krUnitsFactory::Metric);
  arc.SetType(krLeadParams::Type::VerticalTangArc);
  // 200 percent of the diameter of 10 gives an arc of radius 10. It begins 10 before the cut and
  // 10 above it, at (20, 0, 10) for a cut that starts at (30, 0, 0).
  arc.SetArcDiaOverToolDia(200);
  krLeadController lead(arc);
  lead.SetIsUsed(true);
  krLinkParams& links = job.params.GetLinkParams();
  links.GetFirstEntry().SetLeadController(lead);
  links.GetLastExit().SetLeadController(lead);
  job.AddCut({30, 0, 0}, {40, 0, 0});
  const auto path = job.Link();
  ASSERT_EQ((std::vector<int>{0, 10, -1, 10, 5}), GetKinds(path));
  EXPECT_LT(Distance(path[1]->points.front().position, Point(20, 0, 10)), 1e-9);
  EXPECT_LT(Distance(path[3]->points.back().position, Point(50, 0, 10)), 1e-9);
  // The arcs must join the cut in its own direction, which is +x, at the end of the lead in and
  // the beginning of the lead out.
  EXPECT_LT(0.99, path[1]->GetMoveDirUnit(false).x);
  EXPECT_LT(0.99, path[3]->GetMoveDirUnit(true).x);

  Job besidePost;
  // Takes over the leads in and out set above.
  besidePost.params = job.params;
  // The arc would begin at x = 10, inside the 13 that post and tool need. This lead is dropped,
  // the one at the other end stays.
  besidePost.AddCut({20, 0, 0}, {40, 0, 0});
  EXPECT_EQ((std::vector<int>{0, -1, 10, 5}), GetKinds(besidePost.Link()));

  // The lead would begin 0.3 off the post, the cut keeps 0.5 off everything.
  Job besideOffset;
  besideOffset.params = job.params;
  besideOffset.collisions.AddMeshes({besideOffset.part}, 0.5);
  // The cut starts at 23.3, so its arc would begin at 13.3. That is free of the post, but nearer
  // than the 0.5 that the cut keeps, so the lead is dropped.
  besideOffset.AddCut({kPostRadius + kToolRadius + 10.3, 0, 1}, {40, 0, 1});
  EXPECT_EQ((std::vector<int>{0, -1, 10, 5}), GetKinds(besideOffset.Link()));
}

}  // namespace
