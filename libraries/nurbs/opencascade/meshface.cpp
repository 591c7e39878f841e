/*
 * Meshes a trimmed spline surface with Open CASCADE and hands back triangles in the parameter
 * plane alone. Each loop becomes a closed curve of degree one, the face made of these is meshed in
 * place, and the triangulation is then read back from that face. Failures of the modeller come out
 * as a status.
 */
#include "nurbs/opencascade/meshface.h"

#include <BRepMesh_IncrementalMesh.hxx>
#include <BRep_Tool.hxx>
#include <Poly_Triangulation.hxx>
#include <Standard_Failure.hxx>
#include <TopLoc_Location.hxx>

#include "nurbs/opencascade/tomodeller.h"

namespace kit::exchange {
namespace {

Curve MakePolygon(std::vector<ParameterPoint> loop) {
  if (loop.empty()) throw Standard_Failure("a loop without points");
  if (loop.front() != loop.back()) loop.push_back(loop.front());
  // Degree one needs two knots more than points: a triangle, closed to four points, gets 0, 0, 1,
  // 2, 3, 3.
  Curve curve{1, {}, {0}};
  for (size_t i = 0; i < loop.size(); ++i) {
    curve.points.push_back(ToControlPoint({loop[i].x, loop[i].y, 0}));
    curve.knots.push_back(static_cast<double>(i));
  }
  curve.knots.push_back(curve.knots.back());
  return curve;
}

FaceMesh GetMesh(const TopoDS_Face& face) {
  TopLoc_Location location;
  const Handle(Poly_Triangulation) triangulation = BRep_Tool::Triangulation(face, location);
  FaceMesh mesh;
  // The empty mesh becomes NotConverging in MeshFace.
  if (triangulation.IsNull() || !triangulation->HasUVNodes()) return mesh;
  for (int i = 1; i <= triangulation->NbNodes(); ++i) {
    const gp_Pnt2d node = triangulation->UVNode(i);
    mesh.parameters.push_back({node.X(), node.Y()});
  }
  for (int i = 1; i <= triangulation->NbTriangles(); ++i) {
    int a, b, c;
    triangulation->Triangle(i).Get(a, b, c);
    // Open CASCADE counts nodes from 1, the mesh from 0.
    std::array<uint32_t, 3> corners{static_cast<uint32_t>(a - 1), static_cast<uint32_t>(b - 1),
                                    static_cast<uint32_t>(c - 1)};
    const ParameterPoint& p = mesh.parameters[corners[0]];
    // Corners (0,0), (0,1), (1,0) give -1, so the last two change places.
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
  // Written this way round, the test turns NaN away too.
  if (!(tolerance >= 1e-7)) return {{}, Status::InvalidInput};
  try {
    std::vector<Curve> curves;
    for (const auto& loop : loops) curves.push_back(MakePolygon(loop));
    const TopoDS_Face face = MakeFace(surface, curves);
    // The triangulation stays in the face, so the mesher itself can go. Tolerance is an absolute
    // distance, 0.5 an angle in radians.
    BRepMesh_IncrementalMesh(face, tolerance, false, 0.5, false);
    FaceMesh mesh = GetMesh(face);
    const Status status = mesh.triangles.empty() ? Status::NotConverging : Status::Success;
    return {std::move(mesh), status};
  } catch (const Standard_Failure&) {
    return {{}, Status::NotConverging};
  }
}

}  // namespace kit::exchange
