#include "collision/primitives/converttypedtool.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace cc {

namespace {

constexpr double kSlack = 1e-12;
constexpr double kPoint = 1e-5;  // the radius of a pointed tip
constexpr auto kAllSides = krCollOrigin::AllSides;
constexpr auto kSide = krCollOrigin::Side;
constexpr auto kBottom = krCollOrigin::RoundBottom;

double GetRadius(const cadcam::krTypedRevolvedTool& tool) {
  return tool.GetToolDiameter() / 2;
}

// Cylinders thinner than the tolerance are left out.
void AddShank(double radius, double from, double to, krCollOrigin origin, krPrimitiveVector& list) {
  if (to - from > list.GetTolerance().GetValue()) list.AddCylinder(radius, to - from, from, origin);
}

// The corner between the flat end and a side that it touches at a height. Without the side its whole torus
// could stick out of the tool.
void AddCorner(double outerRadius, double corner, double sideHeight, double widest, krPrimitiveVector& tip) {
  if (outerRadius <= widest + kSlack) return tip.AddSphereOrTorus(outerRadius, corner, 0);
  if (sideHeight > kSlack) tip.AddTruncatedPrimitive(outerRadius, corner, 0, {0, sideHeight}, kSide);
}

// The height and radius at which a side that leans away from the axis leaves the corner of the tip. The sine
// is that of the side's angle, negative for a side that leans towards the axis.
struct CornerEnd {
  double height, radius;
};
CornerEnd GetCornerEnd(double toolRadius, double cornerRadius, double angle) {
  if (std::abs(cornerRadius) <= kSlack) return {0, toolRadius - cornerRadius};
  return {cornerRadius * (1 - mathdef::FastSin(angle)),
          toolRadius - cornerRadius + cornerRadius * mathdef::FastCos(angle)};
}

void AddTaperedPieces(const cadcam::krTaperedTool& mill, double angle, krTypedToolPieces& pieces) {
  const double corner = mill.GetCornerRadius(), flutes = mill.GetFluteLength();
  const CornerEnd start = GetCornerEnd(GetRadius(mill), corner, angle);
  const double height = flutes - start.height;
  const double topRadius = start.radius + height * mathdef::FastTan(angle);
  const bool hasCorner = std::abs(corner) > kSlack;
  if (hasCorner) pieces.tip.AddSphereOrTorus(GetRadius(mill), corner, 0);
  pieces.cutting.AddCone(start.radius, topRadius, height, start.height, hasCorner ? kSide : kBottom);
  AddShoulder(mill, flutes, topRadius, pieces.shoulder);
}

// Above the ball of a lollipop mill the neck is a cone that reaches the shank where that begins. It goes on
// into the ball, so that none is missing when both are made smaller.
void AddNeck(const cadcam::krLolMill& mill, double ball, double neck, krTypedToolPieces& pieces) {
  const auto& shank = mill.GetShoulderDefinitionExtender();
  const double shankRadius = shank.GetShoulderDiameter() / 2, base = shank.GetShoulderBaseLength();
  const double flutes = mill.GetFluteLength(), end = mill.GetShoulderLength();
  const double junction = ball + std::sqrt(std::max(0.0, (ball - neck) * (ball + neck)));
  const double slope = base > junction ? (shankRadius - neck) / (base - junction) : 0;
  const auto getRadius = [&](double height) { return neck + slope * (height - junction); };
  double start = ball;
  if (getRadius(start) < neck / 2) start = junction - neck / 2 / slope;
  if (getRadius(start) > ball) start = junction;
  const auto addNeck = [&](double top, krPrimitiveVector& list) {
    if (top > start) list.AddCone(getRadius(start), getRadius(top), top - start, start, kSide);
  };
  if (flutes > junction) {
    const double top = std::min(flutes, base);
    addNeck(top, pieces.cutting);
    if (flutes > top) pieces.cutting.AddCylinder(shankRadius, flutes - top, top, kSide);
    AddShoulder(mill, flutes, flutes < base ? getRadius(flutes) : shankRadius, pieces.shoulder);
  } else {
    addNeck(base, pieces.shoulder);
    if (end > base) {
      pieces.shoulder.AddCylinder(shankRadius, end - base, base,
                                  pieces.shoulder.IsEmpty() ? kAllSides : kSide);
    }
  }
}

}  // namespace

void AddShoulder(const cadcam::krTypedRevolvedTool& tool, double fluteLength, double radius,
                 krPrimitiveVector& shoulder) {
  const auto& shank = tool.GetShoulderDefinitionExtender();
  const double shankRadius = shank.GetShoulderDiameter() / 2, base = shank.GetShoulderBaseLength();
  const double shortest = shoulder.GetTolerance().GetValue() + kSlack;
  double start = fluteLength;
  if (base - fluteLength > shortest && std::abs(radius - shankRadius) > kSlack) {
    shoulder.AddCone(radius, shankRadius, base - fluteLength, fluteLength, kSide);
    start = base;
  }
  // Where a wider shank sits right on the flutes its lower face is free.
  const bool hasFreeFace = shoulder.IsEmpty() && shankRadius > tool.GetUpperDiameter() / 2 + kSlack;
  const double end = tool.GetShoulderLength();
  if (end - start > shortest) {
    shoulder.AddCylinder(shankRadius, end - start, start, hasFreeFace ? kAllSides : kSide);
  }
}

