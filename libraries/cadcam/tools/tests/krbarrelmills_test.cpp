/*
 * Checks the barrel mills and their relatives with curved tips from several sides. Tables build
 * tools from lists of values and read these back, or build shapes that must be refused and compare
 * the error codes. The functions that compute profiles are tested apart from the tools, by the
 * geometry of touching circles, so a wrong centre or tangent point shows without a tool around it.
 * Other tests compare ways to describe one profile, change units, and pin down the sizes of
 * default tools. The tests share no state; the dimensions and the checking helpers come from the
 * included test header.
 */
#include "cadcam/tools/krbarrelmills.h"

#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "mathdef/krangles.h"

namespace {

using namespace cadcam;
using namespace cadcam::test;
using Dimensions = krTypedRevolvedTool::Dimensions;
using Corner = krCornerRadiusType;
using Advanced = krBarrelAdvancedMill;
using mathdef::kDegToRad;

TEST(krBarrelMills, AreWhatTheirValuesSay) {
  const Dimensions plain = MakeDimensions(), shank = MakeDimensionsWithShank();
  // The shoulder has the width of the cone in the row for the tangent barrel below a cone: 8
  // degrees a side over 15 mm widen 10 mm to about 14.22. The angle, the length and this line
  // depend on each other.
  const Dimensions cone = plain.WithShoulder(10 + 30 * std::tan(8 * kDegToRad), 20);
  // In a row, the position of a value is its index in v, and the getters must return the values in
  // the same order. The plus before a getter lambda turns it into a function pointer, from whose
  // type the class of the mill can be deduced. Angles are numbers, the other values are lengths.
  const ToolCase cases[] = {
      {"barrel",
       {{8, Kind::Length, {2167, 2309}, {0}},
        {1, Kind::Length, {2167, 2314}, {31}},
        {30, Kind::Length, {2167, 2313}, {5, -30}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBarrelMill(shank, {v[0], v[1], v[2]}); },
       +[](const krBarrelMill& mill) {
         return Values{mill.GetUpperDiameter(), mill.GetCornerRadius(), mill.GetProfileRadius()};
       }},
      {"advanced barrel",
       {{12, Kind::Length, {2282, 0}, {2}},
        {0.1, Kind::Length, {2167, 2293}, {11}},
        {10, Kind::Length, {2290, 0}, {0}},
        {8, Kind::Length, {2291, 0}, {-0.5}},
        {-2, Kind::Length, {2282, 0}, {-12}}},
       {20, 8 + std::sqrt(95), 40, 50},
       [&](const Values& v) {
         // The diameter and flute length come from the profile, not from the plain dimensions. The
         // arc reaches 12 - 2 = 10 from the axis, so the diameter is 20. An upper diameter of 10
         // is 5 + 2 = 7 from the arc's centre, hence sqrt(144 - 49) = sqrt(95) above it, and the
         // flutes end at 8 + sqrt(95).
         return Advanced(plain, {.profileRadius = v[0],
                                 .cornerRadius = v[1],
                                 .fluteHeight = {0, v[2], kMetric},
                                 .axialPosition = {0, v[3], kMetric},
                                 .radialPosition = {0, v[4], kMetric}});
       },
       +[](const Advanced& mill) {
         // The flute height is read back as the value given, here a diameter, and not as the flute
         // length that results from it.
         return Values{mill.GetProfileRadius(), mill.GetCornerRadius(),
                       mill.GetFluteHeightDefinition().GetValue(), mill.GetAxialDistance(),
                       mill.GetRadialDistance()};
       }},
      {"tangent barrel",
       {{12, Kind::Length, {2298, 0}, {5}}, {1, Kind::Length, {2297, 0}, {5.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBarrelTangentMill(plain, {v[0], v[1]}); },
       +[](const krBarrelTangentMill& mill) {
         return Values{mill.GetProfileRadius(), mill.GetLowerRadius()};
       }},
      {"tangent barrel below a cone",
       {{8, Kind::Number, {2298, 0}},
        {30, Kind::Length, {2298, 0}, {5}},
        {1, Kind::Length, {2297, 0}, {5.1}},
        {15, Kind::Length, {2298, 0}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBarrelTangentMillConicalShaft(cone, {v[0], v[1], v[2], v[3]}); },
       +[](const krBarrelTangentMillConicalShaft& mill) {
         return Values{mill.GetTaperAngle(), mill.GetProfileRadius(), mill.GetLowerRadius(),
                       mill.GetConeLength()};
       }},
      {"barrel taper",
       {{20, Kind::Number, {2122, 0}, {0.05, 89.5}},
        {2, Kind::Length, {2296, 0}, {0}},
        {250, Kind::Length, {2166, 0}, {0}},
        {4, Kind::Length, {3433, 0}, {-0.1}},
        {1, Kind::Length, {3437, 0}, {-0.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBarrelTaperMill(shank, {v[0], v[1], v[2], v[3], v[4]}); },
       +[](const krBarrelTaperMill& mill) {
         return Values{mill.GetTaperAngle(), mill.GetLowerRadius(), mill.GetProfileRadius(),
                       mill.GetUpperRadius(), mill.GetBottomDiameter()};
       }},
      {"barrel section",
       {{8, Kind::Length, {3457, 0}, {0}},
        {0.8, Kind::Length, {3447, 0}, {0}},
        {40, Kind::Length, {3448, 0}, {0}},
        {0.9, Kind::Length, {3449, 0}, {0}},
        {9, Kind::Length, {3450, 0}, {0}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBarrelBarrSecMill(shank, {v[0], v[1], v[2], v[3], v[4]}); },
       +[](const krBarrelBarrSecMill& mill) {
         return Values{mill.GetShaftDiameter(), mill.GetUpperBlendRadius(), mill.GetProfileRadius(),
                       mill.GetLowerBlendRadius(), mill.GetCenterHeight()};
       }},
      {"D-profile",
       {{40, Kind::Length, {3439, 0}, {0}},
        {1, Kind::Length, {3440, 0}, {0}},
        {40, Kind::Length, {3441, 0}, {0}},
        {1, Kind::Length, {3438, 0}},
        {11, Kind::Length, {3438, 0}, {200}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBarrelDProfMill(plain, {v[0], v[1], v[2], v[3], v[4]}); },
       +[](const krBarrelDProfMill& mill) {
         // The flag that is the sixth member of the shape isn't a number to compare, so it keeps
         // its default here; both settings are tried with the profile geometry below.
         return Values{mill.GetUpperProfileRadius(), mill.GetBlendRadius(), mill.GetLowerProfileRadius(),
                       mill.GetLowerProfileCenterDiameter(), mill.GetMaximumDiameter()};
       }},
      {"lens",
       {{1, Kind::Length, {3430, 2163}, {-0.1}}, {10, Kind::Length, {3430, 3432}, {4.9}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBarrelLensMill(plain, v[0], v[1]); },
       +[](const krBarrelLensMill& mill) {
         return Values{mill.GetCornerRadius(), mill.GetConvexTipRadius()};
       }},
      {"convex tip",
       {{1, Kind::Length, {2421, 2163}, {-0.1}},
        {10, Kind::Length, {2421, 2422}, {2.9}},
        {2, Kind::Length, {2421, 2235}, {-0.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krConvexTipMill(plain, {v[0], v[1], v[2]}); },
       +[](const krConvexTipMill& mill) {
         return Values{mill.GetCornerRadius(), mill.GetConvexTipRadius(), mill.GetFlatnessRadius()};
       }},
  };
  for (const ToolCase& row : cases) CheckTool(row);
}

// A circle in the half-profile.
struct Circle {
  // The x is the distance from the tool axis and the y the height above the tip. A centre with
  // negative x lies beyond the axis, which happens when an arc's radius exceeds its largest
  // distance from the axis.
  krTPoint2d<double> centre;
  double radius;
};

// The smaller circle lies in the larger one and touches it there.
void ExpectTouch(const Circle& large, const Circle& small, const krTPoint2d<double>& point) {
  // Circles that touch from within have centres as far apart as their radii differ. The point
  // lying on both circles as well makes it the point of touch. The order of arguments matters:
  // with the circles swapped the difference is negative, and no distance can match it.
  EXPECT_NEAR(Distance(large.centre, small.centre), large.radius - small.radius, 1e-9);
  EXPECT_NEAR(Distance(large.centre, point), large.radius, 1e-9);
  EXPECT_NEAR(Distance(small.centre, point), small.radius, 1e-9);
}

TEST(krBarrelMills, ArcsTouchEachOther) {
  // The arguments are the half diameter, the barrel radius, the corner radius and the height of
  // the barrel's centre.
  const auto barrel = krBarrelMill::ComputeFilletParameters(10, 12, 0.1, 8);
  ExpectTouch({barrel.barrelCentre, 12}, {barrel.cornerCentre, 0.1}, barrel.tangentPoint);
  // The arc must reach 10 from the axis with a radius of 12, so its centre is at 10 - 12 = -2.
  EXPECT_EQ(barrel.barrelCentre, krTPoint2d<double>(-2, 8));
  // The corner meets the flat tip straight below its own centre, where its tangent is level.
  EXPECT_EQ(barrel.bottomPoint, krTPoint2d<double>(barrel.cornerCentre.x, 0));

  // The same profile, given by the centre's distance -2 from the axis in place of the half
  // diameter 10, so both functions must find the same tangent point.
  const auto advanced = Advanced::ComputeFilletParameters(12, 0.1, 8, -2);
  EXPECT_NEAR(Distance(advanced.tangentPoint, barrel.tangentPoint), 0, 1e-12);

  const auto taper = krBarrelTaperMill::ComputeFilletParameters(16, {20, 4, 500, 8, 1});
  const Circle large{taper.mainCentre, 500};
  ExpectTouch(large, {taper.lowerCentre, 4}, taper.lowerTangentPoint);
  ExpectTouch(large, {taper.upperCentre, 8}, taper.upperTangentPoint);
  // A flat of diameter 1 ends at 0.5, and the corner of radius 4 stands on it with its centre 4
  // above the tip.
  EXPECT_EQ(taper.lowerCentre, krTPoint2d<double>(0.5, 4));
  // The upper arc of radius 8 has to reach the half diameter of 16, so its centre falls on the
  // axis: 8 - 8 = 0.
  EXPECT_EQ(taper.upperCentre.x, 0);
  // The main arc also has to pass through the bottom point and through the top at the half
  // diameter, 8.
  for (const auto& point : {taper.bottomPoint, krTPoint2d<double>(8, taper.topHeight)})
    EXPECT_NEAR(Distance(large.centre, point), 500, 1e-9);

  const auto section = krBarrelBarrSecMill::ComputeProfileGeometry(20, 9.5, {16, 0.8, 20, 0.9, 7.25});
  ExpectTouch({section.mainCentre, 20}, {section.upperCentre, 0.8}, section.upperTangentPoint);
  ExpectTouch({section.mainCentre, 20}, {section.lowerCentre, 0.9}, section.lowerTangentPoint);
  // The upper blend ends level with the flutes: 9.5 - 0.8 = 8.7.
  EXPECT_NEAR(section.upperCentre.y, 8.7, 1e-12);
  // The main arc, continued past the blend, meets the shaft of diameter 16 at the top height, 8
  // from the axis.
  EXPECT_NEAR(Distance(section.mainCentre, {8, section.topHeight}), 20, 1e-9);

  const auto even = krBarrelDProfMill::ComputeProfileGeometry(20, 10, {20, 1.9, 20});
  ExpectTouch({even.lowerCentre, 20}, {even.upperCentre, 1.9}, even.lowerTangentPoint);
  ExpectTouch({even.mainCentre, 20}, {even.upperCentre, 1.9}, even.upperTangentPoint);
  // Without a maximum diameter the arc is widest at the tool diameter, level with the flute end: x
  // is 10 - 20 = -10 and y is the flute length 10.
  EXPECT_EQ(even.mainCentre, krTPoint2d<double>(-10, 10));
  // A wider upper arc reaches the tool diameter at its top, which is above the flutes when the flag is set.
  for (const bool isRaised : {false, true}) {
    // For a largest width of 20.4 the centre is at 10.2 - 20 = -9.8, and the arc is 10 from the
    // axis about sqrt(400 - 392.04) = 2.82 above it. Raised, the centre stays at 10 and the top is
    // near 12.82; otherwise the top stays at 10 and the centre drops to about 7.18.
    const auto wide = krBarrelDProfMill::ComputeProfileGeometry(20, 10, {20, 1.9, 20, 0, 20.4, isRaised});
    EXPECT_NEAR(Distance(wide.mainCentre, {10, wide.topHeight}), 20, 1e-9);
    // The flag decides which of the two heights equals the flute length; the other one follows
    // from the arc.
    EXPECT_EQ(isRaised ? wide.mainCentre.y : wide.topHeight, 10);
  }
}

// Each way to say the same profile gives the same one.
TEST(krBarrelAdvancedMill, ResolvesItsDefinitions) {
  // Each definition is a pair of kind and value. The kinds are cast because braces don't allow an
  // int variable to narrow to an unsigned member.
  const auto resolve = [](int flute, double fluteValue, int axial, double axialValue, int radial,
                          double radialValue) {
    const auto p =
        Advanced::ResolveProfileDefinitions({.profileRadius = 12,
                                             .cornerRadius = 0,
                                             .fluteHeight = {uint32_t(flute), fluteValue, kMetric},
                                             .axialPosition = {uint32_t(axial), axialValue, kMetric},
                                             .radialPosition = {uint32_t(radial), radialValue, kMetric}});
    // The order is that of the expected values below, and the radial distance must stay last
    // because one check reads it with back().
    return Values{p.fluteLength,       p.upperDiameter, p.maximumDiameter,
                  p.referenceDiameter, p.axialDistance, p.radialDistance};
  };
  // An upper diameter of 10 is 7 from the centre at -2, so the arc ends sqrt(95) above the centre;
  // flutes of 18 put the centre at about 8.25. At the height of the tip the arc is sqrt(144 -
  // 8.25²) - 2 from the axis, a reference diameter of about 13.42.
  const double axial = 18 - std::sqrt(95), reference = 2 * (std::sqrt(144 - axial * axial) - 2);
  const Values expected{18, 10, 20, reference, axial, -2};
  ExpectNear(resolve(0, 10, 0, axial, 0, -2), expected, "distances");
  ExpectNear(resolve(1, 18, 1, reference, 1, 20), expected, "lengths and diameters");
  // Half of the diameter less the radius gives 5e-13 here, and the exact comparison asks for a
  // plain 0: rounding must not move the centre off the axis.
  EXPECT_EQ(resolve(0, 10, 0, 5, 1, 24 + 1e-12).back(), 0);

  // First an unknown kind 2 in each definition in turn. Then values the arc of radius 12 can't
  // reach: an upper diameter of 25, above 24; flutes of 18 over a centre at 5, 13 higher; a centre
  // 13 above the tip; and a reference diameter of 25.
  const Codes codes[] = {
      CodesOf([&] { resolve(2, 10, 0, 5, 0, 0); }), CodesOf([&] { resolve(0, 10, 2, 5, 0, 0); }),
      CodesOf([&] { resolve(0, 10, 0, 5, 2, 0); }), CodesOf([&] { resolve(0, 25, 0, 5, 0, 0); }),
      CodesOf([&] { resolve(1, 18, 0, 5, 0, 0); }), CodesOf([&] { resolve(0, 10, 0, 13, 0, 0); }),
      CodesOf([&] { resolve(0, 10, 1, 25, 0, 0); })};
  // In the order of the calls above; the index printed on failure leads to the call.
  const int expectedCodes[] = {2289, 2286, 2283, 2287, 2288, 2284, 2285};
  for (int i = 0; i < 7; ++i) EXPECT_EQ(codes[i], Codes{expectedCodes[i]}) << i;
}

// The radii are those of the dimensions, in mm; each definition has units of its own.
TEST(krBarrelAdvancedMill, ConvertsItsDefinitions) {
  // The second shape may start from the first within one declaration, as the first is complete by
  // then. Its inch values are 10 mm and -2 mm, so the comparison holds only while the default
  // definitions of a shape mean the same lengths.
  const Advanced::Shape inMetric{.profileRadius = 12, .cornerRadius = 0.1}, mixed = [&] {
    Advanced::Shape shape = inMetric;
    shape.fluteHeight = {0, 10 / 25.4, kInch};
    shape.radialPosition = {0, -2 / 25.4, kInch};
    return shape;
  }();
  const auto getMeasures = [](const Advanced& mill) {
    return Values{mill.GetToolDiameter(),
                  mill.GetFluteLength(),
                  mill.GetUpperDiameter(),
                  mill.GetRadialDistance(),
                  mill.GetFluteHeightDefinition().GetValue(),
                  mill.GetRadialPositionDefinition().GetValue()};
  };
  Advanced mill(MakeDimensions(), mixed), expected(MakeDimensions(), inMetric);
  ExpectNear(getMeasures(mill), getMeasures(expected), "mm");
  // Goes over pointers so that the mills themselves change; a list of the mills would hold copies.
  for (Advanced* each : {&mill, &expected}) each->ChangeUnits(kInch);
  ExpectNear(getMeasures(mill), getMeasures(expected), "inch");
}

TEST(krBarrelAdvancedMill, FullCornerReachesTheAxis) {
  const Advanced mill(MakeDimensions(), {12, 0, Corner::Full});
  const double c = mill.GetCornerRadius();
  // A full corner has its centre on the axis, at height c because it touches the tip. Being inside
  // the barrel arc and touching it, it is 12 - c away from the arc's centre. The corner radius 0
  // passed in isn't the one the mill reports.
  EXPECT_NEAR(std::hypot(mill.GetRadialDistance(), mill.GetAxialDistance() - c), 12 - c, 1e-12);
}

// The cone of a mill without arguments doesn't widen, and a shoulder may be set to begin elsewhere.
TEST(krBarrelTangentMillConicalShaft, KeepsItsShapeInOtherUnits) {
  const krBarrelTangentMillConicalShaft standard;
  // The shoulder of 14.2 is slightly narrower than the 14.22 that the cone would reach, so the
  // conversion also meets a shank that doesn't fit the cone exactly.
  krBarrelTangentMillConicalShaft changed(MakeDimensions().WithShoulder(14.2, 20), {8, 30, 1, 15});
  // Set after construction, so a conversion that works the base length out anew instead of scaling
  // it would lose the 38.
  changed.SetShoulderBaseLength(38);
  const auto getMeasures = [](const krBarrelTangentMillConicalShaft& mill, double unit) {
    const krShoulderDefinitionExtender& shank = mill.GetShoulderDefinitionExtender();
    // The factor brings lengths in inches back to mm, so both sides are compared on one scale.
    return Values{unit * mill.GetToolDiameter(),        unit * mill.GetFluteLength(),
                  unit * mill.GetReferenceDiameter(),   unit * mill.GetAxialDistance(),
                  unit * mill.GetRadialDistance(),      unit * mill.GetTangentMillFluteLength(),
                  unit * shank.GetShoulderBaseLength(), unit * shank.GetShoulderDiameter()};
  };
  for (const krBarrelTangentMillConicalShaft& mill : {standard, changed}) {
    krBarrelTangentMillConicalShaft converted = mill;
    // Changes a copy, as the original supplies the expected values for both directions.
    converted.ChangeUnits(kInch);
    ExpectNear(getMeasures(converted, 25.4), getMeasures(mill, 1), "inch");
    converted.ChangeUnits(kMetric);
    ExpectNear(getMeasures(converted, 1), getMeasures(mill, 1), "and back");
  }
}

TEST(krBarrelMills, RefuseShapesThatDoNotFitTogether) {
  const Dimensions plain = MakeDimensions(), shank = MakeDimensionsWithShank();
  Dimensions low = plain;
  // Flutes of 4 mm, for the barrel whose arc is too small for its top.
  low.fluteLength = 4;
  // The cast gives a corner type that the mill has to refuse.
  const Advanced::Shape unknown{12, 1, Corner(3)};
  // The mills are built inside functions so that their exceptions arise within CodesOf and not
  // while the table is set up. Many values sit right at a limit of the 10 mm tool: a tip radius of
  // 5.1 is wider than its half, a lens corner of 5 leaves no lens, and a flat radius of 4 equals
  // what a corner of 1 leaves. The section's arc ends at 8 + 9 = 17, below the flutes of 20.
  const struct {
    const char* name;
    std::function<void()> make;
    Codes codes;
  } cases[] = {
      {"barrel narrower than its top", [&] { krBarrelMill(plain, {10.1, 1, 30}); }, {2167, 2312}},
      {"barrel corner above its centre", [&] { krBarrelMill(plain, {8, 14, 30}); }, {2167, 2315}},
      {"barrel centre beyond the top radius", [&] { krBarrelMill(low, {4, 0.5, 2.5}); }, {2167, 2315}},
      {"unknown advanced corner", [&] { Advanced(plain, unknown); }, {2167, 2109}},
      {"tangent tip wider than the tool", [&] { krBarrelTangentMill(plain, {30, 5.1}); }, {2297, 0}},
      {"cone above the shoulder", [&] { krBarrelTangentMillConicalShaft(shank, {1, 30, 1, 36}); }, {2295, 0}},
      {"cone without a shank", [&] { krBarrelTangentMillConicalShaft(plain, {8, 30, 1, 15}); }, {2185, 0}},
      {"taper without whole degrees", [&] { krBarrelTaperMill(plain, {89, 2, 250, 4}); }, {3435, 0}},
      {"section shaft as wide as the tool",
       [&] { krBarrelBarrSecMill(plain, {10, 0.8, 40, 0.9, 9}); },
       {3458, 0}},
      {"section centre above its radius",
       [&] { krBarrelBarrSecMill(plain, {8, 0.8, 8, 0.9, 9}); },
       {2284, 0}},
      {"section flutes above the barrel",
       [&] { krBarrelBarrSecMill(plain, {8, 0.8, 9, 0.8, 8}); },
       {3446, 0}},
      {"D-profile wider than its arc reaches",
       [&] { krBarrelDProfMill(plain, {2, 1, 40, 0, 20}); },
       {3438, 0}},
      {"lens corner up to the axis", [&] { krBarrelLensMill(plain, 5, 10); }, {3430, 3431}},
      {"flat as wide as the tip", [&] { krConvexTipMill(plain, {1, 10, 4}); }, {2421, 2234}},
  };
  for (const auto& row : cases) EXPECT_EQ(CodesOf(row.make), row.codes) << row.name;
}

TEST(krBarrelMills, UsualSizes) {
  // The root is sqrt(11.9² - 2²), the height between the centres of a 12 mm arc that lies 2 mm
  // beyond the axis and a 0.1 mm tip on the axis. Adding the 0.1 by which the tip's centre stands
  // above the tip gives about 11.83.
  const double tangent = std::sqrt(137.61) + 0.1,
               taper = krBarrelTaperMill::GetMinimumFluteLength(16, {20, 4, 500, 8});
  EXPECT_NEAR(taper, 15.65, 0.005);
  const struct {
    // Refers to a temporary made in the braces below, which lives as long as the table because
    // braces initialize the aggregate directly. The reference also keeps the tool's real class,
    // where a member by value would cut it down to the base.
    const krTypedRevolvedTool& tool;
    double diameter, flute, shoulder, overall, shank, base;
  } cases[] = {
      {krBarrelTaperMill(), 16, taper, 30, 60, 16, taper},
      {krBarrelMill(), 20, 18, 30, 60, 10, 18},
      {krBarrelAdvancedMill(), 20, 18, 30, 60, 10, 18},
      {krBarrelTangentMill(), 20, tangent, 30, 60, 20, tangent},
      {krBarrelTangentMillConicalShaft(), 20, tangent, 30, 60, 20, tangent + 10},
      {krBarrelBarrSecMill(), 20, 9.5, 60, 90, 16, 60},
      {krBarrelDProfMill(), 20, 10, 60, 90, 20, 60},
      {krBarrelLensMill(), 10, 20, 40, 50, 10, 20},
      {krConvexTipMill(), 10, 20, 40, 50, 10, 20},
  };
  for (const auto& row : cases) {
    const krShoulderDefinitionExtender& shank = row.tool.GetShoulderDefinitionExtender();
    // The label is the tool's own class, since typeid looks up the dynamic type behind a reference
    // to a polymorphic base.
    ExpectNear({row.tool.GetToolDiameter(), row.tool.GetFluteLength(), row.tool.GetShoulderLength(),
                row.tool.GetOverallLength(), shank.GetShoulderDiameter(), shank.GetShoulderBaseLength()},
               {row.diameter, row.flute, row.shoulder, row.overall, row.shank, row.base},
               typeid(row.tool).name());
    EXPECT_FALSE(row.tool.HasShoulderExtension());
  }
  // A default D-profile mill reports the tool diameter as its maximum diameter.
  EXPECT_EQ(krBarrelDProfMill().GetMaximumDiameter(), 20);
}

}  // namespace
