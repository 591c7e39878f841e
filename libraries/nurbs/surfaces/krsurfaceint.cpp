#include "nurbs/surfaces/krsurfaceint.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/transformmesh.h"
#include "misc/krkrshapedepotexception.h"
#include "nurbs/curves/controlpoints.h"
#include "platform/nurbskit/exchange/cadmodel.h"

using cadcam::krControlPoint;
using cadcam::krUVKnotVectors;

namespace {

// Runs a step of the construction; what it raises becomes the history of the given code.
template <class Function>
void RunStep(unsigned int code, Function&& step) {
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
  if (static_cast<ptrdiff_t>(rows) + degreeU + 1 != static_cast<ptrdiff_t>(knots.GetUKnotsCount())) {
    throw krKRShapeDepotException(2078);
  }
  if (static_cast<ptrdiff_t>(columns) + degreeV + 1 != static_cast<ptrdiff_t>(knots.GetVKnotsCount())) {
    throw krKRShapeDepotException(2058);
  }
  kit::Surface surface{degreeU, degreeV, rows, columns, {}, knots.GetUKnots(), knots.GetVKnots()};
  surface.net.reserve(rows * columns);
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
    if (weights.GetRowCount() != rows || weights.GetColumnCount() != columns)
      throw krKRShapeDepotException(2080);
    return Weigh(points[i][j], weights[i][j]);
  });
}

// The area that a loop surrounds, whatever its direction.
double GetArea(const kit::Curve& loop) {
  constexpr int kStepsInSpan = 16;
  const kit::Point start = kit::GetStart(loop);
  kit::Point last;
  double area = 0;
  for (const kit::Interval& span : kit::GetSpans(loop)) {
    for (int i = 1; i <= kStepsInSpan; ++i) {
      const double t = span.low + span.GetLength() * i / kStepsInSpan;
      const kit::Point point = kit::Evaluate(loop, t) - start;
      area += 0.5 * (last.x * point.y - last.y * point.x);
      last = point;
    }
  }
  return std::abs(area);
}

// Leaves the surface and its loops in a file of the working folder. Whether that works doesn't matter.
void DumpForInspection(const krSurfaceInt& surface) try {
  kit::exchange::CadModel model;
  model.faces.push_back({surface.GetNativeSurface(), {}});
  for (size_t i = 0; i < surface.GetTrimLoopCount(); ++i) {
    model.curves.emplace_back().emplace_back().curve = *surface.GetTrimLoopCurve(i).GetCurve();
  }
  kit::exchange::WriteIges("N_mytesptc_exception.igs", model);
} catch (...) {
}

}  // namespace

krSurfaceInt::krSurfaceInt(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
                           const krUVKnotVectors& knots) {
  RunStep(2059, [&] { SetSurface(Collect(net, degreeU, degreeV, knots)); });
  loops_ = {MakeNaturalBoundary()};
}

krSurfaceInt::krSurfaceInt(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
                           const krUVKnotVectors& knots, const Loops& loops, bool outerLoopIncluded,
                           bool outerLoopFirst) {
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
  RunStep(2088, [&] { SetTrimLoops(loops, outerLoopIncluded, outerLoopFirst); });
}

krSurfaceInt::krSurfaceInt(const kit::Surface& surface) {
  SetSurface(surface);
  loops_ = {MakeNaturalBoundary()};
}

krSurfaceInt::krSurfaceInt(const kit::Surface& surface, const Loops& loops) {
  SetSurface(surface);
  if (loops.empty()) throw krKRShapeDepotException(2079);
  SetTrimLoops(loops, true, true);
}

const kit::Surface& krSurfaceInt::GetNativeSurface() const {
  if (!native_) throw misc::krException(0, L"Surface not initialized");
  return *native_;
}

cadcam::kr2dControlMatrix krSurfaceInt::GetSurfaceNet() const {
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
  if (std::isnan(u) || std::isnan(v)) return false;
  point = kit::Evaluate(surface, u, v);
  return true;
}

const krTrimLoopInt& krSurfaceInt::GetTrimLoop(size_t index) const {
  if (index >= loops_.size()) throw krKRShapeDepotException(2012);
  return loops_[index];
}

const krSurfaceInt::Loops& krSurfaceInt::GetTrimLoops() const {
  if (!isTrimmed_) throw krKRShapeDepotException(2098);
  return loops_;
}

void krSurfaceInt::PolygonizeTrimLoops(double tolerance) {
  Loops loops = loops_;  // all or none
  try {
    for (krTrimLoopInt& loop : loops) loop.EnsurePolygon(GetNativeSurface(), tolerance);
  } catch (const misc::krException& exception) {
    const auto& history = exception.GetHistory();
    if (!history.empty() && history[0].first == 2086) DumpForInspection(*this);
    throw;
  }
  loops_ = std::move(loops);
}

