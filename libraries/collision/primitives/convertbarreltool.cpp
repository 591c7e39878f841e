/*
 * Breaks the outlines of lens, barrel and taper mills into collision primitives, sorted into the
 * tip, cutting and shoulder lists of one krTypedToolPieces. Heights count from the tip and radii
 * from the axis. The AddPieces overloads work out arc centres and tangent points, largely with the
 * compute functions of the mill classes, and hand them to AddArc and AddShaft. A tangent point
 * between two arcs is the upper height of one and the lower height of the next. Both helpers drop
 * pieces without extent, so the overloads can pass ranges that turn out empty.
 */
#include <algorithm>
#include <cmath>

#include "collision/primitives/converttypedtool.h"
#include "misc/krexception.h"

namespace cc {

namespace {

using Point = cadcam::krTPoint2d<double>;  // (radius, height above the tip)

// The flutes may end within the tip.
void AddStandardShoulder(const cadcam::krTypedRevolvedTool& tool, double radius, krTypedToolPieces& pieces,
                         double tipTop = 0) {
  AddShoulder(tool, std::max(tool.GetFluteLength(), tipTop), radius, pieces.shoulder);
}

// Nothing is added where from lies above to, so callers need not ask whether the flutes end below
// the arc.
void AddShaft(double radius, double from, double to, krPrimitiveVector& list) {
  if (radius > kSlack && to - from > kSlack) list.AddCylinder(radius, to - from, from, kSide);
}

// An arc of the outline between two heights above the tip. One whose centre lies beyond the tool axis ends
// there.
void AddArc(const Point& centre, double radius, const krCollCut& heights, krPrimitiveVector& list) {
  // For a centre at -6 and radius 10 the circle meets the axis sqrt(4 * 16) = 8 above and below
  // the centre, and the heights are clipped to that. With the centre on the near side the reach is
  // the full radius.
  const double beyond = std::max(0.0, -centre.x);
  const double reach = std::sqrt(std::max(0.0, (radius - beyond) * (radius + beyond)));
  const double lower = std::max(heights.lower, centre.y - reach);
  const double upper = std::min(heights.upper, centre.y + reach), outerRadius = centre.x + radius;
  if (upper - lower <= kSlack) return;
  if (beyond > 0) {
    const double top = krCollArc{centre.x, centre.y, radius}.GetRadiusAt(upper);
    list.AddBarrelAdvanced({upper - lower, top, outerRadius, centre.x, centre.y - lower}, lower);
  } else {
    // The cut counts from the lowest point of the whole circle: centre (3, 5), radius 2 and
    // heights 4 to 5 give an outer radius of 5, a bottom of 3 and a cut from 1 to 2.
    const double bottom = centre.y - radius;
    list.AddTruncatedPrimitive(outerRadius, radius, lower, {lower - bottom, upper - bottom}, kSide);
  }
}

// A ball of a large radius as tip, which a corner may join to the side.
template <class Mill>
void AddLensTip(const Mill& mill, double flatRadius, const wchar_t* failure, krTypedToolPieces& pieces) {
  const double radius = GetRadius(mill), tipRadius = mill.GetConvexTipRadius(),
               flutes = mill.GetFluteLength();
  const bool hasCorner = mill.GetCornerRadiusType() != cadcam::krCornerRadiusType::None;
  const double corner = hasCorner ? mill.GetCornerRadius() : 0;
  const auto tip = ComputeLensTipGeometry(radius, tipRadius, corner, flatRadius);
  if (!tip) throw misc::krException(0, failure);
  const krCollLens lens{tipRadius, 2 * tip->tangentRadius, flatRadius, corner, flutes};
  pieces.tip.AddLens(lens, 0);
  // Without a corner the radius is 0, both heights fall on cornerHeight, and AddArc adds nothing.
  AddArc({radius - corner, tip->cornerHeight}, corner, {lens.GetHeight() / 2, tip->cornerHeight}, pieces.tip);
  AddShaft(radius, tip->cornerHeight, flutes, pieces.cutting);
  AddStandardShoulder(mill, radius, pieces, tip->cornerHeight);
}

}  // namespace

// The corner circle touches the tip's arc from inside, so their centres lie tipRadius -
// cornerRadius apart. Tool radius 8, tip radius 12, corner 2 and no flat give cornerCentre 6,
// distance 10, sine 0.6, a corner height of 12 - 10 * 0.8 = 4 and a tangent radius of 6 + 0.6 * 2
// = 7.2.
std::optional<krLensTip> ComputeLensTipGeometry(double toolRadius, double tipRadius, double cornerRadius,
                                                double flatRadius) {
  const double cornerCentre = toolRadius - cornerRadius, distance = tipRadius - cornerRadius;
  const double sine = (cornerCentre - flatRadius) / distance;
  // A sine above 1 means that the tip's arc ends before it reaches the corner; the negated test
  // also catches the NaN of 0 / 0.
  if (!(sine <= 1)) return {};
  return krLensTip{tipRadius - distance * std::sqrt(1 - sine * sine), cornerCentre + sine * cornerRadius};
}

void AddPieces(const cadcam::krConvexTipMill& mill, krTypedToolPieces& pieces) {
  AddLensTip(mill, mill.GetFlatnessRadius(), L"Incorrect ConvexMill params.", pieces);
}

void AddPieces(const cadcam::krBarrelLensMill& mill, krTypedToolPieces& pieces) {
  AddLensTip(mill, 0, L"Incorrect BarrelLensMill params.", pieces);
}

void AddPieces(const cadcam::krBarrelMill& mill, krTypedToolPieces& pieces) {
  const double top = mill.GetH1(), profile = mill.GetR1(), widest = mill.GetD3(), topRadius = mill.GetD2();
  AddStandardShoulder(mill, topRadius, pieces);
  double bottom = 0;
  if (mill.GetCornerRadiusType() != cadcam::krCornerRadiusType::None) {
    // The horizontal distance from the arc's centre to its upper end. Profile 10, widest 6 and
    // topRadius 4 give 8, so the centre lies sqrt(2 * 18) = 6 below the top.
    const double inward = profile - widest + topRadius;
    const double centreHeight = top - std::sqrt((profile - inward) * (profile + inward));
    const auto fillet =
        cadcam::krBarrelMill::ComputeFilletParameters(widest, profile, mill.GetR2(), centreHeight);
    // The barrel starts where the fillet ends; without a fillet it starts at the tip.
    bottom = fillet.tangentPoint.y;
    AddArc(fillet.cornerCentre, mill.GetR2(), {0, bottom}, pieces.tip);
  }
  pieces.cutting.AddBarrel({top - bottom, topRadius, widest, profile - widest}, bottom);
}

void AddPieces(const cadcam::krBarrelAdvancedMill& mill, krTypedToolPieces& pieces) {
  const double profile = mill.GetProfileRadius(), flutes = mill.GetFluteLength();
  const double topRadius = mill.GetUpperDiameter() / 2;
  const Point centre(mill.GetRadialDistance(), mill.GetAxialDistance());
  AddStandardShoulder(mill, topRadius, pieces);
  double bottom = 0;
  if (mill.GetCornerRadiusType() != cadcam::krCornerRadiusType::None) {
    const double corner = mill.GetCornerRadius();
    const auto fillet =
        cadcam::krBarrelAdvancedMill::ComputeFilletParameters(profile, corner, centre.y, centre.x);
    bottom = fillet.tangentPoint.y;
    AddArc(fillet.cornerCentre, corner, {0, bottom}, pieces.tip);
  }
  // This barrel runs up to the end of the flutes, so no shaft piece follows it.
  AddArc(centre, profile, {bottom, flutes}, pieces.cutting);
}

void AddPieces(const cadcam::krBarrelTangentMill& mill, krTypedToolPieces& pieces) {
  const double ball = mill.GetLowerRadius(), radius = mill.GetUpperDiameter() / 2;
  const Point centre(mill.GetRadialDistance(), mill.GetAxialDistance());
  AddStandardShoulder(mill, radius, pieces);
  const auto fillet = cadcam::krBarrelAdvancedMill::ComputeFilletParameters(mill.GetProfileRadius(), ball,
                                                                            centre.y, centre.x);
  AddArc({0, ball}, ball, {0, fillet.tangentPoint.y}, pieces.tip);
  // The arc stops at the height of its centre, where it is widest and runs parallel to the axis;
  // from there the shaft takes over.
  AddArc(centre, mill.GetProfileRadius(), {fillet.tangentPoint.y, centre.y}, pieces.cutting);
  AddShaft(radius, centre.y, mill.GetFluteLength(), pieces.cutting);
}

void AddPieces(const cadcam::krBarrelTangentMillConicalShaft& mill, krTypedToolPieces& pieces) {
  const double ball = mill.GetLowerRadius(), radius = mill.GetUpperDiameter() / 2;
  const double flutes = mill.GetFluteLength(), barrelTop = mill.GetTangentMillFluteLength();
  const Point centre(mill.GetRadialDistance(), mill.GetAxialDistance());
  const auto& shank = mill.GetShoulderDefinitionExtender();
  const double shankRadius = shank.GetShoulderDiameter() / 2, base = shank.GetShoulderBaseLength();
  // The cone ends where the shank begins, or before it with the flutes.
  const double coneTop = std::min(flutes, std::max(base, barrelTop));
  // Flutes that end within the cone cut it short: radius 5, shankRadius 8, barrelTop 10, base 40
  // and flutes 25 give a share of 15 / 30, so a radius of 6.5 at height 25.
  const double coneRadius =
      flutes < base ? std::lerp(radius, shankRadius, (flutes - barrelTop) / (base - barrelTop)) : shankRadius;
  AddStandardShoulder(mill, coneRadius, pieces);

  const auto fillet = cadcam::krBarrelAdvancedMill::ComputeFilletParameters(mill.GetProfileRadius(), ball,
                                                                            centre.y, centre.x);
  AddArc({0, ball}, ball, {0, fillet.tangentPoint.y}, pieces.tip);
  AddArc(centre, mill.GetProfileRadius(), {fillet.tangentPoint.y, barrelTop}, pieces.cutting);
  // Without an extension one cylinder takes the place of the cone and the shank.
  if (!mill.HasShoulderExtension()) return AddShaft(radius, barrelTop, flutes, pieces.cutting);
  if (coneTop - barrelTop > kSlack) {
    pieces.cutting.AddCone(radius, coneRadius, coneTop - barrelTop, barrelTop, kSide);
  }
  // Adds nothing where the flutes end within the cone, as coneTop is then the flute length.
  AddShaft(coneRadius, coneTop, flutes, pieces.cutting);
}

void AddPieces(const cadcam::krBarrelTaperMill& mill, krTypedToolPieces& pieces) {
  const double radius = mill.GetUpperDiameter() / 2, flutes = mill.GetFluteLength();
  AddStandardShoulder(mill, radius, pieces);
  const auto profile = cadcam::krBarrelTaperMill::ComputeFilletParameters(
      mill.GetUpperDiameter(), {.taperAngle = mill.GetTaperAngle(),
                                .lowerRadius = mill.GetLowerRadius(),
                                .profileRadius = mill.GetProfileRadius(),
                                .upperRadius = mill.GetUpperRadius(),
                                .bottomDiameter = mill.GetBottomDiameter()});
  // A lower centre beyond the axis is moved onto it, which makes the tip part of a ball.
  AddArc({std::max(0.0, profile.lowerCentre.x), profile.lowerCentre.y}, mill.GetLowerRadius(),
         {0, profile.lowerTangentPoint.y}, pieces.tip);
  AddArc(profile.mainCentre, mill.GetProfileRadius(),
         {profile.lowerTangentPoint.y, profile.upperTangentPoint.y}, pieces.cutting);
  AddArc(profile.upperCentre, mill.GetUpperRadius(), {profile.upperTangentPoint.y, profile.upperCentre.y},
         pieces.cutting);
  AddShaft(radius, profile.upperCentre.y, flutes, pieces.cutting);
}

void AddPieces(const cadcam::krBarrelBarrSecMill& mill, krTypedToolPieces& pieces) {
  AddStandardShoulder(mill, mill.GetShaftDiameter() / 2, pieces);
  const auto profile =
      cadcam::krBarrelBarrSecMill::ComputeProfileGeometry(mill.GetToolDiameter(), mill.GetFluteLength(),
                                                          {.shaftDiameter = mill.GetShaftDiameter(),
                                                           .upperBlendRadius = mill.GetUpperBlendRadius(),
                                                           .profileRadius = mill.GetProfileRadius(),
                                                           .lowerBlendRadius = mill.GetLowerBlendRadius(),
                                                           .centerHeight = mill.GetCenterHeight()});
  AddArc(profile.lowerCentre, mill.GetLowerBlendRadius(), {0, profile.lowerTangentPoint.y}, pieces.tip);
  AddArc(profile.mainCentre, mill.GetProfileRadius(),
         {profile.lowerTangentPoint.y, profile.upperTangentPoint.y}, pieces.cutting);
  const double upperBlend = mill.GetUpperBlendRadius();
  // The upper blend runs past the height of its centre to the highest point of its circle, and no
  // shaft piece follows.
  AddArc(profile.upperCentre, upperBlend, {profile.upperTangentPoint.y, profile.upperCentre.y + upperBlend},
         pieces.cutting);
}

void AddPieces(const cadcam::krBarrelDProfMill& mill, krTypedToolPieces& pieces) {
  const double lowerRadius = mill.GetLowerProfileRadius(), blendRadius = mill.GetBlendRadius();
  const double upperRadius = mill.GetUpperProfileRadius();
  const auto profile = mill.GetProfile();
  const Point &lower = profile.lowerTangentPoint, &upper = profile.upperTangentPoint;
  // The shoulder starts at the top of the profile here, whatever the flute length.
  AddShoulder(mill, profile.topHeight, GetRadius(mill), pieces.shoulder);

  // A lower centre on the axis or beyond it makes the tip a lens instead of a ring.
  if (profile.lowerCentre.x > kSlack) {
    AddArc(profile.lowerCentre, lowerRadius, {0, lower.y}, pieces.tip);
  } else {
    // Only asks whether the lens is possible: a lower.x of 6 with a lowerRadius of 5 gives a sine
    // of 1.2 and raises the exception.
    if (!ComputeLensTipGeometry(lower.x, lowerRadius, 0, 0)) {
      throw misc::krException(0, L"Incorrect BarrelDoubleProfileMill params.");
    }
    pieces.tip.AddLens({lowerRadius, 2 * lower.x, 0, blendRadius, profile.topHeight}, 0);
  }
  AddArc(profile.upperCentre, blendRadius, {lower.y, upper.y}, pieces.tip);
  AddArc(profile.mainCentre, upperRadius, {upper.y, profile.topHeight}, pieces.cutting);
}

}  // namespace cc
