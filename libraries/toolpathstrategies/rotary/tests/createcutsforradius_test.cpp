// A shaft with two bosses, one of them on the seam, cut at one radius.
#include "toolpathstrategies/rotary/createcutsforradius.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "engine/job/c5axistool.h"
#include "toolpathstrategies/rotary/createoffsets.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"

namespace {

using namespace kr::Rotary;
using rotary::krRotaryConfig;
using rotary::krRotaryLeadConfig;

// Once round at this radius is about 141.4, which many of the expected lengths below build on.
constexpr double kRadius = 22.5, kMillRadius = 3;

// Static, because each configuration keeps a pointer to the mill and must not outlive it.
const C5AxisTool& GetMill() {
  constexpr auto kMetric = measures::krUnitsFactory::Metric;
  static const C5AxisTool mill{
      misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
          kMetric, 2 * kMillRadius, 20, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
          cadcam::CreateCylindricalArbor(6, 10, kMetric)})};
  return mill;
}

// The common starting point: roughing with all offsets inside the stock. Tests change single
// fields of their own copy.
krRotaryConfig MakeConfig() {
  krRotaryConfig config{};
  config.tool = &GetMill();
  config.toolRadius = config.flatRadius = kMillRadius;
  config.stepOver = 2.4;
  config.cutTolerance = 0.01;
  // The bodies reach from 0 to 80. Outlines of the stock in the slices are wider by the mill's
  // radius on each side, from -3 to 83.
  config.partAxialRange = config.stockAxialRange = {0, 80};
  config.allOffsets = config.useStock = true;
  config.smallPathLength = 1e-12;
  config.leadIn =
      config.leadOut = {.type = krRotaryLeadConfig::kTangentialArc, .arcSweep = 90, .arcDiameterFactor = 0.5};
  return config;
}

// Where the mill would touch a boss, 40 degrees wide and from x = 30 to 50: its outline, grown by the mill's
// radius.
SegmentVec MakeBoss(double degrees) {
  // Both are lengths at the radius: 20 degrees are 7.85, and a boss at 120 degrees has its center
  // at 47.1.
  const double half = 20 * mathdef::kDegToRad * kRadius, center = degrees * mathdef::kDegToRad * kRadius;
  std::vector<Point> points;
  for (int corner = 0; corner < 4; ++corner) {
    // The corners go counterclockwise from the upper right one, so each quarter circle of 31
    // points, 3 degrees apart, starts in the direction where the one before it ended. The straight
    // sides arise between the last point of one arc and the first of the next.
    const Point at(center + (corner == 1 || corner == 2 ? -half : half), corner < 2 ? 50 : 30);
    for (int i = 0; i <= 30; ++i) {
      const double angle = (corner * 90 + 3 * i) * mathdef::kDegToRad;
      points.push_back(at + Point(std::cos(angle), std::sin(angle)) * kMillRadius);
    }
  }
  points.push_back(points[0]);
  SegmentVec outline = Geometry::ScaleX(Geometry::PolylineToSegments(points), 1 / kRadius);
  // Now clockwise, with the boss on the right of its outline and the free area on the left. The
  // stock in MakeSlices runs with its body on the right, too.
  Geometry::ReverseLoop(outline);
  return outline;
}

// The outlines within one period, cut at the seam.
Loops WrapOutline(const SegmentVec& outline) {
  Loops pieces;
  const auto period = Geometry::BuildSegmentTree(Geometry::CreateRectangleLoop({0, 0}, {kTurn, 80}), true, 8);
  // A boss at 0 degrees reaches about 27.6 degrees to either side with the mill's radius. The
  // unmoved copy yields the piece from 0 to 27.6, and the one moved by a full turn the piece from
  // 332.4 to 360. A boss at 120 degrees comes out whole from the unmoved copy.
  for (const int turn : {-1, 0, 1}) {
    SegmentVec copy = outline;
    for (Segment& s : copy) {
      s.start.x += turn * kTurn;
      s.end.x += turn * kTurn;
    }
    for (SegmentVec& piece : Geometry::SplitIntoChains(Geometry::ClipSegments(copy, period, false))) {
      pieces.push_back(std::move(piece));
    }
  }
  return pieces;
}

