/*
 * Turns the mesh of a blade into smooth surfaces and takes paths of ball centres from them. Build
 * orients and cleans the mesh, slices it between hub and shroud, fits surfaces to the cuts and
 * wraps each for a ball of the given offset. The path methods pick one of the wrapped surfaces and
 * use the offset and tolerance stored along with them, so they return nothing until surfaces have
 * been built or read.
 */
#include "meshtools/blades/krbladespline.h"

#include <algorithm>

#include "meshtools/blades/bladeslicing.h"
#include "meshtools/blades/convertcutstosplines.h"
#include "meshtools/cleanblademesh.h"
#include "meshtools/orientmesh.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "meshtools/revolved/removemeshesoncontoursurface.h"
#include "meshtools/splitintosmoothregions.h"

namespace meshtools {

krMeshPointer krBladeSpline::PrepareBladeMesh(
    const krMeshes& meshes, const std::vector<misc::krAutoPointer<RotConfSpace::krContour>>& contours,
    const cadcam::krTCylCoordSpace<double>& space, double tolerance) {
  constexpr double kMostAngleDegrees = 45;
  KR_ASSERT(!meshes.empty());
  krMeshes regions = SplitMeshesIntoSmoothRegions(meshes, kMostAngleDegrees);
  // Each contour filters what the one before has left, region by region, which is why the mesh is
  // split first.
  for (const auto& contour : contours)
    regions = RotConfSpace::RemoveMeshesOnContourSurface(regions, space, *contour, tolerance);
  KR_ASSERT(!regions.empty());
  // The first region is copied because Append changes its target, and the region may be shared
  // with the caller.
  auto result = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*regions.front());
  for (size_t i = 1; i < regions.size(); ++i) result->Append(*regions[i]);
  return result;
}

void krBladeSpline::Build(const krMeshPointer& blade, const Contour& hub, const Contour& shroud,
                          const cadcam::krTCylCoordSpace<double>& space, double offset, double cutTolerance,
                          double extraAboveHub) {
  // A cut tolerance of 0.01 gives 0.001 here, for slices, offset and paths; only orienting the
  // mesh and fitting the surfaces use the full value.
  const double tolerance = 0.1 * cutTolerance;
  const auto prepared = CreateOpenMesh(OrientPatches(*blade, cutTolerance), false);
  // A fine mesh is cleaned with care.
  const double meshTolerance =
      std::min(10 * krSplineSurfacePolylineCalculator::CalcMeanEdgeSagitta(*prepared), tolerance);
  // With a mean sagitta of 0.00002 and a tolerance of 0.001, the triangles are cleaned to 0.0002.
  CleanTriangles(*prepared, meshTolerance);
  FixBoundaryNormals(*prepared, std::sqrt(10.0) * meshTolerance);

  const krRotarySliceNoToolResult cuts = SliceBlade({blade, prepared, space, hub, shroud, tolerance});
  if (cuts.Layers.empty()) return;
  // A copy, so that the extra distance raises only the ground for the ball; the slices above were
  // made with the hub itself.
  cadcam::kr2dPolyLine<double> ground = *hub;
  if (extraAboveHub != 0) {
    using RotConfSpace::krContour;
    ground = RotConfSpace::krContourUtilities::OffsetContour(krContour::FromPolyLine(ground), extraAboveHub,
                                                             tolerance)
                 ->ToPolyLine();
  }
  std::vector<krWrappedSplines> splines;
  for (const auto& spline : ConvertCutsToSplines(cuts, {.tolerance = cutTolerance}))
    splines.push_back(WrapSurfaceSpline(spline, {space, offset, ground, tolerance}));
  // The members change only after every surface is made, so an exception further up leaves the
  // former surfaces with their own offset and tolerance.
  splines_ = std::move(splines);
  offset_ = offset;
  tolerance_ = tolerance;
}

krBladeSpline::Path krBladeSpline::CalcToolCenterPath(size_t spline, double v, OffsettingType type) const {
  if (splines_.empty()) return {};
  const krWrappedSplines& surfaces = splines_.at(spline);
  switch (type) {
    // Here v is a share of what lies above the lowest place: where the limit is 0.2, a v of 0.5
    // means 0.6 on the surface below.
    case MorphedOffset:
      return krSplineSurfacePolylineCalculator::Calculate(*surfaces.lowSphTransSpline, offset_, v,
                                                          tolerance_);
    case ConstantOffset:
      return krSplineSurfacePolylineCalculator::Calculate(*surfaces.constTransSpline, offset_, v, tolerance_);
  }
  throw misc::krException(0,
                          L"meshtools::krBladeSpline::CalcToolCenterPath: "
                          L"Unknown OffsettingType given for toolpath calculation");
}

krBladeSpline::Path krBladeSpline::CalcHelicalToolCenterPath(size_t spline, uint64_t turns,
                                                             bool startsOpposite, bool isReversed) const {
  if (splines_.empty()) return {};
  // The helix stands on the limited surface, so its turns keep above the lowest place of the ball.
  // Its path is the line at v = 0, which the transformation winds around the blade.
  const krUVTransformedSpline helix(splines_.at(spline).lowSphTransSpline,
                                    krHelicalUVTransformation(turns, startsOpposite, isReversed));
  return krSplineSurfacePolylineCalculator::Calculate(helix, offset_, 0, tolerance_);
}

}  // namespace meshtools
