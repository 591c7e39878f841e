/*
 * Joins the meshes of several surfaces over one shared list of points; only the list of triangles
 * changes, points neither move nor get added. The basis is a count of triangles per edge: edges
 * with an odd count are linked into rings, and narrow rings are filled with triangles. The
 * neighbourhood of the new triangles and of edges with more than two is then taken out of the
 * mesh, thinned patch by patch with the same ring search and filling, and put back. Dissolving
 * flat triangles is a separate pass with its own table of edges, which neither calls nor needs the
 * closing of gaps.
 */
#include "nurbs/tessellation/closegaps.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "cadcam/mesh/edgekey.h"
#include "misc/threads/krparallelsort.h"

namespace lattix {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Points = std::span<const Point>;
using Triangle = std::array<uint32_t, 3>;
using Ring = std::vector<uint32_t>;

// How far a triangle's corners are from a line, at most.
double GetHeight(const Point& a, const Point& b, const Point& c) {
  // The squared longest side is kept until the end to take one root only. The cross product is
  // twice the area, so dividing it by the longest side gives the smallest of the three heights:
  // sides 3, 4 and 5 give 12 / 5 = 2.4. Three corners in one place give 0 instead of 0 / 0.
  const double longest =
      std::max({(b - a).SquaredLength(), (c - b).SquaredLength(), (a - c).SquaredLength()});
  return longest > 0 ? (b - a).Cross(c - a).Length() / std::sqrt(longest) : 0;
}

struct Edge {
  uint64_t key;
  uint32_t triangle;
  // The key holds both vertices, 32 bits each. The vertex passed in must be one of them: any other
  // would get the upper one back.
  uint32_t GetOther(uint32_t vertex) const {
    const auto low = static_cast<uint32_t>(key >> 32), high = static_cast<uint32_t>(key);
    return vertex == low ? high : low;
  }
};

struct OddEdges {
  std::vector<Edge> open;     // those with an odd number of triangles, with one of them
  std::vector<Edge> crowded;  // those with more than two, once with each
};

// Lists each triangle's three edges, sorts them by key and counts runs of equal keys. A run of
// three goes into open once, with its lowest triangle, and into crowded three times; a run of four
// goes into crowded only. Both results stay sorted by key: LonelySurfaces searches open by
// halving, and FindFolded walks crowded run by run.
OddEdges FindOddEdges(std::span<const Triangle> triangles) {
  std::vector<Edge> edges(3 * triangles.size());
  for (size_t i = 0; i < edges.size(); ++i) {
    const Triangle& t = triangles[i / 3];
    edges[i] = {cadcam::GetEdgeKey(t[i % 3], t[(i + 1) % 3]), static_cast<uint32_t>(i / 3)};
  }
  misc::ParallelSort(std::span(edges), [](const Edge& a, const Edge& b) {
    return a.key != b.key ? a.key < b.key : a.triangle < b.triangle;
  });
  OddEdges result;
  for (size_t first = 0, next = 0; first < edges.size(); first = next) {
    while (next < edges.size() && edges[next].key == edges[first].key) ++next;
    if ((next - first) % 2 != 0) result.open.push_back(edges[first]);
    for (size_t i = first; i < next && next - first > 2; ++i) result.crowded.push_back(edges[i]);
  }
  return result;
}

// An even number of open edges meets in each point, so that every way along them leads back.
class RingFinder {
 public:
  // Lists each edge at both of its ends. The edges are kept by reference, so the caller's vector
  // must outlive the finder. The even number at each point comes from the triangles: each adds two
  // edges at each of its corners, and leaving out edges that occur an even number of times doesn't
  // change the parity.
  RingFinder(Points points, const std::vector<Edge>& edges)
      : points_(points), edges_(edges), isUsed_(edges.size()) {
    for (size_t i = 0; i < edges.size(); ++i) {
      for (const uint64_t vertex : {edges[i].key >> 32, edges[i].key & 0xFFFFFFFF})
        edgesAt_[static_cast<uint32_t>(vertex)].push_back(i);
    }
  }