// Turning moves both bosses together. At 0 the first lies on the seam, and at 60 neither does.
StockAndPartSlices MakeSlices(double turned) {
  Loops loops = WrapOutline(MakeBoss(turned));
  for (SegmentVec& piece : WrapOutline(MakeBoss(120 + turned))) loops.push_back(std::move(piece));
  // Two lines round the shaft in opposite directions, with the stock between them.
  const Loops stock{{{{kTurn, -3}, {0, -3}}, {{0, 83}, {kTurn, 83}}}};
  return {SlicerResult(loops, kRadius, 0.01, SlicerResult::Band{-80, 160}),
          SlicerResult(stock, kRadius, 0.01),
          {0, kRadius}};
}

// Takes the points by value, as it scales them from angles to lengths.
double GetUnrolledLength(std::vector<Point> points) {
  for (Point& p : points) p.x *= kRadius;
  return Geometry::GetLength(Geometry::PolylineToSegments(points));
}

// Without any cut, shortest stays huge and longest zero.
struct Summary {
  size_t pockets = 0, cuts = 0, leads = 0;
  double length = 0, shortest = 1e308, longest = 0;
};
Summary Summarize(const CreateCutsForRadiusResult& result) {
  Summary summary;
  summary.pockets = result.cuts.size();
  for (const auto& pocket : result.cuts) {
    for (const auto& region : pocket) {
      for (const CutWithLeads& cut : region) {
        const double length = GetUnrolledLength(cut.cut.points);
        ++summary.cuts;
        // Counts a cut only if it has both a lead-in and a lead-out.
        summary.leads += !cut.leadIn.points.empty() && !cut.leadOut.points.empty();
        summary.length += length;
        summary.shortest = std::min(summary.shortest, length);
        summary.longest = std::max(summary.longest, length);
      }
    }
  }
  return summary;
}

// In length space at the radius.
SegmentVec CollectCuts(const CreateCutsForRadiusResult& result, double radius) {
  // Leads are left out, so coverage is judged by the cuts themselves. The radius is a parameter
  // because some tests measure above the layer's own radius.
  SegmentVec all;
  for (const auto& pocket : result.cuts) {
    for (const auto& region : pocket) {
      for (const CutWithLeads& cut : region) {
        std::vector<Point> points = cut.cut.points;
        for (Point& p : points) p.x *= radius;
        for (const Segment& s : Geometry::PolylineToSegments(points)) all.push_back(s);
      }
    }
  }
  return all;
}

// From the nearest cut, which may pass on the other side of the seam.
double GetDistance(const SegmentVec& cuts, const Point& place, double radius) {
  double nearest = 1e308;
  for (const Segment& s : cuts) {
    // A cut at x = 141 is about 1.4 away from a place at x = 1, not 140: moved by one turn, the
    // place is at 142.4.
    for (const int turn : {-1, 0, 1}) {
      const Point p(place.x + turn * kTurn * radius, place.y);
      nearest = std::min(nearest, Geometry::ClosestPointParameter(s, p).squaredDistance);
    }
  }
  // The squares are enough for finding the nearest segment, so the root is taken once.
  return std::sqrt(nearest);
}

CreateCutsForRadiusResult Create(const krRotaryConfig& config, double turned = 0) {
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  return CreateCutsForRadius(MakeSlices(turned), {}, config, logger, debug, "");
}

