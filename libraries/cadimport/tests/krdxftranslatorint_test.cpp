/*
 * Checks the DXF reader by feeding it small drawings and comparing the curves that come out. Many
 * drawings are written in a short form of code and value pairs, which one helper spreads over
 * lines and another reads into plain curves; tests that need the curve array, a file or the
 * message box call the reader themselves. Single entities come first, then blocks and their
 * placements, then doubled lines, cut off drawings and input that has to be refused.
 */
#include "cadimport/krdxftranslatorint.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <sstream>

#include "cadimport/vexception.h"
#include "misc/tests/childprocess.h"
#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "platform/os/messagebox.h"

namespace {

using kit::Point;

// A drawing without its last line.
std::vector<kit::Curve> Read(const std::string& text) {
  krCurvArrayInt curves;
  const std::wistringstream stream(misc::krstring(text + "0\nEOF\n").Wide());
  krDXFTranslatorInt::DXFRead(stream, curves);
  std::vector<kit::Curve> result;
  for (size_t i = 0; i < curves.Size(); ++i) result.push_back(*curves.GetAt(i).GetCurve());
  return result;
}

// "code value|code value ..." as the lines of a drawing.
std::string ToLines(std::string pairs) {
  for (char& c : pairs) {
    if (c == ' ' || c == '|') c = '\n';
  }
  return pairs + "\n";
}

// The part runs from 0 to 1 over the parameter range, not over the length.
Point GetPointAt(const kit::Curve& curve, double part) {
  const kit::Interval domain = curve.GetDomain();
  return kit::Evaluate(curve, domain.low + part * (domain.high - domain.low));
}

TEST(DxfRead, EntitiesLieWhereTheFormatPutsThem) {
  const double r = std::sqrt(0.5);
  // No curves means that the entity is passed over without an exception. Codes 210 to 230 give a
  // normal, which turns some entities only: with (0, 0, -1) the line keeps its x of 1, but the arc
  // about (1, 0, 2) comes to lie about (-1, 0, -2) and starts at x = -2 instead of 2. A bulge of 1
  // (code 42) is a half circle to the right of the chord: from (0, 0) to (2, 0) it passes (1, -1).
  // That of a closed polyline's last point belongs to the closing piece.
  const struct {
    const char* name;
    const char* pairs;
    std::vector<std::vector<Point>> curves;  // start, middle and end of each
  } cases[] = {
      {"line", "0 LINE|8 CIRCLE|10 1|20 2|11 3|21 4|31 2", {{{1, 2, 0}, {2, 3, 1}, {3, 4, 2}}}},
      {"line in the world",
       "0 LINE|10 1|20 0|11 3|21 0|210 0|220 0|230 -1",
       {{{1, 0, 0}, {2, 0, 0}, {3, 0, 0}}}},
      {"line without y", "0 LINE|10 1|20 2|11 3", {}},
      {"entity of another kind", "0 MTEXT|8 LINE|10 1|20 2|11 3|21 4", {}},
      {"circle", "0 Circle|10 5|20 0|30 1|40 2", {{{7, 0, 1}, {3, 0, 1}, {7, 0, 1}}}},
      {"circle without radius", "0 CIRCLE|10 5|20 0|40 0", {}},
      {"arc over 0", "0 ARC|10 0|20 0|40 1|50 315|51 45", {{{r, -r, 0}, {1, 0, 0}, {r, r, 0}}}},
      {"arc from below",
       "0 ARC|10 1|20 0|30 2|40 1|50 0|51 180|210 0|220 0|230 -2",
       {{{-2, 0, -2}, {-1, 1, -2}, {0, 0, -2}}}},
      {"ellipse",
       "0 ELLIPSE|10 1|20 0|11 0|21 4|31 0|40 0.25|41 0|42 3.141592653589793",
       {{{1, 4, 0}, {0, 0, 0}, {1, -4, 0}}}},
      {"whole ellipse",
       "0 ELLIPSE|10 0|20 0|11 2|21 0|31 0|40 0.01|41 0.0|42 6.283185307179586",
       {{{2, 0, 0}, {-2, 0, 0}, {2, 0, 0}}}},
      {"ellipse out of its plane", "0 ELLIPSE|10 0|20 0|11 2|21 0|31 1|40 0.5|41 0|42 3", {}},
      {"spline",
       "0 SPLINE|70 8|71 2|72 6|73 3|40 0|40 0|40 0|40 1|40 1|40 1|10 0|20 0|10 1|20 2|10 2|20 0",
       {{{0, 0, 0}, {1, 1, 0}, {2, 0, 0}}}},
      {"spline without a knot",
       "0 SPLINE|70 8|71 2|72 6|73 3|40 0|40 0|40 0|40 1|40 1|10 0|20 0|10 1|20 2|10 2|20 0",
       {}},
      {"spline without counts and degree",
       "0 SPLINE|70 8|40 0|40 0|40 0|40 1|40 1|40 1|10 0|20 0|10 1|20 2|10 2|20 0",
       {{{0, 0, 0}, {1, 1, 0}, {2, 0, 0}}}},
      {"spline without counts and a knot",
       "0 SPLINE|71 2|40 0|40 0|40 0|40 1|40 1|10 0|20 0|10 1|20 2|10 2|20 0",
       {}},
      {"bad number", "0 LINE|10 nan|20 2|11 3|21 4", {}},
      {"open polyline",
       "0 LWPOLYLINE|90 3|70 0|38 7|10 0|20 0|42 1|10 2|20 0|10 2|20 5",
       {{{0, 0, 7}, {1, -1, 7}, {2, 0, 7}}, {{2, 0, 7}, {2, 2.5, 7}, {2, 5, 7}}}},
      {"closed polyline with a point twice",
       "0 LWPOLYLINE|90 3|70 1|10 0|20 0|10 0|20 0|10 2|20 0|42 -1",
       {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, {{2, 0, 0}, {1, -1, 0}, {0, 0, 0}}}},
      {"polyline without a count", "0 LWPOLYLINE|10 0|20 0|10 2|20 0", {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}}},
      {"polyline without a count and a height", "0 LWPOLYLINE|10 0|20 0|10 2|20 0|10 3", {}},
      {"polyline with other vertices than announced", "0 LWPOLYLINE|90 2|10 0|20 0|10 1|20 0|10 2|20 0", {}},
      {"polyline at a height, from below",
       "0 POLYLINE|70 0|30 3|210 0|220 0|230 -1|0 VERTEX|10 0|20 0|30 9|0 VERTEX|70 16|10 7|20 7|0 VERTEX|10 "
       "2|20 0",
       {{{0, 0, -3}, {-1, 0, -3}, {-2, 0, -3}}}},
      {"polyline in space, then a line",
       "0 POLYLINE|70 8|0 VERTEX|10 0|20 0|30 9|0 VERTEX|10 2|20 0|30 5|0 LINE|10 0|20 0|11 2|21 0",
       {{{0, 0, 9}, {1, 0, 7}, {2, 0, 5}}, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}}},
      {"mesh", "0 POLYLINE|70 16|0 VERTEX|10 0|20 0|0 VERTEX|10 2|20 0", {}},
  };
  for (const auto& [name, pairs, expected] : cases) {
    const std::vector<kit::Curve> curves = Read(ToLines(pairs));
    ASSERT_EQ(curves.size(), expected.size()) << name;
    for (size_t i = 0; i < curves.size(); ++i) {
      for (int k = 0; k < 3; ++k) {
        EXPECT_LT(Distance(GetPointAt(curves[i], 0.5 * k), expected[i][k]), 1e-12) << name << i << k;
      }
    }
  }
}

