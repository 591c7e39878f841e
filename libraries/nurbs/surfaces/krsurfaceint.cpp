/*
 * Holds a NURBS surface in two forms, with its trim loops and an optional mesh. given_ is what the
 * caller handed in and what the getters of net and knots return; native_ is what the kit made of
 * it, and serves for evaluating, cutting and extending. SetSurface sets both together, and it must
 * run before the loops are set, as the natural boundary is read from the native domain. The first
 * loop is the outer one, the others are holes. Surface and mesh are shared constant objects: a
 * change puts new ones in their place.
 */
#include "nurbs/surfaces/krsurfaceint.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/transformmesh.h"
#include "misc/krkrshapedepotexception.h"
#include "nurbs/curves/controlpoints.h"
#include "nurbs/kit/kitfitsurface.h"
#include "nurbs/kit/kitjoinsurfaces.h"
#include "nurbs/opencascade/cadmodel.h"

using cadcam::krControlPoint;
using cadcam::krUVKnotVectors;

namespace {

// Runs a step of the construction; what it raises becomes the history of the given code.
template <class Function>
void RunStep(unsigned int code, Function&& step) {
  // Exceptions of other types, such as std::bad_alloc, pass through without the code.
  try {
    step();
  } catch (const misc::krException& exception) {
    throw krKRShapeDepotException(code, &exception);
  }
}

// The surface as given; getPoint(row, column) has the control points.
template <class Function>
kit::Surface Collect(size_t rows, size_t columns, short degreeU, short degreeV, const krUVKnotVectors& knots,
                     Function&& getPoint) {
  // Knots = control points + degree + 1: 4 rows of degree 3 need 8 knots along u. A mismatch along
  // u raises 2078, one along v 2058.
  if (static_cast<ptrdiff_t>(rows) + degreeU + 1 != static_cast<ptrdiff_t>(knots.GetUKnotsCount())) {
    throw krKRShapeDepotException(2078);
  }
  if (static_cast<ptrdiff_t>(columns) + degreeV + 1 != static_cast<ptrdiff_t>(knots.GetVKnotsCount())) {
    throw krKRShapeDepotException(2058);
  }
  kit::Surface surface{degreeU, degreeV, rows, columns, {}, knots.GetUKnots(), knots.GetVKnots()};
  surface.net.reserve(rows * columns);
  // Row by row, with the rows along u; the net is a flat array and relies on this order.
  for (size_t i = 0; i < rows; ++i) {
    for (size_t j = 0; j < columns; ++j) surface.net.push_back(getPoint(i, j));
  }
  return surface;
}

kit::Surface Collect(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
                     const krUVKnotVectors& knots) {
  return Collect(net.GetRowCount(), net.GetColumnCount(), degreeU, degreeV, knots,
                 [&](size_t i, size_t j) { return LimitWeight(net[i][j]); });
}

kit::Surface Collect(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights,
                     short degreeU, short degreeV, const krUVKnotVectors& knots) {
  const size_t rows = points.GetRowCount(), columns = points.GetColumnCount();
  return Collect(rows, columns, degreeU, degreeV, knots, [&](size_t i, size_t j) {
    // Has to come before the weight is read. As it runs when a point is fetched, a wrong number of
    // knots is reported first.
    if (weights.GetRowCount() != rows || weights.GetColumnCount() != columns)
      throw krKRShapeDepotException(2080);
    return Weigh(points[i][j], weights[i][j]);
  });
}

// Leaves the surface and its loops in a file of the working folder. Whether that works doesn't matter.
void DumpForInspection(const krSurfaceInt& surface) try {
  // The caller is handling an exception that it will raise again, so nothing that goes wrong here
  // may get out; the empty handler at the end sees to that.
  kit::exchange::CadModel model;
  model.faces.push_back({surface.GetNativeSurface(), {}});
  for (size_t i = 0; i < surface.GetTrimLoopCount(); ++i) {
    model.curves.emplace_back().emplace_back().curve = *surface.GetTrimLoopCurve(i).GetCurve();
  }
  kit::exchange::WriteIges("N_mytesptc_exception.igs", model);
} catch (...) {
}

kit::Interval Intersect(const kit::Interval& a, const kit::Interval& b) {
  // Ranges that don't overlap give a negative length: [0, 1] and [2, 3] become [2, 1]. The callers
  // test for that.
  return {std::max(a.low, b.low), std::min(a.high, b.high)};
}

// Ends that are as good as on a knot become that knot: the pieces up to it would have no width.
kit::Interval MoveToKnots(kit::Interval interval, const std::vector<double>& knots) {
  // Relative to the whole knot range: for knots from 0 to 10 the margin is 1e-11, and a low end of
  // 5 + 1e-12 becomes 5.
  const double margin = 1e-12 * (knots.back() - knots.front());
  for (const double knot : knots) {
    if (std::abs(interval.low - knot) <= margin) interval.low = knot;
    if (std::abs(interval.high - knot) <= margin) interval.high = knot;
  }
  return interval;
}

// The mean length along u.
double MeasureU(const kit::Surface& surface) {
  // Adds up chords between 65 points on each of 9 lines, so a curved surface comes out slightly
  // short.
  constexpr int kSteps = 64, kLines = 8;
  std::vector<double> u, v;
  for (int i = 0; i <= kSteps; ++i)
    u.push_back(surface.GetDomainU().low + surface.GetDomainU().GetLength() * i / kSteps);
  for (int i = 0; i <= kLines; ++i)
    v.push_back(surface.GetDomainV().low + surface.GetDomainV().GetLength() * i / kLines);
  const std::vector<kit::Point> points = kit::EvaluateGrid(surface, u, v);
  double length = 0;
  // The grid has all v of one u next to each other, so the point v.size() places back is the
  // previous one on the same line. The first v.size() points have none before them.
  for (size_t i = v.size(); i < points.size(); ++i) length += (points[i] - points[i - v.size()]).Length();
  return length / static_cast<double>(v.size());
}

void SetLength(std::vector<double>& knots, double length) {
  // Maps the knots to the range from 0 to the length, with their proportions kept: 2, 2, 4, 4 with
  // a length of 10 become 0, 0, 10, 10. Start and factor are taken before the loop overwrites the
  // knots.
  const double low = knots.front(), factor = length / (knots.back() - low);
  for (double& knot : knots) knot = factor * (knot - low);
}

// See the constructor of a part.
kit::Surface CutPatch(const kit::Surface& source, kit::Interval u, kit::Interval v, double tolerance) {
  // First cuts the piece, then removes poles if there are any, and last gives the parameters the
  // scale of lengths. The parameters of the result are therefore not those of the source.
  u = MoveToKnots(Intersect(source.GetDomainU(), u), source.knotsU);
  v = MoveToKnots(Intersect(source.GetDomainV(), v), source.knotsV);
  if (!(u.GetLength() > 0 && v.GetLength() > 0)) throw krKRShapeDepotException(2064);
  kit::Surface patch = kit::CutPiece(source, u, v);
  // Looks at the patch as it is at the time of the call, so the same test serves again after the
  // patch has been rebuilt.
  const auto findPoles = [&] { return kit::FindPoles(patch, std::max(1e-5, tolerance)); };
  const std::array<bool, 4> poles = findPoles();
  if (poles != std::array<bool, 4>()) {
    // The flags stand for low u, high u, low v and high v. A side with a pole moves inwards by one
    // percent of the range, the others stay: with u from 0 to 10 and a pole at the low end, the
    // cut runs from 0.1 to 10.
    const double stepU = 0.01 * u.GetLength(), stepV = 0.01 * v.GetLength();
    patch = kit::CutPiece(source, {u.low + poles[0] * stepU, u.high - poles[1] * stepU},
                          {v.low + poles[2] * stepV, v.high - poles[3] * stepV});
    const kit::Result<kit::Surface> turned = kit::MakeCubicInU(patch, 0.05 * tolerance);
    // MakeCubicInU works in one direction, so v is treated by swapping the directions; the last
    // Transpose swaps them back.
    const kit::Result<kit::Surface> cubic = kit::MakeCubicInU(kit::Transpose(turned.value), 0.05 * tolerance);
    patch = kit::Transpose(cubic.value);
    if (turned.status != kit::Status::Success || cubic.status != kit::Status::Success ||
        findPoles() != std::array<bool, 4>()) {
      throw misc::krException(0, L"krSurfaceInt::krSurfaceInt: can't trim surface with singularities");
    }
  }
  // Both lengths are measured before either knot vector changes.
  const double lengthU = MeasureU(patch), lengthV = MeasureU(kit::Transpose(patch));
  SetLength(patch.knotsU, lengthU);
  SetLength(patch.knotsV, lengthV);
  return patch;
}

}  // namespace