TEST(CreateCutsForRadius, RoughingClearsAllThatIsFree) {
  const krRotaryConfig config = MakeConfig();
  const CreateCutsForRadiusResult result = Create(config);
  const Summary summary = Summarize(result);
  // A rough check: the stock's outline is 141.4 by 86, and each boss with the mill's radius takes
  // about 557 of it. The remaining 11,040 divided by the step-over of 2.4 gives 4600, and rings
  // that don't fit evenly add a little.
  EXPECT_NEAR(summary.length, 4710, 50);
  EXPECT_EQ(summary.leads, 0);
  // Bosses at 60 and 180 degrees are clear of the seam, so a noticeably different length would
  // mean that the seam disturbs the rings.
  EXPECT_NEAR(Summarize(Create(config, 60)).length, summary.length, 5);

  // Each place of the free area comes within a step-over of a cut, and none lies in a boss.
  const StockAndPartSlices slices = MakeSlices(0);
  const SegmentVec all = CollectCuts(result, kRadius);
  for (const Segment& s : all) {
    // Cuts may run exactly along an outline, where being inside is a matter of rounding. One of
    // the four places 0.02 away must then be inside. The middle is used because the ends of a
    // segment may be corners.
    const Point middle = s.GetPoint(0.5);
    EXPECT_TRUE(slices.part.IsInside(middle) || slices.part.IsInside(middle + Point(0.02, 0)) ||
                slices.part.IsInside(middle - Point(0.02, 0)) ||
                slices.part.IsInside(middle + Point(0, 0.02)) ||
                slices.part.IsInside(middle - Point(0, 0.02)));
  }
  // The grid stays just inside the stock's outline, which ends at -3 and 83, and skips the places
  // that the bosses cover.
  for (double x = 0.1; x < kTurn * kRadius; x += 1.7) {
    for (double y = -2; y < 82; y += 1.3) {
      if (!slices.part.IsInside({x, y})) continue;
      EXPECT_LT(GetDistance(all, {x, y}, kRadius), 2.4) << x << " " << y;
    }
  }
}

// Rings that stay whole wherever they meet the stock must not lead into the chuck.
TEST(CreateCutsForRadius, WholeRingsEndBehindTheStock) {
  krRotaryConfig config = MakeConfig();
  config.trimOnlyFull = true;
  const CreateCutsForRadiusResult result = Create(config);
  // Rings that aren't trimmed at the stock are longer in total than those of the test above.
  EXPECT_GT(Summarize(result).length, 4710);
  const auto [low, high] = GetLoopsYRange({CollectCuts(result, kRadius)});
  // The outermost passes lie where the mill's edge just reaches the ends of the stock at 0 and 80.
  EXPECT_NEAR(low, -kMillRadius, 0.03);
  EXPECT_NEAR(high, 80 + kMillRadius, 0.03);
}

// On a layer above the whole shaft the first rings lie far beyond its ends. From there to the middle it may
// be farther than once round, and what is left there may be narrower than a step-over.
TEST(CreateCutsForRadius, ClearsLayersAboveTheShaft) {
  // At radius 5 once round is 31.4, while it is 120 from -80, the low end of the band, to the
  // middle of the shaft at 40.
  const struct {
    double radius, stepOver, depthStep;
  } cases[] = {{5, 2.4, 1}, {20, 5.5, 6}};
  for (const auto& [radius, stepOver, depthStep] : cases) {
    krRotaryConfig config = MakeConfig();
    config.stepOver = stepOver;
    config.depthStep = depthStep;
    config.endRadius = radius + depthStep;
    const Loops stock{Geometry::CreateFullPeriodLine(-3, true), Geometry::CreateFullPeriodLine(83, false)};
    // The part has no outline here, as the layer lies above it, so the rings can't start from a
    // wall.
    const StockAndPartSlices slices{SlicerResult({}, radius, 0.01, SlicerResult::Band{-80, 160}),
                                    SlicerResult(stock, radius, 0.01),
                                    {0, radius}};
    rotary::Logger logger("");
    rotary::DebugHelper debug(&config);
    const SegmentVec all = CollectCuts(CreateCutsForRadius(slices, {}, config, logger, debug, ""), radius);
    // With no wall to follow, each pass must go straight round the shaft.
    for (const Segment& s : all) EXPECT_NEAR(s.start.y, s.end.y, 1e-6);
    for (double x = 0; x < kTurn * radius; x += 1.7) {
      // A place farther from the cuts than the mill's radius would keep its material.
      for (double y = 0; y <= 80; y += 1.3)
        EXPECT_LT(GetDistance(all, {x, y}, radius), kMillRadius) << radius << ": " << x << " " << y;
    }
  }
}

