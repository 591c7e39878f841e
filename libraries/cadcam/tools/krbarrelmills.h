// Mills whose side is a large arc, the barrel.
//
// Constructors are as those of the mills. Half-profiles have the radius as x and the height above the tip as
// y; angles are in degrees.
#pragma once

#include "cadcam/tools/krtypedrevolvedtool.h"

namespace cadcam {

// A corner arc between the bottom plane and the barrel arc.
struct krBarrelFilletParameters {
  using Point = krTPoint2d<double>;
  Point cornerCentre, barrelCentre;
  Point bottomPoint;   // where the corner touches the bottom plane
  Point tangentPoint;  // where it touches the barrel
};

// Three arcs that touch each other.
struct krBarrelProfileGeometry {
  using Point = krTPoint2d<double>;
  Point lowerCentre, mainCentre;
  Point bottomPoint;  // where the profile leaves the bottom plane
  Point lowerTangentPoint, upperTangentPoint;
  Point upperCentre;  // of the blend between the two profile arcs on a D-profile
  double topHeight;
};

class KR_EXPORT krBarrelMill : public krToolOf<krBarrelMill, krRoundedTool> {
 public:
  struct Shape {
    double upperDiameter;
    double cornerRadius;
    double profileRadius;
  };
  krBarrelMill();
  krBarrelMill(const Dimensions& dimensions, const Shape& shape);

  double GetUpperDiameter() const override { return upperDiameter_; }
  double GetProfileRadius() const { return profileRadius_; }
  // As in the drawing: radii of flute end and tool, profile and corner radius, lengths of flutes and shank.
  double GetD2() const { return upperDiameter_ / 2; }
  double GetD3() const { return GetToolDiameter() / 2; }
  double GetR1() const { return profileRadius_; }
  double GetR2() const { return GetCornerRadius(); }
  double GetH1() const { return GetStoredFluteLength(); }
  double GetH2() const { return GetStoredShoulderLength() - GetStoredFluteLength(); }
  // From the barrel's centre up to the flute end, and down to the tip.
  double GetHU() const;
  double GetHL() const { return GetH1() - GetHU(); }

  // The barrel is widest at the tool radius. Arcs that don't fit raise 2294.
  static krBarrelFilletParameters ComputeFilletParameters(double toolRadius, double profileRadius,
                                                          double cornerRadius, double centreHeight);

 private:
  void ScaleShape(double factor) override;
  double upperDiameter_, profileRadius_;
};

// Mills that know where the centre of their barrel arc is.
class KR_EXPORT krBarrelArcMill : public krRoundedTool {
 public:
  struct Arc {
    double radius;
    double axialDistance;      // height of the centre
    double radialDistance;     // negative beyond the axis
    double referenceDiameter;  // where it meets the bottom plane
  };
  double GetProfileRadius() const { return arc_.radius; }
  double GetAxialDistance() const { return arc_.axialDistance; }
  double GetRadialDistance() const { return arc_.radialDistance; }
  double GetReferenceDiameter() const { return arc_.referenceDiameter; }

 protected:
  krBarrelArcMill(const Dimensions& dimensions, const Arc& arc, double cornerRadius,
                  krCornerRadiusType type = krCornerRadiusType::Corner)
      : krRoundedTool(dimensions, cornerRadius, type), arc_(arc) {}
  // Adds the reference diameter; a centre higher than the radius raises 2284.
  static Arc MakeArc(double radius, double axialDistance, double radialDistance);
  // The checks of the tangent mills.
  void ValidateTangentProfile() const;
  void ScaleShape(double factor) override;

 private:
  Arc arc_;
};

class KR_EXPORT krBarrelAdvancedMill : public krToolOf<krBarrelAdvancedMill, krBarrelArcMill> {
 public:
  // A length of the profile, given in one of two ways.
  class KR_EXPORT ProfileDefinition : public measures::krMeasurable {
   public:
    uint32_t GetType() const { return type_; }
    double GetValue() const { return value_; }
    void Scale(Units, const double& factor) override { value_ *= factor; }

   protected:
    ProfileDefinition(uint32_t type, double value, Units units)
        : krMeasurable(units), type_(type), value_(value) {}

   private:
    uint32_t type_;
    double value_;
  };
  struct KR_EXPORT FluteHeightDefinition : ProfileDefinition {
    enum Type : uint32_t { UpperDiameter, FluteLength };
    FluteHeightDefinition();
    // Raises 2289 for an unknown type and 2290 for a value up to 1e-12.
    FluteHeightDefinition(uint32_t type, double value, Units units);
  };
  struct KR_EXPORT AxialPositionDefinition : ProfileDefinition {
    enum Type : uint32_t { AxialDistance, ReferenceDiameter };
    AxialPositionDefinition();
    // Raises 2286 for an unknown type and 2291 for a negative value.
    AxialPositionDefinition(uint32_t type, double value, Units units);
  };
  struct KR_EXPORT RadialPositionDefinition : ProfileDefinition {
    enum Type : uint32_t { RadialDistance, MaximumDiameter };
    RadialPositionDefinition();
    // Raises 2283 for an unknown type.
    RadialPositionDefinition(uint32_t type, double value, Units units);
  };

