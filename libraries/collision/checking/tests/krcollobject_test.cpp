/*
 * Checks collision solids against distances and extents worked out by hand. The factory functions
 * turn shapes, flat outlines and meshes into collision objects, a matrix places them, and
 * krCollSolidChecker takes them in pairs to give a closest pair or a yes or no with a clearance
 * level. A checker follows its objects, so a test can move one and ask again. Groups, sums and
 * hulls are judged by their bounding boxes and by the input they refuse.
 */
#include "collision/checking/krcollobject.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dline.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/shapes/kr3dshape.h"
#include "collision/checking/krcollsolidobjectfactory.h"

namespace solid {
namespace {

using namespace krCollSolidObjectFactory;
using dt::Point;
using misc::MakeAutoPointer;

Matrix At(const Point& place) {
  Matrix matrix;
  matrix.SetTranslation(place);
  return matrix;
}

double GetDistance(const Pointer& a, const Pointer& b) {
  Point p, q;
  // The two points must lie as far apart as the returned distance says, so this is meant for
  // objects that don't overlap.
  const double distance = krCollSolidChecker(a, b, {}).GetClosestPair(p, q);
  EXPECT_NEAR(Distance(p, q), distance, 1e-6);
  return distance;
}

// Each object from a point, by hand.
TEST(CollObject, ShapesStandInTheirPlace) {
  const auto object = [](const cadcam::kr3dObject<double>& shape) {
    return CreateFromObject(shape, L"shape");
  };
  // The box spans z from -3 to 3, so a point at z 5 is 2 away. The torus reaches 5 + 1 = 6 from
  // its axis, which leaves 3 to x 9.
  const struct {
    const char* name;
    Pointer object;
    Point point;
    double distance;
  } cases[] = {
      {"box", object(cadcam::krBox<double>({5, 0, 0}, {2, 4, 6})), {5, 0, 5}, 2},
      {"sphere", object(cadcam::krSphere<double>({1, 2, 3}, 2)), {1, 2, 9}, 4},
      {"cylinder", object(cadcam::krCylinder<double>({0, 0, 1}, {0, 0, 9}, 3)), {5, 0, 4}, 2},
      {"cone", object(cadcam::krCone<double>({0, 0, 0}, 3, {0, 0, 8})), {0, 0, 9}, 1},
      {"truncated cone", object(cadcam::krTruncatedCone<double>({0, 0, 0}, 1, {0, 0, 8}, 3)), {3, 0, 10}, 2},
      {"torus", object(cadcam::krClosedTorus<double>({0, 0, -1}, {0, 0, 1}, 5)), {9, 0, 0}, 3},
      {"line", object(cadcam::kr3dLine<double>({0, 0, 0}, {8, 0, 0})), {4, 3, 4}, 5},
      {"polyline",
       CreateFromGeometry2d(cadcam::kr2dPolyLine<double>({{0, 0}, {8, 0}, {8, 8}}), L""),
       {10, 8, 0},
       2},
      {"mesh", CreateFromObject(cadcam::test::MakeTorus(64, 64, 10, 3), L"", At({0, 0, 5})), {10, 0, 12}, 4},
  };
  for (const auto& [name, shape, point, distance] : cases) {
    // A segment whose ends coincide stands in for a point.
    const Pointer probe = MakeAutoPointer<krCollSolidObject>(dt::CreateSegment(point, point));
    EXPECT_NEAR(GetDistance(shape, probe), distance, 1e-5) << name;
    // The distance is taken from a clone, so it changes only if the clone carries the matrix
    // along.
    shape->SetMatrix(At({1, 1, 1}));
    EXPECT_GT(std::abs(GetDistance(shape->Clone(), probe) - distance), 0.1) << name;
  }
  EXPECT_THROW(object(cadcam::krTMesh<double>(measures::krUnitsFactory::Metric)), misc::krException);
  EXPECT_THROW(CreateFromGeometry2d(cadcam::kr2dPolyLine<double>(), L""), misc::krException);
  EXPECT_THROW(CreateFromGeometry2d(cadcam::kr2dArc<double>({0, 0}, 1, 0, 90), L""), misc::krException);
}

// All reach from -1 to 1 along x.
TEST(CollObject, LevelIsTheSmallestClearanceThatCollides) {
  const cadcam::krTMesh<double> triangle({{-1, 0, 0}, {1, -1, 0}, {1, 1, 0}}, {{0, 1, 2}},
                                         measures::krUnitsFactory::Metric);
  const Pointer ball = CreateFromObject(cadcam::krSphere<double>({0, 0, 0}, 1), L"ball"),
                mesh = CreateFromObject(triangle, L"mesh"),
                line = CreateFromGeometry2d(cadcam::kr2dPolyLine<double>({{-1, 0}, {1, 0}}), L"line");
  for (const Pointer& a : {ball, mesh, line}) {
    for (const Pointer& other : {ball, mesh, line}) {
      // Without a clone, pairing an object with itself would move both sides at once.
      const Pointer b = other->Clone();
      SCOPED_TRACE(misc::ToNarrowString(a->name + L" and " + b->name));
      krCollSolidChecker checker(a, b, {3, 2, 1});
      // The expected levels fit a clearance that counts on both sides: 2 * 3 = 6 reaches over a
      // gap of 5, but 2 * 2 = 4 doesn't, so the level is 0. The way back out shows that no level
      // sticks from an earlier call.
      const struct {
        double gap;
        bool collides;
        int level;
      } steps[] = {{7, false, 0}, {5, true, 0}, {3, true, 1}, {1, true, 2},
                   {-1, true, 2}, {5, true, 0}, {7, false, 0}};
      for (const auto& [gap, collides, level] : steps) {
        b->SetMatrix(At({2 + gap, 0, 0}));
        EXPECT_EQ(checker.Test(), collides) << gap;
        EXPECT_EQ(checker.GetLevel(), level) << gap;
        EXPECT_EQ(checker.IsAtLastLevel(), level == 2);
      }
      b->SetMatrix({});
      // 4 & 6 isn't zero, so the pair is ignored although both now lie in the same place.
      b->filterBits = 4;
      checker.secondIgnoreMask = 6;
      EXPECT_FALSE(checker.Test());
      EXPECT_FALSE(krCollSolidChecker(a, b, {}).Test());
    }
  }
}

TEST(CollObject, GroupsAndCombinations) {
  const auto ball = MakeAutoPointer<cadcam::krSphere<double>>(Point(0, 0, 0), 1.0);
  const Pointer group = CreateGroupFromObjects({ball, ball}, L"P");
  const auto members = group.DynamicCast<collision::krCollGroup>();
  EXPECT_EQ(members->GetMembers()[1]->name, L"P [shape 2]");
  EXPECT_THROW(members->Add(members->GetMembers()[0]), misc::krException);
  const auto empty = MakeAutoPointer<collision::krCollGroup>(),
             outer = MakeAutoPointer<collision::krCollGroup>();
  // A group may contain itself neither directly nor through another group.
  EXPECT_THROW(empty->Add(empty), misc::krException);
  outer->Add(empty);
  EXPECT_THROW(empty->Add(outer), misc::krException);
  EXPECT_FALSE(outer->GetBoundingBox().IsInitialized());
  group->SetMatrix(At({5, 0, 0}));
  EXPECT_NEAR(group->GetBoundingBox().max.x, 6, 1e-12);

  const Pointer a = CreateFromObject(*ball, L"a"),
                b = CreateFromObject(cadcam::krBox<double>({4, 0, 0}, {2, 2, 2}), L"b");
  // The ball spans x from -1 to 1 and the box from 3 to 5: the sum begins at -1 + 3 = 2, the hull
  // covers -1 to 5.
  const Pointer sum = CreateMinkowskiSum(a, b), hull = CreateConvexHull(a, b);
  EXPECT_EQ(sum->name, L"a + b");
  EXPECT_NEAR(sum->GetBoundingBox().min.x, 2, 1e-12);
  EXPECT_NEAR(hull->GetBoundingBox().min.x, -1, 1e-12);
  EXPECT_NEAR(hull->GetBoundingBox().max.x, 5, 1e-12);
  EXPECT_THROW(CreateConvexHull(a, group), krSolidAdaptersException);
  EXPECT_THROW(CreateConvexHull(a, CreateFromObject(cadcam::test::MakeTorus(8, 8), L"")),
               krSolidAdaptersException);
  // A ball looks the same after a turn, yet a rotation in its matrix is enough for the hull to be
  // refused.
  Matrix turned;
  turned.SetRotationAroundAxis({0, 0, 1}, 90);
  a->SetMatrix(turned);
  EXPECT_THROW(CreateConvexHull(a, b), krSolidAdaptersException);
}

}  // namespace
}  // namespace solid