// A collar whose side has a wave for each of its facets. The second ring beside it only grazes the end of the
// stock, which the first one has cleared.
TEST(CreateCutsForRadius, LeavesOutScrapsAtTheEndOfTheStock) {
  // Each wave gets 36 points.
  constexpr int kSteps = 1440, kFacets = 40;
  const krRotaryConfig config = MakeConfig();
  std::vector<Point> side;
  for (int i = 0; i <= kSteps; ++i) {
    const double angle = kTurn * i / kSteps;
    side.emplace_back(angle, 60 + 0.1 * std::cos(kFacets * angle));
  }
  // The first ring follows the side at about 60, and the second lies between 62.3 and 62.5. A
  // stock that ends at 62.4 would cut the second into one scrap for each wave, so one ring is
  // expected. With an end at 62.9 the second is whole, and there are two.
  for (const double stockEnd : {60 + config.stepOver, 60.5 + config.stepOver}) {
    const Loops part{Geometry::PolylineToSegments(side), Geometry::CreateFullPeriodLine(0, true)};
    const Loops stock{Geometry::CreateFullPeriodLine(10, true),
                      Geometry::CreateFullPeriodLine(stockEnd, false)};
    const StockAndPartSlices slices{SlicerResult(part, kRadius, 0.01, SlicerResult::Band{-80, 160}),
                                    SlicerResult(stock, kRadius, 0.01),
                                    {0, kRadius}};
    rotary::Logger logger("");
    rotary::DebugHelper debug(&config);
    const Summary summary = Summarize(CreateCutsForRadius(slices, {}, config, logger, debug, ""));
    EXPECT_EQ(summary.cuts, stockEnd > 60.2 + config.stepOver ? 2 : 1);
    // Whatever is cut goes once round; the scraps would be far shorter.
    EXPECT_GT(summary.shortest, kTurn * kRadius - 0.1);
  }
}

// Only the corners of the stock reach the limit. Finishing, which would meet them in many layers, keeps to
// the rings in front of them.
TEST(CreateCutsForRadius, FinishingLeavesOutScrapsAtAxialLimits) {
  constexpr int kSteps = 1440, kCorners = 6, kRings = 3;
  constexpr double kSide = 60, kLimit = 66;
  std::vector<Point> end;
  for (int i = 0; i <= kSteps; ++i) {
    const double angle = kTurn * i / kSteps;
    // The end of the stock varies between 65.1 and 66.1. It passes the limit of 66 where the
    // cosine is above 0.8, which is a short stretch at each of the six corners.
    end.emplace_back(angle, kLimit + (std::cos(kCorners * angle) - 0.8) / 2);
  }
  const Loops part{Geometry::CreateFullPeriodLine(kSide, false), Geometry::CreateFullPeriodLine(0, true)};
  const Loops stock{Geometry::CreateFullPeriodLine(10, true), Geometry::PolylineToSegments(end)};
  const StockAndPartSlices slices{SlicerResult(part, kRadius, 0.01, SlicerResult::Band{-80, 160}),
                                  SlicerResult(stock, kRadius, 0.01),
                                  {0, kRadius}};
  krRotaryConfig config = MakeConfig();
  config.axialLimitEnabled = true;
  // The part fills the range from 0 to 60, so the lower limit has no effect on the free area above
  // its side.
  config.axialLimitStart = 30;
  config.axialLimitEnd = kLimit;
  for (const bool isFinishing : {false, true}) {
    config.finishing = isFinishing;
    rotary::Logger logger("");
    rotary::DebugHelper debug(&config);
    const Summary summary = Summarize(CreateCutsForRadius(slices, {}, config, logger, debug, ""));
    // The rings at 60, 62.4 and 64.8 lie wholly within the stock. A fourth would be at 67.2,
    // beyond the limit, so what remains is a pass at 66 that meets the six corners. Roughing cuts
    // these pieces, nine cuts in total, and finishing stops at three.
    EXPECT_EQ(summary.cuts, isFinishing ? kRings : kRings + kCorners);
  }
}