// Turned about a normal that points down, a circle would run clockwise seen from above, but has to
// come out like the others. The third drawing is an arc whose ends are a millionth of a degree
// apart, which counts as a full turn.
TEST(DxfRead, WholeCirclesRunCounterClockwise) {
  for (const char* pairs : {"0 CIRCLE|10 5|20 0|40 2", "0 CIRCLE|10 -5|20 0|40 2|210 0|220 0|230 -1",
                            "0 ARC|10 -5|20 0|40 2|50 30|51 30.000001|210 0|220 0|230 -1"}) {
    const std::vector<kit::Curve> curves = Read(ToLines(pairs));
    ASSERT_EQ(curves.size(), 1) << pairs;
    const Point centre(5, 0, 0), start = GetPointAt(curves[0], 0) - centre;
    // Start and quarter point are at right angles, both 2 from the centre: the cross product is 2
    // * 2 = 4, and would be -4 clockwise.
    EXPECT_NEAR(start.Cross(GetPointAt(curves[0], 0.25) - centre).z, 4, 1e-9) << pairs;
    EXPECT_LT(Distance(GetPointAt(curves[0], 1) - centre, start), 1e-9) << pairs;
  }
}

TEST(DxfRead, FullTurnsWithFewDigitsAreWhole) {
  const std::string ellipse = "0 ELLIPSE|10 0|20 0|11 2|21 0|31 0|40 1|", arc = "0 ARC|10 0|20 0|40 2|";
  // Rounded angles near a full turn have to close: 0.785 to 7.069 is 6.284, off by 0.0008, and
  // still whole, while 6.282, off by 0.0012, stays open. An end below the start goes on over zero:
  // from 6.28 to 0.001 leaves 0.001 + 6.28319 - 6.28 = 0.00419.
  const struct {
    std::string pairs;
    double radians;
  } cases[] = {
      {ellipse + "41 0|42 6.28319", 2 * std::numbers::pi},
      {ellipse + "41 0|42 6.2832", 2 * std::numbers::pi},
      {ellipse + "41 0|42 6.28318", 2 * std::numbers::pi},
      {ellipse + "41 0.785|42 7.069", 2 * std::numbers::pi},
      {ellipse + "41 -3.14159|42 3.14159", 2 * std::numbers::pi},
      {arc + "50 0|51 360.00001", 2 * std::numbers::pi},
      // Cut open, and short pieces.
      {ellipse + "41 0|42 6.282", 6.282},
      {ellipse + "41 6.28|42 0.001", 0.001 + 2 * std::numbers::pi - 6.28},
      {ellipse + "41 1|42 1.0001", 0.0001},
      {arc + "50 359.9995|51 0", 0.0005 / 180 * std::numbers::pi},
  };
  for (const auto& [pairs, radians] : cases) {
    const std::vector<kit::Curve> curves = Read(ToLines(pairs));
    ASSERT_EQ(curves.size(), 1) << pairs;
    // Both shapes have radius 2, the ellipse because its ratio is 1, so the length is twice the
    // angle.
    EXPECT_NEAR(kit::GetLength(curves[0]), 2 * radians, 1e-9) << pairs;
    EXPECT_EQ(kit::IsClosed(curves[0]), radians == 2 * std::numbers::pi) << pairs;
  }
}

