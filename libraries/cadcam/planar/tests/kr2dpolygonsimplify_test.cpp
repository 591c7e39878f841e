/*
 * Checks polygon simplification, offsetting and smoothing mostly by comparing the signed area of
 * the result with an area found another way. Random polygons on a small integer grid are measured
 * by a separate strip sweep, offsets are measured against Clipper, and smoothing is held to areas
 * worked out by hand. Other tests compare running times, repeat a union far from the origin and
 * pass arguments that must be refused. The random tests seed a fresh generator for every case and
 * print the seed on failure, so one failing case can be run alone.
 */
#include "cadcam/planar/kr2dpolygonsimplify.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <polyclipping/clipper.hpp>
#include <random>

namespace cadcam::kr2dPolygonSimplify {
namespace {

using Point = krTPoint2d<double>;

constexpr FillRule kRules[] = {FillRule::Positive, FillRule::Negative, FillRule::EvenOdd, FillRule::NonZero,
                               FillRule::TwoOrMore};

// The numeric value of the rule picks the answer, so the entries must stand in the order of the
// enumerators. Odd windings are tested with != 0 because the remainder keeps the sign in C++: -3 %
// 2 is -1, not 1.
bool IsFilled(FillRule rule, int winding) {
  const bool answers[] = {winding > 0, winding < 0, winding % 2 != 0, winding != 0, winding > 1};
  return answers[static_cast<int>(rule)];
}

// Signed areas let holes count against the outline around them, provided they run the other way: a
// 10 by 10 box with a clockwise 4 by 4 hole gives 100 - 16 = 84.
double GetArea(const PolyLines& polygons) {
  double area = 0;
  for (const auto& polygon : polygons) area += polygon.SignedArea();
  return area;
}

kr2dPolyLine<double> MakeBox(double x0, double y0, double x1, double y1) {
  return {{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}, {x0, y0}};
}

// Cuts the plane into strips between which nothing begins, ends or crosses, and adds up the filled trapezia.
double GetFilledArea(const PolyLines& polygons, FillRule rule) {
  std::vector<std::pair<Point, Point>> edges;
  std::vector<double> borders;
  for (const auto& polygon : polygons) {
    for (size_t i = 1; i < polygon.GetPoints().size(); ++i) {
      edges.emplace_back(polygon.GetPoints()[i - 1], polygon.GetPoints()[i]);
      // The start of each edge is enough, since in a closed polygon the end of an edge is the
      // start of the next.
      borders.push_back(edges.back().first.x);
      // The new edge is already in the list and so meets itself here, but its cross product with
      // itself is 0 and it is skipped like any parallel edge.
      for (const auto& [start, end] : edges) {
        const Point u = edges.back().second - edges.back().first, v = end - start;
        if (u.Cross(v) == 0) continue;
        // Solves for the place along u where the two lines meet. For (0,0)-(2,2) and (0,2)-(2,0)
        // the products are -4 and -8, so the lines meet halfway, at x = 1. The lines are not
        // limited to the edges, which at worst adds borders that split a strip without changing
        // the sum.
        borders.push_back(edges.back().first.x + (start - edges.back().first).Cross(v) / u.Cross(v) * u.x);
      }
    }
  }
  std::sort(borders.begin(), borders.end());
  double area = 0;
  for (size_t i = 1; i < borders.size(); ++i) {
    // Borders repeat whenever corners share an x. Skipping the empty strips also ensures that the
    // middle lies strictly between two borders.
    if (borders[i] - borders[i - 1] < 1e-9) continue;
    // Between two borders the height of a trapezium changes linearly, so its height at the middle
    // times the strip width is its exact area.
    const double middle = (borders[i - 1] + borders[i]) / 2;
    std::vector<std::pair<double, int>> crossings;
    for (const auto& [start, end] : edges) {
      // Vertical edges have both ends on the same side and drop out here, so the division below
      // never meets a zero width.
      if ((start.x < middle) == (end.x < middle)) continue;
      const double y = start.y + (end.y - start.y) * (middle - start.x) / (end.x - start.x);
      // An edge running to the right raises the winding of what lies above it. A counterclockwise
      // box thus has +1 at its bottom and -1 at its top, and winding 1 between them.
      crossings.emplace_back(y, start.x < end.x ? 1 : -1);
    }
    std::sort(crossings.begin(), crossings.end());
    int winding = 0;
    for (size_t k = 1; k < crossings.size(); ++k) {
      // Below the lowest crossing the winding is 0. After adding crossing k - 1 it holds for the
      // gap up to crossing k, and crossings at the same height enclose a gap of no area.
      winding += crossings[k - 1].second;
      if (!IsFilled(rule, winding)) continue;
      area += (crossings[k].first - crossings[k - 1].first) * (borders[i] - borders[i - 1]);
    }
  }
  return area;
}

// On a small grid, corners coincide, lie on other sides, and sides overlap, all the time.
TEST(Simplify, FindsTheFilledRegionOfDegeneratePolygons) {
  for (unsigned seed = 0; seed < 1000; ++seed) {
    std::mt19937 random(seed);
    // Coordinates run from 0 to at most 9, and in the smallest case only 0 and 1 occur, so that up
    // to 12 corners per polygon must share four places.
    const unsigned size = 2 + random() % 9;
    PolyLines polygons(1 + random() % 3);
    for (auto& polygon : polygons) {
      for (size_t count = 3 + random() % 10; count > 0; --count) {
        polygon.GetPoints().emplace_back(random() % size, random() % size);
      }
      polygon.GetPoints().push_back(Point(polygon.GetPoints().front()));
    }
    for (const FillRule rule : kRules) {
      const PolyLines result = Simplify(polygons, rule);
      ASSERT_NEAR(GetArea(result), GetFilledArea(polygons, rule), 1e-6)
          << "seed " << seed << ", rule " << static_cast<int>(rule);
      for (const auto& polygon : result) {
        ASSERT_TRUE(polygon.IsClosed());
        ASSERT_GT(polygon.Area(), 1e-9) << "seed " << seed << ", rule " << static_cast<int>(rule);
      }
    }
  }
}

// The same outlines take no longer side by side than one above the other.
TEST(Simplify, LeavesOutOutlinesBesideEachOther) {
  constexpr int kCount = 10'000;
  // Only the call to Simplify is timed, not the building of the boxes. Unit boxes at a spacing of
  // 2 leave gaps of 1, so none may merge and the count must stay the same.
  const auto simplify = [&](bool isRow) {
    PolyLines polygons;
    for (int i = 0; i < kCount; ++i) {
      const double x = isRow ? 2 * i : 0, y = isRow ? 0 : 2 * i;
      polygons.push_back(MakeBox(x, y, x + 1, y + 1));
    }
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(Simplify(polygons, FillRule::Positive).size(), kCount);
    return std::chrono::steady_clock::now() - start;
  };
  const auto column = simplify(false);
  // The limit is a multiple of the time for the column, which makes it independent of the speed of
  // the machine.
  EXPECT_LT(simplify(true), 15 * column);
}

constexpr double kClipperScale = 1e6;

// Clipper works on integers, so coordinates are scaled and rounded to millionths. The loop starts
// at 1 because a closed polyline repeats its first point at the end, while Clipper closes its
// paths itself.
ClipperLib::Paths ToClipper(const PolyLines& polygons) {
  ClipperLib::Paths paths(polygons.size());
  for (size_t i = 0; i < polygons.size(); ++i) {
    const auto& points = polygons[i].GetPoints();
    for (size_t k = 1; k < points.size(); ++k) {
      paths[i].emplace_back(std::llround(points[k].x * kClipperScale),
                            std::llround(points[k].y * kClipperScale));
    }
  }
  return paths;
}

TEST(OffsetPolygons, AgreesWithClipper) {
  const double tolerance = 1e-4;
  for (unsigned seed = 0; seed < 100; ++seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> coordinate(0, 10);
    PolyLines polygons(1 + random() % 3);
    for (auto& polygon : polygons) {
      for (size_t count = 3 + random() % 8; count > 0; --count) {
        polygon.AddPoint(coordinate(random), coordinate(random));
      }
      polygon.Close();
    }
    // Both libraries get the same simplified outlines, so that differences come from the
    // offsetting and not from how crossings are read.
    polygons = Simplify(polygons, FillRule::NonZero);
    for (const double distance : {0.1, 1.0, 5.0, -0.1, -0.5, -2.0}) {
      // The arc tolerance is in scaled units, here 1e-4 * 1e6 = 100. The miter limit of 2 has no
      // effect on round joins.
      ClipperLib::ClipperOffset clipper(2, tolerance * kClipperScale);
      clipper.AddPaths(ToClipper(polygons), ClipperLib::jtRound, ClipperLib::etClosedPolygon);
      ClipperLib::Paths paths;
      clipper.Execute(paths, distance * kClipperScale);
      double area = 0;
      // An area carries the scale twice, hence the two divisions.
      for (const auto& path : paths) area += ClipperLib::Area(path) / kClipperScale / kClipperScale;
      const PolyLines result = OffsetPolygons(polygons, distance, ArcSegmentCount(distance, tolerance));
      ASSERT_NEAR(GetArea(result), area, 0.01) << "seed " << seed << ", distance " << distance;
    }
  }
}

TEST(SimplifyAndSmooth, ClosesGapsAndOpensBridges) {
  const PolyLines square{MakeBox(0, 0, 10, 10)};
  const PolyLines slotted{{{0, 0}, {10, 0}, {10, 10}, {5.5, 10}, {5.5, 4}, {5, 4}, {5, 10}, {0, 10}, {0, 0}}};
  const PolyLines holed{MakeBox(0, 0, 10, 10), {{3, 3}, {3, 7}, {7, 7}, {7, 3}, {3, 3}}};
  const PolyLines withStrip{MakeBox(0, 0, 10, 10), MakeBox(20, 0, 21, 10)};
  const double corners = 4 - M_PI;  // what arcs of radius 1 leave out of four right angles
  const double mouth = std::asin(0.25) - std::sqrt(15) / 16;  // where an arc dips into the slot, 0.5 wide
  const struct {
    const char* name;
    PolyLines polygons;
    SmoothType type;
    double distance, area;
  } cases[] = {
      {"distance 0", holed, SmoothType::Opening, 0, 84},
      {"square closed", square, SmoothType::Closing, 1, 100},
      {"square opened", square, SmoothType::Opening, 1, 100 - corners},
      {"slot closes", slotted, SmoothType::Closing, 1, 100 - mouth},
      {"hole is rounded", holed, SmoothType::Closing, 1, 84 + corners},
      {"hole closes", holed, SmoothType::Closing, 2.5, 100},
      {"strip vanishes", withStrip, SmoothType::Opening, 1, 100 - corners},
      {"both", withStrip, SmoothType::ClosingThenOpening, 1, 100 - corners},
      {"nothing left", {MakeBox(0, 0, 1, 10)}, SmoothType::Opening, 1, 0},
  };
  for (const auto& c : cases) {
    const PolyLines result = SimplifyAndSmooth(c.polygons, FillRule::Positive, c.type, c.distance, 1e-4);
    EXPECT_NEAR(GetArea(result), c.area, 1e-3) << c.name;
  }
}

// As exact a kilometre away as at the origin.
TEST(Simplify, WorksAnywhereInThePlane) {
  // The boxes overlap by half their width, so their union is a single box 0.15 wide. At 1e6
  // doubles are still only about 1e-10 apart, far finer than the allowed error.
  for (const double x : {0.0, 1e4, 1e6}) {
    const PolyLines result =
        Simplify({MakeBox(x, -x, x + 0.1, 1 - x), MakeBox(x + 0.05, -x, x + 0.15, 1 - x)}, FillRule::NonZero);
    ASSERT_EQ(result.size(), 1u) << x;
    const kr2dBoundingBox<double> box = result[0].GetBoundingBox();
    EXPECT_NEAR(box.GetSizeX(), 0.15, 1e-6) << x;
    EXPECT_NEAR(box.GetSizeY(), 1, 1e-6) << x;
  }
}

TEST(SimplifyAndSmooth, RefusesWrongArguments) {
  const PolyLines square{MakeBox(0, 0, 1, 1)}, open{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
  const PolyLines endless{{{0, 0}, {1, 0}, {1, std::numeric_limits<double>::infinity()}, {0, 0}}};
  // Rule and type are plain integers here so that values outside the enumerations can be passed.
  const auto smooth = [](const PolyLines& polygons, int rule, int type, double tolerance) {
    SimplifyAndSmooth(polygons, static_cast<FillRule>(rule), static_cast<SmoothType>(type), 0.1, tolerance);
  };
  // Shows that the basic arguments are accepted; every call below changes just one of them, which
  // must then be the cause of the exception.
  EXPECT_NO_THROW(smooth(square, 0, 0, 0.01));
  EXPECT_THROW(smooth(square, 5, 0, 0.01), misc::krException);
  EXPECT_THROW(smooth(square, 0, 3, 0.01), misc::krException);
  EXPECT_THROW(smooth(square, 0, 0, 0), misc::krException);
  EXPECT_THROW(smooth(open, 0, 0, 0.01), misc::krException);
  EXPECT_THROW(smooth(endless, 0, 0, 0.01), misc::krException);
}

}  // namespace
}  // namespace cadcam::kr2dPolygonSimplify
