// Rotary jobs as a host runs them: from an STL file to a toolpath.
#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/tools/krmills.h"
#include "examples/cutcheck.h"
#include "examples/shaft.h"
#include "mathdef/tests/units.h"
#include "misc/tests/scratchfolder.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "platform/os/tests/warnings.h"
#include "shapedepot/krshapedepot.h"

namespace {

using Units = measures::krUnitsFactory::Units;
using RotaryParams = krRotaryMachiningBasedTpCalcParams;
using measures::kMetric;

// Works on a copy because ChangeUnits converts in place, so the caller's mesh keeps its own units.
krMeshArray MakeMeshes(const cadcam::krTMesh<double>& mesh, Units units) {
  cadcam::krTMesh<double> copy = mesh;
  copy.ChangeUnits(units);
  krMeshArray meshes;
  meshes.AddMesh(copy);
  return meshes;
}

// An STL file stores no units, so the reader is told that the numbers are metric, and only then
// does MakeMeshes convert them to the units of the job. The scratch folder lives until the return
// value is built, so the file is still there while it is read.
krMeshArray ReadPart(Units units) {
  const ScratchFolder folder;
  krStlTranslator::StlWrite(folder.Path("bosses.stl"), *shaft::MakeBossedPart());
  return MakeMeshes(*krStlTranslator::StlRead(folder.Path("bosses.stl"), kMetric), units);
}

// An end mill of 6 mm takes the bosses out of the bar in two layers.
std::vector<cutcheck::Position> Calculate(Units units, const std::function<void(RotaryParams&)>& prepare,
                                          const cadcam::krTMesh<double>& bar = *shaft::MakeBossedStock()) {
  // One millimetre in units of the job: 1 for metric, 1/25.4 for inch. Plain lengths set below
  // must be multiplied by it, so the stepover of 2.4 becomes about 0.0945 in an inch job.
  const double mm = measures::krUnitsFactory::GetScaleFactor(kMetric, units);
  krShapeDepot job(units);
  krRotaryMachiningGeos geometry;
  geometry.SetWallSurfaces(ReadPart(units));
  job.SetRotaryMachiningGeos(geometry);
  job.SetStockDefinition(MakeMeshes(bar, units));
  // The dimensions carry their own units, so they stay in millimetres for an inch job too and take
  // no factor.
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      kMetric, 6, 20, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
      cadcam::CreateCylindricalArbor(6, 10, kMetric)}));
  kr5axParams& params = job.GetMachParam();
  params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
  params.SetMaxStepoverDistance(2.4 * mm);
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  methods.SetMethod(krTpCalcMethodsParams::Method::TcmRotaryMachiningBased);
  RotaryParams& rotary = methods.GetRotaryMachiningBasedTpCalcParams();
  rotary.SetRotationAxisDirection({1, 0, 0});
  rotary.GetMachiningAreaRoughingParams().SetDepthStep(2.5 * mm);
  // Runs after the common settings, so that a case can override them, and before the calculation,
  // which has to see the result.
  prepare(rotary);

  interact::krUpdateHandlerGeneric handler;
  job.SetUpdateHandler(handler);
  krShapeDepot::krCollisionsReport report;
  cadcam::krToolPath path = job.CalcToolPath(report);
  // Has to come before the conversion below, after which the path is metric in either case.
  EXPECT_EQ(path.GetUnits(), units);
  // Callers can then compare both units with the same expected millimetres.
  path.ChangeUnits(kMetric);
  return cutcheck::GetPositions(path);
}

}  // namespace

TEST(RotaryJob, CutsTheBossesOfAFileInBothUnits) {
  // Each case changes at most one setting of the common job; the roughing case takes it as it is.
  const struct {
    const char* name;
    std::function<void(RotaryParams&)> prepare;
    double lengths[2];  // of the cuts on the upper and the lower layer
  } cases[] = {
      {"roughing", [](RotaryParams&) {}, {4710, 4160}},
      {"finishing",
       [](RotaryParams& rotary) { rotary.SetMachiningType(RotaryParams::MachiningType::RmbMtFinishing); },
       {199, 192}},
      {"spiral",
       [](RotaryParams& rotary) { rotary.SetPatternType(RotaryParams::PatternType::RmbPtOffsetSpiral); },
       {4975, 4396}},
  };
  for (const auto& row : cases) {
    for (const Units units : {kMetric, measures::krUnitsFactory::Inch}) {
      SCOPED_TRACE(testing::Message() << row.name << ", units " << units);
      const auto positions = Calculate(units, row.prepare);
      double lengths[2] = {};
      for (size_t i = 1; i < positions.size(); ++i) {
        // A stretch counts as cutting only if both of its ends do. The moves from a cut into a
        // link and back would otherwise add to the lengths.
        if (positions[i].isLink || positions[i - 1].isLink) continue;
        const auto &a = positions[i - 1].tip, &b = positions[i].tip;
        // The bar turns about x, so the distance from the axis comes from y and z alone.
        const double radius = std::hypot(b.y, b.z);
        // Every cutting move has to end on one of the two layers, at a radius of 22.5 or 20.005,
        // which lie about one depth step of 2.5 apart.
        EXPECT_LT(std::min(std::abs(radius - 22.5), std::abs(radius - 20.005)), 0.01);
        // The comparison serves as the index: a radius of 22.5 gives 0, the upper layer, and
        // 20.005 gives 1, the lower one.
        lengths[radius < 21] += Distance(a, b);
      }
      // One percent is allowed, so 47.1 mm for the 4710 of roughing but only 1.92 mm for the 192
      // of finishing.
      for (int layer = 0; layer < 2; ++layer)
        EXPECT_NEAR(lengths[layer], row.lengths[layer], 0.01 * row.lengths[layer]);
    }
  }
}

// The path then begins where the bar should be gone already.
TEST(RotaryJob, WarnsOfAnEmptyStock) {
  // Has to exist before the first calculation, and gathers the texts of both.
  const os::test::Warnings warnings;
  Calculate(kMetric, [](RotaryParams&) {});
  // The normal bar must give no warning, or the single one expected below could not be put down to
  // the empty bar.
  EXPECT_TRUE(warnings.texts.empty());
  // The third argument replaces the default bar by a mesh without any triangles.
  Calculate(kMetric, [](RotaryParams&) {}, cadcam::krTMesh<double>(kMetric));
  ASSERT_EQ(warnings.texts.size(), 1u);
  EXPECT_NE(warnings.texts[0].find(L"stock has no surfaces"), std::wstring::npos);
}
