/*
 * Builds barrel-shaped milling tools from their dimensions and shape and refuses arcs that don't
 * fit together. The constructors complete the dimensions first, because the base class needs
 * diameter, flute length and shoulder before the body can check the profile. ScaleShape multiplies
 * the lengths that a class stores itself. Where some lengths follow from others, Scale also calls
 * ResolveAgain, which runs the constructor once more on the converted input.
 */
#include "cadcam/tools/krbarrelmills.h"

#include "cadcam/toolparts/krtoolchecks.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using mathdef::FastTan, mathdef::kDegToRad;

using Dimensions = krTypedRevolvedTool::Dimensions;
using Arbor = std::vector<krTPoint2d<double>>;

Arbor MakeArbor() {
  return {{5, 0}, {5, 20}, {6, 30}};
}

// Flutes that are too short for the profile go up to that height.
Dimensions WithFlutesTo(Dimensions dimensions, double height) {
  dimensions.fluteLength = std::max(dimensions.fluteLength, height);
  return dimensions;
}

}  // namespace

// Barrel

krBarrelMill::krBarrelMill() : krBarrelMill(MakeDefaults(20, 18, 30, MakeArbor()), {10, 0.1, 12}) {}
krBarrelMill::krBarrelMill(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(dimensions.WithShoulder(shape.upperDiameter, dimensions.fluteLength), shape.cornerRadius),
      upperDiameter_(shape.upperDiameter),
      profileRadius_(shape.profileRadius) {
  Construct(2167, [&] {
    const double R = profileRadius_, c = GetCornerRadius();
    RequireAtLeast(upperDiameter_, kLengthSlack, 2309);
    Require(GetH1() >= kLengthSlack, 2310);
    Require(upperDiameter_ - GetToolDiameter() <= kLengthSlack, 2312);
    // The error of a sum grows with its terms, so the slack grows with R: for R = 500 it is 500
    // times kSlack, below 1 it stays at kSlack.
    const double rounding = kSlack * std::max(1.0, R);
    Require(R + GetD2() - GetD3() <= R + rounding, 2313);
    const double centreHeight = GetHL();
    Require(centreHeight >= kLengthSlack && R - centreHeight >= kLengthSlack, 2313);
    Require(std::isfinite(c) && c <= R, 2314);
    // The corner's centre lies at height c and R - c from the barrel's centre, so these are a leg
    // and the hypotenuse of a right triangle. With R = 12, c = 2 and a centre height of 8 they are
    // 6 and 10, and the centres are 8 apart sideways.
    const double rise = centreHeight - c, between = R - c;
    // The leg must not be longer than the hypotenuse, or the corner can't touch the barrel. The
    // max below then just absorbs rounding before the root.
    Require(c <= centreHeight + rounding && rise <= between + rounding, 2315);
    // The corner's centre must not lie beyond the axis.
    Require(R - std::sqrt(std::max(between * between - rise * rise, 0.0)) <= GetD3() + rounding, 2315);
    Require(GetD3() - R <= GetD2() + rounding, 2315);
    ValidateDiameterNotZero();
    RequireAtLeast(c, -kLengthSlack, 2163);
    ApplyCornerRadiusType();
  });
}

void krBarrelMill::ScaleShape(double factor) {
  // The base class doesn't know the two lengths below, which would keep their old numbers without
  // their own multiplication.
  krRoundedTool::ScaleShape(factor);
  upperDiameter_ *= factor;
  profileRadius_ *= factor;
}

// Barrels with a known centre

void krBarrelArcMill::ValidateTangentProfile() const {
  // Called at the end of the tangent mills' constructors, when the arc is in place. The reference
  // diameter must lie above zero and below the tool diameter, each by more than kSlack.
  const double diameter = GetToolDiameter(), R = GetProfileRadius(), c = GetCornerRadius();
  Require(2 * c <= diameter + kSlack, 2297);
  Require(diameter <= 2 * R + kSlack, 2298);
  Require(GetReferenceDiameter() < diameter - kSlack, 2281);
  const krBarrelFilletParameters fillet =
      krBarrelAdvancedMill::ComputeFilletParameters(R, c, GetAxialDistance(), GetRadialDistance());
  // The tip is a ball.
  Require(std::abs(fillet.cornerCentre.x) <= kLengthSlack, 2299);
  Require(c > kLengthSlack, 2296);
  Require(GetReferenceDiameter() > kSlack, 2280);
}

void krBarrelArcMill::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  // The four lengths describe one arc and must change together, or its centre would no longer
  // match its radius.
  for (double* length : {&arc_.radius, &arc_.axialDistance, &arc_.radialDistance, &arc_.referenceDiameter}) {
    *length *= factor;
  }
}

