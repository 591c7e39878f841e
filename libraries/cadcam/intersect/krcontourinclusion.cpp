/*
 * Works out how closed polylines lie in each other, and selects, groups and orients them
 * accordingly. All of it rests on the parents: for each polyline the index of the smallest one
 * around it, or its own index if there is none. Depths, children and groups come from following
 * these links up to a root. Functions that accept inclusion numbers compute them only if they get
 * none.
 */
#include "cadcam/intersect/krcontourinclusion.h"

#include <algorithm>
#include <memory>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/intersect/krpointlocation.h"
#include "cadcam/intersect/krpolylineintersection.h"
#include "cadcam/measure/contourorientation.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam::kr2dContourUtils {
namespace {

using PolyLine = kr2dPolyLine<double>;
using Numbers = std::vector<size_t>;

[[noreturn]] void Throw(const wchar_t* text) {
  throw misc::krException(0, text);
}

void RequireNoSelfIntersections(const PolyLines& polylines) {
  for (const PolyLine& polyline : polylines) {
    if (kr2dSelfIntersectionChecker::HasSelfIntersections(polyline)) {
      Throw(L"Input polygon must not have selfintersections.");
    }
  }
}

void RequireIndex(bool isInRange) {
  if (!isInRange) throw krcadcamException(2052);
}

void RequireIndices(const Numbers& parents) {
  for (const size_t parent : parents) RequireIndex(parent < parents.size());
}

Numbers GetNumbers(const PolyLines& polylines, const Numbers& given) {
  // An empty vector stands for numbers not given. One that is too short raises; surplus numbers
  // are ignored.
  if (given.empty()) return CalculateInclusionNumbers(polylines, false);
  RequireIndex(polylines.size() <= given.size());
  return given;
}

PolyLines Select(const PolyLines& polylines, const Numbers& given, bool outer) {
  const Numbers numbers = GetNumbers(polylines, given);
  PolyLines selected;
  for (size_t i = 0; i < polylines.size(); ++i) {
    // Picks the zeros if outer is true, and all other numbers if it is false.
    if ((numbers[i] == 0) == outer) selected.push_back(polylines[i]);
  }
  return selected;
}

}  // namespace

Numbers CalculateParents(const PolyLines& polylines, bool validate) {
  if (validate) RequireNoSelfIntersections(polylines);
  // By area, so that the first one found to enclose another is the smallest.
  std::vector<std::pair<double, size_t>> order;
  for (size_t i = 0; i < polylines.size(); ++i) order.emplace_back(polylines[i].Area(), i);
  // Equal areas are ordered by index. As parents are only sought further back in this order, no
  // two polylines can become each other's parent, and following the links comes to an end.
  std::sort(order.begin(), order.end());
  std::vector<kr2dBoundingBox<double>> boxes;
  // In the sorted order, so an index from the tree is a rank in it and has to go through order to
  // reach a polyline.
  for (const auto& [area, i] : order) boxes.push_back(polylines[i].GetBoundingBox());
  const krBoundingBoxesTree tree(boxes);

  // Those that many others are compared with are worth the preparation.
  struct Outer {
    size_t comparisons = 0;
    std::unique_ptr<krPointLocator> prepared;
  };
  std::vector<Outer> outers(order.size());
  Numbers parents(polylines.size());
  for (size_t k = 0; k < order.size(); ++k) {
    const size_t i = order[k].second;
    const PolyLine& inner = polylines[i];
    // Stays that way, as the mark of a root, unless an enclosing polyline turns up.
    parents[i] = i;
    tree.TraverseBehind(k, [&](size_t larger) {
      const PolyLine& outer = polylines[order[larger].second];
      auto& [comparisons, prepared] = outers[larger];
      // The first 15 comparisons do without a locator; the 16th builds one, which later ones
      // share.
      if (++comparisons == 16) prepared = std::make_unique<krPointLocator>(outer);
      const auto isSomeIn = [&](PointLocation location) {
        return krIntersection::IsSomeOfPolyLineIn(inner, outer, location, outers[larger].prepared.get());
      };
      // An inner polyline with parts on both sides of the outer one must cross it.
      if (validate && isSomeIn(PointLocation::Inside) && isSomeIn(PointLocation::Outside)) {
        Throw(L"Contours must not have intersection.");
      }
      if (!IsPolygonInsidePolygon(outer, inner, prepared.get())) return false;
      parents[i] = order[larger].second;
      return true;
    });
  }
  return parents;
}

