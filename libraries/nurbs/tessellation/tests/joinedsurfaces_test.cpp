/*
 * Checks that surfaces tessellated together meet without gaps. Solids are put together from flat
 * plates and tubes whose borders have different points; their meshes are then matched by places in
 * space, since each surface has its own vertices. An edge counts as closed when an even number of
 * triangles use it, and the enclosed volume shows that the shape is right too. The last test looks
 * at how far apart borders may be and still be joined.
 */
#include "nurbs/tessellation/joinedsurfaces.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numbers>

#include "mathdef/krangles.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/tessellation/tests/makecircle.h"

namespace {

using kit::MakeCircle;
using kit::ParameterPoint;
using kit::Point;
using lattix::TrimmedSurface;

using mathdef::kPi;

// The control points run through v first and then u, so the normal points along u x v.
kit::Surface MakeFlat(const Point& origin, const Point& u, const Point& v) {
  return {1,
          1,
          2,
          2,
          {kit::ToControlPoint(origin), kit::ToControlPoint(origin + v), kit::ToControlPoint(origin + u),
           kit::ToControlPoint(origin + u + v)},
          {0, 0, 1, 1},
          {0, 0, 1, 1}};
}
// u round the axis through the centre, v from low to high z.
kit::Surface MakeTube(const Point& centre, double lowRadius, double highRadius, double height) {
  const kit::Curve round = kit::MakeEllipticArc({}, 1, 1, 0, 360).value;
  kit::Surface surface{2, 1, 9, 2, {}, round.knots, {0, 0, 1, 1}};
  for (const cadcam::krControlPoint& p : round.points) {
    const Point direction = kit::ToPoint(p);
    // Each point of the unit circle gives a low and a high one with the same weight, which keeps
    // every section a circle.
    surface.net.push_back(kit::ToControlPoint(centre + lowRadius * direction, p.weight));
    surface.net.push_back(
        kit::ToControlPoint(centre + highRadius * direction + Point(0, 0, height), p.weight));
  }
  return surface;
}

// Edges without a neighbour. Directions don't count: surfaces look to either side.
int CountOpenEdges(const std::vector<lattix::SurfaceMesh>& meshes) {
  std::map<Point, int> places;
  std::map<std::pair<int, int>, int> edges;
  // Points inside a surface may be off by rounding, those of borders must not.
  const auto getPlace = [&](Point p) {
    // Places are told apart in steps of 1e-9. Adding 0.0 turns a rounded -0.0 into 0.0.
    for (double* value : {&p.x, &p.y, &p.z}) *value = std::round(*value * 1e9) + 0.0;
    return places.emplace(p, int(places.size())).first->second;
  };
  for (const lattix::SurfaceMesh& mesh : meshes) {
    for (const auto& t : mesh.triangles) {
      const int corners[] = {getPlace(mesh.points[t[0]]), getPlace(mesh.points[t[1]]),
                             getPlace(mesh.points[t[2]])};
      // Such a triangle has shrunk to a line or a point in space and would count one edge twice.
      if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
      for (int k = 0; k < 3; ++k) ++edges[std::minmax(corners[k], corners[(k + 1) % 3])];
    }
  }
  int open = 0;
  for (const auto& [edge, count] : edges) open += count % 2;
  return open;
}

// Adds up signed tetrahedra from the origin to each triangle. A side of -1 turns round a surface
// whose normals point into the solid. The sum is the volume only if the meshes are closed.
double GetVolume(const std::vector<lattix::SurfaceMesh>& meshes, const std::vector<int>& sides) {
  double volume = 0;
  for (size_t i = 0; i < meshes.size(); ++i) {
    for (const auto& t : meshes[i].triangles) {
      const auto& p = meshes[i].points;
      volume += sides[i] * p[t[0]].Dot(p[t[1]].Cross(p[t[2]])) / 6;
    }
  }
  return volume;
}

TEST(JoinedSurfaces, SolidsAreClosed) {
  // Plates are 40 wide, so radii of 0.375 and 0.25 in parameters are 15 and 10 in space and match
  // the tubes. Counts such as 173 and 111 and the phase of 0.1 keep the points of the circles away
  // from those the tubes would get on their own.
  const Point x(40, 0, 0), y(0, 40, 0), z(0, 0, 20);
  const std::vector<TrimmedSurface> can = {{MakeTube({20, 20, 0}, 15, 10, 20), {}},
                                           {MakeFlat({}, x, y), {MakeCircle(0.5, 0.5, 0.375, 173, 0.1)}},
                                           {MakeFlat(z, x, y), {MakeCircle(0.5, 0.5, 0.25, 111, 0.1)}}};
  // The tip has no lid and is a ring with a radius of 1e-8, ten steps of the rounding in
  // CountOpenEdges, so rounding alone doesn't close it.
  const std::vector<TrimmedSurface> cone = {{MakeTube({20, 20, 0}, 15, 1e-8, 20), {}},
                                            {MakeFlat({}, x, y), {MakeCircle(0.5, 0.5, 0.375, 91, 0.1)}}};
  // A block with a hole from top to bottom; one side is made of two pieces.
  const std::vector<TrimmedSurface> block = {
      {MakeFlat({}, x, y), {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, MakeCircle(0.5, 0.5, 0.25, 200, 0.1)}},
      {MakeFlat(z, x, y), {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, MakeCircle(0.5, 0.5, 0.25, 150, 0.1)}},
      {MakeFlat({}, x, z), {}},
      {MakeFlat(y, 0.3 * x, z), {}},
      {MakeFlat(y + 0.3 * x, 0.7 * x, z), {}},
      {MakeFlat({}, y, z), {}},
      {MakeFlat(x, y, z), {}},
      {MakeTube({20, 20, 0}, 10, 10, 20), {}}};
  // Can and cone follow pi * h / 3 * (R * R + R * r + r * r), for the can with 15 and 10. The
  // block is 40 * 40 * 20 = 32000 less a hole of pi * 100 * 20. Bottom plates have normals along
  // +z, into the solid, hence their -1; so do tubes that bound a hole.
  const struct {
    const char* name;
    const std::vector<TrimmedSurface>& surfaces;
    std::vector<int> sides;
    double volume;
  } cases[] = {
      {"can", can, {1, -1, 1}, kPi * 20 / 3 * (225 + 150 + 100)},
      {"cone", cone, {1, -1}, kPi * 20 / 3 * 225},
      {"block", block, {-1, 1, 1, -1, -1, -1, 1, -1}, 32000 - 2000 * kPi},
  };
  for (const auto& row : cases) {
    for (double tolerance : {0.5, 0.05, 0.01}) {
      SCOPED_TRACE(testing::Message() << row.name << " " << tolerance);
      const auto meshes = lattix::TessellateJoined(row.surfaces, {tolerance});
      EXPECT_EQ(CountOpenEdges(meshes), 0);
      EXPECT_NEAR(GetVolume(meshes, row.sides), row.volume, 5000 * tolerance);
    }
  }
}

TEST(JoinedSurfaces, DistantBordersStayApart) {
  const std::vector<TrimmedSurface> pair = {{MakeFlat({}, {10, 0, 0}, {0, 10, 0}), {}},
                                            {MakeFlat({10.2, 0, 0}, {10, 0, 0}, {0, 10, 0}), {}}};
  // The plates are 0.2 apart. Alone each has four open edges, 8 in all; once the two facing ones
  // are joined, 6 are left.
  EXPECT_EQ(CountOpenEdges(lattix::TessellateJoined(pair, {0.1})), 8);
  EXPECT_EQ(CountOpenEdges(lattix::TessellateJoined(pair, {0.2})), 6);
}

}  // namespace
