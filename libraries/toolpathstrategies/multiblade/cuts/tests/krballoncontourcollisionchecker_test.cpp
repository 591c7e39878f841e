/*
 * Turns balls about the z axis at a fixed radius and height and checks at which angle they begin
 * or cease to touch a mesh. For leaning blades the checker's answer is compared with a search in
 * small steps that measures the distance to all triangles. For a flat face that ends at a wall it
 * is compared with angles that follow from the geometry. Meshes are built from collected triangles
 * and handed to the checker, with the space that defines its angles, before the first query.
 */
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <random>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace {

using namespace RotConfSpace;
using Checker = krBallOnContourCollisionChecker;
using Point = Checker::Point;

Checker::Mesh MakeMesh(const cadcam::krTriangleCollector<double>& triangles) {
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
  mesh->Assign(triangles);
  return misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{mesh});
}

// Five leaning blades of two faces each, 1.2 apart.
Checker::Mesh MakeBlades() {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (int face = 0; face < 10; ++face) {
    // The integer division gives the faces 2k and 2k + 1 the same angle, so that y = -0.6 and y =
    // 0.6 make them the two sides of one blade.
    const auto at = [&](double r, double z) {
      const double angle = 2 * mathdef::kPi * (face / 2) / 5 + 0.01 * z + 0.003 * r,
                   y = face % 2 ? 0.6 : -0.6;
      return Point(r * std::cos(angle) - y * std::sin(angle), r * std::sin(angle) + y * std::cos(angle), z);
    };
    for (int i = 0; i < 10; ++i) {
      triangles.AddTriangle(at(20, 5 * i), at(50, 5 * i), at(20, 5 * i + 5));
      triangles.AddTriangle(at(50, 5 * i), at(50, 5 * i + 5), at(20, 5 * i + 5));
    }
  }
  return MakeMesh(triangles);
}

// Its face lies at the height 0 from the angle 0 on, up to a wall there that ends it.
Checker::Mesh MakeWasher(const cadcam::krTCylCoordSpace<double>& space, double end) {
  constexpr int kParts = 60;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto add = [&](const Point& a, const Point& b, const Point& c, const Point& d) {
    triangles.AddTriangle(a, b, c);
    triangles.AddTriangle(a, c, d);
  };
  for (int i = 0; i < kParts; ++i) {
    const double from = end * i / kParts, to = end * (i + 1) / kParts;
    add(space.ToCartesian({10, 0, from}), space.ToCartesian({80, 0, from}), space.ToCartesian({80, 0, to}),
        space.ToCartesian({10, 0, to}));
  }
  add(space.ToCartesian({10, 0, end}), space.ToCartesian({80, 0, end}), space.ToCartesian({80, 20, end}),
      space.ToCartesian({10, 20, end}));
  return MakeMesh(triangles);
}

TEST(krBallOnContourCollisionChecker, TurnsToTheFirstChange) {
  const auto space =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
  const Checker::Mesh blades = MakeBlades();
  Checker checker(space, 2.5);
  // The mesh's 0.5 adds to the checker's 2.5, hence the 3 in the search below; the ball's own
  // widening, from -1 to 1, comes on top.
  checker.AddMesh(blades, 0.5);
  const auto collides = [&](const Checker::Ball& ball, double angle) {
    const Point center = space->ToCartesian({ball.r, ball.h, angle});
    for (const cc::collTri& triangle : blades->GetTriangles())
      if (cadcam::Distance(cadcam::ClosestPointOnTriangle3d(triangle, center), center) < 3 + ball.widening)
        return true;
    return false;
  };
  std::mt19937 random(1);
  std::uniform_real_distribution<double> share(0, 1);
  for (int i = 0; i < 200; ++i) {
    const Checker::Ball ball{25 + 30 * share(random), 50 * share(random), 2 * share(random) - 1};
    const double start = 6 * share(random);
    const bool isUpwards = i % 2 == 0;
    const double step = isUpwards ? 1e-3 : -1e-3;
    const bool atStart = collides(ball, start);
    EXPECT_EQ(checker.Check(ball, start), atStart);
    // The search overshoots the change by up to one step of 1e-3, which the tolerance of 2e-3
    // allows for. Where nothing changes it stops a full turn from the start, and the checker has
    // to give that angle, too.
    double angle = start;
    while (std::abs(angle - start) < 2 * mathdef::kPi && collides(ball, angle) == atStart) angle += step;
    const Checker::Contact change = checker.FindCollisionStatusChange(ball, start, isUpwards);
    EXPECT_NEAR(change.angle, angle, 2e-3);
    // A ball that is free at the start must stay exactly there; one that collides must go to the
    // same angle as the change found before.
    const Checker::Contact free = checker.MoveOutOfCollision(ball, start, isUpwards);
    EXPECT_EQ(free.angle, atStart ? change.angle : start);
    if (change.triangle == Checker::NoTriangle) continue;
    // There it touches this triangle.
    EXPECT_EQ(checker.FindNearestTriangle(space->ToCartesian({ball.r, ball.h, change.angle})),
              change.triangle);
    const Point center = space->ToCartesian({ball.r, ball.h, change.angle});
    const cc::collTri& touched = checker.GetTriangleByIndex(change.triangle);
    EXPECT_NEAR(cadcam::Distance(cadcam::ClosestPointOnTriangle3d(touched, center), center),
                3 + ball.widening, 1e-5);
  }
  // The blades have 10 faces of 20 triangles, so this index belongs to none of them.
  EXPECT_THROW(checker.GetTriangleByIndex(100000), misc::krException);
}

// The gap to it, or the depth in it, stays the same all the way.
TEST(krBallOnContourCollisionChecker, TurnsAlongFacesAcrossTheAxis) {
  constexpr double kRadius = 4, kWall = 5, kR = 40;
  const auto space =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
  Checker checker(space, kRadius);
  checker.AddMesh(MakeWasher(*space, kWall), 0);
  const std::clock_t start = std::clock();
  for (const double depth : {1e-5, 1e-4, 1e-2, 1.0}) {
    // The face's edge at the angle 0 lets go of it.
    const double half = std::sqrt(kRadius * kRadius - (kRadius - depth) * (kRadius - depth));
    EXPECT_NEAR(checker.MoveOutOfCollision({kR, kRadius - depth}, 4, false).angle, -std::asin(half / kR),
                1e-4)
        << depth;
    // Raised by depth, the ball passes over the face and meets only the wall, when its centre is 4
    // away from it: at 5 - asin(4 / 40) = 4.9.
    const auto touch = checker.FindCollisionStatusChange({kR, kRadius + depth}, 1, true);
    EXPECT_NEAR(touch.angle, kWall - std::asin(kRadius / kR), 1e-4) << depth;
  }
  // This turn ends above the face.
  EXPECT_EQ(checker.MoveOutOfCollision({kR, kRadius - 1e-5}, 4, false, Checker::NoTriangle, 3).triangle,
            Checker::NoTriangle);
  // std::clock counts processor time, so waiting for other programs doesn't use up the limit.
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

}  // namespace
