// What a tool has passed through, against a look at each of its places.
#include "engine/link/krsweptvolume.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"

namespace {

using Point = krSweptVolume::Point;
using Place = krSweptVolume::Place;

// Cuts side by side on which the tool leans far, as it does to reach under something.
TEST(krSweptVolume, HoldsWhatOneOfItsEarlierPlacesHolds) {
  const krToolOutline tool{C5AxisTool(misc::krAutoPointer<cadcam::krTool>(
      misc::MakeAutoPointer<cadcam::krBullMill>(cadcam::test::MakeDimensions(), 2)))};
  std::vector<Place> places;
  for (size_t cut = 0; cut < 30; ++cut) {
    const double turn = 0.21 * static_cast<double>(cut);
    for (double way = 0; way < 60; way += 0.3) {
      const Point out(std::cos(turn), std::sin(turn), 0);
      places.push_back({out * (20 + way) + Point(0, 0, std::sin(way / 9) * 8),
                        (out * (1 - way / 25) + Point(0.2, 0, 1)).Normalized(), cut});
    }
  }
  std::mt19937 random(3);
  std::uniform_real_distribution<double> share(0, 1);
  for (const double length : {tool.GetFluteLength(), tool.GetLength()}) {
    krSweptVolume volume(tool, length, {places.begin(), places.begin() + 2000});
    for (size_t first = 2000, end = 0; first < places.size(); first = end) {
      end = std::min(places.size(), first + 1 + random() % 700);
      volume.Add({&places[first], end - first});
    }
    int insideCount = 0;
    for (int i = 0; i < 4000; ++i) {
      // A hair inside or outside the tool at one of the places.
      const Place& near = places[random() % places.size()];
      const double height = (1.04 * share(random) - 0.02) * length, angle = 7 * share(random);
      const Point side = cadcam::GetPerpendicular(near.axis);
      const double radius = tool.GetRadius(std::clamp(height, 0.0, length)) * (0.98 + 0.06 * share(random));
      const Point p = near.tip + near.axis * height +
                      (side * std::cos(angle) + near.axis.Cross(side) * std::sin(angle)) * radius;
      const size_t time = near.time + random() % 2;
      const bool isInside = std::ranges::any_of(places, [&](const Place& place) {
        const double along = (p - place.tip).Dot(place.axis);
        return place.time < time && along <= length &&
               Distance(p, place.tip + place.axis * along) <= tool.GetRadius(along);
      });
      krSweptVolume::Taker nearby;
      ASSERT_EQ(volume.Contains(p, time, nearby), isInside) << length << ' ' << i;
      insideCount += isInside;
    }
    EXPECT_GT(insideCount, 1000);
    EXPECT_LT(insideCount, 3500);
  }
  krSweptVolume::Taker nearby;
  EXPECT_FALSE(krSweptVolume(tool, 10, {}).Contains({}, 1, nearby));
}

}  // namespace
