// Jobs of hosts whose floating-point errors trap, also during calculations.
#include <gtest/gtest.h>

#include "examples/shaft.h"
#include "misc/tests/trappingerrors.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "toolpathstrategies/multiblade/tests/impellerjob.h"

namespace {

using Method = krTpCalcMethodsParams::Method;

krMeshArray GetAlone(const cadcam::krTMesh<double>& mesh) {
  krMeshArray meshes;
  meshes.AddMesh(mesh);
  return meshes;
}

// Turns a given job into one for the shaft by replacing its walls, stock and method. The tool is
// not set here, so the job keeps the one it came with.
void SetShaft(krShapeDepot& job, Method method) {
  krRotaryMachiningGeos geometry;
  geometry.SetWallSurfaces(GetAlone(*shaft::MakeBossedPart()));
  job.SetRotaryMachiningGeos(geometry);
  job.SetStockDefinition(GetAlone(*shaft::MakeBossedStock()));
  kr5axParams& params = job.GetMachParam();
  params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
  params.SetMaxStepoverDistance(2.4);
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  methods.SetMethod(method);
  // Set for rotary machining too, though the part type belongs to the parameters of turn-milling.
  methods.GetTurnMillingBasedTpCalcParams().SetPartType(
      krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
  krRotaryMachiningBasedTpCalcParams& rotary = methods.GetRotaryMachiningBasedTpCalcParams();
  rotary.SetRotationAxisDirection({1, 0, 0});
  rotary.GetMachiningAreaRoughingParams().SetDepthStep(2.5);
}

TEST(TrappingHost, CalculatesWithEachMethod) {
  for (const Method method :
       {Method::TcmRotaryMachiningBased, Method::TcmTurnMillingBased, Method::TcmMultiBladePartsBased}) {
    SCOPED_TRACE(static_cast<int>(method));
    impellerjob::Job job;
    job.GetMachParam().SetResearchProjectSettings(L"");
    // The multi-blade method runs on the impeller job as constructed; the other two need a part
    // that turns about x.
    if (method != Method::TcmMultiBladePartsBased) SetShaft(job, method);
    job.SetFPEFlag(true);
    // Made after the setup, so that the geometry is built outside its scope and the calculation
    // runs within it. It ends with each round, before the job does.
    const TrappingErrors host;
    krShapeDepot::krCollisionsReport report;
    // A job that gave up early would not trap either, so the path must hold at least one pass.
    EXPECT_GT(job.CalcToolPath(report).GetPassesCount(), 0u);
  }
}

}  // namespace
