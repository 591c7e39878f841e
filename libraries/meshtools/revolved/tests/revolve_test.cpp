// Rotations, revolved profiles and envelopes about an axis.
#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "mathdef/krangles.h"
#include "mathdef/krmatrix.h"
#include "meshtools/revolved/computeradialenvelope.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "meshtools/revolved/krrotationutils.h"
#include "misc/tests/getexception.h"
#include "misc/threads/krparallelfor.h"

namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;
using MeshPointer = misc::krAutoPointer<krTMesh<double>>;
constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr auto kInch = measures::krUnitsFactory::Inch;

TEST(krRotationUtils, CarriesTheDestinationOntoTheSource) {
  // All pairs are tried, so the list holds the hard ones: equal directions, opposite ones of
  // different lengths such as (1, 1, 1) and (-3, -3, -3), whose cross product gives no axis, and
  // (0, 5e-13, 1), which is almost the z axis.
  const Point directions[] = {{1, 0, 0},    {-1, 0, 0},    {0, 1, 0},       {0, -1, 0},
                              {0, 0, 1},    {0, 0, -1},    {0.6, 0, -0.8},  {1, 1, 1},
                              {-3, -3, -3}, {0, 5e-13, 1}, {1.9, 1.2, 1.1}, {-19e6, -12e6, -11e6}};
  for (const Point& destination : directions) {
    for (const Point& source : directions) {
      // The order of the arguments matters: the rotation takes the first direction to the second.
      // Swapped, it would turn the other way.
      const auto [axis, degrees] =
          cadcam::krRotationUtils::CalculateRotationAxisAndAngleInDegrees(destination, source);
      cadcam::krMatrix<double, 3, 3> matrix;
      matrix.SetRotationAroundAxis(axis, degrees);
      // A rotation keeps lengths, so both directions have to be brought to length 1 before they
      // can be compared.
      const Point carried = destination.Normalized().Rotate(matrix);
      EXPECT_LT(Distance(carried, source.Normalized()), 1e-11)
          << misc::ToNarrowString(misc::ToString(source));
    }
  }
}

misc::krstring GetRotationError(const Point& destination, const Point& source) {
  try {
    cadcam::krRotationUtils::CalculateRotationAxisAndAngleInDegrees(destination, source);
  } catch (const misc::krException& exception) {
    return exception.GetMessage();
  }
  // An empty message stands for no exception. It differs from the expected texts, so a missing
  // exception fails the test too.
  return {};
}

TEST(krRotationUtils, RaisesForMissingDirections) {
  const misc::krstring name = L"cadcam::krRotationUtils::CalculateRotationAxisAndAngleInDegrees: ";
  // With both directions missing, the source is the one that is reported.
  EXPECT_EQ(GetRotationError({}, {}), name + L"sourceDirection must not be zero!");
  EXPECT_EQ(GetRotationError({}, {0, 0, 1}), name + L"destinationDirection must not be zero!");
  // Neither direction is zero and they stand at right angles, so their length of 1e-7 is what
  // makes the rotation fail.
  EXPECT_EQ(GetRotationError({1e-7, 0, 0}, {0, 1e-7, 0}), name + L"ill-conditioned rotation");
}

// The area of the polygon that has the slices as its corners, for radius 1.
double GetPolygonArea(int slices) {
  // Adds up the triangles between the centre and two neighbouring corners, sin(2 pi / n) / 2 each.
  // For 12 slices that is 12 * 0.5 / 2 = 3, where the circle has pi.
  return slices * std::sin(2 * mathdef::kPi / slices) / 2;
}

