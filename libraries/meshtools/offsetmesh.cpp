/*
 * Builds the surface at a distance from a triangle mesh: triangles shift along their normals,
 * strips fill the gaps at edges and caps those at corners. Sides and corners share the numbers 3 *
 * triangle + 0 to 2, and a side starts in the corner of its number. MeshOffsetter settles the
 * moved corners first, then the strips, then the caps; strips read corners_ and hasCap_, and caps
 * read the arcs_ that strips leave.
 */
#include "meshtools/offsetmesh.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "cadcam/spatial/closestpointontriangle.h"
#include "misc/krexception.h"

namespace meshtools {

namespace {

using Point = IndexedMesh::Point;
using Line = std::vector<uint32_t>;

class MeshOffsetter {
 public:
  MeshOffsetter(const IndexedMesh& source, double distance, double tolerance, bool dropsHollows)
      : source_(source),
        dropsHollows_(dropsHollows),
        distance_(distance),
        tolerance_(tolerance / 2),  // corners take one half, arcs the other
        twins_(FindTwins(source)),
        normals_(FindNormals(source, twins_)),
        corners_(twins_.size(), kNoSide),
        hasCap_(twins_.size()),
        arcs_(twins_.size()) {}

  IndexedMesh Run() {
    std::vector<Line> fans;
    for (uint32_t corner = 0; corner < corners_.size(); ++corner) {
      if (corners_[corner] != kNoSide) continue;
      Line fan = AddCorners(corner);
      // AddCorners returns nothing where one point serves the whole fan. A closed fan repeats its
      // first corner, so size 4 means three triangles, the fewest round a cap. Open fans lie on a
      // border.
      if (fan.size() < 4 || fan.front() != fan.back() || (dropsHollows_ && IsHollow(fan))) continue;
      for (const uint32_t i : fan) hasCap_[i] = true;
      fans.push_back(std::move(fan));
    }
    for (size_t i = 0; i < source_.triangles.size(); ++i)
      result_.triangles.push_back({corners_[3 * i], corners_[3 * i + 1], corners_[3 * i + 2]});
    for (uint32_t side = 0; side < twins_.size(); ++side) {
      // The side with the smaller number builds the strip for both, and AddCap relies on this to
      // find the arcs.
      if (twins_[side] != kNoSide && side < twins_[side]) AddStrip(side);
    }
    for (const Line& fan : fans) AddCap(fan);
    return std::move(result_);
  }

 private:
  struct Arcs {
    Line start, end;  // round both ends of a side, from its triangle to the other
  };

  const Point& GetPlace(uint32_t corner) const {
    return source_.points[source_.triangles[corner / 3][corner % 3]];
  }
  uint32_t AddPoint(uint32_t corner, const Point& way) {
    ways_.push_back(way);
    return result_.AddPoint(GetPlace(corner) + way * distance_);
  }

  // Places the corners that hang together round a point, and returns them in their order. A full round ends
  // with its first corner.
  Line AddCorners(uint32_t first) {
    // Turns one way until a side has no twin or the first corner returns, then gathers the other
    // way. On a border the fan thus runs from one open end to the other.
    uint32_t start = first;
    while (twins_[start] != kNoSide) {
      start = GetNextSide(twins_[start]);
      if (start == first) break;
    }
    Line fan{start};
    for (uint32_t side = GetSideBefore(start); twins_[side] != kNoSide; side = GetSideBefore(fan.back())) {
      fan.push_back(twins_[side]);
      if (fan.back() == start) break;
    }
    Point sum;
    for (const uint32_t corner : fan) sum += normals_[corner / 3];
    // If the normals cancel out, one of them is used instead of normalizing a zero vector, and the
    // cosine test below fails.
    const Point middle = sum == Point() ? normals_[start / 3] : sum.Normalized();
    double cosine = 1;
    for (const uint32_t corner : fan) cosine = std::min(cosine, middle.Dot(normals_[corner / 3]));
    // One point serves all if it reaches the shifted plane of the most tilted face, at distance /
    // cosine. Two faces at a right angle have a cosine of 0.707, so at distance 1 the point lies
    // 0.414 too far out, which tolerance_ must allow.
    if (cosine > 0 && std::abs(distance_) * (1 / cosine - 1) <= tolerance_) {
      const uint32_t point = AddPoint(start, middle / cosine);
      for (const uint32_t corner : fan) corners_[corner] = point;
      return {};
    }
    for (size_t i = 0; i < fan.size(); ++i) {
      if (corners_[fan[i]] != kNoSide) continue;
      const Point& normal = normals_[fan[i] / 3];
      const auto isEqual = [&](uint32_t other) {
        return cadcam::Distance(normals_[other / 3], normal) * std::abs(distance_) <= tolerance_ / 10;
      };
      const auto end = fan.begin() + static_cast<std::ptrdiff_t>(i);
      const auto equal = std::find_if(fan.begin(), end, isEqual);
      corners_[fan[i]] = equal == end ? AddPoint(fan[i], normal) : corners_[*equal];
    }
    return fan;
  }

