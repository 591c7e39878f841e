/*
 * Splits mills, drills, taps and reamers into cones, cylinders and corner pieces that are stacked
 * along the axis, with height 0 at the lowest point of the tool. An AddPieces overload reads the
 * dimensions of its kind, works out the heights at which the outline changes, and sorts the pieces
 * into the tip, cutting and shoulder lists. The radius and height at which one piece ends are
 * where the next begins, so a change to one formula must be carried through to the pieces above
 * it. AddShoulder usually closes the stack, from the end of the flutes or the tip up to the
 * shoulder length.
 */
#include "collision/primitives/converttypedtool.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace cc {

namespace {

constexpr double kPoint = 1e-5;  // the radius of a pointed tip

// Cylinders thinner than the tolerance are left out.
void AddShank(double radius, double from, double to, krPrimitiveVector& list) {
  // Negative lengths fall out here too, so callers may pass flutes that end below the corner
  // without checking first.
  if (to - from > list.GetTolerance().GetValue()) list.AddCylinder(radius, to - from, from, kSide);
}

// The corner between the flat end and a side that it touches at a height.
void AddCorner(double outerRadius, double corner, double sideHeight, krPrimitiveVector& tip) {
  // A corner of no size is a sharp edge and needs no piece; the side then starts at the bottom.
  if (corner <= kSlack || sideHeight <= kSlack) return;
  // The range keeps only the lowest part of the full ring, from its bottom up to the height where
  // the side takes over.
  tip.AddTruncatedPrimitive(outerRadius, corner, 0, {0, sideHeight}, kSide);
}

// The height and radius at which a side that leans away from the axis leaves the corner of the tip. The sine
// is that of the side's angle, negative for a side that leans towards the axis.
struct CornerEnd {
  double height, radius;
};
// The corner's centre lies one corner radius inside the tool radius and as far above the bottom;
// the side touches the circle at right angles to its own direction. With tool radius 5, corner 1
// and 30 degrees the height is 1 - 0.5 = 0.5 and the radius 4 + 0.866 = 4.866. With -30 degrees
// the height is 1.5 and the radius the same.
CornerEnd GetCornerEnd(double toolRadius, double cornerRadius, double angle) {
  if (std::abs(cornerRadius) <= kSlack) return {0, toolRadius - cornerRadius};
  return {cornerRadius * (1 - mathdef::FastSin(angle)),
          toolRadius - cornerRadius + cornerRadius * mathdef::FastCos(angle)};
}

// All below the shoulder. Returns where that begins.
CornerEnd AddTaperedPieces(const cadcam::krTaperedTool& mill, double angle, krTypedToolPieces& pieces) {
  const double corner = mill.GetCornerRadius(), flutes = mill.GetFluteLength();
  const CornerEnd start = GetCornerEnd(GetRadius(mill), corner, angle);
  // Flutes that end below the touching point would give a negative height; the cone gets height 0
  // instead and the shoulder begins at the end of the corner.
  const double height = std::max(0.0, flutes - start.height);
  const double topRadius = start.radius + height * mathdef::FastTan(angle);
  AddCorner(GetRadius(mill), corner, start.height, pieces.tip);
  pieces.cutting.AddCone(start.radius, topRadius, height, start.height, kSide);
  return {start.height + height, topRadius};
}

// Above the ball of a lollipop mill the neck is a cone that reaches the shank where that begins. It goes on
// into the ball, so that none is missing when both are made smaller.
void AddNeck(const cadcam::krLolMill& mill, double junction, krTypedToolPieces& pieces) {
  // The neck's radius is a straight line over the height: the neck radius at the junction with the
  // ball, the shank radius at the base. For ball 5, neck 3, junction 9, shank radius 6 and base 39
  // the slope is 3 / 30 = 0.1, so at the ball's centre, height 5, the neck has radius 2.6.
  const double ball = mill.GetCornerRadius(), neck = mill.GetUpperDiameter() / 2;
  const auto& shank = mill.GetShoulderDefinitionExtender();
  const double shankRadius = shank.GetShoulderDiameter() / 2;
  const double base = std::max(shank.GetShoulderBaseLength(), junction);
  const double flutes = mill.GetFluteLength(), end = mill.GetShoulderLength();
  // A base at or below the junction was raised to it above, which leaves no length to lean over;
  // slope 0 avoids dividing by zero.
  const double slope = base > junction ? (shankRadius - neck) / (base - junction) : 0;
  const auto getRadius = [&](double height) { return neck + slope * (height - junction); };
  double start = ball;
  // A steep neck would shrink to nothing on its way down into the ball, so it starts where half of
  // the neck radius is left. With neck 3, junction 9 and slope 0.5 the radius at height 5 would be
  // 1, and the start moves up to 9 - 1.5 / 0.5 = 6.
  if (getRadius(start) < neck / 2) start = junction - neck / 2 / slope;
  // A shank thinner than the neck makes the cone widen downwards. Where it would stick out of the
  // ball at the start, it begins at the junction instead.
  if (getRadius(start) > ball) start = junction;
  const auto addNeck = [&](double top, krPrimitiveVector& list) {
    if (top > start) list.AddCone(getRadius(start), getRadius(top), top - start, start, kSide);
  };
  // Flutes that reach past the junction split the neck: what lies below their end cuts, the rest
  // belongs to the shoulder. AddShoulder carries the same cone on, as it gets the radius reached
  // at the end of the flutes. Shorter flutes leave the whole neck to the shoulder.
  if (flutes > junction) {
    const double top = std::min(flutes, base);
    addNeck(top, pieces.cutting);
    if (flutes > top) pieces.cutting.AddCylinder(shankRadius, flutes - top, top, kSide);
    AddShoulder(mill, flutes, flutes < base ? getRadius(flutes) : shankRadius, pieces.shoulder);
  } else {
    addNeck(base, pieces.shoulder);
    pieces.shoulder.AddCylinder(shankRadius, end - base, base, kSide);
  }
}

}  // namespace

