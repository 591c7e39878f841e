#include "nurbs/tessellation/regioncutter.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace lattix {
namespace {

using kit::ParameterPoint;
using Loop = std::vector<uint32_t>;

constexpr uint32_t kNone = 0xFFFFFFFF;

double Get(const ParameterPoint& p, int axis) {
  return axis == 0 ? p.x : p.y;
}
double& Get(ParameterPoint& p, int axis) {
  return axis == 0 ? p.x : p.y;
}

// Where a vertex lies along an axis: 2i on line i, 2i + 1 behind it. Coordinates are compared with lines only
// where this is found out.
using Codes = std::array<int, 2>;

class RegionCutter {
 public:
  explicit RegionCutter(const SurfaceGrid& grid)
      : lines_{&grid.u, &grid.v}, cuts_(grid.cuts), gridVertices_(grid.u.size() * grid.v.size(), kNone) {
    for (int axis = 0; axis < 2; ++axis)
      margins_[axis] = 1e-9 * (lines_[axis]->back() - lines_[axis]->front());
  }

  const CutRegion& AddLoops(const ParameterLoops& loops) {
    for (const auto& loop : loops) {
      Loop border = AddLoop(loop);
      if (border.size() > 2) region_.loops.push_back(std::move(border));
    }
    return region_;
  }
  CutRegion Cut(const ParameterLoops& loops) {
    AddLoops(loops);
    CutPart(region_.loops, GetWhole());
    if (!cuts_.empty()) AddNeighboursCorners();
    return std::move(region_);
  }

 private:
  // What lies between some lines.
  struct Part {
    std::array<int, 4> range;  // lines from and to, for both axes
    uint32_t cut = 0;          // what parts it, where the grid tells that
  };
  Part GetWhole() const {
    return {{0, static_cast<int>(lines_[0]->size()) - 1, 0, static_cast<int>(lines_[1]->size()) - 1}};
  }
  // Where the grid doesn't tell, halves the longer side down to single cells.
  GridCut GetCut(const Part& part) const {
    if (!cuts_.empty()) return cuts_[part.cut];
    const auto& range = part.range;
    const int sizeU = range[1] - range[0], sizeV = range[3] - range[2];
    if (sizeU == 1 && sizeV == 1) return {};
    const int axis = sizeU >= sizeV ? 0 : 1;
    return {axis, static_cast<uint32_t>(range[2 * axis] + range[2 * axis + 1]) / 2};
  }
  static Part GetSide(const Part& part, const GridCut& cut, bool isHigh) {
    Part side{part.range, cut.next[isHigh]};
    side.range[2 * cut.axis + !isHigh] = static_cast<int>(cut.line);
    return side;
  }

  // A stretch of a loop on one side of a line; its ends are on the line.
  struct Chain {
    Loop vertices;
    uint32_t next = kNone;
    bool isUsed = false;
  };
  // Where loops pass the line. Seen along it, the region begins or ends there.
  struct Passage {
    double place;
    uint32_t low, high;  // the chains that arrive or leave there
  };
  struct Side {
    std::vector<Loop> loops;
    std::vector<Chain> chains;
  };

  int FindCode(double& value, int axis) const {
    const std::vector<double>& lines = *lines_[axis];
    value = std::clamp(value, lines.front(), lines.back());
    const auto next = std::lower_bound(lines.begin(), lines.end(), value);
    for (const auto line : {next, next == lines.begin() ? next : next - 1}) {
      if (std::abs(*line - value) > margins_[axis]) continue;
      value = *line;
      return 2 * static_cast<int>(line - lines.begin());
    }
    return 2 * static_cast<int>(next - lines.begin()) - 1;
  }

  uint32_t AddVertex(const ParameterPoint& p, const Codes& codes) {
    const auto id = static_cast<uint32_t>(codes_.size());
    region_.vertices.push_back(p);
    codes_.push_back(codes);
    if (codes[0] % 2 == 0 && codes[1] % 2 == 0) {
      uint32_t& known = GetGridVertex(codes[0] / 2, codes[1] / 2);
      if (known == kNone) known = id;
    }
    return id;
  }
  uint32_t& GetGridVertex(int i, int j) {
    return gridVertices_[static_cast<size_t>(i) * lines_[1]->size() + static_cast<size_t>(j)];
  }
  uint32_t MakeGridVertex(int i, int j) {
    const uint32_t known = GetGridVertex(i, j);
    if (known != kNone) return known;
    return AddVertex({(*lines_[0])[static_cast<size_t>(i)], (*lines_[1])[static_cast<size_t>(j)]},
                     {2 * i, 2 * j});
  }

