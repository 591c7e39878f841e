/*
 * Scales, measures and copies a wire whose box is centred on the z axis and starts or ends at z =
 * 0 unless the wire is infinite.
 */
#include "cadcam/toolparts/krwiresoliddefinition.h"

#include <limits>

namespace cadcam {

void krWireSolidDefinition::Scale(Units, const double& factor) {
  diameter_ *= factor;
  length_ *= factor;
}

krSolidDefinition::Box krWireSolidDefinition::GetBoundingBox() const {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  const double radius = std::abs(diameter_) / 2;
  // A negative length runs downwards: -20 gives z from -20 to 0.
  const double low = isInfinite_ ? -kInfinity : std::min(0.0, length_);
  const double high = isInfinite_ ? kInfinity : std::max(0.0, length_);
  return {{-radius, -radius, low}, {radius, radius, high}};
}

misc::krAutoPointer<krSolidDefinition> krWireSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krWireSolidDefinition>(*this);
}

}  // namespace cadcam
