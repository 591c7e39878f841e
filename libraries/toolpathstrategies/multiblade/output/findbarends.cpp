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

std::optional<krTurnedBlank> FindBarEnds(const kr5axMeshes& stock,
                                         const cadcam::krTCylCoordSpace<double>& axis,
                                         const krRotaryConfigurationSpaceGeo& wheel, double toolRadius) {
  if (!HasNonEmptyGeometry(stock) || !wheel.topContour) return {};
  const krTurnedBlank bar = MakeTurnedBlank(axis, *stock, 0.02 * toolRadius);
  const auto tips = StraightenEnds(*wheel.topContour, toolRadius);
  if (HasFront(*tips)) return {};
  const krContourElement first = tips->FindT(0), last = tips->FindT(tips->GetLength());
  krTurnedBlank ends{axis, {}};
  for (const krContour::Point& out : {-first.GetTangent().Normalized(), last.GetTangent().Normalized()}) {
    double edge = -1e308;
    for (const krContour::Point& p : wheel.bladeSilhouette.GetPoints()) edge = std::max(edge, p.Dot(out));
    std::vector<cadcam::kr2dPolyLine<double>> pieces;
    cadcam::ClipPolyLineByHalfPlane(bar.outline, out, edge + toolRadius, pieces);
    // Ways from piece to piece run to and fro, and enclose nothing.
    const size_t begin = ends.outline.GetPoints().size();
    for (const auto& piece : pieces) {
      for (const krContour::Point& p : piece.GetPoints()) ends.outline.AddPoint(p);
    }
    if (!pieces.empty()) ends.outline.AddPoint(krContour::Point(ends.outline.GetPoints()[begin]));
  }
  if (ends.outline.GetPoints().empty()) return {};
  ends.outline.AddPoint(krContour::Point(ends.outline.GetPoints().front()));
  return ends;
}

}  // namespace RotConfSpace
