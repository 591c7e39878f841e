/*
 * Checks flat meshes made in a coordinate plane and in a tilted one, and the update of face
 * normals. Regions and faces are mainly judged by their directed area, the sum of the triangle
 * normals weighted by area. Its length is the covered area and its direction the side the mesh
 * looks to, so these checks don't depend on how a region is cut into triangles.
 */
#include <gtest/gtest.h>

#include "cadcam/mesh/updatefacenormals.h"
#include "cadcam/shapes/krplanarpolygonmesher.h"
#include "cadcam/shapes/krplanarregionmesh.h"
#include "mathdef/krmatrix.h"

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;
using Contour = std::vector<Point>;
using Mesh = krTMesh<double>;

const auto kUnits = measures::krUnitsFactory::Units::Metric;

// Runs counter-clockwise for a positive size and repeats the first point at the end, so it counts
// as closed.
kr2dPolyLine<double> MakeSquare(double x, double y, double size) {
  return {{x, y}, {x + size, y}, {x + size, y + size}, {x, y + size}, {x, y}};
}

// The sum of the triangles' normals, each as long as the triangle is large.
Point GetDirectedArea(const Mesh& mesh) {
  Point area;
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const Point normal =
        GetFaceNormal(mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2));
    // The stored normal must look to the same side as the order of the corners.
    EXPECT_GT(normal.Dot(mesh.GetTriangles()[i].normal), 0);
    // The face normal is as long as twice the triangle's area, hence the half.
    area += normal / 2;
  }
  return area;
}

TEST(PlanarRegionMesh, LiesInEachPlane) {
  const std::vector<kr2dPolyLine<double>> region{MakeSquare(0, 0, 3), MakeSquare(1, 1, 1)};
  // The square of side 3 less the hole of side 1 leaves 9 - 1 = 8. Plane 1 looks against y, so its
  // area is negative.
  const Point areas[] = {{0, 0, 8}, {0, -8, 0}, {8, 0, 0}};
  for (int plane = 0; plane < 3; ++plane) {
    const auto mesh = CreatePolygonWithHolesMesh(region, 2, kUnits, false, plane);
    EXPECT_EQ(GetDirectedArea(*mesh), areas[plane]);
    // The axis that holds the height: z for plane 0, y for plane 1 and x for plane 2.
    const int axis = plane == 0 ? 2 : plane == 1 ? 1 : 0;
    EXPECT_EQ(mesh->GetBoundingBox().min[axis], 2);
    EXPECT_EQ(mesh->GetBoundingBox().max[axis], 2);
    EXPECT_EQ(GetDirectedArea(*CreatePolygonWithHolesMesh(region, 2, kUnits, true, plane)), -areas[plane]);
  }
}

TEST(PlanarRegionMesh, SortsPolylinesIntoRegions) {
  // The polylines come out of order on purpose. The square of side 5 holds the hole of side 3,
  // which holds an island of side 1, and the square at x = 10 stands apart.
  const auto mesh = CreateClosedPolyLinesMesh(
      {MakeSquare(2, 2, 1), MakeSquare(1, 1, 3), MakeSquare(10, 0, 1), MakeSquare(0, 0, 5)}, 0, kUnits, false,
      0);
  EXPECT_EQ(GetDirectedArea(*mesh), Point(0, 0, 25 - 9 + 1 + 1));
  // An empty list gives an empty mesh and does not raise.
  EXPECT_EQ(CreateClosedPolyLinesMesh({}, 0, kUnits, false, 0)->GetNumberOfTriangles(), 0u);
}

Contour Lift(const kr2dPolyLine<double>& polyline, const krMatrix<double, 4, 4>& placement) {
  Contour contour;
  for (const auto& p : polyline.GetPoints()) contour.push_back(Point(p.x, p.y, 0).Transform(placement));
  return contour;
}

