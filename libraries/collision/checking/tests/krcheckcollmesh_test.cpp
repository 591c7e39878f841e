/*
 * Asks collision checks about holders that are triangle meshes and compares the answers with ones
 * gained another way: from the same holder as a solid of revolution, from nearest points between
 * faces, or from plain arithmetic. A mill gets its holder, BuildCollTool turns it into a collision
 * tool, and this is put to a torus or a few triangles in positions, moves and retractions. Random
 * cases come from a fixed seed, and counters at the end of those tests demand that enough cases
 * reached the checks.
 */
#include "collision/checking/krcheckcollmesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/spatial/krnearestpoints.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/kropticdiamondtool.h"
#include "cadcam/toolshape/krtoolmeshcreator.h"
#include "collision/checking/krcolltoolbuilder.h"
#include "collision/checking/krmovecolltool.h"
#include "collision/checking/krretracttool.h"
#include "mathdef/krframe3d.h"
#include "mathdef/tests/units.h"

namespace cc {
namespace {

using cadcam::krTool;
using measures::kMetric;
constexpr double kTolerance = 0.01;

krCollToolPartsSettings MakeSettings() {
  const krCollToolPartsSettings::Group group{{kMetric, kTolerance}, {}, true};
  return {group, group, group, group, {{kMetric, kTolerance}}};
}

// The holder begins 15 above the tip. MakeShell takes this height away again, and the 22 and the
// 30 in TheSolidOfRevolution build on it, so they have to be changed together.
cadcam::krEndMill MakeMill(const cadcam::krHolderDefinition& holder) {
  return cadcam::krEndMill({kMetric, 4, 10, 15, holder, cadcam::krArborDefinition(kMetric)});
}

// The mesh of the holder's surface, in the holder's own frame.
cadcam::krTMesh<double> MakeShell(const cadcam::krHolderDefinition& holder) {
  auto shell =
      cadcam::krToolMeshCreator::GetMesh(MakeMill(holder), {.tolerance = 0.005, .parts = cadcam::HolderPart});
  // The mesher gives the holder where it sits on the mill. Left there, it would be raised by 15 a
  // second time when MakeMillWithMesh mounts it.
  shell.ChangePoints([](auto& points) {
    for (krPoint& p : points) p.z -= 15;
  });
  return shell;
}

cadcam::krEndMill MakeMillWithMesh(const cadcam::krTMesh<double>& shell) {
  // Each call makes a mesh object of its own, so a tree that two tools share isn't found by the
  // address of this object.
  const auto copy = misc::MakeAutoPointer<cadcam::krTMesh<double>>(shell);
  return MakeMill(cadcam::krHolderDefinition(cadcam::krMeshSolidDefinition(copy)));
}

class RandomPoints {
 public:
  double Draw(double from, double to) { return std::uniform_real_distribution(from, to)(random_); }
  krPoint DrawPoint(double size) { return {Draw(-size, size), Draw(-size, size), Draw(-size, size)}; }