TEST(DxfRead, BulgesGiveArcsOfTheirSweep) {
  // A bulge is the tangent of a quarter of the sweep, negative for clockwise: 1 is a half circle,
  // 3000 nearly a whole one, 1e-9 almost a straight line.
  for (const double bulge : {1e-9, 0.2, 0.415, 1.0, 7.0, 3000.0, -0.3, -50.0}) {
    std::ostringstream text;
    text.precision(17);
    // The bulge follows the first point, as it belongs to the piece that starts there. The bar in
    // front of the 10 ends the bulge's line.
    text << ToLines("0 LWPOLYLINE|90 2|10 1|20 2") << "42\n" << bulge << ToLines("|10 4|20 6");
    const std::vector<kit::Curve> curves = Read(text.str());
    ASSERT_EQ(curves.size(), 1);
    EXPECT_EQ(kit::GetStart(curves[0]), Point(1, 2, 0));
    EXPECT_EQ(kit::GetEnd(curves[0]), Point(4, 6, 0));
    // A point of the arc sees the chord under the same angle from everywhere.
    for (const double part : {0.1, 0.35, 0.5, 0.62, 0.9}) {
      const Point p = GetPointAt(curves[0], part), a = Point(1, 2, 0) - p, b = Point(4, 6, 0) - p;
      const double seen = std::atan2(a.Cross(b).z, a.Dot(b));
      // For a bulge of 1 this is 2 * 45 - 180 = -90 degrees, the right angle over a diameter.
      const double expected = 2 * std::atan(bulge) - std::copysign(std::numbers::pi, bulge);
      EXPECT_NEAR(seen, expected, 1e-9 * (1 + std::abs(bulge))) << bulge << " " << part;
    }
  }
}

// A placement, written to the file and undone point by point.
struct Placement {
  // A normal of (0, 0, 0) stands for an insertion that has none: it isn't written, and there is no
  // tilt to undo.
  Point base, at, scale, normal;
  double degrees;

