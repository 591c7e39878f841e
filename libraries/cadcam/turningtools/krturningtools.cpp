/*
 * Computes flat outlines for turning inserts and for the holder bodies that carry them, from a few
 * dimensions. The constructors that take a holder store the values first and check them
 * afterwards. Most insert outlines start as a sharp polygon that is moved, turned and then
 * rounded. Triangle, square, diamond and parallelogram put the centre of one rounded corner at the
 * origin, while pentagon, hexagon, octagon and round inserts stay centred on it. Holder outlines
 * are worked out separately from the same arc centres or reaches, so a change in how an insert is
 * placed needs a matching change in its holder.
 */
#include "cadcam/turningtools/krturningtools.h"

#include "cadcam/contours/transformcontour.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/planar/kr2dtranslator.h"
#include "cadcam/profiles/smoothcorners.h"
#include "cadcam/toolparts/krtoolchecks.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"
#include "cadcam/turningtools/krgrooveinsertoutline.h"
#include "cadcam/turningtools/krturningholderprofiles.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Point = krTPoint2d<double>;
using Contour = kr2dContour<double>;
using PolyLine = kr2dPolyLine<double>;
using Units = measures::krUnitsFactory::Units;
using Holder = krHolderType;
using mathdef::FastCos, mathdef::FastSin, mathdef::FastTan, mathdef::kDegToRad, mathdef::kPi;

// Catalogues give inches with two decimals, small radii with three.
double ToUnits(double millimetres, double inches, Units units) {
  // Picks one of two given values and converts nothing: a usual 10 mm becomes 0.39 in, not 0.3937.
  return units == measures::krUnitsFactory::Inch ? inches : millimetres;
}

krHolderDefinition DefaultHolder(krInsertType insertType, Units units) {
  return krTurningSolidDefinition::CreateDefaultHolder(insertType, units);
}

// Called ahead of the checks on dimensions, so a holder made for another insert is reported first
// when several things are wrong.
void ValidateHolder(const krTurningSolidDefinition& holder, krInsertType insertType) {
  Require(holder.GetInsertType() == insertType, 2337);
}

// In the first bore form two dimensions are measured across the insert.
void CheckHolderForInscribedCircle(const krTurningSolidDefinition& holder, double diameter) {
  // Holders of other types return here without a look at G and H. For BoreA both must stay below
  // the insert's radius by more than the slack: with a diameter of 10, a G of 5 is refused.
  if (holder.GetHolderType() != Holder::BoreA) return;
  Require(holder.GetParameter('G') < diameter / 2 - kSlack, 2050);
  Require(holder.GetParameter('H') < diameter / 2 - kSlack, 2051);
}

// The inscribed circle touches each side at its middle and the corner lies pi / sides further
// round, hence the division by that cosine: a diameter of 10 gives 5 / 0.707 = 7.07 for 4 sides
// and 10 for 3.
double GetPolygonCircumradius(double diameter, int sides) {
  return diameter / 2 / FastCos(kPi / sides);
}

// Around the origin; the start angle is the direction of the first corner.
PolyLine RegularPolygon(int sides, double startAngle, double diameter) {
  PolyLine polygon;
  const double radius = GetPolygonCircumradius(diameter, sides);
  for (int i = 0; i < sides; ++i) {
    // Corners follow counter-clockwise in equal steps: 3 sides from 90 degrees give 90, 210 and
    // 330. The first corner isn't added a second time, Close joins the ends.
    const double angle = 2 * kPi * i / sides + startAngle;
    polygon.AddPoint(FastCos(angle) * radius, FastSin(angle) * radius);
  }
  polygon.Close();
  return polygon;
}

// How far a rounded corner of a polygon is from its middle.
double GetRoundedCornerReach(double diameter, double cornerRadius, int sides) {
  // Half the angle between two sides, 45 degrees for a square. The centre of the rounding lies r /
  // sin of it inside the sharp corner and the arc comes back out by r. With diameter 10, radius 1
  // and 4 sides that is 7.07 - (1.41 - 1) = 6.66.
  const double halfCorner = (sides - 2) * kPi / sides / 2;
  return GetPolygonCircumradius(diameter, sides) - (cornerRadius / FastSin(halfCorner) - cornerRadius);
}