void AddShoulder(const cadcam::krTypedRevolvedTool& tool, double start, double radius,
                 krPrimitiveVector& shoulder) {
  const auto& shank = tool.GetShoulderDefinitionExtender();
  const double shankRadius = shank.GetShoulderDiameter() / 2, base = shank.GetShoulderBaseLength();
  // A cone joins the two radii only if there is both a height to cover and a difference to bridge.
  // From start 20 with radius 5 to a shank of radius 8 with base 30, it spans 20 to 30 and the
  // cylinder follows from 30. Otherwise the shank begins right at the start, with a step if the
  // radii differ.
  if (base - start > kSlack && std::abs(radius - shankRadius) > kSlack) {
    shoulder.AddCone(radius, shankRadius, base - start, start, kSide);
    start = base;
  }
  shoulder.AddCylinder(shankRadius, tool.GetShoulderLength() - start, start, kSide);
}

void AddPieces(const cadcam::krEndMill& mill, krTypedToolPieces& pieces) {
  AddShoulder(mill, mill.GetFluteLength(), GetRadius(mill), pieces.shoulder);
  AddShank(GetRadius(mill), 0, mill.GetFluteLength(), pieces.cutting);
}

void AddPieces(const cadcam::krBullMill& mill, krTypedToolPieces& pieces) {
  const double corner = mill.GetCornerRadius(), radius = GetRadius(mill);
  // Flutes shorter than the corner don't pull the shoulder down into it: with flutes 1 and corner
  // 2 it begins at 2, and the shank below gets length -1 and is left out.
  AddShoulder(mill, std::max(mill.GetFluteLength(), corner), radius, pieces.shoulder);
  AddCorner(radius, corner, corner, pieces.tip);
  AddShank(radius, corner, mill.GetFluteLength(), pieces.cutting);
}

