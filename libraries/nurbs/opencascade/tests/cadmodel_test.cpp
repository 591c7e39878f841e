/*
 * Reads STEP and IGES models, both sound and damaged ones, and checks the status, the faces,
 * curves and points, and the areas or volumes that come out. The STEP cases change pieces of one
 * text, kBoredCylinder. The IGES cases go through a scratch folder: the library, the modeller's
 * writer or MakeIgesFile writes a file, which is then read back, in some cases after damage to its
 * text. Files that could crash the reader or keep it busy for ever are read in a child process
 * first. Settings and printers of the modeller hold for the whole process, so tests that change
 * them put them back.
 */
#include "nurbs/opencascade/cadmodel.h"

#include <gtest/gtest.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <IGESControl_Controller.hxx>
#include <IGESControl_Writer.hxx>
#include <Interface_Static.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_PrinterOStream.hxx>
#include <STEPControl_Reader.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>

#include <cmath>
#include <numbers>
#include <sstream>

#include "misc/tests/childprocess.h"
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
  // The model keeps its lengths in inches, and 25.4^3 = 16387.064 mm^3 go into a cubic inch: a
  // measured volume of about 2.0477 gives the 33556 expected here.
  EXPECT_NEAR(measures.volume * std::pow(25.4, 3), 33556.005, 4);
  EXPECT_NEAR(measures.area * std::pow(25.4, 2), 7515.553, 1);  // chords of round faces lack some
}

TEST(CadModel, IgesFileGivesBackWhatWasWritten) {
  const ScratchFolder folder;
  const std::string path = folder.At("model.igs").string();
  CadModel model;
  model.unit = 25.4;
  // A flat square of 10 by 10 over parameters from 0 to 1. Borders lie in the parameter plane, so
  // the circle of radius 0.3 below cuts a hole of radius 3.
  const Surface plane{
      1, 1, 2, 2, {{0, 0, 1, 1}, {0, 10, 1, 1}, {10, 0, 1, 1}, {10, 10, 1, 1}}, {0, 0, 1, 1}, {0, 0, 1, 1}};
  const Curve outline{
      1, {{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}, {0, 1, 0, 1}, {0, 0, 0, 1}}, {0, 0, 1, 2, 3, 4, 4}};
  model.faces.push_back({plane, {outline, MakeEllipticArc({{0.5, 0.5, 0}}, 0.3, 0.3, 0, 360).value}});
  // Without borders, the face is the whole square. Both together have an area of 100 - 9 pi + 100,
  // which is what the test asks for after reading.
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
  // Summed over all chains and their pieces, so that it doesn't matter how the reader groups the
  // two lines of 3 and 4.
  double length = 0;
  for (const exchange::CurveChain& chain : read.value.curves) {
    for (const exchange::ModelCurve& curve : chain) length += GetLength(curve.curve);
  }
  EXPECT_NEAR(length, 7, 1e-9);
  ASSERT_EQ(read.value.points.size(), 1);
  EXPECT_LT((read.value.points[0] - Point(1, 2, 3)).Length(), 1e-12);
}

// Hosts compute knots from the lengths between their points.
TEST(CadModel, IgesFilesWithNeighbouringKnots) {
  // The next double above 0.5 is only about 1.1e-16 larger. Knots that should be equal differ by
  // as much when they are computed in two ways.
  const double half = 0.5, next = std::nextafter(half, 1);
  // The corner is there twice, so the stretch between the two neighbouring knots has no length,
  // and the curve stays in one piece whether the knots are equal or not.
  const std::vector<cadcam::krControlPoint> corner = {{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}};
  const Curve cases[] = {{1, corner, {0, 0, half, half, 1, 1}},
                         {1, corner, {0, 0, half, next, 1, 1}},
                         {2,
                          {{0, 0, 0, 1}, {0.5, 0, 0, 1}, {1, 0.5, 0, 1}, {0.5, 1, 0, 1}, {0, 1, 0, 1}},
                          {0, 0, 0, half, next, 1, 1, 1}}};
  // The surface has the same pair of knots across x, with two equal rows of points at 0.5.
  Surface plane{1, 1, 4, 2, {}, {0, 0, half, next, 1, 1}, {0, 0, 1, 1}};
  for (const double x : {0.0, half, half, 1.0})
    plane.net.insert(plane.net.end(), {{x, 0, 0, 1}, {x, 1, 0, 1}});
  const ScratchFolder folder;
  const std::string path = folder.At("curves.igs").string();
  for (const Curve& curve : cases) {
    CadModel model;
    model.curves.push_back({{curve}});
    // A straight line from the end back to the start closes the curve, since a border has to be
    // closed.
    const Curve back = MakeLine(GetEnd(curve), GetStart(curve));
    model.faces.push_back({plane, {Join(std::array{curve, back}).value}});
    ASSERT_EQ(exchange::WriteIges(path, model), Status::Success);
    const CadModel read = exchange::ReadIges(path).value;
    double length = 0;
    for (const exchange::ModelCurve& piece : read.curves.at(0)) length += GetLength(piece.curve);
    EXPECT_NEAR(length, GetLength(curve), 1e-9);
    EXPECT_EQ(read.faces.size(), 1);
  }
}