// A pass at a limit stays where the last ring in front of it, up to a step-over away, leaves some of the
// stock.
TEST(CreateCutsForRadius, FinishingPassesAtLimitsClearSomething) {
  constexpr double kSide = 40, kLimit = kSide + 5;  // the rings lie at 40, 42.4 and 44.8
  const Loops part{Geometry::CreateFullPeriodLine(kSide, false), Geometry::CreateFullPeriodLine(0, true)};
  krRotaryConfig config = MakeConfig();
  config.finishing = config.axialLimitEnabled = true;
  config.axialLimitStart = 0;
  config.axialLimitEnd = kLimit;
  // The flat mill at 44.8 clears up to 47.8, so a stock that ends at 47.7 needs no pass at the
  // limit, but one that ends at 47.9 does. For the ball the change lies between 45.9 and 46.1,
  // which fits 44.8 plus half a step-over, 1.2.
  const struct {
    double stockEnd;
    bool hasBall;
    size_t cuts;
  } cases[] = {{kLimit, false, 3}, {47.7, false, 3}, {47.9, false, 4},
               {60, false, 4},     {45.9, true, 3},  {46.1, true, 4}};
  for (const auto& [stockEnd, hasBall, cuts] : cases) {
    config.flatRadius = hasBall ? 0 : kMillRadius;
    // The range of the stock's body must agree with its outline below, which is wider by the
    // mill's radius.
    config.stockAxialRange = {10, stockEnd};
    const Loops stock{Geometry::CreateFullPeriodLine(10, true),
                      Geometry::CreateFullPeriodLine(stockEnd + kMillRadius, false)};
    const StockAndPartSlices slices{SlicerResult(part, kRadius, 0.01, SlicerResult::Band{-80, 160}),
                                    SlicerResult(stock, kRadius, 0.01),
                                    {0, kRadius}};
    rotary::Logger logger("");
    rotary::DebugHelper debug(&config);
    EXPECT_EQ(Summarize(CreateCutsForRadius(slices, {}, config, logger, debug, "")).cuts, cuts)
        << stockEnd << " " << hasBall;
  }
}

// A groove between a straight side and one with a wave for each of its facets. Its third ring would be there
// at the crests only, one sliver each.
TEST(CreateCutsForRadius, LeavesOutSliversBetweenRings) {
  constexpr int kSteps = 1440, kFacets = 90;
  // Two rings from each side leave a gap of two step-overs between the inner ones. The mill is 6
  // wide, so it clears gaps of 4.8 and 6, but at 3.6 the gap is 7.2, and the slivers in the middle
  // still have something to remove.
  const struct {
    double stepOver;
    bool hasSlivers;
  } cases[] = {{2.4, false}, {3, false}, {3.6, true}};  // the widest leaves material between its rings
  for (const auto& [stepOver, hasSlivers] : cases) {
    SCOPED_TRACE(stepOver);
    krRotaryConfig config = MakeConfig();
    config.stepOver = stepOver;
    std::vector<Point> side;
    // Goes backwards so that the part lies above this side and the groove below it. The straight
    // side at 30 runs the other way.
    for (int i = kSteps; i >= 0; --i) {
      const double angle = kTurn * i / kSteps;
      // Four step-overs wide, give or take 0.008: the third rings from both sides would meet in
      // the middle, with a little width left at the crests and none in between.
      side.emplace_back(angle, 30 + 4 * stepOver + 0.008 * std::cos(kFacets * angle));
    }
    const Loops part{Geometry::PolylineToSegments(side), Geometry::CreateFullPeriodLine(30, false)};
    const Loops stock{Geometry::CreateFullPeriodLine(10, true), Geometry::CreateFullPeriodLine(70, false)};
    const StockAndPartSlices slices{
        SlicerResult(part, kRadius, 0.01), SlicerResult(stock, kRadius, 0.01), {0, kRadius}};
    rotary::Logger logger("");
    rotary::DebugHelper debug(&config);
    const Summary summary = Summarize(CreateCutsForRadius(slices, {}, config, logger, debug, ""));
    EXPECT_GE(summary.cuts, 4);
    // Four whole rings are always expected; more than that are slivers.
    EXPECT_EQ(summary.cuts > 4, hasSlivers);
  }
}

// The cuts in a groove round the shaft, from y = 30 up.
SegmentVec CutGroove(const krRotaryConfig& config, double width) {
  // The part is what lies beyond both lines, so the groove between them is free.
  const Loops part{Geometry::CreateFullPeriodLine(30 + width, true),
                   Geometry::CreateFullPeriodLine(30, false)};
  const Loops stock{Geometry::CreateFullPeriodLine(10, true), Geometry::CreateFullPeriodLine(70, false)};
  const StockAndPartSlices slices{
      SlicerResult(part, kRadius, 0.01), SlicerResult(stock, kRadius, 0.01), {0, kRadius}};
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  const auto result = CreateCutsForRadius(slices, {}, config, logger, debug, "");
  SegmentVec all = CollectCuts(result, kRadius);
  // Spirals are returned apart from the other cuts, and coverage needs both.
  for (const SegmentVec& helix : result.helicalLoops) {
    for (const Segment& s : Geometry::ScaleX(helix, kRadius)) all.push_back(s);
  }
  return all;
}

