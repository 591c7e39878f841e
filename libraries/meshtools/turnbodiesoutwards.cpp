/*
 * Turns the closed bodies of a mesh so that they look outwards and leaves open parts as they are.
 * BodyFinder groups triangles over shared edges, and GetBodies collects the closed groups with
 * their boxes and signed volumes. TurnBodiesOutwards goes from the largest body to the smallest:
 * one that lies within an outermost body is turned along with it, the others are turned if their
 * volume is negative. Triangles count as neighbours only if they use the same point indices, so
 * equal points have to be merged beforehand.
 */
#include "meshtools/turnbodiesoutwards.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

#include "cadcam/spatial/crossline.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krdisjointsets.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTTriangle<double>;

constexpr uint32_t kNoBody = 0xFFFFFFFF;

// Finds what hangs together. Bodies that touch along an edge stay apart there if each is closed by itself.
class BodyFinder {
 public:
  explicit BodyFinder(const Mesh& mesh)
      : ends_(mesh.GetPoints().size()),
        sets_(mesh.GetNumberOfTriangles()),
        isOpen_(mesh.GetNumberOfTriangles()) {
    for (const Triangle& triangle : mesh.GetTriangles())
      cadcam::RequireCorners(triangle.vertices, ends_.size());
    ListSides(mesh.GetTriangles());
    // Edges with exactly two triangles leave no doubt. Busier ones wait until it is known which
    // sets are closed: two cubes that share an edge have four sides there, yet each is complete
    // and stays a body of its own.
    ForEachEdge([&](std::span<Side> edge) {
      if (edge.size() == 2) sets_.Join(edge[0].triangle, edge[1].triangle);
    });
    FindOpenSets();
    ForEachEdge([&](std::span<Side> edge) {
      if (edge.size() <= 2) return;
      const auto open = std::partition(edge.begin(), edge.end(),
                                       [&](const Side& side) { return !isOpen_[sets_.Find(side.triangle)]; });
      // Joins open sets only with each other. The union may be closed, so the sets are examined
      // again afterwards.
      for (auto side = open; side != edge.end(); ++side) sets_.Join(open->triangle, side->triangle);
    });
    FindOpenSets();
  }

  // The first triangle of the closed body that this one belongs to.
  uint32_t GetBody(uint32_t triangle) {
    const auto body = static_cast<uint32_t>(sets_.Find(triangle));
    return isOpen_[body] ? kNoBody : body;
  }

 private:
  struct Side {
    uint32_t high;  // the end with the larger index
    uint32_t triangle;
  };

  // By their lower ends, then by their higher ones.
  void ListSides(const std::vector<Triangle>& triangles) {
    const auto forEachSide = [&](const auto& visit) {
      for (uint32_t i = 0; i < triangles.size(); ++i) {
        for (int k = 0; k < 3; ++k) visit(i, triangles[i].vertices[k], triangles[i].vertices[(k + 1) % 3]);
      }
    };
    // A counting sort: ends_ first holds the number of sides of each lower end, then where each
    // group starts and, once filled, where it ends. Counts of 2, 0, 1 become the starts 0, 2, 2
    // and then the ends 2, 2, 3.
    forEachSide([&](uint32_t, uint32_t from, uint32_t to) { ++ends_[std::min(from, to)]; });
    uint32_t first = 0;
    for (uint32_t& end : ends_) first += std::exchange(end, first);
    sides_.resize(first);
    forEachSide([&](uint32_t triangle, uint32_t from, uint32_t to) {
      sides_[ends_[std::min(from, to)]++] = {std::max(from, to), triangle};
    });
    first = 0;
    for (const uint32_t end : ends_) {
      std::sort(sides_.begin() + first, sides_.begin() + end,
                [](const Side& a, const Side& b) { return a.high < b.high; });
      first = end;
    }
  }

  // Hands over all sides of one edge at a time. Visitors may reorder them, as they all have the
  // same ends.
  template <class Visit>
  void ForEachEdge(const Visit& visit) {
    uint32_t i = 0;
    for (const uint32_t end : ends_) {
      while (i < end) {
        const uint32_t begin = i;
        while (i < end && sides_[i].high == sides_[begin].high) ++i;
        visit(std::span(sides_).subspan(begin, i - begin));
      }
    }
  }

  // Those with an edge where one of their triangles has no partner. Which way the two run doesn't count: some
  // CAD meshes are closed, but so twisted that no turning makes all neighbours agree.
  void FindOpenSets() {
    isOpen_.assign(isOpen_.size(), false);
    ForEachEdge([&](std::span<Side> edge) {
      const auto getSet = [&](const Side& side) { return sets_.Find(side.triangle); };
      // An edge with two sides needs no sorting, since the constructor has joined these already.
      // Sides of the sets 5, 9, 5, 9 sort into two pairs, so neither is open here; with 5, 5, 9
      // set 9 is.
      if (edge.size() > 2) std::ranges::sort(edge, {}, getSet);
      for (size_t i = 0; i < edge.size();) {
        const size_t set = getSet(edge[i]), begin = i;
        while (i < edge.size() && getSet(edge[i]) == set) ++i;
        if ((i - begin) % 2 != 0) isOpen_[set] = true;
      }
    });
  }

