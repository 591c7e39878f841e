#include <gtest/gtest.h>

#include <functional>

#include "cadcam/tools/kropticdiamondtool.h"
#include "cadcam/tools/krsawingtool.h"
#include "cadcam/tools/krspeedshapetool.h"
#include "cadcam/tools/krwiretool.h"

namespace {

using namespace cadcam;
constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr auto kInch = measures::krUnitsFactory::Inch;
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

unsigned int CodeOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const misc::krException& exception) {
    return exception.GetErrorCode();
  }
  return 0xFFFFFFFF;
}

TEST(krChainSawTool, ChecksAndMeasuresItsBlade) {
  const krHolderDefinition holder = CreateCylindricalHolder(30, 40, kMetric);
  using Blade = krChainSawTool::Blade;
  const std::pair<Blade, unsigned int> wrong[] = {
      {{.cornerRadius = 0}, 2163},   {{.width = kNaN}, 2303},
      {{.thickness = 1e-13}, 2300},  {{.length = -1}, 2304},
      {{.straightLength = 0}, 2305}, {{.secondMode = 0, .straightLength = 501}, 2306},
      {{.upperWidth = kNaN}, 2307}};
  for (const auto& [blade, code] : wrong)
    EXPECT_EQ(CodeOf([&] { krChainSawTool(holder, blade, kMetric); }), code);

  krChainSawTool saw(holder, {.straightLength = 600}, kMetric);
  EXPECT_EQ(saw.GetOverallLength(), 500);
  EXPECT_EQ(saw.GetBoundingBox(HolderPart).min.z, 500);
  saw.ChangeUnits(kInch);
  EXPECT_NEAR(saw.GetBoundingBox(AllParts).max.z * 25.4, 540, 1e-9);
  EXPECT_NEAR(saw.GetBladeThickness() * 25.4, 5, 1e-12);
  EXPECT_EQ(CodeOf([] { krGenericSawingTool().GetFluteLength(); }), 2685u);
}

TEST(krWireTool, HasNothingButItsWire) {
  const krWireTool wire(0.25, 100, kMetric, true);
  EXPECT_EQ(wire.GetFluteLength(), 100);
  EXPECT_EQ(wire.GetPartsLength(NonCuttingPart), 0);
  EXPECT_EQ(CodeOf([&] { wire.GetHolder(); }), 0u);
}

TEST(krOpticDiamondTool, ChecksItsShape) {
  using Shape = krOpticDiamondTool::Shape;
  const krHolderDefinition holder(kMetric);
  const krArborDefinition arbor(kMetric);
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
          const auto p = at.point + along * at.generator;
          const double x[] = {p.x, p.y, p.z, 1};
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
  EXPECT_NEAR(tool.GetBoundingBox(CuttingPart).max.y, 10, 1e-12);
  EXPECT_NEAR(tool.GetBoundingBox(AllParts).max.z, 38, 1e-12);
  tool.ChangeUnits(kInch);
  EXPECT_NEAR(tool.GetBoundingBox(AllParts).max.z * 25.4, 38, 1e-9);
}

}  // namespace
