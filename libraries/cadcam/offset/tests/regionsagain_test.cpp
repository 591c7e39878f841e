// Regions are worked on again and again: ring after ring of a pocket, rests of one tool for the next, cells
// and slots that are united and then offset.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"
#include "cadcam/planar/kr2dpolygonboolean.h"
#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using kr2dContourOffsetter::Offset;
using kr2dPolygonBoolean::Operation;
using mathdef::kPi;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Contours = std::vector<kr2dContour<double>>;

size_t CountElements(const Contours& contours) {
  size_t count = 0;
  for (const auto& contour : contours) count += contour.GetElements().size();
  return count;
}
// Whatever the direction of outer boundaries.
double GetUnsignedArea(const Contours& contours) {
  double area = 0;
  for (const auto& contour : contours) area += GetContourSignedArea(contour.GetElements());
  return std::abs(area);
}

// Turned and moved as a whole, so that sides that coincide are parted by rounding.
class Placement {
 public:
  explicit Placement(std::mt19937& random, double distance = 0)
      : angle_(std::uniform_real_distribution(0.0, 2 * kPi)(random)),
        origin_(std::uniform_real_distribution(-50.0, 50.0)(random) + distance, 30 - distance) {}

  PolyLine Put(const std::vector<Point>& corners) const {
    PolyLine polyline;
    const double c = std::cos(angle_), s = std::sin(angle_);
    for (const Point& p : corners) polyline.AddPoint(origin_ + Point(p.x * c - p.y * s, p.x * s + p.y * c));
    polyline.Close();
    return polyline;
  }

 private:
  double angle_;
  Point origin_;
};

std::vector<Point> GetBoxCorners(double x, double y, double width, double height) {
  return {{x, y}, {x + width, y}, {x + width, y + height}, {x, y + height}};
}

TEST(RegionsAgain, RingsKeepTheirNumberOfElements) {
  for (const int count : {100, 1000, 4000}) {
    PolyLine circle;
    for (int i = 0; i < count; ++i) {
      circle.AddPoint(50 * std::cos(2 * kPi * i / count), 50 * std::sin(2 * kPi * i / count));
    }
    circle.Close();
    for (const double step : {1.0, -1.0}) {
      Contours ring{kr2dContour<double>(circle)};
      for (int i = 1; i <= 12; ++i) {
        ring = Offset(ring, step);
        EXPECT_LE(CountElements(ring), 2 * count + 4) << count << ' ' << step << ' ' << i;
      }
      EXPECT_NEAR(GetUnsignedArea(ring) / (kPi * std::pow(50 + 12 * step, 2)), 1, 10.0 / count / count);
    }
  }
}

TEST(RegionsAgain, PolylineRingsKeepTheirNumberOfPoints) {
  const PolyLine corner{{0, 0}, {100, 0}, {100, 50}, {50, 50}, {50, 100}, {0, 100}, {0, 0}};
  std::vector<PolyLine> ring{corner};
  for (int i = 1; i <= 12; ++i) {
    ring = kr2dContourOffsetter::OffsetPolylinesToPolylines(ring, -1, 0.01);
    ASSERT_EQ(ring.size(), 1);
    EXPECT_LT(ring[0].GetPoints().size(), 150) << i;
  }
  // Five round corners and a sharp one, each ring within the tolerance.
  const double round = 5 * kPi / 4 * 144, length = 400 + 5 * kPi / 2 * 12;
  EXPECT_NEAR(ring[0].Area(), 7500 + 12 * 400 + round - 144, 12 * 0.01 * length);
}

// What a tool leaves are the corners alone, each for itself. Parts in the drawing of a plant lie up to a
// kilometre from the origin.
TEST(RegionsAgain, RestsAreCorners) {
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    const Placement placement(random, round % 4 == 1 ? 1e5 : round % 4 == 3 ? 1e6 : 0);
    const int teeth = round % 5;
    std::vector<Point> corners{{0, 0}, {20.0 + 30 * teeth, 0}};
    for (int i = teeth; i >= 0; --i) {
      const double left = 30 * i;
      corners.insert(corners.end(), {{left + 20, 60}, {left, 60}});
      if (i > 0) corners.insert(corners.end(), {{left, 15}, {left - 10, 15}});
    }
    const Contours pocket{kr2dContour<double>(placement.Put(corners))};
    const Contours reached = Offset(Offset(pocket, -5), 5);
    const Contours rests = kr2dPolygonBoolean::Run(pocket, reached, Operation::Difference, 0.001);
    const int count = 4 + 2 * teeth;
    EXPECT_EQ(rests.size(), count) << round;
    EXPECT_NEAR(GetUnsignedArea(rests), count * 25 * (1 - kPi / 4), count * 0.01) << round;
    // A smaller tool comes near enough to clear them, and nothing else.
    EXPECT_EQ(Offset(rests, 0.2).size(), count) << round;
  }
}

