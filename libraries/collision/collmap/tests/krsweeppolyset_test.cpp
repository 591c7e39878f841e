// Regions of angles against a fine raster of points.
#include "collision/collmap/krsweeppolyset.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace collMap {
namespace {

using mathdef::kPi;

constexpr int kCells = 24;
constexpr double kCell = 2 * kPi / kCells;

// Cells of a grid over the circle in both directions.
struct Raster {
  bool cells[kCells][kCells] = {};

  // Takes indices up to one turn below 0 or above the end: -1 is the last cell and kCells the
  // first.
  bool& At(int x, int y) { return cells[(x + kCells) % kCells][(y + kCells) % kCells]; }
};

// The last line is pi itself, not a rounded sum, so that regions end exactly at the seam.
double GetLine(int i) {
  return i == kCells ? kPi : -kPi + i * kCell;
}

// The union of random rectangles of up to 8 cells each way, cut off at the grid's end instead of
// wrapped. With no rectangles the raster is empty.
Raster MakeRaster(std::mt19937& random, int rectangles) {
  Raster raster;
  const auto pick = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
  for (int i = 0; i < rectangles; ++i) {
    const int x = pick(0, kCells - 1), y = pick(0, kCells - 1);
    const int x1 = std::min(kCells, x + pick(1, 8)), y1 = std::min(kCells, y + pick(1, 8));
    for (int j = x; j < x1; ++j) std::fill(raster.cells[j] + y, raster.cells[j] + y1, true);
  }
  return raster;
}

krSweepPolySet ToSet(const Raster& raster) {
  krSweepPolySet set;
  for (int x = 0; x < kCells; ++x) {
    krSweepPolySet::Boundaries section;
    for (int y = 0; y <= kCells; ++y) {
      const bool below = y > 0 && raster.cells[x][y - 1], above = y < kCells && raster.cells[x][y];
      if (below != above) section.push_back(GetLine(y));
    }
    set.AddCrossSection(GetLine(x), section);
  }
  set.AddCrossSection(kPi, {});
  return set;
}

// Asks only at the middles of cells, half a cell from the nearest line, so that rounding of the
// boundaries doesn't decide.
template <class Function>
void ExpectCells(const krSweepPolySet& set, const Function& isExpected) {
  for (int x = 0; x < kCells; ++x) {
    for (int y = 0; y < kCells; ++y) {
      const krMapPoint middle(GetLine(x) + kCell / 2, GetLine(y) + kCell / 2);
      ASSERT_EQ(IsInside(set, middle, false), isExpected(x, y)) << x << ' ' << y;
    }
  }
}

// Whether a cell within the margins is set, round both circles.
bool IsNear(Raster raster, int x, int y, int marginX, int marginY) {
  for (int i = -marginX; i <= marginX; ++i) {
    for (int j = -marginY; j <= marginY; ++j) {
      if (raster.At(x + i, y + j)) return true;
    }
  }
  return false;
}

TEST(SweepPolySet, OperationsAgreeWithARaster) {
  std::mt19937 random(1);
  for (int i = 0; i < 100; ++i) {
    // The remainders bring in empty rasters, on either side and on both.
    const Raster a = MakeRaster(random, i % 7), b = MakeRaster(random, i % 5);
    const krSweepPolySet setA = ToSet(a), setB = ToSet(b);
    ExpectCells(Intersect(setA, setB), [&](int x, int y) { return a.cells[x][y] && b.cells[x][y]; });
    ExpectCells(Subtract(setA, setB), [&](int x, int y) { return a.cells[x][y] && !b.cells[x][y]; });
    ExpectCells(Transpose(setA), [&](int x, int y) { return a.cells[y][x]; });
    EXPECT_EQ(Transpose(Transpose(setA)), setA);
    // Two cells of margin reach a middle whose set neighbour is 2 cells away, with its edge at
    // 1.5, but not one 3 away, with its edge at 2.5.
    ExpectCells(DilateY(setA, 2 * kCell), [&](int x, int y) { return IsNear(a, x, y, 0, 2); });
    // A middle lies 0.5 cells from its own edges and 1.5 from the far edges of its neighbours, so
    // 0.6 removes just the cells with a free neighbour. The rows at both ends go too: eroding
    // doesn't look round the circle.
    ExpectCells(ErodeY(setA, 0.6 * kCell), [&](int x, int y) {
      return a.cells[x][y] && y > 0 && y + 1 < kCells && a.cells[x][y - 1] && a.cells[x][y + 1];
    });
    ExpectCells(IntersectWithDilated(setA, setB, 3 * kCell, kCell),
                [&](int x, int y) { return b.cells[x][y] && IsNear(a, x, y, 3, 1); });
    // A negative margin shrinks the first region across the columns, where the ends don't wrap;
    // the other margin then widens it along them, where they do.
    ExpectCells(IntersectWithDilated(setA, setB, -0.6 * kCell, kCell), [&](int x, int y) {
      const auto isKept = [&](int at) {
        const int row = (at + kCells) % kCells;
        return x > 0 && x + 1 < kCells && a.cells[x - 1][row] && a.cells[x][row] && a.cells[x + 1][row];
      };
      return b.cells[x][y] && (isKept(y - 1) || isKept(y) || isKept(y + 1));
    });

    double area = 0;
    for (const auto& column : a.cells) area += std::count(column, column + kCells, true) * kCell * kCell;
    EXPECT_NEAR(GetArea(setA), area, 1e-9);
  }
}

TEST(SweepPolySet, NearestPointsGoTheShorterWayRound) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> angle(-kPi, kPi);
  for (int i = 0; i < 500; ++i) {
    const Raster raster = MakeRaster(random, 1 + i % 3);
    const krSweepPolySet set = ToSet(raster);
    const krMapPoint to(angle(random), angle(random));
    for (krXAxis axis : {krXAxis::Angle, krXAxis::Line}) {
      double expected = 1e308;
      for (int x = 0; x < kCells; ++x) {
        for (int y = 0; y < kCells; ++y) {
          if (!raster.cells[x][y]) continue;
          const double dx = to.x - GetLine(x) - kCell / 2, dy = to.y - GetLine(y) - kCell / 2;
          // The way to a cell's nearest edge is 0 within the cell. Only an angle may go round: 6
          // radians become 0.283.
          const double wayX = std::abs(axis == krXAxis::Angle ? std::remainder(dx, 2 * kPi) : dx);
          expected = std::min(
              expected, std::hypot(std::max(0.0, wayX - kCell / 2), std::max(0.0, std::abs(dy) - kCell / 2)));
        }
      }
      const krNearestPoint nearest = FindNearestPoint(set, to, axis);
      EXPECT_NEAR(std::sqrt(nearest.squaredDistance), expected, 1e-9);
      EXPECT_TRUE(IsInside(set, nearest.point, true));

      // A start value at a point off the grid shows whether it comes back untouched where the
      // region has nothing nearer.
      const krNearestPoint best{{9, 9}, std::pow(angle(random), 2) / 4};  // some nearer, some farther
      const krNearestPoint expectedOne = nearest.squaredDistance < best.squaredDistance ? nearest : best;
      const krNearestPoint found = FindNearestPoint(set, to, axis, best);
      EXPECT_EQ(found.squaredDistance, expectedOne.squaredDistance);
      EXPECT_EQ(found.point, expectedOne.point);
    }
  }
}

