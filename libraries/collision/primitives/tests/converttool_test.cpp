/*
 * Tests how profiles and whole tools become collision pieces. The first tests convert contours and
 * polylines and compare the pieces with the region that was drawn, or look at the kinds of pieces
 * that come out. The others let ConvertTool fill the five empty parts from MakeParts, gather their
 * pieces in an Outline and compare its radius at many heights with that of the tool. The last ones
 * cover a mill that is all tip, and input that has to raise.
 */
#include "collision/primitives/converttool.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/intersect/krpointlocation.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/krvisittool.h"
#include "collision/primitives/krcollcoreexception.h"
#include "collision/primitives/krcontour2primitiveconversion.h"
#include "collision/primitives/tests/outline.h"
#include "mathdef/tests/units.h"

namespace cc {
namespace {

using Contour = cadcam::kr2dContour<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;
using ProfilePoint = PolyLine::Point;
using measures::kMetric;
// Also sets how close to the boundary ExpectFills leaves samples out.
constexpr double kTolerance = 0.01;

// One piece that holds the place is enough, since pieces may stand within the bore of others.
// Heights are absolute, as in the list.
bool IsInside(const Outline& outline, double radius, double z) {
  return std::any_of(
      outline.primitives.begin(), outline.primitives.end(), [&](const krCollPrimitive& primitive) {
        const krCollPiece& piece = primitive.GetPiece();
        if (z < piece.z || z > piece.GetTop()) return false;
        const double share = (z - piece.z) / piece.GetHeight();
        // The bore is a cone, so its radius at this height lies between those of its ends: from 2
        // at the bottom to 4 at the top it is 3 halfway up.
        const bool isInBore =
            piece.bore && radius < std::lerp(piece.bore->bottomRadius, piece.bore->topRadius, share);
        return !isInBore && radius <= primitive.GetElement().RadiusInHoehe(z);
      });
}

// Compares the pieces with the region that the profile and the axis enclose, except close to the boundary.
void ExpectFills(const Contour& profile, const krPrimitiveVector& list, double z) {
  // The chords stray from the arcs by far less than the tolerance, so they add next to nothing to
  // the error that is measured.
  const PolyLine sides = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(profile, 1e-4);
  const Outline outline(list);
  const auto box = sides.GetBoundingBox();
  int wrong = 0;
  // Begins below the profile and goes on above and beside it, so that pieces which stick out are
  // found as well as gaps.
  for (double y = box.min.y - 0.437; y < box.max.y + 1; y += 0.1931) {
    // The first column is 0.0317 from the axis. The band left out below is 0.021 wide, so a
    // profile with an edge on the axis is still sampled there.
    for (double x = 0.0317; x < box.max.x + 1; x += 0.1733) {
      const auto location = cadcam::GetPointLocation({x, y}, sides, 2.1 * kTolerance);
      if (location == cadcam::PointLocation::OnBoundary) continue;
      const bool isInside = location == cadcam::PointLocation::Inside;
      // The profile is drawn from its own zero, the pieces stand higher by z. Only the first four
      // places are printed, but all are counted.
      if (IsInside(outline, x, y + z) != isInside && ++wrong < 5)
        ADD_FAILURE() << x << " " << y << " " << isInside;
    }
  }
  EXPECT_EQ(wrong, 0);
}

krPrimitiveVector MakeList() {
  return krPrimitiveVector({kMetric, kTolerance});
}

TEST(Contour2PrimitiveConversion, FillsTheProfile) {
  // The outlines are closed, with the first point repeated at the end, and run from the bottom
  // outwards, up and back. Those with a through hole never touch the axis.
  const struct {
    const char* name;
    std::vector<ProfilePoint> points;
  } cases[] = {
      {"steps", {{0, 0}, {4, 0}, {4, 3}, {7, 5}, {7, 9}, {5, 9}, {5, 12}, {0, 12}, {0, 0}}},
      {"blind hole from above", {{0, 0}, {8, 0}, {8, 6}, {6, 12}, {3, 12}, {2, 5}, {0, 4}, {0, 0}}},
      {"through hole with steps", {{3, 0}, {9, 0}, {9, 12}, {5, 12}, {5, 8}, {2, 7}, {3, 0}}},
      {"lip that hangs down", {{0, 0}, {3, 0}, {3, 8}, {6, 8}, {6, 4}, {9, 2}, {9, 12}, {0, 12}, {0, 0}}},
      {"two lips and a hole",
       {{1, 0},
        {2, 0},
        {2, 9},
        {4, 9},
        {4, 3},
        {5, 3},
        {5, 10},
        {7, 10},
        {7, 1},
        {9, 5},
        {9, 12},
        {1, 12},
        {1, 0}}},
  };
  for (const auto& [name, points] : cases) {
    SCOPED_TRACE(name);
    krPrimitiveVector list = MakeList();
    // The height of 5 shows whether the conversion shifts the pieces; ExpectFills gets the same
    // value.
    krContour2PrimitiveConversion::ConvertPolyline(PolyLine(points), 5, list);
    ExpectFills(Contour(PolyLine(points)), list, 5);
  }
}

Contour::Element MakeLine(const ProfilePoint& a, const ProfilePoint& b) {
  return misc::MakeAutoPointer<cadcam::kr2dLine<double>>(a, b);
}
Contour::Element MakeArc(const ProfilePoint& centre, const ProfilePoint& a, const ProfilePoint& b,
                         bool clockwise) {
  return misc::MakeAutoPointer<cadcam::kr2dArc<double>>(centre, a, b, clockwise);
}

TEST(Contour2PrimitiveConversion, KeepsArcsThatBulgeOutwards) {
  // A ball end, a waist, a ring and a hole behind the waist.
  Contour profile;
  // In turn: the lower quarter of a ball of radius 5, a hollow of radius 3, the outer half of a
  // ring of radius 2, the top face, and a hole of radius 2 down to 6. That hole reaches through
  // the ring into the waist, which is why the last two pieces must have a bore.
  for (const auto& element :
       {MakeArc({0, 5}, {0, 0}, {5, 5}, false), MakeArc({8, 5}, {5, 5}, {8, 8}, true),
        MakeArc({8, 10}, {8, 8}, {8, 12}, false), MakeLine({8, 12}, {2, 12}), MakeLine({2, 12}, {2, 6}),
        MakeLine({2, 6}, {0, 6}), MakeLine({0, 6}, {0, 0})}) {
    profile.AddGeometry(element);
  }
  krPrimitiveVector list = MakeList();
  krContour2PrimitiveConversion::ConvertContour(profile, 3, list);
  const auto& pieces = list.GetPieces();
  // The profile leaves the ball at its widest place, so the sphere must come with a cut.
  EXPECT_TRUE(pieces.front().As<krCollSphere>() && pieces.front().cut);
  EXPECT_TRUE(pieces.back().As<krCollTorus>() && pieces.back().bore);
  EXPECT_TRUE(pieces[pieces.size() - 2].bore);

  // The profile of a ball from a polyline gives a ball again.
  krPrimitiveVector ball = MakeList();
  const Contour half = [] {
    Contour contour;
    contour.AddGeometry(MakeArc({0, 5}, {0, 0}, {5, 5}, false));
    return contour;
  }();
  krContour2PrimitiveConversion::ConvertPolyline(
      cadcam::kr2dGeometryPolygonizer<double>::Polygonize(half, 1e-4), 0, ball);
  // The many short chords have to be recognised as one arc. If they stayed lines, there would be a
  // piece for each.
  ASSERT_EQ(ball.GetPieces().size(), 1u);
  EXPECT_NEAR(ball.GetPieces()[0].GetArc()->radius, 5, kTolerance);

  Contour large;
  // From the lowest point of the circle to its leftmost the long way round, over (8, 5) and (5,
  // 8): 270 degrees, which is more than the side of one piece can be.
  large.AddGeometry(MakeArc({5, 5}, {5, 2}, {2, 5}, false));
  EXPECT_THROW(krContour2PrimitiveConversion::ConvertContour(large, 0, list), misc::krException);
}

// The parts start without lists, so whatever a test finds in them comes from ConvertTool.
krCollToolParts MakeParts() {
  const krCollToolPart part{{}, {kMetric, kTolerance}};
  return {part, part, part, part, part};
}

Outline GetOutline(const krCollToolPart& part) {
  std::vector<krCollPiece> pieces;
  for (const krPrimitiveVector& vector : part.vectors) {
    pieces.insert(pieces.end(), vector.GetPieces().begin(), vector.GetPieces().end());
  }
  return Outline(pieces);
}
Outline GetOutline(const krCollToolParts& parts) {
  std::vector<krCollPiece> pieces;
  for (const krCollToolPart* part :
       {&parts.tip, &parts.cutting, &parts.shoulder, &parts.arbor, &parts.holder}) {
    for (const krCollPrimitive& primitive : GetOutline(*part).primitives)
      pieces.push_back(primitive.GetPiece());
  }
  return Outline(pieces);
}

// Tools of 10 mm with flutes up to 20, a shank of 8 mm from 25, an arbor of 14 mm from 40 and a holder of 30
// mm from 50.
cadcam::krTypedRevolvedTool::Dimensions MakeDimensions() {
  // The arbor starts at the shoulder length of 40 and is 10 long, so the holder starts at 50 and,
  // being 15 long, ends at 65. The tests below rely on these heights.
  return {.units = kMetric,
          .diameter = 10,
          .fluteLength = 20,
          .shoulderLength = 40,
          .holder = cadcam::CreateCylindricalHolder(30, 15, kMetric),
          .arbor = cadcam::CreateCylindricalArbor(14, 10, kMetric),
          .shoulder = cadcam::krShoulderDefinitionExtender(8, 25, kMetric)};
}

TEST(ConvertTool, MillsWithHolder) {
  const auto dimensions = MakeDimensions();
  const auto corner = [](double radius) {
    // The inner function outlives the call and therefore keeps its own copy of the radius. For a
    // radius of 5 at a height of 2 it gives 0 + sqrt(25 - 9) = 4. With a radius of 0 no sampled
    // height lies below the corner, and the flutes are 5 wide throughout.
    return [radius](double z) {
      return z < radius ? 5 - radius + std::sqrt(radius * radius - (radius - z) * (radius - z)) : 5;
    };
  };
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> tool;
    std::function<double(double)> flutes;
    // Compared with the number of lists in the tip: none for a mill without a corner.
    size_t tipPieces;
  } cases[] = {
      {"end mill", misc::MakeAutoPointer<cadcam::krEndMill>(dimensions), [](double) { return 5; }, 0},
      {"bull mill", misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, 2), corner(2), 1},
      {"bull mill without corner", misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, 0), corner(0), 0},
      {"ball mill", misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions), corner(5), 1},
  };
  for (const auto& [name, tool, flutes, tipPieces] : cases) {
    SCOPED_TRACE(name);
    krCollToolParts parts = MakeParts();
    ConvertTool(*tool, parts);
    EXPECT_EQ(parts.tip.vectors.size(), tipPieces);
    EXPECT_EQ(parts.cutting.vectors.size(), 1u);
    const Outline outline = GetOutline(parts);
    // Samples lie halfway between tenths, such as 39.95 and 40.05, so none falls on a height where
    // the radius jumps.
    for (double z = 0.05; z < 70; z += 0.1) {
      // Between the flutes and the shank the radius goes evenly from 5 to 4, which makes 4.5 at
      // 22.5. Above 65 there is nothing, and the outline has to give 0.
      const double radius = z < 20   ? flutes(z)
                            : z < 25 ? 5 - (z - 20) / 5
                            : z < 40 ? 4
                            : z < 50 ? 7
                            : z < 65 ? 15
                                     : 0;
      EXPECT_NEAR(outline.GetRadius(z), radius, 1e-9) << z;
    }
    // The list of the holder must still know the solid it came from, and the height at which that
    // stands.
    EXPECT_EQ(parts.holder.vectors.at(0).GetSolid()->z, 50);
  }
}

