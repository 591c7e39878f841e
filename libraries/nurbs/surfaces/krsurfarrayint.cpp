/*
 * Keeps surfaces in a vector and builds trimmed ones from border curves. Curves in the parameter
 * plane become trim loops as they are, while curves in space first go through krTrimLoopService.
 * All loops are collected in local lists, and the vector is touched only by the last statement, so
 * a failed conversion adds nothing.
 */
#include "nurbs/surfaces/krsurfarrayint.h"

#include "misc/krkrshapedepotexception.h"
#include "nurbs/surfaces/krtrimloopfix.h"
#include "nurbs/surfaces/krtrimloopservice.h"
#include "platform/os/largepages.h"

const krSurfaceInt& krSurfArrayInt::GetAt(size_t index) const {
  if (index >= surfaces_.size()) throw krKRShapeDepotException(2012);
  return surfaces_[index];
}

krSurfaceInt& krSurfArrayInt::ChangeAt(size_t index) {
  // The cast is allowed because this method isn't const and the elements aren't either; the index
  // check stays in one place.
  return const_cast<krSurfaceInt&>(GetAt(index));
}

void krSurfArrayInt::Append(const krSurfArrayInt& other) {
  const size_t count = other.surfaces_.size();  // the other list may be this one
  os::ReserveLarge(surfaces_, surfaces_.size() + count);
  // Indices stay valid when the vector moves its elements, and the fixed count ends the loop when
  // a list is appended to itself: two surfaces become four.
  for (size_t i = 0; i < count; ++i) surfaces_.push_back(other.surfaces_[i]);
}

const krSurfaceInt& krSurfArrayInt::AddUntrimmedSurface(const cadcam::kr2dControlMatrix& net, short degreeU,
                                                        short degreeV, const cadcam::krUVKnotVectors& knots) {
  // The reference holds only until the list grows and moves its elements.
  return surfaces_.emplace_back(net, degreeU, degreeV, knots);
}

void krSurfArrayInt::AddTrimmedSurface(const krSurfaceInt& surface, const std::vector<krCurveInt>& loops,
                                       const LoopKind& kind) {
  krSurfaceInt::Loops borders;
  for (const krCurveInt& curve : loops) {
    if (!kind.isInSpace) {
      borders.emplace_back(curve);
      continue;
    }
    // Single curves are converted with this fixed tolerance; pieces use the one of the caller. The
    // distances that come back aren't used.
    constexpr double kTolerance = 0.01;
    double largestDistance, meanDistance;
    krTrimLoop loop;
    krTrimLoopService::kr3dTo2dConvert(krSurface(surface), krCurve(curve), kTolerance, largestDistance,
                                       meanDistance, loop);
    borders.push_back(loop.GetInt());
  }
  surfaces_.emplace_back(surface, borders, kind.outerLoopIncluded, kind.outerLoopFirst);
}

void krSurfArrayInt::AddTrimmedSurfaceFromPieces(const krSurfaceInt& given,
                                                 const std::vector<std::vector<krCurveInt>>& loops,
                                                 LoopKind kind, double tolerance) {
  if (!kind.isInSpace) {
    std::vector<krCurveInt> joined;
    for (const std::vector<krCurveInt>& pieces : loops) joined.push_back(krCurveInt::Join(pieces));
    // The kind still says that the curves lie in the parameter plane, so the joined ones are taken
    // as they are and the tolerance plays no part.
    return AddTrimmedSurface(given, joined, kind);
  }
  krSurface surface(given);
  std::vector<std::vector<krCurve>> curves;
  for (const std::vector<krCurveInt>& pieces : loops) {
    curves.emplace_back();
    for (const krCurveInt& piece : pieces) curves.back().emplace_back(piece);
  }
  double largestDistance, meanDistance;
  bool leavesDomain;
  std::vector<krTrimLoop> converted;
  krTrimLoopService::kr3dTo2dConvert(surface, curves, tolerance, largestDistance, meanDistance, leavesDomain,
                                     kind.outerLoopIncluded, converted);
  if (leavesDomain) krTrimLoopFix::LoopOverlappingNaturalBoundingLoop(surface, converted[0], 1e-12);
  krSurfaceInt::Loops borders;
  for (const krTrimLoop& loop : converted) borders.push_back(loop.GetInt());
  // The local surface goes into the list, not the given one: loops that reach across a seam need
  // the surface that runs on past it.
  surfaces_.emplace_back(surface.GetInt(), borders, kind.outerLoopIncluded, kind.outerLoopFirst);
}

void krSurfArrayInt::ScaleSurface(size_t index, double factor) {
  if (factor == 1) return;
  cadcam::krMatrix<double, 4, 4> matrix;
  // Only the three spatial entries change: a factor of 2 takes (1, 2, 3) to (2, 4, 6), so a
  // surface away from the origin also moves.
  for (int i = 0; i < 3; ++i) matrix(i, i) = factor;
  ChangeAt(index).Transform(matrix);
}