// Round the axis far apart angles are near directions.
TEST(SweepPolySet, FindsTheNearestDirection) {
  krSweepPolySet set;
  set.AddCrossSection(-3, {0.1, 0.3, 1, 1.5});
  set.AddCrossSection(-2.5, {});
  set.AddCrossSection(0.2, {0.9, 1.2, 2.8, 3.1});
  set.AddCrossSection(0.9, {});
  // The cosine of the angle between two directions, each given by its azimuth x and polar angle y.
  const auto getCosine = [](const krMapPoint& a, const krMapPoint& b) {
    return std::cos(a.y) * std::cos(b.y) + std::sin(a.y) * std::sin(b.y) * std::cos(a.x - b.x);
  };
  std::vector<krMapPoint> inside;
  for (double x = -3; x < 0.9; x += 0.01) {
    for (double y = 0; y < kPi; y += 0.01) {
      if (IsInside(set, {x, y}, true)) inside.emplace_back(x, y);
    }
  }
  for (double x = -3.1; x < 3.1; x += 0.3) {
    for (double y = 0.02; y < kPi; y += 0.3) {
      double largest = -1;
      for (const krMapPoint& point : inside) largest = std::max(largest, getCosine(point, {x, y}));
      const krMapPoint found = FindNearestDirection(set, {x, y});
      EXPECT_TRUE(IsInside(set, found, true));
      // The samples are 0.01 apart each way, so the best of them may miss the nearest direction by
      // up to 0.0141.
      EXPECT_NEAR(std::acos(std::min(1.0, getCosine(found, {x, y}))), std::acos(std::min(1.0, largest)),
                  0.015);
    }
  }
}

