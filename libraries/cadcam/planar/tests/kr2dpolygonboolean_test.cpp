/*
 * Checks union, intersection, difference and symmetric difference of regions bounded by lines and
 * arcs. Each test builds two lists of contours, runs an operation and compares the area, often
 * also the number of contours, with values known from the drawing, from a grid of cells or from
 * sums that must add up. Regions are read by the even-odd rule, so an outline inside another one
 * is a hole whatever its direction. Much of the input coincides or touches, exactly or but for
 * rounding, since that is where an operation can lose or double a piece. Further tests feed
 * results into the next operation, demand that arcs survive, and limit the time.
 */
#include "cadcam/planar/kr2dpolygonboolean.h"

#include <gtest/gtest.h>

#include <chrono>
#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "mathdef/krangles.h"
#include "misc/tests/getexception.h"

namespace cadcam {
namespace {

using kr2dPolygonBoolean::Operation;
using Point = krTPoint2d<double>;
using Contour = kr2dContour<double>;
using Contours = std::vector<Contour>;

// Counter-clockwise.
Contour MakeSquare(double x, double y, double halfSide) {
  const double l = x - halfSide, r = x + halfSide, b = y - halfSide, t = y + halfSide;
  return Contour({{l, b}, {r, b}, {r, t}, {l, t}, {l, b}});
}
// One arc of 360 degrees, so a result that keeps it whole has a single element.
Contour MakeCircle(double x, double y, double radius) {
  Contour circle;
  circle.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(Point(x, y), radius, 0.0, 360.0));
  return circle;
}

// Results run clockwise around filled areas and counter-clockwise around holes, so the sign is
// turned to make filled areas count positive. For the counter-clockwise input that the tests draw,
// the same function gives a negative number.
double GetArea(const Contours& contours) {
  double area = 0;
  for (const Contour& contour : contours) area -= GetContourSignedArea(contour.GetElements());
  return area;
}

TEST(PolygonBoolean, CombinesRegions) {
  const Contours square{MakeSquare(0, 0, 2)}, shifted{MakeSquare(2, 0, 2)}, inner{MakeSquare(0, 0, 1)};
  const Contours apart{MakeSquare(9, 0, 1)}, frame{square[0], inner[0]};
  // All three outlines run the same way; nesting alone makes the second a hole and the third an
  // island. Their area is 16 - 4 + 1 = 13.
  const Contours island{square[0], inner[0], MakeSquare(0, 0, 0.5)};
  // Two combs that share much of their boundaries.
  const Contours comb{
      Contour({{1, 0}, {5, 0}, {5, 5}, {4, 5}, {4, 2}, {3, 2}, {3, 1}, {2, 1}, {2, 4}, {1, 4}, {1, 0}})};
  const Contours otherComb{
      Contour({{0, 1}, {0, 5}, {5, 5}, {5, 4}, {2, 4}, {2, 3}, {3, 3}, {3, 2}, {1, 2}, {1, 1}, {0, 1}})};
  // Their outlines touch themselves at a corner of a hole.
  const Contours pinched{
      MakeSquare(0.5, 0.5, 0.5),
      Contour({{1, 1}, {4, 1}, {4, 4}, {2, 4}, {2, 3}, {3, 3}, {3, 2}, {2, 2}, {2, 3}, {1, 3}, {1, 1}})};
  // The big square less this region leaves the notch and the hole, two cells that meet only at (2,
  // 2). They must come out as two contours with an area of 2.
  const Contours otherPinched{
      MakeSquare(0.5, 1.5, 0.5),
      Contour({{1, 2}, {2, 2}, {2, 3}, {3, 3}, {3, 2}, {2, 2}, {2, 1}, {4, 1}, {4, 4}, {1, 4}, {1, 2}})};
  // What both chains have in common is a square of 9 cells less one at its corner and one inside,
  // hence 7. Outline and hole meet at (5, 4), which the drawn outline passes twice, and must still
  // come out as two contours.
  const Contours chain{
      MakeSquare(2.5, 4.5, 0.5), MakeSquare(7.5, 7.5, 0.5),
      Contour({{4, 2}, {7, 2}, {7, 5}, {5, 5}, {5, 4}, {6, 4}, {6, 3}, {5, 3}, {5, 4}, {4, 4}, {4, 2}})};
  const Contours otherChain{MakeSquare(1.5, 6.5, 0.5), MakeSquare(7.5, 6.5, 0.5),
                            Contour({{2, 2},
                                     {4, 2},
                                     {4, 1},
                                     {5, 1},
                                     {5, 2},
                                     {7, 2},
                                     {7, 6},
                                     {6, 6},
                                     {6, 5},
                                     {5, 5},
                                     {5, 4},
                                     {6, 4},
                                     {6, 3},
                                     {5, 3},
                                     {5, 4},
                                     {4, 4},
                                     {4, 3},
                                     {2, 3},
                                     {2, 2}})};
  const struct {
    const char* name;
    Contours a, b;
    Operation operation;
    // Holes count as contours too: a hole cut into a square gives 2.
    size_t count;
    double area;  // that of holes counts negative
  } cases[] = {
      {"overlap", square, shifted, Operation::Union, 1, 24},
      {"common part", square, shifted, Operation::Intersection, 1, 8},
      {"rest", square, shifted, Operation::Difference, 1, 8},
      {"both rests", square, shifted, Operation::SymmetricDifference, 2, 16},
      {"apart", square, apart, Operation::Union, 2, 20},
      {"hole cut in", square, inner, Operation::Difference, 2, 12},
      {"hole filled", frame, inner, Operation::Union, 1, 16},
      {"hole met", frame, inner, Operation::Intersection, 0, 0},
      {"island in a hole", island, apart, Operation::Union, 4, 17},
      {"equal", square, square, Operation::SymmetricDifference, 0, 0},
      {"rests that touch", comb, otherComb, Operation::SymmetricDifference, 3, 17},
      {"notch filled", {MakeSquare(1.5, 3.5, 0.5)}, pinched, Operation::Union, 3, 9},
      {"notch and hole left", {MakeSquare(2.5, 2.5, 1.5)}, otherPinched, Operation::Difference, 2, 2},
      {"ring in common", chain, otherChain, Operation::Intersection, 2, 7},
      {"nothing added", square, {}, Operation::Union, 1, 16},
      {"nothing taken", square, {}, Operation::Difference, 1, 16},
      {"nothing in common", square, {}, Operation::Intersection, 0, 0},
  };
  for (const auto& test : cases) {
    const Contours result = kr2dPolygonBoolean::Run(test.a, test.b, test.operation, 0.01);
    EXPECT_EQ(result.size(), test.count) << test.name;
    EXPECT_NEAR(GetArea(result), test.area, 1e-12) << test.name;
  }
}

// Circles that are equal but for rounding, and such that share a part of their outline.
TEST(PolygonBoolean, TellsEqualCirclesFromDiscs) {
  std::mt19937 random(7);
  // The shift is far below any size that matters, yet enough to part the outlines everywhere. The
  // result must be either nothing or the whole disc, not a thin ring or a disc in place of
  // nothing.
  std::uniform_real_distribution<double> coordinate(-100, 100), shift(-1e-12, 1e-12);
  for (int round = 0; round < 300; ++round) {
    const double x = coordinate(random), y = coordinate(random), radius = 1 + std::abs(coordinate(random));
    const Contours circle{MakeCircle(x, y, radius)};
    const Contours same{MakeCircle(x + shift(random), y + shift(random), radius)};
    // The square reaches from the centre 4 radii to the right and 2 up and down, so the left half
    // of the disc remains. Its arc then lies on the outline of the full circle.
    const Contours half{kr2dPolygonBoolean::Run(same, {MakeSquare(x + 2 * radius, y, 2 * radius)},
                                                Operation::Difference, 0.01)};
    const double disc = mathdef::kPi * radius * radius;
    const struct {
      const Contours& other;
      Operation operation;
      double area;
    } cases[] = {{same, Operation::Difference, 0},      {same, Operation::Union, disc},
                 {same, Operation::Intersection, disc}, {half, Operation::Difference, disc / 2},
                 {half, Operation::Union, disc},        {half, Operation::Intersection, disc / 2}};
    for (const auto& [other, operation, area] : cases) {
      const Contours result = kr2dPolygonBoolean::Run(circle, other, operation, 0.01);
      // The limit grows with the radius, as an error along the outline does. A disc wrongly kept
      // or lost is off by more than 3 times the squared radius and can't pass, since no radius is
      // below 1.
      EXPECT_NEAR(GetArea(result), area, 0.1 * radius) << round << ' ' << static_cast<int>(operation);
      for (const Contour& contour : result) {
        EXPECT_EQ(contour.GetStartPoint(), contour.GetEndPoint()) << round;
      }
      // The next operation takes it.
      EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(result, {}, Operation::Union, 0.01)), area, 0.1 * radius);
    }
  }
}