 private:
  std::mt19937 random_{7};
};

struct Ring {
  double radius;
  uint32_t facets;
};
class CheckCollMeshAgainst : public testing::TestWithParam<Ring> {};
// The holder can swallow the second one whole.
INSTANTIATE_TEST_SUITE_P(Rings, CheckCollMeshAgainst, testing::Values(Ring{20, 60}, Ring{1.5, 12}));

// A holder is as good as a mesh of itself.
TEST_P(CheckCollMeshAgainst, TheSolidOfRevolution) {
  const auto holder = cadcam::CreateHolderFromPoints({{3, 0}, {8, 5}, {8, 15}}, kMetric);
  const krCollTool exact = BuildCollTool(MakeMill(holder), MakeSettings(), {}),
                   meshed = BuildCollTool(MakeMillWithMesh(MakeShell(holder)), MakeSettings(), {});
  const auto holders = [](const krCollTool& tool) { return tool.GetPrimitives(krCollTool::Holder); };
  ASSERT_EQ(holders(meshed).size(), 1u);

  const auto [radius, facets] = GetParam();
  const CollOptMesh part(nullptr, {misc::MakeAutoPointer<cadcam::krTMesh<double>>(
                                      cadcam::test::MakeTorus(facets, facets / 2, radius, 0.3 * radius))});
  RandomPoints random;
  int colliding = 0, moving = 0, pushed = 0;
  for (int i = 0; i < 200; ++i) {
    SCOPED_TRACE(i);
    krStaticPos start(random.DrawPoint(10 + radius), random.DrawPoint(1), {1, 0, 0});
    // The drawn point is near the ring. With the tip 22 behind it the holder gets there, as it
    // reaches from 15 to 30 above the tip.
    start.point -= start.axis * 22;  // the middle of the holder
    const krStaticPos end(start.point + random.DrawPoint(20),
                          i % 2 ? start.axis : start.axis + random.DrawPoint(0.5), {1, 0, 0});
    const bool collides = CheckPosition(part, holders(exact), start);
    // The exact holder tells how deep it sits. The mesh lies a little beside it, so a contact that
    // a push of less than 0.05 ends could go either way and is left out.
    const auto retraction = Retract(part, holders(exact), start, {0, 0, 1});
    if (collides && retraction.distance < 0.05) continue;  // they touch at most
    EXPECT_EQ(CheckPosition(part, holders(meshed), start), collides);
    EXPECT_EQ(GetCollidingTriangles(part, holders(meshed), start).empty(), !collides);
    // Along a slanting contact a small distance between the surfaces becomes a longer push, hence
    // more room than the tolerance of 0.01.
    EXPECT_NEAR(Retract(part, holders(meshed), start, {0, 0, 1}).distance, retraction.distance, 0.1);
    pushed += retraction.distance > 0;
    colliding += collides;

    const krDynamicPos move(start, end);
    const std::vector<double> expected = GetCheckInfo(part, holders(exact), move);
    // About the longest path of a holder point, as the top lies 30 above the tip. It turns
    // fractions of the move into millimetres: a shift of 12 and a change of the axis by 0.1 make
    // 15, and 1.5 / way then allows 0.1 of the move.
    const double way = Distance(start.point, end.point) + 30 * Distance(start.axis, end.axis);
    const double free = GetCollisionFreeFraction(part, holders(exact), move);
    const double found = GetCollisionFreeFraction(part, holders(meshed), move);
    // A contact no deeper than the tolerance may be missed, and one that only grazes is found late.
    const bool isGrazing = expected.size() == 2 && (expected[1] - expected[0]) * way < 2;
    // With several contacts, a missed graze among them would shift the first begin or the last
    // end, so only moves with one clear contact or none are compared.
    if (isGrazing || expected.size() > 2) continue;
    EXPECT_NEAR(found, free, 1.5 / way);
    EXPECT_EQ(CheckMove(part, holders(meshed), move), free < 1);
    moving += free > 0 && free < 1;
    const std::vector<double> contacts = GetCheckInfo(part, holders(meshed), move);
    EXPECT_NEAR(contacts.empty() ? 0 : contacts.back(), expected.empty() ? 0 : expected.back(), 1.5 / way);
  }
  // Without these the test would also pass if the skips above left nothing to compare.
  EXPECT_GT(colliding, 20);
  EXPECT_GT(pushed, 20);
  EXPECT_GT(moving, 10);
}

// A host that puts the tool at the end of the free part of a move has it free. The flat holder also turns
// about the tool axis.
TEST(CheckCollMesh, MovesPassThePlacesThatTheyTell) {
  const auto holder = cadcam::CreateHolderFromPoints({{3, 0}, {8, 5}, {8, 15}}, kMetric);
  auto flat = MakeShell(holder);
  // The squeeze brings y from 8 down to 2 and leaves x, so the answer now depends on the reference
  // direction, too.
  flat.ChangePoints([](auto& points) {
    for (krPoint& p : points) p.y /= 4;
  });
  const CollOptMesh part(
      nullptr, {misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(60, 30, 30, 9))});
  for (const auto& mill : {MakeMill(holder), MakeMillWithMesh(flat)}) {
    const krCollTool tool = BuildCollTool(mill, MakeSettings(), {});
    const krCollPrimitives pieces = tool.GetPrimitives(krCollTool::Holder);
    RandomPoints random;
    int stopped = 0;
    for (int i = 0; i < 200; ++i) {
      SCOPED_TRACE(i);
      const auto draw = [&] {
        return krStaticPos(random.DrawPoint(40), random.DrawPoint(1), random.DrawPoint(1));
      };
      const krStaticPos start = draw(), end = draw();
      if (start.axis.Dot(end.axis) < 0.3) continue;
      const krDynamicPos move(start, end);
      const double free = GetCollisionFreeFraction(part, pieces, move);
      if (free == 0 || free == 1) continue;
      constexpr double kStep = 5e-4;  // some hundredths of a millimetre
      // The two places enclose the one told: a tool that is stopped too late fails the first
      // check, one stopped too early the second. On a path of 60 mm they are 0.03 mm before and
      // behind it.
      EXPECT_FALSE(CheckPosition(part, pieces, move.GetPositionAt(free - kStep)));
      EXPECT_TRUE(CheckPosition(part, pieces, move.GetPositionAt(free + kStep)));
      ++stopped;
    }
    EXPECT_GT(stopped, 10);
  }
}

// Down to a post beside the tool, which only one of two ways to turn a flat holder meets.
TEST(CheckCollMesh, MovesAlongVectorsAsItIsTurned) {
  const cadcam::krTMesh<double> plate({{-8, 0, 0}, {8, 0, 0}, {8, 0, 10}, {-8, 0, 10}},
                                      {{0, 1, 2}, {0, 2, 3}}, kMetric);
  const krCollTool tool = BuildCollTool(MakeMillWithMesh(plate), MakeSettings(), {});
  const cadcam::krTMesh<double> post({{-1, 6, -9}, {1, 6, -9}, {0, 6, 0}}, {{0, 1, 2}}, kMetric);
  const CollOptMesh part(nullptr, {misc::MakeAutoPointer<cadcam::krTMesh<double>>(post)});
  const auto move = [&](const krPoint& reference) {
    // The lower edge of the plate starts at 5 + 15 = 20, and the post ends at height 0, 6 beside
    // the axis. With the plate along x the way of 22 is free; along y it reaches out to 8 and
    // lands on the post after 20.
    return MoveAlongVector(part, tool, {{0, 0, 5}, {0, 0, 1}, reference}, {0, 0, -1}, 22);
  };
  EXPECT_TRUE(move({1, 0, 0}).isFree);
  EXPECT_FALSE(move({0, 1, 0}).isFree);
  EXPECT_NEAR(move({0, 1, 0}).distance, 20, 1e-4);
}

// Asked alone, a triangle counts as near up to the clearance: a hair within it, and not a hair beyond.
TEST(CheckCollMesh, TellsSingleTrianglesByAHair) {
  using cadcam::krTriangleCorners;
  RandomPoints random;
  int grazing = 0, inside = 0;
  for (int i = 0; i < 2000; ++i) {
    SCOPED_TRACE(i);
    const auto units = i % 2 ? kMetric : measures::kInch;
    const double mm = units == kMetric ? 1 : 1 / 25.4, clearance = i % 3 ? random.Draw(0, 2) * mm : 0;
    const auto box = cadcam::test::MakeBox({9 * mm, 12 * mm, 20 * mm}, units);
    const krCollPrimitive piece(CreateMeshPiece(box, 15 * mm, {units, kTolerance}, clearance));
    // The boxes of faces that lie across the axes are as far apart as the faces are.
    const bool isAligned = i % 5 < 2;
    const krPoint axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -1}};
    const krPoint axis = isAligned ? axes[i % 4] : random.DrawPoint(1), side = cadcam::GetPerpendicular(axis);
    const krStaticPos position(random.DrawPoint((i % 7 ? 10 : 1000) * mm), axis, side);
    const auto frame = cadcam::krFrame3d(position.point, axis, side).GetMatrix();

