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

using Point2d = krContour::Point;  // radius and height
using Outline = cadcam::kr2dPolyLine<double>;

// What lies beyond the border of a closed outline, closed again. Ways from piece to piece run to and fro
// along the border, and enclose nothing.
Outline Clip(const Outline& outline, const Point2d& normal, double offset) {
  std::vector<Outline> pieces;
  cadcam::ClipPolyLineByHalfPlane(outline, normal, offset, pieces);
  Outline clipped;
  for (const Outline& piece : pieces) {
    for (const Point2d& p : piece.GetPoints()) clipped.AddPoint(p);
  }
  if (!pieces.empty()) clipped.AddPoint(Point2d(clipped.GetPoints().front()));
  return clipped;
}

// Rounds in front of the wheel end beside a tailstock. A shroud leaves room for them.
bool IsHeldInFront(const krContour& tips, const Outline& blades, const krTurnedBlank& clamps) {
  const double up = GetFacing(tips), edge = tips.GetElements().back().x;
  double top = -1e308;
  for (const Point2d& p : blades.GetPoints()) top = std::max(top, p.y * up);
  return std::ranges::any_of(clamps.outline.GetPoints(),
                             [&](const Point2d& p) { return p.y * up > top && p.x < edge / 2; });
}

}  // namespace

std::optional<krTurnedBlank> FindBarEnds(const kr5axMeshes& stock, const meshtools::krMeshes& clamps,
                                         const cadcam::krTCylCoordSpace<double>& axis,
                                         const krRotaryConfigurationSpaceGeo& wheel, double toolRadius) {
  if (!HasNonEmptyGeometry(stock) || !wheel.topContour) return {};
  const double tolerance = 0.02 * toolRadius;
  const auto tips = StraightenEnds(*wheel.topContour, toolRadius);
  const krContourElement first = tips->FindT(0), last = tips->FindT(tips->GetLength());
  const krTurnedBlank bar = MakeTurnedBlank(axis, *stock, tolerance);
  const auto getBeyond = [&](const Point2d& edge, const Point2d& out) {
    return Clip(bar.outline, out, edge.Dot(out) + toolRadius);
  };
  const Point2d edge = first.GetPoint(), out = -first.GetTangent().Normalized();
  krTurnedBlank ends{axis, getBeyond(edge, out)};
  const bool hasFront = HasFront(*tips);
  if (hasFront && (out.x > kSteepestFront || out.y * GetFacing(*tips) > 0)) {
    // Rounds go on there, a little above the tips.
    const Point2d down = -first.GetUnitNormal();
    ends.outline = Clip(ends.outline, down, edge.Dot(down) - toolRadius / 2);
  }
  if (!hasFront || IsHeldInFront(*tips, wheel.bladeSilhouette, MakeTurnedBlank(axis, clamps, tolerance))) {
    const Outline inFront = getBeyond(last.GetPoint(), last.GetTangent().Normalized());
    for (const Point2d& p : inFront.GetPoints()) ends.outline.AddPoint(p);
  }
  if (ends.outline.GetPoints().empty()) return {};
  ends.outline.AddPoint(Point2d(ends.outline.GetPoints().front()));
  return ends;
}

}  // namespace RotConfSpace