krSurfaceInt::krSurfaceInt(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
                           const krUVKnotVectors& knots) {
  RunStep(2059, [&] { SetSurface(Collect(net, degreeU, degreeV, knots)); });
  // Even an untrimmed surface has one loop, the border of its domain; isTrimmed_ tells the
  // difference.
  loops_ = {MakeNaturalBoundary()};
}

krSurfaceInt::krSurfaceInt(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
                           const krUVKnotVectors& knots, const Loops& loops, bool outerLoopIncluded,
                           bool outerLoopFirst) {
  // A refused surface and missing loops both raise 2079; the first has a history, the second has
  // none.
  RunStep(2079, [&] { SetSurface(Collect(net, degreeU, degreeV, knots)); });
  if (loops.empty()) throw krKRShapeDepotException(2079);
  RunStep(2089, [&] { SetTrimLoops(loops, outerLoopIncluded, outerLoopFirst); });
}

krSurfaceInt::krSurfaceInt(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights,
                           short degreeU, short degreeV, const krUVKnotVectors& knots) {
  RunStep(2059, [&] { SetSurface(Collect(points, weights, degreeU, degreeV, knots)); });
  loops_ = {MakeNaturalBoundary()};
}

krSurfaceInt::krSurfaceInt(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights,
                           short degreeU, short degreeV, const krUVKnotVectors& knots, const Loops& loops,
                           bool outerLoopIncluded, bool outerLoopFirst) {
  RunStep(2079, [&] { SetSurface(Collect(points, weights, degreeU, degreeV, knots)); });
  if (loops.empty()) throw krKRShapeDepotException(2079);
  // Bad loops raise 2088 here, where the form with a control net raises 2089.
  RunStep(2088, [&] { SetTrimLoops(loops, outerLoopIncluded, outerLoopFirst); });
}

