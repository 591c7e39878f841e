// A small host program: machines a shaft on a lathe with a driven mill.
//
// The part is written as part.stl and read back, as a host would get it; mill.stl shows the tool. The path is
// checked by taking material away, and toolpath.svg shows it.
#include <chrono>
#include <fstream>
#include <iostream>

#include "cadcam/tools/krmills.h"
#include "cadcam/toolshape/krtoolmeshcreator.h"
#include "drawtoolpath.h"
#include "platform/tpengine/params/krcollctrlopstockparams.h"
#include "platform/tpengine/params/krmachiningarearoughingparams.h"
#include "platform/tpengine/params/krrotarymachiningbasedtpcalcparams.h"
#include "platform/tpengine/params/krturnmillingbasedtpcalcparams.h"
#include "shaft.h"
#include "shapedepot/krshapedepot.h"

namespace {

constexpr cutcheck::Mill kMill{
    .diameter = 10, .fluteLength = 30, .shankLength = 40, .holderLength = 80, .holderDiameter = 30};
constexpr double kTolerance = 0.01;

misc::krAutoPointer<cadcam::krTool> MakeTool() {
  const double holderLength = kMill.holderLength - kMill.shankLength;
  return misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      .units = shaft::kUnits,
      .diameter = kMill.diameter,
      .fluteLength = kMill.fluteLength,
      .shoulderLength = kMill.shankLength,
      .holder = cadcam::CreateCylindricalHolder(kMill.holderDiameter, holderLength / 2, shaft::kUnits),
      .arbor = cadcam::CreateCylindricalArbor(kMill.holderDiameter, holderLength / 2, shaft::kUnits)});
}

// Turn-milling about the x axis, out of a round bar.
void SetParameters(kr5axParams& params) {
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  methods.SetMethod(krTpCalcMethodsParams::Method::TcmTurnMillingBased);
  methods.GetTurnMillingBasedTpCalcParams().SetPartType(
      krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
  krRotaryMachiningBasedTpCalcParams& rotary = methods.GetRotaryMachiningBasedTpCalcParams();
  rotary.SetRotationAxisDirection({1, 0, 0});
  rotary.SetWallSurfacesStockToLeave(0.5);
  rotary.GetMachiningAreaRoughingParams().SetDepthStep(2);
  params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
  params.SetMaxStepoverDistance(4);
  params.SetCutTolerance(kTolerance);
}

krMeshArray MakeMeshes(const cadcam::krTMesh<double>& mesh) {
  krMeshArray meshes;
  meshes.AddMesh(mesh);
  return meshes;
}

}  // namespace

int main() try {
  krStlTranslator::StlWrite(L"part.stl", *shaft::MakePart());
  const auto part = krStlTranslator::StlRead(L"part.stl", shaft::kUnits), stock = shaft::MakeStock();
  std::cout << "part.stl: " << part->GetNumberOfTriangles() << " triangles\n";

  krShapeDepot job(shaft::kUnits);
  krRotaryMachiningGeos geometry;
  geometry.SetWallSurfaces(MakeMeshes(*part));
  job.SetRotaryMachiningGeos(geometry);
  job.SetStockDefinition(MakeMeshes(*stock));
  const misc::krAutoPointer<cadcam::krTool> mill = MakeTool();
  krStlTranslator::StlWrite(L"mill.stl",
                            cadcam::krToolMeshCreator::GetMesh(*mill, {.tolerance = kTolerance}));
  job.SetToolInfo(mill);
  SetParameters(job.GetMachParam());
  interact::krUpdateHandlerGeneric handler;  // a real host shows progress, and can cancel
  job.SetUpdateHandler(handler);

  const auto start = std::chrono::steady_clock::now();
  krShapeDepot::krCollisionsReport collisions;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(collisions));
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  double length = 0;
  for (size_t i = 1; i < positions.size(); ++i) length += (positions[i].tip - positions[i - 1].tip).Length();
  std::cout << "The toolpath has " << positions.size() << " positions on " << std::round(length / 1000)
            << " m and took " << time.count() << " s\n";

  const cutcheck::Tool tool = cutcheck::MakeTool(kMill);
  const cutcheck::Report report = cutcheck::Check(*part, *stock, tool, positions);
  std::ofstream svg("toolpath.svg");
  drawtoolpath::Draw(svg, *part, tool, positions, report);
  std::cout << "Deepest cut into the part: " << report.gouge.length << " mm; see toolpath.svg\n";
  const bool isGood =
      report.gouge.length <= 2.5 * kTolerance && report.shank.length == 0 && report.holder.length == 0;
  return isGood && svg.flush() ? 0 : 1;
} catch (const misc::krException& exception) {
  std::cerr << misc::ToNarrowString(exception.GetMessageWithHistory()) << "\n";
  return 1;
}
