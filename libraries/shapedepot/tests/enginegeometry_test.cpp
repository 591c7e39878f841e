// What a calculation gets of the job's geometry.
#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "nurbs/surfaces/krcurvent.h"
#include "shapedepot/krshapedepotint.h"

namespace {

constexpr auto kMetric = measures::krUnitsFactory::Metric;

krMeshArray MakeMeshes(int count) {
  krMeshArray meshes;
  for (int i = 0; i < count; ++i) meshes.AddMesh(cadcam::test::MakeTorus(4, 4));
  return meshes;
}

TEST(EngineGeometry, EverythingKeepsItsPlace) {
  krShapeDepotInt job(kMetric);
  job.geoSet.SetCheckSurfArray3(MakeMeshes(3));
  job.geoSet.SetDrillPoints({{1, 2, 3}});
  job.geoSet.AdditionalMachiningSurfaces.SetAll({MakeMeshes(1), MakeMeshes(1), MakeMeshes(2)});
  job.geoSet.AdditionalMachiningSurfaces.Empty(1);
  krAdditiveGeos additive;
  additive.SetWorkpieces({MakeMeshes(1), MakeMeshes(1)});
  additive.CleanWorkpiece(0);
  additive.SetMeshInfillPatterns({{}, misc::MakeAutoPointer<krAdditiveMeshInfillPattern>()});
  job.geoSet.AdditiveGeos = additive;
  job.originalTPOrthoList = misc::MakeAutoPointer<krShapeDepot::krOrthoList>();

  const kr5axGeoSet geoSet = job.Get5axGeoSet();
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
  EXPECT_FALSE(geoSet.OriginalTPOrthoList);
}

TEST(EngineGeometry, ResearchRecordsWithoutGeometryAreLeftOut) {
  krShapeDepotInt job(kMetric);
  const auto array = job.geoSet.ResearchGeos.GetResearchMeshesArray();
  for (const wchar_t* name : {L"first", L"second", L"third"}) {
    krResearchMeshes record;
    record.SetName(name);
    if (array->Size() != 1) record.SetMeshes(MakeMeshes(1));
    array->AddResearchMeshes(record);
  }
  const kr5axGeoSet geoSet = job.Get5axGeoSet();
  ASSERT_EQ(2u, geoSet.ResearchGeos.Meshes.size());
  EXPECT_EQ(L"third", geoSet.ResearchGeos.Meshes[1].Name);
}

TEST(EngineGeometry, MethodsThatWantChainsGetOneCurve) {
  // Three edges that meet end to end.
  krCurvArray curves;
  for (int i = 0; i < 3; ++i)
    curves.AddCurve(krCurve({{double(i), 0, 0}, {i + 1.0, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1}));
  krShapeDepotInt job(kMetric);
  job.geoSet.SetDriveCurves(curves);
  job.geoSet.SetProjectionCurves(curves);
  job.geoSet.SetTiltLines(curves);

  struct {
    krTpCalcMethodsParams::Method method;
    size_t driveCurves, projectionCurves;
  } const cases[] = {{krTpCalcMethodsParams::Method::TcmTriangleMeshBased, 3, 3},
                     {krTpCalcMethodsParams::Method::TcmWireframeBased, 1, 3},  // its 5-axis profile
                     {krTpCalcMethodsParams::Method::TcmTurning, 1, 1}};
  for (const auto& row : cases) {
    SCOPED_TRACE(int(row.method));
    job.params.GetTpCalculationMethodsParams().SetMethod(row.method);
    const kr5axGeoSet geoSet = job.Get5axGeoSet();
    ASSERT_EQ(row.driveCurves, geoSet.DriveCurves->size());
    EXPECT_EQ(row.projectionCurves, geoSet.ProjectionCurves->size());
    EXPECT_NEAR(3, geoSet.DriveCurves->back()->GetCurve().GetCurve()->points.back().x, 1e-12);
    ASSERT_EQ(3u, geoSet.TiltLines->size());
    EXPECT_EQ(2, geoSet.TiltLines->at(1)->GetEnd().x);
  }
  EXPECT_EQ(3u, job.geoSet.GetDriveCurves()->Size());
}

}  // namespace
