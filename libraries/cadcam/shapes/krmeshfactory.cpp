/*
 * Builds meshes by joining neighbouring profiles of a ring with strips of triangles. A revolved
 * profile passes through up to three stages: a 2D geometry becomes a polyline, the polyline is
 * turned into a ring of profiles, and CreateFromSilhouettes joins these. That last stage can also
 * be called directly with other profiles, and so checks them first. All triangles go through one
 * collector, with one decision on their winding for the whole mesh.
 */
#include "cadcam/shapes/krmeshfactory.h"

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/mesh/krtrianglecollector.h"

namespace cadcam::krMeshFactory {
namespace {

// The joining relies on these checks: it reads the first and last points and uses the same point
// index in neighbouring profiles without testing it.
template <class T>
void ValidateSilhouttes(const std::vector<kr3dPolyLine<T>>& profiles) {
  const auto fail = [](const wchar_t* what) {
    throw misc::krException(0, misc::krstring(L"krMeshFactory::ValidateSilhouttes -> ") + what);
  };
  if (profiles.size() < 2) fail(L"Profile list must contain at least two profiles!");
  const size_t count = profiles[0].GetPoints().size();
  if (count == 0) fail(L"Profiles must not be empty!");
  for (const auto& profile : profiles) {
    if (profile.GetPoints().size() != count) fail(L"All profiles must contain the same number of points!");
  }
}

// Keeps the coordinate along the axis and takes the other two from the place: (3, 4, 5) with the y
// axis at (1, 2) becomes (1, 4, 2).
template <class T>
krTPoint3d<T> ProjectOnAxis(const krTPoint3d<T>& p, krRevolutionAxis axis, const krTPoint2d<T>& place) {
  switch (axis) {
    case krRevolutionAxis::X:
      return {p.x, place.x, place.y};
    case krRevolutionAxis::Y:
      return {place.x, p.y, place.y};
    default:
      return {place.x, place.y, p.z};
  }
}

}  // namespace

template <class T>
krTMesh<T> CreateFromSilhouettes(Units units, const std::vector<kr3dPolyLine<T>>& profiles, bool facesIn,
                                 uint32_t caps, krRevolutionAxis axis, const krTPoint2d<T>& axisPlace) {
  ValidateSilhouttes(profiles);
  // The axis serves as an index of the coordinates, so its values have to follow their order.
  const int along = static_cast<int>(axis);
  const krTPoint3d<T>&first = profiles[0].GetPoints().front(), &last = profiles[0].GetPoints().back();
  // The first profile alone sets where the caps meet on the axis, so caps are flat only if the
  // other profiles end at the same heights.
  const krTPoint3d<T> start = ProjectOnAxis(first, axis, axisPlace),
                      end = ProjectOnAxis(last, axis, axisPlace);
  // The strips below face outwards as they stand when the profiles run down the axis. Profiles
  // that run up need the swap, and facesIn reverses either case. Ends at equal height, as in a
  // closed profile that repeats its first point, count as running up.
  const bool keepsOrder = (first[along] > last[along]) != facesIn;

  // The collector drops the triangles without area where profiles meet.
  krTriangleCollector<T> triangles(kDefaultPrecision<T>);
  const auto add = [&](const krTPoint3d<T>& a, const krTPoint3d<T>& b, const krTPoint3d<T>& c) {
    keepsOrder ? triangles.AddTriangle(a, b, c) : triangles.AddTriangle(a, c, b);
  };
  for (size_t i = 0; i < profiles.size(); ++i) {
    const auto& p = profiles[i].GetPoints();
    // The remainder closes the ring: three profiles give the pairs 0-1, 1-2 and 2-0.
    const auto& q = profiles[(i + 1) % profiles.size()].GetPoints();
    if (caps & kCapAtStart) add(start, p.front(), q.front());
    for (size_t j = 1; j < p.size(); ++j) {
      // Both triangles share the diagonal from q[j - 1] to p[j] and run the same way round, so one
      // decision on the winding fits both.
      add(p[j - 1], p[j], q[j - 1]);
      add(q[j - 1], p[j], q[j]);
    }
    // Here q comes before p, since this cap faces the opposite way to the one at the start.
    if (caps & kCapAtEnd) add(end, q.back(), p.back());
  }
  krTMesh<T> mesh(units);
  mesh.Assign(triangles);
  return mesh;
}
template KR_EXPORT krTMesh<float> CreateFromSilhouettes(Units, const std::vector<kr3dPolyLine<float>>&, bool,
                                                        uint32_t, krRevolutionAxis, const krTPoint2d<float>&);
template KR_EXPORT krTMesh<double> CreateFromSilhouettes(Units, const std::vector<kr3dPolyLine<double>>&,
                                                         bool, uint32_t, krRevolutionAxis,
                                                         const krTPoint2d<double>&);

krTMesh<double> CreateRevolvedMesh(Units units, const kr2dGeometry<double>& profile, double tolerance,
                                   krRevolutionAxis axis, bool heightIsZ) {
  // The tolerance applies twice, to the curves of the profile here and to the revolution
  // afterwards.
  const auto polyline = kr2dGeometryPolygonizer<double>::Polygonize(profile, tolerance);
  return CreateRevolvedMesh(units, To3dPolyLine(polyline), tolerance, axis, heightIsZ);
}

krTMesh<double> CreateRevolvedMesh(Units units, const kr3dPolyLine<double>& profile, double tolerance,
                                   krRevolutionAxis axis, bool heightIsZ) {
  if (profile.GetPoints().size() < 2) return krTMesh<double>(units);
  std::vector<kr3dPolyLine<double>> profiles;
  krRevolveProfileSrv(tolerance).RevolveProfile(profile, profiles, true, axis, heightIsZ);
  // A closed profile sweeps out a surface without open ends.
  const uint32_t caps = profile.IsClosed() ? kNoCaps : kCapAtStart | kCapAtEnd;
  return CreateFromSilhouettes(units, profiles, false, caps, axis);
}

}  // namespace cadcam::krMeshFactory