    // Some are as thin as a line.
    const double length = mm * std::pow(10, random.Draw(-3, 2)), width = i % 4 ? length : 1e-10 * mm;
    const krPoint start = position.point + position.axis * (25 * mm) + random.DrawPoint(25 * mm);
    const krPoint along = (isAligned ? side : random.DrawPoint(1)) * length;
    const krPoint across = isAligned ? position.axis.Cross(side) : random.DrawPoint(1);
    const krTriangleCorners triangle{start, start + along,
                                     start + along * random.Draw(0, 1) + across * width};

    // What is behind all faces of the box is inside.
    dt::krNearestPoints nearest{1e308, {}, {}};
    bool isInside = true;
    // The faces are put in place without the help of the piece: 15 mm up, as CreateMeshPiece was
    // told, then through the frame of the position. So the nearest points don't depend on what is
    // tested.
    for (const auto& [v, normals, normal] : box.GetTriangles()) {
      krTriangleCorners face{box.GetPoints()[v[0]], box.GetPoints()[v[1]], box.GetPoints()[v[2]]};
      for (krPoint* p : {&face.p0, &face.p1, &face.p2}) {
        p->z += 15 * mm;
        p->Transform(frame);
      }
      const auto points = dt::GetNearestPoints(face, triangle, 1e308);
      if (points.distance < nearest.distance) nearest = points;
      // Asking one corner is enough. A triangle that touches no face lies on one side of the
      // surface as a whole.
      isInside = isInside && (face.p1 - face.p0).Cross(face.p2 - face.p0).Dot(start - face.p0) < 0;
    }
    // If the triangle is inside, or the nearest points fall together, a shift along the line
    // between them can't set a wanted distance. Such a triangle simply has to count as near.
    if (isInside || nearest.distance < 1e-6) {
      EXPECT_TRUE(IsTouching({&piece, 1}, position, triangle));
      inside += isInside;
      continue;
    }
    const krPoint away = (nearest.b - nearest.a).Normalized();
    for (const double beyond : {-1e-3, -1e-9, 1e-9, 9e-8, 1.1e-7, 1e-3}) {
      // Box and triangle are convex, so a shift along the line of their nearest points changes the
      // distance by just as much. At a distance of 3 and a clearance of 1, -1e-3 shifts by -2.001
      // and leaves 0.999, which is near; 1e-3 leaves 1.001, which isn't.
      const krPoint way = away * (clearance + beyond - nearest.distance);
      const krTriangleCorners moved{triangle.p0 + way, triangle.p1 + way, triangle.p2 + way};
      EXPECT_EQ(IsTouching({&piece, 1}, position, moved), beyond < 0) << beyond;
      ++grazing;
    }
  }
  EXPECT_GT(grazing, 5000);
  EXPECT_GT(inside, 20);
}

