/*
 * Tessellates a set of surfaces, from a plane to a twisted blade, and judges the meshes from
 * outside. GetError measures how far the surface is from the triangles, GetArea sums them in the
 * parameter plane and rejects any that look down, and ExpectWithoutGaps matches edges with each
 * other and with the loops. The tests go from whole surfaces through regions with known areas to
 * random ones, and end with the error codes. Limits on the number of triangles keep the grid from
 * being finer than it has to be.
 */
#include "nurbs/tessellation/tessellatesurface.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numbers>
#include <random>

#include "mathdef/krangles.h"
#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/tessellation/krpyxmesheradaptersexception.h"
#include "nurbs/tessellation/tests/makecircle.h"

namespace {

using kit::MakeCircle;
using kit::ParameterPoint;
using kit::Point;
using kit::Surface;
using lattix::ParameterLoops;
using lattix::SurfaceMesh;

using mathdef::kPi;

// Lines of constant u or v are straight here, but diagonals are not: the middle lies at z = 25,
// while the corners of one diagonal are at 0 and those of the other at 50.
Surface MakeTwistedPatch() {
  return {
      1,           1, 2, 2, {{0, 0, 0, 1}, {0, 100, 50, 1}, {100, 0, 50, 1}, {100, 100, 0, 1}}, {0, 0, 1, 1},
      {0, 0, 1, 1}};
}
Surface MakePlane() {
  return {1,           1, 2, 2, {{0, 0, 0, 1}, {0, 10, 0, 1}, {10, 0, 0, 1}, {10, 10, 0, 1}}, {0, 0, 1, 1},
          {0, 0, 1, 1}};
}
// u runs round the torus, v round its tube.
Surface MakeTorus(double radius, double tube) {
  // One unit circle serves both directions.
  const kit::Curve round = kit::MakeEllipticArc({}, 1, 1, 0, 360).value;
  Surface surface{2, 2, 9, 9, {}, round.knots, round.knots};
  for (const cadcam::krControlPoint& a : round.points) {
    for (const cadcam::krControlPoint& b : round.points) {
      const Point direction = kit::ToPoint(a), onTube = kit::ToPoint(b);
      const double distance = radius + tube * onTube.x;
      // The product of the weights makes the lines of u and of v true circles. With a radius of 50
      // and a tube of 10 the distances from the axis run from 40 to 60.
      surface.net.push_back(kit::ToControlPoint(
          {distance * direction.x, distance * direction.y, tube * onTube.y}, a.weight * b.weight));
    }
  }
  return surface;
}
// Bicubic waves over 8 x 8 spans; one corner of it is flat.
Surface MakeWaves() {
  // Four zeros, 1 to 7 and four eights make 15 knots, as 11 points of degree 3 need.
  Surface surface{3, 3, 11, 11, {}, {0, 0, 0, 0}, {}};
  for (int i = 1; i < 8; ++i) surface.knotsU.push_back(i);
  surface.knotsU.insert(surface.knotsU.end(), 4, 8);
  surface.knotsV = surface.knotsU;
  for (int i = 0; i < 11; ++i) {
    for (int j = 0; j < 11; ++j) {
      const double height = i + j < 8 ? 0 : 8 * std::sin(1.7 * i) * std::cos(1.1 * j);
      surface.net.push_back({10.0 * i, 10.0 * j, height, 1});
    }
  }
  return surface;
}
// Narrower at one end, but flat.
Surface MakeTrapezoid() {
  // Equal steps in u are shorter at the far end, so parameters and places don't match evenly. Only
  // the distance from the triangles may count, or two of them wouldn't do.
  return {1,           1, 2, 2, {{0, 0, 0, 1}, {0, 100, 0, 1}, {50, 0, 0, 1}, {20, 100, 0, 1}}, {0, 0, 1, 1},
          {0, 0, 1, 1}};
}
// The line ends on the axis, so a whole side of the domain shrinks to the tip and triangles there
// may have no area in space.
Surface MakeCone() {
  return kit::MakeRevolvedSurface({}, {0, 0, 1}, kit::MakeLine({20, 0, 0}, {0, 0, 30}), 0, 360).value;
}
// An edge along v = 0.5, and a long flat part.
Surface MakeRoof() {
  // The rows of points at y = 0, 10 and 90 belong to v = 0, 0.5 and 1. One line at the knot 0.5
  // gives two flat cells, hence the limit of 4 triangles.
  return {1,
          1,
          2,
          3,
          {{0, 0, 0, 1}, {0, 10, 9, 1}, {0, 90, 0, 1}, {50, 0, 0, 1}, {50, 10, 9, 1}, {50, 90, 0, 1}},
          {0, 0, 1, 1},
          {0, 0, 0.5, 1, 1}};
}

// Bicubic, over spans of length 1.
template <class Function>
Surface MakeSmooth(size_t rows, size_t columns, Function&& getPoint) {
  Surface surface{3, 3, rows, columns, {}, {0, 0, 0}, {0, 0, 0}};
  for (size_t i = 0; i < rows; ++i) {
    for (size_t j = 0; j < columns; ++j) {
      surface.net.push_back(kit::ToControlPoint(getPoint(static_cast<double>(i), static_cast<double>(j))));
    }
  }
  // With three zeros in front and the last knot repeated three times this makes rows + 4 knots. 20
  // rows give 24, and a domain from 0 to 17.
  for (size_t i = 0; i + 2 < rows; ++i) surface.knotsU.push_back(static_cast<double>(i));
  for (size_t i = 0; i + 2 < columns; ++i) surface.knotsV.push_back(static_cast<double>(i));
  surface.knotsU.insert(surface.knotsU.end(), 3, surface.knotsU.back());
  surface.knotsV.insert(surface.knotsV.end(), 3, surface.knotsV.back());
  return surface;
}
// Flat, but for a narrow ridge from corner to corner: along any line of the grid there is a place that needs
// it.
Surface MakeRidge() {
  return MakeSmooth(20, 20, [](double i, double j) {
    // The height falls from 20 on the diagonal to about 12 one point beside it and below 3 at two.
    return Point(10 * i, 10 * j, 20 * std::exp(-0.5 * (i - j) * (i - j)));
  });
}
// Flanks, nose and tail in one, twisted, and with sections that stand closer at both ends.
Surface MakeBlade() {
  return MakeSmooth(29, 12, [](double i, double j) {
    // The angle reaches a full turn at i = 28, so the last row closes the section on the first.
    // The cosine packs sections closely near heights 0 and 60, and the top is turned by 60 / 70,
    // about 0.86 radians.
    const double angle = kPi * i / 14, height = 30 * (1 - std::cos(kPi * j / 11)), turn = height / 70,
                 x = 20 * std::cos(angle), y = std::sin(angle) + x * x / 100;
    return Point(x * std::cos(turn) - y * std::sin(turn), x * std::sin(turn) + y * std::cos(turn), height);
  });
}

double GetArea(const SurfaceMesh& mesh) {
  double area = 0;
  for (const auto& t : mesh.triangles) {
    const ParameterPoint& a = mesh.parameters[t[0]];
    const double part = (mesh.parameters[t[1]] - a).Cross(mesh.parameters[t[2]] - a);
    // Triangles must not look down, otherwise one could make up for an overlap elsewhere and the
    // sum would still fit.
    EXPECT_GE(part, 0);
    area += 0.5 * part;
  }
  return area;
}

// The largest distance of the surface from the triangles, in the middle and on the edges of each.
double GetError(const Surface& surface, const SurfaceMesh& mesh) {
  double error = 0;
  for (const auto& t : mesh.triangles) {
    const Point &a = mesh.points[t[0]], &b = mesh.points[t[1]], &c = mesh.points[t[2]];
    const ParameterPoint &p = mesh.parameters[t[0]], &q = mesh.parameters[t[1]], &r = mesh.parameters[t[2]];
    const Point normal = (b - a).Cross(c - a);
    // Without a normal there is no plane to measure from, as at the tip of the cone.
    if (normal.Length() < 1e-12) continue;
    // The centre, the middles of all three edges and one more point inside. What is measured is
    // the distance from the plane of the triangle.
    for (const auto& [x, y] : {std::pair(1 / 3.0, 1 / 3.0), {0.5, 0.5}, {0.5, 0.0}, {0.0, 0.5}, {0.2, 0.2}}) {
      const ParameterPoint at = p + x * (q - p) + y * (r - p);
      error =
          std::max(error, std::abs((kit::Evaluate(surface, at.x, at.y) - a).Dot(normal) / normal.Length()));
    }
  }
  return error;
}

// Every edge has a triangle on both sides, but for those of the loops, which have one on the left.
void ExpectWithoutGaps(const SurfaceMesh& mesh) {
  // Where loops touch, one place may have two points.
  std::map<ParameterPoint, uint32_t> places;
  // Equal parameters get one number, whichever vertex they belong to.
  std::vector<uint32_t> place;
  for (const ParameterPoint& p : mesh.parameters)
    place.push_back(places.emplace(p, places.size()).first->second);
  std::map<std::pair<uint32_t, uint32_t>, int> edges;
  for (const auto& t : mesh.triangles) {
    for (int k = 0; k < 3; ++k) {
      const uint32_t a = place[t[k]], b = place[t[(k + 1) % 3]];
      // Neighbours run along their common edge in opposite directions and cancel out. Two that run
      // the same way leave 2 and -2, so a wrongly turned triangle shows as well.
      ++edges[{a, b}], --edges[{b, a}];
    }
  }
  for (const auto& loop : mesh.loops) {
    for (size_t i = 0; i < loop.size(); ++i) {
      const uint32_t a = place[loop[i]], b = place[loop[(i + 1) % loop.size()]];
      // A loop has the surface on its left and so runs the same way as the triangle beside it,
      // which this takes off again.
      --edges[{a, b}], ++edges[{b, a}];
    }
  }
  int open = 0;
  for (const auto& [edge, count] : edges) open += count != 0;
  EXPECT_EQ(open, 0);
}

TEST(TessellateSurface, StaysWithinTheToleranceWithFewTriangles) {
  // The limits leave some room. For the twisted patch, 30 x 30 cells are off by 25 / 900 = 0.0278
  // in z at the middle of a diagonal, just below 0.028, and make 1800 triangles of the 2200
  // allowed.
  const struct {
    const char* name;
    Surface surface;
    double tolerance;
    size_t mostTriangles;
  } cases[] = {
      {"plane", MakePlane(), 0.01, 2},         {"twisted patch", MakeTwistedPatch(), 0.028, 2200},
      {"torus", MakeTorus(50, 10), 0.1, 7500}, {"fine torus", MakeTorus(50, 10), 0.001, 750000},
      {"waves", MakeWaves(), 0.05, 17000},     {"roof", MakeRoof(), 0.01, 4},
      {"trapezoid", MakeTrapezoid(), 0.01, 2}, {"cone", MakeCone(), 0.01, 240},
      {"ridge", MakeRidge(), 0.1, 9000},       {"blade", MakeBlade(), 0.01, 6000},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const SurfaceMesh mesh = lattix::TessellateSurface(row.surface, {}, {row.tolerance});
    EXPECT_LE(GetError(row.surface, mesh), row.tolerance);
    EXPECT_LE(mesh.triangles.size(), row.mostTriangles);
    // Without loops the mesh has to fill the whole domain, 8 * 8 = 64 for the waves.
    EXPECT_NEAR(GetArea(mesh), row.surface.GetDomainU().GetLength() * row.surface.GetDomainV().GetLength(),
                1e-9);
    ExpectWithoutGaps(mesh);
  }
}

TEST(TessellateSurface, KeepsTheEdgeLength) {
  const SurfaceMesh mesh = lattix::TessellateSurface(MakeTorus(50, 10), {}, {1, 4});
  double longest = 0;
  for (const auto& t : mesh.triangles) {
    // The shortest two sides are those of the cell.
    double sides[3];
    for (int k = 0; k < 3; ++k) sides[k] = (mesh.points[t[k]] - mesh.points[t[(k + 1) % 3]]).Length();
    std::sort(sides, sides + 3);
    // The longest side is the diagonal, which may exceed the limit: a cell of 4 x 4 has one of
    // about 5.66.
    longest = std::max(longest, sides[1]);
  }
  EXPECT_LE(longest, 4.00001);
}

TEST(TessellateSurface, TrimmedRegions) {
  // Areas are those left in the unit square. A circle of four points is a square of area 2 * r *
  // r, so the hole in a hole removes just the larger 0.08. The hole across the border takes only
  // its part inside, 0.2 * 0.1 = 0.02 of 0.5.
  const struct {
    const char* name;
    ParameterLoops loops;
    double area;
  } cases[] = {
      {"square", {{{0.1, 0.2}, {0.9, 0.2}, {0.9, 0.8}, {0.1, 0.8}, {0.1, 0.2}}}, 0.48},
      {"clockwise square", {{{0.1, 0.2}, {0.1, 0.8}, {0.9, 0.8}, {0.9, 0.2}}}, 0.48},
      {"tiny hole", {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0.5, 0.5}, {0.501, 0.5}, {0.5, 0.501}}}, 1 - 5e-7},
      {"hole at the border", {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0, 0.4}, {0.2, 0.5}, {0, 0.6}}}, 0.98},
      {"hole in a hole",
       {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, MakeCircle(0.5, 0.5, 0.1, 4), MakeCircle(0.5, 0.5, 0.2, 4)},
       0.92},
      {"hole outside", {{{0, 0}, {0.5, 0}, {0.5, 1}, {0, 1}}, MakeCircle(0.8, 0.5, 0.1, 4)}, 0.5},
      {"pinched", {{{0, 0}, {0.5, 0.5}, {1, 0}, {1, 1}, {0.5, 0.5}, {0, 1}}}, 0.5},
      {"hole across the border",
       {{{0, 0}, {1, 0}, {1, 0.5}, {0, 0.5}}, {{0.4, 0.4}, {0.6, 0.4}, {0.6, 0.9}, {0.4, 0.9}}},
       0.48},
      {"small ear", {{{0, 0}, {1, 0}, {1, 1}, {0.5, 1}, {0.4, 1.1}, {0.4, 0.9}, {0.5, 1.0}, {0, 1}}}, 1},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    for (const Surface& surface : {MakePlane(), MakeTwistedPatch()}) {
      const SurfaceMesh mesh = lattix::TessellateSurface(surface, row.loops, {0.1});
      // The ear reaches beyond the domain and is clamped to v = 1, where it becomes a triangle of
      // 0.5 * 0.1 * 0.1 = 0.005 that the border passes twice. The wider limit covers it.
      EXPECT_NEAR(GetArea(mesh), row.area, 1e-6 + 0.006 * (row.name == std::string("small ear")));
      EXPECT_LE(GetError(surface, mesh), 0.1);
      ExpectWithoutGaps(mesh);
    }
  }
}

