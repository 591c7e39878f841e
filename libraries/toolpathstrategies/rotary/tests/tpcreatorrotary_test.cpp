// Whole rotary jobs, from the meshes to the toolpath.
#include "toolpathstrategies/rotary/tpcreatorrotary.h"

#include <gtest/gtest.h>

#include <map>

#include "examples/cutcheck.h"
#include "toolpathstrategies/rotary/tests/bossedshaft.h"

namespace {

struct Summary {
  std::map<int, double> lengths;  // of the cuts, by their radius in hundredths
};

Summary Summarize(const cadcam::krToolPath& path) {
  Summary summary;
  for (const auto& slice : path.GetChildren().front()->GetChildren()) {
    for (const auto& section : slice->GetChildren()) {
      if (section->GetKind() == cadcam::krTPSectionKind::Link) continue;
      std::optional<cadcam::krTPoint3d<double>> last;
      for (const auto& move : *section) {
        const auto p = move->GetPosition();
        if (last) summary.lengths[std::lround(100 * std::hypot(p.y, p.z))] += Distance(*last, p);
        last = p;
      }
    }
  }
  return summary;
}

// Plunges remove material, too: only rapid motion counts as a link.
std::vector<cutcheck::Position> GetPositions(const cadcam::krToolPath& path) {
  std::vector<cutcheck::Position> positions;
  for (const auto& pass : path.GetChildren()) for (const auto& slice : pass->GetChildren()) for (const auto& section : slice->GetChildren()) for (const auto& move : *section)
    positions.push_back({move->GetPosition(), cadcam::krTPoint3d<double>(move->GetToolOrientation()), move->GetMoveBoolean()});
  return positions;
}

TEST(TPCreatorRotary, RoughsAShaftWithBosses) {
  for (int mode = 0; mode < 5; ++mode) {
  BossedShaft job(mode == 4 ? 60 : 0);
  auto& rotary = job.params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  if (mode == 1) job.params.SetCurMachType(kr5axParams::machType::MachtypeZigzag);
  if (mode == 2) rotary.SetPatternType(krRotaryMachiningBasedTpCalcParams::PatternType::RmbPtOffsetSpiral);
  if (mode == 3) rotary.SetMachiningType(krRotaryMachiningBasedTpCalcParams::MachiningType::RmbMtFinishing);
  const cadcam::krToolPath path = job.Calculate(GetTPCreatorFactoryRotary());
  const Summary summary = Summarize(path);
  for (const auto& [radius, length] : summary.lengths) printf("%d: %g\n", radius, length);
  const cutcheck::Report report = cutcheck::Check(
      *job.shaft, *job.bar,
      cutcheck::MakeTool({.diameter = 6, .fluteLength = 20, .shankLength = 50, .holderLength = 90, .holderDiameter = 30}),
      GetPositions(path), {.spacing = 1.5});
  double left = 0;
  for (const auto& needle : report.needles) {
     if (std::abs(std::hypot(needle.base.y, needle.base.z) - 20) < 0.1 && std::abs(needle.normal.x) < 0.1 && std::abs(needle.base.x - 40) > 15) left = std::max(left, needle.GetLeft());
  }
  printf("gouge %g bite %g link %g shank %g holder %g left %g\n", report.gouge.length, report.bite.length,
         report.linkCut.length, report.shank.length, report.holder.length, left);
  }
}

}  // namespace