// At most angles rounding parts the edges that they share, and hides some of the places where they touch.
TEST(PolygonBoolean, KeepsAreasWhereTurnedEdgesCoincide) {
  const struct {
    const char* name;
    std::vector<Point> a, b;
    double areaOfA, areaOfB, common;
    // Where the shapes overlap, this is the outline of the union: 14 for the sides in line. Where
    // they only touch, it is the sum of both outlines, which allows them to stay apart: the
    // neighbours have 10 and 8, so 18.
    double lengthOfUnion;  // at most
  } cases[] = {
      {"neighbours", {{2, 0}, {3, 0}, {3, 4}, {2, 4}}, {{3, 1}, {5, 1}, {5, 3}, {3, 3}}, 4, 4, 0, 18},
      {"sides in line", {{6, 7}, {7, 7}, {7, 10}, {6, 10}}, {{4, 6}, {7, 6}, {7, 9}, {4, 9}}, 3, 9, 2, 14},
      {"side and notch in line",
       {{6, 4}, {6, 2}, {5, 2}, {5, 4}, {4, 4}, {4, 7}, {6, 7}},
       {{3, 3}, {5, 3}, {5, 6}, {3, 6}},
       8,
       6,
       2,
       16},
      {"corner at a corner",
       {{7, 5}, {7, 8}, {8, 8}, {8, 5}},
       {{6, 5}, {7, 5}, {7, 4}, {4, 4}, {4, 7}, {6, 7}},
       3,
       7,
       0,
       20},
  };
  for (const auto& [name, cornersOfA, cornersOfB, areaOfA, areaOfB, common, lengthOfUnion] : cases) {
    // Steps of 0.01 radians up to 9.99, more than a full turn, and hardly any of them puts the
    // edges on exact coordinates.
    for (int i = 0; i < 1000; ++i) {
      const double angle = i * 0.01, c = std::cos(angle), s = std::sin(angle);
      const auto turn = [&](const std::vector<Point>& corners) {
        kr2dPolyLine<double> polyline;
        for (const Point& p : corners) polyline.AddPoint(p.x * c - p.y * s, p.x * s + p.y * c);
        polyline.Close();
        return Contours{Contour(polyline)};
      };
      const Contours a = turn(cornersOfA), b = turn(cornersOfB);
      const auto getArea = [&](Operation operation) {
        return GetArea(kr2dPolygonBoolean::Run(a, b, operation, 0.01));
      };
      EXPECT_NEAR(getArea(Operation::Intersection), common, 1e-5) << name << ' ' << angle;
      EXPECT_NEAR(getArea(Operation::Union), areaOfA + areaOfB - common, 1e-5) << name << ' ' << angle;
      EXPECT_NEAR(getArea(Operation::Difference), areaOfA - common, 1e-5) << name << ' ' << angle;
      // Nothing sticks out of the outline.
      double length = 0;
      for (const Contour& contour : kr2dPolygonBoolean::Run(a, b, Operation::Union, 0.01)) {
        length += contour.GetLength();
      }
      // A spike that runs out and back has almost no area, so the checks above would miss it. It
      // does add to the length.
      EXPECT_LE(length, lengthOfUnion + 1e-5) << name << ' ' << angle;
    }
  }
}

