/*
 * Takes a profile apart into sides and builds pieces from them. ConvertElements first sorts the
 * elements into outer sides and bore sides, which come down; faces and what lies beyond the axis
 * drop out. Then SplitAtBores divides each outer side at the heights where bore sides start or
 * end, and each stretch becomes a ball, a torus, an arched piece or a cone, with the bore that
 * FindBore sees at its middle. The bore sides have to be complete before the first piece is made,
 * as they may come later in the profile than the side around them.
 */
#include "collision/primitives/krcontour2primitiveconversion.h"

#include <algorithm>
#include <cmath>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/planar/krcontourarcfitter.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace cc::krContour2PrimitiveConversion {

namespace {

using Arc = cadcam::kr2dArc<double>;
using Contour = cadcam::kr2dContour<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;
using Point = Contour::Point;

constexpr double kLowest = 1e-9;  // of a piece, and its smallest radius
constexpr double kLevel = 1e-6;   // what rises less is a face, no side
// Leaves room for rounding in the sweep of an exact half circle.
constexpr double kHalfCircle = 180.000000000001;
constexpr double kMaxFittedRadius = 1000;

struct Side {
  Point start, end;

  bool GoesDown() const { return start.y > end.y + kSlack; }
  double GetRadius(double height) const {
    // Works for sides that run up or down, but a level one would divide by zero.
    return std::lerp(start.x, end.x, (height - start.y) / (end.y - start.y));
  }
};

// The corners of lines around an arc, from its start to its end.
std::vector<Point> GetTangents(const Arc& arc, double tolerance) {
  const Point centre = arc.GetCenter(), toStart = arc.GetStartPoint() - centre;
  const double radius = arc.GetRadius(), sweep = arc.GetSweepAngle() * mathdef::kDegToRad;
  // Two tangents meet at radius / cos(half a step) from the centre, and this step puts the corner
  // at radius + tolerance. Radius 10 and tolerance 0.1 allow about 16.1 degrees, so a quarter
  // circle takes 6 steps. The lower limit keeps a tolerance of 0 from making the step 0.
  const double widest = 2 * std::acos(radius / (radius + std::max(tolerance, kLevel)));
  const auto count = static_cast<int>(std::ceil(std::abs(sweep) / widest));
  std::vector<Point> points{arc.GetStartPoint()};
  for (int i = 0; i < count; ++i) {
    // Each corner lies over the middle of its step, so the first and the last line touch the arc
    // at its ends.
    const double turn = (i + 0.5) * sweep / count, stretch = 1 / std::cos(sweep / count / 2);
    const double cosine = stretch * std::cos(turn), sine = stretch * std::sin(turn);
    points.push_back(centre +
                     Point(cosine * toStart.x - sine * toStart.y, sine * toStart.x + cosine * toStart.y));
  }
  points.push_back(arc.GetEndPoint());
  return points;
}

// What a profile consists of: the sides of the solid from the bottom up, arcs that can be pieces among them,
// and the sides of its bores.
struct Sides {
  struct Outer {
    Side side;
    // Points into the contour's elements, which have to outlive this.
    const Arc* arc;  // null for a line
  };
  std::vector<Outer> outer;
  std::vector<Side> inner;

  // What lies beyond the axis is left out.
  void AddLine(Point start, Point end) {
    // A line that crosses the axis is shortened to the part with positive radius. From (-2, 0) to
    // (6, 8) the axis is met after a quarter of the way, so the start becomes (0, 2).
    if (std::min(start.x, end.x) < 0 && std::max(start.x, end.x) > 0) {
      const double height = std::lerp(start.y, end.y, start.x / (start.x - end.x));
      (start.x < 0 ? start : end) = {0, height};
    }
    const Side side{start, end};
    if (std::max(start.x, end.x) <= kSlack) return;
    if (side.GoesDown()) {
      inner.push_back(side);
    } else if (std::abs(end.y - start.y) > kLevel) {
      outer.push_back({side, nullptr});
    }
  }