void AddPieces(const cadcam::krSpherMill& mill, krTypedToolPieces& pieces) {
  const double radius = GetRadius(mill);
  AddShoulder(mill, std::max(mill.GetFluteLength(), radius), radius, pieces.shoulder);
  // A corner as large as the tool radius is the lower half of a ball, which needs a shoulder above
  // it to go on.
  if (mill.GetShoulderLength() > radius + kSlack) {
    AddCorner(radius, radius, radius, pieces.tip);
  } else if (radius > 0) {
    pieces.tip.AddSphere(radius, 0);  // nothing else is left of the mill: it stands for a whole ball
  }
  AddShank(radius, radius, mill.GetFluteLength(), pieces.cutting);
}

void AddPieces(const cadcam::krTaperMill& mill, krTypedToolPieces& pieces) {
  const double angle = mill.GetTaperAngle() * mathdef::kDegToRad;
  const auto [height, radius] = AddTaperedPieces(mill, angle, pieces);
  // With an extension the shank is described on its own and starts from the end of the taper.
  if (mill.HasShoulderExtension()) return AddShoulder(mill, height, radius, pieces.shoulder);
  // Its cone goes on, whatever shank would begin where the shoulder ends.
  const double rest = mill.GetShoulderLength() - height;
  pieces.shoulder.AddCone(radius, radius + rest * mathdef::FastTan(angle), rest, height, kSide);
}

void AddPieces(const cadcam::krDoveMill& mill, krTypedToolPieces& pieces) {
  // The negative angle makes the side lean towards the axis, so the corner ends above its own
  // centre and the radius shrinks with the height.
  const auto [height, radius] = AddTaperedPieces(mill, -mill.GetTaperAngle() * mathdef::kDegToRad, pieces);
  AddShoulder(mill, height, radius, pieces.shoulder);
}

void AddPieces(const cadcam::krChamferMill& mill, krTypedToolPieces& pieces) {
  // The taper angle is measured from the axis, so the slope is the radius gained per unit of
  // height. With tip radius 2, outer radius 6 and 45 degrees the cone ends at height 4.
  const double angle = mill.GetTaperAngle() * mathdef::kDegToRad, slope = mathdef::FastTan(angle);
  const double tipRadius = GetRadius(mill), outerRadius = mill.GetOutsideDiameter() / 2;
  const double flutes = mill.GetFluteLength(), coneTop = (outerRadius - tipRadius) / slope;
  // The corner touches the bottom plane and the cone, which reaches the tool radius there.
  double start = 0;
  if (mill.GetCornerRadiusType() != cadcam::krCornerRadiusType::None) {
    const double corner = mill.GetCornerRadius();
    start = corner * (1 - mathdef::FastSin(angle));
    // The ring radius is chosen so that the corner's end lies on the cone. With tip radius 2,
    // corner 1 and 45 degrees the start is 0.293 and the ring 2 - (0.707 - 0.293) = 1.586; the
    // corner ends at radius 1.586 + 0.707 = 2.293, just as the cone has it at that height.
    const double ring = tipRadius - (corner * mathdef::FastCos(angle) - start * slope);
    AddCorner(ring + corner, corner, start, pieces.tip);
  }
  // Where the flutes end below the top of the cone the shank goes on with it.
  const auto addCone = [&](double from, double to, krPrimitiveVector& list) {
    // The lower bound keeps the radius above 0 for a mill that runs to a point.
    list.AddCone(std::max(tipRadius + from * slope, 1e-9), tipRadius + to * slope, to - from, from, kSide);
  };
  // The cone is split where the flutes end, but not below the corner. With a cone top of 4 and
  // flutes 3, the part from 0 to 3 cuts, 3 to 4 goes to the shoulder, and the shank follows from
  // 4.
  const double end = std::max(start, std::min(coneTop, flutes));
  addCone(start, end, pieces.cutting);
  addCone(end, coneTop, pieces.shoulder);
  if (flutes > coneTop) pieces.cutting.AddCylinder(outerRadius, flutes - coneTop, coneTop, kSide);
  AddShoulder(mill, std::max(flutes, coneTop), outerRadius, pieces.shoulder);
}

