#include "toolpathstrategies/multiblade/layers/contactbasedlayers.h"

#include "meshtools/blades/krbladespline.h"
#include "params/kr5axparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "toolpathstrategies/multiblade/blend/givenblades.h"

namespace RotConfSpace {

misc::krAutoPointer<meshtools::krBladeSpline> MakeBladeSpline(const krImpellerTask& task,
                                                              const krPreparedWheel& wheel,
                                                              const meshtools::krMeshes& surfaces) {
  constexpr double kOnContour = 0.005;  // a part of the wheel's size
  const auto shroud = wheel.geo->GetShroudContour() ? wheel.geo->GetShroudContour() : wheel.geo->topContour;
  std::vector<misc::krAutoPointer<krContour>> contours{shroud};
  if (wheel.geo->trailContour) contours.push_back(wheel.geo->trailContour);
  const meshtools::krMeshPointer blade = meshtools::krBladeSpline::PrepareBladeMesh(
      surfaces, contours, *wheel.cylCoordSpace, kOnContour * wheel.geo->GetImpellerSize());
  const auto getLine = [](const krContour& contour) {
    return misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>(contour.ToPolyLine());
  };
  auto spline = misc::MakeAutoPointer<meshtools::krBladeSpline>();
  spline->Build(blade, getLine(*wheel.geo->GetFloorContour()), getLine(*shroud), *wheel.cylCoordSpace,
                task.ball.GetRadius() + task.impellerParams.GetOffsetAndClearanceParams().GetBladeOffset(),
                task.params.GetCutTolerance());
  return spline;
}

void CreateContactBasedLayers(const krImpellerTask& task, const krPreparedWheel& wheel,
                              const krImpellerLayerDescriber& describer, krLayerMaker& maker,
                              krLayerMaker::Layers& layers) {
  meshtools::krMeshes surfaces = wheel.geo->GetBladeSurfaces();
  surfaces.insert(surfaces.end(), wheel.geo->fillets.begin(), wheel.geo->fillets.end());
  const auto spline = MakeBladeSpline(task, wheel, surfaces);
  const int count = wheel.progression.layerCount;
  maker.SetLayerCount(count, 5);
  std::vector<krImpellerLayerInfo> infos;  // in the order of machining
  for (int i = 0; i < count; ++i) {
    std::vector<krToolPosition::Point> path;
    const double height = static_cast<double>(i) / count;
    for (const auto& point : spline->CalcToolCenterPath(0, height, meshtools::krBladeSpline::MorphedOffset))
      path.push_back(point.center);
    if (path.size() > 2 && cadcam::Distance(path.front(), path.back()) < 1e-9) path.back() = path.front();
    krImpellerLayerInfo info = describer.DescribeBlendBetweenLayer(i, count);
    info.givenBlades.push_back(
        MakeBladeAlongCurve(cadcam::kr3dPolyLine<double>(path), krSliceType::AllAroundCounterClockwise));
    infos.insert(infos.begin(), info);
    layers.insert(layers.begin(), maker.CreateLayer(info));
  }
  maker.ConnectHelix([&](int i) { return infos[static_cast<size_t>(i)]; },
                     [&](int i) { return describer.DescribeBlendBetweenTransition(count - i, count); },
                     layers);
}

}  // namespace RotConfSpace
