// Joins lines whose ends meet only nearly.
#pragma once

#include "meshtools/slicing/cutline.h"

namespace meshtools {

struct krLineConnectOptions {
  double tolerance = 0;  // how far apart ends may be
  // Radians. Ends are joined only if the lines turn back by less: at least so much lies between the
  // directions in which both arrive. 0 refuses only those that fold back exactly.
  double angle = 0;
  bool allowReverse = false;  // also joins two beginnings or two ends
};

struct KR_EXPORT krPolylineConnectUtils {
  // As few lines as possible. Joints keep both points; the second one starts a piece. Lines that return to
  // their beginning are closed, unless they are straight.
  static std::vector<CutLine> ConnectLineEndings(std::vector<CutLine> lines,
                                                 const krLineConnectOptions& options);
};

}  // namespace meshtools
