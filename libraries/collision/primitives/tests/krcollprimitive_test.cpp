/*
 * Checks how a collision piece becomes a primitive whose element gives the radius at a height. The
 * first test calls the functions that choose the element class directly. The next compares the
 * measures of many pieces with a table and then samples their elements to confirm widest radius
 * and bounding box. The rest covers a copied bore and the errors for pieces that can't exist.
 */
#include "collision/primitives/krcollprimitive.h"

#include <gtest/gtest.h>

#include <random>

#include "collision/contact/asytonne.h"
#include "collision/contact/fehler.h"
#include "collision/contact/kegelstumpf.h"
#include "collision/contact/punkt.h"
#include "collision/primitives/krcollcoreexception.h"

namespace cc {
namespace {

using namespace prof;

TEST(CreateElement, ChoosesTheClass) {
  const auto isA = [](const krElement& element, const auto& type) { return typeid(*element) == type; };
  EXPECT_TRUE(isA(CreateConeElement(10, 3, 3, 0), typeid(Zylinder_hoch)));
  EXPECT_TRUE(isA(CreateConeElement(6, 3, 3, 0), typeid(Zylinder_flach)));
  EXPECT_TRUE(isA(CreateConeElement(10, 1, 4, 0), typeid(Konus_links_hoch)));
  EXPECT_TRUE(isA(CreateConeElement(4, 4, 1, 0), typeid(Konus_rechts_flach)));
  // The first three numbers are the arc's centre as radius and height, then its own radius. The
  // ends at 0 and 6 lie 3 off the centre and get the radius -1 + sqrt(25 - 9) = 3, against 4 in
  // the middle.
  EXPECT_TRUE(isA(CreateBarrelElement({-1, 3, 5}, {0, 6}), typeid(AsyTonne)));
  // Over a height of 6 this arc bulges by just 9 / 2e6 = 4.5e-6, little enough to be built as a
  // cylinder of radius 4.
  EXPECT_TRUE(isA(CreateBarrelElement({4 - 1e6, 3, 1e6}, {0, 6}), typeid(Zylinder_flach)));
  EXPECT_THROW(CreateConeElement(10, 0, 3, 0), WerkzeugFehler);
  EXPECT_THROW(CreateBarrelElement({1, 3, 2}, {5, 6}), WerkzeugFehler);
}

// Uncut balls, tori and lenses report their widest radius at both ends. A cut gives the radius of
// the arc where it is cut: the ball of 5 cut from 1 to 2 has sqrt(25 - 16) = 3 below and sqrt(25 -
// 9) = 4 above.
TEST(CollPrimitive, ElementFitsThePiece) {
  const struct {
    const char* name;
    // The last number of a plain barrel is how far the arc's centre lies beyond the axis. With 5
    // and 20 the arc has radius 25: the top at 4 lies sqrt(625 - 576) = 7 above the widest place
    // and the bottom 12 - 7 = 5 below it, which gives sqrt(625 - 25) - 20.
    krCollPiece piece;
    double height, bottom, top, max;
  } cases[] = {
      {"cylinder", {krCollCylinder{3, 8}, 2}, 8, 3, 3, 3},
      {"cone", {krCollCone{1, 4, 5}, 2}, 5, 1, 4, 4},
      {"sphere", {krCollSphere{3}, 1}, 6, 3, 3, 3},
      {"torus", {krCollTorus{3, 1}, 1}, 2, 4, 4, 4},
      {"lens", {krCollLens{5, 6}, 1}, 2, 3, 3, 3},
      {"lens with a flat middle", {krCollLens{5, 8, 1}, 1}, 2, 4, 4, 4},
      {"barrel", {krCollBarrel{6, 4, 5, 0}, 1}, 6, 4, 4, 5},
      {"centre beyond the axis", {krCollBarrel{12, 4, 5, 20}, 1}, 12, std::sqrt(600) - 20, 4, 5},
      {"all but straight", {krCollBarrel{6, 8 - 2.25e-7, 8, 2e7}, 1}, 6, 8, 8, 8},
      {"advanced barrel", {krCollBarrelAdvanced{6, 6, 7, 2, 3}, 1}, 6, 6, 6, 7},
      {"centre above the top",
       {krCollBarrelAdvanced{2, 2 + std::sqrt(24), 7, 2, 3}, 1},
       2,
       6,
       2 + std::sqrt(24),
       2 + std::sqrt(24)},
      {"cut sphere", {krCollSphere{5}, 1, {}, krCollCut{1, 2}}, 1, 3, 4, 4},
      {"cut torus", {krCollTorus{3, 5}, 1, {}, krCollCut{2, 9}}, 7, 7, 6, 8},
      {"cut barrel", {krCollBarrelAdvanced{6, 6, 7, 2, 3}, 1, {}, krCollCut{3, 6}}, 3, 7, 6, 7},
  };
  const krStaticPos position({1, 2, 3}, {0.48, -0.6, 0.64}, {1, 0, 0});
  for (const auto& [name, piece, height, bottom, top, max] : cases) {
    SCOPED_TRACE(name);
    constexpr double kNear = 1e-6;
    EXPECT_NEAR(piece.GetTop(), piece.z + height, kNear);
    EXPECT_NEAR(piece.GetBottomRadius(), bottom, kNear);
    EXPECT_NEAR(piece.GetTopRadius(), top, kNear);
    EXPECT_NEAR(piece.GetMaxRadius(), max, kNear);

    const krCollPrimitive primitive(piece);
    double widest = 0;
    cadcam::kr3dBoundingBox<double> box;
    for (int i = 0; i <= 4000; ++i) {
      const double z = std::lerp(primitive.GetBottom(), primitive.GetTop(), i / 4000.0);
      const double radius = primitive.GetElement().RadiusInHoehe(z);
      widest = std::max(widest, radius);
      const Vektor& axis = position.axis;
      const Vektor middle = position.point + axis * z;
      // A disc across the unit axis reaches radius * sqrt(1 - a * a) along a coordinate whose axis
      // component is a: for y, with a = -0.6, that is 0.8 of the radius.
      const auto across = [&](double along) { return radius * std::sqrt(1 - along * along); };
      const Vektor reach(across(axis.x), across(axis.y), across(axis.z));
      box.Extend(middle - reach);
      box.Extend(middle + reach);
    }
    EXPECT_NEAR(widest, max, kNear);
    EXPECT_LT(Distance(primitive.GetBox(position).min, box.min), 1e-5);
    EXPECT_LT(Distance(primitive.GetBox(position).max, box.max), 1e-5);
  }
}

TEST(CollPrimitive, KeepsItsBoreWhenCopied) {
  std::optional<krCollPrimitive> first(
      krCollPiece{krCollCylinder{5, 10}, 2, krCollOrigin::Side, {}, krCollBore{2, 3}});
  const krCollPrimitive copy = *first;
  // The copied bore has to outlive the primitive it came from; a copy that merely pointed to it
  // would now read destroyed data.
  first.reset();
  const Tippunkt tip({0, 0, 0}, {0, 0, 1});
  // At height 7, half way up the cylinder from 2 to 12, the bore has widened from 2 to 2.5, which
  // lies between the two points.
  const Vektor inside[] = {{2.4, 0, 7}}, wall[] = {{2.6, 0, 7}};
  EXPECT_TRUE(copy.GetHollow()->IsInBohrung(tip, inside));
  EXPECT_FALSE(copy.GetHollow()->IsInBohrung(tip, wall));
}

TEST(CollPrimitive, SaysWhatIsWrong) {
  const auto getMessage = [](const krCollPiece& piece) {
    try {
      krCollPrimitive{piece};
    } catch (const CollCoreException& exception) {
      return std::pair(exception.GetErrorCode(), exception.GetMessage());
    } catch (const misc::krException& exception) {
      return std::pair(exception.GetErrorCode(), exception.GetMessage());
    }
    // Reached when nothing was thrown. None of the expected failures has the code 1, and the u
    // keeps the return types alike, which the lambda needs.
    return std::pair(1u, misc::krstring());
  };
  using Failure = std::pair<unsigned, misc::krstring>;
  const Failure tool(7000, L"Cannot complete operation with specified tool.");
  EXPECT_EQ(getMessage({krCollCone{0, 4, 5}}), tool);
  EXPECT_EQ(getMessage({krCollSphere{-1}}), tool);
  EXPECT_EQ(getMessage({krCollSphere{5}, 0, {}, krCollCut{3, 2}}), tool);
  EXPECT_EQ(getMessage({krCollCylinder{5, 10}, 0, {}, {}, krCollBore{6, 3}}), tool);
  EXPECT_EQ(getMessage({krCollSphere{5}, 0, {}, {}, krCollBore{1, 1}}),
            Failure(7000, L"Hollow tool could not be created."));
  EXPECT_EQ(getMessage({krCollLens{2.9, 6}}), Failure(0, L"Lens radius(0.5 * H) exceed max possible value."));
  EXPECT_EQ(getMessage({krCollLens{5, 6, 4}}), Failure(0, L"Lens flatnessRadius exceed Lens actual radius"));
}

}  // namespace
}  // namespace cc
