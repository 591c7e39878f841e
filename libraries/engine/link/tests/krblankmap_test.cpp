// Distances to what is left of a blank, against a look at many points round each place.
#include "engine/link/krblankmap.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"

namespace {

using RotConfSpace::krContour;
using ProfilePoint = krContour::Point;  // radius and height
using Profile = std::vector<ProfilePoint>;

// From the foot of a wheel outwards to its top.
Profile MakeLayer() {
  Profile layer;
  for (int degrees = 0; degrees <= 90; ++degrees) {
    const double angle = degrees * mathdef::kDegToRad;
    layer.emplace_back(100 - 45 * std::sin(angle), 60 - 52 * std::cos(angle));
  }
  return layer;
}

// As round the edge of a blade: from there it goes on straight through what was cut before.
Profile MakeHookedLayer() {
  Profile layer = MakeLayer();
  for (int degrees = 10; degrees <= 200; degrees += 10) {
    const double angle = degrees * mathdef::kDegToRad;
    layer.emplace_back(60 - 5 * std::cos(angle), 60 + 5 * std::sin(angle));
  }
  return layer;
}

TEST(krBlankMap, NothingIsNearerThanItsDistance) {
  constexpr double kLayer = 3;
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const krTurnedBlank bar{space,
                          cadcam::kr2dPolyLine<double>({{0, 0}, {110, 0}, {110, 90}, {0, 90}, {0, 0}})};
  for (const Profile& profile : {MakeLayer(), MakeHookedLayer()}) {
    const auto layer = krContour::FromPoints(profile);
    const auto getHeight = [&](const ProfilePoint& place) {
      return layer->GetSignedDistance(space, {place.x, 0, place.y}) - kLayer;
    };
    const krBlankMap map(bar, [&](const auto& p) { return getHeight(space.ToProfile(p)) > 0; }, getHeight);
    std::mt19937 random(1);
    const auto choose = [&](double from, double to) {
      return std::uniform_real_distribution<double>(from, to)(random);
    };
    for (int i = 0; i < 3000; ++i) {
      const ProfilePoint place(choose(0, 130), choose(-20, 110));
      const double distance = map.GetDistance({place.x, 0, place.y});
      for (int k = 0; k < 100 && distance > 0; ++k) {
        const double angle = choose(0, 2 * mathdef::kPi), way = distance * std::sqrt(choose(0, 1));
        const cadcam::krTPoint3d<double> near(place.x + way * std::cos(angle), 0,
                                              place.y + way * std::sin(angle));
        ASSERT_FALSE(near.x >= 0 && map.IsInside(near)) << place.x << ' ' << place.y << ' ' << distance;
      }
    }
    // A tool sees soon that it is far from all that stands.
    const ProfilePoint above(100, 70);
    EXPECT_GT(map.GetDistance({above.x, 0, above.y}), getHeight(above) - 4);
  }
}

}  // namespace
