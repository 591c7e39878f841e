// Revolved tools of every kind with random dimensions.
#pragma once

#include <functional>
#include <random>

#include "cadcam/tools/tests/everytool.h"

namespace cadcam::test {

// The kinds take turns. Dimensions that make no tool are drawn again.
class RandomTools {
 public:
  // Equal seeds repeat the same tools, provided that the calls to Make are the same too.
  explicit RandomTools(int seed) : random_(seed) {}

  // Retries until the constructors accept the dimensions; exceptions other than krException pass
  // through. Rejected attempts use up random numbers as well, so a tool depends on all calls
  // before it and not just on its kind. Kind 31 wraps round to case 2.
  Tool Make(int kind) {
    for (;;) {
      try {
        return TryToMake(kind % kKinds);
      } catch (const misc::krException&) {
      }
    }
  }
  // Must match the switch in TryToMake: cases 0 to 27 and the default for 28. A case added without
  // raising this is never reached.
  static constexpr int kKinds = 29;

 private:
  // The standard leaves the algorithm of the distribution open, so another standard library may
  // draw other tools from the same seed.
  double Draw(double from, double to) { return std::uniform_real_distribution(from, to)(random_); }
  // Some values are 0, or as large as they can be.
  double DrawCorner(double largest) {
    // The range overshoots by 0.2 on both sides, so after clamping one draw in seven is exactly 0
    // and one in seven exactly the largest value. A share of 1.1 with a largest value of 5 gives
    // 5.
    const double share = Draw(-0.2, 1.2);
    return std::clamp(share, 0.0, 1.0) * largest;
  }

  krTypedRevolvedTool::Dimensions MakeDimensions() {
    // Flutes scale with the diameter, from 2 to 30 for a diameter of 10. The shoulder adds at
    // least 0 to them and so never ends below the flutes.
    const double diameter = Draw(1, 30), flutes = Draw(0.2, 3) * diameter, shoulder = flutes + Draw(0, 40);
    krTypedRevolvedTool::Dimensions result{kMetric,
                                           diameter,
                                           flutes,
                                           shoulder,
                                           CreateCylindricalHolder(Draw(20, 50), Draw(10, 50), kMetric),
                                           CreateCylindricalArbor(Draw(3, 30), Draw(0, 20), kMetric)};
    if (Draw(0, 1) < 0.5) return result;
    // The other half get a shank thinner or thicker than the flutes, 3 to 15 for a diameter of 10.
    // In three of ten cases it reaches its full width right at the end of the flutes, which makes
    // a flat step instead of a cone.
    return result.WithShoulder(Draw(0.3, 1.5) * diameter, Draw(0, 1) < 0.3 ? flutes : Draw(flutes, shoulder));
  }

