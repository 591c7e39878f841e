#include "toolpathstrategies/multiblade/output/findbarends.h"

#include <algorithm>
#include <cmath>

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

constexpr double kWholeBar = 1e308;

// How far from the axis rounds in front of the wheel may leave the bar: they end beside what holds it there.
// 0 where nothing does. A shroud leaves room for them.
double FindHeldRadius(const krContour& tips, const krWheel& wheel, const krTurnedBlank& clamps) {
  const krContourElement end = tips.FindT(tips.GetLength());
  const Point2d edge = end.GetPoint();
  const double up = GetFacing(tips);
  double top = -1e308, highest = -1e308, radius = 0;
  bool isHeld = false;
  for (const Point2d& p : wheel.bladeSilhouette.GetPoints()) top = std::max(top, p.y * up);
  for (const Point2d& p : clamps.outline.GetPoints()) {
    if (p.y * up <= top) continue;
    isHeld = isHeld || p.x < edge.x / 2;
    highest = std::max(highest, p.y * up);
    radius = std::max(radius, p.x);
  }
  if (!isHeld) return 0;
  // Between the axis and blades that face it a clamp may leave no room for mills.
  if (end.GetTangent().Normalized().y * up < kSteepestFront) return kWholeBar;
  // Mills that reach the hub between the blades stick out of their holders as far as the blades are high. So
  // far beside a clamp they come down to the edges if they lean away from it by 30 degrees, whatever the
  // holder.
  const double height = (edge - wheel.hubContour->FindNearest(edge).GetPoint()).Length();
  const double beside = std::sqrt(3) * (highest - edge.y * up) - 2 * height;
  const double held = radius + std::max(beside, (edge.x - radius) / 2);
  return held < edge.x ? held : kWholeBar;
}

}  // namespace

std::optional<krTurnedBlank> FindBarEnds(const kr5axMeshes& stock, const meshtools::krMeshes& clamps,
                                         const krWheel& wheel, double toolRadius) {
  if (!HasNonEmptyGeometry(stock)) return {};
  const double tolerance = 0.02 * toolRadius;
  const auto tips = StraightenEnds(*wheel.topContour, toolRadius);
  const krContourElement first = tips->FindT(0), last = tips->FindT(tips->GetLength());
  const krTurnedBlank bar = MakeTurnedBlank(*wheel.space, *stock, tolerance);
  const auto getBeyond = [&](const Point2d& edge, const Point2d& out) {
    return Clip(bar.outline, out, edge.Dot(out) + toolRadius);
  };
  const Point2d edge = first.GetPoint(), out = -first.GetTangent().Normalized();
  krTurnedBlank ends{*wheel.space, getBeyond(edge, out)};
  const bool hasFront = HasFront(*tips);
  if (hasFront && (out.x > kSteepestFront || out.y * GetFacing(*tips) > 0)) {
    // Rounds go on there, a little above the tips.
    const Point2d down = -first.GetUnitNormal();
    ends.outline = Clip(ends.outline, down, edge.Dot(down) - toolRadius / 2);
  }
  const double held =
      hasFront ? FindHeldRadius(*tips, wheel, MakeTurnedBlank(*wheel.space, clamps, tolerance)) : kWholeBar;
  if (held > 0) {
    Outline inFront = getBeyond(last.GetPoint(), last.GetTangent().Normalized());
    if (held < kWholeBar) inFront = Clip(inFront, {-1, 0}, -held);
    for (const Point2d& p : inFront.GetPoints()) ends.outline.AddPoint(p);
  }
  if (ends.outline.GetPoints().empty()) return {};
  ends.outline.AddPoint(Point2d(ends.outline.GetPoints().front()));
  return ends;
}

}  // namespace RotConfSpace