  void AddLines(const std::vector<Point>& points) {
    for (size_t i = 1; i < points.size(); ++i) AddLine(points[i - 1], points[i]);
  }

  // The solid lies to the left of the profile. Where a bore comes down counter-clockwise it is
  // therefore on the side of the arc's centre: tangents add material there, and chords would take
  // some away. On a clockwise bore arc the chords already add some. An arc that doesn't come down
  // stays one if its centre is no farther out than its ends, it keeps to one side of the axis and
  // it sweeps no more than half a circle.
  void AddArc(const Arc& arc, double tolerance) {
    const Side side{arc.GetStartPoint(), arc.GetEndPoint()};
    const double centre = arc.GetCenter().x;
    const bool bulgesOut = centre <= std::min(side.start.x, side.end.x) + kSlack;
    const bool crossesAxis = std::min(side.start.x, side.end.x) < -kSlack;
    if (side.GoesDown() && !arc.IsClockwise()) {
      AddLines(GetTangents(arc, tolerance));  // a bore may be too narrow, but never too wide
    } else if (!side.GoesDown() && bulgesOut && !crossesAxis &&
               std::abs(arc.GetSweepAngle()) <= kHalfCircle) {
      outer.push_back({side, &arc});
    } else {
      AddLines(cadcam::kr2dGeometryPolygonizer<double>::Polygonize(arc, tolerance).GetPoints());
    }
  }
};

// The side of the bore that lies next to the outer one at a height; null where the solid reaches the axis.
const Side* FindBore(double radius, double height, const std::vector<Side>& inner) {
  const Side* nearest = nullptr;
  for (const Side& bore : inner) {
    if (height > bore.start.y || height < bore.end.y || bore.GetRadius(height) > radius + kSlack) continue;
    if (!nearest || bore.GetRadius(height) > nearest->GetRadius(height)) nearest = &bore;
  }
  return nearest;
}

// Calls addPiece(from, to, bore) for each stretch of the outer side that has the same bore.
template <class GetRadius, class AddPiece>
void SplitAtBores(const Side& outer, const std::vector<Side>& inner, const GetRadius& getRadius,
                  const AddPiece& addPiece) {
  // An outer side from 0 to 10 with a bore that comes down from 10 to 4 gives the heights 0, 4, 10
  // and two pieces: 0 to 4 without a bore, 4 to 10 with it. The bore is looked up in the middle of
  // a stretch, since at its ends two bore sides may meet.
  std::vector<double> heights{outer.start.y, outer.end.y};
  for (const Side& bore : inner) {
    for (const double height : {bore.start.y, bore.end.y}) {
      if (height > outer.start.y + kSlack && height < outer.end.y - kSlack) heights.push_back(height);
    }
  }
  std::sort(heights.begin(), heights.end());
  const auto findBore = [&](size_t i) {
    const double middle = (heights[i] + heights[i + 1]) / 2;
    return FindBore(getRadius(middle), middle, inner);
  };
  double from = heights[0];
  const Side* bore = findBore(0);
  for (size_t i = 1; i < heights.size(); ++i) {
    const bool isLast = i + 1 == heights.size();
    const Side* next = isLast ? nullptr : findBore(i);
    if (!isLast && next == bore) continue;
    // Bore sides that share a corner put its height into the list twice; the empty stretch between
    // the two is dropped here.
    if (heights[i] - from > kLowest) addPiece(from, heights[i], bore);
    from = heights[i];
    bore = next;
  }
}

// Of the piece that was added last.
void AddBore(const Side* bore, double from, double to, krPrimitiveVector& result) {
  if (!bore) return;
  // This has to follow directly after the piece is added. FindBore lets a bore exceed the outer
  // side by the slack, so its radii are clamped to those of the piece.
  krCollPiece& piece = result.GetPieces().back();
  piece.bore = krCollBore{std::clamp(bore->GetRadius(from), kLowest, piece.GetBottomRadius()),
                          std::clamp(bore->GetRadius(to), kLowest, piece.GetTopRadius())};
}

void AddArcPieces(const Arc& arc, const std::vector<Side>& inner, double z, krPrimitiveVector& result) {
  const Point centre = arc.GetCenter();
  const double radius = arc.GetRadius(), bottom = centre.y - radius, outerRadius = centre.x + radius;
  const auto getRadius = [&](double height) {
    return krCollArc{centre.x, centre.y, radius}.GetRadiusAt(height);
  };
  const Side side{arc.GetStartPoint(), arc.GetEndPoint()};
  SplitAtBores(side, inner, getRadius, [&](double from, double to, const Side* bore) {
    // Cuts count from the lowest point of the full circle: with centre height 20 and radius 5 that
    // is 15, and an arc from 20 to 25 gets the cut 5..10.
    const krCollCut cut{from - bottom, to - bottom};
    // A whole ball or torus can't carry a bore, so one with a bore goes on as a piece cut at its
    // full range.
    if (!bore && std::abs(cut.lower) <= kSlack && std::abs(cut.upper - 2 * radius) <= kSlack) {
      return result.AddSphereOrTorus(outerRadius, radius, from + z);
    }
    result.AddTruncatedPrimitive(outerRadius, radius, from + z, cut, krCollOrigin::AllSides);
    AddBore(bore, from, to, result);
  });
}

void AddLinePieces(const Side& line, const std::vector<Side>& inner, double z, krPrimitiveVector& result) {
  // Where a line reaches the axis its radius is 0, which CreateConeElement would later refuse.
  const auto getRadius = [&](double height) { return std::max(line.GetRadius(height), kLowest); };
  SplitAtBores(line, inner, getRadius, [&](double from, double to, const Side* bore) {
    result.AddCone(getRadius(from), getRadius(to), to - from, from + z, krCollOrigin::AllSides);
    AddBore(bore, from, to, result);
  });
}

void ConvertElements(const std::vector<Contour::Element>& elements, double z, krPrimitiveVector& result) {
  Sides sides;
  for (const Contour::Element& element : elements) {
    if (const auto* arc = dynamic_cast<const Arc*>(element.Get())) {
      sides.AddArc(*arc, std::abs(result.GetTolerance().GetValue()));
    } else if (dynamic_cast<const cadcam::kr2dLine<double>*>(element.Get())) {
      sides.AddLine(element->GetStartPoint(), element->GetEndPoint());
    } else {
      // Raised while the sides are still being gathered, so the result has got no piece yet.
      throw misc::krException(0, L"Not implemented");
    }
  }
  for (const auto& [side, arc] : sides.outer) {
    if (arc) {
      AddArcPieces(*arc, sides.inner, z, result);
    } else {
      AddLinePieces(side, sides.inner, z, result);
    }
  }
}

}  // namespace

