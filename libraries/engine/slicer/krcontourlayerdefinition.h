// The layer of an impeller: a profile turned about the part's axis. u is the angle, v the length along the
// profile.
//
// The tool's tip stands on the profile, its axis points to the right of the profile's direction.
#pragma once

#include "engine/slicer/krlayerdefinition.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

class krContourLayerDefinition : public krLayerDefinition {
 public:
  using Space = cadcam::krTCylCoordSpace<double>;

  krContourLayerDefinition(const Space& space, const misc::krAutoPointer<krContour>& contour)
      : space_(space), contour_(contour) {}

  cadcam::krFrame3d GetFrame(double u, double v) const override;
  cadcam::krTPoint3d<double> GetPoint(double u, double v) const override;
  double GetUDistance(double u0, double u1, double v) const override;
  bool IsUPeriodic() const override { return true; }
  double GetUMin() const override { return 0; }
  double GetUMax() const override;
  double GetVMin() const override { return 0; }
  double GetVMax() const override { return contour_->GetLength(); }
  double GetSpread(const krLayerRange& range, double height) const override;
  misc::krstring GetKey() const override;

 private:
  Space space_;
  misc::krAutoPointer<krContour> contour_;
};

}  // namespace RotConfSpace