// A pocket of 12 by 8 with a rib at its wall, a triangle that touches the other wall in a corner, and two
// blocks that touch the rib and each other. Drawings have them at any angle, with few digits or many.
class BossesThatTouch : public testing::Test {
 protected:
  // Calls visit(pocket, bosses) for the outlines as drawn.
  template <class Visit>
  static void ForEachDrawing(const Visit& visit) {
    const std::vector<Point> pocket{{0, 0}, {12, 0}, {12, 8}, {0, 8}};
    const std::vector<std::vector<Point>> bosses{{{3, 0}, {5, 0}, {5, 4}, {3, 4}},
                                                 {{12, 5}, {10, 7}, {10, 3}},
                                                 {{5, 4}, {7, 4}, {7, 6}, {5, 6}},
                                                 {{7, 3}, {9, 3}, {9, 5}, {7, 5}}};
    for (int angle = 0; angle < 360; ++angle) {
      // The step of 0 stands for coordinates that aren't rounded.
      for (const double step : {1e-6, 1e-9, 0.0}) {
        const auto draw = [&](const std::vector<Point>& corners) {
          const double c = std::cos(angle * mathdef::kDegToRad), s = std::sin(angle * mathdef::kDegToRad);
          const auto round = [&](double x) { return step == 0 ? x : std::round(x / step) * step; };
          kr2dPolyLine<double> outline;
          for (const Point& p : corners) {
            // Drawn 7 times as large and moved to (50, 20), so every area is 49 times that of the
            // corners listed above.
            outline.AddPoint(round(50 + 7 * (p.x * c - p.y * s)), round(20 + 7 * (p.x * s + p.y * c)));
          }
          outline.Close();
          return outline;
        };
        std::vector<kr2dPolyLine<double>> drawn;
        for (const auto& corners : bosses) drawn.push_back(draw(corners));
        // Has to stand before the call and in the same block: its text is added to failures only
        // while it is in scope.
        SCOPED_TRACE(testing::Message() << angle << " degrees, rounded to " << step);
        visit(draw(pocket), drawn);
      }
    }
  }
  // The pocket has 96, the rib 8, the triangle 4 and each block 4. That leaves 76, times 49 for
  // the scale: 3724.
  static constexpr double kArea = 49 * (96 - 8 - 4 - 4 - 4);
};

