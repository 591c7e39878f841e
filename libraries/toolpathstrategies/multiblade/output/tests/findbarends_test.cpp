#include "toolpathstrategies/multiblade/output/findbarends.h"

#include <gtest/gtest.h>

#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using namespace RotConfSpace;
using test::Wheel;

constexpr double kMillRadius = 3, kEndOfBar = 85;
const cadcam::krTCylCoordSpace<double> kAxis({0, 0, 0}, {0, 0, 1});

meshtools::krMeshPointer Turn(const cadcam::kr2dPolyLine<double>& profile) {  // height and radius
  return meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, measures::krUnitsFactory::Metric);
}

kr5axMeshes MakeBar(double radius) {
  return misc::MakeAutoPointer<meshtools::krMeshes>(
      meshtools::krMeshes{Turn({{-2, 0}, {-2, radius}, {kEndOfBar, radius}, {kEndOfBar, 0}})});
}

// A strap across the end of the bar, whose corners are far from the axis.
meshtools::krMeshPointer MakeStrap() {
  return meshtools::test::MakeGrid(2, 2, false, [](uint32_t i, uint32_t j) {
    return Wheel::Point(i ? 80 : -80, j ? 10 : -10, kEndOfBar + 1);
  });
}

// Rounds clear the whole bar in front of a compressor, but not below what holds it there.
TEST(FindBarEnds, BarsStandInFrontOfCompressorsWhereAClampHoldsThem) {
  const Wheel wheel;
  krRotaryConfigurationSpaceGeo geometry;
  const auto tips = wheel.MakeProfile(Wheel::GetTip, wheel.from, wheel.to);
  geometry.topContour = krContour::FromPoints(tips);
  auto blade = wheel.MakeProfile(Wheel::GetHub, wheel.to, wheel.from);
  blade.insert(blade.begin(), tips.begin(), tips.end());
  geometry.bladeSilhouette = cadcam::kr2dPolyLine<double>(blade);
  const kr5axMeshes stock = MakeBar(Wheel::GetHub(0).x);

  const struct {
    const char* name;
    meshtools::krMeshes clamps;
    bool mayStand;
  } cases[] = {
      {"nothing", {}, false},
      {"tailstock", {Turn({{kEndOfBar, 0}, {kEndOfBar, 2}, {kEndOfBar + 20, 15}, {200, 15}})}, true},
      {"strap", {MakeStrap()}, true},
      {"chuck behind the wheel", {Turn({{-2, 0}, {-2, 60}, {-40, 60}, {-40, 0}})}, false},
      {"shroud with its inlet",
       {Wheel::MakeRevolved(Wheel::GetTip), Turn({{60, 55}, {75, 55}, {75, 58}, {60, 58}, {60, 55}})},
       false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto ends = FindBarEnds(stock, c.clamps, kAxis, geometry, kMillRadius);
    ASSERT_EQ(ends.has_value(), c.mayStand);
    if (!ends) continue;
    const Wheel::PlanePoint edge = Wheel::GetTip(wheel.to);
    EXPECT_FALSE(ends->IsInside(edge));
    for (const double radius : {1.0, edge.x, 99.0})
      EXPECT_TRUE(ends->IsInside(Wheel::PlanePoint(radius, edge.y + 3 * kMillRadius)));
  }
}

// Rounds go on along the tips to the bar's outside, and leave what stands lower beside the blades. Where the
// tips fall away they end with these, and more stays.
TEST(FindBarEnds, BarsStandOnFlangesThatAreWiderThanTheBlades) {
  using Places = std::vector<Wheel::PlanePoint>;
  const struct {
    const char* name;
    Places tips, standing, cleared;
  } cases[] = {
      {"flat", {{90, 10}, {60, 20}, {50, 45}}, {{95, 5}, {100, 4}}, {{92, 9}, {100, 10}, {50, 80}}},
      {"steep", {{88, 25}, {75, 42}, {55, 52}}, {{90, 13}, {100, 29}}, {{89, 25}, {100, 34}, {50, 80}}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    krRotaryConfigurationSpaceGeo geometry;
    geometry.topContour = krContour::FromPoints(c.tips);
    geometry.bladeSilhouette = cadcam::kr2dPolyLine<double>(c.tips);
    const auto ends = FindBarEnds(MakeBar(101), {}, kAxis, geometry, kMillRadius);
    ASSERT_TRUE(ends);
    for (const auto& place : c.standing) EXPECT_TRUE(ends->IsInside(place)) << place.x << ' ' << place.y;
    for (const auto& place : c.cleared) EXPECT_FALSE(ends->IsInside(place)) << place.x << ' ' << place.y;
  }
}

}  // namespace
