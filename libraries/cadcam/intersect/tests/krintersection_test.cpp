/*
 * Tests the intersections of lines, arcs and contours, given as records of a parameter on either
 * curve and the common point. Parameters run from 0 to 1 along the length of a curve.
 * ExpectRecords compares small cases with records worked out by hand, while MakeStar and Flatten
 * serve random contours whose result is compared with that of their elements taken pair by pair.
 * The remaining tests cover refused input and the functions that append to lists of the caller.
 */
#include "cadcam/intersect/krintersection.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/measure/krgeometryevaluator.h"

namespace {

using namespace cadcam;
using namespace cadcam::krIntersection;
using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Records = std::vector<IntersectionRecord>;

// Tries both orders of the arguments. In the given order the records must also come in the
// expected order; with swapped arguments the parameters are swapped back and may match any
// expected record. The sizes are asserted first, as expected[i] is read with the index of a
// record.
void ExpectRecords(const kr2dGeometry<double>& first, const kr2dGeometry<double>& second,
                   const Records& expected, const char* name) {
  for (const bool isSwapped : {false, true}) {
    Records records = isSwapped ? Intersect(second, first) : Intersect(first, second);
    ASSERT_EQ(records.size(), expected.size()) << name;
    for (size_t i = 0; i < records.size(); ++i) {
      if (isSwapped) std::swap(records[i].first, records[i].second);
      const auto isExpected = [&](const IntersectionRecord& e) {
        return std::abs(records[i].first - e.first) <= 1e-12 &&
               std::abs(records[i].second - e.second) <= 1e-12 &&
               Distance(records[i].point, e.point) <= 1e-12;
      };
      EXPECT_TRUE(std::any_of(expected.begin(), expected.end(), isExpected))
          << name << ": " << records[i].first << ' ' << records[i].second;
      EXPECT_TRUE(isSwapped || isExpected(expected[i])) << name << ", record " << i;
    }
  }
}

TEST(Intersection, LinesAndArcs) {
  const double root = std::sqrt(3) / 2;
  const Line axis({-2, 0}, {2, 0});
  // The half circle runs from 270 over 180 degrees, so (1, 0) lies at 90 / 180 = 0.5 of it, and
  // (-1, 0) is not on it.
  const Arc circle({0, 0}, 1, 0, 360), right({0, 0}, 1, 270, 180);
  ExpectRecords(Line({0, 0}, {4, 0}), Line({1, -1}, {1, 3}), {{0.25, 0.25, {1, 0}}}, "crossing lines");
  ExpectRecords(Line({0, 0}, {1, 0}), Line({1, 0}, {1, 1}), {{1, 0, {1, 0}}}, "end to end");
  ExpectRecords(Line({0, 0}, {2, 0}), Line({0, 1}, {2, 1}), {}, "parallel lines");
  ExpectRecords(Line({1, 0}, {1, 0}), Line({0, 0}, {4, 0}), {{0, 0.25, {1, 0}}}, "a line of no length");
  ExpectRecords(Line({1, 0}, {1, 0}), Line({1, 0}, {1, 0}), {{0, 0, {1, 0}}}, "two lines of no length");
  ExpectRecords(axis, right, {{0.75, 0.5, {1, 0}}}, "half circle");
  // A line that touches a circle gives its point twice, whereas two touching circles give theirs
  // once.
  ExpectRecords(Line({-2, 1}, {2, 1}), circle, {{0.5, 0.25, {0, 1}}, {0.5, 0.25, {0, 1}}}, "touching line");
  ExpectRecords(axis, Arc({0, 0}, 1, 180, 0), {{0.25, 0, {-1, 0}}}, "an arc of no length on a line");
  ExpectRecords(axis, Arc({0, 0}, 1, 90, 0), {}, "an arc of no length whose circle is crossed");
  ExpectRecords(circle, Arc({2, 0}, 1, 0, 360), {{0, 0.5, {1, 0}}}, "touching circles");
  // The point (0.5, -root) is at 300 degrees on the first circle, 300 / 360 = 5/6, and at 240
  // degrees on the second, 2/3.
  ExpectRecords(Arc({0, 0}, 1, 0, 360), Arc({1, 0}, 1, 0, 360),
                {{5 / 6.0, 2 / 3.0, {0.5, -root}}, {1 / 6.0, 1 / 3.0, {0.5, root}}}, "crossing circles");
  ExpectRecords(circle, right, {}, "arcs on one circle");
  ExpectRecords(circle, Arc({0, 0}, 2, 0, 360), {}, "concentric");

  // Lines that overlap give two different points, unlike the arcs on one circle above, which give
  // no record.
  const Records overlap = Intersect(Line({0, 0}, {2, 0}), Line({1, 0}, {3, 0}));
  ASSERT_EQ(overlap.size(), 2u);
  EXPECT_NE(overlap[0].point, overlap[1].point);
}

TEST(Intersection, ContoursHaveOneRecordPerJoint) {
  const Contour square(PolyLine{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}});
  // The edges are 1 and 3 long, so the corner at (1, 0) has the parameter 1 / 4. Counting edges
  // instead of length would give 0.5.
  const Contour open(PolyLine{{0, 0}, {1, 0}, {1, 3}});
  ExpectRecords(Line({0, 2}, {2, 0}), square, {{0.5, 0.5, {1, 1}}}, "corner");
  // The start of a closed contour is also its end and gives two records, with the parameters 0 and
  // 1; another corner gives one, although two edges meet there.
  ExpectRecords(Line({-1, 1}, {1, -1}), square, {{0.5, 0, {0, 0}}, {0.5, 1, {0, 0}}},
                "start of a closed contour");
  ExpectRecords(Line({0, 1}, {2, -1}), open, {{0.5, 0.25, {1, 0}}}, "lengths differ");
  ExpectRecords(Arc({1, 0}, 1, 0, 180), open, {{1, 0, {0, 0}}, {0.5, 0.5, {1, 1}}}, "arc");
}