namespace {

// What follows from other lengths of a mill is worked out again after a change of units. Multiplied, it would
// have other last bits than in the mill that comes back from a file, which only gets those others.
template <class Mill>
void ResolveAgain(Mill& mill, krTool::Units units, const typename Mill::Shape& shape) {
  const krShoulderDefinitionExtender& shank = mill.GetShoulderDefinitionExtender();
  try {
    // Takes the stored flute and shoulder lengths, already multiplied, as input and lets the
    // constructor derive the rest from them.
    const Mill resolved({units, mill.GetToolDiameter(), mill.GetStoredFluteLength(),
                         mill.GetStoredShoulderLength(), mill.GetHolder(), mill.GetArbor(), shank},
                        shape);
    // The diameter of a mill without arguments doesn't follow from its shank, nor does a shoulder that was
    // set afterwards follow from its cone.
    const auto isSame = [](double a, double b) { return std::abs(a - b) <= kLengthSlack; };
    // The new mill is taken over only if both lengths agree with the multiplied ones. A larger
    // difference means that they were set independently and would be lost.
    if (isSame(resolved.GetToolDiameter(), mill.GetToolDiameter()) &&
        isSame(resolved.GetShoulderDefinitionExtender().GetShoulderBaseLength(),
               shank.GetShoulderBaseLength()))
      mill = resolved;
  } catch (const misc::krException&) {
    // Rounding has parted arcs that just fitted: the mill stays as it was multiplied.
  }
}

}  // namespace

// Advanced barrel

namespace {

using Advanced = krBarrelAdvancedMill;

Dimensions Complete(Dimensions dimensions, const Advanced::Profile& profile) {
  // A diameter or flute length that came in is overwritten, since both follow from the resolved
  // profile.
  dimensions.diameter = profile.maximumDiameter;
  dimensions.fluteLength = profile.fluteLength;
  return dimensions.WithShoulder(profile.upperDiameter, profile.fluteLength);
}

// The definitions become lengths of the tool.
Advanced::Shape InUnits(Advanced::Shape shape, Advanced::Units units) {
  // Works on its own copy, so the caller's definitions keep their units. The profile and corner
  // radii carry no unit and are taken to be in the tool's already.
  shape.fluteHeight.ChangeUnits(units);
  shape.axialPosition.ChangeUnits(units);
  shape.radialPosition.ChangeUnits(units);
  return shape;
}

// The largest corner has its centre on the axis, or below the barrel's centre where that is on this side of
// the axis.
double GetFullCornerRadius(double profileRadius, const Advanced::Profile& profile) {
  const double axial = profile.axialDistance, radial = profile.radialDistance;
  // The corner's centre is c high and R - c from the barrel's centre, so c - axial = R - c if they
  // lie on one vertical. For R = 12 and an axial distance of 8 that gives c = 10, with the centres
  // 2 apart.
  if (radial > kSlack) return (profileRadius + axial) / 2;
  // Solves radial^2 + (axial - c)^2 = (R - c)^2 for c, with the corner's centre on the axis. For R
  // = 10, axial 9 and radial -3 it is (81 + 9 - 100) / -2 = 5, a triangle of 3, 4 and 5.
  return (axial * axial + radial * radial - profileRadius * profileRadius) / (2 * (axial - profileRadius));
}

}  // namespace

// With radius 12 and the centre 2 beyond the axis, the flutes end at 18 with the upper diameter 10.
Advanced::FluteHeightDefinition::FluteHeightDefinition()
    : ProfileDefinition(UpperDiameter, 10, Units::Metric) {}
// The upper diameter 10 lies 5 + 2 = 7 from the barrel's centre, so the centre is at 18 -
// sqrt(12^2 - 7^2) = 8.2532.
Advanced::AxialPositionDefinition::AxialPositionDefinition()
    : ProfileDefinition(AxialDistance, 8.253205655191037, Units::Metric) {}
Advanced::RadialPositionDefinition::RadialPositionDefinition()
    : ProfileDefinition(RadialDistance, -2, Units::Metric) {}

