/*
 * Checks the list of pieces that makes up a tool's outline: how shapes are added and bored, how
 * gaps between them are closed, and how other functions complete, clip and measure such pieces.
 * Several tests compare outlines, the radius and bore radius by height, taken before and after an
 * operation, so that pieces may be split or replaced as long as the shape stays. The number of
 * pieces is asserted where it shows which way an operation took.
 */
#include "collision/primitives/krprimitivevector.h"

#include <gtest/gtest.h>

#include <cmath>

#include "collision/primitives/krcollcoreexception.h"
#include "collision/primitives/krcolltoolpart.h"
#include "collision/primitives/krtoolrotationcenterfinder.h"
#include "collision/primitives/piecejoints.h"
#include "collision/primitives/tests/outline.h"

namespace cc {
namespace {

const krTolerance kListTolerance(measures::krUnitsFactory::Metric, 0.01);
constexpr krCollOrigin kSide = krCollOrigin::Side;

krPrimitiveVector MakeList(const std::vector<krCollPiece>& pieces) {
  krPrimitiveVector list(kListTolerance);
  list.GetPieces() = pieces;
  return list;
}

TEST(PrimitiveVector, ChoosesTheSimplestShape) {
  krPrimitiveVector list(kListTolerance);
  // A difference of 5e-7 between the radii is dropped and the larger one kept; 1e-5 already makes
  // a cone.
  list.AddCone(2, 2.0000005, 3, 0, kSide);
  EXPECT_EQ(list.GetPieces().back().As<krCollCylinder>()->radius, 2.0000005);
  list.AddCone(2, 2.00001, 3, 0, kSide);
  EXPECT_TRUE(list.GetPieces().back().As<krCollCone>());
  list.AddSphereOrTorus(3, 3, 0);
  EXPECT_TRUE(list.GetPieces().back().As<krCollSphere>());
  list.AddSphereOrTorus(5, 1, 0);
  EXPECT_EQ(list.GetPieces().back().As<krCollTorus>()->ringRadius, 4);
  // The ring radius would be 2.9 - 3, which is negative. The next call starts at -1, below the
  // circle, which begins at 0. Both must leave the list as it was.
  EXPECT_THROW(list.AddSphereOrTorus(2.9, 3, 0), CollCoreException);
  EXPECT_THROW(list.AddTruncatedPrimitive(4, 5, 0, {-1, 2}, kSide), CollCoreException);
  EXPECT_EQ(list.GetPieces().size(), 4u);

  // Lists join only with the same tolerance; a difference of 1e-15 is already too much.
  krPrimitiveVector finer({measures::krUnitsFactory::Metric, 0.01 + 1e-15});
  EXPECT_THROW(list.Append(finer), misc::krException);
  // Appending a list to itself must copy the 4 pieces it had before, not chase its own growing
  // end.
  list.Append(list);
  EXPECT_EQ(list.GetPieces().size(), 8u);
}

// An arc between two heights of its circle, wherever the circle stands to the axis.
TEST(PrimitiveVector, TruncatedPrimitiveFollowsTheArc) {
  // The circle's centre lies outer - arc from the axis: 5 beside it, 0 on it, or -6 beyond it. In
  // the second row a share of 0.6 is height 3, which is 2 below the centre and gives sqrt(25 - 4)
  // at z = 5.
  const struct {
    double outer, arc, lower, upper;
  } cases[] = {{8, 3, 1, 4}, {5, 5, 0, 5}, {5, 5, 6, 8}, {4, 10, 5, 14}, {4, 10, 11, 14}, {4, 10, 5, 9}};
  for (const auto& row : cases) {
    SCOPED_TRACE(testing::Message() << row.outer << " " << row.arc << " " << row.lower);
    krPrimitiveVector list(kListTolerance);
    list.AddTruncatedPrimitive(row.outer, row.arc, 2, {row.lower, row.upper}, kSide);
    EXPECT_NEAR(list.GetPieces().front().GetTop(), 2 + row.upper - row.lower, 1e-12);
    const Outline outline(list);
    for (const double share : {0.001, 0.3, 0.6, 0.999}) {
      const double height = std::lerp(row.lower, row.upper, share), offset = height - row.arc;
      EXPECT_NEAR(outline.GetRadius(2 + height - row.lower),
                  row.outer - row.arc + std::sqrt(row.arc * row.arc - offset * offset), 1e-9);
    }
  }
}

// A bore that narrows downwards, through a cylinder, a cone and half of a second cylinder.
TEST(PrimitiveVector, BoresFromTheTop) {
  krPrimitiveVector list(kListTolerance);
  list.AddCylinder(9, 10, 0, kSide);
  list.AddCone(9, 6, 4, 10, kSide);
  list.AddCylinder(6, 2, 14, kSide);
  const Outline solid(list);
  // The bore reaches 11 down from the top at 16, so it ends at 5, in the middle of the lower
  // cylinder. That one is split into a solid and a bored piece, hence four.
  list.AddInteriorCone(1, 3.2, 11);
  ASSERT_EQ(list.GetPieces().size(), 4u);
  const Outline bored(list);
  for (double z = 0.25; z < 16; z += 0.5) {
    EXPECT_NEAR(bored.GetRadius(z), solid.GetRadius(z), 1e-12) << z;
    EXPECT_NEAR(bored.GetBoreRadius(z), z < 5 ? 0 : 1 + (z - 5) / 5, 1e-12) << z;
  }
  krPrimitiveVector ball = MakeList({{krCollSphere{3}}});
  EXPECT_THROW(ball.AddInteriorCone(1, 1, 2), CollCoreException);
  // So shallow a bore is ignored, even by a ball, which refuses a real one.
  ball.AddInteriorCone(1, 1, 1e-13);
}

// Each pair stands 0.5 apart. Afterwards the gap is closed with the radius asked for, and nothing else has
// changed.
TEST(PrimitiveVector, StretchesTheNarrowerPiece) {
  const krCollPiece disc{krCollCylinder{20, 1}, 0, kSide};
  const struct {
    const char* name;
    krCollPiece lower, upper;  // placed above each other
    // Two pieces remain where one could be lengthened along its own shape: the cone from 3 to 5
    // gains 0.2 per unit and has 5.05 in the middle of the gap. Where that would cross the axis,
    // meet the bore or run past the end of an arc, a third piece fills the gap, as it does with
    // the widest radius for whole balls, tori and lenses.
    double radiusInGap, tolerance;
    size_t pieces;
  } cases[] = {
      {"cylinder down", disc, {krCollCylinder{5, 10}}, 5, 1e-12, 2},
      {"cylinder up", {krCollCylinder{5, 10}}, disc, 5, 1e-12, 2},
      {"cone up along its slope", {krCollCone{3, 5, 10}}, disc, 5.05, 1e-5, 2},
      {"cone down along its slope", disc, {krCollCone{3, 5, 10}}, 2.95, 1e-5, 2},
      {"cone that would cross the axis", {krCollCone{5, 0.01, 1}}, disc, 0.01, 1e-12, 3},
      {"ball", {krCollSphere{5}}, disc, 5, 1e-12, 3},
      {"torus", disc, {krCollTorus{2, 3}}, 5, 1e-12, 3},
      {"lens", {krCollLens{5, 6}}, disc, 3, 1e-12, 3},
      {"barrel along its arc",
       {krCollBarrel{10, std::sqrt(75) - 5, 5, 5}},
       disc,
       std::sqrt(100 - 5.25 * 5.25) - 5,
       1e-5,
       2},
      {"advanced barrel down",
       disc,
       {krCollBarrelAdvanced{10, 8, 10, 0, 5}},
       std::sqrt(100 - 5.25 * 5.25),
       1e-5,
       2},
      {"arc that has ended", {krCollBarrelAdvanced{10, 0.001, 5, 0, 5}}, disc, 0, 1e-2, 3},
      {"cut ball", {krCollSphere{5}, 0, kSide, krCollCut{1, 5}}, disc, std::sqrt(25 - 0.0625), 1e-5, 2},
      {"cut at its end",
       disc,
       {krCollSphere{5}, 0, kSide, krCollCut{0.25, 5}},
       std::sqrt(25 - 4.75 * 4.75),
       1e-5,
       3},
      {"bore goes on", disc, {krCollCylinder{5, 10}, 0, kSide, {}, krCollBore{2, 3}}, 5, 1e-12, 2},
      {"bore would break through", {krCollCone{5, 4, 1}, 0, kSide, {}, krCollBore{3, 4}}, disc, 4, 1e-12, 3},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    krPrimitiveVector lower = MakeList({row.lower}), upper = MakeList({row.upper});
    upper.GetPieces()[0].z = row.lower.GetTop() + 0.5;
    krPrimitiveVector both = lower;
    both.Append(upper);
    const Outline before(both);

    lower.Stretch(upper);
    EXPECT_EQ(lower.GetPieces().size() + upper.GetPieces().size(), row.pieces);
    krPrimitiveVector joined = lower;
    joined.Append(upper);
    const Outline after(joined);
    const double middle = row.lower.GetTop() + 0.25;
    EXPECT_NEAR(after.GetRadius(middle), row.radiusInGap, row.tolerance);
    if (row.pieces == 2) {
      for (double z = 0.1; z < upper.GetTopPrimitive()->GetTop(); z += 0.37) {
        // The gap is 0.5 wide, so 0.26 to each side of its middle leaves it out with a little to
        // spare.
        if (std::abs(z - middle) < 0.26) continue;
        EXPECT_NEAR(after.GetRadius(z), before.GetRadius(z), 1e-5) << z;
      }
    }
    const size_t pieces = joined.GetPieces().size();
    lower.Stretch(upper);
    EXPECT_EQ(lower.GetPieces().size() + upper.GetPieces().size(), pieces) << "an overlap is enough";
  }
}

TEST(PrimitiveVector, ClosesAllGaps) {
  krPrimitiveVector list = MakeList({{krCollSphere{3}, 0},
                                     {krCollCylinder{5, 10}, 30, kSide},
                                     {krCollCylinder{3, 10}, 3, kSide},
                                     {krCollCone{4, 6, 10}, 15, kSide}});
  // The pieces stand out of order; by height, 13 to 15 and 25 to 30 are open. The lowest ball and
  // the top at 40 must stay as they were.
  list.CloseGaps();
  const Outline outline(list);
  for (double z = 0.01; z < 40; z += 0.01) EXPECT_GT(outline.GetRadius(z), 0) << z;
  EXPECT_EQ(list.GetPieces().front().As<krCollSphere>()->radius, 3);
  EXPECT_EQ(list.GetTopPrimitive()->GetTop(), 40);
}

TEST(PieceJoints, CutPiecesThatHideTheRestAreCompleted) {
  // The missing upper half, from 5 to 10, can be given back if the shank hides it. Beside a shank
  // of radius 4 it would stick out, and a shank of length 4.9 ends at 9.9, just too low.
  const krCollPiece halfBall{krCollSphere{5}, 0, kSide, krCollCut{0, 5}};
  const struct {
    const char* name;
    krCollPiece cut, shank;
    bool isCompleted;
  } cases[] = {
      {"in the shank", halfBall, {krCollCylinder{5, 20}, 5, kSide}, true},
      {"narrower shank", halfBall, {krCollCylinder{4, 20}, 5, kSide}, false},
      {"short shank", halfBall, {krCollCylinder{5, 4.9}, 5, kSide}, false},
      {"within", {krCollTorus{3, 2}, 1, kSide, krCollCut{1, 2}}, {krCollCylinder{5, 9}, 0, kSide}, true},
  };
  for (const auto& [name, cut, shank, isCompleted] : cases) {
    const krCollToolPart none{{}, kListTolerance};
    krCollToolParts parts{none, none, none, none, none};
    parts.tip.vectors.push_back(MakeList({cut}));
    parts.cutting.vectors.push_back(MakeList({shank}));
    CompleteCutPieces(parts);
    const krCollPiece& piece = parts.tip.vectors[0].GetPieces()[0];
    EXPECT_EQ(!piece.cut, isCompleted) << name;
    // The arc has to stay where it was, whether its cut is gone or not.
    EXPECT_EQ(piece.GetFrameHeight(), cut.GetFrameHeight()) << name;
  }
}

// Within the band a clipped part has the old outline.
TEST(CollToolPart, ClipsToABand) {
  const std::vector<krCollPiece> pieces = {
      {krCollCylinder{3, 8}, 1},
      {krCollCone{1, 4, 7}, 1},
      {krCollSphere{4}, 1},
      {krCollTorus{3, 4}, 1},
      {krCollBarrel{8, 4, 5, 2}, 1},
      {krCollBarrelAdvanced{8, 6, 7, 2, 4}, 1},
      {krCollSphere{6}, 1, kSide, krCollCut{2, 9}},
      {krCollBarrelAdvanced{10, 6, 7, 2, 4}, 1, kSide, krCollCut{1, 9}},
      {krCollCone{5, 4, 7}, 1, kSide, {}, krCollBore{1, 3}},
  };
  const struct {
    double min, max;
  } bands[] = {{3, 6}, {-5, 5}, {4, 99}, {0, 99}, {9.5, 12}, {5, 5}};
  constexpr double kShift = 2.5;
  for (const krCollPiece& piece : pieces) {
    const Outline before({piece});
    for (const auto& band : bands) {
      SCOPED_TRACE(testing::Message() << piece.shape.index() << " from " << band.min);
      krCollToolPart part{{MakeList({piece})}, kListTolerance};
      // The band is given in heights before the shift, so the result is read at z + kShift.
      ClipToolPartSlot(part, kShift, band.min, band.max);
      // A part of which nothing is left may have lost its list, which counts as an empty outline.
      const Outline after(part.vectors.empty() ? std::vector<krCollPiece>() : part.vectors[0].GetPieces());
      for (double z = 0.05; z < 12; z += 0.1) {
        const bool isInBand = z > band.min && z < band.max;
        EXPECT_NEAR(after.GetRadius(z + kShift), isInBand ? before.GetRadius(z) : 0, 1e-9) << z;
        EXPECT_NEAR(after.GetBoreRadius(z + kShift), isInBand ? before.GetBoreRadius(z) : 0, 1e-9) << z;
      }
    }
  }
  krCollToolPart lens{{MakeList({{krCollLens{5, 6}, 1}})}, kListTolerance};
  // Lenses aren't clipped: this one lies far below the band and is still there, just moved from 1
  // to 2.
  ClipToolPartSlot(lens, 1, 50, 60);
  EXPECT_EQ(lens.vectors.at(0).GetPieces().at(0).z, 2);
}

TEST(ToolRotationCenterFinder, TakesTheLowestPiece) {
  // The centre is that of the arc at the bottom, or the bottom edge where no such arc is left. The
  // cut torus keeps the centre of its tube at height 2. The last barrel is cut at its widest
  // place, so its arc doesn't turn in below and the edge at 1 counts. Of the two cylinders at
  // height 1, the one of radius 3 is taken.
  const struct {
    std::vector<krCollPiece> pieces;
    double height, radius;
  } cases[] = {
      {{{krCollCylinder{4, 2}, 0}, {krCollCone{4, 6, 2}, 2}}, 0, 4},
      {{{krCollSphere{3}, 2}, {krCollLens{5, 6}, 0}}, 5, 0},
      {{{krCollTorus{3, 2}, 1, kSide, krCollCut{1, 3}}}, 2, 3},
      {{{krCollCylinder{4, 2}, 1}, {krCollCylinder{3, 2}, 1}}, 1, 3},
      {{{krCollBarrelAdvanced{6, 6, 7, 2, 3}, 1, kSide, krCollCut{3, 6}}}, 1, 7},
  };
  for (const auto& row : cases) {
    krToolRotationCenterFinder finder;
    for (const krCollPiece& piece : row.pieces) finder.Visit(piece);
    ASSERT_TRUE(finder.GetCenter());
    EXPECT_NEAR(finder.GetCenter()->height, row.height, 1e-12);
    EXPECT_NEAR(finder.GetCenter()->radius, row.radius, 1e-12);
  }
}

}  // namespace
}  // namespace cc
