#include "cadcam/contours/removepoints.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "cadcam/contours/krminsquareddistance.h"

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
      {"out and back", {{0, 0}, {1, 0}, {2, 0}, {1, 0}, {0, 0}}, false, {{0, 0}, {2, 0}, {0, 0}}},
  };
  for (const auto& [name, polyline, keepSeam, expected] : cases) {
    EXPECT_EQ(kr2dPolyLineUtils::CreateReduced(polyline, 0.01, keepSeam).GetPoints(), expected.GetPoints())
        << name;
  }
}

TEST(RemovePoints, ClosedPolylineWithoutExtentStays) {
  PolyLine polyline;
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
    for (size_t k = anchor + 2; k < points.size() && next + 1 == points.size(); ++k) {
      for (size_t j = anchor; j < k; ++j) {
        double t;
        Point nearest;
        if (krMinSquaredDistance::PointToSegment2d(points[j], points[anchor], points[k], t, nearest) >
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
    const double tolerance = std::pow(10.0, -round % 5), step = std::pow(10.0, noise(random)) * 0.3;
    // Runs that wander, turn back, stand still or are exactly straight.
    PolyLine polyline{{100 * noise(random), 0}};
    Point direction(step, 0);
    for (int i = 0; i < 200; ++i) {
      if (round % 4 == 1) direction += Point(noise(random), noise(random)) * (0.1 * step);
      if (round % 4 == 2 && i % 40 == 39) direction = direction * -1.01;
      const Point jitter = round % 4 == 3 ? Point(noise(random), noise(random)) * tolerance : Point();
      polyline.AddPoint(polyline.GetPoints().back() + direction + jitter);
    }
    const Points expected = ReduceByAllPairs(polyline.GetPoints(), tolerance);
    ASSERT_EQ(kr2dPolyLineUtils::CreateReduced(polyline, tolerance, true).GetPoints(), expected) << round;
    kept += expected.size();
  }
  EXPECT_GT(kept, 4000u);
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
  EXPECT_GT(recorder->fractions.back(), 0.75);
  EXPECT_LE(recorder->fractions.back(), 1);
}

}  // namespace
