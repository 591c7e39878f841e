// Faces at one radius about the axis, and flat ones along it, on which layers should lie: else a skin stays
// on them.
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
KR_EXPORT FlatLands CalculateFlatLandsDescending(const krRotaryConfig& config);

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

// How far flat faces that run along the axis, such as the floors of keyways, lie from it. Rising; none for
// cones.
std::vector<double> FindFlats(const cadcam::krTMesh<double>& mesh, const FlatLandSettings& settings);
// The highest flat that lies on a radius or above it, within the tolerance; else the radius. A little below a
// flat the mill would fit nowhere, and a whole depth step would stay on it.
double RaiseRadiusToFlats(const std::vector<double>& flats, double radius, double tolerance);

}  // namespace rotary