krSurfaceInt::krSurfaceInt(const kit::Surface& surface) {
  // No step is wrapped round this, so a refused surface raises the 2064 of SetSurface directly.
  SetSurface(surface);
  loops_ = {MakeNaturalBoundary()};
}

// Shares the data of the other surface instead of copying it. The loops and the mesh of that
// surface aren't taken over, its orientation is.
krSurfaceInt::krSurfaceInt(const krSurfaceInt& surface, const Loops& loops, bool outerLoopIncluded,
                           bool outerLoopFirst)
    : given_(surface.given_), native_(surface.native_), isReversed_(surface.isReversed_) {
  if (loops.empty()) throw krKRShapeDepotException(2079);
  RunStep(2089, [&] { SetTrimLoops(loops, outerLoopIncluded, outerLoopFirst); });
}

// CutPatch gets the native surface alone, so loops, mesh and orientation of the source have no
// influence on the part.
krSurfaceInt::krSurfaceInt(const krSurfaceInt& source, kit::Interval u, kit::Interval v, double tolerance)
    : krSurfaceInt(CutPatch(source.GetNativeSurface(), u, v, tolerance)) {}

krSurfaceInt::krSurfaceInt(const std::vector<cadcam::krTPoint3d<double>>& points,
                           const std::vector<cadcam::krTPoint3d<double>>& normals, double tolerance) {
  const kit::Result<kit::Surface> fitted = kit::FitSurface(points, normals, tolerance);
  if (fitted.status != kit::Status::Success) throw krKRShapeDepotException(2099);
  *this = krSurfaceInt(fitted.value);
}

krSurfaceInt::krSurfaceInt(const std::vector<krSurfaceInt>& surfaces, double tolerance) {
  std::vector<kit::Surface> parts;
  // Trim loops are left out: whole surfaces are joined, whatever borders they had.
  for (const krSurfaceInt& surface : surfaces) parts.push_back(surface.GetNativeSurface());
  const kit::Result<kit::Surface> joined = kit::JoinSurfaces(parts, tolerance);
  if (joined.status != kit::Status::Success) {
    throw misc::krException(
        0, parts.empty() ? L"krUntrimmedSurfaceJoiner::JoinSurfaces: Nothing to merge"
                         : L"krUntrimmedSurfaceJoiner::JoinSurfaces: Cannot join two NURBS surfaces");
  }
  *this = krSurfaceInt(joined.value);
}

const kit::Surface& krSurfaceInt::GetNativeSurface() const {
  if (!native_) throw misc::krException(0, L"Surface not initialized");
  return *native_;
}

