/*
 * Turns splines and trimmed surfaces into the geometry of Open CASCADE. Curves and surfaces go
 * through the same steps: their knots are merged first, then counted into values with
 * multiplicities, and at last copied into arrays that start at 1. Parameter curves take the way of
 * the space curves and drop z. Faces are built from a converted surface and loops in its
 * parameters, whose edges get their space curves at the very end.
 */
#include "nurbs/opencascade/tomodeller.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Standard_Failure.hxx>
#include <TopoDS_Wire.hxx>

#include <algorithm>
#include <cmath>

namespace kit::exchange {
namespace {

struct Knots {
  TColStd_Array1OfReal values;
  TColStd_Array1OfInteger multiplicities;
};

// Knots count as the same if they are equal to the last bit and follow each other, so MergeKnots
// has to come first. {0, 0, 0, 1, 2, 2, 2} becomes the values 0, 1, 2 with the multiplicities 3,
// 1, 3.
Knots CountKnots(const std::vector<double>& knots) {
  std::vector<std::pair<double, int>> counted;
  for (const double knot : knots) {
    if (counted.empty() || counted.back().first != knot) counted.emplace_back(knot, 0);
    ++counted.back().second;
  }
  const int count = static_cast<int>(counted.size());
  Knots result{TColStd_Array1OfReal(1, count), TColStd_Array1OfInteger(1, count)};
  for (int i = 0; i < count; ++i) {
    result.values(i + 1) = counted[static_cast<size_t>(i)].first;
    result.multiplicities(i + 1) = counted[static_cast<size_t>(i)].second;
  }
  return result;
}

// The modeller wants knots that are more than neighbouring numbers apart, and no jumps. Those that are too
// near become one. Where that is more than the degree allows, or a host repeats a point together with its
// knot, what is the same as before it is dropped.
template <class IsRepeated, class Drop>
void MergeKnots(std::vector<double>& knots, int degree, IsRepeated&& isRepeated, Drop&& drop) {
  // Compares with the knot before as already changed, so a whole run of near neighbours ends up at
  // its first value.
  for (size_t i = 1; i < knots.size(); ++i) {
    if (knots[i] <= std::nextafter(knots[i - 1], INFINITY)) knots[i] = knots[i - 1];
  }
  const size_t order = static_cast<size_t>(degree) + 1;
  // Looks for degree + 1 equal knots inside the curve; the runs at both ends may have that many
  // and stay. With degree 2, {0, 0, 0, 1, 1, 1, 2, 2, 2} loses a 1 at i = 3 if points 3 and 2 are
  // the same. A knot and a point go together, so their numbers keep matching. After a drop, i
  // stays, as the next knot has moved there.
  for (size_t i = 1; i + order < knots.size();) {
    if (knots[i] == knots[i + order - 1] && isRepeated(i)) {
      drop(i);
      knots.erase(knots.begin() + static_cast<ptrdiff_t>(i));
    } else {
      ++i;
    }
  }
}

bool IsSame(const cadcam::krControlPoint& a, const cadcam::krControlPoint& b) {
  return a.weight == b.weight && (ToPoint(a) - ToPoint(b)).Length() <= kModelTolerance;
}

Curve MergeKnots(Curve curve) {
  std::vector<cadcam::krControlPoint>& points = curve.points;
  MergeKnots(
      curve.knots, curve.degree, [&](size_t i) { return IsSame(points[i], points[i - 1]); },
      [&](size_t i) { points.erase(points.begin() + static_cast<ptrdiff_t>(i)); });
  return curve;
}

Surface MergeKnotsU(Surface surface) {
  // Works out the row anew at each call, since erasing from the net makes older iterators invalid.
  const auto getRow = [&](size_t i) {
    return surface.net.begin() + static_cast<ptrdiff_t>(i * surface.columns);
  };
  MergeKnots(
      surface.knotsU, surface.degreeU,
      [&](size_t i) { return std::equal(getRow(i), getRow(i + 1), getRow(i - 1), IsSame); },
      [&](size_t i) {
        surface.net.erase(getRow(i), getRow(i + 1));
        --surface.rows;
      });
  return surface;
}

TopoDS_Wire MakeWire(const Handle(Geom_Surface) & surface, const Curve& loop, bool isOutline) {
  // Outlines must run counterclockwise in the parameters and holes clockwise, so a loop with the
  // wrong sign of area is reversed. Callers may pass either direction.
  const Curve turned = (GetLoopArea(loop) > 0) == isOutline ? loop : Reverse(loop);
  BRepBuilderAPI_MakeEdge edge(ToModeller2d(turned), surface);
  return BRepBuilderAPI_MakeWire(edge.Edge()).Wire();
}

}  // namespace

Handle(Geom_Surface) ToModeller(const Surface& given) {
  // Rows are all that MergeKnotsU can drop. The surface is therefore transposed to treat its
  // columns the same way, and then transposed back.
  const Surface surface = Transpose(MergeKnotsU(Transpose(MergeKnotsU(given))));
  const int rows = static_cast<int>(surface.rows), columns = static_cast<int>(surface.columns);
  TColgp_Array2OfPnt points(1, rows, 1, columns);
  TColStd_Array2OfReal weights(1, rows, 1, columns);
  for (int i = 0; i < rows; ++i) {
    for (int j = 0; j < columns; ++j) {
      const cadcam::krControlPoint& p = surface.GetPoint(static_cast<size_t>(i), static_cast<size_t>(j));
      const Point place = ToPoint(p);
      points(i + 1, j + 1) = gp_Pnt(place.x, place.y, place.z);
      weights(i + 1, j + 1) = p.weight;
    }
  }
  const Knots u = CountKnots(surface.knotsU), v = CountKnots(surface.knotsV);
  return new Geom_BSplineSurface(points, weights, u.values, v.values, u.multiplicities, v.multiplicities,
                                 surface.degreeU, surface.degreeV);
}

Handle(Geom_Curve) ToModeller(const Curve& given) {
  // The curve is cut to its own domain before its knots are merged, so the counts below have to be
  // taken from the result and not from what was given.
  const Curve curve = MergeKnots(CutPiece(given, given.GetDomain()));
  const int count = static_cast<int>(curve.points.size());
  TColgp_Array1OfPnt points(1, count);
  TColStd_Array1OfReal weights(1, count);
  for (int i = 0; i < count; ++i) {
    const cadcam::krControlPoint& p = curve.points[static_cast<size_t>(i)];
    const Point place = ToPoint(p);
    points(i + 1) = gp_Pnt(place.x, place.y, place.z);
    weights(i + 1) = p.weight;
  }
  const Knots knots = CountKnots(curve.knots);
  return new Geom_BSplineCurve(points, weights, knots.values, knots.multiplicities, curve.degree);
}

Handle(Geom2d_Curve) ToModeller2d(const Curve& given) {
  // The cast always succeeds, because the overload for curves creates a B-spline. Poles, weights
  // and knots are read from that one, after merging, and so fit together.
  const Handle(Geom_BSplineCurve) curve = Handle(Geom_BSplineCurve)::DownCast(ToModeller(given));
  TColgp_Array1OfPnt2d points(1, curve->NbPoles());
  for (int i = 1; i <= curve->NbPoles(); ++i) points(i) = gp_Pnt2d(curve->Pole(i).X(), curve->Pole(i).Y());
  TColStd_Array1OfReal weights(1, curve->NbPoles());
  curve->Weights(weights);
  return new Geom2d_BSplineCurve(points, weights, curve->Knots(), curve->Multiplicities(), curve->Degree());
}

// The first loop is the outline and the others are holes. Without loops the face covers the whole
// surface within its natural bounds.
TopoDS_Face MakeFace(const Surface& surface, std::span<const Curve> loops) {
  const Handle(Geom_Surface) converted = ToModeller(surface);
  BRepBuilderAPI_MakeFace face;
  if (loops.empty()) {
    face.Init(converted, true, 1e-7);
  } else {
    face = BRepBuilderAPI_MakeFace(converted, MakeWire(converted, loops[0], true));
    for (const Curve& hole : loops.subspan(1)) face.Add(MakeWire(converted, hole, false));
  }
  if (!face.IsDone()) throw Standard_Failure("not a face");
  // The edges were made from parameter curves alone, and this computes their curves in space.
  BRepLib::BuildCurves3d(face.Face());
  return face.Face();
}

}  // namespace kit::exchange
