// Mills, drills and taps; the barrels are in drawbarrelprofile.cpp.
#include "cadcam/toolshape/drawtoolprofile.h"

#include <algorithm>

#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Point2d = krProfilePen::Point;
using mathdef::FastCos, mathdef::FastSin, mathdef::FastTan, mathdef::kDegToRad;

double GetShrunkRadius(const krTypedRevolvedTool& tool, double shrink, const wchar_t* failure) {
  const double radius = tool.GetToolDiameter() / 2 - shrink;
  // Written as a negation so that a radius that is not a number throws as well.
  if (!(radius > 1e-12)) throw misc::krException(0, failure);
  return radius;
}

// Of countersinks and taps: from the axis up to the tool radius, with a round or a flat tip.
krProfilePen DrawCone(const krRoundedTool& tool, double tipAngle, double bottomDiameter, double shrink) {
  const double radius = GetShrunkRadius(tool, shrink), corner = tool.GetCornerRadius() - shrink;
  // The angle of the flank above the horizontal: a tip angle of 90 degrees gives 45, and one of
  // 180 a flat end.
  const double rise = (90 - tipAngle / 2) * kDegToRad;
  krProfilePen pen({0, shrink});
  if (corner > 1e-12) {
    // The arc ends where its direction has reached the angle of the flank, so the line that
    // follows continues it smoothly. A round tip takes precedence over a flat one, and with
    // neither the cone starts in a point on the axis.
    pen.ArcTo({0, tool.GetCornerRadius()}, {FastSin(rise) * corner, (1 - FastCos(rise)) * corner + shrink});
  } else if (bottomDiameter > 0) {
    pen.LineTo({bottomDiameter / 2 - shrink, shrink});
  }
  const Point2d start = pen.GetPosition();
  // Starting from wherever the tip ended keeps the slope right for all three tips. Without shrink,
  // a tip angle of 90 degrees, a bottom diameter of 2 and a radius of 5 lead from (1, 0) to (5,
  // 4).
  pen.LineTo({radius, FastTan(rise) * (radius - start.x) + start.y});
  return pen.UpTo(tool.GetShoulderLength());
}

}  // namespace

double GetShrunkRadius(const krTypedRevolvedTool& tool, double shrink) {
  return GetShrunkRadius(tool, shrink, L"profile tolerance larger than toolRadius");
}

// Expects the pen at the end of what the caller has drawn of the cutting part. With a shoulder
// extension the side goes up to the flute length, then slopes to the shank's radius at the
// shoulder base, and the shank follows as a cylinder; without one the side simply goes on to the
// shoulder length. The result is the caller's own pen, not a new one.
krProfilePen& DrawShank(krProfilePen& pen, const krTypedRevolvedTool& tool, double shrink) {
  if (!tool.HasShoulderExtension()) return pen.UpTo(tool.GetShoulderLength());
  const auto& shank = tool.GetShoulderDefinitionExtender();
  const double radius = shank.GetShoulderDiameter() / 2 - shrink;
  pen.UpTo(tool.GetFluteLength()).ClimbTo({radius, shank.GetShoulderBaseLength()});
  return pen.AddCylinder(radius, tool.GetShoulderLength());
}

krProfilePen DrawProfile(const krEndMill& mill, double shrink) {
  krProfilePen pen({0, shrink});
  pen.LineTo({GetShrunkRadius(mill, shrink), shrink});
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krBullMill& mill, double shrink) {
  // While shrink is smaller than the corner, the corner's centre stays in place and only its
  // radius falls. A tool radius of 5, a corner of 1 and a shrink of 0.25 keep the centre at (4, 1)
  // with a radius of 0.75. With a larger shrink the arc collapses into a sharp edge.
  const double radius = GetShrunkRadius(mill, shrink),
               corner = std::max(0.0, mill.GetCornerRadius() - shrink);
  krProfilePen pen({0, shrink});
  pen.LineTo({radius - corner, shrink});
  pen.ArcTo({radius - corner, shrink + corner}, {radius, shrink + corner});
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krSpherMill& mill, double shrink) {
  const double radius =
      GetShrunkRadius(mill, shrink, L"profile tolerance larger than toolRadius or cornerRadius");
  // The ball's centre stays at the height of the full radius, so that the smaller arc begins
  // exactly at the height shrink.
  const double centre = mill.GetToolDiameter() / 2;
  krProfilePen pen({0, shrink});
  pen.ArcTo({0, centre}, {radius, centre});
  return DrawShank(pen, mill, shrink);
}

