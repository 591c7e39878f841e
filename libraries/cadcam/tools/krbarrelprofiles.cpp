// What the profiles of the barrel mills are computed from, and the points of their half-profiles.
#include "cadcam/toolparts/krtoolchecks.h"
#include "cadcam/tools/krbarrelmills.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Point = krTPoint2d<double>;
using mathdef::FastCos, mathdef::FastSin, mathdef::kDegToRad;

// The other leg of a right triangle, 0 where there is none. So it is where both lengths are equal but for
// rounding: the root would make a million times as much of that.
double GetClampedLeg(double hypotenuse, double leg) {
  // A leg that is longer by rounding gives a negative square and ends as 0 too. With a hypotenuse
  // of 10 and a leg shorter by 1e-14 the square is about 2e-13, below the limit of 1e-12; its root
  // would be 4e-7.
  const double longest = hypotenuse * hypotenuse, square = longest - leg * leg;
  return square <= 1e-14 * longest ? 0 : std::sqrt(square);
}

// A leg longer than the hypotenuse raises the code.
double GetLeg(double hypotenuse, double leg, int code) {
  // The slack grows with the square of the hypotenuse, so the test is the same at any scale. What
  // passes it with a slightly negative square becomes 0 in GetClampedLeg.
  RequireAtLeast(hypotenuse * hypotenuse - leg * leg, -kSlack * hypotenuse * hypotenuse, code);
  return GetClampedLeg(hypotenuse, leg);
}

// Where a circle touches a smaller one inside.
Point GetTangentPoint(const Point& centre, double radius, const Point& innerCentre, double innerRadius) {
  // The centres lie radius - innerRadius apart, so the factor stretches their distance to the full
  // radius: for 10 and 2 it turns 8 into 10. The radii must differ. An inner radius of 0 gives the
  // inner centre itself.
  return centre + (innerCentre - centre) * (radius / (radius - innerRadius));
}

}  // namespace

double krBarrelMill::GetHU() const {
  // The barrel's centre lies at D3 - R1 from the axis, so the flute end is D2 - (D3 - R1) away
  // from it across. R1 = 50, D3 = 10 and D2 = 8 give 48 across and 14 up.
  return GetClampedLeg(GetR1(), GetR1() + GetD2() - GetD3());
}

krBarrelFilletParameters krBarrelMill::ComputeFilletParameters(double toolRadius, double profileRadius,
                                                               double cornerRadius, double centreHeight) {
  const double between = profileRadius - cornerRadius;
  Require(std::abs(between) > kSlack, 2294);
  // Sine of the direction from the barrel's centre to the corner's, negative when the corner lies
  // lower. For radii 52 and 2, tool radius 10 and centre height 16 it is -14 / 50 = -0.28, the
  // cosine 0.96. The corner's centre is then (6, 2) and the tangent point (7.92, 1.44).
  const double sine = (cornerRadius - centreHeight) / between;
  // Excludes a corner centre straight above the barrel's. GetLeg below takes care of sines beyond
  // -1.
  Require(sine < 0.999999999999, 2294);
  const double cosine = GetLeg(1, sine, 2294);
  const Point barrel{toolRadius - profileRadius, centreHeight};
  const Point corner{barrel.x + between * cosine, cornerRadius};
  return {corner, barrel, {corner.x, 0}, barrel + profileRadius * Point(cosine, sine)};
}

// Advanced and tangent mills

krBarrelFilletParameters krBarrelAdvancedMill::ComputeFilletParameters(double profileRadius,
                                                                       double cornerRadius,
                                                                       double axialDistance,
                                                                       double radialDistance) {
  Require(cornerRadius >= -kSlack && axialDistance <= profileRadius + kSlack, 2295);
  const double between = profileRadius - cornerRadius;
  // Equal radii would make GetTangentPoint divide by zero.
  Require(std::abs(between) > kSlack, 2295);
  const Point barrel{radialDistance, axialDistance};
  // The leg isn't negative, so the corner lies on the outer side of the barrel's centre. Its
  // height equals its radius, which makes it touch the bottom plane.
  const Point corner{radialDistance + GetLeg(between, axialDistance - cornerRadius, 2295), cornerRadius};
  return {corner, barrel, {corner.x, 0}, GetTangentPoint(barrel, profileRadius, corner, cornerRadius)};
}