// The flutes of every tool are one unbroken side without steps, as wide and as high as the tool says.
TEST(ConvertTool, FlutesOfOtherTools) {
  const auto dimensions = MakeDimensions();
  const misc::krAutoPointer<cadcam::krTool> tools[] = {
      misc::MakeAutoPointer<cadcam::krTaperMill>(),
      misc::MakeAutoPointer<cadcam::krTaperMill>(dimensions, cadcam::krTaperMill::Taper{5, 2}),
      misc::MakeAutoPointer<cadcam::krDoveMill>(),
      misc::MakeAutoPointer<cadcam::krChamferMill>(),
      misc::MakeAutoPointer<cadcam::krChamferMill>(dimensions, cadcam::krChamferMill::Taper{45, 1}, 14),
      misc::MakeAutoPointer<cadcam::krFaceMill>(),
      misc::MakeAutoPointer<cadcam::krSlotMill>(),
      misc::MakeAutoPointer<cadcam::krLolMill>(),
      misc::MakeAutoPointer<cadcam::krDrill>(),
      misc::MakeAutoPointer<cadcam::krCtrDrill>(dimensions, cadcam::krCtrDrill::Shape{118, 60, 4, 5}),
      misc::MakeAutoPointer<cadcam::krReamer>(),
      misc::MakeAutoPointer<cadcam::krConvexTipMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelLensMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelAdvancedMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelTangentMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelTangentMillConicalShaft>(),
      misc::MakeAutoPointer<cadcam::krBarrelTaperMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelBarrSecMill>(),
      misc::MakeAutoPointer<cadcam::krBarrelDProfMill>(),
  };
  for (size_t i = 0; i < std::size(tools); ++i) {
    SCOPED_TRACE(testing::Message() << i << " " << typeid(*tools[i]).name());
    krCollToolParts parts = MakeParts();
    ConvertTool(*tools[i], parts);
    // Cleared only after the conversion, which fills them: what remains is the tip and the flutes.
    parts.holder.vectors.clear();
    parts.arbor.vectors.clear();
    parts.shoulder.vectors.clear();
    const Outline outline = GetOutline(parts);
    const auto box = tools[i]->GetBoundingBox(cadcam::CuttingPart);
    const double step = box.max.z / 4000;
    // Starts with the radius of the first sample, so that the first difference is 0.
    double widest = 0, last = outline.GetRadius(step), largestStep = 0;
    // Stops half a step early, so that rounding can't put a sample on the upper end, where the
    // radius drops to 0.
    for (double z = step; z < box.max.z - step / 2; z += step) {
      const double radius = outline.GetRadius(z);
      EXPECT_GT(radius, 0) << z;
      // Near both ends a flat tip or a face may change the radius quickly, so only the middle nine
      // tenths count.
      if (z > 0.05 * box.max.z && z < 0.95 * box.max.z)
        largestStep = std::max(largestStep, std::abs(radius - last));
      widest = std::max(widest, radius);
      last = radius;
    }
    EXPECT_NEAR(widest, box.max.x, 0.01);
    // Allows slopes up to ten times as wide as high. For flutes 20 high the step is 0.005, so a
    // jump of 0.05 between two samples already fails.
    EXPECT_LT(largestStep, 10 * step);
    // Just above the flutes nothing may be left.
    EXPECT_EQ(outline.GetRadius(box.max.z + step), 0);
  }
}

