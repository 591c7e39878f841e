#include "engine/link/krlinkcollisionutils.h"

#include <gtest/gtest.h>

#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"

namespace {

// Up beside a wall that begins above the holder. Its radius is 15, and its upper end is 90 above the tip.
TEST(krLinkCollisionUtils, HoldersKeepAsMuchOfTheirClearanceAsTheCut) {
  constexpr double kHolderRadius = 15, kHolderEnd = 90;
  const struct {
    const char* name;
    double room, clearance;
    double lowest;  // of the wall, above the place where the way begins
    bool isCut;     // whether a cut ends there
    bool isColliding;
  } cases[] = {
      {"no clearance", 0.1, 0, kHolderEnd + 5, true, false},
      {"more than the clearance", 1.2, 1, kHolderEnd + 5, true, false},
      {"less", 0.8, 1, kHolderEnd + 5, true, true},
      {"less, all the way from a cut", 0.8, 1, 0, true, false},
      {"less, all the way in the air", 0.8, 1, 0, false, true},
      {"the holder itself", -0.1, 1, 0, true, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    cc::krCollOpPartsParams clearances;
    clearances.holderOffsets = {c.clearance, c.clearance};
    krLinkCollisionUtils collisions(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()),
                                    0.0025, clearances);
    const double wall = kHolderRadius + c.room;
    collisions.AddMeshes(
        {misc::MakeAutoPointer<cadcam::krTMesh<double>>(
            std::vector<cadcam::krTPoint3d<double>>{
                {wall, -50, c.lowest}, {wall, 50, c.lowest}, {wall, 0, c.lowest + 500}},
            std::vector{cadcam::krTTriangle<double>(0, 1, 2)}, measures::krUnitsFactory::Metric)},
        -0.01);
    CContour way;
    way.AddTail({{0, 0, 0}, {0, 0, 1}});
    way.AddTail({{0, 0, 60}, {0, 0, 1}});
    way.points.front().markFlag = !c.isCut;
    way.points.back().markFlag = true;
    EXPECT_EQ(collisions.IsCollide(way), c.isColliding);
  }
}

// A flat holder, and a clamp in its way that is marked with either units.
TEST(krLinkCollisionUtils, MeshHoldersMeetClampsInAnyUnits) {
  using measures::krUnitsFactory;
  const auto makeTriangle = [](const std::vector<cadcam::krTPoint3d<double>>& corners,
                               krUnitsFactory::Units units) {
    return misc::MakeAutoPointer<cadcam::krTMesh<double>>(
        corners, std::vector{cadcam::krTTriangle<double>(0, 1, 2)}, units);
  };
  auto dimensions = cadcam::test::MakeDimensions();
  const cadcam::krMeshSolidDefinition holder(
      makeTriangle({{-15, 0, 0}, {15, 0, 0}, {0, 0, 40}}, krUnitsFactory::Metric));
  dimensions.holder = cadcam::krHolderDefinition(holder);
  const auto mill = misc::MakeAutoPointer<cadcam::krEndMill>(dimensions);
  CContour way;
  way.AddTail({{0, 0, 0}, {0, 0, 1}});
  way.AddTail({{0, 0, 20}, {0, 0, 1}});
  way.points.front().markFlag = way.points.back().markFlag = true;
  for (const auto units : {krUnitsFactory::Metric, krUnitsFactory::Inch}) {
    krLinkCollisionUtils collisions(mill, 0.0025);
    collisions.AddMeshes({makeTriangle({{10, -5, 60}, {10, 5, 60}, {10, 0, 90}}, units)}, 1);
    EXPECT_TRUE(collisions.IsCollide(way)) << units;
  }
}

}  // namespace
