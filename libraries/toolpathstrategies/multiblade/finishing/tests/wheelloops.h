// Loops of a ball mill round the blades of a generated wheel, for tests.
#pragma once

#include "cadcam/tools/krmills.h"
#include "engine/slicer/createflows.h"
#include "engine/slicer/krcollcheck2manifoldtrimesh.h"
#include "engine/slicer/krslicer.h"
#include "meshtools/revolved/krcontour.h"
#include "misc/threads/kropenmpparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "toolpathstrategies/multiblade/cuts/krcontourcreator.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "toolpathstrategies/multiblade/finishing/krfinishingcutcreator.h"

namespace RotConfSpace::test {

// The constructor prepares what does not depend on the layer: the blade meshes, the axis, the
// contours and the silhouette. MakeLayer() leaves these alone, so one object can give layers at
// several offsets. Ball radius and tolerance are fixed for the class, because contours, slicer,
// collision check and tool positions must all speak of the same ball.
class WheelLoops {
 public:
  static constexpr double kBallRadius = 3, kTolerance = 0.01;
  static constexpr auto kMetric = measures::krUnitsFactory::Units::Metric;

  explicit WheelLoops(const Wheel& shape) : blades(shape.MakeBlades()) {
    wheel.space =
        misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Wheel::Point(), Wheel::Point(0, 0, 1));
    wheel.hubContour = krContour::FromPoints(shape.MakeProfile(Wheel::GetHub, 0, 90));
    wheel.topContour = krContour::FromPoints(shape.MakeProfile(Wheel::GetTip, shape.from, shape.to));
    // The first blade stands for all of them, so the shape must give at least one. Turning a point
    // into its distance from the axis and its z drops the angle: (3, 4, 10) becomes (5, 10).
    for (const Wheel::Point& point : blades[0]->GetPoints())
      wheel.bladeSilhouette.AddPoint({std::hypot(point.x, point.y), point.z});
  }

  // So far above the hub, with the ball touching the blades.
  krImpellerLayer MakeLayer(double offset) const {
    krImpellerLayerInfo info;
    info.hubOffset = offset;
    const krContourCreator contours(krImpellerParams(kMetric), wheel, info, kBallRadius, kTolerance);
    krSlicerParams params;
    // The collision check is built from this definition, so it has to be set first.
    params.layer = contours.GetLayerDefinition();
    params.collCheck = misc::MakeAutoPointer<krCollCheck2ManifoldTriMesh>(params.layer, MakeBallAndBlades(),
                                                                          krOpenMPParams::GetWorkerCount());
    params.toolRadius = kBallRadius;
    params.calcTol = kTolerance;
    params.partSize = 100;
    krRotaryConfigurationSpace rays;
    // The slicer fills the rays, and the flows are then created on them before the cut creator
    // turns them into cuts. The order of these calls can't be changed.
    krSlicer(params).CreateRotaryConfigurationSpace(rays);
    CreateSliceFlows(rays);

    krToolPositionCreator::Layer layer;
    layer.cylCoordSpace = wheel.space;
    // Positions are made on the same layer definition and contour on which the rays were found;
    // otherwise the cuts would not belong to the sliced surface.
    layer.definition = params.layer;
    layer.contour = contours.GetContour();
    layer.toolRadius = kBallRadius;
    krFinishingCutCreator::Options options;
    options.edgeDistance = kBallRadius;
    krImpellerLayer result;
    krFinishingCutCreator(misc::MakeAutoPointer<krToolPositionCreator>(layer), options)
        .CreateCuts(rays, result);
    return result;
  }

  meshtools::krMeshes blades;
  krWheel wheel;

 private:
  // Pairs the ball mill, 6 across for a radius of 3, with the blades alone. The hub isn't among
  // the meshes: the layer's offset keeps the tool above it.
  cc::krCollOpMeshSet MakeBallAndBlades() const {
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
};

}  // namespace RotConfSpace::test
