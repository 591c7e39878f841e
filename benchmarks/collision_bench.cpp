// A ball mill with shank and holder against a torus: 1,000 questions of each kind, one thread.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krretracttool.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
// The ring lies in the xy plane, so the torus reaches 40 + 15 = 55 from the z axis and from -15 to
// 15 in z.
constexpr double kRadius = 40, kTube = 15, kBall = 5;

// The argument is the number of triangles in thousands.
const cc::CollOptMesh& GetMesh(int64_t thousands) {
  // Each size is built once and shared by the benchmarks that ask for it. A map keeps its entries
  // in place as it grows, so references given out earlier stay valid.
  static std::map<int64_t, cc::CollOptMesh> meshes;
  const auto found = meshes.find(thousands);
  if (found != meshes.end()) return found->second;
  // The grid has 2 * across by across cells of two triangles, so 4 * across² triangles in all. For
  // 1000 that makes across 500 and exactly a million; for 100 it is cut down to 158, which gives
  // 99,856.
  const auto across = static_cast<uint32_t>(std::sqrt(thousands * 250.0));
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(
      cadcam::test::MakeTorus(2 * across, across, kRadius, kTube));
  return meshes.try_emplace(thousands, nullptr, std::vector{mesh}).first->second;
}

const std::vector<cc::krCollPrimitive>& GetTool() {
  // The parts follow each other up the axis: the cylinder starts at 5 and is 35 long, so it ends
  // at 40, where the cone starts.
  static const std::vector<cc::krCollPrimitive> tool{
      cc::krCollPrimitive({cc::krCollSphere{kBall}, 0}),
      cc::krCollPrimitive({cc::krCollCylinder{kBall, 35}, kBall}),
      cc::krCollPrimitive({cc::krCollCone{12, 20, 40}, 40}),
  };
  return tool;
}

// The tool's ball keeps a gap to the outer half of the torus; its axis stands up to 0.3 rad off the normal.
std::vector<cc::krStaticPos> MakePositions(double gap) {
  // The fixed seed gives the same positions in every run, so that times can be compared.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> around(0, 6.283), across(0.1, 1.5), tilt(-0.3, 0.3);
  std::vector<cc::krStaticPos> positions;
  for (int i = 0; i < 1000; ++i) {
    // The angle v runs round the tube from near its outermost line, at 0, to just short of its
    // top, at 1.57.
    const double u = around(random), v = across(random), w = v + tilt(random);
    const auto direction = [&](double angle) {
      return Point(std::cos(u) * std::cos(angle), std::sin(u) * std::cos(angle), std::sin(angle));
    };
    const Point centre = Point(std::cos(u), std::sin(u), 0) * kRadius + direction(v) * (kTube + kBall + gap);
    // The position is the tip, one ball radius down the axis from the ball's centre. Tilting
    // therefore turns the tool about that centre and leaves the gap as it is.
    positions.emplace_back(centre - direction(w) * kBall, direction(w), Point(1, 0, 0));
  }
  return positions;
}

template <class Ask>
void Measure(benchmark::State& state, const Ask& ask) {
  const cc::CollOptMesh& mesh = GetMesh(state.range(0));
  // Mesh and positions are ready before the loop, so a reported time is that of 1,000 questions
  // and nothing else.
  const std::vector<cc::krStaticPos> positions = MakePositions(0.02);
  for (auto _ : state) {
    for (const cc::krStaticPos& position : positions) benchmark::DoNotOptimize(ask(mesh, position));
  }
}

void Position(benchmark::State& state) {
  Measure(state, [](const auto& mesh, const auto& position) {
    return cc::CheckPosition(mesh, GetTool(), position);
  });
}

// Along the torus, 0.02 mm above it at the start; the length is in hundredths of a millimetre, the turn in
// degrees.
void Move(benchmark::State& state) {
  const double length = static_cast<double>(state.range(1)) / 100;
  const double angle = static_cast<double>(state.range(2)) * 0.017453;
  Measure(state, [&](const auto& mesh, const auto& position) {
    const Point side = cadcam::GetPerpendicular(position.axis);
    // The end lies half the length up the axis and the whole length sideways: for 2000 that is 10
    // mm up and 20 mm across.
    return cc::GetCollisionFreeFraction(mesh, GetTool(),
                                        {position,
                                         {position.point + position.axis * length / 2 + side * length,
                                          position.axis * std::cos(angle) + side * std::sin(angle),
                                          {1, 0, 0}}});
  });
}

void Drop(benchmark::State& state) {
  // The generator lives outside the question, so later rounds go on with new places instead of
  // repeating the first 1,000. The position that Measure hands over is not used.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> at(-60, 60);
  // With its tip at -60 this tool reaches up to -60 + 5 + 100 = 45, past the top of the torus at
  // 15, so it starts out running right through the ring wherever it meets it.
  const std::vector<cc::krCollPrimitive> tool{GetTool()[0],
                                              cc::krCollPrimitive({cc::krCollCylinder{kBall, 100}, kBall})};
  Measure(state, [&](const auto& mesh, const auto&) {
    return cc::Retract(mesh, tool, {{at(random), at(random), -60}, {0, 0, 1}, {1, 0, 0}}, {0, 0, 1}).distance;
  });
}

void Build(benchmark::State& state) {
  const auto mesh =
      misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(1000, 500, kRadius, kTube));
  // The temporary dies in the same statement, so freeing the structure is timed along with
  // building it.
  for (auto _ : state) cc::CollOptMesh(nullptr, {mesh});
}

BENCHMARK(Position)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(Move)
    ->ArgNames({"", "length", "turn"})
    ->Args({1000, 100, 0})
    ->Args({1000, 100, 1})
    ->Args({1000, 2000, 0})
    ->Args({100, 2000, 60})
    ->Args({1000, 2000, 60})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Drop)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(Build)->Unit(benchmark::kMillisecond);

}  // namespace