// Reached twice, arcs of the outline are where they were but for rounding. Whatever is left between them
// would be a plunge more.
TEST(RegionsAgain, RestsHoldNoSliversAlongArcs) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> radius(15, 50), share(0, 0.6), fillet(1, 12);
  for (int round = 0; round < 300; ++round) {
    std::vector<Point> corners;
    for (int i = 0; i < 9; ++i) {
      const double angle = 2 * kPi * (i + share(random)) / 9;
      corners.push_back(Point(std::cos(angle), std::sin(angle)) * radius(random));
    }
    const std::vector<Point> placed = Placement(random).Put(corners).GetPoints();
    // Offsets round outer corners, here those of the pocket and those of what surrounds it.
    const double first = fillet(random), second = fillet(random) / 2;
    const Contours pocket =
        Offset(Offset(Offset({kr2dContour<double>(PolyLine(placed))}, -first), first + second), -second);
    Contours rest = pocket;
    for (const double tool : {first + 2, first / 2 + 0.4, 0.5}) {
      rest = kr2dPolygonBoolean::Run(rest, Offset(Offset(pocket, -tool), tool), Operation::Difference, 0.001);
      for (const auto& contour : rest) {
        const double width = 2 * std::abs(GetContourSignedArea(contour.GetElements())) / contour.GetLength();
        EXPECT_GT(width, 1e-4 - 1e-6) << round << ' ' << tool;
      }
    }
  }
}

// Hundreds of slivers are left in the corners of a rough outline, and some of them touch.
TEST(RegionsAgain, SmallerToolsTakeRestsOfRoughOutlines) {
  std::mt19937 random(12);
  std::uniform_real_distribution<double> noise(-1, 1);
  for (int round = 0; round < 40; ++round) {
    std::vector<Point> corners;
    for (int i = 0; i < 200; ++i) {
      const double angle = kPi * i / 100, radius = 60 + 8 * std::sin(3 * angle) + noise(random);
      corners.push_back(Point(std::cos(angle), std::sin(angle)) * radius);
    }
    const PolyLine outline = Placement(random).Put(corners);
    const Contours pocket{kr2dContour<double>(outline)};
    Contours rest = pocket;
    for (const double radius : {8.0, 4.0, 2.0}) {
      const Contours reached = Offset(Offset(pocket, -radius), radius);
      rest = kr2dPolygonBoolean::Run(rest, reached, Operation::Difference, 0.001);
      EXPECT_NEAR(GetUnsignedArea(rest), outline.Area() - GetUnsignedArea(reached),
                  0.001 * outline.GetLength())
          << round << ' ' << radius;
      EXPECT_GT(GetUnsignedArea(Offset(rest, 0.1)), GetUnsignedArea(rest)) << round << ' ' << radius;
    }
  }
}

// Sides that cells have in common leave no walls standing when the united region is cleared.
TEST(RegionsAgain, UnitedCellsAreOne) {
  std::mt19937 random(5);
  for (int round = 0; round < 200; ++round) {
    const Placement placement(random);
    const int columns = 2 + round % 7, rows = round % 3 == 0 ? 1 : 2 + round % 4;
    Contours even, odd, one;
    std::vector<PolyLine> all;
    for (int i = 0; i < columns * rows; ++i) {
      const int x = i % columns, y = i / columns;
      all.push_back(placement.Put(GetBoxCorners(3.7 * x, 4.1 * y, 3.7, 4.1)));
      ((x + y) % 2 == 0 ? even : odd).emplace_back(all.back());
      one = kr2dPolygonBoolean::Run(one, {kr2dContour<double>(all.back())}, Operation::Union, 0.001);
    }
    const std::vector<PolyLine> simplified =
        kr2dPolygonSimplify::Simplify(all, kr2dPolygonSimplify::FillRule::NonZero);
    const double inner = (3.7 * columns - 2) * (4.1 * rows - 2);
    for (const Contours& united : {kr2dPolygonBoolean::Run(even, odd, Operation::Union, 0.001), one,
                                   Contours(simplified.begin(), simplified.end())}) {
      EXPECT_EQ(united.size(), 1) << round;
      EXPECT_NEAR(GetUnsignedArea(Offset(united, -1)), inner, 1e-4) << round;
    }
  }
}

// Bricks of many sizes touch along parts of their sides and in corners, with gaps between.
TEST(RegionsAgain, BricksThatAreUnitedOneByOneStayInPlace) {
  constexpr int kSize = 12;
  std::mt19937 random(9);
  for (int round = 0; round < 200; ++round) {
    const Placement placement(random);
    bool isFilled[kSize + 2][kSize + 2] = {};
    Contours wall;
    for (int i = 0; i < 60; ++i) {
      const int width = 1 + random() % 4, height = 1 + random() % 4, x = 1 + random() % (kSize - width + 1),
                y = 1 + random() % (kSize - height + 1);
      int filled = 0;
      for (int k = 0; k < width * height; ++k) filled += isFilled[x + k % width][y + k / width];
      if (filled > 0) continue;
      for (int k = 0; k < width * height; ++k) isFilled[x + k % width][y + k / width] = true;
      wall = kr2dPolygonBoolean::Run(wall,
                                     {kr2dContour<double>(placement.Put(GetBoxCorners(x, y, width, height)))},
                                     Operation::Union, 0.001);
    }
    // A quarter of a unit inside, from the corners of all fields.
    double area = 0;
    for (int k = 0; k < kSize * kSize; ++k) {
      const int x = 1 + k % kSize, y = 1 + k / kSize;
      for (const auto& [dx, dy] : {std::pair(1, 1), {1, -1}, {-1, 1}, {-1, -1}}) {
        if (!isFilled[x][y]) continue;
        const bool aside = isFilled[x + dx][y], above = isFilled[x][y + dy];
        area += (aside ? 0.5 : 0.25) * (above ? 0.5 : 0.25);
        if (aside && above && !isFilled[x + dx][y + dy]) area -= kPi / 64;
      }
    }
    EXPECT_NEAR(GetUnsignedArea(Offset(wall, -0.25)), area, 1e-6) << round;
  }
}

}  // namespace
}  // namespace cadcam
