// Barrels, lenses and other mills whose side or tip is a large arc.
#include <algorithm>

#include "cadcam/toolshape/drawtoolprofile.h"

namespace cadcam {

namespace {

using Point2d = krProfilePen::Point;

// Below 0 by more than rounding the corner is gone.
double ShrinkCorner(double radius, double shrink) {
  // With a shrink of 0.5 a corner of 2 becomes 1.5, and one of 0.3 becomes 0, a sharp edge.
  return radius - shrink < -1e-12 ? 0 : radius - shrink;
}

// From the axis to where the corner touches the barrel.
krProfilePen DrawFillet(const krBarrelFilletParameters& fillet, double shrink) {
  // The fillet points are given for a tool whose tip is at height 0. The shrunk tool's tip lies at
  // the height shrink, so all of them are lifted by it.
  const Point2d up(0, shrink);
  krProfilePen pen(up);
  pen.LineTo(fillet.bottomPoint + up);
  return pen.ArcTo(fillet.cornerCentre + up, fillet.tangentPoint + up);
}

// The same for a tip whose position the tool knows.
krProfilePen DrawArcMillFillet(const krBarrelArcMill& mill, double shrink) {
  // Called only because it throws when the shrink leaves no tool radius; the result isn't needed.
  GetShrunkRadius(mill, shrink);
  const double corner = ShrinkCorner(mill.GetCornerRadius(), shrink);
  // The axial distance goes in reduced by shrink because DrawFillet lifts the result by the same
  // amount. A centre at height 10 with a shrink of 0.5 is computed at 9.5 and drawn at 10 again,
  // so it matches GetArcCentre, which the callers use to go on with the same arc. The radial
  // distance stays, as shrinking an arc changes its radius and not its centre.
  return DrawFillet(krBarrelAdvancedMill::ComputeFilletParameters(mill.GetProfileRadius() - shrink, corner,
                                                                  mill.GetAxialDistance() - shrink,
                                                                  mill.GetRadialDistance()),
                    shrink);
}

Point2d GetArcCentre(const krBarrelArcMill& mill) {
  return {mill.GetRadialDistance(), mill.GetAxialDistance()};
}

// A tip that is part of a large ball, with a flat in its middle and a corner towards the side.
krProfilePen DrawLensTip(const krRoundedTool& mill, double tipRadius, double flat, double shrink) {
  const double radius = GetShrunkRadius(mill, shrink),
               corner = std::max(0.0, mill.GetCornerRadius() - shrink);
  // The corner circle touches the tip circle from inside, so their centres are the difference of
  // the radii apart, and the height between them follows from Pythagoras. Without shrink or flat,
  // a tip radius of 10, a tool radius of 5 and a corner of 1 give between = 9 and aside = 4, which
  // puts the corner centre at (4, 10 - 8.06).
  const double tip = tipRadius - shrink, between = tip - corner, aside = radius - flat - corner;
  const Point2d tipCentre(flat, tipRadius);
  const Point2d cornerCentre(radius - corner,
                             tipRadius - std::sqrt(std::max(0.0, (between - aside) * (between + aside))));
  krProfilePen pen({0, shrink});
  pen.LineTo({flat, shrink});
  // Equal radii make one arc.
  const Point2d side(radius, cornerCentre.y);
  // Without a corner the tip arc leads straight to the side. This also catches a corner as large
  // as the tip, where the division by between below would fail.
  if (!(corner > 1e-12 && between > 1e-12)) return pen.ArcTo(tipCentre, side), DrawShank(pen, mill, shrink);
  // Two touching circles meet on the line through their centres, so the way from the tip centre to
  // the corner centre is stretched to the tip's radius.
  pen.ArcTo(tipCentre, tipCentre + (cornerCentre - tipCentre) * (tip / between)).ArcTo(cornerCentre, side);
  return DrawShank(pen, mill, shrink);
}

}  // namespace

krProfilePen DrawProfile(const krBarrelTangentMill& mill, double shrink) {
  krProfilePen pen = DrawArcMillFillet(mill, shrink);
  const double radius = mill.GetUpperDiameter() / 2 - shrink;
  // Level with its centre the arc runs vertically, so the straight side goes on from it without a
  // kink.
  pen.ArcTowards(GetArcCentre(mill), {radius, mill.GetAxialDistance()}).UpTo(mill.GetFluteLength());
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krBarrelTangentMillConicalShaft& mill, double shrink) {
  krProfilePen pen = DrawArcMillFillet(mill, shrink);
  const double radius = mill.GetUpperDiameter() / 2 - shrink, flutes = mill.GetFluteLength(),
               barrelTop = mill.GetTangentMillFluteLength();
  pen.ArcTowards(GetArcCentre(mill), {radius, barrelTop});
  if (barrelTop + 1e-12 < flutes) {
    const auto& shank = mill.GetShoulderDefinitionExtender();
    // The flutes end part of the way up the cone between barrel and shoulder, and the radius there
    // is interpolated. With the barrel ending at 10, the flutes at 15 and the shoulder starting at
    // 30, the share is 5 / 20 = 0.25.
    const double share = (flutes - barrelTop) / (shank.GetShoulderBaseLength() - barrelTop);
    pen.LineTo({std::lerp(radius, shank.GetShoulderDiameter() / 2, share), flutes});
  }
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krBarrelAdvancedMill& mill, double shrink) {
  krProfilePen pen = DrawArcMillFillet(mill, shrink);
  pen.ArcTowards(GetArcCentre(mill), {mill.GetUpperDiameter() / 2 - shrink, mill.GetFluteLength()});
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krBarrelMill& mill, double shrink) {
  const double radius = GetShrunkRadius(mill, shrink), profile = mill.GetProfileRadius() - shrink;
  krProfilePen pen =
      DrawFillet(krBarrelMill::ComputeFilletParameters(
                     radius, profile, ShrinkCorner(mill.GetCornerRadius(), shrink), mill.GetHL() - shrink),
                 shrink);
  // Shrink falls out of the centre's x, as both radii lose it: radius 5 and profile radius 50 give
  // -45, and so do 4.5 and 49.5.
  pen.ArcTowards({radius - profile, mill.GetHL()},
                 {mill.GetUpperDiameter() / 2 - shrink, mill.GetFluteLength()});
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krBarrelTaperMill& mill, double shrink) {
  const double radius = GetShrunkRadius(mill, shrink);
  const auto profile = krBarrelTaperMill::ComputeFilletParameters(
      2 * radius, {.taperAngle = mill.GetTaperAngle(),
                   .lowerRadius = mill.GetLowerRadius() - shrink,
                   .profileRadius = mill.GetProfileRadius() - shrink,
                   .upperRadius = mill.GetUpperRadius() - shrink,
                   .bottomDiameter = std::max(0.0, mill.GetBottomDiameter() - 2 * shrink)});
  const Point2d up(0, shrink), corner = profile.lowerCentre + up, blend = profile.upperCentre + up;
  krProfilePen pen(up);
  // With the corner's centre on the axis there is no flat, and the arc starts at the axis itself.
  if (corner.x > 1e-12) pen.LineTo({corner.x, shrink});
  pen.ArcTo(corner, profile.lowerTangentPoint + up);
  pen.ArcTo(profile.mainCentre + up, profile.upperTangentPoint + up);
  // The blend ends level with its own centre, where it is vertical and passes into the side.
  pen.ArcTo(blend, {radius, blend.y}).UpTo(mill.GetFluteLength());
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krBarrelDProfMill& mill, double shrink) {
  const double radius = mill.GetToolDiameter() / 2 - shrink;
  // The tool applies the shrink to its profile itself, so the points only have to be lifted here.
  const auto profile = mill.GetProfile(shrink);
  const Point2d up(0, shrink);
  krProfilePen pen(up);
  pen.LineTo(profile.bottomPoint + up);
  pen.ArcTo(profile.lowerCentre + up, profile.lowerTangentPoint + up);
  pen.ArcTo(profile.upperCentre + up, profile.upperTangentPoint + up);
  pen.ArcTo(profile.mainCentre + up, Point2d(radius, profile.topHeight) + up).EndCuttingPart();
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krBarrelBarrSecMill& mill, double shrink) {
  // Diameters lose the shrink twice, radii once. Both heights lose it too, because the lift below
  // gives it back, which is why the last arc can end at the full flute length.
  const auto profile = krBarrelBarrSecMill::ComputeProfileGeometry(
      mill.GetToolDiameter() - 2 * shrink, mill.GetFluteLength() - shrink,
      {.shaftDiameter = mill.GetShaftDiameter() - 2 * shrink,
       .upperBlendRadius = mill.GetUpperBlendRadius() - shrink,
       .profileRadius = mill.GetProfileRadius() - shrink,
       .lowerBlendRadius = mill.GetLowerBlendRadius() - shrink,
       .centerHeight = mill.GetCenterHeight() - shrink});
  const Point2d up(0, shrink);
  const double top = mill.GetFluteLength();
  krProfilePen pen(up);
  pen.LineTo(profile.bottomPoint + up);
  pen.ArcTo(profile.lowerCentre + up, profile.lowerTangentPoint + up);
  pen.ArcTo(profile.mainCentre + up, profile.upperTangentPoint + up);
  pen.ArcTo(profile.upperCentre + up, {profile.upperCentre.x, top});
  const double shaftTop = mill.HasShoulderExtension()
                              ? mill.GetShoulderDefinitionExtender().GetShoulderBaseLength()
                              : mill.GetShoulderLength();
  // The last arc ends right above its centre and so runs level. The ledge inwards to the shaft
  // goes on from there, but only if there is shaft left above it.
  if (shaftTop > top + 1e-12) pen.LineTo({mill.GetShaftDiameter() / 2 - shrink, top});
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krConvexTipMill& mill, double shrink) {
  const double radius = mill.GetToolDiameter() / 2;
  // The flat shrinks in proportion to the tool: a flat of 2 on a radius of 10 becomes 1.8 with a
  // shrink of 1.
  const double flat = mill.GetFlatnessRadius() * (radius - shrink) / radius;
  // Flat and corner have to fit side by side within the radius, or the corner's centre would lie
  // inside the flat.
  if (flat - 1e-12 > radius - shrink - mill.GetCornerRadius()) {
    throw misc::krException(0, L"profile flathnes to large");
  }
  return DrawLensTip(mill, mill.GetConvexTipRadius(), flat, shrink);
}

krProfilePen DrawProfile(const krBarrelLensMill& mill, double shrink) {
  // The corner is compared at its full size, so a corner equal to the tool radius passes without
  // shrink and throws with any noticeable one.
  if (mill.GetToolDiameter() / 2 - shrink - mill.GetCornerRadius() < -1e-12) {
    throw misc::krException(0, L"Corner radius too large");
  }
  return DrawLensTip(mill, mill.GetConvexTipRadius(), 0, shrink);
}

}  // namespace cadcam
