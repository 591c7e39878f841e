// A shaft with two bosses that a mill takes out of a round bar.
#pragma once

#include "cadcam/tools/krmills.h"
#include "meshtools/krrevolvedprofilemeshcreator.h"
#include "platform/tpengine/cuts/tests/calculation.h"
#include "platform/tpengine/job/c5axistool.h"
#include "platform/tpengine/params/krcollctrlopstockparams.h"
#include "platform/tpengine/params/krmachiningarearoughingparams.h"
#include "platform/tpengine/params/krrotarymachiningbasedtpcalcparams.h"
#include "platform/tpengine/params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/rotary/rotaryconfig.h"

// A piece of a ring about the x axis, from one x, radius and angle to another, in steps of 2 degrees.
inline void AddRingPiece(cadcam::krTMesh<double>& mesh, const cadcam::krTPoint3d<double>& from,
                         const cadcam::krTPoint3d<double>& to) {
  const int steps = static_cast<int>(std::lround((to.z - from.z) / 2));
  std::vector<cadcam::krTPoint3d<double>> points;
  for (int i = 0; i <= steps; ++i) {
    const double angle = (from.z + 2 * i) * mathdef::kDegToRad;
    for (const double radius : {from.y, to.y}) {
      for (const double x : {from.x, to.x})
        points.emplace_back(x, radius * std::cos(angle), radius * std::sin(angle));
    }
  }
  std::vector<cadcam::krTTriangle<double>> triangles;
  const auto addQuad = [&](uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    triangles.emplace_back(a, c, b);
    triangles.emplace_back(a, d, c);
  };
  for (uint32_t i = 0; i < static_cast<uint32_t>(steps); ++i) {
    const uint32_t p = 4 * i, q = p + 4;
    addQuad(p, q, q + 1, p + 1);          // inside
    addQuad(p + 2, p + 3, q + 3, q + 2);  // outside
    addQuad(p, p + 2, q + 2, q);          // at the lower x
    addQuad(p + 1, q + 1, q + 3, p + 3);
  }
  const uint32_t last = 4 * static_cast<uint32_t>(steps);
  addQuad(0, 1, 3, 2);
  addQuad(last, last + 2, last + 3, last + 1);
  mesh.Append({std::move(points), std::move(triangles), mesh.GetUnits()});
}

// The shaft has a radius of 20, the bosses and the bar one of 25.
struct BossedShaft : krTestCalculation {
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
  static constexpr auto kMetric = measures::krUnitsFactory::Metric;

  explicit BossedShaft(double turned = 0) {
    for (const double center : {0.0, 120.0}) {
      AddRingPiece(*shaft, {30, 19, center + turned - 20}, {50, 25, center + turned + 20});
    }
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
    rotary.SetRotationAxisDirection({1, 0, 0});
    rotary.GetMachiningAreaRoughingParams().SetDepthStep(2.5);
  }
  rotary::krRotaryConfig Read() const { return rotary::CreateConfiguration(params, axisTool, geoSet); }
  static Mesh Revolve(double radius) {
    return meshtools::RevolveProfileAroundAxis({{0, radius}, {80, radius}}, {1, 0, 0}, {0, 0, 0}, 0.003,
                                               kMetric);
  }

  const Mesh shaft = Revolve(20), bar = Revolve(25);
  const C5AxisTool axisTool{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      kMetric, 6, 20, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
      cadcam::CreateCylindricalArbor(6, 10, kMetric)})};
};
