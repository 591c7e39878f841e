#include "cadcam/planar/kr2dpolygonboolean.h"

#include <algorithm>
#include <array>
#include <boost/exception/diagnostic_information.hpp>
#include <boost/geometry.hpp>
#include <boost/geometry/geometries/polygon.hpp>
#include <boost/geometry/geometries/register/point.hpp>
#include <numeric>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/kr2dgeometrypolygonizer.h"
#include "cadcam/contours/restorearcs.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krparallelfor.h"

BOOST_GEOMETRY_REGISTER_POINT_2D(cadcam::krTPoint2d<double>, double, boost::geometry::cs::cartesian, x, y)

namespace cadcam::kr2dPolygonBoolean {
namespace {

using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Point = krTPoint2d<double>;
using BoostPolygon = boost::geometry::model::polygon<Point>;
using BoostMultiPolygon = boost::geometry::model::multi_polygon<BoostPolygon>;

// Both ways points are handed over, not copied: fresh memory costs more than the operation itself.
BoostPolygon ToBoostPolygon(kr2dMultipleClosedPolyLine<double> set) {
  std::vector<bool> isHole;
  for (size_t i = 0; i < set.GetContourCount(); ++i) isHole.push_back(set.IsHole(i));
  std::vector<PolyLine> contours = std::move(set).GetContours();
  BoostPolygon polygon;
  for (size_t i = 0; i < contours.size(); ++i) {
    auto& ring = isHole[i] ? polygon.inners().emplace_back() : polygon.outer();
    static_cast<std::vector<Point>&>(ring) = std::move(contours[i].GetPoints());
  }
  return polygon;
}

// For each box the smallest index of a box that it meets, directly or through others.
std::vector<size_t> FindClusters(const std::vector<kr2dBoundingBox<double>>& boxes) {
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
  BoostMultiPolygon a, b;
};

// Polygons that can't meet are kept apart: the library compares every ring without a crossing with all
// others.
std::vector<Operands> SeparateByBoxes(Sets a, Sets b) {
  std::vector<kr2dBoundingBox<double>> boxes;
  for (const Sets* sets : {&a, &b}) {
    for (const auto& set : *sets) {
      boxes.emplace_back();
      for (const PolyLine& contour : set.GetContours()) boxes.back().Extend(contour.GetBoundingBox());
    }
  }
  const std::vector<size_t> clusters = FindClusters(boxes);
  std::vector<Operands> result(boxes.size());
  for (size_t i = 0; i < boxes.size(); ++i) {
    Operands& operands = result[clusters[i]];
    if (i < a.size()) {
      operands.a.push_back(ToBoostPolygon(std::move(a[i])));
    } else {
      operands.b.push_back(ToBoostPolygon(std::move(b[i - a.size()])));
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

BoostMultiPolygon Combine(const BoostMultiPolygon& a, const BoostMultiPolygon& b, Operation operation);

// The library sometimes loses parts of regions that touch each other in many places. The area tells.
BoostMultiPolygon CombineDifferences(const BoostMultiPolygon& a, const BoostMultiPolygon& b) {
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

BoostMultiPolygon Combine(const BoostMultiPolygon& a, const BoostMultiPolygon& b, Operation operation) {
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

kr2dBoundingBox<double> GetBox(const BoostPolygon& polygon) {
  kr2dBoundingBox<double> box;
  for (const Point& p : polygon.outer()) box.Extend(p);
  return box;
}
kr2dBoundingBox<double> GetBox(const BoostMultiPolygon& polygons) {
  kr2dBoundingBox<double> box;
  for (const BoostPolygon& polygon : polygons) box.Extend(GetBox(polygon));
  return box;
}

// Puts polygons on one side of a line to the first operands and the others to the second, about as many each.
std::array<Operands, 2> Halve(Operands operands) {
  struct Item {
    krTPoint2d<double> centre;
    BoostPolygon* polygon;
    bool isOfA;
  };
  std::vector<Item> items;
  kr2dBoundingBox<double> centres;
  for (BoostMultiPolygon* polygons : {&operands.a, &operands.b}) {
    for (BoostPolygon& polygon : *polygons) {
      const auto box = GetBox(polygon);
      items.push_back({(box.min + box.max) / 2, &polygon, polygons == &operands.a});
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
    const auto box = GetBox(half.a);
    std::copy_if(operands.b.begin(), operands.b.end(), std::back_inserter(half.b),
                 [&](const BoostPolygon& polygon) { return kr2dBoundingBoxesOverlap(GetBox(polygon), box); });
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

}  // namespace

Sets RunOnPolyLineSets(Sets a, Sets b, Operation operation) {
  kr2dMultipleClosedPolyLineUtils::SplitAllIntoGroups(a, 2);
  kr2dMultipleClosedPolyLineUtils::SplitAllIntoGroups(b, 2);
  std::vector<Operands> clusters = SeparateByBoxes(std::move(a), std::move(b));
  Sets result;
  for (BoostMultiPolygon& polygons :
       CombineAll(clusters, [&](Operands& own) { return CombineInParts(std::move(own), operation); })) {
    Append(polygons, result);
  }
  return result;
}

std::vector<Contour> Run(const std::vector<Contour>& a, const std::vector<Contour>& b, Operation operation,
                         double tolerance) {
  const auto getSets = [&](const std::vector<Contour>& contours) {
    return kr2dMultipleClosedPolyLineUtils::SplitIntoGroups(
        kr2dGeometryPolygonizer<double>::PolygonizeContours(contours, tolerance), 2, false);
  };
  const Sets result = RunOnPolyLineSets(getSets(a), getSets(b), operation);
  std::vector<Contour> references = b;
  references.insert(references.end(), a.begin(), a.end());
  return kr2dContourUtils::RestoreArcs(
      kr2dContourUtils::ToContours(kr2dMultipleClosedPolyLineUtils::CollectContours(result)), references,
      tolerance);
}

}  // namespace cadcam::kr2dPolygonBoolean
