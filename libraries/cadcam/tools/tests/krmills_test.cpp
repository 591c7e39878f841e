/*
 * Builds milling cutters from table rows and checks their values, their refusals and the geometry
 * derived from them. Valid rows go through CheckTool and impossible shapes through CodesOf, as
 * closures that make the tool when called. The later tests construct tools directly and compare
 * corner radii, the shank that a tool makes for itself, and a taper's bounding box with formulas
 * worked out by hand. The last one reads the sizes of default-constructed tools.
 */
#include "cadcam/tools/krmills.h"

#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "mathdef/krangles.h"

namespace {

using namespace cadcam;
using namespace cadcam::test;
using Dimensions = krTypedRevolvedTool::Dimensions;
using Corner = krCornerRadiusType;
using mathdef::kDegToRad;

TEST(krMills, AreWhatTheirValuesSay) {
  const Dimensions plain = MakeDimensions(), shank = MakeDimensionsWithShank();
  // A cone that touches the corner circle passes it at the circle's radius.
  const double coneRadius = 4 + 1 / std::cos(30 * kDegToRad) + (20 - 1) * std::tan(30 * kDegToRad);
  // For the taper mill the corner's centre lies at radius 5 - 1 = 4 and height 1, so at the
  // flutes' end the cone has the radius 4 + 1.155 + 10.970 = 16.12, and the row expects twice
  // that. Sphere mill and lollipop list a corner radius of 5 that their makers don't pass on: it
  // follows from the diameter of 10.
  const ToolCase cases[] = {
      {"end mill",
       {},
       {10, 20, 40, 50},
       [&](const Values&) { return krEndMill(plain); },
       +[](const krEndMill&) { return Values{}; }},
      {"bull mill",
       {{2, Kind::Length, {2116, 2163}, {-0.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBullMill(plain, v[0]); },
       +[](const krBullMill& mill) { return Values{mill.GetCornerRadius()}; }},
      {"rad mill",
       {{2}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krRadMill(shank, v[0]); },
       +[](const krRadMill& mill) { return Values{mill.GetCornerRadius()}; }},
      {"sphere mill",
       {{5}},
       {10, 20, 40, 50},
       [&](const Values&) { return krSpherMill(plain); },
       +[](const krSpherMill& mill) { return Values{mill.GetCornerRadius()}; }},
      {"lollipop",
       {{6, Kind::Length, {2316, 2155}}, {5}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krLolMill(plain, v[0]); },
       +[](const krLolMill& mill) { return Values{mill.GetOutsideDiameter(), mill.GetCornerRadius()}; }},
      {"taper mill",
       {{1, Kind::Length, {2126, 2163}, {-0.1}}, {30, Kind::Number, {2126, 2122}, {0.05, 89.5}}},
       {2 * coneRadius, 20, 40, 50},
       [&](const Values& v) { return krTaperMill(shank, {.angle = v[1], .cornerRadius = v[0]}); },
       +[](const krTaperMill& mill) { return Values{mill.GetCornerRadius(), mill.GetTaperAngle()}; }},
      {"chamfer mill",
       {{1, Kind::Length, {2121, 2163}, {-0.1}},
        {45, Kind::Number, {2121, 2122}, {89.5}},
        {16, Kind::Length, {2121, 2147}, {0, -1}}},
       {16, 20, 40, 50},
       [&](const Values& v) { return krChamferMill(shank, {.angle = v[1], .cornerRadius = v[0]}, v[2]); },
       +[](const krChamferMill& mill) {
         // The outside diameter is a separate last argument of the maker, not a member of the
         // taper, but is read back like the rest.
         return Values{mill.GetCornerRadius(), mill.GetTaperAngle(), mill.GetOutsideDiameter()};
       }},
      {"slot mill",
       {{1, Kind::Length, {2124, 2163}, {-0.1}}, {2, Kind::Length, {2124, 2163}, {-0.1}}},
       {10, 20, 20, 30},
       [&](const Values& v) { return krSlotMill(plain, {v[0], v[1]}); },
       +[](const krSlotMill& mill) { return Values{mill.GetCornerRadius(), mill.GetUpperCornerRadius()}; }},
      {"face mill",
       {{1, Kind::Length, {2133, 2123}, {15}},
        {45, Kind::Number, {2133, 2122}, {0.05, 90.1}},
        {16, Kind::Length, {2133, 2123}, {10}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krFaceMill(plain, {.angle = v[1], .cornerRadius = v[0]}, v[2]); },
       +[](const krFaceMill& mill) {
         return Values{mill.GetCornerRadius(), mill.GetTaperAngle(), mill.GetOutsideDiameter()};
       }},
      {"dovetail mill",
       {{1, Kind::Length, {2127, 2163}, {-0.1}}, {10, Kind::Number, {2127, 2122}, {0.05}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krDoveMill(plain, {.angle = v[1], .cornerRadius = v[0]}); },
       +[](const krDoveMill& mill) { return Values{mill.GetCornerRadius(), mill.GetTaperAngle()}; }},
  };
  for (const ToolCase& row : cases) CheckTool(row);
}

TEST(krMills, RefuseShapesThatDoNotFitTogether) {
  // Varies three sizes and leaves the other dimensions as MakeDimensions gives them. The optional
  // shank is 9 wide and starts right where the flutes end, so it adds no fault of its own to a
  // row.
  const auto with = [](double diameter, double flute, double shoulder, bool hasShank = false) {
    Dimensions dimensions = MakeDimensions();
    dimensions.diameter = diameter;
    dimensions.fluteLength = flute;
    dimensions.shoulderLength = shoulder;
    return hasShank ? dimensions.WithShoulder(9, flute) : dimensions;
  };
  const Dimensions plain = MakeDimensions(), shank = MakeDimensionsWithShank();
  Dimensions noArbor = plain;
  // With no neck diameter given, the lollipop row has to take its neck from the arbor, and this
  // one is empty.
  noArbor.arbor = krArborDefinition(kMetric);
  // Every ordered comparison with NaN is false, so a check such as diameter < 0 would let it pass.
  // The rows that use it require a refusal all the same.
  const double kNaN = std::numeric_limits<double>::quiet_NaN();
  // Many rows lie just past a limit. The cone of 90.000004 at 45 degrees needs a height of
  // (90.000004 - 10) / 2 = 40.000002 and the shoulder ends at 40. Slot corners of 1 + 1.5 = 2.5
  // don't fit a disc 2.4 high. A ball of radius 5 meets a neck of radius 4 at height 5 + 3 = 8,
  // above flutes of 4.
  const struct {
    const char* name;
    std::function<void()> make;
    Codes codes;
  } cases[] = {
      {"negative diameter", [&] { krEndMill(with(-1, 20, 40)); }, {2158, 2105}},
      {"diameter that is no number", [&] { krEndMill(with(kNaN, 20, 40)); }, {2158, 2105}},
      {"no diameter, with a shank", [&] { krEndMill(with(0, 20, 40, true)); }, {2158, 2105}},
      {"no diameter, without one", [&] { krEndMill(with(0, 20, 40)); }, {2185, 0}},
      {"no flutes", [&] { krEndMill(with(10, 0, 40)); }, {2158, 2103}},
      {"flutes longer than the shoulder", [&] { krEndMill(with(10, 40.1, 40)); }, {2158, 2103}},
      {"shoulder that is no number", [&] { krTaperMill(with(10, 20, kNaN), {.angle = 5}); }, {2158, 2107}},
      {"shank below the flutes' end", [&] { krEndMill(plain.WithShoulder(9, 19)); }, {2187, 0}},
      {"bull corner beyond the axis", [&] { krBullMill(plain, 5.1); }, {2116, 2117}},
      {"neck wider than the ball", [&] { krLolMill(plain, 11); }, {2316, 2191}},
      {"neck wider than the shank", [&] { krLolMill(shank, 9.5); }, {2316, 2240}},
      {"ball higher than the flutes", [&] { krLolMill(with(10, 4, 40, true), 8); }, {2316, 2241}},
      {"neck as an arbor that isn't there", [&] { krLolMill{noArbor}; }, {2138, 0}},
      {"taper corner beyond the axis",
       [&] { krTaperMill(shank, {.angle = 5, .cornerRadius = 5.1}); },
       {2126, 2117}},
      {"taper angle without a shank", [&] { krTaperMill(plain, {.angle = 0.05}); }, {2122, 0}},
      {"unknown corner of a taper",
       [&] { krTaperMill(shank, {.angle = 5, .cornerRadiusType = Corner(3)}); },
       {2126, 2109}},
      {"cone above the shoulder", [&] { krChamferMill(plain, {.angle = 45}, 90.000004); }, {3423, 0}},
      {"cone without an angle", [&] { krChamferMill(plain, {.angle = 0}, 16); }, {3423, 0}},
      {"cone that narrows", [&] { krChamferMill(shank, {.angle = 45}, 9.99); }, {2121, 2155}},
      {"pointed cone with a corner",
       [&] { krChamferMill(with(0, 20, 40), {45, 0, Corner::Full}, 16); },
       {2121, 2251}},
      {"chamfer corner beyond the axis",
       [&] { krChamferMill(shank, {.angle = 45, .cornerRadius = 12.1}, 20); },
       {2121, 2152}},
      {"slot corners higher than the disc", [&] { krSlotMill(with(10, 2.4, 40), {1, 1.5}); }, {2124, 3424}},
      {"equal slot corners higher than it", [&] { krSlotMill(with(10, 2.4, 40), {1.3, 1.3}); }, {2124, 2125}},
      {"slot corner beyond the axis", [&] { krSlotMill(plain, {1, 5.1}); }, {2124, 2336}},
      {"dovetail that closes", [&] { krDoveMill(shank, {.angle = 45}); }, {2127, 2141}},
  };
  // The chamfer corner of 12.1 is refused because the largest that fits a radius of 5 at 45
  // degrees is 5 / tan(22.5 degrees) = 12.07. The lollipop without an arbor needs braces: with
  // parentheses the statement would declare a variable called noArbor.
  for (const auto& row : cases) EXPECT_EQ(CodesOf(row.make), row.codes) << row.name;
}

TEST(krMills, CornerRadiusFollowsItsType) {
  const Dimensions plain = MakeDimensions();
  Dimensions disc = plain;
  // A disc 4 high lets a full slot corner have a radius of 2, well below the tool radius of 5, so
  // the height sets the limit.
  disc.fluteLength = 4;
  // With no radius given the type reads None. Full ignores the radius of 1 that comes with it and
  // takes half the diameter, 5.
  const krTaperMill sharp(plain, {.angle = 5}), full(plain, {5, 1, Corner::Full});
  EXPECT_EQ(sharp.GetCornerRadiusType(), Corner::None);
  EXPECT_EQ(full.GetCornerRadius(), 5);
  const krChamferMill pointed(plain, {45, 0, Corner::Full}, 20);
  // The outline turns by 45 degrees from the flat into the cone, and a fillet uses up radius *
  // tan(half the turn) of the flat. Using up all 5 gives 5 / tan(22.5 degrees) = 12.07, so a full
  // corner may be larger than the tool's radius.
  EXPECT_NEAR(pointed.GetCornerRadius(), 5 / std::tan(22.5 * kDegToRad), 1e-12);
  const krSlotMill round(disc, {0, 0, Corner::Full}), half(plain, {0, 1}), none(plain, {1, 1, Corner::None});
  EXPECT_EQ(round.GetUpperCornerRadius(), 2);
  // One radius above zero is enough for the type Corner, even if the lower one is zero.
  EXPECT_EQ(half.GetCornerRadiusType(), Corner::Corner);
  // None wins over the radii passed along with it.
  EXPECT_EQ(none.GetUpperCornerRadius(), 0);
  // A dovetail drops the radius for Full instead of working one out.
  EXPECT_EQ(krDoveMill(plain, {5, 1, Corner::Full}).GetCornerRadius(), 0);
}

// The shank goes on as the flutes end; any other one is an extension.
TEST(krMills, ShankIsMadeFromTheShape) {
  const Dimensions plain = MakeDimensions(), shank = MakeDimensionsWithShank();
  const struct {
    const char* name;
    const krTypedRevolvedTool& without;
    const krTypedRevolvedTool& with;
    // The taper's cone goes on to the shoulder, 10 + 2 * 40 * tan(10 degrees) = 24.1, so its shank
    // starts only at 40. The chamfer reaches its width of 16 at 3 / tan(10 degrees) = 17.0, below
    // the flutes' end, so the base stays at 20. The dovetail narrows to 10 - 40 * tan(10 degrees)
    // = 2.9.
    double diameter, base;
  } cases[] = {
      {"end mill", krEndMill(plain), krEndMill(shank), 10, 20},
      {"lollipop", krLolMill(plain), krLolMill(shank, 8), 8, 20},
      {"taper", krTaperMill(plain, {10}), krTaperMill(shank, {10}), 10 + 80 * std::tan(10 * kDegToRad), 40},
      {"chamfer", krChamferMill(plain, {10}, 16), krChamferMill(shank, {10}, 16), 16,
       std::max(20.0, 3 / std::tan(10 * kDegToRad))},
      {"dovetail", krDoveMill(plain, {10}), krDoveMill(shank, {10}), 10 - 40 * std::tan(10 * kDegToRad), 20},
  };
  for (const auto& row : cases) {
    const krShoulderDefinitionExtender& made = row.without.GetShoulderDefinitionExtender();
    EXPECT_NEAR(made.GetShoulderDiameter(), row.diameter, 1e-9) << row.name;
    EXPECT_NEAR(made.GetShoulderBaseLength(), row.base, 1e-9) << row.name;
    // A shank that the tool made itself can be read through the extender but doesn't count as an
    // extension; one that was passed in does.
    EXPECT_FALSE(row.without.HasShoulderExtension()) << row.name;
    EXPECT_TRUE(row.with.HasShoulderExtension()) << row.name;
  }
}

// The flutes end within the corner.
TEST(krMills, ShortTapersAreNarrowerThanTheToolDiameter) {
  Dimensions low = MakeDimensions();
  // The cone would leave a corner of radius 4 only at about height 3.93, far above these flutes.
  low.fluteLength = 1;
  const krTaperMill mill(low,
                         {.angle = 1, .cornerRadius = 4, .cornerRadiusType = krCornerRadiusType::Corner});
  // The angle is 1 degree, so x is kDegToRad itself. The formula follows the cone's line down from
  // the point where it touches the corner: 1 + 3.9994 - 2.9302 * 0.01746 = 4.948 at height 1. The
  // arc itself would give only 1 + sqrt(7) = 3.65 there.
  const double x = kDegToRad, radius = 5 - 4 + 4 * std::cos(x) + (1 - 4 + 4 * std::sin(x)) * std::tan(x);
  EXPECT_NEAR(mill.GetBoundingBox(CuttingPart).max.x, radius, 1e-9);
  EXPECT_LT(radius, 5);
}

TEST(krMills, UsualSizes) {
  const struct {
    // Temporaries bound to this reference by the braces live as long as the table does.
    const krTypedRevolvedTool& tool;
    double diameter, flute, shoulder, overall, shank;
  } cases[] = {
      {krEndMill(), 10, 20, 40, 50, 10},    {krBullMill(), 10, 25, 40, 50, 10},
      {krSpherMill(), 10, 25, 40, 50, 10},  {krRadMill(), 1, 1, 1.5, 2, 1},
      {krFaceMill(), 1, 1, 1.5, 2, 1},      {krTaperMill(), 6, 28, 30, 75, 6 + 60 * std::tan(8 * kDegToRad)},
      {krChamferMill(), 2, 20, 25, 60, 20}, {krSlotMill(), 50, 4, 4, 54, 50},
      {krLolMill(), 10, 10, 40, 50, 6},     {krDoveMill(), 20, 6, 40, 50, 8},
  };
  for (const auto& row : cases) {
    // The default taper shows how the shank column is derived: its cone runs up to the shoulder at
    // 30, which gives 6 + 2 * 30 * tan(8 degrees) = 14.4.
    const krShoulderDefinitionExtender& shank = row.tool.GetShoulderDefinitionExtender();
    ExpectNear({row.tool.GetToolDiameter(), row.tool.GetFluteLength(), row.tool.GetShoulderLength(),
                row.tool.GetOverallLength(), shank.GetShoulderDiameter()},
               {row.diameter, row.flute, row.shoulder, row.overall, row.shank}, typeid(row.tool).name());
  }
}

}  // namespace
