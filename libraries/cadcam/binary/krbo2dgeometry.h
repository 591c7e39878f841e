// Writes planar curves: a type code, then the curve's values. Contours nest.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"
#include "misc/streams/krbasictypes.h"

namespace cadcam {

class KR_EXPORT krBO2dGeometry {
 public:
  explicit krBO2dGeometry(misc::krBinOutputStream& stream) : basic_(stream) {}

  // An empty element raises, and so does an arc beyond a full turn.
  krBO2dGeometry& operator<<(const kr2dGeometry<double>& geometry);
  krBO2dGeometry& operator<<(const krTPoint2d<double>& point);

 private:
  misc::krBOBasicTypes basic_;  // never compact, whatever the file is
};

}  // namespace cadcam
