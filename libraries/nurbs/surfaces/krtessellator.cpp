/*
 * Turns surfaces into triangle meshes, either one mesh for each surface or a single mesh across
 * all of them. Trim loops become polygons, a mesher yields points and triangles, equal points are
 * welded, and degenerate triangles are dropped before the mesh is made. A single surface has two
 * meshers and then its attached mesh to fall back on, while the joined path closes the gaps
 * between neighbours after welding. Failures of the kind misc::krException end up in reports, and
 * the caller gets an empty mesh rather than a null pointer.
 */
#include "nurbs/surfaces/krtessellator.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <span>

#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/mesh/weldpoints.h"
#include "misc/krkrshapedepotexception.h"
#include "misc/threads/krparallelfor.h"
#include "nurbs/opencascade/meshface.h"
#include "nurbs/tessellation/closegaps.h"
#include "nurbs/tessellation/joinedsurfaces.h"
#include "nurbs/tessellation/krpyxmesheradaptersexception.h"
#include "nurbs/tessellation/tessellatesurface.h"

namespace {

using Units = krTessellator::Units;
using krMesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;

// The polygons are computed anew at the tolerance of the mesh instead of taking those the loops
// may hold. An empty result stands for an untrimmed surface.
lattix::ParameterLoops GetLoops(const krSurfaceInt& surface, double tolerance) {
  lattix::ParameterLoops loops;
  if (!surface.IsTrimmed()) return loops;
  for (const krTrimLoopInt& loop : surface.GetTrimLoops()) {
    loops.push_back(loop.ComputePolygon(surface.GetNativeSurface(), tolerance));
  }
  return loops;
}

// Points without a normal get that of the triangles around them. All become as long as 1.
void CompleteNormals(const krMesh& mesh, std::vector<Point>& normals) {
  std::vector<bool> isMissing;
  for (Point& normal : normals) {
    // The flags are settled before anything is added, so a normal that is filled in below still
    // counts as missing for the next triangle and collects all its neighbours. Means that cancel
    // out count too: (0, 0, 1) and (0, 0, -1) welded into one point sum to zero.
    isMissing.push_back(normal.Length() < 1e-6);
    if (isMissing.back()) normal = {};
  }
  const std::vector<Point>& points = mesh.GetPoints();
  for (const auto& triangle : mesh.GetTriangles()) {
    const auto& [a, b, c] = triangle.vertices;
    const Point normal = cadcam::GetFaceNormal(points[a], points[b], points[c]);
    if (cadcam::HasVanished(normal)) continue;
    for (const uint32_t vertex : triangle.vertices) {
      // Each triangle adds a unit vector, so large and small ones weigh the same.
      if (isMissing[vertex]) normals[vertex] += normal.Normalized();
    }
  }
  for (Point& normal : normals) {
    // A point that no usable triangle touches keeps its zero vector, which can't be normalized.
    if (normal != Point()) normal.Normalize();
  }
}

void SetNormals(krMesh& mesh, std::vector<Point> normals) {
  mesh.ChangeNormals([&](std::vector<Point>& own) { own = std::move(normals); });
  // With one normal for each point, the normal index of a corner equals its vertex index. The
  // corners must be set again whenever the list of normals is replaced like this.
  mesh.ChangeTriangles([](krMesh::Triangles& triangles) {
    for (auto& triangle : triangles)
      std::copy(std::begin(triangle.vertices), std::end(triangle.vertices), triangle.cornerNormals);
  });
}

// One for each point of the mesh; where several of the surface became one, their mean. The tip of a cone may
// have none there.
std::vector<Point> GetNormals(const krSurfaceInt& surface, const lattix::SurfaceMesh& source,
                              const std::vector<uint32_t>& places, const krMesh& mesh) {
  // Sums start at zero, one for each welded point. If source points 2 and 7 share place 2, both
  // normals are added there, and CompleteNormals makes the sum a unit vector.
  std::vector<Point> normals(mesh.GetPoints().size());
  for (size_t i = 0; i < places.size(); ++i) {
    const kit::ParameterPoint& p = source.parameters[i];
    const Point normal = kit::GetNormal(surface.GetNativeSurface(), p.x, p.y).value;
    normals[places[i]] += surface.IsReversed() ? -normal : normal;
  }
  CompleteNormals(mesh, normals);
  return normals;
}

// Points that are equal became one. Triangles have their places, and three different ones.
struct WeldedTriangles {
  std::vector<Point> points;     // in the order that meshes keep
  std::vector<uint32_t> places;  // of the given points
  lattix::Triangles triangles;
  std::vector<size_t> ends;  // of the triangles of each part
};

// All parts are welded in one go, so points that neighbouring parts have in common become one
// vertex and their triangles are connected.
WeldedTriangles Weld(std::span<const lattix::SurfaceMesh> parts) {
  std::vector<Point> given;
  for (const lattix::SurfaceMesh& part : parts) {
    given.insert(given.end(), part.points.begin(), part.points.end());
  }
  constexpr double kPrecision = cadcam::kDefaultPrecision<double>;
  auto [points, places] = cadcam::WeldPoints(given, kPrecision, kPrecision);
  WeldedTriangles result{std::move(points), std::move(places), {}, {}};
  size_t first = 0;
  for (const lattix::SurfaceMesh& part : parts) {
    for (const auto& t : part.triangles) {
      // Corner indices count within their part, while places runs through all parts. If the first
      // part has 4 points, corner 1 of the second part is found at places[5].
      const uint32_t a = result.places[first + t[0]], b = result.places[first + t[1]],
                     c = result.places[first + t[2]];
      // Welding can pull two corners of a narrow triangle together, which leaves it without an
      // area.
      if (a != b && b != c && c != a) result.triangles.push_back({a, b, c});
    }
    first += part.points.size();
    // The ends are running totals, taken after collapsed triangles are gone. Parts that keep 2 and
    // 3 triangles give 2 and 5; a part that keeps none repeats the value before it.
    result.ends.push_back(result.triangles.size());
  }
  return result;
}

krMesh MakeMesh(WeldedTriangles welded, Units units) {
  // Flat triangles are dissolved first, while the neighbours can still be rearranged; merely
  // leaving them out below could open the mesh along their edges.
  lattix::DissolveFlatTriangles(welded.points, welded.triangles);
  krMesh::Triangles triangles;
  triangles.reserve(welded.triangles.size());
  for (const auto& [a, b, c] : welded.triangles) {
    const Point normal = cadcam::GetFaceNormal(welded.points[a], welded.points[b], welded.points[c]);
    if (!cadcam::HasVanished(normal)) triangles.emplace_back(a, b, c, normal);
  }
  // An empty mesh is treated as a failure here, so it is never returned as a result.
  if (triangles.empty()) throw PX_SPACE::krPyxMesherAdaptersException(9508);
  return krMesh(std::move(welded.points), std::move(triangles), units);
}

krMesh FinishMesh(const krSurfaceInt& surface, lattix::SurfaceMesh source, Units units, bool hasNormals) {
  if (surface.IsReversed()) {
    // Swapping two corners turns the winding round, (0, 1, 2) into (2, 1, 0). This has to precede
    // MakeMesh, which derives the face normals from the winding; GetNormals flips the vertex
    // normals to match.
    for (auto& corners : source.triangles) std::swap(corners[0], corners[2]);
  }
  WeldedTriangles welded = Weld({&source, 1});
  // Taken out before MakeMesh consumes the rest, since GetNormals still needs to know which welded
  // point each source point went to.
  const std::vector<uint32_t> places = std::move(welded.places);
  krMesh mesh = MakeMesh(std::move(welded), units);
  if (hasNormals) SetNormals(mesh, GetNormals(surface, source, places, mesh));
  return mesh;
}

// For surfaces that the tessellator gives up on.
lattix::SurfaceMesh TessellateOtherwise(const krSurfaceInt& surface, double tolerance) {
  const kit::Surface& native = surface.GetNativeSurface();
  kit::Result<kit::exchange::FaceMesh> face =
      kit::exchange::MeshFace(native, GetLoops(surface, tolerance), tolerance);
  if (face.status != kit::Status::Success) {
    throw misc::krException(0, L"krShapeDepot::SetMesh - Could not call N_tessur succcessfuly!");
  }
  lattix::SurfaceMesh mesh{std::move(face.value.parameters), {}, std::move(face.value.triangles), {}};
  // Points are evaluated in the order of the parameters, because GetNormals relies on
  // parameters[i] belonging to points[i].
  for (const kit::ParameterPoint& p : mesh.parameters) mesh.points.push_back(kit::Evaluate(native, p.x, p.y));
  return mesh;
}

// How far borders of neighbours in CAD files may be apart, whatever the tolerance of the mesh: up to 0.05 mm.
// Inches may be marked as metric, so no more than a thousandth of the part.
double GetUsualGap(const std::vector<Point>& points, Units units) {
  cadcam::kr3dBoundingBox<double> box;
  for (const Point& p : points) box.Extend(p);
  const double usual = units == Units::Inch ? 0.05 * measures::krUnitsFactory::MetricToInch() : 0.05;
  // A metric part with a diagonal of 20 gets 0.02, and from a diagonal of 50 upwards the limit of
  // 0.05 applies. Without points there is no box to measure.
  return points.empty() ? 0 : std::min(usual, 1e-3 * box.GetDiagonalLength());
}

// Without those that can't be cut into triangles, which are counted.
krMesh TessellateJoined(const krSurfArrayInt& surfaces, const lattix::GridSettings& settings, Units units,
                        size_t& missing) {
  std::vector<lattix::TrimmedSurface> sources;
  std::exception_ptr failure;
  for (size_t i = 0; i < surfaces.Size(); ++i) {
    const krSurfaceInt& surface = surfaces.GetAt(i);
    try {
      sources.push_back(
          {surface.GetNativeSurface(), GetLoops(surface, settings.tolerance), surface.IsReversed()});
    } catch (const misc::krException&) {
      // A surface whose loops fail is left out and the others go on. The exception is kept for the
      // case that no surface remains, so that the caller learns the cause.
      failure = std::current_exception();
    }
  }
  if (sources.empty() && failure) std::rethrow_exception(failure);
  const std::vector<lattix::SurfaceMesh> meshes = lattix::TessellateJoined(sources, settings);
  // Counting from all surfaces covers both losses: of 5 surfaces, one dropped above and one with
  // an empty mesh leave 3 good ones, so 2 are missing.
  missing = surfaces.Size() - static_cast<size_t>(std::count_if(
                                  meshes.begin(), meshes.end(),
                                  [](const lattix::SurfaceMesh& mesh) { return !mesh.triangles.empty(); }));
  WeldedTriangles welded = Weld(meshes);
  // Borders that run along each other meet within a few tolerances, as far as the file is that exact.
  const double width = 2.5 * settings.tolerance, gap = std::max(width, GetUsualGap(welded.points, units));
  lattix::CloseGaps(welded.points, welded.ends, gap, width, welded.triangles);
  return MakeMesh(std::move(welded), units);
}

Units GetUnits(const krSurfaceInt& surface) {
  return surface.GetMesh() ? surface.GetMesh()->GetUnits() : measures::krUnitsFactory::Metric;
}

}  // namespace

