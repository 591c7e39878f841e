// Parameters that are described at run time, and the surfaces that they stand for.
#include "engine/job/krdynparamstore.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/job/krparametricsurfacelib.h"
#include "mathdef/krangles.h"
#include "misc/tests/getfailure.h"

namespace {

using Selector = krDynParamSelector;

// The order of the calls gives the parameters their indices: Length 0, Row 1, Grid 2, Flag 3,
// Stores 4, Curves 5. Tests below use these numbers directly, and one relies on 6 being past the
// end, so a change here means a change there. The number after a name is the count of dimensions,
// and the last argument is the default value.
krDynParamDescriptor MakeDescriptor() {
  krDynParamDescriptor descriptor(L"Everything");
  descriptor.AddDouble(L"Length", 0, 2.5);
  descriptor.AddInt(L"Row", 1, 7);
  descriptor.AddDouble3D(L"Grid", 2, {1, 2, 3});
  descriptor.AddBool(L"Flag", 0, true);
  descriptor.AddStore(L"Stores");
  descriptor.AddCurve(L"Curves");
  return descriptor;
}

TEST(krDynParamStore, TablesKeepWhatStays) {
  krDynParamStore store(MakeDescriptor());
  // With -1 for both indices the selector means the table as a whole. That is enough for sizes,
  // but reading a value through it raises, as tested below.
  const Selector grid = store.GetDescriptor()->Select(L"Grid", -1, -1);
  store.SetDimensionSize(grid, 0, 2);
  store.SetDimensionSize(grid, 1, 3);
  // Element (1, 1) must keep its value while the table goes from 2 x 3 to 2 x 2 and then to 3 x 2.
  // If the store moves elements when a size changes, a mistake in that shows here.
  store.SetDouble3D({grid.parameter, 1, 1}, {4, 5, 6});
  store.SetDimensionSize(grid, 1, 2);
  store.SetDimensionSize(grid, 0, 3);
  EXPECT_EQ(2, store.GetDimensionSize(grid, 1));
  EXPECT_EQ(6, store.GetDouble3D({grid.parameter, 1, 1}).z);
  // Row 2 is new and holds the default {1, 2, 3}, so z is 3.
  EXPECT_EQ(3, store.GetDouble3D({grid.parameter, 2, 1}).z);
  // Column 2 went when the second size shrank from 3 to 2.
  EXPECT_THROW(store.GetDouble3D({grid.parameter, 1, 2}), misc::krException);
  EXPECT_THROW(store.GetDouble3D(grid), misc::krException);
  EXPECT_THROW(store.GetDouble({grid.parameter, 1, 1}), misc::krException);
  // A size that is too large raises and leaves the old one, whereas a negative size is taken as 0.
  EXPECT_THROW(store.SetDimensionSize(grid, 0, 2'000'000'000), misc::krException);
  EXPECT_EQ(3, store.GetDimensionSize(grid, 0));
  store.SetDimensionSize(grid, 0, -1);
  EXPECT_EQ(0, store.GetDimensionSize(grid, 0));
}

TEST(krDynParamStore, CopiesHaveNestedStoresOfTheirOwn) {
  krDynParamStore store(MakeDescriptor());
  const Selector stores{4}, length{0};
  const auto inner = misc::MakeAutoPointer<krDynParamStore>(MakeDescriptor());
  store.SetStore(stores, {inner});
  const krDynParamStore copy = store;
  // The store holds this very object, so it sees the 9. The copy made a nested store of its own
  // and still has the default of 2.5.
  inner->SetDouble(length, 9);
  EXPECT_EQ(9, store.GetStore(stores).at(0)->GetDouble(length));
  EXPECT_EQ(2.5, copy.GetStore(stores).at(0)->GetDouble(length));
  // Equality doesn't look at the values inside nested stores: they are 9 and 2.5 here, and the
  // outer stores still count as equal. A value of the outer store itself does make a difference.
  EXPECT_TRUE(copy == store);
  store.SetDouble(length, 1);
  EXPECT_FALSE(copy == store);
}

TEST(krDynParamStore, NoStoreContainsItself) {
  const auto outer = misc::MakeAutoPointer<krDynParamStore>(MakeDescriptor()),
             inner = misc::MakeAutoPointer<krDynParamStore>(MakeDescriptor());
  const Selector stores{4};
  EXPECT_THROW(outer->SetStore(stores, {outer}), misc::krException);
  outer->SetStore(stores, {inner});
  // The ring would close over one step, as outer already holds inner. A walk through such nested
  // stores would never end.
  EXPECT_THROW(inner->SetStore(stores, {outer}), misc::krException);
  *inner = *outer;  // a copy inside is fine
  // The assignment gave inner a copy of outer as it was, with a copy of the old inner in it. So
  // the nesting is one level deeper but still ends.
  EXPECT_EQ(1u, outer->GetStore(stores).at(0)->GetStore(stores).size());
  // One empty pointer makes the store refuse the whole list, and the former list of one stays.
  EXPECT_THROW(outer->SetStore(stores, {inner, {}}), misc::krException);
  EXPECT_EQ(1u, outer->GetStore(stores).size());
}

TEST(krDynParamStore, NamesWhatIsWrong) {
  krDynParamStore store(MakeDescriptor());
  const Selector length{0}, stores{4};
  // The messages are compared in full, so a new wording in the store needs a change here too.
  EXPECT_EQ("0 krDynParamStoreInt::GetCurve: GetCurve called on parameter that is not a curve type",
            GetFailure([&] { store.GetCurve(length); }));
  EXPECT_EQ("0 krDynParamStoreInt::SetStore: SetStore called on parameter that is not a store type",
            GetFailure([&] { store.SetStore(length, {}); }));
  EXPECT_EQ("0 krDynParamStoreInt::GetDimensionSize: Curve parameter cannot have dimension other that 0",
            GetFailure([&] { store.GetDimensionSize(stores, 0); }));
  // Names are case-sensitive: the descriptor has "Length".
  EXPECT_EQ("0 \"Everything\" has no parameter \"length\"",
            GetFailure([&] { store.GetDescriptor()->Select(L"length", -1, -1); }));
  EXPECT_THROW(store.GetDouble({6}), misc::krException);
}

class ParametricSurface : public testing::Test {
 protected:
  static constexpr auto kInch = measures::krUnitsFactory::Inch;
  // Index 2 of the library's descriptor isn't set and keeps its default.
  static krDynParamStore MakeAsphere(double radius, double conicConstant, double diameter) {
    krDynParamStore store(krParametricSurfaceLib().GetDescriptor(L"Asphere"));
    store.SetDouble({0}, radius);
    store.SetDouble({1}, conicConstant);
    store.SetDouble({3}, diameter);
    return store;
  }
};

TEST_F(ParametricSurface, AspheresAreWithinTheToleranceAndLookUp) {
  constexpr double tolerance = 1e-3;
  // A ball's bowl and dome, and a paraboloid.
  for (const auto& [radius, conicConstant] :
       std::vector<std::pair<double, double>>{{10, 0}, {-10, 0}, {10, -1}}) {
    const auto meshes =
        krParametricSurfaceLib().CreateMesh(MakeAsphere(radius, conicConstant, 12), tolerance, kInch);
    ASSERT_EQ(1u, meshes->Size());
    const cadcam::krTMesh<double>& mesh = meshes->GetMesh(0);
    EXPECT_EQ(kInch, mesh.GetUnits());
    // The rim is a polygon, which may fall short of the circle by the tolerance on either side.
    EXPECT_NEAR(12, mesh.GetBoundingBox().GetSize().x, 2 * tolerance);
    double farthest = 0;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      EXPECT_GT(mesh.GetTriangles()[i].normal.z, 0);
      const auto middle =
          (mesh.GetTrianglePoint(i, 0) + mesh.GetTrianglePoint(i, 1) + mesh.GetTrianglePoint(i, 2)) / 3;
      const double square = middle.x * middle.x + middle.y * middle.y;
      // The exact height over the middle of a flat triangle, to show how far the mesh strays. At
      // the rim the square is 36: the ball has 10 - sqrt(100 - 36) = 2, the dome -10 + 8 = -2
      // through copysign, and the paraboloid 36 / 20 = 1.8.
      const double height = conicConstant == -1
                                ? square / (2 * radius)
                                : radius - std::copysign(std::sqrt(radius * radius - square), radius);
      farthest = std::max(farthest, std::abs(middle.z - height));
    }
    EXPECT_LT(farthest, tolerance);
  }
  // 0 spans no surface, and 21 is wider than the ball of diameter 20: the root would be of 100 -
  // 110.25.
  for (const double diameter : {0.0, 21.0})
    EXPECT_THROW(krParametricSurfaceLib().CreateMesh(MakeAsphere(10, 0, diameter), tolerance, kInch),
                 misc::krException);
}

TEST_F(ParametricSurface, AspheresReachToHalfBalls) {
  // Radii from 0.8 to 80, each out to the full diameter. There the wall is upright and the root's
  // argument is 0, which rounding could turn negative, hence so many radii.
  for (int i = 1; i <= 100; ++i) {
    const double radius = 0.8 * i;
    const auto meshes = krParametricSurfaceLib().CreateMesh(MakeAsphere(radius, 0, 2 * radius), 0.02, kInch);
    const cadcam::krTMesh<double>& mesh = meshes->GetMesh(0);
    EXPECT_DOUBLE_EQ(mesh.GetBoundingBox().max.z, radius);
    for (const auto& p : mesh.GetPoints())
      ASSERT_NEAR(Distance(p, {0, 0, radius}), radius, 1e-9 * radius) << radius;
    // The slope grows without bound towards the rim, which mustn't make the number of triangles
    // explode.
    EXPECT_LT(mesh.GetNumberOfTriangles(), 100000u) << radius;
  }
}

TEST_F(ParametricSurface, GroupsHoldRevolvedCurves) {
  // A line that rises beside the axis, and one that falls.
  krCurvArray curves;
  // (3, 4) is at a distance of 5 from the axis, like (5, 0) in the next line, so both make a
  // cylinder of radius 5 and height 10.
  curves.AddCurve(krCurve({{3, 4, 0}, {3, 4, 10}}, {1, 1}, 1, {0, 0, 1, 1}));
  curves.AddCurve(krCurve({{5, 0, 10}, {5, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1}));
  const krParametricSurfaceLib library;
  krDynParamStore revolved(library.GetDescriptor(L"Revolved")), group(library.GetDescriptor(L"Group"));
  revolved.SetCurve({0}, curves);
  // One mesh for the asphere and one for each of the two curves, in this order, makes 3.
  group.SetStore({0}, {misc::MakeAutoPointer<krDynParamStore>(MakeAsphere(0, 0, 2)),
                       misc::MakeAutoPointer<krDynParamStore>(revolved)});
  const auto meshes = library.CreateMesh(group, 0.001, kInch);
  ASSERT_EQ(3u, meshes->Size());
  for (const size_t i : {1, 2}) {
    const cadcam::krTMesh<double>& mesh = meshes->GetMesh(i);
    double area = 0, outwards = 0;
    for (size_t j = 0; j < mesh.GetNumberOfTriangles(); ++j) {
      const auto& normal = mesh.GetTriangles()[j].normal;
      // A normal here is as long as twice the area of its triangle. Its dot product with a corner
      // is positive where it points away from the axis.
      area += normal.Length() / 2;
      outwards += normal.Dot(mesh.GetTrianglePoint(j, 0));
    }
    // The wall measures 2 * pi * 5 * 10 = 100 pi; each cap would add 25 pi.
    EXPECT_NEAR(100 * mathdef::kPi, area, 0.1);  // no caps
    // The direction of the curve decides the side: the rising line's normals point inwards, the
    // falling line's outwards.
    EXPECT_EQ(i == 2, outwards > 0);
  }
  EXPECT_EQ(0u, library.CreateMesh(krDynParamStore(library.GetDescriptor(2)), 0.001, kInch)->Size());
  EXPECT_THROW(library.CreateMesh(krDynParamStore(MakeDescriptor()), 0.001, kInch), misc::krException);
}

}  // namespace
