/*
 * Cuts the foot off blades, lets CreateBladeExtension continue them down to the hub or into it,
 * and compares the result with the same blade made in full. Distances are measured both ways: from
 * the extension to the whole blade, so that nothing strays, and from the whole blade to the
 * extension, so that nothing is left open. The start points of its side edges and its lowest point
 * are checked, too.
 */
#include "toolpathstrategies/multiblade/wheel/createbladeextension.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using RotConfSpace::test::Wheel;
using Point = Wheel::Point;

// From one height to the tip. Points are as far apart on the way up as along the blade.
meshtools::krMeshPointer MakeBlade(const Wheel& wheel, double from, double scale) {
  // Row 0 lies at the given height and row 20 at the tip. From 0.15, row 10 is at 0.575.
  return meshtools::test::MakeGrid(21, Wheel::kPlaces, true, [&](uint32_t i, uint32_t j) {
    return wheel.GetPlace(0, static_cast<int>(j), from + (1 - from) * i / 20) * scale;
  });
}

TEST(CreateBladeExtension, ContinuesTheSurfaceRoundTheWholeBlade) {
  // The blade begins here, so the strip from the hub up to this height is what the extension has
  // to fill.
  constexpr double kFoot = 0.15;
  const struct {
    const char* name;
    Wheel wheel;
    double scale, tolerance;
  } cases[] = {
      {"upright", {.twist = 0}, 1, 0.02},
      {"twisted", {.twist = 1}, 1, 0.2},
      {"twisted the other way, thin", {.thickness = 1, .twist = -1}, 1, 0.2},
      {"thick", {.thickness = 6, .twist = 0.5}, 1, 0.1},
      {"leaning, in inch", {.lean = 0.05}, 1 / 25.4, 0.2},
  };
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  for (const auto& [name, wheel, scale, tolerance] : cases) {
    const auto makeContour = [&](auto* profile) {
      auto points = wheel.MakeProfile(profile, 0, 90);
      for (auto& point : points) point *= scale;
      return RotConfSpace::krContour::FromPoints(points);
    };
    const auto hub = makeContour(Wheel::GetHub), top = makeContour(Wheel::GetTip);
    // The whole blade reaches far below the hub, so that an extension into the hub still has
    // something to be compared with near the floor.
    const auto blade = MakeBlade(wheel, kFoot, scale), whole = MakeBlade(wheel, -0.5, scale);
    const distTool::krDistToolMeshPoint toWhole({{0, whole.Get()}});
    for (const bool endsOnHub : {false, true}) {
      SCOPED_TRACE(std::string(name) + (endsOnHub ? ", to the hub" : ", into the hub"));
      const auto extension =
          RotConfSpace::CreateBladeExtension({blade}, space, *hub, *top, {0.1 * scale, 1 * scale}, endsOnHub);
      const distTool::krDistToolMeshPoint toExtension({{0, extension.mesh.Get()}});
      double aside = 0, lowest = 1e9, gap = 0;
      for (const Point& point : std::as_const(*extension.mesh).GetPoints()) {
        // Dividing by the scale lets the same tolerances serve for the case in inch.
        const double height = hub->GetSignedDistance(space, point) / scale;
        lowest = std::min(lowest, height);
        // Points deeper in the hub may stray from the blade; the small margin keeps those that end
        // on the hub in the comparison in spite of rounding.
        if (height > -0.01) aside = std::max(aside, toWhole.GetDistance(point) / scale);
      }
      for (int place = 0; place < Wheel::kPlaces; ++place) {
        // A third of the way up the missing strip. Places that are below the hub's profile there
        // are passed over, as an extension that ends on the hub doesn't reach them.
        const Point point = wheel.GetPlace(0, place, 0.05) * scale;
        if (hub->GetSignedDistance(space, point) > 0)
          gap = std::max(gap, toExtension.GetDistance(point) / scale);
      }
      EXPECT_LT(aside, tolerance);
      EXPECT_LT(gap, tolerance);
      ASSERT_EQ(extension.sideEdges.size(), 2);
      // Middles of the two round ends, in the order of places round the blade: one side, the
      // leading end, the other side, the trailing end.
      const int trailing = Wheel::kPlaces - Wheel::kRound / 2, leading = Wheel::kAlong + Wheel::kRound / 2;
      const auto getGap = [&](int edge, int place) {
        return Distance(extension.sideEdges[edge].GetStartPoint(), wheel.GetPlace(0, place, kFoot) * scale);
      };
      EXPECT_LT(getGap(0, trailing), wheel.thickness / 2 * scale);
      EXPECT_LT(getGap(1, leading), wheel.thickness / 2 * scale);
      // On the hub, the lowest point has to be at height 0 but for rounding. Otherwise some point
      // must be more than 1 below it.
      if (endsOnHub) {
        EXPECT_NEAR(lowest, 0, 1e-6);
      } else {
        EXPECT_LT(lowest, -1);
      }
    }
  }
}

}  // namespace