cadcam::kr2dControlMatrix krSurfaceInt::GetSurfaceNet() const {
  // Called for its exception. given_ is set together with native_, so it can be used after this.
  GetNativeSurface();
  cadcam::kr2dControlMatrix net(given_->rows, given_->columns);
  for (size_t i = 0; i < given_->rows; ++i) {
    for (size_t j = 0; j < given_->columns; ++j) net[i][j] = given_->GetPoint(i, j);
  }
  return net;
}

krUVKnotVectors krSurfaceInt::GetKnotVectors() const {
  GetNativeSurface();
  krUVKnotVectors knots(given_->knotsU.size(), given_->knotsV.size());
  for (size_t i = 0; i < given_->knotsU.size(); ++i) knots.SetUKnot(i, given_->knotsU[i]);
  for (size_t i = 0; i < given_->knotsV.size(); ++i) knots.SetVKnot(i, given_->knotsV[i]);
  return knots;
}

bool krSurfaceInt::EvaluatePoint(double u, double v, cadcam::krTPoint3d<double>& point) const {
  const kit::Surface& surface = GetNativeSurface();
  // The point stays as it was when the answer is false. A surface that isn't initialized raises
  // before this.
  if (std::isnan(u) || std::isnan(v)) return false;
  point = kit::Evaluate(surface, u, v);
  return true;
}

const krTrimLoopInt& krSurfaceInt::GetTrimLoop(size_t index) const {
  if (index >= loops_.size()) throw krKRShapeDepotException(2012);
  return loops_[index];
}

const krSurfaceInt::Loops& krSurfaceInt::GetTrimLoops() const {
  // An untrimmed surface does hold its natural boundary, which GetTrimLoop returns, but not as a
  // trim loop here.
  if (!isTrimmed_) throw krKRShapeDepotException(2098);
  return loops_;
}

void krSurfaceInt::PolygonizeTrimLoops(double tolerance) {
  Loops loops = loops_;  // all or none
  try {
    for (krTrimLoopInt& loop : loops) loop.EnsurePolygon(GetNativeSurface(), tolerance);
  } catch (const misc::krException& exception) {
    const auto& history = exception.GetHistory();
    // Only a failure whose history starts with 2086 leaves a file behind. The exception goes on to
    // the caller unchanged in either case.
    if (!history.empty() && history[0].first == 2086) DumpForInspection(*this);
    throw;
  }
  loops_ = std::move(loops);
}

bool krSurfaceInt::IsPointInside(double u, double v, double tolerance) const {
  // Without trim loops the domain decides exactly, and the tolerance plays no part.
  if (!isTrimmed_) return u >= GetMinU() && u <= GetMaxU() && v >= GetMinV() && v <= GetMaxV();
  for (const krTrimLoopInt& loop : loops_) {
    const cadcam::PointLocation location = loop.GetPointLocation({u, v}, tolerance);
    if (location == cadcam::PointLocation::OnBoundary) return true;
    // The point has to be inside the first loop and outside the others. For a point within a hole
    // the comparison is true != false, so the answer is no. A point on the border of a hole has
    // already been accepted above.
    if ((location == cadcam::PointLocation::Inside) != (&loop == &loops_.front())) return false;
  }
  return true;
}

void krSurfaceInt::Transform(const cadcam::krMatrix<double, 4, 4>& matrix) {
  GetNativeSurface();
  // The given form is transformed and the native one derived from it again, so the two keep
  // matching. The loops lie in the parameter plane and need no change.
  kit::Surface given = *given_;
  kit::TransformPoints(given.net, matrix);
  SetSurface(std::move(given));
  if (!mesh_) return;
  // The mesh is constant and may be shared with copies of this surface, so a copy is transformed
  // and put in its place.
  cadcam::krTMesh<double> mesh = *mesh_;
  cadcam::TransformMesh(mesh, matrix);
  mesh_ = misc::MakeAutoPointer<const cadcam::krTMesh<double>>(mesh);
}

void krSurfaceInt::NarrowURange(double low, double high) {
  Narrow({low, high}, GetNativeSurface().GetDomainV());
}

void krSurfaceInt::NarrowVRange(double low, double high) {
  Narrow(GetNativeSurface().GetDomainU(), {low, high});
}

void krSurfaceInt::ExtendU(double low, double high) {
  const kit::Interval domain = GetNativeSurface().GetDomainU();
  // Limits within the domain have no effect, so this never shortens the surface: with a domain
  // from 0 to 1, the limits 0.5 and 2 give 0 to 2.
  kit::Result<kit::Surface> extended =
      kit::ExtendAlongU(GetNativeSurface(), {std::min(low, domain.low), std::max(high, domain.high)});
  if (extended.status != kit::Status::Success) throw krKRShapeDepotException(2014);
  ReplaceSurface(std::move(extended.value));
}

