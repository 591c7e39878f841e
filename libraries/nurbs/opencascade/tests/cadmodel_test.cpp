#include "nurbs/opencascade/cadmodel.h"

#include <gtest/gtest.h>
#include <IGESControl_Writer.hxx>
#include <STEPControl_Reader.hxx>

#include <cmath>
#include <numbers>
#include <sstream>

#include "misc/tests/scratchfolder.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/opencascade/tests/boredcylinder.h"
#include "nurbs/opencascade/tests/measuremodel.h"

namespace {

using namespace kit;
using exchange::CadModel;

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

// Without each of its entities in turn.
TEST(CadModel, DamagedStepFilesGiveWhatIsWhole) {
  const std::string whole(kBoredCylinder);
  size_t withFaces = 0, count = 0;
  for (size_t start = whole.find("\n#") + 1; whole[start] == '#'; ++count) {
    const size_t end = whole.find(";\n", start) + 2;
    if (count % 4 == 0) {
      std::istringstream stream(whole.substr(0, start) + whole.substr(end));
      const Result<CadModel> model = exchange::ReadStep(stream);
      if (!model.value.faces.empty()) {
        ++withFaces;
        EXPECT_EQ(model.value.faces.size() + model.value.failedFaces, 5) << whole.substr(start, end - start);
      }
    }
    start = end;
  }
  EXPECT_GT(count, 300);
  EXPECT_GT(withFaces, 60);
}

TEST(CadModel, DamagedStepEntities) {
  const struct {
    const char *from, *to;
    size_t faces;
  } cases[] = {
      {"#17 = ADVANCED_FACE(''", "#17 = ADVANCED_FACE(5", 5},  // a name that is no text
      {"#17 = ADVANCED_FACE('',(#18", "#17 = ADVANCED_FACE('',(#17", 4},
      {"#17 = ADVANCED_FACE('',(#18", "#17 = ADVANCED_FACE('',(#23", 4},
      {"#23 = CARTESIAN_POINT('',(", "#23 = CARTESIAN_POINT('',();/*", 0},
      {"#23 = CARTESIAN_POINT('',(", "#23 = CARTESIAN_POINT('',(1.E99", 3},
      {"#29 = DIRECTION('',(0.", "#29 = DIRECTION('',(1.E400", 4},  // an edge of two faces
  };
  for (const auto& [from, to, faces] : cases) {
    std::string text(kBoredCylinder);
    ASSERT_NE(text.find(from), std::string::npos) << from;
    text.replace(text.find(from), std::string(from).size(), to);
    std::istringstream stream(text);
    EXPECT_EQ(exchange::ReadStep(stream).value.faces.size(), faces) << to;
  }
}

TEST(CadModel, IgesFilesThatWereCutShortAreRefused) {
  const ScratchFolder folder;
  std::istringstream stream(kBoredCylinder);
  ASSERT_EQ(exchange::WriteIges(folder.At("whole.igs").string(), exchange::ReadStep(stream).value),
            Status::Success);
  const std::string whole = folder.Stored("whole.igs");
  for (int share = 1; share < 40; ++share) {
    folder.Store("part.igs", whole.substr(0, whole.size() * static_cast<size_t>(share) / 40));
    EXPECT_NE(exchange::ReadIges(folder.At("part.igs").string()).status, Status::Success) << share;
  }
}

// The modeller goes on with borders that lack a curve.
TEST(CadModel, IgesSolidsWithADamagedBorder) {
  const ScratchFolder folder;
  std::istringstream stream(kBoredCylinder);
  STEPControl_Reader reader;
  ASSERT_EQ(reader.ReadStream("solid", stream), IFSelect_RetDone);
  reader.TransferRoots();
  IGESControl_Writer writer("MM", 1);
  for (int copy = 0; copy < 2; ++copy) writer.AddShape(reader.OneShape().Reversed());
  writer.ComputeModel();
  writer.Write(folder.At("whole.igs").c_str());
  EXPECT_EQ(exchange::ReadIges(folder.At("whole.igs").string()).value.faces.size(), 10);

  std::string text = folder.Stored("whole.igs");
  const size_t loop = text.find("\n508,");
  ASSERT_NE(loop, std::string::npos);
  text[loop + 7] = '9';  // no kind of edge
  folder.Store("damaged.igs", text);
  const CadModel model = exchange::ReadIges(folder.At("damaged.igs").string()).value;
  EXPECT_EQ(model.faces.size(), 5);
  EXPECT_EQ(model.failedFaces, 5);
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