// How the holder turns an insert with that angle at its corner.
double GetInsertRotation(const krTurningSolidDefinition& holder, double angle, const wchar_t* name) {
  // The letter that holds the angle depends on the holder type, so a new type needs its own case
  // here. The neutral types and BoreC end in the exception, which is why callers deal with them
  // before they call.
  switch (holder.GetHolderType()) {
    case Holder::GenericA:
    case Holder::GenericC:
      return angle - holder.GetParameter('F');
    case Holder::GenericB:
    case Holder::GenericD:
    case Holder::BoreB:
      return angle - holder.GetParameter('G');
    case Holder::BoreA:
      return angle - holder.GetParameter('D');
    default:
      throw misc::krException(
          0, misc::krstring(L"`anonymous-namespace'::TypeExtrudedToolCuttingPartDefinitionGetter"
                            L"::GetRotatedAngle: Unexpected ") +
                 name + L" insert holder type tool.");
  }
}

bool IsNeutral(Holder type) {
  return type == Holder::GenericE || type == Holder::GenericF || type == Holder::GenericG;
}

// Serves outlines whose corner points straight up, with its axis on y. Each edge is then half the
// corner angle away from the axis, and a turn by 90 less that half brings an edge level before the
// holder's angle is taken off: 45 for a square, 62.5 for a diamond of 55 degrees. Neutral holders
// keep the corner upright, BoreC lays it on its side.
double GetSquareRotation(const krTurningSolidDefinition& holder, double insertAngle) {
  if (IsNeutral(holder.GetHolderType())) return 0;
  if (holder.GetHolderType() == Holder::BoreC) return 90;
  return GetInsertRotation(holder, 90 - insertAngle / 2, L"square");
}

// The translation is given in the frame of the unturned polygon, so it has to be applied before
// the turn. Callers pass the vector that brings the arc centre of the first corner to the origin.
Contour RoundAndTurn(PolyLine polygon, const Point& translation, double degrees, double cornerRadius) {
  polygon = kr2dTranslator::TranslatePolyLine(polygon, translation);
  polygon.Rotate(degrees);
  return SmoothCorners(polygon, cornerRadius);
}

}  // namespace

// The tool takes its units from the holder, so the insert's dimensions have to be given in those
// units too.
krInscribedTurningTool::krInscribedTurningTool(const krHolderDefinition& holder,
                                               const krInscribedInsert& insert)
    : krTypedExtrudedTool(holder, insert.thickness, holder.GetUnits()),
      cornerRadius_(insert.cornerRadius),
      inscribedCircleDiameter_(insert.inscribedCircleDiameter) {}

krInscribedTurningTool::krInscribedTurningTool(krInsertType insertType, Units units)
    : krTypedExtrudedTool(DefaultHolder(insertType, units), units),
      cornerRadius_(ToUnits(1, 0.039, units)),
      inscribedCircleDiameter_(ToUnits(10, 0.39, units)) {}

void krInscribedTurningTool::Validate(krInsertType insertType) const {
  ValidateHolder(GetTurningHolder(), insertType);
  RequirePositive(cornerRadius_, 2342);
  RequirePositive(inscribedCircleDiameter_, 2343);
}

void krInscribedTurningTool::ValidateCornerFits() const {
  // A radius of half the diameter still passes: the corner arcs then share one centre and the
  // insert is a circle. Anything larger would turn the distances between arc centres in the
  // outline methods negative.
  Require(inscribedCircleDiameter_ / 2 + kSlack >= cornerRadius_, 2344);
}

// The thickness isn't touched, as krTypedExtrudedTool::Scale has already scaled it before it calls
// this.
void krInscribedTurningTool::ScaleInsert(double factor) {
  cornerRadius_ *= factor;
  inscribedCircleDiameter_ *= factor;
}

// Triangle

