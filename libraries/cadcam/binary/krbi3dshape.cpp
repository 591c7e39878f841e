/*
 * Builds one primitive solid from a type code, a centre and fields that depend on the type. Read
 * goes through the fields in file order and returns as soon as a type has all of its own, so
 * moving a statement changes the layout it expects.
 */
#include "cadcam/binary/krbi3dshape.h"

namespace cadcam {

// Compact values are off whatever the format says, and its version isn't used.
template <class T>
krBI3dShape<T>::krBI3dShape(misc::krBinInputStream& stream, const krBinaryFormat& format)
    : basic_(stream, {.compact = false,
                      .twoByteCharacters = format.widths.twoByteCharacters,
                      .eightByteSizes = format.widths.eightByteSizes}) {}

template <class T>
krTPoint3d<T> krBI3dShape<T>::ReadPoint() {
  krTPoint3d<T> point;
  for (int i = 0; i < 3; ++i) basic_.Read(point[i]);
  return point;
}

template <class T>
misc::krAutoPointer<kr3dShape<T>> krBI3dShape<T>::Read() {
  enum { Box, Sphere, Cylinder, Cone, TruncatedCone, Torus };
  const auto type = basic_.Read<int32_t>();
  // The code below relies on this check: its last return takes whatever is left for a truncated
  // cone.
  if (type < Box || type > Torus) throw misc::krException(0, L"Unknown geometric type");
  const krTPoint3d<T> center = ReadPoint();
  if (type == Box) {
    const krTPoint3d<T> edgeLengths = ReadPoint(), axis = ReadPoint();
    return misc::MakeAutoPointer<krBox<T>>(center, edgeLengths, axis, basic_.Read<T>());
  }
  if (type == Sphere) return misc::MakeAutoPointer<krSphere<T>>(center, basic_.Read<T>());
  // Only the cone has its radius before its second centre.
  const T coneRadius = type == Cone ? basic_.Read<T>() : 0;
  const krTPoint3d<T> center2 = ReadPoint();
  const T radius = type == Cone ? coneRadius : basic_.Read<T>();
  if (type == Torus) return misc::MakeAutoPointer<krClosedTorus<T>>(center, center2, radius);
  // A truncated cone thus reads centre, second centre, both radii and faces, while a cone reads
  // centre, radius, second centre and faces.
  const T radius2 = type == TruncatedCone ? basic_.Read<T>() : 0;
  const auto faces = static_cast<uint32_t>(basic_.Read<int32_t>());
  if (type == Cylinder) return misc::MakeAutoPointer<krCylinder<T>>(center, center2, radius, faces);
  if (type == Cone) return misc::MakeAutoPointer<krCone<T>>(center, radius, center2, faces);
  return misc::MakeAutoPointer<krTruncatedCone<T>>(center, radius, center2, radius2, faces);
}

template class krBI3dShape<double>;
template class krBI3dShape<float>;

}  // namespace cadcam
