// A shaft with two bosses that a mill takes out of a round bar.
#pragma once

#include "cadcam/tools/krmills.h"
#include "engine/cuts/tests/calculation.h"
#include "engine/job/c5axistool.h"
#include "examples/shaft.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/rotary/rotaryconfig.h"

struct BossedShaft : krTestCalculation {
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
  static constexpr auto kMetric = measures::krUnitsFactory::Metric;

  // The body can use bar and axisTool, since members are initialized before it runs, in the order
  // of their declaration at the end of the struct.
  explicit BossedShaft(double turned = 0) : shaft(shaft::MakeBossedPart(turned)) {
    using List = std::vector<Mesh>;
    geoSet.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{shaft});
    geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{bar});
    tool = axisTool.GetTool();
    krCollCtrlOpStockParams& stock = params.GetCollCtrlOpStockParams();
    stock.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
    params.SetMaxStepoverDistance(2.4);
    params.SetResearchProjectSettings(L"subdivide_factor=16");  // the shaft is round enough
    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmRotaryMachiningBased);
    auto& rotary = methods.GetRotaryMachiningBasedTpCalcParams();
    // The shaft turns about the x axis.
    rotary.SetRotationAxisDirection({1, 0, 0});
    // Layers at 22.5 and 20, as the cancelling tests slice them, are one such step apart.
    rotary.GetMachiningAreaRoughingParams().SetDepthStep(2.5);
  }
  rotary::krRotaryConfig Read() const { return Read(axisTool); }
  // Takes the parameters as they are at the time of the call, so a test that wants another
  // step-over must set it before it reads the configuration. Another mill can be passed without
  // touching the one that the job calculates with.
  rotary::krRotaryConfig Read(const C5AxisTool& mill) const {
    return rotary::CreateConfiguration(params, mill, geoSet);
  }

  const Mesh shaft, bar = shaft::MakeBossedStock();
  // A mill 6 wide, so neighbouring passes at the step-over of 2.4 overlap.
  const C5AxisTool axisTool{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      kMetric, 6, 20, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
      cadcam::CreateCylindricalArbor(6, 10, kMetric)})};
};
