/*
 * Writes the defining data of curves and surfaces, field after field, into a krKeyExtractor and
 * returns its key. The order and the width of the fields are part of the key, so a change to
 * either gives the same geometry another key.
 */
#include "nurbs/surfaces/krgeosinthashcodecalculator.h"

namespace krGeosIntHashCodeCalculator {
namespace {

template <class T>
void SaveArray(misc::krKeyExtractor& key, const std::vector<T>& values) {
  // The count keeps neighbouring arrays apart: without it, {1, 2} followed by {3} would give the
  // same bytes as {1} followed by {2, 3}. The elements go in as raw bytes, so their layout in
  // memory counts too.
  key.save(uint64_t{values.size()});
  key.save_binary(values.data(), values.size() * sizeof(T));
}

}  // namespace

void ExtractKeyFromCurve(misc::krKeyExtractor& key, const krCurveInt& curve) {
  const krCurveSpace space = curve.GetSpaceModel();
  if (space == krCurveSpace::noSpace) {
    throw misc::krException(0,
                            L"Unknown curve spave model -> krGeosIntHashCodeCalculator::ExtractKeyFromCurve");
  }
  key.save(static_cast<uint32_t>(space));
  key.save(curve.GetDegree());
  if (space == krCurveSpace::euclidean3d) {
    SaveArray(key, curve.GetCurveNet());
  } else {
    SaveArray(key, curve.GetCurveUVNet());
  }
  SaveArray(key, curve.GetKnotVector());
}

misc::krstring GetCurveKey(const krCurveInt& curve) {
  misc::krKeyExtractor key;
  ExtractKeyFromCurve(key, curve);
  return key.GetKey();
}

misc::krstring GetSurfaceKey(const krSurfaceInt& surface) {
  misc::krKeyExtractor key;
  const cadcam::kr2dControlMatrix net = surface.GetSurfaceNet();
  key.save(uint64_t{net.GetRowCount()});
  key.save(uint64_t{net.GetColumnCount()});
  for (size_t row = 0; row < net.GetRowCount(); ++row) SaveArray(key, net[row]);
  key.save(surface.GetDegreeU());
  key.save(surface.GetDegreeV());
  const cadcam::krUVKnotVectors knots = surface.GetKnotVectors();
  SaveArray(key, knots.GetUKnots());
  SaveArray(key, knots.GetVKnots());
  key.save(surface.IsTrimmed());
  if (surface.IsTrimmed()) {
    // An untrimmed surface also holds a loop, its natural boundary, but that follows from the
    // knots and stays out of the key.
    key.save(uint64_t{surface.GetTrimLoopCount()});
    for (size_t i = 0; i < surface.GetTrimLoopCount(); ++i)
      ExtractKeyFromCurve(key, surface.GetTrimLoopCurve(i));
  }
  key.save(surface.IsReversed());
  return key.GetKey();
}

}  // namespace krGeosIntHashCodeCalculator
