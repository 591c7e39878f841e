#include "meshtools/rebuildmesh.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "cadcam/mesh/mergemeshpoints.h"
#include "meshtools/orientmesh.h"
#include "meshtools/sectiongrid.h"
#include "meshtools/turnbodiesoutwards.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Place = krCellLoop::Place;
using Numbers = std::array<uint32_t, 3>;  // one for each axis

Numbers MakeNumbers(int axis, uint32_t number) {
  Numbers numbers{kNone, kNone, kNone};
  numbers[static_cast<size_t>(axis)] = number;
  return numbers;
}

// Where the section of one plane goes through a plane of another axis.
struct Crossing {
  Place place;
  int axis;           // of the section's plane
  double rest;        // along the line in which both planes cross
  bool isPartBehind;  // on that line
  // The same for the section of the other plane, which goes through here as well. It has the same node.
  uint32_t node = kNone;
};

// The part of a line between two crossings, or between a crossing and the line's end.
struct Piece {
  size_t axis;                        // of its plane
  Numbers slabs;                      // that it runs in; for its own axis the number of its plane
  uint32_t ends[2] = {kNone, kNone};  // crossings
  std::vector<Place> places = {};     // without the crossings
};

class LineCutter {
 public:
  explicit LineCutter(const krSectionGrid& grid) : grid_(grid) {}

  void Run() {
    for (int axis = 0; axis < 3; ++axis) {
      const auto& sections = grid_.GetSections(axis);
      for (uint32_t plane = 0; plane < sections.size(); ++plane) {
        for (const std::vector<uint32_t>& line : CollectLines(sections[plane]))
          CutLine(axis, plane, sections[plane], line);
      }
    }
    // Where parts lie against each other, each has two sections that go through the same place. Not all
    // meshes tell on which side the part lies.
    MatchCrossings(true);
    MatchCrossings(false);
  }

  std::vector<Piece> pieces;
  std::vector<Crossing> crossings;

 private:
  struct Passage {
    double part;  // of the way between two points of the line
    int axis;
    uint32_t plane, slabBehind;
  };

  std::vector<Passage> FindPassages(const Numbers& slabs, int ownAxis, const Point& a, const Point& b) const;
  void CutLine(int axis, uint32_t plane, const krSectionGrid::Section& section,
               const std::vector<uint32_t>& line);
  void MatchCrossings(bool bySide);

  const krSectionGrid& grid_;
};

std::vector<LineCutter::Passage> LineCutter::FindPassages(const Numbers& slabs, int ownAxis, const Point& a,
                                                          const Point& b) const {
  std::vector<Passage> passages;
  for (int axis = 0; axis < 3; ++axis) {
    if (axis == ownAxis) continue;
    const uint32_t end = grid_.FindSlab(axis, b[axis]);
    for (uint32_t slab = slabs[static_cast<size_t>(axis)]; slab != end;) {
      const uint32_t plane = slab < end ? slab : slab - 1;
      slab = slab < end ? slab + 1 : slab - 1;
      passages.push_back({(grid_.GetPlace(axis, plane) - a[axis]) / (b[axis] - a[axis]), axis, plane, slab});
    }
  }
  std::ranges::stable_sort(passages, {}, &Passage::part);
  return passages;
}

void LineCutter::CutLine(int axis, uint32_t plane, const krSectionGrid::Section& section,
                         const std::vector<uint32_t>& line) {
  const size_t first = pieces.size();
  const auto toPlace = [&](uint32_t i) { return Place{section[i].point, MakeNumbers(axis, plane)}; };
  Piece piece{static_cast<size_t>(axis), MakeNumbers(axis, plane)};
  for (int other = 0; other < 3; ++other) {
    if (other != axis)
      piece.slabs[static_cast<size_t>(other)] = grid_.FindSlab(other, section[line[0]].point[other]);
  }
  piece.places.push_back(toPlace(line[0]));
  for (size_t i = 1; i < line.size(); ++i) {
    const Point &a = section[line[i - 1]].point, &b = section[line[i]].point;
    for (const Passage& passage : FindPassages(piece.slabs, axis, a, b)) {
      Place place{a + (b - a) * passage.part, MakeNumbers(axis, plane)};
      place.planes[static_cast<size_t>(passage.axis)] = passage.plane;
      piece.ends[1] = static_cast<uint32_t>(crossings.size());
      // Sections keep the part on their left, as seen from above the plane.
      const bool goesUp = passage.slabBehind > passage.plane, isNextAxis = (passage.axis - axis + 3) % 3 == 1;
      crossings.push_back({place, axis, place.point[3 - axis - passage.axis], goesUp == isNextAxis});
      Piece next{piece.axis, piece.slabs, {piece.ends[1], kNone}, {}};
      next.slabs[static_cast<size_t>(passage.axis)] = passage.slabBehind;
      pieces.push_back(std::move(piece));
      piece = std::move(next);
    }
    piece.places.push_back(toPlace(line[i]));
  }
  const bool isClosed = line.size() > 1 && line.front() == line.back();
  if (!isClosed) {
    pieces.push_back(std::move(piece));
  } else if (pieces.size() > first) {
    // The last piece goes on in the first one.
    Piece& start = pieces[first];
    start.ends[0] = piece.ends[0];
    start.places.insert(start.places.begin(), piece.places.begin(), piece.places.end() - 1);
  }
}

