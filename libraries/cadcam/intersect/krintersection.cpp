/*
 * Finds the common points of two curves by breaking contours down into lines and arcs and solving
 * the pairs that come close. Intersect wraps the curves as Operands, which hold lengths and boxes,
 * and IntersectOperands recurses: a contour on either side is walked by IntersectWithContour until
 * IntersectPair gets two plain curves. On the way back, parameters on an element become parameters
 * on its contour, level by level. Curve and Operand keep pointers to the geometries, which must
 * outlive them.
 */
#include "cadcam/intersect/krintersection.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/intersect/krlinearcintersection.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam::krIntersection {
namespace {

using Geometry = kr2dGeometry<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Contour = kr2dContour<double>;
using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Records = std::vector<IntersectionRecord>;

// One of the three is set.
struct Curve {
  const Line* line = nullptr;
  const Arc* arc = nullptr;
  const Contour* contour = nullptr;

  explicit Curve(const Geometry& geometry) {
    VisitWith(geometry, krOverloaded{
                            [&](const Line& own) { line = &own; },
                            [&](const Arc& own) { arc = &own; },
                            [&](const Contour& own) { contour = &own; },
                            [](const Geometry& other) { ThrowNotImplemented(other); },
                        });
  }
};

// The last branch passes the second curve in front, for two lines as well as for an arc with a
// line, so its records come back with exchanged parameters and must be swapped.
Records IntersectPair(const Curve& first, const Curve& second) {
  if (first.line && second.arc) return IntersectLineArc(*first.line, *second.arc);
  if (first.arc && second.arc) return IntersectArcs(*first.arc, *second.arc);
  Records records =
      first.line ? IntersectLines(*second.line, *first.line) : IntersectLineArc(*second.line, *first.arc);
  SwapParameters(records);
  return records;
}

// A curve with what every pair needs of it, computed once.
struct Operand {
  Curve curve;
  // A line's or arc's box is widened by a tolerance that grows with its scale, and a contour's box
  // unites those of its elements. Without this margin the box tests would drop points that
  // FindParameter accepts.
  Box box;  // of all points that count as lying on the curve
  double length = 0;
  double start = 0;  // of an element: the length of its contour up to it

  struct Chain {
    std::vector<Operand> elements;
    bool isClosed;
    std::optional<krBoundingBoxesTree> tree;
  };
  // Null for a line or arc, which is how the functions below tell a contour.
  std::unique_ptr<Chain> chain;  // of a contour

  Operand(const Geometry& geometry, bool isSearchedOften) : curve(geometry) {
    if (curve.contour) {
      AddElements(isSearchedOften);
      return;
    }
    box = geometry.GetBoundingBox();
    length = geometry.GetLength();
    box.Inflate(kPointTolerance * std::max(1.0, krScaleCalculator<double>::GetScale(geometry)));
  }

  Point GetStartPoint() const {
    return curve.line  ? curve.line->GetStartPoint()
           : curve.arc ? curve.arc->GetStartPoint()
                       : curve.contour->GetStartPoint();
  }

  // The parameter on this contour of one on its element.
  double GetParameter(const Operand& element, double t) const {
    // With elements of length 2 and 6, t = 0.5 on the second gives (2 + 0.5 * 6) / 8 = 0.625. For
    // a contour without length, 0 avoids the division.
    return length > 0 ? (element.start + t * element.length) / length : 0;
  }

  // Calls visit(element) for the elements of this contour that the box meets, in their order.
  template <class Visit>
  void ForEachNear(const Box& searched, const Visit& visit) const {
    if (chain->tree) {
      chain->tree->Traverse(searched, [&](size_t i) { visit(chain->elements[i]); });
      return;
    }
    for (const Operand& element : chain->elements) {
      if (kr2dBoundingBoxesOverlap(element.box, searched)) visit(element);
    }
  }

