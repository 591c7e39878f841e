/*
 * Tests sets of numbers kept as a flat list of interval ends, low and high in turn. Random unions,
 * intersections and differences are compared with a simple model of 20 cells; fixed examples then
 * show the effect of the tolerance and the solutions of linear and quadratic inequalities.
 */
#include "cadcam/intersect/krparameterintervals.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>

namespace cadcam::krContourArcFitterInternal {
namespace {

using Set = std::vector<double>;

constexpr double kEnd = kIntervalLimit;

bool Contains(const Set& set, double value) {
  for (size_t i = 0; i < set.size(); i += 2) {
    if (set[i] <= value && value <= set[i + 1]) return true;
  }
  return false;
}

// Ends lie on whole numbers, so the halves between them show the whole set.
TEST(ParameterIntervals, BehaveLikeSetsOfPoints) {
  std::mt19937 random(5);
  const auto makeSet = [&](Set& set, std::vector<bool>& cells) {
    for (int i = static_cast<int>(random() % 6); i > 0; --i) {
      const size_t low = random() % 20, high = random() % 20;
      AddInterval(set, static_cast<double>(low), static_cast<double>(high));
      // Does nothing if high is not above low, so AddInterval has to ignore empty and reversed
      // intervals as well.
      for (size_t cell = low; cell < high; ++cell) cells[cell] = true;
    }
  };
  for (int round = 0; round < 2000; ++round) {
    Set a, b;
    std::vector<bool> cellsOfA(20), cellsOfB(20);
    makeSet(a, cellsOfA);
    makeSet(b, cellsOfB);
    Set both = a;
    IntersectIntervals(both, b);
    Set rest = a;
    for (size_t i = 0; i < b.size(); i += 2) SubtractInterval(rest, b[i], b[i + 1]);
    for (size_t cell = 0; cell < 20; ++cell) {
      const double middle = static_cast<double>(cell) + 0.5;
      ASSERT_EQ(Contains(a, middle), cellsOfA[cell]);
      ASSERT_EQ(Contains(both, middle), cellsOfA[cell] && cellsOfB[cell]);
      ASSERT_EQ(Contains(rest, middle), cellsOfA[cell] && !cellsOfB[cell]);
    }
    // Ascending, disjoint and without empty intervals.
    for (const Set& set : {a, both, rest}) {
      // With less_equal, equal neighbours count as unsorted. Intervals that touch must therefore
      // be merged: 1 to 2 and 2 to 3 become 1 to 3.
      ASSERT_TRUE(std::is_sorted(set.begin(), set.end(), std::less_equal<>()));
    }
  }
}

TEST(ParameterIntervals, RespectTheTolerance) {
  Set set{0, 1, 4, 5};
  AddInterval(set, 1.1, 3.9, 0.05);
  EXPECT_EQ(set, Set({0, 1, 1.1, 3.9, 4, 5}));
  // The gap from 1 to 1.05 is within 0.06 and gets closed, and so everything joins; before, a gap
  // of 0.1 was wider than 0.05 and stayed.
  AddInterval(set, 1.05, 4, 0.06);
  EXPECT_EQ(set, Set({0, 5}));
  // The pieces 0.5 to 0.55 and 4.95 to 5 are shorter than 0.1 and are dropped.
  IntersectIntervals(set, {0.5, 0.55, 1, 2, 4.95, 9}, 0.1);
  EXPECT_EQ(set, Set({1, 2}));
  SubtractInterval(set, 1.05, 1.5, 0.1);
  EXPECT_EQ(set, Set({1.5, 2}));
}

TEST(ParameterIntervals, SolveInequalities) {
  // Solves a * x + b >= 0, here 2x - 4 >= 0, hence x >= 2. A slope of 1e-13 counts as zero, which
  // leaves the sign of b to decide.
  EXPECT_EQ(SolveLinearInequality(2, -4), Set({2, kEnd}));
  EXPECT_EQ(SolveLinearInequality(-2, -4), Set({-kEnd, -2}));
  EXPECT_EQ(SolveLinearInequality(1e-13, 0), Set({-kEnd, kEnd}));
  EXPECT_EQ(SolveLinearInequality(0, -1), Set());
  const struct {
    double a, b, c;
    Set expected;
  } cases[] = {
      {1, 0, -1, {-kEnd, -1, 1, kEnd}},
      {-1, 0, 1, {-1, 1}},
      {1, 0, 1, {-kEnd, kEnd}},
      {-1, 0, -1, {}},
      {1, -2, 1, {-kEnd, kEnd}},
      {-1, 2, -1, {}},
      {0, 2, -4, {2, kEnd}},
      {0, -2, 4, {-kEnd, 2}},
      {0, 0, -1, {}},
      {0, 0, 2, {-kEnd, kEnd}},
      {0, 0, 0, {-kEnd, kEnd}},
  };
  // The form is a * x * x + b * x + c >= 0. For -1, 2, -1 it holds at x = 1 alone, and a single
  // point is not kept as an interval.
  for (const auto& c : cases)
    EXPECT_EQ(SolveSquareInequality(c.a, c.b, c.c), c.expected) << c.a << ' ' << c.b;
}

}  // namespace
}  // namespace cadcam::krContourArcFitterInternal
