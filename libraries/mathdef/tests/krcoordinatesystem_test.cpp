/*
 * Covers coordinate systems, knot vectors, frames, cylindrical coordinates and objects that change
 * units. Besides the geometry the tests fix error codes and message texts, which they get through
 * Caught, a helper that runs an action and returns its exception. Small offsets such as 1e-5 or
 * 1e-11 show how strict the checks on axes are. Length stands for an object with units and records
 * how it is scaled.
 */
#include "mathdef/krcoordinatesystem.h"

#include <gtest/gtest.h>

#include <boost/archive/binary_iarchive.hpp>
#include <boost/archive/binary_oarchive.hpp>
#include <sstream>

#include "mathdef/krangles.h"
#include "mathdef/krframe3d.h"
#include "mathdef/krtcylcoordspace.h"
#include "mathdef/krunits.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

template <class Exception = misc::krException, class Action>
Exception Caught(Action action) {
  try {
    action();
  } catch (const Exception& e) {
    return e;
  }
  // Stands outside the try block, so it isn't caught here and fails the test. An exception of
  // another type passes through as well.
  throw std::logic_error("nothing was thrown");
}

TEST(krCoordinateSystem, AcceptsRightHandedPerpendicularAxes) {
  EXPECT_TRUE(krCoordinateSystem().IsCoordinateSystemValid());
  // The axes need not have unit length, just right angles and the right order.
  EXPECT_TRUE(krCoordinateSystem({}, {2, 0, 0}, {0, 3, 0}, {0, 0, 4}).IsCoordinateSystemValid());
  EXPECT_FALSE(krCoordinateSystem({}, {1, 0, 0}, {0, 1, 0}, {0, 0, -1}).IsCoordinateSystemValid());
  // A tilt of 1e-5 is already too much.
  EXPECT_FALSE(krCoordinateSystem({}, {1, 0, 0}, {1e-5, 1, 0}, {0, 0, 1}).IsCoordinateSystemValid());
  const krCoordinateSystem flat({}, {1, 0, 0}, {0, 0, 0}, {0, 0, 1});
  // An axis of zero length throws instead of returning false. The history keeps code 2189 of the
  // inner error beneath the outer 3421.
  const auto e = Caught([&] { flat.IsCoordinateSystemValid(); });
  EXPECT_EQ(e.GetErrorCode(), 3421);
  ASSERT_EQ(e.GetHistory().size(), 1);
  EXPECT_EQ(e.GetHistory()[0].first, 2189);
}

TEST(krCoordinateSystem, TransformsPointsAndAxes) {
  const krCoordinateSystem system({1, 2, 3}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0});
  // 10, 20 and 30 go along global y, z and x, which gives (30, 10, 20), and the origin (1, 2, 3)
  // is added.
  EXPECT_EQ(system.ToGlobalPoint({10, 20, 30}), Point(31, 12, 23));
  EXPECT_EQ(system.ToLocalVector(system.ToGlobalVector({4, 5, 6})), Point(4, 5, 6));
  EXPECT_EQ(krCoordinateSystem::ClassifyAxis({}, {0, 1, 0}), krCoordinateSystem::AxisY);
  // An offset of 1e-11 from the origin is enough to lose the type.
  EXPECT_EQ(krCoordinateSystem::ClassifyAxis({0, 0, 1e-11}, {0, 1, 0}), krCoordinateSystem::AxisOther);
  // With true the origin of the system plays no part: its x axis points along global y, so the
  // result is AxisY through zero. With false the same axis becomes AxisOther.
  const auto axis = system.TransformAxis({krCoordinateSystem::AxisX, {}, {}}, true);
  EXPECT_EQ(axis.type, krCoordinateSystem::AxisY);
  EXPECT_EQ(axis.q, Point(0, 1, 0));
  EXPECT_EQ(system.TransformAxis({krCoordinateSystem::AxisX, {}, {}}, false).type,
            krCoordinateSystem::AxisOther);
}

TEST(krUVKnotVectors, ChecksSizesAndIndices) {
  cadcam::krUVKnotVectors knots(2, 3);
  knots.SetVKnot(2, 7);
  EXPECT_EQ(knots.GetVKnot(2), 7);
  // Index 2 is valid for the three V knots but not for the two U knots.
  EXPECT_EQ(Caught([&] { knots.GetUKnot(2); }).GetErrorCode(), 2052);
  EXPECT_EQ(Caught([] { cadcam::krUVKnotVectors(0, 3); }).GetErrorCode(), 2252);
}

