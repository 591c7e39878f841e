// Impeller jobs that finish the corner between blades and hub.
#include <gtest/gtest.h>

#include "platform/tpengine/params/krimpellerblendfinishparams.h"
#include "shapedepot/tests/impellerjob.h"

namespace {

using namespace impellerjob;

using Blend = krImpellerBlendFinishParams;
using Direction = krImpellerCutParams::CutDirection;

// The ball touches blades and hub, from the line where a larger one touched the blade to that on the hub.
TEST(ImpellerBlend, FinishesTheCornerWithoutGouges) {
  // The rows cut in layers leave out direction and isSpiral and get the defaults; only the helical
  // rows set them.
  const struct {
    const char* name;
    const wchar_t* switches;
    Wheel wheel;
    Direction direction = Direction::CdZigStartFromLeadEdge;
    bool isSpiral = false;
  } cases[] = {
      {"layers in a large fillet", L"", {.bladeCount = 2, .fillet = 5}},
      {"layers in a large fillet of an upright blade", L"", {.bladeCount = 1, .twist = 0, .fillet = 5}},
      {"layers on a helix", L"", {.bladeCount = 1}, Direction::CdHelicalStartFromLeadingEdge, true},
      {"rolling on a helix",
       L"NewBlendFinish=true",
       {.bladeCount = 1},
       Direction::CdHelicalStartFromLeadingEdge,
       true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // Each row gets a fresh job, so no setting leaks from one case into the next.
    Job job(c.wheel);
    kr5axParams& params = job.GetMachParam();
    // A reference into the job, as params is, so the setters below change the job itself. They
    // have to run before CalcToolPath.
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBlendFinishing);
    impeller.GetCutParams().SetCutDirection(c.direction);
    Blend& blend = impeller.GetBlendFinishParams();
    blend.SetReferenceToolRadius(6);
    blend.SetStepover(2);
    blend.SetBladeSpreadingDeterminationMode(Blend::SpreadingDeterminationMode::SdmStepover);
    blend.SetHubSpreadingDeterminationMode(Blend::SpreadingDeterminationMode::SdmStepover);
    blend.SetSequencingMode(Blend::SequencingMode::SeqSteepFirst);
    params.SetResearchProjectSettings(c.switches);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // Compares two truths, so it works both ways: a helix must be a single pass, and layers must
    // not be.
    EXPECT_EQ(path.GetPassesCount() == 1, c.isSpiral);
    // A pass has to reach each blade, so with two blades it needs at least two children.
    for (const auto& pass : path.GetChildren()) EXPECT_GE(pass->GetChildren().size(), c.wheel.bladeCount);
    // Gouges are measured apart for cuts and for the links between them, then for the body of the
    // tool; each has to stay below the tolerance set for cutting.
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(onCuts, params.GetCutTolerance());
    EXPECT_LT(onLinks, params.GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), params.GetCutTolerance());
  }
}

}  // namespace
