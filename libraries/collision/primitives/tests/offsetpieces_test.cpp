/*
 * Checks the pieces that stand for a tool after it was grown, shrunk or tilted against geometry
 * worked out separately. Tool definitions go through Convert into parts, OffsetPart or
 * AddClearancePrimitives changes those, and Outline turns the result into a radius by height. An
 * offset has a lower and an upper value, blended in between, and one for the way down along the
 * axis. Where there is no simple formula, dense samples or random points take its place, with
 * tolerances that allow for their steps. The random tests use a fixed seed, so that a failure can
 * be repeated.
 */
#include "collision/primitives/offsetpieces.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "collision/primitives/converttool.h"
#include "collision/primitives/offsetsolid.h"
#include "collision/primitives/tests/outline.h"
#include "collision/primitives/tests/roundedholder.h"
#include "collision/primitives/tiltpieces.h"
#include "mathdef/tests/units.h"

namespace cc {
namespace {

using measures::kMetric;

// Flutes of 10 mm diameter up to 20, and a holder from 30.
cadcam::krTypedRevolvedTool::Dimensions MakeDimensionsWithoutArbor() {
  // Holder heights count from its own lower end, which stands at 30 in the tool: the cone from
  // radius 8 to 15 spans 30 to 34, and the straight side ends at 42. Expected values further down
  // rest on these numbers.
  return {.units = kMetric,
          .diameter = 10,
          .fluteLength = 20,
          .shoulderLength = 30,
          .holder =
              cadcam::CreateHolderFromPoints({{0, 0}, {8, 0}, {15, 4}, {15, 12}, {9, 12}, {0, 12}}, kMetric),
          .arbor = cadcam::krArborDefinition(kMetric)};
}

krCollToolParts Convert(const cadcam::krTool& tool) {
  const krCollToolPart part{{}, {kMetric, 0.01}};
  krCollToolParts parts{part, part, part, part, part};
  ConvertTool(tool, parts);
  return parts;
}

Outline GetOutline(std::initializer_list<krCollToolPart> parts) {
  std::vector<krCollPiece> pieces;
  for (const krCollToolPart& part : parts) {
    for (const krPrimitiveVector& vector : part.vectors) {
      pieces.insert(pieces.end(), vector.GetPieces().begin(), vector.GetPieces().end());
    }
  }
  return Outline(pieces);
}

// Tip and flutes as one, the way they are checked.
Outline GetFlutes(const krCollToolParts& parts, const krCollPartOffsets& offsets,
                  const krOffsetRules& rules = {}) {
  krPrimitiveVector flutes({kMetric, 0.01});
  for (const krCollToolPart* part : {&parts.cutting, &parts.tip}) {
    for (const krPrimitiveVector& vector : OffsetPart(*part, offsets, rules).vectors) flutes.Append(vector);
  }
  // Tip and flutes were offset one by one and need no longer touch, so gaps are closed before the
  // outline is taken.
  flutes.CloseGaps();
  return Outline(flutes);
}

// The flutes grown by a ball of the offset.
TEST(OffsetPieces, MillsGrowEvenly) {
  const auto dimensions = MakeDimensionsWithoutArbor();
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> tool;
    double corner;
  } cases[] = {{"end mill", misc::MakeAutoPointer<cadcam::krEndMill>(dimensions), 0},
               {"bull mill", misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, 2), 2},
               {"ball mill", misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions), 5}};
  for (const auto& [name, tool, corner] : cases) {
    for (const double offset : {0.7, -0.7, -2.5}) {
      SCOPED_TRACE(testing::Message() << name << " " << offset);
      const Outline grown = GetFlutes(Convert(*tool), {offset, offset, offset});
      // What is smaller than the corner by more than that ends in a flat face.
      const double tube = std::max(0.0, corner + offset), bottom = -offset;
      for (double z = -1.05; z < 17; z += 0.1) {
        const double depth = bottom + tube - z, side = 5 + offset;
        const double expected = z < bottom  ? 0
                                : depth > 0 ? side - tube + std::sqrt(tube * tube - depth * depth)
                                            : side;
        EXPECT_NEAR(grown.GetRadius(z), expected, 1e-9) << z;
      }
    }
  }
}