Advanced::FluteHeightDefinition::FluteHeightDefinition(uint32_t type, double value, Units units)
    : ProfileDefinition(type, value, units) {
  Require(type <= FluteLength, 2289);
  RequirePositive(value, 2290);
}
Advanced::AxialPositionDefinition::AxialPositionDefinition(uint32_t type, double value, Units units)
    : ProfileDefinition(type, value, units) {
  // The types are plain numbers, and ReferenceDiameter is the highest one allowed here.
  Require(type <= ReferenceDiameter, 2286);
  RequireAtLeast(value, -kSlack, 2291);
}
Advanced::RadialPositionDefinition::RadialPositionDefinition(uint32_t type, double value, Units units)
    : ProfileDefinition(type, value, units) {
  // The value isn't limited, because a radial distance may be negative: -2 puts the centre beyond
  // the axis.
  Require(type <= MaximumDiameter, 2283);
}

krBarrelAdvancedMill::krBarrelAdvancedMill()
    : krBarrelAdvancedMill(MakeDefaults(0, 0, 30, MakeArbor()), {.profileRadius = 12, .cornerRadius = 0.1}) {}
krBarrelAdvancedMill::krBarrelAdvancedMill(const Dimensions& dimensions, const Shape& shape)
    : krBarrelAdvancedMill(dimensions, InUnits(shape, dimensions.units),
                           ResolveProfileDefinitions(InUnits(shape, dimensions.units))) {}
// Gets the profile already resolved, because the base class needs diameter, flute length and arc
// before this class has members to compute them from.
krBarrelAdvancedMill::krBarrelAdvancedMill(const Dimensions& dimensions, const Shape& shape,
                                           const Profile& profile)
    : krToolOf(
          Complete(dimensions, profile),
          Arc{shape.profileRadius, profile.axialDistance, profile.radialDistance, profile.referenceDiameter},
          shape.cornerRadius, shape.cornerRadiusType),
      upperDiameter_(profile.upperDiameter),
      fluteHeight_(shape.fluteHeight),
      axialPosition_(shape.axialPosition),
      radialPosition_(shape.radialPosition) {
  Construct(2167, [&] {
    const double fullRadius = GetFullCornerRadius(shape.profileRadius, profile);
    // Has to come before the corner radius is read, so that the checks below see the radius that
    // is finally used.
    ApplyCornerRadiusType(fullRadius);
    const double c = GetCornerRadius(), widest = profile.maximumDiameter;
    Require(profile.upperDiameter <= widest + kSlack, 2312);
    // If the axial distance equals the profile radius, the full radius may come from a division by
    // zero. A corner radius taken from it is then not finite and is refused here.
    Require(std::isfinite(c) && c <= fullRadius + kSlack, 2293);
    Require(profile.referenceDiameter < widest - kSlack, 2281);
    const krBarrelFilletParameters fillet =
        ComputeFilletParameters(shape.profileRadius, c, profile.axialDistance, profile.radialDistance);
    // Corner and barrel have to meet within the flutes: no further out than the widest diameter
    // and no higher than the flute length.
    Require(fillet.tangentPoint.x <= widest / 2 + kSlack, 2315);
    Require(fillet.tangentPoint.y <= profile.fluteLength + kSlack, 2315);
    Require(profile.upperDiameter >= -kLengthSlack, 2164);
    ValidateDiameterNotZero();
    Require(profile.referenceDiameter > kSlack, 2280);
  });
}

void krBarrelAdvancedMill::Scale(Units units, const double& factor) {
  krToolOf::Scale(units, factor);
  // The definitions are of three classes, so the list names their common base.
  for (ProfileDefinition* definition :
       std::initializer_list<ProfileDefinition*>{&fluteHeight_, &axialPosition_, &radialPosition_}) {
    definition->ChangeUnits(units, factor == 1.0);
  }
  if (factor == 1.0 || units == GetUnits()) return;  // the definitions only follow the units
  ResolveAgain(*this, units,
               {GetProfileRadius(), GetCornerRadius(), GetCornerRadiusType(), fluteHeight_, axialPosition_,
                radialPosition_});
}

void krBarrelAdvancedMill::ScaleShape(double factor) {
  // The three definitions are left out here because they carry their own units and Scale converts
  // them.
  krBarrelArcMill::ScaleShape(factor);
  upperDiameter_ *= factor;
}

// Tangent barrel

krBarrelTangentMill::krBarrelTangentMill()
    : krBarrelTangentMill(MakeDefaults(20, 0, 30, MakeArbor()), {12, 0.1}) {}