TEST_F(BossesThatTouch, StayWhenTheyAreSubtracted) {
  ForEachDrawing([](const auto& pocket, const auto& bosses) {
    Contours left{Contour(pocket)};
    for (const auto& boss : bosses) {
      left = kr2dPolygonBoolean::Run(left, {Contour(boss)}, Operation::Difference, 0.01);
    }
    EXPECT_NEAR(GetArea(left), kArea, 1e-3);
    // Taking all bosses away at once must leave the same as taking one after the other.
    left = kr2dPolygonBoolean::Run({Contour(pocket)}, {bosses.begin(), bosses.end()}, Operation::Difference,
                                   0.01);
    EXPECT_NEAR(GetArea(left), kArea, 1e-3);
    // One half is cut first, the other one later.
    const Contours half{MakeSquare(50, 20, 30)};
    const Contours first = kr2dPolygonBoolean::Run(left, half, Operation::Intersection, 0.01);
    const Contours second = kr2dPolygonBoolean::Run(left, half, Operation::Difference, 0.01);
    const Contours both = kr2dPolygonBoolean::Run(first, second, Operation::Union, 0.01);
    EXPECT_NEAR(GetArea(both), kArea, 1e-3);
    const Contours filled =
        kr2dPolygonBoolean::Run(both, {bosses.begin(), bosses.end()}, Operation::Union, 0.01);
    // With the bosses put back, the pocket must be one outline again. A slit left along a former
    // edge could show as a second contour.
    EXPECT_EQ(filled.size(), 1);
    EXPECT_NEAR(GetArea(filled), 49 * 96, 1e-3);
  });
}

