/*
 * Rates the triangles of a mesh by how far they reach from an axis, drops those that don't reach
 * far enough, and splits flat triangles until they follow the arcs around the axis. Splitting runs
 * over blocks of triangles on several threads: each block has its own Subdivider, which collects
 * pieces and new points in that block's Refined, so nothing needs a lock. New points are numbered
 * as if the block were alone. Once all blocks are done, running sums tell where the results of
 * each begin, and a second pass over the same blocks copies them there with shifted indices.
 */
#include "toolpathstrategies/rotary/cylindricalmesh.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/measure/krinfinitelines.h"
#include "misc/threads/krlargearray.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/rotary/flatfaces.h"

namespace rotary {
namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTTriangle<double>;

constexpr size_t kBlock = 4096;

// Rounds up: 4097 elements make two blocks, the second with a single element, and 0 make none.
size_t CountBlocks(size_t elements) {
  return (elements + kBlock - 1) / kBlock;
}

// Calls change(block, begin, end) for blocks of elements, on all threads.
template <class Function>
void ForEachBlock(size_t elements, const Function& change) {
  misc::krParallelFor({}, 0, static_cast<int32_t>(CountBlocks(elements)), [&](int32_t block) {
    const size_t begin = block * kBlock;
    change(block, begin, std::min(begin + kBlock, elements));
  });
}

// A point of the mesh, and the one of a flat triangle that it was lifted from, straight away from the axis.
struct Corner {
  // Deviations are measured between flat points, since a lifted middle would no longer show how
  // far the source triangle strays from the arc.
  Point place, flat;
  double radius, lift;  // the radius is that of the flat triangle
  uint32_t index;
};

// Three or four corners, counter-clockwise seen from outside.
struct Polygon {
  std::array<Corner, 4> corners;
  int count;

  // Numbers past the last corner start over, so the side after the last corner ends at the first
  // one.
  const Corner& operator[](int i) const { return corners[i % count]; }
};

// What became of a block of triangles.
struct Refined {
  std::vector<uint32_t> unchanged;  // by their numbers
  // Numbers below the mesh's point count mean its own points. Higher ones count through newPoints
  // of this block alone, and clash with those of other blocks until they are shifted.
  std::vector<std::array<uint32_t, 3>> triangles;
  std::vector<Point> newPoints;  // their indices follow those of the mesh
};

class Subdivider {
 public:
  Subdivider(const krTMesh<double>& mesh, const SubdivideSettings& settings, Refined& result)
      : mesh_(mesh),
        settings_(settings),
        axis_(settings.axisVector.Normalized()),
        length_(settings.axisVector.Length()),
        result_(result) {}

  // False if it stays as it is.
  bool Add(const Triangle& triangle) {
    const auto& [a, b, c] = triangle.vertices;
    const Polygon whole{{GetCorner(a), GetCorner(b), GetCorner(c)}, 3};
    if (cadcam::krIntersection::LineIntersectsTriangle(settings_.axisStart, axis_, whole[0].place,
                                                       whole[1].place, whole[2].place)) {
      return false;
    }
    // The first split is tried outside the loop: a triangle that needs none must not be emitted as
    // a piece, since the caller then lists it as unchanged.
    if (!IsNearAxis(whole) || !Split(whole)) return false;
    while (!open_.empty()) {
      // A copy, because Split pushes onto the same stack and may move its contents.
      const Polygon polygon = open_.back();
      open_.pop_back();
      if (!IsNearAxis(polygon) || !Split(polygon)) Emit(polygon);
    }
    return true;
  }

 private:
  Corner GetCorner(uint32_t index) const {
    const Point& place = mesh_.GetPoints()[index];
    return {place, place, GetWayFromAxis(place).Length(), 0, index};
  }

  double GetHeight(const Point& place) const { return (place - settings_.axisStart).Dot(axis_); }
  Point GetWayFromAxis(const Point& place) const {
    return place - settings_.axisStart - axis_ * GetHeight(place);
  }

