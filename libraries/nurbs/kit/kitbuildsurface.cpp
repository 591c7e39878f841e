/*
 * Builds spline surfaces from curves: by revolving a profile, by skinning sections and by filling
 * four borders. Curves first get a common degree and common knots from 0 to 1, so that control
 * points with the same index belong together and can be laid out as a net or added. A net holds
 * the points of one u index before those of the next, and Transpose exchanges u and v for steps
 * that work in u only. Both patches add two surfaces and subtract what these share.
 */
#include "nurbs/kit/kitbuildsurface.h"

#include <algorithm>
#include <cmath>

#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"

namespace kit {
namespace {

using cadcam::krControlPoint;

// Adds the stored coordinates, which are already multiplied by their weight, together with the
// weights. At a corner of a patch the weights give 1 + 1 - 1 = 1.
krControlPoint Add(const krControlPoint& a, const krControlPoint& b, double factor = 1) {
  return {a.x + factor * b.x, a.y + factor * b.y, a.z + factor * b.z, a.weight + factor * b.weight};
}

// The same curve with the weight 1 at its start.
Curve StartAtWeightOne(Curve curve) {
  ScaleWeights(curve, 1 / curve.points.front().weight);
  return curve;
}

// From 0 to 1, clamped.
Curve Normalise(const Curve& curve, int degree) {
  const Interval domain = curve.GetDomain();
  Curve result = ElevateDegree(curve, degree);
  // The ends come out as exactly 0 and 1, which MoveToCommonKnots relies on. In a domain from 2 to
  // 6 the knot 4 becomes 0.5.
  for (double& knot : result.knots) knot = (knot - domain.low) / domain.GetLength();
  return result;
}

// The same surface with other knots and a higher degree in u.
Surface RefineU(const Surface& surface, int degree, const std::vector<double>& knots) {
  std::vector<Curve> columns;
  for (size_t j = 0; j < surface.columns; ++j) {
    columns.push_back(ChangeKnots(Normalise(GetColumn(surface, j), degree), knots));
  }
  return MakeSurfaceOfRows(columns, surface.degreeV, surface.knotsV);
}

// first + second - both, where `both` is what they have in common: the control points of a common basis.
Result<Surface> Combine(Surface first, Surface second, Surface both) {
  const int degreeU = std::max({first.degreeU, second.degreeU, both.degreeU});
  const int degreeV = std::max({first.degreeV, second.degreeV, both.degreeV});
  const auto unite = [](int degree, std::initializer_list<std::pair<int, std::vector<double>>> sources) {
    std::vector<double> knots;
    for (const auto& [sourceDegree, sourceKnots] : sources) {
      // Only the knots matter here; the points are there because Normalise raises a whole curve.
      // RefineU raises its columns the same way, so the knots agree. {0, 0, 1, 1} of degree 1
      // needs 4 - 1 - 1 = 2 points.
      Curve carrier{sourceDegree,
                    std::vector<krControlPoint>(sourceKnots.size() - static_cast<size_t>(sourceDegree) - 1,
                                                {0, 0, 0, 1}),
                    sourceKnots};
      const std::vector<double> raised = Normalise(carrier, degree).knots;
      std::vector<double> all;
      // A knot stays as often as in the list that has it most often: {0, 0, 1, 1} and {0, 0, 0.5,
      // 0.5, 1, 1} give the latter.
      std::set_union(knots.begin(), knots.end(), raised.begin(), raised.end(), std::back_inserter(all));
      knots = std::move(all);
    }
    return knots;
  };
  const std::vector<double> knotsU = unite(
      degreeU, {{first.degreeU, first.knotsU}, {second.degreeU, second.knotsU}, {both.degreeU, both.knotsU}});
  const std::vector<double> knotsV = unite(
      degreeV, {{first.degreeV, first.knotsV}, {second.degreeV, second.knotsV}, {both.degreeV, both.knotsV}});
  // Refines u, turns the surface to do the same in v, and turns it back. After this the three nets
  // have the same size and basis, so they can be added point by point.
  for (Surface* surface : {&first, &second, &both}) {
    *surface = Transpose(RefineU(Transpose(RefineU(*surface, degreeU, knotsU)), degreeV, knotsV));
  }
  for (size_t i = 0; i < first.net.size(); ++i) {
    first.net[i] = Add(Add(first.net[i], second.net[i]), both.net[i], -1);
  }
  return MakeSurface(std::move(first));
}

// The first curve keeps its direction; the second one gets the same, and the other two lead from the first to
// the second, the third one from its start.
bool Arrange(FourCurves& curves) {
  // Ends meet within a thousandth of the shortest curve, so a border of length 0 demands an exact
  // fit.
  double size = INFINITY;
  for (const Curve& curve : curves) size = std::min(size, GetLength(curve));
  const auto meets = [&](const Point& a, const Point& b) { return (a - b).Length() <= 1e-3 * size; };
  auto& [first, second, third, fourth] = curves;
  const auto startsAt = [&](Curve& curve, const Point& point) {
    // A curve that fits at neither end is left turned round, and the second look reports it.
    if (!meets(GetStart(curve), point)) curve = Reverse(curve);
    return meets(GetStart(curve), point);
  };
  if (!startsAt(third, GetStart(first))) std::swap(third, fourth);
  // The second curve comes after the third because it is turned to start where the third one ends.
  return startsAt(third, GetStart(first)) && startsAt(fourth, GetEnd(first)) &&
         startsAt(second, GetEnd(third)) && meets(GetEnd(second), GetEnd(fourth));
}

// Halves the part of a span until a cubic with the same ends and derivatives follows it.
void FollowPart(const Curve& curve, const Interval& part, double tolerance, std::vector<double>& parameters) {
  constexpr double kLeastPart = 1e-9;  // of the parameter
  Point start[kMaxOrder + 1], end[kMaxOrder + 1];
  // Both derivatives are taken from inside the part, so an edge at a knot doesn't disturb it.
  EvaluateDerivatives(curve, part.low, 1, Side::Right, start);
  EvaluateDerivatives(curve, part.high, 1, Side::Left, end);
  const double length = part.GetLength();
  const auto isFar = [&](double at) {
    const double rest = 1 - at;
    // The derivatives belong to the curve's parameter, hence the factor length. For 0.5 this is
    // the mean of the ends plus length / 8 times the start derivative minus the end derivative.
    const Point place = rest * rest * ((1 + 2 * at) * start[0] + at * length * start[1]) +
                        at * at * ((1 + 2 * rest) * end[0] - rest * length * end[1]);
    return (place - Evaluate(curve, part.low + at * length)).Length() > tolerance;
  };
  // The limit ends the halving after about 30 levels, even for a tolerance that can't be reached.
  if ((isFar(0.25) || isFar(0.5) || isFar(0.75)) && length > kLeastPart * curve.GetDomain().GetLength()) {
    const double middle = 0.5 * (part.low + part.high);
    FollowPart(curve, {part.low, middle}, tolerance, parameters);
    FollowPart(curve, {middle, part.high}, tolerance, parameters);
  } else {
    // Adds only the high end, and the lower half goes first, so the list rises without repeats.
    // The caller puts in the first value.
    parameters.push_back(part.high);
  }
}

// Within a millionth of its size. Edges at its knots stay.
Curve MakePolynomial(const Curve& curve) {
  if (!IsRational(curve)) {
    Curve result = curve;
    for (krControlPoint& p : result.points) p = ToControlPoint(ToPoint(p));
    return result;
  }
  const std::vector<Interval> spans = GetSpans(curve);
  cadcam::kr3dBoundingBox<double> box;
  for (const Interval& span : spans) {
    for (const double at : {0.0, 0.5, 1.0}) box.Extend(Evaluate(curve, span.low + at * span.GetLength()));
  }
  // A border may be a single point, which is only as exact as its coordinates are.
  const double tolerance = std::max(1e-6 * box.GetDiagonalLength(), 1e-12 * GetStart(curve).Length());
  std::vector<Curve> pieces;
  for (const Interval& span : spans) {
    std::vector<double> parameters{span.low};
    FollowPart(curve, span, tolerance, parameters);
    std::vector<Point> points, derivatives;
    for (const double t : parameters) {
      Point place[kMaxOrder + 1];
      // At the end of the span the derivative from the right would already be the next span's.
      EvaluateDerivatives(curve, t, 1, t == span.high ? Side::Left : Side::Right, place);
      points.push_back(place[0]);
      derivatives.push_back(place[1]);
    }
    pieces.push_back(InterpolateWithDerivatives(points, parameters, derivatives).value);
  }
  return Join(pieces).value;
}

// Sections that were turned or scaled have knots that differ by rounding. Both would be kept, with a span
// between them that has no width. Ends stay.
void MoveToCommonKnots(std::vector<double>& knots, const std::vector<double>& common) {
  constexpr double kSame = 1e-12;
  // Only knots between 0 and 1 are candidates, so an inner knot can't be drawn to an end. Without
  // common knots the range is empty and nothing moves.
  const auto first = std::upper_bound(common.begin(), common.end(), 0.0),
             last = std::lower_bound(first, common.end(), 1.0);
  for (double& knot : knots) {
    if (knot == 0 || knot == 1) continue;
    // 0.5 + 1e-13 moves to a common 0.5, while 0.5 + 1e-11 stays a knot of its own.
    const auto next = std::lower_bound(first, last, knot - kSame);
    if (next != last && *next <= knot + kSame) knot = *next;
  }
}

krControlPoint Offset(const krControlPoint& p, const Point& way) {
  // The result has the weight 1, so p must come from a curve whose weights are 1.
  return ToControlPoint(ToPoint(p) + way);
}

// A cubic from values and derivatives at its ends.
std::array<Point, 4> MakeCubic(const Point& start, const Point& startWay, const Point& endWay,
                               const Point& end) {
  // The derivative at an end is three times the way to the next control point: from 0 to 3 with
  // derivatives of 3 the points are 0, 1, 2, 3.
  return {start, start + startWay / 3, end - endWay / 3, end};
}

}  // namespace

// Knots are gathered in one loop and inserted in a second, because a later curve can bring knots
// that earlier ones lack. The degree given is the least one used.
void MakeCompatible(std::span<Curve> curves, int degree) {
  for (const Curve& curve : curves) degree = std::max(degree, curve.degree);
  std::vector<double> knots;
  for (Curve& curve : curves) {
    curve = Normalise(curve, degree);
    MoveToCommonKnots(curve.knots, knots);
    // Each knot as often as the curve that has it most often.
    std::vector<double> all;
    std::set_union(knots.begin(), knots.end(), curve.knots.begin(), curve.knots.end(),
                   std::back_inserter(all));
    knots = std::move(all);
  }
  for (Curve& curve : curves) curve = ChangeKnots(curve, knots);
}

// The given curves run in u and follow each other in v: a and b with three points each give a0 b0
// a1 b1 a2 b2. At least one is needed, and they must share degree, knots and number of points,
// since only the first is asked for them.
Surface MakeSurfaceOfRows(std::span<const Curve> rows, int degreeV, std::vector<double> knotsV) {
  Surface surface{rows[0].degree, degreeV,          rows[0].points.size(), rows.size(), {},
                  rows[0].knots,  std::move(knotsV)};
  for (size_t i = 0; i < surface.rows; ++i) {
    for (const Curve& row : rows) surface.net.push_back(row.points[i]);
  }
  return surface;
}

Result<Surface> MakeRevolvedSurface(const Point& axisPoint, const Point& axis, const Curve& profile,
                                    double start, double end) {
  const Result<Curve> arc = MakeEllipticArc({}, 1, 1, start, end);
  if (arc.status != Status::Success) return {{}, arc.status};
  Surface surface{
      2, profile.degree, arc.value.points.size(), profile.points.size(), {}, arc.value.knots, profile.knots};
  for (const krControlPoint& a : arc.value.points) {
    const Point direction = ToPoint(a);
    for (const krControlPoint& b : profile.points) {
      // Splits the offset along and across the axis, which must have length 1. The unit arc then
      // gives the shares of way and of its quarter turn: around z, (2, 0, 5) with the direction
      // (0, 1) goes to (0, 2, 5).
      const Point offset = ToPoint(b) - axisPoint, height = offset.Dot(axis) * axis, way = offset - height;
      const Point place = axisPoint + height + direction.x * way + direction.y * axis.Cross(way);
      surface.net.push_back(ToControlPoint(place, a.weight * b.weight));
    }
  }
  return MakeSurface(std::move(surface));
}

Result<Surface> MakeSkinSurface(std::span<const Curve> given, int degree) {
  if (given.size() < 2 || degree < 1) return {{}, Status::InvalidInput};
  degree = std::min(degree, static_cast<int>(given.size()) - 1);
  std::vector<Curve> sections(given.begin(), given.end());
  MakeCompatible(sections, 1);
  std::ranges::transform(sections, sections.begin(), StartAtWeightOne);
  // The mean of what the lines of control points would choose.
  std::vector<double> parameters(sections.size(), 0);
  const size_t count = sections[0].points.size();
  for (size_t i = 0; i < count; ++i) {
    std::vector<Point> line;
    for (const Curve& section : sections) line.push_back(ToPoint(section.points[i]));
    const std::vector<double> own = GetChordParameters(line);
    for (size_t k = 0; k < own.size(); ++k) parameters[k] += own[k];
  }
  // Written with a negation so that NaN is refused too.
  if (!(parameters.back() > 0)) return {{}, Status::InvalidInput};
  for (double& parameter : parameters) parameter /= parameters.back();
  parameters.back() = 1;

  Surface surface{sections[0].degree, degree, count, sections.size(), {}, sections[0].knots, {}};
  for (size_t i = 0; i < count; ++i) {
    std::vector<krControlPoint> points;
    for (const Curve& section : sections) points.push_back(section.points[i]);
    // The lines share parameters and degree, so their knots agree and the last ones can stand for
    // all.
    Result<Curve> line = Interpolate(points, parameters, degree);
    if (line.status != Status::Success) {
      if (std::none_of(sections.begin(), sections.end(), IsRational)) return {{}, Status::InvalidInput};
      // Between very different weights there may be some below zero.
      std::transform(sections.begin(), sections.end(), sections.begin(), MakePolynomial);
      // The sections are polynomial now, so another failure returns InvalidInput above instead of
      // calling again.
      return MakeSkinSurface(sections, degree);
    }
    surface.net.insert(surface.net.end(), line.value.points.begin(), line.value.points.end());
    surface.knotsV = std::move(line.value.knots);
  }
  return MakeSurface(std::move(surface));
}

Result<Surface> MakeCoonsPatch(const FourCurves& given) {
  FourCurves curves = given;
  if (!Arrange(curves)) return {{}, Status::InvalidInput};
  // Borders stay exact as long as curves have the same weights where they meet.
  for (Curve& curve : curves) {
    const Curve clamped = CutPiece(curve, curve.GetDomain());
    const double start = clamped.points.front().weight, end = clamped.points.back().weight;
    // After this both ends of a curve have the weight 1, so the curves agree at the corners.
    // Weights of 1 and 2 at the ends can't be scaled to that, and a close polynomial takes the
    // curve's place.
    curve = StartAtWeightOne(std::abs(start - end) <= 1e-9 * start ? clamped : MakePolynomial(clamped));
  }
  MakeCompatible(std::span(curves).first(2), 1);
  MakeCompatible(std::span(curves).last(2), 1);
  const std::vector<double> straight = {0, 0, 1, 1};
  Surface corners{1, 1, 2, 2, {}, straight, straight};
  corners.net = {curves[0].points.front(), curves[1].points.front(), curves[0].points.back(),
                 curves[1].points.back()};
  // The third and fourth curves run in v, hence the inner Transpose. Both ruled surfaces contain
  // the straight blend of the corners, so it is taken off once.
  return Combine(MakeSurfaceOfRows(std::span(curves).first(2), 1, straight),
                 Transpose(MakeSurfaceOfRows(std::span(curves).last(2), 1, straight)), std::move(corners));
}

Result<Surface> MakeBicubicCoonsPatch(const FourCurves& given, const std::array<Point, 4>& twists) {
  FourCurves curves = given;
  if (!Arrange(curves)) return {{}, Status::InvalidInput};
  // The weights must be 1 from here on, because Offset doesn't keep them.
  for (Curve& curve : curves) curve = Normalise(MakePolynomial(curve), 3);
  MakeCompatible(std::span(curves).first(2), 3);
  MakeCompatible(std::span(curves).last(2), 3);
  const auto getWay = [](const Curve& curve, double t) {
    Point derivatives[kMaxOrder + 1];
    EvaluateDerivatives(curve, t, 1, t > 0 ? Side::Left : Side::Right, derivatives);
    return derivatives[1];
  };
  const std::vector<double> cubic = {0, 0, 0, 0, 1, 1, 1, 1};
  // Two opposite curves, and how the surface leaves them: as the other two do at the corners, with the
  // twists.
  const auto blend = [&](const Curve& low, const Curve& high, const Curve& start, const Curve& end,
                         const std::array<Point, 4>& twist) {
    const auto makeWays = [&](double t, const Point& startTwist, const Point& endTwist) {
      Curve ways{3, {}, cubic};
      // The derivatives across the border, as a cubic along it: from those of one neighbour to
      // those of the other, with the twists as its own end derivatives.
      for (const Point& p : MakeCubic(getWay(start, t), startTwist, endTwist, getWay(end, t))) {
        ways.points.push_back(ToControlPoint(p));
      }
      return ChangeKnots(Normalise(ways, low.degree), low.knots);
    };
    const Curve lowWays = makeWays(0, twist[0], twist[2]), highWays = makeWays(1, twist[1], twist[3]);
    // The inner rows lie a third of the derivative away from their border, the same rule as in
    // MakeCubic for each control point.
    std::vector<Curve> rows = {low, low, high, high};
    for (size_t i = 0; i < low.points.size(); ++i) {
      rows[1].points[i] = Offset(low.points[i], ToPoint(lowWays.points[i]) / 3);
      rows[2].points[i] = Offset(high.points[i], -ToPoint(highWays.points[i]) / 3);
    }
    return MakeSurfaceOfRows(rows, 3, cubic);
  };
  const auto& [low, high, start, end] = curves;
  const Surface first = blend(low, high, start, end, twists);
  // Twist 1 belongs to u = 0, v = 1 and twist 2 to u = 1, v = 0, so these two change places when
  // the curves exchange their roles.
  const Surface second =
      Transpose(blend(start, end, low, high, {twists[0], twists[2], twists[1], twists[3]}));
  // The same with cubics in place of the curves.
  const auto simplify = [&](const Curve& curve) {
    Curve result{3, {}, cubic};
    for (const Point& p : MakeCubic(GetStart(curve), getWay(curve, 0), getWay(curve, 1), GetEnd(curve))) {
      result.points.push_back(ToControlPoint(p));
    }
    return result;
  };
  // Blending the simplified curves gives the part that first and second have in common.
  return Combine(first, second, blend(simplify(low), simplify(high), start, end, twists));
}

}  // namespace kit
