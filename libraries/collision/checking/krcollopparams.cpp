/*
 * Turns a request's offsets into one signed number, so that FromOffset(-0.5), stored as an inner
 * offset of 0.5, gives -0.5 again.
 */
#include "collision/checking/krcollopparams.h"

#include <cmath>

#include "misc/krexception.h"

namespace cc {

double krCollOpToolParams::GetOffsetValue() const {
  if (std::abs(xyOffset - zOffset) > 1e-12) {
    throw misc::krException(0,
                            L"cc::krCollOpToolParams::GetOffsetValue: "
                            L"Can't get common offset, XY and Z offsets are different");
  }
  return xyOffset - innerOffset;
}

}  // namespace cc
