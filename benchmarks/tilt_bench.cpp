// The free directions of a mill between two walls, given by so many thousand points: what cut tilting asks
// for at some tens of places a cut. One thread.
#include <benchmark/benchmark.h>

#include <cmath>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "collision/checking/krtoolmanager.h"
#include "collision/collmap/krtiltrotarymapcreator.h"

namespace {

using collMap::krTiltRotaryMapCreator;
using Point = krTiltRotaryMapCreator::Point;

constexpr double kBall = 5, kTolerance = 0.01;
// The nearer wall is about 5.9 away, more than the ball's radius of 5, so the ball itself fits in
// here.
const Point kPivot(1, 0.3, 2);

std::vector<Point> MakeWalls(int64_t thousands) {
  // Two walls of 100 by 60 are shared out among the points: 30 gives a step of 0.63, so 159 * 95 *
  // 2 = 30,210 points.
  const double step = std::sqrt(100 * 60 * 2 / (1000.0 * static_cast<double>(thousands)));
  std::vector<Point> points;
  for (double x = -50; x <= 50; x += step) {
    for (double z = -10; z <= 50; z += step) {
      // One wall leans outwards with height, the other is bent at x = 0 and falls back to both
      // sides.
      points.emplace_back(x, 6 + 0.1 * z, z);
      points.emplace_back(x, -6 - 0.3 * std::abs(x), z);
    }
  }
  return points;
}

krTiltRotaryMapCreator::krToolParams MakeParams() {
  // A pivot one ball radius above the tip is the centre of the ball.
  krTiltRotaryMapCreator::krToolParams params{.ballRadius = kBall, .pivotHeight = kBall};
  params.tolerance = kTolerance;
  params.parts.checkArbor = params.parts.checkHolder = true;
  params.parts.checkCuttingPart = params.parts.checkShoulder = true;
  return params;
}

krTiltRotaryMapCreator::Tool MakeTool() {
  return krTiltRotaryMapCreator::Tool(new cadcam::krSpherMill(cadcam::test::MakeDimensions()));
}

void Map(benchmark::State& state) {
  krTiltRotaryMapCreator creator(collMap::krVirtualRotator({0, 0, 1}), 180);
  // The tool and its points are handed over before the loop, so only the questions for one pivot
  // are timed.
  creator.AddTool(MakeWalls(state.range(0)), MakeTool(), MakeParams());
  for (auto _ : state) {
    // Directions are taken away from a map, so each round needs a full one.
    collMap::krDirectionMap map(creator.GetSectorTable());
    creator.AddPoints(map, kPivot, 0);
    benchmark::DoNotOptimize(map);
  }
}

// The same without a tree.
void MapPointByPoint(benchmark::State& state) {
  const collMap::krSectorTable table(180);
  cc::krToolManager manager(kTolerance);
  manager.SetTool(MakeTool(), MakeParams().parts, measures::krUnitsFactory::Metric, false);
  const collMap::krToolDistToAngleMapper mapper(*manager.GetCollTool({}), kBall, kBall, kTolerance / 4);
  const std::vector<Point> points = MakeWalls(state.range(0));
  for (auto _ : state) {
    collMap::krDirectionMap map(table);
    for (const Point& point : points) {
      const Point way = point - kPivot;
      const double distance = way.Length();
      // A point beyond the reach of the tool blocks no direction and is skipped. Any other takes
      // away a cap of directions around the way to it, with an angle that depends on the distance
      // alone. Every point is looked at in every round.
      if (distance <= mapper.GetReach()) map.SubtractCap(way, mapper.GetAngle(distance));
    }
    benchmark::DoNotOptimize(map);
  }
}

BENCHMARK(Map)->Arg(30)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(MapPointByPoint)->Arg(30)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