  // Of a side, on its arc. It isn't in the mesh yet. Where others split a straight side, it mustn't bulge.
  Corner GetMiddle(const Corner& a, const Corner& b) const {
    const Point flat = (a.flat + b.flat) * 0.5, fromAxis = GetWayFromAxis(flat);
    const double radius = fromAxis.Length(), deviation = (a.radius + b.radius) / 2 - radius;
    // Below the maximum, radius plus lift becomes the mean of the same sums at both ends. With
    // ends at radius 10, 60 degrees apart, the flat middle lies at 8.66 and is lifted by 1.34.
    // Half of that side has its flat middle at 9.01 and gets 0.67 + 0.32 = 0.99, which leads to 10
    // again.
    const double lift = (a.lift + b.lift) / 2 + (deviation < settings_.maximumDeviation ? deviation : 0);
    // A middle on the axis has no direction to be lifted in, and would divide by zero.
    return {radius > 0 ? flat + fromAxis * (lift / radius) : flat, flat, radius, lift, 0};
  }

  // Doesn't look for an equal point: two triangles that split a common side each add its middle.
  const Corner& AddToMesh(Corner& corner) {
    corner.index = static_cast<uint32_t>(mesh_.GetPoints().size() + result_.newPoints.size());
    result_.newPoints.push_back(corner.place);
    return corner;
  }

  bool IsNearAxis(const Polygon& polygon) const {
    return std::any_of(polygon.corners.begin(), polygon.corners.begin() + polygon.count,
                       [&](const Corner& c) {
                         // Measures to the stretch between the axis ends, not to the endless line:
                         // at radius 4 and height 53 beside an axis of length 50, beyond is 3 and
                         // the distance 5.
                         const double radius = c.radius + c.lift, height = GetHeight(c.place),
                                      beyond = height - std::clamp(height, 0.0, length_);
                         return radius * radius + beyond * beyond < settings_.radius * settings_.radius;
                       });
  }

  double GetTolerance(const Polygon& polygon) const {
    const Point normal = cadcam::GetFaceNormal(polygon[0].place, polygon[1].place, polygon[2].place);
    const double length = normal.Length();
    // This is 1 for a face at right angles to the axis and 0 for one along it. With a minimum of
    // 0.01 and a maximum deviation of 1, they get tolerances of 0.1 and 0.01.
    const double across = length > 0 ? std::abs(normal.Dot(axis_)) / length : 0;
    return std::max(settings_.minimumTolerance, 0.1 * settings_.maximumDeviation * across);
  }

  // Whether a triangle is hardly more than a line. Beside a straight side, triangles get ever thinner, and
  // would be split without end.
  static bool IsSliver(const Polygon& polygon, double thickness) {
    // Only triangles are tested, and by their flat corners, so that the lift of a middle doesn't
    // make them look thicker.
    if (polygon.count != 3) return false;
    const Point &a = polygon[0].flat, &b = polygon[1].flat, &c = polygon[2].flat;
    const double longest = std::max({Distance(a, b), Distance(b, c), Distance(c, a)});
    return cadcam::GetFaceNormal(a, b, c).Length() <= thickness * longest;
  }

  // False if all sides are good.
  bool Split(const Polygon& polygon) {
    const double tolerance = GetTolerance(polygon);
    std::array<Corner, 4> middles;  // each between the corner with its number and the next one
    std::array<bool, 4> marked{};
    int count = 0, first = -1, lastFree = -1;
    bool hasStraightSide = false;
    for (int i = 0; i < polygon.count; ++i) {
      const Corner &a = polygon[i], &b = polygon[i + 1];
      middles[i] = GetMiddle(a, b);
      const double deviation = (a.radius + b.radius) / 2 - middles[i].radius;
      // Halving a side on an arc leaves about a quarter of its deviation, 0.32 after 1.34 in the
      // example of GetMiddle, and so the splitting ends.
      marked[i] = tolerance < deviation && deviation < settings_.maximumDeviation;
      count += marked[i];
      hasStraightSide |= deviation >= settings_.maximumDeviation;
      if (marked[i] && first < 0) first = i;
      if (!marked[i]) lastFree = i;
    }
    if (count == 0 || (hasStraightSide && IsSliver(polygon, tolerance))) return false;
    if (polygon.count == 3) {
      // Two marked sides must follow each other, so counting starts after the free one: if side 1
      // is free, the first is 2 and the next 0.
      SplitTriangle(polygon, middles, count == 2 ? lastFree + 1 : first, count);
    } else {
      // Halves do for one marked side or two opposite ones. Other cases need quarters, which split
      // unmarked sides as well.
      const bool halves = count == 1 || (count == 2 && marked[(first + 2) % 4]);
      SplitQuad(polygon, middles, count < 3 ? first : 0, halves);
    }
    return true;
  }

