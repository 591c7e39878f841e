/*
 * Checks the turning tools and the definitions of their holders: the values they take and give
 * back, the outlines of insert and holder, changes of units, mirroring for left and right hand,
 * and the errors for wrong values. Expected areas and boxes are worked out here with plain
 * geometry, so that they don't lean on the code under test. MakeHolder and MakeCases supply
 * matching tools, which lets one loop pair the inserts with the holders. CodeOf turns an exception
 * into numbers that fit into a table beside the values that cause it.
 */
#include "cadcam/turningtools/krturningtools.h"

#include <gtest/gtest.h>

#include <functional>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/tools/tests/toolcases.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"

namespace {

using namespace cadcam;
using Parameters = krTurningSolidDefinitionParameters;
using Insert = krInsertType;
using Holder = krHolderType;
using Tool = misc::krAutoPointer<krTypedExtrudedTool>;
constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr auto kInch = measures::krUnitsFactory::Inch;
constexpr double kPi = std::numbers::pi;

// Returns 0xFFFFFFFF if the action raises nothing, so that success can stand in a table beside the
// error codes. The cause is the first entry of the exception's history; it stays untouched if that
// history is empty, so callers set it beforehand. Exceptions of other types pass through and fail
// the test.
unsigned int CodeOf(const std::function<void()>& action, unsigned int* cause = nullptr) {
  try {
    action();
  } catch (const misc::krException& exception) {
    if (cause && !exception.GetHistory().empty()) *cause = exception.GetHistory().front().first;
    return exception.GetErrorCode();
  }
  return 0xFFFFFFFF;
}

// The dimensions keep the defaults of their form. The definition raises for an insert and a holder
// that don't go together, and InsertsAndHoldersForAllForms counts on that.
krHolderDefinition MakeHolder(Insert insert, Holder holder = Holder::GenericA,
                              krToolHand hand = krToolHand::Right) {
  Parameters parameters(kMetric, insert, holder);
  parameters.hand = hand;
  return krHolderDefinition(krTurningSolidDefinition(parameters));
}

// Arcs become chords within 1e-6, so the area is slightly off the exact one; comparisons with it
// need a tolerance well above rounding.
double Area(const kr2dContour<double>& outline) {
  return kr2dGeometryPolygonizer<double>::Polygonize(outline, 1e-6).Area();
}

// The nose radius depends on where the outline has its origin. It is the corner radius if that is
// the centre of a corner's arc, and 5, half of the inscribed circle of 10, if it is the middle of
// the insert.
struct InsertCase {
  Insert type;
  std::function<Tool(const krHolderDefinition&)> make;
  double area;        // of the outline
  double noseRadius;  // distance of the origin from the outline
};

// A polygon whose corners are rounded with r loses r^2 (tan - angle) on both sides of each corner's bisector.
double RoundedArea(double area, double r, std::initializer_list<double> corners) {
  for (const double degrees : corners) {
    // The tangents at a corner are r / tan(half) long and the arc between them spans twice pi / 2
    // - half. For 90 degrees and r = 1 that takes away 1 - 0.785 = 0.215, so a square of 100 with
    // four such corners keeps 99.14.
    const double half = degrees / 2 * kPi / 180;
    area -= r * r * (1 / std::tan(half) - (kPi / 2 - half));
  }
  return area;
}

std::vector<InsertCase> MakeCases() {
  const krInscribedInsert insert{3, 1, 10};
  // A regular polygon around a circle of radius 5 consists of twice as many right triangles as it
  // has sides, each with the legs 5 and 5 tan(pi / sides). For 4 sides this gives 4 * 25 * 1 =
  // 100.
  const auto polygon = [](int sides) { return sides * 25 * std::tan(kPi / sides); };
  // The pointer only carries the type T and is never followed, so null will do. The insert is
  // captured by value because the returned function outlives this one.
  const auto make = [=]<class T>(T*) {
    return [=](const krHolderDefinition& holder) { return Tool(new T(holder, insert)); };
  };
  // A rhombus around a circle of 10 is 10 high and has sides of 10 / sin(80), hence the area 100 /
  // sine, about 101.5, before rounding.
  const double sine = std::sin(80 * kPi / 180);
  return {
      {Insert::Triangle, make((krTriangleTurningTool*)nullptr), RoundedArea(polygon(3), 1, {60, 60, 60}), 1},
      {Insert::Square, make((krSquareTurningTool*)nullptr), RoundedArea(100, 1, {90, 90, 90, 90}), 1},
      {Insert::Pentagonal, make((krPentagonalTurningTool*)nullptr),
       RoundedArea(polygon(5), 1, {108, 108, 108, 108, 108}), 5},
      {Insert::Hexagonal, make((krHexagonalTurningTool*)nullptr),
       RoundedArea(polygon(6), 1, {120, 120, 120, 120, 120, 120}), 5},
      {Insert::Octagonal, make((krOctagonalTurningTool*)nullptr),
       RoundedArea(polygon(8), 1, {135, 135, 135, 135, 135, 135, 135, 135}), 5},
      {Insert::Diamond,
       [=](const krHolderDefinition& h) { return Tool(new krDiamondTurningTool(h, insert, 80)); },
       RoundedArea(100 / sine, 1, {80, 100, 80, 100}), 1},
      {Insert::Parallelogram,
       [=](const krHolderDefinition& h) {
         // The width of 10 is measured square to the long sides, and the length of 12 along them.
         // The area is therefore their plain product, whatever the angle.
         return Tool(new krParallelogramTurningTool(h, {3, 1, 80, 10, 12}));
       },
       RoundedArea(10 * 12, 1, {80, 100, 80, 100}), 1},
      {Insert::Round, [](const krHolderDefinition& h) { return Tool(new krRoundTurningTool(h, 3, 10)); },
       25 * kPi, 5},
      {Insert::Groove,
       [](const krHolderDefinition& h) {
         // The area below is made of a part 6 wide and 8 - 5 = 3 high and one 4 wide and 5 high,
         // less the rounding of two right angles with 0.5: 18 + 20 - 0.11.
         return Tool(new krGrooveTurningTool(h, {3, krGrooveType::A, 0.5, 8, 4, 5, 6, 0}));
       },
       6 * 3 + 4 * 5 - 2 * 0.25 * (1 - kPi / 4), 0.5},
  };
}

// Of a polygon that is given by the centres of its corners' arcs, of radius 1, and turned.
test::ToolCase::Measures MeasureRounded(const std::vector<krTPoint2d<double>>& centres, double degrees) {
  // Turning the centres is enough, as an arc of radius 1 reaches 1 beyond its centre in whatever
  // direction the box is measured. That adds 2 to both sizes of the centres' box.
  kr2dPolyLine<double> polygon(centres);
  polygon.Rotate(degrees);
  const auto box = polygon.GetBoundingBox();
  const double height = box.GetSizeY() + 2;
  return {box.GetSizeX() + 2, height, height, height};
}
test::ToolCase::Measures MeasureRoundedRegular(int sides, double firstCorner) {
  std::vector<krTPoint2d<double>> centres;
  for (int i = 0; i < sides; ++i) {
    // The centres lie 1 inside the outline, so the circle inscribed in their polygon has the
    // radius 5 - 1 = 4, and the corners are 4 / cos(pi / sides) from the middle: 8 for a triangle.
    const double angle = 2 * kPi * i / sides, radius = 4 / std::cos(kPi / sides);
    centres.emplace_back(radius * std::cos(angle), radius * std::sin(angle));
  }
  return MeasureRounded(centres, firstCorner);
}

TEST(krTurningTools, AreWhatTheirValuesSay) {
  using test::Codes, test::Kind, test::ToolCase, test::Values;
  // Shared by the regular forms, which differ in their outer error code and their box. A row gives
  // a value, its kind, the code raised with its cause, and the wrong values that lead to them. As
  // above, the pointer is there for its type alone.
  const auto inscribed = []<class T>(T*, const char* name, Insert type, int code,
                                     const ToolCase::Measures& measures) {
    return ToolCase(
        name,
        {{3, Kind::Length, {2325, 2338}, {0}},
         {1, Kind::Length, {code, 2342}, {0}},
         {10, Kind::Length, {code, 2343}, {0}}},
        measures, [=](const Values& v) { return T(MakeHolder(type), {v[0], v[1], v[2]}); },
        +[](const T& tool) {
          return Values{tool.GetThickness(), tool.GetCornerRadius(), tool.GetInscribedCircleDiameter()};
        });
  };
  // Half diagonals of the rhombus through the corners' centres, about 6.22 and 5.22. Its sides are
  // 4 from the middle, and the corners on the longer diagonal have 2 * 40 = 80 degrees.
  const double half = 40 * kPi / 180, p = 4 / std::sin(half), q = 4 / std::cos(half);
  // Along a side of 12 the arcs' centres are closer together by the tangent lengths at both
  // corners, 1.19 at 80 degrees and 0.84 at 100, which leaves 9.97. The rise of 1.41 over a width
  // of 8 tilts the short sides so that the corner has 80 degrees.
  const double length = 12 - 1 / std::tan(half) - std::tan(half), rise = 8 / std::tan(2 * half);
  const ToolCase cases[] = {
      inscribed((krTriangleTurningTool*)nullptr, "triangle", Insert::Triangle, 2326,
                MeasureRoundedRegular(3, 30)),
      inscribed((krSquareTurningTool*)nullptr, "square", Insert::Square, 2329, MeasureRoundedRegular(4, 10)),
      inscribed((krPentagonalTurningTool*)nullptr, "pentagon", Insert::Pentagonal, 2330,
                MeasureRoundedRegular(5, 90)),
      inscribed((krHexagonalTurningTool*)nullptr, "hexagon", Insert::Hexagonal, 2333,
                MeasureRoundedRegular(6, 90)),
      inscribed((krOctagonalTurningTool*)nullptr, "octagon", Insert::Octagonal, 2332,
                MeasureRoundedRegular(8, 0)),
      {"diamond",
       {{3, Kind::Length, {2325, 2338}, {0}},
        {1, Kind::Length, {2327, 2342}, {0}},
        {10, Kind::Length, {2327, 2343}, {0}},
        {80, Kind::Number, {2327, 2346}, {0, 90.1}}},
       MeasureRounded({{0, p}, {q, 0}, {0, -p}, {-q, 0}}, 15),
       [](const Values& v) {
         return krDiamondTurningTool(MakeHolder(Insert::Diamond), {v[0], v[1], v[2]}, v[3]);
       },
       +[](const krDiamondTurningTool& tool) {
         // The same order as in the rows above and in v: a value is known by its place alone.
         return Values{tool.GetThickness(), tool.GetCornerRadius(), tool.GetInscribedCircleDiameter(),
                       tool.GetFormAngle()};
       }},
      {"parallelogram",
       {{3, Kind::Length, {2325, 2338}, {0}},
        {1, Kind::Length, {2328, 2342}, {0}},
        {80, Kind::Number, {2328, 2346}, {0, 90.1}},
        {10, Kind::Length, {2328, 2347}, {0}},
        {12, Kind::Length, {2328, 2348}, {0}}},
       MeasureRounded({{0, 0}, {0, -length}, {8, -length - rise}, {8, -rise}}, -25),
       [](const Values& v) {
         return krParallelogramTurningTool(MakeHolder(Insert::Parallelogram), {v[0], v[1], v[2], v[3], v[4]});
       },
       +[](const krParallelogramTurningTool& tool) {
         return Values{tool.GetThickness(), tool.GetCornerRadius(), tool.GetFormAngle(), tool.GetWidth(),
                       tool.GetLength()};
       }},
      {"round",
       {{3, Kind::Length, {2325, 2338}, {0}}, {10, Kind::Length, {2331, 2349}, {0}}},
       {10, 10, 10, 10},
       [](const Values& v) { return krRoundTurningTool(MakeHolder(Insert::Round), v[0], v[1]); },
       +[](const krRoundTurningTool& tool) { return Values{tool.GetThickness(), tool.GetDiameter()}; }},
      {"groove",
       {{3, Kind::Length, {2325, 2338}, {0}},
        {0.5, Kind::Length, {2334, 2342}, {0}},
        {8, Kind::Length, {2334, 2260}, {0}},
        {4, Kind::Length, {2334, 2260}, {0}},
        {5, Kind::Length, {2334, 2260}, {0}},
        {6, Kind::Length, {2334, 2260}, {0}},
        {0, Kind::Number, {2334, 2061}, {-1, 90}}},
       {6, 8, 8, 8},
       [](const Values& v) {
         // The form is no number in the table, so it is put in by hand, and from v[1] on the
         // values stand one place behind the members of the insert.
         return krGrooveTurningTool(MakeHolder(Insert::Groove),
                                    {v[0], krGrooveType::A, v[1], v[2], v[3], v[4], v[5], v[6]});
       },
       +[](const krGrooveTurningTool& tool) {
         const auto& insert = tool.GetInsert();
         return Values{
             tool.GetThickness(), insert.cornerRadius, insert.a, insert.b, insert.c, insert.d, insert.e};
       }},
      {"outline",
       {{3, Kind::Length, {2325, 2338}, {0}}, {7}},
       {7, 7, 7, 7},
       [](const Values& v) {
         // The insert is a right triangle with both legs v[1] long, so its box measures 7 by 7 and
         // the width of that box gives the value back.
         const kr2dContour<double> holder(kr2dPolyLine<double>{{0, 0}, {0, -90}, {20, -90}, {0, 0}}),
             insert(kr2dPolyLine<double>{{0, 0}, {v[1], 0}, {0, v[1]}, {0, 0}});
         return krContourTurningTool(krHolderDefinition(krContourTurningSolidDefinition(
                                         holder, 10, krToolHand::Right, krShankKind::Rectangular, kMetric)),
                                     insert, v[0]);
       },
       +[](const krContourTurningTool& tool) {
         return Values{tool.GetThickness(), tool.GetInsertContour().GetBoundingBox().GetSizeX()};
       }},
  };
  for (const ToolCase& row : cases) CheckTool(row);
}

TEST(krTurningTools, InsertsAndHoldersForAllForms) {
  int combinations = 0;
  for (const InsertCase& insert : MakeCases()) {
    // Tries the numbers 0 to 10 of the holder types with every insert, also those pairs that don't
    // exist.
    for (uint32_t type = 0; type <= 10; ++type) {
      const auto holderType = static_cast<Holder>(type);
      SCOPED_TRACE("insert " + std::to_string(static_cast<int>(insert.type)) + ", holder " +
                   std::to_string(type));
      try {
        MakeHolder(insert.type, holderType);
      } catch (const krcadcamException& exception) {
        // A pair that doesn't exist must be refused for just this reason; another code would mean
        // that the default dimensions of the form are wrong.
        EXPECT_EQ(exception.GetErrorCode(), 2267u);
        continue;
      }
      ++combinations;
      // The defaults for inches are separate values to check: if they don't fit, this raises and
      // the test fails.
      Parameters(kInch, insert.type, holderType).Validate();
      const Tool tool = insert.make(MakeHolder(insert.type, holderType));
      const auto outline = tool->GetInsertOutline();
      // A round insert has a full circle as its single element, and is exempt from the check that
      // elements join.
      EXPECT_TRUE(outline.GetElements().size() == 1 || outline.IsValid(1e-9));
      EXPECT_NEAR(Area(outline), insert.area, 1e-3);
      // Shows that the origin is where the insert's frame wants it: a corner's arc keeps its
      // radius as distance from its centre, and a middle is 5 from the nearest side.
      EXPECT_NEAR(std::sqrt(krMinSquaredDistance::CalculateToGeometry({0, 0}, outline)), insert.noseRadius,
                  1e-9);
      const auto holder = tool->GetHolderOutline(true);
      EXPECT_TRUE(holder.IsClosed());
      // The body hangs below the insert, and the tool's box holds both.
      EXPECT_LT(holder.GetBoundingBox().min.y, -50);
      const auto box = tool->GetBoundingBox(AllParts);
      EXPECT_GE(box.GetSizeX(), outline.GetBoundingBox().GetSizeX() - 1e-9);
      // The holder's length runs along y in its outline but along z in the tool.
      EXPECT_GT(tool->GetBoundingBox(HolderPart).GetSizeZ(), 50);
      // The boxes are read before the units change, so that a cached box that wasn't scaled along
      // with the tool would show up as wrong by 25.4.
      const double before = tool->GetBoundingBox(CuttingPart).GetDiagonalLength();
      const double top = tool->GetBoundingBox(HolderPart).max.y;
      tool->ChangeUnits(kInch);
      EXPECT_NEAR(tool->GetBoundingBox(CuttingPart).GetDiagonalLength() * 25.4, before, 1e-6);
      EXPECT_NEAR(tool->GetBoundingBox(HolderPart).max.y * 25.4, top, 1e-6);
    }
  }
  // 50 of the 9 * 11 = 99 pairs exist. Without this count, a definition that refused too many
  // pairs would still pass, as the loop skips them.
  EXPECT_EQ(combinations, 5 + 3 * 10 + 4 * 3 + 3);
}

TEST(krTurningTools, AllGrooveFormsAreClosedAndTurnWithTheHolder) {
  for (const auto type :
       {krGrooveType::A, krGrooveType::B, krGrooveType::C, krGrooveType::D, krGrooveType::E}) {
    const krGrooveTurningTool tool(kMetric, type);
    const auto outline = tool.GetInsertOutline();
    EXPECT_TRUE(outline.IsValid(1e-9));
    EXPECT_FALSE(kr2dSelfIntersectionChecker::HasSelfIntersections(outline));
    auto insert = tool.GetInsert();
    // The same insert in a GenericC holder is turned by a quarter, so its width must equal the
    // height it has in the other holder.
    const auto turned =
        krGrooveTurningTool(MakeHolder(Insert::Groove, Holder::GenericC), insert).GetInsertOutline();
    EXPECT_NEAR(turned.GetBoundingBox().GetSizeX(), outline.GetBoundingBox().GetSizeY(), 1e-9);
  }
}

TEST(krTurningTools, GroovesHaveTheAreaOfTheirForm) {
  // With a straight edge. The roundings change less than two squares of their radius.
  const double r = 0.5;
  const struct {
    krGrooveTurningTool::Insert insert;
    double area;
  } cases[] = {
      {{3, krGrooveType::A, r, 8, 4, 5, 6, 0}, 6 * 3 + 4 * 5},
      {{3, krGrooveType::B, r, 8, 1, 3, 6, 0}, 6 * 3 + (1 + 2 * r) * 5},
      {{3, krGrooveType::C, r, 7, 2, 5, 6, 0}, 6 * 2 + 2 * 5},
      {{3, krGrooveType::D, r, 10, 4, 5, 2, 0}, 2 * 5 + (2 + 4) / 2.0 * 5},
      {{3, krGrooveType::E, r, 10, 4, 5, 2, 0}, 2 * 5 + (2 + 4) / 2.0 * 5},
  };
  for (const auto& [insert, area] : cases) {
    const double own = Area(krGrooveTurningTool(MakeHolder(Insert::Groove), insert).GetInsertOutline());
    // The bound is 0.5. Form A, for example, loses about 0.11 at its two rounded corners: 37.89
    // instead of 38.
    EXPECT_NEAR(own, area, 2 * r * r) << int(insert.type);
  }
}

TEST(krTurningTools, LeftAndRightHandAreMirrored) {
  const auto boxOf = [](krToolHand hand) {
    return krTriangleTurningTool(MakeHolder(Insert::Triangle, Holder::GenericA, hand), {3, 1, 10})
        .GetBoundingBox(HolderPart);
  };
  // Mirroring swaps the sides in x, so the left tool's lowest x answers to the right tool's
  // highest, while z stays.
  const auto left = boxOf(krToolHand::Left), right = boxOf(krToolHand::Right);
  EXPECT_NEAR(left.min.x, -right.max.x, 1e-9);
  EXPECT_NEAR(left.max.z, right.max.z, 1e-9);
}

TEST(krTurningTools, DrawingsAreTurnedAndMirroredAsAsked) {
  // A right-hand tool at 0 degrees takes (2, 1) to (-2, 1) by mirroring and then to (-1, -2) by
  // the turn of 90 degrees. At 90 degrees no turn is left, and at -90 it is 180, which takes the
  // left-hand (2, 1) to (-2, -1).
  const struct {
    krToolHand hand;
    double degrees;
    bool mirrored;
    krTPoint2d<double> tip;  // where (2, 1) comes to
  } cases[] = {
      {krToolHand::Left, 0, false, {-1, 2}},    {krToolHand::Right, 0, false, {-1, -2}},
      {krToolHand::Left, 90, false, {2, 1}},    {krToolHand::Right, 90, false, {-2, 1}},
      {krToolHand::Left, 90, true, {-2, 1}},    {krToolHand::Right, 90, true, {2, 1}},
      {krToolHand::Left, -90, false, {-2, -1}},
  };
  // Serves as insert and as holder, so both drawings must bring the point to the same place. The
  // first line has to end at (2, 1), as the check looks at the end of the first element.
  const kr2dContour<double> outline(kr2dPolyLine<double>{{0, 0}, {2, 1}, {0, 1}, {0, 0}});
  for (const auto& c : cases) {
    const krContourTurningTool tool(krHolderDefinition(krContourTurningSolidDefinition(
                                        outline, 10, c.hand, krShankKind::Rectangular, kMetric)),
                                    outline, 3);
    for (const auto draw :
         {krTypedExtrudedToolConverter::GetCuttingPartContour, krTypedExtrudedToolConverter::ConvertHolder}) {
      const auto drawing = draw(tool, c.degrees, c.mirrored);
      EXPECT_LT(Distance(drawing.GetElements()[0]->GetEndPoint(), c.tip), 1e-12);
    }
  }
}

TEST(krTurningTools, WrongValuesNameTheirCause) {
  const auto triangle = MakeHolder(Insert::Triangle), diamond = MakeHolder(Insert::Diamond),
             groove = MakeHolder(Insert::Groove);
  // This holder is accepted by itself; the error is due only once the round insert of 10 is put
  // into it.
  Parameters bore(kMetric, Insert::Round, Holder::BoreA);
  bore['G'] = 5;
  const krHolderDefinition roundBore{krTurningSolidDefinition(bore)};
  // Comparisons with NaN are false, so a check that merely asks whether a radius is too small
  // would let it through. It must be refused with the same cause as a radius of 0.
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const struct {
    std::function<void()> make;
    unsigned int code, cause;
  } cases[] = {
      {[&] { krTriangleTurningTool(diamond, {3, 1, 10}); }, 2326, 2337},
      {[&] { krTriangleTurningTool(triangle, {3, 5.1, 10}); }, 2326, 2344},
      {[&] { krTriangleTurningTool(triangle, {3, nan, 10}); }, 2326, 2342},
      {[&] { krTriangleTurningTool(triangle, {0, 1, 10}); }, 2325, 2338},
      {[&] { krDiamondTurningTool(diamond, {3, 1, 10}, 0); }, 2327, 2346},
      {[&] { krRoundTurningTool(roundBore, 3, 10); }, 2331, 2050},
      {[&] { krGrooveTurningTool(groove, {3, static_cast<krGrooveType>(5), 0.5, 8, 4, 5, 6, 0}); }, 2334,
       2276},
      {[&] { krGrooveTurningTool(groove, {3, krGrooveType::A, 0.5, 8, 4, 5, 6, 90}); }, 2334, 2061},
      {[&] { krGrooveTurningTool(groove, {3, krGrooveType::B, 0.5, 8, 4, 5, 4, 0}); }, 2334, 2261},
      {[&] { krGrooveTurningTool(groove, {3, krGrooveType::D, 0.5, 8, 4, 5, 4, 0}); }, 2334, 2277},
  };
  for (const auto& [make, code, cause] : cases) {
    // Starts at 0 for each case, so that an exception without a history can't pass with the cause
    // of the case before.
    unsigned int found = 0;
    EXPECT_EQ(CodeOf(make, &found), code);
    EXPECT_EQ(found, cause);
  }
  // The limits themselves are allowed: a corner radius of 5 is just half of the inscribed circle,
  // while 5.1 raises above.
  EXPECT_EQ(CodeOf([&] { krTriangleTurningTool(triangle, {3, 5, 10}); }), 0xFFFFFFFF);
  // Form A takes the very numbers that raise 2261 with form B and 2277 with form D.
  EXPECT_EQ(CodeOf([&] { krGrooveTurningTool(groove, {3, krGrooveType::A, 0.5, 8, 4, 5, 4, 0}); }),
            0xFFFFFFFF);
}

TEST(krTurningSolidDefinition, DimensionsFollowTheirForm) {
  const struct {
    Insert insert;
    Holder holder;
    char dimension;
    double value;
    unsigned int code;
  } cases[] = {
      {Insert::Triangle, Holder::GenericC, 'D', 1, 2040},
      {Insert::Diamond, Holder::BoreA, 'D', 361, 2055},
      {Insert::Diamond, Holder::BoreA, 'D', 360, 0xFFFFFFFF},
      {Insert::Round, Holder::GenericA, 'D', 30, 2272},
      {Insert::Groove, Holder::GenericC, 'E', 0.5, 2040},
      {Insert::Triangle, Holder::GenericA, 'A', 20, 2271},
      {Insert::Square, Holder::GenericB, 'G', -1, 2056},
  };
  for (const auto& [insert, holder, dimension, value, code] : cases) {
    // Starts from valid defaults and changes a single dimension, so the code can come from nothing
    // else.
    Parameters parameters(kMetric, insert, holder);
    parameters[dimension] = value;
    // The braces matter: with parentheses the statement would declare a new variable called
    // parameters instead of checking this one.
    EXPECT_EQ(CodeOf([&] { krTurningSolidDefinition{parameters}; }), code);
  }
  krTurningSolidDefinition bore(Parameters(kMetric, Insert::Diamond, Holder::BoreA));
  bore.ChangeUnits(kInch);
  EXPECT_NEAR(bore.GetParameter('E') * 25.4, 20, 1e-12);
  // Unlike 'E', this 'D' isn't a length but goes up to 360, so it keeps its value when the units
  // change.
  EXPECT_EQ(bore.GetParameter('D'), 30);
}

}  // namespace
