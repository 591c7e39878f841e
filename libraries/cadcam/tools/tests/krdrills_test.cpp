/*
 * Builds drilling, tapping, boring and grinding tools from table rows and compares what they
 * report with the numbers in the row. A valid row pairs a closure that makes the tool with one
 * that reads its values back, and CheckTool runs it. Rows whose shapes contradict themselves go
 * through CodesOf, which yields the error codes. The last two tests start from default-constructed
 * tools, one to switch units and one to read sizes.
 */
#include "cadcam/tools/krdrills.h"

#include "cadcam/tools/tests/revolvedtooldimensions.h"

namespace {

using namespace cadcam;
using namespace cadcam::test;
using Dimensions = krTypedRevolvedTool::Dimensions;
using Corner = krCornerRadiusType;

// Both tap hands share this row and differ in class and first error code alone. The values are
// ordered corner radius, tip angle, thread count; the maker and the reader must keep to that order
// together.
template <class Tap>
ToolCase MakeTapCase(const char* name, int code) {
  return {name,
          {{1}, {90, Kind::Number, {code, 2113}, {0.5, 181}}, {3, Kind::Number}},
          {10, 20, 40, 50},
          [](const Values& v) {
            // The thread count travels as a double like the other values, so it has to be whole:
            // the cast back would cut off a fraction.
            return Tap(MakeDimensionsWithShank(),
                       {.tipAngle = v[1], .cornerRadius = v[0], .threadsNumber = int32_t(v[2])});
          },
          +[](const Tap& tap) {
            // Braces refuse an implicit conversion from int32_t to double, hence the explicit one.
            return Values{tap.GetCornerRadius(), tap.GetTipAngle(), double(tap.GetThreadsNumber())};
          }};
}

TEST(krDrills, AreWhatTheirValuesSay) {
  // The closures below hold these by reference, which works because the table is used up before
  // the test returns.
  const Dimensions plain = MakeDimensions(), shank = MakeDimensionsWithShank();
  const ToolCase cases[] = {
      {"drill",
       {{118, Kind::Number, {2115, 2228}, {0, 180.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krDrill(plain, v[0]); },
       +[](const krDrill& drill) { return Values{drill.GetTipAngle()}; }},
      {"spot drill",
       {{180, Kind::Number, {2118, 2113}, {0.5, 180.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krSpotDrill(shank, v[0]); },
       +[](const krSpotDrill& drill) { return Values{drill.GetTipAngle()}; }},
      {"centre drill",
       {{118, Kind::Number, {2111, 2113}, {0.5}},
        {60, Kind::Number, {2111, 2114}, {0.5, 180.1}},
        {3, Kind::Length, {2111, 2279}, {-0.1, 10.000001}},
        {4}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krCtrDrill(plain, {v[0], v[1], v[2], v[3]}); },
       +[](const krCtrDrill& drill) {
         // The getters follow the order in which the maker uses v[0] to v[3]. Changing one side
         // alone would pair a value with the wrong getter.
         return Values{drill.GetTipAngle(), drill.GetShoulderAngle(), drill.GetTipDiameter(),
                       drill.GetTipLength()};
       }},
      {"countersink with a corner",
       {{1, Kind::Length, {2132, 2117}, {5.1}}, {90, Kind::Number, {2132, 2113}, {0.5, 180.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krCSink(plain, {.tipAngle = v[1], .cornerRadius = v[0]}); },
       +[](const krCSink& sink) { return Values{sink.GetCornerRadius(), sink.GetTipAngle()}; }},
      {"countersink with a flat",
       {{10, Kind::Length, {2132, 2105}, {-0.1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krCSink(plain, {.tipAngle = 90, .bottomDiameter = v[0]}); },
       +[](const krCSink& sink) { return Values{sink.GetBottomDiameter()}; }},
      {"counterbore",
       {},
       {10, 20, 40, 50},
       [&](const Values&) { return krCntrBore(plain); },
       +[](const krCntrBore&) { return Values{}; }},
      {"reamer",
       {{0.2, Kind::Number}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krReamer(plain, v[0]); },
       +[](const krReamer& reamer) { return Values{reamer.GetChamferFactor()}; }},
      MakeTapCase<krTapRH>("right-hand tap", 2120),
      MakeTapCase<krTapLH>("left-hand tap", 2119),
      {"thread tap",
       {{1.5, Kind::Length, {3467, 0}, {0, -1}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krThreadTapTool(shank, v[0]); },
       +[](const krThreadTapTool& tap) { return Values{tap.GetPitchLength()}; }},
      {"bore bar",
       {{1, Kind::Length, {2131, 2024}}, {5, Kind::Number, {2131, 2122}, {0.05, 89.5}}},
       {10, 20, 40, 50},
       [&](const Values& v) { return krBoreBar(plain, {.angle = v[1], .cornerRadius = v[0]}); },
       +[](const krBoreBar& bar) { return Values{bar.GetCornerRadius(), bar.GetTaperAngle()}; }},
      {"pot grinder",
       {{5}, {2}, {3}, {1}},
       {10, 20, 20, 30},
       [&](const Values& v) { return krPotGrinderTool(shank, {v[0], v[1], v[2], v[3]}); },
       +[](const krPotGrinderTool& grinder) {
         const auto& cup = grinder.GetCup();
         return Values{cup.backThickness, cup.rimWidth, cup.wallThickness, cup.rimHeight};
       }},
  };
  for (const ToolCase& row : cases) CheckTool(row);
}

TEST(krDrills, RefuseShapesThatDoNotFitTogether) {
  const Dimensions plain = MakeDimensions();
  // It has a shank, so the zero diameter is the only thing wrong with these dimensions.
  Dimensions nothing = MakeDimensionsWithShank();
  nothing.diameter = 0;
  const struct {
    const char* name;
    // The closure puts off the construction until CodesOf runs it; a tool built directly in the
    // table would throw before the loop starts.
    std::function<void()> make;
    Codes codes;
  } cases[] = {
      {"drill tip above the shoulder", [&] { krDrill(plain, 10); }, {2115, 2112}},
      {"spot drill tip above the shoulder", [&] { krSpotDrill(plain, 10); }, {2118, 2112}},
      {"countersink tip above the shoulder", [&] { krCSink(plain, {.tipAngle = 10}); }, {2132, 2112}},
      {"tap tip above the shoulder", [&] { krTapRH(plain, {.tipAngle = 10}); }, {2120, 2112}},
      {"flat wider than the countersink",
       [&] { krCSink(plain, {.tipAngle = 90, .bottomDiameter = 10 + 1e-9}); },
       {2132, 3465}},
      {"flat and corner", [&] { krCSink(plain, {90, 0.2, Corner::Corner, 0.5}); }, {2132, 3466}},
      {"bore bar that closes", [&] { krBoreBar(plain, {.angle = 14.1}); }, {2131, 2024}},
      {"unknown corner", [&] { krBoreBar(plain, {5, 1, Corner(3)}); }, {2131, 2109}},
      {"counterbore without diameter", [&] { krCntrBore{nothing}; }, {2158, 2105}},
      {"thread tap without diameter", [&] { krThreadTapTool(nothing, 1); }, {3468, 2105}},
      {"pot grinder without diameter", [&] { krPotGrinderTool(nothing, {}); }, {2185, 0}},
  };
  // The tip rows work by height: a tip angle of 10 degrees on a radius of 5 needs 5 / tan(5
  // degrees) = 57.2, more than the shoulder length of 40. The bore bar narrows by 20 * tan(14.1
  // degrees) = 5.02 over its flutes, just past its radius of 5. The counterbore row needs its
  // braces, since krCntrBore(nothing) as a statement would declare a variable.
  for (const auto& row : cases) EXPECT_EQ(CodesOf(row.make), row.codes) << row.name;
}

// The number is a pitch in mm or threads per inch; kept values stay as they are.
TEST(krThreadTapTool, PitchFollowsTheUnits) {
  krThreadTapTool converted, kept;
  // A pitch of 1 mm becomes 25.4 / 1 = 25.4 threads per inch, and the way back gives 25.4 / 25.4 =
  // 1.
  converted.ChangeUnits(kInch);
  EXPECT_EQ(converted.GetPitchTPI(), 25.4);
  converted.ChangeUnits(kMetric);
  EXPECT_EQ(converted.GetPitchTPI(), 1);
  kept.ChangeUnits(kInch, true);
  EXPECT_EQ(kept.GetPitchTPI(), 1);
}

TEST(krDrills, UsualSizes) {
  const struct {
    // The temporaries in the table live as long as the array because braces bind them straight to
    // this reference. A constructor in the struct would end that and leave the references
    // dangling.
    const krTypedRevolvedTool& tool;
    double diameter, flute, shoulder, overall;
  } cases[] = {
      {krDrill(), 8, 50, 80, 90},
      {krSpotDrill(), 1, 1, 1.5, 2},
      {krCtrDrill(), 1, 1, 1.5, 2},
      {krCSink(), 1, 1, 1.5, 2},
      {krCntrBore(), 1, 1, 1.5, 2},
      {krReamer(), 0.2, 1, 1.6, 2},
      {krTapRH(), 1, 1, 1.5, 2},
      {krTapLH(), 1, 1, 1.5, 2},
      {krThreadTapTool(), 10, 20, 40, 50},
      {krBoreBar(), 1, 1, 1.5, 2},
      {krPotGrinderTool(), 350, 125, 125, 135},
  };
  for (const auto& row : cases) {
    // typeid looks through the reference to the actual class, so a failure names the tool that
    // caused it.
    ExpectNear({row.tool.GetToolDiameter(), row.tool.GetFluteLength(), row.tool.GetShoulderLength(),
                row.tool.GetOverallLength()},
               {row.diameter, row.flute, row.shoulder, row.overall}, typeid(row.tool).name());
    EXPECT_FALSE(row.tool.HasShoulderExtension());
  }
  // 2/3 has no exact double, so a few units in the last place are allowed; 0.5 is exact and is
  // compared as such.
  EXPECT_DOUBLE_EQ(krCtrDrill().GetTipDiameter(), 2.0 / 3);
  EXPECT_EQ(krCtrDrill().GetTipLength(), 0.5);
}

}  // namespace
