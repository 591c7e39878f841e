// What is asked of a tool: its offsets and the parts that are checked.
#pragma once

#include "mathdef/krtpoint.h"

namespace cc {

// By how much a tool is grown. Also what tells one request from another: values that differ by at most 1e-12
// are the same.
struct KR_EXPORT krCollOpToolParams {
  double innerOffset = 0;  // subtracted from both others
  double xyOffset = 0;     // across the tool axis
  double zOffset = 0;      // along the tool axis

  // Grown on all sides, or shrunk.
  static krCollOpToolParams FromOffset(double offset) {
    return offset < 0 ? krCollOpToolParams{-offset, 0, 0} : krCollOpToolParams{0, offset, offset};
  }
  // The offset on all sides, less the inner one. Where the two directions differ a krException is raised.
  double GetOffsetValue() const;

  friend krCollOpToolParams operator+(const krCollOpToolParams& a, const krCollOpToolParams& b) {
    return {a.innerOffset + b.innerOffset, a.xyOffset + b.xyOffset, a.zOffset + b.zOffset};
  }
};

struct krCollOpPartsParams {
  // Of one part, beside those of the request.
  struct Offsets {
    double lower = 0;
    double upper = 0;
    double axial = 0;  // along the tool's axis, beside the lower one
    friend bool operator==(const Offsets&, const Offsets&) = default;
  };

  bool checkArbor = false;
  bool checkHolder = false;
  bool checkCuttingPart = false;
  bool checkShoulder = false;
  bool checkExtender = false;  // has an effect only with an extender length
  double extenderLength = 0;   // of the cylinder that continues the tool upwards
  Offsets holderOffsets = {};
  Offsets arborOffsets = {};
  Offsets shoulderOffsets = {};
  bool checkTip = true;  // false where the cutting part is not checked
  double clearance = 0;  // degrees by which the tool may tilt
  // Only what lies between these heights is checked, raised by the shift.
  double clipShift = 0;
  double clipMinimum = -1e308;
  double clipMaximum = 1e308;

  friend bool operator==(const krCollOpPartsParams&, const krCollOpPartsParams&) = default;
};

}  // namespace cc