TEST(SweepPolySet, BoundsLeaveOutTheWidestGap) {
  krSweepPolySet set;
  set.AddCrossSection(-3, {0.5, 1});
  set.AddCrossSection(-2.5, {});
  set.AddCrossSection(2.5, {0, 0.25});
  set.AddCrossSection(3, {});
  // The free gaps are 5 wide between -2.5 and 2.5, and 0.283 across the seam. The bounds leave out
  // the first, so they begin at 2.5 and run on past pi.
  const cadcam::kr2dBoundingBox<double> bounds = GetPeriodicBounds(set);
  EXPECT_DOUBLE_EQ(bounds.min.x, 2.5);
  EXPECT_DOUBLE_EQ(bounds.max.x, 2 * kPi - 2.5);
  EXPECT_DOUBLE_EQ(bounds.min.y, 0);
  EXPECT_DOUBLE_EQ(bounds.max.y, 1);
  // The middle lies at pi, between both parts.
  EXPECT_DOUBLE_EQ(std::abs(GetCenterPoint(set).x), 3);
  EXPECT_EQ(GetPeriodicBounds(MakeRectangle(1, 2)).min, krMapPoint(-1, -2));
  EXPECT_EQ(GetCenterPoint({}), krMapPoint());
}

TEST(SweepPolySet, AzimuthMarginsGrowTowardsThePole) {
  krSweepPolySet rows;
  rows.AddCrossSection(0.1, {-1, 1});
  rows.AddCrossSection(0.3, {-kPi, -2, 2, kPi});
  rows.AddCrossSection(0.5, {-kPi, kPi});
  rows.AddCrossSection(0.7, {});
  const auto columns = ErodeAzimuthOnSphere(rows, 0.01).GetColumns();
  // The margin is divided by the sine at the row's middle: 0.0503 for the row around 0.2, 0.0257
  // for the one around 0.4.
  EXPECT_NEAR(columns[0].boundaries[1], 1 - 0.01 / std::sin(0.2), 1e-9);
  EXPECT_NEAR(columns[1].boundaries[1], -2 - 0.01 / std::sin(0.4), 1e-9);  // nothing is lost at the seam
  EXPECT_EQ(columns[1].boundaries[0], -kPi);
  EXPECT_EQ(columns[2].boundaries, (krSweepPolySet::Boundaries{-kPi, kPi}));
}

TEST(SweepPolySet, SlopesLeadIntoTheRegionRoundTheCircle) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> slope(-4, 4);
  for (int i = 0; i < 50; ++i) {
    Raster raster = MakeRaster(random, 4);
    const krSweepPolySet set = ToSet(raster);
    const krMapPoint origin(0.3 * slope(random), 0.3 * slope(random));
    const double distance = 0.2 + 0.02 * i;
    // The slopes whose way from the origin over this distance ends in the region. With slopes up
    // to 4 and distances up to 1.18 a way can cross the seam; x is wrapped for that, y is not.
    const krSweepPolySet slopes = IntersectWithScaledPeriodic(MakeRectangle(4, 4), origin, distance, set);
    for (int j = 0; j < 200; ++j) {
      const krMapPoint s(slope(random), slope(random)), end = origin + s * distance;
      const krMapPoint wrapped(std::remainder(end.x, 2 * kPi), end.y);
      ASSERT_EQ(IsInside(slopes, s, true), IsInside(set, wrapped, true));
    }
  }
}

TEST(SweepPolySet, RefusesColumnsThatMakeNoRegion) {
  krSweepPolySet set = MakeRectangle(1, 1);
  // The rectangle ends at x = 1, and a new column has to lie behind the last one. The call after
  // this is refused for its odd number of boundaries.
  EXPECT_THROW(set.AddCrossSection(1, {0, 1}), misc::krException);
  EXPECT_THROW(set.AddCrossSection(2, {0, 1, 2}), misc::krException);
  EXPECT_TRUE(MakeRectangle(0, 1).IsEmpty());
}

TEST(SweepPolySet, PartsThatMeetAnotherRegionAreThoseThatAFloodReaches) {
  std::mt19937 random(11);
  int partedCount = 0;
  for (int i = 0; i < 200; ++i) {
    Raster all = MakeRaster(random, 12), seeds = MakeRaster(random, 1), met;
    // One round carries a mark forward as far as it goes, but backward only by one cell, so
    // several rounds may be needed. Neighbours count round the circle in y, not in x.
    for (int round = 0; round < kCells * kCells / 4; ++round) {
      for (int x = 0; x < kCells; ++x) {
        for (int y = 0; y < kCells; ++y) {
          met.At(x, y) |=
              all.At(x, y) && (seeds.At(x, y) || met.At(x, y - 1) || met.At(x, y + 1) ||
                               (x > 0 && met.At(x - 1, y)) || (x + 1 < kCells && met.At(x + 1, y)));
        }
      }
    }
    const krSweepPolySet parts = GetPartsMeeting(ToSet(all), ToSet(seeds));
    ASSERT_EQ(parts, ToSet(met));
    // Counts the cases that keep some parts and drop others; a function that returns all or
    // nothing would pass the rest.
    partedCount += !parts.IsEmpty() && parts != ToSet(all);
  }
  EXPECT_GT(partedCount, 50);
}

}  // namespace
}  // namespace collMap
