/*
 * Compares the parameter curve of each edge of a face with the edge in space. Both are walked from
 * end to end at shared places, which are the denser the more knots either has; a place on the
 * surface must lie near the edge, and the feet on the edge must not run back. Edges without a
 * spline in the parameter plane, without a curve in space, or along a seam are never reported.
 */
#include "nurbs/opencascade/straycurves.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <ShapeAnalysis_Curve.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

namespace kit::exchange {
namespace {

Handle(Geom2d_BSplineCurve) GetSpline(Handle(Geom2d_Curve) curve) {
  if (const auto piece = Handle(Geom2d_TrimmedCurve)::DownCast(curve); !piece.IsNull())
    curve = piece->BasisCurve();
  return Handle(Geom2d_BSplineCurve)::DownCast(curve);
}

// Shares of the way, the more the more knots either curve has.
std::vector<double> ChoosePlaces(const Geom2d_BSplineCurve& spline, double first, double last,
                                 const BRepAdaptor_Curve& curve) {
  constexpr int kLeastPlaces = 64, kPlacesInSpan = 4;
  std::vector<double> breaks{0, 1}, places;
  const auto add = [&](double share) {
    if (share > 0 && share < 1) breaks.push_back(share);
  };
  for (int i = 1; i <= spline.NbKnots(); ++i) add((spline.Knot(i) - first) / (last - first));
  TColStd_Array1OfReal spans(1, 1 + curve.NbIntervals(GeomAbs_CN));
  curve.Intervals(spans, GeomAbs_CN);
  for (const double t : spans)
    add((t - curve.FirstParameter()) / (curve.LastParameter() - curve.FirstParameter()));
  std::sort(breaks.begin(), breaks.end());
  // One span gets 64 places, 8 spans get 8 each, and from 16 spans on each gets 4, so that a short
  // stretch between close knots is looked at, too.
  const int steps = std::max(kPlacesInSpan, kLeastPlaces / static_cast<int>(breaks.size() - 1));
  for (size_t i = 1; i < breaks.size(); ++i) {
    // In the middle of equal steps: a single span has its places at 1/128, 3/128 and so on.
    for (int k = 0; k < steps; ++k) places.push_back(std::lerp(breaks[i - 1], breaks[i], (k + 0.5) / steps));
  }
  return places;
}

bool IsStray(const TopoDS_Edge& edge, const TopoDS_Face& face, const BRepAdaptor_Surface& surface,
             double tolerance) {
  double first, last;
  const Handle(Geom2d_BSplineCurve) spline = GetSpline(BRep_Tool::CurveOnSurface(edge, face, first, last));
  if (spline.IsNull() || !(last > first) || !BRep_Tool::IsGeometric(edge) || BRep_Tool::Degenerated(edge) ||
      BRep_Tool::IsClosed(edge, face))
    return false;
  const BRepAdaptor_Curve curve(edge);
  if (!curve.Is3DCurve()) return false;
  double reached = curve.FirstParameter();
  for (const double share : ChoosePlaces(*spline, first, last, curve)) {
    const gp_Pnt2d inPlane = spline->Value(std::lerp(first, last, share));
    const gp_Pnt place = surface.Value(inPlane.X(), inPlane.Y());
    double parameter = std::lerp(curve.FirstParameter(), curve.LastParameter(), share);
    // The same share of both ranges is tried first. Only where that is too far off is the nearest
    // point of the edge looked for, and its parameter then takes the place of the share's.
    if (place.Distance(curve.Value(parameter)) > tolerance) {
      // Both may run along the edge at another pace, but not back.
      gp_Pnt foot;
      if (ShapeAnalysis_Curve().Project(curve, place, tolerance, foot, parameter) > tolerance ||
          parameter < reached - curve.Resolution(tolerance))
        return true;
    }
    reached = parameter;
  }
  return false;
}

}  // namespace

std::vector<TopoDS_Edge> FindStrayCurves(const TopoDS_Face& face, double tolerance) {
  std::vector<TopoDS_Edge> found;
  if (BRep_Tool::Surface(face).IsNull()) return found;
  // Without the bounds of the face, as a stray curve may leave them.
  const BRepAdaptor_Surface surface(face, false);
  for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(edges.Current());
    try {
      if (IsStray(edge, face, surface, tolerance)) found.push_back(edge);
    } catch (const Standard_Failure&) {  // a curve that can't be evaluated tells nothing
    }
  }
  return found;
}

}  // namespace kit::exchange
