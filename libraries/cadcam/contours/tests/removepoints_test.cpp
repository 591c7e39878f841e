/*
 * Tests of the reduction of polylines to fewer points within a tolerance. Fixed cases cover seams,
 * turns and nearly coinciding points, and random polylines are compared with ReduceByAllPairs, a
 * slow and direct form of the same rule. From each kept point the reduction goes as far as the
 * points in between stay near the straight segment. For closed polylines the seam may be dropped
 * as well, unless it is to be kept.
 */
#include "cadcam/contours/removepoints.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "cadcam/measure/krminsquareddistance.h"
#include "misc/tests/trappingerrors.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Points = std::vector<Point>;

TEST(RemovePoints, KeepsTurnsAndSeams) {
  const struct {
    const char* name;
    PolyLine polyline;
    bool keepSeam;
    PolyLine expected;
  } cases[] = {
      {"small bump", {{0, 0}, {1, 0.005}, {2, 0}, {3, 5}}, false, {{0, 0}, {2, 0}, {3, 5}}},
      {"two points", {{0, 0}, {0, 0.001}}, false, {{0, 0}, {0, 0.001}}},
      {"seam on a corner",
       {{0, 0}, {0, 0.5}, {0, 1}, {1, 1}, {1, 0}, {0, 0}},
       false,
       {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}}},
      {"seam on a side",
       {{0, 0.5}, {0, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 0.5}},
       false,
       {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 1}}},
      {"seam kept",
       {{0, 0.5}, {0, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 0.5}},
       true,
       {{0, 0.5}, {0, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 0.5}}},
      {"a first step as long as the tolerance",
       {{10, 30}, {10.01, 30}, {2, 35}, {32, 37}, {30, 10}, {10, 30}},
       false,
       {{10, 30}, {2, 35}, {32, 37}, {30, 10}, {10, 30}}},
      {"out and back", {{0, 0}, {1, 0}, {2, 0}, {1, 0}, {0, 0}}, false, {{0, 0}, {2, 0}, {0, 0}}},
  };
  for (const auto& [name, polyline, keepSeam, expected] : cases) {
    EXPECT_EQ(kr2dPolyLineUtils::CreateReduced(polyline, 0.01, keepSeam).GetPoints(), expected.GetPoints())
        << name;
  }
}

TEST(RemovePoints, TakesNoPolylines) {
  std::vector<PolyLine> none;
  const TrappingErrors host;
  kr2dPolyLineUtils::RemovePoints(none, 0.01, true);
  EXPECT_TRUE(none.empty());
}

TEST(RemovePoints, KeepsPolylinesClosedWhoseLastCornerAllButMeetsTheEnd) {
  PolyLine polyline;
  // The last corner is 1.4e-13 from the end, more than the tolerance of 1e-14. It is still the
  // corner that goes and not the end, because the last point has to equal the first.
  polyline.GetPoints() = {{0, 0}, {4, 0}, {4, 4}, {1e-13, -1e-13}, {0, 0}};
  const PolyLine reduced = kr2dPolyLineUtils::CreateReduced(polyline, 1e-14, true);
  EXPECT_EQ(reduced.GetPoints(), (Points{{0, 0}, {4, 0}, {4, 4}, {0, 0}}));
}

TEST(RemovePoints, ClosedPolylineWithoutExtentStays) {
  PolyLine polyline;
  // With exactly equal ends the points stay, even though they span only 1e-13. Once the last point
  // is shifted the polyline is no longer exactly closed, and it shrinks to one point.
  polyline.GetPoints() = {{1, 1}, {1, 1 + 1e-13}, {1, 1}};
  const Points points = polyline.GetPoints();
  kr2dPolyLineUtils::RemovePoints(polyline, 0.1, false);
  EXPECT_EQ(polyline.GetPoints(), points);
  polyline.GetPoints().back().x += 1e-13;
  kr2dPolyLineUtils::RemovePoints(polyline, 0.1, false);
  EXPECT_EQ(polyline.GetPoints(), Points{Point(1, 1)});
}

// The definition, taken literally.
Points ReduceByAllPairs(const Points& points, double tolerance) {
  Points result{points[0]};
  for (size_t anchor = 0; anchor + 1 < points.size();) {
    size_t next = points.size() - 1;
    // The second condition also ends the loop after a failure: k - 1 is at most size - 2, so next
    // no longer names the last point. As k starts at anchor + 2, next is beyond the anchor and the
    // outer loop always advances.
    for (size_t k = anchor + 2; k < points.size() && next + 1 == points.size(); ++k) {
      for (size_t j = anchor; j < k; ++j) {
        if (krMinSquaredDistance::PointToSegment2d(points[j], points[anchor], points[k]) >
            tolerance * tolerance) {
          next = k - 1;
          break;
        }
      }
    }
    result.push_back(points[anchor = next]);
  }
  return result;
}