void krTessellator::TessellationParams::SetMaximumEdgeLength(const double& length) {
  // Written as a negation so that NaN is refused as well. Values down to -1e-12 pass as rounding
  // noise around zero.
  if (!(length >= -1e-12)) throw krKRShapeDepotException(1998);
  maximumEdgeLength_ = length;
}

lattix::GridSettings krTessellator::GetSettings(double tolerance) const {
  // A length of 0 is passed when the limit is switched off.
  return {tolerance, params_.GetMaximumEdgeLengthFlg() ? params_.GetMaximumEdgeLength() : 0};
}

krTessellator::Mesh krTessellator::Tessellate(const krSurfaceInt& surface, double tolerance,
                                              const Units* units, SurfaceTessellationReport& report) const {
  const Units meshUnits = units ? *units : GetUnits(surface);
  report = {};
  // Runs one method through to the finished mesh, so a failure while welding or setting normals
  // also leads on to the next method. An empty pointer means failure.
  const auto attempt = [&](TessErrorCode failure, auto&& tessellate) -> Mesh {
    try {
      return misc::MakeAutoPointer<krMesh>(
          FinishMesh(surface, tessellate(), meshUnits, populateVertexNormals_));
    } catch (const misc::krException& exception) {
      // Has to be read before the code is overwritten. When both methods fail, the code is that of
      // the second and the messages are joined by a full stop; when only the first fails, its code
      // stays in the report beside a usable mesh.
      const bool isFirst = report.GetErrorCode() == NoError;
      report.SetErrorCode(failure);
      report.SetErrorMessage(isFirst ? exception.GetMessage()
                                     : report.GetErrorMessage() + L"." + exception.GetMessage());
      return {};
    }
  };
  const lattix::GridSettings settings = GetSettings(tolerance);
  Mesh mesh = attempt(FirstMethodFailed, [&] {
    return lattix::TessellateSurface(surface.GetNativeSurface(), GetLoops(surface, tolerance), settings);
  });
  if (!mesh) mesh = attempt(AttachedMesh, [&] { return TessellateOtherwise(surface, tolerance); });
  if (mesh) return mesh;
  // TessellateAll dereferences each result, so an empty mesh is returned here and not a null
  // pointer.
  if (!surface.GetMesh()) return misc::MakeAutoPointer<krMesh>(meshUnits);
  // A copy, because SetNormals would otherwise change the mesh that the surface holds.
  mesh = misc::MakeAutoPointer<krMesh>(*surface.GetMesh());
  const size_t points = surface.GetMesh()->GetPoints().size();
  if (populateVertexNormals_ && surface.GetMesh()->GetNormals().size() != points) {
    // Zero vectors all count as missing, so every normal is derived from the triangles.
    std::vector<Point> normals(points);
    CompleteNormals(*surface.GetMesh(), normals);
    SetNormals(*mesh, std::move(normals));
  }
  return mesh;
}