TEST_F(BossesThatTouch, StayAsOutlinesOfThePocketItself) {
  ForEachDrawing([](const auto& pocket, const auto& bosses) {
    std::vector<kr2dPolyLine<double>> outlines = bosses;
    // The pocket goes first because the numbers given with the outlines below are matched by
    // position: 0 for the pocket, 1 for each boss.
    outlines.insert(outlines.begin(), pocket);
    const Contours region(outlines.begin(), outlines.end());
    EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(region, {}, Operation::Union, 0.01)), kArea, 1e-3);
    const kr2dPolygonBoolean::Sets set{{outlines, {0, 1, 1, 1, 1}}};
    double area = 0;
    for (const auto& part : kr2dPolygonBoolean::RunOnPolyLineSets(set, {}, Operation::Union)) {
      // The sign is turned as in GetArea, since the parts run the same way.
      for (const auto& outline : part.GetContours()) area -= outline.SignedArea();
    }
    EXPECT_NEAR(area, kArea, 1e-3);
  });
}

// On a small grid that is turned, sides overlap and corners lie on sides all the time. The grid's cells tell
// the area.
TEST(PolygonBoolean, CombinesWhateverCoincides) {
  constexpr int kSize = 7;
  for (unsigned seed = 0; seed < 1000; ++seed) {
    std::mt19937 random(seed);
    // Turns by 0, 0.7, 1.4 and 2.1 radians in rotation, so every fourth seed keeps whole
    // coordinates while the others bring rounding in.
    const double angle = seed % 4 * 0.7, c = std::cos(angle), s = std::sin(angle);
    bool isFilled[2][kSize][kSize] = {};
    Contours operands[2];
    for (int k = 0; k < 8; ++k) {
      // The remainder keeps each box inside the grid and at least one cell wide. With x = 6 it can
      // only be 0, which gives right = 7.
      const int x = random() % kSize, y = random() % kSize, right = x + 1 + random() % (kSize - x),
                top = y + 1 + random() % (kSize - y);
      for (int i = x; i < right; ++i) {
        // A cell is turned over by each box that covers it, so two boxes of the same operand
        // cancel out where they overlap. That is the even-odd rule by which the operation reads
        // its contours.
        for (int j = y; j < top; ++j) isFilled[k % 2][i][j] ^= true;
      }
      kr2dPolyLine<double> box;
      for (const auto& [i, j] : {std::pair(x, y), {right, y}, {right, top}, {x, top}}) {
        box.AddPoint(i * c - j * s, i * s + j * c);
      }
      box.Close();
      // Eight boxes are dealt out in turn, four to each operand.
      operands[k % 2].emplace_back(box);
    }
    int areas[4] = {};
    for (int k = 0; k < kSize * kSize; ++k) {
      const bool isInA = isFilled[0][k / kSize][k % kSize], isInB = isFilled[1][k / kSize][k % kSize];
      // The order must be that of the values of Operation, since the loop below casts the index:
      // intersection, difference, symmetric difference, union.
      const bool isInResult[] = {isInA && isInB, isInA && !isInB, isInA != isInB, isInA || isInB};
      for (int i = 0; i < 4; ++i) areas[i] += isInResult[i];
    }
    for (int i = 0; i < 4; ++i) {
      const Contours result =
          kr2dPolygonBoolean::Run(operands[0], operands[1], static_cast<Operation>(i), 0.01);
      ASSERT_NEAR(GetArea(result), areas[i], 1e-5) << "seed " << seed << ", operation " << i;
    }
  }
}

