/*
 * Gives ConnectLineEndings small sets of lines and compares what comes back point by point.
 * Connect wraps bare positions into cut lines and unwraps the result, so the other fields of a cut
 * point stay at their defaults and are not compared. The cases cover tolerance, angle, direction
 * and the order of the input.
 */
#include "meshtools/slicing/krpolylineconnectutils.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace meshtools {
namespace {

using Points = std::vector<cadcam::krTPoint3d<double>>;

std::vector<Points> Connect(const std::vector<Points>& lines, const krLineConnectOptions& options) {
  std::vector<CutLine> cuts;
  for (const Points& points : lines) {
    CutLine& cut = cuts.emplace_back();
    for (const auto& point : points) cut.emplace_back().position = point;
  }
  std::vector<Points> result;
  for (const CutLine& cut : krPolylineConnectUtils::ConnectLineEndings(std::move(cuts), options)) {
    Points& points = result.emplace_back();
    for (const CutLinePoint& point : cut) points.push_back(point.position);
  }
  return result;
}

TEST(ConnectLineEndings, JoinsWhatIsNearAndGoesOn) {
  const Points a{{0, 0, 0}, {1, 0, 0}}, b{{1.01, 0, 0}, {2, 0, 0}}, reversed(b.rbegin(), b.rend());
  // A joint keeps both of its points, here 1 and 1.01, and the order follows the path although b
  // is passed in first.
  const Points joined{a[0], a[1], b[0], b[1]};
  EXPECT_EQ(Connect({b, a}, {.tolerance = 0.1}), std::vector<Points>{joined});
  EXPECT_EQ(Connect({b, a}, {.tolerance = 0.001}).size(), 2u);
  EXPECT_EQ(Connect({a, reversed}, {.tolerance = 0.1}).size(), 2u);
  EXPECT_EQ(Connect({a, reversed}, {.tolerance = 0.1, .allowReverse = true}), std::vector<Points>{joined});
  // A corner of 90 degrees.
  const Points corner{{1, 0, 0}, {1, 1, 0}};
  // The angle is a least value for the corner between two lines: 90 degrees are 1.571, so 1.5 lets
  // them join and 1.6 keeps them apart.
  EXPECT_EQ(Connect({a, corner}, {.tolerance = 0.1, .angle = 1.5}).size(), 1u);
  EXPECT_EQ(Connect({a, corner}, {.tolerance = 0.1, .angle = 1.6}).size(), 2u);
}

TEST(ConnectLineEndings, ThinLoopsOpenWhereTheyTurnWhateverTheOrder) {
  // There and back between -10 and 10, with a break in the middle of the way there.
  const Points there{{0, -0.04, 0}, {5, -0.02, 0}, {10, 0, 0}};
  const Points back{{10, 0, 0}, {0, 0.04, 0}, {-10, 0, 0}};
  const Points begin{{-10, 0, 0}, {-5, -0.02, 0}, {0, -0.04, 0}};
  std::vector<Points> lines{there, back, begin};
  Points whole = begin;
  whole.insert(whole.end(), there.begin(), there.end());
  // next_permutation reaches all six orders if it starts from the sorted one.
  std::sort(lines.begin(), lines.end());
  do {
    std::vector<Points> result = Connect(lines, {.tolerance = 0.001});
    // The order of the results may change with that of the input, so it is taken out of the
    // comparison.
    std::sort(result.begin(), result.end());
    EXPECT_EQ(result, (std::vector<Points>{whole, back}));
  } while (std::next_permutation(lines.begin(), lines.end()));
}

TEST(ConnectLineEndings, LinesKeepTheirDirectionAtALoop) {
  const Points line{{0, 0, 0}, {2, 0, 0}}, loop{{0, 0, 0}, {-1, 1, 0}, {-2, 0, 0}, {-1, -1, 0}, {0, 0, 0}};
  Points joined(loop);
  joined.insert(joined.end(), line.begin(), line.end());
  std::reverse(joined.begin(), joined.end());
  EXPECT_EQ(Connect({line, loop}, {.tolerance = 0.1, .allowReverse = true}), std::vector<Points>{joined});
}

}  // namespace
}  // namespace meshtools
