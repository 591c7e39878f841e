/*
 * Tests the tree against a plain check of every box, for boxes in space drawn from fixed seeds and
 * for both ways of splitting. Further tests compare the walks through trees built on one thread
 * and inside a parallel loop, and check that a visitor can end the search.
 */
#include "cadcam/spatial/krbinaryspatialtree.h"

#include <gtest/gtest.h>

#include <random>

namespace cadcam {
namespace {

using Box = kr3dBoundingBox<double>;

// Boxes that merely touch overlap too, since only a strict gap on some axis separates them.
bool Overlap(const Box& a, const Box& b) {
  for (int axis = 0; axis < 3; ++axis) {
    if (a.min[axis] > b.max[axis] || b.min[axis] > a.max[axis]) return false;
  }
  return true;
}

TEST(krBinarySpatialTree, FindsTheSameBoxesAsATestOfAll) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> place(0, 10), size(0, 3);
  const auto makeBox = [&] {
    const krTPoint3d<double> corner(place(random), place(random), place(random));
    return Box(corner, corner + krTPoint3d<double>(size(random), size(random), size(random)));
  };
  for (const bool medianSplitOnly : {true, false}) {
    // The small counts lie around the 8 items allowed in a leaf: none, one, a full leaf, and one
    // too many.
    for (const size_t count : {0, 1, 8, 9, 1000, 50'000}) {
      std::vector<Box> boxes(count);
      std::vector<size_t> items(count);
      for (size_t i = 0; i < count; ++i) boxes[items[i] = i] = makeBox();
      const krBinarySpatialTree<size_t, Box> tree(items, [&](size_t item) { return boxes[item]; },
                                                  {medianSplitOnly, 8});
      size_t visited = 0;
      for (int query = 0; query < 50; ++query) {
        const Box searched = makeBox();
        std::vector<bool> isFound(count), isExpected(count);
        for (size_t i = 0; i < count; ++i) isExpected[i] = Overlap(boxes[i], searched);
        // The tree tests boxes of nodes, not of single items, so the visitor may get items that
        // miss the searched box. It counts them all but marks only the real hits.
        const bool isStopped = tree.Visit([&](const Box& box) { return Overlap(box, searched); },
                                          [&](size_t item) {
                                            ++visited;
                                            if (Overlap(boxes[item], searched)) isFound[item] = true;
                                            return false;
                                          });
        EXPECT_FALSE(isStopped);
        EXPECT_EQ(isFound, isExpected);
      }
      // Guards that the tree saves work. Small trees may hand over everything once per query;
      // larger ones at most two fifths, so 1000 boxes allow 20,000 visits in 50 queries.
      EXPECT_LE(visited, 50 * (count < 100 ? count : count * 2 / 5));
    }
  }
}

// An inner loop runs on its caller's thread.
TEST(krBinarySpatialTree, IsTheSameFromOneThreadAndFromMany) {
  std::mt19937 random(3);
  std::vector<Box> boxes(50'000);
  std::vector<uint32_t> items(boxes.size());
  for (uint32_t i = 0; i < boxes.size(); ++i) {
    // Many begin at the same place.
    const krTPoint3d<double> corner(random() % 30, random() % 30, random() % 30);
    // There are only 27,000 different corners for 50,000 boxes, so ties are certain, and they must
    // be resolved the same way on each run.
    boxes[items[i] = i] = Box(corner, corner + krTPoint3d<double>(random() % 3, 1, 2));
  }
  for (const bool medianSplitOnly : {true, false}) {
    std::vector<std::vector<double>> walks(3);
    const auto walk = [&](int32_t i) {
      const krBinarySpatialTree<uint32_t, Box> tree(items, [&](uint32_t item) { return boxes[item]; },
                                                    {medianSplitOnly, 8});
      const auto enter = [&](const Box& box) {
        // Records the boxes entered and, below, the items met, in order. Equal walks therefore
        // mean the same structure and not just the same items. Each run writes to its own vector.
        walks[i].insert(walks[i].end(), {box.min.x, box.min.y, box.min.z, box.max.x, box.max.y, box.max.z});
        return true;
      };
      tree.Visit(enter, [&](uint32_t item) { return walks[i].push_back(item), false; });
    };
    walk(0);
    // Run 0 builds its tree from this thread directly, runs 1 and 2 from within a parallel loop.
    misc::krParallelFor({.chunkSize = 1}, 1, 3, walk);
    EXPECT_TRUE(walks[0] == walks[1] && walks[0] == walks[2]);
  }
}

TEST(krBinarySpatialTree, StopsWhenTheVisitorAsks) {
  std::vector<int> items{3, 1, 4, 1, 5, 9, 2, 6};
  const krBinarySpatialTree<int, kr2dBoundingBox<double>> tree(
      items, [](int x) { return kr2dBoundingBox<double>({x * 1.0, 0}, {x * 1.0, 0}); }, {true, 1});
  int visits = 0;
  // One item a leaf: they come in order.
  EXPECT_TRUE(tree.Visit([](const auto&) { return true; }, [&](int x) { return ++visits, x == 4; }));
  // The items come as 1, 1, 2, 3, 4, and the fifth visit asks to stop.
  EXPECT_EQ(visits, 5);
}

}  // namespace
}  // namespace cadcam
