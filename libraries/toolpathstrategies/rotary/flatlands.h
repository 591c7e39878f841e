// Faces at one radius about the axis, on which layers should lie: else a thin skin stays on them.
#pragma once

#include "toolpathstrategies/rotary/rotaryconfig.h"

namespace rotary {

// A closed range of radii.
struct Band {
  double lower, upper;
  friend bool operator==(const Band&, const Band&) = default;
};
// From the outermost to the innermost; they don't overlap.
using Bands = std::vector<Band>;

struct FlatLands {
  Bands partLands, stockLands;  // the second without stock is empty
};

// With what is left on the part, and with the stock's tolerance.
FlatLands CalculateFlatLandsDescending(const krRotaryConfig& config);

struct FlatLandSettings {
  Axis axis;
  krRotaryConfig::Range axialRange;  // of the mesh
  double offset = 0;                 // by which the faces are moved outwards
  double coneAngle = 0;
  double tolerance;
};
// Faces count if more triangles lie on them than a ring needs whose chords keep the tolerance.
Bands FindFlatLands(const cadcam::krTMesh<double>& mesh, const FlatLandSettings& settings);

// The upper edge of a land, and the tolerance, for a radius that lies on it within the tolerance.
double SnapRadiusToFlatLands(const FlatLands& lands, double radius, double tolerance);

}  // namespace rotary
