// Whole impeller jobs, from the meshes of a wheel to the toolpath.
#include <gtest/gtest.h>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/tools/krmills.h"
#include "examples/cutcheck.h"
#include "misc/krparallelfor.h"
#include "platform/tpengine/params/krimpellercutparams.h"
#include "platform/tpengine/params/krimpellermachlayerdefparams.h"
#include "platform/tpengine/params/krimpellerparams.h"
#include "platform/tpengine/params/krimpellerpatternparams.h"
#include "platform/tpengine/params/krlinkparams.h"
#include "platform/tpengine/params/krtpcalcmethodsparams.h"
#include "shapedepot/krshapedepot.h"
#include "toolpathstrategies/multiblade/tests/wheel.h"

namespace {

using RotConfSpace::test::Wheel;
using Point = Wheel::Point;
using Mesh = cadcam::krTMesh<double>;

constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr double kBallRadius = 3;
constexpr cutcheck::Mill kMill{.diameter = 2 * kBallRadius,
                               .fluteLength = 20,
                               .cornerRadius = kBallRadius,
                               .shankLength = 60,
                               .holderLength = 100,
                               .holderDiameter = 30};

// A ball mill finishes the blades of a wheel.
struct Job : krShapeDepot {
  Job() : krShapeDepot(kMetric) {
    krImpellerGeos geometry;
    krMeshArray blades, hubs;
    for (const auto& blade : wheel.MakeBlades()) blades.AddMesh(*blade);
    hubs.AddMesh(*hub);
    geometry.SetBladeSurfaces(blades);
    geometry.SetHubSurfaces(hubs);
    SetImpellerGeos(geometry);
    SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
        .units = kMetric,
        .diameter = kMill.diameter,
        .fluteLength = kMill.fluteLength,
        .shoulderLength = kMill.shankLength,
        .holder = cadcam::CreateCylindricalHolder(kMill.holderDiameter, 20, kMetric),
        .arbor = cadcam::CreateCylindricalArbor(kMill.holderDiameter, 20, kMetric)}));
    SetUpdateHandler(handler);

    kr5axParams& params = GetMachParam();
    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmMultiBladePartsBased);
    krImpellerParams& impeller = methods.GetImpellerParams();
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBladeFinishing);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(5);
    impeller.GetCutParams().SetAutodetectDimensionAndPositionFlg(true);
    params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
  }

  const Wheel wheel;
  const meshtools::krMeshPointer hub = Wheel::MakeHub();
  interact::krUpdateHandlerGeneric handler;
};

struct Depths {
  double ball = 0, link = 0;  // the ball on cuts, and on links
  double shank = 0;           // what is above the ball, holder included
};

// How deep the tool cuts into the wheel by plain distances, at its positions and between them.
Depths MeasureGouges(const Job& job, const cadcam::krToolPath& path) {
  std::map<int, const Mesh*> meshes{{0, job.hub.Get()}};
  const meshtools::krMeshes blades = job.wheel.MakeBlades();
  for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  const distTool::krDistToolMeshPoint distance(meshes);
  const auto positions = cutcheck::GetPositions(path);
  std::vector<Depths> depths(positions.size());
  misc::krParallelFor({}, 1, static_cast<int32_t>(positions.size()), [&](int32_t i) {
    const auto &from = positions[i - 1], &to = positions[i];
    const Point way = to.tip - from.tip, turn = to.axis - from.axis;
    const int steps = 1 + static_cast<int>(way.Length() / 0.5);
    double& ball = from.isLink || to.isLink ? depths[i].link : depths[i].ball;
    for (int k = 1; k <= steps; ++k) {
      const Point axis = (from.axis + turn * k / steps).Normalized();
      const Point tip = from.tip + way * k / steps;
      ball = std::max(ball, kBallRadius - distance.GetDistance(tip + axis * kBallRadius));
      if (k < steps) continue;
      const auto measure = [&](double height, double radius) {
        depths[i].shank = std::max(depths[i].shank, radius - distance.GetDistance(tip + axis * height));
      };
      for (double height = kBallRadius; height < kMill.shankLength; height += 1) measure(height, kBallRadius);
      // A ball in the holder's foot and one above it.
      for (const double height : {15, 25}) measure(kMill.shankLength + height, kMill.holderDiameter / 2);
    }
  });
  Depths deepest;
  for (const Depths& d : depths) {
    deepest = {std::max(deepest.ball, d.ball), std::max(deepest.link, d.link),
               std::max(deepest.shank, d.shank)};
  }
  return deepest;
}

TEST(ImpellerJob, CutsWithoutGouges) {
  using Pattern = krImpellerPatternParams::Pattern;
  const struct {
    const char* name;
    Pattern pattern;
    const wchar_t* switches;
    size_t passes, slices;  // of the path, and of each pass
    bool isTilted;
  } cases[] = {
      {"blades, as sliced", Pattern::IpBladeFinishing, L"GenericSlicing=true", 7, 5, false},
      {"blades, tool on the hub", Pattern::IpBladeFinishing, L"SkipTilt=true", 7, 5, false},
      {"blades", Pattern::IpBladeFinishing, L"", 7, 5, true},
      {"hub", Pattern::IpHubFinishing, L"", 1, 25, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job;
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(c.pattern);
    impeller.GetCutParams().SetNoCutsPerSection(5);
    params.SetResearchProjectFlg(true);
    params.SetResearchProjectSettings(c.switches);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_EQ(c.passes, path.GetPassesCount());
    for (const auto& pass : path.GetChildren()) EXPECT_EQ(c.slices, pass->GetChildren().size());
    const Depths depths = MeasureGouges(job, path);
    EXPECT_LT(depths.ball, params.GetCutTolerance());
    if (!c.isTilted) continue;
    EXPECT_LT(depths.link, params.GetCutTolerance());
    EXPECT_LT(depths.shank, params.GetCutTolerance());
  }
}

}  // namespace
