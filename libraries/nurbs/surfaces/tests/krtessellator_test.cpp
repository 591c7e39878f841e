/*
 * Checks how surfaces turn into triangle meshes, mostly by comparing area, volume and edge counts
 * with values that follow from the exact shapes. Helpers build trimmed surfaces whose parameters
 * map simply to lengths; single surfaces go through GetTessellationFromSurf, arrays through the
 * call with reports or the seamless one. Meshes of solids pass through OrientMesh before their
 * volume is taken, because a signed volume means nothing until the triangles agree on a side. The
 * last test covers points in trim loops, which have to be polygonized first.
 */
#include "nurbs/surfaces/krtessellator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numbers>

#include "mathdef/krangles.h"
#include "meshtools/orientmesh.h"
#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

using mathdef::kPi;

// A ball of radius 10 about the origin: poles at both ends of v, a seam at both ends of u.
krSurfaceInt MakeBall() {
  // The unit circle gives the direction round z; the half circle gives the distance from the axis
  // in its x and the height in its y. That distance is 0 at both ends, so a whole row of the net
  // falls together at each pole.
  const kit::Curve round = kit::MakeEllipticArc({}, 1, 1, 0, 360).value,
                   half = kit::MakeEllipticArc({}, 10, 10, -90, 90).value;
  kit::Surface surface{2, 2, round.points.size(), half.points.size(), {}, round.knots, half.knots};
  for (const auto& a : round.points) {
    for (const auto& b : half.points) {
      const Point direction = kit::ToPoint(a), side = kit::ToPoint(b);
      // Both arcs are rational, so their weights have to be multiplied for an exact sphere.
      surface.net.push_back(
          kit::ToControlPoint({side.x * direction.x, side.x * direction.y, side.y}, a.weight * b.weight));
    }
  }
  return krSurfaceInt(surface);
}

// The square from 0 to 10, u along x, with a round hole of radius 3 in its middle.
krSurfaceInt MakePlate() {
  cadcam::kr2dControlMatrix net(2, 2);
  net[0][0] = {0, 0, 0, 1}, net[0][1] = {0, 10, 0, 1}, net[1][0] = {10, 0, 0, 1}, net[1][1] = {10, 10, 0, 1};
  cadcam::krUVKnotVectors knots(4, 4);
  // The integer division gives the knots 0, 0, 1, 1. Parameters thus run from 0 to 1 over a length
  // of 10, and the hole's 0.3 becomes a radius of 3.
  for (size_t i = 0; i < 4; ++i) knots.SetUKnot(i, i / 2), knots.SetVKnot(i, i / 2);
  const krTrimLoopInt hole(
      krCurveInt(kit::MakeEllipticArc({{0.5, 0.5, 0}}, 0.3, 0.3, 0, 360).value, krCurveSpace::parameterUV));
  return krSurfaceInt(net, 1, 1, knots, {hole}, false, true);
}

// Relies on triangle.normal being the cross product of two edges, not scaled to unit length: half
// its length is the area.
double GetArea(const cadcam::krTMesh<double>& mesh) {
  double area = 0;
  for (const auto& triangle : mesh.GetTriangles()) area += 0.5 * triangle.normal.Length();
  return area;
}

// Adds up signed tetrahedra between the origin and each triangle. The place of the origin cancels
// out only if the mesh is closed and wound consistently; inward winding gives a negative result.
double GetVolume(const cadcam::krTMesh<double>& mesh) {
  double volume = 0;
  for (const auto& triangle : mesh.GetTriangles()) {
    const uint32_t* corners = triangle.vertices;
    const auto& points = mesh.GetPoints();
    volume += points[corners[0]].Dot(points[corners[1]].Cross(points[corners[2]])) / 6;
  }
  return volume;
}

TEST(Tessellator, ClosedSurfaceGivesClosedMesh) {
  krTessellator tessellator;
  tessellator.SetPopulateVertexNormals(true);
  for (bool isReversed : {false, true}) {
    krSurfaceInt ball = MakeBall();
    ball.SetReversed(isReversed);
    const auto mesh = tessellator.GetTessellationFromSurf(krSurface(ball), 0.01);
    EXPECT_EQ(tessellator.GetTessellationErrorCode(), krTessellator::NoError);
    // Seam and poles are welded: with as many edges as triangles need, a ball has points - triangles / 2 = 2.
    EXPECT_EQ(mesh->GetPoints().size() - mesh->GetNumberOfTriangles() / 2, 2);
    EXPECT_NEAR(GetArea(*mesh), 400 * kPi, 4);
    const double side = isReversed ? -1 : 1;
    for (size_t i = 0; i < mesh->GetPoints().size(); ++i) {
      // The centre is the origin, so an outward unit normal has the dot product 10 with its point,
      // and a reversed surface gives -10. The winding of the triangles, checked below, has to turn
      // along with it.
      EXPECT_NEAR(mesh->GetNormals()[i].Dot(mesh->GetPoints()[i]), 10 * side, 0.01);
    }
    for (const auto& triangle : mesh->GetTriangles()) {
      EXPECT_GT(side * triangle.normal.Dot(mesh->GetPoints()[triangle.vertices[0]]), 0);
    }
  }
}