  // A placement takes off the base, scales, turns, moves and at last tilts to the normal. Undoing
  // it has to go through these steps in reverse order.
  Point Undo(Point p) const {
    if (normal != Point()) {
      const Point z = normal.Normalized();
      // The format derives the x axis from the normal alone, crossed with the world's y if the
      // normal is near the z axis, otherwise with the world's z. The switch keeps the cross
      // product away from zero.
      const bool isNearZ = std::abs(z.x) < 1.0 / 64 && std::abs(z.y) < 1.0 / 64;
      const Point x = (isNearZ ? Point(0, 1, 0) : Point(0, 0, 1)).Cross(z).Normalized();
      p = {p.Dot(x), p.Dot(z.Cross(x)), p.Dot(z)};
    }
    p -= at;
    const double angle = degrees / 180 * std::numbers::pi, c = std::cos(angle), s = std::sin(angle);
    // Turns by the negative angle: at 90 degrees c is 0 and s is 1, and (0, 1) goes back to (1,
    // 0).
    return Point((c * p.x + s * p.y) / scale.x, (c * p.y - s * p.x) / scale.y, p.z / scale.z) + base;
  }
};

std::string ToPairs(int code, const Point& p) {
  std::ostringstream text;
  text.precision(17);
  for (int i = 0; i < 3; ++i) text << code + 10 * i << "\n" << p[i] << "\n";
  return text.str();
}

std::string ToInsert(const Placement& p) {
  std::ostringstream text;
  text.precision(17);
  text << "41\n"
       << p.scale.x << "\n42\n"
       << p.scale.y << "\n43\n"
       << p.scale.z << "\n50\n"
       << p.degrees << "\n";
  return text.str() + ToPairs(10, p.at) + (p.normal == Point() ? "" : ToPairs(210, p.normal));
}

TEST(DxfRead, NestedBlocksLieWhereTheirPlacementsPutThem) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> number(-3, 3);
  const auto point = [&] { return Point(number(random), number(random), number(random)); };
  const std::string arcLines = ToLines("0 ARC|10 1|20 2|30 3|40 2|50 0|51 90");
  const kit::Curve arc = Read(arcLines).at(0);
  for (int drawing = 0; drawing < 200; ++drawing) {
    // Every third drawing leaves the normals out. Factors may be negative, which mirrors the
    // block.
    const auto place = [&] {
      return Placement{point(), point(), point(), drawing % 3 ? point() : Point(), 60 * number(random)};
    };
    const Placement inner = place(), outer = place();
    // The outer block comes ahead of the inner one that it inserts, so a name may be used before
    // its block is defined.
    const std::vector<kit::Curve> curves =
        Read(ToLines("0 BLOCK|2 outer") + ToPairs(10, outer.base) + ToLines("0 INSERT|2 inner") +
             ToInsert(inner) + ToLines("0 BLOCK|2 inner") + ToPairs(10, inner.base) + arcLines +
             ToLines("0 SECTION|2 ENTITIES|0 INSERT|2 outer") + ToInsert(outer));
    ASSERT_EQ(curves.size(), 1);
    for (int i = 0; i <= 10; ++i) {
      // The outer placement was applied last and comes off first. Unequal factors distort the
      // placed arc, but undone it must be at distance 2 from its centre again.
      const Point p = inner.Undo(outer.Undo(GetPointAt(curves[0], 0.1 * i)));
      EXPECT_LT(Distance(p, GetPointAt(arc, 0.1 * i)), 1e-6) << drawing;
      EXPECT_NEAR(Distance(p, Point(1, 2, 3)), 2, 1e-6) << drawing;
    }
  }
}

TEST(DxfRead, BlocksInThemselvesAndTooManyOfThemEndWell) {
  EXPECT_EQ(
      Read(ToLines("0 BLOCK|2 a|0 LINE|10 0|20 0|11 1|21 0|0 INSERT|2 a|0 SECTION|2 ENTITIES|0 INSERT|2 a"))
          .size(),
      1);
  std::string doubling;
  // Each block inserts the next one twice, which makes 2^60 ways down to the last. No block holds
  // a curve, so the insertions have to be limited too, not just the curves.
  for (int i = 0; i < 60; ++i) {
    const std::string inner = "|0 INSERT|2 b" + std::to_string(i + 1);
    doubling += "0 BLOCK|2 b" + std::to_string(i) + inner + inner + "|";
  }
  EXPECT_THROW(Read(ToLines(doubling + "0 EOF")), VException);
}