// The arc's centre lies at half the diameter minus R, which makes the barrel widest exactly at the
// tool diameter: 10 - 12 = -2 by default. The flutes reach at least up to that centre.
krBarrelTangentMill::krBarrelTangentMill(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(WithFlutesTo(dimensions, ComputeAxialDistance(dimensions.diameter, shape)),
               MakeArc(shape.profileRadius, ComputeAxialDistance(dimensions.diameter, shape),
                       dimensions.diameter / 2 - shape.profileRadius),
               shape.lowerRadius) {
  ValidateTangentProfile();
}

void krBarrelTangentMill::Scale(Units units, const double& factor) {
  krToolOf::Scale(units, factor);
  // A factor of 1 leaves the numbers as they are, so there is nothing to work out again.
  if (factor != 1.0) ResolveAgain(*this, units, {GetProfileRadius(), GetLowerRadius()});
}

krBarrelTangentMillConicalShaft::krBarrelTangentMillConicalShaft()
    : krBarrelTangentMillConicalShaft({8, 12, 0.1, 10}, [] {
        // This goes straight to the constructor for completed dimensions, so the diameter stays
        // 20. Derived from the cone it would be 17.19.
        const Dimensions dimensions = MakeDefaults(20, 0, 30, MakeArbor());
        const double height = krBarrelTangentMill::ComputeAxialDistance(20, {12, 0.1});
        return WithFlutesTo(dimensions, height).WithShoulder(20, height);
      }()) {}
krBarrelTangentMillConicalShaft::krBarrelTangentMillConicalShaft(const Dimensions& dimensions,
                                                                 const Shape& shape)
    : krBarrelTangentMillConicalShaft(shape, CompleteDiameter(dimensions, shape)) {}
krBarrelTangentMillConicalShaft::krBarrelTangentMillConicalShaft(const Shape& shape,
                                                                 const Dimensions& completed)
    : krToolOf(completed, MakeConicalArc(completed, shape), shape.lowerRadius),
      taperAngle_(shape.taperAngle),
      coneLength_(shape.coneLength) {
  const double radius = GetToolDiameter() / 2, R = GetProfileRadius();
  // Distance from the barrel's centre to the tool's side when the centre lies beyond the axis. The
  // root gives how far below the centre the arc reaches that side, and the cone starts there. By
  // default 2 + 10 equals R, so the cone starts at the centre's height.
  const double toSide = std::abs(GetRadialDistance()) + radius;
  tangentMillFluteLength_ = GetAxialDistance() - std::sqrt(std::max(R * R - toSide * toSide, 0.0));
  const double coneTop = tangentMillFluteLength_ + coneLength_;
  // The cone must begin no later than the flutes allow and end within the shoulder: its top may
  // lie neither below the flutes' end nor above the shoulder's.
  Require(GetStoredFluteLength() <= coneTop && coneTop <= GetStoredShoulderLength(), 2295);
  SetShoulderBaseLength(coneTop);
  ValidateTangentProfile();
}

krTypedRevolvedTool::Dimensions krBarrelTangentMillConicalShaft::CompleteDiameter(Dimensions dimensions,
                                                                                  const Shape& shape) {
  Require(dimensions.shoulder.has_value(), 2185);
  // The shank may be in another unit, so it is converted before its diameter is combined with the
  // cone length.
  dimensions.shoulder->ChangeUnits(dimensions.units);
  // The tool diameter is that of the cone's lower end. A shank of 20 with a cone of 8 degrees and
  // length 10 leaves 20 - 2 * 0.1405 * 10 = 17.19.
  dimensions.diameter = dimensions.shoulder->GetShoulderDiameter() -
                        2 * FastTan(shape.taperAngle * kDegToRad) * shape.coneLength;
  return WithFlutesTo(dimensions, krBarrelTangentMill::ComputeAxialDistance(
                                      dimensions.diameter, {shape.profileRadius, shape.lowerRadius}));
}

// The barrel touches the lower end of the cone.
krBarrelArcMill::Arc krBarrelTangentMillConicalShaft::MakeConicalArc(const Dimensions& dimensions,
                                                                     const Shape& shape) {
  const double R = shape.profileRadius, c = shape.lowerRadius, radius = dimensions.diameter / 2;
  // Runs along the cone's side from its lower end to its top. The y of its unit vector is the
  // cosine of the taper, which tells how far the touching point lies sideways from the barrel's
  // centre: R times that.
  const krTPoint2d<double> cone{dimensions.shoulder->GetShoulderDiameter() / 2 - radius, shape.coneLength};
  const double radial = radius - R * cone.Normalized().y;
  // The tip's centre is on the axis at height c and R - c from the barrel's centre, so the height
  // follows from a right triangle. This is what ValidateTangentProfile checks as a ball tip. With
  // R = 12, c = 0.1 and radial -2 it is sqrt(11.9^2 - 4) + 0.1 = 11.83.
  return MakeArc(R, std::sqrt(std::max((R - c) * (R - c) - radial * radial, 0.0)) + c, radial);
}

void krBarrelTangentMillConicalShaft::Scale(Units units, const double& factor) {
  krToolOf::Scale(units, factor);
  // The taper is an angle and goes in unchanged, while the other values are read back after the
  // multiplication.
  if (factor != 1.0)
    ResolveAgain(*this, units, {taperAngle_, GetProfileRadius(), GetLowerRadius(), coneLength_});
}

void krBarrelTangentMillConicalShaft::ScaleShape(double factor) {
  krBarrelArcMill::ScaleShape(factor);
  coneLength_ *= factor;
  tangentMillFluteLength_ *= factor;
}

// Barrel taper

krBarrelTaperMill::krBarrelTaperMill()
    : krBarrelTaperMill(MakeDefaults(16, 0, 30, MakeArbor()), {20, 4, 500, 8}) {}
krBarrelTaperMill::krBarrelTaperMill(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(WithFlutesTo(dimensions, GetMinimumFluteLength(dimensions.diameter, shape))), shape_(shape) {
  const double diameter = GetToolDiameter(), R = shape.profileRadius;
  const krBarrelProfileGeometry profile = ComputeFilletParameters(diameter, shape);
  Require(2 * profile.bottomPoint.x < diameter - kSlack, 2281);
  Require(profile.mainCentre.y - kSlack <= R, 2284);
  // The main arc's outermost point, its centre plus R, must reach the tool's radius, or the
  // profile would never get as wide as the diameter.
  Require(diameter / 2 - kSlack <= R + profile.mainCentre.x, 2312);
}

double krBarrelTaperMill::GetMinimumFluteLength(double diameter, const Shape& shape) {
  RequireAbove(diameter, kLengthSlack, 2309);
  // Both limits belong to the range. An upper radius or bottom diameter of zero passes the checks
  // below, while lower and profile radius must be above zero.
  Require(shape.taperAngle >= 0.1 && shape.taperAngle <= 89, 2122);
  RequireAbove(shape.lowerRadius, kLengthSlack, 2296);
  RequireAbove(shape.profileRadius, kLengthSlack, 2166);
  RequireAtLeast(shape.upperRadius, -kLengthSlack, 3433);
  RequireAtLeast(shape.bottomDiameter, -kLengthSlack, 3437);
  Require(2 * shape.lowerRadius < diameter - kSlack, 2297);
  Require(diameter < 2 * shape.profileRadius - kSlack, 2298);
  Require(2 * shape.upperRadius <= diameter + kSlack, 3436);
  // The flutes have to reach up to the centre of the upper arc. The geometry is computed last, on
  // values that have passed the checks.
  return ComputeFilletParameters(diameter, shape).upperCentre.y;
}

void krBarrelTaperMill::ScaleShape(double factor) {
  // The taper angle is the one value of the shape that isn't listed, because it doesn't depend on
  // the unit.
  for (double* length :
       {&shape_.lowerRadius, &shape_.profileRadius, &shape_.upperRadius, &shape_.bottomDiameter}) {
    *length *= factor;
  }
}

// Barrel section

krBarrelBarrSecMill::krBarrelBarrSecMill()
    : krBarrelBarrSecMill(MakeDefaults(20, 9.5, 60, MakeArbor()), {16, 0.8, 20, 0.8, 7.25}) {}
krBarrelBarrSecMill::krBarrelBarrSecMill(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(dimensions.WithShoulder(shape.shaftDiameter, dimensions.shoulderLength)), shape_(shape) {
  const double R = shape.profileRadius, F = dimensions.fluteLength, diameter = GetToolDiameter();
  RequireAbove(shape.shaftDiameter, kLengthSlack, 3457);
  RequireAbove(shape.upperBlendRadius, kLengthSlack, 3447);
  RequireAbove(R, kLengthSlack, 3448);
  RequireAbove(shape.lowerBlendRadius, kLengthSlack, 3449);
  RequireAbove(shape.centerHeight, kLengthSlack, 3450);
  // Limits of this kind are strict by kSlack: equal values are refused, as a blend as large as the
  // barrel would leave no distance between their centres.
  Require(shape.upperBlendRadius < F - kSlack, 3451);
  Require(shape.upperBlendRadius < R - kSlack, 3452);
  Require(shape.centerHeight < F - kSlack, 3453);
  Require(shape.lowerBlendRadius < R - kSlack, 3454);
  Require(shape.lowerBlendRadius < F - kSlack, 3455);
  Require(diameter / 2 + kSlack < R, 3456);
  Require(shape.centerHeight + kSlack < R, 2284);
  Require(shape.shaftDiameter + kSlack < diameter, 3458);
  // The result isn't kept, but an exception from this call still stops the construction.
  ComputeProfileGeometry(diameter, F, shape);
}

void krBarrelBarrSecMill::ScaleShape(double factor) {
  for (double* length : {&shape_.shaftDiameter, &shape_.upperBlendRadius, &shape_.profileRadius,
                         &shape_.lowerBlendRadius, &shape_.centerHeight}) {
    *length *= factor;
  }
}

// D-profile

krBarrelDProfMill::krBarrelDProfMill()
    : krBarrelDProfMill(MakeDefaults(20, 10, 60, MakeArbor()).WithShoulder(20, 60), {20, 1.9, 20}) {}
krBarrelDProfMill::krBarrelDProfMill(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(dimensions), shape_(shape) {
  RequireAbove(shape.upperProfileRadius, kLengthSlack, 3439);
  RequireAbove(shape.blendRadius, kLengthSlack, 3440);
  RequireAbove(shape.lowerProfileRadius, kLengthSlack, 3441);
  // Filled in before the geometry uses it. From here on the optional holds a value, which
  // ScaleShape relies on when it takes the address of its content.
  shape_.maximumDiameter = shape.maximumDiameter.value_or(GetToolDiameter());
  ComputeProfileGeometry(GetToolDiameter(), dimensions.fluteLength, shape_);
}

void krBarrelDProfMill::ScaleShape(double factor) {
  for (double* length : {&shape_.upperProfileRadius, &shape_.blendRadius, &shape_.lowerProfileRadius,
                         &shape_.lowerProfileCenterDiameter, &*shape_.maximumDiameter}) {
    *length *= factor;
  }
}

// Ball tips of large radius

krBarrelLensMill::krBarrelLensMill() : krBarrelLensMill(MakeDefaults(10, 20, 40, {{5, 0}, {6, 10}}), 1, 10) {}
krBarrelLensMill::krBarrelLensMill(const Dimensions& dimensions, double cornerRadius, double convexTipRadius)
    : krToolOf(dimensions, cornerRadius), convexTipRadius_(convexTipRadius) {
  Construct(3430, [&] {
    const double radius = GetToolDiameter() / 2;
    RequireAtLeast(cornerRadius, -kLengthSlack, 2163);
    Require(radius - cornerRadius > kSlack, 3431);
    // An arc with a radius smaller than the tool's couldn't span the tip from the axis to the
    // side.
    RequireAtLeast(convexTipRadius, radius - kSlack, 3432);
    ValidateDiameterNotZero();
    ApplyCornerRadiusType();
  });
}

void krBarrelLensMill::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  convexTipRadius_ *= factor;
}

krConvexTipMill::krConvexTipMill() : krConvexTipMill(MakeDefaults(10, 20, 40, {{5, 0}, {6, 10}}), {1, 10}) {}
krConvexTipMill::krConvexTipMill(const Dimensions& dimensions, const Shape& shape)
    : krToolOf(dimensions, shape.cornerRadius),
      convexTipRadius_(shape.convexTipRadius),
      flatnessRadius_(shape.flatnessRadius) {
  Construct(2421, [&] {
    const double radius = GetToolDiameter() / 2;
    RequireAtLeast(shape.cornerRadius, -kLengthSlack, 2163);
    RequireAtLeast(flatnessRadius_, -kLengthSlack, 2235);
    // The flat middle and the corner must leave room for the arc between them: with a tool radius
    // of 5 and a corner of 1 the flat must stay below 4.
    Require(flatnessRadius_ + kSlack < radius - shape.cornerRadius, 2234);
    // The arc begins at the edge of the flat, so it has to span only what is left: a flat of 2 on
    // a tool radius of 5 asks for at least 3.
    RequireAtLeast(convexTipRadius_, radius - flatnessRadius_ - kSlack, 2422);
    ValidateDiameterNotZero();
    ApplyCornerRadiusType();
  });
}

void krConvexTipMill::ScaleShape(double factor) {
  krRoundedTool::ScaleShape(factor);
  convexTipRadius_ *= factor;
  flatnessRadius_ *= factor;
}

}  // namespace cadcam
