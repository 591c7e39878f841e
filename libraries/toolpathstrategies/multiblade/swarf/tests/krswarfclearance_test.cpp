/*
 * Checks that krSwarfClearance leads a ball mill round a ridge between two free places. Two facets
 * meet in an upright edge on the z axis, and the way has places just at x = -5 and 5, where the
 * tool is clear of that edge. Cut turns the way into a pass, whose straight moves are sampled to
 * find how near the tool's axis comes to the edge. The pass must stay in one piece and reach the
 * end of the way.
 */
#include "toolpathstrategies/multiblade/swarf/krswarfclearance.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krmills.h"
#include "engine/job/c5axistool.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

// A fillet's corner may stand out between two places where the tool is free.
TEST(SwarfClearance, TheWayBetweenPlacesIsNoDeeperThanAPartMayDeviate) {
  constexpr double kTolerance = 0.01, kRadius = 3, kHeight = 40;
  const auto units = measures::krUnitsFactory::Metric;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const Point low(0, 0, -kHeight), high(0, 0, kHeight);
  for (const double side : {-1.0, 1.0}) triangles.AddTriangle(low, high, Point(side * kRadius, -kRadius, 0));
  const auto ridge = misc::MakeAutoPointer<cadcam::krTMesh<double>>(units);
  ridge->Assign(triangles);
  RotConfSpace::krWheel wheel;
  wheel.checkedSurfaces[RotConfSpace::krWheel::Blades].mesh =
      misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{ridge});
  kr5axParams params(units);
  params.SetCutTolerance(kTolerance);
  const C5AxisTool tool(cadcam::krSpherMill({units, 2 * kRadius, 20, 60, cadcam::krHolderDefinition(units),
                                             cadcam::krArborDefinition(units)})
                            .Clone());
  const RotConfSpace::krSwarfClearance clearance(params, tool, wheel);
  // At x = 0 the straight way would cut 0.009, 0.017 and 0.025 deep. The first is within the 0.015
  // that the check below grants, the other two need the pass to give way at the ridge.
  for (const double depth : {0.9, 1.7, 2.5}) {
    SCOPED_TRACE(depth);
    std::vector<krSwarfPathPoint> way(2);
    for (const double end : {0.0, 1.0}) {
      krSwarfPathPoint& place = way[static_cast<size_t>(end)];
      place.tool.point = Point(10 * (end - 0.5), kRadius - depth * kTolerance, 0);
      place.tool.axis = Point(0, 0, 1);
      place.reach = kHeight;
      place.way = end;
    }
    const krSwarfPass pass = clearance.Cut(way);
    ASSERT_EQ(pass.pieces.size(), 1);
    EXPECT_EQ(pass.cutWay, 1);
    double nearest = 1e9;
    Point last = pass.pieces.front().front().point;
    for (const cc::krStaticPos& position : pass.pieces.front()) {
      // The first round samples a single point, as last is still the first position; later rounds
      // sample the moves between neighbours.
      for (double share = 0; share <= 1; share += 0.01) {
        const Point place = last * (1 - share) + position.point * share;
        nearest = std::min(nearest, std::hypot(place.x, place.y));
      }
      last = position.point;
    }
    EXPECT_GT(nearest, kRadius - 1.5 * kTolerance);
    EXPECT_LT(nearest, kRadius);
  }
}

}  // namespace