  struct Shape {
    double profileRadius;
    double cornerRadius;
    krCornerRadiusType cornerRadiusType = krCornerRadiusType::Corner;
    FluteHeightDefinition fluteHeight = {};
    AxialPositionDefinition axialPosition = {};
    RadialPositionDefinition radialPosition = {};
  };
  struct Profile {
    double fluteLength;
    double upperDiameter;
    double maximumDiameter;
    double referenceDiameter;
    double axialDistance;
    double radialDistance;
  };

  krBarrelAdvancedMill();
  // Diameter and flute length follow from the shape, whatever the dimensions say. Definitions in other units
  // are converted. The code tells what a profile arc doesn't reach that is too small for them: 2282 this side
  // of the axis, 2284 the bottom plane, 2285 the reference diameter, 2287 the upper diameter, 2288 the end of
  // the flutes.
  krBarrelAdvancedMill(const Dimensions& dimensions, const Shape& shape);

  double GetUpperDiameter() const override { return upperDiameter_; }
  const FluteHeightDefinition& GetFluteHeightDefinition() const { return fluteHeight_; }
  const AxialPositionDefinition& GetAxialPositionDefinition() const { return axialPosition_; }
  const RadialPositionDefinition& GetRadialPositionDefinition() const { return radialPosition_; }
  void Scale(Units units, const double& factor) override;

  static Profile ResolveProfileDefinitions(const Shape& shape);
  // Arcs that don't fit raise 2295. Serves the tangent mills too.
  static krBarrelFilletParameters ComputeFilletParameters(double profileRadius, double cornerRadius,
                                                          double axialDistance, double radialDistance);

 private:
  krBarrelAdvancedMill(const Dimensions& dimensions, const Shape& shape, const Profile& profile);
  void ScaleShape(double factor) override;
  double upperDiameter_;
  FluteHeightDefinition fluteHeight_;
  AxialPositionDefinition axialPosition_;
  RadialPositionDefinition radialPosition_;
};

// A ball tip below a barrel that runs into the shank.
class KR_EXPORT krBarrelTangentMill : public krToolOf<krBarrelTangentMill, krBarrelArcMill> {
 public:
  struct Shape {
    double profileRadius;
    double lowerRadius;
  };
  krBarrelTangentMill();
  // Flutes that end below the barrel's centre are made longer.
  krBarrelTangentMill(const Dimensions& dimensions, const Shape& shape);
  double GetLowerRadius() const { return GetCornerRadius(); }
  void Scale(Units units, const double& factor) override;

  // The height of the barrel's centre. A lower radius larger than the tool's raises 2297, a profile radius
  // that isn't larger 2298.
  static double ComputeAxialDistance(double diameter, const Shape& shape);
};

// The same with a cone between barrel and shank.
class KR_EXPORT krBarrelTangentMillConicalShaft
    : public krToolOf<krBarrelTangentMillConicalShaft, krBarrelArcMill> {
 public:
  struct Shape {
    double taperAngle;
    double profileRadius;
    double lowerRadius;
    double coneLength;
  };
  krBarrelTangentMillConicalShaft();
  // The diameter follows from that of the shoulder, which must be given: none raises 2185.
  krBarrelTangentMillConicalShaft(const Dimensions& dimensions, const Shape& shape);

  double GetTaperAngle() const { return taperAngle_; }
  double GetLowerRadius() const { return GetCornerRadius(); }
  double GetConeLength() const { return coneLength_; }
  // Where the barrel ends and the cone begins.
  double GetTangentMillFluteLength() const { return tangentMillFluteLength_; }
  void Scale(Units units, const double& factor) override;

 private:
  krBarrelTangentMillConicalShaft(const Shape& shape, const Dimensions& completed);
  static Dimensions CompleteDiameter(Dimensions dimensions, const Shape& shape);
  static Arc MakeConicalArc(const Dimensions& dimensions, const Shape& shape);
  void ScaleShape(double factor) override;
  double taperAngle_, coneLength_, tangentMillFluteLength_;
};

class KR_EXPORT krBarrelTaperMill : public krToolOf<krBarrelTaperMill, krTypedRevolvedTool> {
 public:
  struct Shape {
    double taperAngle;
    double lowerRadius;
    double profileRadius;
    double upperRadius;
    double bottomDiameter = 0;  // of the flat
  };
  krBarrelTaperMill();
  // Flutes that end before the profile reaches the tool diameter are made longer.
  krBarrelTaperMill(const Dimensions& dimensions, const Shape& shape);

