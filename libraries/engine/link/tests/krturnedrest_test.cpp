// What rounds have surely taken of a bar, against a look at each place of the tool.
#include "engine/link/krturnedrest.h"

#include <gtest/gtest.h>

#include <random>

#include "engine/link/krshrinkingstock.h"
#include "engine/link/tests/barjob.h"

namespace {

using namespace barjob;

TEST(krTurnedRest, NothingStandsWithinItsDistance) {
  constexpr double kDepth = 9, kStepover = 7;
  const BarJob job({}, 14);
  const krToolOutline tool{C5AxisTool(job.tool)};
  const krBlankMap blank(BarJob::GetBar());
  // Down from the top on two layers, on which the tool leans outwards; then a cut that isn't round.
  CContour rounds;
  for (const double depth : {kDepth, 2 * kDepth}) {
    for (double radius = kRadius + 1; radius < kBarRadius; radius += kStepover) {
      for (int degrees = 0; degrees <= 360; degrees += 5) {
        const double angle = degrees * mathdef::kDegToRad;
        const Point out(std::cos(angle), std::sin(angle), 0);
        rounds.AddTail({out * radius + Point(0, 0, kTop - depth),
                        CIntersectionPoint::Vector((out * 0.2 + Point(0, 0, 1)).Normalized())});
      }
    }
  }
  rounds.AddTail({{0, 0, kTop - 3 * kDepth}, {0, 0, 1}});
  std::vector<krSweptVolume::Place> places =
      krSweptVolume::FindPlaces(rounds.points, tool.GetToolRadius(), tool.GetFluteLength());
  for (size_t i = 0; i < places.size(); ++i) places[i].time = i;
  const krSweptVolume taken(tool, tool.GetFluteLength(), places);
  krTurnedRest rest(blank, tool, places);

  std::mt19937 random(1);
  const auto choose = [&](double from, double to) {
    return std::uniform_real_distribution<double>(from, to)(random);
  };
  const auto chooseInBar = [&] {
    const double radius = kBarRadius * std::sqrt(choose(0, 1)), angle = choose(0, 2 * mathdef::kPi);
    return Point(radius * std::cos(angle), radius * std::sin(angle), choose(0, kTop));
  };
  int known = 0;
  for (int i = 0; i < 20000; ++i) {
    const Point p = chooseInBar();
    const auto time = static_cast<size_t>(choose(0, static_cast<double>(places.size() + 1)));
    const double distance = rest.GetDistance(p, time);
    if (distance <= 0) continue;
    ++known;
    const Point way = (chooseInBar() - p).Normalized() * (distance * choose(0, 1)), near = p + way;
    krSweptVolume::Taker nearby;
    ASSERT_TRUE(!BarJob::GetBar().IsInside(near) || taken.Contains(near, time, nearby))
        << near.x << ' ' << near.y << ' ' << near.z << ' ' << time << " of " << places.size();
  }
  EXPECT_GT(known, 1000);
  const Point above(20, 0, kTop - 4);
  EXPECT_GT(rest.GetDistance(above, places.size()), 2);
  EXPECT_LE(rest.GetDistance(above, 10), 0);
  rest.LeaveOut(10);
  EXPECT_LE(rest.GetDistance(above, places.size()), 0);
}

// Such as cuts that end beside a clamp: what they leave between them may be in a shank's way.
TEST(krTurnedRest, ARoundWithAGapIsNone) {
  const BarJob job({}, 14);
  const krToolOutline tool{C5AxisTool(job.tool)};
  const krBlankMap blank(BarJob::GetBar());
  for (const int gap : {0, 30}) {
    CContour round;
    for (int degrees = 0; degrees <= 360 - gap; degrees += 5) {
      const double angle = degrees * mathdef::kDegToRad;
      round.AddTail({{30 * std::cos(angle), 30 * std::sin(angle), kTop - 9}, {0, 0, 1}});
    }
    const auto once = krSweptVolume::FindPlaces(round.points, tool.GetToolRadius(), tool.GetFluteLength());
    std::vector<krSweptVolume::Place> places = once;
    places.insert(places.end(), once.begin(), once.end());
    const krTurnedRest rest(blank, tool, places);
    EXPECT_EQ(rest.GetDistance({30, 0, kTop - 4}, places.size()) > 0, gap == 0);
  }
}

}  // namespace
