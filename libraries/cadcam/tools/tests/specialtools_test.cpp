/*
 * Checks the less common tools and how tools take over parts that come in other units. One test
 * builds tools from inch parts and reads them in mm. A table goes through CheckTool, which makes,
 * reads, clones and converts the tool of a row and then spoils its values one at a time. The other
 * tests cover what a row can't express: single wrong fields beside defaults, positions of boxes,
 * parts that a tool doesn't have, and the equation of the clearance surface.
 */
#include <gtest/gtest.h>

#include <functional>

#include "cadcam/toolparts/krgenericextrudedtool.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krgenerictool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/kropticdiamondtool.h"
#include "cadcam/tools/krsawingtool.h"
#include "cadcam/tools/krspeedshapetool.h"
#include "cadcam/tools/krwiretool.h"
#include "cadcam/tools/tests/toolcases.h"

namespace {

using namespace cadcam;
using test::kInch, test::kMetric;
// NaN compares false with <= and >=, so a plain range check may let it through; the cases below
// demand a refusal.
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// 0xFFFFFFFF stands for no exception, because 0 is a code that a tool does raise, as the wire test
// shows. CodesOf in toolcases.h takes 0 for none and can't tell the two apart. Exceptions that
// aren't a krException pass through and fail the test.
unsigned int CodeOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const misc::krException& exception) {
    return exception.GetErrorCode();
  }
  return 0xFFFFFFFF;
}

// A holder 2 inch wide and 1 inch high on tools that are given in mm.
TEST(krTool, PartsInOtherUnitsAreConverted) {
  const krHolderDefinition holder = CreateCylindricalHolder(2, 1, kInch);
  const krArborDefinition arbor = CreateCylindricalArbor(0.5, 1, kInch);
  const krTypedRevolvedTool::Dimensions dimensions{
      kMetric, 20, 20, 60, holder, arbor, krShoulderDefinitionExtender(0.5, 2, kInch)};
  const krGenericRevolvedTool::Parts parts{misc::MakeAutoPointer<krHolderDefinition>(holder)};
  const krGenericTool::PlacedParts<krHolderDefinition> placed{
      {misc::MakeAutoPointer<krHolderDefinition>(holder), misc::MakeAutoPointer<krGenericTool::Matrix>()}};
  // The order counts: the checks after the loop cast tools[0] and tools[1] to their concrete
  // types, and a reference cast to a wrong type throws std::bad_cast.
  const misc::krAutoPointer<krTool> tools[] = {
      krEndMill(dimensions).Clone(),
      krLolMill(dimensions).Clone(),
      krGenericSawingTool(holder, 4, kMetric).Clone(),
      krSpeedShapeTool(holder, arbor, {}, kMetric).Clone(),
      krGenericRevolvedTool(parts, kMetric).Clone(),
      krGenericRevolvedTool(holder, arbor, {}, kMetric).Clone(),
      krGenericTool(placed, {}, {}, {}, kMetric).Clone(),
      krGenericExtrudedTool(krCuttingPartDefinition(kMetric), holder, kMetric).Clone(),
  };
  for (const auto& tool : tools) {
    SCOPED_TRACE(typeid(*tool).name());
    // A sawing tool is measured by the holder's own solid, the others by the box of the holder
    // part in the tool.
    const krTool::Box box = dynamic_cast<const krSawingTool*>(tool.Get())
                                ? tool->GetHolder().GetSolidDefinition().GetBoundingBox()
                                : tool->GetBoundingBox(HolderPart);
    // 2 inch are 50.8 mm and 1 inch is 25.4 mm; a holder taken over without conversion would give
    // 2 and 1.
    EXPECT_NEAR(box.GetSizeX(), 50.8, 1e-9);
    EXPECT_NEAR(box.GetSizeZ(), 25.4, 1e-9);
  }
  // The shoulder of 0.5 inch has to arrive as 0.5 * 25.4 = 12.7 mm, here and as the outside
  // diameter below.
  EXPECT_NEAR(dynamic_cast<const krEndMill&>(*tools[0]).GetShoulderDefinitionExtender().GetShoulderDiameter(),
              12.7, 1e-9);
  EXPECT_NEAR(dynamic_cast<const krLolMill&>(*tools[1]).GetOutsideDiameter(), 12.7, 1e-9);
  // The caller's parts stay as they were.
  EXPECT_EQ(parts[0]->GetUnits(), kInch);
  // The lists hold pointers to holders, so a tool that converted them in place would change the
  // caller's objects too.
  EXPECT_EQ(placed[0].first->GetUnits(), kInch);
}

