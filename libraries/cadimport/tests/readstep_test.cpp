/*
 * Checks the STEP reader, the step that adds a model to the geometry, and the IGES translator. A
 * bored cylinder in inches serves as the sample part, and its volume of 33556 cubic mm as the
 * yardstick: faces that are missing, turned over, badly trimmed or wrongly scaled change it. Tests
 * read into a small holder of surfaces, curves and points, and some change the file's text or the
 * model first to get other units, lost faces or borders in space.
 */
#include "cadimport/readstep.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <sstream>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadimport/krigestranslatorintif.h"
#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/kit/kitunrolledsurface.h"
#include "nurbs/opencascade/tests/boredcylinder.h"
#include "nurbs/surfaces/krtessellator.h"
#include "platform/os/messagebox.h"

namespace {

using measures::krUnitsFactory;

struct Geometry {
  krSurfArrayInt surfaces;
  krCurvArrayInt curves;
  std::vector<cadcam::krTPoint3d<double>> points;
  // The target refers to the members, so it must not outlive this object.
  krCadGeometry GetTarget() { return {surfaces, curves, points}; }
};

double GetVolume(const krSurfArrayInt& surfaces, double tolerance) {
  krTessellator tessellator;
  const auto meshes = tessellator.GetTessellationFromSurfArray(krSurfArray(surfaces), tolerance);
  double volume = 0;
  for (const auto& mesh : *meshes) {
    for (const auto& triangle : mesh->GetTriangles()) {
      // Adds up tetrahedra from the origin to each triangle. Dividing by 6 takes a normal that is
      // twice as long as the triangle's area, not a unit one. A closed surface with normals
      // outwards gives a positive volume wherever the origin is.
      volume += mesh->GetPoints()[triangle.vertices[0]].Dot(triangle.normal) / 6;
    }
  }
  return volume;
}

TEST(ReadCad, StepFileIsScaledOnDemand) {
  const ScratchFolder folder;
  folder.Store("bored.step", kBoredCylinder);
  Geometry asRead, scaled;
  kr_cad_file_translator::ReadResult result =
      kr_cad_file_translator::ReadCADFile(folder.Path("bored.step"), asRead.GetTarget());
  EXPECT_EQ(result.units, krUnitsFactory::Inch);
  EXPECT_EQ(result.foundSurfaces, 5);
  EXPECT_EQ(result.failedSurfaces, 0);
  // Normals look outwards: the volume is that of the solid.
  EXPECT_NEAR(GetVolume(asRead.surfaces, 1e-4) * std::pow(25.4, 3), 33556, 10);

  const krUnitsFactory::Units metric = krUnitsFactory::Metric;
  // The array ends with a null, which the - 1 leaves out.
  std::wistringstream stream(std::wstring(std::begin(kBoredCylinder), std::end(kBoredCylinder) - 1));
  result = kr_cad_file_translator::ReadCADStream(stream, scaled.GetTarget(), &metric);
  EXPECT_EQ(result.units, krUnitsFactory::Metric);
  EXPECT_NEAR(GetVolume(scaled.surfaces, 1e-3), 33556, 10);
  const misc::krException failure =
      misc::GetException([&] { kr_cad_file_translator::ReadCADFile(L"missing.step", scaled.GetTarget()); });
  EXPECT_EQ(failure.GetErrorCode(), 2004);
  EXPECT_EQ(failure.GetHistory().at(0).second, L"missing.step can't be read");
}

TEST(ReadCad, TheUserIsToldOfWhatIsMissing) {
  std::vector<std::wstring> warnings;
  os::SetMessageBoxHandler([&](const std::wstring& text, const std::wstring&, uint32_t) {
    warnings.push_back(text);
    return 1;
  });
  Geometry part;
  std::wstring text(std::begin(kBoredCylinder), std::end(kBoredCylinder) - 1);
  kr_cad_file_translator::ReadCADStream(std::wistringstream(text), part.GetTarget());
  EXPECT_TRUE(warnings.empty());
  // Renames record 17 without changing the text's length; what refers to it finds nothing, and one
  // face is lost.
  text.replace(text.find(L"#17 = "), 3, L"#0 ");
  kr_cad_file_translator::ReadCADStream(std::wistringstream(text), part.GetTarget());
  EXPECT_EQ(warnings, std::vector<std::wstring>{L"1 of 5 faces could not be converted"});
  warnings.clear();
  kit::exchange::CadModel assembly;
  assembly.lostPlacements = 2;
  AddCadModel(assembly, 1, part.GetTarget());
  EXPECT_EQ(warnings, std::vector<std::wstring>{L"2 placements in the assembly could not be read: parts are "
                                                L"missing, or not in their place"});
  // The handler refers to the local list, so it has to go before the list does.
  os::SetMessageBoxHandler({});
}

TEST(ReadCad, APartHasTheSameSizeInAllUnits) {
  // Only the unit's definition changes, the part's numbers stay, so the part grows with the unit.
  // Feet, yards and miles aren't units of the geometry and come out in inches; metres come out in
  // mm.
  const struct {
    const char* unit;  // and what it is called there
    const char* factor;
    krUnitsFactory::Units units;
    double size;  // of the part, which is made for inches, in mm
  } cases[] = {
      {"'FOOT'", "304.8", krUnitsFactory::Inch, 12 * 25.4},
      {"'YARD'", "914.4", krUnitsFactory::Inch, 36 * 25.4},
      {"'MILE'", "1609344.", krUnitsFactory::Inch, 63360 * 25.4},
      {"'METRE'", "1000.", krUnitsFactory::Metric, 1000},
      {"'MM'", "1.", krUnitsFactory::Metric, 1},
  };
  for (const auto& [unit, factor, units, size] : cases) {
    std::string text(kBoredCylinder);
    text.replace(text.find("'INCH'"), 6, unit);
    // 18 is the length of "MEASURE_WITH_UNIT(", so this replaces the 4 characters of 25.4.
    text.replace(text.find("MEASURE_WITH_UNIT(25.4,") + 18, 4, factor);
    std::wistringstream stream(misc::krstring(text).Wide());
    Geometry part;
    const auto result = kr_cad_file_translator::ReadCADStream(stream, part.GetTarget());
    EXPECT_EQ(result.units, units) << unit;
    const double inMm = units == krUnitsFactory::Inch ? 25.4 : 1;
    // The cube root makes a length of the volume, which can be divided by the unit. For feet the
    // surfaces are 12 times as large in inches, and the root times 25.4 / 304.8 gives back the
    // 1.27 of the inch part. The tolerance of the mesh grows alike.
    EXPECT_NEAR(std::cbrt(GetVolume(part.surfaces, 1e-4 * size / inMm)) * inMm / size,
                std::cbrt(33556 / std::pow(25.4, 3)), 1e-3)
        << unit;
    // Loops have to stay closed even when the part is enlarged 63360 times for miles. Untrimmed
    // surfaces aren't asked for loops.
    for (size_t i = 0; i < part.surfaces.Size(); ++i) {
      const krSurfaceInt& surface = part.surfaces.GetAt(i);
      for (size_t loop = 0; surface.IsTrimmed() && loop < surface.GetTrimLoopCount(); ++loop) {
        EXPECT_TRUE(surface.GetTrimLoopCurve(loop).IsClosed()) << unit;
      }
    }
  }
}

TEST(AddCadModel, LinesAndArcsStayWithTheirCurve) {
  const auto makeLine = [](const kit::Point& a, const kit::Point& b) {
    kit::exchange::ModelCurve line;
    line.curve = kit::MakeLine(a, b);
    line.kind = kit::exchange::CurveKind::Line;
    return line;
  };
  kit::exchange::ModelCurve arc;
  // A half circle of radius 5 from (10, 0, 3), where the first line ends, to (10, 10, 3), so line
  // and arc make one path of length 10 + 5 * pi.
  arc.curve = kit::MakeEllipticArc({{10, 5, 3}}, 5, 5, -90, 90).value;
  arc.kind = kit::exchange::CurveKind::Circle;
  arc.centre = {10, 5, 3};
  arc.axis = {0, 0, 1};
  kit::exchange::CadModel model;
  model.curves = {{makeLine({0, 0, 3}, {10, 0, 3}), arc}, {makeLine({0, 0, 3}, {10, 0, 4})}, {arc}};
  Geometry geometry, scaled;
  EXPECT_EQ(AddCadModel(model, 1, geometry.GetTarget()), 0);
  ASSERT_EQ(geometry.curves.Size(), 3);
  EXPECT_NEAR(geometry.curves.GetAt(0).Length(), 10 + 5 * std::numbers::pi, 1e-9);
  ASSERT_TRUE(geometry.curves.GetAt(0).GetCadCamGeo());
  EXPECT_NEAR(geometry.curves.GetAt(0).GetCadCamGeo()->GetLength(), 10 + 5 * std::numbers::pi, 1e-9);
  // The line climbs from z = 3 to 4, so there is no flat contour for it.
  EXPECT_FALSE(geometry.curves.GetAt(1).GetCadCamGeo());
  EXPECT_NEAR(geometry.curves.GetAt(2).GetCadCamGeo()->GetLength(), 5 * std::numbers::pi, 1e-9);
  AddCadModel(model, 2, scaled.GetTarget());
  // At a factor of 2 the path comes without its lines and arcs, but the curves themselves are
  // there and twice as long.
  EXPECT_FALSE(scaled.curves.GetAt(0).GetCadCamGeo());
  EXPECT_NEAR(scaled.curves.GetAt(2).Length(), 10 * std::numbers::pi, 1e-9);
}

// Draws the loops of a face on it, as files give borders that have no parameter curves.
void MoveLoopsIntoSpace(kit::exchange::ModelFace& face) {
  for (const kit::Curve& loop : face.loops) {
    std::vector<kit::Curve>& border = face.borders.emplace_back();
    // Fitted piece by piece, since one smooth curve through a corner would round it off.
    for (const kit::Interval& piece : kit::GetSmoothPieces(loop, 5)) {
      std::vector<kit::Point> points;
      for (int i = 0; i <= 64; ++i) {
        const kit::Point p = kit::Evaluate(loop, piece.low + piece.GetLength() * i / 64);
        // The loop lies in the surface's parameters: its x and y are the place on the surface.
        points.push_back(kit::Evaluate(face.surface, p.x, p.y));
      }
      const kit::Result<kit::Curve> curve = kit::Interpolate(points, 3);
      if (curve.status == kit::Status::Success) border.push_back(curve.value);  // else a pole
    }
  }
  // Leaves the borders in space as the one description of the trimming.
  face.loops.clear();
}

TEST(AddCadModel, BordersInSpaceAreDropped) {
  std::istringstream stream(kBoredCylinder);
  kit::exchange::CadModel model = kit::exchange::ReadStep(stream).value;
  for (kit::exchange::ModelFace& face : model.faces) MoveLoopsIntoSpace(face);
  Geometry part, read;
  EXPECT_EQ(AddCadModel(model, GetUnitFactor(model, krUnitsFactory::Metric), part.GetTarget()), 0);
  EXPECT_NEAR(GetVolume(part.surfaces, 1e-3), 33556, 10);

  const ScratchFolder folder;
  krIGESTranslatorIntIf::IGESWrite(folder.Path("part.igs"), part.surfaces, {}, {}, krUnitsFactory::Metric);
  krIGESTranslatorIntIf::IGESRead(folder.Path("part.igs"), read.surfaces, read.curves, read.points, nullptr,
                                  nullptr);
  EXPECT_NEAR(GetVolume(read.surfaces, 1e-3), 33556, 10);

  // Nor does a short piece of one that lies a little beside its face.
  std::vector<kit::Curve>& border = model.faces[0].borders[0];
  const kit::Interval domain = border[0].GetDomain();
  const double end = domain.low + 0.01 * domain.GetLength();
  // Cut before the border is shortened below, as both pieces come from the same curve. The piece
  // is then moved by 0.02 mm along each axis, written in the model's unit.
  kit::Curve piece = kit::CutPiece(border[0], {domain.low, end});
  kit::MoveCurve(piece, kit::Point(0.02, 0.02, 0.02) / model.unit);
  border[0] = kit::CutPiece(border[0], {end, domain.high});
  border.insert(border.begin(), piece);
  Geometry loose;
  EXPECT_EQ(AddCadModel(model, GetUnitFactor(model, krUnitsFactory::Metric), loose.GetTarget()), 0);
  EXPECT_NEAR(GetVolume(loose.surfaces, 1e-3), 33556, 10);

  // A border that isn't there costs its face.
  for (cadcam::krControlPoint& p : border[1].points) p.z += 100 * p.weight;
  // The rest of the border, now behind the short piece, was lifted by 100. Control points carry
  // their weight, so the shift is multiplied by it.
  EXPECT_EQ(AddCadModel(model, 1, part.GetTarget()), 1);
}

TEST(IgesTranslator, ReadsWhatItWrites) {
  const ScratchFolder folder;
  Geometry part, read;
  std::wistringstream stream(std::wstring(std::begin(kBoredCylinder), std::end(kBoredCylinder) - 1));
  kr_cad_file_translator::ReadCADStream(stream, part.GetTarget());
  krIGESTranslatorIntIf::IGESWrite(folder.Path("part.igs"), part.surfaces, part.curves, {{1, 2, 3}},
                                   krUnitsFactory::Inch);
  krUnitsFactory::Units units;
  double resolution = 0;
  krIGESTranslatorIntIf::IGESRead(folder.Path("part.igs"), read.surfaces, read.curves, read.points, &units,
                                  &resolution);
  EXPECT_EQ(units, krUnitsFactory::Inch);
  EXPECT_GT(resolution, 0);
  EXPECT_EQ(read.points.size(), 1);
  EXPECT_EQ(read.surfaces.Size(), part.surfaces.Size());
  const misc::krException failure = misc::GetException([&] {
    krIGESTranslatorIntIf::IGESRead(L"missing.igs", read.surfaces, read.curves, read.points, nullptr,
                                    nullptr);
  });
  EXPECT_EQ(failure.GetMessage(), L"IGES file can't be read");
  // The cause with the path is kept in the history behind the general message.
  EXPECT_EQ(failure.GetHistory().at(0).second, L"missing.igs can't be read");
}

}  // namespace