  std::vector<Ring> Run() {
    // Starting at an end of each edge leaves none out. Where earlier walks have used up all edges
    // at that point, the walk ends at once.
    for (const Edge& edge : edges_) Walk(static_cast<uint32_t>(edge.key));
    return std::move(rings_);
  }

 private:
  // Follows unused edges and cuts off a ring whenever the path comes back to a point it holds, so
  // that no ring passes through a point twice. With the path 5, 7, 9, 4 and 7 as the next point,
  // the ring is 7, 9, 4 and the path goes on from 5, 7. It can only get stuck at the start, for
  // any other point it enters has an edge left to leave by.
  void Walk(uint32_t start) {
    Ring path{start};
    std::unordered_map<uint32_t, size_t> positions{{start, 0}};
    while (const std::optional<size_t> edge = ChooseEdge(path)) {
      isUsed_[*edge] = true;
      const uint32_t next = edges_[*edge].GetOther(path.back());
      const auto [known, isNew] = positions.emplace(next, path.size());
      if (isNew) {
        path.push_back(next);
        continue;
      }
      const auto first = path.begin() + static_cast<ptrdiff_t>(known->second);
      rings_.emplace_back(first, path.end());
      // The point where the ring closed stays in the path, so its position must stay too. The
      // others may be met again later and then count as new.
      for (auto vertex = first + 1; vertex != path.end(); ++vertex) positions.erase(*vertex);
      path.erase(first + 1, path.end());
    }
  }
  // Where several rings touch, the one that turns back soonest is a gap of its own.
  std::optional<size_t> ChooseEdge(const Ring& path) const {
    const uint32_t from = path.back();
    std::optional<size_t> best;
    double sharpest = -INFINITY;
    for (const size_t edge : edgesAt_.at(from)) {
      if (isUsed_[edge]) continue;
      double sharpness = 0;
      if (path.size() > 1) {
        const Point back = points_[path[path.size() - 2]] - points_[from],
                    way = points_[edges_[edge].GetOther(from)] - points_[from];
        // The cosine of the angle between the way back and the way on: 1 turns straight back, -1
        // goes straight on. At the start there is no way back, so all edges get 0 and the first
        // unused one wins.
        sharpness = back.Dot(way) / std::sqrt(back.SquaredLength() * way.SquaredLength());
      }
      if (!best || sharpness > sharpest) best = edge, sharpest = sharpness;
    }
    return best;
  }

  const Points points_;
  const std::vector<Edge>& edges_;
  std::vector<bool> isUsed_;
  std::unordered_map<uint32_t, std::vector<size_t>> edgesAt_;
  std::vector<Ring> rings_;
};

// The triangulation of a ring with the smallest area, if all its triangles are narrow.
class RingFiller {
 public:
  RingFiller(Points points, double width) : points_(points), width_(width) {}

  // Adds the triangles of the ring at the end of the list, or leaves the list as it was: a piece
  // that fails may come after others that have already added theirs, so the list is cut back to
  // its old size. The limit on points bounds the search in FillPiece, whose time grows with their
  // square.
  bool Fill(const Ring& ring, Triangles& triangles) const {
    constexpr size_t kMostPoints = 3000;
    if (ring.size() > kMostPoints || !MayBeNarrow(ring)) return false;
    const size_t first = triangles.size();
    if (FillPiece(ring, triangles)) return true;
    triangles.resize(first);
    return false;
  }

 private:
  // A quick look, for the outlines of whole models.
  bool MayBeNarrow(const Ring& ring) const {
    // Compares the area that the ring encloses with that of a strip of the given width and the
    // same outline. A strip of 10 by 1 has an area of 10 and an outline of 22, and passes for
    // width 1 as 10 <= 11; a square of 10 by 10 fails as 100 > 20.
    const Point& origin = points_[ring[0]];
    Point area;
    double length = 0;
    for (size_t i = 0; i < ring.size(); ++i) {
      const Point &a = points_[ring[i]], &b = points_[ring[(i + 1) % ring.size()]];
      area += 0.5 * (a - origin).Cross(b - origin);
      length += (b - a).Length();
    }
    return area.Length() <= 0.5 * width_ * length;
  }

