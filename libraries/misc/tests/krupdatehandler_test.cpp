/*
 * Follows progress from nested executants up to a host that records what it is told. Each
 * executant covers an interval of its parent, so a fraction set deep down is mapped level by level
 * to a percentage for the host. Aborts travel the other way: the host is asked, and the
 * executant's call ends with an exception of code 6000. The later tests put an old-style callback
 * in the host's place, and a collector that averages many tasks between the executants.
 */
#include <gtest/gtest.h>

#include <vector>

#include "misc/krexception.h"
#include "misc/krupdatehandlerbase.h"
#include "misc/krupdatehandlerexecutantcollector.h"
#include "misc/threads/krparallelfor.h"

namespace interact {
namespace {

struct Host : krUpdateHandlerGeneric {
  void UpdateOperation(const krOperationProgressInfo& info, bool) override { operations.push_back(info); }
  void SetProgress(double percent) override { progress.push_back(percent); }
  bool IsAbortRequested() override { return abort; }
  void BeginOperation(uint32_t id) override { begun.push_back(id); }
  void ReportValue(uint64_t value) override { reported = value; }

  std::vector<krOperationProgressInfo> operations;
  std::vector<double> progress;
  std::vector<uint32_t> begun;
  uint64_t reported = 0;
  bool abort = false;
};

// The order of the members matters: the tree takes the host, the manager the tree, and the root
// comes from the manager.
struct Progress : testing::Test {
  misc::krAutoPointer<Host> host = misc::MakeAutoPointer<Host>();
  misc::krAutoPointer<krUpdateHandlerOperationTree> tree =
      misc::MakeAutoPointer<krUpdateHandlerOperationTree>(host);
  krUpdateHandlerManager manager{tree};
  misc::krAutoPointer<krUpdateHandlerExecutant> root = manager.GetRootExecutant();
};

// Gives 0 when nothing was thrown. Exceptions of other types pass through and fail the test.
unsigned int CodeOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const krmiscException& exception) {
    return exception.GetErrorCode();
  }
  return 0;
}

TEST_F(Progress, ChildrenMapTheirFractionsIntoTheParents) {
  const auto first = root->CreateChild(L"first", 0, 0.0, 0.5);
  const auto inner = first->CreateChild(L"inner", 0, 0.5, 1.0);
  // The inner interval is 0.25 to 0.5 of the root, and its middle 0.375. The second child gives
  // 0.2 + 0.5 * 0.4 = 0.4.
  inner->SetFraction(0.5);
  root->CreateChild(L"second", 0, 0.2, 0.6)->SetFraction(0.5);
  EXPECT_EQ(host->progress, (std::vector<double>{37.5, 40.0}));
}

TEST_F(Progress, ReportsAreThinnedOut) {
  // The root drops the tiny first step but passes on 0 and even a repeated value.
  for (const double fraction : {0.005, 0.0, 0.3, 0.3}) root->SetFraction(fraction);
  EXPECT_EQ(host->progress, (std::vector<double>{0, 30, 30}));
  host->progress.clear();
  const auto child = root->CreateChild(L"child", 0, 0.0, 1.0);
  // A child is stricter: 0.3 would go back, and 31.4 is only 0.9 past the 30.5 reported last. 31.6
  // is 1.1 past it and goes through.
  for (const double fraction : {0.0, 0.305, 0.3, 0.314, 0.316}) child->SetFraction(fraction);
  EXPECT_EQ(host->progress, (std::vector<double>{30.5, 31.6}));
}

TEST_F(Progress, AbortEndsTheNextCall) {
  const auto child = root->CreateChild(L"child", 0, 0.0, 1.0);
  host->abort = true;
  EXPECT_EQ(CodeOf([&] { child->CheckAbort(); }), 6000u);
  host->abort = false;  // other threads ask later
  // The abort stays in force though the host has withdrawn it, and it is raised even for a step
  // too small to be reported.
  EXPECT_EQ(CodeOf([&] { child->SetFraction(0.001); }), 6000u);
  EXPECT_TRUE(host->progress.empty());
}

TEST_F(Progress, OperationsBeginOncePerExecutant) {
  const auto a = root->CreateChild(L"a", 0, 0, 1), b = root->CreateChild(L"b", 0, 0, 1);
  a->BeginOperation(7);
  a->BeginOperation(7);
  // A copy counts as the same executant, so it doesn't begin the operation again; b is another one
  // and does.
  krUpdateHandlerExecutant(*a).BeginOperation(7);
  b->BeginOperation(7);
  EXPECT_EQ(host->begun, (std::vector<uint32_t>{7, 7}));
  // Needs more than 32 bits, so a narrowed value would show.
  a->ForwardValue(1ull << 40);
  EXPECT_EQ(host->reported, 1ull << 40);
}

TEST_F(Progress, StepsStayWithinTheirCount) {
  const auto child = root->CreateChild(L"child", 3, 0, 1);
  std::vector<uint64_t> steps{child->GetCurrentStep()};
  for (int i = 0; i < 3; ++i) {
    child->Step();
    steps.push_back(child->GetCurrentStep());
  }
  for (const uint64_t step : {10, 2}) {
    child->SetStep(step);
    steps.push_back(child->GetCurrentStep());
  }
  // Counting starts at 1 and Step stops at the count of 3. SetStep may go past it to 10, but not
  // back to 2.
  EXPECT_EQ(steps, (std::vector<uint64_t>{1, 2, 3, 3, 10, 10}));
  // The root has no steps, so its current step stays 0.
  root->Step();
  EXPECT_EQ(root->GetCurrentStep(), 0u);
}