// A row lists values, expected measures, a maker and a reader, and the reader must return the
// values in the order in which the maker takes them. With {5, Kind::Length, {2300, 2302}, {0}} the
// tool is made with 5, and then 0, NaN and both infinities must raise 2300 with 2302 as the cause.
// Values without codes, such as those of the wire, skip the refusals.
TEST(SpecialTools, AreWhatTheirValuesSay) {
  using test::Kind, test::ToolCase, test::Values;
  const krHolderDefinition holder = CreateCylindricalHolder(30, 40, kMetric);
  const krArborDefinition arbor = CreateCylindricalArbor(8, 10, kMetric);
  const ToolCase cases[] = {
      {"chain saw",
       {{20, Kind::Length, {2163, 0}, {0}},
        {100, Kind::Length, {2303, 0}, {0}},
        {5, Kind::Length, {2300, 2302}, {0}},
        {500, Kind::Length, {2304, 0}, {0}},
        {300, Kind::Length, {2305, 0}, {0}},
        {80, Kind::Length, {2307, 0}, {0}}},
       {100, 500, 500, 500},
       [&](const Values& v) {
         // The blade is filled by position. The fixed 0 and 1 are fields that the row doesn't
         // vary, so a new field in Blade shifts what follows it.
         return krChainSawTool(holder, {v[0], 0, 1, v[1], v[2], v[3], v[4], v[5]}, kMetric);
       },
       +[](const krChainSawTool& saw) {
         const auto& blade = saw.GetBlade();
         return Values{blade.cornerRadius, blade.width,          blade.thickness,
                       blade.length,       blade.straightLength, blade.upperWidth};
       }},
      {"wire",
       {{0.25}, {100}},
       {0.25, 100, 100, 100},
       [&](const Values& v) { return krWireTool(v[0], v[1], kMetric, false); },
       +[](const krWireTool& wire) { return Values{wire.GetWireDiameter(), wire.GetWireLength()}; }},
      {"speed shape",
       {{4}, {30}, {1}, {8}, {45, Kind::Number}, {60, Kind::Number}, {50}, {2}},
       {2, 8, 8, 18},
       [&](const Values& v) {
         // The expected overall length of 18 is the conic length 8 plus the arbor's 10.
         return krSpeedShapeTool(holder, arbor, {v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7]}, kMetric);
       },
       +[](const krSpeedShapeTool& tool) {
         const auto& s = tool.GetShape();
         return Values{s.width,      s.length,    s.cornerRadius, s.conicLength,
                       s.conicAngle, s.rampAngle, s.arcRadius,    s.depth};
       }},
      {"optic diamond",
       {{0.5, Kind::Length, {3400, 0}, {0}},
        {60, Kind::Number, {3401, 0}, {0, 90}},
        {25, Kind::Number, {3403, 0}, {-1, 90}},
        {-15, Kind::Number, {3402, 0}, {-90, 90}},
        {4, Kind::Length, {3404, 0}, {0}},
        {2, Kind::Length, {3404, 0}, {0}},
        {1, Kind::Length, {3404, 0}, {0}}},
       {2, 4, 4, 14},
       [&](const Values& v) {
         // The angles are of Kind::Number, so CheckTool expects them unchanged in inch, while the
         // lengths are divided by 25.4. The limits 0 and 90 of the included angle are refused
         // themselves.
         return krOpticDiamondTool(holder, arbor,
                                   {.radius = v[0],
                                    .includedAngle = v[1],
                                    .clearanceAngle = v[2],
                                    .rakeAngle = v[3],
                                    .length = v[4],
                                    .width = v[5],
                                    .thickness = v[6]},
                                   kMetric);
       },
       +[](const krOpticDiamondTool& tool) {
         const auto& s = tool.GetShape();
         return Values{s.radius, s.includedAngle, s.clearanceAngle, s.rakeAngle,
                       s.length, s.width,         s.thickness};
       }},
  };
  // CheckTool is found without a using declaration because its argument type lives in
  // cadcam::test.
  for (const ToolCase& row : cases) CheckTool(row);
}

TEST(krChainSawTool, ChecksAndMeasuresItsBlade) {
  const krHolderDefinition holder = CreateCylindricalHolder(30, 40, kMetric);
  using Blade = krChainSawTool::Blade;
  // Each blade spoils one check and leaves the other fields at their defaults. A thickness of
  // 1e-13 is positive and still refused. CodeOf sees just the outer code, so the cause 2302 from
  // the table doesn't show here.
  const std::pair<Blade, unsigned int> wrong[] = {
      {{.cornerRadius = 0}, 2163},   {{.width = kNaN}, 2303},
      {{.thickness = 1e-13}, 2300},  {{.length = -1}, 2304},
      {{.straightLength = 0}, 2305}, {{.secondMode = 0, .straightLength = 501}, 2306},
      {{.upperWidth = kNaN}, 2307}};
  for (const auto& [blade, code] : wrong)
    EXPECT_EQ(CodeOf([&] { krChainSawTool(holder, blade, kMetric); }), code);

  // A straight length of 600 passes with the default mode, though 501 is refused above with
  // secondMode 0.
  krChainSawTool saw(holder, {.straightLength = 600}, kMetric);
  EXPECT_EQ(saw.GetOverallLength(), 500);
  // The holder starts where the blade of 500 ends; with its height of 40 the whole tool reaches
  // 540, which is checked after the change to inch.
  EXPECT_EQ(saw.GetBoundingBox(HolderPart).min.z, 500);
  saw.ChangeUnits(kInch);
  EXPECT_NEAR(saw.GetBoundingBox(AllParts).max.z * 25.4, 540, 1e-9);
  EXPECT_NEAR(saw.GetBladeThickness() * 25.4, 5, 1e-12);
  // A sawing tool made without values has no flute length to give and raises an error instead of
  // returning 0.
  EXPECT_EQ(CodeOf([] { krGenericSawingTool().GetFluteLength(); }), 2685u);
}