TEST(Tessellator, HolesStayOpen) {
  krTessellator tessellator;
  const auto mesh =
      tessellator.GetTessellationFromSurf(krSurface(MakePlate()), 0.001, measures::krUnitsFactory::Inch);
  // A chord that strays from its arc by s cuts off about 2/3 * s * its length. For a hole 18.85
  // round and a tolerance of 0.001 this makes 0.0126, within the 0.02; tests with a tolerance of
  // 0.01 allow 0.13 for 0.126.
  EXPECT_NEAR(GetArea(*mesh), 100 - 9 * kPi, 0.02);
  EXPECT_EQ(mesh->GetUnits(), measures::krUnitsFactory::Inch);
  krTessellator::TessellationParams params;
  params.SetMaximumEdgeLengthFlg(true);
  params.SetMaximumEdgeLength(0.5);
  tessellator.SetTesselationParams(params);
  // A triangle with sides up to 0.5 has an area of 0.108 at most, so 71.7 of area need at least
  // 663 of them, whatever their pattern.
  EXPECT_GT(tessellator.GetTessellationFromSurf(krSurface(MakePlate()), 0.001)->GetNumberOfTriangles(), 400);
  EXPECT_THROW(params.SetMaximumEdgeLength(-1), misc::krException);
}

TEST(Tessellator, ReportsTellWhatBecameOfEachSurface) {
  // A loop without an area can't be tessellated.
  const auto makeBroken = [] {
    const krTrimLoopInt line(krCurveInt(
        std::vector<cadcam::krUVControlPoint>{{0, 0, 1}, {1, 1, 1}, {0, 0, 1}}, 1, {0, 0, 1, 2, 2}));
    cadcam::kr2dControlMatrix net = MakePlate().GetSurfaceNet();
    return krSurfaceInt(net, 1, 1, MakePlate().GetKnotVectors(), {line}, true, true);
  };
  // Has the same useless outline as the third surface, so a good result for it can only come from
  // the attached mesh.
  krSurfaceInt withMesh = makeBroken();
  withMesh.SetMesh(misc::MakeAutoPointer<const cadcam::krTMesh<double>>(cadcam::krTMesh<double>(
      {{0, 0, 0}, {1, 0, 0}, {0, 2, 0}}, {{0, 1, 2}}, measures::krUnitsFactory::Inch)));
  krSurfArray surfaces;
  for (const krSurfaceInt& surface : {MakePlate(), withMesh, makeBroken()})
    surfaces.AddSurface(krSurface(surface));

  krTessellator tessellator;
  tessellator.SetPopulateVertexNormals(true);
  // Seven reports for three surfaces: the call has to bring the vector to one report per surface,
  // in the order of the array.
  krTessellator::Reports reports(7);
  const auto meshes = tessellator.GetTessellationFromSurfArray(surfaces, 0.01, reports);
  ASSERT_EQ(meshes->Size(), 3);
  ASSERT_EQ(reports.size(), 3);
  EXPECT_EQ(reports[0].GetErrorCode(), krTessellator::NoError);
  EXPECT_EQ(reports[1].GetErrorCode(), krTessellator::AttachedMesh);
  EXPECT_EQ(meshes->GetMesh(1).GetUnits(), measures::krUnitsFactory::Inch);
  EXPECT_EQ(meshes->GetMesh(1).GetNumberOfTriangles(), 1);
  // The attached mesh was built without normals, and they are filled in even though nothing is
  // tessellated: (1, 0, 0) x (0, 2, 0) points along z.
  EXPECT_EQ(meshes->GetMesh(1).GetNormals(), std::vector<Point>(3, {0, 0, 1}));
  EXPECT_EQ(meshes->GetMesh(1).GetTriangles()[0].cornerNormals[2], 2);
  EXPECT_EQ(reports[2].GetErrorCode(), krTessellator::EmptyMesh);
  EXPECT_EQ(misc::ToNarrowString(reports[2].GetErrorMessage())
                .find("Empty mesh obtained after tesselation. Surface trim"),
            0);
}