// The flat bottom reaches to the tool radius, the corner lies outside of it.
void AddPieces(const cadcam::krFaceMill& mill, krTypedToolPieces& pieces) {
  const double corner = std::max(0.0, mill.GetCornerRadius()), outerRadius = mill.GetOutsideDiameter() / 2;
  // The rise is the cone's angle from the flat bottom, not from the axis. For a taper of 60
  // degrees it is 30; with tool radius 20, corner 2 and outer radius 25 the corner ends at height
  // 0.268 and radius 21, and the cone at 0.268 + 4 * 0.577 = 2.577.
  const double rise = (90 - mill.GetTaperAngle()) * mathdef::kDegToRad, flutes = mill.GetFluteLength();
  double startRadius = GetRadius(mill), start = 0;
  if (corner > kSlack) {
    start = corner * (1 - mathdef::FastCos(rise));
    AddCorner(startRadius + corner, corner, start, pieces.tip);
    startRadius += corner * mathdef::FastSin(rise);
  }
  const double coneTop = start + (outerRadius - startRadius) * mathdef::FastTan(rise);
  if (coneTop > start + kSlack) {
    pieces.tip.AddCone(startRadius, outerRadius, coneTop - start, start, kSide);
  }
  const double top = std::max(flutes, coneTop), end = mill.GetShoulderLength();
  // The cone and the cylinder above it both go to the tip, so a face mill leaves the cutting list
  // as it was.
  if (top - kSlack > coneTop) pieces.tip.AddCylinder(outerRadius, top - coneTop, coneTop, kSide);
  if (mill.HasShoulderExtension()) {
    AddShoulder(mill, top, outerRadius, pieces.shoulder);
  } else {
    AddShank(outerRadius, top, end, pieces.shoulder);
  }
}

void AddPieces(const cadcam::krSlotMill& mill, krTypedToolPieces& pieces) {
  const double lower = mill.GetCornerRadius(), upper = mill.GetUpperCornerRadius(), radius = GetRadius(mill);
  const double flutes = mill.GetFluteLength(), straight = flutes - (lower + upper);
  const auto& shank = mill.GetShoulderDefinitionExtender();
  // Passing the shank's own radius keeps AddShoulder from adding a cone: the shank sits on the
  // disc with a step.
  AddShoulder(mill, flutes, shank.GetShoulderDiameter() / 2, pieces.shoulder);
  // The two corners may use up the flutes but not overlap. A difference within the slack passes,
  // and AddShank then leaves out the cylinder.
  if (straight < -kSlack) throw misc::krException(7003, L"tool is defined wrong");

  AddShank(radius, lower, lower + straight, pieces.cutting);
  AddCorner(radius, lower, lower, pieces.tip);
  if (upper > kSlack) {
    // This is the upper half of the ring, placed where the straight part ends. With flutes 10,
    // lower corner 2 and upper corner 3 the cylinder spans 2 to 7 and this piece 7 to 10.
    pieces.cutting.AddTruncatedPrimitive(radius, upper, lower + straight, {upper, 2 * upper}, kSide);
  }
}

void AddPieces(const cadcam::krLolMill& mill, krTypedToolPieces& pieces) {
  const double ball = mill.GetCornerRadius(), neck = mill.GetUpperDiameter() / 2;
  // The height at which the ball, whose centre is at its own radius, has narrowed to the neck. For
  // ball 5 and neck 3 it is 5 + 4 = 9. A neck wider than the ball gives the height of the centre.
  const double junction = ball + std::sqrt(std::max(0.0, (ball - neck) * (ball + neck)));
  const double flutes = mill.GetFluteLength(),
               base = mill.GetShoulderDefinitionExtender().GetShoulderBaseLength();
  const auto isSame = [](double a, double b) { return std::abs(a - b) <= kSlack; };
  // When flutes, shoulder and base end at the same height, the extension has no length left for a
  // shank, and the neck is built as a plain cylinder.
  if (mill.HasShoulderExtension() && !(isSame(flutes, base) && isSame(mill.GetShoulderLength(), base))) {
    AddNeck(mill, junction, pieces);
  } else {
    AddShoulder(mill, std::max(flutes, junction), neck, pieces.shoulder);
    // The neck starts at the centre of the ball, not at the junction, so the two overlap.
    if (flutes > ball) pieces.cutting.AddCylinder(neck, flutes - ball, ball, kSide);
  }
  AddCorner(ball, ball, junction, pieces.tip);
}

