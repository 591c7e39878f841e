// The base of the mills, drills, taps and grinders that are given by a few dimensions.
#pragma once

#include "cadcam/tools/krrevolvedtool.h"

namespace cadcam {

// A shank above the flutes with a diameter of its own.
class KR_EXPORT krShoulderDefinitionExtender : public measures::krMeasurable {
 public:
  using Units = measures::krUnitsFactory::Units;

  // Where the shank diameter begins is measured from the tip. Values up to 1e-12 raise 2185 (diameter) and
  // 2186.
  krShoulderDefinitionExtender(double shoulderDiameter, double shoulderBaseLength, Units units);

  double GetShoulderDiameter() const { return shoulderDiameter_; }
  double GetShoulderBaseLength() const { return shoulderBaseLength_; }
  void SetShoulderDiameter(double diameter);
  void SetShoulderBaseLength(double length);
  void Scale(Units units, const double& factor) override;

 private:
  double shoulderDiameter_, shoulderBaseLength_;
};

class KR_EXPORT krTypedRevolvedTool : public krRevolvedTool {
 public:
  // What every such tool is made from. Without a shoulder the shank is as wide as the tool.
  struct Dimensions {
    double diameter;
    krHolderDefinition holder;
    double fluteLength;
    krArborDefinition arbor;
    double shoulderLength;  // with the flutes
  };

  double GetToolDiameter() const override { return diameter_; }
  double GetStoredFluteLength() const { return fluteLength_; }
  double GetStoredShoulderLength() const { return shoulderLength_; }
  const krShoulderDefinitionExtender& GetShoulderDefinitionExtender() const { return shoulder_; }
  void SetShoulderBaseLength(double length) { shoulder_.SetShoulderBaseLength(length); }
  // Whether the shank has another diameter than the tool.
  virtual bool HasShoulderExtension() const;
  virtual Box GetCuttingPartBox() const;

  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 protected:
  // Raises 2158 for wrong lengths or a negative diameter (causes 2103, 2105, 2107), and 2187 for a shoulder
  // that begins outside the shank.
  krTypedRevolvedTool(const Dimensions& dimensions, const krShoulderDefinitionExtender& shoulder,
                      Units units);
  krTypedRevolvedTool(const Dimensions& dimensions, Units units);

  // Checks for the constructors of the tools; numbers that aren't finite fail too.
  static void ValidateDiameterNotZero(double diameter);

 private:
  void ValidateDimensions() const;
  void ValidateShoulderBaseLength() const;

  double diameter_, fluteLength_, shoulderLength_;
  krShoulderDefinitionExtender shoulder_;
};

}  // namespace cadcam