void LineCutter::MatchCrossings(bool bySide) {
  std::vector<uint32_t> order;
  for (uint32_t i = 0; i < crossings.size(); ++i) {
    if (crossings[i].node == kNone) order.push_back(i);
  }
  const auto getGroup = [&](const Crossing& crossing) {
    return std::pair(crossing.place.planes, bySide && crossing.isPartBehind);
  };
  std::ranges::sort(order, {},
                    [&](uint32_t i) { return std::tuple(getGroup(crossings[i]), crossings[i].rest, i); });
  // Sections that go through the same place of the surface miss each other by rounding only.
  const double limit = 0.01 * (grid_.GetPlace(0, 1) - grid_.GetPlace(0, 0));
  const auto getGap = [&](size_t i) {
    if (i + 1 >= order.size()) return limit;
    const Crossing &a = crossings[order[i]], &b = crossings[order[i + 1]];
    return getGroup(a) == getGroup(b) && a.axis != b.axis ? b.rest - a.rest : limit;
  };
  for (size_t i = 0; i + 1 < order.size(); ++i) {
    if (getGap(i) >= limit || getGap(i + 1) < getGap(i)) continue;
    crossings[order[i]].node = crossings[order[i + 1]].node = order[i];
    ++i;
  }
}

// Puts the pieces of one box together.
class LoopFinder {
 public:
  LoopFinder(const LineCutter& lines, std::vector<krCellLoop>& loops) : lines_(lines), loops_(loops) {}

  void Run(const Numbers& box, const std::vector<uint32_t>& pieces) {
    box_ = box;
    pieces_ = pieces;
    isUsed_.assign(pieces.size(), false);
    LinkEnds();
    for (uint32_t i = 0; i < pieces.size(); ++i) {
      for (const uint32_t side : {0, 1}) {
        if (partners_[2 * i + side] == kNone && !isUsed_[i]) Follow(2 * i + side);
      }
    }
    for (uint32_t i = 0; i < pieces.size(); ++i) {
      if (!isUsed_[i]) Follow(2 * i);
    }
  }

 private:
  // Ends are numbered 2 * piece for the first and 2 * piece + 1 for the last place.
  uint32_t GetCrossing(uint32_t end) const { return lines_.pieces[pieces_[end / 2]].ends[end % 2]; }

  void LinkEnds() {
    partners_.assign(2 * pieces_.size(), kNone);
    std::vector<std::pair<uint32_t, uint32_t>> nodes;
    for (uint32_t end = 0; end < partners_.size(); ++end) {
      const uint32_t crossing = GetCrossing(end);
      if (crossing != kNone && lines_.crossings[crossing].node != kNone)
        nodes.emplace_back(lines_.crossings[crossing].node, end);
    }
    std::ranges::sort(nodes);
    for (size_t i = 0; i + 1 < nodes.size(); ++i) {
      if (nodes[i].first != nodes[i + 1].first) continue;
      partners_[nodes[i].second] = nodes[i + 1].second;
      partners_[nodes[i + 1].second] = nodes[i].second;
      ++i;
    }
  }

  void AddCrossing(uint32_t end, krCellLoop& loop) const {
    const uint32_t crossing = GetCrossing(end);
    if (crossing == kNone) return;
    const uint32_t node = lines_.crossings[crossing].node;
    loop.places.push_back(lines_.crossings[node == kNone ? crossing : node].place);
  }

  void Follow(uint32_t first) {
    krCellLoop& loop = loops_.emplace_back();
    if (FollowPieces(first, loop) < 0) std::ranges::reverse(loop.places);
  }