TEST(krRevolvedProfileMeshCreator, ClosesBodiesAboutAnyAxis) {
  struct Case {
    const char* name;
    PolyLine profile;
    double volume;  // for a round body, divided by pi
  };
  // In a profile x runs along the axis and y is the radius. The groove adds 9 * 2 + 1 * 2 + 9 * 1
  // = 29, and the profile that touches the axis consists of four cones of 1 / 3 each. Profiles
  // that end away from the axis are expected to be closed by end faces.
  const Case cases[] = {
      {"cylinder", {{0, 0}, {0, 1}, {2, 1}, {2, 0}}, 2},
      {"open at both ends", {{0, 1}, {2, 1}}, 2},
      {"runs backwards", {{2, 0}, {2, 1}, {0, 1}, {0, 0}}, 2},
      {"cone", {{0, 0}, {3, 2}, {3, 0}}, 4},
      {"groove", {{0, 3}, {2, 3}, {2, 1}, {4, 1}, {4, 3}, {5, 3}}, 29},
      {"ring", {{0, 2}, {0, 3}, {1, 3}, {1, 2}, {0, 2}}, 5},
      {"touches the axis", {{0, 0}, {1, 1}, {2, 0}, {3, 1}, {4, 0}}, 4 / 3.0},
  };
  // None but the first axis has length 1: the length must change neither the volume nor the
  // positions along the axis.
  for (const Point& axis : {Point(0, 0, 1), Point(-2, 0, 0), Point(1, -1, 2)}) {
    for (const Case& c : cases) {
      const Point axisPoint(5, 6, 7);
      const auto mesh = meshtools::RevolveProfileAroundAxis(c.profile, axis, axisPoint, 0.001, kInch);
      const auto measures = cadcam::test::Measure(std::as_const(*mesh));
      EXPECT_TRUE(measures.closed) << c.name;
      // Also tells whether the facets look outwards: a profile that runs backwards must give a
      // positive volume as well.
      EXPECT_NEAR(measures.volume / c.volume, mathdef::kPi, 0.01) << c.name;
      EXPECT_EQ(mesh->GetUnits(), kInch);
      // All profiles begin at x = 0, and the envelope counts x from the axis point. So the start
      // of the body has to lie at axisPoint, whichever way the axis points.
      const auto profile = meshtools::ComputeRadialEnvelope(*mesh, axis, axisPoint, 1e-6)[0];
      EXPECT_NEAR(profile.GetPoints().front().x, 0, 1e-12) << c.name;
    }
  }
  // The last argument swaps the coordinates, so this is radius 1 over a length of 2. The tolerance
  // is larger than the radius, which leaves the least number of slices, 12, and a volume of
  // exactly 2 * 3 but for rounding.
  const auto swapped =
      meshtools::RevolveProfileAroundAxis(PolyLine{{1, 0}, {1, 2}}, {0, 0, 1}, {}, 5, kMetric, true);
  EXPECT_NEAR(cadcam::test::Measure(std::as_const(*swapped)).volume, 2 * GetPolygonArea(12), 1e-12);
}

TEST(krRevolvedProfileMeshCreator, SmoothsSmallBendsOnly) {
  PolyLine halfCircle;
  for (int i = 0; i <= 36; ++i) {
    // The last radius is set to 0 itself, so that rounding of the sine can't leave the end of the
    // profile off the axis.
    halfCircle.AddPoint(-mathdef::CosDeg<double>(5 * i), i == 36 ? 0 : mathdef::SinDeg<double>(5 * i));
  }
  const auto ball = meshtools::RevolveProfileAroundAxis(halfCircle, {0, 0, 1}, {}, 0.01, kMetric);
  const krTMesh<double>& mesh = *ball;
  for (const auto& triangle : mesh.GetTriangles()) {
    for (int i = 0; i < 3; ++i) {
      const Point& normal = mesh.GetNormals().at(triangle.cornerNormals[i]);
      // On a ball of radius 1 about the origin a point is its own normal. The normal of a flat
      // facet would lean by half a step, 2.5 degrees, and miss by about 0.044, so the limit of
      // 0.02 tells smooth normals from flat ones.
      ASSERT_LT(Distance(normal, mesh.GetPoints()[triangle.vertices[i]]), 0.02);
    }
  }
  const auto cylinder = meshtools::RevolveProfileAroundAxis({{0, 1}, {2, 1}}, {0, 0, 1}, {}, 0.01, kMetric);
  // The end faces meet the side at 90 degrees, which must stay sharp: normals point straight out
  // or along the axis. Averaged ones would have a z of about 0.7.
  for (const Point& normal : std::as_const(*cylinder).GetNormals()) {
    EXPECT_TRUE(normal.z == 0 || std::abs(normal.z) == 1) << normal.z;
  }
}

