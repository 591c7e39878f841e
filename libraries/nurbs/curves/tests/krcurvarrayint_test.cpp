/*
 * Checks that krCurvArrayInt::ConcatenateCurves puts single lines and rounds back together into
 * the outlines they were drawn as. Helpers draw outlines with rounded coordinates, and tests
 * arrange them so that they touch, overlap or nearly coincide. ListInOrder then flattens them into
 * one list, which ExpectOutlines joins and compares with the outlines by number, length and
 * closedness. The last test has no outlines to compare with and only balances the total length of
 * random lines.
 */
#include "nurbs/curves/krcurvarrayint.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "nurbs/kit/kitconics.h"

namespace {

using cadcam::krTPoint3d;

// isClosed states what joining has to give; it isn't checked against the curves.
struct DrawnOutline {
  std::vector<krCurveInt> curves;
  bool isClosed = true;
};

// As in files with 4 decimals.
double RoundDrawn(double value) {
  // Lines round their ends, rounds their middle, radius and angles, so ends that should meet can
  // be some 1e-4 apart. That is far below the joining tolerance of 0.01 but above 1e-10.
  return std::round(value * 1e4) / 1e4;
}

krTPoint3d<double> GetDirection(double degrees) {
  const double angle = degrees * std::numbers::pi / 180;
  return {std::cos(angle), std::sin(angle), 0};
}

krCurveInt DrawLine(const krTPoint3d<double>& a, const krTPoint3d<double>& b) {
  return krCurveInt(
      kit::MakeLine({RoundDrawn(a.x), RoundDrawn(a.y), 0}, {RoundDrawn(b.x), RoundDrawn(b.y), 0}),
      krCurveSpace::euclidean3d);
}

krCurveInt DrawRound(const krTPoint3d<double>& middle, double radius, double from, double to) {
  return krCurveInt(
      kit::MakeEllipticArc({{RoundDrawn(middle.x), RoundDrawn(middle.y), 0}}, RoundDrawn(radius),
                           RoundDrawn(radius), RoundDrawn(from), RoundDrawn(to))
          .value,
      krCurveSpace::euclidean3d);
}

// A square with rounds, turned by an angle: a round and a line in turn.
DrawnOutline DrawRoundedSquare(double side, double radius, double angle,
                               const krTPoint3d<double>& middle = {}) {
  DrawnOutline square;
  // Distance from the middle of the square to the middles of its rounds, along the diagonals. For
  // side 20, radius 3 and angle 0 the first round has its middle at (7, 7) and runs from (10, 7)
  // to (7, 10), and the line after it goes on to (-7, 10). Even places in the list hold rounds and
  // odd ones lines, which other tests rely on.
  const double toRound = (side / 2 - radius) * std::numbers::sqrt2;
  for (int i = 0; i < 4; ++i, angle += 90) {
    const krTPoint3d<double> round = middle + toRound * GetDirection(angle + 45),
                             next = middle + toRound * GetDirection(angle + 135),
                             out = radius * GetDirection(angle + 90);
    square.curves.push_back(DrawRound(round, radius, angle, angle + 90));
    square.curves.push_back(DrawLine(round + out, next + out));
  }
  return square;
}

// Lines from all corners outwards, each to a place of its own.
std::vector<DrawnOutline> DrawEdges(const DrawnOutline& outline) {
  std::vector<DrawnOutline> edges;
  for (const krCurveInt& curve : outline.curves) {
    const krTPoint3d<double> corner = kit::GetStart(*curve.GetCurve());
    // Scaling the corner moves it away from the origin, so the outline has to lie around it. The
    // growing factor gives each line its own length: corners 12.2 from the origin get lines of
    // 3.66, 4.27 and so on, and a line joined to the wrong partner shows in the lengths.
    edges.push_back({{DrawLine(corner, (1.3 + 0.05 * static_cast<double>(edges.size())) * corner)}, false});
  }
  return edges;
}

// Each outline has to come back with its whole length and nothing else, closed if it is.
void ExpectOutlines(const std::vector<DrawnOutline>& outlines, const std::vector<krCurveInt>& drawn,
                    const std::string& name) {
  using Found = std::vector<std::pair<double, bool>>;
  Found expected;
  for (const DrawnOutline& outline : outlines) {
    double length = 0;
    for (const krCurveInt& curve : outline.curves) length += curve.Length();
    expected.emplace_back(length, outline.isClosed);
  }
  // Joining may return the outlines in any order, so both lists are sorted by length before they
  // are compared.
  std::sort(expected.begin(), expected.end());
  // Files are joined where ends meet exactly, and then by the host.
  for (const std::vector<double>& tolerances : {std::vector{0.01}, {1e-10, 0.01}}) {
    // Joining changes the array, so each run starts from the drawn curves again. Within the second
    // run the coarse pass works on what the fine one left.
    krCurvArrayInt curves;
    for (const krCurveInt& curve : drawn) curves.AddCurve(curve);
    for (const double tolerance : tolerances) curves.ConcatenateCurves(tolerance);
    Found found;
    for (size_t i = 0; i < curves.Size(); ++i)
      found.emplace_back(curves.GetAt(i).Length(), curves.GetAt(i).IsClosed());
    std::sort(found.begin(), found.end());
    // Has to stop here, since the loop below uses one index for both lists. It leaves only this
    // function, so the calling test goes on with its next case.
    ASSERT_EQ(found.size(), expected.size()) << name;
    for (size_t i = 0; i < found.size(); ++i) {
      EXPECT_NEAR(found[i].first, expected[i].first, 0.01) << name;
      EXPECT_EQ(found[i].second, expected[i].second) << name;
    }
  }
}

std::vector<krCurveInt> ListInOrder(const std::vector<DrawnOutline>& outlines) {
  std::vector<krCurveInt> curves;
  for (const DrawnOutline& outline : outlines)
    curves.insert(curves.end(), outline.curves.begin(), outline.curves.end());
  return curves;
}

TEST(DrawnOutlines, LinesThatEndAtTheirCornersStayApart) {
  std::mt19937 random(5);
  // A quarter turn gives the same shape again, so angles below 90 are enough.
  for (double angle = 3; angle < 90; angle += 7) {
    const std::string name = " at " + std::to_string(angle);
    DrawnOutline square = DrawRoundedSquare(20, 3, angle);
    // Drawn before the square's curves are reordered and reversed. A reversed curve starts at its
    // other end, so edges drawn later could share one corner and leave another bare.
    const std::vector<DrawnOutline> edges = DrawEdges(square);
    // Takes the square by reference, so each call sees the order and directions it has by then.
    const auto expect = [&](const std::string& order) {
      std::vector<DrawnOutline> outlines = edges;
      outlines.insert(outlines.begin(), square);
      ExpectOutlines(outlines, ListInOrder(outlines), order + name);
    };
    expect("line by line");
    // Puts the four lines before the four rounds, so that curves next to each other in the list
    // mostly don't meet.
    std::stable_partition(square.curves.begin(), square.curves.end(),
                          [](const krCurveInt& curve) { return curve.GetDegree() == 1; });
    expect("sides, then rounds");
    for (krCurveInt& curve : square.curves) {
      if (random() % 2) curve.Reverse();
    }
    expect("in any direction");
  }
}

TEST(DrawnOutlines, ThoseThatShareCornersOrLieSideBySideStayApart) {
  for (double angle = 3; angle < 90; angle += 7) {
    const std::string name = " at " + std::to_string(angle);
    const DrawnOutline square = DrawRoundedSquare(20, 3, angle);
    const auto& corners = square.curves;

    // Triangles with a corner where a round begins, and half of a turned part with lines at its corners.
    std::vector<DrawnOutline> touching = {square};
    for (int i = 0; i < 4; ++i) {
      // Even places in the list are rounds, so each triangle touches the square where one begins.
      // The factors 1.5 to 1.8 give the four triangles different perimeters.
      const krTPoint3d<double> a = kit::GetStart(*corners[2 * i].GetCurve()), b = (1.5 + 0.1 * i) * a,
                               c = b + 5 * GetDirection(angle + 90 * i + 90);
      touching.push_back({{DrawLine(a, b), DrawLine(b, c), DrawLine(c, a)}});
    }
    ExpectOutlines(touching, ListInOrder(touching), "shared corners" + name);

    // Five curves from the start: three rounds with two lines between them, open at both ends.
    DrawnOutline profile{{corners.begin(), corners.begin() + 5}, false};
    // Curves 1 to 4 begin at the four inner joints of the profile, so each joint gets a line and
    // the open ends get none.
    std::vector<DrawnOutline> half = DrawEdges({{corners.begin() + 1, corners.begin() + 5}});
    half.insert(half.begin(), profile);
    ExpectOutlines(half, ListInOrder(half), "open" + name);

    // The rounds of both squares have the same middles, as 9.995 - 2.995 = 10 - 3, so the inlay
    // runs 0.005 inside the square all the way. That is less than the joining tolerance, so
    // nearness alone can't tell them apart. Their perimeters differ by 0.03, enough to notice a
    // mix.
    const DrawnOutline inlay = DrawRoundedSquare(19.99, 2.995, angle);
    std::vector<krCurveInt> inTurn;
    for (size_t i = 0; i < corners.size(); ++i) {
      inTurn.push_back(corners[i]);
      inTurn.push_back(inlay.curves[i]);
    }
    ExpectOutlines({square, inlay}, inTurn, "in turn" + name);
  }
}

// Other lines that end where an outline begins were drawn before or behind it.
TEST(DrawnOutlines, ThoseBesideALineStayClosed) {
  const auto draw = [](const std::vector<std::pair<double, double>>& corners) {
    // A path that returns to its first corner counts as closed, even if it only goes there and
    // back.
    DrawnOutline path{{}, corners.front() == corners.back()};
    for (size_t i = 1; i < corners.size(); ++i) {
      path.curves.emplace_back(kit::MakeLine({corners[i - 1].first, corners[i - 1].second, 0},
                                             {corners[i].first, corners[i].second, 0}),
                               krCurveSpace::euclidean3d);
    }
    return path;
  };
  // The circle is one curve that starts and ends at (5, 0), where the centre line stops. The path
  // called eight passes (2, 2) three times, but has a corner there only the last time, and its
  // last line runs back over the first.
  const DrawnOutline circle{{DrawRound({}, 5, 0, 360)}},
      head = draw({{10, 0}, {8, 1}, {8, -1}, {10, 0}}),
      eight = draw({{0, 0}, {4, 4}, {4, 0}, {0, 4}, {2, 2}, {0, 0}});
  // The short sides of the groove measure 0.002, less than the tolerance of 0.01, so both ends of
  // a short side are within reach of one another.
  const DrawnOutline groove = draw({{0, 0}, {0.3, 0}, {0.3, 0.002}, {0, 0.002}, {0, 0}}),
                     sheet = draw({{-1, -1}, {2, -1}, {2, 2}, {-1, 2}, {-1, -1}});
  DrawnOutline turned = head;
  // The first line now runs from (8, 1) to (10, 0), so the stem that stops at (8, 1) meets its
  // start.
  turned.curves.front().Reverse();
  const std::pair<std::string, std::vector<DrawnOutline>> cases[] = {
      {"a centre line", {draw({{-8, 0}, {5, 0}}), circle}},
      {"a centre line behind", {circle, draw({{-8, 0}, {5, 0}})}},
      {"a stem", {draw({{0, 0}, {10, 0}}), head}},
      {"a stem, and the first line was drawn the other way", {draw({{0, 0}, {4, 0}, {8, 1}}), turned}},
      {"a path behind", {head, draw({{10, 0}, {12, 3}, {20, 0}})}},
      {"a way into an outline that touches itself", {draw({{-5, 0}, {0, 0}}), eight}},
      {"a line there and back", {draw({{10, 0}, {20, 0}, {10, 0}}), head}},
      {"a hair", {draw({{0, 0}, {5e-7, 0}, {9, 0}, {9, 9}, {0, 0}})}},
      {"nothing, in metres", {groove}},
      {"nothing, on a sheet in metres", {sheet, groove}},
  };
  for (const auto& [name, outlines] : cases) ExpectOutlines(outlines, ListInOrder(outlines), name);
}

TEST(DrawnOutlines, WaysIntoAContourAndOutOfItStayApart) {
  for (double angle = 3; angle < 90; angle += 7) {
    const DrawnOutline square = DrawRoundedSquare(20, 3, angle),
                       circle{{DrawRound({}, 15.5, angle, angle + 180),
                               DrawRound({}, 15.5, angle + 180, angle + 360)}};
    for (const DrawnOutline& contour : {square, circle}) {
      const krTPoint3d<double> start = kit::GetStart(*contour.curves.front().GetCurve());
      const DrawnOutline in{{DrawLine(1.2 * start, start)}, false};
      // The way in and the way out meet at the contour's start. They have to become one open path
      // there while the contour closes on itself.
      const DrawnOutline both{{in.curves.front(), DrawLine(start, {2 * start.x, 0, 0})}, false};
      std::vector<krCurveInt> drawn = ListInOrder({in, contour});
      ExpectOutlines({in, contour}, drawn, "in at " + std::to_string(angle));
      // The way out is drawn last, so the contour stands between the two halves of the path in the
      // list.
      drawn.push_back(both.curves.back());
      ExpectOutlines({both, contour}, drawn, "in and out at " + std::to_string(angle));
    }
  }
}

// Each begins a round where its neighbour does. They are like plates of half an inch with 3 decimals.
TEST(DrawnOutlines, SmallOnesInARowStayApart) {
  constexpr double kSide = 0.05;
  // With radius 0.005 the ends of a round are only 0.0071 apart, so a whole round fits within the
  // joining tolerance.
  for (const double radius : {0.005, 0.02}) {
    for (double angle = 3; angle < 90; angle += 3) {
      std::vector<DrawnOutline> row;
      for (int i = 0; i < 3; ++i) {
        // Lifts the middle square by the length of a straight side, 0.04 for radius 0.005. Its
        // sides then meet those of its neighbours only at their ends, where a round and a line of
        // each square come together.
        const krTPoint3d<double> up = (i % 2) * (kSide - 2 * radius) * GetDirection(angle + 90);
        row.push_back(DrawRoundedSquare(kSide, radius, angle, i * kSide * GetDirection(angle) + up));
      }
      ExpectOutlines(row, ListInOrder(row), std::to_string(radius) + " at " + std::to_string(angle));
    }
  }
}

TEST(DrawnOutlines, PathsStayWhole) {
  const krTPoint3d<double> corners[] = {{-9, 3, 0}, {-4, 3, 0}, {-4, 0, 0}, {4, 0, 0}, {4, 3, 0}, {9, 3, 0}};
  DrawnOutline groove{{}, false};
  for (int i = 0; i < 5; ++i) groove.curves.push_back(DrawLine(corners[i], corners[i + 1]));
  // The second line joins two corners of the groove directly. A path that took this shortcut would
  // be 5 + 8 + 5 = 18 long instead of 24.
  const std::vector<DrawnOutline> outlines = {groove, {{DrawLine(corners[1], corners[4])}, false}};
  ExpectOutlines(outlines, ListInOrder(outlines), "with a line across");
}

TEST(DrawnOutlines, NoLineIsLostOrTakenTwice) {
  std::mt19937 random(1);
  // Places lie on a grid of 4 by 4 with up to 2e-4 added to each coordinate, so many ends meet
  // within the tolerance but not exactly.
  const auto getPlace = [&] { return static_cast<double>(random() % 4) + 1e-4 * (random() % 3); };
  for (int row = 0; row < 3000; ++row) {
    krCurvArrayInt curves;
    double length = 0;
    for (int i = 0; i < 12; ++i) {
      const krTPoint3d<double> a(getPlace(), getPlace(), 0), b(getPlace(), getPlace(), 0);
      // Leaves out lines whose ends fall on the same grid place. Those that remain are about 1
      // long or more.
      if ((b - a).Length() < 0.5) continue;
      curves.AddCurve(DrawLine(a, b));
      length += (b - a).Length();
    }
    curves.ConcatenateCurves(0.01);
    // What remains is the balance: a lost line leaves about 1 or more, one taken twice makes it
    // negative by as much.
    for (size_t i = 0; i < curves.Size(); ++i) length -= curves.GetAt(i).Length();
    ASSERT_NEAR(length, 0, 0.01) << row;
  }
}

}  // namespace
