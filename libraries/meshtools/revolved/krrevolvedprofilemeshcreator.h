// Closed meshes of revolution about any axis, with smooth normals.
//
// Profiles lie in a half plane of the axis: x is the position along the axis and y the radius. An open
// profile is closed by straight lines down to the axis. Its normals look outwards if it runs towards larger
// x.
#pragma once

#include <cstdint>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

// Revolves profiles about the z axis.
class KR_EXPORT krRevolvedProfileMeshCreator {
 public:
  using Units = measures::krUnitsFactory::Units;
  using PolyLine = cadcam::kr2dPolyLine<double>;

  // Stores the tidied profile beside those given before. False, and nothing stored, if it has no points.
  bool SetProfile(const PolyLine& profile);
  // As many slices as keep the chords within the tolerance of the largest circle, at least 12. Raises if all
  // profiles lie on the axis, and for a tolerance that is 0 or needs millions of slices.
  void SetNumberOfSlicesFromTolerance(double tolerance, bool roundUpToMultipleOf4);
  // Neighbouring faces that bend by less than 15 degrees share their corner normals. Without a profile the
  // pointer is empty.
  misc::krAutoPointer<cadcam::krTMesh<double>> CreateMesh(Units units) const;

 private:
  std::vector<PolyLine> profiles_;
  uint32_t slices_ = 48;
};

// Position x = 0 of the profile lies at the axis point. The tolerance is how far chords may lie inside the
// true circle. Some callers keep the radius in x and the position in y. Fewer than two points give an empty
// mesh.
KR_EXPORT misc::krAutoPointer<cadcam::krTMesh<double>> RevolveProfileAroundAxis(
    cadcam::kr2dPolyLine<double> profile, const cadcam::krTPoint3d<double>& axisDirection,
    const cadcam::krTPoint3d<double>& axisPoint, double tolerance, measures::krUnitsFactory::Units units,
    bool isRadiusFirst = false);

}  // namespace meshtools