  // Between faces that turn towards each other by this angle, what joins them comes nearer to them by more
  // than the tolerance.
  bool IsHollow(double angle) const {
    // With distance 1 and a given tolerance of 0.1, tolerance_ is 0.05 and the limit 0.15, so
    // hollow angles count beyond about 32 degrees.
    return angle * distance_ < 0 && std::abs(distance_) * (1 - std::cos(angle)) > 3 * tolerance_;
  }
  // Whether what the triangles round a corner become there lies as far from all of them as from their own.
  bool KeepsDistance(const Line& fan) const {
    return std::ranges::all_of(fan, [&](uint32_t corner) {
      const Point moved = GetPlace(corner) + normals_[corner / 3] * distance_;
      return std::ranges::all_of(fan, [&](uint32_t other) {
        const auto& [a, b, c] = source_.triangles[other / 3];
        const cadcam::krTriangleCorners triangle{source_.points[a], source_.points[b], source_.points[c]};
        return Distance(moved, cadcam::ClosestPointOnTriangle3d(triangle, moved)) >=
               std::abs(distance_) - 3 * tolerance_;
      });
    });
  }
  // Whether no point beyond the corner is nearer to it than to all edges that meet in it. A direction that
  // leads there could be turned until it stands across two of them.
  bool IsHollow(const Line& fan) const {
    std::vector<Point> edges;
    Point sum;
    double widest = 1;
    for (const uint32_t corner : fan) {
      edges.push_back((GetPlace(GetNextSide(corner)) - GetPlace(corner)).Normalized());
      sum += normals_[corner / 3] * distance_;
      widest = std::min(widest, normals_[corner / 3].Dot(normals_[fan[0] / 3]));
    }
    if (std::abs(distance_) * (1 - widest) <= 3 * tolerance_ || KeepsDistance(fan)) return false;
    // A cross product stands across two edges. If it points the way the faces move and no edge
    // leans towards it, the corner is the nearest source point in that direction and needs its
    // cap.
    for (const Point& a : edges) {
      for (const Point& b : edges) {
        const Point cross = a.Cross(b);
        if (cross.Length() < 1e-9 || cross.Dot(sum) <= 0) continue;
        const auto isAcross = [&](const Point& edge) { return cross.Dot(edge) <= 1e-9; };
        if (std::ranges::all_of(edges, isAcross)) return false;
      }
    }
    return true;
  }