TEST(Tessellator, SecondMethodDoesWithoutTheEdgeLength) {
  krTessellator tessellator;
  krTessellator::TessellationParams params;
  params.SetMaximumEdgeLengthFlg(true);
  params.SetMaximumEdgeLength(1e-5);  // 10^12 cells
  tessellator.SetTesselationParams(params);
  const auto mesh = tessellator.GetTessellationFromSurf(krSurface(MakePlate()), 0.01);
  // This code doesn't mean that there is no mesh: a fallback delivered one, and its area still
  // fits the tolerance.
  EXPECT_EQ(tessellator.GetTessellationErrorCode(), krTessellator::FirstMethodFailed);
  EXPECT_NEAR(GetArea(*mesh), 100 - 9 * kPi, 0.13);
}

// The square from 0 to 100 along x and y, cut out along a loop of points in mm.
krSurfaceInt MakeFlatFace(const Point& origin, const Point& x, const Point& y,
                          std::vector<kit::ParameterPoint> loop) {
  cadcam::kr2dControlMatrix net(2, 2);
  for (size_t i = 0; i < 4; ++i) {
    // x is the slower index: 0 is the origin, 1 adds 100 y, 2 adds 100 x, 3 adds both. The net and
    // the knots below rely on this order.
    const Point corner = origin + (i / 2 * 100.0) * x + (i % 2 * 100.0) * y;
    net[i / 2][i % 2] = {corner.x, corner.y, corner.z, 1};
  }
  cadcam::krUVKnotVectors knots(4, 4);
  // Knots from 0 to 100 over a length of 100 make parameters equal to mm, as long as x and y are
  // unit vectors.
  for (size_t i = 0; i < 4; ++i) knots.SetUKnot(i, i / 2 * 100.0), knots.SetVKnot(i, i / 2 * 100.0);
  // Callers leave the loop open, and the repeated first point closes it. Four corners become 5
  // points with the knots 0, 0, 1, 2, 3, 4, 4, the 5 + 1 + 1 that a curve of degree 1 needs.
  loop.push_back(loop.front());
  std::vector<cadcam::krUVControlPoint> points;
  std::vector<double> loopKnots{0};
  for (const kit::ParameterPoint& p : loop) {
    loopKnots.push_back(static_cast<double>(points.size()));
    points.push_back({p.x, p.y, 1});
  }
  loopKnots.push_back(loopKnots.back());
  return krSurfaceInt(net, 1, 1, knots, {krTrimLoopInt(krCurveInt(points, 1, loopKnots))}, true, true);
}

TEST(Tessellator, SeamlessMesh) {
  // Two plates side by side, with borders of different length.
  krSurfArray surfaces;
  surfaces.AddSurface(krSurface(MakePlate()));
  cadcam::kr2dControlMatrix net = MakePlate().GetSurfaceNet();
  // The copy now covers x from 10 to 20 and y from 0 to 5, which adds 50 to the area and touches
  // only half of the large plate's side.
  for (size_t i = 0; i < 2; ++i) net[i][0].x += 10, net[i][1].x += 10, net[i][1].y = 5;
  surfaces.AddSurface(krSurface(net, 1, 1, MakePlate().GetKnotVectors()));
  krTessellator tessellator;
  const auto mesh = tessellator.GetSeamlessTessellationFromSurfArray(surfaces, 0.01);
  EXPECT_EQ(tessellator.GetTessellationErrorCode(), krTessellator::NoError);
  EXPECT_NEAR(GetArea(*mesh), 150 - 9 * kPi, 0.13);
  // The corner of the small plate is a point of the large one.
  std::vector<size_t> users(mesh->GetPoints().size());
  for (const auto& triangle : mesh->GetTriangles()) {
    for (const uint32_t vertex : triangle.vertices) ++users[vertex];
  }
  for (size_t i = 0; i < users.size(); ++i) {
    if (mesh->GetPoints()[i] == Point(10, 5, 0)) {
      // No single triangle can span the straight angle along the large plate's side, so at least
      // two of its triangles meet here, and at least one of the small plate.
      EXPECT_GE(users[i], 3);
    }
  }
  // Surfaces with a bad outline cost no others: one that is a single point, and one that runs there and back.
  for (const std::vector<kit::ParameterPoint>& loop :
       {std::vector<kit::ParameterPoint>{{3, 3}, {3, 3}, {3, 3}}, {{0, 0}, {50, 0}, {100, 0}, {50, 0}}})
    surfaces.AddSurface(krSurface(MakeFlatFace({}, {1, 0, 0}, {0, 0, 1}, loop)));
  EXPECT_NEAR(GetArea(*tessellator.GetSeamlessTessellationFromSurfArray(surfaces, 0.01)), 150 - 9 * kPi,
              0.13);
  EXPECT_EQ(tessellator.GetTessellationErrorCode(), krTessellator::FirstMethodFailed);
  EXPECT_EQ(tessellator.GetLastReport().GetErrorMessage(), L"2 of 4 surfaces are missing in the mesh");
  // An empty array gives a mesh without triangles, not null, but with the same code as a partial
  // failure.
  EXPECT_EQ(tessellator.GetSeamlessTessellationFromSurfArray({}, 0.01)->GetNumberOfTriangles(), 0);
  EXPECT_EQ(tessellator.GetTessellationErrorCode(), krTessellator::FirstMethodFailed);
}

