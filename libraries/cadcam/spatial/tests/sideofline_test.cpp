/*
 * Compares GetSideOfLine with an exact integer calculation for 100,000 random points on or beside
 * a line, and makes sure that left, right and exactly on it all occur often.
 */
#include "cadcam/spatial/sideofline.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using cadcam::GetSideOfLine;
using Point2d = cadcam::krTPoint2d<double>;

// Whole numbers, so that 128 bits tell the side exactly: points at most one step away from a long line.
TEST(SideOfLine, IsExact) {
  std::mt19937_64 random(1);
  const auto draw = [&](int64_t limit) {
    return std::uniform_int_distribution<int64_t>(-limit, limit)(random);
  };
  int sides[3] = {};
  for (int i = 0; i < 100'000; ++i) {
    // Starts of at most 2^50 plus offsets of at most 2^40 and a step of 1 stay below 2^53, so the
    // conversion to double loses nothing.
    const int64_t ax = draw(int64_t(1) << 50), ay = draw(int64_t(1) << 50);
    const int64_t dx = draw(1 << 20), dy = draw(1 << 20), toB = draw(1 << 20), toP = draw(1 << 20);
    const int64_t bx = ax + dx * toB, by = ay + dy * toB;
    const int64_t px = ax + dx * toP + draw(1), py = ay + dy * toP + draw(1);
    const __int128 area = __int128(bx - ax) * (py - ay) - __int128(by - ay) * (px - ax);
    const int side = (area > 0) - (area < 0);
    const auto at = [](int64_t x, int64_t y) { return Point2d(double(x), double(y)); };
    ASSERT_EQ(GetSideOfLine(at(ax, ay), at(bx, by), at(px, py)), side) << i;
    ++sides[side + 1];
  }
  for (const int count : sides) EXPECT_GT(count, 5'000);
}

}  // namespace
