// Grooves around the rotation axis into which a mill just fits.
#pragma once

#include <cstdint>
#include <vector>

#include "toolpathstrategies/rotary/conedistance.h"

namespace rotary {

struct GrooveSettings {
  Axis axis;
  double coneAngle = 0;                     // of the layers
  double flatRadius = 0, cornerRadius = 0;  // of the mill's end; together they are its radius
  double offset = 0;                        // that the mill keeps from the walls
  double mostPlay = 0;                      // between the mill and both walls of a groove
  double tolerance = 0;                     // walls closer than this are one
};

// The heights on the axis where a mill on the layer stands in the middle of a groove, a quarter of its play
// to either side.
struct NarrowGroove {
  double low, high;
};

// Made once for a part, and then asked on each layer.
class NarrowGrooveFinder {
 public:
  NarrowGrooveFinder(const cadcam::krTMesh<double>& mesh, const GrooveSettings& settings);

  // Rising; of grooves within an eighth of the most play the narrowest counts.
  std::vector<NarrowGroove> Find(double distance) const;

 private:
  // What is the same of a triangle on all layers.
  struct Face {
    double lowest, highest;  // the distances of the layers that it meets
    double from, to;         // along them
    uint32_t firstSector, sectorCount;
  };

  const cadcam::krTMesh<double> mesh_;
  const GrooveSettings settings_;
  uint32_t sectorCount_;  // directions in which the part is seen from the axis
  std::vector<Face> faces_;
};

}  // namespace rotary
