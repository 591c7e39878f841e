#include "cadcam/planar/kr2dpolygonboolean.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <boost/exception/diagnostic_information.hpp>
#include <boost/geometry.hpp>
#include <boost/geometry/geometries/polygon.hpp>
#include <boost/geometry/geometries/register/multi_polygon.hpp>
#include <boost/geometry/geometries/register/point.hpp>
#include <boost/geometry/geometries/register/ring.hpp>
#include <boost/iterator/iterator_facade.hpp>
#include <span>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/restorearcs.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/intersect/krcontourinclusion.h"
#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "cadcam/planar/krcornerrestorer.h"
#include "cadcam/planar/polygonizetogether.h"
#include "cadcam/planar/removecommonedges.h"
#include "cadcam/planar/removefoldbacks.h"
#include "cadcam/spatial/findclusters.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/threads/krparallelfor.h"

BOOST_GEOMETRY_REGISTER_POINT_2D(cadcam::krTPoint2d<double>, double, boost::geometry::cs::cartesian, x, y)

namespace cadcam::kr2dPolygonBoolean {
namespace {

using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;

// The operands are read where their points lie: fresh memory can cost more than the operation itself.
class Ring {
 public:
  class Iterator : public boost::iterator_facade<Iterator, const Point, boost::random_access_traversal_tag> {
   public:
    Iterator() = default;
    Iterator(const Point* point, ptrdiff_t step) : point_(point), step_(step) {}

   private:
    friend class boost::iterator_core_access;
    // As std::reverse_iterator does, one that runs backwards stands behind its point.
    const Point& dereference() const { return point_[step_ < 0 ? -1 : 0]; }
    bool equal(const Iterator& other) const { return point_ == other.point_; }
    void increment() { point_ += step_; }
    void decrement() { point_ -= step_; }
    void advance(ptrdiff_t count) { point_ += count * step_; }
    ptrdiff_t distance_to(const Iterator& other) const { return (other.point_ - point_) * step_; }

    const Point* point_ = nullptr;
    ptrdiff_t step_ = 1;
  };
  using iterator = Iterator;
  using const_iterator = Iterator;

  explicit Ring(const std::vector<Point>& points, bool isReversed = false) {
    const Point *first = points.data(), *last = first + points.size();
    begin_ = isReversed ? Iterator(last, -1) : Iterator(first, 1);
    end_ = isReversed ? Iterator(first, -1) : Iterator(last, 1);
  }

  Iterator begin() const { return begin_; }
  Iterator end() const { return end_; }

 private:
  Iterator begin_, end_;
};

struct Polygon {
  Polygon(const Ring& outer, std::vector<Ring> inners) : outer(outer), inners(std::move(inners)) {
    for (const Point& p : this->outer) box.Extend(p);
    for (const Ring& ring : this->inners) {
      for (const Point& p : ring) box.Extend(p);
    }
  }
  Polygon(const Ring& outer, std::vector<Ring> inners, const Box& box)
      : outer(outer), inners(std::move(inners)), box(box) {}
  Ring outer;
  std::vector<Ring> inners;
  Box box;
};
using Region = std::vector<Polygon>;

}  // namespace
}  // namespace cadcam::kr2dPolygonBoolean

BOOST_GEOMETRY_REGISTER_RING(cadcam::kr2dPolygonBoolean::Ring)
BOOST_GEOMETRY_REGISTER_MULTI_POLYGON(cadcam::kr2dPolygonBoolean::Region)

namespace boost::geometry::traits {

using cadcam::kr2dPolygonBoolean::Polygon;
using cadcam::kr2dPolygonBoolean::Ring;

template <>
struct tag<Polygon> {
  using type = polygon_tag;
};
template <>
struct ring_const_type<Polygon> {
  using type = const Ring&;
};
template <>
struct ring_mutable_type<Polygon> {
  using type = Ring&;
};
template <>
struct interior_const_type<Polygon> {
  using type = const std::vector<Ring>&;
};
template <>
struct interior_mutable_type<Polygon> {
  using type = std::vector<Ring>&;
};
template <>
struct exterior_ring<Polygon> {
  static const Ring& get(const Polygon& polygon) { return polygon.outer; }
};
template <>
struct interior_rings<Polygon> {
  static const std::vector<Ring>& get(const Polygon& polygon) { return polygon.inners; }
};

}  // namespace boost::geometry::traits