// A star of lines and arcs; a part of it is a contour of its own.
Contour MakeStar(std::mt19937& random, int corners, const Point& center) {
  std::uniform_real_distribution<double> radius(1, 10), sweep(20, 170);
  Contour contour, inner;
  std::vector<Point> points;
  for (int i = 0; i < corners; ++i) {
    const double angle = 6.283185307179586 * i / corners;
    points.push_back(center + Point(std::cos(angle), std::sin(angle)) * radius(random));
  }
  points.push_back(points.front());
  for (int i = 0; i < corners; ++i) {
    // Edges after a third and before half of the corners go into the inner contour, which is
    // complete when it is added at half, so the order of travel is kept. With 30 corners these are
    // the edges 11 to 14.
    Contour& target = i > corners / 3 && i < corners / 2 ? inner : contour;
    if (i == corners / 2) contour.AddGeometry(misc::MakeAutoPointer<Contour>(inner));
    if (i % 3 != 0) {
      target.AddGeometry(misc::MakeAutoPointer<Line>(points[i], points[i + 1]));
      continue;
    }
    const Point chord = points[i + 1] - points[i], left(-chord.y, chord.x);
    // The centre lies on the perpendicular through the middle of the chord, at this multiple of
    // the chord's length. For a sweep of 90 degrees it is 0.5 / tan(45 degrees) = 0.5. As the last
    // argument alternates with i, some arcs take the short way round this centre and others the
    // long way, 360 minus the sweep.
    const double height = 0.5 / std::tan(sweep(random) * 0.5 * 0.017453292519943295);
    target.AddGeometry(misc::MakeAutoPointer<Arc>((points[i] + points[i + 1]) * 0.5 + left * height,
                                                  points[i], points[i + 1], i % 2 != 0));
  }
  return contour;
}

// Collects the elements in the order of travel, with those of nested contours in place of the
// contour. The pointers refer into the contour, which has to outlive them.
void Flatten(const Contour& contour, std::vector<const kr2dGeometry<double>*>& elements) {
  for (const auto& element : contour.GetElements()) {
    if (const auto* inner = dynamic_cast<const Contour*>(&*element)) {
      Flatten(*inner, elements);
    } else {
      elements.push_back(&*element);
    }
  }
}