void AddArc(const kit::ParameterPoint& centre, double radius, double start, double end,
            std::vector<kit::ParameterPoint>& loop) {
  constexpr int kSteps = 700;  // follows the arc within 1e-4
  for (int i = 0; i <= kSteps; ++i) {
    const double angle = std::lerp(start, end, 1.0 * i / kSteps);
    loop.push_back(centre + radius * kit::ParameterPoint(std::cos(angle), std::sin(angle)));
  }
}
// A line is turned round the vertical axis through centre. Equal radii give a cylinder, and a
// highRadius of 0 gives a cone with a tip.
krSurfaceInt MakeRound(const Point& centre, double lowRadius, double highRadius, double height,
                       double angle) {
  return krSurfaceInt(
      kit::MakeRevolvedSurface(
          centre, {0, 0, 1},
          kit::MakeLine(centre + Point(lowRadius, 0, 0), centre + Point(highRadius, 0, height)), 0, angle)
          .value);
}

// Parts on which borders meet at small angles, and surfaces end in a tip.
TEST(Tessellator, MeshesOfSolidsAreClosed) {
  const Point x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  std::vector<kit::ParameterPoint> halfDisc;
  AddArc({50, 50}, 10, 0, kPi, halfDisc);
  const std::vector<krSurfaceInt> halfCone = {MakeRound({50, 50, 0}, 10, 0, 20, 180),
                                              MakeFlatFace({0, 0, 0}, x, y, halfDisc),
                                              MakeFlatFace({0, 50, 0}, x, z, {{40, 0}, {60, 0}, {50, 20}})};
  // A block of 40 x 20 x 10 with a boss as wide as itself.
  std::vector<kit::ParameterPoint> disc, left{{20, 20}, {0, 20}, {0, 0}, {20, 0}},
      right{{20, 0}, {40, 0}, {40, 20}, {20, 20}};
  // Stops one 700th short of the full turn, since MakeFlatFace adds the closing step itself.
  AddArc({20, 10}, 10, 0, 2 * kPi * 699 / 700, disc);
  // Runs from (20, 0) through (10, 10) back to (20, 20), which leaves the part left of the boss.
  // The arc is tangent to the block's sides at both ends, so this face and the right one run out
  // into thin tips there.
  AddArc({20, 10}, 10, 1.5 * kPi, 0.5 * kPi, left);
  AddArc({20, 10}, 10, 0.5 * kPi, -0.5 * kPi, right);
  const std::vector<kit::ParameterPoint> side{{0, 0}, {40, 0}, {40, 10}, {0, 10}},
      end{{0, 0}, {20, 0}, {20, 10}, {0, 10}};
  const std::vector<krSurfaceInt> boss = {MakeRound({20, 10, 10}, 10, 10, 5, 360),
                                          MakeFlatFace({0, 0, 15}, x, y, disc),
                                          MakeFlatFace({0, 0, 10}, x, y, left),
                                          MakeFlatFace({0, 0, 10}, x, y, right),
                                          MakeFlatFace({}, x, y, {{0, 0}, {40, 0}, {40, 20}, {0, 20}}),
                                          MakeFlatFace({}, x, z, side),
                                          MakeFlatFace({0, 20, 0}, x, z, side),
                                          MakeFlatFace({}, y, z, end),
                                          MakeFlatFace({40, 0, 0}, y, z, end)};
  // Files aren't always as exact as the mesh: borders that part by 0.02.
  std::vector<krSurfaceInt> rough = boss;
  std::vector<kit::ParameterPoint> smallerDisc;
  // On the left the disc still meets the wall, 19.99 - 9.99 = 10, but on the right it ends at
  // 29.98 instead of 30. That is wider than the finest tolerances below, and the mesh has to close
  // all the same.
  AddArc({19.99, 10}, 9.99, 0, 2 * kPi * 699 / 700, smallerDisc);
  rough[1] = MakeFlatFace({0, 0, 15}, x, y, smallerDisc);
  const struct {
    const char* name;
    const std::vector<krSurfaceInt>& faces;
    double area, volume;
  } cases[] = {{"half cone", halfCone, 50 * kPi + 5 * kPi * std::hypot(10, 20) + 200, 1000 * kPi / 3},
               {"flush boss", boss, 2800 + 100 * kPi, 8000 + 500 * kPi},
               {"rough boss", rough, 2800 + 100 * kPi, 8000 + 500 * kPi}};
  for (const auto& row : cases) {
    krSurfArray surfaces;
    for (const krSurfaceInt& face : row.faces) surfaces.AddSurface(krSurface(face));
    for (const double tolerance : {1.0, 0.3, 0.1, 0.03, 0.01, 0.003, 0.001}) {
      SCOPED_TRACE(testing::Message() << row.name << " " << tolerance);
      const auto mesh = krTessellator().GetSeamlessTessellationFromSurfArray(surfaces, tolerance);
      // Sorted vertices give both directions of an edge the same key. A count of 1 marks an open
      // border, more than 2 a place where extra triangles hang on.
      std::map<std::pair<uint32_t, uint32_t>, int> edges;
      for (const auto& triangle : mesh->GetTriangles()) {
        for (int k = 0; k < 3; ++k)
          ++edges[std::minmax({triangle.vertices[k], triangle.vertices[(k + 1) % 3]})];
      }
      for (const auto& [edge, count] : edges) ASSERT_EQ(count, 2);
      // The faces are given without regard to outside: the block's top and bottom are both built
      // along x and y. OrientMesh therefore has to settle the winding first. A surface that is off
      // by the tolerance everywhere changes the volume by about tolerance * area, hence the
      // margin.
      EXPECT_NEAR(GetVolume(meshtools::OrientMesh(*mesh, {}).mesh), row.volume, tolerance * row.area + 1e-3);
    }
  }

  // In inches the borders of the rough boss are half a millimetre apart, which is no inaccuracy.
  krSurfArray surfaces;
  for (const krSurfaceInt& face : rough) surfaces.AddSurface(krSurface(face));
  const auto mesh =
      krTessellator().GetSeamlessTessellationFromSurfArray(surfaces, 0.001, krTessellator::Units::Inch);
  std::map<std::pair<uint32_t, uint32_t>, int> edges;
  for (const auto& triangle : mesh->GetTriangles()) {
    for (int k = 0; k < 3; ++k) ++edges[std::minmax({triangle.vertices[k], triangle.vertices[(k + 1) % 3]})];
  }
  EXPECT_TRUE(std::any_of(edges.begin(), edges.end(), [](const auto& edge) { return edge.second == 1; }));
}

