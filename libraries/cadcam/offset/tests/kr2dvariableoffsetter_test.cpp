/*
 * Offsets small outlines with known geometry and compares length, bounding box and validity with
 * values that follow from it. Outlines run counterclockwise, so the right side is outside and the
 * left side inside. Offset takes one distance for the lowest and one for the highest point, and
 * heights between get a share in proportion. Equal distances therefore give an even offset, and
 * unequal ones a skewed one.
 */
#include "cadcam/offset/kr2dvariableoffsetter.h"

#include <gtest/gtest.h>

#include "cadcam/planar/kr2dcutter.h"

namespace intersect {
namespace {

using namespace cadcam;
using PolyLine = kr2dPolyLine<double>;
using Side = kr2dVariableOffsetter::Side;
using Box = kr2dBoundingBox<double>;

const PolyLine kSquare{{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}};
// The extra point lies about 1.4e-6 beyond the corner, and the result must still match the plain
// square to 1e-9.
const PolyLine kSquareWithStepBack{{0, 0}, {2, 0}, {2, 2}, {2 + 1e-6, 2 - 1e-6}, {0, 2}, {0, 0}};
const PolyLine kAngle{{0, 0}, {4, 0}, {4, 1}, {1, 1}, {1, 4}, {0, 4}, {0, 0}};
const PolyLine kKite{{0, 0}, {3, 1}, {0, 4}, {-1, 1}, {0, 0}};

TEST(VariableOffsetter, MovesEvenly) {
  const struct {
    const char* name;
    PolyLine outline;
    Side side;
    // Outer corners add a quarter arc and inner ones take the distance off both sides: the angle
    // at 0.5 gives 16 - 2 * 0.5 + 5 * 0.25 * pi.
    double offset, length;
    Box box;
  } cases[] = {
      {"square outwards", kSquare, Side::Right, 0.5, 8 + M_PI, {{-0.5, -0.5}, {2.5, 2.5}}},
      {"step back at a corner", kSquareWithStepBack, Side::Right, 0.5, 8 + M_PI, {{-0.5, -0.5}, {2.5, 2.5}}},
      {"square inwards", kSquare, Side::Left, -0.5, 4, {{0.5, 0.5}, {1.5, 1.5}}},
      {"square inwards beyond its middle", kSquare, Side::Left, -1.5, 0, {}},
      {"angle outwards", kAngle, Side::Right, 0.5, 15 + 1.25 * M_PI, {{-0.5, -0.5}, {4.5, 4.5}}},
      {"angle inwards", kAngle, Side::Left, -0.25, 14 - 0.5 + M_PI / 8, {{0.25, 0.25}, {3.75, 3.75}}},
      {"open line", {{0, 0}, {2, 0}, {2, 2}}, Side::Right, 0.5, 4 + M_PI / 4, {{0, -0.5}, {2.5, 2}}},
      {"open line leftwards", {{0, 0}, {2, 0}, {2, 2}}, Side::Left, -0.5, 3, {{0, 0.5}, {1.5, 2}}},
      {"level line", {{0, 1}, {2, 1}}, Side::Right, 0.5, 2, {{0, 0.5}, {2, 0.5}}},
  };
  for (const auto& c : cases) {
    const auto result = kr2dVariableOffsetter(c.side).Offset(c.outline, c.offset, c.offset, c.offset >= 0);
    EXPECT_NEAR(result.GetLength(), c.length, 1e-9) << c.name;
    // An outline that vanishes has no box to compare.
    if (c.length == 0) continue;
    const Box box = result.GetBoundingBox();
    EXPECT_LT(Distance(box.min, c.box.min) + Distance(box.max, c.box.max), 1e-9) << c.name;
    EXPECT_TRUE(result.IsValid(1e-9)) << c.name;
  }
}

TEST(VariableOffsetter, GivesEachVertexItsOwnDistance) {
  // Out by 0 at the bottom and by 1 at the top, and in by as much.
  const auto out = kr2dVariableOffsetter(Side::Right).Offset(kKite, 0, 1, true);
  // The corner at height 1 of 4 moves by a quarter, from x = 3 to 3.25, and the top from 4 to 5.
  EXPECT_LT(Distance(out.GetBoundingBox().max, {3.25, 5}), 0.01);
  EXPECT_NEAR(out.GetBoundingBox().min.y, 0, 1e-12);
  const auto in = kr2dVariableOffsetter(Side::Left).Offset(kKite, 0, -0.5, false);
  EXPECT_NEAR(in.GetBoundingBox().min.y, 0, 1e-12);
  EXPECT_LT(in.GetBoundingBox().max.y, 3.5);
  // Only distances of the kept sign count.
  const auto half = kr2dVariableOffsetter(Side::Right).Offset(kSquare, -1, 0.5, true);
  // The -1 at the bottom counts as 0, so min.y stays 0 while the top moves by 0.5.
  EXPECT_EQ(half.GetBoundingBox(), Box({-0.5, 0}, {2.5, 2.5}));
}

TEST(VariableOffsetter, RefusesASinglePoint) {
  const kr2dVariableOffsetter offsetter(Side::Right);
  EXPECT_TRUE(offsetter.Offset(PolyLine(), 1, 1, true).GetElements().empty());
  EXPECT_THROW(offsetter.Offset({{1, 1}}, 1, 1, true), misc::krException);
  EXPECT_THROW(GetLineAngle({{1, 1}, {1, 1}}), misc::krException);
  // Angles are in degrees and count up from the x axis, so straight down is 270 and not -90.
  EXPECT_EQ(GetLineAngle({{0, 0}, {0, -2}}), 270);
}

}  // namespace
}  // namespace intersect