// Moves random points of the flutes by random offsets that are allowed, and counts those that the grown ones
// miss.
int CountMissed(const cadcam::krTool& tool, const krCollPartOffsets& offsets, std::mt19937& random) {
  const krCollToolParts parts = Convert(tool);
  const Outline plain = GetFlutes(parts, {}), grown = GetFlutes(parts, offsets);
  const double top = tool.GetFluteLength(), width = tool.GetBoundingBox(cadcam::CuttingPart).max.x;
  // The share of the offset that is allowed in all directions. What z has beyond it goes straight
  // down, what lower has beyond it goes sideways: {0.5, 0.5, 2} is a ball of 0.5 that may also
  // sink by up to 1.5, and {1.5, 1.5, 0.5} is one of 0.5 pushed out by 1.
  const double common = std::min(offsets.lower, offsets.z);
  // The generator comes in by reference, so each call goes on in its sequence, and a tool added to
  // the lists changes the points of those behind it.
  std::uniform_real_distribution<double> share(0, 1);
  int missed = 0;
  for (int i = 0; i < 5000; ++i) {
    const double radius = width * share(random), z = top * share(random);
    const double angle = 2 * std::numbers::pi * share(random);
    const double movedZ = z + common * std::sin(angle) - (offsets.z - common) * share(random);
    const double movedRadius = radius + common * std::cos(angle) + (offsets.lower - common);
    const bool counts =
        radius <= plain.GetRadius(z) && movedZ < top - offsets.lower;  // above begins the shank
    // A point moved past the axis comes out on the other side, hence the absolute value.
    missed += counts && std::abs(movedRadius) > grown.GetRadius(movedZ) + 1e-6;
  }
  return missed;
}

// Whatever the tool holds is moved by every allowed offset: none of it may lie outside of the grown tool.
TEST(OffsetPieces, GrownFlutesCoverAllPlaces) {
  const auto dimensions = MakeDimensionsWithoutArbor();
  const misc::krAutoPointer<cadcam::krTool> tools[] = {
      misc::MakeAutoPointer<cadcam::krEndMill>(dimensions),
      misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, 2),
      misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions),
      misc::MakeAutoPointer<cadcam::krTaperMill>(dimensions, cadcam::krTaperMill::Taper{15, 2}),
      misc::MakeAutoPointer<cadcam::krDoveMill>(dimensions, cadcam::krDoveMill::Taper{10}),
      misc::MakeAutoPointer<cadcam::krChamferMill>(dimensions, cadcam::krChamferMill::Taper{45, 1}, 16),
      misc::MakeAutoPointer<cadcam::krFaceMill>(),
      misc::MakeAutoPointer<cadcam::krFaceMill>(dimensions, cadcam::krFaceMill::Taper{75, 2}, 12),
      misc::MakeAutoPointer<cadcam::krSlotMill>(dimensions, cadcam::krSlotMill::Corners{2, 1}),
      misc::MakeAutoPointer<cadcam::krSlotMill>(dimensions, cadcam::krSlotMill::Corners{2, 0}),
      misc::MakeAutoPointer<cadcam::krDrill>(dimensions, 118),
      misc::MakeAutoPointer<cadcam::krConvexTipMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelLensMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelAdvancedMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelTangentMill>(),
  };
  // Cut and plain barrels take even offsets only.
  const misc::krAutoPointer<cadcam::krTool> evenTools[] = {
      misc::MakeAutoPointer<cadcam::krBarrelMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelTangentMillConicalShaft>(),
      misc::MakeAutoPointer<cadcam::krBarrelTaperMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelBarrSecMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelDProfMill>(),
      misc::MakeAutoPointer<cadcam::krLolMill>(),
      misc::MakeAutoPointer<cadcam::krCtrDrill>(dimensions, cadcam::krCtrDrill::Shape{118, 60, 4, 5}),
      misc::MakeAutoPointer<cadcam::krReamer>(),
      // Free faces at the tip, without a corner or a cone that would grow there.
      misc::MakeAutoPointer<cadcam::krBarrelMill>(dimensions, cadcam::krBarrelMill::Shape{8, 0, 40}),
      misc::MakeAutoPointer<cadcam::krChamferMill>(dimensions, cadcam::krChamferMill::Taper{45, 0}, 10),
      misc::MakeAutoPointer<cadcam::krDrill>(dimensions, 180),
      misc::MakeAutoPointer<cadcam::krBarrelTaperMill>(dimensions,
                                                       cadcam::krBarrelTaperMill::Shape{40, 1, 50, 0}),
  };
  std::mt19937 random(1);
  for (const auto& tool : tools) {
    // In order: even, wider than deep, deeper than wide, sideways alone and downwards alone.
    for (const krCollPartOffsets& offsets : std::initializer_list<krCollPartOffsets>{
             {1, 1, 1}, {1.5, 1.5, 0.5}, {0.5, 0.5, 2}, {1, 1, 0}, {0, 0, 1}}) {
      EXPECT_EQ(CountMissed(*tool, offsets, random), 0)
          << typeid(*tool).name() << " " << offsets.lower << " " << offsets.z;
    }
  }
  for (const auto& tool : evenTools) {
    EXPECT_EQ(CountMissed(*tool, {1, 1, 1}, random), 0) << typeid(*tool).name();
    EXPECT_EQ(CountMissed(*tool, {0.1, 0.1, 0.1}, random), 0) << typeid(*tool).name();
  }
}