// Without each of its entities in turn.
TEST(CadModel, DamagedStepFilesGiveWhatIsWhole) {
  const std::string whole(kBoredCylinder);
  size_t withFaces = 0, count = 0;
  for (size_t start = whole.find("\n#") + 1; whole[start] == '#'; ++count) {
    const size_t end = whole.find(";\n", start) + 2;
    // One entity in four is taken out, each time from the whole text. With more than 300 entities
    // that makes at least 76 files, of which more than 60 must still give faces.
    if (count % 4 == 0) {
      std::istringstream stream(whole.substr(0, start) + whole.substr(end));
      const Result<CadModel> model = exchange::ReadStep(stream);
      if (!model.value.faces.empty()) {
        ++withFaces;
        // What is lost has to be told: a file that gives 3 faces must name 2 as failed. Files that
        // give no face at all are not asked for this.
        EXPECT_EQ(model.value.faces.size() + model.value.failedFaces, 5) << whole.substr(start, end - start);
      }
    }
    start = end;
  }
  EXPECT_GT(count, 300);
  EXPECT_GT(withFaces, 60);
}

// What nobody asks for may be missing, or written in another way.
TEST(CadModel, StepFilesOfOtherPrograms) {
  // A star stands for a derived value in STEP and a dollar for one that isn't given. Other cases
  // change the order of the types in an entity, leave one out, or have quotes in names that aren't
  // doubled.
  const struct {
    const char *from, *to;
  } cases[] = {
      {"NAMED_UNIT(\n  #308)", "NAMED_UNIT(*)"},
      {"EXPONENTS(1.,0.", "EXPONENTS($,0."},
      {"( NAMED_UNIT(*) SI_UNIT($,.STERADIAN.) SOLID_ANGLE_UNIT() )",
       "( SOLID_ANGLE_UNIT() NAMED_UNIT(*) SI_UNIT($,.STERADIAN.) )"},
      {"SI_UNIT($,.STERADIAN.) SOLID_ANGLE_UNIT()", "SI_UNIT($,.STERADIAN.)"},
      {"'distance_accuracy_value','confusion accuracy'", "$,$"},
      {"CONVERSION_BASED_UNIT('INCH'", "CONVERSION_BASED_UNIT($"},
      {"PRODUCT('bored','bored'", "PRODUCT('O'RING','6' LONG'"},
      {"PRODUCT('bored','bored'", "PRODUCT('O'RING' ,'6'; #17 = X('\t"},
  };
  for (const auto& [from, to] : cases) {
    SCOPED_TRACE(to);
    std::string text(kBoredCylinder);
    ASSERT_NE(text.find(from), std::string::npos);
    text.replace(text.find(from), std::string(from).size(), to);
    std::istringstream stream(text);
    const Result<CadModel> model = exchange::ReadStep(stream);
    ASSERT_EQ(model.value.faces.size(), 5);
    // The accuracy is 0.01 mm in the unit of the model, so 0.01 / 25.4 = 0.00039 for inches. That
    // is coarser than in the first test, hence the wider margin of 30 mm^3.
    EXPECT_NEAR(Measure(model.value, 1e-2 / model.value.unit).volume * std::pow(model.value.unit, 3), 33556,
                30);
  }
}

TEST(CadModel, DamagedStepEntities) {
  // The last value says how many of the 5 faces are left. A face that names itself or a point as
  // its border costs only itself. A point that can't be used costs the two faces that need it, and
  // a context without the units #307 and #312 costs everything.
  const struct {
    const char *from, *to;
    size_t faces;
  } cases[] = {
      {"#17 = ADVANCED_FACE(''", "#17 = ADVANCED_FACE(5", 5},  // a name that is no text
      {"#17 = ADVANCED_FACE('',(#18", "#17 = ADVANCED_FACE('',(#17", 4},
      {"#17 = ADVANCED_FACE('',(#18", "#17 = ADVANCED_FACE('',(#23", 4},
      {"#23 = CARTESIAN_POINT('',(", "#23 = CARTESIAN_POINT('',();/*", 0},
      {"#23 = CARTESIAN_POINT('',(", "#23 = CARTESIAN_POINT('',(1.E99", 3},
      {"#23 = CARTESIAN_POINT('',(", "#23 = CARTESIAN_POINT('',(300000000", 3},
      {"#28 = VECTOR('',#29,3", "#28 = VECTOR('',#29,1.E400", 4},
      {"#23 = CARTESIAN_POINT('',(",
       "#23 = CARTESIAN_POINT('',(100000000000000000000000000000000000000000000000000000000000", 3},
      {"#29 = DIRECTION('',(0.", "#29 = DIRECTION('',(1.E400", 4},  // an edge of two faces
      {"((#307,#311,#312)) REPRESENTATION_CONTEXT('Context #1',", "((#7,#311)) REPRESENTATION_CONTEXT(", 0},
  };
  for (const auto& [from, to, faces] : cases) {
    std::string text(kBoredCylinder);
    ASSERT_NE(text.find(from), std::string::npos) << from;
    text.replace(text.find(from), std::string(from).size(), to);
    std::istringstream stream(text);
    EXPECT_EQ(exchange::ReadStep(stream).value.faces.size(), faces) << to;
  }
}