// One rectangle, drawn again and again with the last decimals off and some points on its sides. Whatever a
// region has an even number of times is left out of it.
TEST(PolygonBoolean, CombinesOutlinesThatWereDrawnAgain) {
  using Outlines = std::vector<std::vector<Point>>;
  const struct {
    Outlines a, b;
    // The area of one rectangle; the lists decide how often it counts. In the first case a holds
    // it twice and is empty, b holds it once. So union and symmetric difference give 2500000, the
    // other two nothing. In the last case both hold it twice, and nothing may come out at all.
    double area;
  } cases[] = {
      {{{{-2500.001, -5250}, {-2500.001, -4750}, {2499.999, -4750}, {2499.999, -5250}, {-0.001, -5250}},
        {{-2499.998, -4750.002}, {2500, -4750.003}, {2500.001, -5249.999}, {-2500.001, -5250.001}}},
       {{{-2500, -5250}, {2500, -5250}, {2500, -4750}, {-2500, -4750}}},
       5000.0 * 500},
      {{{{-95153.7, 120696.6}, {-95153.5, 59211.6}, {68805.8, 59211.7}, {68805.6, 120696.3}},
        {{27815.9, 120696.6},
         {-95153.5, 120696.4},
         {-95153.3, 59211.8},
         {68805.6, 59211.7},
         {68805.7, 120696.4}},
        {{-95153.5, 120696.3},
         {-95153.5, 59211.6},
         {68805.7, 59211.8},
         {68805.7, 89954.1},
         {68805.6, 120696.4}}},
       {{{-95153.5, 120696.4},
         {-13174.1, 120696.4},
         {68805.7, 120696.6},
         {68805.7, 59211.7},
         {-95153.4, 59211.7}}},
       163959.2 * 61484.7},
      {{{{312.4818, 164.3837},
         {312.4818, 102.0213},
         {187.7569, 102.0212},
         {187.7568, 164.3836},
         {250.1193, 164.3837}},
        {{312.4818, 102.0213},
         {312.4818, 164.3837},
         {187.7568, 164.3837},
         {187.7568, 133.2026},
         {187.7568, 102.0211}}},
       {{{312.4818, 164.3837},
         {312.4818, 102.0212},
         {187.7568, 102.0212},
         {187.7569, 164.3837},
         {218.9381, 164.3837}},
        {{187.7568, 164.3837},
         {187.7568, 102.0212},
         {250.1192, 102.0212},
         {312.4818, 102.0212},
         {312.4818, 164.3837}}},
       124.725 * 62.3625},
  };
  for (const auto& [a, b, area] : cases) {
    const auto toContours = [](const Outlines& outlines) {
      Contours contours;
      for (const std::vector<Point>& corners : outlines) {
        kr2dPolyLine<double> outline(corners);
        outline.Close();
        contours.emplace_back(outline);
      }
      return contours;
    };
    // An odd number of copies fills the rectangle, an even number cancels it.
    const bool isInA = a.size() % 2 == 1, isInB = b.size() % 2 == 1;
    const bool isInResult[] = {isInA && isInB, isInA && !isInB, isInA != isInB, isInA || isInB};
    for (int i = 0; i < 4; ++i) {
      const Contours result =
          kr2dPolygonBoolean::Run(toContours(a), toContours(b), static_cast<Operation>(i), 0.01);
      // The copies differ in their last decimals, so thin strips between them may remain or be
      // missing. The limit leaves room for those, 250 in the first case, but not for a rectangle
      // lost or gained.
      EXPECT_NEAR(GetArea(result), isInResult[i] ? area : 0, 1e-4 * area) << area << ", operation " << i;
    }
  }
}