  std::vector<uint32_t> ends_;  // of the sides of each lower end
  std::vector<Side> sides_;
  misc::krDisjointSets sets_;
  std::vector<char> isOpen_;  // by the first triangle of a set
};

struct Body {
  std::vector<uint32_t> triangles;
  cadcam::kr3dBoundingBox<double> box;
  // Positive if the triangles look outwards, negative if they look inwards.
  double volume = 0;
  bool isTurned = false, isOutermost = false;
  std::optional<cadcam::krTriangleTree> tree;  // once something may lie within the body
};

std::vector<Body> GetBodies(const Mesh& mesh) {
  BodyFinder finder(mesh);
  std::vector<Body> bodies;
  std::vector<uint32_t> numbers(mesh.GetNumberOfTriangles());  // of the bodies, by their first triangles
  for (uint32_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const uint32_t first = finder.GetBody(i);
    if (first == kNoBody) continue;
    // Relies on Find returning the lowest triangle of a set: it is met before the others, so its
    // number is set before they read it.
    if (first == i) {
      numbers[i] = static_cast<uint32_t>(bodies.size());
      bodies.emplace_back();
    }
    Body& body = bodies[numbers[first]];
    body.triangles.push_back(i);
    // Sums the signed tetrahedra between a fixed point and each triangle. A corner of the body
    // itself keeps the numbers small: at 1e5 from the origin products would reach 1e15, where
    // doubles lie 0.125 apart.
    const Point start = mesh.GetTrianglePoint(first, 0), a = mesh.GetTrianglePoint(i, 0) - start,
                b = mesh.GetTrianglePoint(i, 1) - start, c = mesh.GetTrianglePoint(i, 2) - start;
    body.volume += a.Dot(b.Cross(c)) / 6;
    for (int k = 0; k < 3; ++k) body.box.Extend(mesh.GetTrianglePoint(i, k));
  }
  return bodies;
}

// Not for bodies that only run through each other.
bool LiesWithin(const Mesh& mesh, const Body& inner, Body& outer) {
  if (outer.box.GetSquaredDistance(inner.box.min) > 0 || outer.box.GetSquaredDistance(inner.box.max) > 0)
    return false;
  // Built on first need and kept for the next candidates, which is why outer isn't const.
  if (!outer.tree) {
    std::vector<cadcam::krTriangleCorners> corners;
    for (const uint32_t i : outer.triangles)
      corners.push_back(
          {mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2)});
    outer.tree.emplace(std::move(corners));
  }
  constexpr size_t kMostPlaces = 50;
  // Takes at most 50 triangles: all of 12, but every 21st of 1000, which makes 48. A single corner
  // that isn't inside settles the answer.
  for (size_t i = 0; i < inner.triangles.size(); i += 1 + inner.triangles.size() / kMostPlaces) {
    for (int k = 0; k < 3; ++k) {
      if (!IsInside(*outer.tree, mesh.GetTrianglePoint(inner.triangles[i], k))) return false;
    }
  }
  return true;
}

}  // namespace

Mesh TurnBodiesOutwards(Mesh mesh) {
  const Mesh& given = mesh;
  std::vector<Body> bodies = GetBodies(given);
  if (std::ranges::none_of(bodies, [](const Body& body) { return body.volume < 0; })) return mesh;
  // A body can only lie within a larger one, so those that may contain body i come before it and
  // are already decided.
  std::ranges::sort(bodies, std::greater(), [](const Body& body) { return std::abs(body.volume); });
  std::vector<cadcam::kr2dBoundingBox<double>> boxes;
  for (const auto& [low, high] : bodies | std::views::transform(&Body::box))
    boxes.push_back({{low.x, low.y}, {high.x, high.y}});
  const cadcam::krBoundingBoxesTree tree(boxes);
  std::vector<Triangle> triangles = given.GetTriangles();
  for (size_t i = 0; i < bodies.size(); ++i) {
    Body& body = bodies[i];
    body.isTurned = body.volume < 0;
    body.isOutermost = true;
    tree.Traverse(boxes[i], [&](size_t larger) {
      if (larger >= i) return true;
      // Asking outermost bodies is enough, as what lies in a cavity lies within them too. In a
      // cube of 10 with a cavity of 6 and a loose cube of 2 inside, both inner bodies follow the
      // outer one.
      if (!bodies[larger].isOutermost || !LiesWithin(given, body, bodies[larger])) return false;
      body.isTurned = bodies[larger].isTurned;
      body.isOutermost = false;
      return true;
    });
    if (!body.isTurned) continue;
    for (const uint32_t i : body.triangles) {
      const auto [a, b, c] = triangles[i].vertices;
      // Swapping two corners reverses the triangle, and its stored normal has to follow.
      triangles[i] = Triangle(b, a, c, -triangles[i].normal);
    }
  }
  return Mesh(given.GetPoints(), std::move(triangles), given.GetUnits(), given.GetPrecision());
}

}  // namespace meshtools