void AddPieces(const cadcam::krEndMill& mill, krTypedToolPieces& pieces) {
  AddShoulder(mill, mill.GetFluteLength(), GetRadius(mill), pieces.shoulder);
  AddShank(GetRadius(mill), 0, mill.GetFluteLength(), kBottom, pieces.cutting);
}

void AddPieces(const cadcam::krBullMill& mill, krTypedToolPieces& pieces) {
  const double corner = mill.GetCornerRadius(), radius = GetRadius(mill);
  AddShoulder(mill, mill.GetFluteLength(), radius, pieces.shoulder);
  if (corner > 0) pieces.tip.AddSphereOrTorus(radius, corner, 0);
  AddShank(radius, corner, mill.GetFluteLength(), corner > 0 ? kSide : kBottom, pieces.cutting);
}

void AddPieces(const cadcam::krSpherMill& mill, krTypedToolPieces& pieces) {
  const double radius = GetRadius(mill);
  AddShoulder(mill, mill.GetFluteLength(), radius, pieces.shoulder);
  if (radius > 0) pieces.tip.AddSphere(radius, 0);
  AddShank(radius, radius, mill.GetFluteLength(), kSide, pieces.cutting);
}

void AddPieces(const cadcam::krTaperMill& mill, krTypedToolPieces& pieces) {
  AddTaperedPieces(mill, mill.GetTaperAngle() * mathdef::kDegToRad, pieces);
}

void AddPieces(const cadcam::krDoveMill& mill, krTypedToolPieces& pieces) {
  AddTaperedPieces(mill, -mill.GetTaperAngle() * mathdef::kDegToRad, pieces);
}

void AddPieces(const cadcam::krChamferMill& mill, krTypedToolPieces& pieces) {
  const double angle = mill.GetTaperAngle() * mathdef::kDegToRad, slope = mathdef::FastTan(angle);
  const double tipRadius = GetRadius(mill), outerRadius = mill.GetOutsideDiameter() / 2;
  const double flutes = mill.GetFluteLength(), coneTop = std::min((outerRadius - tipRadius) / slope, flutes);
  const double topRadius = coneTop < flutes - kSlack ? outerRadius : tipRadius + coneTop * slope;
  AddShoulder(mill, flutes, topRadius, pieces.shoulder);

  // The corner touches the bottom plane and the cone, which reaches the tool radius there.
  const bool hasCorner = mill.GetCornerRadiusType() != cadcam::krCornerRadiusType::None;
  double start = 0;
  if (hasCorner) {
    const double corner = mill.GetCornerRadius();
    start = corner * (1 - mathdef::FastSin(angle));
    const double ring = tipRadius - (corner * mathdef::FastCos(angle) - start * slope);
    AddCorner(ring + corner, corner, start, outerRadius, pieces.tip);
  }
  const double startRadius = hasCorner ? tipRadius + start * slope : std::max(tipRadius, 1e-9);
  pieces.cutting.AddCone(startRadius, tipRadius + coneTop * slope, coneTop - start, start,
                         hasCorner ? kSide : kBottom);
  if (flutes > coneTop) {
    const bool isLowest = pieces.tip.IsEmpty() && pieces.cutting.IsEmpty();
    pieces.cutting.AddCylinder(outerRadius, flutes - coneTop, coneTop, isLowest ? kBottom : kSide);
  }
}

// The flat bottom reaches to the tool radius, the corner lies outside of it.
void AddPieces(const cadcam::krFaceMill& mill, krTypedToolPieces& pieces) {
  const double corner = std::max(0.0, mill.GetCornerRadius()), outerRadius = mill.GetOutsideDiameter() / 2;
  const double rise = (90 - mill.GetTaperAngle()) * mathdef::kDegToRad, flutes = mill.GetFluteLength();
  double startRadius = GetRadius(mill), start = 0;
  if (corner > kSlack) {
    start = corner * (1 - mathdef::FastCos(rise));
    AddCorner(startRadius + corner, corner, start, outerRadius, pieces.tip);
    startRadius += corner * mathdef::FastSin(rise);
  }
  const double coneTop = start + (outerRadius - startRadius) * mathdef::FastTan(rise);
  // Without a corner the lowest piece has the free face.
  const auto getOrigin = [&] { return pieces.tip.IsEmpty() ? kBottom : kSide; };
  if (coneTop > start + kSlack) {
    pieces.tip.AddCone(startRadius, outerRadius, coneTop - start, start, getOrigin());
  }
  if (flutes - kSlack > coneTop) pieces.tip.AddCylinder(outerRadius, flutes - coneTop, coneTop, getOrigin());
  AddShoulder(mill, flutes, outerRadius, pieces.shoulder);
}

