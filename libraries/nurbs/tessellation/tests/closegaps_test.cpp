#include "nurbs/tessellation/closegaps.h"

#include <gtest/gtest.h>

#include <map>

namespace {

using Point = cadcam::krTPoint3d<double>;
using lattix::Triangles;

size_t CountOpenEdges(const Triangles& triangles) {
  std::map<std::pair<uint32_t, uint32_t>, int> edges;
  for (const auto& t : triangles) {
    for (int k = 0; k < 3; ++k) ++edges[std::minmax({t[k], t[(k + 1) % 3]})];
  }
  return static_cast<size_t>(
      std::count_if(edges.begin(), edges.end(), [](const auto& edge) { return edge.second % 2 != 0; }));
}

// Points 0 to 3 are the corners of a lower plate. The upper one starts at 4, has points 5 and 6 between, and
// ends at 7 like the lower one or beside it.
TEST(CloseGaps, OnlyNarrowRingsAreFilled) {
  const auto makePoints = [](double gap) {
    return std::vector<Point>{{0, 0, 0},       {9, 0, 0},   {0, 5, 0},  {9, 5, 0},
                              {3, 5 + gap, 0}, {6, 5, gap}, {0, 10, 0}, {9, 10, 0}};
  };
  const Triangles plates = {{0, 1, 3}, {0, 3, 2}, {2, 4, 6}, {4, 5, 6}, {5, 7, 6}, {5, 3, 7}};
  const size_t ends[] = {2, 6};
  Triangles closed = plates, open = plates, alone(plates.begin(), plates.begin() + 2);
  ASSERT_EQ(CountOpenEdges(plates), 10);
  lattix::CloseGaps(makePoints(0.1), ends, 0.2, 0.2, closed);
  EXPECT_EQ(CountOpenEdges(closed), 6);
  lattix::CloseGaps(makePoints(0.5), ends, 0.2, 0.2, open);
  EXPECT_EQ(open, plates);
  // A strip without neighbours may be as narrow as it likes.
  lattix::CloseGaps(makePoints(0.1), std::span(ends, 1), 20, 20, alone);
  EXPECT_EQ(alone.size(), 2);
}

// Two plates that meet at the edge from 0 to 1, where both have the same flap.
TEST(CloseGaps, FoldsVanish) {
  const std::vector<Point> points = {{0, 0, 0}, {9, 0, 0}, {4, 0.1, 0}, {4, 9, 5}, {4, -9, 5}};
  Triangles triangles = {{0, 1, 3}, {0, 1, 2}, {1, 0, 4}, {2, 1, 0}};
  const size_t ends[] = {2, 4};
  lattix::CloseGaps(points, ends, 0.2, 0.2, triangles);
  EXPECT_EQ(triangles, (Triangles{{0, 1, 3}, {1, 0, 4}}));
}

TEST(CloseGaps, FlatTrianglesGiveTheirCornerToTheNeighbour) {
  // A row of two above the x axis' neighbour: 0, 1, 2 and 3 lie on a line.
  const std::vector<Point> points = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {5, 0, 0}, {2, -3, 0}, {2, 3, 0}};
  Triangles triangles = {{0, 2, 1}, {0, 3, 2}, {0, 4, 3}, {0, 1, 5}, {1, 2, 5}, {2, 3, 5}};
  const size_t border = CountOpenEdges(triangles);
  lattix::DissolveFlatTriangles(points, triangles);
  EXPECT_EQ(triangles.size(), 6);
  EXPECT_EQ(CountOpenEdges(triangles), border);
  for (const auto& t : triangles) {
    EXPECT_GT((points[t[1]] - points[t[0]]).Cross(points[t[2]] - points[t[0]]).z, 1);
  }
}

}  // namespace
