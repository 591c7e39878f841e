// Jobs whose tool is too short: its holder runs into a flange while the mill would still have to cut beside
// it.
#include <gtest/gtest.h>

#include <cmath>
#include <cwchar>

#include "cadcam/tools/krmills.h"
#include "cadcam/toolshape/tests/makebyoutline.h"
#include "mathdef/tests/units.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "platform/os/tests/warnings.h"
#include "shapedepot/krshapedepot.h"

namespace {

using Units = measures::krUnitsFactory::Units;
using Method = krTpCalcMethodsParams::Method;
using measures::kInch;
using measures::kMetric;

// Profile points are given as place along x and radius. The mesh is made in millimetres and
// converted afterwards, so that the tolerance of 0.005 means the same for both units.
krMeshArray Revolve(const cadcam::kr2dPolyLine<double>& profile, Units units) {
  const auto mesh = meshtools::RevolveProfileAroundAxis(profile, {1, 0, 0}, {}, 0.005, kMetric);
  mesh->ChangeUnits(units);
  krMeshArray meshes;
  meshes.AddMesh(*mesh);
  return meshes;
}

// All lengths are in millimetres, whatever the units of the job. Rows of the test fill the fields
// in order, so {20, 24} is a mill with 20 of flutes, a shank that ends at 24, a shank diameter of
// 10 and no outline.
struct Mill {
  double flutes, shank;  // from the tip
  double shankDiameter = 10;
  bool isDrawn = false;  // given by its outline

  // The shank always grows and the flutes only on request. With 13 more, {20, 60, 16} becomes {33,
  // 73, 16}, while {20, 24} with 9 more on the shank alone becomes {20, 33}.
  Mill GetLonger(double length, bool hasLongerFlutes) const {
    return {flutes + (hasLongerFlutes ? length : 0), shank + length, shankDiameter, isDrawn};
  }
};

struct Job {
  Method method;
  Units units;
  double limit;  // where the mill may begin: the chuck holds the flange