std::vector<size_t> CalculateDepths(const std::vector<size_t>& parents) {
  RequireIndices(parents);
  std::vector<size_t> depths(parents.size());
  for (size_t i = 0; i < parents.size(); ++i) {
    // Counts the steps to the root: with parents {0, 0, 1}, polyline 2 goes to 1 and then 0, which
    // makes 2. The links must not form a cycle, or this wouldn't end.
    for (size_t j = i; parents[j] != j; j = parents[j]) ++depths[i];
  }
  return depths;
}

std::vector<std::vector<size_t>> CalculateChildren(const std::vector<size_t>& parents) {
  RequireIndices(parents);
  std::vector<std::vector<size_t>> children(parents.size());
  for (size_t i = 0; i < parents.size(); ++i) {
    // Roots point to themselves and must not become their own children.
    if (parents[i] != i) children[parents[i]].push_back(i);
  }
  return children;
}

Numbers CalculateInclusionNumbers(const PolyLines& polylines, bool validate) {
  return CalculateDepths(CalculateParents(polylines, validate));
}

std::vector<std::vector<krInclusionMember>> FindInclusionGroups(const PolyLines& polylines, size_t period,
                                                                bool validate) {
  Numbers parents = CalculateParents(polylines, validate);
  // Has to come before the loop below cuts links, as it needs the full nesting.
  Numbers numbers = CalculateDepths(parents);
  Numbers groupOfRoot(polylines.size());
  size_t groupCount = 0;
  for (size_t i = 0; i < polylines.size(); ++i) {
    // With period 2, depths 0, 1, 2, 3 become 0, 1, 0, 1, so the third polyline starts a group of
    // its own. Period 0 keeps the depths, with one group for each outermost polyline.
    if (period != 0) numbers[i] %= period;
    if (numbers[i] != 0) continue;
    // Cuts the link to the enclosing polyline, so that the walk below stops at this one.
    parents[i] = i;
    groupOfRoot[i] = groupCount++;
  }
  std::vector<std::vector<krInclusionMember>> groups(groupCount);
  for (size_t i = 0; i < polylines.size(); ++i) {
    size_t root = i;
    while (parents[root] != root) root = parents[root];
    // The walk ends at a polyline numbered 0, and those have all been given a group above.
    groups[groupOfRoot[root]].push_back({i, numbers[i]});
  }
  return groups;
}

std::vector<krInclusionGroup> CreateInclusionGroups(PolyLines polylines, size_t period, bool validate) {
  std::vector<krInclusionGroup> groups;
  for (const auto& members : FindInclusionGroups(polylines, period, validate)) {
    krInclusionGroup& group = groups.emplace_back();
    for (const auto& [index, number] : members) {
      // The groups hold indices only, and each index occurs in just one of them, so nothing is
      // moved twice.
      group.polylines.push_back(std::move(polylines[index]));
      group.inclusionNumbers.push_back(number);
    }
  }
  return groups;
}

PolyLines GetOuterPolyLines(const PolyLines& polylines, const Numbers& inclusionNumbers) {
  return Select(polylines, inclusionNumbers, true);
}
PolyLines GetInnerPolyLines(const PolyLines& polylines, const Numbers& inclusionNumbers) {
  return Select(polylines, inclusionNumbers, false);
}

void OrientByInclusion(PolyLines& polylines, bool clockwise, const Numbers& inclusionNumbers) {
  const Numbers numbers = GetNumbers(polylines, inclusionNumbers);
  // With clockwise true, number 0 passes true and number 1 false: even ones get the requested
  // direction, odd ones the opposite.
  for (size_t i = 0; i < polylines.size(); ++i) Orient(polylines[i], (numbers[i] % 2 == 1) != clockwise);
}

}  // namespace cadcam::kr2dContourUtils
