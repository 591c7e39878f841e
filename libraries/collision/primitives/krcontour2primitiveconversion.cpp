#include "collision/primitives/krcontour2primitiveconversion.h"

#include <algorithm>
#include <cmath>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/kr2dgeometrypolygonizer.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/planar/krcontourarcfitter.h"
#include "misc/krexception.h"

namespace cc::krContour2PrimitiveConversion {

namespace {

using Arc = cadcam::kr2dArc<double>;
using Contour = cadcam::kr2dContour<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;
using Point = Contour::Point;

constexpr double kSlack = 1e-12;
constexpr double kLowest = 1e-9;  // of a piece, and its smallest radius
constexpr double kLevel = 1e-6;   // what rises less is a face, no side
constexpr double kHalfCircle = 180.000000000001;
constexpr double kMaxFittedRadius = 1000;

struct Side {
  Point start, end;

  bool GoesDown() const { return start.y > end.y + kSlack; }
  double GetRadius(double height) const {
    return std::lerp(start.x, end.x, (height - start.y) / (end.y - start.y));
  }
};

// What a profile consists of: the sides of the solid from the bottom up, arcs that can be pieces among them,
// and the sides of its bores.
struct Sides {
  struct Outer {
    Side side;
    const Arc* arc;  // null for a line
  };
  std::vector<Outer> outer;
  std::vector<Side> inner;

  // What lies beyond the axis is left out.
  void AddLine(Point start, Point end) {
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

  // A bore may be too narrow, but never too wide: where the solid bulges into it the tangents count.
  void AddBoreArc(const Arc& arc, const Side& side) {
    const Point toMiddle = (side.start + side.end) * 0.5 - arc.GetCenter();
    const double squared = toMiddle.SquaredLength(), radius = arc.GetRadius();
    Point corner = squared > kSlack ? arc.GetCenter() + toMiddle * (radius * radius / squared) : side.start;
    const bool isBetween = corner.y < side.start.y + kLevel && corner.y > side.end.y - kLevel;
    corner.y = std::clamp(corner.y, side.end.y, side.start.y);
    if (!isBetween || corner.x >= side.GetRadius(corner.y)) return AddLine(side.start, side.end);
    AddLine(side.start, corner);
    AddLine(corner, side.end);
  }

  void AddArc(const Arc& arc, double tolerance) {
    const Side side{arc.GetStartPoint(), arc.GetEndPoint()};
    const double centre = arc.GetCenter().x;
    const bool bulgesOut = centre <= std::min(side.start.x, side.end.x) + kSlack;
    const bool crossesAxis = std::min(side.start.x, side.end.x) < -kSlack;
    if (side.GoesDown()) {
      AddBoreArc(arc, side);
    } else if (bulgesOut && !crossesAxis && std::abs(arc.GetSweepAngle()) <= kHalfCircle) {
      outer.push_back({side, &arc});
    } else {
      const PolyLine chords = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(arc, tolerance);
      const auto& points = chords.GetPoints();
      for (size_t i = 1; i < points.size(); ++i) AddLine(points[i - 1], points[i]);
    }
  }
};

void AddArcPiece(const Arc& arc, double z, krPrimitiveVector& result) {
  const double radius = arc.GetRadius(), outerRadius = arc.GetCenter().x + radius;
  const double bottom = arc.GetCenter().y - radius;
  const krCollCut cut{arc.GetStartPoint().y - bottom, arc.GetEndPoint().y - bottom};
  z += arc.GetStartPoint().y;
  if (cut.upper - cut.lower <= kLowest) return;
  if (std::abs(cut.lower) <= kSlack && std::abs(cut.upper - 2 * radius) <= kSlack) {
    result.AddSphereOrTorus(outerRadius, radius, z);
  } else {
    result.AddTruncatedPrimitive(outerRadius, radius, z, cut, krCollOrigin::AllSides);
  }
}

// The side of the bore that lies next to the line at a height; null where the solid reaches the axis.
const Side* FindBore(const Side& line, double height, const std::vector<Side>& inner) {
  const Side* nearest = nullptr;
  const double radius = line.GetRadius(height);
  for (const Side& bore : inner) {
    if (height > bore.start.y || height < bore.end.y || bore.GetRadius(height) > radius + kSlack) continue;
    if (!nearest || bore.GetRadius(height) > nearest->GetRadius(height)) nearest = &bore;
  }
  return nearest;
}

void AddConePiece(const Side& line, double from, double to, const Side* bore, double z,
                  krPrimitiveVector& result) {
  if (to - from <= kLowest) return;
  const double bottom = std::max(line.GetRadius(from), kLowest), top = std::max(line.GetRadius(to), kLowest);
  result.AddCone(bottom, top, to - from, from + z, krCollOrigin::AllSides);
  if (!bore) return;
  result.GetPieces().back().bore = krCollBore{std::clamp(bore->GetRadius(from), kLowest, bottom),
                                              std::clamp(bore->GetRadius(to), kLowest, top)};
}

void AddLinePieces(const Side& line, const std::vector<Side>& inner, double z, krPrimitiveVector& result) {
  std::vector<double> heights{line.start.y, line.end.y};
  for (const Side& bore : inner) {
    for (const double height : {bore.start.y, bore.end.y}) {
      if (height > line.start.y + kSlack && height < line.end.y - kSlack) heights.push_back(height);
    }
  }
  std::sort(heights.begin(), heights.end());
  double from = heights[0];
  const Side* bore = FindBore(line, (heights[0] + heights[1]) / 2, inner);
  for (size_t i = 1; i < heights.size(); ++i) {
    const bool isLast = i + 1 == heights.size();
    const Side* next = isLast ? nullptr : FindBore(line, (heights[i] + heights[i + 1]) / 2, inner);
    if (!isLast && next == bore) continue;
    AddConePiece(line, from, heights[i], bore, z, result);
    from = heights[i];
    bore = next;
  }
}

void ConvertElements(const std::vector<Contour::Element>& elements, double z, krPrimitiveVector& result) {
  Sides sides;
  for (const Contour::Element& element : elements) {
    if (const auto* arc = dynamic_cast<const Arc*>(element.Get())) {
      sides.AddArc(*arc, std::abs(result.GetTolerance().GetValue()));
    } else if (dynamic_cast<const cadcam::kr2dLine<double>*>(element.Get())) {
      sides.AddLine(element->GetStartPoint(), element->GetEndPoint());
    } else {
      throw misc::krException(0, L"Not implemented");
    }
  }
  for (const auto& [side, arc] : sides.outer) {
    if (arc) {
      AddArcPiece(*arc, z, result);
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
  const Contour sides =
      comesDown ? Contour(profile)
                : *cadcam::krContourArcFitter::ConvertToContour(profile, kMaxFittedRadius, tolerance);
  ConvertElements(sides.GetElements(), z, result);
}

}  // namespace cc::krContour2PrimitiveConversion