// About the z axis, in degrees; with all of its faces.
struct Ring {
  // An innerRadius of 0 stands for a solid cylinder. The seam is the angle at which circles and
  // round faces start; it doesn't change the shape.
  double innerRadius, outerRadius, low, high, seam = 0;
  double GetVolume() const {
    return kPi * (outerRadius * outerRadius - innerRadius * innerRadius) * (high - low);
  }
};
krSurfaceInt MakeFlatRing(const Ring& ring, double height) {
  constexpr double kHalf = 20;  // of the plane's size
  kit::Surface plane{1, 1, 2, 2, {}, {0, 0, 1, 1}, {0, 0, 1, 1}};
  for (const double x : {-kHalf, kHalf}) {
    for (const double y : {-kHalf, kHalf}) plane.net.push_back({x, y, height, 1});
  }
  krSurfaceInt::Loops loops;
  for (const double radius : {ring.outerRadius, ring.innerRadius}) {
    if (radius == 0) continue;
    // The plane's parameters run from 0 to 1 over 40, so a radius of 8 becomes 0.2 and the axis
    // lies at 0.5.
    const double size = radius / (2 * kHalf);
    loops.emplace_back(
        krCurveInt(kit::MakeEllipticArc({{0.5, 0.5, 0}}, size, size, ring.seam, ring.seam + 360).value,
                   krCurveSpace::parameterUV));
  }
  return krSurfaceInt(krSurfaceInt(plane), loops);
}
void AddRing(const Ring& ring, krSurfArray& surfaces) {
  // Reversal makes the faces look out of the body. Turning an upward line gives normals away from
  // the axis, wrong for the inner wall, and flat rings look up, wrong for the lower one.
  const auto add = [&](krSurfaceInt face, bool isReversed) {
    face.SetReversed(isReversed);
    surfaces.AddSurface(krSurface(face));
  };
  for (const double radius : {ring.outerRadius, ring.innerRadius}) {
    if (radius == 0) continue;
    const Point start(radius, 0, 0);
    add(krSurfaceInt(kit::MakeRevolvedSurface(
                         {}, {0, 0, 1},
                         kit::MakeLine(start + Point(0, 0, ring.low), start + Point(0, 0, ring.high)),
                         ring.seam, ring.seam + 360)
                         .value),
        radius == ring.innerRadius);
  }
  add(MakeFlatRing(ring, ring.high), false);
  add(MakeFlatRing(ring, ring.low), true);
}