TEST(PlanarPolygonMesher, MeshesFacesInSpace) {
  const struct {
    const char* name;
    std::vector<kr2dPolyLine<double>> contours;
    double area;
    // The corners expected in the mesh, without closing or repeated points: the closed square goes
    // in with five points and comes out with four.
    size_t points;
  } cases[] = {
      {"square", {MakeSquare(0, 0, 1)}, 1, 4},
      {"open square", {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}}, 1, 4},
      {"clockwise, with repeated points", {{{0, 0}, {0, 1}, {0, 1}, {1, 1}, {1, 0}, {0, 0}}}, 1, 4},
      {"hole first", {MakeSquare(1, 1, 1), MakeSquare(0, 0, 3)}, 8, 8},
      {"side by side", {MakeSquare(0, 0, 1), MakeSquare(2, 0, 1)}, 2, 8},
      {"a hole and a neighbour", {MakeSquare(0, 0, 3), MakeSquare(1, 1, 1), MakeSquare(4, 0, 1)}, 9, 12},
  };
  krMatrix<double, 4, 4> placement;
  placement.SetRotationAroundAxis(Point(1, 2, 3).Normalized(), Point(4, 5, 6), 50);
  // The expected areas and the shift by the offset are multiples of this vector, so it has to keep
  // its length of 1.
  const Point up = Point(0, 0, 1).Transform(placement, true);
  for (const auto& [name, contours, area, points] : cases) {
    std::vector<Contour> lifted;
    for (const auto& contour : contours) lifted.push_back(Lift(contour, placement));
    for (const bool simplify : {false, true}) {
      const auto mesh = krPlanarPolygonMesher::CreateMesh(lifted, up, 2, 1e-9, kUnits, simplify);
      EXPECT_NEAR(Distance(GetDirectedArea(*mesh), up * area), 0, 1e-9) << name;
      EXPECT_EQ(mesh->GetPoints().size(), points) << name;
      // The first mesh point comes from the first input point even where the hole is given first,
      // so sorting by depth must not reorder the points.
      EXPECT_NEAR(Distance(mesh->GetPoints()[0], lifted[0][0] + up * 2), 0, 1e-12) << name;
      EXPECT_EQ(mesh->GetNormals(), Contour{up}) << name;
    }
  }
}

TEST(PlanarPolygonMesher, SimplifiesOnRequest) {
  // Two points can go: (1, 0.001) lies 0.001 from the line between its neighbours, below the limit
  // of 0.01, and (0, 1) lies on the line that closes the contour. That leaves 6 - 2 = 4.
  const Contour contour{{0, 0, 0}, {1, 0.001, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}, {0, 1, 0}};
  const auto countPoints = [&](bool simplify) {
    return krPlanarPolygonMesher::CreateMesh({contour}, {0, 0, 1}, 0, 1e-9, kUnits, simplify)
        ->GetPoints()
        .size();
  };
  EXPECT_EQ(countPoints(false), 6u);
  EXPECT_EQ(countPoints(true), 4u);
}

TEST(PlanarPolygonMesher, RefusesUnsoundContours) {
  // The corners lie up to 1e-5 off the plane, which a tolerance of 1e-4 accepts. The loop below
  // uses 1e-6 and refuses the same contour.
  const Contour warped{{0, 0, 0}, {1, 0, 1e-5}, {1, 1, 0}, {0, 1, 1e-5}};
  EXPECT_EQ(krPlanarPolygonMesher::CreateMesh({warped}, {0, 0, 1}, 0, 1e-4, kUnits)->GetNumberOfTriangles(),
            2u);
  // The messages also fix which check answers first. The points in one line leave the plane of the
  // given normal, yet the null vector is reported. An empty list and an empty contour beside a
  // sound one give the same message.
  const struct {
    std::vector<Contour> contours;
    const wchar_t* message;
  } cases[] = {
      {{warped}, L"Given points are not in one plane."},
      {{{{0, 0, 0}, {2, 2, 0}, {2, 0, 0}, {0, 2, 0}}},
       L"Given points do not form a self-intersection free polygon."},
      {{{{0, 0, 0}, {1, 1, 1}, {2, 2, 2}}}, L"Can't normalize null vector."},
      {{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {}}, L"Empty contour can't be checked for closeness"},
      {{}, L"Empty contour can't be checked for closeness"},
      {{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0.1, 0.1, 0}}}, L"Can't close this polyline"},
  };
  for (const auto& [contours, message] : cases) {
    try {
      krPlanarPolygonMesher::CreateMesh(contours, {0, 0, 1}, 0, 1e-6, kUnits);
      // Reached when nothing was thrown. The message names the case, as the cases have no names of
      // their own.
      ADD_FAILURE() << message;
    } catch (const misc::krException& exception) {
      EXPECT_EQ(exception.GetMessage(), misc::krstring(message));
    }
  }
}

TEST(UpdateFaceNormals, RefusesTrianglesWithoutArea) {
  krTMesh<float> mesh({{0, 0, 0}, {2, 0, 0}, {0, 2, 0}}, {{0, 1, 2}}, kUnits);
  UpdateFaceNormals(mesh);
  EXPECT_EQ(mesh.GetTriangles()[0].normal, krTPoint3d<float>(0, 0, 1));
  // Moves the third corner onto the edge from (0, 0, 0) to (2, 0, 0), so the triangle has no
  // normal left.
  mesh.SetPoint(2, {1, 0, 0}, false);
  EXPECT_THROW(UpdateFaceNormals(mesh), krcadcamException);
}

}  // namespace