  // A journal with a radius of 12 beside a flange of 45, which ends at 20. Returns how near the mill came to
  // the flange on the journal.
  double Calculate(const Mill& mill) const {
    const double mm = measures::krUnitsFactory::GetScaleFactor(kMetric, units);
    krShapeDepot job(units);
    krRotaryMachiningGeos geometry;
    // The step from 45 down to 12 at x = 20 is the face of the flange, 33 high. The expected
    // lengths in the test start from this height.
    geometry.SetWallSurfaces(Revolve({{0, 45}, {20, 45}, {20, 12}, {80, 12}}, units));
    job.SetRotaryMachiningGeos(geometry);
    // The bar is 3 larger in radius than the flange and ends 2 behind the journal.
    job.SetStockDefinition(Revolve({{0, 48}, {82, 48}}, units));
    const cadcam::krEndMill tool(cadcam::krTypedRevolvedTool::Dimensions{
        .units = kMetric,
        .diameter = 10,
        .fluteLength = mill.flutes,
        .shoulderLength = mill.shank,
        .holder = cadcam::CreateCylindricalHolder(40, 60, kMetric),
        .arbor = cadcam::CreateCylindricalArbor(25, 10, kMetric),
        .shoulder = cadcam::krShoulderDefinitionExtender(mill.shankDiameter, mill.flutes, kMetric)});
    // Both forms describe the same mill, so the test can expect the same missing length from
    // either.
    job.SetToolInfo(mill.isDrawn ? cadcam::test::MakeByOutline(tool).Clone() : tool.Clone());
    kr5axParams& params = job.GetMachParam();
    params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
    params.SetMaxStepoverDistance(4 * mm);
    params.SetCutTolerance(0.05 * mm);
    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    methods.SetMethod(method);
    // Settings of both methods are made whichever one is chosen, so that one function serves the
    // whole test.
    methods.GetTurnMillingBasedTpCalcParams().SetPartType(
        krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
    methods.GetTriangleMeshBasedTpCalcParams().SetRampAngle(3);
    auto& rotary = methods.GetRotaryMachiningBasedTpCalcParams();
    rotary.SetRotationAxisDirection({1, 0, 0});
    rotary.GetMachiningAreaRoughingParams().SetDepthStep(3 * mm);
    rotary.SetAxialLimitFlg(true);
    rotary.SetAxialLimitStart(limit * mm);
    // Lies beyond the end of the part at 80 and of the bar at 82, so only the start of the range
    // holds the mill back.
    rotary.SetAxialLimitEnd(90 * mm);

    interact::krUpdateHandlerGeneric handler;
    job.SetUpdateHandler(handler);
    krShapeDepot::krCollisionsReport report;
    // Stays this large if no move comes down to the journal.
    double nearest = 1e308;
    for (const auto& move : job.CalcToolPath(report)) {
      // Positions come in units of the job; dividing by the factor gives millimetres again.
      const auto tip = move->GetPosition() / mm;
      // The journal has a radius of 12, and 0.1 more leaves room for the cut tolerance of 0.05.
      // The flange lies towards smaller x, so the smallest x is the nearest approach.
      if (std::hypot(tip.y, tip.z) < 12.1) nearest = std::min(nearest, tip.x);
    }
    return nearest;
  }
};

}  // namespace

TEST(ShortTool, IsToldWhatItLacks) {
  const struct {
    const char* name;
    Mill mill;
    // The mill has to reach 33 deep beside the flange, from 45 down to 12. A shank that ends at 24
    // lacks 9 of that. Where the shank is wider than the flutes, the flutes of 20 must do it alone
    // and lack 13. Zero stands for a job that must not warn.
    double limit, missing;
    const wchar_t *before, *after;  // the length in the text
  } cases[] = {
      {"holder in the way", {20, 24}, 10, 45 - 12 - 24, L"The tool would have to stick out by ", L" more."},
      {"shank in the way",
       {20, 60, 16},
       10,
       45 - 12 - 20,
       L"The tool's flutes would have to be ",
       L" longer, and stick out as much more."},
      {"drawn shank in the way",
       {20, 60, 16, true},
       10,
       45 - 12 - 20,
       L"The tool's flutes would have to be ",
       L" longer, and stick out as much more."},
      {"out of the flange's reach", {20, 24}, 40, 0, L"", L""},
  };
  for (const Method method : {Method::TcmRotaryMachiningBased, Method::TcmTurnMillingBased}) {
    for (const Units units : {kMetric, kInch}) {
      for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << c.name << ", method " << static_cast<int>(method) << ", units " << units);
        const Job job{method, units, c.limit};
        // Made anew for each case, so the counts below hold for this case only.
        const os::test::Warnings warnings;
        const double nearest = job.Calculate(c.mill);
        ASSERT_EQ(warnings.texts.size(), c.missing > 0 ? 1 : 0);
        if (c.missing == 0) continue;
        const std::wstring text = warnings.texts[0];
        const size_t at = text.find(c.before);
        ASSERT_NE(at, std::wstring::npos) << misc::ToNarrowString(text);
        EXPECT_TRUE(text.ends_with((units == kInch ? L" inch" : L" mm") + std::wstring(c.after)));
        // The number follows directly after the leading text, and stod stops at the unit behind
        // it. Inches are turned into millimetres, so about 0.354 inch is read as 9.
        const double missing =
            std::stod(text.substr(at + std::wcslen(c.before))) * (units == kInch ? 25.4 : 1);
        EXPECT_NEAR(missing, c.missing, 0.1);

        // Only a shank wider than the 10 mm of the mill calls for longer flutes, as with the 16 mm
        // shanks; elsewhere a longer shank is enough.
        const bool hasLongerFlutes = c.mill.shankDiameter > 10;
        // Uses the length read from the warning rather than the expected one, so the advice itself
        // is put to the test.
        const double reached = job.Calculate(c.mill.GetLonger(missing, hasLongerFlutes));
        EXPECT_LT(reached, nearest - 2);
        // With 300 more, length no longer limits this mill. Coming equally near shows that the
        // advised length is enough.
        EXPECT_NEAR(reached, job.Calculate(c.mill.GetLonger(300, hasLongerFlutes)), 0.1);
        // The collector has also seen both runs with longer mills, so a count of one means that
        // they added nothing.
        EXPECT_EQ(warnings.texts.size(), 1) << "the longer mill needs no warning";
      }
    }
  }
}
