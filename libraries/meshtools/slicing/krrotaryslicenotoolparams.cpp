/*
 * Compares two sets of slicing parameters by value. Numbers and points go through ==, contours
 * through their lists of points and meshes through AreMeshesEqual. As the tests are joined by &&,
 * triangles are looked at only when everything before them agrees.
 */
#include "meshtools/slicing/krrotaryslicenotoolparams.h"

#include <tuple>

#include "cadcam/mesh/aremeshesequal.h"

namespace meshtools {
namespace {

template <class T, class IsEqual>
bool AreBothEqual(const misc::krAutoPointer<T>& a, const misc::krAutoPointer<T>& b, const IsEqual& isEqual) {
  // Two empty pointers count as equal, one empty and one set don't; isEqual runs only when both
  // are set.
  return a && b ? isEqual(*a, *b) : !a && !b;
}

}  // namespace

bool operator==(const krRotarySliceNoToolParams& a, const krRotarySliceNoToolParams& b) {
  const auto haveEqualTriangles = [](const auto& first, const auto& second) {
    return cadcam::AreMeshesEqual(first, second, 1e-12, true);
  };
  const auto getValues = [](const krRotarySliceNoToolParams& params) {
    return std::tie(params.rotaryAxisBasePoint_, params.rotaryAxisDirection_, params.firstFloorOffset_,
                    params.floorOffsetStep_, params.tolerance_, params.lineConnectTolerance_);
  };
  return getValues(a) == getValues(b) &&
         AreBothEqual(
             a.floorContour_, b.floorContour_,
             [](const auto& first, const auto& second) { return first.GetPoints() == second.GetPoints(); }) &&
         AreBothEqual(a.floorMesh_, b.floorMesh_, haveEqualTriangles) &&
         AreBothEqual(a.meshToBeSliced_, b.meshToBeSliced_, haveEqualTriangles);
}

}  // namespace meshtools
