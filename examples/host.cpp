// A small host program: machines one shaft on a lathe with a driven mill, and mills another one that turns in
// a rotary axis.
//
// The parts are written as STL files and read back, as a host would get them; mill.stl shows the first tool.
// The paths are checked by taking material away, and SVG pictures show them.
#include <chrono>
#include <fstream>
#include <iostream>

#include "cadcam/tools/krmills.h"
#include "cadcam/toolshape/krtoolmeshcreator.h"
#include "drawtoolpath.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "shaft.h"
#include "shapedepot/krshapedepot.h"

namespace {

constexpr double kTolerance = 0.01;

// One part with its stock, its tool and the function that sets its machining parameters. Run
// handles every job alike; what differs between them is in here.
struct Job {
  const char *partFile, *pictureFile;
  misc::krAutoPointer<cadcam::krTMesh<double>> part, stock;
  cutcheck::Mill mill;
  void (*setParameters)(kr5axParams&);
};

// The mill's lengths count from the tip, while holder and arbor want their own. With 80 and 40,
// the 40 above the shank are split into 20 of holder and 20 of arbor, which together fill the same
// space as the single holder disc that cutcheck::MakeTool creates.
misc::krAutoPointer<cadcam::krTool> CreateTool(const cutcheck::Mill& mill) {
  const double holderLength = mill.holderLength - mill.shankLength;
  return misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      .units = shaft::kUnits,
      .diameter = mill.diameter,
      .fluteLength = mill.fluteLength,
      .shoulderLength = mill.shankLength,
      .holder = cadcam::CreateCylindricalHolder(mill.holderDiameter, holderLength / 2, shaft::kUnits),
      .arbor = cadcam::CreateCylindricalArbor(mill.holderDiameter, holderLength / 2, shaft::kUnits)});
}

// Both turn about the x axis.
krRotaryMachiningBasedTpCalcParams& SetMethod(kr5axParams& params, krTpCalcMethodsParams::Method method) {
  params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
  params.SetCutTolerance(kTolerance);
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  methods.SetMethod(method);
  methods.GetRotaryMachiningBasedTpCalcParams().SetRotationAxisDirection({1, 0, 0});
  // Turn milling reads its depth steps and stock from the rotary parameters too, so both callers
  // continue with this object. It is a reference into params: changes take effect in place.
  return methods.GetRotaryMachiningBasedTpCalcParams();
}

