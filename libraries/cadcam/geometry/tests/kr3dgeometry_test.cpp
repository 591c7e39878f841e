/*
 * Checks points and lines in space as objects with a length, a box and a direction, and the
 * dispatch by which a visitor learns their concrete type. The two visitors are local helpers: one
 * counts curves of whatever kind, the other remembers the line it was given.
 */
#include <gtest/gtest.h>

#include "cadcam/geometry/kr3dline.h"
#include "cadcam/geometry/kr3dpoint.h"
#include "cadcam/geometry/kr3dpolyline.h"

namespace {

using Line3d = cadcam::kr3dLine<double>;
using Point3d = cadcam::krTPoint3d<double>;
using PointObject = cadcam::kr3dPoint<double>;

TEST(kr3dPoint, IsAPointAndAnObject) {
  const PointObject a(1, 2, 3), b(Point3d(1, 1, 1));
  const PointObject difference = a - b;
  EXPECT_EQ(difference, PointObject(0, 1, 2));
  EXPECT_EQ(2.0 * a, Point3d(2, 4, 6));
  EXPECT_EQ(a.GetBoundingBox().min, a.GetBoundingBox().max);
  EXPECT_EQ(a.GetLength(), 0);
  EXPECT_THROW(PointObject(a).Reverse(), misc::krException);
  // The square of 1e-300 underflows to zero, so a length taken from plain squares would fail here.
  // The zero vector has no direction and raises.
  EXPECT_EQ(PointObject(0, 0, 1e-300).Normalize(), Point3d(0, 0, 1));
  EXPECT_THROW(PointObject().Normalize(), krcadcamException);
}

TEST(kr3dLine, HasLengthBoxAndDirection) {
  // The start is the larger corner, so the box has to sort the coordinates.
  Line3d line({1, 2, 2}, {0, 0, 0});
  const auto box = line.GetBoundingBox();
  EXPECT_EQ(line.GetLength(), 3);
  EXPECT_EQ(box.min, Point3d(0, 0, 0));
  EXPECT_EQ(box.max, Point3d(1, 2, 2));
  line.Reverse();
  EXPECT_EQ(line.GetStartPoint(), Point3d(0, 0, 0));
  EXPECT_EQ(line.GetBoundingBox(), box);
}

// Counts curves whether they come as constant objects or not.
struct ObjectCounter : cadcam::kr3dObjectVisitor<double> {
  using kr3dObjectVisitor::Visit;
  void Visit(const cadcam::kr3dShape<double>&) override {}
  void Visit(const cadcam::krTMesh<double>&) override {}
  // Lines and polylines both arrive here, through the overloads of the base class.
  void Visit(const cadcam::kr3dGeometry<double>&) override { ++curves; }
  int curves = 0;
};

struct LineFinder : cadcam::kr3dGeometryConstVisitor<double> {
  void Visit(const cadcam::kr3dPolyLine<double>&) override {}
  void Visit(const Line3d& line) override { found = &line; }
  void Visit(const PointObject&) override {}
  // The address of the visited line, not a copy.
  const Line3d* found = nullptr;
};

TEST(kr3dGeometry, AcceptsBothKindsOfVisitors) {
  Line3d line;
  ObjectCounter counter;
  line.AcceptVisitor(counter);
  std::as_const(line).AcceptVisitor(counter);
  cadcam::kr3dPolyLine<double>().AcceptVisitor(counter);
  EXPECT_EQ(counter.curves, 3);

  LineFinder finder;
  // A point lands in the empty overload and leaves the pointer null.
  PointObject().AcceptVisitor(finder);
  EXPECT_EQ(finder.found, nullptr);
  line.AcceptVisitor(finder);
  EXPECT_EQ(finder.found, &line);
}

}  // namespace