  void Push(const Corner& a, const Corner& b, const Corner& c) { open_.push_back({{a, b, c}, 3}); }
  void Push(const Corner& a, const Corner& b, const Corner& c, const Corner& d) {
    open_.push_back({{a, b, c, d}, 4});
  }

  // So many sides are split, from the first one on.
  void SplitTriangle(const Polygon& polygon, std::array<Corner, 4>& middles, int first, int sides) {
    const Corner &a = polygon[first], &b = polygon[first + 1], &c = polygon[first + 2];
    // The first side may be given as 3, where a triangle has no middle, hence the remainder.
    const Corner& ab = AddToMesh(middles[first % 3]);
    if (sides == 1) {
      Push(a, ab, c);
      Push(c, ab, b);
      return;
    }
    const Corner& bc = AddToMesh(middles[(first + 1) % 3]);
    Push(b, bc, ab);
    // Beside the corner that is cut off, a quad remains. Its diagonal is chosen in Emit, once its
    // sides need no more splits.
    if (sides == 2) return Push(a, ab, bc, c);
    const Corner& ca = AddToMesh(middles[(first + 2) % 3]);
    Push(a, ab, ca);
    Push(c, ca, bc);
    Push(ab, bc, ca);
  }

  // In halves through the first side and the one opposite, or in quarters.
  void SplitQuad(const Polygon& polygon, std::array<Corner, 4>& middles, int first, bool halves) {
    const Corner &a = polygon[first], &b = polygon[first + 1], &c = polygon[first + 2],
                 &d = polygon[first + 3];
    // The opposite side gets a point even if it isn't marked, so that the pieces are quads again.
    const Corner &ab = AddToMesh(middles[first]), &cd = AddToMesh(middles[(first + 2) % 4]);
    if (halves) {
      Push(a, ab, cd, d);
      Push(c, cd, ab, b);
      return;
    }
    const Corner &bc = AddToMesh(middles[(first + 1) % 4]), &da = AddToMesh(middles[(first + 3) % 4]);
    Corner middle = GetMiddle(ab, cd);
    const Corner& center = AddToMesh(middle);
    Push(a, ab, center, da);
    Push(b, bc, center, ab);
    Push(c, cd, center, bc);
    Push(d, da, center, cd);
  }

  // Quads are cut along the shorter diagonal.
  void Emit(const Polygon& q) {
    const auto emit = [&](int a, int b, int c) {
      result_.triangles.push_back({q[a].index, q[b].index, q[c].index});
    };
    // Lifted corners needn't lie in one plane, so the diagonal decides the shape. Diagonals of
    // equal length are cut from 1 to 3.
    if (q.count == 3) {
      emit(0, 1, 2);
    } else if (SquaredDistance(q[1].place, q[3].place) > SquaredDistance(q[0].place, q[2].place)) {
      emit(0, 2, 3);
      emit(2, 0, 1);
    } else {
      emit(0, 1, 3);
      emit(3, 1, 2);
    }
  }

  const krTMesh<double>& mesh_;
  const SubdivideSettings& settings_;
  const Point axis_;
  const double length_;
  Refined& result_;
  // Pieces still to be examined. Add works them off before it returns, so the next triangle finds
  // this empty.
  std::vector<Polygon> open_;
};

}  // namespace

std::vector<double> GetReaches(const krTMesh<double>& mesh, const cadcam::krTCylCoordSpace<double>& space,
                               double coneAngle) {
  // A cone of radius r at height 0 has r + slope * height elsewhere. Solved for r, a point at
  // radius 12 and height 4 gives 10 with slope 0.5.
  const double slope = mathdef::FastTan(coneAngle);
  const auto& points = mesh.GetPoints();
  auto reaches = misc::MakeLargeArray<double>(points.size());
  ForEachBlock(points.size(), [&](int32_t, size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) {
      const Point offset = points[i] - space.GetOrigin();
      const double u = offset.Dot(space.GetZeroDegreeVector()), v = offset.Dot(space.Get90DegreeVector());
      reaches[i] = std::sqrt(u * u + v * v) - slope * offset.Dot(space.GetRotationAxis());
    }
  });
  const auto& triangles = mesh.GetTriangles();
  auto result = misc::MakeLargeArray<double>(triangles.size());
  // Needs the reaches of all points, since the corners of a triangle may come from any block.
  ForEachBlock(triangles.size(), [&](int32_t, size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) {
      const auto& [a, b, c] = triangles[i].vertices;
      // Distance from the axis less a multiple of the height is a convex function, so its greatest
      // value on a triangle is at a corner.
      result[i] = std::max({reaches.at(a), reaches.at(b), reaches.at(c)});
    }
  });
  return result;
}

