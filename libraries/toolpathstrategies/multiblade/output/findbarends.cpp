#include "toolpathstrategies/multiblade/output/findbarends.h"

#include <algorithm>

#include "cadcam/contours/clippolyline.h"
#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "toolpathstrategies/multiblade/output/milldowntotips.h"

namespace RotConfSpace {

krTurnedBlank MakeTurnedBlank(const cadcam::krTCylCoordSpace<double>& axis, const meshtools::krMeshes& meshes,
                              double tolerance) {
  krTurnedBlank blank{axis,
                      ComputeMeridianSilhouette(axis.GetOrigin(), axis.GetRotationAxis(), meshes, tolerance)};
  cadcam::kr2dPolyLineCleaner::Clean(blank.outline, tolerance);
  return blank;
}

namespace {

// Rounds in front of the wheel end beside a tailstock. A shroud leaves room for them.
bool IsHeldInFront(const krContour& tips, const cadcam::kr2dPolyLine<double>& blades,
                   const krTurnedBlank& clamps) {
  const double up = GetFacing(tips), edge = tips.GetElements().back().x;
  double top = -1e308;
  for (const krContour::Point& p : blades.GetPoints()) top = std::max(top, p.y * up);
  return std::ranges::any_of(clamps.outline.GetPoints(),
                             [&](const krContour::Point& p) { return p.y * up > top && p.x < edge / 2; });
}

}  // namespace

std::optional<krTurnedBlank> FindBarEnds(const kr5axMeshes& stock, const meshtools::krMeshes& clamps,
                                         const cadcam::krTCylCoordSpace<double>& axis,
                                         const krRotaryConfigurationSpaceGeo& wheel, double toolRadius) {
  if (!HasNonEmptyGeometry(stock) || !wheel.topContour) return {};
  const double tolerance = 0.02 * toolRadius;
  const auto tips = StraightenEnds(*wheel.topContour, toolRadius);
  const krContourElement first = tips->FindT(0), last = tips->FindT(tips->GetLength());
  const bool hasFront = HasFront(*tips);
  if (hasFront && !IsHeldInFront(*tips, wheel.bladeSilhouette, MakeTurnedBlank(axis, clamps, tolerance)))
    return {};
  const krTurnedBlank bar = MakeTurnedBlank(axis, *stock, tolerance);
  krTurnedBlank ends{axis, {}};
  const auto addEnd = [&](const krContour::Point& edge, const krContour::Point& out) {
    std::vector<cadcam::kr2dPolyLine<double>> pieces;
    cadcam::ClipPolyLineByHalfPlane(bar.outline, out, edge.Dot(out) + toolRadius, pieces);
    // Ways from piece to piece run to and fro, and enclose nothing.
    const size_t begin = ends.outline.GetPoints().size();
    for (const auto& piece : pieces) {
      for (const krContour::Point& p : piece.GetPoints()) ends.outline.AddPoint(p);
    }
    if (!pieces.empty()) ends.outline.AddPoint(krContour::Point(ends.outline.GetPoints()[begin]));
  };
  if (!hasFront) addEnd(first.GetPoint(), -first.GetTangent().Normalized());
  addEnd(last.GetPoint(), last.GetTangent().Normalized());
  if (ends.outline.GetPoints().empty()) return {};
  ends.outline.AddPoint(krContour::Point(ends.outline.GetPoints().front()));
  return ends;
}

}  // namespace RotConfSpace