  Loop AddLoop(const std::vector<ParameterPoint>& points) {
    std::vector<std::pair<ParameterPoint, Codes>> moved;
    for (ParameterPoint p : points) {
      const Codes codes{FindCode(p.x, 0), FindCode(p.y, 1)};
      if (moved.empty() || moved.back().first != p) moved.emplace_back(p, codes);
    }
    while (moved.size() > 1 && moved.back().first == moved.front().first) moved.pop_back();
    if (moved.size() < 3) return {};
    Loop loop;
    for (const auto& [p, codes] : moved) {
      if (!loop.empty()) AddPassages(loop, p, codes);
      loop.push_back(AddVertex(p, codes));
    }
    AddPassages(loop, moved.front().first, moved.front().second);
    return loop;
  }

  struct Place {
    ParameterPoint p;
    Codes codes;
  };

  // Adds a vertex at each cut between the loop's last vertex and the next one.
  void AddPassages(Loop& loop, const ParameterPoint& end, const Codes& endCodes) {
    const Place start{region_.vertices[loop.back()], codes_[loop.back()]};
    AddPassages(loop, start, {end, endCodes}, GetWhole());
  }
  void AddPassages(Loop& loop, const Place& start, const Place& end, const Part& part) {
    const GridCut cut = GetCut(part);
    if (cut.axis < 0) return;
    const int line = 2 * static_cast<int>(cut.line), from = start.codes[cut.axis] - line,
              to = end.codes[cut.axis] - line;
    if ((from < 0) != (to < 0) && from != 0 && to != 0) {
      const Place middle = FindPassage(start, end, cut);
      AddPassages(loop, start, middle, GetSide(part, cut, from > 0));
      loop.push_back(AddVertex(middle.p, middle.codes));
      AddPassages(loop, middle, end, GetSide(part, cut, to > 0));
    } else {
      const bool isHigh = IsOnHighSide(from + to, start.p, end.p, cut.axis);
      AddPassages(loop, start, end, GetSide(part, cut, isHigh));
    }
  }
  // On the other axis it is never outside of the way.
  Place FindPassage(const Place& start, const Place& end, const GridCut& cut) const {
    const int axis = cut.axis, other = 1 - axis;
    const double line = (*lines_[axis])[cut.line], from = Get(start.p, axis), to = Get(end.p, axis);
    Place place;
    Get(place.p, axis) = line;
    place.codes[axis] = 2 * static_cast<int>(cut.line);
    double& value = Get(place.p, other);
    value = std::lerp(Get(start.p, other), Get(end.p, other), (line - from) / (to - from));
    place.codes[other] = FindCode(value, other);
    return place;
  }

  void CutPart(const std::vector<Loop>& loops, const Part& part) {
    if (loops.empty()) return;
    const GridCut cut = GetCut(part);
    if (cut.axis < 0) {
      for (const Loop& loop : loops) AddPolygon(loop);
      return;
    }
    if (loops.size() == 1 && IsWholeRange(loops[0], part.range)) return AddCells(part);
    Side sides[2];
    Split(loops, cut.axis, static_cast<int>(cut.line), sides);
    CutPart(sides[0].loops, GetSide(part, cut, false));
    sides[0] = {};
    CutPart(sides[1].loops, GetSide(part, cut, true));
  }