TEST(PolygonBoolean, CombinesFieldsOfContours) {
  constexpr int kSize = 12;
  Contours a, b;
  for (int i = 0; i < kSize * kSize; ++i) {
    a.push_back(MakeSquare(i % kSize, i / kSize, 0.4));
    b.push_back(MakeSquare(i % kSize + 0.5, i / kSize + 0.5, 0.4));
  }
  // Each square meets up to four of the others.
  const double areaOfEach = kSize * kSize * 0.64, common = (2 * kSize - 1) * (2 * kSize - 1) * 0.09;
  const struct {
    Operation operation;
    double area;
  } cases[] = {{Operation::Intersection, common},
               {Operation::Difference, areaOfEach - common},
               {Operation::SymmetricDifference, 2 * (areaOfEach - common)},
               {Operation::Union, 2 * areaOfEach - common}};
  for (const auto& [operation, area] : cases) {
    EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(a, b, operation, 0.01)), area, 1e-10)
        << static_cast<int>(operation);
  }
  // The second ones as holes of a plate.
  Contours plate = b;
  // The plate reaches from -6 to 18 in both directions and so contains every square of both
  // fields. The squares of b become holes in it, which swaps the results: the intersection with a
  // is now what the difference was, and the other way round.
  plate.push_back(MakeSquare(kSize / 2, kSize / 2, kSize));
  EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(a, plate, Operation::Intersection, 0.01)), areaOfEach - common,
              1e-10);
  EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(a, plate, Operation::Difference, 0.01)), common, 1e-10);
}

// A moment, not a minute: each spot meets one hole.
TEST(PolygonBoolean, CombinesSheetsOfManyHolesAtOnce) {
  constexpr int kCount = 50;
  Contours sheet{MakeSquare(kCount / 2, kCount / 2, kCount)}, spots;
  for (int i = 0; i < kCount * kCount; ++i) {
    sheet.push_back(MakeCircle(i % kCount, i / kCount, 0.3));
    // Each spot is centred on the rightmost point of its hole's edge, so it lies about half in the
    // hole and half on the sheet.
    spots.push_back(MakeSquare(i % kCount + 0.3, i / kCount, 0.1));
  }
  const auto start = std::chrono::steady_clock::now();
  const double common = GetArea(kr2dPolygonBoolean::Run(sheet, spots, Operation::Intersection, 1e-4));
  const double rest = GetArea(kr2dPolygonBoolean::Run(spots, sheet, Operation::Difference, 1e-4));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
  // The two operations divide the spots between them without gap or overlap, so their areas add up
  // to 2500 * 0.04 = 100.
  EXPECT_NEAR(common + rest, kCount * kCount * 0.04, 1e-3);
  // Half a spot, and what the arc bulges.
  const double bulge = 0.09 * std::asin(1.0 / 3) + 0.1 * std::sqrt(0.08) - 0.2 * 0.3;
  EXPECT_NEAR(rest, kCount * kCount * (0.02 + bulge), 0.1);
}

TEST(PolygonBoolean, KeepsArcs) {
  const Contours united =
      kr2dPolygonBoolean::Run({MakeCircle(0, 0, 2)}, {MakeSquare(3, 0, 1.5)}, Operation::Union, 1e-4);
  ASSERT_EQ(united.size(), 1u);
  // An arc broken up into short lines would take far more than 12 elements.
  EXPECT_LT(united[0].GetElements().size(), 12u);
  EXPECT_TRUE(united[0].IsClosed());
  const Contours ring =
      kr2dPolygonBoolean::Run({MakeCircle(0, 0, 2)}, {MakeCircle(0, 0, 1)}, Operation::Difference, 1e-4);
  ASSERT_EQ(ring.size(), 2u);
  // Each circle must come back as one single arc, although neither outline meets the other.
  EXPECT_EQ(ring[0].GetElements().size() + ring[1].GetElements().size(), 2u);
  EXPECT_NEAR(GetArea(ring), 3 * mathdef::kPi, 1e-9);
  // Too thin a ring to be more than rounding.
  EXPECT_TRUE(kr2dPolygonBoolean::Run({MakeCircle(0, 0, 2)}, {MakeCircle(0, 0, 1.999998)},
                                      Operation::Difference, 1e-4)
                  .empty());
}