void SetTurnMilling(kr5axParams& params) {
  auto& rotary = SetMethod(params, krTpCalcMethodsParams::Method::TcmTurnMillingBased);
  rotary.SetWallSurfacesStockToLeave(0.5);
  rotary.GetMachiningAreaRoughingParams().SetDepthStep(2);
  params.GetTpCalculationMethodsParams().GetTurnMillingBasedTpCalcParams().SetPartType(
      krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
  // Two fifths of the mill's diameter of 10. The other job keeps the same ratio with 2.4 for a
  // diameter of 6, so a change of mill in main calls for a look at these numbers.
  params.SetMaxStepoverDistance(4);
}

void SetRotaryMachining(kr5axParams& params) {
  auto& rotary = SetMethod(params, krTpCalcMethodsParams::Method::TcmRotaryMachiningBased);
  rotary.GetMachiningAreaRoughingParams().SetDepthStep(2.5);
  params.SetMaxStepoverDistance(2.4);
}

krMeshArray MakeMeshes(const cadcam::krTMesh<double>& mesh) {
  krMeshArray meshes;
  meshes.AddMesh(mesh);
  return meshes;
}

// Whether the path is good.
bool Run(const Job& settings) {
  const misc::krstring partFile(settings.partFile);
  krStlTranslator::StlWrite(partFile, *settings.part);
  // From here on the part is the mesh read back, for the calculation as well as for the check and
  // the picture. The stock is used as it was made.
  const auto part = krStlTranslator::StlRead(partFile, shaft::kUnits);
  std::cout << settings.partFile << ": " << part->GetNumberOfTriangles() << " triangles\n";

  krShapeDepot job(shaft::kUnits);
  krRotaryMachiningGeos geometry;
  geometry.SetWallSurfaces(MakeMeshes(*part));
  job.SetRotaryMachiningGeos(geometry);
  job.SetStockDefinition(MakeMeshes(*settings.stock));
  job.SetToolInfo(CreateTool(settings.mill));
  settings.setParameters(job.GetMachParam());
  interact::krUpdateHandlerGeneric handler;  // a real host shows progress, and can cancel
  job.SetUpdateHandler(handler);

  const auto start = std::chrono::steady_clock::now();
  krShapeDepot::krCollisionsReport collisions;
  // Copies the path into a flat list of tips and axes, which the check and the drawing share. The
  // time printed below includes this copying.
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(collisions));
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  double length = 0;
  // Starts at the second position, as each step needs the one before it; a path with fewer than
  // two has length 0.
  for (size_t i = 1; i < positions.size(); ++i) length += (positions[i].tip - positions[i - 1].tip).Length();
  std::cout << "The toolpath has " << positions.size() << " positions on " << std::round(length / 1000)
            << " m and took " << time.count() << " s\n";

  // Made from the same Mill as the tool given to the job, so the check removes material with the
  // shape the path was calculated for.
  const cutcheck::Tool tool = cutcheck::MakeTool(settings.mill);
  const cutcheck::Report report = cutcheck::Check(*part, *settings.stock, tool, positions);
  std::ofstream svg(settings.pictureFile);
  drawtoolpath::Draw(svg, *part, tool, positions, report);
  std::cout << "Deepest cut into the part: " << report.gouge.length << " mm; see " << settings.pictureFile
            << "\n";
  // The stream is false if the picture could not be opened or written. Gouges may reach 2.5 * 0.01
  // = 0.025. Shank and holder must remove nothing, but Check has already made them thinner by its
  // slack of 0.02. Bites, cuts by links and material left over do not affect the result.
  return svg.flush() && report.gouge.length <= 2.5 * kTolerance && report.shank.length == 0 &&
         report.holder.length == 0;
}

}  // namespace

// The try block spans the whole function, so a krException thrown while the parts are being made
// ends in the handler below as well.
int main() try {
  // No mill sets a corner radius, so it stays 0 and both are flat at the end. For the first,
  // MakeTool gives a cutter from 0 to 30, a shank up to 40 and a holder up to 80.
  const Job jobs[] = {
      {.partFile = "part.stl",
       .pictureFile = "toolpath.svg",
       .part = shaft::MakePart(),
       .stock = shaft::MakeStock(),
       .mill =
           {.diameter = 10, .fluteLength = 30, .shankLength = 40, .holderLength = 80, .holderDiameter = 30},
       .setParameters = SetTurnMilling},
      {.partFile = "bosses.stl",
       .pictureFile = "bosses.svg",
       .part = shaft::MakeBossedPart(),
       .stock = shaft::MakeBossedStock(),
       .mill =
           {.diameter = 6, .fluteLength = 20, .shankLength = 30, .holderLength = 60, .holderDiameter = 30},
       .setParameters = SetRotaryMachining},
  };
  krStlTranslator::StlWrite(
      L"mill.stl", cadcam::krToolMeshCreator::GetMesh(*CreateTool(jobs[0].mill), {.tolerance = kTolerance}));
  bool isGood = true;
  // Unlike &&, &= does not skip its right side: after a bad path the next job still runs and gets
  // its picture. An exception does end the loop.
  for (const Job& job : jobs) isGood &= Run(job);
  return isGood ? 0 : 1;
} catch (const misc::krException& exception) {
  std::cerr << misc::ToNarrowString(exception.GetMessageWithHistory()) << "\n";
  return 1;
}