// Holders cover all places on their way down, and nothing but those.
TEST(OffsetPieces, HoldersGrowFurtherAlongTheAxis) {
  for (const double bore : {0.0, 4.0}) {
    auto dimensions = MakeDimensionsWithoutArbor();
    dimensions.holder = cadcam::CreateHolderFromPoints(
        {{bore, 0}, {8, 0}, {15, 4}, {15, 12}, {9, 15}, {9, 20}, {bore, 20}, {bore, 0}}, kMetric);
    const krCollToolPart holder = Convert(cadcam::krEndMill(dimensions)).holder;
    const Outline even = GetOutline({OffsetPart(holder, {1, 1, 1}, {})});
    const Outline further = GetOutline({OffsetPart(holder, {1, 1, 4}, {})});
    // From below 30 - 4 = 26 to above 50 + 1 = 51, so that both ends of the grown holder are
    // crossed.
    for (double z = 25.05; z < 52; z += 0.1) {
      double expected = 0;
      // With 4 instead of 1 along the axis the holder may sink by up to 3 more, so at z it shows
      // the widest of the even outline from z to z + 3. Steps of 0.01 on the cone, which gains 7
      // over a height of 4, can miss 0.0175, and the tolerance has to cover that.
      for (int i = 0; i <= 300; ++i) expected = std::max(expected, even.GetRadius(z + i * 0.01));
      EXPECT_NEAR(further.GetRadius(z), expected, 0.03) << bore << " " << z;
    }
    // The wall grows into the bore too: 4 becomes 3, and a holder without a bore stays solid.
    EXPECT_NEAR(further.GetBoreRadius(35), std::max(0.0, bore - 1), 1e-6);
  }
}

// They keep their clearance on all sides, at each place on their way down.
TEST(OffsetPieces, MeshesKeepTheirClearance) {
  constexpr double kBottom = 30, kTop = 39, kRadius = 5;
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(
      std::vector<cadcam::krTPoint3d<double>>{{-kRadius, 0, 0}, {kRadius, 0, 0}, {0, 5, kTop - kBottom}},
      cadcam::krTMesh<double>::Triangles{{0, 1, 2}}, kMetric);
  const krPlacedSolid solid{cadcam::krMeshSolidDefinition(mesh).Clone(), kBottom};
  // The three distances are measured outwards from the mesh. {1, 1, 4} gives 2.5 beside it, half
  // of 1 + 4: a ball of that size moved down by 1.5 reaches 4 below and 1 above. Where lower and
  // upper differ, the larger one counts on all sides. Shrinking leaves the size alone, so {-1, -1,
  // -1} just lifts the piece by 1.
  const struct {
    krCollPartOffsets offsets;
    double below, beside, above;
  } cases[] = {
      {{1, 1, 1}, 1, 1, 1}, {{1, 5, 1}, 5, 5, 5},     {{5, 1, 5}, 5, 5, 5},   {{1, 1, 4}, 4, 2.5, 1},
      {{0, 0, 4}, 4, 2, 0}, {{-1, -1, -1}, -1, 0, 1}, {{-1, 2, -1}, 2, 2, 2},
  };
  for (const auto& [offsets, below, beside, above] : cases) {
    SCOPED_TRACE(testing::Message() << offsets.lower << ' ' << offsets.upper << ' ' << offsets.z);
    const krPrimitiveVector grown = OffsetSolid(solid, offsets, {kMetric, 0.01});
    const krCollPiece& piece = grown.GetPieces()[0];
    EXPECT_DOUBLE_EQ(kBottom - piece.z, below);
    EXPECT_DOUBLE_EQ(piece.GetMaxRadius() - kRadius, beside);
    EXPECT_DOUBLE_EQ(piece.GetTop() - kTop, above);
  }
}