  Line AddArc(uint32_t corner, uint32_t from, uint32_t to, const Point& normal, const Point& across,
              double angle) {
    if (from == to) return {from};
    // Edges that go on in another one between the same normals share its arc.
    const bool isHalfCircle = std::abs(angle) > std::numbers::pi - 1e-9;
    // Shared points run from the smaller index to the larger and are reversed for the other
    // direction. Half circles aren't shared: between opposite normals, each direction of an edge
    // has its own.
    if (const Line* known = isHalfCircle ? nullptr : inArcs_.Find(from, to)) {
      Line arc = *known;
      if (from > to) std::reverse(arc.begin(), arc.end());
      arc.insert(arc.begin(), from);
      arc.push_back(to);
      return arc;
    }
    Line arc{from};
    const int steps = CountArcSteps(std::abs(distance_), std::abs(angle), tolerance_);
    for (int i = 1; i < steps; ++i) {
      const double part = angle * i / steps;
      arc.push_back(AddPoint(corner, normal * std::cos(part) + across * std::sin(part)));
    }
    if (!isHalfCircle) {
      Line& inArc = inArcs_(from, to);
      inArc.assign(arc.begin() + 1, arc.end());
      if (from > to) std::reverse(inArc.begin(), inArc.end());
    }
    arc.push_back(to);
    return arc;
  }

  void AddStrip(uint32_t side) {
    const uint32_t next = GetNextSide(side), twin = twins_[side];
    const Point way = (GetPlace(next) - GetPlace(side)).Normalized();
    const Point &normal = normals_[side / 3], &other = normals_[twin / 3];
    // Positive over a ridge, negative in a valley; the arc turns from normal towards across by
    // this angle.
    double angle = std::atan2(way.Dot(normal.Cross(other)), normal.Dot(other));
    if (angle < 1e-9 - std::numbers::pi) angle = -angle;  // two sheets back to back have an edge outside
    const bool isHollow = dropsHollows_ && IsHollow(angle);
    // A cap reads the arcs at its corner even when the strip is left out, so they are skipped only
    // if neither end has a cap.
    if (isHollow && !hasCap_[side] && !hasCap_[next]) return;
    const Point across = way.Cross(normal);
    Arcs& arcs = arcs_[side];
    arcs.start = AddArc(side, corners_[side], corners_[GetNextSide(twin)], normal, across, angle);
    arcs.end = AddArc(next, corners_[next], corners_[twin], normal, across, angle);
    if (isHollow) return;
    const Line &a = arcs.start, &b = arcs.end;
    // Works like a zip: the arc that is behind in proportion advances, the start on ties. Two arcs
    // of 3 chords give 6 triangles by turns; an arc of one point gives a fan.
    for (size_t i = 0, k = 0; i + 1 < a.size() || k + 1 < b.size();) {
      const bool isAtStart =
          k + 1 == b.size() || (i + 1 < a.size() && (i + 1) * (b.size() - 1) <= (k + 1) * (a.size() - 1));
      AddTriangle(b[k], a[i], isAtStart ? a[i + 1] : b[k + 1]);
      ++(isAtStart ? i : k);
    }
  }

  // Takes out where a closed line runs back on itself.
  static void RemoveFolds(Line& rim) {
    // Drops the last point when the line returns to the one before it: 1 2 3 2 4 becomes 1 2 4. It
    // compares indices, so it needs the shared arcs.
    Line open;
    for (const uint32_t point : rim) {
      if (open.size() > 1 && open[open.size() - 2] == point)
        open.pop_back();
      else
        open.push_back(point);
    }
    while (open.size() > 2) {
      if (open[1] == open.back())
        open.erase(open.begin(), open.begin() + 2);
      else if (open[open.size() - 2] == open.front())
        open.resize(open.size() - 2);
      else
        break;
    }
    rim = std::move(open);
  }

  // Part of the way from one direction to another.
  static Point Turn(const Point& from, const Point& to, double part) {
    const double angle = std::acos(std::clamp(from.Dot(to), -1.0, 1.0));
    // The usual divisor is left out, since the sum is normalized. Equal directions make both
    // weights 0 and give from.
    const Point way = from * std::sin((1 - part) * angle) + to * std::sin(part * angle);
    return way.Length() < 1e-9 ? from : way.Normalized();
  }

