#include "cadcam/planar/kr2dpolygonboolean.h"

#include <algorithm>
#include <array>
#include <boost/exception/diagnostic_information.hpp>
#include <boost/geometry.hpp>
#include <boost/geometry/geometries/polygon.hpp>
#include <boost/geometry/geometries/register/multi_polygon.hpp>
#include <boost/geometry/geometries/register/point.hpp>
#include <boost/geometry/geometries/register/ring.hpp>
#include <boost/iterator/iterator_facade.hpp>
#include <numeric>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/kr2dgeometrypolygonizer.h"
#include "cadcam/contours/krcontourinclusion.h"
#include "cadcam/contours/restorearcs.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krparallelfor.h"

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

// Runs clockwise, a hole counter-clockwise. Empty polylines raise.
Ring MakeRing(const PolyLine& polyline, bool isHole) {
  const bool isReversed = polyline.IsClosed() && (polyline.SignedArea() < 0) == isHole;
  return Ring(polyline.GetPoints(), isReversed);
}

void AddPolygons(const std::vector<PolyLine>& polylines, Region& region) {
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

// For each box the smallest index of a box that it meets, directly or through others.
std::vector<size_t> FindClusters(const std::vector<Box>& boxes) {
  const krBoundingBoxesTree tree(boxes);
  std::vector<size_t> parents(boxes.size());
  std::iota(parents.begin(), parents.end(), 0);
  const auto findRoot = [&](size_t i) {
    while (parents[i] != i) i = parents[i] = parents[parents[i]];
    return i;
  };
  for (size_t i = 0; i < boxes.size(); ++i) {
    tree.Traverse(boxes[i], [&](size_t j) {
      const auto [low, high] = std::minmax({findRoot(i), findRoot(j)});
      parents[high] = low;
    });
  }
  for (size_t i = 0; i < boxes.size(); ++i) parents[i] = findRoot(i);
  return parents;
}

struct Operands {
  Region a, b;
};

// Polygons that can't meet are kept apart: the library compares every ring without a crossing with all
// others.
std::vector<Operands> SeparateByBoxes(Operands all) {
  std::vector<Box> boxes;
  for (const Region* region : {&all.a, &all.b}) {
    for (const Polygon& polygon : *region) boxes.push_back(polygon.box);
  }
  const std::vector<size_t> clusters = FindClusters(boxes);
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
    std::vector<PolyLine> contours{FromBoostRing(polygon.outer())};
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

BoostMultiPolygon Combine(const Region& a, const Region& b, Operation operation);
// The same for what other operations have left.
BoostMultiPolygon Combine(const BoostMultiPolygon& a, const BoostMultiPolygon& b, Operation operation) {
  return Combine(ReadInPlace(a), ReadInPlace(b), operation);
}

// The library sometimes loses parts of regions that touch each other in many places. The area tells.
BoostMultiPolygon CombineDifferences(const Region& a, const Region& b) {
  BoostMultiPolygon rests = Combine(a, b, Operation::Difference);
  const BoostMultiPolygon restsOfB = Combine(b, a, Operation::Difference);
  const double area = boost::geometry::area(rests) + boost::geometry::area(restsOfB);
  const auto isRight = [&](const BoostMultiPolygon& result) {
    return std::abs(boost::geometry::area(result) - area) <= 1e-9 * area;
  };
  // Both operands have the same crossing points bit for bit. Those of the two rests can differ by rounding,
  // and then their union goes wrong more often.
  BoostMultiPolygon result =
      Combine(Combine(a, b, Operation::Union), Combine(a, b, Operation::Intersection), Operation::Difference);
  if (isRight(result)) return result;
  result = Combine(rests, restsOfB, Operation::Union);
  if (isRight(result)) return result;
  // Side by side, with the boundaries that they share.
  rests.insert(rests.end(), restsOfB.begin(), restsOfB.end());
  return rests;
}

BoostMultiPolygon Combine(const Region& a, const Region& b, Operation operation) {
  BoostMultiPolygon result;
  switch (operation) {
    case Operation::Intersection:
      boost::geometry::intersection(a, b, result);
      return result;
    case Operation::Difference:
      boost::geometry::difference(a, b, result);
      return result;
    case Operation::SymmetricDifference:
      return CombineDifferences(a, b);
    case Operation::Union:
      boost::geometry::union_(a, b, result);
      return result;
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
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(operands.size()), [&](int32_t i) {
    results[i] = TranslateFailures([&] { return combine(operands[i]); });
  });
  return results;
}

// The library's work grows with the number of crossings times that of outlines, so many polygons are combined
// in parts.
constexpr size_t kFew = 32;

// Parts of the first operand with all of the second that they may meet.
void SplitIntoParts(Operands operands, std::vector<Operands>& parts) {
  if (operands.a.size() <= kFew) return parts.push_back(std::move(operands));
  for (Operands& half : Halve({std::move(operands.a), {}})) {
    Box box;
    for (const Polygon& polygon : half.a) box.Extend(polygon.box);
    std::copy_if(operands.b.begin(), operands.b.end(), std::back_inserter(half.b),
                 [&](const Polygon& polygon) { return kr2dBoundingBoxesOverlap(polygon.box, box); });
    SplitIntoParts(std::move(half), parts);
  }
}

BoostMultiPolygon CombineInParts(Operands operands, Operation operation) {
  auto& [a, b] = operands;
  if (operation == Operation::Intersection && a.size() < b.size()) std::swap(a, b);
  const size_t count = operation == Operation::Union ? a.size() + b.size() : a.size();
  if (count <= kFew || operation == Operation::SymmetricDifference) return Combine(a, b, operation);

  if (operation == Operation::Union) {
    auto [first, second] = Halve(std::move(operands));
    return Combine(CombineInParts(std::move(first), operation), CombineInParts(std::move(second), operation),
                   operation);
  }
  std::vector<Operands> parts;
  SplitIntoParts(std::move(operands), parts);
  BoostMultiPolygon result;
  for (BoostMultiPolygon& part :
       CombineAll(parts, [&](const Operands& own) { return Combine(own.a, own.b, operation); })) {
    std::move(part.begin(), part.end(), std::back_inserter(result));
  }
  return result;
}

Sets RunOnRegions(Operands operands, Operation operation) {
  std::vector<Operands> clusters = SeparateByBoxes(std::move(operands));
  Sets result;
  for (BoostMultiPolygon& polygons :
       CombineAll(clusters, [&](Operands& own) { return CombineInParts(std::move(own), operation); })) {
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
  const auto polylinesOfA = kr2dGeometryPolygonizer<double>::PolygonizeContours(a, tolerance);
  const auto polylinesOfB = kr2dGeometryPolygonizer<double>::PolygonizeContours(b, tolerance);
  Operands operands;
  AddPolygons(polylinesOfA, operands.a);
  AddPolygons(polylinesOfB, operands.b);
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
