/*
 * Tests of the in-place repair of contours: closing small gaps between elements, and turning arcs
 * that hardly differ from their chords into lines. Chain builds the contours, and ToText writes
 * them as points joined by " - " for a line, a sweep in parentheses for an arc and " | " for a
 * gap. Comparing such texts checks the kind, order and ends of the elements at once.
 */
#include "cadcam/contours/kr2dcontourcleaner.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;

TEST(ContourCleaner, SnapsEndPoints) {
  // A line gives way to an arc, whose ends stay. Between two lines the earlier end moves to the
  // later start, and the seam counts as a joint too: the first line starts at 0.001 because the
  // last one ends there. The sweep of -359.99 leaves a gap of about 0.00017 and is completed to
  // -360, whereas 350 degrees leaves 0.17 and stays.
  const double gap = 0.001;
  const struct {
    const char* name;
    Contour contour;
    const char* expected;
  } cases[] = {
      {"the line goes to the arc", Chain(Line({0, 0}, {1 - gap, 0}), Arc({1, 1}, 1, 270, 90)),
       "0,0 - 1,0 (90) 2,1"},
      {"lines go to each other",
       Chain(Line({0, 0}, {1, 0}), Line({1 + gap, 0}, {1, 1}), Line({1, 1}, {gap, 0})),
       "0.001,0 - 1.001,0 - 1,1 - 0.001,0"},
      {"gaps above the tolerance stay", Chain(Line({0, 0}, {1, 0}), Line({1.1, 0}, {1, 1})),
       "0,0 - 1,0 | 1.1,0 - 1,1"},
      {"a short arc becomes a line", Chain(Arc({0, 0}, 0.01, 0, 30), Arc({5, 0}, 5, 180, -90)),
       "0.01,0 - 0,0 (-90) 5,5"},
      {"almost a circle", Chain(Arc({0, 0}, 1, 10, -359.99)), "0.98481,0.17365 (-360) 0.98481,0.17365"},
      {"an arc stays", Chain(Arc({0, 0}, 1, 0, 350)), "1,0 (350) 0.98481,-0.17365"},
      {"a single point", Chain(Arc({0, 0}, 0, 0, 350)), ""},
      {"nothing", Contour(), ""},
  };
  // Taken by value, since SnapEndPoints changes the contour and the cases are const.
  for (auto [name, contour, expected] : cases) {
    kr2dContourCleaner::SnapEndPoints(contour, 0.01);
    EXPECT_EQ(ToText(contour), expected) << name;
  }
}

TEST(ContourCleaner, CutsArcsBackAtGaps) {
  // The second arc starts 0.4 tolerances outside the end of the first.
  const double tolerance = 0.01, gap = 0.4 * tolerance;
  Contour contour = Chain(Arc({0, 0}, 1, 0, 90), Arc({-1, 1 + gap}, 1, 0, 90));
  kr2dContourCleaner::SnapEndPoints(contour, tolerance);
  // Neither arc is moved to the other. The first is cut short and a line leads from the cut to the
  // start of the second.
  ASSERT_EQ(contour.GetElements().size(), 3u);
  EXPECT_TRUE(contour.IsValid(0));
  const Point cut = contour.GetElements()[0]->GetEndPoint();
  // The cut still lies on the first circle, at a distance of tolerance plus gap, 0.014, from the
  // old end (0, 1).
  EXPECT_NEAR(cut.Length(), 1, 1e-14);
  EXPECT_NEAR(Distance(cut, {0, 1}), 1.4 * tolerance, 1e-12);
  EXPECT_EQ(contour.GetElements()[1]->GetEndPoint(), Point(0, 1 + gap));
}

TEST(ContourCleaner, RejectsWhatItCantClean) {
  // The point lies exactly on the end of the line, so no gap is involved in these exceptions.
  Contour point = Chain(Line({0, 0}, {1, 0}), kr2dPoint<double>(1, 0));
  EXPECT_THROW(kr2dContourCleaner::SnapEndPoints(point, 0.1), misc::krException);
  EXPECT_THROW(kr2dContourCleaner::SnapEndPoints(point, 0), misc::krException);
  EXPECT_THROW(kr2dContourCleaner::ReplaceFlatArcsByLines(point, 0.1), misc::krException);
}

TEST(ContourCleaner, ReplacesFlatArcs) {
  // Length 10, and a chord that is shorter by 1e-4: the squares differ by 0.002.
  const double angle = std::sqrt(24e-5), radius = 10 / angle;
  // The root of 0.002 is about 0.0447. So 0.04, with square 0.0016, keeps the arc, and 0.05, with
  // square 0.0025, replaces it. The full circle has a chord of length zero and must stay in both
  // rounds.
  for (const double tolerance : {0.04, 0.05}) {
    Contour contour = Chain(Arc({0, 0}, radius, 0, angle * 180 / M_PI), Arc({0, 0}, 1, 0, 360));
    kr2dContourCleaner::ReplaceFlatArcsByLines(contour, tolerance);
    EXPECT_EQ(ToText(contour).find(" - ") != std::string::npos, tolerance > 0.045);
    EXPECT_NE(ToText(contour).find("(360)"), std::string::npos);
  }
}

TEST(ContourCleaner, ReplacesArcsNearTheirChords) {
  // The heights are 1.25e-4 of 10, 5e-4 of 0.1, 0.00125 of 100, and that of a circle.
  const auto arc = [](double radius, double chord) {
    // Half the chord over the radius is the sine of half the sweep.
    return Arc({0, 0}, radius, 0, 2 * std::asin(chord / 2 / radius) * 180 / M_PI);
  };
  // The first and third arcs have the same height relative to their radius, 1.25e-5, yet only the
  // first becomes a line. So the height itself counts, not just the proportion.
  Contour contour = Chain(arc(10, 0.1), arc(0.1, 0.02), arc(100, 1), Arc({0, 0}, 10, 0, 360));
  kr2dContourCleaner::ReplaceArcsNearTheirChords(contour);
  std::string kinds;
  // The cast gives null for anything but a line, so 'A' stands for every other kind of element.
  for (const auto& element : contour.GetElements()) kinds += dynamic_cast<const Line*>(&*element) ? 'L' : 'A';
  EXPECT_EQ(kinds, "LAAA");
}

}  // namespace