 private:
  void AddElements(bool isSearchedOften) {
    const auto& elements = curve.contour->GetElements();
    chain = std::make_unique<Chain>();
    chain->isClosed = curve.contour->IsClosed();
    chain->elements.reserve(elements.size());
    std::vector<Box> boxes;
    for (const Contour::Element& element : elements) {
      Operand& added = chain->elements.emplace_back(*element, isSearchedOften);
      added.start = length;
      length += added.length;
      box.Extend(added.box);
      if (isSearchedOften) boxes.push_back(added.box);
    }
    if (isSearchedOften) chain->tree.emplace(boxes);
  }
};

// The parameter of a point that lies on the curve.
std::optional<double> FindParameter(const Operand& operand, const Point& p) {
  const Box box(p, p);
  if (!kr2dBoundingBoxesOverlap(operand.box, box)) return std::nullopt;
  std::optional<double> found;
  if (operand.chain) {
    operand.ForEachNear(box, [&](const Operand& element) {
      if (found) return;
      if (const auto t = FindParameter(element, p)) found = operand.GetParameter(element, *t);
    });
    return found;
  }
  double t;
  Point nearest;
  const double distance = operand.curve.line
                              ? krMinSquaredDistance::CalculateToLine(p, *operand.curve.line, t, nearest)
                              : krMinSquaredDistance::CalculateToArc(p, *operand.curve.arc, t, nearest);
  if (distance <= kPointTolerance * kPointTolerance) found = t;
  return found;
}

Records IntersectOperands(const Operand& first, const Operand& second);

// Walks along the contour; its parameters are the second ones.
Records IntersectWithContour(const Operand& operand, const Operand& contour) {
  Records records;
  // A joint may be found in both of its elements: with lengths 2 and 6, the end of the first and
  // the start of the second both give 0.25, and the later record is dropped. Only the last record
  // is compared, so the elements must come in order.
  const auto isRepeated = [&](double t) {
    return !records.empty() && std::abs(records.back().second - t) <= kPointTolerance;
  };
  contour.ForEachNear(operand.box, [&](const Operand& element) {
    // The start of an open contour is no joint, so nothing can be lost there between two elements;
    // in a closed one it joins the last element and is checked too.
    bool isStartCovered = &element == &contour.chain->elements[0] && !contour.chain->isClosed;
    for (IntersectionRecord record : IntersectOperands(operand, element)) {
      const bool isAtStart = std::abs(record.second) <= kPointTolerance;
      isStartCovered |= isAtStart;
      record.second = contour.GetParameter(element, record.second);
      if (!isAtStart || !isRepeated(record.second)) records.push_back(record);
    }
    // Rounding may take a joint out of both elements.
    const double t = contour.GetParameter(element, 0);
    if (isStartCovered || isRepeated(t)) return;
    const Point joint = element.GetStartPoint();
    // IntersectArcs, for one, takes parameters from 0 to 1 without a margin, so a point slightly
    // beyond the ends of both neighbours is lost. FindParameter measures the distance instead.
    if (const auto found = FindParameter(operand, joint)) records.push_back({*found, t, joint});
  });
  return records;
}

Records IntersectOperands(const Operand& first, const Operand& second) {
  // With two contours the first is walked outermost, which fixes the order of the records. The
  // walk puts its parameters second, hence the swap.
  if (first.chain) {
    Records records = IntersectWithContour(second, first);
    SwapParameters(records);
    return records;
  }
  return second.chain ? IntersectWithContour(first, second) : IntersectPair(first.curve, second.curve);
}

}  // namespace

Records Intersect(const Geometry& first, const Geometry& second) {
  const Curve a(first), b(second);
  // Two plain curves need no boxes. A single contour is searched just once and gets no tree; of
  // two, the second is searched anew for the elements of the first.
  if (!a.contour && !b.contour) return IntersectPair(a, b);
  const bool areContours = a.contour && b.contour;
  return IntersectOperands(Operand(first, areContours), Operand(second, areContours));
}

bool HasIntersection(const Geometry& first, const Geometry& second) {
  return !Intersect(first, second).empty();
}

bool ContoursIntersect(const Contour& first, const Contour& second) {
  return kr2dBoundingBoxesOverlap(first.GetBoundingBox(), second.GetBoundingBox()) &&
         HasIntersection(first, second);
}

bool HasIntersections(const Geometry& first, const Geometry& second, Records& records) {
  const Records found = Intersect(first, second);
  records.insert(records.end(), found.begin(), found.end());
  return !found.empty();
}

bool GetIntersectionParameters(const Geometry& first, const Geometry& second, std::vector<double>& onFirst) {
  std::vector<double> onSecond;
  return GetIntersectionParameters(first, second, onFirst, onSecond);
}

bool GetIntersectionParameters(const Geometry& first, const Geometry& second, std::vector<double>& onFirst,
                               std::vector<double>& onSecond) {
  const Records found = Intersect(first, second);
  for (const IntersectionRecord& record : found) {
    onFirst.push_back(record.first);
    onSecond.push_back(record.second);
  }
  return !found.empty();
}

void IntersectWithSegments(const Geometry& curve, const kr2dPolyLine<double>& polyline,
                           const std::function<void(size_t, const Records&)>& visit) {
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 2) return;
  const Operand prepared(curve, true);
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    // Segments without a hit are visited too, with an empty list. The Operand holds only the
    // address of the temporary Line, which lives until this statement ends; an Operand kept longer
    // would need a Line that lasts as long.
    visit(i, IntersectOperands(prepared, Operand(Line(points[i], points[i + 1]), false)));
  }
}

}  // namespace cadcam::krIntersection
