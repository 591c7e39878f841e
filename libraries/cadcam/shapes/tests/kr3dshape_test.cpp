/*
 * Checks the solid shapes against values worked out by hand: bounding boxes through the common
 * base class, volumes and areas per shape. It also covers axes without length, which must raise,
 * and the dispatch of visitors to the overload for the actual type.
 */
#include "cadcam/shapes/kr3dshape.h"

#include <gtest/gtest.h>

#include <memory>

#include "mathdef/krangles.h"

namespace {

using cadcam::krBox;
using cadcam::krClosedTorus;
using cadcam::krCone;
using cadcam::krCylinder;
using cadcam::krSphere;
using cadcam::krTruncatedCone;
using Point = cadcam::krTPoint3d<double>;
using Box = cadcam::kr3dBoundingBox<double>;
using mathdef::kPi;

void ExpectNear(const Box& actual, const Box& expected) {
  EXPECT_LE(Distance(actual.min, expected.min), 1e-6);
  EXPECT_LE(Distance(actual.max, expected.max), 1e-6);
}

TEST(kr3dShape, BoundingBoxes) {
  // The sine and cosine of 45 degrees. A disc of radius r whose axis runs along (1, 1, 0) reaches
  // r * s in x and in y, but the full r in z. The slanted cylinder of radius 2 therefore begins at
  // -2 * s and ends at 3 + 2 * s.
  const double s = std::sqrt(0.5);
  const struct {
    std::shared_ptr<cadcam::kr3dShape<double>> shape;
    Box box;
  } cases[] = {
      {std::make_shared<krCylinder<double>>(Point(0, 0, 0), Point(0, 0, 10), 2), {{-2, -2, 0}, {2, 2, 10}}},
      {std::make_shared<krCylinder<double>>(Point(0, 0, 0), Point(10, 0, 0), 2), {{0, -2, -2}, {10, 2, 2}}},
      {std::make_shared<krCylinder<double>>(Point(0, 0, 0), Point(3, 3, 0), 2),
       {{-2 * s, -2 * s, -2}, {3 + 2 * s, 3 + 2 * s, 2}}},
      // The larger radius stays at its own end.
      {std::make_shared<krTruncatedCone<double>>(Point(0, 0, 0), 5, Point(9, 0, 0), 1),
       {{0, -5, -5}, {9, 5, 5}}},
      {std::make_shared<krTruncatedCone<double>>(Point(0, 0, 0), 5, Point(3, 3, 0), 1),
       {{-5 * s, -5 * s, -5}, {std::max(5 * s, 3 + s), std::max(5 * s, 3 + s), 5}}},
      {std::make_shared<krClosedTorus<double>>(), {{-125, -125, 0}, {125, 125, 50}}},
      {std::make_shared<krSphere<double>>(Point(1, 2, 3), 4), {{-3, -2, -1}, {5, 6, 7}}},
      {std::make_shared<krBox<double>>(Point(0, 0, 0), Point(2, 4, 6), Point(0, 0, 7), 90),
       {{-2, -1, -3}, {2, 1, 3}}},
      // A third of a turn around the diagonal moves x to y, y to z and z to x.
      {std::make_shared<krBox<double>>(Point(10, 0, 0), Point(2, 4, 6), Point(1, 1, 1), 120),
       {{7, -1, -2}, {13, 1, 2}}},
  };
  // The cone with slanted axis needs the larger of both ends: 5 * s is 3.54 and 3 + s is 3.71, so
  // the small end sets the upper limit in x and y.
  for (const auto& [shape, box] : cases) ExpectNear(shape->GetBoundingBox(), box);
  // Index 0 takes the low side and 1 the high side of an axis, with half the sizes 2, 4 and 6
  // around the centre.
  EXPECT_EQ(krBox<double>({0, 0, 0}, {2, 4, 6}).GetCorner(0, 1, 0), Point(-1, 2, -3));
}

TEST(kr3dShape, VolumesAndAreas) {
  using namespace cadcam;
  // Radius 3 and height 4 give a cone with a slant of 5. Its side has the area 3 * 5 * pi = 15 *
  // pi and its base 9 * pi, 24 * pi together.
  const Point o(0, 0, 0), top(0, 0, 4);
  EXPECT_DOUBLE_EQ(krCone<double>(o, 3, top).GetVolume(), 12 * kPi);
  EXPECT_DOUBLE_EQ(krCone<double>(o, 3, top).GetSurfaceArea(), 24 * kPi);
  EXPECT_DOUBLE_EQ(krCone<double>(o, 3, top, LateralFace).GetSurfaceArea(), 15 * kPi);
  // The top of a cone is a point, so asking for that face alone gives 0.
  EXPECT_DOUBLE_EQ(krCone<double>(o, 3, top, TopFace).GetSurfaceArea(), 0);
  EXPECT_DOUBLE_EQ(krCylinder<double>(o, top, 3).GetVolume(), 36 * kPi);
  // One base of 9 * pi and a side of 2 * pi * 3 * 4 = 24 * pi.
  EXPECT_DOUBLE_EQ(krCylinder<double>(o, top, 3, BottomFace | LateralFace).GetSurfaceArea(), 33 * kPi);
  // The slice of a cone is the difference of two cones.
  EXPECT_NEAR(krTruncatedCone<double>(o, 3, Point(0, 0, 2), 1.5).GetVolume(), 12 * kPi * 7 / 8, 1e-12);
  EXPECT_DOUBLE_EQ(krSphere<double>(o, 3).GetVolume(), 36 * kPi);
  EXPECT_DOUBLE_EQ(krSphere<double>(o, 3).GetSurfaceArea(), 36 * kPi);
  EXPECT_DOUBLE_EQ(krBox<double>(o, {2, 4, 6}).GetVolume(), 48);
  // Twice the sum of the three faces: 2 * (8 + 12 + 24) = 88.
  EXPECT_DOUBLE_EQ(krBox<double>(o, {2, 4, 6}).GetSurfaceArea(), 88);
  EXPECT_THROW(krClosedTorus<double>().GetVolume(), misc::krException);
}

TEST(kr3dShape, EqualCentresAndZeroAxesRaise) {
  const Point o(0, 0, 0);
  EXPECT_THROW(krCylinder<double>(o, o, 1), misc::krException);
  EXPECT_THROW(krClosedTorus<double>(o, o, 1), misc::krException);
  // A short axis is still an axis: 1e-11 passes in double, while 1e-7 counts as zero in float.
  EXPECT_NO_THROW(krCone<double>(o, 1, Point(1e-11, 0, 0)));
  EXPECT_THROW(krClosedTorus<float>({0, 0, 0}, {1e-7f, 0, 0}, 1), misc::krException);
  // The box is built and measured in one expression, so the test does not fix which of the two
  // steps raises.
  EXPECT_THROW(krBox<double>(o, {1, 1, 1}, o, 10).GetBoundingBox(), krcadcamException);
}

// Records which overload a shape calls. The name keeps the last visit, so one visitor can serve
// several shapes in turn.
class NamingVisitor : public cadcam::kr3dShapeVisitor<double> {
 public:
  void Visit(const krBox<double>&) override { name = "box"; }
  void Visit(const krCylinder<double>&) override { name = "cylinder"; }
  void Visit(const krCone<double>&) override { name = "cone"; }
  void Visit(const krClosedTorus<double>&) override { name = "closed torus"; }
  void Visit(const krTruncatedCone<double>&) override { name = "truncated cone"; }
  void Visit(const krSphere<double>&) override { name = "sphere"; }
  std::string name;
};

TEST(kr3dShape, VisitorsTellAConeFromATruncatedOne) {
  NamingVisitor visitor;
  krCone<double>().AcceptShapeVisitor(visitor);
  EXPECT_EQ(visitor.name, "cone");
  krTruncatedCone<double>().AcceptShapeVisitor(visitor);
  EXPECT_EQ(visitor.name, "truncated cone");
}

}  // namespace
