// Fine mills take long before anything is sliced, while the job looks for what the tool lacks, and while
// pockets are cut: hosts can stop it there, too, and see it go on.
#include <gtest/gtest.h>

#include <atomic>

#include "misc/krupdatehandlermanager.h"
#include "misc/tests/getexception.h"
#include "toolpathstrategies/rotary/conelayerdefinition.h"
#include "toolpathstrategies/rotary/createcutsforradius.h"
#include "toolpathstrategies/rotary/findmissinglength.h"
#include "toolpathstrategies/rotary/layermap.h"
#include "toolpathstrategies/rotary/tests/bossedshaft.h"
#include "toolpathstrategies/rotary/tpcreatorrotary.h"

namespace {

using namespace kr::Rotary;

struct Handler : interact::krUpdateHandlerGeneric {
  bool IsAbortRequested() override { return ++questions > patience; }
  std::atomic<int> questions = 0, patience = 1'000'000;
};

void ExpectToBeHeard(const std::function<void(interact::krUpdateHandlerExecutant&)>& work,
                     int leastQuestions) {
  const auto handler = misc::MakeAutoPointer<Handler>();
  interact::krUpdateHandlerManager manager(
      misc::MakeAutoPointer<interact::krUpdateHandlerOperationTree>(handler));
  interact::krUpdateHandlerExecutant& progress = *manager.GetRootExecutant();
  work(progress);
  const int all = handler->questions;
  EXPECT_GE(all, leastQuestions);
  handler->questions = 0;
  handler->patience = all / 10;
  EXPECT_EQ(misc::GetExceptionCode([&] { work(progress); }), 6000);
  EXPECT_LT(handler->questions, all / 2);
}

TEST(RotaryCancelling, IsHeardWhileTheJobLooksForWhatTheToolLacks) {
  const BossedShaft job;
  const rotary::krRotaryConfig config = job.Read();
  const auto slices = CreateStockAndPartSlices(config, {{0, 22.5}, {0, 20}}, {});
  const auto part = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{job.shaft});
  ExpectToBeHeard([&](auto& progress) { FindMissingLength(config, part, slices, progress); }, 100);
}

// The shaft's facets are as long as the shaft.
TEST(RotaryCancelling, IsHeardWhileBodiesAreDrawn) {
  const BossedShaft job;
  const auto body = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{job.shaft});
  const ConeLayerDefinition::Space space({0, 0, 0}, {1, 0, 0});
  ExpectToBeHeard([&](auto& progress) { BodyMap(*body, space, 19, 0.4, &progress); }, 50);
}

// A layer may be a single pocket with hundreds of rings.
TEST(RotaryCancelling, IsHeardWhileAPocketIsCut) {
  BossedShaft job;
  job.params.SetMaxStepoverDistance(0.5);
  const rotary::krRotaryConfig config = job.Read();
  const auto slices = CreateStockAndPartSlices(config, {{0, 22.5}}, {});
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  ExpectToBeHeard(
      [&](auto& progress) { CreateCutsForRadius(slices[0], {}, config, logger, debug, "", &progress); }, 30);
}

TEST(RotaryProgress, RisesWhilePocketsAreCut) {
  BossedShaft job;
  job.Calculate(GetTPCreatorFactoryRotary());
  const std::vector<double>& reports = job.progress.reports;
  EXPECT_TRUE(std::ranges::is_sorted(reports));
  // They have the share from 76.5 to 85.5 %.
  EXPECT_GE(std::ranges::count_if(reports, [](double percent) { return 77 < percent && percent < 85; }), 5);
}

}  // namespace