krTriangleTurningTool::krTriangleTurningTool(Units units) : krToolOf(krInsertType::Triangle, units) {}
krTriangleTurningTool::krTriangleTurningTool(const krHolderDefinition& holder,
                                             const krInscribedInsert& insert)
    : krToolOf(holder, insert) {
  // The checks read the holder and the sizes through the base class, so they run in the body, once
  // both are stored. Validate has to go first: ValidateCornerFits only compares the two sizes with
  // each other and would let a negative radius pass.
  Construct(2326, [&] {
    Validate(krInsertType::Triangle);
    ValidateCornerFits();
  });
}

Contour krTriangleTurningTool::GetInsertOutline() const {
  const krTurningSolidDefinition& holder = GetTurningHolder();
  // Direction of the corner that goes to the origin. At 150 degrees the corners stand at 150, 270
  // and 30, so the side between the first and the last is level on top; at 90 degrees one corner
  // points straight up.
  double start = 5 * kPi / 6;
  switch (holder.GetHolderType()) {
    case Holder::GenericA:
    case Holder::BoreA:
      break;
    case Holder::GenericB:
    case Holder::GenericC:
      start = kPi / 2;
      break;
    case Holder::GenericD:
      // Takes the holder's angle off the start angle, so RoundAndTurn gets no turn for a triangle:
      // an F of 30 moves the first corner from 150 to 120 degrees.
      start -= holder.GetParameter('F') * kDegToRad;
      break;
    default:
      throw misc::krException(0,
                              L"`anonymous-namespace'::TypeExtrudedToolCuttingPartDefinitionGetter::"
                              L"GetStartAngle: Unexpected triangle insert holder type tool.");
  }
  // From the middle of the insert to the centre of a corner's arc. Shrinking the inscribed circle
  // by the radius gives the triangle of arc centres: with diameter 10 and radius 1 it is (5 - 1) /
  // 0.5 = 8, against 10 to the sharp corner.
  const double toCorner = (GetInscribedCircleDiameter() / 2 - GetCornerRadius()) / FastCos(kPi / 3);
  return RoundAndTurn(RegularPolygon(3, start, GetInscribedCircleDiameter()),
                      {-FastCos(start) * toCorner, -FastSin(start) * toCorner}, 0, GetCornerRadius());
}

Contour krTriangleTurningTool::GetHolderOutline(bool) const {
  // Side of the triangle that joins the arc centres, 2 * 4 * 1.732 = 13.86 for diameter 10 and
  // radius 1. The point passed on is one side away at 240 degrees, (-6.93, -12), which is where
  // the second arc centre lies if the first corner points straight up.
  const double side = 2 * (GetInscribedCircleDiameter() / 2 - GetCornerRadius()) * FastTan(kPi / 3);
  return Contour(krTurningHolderProfiles::ForTriangle(
      GetTurningHolder(), {side * FastCos(4 * kPi / 3), side * FastSin(4 * kPi / 3)}));
}

// Square

krSquareTurningTool::krSquareTurningTool(Units units) : krToolOf(krInsertType::Square, units) {}
krSquareTurningTool::krSquareTurningTool(const krHolderDefinition& holder, const krInscribedInsert& insert)
    : krToolOf(holder, insert) {
  Construct(2329, [&] {
    Validate(krInsertType::Square);
    ValidateCornerFits();
  });
}

Contour krSquareTurningTool::GetInsertOutline() const {
  // Distance from the middle to an arc centre, 4 / 0.707 = 5.66 for diameter 10 and radius 1. The
  // first corner points up, so the insert moves down by this much.
  const double toCorner = (GetInscribedCircleDiameter() / 2 - GetCornerRadius()) / FastCos(kPi / 4);
  return RoundAndTurn(RegularPolygon(4, kPi / 2, GetInscribedCircleDiameter()),
                      {-FastCos(kPi / 2) * toCorner, -FastSin(kPi / 2) * toCorner},
                      GetSquareRotation(GetTurningHolder(), 90), GetCornerRadius());
}

