#include "engine/link/krplannedstock.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/link/collectplaces.h"
#include "engine/link/tests/barjob.h"
#include "mathdef/krangles.h"
#include "misc/krupdatehandlermanager.h"

namespace {

using barjob::kBarRadius;
using barjob::kRadius;
using barjob::kTop;

constexpr double kEnd = 50;

// A straight cut along x through a round bar on the z axis.
struct LevelCut {
  double aside = 0, from = -kEnd, to = kEnd, depth = 10;
  double lean = 0;  // against y, in degrees
};

TPCuts MakeCuts(const std::vector<LevelCut>& ways) {
  TPCuts cuts;
  ContourList& contours = cuts.GetPassList().emplace_back().GetSliceList().emplace_back().GetContList();
  for (const LevelCut& way : ways) {
    const auto contour = misc::MakeAutoPointer<CContour>();
    const double lean = way.lean * mathdef::kDegToRad;
    for (const double x : {way.from, way.to})
      contour->AddTail({{x, way.aside, kTop - way.depth}, {0, -std::sin(lean), std::cos(lean)}});
    contours.push_back(contour);
  }
  return cuts;
}

TEST(krPlannedStock, OnlyWhatNoOtherCutTakesIsLeft) {
  const struct {
    const char* name;
    std::vector<LevelCut> planned, made;
    bool isLeft, isLeftByBall;
  } cases[] = {
      {"all is made", {{0}, {8}}, {{0}, {8}}, false, false},
      {"a cut ends early", {{0}, {8}}, {{0}, {8, -kEnd, 0}}, true, true},
      {"behind the bar", {{0}, {8}}, {{0}, {8, -kEnd, kBarRadius + kRadius}}, false, false},
      {"between close neighbours", {{0}, {3}, {6}}, {{0}, {6}}, false, false},
      {"between far neighbours", {{0}, {8}, {16}}, {{0}, {16}}, true, true},
      {"a ball leaves more", {{0}, {4.5}, {9}}, {{0}, {9}}, false, true},
      {"a thin strip", {{0}, {1}}, {{0}}, false, false},
      {"a short break", {{0}}, {{0, -kEnd, -1.5}, {0, 1.5, kEnd}}, false, false},
      {"a long break", {{0}}, {{0, -kEnd, -10}, {0, 10, kEnd}}, true, true},
      {"a deeper cut", {{0}}, {{0, -kEnd, kEnd, 15}}, false, false},
      {"a higher cut", {{0}}, {{0, -kEnd, kEnd, 7}}, true, true},
      {"in the corner beside a tip that leans",
       {{0}},
       {{-2.75}, {0, -kEnd, kEnd, 7.25}, {3.625, -kEnd, kEnd, 8.625, 45}},
       false,
       false},
  };
  const krTurnedBlank bar = barjob::BarJob::GetBar();
  const cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
  ASSERT_EQ(dimensions.diameter, 2 * kRadius);
  interact::krUpdateHandlerExecutant progress =
      interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto isLeft = [&](const misc::krAutoPointer<cadcam::krTool>& tool,
                            const krBlankMap::WasCutBefore& wasCutBefore) {
      const krBlankMap blank(bar, wasCutBefore);
      const krToolOutline outline{C5AxisTool(tool)};
      const TPCuts planned = MakeCuts(c.planned), made = MakeCuts(c.made);
      return krPlannedStock(outline, krShrinkingStock::FindStops(outline, GetContours(planned)))
          .IsLeftBy(krShrinkingStock(blank, outline, GetContours(made)), progress);
    };
    const auto flat = misc::MakeAutoPointer<cadcam::krEndMill>(dimensions);
    EXPECT_EQ(isLeft(flat, {}), c.isLeft);
    EXPECT_EQ(isLeft(misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions), {}), c.isLeftByBall);
    EXPECT_FALSE(isLeft(flat, [](const krPlannedStock::Point&) { return true; }));
  }
}

// The planned slot reaches through the bar, and beyond.
TEST(krPlannedStock, MeasuresWhatStandsWhereTheToolHasRoom) {
  constexpr double kEndOfRoom = 20, kDepth = 10;
  std::vector<krPlannedStock::Sample> samples;
  for (double x = -39.5; x < 40; ++x) {
    for (double y = -3.5; y < 4; ++y) {
      for (double z = kTop - kDepth + 0.5; z < kTop + 3; ++z) samples.push_back({{x, y, z}, 2});
    }
  }
  const krToolOutline outline{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()))};
  const krBlankMap blank(barjob::BarJob::GetBar());
  interact::krUpdateHandlerExecutant progress =
      interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
  const auto hasRoom = [&](const krPlannedStock::Point& p) { return p.x < kEndOfRoom; };
  for (const auto& [end, depth] : {std::pair(kEnd, kDepth), {0.0, kDepth}, {0.0, 15.0}, {kEnd, 6.0}}) {
    double expected = 0;
    for (const auto& [p, volume] : samples) {
      const bool isCut = p.z > kTop - depth && p.x < end + std::sqrt(kRadius * kRadius - p.y * p.y);
      if (!isCut && std::hypot(p.x, p.y) < kBarRadius && p.z < kTop && hasRoom(p)) expected += volume;
    }
    const TPCuts cuts = MakeCuts({{0, -kEnd, end, depth}});
    EXPECT_EQ(krPlannedStock::MeasureLeft(samples, {blank, outline, GetContours(cuts)}, hasRoom, progress),
              expected)
        << end << ' ' << depth;
  }
}

}  // namespace