void AddPieces(const cadcam::krSlotMill& mill, krTypedToolPieces& pieces) {
  const double lower = mill.GetCornerRadius(), upper = mill.GetUpperCornerRadius(), radius = GetRadius(mill);
  const double flutes = mill.GetFluteLength(), straight = flutes - (lower + upper);
  const auto& shank = mill.GetShoulderDefinitionExtender();
  AddShoulder(mill, flutes, shank.GetShoulderDiameter() / 2, pieces.shoulder);
  if (straight < -kSlack) throw misc::krException(7003, L"tool is defined wrong");

  const bool hasLower = lower > kSlack, hasUpper = upper > kSlack;
  const krCollOrigin freeFaces =
      hasLower ? (hasUpper ? kSide : krCollOrigin::RoundTop) : (hasUpper ? kBottom : krCollOrigin::RoundEnds);
  AddShank(radius, lower, lower + straight, freeFaces, pieces.cutting);
  // Half of each torus: the other half could stick out of a thin disc.
  if (hasLower) pieces.tip.AddTruncatedPrimitive(radius, lower, 0, {0, lower}, kSide);
  if (hasUpper) {
    pieces.cutting.AddTruncatedPrimitive(radius, upper, lower + straight, {upper, 2 * upper}, kSide);
  }
}

void AddPieces(const cadcam::krLolMill& mill, krTypedToolPieces& pieces) {
  const double ball = mill.GetCornerRadius(), neck = mill.GetUpperDiameter() / 2;
  const double flutes = mill.GetFluteLength(),
               base = mill.GetShoulderDefinitionExtender().GetShoulderBaseLength();
  const auto isSame = [](double a, double b) { return std::abs(a - b) <= kSlack; };
  if (mill.HasShoulderExtension() && !(isSame(flutes, base) && isSame(mill.GetShoulderLength(), base))) {
    AddNeck(mill, ball, neck, pieces);
  } else {
    AddShoulder(mill, flutes, neck, pieces.shoulder);
    if (flutes > ball) pieces.cutting.AddCylinder(neck, flutes - ball, ball, kSide);
  }
  if (ball > 0) pieces.tip.AddSphere(ball, 0);
}

void AddPieces(const cadcam::krThreadTapTool& tap, krTypedToolPieces& pieces) {
  AddShoulder(tap, tap.GetFluteLength(), GetRadius(tap), pieces.shoulder);
  AddShank(tap.GetPitchLength() / 2 + GetRadius(tap), 0, tap.GetFluteLength(), kBottom, pieces.cutting);
}

void AddPieces(const cadcam::krDrill& drill, krTypedToolPieces& pieces) {
  const double radius = GetRadius(drill), flutes = drill.GetFluteLength();
  AddShoulder(drill, flutes, radius, pieces.shoulder);
  const double tip = radius / mathdef::FastTan(drill.GetTipAngle() / 2 * mathdef::kDegToRad);
  if (std::abs(tip) > kSlack) pieces.cutting.AddCone(kPoint, radius, tip, 0, kBottom);
  pieces.cutting.AddCylinder(radius, flutes - tip, tip, pieces.cutting.IsEmpty() ? kBottom : kSide);
}

void AddPieces(const cadcam::krCtrDrill& drill, krTypedToolPieces& pieces) {
  const double radius = GetRadius(drill), pilot = drill.GetTipDiameter() / 2, flutes = drill.GetFluteLength();
  const auto getHeight = [](double width, double angle) {
    return width / mathdef::FastTan(angle / 2 * mathdef::kDegToRad);
  };
  AddShoulder(drill, flutes, radius, pieces.shoulder);
  const double tip = getHeight(pilot, drill.GetTipAngle()), pilotTop = drill.GetTipLength();
  const double cone = getHeight(radius - pilot, drill.GetShoulderAngle()), coneTop = pilotTop + cone;
  if (std::abs(tip) > kSlack) pieces.cutting.AddCone(kPoint, pilot, tip, 0, kBottom);
  pieces.cutting.AddCylinder(pilot, pilotTop - tip, tip, pieces.cutting.IsEmpty() ? kBottom : kSide);
  if (std::abs(cone) > kSlack) pieces.cutting.AddCone(pilot, radius, cone, pilotTop, kSide);
  pieces.cutting.AddCylinder(radius, flutes - coneTop, coneTop, kSide);
}

void AddPieces(const cadcam::krReamer& reamer, krTypedToolPieces& pieces) {
  const double radius = GetRadius(reamer), flutes = reamer.GetFluteLength();
  AddShoulder(reamer, flutes, reamer.GetShoulderDefinitionExtender().GetShoulderDiameter() / 2,
              pieces.shoulder);
  const double chamfer = reamer.GetChamferFactor() * radius;
  pieces.cutting.AddCone(std::max(radius - chamfer, 1e-9), radius, chamfer, 0, kBottom);
  pieces.cutting.AddCylinder(radius, flutes - chamfer, chamfer, pieces.cutting.IsEmpty() ? kBottom : kSide);
}

}  // namespace cc