Contour krSquareTurningTool::GetHolderOutline(bool) const {
  // The distance between neighbouring arc centres, not the full edge: 10 - 2 * 1 = 8. It fits the
  // insert outline, which has such a centre at the origin.
  const double side = GetInscribedCircleDiameter() - 2 * GetCornerRadius();
  return Contour(krTurningHolderProfiles::ForParallelogram(GetTurningHolder(), side, side, 90));
}

// Pentagon, hexagon and octagon

krPentagonalTurningTool::krPentagonalTurningTool(Units units) : krToolOf(krInsertType::Pentagonal, units) {}
krPentagonalTurningTool::krPentagonalTurningTool(const krHolderDefinition& holder,
                                                 const krInscribedInsert& insert)
    : krToolOf(holder, insert) {
  Construct(2330, [&] {
    Validate(krInsertType::Pentagonal);
    ValidateCornerFits();
    CheckHolderForInscribedCircle(GetTurningHolder(), GetInscribedCircleDiameter());
  });
}
Contour krPentagonalTurningTool::GetInsertOutline() const {
  // Stays centred on the origin with one corner up and isn't turned by the holder's angle, unlike
  // the triangle and square.
  return SmoothCorners(RegularPolygon(5, kPi / 2, GetInscribedCircleDiameter()), GetCornerRadius());
}
Contour krPentagonalTurningTool::GetHolderOutline(bool) const {
  const double r = GetCornerRadius(), diameter = GetInscribedCircleDiameter();
  // The widest corners stand at 18 and 162 degrees. Their arc centres lie (diameter / 2 - r) / cos
  // 36 from the middle, and the arc adds r sideways: for 10 and 1 that is 1 + 0.951 * 4.94 = 5.70,
  // a little less than the upward reach of 5.94.
  const double halfWidth = r + FastCos(kPi / 10) * (diameter / 2 - r) / FastCos(kPi / 5);
  return Contour(krTurningHolderProfiles::ForRound(GetTurningHolder(), halfWidth,
                                                   GetRoundedCornerReach(diameter, r, 5)));
}

krHexagonalTurningTool::krHexagonalTurningTool(Units units) : krToolOf(krInsertType::Hexagonal, units) {}
krHexagonalTurningTool::krHexagonalTurningTool(const krHolderDefinition& holder,
                                               const krInscribedInsert& insert)
    : krToolOf(holder, insert) {
  Construct(2333, [&] {
    Validate(krInsertType::Hexagonal);
    ValidateCornerFits();
    CheckHolderForInscribedCircle(GetTurningHolder(), GetInscribedCircleDiameter());
  });
}
Contour krHexagonalTurningTool::GetInsertOutline() const {
  return SmoothCorners(RegularPolygon(6, kPi / 2, GetInscribedCircleDiameter()), GetCornerRadius());
}
Contour krHexagonalTurningTool::GetHolderOutline(bool) const {
  const double diameter = GetInscribedCircleDiameter();
  // With a corner up, two flat sides stand upright at left and right, so the half width is just
  // the inscribed radius. Only the upward reach depends on the rounding: 5.62 for diameter 10 and
  // radius 1.
  return Contour(krTurningHolderProfiles::ForRound(GetTurningHolder(), diameter / 2,
                                                   GetRoundedCornerReach(diameter, GetCornerRadius(), 6)));
}

krOctagonalTurningTool::krOctagonalTurningTool(Units units) : krToolOf(krInsertType::Octagonal, units) {}
krOctagonalTurningTool::krOctagonalTurningTool(const krHolderDefinition& holder,
                                               const krInscribedInsert& insert)
    : krToolOf(holder, insert) {
  Construct(2332, [&] {
    Validate(krInsertType::Octagonal);
    ValidateCornerFits();
    CheckHolderForInscribedCircle(GetTurningHolder(), GetInscribedCircleDiameter());
  });
}
Contour krOctagonalTurningTool::GetInsertOutline() const {
  return SmoothCorners(RegularPolygon(8, kPi / 4, GetInscribedCircleDiameter()), GetCornerRadius());
}
Contour krOctagonalTurningTool::GetHolderOutline(bool) const {
  // Starting at 45 degrees in steps of 45 puts corners both on top and at the sides, so one reach
  // serves as half width and height: 5.33 for diameter 10 and radius 1.
  const double reach = GetRoundedCornerReach(GetInscribedCircleDiameter(), GetCornerRadius(), 8);
  return Contour(krTurningHolderProfiles::ForRound(GetTurningHolder(), reach, reach));
}

