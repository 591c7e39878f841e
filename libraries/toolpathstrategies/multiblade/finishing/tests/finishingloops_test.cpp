// From the meshes of a wheel to the loops of a ball mill round its blades.
#include <gtest/gtest.h>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "toolpathstrategies/multiblade/finishing/tests/wheelloops.h"

namespace {

using namespace RotConfSpace;
using test::WheelLoops;

TEST(FinishingLoops, BallsTouchTheirBladeAndStandOnTheirLayer) {
  const WheelLoops loops{test::Wheel()};
  // The distance object gets raw pointers, so the loops that own the blade meshes have to outlive
  // it. The keys are simply 0, 1, 2 and so on in the order of the blades.
  std::map<int, const cadcam::krTMesh<double>*> meshes;
  for (const auto& blade : loops.blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  const distTool::krDistToolMeshPoint distance(meshes);

  for (const double offset : {0.0, 5.0, 10.0}) {
    krImpellerLayer layer = loops.MakeLayer(offset);
    ASSERT_EQ(layer.GetBlades().size(), 5);
    double deepest = 0, highest = 0;
    for (const auto& blade : layer.GetBlades()) {
      const krCut& cut = *blade->front()->front();
      EXPECT_GT(cut.size(), 50);
      for (const auto& position : cut) {
        // Distance from the ball's surface to the nearest blade: below zero the ball cuts in,
        // above zero it leaves a gap. Both extremes start at 0 and collect over all blades of the
        // layer, so one bad position fails the check after the loop.
        const double gap = distance.GetDistance(position->GetSphereCenter()) - WheelLoops::kBallRadius;
        deepest = std::min(deepest, gap);
        highest = std::max(highest, gap);
        // The hub distance is taken at the ball's centre, so the radius comes on top of the
        // layer's offset.
        EXPECT_NEAR(
            loops.wheel.hubContour->GetSignedDistance(*loops.wheel.space, position->GetSphereCenter()),
            offset + WheelLoops::kBallRadius, 0.05);
        EXPECT_TRUE(position->HasSphereTriangle());
      }
    }
    EXPECT_GT(deepest, -WheelLoops::kTolerance) << offset;
    EXPECT_LT(highest, WheelLoops::kTolerance) << offset;
  }
}

}  // namespace
