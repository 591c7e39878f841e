// Making a solid mesh of triangles that each have points of their own, for a torus of 1 and 10 million.
#include <benchmark/benchmark.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using Mesh = cadcam::krTMesh<double>;

Mesh MakeTorusOf(int64_t triangles) {
  const auto across = static_cast<uint32_t>(std::sqrt(triangles / 4.0));
  return cadcam::test::MakeTorus(2 * across, across);
}

void CheckSolid(benchmark::State& state, const Mesh& mesh) {
  if (2 * mesh.GetPoints().size() != mesh.GetNumberOfTriangles()) state.SkipWithError("not a closed torus");
}

// As after reading an STL file.
void BM_MergeMeshPoints(benchmark::State& state) {
  const Mesh soup = cadcam::test::MakeSoup(MakeTorusOf(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    Mesh mesh(soup.GetPoints(), soup.GetTriangles(), soup.GetUnits());
    state.ResumeTiming();
    cadcam::MergeMeshPoints(mesh, mesh.GetPrecision(), nullptr);
    CheckSolid(state, std::as_const(mesh));
  }
}

// As for every mesh that is built from single triangles.
void BM_Assign(benchmark::State& state) {
  const Mesh torus = MakeTorusOf(state.range(0));
  cadcam::krTriangleCollector<double> collector(torus.GetPrecision());
  for (size_t i = 0; i < torus.GetNumberOfTriangles(); ++i) {
    collector.AddTriangle(torus.GetTrianglePoint(i, 0), torus.GetTrianglePoint(i, 1),
                          torus.GetTrianglePoint(i, 2));
  }
  for (auto _ : state) {
    Mesh mesh(torus.GetUnits());
    mesh.Assign(collector);
    CheckSolid(state, std::as_const(mesh));
  }
}

BENCHMARK(BM_MergeMeshPoints)->Arg(1'000'000)->Arg(10'000'000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BM_Assign)->Arg(1'000'000)->Arg(10'000'000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
