/*
 * Tests the tree of boxes in the plane against a check of all pairs. The expected lists are filled
 * by ascending index and compared as they are, so the tests require the order of the answers as
 * well as their content. Empty boxes are mixed in and must never be found.
 */
#include "cadcam/spatial/krboundingboxestree.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace {

using Box = cadcam::kr2dBoundingBox<double>;

std::vector<size_t> Find(const cadcam::krBoundingBoxesTree& tree, const Box& box) {
  std::vector<size_t> found;
  tree.Traverse(box, [&](size_t i) { found.push_back(i); });
  return found;
}

TEST(krBoundingBoxesTree, FindsWhatAllPairsFind) {
  std::mt19937 random(7);
  std::uniform_int_distribution<int> place(0, 30), size(0, 4);
  const auto makeBox = [&] {
    const double x = place(random), y = place(random);
    // One box in five is empty. Whole numbers from a small range make many boxes touch or
    // coincide.
    return size(random) == 0 ? Box() : Box({x, y}, {x + size(random), y + size(random)});
  };
  for (size_t count = 0; count < 40; ++count) {
    std::vector<Box> boxes(count);
    for (Box& box : boxes) box = makeBox();
    const cadcam::krBoundingBoxesTree tree(boxes);
    // Meets every box that isn't empty, so the answer must be all of their indices.
    const Box everything({-1e308, -1e308}, {1e308, 1e308});
    for (const Box& searched : {makeBox(), makeBox(), makeBox(), everything}) {
      std::vector<size_t> expected;
      for (size_t i = 0; i < count; ++i) {
        if (boxes[i].IsInitialized() && kr2dBoundingBoxesOverlap(boxes[i], searched)) expected.push_back(i);
      }
      EXPECT_EQ(Find(tree, searched), expected) << count;
    }
  }
}

// Scattered boxes make the tree sort them.
TEST(krBoundingBoxesTree, AnswersInOrderWhateverTheOrderOfTheBoxes) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> place(-500, 500), size(0, 20);
  std::vector<Box> boxes(3000);
  for (Box& box : boxes) {
    const double x = place(random), y = place(random);
    if (random() % 50 != 0) box = {{x, y}, {x + size(random), y + size(random)}};
  }
  const cadcam::krBoundingBoxesTree tree(boxes);
  size_t pairs = 0, expectedPairs = 0;
  // Which pairs were reported, by the index searched from and the index found.
  std::vector<std::vector<bool>> isMet(boxes.size(), std::vector<bool>(boxes.size()));
  for (size_t i = 0; i < boxes.size(); ++i) {
    ASSERT_EQ(tree.GetBox(i), boxes[i]);
    std::vector<size_t> expected;
    for (size_t k = 0; k < boxes.size(); ++k) {
      if (!boxes[i].IsInitialized() || !boxes[k].IsInitialized()) continue;
      if (kr2dBoundingBoxesOverlap(boxes[i], boxes[k])) expected.push_back(k);
      // Counts each pair once, from its larger index, with the same margin of 3 as the search for
      // pairs below.
      expectedPairs += k < i && kr2dBoundingBoxesOverlap(boxes[i], boxes[k], 3.0);
    }
    if (boxes[i].IsInitialized()) {
      ASSERT_EQ(Find(tree, boxes[i]), expected);
    }
    tree.TraversePairs(i, 3, [&](size_t k) {
      ASSERT_TRUE(kr2dBoundingBoxesOverlap(boxes[i], boxes[k], 3.0));
      // A pair may come from either of its boxes but not from both: after (7, 2), neither (2, 7)
      // nor a second (7, 2) is allowed. As each reported pair is also a true one, equal totals at
      // the end mean that none is missing.
      ASSERT_FALSE(isMet[i][k] || isMet[k][i]);
      isMet[i][k] = true;
      ++pairs;
    });
  }
  EXPECT_EQ(pairs, expectedPairs);
}

TEST(krBoundingBoxesTree, EndsWhenTheVisitSaysSo) {
  const cadcam::kr2dContour<double> contour(
      cadcam::kr2dPolyLine<double>{{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}});
  const auto tree = cadcam::krBoundingBoxesTree::Build(contour.GetElements());
  std::vector<size_t> visited;
  // Element i reaches from x = i to i + 1, so 1, 2 and 3 meet the searched box. Returning true at
  // 2 must keep 3 from being visited.
  tree.Traverse({{1.5, -1}, {9, 1}}, [&](size_t i) { return visited.push_back(i), i == 2; });
  EXPECT_EQ(visited, (std::vector<size_t>{1, 2}));
}

}  // namespace