misc::krAutoPointer<krMeshArray> krTessellator::TessellateAll(const krSurfArrayInt& surfaces,
                                                              double tolerance, const Units* units,
                                                              Reports& reports) {
  const size_t count = surfaces.Size();
  std::vector<Mesh> meshes(count);
  reports.assign(count, {});
  // Both lists have their full size beforehand and each task writes to its own index only, so the
  // tasks need no lock. The shared last_ is left until they are done.
  misc::krParallelFor({}, 0, static_cast<int32_t>(count), [&](int32_t i) {
    const size_t index = static_cast<size_t>(i);
    meshes[index] = Tessellate(surfaces.GetAt(index), tolerance, units, reports[index]);
  });
  last_ = count > 0 ? reports.back() : SurfaceTessellationReport();
  auto result = misc::MakeAutoPointer<krMeshArray>();
  for (size_t i = 0; i < count; ++i) {
    // Added one after another, which keeps the meshes in the order of the surfaces, empty ones
    // included. Index i therefore means the same in the surfaces, meshes and reports.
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
  // A null pointer for the units lets each surface use those of its own mesh, so the results may
  // differ in units. The reports are dropped here, but last_ still keeps that of the final
  // surface.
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

krTessellator::Mesh krTessellator::GetSeamlessTessellationFromSurfArray(const krSurfArray& surfaces,
                                                                        double tolerance) {
  for (size_t i = 0; i < surfaces.Size(); ++i) {
    const krSurfaceInt& surface = surfaces.GetInt().GetAt(i);
    // One mesh can have only one unit, so the first surface that already has a mesh decides for
    // all.
    if (surface.GetMesh())
      return GetSeamlessTessellationFromSurfArray(surfaces, tolerance, GetUnits(surface));
  }
  return GetSeamlessTessellationFromSurfArray(surfaces, tolerance, measures::krUnitsFactory::Metric);
}

krTessellator::Mesh krTessellator::GetSeamlessTessellationFromSurfArray(const krSurfArray& surfaces,
                                                                        double tolerance, Units units) {
  last_ = {};
  try {
    size_t missing = 0;
    krMesh mesh = TessellateJoined(surfaces.GetInt(), GetSettings(tolerance), units, missing);
    // Missing surfaces don't fail the call: the mesh of the others is returned, and the report
    // says, for example, that 2 of 5 are missing.
    if (missing > 0) {
      last_.SetErrorCode(FirstMethodFailed);
      last_.SetErrorMessage(std::to_wstring(missing) + L" of " + std::to_wstring(surfaces.Size()) +
                            L" surfaces are missing in the mesh");
    }
    return misc::MakeAutoPointer<krMesh>(std::move(mesh));
  } catch (const misc::krException& exception) {
    last_.SetErrorCode(FirstMethodFailed);
    last_.SetErrorMessage(exception.GetMessage());
  }
  return misc::MakeAutoPointer<krMesh>(units);
}