TEST(Intersection, OfContoursFindsWhatAllPairsFind) {
  std::mt19937 random(7);
  for (int round = 0; round < 20; ++round) {
    const Contour a = MakeStar(random, 30 + round, {0, 0}), b = MakeStar(random, 20, {3, 1});
    std::vector<const kr2dGeometry<double>*> ofA, ofB;
    Flatten(a, ofA);
    Flatten(b, ofB);
    std::vector<Point> expected;
    for (const auto* e : ofA) {
      for (const auto* f : ofB) {
        for (const IntersectionRecord& record : Intersect(*e, *f)) expected.push_back(record.point);
      }
    }
    const Records records = Intersect(a, b);
    // The counts can agree because random crossings practically never fall on a joint, where the
    // pairs would give several records and the contours one.
    ASSERT_EQ(records.size(), expected.size());
    EXPECT_EQ(records.size() % 2, 0u);  // closed curves cross each other in pairs
    EXPECT_GT(records.size(), 4u);
    for (const auto& [first, second, point] : records) {
      const auto isNear = [&, p = point](const Point& q) { return Distance(p, q) <= 1e-11; };
      EXPECT_TRUE(std::any_of(expected.begin(), expected.end(), isNear));
      // Turns the parameters back into points, which also checks that lengths are summed correctly
      // across the nested contour.
      EXPECT_TRUE(isNear(krGeometryEvaluator::GetPointFromParameter(a, first)));
      EXPECT_TRUE(isNear(krGeometryEvaluator::GetPointFromParameter(b, second)));
    }
  }
}

TEST(Intersection, EqualContoursMeetInAllJoints) {
  std::mt19937 random(5);
  const Contour star = MakeStar(random, 40, {100, 200});
  std::vector<const kr2dGeometry<double>*> elements;
  Flatten(star, elements);
  // Arcs on the same circle give no records, so the joints of equal arcs have to come from
  // neighbouring elements that meet there. Further records are not judged.
  const Records records = Intersect(star, star);
  for (const auto* element : elements) {
    EXPECT_TRUE(std::any_of(records.begin(), records.end(), [&](const IntersectionRecord& record) {
      return Distance(record.point, element->GetStartPoint()) <= 1e-12;
    }));
  }
}

TEST(Intersection, RefusesWhatItDoesNotKnow) {
  const Line line({0, 0}, {1, 0});
  const PolyLine polyline{{0, 0}, {1, 1}};
  Contour far;
  far.AddGeometry(misc::MakeAutoPointer<Line>(Point(0, -1), Point(0, 1)));
  far.AddGeometry(misc::MakeAutoPointer<PolyLine>(PolyLine{{1e6, 1}, {1e6, 2}}));
  EXPECT_THROW(Intersect(line, polyline), misc::krException);
  EXPECT_THROW(Intersect(kr2dPoint<double>(0, 0), line), misc::krException);
  // The line crosses the first element, and the polyline is a million units away; the contour is
  // refused all the same.
  EXPECT_THROW(Intersect(line, far), misc::krException);
  EXPECT_THROW(Intersect(line, Contour()), krcadcamException);
  // An empty contour is an error for Intersect, but here it simply meets nothing, even next to a
  // contour with a polyline in it.
  EXPECT_FALSE(ContoursIntersect(far, Contour()));
}

TEST(Intersection, AppendsToTheCallersLists) {
  const Line line({0, 0}, {4, 0});
  std::vector<double> onFirst = {7}, onSecond = {8};
  EXPECT_TRUE(GetIntersectionParameters(line, Line({1, -1}, {1, 1}), onFirst, onSecond));
  // Without an intersection the list stays as it was, so onFirst ends up with the 7 it started
  // with and the one parameter of the call before.
  EXPECT_FALSE(GetIntersectionParameters(line, Line({1, 2}, {1, 1}), onFirst));
  EXPECT_EQ(onFirst, (std::vector<double>{7, 0.25}));
  EXPECT_EQ(onSecond, (std::vector<double>{8, 0.5}));
  Records records(3);
  EXPECT_TRUE(HasIntersections(line, Arc({0, 0}, 1, 350, 20), records));
  // Three records were there before the call, and the arc crosses the line once, at (1, 0).
  EXPECT_EQ(records.size(), 4u);
}

}  // namespace
