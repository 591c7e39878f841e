/*
 * Checks that TurnBodiesOutwards makes closed bodies look outwards, keeps cavities as cavities and
 * leaves open parts alone. MakeBlock builds boxes that look either way, and the cases join them
 * into one mesh. A block that ends up the wrong way round subtracts its volume from the total
 * instead of adding it.
 */
#include "meshtools/turnbodiesoutwards.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "meshtools/orientmesh.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;

Mesh MakeBlock(const Point& low, const Point& high, bool facesInwards) {
  constexpr uint32_t kSides[][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                                    {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
  std::vector<Point> points;
  // Bit 0 of a corner's number picks x, bit 1 y and bit 2 z, so corner 5 is high in x and z. The
  // sides list their corners counter-clockwise as seen from outside.
  for (int i = 0; i < 8; ++i)
    points.emplace_back(i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z);
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const auto& [a, b, c, d] : kSides) {
    triangles.emplace_back(a, facesInwards ? c : b, facesInwards ? b : c);
    triangles.emplace_back(a, facesInwards ? d : c, facesInwards ? c : d);
  }
  return Mesh(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric);
}

// The volume of all bodies, less their cavities, tells which of them were turned.
TEST(TurnBodiesOutwards, KeepsCavitiesAndOpenParts) {
  const auto block = [](double size, bool facesInwards, const Point& middle = {}) {
    return MakeBlock(middle - Point(size, size, size) / 2, middle + Point(size, size, size) / 2,
                     facesInwards);
  };
  const auto hollow = [&](bool facesInwards) {
    Mesh mesh = block(10, facesInwards);
    mesh.Append(block(6, !facesInwards));
    mesh.Append(block(2, facesInwards));  // lies loose in the cavity
    return mesh;
  };
  // The hollow cases give 1000 - 216 + 8 = 792. Blocks that run through each other count their
  // overlap twice: 1000 + 512.
  const struct {
    const char* name;
    std::vector<Mesh> meshes;
    double volume;
  } cases[] = {
      {"outwards", {block(10, false)}, 1000},
      {"inwards", {block(10, true)}, 1000},
      {"one of two", {block(10, false), block(4, true, {20, 0, 0})}, 1064},
      {"far away", {block(10, true, {1e5, 1e5, 1e5})}, 1000},
      {"hollow", {hollow(false)}, 792},
      {"hollow, inwards", {hollow(true)}, 792},
      {"through each other", {block(10, true), block(8, false, {2, 2, 2})}, 1512},
      {"share an edge", {block(10, false), block(10, true, {10, 10, 0})}, 2000},
      {"share a corner", {block(10, false), block(10, true, {10, 10, 10})}, 2000},
      {"share a side", {block(10, true), block(10, true, {10, 0, 0})}, 2000},
  };
  for (const auto& [name, meshes, volume] : cases) {
    SCOPED_TRACE(name);
    Mesh joined(measures::krUnitsFactory::Metric);
    for (const Mesh& mesh : meshes) joined.Append(mesh);
    EXPECT_NEAR(cadcam::test::Measure(TurnBodiesOutwards(MendMesh(joined))).volume, volume, 1e-3);
  }
  // Without one triangle the block is open, so it has to stay as it is, although it looks inwards.
  Mesh pocket = block(10, true);
  pocket.ChangeTriangles([](auto& triangles) { triangles.pop_back(); });
  EXPECT_EQ(TurnBodiesOutwards(pocket).GetTriangles(), std::as_const(pocket).GetTriangles());
}

}  // namespace
}  // namespace meshtools