// Building it takes longer than a layer's checks.
TEST(CheckCollMesh, GrownToolsShareTheTreeOfTheirHolder) {
  const auto getTree = [](const krCollTool& tool) {
    return tool.GetPrimitives(krCollTool::Holder)[0].GetPiece().As<krCollMesh>()->triangles;
  };
  krCollToolPartsSettings grown = MakeSettings();
  grown.holder.offsets = {0.1, 0.1, 0.1};
  const auto shell = MakeShell(cadcam::CreateCylindricalHolder(20, 10, kMetric));
  const krCollTool tool = BuildCollTool(MakeMillWithMesh(shell), MakeSettings(), {});
  EXPECT_EQ(getTree(BuildCollTool(MakeMillWithMesh(shell), grown, {})).Get(), getTree(tool).Get());
  // A hair wider is another mesh. With the tree of the first one its surface would be in the wrong
  // place, if only by 5e-10.
  const auto wider = MakeShell(cadcam::CreateCylindricalHolder(20 + 1e-9, 10, kMetric));
  const krCollTool other = BuildCollTool(MakeMillWithMesh(wider), MakeSettings(), {});
  EXPECT_NE(getTree(other).Get(), getTree(tool).Get());
  EXPECT_EQ(getTree(other)->GetBoundingBox().max.x, wider.GetBoundingBox().max.x);
}

