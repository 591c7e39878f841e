#include "toolpathstrategies/multiblade/layers/contactbasedlayers.h"

#include "meshtools/blades/krbladespline.h"
#include "meshtools/indexedmesh.h"
#include "meshtools/revolved/cutmeshbesidecontour.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "params/kr5axparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "toolpathstrategies/multiblade/blend/givenblades.h"

namespace RotConfSpace {

namespace {

using Space = cadcam::krTCylCoordSpace<double>;

// How far the blade's upper border lies below the shroud at most.
double FindDepthOfBorder(const cadcam::krTMesh<double>& blade, const Space& space, const krContour& hub,
                         const krContour& shroud) {
  const meshtools::IndexedMesh mesh(blade);
  const std::vector<uint32_t> twins = meshtools::FindTwins(mesh);
  double deepest = 0;
  for (uint32_t side = 0; side < twins.size(); ++side) {
    if (twins[side] != meshtools::kNoSide) continue;
    const auto &from = mesh.points[mesh.GetStart(side)],
               &to = mesh.points[mesh.GetStart(meshtools::GetNextSide(side))];
    const double depth = -shroud.GetSignedDistance(space, from);
    if (depth > hub.GetSignedDistance(space, from)) continue;
    // Flanks that aren't joined have borders from the hub to the tips, too.
    const double rise = std::abs(depth + shroud.GetSignedDistance(space, to));
    if (rise < cadcam::Distance(from, to) / 2) deepest = std::max(deepest, depth);
  }
  return deepest;
}

}  // namespace

misc::krAutoPointer<meshtools::krBladeSpline> MakeBladeSpline(const krImpellerTask& task,
                                                              const krWheel& wheel, double layerDistance,
                                                              const meshtools::krMeshes& surfaces) {
  constexpr double kOnContour = 0.005;  // a part of the wheel's size
  constexpr double kExact = 0.2;        // of the tolerance
  const Space& space = *wheel.space;
  const krContour& hub = *wheel.hubContour;
  const auto shroud = wheel.GetTips();
  auto blade = meshtools::krBladeSpline::PrepareBladeMesh(surfaces, {shroud, wheel.trailContour}, space,
                                                          kOnContour * wheel.size);

  // Its borders become the first and the last line of the surface that is laid over it. So it ends at the
  // hub, though it may reach into it, and on the whole way where its upper border is lowest.
  const double tolerance = 0.5 * task.params.GetCutTolerance();
  blade = CutMeshBesideContour(*blade, space, hub, kExact * tolerance);
  const auto getLine = [](const krContour& contour) {
    return misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>(contour.ToPolyLine());
  };
  const auto& offsets = task.impellerParams.GetOffsetAndClearanceParams();
  // The ball keeps clear of the blade between its points, too.
  const double offset = task.ball.GetRadius() + offsets.GetBladeOffset() + tolerance;
  const auto build = [&](double depth) {
    const auto top = krContourUtilities::OffsetContour(shroud, -depth, tolerance);
    auto spline = misc::MakeAutoPointer<meshtools::krBladeSpline>();
    spline->Build(
        CutMeshBesideContour(*blade, space, *krContourUtilities::ReverseContour(top), kExact * tolerance),
        getLine(hub), getLine(*top), space, offset, tolerance,
        task.ball.GetRadius() + offsets.GetHubOffset() - offset);
    return spline;
  };
  const double depth =
      std::min(FindDepthOfBorder(*blade, space, hub, *shroud) + tolerance, 0.5 * layerDistance);
  try {
    return build(depth);
  } catch (const misc::krException&) {
    // Beside the low end of a blade a ball may have room only at its tip.
    return build(0);
  }
}

void CreateContactBasedLayers(const krImpellerTask& task, const krWheel& wheel,
                              const krImpellerLayerProgression& progression,
                              const krImpellerLayerDescriber& describer, krLayerMaker& maker,
                              krLayerMaker::Layers& layers) {
  meshtools::krMeshes surfaces = wheel.blades;
  surfaces.insert(surfaces.end(), wheel.fillets.begin(), wheel.fillets.end());
  const auto spline = MakeBladeSpline(task, wheel, progression.layerDistance, surfaces);
  const int count = progression.layerCount;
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
