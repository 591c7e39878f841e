/*
 * Checks the region that FindBarEnds returns for the end of a bar in front of a wheel: a place
 * inside it belongs to material that stays, a place outside to material that the rounds clear. The
 * bar and, but for a strap, the clamps are surfaces of revolution about the z axis, and the answer
 * is asked at plane points of radius and height. The first test keeps the wheel and changes the
 * clamps, the second has no clamps and changes the tips of the blades.
 */
#include "toolpathstrategies/multiblade/output/findbarends.h"

#include <gtest/gtest.h>

#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using namespace RotConfSpace;
using test::Wheel;

constexpr double kMillRadius = 3, kEndOfBar = 85;
const cadcam::krTCylCoordSpace<double> kAxis({0, 0, 0}, {0, 0, 1});

// Wheel::PlanePoint has these two the other way round, so a place from one can't be used in the
// other as it stands.
meshtools::krMeshPointer Turn(const cadcam::kr2dPolyLine<double>& profile) {  // height and radius
  return meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, measures::krUnitsFactory::Metric);
}

kr5axMeshes MakeBar(double radius) {
  return misc::MakeAutoPointer<meshtools::krMeshes>(
      meshtools::krMeshes{Turn({{-2, 0}, {-2, radius}, {kEndOfBar, radius}, {kEndOfBar, 0}})});
}

// A strap across the end of the bar, whose corners are far from the axis.
meshtools::krMeshPointer MakeStrap() {
  // The corners are hypot(80, 10) = 80.6 away from the axis while the strap itself crosses it, so
  // its corners alone don't tell how near it comes.
  return meshtools::test::MakeGrid(2, 2, false, [](uint32_t i, uint32_t j) {
    return Wheel::Point(i ? 80 : -80, j ? 10 : -10, kEndOfBar + 1);
  });
}

// Rounds clear the whole bar in front of a compressor, but not below what holds it there. Beside what is
// high, holders may have had no room.
TEST(FindBarEnds, BarsStandInFrontOfCompressorsWhereAClampHoldsThem) {
  const Wheel wheel;
  krWheel geometry;
  geometry.space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(kAxis);
  const auto tips = wheel.MakeProfile(Wheel::GetTip, wheel.from, wheel.to);
  geometry.topContour = krContour::FromPoints(tips);
  auto blade = wheel.MakeProfile(Wheel::GetHub, wheel.to, wheel.from);
  // The tips go from wheel.from to wheel.to and the hub comes back, so that the outline runs round
  // the blade without crossing itself.
  blade.insert(blade.begin(), tips.begin(), tips.end());
  geometry.bladeSilhouette = cadcam::kr2dPolyLine<double>(blade);
  geometry.hubContour = krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90));
  const kr5axMeshes stock = MakeBar(Wheel::GetHub(0).x);
  const double edge = Wheel::GetTip(wheel.to).x;
  const auto makeNut = [](double radius, double height) {
    return Turn({{kEndOfBar, 0}, {kEndOfBar, radius}, {kEndOfBar + height, radius}, {kEndOfBar + height, 0}});
  };

  using Radii = std::vector<double>;
  const Radii all{1, edge, 99};
  // With a mill radius of 3, a nut of radius 10 keeps the bar up to 13 and a washer of 30 up to
  // 33. The nut that is 50 high keeps all radii, though it is no wider than the short one.
  const struct {
    const char* name;
    meshtools::krMeshes clamps;
    Radii standing, cleared;
  } cases[] = {
      {"nothing", {}, {}, all},
      {"nut", {makeNut(10, 10)}, {1, 10 + kMillRadius}, {edge, 99}},
      {"nut on a washer", {makeNut(10, 8), makeNut(30, 3)}, {1, 30 + kMillRadius}, {edge, 99}},
      {"washer as wide as the inlet", {makeNut(edge, 3)}, all, {}},
      {"long nut", {makeNut(10, 50)}, all, {}},
      {"tailstock", {Turn({{kEndOfBar, 0}, {kEndOfBar, 2}, {kEndOfBar + 20, 15}, {200, 15}})}, all, {}},
      {"strap", {MakeStrap()}, all, {}},
      {"chuck behind the wheel", {Turn({{-2, 0}, {-2, 60}, {-40, 60}, {-40, 0}})}, {}, all},
      {"shroud with its inlet",
       {Wheel::MakeRevolved(Wheel::GetTip), Turn({{60, 55}, {75, 55}, {75, 58}, {60, 58}, {60, 55}})},
       {},
       all}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto ends = FindBarEnds(stock, c.clamps, geometry, kMillRadius);
    // Where nothing is to stand there is no region at all, rather than an empty one.
    ASSERT_EQ(ends.has_value(), !c.standing.empty());
    if (!ends) continue;
    EXPECT_FALSE(ends->IsInside(Wheel::GetTip(wheel.to)));
    const double height = Wheel::GetTip(wheel.to).y + 3 * kMillRadius;
    for (const double radius : c.standing)
      EXPECT_TRUE(ends->IsInside(Wheel::PlanePoint(radius, height))) << radius;
    for (const double radius : c.cleared)
      EXPECT_FALSE(ends->IsInside(Wheel::PlanePoint(radius, height))) << radius;
  }
}

// Rounds go on along the tips to the bar's outside, and leave what stands lower beside the blades. Where the
// tips fall away they end with these, and more stays.
TEST(FindBarEnds, BarsStandOnFlangesThatAreWiderThanTheBlades) {
  using Places = std::vector<Wheel::PlanePoint>;
  // Flat tips fall by 10 over the last 30 of radius, and at radius 100 the bar is cleared at
  // height 10. Steep ones fall by 17 over 13, and there a height of 29 still stands, above the
  // last tip's 25.
  const struct {
    const char* name;
    Places tips, standing, cleared;
  } cases[] = {
      {"flat", {{90, 10}, {60, 20}, {50, 45}}, {{95, 5}, {100, 4}}, {{92, 9}, {100, 10}, {50, 80}}},
      {"steep", {{88, 25}, {75, 42}, {55, 52}}, {{90, 13}, {100, 29}}, {{89, 25}, {100, 34}, {50, 80}}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    krWheel geometry;
    geometry.space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(kAxis);
    geometry.topContour = krContour::FromPoints(c.tips);
    geometry.bladeSilhouette = cadcam::kr2dPolyLine<double>(c.tips);
    // The bar is 11 or 13 wider than the outermost tip, and without clamps what stands can come
    // from this flange alone.
    const auto ends = FindBarEnds(MakeBar(101), {}, geometry, kMillRadius);
    ASSERT_TRUE(ends);
    for (const auto& place : c.standing) EXPECT_TRUE(ends->IsInside(place)) << place.x << ' ' << place.y;
    for (const auto& place : c.cleared) EXPECT_FALSE(ends->IsInside(place)) << place.x << ' ' << place.y;
  }
}

}  // namespace