  // The part of a sphere between the arcs round a point.
  void AddCap(const Line& fan) {
    Line rim;
    for (size_t i = 0; i + 1 < fan.size(); ++i) {
      const uint32_t side = GetSideBefore(fan[i]), twin = twins_[side];
      // Either way the arc leads from fan[i] to fan[i + 1]; its last point is dropped because the
      // next arc begins with it.
      Line arc = side < twin ? arcs_[side].end : arcs_[twin].start;
      if (side > twin) std::reverse(arc.begin(), arc.end());
      rim.insert(rim.end(), arc.begin(), arc.end() - 1);
    }
    RemoveFolds(rim);
    if (rim.size() < 3) return;
    Point sum;
    for (const uint32_t point : rim) sum += ways_[point];
    const Point middle = sum.Length() < 1e-9 ? normals_[fan[0] / 3] : sum.Normalized();
    double widest = 0;
    for (const uint32_t point : rim)
      widest = std::max(widest, std::acos(std::clamp(middle.Dot(ways_[point]), -1.0, 1.0)));
    const int rows = CountArcSteps(std::abs(distance_), widest, tolerance_);
    // The middle point repeated forms the first ring, so AddTriangle drops half of the first row.
    // The last row uses the rim itself and so joins the strips without a gap. A rim of 9 points
    // with 2 rows gives 9 + 18 = 27 triangles.
    Line inner(rim.size(), AddPoint(fan[0], middle));
    for (int row = 1; row <= rows; ++row) {
      Line outer = rim;
      for (size_t i = 0; row < rows && i < rim.size(); ++i) {
        outer[i] = AddPoint(fan[0], Turn(middle, ways_[rim[i]], static_cast<double>(row) / rows));
      }
      for (size_t i = 0; i < rim.size(); ++i) {
        const size_t next = (i + 1) % rim.size();
        const auto getLength = [&](uint32_t a, uint32_t b) {
          return cadcam::SquaredDistance(result_.points[a], result_.points[b]);
        };
        const bool isRising = getLength(inner[i], outer[next]) <= getLength(inner[next], outer[i]);
        AddTriangle(inner[i], outer[i], isRising ? outer[next] : inner[next]);
        AddTriangle(isRising ? inner[i] : outer[i], outer[next], inner[next]);
      }
      inner = std::move(outer);
    }
  }

  void AddTriangle(uint32_t a, uint32_t b, uint32_t c) {
    if (a != b && b != c && c != a) result_.triangles.push_back({a, b, c});
  }

  const IndexedMesh& source_;
  bool dropsHollows_;
  double distance_, tolerance_;
  // Stays above the members that the constructor fills or sizes from it.
  std::vector<uint32_t> twins_;
  std::vector<Point> normals_;
  Line corners_;              // the moved point of each corner
  std::vector<char> hasCap_;  // of each corner
  std::vector<Arcs> arcs_;
  EdgeSplits inArcs_;  // the points between the ends of each arc
  IndexedMesh result_;
  std::vector<Point> ways_;  // of unit length, from the source to each point of the result
};

}  // namespace

int CountArcSteps(double radius, double angle, double tolerance) {
  // A chord over the angle w leaves its arc by radius * (1 - cos(w / 2)), solved here for w.
  // Radius 1 and tolerance 0.05 allow 0.635 radians, so a right angle, 1.571, needs 2.47 and gets
  // 3 steps.
  const double widest = 2 * std::acos(std::max(0.0, 1 - tolerance / radius));
  const double steps = std::ceil(angle / widest);
  constexpr double kMostSteps = 10'000;
  // Comes before the cast, since a double beyond the range of int can't be converted.
  if (steps > kMostSteps) throw misc::krException(0, L"The tolerance is too small");
  return std::max(1, static_cast<int>(steps));
}

IndexedMesh OffsetMesh(const IndexedMesh& source, double distance, double tolerance, bool dropsHollows) {
  // Distance 0 leaves no radius to divide by in CountArcSteps.
  return distance == 0 ? source : MeshOffsetter(source, distance, tolerance, dropsHollows).Run();
}

}  // namespace meshtools
