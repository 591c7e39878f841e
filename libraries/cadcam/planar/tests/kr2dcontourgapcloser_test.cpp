/*
 * Checks that closing the gaps of a contour gives a chain whose elements meet, by moving ends,
 * dropping short elements or putting lines in between. The tests build contours from smart
 * pointers to elements, run them through CloseGaps with one shared tolerance, and compare the
 * joints, the number of elements or the distance of known points from the result. The flag passed
 * last decides whether arcs may be altered or lines have to give way. One test also listens to the
 * debug output, through a sink that it must take back before its own string goes out of scope.
 */
#include "cadcam/planar/kr2dcontourgapcloser.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "platform/os/debugoutput.h"

namespace cadcam {
namespace {

using kr2dContourGapCloser::CloseGaps;
using misc::MakeAutoPointer;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;

// The drawn gaps lie clearly on either side of this value: 0.005 is to be closed by moving an end,
// 0.02 by a line of its own.
constexpr double kTolerance = 0.01;

// Takes the list by value and moves it in, so that the const lists of a test table can be passed
// as well as temporaries.
Contour MakeContour(std::vector<Contour::Element> elements) {
  Contour contour;
  contour.GetElements() = std::move(elements);
  return contour;
}
Contour::Element MakeLine(Point a, Point b) {
  return MakeAutoPointer<Line>(a, b);
}
// Angles are in degrees, counter-clockwise: centre (0, 0), radius 1, start 0 and sweep 90 run from
// (1, 0) to (0, 1).
Contour::Element MakeArc(Point center, double radius, double start, double sweep) {
  return MakeAutoPointer<Arc>(center, radius, start, sweep);
}

// Gives one joint more than there are elements, and a nested contour or polyline counts as one
// element. Only end points are read after the first start, so a gap between an end and the next
// start doesn't show here; the tests ask IsValid or IsClosed for that.
std::vector<Point> GetJoints(const Contour& contour) {
  std::vector<Point> joints{contour.GetStartPoint()};
  for (const auto& element : contour.GetElements()) joints.push_back(element->GetEndPoint());
  return joints;
}

TEST(CloseGaps, JoinsLines) {
  const struct {
    const char* name;
    std::vector<Contour::Element> elements;
    // An inserted line shows as an additional joint, a dropped element as a missing one. The gap
    // from 1 to 1.02 gives both 1 and 1.02, while the one from 1 to 1.005 leaves 1.005 alone. Two
    // lines of 0.009 are each too short, but their sum of 0.018 isn't, so one line must remain.
    std::vector<Point> joints;
  } cases[] = {
      {"the last line ends short of the start",
       {MakeLine({0, 0}, {1, 0}), MakeLine({1, 0}, {1, 1}), MakeLine({1, 1}, {0, 0.005})},
       {{0, 0}, {1, 0}, {1, 1}, {0, 0}}},
      {"a wide gap gets a line of its own",
       {MakeLine({0, 0}, {1, 0}), MakeLine({1.02, 0}, {2, 0})},
       {{0, 0}, {1, 0}, {1.02, 0}, {2, 0}}},
      {"a narrow gap moves the line before it",
       {MakeLine({0, 0}, {1, 0}), MakeLine({1.005, 0}, {2, 1})},
       {{0, 0}, {1.005, 0}, {2, 1}}},
      {"points and short lines vanish",
       {MakeAutoPointer<kr2dPoint<double>>(Point(0, 0)), MakeLine({0, 0}, {1, 0}), MakeLine({1, 0}, {1, 0}),
        MakeLine({1, 0}, {1.009, 0}), MakeLine({1, 0}, {1, 1})},
       {{0, 0}, {1, 0}, {1, 1}}},
      {"an open chain of short lines",
       {MakeLine({0, 0}, {0.009, 0}), MakeLine({0.009, 0}, {0.018, 0})},
       {{0, 0}, {0.018, 0}}},
      {"a point away from the chain",
       {MakeLine({0, 0}, {1, 0}), MakeAutoPointer<kr2dPoint<double>>(Point(2, 2)), MakeLine({3, 0}, {4, 0})},
       {{0, 0}, {1, 0}, {2, 2}, {3, 0}, {4, 0}}},
  };
  for (const auto& test : cases) {
    const Contour joined = CloseGaps(MakeContour(test.elements), kTolerance, true);
    EXPECT_EQ(GetJoints(joined), test.joints) << test.name;
    EXPECT_TRUE(joined.IsValid(0)) << test.name;
  }
}

// The arc ends at (0, 1) and the line starts at (-0.005, 1). The joint tells which of them gave
// way: the arc when arcs may move, otherwise the line.
TEST(CloseGaps, MovesArcsOnlyWhenAllowed) {
  const Contour arcThenLine = MakeContour({MakeArc({0, 0}, 1, 0, 90), MakeLine({-0.005, 1}, {-1, 1})});
  EXPECT_EQ(GetJoints(CloseGaps(arcThenLine, kTolerance, true)),
            (std::vector<Point>{{1, 0}, {-0.005, 1}, {-1, 1}}));
  EXPECT_EQ(GetJoints(CloseGaps(arcThenLine, kTolerance, false)),
            (std::vector<Point>{{1, 0}, {0, 1}, {-1, 1}}));
  // With two arcs there is no line to give way. When arcs must stay, the gap from (0, 1) to
  // (-0.005, 1) has to be filled by a third element.
  const Contour twoArcs = MakeContour({MakeArc({0, 0}, 1, 0, 90), MakeArc({-0.005, 0}, 1, 90, 90)});
  EXPECT_EQ(CloseGaps(twoArcs, kTolerance, true).GetElements().size(), 2u);
  EXPECT_EQ(CloseGaps(twoArcs, kTolerance, false).GetElements().size(), 3u);
  // A line before an arc gives way even though arcs may move: the joint is the arc's start (1, 0),
  // not the line's end (1.005, 0).
  const Contour lineThenArc = MakeContour({MakeLine({1, -1}, {1.005, 0}), MakeArc({0, 0}, 1, 0, 90)});
  EXPECT_EQ(GetJoints(CloseGaps(lineThenArc, kTolerance, true)),
            (std::vector<Point>{{1, -1}, {1, 0}, {0, 1}}));
}

// Start and end of a full circle coincide, so an end moved by a hair could as well mean an arc of
// almost no sweep. The length tells the two apart: it must stay near 2 pi. The gap of 1e-15 is
// close to the smallest step of a double at 1, yet 1 + 1e-15 still differs from 1.
TEST(CloseGaps, KeepsCirclesBesideGaps) {
  for (const double gap : {0.005, 1e-6, 1e-15}) {
    for (const double sweep : {360.0, 359.9}) {
      const Contour joined = CloseGaps(
          MakeContour({MakeArc({0, 0}, 1, 0, sweep), MakeLine({1 + gap, 0}, {2, 0})}), kTolerance, true);
      EXPECT_NEAR(joined.GetElements()[0]->GetLength(), 6.28, 0.01) << gap;
      EXPECT_TRUE(joined.IsValid(0)) << gap;
    }
  }
}

// Every joint of a slot is pulled apart at random; the result must close exactly and stay near.
TEST(CloseGaps, ClosesDisturbedSlots) {
  const Contour slot = MakeContour({MakeLine({0, -1}, {3, -1}), MakeArc({3, 0}, 1, 270, 180),
                                    MakeLine({3, 1}, {0, 1}), MakeArc({0, 0}, 1, 90, 180)});
  std::mt19937 random(7);
  // Keeps each gap below the tolerance. Across a side, line end, centre and radius add up to 0.006
  // at most, along it line end and centre to 0.004, which makes about 0.0072.
  std::uniform_real_distribution<double> noise(-0.002, 0.002);
  for (int round = 0; round < 1000; ++round) {
    Contour disturbed = slot;
    for (auto& element : disturbed.GetElements()) {
      const auto move = [&](const Point& p) { return p + Point(noise(random), noise(random)); };
      if (const auto arc = element.DynamicCast<Arc>()) {
        arc->Set(move(arc->GetCenter()), 1 + noise(random), arc->GetStartAngle(), 180 + noise(random));
      } else {
        element = MakeLine(move(element->GetStartPoint()), move(element->GetEndPoint()));
      }
    }
    const bool adjustArcs = round % 2 == 0;
    const Contour joined = CloseGaps(disturbed, kTolerance, adjustArcs);
    ASSERT_TRUE(joined.IsClosed()) << round;
    // Compares two truths: exactly four elements when arcs may move, and some other number when
    // they may not.
    ASSERT_EQ(joined.GetElements().size() == 4, adjustArcs) << round;
    // The middles of the four sides, which the noise at the joints hardly reaches. The measured
    // distance is squared, hence the squared limit.
    for (const Point p : {Point(1.5, -1), Point(4, 0), Point(1.5, 1), Point(-1, 0)}) {
      ASSERT_LT(krMinSquaredDistance::CalculateToGeometry(p, joined), 0.02 * 0.02) << round;
    }
  }
}

// The empty contour and the empty polyline must leave no trace, so six elements give four. The
// nested contour's start moves from (1.005, 0) to (1, 0), and the polyline's ends move to (0, 1)
// and (-1, 0).
TEST(CloseGaps, JoinsNestedElements) {
  const auto nested =
      MakeAutoPointer<Contour>(MakeContour({MakeLine({1.005, 0}, {1, 1}), MakeLine({1, 1}, {0, 1})}));
  const auto polyline =
      MakeAutoPointer<PolyLine>(std::vector<Point>{{0, 1.005}, {-1, 1}, {-1, 0}, {-1, 0.001}});
  const Contour joined =
      CloseGaps(MakeContour({MakeAutoPointer<Contour>(), MakeLine({0, 0}, {1, 0}),
                             MakeAutoPointer<PolyLine>(), nested, polyline, MakeLine({-1, 0}, {0, 0})}),
                kTolerance, true);
  EXPECT_EQ(GetJoints(joined), (std::vector<Point>{{0, 0}, {1, 0}, {0, 1}, {-1, 0}, {0, 0}}));
  ASSERT_TRUE(joined.IsClosed());
  // The nested contour stays one element and isn't dissolved into its lines. It has index 1
  // because the empty contour before the first line is gone.
  EXPECT_TRUE(joined.GetElements()[1].DynamicCast<Contour>());
}

// Each element is shorter than the tolerance, or turns by less.
TEST(CloseGaps, KeepsTheShapeOfFinelyDrawnCurves) {
  const auto addHalfCircle = [](const Point& center, double radius, double from, int count, bool hasArcs,
                                Contour& contour) {
    for (int i = 0; i < count; ++i) {
      // The start angle is wrapped below 360, since the right end begins at 270 and passes 360
      // halfway.
      const auto arc = MakeArc(center, radius, std::fmod(from + 180.0 * i / count, 360), 180.0 / count);
      contour.GetElements().push_back(hasArcs ? arc : MakeLine(arc->GetStartPoint(), arc->GetEndPoint()));
    }
  };
  // A closer that drops each short element by itself would lose whole ends here. Radius 5 in 2000
  // steps gives pieces of 0.0079, radius 0.1 in 100 steps 0.0031. With radius 500 in 20000 steps
  // the pieces are 0.079 long, but turn by 0.009 degrees only.
  const struct {
    const char* name;
    double length, radius;
    int count;  // in each end
    bool hasArcs;
  } cases[] = {{"slot", 30, 5, 2000, false},
               {"slot with arcs", 30, 5, 2000, true},
               {"slot with arcs that hardly turn", 30, 500, 20000, true},
               {"dot", 0, 0.1, 100, false},
               {"dot with arcs", 0, 0.1, 100, true}};
  for (const auto& [name, length, radius, count, hasArcs] : cases) {
    Contour slot;
    // A dot has no straight sides; its two half circles share the centre and make a full circle.
    if (length > 0) slot.GetElements().push_back(MakeLine({0, -radius}, {length, -radius}));
    addHalfCircle({length, 0}, radius, 270, count, hasArcs, slot);
    if (length > 0) slot.GetElements().push_back(MakeLine({length, radius}, {0, radius}));
    addHalfCircle({0, 0}, radius, 90, count, hasArcs, slot);
    for (const bool adjustArcs : {false, true}) {
      const Contour joined = CloseGaps(slot, kTolerance, adjustArcs);
      EXPECT_TRUE(joined.IsClosed()) << name;
      for (int angle = 0; angle < 360; angle += 10) {
        const double x = radius * std::cos(angle * M_PI / 180), y = radius * std::sin(angle * M_PI / 180);
        // Points on the right half belong to the end around (length, 0), the others to the end
        // around the origin.
        const Point p(x > 0 ? length + x : x, y);
        EXPECT_LE(krMinSquaredDistance::CalculateToGeometry(p, joined), kTolerance * kTolerance)
            << name << ' ' << angle;
      }
    }
  }
}

// An input that is empty from the start is no reason for a warning; one whose lines all vanish is.
// The two lines of 0.005 run there and back, so even their sum leads nowhere.
TEST(CloseGaps, ReportsWhenNothingIsLeft) {
  std::wstring output;
  os::SetDebugOutputSink([&](std::wstring_view text) { output += text; });
  EXPECT_TRUE(CloseGaps(Contour(), kTolerance, true).GetElements().empty());
  EXPECT_EQ(output, L"");
  EXPECT_TRUE(
      CloseGaps(MakeContour({MakeLine({0, 0}, {0.005, 0}), MakeLine({0.005, 0}, {0, 0})}), kTolerance, true)
          .GetElements()
          .empty());
  // The sink refers to the local string and must not outlive it.
  os::SetDebugOutputSink({});
  EXPECT_EQ(
      output,
      L"cadcam::kr2dContourGapCloser::CloseGaps:\tWarning: contour degenerated to zero: all segments were "
      L"smaller than specified tolerance, returning empty contour !!\n");
}

}  // namespace
}  // namespace cadcam
