/*
 * Checks how tools are told apart, cast to a family and measured for their corner radius.
 * krToolFinder turns a tool into numbers for type and family, krToolCaster gives back the same
 * object under another class or throws, and krToolRadiusCalculator picks the radius that fits the
 * kind of tool or raises an error.
 */
#include "cadcam/tools/krtoolfinder.h"

#include <gtest/gtest.h>

#include <set>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/tools/krtoolradiuscalculator.h"
#include "cadcam/tools/krvisittool.h"
#include "cadcam/tools/tests/toolcases.h"

namespace cadcam {
namespace {

using misc::MakeAutoPointer;
using test::kMetric;
using Tool = misc::krAutoPointer<krTool>;

// As hosts have them that keep something of their own with a tool.
struct HostMill : krEndMill {
  // The extra member makes this a class of its own, yet the finder has to report the type of
  // krEndMill, 10.
  int place = 7;
};

TEST(ToolFinder, TellsKindsApart) {
  // The two wires differ in the last flag alone, and that changes the type from 44 to 41.
  const krWireTool wire(1, 2, kMetric, false), endlessWire(1, 2, kMetric, true);
  const krCntrBore bore;
  const krGenericRevolvedTool revolved;
  const krGenericTool generic;
  const krContourTurningTool insert(kMetric);
  const krGenericSawingTool saw;
  const HostMill hostMill;
  const struct {
    // These refer to the locals above, which have to outlive the table.
    const krTool& tool;
    int32_t type, family;
    bool isTyped;
  } cases[] = {{wire, 44, 2, true},      {endlessWire, 41, 2, true}, {bore, 8, 0, true},
               {revolved, 30, 0, false}, {generic, 45, 20, false},   {insert, 49, 1, true},
               {saw, 42, 3, false},      {hostMill, 10, 0, true}};
  for (const auto& c : cases) {
    const krToolFinder finder(c.tool);
    EXPECT_EQ(finder.GetToolType(), c.type);
    EXPECT_EQ(finder.GetToolFamily(), c.family) << c.type;
    EXPECT_EQ(finder.IsTypedTool(), c.isTyped) << c.type;
    // Family 0 means revolved and 2 means wire, so the static questions must agree with the
    // numbers of the finder.
    EXPECT_EQ(krToolFinder::IsRevolvedTool(c.tool), c.family == 0) << c.type;
    EXPECT_EQ(krToolFinder::IsWireTool(c.tool), c.family == 2) << c.type;
  }
}

TEST(ToolCaster, GivesTheFamilyOrRaises) {
  const Tool mill = MakeAutoPointer<krEndMill>(), stack = MakeAutoPointer<krGenericRevolvedTool>();
  // Comparing addresses shows that the cast hands back the tool itself and no copy.
  EXPECT_EQ(&krToolCaster::Cast<krTypedRevolvedTool>(*mill), mill.Get());
  const auto shared = krToolCaster::Cast<krRevolvedTool>(stack);
  EXPECT_EQ(shared.Get(), stack.Get());
  // The cast pointer shares ownership: stack and shared make two.
  EXPECT_EQ(stack.GetRefCount(), 2);
  // An empty pointer stays empty and doesn't throw; only a tool of the wrong class does.
  EXPECT_FALSE(krToolCaster::Cast<krTypedExtrudedTool>(Tool()));
  EXPECT_THROW(krToolCaster::Cast<krTypedRevolvedTool>(*stack), misc::krException);
  EXPECT_THROW(krToolCaster::Cast<krTypedExtrudedTool>(mill), misc::krException);
  EXPECT_THROW(krToolCaster::Cast<krWireTool>(*mill), misc::krException);
}

TEST(ToolRadiusCalculator, FindsTheCuttingCorner) {
  const auto getRadius = [](const krTool& tool) { return krToolRadiusCalculator::GetCornerRadius(tool); };
  EXPECT_EQ(getRadius(krEndMill()), 0);
  EXPECT_EQ(getRadius(krChainSawTool()), 20);
  EXPECT_EQ(getRadius(krBarrelTaperMill()), 4);
  EXPECT_EQ(getRadius(krBarrelTangentMill()), 0.1);
  const krSpherMill ball;
  EXPECT_EQ(getRadius(ball), ball.GetToolDiameter() / 2);
  const krRoundTurningTool round(kMetric);
  EXPECT_EQ(getRadius(round), round.GetDiameter() / 2);
  for (const Tool& tool :
       {Tool(MakeAutoPointer<krDrill>()), Tool(MakeAutoPointer<krWireTool>()),
        Tool(MakeAutoPointer<krBarrelDProfMill>()), Tool(MakeAutoPointer<krSpeedShapeTool>())}) {
    try {
      getRadius(*tool);
      // Reached only if nothing was thrown. The failure isn't fatal, so the remaining tools still
      // get their turn.
      ADD_FAILURE();
    } catch (const krcadcamException& exception) {
      EXPECT_EQ(exception.GetErrorCode(), 2020);
    }
  }
}

TEST(ToolRadiusCalculator, MeasuresTheCornerOfAnOutline) {
  const auto getRadius = [](const kr2dContour<double>& insert) {
    // Borrows the holder of a usual tool, so that only the insert's outline varies.
    const krContourTurningTool usual(kMetric);
    return krToolRadiusCalculator::GetCornerRadius(krContourTurningTool(usual.GetHolder(), insert, 3));
  };
  kr2dContour<double> circle, corner;
  circle.AddGeometry(MakeAutoPointer<kr2dArc<double>>(krTPoint2d<double>(0, 0), 4, 0, 360));
  // A full circle has no corner to measure, hence 0 and not its radius of 4.
  EXPECT_EQ(getRadius(circle), 0);
  corner.AddGeometry(MakeAutoPointer<kr2dArc<double>>(krTPoint2d<double>(0, 0), krTPoint2d<double>(-0.8, 0),
                                                      krTPoint2d<double>(0, -0.8), false));
  // Goes on from the arc's end at (0, -0.8) and returns to its start at (-0.8, 0), which closes
  // the outline around one rounded corner.
  const kr2dPolyLine<double> rest{{0, -0.8}, {10, -0.8}, {10, 10}, {-0.8, 10}, {-0.8, 0}};
  corner.AppendContour(kr2dContour<double>(rest));
  EXPECT_NEAR(getRadius(corner), 0.8, 1e-15);
  // The triangle is closed but has no arc at all, and that is an error rather than a radius of 0.
  EXPECT_THROW(getRadius(kr2dContour<double>(kr2dPolyLine<double>{{0, 0}, {5, 0}, {5, 5}, {0, 0}})),
               misc::krException);
}

}  // namespace
}  // namespace cadcam