  // Cuts large rings in two until FillFew can take them, as its time grows with the cube of the
  // number of points. Both ends of the cut are at least a quarter of the ring apart either way, so
  // that each part is clearly smaller: 65 points give parts of 17 to 50.
  bool FillPiece(const Ring& ring, Triangles& triangles) const {
    constexpr size_t kFew = 64;
    if (ring.size() <= kFew) return FillFew(ring, triangles);
    // Across the gap to the other side, about as far from both of its ends.
    size_t from = 0, to = 0;
    double nearest = INFINITY;
    const size_t count = ring.size();
    for (size_t i = 0; i < count; ++i) {
      for (size_t j = i + count / 4; j < count && j <= i + count - count / 4; ++j) {
        const double distance = (points_[ring[i]] - points_[ring[j]]).SquaredLength();
        if (distance < nearest) nearest = distance, from = i, to = j;
      }
    }
    const auto low = ring.begin() + static_cast<ptrdiff_t>(from),
               high = ring.begin() + static_cast<ptrdiff_t>(to);
    // Both parts keep both ends of the cut. The chord is thus an edge of each, and their triangles
    // meet there without a gap.
    Ring inside(low, high + 1), outside(high, ring.end());
    outside.insert(outside.end(), ring.begin(), low + 1);
    return FillPiece(inside, triangles) && FillPiece(outside, triangles);
  }

  // Builds the best areas from short pieces to long ones, since each needs those of its two parts,
  // then collects the triangles from the whole ring downwards. With four points, the pieces 0-2
  // and 1-3 come first, then 0-3 with its corner at 1 or 2. Pieces of two neighbouring points have
  // area 0 from the start. The areas are twice the real ones, which doesn't matter for comparing
  // them.
  bool FillFew(const Ring& ring, Triangles& triangles) const {
    const size_t count = ring.size();
    // For the piece from i to j: the least area, and the corner of the triangle at its chord.
    std::vector<double> areas(count * count);
    std::vector<uint32_t> corners(count * count);
    for (size_t size = 2; size < count; ++size) {
      for (size_t i = 0; i + size < count; ++i) {
        const size_t j = i + size;
        double& best = areas[i * count + j] = INFINITY;
        const Point &start = points_[ring[i]], chord = points_[ring[j]] - start;
        for (size_t k = i + 1; k < j; ++k) {
          const double area =
              areas[i * count + k] + areas[k * count + j] + chord.Cross(points_[ring[k]] - start).Length();
          if (area < best) best = area, corners[i * count + j] = static_cast<uint32_t>(k);
        }
      }
    }
    std::vector<std::pair<size_t, size_t>> pieces{{0, count - 1}};
    while (!pieces.empty()) {
      const auto [i, j] = pieces.back();
      pieces.pop_back();
      if (j - i < 2) continue;
      const size_t k = corners[i * count + j];
      // The width is only checked on the triangulation with the least area; if one of its
      // triangles is too wide, no other is tried.
      if (GetHeight(points_[ring[i]], points_[ring[k]], points_[ring[j]]) > width_) return false;
      triangles.push_back({ring[i], ring[k], ring[j]});
      pieces.insert(pieces.end(), {{i, k}, {k, j}});
    }
    return true;
  }

  const Points points_;
  const double width_;
};

// Where surfaces meet at a small angle, narrow triangles of both may lie on top of each other. Each patch of
// such triangles gives way to the smallest one with the same border, which often is none.
class PocketRemover {
 public:
  PocketRemover(Points points, double width, Triangles& triangles)
      : points_(points), filler_(points, width), width_(width), triangles_(triangles) {}

