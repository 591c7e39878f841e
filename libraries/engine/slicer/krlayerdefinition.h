// A layer: the surface on which a tool's reference point moves, seen as a plane of parameters (u, v).
//
// u runs along the layer, v across it. On a periodic layer u is the angle about an axis in radians, and its
// range is one turn; elsewhere both are lengths.
#pragma once

#include <limits>

#include "mathdef/krframe3d.h"
#include "misc/krstring.h"

namespace RotConfSpace {

struct krLayerRange {
  double uMin, uMax, vMin, vMax;

  double GetMiddleU() const { return 0.5 * (uMin + uMax); }
  double GetMiddleV() const { return 0.5 * (vMin + vMax); }
};

// Many threads ask one layer at once.
class KR_EXPORT krLayerDefinition {
 public:
  virtual ~krLayerDefinition() = default;

  // The tool at (u, v): its reference point is the origin, its axis the main axis.
  virtual cadcam::krFrame3d GetFrame(double u, double v) const = 0;
  // The origin of that frame.
  virtual cadcam::krTPoint3d<double> GetPoint(double u, double v) const = 0;
  // The length of the way from u0 to u1 at one v, never negative.
  virtual double GetUDistance(double u0, double u1, double v) const = 0;
  virtual bool IsUPeriodic() const = 0;
  virtual double GetUMin() const = 0;
  virtual double GetUMax() const = 0;
  virtual double GetVMin() const = 0;
  virtual double GetVMax() const = 0;
  // How far a point on the tool's axis, so high above the reference point, gets at most from where it is in
  // the middle of a part of the layer. Infinite where the layer can't tell.
  virtual double GetSpread(const krLayerRange& /*range*/, double /*height*/) const {
    return std::numeric_limits<double>::infinity();
  }
  // Layers with the same frames have the same key.
  virtual misc::krstring GetKey() const = 0;
};

}  // namespace RotConfSpace
