/*
 * Tests how closed curves are sorted by nesting: which curve encloses which, how deep each one
 * lies, and how they fall into regions of a boundary with its holes. An even inclusion number
 * marks a boundary and an odd one a hole, and the orientation follows from that. The tests go from
 * these numbers to groups, then to the validation of the input and the turning of curves, and end
 * with the region sets that keep contours and numbers together.
 */
#include "cadcam/intersect/krcontourinclusion.h"

#include <gtest/gtest.h>

#include "cadcam/contours/krarccreator.h"
#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/intersect/kr2dmultipleclosedpolyline.h"
#include "cadcam/measure/contourorientation.h"

namespace cadcam {
namespace {

using namespace kr2dContourUtils;
using namespace kr2dMultipleClosedPolyLineUtils;
using PolyLine = kr2dPolyLine<double>;
using Numbers = std::vector<size_t>;
using RegionSet = kr2dMultipleClosedPolyLine<double>;

// Counter-clockwise.
PolyLine MakeSquare(double x, double y, double halfSide) {
  const double l = x - halfSide, r = x + halfSide, b = y - halfSide, t = y + halfSide;
  return {{l, b}, {r, b}, {r, t}, {l, t}, {l, b}};
}

TEST(ContourInclusion, OfNestedSquares) {
  // An island in a hole, its boundary, and the outer boundary; another region beside them.
  const PolyLines squares{MakeSquare(0, 0, 1), MakeSquare(0, 0, 5), MakeSquare(20, 0, 2),
                          MakeSquare(0, 0, 3)};
  // Entries are indices into the input, and a square that nothing encloses is its own parent. The
  // island at 0 names the hole at 3, the closest square around it, and not the outer one at 1.
  EXPECT_EQ(CalculateParents(squares, true), (Numbers{3, 1, 2, 1}));
  EXPECT_EQ(CalculateInclusionNumbers(squares, true), (Numbers{2, 0, 0, 1}));
  EXPECT_EQ(GetOuterPolyLines(squares).size(), 2u);
  // The numbers are taken as passed; these differ from the real nesting above.
  EXPECT_EQ(GetInnerPolyLines(squares, {0, 0, 1, 1}).size(), 2u);

  const auto all = CreateInclusionGroups(squares, 0, true);
  ASSERT_EQ(all.size(), 2u);
  EXPECT_EQ(all[0].inclusionNumbers, (Numbers{2, 0, 1}));
  // A depth of 2 keeps a boundary and its holes together and starts a new group with the island,
  // whose number begins again at 0. With depth 0 above, the whole nest stayed one group with the
  // numbers 2, 0 and 1.
  const auto regions = CreateInclusionGroups(squares, 2, true);
  ASSERT_EQ(regions.size(), 3u);
  EXPECT_EQ(regions[0].inclusionNumbers, (Numbers{0}));
  EXPECT_EQ(regions[1].inclusionNumbers, (Numbers{0, 1}));

  PolyLines oriented = squares;
  OrientByInclusion(oriented, true);
  // Square 3 is the hole and stays counter-clockwise; the other three are turned to a negative
  // area.
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(oriented[i].SignedArea() < 0, i != 3) << i;
  EXPECT_TRUE(CreateInclusionGroups({}, 2, true).empty());
}

TEST(ContourInclusion, OfManySquaresInAndBetweenTheArmsOfAU) {
  PolyLines polylines{
      {{0, 0}, {60, 0}, {60, 100}, {40, 100}, {40, 20}, {20, 20}, {20, 100}, {0, 100}, {0, 0}}};
  Numbers expected{0};
  // Makes 26 rows of four squares. Those at 10 and 19 lie in the left arm, those at 21 and 30 in
  // the gap between the arms, though still within the bounding box of the U. The squares at 19 and
  // 21 share the line x = 20 with the arm and with each other, which validation must not take for
  // an intersection.
  for (double y = 22; y < 98; y += 3) {
    for (const double x : {10, 19, 21, 30}) {  // those in the middle touch the arm from both sides
      polylines.push_back(MakeSquare(x, y, 1));
      expected.push_back(x < 20 ? 1 : 0);
    }
  }
  for (const bool validate : {false, true}) {
    EXPECT_EQ(CalculateInclusionNumbers(polylines, validate), expected);
  }
}

TEST(ContourInclusion, ValidatesOnRequest) {
  const PolyLine bowTie{{0, 0}, {2, 2}, {2, 0}, {0, 2}, {0, 0}};
  const struct {
    PolyLines polylines;
    const wchar_t* message;
  } cases[] = {
      {{bowTie}, L"Input polygon must not have selfintersections."},
      {{MakeSquare(0, 0, 2), MakeSquare(3, 0, 2)}, L"Contours must not have intersection."},
      {{MakeSquare(0, 0, 9), PolyLine{{-1, -3}, {1, -3}, {1, 3}, {-1, 3}, {-1, -3}}, MakeSquare(0, 0, 2)},
       L"Contours must not have intersection."},
  };
  // In the third case a tall rectangle and a square form a cross inside a larger square. Neither
  // has a corner in the other, so only their edges give the intersection away.
  for (const auto& test : cases) {
    EXPECT_NO_THROW(CreateInclusionGroups(test.polylines, 2, false));
    try {
      CreateInclusionGroups(test.polylines, 2, true);
      ADD_FAILURE() << test.message;
    } catch (const misc::krException& exception) {
      EXPECT_EQ(exception.GetMessage(), misc::krstring(test.message));
    }
  }
  // An open polyline is refused even without validation.
  EXPECT_THROW(CalculateParents({PolyLine{{0, 0}, {1, 0}, {1, 1}}}, false), krcadcamException);
}

TEST(Orient, TurnsClosedCurves) {
  for (const double radius : {10.0, 0.004}) {
    kr2dContour<double> circle;
    // The arc starts and ends in the same point, so the direction can't come from its end points.
    circle.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(krTPoint2d<double>(), radius, 0.0, -360.0));
    EXPECT_TRUE(IsClockwise(circle));
    Orient(circle, false);
    EXPECT_FALSE(IsClockwise(circle));
  }
  // A flat arc and its chord, 1e-5 high, beside a wheel's axis and far from it.
  for (const double x : {0.0, 1e4}) {
    for (const bool isClockwise : {false, true}) {
      // Left to right over the top and back along the chord is clockwise. The area is about 2/3 *
      // 20 * 1e-5 = 1.3e-4, which is easily lost in products of coordinates near 1e4.
      const krTPoint2d<double> start(x, 0), end(x + 20, 0), middle(x + 10, isClockwise ? 1e-5 : -1e-5);
      const auto arc = krArcCreator::CreateArcThroughThreePoints(start, middle, end);
      EXPECT_EQ(IsClockwise(Chain(*arc, kr2dLine<double>(end, start))), isClockwise) << x;
    }
  }
  PolyLine open{{0, 0}, {1, 0}, {1, 1}};
  EXPECT_THROW(Orient(open, true), misc::krException);
  EXPECT_THROW(IsClockwise(open), krcadcamException);
}

TEST(MultipleClosedPolyLine, KnowsItsHoles) {
  const PolyLine square = MakeSquare(0, 0, 1);
  // The four squares are equal, so the answers can only come from the numbers: odd ones are holes.
  const RegionSet set({square, square, square, square}, {1, 0, 2, 3});
  EXPECT_TRUE(set.IsHole(0) && !set.IsHole(1) && !set.IsHole(2) && set.IsHole(3));
  EXPECT_THROW(set.IsHole(4), misc::krException);
  EXPECT_THROW(RegionSet().GetInclusionNumber(0), misc::krException);
  // Two contours with the number 0 are refused, and so are a set without one, an empty set and
  // lists of different lengths.
  EXPECT_THROW(RegionSet({square, square}, {0, 0}), misc::krException);
  EXPECT_THROW(RegionSet({square}, {1}), misc::krException);
  EXPECT_THROW(RegionSet({}, {}), misc::krException);
  EXPECT_THROW(RegionSet({square}, {0, 1}), misc::krException);
}

TEST(MultipleClosedPolyLine, SplitsIntoRegions) {
  const PolyLines nested{MakeSquare(0, 0, 4), MakeSquare(0, 0, 3), MakeSquare(0, 0, 2), MakeSquare(0, 0, 1)};
  Sets sets = SplitIntoGroups(nested, 0, false);
  ASSERT_EQ(sets.size(), 1u);
  SplitAllIntoGroups(sets, 0);
  ASSERT_EQ(sets.size(), 1u);
  // Splits the nest into the squares of half sides 4 and 3 and those of 2 and 1. All were made
  // counter-clockwise, so the negative areas below show that boundaries get turned.
  SplitAllIntoGroups(sets, 2);
  ASSERT_EQ(sets.size(), 2u);
  for (const RegionSet& set : sets) {
    EXPECT_LT(set.GetContour(0).SignedArea(), 0);
    EXPECT_TRUE(set.IsHole(1));
    EXPECT_GT(set.GetContour(1).SignedArea(), 0);
  }
  EXPECT_EQ(CollectContours(sets).size(), 4u);
}

}  // namespace
}  // namespace cadcam
