/*
 * Compares the whole text that DumpSurfaces writes for one plate, once with a triangular loop and
 * once without any, and expects false for a file in a folder that doesn't exist.
 */
#include "nurbs/tessellation/dumpsurfaces.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

#include "misc/tests/scratchfolder.h"

namespace {

TEST(DumpSurfaces, WritesSurfacesAndLoops) {
  const ScratchFolder folder;
  // One weight of 2 and a v domain from 2 to 4 differ from their counterparts, so that mixing up
  // weights, or the knots of u and v, shows in the text.
  const kit::Surface plate{
      1, 1, 2, 2, {{0, 0, 0, 2}, {0, 3, 0, 1}, {5, 0, 0, 1}, {5, 3, 1.25, 1}}, {0, 0, 1, 1}, {2, 2, 4, 4}};
  ASSERT_TRUE(lattix::DumpSurfaces(folder.Path("dump.txt"),
                                   {{plate, {{{0, 2}, {1, 2}, {0.5, 3.5}}}}, {plate, {}}}, {0.01},
                                   lattix::TessellationKind::Joined));
  std::ifstream file(folder.At("dump.txt"));
  const std::string text(std::istreambuf_iterator<char>(file), {});
  const std::string surface =
      "  0  Number, Offset\n 1 1 2 2  p q n m\n 0 1 2 4  Umin Umax Vmin Vmax\n"
      "0  U[0]\n0  U[1]\n1  U[2]\n1  U[3]\n2  V[0]\n2  V[1]\n4  V[2]\n4  V[3]\n"
      "2  w\n1  w\n1  w\n1  w\n0 0 0  R\n0 3 0  R\n5 0 0  R\n5 3 1.25  R\n";
  EXPECT_EQ(text,
            ":HEADER\n0.01  Tolerance\nc  VtxOpt\n:SURFACE 0" + surface +
                "1  Bounds number\n:BOUND LOOP   Srf: 0  Bnd: 0\n0 - polyline\n3\n0  2\n1  2\n0.5  3.5\n"
                ":SURFACE 1" +
                surface + "0  Bounds number\n");
  EXPECT_FALSE(
      lattix::DumpSurfaces(folder.Path("missing/dump.txt"), {}, {0.01}, lattix::TessellationKind::Single));
}

}  // namespace
