#include "engine/slicer/krstraightrayprobe.h"

#include <gtest/gtest.h>

#include "cadcam/shapes/krmeshfactory.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/slicer/krplanelayerdefinition.h"

namespace RotConfSpace {

namespace {

// A shaft of radius 20 along x, from 0 to 100, with a groove a little wider than the mill, which has a
// diameter of 10. The layer holds the axis, v runs along z.
krStraightRayProbe MakeProbe() {
  const cadcam::kr2dPolyLine<double> profile{{0, 20}, {40, 20}, {40, 12}, {50.2, 12}, {50.2, 20}, {100, 20}};
  const auto shaft = misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::krMeshFactory::CreateRevolvedMesh(
      measures::krUnitsFactory::Metric, profile, 0.001, cadcam::krRevolutionAxis::X));
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::CollOperation operation(measures::krUnitsFactory::Metric,
                              misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{shaft}), parts,
                              0.01);
  operation.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  cadcam::krTPoint3d<double> toolAxis(0, 0, 1);
  return {misc::MakeAutoPointer<krPlaneLayerDefinition>(shaft->GetBoundingBox(), cadcam::krTPoint3d<double>(),
                                                        cadcam::krTPoint3d<double>(0, -1, 0),
                                                        cadcam::krTPoint3d<double>(1, 0, 0), toolAxis),
          operation,
          {}};
}

}  // namespace

TEST(krStraightRayProbe, SeesNarrowGaps) {
  krStraightRayProbe probe = MakeProbe();
  const double places[] = {-5, 45, 45.2, 105};
  // Also where the ray begins and ends just where the tool touches the shaft.
  for (const double reach : {20.0, 5.0}) {
    const auto ends = probe.FindEnds(15, -reach, 100 + reach, {});
    ASSERT_EQ(ends.size(), std::size(places));
    for (size_t i = 0; i < ends.size(); ++i) {
      EXPECT_NEAR(ends[i].u, places[i], 0.01);
      EXPECT_EQ(ends[i].opens, i % 2 == 0);
    }
  }
  EXPECT_TRUE(probe.Collides(44.9, 15));
  EXPECT_FALSE(probe.Collides(45.1, 15));
  EXPECT_TRUE(probe.FindEnds(21, -20, 120, {}).empty());
}

}  // namespace RotConfSpace
