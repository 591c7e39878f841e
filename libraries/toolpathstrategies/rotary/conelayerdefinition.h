// The layer on which the slicer of a rotary job works: a cone about the rotation axis, on which the tool
// stands.
#pragma once

#include "engine/slicer/krlayerdefinition.h"
#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"

namespace kr::Rotary {

// u is the angle about the axis, v the height along it.
class ConeLayerDefinition : public RotConfSpace::krLayerDefinition {
 public:
  using Space = cadcam::krTCylCoordSpace<double>;
  using Point3d = cadcam::krTPoint3d<double>;

  struct Cone {
    Cone(double coneAngle, double radiusAt0)
        : angle(coneAngle), radius(radiusAt0), slope(mathdef::FastTan(coneAngle)) {}
    double GetRadiusAt(double height) const { return slope * height + radius; }

    double angle;   // between side and axis, in radians
    double radius;  // at height 0
    double slope;   // the angle's tangent

    // Two points of a tool's axis: the tip on the cone, and one farther out along the cone's normal. Angles
    // count from the radial direction beside which the tool stands by the offset.
    struct ToolAxis {
      cadcam::krTCylPoint<double> tip, outer;
    };
    ToolAxis StandTool(double height, double lateralOffset, double minimumRadius) const;
  };

  // The heights are those of the box, and a little more. Tools stand beside the radial direction by the
  // lateral offset, and no nearer to the axis than the minimum radius.
  ConeLayerDefinition(const cadcam::kr3dBoundingBox<double>& box, const Space& space, const Cone& cone,
                      double lateralOffset, double minimumRadius);

  cadcam::krFrame3d GetFrame(double u, double v) const override;
  Point3d GetPoint(double u, double v) const override;
  double GetUDistance(double u0, double u1, double v) const override;
  bool IsUPeriodic() const override { return true; }
  double GetUMin() const override { return 0; }
  double GetUMax() const override { return 2 * mathdef::kPi; }
  double GetVMin() const override { return vMin_; }
  double GetVMax() const override { return vMax_; }
  misc::krstring GetKey() const override;

 private:
  Space space_;
  Cone cone_;
  double lateralOffset_, minimumRadius_;
  double vMin_, vMax_;
};

}  // namespace kr::Rotary
