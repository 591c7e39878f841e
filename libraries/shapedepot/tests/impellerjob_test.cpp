// Whole impeller jobs, from the meshes of a wheel to the toolpath.
#include <gtest/gtest.h>

#include <fstream>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/tools/krmills.h"
#include "examples/cutcheck.h"
#include "meshtools/krrevolvedprofilemeshcreator.h"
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
    params.SetResearchProjectFlg(true);
    params.SetResearchProjectSettings(L"GenericSlicing=true");
  }

  const Wheel wheel;
  const misc::krAutoPointer<Mesh> hub = meshtools::RevolveProfileAroundAxis(
      cadcam::kr2dPolyLine<double>(Wheel().MakeProfile(Wheel::GetHub, 0, 90)), {0, 0, 1}, {}, 0.002, kMetric,
      true);
  interact::krUpdateHandlerGeneric handler;
};

TEST(ImpellerJob, BladesAreFinishedWithoutGouges) {
  Job job;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);

  std::map<int, const Mesh*> meshes;
  const auto blades = job.wheel.MakeBlades();
  for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  meshes[static_cast<int>(meshes.size())] = job.hub.Get();
  const distTool::krDistToolMeshPoint distance(meshes);
  double deepest = 0, deepestLink = 0;
  size_t count = 0;
  const auto positions = cutcheck::GetPositions(path);
  for (size_t i = 1; i < positions.size(); ++i) {
    const auto getCenter = [&](size_t k) { return positions[k].tip + positions[k].axis * kBallRadius; };
    const double way = Distance(getCenter(i - 1), getCenter(i));
    const int steps = 1 + static_cast<int>(way / 0.5);
    for (int k = 1; k <= steps; ++k) {
      const Point center =
          getCenter(i - 1) + (getCenter(i) - getCenter(i - 1)) * (static_cast<double>(k) / steps);
      double& worst = positions[i].isLink || positions[i - 1].isLink ? deepestLink : deepest;
      worst = std::max(worst, kBallRadius - distance.GetDistance(center));
      ++count;
    }
  }
  std::printf("positions %zu samples %zu cut %.4f link %.4f passes %zu\n", positions.size(), count, deepest,
              deepestLink, path.GetPassesCount());
  EXPECT_GT(positions.size(), 1000);
  EXPECT_LT(deepest, 0.02);
}

}  // namespace