// What lies deeper in the tool than it shrinks is left, and the rest is gone: flat cones don't reach out.
TEST(OffsetPieces, FlutesShrinkAndGrowByTheOffset) {
  const auto dimensions = MakeDimensionsWithoutArbor();
  const misc::krAutoPointer<cadcam::krTool> tools[] = {
      misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, 0.5),
      misc::MakeAutoPointer<cadcam::krTaperMill>(dimensions, cadcam::krTaperMill::Taper{15, 0.5}),
      misc::MakeAutoPointer<cadcam::krChamferMill>(dimensions, cadcam::krChamferMill::Taper{75, 0}, 16),
      misc::MakeAutoPointer<cadcam::krDrill>(dimensions, 160),
      misc::MakeAutoPointer<cadcam::krSlotMill>(dimensions, cadcam::krSlotMill::Corners{0.5, 0}),
      misc::MakeAutoPointer<cadcam::krBarrelMill>(dimensions, cadcam::krBarrelMill::Shape{8, 0.5, 40}),
      misc::MakeAutoPointer<cadcam::krBarrelTangentMill>(dimensions,
                                                         cadcam::krBarrelTangentMill::Shape{40, 4}),
      misc::MakeAutoPointer<cadcam::krBarrelDProfMill>(dimensions,
                                                       cadcam::krBarrelDProfMill::Shape{60, 1, 60}),
  };
  for (const auto& tool : tools) {
    SCOPED_TRACE(typeid(*tool).name());
    const krCollToolParts parts = Convert(*tool);
    const Outline plain = GetFlutes(parts, {});
    for (const double offset : {1.0, -0.7}) {
      const Outline moved = GetFlutes(parts, {offset, offset, offset}, {.isRough = offset < 0});
      const double depth = std::abs(offset);
      int wrong = 0;
      // Starts deeper than the offset, so that z - depth still lies in the flutes, and stops early
      // enough for z + depth to stay below their end at 20.
      for (double z = depth + 0.011; z < 18; z += 0.043) {
        // The radius of a ball's way along the inside or outside of the flutes.
        double expected = offset > 0 ? 0 : HUGE_VAL;
        // The outline at each angle is pushed out or in by offset * cos, and the extreme of these
        // is the envelope. On a straight side of radius 5 the angle 0 decides: 6 for an offset of
        // 1, 4.3 for -0.7.
        for (double angle = -90; angle <= 90; angle += 1) {
          const double turn = angle * std::numbers::pi / 180;
          const double radius = plain.GetRadius(z + depth * std::sin(turn)) + offset * std::cos(turn);
          expected = offset > 0 ? std::max(expected, radius) : std::min(expected, radius);
        }
        const double radius = moved.GetRadius(z);
        // Growth is checked in both directions. After shrinking, just a radius that is too small
        // counts: material may be left over, but none may be missing.
        wrong += offset > 0 ? std::abs(radius - expected) > 0.3 : radius < expected - 0.05;
      }
      EXPECT_EQ(wrong, 0) << offset;
    }
  }
}

// The cone of the tip meets the side where both have moved inwards.
TEST(OffsetPieces, ShrunkTipsStaySharp) {
  constexpr double kShrink = 0.5, kSlope = 1.5, kReach = 1.802775637731995;  // of a cone: sqrt(1 + 1.5 * 1.5)
  const double tipAngle = 2 * std::atan(kSlope) * 180 / std::numbers::pi;
  const Outline drill = GetFlutes(Convert(cadcam::krDrill(MakeDimensionsWithoutArbor(), tipAngle)),
                                  {-kShrink, -kShrink, -kShrink});
  for (double z = 0.05; z < 19; z += 0.1) {
    // Moving the cone inwards by 0.5 across its surface takes 0.5 * 1.80 = 0.90 off the radius at
    // the same height. The tip therefore rises from 0 to 0.60, and the side at 4.5 is met at 3.60.
    const double cone = kSlope * z - kShrink * kReach;
    EXPECT_NEAR(drill.GetRadius(z), std::clamp(cone, 0.0, 5 - kShrink), 2e-5) << z;
  }
}

