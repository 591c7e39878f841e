// The radii at which a part is cut, from the outside in.
#pragma once

#include "toolpathstrategies/rotary/flatlands.h"

namespace kr::Rotary {

struct ConeNormalDistance {
  enum : int32_t { kLevel, kBetweenLevels };  // as the depth step wants them, and what else is cut
  int32_t kind;
  double distance;
  friend bool operator==(const ConeNormalDistance&, const ConeNormalDistance&) = default;
};

}  // namespace kr::Rotary

namespace rotary {

// Up to here the tool can't work around the axis itself: no layer lies there, unless it is a cone.
inline double GetAxisRadius(const krRotaryConfig& config) {
  return 0.1 * config.toolRadius;
}

// The levels first, then the additional layers.
std::vector<kr::Rotary::ConeNormalDistance> CalculateRadialLayers(const krRotaryConfig& config,
                                                                  const FlatLands& lands);

struct RadialLevels {
  std::vector<double> levels;
  std::vector<double> extraLevels;  // the lands for which there was no room
};
// Levels at most a step and the tolerance apart, so that lands are among them where no step becomes shorter
// than the factor allows. An end radius below the start radius raises.
RadialLevels CalculateRadialLevels(const Bands& lands, double startRadius, double endRadius, double step,
                                   double factor, double cutTolerance);

}  // namespace rotary
