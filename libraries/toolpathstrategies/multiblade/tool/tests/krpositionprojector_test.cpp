/*
 * Checks how far a ball mill gets when it is shifted along its z axis near two flat triangles. A
 * table of starting heights and signed distances runs through one projector, and each result is
 * compared by end height, by whether something was touched, and by the touched point.
 */
#include "toolpathstrategies/multiblade/tool/krpositionprojector.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krmills.h"

namespace {

using RotConfSpace::krPositionProjector;

TEST(krPositionProjector, MovesTheToolAlongItsAxisUntilItTouches) {
  // A floor at 0, and an overhanging one above its larger x.
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle({-200, -100, 0}, {200, -100, 0}, {0, 300, 0});
  triangles.AddTriangle({50, -100, 8}, {250, -100, 8}, {150, 300, 8});
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
  mesh->Assign(triangles);
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krCollOpMeshSet set(cadcam::krSpherMill().Clone(), parts);
  set.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{mesh}), {},
              0.001);
  krPositionProjector projector(set, 0.5);
  struct Case {
    double x, z, distance, end;
    bool touches;
  };
  // A negative distance moves down and is a limit: from 5, -10 ends on the floor at 0, but -2
  // stops at 3 and touches nothing. A start below a surface is lifted onto it even at distance 0,
  // at x = 150 from -1 up to 8.
  const Case cases[] = {
      {0, 5, -10, 0, true},  {0, 5, -2, 3, false},    {0, 5, 0, 5, false},   {0, -1, 0, 0, true},
      {0, -1, -10, 0, true}, {0, 0.5, 3, 0.5, false}, {150, -1, 0, 8, true}, {150, 10, -20, 8, true},
  };
  for (const Case& c : cases) {
    const auto contact = projector.MoveToContact({{c.x, 0, c.z}, {0, 0, 1}, {1, 0, 0}}, c.distance);
    EXPECT_NEAR(contact.position.point.z, c.end, 0.002);
    ASSERT_EQ(contact.touched.has_value(), c.touches);
    if (!c.touches) continue;
    EXPECT_LT(cadcam::Distance(*contact.touched, {c.x, 0, c.end}), 1e-6);
  }
}

}  // namespace
