// Reads primitive solids. Nothing here writes them; other programs do.
#pragma once

#include "cadcam/binary/krbinaryformat.h"
#include "cadcam/shapes/kr3dshape.h"

namespace cadcam {

template <class T>
class KR_EXPORT krBI3dShape {
 public:
  krBI3dShape(misc::krBinInputStream& stream, const krBinaryFormat& format);
  // An unknown type code raises "Unknown geometric type".
  misc::krAutoPointer<kr3dShape<T>> Read();

 private:
  krTPoint3d<T> ReadPoint();

  misc::krBIBasicTypes basic_;
};

extern template class KR_EXPORT krBI3dShape<double>;
extern template class KR_EXPORT krBI3dShape<float>;

}  // namespace cadcam