// Such as the leader line of a note. They cost the part nothing else, also where it and its faces have
// colours.
TEST(CadModel, StepEntitiesThatTheReaderDoesNotKnow) {
  // #900 is the entity that the reader doesn't know. In the shape's list it is no face, so none
  // counts as failed; in the shell's list it stands where a face should, so one does, though all 5
  // others are read.
  const struct {
    const char *holder, *added;  // the start of a list, and what comes into it
    size_t failedFaces;
  } cases[] = {
      {"BREP_SHAPE_REPRESENTATION('',(", "LEADER_CURVE('',(#901),#11)", 0},
      {"BREP_SHAPE_REPRESENTATION('',(",
       "(ANNOTATION_CURVE_OCCURRENCE()ANNOTATION_OCCURRENCE()DRAUGHTING_ANNOTATION_OCCURRENCE()"
       "GEOMETRIC_REPRESENTATION_ITEM()LEADER_CURVE()REPRESENTATION_ITEM('')STYLED_ITEM((#901),#11))",
       0},
      {"CLOSED_SHELL('',(", "UNKNOWN_FACE('',(#18),#11)", 1}};
  for (const auto& [holder, added, failedFaces] : cases) {
    SCOPED_TRACE(added);
    // At the start and at the end of the list, as a reader that stops at the first strange element
    // would lose the faces behind it only in one of the two.
    for (const bool isFirst : {true, false}) {
      std::string text(kBoredCylinder);
      const size_t start = text.find(holder) + std::string(holder).size();
      // The list holds plain references, so the next closing bracket is its own.
      isFirst ? text.insert(start, "#900,") : text.insert(text.find(')', start), ",#900");
      text.insert(text.find("#1 ="), "#900 = " + std::string(added) +
                                         ";\n#901 = PRESENTATION_STYLE_ASSIGNMENT((NULL_STYLE(.NULL.)));\n"
                                         "#902 = STYLED_ITEM('',(#901),#15);\n"
                                         "#903 = STYLED_ITEM('',(#901),#17);\n");
      std::istringstream stream(text);
      const CadModel model = exchange::ReadStep(stream).value;
      EXPECT_EQ(model.faces.size(), 5);
      EXPECT_EQ(model.failedFaces, failedFaces);
    }
  }
}

TEST(CadModel, IgesFilesThatWereCutShortAreRefused) {
  const ScratchFolder folder;
  std::istringstream stream(kBoredCylinder);
  ASSERT_EQ(exchange::WriteIges(folder.At("whole.igs").string(), exchange::ReadStep(stream).value),
            Status::Success);
  const std::string whole = folder.Stored("whole.igs");
  for (int share = 1; share < 40; ++share) {
    // From 1/40 to 39/40 of the file. Even the longest piece lacks the end, where an IGES file
    // counts the lines of its sections; a part with some of its faces must not pass for the whole.
    folder.Store("part.igs", whole.substr(0, whole.size() * static_cast<size_t>(share) / 40));
    EXPECT_NE(exchange::ReadIges(folder.At("part.igs").string()).status, Status::Success) << share;
  }
}