  void AddPolygon(const Loop& loop) {
    region_.corners.insert(region_.corners.end(), loop.begin(), loop.end());
    region_.ends.push_back(region_.corners.size());
  }
  bool IsWholeRange(const Loop& loop, const std::array<int, 4>& range) const {
    return loop.size() == 4 && std::all_of(loop.begin(), loop.end(), [&](uint32_t vertex) {
             const Codes& codes = codes_[vertex];
             return (codes[0] == 2 * range[0] || codes[0] == 2 * range[1]) &&
                    (codes[1] == 2 * range[2] || codes[1] == 2 * range[3]);
           });
  }
  void AddCells(const Part& part) {
    const auto& [left, right, low, high] = part.range;
    const GridCut cut = cuts_.empty() ? GridCut() : cuts_[part.cut];
    if (cut.axis >= 0) {
      AddCells(GetSide(part, cut, false));
      AddCells(GetSide(part, cut, true));
      return;
    }
    const int stepU = cuts_.empty() ? 1 : right - left, stepV = cuts_.empty() ? 1 : high - low;
    for (int i = left; i < right; i += stepU) {
      for (int j = low; j < high; j += stepV) {
        AddPolygon({MakeGridVertex(i, j), MakeGridVertex(i + stepU, j), MakeGridVertex(i + stepU, j + stepV),
                    MakeGridVertex(i, j + stepV)});
      }
    }
  }

  // Those of smaller cells that lie on the sides of larger ones.
  void AddNeighboursCorners() {
    std::vector<uint32_t> corners;
    corners.reserve(region_.corners.size());
    size_t start = 0;
    for (size_t& end : region_.ends) {
      for (size_t i = start; i < end; ++i) {
        const uint32_t vertex = region_.corners[i], next = region_.corners[i + 1 < end ? i + 1 : start];
        corners.push_back(vertex);
        for (int axis = 0; axis < 2; ++axis) {
          const int line = codes_[vertex][axis], from = codes_[vertex][1 - axis], to = codes_[next][1 - axis];
          if (line % 2 != 0 || codes_[next][axis] != line) continue;
          const auto add = [&](int other) {
            const uint32_t known =
                axis == 0 ? GetGridVertex(line / 2, other) : GetGridVertex(other, line / 2);
            if (known != kNone) corners.push_back(known);
          };
          for (int k = from / 2 + 1; 2 * k < to; ++k) add(k);
          for (int k = (from + 1) / 2 - 1; 2 * k > to; --k) add(k);
        }
      }
      start = end;
      end = corners.size();
    }
    region_.corners = std::move(corners);
  }

  // Along the line, so that the region left of a loop that runs to the high side begins there.
  static double GetPlace(const ParameterPoint& p, int axis) { return axis == 0 ? p.y : -p.x; }
  double GetPlace(uint32_t vertex, int axis) const { return GetPlace(region_.vertices[vertex], axis); }
  // The sum tells how far both ends of a piece are above a line. On the line the region left of it decides.
  static bool IsOnHighSide(int sum, const ParameterPoint& start, const ParameterPoint& end, int axis) {
    return sum != 0 ? sum > 0 : GetPlace(end, axis) < GetPlace(start, axis);
  }

  // Cuts the region along a line. Each vertex on it parts a loop into chains, also where the loop only
  // touches the line: the chain on the other side then is that vertex alone. Thus both sides get the same
  // vertices.
  void Split(const std::vector<Loop>& loops, int axis, int line, Side (&sides)[2]) {
    std::vector<Passage> begins, ends;
    for (const Loop& loop : loops) CutLoop(AddCrossings(loop, axis, line), axis, line, sides, begins, ends);
    const auto isLower = [](const Passage& a, const Passage& b) { return a.place < b.place; };
    std::stable_sort(begins.begin(), begins.end(), isLower);
    std::stable_sort(ends.begin(), ends.end(), isLower);
    // The low side goes up from a begin to its end, the high side comes down.
    for (size_t i = 0; i < begins.size(); ++i) {
      sides[0].chains[begins[i].low].next = ends[i].low;
      sides[1].chains[ends[i].high].next = begins[i].high;
    }
    for (Side& side : sides) JoinChains(side);
  }

