#include "toolpathstrategies/multiblade/output/findbarends.h"

#include <gtest/gtest.h>

#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using namespace RotConfSpace;
using test::Wheel;

constexpr double kMillRadius = 3, kEndOfBar = 85;

meshtools::krMeshPointer Turn(const cadcam::kr2dPolyLine<double>& profile) {  // height and radius
  return meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, measures::krUnitsFactory::Metric);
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
  const auto stock = misc::MakeAutoPointer<meshtools::krMeshes>(
      meshtools::krMeshes{Turn({{-2, 0}, {-2, 103}, {kEndOfBar, 103}, {kEndOfBar, 0}})});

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
    const auto ends = FindBarEnds(stock, c.clamps, {{0, 0, 0}, {0, 0, 1}}, geometry, kMillRadius);
    ASSERT_EQ(ends.has_value(), c.mayStand);
    if (!ends) continue;
    const Wheel::PlanePoint edge = Wheel::GetTip(wheel.to);
    EXPECT_FALSE(ends->IsInside(edge));
    for (const double radius : {1.0, edge.x, 102.0})
      EXPECT_TRUE(ends->IsInside(Wheel::PlanePoint(radius, edge.y + 3 * kMillRadius)));
  }
}

}  // namespace
