// A wire along the tool axis.
#pragma once

#include "cadcam/toolparts/krsoliddefinition.h"

namespace cadcam {

class KR_EXPORT krWireSolidDefinition : public krSolidDefinition {
 public:
  // An endless wire without a diameter.
  explicit krWireSolidDefinition(Units units) : krWireSolidDefinition(0, 0, units, true) {}
  krWireSolidDefinition(double diameter, double length, Units units, bool isInfinite)
      : krSolidDefinition(units), diameter_(diameter), length_(length), isInfinite_(isInfinite) {}

  double GetDiameter() const { return diameter_; }
  double GetLength() const { return length_; }
  // In both directions; the length doesn't count then.
  bool IsInfinite() const { return isInfinite_; }

  void Scale(Units units, const double& factor) override;
  Box GetBoundingBox() const override;
  void AcceptVisitor(krSolidDefinitionVisitorGetter& visitor) const override { visitor.Visit(*this); }
  misc::krAutoPointer<krSolidDefinition> Clone() const override;

 private:
  double diameter_, length_;
  bool isInfinite_;
};

}  // namespace cadcam
