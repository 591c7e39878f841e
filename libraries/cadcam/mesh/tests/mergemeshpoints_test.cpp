/*
 * Checks the steps that turn loose triangles into a connected mesh: rounding coordinates to a
 * grid, finding equal points, merging them, joining corners that rounding moved apart and removing
 * repeated triangles. The fast functions are compared with slow, simple ones, and whole meshes
 * with the torus they were made from, by point count, closedness, area and volume. Random
 * generators have fixed seeds, so a failure repeats. Merging must also report progress and leave
 * the mesh untouched when it is cancelled.
 */
#include "cadcam/mesh/mergemeshpoints.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "cadcam/mesh/findequalpoints.h"
#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using cadcam::FindEqualPoints;
using cadcam::krTMesh;
using cadcam::MergeMeshPoints;
using cadcam::RoundCoordinate;
using Mesh = krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTTriangle<double>;
using cadcam::test::MakeSoup;
using cadcam::test::MakeTorus;
using cadcam::test::Measure;
using cadcam::test::RoundApart;
using Units = measures::krUnitsFactory::Units;

// Reference for RoundCoordinate: rounds to the nearest multiple of step, with halves going away
// from zero. For 0.25 and step 0.5 the remainder 0.25 is not below the half step, so the result is
// 0.5 - 0.25 + 0.25 = 0.5. The value must not be zero, because the sign comes from value / size.
template <class T>
T RoundWithFmod(T value, T step) {
  const T size = std::abs(value), remainder = std::fmod(size, step);
  return (step * T(0.5) > remainder ? size - remainder : step - remainder + size) * (value / size);
}

TEST(RoundCoordinate, IsExactAtAllSizes) {
  std::mt19937_64 random(3);
  for (int i = 0; i < 200'000; ++i) {
    // Spreads the values over many sizes and both signs: below 2^30 in magnitude when i % 60 is 0,
    // down to 2^-29 when it is 59.
    const double value = std::ldexp(static_cast<double>(static_cast<int64_t>(random())), -63 - i % 60 + 30);
    ASSERT_EQ(RoundCoordinate(value, 1e-12), RoundWithFmod(value, 1e-12)) << value;
    const auto single = static_cast<float>(value);
    ASSERT_EQ(RoundCoordinate(single, 1e-6f), RoundWithFmod(single, 1e-6f)) << single;
  }
  EXPECT_EQ(RoundCoordinate(0.25, 0.5), 0.5);
  EXPECT_EQ(RoundCoordinate(-0.25, 0.5), -0.5);
  EXPECT_EQ(RoundCoordinate(0.125, 0.5), 0);
}