TEST(Tessellator, BodiesThatTouchStayApart) {
  const struct {
    const char* name;
    std::vector<Ring> bodies;
  } cases[] = {{"plug on a ring", {{4, 8, 0, 5}, {0, 4, 5, 10}}},
               {"plug in a ring", {{4, 8, 0, 5}, {0, 4, 0, 5}}},
               {"plugs on both sides", {{4, 8, 0, 5}, {0, 4, 5, 10}, {0, 4, -5, 0}}},
               {"stack", {{0, 6, 0, 4}, {0, 6, 4, 9}, {0, 6, 9, 10}}},
               {"sleeves", {{0, 4, 0, 9}, {4, 5, 0, 9}, {5, 6, 0, 7}}}};
  for (const auto& [name, bodies] : cases) {
    for (const double turn : {0, 70}) {
      SCOPED_TRACE(testing::Message() << name << " " << turn);
      krSurfArray surfaces;
      double volume = 0;
      for (size_t i = 0; i < bodies.size(); ++i) {
        Ring body = bodies[i];
        // With a turn of 70 the seams stand at 0, 70 and 140 degrees, so circles shared by two
        // bodies start at different points.
        body.seam = turn * static_cast<double>(i);
        AddRing(body, surfaces);
        volume += body.GetVolume();
      }
      const auto mesh = krTessellator().GetSeamlessTessellationFromSurfArray(surfaces, 0.01);
      const meshtools::krOrientedMesh oriented = meshtools::OrientMesh(*mesh, {});
      // Where bodies touch, four faces can meet in one circle and be joined in more than one way.
      // The number of parts shows that no bodies were merged.
      EXPECT_EQ(oriented.parts.size(), bodies.size());
      EXPECT_NEAR(GetVolume(oriented.mesh), volume, 0.005 * volume);
    }
  }
}

TEST(Surface, PointsInsideItsLoops) {
  krSurfaceInt plate = MakePlate();
  // Before PolygonizeTrimLoops has run, the question is refused with an exception.
  EXPECT_THROW(plate.IsPointInside(0.1, 0.1), misc::krException);
  plate.PolygonizeTrimLoops(0.01);
  EXPECT_TRUE(plate.IsPointInside(0.1, 0.1));
  EXPECT_TRUE(plate.IsPointInside(1, 0.3));
  EXPECT_FALSE(plate.IsPointInside(0.5, 0.4));
  EXPECT_FALSE(plate.IsPointInside(0.5, 1.2));
  // The hole keeps the direction of its arc from 0 to 360 degrees. It is loop 1, behind the outer
  // border, and starts at 0.5 - 0.3 = 0.2.
  EXPECT_FALSE(plate.GetTrimLoop(1).IsPolygonClockwise());
  EXPECT_NEAR(plate.GetTrimLoop(1).GetMinU(), 0.2, 1e-9);
  // The same tolerance, as far as it matters, keeps the polygon.
  const auto* first = plate.GetTrimLoop(1).GetPolygon().data();
  plate.PolygonizeTrimLoops(0.010005);
  EXPECT_EQ(plate.GetTrimLoop(1).GetPolygon().data(), first);
  plate.PolygonizeTrimLoops(0.1);
  EXPECT_NE(plate.GetTrimLoop(1).GetPolygon().data(), first);
}

}  // namespace