namespace cadcam::kr2dPolygonBoolean {
namespace {

using BoostPolygon = boost::geometry::model::polygon<Point>;
using BoostMultiPolygon = boost::geometry::model::multi_polygon<BoostPolygon>;

// Runs clockwise, a hole counter-clockwise. Empty and open polylines raise.
Ring MakeRing(const PolyLine& polyline, bool isHole) {
  const bool hasArea = polyline.IsClosed() || polyline.GetPoints().size() > 1;
  const bool isReversed = hasArea && (polyline.SignedArea() < 0) == isHole;
  return Ring(polyline.GetPoints(), isReversed);
}

void AddPolygons(const std::vector<PolyLine>& polylines, Region& region) {
  if (polylines.size() == 1) {
    region.emplace_back(MakeRing(polylines[0], false), std::vector<Ring>());
    return;
  }
  for (const auto& group : kr2dContourUtils::FindInclusionGroups(polylines, 2, false)) {
    std::vector<Ring> outer, inners;
    for (const auto& [index, number] : group) {
      (number == 0 ? outer : inners).push_back(MakeRing(polylines[index], number != 0));
    }
    region.emplace_back(outer[0], std::move(inners));
  }
}

Region ReadInPlace(const BoostMultiPolygon& polygons) {
  Region region;
  for (const BoostPolygon& polygon : polygons) {
    region.emplace_back(Ring(polygon.outer()),
                        std::vector<Ring>(polygon.inners().begin(), polygon.inners().end()));
  }
  return region;
}

struct Operands {
  Region a, b;
};

// Polygons that can't meet are kept apart: the library compares every ring without a crossing with all
// others.
std::vector<Operands> SeparateByBoxes(Operands all, double gap) {
  std::vector<Box> boxes;
  for (const Region* region : {&all.a, &all.b}) {
    for (const Polygon& polygon : *region) boxes.push_back(polygon.box);
  }
  const std::vector<size_t> clusters = FindClusters(boxes, gap);
  std::vector<Operands> result(boxes.size());
  for (size_t i = 0; i < boxes.size(); ++i) {
    Operands& operands = result[clusters[i]];
    if (i < all.a.size()) {
      operands.a.push_back(std::move(all.a[i]));
    } else {
      operands.b.push_back(std::move(all.b[i - all.a.size()]));
    }
  }
  std::erase_if(result, [](const Operands& operands) { return operands.a.empty() && operands.b.empty(); });
  return result;
}

// Empty when fewer than three different points are left.
PolyLine FromBoostRing(BoostPolygon::ring_type& ring) {
  const auto coincide = [](const Point& a, const Point& b) { return SquaredDistance(a, b) <= 1e-24; };
  PolyLine polyline;
  std::vector<Point>& points = polyline.GetPoints();
  points = std::move(ring);
  points.erase(std::unique(points.begin(), points.end(), coincide), points.end());
  if (points.size() > 2) polyline.Close();
  return points.size() > 3 ? std::move(polyline) : PolyLine();
}

void Append(BoostMultiPolygon& polygons, Sets& result) {
  for (BoostPolygon& polygon : polygons) {
    std::vector<PolyLine> contours;
    contours.push_back(FromBoostRing(polygon.outer()));
    if (contours[0].GetPoints().empty()) continue;
    for (auto& ring : polygon.inners()) {
      contours.push_back(FromBoostRing(ring));
      if (contours.back().GetPoints().empty()) contours.pop_back();
    }
    std::vector<size_t> inclusionNumbers(contours.size(), 1);
    inclusionNumbers[0] = 0;
    result.emplace_back(std::move(contours), std::move(inclusionNumbers));
  }
}

// Whether outlines touch each other or themselves, instead of crossing each time at a place of its own.
struct TouchFinder : boost::geometry::detail::overlay::overlay_null_visitor {
  template <class Turns>
  void visit_turns(int phase, const Turns& turns) {
    if (phase == 1) isTouching |= IsSomeMissing(turns);  // later the outlines' own are among them
    isTouching |= std::any_of(turns.begin(), turns.end(), [](const auto& turn) {
      return turn.method != boost::geometry::detail::overlay::method_crosses ||
             IsAtCorner(turn.operations[0].fraction) || IsAtCorner(turn.operations[1].fraction);
    });
  }
  template <class Clusters, class Turns>
  void visit_clusters(const Clusters& clusters, const Turns&) {
    isTouching |= !clusters.empty();
  }
  template <class Turns, class Turn, class Next>
  void visit_traverse_reject(const Turns&, const Turn&, const Next&,
                             boost::geometry::detail::overlay::traverse_error_type) {
    isTouching = true;
  }
  // Rounding may hide a place where a corner touches an edge. Then one outline doesn't enter the other as
  // often as it leaves it.
  template <class Turns>
  static bool IsSomeMissing(const Turns& turns) {
    const auto count = std::count_if(turns.begin(), turns.end(), [](const auto& turn) {
      return turn.operations[0].operation == boost::geometry::detail::overlay::operation_union;
    });
    return 2 * static_cast<size_t>(count) != turns.size();
  }
  // By the place on an edge. Rounding may show a corner that touches an edge as one that crosses it.
  template <class Ratio>
  static bool IsAtCorner(const Ratio& place) {
    constexpr double kSlack = 1e-9;
    const double share = place.numerator() / place.denominator();
    return share < kSlack || share > 1 - kSlack;
  }
  bool isTouching = false;
};

// What boost::geometry::union_ and the like do, but they don't say what they have seen.
template <boost::geometry::overlay_type kType>
BoostMultiPolygon Overlay(const Region& a, const Region& b, std::atomic<bool>& areTouching) {
  using namespace boost::geometry;
  using Strategy = strategy::relate::services::default_strategy<Region, Region>::type;
  using Policy = rescale_overlay_policy_type<Region, Region>::type;
  const Strategy strategy;
  const Policy policy = get_rescale_policy<Policy>(a, b, strategy);
  BoostMultiPolygon result;
  TouchFinder finder;
  detail::overlay::overlay<Region, Region, false, kType == overlay_difference, false, BoostPolygon,
                           kType>::apply(a, b, policy, std::back_inserter(result), strategy, finder);
  if (finder.isTouching) areTouching = true;
  return result;
}

BoostMultiPolygon Combine(const Region& a, const Region& b, Operation operation,
                          std::atomic<bool>& areTouching) {
  switch (operation) {
    case Operation::Intersection:
      return Overlay<boost::geometry::overlay_intersection>(a, b, areTouching);
    case Operation::Difference:
      return Overlay<boost::geometry::overlay_difference>(a, b, areTouching);
    case Operation::Union:
      return Overlay<boost::geometry::overlay_union>(a, b, areTouching);
    case Operation::SymmetricDifference:  // is made of the others
      break;
  }
  throw misc::krException(0, L"Operation is not defined.");
}

// Puts polygons on one side of a line to the first operands and the others to the second, about as many each.
std::array<Operands, 2> Halve(Operands operands) {
  struct Item {
    Point centre;
    Polygon* polygon;
    bool isOfA;
  };
  std::vector<Item> items;
  Box centres;
  for (Region* region : {&operands.a, &operands.b}) {
    for (Polygon& polygon : *region) {
      items.push_back({(polygon.box.min + polygon.box.max) / 2, &polygon, region == &operands.a});
      centres.Extend(items.back().centre);
    }
  }
  const bool isWide = centres.GetSizeX() > centres.GetSizeY();
  const auto middle = items.begin() + static_cast<ptrdiff_t>(items.size() / 2);
  std::nth_element(items.begin(), middle, items.end(), [isWide](const Item& a, const Item& b) {
    return isWide ? a.centre.x < b.centre.x : a.centre.y < b.centre.y;
  });
  std::array<Operands, 2> halves;
  for (auto item = items.begin(); item != items.end(); ++item) {
    Operands& half = halves[item < middle ? 0 : 1];
    (item->isOfA ? half.a : half.b).push_back(std::move(*item->polygon));
  }
  return halves;
}

// Says in the library's own exceptions what Boost throws.
template <class Function>
auto TranslateFailures(const Function& function) {
  try {
    return function();
  } catch (const misc::krException&) {
    throw;
  } catch (const std::exception& exception) {
    throw misc::krException(0, L"Exception from boost::geometry: " +
                                   misc::krstring(boost::diagnostic_information(exception).c_str()));
  } catch (...) {
    throw misc::krException(0, L"Unknown exception from boost.geometry");
  }
}

// Combines each pair of operands, side by side.
template <class Function>
std::vector<BoostMultiPolygon> CombineAll(std::vector<Operands>& operands, const Function& combine) {
  std::vector<BoostMultiPolygon> results(operands.size());
  misc::krParallelForEach({.chunkSize = 1}, operands, [&](const auto& operand, size_t i) {
    results[i] = TranslateFailures([&] { return combine(operand); });
  });
  return results;
}

// Gives a polygon without the holes outside of a box.
class HoleFilter {
 public:
  explicit HoleFilter(const Polygon& polygon) : polygon_(polygon), tree_(GetBoxes(polygon)) {}