// Above the flutes the lower face of a wide shank is free.
TEST(OffsetPieces, ShanksAndRingsKeepTheirEnds) {
  auto dimensions = MakeDimensionsWithoutArbor();
  dimensions.shoulder = cadcam::krShoulderDefinitionExtender(16, 20, kMetric);
  const krCollToolParts parts = Convert(cadcam::krEndMill(dimensions));
  const Outline even = GetOutline({OffsetPart(parts.shoulder, {1, 1, 1}, {})});
  // The shank of radius 8 begins at 20. At 19.4 its rounded lower edge has 8 + sqrt(1 - 0.6 * 0.6)
  // = 8.8, and below 19 there is nothing.
  EXPECT_NEAR(even.GetRadius(19.4), 8.8, 1e-9);
  EXPECT_EQ(even.GetRadius(18.99), 0);
  // A part that grows more below than above doesn't end narrower than it was.
  krPrimitiveVector ring({kMetric, 0.01}), uneven({kMetric, 0.01});
  ring.AddCylinder(12, 4, 0, krCollOrigin::AllSides);
  OffsetPrimitiveVector(ring, {10, 4, 10}, {}, uneven);
  // The top now lies at 4 + 4 = 8. The change from 10 below to 4 above must not pull the radius
  // under the original 12 just before it.
  EXPECT_GT(Outline(uneven).GetRadius(7.9), 12);
  // A shank that becomes narrower than it was below doesn't vanish.
  dimensions.shoulder = cadcam::krShoulderDefinitionExtender(11, 25, kMetric);
  const krCollToolParts cone = Convert(cadcam::krEndMill(dimensions));
  // At its upper end the shank needs 11 / 2 + 1 = 6.5, and at 22, nearer to the larger offset, it
  // must have more.
  EXPECT_GT(GetOutline({OffsetPart(cone.shoulder, {3, 1, 1}, {})}).GetRadius(22), 6.5);
}

// Where a narrower shank or arbor follows the rim around it is free.
TEST(OffsetPieces, StepsGrowRound) {
  auto dimensions = MakeDimensionsWithoutArbor();
  dimensions.shoulder = cadcam::krShoulderDefinitionExtender(6, 25, kMetric);
  const krCollToolParts reamer = Convert(cadcam::krReamer(dimensions, 0.1));
  // At 0.6 above the end of the flutes the rim of radius 5 has 5 + sqrt(1 - 0.36) = 5.8, since the
  // shank behind it has a radius of just 3.
  EXPECT_NEAR(GetOutline({OffsetPart(reamer.cutting, {1, 1, 1}, {})}).GetRadius(20.6), 5.8, 1e-9);

  dimensions.shoulder = cadcam::krShoulderDefinitionExtender(10, 20, kMetric);
  dimensions.arbor = cadcam::CreateCylindricalArbor(6, 10, kMetric);
  const krCollToolParts mill = Convert(cadcam::krEndMill(dimensions));
  EXPECT_NEAR(GetOutline({OffsetPart(mill.shoulder, {1, 1, 1}, {})}).GetRadius(30.6), 5.8, 1e-9);
}