  void Run() {
    // What replaces one patch may lie on others.
    constexpr int kMostRounds = 10;
    std::vector<Edge> crowded = FindOddEdges(triangles_).crowded;
    for (int round = 0; round < kMostRounds && !crowded.empty(); ++round) {
      Triangles last = triangles_;
      if (!ReplacePatches(crowded)) return;
      std::vector<Edge> left = FindOddEdges(triangles_).crowded;
      // A round must lower the number of crowded entries or that of triangles. If it does neither,
      // its result is dropped for the copy made before, and the rounds end.
      if (left.size() >= crowded.size() && triangles_.size() >= last.size()) {
        triangles_ = std::move(last);
        return;
      }
      crowded = std::move(left);
    }
  }

 private:
  // Whether there were any.
  bool ReplacePatches(const std::vector<Edge>& crowded) {
    const std::vector<uint32_t> folded = FindFolded(crowded);
    trianglesAt_.clear();
    for (const uint32_t i : folded) {
      for (const uint32_t vertex : triangles_[i]) trianglesAt_[vertex].push_back(i);
    }
    Triangles added;
    for (const uint32_t i : folded) {
      const std::vector<uint32_t> patch = TakePatch(i);
      if (!patch.empty()) Replace(patch, added);
    }
    // Replace turns the triangles it removes into three zeros, which no triangle with distinct
    // corners equals. They are erased only here, as the indices in folded and trianglesAt_ must
    // hold until the last patch is done.
    const bool isChanged = std::erase(triangles_, Triangle()) > 0;
    triangles_.insert(triangles_.end(), added.begin(), added.end());
    return isChanged;
  }

  // At each edge that has too many triangles two of them: equal ones, or else those with the nearest corners.
  std::vector<uint32_t> FindFolded(const std::vector<Edge>& crowded) const {
    std::vector<uint32_t> folded;
    for (size_t first = 0, next = 0; first < crowded.size(); first = next) {
      const uint64_t key = crowded[first].key;
      const auto a = static_cast<uint32_t>(key >> 32), b = static_cast<uint32_t>(key);
      std::vector<std::pair<double, uint32_t>> triangles;  // the nearest corner first
      for (; next < crowded.size() && crowded[next].key == key; ++next) {
        const uint32_t triangle = crowded[next].triangle, corner = GetOther(triangles_[triangle], a, b);
        const Point edge = points_[b] - points_[a];
        triangles.emplace_back(edge.Cross(points_[corner] - points_[a]).Length() / edge.Length(), triangle);
      }
      std::sort(triangles.begin(), triangles.end());
      auto pair =
          std::adjacent_find(triangles.begin(), triangles.end(), [&](const auto& one, const auto& other) {
            return GetOther(triangles_[one.second], a, b) == GetOther(triangles_[other.second], a, b);
          });
      const bool areEqual = pair != triangles.end();
      if (!areEqual) pair = triangles.begin();
      // The list is sorted by distance, so if the second corner is near enough, the first is as
      // well. Equal triangles need no such check. An edge gets here with at least three triangles,
      // so there is a second one.
      if (areEqual || pair[1].first <= width_) folded.insert(folded.end(), {pair[0].second, pair[1].second});
    }
    std::sort(folded.begin(), folded.end());
    folded.erase(std::unique(folded.begin(), folded.end()), folded.end());
    return folded;
  }
  static uint32_t GetOther(const Triangle& t, uint32_t a, uint32_t b) {
    return *std::find_if(t.begin(), t.end(), [&](uint32_t vertex) { return vertex != a && vertex != b; });
  }

