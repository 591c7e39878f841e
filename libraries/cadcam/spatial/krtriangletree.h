// A search tree over triangles in space, for questions that look at boxes first.
//
// It never changes once it is built, and many threads may search it at once.
#pragma once

#include <cstdint>
#include <vector>

#include "cadcam/spatial/closestpointontriangle.h"
#include "cadcam/spatial/krbinaryspatialtree.h"

namespace cadcam {

// Two parallel planes with triangles between them. Most surfaces are much flatter than their boxes.
struct krSlab {
  krTPoint3d<double> normal;  // zero where nothing is known
  double low = 0, high = 0;   // along the normal
};

class KR_EXPORT krTriangleTree {
 public:
  using Triangle = krTriangleCorners;
  using Box = kr3dBoundingBox<double>;

  krTriangleTree() = default;
  // Raises 3514 for corners that aren't finite or too far off to be measured.
  explicit krTriangleTree(std::vector<Triangle> triangles);

  const std::vector<Triangle>& GetTriangles() const { return triangles_; }
  // The box of all triangles; the empty box without any.
  Box GetBoundingBox() const { return tree_.GetBoundingBox(); }

  // By the numbers of the boxes; larger ones, of surfaces that bend, have none.
  std::vector<krSlab> MakeSlabs() const;

  // Whether a triangle may be handed over several times, in pieces.
  bool HasPieces() const { return !pieces_.empty(); }

  // Hands over the triangles in all boxes that isWanted(box) accepts, or isWanted(box, its number). Large
  // ones are entered in pieces: visit(number, piece) gets each piece of a triangle, or the triangle itself,
  // with the triangle's number, and returns true to stop. Returns whether it was stopped.
  template <class IsWanted, class Visitor>
  bool Visit(const IsWanted& isWanted, const Visitor& visit) const {
    return tree_.Visit(isWanted, [&](uint32_t item) { return visit(GetNumber(item), GetPiece(item)); });
  }
  // The same, nearer boxes first: see krBinarySpatialTree.
  template <class DistanceTo, class Limit, class Visitor>
  void VisitNearest(const DistanceTo& distanceTo, const Limit& limit, const Visitor& visit) const {
    tree_.VisitNearest(distanceTo, limit, [&](uint32_t item) { visit(GetNumber(item), GetPiece(item)); });
  }
  // Pairs of this tree's triangles and another's: visit(number, piece, other's number, other's piece).
  template <class DistanceTo, class Limit, class Visitor>
  void VisitNearestPairs(const krTriangleTree& other, const DistanceTo& distanceTo, const Limit& limit,
                         const Visitor& visit) const {
    tree_.VisitNearestPairs(other.tree_, distanceTo, limit, [&](uint32_t item, uint32_t otherItem) {
      visit(GetNumber(item), GetPiece(item), other.GetNumber(otherItem), other.GetPiece(otherItem));
    });
  }

 private:
  // Items below the number of triangles are whole triangles, those above are pieces of large ones.
  uint32_t GetNumber(uint32_t item) const {
    return item < triangles_.size() ? item : owners_[item - triangles_.size()];
  }
  const Triangle& GetPiece(uint32_t item) const {
    return item < triangles_.size() ? triangles_[item] : pieces_[item - triangles_.size()];
  }

  std::vector<Triangle> triangles_, pieces_;
  std::vector<uint32_t> owners_;
  krBinarySpatialTree<uint32_t, Box> tree_;
};

}  // namespace cadcam