// Diamond

krDiamondTurningTool::krDiamondTurningTool(Units units)
    : krToolOf(krInsertType::Diamond, units), formAngle_(55) {}
krDiamondTurningTool::krDiamondTurningTool(const krHolderDefinition& holder, const krInscribedInsert& insert,
                                           double formAngle)
    : krToolOf(holder, insert), formAngle_(formAngle) {
  Construct(2327, [&] {
    Validate(krInsertType::Diamond);
    // Zero is refused because the outlines divide by the sine of half the angle. A right angle is
    // allowed, and the diamond is then a square.
    Require(formAngle - kSlack > 0 && formAngle <= 90 + kSlack, 2346);
    ValidateCornerFits();
  });
}
Contour krDiamondTurningTool::GetInsertOutline() const {
  const double half = formAngle_ / 2 * kDegToRad, r = GetCornerRadius();
  // Half the diagonals of a rhombus around the inscribed circle: for 55 degrees and diameter 10, x
  // = 5 / 0.887 = 5.64 and y = 5 / 0.462 = 10.83. The form angle is the one at the top and bottom
  // corners.
  const double x = GetInscribedCircleDiameter() / 2 / FastCos(half),
               y = GetInscribedCircleDiameter() / 2 / FastSin(half);
  PolyLine polygon({{0, 0}, {-x, -y}, {0, -2 * y}, {x, -y}});
  polygon.Close();
  // The top corner is at the origin and its arc centre r / sin(half) below it, so this upward move
  // brings that centre to the origin: 2.17 for radius 1 and 55 degrees.
  return RoundAndTurn(polygon, {0, r / FastSin(half)}, GetSquareRotation(GetTurningHolder(), formAngle_), r);
}
Contour krDiamondTurningTool::GetHolderOutline(bool) const {
  const double half = formAngle_ / 2 * kDegToRad;
  // Side of the smaller rhombus through the arc centres, whose inscribed radius is less by the
  // corner radius: 4 / (0.887 * 0.462) = 9.77 for 55 degrees. At 90 degrees it gives the square's
  // 8.
  const double side =
      (GetInscribedCircleDiameter() / 2 - GetCornerRadius()) / (FastCos(half) * FastSin(half));
  return Contour(krTurningHolderProfiles::ForParallelogram(GetTurningHolder(), side, side, formAngle_));
}

// Parallelogram

krParallelogramTurningTool::krParallelogramTurningTool(Units units)
    : krToolOf(DefaultHolder(krInsertType::Parallelogram, units), units),
      insert_{GetThickness(), ToUnits(1, 0.039, units), 85, ToUnits(10, 0.39, units),
              ToUnits(12, 0.47, units)} {}
