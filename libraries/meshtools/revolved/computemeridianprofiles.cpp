#include "meshtools/revolved/computemeridianprofiles.h"

#include <algorithm>
#include <span>

#include "cadcam/contours/clippolyline.h"
#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/calcmeshoutline.h"
#include "meshtools/krmeshfunctions.h"
#include "meshtools/krmeshgapbyplaneslicefixer.h"
#include "meshtools/refinemeshaboutaxis.h"
#include "meshtools/revolved/computeradialenvelope.h"

namespace meshtools {
namespace {

using namespace cadcam::kr2dPolygonSimplify;
using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;
using Space = cadcam::krTCylCoordSpace<double>;

// What the triangles cover when they turn, as (position along the axis, radius).
class Sweeper {
 public:
  Sweeper(const Mesh& mesh, const Space& space) : mesh_(mesh), space_(space) {
    for (uint32_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      Point sum;
      for (const uint32_t vertex : mesh.GetTriangles()[i].vertices) sum += mesh.GetPoints()[vertex];
      byAngle_.emplace_back(space.GetAngle(sum / 3), i);
    }
    std::ranges::sort(byAngle_);
  }

  PolyLines Sweep() const { return Sweep(byAngle_); }

 private:
  using Triangles = std::span<const std::pair<double, uint32_t>>;

  // A body that turns about the axis itself shows hundreds of thin triangles on top of each other. United by
  // halves, few of them meet at once.
  PolyLines Sweep(Triangles triangles) const {
    constexpr size_t kFew = 100;
    if (triangles.size() <= kFew) return SweepFew(triangles);
    PolyLines region = Sweep(triangles.first(triangles.size() / 2));
    std::ranges::move(Sweep(triangles.subspan(triangles.size() / 2)), std::back_inserter(region));
    return Simplify(region, FillRule::Positive);
  }

  PolyLines SweepFew(Triangles triangles) const {
    std::vector<Point> points;
    std::vector<cadcam::krTTriangle<double>> facets;
    for (const auto& [angle, i] : triangles) {
      const auto first = static_cast<uint32_t>(points.size());
      for (const uint32_t vertex : mesh_.GetTriangles()[i].vertices)
        points.push_back(mesh_.GetPoints()[vertex]);
      facets.emplace_back(first, first + 1, first + 2);
    }
    const auto toPlane = [&](const Point& point) {
      return ToAxialRadial(space_.GetRotationAxis(), space_.GetOrigin(), point);
    };
    return CalcMeshOutline(Mesh(std::move(points), std::move(facets), mesh_.GetUnits()),
                           {.toPlane = toPlane});
  }

  const Mesh& mesh_;
  const Space& space_;
  std::vector<std::pair<double, uint32_t>> byAngle_;
};

// What a plane through the axis cuts of the body. Radii are negative on one side of the axis. A body that
// closes round the axis is filled there, where its surface doesn't get to.
void AddSection(const Mesh& mesh, const Space& space, double gap, PolyLines& polygons) {
  const auto section = krMeshGapByPlaneSliceFixer::Slice(mesh, space.Get90DegreeVector(), space.GetOrigin(),
                                                         {.gapTolerance = gap, .keepDirection = false});
  for (const auto& line : section.front()) {
    if (line.GetPoints().size() < 4 || !line.IsClosed()) continue;
    PolyLine polygon;
    for (const Point& point : line.GetPoints()) {
      const Point offset = point - space.GetOrigin();
      polygon.AddPoint(offset.Dot(space.GetRotationAxis()), offset.Dot(space.GetZeroDegreeVector()));
    }
    polygon.Close();
    if (polygon.SignedArea() < 0) std::ranges::reverse(polygon.GetPoints());
    polygons.push_back(std::move(polygon));
  }
}

void AddMirrored(PolyLines& polygons) {
  for (size_t i = 0, count = polygons.size(); i < count; ++i) {
    PolyLine mirrored = polygons[i];
    for (auto& point : mirrored.GetPoints()) point.y = -point.y;
    std::ranges::reverse(mirrored.GetPoints());
    polygons.push_back(std::move(mirrored));
  }
}

}  // namespace

PolyLines ComputeMeridianProfiles(const krMeshes& meshes, const Point& axisDirection, const Point& axisPoint,
                                  double tolerance) {
  const Space space(axisPoint, axisDirection.Normalized());
  const double gap = 0.3 * tolerance;
  PolyLines polygons;
  for (const krMeshPointer& mesh : meshes) {
    // The section may run slantwise across seams that are open, and far along them.
    auto joined = misc::MakeAutoPointer<Mesh>(*mesh);
    krMeshFunctions::ConnectMeshPatches(gap, joined);
    const Mesh refined = RefineMeshAboutAxis(*joined, axisDirection, axisPoint, tolerance);
    std::ranges::move(Sweeper(refined, space).Sweep(), std::back_inserter(polygons));
    AddSection(refined, space, gap, polygons);
  }
  // Together with its mirror image, what closes round a hollow on the axis has a hole there.
  AddMirrored(polygons);
  polygons = SimplifyAndSmooth(polygons, FillRule::Positive, SmoothType::Closing, gap, 0.1 * gap);
  std::erase_if(polygons, [](const PolyLine& polygon) { return polygon.SignedArea() < 0; });
  PolyLines profiles;
  for (const PolyLine& polygon : Simplify(polygons, FillRule::Positive))
    ClipPolyLineByHalfPlane(polygon, {0, 1}, 0, profiles);
  std::erase_if(profiles, [](const PolyLine& profile) { return profile.GetPoints().size() < 3; });
  for (PolyLine& profile : profiles) cadcam::kr2dPolyLineCleaner::Clean(profile, gap);
  return profiles;
}

}  // namespace meshtools
