/*
 * Feeds hand-made outlines to ToNormedProfile and compares the joints of the result with the
 * expected ones. Results run from the bottom upwards, on the right of the axis, and each must also
 * pass IsNormalized.
 */
#include "cadcam/tools/krrevolvedprofilenormalization.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/tools/krrevolvedprofilevalidation.h"
#include "cadcam/tools/tests/profilepoints.h"
#include "platform/os/debugoutput.h"

namespace cadcam {
namespace {

using krRevolvedProfileNormalization::Normalize;
using krRevolvedProfileNormalization::ToNormedProfile;
using krRevolvedProfileValidation::IsNormalized;
using krRevolvedProfileValidation::IsSelfIntersecting;

// The row that is almost on the axis is off by 1e-6, below this, so its ends must land on the
// axis.
constexpr double kTolerance = 1e-5;

TEST(ToNormedProfile, TidiesLines) {
  // Joints inside a straight run go: (1, 1) lies between (0, 0) and (2, 2). Outlines that reach
  // the axis stay open there, while the ring, which doesn't, repeats its first point.
  const struct {
    const char* name;
    std::vector<Point> profile, expected;
  } cases[] = {
      {"clockwise with a line on the axis",
       {{0, 0}, {0, 5}, {3, 5}, {3, 0}, {0, 0}},
       {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"one line off the axis", {{2, 0}, {2, 4}}, {{0, 0}, {2, 0}, {2, 4}, {0, 4}}},
      {"already tidy", {{0, 0}, {3, 0}, {3, 5}, {0, 5}}, {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"downwards", {{0, 5}, {3, 5}, {3, 0}, {0, 0}}, {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"runs in pieces", {{0, 0}, {1, 1}, {2, 2}, {2, 3}, {2, 9}, {0, 9}}, {{0, 0}, {2, 2}, {2, 9}, {0, 9}}},
      {"a ring", {{3, 0}, {3, 5}, {2, 5}, {2, 0}, {3, 0}}, {{2, 0}, {3, 0}, {3, 5}, {2, 5}, {2, 0}}},
      {"both sides of the axis",
       {{-3, 0}, {3, 0}, {3, 5}, {-3, 5}, {-3, 0}},
       {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"there and back",
       {{0, 0}, {3, 0}, {3, 3}, {1, 3}, {3, 3}, {3, 5}, {0, 5}},
       {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"almost on the axis", {{1e-6, -1e-6}, {3, 0}, {3, 5}, {-1e-6, 5}}, {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"nothing", {}, {}},
  };
  for (const auto& test : cases) {
    const Contour normed = ToNormedProfile(MakeProfile(test.profile), kTolerance);
    EXPECT_EQ(GetJoints(normed), test.expected) << test.name;
    // The empty profile counts as normalized too.
    EXPECT_TRUE(IsNormalized(normed, kTolerance)) << test.name;
  }
}

}  // namespace
}  // namespace cadcam
