// Whole impeller jobs, with and without a bar. The rest of a wheel are the lowest layers of its channels,
// after another job has cut those above. Minutes on one thread; benchmarks/compare.py sets two states of the
// library against each other.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "platform/os/messagebox.h"
#include "trials/randomjob.h"

namespace {

using trials::Kind;

struct Case {
  const char* name;
  Kind kind;
  trials::JobOptions options;
};
constexpr uint64_t kSeed = 19;  // of a wheel in which the tools get down to the hub
const Case kCases[] = {
    {"finish", Kind::Finish, {}},
    {"rough", Kind::Rough, {}},
    {"rough_bar", Kind::Rough, {.isRoughed = true}},
    {"rough_rest", Kind::Rough, {.isRoughed = true, .isRest = true}},
    {"adaptive_bar", Kind::Adaptive, {.isRoughed = true}},
    {"fine", Kind::Rough, {.isFine = true}},
    {"fine_bar", Kind::Rough, {.isFine = true, .isRoughed = true}},
    {"fine_rest", Kind::Rough, {.isFine = true, .isRoughed = true, .isRest = true}},
};

void Calculate(benchmark::State& state, const Case& some) {
  size_t moves = 0;
  for (auto _ : state) {
    state.PauseTiming();
    trials::RandomJob job(kSeed, some.options, some.kind);
    interact::krUpdateHandlerGeneric handler;
    job.depot.SetUpdateHandler(handler);
    krShapeDepot::krCollisionsReport report;
    state.ResumeTiming();
    for ([[maybe_unused]] const auto& move : job.depot.CalcToolPath(report)) ++moves;
  }
  state.counters["moves"] = static_cast<double>(moves);
}

const bool kAreRegistered = [] {
  os::SetMessageBoxHandler([](const std::wstring&, const std::wstring&, uint32_t) { return 1; });
  // Nothing that earlier runs have stored.
  setenv("KR_USE_ENVIRONMENT_VARS", "1", true);
  setenv("KR_tpengine_Caching_Enabled", "0", true);
  for (const Case& some : kCases) {
    benchmark::RegisterBenchmark(some.name, [&some](benchmark::State& state) { Calculate(state, some); })
        ->Iterations(1)
        ->MeasureProcessCPUTime()
        ->UseRealTime()
        ->Unit(benchmark::kSecond);
  }
  return true;
}();

}  // namespace
