/*
 * Checks the normalization of half-profiles together with the validation that recognizes its
 * result. Tables of point lists give input and expected corners, and random tests shuffle or pile
 * up items to try order, gaps and running time. MergeSegments is also tested on its own, for
 * spikes and for fine curves. Catchers for the debug output keep the tests quiet or let them
 * compare the warnings.
 */
#include "cadcam/profiles/krrevolvedprofilenormalization.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/profiles/krrevolvedprofilevalidation.h"
#include "cadcam/profiles/tests/profilepoints.h"

namespace cadcam {
namespace {

using krRevolvedProfileNormalization::MergeSegments;
using krRevolvedProfileNormalization::Normalize;
using krRevolvedProfileNormalization::ToNormedProfile;
using krRevolvedProfileValidation::IsNormalized;
using krRevolvedProfileValidation::IsSelfIntersecting;

TEST(ToNormedProfile, TidiesLines) {
  // The expected profiles run counter-clockwise: bodies go up from axis to axis, and rings start
  // at their lowest left corner. Ends off the axis are led to it at their own height. The line
  // from (3,3) to (1,3) and back vanishes because it stays within the body, but the one out to
  // radius 9 is kept, as it widens the body there. Profiles on the axis or no wider than the
  // tolerance leave nothing.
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
      {"downwards off the axis",
       {{1, 5}, {3, 5}, {3, 7}, {4, 7}, {4, 0}},
       {{0, 0}, {4, 0}, {4, 7}, {3, 7}, {3, 5}, {0, 5}}},
      {"straight runs in pieces",
       {{0, 0}, {1, 1}, {2, 2}, {2, 3}, {2, 9}, {0, 9}},
       {{0, 0}, {2, 2}, {2, 9}, {0, 9}}},
      {"a ring", {{3, 0}, {3, 5}, {2, 5}, {2, 0}, {3, 0}}, {{2, 0}, {3, 0}, {3, 5}, {2, 5}, {2, 0}}},
      {"a ring from the middle of a side",
       {{3, 2}, {3, 5}, {2, 5}, {2, 0}, {3, 0}, {3, 2}},
       {{2, 0}, {3, 0}, {3, 5}, {2, 5}, {2, 0}}},
      {"a body from the middle of a side",
       {{3, 2}, {3, 5}, {0, 5}, {0, 0}, {3, 0}, {3, 2}},
       {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"a ring that is open in a side",
       {{5, 0}, {9, 0}, {9, 5}, {2, 5}, {2, 0}, {4, 0}},
       {{2, 0}, {9, 0}, {9, 5}, {2, 5}, {2, 0}}},
      {"both sides of the axis",
       {{-3, 0}, {3, 0}, {3, 5}, {-3, 5}, {-3, 0}},
       {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"there and back",
       {{0, 0}, {3, 0}, {3, 3}, {1, 3}, {3, 3}, {3, 5}, {0, 5}},
       {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"a disc without height",
       {{0, 2}, {5, 2}, {5, 4}, {3, 4}, {9, 4}, {3, 4}, {3, 6}, {0, 6}},
       {{0, 2}, {5, 2}, {5, 4}, {9, 4}, {3, 4}, {3, 6}, {0, 6}}},
      {"almost on the axis", {{1e-6, -1e-6}, {3, 0}, {3, 5}, {-1e-6, 5}}, {{0, 0}, {3, 0}, {3, 5}, {0, 5}}},
      {"on the axis", {{0, 0}, {0, 5}}, {}},
      {"no wider than the tolerance", {{1e-5, 1e-5}, {0, 1e-5}, {1e-5, 0}, {0, 1e-5}, {1e-5, 1e-5}}, {}},
      {"nothing", {}, {}},
  };
  for (const auto& test : cases) {
    const DebugOutputCatcher quiet;
    const Contour normed = ToNormedProfile(MakeProfile(test.profile), kProfileTolerance);
    EXPECT_EQ(GetJoints(normed), test.expected) << test.name;
  }
}

// Items in any order and direction, with gaps, are the same profile.
TEST(ToNormedProfile, PutsItemsInOrder) {
  // A closed ring with an arc on top: two lines, the arc round (5,3), and the line back down to
  // the start.
  Contour ring = MakeProfile({{4, 0}, {6, 0}, {6, 3}});
  ring.AddGeometry(MakeAutoPointer<Arc>(Point(5, 3), Point(6, 3), Point(4, 3), false));
  ring.AppendContour(MakeProfile({{4, 3}, {4, 0}}));
  std::mt19937 random(23);
  const DebugOutputCatcher quiet;
  // Each coordinate moves by at most 2e-6, so a gap is at most about 2.8e-6 wide and stays below
  // the tolerance of 1e-5.
  std::uniform_real_distribution<double> noise(-2e-6, 2e-6);
  for (const Contour& profile : {MakeBallMill(), ring}) {
    const double area = GetContourSignedArea(profile.GetElements());
    for (int round = 0; round < 200; ++round) {
      Contour shuffled = profile;
      for (const auto& element : shuffled.GetElements()) {
        if (const auto line = element.DynamicCast<Line>()) {
          line->SetStartPoint(line->GetStartPoint() + Point(noise(random), noise(random)));
        }
        // Reversing after the shift puts the gap at either end of a line.
        if (random() % 2) element->Reverse();
      }
      std::shuffle(shuffled.GetElements().begin(), shuffled.GetElements().end(), random);
      const Contour normed = ToNormedProfile(shuffled, kProfileTolerance);
      ASSERT_TRUE(IsNormalized(normed, kProfileTolerance)) << round;
      // An equal number of items shows that none was lost and that the tiny gaps weren't filled
      // with lines of their own.
      ASSERT_EQ(normed.GetElements().size(), profile.GetElements().size()) << round;
      ASSERT_NEAR(GetContourSignedArea(normed.GetElements()), area, 1e-3) << round;
    }
  }
}

TEST(ToNormedProfile, DissolvesNestedItemsAndPoints) {
  Contour profile;
  // The two points stand for corners and get a line between them. The gap from (3,0) to (3,1) is
  // filled as well and merges with the line up to (3,4), so (3,1) isn't among the expected
  // corners.
  profile.AddGeometry(MakeAutoPointer<kr2dPoint<double>>(Point(0, 0)));
  profile.AddGeometry(MakeAutoPointer<kr2dPoint<double>>(Point(3, 0)));
  profile.AddGeometry(MakeAutoPointer<kr2dPolyLine<double>>(std::vector<Point>{{3, 1}, {3, 4}, {2, 4}}));
  profile.AddGeometry(MakeAutoPointer<Contour>(MakeProfile({{2, 4}, {2, 6}, {0, 6}})));
  EXPECT_EQ(GetJoints(ToNormedProfile(profile, kProfileTolerance)),
            (std::vector<Point>{{0, 0}, {3, 0}, {3, 4}, {2, 4}, {2, 6}, {0, 6}}));
}

// Without limits to what is put together again, these heaps of rings take minutes.
TEST(Normalize, EndsForLooseRings) {
  std::mt19937 random(47);
  const auto draw = [&](double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(random);
  };
  for (const int count : {24, 90, 3000}) {
    Contour rings;
    for (int i = 0; i < count; ++i) {
      // The heights are drawn from a range that grows with the count, so the rings overlap about
      // as densely in a large heap as in a small one.
      const double x = draw(0, 5), y = draw(0, count), right = x + draw(1, 4), top = y + draw(1, 4);
      rings.AppendContour(MakeProfile({{x, y}, {right, y}, {right, top}, {x, top}, {x, y}}));
    }
    const DebugOutputCatcher debug;
    Normalize(rings, kProfileTolerance);
    // The heap needn't become a valid profile, so the result of Normalize isn't looked at. The
    // bound keeps the warnings from piling up even for 3000 rings, which are 12000 lines.
    EXPECT_LT(debug.output.size(), 200000u) << count;
  }
}

TEST(Normalize, ReportsWhatItCannotMend) {
  // The line from (1,5) to (7,1) crosses the side at radius 5 at a height of about 2.33.
  Contour knot = MakeProfile({{0, 0}, {5, 0}, {5, 5}, {1, 5}, {7, 1}, {7, 9}, {0, 9}});
  DebugOutputCatcher debug;
  EXPECT_FALSE(Normalize(knot, kProfileTolerance));
  // The first warning is about the input, the second about the result, which still crosses itself.
  EXPECT_EQ(
      debug.output,
      L"cadcam::krRevolvedProfileNormalization::Normalize:\tWarning: input profile is self intersecting !!\n"
      L"cadcam::krRevolvedProfileNormalization::Normalize:\tWarning: returning self intersecting profile "
      L"!!\n");
}

TEST(MergeSegments, KeepsTheExtentUnlessForced) {
  const std::vector<Point> spike{{0, 0}, {3, 0}, {3, 4}, {9, 8}, {3, 4}, {3, 6}};
  Contour profile = MakeProfile(spike);
  // The spike to (9,8) reaches farther out than anything else, so it stays unless merging is
  // forced. Once it is gone, the pieces from (3,0) to (3,4) and on to (3,6) become one line.
  MergeSegments(profile, kProfileTolerance, false, 0);
  EXPECT_EQ(GetJoints(profile), spike);
  MergeSegments(profile, kProfileTolerance, true, 0);
  EXPECT_EQ(GetJoints(profile), (std::vector<Point>{{0, 0}, {3, 0}, {3, 6}}));
}

// Each step of a fine curve goes nearly straight on.
TEST(MergeSegments, KeepsCurvesWithinTheTolerance) {
  // An arc of radius 100 round (-96,0), in steps about 0.0025 long that turn by only 0.000025
  // radians each. Judged step by step they would all merge into one chord, which would miss the
  // arc by 5 * 5 / 800, about 0.03.
  constexpr double kRadius = 100, kHeight = 5;
  constexpr int kCount = 2000;
  std::vector<Point> curve;
  for (int i = 0; i <= kCount; ++i) {
    const double y = kHeight * i / kCount;
    curve.push_back({std::sqrt(kRadius * kRadius - y * y) - 96, y});
  }
  Contour profile = MakeProfile(curve);
  MergeSegments(profile, 1e-5, false, 0);
  const auto joints = GetJoints(profile);
  // A chord that strays 1e-5 from the arc is about 0.09 long, so some 56 lines would do; the limit
  // leaves ample room but still proves that most of the 2000 steps were merged.
  EXPECT_LT(joints.size(), 300u);
  for (size_t i = 1; i < joints.size(); ++i) {
    // The middle of a chord is where it lies farthest from the arc.
    const Point middle = (joints[i - 1] + joints[i]) / 2;
    EXPECT_NEAR(std::hypot(middle.x + 96, middle.y), kRadius, 2e-5) << middle.y;
  }
}

TEST(ProfileValidation, KnowsTheNormalizedForm) {
  // The refused profiles are mostly variations of the accepted ones: another direction, another
  // start, a split line, a line on the axis. An empty profile counts as normalized.
  const struct {
    const char* name;
    std::vector<Point> profile;
    bool expected;
  } cases[] = {
      {"open", {{0, 0}, {3, 0}, {3, 5}, {0, 5}}, true},
      {"reversed", {{0, 5}, {3, 5}, {3, 0}, {0, 0}}, false},
      {"closed", {{1, 0}, {3, 0}, {2, 2}, {1, 0}}, true},
      {"closed, another start", {{3, 0}, {2, 2}, {1, 0}, {3, 0}}, false},
      {"closed along the axis", {{0, 0}, {3, 0}, {3, 5}, {0, 5}, {0, 0}}, false},
      {"straight run in pieces", {{0, 0}, {1, 0}, {3, 0}, {3, 5}, {0, 5}}, false},
      {"off the axis", {{1, 0}, {3, 0}, {3, 5}, {0, 5}}, false},
      {"negative radius", {{0, 0}, {3, 0}, {3, 5}, {-1, 6}, {0, 7}}, false},
      {"crossing", {{0, 0}, {5, 0}, {5, 5}, {1, 5}, {7, 1}, {7, 9}, {0, 9}}, false},
      {"nothing", {}, true},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(IsNormalized(MakeProfile(test.profile), kProfileTolerance), test.expected) << test.name;
  }
  EXPECT_TRUE(IsNormalized(MakeBallMill(), kProfileTolerance));
  // The same ball mill is refused once it is wrapped in another contour, because composite items
  // aren't allowed.
  Contour nested;
  nested.AddGeometry(MakeAutoPointer<Contour>(MakeBallMill()));
  EXPECT_FALSE(IsNormalized(nested, kProfileTolerance));
}

TEST(ProfileValidation, FindsSelfIntersections) {
  EXPECT_TRUE(IsSelfIntersecting(MakeProfile({{0, 0}, {5, 0}, {5, 5}, {1, 5}, {7, 1}, {7, 9}, {0, 9}})));
  EXPECT_FALSE(IsSelfIntersecting(MakeBallMill()));
  // The pieces lie on top of each other, but on the axis they enclose no area, so this doesn't
  // count as an intersection. The empty contour leaves by the same way.
  EXPECT_FALSE(IsSelfIntersecting(MakeProfile({{0, 0}, {0, 5}, {0, 2}, {0, 7}})));
  EXPECT_FALSE(IsSelfIntersecting(Contour()));
}

}  // namespace
}  // namespace cadcam
