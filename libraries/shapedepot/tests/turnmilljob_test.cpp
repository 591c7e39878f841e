// Turn-mill jobs as a host runs them: from an STL file to a toolpath.
#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "mathdef/tests/units.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "misc/tests/scratchfolder.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "shapedepot/krshapedepot.h"

namespace {

using Place = cadcam::krTPoint2d<double>;  // along the axis, and away from it
using Units = measures::krUnitsFactory::Units;
using measures::kInch;
using measures::kMetric;

// The shaft has a neck with a radius of 12 from x = 40 to 70, between ends of 21. It is converted
// before it is written, and the reader gets the same units, as an STL file does not record them.
krMeshArray ReadShaft(Units units) {
  const ScratchFolder folder;
  const auto shaft = meshtools::RevolveProfileAroundAxis(
      {{0, 21}, {40, 21}, {40, 12}, {70, 12}, {70, 21}, {100, 21}}, {1, 0, 0}, {}, 0.001, kMetric);
  shaft->ChangeUnits(units);
  krStlTranslator::StlWrite(folder.Path("shaft.stl"), *shaft);
  krMeshArray meshes;
  meshes.AddMesh(*krStlTranslator::StlRead(folder.Path("shaft.stl"), units));
  return meshes;
}

// Compares exactly, without a tolerance. Both paths must also end together: a path that merely
// begins like the other is not equal to it.
bool HaveEqualPositions(const cadcam::krToolPath& a, const cadcam::krToolPath& b) {
  auto i = a.begin(), j = b.begin();
  for (; !i.IsAtEnd() && !j.IsAtEnd(); ++i, ++j)
    if ((*i)->GetPosition() != (*j)->GetPosition()) return false;
  return i.IsAtEnd() && j.IsAtEnd();
}

// A saved job has its toolpath and calculates it again.
void CheckSaved(krShapeDepot& job) {
  const ScratchFolder folder;
  job.Serialize(folder.Path("shaft.job"));
  // Starts out metric even if the saved job is in inches, so the numbers can only match if the
  // file brings them back in the units of the job.
  krShapeDepot opened(kMetric);
  cadcam::krToolPath saved(kMetric);
  opened.Deserialize(folder.Path("shaft.job"), saved, false);
  EXPECT_TRUE(HaveEqualPositions(job.GetToolPath(), saved));
  interact::krUpdateHandlerGeneric handler;
  // The opened job is a new object and gets a handler of its own before it calculates.
  opened.SetUpdateHandler(handler);
  krShapeDepot::krCollisionsReport report;
  EXPECT_TRUE(HaveEqualPositions(saved, opened.CalcToolPath(report)));
}

// A mill 10 mm wide goes around the shaft and leaves half a millimetre.
cadcam::krToolPath Calculate(Units units, const wchar_t* switches) {
  const double mm = measures::krUnitsFactory::GetScaleFactor(kMetric, units);
  krShapeDepot job(units);
  krRotaryMachiningGeos geometry;
  geometry.SetWallSurfaces(ReadShaft(units));
  job.SetRotaryMachiningGeos(geometry);
  const auto tool = misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions());
  // Done before the job gets the tool, so that both have the same units.
  tool->ChangeUnits(units);
  job.SetToolInfo(tool);