  Polygon Select(const Box& box) const {
    std::vector<Ring> holes;
    tree_.Traverse(box, [&](size_t i) {
      holes.push_back(polygon_.inners[i]);
      return false;
    });
    return {polygon_.outer, std::move(holes), polygon_.box};
  }

 private:
  static std::vector<Box> GetBoxes(const Polygon& polygon) {
    std::vector<Box> boxes;
    for (const Ring& ring : polygon.inners) {
      Box& box = boxes.emplace_back();
      for (const Point& p : ring) box.Extend(p);
    }
    return boxes;
  }

  const Polygon& polygon_;
  krBoundingBoxesTree tree_;
};

// Each polygon of the first region with those of the second that it may meet: all at once to subtract them,
// one by one to find what both have in common.
std::vector<Operands> SplitIntoParts(const Operands& operands, Operation operation) {
  std::vector<Box> boxes;
  std::vector<HoleFilter> filters;
  for (const Polygon& polygon : operands.b) {
    boxes.push_back(polygon.box);
    filters.emplace_back(polygon);
  }
  const krBoundingBoxesTree tree(boxes);
  std::vector<Operands> parts;
  for (const Polygon& polygon : operands.a) {
    Region others;
    tree.Traverse(polygon.box, [&](size_t i) {
      others.push_back(filters[i].Select(polygon.box));
      if (operation == Operation::Intersection) parts.push_back({{polygon}, std::exchange(others, {})});
      return false;
    });
    if (operation != Operation::Intersection) parts.push_back({{polygon}, std::move(others)});
  }
  return parts;
}

// The library's work grows with the number of crossings times that of outlines, so many polygons are combined
// in parts.
bool AreMany(const Operands& operands) {
  return operands.a.size() + operands.b.size() > 32;
}

BoostMultiPolygon CombineInParts(const Operands& operands, Operation operation,
                                 std::atomic<bool>& areTouching) {
  if (!AreMany(operands)) return Combine(operands.a, operands.b, operation, areTouching);
  if (operation == Operation::Union) {
    const auto [first, second] = Halve(operands);
    const BoostMultiPolygon a = CombineInParts(first, operation, areTouching),
                            b = CombineInParts(second, operation, areTouching);
    return Combine(ReadInPlace(a), ReadInPlace(b), operation, areTouching);
  }
  std::vector<Operands> parts = SplitIntoParts(operands, operation);
  BoostMultiPolygon result;
  for (BoostMultiPolygon& part : CombineAll(
           parts, [&](const Operands& own) { return Combine(own.a, own.b, operation, areTouching); })) {
    std::move(part.begin(), part.end(), std::back_inserter(result));
  }
  return result;
}

// Of outer boundaries that run counter-clockwise and holes that run clockwise. Where they touch, nothing but
// that tells one from the other.
BoostMultiPolygon ToBoostPolygons(const std::vector<PolyLine>& boundaries) {
  const auto isHole = [&](size_t i) { return boundaries[i].SignedArea() < 0; };
  const auto assign = [&](size_t i, BoostPolygon::ring_type& ring) {
    ring.assign(boundaries[i].GetPoints().rbegin(), boundaries[i].GetPoints().rend());
  };
  BoostMultiPolygon result;
  std::vector<size_t> polygons(boundaries.size());
  for (size_t i = 0; i < boundaries.size(); ++i) {
    if (isHole(i)) continue;
    polygons[i] = result.size();
    assign(i, result.emplace_back().outer());
  }
  const std::vector<size_t> parents = kr2dContourUtils::CalculateParents(boundaries, false);
  for (size_t i = 0; i < boundaries.size(); ++i) {
    if (!isHole(i)) continue;
    size_t outer = parents[i];
    while (isHole(outer) && parents[outer] != outer) outer = parents[outer];
    if (!isHole(outer)) assign(i, result[polygons[outer]].inners().emplace_back());
  }
  return result;
}

// How far CombineOnGrid moves points at most.
double GetGridSlack(const Region& region) {
  double largest = 0;
  for (const Polygon& polygon : region) {
    const auto& [min, max] = polygon.box;
    largest = std::max({largest, -min.x, -min.y, max.x, max.y});
  }
  return std::ldexp(largest, -25);
}

// As near to each other two sides are one.
double GetCommonWidth(const Operands& operands) {
  return 4 * std::max(GetGridSlack(operands.a), GetGridSlack(operands.b));
}

// How much the area of a region changes by that.
double GetGridError(const Region& region) {
  return boost::geometry::perimeter(region) * GetGridSlack(region);
}

// Edges that coincided before they were rounded may cross far from their ends, and leave slivers there.
void RemoveSlivers(BoostMultiPolygon& polygons, double width) {
  const auto clean = [width](BoostPolygon::ring_type& ring) {
    if (ring.empty()) return;
    BoostPolygon::ring_type cleaned;
    for (const size_t i : RemoveFoldBacks(std::span(ring).first(ring.size() - 1), width)) {
      cleaned.push_back(ring[i]);
    }
    if (!cleaned.empty()) cleaned.push_back(Point(cleaned.front()));
    ring = std::move(cleaned);
  };
  for (BoostPolygon& polygon : polygons) {
    clean(polygon.outer());
    for (auto& inner : polygon.inners()) clean(inner);
    std::erase_if(polygon.inners(), [](const auto& inner) { return inner.empty(); });
  }
  std::erase_if(polygons, [](const BoostPolygon& polygon) { return polygon.outer().empty(); });
}

void RestoreCorners(BoostMultiPolygon& polygons, const Operands& operands, double reach) {
  std::vector<Point> corners;
  for (const Region* region : {&operands.a, &operands.b}) {
    for (const Polygon& polygon : *region) {
      corners.insert(corners.end(), polygon.outer.begin(), polygon.outer.end());
      for (const Ring& inner : polygon.inners) corners.insert(corners.end(), inner.begin(), inner.end());
    }
  }
  const krCornerRestorer restorer(corners, reach);
  for (BoostPolygon& polygon : polygons) {
    restorer.Restore(polygon.outer());
    for (auto& inner : polygon.inners()) restorer.Restore(inner);
  }
}

// Never loses anything, but moves points by up to 1 / 2^26 of the largest coordinate.
BoostMultiPolygon CombineOnGrid(const Operands& operands, Operation operation) {
  using kr2dPolygonSimplify::FillRule;
  std::vector<PolyLine> rings;
  const auto add = [&](const Ring& ring, bool isReversed) {
    rings.emplace_back();
    rings.back().GetPoints().assign(ring.begin(), ring.end());
    if (isReversed) rings.back().Reverse();
  };
  for (const Region* region : {&operands.a, &operands.b}) {
    const bool isReversed = region == &operands.a || operation != Operation::Difference;
    for (const Polygon& polygon : *region) {
      add(polygon.outer, isReversed);
      for (const Ring& inner : polygon.inners) add(inner, isReversed);
    }
  }
  const FillRule rule = operation == Operation::Union                 ? FillRule::NonZero
                        : operation == Operation::SymmetricDifference ? FillRule::EvenOdd
                        : operation == Operation::Intersection        ? FillRule::TwoOrMore
                                                                      : FillRule::Positive;
  BoostMultiPolygon result = ToBoostPolygons(kr2dPolygonSimplify::Simplify(rings, rule));
  const double width = GetCommonWidth(operands);
  RemoveSlivers(result, width);
  RestoreCorners(result, operands, width);
  return result;
}

bool HasArea(const BoostMultiPolygon& polygons, double expected, const Operands& operands) {
  const double difference = boost::geometry::area(polygons) - expected;
  return std::abs(difference) <= GetGridError(operands.a) + GetGridError(operands.b);
}

// Where regions touch each other in many places the library sometimes loses parts, or takes one region to lie
// within the other. The area tells.
BoostMultiPolygon CombineAndCheck(const Operands& operands, Operation operation) {
  constexpr double kSliverWidth = 1e-12;  // as close as points count as one
  std::atomic<bool> areTouching = false;
  if (operation == Operation::SymmetricDifference) {
    // Crossing points are the same in both, bit for bit. In the two differences rounding could part them.
    const BoostMultiPolygon all = CombineAndCheck(operands, Operation::Union);
    const BoostMultiPolygon common = CombineAndCheck(operands, Operation::Intersection);
    BoostMultiPolygon rests =
        CombineInParts({ReadInPlace(all), ReadInPlace(common)}, Operation::Difference, areTouching);
    const double expected = boost::geometry::area(all) - boost::geometry::area(common);
    if (!HasArea(rests, expected, operands)) return CombineOnGrid(operands, operation);
    RemoveSlivers(rests, kSliverWidth);
    return rests;
  }
  BoostMultiPolygon result = CombineInParts(operands, operation, areTouching);
  if (!areTouching) return result;
  BoostMultiPolygon onGrid = CombineOnGrid(operands, operation);
  if (!HasArea(result, boost::geometry::area(onGrid), operands)) return onGrid;
  RemoveSlivers(result, kSliverWidth);
  RestoreCorners(result, operands, GetCommonWidth(operands));
  return result;
}

// Sides of neighbours that rounding keeps apart, or both sides of a wall that is nothing but rounding.
BoostMultiPolygon JoinNeighbours(BoostMultiPolygon polygons, const Operands& operands, double width) {
  std::vector<krBoundaryLoop> loops;
  for (const BoostPolygon& polygon : polygons) {
    loops.emplace_back(polygon.outer());
    loops.insert(loops.end(), polygon.inners().begin(), polygon.inners().end());
  }
  if (!HaveCommonEdges(loops, width)) return polygons;
  std::vector<BoostPolygon::ring_type> reversed;
  for (const krBoundaryLoop& loop : loops) reversed.emplace_back(loop.rbegin(), loop.rend());
  const std::vector<std::vector<Point>> joined = RemoveCommonEdges({reversed.begin(), reversed.end()}, width);
  std::vector<PolyLine> boundaries(joined.begin(), joined.end());
  // A polyline leaves out an end next to the point before it.
  for (PolyLine& boundary : boundaries) boundary.Close();
  BoostMultiPolygon result = ToBoostPolygons(boundaries);
  RemoveSlivers(result, width);
  RestoreCorners(result, operands, 2 * width);
  return result;
}

Sets RunOnRegions(Operands operands, Operation operation) {
  const double width = GetCommonWidth(operands);
  std::vector<Operands> clusters = SeparateByBoxes(std::move(operands), width);
  Sets result;
  for (BoostMultiPolygon& polygons : CombineAll(clusters, [&](const Operands& own) {
         return JoinNeighbours(CombineAndCheck(own, operation), own, width);
       })) {
    Append(polygons, result);
  }
  return result;
}

}  // namespace

Sets RunOnPolyLineSets(const Sets& a, const Sets& b, Operation operation) {
  Operands operands;
  for (const auto& set : a) AddPolygons(set.GetContours(), operands.a);
  for (const auto& set : b) AddPolygons(set.GetContours(), operands.b);
  return RunOnRegions(std::move(operands), operation);
}

std::vector<Contour> Run(const std::vector<Contour>& a, const std::vector<Contour>& b, Operation operation,
                         double tolerance) {
  const auto polylines = PolygonizeTogether(std::array{&a, &b}, tolerance);
  Operands operands;
  AddPolygons(polylines[0], operands.a);
  AddPolygons(polylines[1], operands.b);
  const Sets result = RunOnRegions(std::move(operands), operation);
  Contour arcs;
  for (const auto* contours : {&b, &a}) {
    for (const Contour& contour : *contours) {
      for (const auto& element : contour.GetElements()) {
        if (dynamic_cast<const kr2dArc<double>*>(element.GetChecked())) arcs.AddGeometry(element);
      }
    }
  }
  return kr2dContourUtils::RestoreArcs(
      kr2dContourUtils::ToContours(kr2dMultipleClosedPolyLineUtils::CollectContours(result)), {arcs},
      tolerance);
}

}  // namespace cadcam::kr2dPolygonBoolean
