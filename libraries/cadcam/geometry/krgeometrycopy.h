// Deep copies of planar curves whose class the caller does not know.
//
// A curve of known class is copied by its constructor; that of a contour copies all elements too.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"

namespace cadcam::krGeometryCopy {

template <class T>
misc::krAutoPointer<kr2dGeometry<T>> Copy2dGeometry(const kr2dGeometry<T>& geometry);

extern template KR_EXPORT misc::krAutoPointer<kr2dGeometry<double>> Copy2dGeometry(
    const kr2dGeometry<double>&);
extern template KR_EXPORT misc::krAutoPointer<kr2dGeometry<float>> Copy2dGeometry(const kr2dGeometry<float>&);

}  // namespace cadcam::krGeometryCopy