TEST(OffsetPieces, HoldersGrowRound) {
  const krCollToolParts parts = Convert(cadcam::krEndMill(MakeDimensionsWithoutArbor()));
  const krCollToolPart grown = OffsetPart(parts.holder, {1, 1, 1}, {});
  const Outline outline = GetOutline({grown});
  // The cone gains 7 over a height of 4, so an offset of 1 across it adds sqrt(49 + 16) / 4 = 2.02
  // to the radius at a given height: at 32, 11.5 becomes 13.52.
  const double slant = std::sqrt(65) / 4;  // across the cone, measured along the radius
  const struct {
    double z, radius;
  } cases[] = {{28.99, 0},
               {29.05, 8 + std::sqrt(1 - 0.95 * 0.95)},
               {32, 8 + 7 / 2.0 + slant},
               {38, 16},
               {42.5, 15 + std::sqrt(0.75)},
               {43.01, 0}};
  for (const auto& [z, radius] : cases) EXPECT_NEAR(outline.GetRadius(z), radius, 1e-6) << z;

  // By other offsets above than below.
  for (const auto& [lower, upper] :
       {std::pair(1.0, 2.0), std::pair(-1.0, 0.0), std::pair(-0.5, 0.3), std::pair(0.3, -0.5)}) {
    SCOPED_TRACE(testing::Message() << lower << " " << upper);
    const Outline leaning = GetOutline({OffsetPart(parts.holder, {lower, upper, lower}, {})});
    // Both heights lie on the straight side between 4 and 12. With 1 below and 2 above, the radius
    // half way up is 15 + 1.5.
    for (const double height : {6, 11}) {
      EXPECT_NEAR(leaning.GetRadius(30 + height), 15 + std::lerp(lower, upper, height / 12), 0.05) << height;
    }
    // Looks 0.05 to either side of both ends: with -0.5 and 0.3 they have to lie at 30.5 and 42.3.
    for (const double inside : {0.05, -0.05}) {
      EXPECT_EQ(leaning.GetRadius(30 - lower + inside) > 0, inside > 0) << inside;
      EXPECT_EQ(leaning.GetRadius(42 + upper - inside) > 0, inside > 0) << inside;
    }
  }
}

// Each point of the holder grows by what the offset is at its height.
TEST(OffsetPieces, RoundedHoldersStaySimple) {
  const cadcam::kr2dContour<double> profile = test::MakeRoundedHolderProfile();
  const cadcam::kr2dContour<double> chords(
      cadcam::kr2dGeometryPolygonizer<double>::Polygonize(profile, 1e-4));
  constexpr double kTolerance = 0.01;

  // Points on the profile with its curves, a thousand for each element. They are the reference for
  // the version in chords as well.
  std::vector<cadcam::krTPoint2d<double>> outline;
  for (const auto& element : profile.GetElements()) {
    for (double share = 0; share < 1; share += 1e-3)
      outline.push_back(cadcam::krGeometryEvaluator::GetPointFromParameter(*element, share));
  }
  // Each point carries a ball whose radius runs from 1 at the bottom to upper at height 50, so 1.5
  // at 25 for an upper of 2. The widest of the balls that reach z is the expected outline.
  const auto getExpected = [&](double z, double upper) {
    double radius = 0;
    for (const auto& p : outline) {
      const double offset = std::lerp(1, upper, p.y / 50), rise = z - p.y;
      if (std::abs(rise) < offset) radius = std::max(radius, p.x + std::sqrt(offset * offset - rise * rise));
    }
    return radius;
  };
  for (const auto& [drawn, upper] :
       {std::pair(profile, 2.0), std::pair(chords, 2.0), std::pair(chords, 1.0)}) {
    SCOPED_TRACE(testing::Message() << drawn.GetElements().size() << " " << upper);
    const auto solid = misc::MakeAutoPointer<cadcam::krRevolvedSolidDefinition>(drawn, kMetric);
    const krPrimitiveVector grown = OffsetSolid({solid, 0}, {1, upper, 1}, {kMetric, kTolerance});
    EXPECT_LT(grown.GetPieces().size(), 30u);
    const Outline found(grown);
    for (double z = -0.9; z < 50 + upper - 0.1; z += 0.0371) {
      // Where the outline is nearly flat, a shift of 0.01 in height changes the radius by far more
      // than 0.01. The result may therefore lie anywhere between the radii found that much above
      // and below.
      const double radii[] = {getExpected(z - kTolerance, upper), getExpected(z, upper),
                              getExpected(z + kTolerance, upper)};
      EXPECT_GT(found.GetRadius(z), *std::ranges::min_element(radii) - kTolerance) << z;
      EXPECT_LT(found.GetRadius(z), *std::ranges::max_element(radii) + kTolerance) << z;
    }
  }
}

