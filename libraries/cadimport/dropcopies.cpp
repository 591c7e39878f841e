#include "cadimport/dropcopies.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <set>
#include <unordered_map>
#include <utility>

#include "nurbs/curves/krcurvarrayint.h"

namespace {

using Place = std::array<double, 3>;

// The same for points that differ by rounding.
Place GetPlace(const kit::Point& p) {
  // Irrational: coordinates with a few decimals lie nowhere near the middle between two places.
  constexpr double kSize = 1e-9 / std::numbers::sqrt2;
  return {std::round(p.x / kSize), std::round(p.y / kSize), std::round(p.z / kSize)};
}

// Four places along a curve, the same in both directions. Lines, arcs and splines that were drawn twice are
// divided alike.
using Shape = std::array<Place, 4>;

Shape GetShape(const kit::Curve& curve) {
  const kit::Interval domain = curve.GetDomain();
  constexpr double kParts[] = {0, 0.25, 0.75, 1};
  Shape shape, reversed;
  for (int i = 0; i < 4; ++i) {
    const double t = domain.low + kParts[i] * (domain.high - domain.low);
    shape[i] = reversed[3 - i] = GetPlace(kit::Evaluate(curve, t));
  }
  return std::min(shape, reversed);
}

struct Hash {
  size_t operator()(const Place& place) const {
    size_t hash = 0;
    for (const double value : place) hash = hash * 0x9E3779B97F4A7C15 + std::hash<double>()(value);
    return hash;
  }
  size_t operator()(const Shape& shape) const {
    size_t hash = 0;
    for (const Place& place : shape) hash = hash * 0x9E3779B97F4A7C15 + (*this)(place);
    return hash;
  }
};

// Copies have the same ends. This is much faster than a look at their shapes, and most drawings have none.
bool HaveAllOtherEnds(const std::vector<krCurveInt>& curves) {
  std::vector<size_t> ends;
  for (const krCurveInt& curve : curves) {
    ends.push_back(Hash()(GetPlace(kit::GetStart(*curve.GetCurve()))) +
                   Hash()(GetPlace(kit::GetEnd(*curve.GetCurve()))));
  }
  std::sort(ends.begin(), ends.end());
  return std::adjacent_find(ends.begin(), ends.end()) == ends.end();
}

// Curves that differ, each with the number of its copies.
struct Drawn {
  Shape shape;
  size_t count = 0;
  bool isShared = false;  // by two outlines

  bool IsClosed() const { return shape.front() == shape.back(); }
};

// The open curves that end in one place.
struct Corner {
  std::vector<size_t> curves;
  bool isSeen = false;
};
using Corners = std::unordered_map<Place, Corner, Hash>;

// Copies that hang together are shared if they meet other curves, and those only where there are three or
// more.
void FindShared(std::vector<Drawn>& drawn, Corners& corners, const Place& start) {
  std::vector<size_t> copied;
  std::vector<Place> open = {start};
  bool meetsOthers = false, isDrawnTwice = false;
  while (!open.empty()) {
    Corner& corner = corners[open.back()];
    open.pop_back();
    if (std::exchange(corner.isSeen, true)) continue;
    bool hasOthers = corner.curves.size() == 1;
    for (const size_t i : corner.curves) {
      if (drawn[i].count == 1) {
        hasOthers = true;
        continue;
      }
      copied.push_back(i);
      open.push_back(drawn[i].shape.front());
      open.push_back(drawn[i].shape.back());
    }
    meetsOthers |= hasOthers;
    isDrawnTwice |= hasOthers && corner.curves.size() < 3;
  }
  for (const size_t i : copied) drawn[i].isShared = meetsOthers && !isDrawnTwice;
}

// The curves of outlines that were drawn in one go, but for outlines that were drawn twice.
std::vector<bool> FindOutlineCurves(const std::vector<krCurveInt>& curves,
                                    const std::vector<size_t>& numbers) {
  std::vector<bool> found(curves.size());
  std::set<std::vector<size_t>> outlines;
  for (const auto& [first, end] : FindOutlinesInOrder(curves)) {
    std::vector<size_t> outline(numbers.begin() + first, numbers.begin() + end);
    std::sort(outline.begin(), outline.end());
    const bool turnsBack = std::adjacent_find(outline.begin(), outline.end()) != outline.end();
    if (turnsBack || !outlines.insert(std::move(outline)).second) continue;
    std::fill(found.begin() + first, found.begin() + end, true);
  }
  return found;
}

}  // namespace

void DropCopies(std::vector<krCurveInt>& curves) {
  if (HaveAllOtherEnds(curves)) return;
  std::vector<Drawn> drawn;
  std::vector<size_t> numbers;  // of each curve among those that differ
  std::unordered_map<Shape, size_t, Hash> known;
  for (const krCurveInt& curve : curves) {
    const auto [shape, isNew] = known.emplace(GetShape(*curve.GetCurve()), drawn.size());
    if (isNew) drawn.push_back({shape->first});
    numbers.push_back(shape->second);
    ++drawn[shape->second].count;
  }
  if (drawn.size() == curves.size()) return;

  Corners corners;
  for (size_t i = 0; i < drawn.size(); ++i) {
    if (drawn[i].IsClosed()) continue;
    corners[drawn[i].shape.front()].curves.push_back(i);
    corners[drawn[i].shape.back()].curves.push_back(i);
  }
  for (size_t i = 0; i < drawn.size(); ++i) {
    const Place& start = drawn[i].shape.front();
    if (drawn[i].count > 1 && !drawn[i].IsClosed() && !corners[start].isSeen)
      FindShared(drawn, corners, start);
  }

  const std::vector<bool> isInOutline = FindOutlineCurves(curves, numbers);
  std::vector<size_t> staying(drawn.size());
  for (size_t i = 0; i < curves.size(); ++i) staying[numbers[i]] += isInOutline[i];
  size_t kept = 0;
  for (size_t i = 0; i < curves.size(); ++i) {
    if (!isInOutline[i]) {
      const size_t most = drawn[numbers[i]].isShared ? 2 : 1;
      if (staying[numbers[i]] >= most) continue;
      ++staying[numbers[i]];
    }
    if (kept != i) curves[kept] = std::move(curves[i]);
    ++kept;
  }
  curves.resize(kept);
}