  // Sides that lie on lines of the other axis have no vertex yet where this line passes.
  Loop AddCrossings(const Loop& loop, int axis, int line) {
    Loop result;
    for (size_t i = 0; i < loop.size(); ++i) {
      const uint32_t vertex = loop[i], next = loop[(i + 1) % loop.size()];
      result.push_back(vertex);
      const int from = codes_[vertex][axis] - 2 * line, to = codes_[next][axis] - 2 * line;
      if ((from < 0) == (to < 0) || from == 0 || to == 0) continue;
      const int other = codes_[vertex][1 - axis] / 2;
      result.push_back(axis == 0 ? MakeGridVertex(line, other) : MakeGridVertex(other, line));
    }
    return result;
  }

  void CutLoop(const Loop& loop, int axis, int line, Side (&sides)[2], std::vector<Passage>& begins,
               std::vector<Passage>& ends) {
    const size_t size = loop.size();
    const auto isOnLine = [&](size_t i) { return codes_[loop[i % size]][axis] == 2 * line; };
    // Of the piece behind a vertex.
    const auto getSide = [&](size_t i) {
      const uint32_t vertex = loop[i % size], next = loop[(i + 1) % size];
      return IsOnHighSide(codes_[vertex][axis] + codes_[next][axis] - 4 * line, region_.vertices[vertex],
                          region_.vertices[next], axis);
    };
    size_t start = 0;
    while (start < size && !isOnLine(start)) ++start;
    if (start == size) {
      sides[getSide(0)].loops.push_back(loop);
      return;
    }
    const auto addChain = [&](bool side) {
      sides[side].chains.emplace_back();
      return static_cast<uint32_t>(sides[side].chains.size() - 1);
    };
    bool side = getSide(start);
    const uint32_t firstChain = addChain(side);
    uint32_t chain = firstChain;
    sides[side].chains[chain].vertices.push_back(loop[start]);
    for (size_t i = start + 1; i <= start + size; ++i) {
      const uint32_t vertex = loop[i % size];
      sides[side].chains[chain].vertices.push_back(vertex);
      if (!isOnLine(i)) continue;
      const bool isLast = i == start + size, nextSide = getSide(i);
      const uint32_t next = isLast ? firstChain : addChain(nextSide);
      if (!isLast) sides[nextSide].chains[next].vertices.push_back(vertex);
      const double place = GetPlace(vertex, axis);
      // From the low side to the high one the region begins, and ends on the way back.
      uint32_t low = side ? next : chain, high = side ? chain : next;
      if (side == nextSide) {
        const uint32_t alone = addChain(!side);
        sides[!side].chains[alone].vertices.push_back(vertex);
        // There and back at the same place.
        begins.push_back(side ? Passage{place, alone, next} : Passage{place, chain, alone});
        ends.push_back(side ? Passage{place, alone, chain} : Passage{place, next, alone});
      } else {
        (side ? ends : begins).push_back({place, low, high});
      }
      side = nextSide;
      chain = next;
    }
  }

  void JoinChains(Side& side) const {
    for (Chain& first : side.chains) {
      Loop loop;
      for (Chain* chain = &first; !chain->isUsed; chain = &side.chains[chain->next]) {
        chain->isUsed = true;
        for (const uint32_t vertex : chain->vertices) {
          if (loop.empty() || loop.back() != vertex) loop.push_back(vertex);
        }
      }
      while (loop.size() > 1 && loop.back() == loop.front()) loop.pop_back();
      if (loop.size() > 2) side.loops.push_back(std::move(loop));
    }
    side.chains.clear();
  }

  std::array<const std::vector<double>*, 2> lines_;
  const std::vector<GridCut>& cuts_;
  std::array<double, 2> margins_{};
  std::vector<uint32_t> gridVertices_;
  std::vector<Codes> codes_;  // of the region's vertices
  CutRegion region_;
};

}  // namespace

ParameterLoops AddGridPoints(const ParameterLoops& loops, const SurfaceGrid& grid) {
  RegionCutter cutter(grid);
  const CutRegion& region = cutter.AddLoops(loops);
  ParameterLoops result;
  for (const Loop& loop : region.loops) {
    auto& points = result.emplace_back();
    for (const uint32_t vertex : loop) points.push_back(region.vertices[vertex]);
  }
  return result;
}

CutRegion CutAlongGrid(const ParameterLoops& loops, const SurfaceGrid& grid) {
  return RegionCutter(grid).Cut(loops);
}

}  // namespace lattix
