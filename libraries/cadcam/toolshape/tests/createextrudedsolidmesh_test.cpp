/*
 * Checks meshes of extruded solids by volume, closedness and bounding box, for outlines that are
 * grown, shrunk, split or used up. A table gives each solid with its offset and expected volume,
 * and each row is meshed for three values of the plane argument, which mustn't change the result.
 */
#include "cadcam/toolshape/createextrudedsolidmesh.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"

namespace cadcam {
namespace {

using Solid = krExtrudedSolidDefinition;
using PolyLine = kr2dPolyLine<double>;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

Solid MakeSolid(const PolyLine& outline, double base, const krTPoint3d<double>& way) {
  return Solid({.contours = {kr2dContour<double>(outline)}, .planeOffset = base}, way, kMetric);
}

const PolyLine kSquare{{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}};
const PolyLine kClockwise{{0, 0}, {0, 2}, {2, 2}, {2, 0}, {0, 0}};
// Two squares with a bridge, which a shrink takes away.
const PolyLine kBarbell{{0, 0}, {4, 0}, {4, 1.5}, {6, 1.5}, {6, 0}, {10, 0}, {10, 4},
                        {6, 4}, {6, 2}, {4, 2},   {4, 4},   {0, 4}, {0, 0}};

// It is 4 wide: a shrink of 1.9998 leaves a strip only 0.0004 wide, which counts as nothing.
const PolyLine kBar{{0, 0}, {10, 0}, {10, 4}, {0, 4}, {0, 0}};
// A hole that the outline reaches by a line, and leaves by the same one.
const PolyLine kBridgedRing{{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 0}, {2, 2},
                            {2, 8}, {8, 8},  {8, 2},   {2, 2},  {0, 0}};

// A closed mesh with outward normals has a positive volume.
TEST(CreateExtrudedSolidMesh, EnclosesTheOffsetSolid) {
  const double corner = 0.25 * M_PI;  // of the four corners, rounded with a radius of 0.5
  // Growing by 0.5 adds four strips of 2 by 0.5 and the corners to the square, and 0.5 to both
  // ends of the height: (4 + 4 + 0.785) * 4 = 35.14. The shrunk barbell keeps two squares of 3 by
  // 3 with a height of 2, so 36.
  const struct {
    const char* name;
    Solid solid;
    double offset, volume;
    // False for the ring that touches itself along its bridge; grown by 0.5, it overlaps there and
    // has to be closed again.
    bool isManifold = true;
  } cases[] = {
      {"square", MakeSolid(kSquare, 0, {0, 0, 3}), 0, 12},
      {"open outline", MakeSolid({{0, 0}, {2, 0}, {2, 2}, {0, 2}}, 0, {0, 0, 3}), 0, 12},
      {"clockwise", MakeSolid(kClockwise, 0, {0, 0, 3}), 0, 12},
      {"downwards", MakeSolid(kSquare, 1, {0, 0, -3}), 0, 12},
      {"slanted", MakeSolid(kSquare, 0, {0.5, 0, 3}), 0, 12},
      {"grown", MakeSolid(kSquare, 0, {0, 0, 3}), 0.5, (4 + 4 + corner) * 4},
      {"shrunk", MakeSolid(kSquare, 0, {0, 0, 3}), -0.5, 2},
      {"shrunk into two", MakeSolid(kBarbell, 0, {0, 0, 3}), -0.5, 2 * 9 * 2},
      {"nothing left", MakeSolid(kSquare, 0, {0, 0, 3}), -1.5, 0},
      {"almost nothing left", MakeSolid(kBar, 0, {0, 0, 10}), -1.9998, 0},
      {"a sliver", MakeSolid({{0, 0}, {10, 0}, {10, 0.0005}, {0, 0.0005}, {0, 0}}, 0, {0, 0, 3}), 0, 0},
      {"a ring with a bridge", MakeSolid(kBridgedRing, 0, {0, 0, 3}), 0, (100 - 36) * 3, false},
      {"a grown ring with a bridge", MakeSolid(kBridgedRing, 0, {0, 0, 3}), 0.5,
       (11 * 11 - 1 + corner - 25) * 4},
  };
  for (const auto& c : cases) {
    for (const int plane : {0, 1, 2}) {
      const auto mesh = CreateExtrudedSolidMesh(c.solid, c.offset, 1e-5, plane);
      const test::MeshMeasures measures = test::Measure(*mesh);
      EXPECT_NEAR(measures.volume, c.volume, 0.1) << c.name << plane;
      EXPECT_EQ(measures.closed, c.isManifold) << c.name << plane;
    }
  }
}

TEST(CreateExtrudedSolidMesh, LeavesNothingButFacesOfALowSolid) {
  // Pulling both ends in by 0.5 would turn a height of 0.5 inside out, so they meet in the middle,
  // at 4 + 0.25. The outline still shrinks, from 0 to 2 down to 0.5 to 1.5.
  const auto mesh = CreateExtrudedSolidMesh(MakeSolid(kSquare, 4, {0, 0, 0.5}), -0.5, 1e-5, 0);
  const auto box = std::as_const(*mesh).GetBoundingBox();
  EXPECT_LT(Distance(box.min, {0.5, 0.5, 4.25}), 1e-12);
  EXPECT_LT(Distance(box.max, {1.5, 1.5, 4.25}), 1e-12);
  EXPECT_EQ(CreateExtrudedSolidMesh(Solid(kMetric), 1, 0.1, 0)->GetNumberOfTriangles(), 0);
}

}  // namespace
}  // namespace cadcam