  // All that hangs together with a triangle and wasn't taken yet.
  std::vector<uint32_t> TakePatch(uint32_t first) {
    std::vector<uint32_t> patch;
    std::vector<uint32_t> vertices(triangles_[first].begin(), triangles_[first].end());
    // Taking a patch erases the entries of all its vertices. If the triangle is no longer listed
    // at its first vertex, an earlier patch has it.
    if (const auto found = trianglesAt_.find(vertices[0]);
        found == trianglesAt_.end() ||
        std::find(found->second.begin(), found->second.end(), first) == found->second.end())
      return patch;
    while (!vertices.empty()) {
      const auto found = trianglesAt_.find(vertices.back());
      vertices.pop_back();
      if (found == trianglesAt_.end()) continue;
      for (const uint32_t i : found->second) {
        patch.push_back(i);
        vertices.insert(vertices.end(), triangles_[i].begin(), triangles_[i].end());
      }
      trianglesAt_.erase(found);
    }
    std::sort(patch.begin(), patch.end());
    patch.erase(std::unique(patch.begin(), patch.end()), patch.end());
    return patch;
  }

  // The new triangles have the same border as the old ones, so the parity of the edges around the
  // patch is kept. Two equal triangles have no border, as each edge counts twice: there are no
  // rings, and both vanish. If a ring can't be filled, or more triangles would result than before,
  // the patch stays as it is.
  void Replace(const std::vector<uint32_t>& patch, Triangles& added) {
    Triangles old, smallest;
    for (const uint32_t i : patch) old.push_back(triangles_[i]);
    const std::vector<Edge> border = FindOddEdges(old).open;
    for (const Ring& ring : RingFinder(points_, border).Run()) {
      if (!filler_.Fill(ring, smallest)) return;
    }
    if (smallest.size() > old.size()) return;
    for (const uint32_t i : patch) triangles_[i] = {};
    added.insert(added.end(), smallest.begin(), smallest.end());
  }

  const Points points_;
  const RingFiller filler_;
  const double width_;
  Triangles& triangles_;
  std::unordered_map<uint32_t, std::vector<uint32_t>> trianglesAt_;  // folded ones
};

// Exchanges the longest edges of flat triangles.
class FlatTriangles {
 public:
  FlatTriangles(Points points, Triangles& triangles) : points_(points), triangles_(triangles) {}

  // Follows each flat triangle across its longest edge until one with an area is reached, then
  // exchanges backwards along the row. Each exchange gives the two short edges of a flat triangle
  // to triangles with an area, so the one before it in the row finds such a neighbour in turn. At
  // the border of the mesh, where there is no neighbour, a flat triangle stays.
  void Dissolve() {
    std::vector<uint32_t> flat;
    std::unordered_set<uint32_t> near;
    for (uint32_t i = 0; i < triangles_.size(); ++i) {
      if (!IsFlat(triangles_[i])) continue;
      flat.push_back(i);
      near.insert(triangles_[i].begin(), triangles_[i].end());
    }
    if (flat.empty()) return;
    for (uint32_t i = 0; i < triangles_.size(); ++i) {
      const Triangle& t = triangles_[i];
      // Only triangles that share two points with flat ones can be neighbours at an edge, so the
      // table stays small.
      if (near.contains(t[0]) + near.contains(t[1]) + near.contains(t[2]) > 1) Register(i);
    }
    // From the last of a row of flat triangles, which has a neighbour with an area.
    isSeen_.assign(triangles_.size(), false);
    std::vector<uint32_t> row;
    for (const uint32_t first : flat) {
      row.assign(1, first);
      while (!row.empty()) {
        const uint32_t i = row.back();
        const std::optional<uint32_t> next = IsFlat(triangles_[i]) ? FindNeighbour(i) : std::nullopt;
        // Marking triangles as seen keeps the walk from running in circles where flat ones lead to
        // each other.
        if (next && IsFlat(triangles_[*next]) && !isSeen_[*next]) {
          isSeen_[i] = true;
          row.push_back(*next);
          continue;
        }
        if (next && !IsFlat(triangles_[*next])) Exchange(i, *next);
        isSeen_[i] = true;
        row.pop_back();
      }
    }
  }