void AddPieces(const cadcam::krThreadTapTool& tap, krTypedToolPieces& pieces) {
  AddShoulder(tap, tap.GetFluteLength(), GetRadius(tap), pieces.shoulder);
  // The cutting part is wider than the tool radius by half the pitch length: radius 5 and pitch
  // 1.5 give 5.75, while the shoulder starts from 5.
  AddShank(tap.GetPitchLength() / 2 + GetRadius(tap), 0, tap.GetFluteLength(), pieces.cutting);
}

void AddPieces(const cadcam::krDrill& drill, krTypedToolPieces& pieces) {
  const double radius = GetRadius(drill), flutes = drill.GetFluteLength();
  // The tip angle is the full angle of the point, so half of it lies on either side of the axis.
  // Radius 5 and 118 degrees give a tip 5 / 1.664 = 3.0 high; near 180 degrees the height
  // approaches 0 and the cone is left out.
  const double tip = radius / mathdef::FastTan(drill.GetTipAngle() / 2 * mathdef::kDegToRad);
  AddShoulder(drill, std::max(flutes, tip), radius, pieces.shoulder);
  if (std::abs(tip) > kSlack) pieces.cutting.AddCone(kPoint, radius, tip, 0, kSide);
  pieces.cutting.AddCylinder(radius, flutes - tip, tip, kSide);
}

void AddPieces(const cadcam::krCtrDrill& drill, krTypedToolPieces& pieces) {
  const double radius = GetRadius(drill), pilot = drill.GetTipDiameter() / 2, flutes = drill.GetFluteLength();
  const auto getHeight = [](double width, double angle) {
    return width / mathdef::FastTan(angle / 2 * mathdef::kDegToRad);
  };
  // The tip length counts from the very point and includes the cone of the tip, which is why the
  // pilot cylinder is shorter by that cone.
  const double tip = getHeight(pilot, drill.GetTipAngle()), pilotTop = drill.GetTipLength();
  // The second cone widens from the pilot to the full radius: from 1.5 to 5 at 60 degrees takes
  // 3.5 / 0.577 = 6.06 in height.
  const double cone = getHeight(radius - pilot, drill.GetShoulderAngle()), coneTop = pilotTop + cone;
  AddShoulder(drill, std::max(flutes, coneTop), radius, pieces.shoulder);
  if (std::abs(tip) > kSlack) pieces.cutting.AddCone(kPoint, pilot, tip, 0, kSide);
  pieces.cutting.AddCylinder(pilot, pilotTop - tip, tip, kSide);
  if (std::abs(cone) > kSlack) pieces.cutting.AddCone(pilot, radius, cone, pilotTop, kSide);
  pieces.cutting.AddCylinder(radius, flutes - coneTop, coneTop, kSide);
}

void AddPieces(const cadcam::krReamer& reamer, krTypedToolPieces& pieces) {
  const double radius = GetRadius(reamer), flutes = reamer.GetFluteLength();
  // One number serves as the height of the chamfer and as what it takes off the radius, so its
  // side stands at 45 degrees. Factor 0.1 and radius 5 give a cone from radius 4.5 to 5 over a
  // height of 0.5.
  const double chamfer = reamer.GetChamferFactor() * radius;
  AddShoulder(reamer, std::max(flutes, chamfer), radius, pieces.shoulder);
  pieces.cutting.AddCone(std::max(radius - chamfer, 1e-9), radius, chamfer, 0, kSide);
  pieces.cutting.AddCylinder(radius, flutes - chamfer, chamfer, kSide);
}

}  // namespace cc