// The order matters: the axial position is computed from the radial one, and the flute end from
// both. Example with radius 50: maximum diameter 30 gives radial 15 - 50 = -35, reference diameter
// 10 gives axial 30 (leg to 5 + 35 = 40), and upper diameter 26 gives flute length 14 + 30 = 44.
krBarrelAdvancedMill::Profile krBarrelAdvancedMill::ResolveProfileDefinitions(const Shape& shape) {
  const double R = shape.profileRadius;
  Profile profile;
  // A reference into the result: what is assigned to it below fills the field.
  double& radial = profile.radialDistance;
  radial = shape.radialPosition.GetValue();
  if (shape.radialPosition.GetType() == RadialPositionDefinition::MaximumDiameter) {
    profile.maximumDiameter = radial;
    radial = profile.maximumDiameter / 2 - R;
    // A centre that is off the axis only by rounding is put onto it.
    if (std::abs(radial) <= kSlack) radial = 0;
    Require(std::isfinite(radial), 2282);
  } else {
    RequireAbove(R + radial, kSlack, 2282);
    profile.maximumDiameter = 2 * (R + radial);
  }

  double& axial = profile.axialDistance;
  axial = shape.axialPosition.GetValue();
  if (shape.axialPosition.GetType() == AxialPositionDefinition::ReferenceDiameter) {
    profile.referenceDiameter = axial;
    // Of the two heights where the arc has this diameter, the centre is set so that the bottom
    // plane cuts the lower one.
    axial = GetLeg(R, profile.referenceDiameter / 2 - radial, 2285);
  } else {
    profile.referenceDiameter = 2 * (GetLeg(R, axial, 2284) + radial);
  }

  const double fluteHeight = shape.fluteHeight.GetValue();
  if (shape.fluteHeight.GetType() == FluteHeightDefinition::FluteLength) {
    profile.fluteLength = fluteHeight;
    profile.upperDiameter = 2 * (GetLeg(R, fluteHeight - axial, 2288) + radial);
  } else {
    profile.upperDiameter = fluteHeight;
    // Takes the crossing above the centre, so a flute height given as a diameter puts the flute
    // end at or above the barrel's centre.
    profile.fluteLength = GetLeg(R, fluteHeight / 2 - radial, 2287) + axial;
  }
  return profile;
}

krBarrelArcMill::Arc krBarrelArcMill::MakeArc(double radius, double axialDistance, double radialDistance) {
  // Half the reference diameter is where the arc's outer side crosses height 0: radius 50, height
  // 30 and radial distance -35 give 40 - 35 = 5, so a diameter of 10.
  return {radius, axialDistance, radialDistance, 2 * (GetLeg(radius, axialDistance, 2284) + radialDistance)};
}

double krBarrelTangentMill::ComputeAxialDistance(double diameter, const Shape& shape) {
  const double beyondAxis = shape.profileRadius - diameter / 2;
  RequireAbove(beyondAxis, kSlack, 2298);
  // The ball's centre is on the axis at the height of its radius, and R - r from the barrel's.
  // Diameter 20, profile radius 58 and lower radius 8 give legs 48 and 14 to the hypotenuse 50, so
  // the height is 22.
  return GetLeg(shape.profileRadius - shape.lowerRadius, beyondAxis, 2297) + shape.lowerRadius;
}

// Barrel taper

namespace {

// Vanishes for the angle in degrees that the chord of the barrel and the tapered side make with each other.
double GetTaperError(double angle, double diameter, const krBarrelTaperMill::Shape& shape) {
  // From the tangent point on the lower arc out to the tool radius.
  const double across = (diameter - shape.bottomDiameter) / 2 -
                        shape.lowerRadius * FastCos((angle + shape.taperAngle) * kDegToRad);
  // The first term reduces to across / (2 R sin(angle)), the width over the length of the chord,
  // which is the sine of its lean from the axis. With 5 across, radius 50 and 30 degrees the chord
  // is 50 long and the sine 0.1. An angle of 0 would divide by zero.
  return across / (shape.profileRadius * FastSin(2 * angle * kDegToRad)) * FastSin((90 - angle) * kDegToRad) -
         FastSin(shape.taperAngle * kDegToRad);
}

double FindTaperChordAngle(double diameter, const krBarrelTaperMill::Shape& shape) {
  const auto error = [&](double angle) { return GetTaperError(angle, diameter, shape); };
  // Keeps angle and taper together at 89 degrees or less. For a taper above 88 no step is tried
  // and 3435 follows.
  const double largest = std::min(89 - shape.taperAngle, 89.0);
  // Whole degrees are tried until the error is no longer positive, which gives the bisection its
  // upper end.
  double high = 1;
  while (high <= largest && !(error(high) <= kSlack)) ++high;
  Require(high <= largest, 3435);
  // Just above 0, where the error can't be computed. The bisection takes the error to be positive
  // here without testing it.
  double low = kSlack;
  for (int i = 0; i < 1000; ++i) {
    const double middle = (high + low) * 0.5, value = error(middle);
    if (std::abs(value) <= kSlack) return middle;
    (value > 0 ? low : high) = middle;
  }
  // Reached when no middle brings the error within the slack, also when the error is NaN.
  throw krcadcamException(3435);
}

}  // namespace