// Three clamps: one lies inside the holder, one outside, and one sticks out of it.
TEST(CheckCollMesh, TouchesWhatLiesInside) {
  std::vector<CollOptMesh::Mesh> clamps;
  // The holder has a radius of 10, a clamp one of 2. At 0 it stays within, at 13 it begins at 11,
  // and at 10 it spans 8 to 12.
  for (const double x : {0.0, 13.0, 10.0}) {
    cadcam::krTMesh<double> clamp = cadcam::test::MakeSoup(cadcam::test::MakeTorus(12, 6, 1.5, 0.5));
    clamp.ChangePoints([&](auto& points) {
      for (krPoint& p : points) p += krPoint(x, 0, 20);
    });
    clamps.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(clamp));
  }
  const CollOptMesh part(nullptr, clamps);
  // The triangles stay in the order of the meshes, so index / each names the clamp. That needs all
  // three to keep the same number of triangles.
  const size_t each = part.GetTriangles().size() / 3;

  const auto holder = cadcam::CreateCylindricalHolder(20, 10, kMetric);
  const cadcam::krTMesh<double> shell = MakeShell(holder);
  auto wall = shell.GetTriangles();
  // The lids face up and down, the wall sideways. Without lids the mesh is open at both ends and
  // encloses nothing, so the clamp within it isn't touched.
  std::erase_if(wall, [](const auto& triangle) { return std::abs(triangle.normal.z) > 0.5; });
  const cadcam::krTMesh<double> pipe(shell.GetPoints(), wall, kMetric);
  struct Case {
    const char* name;
    cadcam::krEndMill mill;
    size_t inside;  // of the first clamp's triangles
  };
  for (const Case& c :
       {Case{"solid of revolution", MakeMill(holder), each}, Case{"mesh", MakeMillWithMesh(shell), each},
        Case{"pipe", MakeMillWithMesh(pipe), 0}}) {
    SCOPED_TRACE(c.name);
    const krCollTool tool = BuildCollTool(c.mill, MakeSettings(), {});
    const krCollPrimitives pieces = tool.GetPrimitives(krCollTool::Holder);
    const krStaticPos position({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
    const std::vector<uint32_t> touched = GetCollidingTriangles(part, pieces, position);
    size_t counts[3] = {};
    for (const uint32_t triangle : touched) ++counts[triangle / each];
    EXPECT_EQ(counts[0], c.inside);
    EXPECT_EQ(counts[1], 0u);
    EXPECT_GT(counts[2], 0u);
    EXPECT_LT(counts[2], each);
    // Of the third one the surface that the holder's own surface touches is enough.
    for (uint32_t i = 0; i < 2 * each; ++i) {
      EXPECT_EQ(IsTouching(pieces, position, part.GetTriangles()[i]), i < c.inside);
    }
  }
}

// A plate below the tool. The insert is a mesh in two parts; grown, it keeps its distance.
TEST(CheckCollMesh, OpticDiamond) {
  const cadcam::krOpticDiamondTool diamond(cadcam::CreateCylindricalHolder(6, 10, kMetric),
                                           cadcam::krArborDefinition(kMetric), {.length = 8}, kMetric);
  const double tip =
      cadcam::krToolMeshCreator::GetMesh(diamond, {.tolerance = kTolerance}).GetBoundingBox().min.z;
  krCollToolPartsSettings settings = MakeSettings();
  const krCollTool tool = BuildCollTool(diamond, settings, {});
  settings.cutting.offsets = {0.1, 0.1, 0.1};
  const krCollTool grown = BuildCollTool(diamond, settings, {});

  const cadcam::krTMesh<double> plate({{-9, -9, 0}, {9, -9, 0}, {0, 20, 0}}, {{0, 1, 2}}, kMetric);
  const CollOptMesh part(nullptr, {misc::MakeAutoPointer<cadcam::krTMesh<double>>(plate)});
  // Heights are those of the lowest point of the tool, wherever its own zero is.
  const auto at = [&](double height) { return krStaticPos({0, 0, height - tip}, {0, 0, 1}, {1, 0, 0}); };
  // The plate has no thickness, so just the part that it crosses collides: at -4 the insert is
  // already below it, and at -9 the shoulder, too.
  EXPECT_EQ(CheckPositionParts(part, tool, at(0.01)), 0u);
  EXPECT_EQ(CheckPositionParts(part, tool, at(-0.01)), 1u << krCollTool::CuttingPart);
  EXPECT_EQ(CheckPositionParts(part, tool, at(-4)), 1u << krCollTool::Shoulder);
  EXPECT_EQ(CheckPositionParts(part, tool, at(-9)), 1u << krCollTool::Holder);
  EXPECT_TRUE(CheckPosition(part, grown.GetPrimitives(), at(0.09)));
  EXPECT_FALSE(CheckPosition(part, grown.GetPrimitives(), at(0.11)));
  const auto landing = MoveAlongVector(part, tool, at(5), {0, 0, -1}, 10);
  EXPECT_FALSE(landing.isFree);
  EXPECT_NEAR(landing.distance, 5, 1e-4);
}

}  // namespace
}  // namespace cc
