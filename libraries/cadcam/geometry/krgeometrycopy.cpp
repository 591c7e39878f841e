/*
 * Copies a planar curve through a reference to its base by letting VisitWith find the class.
 */
#include "cadcam/geometry/krgeometrycopy.h"

#include "cadcam/geometry/krvisitwith.h"

namespace cadcam::krGeometryCopy {

template <class T>
misc::krAutoPointer<kr2dGeometry<T>> Copy2dGeometry(const kr2dGeometry<T>& geometry) {
  // Own is deduced as the curve's own class, so its copy constructor runs and nothing is sliced
  // off.
  return VisitWith(geometry, []<class Own>(const Own& own) {
    return misc::krAutoPointer<kr2dGeometry<T>>(misc::MakeAutoPointer<Own>(own));
  });
}

template misc::krAutoPointer<kr2dGeometry<double>> Copy2dGeometry(const kr2dGeometry<double>&);
template misc::krAutoPointer<kr2dGeometry<float>> Copy2dGeometry(const kr2dGeometry<float>&);

}  // namespace cadcam::krGeometryCopy