// The corner is hollow and leads from the tool radius outwards.
krProfilePen DrawProfile(const krRadMill& mill, double shrink) {
  const double radius = GetShrunkRadius(mill, shrink),
               corner = std::max(0.0, mill.GetCornerRadius() - shrink);
  krProfilePen pen({0, shrink});
  // The centre lies outside the tool, level with the bottom, and the last argument makes the arc
  // bend the other way. Without shrink, a radius of 3 and a corner of 2 lead from (3, 0) around
  // (5, 0) to (5, 2).
  pen.LineTo({radius, shrink}).ArcTo({radius + corner, shrink}, {radius + corner, shrink + corner}, true);
  return pen.UpTo(mill.GetShoulderLength());
}

krProfilePen DrawProfile(const krTaperMill& mill, double shrink) {
  // No exception here: a taper may end in a point, so a radius used up by the shrink counts as 0.
  const double radius = std::max(0.0, mill.GetToolDiameter() / 2 - shrink);
  const double corner = std::max(0.0, mill.GetCornerRadius() - shrink);
  const double side = (90 - mill.GetTaperAngle()) * kDegToRad;
  // Where the corner passes into the flank, with the height counted from the bottom. A taper of 30
  // degrees, a radius of 5 and a corner of 2 give a radius of 3 + 1.73 and a height of 2 * (1 -
  // 0.5) = 1 without shrink.
  const double startRadius = radius - corner + corner * FastSin(side),
               startHeight = corner * (1 - FastCos(side));
  krProfilePen pen({0, shrink});
  pen.LineTo({radius - corner, shrink});
  pen.ArcTo({radius - corner, shrink + corner}, {startRadius, shrink + startHeight});
  // The taper stops at the flutes only if DrawShank has a shank to add above them; otherwise it
  // goes on over the whole length.
  const double top = mill.HasShoulderExtension() ? mill.GetFluteLength() : mill.GetShoulderLength();
  pen.ClimbTo({startRadius + (top - startHeight) / FastTan(side), top});
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krChamferMill& mill, double shrink) {
  // A tip diameter of 0 is valid and gives a pointed tool.
  const double tip = mill.GetToolDiameter() / 2 - shrink, radius = tip > 1e-12 ? tip : 0;
  const double corner = std::max(0.0, mill.GetCornerRadius() - shrink);
  // Despite its name this is a radius, the one at which the chamfer ends.
  const double top = mill.GetOutsideDiameter() / 2 - shrink;
  // The corner rounds the edge between bottom and flank, and it touches both at this distance from
  // the edge. At 45 degrees a corner of 1 starts 0.41 before the edge.
  const double side = (90 - mill.GetTaperAngle()) * kDegToRad, length = FastTan(side / 2) * corner;
  krProfilePen pen({0, shrink});
  pen.LineTo({radius - length, shrink});
  pen.ArcTo({radius - length, shrink + corner},
            {radius + FastCos(side) * length, shrink + FastSin(side) * length});
  pen.LineTo({top, FastTan(side) * (top - radius)});
  return DrawShank(pen, mill, shrink);
}

krProfilePen DrawProfile(const krDoveMill& mill, double shrink) {
  const double radius = GetShrunkRadius(mill, shrink),
               corner = std::max(0.0, mill.GetCornerRadius() - shrink);
  const double lean = mill.GetTaperAngle() * kDegToRad, top = mill.GetFluteLength();
  // The flank leans inwards on its way up, so the arc goes on past its widest point by the angle
  // of the lean. With 30 degrees, a radius of 10 and a corner of 2 it ends at a radius of 8 + 1.73
  // and 3 above the bottom.
  const double startRadius = radius - corner + corner * FastCos(lean),
               startHeight = corner * (1 + FastSin(lean));
  krProfilePen pen({0, shrink});
  pen.LineTo({radius - corner, shrink});
  pen.ArcTo({radius - corner, shrink + corner}, {startRadius, shrink + startHeight});
  pen.ClimbTo({startRadius - FastTan(lean) * (top - startHeight), top});
  return DrawShank(pen, mill, shrink);
}