TEST(krRevolvedProfileMeshCreator, KeepsTheTolerance) {
  // Chords of a quarter lie 1 - sqrt(1/2) inside the circle.
  const struct {
    double tolerance;
    bool roundUp;
    size_t slices;
  } cases[] = {{5, true, 12}, {0.0289, false, 13}, {0.0289, true, 16}, {1e-3, true, 72}};
  // The slices are counted for radius 1. Where roundUp is set the counts 12, 16 and 72 are
  // multiples of four, while 0.0289 alone needs 13. A tolerance of 5 would allow fewer than 12,
  // but isn't given fewer.
  for (const auto& c : cases) {
    meshtools::krRevolvedProfileMeshCreator creator;
    // Without a profile there is no mesh, but no exception either. An empty profile is refused by
    // the return value.
    EXPECT_FALSE(creator.CreateMesh(kMetric).IsSet());
    EXPECT_FALSE(creator.SetProfile({}));
    ASSERT_TRUE(creator.SetProfile({{0, 1}, {2, 1}}));
    creator.SetNumberOfSlicesFromTolerance(c.tolerance, c.roundUp);
    // A slice has two triangles on the side and one in each end face, so 12 slices make 48.
    EXPECT_EQ(creator.CreateMesh(kMetric)->GetNumberOfTriangles(), 4 * c.slices) << c.tolerance;
  }
  // NaN is tried as well because it fails every comparison: a mere test for tolerance <= 0 would
  // let it pass. 1e-11 is positive but too small to be accepted.
  for (const double tolerance : {0.0, -1.0, 1e-11, std::nan("")}) {
    EXPECT_THROW(meshtools::RevolveProfileAroundAxis({{0, 1}, {2, 1}}, {0, 0, 1}, {}, tolerance, kMetric),
                 misc::krException);
  }
  // A profile that lies wholly on the axis encloses nothing, which is an error and not an empty
  // mesh.
  EXPECT_THROW(meshtools::RevolveProfileAroundAxis({{0, 0}, {2, 0}}, {0, 0, 1}, {}, 0.1, kMetric),
               misc::krException);
}

// The largest radius of the mesh's edges at a position along the z axis.
double GetRadiusAt(const krTMesh<double>& mesh, double z) {
  // Looks at edges alone: within a flat facet the radius is largest on its border, so nothing is
  // lost. Stays 0 where no edge reaches z.
  double radius = 0;
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    for (uint32_t k = 0; k < 3; ++k) {
      const Point a = mesh.GetTrianglePoint(i, k), b = mesh.GetTrianglePoint(i, (k + 1) % 3);
      // The interval is open at its upper end, so an edge with equal z at both ends is left out
      // and the division below never has a divisor of 0.
      if (!(std::min(a.z, b.z) <= z && z < std::max(a.z, b.z))) continue;
      const Point place = a + (b - a) * ((z - a.z) / (b.z - a.z));
      radius = std::max(radius, std::hypot(place.x, place.y));
    }
  }
  return radius;
}

double GetHeightAt(const PolyLine& profile, double x) {
  const auto& points = profile.GetPoints();
  // Finds the first point beyond x. The caller must keep x below that of the last point, as
  // nothing else ends the search, and not below that of the first.
  size_t i = 1;
  while (points[i].x <= x) ++i;
  // Here points[i].x is greater than x and points[i - 1].x isn't, so the divisor is positive even
  // if the profile has several points at the same x.
  return points[i - 1].y +
         (points[i].y - points[i - 1].y) * (x - points[i - 1].x) / (points[i].x - points[i - 1].x);
}

