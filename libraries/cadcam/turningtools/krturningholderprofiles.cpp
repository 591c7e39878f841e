/*
 * Builds closed holder outlines from the dimensions A to I, with one function per group of inserts
 * and one case per holder form. The shank runs towards negative y, and each outline ends at the
 * point where it started. Parallelogram and triangle outlines start at the cutting corner's arc
 * centre, round ones are drawn from a corner and then translated, and groove ones stretch one edge
 * by a shift. The dimensions are used unchecked, so the rules of
 * krTurningSolidDefinitionParameters::Validate have to hold already; a form without a case raises.
 */
#include "cadcam/turningtools/krturningholderprofiles.h"

#include "cadcam/planar/kr2dtranslator.h"
#include "mathdef/krangles.h"

namespace cadcam::krTurningHolderProfiles {

namespace {

using Holder = krHolderType;
using Point = krTPoint2d<double>;
using Points = std::vector<Point>;
using mathdef::kDegToRad, mathdef::FastSin, mathdef::FastCos, mathdef::FastTan;

double Tan(double degrees) {
  return FastTan(degrees * kDegToRad);
}

[[noreturn]] void Fail(const wchar_t* where, const wchar_t* text) {
  throw misc::krException(
      0, misc::krstring(L"TypedExtrudedToolHolderSolidDefinitionConverter::") + where + L": " + text);
}

// The holder's front edge runs along the insert's side, at the angle a + d below the x axis, down to the
// depth b.
void AddSideEdgePoints(Points& points, double a, double b, double c, double d) {
  const double angle = (a + d) * kDegToRad;
  // Below a right angle one point is enough: the edge reaches the depth b at x = b / tan(angle),
  // about 17.3 for 60 degrees and b = 30.
  if (angle < mathdef::kPi / 2 - 1e-12) {
    points.emplace_back(FastTan(mathdef::kPi / 2 - angle) * b, -b);
    return;
  }
  // From a right angle on, the edge follows the insert's side only for its length c and then drops
  // vertically. For 120 degrees and c = 10, turn is -30 degrees and the points are about (-5,
  // -8.66) and (-5, -b).
  const double turn = mathdef::kPi / 2 - angle;
  points.emplace_back(c * FastSin(turn), -c * FastCos(turn));
  points.emplace_back(points.back().x, -b);
}

void Append(Points& points, std::initializer_list<Point> more) {
  points.insert(points.end(), more);
}

}  // namespace

PolyLine ForParallelogram(const krTurningSolidDefinition& holder, double length1, double length2,
                          double angle) {
  const auto p = [&](char dimension) { return holder.GetParameter(dimension); };
  const double A = p('A'), B = p('B'), C = p('C'), D = p('D'), E = p('E'), F = p('F'), G = p('G');
  const double half = angle / 2 * kDegToRad;
  Points points{{0, 0}};
  switch (holder.GetHolderType()) {
    case Holder::GenericA:
      // E is measured from the y axis: the front edge falls by D / Tan(E) over the width D, about
      // 21 for D = 30 and E = 55, and is flat at 90.
      Append(points, {{0, -B}, {D - C, -B}, {D - C, -A}, {D, -A}, {D, -D / Tan(E)}});
      break;
    case Holder::GenericB:
      Append(points, {{0, -B}, {D - C, -B}, {D - C, -A}, {D, -A}, {D, -E}, {D - F, 0}});
      break;
    case Holder::GenericC:
      AddSideEdgePoints(points, F, B, length1, angle);
      Append(points, {{D - C, -B}, {D - C, -A}, {D, -A}, {D, -D / Tan(E)}});
      break;
    case Holder::GenericD:
      AddSideEdgePoints(points, G, B, length1, angle);
      // The step of GenericB, E deep and F wide, but cut into a front edge that falls at the angle
      // G: D = 30, E = F = 20 and G = 30 give about (10, -5.77) and (30, -25.77).
      Append(points,
             {{D - C, -B}, {D - C, -A}, {D, -A}, {D, -Tan(G) * (D - F) - E}, {D - F, -Tan(G) * (D - F)}});
      break;
    case Holder::GenericE:
    case Holder::GenericF: {
      const double slope = holder.GetHolderType() == Holder::GenericE ? FastTan(half) : Tan(D);
      // The outline is symmetric about the y axis, and its front edges meet the sides at this y:
      // about -8.66 for C = 30 and 60 degrees.
      const double y = -(C / 2) / slope;
      Append(points, {{-C / 2, y}, {-C / 2, -B}, {-C / 2, -A}, {C / 2, -A}, {C / 2, -B}, {C / 2, y}});
      break;
    }
    case Holder::GenericG: {
      // The insert's bisector lies on the y axis, so (-x, -y) is the far end of its left side. The
      // other points carry the same -x, which keeps the head D wide.
      const double x = FastSin(half) * length1, y = FastCos(half) * length1;
      Append(points,
             {{-x, -y}, {-x, -B}, {D - x - C, -B}, {D - x - C, -A}, {D - x, -A}, {D - x, -(D - x) / Tan(E)}});
      break;
    }
    case Holder::BoreA: {
      AddSideEdgePoints(points, D, B, length1, angle);
      // D is an angle here, not a width. The shank starts below the last side point, so that
      // point's x shifts all that follows.
      const double x = points.back().x, slope = Tan(D);
      Append(points,
             {{x, -A}, {C + x, -A}, {C + x, -slope * (C + x - F) - E}, {C + x - F, -slope * (C + x - F)}});
      break;
    }
    case Holder::BoreB:
      // The chamfer is at 45 degrees, as it falls by D - C over a width of D - C: B = 30, C = 26
      // and D = 30 lead from (0, -26) to (4, -30).
      Append(points, {{0, D - C - B}, {D - C, -B}, {D - C, -A}, {D, -A}, {D, -E}, {D - F, 0}});
      break;
    case Holder::BoreC: {
      // Here the bisector lies on the x axis, with the side of length1 below it and that of
      // length2 above; x1 and y1 place the shank, x2 and y2 the top edge.
      const double x1 = FastCos(half) * length1, y1 = FastSin(half) * length1, x2 = FastCos(half) * length2,
                   y2 = FastSin(half) * length2;
      Append(points, {{x1, -y1},
                      {D + x1 - C, y1 - B},
                      {D + x1 - C, y1 - A},
                      {D + x1, y1 - A},
                      {D + x1, y1 - E},
                      {D + x2 - F, y2},
                      {x2, y2}});
      break;
    }
    default:
      Fail(L"ParallelogramHolderProfile", L"Unexpected parallelogram insert solid definition type.");
  }
  points.emplace_back(0, 0);
  return PolyLine(points);
}

PolyLine ForRound(const krTurningSolidDefinition& holder, double halfWidth, double reach) {
  const auto p = [&](char dimension) { return holder.GetParameter(dimension); };
  const double A = p('A'), B = p('B'), C = p('C'), D = p('D'), E = p('E'), F = p('F');
  switch (holder.GetHolderType()) {
    case Holder::GenericA: {
      // Half of the widening goes to each side: B = C = 30, D = 8 and E = 45 give a side of 11 and
      // a neck of -41. The translation centres the outline on x = 0.
      const double side = (C - D) * 0.5, neck = -B - side / Tan(E);
      return kr2dTranslator::TranslatePolyLine(PolyLine({{0, 0},
                                                         {0, -B},
                                                         {-side, neck},
                                                         {-side, -A},
                                                         {C - side, -A},
                                                         {C - side, neck},
                                                         {D, -B},
                                                         {D, 0},
                                                         {0, 0}}),
                                               {-D / 2, 0});
    }
    case Holder::GenericB: {
      // The head widens to the right only, from D to C, and its left side then comes in by C - F
      // at the same angle, which leaves a shank F wide.
      const double neck = -B - (C - D) / Tan(E);
      return kr2dTranslator::TranslatePolyLine(PolyLine({{0, 0},
                                                         {0, -B},
                                                         {0, neck + (C - F) / Tan(E)},
                                                         {C - F, neck},
                                                         {C - F, -A},
                                                         {C, -A},
                                                         {C, neck},
                                                         {D, -B},
                                                         {D, 0},
                                                         {0, 0}}),
                                               {-D / 2, 0});
    }
    case Holder::BoreA:
      // B counts from the shank's end here, so the head is A - B long. The translation lets the
      // insert stand out by H at the left and by G at the top: a half width of 5 and H = 3 put the
      // left edge at x = -2.
      return kr2dTranslator::TranslatePolyLine(PolyLine({{0, 0},
                                                         {0, (D - C) / Tan(p('I')) - (A - B)},
                                                         {D - C, -(A - B)},
                                                         {D - C, -A},
                                                         {D, -A},
                                                         {D, -E},
                                                         {D - F, 0},
                                                         {0, 0}}),
                                               {p('H') - halfWidth, reach - p('G')});
    default:
      Fail(L"RoundHolderProfile", L"Unexpected round insert solid definition type.");
  }
}

PolyLine ForTriangle(const krTurningSolidDefinition& holder, const Point& nextCorner) {
  const auto p = [&](char dimension) { return holder.GetParameter(dimension); };
  const double A = p('A'), B = p('B'), C = p('C'), D = p('D'), E = p('E'), F = p('F'), x = nextCorner.x;
  switch (holder.GetHolderType()) {
    case Holder::GenericA:
      return PolyLine({{0, 0}, {0, -B}, {D - C, -B}, {D - C, -A}, {D, -A}, {D, -E}, {D - F, 0}, {0, 0}});
    case Holder::GenericB:
      return PolyLine({{0, 0},
                       nextCorner,
                       {x, -B},
                       {D + x - C, -B},
                       {D + x - C, -A},
                       {D + x, -A},
                       {D + x, -(D + x) / Tan(E)},
                       {0, 0}});
    case Holder::GenericC:
      return PolyLine({{0, 0}, {-C / 2, -B}, {-C / 2, -A}, {C / 2, -A}, {C / 2, -B}, {0, 0}});
    case Holder::GenericD:
      return PolyLine({{0, 0}, {0, -B}, {D - C, -B}, {D - C, -A}, {D, -A}, {D, -D / Tan(E)}, {0, 0}});
    case Holder::BoreA:
      // As in the round BoreA, the head is A - B long; the left side ends at -G, above the
      // shoulder: -10 and -30 for A = 100, B = 70 and G = 10.
      return PolyLine(
          {{0, 0}, {0, -p('G')}, {D - C, -(A - B)}, {D - C, -A}, {D, -A}, {D, -E}, {D - F, 0}, {0, 0}});
    default:
      Fail(L"Convert", L"Unexpected triangle insert solid definition type.");
  }
}

PolyLine ForGroove(const krTurningSolidDefinition& holder, double shift) {
  const auto p = [&](char dimension) { return holder.GetParameter(dimension); };
  const double A = p('A'), B = p('B'), C = p('C'), D = p('D'), E = p('E');
  switch (holder.GetHolderType()) {
    case Holder::GenericA: {
      const double side = (C - D) * 0.5, neck = -B - side / Tan(E);
      return PolyLine({{0, shift},
                       {0, -B},
                       {-side, neck},
                       {-side, -A},
                       {C - side, -A},
                       {C - side, neck},
                       {D, -B},
                       {D, shift},
                       {0, shift}});
    }
    case Holder::GenericB:
      return PolyLine(
          {{0, shift}, {0, -A}, {C, -A}, {C, -B - (C - D) / Tan(E)}, {D, -B}, {D, shift}, {0, shift}});
    // The insert is turned for this form, so the shift moves the left edge instead of the top. An
    // arm D high reaches sideways to x = B, and the shank beside it is C wide and runs down from D
    // to D - A.
    case Holder::GenericC:
      return PolyLine(
          {{-shift, 0}, {B, 0}, {B, D - A}, {B + C, D - A}, {B + C, D}, {-shift, D}, {-shift, 0}});
    default:
      Fail(L"Convert", L"Unexpected groove insert solid definition type.");
  }
}

}  // namespace cadcam::krTurningHolderProfiles