krBarrelProfileGeometry krBarrelTaperMill::ComputeFilletParameters(double diameter, const Shape& shape) {
  const double R = shape.profileRadius, c = shape.lowerRadius, u = shape.upperRadius;
  const double angle = (FindTaperChordAngle(diameter, shape) + shape.taperAngle) * kDegToRad;
  // Points from the barrel's centre through the lower one to their tangent point. All three lie on
  // this line, so the arcs meet without a kink.
  const Point toCorner{FastCos(angle), -FastSin(angle)};
  krBarrelProfileGeometry result;
  result.lowerCentre = {shape.bottomDiameter / 2, c};
  result.lowerTangentPoint = result.lowerCentre + c * toCorner;
  const Point main = result.mainCentre = result.lowerCentre - (R - c) * toCorner;

  // A tool radius out of the arc's reach gives a rise of 0 here instead of an exception; the chord
  // is checked below.
  const double toSide = diameter / 2 - main.x, rise = GetClampedLeg(R, toSide);
  const Point chord = Point(diameter / 2, main.y - rise) - result.lowerTangentPoint;
  const double chordAngle = mathdef::SafeAtan2(chord.x, chord.y) / kDegToRad;
  // The search fixes only length and lean of the chord. This confirms that it ends where the arc
  // first reaches the tool radius, below the barrel's centre.
  Require(std::abs(chordAngle - shape.taperAngle) <= 1e-5, 3435);

  result.bottomPoint = {GetLeg(R, main.y, 2284) + main.x, 0};
  // The upper arc touches the side at the tool radius, hence u inside it, and the barrel from
  // within, hence R - u from its centre. R = 52, u = 2 and toSide = 50 put it 14 below that
  // centre.
  result.upperCentre = {diameter / 2 - u, main.y - GetClampedLeg(R - u, toSide - u)};
  result.upperTangentPoint = GetTangentPoint(main, R, result.upperCentre, u);
  Require(result.lowerTangentPoint.y + kSlack < result.upperTangentPoint.y, 3435);
  result.topHeight = rise + main.y;
  return result;
}

// Barrel section

krBarrelProfileGeometry krBarrelBarrSecMill::ComputeProfileGeometry(double diameter, double fluteLength,
                                                                    const Shape& shape) {
  const double R = shape.profileRadius, upper = shape.upperBlendRadius, lower = shape.lowerBlendRadius;
  const Point main{diameter / 2 - R, shape.centerHeight};
  // The centre of a blend at the given height that touches the barrel from within, on its outer
  // side.
  const auto getCentre = [&](double radius, double height) {
    return Point(GetLeg(R - radius, height - main.y, 3446) + main.x, height);
  };
  krBarrelProfileGeometry result;
  result.mainCentre = main;
  // At this height the top of the upper blend is level with the flute end; the lower blend's own
  // radius as height lets it touch the bottom plane.
  result.upperCentre = getCentre(upper, fluteLength - upper);
  Require(result.upperCentre.x + upper > kSlack && result.upperCentre.y - upper > kSlack, 3446);
  result.lowerCentre = getCentre(lower, lower);
  Require(result.lowerCentre.x + lower > kSlack, 3446);
  result.upperTangentPoint = GetTangentPoint(main, R, result.upperCentre, upper);
  result.lowerTangentPoint = GetTangentPoint(main, R, result.lowerCentre, lower);
  Require(result.lowerTangentPoint.y + kSlack < result.upperTangentPoint.y, 3446);
  result.bottomPoint = {result.lowerCentre.x, 0};
  // Where the barrel has narrowed to the shaft. Diameter 20, radius 50 and shaft 16 give 14 above
  // the centre; a shaft as wide as the tool or wider gives the centre's height.
  result.topHeight = GetClampedLeg(R, shape.shaftDiameter / 2 - main.x) + main.y;
  return result;
}