TEST(ComputeRadialEnvelope, IsTheLargestRadiusOfAllEdges) {
  // The seed is fixed, so a failing round can be run again.
  std::mt19937 random(7);
  const auto number = [&] { return static_cast<double>(random() % 10000) / 1000; };
  for (int round = 0; round < 20; ++round) {
    krTMesh<double> mesh = cadcam::test::MakeTorus(5 + round, 4 + round % 7, 10, 3);
    mesh.ChangePoints([&](auto& points) {
      // Moves the points by up to 10 along each axis, as much as the torus is large. Its facets
      // then cross each other and edges of any slope occur.
      for (Point& p : points) p += Point(number(), number(), number());
    });
    const double tolerance = 0.001;
    // The axis goes through z = 1, so x in the profile is z - 1. Below, 1 is added to get back to
    // the mesh. The length 2 of the axis must not stretch x.
    const PolyLine profile = meshtools::ComputeRadialEnvelope(mesh, {0, 0, 2}, {0, 0, 1}, tolerance)[0];
    for (int i = 0; i < 100; ++i) {
      // Takes the middles of 100 equal parts, which lie strictly between the ends as GetHeightAt
      // needs it.
      const double x = profile.GetPoints().front().x +
                       (profile.GetPoints().back().x - profile.GetPoints().front().x) * (i + 0.5) / 100;
      // Steep edges lie beside each other within the tolerance.
      const auto [low, high] = std::minmax({GetRadiusAt(mesh, x + 1 - tolerance), GetRadiusAt(mesh, x + 1),
                                            GetRadiusAt(mesh, x + 1 + tolerance)});
      // The radius may jump at a steep edge, so the profile is held between the smallest and
      // largest radius nearby, with the tolerance added on both sides.
      ASSERT_GE(GetHeightAt(profile, x), low - tolerance);
      ASSERT_LE(GetHeightAt(profile, x), high + tolerance);
    }
  }
}

TEST(ComputeRadialEnvelope, IsTheSameOnOneThread) {
  const krTMesh<double> mesh = cadcam::test::MakeTorus(200, 99);
  const auto compute = [&] {
    return meshtools::ComputeRadialEnvelope(mesh, {3, 1, 2}, {}, 1e-6)[0].GetPoints();
  };
  std::vector<PlanePoint> serial[2];
  // Each call writes its own element, so the results need no lock.
  misc::krParallelFor({}, 0, 2, [&](int32_t i) { serial[i] = compute(); });  // inner loops are serial
  // Compared without a tolerance: the way the work is divided among threads must not change a
  // single coordinate.
  EXPECT_EQ(serial[0], compute());
}

