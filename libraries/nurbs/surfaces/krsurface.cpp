/*
 * Passes the calls of hosts on to krSurfaceInt and converts the trim loops in both directions, in
 * their order. Both constructors with loops say that an included outer loop is the first, so
 * krSurfaceInt doesn't look for it by area.
 */
#include "nurbs/surfaces/krsurface.h"

namespace {

krSurfaceInt::Loops GetInts(const std::vector<krTrimLoop>& loops) {
  krSurfaceInt::Loops result;
  for (const krTrimLoop& loop : loops) result.push_back(loop.GetInt());
  return result;
}

}  // namespace

krSurface::krSurface(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
                     const cadcam::krUVKnotVectors& knots, const std::vector<krTrimLoop>& loops,
                     bool outerLoopIncluded)
    : surface_(net, degreeU, degreeV, knots, GetInts(loops), outerLoopIncluded, true) {}

krSurface::krSurface(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights,
                     short degreeU, short degreeV, const cadcam::krUVKnotVectors& knots,
                     const std::vector<krTrimLoop>& loops, bool outerLoopIncluded)
    : surface_(points, weights, degreeU, degreeV, knots, GetInts(loops), outerLoopIncluded, true) {}

std::vector<krTrimLoop> krSurface::GetTrimLoops() const {
  std::vector<krTrimLoop> loops;
  for (const krTrimLoopInt& loop : surface_.GetTrimLoops()) loops.emplace_back(loop);
  return loops;
}

const cadcam::krTMesh<double>& krSurface::GetMesh() const {
  // One empty mesh serves all surfaces without a mesh, so that a reference can be returned in
  // either case.
  static const cadcam::krTMesh<double> empty(measures::krUnitsFactory::Metric);
  return surface_.GetMesh() ? *surface_.GetMesh() : empty;
}

void krSurface::SetMesh(const cadcam::krTMesh<double>& mesh) {
  // Stores a copy, so later changes to the caller's mesh don't reach the surface.
  surface_.SetMesh(misc::MakeAutoPointer<const cadcam::krTMesh<double>>(mesh));
}
