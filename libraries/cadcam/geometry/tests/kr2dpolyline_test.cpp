/*
 * Pins down how polylines in the plane and in space behave at their edges: points that nearly
 * coincide, closing, questions without an answer, iteration over segments, and a loop that gets
 * another start, direction or rotation. Each test builds its own small polylines, so no state
 * passes between them. Error codes and texts are compared literally, so renumbering or rewording
 * one breaks these tests.
 */
#include "cadcam/geometry/kr2dpolyline.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr3dpolyline.h"
#include "misc/tests/getexception.h"

namespace {

using misc::GetExceptionCode, misc::GetExceptionMessage;
using PolyLine2d = cadcam::kr2dPolyLine<double>;
using PolyLine3d = cadcam::kr3dPolyLine<double>;
using Point = cadcam::krTPoint2d<double>;

TEST(kr2dPolyLine, MergesPointsThatCoincide) {
  // The third point lies 1e-13 from the second and is dropped; the one added at 1e-11 stays. The
  // merging distance for double is therefore between the two.
  PolyLine2d line{{0, 0}, {1, 0}, {1, 1e-13}};
  EXPECT_EQ(line.GetPoints().size(), 2u);
  line.AddPoint(1, 1e-11);
  EXPECT_EQ(line.GetPoints().size(), 3u);

  // For float the distance is coarser: 1e-7 still merges, 1e-5 no longer does.
  cadcam::kr3dPolyLine<float> spatial{{0, 0, 0}, {1e-7f, 0, 0}};
  EXPECT_EQ(spatial.GetPoints().size(), 1u);
  spatial.AddPoint({1e-5f, 0, 0});
  EXPECT_EQ(spatial.GetPoints().size(), 2u);
}

TEST(kr2dPolyLine, CloseEndsExactlyAtTheStart) {
  // The last point isn't next to the first, so construction keeps all four. Close then puts the
  // exact start in its place instead of appending a fifth point.
  PolyLine2d line{{0, 0}, {1, 0}, {1, 1}, {1e-13, 0}};
  line.Close();
  EXPECT_EQ(line.GetPoints(), (std::vector<Point>{{0, 0}, {1, 0}, {1, 1}, {0, 0}}));
  line.Close();
  EXPECT_EQ(line.GetPoints().size(), 4u);

  PolyLine3d spatial{{0, 0, 0}, {1, 0, 0}, {1e-13, 0, 0}};
  spatial.Close();
  EXPECT_TRUE(spatial.IsClosed());
  EXPECT_EQ(spatial.GetPoints().size(), 3u);
}

TEST(kr2dPolyLine, RaisesWhereNoAnswerExists) {
  PolyLine2d empty, tiny{{0, 0}}, open{{0, 0}, {1, 0}, {1, 1}};
  // Writing to the points directly goes past the merging, which would have dropped this one.
  tiny.GetPoints().push_back({1e-13, 0});
  EXPECT_EQ(GetExceptionCode([&] { empty.IsClosed(); }), 2190);
  EXPECT_EQ(GetExceptionCode([&] { empty.Close(); }), 2216);
  EXPECT_EQ(GetExceptionCode([&] { tiny.Close(); }), 2216);
  EXPECT_EQ(GetExceptionCode([&] { empty.GetStartPoint(); }), 2230);
  EXPECT_EQ(GetExceptionCode([&] { PolyLine3d().GetEndPoint(); }), 2230);
  EXPECT_EQ(GetExceptionCode([&] { open.SignedArea(); }), 2192);
  EXPECT_EQ(GetExceptionMessage([&] { open.RemovePoint(open.GetPoints().end()); }),
            L"cadcam::kr2dPolyLine<double>::RemovePoint: End point can't be removed");
  EXPECT_EQ(GetExceptionMessage([&] { open.SetBegin(open.GetPoints().begin()); }),
            L"cadcam::kr2dPolyLine<double>::SetBegin: Can't cycle begin point on open polyline.");
  EXPECT_FALSE(empty.IsValid(0));
  EXPECT_FALSE(empty.GetBoundingBox().IsInitialized());
}

TEST(kr2dPolyLine, SegmentsAreTheConsecutivePairs) {
  const PolyLine2d line{{0, 0}, {3, 4}, {3, 5}};
  std::vector<double> lengths;
  for (auto it = line.GetLinesBegin(); it != line.GetLinesEnd(); ++it) lengths.push_back((*it).GetLength());
  EXPECT_EQ(lengths, (std::vector<double>{5, 1}));
  EXPECT_EQ(line.GetLength(), 6);
  EXPECT_EQ((*--line.GetLinesEnd()).GetStartPoint(), Point(3, 4));
  EXPECT_EQ(GetExceptionMessage([&] { *line.GetLinesEnd(); }),
            L"cadcam::krLineContainerConstIteratorConvertor<struct cadcam::krTPoint2d<double>,class "
            L"cadcam::kr2dLine<double> >::operator *: Dereference of bad pointer");
  EXPECT_EQ(GetExceptionMessage([&] { *--line.GetLinesBegin(); }),
            GetExceptionMessage([&] { *line.GetLinesEnd(); }));

  // A single point makes no segment, so its range is as empty as that of no points.
  for (const PolyLine2d& none : {PolyLine2d(), PolyLine2d{{1, 1}}})
    EXPECT_EQ(none.GetLinesBegin(), none.GetLinesEnd());
}

TEST(kr2dPolyLine, SetBeginKeepsTheLoop) {
  PolyLine2d square{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
  // The loop now starts at (1, 1), which also becomes the closing point, while (0, 0) occurs just
  // once.
  square.SetBegin(square.GetPoints().begin() + 2);
  EXPECT_EQ(square.GetPoints(), (std::vector<Point>{{1, 1}, {0, 1}, {0, 0}, {1, 0}, {1, 1}}));
  EXPECT_EQ(square.SignedArea(), 1);
  square.Reverse();
  EXPECT_EQ(square.SignedArea(), -1);
  square.Rotate(90);
  EXPECT_NEAR(square.SignedArea(), -1, 1e-15);
  EXPECT_NEAR(square.GetBoundingBox().min.x, -1, 1e-15);
}

TEST(kr2dPolyLine, AppendPointsClosesWithAClosedSource) {
  PolyLine2d line{{5, 5}, {0, 0}};
  line.AppendPoints({{0, 0}, {1, 0}});
  EXPECT_EQ(line.GetPoints().size(), 3u);
  // The source starts and ends at (1, 0), so the line is closed too, at its own start (5, 5).
  line.AppendPoints({{1, 0}, {1, 1}, {1, 0}});
  EXPECT_EQ(line.GetPoints().back(), Point(5, 5));
}

}  // namespace