// A disc, and the shank on it.
krProfilePen DrawProfile(const krSlotMill& mill, double shrink) {
  const double radius = mill.GetToolDiameter() / 2 - shrink;
  // A radius of exactly 0 is accepted here, unlike in GetShrunkRadius.
  if (!(radius >= 0)) throw misc::krException(0, L"profile tolerance larger than toolRadius");
  const double lower = std::max(0.0, mill.GetCornerRadius() - shrink);
  const double upper = std::max(0.0, mill.GetUpperCornerRadius() - shrink);
  // The disc has an upper face of its own, which moves down by shrink just as the lower one moves
  // up.
  const double top = mill.GetFluteLength() - shrink;
  krProfilePen pen({0, shrink});
  pen.LineTo({radius - lower, shrink}).ArcTo({radius - lower, shrink + lower}, {radius, shrink + lower});
  pen.UpTo(top - upper);
  // Read back from the pen so that the upper corner starts at the height where the side really
  // ended.
  const double side = pen.GetPosition().y;
  pen.ArcTo({radius - upper, side}, {radius - upper, side + upper}).EndCuttingPart();
  const double neck = mill.GetShoulderLength() - mill.GetFluteLength() - 2 * shrink;
  if (neck > shrink + 1e-12) {
    pen.AddCylinder(mill.GetShoulderDefinitionExtender().GetShoulderDiameter() / 2 - shrink, top + neck);
  }
  return pen;
}

krProfilePen DrawProfile(const krLolMill& mill, double shrink) {
  const double radius = GetShrunkRadius(mill, shrink), centre = mill.GetToolDiameter() / 2;
  const double neck = mill.GetOutsideDiameter() / 2 - shrink;
  // A neck may be wider than the ball by rounding.
  const double end = std::min(neck, radius);
  krProfilePen pen({0, shrink});
  // The ball goes on above its middle until it is as narrow as the neck. With a diameter of 10, a
  // neck of 6 and no shrink, that is at 5 + 4 = 9. Taking the smaller of the two radii keeps the
  // root from becoming negative.
  pen.ArcTo({0, centre}, {end, centre + std::sqrt((radius - end) * (radius + end))});
  if (!mill.HasShoulderExtension()) return pen.UpTo(mill.GetShoulderLength());
  // The neck leads straight to where the shank begins.
  const auto& shank = mill.GetShoulderDefinitionExtender();
  const double shankRadius = shank.GetShoulderDiameter() / 2 - shrink;
  pen.ClimbTo({shankRadius, shank.GetShoulderBaseLength()});
  return pen.AddCylinder(shankRadius, mill.GetShoulderLength());
}

krProfilePen DrawProfile(const krFaceMill& mill, double shrink) {
  const double radius = GetShrunkRadius(mill, shrink),
               corner = std::max(0.0, mill.GetCornerRadius() - shrink);
  const double side = (90 - mill.GetTaperAngle()) * kDegToRad;
  const double top = mill.GetOutsideDiameter() / 2 - shrink;
  krProfilePen pen({0, shrink});
  pen.LineTo({radius, shrink});
  // The centre is above the end of the flat, so the corner lies outside the tool radius and not
  // within it as on a bull mill. It ends where its direction matches the flank, which then leads
  // to the outside radius.
  pen.ArcTo({radius, shrink + corner},
            {radius + FastSin(side) * corner, (1 - FastCos(side)) * corner + shrink});
  const Point2d start = pen.GetPosition();
  pen.LineTo({top, FastTan(side) * (top - start.x) + start.y});
  return pen.UpTo(mill.GetShoulderLength());
}

krProfilePen DrawProfile(const krDrill& drill, double shrink) {
  const double radius = GetShrunkRadius(drill, shrink);
  krProfilePen pen({0, shrink});
  // The height of the tip follows from its angle: 90 degrees and a radius of 5 give 5, and a
  // blunter tip is lower.
  pen.LineTo({radius, FastTan((90 - drill.GetTipAngle() / 2) * kDegToRad) * radius + shrink});
  return DrawShank(pen, drill, shrink);
}

krProfilePen DrawProfile(const krSpotDrill& drill, double shrink) {
  const double radius = GetShrunkRadius(drill, shrink);
  krProfilePen pen({0, shrink});
  pen.LineTo({radius, FastTan((90 - drill.GetTipAngle() / 2) * kDegToRad) * radius});
  return pen.UpTo(drill.GetShoulderLength());
}

krProfilePen DrawProfile(const krCtrDrill& drill, double shrink) {
  const double radius = GetShrunkRadius(drill, shrink), tipRadius = drill.GetTipDiameter() / 2 - shrink;
  // Counted from the very tip, so the length of the pilot includes its own cone. The second cone
  // stands on the pilot's upper end.
  const double tipLength = drill.GetTipLength() - shrink;
  const double tipRise = FastTan((90 - drill.GetTipAngle() / 2) * kDegToRad),
               shoulderRise = FastTan((90 - drill.GetShoulderAngle() / 2) * kDegToRad);
  krProfilePen pen({0, shrink});
  pen.LineTo({tipRadius, tipRise * tipRadius}).LineTo({tipRadius, tipLength});
  pen.LineTo({radius, shoulderRise * (radius - tipRadius) + tipLength});
  return pen.UpTo(drill.GetShoulderLength());
}