krParallelogramTurningTool::krParallelogramTurningTool(const krHolderDefinition& holder, const Insert& insert)
    : krToolOf(holder, insert.thickness, holder.GetUnits()), insert_(insert) {
  Construct(2328, [&] {
    ValidateHolder(GetTurningHolder(), krInsertType::Parallelogram);
    RequirePositive(insert.cornerRadius, 2342);
    Require(insert.formAngle - kSlack > 0 && insert.formAngle <= 90 + kSlack, 2346);
    RequirePositive(insert.width, 2347);
    RequirePositive(insert.length, 2348);
    // Distance between the two leaning sides, while width is the distance between the upright
    // ones. The smaller must hold two radii: with 85 degrees, length 12 and width 10 the values
    // are 11.95 and 10, so a radius up to 5 fits.
    const double height = std::sin(insert.formAngle * kDegToRad) * insert.length;
    Require(std::min(insert.width, height) / 2 + kSlack >= insert.cornerRadius, 2278);
  });
}
Contour krParallelogramTurningTool::GetInsertOutline() const {
  const double angle = insert_.formAngle * kDegToRad, r = insert_.cornerRadius, W = insert_.width,
               L = insert_.length;
  // How far the leaning sides drop across the width, 0.87 for 85 degrees and width 10. The form
  // angle thus lies at the first corner, the one whose arc centre goes to the origin.
  const double rise = FastTan(kPi / 2 - angle) * W;
  const krTurningSolidDefinition& holder = GetTurningHolder();
  const Holder type = holder.GetHolderType();
  // One side is already upright here, so the angles differ from GetSquareRotation while the corner
  // ends up in the same place: its axis is upright for neutral holders and level for BoreC. For 85
  // degrees the turns are -42.5, 47.5, or 5 less the holder's angle.
  const double rotation = IsNeutral(type) ? -insert_.formAngle / 2
                          : type == Holder::BoreC
                              ? 90 - insert_.formAngle / 2
                              : GetInsertRotation(holder, 90 - insert_.formAngle, L"parallelogam");
  return RoundAndTurn(PolyLine({{0, 0}, {0, -L}, {W, -L - rise}, {W, -rise}, {0, 0}}),
                      {-r, r / FastTan(angle / 2)}, rotation, r);
}
Contour krParallelogramTurningTool::GetHolderOutline(bool) const {
  const double angle = insert_.formAngle * kDegToRad, r = insert_.cornerRadius;
  // What the roundings take off each side. Every side runs between a corner of the form angle and
  // one of its supplement, so one sum serves for both lengths: 1.09 + 0.92 = 2.01 for radius 1 and
  // 85 degrees. What is left is the distance between arc centres.
  const double rounded = r / FastTan(angle / 2) + r / FastTan((kPi - angle) / 2);
  return Contour(krTurningHolderProfiles::ForParallelogram(GetTurningHolder(), insert_.length - rounded,
                                                           insert_.width / FastSin(angle) - rounded,
                                                           insert_.formAngle));
}
void krParallelogramTurningTool::ScaleInsert(double factor) {
  // The form angle is left out on purpose, since scaling must not change the shape.
  for (double* length : {&insert_.thickness, &insert_.cornerRadius, &insert_.width, &insert_.length})
    *length *= factor;
}

// Round

krRoundTurningTool::krRoundTurningTool(Units units)
    : krToolOf(DefaultHolder(krInsertType::Round, units), units), diameter_(ToUnits(10, 0.39, units)) {}
krRoundTurningTool::krRoundTurningTool(const krHolderDefinition& holder, double thickness, double diameter)
    : krToolOf(holder, thickness, holder.GetUnits()), diameter_(diameter) {
  Construct(2331, [&] {
    ValidateHolder(GetTurningHolder(), krInsertType::Round);
    RequirePositive(diameter, 2349);
    CheckHolderForInscribedCircle(GetTurningHolder(), diameter);
  });
}
Contour krRoundTurningTool::GetInsertOutline() const {
  Contour circle;
  circle.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(Point(0, 0), diameter_ / 2, 0.0, 360.0));
  return circle;
}
Contour krRoundTurningTool::GetHolderOutline(bool) const {
  return Contour(krTurningHolderProfiles::ForRound(GetTurningHolder(), diameter_ / 2, diameter_ / 2));
}

// Groove

