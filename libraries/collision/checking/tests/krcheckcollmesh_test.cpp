#include "collision/checking/krcheckcollmesh.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/kropticdiamondtool.h"
#include "cadcam/toolshape/krtoolmeshcreator.h"
#include "collision/checking/krcolltoolbuilder.h"
#include "collision/checking/krmovecolltool.h"
#include "collision/checking/krretracttool.h"

namespace cc {
namespace {

using cadcam::krTool;
constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr double kTolerance = 0.01;

krCollToolPartsSettings MakeSettings() {
  const krCollToolPartsSettings::Group group{{kMetric, kTolerance}, {}, true};
  return {group, group, group, group, {{kMetric, kTolerance}}};
}

cadcam::krEndMill MakeMill(const cadcam::krHolderDefinition& holder) {
  return cadcam::krEndMill({kMetric, 4, 10, 15, holder, cadcam::krArborDefinition(kMetric)});
}

class Random {
 public:
  double Draw(double from, double to) { return std::uniform_real_distribution(from, to)(random_); }
  krPoint DrawPoint(double size) { return {Draw(-size, size), Draw(-size, size), Draw(-size, size)}; }

 private:
  std::mt19937 random_{7};
};

// A holder is as good as a mesh of itself.
TEST(CheckCollMesh, AgreesWithTheSolidOfRevolution) {
  const auto holder = cadcam::CreateHolderFromPoints({{3, 0}, {8, 5}, {8, 15}}, kMetric);
  const cadcam::krEndMill mill = MakeMill(holder);
  const auto shell =
      cadcam::krToolMeshCreator::GetMesh(mill, {.tolerance = 0.005, .parts = cadcam::HolderPart});
  auto ownFrame = misc::MakeAutoPointer<cadcam::krTMesh<double>>(shell);
  ownFrame->ChangePoints([](auto& points) {
    for (krPoint& p : points) p.z -= 15;
  });
  const cadcam::krEndMill withMesh =
      MakeMill(cadcam::krHolderDefinition(cadcam::krMeshSolidDefinition(ownFrame)));
  const krCollTool exact = BuildCollTool(mill, MakeSettings(), {}),
                   meshed = BuildCollTool(withMesh, MakeSettings(), {});
  const auto holders = [](const krCollTool& tool) { return tool.GetPrimitives(krCollTool::Holder); };
  ASSERT_EQ(holders(meshed).size(), 1u);

  const CollOptMesh part(
      nullptr, {misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(60, 30, 20, 6))});
  Random random;
  int colliding = 0, moving = 0, pushed = 0;
  for (int i = 0; i < 200; ++i) {
    SCOPED_TRACE(i);
    const krStaticPos start(random.DrawPoint(30), random.DrawPoint(1), {1, 0, 0});
    const krStaticPos end(start.point + random.DrawPoint(20),
                          i % 2 ? start.axis : start.axis + random.DrawPoint(0.5), {1, 0, 0});
    // Surfaces count, and the holder lies wholly inside of none here.
    const bool collides = CheckPosition(part, holders(exact), start);
    const auto retraction = Retract(part, holders(exact), start, {0, 0, 1});
    if (collides && retraction.distance < 0.05) continue;  // they touch at most
    EXPECT_EQ(CheckPosition(part, holders(meshed), start), collides);
    EXPECT_EQ(GetCollidingTriangles(part, holders(meshed), start).empty(), !collides);
    EXPECT_NEAR(Retract(part, holders(meshed), start, {0, 0, 1}).distance, retraction.distance, 0.1);
    pushed += retraction.distance > 0;
    colliding += collides;

    const krDynamicPos move(start, end);
    const std::vector<double> expected = GetCheckInfo(part, holders(exact), move);
    const double way = Distance(start.point, end.point) + 30 * Distance(start.axis, end.axis);
    const double free = GetCollisionFreeFraction(part, holders(exact), move);
    const double found = GetCollisionFreeFraction(part, holders(meshed), move);
    // A contact no deeper than the tolerance may be missed, and one that only grazes is found late.
    const bool isGrazing = expected.size() == 2 && (expected[1] - expected[0]) * way < 2;
    if (isGrazing || expected.size() > 2) continue;
    EXPECT_NEAR(found, free, 1.5 / way);
    EXPECT_EQ(CheckMove(part, holders(meshed), move), free < 1);
    moving += free > 0 && free < 1;
    const std::vector<double> contacts = GetCheckInfo(part, holders(meshed), move);
    EXPECT_NEAR(contacts.empty() ? 0 : contacts.back(), expected.empty() ? 0 : expected.back(), 1.5 / way);
  }
  EXPECT_GT(colliding, 20);
  EXPECT_GT(pushed, 20);
  EXPECT_GT(moving, 10);
}

// A plate below the tool. The insert is a mesh in two parts; grown, it stands lower and keeps its distance.
TEST(CheckCollMesh, OpticDiamond) {
  const cadcam::krOpticDiamondTool diamond(cadcam::CreateCylindricalHolder(6, 10, kMetric),
                                           cadcam::krArborDefinition(kMetric), {.length = 8}, kMetric);
  const double tip =
      cadcam::krToolMeshCreator::GetMesh(diamond, {.tolerance = kTolerance}).GetBoundingBox().min.z;
  krCollToolPartsSettings settings = MakeSettings();
  const krCollTool tool = BuildCollTool(diamond, settings, {});
  settings.cutting.offsets = {0.1, 0.1, 0.1};
  const krCollTool grown = BuildCollTool(diamond, settings, {});

  const cadcam::krTMesh<double> plate({{-9, -9, 0}, {9, -9, 0}, {0, 20, 0}}, {{0, 1, 2}}, kMetric);
  const CollOptMesh part(nullptr, {misc::MakeAutoPointer<cadcam::krTMesh<double>>(plate)});
  const auto at = [&](double height) { return krStaticPos({0, 0, height - tip}, {0, 0, 1}, {1, 0, 0}); };
  EXPECT_EQ(CheckPositionParts(part, tool, at(0.01)), 0u);
  EXPECT_EQ(CheckPositionParts(part, tool, at(-0.01)), 1u << krCollTool::CuttingPart);
  EXPECT_EQ(CheckPositionParts(part, tool, at(-4)), 1u << krCollTool::Shoulder);
  EXPECT_EQ(CheckPositionParts(part, tool, at(-9)), 1u << krCollTool::Holder);
  EXPECT_TRUE(CheckPosition(part, grown.GetPrimitives(), at(0.29)));
  EXPECT_FALSE(CheckPosition(part, grown.GetPrimitives(), at(0.31)));
  const auto landing = MoveAlongVector(part, tool, at(5), {0, 0, -1}, 10);
  EXPECT_FALSE(landing.isFree);
  EXPECT_NEAR(landing.distance, 5, 1e-4);
}

}  // namespace
}  // namespace cc
