// From the meshes of a wheel to the loops of a ball mill round its blades.
#include <gtest/gtest.h>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/tools/krmills.h"
#include "meshtools/krcontour.h"
#include "misc/kropenmpparams.h"
#include "platform/tpengine/impeller/krcontourcreator.h"
#include "platform/tpengine/params/krimpelleroffsetandclearanceparams.h"
#include "platform/tpengine/params/krimpellerparams.h"
#include "platform/tpengine/slicer/createflows.h"
#include "platform/tpengine/slicer/krcollcheck2manifoldtrimesh.h"
#include "platform/tpengine/slicer/krslicer.h"
#include "toolpathstrategies/multiblade/krfinishingcutcreator.h"
#include "toolpathstrategies/multiblade/tests/wheel.h"

namespace {

using namespace RotConfSpace;
using Wheel = test::Wheel;

constexpr double kBallRadius = 3, kTolerance = 0.01;

// Pairs the ball mill with the blades for the collision check. Just the cutting part is switched
// on here, and the other settings of the parts keep their defaults.
cc::krCollOpMeshSet MakeBallAndBlades(const meshtools::krMeshes& blades) {
  constexpr auto kMetric = measures::krUnitsFactory::Units::Metric;
  const cadcam::krSpherMill::Dimensions dimensions{kMetric,
                                                   2 * kBallRadius,
                                                   kBallRadius,
                                                   kBallRadius,
                                                   cadcam::krHolderDefinition(kMetric),
                                                   cadcam::krArborDefinition(kMetric)};
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krCollOpMeshSet meshes(misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions), parts);
  meshes.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, blades), {}, 0);
  return meshes;
}

// The steps depend on each other in this order: the contours give the layer, the slicer fills the
// rays on that layer, CreateSliceFlows works on these rays, and the cut creator turns them into
// cuts for each blade. The cuts are then measured against the blades' meshes and the hub, not
// against the rays, so an error made while slicing shows up as well.
TEST(FinishingLoops, BallsTouchTheirBladeAndStandOnTheirLayer) {
  const Wheel wheel;
  const meshtools::krMeshes blades = wheel.MakeBlades();
  std::map<int, const cadcam::krTMesh<double>*> meshes;
  // The key is the size before the entry is added, so the blades get 0, 1, 2 and so on. The map
  // holds plain pointers, so blades has to outlive their use.
  for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  const distTool::krDistToolMeshPoint distance(meshes);

  krRotaryConfigurationSpaceGeo geo;
  geo.SetFloorContour(krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90)));
  geo.topContour = krContour::FromPoints(wheel.MakeProfile(Wheel::GetTip, wheel.from, wheel.to));
  // The silhouette is in radius and height, so the angle round the z axis drops out: (3, 4, 7)
  // becomes (5, 7).
  for (const Wheel::Point& point : blades[0]->GetPoints())
    geo.bladeSilhouette.AddPoint({std::hypot(point.x, point.y), point.z});
  const auto space =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Wheel::Point(), Wheel::Point(0, 0, 1));

  for (const double offset : {0.0, 5.0, 10.0}) {
    krImpellerLayerInfo info;
    info.SetHubOffset(offset);
    const krContourCreator contours(krImpellerParams(measures::krUnitsFactory::Units::Metric), geo, info,
                                    space, kBallRadius, kTolerance);
    krSlicerParams params;
    params.layer = contours.GetLayerDefinition();
    // The layer has to be set before this, because the check is built on it.
    params.collCheck = misc::MakeAutoPointer<krCollCheck2ManifoldTriMesh>(
        params.layer, MakeBallAndBlades(blades), krOpenMPParams::GetWorkerCount());
    params.toolRadius = kBallRadius;
    params.calcTol = kTolerance;
    params.partSize = 100;
    krRotaryConfigurationSpace rays;
    krSlicer(params).CreateRotaryConfigurationSpace(rays);
    CreateSliceFlows(rays);

    krToolPositionCreator::Layer layer;
    layer.cylCoordSpace = space;
    layer.definition = params.layer;
    layer.contour = contours.GetContour();
    layer.toolRadius = kBallRadius;
    krFinishingCutCreator::Options options;
    options.edgeDistance = kBallRadius;
    krImpellerLayer result;
    krFinishingCutCreator(misc::MakeAutoPointer<krToolPositionCreator>(layer), options)
        .CreateCuts(rays, result);
    // This ends the test if the number of blades is wrong, before the loop below goes into their
    // cuts.
    ASSERT_EQ(result.GetBlades().size(), 5);
    double deepest = 0, highest = 0;
    for (const auto& blade : result.GetBlades()) {
      const krCut& cut = *blade->front()->front();
      // Without positions both gaps would stay at 0 and pass, so a cut has to have more than 50.
      EXPECT_GT(cut.size(), 50);
      for (const auto& position : cut) {
        // At zero the ball just touches, and below zero it cuts in. A centre 2.995 from the
        // nearest blade gives -0.005, which is within the tolerance.
        const double gap = distance.GetDistance(position->GetSphereCenter()) - kBallRadius;
        deepest = std::min(deepest, gap);
        highest = std::max(highest, gap);
        // The floor contour is the hub, so at an offset of 5 the ball's centre has to be 8 away
        // from it.
        EXPECT_NEAR(geo.GetFloorContour()->GetSignedDistance(*space, position->GetSphereCenter()),
                    offset + kBallRadius, 0.05);
        EXPECT_TRUE(position->HasSphereTriangle());
      }
    }
    EXPECT_GT(deepest, -kTolerance) << offset;
    EXPECT_LT(highest, kTolerance) << offset;
  }
}

}  // namespace
