// The nearest point of a torus mesh for 10,000 points around it, one thread.
#include <benchmark/benchmark.h>

#include <random>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "misc/threads/krparallelfor.h"

namespace {

void PointToMesh(benchmark::State& state, bool parallel) {
  // A grid of n by 500 cells with two triangles each: 100 gives 100,000 triangles and 1000 gives a
  // million.
  const auto mesh = cadcam::test::MakeTorus(static_cast<uint32_t>(state.range(0)), 500, 40, 15);
  // The tool gets the mesh by pointer, so the mesh is declared first and outlives it.
  const distTool::krDistToolMeshPoint tool({{0, &mesh}});
  std::mt19937 random(1);
  std::uniform_real_distribution<double> at(-0.5, 0.5);
  std::vector<cadcam::krTPoint3d<double>> points(10000);
  // The points fill a box of ±60, ±60 and ±20, which is 5 more than the torus on every side, so
  // some lie inside the tube.
  for (auto& p : points) p = {at(random) * 120, at(random) * 120, at(random) * 40};
  for (auto _ : state) {
    misc::krParallelFor({.enabled = parallel}, 0, static_cast<int32_t>(points.size()),
                        [&](int32_t i) { benchmark::DoNotOptimize(tool.GetDistance(points[i])); });
  }
}

void BuildTree(benchmark::State& state) {
  const auto mesh = cadcam::test::MakeTorus(static_cast<uint32_t>(state.range(0)), 500, 40, 15);
  for (auto _ : state) distTool::krDistToolMeshPoint({{0, &mesh}});
}

// Real time is what counts here, since the processor time of the main thread would leave out the
// work of the other threads.
BENCHMARK_CAPTURE(PointToMesh, one_thread, false)
    ->Arg(100)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(PointToMesh, all_threads, true)->Arg(1000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BuildTree)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