TEST(ComputeRadialEnvelope, JoinsBodiesAndDropsWhatTheToleranceAllows) {
  const Point axis(1, 0, 0);
  const auto expectPoints = [](const PolyLine& profile, const std::vector<PlanePoint>& expected) {
    // The assertion leaves this lambda alone, not the test, and keeps the loop from reading past
    // the shorter list.
    ASSERT_EQ(profile.GetPoints().size(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i)
      EXPECT_LT(Distance(profile.GetPoints()[i], expected[i]), 0.005);
  };
  using Lines = std::vector<cadcam::kr3dPolyLine<double>>;
  const auto getProfile = [&](const Lines& lines) {
    return meshtools::ComputeRadialEnvelope(lines, axis, {1, 0, 0}, 0.01)[0];
  };
  // y = 3 and z = 4 give the radius 5, and x is counted from the axis point at 1: so 2 and 7
  // become 1 and 6.
  expectPoints(getProfile({{{2, 3, 4}, {7, 3, 4}}}), {{1, 5}, {6, 5}});
  // Two cylinders, one drawn backwards, with a gap between them and the axis below.
  expectPoints(getProfile({{{9, 3, 4}, {7, 3, 4}}, {{0, 0, 0}, {9, 0, 0}}, {{1, 6, 8}, {4, 6, 8}}}),
               {{0, 10}, {3, 10}, {6, 5}, {8, 5}});
  // Both ends have the same position along the axis. Such a line covers no length of it and leaves
  // the profile empty.
  const Lines upright{{{2, 3, 4}, {2, 5, 4}}};
  expectPoints(getProfile(upright), {});
  EXPECT_THROW(meshtools::ComputeRadialEnvelope(upright, {}, {}, 0.01), misc::krException);

  const auto makeDisc = [&](double from, double to, double radius) {
    return meshtools::RevolveProfileAroundAxis({{from, radius}, {to, radius}}, axis, {}, 0.01, kInch);
  };
  // The discs aren't in their order along the axis. The third lies within the second's length and
  // stands out by 0.004, less than the tolerance of 0.01, so it adds no points.
  const std::vector<MeshPointer> discs{makeDisc(5, 6, 3), makeDisc(0, 1, 2), makeDisc(0.2, 0.8, 2.004)};
  expectPoints(meshtools::ComputeRadialEnvelope(discs, axis, {}, 0.01)[0], {{0, 2}, {1, 2}, {5, 3}, {6, 3}});

  // The triangle names point 2 of a mesh that has the points 0 and 1. This must be raised and not
  // read past the end.
  krTMesh<double> damaged({{0, 0, 1}, {1, 0, 1}}, {{0, 1, 2}}, kMetric);
  EXPECT_THROW(meshtools::ComputeRadialEnvelope(damaged, axis, {}, 0.01), misc::krIdxRangeException<size_t>);
}

TEST(RevolveMeshHull, EnclosesTheParts) {
  const Point axis(1, 2, -2), axisPoint(3, 0, 1);
  // The profile ends where it starts, so the tube keeps its bore and has no end faces down to the
  // axis.
  const auto makeTube = [&](double from, double inner, double outer) {
    return meshtools::RevolveProfileAroundAxis(
        {{from, inner}, {from, outer}, {from + 4, outer}, {from + 4, inner}, {from, inner}}, axis, axisPoint,
        1e-4, kInch);
  };
  const auto hull =
      meshtools::RevolveMeshHull({makeTube(-2, 3, 5), makeTube(2, 1, 2)}, axis, axisPoint, 1e-4);
  const auto measures = cadcam::test::Measure(std::as_const(*hull));
  EXPECT_TRUE(measures.closed);
  // The hull fills the bores: 4 * 25 for the first tube and 4 * 4 for the second. With the bores
  // left open it would be 4 * (16 + 3).
  EXPECT_NEAR(measures.volume, mathdef::kPi * 4 * (25 + 4), 0.05);
  EXPECT_EQ(hull->GetUnits(), kInch);
  // No parts give a mesh without triangles, not a null pointer.
  EXPECT_EQ(meshtools::RevolveMeshHull({}, axis, axisPoint, 0.01)->GetNumberOfTriangles(), 0);
  EXPECT_THROW(meshtools::RevolveMeshHull({hull}, {}, axisPoint, 0.01), misc::krException);

  // A line that passes the axis sweeps a waist.
  const auto swept =
      meshtools::RevolvePolylineEnvelope({{{0, 1, 0}, {4, 0, 1}}}, {1, 0, 0}, {}, 1e-5, kMetric);
  // With t from 0 to 1 along the line the squared radius is (1 - t)^2 + t^2, whose mean is 2 / 3.
  // Over a length of 4 that makes 8 / 3 pi. Joining the two end radii of 1 by a cylinder would
  // give 4 pi.
  EXPECT_NEAR(cadcam::test::Measure(std::as_const(*swept)).volume, 8 * mathdef::kPi / 3, 1e-3);
}

MeshPointer MakeBox(const Point& min, const Point& max) {
  std::vector<Point> points;
  // Bit 0 of the number chooses x, bit 1 y and bit 2 z. Corner 5 is (max.x, min.y, max.z).
  for (int i = 0; i < 8; ++i)
    points.push_back({i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z});
  std::vector<cadcam::krTTriangle<double>> triangles;
  // The corners of each face run counterclockwise as seen from outside, so that the normals point
  // out of the box. A new order here has to keep that, or the measured volumes change.
  for (const auto& [a, b, c, d] : std::initializer_list<std::array<uint32_t, 4>>{
           {0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}}) {
    triangles.push_back({a, b, c});
    triangles.push_back({a, c, d});
  }
  return misc::MakeAutoPointer<krTMesh<double>>(std::move(points), std::move(triangles), kMetric);
}

MeshPointer MakeBall(const Point& centre, double radius, bool isInsideOut = false) {
  PolyLine halfCircle;
  for (int i = 0; i <= 60; ++i) {
    halfCircle.AddPoint(-radius * mathdef::CosDeg<double>(3 * i),
                        i == 60 ? 0 : radius * mathdef::SinDeg<double>(3 * i));
  }
  // The ball's own axis is at an angle to the z axis used by the test, so its rings of facets
  // don't line up with the hull's.
  auto ball = meshtools::RevolveProfileAroundAxis(halfCircle, {1, 2, 3}, centre, 0.002, kMetric);
  if (isInsideOut) {
    ball->ChangeTriangles([](auto& triangles) {
      // Swapping two corners turns a triangle around. The ball then bounds a hollow instead of a
      // body.
      for (auto& triangle : triangles) std::swap(triangle.vertices[0], triangle.vertices[1]);
    });
  }
  return ball;
}

TEST(RevolveMeshHull, KeepsBoresAndUndercutsWhereAsked) {
  const Point axis(0, 0, 1);
  const auto revolve = [&](const PolyLine& profile) {
    return meshtools::RevolveProfileAroundAxis(profile, axis, {}, 1e-3, kMetric);
  };
  const MeshPointer tube = revolve({{0, 3}, {0, 5}, {4, 5}, {4, 3}, {0, 3}});
  MeshPointer apart = misc::MakeAutoPointer<krTMesh<double>>(cadcam::test::MakeSoup(*tube));
  apart->ChangePoints([](auto& points) {
    // Relies on the soup giving each triangle three points of its own, one after the other. The
    // middle is taken before any of them moves, and each goes 2e-4 of the way towards it: at most
    // about 0.002 here, below the tolerance of 0.01.
    for (size_t i = 0; i < points.size(); i += 3) {
      const Point middle = (points[i] + points[i + 1] + points[i + 2]) / 3;
      for (size_t k = i; k < i + 3; ++k) points[k] += (middle - points[k]) * 2e-4;
    }
  });
  // The inner ball is the wall of a hollow that can't be reached from outside. The hull fills it,
  // so the row expects 4 / 3 * 125 without taking off the 27 of the inner ball.
  MeshPointer hollow = MakeBall({}, 5);
  hollow->Append(*MakeBall({}, 3, true));
  // The volumes follow from the squares of the largest and smallest radius. The box beside the
  // axis reaches from 2 * 2 = 4 to 4 * 4 + 1 * 1 = 17, and the one on the axis to 3 * 3 + 1 * 1 =
  // 10. The pin adds its whole length of 6, as it doesn't touch the bore. The ball sweeps a ring
  // of 2 pi^2 * 10 * 2^2.
  const struct {
    const char* name;
    std::vector<MeshPointer> parts;
    double volume;  // divided by pi
  } cases[] = {
      {"cylinder", {revolve({{0, 2}, {5, 2}})}, 20},
      {"tube", {tube}, 64},
      {"tube of triangles that stand a little apart", {apart}, 64},
      {"tube with a pin in it", {tube, revolve({{-1, 1}, {5, 1}})}, 64 + 6},
      {"groove", {revolve({{0, 3}, {2, 3}, {2, 1}, {4, 1}, {4, 3}, {5, 3}})}, 29},
      // Its face at x = 2 comes nearest to the axis in the middle, its corners go farthest out.
      {"box beside the axis", {MakeBox({2, -1, 0}, {4, 1, 3})}, 3 * (17 - 4)},
      {"box on the axis", {MakeBox({-3, -1, 0}, {2, 1, 3})}, 3 * 10},
      {"ball beside the axis", {MakeBall({6, 8, 1}, 2)}, 2 * mathdef::kPi * 10 * 4},
      {"closed hollow", {hollow}, 4 / 3.0 * 125},
  };
  for (const auto& row : cases) {
    const auto hull = meshtools::RevolveMeshHull(row.parts, axis, {}, 0.01, true);
    const auto measures = cadcam::test::Measure(std::as_const(*hull));
    EXPECT_TRUE(measures.closed) << row.name;
    // The quotient makes the limit one percent for small and large bodies alike.
    EXPECT_NEAR(measures.volume / mathdef::kPi / row.volume, 1, 0.01) << row.name;
  }
  EXPECT_EQ(meshtools::RevolveMeshHull({}, axis, {}, 0.01, true)->GetNumberOfTriangles(), 0);
  EXPECT_THROW(meshtools::RevolveMeshHull({tube}, axis, {}, 0, true), misc::krException);
  // 1e200 is a finite number, but its square is too large for a double. So a radius can't be
  // worked out from it any more than from NaN, and both ways of making the hull must raise the
  // same code.
  for (const double bad : {std::nan(""), 1e200}) {
    const MeshPointer box = MakeBox({2, -1, 0}, {4, bad, 3});
    for (const bool withUndercuts : {false, true}) {
      EXPECT_EQ(
          misc::GetExceptionCode([&] { meshtools::RevolveMeshHull({box}, axis, {}, 0.01, withUndercuts); }),
          3514u);
    }
  }
}

}  // namespace
