/*
 * Checks a map that keeps the upper envelope of line segments as a row of pieces without holes
 * between them. Each piece is stored under its right end and carries the tag of the segment it
 * came from; stretches without a segment become gap pieces with a huge negative value. Segments
 * arrive one at a time or in blocks, and both ways must give the same heights. Random tests
 * compare the envelope with a direct search, and the last test turns the pieces into polylines.
 */
#include "mathdef/krsegmentmap1d.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

using mathdef::krSegmentMap1d;
using Piece = krSegmentMap1d::krPiece;

// x1 has to differ from x0, as the slope divides by their difference.
Piece Segment(double x0, double y0, double x1, double y1, uint64_t tag) {
  return {x0, y0, x1, y1, (y1 - y0) / (x1 - x0), tag};
}

// Lists the pieces from left to right, since the map is ordered by their right ends.
std::vector<Piece> Insert(const std::vector<Piece>& segments) {
  krSegmentMap1d map;
  for (const Piece& segment : segments) map.InsertSegment(segment);
  std::vector<Piece> pieces;
  for (const auto& [key, piece] : map.GetPieces()) pieces.push_back(piece);
  return pieces;
}

TEST(krSegmentMap1d, FillsGapsAndKeepsStretchesWhole) {
  // The gap has slope 0 and a tag with all bits set, which cannot be mistaken for the index of a
  // segment.
  const Piece left = Segment(0, 1, 1, 1, 7), right = Segment(3, 1, 4, 1, 8),
              gap{1, -1e308, 3, -1e308, 0, ~0ull};
  // The order of insertion must not matter, even when the gap opens to the left of what is already
  // there.
  EXPECT_EQ(Insert({left, right}), (std::vector{left, gap, right}));
  EXPECT_EQ(Insert({right, left}), (std::vector{left, gap, right}));
  // These two touch at x = 1, so no gap comes between them, although the height jumps from 1 to 5.
  EXPECT_EQ(Insert({left, Segment(1, 5, 2, 5, 9)}).size(), 2);
  // One segment over everything stays one piece.
  const Piece over = Segment(-1, 2, 9, 3, 9);
  EXPECT_EQ(Insert({left, right, over}), std::vector{over});
  // Inside a gap.
  EXPECT_EQ(Insert({left, right, Segment(1.5, 0, 2, 0, 9)}).size(), 5);
  // An equal line changes nothing.
  EXPECT_EQ(Insert({left, Segment(0, 1, 1, 1, 9)}), std::vector{left});
}

TEST(krSegmentMap1d, SplitsAtCrossings) {
  // The lines meet at (1, 1). The falling one is higher before that, the rising one after it.
  const auto pieces = Insert({Segment(0, 0, 2, 2, 1), Segment(0, 2, 2, 0, 2)});
  ASSERT_EQ(pieces.size(), 2);
  EXPECT_EQ(pieces[0], Segment(0, 2, 1, 1, 2));
  EXPECT_EQ(pieces[1], Segment(1, 1, 2, 2, 1));
}

TEST(krSegmentMap1d, IsTheLargestOfAllSegments) {
  std::mt19937 random(3);
  const auto number = [&](int limit) { return static_cast<double>(random() % limit); };
  for (int round = 0; round < 300; ++round) {
    std::vector<Piece> segments;
    krSegmentMap1d map;
    for (int i = 0; i < 20; ++i) {
      const double x0 = number(40), x1 = x0 + 1 + number(15);
      // The tag is the index in the list, so a piece can be traced back to its segment below.
      segments.push_back(Segment(x0, number(10), x1, number(10), i));
      map.InsertSegment(segments.back());
    }
    double end = map.GetMinX();
    for (const auto& [key, piece] : map.GetPieces()) {
      // Each piece has to start exactly where the one before ended. Together with the comparison
      // to GetMaxX after the loop, this shows that the whole range is covered.
      ASSERT_EQ(piece.x0, end);
      ASSERT_EQ(piece.x1, key);
      ASSERT_LT(piece.x0, piece.x1);
      end = key;
      // Pieces change only at segment ends and crossings, so one point inside each piece is enough
      // to compare.
      const double x = (piece.x0 + piece.x1) / 2;
      double highest = krSegmentMap1d::kGapValue;
      for (const Piece& s : segments) {
        if (s.x0 < x && x < s.x1) highest = std::max(highest, s.GetValueAt(x));
      }
      ASSERT_NEAR(piece.GetValueAt(x), highest, 1e-9) << round;
      // The tag of a gap is no index and must not be used to access the list.
      if (piece.IsGap()) continue;
      ASSERT_NEAR(segments[piece.tag].GetValueAt(x), highest, 1e-9);
    }
    ASSERT_EQ(end, map.GetMaxX());
  }
}