krProfilePen DrawProfile(const krCSink& sink, double shrink) {
  return DrawCone(sink, sink.GetTipAngle(), sink.GetBottomDiameter(), shrink);
}

krProfilePen DrawProfile(const krCntrBore& bore, double shrink) {
  krProfilePen pen({0, shrink});
  pen.LineTo(
      {GetShrunkRadius(bore, shrink, L"profile tolerance larger than toolRadius or cornerRadius"), shrink});
  return pen.UpTo(bore.GetShoulderLength());
}

krProfilePen DrawProfile(const krTap& tap, double shrink) {
  // Having no bottom diameter, a tap ends round or in a point.
  return DrawCone(tap, tap.GetTipAngle(), 0, shrink);
}

// The thread stands out by half a pitch.
krProfilePen DrawProfile(const krThreadTapTool& tap, double shrink) {
  // A diameter of 10 and a pitch of 1.5 give a thread radius of 5.75 before shrink.
  const double radius = GetShrunkRadius(tap, shrink), threadRadius = radius + tap.GetPitchLength() / 2;
  krProfilePen pen({0, shrink});
  // The height in the last step is read after UpTo has moved the pen, since C++17 evaluates a
  // chained call before the arguments of the next. That makes the step back to the core level.
  pen.LineTo({threadRadius, shrink}).UpTo(tap.GetFluteLength()).LineTo({radius, pen.GetPosition().y});
  return DrawShank(pen, tap, shrink);
}

krProfilePen DrawProfile(const krReamer& reamer, double shrink) {
  // The factor applies to the radius after the shrink, so the chamfer gets smaller along with the
  // tool.
  const double radius = GetShrunkRadius(reamer, shrink), chamfer = reamer.GetChamferFactor() * radius;
  krProfilePen pen({0, shrink});
  pen.LineTo({radius - chamfer, shrink}).LineTo({radius, chamfer}).UpTo(reamer.GetFluteLength());
  return DrawShank(pen, reamer, shrink);
}

krProfilePen DrawProfile(const krBoreBar& bar, double shrink) {
  const double radius = GetShrunkRadius(bar, shrink), corner = std::max(0.0, bar.GetCornerRadius() - shrink);
  const double lean = bar.GetTaperAngle() * kDegToRad, top = bar.GetFluteLength();
  krProfilePen pen({0, shrink});
  pen.LineTo({radius - corner, shrink});
  // As on the dove mill, the arc goes past its widest point by the lean, because the flank above
  // it runs inwards. Without a lean it is a plain quarter circle.
  pen.ArcTo({radius - corner, shrink + corner},
            {radius - (1 - FastCos(lean)) * corner, (1 + FastSin(lean)) * corner + shrink});
  // Taking the start from the pen includes both corner and shrink, so the flank keeps its exact
  // angle up to the flute length.
  const Point2d start = pen.GetPosition();
  pen.ClimbTo({start.x - FastTan(lean) * (top - start.y), top});
  return pen.UpTo(bar.GetShoulderLength());
}

// From the floor of the cup down its wall, and around the rim to the middle of the back.
krProfilePen DrawProfile(const krPotGrinderTool& grinder, double shrink) {
  const auto& cup = grinder.GetCup();
  const double radius = grinder.GetToolDiameter() / 2 - shrink, top = grinder.GetFluteLength() - shrink;
  // The cup opens downwards. Without shrink, a flute length of 20 and a back of 5 put the floor at
  // 15, and a diameter of 100 with a wall of 10 puts the inner wall at a radius of 40.
  const double floor = top - (cup.backThickness - shrink), wall = radius - (cup.wallThickness - shrink);
  krProfilePen pen({0, floor});
  pen.LineTo({wall, floor}).LineTo({wall, cup.rimHeight - shrink});
  // The underside of the rim is at height 0, and its inner edge may lie elsewhere than the wall,
  // which a slope then joins to it.
  pen.LineTo({radius - (cup.rimWidth - shrink), 0}).LineTo({radius, 0}).LineTo({radius, top});
  // The whole cup counts as the cutting part, and no shank is drawn.
  return pen.LineTo({0, top}).EndCuttingPart();
}

}  // namespace cadcam
