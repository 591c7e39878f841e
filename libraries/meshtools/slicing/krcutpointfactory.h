// Places on a surface of revolution: the angle about its axis, and the length of its profile up to there.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/slicing/cutline.h"

namespace meshtools {

struct CutPoint {
  cadcam::krTPoint3d<double> position;
  double u = 0;  // radians
  double v = 0;
  cadcam::krTPoint3d<double> normal;  // of the mesh
  bool isBorder = false;              // of the mesh
};

class KR_EXPORT krCutPointFactory {
 public:
  // The profile is given as (radius, height). It and the space must outlive the factory.
  krCutPointFactory(const cadcam::krTCylCoordSpace<double>& space,
                    const cadcam::kr2dPolyLine<double>& profile);

  // The length of the profile up to each of its points.
  const std::vector<double>& GetLengths() const { return lengths_; }
  // The point's segment must be one of the profile's.
  CutPoint Create(const CutLinePoint& source) const;

  // Twice the area that the line encloses in the plane of u and v, with jumps over the seam taken back;
  // positive for counter-clockwise lines. Nothing joins the last point to the first.
  static double ComputeSignedArea(const std::vector<CutPoint>& points);

 private:
  const cadcam::krTCylCoordSpace<double>& space_;
  const cadcam::kr2dPolyLine<double>& profile_;
  std::vector<double> lengths_;
};

}  // namespace meshtools