// Enough points for several blocks and threads, near ones far apart in the list.
TEST(FindEqualPoints, AgreesWithAnOrderedMap) {
  std::mt19937 random(5);
  std::vector<Point> points(300'000);
  for (Point& p : points) {
    // There are 60 places per axis, so 300,000 points hit many cells of 216,000 twice. The offsets
    // up to 2e-14 make points differ for step 0 but vanish on the 1e-12 grid.
    for (int axis = 0; axis < 3; ++axis) p[axis] = (random() % 60) * 0.1 - 3 + (random() % 3) * 1e-14;
  }
  for (const double step : {0.0, 1e-12}) {
    std::map<Point, uint32_t> known;
    const std::vector<uint32_t> first = FindEqualPoints(points, step);
    for (uint32_t i = 0; i < points.size(); ++i) {
      Point key = points[i];
      for (int axis = 0; axis < 3 && step != 0; ++axis) key[axis] = RoundCoordinate(key[axis], step);
      // insert keeps an entry that is already there, so the map yields the index of the first
      // equal point. A point without an earlier equal must get its own index.
      ASSERT_EQ(first[i], known.insert({key, i}).first->second);
    }
  }
}

// A search that took each of them for another point would walk past all earlier ones.
TEST(FindEqualPoints, TakesManyPointsThatAreNotNumbers) {
  const Point nan(std::numeric_limits<double>::quiet_NaN(), 1, 2);
  // Only the size is checked. A search that slows down with every point would show in the running
  // time.
  EXPECT_EQ(FindEqualPoints(std::vector<Point>(500'000, nan), 1e-12).size(), 500'000u);
}

TEST(MergeMeshPoints, MakesSoupsSolid) {
  const Mesh torus = MakeTorus(300, 200);
  Mesh mesh = MakeSoup(torus);
  MergeMeshPoints(mesh, mesh.GetPrecision(), nullptr);
  // The soup has separate points for each triangle. Merging has to get back to exactly the torus's
  // points, neither leaving seams nor joining neighbours.
  EXPECT_EQ(mesh.GetPoints().size(), torus.GetPoints().size());
  EXPECT_TRUE(Measure(mesh).closed);
  EXPECT_NEAR(Measure(mesh).volume, Measure(torus).volume, 1e-9);

  krTMesh<float> single = MakeSoup(MakeTorus<float>(30, 20));
  MergeMeshPoints(single, single.GetPrecision(), nullptr);
  EXPECT_TRUE(Measure(single).closed);
}

TEST(MergeMeshPoints, KeepsTheFirstUseOfEachPoint) {
  // Point 0 is unused, 4 repeats 2 on the grid and 5 repeats 1 exactly but for the sign of its zeros.
  Mesh mesh({{9, 9, 9}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1.1, 0, 0}, {-0.0, -0.0, 0}, {1, 1, 0}},
            {{3, 1, 2}, {4, 6, 5}, {2, 4, 2}}, Units::Metric);
  // Merges a by-value copy and returns it, so that mesh still has all its points for the coarser
  // merge below.
  const Mesh exact = [](Mesh copy) { return MergeMeshPoints(copy, 0.0, nullptr), copy; }(mesh);
  EXPECT_EQ(exact.GetPoints(), (std::vector<Point>{{0, 1, 0}, {0, 0, 0}, {1, 0, 0}, {1.1, 0, 0}, {1, 1, 0}}));
  // On the 0.5 grid 1.1 rounds to 1, so point 4 becomes point 2, and the first used coordinates
  // stay. New indices follow the order of first use: 3, 1, 2, 6 become 0, 1, 2, 3. The triangle
  // {2, 4, 2} shrinks to {2, 2, 2} but is not removed.
  MergeMeshPoints(mesh, 0.5, nullptr);
  EXPECT_EQ(mesh.GetPoints(), (std::vector<Point>{{0, 1, 0}, {0, 0, 0}, {1, 0, 0}, {1, 1, 0}}));
  EXPECT_EQ(mesh.GetTriangles(), (std::vector<Triangle>{{0, 1, 2}, {2, 3, 1}, {2, 2, 2}}));

  Mesh pointsOnly({{0, 0, 0}}, {}, Units::Metric);
  MergeMeshPoints(pointsOnly, 0.0, nullptr);
  // No triangle uses the point, so it is dropped.
  EXPECT_TRUE(pointsOnly.GetPoints().empty());
}

class RecordingHandler : public interact::krUpdateHandlerBase {
 public:
  void SetProgress(double fraction) override { fractions.push_back(fraction); }
  // Cancels only while exactly cancelAfter fractions are recorded. With 0 that holds only before
  // the first report, so the merge has to ask before it reports.
  bool IsCancelled() override { return fractions.size() == cancelAfter; }
  std::vector<double> fractions;
  size_t cancelAfter = 1000;
};

TEST(MergeMeshPoints, ReportsProgressAndLeavesACancelledMeshAlone) {
  const Mesh soup = MakeSoup(MakeTorus(50, 25));
  const auto handler = misc::MakeAutoPointer<RecordingHandler>();
  Mesh mesh = soup;
  MergeMeshPoints(mesh, 1e-12, handler);
  EXPECT_EQ(handler->fractions, (std::vector<double>{0, 0.4, 0.8}));

  for (const size_t cancelAfter : {0, 2}) {
    // The number of recorded fractions decides about cancelling, so it has to start from zero in
    // each round.
    handler->fractions.clear();
    handler->cancelAfter = cancelAfter;
    mesh = soup;
    try {
      MergeMeshPoints(mesh, 1e-12, handler);
      ADD_FAILURE();
    } catch (const krmiscException& e) {
      EXPECT_EQ(e.GetErrorCode(), 6000u);
    }
    EXPECT_EQ(mesh.GetPoints(), soup.GetPoints());
    EXPECT_EQ(mesh.GetTriangles(), soup.GetTriangles());
  }
}

TEST(MergeMeshPoints, VerticesThatAreNotThereRaise) {
  Mesh mesh({{0, 0, 0}, {1, 0, 0}}, {{0, 1, 2}}, Units::Metric);
  EXPECT_THROW(MergeMeshPoints(mesh, 0.0, nullptr), misc::krIdxRangeException<size_t>);
}

TEST(HaveEqualPoints, FindsASinglePair) {
  std::vector<Point> points = MakeTorus(200, 100).GetPoints();
  EXPECT_FALSE(cadcam::HaveEqualPoints(points));
  EXPECT_FALSE(cadcam::HaveEqualPoints({}));
  std::mt19937 random(1);
  for (int i = 0; i < 50; ++i) {
    std::vector<Point> changed = points;
    const size_t one = random() % points.size(), other = random() % points.size();
    changed[one] = points[other];
    // When both random indices are the same, the point is written onto itself and no pair arises.
    EXPECT_EQ(cadcam::HaveEqualPoints(changed), one != other);
  }
  // Zeros of different sign count as equal.
  EXPECT_TRUE(cadcam::HaveEqualPoints({{0.0, 1, 2}, {-0.0, 1, 2}}));
}

TEST(JoinLooseTriangles, JoinsWhatWasRoundedApart) {
  const Mesh torus = MakeTorus(300, 200, 300, 90);
  Mesh mesh = MakeSoup(torus);
  EXPECT_FALSE(JoinLooseTriangles(mesh));  // equal points need no help
  // Returning false also means that nothing was merged: there are still three points per triangle.
  EXPECT_EQ(mesh.GetPoints().size(), 3 * torus.GetNumberOfTriangles());
  mesh = RoundApart(torus, 1e-4);
  EXPECT_TRUE(JoinLooseTriangles(mesh));
  EXPECT_EQ(mesh.GetPoints().size(), torus.GetPoints().size());
  EXPECT_TRUE(Measure(mesh).closed);
  // The tolerance is relative to the volume, since joined corners need not lie exactly where the
  // torus has them.
  EXPECT_NEAR(Measure(mesh).volume, Measure(torus).volume, 1e-5 * Measure(torus).volume);
}

// Far out even seven digits are coarser than these sound strips are wide.
TEST(JoinLooseTriangles, LeavesNarrowStripsFarOut) {
  constexpr double kFar = 1e5, kWidth = 0.15;
  std::vector<Point> points;
  std::vector<Triangle> triangles;
  for (uint32_t i = 0; i < 50; ++i) {
    const double x = kFar + i;
    points.insert(points.end(), {{x, 0, 0}, {x + kWidth, 0, 0}, {x + kWidth, 40, 0}, {x, 40, 0}});
    triangles.insert(triangles.end(), {{4 * i, 4 * i + 1, 4 * i + 2}, {4 * i, 4 * i + 2, 4 * i + 3}});
  }
  Mesh strips(points, triangles, Units::Metric);
  EXPECT_FALSE(JoinLooseTriangles(strips));
  // Joining across the width would collapse strips and lose area; all 50 strips together have 50 *
  // 40 * 0.15 = 300.
  EXPECT_NEAR(Measure(strips).area, 50 * 40 * kWidth, 1e-6);

  // Beside a surface that was rounded apart they stay, too.
  Mesh mesh = RoundApart(MakeTorus(100, 60, 3000, 900), 0.01);
  const double area = Measure(mesh).area;
  mesh.Append(strips);
  EXPECT_TRUE(JoinLooseTriangles(mesh));
  EXPECT_NEAR(Measure(mesh).area, area + 50 * 40 * kWidth, 1e-5 * area);
  // The torus is back to 100 * 60 points, and each of the 50 strips still has its own four.
  EXPECT_EQ(mesh.GetPoints().size(), 6000 + 200);
}

TEST(RemoveDuplicateTriangles, ComparesVerticesInTheirOrder) {
  Mesh mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2, {1, 0, 0}}, {0, 1, 2}, {1, 2, 0}, {1, 2, 0}},
            Units::Metric);
  RemoveDuplicateTriangles(mesh);
  // The first of equal triangles stays, with its normal; a different normal doesn't make a
  // triangle different. {1, 2, 0} is {0, 1, 2} turned by one corner, yet it counts as another
  // triangle.
  EXPECT_EQ(mesh.GetTriangles(), (std::vector<Triangle>{{0, 1, 2, {1, 0, 0}}, {1, 2, 0}}));
}

}  // namespace