TEST_F(Progress, RegisteredOperationsReachTheHostByKey) {
  krOperationRegistry registry;
  // The upper 32 bits are the high key, the lower ones the low key.
  registry.Add(L"cut", (5ull << 32) | 9);
  krUpdateHandlerExecutant cut(L"cut", tree.Get(), root.Get(), {}, &registry, 4, 0.5, 1.0);
  cut.Step();
  // The middle of the layer is 0.25 of the cut. The operation reports these 25 percent, while the
  // host's overall progress is 0.5 + 0.25 * 0.5 = 62.5 percent.
  cut.CreateChild(L"layer", 0, 0.0, 0.5)->SetFraction(0.5);
  ASSERT_EQ(host->operations.size(), 1u);
  const krOperationProgressInfo& info = host->operations[0];
  EXPECT_EQ(info.highKey, 5u);
  EXPECT_EQ(info.lowKey, 9u);
  EXPECT_EQ(info.stepCount, 4u);
  EXPECT_EQ(info.currentStep, 2u);
  EXPECT_EQ(info.percent, 25);
  EXPECT_EQ(host->progress, (std::vector<double>{62.5}));
}

TEST_F(Progress, IntervalsHaveSomeSlack) {
  root->CreateChild(L"", 0, -1e-6, 1.000001);
  // An end 5e-7 before its start still passes as rounding; 0.01 before it, or 0.1 outside the
  // range from 0 to 1, is refused.
  root->CreateChild(L"", 0, 0.5, 0.4999995);
  for (const auto& [start, end] : {std::pair(0.5, 0.49), std::pair(-0.1, 1.0), std::pair(0.0, 1.1)})
    EXPECT_THROW(root->CreateChild(L"", 0, start, end), misc::krException);
}

TEST(FakeRoot, DropsEverything) {
  krUpdateHandlerExecutant fake = krUpdateHandlerManager::CreateFakeRootExecutant(L"slicing");
  const auto child = fake.CreateChild(L"child", 0, 0, 1);
  child->SetFraction(0.5);
  child->CheckAbort();
  EXPECT_EQ(fake.GetCurrentStep(), 0u);
}

// Unlike Host, it gets fractions from 0 to 1 instead of percentages.
struct Callback : krUpdateHandlerBase {
  void SetProgress(double fraction) override { progress.push_back(fraction); }
  bool IsCancelled() override { return isCancelled; }
  std::vector<double> progress;
  bool isCancelled = false;
};

TEST(OldStyleCallback, TakesFractionsAndCancels) {
  const auto callback = misc::MakeAutoPointer<Callback>();
  ForwardToBase forward(callback);
  ForwardToExecutant step(forward.GetExecutant()->CreateChild(L"step", 0, 0.5, 1.0));
  step.SetProgress(0.5);
  EXPECT_EQ(callback->progress, std::vector<double>{0.75});
  EXPECT_FALSE(step.IsCancelled());
  callback->isCancelled = true;
  // Asking only returns the answer; setting progress after a cancel throws, and the callback hears
  // nothing more.
  EXPECT_TRUE(step.IsCancelled());
  EXPECT_EQ(CodeOf([&] { step.SetProgress(0.9); }), 6000u);
  EXPECT_EQ(callback->progress.size(), 1u);
}

TEST_F(Progress, CollectorReportsTheAverage) {
  const auto parent = root->CreateChild(L"parent", 11, 0.0, 1.0);
  krUpdateHandlerExecutantCollector collector(4, parent);
  EXPECT_EQ(parent->GetCurrentStep(), 1u);
  std::vector<misc::krAutoPointer<krUpdateHandlerExecutant>> tasks;
  for (int i = 0; i < 4; ++i) tasks.push_back(collector.CreateIndicator());
  tasks[0]->SetFraction(1.0);
  // Half of one task adds an eighth to the average of four: (1 + 0.5) / 4 = 37.5 percent.
  tasks[1]->CreateChild(L"half", 0, 0.0, 0.5)->SetFraction(1.0);
  tasks[3]->SetFraction(0.5);
  EXPECT_EQ(host->progress, (std::vector<double>{25, 37.5, 50}));
  EXPECT_EQ(parent->GetCurrentStep(), 6u);
  // All four announced indicators are handed out, so a fifth is refused.
  EXPECT_EQ(CodeOf([&] { collector.CreateIndicator(); }), 10011u);
  host->abort = true;
  EXPECT_EQ(CodeOf([&] { tasks[2]->SetFraction(0.1); }), 6000u);
}

TEST_F(Progress, CollectorOfNothingReportsZero) {
  krUpdateHandlerExecutantCollector collector(0, root);
  // No task will ever report here, so the 0 has to come from the constructor.
  EXPECT_EQ(host->progress, std::vector<double>{0});
  EXPECT_THROW(krUpdateHandlerExecutantCollector(1, nullptr), misc::krException);
}

TEST_F(Progress, ManyThreadsShareOneParent) {
  krUpdateHandlerExecutantCollector collector(200, root);
  // Host appends to a plain vector without a lock, so the calls that reach it must come one at a
  // time.
  misc::krParallelFor({}, 0, 200, [&](int32_t) {
    const auto task = collector.CreateIndicator();
    for (const double fraction : {0.25, 0.5, 0.75, 1.0}) task->SetFraction(fraction);
  });
  // The last report must be the full one; the tolerance is for rounding in the sum.
  EXPECT_NEAR(host->progress.back(), 100, 1e-9);
}

}  // namespace
}  // namespace interact