// Balls leave ridges between their passes: those in the middle of a groove are no higher than the others.
TEST(CreateCutsForRadius, BallsClearTheMiddleOfGrooves) {
  for (const bool isSpiral : {false, true}) {
    krRotaryConfig config = MakeConfig();
    // No flat part at the tip, which makes the mill a ball.
    config.flatRadius = 0;
    config.spiral = isSpiral;
    // The last ring may have almost no width.
    std::vector<double> widths{8 * config.stepOver + 1e-9, 8 * config.stepOver + 0.0005,
                               8 * config.stepOver + 0.0037};
    for (double width = 5; width < 11; width += 0.7) widths.push_back(width);
    for (const double width : widths) {
      const SegmentVec all = CutGroove(config, width);
      // Halfway between two passes that are a step-over of 2.4 apart, the nearest one is 1.2 away.
      // Anything beyond that, apart from the small allowance, would be a higher ridge.
      for (double y = 30; y < 30 + width; y += 0.1)
        EXPECT_LT(GetDistance(all, {2, y}, kRadius), config.stepOver / 2 + 0.05) << width << ": " << y;
    }
  }
}

// In the middle of grooves, where the next ring would have no width left.
TEST(CreateCutsForRadius, StepoversAsWideAsTheMillLeaveNoStrips) {
  // Just below, at and just above the mill's diameter of 6.
  for (const double stepOver : {5.5, 2 * kMillRadius, 2 * kMillRadius + 0.005}) {
    for (const bool isSpiral : {false, true}) {
      krRotaryConfig config = MakeConfig();
      config.stepOver = stepOver;
      config.spiral = isSpiral;
      // With a step-over of 6, a groove of 12 has rings at 30 and 42, and the next ones would both
      // fall on 36. Without a pass there, the strip from 33 to 39 would remain. Widths of 6, 18
      // and 24 are multiples of the diameter as well.
      for (const double width : {2.0, 5.0, 6.0, 9.5, 12.0, 17.0, 18.0, 24.0}) {
        SCOPED_TRACE(testing::Message() << stepOver << " " << isSpiral << " " << width);
        const SegmentVec all = CutGroove(config, width);
        // Passes that are 6.005 apart leave places 3.0025 away from both, which the allowance of
        // 0.02 covers.
        for (double y = 30; y <= 30 + width; y += 0.1)
          EXPECT_LT(GetDistance(all, {2, y}, kRadius), kMillRadius + 2 * config.cutTolerance) << y;
      }
    }
  }
}

// Beside facets a mill may fit at single points.
TEST(CreateCutsForRadius, LeavesOutPocketsLikePoints) {
  // At the radius this is 0.0045 by 0.005, both less than the cut tolerance of 0.01.
  const Loops part{Geometry::CreateRectangleLoop({1, 30}, {1.0002, 30.005})};
  const Loops stock{Geometry::CreateFullPeriodLine(10, true), Geometry::CreateFullPeriodLine(70, false)};
  const StockAndPartSlices slices{
      SlicerResult(part, kRadius, 0.01), SlicerResult(stock, kRadius, 0.01), {0, kRadius}};
  for (const int pattern : {0, 1, 2}) {
    krRotaryConfig config = MakeConfig();
    config.pattern = pattern;
    // Spirals are tried along with pattern 0; the other patterns run without them.
    config.spiral = pattern == 0;
    rotary::Logger logger("");
    rotary::DebugHelper debug(&config);
    EXPECT_TRUE(CreateCutsForRadius(slices, {}, config, logger, debug, "").cuts.empty()) << pattern;
  }
}