TEST(krFrame3d, GivesItsPlacement) {
  using Frame = cadcam::krFrame3d;
  EXPECT_EQ(Frame().GetMatrix(), (cadcam::krMatrix<double, 4, 4>()));
  // Axes of length 2 and 3 equal the default ones, so the frame stores them normalized.
  EXPECT_EQ(Frame({}, {0, 0, 2}, {3, 0, 0}), Frame());
  // The square of 1e-200 underflows to 0, so a length taken directly from squares would make this
  // axis look like zero.
  EXPECT_EQ(Frame({}, {1e-200, 0, 0}, {0, 1, 0}).GetMainAxis(), Point(1, 0, 0));
  // The world x axis serves as reference even for a main axis along it.
  EXPECT_EQ(Frame({}, {1, 0, 0}, {1, 0, 0}).GetMatrix().GetColumn(0), Point(0, -1, 0));
  EXPECT_EQ(Frame({}, {-1, 0, 0}, {1, 0, 0}).GetMatrix().GetColumn(0), Point(0, -1, 0));
  // Parallel axes span no plane, so there is no direction for the other columns.
  EXPECT_EQ(Caught([] { Frame({}, {0, 1, 0}, {0, 2, 0}).GetMatrix(); }).GetErrorCode(), 2189);
  // The reference axis is not perpendicular to the main one, their dot product being 3. The
  // determinant and the isometry show that the matrix is made orthogonal anyway.
  const auto matrix = Frame({1, 2, 3}, {1, 2, -1}, {1, 1, 0}).GetMatrix();
  EXPECT_NEAR(matrix.Determinant(), 1, 1e-15);
  EXPECT_TRUE(cadcam::IsIsometric(matrix));
  EXPECT_EQ(matrix.GetColumn(3), Point(1, 2, 3));
}

TEST(krTCylCoordSpace, ConvertsThereAndBack) {
  using Space = cadcam::krTCylCoordSpace<double>;
  EXPECT_EQ(Space({}, {0, 0, 1}).GetZeroDegreeVector(), Point(1, 0, 0));
  EXPECT_EQ(Space({}, {1, 0, 0}).GetZeroDegreeVector(), Point(0, 1, 0));
  EXPECT_LE(Distance(Space({}, {3, 3, 3}).GetZeroDegreeVector(), Point(1, 0, -1).Normalized()), 1e-15);

  const Space space({1, 2, 3}, Point(1, -2, 0.5).Normalized());
  for (const Point& p : {Point(4, 5, 6), Point(-3, 0, 9), Point(1, 2, 3)}) {
    const auto local = space.ToCylindrical(p);
    EXPECT_LE(Distance(space.ToCartesian(local), p), 1e-14);
    // A small turn has to move the point by radius times angle along the tangent. The error grows
    // with the square of 1e-6, far below the limit of 1e-10.
    const Point ahead = space.ToCartesian({local.radius, local.height, local.angle + 1e-6});
    EXPECT_LE(Distance(p + local.radius * 1e-6 * space.GetTangentDirection(local.angle), ahead), 1e-10);
  }
  const auto onAxis = space.ToCylindrical(space.GetOrigin() + 5 * space.GetRotationAxis());
  // The axis has no angle of its own, so 0 is the agreed result, even if round-off leaves the
  // point slightly beside it.
  EXPECT_EQ(onAxis.angle, 0);
  // A plain arc tangent would give -kPi for one of the zeros and kPi for the other.
  for (const double zero : {0.0, -0.0})
    EXPECT_EQ(Space({}, {0, 0, 1}).GetAngle({-1, zero, -0.0}), mathdef::kPi);
  EXPECT_NEAR(onAxis.height, 5, 1e-14);
}

// Users type the diagonal of the axes with some digits.
TEST(krTCylCoordSpace, TurnsAboutAxesBesideTheDiagonal) {
  for (const double sign : {1.0, -1.0}) {
    // The offset grows from below round-off to a good part of 1, so the axes go from the diagonal,
    // which has a zero direction of its own, to clearly different ones. The direction has to be
    // perpendicular and of unit length all the way.
    for (double aside = 1e-16; aside < 1; aside *= 3) {
      const Point axis = Point(sign, sign + aside, sign - 2 * aside).Normalized();
      const cadcam::krTCylCoordSpace<double> space({}, axis);
      EXPECT_NEAR(space.GetZeroDegreeVector().Dot(axis), 0, 1e-12) << sign << " " << aside;
      EXPECT_NEAR(space.GetZeroDegreeVector().Length(), 1, 1e-15) << sign << " " << aside;
    }
  }
}

