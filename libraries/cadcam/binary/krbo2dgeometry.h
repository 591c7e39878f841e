// Writes planar curves: a type code, then the curve's values. Contours nest.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dgeometry.h"
#include "misc/streams/krbasictypes.h"

namespace cadcam {

class KR_EXPORT krBO2dGeometry {
 public:
  explicit krBO2dGeometry(misc::krBinOutputStream& stream) : basic_(stream) {}
  virtual ~krBO2dGeometry() = default;

  // An empty element raises, and so does an arc beyond a full turn.
  krBO2dGeometry& operator<<(const kr2dGeometry<double>& geometry);
  krBO2dGeometry& operator<<(const krTPoint2d<double>& point);

 protected:
  // For curves of a host's own class, which call no operation of their visitors. Writers of such hosts write
  // their points; here it raises "Please setup a valid Bezier object."
  virtual void HandleBezier(const kr2dGeometry<double>& curve);
  // One more than its degree. Raises without any.
  void WriteBezier(const std::vector<krTPoint2d<double>>& points);

 private:
  misc::krBOBasicTypes basic_;  // never compact, whatever the file is
};

}  // namespace cadcam