// Strategies ask with it for the places of a ball's centre.
TEST(ConvertTool, MillsThatEndWithTheirTipAreBalls) {
  krCollToolParts parts = MakeParts();
  // The flutes are 5 long, just the radius, so the tool ends at the centre of its ball.
  ConvertTool(cadcam::krSpherMill({kMetric, 10, 5, 5, cadcam::krHolderDefinition(kMetric),
                                   cadcam::krArborDefinition(kMetric)}),
              parts);
  // At 8, which is 3 above the centre, a ball of radius 5 is sqrt(25 - 9) = 4 wide. The upper half
  // must therefore be there too, though the tool has ended by then.
  EXPECT_NEAR(GetOutline(parts).GetRadius(8), 4, 1e-9);
}

TEST(ConvertTool, RefusesWhatItCantConvert) {
  krCollToolParts parts = MakeParts();
  EXPECT_THROW(ConvertTool(cadcam::krRadMill(), parts), misc::krException);
  EXPECT_THROW(ConvertTool(cadcam::krWireTool(1, 10, kMetric, true), parts), misc::krException);
  // Has to follow the checks above, which need an active part. A tool that can be converted is
  // refused here because of its target, with another type of exception.
  parts.cutting.isActive = false;
  EXPECT_THROW(ConvertTool(cadcam::krEndMill(), parts), krcollCoreException);
}

}  // namespace
}  // namespace cc