TEST(OffsetPieces, CoarsePartsKeepTheirShape) {
  cadcam::kr2dContour<double> profile;
  profile.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dArc<double>>(
      cadcam::krTPoint2d<double>(0, 10), cadcam::krTPoint2d<double>(0, 0), cadcam::krTPoint2d<double>(10, 10),
      false));
  profile.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dLine<double>>(cadcam::krTPoint2d<double>(10, 10),
                                                                      cadcam::krTPoint2d<double>(10, 20)));
  krPrimitiveVector dome({kMetric, 0.01});
  dome.AddSphere(10, 0);
  dome.SetSolid({misc::MakeAutoPointer<cadcam::krRevolvedSolidDefinition>(profile, kMetric), 0});
  const krCollToolPart coarse{{dome}, {kMetric, 2}};
  const Outline grown = GetOutline({OffsetPart(coarse, {0, 4, 0}, {})});
  for (double z = 0.1; z < 10; z += 0.1) {
    // The part's tolerance of 2 is far coarser than the 0.01 of its list, yet the ball must keep
    // its arc within 0.05: at z = 2 its radius is sqrt(100 - 64) = 6, and more than 5.95 is asked
    // for.
    EXPECT_GT(grown.GetRadius(z), std::sqrt(100 - (10 - z) * (10 - z)) - 0.05) << z;
  }
}

// A ball of the offset that rolls over the lip of a bore stays in the solid. The mouths of the bore stay
// open.
TEST(OffsetPieces, BoresBecomeNarrower) {
  const cadcam::kr2dPolyLine<double> tube({{5, 0}, {15, 0}, {15, 20}, {9, 20}, {9, 10}, {5, 10}, {5, 0}});
  const auto solid = misc::MakeAutoPointer<cadcam::krRevolvedSolidDefinition>(tube, kMetric);
  const Outline grown(OffsetSolid({solid, 0}, {1, 1, 1}, {kMetric, 0.01}));
  for (double z = -0.95; z < 21; z += 0.1) {
    const auto getReach = [&](double height) { return std::sqrt(1 - (z - height) * (z - height)); };
    // An offset of 1 leaves 4 and 8 along the straight walls. Around the three lips the ball
    // recedes in an arc: at 10.45, which is 0.45 above the ledge, it leaves 5 - sqrt(1 - 0.2025) =
    // 4.11.
    const double lip = z < 0    ? 5 - getReach(0)
                       : z < 10 ? 4
                       : z < 11 ? 5 - getReach(10)
                       : z < 20 ? 8
                                : 9 - getReach(20);
    EXPECT_LT(grown.GetBoreRadius(z), lip + 1e-6) << z;
    // The bore may come out narrower than the arc at a lip, but not narrower than along the
    // straight wall.
    EXPECT_GT(grown.GetBoreRadius(z), z < 11 ? 3.99 : 7.99) << z;
    EXPECT_NEAR(grown.GetRadius(z), z < 0 ? 15 + getReach(0) : z < 20 ? 16 : 15 + getReach(20), 1e-6) << z;
  }
}

TEST(OffsetPieces, FlatEndsOfCylinders) {
  // The cylinder spans 3 to 13. With AllSides as origin both ends move with the offset. With Side
  // they go out by 1 when it grows but stay at 3 and 13 when it shrinks. The ends are flat in all
  // four rows: right at them the radius is already the full 6 or 4.
  const struct {
    krCollOrigin origin;
    krOffsetRules rules;
    double offset, bottom, top, bottomRadius, topRadius;
  } cases[] = {{krCollOrigin::AllSides, {}, 1, 2, 14, 6, 6},
               {krCollOrigin::AllSides, {}, -1, 4, 12, 4, 4},
               {krCollOrigin::Side, {.isRough = true}, 1, 2, 14, 6, 6},
               {krCollOrigin::Side, {.isRough = true}, -1, 3, 13, 4, 4}};
  for (const auto& [origin, rules, offset, bottom, top, bottomRadius, topRadius] : cases) {
    krPrimitiveVector flat({kMetric, 0.01}), result(flat.GetTolerance());
    flat.AddCylinder(5, 10, 3, origin);
    OffsetPrimitiveVector(flat, {offset, offset, offset}, rules, result);
    const Outline outline(result);
    SCOPED_TRACE(testing::Message() << rules.isRough << " " << offset);
    ASSERT_EQ(result.GetPieces().size(), 1u);
    EXPECT_NEAR(result.GetBottomPrimitive()->z, bottom, 1e-12);
    EXPECT_NEAR(result.GetTopPrimitive()->GetTop(), top, 1e-12);
    EXPECT_NEAR(outline.GetRadius(bottom + 1e-12), bottomRadius, 1e-5);
    EXPECT_NEAR(outline.GetRadius(top - 1e-12), topRadius, 1e-5);
  }
}

