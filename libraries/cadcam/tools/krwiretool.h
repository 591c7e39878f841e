// A wire without holder and arbor.
#pragma once

#include "cadcam/toolparts/krtool.h"

namespace cadcam {

class KR_EXPORT krWireTool : public krToolOf<krWireTool, krTool> {
 public:
  krWireTool() : krWireTool(0, 0, measures::krUnitsFactory::Metric, false) {}
  // An infinite wire is endless along its axis; its box has the length all the same.
  krWireTool(double diameter, double length, Units units, bool isInfinite)
      : krToolOf(units), diameter_(diameter), length_(length), isInfinite_(isInfinite) {}

  double GetWireDiameter() const { return diameter_; }
  double GetWireLength() const { return length_; }
  bool IsInfinite() const { return isInfinite_; }

  // Both raise.
  const krHolderDefinition& GetHolder() const override;
  const krArborDefinition& GetArbor() const override;
  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 private:
  double diameter_, length_;
  bool isInfinite_;
};

}  // namespace cadcam