// The reader takes the end of a damaged line for another one, and would go on with a wrong record. Columns
// behind the line's number don't matter to it, nor does what other sections hold.
TEST(CadModel, IgesFilesWithLongLines) {
  const ScratchFolder folder;
  std::istringstream stream(kBoredCylinder);
  ASSERT_EQ(exchange::WriteIges(folder.At("whole.igs").string(), exchange::ReadStep(stream).value),
            Status::Success);
  const std::string whole = folder.Stored("whole.igs");
  // The first line of a spline curve's record, behind the line break.
  const size_t record = whole.find("\n126,") + 1;
  std::string damaged = whole, numbered, umlaut = whole;
  // Lines have 80 columns and a break. The 106 characters from column 28 on reach past that break
  // into column 53 of the next line, and then the rest of the first line follows again: the second
  // line grows to 53 + 52 = 105 columns.
  damaged.insert(record + 28, whole.substr(record + 28, 106));
  std::istringstream lines(whole);
  // Eight more digits behind the 80 columns of each line.
  for (std::string line; std::getline(lines, line);) numbered += line + "00000010\n";
  // One character of the first section becomes two bytes, so that line is a byte longer than the
  // others.
  umlaut.replace(10, 1, "\xC3\xBC");
  const struct {
    std::string name, text;
    bool isGood;
  } cases[] = {{"damaged", damaged, false},
               {"numbered", numbered, true},
               {"umlaut", umlaut, true},
               {"padded", whole + std::string(3000, '\0'), true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    folder.Store("long.igs", c.text);
    EXPECT_EQ(exchange::ReadIges(folder.At("long.igs").string()).status == Status::Success, c.isGood);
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
  // Two copies of the solid, so that one can be damaged while the other has to come through with
  // its 5 faces.
  for (int copy = 0; copy < 2; ++copy) writer.AddShape(reader.OneShape().Reversed());
  writer.ComputeModel();
  writer.Write(folder.At("whole.igs").c_str());
  EXPECT_EQ(exchange::ReadIges(folder.At("whole.igs").string()).value.faces.size(), 10);

  std::string text = folder.Stored("whole.igs");
  const size_t loop = text.find("\n508,");
  ASSERT_NE(loop, std::string::npos);
  // Behind the break, 508 and the number of edges, this is the kind of the first one, where 0
  // means an edge and 1 a vertex.
  text[loop + 7] = '9';  // no kind of edge
  folder.Store("damaged.igs", text);
  const CadModel model = exchange::ReadIges(folder.At("damaged.igs").string()).value;
  // The solid with the damaged border is given up as a whole: its 5 faces count as failed, not
  // only the one that the border belongs to.
  EXPECT_EQ(model.faces.size(), 5);
  EXPECT_EQ(model.failedFaces, 5);

  // A length as long as the modeller's endless ones.
  text = folder.Stored("whole.igs");
  const size_t matrix = text.find("\n124,1.,0.,0.,");
  ASSERT_NE(matrix, std::string::npos);
  // Seven characters for seven, so the columns of the line stay where they are. IGES allows a D
  // before the exponent, too.
  text.replace(matrix + 5, 7, "1D99,0,");
  folder.Store("long.igs", text);
  EXPECT_EQ(exchange::ReadIges(folder.At("long.igs").string()).status, Status::InvalidInput);
}

// What is left of a ball without a cap beside its pole.
TEST(CadModel, IgesShellsKeepTheSideOfTheirBorders) {
  // The rim lies 17 from the centre of a ball of radius 20, so its own radius is the root of 400 -
  // 289, about 10.5. Seen from the centre, the cap reaches 31.8 degrees from its axis, and the
  // axis leans 36.9 degrees from the pole, so the pole stays outside the cap.
  constexpr double kRadius = 20, kHeight = 17;
  const Handle(Geom_Surface) ball = new Geom_SphericalSurface(gp_Ax3(), kRadius);
  const gp_Dir axis(0.6, 0, 0.8);
  const gp_Circ rim(gp_Ax2(gp_Pnt(kHeight * gp_Vec(axis).XYZ()), axis),
                    std::sqrt(kRadius * kRadius - kHeight * kHeight));
  const TopoDS_Wire border = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(rim));
  BRep_Builder builder;
  TopoDS_Face face;
  TopoDS_Shell shell;
  builder.MakeFace(face, ball, 1e-7);
  // A circle as the border of a ball leaves both sides possible; only its direction tells which is
  // meant. Reversed, it keeps the large part.
  builder.Add(face, border.Reversed());
  builder.MakeShell(shell);
  builder.Add(shell, face);
  const ScratchFolder folder;
  IGESControl_Writer writer("MM", 1);
  writer.AddShape(shell);
  writer.ComputeModel();
  writer.Write(folder.At("ball.igs").c_str());
  const CadModel model = exchange::ReadIges(folder.At("ball.igs").string()).value;
  EXPECT_EQ(model.faces.size(), 1);
  // The part that is meant has an area of 40 pi * 37, about 4650. Taking the wrong side would give
  // the cap with 40 pi * 3, about 377.
  EXPECT_NEAR(Measure(model, 5e-3).area, 2 * std::numbers::pi * kRadius * (kRadius + kHeight), 2);
}

// Along these places of the parameter plane; in a hole they run clockwise.
TopoDS_Wire MakeBorder(const Handle(Geom_Surface) & surface, const std::vector<gp_Pnt2d>& corners) {
  BRep_Builder builder;
  TopoDS_Wire wire;
  builder.MakeWire(wire);
  for (size_t i = 0; i < corners.size(); ++i) {
    // The last corner leads back to the first. Two equal corners in a row are not allowed, as the
    // line between them would have no direction.
    const gp_Pnt2d &from = corners[i], &to = corners[(i + 1) % corners.size()];
    const TopoDS_Edge edge =
        BRepBuilderAPI_MakeEdge(new Geom2d_Line(from, gp_Vec2d(from, to)), surface, 0, from.Distance(to));
    // The edge is made from its line in the parameter plane alone; this adds the curve in space
    // that the writer needs.
    BRepLib::BuildCurve3d(edge);
    builder.Add(wire, edge);
  }
  return wire;
}

// As the modeller writes them: there are edges along the seams.
TEST(CadModel, IgesFilesWithWindowsInRingsAndBalls) {
  constexpr double kPi = std::numbers::pi, kRadius = 20, kTube = 5;
  const Handle(Geom_Surface) ring = new Geom_ToroidalSurface(gp_Ax3(), kRadius, kTube),
                             ball = new Geom_SphericalSurface(gp_Ax3(), kRadius);
  // The integral of the tube's radius times the distance from the axis, 20 + 5 cos v, over v from
  // low to high, for an angle u round the axis. The whole ring has 400 pi^2, about 3948.
  const auto ringArea = [](double u, double low, double high) {
    return kTube * u * (kRadius * (high - low) + kTube * (std::sin(high) - std::sin(low)));
  };
  const auto ballArea = [](double u, double low, double high) {
    return kRadius * kRadius * u * (std::sin(high) - std::sin(low));
  };
  const struct {
    const char* name;
    Handle(Geom_Surface) surface;
    std::vector<std::vector<gp_Pnt2d>> borders;
    double area;
  } cases[] = {
      {"ring with a window across its seam",
       ring,
       {{{0, 0},
         {1, 0},
         {1, 0.5},
         {3, 0.5},
         {3, 0},
         {2 * kPi, 0},
         {2 * kPi, 2 * kPi},
         {3, 2 * kPi},
         {3, 5},
         {1, 5},
         {1, 2 * kPi},
         {0, 2 * kPi}}},
       ringArea(2 * kPi, 0, 2 * kPi) - ringArea(2, 5 - 2 * kPi, 0.5)},
      {"ring that reaches a hair beyond its seam",
       ring,
       {{{0, 0}, {2 * kPi, 0}, {2 * kPi, 2 * kPi + 3e-5}, {0, 2 * kPi + 3e-5}}},
       ringArea(2 * kPi, 0, 2 * kPi)},
      {"ball with a window beside its seam",
       ball,
       {{{0, -kPi / 2}, {2 * kPi, -kPi / 2}, {2 * kPi, kPi / 2}, {0, kPi / 2}},
        {{1, -0.3}, {1, 0.6}, {3, 0.6}, {3, -0.3}}},
       ballArea(2 * kPi, -kPi / 2, kPi / 2) - ballArea(2, -0.3, 0.6)},
  };
  for (const auto& [name, surface, borders, area] : cases) {
    BRep_Builder builder;
    TopoDS_Face face;
    builder.MakeFace(face, surface, 1e-7);
    for (const std::vector<gp_Pnt2d>& border : borders) builder.Add(face, MakeBorder(surface, border));
    for (const int parameterCurves : {1, 0}) {
      SCOPED_TRACE(std::string(name) + (parameterCurves ? "" : ", without parameter curves"));
      const ScratchFolder folder;
      // Before the setting is asked for, since the controller is what makes it known.
      IGESControl_Controller::Init();
      constexpr char kSetting[] = "write.surfacecurve.mode";
      const int before = Interface_Static::IVal(kSetting);
      Interface_Static::SetIVal(kSetting, parameterCurves);
      // With 0 the writer makes single trimmed surfaces, not the solids and shells that 1 gives in
      // the tests above.
      IGESControl_Writer writer("MM", 0);
      writer.AddShape(face);
      writer.ComputeModel();
      writer.Write(folder.At("part.igs").c_str());
      // Put back before the file is read and checked, so a failed check leaves no changed setting
      // to the next case.
      Interface_Static::SetIVal(kSetting, before);
      const CadModel model = exchange::ReadIges(folder.At("part.igs").string()).value;
      EXPECT_EQ(model.faces.size(), 1);
      EXPECT_EQ(model.failedFaces, 0);
      EXPECT_NEAR(Measure(model, 5e-3).area, area, 2e-3 * area);
    }
  }
}

// As a file has them: the type, then its values. Each refers to others by twice their place, and one.
struct IgesEntity {
  int type;
  std::string values;
  int form = 0;
};

std::string MakeIgesFile(const std::vector<IgesEntity>& entities) {
  // Fields are set to the right, as the fixed columns of IGES files want it. None may be wider
  // than its column.
  const auto toColumns = [](const std::vector<std::string>& fields, size_t width = 8) {
    std::string text;
    for (const std::string& field : fields) text += std::string(width - field.size(), ' ') + field;
    return text;
  };
  // Each line has 72 columns of text, the letter of its section and its number in 7 columns, 80 in
  // all.
  const auto toLine = [&](std::string text, char section, size_t number) {
    text.resize(72, ' ');
    return text + section + toColumns({std::to_string(number)}, 7) + "\n";
  };
  std::string directory, parameters;
  size_t count = 0;  // of lines of parameters
  for (size_t i = 0; i < entities.size(); ++i) {
    const auto& [type, values, form] = entities[i];
    const std::string name = std::to_string(type), record = name + "," + values + ";";
    // Each entity has two lines in the directory and is known by the number of the first: the
    // first entity is 1, the second 3, the third 5.
    const size_t before = count, own = 2 * i + 1;
    for (size_t start = 0, end; start < record.size(); start = end) {
      // Records are cut behind a comma, so that no value is spread over two lines. A value and its
      // comma must fit into the 64 columns, or the loop would not move on.
      end = record.size() - start <= 64 ? record.size() : record.rfind(',', start + 63) + 1;
      std::string line = record.substr(start, end - start);
      line.resize(64, ' ');
      parameters += toLine(line + toColumns({std::to_string(own)}), 'P', ++count);
    }
    directory +=
        toLine(toColumns({name, std::to_string(before + 1), "0", "0", "0", "0", "0", "0", "00000000"}), 'D',
               own) +
        toLine(toColumns({name, "0", "0", std::to_string(count - before), std::to_string(form)}), 'D',
               own + 1);
  }
  // The global section names the comma and the semicolon as separators and millimetres as the
  // unit. The last line repeats how many lines each section has, which must agree with those
  // above.
  return toLine("", 'S', 1) + toLine("1H,,1H;,1Ha,1Ha,1Ha,1Ha,32,38,6,308,15,1Ha,1.,2,2HMM,1,0.01,", 'G', 1) +
         toLine("15H20261224.120000,1.E-7,1000.,1Ha,1Ha,11,0;", 'G', 2) + directory + parameters +
         toLine("S      1G      2D" + toColumns({std::to_string(2 * entities.size())}, 7) + "P" +
                    toColumns({std::to_string(count)}, 7),
                'T', 1);
}

// Of a part of 1 m, with large numbers that are no lengths, and beside a deleted entity.
TEST(CadModel, IgesCurvesWithLargeCoefficients) {
  // Taken for lengths, coefficients such as 2.25E10 or 3.E12 would be far too large for a part.
  // The curves themselves stay small: half axes of 500 and 300, and an end at (3, 4).
  const struct {
    IgesEntity curve;
    double length;
  } cases[] = {
      // 300^2 x^2 + 500^2 y^2 = 300^2 500^2, a quarter of it
      {{104, "9.E4,0.,2.5E5,0.,0.,-2.25E10,0.,500.,0.,0.,300."}, 638.2},
      // 3e12 s^3 along x, for s up to 1e-4, and 4e4 s along y
      {{112,
        "3,3,2,1,0.,1.E-4,0.,0.,0.,3.E12,0.,4.E4,0.,0.,0.,0.,0.,0.,3.,9.E4,1.8E9,1.8E13,4.,4.E4,0.,0.,0.,0.,"
        "0.,0."},
       5.416},
  };
  for (const auto& [curve, length] : cases) {
    const ScratchFolder folder;
    // Type 0 is an entity without meaning, left where one was deleted.
    folder.Store("curve.igs", MakeIgesFile({curve, {0, ""}}));
    const Result<CadModel> model = exchange::ReadIges(folder.At("curve.igs").string());
    ASSERT_EQ(model.status, Status::Success) << curve.type;
    ASSERT_EQ(model.value.curves.size(), 1) << curve.type;
    EXPECT_NEAR(GetLength(model.value.curves[0][0].curve), length, 0.01 * length) << curve.type;
  }
}

// The modeller goes into parts of parts for ever, and crashes on offsets of offsets.
TEST(CadModel, IgesFilesThatAreNestedWithoutEnd) {
  const IgesEntity square{
      128,
      "1,1,1,1,0,0,1,0,0,0.,0.,1.,1.,0.,0.,1.,1.,1.,1.,1.,1.,0.,0.,0.,9.,0.,0.,0.,9.,0.,9.,"
      "9.,0.,0.,1.,0.,1."};
  const auto getName = [](size_t place) { return std::to_string(2 * place + 1); };
  // Each of them holds the one before so often.
  const auto nest = [&](int levels, int copies, const IgesEntity& holder) {
    std::vector<IgesEntity> entities{square};
    for (int i = 0; i < levels; ++i) {
      entities.push_back(holder);
      // The new holder is in the list already, so the one before it is at size - 2. A pair on the
      // first level gets the values 2,1,1: two members, both of them the square.
      for (int copy = 0; copy < copies; ++copy) entities.back().values += "," + getName(entities.size() - 2);
    }
    return entities;
  };
  // Each level defines a part (308) from what the level before it placed, and places it so often
  // (408), each copy 10 beside the last. The first part holds only the square, so 5 levels of 2
  // copies give 2^5 = 32 faces.
  const auto place = [&](int levels, int copies) {
    std::vector<IgesEntity> entities{square};
    std::string parts = getName(0);
    for (int i = 0, count = 1; i < levels; ++i, count = copies) {
      entities.push_back({308, "0,1Ha," + std::to_string(count) + "," + parts});
      const std::string part = getName(entities.size() - 1);
      parts.clear();
      for (int copy = 0; copy < copies; ++copy) {
        entities.push_back({408, part + "," + std::to_string(10 * copy) + ".,0.,0.,1."});
        parts += (copy > 0 ? "," : "") + getName(entities.size() - 1);
      }
    }
    return entities;
  };
  const IgesEntity pair{402, "2", 7}, single{402, "1", 7}, offset{140, "0.,0.,1.,1."};
  const struct {
    const char* name;
    std::vector<IgesEntity> entities;
    size_t faces;
  } cases[] = {{"groups", nest(5, 2, pair), 32},
               {"groups of copies", nest(14, 2, pair), 0},
               {"many groups", nest(30, 2, pair), 0},
               {"deep groups", nest(20000, 1, single), 0},
               {"group of one that holds itself", {square, {402, "2,1,3", 7}, {402, "1,3", 7}}, 0},
               {"placed parts", place(5, 2), 32},
               {"many placed parts", place(30, 2), 0},
               {"deeply placed parts", place(1000, 1), 0},
               {"offset", nest(1, 1, offset), 1},
               {"offset of an offset", nest(2, 1, offset), 0}};
  const ScratchFolder folder;
  for (const auto& [name, entities, faces] : cases) {
    SCOPED_TRACE(name);
    folder.Store("part.igs", MakeIgesFile(entities));
    const auto read = [&] { return exchange::ReadIges(folder.At("part.igs").string()); };
    // A crash or an endless run then fails one case instead of ending all tests. Only when that
    // went well is the file read here, where the result can be looked at.
    ASSERT_EQ(CallInChildProcess(read), "");
    EXPECT_EQ(read().value.faces.size(), faces);
    EXPECT_EQ(read().status, faces > 0 ? Status::Success : Status::InvalidInput);
  }
}

// As when parts and layers have groups, with few copies of each point.
TEST(CadModel, IgesGroupsThatShareManyPoints) {
  constexpr size_t kPoints = 13000, kGroups = 5;
  std::vector<IgesEntity> entities(kPoints, {116, "1.,2.,3.,0"});
  // The groups stand behind the points, so the first has the number 2 * 13000 + 1 = 26001. The
  // last group holds the 5 others.
  IgesEntity group{402, std::to_string(kPoints), 7}, whole{402, std::to_string(kGroups), 7};
  for (size_t i = 0; i < kPoints; ++i) group.values += "," + std::to_string(2 * i + 1);
  for (size_t i = 0; i < kGroups; ++i) whole.values += "," + std::to_string(2 * (kPoints + i) + 1);
  entities.insert(entities.end(), kGroups, group);
  entities.push_back(whole);
  const ScratchFolder folder;
  folder.Store("points.igs", MakeIgesFile(entities));
  // 65000 points in all, more than the 16384 faces that are too many in the test before. What
  // counts is how often one entity is copied, here only 5 times.
  EXPECT_EQ(exchange::ReadIges(folder.At("points.igs").string()).value.points.size(), kGroups * kPoints);
}

// Of dimensions, drawings, finite elements and others that no part needs, and of curves.
TEST(CadModel, IgesFilesWithDamagedRecords) {
  const IgesEntity line{110, "0.,0.,0.,9.,0.,0."};
  // The damaged entity comes second and has the number 3; where it refers to 1, it means the sound
  // line. Where isRead is false, the whole file is refused, though the line is in order.
  const struct {
    IgesEntity entity;
    bool isRead;
  } cases[] = {
      {{106, "1,0,0.", 40}, false},
      {{106, "1,1.,0.", 40}, false},
      {{138, "1,1"}, true},
      {{141, "1,1,1,1,1,1,0"}, false},
      {{180, ""}, false},
      {{213, "1"}, false},
      {{310, "1,1Ha,1,1,50000000,1"}, false},
      {{320, "0,1Ha,50000000"}, false},
      {{320, "0,1Ha,1,99,0,,,0"}, false},
      {{402, "1,1", 9}, false},
      {{402, "1,1,1,1", 13}, true},
      {{402, "1,1,1", 13}, false},
      {{402, "0,50000000", 18}, true},
      {{404, "0", 1}, false},
      // A parabola and a circle that are called a hyperbola and a parabola, and a curve without length.
      {{104, "1.,0.,0.,0.,-1.,0.,0.,0.,0.,1.,1.", 2}, false},
      {{104, "1.,0.,0.,0.,-1.,0.,0.,0.,0.,1.,1.", 3}, true},
      {{104, "1.,0.,1.,0.,0.,-1.,0.,1.,0.,0.,1.", 3}, false},
      {{126, "1,1,0,0,1,0,1.,2.,2.,3.,1.,1.,0.,0.,0.,1.,0.,0.,1.,3.,0.,0.,1."}, false}};
  const ScratchFolder folder;
  for (const auto& [entity, isRead] : cases) {
    SCOPED_TRACE(std::to_string(entity.type) + "," + entity.values);
    folder.Store("part.igs", MakeIgesFile({line, entity}));
    Status status = Status::Success;
    const auto read = [&] { status = exchange::ReadIges(folder.At("part.igs").string()).status; };
    ASSERT_EQ(CallInChildProcess(read), "");
    // What the child process sets doesn't reach this one, so the status comes from a second call.
    read();
    EXPECT_EQ(status == Status::Success, isRead);
  }
}

// A host may use the modeller itself, and have changed what holds for the whole program.
TEST(CadModel, SettingsOfTheHost) {
  const ScratchFolder folder;
  const std::string path = folder.At("part.igs").string();
  const auto readStep = [] {
    std::istringstream stream(kBoredCylinder);
    return exchange::ReadStep(stream).value;
  };
  const auto getVolume = [](const CadModel& model) {
    return Measure(model, 1e-4).volume * std::pow(model.unit, 3);
  };
  // The file and the volume to compare with are made before anything is changed.
  ASSERT_EQ(exchange::WriteIges(path, readStep()), Status::Success);
  const double volume = getVolume(readStep());
  constexpr std::pair<const char*, int> kChanged[] = {{"xstep.cascade.unit", 6},  // metres
                                                      {"read.step.product.context", 3}};
  for (const auto& [name, value] : kChanged) {
    SCOPED_TRACE(name);
    const int before = Interface_Static::IVal(name);
    ASSERT_TRUE(Interface_Static::SetIVal(name, value));
    // The same text must give the very same number, whatever the host has set. A volume that took
    // the metres for the unit would be off by a factor of 1e9.
    EXPECT_EQ(getVolume(readStep()), volume);
    EXPECT_NEAR(getVolume(exchange::ReadIges(path).value), volume, 1e-6 * volume);
    // The library may use other settings while it reads, but the host has to find its own again.
    EXPECT_EQ(Interface_Static::IVal(name), value);
    Interface_Static::SetIVal(name, before);
  }
}

// They come again when the library has read and written its files, which tell nothing.
TEST(CadModel, MessagesOfTheHost) {
  const ScratchFolder folder;
  const Handle(Message_PrinterOStream) printer =
      new Message_PrinterOStream(folder.At("log.txt").c_str(), false);
  Message::DefaultMessenger()->AddPrinter(printer);
  std::istringstream stream(kBoredCylinder);
  exchange::WriteIges(folder.At("part.igs").string(), exchange::ReadStep(stream).value);
  exchange::ReadIges(folder.At("part.igs").string());
  // Sent after the library's work, to show that the host's printer is connected again and not only
  // silent.
  Message::SendInfo("the host's");
  // Closed first, so that all that was printed is in the file when it is compared.
  printer->Close();
  Message::DefaultMessenger()->RemovePrinter(printer);
  EXPECT_EQ(folder.Stored("log.txt"), "the host's\n");
}

// An empty part would look like one that was read.
TEST(CadModel, StepFilesOfWhichNothingIsLeft) {
  std::string text(kBoredCylinder);
  // The shell gets a type that doesn't exist, so the solid has no shell and no face is left. That
  // must be an error, not a success with an empty model.
  text.replace(text.find("CLOSED_SHELL"), 12, "CLOSED_BOX");
  std::istringstream stream(text);
  EXPECT_EQ(exchange::ReadStep(stream).status, Status::InvalidInput);
}

TEST(CadModel, FilesThatAreNone) {
  const ScratchFolder folder;
  folder.Store("text.step", "not a model");
  // A STEP file that isn't there has a status of its own; for the others it is enough that they
  // don't succeed.
  EXPECT_EQ(exchange::ReadStep(folder.At("missing.step").string()).status, Status::OutsideOfDomain);
  EXPECT_NE(exchange::ReadIges(folder.At("missing.igs").string()).status, Status::Success);
  EXPECT_NE(exchange::ReadStep(folder.At("text.step").string()).status, Status::Success);
  EXPECT_NE(exchange::ReadIges(folder.At("text.step").string()).status, Status::Success);
  EXPECT_NE(exchange::WriteIges(folder.At("no/folder.igs").string(), {}), Status::Success);
}

}  // namespace