// Near the axis a mill that points at it cuts less far round the part than its radius, as the material stands
// far above its tip.
TEST(CreateCutsForRadius, ClearsPocketsNearTheAxis) {
  // The pocket spans 2 radians. That is 6 at the bottom, but 14 at the top of the layer, where the
  // radius is 7.
  constexpr double kBottom = 3, kDepth = 4, kTop = kBottom + kDepth, kFrom = 2, kTo = 4;
  const struct {
    double stepOver, smoothing;
  } cases[] = {{4.9, 0.5}, {6.5, 0}, {6.5, 0.5}, {10, 0}};
  for (const auto& [stepOver, smoothing] : cases) {
    SCOPED_TRACE(testing::Message() << stepOver << " " << smoothing);
    krRotaryConfig config = MakeConfig();
    config.toolRadius = config.flatRadius = 5;
    config.stepOver = stepOver;
    config.depthStep = kDepth;
    config.startRadius = kBottom;
    config.endRadius = 20;
    config.smoothCornersFactor = smoothing;
    // In angles, the pocket has the same width at each radius; its length along the axis is 40.
    const Loops part{Geometry::CreateRectangleLoop({kFrom, 20}, {kTo, 60})};
    const Loops stock{Geometry::CreateFullPeriodLine(10, true), Geometry::CreateFullPeriodLine(70, false)};
    const StockAndPartSlices slices{
        SlicerResult(part, kBottom, 0.01), SlicerResult(stock, kBottom, 0.01), {0, kBottom}};
    rotary::Logger logger("");
    rotary::DebugHelper debug(&config);
    // Measured at the top of the layer, where the cuts are farthest apart. The middle of the
    // pocket is 7 away from both of its sides there, more than the tool's radius of 5, so going
    // along the outline alone would leave a strip. At the bottom it would be just 3 away.
    const SegmentVec all = CollectCuts(CreateCutsForRadius(slices, {}, config, logger, debug, ""), kTop);
    for (double angle = kFrom + 0.02; angle < kTo; angle += 0.1) {
      for (double y = 20.1; y < 60; y += 1.3)
        EXPECT_LT(GetDistance(all, {angle * kTop, y}, kTop), config.toolRadius + 0.02) << angle << " " << y;
    }
  }
}

// At the bottom of a hole to the axis the tool turns in an oval, and its side goes round the mouth of the
// hole.
TEST(CreateCutsForRadius, KeepsTheToleranceAtTheMouthOfHoles) {
  // At the bottom, a deviation of 0.01 round the axis is 0.05 radians, which would be a whole unit
  // at the mouth.
  constexpr double kBottom = 0.2, kMouth = 20, kPlay = 2;
  krRotaryConfig config = MakeConfig();
  config.largestRadius = kMouth;
  std::vector<Point> oval;
  for (int i = 0; i <= 720; ++i) {
    // The remainder makes the last point exactly equal to the first, so the outline closes without
    // a rounding gap.
    const double angle = i % 720 * kTurn / 720;
    // 0.1 radians to either side: at the mouth this is a circle with a radius of 2, while at the
    // bottom it is an oval only 0.04 wide.
    oval.emplace_back(2 + kPlay / kMouth * std::cos(angle), 40 + kPlay * std::sin(angle));
  }
  const Loops part{Geometry::PolylineToSegments(oval)};
  const Loops stock{Geometry::CreateFullPeriodLine(10, true), Geometry::CreateFullPeriodLine(70, false)};
  const StockAndPartSlices slices{
      SlicerResult(part, kBottom, 0.01), SlicerResult(stock, kBottom, 0.01), {0, kBottom}};
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  const auto pockets = CreateCutsForRadius(slices, {}, config, logger, debug, "").cuts;
  ASSERT_EQ(pockets.size(), 1);
  for (const std::vector<CutWithLeads>& region : pockets[0]) {
    for (const CutWithLeads& cut : region) {
      // Scaled to the mouth, where each point must keep to the circle within the cut tolerance.
      for (const Point& p : cut.cut.points)
        EXPECT_LT(std::hypot((p.x - 2) * kMouth, p.y - 40), kPlay + config.cutTolerance);
    }
  }
}

TEST(CreateCutsForRadius, FinishingGoesOnceRoundEachBoss) {
  krRotaryConfig config = MakeConfig();
  config.allOffsets = false;
  config.finishing = true;
  // The direction of the cut must change neither the number of passes nor their length.
  for (const bool conventional : {false, true}) {
    config.conventional = conventional;
    const Summary summary = Summarize(Create(config));
    // Two sides of 20, two of 15.7 and a full circle of the mill's radius for the corners,
    // together about 90.3.
    const double outline = 2 * (20 + 40 * mathdef::kDegToRad * kRadius) + kTurn * kMillRadius;
    // The outline of the boss on the seam comes in pieces, and these must be joined into a single
    // cut.
    EXPECT_EQ(summary.cuts, 2);
    EXPECT_EQ(summary.leads, 2);
    EXPECT_NEAR(summary.shortest, outline, 0.1);
    EXPECT_NEAR(summary.longest, outline, 0.1);
  }
}