// Where the surface is flat, few lines cross it. One has to pass through such a hole.
TEST(TessellateSurface, HolesMayTouchTheOutline) {
  const Surface ridge = MakeRidge();
  const double size = ridge.GetDomainU().high;
  // The hole is 0.25 wide and moves along the border in steps of 0.9, so it falls both between
  // lines and onto them. With a phase of pi / 2 its first point touches the outline.
  for (double place = 1; place < size - 1; place += 0.9) {
    constexpr double kRadius = 0.125;
    const ParameterLoops loops{{{0, 0}, {size, 0}, {size, size}, {0, size}},
                               MakeCircle(place, size - kRadius, kRadius, 12, kPi / 2)};
    const SurfaceMesh mesh = lattix::TessellateSurface(ridge, loops, {0.1});
    // A regular polygon of 12 points has the area 3 * r * r.
    EXPECT_NEAR(GetArea(mesh), size * size - 3 * kRadius * kRadius, 1e-5) << place;
    ExpectWithoutGaps(mesh);
  }
}

// Stars and circles in any place, with points and edges on the lines of the grid.
TEST(TessellateSurface, RandomRegionsKeepTheirArea) {
  // A fixed seed makes a failing run repeatable.
  std::mt19937 random(11);
  std::uniform_real_distribution<double> unit(0, 1);
  const Surface surfaces[] = {MakeWaves(), MakeTorus(50, 10), MakeTwistedPatch(), MakePlane(), MakeRidge()};
  for (int run = 0; run < 500; ++run) {
    const Surface& surface = surfaces[run % std::size(surfaces)];
    // All five surfaces have the same domain in u and v, starting at 0, so one size serves both.
    const double size = surface.GetDomainU().high;
    // Every third run rounds to steps of 1/64 of the domain. On the waves that is 0.125, so points
    // can fall exactly on knots.
    const double snap = run % 3 == 0 ? 1.0 / 64 : 0;
    const auto place = [&](ParameterPoint p) {
      if (snap > 0) p = {std::round(p.x / snap) * snap, std::round(p.y / snap) * snap};
      return size * p;
    };
    const auto getTwiceArea = [](const std::vector<ParameterPoint>& loop) {
      double area = 0;
      for (size_t i = 0; i < loop.size(); ++i) area += loop[i].Cross(loop[(i + 1) % loop.size()]);
      return std::abs(area);
    };
    ParameterLoops loops(1);
    const int corners = 5 + run % 40;
    for (int i = 0; i < corners; ++i) {
      // Angles ascend and the radius stays between 0.3 and 0.5, so before rounding the star
      // neither crosses itself nor leaves the domain.
      const double angle = 2 * kPi * i / corners, radius = 0.3 + 0.2 * unit(random);
      loops[0].push_back(place({0.5 + radius * std::cos(angle), 0.5 + radius * std::sin(angle)}));
    }
    double area = getTwiceArea(loops[0]);
    for (int hole = 0; hole < run % 5; ++hole) {
      // Holes reach at most 0.12 + 0.021 = 0.141 from the middle, while the edges of a star with
      // five corners stay at least 0.3 * cos(36 degrees), about 0.24, away. No hole meets the
      // outline, even after rounding.
      const double angle = 2 * kPi * (hole + unit(random)) / 5;
      loops.emplace_back();
      for (const ParameterPoint& p : MakeCircle(0.5 + 0.12 * std::cos(angle), 0.5 + 0.12 * std::sin(angle),
                                                0.001 + 0.02 * unit(random), 4 + run % 9, unit(random))) {
        loops.back().push_back(place(p));
      }
      area -= getTwiceArea(loops.back());
    }
    // Holes may overlap: then only the look at gaps is left.
    const SurfaceMesh mesh = lattix::TessellateSurface(surface, loops, {0.3});
    // These runs have no hole or one, so nothing can overlap. The same remainder picks the
    // surface: the waves have no holes and the torus has one.
    if (run % 5 < 2) {
      EXPECT_NEAR(GetArea(mesh), 0.5 * area, 1e-7 * size * size) << run;
    }
    ExpectWithoutGaps(mesh);
    EXPECT_LE(GetError(surface, mesh), 0.3) << run;
    // One broken run is enough to look at; the others would only bury it.
    if (HasFailure()) return;
  }
}

TEST(TessellateSurface, Failures) {
  const auto getCode = [](const ParameterLoops& loops, double tolerance) {
    try {
      lattix::TessellateSurface(MakeTorus(50, 10), loops, {tolerance});
    } catch (const PX_SPACE::krPyxMesherAdaptersException& exception) {
      return exception.GetErrorCode();
    }
    // Stands for no exception. It is unsigned because all returns of the lambda must have the same
    // type.
    return 0u;
  };
  EXPECT_EQ(getCode({}, 0), 9503);
  EXPECT_EQ(getCode({}, NAN), 9503);
  // Passes the check for 1e-7 in PlanTriangles, so the code comes from ChooseGrid.
  EXPECT_EQ(getCode({}, 2e-7), 9503);  // too many cells
  // Without the repeated first point at most two points are left, and their area is 0.
  EXPECT_EQ(getCode({{{0, 0}, {1, 1}, {0, 0}}}, 1), 9508);
}

}  // namespace