bool krSurfaceInt::IsPointInside(double u, double v, double tolerance) const {
  if (!isTrimmed_) return u >= GetMinU() && u <= GetMaxU() && v >= GetMinV() && v <= GetMaxV();
  for (const krTrimLoopInt& loop : loops_) {
    const cadcam::PointLocation location = loop.GetPointLocation({u, v}, tolerance);
    if (location == cadcam::PointLocation::OnBoundary) return true;
    if ((location == cadcam::PointLocation::Inside) != (&loop == &loops_.front())) return false;
  }
  return true;
}

void krSurfaceInt::Transform(const cadcam::krMatrix<double, 4, 4>& matrix) {
  GetNativeSurface();
  kit::Surface given = *given_;
  kit::TransformPoints(given.net, matrix);
  SetSurface(std::move(given));
  if (!mesh_) return;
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
  kit::Result<kit::Surface> extended =
      kit::ExtendAlongU(GetNativeSurface(), {std::min(low, domain.low), std::max(high, domain.high)});
  if (extended.status != kit::Status::Success) throw krKRShapeDepotException(2014);
  ReplaceSurface(std::move(extended.value));
}

void krSurfaceInt::ExtendV(double low, double high) {
  const kit::Interval domain = GetNativeSurface().GetDomainV();
  kit::Result<kit::Surface> extended = kit::ExtendAlongU(
      kit::Transpose(GetNativeSurface()), {std::min(low, domain.low), std::max(high, domain.high)});
  if (extended.status != kit::Status::Success) throw krKRShapeDepotException(2014);
  ReplaceSurface(kit::Transpose(extended.value));
}

void krSurfaceInt::ReplaceSurface(kit::Surface surface) {
  SetSurface(std::move(surface));
  if (!isTrimmed_) loops_ = {MakeNaturalBoundary()};
}

void krSurfaceInt::Narrow(const kit::Interval& u, const kit::Interval& v) {
  const kit::Surface& surface = GetNativeSurface();
  const auto intersect = [](const kit::Interval& a, const kit::Interval& b) {
    return kit::Interval{std::max(a.low, b.low), std::min(a.high, b.high)};
  };
  const kit::Interval newU = intersect(surface.GetDomainU(), u), newV = intersect(surface.GetDomainV(), v);
  if (!(newU.GetLength() > 0 && newV.GetLength() > 0)) throw krKRShapeDepotException(2064);
  ReplaceSurface(kit::CutPiece(surface, newU, newV));
}

void krSurfaceInt::SetSurface(kit::Surface given) {
  kit::Surface withZ = given;
  for (krControlPoint& p : withZ.net) {
    if (p.z == kNoZ) p.z = 0;
  }
  kit::Result<kit::Surface> native = kit::MakeSurface(std::move(withZ));
  if (native.status != kit::Status::Success) throw krKRShapeDepotException(2064);
  const bool isSame = native.value == given;
  const Surface shared = misc::MakeAutoPointer<const kit::Surface>(std::move(native.value));
  given_ = isSame ? shared : misc::MakeAutoPointer<const kit::Surface>(std::move(given));
  native_ = shared;
}

void krSurfaceInt::SetTrimLoops(const Loops& loops, bool outerLoopIncluded, bool outerLoopFirst) {
  isTrimmed_ = true;
  if (!outerLoopIncluded) loops_ = {MakeNaturalBoundary()};
  loops_.insert(loops_.end(), loops.begin(), loops.end());
  if (!outerLoopIncluded || outerLoopFirst || loops.size() == 1) return;
  std::vector<double> areas;
  for (const krTrimLoopInt& loop : loops_) areas.push_back(GetArea(*loop.GetCurve().GetCurve()));
  std::swap(loops_[0],
            loops_[static_cast<size_t>(std::max_element(areas.begin(), areas.end()) - areas.begin())]);
}

krTrimLoopInt krSurfaceInt::MakeNaturalBoundary() const {
  const kit::Interval u = GetNativeSurface().GetDomainU(), v = GetNativeSurface().GetDomainV();
  const std::vector<cadcam::krUVControlPoint> corners = {
      {u.low, v.low, 1}, {u.low, v.high, 1}, {u.high, v.high, 1}, {u.high, v.low, 1}, {u.low, v.low, 1}};
  return krTrimLoopInt(krCurveInt(corners, 1, {0, 0, 1, 2, 3, 4, 4}));
}
