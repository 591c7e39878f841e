/*
 * Turns a trimmed spline surface into triangles over its parameter plane, with OpenCASCADE as the
 * mesher. The surface is converted first; each loop then becomes a wire of straight sides in that
 * plane, and the wires bound a face. The mesher leaves its triangulation in the face, from where
 * it is read back as parameters and corner indices. Exceptions of OpenCASCADE end as a status and
 * don't reach the caller.
 */
#include "platform/nurbskit/exchange/meshface.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRep_Tool.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Poly_Triangulation.hxx>
#include <Standard_Failure.hxx>
#include <TopLoc_Location.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>

namespace kit::exchange {
namespace {

struct Knots {
  TColStd_Array1OfReal values;
  TColStd_Array1OfInteger multiplicities;
};

// Folds repeated knots into counts: 0, 0, 0, 1, 2, 2, 2 gives the values 0, 1, 2 with
// multiplicities 3, 1, 3. Only neighbours that are exactly equal are joined.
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

Handle(Geom_Surface) ConvertSurface(const Surface& surface) {
  const int rows = static_cast<int>(surface.rows), columns = static_cast<int>(surface.columns);
  // OpenCASCADE's arrays are given bounds from 1 here, hence the shift by one in each index.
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

TopoDS_Wire MakeWire(const Handle(Geom_Surface) & surface, std::vector<ParameterPoint> loop, bool isOutline) {
  // The last side already runs back to the start, so a repeated first point would add a side
  // without length.
  if (loop.size() > 1 && loop.front() == loop.back()) loop.pop_back();
  double area = 0;
  // Twice the signed area, summed as a fan around the first corner. (0,0), (1,0), (1,1) gives 1:
  // kept as an outline, reversed as a hole. Outlines thus run counterclockwise and holes
  // clockwise.
  for (size_t i = 2; i < loop.size(); ++i) area += (loop[i - 1] - loop[0]).Cross(loop[i] - loop[0]);
  if ((area > 0) != isOutline) std::reverse(loop.begin(), loop.end());
  BRepBuilderAPI_MakeWire wire;
  for (size_t i = 0; i < loop.size(); ++i) {
    const ParameterPoint &start = loop[i], &end = loop[(i + 1) % loop.size()];
    const Handle(Geom2d_TrimmedCurve) side =
        GCE2d_MakeSegment(gp_Pnt2d(start.x, start.y), gp_Pnt2d(end.x, end.y));
    wire.Add(BRepBuilderAPI_MakeEdge(side, surface).Edge());
  }
  return wire.Wire();
}

FaceMesh GetMesh(const TopoDS_Face& face) {
  TopLoc_Location location;
  const Handle(Poly_Triangulation) triangulation = BRep_Tool::Triangulation(face, location);
  FaceMesh mesh;
  // Without parameters at its nodes a triangulation is of no use here; the empty mesh makes the
  // caller report NotConverging.
  if (triangulation.IsNull() || !triangulation->HasUVNodes()) return mesh;
  for (int i = 1; i <= triangulation->NbNodes(); ++i) {
    const gp_Pnt2d node = triangulation->UVNode(i);
    mesh.parameters.push_back({node.X(), node.Y()});
  }
  for (int i = 1; i <= triangulation->NbTriangles(); ++i) {
    int a, b, c;
    triangulation->Triangle(i).Get(a, b, c);
    std::array<uint32_t, 3> corners{static_cast<uint32_t>(a - 1), static_cast<uint32_t>(b - 1),
                                    static_cast<uint32_t>(c - 1)};
    const ParameterPoint& p = mesh.parameters[corners[0]];
    // Makes triangles counterclockwise in the parameter plane. Corners at (0,0), (0,1), (1,0) have
    // the cross product -1, so the last two change places.
    if ((mesh.parameters[corners[1]] - p).Cross(mesh.parameters[corners[2]] - p) < 0) {
      std::swap(corners[1], corners[2]);
    }
    mesh.triangles.push_back(corners);
  }
  return mesh;
}

}  // namespace

Result<FaceMesh> MeshFace(const Surface& surface, std::span<const std::vector<ParameterPoint>> loops,
                          double tolerance) {
  // Negated so that NaN is refused too.
  if (!(tolerance >= 1e-7)) return {{}, Status::InvalidInput};
  try {
    const Handle(Geom_Surface) converted = ConvertSurface(surface);
    BRepBuilderAPI_MakeFace face;
    if (loops.empty()) {
      // Without loops the face takes the natural borders of the surface.
      face.Init(converted, true, 1e-7);
    } else {
      face = BRepBuilderAPI_MakeFace(converted, MakeWire(converted, loops[0], true));
      for (const auto& hole : loops.subspan(1)) face.Add(MakeWire(converted, hole, false));
    }
    if (!face.IsDone()) return {{}, Status::NotConverging};
    // The edges were made from parameter curves alone. They need their curves in space before the
    // mesher can divide them.
    BRepLib::BuildCurves3d(face.Face());
    BRepMesh_IncrementalMesh(face.Face(), tolerance, false, 0.5, false);
    FaceMesh mesh = GetMesh(face.Face());
    const Status status = mesh.triangles.empty() ? Status::NotConverging : Status::Success;
    return {std::move(mesh), status};
  } catch (const Standard_Failure&) {
    return {{}, Status::NotConverging};
  }
}

}  // namespace kit::exchange
