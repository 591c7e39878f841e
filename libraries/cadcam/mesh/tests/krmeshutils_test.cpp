/*
 * Checks how meshes are welded, merged, appended and converted, partly on a few points with
 * indices worked out by hand, partly on closed solids. Most solids are taken apart into loose
 * triangles by Collect or MakeSoup and put together again; volume, area, number of points and
 * closedness then tell whether neighbours found their common points. Small meshes on the x axis
 * show the order of points and triangles, which the merging operations fix by sorting.
 */
#include "cadcam/mesh/krmeshutils.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/mesh/krmeshconverter.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/mesh/transformmesh.h"
#include "cadcam/mesh/weldpoints.h"
#include "cadcam/shapes/krmeshfactory.h"
#include "cadcam/shapes/krplanarregionmesh.h"
#include "cadcam/stl/krstlreader.h"
#include "cadcam/stl/krstlwriter.h"
#include "misc/tests/scratchfolder.h"

namespace {

using cadcam::krTMesh;
using cadcam::krTriangleCollector;
using Mesh = krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTTriangle<double>;
using cadcam::test::MakeSoup;
using cadcam::test::MakeTorus;
using cadcam::test::Measure;
using Units = measures::krUnitsFactory::Units;
constexpr auto kInch = measures::krUnitsFactory::Inch;

// Hands over bare corner coordinates, so all knowledge of common points is lost and Assign has to
// find them again.
krTriangleCollector<double> Collect(const Mesh& mesh, double precision = 1e-12) {
  krTriangleCollector<double> collector(precision);
  for (uint32_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    collector.AddTriangle(mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                          mesh.GetTrianglePoint(i, 2));
  }
  return collector;
}

// Triangles without their face normals, which some operations compute and others keep.
std::vector<std::vector<uint32_t>> GetVertices(const Mesh& mesh) {
  std::vector<std::vector<uint32_t>> result;
  for (const Triangle& t : mesh.GetTriangles()) result.emplace_back(t.vertices, t.vertices + 3);
  return result;
}

std::vector<double> GetXs(const Mesh& mesh) {
  std::vector<double> result;
  for (const Point& p : mesh.GetPoints()) result.push_back(p.x);
  return result;
}

// One triangle on three points of the x axis.
Mesh OnAxis(double a, double b, double c) {
  return Mesh({{a, 0, 0}, {b, 0, 0}, {c, 0, 0}}, {{0, 1, 2}}, Units::Metric);
}

// Volume and area may differ by a billionth, but the number of points must match exactly: one
// corner that wasn't welded would show here even if the shape is right.
void ExpectSameSolid(const Mesh& mesh, const Mesh& expected, size_t solids = 1) {
  const auto actual = Measure(mesh), wanted = Measure(expected);
  EXPECT_NEAR(actual.volume, solids * wanted.volume, 1e-9 * wanted.volume);
  EXPECT_NEAR(actual.area, solids * wanted.area, 1e-9 * wanted.area);
  EXPECT_EQ(mesh.GetPoints().size(), solids * expected.GetPoints().size());
}

// Gives 0 when nothing is raised, so one table can hold cases that fail and cases that succeed.
// Exceptions of other types pass through and fail the test.
template <class Function>
unsigned int GetErrorCode(Function&& function) {
  try {
    function();
  } catch (const misc::krException& e) {
    return e.GetErrorCode();
  }
  return 0;
}

TEST(krTMeshAssign, WeldsAndSortsThePoints) {
  krTriangleCollector<double> collector(1e-12);
  collector.AddTriangle({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
  collector.AddTriangle({1, 0, 0}, {1, 1, 0}, {0, 1, 0});
  Mesh mesh(Units::Metric);
  mesh.Assign(collector);
  // Six corners become four points, ordered by x, then y, then z. (1, 0, 0) comes third, so the
  // first triangle reads 0, 2, 1; the triangles themselves keep their order and the direction of
  // their corners.
  EXPECT_EQ(mesh.GetPoints(), (std::vector<Point>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}}));
  EXPECT_EQ(GetVertices(mesh), (std::vector<std::vector<uint32_t>>{{0, 2, 1}, {2, 3, 1}}));

  // An empty collector empties the mesh, but its coarser precision of 1e-3 is not taken over.
  mesh.Assign(krTriangleCollector<double>(1e-3));
  EXPECT_TRUE(mesh.GetPoints().empty());
  EXPECT_EQ(mesh.GetPrecision(), 1e-12);
}

TEST(krTMeshAssign, KeepsSolidsClosed) {
  const Mesh torus = MakeTorus(60, 40);
  Mesh mesh(Units::Metric);
  mesh.Assign(Collect(torus));
  ExpectSameSolid(mesh, torus);
  EXPECT_TRUE(Measure(mesh).closed);

  krTMesh<float> single(Units::Metric);
  // Single precision needs a wider tolerance, as near 1 neighbouring numbers already lie about
  // 1e-7 apart. Only the number of points and closedness are compared here.
  krTriangleCollector<float> collector(1e-6f);
  const auto source = MakeTorus<float>(60, 40);
  for (uint32_t i = 0; i < source.GetNumberOfTriangles(); ++i) {
    collector.AddTriangle(source.GetTrianglePoint(i, 0), source.GetTrianglePoint(i, 1),
                          source.GetTrianglePoint(i, 2));
  }
  single.Assign(collector);
  EXPECT_EQ(single.GetPoints().size(), source.GetPoints().size());
  EXPECT_TRUE(Measure(single).closed);
}

// The welded points against the definition, on coordinates that meet exactly, nearly and not at all.
TEST(WeldPoints, AgreesWithBruteForce) {
  constexpr double kTolerance = 1e-12;
  std::mt19937 random(7);
  for (int round = 0; round < 200; ++round) {
    std::vector<Point> points(60);
    for (Point& p : points) {
      // Coordinates are 0, 1 or 2 plus 0, 0.4e-12 or 0.8e-12. Values around the same whole number
      // differ by at most 0.8e-12, less than the tolerance, so it is clear which points belong
      // together: there are at most 27 groups for 60 points.
      for (int axis = 0; axis < 3; ++axis) p[axis] = random() % 3 + random() % 3 * 0.4e-12;
    }
    const auto [welded, indices] = cadcam::WeldPoints(points, kTolerance, kTolerance);
    for (size_t i = 1; i < welded.size(); ++i) {
      // Each point must be less than the next by more than the tolerance allows for equals, so the
      // list is sorted and holds no group twice.
      EXPECT_TRUE(IsLessWithTolerance(welded[i - 1], welded[i], kTolerance));
    }
    for (size_t i = 0; i < points.size(); ++i) {
      // If neither is less than the other, the two are equal within the tolerance. Together with
      // the check above this fixes the result, whatever way it is found.
      EXPECT_FALSE(IsLessWithTolerance(points[i], welded[indices[i]], kTolerance));
      EXPECT_FALSE(IsLessWithTolerance(welded[indices[i]], points[i], kTolerance));
    }
  }
}

// Chains of near points have no order by tolerance alone; equal points must still meet.
TEST(WeldPoints, EqualPointsInChainsBecomeOne) {
  std::mt19937 random(11);
  for (int round = 0; round < 50; ++round) {
    std::vector<Point> points(400);
    for (Point& p : points) {
      // Steps of 0.7e-12 make neighbours equal, but two steps are 1.4e-12 and make them different.
      // Being equal therefore doesn't carry over from one pair to the next, and the groups depend
      // on the order of the search.
      for (int axis = 0; axis < 3; ++axis) p[axis] = random() % 8 * 0.7e-12;
    }
    const auto [welded, indices] = cadcam::WeldPoints(points, 1e-12, 1e-12);
    std::map<Point, uint32_t> places;
    for (size_t i = 0; i < points.size(); ++i) {
      // The map keeps the index of the first of several identical points, so each later one is
      // compared with that. Which points are joined in a chain is left open; only identical ones
      // must meet, and none may move farther than 2e-12.
      const auto [place, isNew] = places.insert({points[i], indices[i]});
      EXPECT_EQ(place->second, indices[i]);
      EXPECT_LE(Distance(welded[indices[i]], points[i]), 2e-12);
    }
  }
}

TEST(krTMeshMerge, MergesTheSortedPoints) {
  Mesh mesh = OnAxis(0, 1, 2);
  mesh.Merge(OnAxis(0, 1.5, 2));
  // 0 and 2 occur in both meshes and stay single. 1.5 pushes the point 2 from place 2 to place 3,
  // so the first triangle has to be renumbered as well.
  EXPECT_EQ(GetXs(mesh), (std::vector<double>{0, 1, 1.5, 2}));
  EXPECT_EQ(GetVertices(mesh), (std::vector<std::vector<uint32_t>>{{0, 1, 3}, {0, 2, 3}}));
}

TEST(krTMeshMerge, JoinsWithItselfAndWithCopies) {
  Mesh torus(Units::Metric);
  torus.Assign(Collect(MakeTorus(20, 10)));
  const size_t points = torus.GetPoints().size(), triangles = torus.GetNumberOfTriangles();
  // The mesh is source and target at once, so an operation that changes its lists while still
  // reading them would show here. It is tried with and without asking for changeable points and
  // triangles beforehand.
  for (const bool append : {false, true}) {
    for (const bool handedOut : {false, true}) {
      Mesh mesh = torus;
      if (handedOut) mesh.GetPointsForChange(), mesh.GetTrianglesForChange();
      append ? mesh.Append(mesh) : mesh.Merge(mesh);
      EXPECT_EQ(mesh.GetNumberOfTriangles(), 2 * triangles);
      // Merge finds an equal for each point and adds none, while Append keeps both sets. The
      // volume doubles either way, since all triangles are there twice.
      EXPECT_EQ(mesh.GetPoints().size(), append ? 2 * points : points);
      EXPECT_NEAR(Measure(mesh).volume, 2 * Measure(torus).volume, 1e-9);
    }
  }
  // The meshes in the loop began as copies of the torus, and changing them must not reach it.
  EXPECT_EQ(torus.GetNumberOfTriangles(), triangles);
}

// Both take the other mesh's corner normals along, so that no index points to another normal.
TEST(krTMeshMerge, CornerNormalsFollowTheirTriangles) {
  const auto withNormals = [](Mesh mesh, std::vector<Point> normals, uint32_t first, uint32_t second) {
    mesh.ChangeNormals([&](auto& all) { all = std::move(normals); });
    mesh.ChangeTriangles([&](auto& triangles) {
      triangles[0].cornerNormals[0] = first;
      triangles[0].cornerNormals[1] = second;
    });
    return mesh;
  };
  // The first mesh has two normals, the second one. After joining, index 0 of the second must have
  // become 2, the place of the normal with x = 3, while kNoNormal must not be shifted, or it would
  // point to some normal.
  const Mesh first = withNormals(OnAxis(0, 1, 2), {{1, 0, 0}, {2, 0, 0}}, 1, 0);
  const Mesh second = withNormals(OnAxis(5, 6, 7), {{3, 0, 0}}, 0, cadcam::kNoNormal);
  for (const int way : {0, 1, 2}) {
    Mesh mesh = first;
    if (way == 0) mesh.Merge(second);
    if (way == 1) mesh.Append(second);
    if (way == 2) cadcam::krMeshUtils::MergeMeshes(mesh, {{misc::MakeAutoPointer<Mesh>(second)}});
    ASSERT_EQ(mesh.GetNumberOfNormals(), 3u);
    const auto& corners = mesh.GetTriangles()[1].cornerNormals;
    EXPECT_EQ(mesh.GetNormals()[corners[0]].x, 3) << way;
    EXPECT_EQ(corners[1], cadcam::kNoNormal);
    EXPECT_EQ(mesh.GetTriangles()[0].cornerNormals[0], 1u);
  }
}

TEST(krTMeshMerge, UnitsAndPrecisionMustAgree) {
  const Mesh metric = OnAxis(0, 1, 2);
  const Mesh inch(metric.GetPoints(), metric.GetTriangles(), kInch);
  const Mesh coarse(metric.GetPoints(), metric.GetTriangles(), Units::Metric, 1e-9);
  // Meshes that differ in units raise 3512, those that differ in precision 3515. The last case
  // shows that the same calls succeed when both agree.
  const std::pair<const Mesh*, unsigned int> cases[] = {{&inch, 3512}, {&coarse, 3515}, {&metric, 0}};
  for (const auto& [other, code] : cases) {
    Mesh mesh = metric;
    EXPECT_EQ(GetErrorCode([&] { mesh.Merge(*other); }), code);
    // A refused mesh must leave the target with its one triangle.
    EXPECT_EQ(mesh.GetNumberOfTriangles(), code ? 1u : 2u);
    mesh = metric;
    EXPECT_EQ(GetErrorCode([&] { mesh.Append(*other); }), code);
    // A fitting mesh stands before the doubtful one. If the second is refused, the first must not
    // have been added either, so there is 1 triangle and not 2; otherwise there are 3.
    const std::vector meshes{misc::MakeAutoPointer<Mesh>(metric), misc::MakeAutoPointer<Mesh>(*other)};
    mesh = metric;
    EXPECT_EQ(GetErrorCode([&] { cadcam::krMeshUtils::MergeMeshes(mesh, meshes); }), code);
    EXPECT_EQ(mesh.GetNumberOfTriangles(), code ? 1u : 3u);
  }
}

TEST(krTMeshAppend, KeepsPointsApartAndComputesFaceNormals) {
  const Mesh corner({{0, 0, 0}, {2, 0, 0}, {0, 2, 0}}, {{0, 1, 2}}, Units::Metric);
  Mesh mesh(Units::Metric);
  mesh.Append(corner);
  mesh.Append(corner);
  EXPECT_EQ(mesh.GetPoints().size(), 6u);
  // The normal is the cross product of the sides (2, 0, 0) and (0, 2, 0), which is (0, 0, 4). It
  // isn't scaled to length 1; its length is twice the area of the triangle.
  EXPECT_EQ(mesh.GetTriangles(), (std::vector<Triangle>{{0, 1, 2, {0, 0, 4}}, {3, 4, 5, {0, 0, 4}}}));
  // A mesh without points adds nothing, although its triangle names three.
  mesh.Append(Mesh({}, {{0, 1, 2}}, Units::Metric));
  EXPECT_EQ(mesh.GetNumberOfTriangles(), 2u);
  // The normals are computed in the target; the source keeps its zero normal.
  EXPECT_EQ(corner.GetTriangles()[0].normal, Point());
}

TEST(krMeshUtils, TrianglesStandInTheOrderInWhichMeshesRunOutOfPoints) {
  // Target and meshes are copied, so each case can be written in one line and begins anew.
  const auto merge = [](Mesh target, std::initializer_list<Mesh> meshes) {
    std::vector<misc::krAutoPointer<Mesh>> pointers;
    for (const Mesh& mesh : meshes) pointers.push_back(misc::MakeAutoPointer<Mesh>(mesh));
    cadcam::krMeshUtils::MergeMeshes(target, pointers);
    return target;
  };
  // The mesh at 5, 6, 7 is given first, but the points are taken in ascending order. The other one
  // has handed over its last point at 2 and so puts its triangle first.
  const Mesh later = merge(Mesh(Units::Metric), {OnAxis(5, 6, 7), OnAxis(0, 1, 2)});
  EXPECT_EQ(GetXs(later), (std::vector<double>{0, 1, 2, 5, 6, 7}));
  EXPECT_EQ(GetVertices(later), (std::vector<std::vector<uint32_t>>{{0, 1, 2}, {3, 4, 5}}));

  // Meshes that run out together stand in descending order; the target is the first of all.
  const Mesh together = merge(OnAxis(0, 1, 9), {OnAxis(0, 2, 9), OnAxis(0, 3, 9)});
  EXPECT_EQ(GetXs(together), (std::vector<double>{0, 1, 2, 3, 9}));
  // All three meshes end at 9, which has place 4. The last one given, with the point 3, comes
  // first and the target with the point 1 comes last.
  EXPECT_EQ(GetVertices(together), (std::vector<std::vector<uint32_t>>{{0, 3, 4}, {0, 2, 4}, {0, 1, 4}}));

  // The common point comes from the first mesh that has it.
  EXPECT_EQ(GetXs(merge(OnAxis(1, 2, 3), {OnAxis(3 + 5e-13, 4, 5)}))[2], 3);
  // 2e-12 is more than the precision of 1e-12, so both points near 3 stay and there are six.
  EXPECT_EQ(GetXs(merge(OnAxis(1, 2, 3), {OnAxis(3 + 2e-12, 4, 5)})).size(), 6u);
}

TEST(krMeshUtils, ManyPiecesBecomeOneSolid) {
  const Mesh torus = MakeTorus(30, 20);
  std::vector<misc::krAutoPointer<Mesh>> pieces;
  // 1200 pieces of one triangle each bring 3600 corners, which must come down to the 600 points of
  // the torus.
  for (uint32_t i = 0; i < torus.GetNumberOfTriangles(); ++i) {
    krTriangleCollector<double> collector(1e-12);
    collector.AddTriangle(torus.GetTrianglePoint(i, 0), torus.GetTrianglePoint(i, 1),
                          torus.GetTrianglePoint(i, 2));
    pieces.push_back(misc::MakeAutoPointer<Mesh>(Units::Metric));
    pieces.back()->Assign(collector);
  }
  Mesh mesh(Units::Metric);
  cadcam::krMeshUtils::MergeMeshes(mesh, pieces);
  ExpectSameSolid(mesh, torus);
  EXPECT_TRUE(Measure(mesh).closed);
}

// A plate of 10 x 6 x 2 with two square holes through it.
Mesh MakePlateWithHoles() {
  // The outer line runs counterclockwise and the holes clockwise, so the material is to the left
  // of each line. Walls built along them in the same way thus face outwards both at the rim and in
  // the holes. Each line repeats its first point, so that its last side gets a wall too.
  const std::vector<cadcam::kr2dPolyLine<double>> region = {{{0, 0}, {10, 0}, {10, 6}, {0, 6}, {0, 0}},
                                                            {{1, 1}, {1, 3}, {3, 3}, {3, 1}, {1, 1}},
                                                            {{5, 2}, {5, 5}, {8, 5}, {8, 2}, {5, 2}}};
  krTriangleCollector<double> sides(1e-12);
  for (const auto& outline : region) {
    for (auto line = outline.GetLinesBegin(); line != outline.GetLinesEnd(); ++line) {
      const auto from = (*line).GetStartPoint(), to = (*line).GetEndPoint();
      // Both triangles of a wall contain the diagonal from the lower start to the upper end, in
      // opposite directions, and so fit together.
      sides.AddTriangle({from.x, from.y, 0}, {to.x, to.y, 0}, {to.x, to.y, 2});
      sides.AddTriangle({from.x, from.y, 0}, {to.x, to.y, 2}, {from.x, from.y, 2});
    }
  }
  Mesh plate(Units::Metric);
  plate.Assign(sides);
  // The lower and the upper face differ in the flag as well as in the height, since in a closed
  // solid they must look in opposite directions. Merge joins their corners with those of the
  // walls.
  plate.Merge(*cadcam::CreatePolygonWithHolesMesh(region, 0, Units::Metric, true, 0));
  plate.Merge(*cadcam::CreatePolygonWithHolesMesh(region, 2, Units::Metric, false, 0));
  return plate;
}

TEST(krTMesh, SolidsKeepTheirShapeInAllOperations) {
  const ScratchFolder folder;
  // Each call writes the same file anew and reads it into an empty mesh, so nothing of the source
  // but the file's contents gets through.
  const auto passThroughFile = [&](const Mesh& mesh, bool binary) {
    cadcam::krSTLWriter::WriteFile(folder.Path("solid.stl"), mesh, {.binary = binary});
    Mesh read(Units::Metric);
    cadcam::krSTLReader::ReadFile(folder.Path("solid.stl"), read);
    return read;
  };
  const std::pair<const char*, std::function<Mesh(const Mesh&)>> operations[] = {
      {"binary file", [&](const Mesh& mesh) { return passThroughFile(mesh, true); }},
      {"ASCII file", [&](const Mesh& mesh) { return passThroughFile(mesh, false); }},
      {"weld",
       [](const Mesh& mesh) {
         Mesh welded(Units::Metric);
         welded.Assign(Collect(mesh));
         return welded;
       }},
      {"merge points",
       [](const Mesh& mesh) {
         Mesh soup = MakeSoup(mesh);
         MergeMeshPoints(soup, soup.GetPrecision(), nullptr);
         return soup;
       }},
      {"merge halves",
       [](const Mesh& mesh) {
         // Cuts the list of triangles in two and welds each half by itself. Both are open along
         // the cut, and only Merge can close them by finding the common points there.
         const auto middle = mesh.GetTriangles().begin() + mesh.GetNumberOfTriangles() / 2;
         Mesh first(Units::Metric), second(Units::Metric);
         first.Assign(Collect(Mesh(mesh.GetPoints(), {mesh.GetTriangles().begin(), middle}, Units::Metric)));
         second.Assign(Collect(Mesh(mesh.GetPoints(), {middle, mesh.GetTriangles().end()}, Units::Metric)));
         first.Merge(second);
         return first;
       }},
      {"transform",
       [](const Mesh& mesh) {
         cadcam::krMatrix<double, 4, 4> placement;
         // A rotation without scaling keeps volume and area, so the same expected values hold.
         placement.SetRotationAroundAxis(Point(1, 2, 3).Normalized(), Point(4, 5, 6), 50);
         Mesh moved = mesh;
         TransformMesh(moved, placement);
         return moved;
       }},
  };
  const cadcam::kr2dArc<double> meridian({0, 0}, 5, 270, 180);
  const std::pair<const char*, Mesh> solids[] = {
      {"torus", MakeTorus(60, 40)},
      {"sphere",
       cadcam::krMeshFactory::CreateRevolvedMesh(Units::Metric, meridian, 0.01, cadcam::krRevolutionAxis::Z)},
      {"plate with holes", MakePlateWithHoles()},
  };
  // The base is 10 x 6 = 60 less the holes of 2 x 2 = 4 and 3 x 3 = 9, which leaves 47; with
  // height 2 the volume is 94. This checks the plate itself before it serves as a measure.
  EXPECT_NEAR(Measure(solids[2].second).volume, 2 * (60 - 4 - 9), 1e-9);
  for (const auto& [name, solid] : solids) {
    const auto expected = Measure(solid);
    // Each operation gets the result of the one before, so the welding steps work on coordinates
    // that went through files and were rounded there. Hence the tolerance of 1e-5 instead of 1e-9,
    // with the original solid as the measure throughout.
    Mesh mesh = solid;
    for (const auto& [operation, apply] : operations) {
      SCOPED_TRACE(std::string(name) + ", " + operation);
      mesh = apply(mesh);
      EXPECT_TRUE(Measure(mesh).closed);
      EXPECT_NEAR(Measure(mesh).volume, expected.volume, 1e-5 * expected.volume);
      EXPECT_NEAR(Measure(mesh).area, expected.area, 1e-5 * expected.area);
      // No triangle may be lost on the way, not even small ones that hardly change volume or area.
      EXPECT_EQ(mesh.GetNumberOfTriangles(), solid.GetNumberOfTriangles());
    }
  }
}

TEST(krMeshConverter, ConvertsAllButThePrecision) {
  // The values are chosen at the limits of the number types: 1e300 is too large for single
  // precision, 1e-40 is below its smallest normal number of about 1.2e-38, and -1e-310 is below
  // that of double precision.
  Mesh source({{0.1, 0, 0}, {1, 0, 0}, {0, 1e300, 0}}, {{0, 1, 2, {1e-40, 1e-37, -1e-310}}}, kInch, 1e-9);
  source.ChangeNormals([](auto& normals) { normals = {{0, 0, 1}}; });
  source.ChangeTriangles([](auto& triangles) { triangles[0].cornerNormals[2] = 0; });

  // The target isn't empty, so the checks also show that its former points, triangles and units
  // are replaced. Its precision of 1e-6 stays, though the source has 1e-9.
  krTMesh<float> single = MakeTorus<float>(4, 4);
  cadcam::krMeshConverter::DoubleToFloat(source, single);
  EXPECT_EQ(single.GetUnits(), kInch);
  EXPECT_EQ(single.GetPrecision(), 1e-6f);
  EXPECT_EQ(single.GetPoints()[0].x, 0.1f);
  EXPECT_TRUE(std::isinf(single.GetPoints()[2].y));
  // Of the three parts only 1e-37 is still a normal number in single precision; the other two
  // become 0.
  EXPECT_EQ(single.GetTriangles()[0].normal, cadcam::krTPoint3d<float>(0, 1e-37f, 0));
  EXPECT_EQ(single.GetTriangles()[0].cornerNormals[1], cadcam::kNoNormal);
  EXPECT_EQ(single.GetTriangles()[0].cornerNormals[2], 0u);
  EXPECT_EQ(single.GetNumberOfNormals(), 1u);

  Mesh same(Units::Metric);
  cadcam::krMeshConverter::DoubleToDouble(source, same);
  EXPECT_EQ(same.GetPoints(), source.GetPoints());
  // In double precision 1e-40 is an ordinary number and stays, while -1e-310 becomes 0 here too.
  EXPECT_EQ(same.GetTriangles()[0].normal, Point(1e-40, 1e-37, 0));
}

}  // namespace