 private:
  // Below this the direction of the normal is rounding.
  static constexpr double kFlat = 1e-9;
  // The limit is relative to size: with a longest edge of 10, heights up to about 1e-8 count as
  // flat. Comparing with <= makes triangles with all corners in one place flat too.
  bool IsFlat(const Triangle& t) const {
    const Point &a = points_[t[0]], &b = points_[t[1]], &c = points_[t[2]];
    const double longest =
        std::max({(b - a).SquaredLength(), (c - b).SquaredLength(), (a - c).SquaredLength()});
    return (b - a).Cross(c - a).Length() <= kFlat * longest;
  }

  void Register(uint32_t triangle) {
    const Triangle& t = triangles_[triangle];
    for (int k = 0; k < 3; ++k) edges_[cadcam::GetEdgeKey(t[k], t[(k + 1) % 3])].push_back(triangle);
  }
  void Forget(uint32_t triangle) {
    const Triangle& t = triangles_[triangle];
    for (int k = 0; k < 3; ++k) std::erase(edges_[cadcam::GetEdgeKey(t[k], t[(k + 1) % 3])], triangle);
  }

  // The place of the corner between the others.
  int FindMiddle(const Triangle& t) const {
    int middle = 0;
    double longest = -1;
    for (int k = 0; k < 3; ++k) {
      const double length = (points_[t[(k + 1) % 3]] - points_[t[(k + 2) % 3]]).SquaredLength();
      if (length > longest) longest = length, middle = k;
    }
    return middle;
  }
  // At the longest edge; one with an area if there is a choice.
  std::optional<uint32_t> FindNeighbour(uint32_t triangle) const {
    const Triangle& t = triangles_[triangle];
    const int middle = FindMiddle(t);
    std::optional<uint32_t> found;
    for (const uint32_t other : edges_.at(cadcam::GetEdgeKey(t[(middle + 1) % 3], t[(middle + 2) % 3]))) {
      if (other != triangle && (!found || !IsFlat(triangles_[other]))) found = other;
    }
    return found;
  }

  // Cuts the neighbour from its tip to the middle corner. With a flat triangle p, m, q and a
  // neighbour tip, p, q, the results are tip, p, m and tip, m, q: the edge from p to q is gone,
  // and both keep the neighbour's sense of rotation. The table must forget the old edges before
  // the corners are overwritten, because Forget reads them from the triangles.
  void Exchange(uint32_t flat, uint32_t neighbour) {
    const Triangle t = triangles_[flat], old = triangles_[neighbour];
    const uint32_t middle = t[FindMiddle(t)];
    int tip = 0;
    while (std::find(t.begin(), t.end(), old[tip]) != t.end()) ++tip;
    Forget(flat);
    Forget(neighbour);
    triangles_[flat] = {old[tip], old[(tip + 1) % 3], middle};
    triangles_[neighbour] = {old[tip], middle, old[(tip + 2) % 3]};
    Register(flat);
    Register(neighbour);
  }

  const Points points_;
  Triangles& triangles_;
  std::unordered_map<uint64_t, std::vector<uint32_t>> edges_;
  std::vector<bool> isSeen_;
};

// Takes out all triangles that are at most two away from these.
Triangles TakeAround(Points points, const std::vector<uint32_t>& seeds, Triangles& triangles) {
  std::vector<bool> isNear(points.size());
  const auto mark = [](const Triangle& t, std::vector<bool>& marked) {
    for (const uint32_t vertex : t) marked[vertex] = true;
  };
  const auto touches = [&](const Triangle& t) { return isNear[t[0]] || isNear[t[1]] || isNear[t[2]]; };
  for (const uint32_t seed : seeds) mark(triangles[seed], isNear);
  // The second step marks points in a copy. Marking in isNear itself would let the region spread
  // along the list, depending on the order of the triangles.
  std::vector<bool> isReached = isNear;
  for (const Triangle& t : triangles) {
    if (touches(t)) mark(t, isReached);
  }
  isNear = std::move(isReached);
  const auto first = std::stable_partition(triangles.begin(), triangles.end(),
                                           [&](const Triangle& t) { return !touches(t); });
  Triangles taken(first, triangles.end());
  triangles.erase(first, triangles.end());
  return taken;
}

// Tells rings that are the whole border of a single surface.
class LonelySurfaces {
 public:
  LonelySurfaces(const std::vector<Edge>& open, std::span<const size_t> ends, const Triangles& triangles)
      : open_(open), ends_(ends), triangles_(triangles), borderSizes_(ends.size()) {}