  Tool TryToMake(int kind) {
    const auto dimensions = MakeDimensions();
    const double d = dimensions.diameter, r = d / 2, f = dimensions.fluteLength;
    // Drawn for every kind, even those that don't use it. Changing this shifts the random numbers
    // of all tools that follow.
    const krTaperedTool::Taper taper{.angle = Draw(0.1, 60), .cornerRadius = DrawCorner(r)};
    // The mills below are temporaries of different types; cloning gives the switch one return type
    // and a tool that outlives them.
    const auto make = []<class Made>(const Made& tool) { return Tool(tool.Clone()); };
    switch (kind) {
      case 0:
        return make(krEndMill(dimensions));
      case 1:
        return make(krBullMill(dimensions, DrawCorner(r)));
      case 2:
        return make(krSpherMill(dimensions));
      case 3:
        return make(krRadMill(dimensions, Draw(0, r)));
      case 4:
        return make(krTaperMill(dimensions, taper));
      case 5:
        // The last argument is the full width above the chamfer. Adding to d keeps it from being
        // narrower than the tip.
        return make(krChamferMill(dimensions, taper, d + Draw(0, 20)));
      case 6:
        return make(krDoveMill(dimensions, taper));
      case 7:
        // Each corner takes at most half the flute length, so both fit above each other: 2.5 and
        // 2.5 for flutes of 5.
        return make(krSlotMill(dimensions, {DrawCorner(f / 2), DrawCorner(f / 2)}));
      case 8:
        return make(krLolMill(dimensions, Draw(0.2, 1) * d));
      case 9:
        return make(krFaceMill(dimensions, taper, d + Draw(0, 20)));
      case 10:
        return make(krDrill(dimensions, Draw(60, 180)));
      case 11:
        return make(krSpotDrill(dimensions, Draw(60, 180)));
      case 12:
        return make(krCtrDrill(dimensions, {Draw(60, 180), Draw(60, 180), Draw(0.1, 1) * d, Draw(0, 1) * f}));
      case 13:
        return make(krCSink(dimensions, {.tipAngle = Draw(60, 170), .cornerRadius = DrawCorner(r / 2)}));
      case 14:
        return make(krCSink(dimensions, {.tipAngle = Draw(60, 170), .bottomDiameter = Draw(0, r)}));
      case 15:
        return make(krCntrBore(dimensions));
      case 16:
        return make(krTapRH(dimensions, {.tipAngle = Draw(60, 170), .cornerRadius = DrawCorner(r / 2)}));
      case 17:
        return make(krThreadTapTool(dimensions, Draw(0.1, 3)));
      case 18:
        return make(krReamer(dimensions, Draw(0, 1)));
      case 19:
        return make(krBoreBar(dimensions, taper));
      case 20:
        return make(krBarrelTangentMill(dimensions, {Draw(1, 20) * d, Draw(0.1, 1) * r}));
      case 21:
        return make(krBarrelTangentMillConicalShaft(
            dimensions, {Draw(1, 30), Draw(1, 20) * d, Draw(0.1, 1) * r, Draw(0, 1) * f}));
      case 22:
        return make(krBarrelAdvancedMill(
            dimensions,
            {.profileRadius = Draw(1, 10) * d,
             .cornerRadius = DrawCorner(r),
             .fluteHeight = {krBarrelAdvancedMill::FluteHeightDefinition::FluteLength, f, kMetric},
             .axialPosition = {krBarrelAdvancedMill::AxialPositionDefinition::AxialDistance, Draw(0, f),
                               kMetric},
             .radialPosition = {krBarrelAdvancedMill::RadialPositionDefinition::MaximumDiameter, d,
                                kMetric}}));
      case 23:
        return make(krBarrelMill(dimensions, {Draw(0.5, 1) * d, DrawCorner(r), Draw(0.5, 10) * d}));
      case 24:
        return make(krBarrelTaperMill(dimensions, {Draw(1, 45), Draw(0.05, 0.5) * r, Draw(2, 50) * d,
                                                   Draw(0.05, 1) * r, Draw(0, 0.5) * d}));
      case 25:
        return make(krBarrelBarrSecMill(dimensions, {Draw(0.5, 1) * d, Draw(0.05, 0.5) * r, Draw(1, 10) * d,
                                                     Draw(0.05, 0.5) * r, Draw(0.2, 0.8) * f}));
      case 26:
        // Negative draws become 0, so about half of these tools get exactly d here.
        return make(krBarrelDProfMill(dimensions,
                                      {Draw(1, 20) * d, Draw(0.05, 1) * r, Draw(1, 20) * d, Draw(0, 0.5) * d,
                                       d + std::max(0.0, Draw(-5, 5)), Draw(0, 1) < 0.5}));
      case 27:
        return make(krConvexTipMill(dimensions, {DrawCorner(r), Draw(1, 5) * r, Draw(0, 0.5) * r}));
      default:
        return make(krBarrelLensMill(dimensions, DrawCorner(r), Draw(1, 5) * r));
    }
  }

  std::mt19937 random_;
};

}  // namespace cadcam::test
