/*
 * Drops and moves a simple ball-ended tool against a torus and compares the results with heights
 * that follow from the geometry. The drops along z and along a ray have to agree with each other
 * and need a tool with an extender; GetCheckInfoAlongVector and MoveAlongVector work without one.
 */
#include "collision/checking/krmovecolltool.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/mesh/tests/testmeshes.h"

namespace cc {
namespace {

using Mesh = cadcam::krTMesh<double>;

// Stands in the results of a drop wherever there is nothing to tell.
constexpr double kNone = -1e308;

// A torus of 40 and 15 mm around the z axis.
const CollOptMesh& GetTorus() {
  // Built on first use and then shared by the tests, as the mesh is fine and isn't changed.
  static const CollOptMesh mesh(nullptr,
                                {misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(400, 300, 40, 15))});
  return mesh;
}

// A ball of 5 mm with a shank of 20 mm.
krCollTool MakeTool(double extenderLength) {
  std::array<std::vector<krCollPrimitive>, krCollTool::PartCount> parts;
  // The ball reaches from 0 to 10 with its centre at 5. The shank starts there, where the ball is
  // widest, and ends at 25, where the extender goes on.
  parts[krCollTool::CuttingPart].emplace_back(krCollPiece{krCollSphere{5}, 0});
  parts[krCollTool::CuttingPart].emplace_back(krCollPiece{krCollCylinder{5, 20}, 5});
  if (extenderLength > 0) {
    parts[krCollTool::Extender].emplace_back(krCollPiece{krCollCylinder{5, extenderLength}, 25});
  }
  return {parts, std::hypot(10, 10, 25), 5};
}

double GetHeightOverTorus(double x) {
  // The centres of ball and tube are 5 + 15 = 20 apart, and the tip is 5 below the ball's centre.
  // At x = 40 this gives 15, at x = 30 about 12.32. It holds for x from 20 to 60.
  return std::sqrt(20 * 20 - (x - 40) * (x - 40)) - 5;
}

TEST(MoveCollTool, StandsOnTheTorusWhereverItComesFrom) {
  const krCollTool tool = MakeTool(100);
  for (const double x : {21.0, 30.0, 40.0, 55.0}) {
    SCOPED_TRACE(x);
    const double height = GetHeightOverTorus(x);
    const krDrop2d flat = DropTool2d(GetTorus(), tool, {x, 0});
    EXPECT_FALSE(flat.isFree);
    EXPECT_NEAR(flat.height, height, 0.01);
    // The contact lies on the line between both centres, 15 of the 20 away from the tube's.
    EXPECT_NEAR(flat.contact.z, (height + 5) * 15 / 20, 0.1);

    // The length of the ray doesn't matter, nor where it starts.
    for (const krRay& ray : {krRay{{x, 0, 0}, {0, 0, 1}}, krRay{{x, 0, 500}, {0, 0, 0.01}}}) {
      const krDrop drop = DropTool3d(GetTorus(), tool, ray);
      EXPECT_FALSE(drop.isFree);
      EXPECT_LT(Distance(drop.tool, krPoint(x, 0, flat.height)), 1e-6);
      EXPECT_LT(Distance(drop.contact, flat.contact), 1e-3);
      const krDrop fromAbove = GetCheckInfoAlongVector(GetTorus(), MakeTool(0), ray);
      EXPECT_FALSE(fromAbove.isFree);
      EXPECT_LT(Distance(fromAbove.tool, drop.tool), 1e-6);
      // This call finds the same place but doesn't fill in the contact.
      EXPECT_EQ(fromAbove.contact.x, kNone);
    }
  }
  // Lying on its side, against the outermost circle.
  EXPECT_LT(Distance(DropTool3d(GetTorus(), tool, {{0, 0, 0}, {1, 0, 0}}).tool, krPoint(55, 0, 0)), 0.01);
}

TEST(MoveCollTool, MeetsNothingBesideThePart) {
  const krCollTool tool = MakeTool(100);
  const krDrop2d flat = DropTool2d(GetTorus(), tool, {0, 0});
  EXPECT_TRUE(flat.isFree);
  EXPECT_EQ(flat.height, kNone);
  // In turn through the hole, which is 25 wide from the axis, 15 outside the torus, and far away.
  for (const double x : {0.0, 70.0, 500.0}) {
    const krRay ray{{x, 0, 0}, {0, 0, 1}};
    EXPECT_TRUE(DropTool3d(GetTorus(), tool, ray).isFree);
    EXPECT_TRUE(GetCheckInfoAlongVector(GetTorus(), tool, ray).isFree);
  }
  EXPECT_EQ(DropTool3d(GetTorus(), tool, {{500, 0, 0}, {0, 0, 1}}).tool, krPoint(kNone, kNone, kNone));
}

TEST(MoveCollTool, DropsNeedAnExtender) {
  // Gives 0 if nothing is thrown.
  const auto getCode = [](const auto& drop) {
    try {
      drop();
    } catch (const misc::krException& exception) {
      return exception.GetErrorCode();
    }
    return 0u;
  };
  const krCollTool tool = MakeTool(0);
  EXPECT_EQ(getCode([&] { DropTool3d(GetTorus(), tool, {{0, 0, 0}, {0, 0, 1}}); }), 5051u);
  EXPECT_EQ(getCode([&] { DropTool2d(GetTorus(), tool, {0, 0}); }), 5400u);
}

TEST(MoveCollTool, TravelsUpToTheContact) {
  const krCollTool tool = MakeTool(0);
  // Measured with an extender, which the drop needs; ball and shank are the same as those of the
  // moved tool.
  const double height = DropTool2d(GetTorus(), MakeTool(100), {40, 0}).height;
  const auto travel = [&](double above, const krPoint& direction) {
    return MoveAlongVector(GetTorus(), tool, {{40, 0, height + above}, {0, 0, 1}, {1, 0, 0}}, direction, 50);
  };
  const krMoveResult down = travel(3, {0, 0, -2});
  EXPECT_FALSE(down.isFree);
  // The distance is in millimetres, not in lengths of the direction, which is 2 here.
  EXPECT_NEAR(down.distance, 3, 1e-6);
  EXPECT_TRUE(travel(3, {0, 0, 1}).isFree);
  // A free move reports this huge distance.
  EXPECT_EQ(travel(3, {0, 0, 1}).distance, 1e308);
  // In the part: back against the direction.
  const krMoveResult inside = travel(-2, {0, 0, -1});
  EXPECT_FALSE(inside.isFree);
  EXPECT_NEAR(inside.distance, -2, 1e-6);
  // Standing on it.
  const krMoveResult standing = travel(0, {0, 0, -1});
  EXPECT_FALSE(standing.isFree);
  EXPECT_NEAR(standing.distance, 0, 1e-6);
  // Touching stops a move into the part, but not one away from it.
  EXPECT_TRUE(travel(0, {0, 0, 1}).isFree);
}

}  // namespace
}  // namespace cc