TEST(RemovePoints, EqualsTheTestOfAllPairs) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> noise(-1, 1);
  size_t kept = 0;
  for (int round = 0; round < 400; ++round) {
    // The remainder takes the sign of -round, so the exponents run from 0 to -4. Round 7 gives -2
    // and a tolerance of 0.01.
    const double tolerance = std::pow(10.0, -round % 5), step = std::pow(10.0, noise(random)) * 0.3;
    // Runs that wander, turn back, stand still or are exactly straight.
    PolyLine polyline{{100 * noise(random), 0}};
    Point direction(step, 0);
    for (int i = 0; i < 200; ++i) {
      // The four kinds of run alternate with five tolerances, so 20 rounds cover each pairing.
      if (round % 4 == 1) direction += Point(noise(random), noise(random)) * (0.1 * step);
      if (round % 4 == 2 && i % 40 == 39) direction = direction * -1.01;
      const Point jitter = round % 4 == 3 ? Point(noise(random), noise(random)) * tolerance : Point();
      polyline.AddPoint(polyline.GetPoints().back() + direction + jitter);
    }
    const Points expected = ReduceByAllPairs(polyline.GetPoints(), tolerance);
    ASSERT_EQ(kr2dPolyLineUtils::CreateReduced(polyline, tolerance, true).GetPoints(), expected) << round;
    kept += expected.size();
  }
  // Two points per round would make 800, so this ensures that the runs don't mostly collapse to
  // their ends.
  EXPECT_GT(kept, 4000u);
}

// Steps as long as the tolerance between far ones, as data with few decimals has them. The seam may go too.
TEST(RemovePoints, NoPointIsFartherFromTheResultThanTheTolerance) {
  std::mt19937 random(5);
  std::uniform_int_distribution<int> coordinate(0, 40), step(-1, 1);
  const double tolerance = 0.001;
  size_t dropped = 0;
  for (int round = 0; round < 3000; ++round) {
    PolyLine polyline;
    Point p;
    for (int i = 0; i < 12; ++i) {
      // Every third point jumps to a new place, and the two after it move by at most one tolerance
      // along each axis.
      p = i % 3 == 0 ? Point(coordinate(random), coordinate(random))
                     : p + Point(step(random), step(random)) * tolerance;
      polyline.AddPoint(p);
    }
    polyline.Close();
    // The points are copied after closing, so the seam is among those measured below.
    const Points points = polyline.GetPoints();
    ASSERT_EQ(kr2dPolyLineUtils::CreateReduced(polyline, tolerance, true).GetPoints(),
              ReduceByAllPairs(points, tolerance))
        << round;
    // Without the seam the simple form no longer gives the expected points, so only the distance
    // to the result is checked.
    const Points kept = kr2dPolyLineUtils::CreateReduced(polyline, tolerance, false).GetPoints();
    for (const Point& point : points) {
      // Starting with the first kept point gives a distance even if the result has no segment.
      double miss = Distance(point, kept[0]);
      for (size_t i = 1; i < kept.size(); ++i) {
        miss = std::min(miss, std::sqrt(krMinSquaredDistance::PointToSegment2d(point, kept[i - 1], kept[i])));
      }
      ASSERT_LE(miss, tolerance * (1 + 1e-9)) << round;
    }
    dropped += points.size() - kept.size();
  }
  // On average more than one point per polyline has to go, or the distances would prove little.
  EXPECT_GT(dropped, 3000u);
}

TEST(RemovePoints, ReportsRisingProgress) {
  struct Recorder : interact::krUpdateHandlerEmpty {
    void SetProgress(double fraction) override { fractions.push_back(fraction); }
    std::vector<double> fractions;
  };
  const auto recorder = misc::MakeAutoPointer<Recorder>();
  const PolyLine corner{{0, 0}, {1, 0}, {2, 0}, {2, 1}};
  std::vector<PolyLine> polylines(4, corner);
  kr2dPolyLineUtils::RemovePoints(polylines, 0.01, true, recorder);
  EXPECT_EQ(polylines[3].GetPoints(), (Points{{0, 0}, {2, 0}, {2, 1}}));
  ASSERT_GE(recorder->fractions.size(), 4u);
  EXPECT_TRUE(std::is_sorted(recorder->fractions.begin(), recorder->fractions.end()));
  // With four equal polylines, a value above 0.75 means that progress reached the last one.
  // Reporting exactly 1 is not required.
  EXPECT_GT(recorder->fractions.back(), 0.75);
  EXPECT_LE(recorder->fractions.back(), 1);
}

}  // namespace
