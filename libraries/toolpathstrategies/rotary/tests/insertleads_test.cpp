/*
 * Checks how leads are shaped, tried against walls and added to cuts on an unrolled cylinder, and
 * how paths are cut by the way they turn. Cuts and walls are written as lengths; dividing x by the
 * radius makes it an angle, while y stays the place along the axis. A lead that would collide
 * comes back without points, so the insertion tests mainly look at whether points are there.
 */
#include "toolpathstrategies/rotary/insertleads.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/rotary/tests/viewerlog.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"

namespace {

using namespace kr::Rotary;
using rotary::krRotaryLeadConfig;

TEST(LeadShape, EndsOnTheCut) {
  const LeadShape::Orientation along{{1, 0}, {0, 1}};
  // The free ends are offsets from the cut's end, with the cut along x and the lead on the y side.
  // The first arc has a radius of 2, half of 4, so a quarter turn ends 2 back and 2 aside. For
  // arcs, width counts along the cut and length aside.
  const struct {
    krRotaryLeadConfig config;
    Point in, out;  // the free ends
  } cases[] = {
      {{.type = krRotaryLeadConfig::kTangentialArc, .arcSweep = 90, .arcDiameterFactor = 0.5},
       {-2, 2},
       {2, 2}},
      {{.type = krRotaryLeadConfig::kTangentialArc, .width = 3, .length = 1, .useWidthLength = true},
       {-3, 1},
       {3, 1}},
      {{.type = krRotaryLeadConfig::kTangentialArc, .width = 1, .length = 3, .useWidthLength = true},
       {-1, 3},
       {1, 3}},
      {{.type = krRotaryLeadConfig::kTangentialLine, .length = 5}, {-5, 0}, {5, 0}},
      {{.type = krRotaryLeadConfig::kOrthogonalLine, .length = 5}, {0, 5}, {0, 5}},
  };
  for (const auto& c : cases) {
    const auto in = LeadShape(c.config, 4, true).CreateLead({7, 8}, along);
    const auto out = LeadShape(c.config, 4, false).CreateLead({7, 8}, along);
    EXPECT_EQ(in.back(), Point(7, 8));
    EXPECT_EQ(out.front(), Point(7, 8));
    EXPECT_LT(Distance(in.front(), Point(7, 8) + c.in), 1e-12);
    EXPECT_LT(Distance(out.back(), Point(7, 8) + c.out), 1e-12);
  }
  EXPECT_THROW(LeadShape({}, 4, true), misc::krException);
  EXPECT_THROW(LeadShape({.type = krRotaryLeadConfig::kTangentialArc, .useWidthLength = true}, 4, true),
               misc::krException);
}

TEST(InsertLeads, PathsAreCutWhereTheTurnReverses) {
  // Mode 1 keeps the stretches with rising angles, -1 the falling ones, and 0 leaves the path
  // whole. A turning point belongs to both stretches that meet there.
  const auto split = [](const std::vector<double>& angles, int mode) {
    std::vector<Point> points;
    for (const double x : angles) points.emplace_back(x, 0);
    std::vector<std::vector<double>> result;
    for (const auto& path : CutAndFilterToolpathAtCAxisDirectionChanges(points, mode)) {
      result.emplace_back();
      for (const Point& p : path) result.back().push_back(p.x);
    }
    return result;
  };
  using Paths = std::vector<std::vector<double>>;
  EXPECT_EQ(split({0, 1, 2, 1, 0, 1, 2}, 0).size(), 1);
  EXPECT_EQ(split({0, 1, 2, 1, 0, 1, 2}, 1), (Paths{{0, 1, 2}, {0, 1, 2}}));  // open: two stretches
  EXPECT_EQ(split({0, 1, 2, 1, 0, 1, 2}, -1), (Paths{{2, 1, 0}}));
  // The path ends where it starts, so its last stretch 0, 1 goes on into its first, 1, 2, and both
  // come out as one.
  EXPECT_EQ(split({1, 2, 0, 1}, 1), (Paths{{0, 1, 2}}));  // closed
  EXPECT_EQ(split({1, 1, 2, 2, 1}, 1), (Paths{{1, 1, 2, 2}}));
}

// A free field with a wall on one side of an open cut's start.
TEST(InsertLeads, LeavesOutLeadsThatTouch) {
  constexpr double kRadius = 10;
  const SegmentVec field = Geometry::ScaleX(Geometry::CreateRectangleLoop({5, 0}, {50, 20}), 1 / kRadius);
  const SlicerResult slice({field}, kRadius, 0.01);
  rotary::krRotaryConfig config{};
  config.toolRadius = 4;
  config.cutTolerance = 0.01;
  config.leadIn = config.leadOut = {.type = krRotaryLeadConfig::kTangentialLine, .length = 3};
  rotary::DebugHelper debug(&config);
  const auto insert = [&](const std::vector<Point>& points, bool enabled = true) {
    const SegmentVec segments = Geometry::ScaleX(Geometry::PolylineToSegments(points), 1 / kRadius);
    return InsertLeadsAtRadius({{{{segments, false}}}}, slice, config, debug, enabled)[0][0][0];
  };
  // The lead in would run from x = 4 to 7, through the wall at 5. The lead out from 30 to 33 stays
  // free.
  const CutWithLeads open = insert({{7, 10}, {30, 10}});
  EXPECT_TRUE(open.leadIn.points.empty());
  EXPECT_EQ(open.leadOut.points.size(), 2);
  EXPECT_TRUE(insert({{7, 10}, {30, 10}}, false).leadOut.points.empty());
  // A closed cut along the walls has room only where it begins between its corners.
  const CutWithLeads closed = insert({{5, 0}, {50, 0}, {50, 20}, {5, 20}, {5, 0}});
  EXPECT_EQ(closed.leadIn.points.size(), 2);
  EXPECT_EQ(closed.leadOut.points.size(), 2);
  // The start moves from the corner to x = 8, which leaves just the 3 that the lead in needs
  // behind the wall at 5. Five points become six: the old corner is now there once, and the new
  // start stands at both ends.
  EXPECT_EQ(closed.cut.points.size(), 6);
  EXPECT_NEAR(closed.cut.points[0].x * kRadius, 8, 0.5);
  // Behind the axial limits may stand the chuck.
  config.axialLimitEnabled = true;
  config.axialLimitEnd = 17;
  // The lead out would end at y = 20, within the field but beyond the limit of 17. The lead in
  // begins at 2 and has room.
  const CutWithLeads limited = insert({{20, 5}, {20, 17}});
  EXPECT_EQ(limited.leadIn.points.size(), 2);
  EXPECT_TRUE(limited.leadOut.points.empty());
}

// Developers see of each lead that was tried whether it collides, and why.
TEST(InsertLeads, ShowsWhyLeadsCollide) {
  const Loops walls{Geometry::CreateRectangleLoop({5, 0}, {50, 20}),
                    Geometry::CreateRectangleLoop({20, 9}, {21, 15})};  // a rib
  const SlicerResult slice(Geometry::ScaleX(walls, 0.1), 10, 0.01);
  rotary::krRotaryConfig config{};
  config.toolRadius = 4;
  config.cutTolerance = 0.01;
  config.debugLevel = 1;
  config.leadIn = config.leadOut = {.type = krRotaryLeadConfig::kTangentialLine, .length = 3};
  rotary::DebugHelper debug(&config);
  const auto viewer = std::make_shared<ViewerLog>();
  glimpse::Visualizer::SetViewer(viewer);
  // The first cut's lead in runs from x = 4 through the wall at 5, the second's lead out from 18.5
  // to 21.5 through the rib. The other two stay clear, from 10 to 13 and from 12 to 15.
  for (const std::vector<Point>& cut : {std::vector<Point>{{7, 10}, {10, 10}}, {{15, 10}, {18.5, 10}}}) {
    const SegmentVec segments = Geometry::ScaleX(Geometry::PolylineToSegments(cut), 0.1);
    InsertLeadsAtRadius({{{{segments, false}}}}, slice, config, debug, true);
  }
  glimpse::Visualizer::SetViewer(nullptr);
  for (const char* test :
       {"1 lead in Collision = Y : Intersects = true Outside solid = false", "2 lead out Collision = N",
        "3 lead in Collision = N", "4 lead out Collision = Y : Intersects = true Outside solid = true"}) {
    const std::string group = "10.000000/Lead Collision Tests/" + std::string(test) + "/test;";
    EXPECT_NE(viewer->log.find(group), std::string::npos) << group << " in " << viewer->log;
  }
}

// A wall bends towards the way out of a cut by less than the tolerance. Deep in a hole the mill's side would
// cut several times as far into the wall as its tip does.
TEST(InsertLeads, CountsTheToleranceAtTheOutermostLayer) {
  constexpr double kRadius = 10;
  const SegmentVec field =
      Geometry::PolylineToSegments({{5, 0}, {30, 0}, {50, 0.05}, {50, 20}, {5, 20}, {5, 0}});
  const SlicerResult slice({Geometry::ScaleX(field, 1 / kRadius)}, kRadius, 0.01);
  rotary::krRotaryConfig config{};
  config.toolRadius = 4;
  config.cutTolerance = 0.01;
  config.leadIn = config.leadOut = {.type = krRotaryLeadConfig::kTangentialLine, .length = 3};
  rotary::DebugHelper debug(&config);
  const SegmentVec cut = Geometry::ScaleX(Geometry::PolylineToSegments({{15, 0}, {30, 0}}), 1 / kRadius);
  // From x = 30 the wall rises by 0.0025 per unit, so at the lead's end at 33 it is 0.0075 in the
  // way, less than the tolerance of 0.01. With the outermost layer at five times the radius, the
  // same bend is too much and the lead is left out.
  for (const auto& [outermost, hasLead] : {std::pair(kRadius, true), {5 * kRadius, false}}) {
    config.largestRadius = outermost;
    const CutWithLeads result = InsertLeadsAtRadius({{{{cut, false}}}}, slice, config, debug, true)[0][0][0];
    EXPECT_EQ(!result.leadOut.points.empty(), hasLead) << outermost;
  }
}

TEST(ClipSegments, SimplifiesChainsWithoutSeams) {
  const SegmentVec segments{
      {{0, 3}, {kTurn, 3}}, {{0, 0}, {0.5, 0.0001}}, {{0.5, 0.0001}, {4, 0}}, {{5, 0}, {6, 0}}};
  // The chain's middle point is only 0.0001 off its line, within the tolerance of 0.001. The ends
  // at 0, 4 and 6 have to stay, and so does the gap from 4 to 5.
  const SegmentVec simple = Geometry::SimplifyWrappedSegments(segments, 10, 0.001);
  ASSERT_EQ(simple.size(), 4);
  EXPECT_EQ(simple[0].start, Point(0, 0));
  EXPECT_NEAR(simple[2].end.x, 4, 1e-12);
  EXPECT_NEAR(simple[3].end.x, 6, 1e-12);
}

}  // namespace
