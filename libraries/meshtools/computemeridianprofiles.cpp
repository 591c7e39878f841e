/*
 * Computes the regions that bodies sweep in the half-plane of position along an axis and distance
 * from it, when they turn about that axis. For each mesh it collects the outline of its points
 * mapped to that plane and a section through the axis. These are mirrored at the axis, merged with
 * small gaps closed, freed of holes and cut back to one half.
 */
#include "meshtools/computemeridianprofiles.h"

#include <algorithm>

#include "cadcam/contours/clippolyline.h"
#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/calcmeshoutline.h"
#include "meshtools/computeradialenvelope.h"
#include "meshtools/krmeshgapbyplaneslicefixer.h"
#include "meshtools/refinemeshaboutaxis.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;
using PolyLines = std::vector<PolyLine>;
using Space = cadcam::krTCylCoordSpace<double>;

// What a plane through the axis cuts of the body. Radii are negative on one side of the axis. A body that
// closes round the axis is filled there, where its surface doesn't get to.
void AddSection(const Mesh& mesh, const Space& space, double gap, PolyLines& polygons) {
  // The plane's normal is the 90 degree direction, so the plane holds the axis and the zero degree
  // direction, onto which the points are projected below.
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
    // Sections have to run counter-clockwise, or the positive fill rule would take them for holes.
    if (polygon.SignedArea() < 0) std::ranges::reverse(polygon.GetPoints());
    polygons.push_back(std::move(polygon));
  }
}

void AddMirrored(PolyLines& polygons) {
  // The count is fixed beforehand, as the list grows in the loop.
  for (size_t i = 0, count = polygons.size(); i < count; ++i) {
    PolyLine mirrored = polygons[i];
    for (auto& point : mirrored.GetPoints()) point.y = -point.y;
    // Mirroring turns the direction round; reversing restores it, so outer boundaries and holes
    // keep their meaning.
    std::ranges::reverse(mirrored.GetPoints());
    polygons.push_back(std::move(mirrored));
  }
}

}  // namespace

PolyLines ComputeMeridianProfiles(const krMeshes& meshes, const Point& axisDirection, const Point& axisPoint,
                                  double tolerance) {
  using namespace cadcam::kr2dPolygonSimplify;
  const Space space(axisPoint, axisDirection.Normalized());
  const double gap = 0.3 * tolerance;
  PolyLines polygons;
  for (const krMeshPointer& mesh : meshes) {
    // Only corners are mapped, with straight lines between them, though the real distance from the
    // axis dips in between: corners at radius 10 that are 60 degrees apart have 8.66 half-way.
    // Finer triangles about the axis keep that error small.
    const Mesh refined = RefineMeshAboutAxis(*mesh, axisDirection, axisPoint, tolerance);
    const auto toPlane = [&](const Point& point) {
      return ToAxialRadial(space.GetRotationAxis(), axisPoint, point);
    };
    PolyLines outline = CalcMeshOutline(refined, {.toPlane = toPlane});
    std::ranges::move(outline, std::back_inserter(polygons));
    AddSection(refined, space, gap, polygons);
  }
  // Together with its mirror image, what closes round a hollow on the axis has a hole there.
  AddMirrored(polygons);
  polygons = SimplifyAndSmooth(polygons, FillRule::Positive, SmoothType::Closing, gap, 0.1 * gap);
  // Holes run clockwise and have a negative area. Without them the hollows are filled, and the
  // next Simplify merges whatever lay inside them.
  std::erase_if(polygons, [](const PolyLine& polygon) { return polygon.SignedArea() < 0; });
  PolyLines profiles;
  for (const PolyLine& polygon : Simplify(polygons, FillRule::Positive))
    ClipPolyLineByHalfPlane(polygon, {0, 1}, 0, profiles);
  std::erase_if(profiles, [](const PolyLine& profile) { return profile.GetPoints().size() < 3; });
  for (PolyLine& profile : profiles) cadcam::kr2dPolyLineCleaner::Clean(profile, gap);
  return profiles;
}

}  // namespace meshtools