void ConvertContour(const Contour& profile, double z, krPrimitiveVector& result) {
  const Contour sides = cadcam::kr2dContourUtils::Flatten(profile);
  for (const Contour::Element& element : sides.GetElements()) {
    const auto* arc = dynamic_cast<const Arc*>(element.Get());
    if (arc && std::abs(arc->GetSweepAngle()) > kHalfCircle) {
      throw misc::krException(0, L"Sweep angle more than 180 degrees is not supported in conversion");
    }
  }
  ConvertElements(sides.GetElements(), z, result);
}

void ConvertPolyline(const PolyLine& profile, double z, krPrimitiveVector& result) {
  const auto& points = profile.GetPoints();
  const auto goesDown = [](const Point& a, const Point& b) { return Side{a, b}.GoesDown(); };
  const bool comesDown = std::adjacent_find(points.begin(), points.end(), goesDown) != points.end();
  const double tolerance = std::abs(result.GetTolerance().GetValue());
  // Fitted arcs don't pass the check in ConvertContour; AddArc itself turns a rising one of more
  // than half a circle into chords.
  const Contour sides =
      comesDown ? Contour(profile)
                : *cadcam::krContourArcFitter::ConvertToContour(profile, kMaxFittedRadius, tolerance);
  ConvertElements(sides.GetElements(), z, result);
}

}  // namespace cc::krContour2PrimitiveConversion