// With a million placements, one of what looks small takes for ever, or all memory.
TEST(DxfRead, LargeBlocksInGrids) {
  constexpr int kMany = 10'000;
  const std::string line = "|0 LINE|10 0|20 0|11 1|21 0";
  std::string itself,
      spline = "|0 SPLINE|71 1|72 " + std::to_string(kMany + 2) + "|73 " + std::to_string(kMany) + "|40 0";
  // The spline of degree 1 zigzags through 10,000 points and needs 10,002 knots: a 0 in front, 0
  // to 9,999 from this loop, and 9,999 again at the end.
  for (int i = 0; i < kMany; ++i) {
    itself += "|0 INSERT|2 a";
    spline += "|40 " + std::to_string(i) + "|10 " + std::to_string(i) + "|20 " + std::to_string(i % 2);
  }
  spline += "|40 " + std::to_string(kMany - 1);
  const auto read = [](const std::string& contents, const std::string& size) {
    return Read(ToLines("0 BLOCK|2 a" + contents + "|0 SECTION|2 ENTITIES|0 INSERT|2 a|44 2|45 2|70 " + size +
                        "|71 " + size));
  };
  // The line comes with 10,000 insertions of its own block, which add no curves but may cost time
  // in each placement; the spline is a single curve that costs memory.
  for (const std::string& contents : {line + itself, spline}) {
    EXPECT_EQ(read(contents, "5").size(), 25);
    // Runs in a process of its own, so that a reader without limits would not take the test
    // program down with it.
    EXPECT_EQ(CallInChildProcess([&] { read(contents, "1000"); }),
              "The inserted blocks of the drawing have too many curves");
  }
}

// However the section's name is written.
TEST(DxfRead, EntitiesOfTheDrawingBelongToNoBlock) {
  for (const std::string section : {"ENTITIES", "Entities", "entities"}) {
    const std::string text = "0 BLOCK|2 a|0 LINE|10 0|20 0|11 1|21 0|0 ENDBLK|0 SECTION|2 " + section +
                             "|0 INSERT|2 a|0 LINE|10 0|20 0|11 0|21 1";
    EXPECT_EQ(Read(ToLines(text)).size(), 2) << section;
  }
}

TEST(DxfRead, BlocksComeWhereTheyAreInserted) {
  // The same (5, 5) serves as a's base point and as a place to insert it, which leaves its line
  // where it was drawn. In b it belongs to the insertion, so b's base point is the origin.
  const std::string at5 = "|10 5|20 5", line = "|0 LINE|8 0|10 0|20 0|11 1|21 0", end = "|0 ENDBLK|",
                    a = "0 BLOCK|2 a" + at5 + line + end, b = "0 BLOCK|2 b|0 INSERT|2 a" + at5 + end,
                    drawing = "0 SECTION|2 ENTITIES", paper = "|0 LINE|8 0|67 1|10 9|20 0|11 9|21 9",
                    sheet = "0 BLOCK|2 *Paper_Space0|0 INSERT|2 a" + line + end;
  // An inserted line starts at place - factor * 5: 7 - 5 = 2, and 5 - 2 * 5 = -5 for the larger
  // one. A block that nothing inserts comes at its own place, but not sheets of paper, dimensions
  // or arrows. Entities with a 1 under code 67 are on paper and are left out as soon as there is
  // anything else, even a text, though not for a SEQEND. In the last case the block comes ahead of
  // the frame that is written before it.
  const struct {
    const char* name;
    std::string text;
    std::vector<double> starts;  // x of each curve's start
  } cases[] = {
      {"nowhere", a + drawing, {0}},
      {"at its own place", a + drawing + "|0 INSERT|2 a" + at5, {0}},
      {"elsewhere", a + drawing + "|0 INSERT|2 a|10 7|20 5", {2}},
      {"twice", a + drawing + "|0 INSERT|2 a" + at5 + "|0 INSERT|2 a|10 7|20 5", {0, 2}},
      {"larger", a + drawing + "|0 INSERT|2 a|41 2|42 2|43 2" + at5, {-5}},
      {"in a block that stands nowhere", a + b + drawing, {0}},
      {"before that block", b + a + drawing, {0}},
      {"in a block elsewhere", a + b + drawing + "|0 INSERT|2 b|10 3|20 0", {3}},
      {"in a sheet of paper", sheet + a + drawing, {}},
      {"on paper beside a text", a + drawing + "|0 TEXT|8 0|0 INSERT|8 0|67 1|2 a", {}},
      {"dimensions and arrows",
       "0 BLOCK|2 *D1" + line + end + "0 BLOCK|2 _Open30" + line + end + drawing,
       {}},
      {"a block without a name of its own",
       "0 BLOCK|2 *U1" + line + end + drawing + "|0 INSERT|2 *U1|10 3|20 0",
       {3}},
      {"a frame on paper", drawing + paper + line, {0}},
      {"all on paper", a + drawing + paper + "|0 INSERT|8 0|67 1|2 a|0 SEQEND|8 0|0 ENDSEC", {-5, 9}},
  };
  for (const auto& [name, text, expected] : cases) {
    std::vector<double> starts;
    for (const kit::Curve& curve : Read(ToLines(text))) starts.push_back(std::round(GetPointAt(curve, 0).x));
    EXPECT_EQ(starts, expected) << name;
  }
}

