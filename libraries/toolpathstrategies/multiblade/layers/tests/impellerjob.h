// A wheel in a job, with what its tests ask of the layers.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/tools/krmills.h"
#include "engine/job/kronthefly5axdata.h"
#include "engine/job/kronthefly5axdatahandler.h"
#include "misc/krexception.h"
#include "misc/krupdatehandlermanager.h"
#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"

namespace RotConfSpace::test {

using Pattern = krImpellerPatternParams::Pattern;
using SubPattern = krImpellerPatternParams::SubPattern;

constexpr double kBallRadius = 3, kTolerance = 0.01;
constexpr double kRounding = 0.01;  // of places in texts

// The mill is built as a temporary, so the caller gets a clone that it owns. With a radius of 3
// the diameter is 6.
inline misc::krAutoPointer<cadcam::krTool> MakeBallMill(double fluteLength = 20) {
  return cadcam::krSpherMill({measures::krUnitsFactory::Metric, 2 * kBallRadius, fluteLength, 60,
                              cadcam::krHolderDefinition(measures::krUnitsFactory::Metric),
                              cadcam::krArborDefinition(measures::krUnitsFactory::Metric)})
      .Clone();
}

// Holds job and surfaces for a whole run of krImpellerMultiLayerCreator. A test changes them first
// and calls Create afterwards; what it set stays in force for later calls in the same test.
struct ImpellerJob : testing::Test {
  ImpellerJob() : job(measures::krUnitsFactory::Metric) {
    job.SetResearchProjectSettings(L"GenericSlicing=true");
    job.SetCutTolerance(kTolerance);
    impeller.GetPatternParams().SetPattern(Pattern::IpBladeFinishing);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(5);
    geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(blades);
    geoSet.ImpellerGeos.HubSurfaces =
        misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{Wheel::MakeHub()});
  }

  misc::krAutoPointer<krMultiLayerRotConfSpace> Create(
      const misc::krAutoPointer<cadcam::krTool>& tool = MakeBallMill()) {
    const auto progress = misc::MakeAutoPointer<interact::krUpdateHandlerExecutant>(
        interact::krUpdateHandlerManager::CreateFakeRootExecutant(L""));
    krOnTheFly5axDataHandler handler;
    krOnTheFly5axData data({}, {}, {}, {}, measures::krUnitsFactory::Metric);
    krImpellerMultiLayerCreator creator(job, geoSet, C5AxisTool(tool), progress, handler, data);
    const auto layers = creator.Create();
    // The space is known only once the layers are made. If Create throws, the field keeps what it
    // had before.
    space = creator.GetWheel()->space;
    return layers;
  }
  // The wheel's first one, alone.
  void SetBlade(const Wheel& wheel) {
    // Only the surfaces of the job are replaced. The field blades still holds the whole wheel, so
    // distances for a single blade need that blade's own mesh.
    geoSet.ImpellerGeos.BladeSurfaces =
        misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{wheel.MakeBlade(0)});
  }
  // One pass round a single blade, with a ball mill unless it's flat.
  auto CreateSwarfPaths(const Wheel& one, double radius, double fluteLength, double shoulderLength,
                        double taper = 0, bool isFlat = false) {
    impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
    // The number of layers is set together with the flag that limits it.
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(1);
    SetBlade(one);
    const auto units = measures::krUnitsFactory::Metric;
    const cadcam::krTypedRevolvedTool::Dimensions size{units,
                                                       2 * radius,
                                                       fluteLength,
                                                       shoulderLength,
                                                       cadcam::krHolderDefinition(units),
                                                       cadcam::krArborDefinition(units)};
    // A flat mill goes before a taper, so taper has no effect when isFlat is set. The tapered mill
    // gets a corner radius as large as its radius, which makes its tip round like a ball.
    const auto mill = isFlat ? cadcam::krEndMill(size).Clone()
                      : taper > 0
                          ? cadcam::krTaperMill(size, {.angle = taper, .cornerRadius = radius}).Clone()
                          : cadcam::krSpherMill(size).Clone();
    return Create(mill)->GetSwarfPaths();
  }
  // From the top of the blade down.
  void SetBlendFinish(int cutsOnBlade, int cutsOnHub, double stepover) {
    using Blend = krImpellerBlendFinishParams;
    impeller.GetPatternParams().SetPattern(Pattern::IpBlendFinishing);
    Blend& blend = impeller.GetBlendFinishParams();
    // Both ranges are told to go by a number of cuts, as the counts for blade and hub are given
    // apart from each other.
    blend.SetBladeRangeDeterminationMode(Blend::RangeDeterminationMode::RdmCutCount);
    blend.SetHubRangeDeterminationMode(Blend::RangeDeterminationMode::RdmCutCount);
    blend.SetBladeCutCount(cutsOnBlade);
    blend.SetHubCutCount(cutsOnHub);
    blend.SetStepover(stepover);
    blend.SetSequencingMode(Blend::SequencingMode::SeqSteepFirst);
  }
  // Runs the whole creation and gives the message of a krException, or an empty text if nothing
  // was thrown. Other exceptions pass through and fail the test.
  misc::krstring GetError(const misc::krAutoPointer<cadcam::krTool>& tool = MakeBallMill()) {
    try {
      Create(tool);
    } catch (const misc::krException& e) {
      return e.GetMessage();
    }
    return L"";
  }

  // The order of these fields matters: blades are made from wheel, and impeller refers into job,
  // so each has to come after what it needs.
  const Wheel wheel;
  const meshtools::krMeshes blades = wheel.MakeBlades();
  kr5axParams job;
  krImpellerParams& impeller = job.GetTpCalculationMethodsParams().GetImpellerParams();
  kr5axGeoSet geoSet;
  // Empty until Create has succeeded once.
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space;
};

// Keys count from 0 in the order of the meshes. The map holds bare pointers, so the meshes have to
// live longer than it does.
inline std::map<int, const cadcam::krTMesh<double>*> NumberMeshes(const meshtools::krMeshes& meshes) {
  std::map<int, const cadcam::krTMesh<double>*> numbered;
  for (const auto& mesh : meshes) numbered[static_cast<int>(numbered.size())] = mesh.Get();
  return numbered;
}

// Measures to the nearest of all the blades given. The distance tool is built anew for each call.
inline double GetDistance(const meshtools::krMeshes& blades, const Wheel::Point& place) {
  std::map<int, const cadcam::krTMesh<double>*> meshes;
  for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  return distTool::krDistToolMeshPoint(meshes).GetDistance(place);
}

}  // namespace RotConfSpace::test
