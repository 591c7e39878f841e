/*
 * Makes the profile of a layer by offsetting the floor kept from SetInput, with the sign of the
 * value turned, and sorts out results that cannot serve as a profile.
 */
#include "meshtools/slicing/krpolylinecreationstrategy.h"

#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/offset/offsetopenprofile.h"
#include "misc/krexception.h"

namespace meshtools {

krPolylineCreationStrategy::~krPolylineCreationStrategy() = default;

void krPolylineOffsetStrategy::SetInput(const Input& input) {
  floor_ = input.floor;
  tolerance_ = input.tolerance;
}

krPolylineCreationStrategy::Contour krPolylineOffsetStrategy::Offset(double value) const {
  auto offset = cadcam::OffsetOpenProfile(*floor_, -value, tolerance_);
  if (offset.size() > 1) {
    throw misc::krException(0, L"meshtools::krPolylineOffsetStrategy::Offset: Invalid offset result.");
  }
  // At a tolerance of 0.01 a remainder no longer than 0.001 counts as no layer.
  if (offset.empty() || offset[0].GetPoints().size() < 2 || offset[0].GetLength() <= 0.1 * tolerance_)
    return {};
  return misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>(std::move(offset[0]));
}

}  // namespace meshtools