// The grid turns with the block, and keeps its steps when the block is scaled.
TEST(DxfRead, OneInsertGivesColumnsAndRowsOfHoles) {
  // The circle is centred on the block's base point, so its centre falls on the place of
  // insertion, (100, 50). Its radius of 0.5 is tripled, the steps of 10 and 20 aren't.
  const std::string hole =
                        "0 BLOCK|2 hole|10 1|20 0|0 CIRCLE|10 1|20 0|40 0.5|0 ENDBLK|0 SECTION|2 ENTITIES|",
                    grid = "0 INSERT|2 hole|10 100|20 50|41 3|42 3|43 3|50 90|";
  std::vector<Point> centres;
  for (const kit::Curve& curve : Read(ToLines(hole + grid + "70 3|71 2|44 10|45 20"))) {
    centres.push_back(0.5 * (GetPointAt(curve, 0) + GetPointAt(curve, 0.5)));
    EXPECT_NEAR(kit::GetLength(curve), 3 * std::numbers::pi, 1e-6);
  }
  // Turned by 90 degrees, the 3 columns go up in y by 10 and the 2 rows go towards smaller x by
  // 20. Columns run fastest.
  const Point expected[] = {{100, 50, 0}, {100, 60, 0}, {100, 70, 0}, {80, 50, 0}, {80, 60, 0}, {80, 70, 0}};
  ASSERT_EQ(centres.size(), std::size(expected));
  for (size_t i = 0; i < centres.size(); ++i) EXPECT_LT(Distance(centres[i], expected[i]), 1e-9) << i;

  // Counts below 1 are taken as 1.
  EXPECT_EQ(Read(ToLines(hole + grid + "70 0|71 -7|44 10|45 20")).size(), 1);
  // The 4 * 10^18 placements don't fit into 32 bits and must be refused, not laid out.
  EXPECT_THROW(Read(ToLines(hole + grid + "70 2000000000|71 2000000000|44 10|45 20")), VException);
}

using Corners = std::vector<std::pair<int, int>>;

// Lines from corner to corner.
std::string DrawLines(const Corners& corners) {
  std::ostringstream text;
  for (size_t i = 1; i < corners.size(); ++i) {
    text << "0\nLINE\n10\n" << corners[i - 1].first << "\n20\n" << corners[i - 1].second;
    text << "\n11\n" << corners[i].first << "\n21\n" << corners[i].second << "\n";
  }
  return text.str();
}

std::string DrawSquare(int x, int y) {
  return DrawLines({{x, y}, {x + 1, y}, {x + 1, y + 1}, {x, y + 1}, {x, y}});
}

