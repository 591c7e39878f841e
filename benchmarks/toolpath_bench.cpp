// Ten million moves in cuts of a thousand, against a plain vector of the same values: memory, and one walk.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <memory>

#include "cadcam/toolpath/krtoolpath.h"

namespace {

using cadcam::kr3axMove;
using cadcam::kr5axMove;
using cadcam::krToolPath;

constexpr int kCuts = 10'000, kMovesInCut = 1'000;
// A double, so that the division in Walk keeps fractions of a byte. The cast to size_t in
// MakePlainMoves is exact, as 10,000 * 1,000 = 10,000,000.
constexpr double kMoves = double(kCuts) * kMovesInCut;

struct PlainThreeAxisMove {
  cadcam::krTPoint3d<double> position;
  mathdef::krTVector3<double> orientation{0, 0, 1};
  double scalar = 0, value = 0;
  uint32_t flags = 0;
  bool boolean = false;
};
struct PlainFiveAxisMove : PlainThreeAxisMove {
  bool hasContactData = true;
  cadcam::krTPoint3d<double> contactPoint;
  mathdef::krTVector3<double> contactNormal;
  uint64_t contactId = 0;
};

// Both containers take their positions from here, so the walks add up the same values: cut 2, move
// 30 gives (3, 1, 0).
cadcam::krTPoint3d<double> GetPosition(int cut, int move) {
  return {move * 0.1, cut * 0.5, 0};
}

template <class Move>
std::unique_ptr<krToolPath> MakeToolPath() {
  auto toolPath = std::make_unique<krToolPath>(measures::krUnitsFactory::Metric);
  // This move is there only to make the path create a pass and a slice, which the next line
  // reaches through front(). Its own section is cleared again, leaving just the contours added
  // below.
  toolPath->AddMove(misc::MakeAutoPointer<Move>());
  auto& sections = toolPath->GetChildren().front()->GetChildren().front()->GetChildren();
  sections.clear();
  for (int cut = 0; cut < kCuts; ++cut) {
    // AddMove names no section, so the contour must be in place before its thousand moves are
    // added.
    sections.push_back(misc::MakeAutoPointer<cadcam::krTPContour>());
    for (int i = 0; i < kMovesInCut; ++i) {
      auto move = misc::MakeAutoPointer<Move>();
      move->SetPosition(GetPosition(cut, i));
      toolPath->AddMove(std::move(move));
    }
  }
  return toolPath;
}

template <class Plain>
std::unique_ptr<std::vector<Plain>> MakePlainMoves() {
  // Sized at once instead of grown, so that no spare capacity is counted in bytes/move.
  auto moves = std::make_unique<std::vector<Plain>>(static_cast<size_t>(kMoves));
  for (int cut = 0; cut < kCuts; ++cut)
    for (int i = 0; i < kMovesInCut; ++i)
      (*moves)[size_t(cut) * kMovesInCut + i].position = GetPosition(cut, i);
  return moves;
}

const auto& Get(const misc::krAutoPointer<cadcam::krCNCMove>& move) {
  return move->GetPosition();
}
// Also takes the five axis moves, through a reference to their base, so nothing is copied.
const auto& Get(const PlainThreeAxisMove& move) {
  return move.position;
}

template <class Make>
void Walk(benchmark::State& state, Make make) {
  // Large blocks, such as the vector's, may be mapped separately by malloc. These are counted in
  // hblkhd and not in uordblks, hence the sum.
  const auto getMemory = [] { return double(mallinfo2().uordblks + mallinfo2().hblkhd); };
  const double before = getMemory();
  // Made outside the timed loop: the time is that of the walk alone, and the memory is read while
  // the moves are still held.
  const auto moves = make();
  state.counters["bytes/move"] = (getMemory() - before) / kMoves;
  for (auto _ : state) {
    cadcam::krTPoint3d<double> sum;
    for (const auto& move : *moves) sum += Get(move);
    benchmark::DoNotOptimize(sum);
  }
}

void Build(benchmark::State& state) {
  // The path is a temporary that dies at the end of the statement, so each iteration also times
  // its destruction.
  for (auto _ : state) benchmark::DoNotOptimize(MakeToolPath<kr5axMove>());
}

BENCHMARK_CAPTURE(Walk, plain_3_axis, MakePlainMoves<PlainThreeAxisMove>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Walk, toolpath_3_axis, MakeToolPath<kr3axMove>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Walk, plain_5_axis, MakePlainMoves<PlainFiveAxisMove>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Walk, toolpath_5_axis, MakeToolPath<kr5axMove>)->Unit(benchmark::kMillisecond);
BENCHMARK(Build)->Unit(benchmark::kMillisecond);

}  // namespace
