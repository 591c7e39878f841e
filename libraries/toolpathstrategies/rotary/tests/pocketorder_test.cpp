/*
 * Builds small layers from rectangles and bands and checks how their pockets are nested, ordered
 * and split. Nesting links a pocket to one that lies over it on a layer farther out; the orders,
 * the choice by kind and the trim contours are then read from that tree by the pockets' indices.
 * Splitting works the other way, from one layer to a record for each pocket. Corners are given as
 * an angle and a place along the axis.
 */
#include "toolpathstrategies/rotary/pocketorder.h"

#include <gtest/gtest.h>

namespace {

using namespace kr::Rotary;

StockAndPartSlices MakePocket(int32_t kind, double distance, const Point& p1, const Point& p2) {
  return {SlicerResult({Geometry::CreateRectangleLoop(p1, p2)}, distance, 0.01), {}, {kind, distance}};
}

// Two pockets beside each other go down side by side. A third one, at the deepest layer, lies below both.
TEST(PocketOrder, CutsWhatLiesOverAPocketFirst) {
  // Pocket 4 lies below 0, 1, 2 and 3. Pocket 5 is far along the axis from the others, so it has
  // nothing above it although it isn't on the outermost layer.
  const std::vector<StockAndPartSlices> pockets{
      MakePocket(0, 20, {1, 0}, {2, 40}),      MakePocket(0, 20, {3, 0}, {4, 40}),
      MakePocket(0, 15, {3.2, 10}, {3.8, 30}), MakePocket(1, 17, {3.1, 5}, {3.9, 35}),
      MakePocket(0, 10, {1.5, 15}, {3.5, 25}), MakePocket(0, 15, {1, 50}, {2, 60})};
  const NestingTree tree = CreatePocketFirstNestingTreeForSlices(pockets);
  constexpr uint32_t kNone = NestingTree::kNoParent;
  // Of those above it, pocket 4 gets the nearest layer, 2 at 15, as its parent. The chain is 1, 3,
  // 2, 4, which gives it a depth of 3.
  EXPECT_EQ(tree.parents, (std::vector<uint32_t>{kNone, kNone, 3, 1, 2, kNone}));
  EXPECT_EQ(tree.depths, (std::vector<uint32_t>{0, 0, 2, 1, 3, 0}));

  const std::vector<int32_t> levels = OrderLevelByLevel(tree);
  EXPECT_EQ(levels, (std::vector<int32_t>{0, 1, 5, 3, 2, 4}));
  // A chain is followed to its end before the next root, and the roots come from the last to the
  // first.
  EXPECT_EQ(OrderDepthFirst(tree), (std::vector<int32_t>{5, 1, 3, 2, 4, 0}));
  EXPECT_EQ(SelectRecordsOfKind(levels, pockets, 1), std::vector<int32_t>{3});
  EXPECT_EQ(CollectChildTrimContours(tree.children[3], pockets), pockets[2].part.GetUnwrappedLoops().front());
}

// A groove all round the part, which a band runs over.
TEST(PocketOrder, CutsGroovesAfterWhatLiesOverThem) {
  const auto makeBand = [](double distance, double low, double high) {
    return StockAndPartSlices{
        SlicerResult({}, distance, 0.01, SlicerResult::Band{low, high}), {}, {0, distance}};
  };
  // Bands have no loops, so only their ranges along the axis can show that one lies over another.
  const NestingTree tree =
      CreatePocketFirstNestingTreeForSlices({makeBand(20, 0, 40), makeBand(18, 0, 40), makeBand(16, 10, 20)});
  EXPECT_EQ(tree.depths, (std::vector<uint32_t>{0, 1, 2}));
}

// The waves of a wall made of facets leave slivers on both of its sides.
TEST(PocketOrder, LeavesOutSliversBesideWalls) {
  constexpr double kRadius = 10, kTolerance = 0.01, kStepOver = 3;
  // The sliver and the hole are equally large. The sliver ends 0.005 from the pocket's edge and
  // the hole 0.19 from it, so only the hole is a pocket of its own. The flat island is 0.003 high
  // and close to the edge, while the boss stands well inside.
  const SegmentVec pocket = Geometry::CreateRectangleLoop({1, 10}, {2, 20}),
                   boss = Geometry::CreateRectangleLoop({1.4, 14}, {1.5, 14.02}),
                   flatIsland = Geometry::CreateRectangleLoop({1.1, 10.01}, {1.2, 10.013}),
                   sliver = Geometry::CreateRectangleLoop({1.1, 9.985}, {1.2, 9.995}),
                   hole = Geometry::CreateRectangleLoop({1.1, 9.8}, {1.2, 9.81});
  const StockAndPartSlices layer{
      SlicerResult({pocket, boss, flatIsland, sliver, hole}, kRadius, kTolerance), {}, {0, kRadius}};
  std::vector<Loops> found;
  for (const auto& record : SplitIntoPockets({layer}, kTolerance, kStepOver))
    found.push_back(record.part.GetLoops());
  EXPECT_EQ(found, (std::vector<Loops>{{pocket, boss}, {hole}}));
}

// Layers of scanned parts have hundreds of pockets, and stock with as many corners as the part.
TEST(PocketOrder, PocketsShareTheStockOfTheirLayer) {
  const SegmentVec first = Geometry::CreateRectangleLoop({1, 10}, {2, 20}),
                   second = Geometry::CreateRectangleLoop({3, 10}, {4, 20}),
                   stock = Geometry::CreateRectangleLoop({0.5, 5}, {4.5, 25});
  const std::vector<StockAndPartSlices> layers{
      {SlicerResult({first, second}, 10, 0.01), SlicerResult({stock}, 10, 0.01), {0, 10}}};
  const auto pockets = SplitIntoPockets(layers, 0.01, 3);
  ASSERT_EQ(pockets.size(), 2);
  // Equal addresses show that the loops are shared; equal copies would fail here.
  for (const StockAndPartSlices& pocket : pockets)
    EXPECT_EQ(&pocket.stock->GetLoops(), &layers[0].stock->GetLoops());
}

}  // namespace