// Every point of the tool turns about the edge on which it stands, or about the centre of its lowest arc.
TEST(TiltPieces, CoverTheTippedTool) {
  const auto dimensions = MakeDimensionsWithoutArbor();
  const struct {
    misc::krAutoPointer<cadcam::krTool> tool;
    double centreHeight, centreRadius;
  } cases[] = {
      {misc::MakeAutoPointer<cadcam::krEndMill>(dimensions), 0, 5},
      {misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, 2), 2, 3},
      {misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions), 5, 0},
      {misc::MakeAutoPointer<cadcam::krSlotMill>(dimensions, cadcam::krSlotMill::Corners{2, 1}), 2, 3},
      {misc::MakeAutoPointer<cadcam::krBarrelDProfMill>(dimensions,
                                                        cadcam::krBarrelDProfMill::Shape{200, 1, 60, 4}),
       0, 2},
      {misc::MakeAutoPointer<cadcam::krChamferMill>(dimensions, cadcam::krChamferMill::Taper{45, 0}, 16), 0,
       5}};
  std::mt19937 random(1);
  std::uniform_real_distribution<double> share(0, 1);
  for (const auto& [tool, centreHeight, centreRadius] : cases) {
    for (const double degrees : {0.5, 5.0, 20.0}) {
      krCollToolParts parts = Convert(*tool);
      // Has to be taken before AddClearancePrimitives, which changes the lists in parts through
      // the pointers.
      const Outline plain = GetOutline({parts.tip, parts.cutting, parts.shoulder, parts.holder});
      std::vector<krPrimitiveVector*> lists;
      for (krCollToolPart* part : {&parts.tip, &parts.cutting, &parts.shoulder, &parts.holder}) {
        for (krPrimitiveVector& vector : part->vectors) lists.push_back(&vector);
      }
      AddClearancePrimitives(lists, degrees);
      const Outline tipped = GetOutline({parts.tip, parts.cutting, parts.shoulder, parts.holder});
      const double angle = degrees * std::numbers::pi / 180, sine = std::sin(angle), cosine = std::cos(angle);
      int missed = 0;
      for (int i = 0; i < 3000; ++i) {
        // 16 and 42 enclose the whole tool, whose holder has radius 15 and ends at 42.
        const double radius = 16 * share(random), z = 42 * share(random);
        if (radius > plain.GetRadius(z)) continue;
        const double along = z - centreHeight, across = radius - centreRadius;
        // The turn lowers what lies outside of the centre and moves out what lies above it. On the
        // end mill tipped by 20 degrees, the point of the side at height 10 comes to 10 * cos =
        // 9.40 and to the radius 5 + 10 * sin = 8.42.
        const double turnedZ = centreHeight + cosine * along - sine * across;
        missed += std::abs(centreRadius + cosine * across + sine * along) > tipped.GetRadius(turnedZ) + 1e-6;
      }
      EXPECT_EQ(missed, 0) << typeid(*tool).name() << " " << degrees;
    }
  }
}

TEST(OffsetPieces, RefusesWhatAShapeCantTake) {
  krPrimitiveVector list({kMetric, 0.01}), result({kMetric, 0.01});
  EXPECT_THROW(OffsetPrimitiveVector(list, {}, {}, result), misc::krException);
  list.AddSphere(5, 0);
  // Grown by 1 below and 2 above, a ball would no longer be a ball.
  EXPECT_THROW(OffsetPrimitiveVector(list, {1, 2, 1}, {}, result), misc::krException);
  list.GetPieces().clear();
  list.AddBarrel({6, 4, 5, 0}, 0);
  // A plain barrel needs the same offset along the axis as sideways; with 2 on all sides its
  // widest radius goes from 5 to 7.
  EXPECT_THROW(OffsetPrimitiveVector(list, {2, 2, 0}, {}, result), misc::krException);
  OffsetPrimitiveVector(list, {2, 2, 2}, {}, result);
  EXPECT_EQ(result.GetPieces().at(0).GetMaxRadius(), 7);
}

}  // namespace
}  // namespace cc
