/*
 * Joins neighbouring cells of a surface grid wherever a larger quadrangle still lies within the
 * tolerance. The whole grid is halved again and again until each range is flat enough and encloses
 * no loop, or is a single cell. The halvings form a binary tree, which is stored in the grid only
 * if it saves more than a third of the cells. The surface is evaluated once, up front, and all
 * tests read those points.
 */
#include "nurbs/tessellation/mergecells.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/distancetosegment.h"

namespace lattix {
namespace {

using kit::Point;

// Each line, and the middle between it and the next.
std::vector<double> AddMiddles(const std::vector<double>& lines) {
  // Line k ends up at index 2k and the middle after it at 2k + 1: {0, 1, 4} becomes {0, 0.5, 1,
  // 2.5, 4}. There must be at least one line.
  std::vector<double> result{lines.front()};
  for (size_t i = 1; i < lines.size(); ++i) {
    result.push_back(0.5 * (lines[i - 1] + lines[i]));
    result.push_back(lines[i]);
  }
  return result;
}

class CellMerger {
 public:
  CellMerger(const kit::Surface& surface, const ParameterLoops& loops, const GridSettings& settings,
             const SurfaceGrid& grid)
      : settings_(settings),
        grid_(grid),
        columns_(2 * grid.v.size() - 1),
        points_(kit::EvaluateGrid(surface, AddMiddles(grid.u), AddMiddles(grid.v))) {
    for (const auto& loop : loops) {
      cadcam::kr2dBoundingBox<double>& box = boxes_.emplace_back();
      for (const kit::ParameterPoint& p : loop) box.Extend(p);
    }
  }

  // Moves the tree out, so an object is good for one run. The root is entry 0.
  std::vector<GridCut> Run() {
    Divide({0, grid_.u.size() - 1, 0, grid_.v.size() - 1});
    return std::move(cuts_);
  }

 private:
  // Lines from and to, for both directions.
  using Range = std::array<size_t, 4>;

  // By halves of lines.
  const Point& GetPoint(size_t i, size_t j) const { return points_[i * columns_ + j]; }

  // Returns the index of the range's entry. The entry is reserved before the halves add theirs, so
  // a parent comes before its children. It is filled by index afterwards, since the vector may
  // have moved its elements meanwhile. A range that stays whole keeps the default entry.
  uint32_t Divide(const Range& range) {
    const auto cut = static_cast<uint32_t>(cuts_.size());
    cuts_.emplace_back();
    const size_t sizes[] = {range[1] - range[0], range[3] - range[2]};
    if ((sizes[0] == 1 && sizes[1] == 1) || (IsFlat(range) && !HasLoopInside(range))) return cut;
    // A direction with a single cell can't be halved, so the other is taken; only where both can
    // does the bend decide.
    const int axis = sizes[0] == 1 || (sizes[1] > 1 && IsBentAlongV(range)) ? 1 : 0;
    const size_t line = (range[2 * axis] + range[2 * axis + 1]) / 2;
    Range low = range, high = range;
    low[2 * axis + 1] = high[2 * axis] = line;
    const uint32_t first = Divide(low), second = Divide(high);
    cuts_[cut] = {axis, static_cast<uint32_t>(line), {first, second}};
    return cut;
  }

  bool IsFlat(const Range& range) const {
    const size_t left = 2 * range[0], right = 2 * range[1], low = 2 * range[2], high = 2 * range[3];
    const Point &a = GetPoint(left, low), &b = GetPoint(right, low), &c = GetPoint(right, high),
                &d = GetPoint(left, high);
    const double longest = std::max({(b - a).Length(), (c - b).Length(), (d - c).Length(), (a - d).Length()});
    if (settings_.maxEdgeLength > 0 && longest > settings_.maxEdgeLength) return false;
    const double tolerance = 0.65 * settings_.tolerance;  // triangles may join places on both sides
    const auto isNear = [&](size_t i, size_t j) {
      return GetDistanceToQuadrangle(GetPoint(i, j), a, b, c, d) <= tolerance &&
             GetDistanceToQuadrangle(GetPoint(i, j), b, c, d, a) <= tolerance;
    };
    // The loops below would test this place as well; asking first ends early for most ranges that
    // bulge.
    if (!isNear((left + right) / 2, (low + high) / 2)) return false;
    for (size_t i = left; i <= right; ++i) {
      for (size_t j = low; j <= high; ++j) {
        if (!isNear(i, j)) return false;
      }
    }
    return true;
  }

  // Also one that touches the range's border: on that of the surface no line would cut it.
  bool HasLoopInside(const Range& range) const {
    // A loop that reaches beyond the range doesn't count.
    return std::any_of(boxes_.begin(), boxes_.end(), [&](const cadcam::kr2dBoundingBox<double>& box) {
      return box.min.x >= grid_.u[range[0]] && box.max.x <= grid_.u[range[1]] &&
             box.min.y >= grid_.v[range[2]] && box.max.y <= grid_.v[range[3]];
    });
  }

  // More than along u. Where it only winds, longer sides are cut.
  bool IsBentAlongV(const Range& range) const {
    const size_t left = 2 * range[0], right = 2 * range[1], low = 2 * range[2], high = 2 * range[3];
    double bends[2] = {}, lengths[2] = {};
    for (const size_t j : {low, (low + high) / 2, high}) {
      const Point &start = GetPoint(left, j), &end = GetPoint(right, j);
      lengths[0] = std::max(lengths[0], (end - start).Length());
      for (size_t i = left + 1; i < right; ++i)
        bends[0] = std::max(bends[0], GetDistanceToSegment(GetPoint(i, j), start, end));
    }
    for (const size_t i : {left, (left + right) / 2, right}) {
      const Point &start = GetPoint(i, low), &end = GetPoint(i, high);
      lengths[1] = std::max(lengths[1], (end - start).Length());
      for (size_t j = low + 1; j < high; ++j)
        bends[1] = std::max(bends[1], GetDistanceToSegment(GetPoint(i, j), start, end));
    }
    // With a tolerance of 0.1, bends of 0.02 and 0.01 are both below 0.025, so the lengths decide.
    // Equal values choose u.
    const bool isBent = std::max(bends[0], bends[1]) > 0.25 * settings_.tolerance;
    return isBent ? bends[1] > bends[0] : lengths[1] > lengths[0];
  }

  const GridSettings& settings_;
  const SurfaceGrid& grid_;
  const size_t columns_;
  const std::vector<Point> points_;
  std::vector<cadcam::kr2dBoundingBox<double>> boxes_;  // of the loops
  std::vector<GridCut> cuts_;
};

}  // namespace

void MergeCells(const kit::Surface& surface, const ParameterLoops& loops, const GridSettings& settings,
                SurfaceGrid& grid) {
  constexpr size_t kFewCells = 500;
  const size_t cells = (grid.u.size() - 1) * (grid.v.size() - 1);
  if (!grid.hasSmallCells || cells < kFewCells) return;
  std::vector<GridCut> cuts = CellMerger(surface, loops, settings, grid).Run();
  // Where cells of different size meet, there are more triangles.
  const size_t merged = cuts.size() / 2 + 1;  // the others part something
  // Each cut has two children, so a tree of 7 entries has 7 / 2 + 1 = 4 undivided ranges. Of 600
  // cells at most 399 may remain; otherwise the grid keeps its cuts as they were.
  if (3 * merged < 2 * cells) grid.cuts = std::move(cuts);
}

}  // namespace lattix
