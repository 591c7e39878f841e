// Turns a half profile about a coordinate axis into the rings of a revolved surface.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dpolyline.h"

namespace cadcam {

enum class krRevolutionAxis : uint32_t { X, Y, Z };

template <class T>
class KR_EXPORT krRevolveProfileSrv {
 public:
  using Profile = kr3dPolyLine<T>;

  // The tolerance is how far a chord between neighbouring copies may lie inside the true circle. Large
  // circles exceed it, as there are 360 copies at most.
  explicit krRevolveProfileSrv(T tolerance) : tolerance_(tolerance) {}

  // Appends copies of the profile in equal steps over a full turn; the copy at 360 degrees is not repeated.
  // About z the radius is x, and the height is z or, with heightIsZ clear, y. About x the radius is y, about
  // y it is x. With sameSize set, copies in which points fell together are left out. A profile on the axis
  // and a tolerance of 0 raise.
  void RevolveProfile(const Profile& profile, std::vector<Profile>& result, bool sameSize,
                      krRevolutionAxis axis, bool heightIsZ) const;
  // Between 10 and 360.
  int GetNumberOfSteps(const Profile& profile, krRevolutionAxis axis) const;

 private:
  T tolerance_;
};

// The points at z = 0.
KR_EXPORT kr3dPolyLine<double> To3dPolyLine(const kr2dPolyLine<double>& polyline);

}  // namespace cadcam
