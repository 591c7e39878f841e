/*
 * Checks how ComposeNormalized joins one profile to another. A table of small cases compares the
 * resulting corner points, one test covers rings that can't be joined, and a random test builds
 * tools from simple parts and compares the area of the composite with one summed from the parts'
 * radii. The helpers from profilepoints.h build the profiles and catch the debug output.
 */
#include "cadcam/profiles/krrevolvedprofilecomposition.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/profiles/krrevolvedprofilevalidation.h"
#include "cadcam/profiles/tests/profilepoints.h"

namespace cadcam {
namespace {

using krRevolvedProfileComposition::ComposeNormalized;
using krRevolvedProfileValidation::IsSelfIntersecting;

// Closed and counter-clockwise from its lowest left corner, which is the start that a normalized
// ring needs.
std::vector<Point> MakeRing(double inner, double outer, double bottom, double top) {
  return {{inner, bottom}, {outer, bottom}, {outer, top}, {inner, top}, {inner, bottom}};
}

TEST(ComposeNormalized, JoinsTwoProfiles) {
  const std::vector<Point> shank{{0, 0}, {2, 0}, {2, 5}, {0, 5}};
  const std::vector<Point> holder{{0, 5}, {4, 5}, {4, 9}, {0, 9}};
  const std::vector<Point> raised{{0, 7}, {4, 7}, {4, 9}, {0, 9}};
  const std::vector<Point> deep{{0, 3}, {4, 3}, {4, 9}, {0, 9}};
  const std::vector<Point> joined{{0, 0}, {2, 0}, {2, 5}, {4, 5}, {4, 9}, {0, 9}};
  const std::vector<Point> withGap{{0, 0}, {2, 0}, {2, 5}, {0, 5}, {0, 7}, {4, 7}, {4, 9}, {0, 9}};
  // Several pairs appear in both orders, since the result mustn't depend on which profile is there
  // first. Where there is a gap, the expected profile runs along the axis from 5 to 7. The deep
  // profile is wider and reaches down to 3, so the step in the result moves from 5 to 3. The cases
  // with an empty partner run downwards and still have to come out upwards.
  const struct {
    const char* name;
    std::vector<Point> composite, other, expected;
  } cases[] = {
      {"one on the other", shank, holder, joined},
      {"one below the other", holder, shank, joined},
      {"with a gap", shank, raised, withGap},
      {"with a gap, from above", raised, shank, withGap},
      {"one into the other", shank, deep, {{0, 0}, {2, 0}, {2, 3}, {4, 3}, {4, 9}, {0, 9}}},
      {"one inside the other", deep, {{0, 4}, {1, 4}, {1, 6}, {0, 6}}, deep},
      {"a ring on a shank",
       shank,
       MakeRing(1, 4, 5, 9),
       {{0, 0}, {2, 0}, {2, 5}, {4, 5}, {4, 9}, {1, 9}, {1, 5}, {0, 5}}},
      {"onto nothing", {}, {{0, 5}, {2, 5}, {2, 0}, {0, 0}}, shank},
      {"nothing added", {{0, 5}, {2, 5}, {2, 0}, {0, 0}}, {}, shank},
  };
  for (const auto& test : cases) {
    const DebugOutputCatcher quiet;
    Contour composite = MakeProfile(test.composite);
    const Contour other = MakeProfile(test.other);
    EXPECT_TRUE(ComposeNormalized(composite, other, kProfileTolerance)) << test.name;
    EXPECT_EQ(GetJoints(composite), test.expected) << test.name;
    // The profile that is added must stay as it was.
    EXPECT_EQ(GetJoints(other), test.other) << test.name;
  }
}

TEST(ComposeNormalized, GivesBothWhenTheyCannotBeJoined) {
  // The rings span the radii 3 to 4 and 1 to 2, and the heights of the second lie within those of
  // the first, so they have nothing in common to join at. The composite then holds the four lines
  // of each, beginning with the inner ring.
  Contour composite = MakeProfile(MakeRing(3, 4, 0, 9));
  DebugOutputCatcher debug;
  EXPECT_FALSE(ComposeNormalized(composite, MakeProfile(MakeRing(1, 2, 3, 5)), kProfileTolerance));
  EXPECT_EQ(composite.GetElements().size(), 8u);
  EXPECT_EQ(composite.GetStartPoint(), Point(1, 3));
  EXPECT_EQ(
      debug.output,
      L"cadcam::krRevolvedProfileComposition::AddToCompositeProfile:\tWarning: horizontal non-overlapping "
      L"profiles could not be connected !!\n");
}

// A part of a tool: its radius at a height, and its profile.
struct Part {
  enum Kind { Cylinder, Cone, Ball } kind;
  double bottom, size;  // twice the size is the height

  // Must describe the same shape as GetProfile, as the area test compares the two. The cone widens
  // by 1 for each unit of height, up to a radius of twice the size. For a ball of size 2, at 1
  // above its bottom, the radius is sqrt(1 * 3), about 1.73. Outside the part it is 0.
  double GetRadius(double y) const {
    const double up = y - bottom;
    if (up <= 0 || up >= 2 * size) return 0;
    return kind == Cylinder ? size : kind == Cone ? up : std::sqrt(up * (2 * size - up));
  }
  Contour GetProfile() const {
    const double top = bottom + 2 * size;
    if (kind == Cylinder) return MakeProfile({{0, bottom}, {size, bottom}, {size, top}, {0, top}});
    if (kind == Cone) return MakeProfile({{0, bottom}, {2 * size, top}, {0, top}});
    Contour ball;
    ball.AddGeometry(MakeAutoPointer<Arc>(Point(0, bottom + size), Point(0, bottom), Point(0, top), false));
    return ball;
  }
};

// The profile of several parts reaches out as far as the widest of them at each height.
TEST(ComposeNormalized, CoversAllParts) {
  // The fixed seed lets a failing round be repeated.
  std::mt19937 random(29);
  std::uniform_real_distribution<double> height(0, 10), size(0.3, 3);
  for (int round = 0; round < 200; ++round) {
    const DebugOutputCatcher quiet;
    std::vector<Part> parts;
    Contour composite;
    // Two to four parts, added one after the other, so that later ones meet a composite that is
    // already joined.
    for (size_t count = 2 + random() % 3; count > 0; --count) {
      parts.push_back({static_cast<Part::Kind>(random() % 3), height(random), size(random)});
      ASSERT_TRUE(ComposeNormalized(composite, parts.back().GetProfile(), kProfileTolerance)) << round;
    }
    constexpr double kStep = 1e-3;
    double area = 0;
    // Sums strips, each measured at its middle. No part reaches above 10 + 2 * 3 = 16. A gap
    // between parts has radius 0 and adds nothing, just as the run along the axis encloses
    // nothing.
    for (double y = kStep / 2; y < 16; y += kStep) {
      double radius = 0;
      for (const Part& part : parts) radius = std::max(radius, part.GetRadius(y));
      area += radius * kStep;
    }
    ASSERT_FALSE(IsSelfIntersecting(composite)) << round;
    ASSERT_EQ(composite.GetStartPoint().x, 0) << round;
    ASSERT_EQ(composite.GetEndPoint().x, 0) << round;
    ASSERT_NEAR(GetContourSignedArea(composite.GetElements()), area, 0.01) << round;
  }
}

}  // namespace
}  // namespace cadcam
