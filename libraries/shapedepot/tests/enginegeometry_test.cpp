// What a calculation gets of the job's geometry.
#include <gtest/gtest.h>

#include <cmath>
#include <fstream>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/stl/krstlwriter.h"
#include "mathdef/tests/units.h"
#include "misc/files/krfileutils.h"
#include "misc/tests/scratchfolder.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/surfaces/krsurfent.h"
#include "params/krmultiaxisroughingbasedtpcalcparams.h"
#include "params/krpocketmachiningcyclebasedtpcalcparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "shapedepot/krshapedepotint.h"

namespace {

using Method = krTpCalcMethodsParams::Method;
using measures::kInch;
using measures::kMetric;

// Checks which geometry a job hands to a calculation, and in what shape. Each test fills the job's
// geometry and parameters, calls Get5axGeoSet and inspects the result, which depends on the
// method, the pattern and the research settings chosen before the call. The helpers build meshes,
// edges and plates whose count or length along x shows where a result came from. Several tests
// call the same job repeatedly, which works because a call leaves the stored geometry as it is.
krMeshArray MakeMeshes(int count) {
  krMeshArray meshes;
  for (int i = 0; i < count; ++i) meshes.AddMesh(cadcam::test::MakeTorus(4, 4));
  return meshes;
}

// They meet end to end.
krCurvArray MakeEdges(int count) {
  // Edge i is a straight line of degree 1 from x = i to x = i + 1, so three of them joined end at
  // x = 3.
  krCurvArray edges;
  for (int i = 0; i < count; ++i)
    edges.AddCurve(krCurve({{double(i), 0, 0}, {i + 1.0, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1}));
  return edges;
}

TEST(EngineGeometry, EverythingKeepsItsPlace) {
  krShapeDepotInt job(kMetric);
  job.geoSet.SetCheckSurfArray3(MakeMeshes(3));
  job.geoSet.SetDrillPoints({{1, 2, 3}});
  job.geoSet.AdditionalMachiningSurfaces.SetAll({MakeMeshes(1), MakeMeshes(1), MakeMeshes(2)});
  // The emptied place in the middle has to survive as a null entry. If it were dropped, the two
  // meshes behind it would slip from index 2 to index 1.
  job.geoSet.AdditionalMachiningSurfaces.Empty(1);
  krAdditiveGeos additive;
  additive.SetWorkpieces({MakeMeshes(1), MakeMeshes(1)});
  additive.CleanWorkpiece(0);
  // A missing pattern and an existing one side by side show that null stays null and that the
  // second keeps its index.
  additive.SetMeshInfillPatterns({{}, misc::MakeAutoPointer<krAdditiveMeshInfillPattern>()});
  job.geoSet.AdditiveGeos = additive;
  job.geoSet.OpticGeos.SetParametricSurfaces({krDynParamStore(krDynParamDescriptor(L"Lens"))});
  // The list exists but has no entries, and the calculation is expected to get no list at all.
  job.originalTPOrthoList = misc::MakeAutoPointer<krShapeDepot::krOrthoList>();

  const kr5axGeoSet geoSet = job.Get5axGeoSet();
  // The setter counts from one and the result from zero, so the third array is found at index 2
  // and the others are null.
  EXPECT_FALSE(geoSet.CheckSurfaces[0] || geoSet.CheckSurfaces[1] || geoSet.CheckSurfaces[3]);
  EXPECT_EQ(3u, geoSet.CheckSurfaces[2]->size());
  EXPECT_EQ(3, geoSet.DrillPoints->at(0).z);
  ASSERT_EQ(3u, geoSet.AdditionalMachiningSurfaces.size());
  EXPECT_FALSE(geoSet.AdditionalMachiningSurfaces[1]);
  EXPECT_EQ(2u, geoSet.AdditionalMachiningSurfaces[2]->size());
  ASSERT_EQ(2u, geoSet.AdditiveGeos.Workpieces.size());
  EXPECT_FALSE(geoSet.AdditiveGeos.Workpieces[0]);
  EXPECT_FALSE(geoSet.AdditiveGeos.MeshInfillPatterns->at(0));
  EXPECT_TRUE(geoSet.AdditiveGeos.MeshInfillPatterns->at(1));
  EXPECT_EQ(L"Lens", geoSet.OpticGeos.ParametricSurfaces->at(0)->GetDescriptor()->GetName());
  EXPECT_FALSE(geoSet.OriginalTPOrthoList);
}

TEST(EngineGeometry, ResearchRecordsWithoutGeometryAreLeftOut) {
  krShapeDepotInt job(kMetric);
  const auto array = job.geoSet.ResearchGeos.GetResearchMeshesArray();
  for (const wchar_t* name : {L"first", L"second", L"third"}) {
    krResearchMeshes record;
    record.SetName(name);
    // The size is the number of records added so far: 0, 1 and 2. Only the second record goes
    // without meshes.
    if (array->Size() != 1) record.SetMeshes(MakeMeshes(1));
    array->AddResearchMeshes(record);
  }
  const kr5axGeoSet geoSet = job.Get5axGeoSet();
  ASSERT_EQ(2u, geoSet.ResearchGeos.Meshes.size());
  // Unlike the places in the test above, research records close up: the third moves to index 1 and
  // is told by its name.
  EXPECT_EQ(L"third", geoSet.ResearchGeos.Meshes[1].Name);
}

TEST(EngineGeometry, MethodsThatWantChainsGetOneCurve) {
  const krCurvArray curves = MakeEdges(3);
  krShapeDepotInt job(kMetric);
  job.geoSet.SetDriveCurves(curves);
  job.geoSet.SetProjectionCurves(curves);
  job.geoSet.SetTiltLines(curves);

  // The counts expected from three curves that meet: 3 means they are handed over singly, 1 that
  // they are joined into a chain.
  struct {
    Method method;
    size_t driveCurves, projectionCurves;
  } const cases[] = {{Method::TcmTriangleMeshBased, 3, 3},
                     {Method::TcmWireframeBased, 1, 3},  // its 5-axis profile
                     {Method::TcmTurning, 1, 1}};
  for (const auto& row : cases) {
    SCOPED_TRACE(int(row.method));
    job.params.GetTpCalculationMethodsParams().SetMethod(row.method);
    const kr5axGeoSet geoSet = job.Get5axGeoSet();
    ASSERT_EQ(row.driveCurves, geoSet.DriveCurves->size());
    EXPECT_EQ(row.projectionCurves, geoSet.ProjectionCurves->size());
    // The last curve ends at x = 3 whether it is the third edge or the whole chain, so no edge was
    // lost in joining.
    EXPECT_NEAR(3, geoSet.DriveCurves->back()->GetCurve().GetCurve()->points.back().x, 1e-12);
    // Tilt lines are never joined in these cases, and the second one still ends at x = 2.
    ASSERT_EQ(3u, geoSet.TiltLines->size());
    EXPECT_EQ(2, geoSet.TiltLines->at(1)->GetEnd().x);
  }
  // Joining happens in what is handed over. The job keeps its three curves, so the next row starts
  // from the same input.
  EXPECT_EQ(3u, job.geoSet.GetDriveCurves()->Size());
}

// Squares of the plane z = 0, side by side along x, each with a round hole.
krSurfArray MakePlates(int count, double size = 10) {
  cadcam::krUVKnotVectors knots(4, 4);
  // Integer division gives the knots 0, 0, 1, 1, which is a clamped degree 1 over the range 0 to
  // 1.
  for (size_t i = 0; i < 4; ++i) knots.SetUKnot(i, i / 2), knots.SetVKnot(i, i / 2);
  // The hole is given in surface parameters: a circle around (0.5, 0.5) with radius 0.3, which is
  // 3 long on a plate of size 10.
  const krTrimLoopInt hole(
      krCurveInt(kit::MakeEllipticArc({{0.5, 0.5, 0}}, 0.3, 0.3, 0, 360).value, krCurveSpace::parameterUV));
  krSurfArray plates;
  for (int i = 0; i < count; ++i) {
    const double x = i * size;
    cadcam::kr2dControlMatrix net(2, 2);
    // The first index runs along x and the second along y. The fourth number of each control point
    // is its weight.
    net[0][0] = {x, 0, 0, 1}, net[0][1] = {x, size, 0, 1};
    net[1][0] = {x + size, 0, 0, 1}, net[1][1] = {x + size, size, 0, 1};
    plates.AddSurface(krSurface(krSurfaceInt(net, 1, 1, knots, {hole}, false, true)));
  }
  return plates;
}

// How far the mesh reaches along x tells which surfaces it was made of.
double GetLength(const kr5axMeshes& meshes, size_t index) {
  return meshes->at(index)->GetBoundingBox().GetSize().x;
}

TEST(EngineGeometry, SurfacesKnowTheirTrimLoopsAndTheJobStaysAsItIs) {
  krShapeDepotInt job(kMetric);
  job.geoSet.SetDriveSurfArray(MakePlates(3));
  const kr5axGeoSet geoSet = job.Get5axGeoSet();
  ASSERT_EQ(3u, geoSet.DriveSurfaces->size());
  const krSurfEnt& last = *geoSet.DriveSurfaces->at(2);
  // The third plate starts at x = 20, and u = 1 is its far side.
  EXPECT_EQ(30, last.GetPoint(1, 0).x);
  // This point is 0.4 away from the center of the hole and so outside its radius of 0.3. The next
  // one is the center itself.
  EXPECT_TRUE(last.IsInside({0.5, 0.1}));
  EXPECT_FALSE(last.IsInside({0.5, 0.5}));
  // The polygon of the trim loop may be made for the calculation's surface, but not in the surface
  // that the job keeps.
  EXPECT_FALSE(job.geoSet.GetDriveSurfArray()->GetInt().GetAt(2).GetTrimLoop(1).IsPolygonValid());

  krSurfArray broken = MakePlates(1);
  // One surface without any content is enough to make the whole call fail, although the first
  // plate is fine.
  broken.AddSurface(krSurface(krSurfaceInt()));
  job.geoSet.SetDriveSurfArray(broken);
  EXPECT_THROW(job.Get5axGeoSet(), krKRShapeDepotException);
}

TEST(EngineGeometry, SlicedSurfacesReplaceTheMeshes) {
  krShapeDepotInt job(kInch);
  job.params.GetTpCalculationMethodsParams().SetMethod(Method::TcmTriangleMeshBased);
  job.params.GetTpCalculationMethodsParams().GetTriangleMeshBasedTpCalcParams().SetPattern(
      krTriangleMeshBasedTpCalcParams::Pattern::TcTmbConstantZ);
  job.geoSet.SetMachiningSurfaces(MakeMeshes(2));
  EXPECT_EQ(2u, job.Get5axGeoSet().MachiningSurfaces->size());
  job.params.SetResearchProjectSettings(L"UseNURBSSlicing=true");
  // With slicing of surfaces switched on, the meshes are no longer used, not even as a fallback
  // while there are no drive surfaces.
  EXPECT_FALSE(job.Get5axGeoSet().MachiningSurfaces);
  job.geoSet.SetDriveSurfArray(MakePlates(3));
  const kr5axGeoSet geoSet = job.Get5axGeoSet();
  ASSERT_EQ(3u, geoSet.MachiningSurfaces->size());
  // The surfaces have to carry the units of the job.
  EXPECT_EQ(kInch, geoSet.MachiningSurfaces->at(2)->GetUnits());
}

// A job with three plates to drive on and with both kinds of guiding curves: an upper and a lower
// edge, and three edge curves. The cut type decides which of them are handed over.
struct SurfaceBasedGeometry : testing::Test {
  SurfaceBasedGeometry() {
    job.params.GetTpCalculationMethodsParams().SetMethod(Method::TcmSurfaceBased);
    job.params.SetStepOverType(kr5axParams::StepOverType::SoExact);
    job.params.SetCurCutType(kr5axParams::cutType::CutBetweenCurves);
    job.params.SetMaxStepoverDistance(0.05);
    job.geoSet.SetDriveSurfArray(MakePlates(3));
    job.geoSet.SetUpperEdgeCurve(MakeEdges(1)[0]);
    // The second of two edges starts at x = 1 and the upper edge at x = 0, so the start tells
    // which is which.
    job.geoSet.SetLowerEdgeCurve(MakeEdges(2)[1]);
    job.geoSet.SetEdgeCurves(MakeEdges(3));
  }
  krShapeDepotInt job{kInch};
};

TEST_F(SurfaceBasedGeometry, DriveSurfacesBecomeOneMesh) {
  const kr5axGeoSet between = job.Get5axGeoSet();
  ASSERT_EQ(1u, between.MachiningSurfaces->size());
  EXPECT_NEAR(30, GetLength(between.MachiningSurfaces, 0), 1e-9);
  // Normals are made only on request, which comes with the setting further down.
  EXPECT_EQ(0u, between.MachiningSurfaces->at(0)->GetNumberOfNormals());
  // Cutting between curves takes the upper and the lower edge, in this order, and ignores the
  // three edge curves.
  ASSERT_EQ(2u, between.DriveCurves->size());
  EXPECT_EQ(1, between.DriveCurves->at(1)->GetCurve().GetCurve()->points.front().x);  // the lower edge

  job.params.SetCurCutType(kr5axParams::cutType::CutParallelCurves);
  job.params.SetResearchProjectSettings(L"smallStepOverPrivateFlag=true\nPopulateVertexNormals=true");
  const kr5axGeoSet parallel = job.Get5axGeoSet();
  // Parallel cuts take the edge curves instead.
  EXPECT_EQ(3u, parallel.DriveCurves->size());
  const cadcam::krTMesh<double>& coarse = *parallel.MachiningSurfaces->at(0);
  // Both meshes cover the same plates with the same stepover, so the difference in triangles comes
  // from the changed cut type and settings.
  EXPECT_LT(coarse.GetNumberOfTriangles(), between.MachiningSurfaces->at(0)->GetNumberOfTriangles());
  for (const auto& triangle : coarse.GetTriangles())
    for (const uint32_t normal : triangle.cornerNormals) ASSERT_EQ(1, coarse.GetNormals().at(normal).z);

  // This method makes its mesh from the drive surfaces, so without them there is nothing to hand
  // over and the call throws.
  job.geoSet.RemoveDriveSurfArray();
  EXPECT_THROW(job.Get5axGeoSet(), krKRShapeDepotException);
}

TEST_F(SurfaceBasedGeometry, MeshIsSavedOnlyOverItsOwn) {
  const ScratchFolder folder;
  const misc::krstring mesh = folder.Path("out.stl");
  job.params.SetResearchProjectSettings(L"OutFile=" + mesh);
  job.Get5axGeoSet();
  const int64_t size = misc::krFileUtils::GetFileSize64(mesh);
  // A binary STL file begins with a header of 80 bytes and a triangle count of 4, so a larger file
  // holds at least one triangle.
  EXPECT_GT(size, 84);
  // The second run may replace the file that the first one wrote. The equal size shows that
  // nothing was appended.
  job.Get5axGeoSet();
  EXPECT_EQ(size, misc::krFileUtils::GetFileSize64(mesh));

  // Jobs come from anybody, and may name the user's files.
  cadcam::krSTLWriter::WriteFile(folder.Path("part.stl"), cadcam::test::MakeTorus(4, 4));
  folder.Store("letter.txt", "letter");
  std::filesystem::create_symlink("part.stl", folder.At("link.stl"));
  const std::string part = folder.Stored("part.stl");
  // These are a mesh that the job didn't write, a link to it, a text file, a name that doesn't
  // exist yet and the folder itself.
  for (const char* name : {"part.stl", "link.stl", "letter.txt", "new.txt", "."}) {
    job.params.SetResearchProjectSettings(L"OutFile=" + folder.Path(name));
    EXPECT_THROW(job.Get5axGeoSet(), krKRShapeDepotException);
  }
  EXPECT_TRUE(folder.Stored("part.stl") == part);
  EXPECT_EQ(folder.Stored("letter.txt"), "letter");
  // The four are out.stl, part.stl, letter.txt and link.stl, so the refused new.txt wasn't
  // created.
  EXPECT_EQ(folder.CountEntries(), 4u);
}

// Floors are 20 long, walls 30.
TEST(EngineGeometry, PocketsAreCutByFloorsAndWalls) {
  using Lengths = std::vector<int>;
  // The expected lengths show the source of each mesh. Walls cut along the floor are the case
  // where the floor, 20 long, is handed over as wall surfaces.
  struct {
    Method method;
    int step;  // 0 floor, 1 walls, 2 what is left
    bool cutsAlongFloor;
    Lengths machined, walls;
  } const cases[] = {
      {Method::TcmPocketMachiningCycleBased, 0, false, {20}, {}},
      {Method::TcmPocketMachiningCycleBased, 1, false, {30}, {}},
      {Method::TcmPocketMachiningCycleBased, 1, true, {30}, {20}},
      {Method::TcmPocketMachiningCycleBased, 2, true, {20, 30}, {}},
      {Method::TcmPocketMachiningCycleBased, 3, true, {}, {}},
      {Method::TcmMultiaxisRoughingBased, 0, true, {20}, {}},
      {Method::TcmMultiaxisRoughingBased, 1, false, {30}, {}},
      {Method::TcmMultiaxisRoughingBased, 1, true, {30}, {20}},
  };
  // Null and an empty array both give an empty list. Lengths are rounded, so small deviations of a
  // mesh don't matter.
  const auto getLengths = [](const kr5axMeshes& meshes) {
    Lengths lengths;
    for (size_t i = 0; meshes && i < meshes->size(); ++i)
      lengths.push_back(static_cast<int>(std::lround(GetLength(meshes, i))));
    return lengths;
  };
  using Roughing = krMultiaxisRoughingBasedTpCalcParams;
  for (const auto& row : cases) {
    SCOPED_TRACE(std::to_string(int(row.method)) + " " + std::to_string(row.step));
    // A new job for each row keeps settings and patterns of one case out of the next.
    krShapeDepotInt job(kInch);
    krTpCalcMethodsParams& methods = job.params.GetTpCalculationMethodsParams();
    methods.SetMethod(row.method);
    job.params.SetMaxStepoverDistance(5);
    if (row.method == Method::TcmPocketMachiningCycleBased) {
      methods.GetPocketMachiningCycleTpCalcParams().SetSubOperation(
          krPocketMachiningCycleBasedTpCalcParams::SubOperation(row.step));
      // The pocket cycle gets its pattern from the research settings, while roughing has a
      // parameter for it.
      if (row.cutsAlongFloor) job.params.SetResearchProjectSettings(L"Pattern=Parallel");
      job.geoSet.PocketMachiningCycleGeos.SetFloorSurfaces(MakePlates(2));
      job.geoSet.PocketMachiningCycleGeos.SetWallSurfaces(MakePlates(3));
      job.geoSet.PocketMachiningCycleGeos.SetRestMachiningContainment(MakeEdges(2));
    } else {
      Roughing& roughing = methods.GetMultiaxisRoughingBasedTpCalcParams();
      // The machining types lie 2 above the steps: 2 for the floor and 3 for the walls. The next
      // one, 4, is the rest machining that is refused below.
      roughing.SetMachiningType(Roughing::MachiningType(2 + row.step));
      if (row.cutsAlongFloor) roughing.SetPattern(Roughing::Pattern(4));
      job.geoSet.SetFloorSurfaces(MakePlates(2));
      job.geoSet.SetWallSurfacesEx(MakePlates(3));
    }
    const kr5axGeoSet geoSet = job.Get5axGeoSet();
    EXPECT_EQ(row.machined, getLengths(geoSet.MachiningSurfaces));
    EXPECT_EQ(row.walls, getLengths(geoSet.WallSurfaces));
    // The curves set for rest machining are passed on in that step alone.
    EXPECT_EQ(row.step == 2, geoSet.UserDefinedContainment.IsSet());
  }

  krShapeDepotInt job(kInch);
  job.params.GetTpCalculationMethodsParams().SetMethod(Method::TcmMultiaxisRoughingBased);
  job.params.GetTpCalculationMethodsParams().GetMultiaxisRoughingBasedTpCalcParams().SetMachiningType(
      Roughing::MachiningType(4));
  try {
    job.Get5axGeoSet();
    // Reached only if the call didn't throw, which would otherwise let the test pass without a
    // check.
    FAIL();
  } catch (const krKRShapeDepotException& failure) {
    EXPECT_EQ(2000u, failure.GetErrorCode());
    EXPECT_EQ(L"krShapeDepotInt::Get5axGeoSet: Unavailable rest machining functionality",
              failure.GetHistory().at(0).second);
  }
}

}  // namespace