TEST(DxfRead, LinesDrawnTwiceLeaveOutlinesClosed) {
  const std::string square = DrawSquare(0, 0), bottom = DrawLines({{0, 0}, {1, 0}}),
                    tail = DrawLines({{0, 0}, {-1, -1}});
  std::string grid, doubled;
  // The nine squares draw their 12 common sides twice, and each square needs its own copy to be
  // closed.
  for (int i = 0; i < 9; ++i) grid += DrawSquare(i % 3, i / 3);
  const Corners corners = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
  for (size_t i = 1; i < corners.size(); ++i)
    doubled += DrawLines({corners[i - 1], corners[i], corners[i - 1]});
  // Rounded numbers: the rounds end beside the lines.
  const std::string plate = DrawLines({{0, 3}, {0, 0}, {3, 0}}) +
                            ToLines("0 ARC|10 3|20 1|40 1.0001|50 270|51 0") + DrawLines({{4, 1}, {4, 2}}) +
                            ToLines("0 ARC|10 3|20 2|40 1.0001|50 0|51 90") + DrawLines({{3, 3}, {0, 3}});
  // A second copy goes where it serves no outline, and stays where two outlines share it. So the
  // line from (4, 1) to (4, 2) over the plate leaves 1 closed curve by itself, but 2 as a side of
  // the tab. The plate's arcs have radius 1.0001 and end 0.0001 beside its lines, as at (4.0001,
  // 1).
  const struct {
    const char* name;
    std::string text;
    int closed, open;
  } cases[] = {
      {"a line", bottom + square, 1, 0},
      {"the other way", DrawLines({{1, 0}, {0, 0}}) + square, 1, 0},
      {"three times", bottom + bottom + square, 1, 0},
      {"all lines in turn", doubled, 1, 0},
      {"the whole outline", square + square, 1, 0},
      {"with a line that goes on from a corner", bottom + square + tail, 1, 1},
      {"below a path that leads away", DrawLines({{1, 0}, {1, 1}, {2, 2}}) + square, 1, 1},
      {"all of that", bottom + doubled + tail + tail, 1, 1},
      {"over an outline in one piece",
       bottom + ToLines("0 LWPOLYLINE|90 4|70 1|10 0|20 0|10 1|20 0|10 1|20 1|10 0|20 1"), 1, 0},
      {"round ones", ToLines("0 CIRCLE|10 5|20 0|40 2|0 CIRCLE|10 5|20 0|40 2|0 CIRCLE|10 5|20 0|40 3"), 2,
       0},
      {"neighbours", square + DrawSquare(1, 0), 2, 0},
      {"neighbours that share two lines",
       square + DrawLines({{1, 0}, {1, 1}, {0, 1}, {0, 2}, {2, 2}, {2, 0}, {1, 0}}), 2, 0},
      {"a sheet full of parts", grid, 9, 0},
      {"a tab from round to round", plate + DrawLines({{4, 1}, {5, 1}, {5, 2}, {4, 2}, {4, 1}}), 2, 0},
      {"a line from round to round", plate + DrawLines({{4, 1}, {4, 2}}), 1, 0},
  };
  for (const auto& [name, text, closed, open] : cases) {
    krCurvArrayInt curves;
    krDXFTranslatorInt::DXFRead(std::wistringstream(misc::krstring(text + "0\nEOF\n").Wide()), curves);
    // Joins what meets exactly before the wide tolerance bridges gaps like the 0.0001 of the
    // plate.
    curves.ConcatenateCurves(1e-10);
    curves.ConcatenateCurves(0.01);
    int found[2] = {};
    for (size_t i = 0; i < curves.Size(); ++i) ++found[curves.GetAt(i).IsClosed()];
    EXPECT_EQ(found[true], closed) << name;
    EXPECT_EQ(found[false], open) << name;
  }
}

TEST(DxfRead, WarnsOfDrawingsThatWereCutOff) {
  const std::string line = "0\nLINE\n10\n0\n20\n0\n11\n1\n21\n0\n";
  // The end record needs no line break and may be followed by a control character, but half of it
  // isn't enough. The same line twice comes out as one curve, so each text gives 1.
  const std::pair<std::string, int> cases[] = {{line + "0\nEOF", 0}, {line + "0\nEOF\x1A", 0},
                                               {line + line, 1},     {line + "0\nLI", 1},
                                               {line + "0\n", 1},    {line + "0\nEO", 1}};
  for (const auto& [text, expected] : cases) {
    int warnings = 0;
    // The handler refers to the counter of this round and has to be taken off before that goes out
    // of scope.
    os::SetMessageBoxHandler([&](const std::wstring&, const std::wstring&, uint32_t) { return ++warnings; });
    krCurvArrayInt curves;
    krDXFTranslatorInt::DXFRead(std::wistringstream(misc::krstring(text).Wide()), curves);
    os::SetMessageBoxHandler({});
    EXPECT_EQ(curves.Size(), 1) << text;
    EXPECT_EQ(warnings, expected) << text;
  }
}

