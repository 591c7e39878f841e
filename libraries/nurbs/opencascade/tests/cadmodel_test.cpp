#include "nurbs/opencascade/cadmodel.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <sstream>

#include "misc/tests/scratchfolder.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/opencascade/tests/boredcylinder.h"
#include "nurbs/tessellation/joinedsurfaces.h"

namespace {

using namespace kit;
using exchange::CadModel;

// In the file's unit; by the triangles between faces that share their borders.
struct Measures {
  double volume = 0, area = 0;
};
Measures Measure(const CadModel& model, double tolerance) {
  std::vector<lattix::TrimmedSurface> surfaces;
  for (const exchange::ModelFace& face : model.faces) {
    lattix::ParameterLoops loops;
    for (const Curve& loop : face.loops) {
      loops.push_back(FollowCurveOnSurface(face.surface, loop, tolerance).value);
    }
    surfaces.push_back({face.surface, loops});
  }
  const std::vector<lattix::SurfaceMesh> meshes = lattix::TessellateJoined(surfaces, {tolerance});
  Measures result;
  for (size_t i = 0; i < meshes.size(); ++i) {
    for (const auto& t : meshes[i].triangles) {
      const Point &a = meshes[i].points[t[0]], &b = meshes[i].points[t[1]], &c = meshes[i].points[t[2]];
      const Point normal = (b - a).Cross(c - a);
      result.area += 0.5 * normal.Length();
      result.volume += (model.faces[i].isReversed ? -1 : 1) * a.Dot(normal) / 6;
    }
  }
  return result;
}

TEST(CadModel, StepSolidKeepsVolumeAndUnit) {
  std::istringstream stream(kBoredCylinder);
  const Result<CadModel> model = exchange::ReadStep(stream);
  ASSERT_EQ(model.status, Status::Success);
  EXPECT_EQ(model.value.unit, 25.4);
  EXPECT_EQ(model.value.faces.size(), 5);
  EXPECT_EQ(model.value.failedFaces, 0);
  const Measures measures = Measure(model.value, 1e-4);
  EXPECT_NEAR(measures.volume * std::pow(25.4, 3), 33556.005, 4);
  EXPECT_NEAR(measures.area * std::pow(25.4, 2), 7515.553, 1);  // chords of round faces lack some
}

TEST(CadModel, IgesFileGivesBackWhatWasWritten) {
  const ScratchFolder folder;
  const std::string path = folder.At("model.igs").string();
  CadModel model;
  model.unit = 25.4;
  const Surface plane{
      1, 1, 2, 2, {{0, 0, 1, 1}, {0, 10, 1, 1}, {10, 0, 1, 1}, {10, 10, 1, 1}}, {0, 0, 1, 1}, {0, 0, 1, 1}};
  const Curve outline{
      1, {{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}, {0, 1, 0, 1}, {0, 0, 0, 1}}, {0, 0, 1, 2, 3, 4, 4}};
  model.faces.push_back({plane, {outline, MakeEllipticArc({{0.5, 0.5, 0}}, 0.3, 0.3, 0, 360).value}});
  model.faces.push_back({plane, {}});
  model.curves.push_back({{MakeLine({0, 0, 0}, {3, 0, 0})}, {MakeLine({3, 0, 0}, {3, 4, 0})}});
  model.points.push_back({1, 2, 3});
  ASSERT_EQ(exchange::WriteIges(path, model), Status::Success);

  const Result<CadModel> read = exchange::ReadIges(path);
  ASSERT_EQ(read.status, Status::Success);
  EXPECT_NEAR(read.value.unit, 25.4, 1e-12);
  EXPECT_GT(read.value.resolution, 0);
  ASSERT_EQ(read.value.faces.size(), 2);
  EXPECT_NEAR(Measure(read.value, 1e-3).area, 200 - 9 * std::numbers::pi, 0.02);
  double length = 0;
  for (const exchange::CurveChain& chain : read.value.curves) {
    for (const exchange::ModelCurve& curve : chain) length += GetLength(curve.curve);
  }
  EXPECT_NEAR(length, 7, 1e-9);
  ASSERT_EQ(read.value.points.size(), 1);
  EXPECT_LT((read.value.points[0] - Point(1, 2, 3)).Length(), 1e-12);
}

TEST(CadModel, FilesThatAreNone) {
  const ScratchFolder folder;
  folder.Store("text.step", "not a model");
  EXPECT_EQ(exchange::ReadStep(folder.At("missing.step").string()).status, Status::OutsideOfDomain);
  EXPECT_NE(exchange::ReadIges(folder.At("missing.igs").string()).status, Status::Success);
  EXPECT_NE(exchange::ReadStep(folder.At("text.step").string()).status, Status::Success);
  EXPECT_NE(exchange::ReadIges(folder.At("text.step").string()).status, Status::Success);
  EXPECT_NE(exchange::WriteIges(folder.At("no/folder.igs").string(), {}), Status::Success);
}

}  // namespace