  double GetTaperAngle() const { return shape_.taperAngle; }
  double GetLowerRadius() const { return shape_.lowerRadius; }
  double GetProfileRadius() const { return shape_.profileRadius; }
  double GetUpperRadius() const { return shape_.upperRadius; }
  double GetBottomDiameter() const { return shape_.bottomDiameter; }

  static double GetMinimumFluteLength(double diameter, const Shape& shape);
  // Where no barrel arc leads from the lower arc to the tapered side, 3435 is raised, and 2284 where it
  // wouldn't reach the bottom plane.
  static krBarrelProfileGeometry ComputeFilletParameters(double diameter, const Shape& shape);

 private:
  void ScaleShape(double factor) override;
  Shape shape_;
};

class KR_EXPORT krBarrelBarrSecMill : public krToolOf<krBarrelBarrSecMill, krTypedRevolvedTool> {
 public:
  struct Shape {
    double shaftDiameter;
    double upperBlendRadius;
    double profileRadius;
    double lowerBlendRadius;
    double centerHeight;  // of the barrel
  };
  krBarrelBarrSecMill();
  krBarrelBarrSecMill(const Dimensions& dimensions, const Shape& shape);

  double GetUpperDiameter() const override { return shape_.shaftDiameter; }
  double GetShaftDiameter() const { return shape_.shaftDiameter; }
  double GetUpperBlendRadius() const { return shape_.upperBlendRadius; }
  double GetProfileRadius() const { return shape_.profileRadius; }
  double GetLowerBlendRadius() const { return shape_.lowerBlendRadius; }
  double GetCenterHeight() const { return shape_.centerHeight; }

  // Arcs that don't fit raise 3446.
  static krBarrelProfileGeometry ComputeProfileGeometry(double diameter, double fluteLength,
                                                        const Shape& shape);

 private:
  void ScaleShape(double factor) override;
  Shape shape_;
};

// Two profile arcs with a blend between them.
class KR_EXPORT krBarrelDProfMill : public krToolOf<krBarrelDProfMill, krTypedRevolvedTool> {
 public:
  struct Shape {
    double upperProfileRadius;
    double blendRadius;
    double lowerProfileRadius;
    double lowerProfileCenterDiameter = 0;  // twice the distance of its centre from the axis
    // Of the upper arc: counts where it exceeds the tool diameter, which it is when left out.
    std::optional<double> maximumDiameter = {};
    // Such an arc rises above the flutes instead of ending with them.
    bool profileFlag = false;
  };
  krBarrelDProfMill();
  krBarrelDProfMill(const Dimensions& dimensions, const Shape& shape);

  double GetUpperProfileRadius() const { return shape_.upperProfileRadius; }
  double GetBlendRadius() const { return shape_.blendRadius; }
  double GetLowerProfileRadius() const { return shape_.lowerProfileRadius; }
  double GetLowerProfileCenterDiameter() const { return shape_.lowerProfileCenterDiameter; }
  double GetMaximumDiameter() const { return *shape_.maximumDiameter; }
  bool GetProfileFlag() const { return shape_.profileFlag; }

  // Arcs that don't fit raise 3438, except a blend that doesn't touch both profile arcs: stored jobs may
  // hold mills with one.
  static krBarrelProfileGeometry ComputeProfileGeometry(double diameter, double fluteLength,
                                                        const Shape& shape);
  // The profile moved inwards, its heights counted from its own tip. Such a blend raises 3438 here.
  krBarrelProfileGeometry GetProfile(double shrink = 0) const;

 private:
  void ScaleShape(double factor) override;
  Shape shape_;
};

// A large ball radius as tip, with a corner towards the side.
class KR_EXPORT krBarrelLensMill : public krToolOf<krBarrelLensMill, krRoundedTool> {
 public:
  krBarrelLensMill();
  krBarrelLensMill(const Dimensions& dimensions, double cornerRadius, double convexTipRadius);
  double GetConvexTipRadius() const { return convexTipRadius_; }

 private:
  void ScaleShape(double factor) override;
  double convexTipRadius_;
};

// The same with a flat at the tip.
class KR_EXPORT krConvexTipMill : public krToolOf<krConvexTipMill, krRoundedTool> {
 public:
  struct Shape {
    double cornerRadius;
    double convexTipRadius;
    double flatnessRadius = 0;
  };
  krConvexTipMill();
  krConvexTipMill(const Dimensions& dimensions, const Shape& shape);
  double GetConvexTipRadius() const { return convexTipRadius_; }
  double GetFlatnessRadius() const { return flatnessRadius_; }

 private:
  void ScaleShape(double factor) override;
  double convexTipRadius_, flatnessRadius_;
};

}  // namespace cadcam