TEST(krWireTool, HasNothingButItsWire) {
  const krWireTool wire(0.25, 100, kMetric, true);
  EXPECT_EQ(wire.GetFluteLength(), 100);
  EXPECT_EQ(wire.GetPartsLength(NonCuttingPart), 0);
  // The code is really 0 here: the call does throw, otherwise CodeOf would return 0xFFFFFFFF.
  EXPECT_EQ(CodeOf([&] { wire.GetHolder(); }), 0u);
}

TEST(krOpticDiamondTool, ChecksItsShape) {
  using Shape = krOpticDiamondTool::Shape;
  const krHolderDefinition holder(kMetric);
  const krArborDefinition arbor(kMetric);
  // The first three shapes are accepted, among them a clearance angle of 0, while -1 is refused.
  // Width and length of 0.5 are positive but have codes of their own, apart from 3404 for zero and
  // NaN.
  const std::pair<Shape, unsigned int> cases[] = {
      {{}, 0xFFFFFFFF},
      {{.clearanceType = krOpticDiamondTool::CT_CYLINDRICAL}, 0xFFFFFFFF},
      {{.clearanceAngle = 0}, 0xFFFFFFFF},
      {{.radius = 0}, 3400},
      {{.includedAngle = 90}, 3401},
      {{.rakeAngle = -90}, 3402},
      {{.clearanceAngle = -1}, 3403},
      {{.width = 0}, 3404},
      {{.length = kNaN}, 3404},
      {{.width = 0.5}, 3407},
      {{.length = 0.5}, 3408}};
  for (const auto& [shape, code] : cases) {
    EXPECT_EQ(CodeOf([&] { krOpticDiamondTool(holder, arbor, shape, kMetric); }), code);
  }
}

// Points of the swept surface fulfil the equation, with and without an offset.
TEST(krOpticDiamondTool, QuadricFitsTheClearanceSurface) {
  for (const auto type : {krOpticDiamondTool::CT_CONICAL, krOpticDiamondTool::CT_CYLINDRICAL}) {
    const krOpticDiamondTool tool(krHolderDefinition{kMetric}, krArborDefinition{kMetric},
                                  {.clearanceType = type}, kMetric);
    for (const double offset : {0.0, 0.1}) {
      const auto quadric = tool.ComputeClearanceQuadric(offset);
      for (const double angle : {-1.0, 0.0, 0.4}) {
        const auto at =
            krOpticDiamondTool::GetClearanceSurfacePoint(tool.GetClearanceSurface(), angle, offset);
        for (const double along : {-0.5, 0.0, 0.3}) {
          // Clearance surfaces of both types are made of straight lines, so moving along the
          // generator must not leave the surface.
          const auto p = at.point + along * at.generator;
          const double x[] = {p.x, p.y, p.z, 1};
          // With x = (p, 1) the sum is the product x * Q * x, which is zero for points on the
          // quadric Q.
          double sum = 0;
          for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j) sum += x[i] * quadric(i, j) * x[j];
          EXPECT_NEAR(sum, 0, 1e-12);
        }
      }
    }
  }
}

TEST(krSpeedShapeTool, LengthsFollowTheUnits) {
  krSpeedShapeTool tool(CreateCylindricalHolder(10, 20, kMetric), CreateCylindricalArbor(5, 10, kMetric),
                        {.width = 4, .conicLength = 8, .conicAngle = 45}, kMetric);
  // Half the width plus the spread of the cone: 4 / 2 + 8 * tan(45°) = 10.
  EXPECT_NEAR(tool.GetBoundingBox(CuttingPart).max.y, 10, 1e-12);
  // Conic length 8, arbor 10 and holder 20 stacked along z give 38.
  EXPECT_NEAR(tool.GetBoundingBox(AllParts).max.z, 38, 1e-12);
  tool.ChangeUnits(kInch);
  EXPECT_NEAR(tool.GetBoundingBox(AllParts).max.z * 25.4, 38, 1e-9);
}

}  // namespace