void krSurfaceInt::ExtendV(double low, double high) {
  const kit::Interval domain = GetNativeSurface().GetDomainV();
  // The kit extends along u, so the directions are swapped before and after.
  kit::Result<kit::Surface> extended = kit::ExtendAlongU(
      kit::Transpose(GetNativeSurface()), {std::min(low, domain.low), std::max(high, domain.high)});
  if (extended.status != kit::Status::Success) throw krKRShapeDepotException(2014);
  ReplaceSurface(kit::Transpose(extended.value));
}

void krSurfaceInt::ReplaceSurface(kit::Surface surface) {
  SetSurface(std::move(surface));
  // The natural boundary has to follow the new domain. Loops of a trimmed surface stay, as their
  // parameters keep their meaning.
  if (!isTrimmed_) loops_ = {MakeNaturalBoundary()};
}

void krSurfaceInt::Narrow(const kit::Interval& u, const kit::Interval& v) {
  const kit::Surface& surface = GetNativeSurface();
  const kit::Interval newU = MoveToKnots(Intersect(surface.GetDomainU(), u), surface.knotsU),
                      newV = MoveToKnots(Intersect(surface.GetDomainV(), v), surface.knotsV);
  if (!(newU.GetLength() > 0 && newV.GetLength() > 0)) throw krKRShapeDepotException(2064);
  // The piece is complete before ReplaceSurface lets go of the surface that the reference stands
  // for.
  ReplaceSurface(kit::CutPiece(surface, newU, newV));
}

void krSurfaceInt::SetSurface(kit::Surface given) {
  kit::Surface withZ = given;
  // A point marked as having no z is computed with z = 0, while the given form keeps the mark for
  // GetSurfaceNet.
  for (krControlPoint& p : withZ.net) {
    if (p.z == kNoZ) p.z = 0;
  }
  kit::Result<kit::Surface> native = kit::MakeSurface(std::move(withZ));
  // Raised before a member changes, so a refused surface leaves the old one in place.
  if (native.status != kit::Status::Success) throw krKRShapeDepotException(2064);
  // Compared before the value is moved away. If the kit changed nothing, both members share one
  // object.
  const bool isSame = native.value == given;
  const Surface shared = misc::MakeAutoPointer<const kit::Surface>(std::move(native.value));
  given_ = isSame ? shared : misc::MakeAutoPointer<const kit::Surface>(std::move(given));
  native_ = shared;
}

void krSurfaceInt::SetTrimLoops(const Loops& loops, bool outerLoopIncluded, bool outerLoopFirst) {
  isTrimmed_ = true;
  if (!outerLoopIncluded) loops_ = {MakeNaturalBoundary()};
  // The constructors call this while loops_ is still empty, so the natural boundary, if added,
  // comes first and the loops follow as holes.
  loops_.insert(loops_.end(), loops.begin(), loops.end());
  if (!outerLoopIncluded || outerLoopFirst || loops.size() == 1) return;
  // The order is unknown here, so the loop with the largest area is taken as the outer one. The
  // sign of an area depends on the direction of its loop, hence the absolute value. Areas of 1, 2
  // and 9 swap the first loop with the third; the second stays where it is.
  std::vector<double> areas;
  for (const krTrimLoopInt& loop : loops_)
    areas.push_back(std::abs(kit::GetLoopArea(*loop.GetCurve().GetCurve())));
  std::swap(loops_[0],
            loops_[static_cast<size_t>(std::max_element(areas.begin(), areas.end()) - areas.begin())]);
}

krTrimLoopInt krSurfaceInt::MakeNaturalBoundary() const {
  const kit::Interval u = GetNativeSurface().GetDomainU(), v = GetNativeSurface().GetDomainV();
  // Five corners, the last equal to the first, close the rectangle. With degree 1 they need 5 + 1
  // + 1 = 7 knots, and each side takes one unit of the parameter: 1 lies at (u.low, v.high), 2 at
  // (u.high, v.high).
  const std::vector<cadcam::krUVControlPoint> corners = {
      {u.low, v.low, 1}, {u.low, v.high, 1}, {u.high, v.high, 1}, {u.high, v.low, 1}, {u.low, v.low, 1}};
  return krTrimLoopInt(krCurveInt(corners, 1, {0, 0, 1, 2, 3, 4, 4}));
}