// D-profile

krBarrelProfileGeometry krBarrelDProfMill::ComputeProfileGeometry(double diameter, double fluteLength,
                                                                  const Shape& shape) {
  const double upperRadius = shape.upperProfileRadius, lowerRadius = shape.lowerProfileRadius;
  const double widest = shape.maximumDiameter.value_or(diameter);
  krBarrelProfileGeometry result;
  Point& upper = result.mainCentre;
  upper = {diameter / 2 - upperRadius, fluteLength};
  result.topHeight = fluteLength;
  if (!(widest <= diameter + kSlack)) {
    upper.x = widest / 2 - upperRadius;
    // Height between the arc's widest point and where it is back at the tool diameter. Diameter
    // 20, maximum 24 and radius 50 give 14. With flutes of 40 the flag leaves the centre at 40 and
    // the top at 54; without it they are 26 and 40.
    const double rise = GetLeg(upperRadius, diameter / 2 - upper.x, 3438);
    if (shape.profileFlag) {
      result.topHeight += rise;
    } else {
      upper.y -= rise;
    }
  }
  const Point lower = result.lowerCentre = {shape.lowerProfileCenterDiameter / 2, lowerRadius};
  result.bottomPoint = {lower.x, 0};

  // The blend's centre is the third corner of a triangle with the two others.
  const Point apart = upper - lower;
  const double n = apart.Length(), toLower = std::abs(lowerRadius - shape.blendRadius),
               toUpper = std::abs(upperRadius - shape.blendRadius);
  // With both centres in one place there is no direction to turn from.
  Require(n > kSlack, 3438);
  // The law of cosines gives the angle at the lower centre: sides 10, 6 and 8 give a cosine of
  // 0.6.
  const double turn = mathdef::SafeAcos((n * n + toLower * toLower - toUpper * toUpper) / (2 * n * toLower));
  const double cosine = FastCos(turn), sine = FastSin(turn);
  const Point direction =
      Point(apart.x * cosine - apart.y * sine, apart.y * cosine + apart.x * sine).Normalized();
  // The distance to the lower centre holds by construction. The one to the upper centre holds only
  // if the three lengths form a triangle, which GetProfile checks.
  const Point blend = result.upperCentre = lower + toLower * direction;

  // On the side away from the axis.
  const auto getTangentPoint = [&](const Point& centre, double radius, const Point& toBlend) {
    const double aside = blend.x - centre.x;
    // A blend centre nearer to the axis than the arc's flips the direction. One straight above or
    // below has no outer side, and the arc's centre is returned.
    const double side = std::abs(aside) <= kSlack * radius ? 0 : std::copysign(1, aside);
    return centre + side * radius * toBlend;
  };
  const Point low = result.lowerTangentPoint = getTangentPoint(lower, lowerRadius, direction);
  const Point high = result.upperTangentPoint =
      getTangentPoint(upper, upperRadius, (blend - upper).Normalized());
  Require(low.y + kSlack < high.y && high.y <= low.y + shape.blendRadius + kSlack &&
              high.y + kSlack < result.topHeight,
          3438);
  return result;
}

krBarrelProfileGeometry krBarrelDProfMill::GetProfile(double shrink) const {
  Shape shape = shape_;
  // Reducing a radius and its diameter together leaves the profile centres at their distance from
  // the axis, so the lower centre diameter stays as it is. The flute length loses shrink once
  // because the tip rises by it.
  for (double* radius : {&shape.upperProfileRadius, &shape.blendRadius, &shape.lowerProfileRadius}) {
    *radius -= shrink;
  }
  *shape.maximumDiameter -= 2 * shrink;
  const krBarrelProfileGeometry profile =
      ComputeProfileGeometry(GetToolDiameter() - 2 * shrink, GetFluteLength() - shrink, shape);
  for (const Point& p : {profile.lowerTangentPoint, profile.upperTangentPoint}) {
    const double gap = std::abs(Distance(p, profile.upperCentre) - shape.blendRadius);
    // The tangent points were set from the profile arcs alone, so their distance from the blend's
    // centre shows whether the blend touches both. The tolerance follows the larger profile
    // radius.
    Require(gap <= 1e-9 * std::max(shape.upperProfileRadius, shape.lowerProfileRadius), 3438);
  }
  return profile;
}

}  // namespace cadcam
