// Layers from surfaces that are laid over a blade, instead of slices.
#include "meshtools/blades/krbladespline.h"
#include "params/kr5axparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "toolpathstrategies/multiblade/blend/givenblades.h"
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"

namespace RotConfSpace {

misc::krAutoPointer<meshtools::krBladeSpline> krImpellerMultiLayerCreator::MakeBladeSpline(
    const meshtools::krMeshes& surfaces) const {
  constexpr double kOnContour = 0.005;  // a part of the wheel's size
  const auto shroud = geo_->GetShroudContour() ? geo_->GetShroudContour() : geo_->topContour;
  std::vector<misc::krAutoPointer<krContour>> contours{shroud};
  if (geo_->trailContour) contours.push_back(geo_->trailContour);
  const meshtools::krMeshPointer blade = meshtools::krBladeSpline::PrepareBladeMesh(
      surfaces, contours, *cylCoordSpace_, kOnContour * geo_->GetImpellerSize());
  const auto getLine = [](const krContour& contour) {
    return misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>(contour.ToPolyLine());
  };
  auto spline = misc::MakeAutoPointer<meshtools::krBladeSpline>();
  spline->Build(blade, getLine(*geo_->GetFloorContour()), getLine(*shroud), *cylCoordSpace_,
                ball_.GetRadius() + impellerParams_.GetOffsetAndClearanceParams().GetBladeOffset(),
                params_.GetCutTolerance());
  return spline;
}

void krImpellerMultiLayerCreator::CreateContactBasedLayers(Layers& layers) {
  meshtools::krMeshes surfaces = geo_->GetBladeSurfaces();
  surfaces.insert(surfaces.end(), geo_->fillets.begin(), geo_->fillets.end());
  const auto spline = MakeBladeSpline(surfaces);
  const int count = progression_.layerCount;
  SetLayerCount(count, 5);
  std::vector<krImpellerLayerInfo> infos;  // in the order of machining
  for (int i = 0; i < count; ++i) {
    std::vector<krToolPosition::Point> path;
    const double height = static_cast<double>(i) / count;
    for (const auto& point : spline->CalcToolCenterPath(0, height, meshtools::krBladeSpline::MorphedOffset))
      path.push_back(point.center);
    if (path.size() > 2 && cadcam::Distance(path.front(), path.back()) < 1e-9) path.back() = path.front();
    krImpellerLayerInfo info = describer_.DescribeBlendBetweenLayer(i, count);
    info.givenBlades.push_back(
        MakeBladeAlongCurve(cadcam::kr3dPolyLine<double>(path), krSliceType::AllAroundCounterClockwise));
    infos.insert(infos.begin(), info);
    layers.insert(layers.begin(), CreateLayer(info));
  }
  ConnectHelix([&](int i) { return infos[static_cast<size_t>(i)]; },
               [&](int i) { return describer_.DescribeBlendBetweenTransition(count - i, count); }, layers);
}

}  // namespace RotConfSpace