// A tool's way along a path: half circles lie on top of each other at its corners.
TEST(PolygonBoolean, KeepsArcsOfSlotsAlongAPath) {
  const auto makeSlot = [](const Point& from, const Point& to, double radius) {
    // The offset to the left of the way, as long as the radius. The outline goes out on the right,
    // around the end, back on the left and around the start, which is counter-clockwise.
    const Point way = to - from, left = Point(-way.y, way.x) * (radius / way.Length());
    Contour slot;
    slot.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(from - left, to - left));
    slot.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(to, to - left, to + left, false));
    slot.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(to + left, from + left));
    slot.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(from, from + left, from - left, false));
    return slot;
  };
  for (const int count : {2, 40}) {
    Contours path;
    Point at;
    for (int i = 0; i < count; ++i) {
      // The way turns by 0.15 at each corner. Forty slots turn by 5.85 in all, short of a full
      // turn, so the path curls but never meets itself.
      const Point next = at + Point(std::cos(0.15 * i), std::sin(0.15 * i)) * 12;
      path = kr2dPolygonBoolean::Run(path, {makeSlot(at, next, 2)}, Operation::Union, 0.001);
      at = next;
    }
    ASSERT_EQ(path.size(), 1u);
    // An arc at each end and outside of each corner, and two lines a slot. One may be cut by the start.
    EXPECT_LE(path[0].GetElements().size(), 3 * count + 2);
    // Each corner's overlap: two strips, less what the outer arc adds.
    const double corner = 4 * std::tan(0.075) - 2 * 0.15;
    EXPECT_NEAR(GetArea(path), count * 48 + 4 * mathdef::kPi - (count - 1) * corner, 0.001 * count);
  }
}

// |a| + |b| = |a and b| + |a or b|, and the differences are what is left of each.
TEST(PolygonBoolean, AreasOfRandomStarsAddUp) {
  std::mt19937 random(17);
  std::uniform_real_distribution<double> radius(1, 5), shift(-3, 3);
  for (int round = 0; round < 300; ++round) {
    const auto makeStar = [&] {
      kr2dPolyLine<double> star;
      const Point center(shift(random), shift(random));
      // Twelve steps of about 30 degrees around the centre. The angle only grows, so the outline
      // never crosses itself whatever the radii are, and its signed area is its true area.
      for (int i = 0; i < 12; ++i) {
        star.AddPoint(center + Point(std::cos(i * 0.5236), std::sin(i * 0.5236)) * radius(random));
      }
      star.Close();
      return Contour(star);
    };
    const Contours a{makeStar()}, b{makeStar()};
    // The stars are drawn counter-clockwise, against the direction of results, so the sign has to
    // be turned back.
    const double areaA = -GetArea(a), areaB = -GetArea(b);
    const double common = GetArea(kr2dPolygonBoolean::Run(a, b, Operation::Intersection, 0.01));
    EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(a, b, Operation::Union, 0.01)), areaA + areaB - common, 1e-9)
        << round;
    EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(a, b, Operation::Difference, 0.01)), areaA - common, 1e-9)
        << round;
    EXPECT_NEAR(GetArea(kr2dPolygonBoolean::Run(a, b, Operation::SymmetricDifference, 0.01)),
                areaA + areaB - 2 * common, 1e-9)
        << round;
  }
}

TEST(PolygonBoolean, RefusesOpenContoursFarPointsAndUnknownOperations) {
  // Open because the first point isn't repeated at the end.
  const Contours square{MakeSquare(0, 0, 2)}, open{Contour({{0, 0}, {1, 0}, {1, 1}})};
  EXPECT_EQ(misc::GetExceptionMessage([&] { kr2dPolygonBoolean::Run(square, open, Operation::Union, 0.01); }),
            L"Can't orient open contour.");
  // The operations have the values 0 to 3, so 4 is the first one that must be refused.
  EXPECT_THROW(kr2dPolygonBoolean::Run(square, square, static_cast<Operation>(4), 0.01), misc::krException);
  for (const double far : {1e9, -1e12, HUGE_VAL}) {
    // The spike is closed and otherwise plain, so the far corner alone can be the reason for the
    // refusal. HUGE_VAL stands for infinity here.
    const Contours spike{Contour({{0, 0}, {10, 0}, {10, far}, {0, 0}})};
    EXPECT_THROW(kr2dPolygonBoolean::Run(square, spike, Operation::Union, 0.01), misc::krException) << far;
  }
}

}  // namespace
}  // namespace cadcam