namespace {

// Both unit systems have rounded values of their own. They have to satisfy ValidateGroove's rules,
// and form B sits right at the limit: a head 1 mm wide has room for a radius of exactly 0.5.
krGrooveTurningTool::Insert GetUsualGroove(krGrooveType type, double thickness, Units units) {
  const bool inch = units == measures::krUnitsFactory::Inch;
  const double r = inch ? 0.02 : 0.5;
  switch (type) {
    case krGrooveType::A:
      return inch ? krGrooveTurningTool::Insert{thickness, type, r, 0.32, 0.16, 0.2, 0.24, 0}
                  : krGrooveTurningTool::Insert{thickness, type, r, 8, 4, 5, 6, 0};
    case krGrooveType::B:
      return inch ? krGrooveTurningTool::Insert{thickness, type, r, 0.32, 0.04, 0.12, 0.24, 10}
                  : krGrooveTurningTool::Insert{thickness, type, r, 8, 1, 3, 6, 10};
    case krGrooveType::C:
      return inch ? krGrooveTurningTool::Insert{thickness, type, r, 0.28, 0.08, 0.2, 0.24, 50}
                  : krGrooveTurningTool::Insert{thickness, type, r, 7, 2, 5, 6, 50};
    case krGrooveType::D:
    case krGrooveType::E: {
      const double angle = type == krGrooveType::D ? 0 : 20;
      return inch ? krGrooveTurningTool::Insert{thickness, type, r, 0.39, 0.16, 0.2, 0.08, angle}
                  : krGrooveTurningTool::Insert{thickness, type, r, 10, 4, 5, 2, angle};
    }
  }
  throw krcadcamException(2276);
}

// The inradius of a triangle with these sides.
double GetInradius(double a, double b, double c) {
  const double half = (a + b + c) / 2;
  // Area over half the perimeter, with the area from Heron's formula: sides 3, 4, 5 give sqrt(3 *
  // 2 * 1 / 6) = 1. For a flat triangle rounding can push the product just below zero, and the max
  // keeps the root from returning NaN.
  return std::sqrt(std::max(0.0, (half - a) * (half - b) * (half - c) / half));
}

// The largest corner radius that the head of the insert has room for.
double GetLargestCornerRadius(const krGrooveTurningTool::Insert& insert) {
  const double A = insert.a, B = insert.b, C = insert.c, D = insert.d, e = insert.e * kDegToRad;
  // slant is the length of the leaning edge over a head of width B, and side is what remains of
  // height C at its lower end. With B = 2, C = 5 and 50 degrees they are 3.11 and 2.62.
  const double slant = B / std::cos(e), side = C - std::sin(e) * slant;
  switch (insert.type) {
    case krGrooveType::A:
      return std::min({A, B, C}) / 2;
    case krGrooveType::B:
    case krGrooveType::D:
      return std::min((A - C) / 2, B / 2);
    case krGrooveType::C:
      // The tightest place is the triangle of the tall side, the leaning edge and the diagonal
      // that closes them. The usual metric form has sides 5, 3.11 and 3.29, which leaves room for
      // a radius of about 0.88.
      return GetInradius(std::hypot(side, B), slant, C);
    case krGrooveType::E:
      break;
  }
  // In E the head is wider than its base by this much, half of it on each side, so the triangle's
  // sides lean as well.
  const double overhang = B - D;
  return GetInradius(std::hypot(overhang / 2, A - C), slant, std::hypot(side, B - overhang / 2));
}

void ValidateGroove(const krGrooveTurningTool::Insert& insert) {
  // Must come first: a value outside the enum would otherwise be taken for A or C by the default
  // case below.
  Require(insert.type <= krGrooveType::E, 2276);
  RequirePositive(insert.cornerRadius, 2342);
  for (const double length : {insert.a, insert.b, insert.c, insert.d}) RequirePositive(length, 2260);
  // The upper bound keeps the cosine that GetLargestCornerRadius divides by above zero, so this
  // check has to precede that call.
  Require(insert.e + kSlack >= 0 && insert.e < 90 - kSlack, 2061);
  Require(insert.c + kSlack < insert.a, 2063);
  // The head must be narrower than the base in B and wider in D and E. In A and C it may also be
  // just as wide.
  switch (insert.type) {
    case krGrooveType::B:
      Require(insert.b + kSlack < insert.d, 2261);
      break;
    case krGrooveType::D:
    case krGrooveType::E:
      Require(insert.d < insert.b - kSlack, 2277);
      break;
    default:
      Require(insert.b - kSlack <= insert.d, 2262);
  }
  Require(GetLargestCornerRadius(insert) + kSlack >= insert.cornerRadius, 2278);
}

}  // namespace

