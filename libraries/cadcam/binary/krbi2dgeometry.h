// Reads planar curves that krBO2dGeometry wrote, of either precision and any version.
#pragma once

#include "cadcam/binary/krbinaryformat.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

template <class T>
class KR_EXPORT krBI2dGeometry {
 public:
  krBI2dGeometry(misc::krBinInputStream& stream, const krBinaryFormat& format);
  virtual ~krBI2dGeometry() = default;

  // Any curve. Wrong records raise code 0, among them contours that nest more than 100 deep.
  misc::krAutoPointer<kr2dGeometry<T>> Read() { return Read(1); }
  // A record of another kind raises "Geometry type is differs from expected geometry type".
  kr2dContour<T> ReadContour();
  kr2dPolyLine<T> ReadPolyLine();
  // Two coordinates without a type code.
  krTPoint2d<T> ReadRawPoint();
  // Any two opposite corners.
  kr2dBoundingBox<T> ReadBoundingBox();

 protected:
  // Where a Bezier curve comes next. Readers of hosts that have a class for them make one of its points; here
  // it raises "Please setup a valid Bezier object."
  virtual misc::krAutoPointer<kr2dGeometry<T>> HandleBezier();
  // One more than its degree.
  std::vector<krTPoint2d<T>> ReadBezierPoints();

 private:
  // The depth is that of the contour which the curve may be.
  misc::krAutoPointer<kr2dGeometry<T>> Read(int depth);
  misc::krAutoPointer<kr2dGeometry<T>> ReadBody(int32_t code, int depth);
  krTPoint2d<T> ReadPoint();
  misc::krAutoPointer<kr2dGeometry<T>> ReadArcBody();
  kr2dContour<T> ReadContourBody(int depth);
  kr2dPolyLine<T> ReadPolyLineBody();

  misc::krBIBasicTypes basic_;
  krBinaryFormat format_;
};

extern template class KR_EXPORT krBI2dGeometry<double>;
extern template class KR_EXPORT krBI2dGeometry<float>;

}  // namespace cadcam