  // The edges of the ring must come from open, so that the search finds each of them. All must
  // belong to one surface, and as they are distinct, an equal number means that the ring is all of
  // its border.
  bool HasBorder(const Ring& ring) {
    std::optional<size_t> surface;
    for (size_t i = 0; i < ring.size(); ++i) {
      const uint64_t key = cadcam::GetEdgeKey(ring[i], ring[(i + 1) % ring.size()]);
      const auto edge =
          std::lower_bound(open_.begin(), open_.end(), key,
                           [](const Edge& other, uint64_t wanted) { return other.key < wanted; });
      // Counts the surfaces that end at or before the triangle: with ends 10 and 25, triangle 9
      // belongs to surface 0 and triangle 10 to surface 1.
      const auto owner =
          static_cast<size_t>(std::upper_bound(ends_.begin(), ends_.end(), edge->triangle) - ends_.begin());
      if (surface && *surface != owner) return false;
      surface = owner;
    }
    return GetBorderSize(*surface) == ring.size();
  }

 private:
  // Counted when first asked for and then kept, as several rings may lie on the same surface.
  size_t GetBorderSize(size_t surface) {
    if (!borderSizes_[surface]) {
      const size_t first = surface > 0 ? ends_[surface - 1] : 0;
      borderSizes_[surface] =
          FindOddEdges(std::span(triangles_).subspan(first, ends_[surface] - first)).open.size();
    }
    return *borderSizes_[surface];
  }

  const std::vector<Edge>& open_;
  const std::span<const size_t> ends_;
  const Triangles& triangles_;
  std::vector<std::optional<size_t>> borderSizes_;
};

}  // namespace

// The ends must fit the triangles as they come in. They no longer do afterwards, since triangles
// are appended and those near doubtful places move to the back.
void CloseGaps(Points points, std::span<const size_t> ends, double gap, double tolerance,
               Triangles& triangles) {
  const auto [open, crowded] = FindOddEdges(triangles);
  const RingFiller filler(points, gap);
  LonelySurfaces lonely(open, ends, triangles);
  Triangles added;
  for (const Ring& ring : RingFinder(points, open).Run()) {
    const size_t first = added.size();
    // Filling comes first because it rejects wide rings. What it added is taken back if the ring
    // turns out to be the outline of a surface that stands alone.
    if (filler.Fill(ring, added) && lonely.HasBorder(ring)) added.resize(first);
  }
  std::vector<uint32_t> doubtful;
  for (const Edge& edge : crowded) doubtful.push_back(edge.triangle);
  // These are the places the new triangles get in the next step, so they must be computed before
  // the list grows.
  for (size_t i = 0; i < added.size(); ++i) doubtful.push_back(static_cast<uint32_t>(triangles.size() + i));
  triangles.insert(triangles.end(), added.begin(), added.end());
  if (doubtful.empty()) return;
  // Patches are sought only near new triangles and crowded edges, which spares sorting the edges
  // of the whole mesh in every round.
  Triangles near = TakeAround(points, doubtful, triangles);
  PocketRemover(points, tolerance, near).Run();
  triangles.insert(triangles.end(), near.begin(), near.end());
}

void DissolveFlatTriangles(Points points, Triangles& triangles) {
  FlatTriangles(points, triangles).Dissolve();
}

}  // namespace lattix
