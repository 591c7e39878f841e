/*
 * Compares the nearest-segment search of the calculator with a plain loop over the same random
 * segments, then checks its states and its helpers for several points. Segments go in through
 * AddLine or AddPolyLine, Init closes the filling, and Calculate answers after that. Calls out of
 * this order throw.
 */
#include "cadcam/measure/kr3ddistcalcpolylineopt.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using namespace cadcam;
using Point3d = krTPoint3d<double>;
using PolyLine3d = kr3dPolyLine<double>;
constexpr size_t kNone = kr3dDistCalcPolyLineOpt::kNoSegment;

// Gives an empty string when the call doesn't throw, so a missing assertion fails the comparison
// of texts.
std::string GetMessage(const std::function<void()>& call) {
  try {
    call();
  } catch (const misc::krException& e) {
    return misc::ToNarrowString(e.GetMessage());
  }
  return "";
}

TEST(kr3dDistCalcPolyLineOpt, FindsTheNearestOfTheSegmentsThatCount) {
  std::mt19937 random(3);
  // A coarse grid: many ties, and segments without length.
  std::uniform_int_distribution<int> grid(0, 6), number(0, 299);
  const auto point = [&] { return Point3d(grid(random), grid(random), grid(random)); };
  std::vector<Point3d> points(301);
  for (Point3d& p : points) p = point();
  kr3dDistCalcPolyLineOpt calculator;
  // Numbers in the calculator follow the order of adding, so segment i is the same one in the loop
  // below.
  for (size_t i = 0; i < 300; ++i) calculator.AddLine({points[i], points[i + 1]});
  calculator.Init();

  for (int i = 0; i < 3000; ++i) {
    krSegmentSearch search;
    // A limit of 0 can occur; nothing is then found, not even a segment through the point.
    if (i % 3 == 1) search.maxDistance = grid(random) / 2.0;
    if (i % 5 > 1) search.excluded = {size_t(number(random)), size_t(number(random))};
    for (int k = 0; k < i % 6; ++k) search.excludedRanges.push_back(number(random));
    std::sort(search.excludedRanges.begin(), search.excludedRanges.end());
    const Point3d p = point() * (i % 7) * 0.4;

    kr3dDistCalcPolyLineOpt::Result expected{search.maxDistance, p, 0, kNone};
    // The square of a limit such as 1e308 would overflow, so 1e200 stands for no limit.
    double squared = search.maxDistance < 1e100 ? search.maxDistance * search.maxDistance : 1e200;
    bool isLeftOut = false;
    for (size_t s = 0; s < 300; ++s) {
      // Each entry switches between counting and leaving out: {3, 7} leaves out 3 to 6, {5, 5}
      // nothing, and a single 3 the rest of the line.
      if (std::count(search.excludedRanges.begin(), search.excludedRanges.end(), s) % 2)
        isLeftOut = !isLeftOut;
      if (isLeftOut || search.excluded.contains(s)) continue;
      double t;
      Point3d closest;
      const double d = krMinSquaredDistance::PointToSegment3d(p, points[s], points[s + 1], t, closest);
      // Equal distances keep the lowest number, and a segment exactly at the limit doesn't count.
      if (d >= squared) continue;
      squared = d;
      expected = {std::sqrt(d), closest, t, s};
    }
    const auto found = calculator.Calculate(p, search);
    ASSERT_EQ(found.segment, expected.segment) << i;
    ASSERT_EQ(found.distance, expected.distance) << i;
    ASSERT_EQ(found.closest, expected.closest) << i;
    ASSERT_EQ(found.t, expected.t) << i;
  }
}

TEST(kr3dDistCalcPolyLineOpt, IsFilledBeforeItIsAsked) {
  kr3dDistCalcPolyLineOpt calculator;
  EXPECT_EQ(GetMessage([&] { calculator.Calculate({}); }),
            "libraries/cadcam/src/kr3ddistcalcpolylineopt (193): KR_ASSERT failed (m_initDone)");
  calculator.AddPolyLine(PolyLine3d(std::vector<Point3d>{{1, 1, 1}}));
  EXPECT_EQ(calculator.GetNumberOfSegments(), 0u);
  // The copy is taken before Init, so the original can still be filled below.
  kr3dDistCalcPolyLineOpt empty = calculator;
  empty.Init();
  EXPECT_EQ(empty.Calculate({1, 2, 3}).distance, 1e308);
  EXPECT_EQ(empty.Calculate({1, 2, 3}).closest, Point3d(1, 2, 3));

  calculator.AddLine({{0, 0, 0}, {4, 0, 0}});
  calculator.Init();
  calculator.Init();
  EXPECT_EQ(calculator.Calculate({1, 3, 0}).t, 0.25);
  EXPECT_EQ(GetMessage([&] { calculator.AddPolyLine(PolyLine3d()); }),
            "libraries/cadcam/include/kr3ddistcalcpolylineopt (80): KR_ASSERT failed (!m_initDone)");
  EXPECT_EQ(GetMessage([&] { calculator.AddLine({{0, 0, 0}, {4, 0, 0}}); }),
            "libraries/cadcam/include/kr3ddistcalcpolylineopt (88): KR_ASSERT failed (!m_initDone)");
}

TEST(kr3dDistCalcPolyLineOpt, GivesTheExtremesOfSeveralPoints) {
  const kr3dDistCalcPolyLineOpt calculator(PolyLine3d(std::vector<Point3d>{{0, 0, 0}, {4, 0, 0}}));
  // The distances are 1, 3 and 3, the last one from the end at (4, 0, 0).
  EXPECT_EQ(GetMaxDistanceToPolyLine(calculator,
                                     PolyLine3d(std::vector<Point3d>{{1, 1, 0}, {2, 0, -3}, {7, 0, 0}})),
            3);
  EXPECT_EQ(GetMaxDistanceToPolyLine(calculator, PolyLine3d()), 0);
  double nearest = 2;
  calculator.UpdateMinDistance({0, 5, 0}, nearest);
  EXPECT_EQ(nearest, 2);
  calculator.UpdateMinDistance({0, 1, 0}, nearest);
  EXPECT_EQ(nearest, 1);
}

}  // namespace
