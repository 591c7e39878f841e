/*
 * Drops curves from space onto a surface and turns the results into trim loops. Single curves are
 * dropped, joined and then cut at the seams, and the overloads differ in how many pieces they
 * accept. Whole sets of borders go to kit::DropLoops instead. Loops are handed out only after the
 * conversion has succeeded.
 */
#include "nurbs/surfaces/krtrimloopservice.h"

#include <algorithm>
#include <cmath>

#include "nurbs/kit/kitdroploops.h"
#include "nurbs/surfaces/krtsnlibexception.h"

namespace {

const kit::Curve& GetFilledCurve(const krCurve& curve) {
  curve.GetDegree();  // raises for an empty curve
  return *curve.GetInt().GetCurve();
}

std::vector<kit::Curve> DropInPieces(const kit::CurveDropper& dropper, const krCurve& curve, double tolerance,
                                     double& largestDistance, double& meanDistance) {
  const kit::Result<kit::DroppedCurve> dropped = dropper.Drop(GetFilledCurve(curve), tolerance);
  if (dropped.status != kit::Status::Success) throw krTSNLibException(dropped.status);
  // Both distances are written before the pieces are counted, so a caller that gets 2722 or 2755
  // finds them set.
  largestDistance = dropped.value.distances.largest;
  meanDistance = dropped.value.distances.mean;
  // Joining comes first, so that only seams separate the pieces, and not the places where the
  // dropper happened to divide the curve.
  return kit::CutAtSeams(dropper.GetSurface(), kit::Join(dropped.value.pieces).value);
}

bool IsOnSeam(const kit::UnrolledSurface& surface, const kit::Point& place) {
  for (int k = 0; k < 2; ++k) {
    const kit::Interval domain = surface.GetDomain(k);
    const double distance = std::min(std::abs(place[k] - domain.low), std::abs(place[k] - domain.high));
    // Only a direction with a period has a seam; the borders of an open one don't count. The
    // distance of 1e-5 is in parameters, not in space.
    if (surface.GetPeriod(k) > 0 && distance <= 1e-5) return true;
  }
  return false;
}

}  // namespace

void krTrimLoopService::kr3dTo2dConvert(const krSurface& surface, const krCurve& curve, double tolerance,
                                        double& largestDistance, double& meanDistance, krTrimLoop& loop) {
  const kit::CurveDropper dropper(surface.GetInt().GetNativeSurface());
  std::vector<kit::Curve> pieces = DropInPieces(dropper, curve, tolerance, largestDistance, meanDistance);
  // Two pieces mean 2722; any other count, none included, means 2755.
  if (pieces.size() != 1) throw krTSNLibException(pieces.size() == 2 ? 2722 : 2755);
  loop = MakeTrimLoop(std::move(pieces[0]));
}

void krTrimLoopService::kr3dTo2dConvert(const krSurface& surface, const krCurve& curve, double tolerance,
                                        double& largestDistance, double& meanDistance, bool& endsOnSeams,
                                        std::vector<krTrimLoop>& loops) {
  const kit::CurveDropper dropper(surface.GetInt().GetNativeSurface());
  std::vector<kit::Curve> pieces = DropInPieces(dropper, curve, tolerance, largestDistance, meanDistance);
  // Three pieces or more give false, even if all their ends lie on seams.
  endsOnSeams = pieces.size() == 2 && std::all_of(pieces.begin(), pieces.end(), [&](const kit::Curve& piece) {
                  return IsOnSeam(dropper.GetSurface(), kit::GetStart(piece)) &&
                         IsOnSeam(dropper.GetSurface(), kit::GetEnd(piece));
                });
  for (kit::Curve& piece : pieces) loops.push_back(MakeTrimLoop(std::move(piece)));
}

// `hasOutline` goes both ways: the caller's value is passed to kit::DropLoops, and its answer
// replaces it.
void krTrimLoopService::kr3dTo2dConvert(const krSurface& surface,
                                        const std::vector<std::vector<krCurve>>& curves, double tolerance,
                                        double& largestDistance, double& meanDistance, bool& leavesDomain,
                                        bool& hasOutline, std::vector<krTrimLoop>& loops) {
  // All curves are gathered first, so an empty one raises before anything is dropped.
  std::vector<std::vector<kit::Curve>> borders;
  for (const std::vector<krCurve>& border : curves) {
    borders.emplace_back();
    for (const krCurve& curve : border) borders.back().push_back(GetFilledCurve(curve));
  }
  kit::Result<kit::DroppedLoops> dropped =
      kit::DropLoops(surface.GetInt().GetNativeSurface(), borders, hasOutline, tolerance);
  // Whatever status comes back, the caller sees 2730. The outputs are written below this line
  // only, so they keep their values on failure.
  if (dropped.status != kit::Status::Success) throw krTSNLibException(2730);
  largestDistance = dropped.value.distances.largest;
  meanDistance = dropped.value.distances.mean;
  leavesDomain = dropped.value.leavesDomain;
  hasOutline = dropped.value.hasOutline;
  for (kit::Curve& loop : dropped.value.loops) loops.push_back(MakeTrimLoop(std::move(loop)));
}

// Raises 2722 or 2755 for a curve that crosses seams, as it uses the overload for a single loop.
krSurface krTrimLoopService::TrimSurface(const krSurface& surface, const krCurve& curve, double tolerance,
                                         double& largestDistance, double& meanDistance) {
  krTrimLoop loop;
  kr3dTo2dConvert(surface, curve, tolerance, largestDistance, meanDistance, loop);
  // Only the net, degrees and knots are taken over, so earlier trim loops don't come along: the
  // new one is the only border.
  return krSurface(surface.GetSurfaceNet(), surface.GetDegreeU(), surface.GetDegreeV(),
                   surface.GetKnotVectors(), {loop}, true);
}