// Cut off where they can't be read any more, these are other numbers.
TEST(DxfRead, RefusesNumbersThatItWouldMisread) {
  const std::string line = "0 LINE|10 0|20 0|11 1|21 ", polyline = "0 LWPOLYLINE|10 0|20 0|10 1|20 0|90 ",
                    spline = "0 SPLINE|71 1|72 4|73 2|10 0|20 0|10 1|20 1|40 0|40 0|40 1|40 ";
  // Bad numbers are refused wherever a number is due: in points, counts, knots, bulges, insertions
  // and even the code of a pair.
  const std::string cases[] = {line + "10,5",
                               line + "-,5",
                               line + "1,5e1",
                               line + "1.5D+01",
                               line + "1.234.5",
                               line + "2mm",
                               polyline + "2,0",
                               spline + "1,5",
                               "0 LWPOLYLINE|90 2|10 0|20 0|42 0,5|10 1|20 0",
                               "0 INSERT|2 a|10 1,5|20 0",
                               "10.5 LINE"};
  // The circle in front is fine: one bad number raises an exception instead of costing only its
  // entity.
  for (const std::string& pairs : cases)
    EXPECT_THROW(Read(ToLines("0 CIRCLE|10 0|20 0|40 1|" + pairs)), VException) << pairs;
  const misc::krstring message = misc::GetException([&] { Read(ToLines(line + "10,5")); }).GetMessage();
  EXPECT_EQ(message, L"The drawing has a decimal comma: 10,5");
  // Missing numbers are known, and text may have commas.
  EXPECT_TRUE(Read(ToLines(line + "1.#QNAN")).empty());
  EXPECT_EQ(Read(ToLines("0 LINE|8 1,5|10 +1.5e0|20 .5|11 1|21 2.")).size(), 1);
  EXPECT_EQ(Read(ToLines(polyline + "2.0")).size(), 1);
}

TEST(DxfRead, PassesOverWhatProgramsFillLinesWith) {
  const ScratchFolder folder;
  // The nulls are given by count, since a literal would end at the first one.
  for (const std::string& filling : {std::string(3, '\0'), std::string(" \f"), std::string("\v")}) {
    folder.Store("filled.dxf", "999\nOnly binary drawings begin with nulls\n0\nLINE\n10\n0\n20\n0\n11\n3" +
                                   filling + "\n21\n4" + filling + "\r\n0" + filling + "\nEOF\n");
    krCurvArrayInt curves;
    krDXFTranslatorInt::DXFRead(folder.Path("filled.dxf"), curves);
    ASSERT_EQ(curves.Size(), 1);
    EXPECT_EQ(kit::GetLength(*curves.GetAt(0).GetCurve()), 5);
  }
}

TEST(DxfRead, RefusesWhatIsNoDrawing) {
  EXPECT_TRUE(Read("").empty());
  // What comes after the end record, here an empty line and the second end record that Read adds,
  // does no harm.
  EXPECT_TRUE(Read("0\r\nEOF\r\n\r\n").empty());
  EXPECT_THROW(Read("0\nLINE\nten\n1\n"), VException);
  const ScratchFolder folder;
  krCurvArrayInt curves;
  // The length is given because the text holds nulls.
  folder.Store("binary.dxf", std::string("DXF\r\n\x1a\0\0LINE", 12));
  EXPECT_THROW(krDXFTranslatorInt::DXFRead(folder.Path("binary.dxf"), curves), std::exception);
  EXPECT_EQ(misc::GetException([&] { krDXFTranslatorInt::DXFRead(L"missing.dxf", curves); }).GetMessage(),
            L"DxfIO::DxfIO exception.File can not be opened");
  folder.Store("line.dxf", ToLines("0 LINE|10 0|20 0|11 1|21 0|0 EOF"));
  // The array went through two failed reads before, so a size of 1 also shows that they added
  // nothing.
  krDXFTranslatorInt::DXFRead(folder.Path("line.dxf"), curves);
  EXPECT_EQ(curves.Size(), 1);
}

}  // namespace