TEST(krTCylCoordSpace, SurvivesAnArchive) {
  using Space = cadcam::krTCylCoordSpace<double>;
  const Space space({1, 2, 3}, {0.1, -2, 7});
  std::stringstream bytes;
  // The archive is a temporary, so it is finished before the next one reads the stream.
  boost::archive::binary_oarchive(bytes) << space;
  Space copy;
  boost::archive::binary_iarchive(bytes) >> copy;
  // Binary archives keep all bits of a double, so exact equality can be asked for.
  EXPECT_EQ(copy.ToCartesian({4, 5, 6}), space.ToCartesian({4, 5, 6}));
  EXPECT_EQ(copy.GetRotationAxis(), space.GetRotationAxis());
}

TEST(krTCylCoordSpace, MeasuresBoxesAndRefusesBadAxes) {
  using Space = cadcam::krTCylCoordSpace<double>;
  const Space z({}, {0, 0, 1});
  // The farthest corner from the z axis is (-3, -4), and the height of 100 doesn't count.
  EXPECT_EQ(z.GetMaxRadiusOfBox({{-3, -4, 0}, {1, 1, 100}}), 5);
  EXPECT_EQ(Caught([&] { z.GetMaxRadiusOfBox({}); }).GetMessage(), L"Uninitialized iterator of bounding box");
  EXPECT_EQ(Caught([] { Space({}, {}); }).GetErrorCode(), 2189);
  const std::pair<std::pair<Point, Point>, const wchar_t*> faults[] = {
      {{{1e-7, 0, 0}, {0, 1, 0}}, L"cadcam::Check: Rotation axis vector has zero length"},
      {{{0, 0, 1}, {0, 0, 0}}, L"cadcam::Check: Zero degree vector has zero length"},
      {{{0, 0, 1}, {1, 0, 1e-6}}, L"cadcam::Check: Zero degree vector is not orthogonal"},
  };
  for (const auto& [axes, text] : faults) {
    // The capture with an initializer is there because compilers may refuse to capture a
    // structured binding by its name.
    EXPECT_EQ(Caught([&, &axes = axes] { Space({}, axes.first, axes.second); }).GetMessage(), text);
  }
}

class Length : public measures::krMeasurable {
 public:
  explicit Length(measures::krUnitsFactory::Units units) : krMeasurable(units) {}
  void Scale(measures::krUnitsFactory::Units units, const double& factor) override {
    // Throws before it records the call, to show what ChangeUnits leaves behind after a failure.
    if (fails) throw misc::krException(0, L"");
    calls.emplace_back(units, factor);
  }
  std::vector<std::pair<int, double>> calls;
  bool fails = false;
};

TEST(krMeasurable, ScalesOnceForEachChange) {
  using measures::krUnitsFactory;
  Length length(krUnitsFactory::Metric);
  length.ChangeUnits(krUnitsFactory::Metric);
  length.ChangeUnits(krUnitsFactory::Inch);
  length.ChangeUnits(krUnitsFactory::Metric);
  length.ChangeUnits(krUnitsFactory::Inch, true);
  // The first change is to the units already set and calls nothing. Then follow 1 / 25.4 to inches
  // and 25.4 back. The last change passes true, which sets inches with a factor of 1.
  const std::vector<std::pair<int, double>> expected = {{2, 0.03937007874015748}, {1, 25.4}, {2, 1.0}};
  EXPECT_EQ(length.calls, expected);

  const auto unknown = static_cast<krUnitsFactory::Units>(5);
  EXPECT_EQ(Caught([&] { length.ChangeUnits(unknown); }).GetErrorCode(), 2141);
  length.fails = true;
  Caught([&] { length.ChangeUnits(krUnitsFactory::Metric); });
  // The units may change only after Scale has succeeded; otherwise the object would claim metric
  // while its values are still in inches.
  EXPECT_EQ(length.GetUnits(), krUnitsFactory::Inch);
  EXPECT_EQ(Caught([&] { Length bad(unknown); }).GetMessage(), L"Unknown Units");
  // Equal units give 1 before anything checks whether they are known.
  EXPECT_EQ(krUnitsFactory::GetScaleFactor(unknown, unknown), 1);
  EXPECT_EQ(Caught([&] { krUnitsFactory::GetScaleFactor(krUnitsFactory::Metric, unknown); }).GetErrorCode(),
            2146);
}

}  // namespace