// Blocks of different sizes, some without segments.
krSegmentMap1d CreateFromBlocks(const std::vector<Piece>& segments, int32_t blocks) {
  return {blocks, [&](int32_t block) {
            const auto get = [&](int32_t i) {
              return segments.begin() + i * i * segments.size() / blocks / blocks;
            };
            return krSegmentMap1d::krSegments(get(block), get(block + 1));
          }};
}

TEST(krSegmentMap1d, BlocksGiveWhatSingleSegmentsGive) {
  std::mt19937 random(5);
  const auto number = [&](int limit) { return static_cast<double>(random() % limit); };
  for (int round = 0; round < 300; ++round) {
    std::vector<Piece> segments;
    krSegmentMap1d expected;
    // Some rounds have no segments at all, so empty maps are compared as well.
    for (int i = 0; i < round % 40; ++i) {
      const double x0 = number(60), x1 = x0 + 1 + number(9);
      segments.push_back(Segment(x0, number(10), x1, number(10), i));
      expected.InsertSegment(segments.back());
    }
    const krSegmentMap1d map = CreateFromBlocks(segments, 1 + round % 7);
    ASSERT_EQ(map.GetMinX(), expected.GetMinX());
    ASSERT_EQ(map.GetMaxX(), expected.GetMaxX());
    double end = map.GetMinX();
    for (const auto& [key, piece] : map.GetPieces()) {
      ASSERT_EQ(piece.x0, end);
      ASSERT_EQ(piece.x1, key);
      end = key;
      const double x = piece.x0 + (piece.x1 - piece.x0) * 0.4;
      // The key is the right end, so upper_bound finds the piece that contains x.
      const Piece& other = expected.GetPieces().upper_bound(x)->second;
      ASSERT_NEAR(piece.GetValueAt(x), other.GetValueAt(x), 1e-9) << round;
      if (piece.IsGap()) continue;
      // Where segments are equally high, either may win. So the heights are compared, not the
      // tags.
      ASSERT_NEAR(segments[piece.tag].GetValueAt(x), other.GetValueAt(x), 1e-9);
    }
    EXPECT_TRUE(segments.empty() || end == map.GetMaxX());
  }
}

TEST(krSegmentMap1d, PolylinesEndAtGapsAndJumps) {
  krSegmentMap1d map;
  // Even an empty map yields one polyline.
  EXPECT_EQ(SegmentMapToPolylines(map).size(), 1);
  for (const Piece& piece :
       {Segment(0, 1, 1, 2, 1), Segment(1, 2, 2, 0, 2), Segment(2, 5, 3, 5, 3), Segment(4, 5, 5, 5, 4)}) {
    map.InsertSegment(piece);
  }
  using Points = std::vector<cadcam::krTPoint2d<double>>;
  // The first two pieces share (1, 2) and are joined. At x = 2 the height jumps from 0 to 5, and
  // from 3 to 4 there is a gap; each starts a new polyline.
  EXPECT_EQ(SegmentMapToPolylines(map),
            (std::vector<Points>{{{0, 1}, {1, 2}, {2, 0}}, {{2, 5}, {3, 5}}, {{4, 5}, {5, 5}}}));
}

}  // namespace