krTMesh<double> SelectReaching(const krTMesh<double>& mesh, const std::vector<double>& reaches,
                               double radius) {
  krTMesh<double> selected = mesh;
  if (std::ranges::all_of(reaches, [=](double reach) { return reach > radius; })) return selected;
  selected.ChangeTriangles([&](std::vector<Triangle>& triangles) {
    size_t count = 0;
    for (size_t i = 0; i < triangles.size(); ++i) {
      // Works in place, as count never runs ahead of i. Reaches belong to triangles by number
      // alone, so they must come from this mesh in its present order.
      if (reaches[i] > radius) triangles[count++] = triangles[i];
    }
    triangles.resize(count);
  });
  return selected;
}

krTMesh<double> SubdivideCylindricalSurface(const krTMesh<double>& mesh, const SubdivideSettings& settings) {
  const std::vector<Triangle>& source = mesh.GetTriangles();
  const std::vector<bool> isFlat =
      FindFlatFaces(mesh, {.axis = {settings.axisStart, settings.axisVector.Normalized()},
                           .thickness = settings.minimumTolerance / 2,
                           .maximumDeviation = settings.maximumDeviation});
  std::vector<Refined> blocks(CountBlocks(source.size()));
  ForEachBlock(source.size(), [&](int32_t block, size_t begin, size_t end) {
    Subdivider subdivider(mesh, settings, blocks[block]);
    for (size_t i = begin; i < end; ++i) {
      if (isFlat[i] || !subdivider.Add(source[i]))
        blocks[block].unchanged.push_back(static_cast<uint32_t>(i));
    }
  });
  if (std::ranges::all_of(blocks, [](const Refined& block) { return block.triangles.empty(); })) return mesh;

  const auto oldCount = static_cast<uint32_t>(mesh.GetPoints().size());
  struct Place {
    size_t point, triangle;
  };
  // One entry more than there are blocks; the last holds the totals. With 100 old points and
  // blocks that add 3 and 5, points begin at 100 and 103 and end at 108.
  std::vector<Place> places{{oldCount, 0}};  // where what became of each block begins
  for (const Refined& block : blocks) {
    const auto [point, triangle] = places.back();
    places.push_back(
        {point + block.newPoints.size(), triangle + block.triangles.size() + block.unchanged.size()});
  }
  auto points = misc::MakeLargeArray<Point>(places.back().point);
  auto triangles = misc::MakeLargeArray<Triangle>(places.back().triangle);
  ForEachBlock(source.size(), [&](int32_t block, size_t, size_t) {
    const auto& [unchanged, refined, newPoints] = blocks[block];
    const auto [firstPoint, firstTriangle] = places[block];
    std::ranges::copy(newPoints, points.begin() + static_cast<std::ptrdiff_t>(firstPoint));
    // The number of new points in earlier blocks. For the second block of that example it is 3:
    // vertex 101 becomes 104, while getPoint still finds it as newPoints[1].
    const auto before = static_cast<uint32_t>(firstPoint) - oldCount;
    const auto getPoint = [&](uint32_t vertex) -> const Point& {
      return vertex < oldCount ? mesh.GetPoints()[vertex] : newPoints[vertex - oldCount];
    };
    const auto getIndex = [&](uint32_t vertex) { return vertex + (vertex < oldCount ? 0 : before); };
    Triangle* next = &triangles[firstTriangle];
    for (const auto& [a, b, c] : refined) {
      *next++ = {getIndex(a), getIndex(b), getIndex(c),
                 cadcam::GetFaceNormal(getPoint(a), getPoint(b), getPoint(c))};
    }
    // These follow the block's pieces, so the order of the source is lost. They use old points
    // only, and their indices and normals stay valid.
    for (const uint32_t i : unchanged) {
      const auto& [a, b, c] = source[i].vertices;
      *next++ = {a, b, c, source[i].normal};
    }
  });
  // Fills the part before oldCount, which no block writes to.
  std::ranges::copy(mesh.GetPoints(), points.begin());
  return krTMesh<double>(std::move(points), std::move(triangles), mesh.GetUnits());
}

}  // namespace rotary
