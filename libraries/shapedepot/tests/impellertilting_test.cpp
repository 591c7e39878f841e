// Impeller jobs in which tools don't just lean as the calculation likes.
#include <gtest/gtest.h>

#include "platform/tpengine/params/krimpellertiltparams.h"
#include "shapedepot/tests/impellerjob.h"

namespace {

using namespace impellerjob;

using Pattern = krImpellerPatternParams::Pattern;
using SubPattern = krImpellerPatternParams::SubPattern;
using Strategy = krImpellerTiltParams::TiltStrategy;

TEST(ImpellerJob, TiltsToolsAsTheJobAsks) {
  // The rows combine what is cut, in which order and by which strategy the tool leans. Where two
  // rows agree in all three, the switches select another way of calculating.
  const struct {
    const char* name;
    Pattern pattern;
    SubPattern subPattern;
    Strategy strategy;
    const wchar_t* switches;
  } cases[] = {
      {"by lines along the blades", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsTiltLines, L""},
      {"by lines from tilted cuts", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsTiltLines, L"NewInterpolateMode=true"},
      {"by lines in channels", Pattern::IpRoughing, SubPattern::IspOffsetFromHub, Strategy::TsTiltLines, L""},
      {"along the blades", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub, Strategy::TsSwarfBlades,
       L""},
      {"with the tool's side", Pattern::IpBladeFinishing, SubPattern::IspSwarf, Strategy::TsFixedLeadLagAngle,
       L""},
      {"to the side only", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsFixedLeadLagAngle, L"OldTilt=true"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // A new job for each row keeps the strategy and switches of the last one out of this one.
    Job job;
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(c.pattern);
    impeller.GetPatternParams().SetSubPattern(c.subPattern);
    impeller.GetTiltParams().SetTiltStrategy(c.strategy);
    // Three layers are enough to show the tilting and keep the calculation small, roughing
    // included.
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(3);
    params.SetResearchProjectSettings(c.switches);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // The patterns give different numbers of passes, so none is fixed here. There must be at least
    // one, because an empty path would have nothing that could gouge and would pass the checks
    // below.
    EXPECT_GT(path.GetPassesCount(), 0u);
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    // The cuts and the body of the tool are held to the tolerance in all rows, whichever strategy
    // tilted the tool.
    EXPECT_LT(onCuts, params.GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), params.GetCutTolerance());
  }
}

}  // namespace