  kr5axParams& params = job.GetMachParam();
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  methods.SetMethod(krTpCalcMethodsParams::Method::TcmTurnMillingBased);
  methods.GetTurnMillingBasedTpCalcParams().SetPartType(
      krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
  methods.GetTriangleMeshBasedTpCalcParams().SetRampAngle(3);
  krRotaryMachiningBasedTpCalcParams& rotary = methods.GetRotaryMachiningBasedTpCalcParams();
  rotary.SetRotationAxisDirection({1, 0, 0});
  // Moves the path off the walls. Beside the neck, 5 for half the mill and 0.5 of stock put it at
  // x = 45.5 and 64.5 instead of 40 and 70; above the neck it stays at a radius of 12.5 instead of
  // 12.
  rotary.SetWallSurfacesStockToLeave(0.5 * mm);
  // Gives the layers at 20, 18, 16 and 14 that the last case expects. One more step would reach
  // 12, below the 12.5 that the stock to leave permits.
  rotary.GetMachiningAreaRoughingParams().SetDepthStep(2 * mm);
  params.SetMachiningAreaMode(kr5axParams::machiningAreaMode::MachByRegions);
  params.SetMaxStepoverDistance(4 * mm);
  params.SetCutTolerance(0.01 * mm);
  params.SetResearchProjectSettings(switches);

  interact::krUpdateHandlerGeneric handler;
  job.SetUpdateHandler(handler);
  krShapeDepot::krCollisionsReport report;
  cadcam::krToolPath path = job.CalcToolPath(report);
  EXPECT_EQ(path.GetUnits(), units);
  // Needs the job right after its calculation, as it compares the path the job holds. The local
  // path is a copy, so converting it below does not affect the job.
  CheckSaved(job);
  path.ChangeUnits(kMetric);
  return path;
}

// Without links and the ways down into cuts.
std::vector<std::vector<Place>> GetCuts(const cadcam::krToolPath& path) {
  std::vector<std::vector<Place>> cuts;
  // Takes the sections two levels down, below the first child of the first child; other branches
  // are not looked at.
  for (const auto& section : path.GetChildren().front()->GetChildren().front()->GetChildren()) {
    std::vector<Place> places;
    for (const auto& move : *section) {
      const auto& tip = move->GetPosition();
      // Unrolls the position into the plane of the profile: a tip at (50, 12, 16) becomes (50,
      // 20).
      places.emplace_back(tip.x, std::hypot(tip.y, tip.z));
    }
    // A section that ends more than 0.01 nearer to the axis than it began is a way down. One from
    // 20 to 18 is dropped, while a cut that stays at 18 is kept. Each section that is no link must
    // have at least one move, since its first and last places are read.
    if (section->GetKind() != cadcam::krTPSectionKind::Link && places.front().y < places.back().y + 0.01)
      cuts.push_back(std::move(places));
  }
  return cuts;
}

}  // namespace

TEST(TurnMillJob, MachinesTheShaftOfAFile) {
  struct Case {
    const wchar_t* switches;
    // An arc with a radius of 0.5 passes the sharp corner of the offset, which lies 0.5 * sqrt(2)
    // from the centre, at a distance of about 0.207.
    double rounding;  // between the corners and the path; the stock to leave runs around them in an arc
    std::vector<std::vector<Place>> corners;  // of each cut
  };
  // The first case expects the bare profile of the shaft, the second the profile moved out by mill
  // and stock, and the third the single cuts in the neck.
  const Case cases[] = {
      {L"turnMillTopPolylineOutput=true", 0, {{{0, 21}, {40, 21}, {40, 12}, {70, 12}, {70, 21}, {100, 21}}}},
      {L"turnMillOnlySlicerOutput=true",
       0.5 * (std::sqrt(2) - 1),
       {{{-5.5, 0},
         {-5.5, 21.5},
         {45.5, 21.5},
         {45.5, 12.5},
         {64.5, 12.5},
         {64.5, 21.5},
         {105.5, 21.5},
         {105.5, 0}}}},
      {L"turnMillPreventExitChattering=false",
       0,
       {{{45.5, 20}, {64.5, 20}},
        {{45.5, 18}, {64.5, 18}},
        {{45.5, 16}, {64.5, 16}},
        {{45.5, 14}, {64.5, 14}}}},
  };
  for (const Case& row : cases)
    for (const Units units : {kMetric, kInch}) {
      SCOPED_TRACE(testing::Message() << misc::ToNarrowString(row.switches) << ", units " << units);
      const auto cuts = GetCuts(Calculate(units, row.switches));
      // Ends the test on a mismatch, because the loop below uses the same index for both lists.
      ASSERT_EQ(cuts.size(), row.corners.size());
      for (size_t i = 0; i < cuts.size(); ++i) {
        for (const Place& corner : row.corners[i]) {
          // Looks for the point of the cut nearest to this corner. Further points between the
          // corners do no harm here.
          double distance = 1e308;
          for (const Place& place : cuts[i]) distance = std::min(distance, Distance(place, corner));
          EXPECT_LT(distance, row.rounding + 0.02) << corner.x << ", " << corner.y;
        }
        // The corners alone would not show a path that strays outside between them; the box does.
        const auto box = cadcam::kr2dPolyLine<double>(cuts[i]).GetBoundingBox(),
                   expected = cadcam::kr2dPolyLine<double>(row.corners[i]).GetBoundingBox();
        // No rounding is allowed for, as the arcs still touch the straight sides that set the box.
        EXPECT_LT(Distance(box.min, expected.min) + Distance(box.max, expected.max), 0.02);
      }
    }
}
