// Whole impeller jobs, from the meshes of a wheel to the toolpath.
#include "shapedepot/tests/impellerjob.h"

#include <gtest/gtest.h>

namespace {

using namespace impellerjob;

using Pattern = krImpellerPatternParams::Pattern;

TEST(ImpellerJob, FinishesWithoutGouges) {
  const struct {
    const char* name;
    Pattern pattern;
    const wchar_t* switches;
    // These counts belong to the 5 cuts per section set below. The blades give 7 passes of 5
    // slices, the hub a single pass of 25, so a change to that setting or to the default wheel
    // means new numbers here.
    size_t passes, slices;  // of the path, and of each pass
    // False where the switches leave the tool as sliced or upright. Such a path is checked for
    // gouges on its cuts only.
    bool isTilted;
  } cases[] = {
      {"blades, as sliced", Pattern::IpBladeFinishing, L"GenericSlicing=true", 7, 5, false},
      {"blades, tool upright on the hub", Pattern::IpBladeFinishing, L"SkipTilt=true", 7, 5, false},
      {"blades", Pattern::IpBladeFinishing, L"", 7, 5, true},
      {"blades, tilted together", Pattern::IpBladeFinishing, L"TiltLater=true", 7, 5, true},
      {"hub", Pattern::IpHubFinishing, L"", 1, 25, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job;
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(c.pattern);
    impeller.GetCutParams().SetNoCutsPerSection(5);
    params.SetResearchProjectSettings(c.switches);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_EQ(c.passes, path.GetPassesCount());
    for (const auto& pass : path.GetChildren()) EXPECT_EQ(c.slices, pass->GetChildren().size());
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(onCuts, params.GetCutTolerance());
    // Without tilting, nothing is expected of the links or of the tool's body, so the two checks
    // below are left out.
    if (!c.isTilted) continue;
    EXPECT_LT(onLinks, params.GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), params.GetCutTolerance());
  }
}

// Layer by layer without a break.
TEST(ImpellerJob, FinishesABladeAlongAHelix) {
  using SubPattern = krImpellerPatternParams::SubPattern;
  // The helix may start from the hub, from the shroud or blend between them; the switches then
  // vary when tilting happens and how slices are made.
  const std::pair<SubPattern, const wchar_t*> cases[] = {
      {SubPattern::IspOffsetFromHub, L""},
      {SubPattern::IspOffsetFromHub, L"TiltLater=true"},
      {SubPattern::IspOffsetFromShroud, L""},
      {SubPattern::IspBlendBetwHubAndShroud, L"ContactBasedSlicing=true"},
  };
  for (const auto& [from, switches] : cases) {
    // The rows have no names, so a failure is traced by the number of the sub-pattern followed by
    // its switches, if there are any.
    SCOPED_TRACE(std::to_string(static_cast<int>(from)) + misc::ToNarrowString(switches));
    // With one blade there is no other to move on to, which would break the helix.
    Job job(Wheel{.bladeCount = 1});
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetSubPattern(from);
    // The number of layers takes part through this flag, so the two are set together.
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(3);
    impeller.GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge);
    params.SetResearchProjectSettings(switches);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // Three layers were asked for, yet they must come out joined in one pass; separate layers
    // would raise this count.
    EXPECT_EQ(1, path.GetPassesCount());
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(onCuts, params.GetCutTolerance());
    EXPECT_LT(onLinks, params.GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), params.GetCutTolerance());
  }
}

}  // namespace
