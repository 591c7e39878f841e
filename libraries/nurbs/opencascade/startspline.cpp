/*
 * Opens periodic splines where their edges begin. Each edge found in a shape is changed in place:
 * it gets an open copy of its spline and a range that fits the copy. Edges on other curves, or
 * within the range of their spline, stay as they are.
 */
#include "nurbs/opencascade/startspline.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Vertex.hxx>

namespace kit::exchange {
namespace {

void StartSplineAtEdge(const TopoDS_Edge& edge) {
  double low, high;
  TopLoc_Location location;
  const auto closed = Handle(Geom_BSplineCurve)::DownCast(BRep_Tool::Curve(edge, location, low, high));
  if (closed.IsNull() || !closed->IsPeriodic()) return;
  if (low >= closed->FirstParameter() && high <= closed->LastParameter()) return;
  const double period = closed->LastParameter() - closed->FirstParameter(),
               reach = GeomAdaptor_Curve(closed).Resolution(kHair);
  const bool isWhole = high - low > period - reach;
  // On a spline from 0 to 10, an edge from 12 to 15 becomes one from 2 to 5, so that the new
  // origin lies in the range.
  if (low > closed->LastParameter() - reach) {
    low -= period;
    high -= period;
  }
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(closed->Copy());
  spline->SetOrigin(low, reach);
  spline->SetNotPeriodic();
  BRep_Builder builder;
  builder.UpdateEdge(edge, spline, location, BRep_Tool::Tolerance(edge));
  // The origin may have settled on a knot within reach of low, so the spline's own first parameter
  // counts here.
  builder.Range(edge, spline->FirstParameter(), isWhole ? spline->LastParameter() : high);
  for (TopExp_Explorer found(edge, TopAbs_VERTEX); found.More(); found.Next())
    builder.UpdateVertex(TopoDS::Vertex(found.Current()), kHair);
}

}  // namespace

void StartSplinesAtEdges(const TopoDS_Shape& shape) {
  for (TopExp_Explorer found(shape, TopAbs_EDGE); found.More(); found.Next())
    StartSplineAtEdge(TopoDS::Edge(found.Current()));
}

}  // namespace kit::exchange
