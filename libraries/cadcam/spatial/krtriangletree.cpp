/*
 * Builds the search tree over triangles and derives flat slabs from its nodes. The constructor
 * measures a box for each triangle in parallel, cuts triangles with long boxes into pieces, and
 * gives the tree one list of item numbers: whole triangles keep their index, pieces follow from
 * triangles_.size() on. owners_ runs parallel to pieces_ and leads from a piece back to its
 * triangle. MakeSlabs only reads the finished tree.
 */
#include "cadcam/spatial/krtriangletree.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <span>
#include <utility>

#include "cadcam/spatial/requiremeasurable.h"
#include "misc/threads/krlargearray.h"
#include "misc/threads/krparallelfor.h"

namespace cadcam {

namespace {

using Triangle = krTriangleCorners;
using Box3d = kr3dBoundingBox<double>;

Box3d GetBox(const Triangle& triangle) {
  Box3d box;
  for (const auto& corner : {triangle.p0, triangle.p1, triangle.p2}) box.Extend(corner);
  return box;
}

double GetLongestSide(const Box3d& box) {
  const krTPoint3d<double> size = box.max - box.min;
  return std::max({size.x, size.y, size.z});
}

// The box of a large sloping triangle holds mostly air. Halves the longest edge until each piece is short.
void Cut(const Triangle& triangle, double longest, std::vector<Triangle>& pieces) {
  if (GetLongestSide(GetBox(triangle)) <= longest) return pieces.push_back(triangle);
  const auto& [a, b, c] = triangle;
  const double ab = SquaredDistance(a, b), bc = SquaredDistance(b, c), ca = SquaredDistance(c, a);
  // Turns the corners round until the longest edge is a-b, which keeps the winding. Equal lengths
  // don't turn for ever: with bc = ca > ab one turn makes them ab = bc, and neither test holds any
  // more.
  if (bc > ab && bc >= ca) return Cut({b, c, a}, longest, pieces);
  if (ca > ab) return Cut({c, a, b}, longest, pieces);
  const krTPoint3d<double> middle = (a + b) * 0.5;
  Cut({a, middle, c}, longest, pieces);
  Cut({middle, b, c}, longest, pieces);
}

// The triangles one parallel step handles. Block counts are rounded up, so 5000 triangles make two
// blocks, the second with 904.
constexpr size_t kBlock = 4096;

struct Pieces {
  std::vector<Triangle> triangles;
  std::vector<uint32_t> owners;
};

// One for each block of triangles. Nothing if there are too many.
std::vector<Pieces> CutLongOnes(const std::vector<Triangle>& triangles, const std::vector<Box3d>& boxes,
                                double longest, size_t mostPieces) {
  std::vector<Pieces> blocks((triangles.size() + kBlock - 1) / kBlock);
  std::atomic<size_t> count = 0;
  misc::krParallelForEach({}, blocks, [&](auto& part, size_t block) {
    auto& [pieces, owners] = part;
    const size_t end = std::min((block + 1) * kBlock, triangles.size());
    // The count is shared by all blocks, so each stops soon after the total is exceeded. It may
    // overshoot, as one triangle is always cut to the end.
    for (size_t i = block * kBlock; i < end && count <= mostPieces; ++i) {
      if (GetLongestSide(boxes[i]) <= longest) continue;
      Cut(triangles[i], longest, pieces);
      // owners still has its old size here, so the difference is what this triangle added. With 5
      // pieces before and 8 after, count grows by 3 and three owners i are appended.
      count += pieces.size() - owners.size();
      owners.resize(pieces.size(), static_cast<uint32_t>(i));
    }
  });
  if (count > mostPieces) blocks.clear();
  return blocks;
}

}  // namespace

krTriangleTree::krTriangleTree(std::vector<Triangle> triangles) : triangles_(std::move(triangles)) {
  if (triangles_.empty()) return;
  // Many long triangles, as of a finely divided cylinder, are cut less.
  const size_t mostPieces = 100'000 + 2 * triangles_.size();
  std::vector<Box3d> boxes;
  os::ReserveLarge(boxes, triangles_.size() + mostPieces);  // what isn't used costs nothing
  misc::FetchPages(boxes.data(), triangles_.size() * sizeof(Box3d));
  boxes.resize(triangles_.size());
  std::vector<Box3d> blocks((triangles_.size() + kBlock - 1) / kBlock);
  misc::krParallelForEach({}, blocks, [&](Box3d& box, size_t block) {
    const size_t end = std::min((block + 1) * kBlock, triangles_.size());
    for (size_t i = block * kBlock; i < end; ++i) {
      const Triangle& triangle = triangles_[i];
      // Must come before any cutting, which compares squared lengths and needs them finite.
      for (const auto* corner : {&triangle.p0, &triangle.p1, &triangle.p2}) RequireMeasurable(*corner);
      boxes[i] = GetBox(triangle);
      // Each block extends a box of its own, so that threads share none; they are joined below.
      box.Extend(boxes[i]);
    }
  });
  Box3d all;
  for (const Box3d& block : blocks) all.Extend(block);
  std::vector<Pieces> cut;
  // An empty result means too many pieces, and the next round allows twice the length. It ends at
  // the latest with 1.6 times the longest side of everything, where nothing is cut and the blocks
  // come back without pieces.
  for (double longest = GetLongestSide(all) / 10; cut.empty(); longest *= 2)
    cut = CutLongOnes(triangles_, boxes, longest, mostPieces);
  // Joined in the order of the blocks, so that owners_ ascends. The removal below relies on it.
  for (const auto& [pieces, owners] : cut) {
    pieces_.insert(pieces_.end(), pieces.begin(), pieces.end());
    owners_.insert(owners_.end(), owners.begin(), owners.end());
  }
  for (const Triangle& piece : pieces_) boxes.push_back(GetBox(piece));
  // The triangles that are whole, then the pieces.
  auto items = misc::MakeLargeArray<uint32_t>(boxes.size());
  std::iota(items.begin(), items.end(), 0);
  auto owner = owners_.begin();
  // A cut triangle is found through its pieces alone, so its own number goes. Both lists ascend,
  // and one pass is enough: with 4 triangles and number 1 cut in two, owners_ is {1, 1} and 0, 2,
  // 3, 4, 5 remain.
  std::erase_if(items, [&](uint32_t item) {
    while (owner != owners_.end() && *owner < item) ++owner;
    return owner != owners_.end() && *owner == item;
  });
  tree_ = krBinarySpatialTree<uint32_t, Box3d>(std::move(items),
                                               [&](uint32_t i) -> const Box3d& { return boxes[i]; });
}

std::vector<krSlab> krTriangleTree::MakeSlabs() const {
  constexpr uint32_t kMostTriangles = 256;
  std::vector<krSlab> slabs(tree_.GetNodeCount());
  const auto nodes = tree_.GetSmallNodes(kMostTriangles);
  misc::krParallelForEach({}, nodes, [&](const auto& part) {
    const auto& [node, first, last] = part;
    const std::span items(tree_.GetItems().data() + first, last - first);
    krTPoint3d<double> normal;
    for (const uint32_t item : items) {
      const Triangle& part = GetPiece(item);
      // The cross product is as long as twice the area, so large triangles weigh more in the mean
      // direction.
      normal += (part.p1 - part.p0).Cross(part.p2 - part.p0);
    }
    const double length = normal.Length();
    // Triangles that face opposite ways can cancel out. The slab then keeps its zero normal, which
    // stands for nothing known.
    if (!(length > 0)) return;
    normal *= 1 / length;
    double low = 1e308, high = -1e308;
    for (const uint32_t item : items) {
      const Triangle& part = GetPiece(item);
      for (const auto* corner : {&part.p0, &part.p1, &part.p2}) {
        const double height = normal.Dot(*corner);
        low = std::min(low, height);
        high = std::max(high, height);
      }
    }
    slabs[node] = {normal, low, high};
  });
  return slabs;
}

}  // namespace cadcam
