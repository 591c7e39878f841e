// The base of the mills, drills, taps and grinders that are given by a few dimensions.
#pragma once

#include <algorithm>
#include <optional>

#include "cadcam/toolparts/krrevolvedtool.h"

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
  // What every such tool is made from. Holder, arbor and shoulder may be in other units.
  struct Dimensions {
    Units units;
    double diameter;
    double fluteLength;         // from the tip
    double shoulderLength;      // from the tip to the end of the shank
    krHolderDefinition holder;  // above the arbor: see CreateCylindricalHolder
    krArborDefinition arbor;    // above the shank: see CreateCylindricalArbor
    // Left out, the shank goes on as the flutes end.
    std::optional<krShoulderDefinitionExtender> shoulder = {};

    // Fills in the shank where it was left out. Values that aren't finite leave it out: the tool's checks
    // find what they come from.
    Dimensions WithShoulder(double diameter, double baseLength) const;
    // The shoulder ends with the flutes.
    Dimensions WithoutShank() const;
  };

  double GetToolDiameter() const override { return diameter_; }
  double GetStoredFluteLength() const { return fluteLength_; }
  double GetStoredShoulderLength() const { return shoulderLength_; }
  const krShoulderDefinitionExtender& GetShoulderDefinitionExtender() const { return shoulder_; }
  void SetShoulderBaseLength(double length) { shoulder_.SetShoulderBaseLength(length); }
  // Where the flutes end.
  virtual double GetUpperDiameter() const { return diameter_; }
  // Whether the shank is wider or thinner there.
  virtual bool HasShoulderExtension() const;
  Box GetCuttingPartBox() const;
  // Of tool and upper diameter. Some cutting parts are wider still: see krTool::GetBoundingBox.
  virtual double GetWidestDiameter() const { return std::max(diameter_, GetUpperDiameter()); }

  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 protected:
  // Raises 2158 for wrong lengths or a negative diameter (causes 2103, 2105, 2107), and 2187 for a shoulder
  // that begins outside the shank.
  explicit krTypedRevolvedTool(const Dimensions& dimensions);

  // Metric, for the constructors without arguments. The arbor's points are (radius, height); the holder
  // begins with that radius.
  static Dimensions MakeDefaults(double diameter, double fluteLength, double shoulderLength,
                                 const std::vector<krTPoint2d<double>>& arbor, double holderRadius = 6);
  // Diameter and flute length 1, and no holder.
  static Dimensions MakeUnitDefaults();

  // Raises 2105 for a diameter of 0.
  void ValidateDiameterNotZero() const;

 private:
  // Multiplies the lengths that the tool has beyond its dimensions.
  virtual void ScaleShape(double) {}
  void ValidateDimensions() const;

  double diameter_, fluteLength_, shoulderLength_;
  krShoulderDefinitionExtender shoulder_;
};

// Full: as large as the shape of the tool allows.
enum class krCornerRadiusType : uint32_t { None, Corner, Full };

// Tools with a rounded corner between tip and side.
class KR_EXPORT krRoundedTool : public krTypedRevolvedTool {
 public:
  double GetCornerRadius() const { return cornerRadius_; }
  krCornerRadiusType GetCornerRadiusType() const { return cornerRadiusType_; }

 protected:
  krRoundedTool(const Dimensions& dimensions, double cornerRadius,
                krCornerRadiusType type = krCornerRadiusType::Corner)
      : krTypedRevolvedTool(dimensions), cornerRadius_(cornerRadius), cornerRadiusType_(type) {}

  // The radius that the type stands for; unknown types raise 2109.
  static double GetEffectiveRadius(krCornerRadiusType type, double cornerRadius, double fullRadius);
  // Stores it. A corner without radius becomes none, unless the tool's other corner has one.
  void ApplyCornerRadiusType(double fullRadius = 0, double otherRadius = 0);
  // Raises 2117 for a corner wider than the tool.
  void ValidateCornerFitsDiameter(double cornerRadius) const;
  void ScaleShape(double factor) override { cornerRadius_ *= factor; }

 private:
  double cornerRadius_;
  krCornerRadiusType cornerRadiusType_;
};

// Tools whose side leans away from the axis.
class KR_EXPORT krTaperedTool : public krRoundedTool {
 public:
  struct Taper {
    double angle;  // between side and axis, in degrees
    double cornerRadius = 0;
    krCornerRadiusType cornerRadiusType = krCornerRadiusType::Corner;
  };
  double GetTaperAngle() const { return taperAngle_; }

 protected:
  krTaperedTool(const Dimensions& dimensions, const Taper& taper)
      : krRoundedTool(dimensions, taper.cornerRadius, taper.cornerRadiusType), taperAngle_(taper.angle) {}

  // Angles outside [0.1, 89] raise 2122.
  static void ValidateTaperAngle(double angle, double largest = 89);

 private:
  double taperAngle_;
};

}  // namespace cadcam
