/*
 * Tests the entry to the engine with strategies that are mere lambdas, so that no real toolpath is
 * calculated. The fixture owns nearly all that krTPCreatorArguments refers to, because that struct
 * holds references. A test adds its strategies first, sets parameters or traps, and then calls
 * Calculate or one of the checks. What the strategy did is read from the returned toolpath, the
 * host or a captured variable.
 */
#include "engine/job/krtpengineif.h"

#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <limits>

#include "engine/job/c5axistool.h"
#include "engine/job/kr5axdetailedcollinfo.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/job/krcachinginfo.h"
#include "engine/job/kronthefly5axdata.h"
#include "engine/job/kronthefly5axdatahandler.h"
#include "engine/job/tests/teststrategy.h"
#include "mathdef/tests/units.h"
#include "misc/krupdatehandlermanager.h"
#include "params/krtpengineex.h"

namespace {

using Method = krTpCalcMethodsParams::Method;
using measures::kInch;

// Keeps the last progress, in percent, and asks for an abort once a test sets the flag.
class Host : public interact::krUpdateHandlerGeneric {
 public:
  void SetProgress(double percent) override { progress = percent; }
  bool IsAbortRequested() override { return abort; }
  double progress = 0;
  bool abort = false;
};

struct krtpengineIfTest : testing::Test {
  cadcam::krToolPath Calculate(Method method, bool keepTraps = false) {
    params.GetTpCalculationMethodsParams().SetMethod(method);
    // A local is enough, as the calculation is over when Calculate returns.
    krCachingIOData caching{input};
    // The order must be that of the struct's members. The last two are left at their defaults,
    // since Calculate sets them.
    return krtpengineIf::Calculate(
        {tool, params, host, handler, data, geoSet, proxy, collisions, caching, machine, simulation},
        factories, keepTraps);
  }
  void Add(Method method, TestStrategy::Run run) {
    factories.push_back(misc::MakeAutoPointer<TestStrategy>(method, std::move(run)));
  }

  kr5axParams params{kInch};
  Host host;
  krtpengineIf::Factories factories;

 private:
  misc::krAutoPointer<cadcam::krTool> tool;
  krOnTheFly5axDataHandler handler;
  krOnTheFly5axData data{kInch};
  kr5axGeoSet geoSet;
  kr5axDataProxy proxy;
  kr5axDetailedCollInfo collisions;
  krCachingInfo input;
  misc::krAutoPointer<rigkit::krRigkitMachDef> machine;
  misc::krAutoPointer<motrex::krEngine> simulation;
};

TEST_F(krtpengineIfTest, RunsTheFirstStrategyThatApplies) {
  const auto addMoves = [](int count) {
    return [count](const krTPCreatorArguments& arguments) {
      for (int i = 0; i < count; ++i) arguments.toolPath->AddMove(misc::MakeAutoPointer<cadcam::kr3axMove>());
      arguments.updateHandlerManager->GetRootExecutant()->SetFraction(0.5);
    };
  };
  Add(Method::TcmTurning, addMoves(1));
  // Two strategies apply and one before them doesn't. The 2 moves below prove that the search
  // passed over the first and ended at the second.
  Add(Method::TcmOptic, addMoves(2));
  Add(Method::TcmOptic, addMoves(3));

  const cadcam::krToolPath toolPath = Calculate(Method::TcmOptic);
  EXPECT_EQ(2, std::distance(toolPath.begin(), toolPath.end()));
  EXPECT_EQ(kInch, toolPath.GetUnits());
  // The fraction of 0.5 that the strategy reported reaches the host as 50 percent.
  EXPECT_EQ(50, host.progress);
}

TEST_F(krtpengineIfTest, WithoutStrategyNamesTheMethod) {
  // A strategy for another method, so that the search has something to reject.
  Add(Method::TcmOptic, [](const auto&) {});
  try {
    Calculate(Method::TcmSwarfMillingBased);
    FAIL();
  } catch (const krTpengineEx& failure) {
    EXPECT_NE(std::string::npos, misc::ToNarrowString(failure.GetMessage()).find("Tcm swarf milling based"));
  }
}

TEST_F(krtpengineIfTest, HostCancels) {
  Add(Method::TcmOptic, [this](const krTPCreatorArguments& arguments) {
    host.abort = true;
    // Reporting progress is what notices the abort and raises, with code 6000; the strategy needs
    // no check of its own.
    arguments.updateHandlerManager->GetRootExecutant()->SetFraction(0.5);
  });
  try {
    Calculate(Method::TcmOptic);
    FAIL();
  } catch (const misc::krException& failure) {
    EXPECT_EQ(6000u, failure.GetErrorCode());
  }
}

TEST_F(krtpengineIfTest, TrapsOfTheHostAreKeptOnRequestAndAlwaysRestored) {
  int traps = 0;
  Add(Method::TcmOptic, [&](const auto&) { traps = fegetexcept(); });
  feenableexcept(FE_DIVBYZERO);
  // While the strategy runs, no trap is on; after the return the host's trap must be back. The
  // second call keeps it on throughout.
  Calculate(Method::TcmOptic, false);
  EXPECT_EQ(0, traps);
  EXPECT_EQ(FE_DIVBYZERO, fegetexcept());
  Calculate(Method::TcmOptic, true);
  EXPECT_EQ(FE_DIVBYZERO, traps);
  // The traps belong to the thread, and the tests that follow would otherwise inherit this one.
  fedisableexcept(FE_ALL_EXCEPT);
}

TEST_F(krtpengineIfTest, CutToleranceMustBePositiveAndFinite) {
  // With a strategy for the default method, a missing one can't be the cause of a failure.
  Add(params.GetTpCalculationMethodsParams().GetMethod(), [](const auto&) {});
  constexpr double inf = std::numeric_limits<double>::infinity();
  for (const double wrong : {0.0, -0.1, inf, std::numeric_limits<double>::quiet_NaN()}) {
    params.SetCutTolerance(wrong);
    EXPECT_THROW(krtpengineIf::Validate(params, {}, factories), kr5axParamsEx) << wrong;
  }
  params.SetCutTolerance(1e-9);
  EXPECT_NO_THROW(krtpengineIf::Validate(params, {}, factories));
}

// They would stand in the toolpath. Some hosts leave feeds at 0, and set them when NC code is written.
TEST_F(krtpengineIfTest, FeedsMustBeFinite) {
  Add(params.GetTpCalculationMethodsParams().GetMethod(), [](const auto&) {});
  for (const auto setFeed : {&kr5axParams::SetFeedRate, &kr5axParams::SetPlungeFeedRate,
                             &kr5axParams::SetRetractFeedRate, &kr5axParams::SetRapidFeedrate}) {
    // 0 comes last, so that each feed is finite again before the next one has its turn.
    for (const double feed : {std::nan(""), HUGE_VAL, 0.0}) {
      (params.*setFeed)(feed);
      // The comparison gives 1 for NaN and infinity and 0 for 0, which is the number of problems
      // expected.
      EXPECT_EQ(krtpengineIf::BatchValidation(params, {}, factories).size(), feed != 0) << feed;
    }
  }
}

}  // namespace