  // Returns how many more pieces it has followed with the outer side of the surface in front than from
  // behind.
  int FollowPieces(uint32_t end, krCellLoop& loop) {
    int balance = 0;
    while (!isUsed_[end / 2]) {
      isUsed_[end / 2] = true;
      // Sections keep the part on their left, as seen from above the plane.
      const Piece& piece = lines_.pieces[pieces_[end / 2]];
      const bool isBoxAbove = box_[piece.axis] != piece.slabs[piece.axis];
      balance += isBoxAbove == (end % 2 == 0) ? 1 : -1;
      AddCrossing(end, loop);
      const std::vector<Place>& places = piece.places;
      if (end % 2 == 0)
        loop.places.insert(loop.places.end(), places.begin(), places.end());
      else
        loop.places.insert(loop.places.end(), places.rbegin(), places.rend());
      const uint32_t exit = end ^ 1;
      if (partners_[exit] == kNone) {
        AddCrossing(exit, loop);
        return balance;
      }
      end = partners_[exit];
    }
    loop.isClosed = true;
    return balance;
  }

  const LineCutter& lines_;
  std::vector<krCellLoop>& loops_;
  Numbers box_{};
  std::vector<uint32_t> pieces_, partners_;
  std::vector<bool> isUsed_;
};

bool IsOnGridLine(const Place& place) {
  return std::ranges::count(place.planes, kNone) == 1;
}

// The corners of the new surface: where the loop goes from one side of the box to another, and both ends of
// an open one. None for a loop that stops at a side of the box.
std::vector<Place> GetCorners(const krCellLoop& loop) {
  if (!loop.isClosed && (IsOnGridLine(loop.places.front()) || IsOnGridLine(loop.places.back()))) return {};
  std::vector<Place> corners;
  for (size_t i = 0; i < loop.places.size(); ++i) {
    const bool isEnd = !loop.isClosed && (i == 0 || i + 1 == loop.places.size());
    if (isEnd || IsOnGridLine(loop.places[i])) corners.push_back(loop.places[i]);
  }
  return corners;
}

// Whether the triangle lies in a side of its box.
bool IsFlat(const Place& a, const Place& b, const Place& c) {
  for (size_t axis = 0; axis < 3; ++axis) {
    if (a.planes[axis] != kNone && a.planes[axis] == b.planes[axis] && b.planes[axis] == c.planes[axis])
      return true;
  }
  return false;
}

// A fan from the corner that makes the fewest flat triangles.
void Triangulate(const std::vector<Place>& corners, std::vector<Point>& points,
                 std::vector<cadcam::krTTriangle<double>>& triangles) {
  const size_t count = corners.size();
  if (count < 3) return;
  size_t best = 0, fewest = count;
  for (size_t apex = 0; apex < count; ++apex) {
    size_t flat = 0;
    for (size_t i = 1; i + 1 < count; ++i)
      flat += IsFlat(corners[apex], corners[(apex + i) % count], corners[(apex + i + 1) % count]);
    if (flat < fewest) fewest = flat, best = apex;
  }
  const auto first = static_cast<uint32_t>(points.size());
  for (size_t i = 0; i < count; ++i) points.push_back(corners[(best + i) % count].point);
  for (uint32_t i = 1; i + 1 < count; ++i) triangles.emplace_back(first, first + i, first + i + 1);
}

}  // namespace

std::vector<krCellLoop> FindCellLoops(Mesh mesh, const krRebuildOptions& options) {
  const krSectionGrid grid(std::move(mesh), options);
  LineCutter lines(grid);
  lines.Run();
  // Each piece lies between two boxes.
  std::vector<std::pair<Numbers, uint32_t>> boxes;
  for (uint32_t i = 0; i < lines.pieces.size(); ++i) {
    const Piece& piece = lines.pieces[i];
    if (piece.ends[0] == kNone && piece.ends[1] == kNone) continue;
    boxes.emplace_back(piece.slabs, i);
    boxes.emplace_back(piece.slabs, i);
    ++boxes.back().first[piece.axis];
  }
  std::ranges::sort(boxes);
  std::vector<krCellLoop> loops;
  LoopFinder finder(lines, loops);
  for (size_t i = 0; i < boxes.size();) {
    const Numbers box = boxes[i].first;
    std::vector<uint32_t> pieces;
    for (; i < boxes.size() && boxes[i].first == box; ++i) pieces.push_back(boxes[i].second);
    finder.Run(box, pieces);
  }
  return loops;
}

Mesh RebuildMesh(const Mesh& mesh, const krRebuildOptions& options) {
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const krCellLoop& loop : FindCellLoops(mesh, options))
    Triangulate(GetCorners(loop), points, triangles);
  const Mesh loose(std::move(points), std::move(triangles), mesh.GetUnits());
  Mesh rebuilt = TurnBodiesOutwards(OrientMesh(loose, {.byArea = true}).mesh);
  cadcam::MergeMeshPoints(rebuilt, 0.0, {});
  return rebuilt;
}

}  // namespace meshtools
