/*
 * Clips polylines by a half plane and compares the pieces with a table, each case once in the
 * plane and once in space. A point stays where its dot product with the normal is at least the
 * offset.
 */
#include "cadcam/contours/clippolyline.h"

#include <gtest/gtest.h>

namespace {

using namespace cadcam;
using Points = std::vector<krTPoint2d<double>>;

TEST(ClipPolyLine, KeepsThePiecesInside) {
  const Points square{{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}}, zigzag{{0, 0}, {1, 2}, {2, 0}, {3, 2}, {4, 0}};
  // The offset goes with the normal as given, not with one of length 1: normal 0,5 and offset 5
  // keep 5y >= 5, so the zigzag is cut at y = 1.
  const struct {
    const char* name;
    Points points;
    krTPoint2d<double> normal;
    double offset;
    std::vector<Points> pieces;
  } cases[] = {
      {"through the closing point", square, {-1, 0}, -1, {{{1, 2}, {0, 2}, {0, 0}, {1, 0}}}},
      {"beside the closing point", square, {1, 0}, 1, {{{1, 0}, {2, 0}, {2, 2}, {1, 2}}}},
      {"all", square, {1, 0}, 0, {square}},
      {"nothing", square, {1, 0}, 2.5, {}},
      {"peaks, long normal", zigzag, {0, 5}, 5, {{{0.5, 1}, {1, 2}, {1.5, 1}}, {{2.5, 1}, {3, 2}, {3.5, 1}}}},
      {"peaks that touch", zigzag, {0, 1}, 2, {{{1, 2}}, {{3, 2}}}},
      {"no points", {}, {1, 0}, 0, {}},
  };
  for (const auto& test : cases) {
    // The polyline at 7,7 must survive, as pieces are appended; hence the index i + 1 below.
    std::vector<kr2dPolyLine<double>> pieces{kr2dPolyLine<double>{{7, 7}}};
    std::vector<kr3dPolyLine<double>> piecesInSpace;
    ClipPolyLineByHalfPlane(kr2dPolyLine<double>(test.points), test.normal, test.offset, pieces);
    kr3dPolyLine<double> inSpace;
    // The plane of the case stands at x = 3 in space, its x and y becoming y and z.
    for (const auto& p : test.points) inSpace.AddPoint({3, p.x, p.y});
    ClipPolyLineByHalfPlane(inSpace, {0, test.normal.x, test.normal.y}, test.offset, piecesInSpace);

    ASSERT_EQ(pieces.size(), test.pieces.size() + 1) << test.name;
    ASSERT_EQ(piecesInSpace.size(), test.pieces.size()) << test.name;
    EXPECT_EQ(pieces[0].GetPoints(), Points({{7, 7}})) << test.name;
    for (size_t i = 0; i < test.pieces.size(); ++i) {
      EXPECT_EQ(pieces[i + 1].GetPoints(), test.pieces[i]) << test.name;
      EXPECT_EQ(piecesInSpace[i].GetPoints().size(), test.pieces[i].size()) << test.name;
    }
  }
}

TEST(ClipPolyLine, TakesAnElementOfTheOutput) {
  std::vector<kr2dPolyLine<double>> lines{kr2dPolyLine<double>{{0, 0}, {2, 0}}};
  // Asks for no spare capacity, so that appending has to move the elements while one of them is
  // the input.
  lines.shrink_to_fit();
  ClipPolyLineByHalfPlane(lines[0], {1, 0}, 1, lines);
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_EQ(lines[1].GetPoints(), Points({{1, 0}, {2, 0}}));
}

}  // namespace
