/*
 * Checks the values a collision query is set up with: the move between two placements, the
 * accuracy derived from a tolerance, and the side of a primitive on which a vertex lies. For
 * moving primitives that side is compared with a dense sampling of random moves.
 */
#include "collision/primitives/krcollprimitivegeoparams.h"

#include <gtest/gtest.h>

#include <random>

namespace cc {
namespace {

using Point = krStaticPos::Point;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

TEST(DynamicPos, InterpolatesAndRefusesOppositeAxes) {
  const krDynamicPos move({{0, 0, 0}, {0, 0, 2}, {1, 0, 0}}, {{4, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  const double half = std::sqrt(0.5);
  EXPECT_LT(Distance(move.GetPositionAt(0.5).axis, {half, 0, half}), 1e-15);
  EXPECT_EQ(move.GetSubMove(0.25, 0.75).GetEnd().point, Point(3, 0, 0));
  EXPECT_EQ(move.GetEndAxisPoint(10), Point(14, 0, 0));
  EXPECT_THROW(krDynamicPos({{}, {0, 0, 1}, {1, 0, 0}}, {{}, {0, 0, -1}, {1, 0, 0}}), CollCoreException);
}

TEST(CollAccuracy, IsNeverCoarse) {
  EXPECT_DOUBLE_EQ(krCollAccuracy({kMetric, 0.004}).GetLevel(0), 0.001);
  // A quarter of the tolerance would be 0.025, but metric accuracy starts no coarser than 0.0025,
  // and two levels further it is 16 times finer. A scale below 1 doesn't coarsen it either, while
  // a scale of 4 divides it by 4.
  EXPECT_DOUBLE_EQ(krCollAccuracy({kMetric, 0.1}).GetLevel(2), 0.0025 / 16);
  krCollAccuracy inch({measures::krUnitsFactory::Inch, 0.1});
  EXPECT_DOUBLE_EQ(inch.GetLevel(0), 0.0001);
  inch.SetScale(0.5);
  EXPECT_DOUBLE_EQ(inch.GetCurrent(), 0.0001);
  inch.SetScale(4);
  EXPECT_DOUBLE_EQ(inch.GetCurrent(), 0.000025);
}

TEST(CollPrimitiveGeoParams, TakesShortMovesForPositions) {
  krCollPrimitiveGeoParams params(5, {kMetric, 0.01});
  EXPECT_FALSE(params.IsDynamic());
  EXPECT_EQ(params.GetBewegung().TippunktBei(1).ursprung, Point(15, 0, 0));
  params.SetDynamicPos({{1, 0, 0}, {1.0001, 0, 0}, {0, 0, 1}});
  EXPECT_FALSE(params.IsDynamic());
  // A move too short to count stands at its start: (1, 0, 0) plus 5 along the axis.
  EXPECT_EQ(params.GetTippunkt().ursprung, Point(1, 0, 5));
  params.SetDynamicPos({{1, 0, 0}, {1.001, 0, 0}, {0, 0, 1}});
  EXPECT_TRUE(params.IsDynamic());
  EXPECT_EQ(params.GetBewegung().TippunktBei(0).ursprung, Point(1, 0, 5));
}

TEST(CollPrimitiveGeoParams, KnowsWhatLiesBelow) {
  krCollPrimitiveGeoParams params(2, {kMetric, 0.01});
  using Slab = krCollPrimitiveGeoParams::Slab;
  EXPECT_EQ(params.ClassifyVertex({9, 9, 6 + 0.5e-12}, 2), Slab::Within);
  EXPECT_EQ(params.ClassifyVertex({9, 9, 1}, 2), Slab::Below);
  EXPECT_EQ(params.ClassifyVertex({9, 9, 7}, 2), Slab::Above);

  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(-3, 3);
  const auto point = [&] { return Point(number(random), number(random), number(random)); };
  int below = 0;
  for (int i = 0; i < 500; ++i) {
    const krDynamicPos move({point(), point(), {1, 0, 0}}, {point(), point(), {1, 0, 0}});
    params.SetDynamicPos(move);
    const Point vertex = point();
    bool staysBelow = true;
    for (int k = 0; k <= 1000; ++k) {
      const double t = k / 1000.0;
      // Axis and origin are blended linearly, so their product is quadratic in t. A vertex that is
      // below at both ends may still come out above in between, which a look at the ends alone
      // would miss.
      const Point axis = move.GetStart().axis * (1 - t) + move.GetEnd().axis * t;
      const Point origin = move.GetStartAxisPoint(2) * (1 - t) + move.GetEndAxisPoint(2) * t;
      staysBelow = staysBelow && axis.Dot(vertex - origin) < 0;
    }
    EXPECT_EQ(params.VertexStaysBelow(vertex), staysBelow) << i;
    below += staysBelow;
  }
  // If hardly any vertex stayed below, a function that answers false each time would pass
  // unnoticed.
  EXPECT_GT(below, 50);
}

}  // namespace
}  // namespace cc
