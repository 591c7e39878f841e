// A solid of revolution about the tool axis.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/toolparts/krsoliddefinition.h"

namespace cadcam {

// Its half-profile has the radius as x and the height as y.
class KR_EXPORT krRevolvedSolidDefinition : public krSolidDefinition {
 public:
  explicit krRevolvedSolidDefinition(Units units) : krSolidDefinition(units) {}
  // The profile is brought into its normal form first.
  krRevolvedSolidDefinition(const kr2dContour<double>& profile, Units units) : krSolidDefinition(units) {
    SetProfile(profile);
  }
  krRevolvedSolidDefinition(const kr2dPolyLine<double>& profile, Units units) : krSolidDefinition(units) {
    SetProfile(profile);
  }

  void SetProfile(const kr2dContour<double>& profile);
  void SetProfile(const kr2dPolyLine<double>& profile) { SetProfile(kr2dContour<double>(profile)); }
  const kr2dContour<double>& GetProfile() const { return profile_; }
  kr2dPolyLine<double> GetPolyLine(double tolerance = 0.01) const;
  // 0 for a profile without points of positive radius.
  double GetMaxRadius() const { return maxRadius_; }
  // 0 for an empty profile.
  double GetMinZ() const { return minZ_; }

  void Scale(Units units, const double& factor) override;
  Box GetBoundingBox() const override { return box_; }
  void AcceptVisitor(krSolidDefinitionVisitorGetter& visitor) const override { visitor.Visit(*this); }
  misc::krAutoPointer<krSolidDefinition> Clone() const override;

 private:
  void Measure();

  // Tools are measured far more often than their profiles change.
  kr2dContour<double> profile_;
  double maxRadius_ = 0, minZ_ = 0;
  Box box_;
};

}  // namespace cadcam