TEST(CreateCutsForRadius, SpiralsWhereTheShaftIsFree) {
  const struct {
    bool isLimited;
    // The bosses, grown by the mill's radius, block the shaft from 27 to 53. One helix runs on
    // either side of them, out to the stock's outline at -3 and 83 or to the limits at 10 and 70.
    double ends[4];
    size_t rampPlaces;
  } cases[] = {{false, {-3, 27, 53, 83}, 2}, {true, {10, 27, 53, 70}, 4}};
  for (const auto& c : cases) {
    krRotaryConfig config = MakeConfig();
    config.spiral = true;
    config.axialLimitEnabled = c.isLimited;
    config.axialLimitStart = 10;
    config.axialLimitEnd = 70;
    const CreateCutsForRadiusResult result = Create(config);
    ASSERT_EQ(result.helicalLoops.size(), 2);
    EXPECT_EQ(result.rampPlaces.size(), c.rampPlaces);
    std::vector<double> ends;
    for (const SegmentVec& helix : result.helicalLoops) {
      ends.push_back(helix.front().start.y);
      ends.push_back(helix.back().end.y);
    }
    // A helix may run either way along the axis, and the two may come in either order.
    std::ranges::sort(ends);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(ends[i], c.ends[i], 0.02);
    if (!c.isLimited) continue;
    // Once round at each limit.
    for (const double limit : {10, 70}) {
      // Adds up the signed angles of the segments that lie level at this limit. The sign depends
      // on the direction of the cut, so the sum is compared without it. Going back and forth
      // wouldn't add up to a full turn.
      double ring = 0;
      for (const SegmentVec& helix : result.helicalLoops) {
        for (const Segment& s : helix)
          ring += s.start.y == s.end.y && std::abs(s.end.y - limit) < 0.01 ? s.end.x - s.start.x : 0;
      }
      EXPECT_NEAR(std::abs(ring), kTurn, 1e-9);
    }
  }
}

TEST(CreateCutsForRadius, KeepsToTheAxialLimits) {
  krRotaryConfig config = MakeConfig();
  config.axialLimitEnabled = true;
  // Both limits lie between 30 and 50, where the sides of the bosses are straight, so each limit
  // meets both bosses at their full width.
  config.axialLimitStart = 35;
  config.axialLimitEnd = 45;
  const CreateCutsForRadiusResult result = Create(config);
  EXPECT_FALSE(result.rampPlaces.empty());
  double alongLimits = 0;
  for (const auto& pocket : result.cuts) {
    for (const auto& region : pocket) {
      for (const CutWithLeads& cut : region) {
        const std::vector<Point>& points = cut.cut.points;
        for (const Point& p : points) EXPECT_TRUE(35 - 1e-9 <= p.y && p.y <= 45 + 1e-9);
        // Compares exactly: points on a pass along a limit must have the very value of the limit,
        // not one that is merely close.
        for (size_t i = 1; i < points.size(); ++i) {
          if (points[i].y == points[i - 1].y && (points[i].y == 35 || points[i].y == 45))
            alongLimits += std::abs(points[i].x - points[i - 1].x);
        }
      }
    }
  }
  // Between the bosses a pass follows each limit.
  const double boss = 40 * mathdef::kDegToRad + 2 * kMillRadius / kRadius;
  // A boss with the mill's radius on both sides takes 0.965 radians. Two of them leave 4.354 of a
  // turn at each limit, 8.707 for both.
  EXPECT_NEAR(alongLimits, 2 * (kTurn - 2 * boss), 0.01);
  config.useStock = true;
  StockAndPartSlices slices = MakeSlices(0);
  // Where the stock doesn't reach a layer, there must be nothing to cut, however much of the area
  // is free of the part.
  slices.stock.reset();
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  EXPECT_TRUE(CreateCutsForRadius(slices, {}, config, logger, debug, "").cuts.empty());
}

}  // namespace
