#include "nurbs/surfaces/krtessellator.h"

#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/mesh/weldpoints.h"
#include "misc/krkrshapedepotexception.h"
#include "misc/krparallelfor.h"
#include "nurbs/lattix/krpyxmesheradaptersexception.h"
#include "nurbs/lattix/tessellatesurface.h"

namespace {

using Units = krTessellator::Units;
using krMesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;

lattix::ParameterLoops GetLoops(const krSurfaceInt& surface, double tolerance) {
  lattix::ParameterLoops loops;
  if (!surface.IsTrimmed()) return loops;
  for (const krTrimLoopInt& loop : surface.GetTrimLoops()) {
    loops.push_back(loop.ComputePolygon(surface.GetNativeSurface(), tolerance));
  }
  return loops;
}

// One for each point of the mesh; where several of the surface became one, their mean. Points without a
// normal, as the tip of a cone may be, get that of the triangles around them.
std::vector<Point> GetNormals(const krSurfaceInt& surface, const lattix::SurfaceMesh& source,
                              const std::vector<uint32_t>& places, const krMesh& mesh) {
  std::vector<Point> normals(mesh.GetPoints().size());
  for (size_t i = 0; i < places.size(); ++i) {
    const kit::ParameterPoint& p = source.parameters[i];
    const Point normal = kit::GetNormal(surface.GetNativeSurface(), p.x, p.y).value;
    normals[places[i]] += surface.IsReversed() ? -normal : normal;
  }
  constexpr double kNoDirection = 1e-6;
  for (const auto& triangle : mesh.GetTriangles()) {
    for (const uint32_t vertex : triangle.vertices) {
      if (normals[vertex].Length() < kNoDirection)
        normals[vertex] += kNoDirection * triangle.normal.Normalized();
    }
  }
  for (Point& normal : normals) {
    if (normal != Point()) normal.Normalize();
  }
  return normals;
}

krMesh TessellateSurface(const krSurfaceInt& surface, const lattix::GridSettings& settings, Units units,
                         bool hasNormals) {
  const lattix::SurfaceMesh source =
      lattix::TessellateSurface(surface.GetNativeSurface(), GetLoops(surface, settings.tolerance), settings);
  // The order in which meshes keep their points.
  constexpr double kPrecision = cadcam::kDefaultPrecision<double>;
  auto [points, places] = cadcam::WeldPoints(source.points, kPrecision, kPrecision);
  krMesh::Triangles triangles;
  triangles.reserve(source.triangles.size());
  for (const auto& corners : source.triangles) {
    uint32_t a = places[corners[0]], b = places[corners[1]], c = places[corners[2]];
    if (surface.IsReversed()) std::swap(a, c);
    const Point normal = cadcam::GetFaceNormal(points[a], points[b], points[c]);
    if (a != b && b != c && c != a && !cadcam::HasVanished(normal)) triangles.emplace_back(a, b, c, normal);
  }
  if (triangles.empty()) throw PX_SPACE::krPyxMesherAdaptersException(9508);
  krMesh mesh(std::move(points), std::move(triangles), units);
  if (hasNormals) {
    mesh.ChangeNormals(
        [&](std::vector<Point>& normals) { normals = GetNormals(surface, source, places, mesh); });
  }
  return mesh;
}

Units GetUnits(const krSurfaceInt& surface) {
  return surface.GetMesh() ? surface.GetMesh()->GetUnits() : measures::krUnitsFactory::Metric;
}

}  // namespace

void krTessellator::TessellationParams::SetMaximumEdgeLength(const double& length) {
  if (!(length >= -1e-12)) throw krKRShapeDepotException(1998);
  maximumEdgeLength_ = length;
}

krTessellator::Mesh krTessellator::Tessellate(const krSurfaceInt& surface, double tolerance,
                                              const Units* units, SurfaceTessellationReport& report) const {
  const Units meshUnits = units ? *units : GetUnits(surface);
  const double maxEdgeLength = params_.GetMaximumEdgeLengthFlg() ? params_.GetMaximumEdgeLength() : 0;
  report = {};
  try {
    return misc::MakeAutoPointer<krMesh>(
        TessellateSurface(surface, {tolerance, maxEdgeLength}, meshUnits, populateVertexNormals_));
  } catch (const misc::krException& exception) {
    report.SetErrorCode(AttachedMesh);
    report.SetErrorMessage(exception.GetMessage());
  }
  return surface.GetMesh() ? misc::MakeAutoPointer<krMesh>(*surface.GetMesh())
                           : misc::MakeAutoPointer<krMesh>(meshUnits);
}

misc::krAutoPointer<krMeshArray> krTessellator::TessellateAll(const krSurfArrayInt& surfaces,
                                                              double tolerance, const Units* units,
                                                              Reports& reports) {
  const size_t count = surfaces.Size();
  std::vector<Mesh> meshes(count);
  reports.assign(count, {});
  misc::krParallelFor({}, 0, static_cast<int32_t>(count), [&](int32_t i) {
    const size_t index = static_cast<size_t>(i);
    meshes[index] = Tessellate(surfaces.GetAt(index), tolerance, units, reports[index]);
  });
  last_ = count > 0 ? reports.back() : SurfaceTessellationReport();
  auto result = misc::MakeAutoPointer<krMeshArray>();
  for (size_t i = 0; i < count; ++i) {
    result->AddMesh(*meshes[i]);
    if (meshes[i]->GetNumberOfTriangles() > 0) continue;
    reports[i].SetErrorCode(EmptyMesh);
    reports[i].SetErrorMessage(L"Empty mesh obtained after tesselation. " + reports[i].GetErrorMessage());
  }
  return result;
}

krTessellator::Mesh krTessellator::GetTessellationFromSurf(const krSurface& surface, double tolerance) {
  return Tessellate(surface.GetInt(), tolerance, nullptr, last_);
}

krTessellator::Mesh krTessellator::GetTessellationFromSurf(const krSurface& surface, double tolerance,
                                                           Units units) {
  return Tessellate(surface.GetInt(), tolerance, &units, last_);
}

misc::krAutoPointer<krMeshArray> krTessellator::GetTessellationFromSurfArray(const krSurfArray& surfaces,
                                                                             double tolerance) {
  Reports reports;
  return TessellateAll(surfaces.GetInt(), tolerance, nullptr, reports);
}

misc::krAutoPointer<krMeshArray> krTessellator::GetTessellationFromSurfArray(const krSurfArray& surfaces,
                                                                             double tolerance,
                                                                             Reports& reports) {
  return TessellateAll(surfaces.GetInt(), tolerance, nullptr, reports);
}

misc::krAutoPointer<krMeshArray> krTessellator::GetTessellationFromSurfArray(const krSurfArray& surfaces,
                                                                             double tolerance, Units units) {
  Reports reports;
  return TessellateAll(surfaces.GetInt(), tolerance, &units, reports);
}

misc::krAutoPointer<krMeshArray> krTessellator::GetTessellationFromSurfArray(const krSurfArray& surfaces,
                                                                             double tolerance, Units units,
                                                                             Reports& reports) {
  return TessellateAll(surfaces.GetInt(), tolerance, &units, reports);
}
