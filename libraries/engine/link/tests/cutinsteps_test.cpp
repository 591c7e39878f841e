#include "engine/link/cutinsteps.h"

#include <gtest/gtest.h>

#include "engine/link/tests/barjob.h"

namespace {

using namespace barjob;

constexpr double kDepth = 10;

struct StepsJob : BarJob {
  explicit StepsJob(const std::vector<Cut>& ways) : BarJob(ways, 40) {}

  void CutInSteps(const krBlankMap::WasCutBefore& wasCutBefore = {},
                  const std::vector<krLinkCollisionUtils::Mesh>& clamps = {}) {
    const krStepOptions options{.depth = kDepth, .layerHeight = kDepth};
    krLinkCollisionUtils collisions(tool, 0.01);
    collisions.AddMeshes(clamps, 0);
    ::CutInSteps(krBlankMap(GetBar(), wasCutBefore), krToolOutline(C5AxisTool(tool)), options, cuts,
                 collisions, progress);
  }

  // How far above the tip the flutes take something of the bar's middle section that lies ahead of them.
  double MeasureDepth() const {
    std::vector<CIntersectionPoint> places = GetPoints();
    std::erase_if(places, [](const CIntersectionPoint& p) { return p.position.x != 0; });
    double deepest = 0;
    for (double y = -kBarRadius; y < kBarRadius; y += 0.25) {
      for (double z = 0.1; z < kTop; z += 0.25) {
        const auto taker = std::ranges::find_if(places, [&](const CIntersectionPoint& p) {
          return std::abs(y - p.position.y) < kRadius && z > p.position.z;
        });
        if (taker != places.end() && std::abs(y - taker->position.y) < 0.7 * kRadius)
          deepest = std::max(deepest, z - taker->position.z);
      }
    }
    return deepest;
  }
};

TEST(CutInSteps, FlutesTakeNoMoreThanTheyMay) {
  const struct {
    const char* name;
    std::vector<Cut> cuts;
    size_t inSteps;  // how many of them
  } cases[] = {
      {"no deeper than it may be", {{9.9}}, 0},
      {"layer by layer", {{10}, {20}, {30}}, 0},
      {"two layers at once", {{20}}, 1},
      {"four layers at once", {{38}}, 1},
      {"the lower layer first", {{20}, {10}}, 1},
      {"beside a cut that was deep", {{30}, {30, 4}}, 2},
      {"a thin wall beside a cut that was deep", {{30}, {30, 0.5}}, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    StepsJob job(c.cuts);
    ASSERT_EQ(job.MeasureDepth() > 1.1 * kDepth, c.inSteps > 0);
    const std::vector<CIntersectionPoint> before = job.GetPoints();
    job.CutInSteps();
    EXPECT_LT(job.MeasureDepth(), kDepth + kRadius / 2);
    EXPECT_EQ(c.inSteps, std::ranges::count_if(job.contours, [&](const auto& contour) {
                return contour->points.size() > before.size() / c.cuts.size();
              }));

    // All that was cut before still is, in its order.
    size_t found = 0;
    for (const auto& point : job.GetPoints())
      found += found < before.size() && point.position == before[found].position;
    EXPECT_EQ(found, before.size());
  }
}

// Up along its axis the tool is twice as deep in a layer as that is high.
TEST(CutInSteps, ToolsThatLeanTakeWholeLayers) {
  for (const double depth : {7, 14}) {  // of the tip; the ball reaches lower
    StepsJob job({Cut{.depth = depth, .lean = 60}});
    auto& points = job.contours.front()->points;
    for (CIntersectionPoint& point : points) point.normal = {0, 0, 1};
    const size_t count = points.size();
    job.CutInSteps();
    EXPECT_EQ(points.size() > count, depth > kDepth);
  }
}

// Along most of the cut little stands above the flutes, and a tower at one end.
TEST(CutInSteps, StepsGoHighOnlyWhereStockIsHigh) {
  for (const double side : {1, -1}) {
    SCOPED_TRACE(side);
    StepsJob job({Cut{38}});
    job.CutInSteps([&](const Point& p) { return side * p.x < 12 && p.z > kTop - 22; });
    const auto count = [&](double x) {
      return std::ranges::count(job.GetPoints(), x, [](const auto& p) { return p.position.x; });
    };
    EXPECT_EQ(count(-16 * side), 3);  // there, back, and the cut itself
    EXPECT_GE(count(16 * side), 5);
  }
}

TEST(CutInSteps, NotForWhatTheToolHasSoonPassed) {
  for (const double thickness : {1, 12}) {
    StepsJob job({Cut{30}});
    auto& points = job.contours.front()->points;
    points.clear();
    for (double x = -40; x <= 40; ++x) points.push_back({{x, 0, kTop - 30}, {0, 0, 1}});
    const size_t count = points.size();
    job.CutInSteps([&](const Point& p) { return std::hypot(p.x, p.y) > thickness / 2; });
    EXPECT_EQ(points.size() > count, thickness > kRadius / 2);
  }
}

TEST(CutInSteps, ToolsDontGoUpIntoClamps) {
  StepsJob job({Cut{20}});
  const size_t count = job.GetPoints().size();
  job.CutInSteps({}, {job.MakeClamp(20)});
  EXPECT_EQ(job.GetPoints().size(), count);
}

}  // namespace