krGrooveTurningTool::krGrooveTurningTool(Units units, krGrooveType type)
    : krToolOf(DefaultHolder(krInsertType::Groove, units), units),
      insert_(GetUsualGroove(type, GetThickness(), units)) {}
krGrooveTurningTool::krGrooveTurningTool(const krHolderDefinition& holder, const Insert& insert)
    : krToolOf(holder, insert.thickness, holder.GetUnits()), insert_(insert) {
  Construct(2334, [&] {
    ValidateHolder(GetTurningHolder(), krInsertType::Groove);
    ValidateGroove(insert);
  });
}
Contour krGrooveTurningTool::GetInsertOutline() const {
  return BuildGrooveInsertContour(insert_, GetTurningHolder().GetHolderType());
}
Contour krGrooveTurningTool::GetHolderOutline(bool forGenericTool) const {
  const krTurningSolidDefinition& holder = GetTurningHolder();
  // In A and C dimension c is the height of the head, so the part below it is a - c; in the others
  // c is that part itself. The usual metric A gives 8 - 5 = 3.
  const bool isSideways = insert_.type == krGrooveType::A || insert_.type == krGrooveType::C;
  const double shank = isSideways ? insert_.a - insert_.c : insert_.c;
  // Only ConvertHolder asks with false; the generic tool gets the profile without a shift. The
  // shift is the exact opposite of the upward move below and applies once the insert's base is at
  // least as wide as the holder's D.
  const double shift = !forGenericTool && insert_.d >= holder.GetParameter('D') - kSlack ? -shank : 0;
  const PolyLine outline = krTurningHolderProfiles::ForGroove(holder, shift);
  // Starts from the insert's own offset, so that holder and insert stay together. Forms with the
  // head in the middle also move sideways by half the difference in width: d = 6 over D = 4 gives
  // 1.
  Point move = GetTranslatePoint(insert_) +
               Point(isSideways ? 0 : (insert_.d - holder.GetParameter('D')) * 0.5, shank);
  if (holder.GetHolderType() == Holder::GenericC) {
    // A quarter turn of the offset alone, the outline itself isn't turned here: (1, 3) becomes
    // (-3, 1).
    const double cosine = FastCos(kPi / 2), sine = FastSin(kPi / 2);
    move = {move.x * cosine - move.y * sine, move.y * cosine + move.x * sine};
  }
  return Contour(kr2dTranslator::TranslatePolyLine(outline, move));
}
void krGrooveTurningTool::ScaleInsert(double factor) {
  // The angle e stays as it is. The thickness in insert_ is a copy of the tool's own and has to be
  // scaled along with it.
  for (double* length :
       {&insert_.thickness, &insert_.cornerRadius, &insert_.a, &insert_.b, &insert_.c, &insert_.d}) {
    *length *= factor;
  }
}

// Contour

krContourTurningTool::krContourTurningTool(Units units)
    : krToolOf(krHolderDefinition(krContourTurningSolidDefinition(units)), units) {}
krContourTurningTool::krContourTurningTool(const krHolderDefinition& holder, const Contour& insert,
                                           double thickness)
    : krToolOf(holder, thickness, holder.GetUnits()), insert_(insert) {
  RequireUsableOutline(insert);
}
Contour krContourTurningTool::GetHolderOutline(bool) const {
  const Contour& outline =
      ExtractSolid<krContourTurningSolidDefinition>(GetHolder().GetSolidDefinition()).GetContour();
  // A tool made from units alone has no holder outline and ends here. Otherwise the outline is
  // returned as it was given, without any fitting to the insert.
  if (outline.GetElements().empty()) {
    throw misc::krException(
        0, L"`anonymous-namespace'::TypedExtrudedToolHolderConverter::Visit: Solid can't be empty!");
  }
  return outline;
}
void krContourTurningTool::ScaleInsert(double factor) {
  insert_ = ScaleContour(insert_, factor);
}

}  // namespace cadcam
