/*
 * Checks the fitting of arcs to polylines and contours, from the interval arithmetic underneath up
 * to whole contours. Sets of permitted circle centers are compared with distances measured at
 * random centers. Sampled arcs, noisy outlines and awkward shapes then go through ConvertToContour
 * or FitArcs, and the tests look at the number of elements, closure, area, length or distance from
 * the input.
 */
#include "cadcam/planar/krcontourarcfitter.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/planar/krarccentres.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using namespace krContourArcFitter;
using namespace krContourArcFitterInternal;
using misc::MakeAutoPointer;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;

// A set is a flat list of interval bounds, start and end in turn, so its size must be even. An
// empty set contains nothing.
bool Contains(const std::vector<double>& set, double t) {
  for (size_t i = 0; i < set.size(); i += 2) {
    if (t > set[i] && t < set[i + 1]) return true;
  }
  return false;
}

// Every set against the distances that it stands for, measured at random centers.
TEST(ArcCentres, AgreeWithMeasuredDistances) {
  std::mt19937 random(3);
  const auto draw = [&](double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(random);
  };
  for (int round = 0; round < 20000; ++round) {
    const auto drawPoint = [&] { return Point(draw(-5, 5), draw(-5, 5)); };
    const krCentreLine centres(drawPoint(), drawPoint());
    const Point a = drawPoint(), b = drawPoint();
    const Arc arc(a, draw(0.1, 3), 0, 90);
    const double tolerance = draw(0.05, 1), t = draw(-10, 10), limit = draw(0, 10);
    const Point center = centres.GetCentre(t);
    // The circles tried all pass through the start of the centre line, so the position t of the
    // center fixes the radius as well.
    const double radius = Distance(center, centres.start);
    // The margin is positive where the center should be permitted. Close to 0 rounding could
    // decide either way, so such draws are skipped.
    const auto check = [&](const char* name, const std::vector<double>& set, double margin) {
      if (std::abs(margin) < 1e-6) return;
      EXPECT_EQ(Contains(set, t), margin > 0) << name << ", round " << round;
    };
    check("radius", GetRadiusCentreInterval(centres, limit), limit - radius);
    const double offCircle = std::abs(Distance(center, a) - radius);
    if (radius > tolerance)
      check("point", GetPointCentreInterval(centres, a, tolerance), tolerance - offCircle);
    // This is the distance from the center to the farthest point of the arc's circle. With the
    // center 2 away from that of an arc of radius 1 it is 3; at tolerance 0.5 the outer set then
    // needs a radius below 3.5 and the inner set one above 2.5.
    const double reach = Distance(center, a) + arc.GetRadius();
    check("outer", GetOuterCircleCentreInterval(centres, arc, tolerance), reach + tolerance - radius);
    if (arc.GetRadius() > tolerance) {
      check("inner", GetInnerCircleCentreInterval(centres, arc, tolerance), radius + tolerance - reach);
    }
    double foot;
    Point nearest;
    krMinSquaredDistance::PointToSegment2d(center, a, b, foot, nearest);
    // When the nearest point is an end of the segment, the segment sets no limit and the center
    // must be permitted, hence the fixed positive margin below.
    const bool isBeside = foot == 0 || foot == 1;
    check("segment", GetSegmentCentreInterval(centres, a, b, tolerance),
          isBeside ? 1 : Distance(center, nearest) + tolerance - radius);
  }
}

// Gives chords + 1 points, clockwise for a negative sweep. After a full turn, rounding could leave
// the last point slightly off the first, so it is overwritten to close the polyline exactly.
PolyLine SampleArc(double radius, double from, double sweep, int chords) {
  PolyLine result;
  for (int i = 0; i <= chords; ++i)
    result.AddPoint(Arc({1, 2}, radius, 0, 0).GetPointAtAngle(from + sweep * i / chords));
  if (std::abs(sweep) == 360) result.GetPoints().back() = result.GetPoints().front();
  return result;
}

// The pointer belongs to the contour and is valid only as long as that lives. It is null for
// several elements as well as for a single one that is no arc.
const Arc* GetSingleArc(const Contour& contour) {
  return contour.GetElements().size() == 1 ? dynamic_cast<const Arc*>(contour.GetElements()[0].Get())
                                           : nullptr;
}

TEST(ConvertToContour, RecognisesArcs) {
  for (const double sweep : {90.0, -200.0, 300.0, 360.0, -360.0}) {
    // Even over a full turn each chord spans only 3 degrees and leaves the circle by about 0.0034,
    // well within the tolerance of 0.01.
    const Contour contour = *ConvertToContour(SampleArc(10, 30, sweep, 120), 100, 0.01);
    const Arc* arc = GetSingleArc(contour);
    ASSERT_NE(arc, nullptr) << sweep;
    EXPECT_NEAR(arc->GetSweepAngle(), sweep, 0.1);
    EXPECT_NEAR(arc->GetRadius(), 10, 0.01);
    EXPECT_EQ(arc->GetStartPoint(), SampleArc(10, 30, sweep, 120).GetStartPoint());
  }
}

TEST(ConvertToContour, ObeysTheLargestRadius) {
  // The samples lie on a circle of radius 10, twice the permitted radius, so a single arc can't be
  // the answer.
  const Contour contour = *ConvertToContour(SampleArc(10, 0, 90, 40), 5, 0.01);
  for (const auto& element : contour.GetElements()) {
    const auto* arc = dynamic_cast<const Arc*>(element.Get());
    EXPECT_TRUE(!arc || arc->GetRadius() <= 5);
  }
  EXPECT_GT(contour.GetElements().size(), 1u);
}

TEST(ConvertToContour, KeepsLines) {
  EXPECT_EQ(ConvertToContour(PolyLine(), 100, 0.1)->GetElements().size(), 0u);
  // The chords of 30 degrees leave the circle by only 0.34, within the tolerance of 0.5, and yet
  // three segments stay as they are.
  EXPECT_EQ(ConvertToContour(SampleArc(10, 0, 90, 3), 100, 0.5)->GetElements().size(), 3u);
  EXPECT_EQ(ConvertToContour(SampleArc(10, 0, 90, 9), 100, 0)->GetElements().size(), 9u);
  // Points on one straight line become a single line from the first to the last, with a length of
  // exactly the square root of 50.
  const Contour straight = *ConvertToContour({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {5, 5}}, 100, 0.01);
  ASSERT_EQ(straight.GetElements().size(), 1u);
  EXPECT_EQ(straight.GetElements()[0]->GetLength(), std::sqrt(50));
}

// A contour of lines and arcs comes back from its noisy polyline: connected, near, and with few elements.
TEST(FitArcs, StaysWithinTheTolerance) {
  // Two lines of length 3, 2 apart, joined by half circles of radius 1: the area is 3 * 2 + pi, as
  // expected below.
  Contour slot;
  slot.AddGeometry(MakeAutoPointer<Line>(Point(0, -1), Point(3, -1)));
  slot.AddGeometry(MakeAutoPointer<Arc>(Point(3, 0), 1.0, 270.0, 180.0));
  slot.AddGeometry(MakeAutoPointer<Line>(Point(3, 1), Point(0, 1)));
  slot.AddGeometry(MakeAutoPointer<Arc>(Point(0, 0), 1.0, 90.0, 180.0));
  std::mt19937 random(5);
  std::uniform_real_distribution<double> noise(-1e-3, 1e-3);
  for (int round = 0; round < 50; ++round) {
    PolyLine polyline = kr2dGeometryPolygonizer<double>::Polygonize(slot, 1e-3);
    for (Point& p : polyline.GetPoints()) p += {noise(random), noise(random)};
    // The first and last point got different noise, so the outline has to be closed again.
    polyline.GetPoints().back() = polyline.GetStartPoint();
    const Contour fitted = FitArcs(Contour(polyline), 100, 5e-3);
    EXPECT_TRUE(fitted.IsClosed());
    EXPECT_LE(fitted.GetElements().size(), 10u) << "round " << round;
    EXPECT_NEAR(GetContourSignedArea(fitted.GetElements()), 6 + mathdef::kPi, 0.05);
    for (const Point& p : polyline.GetPoints()) {
      // The measured distance is squared, and so is the tolerance.
      EXPECT_LE(krMinSquaredDistance::CalculateToGeometry(p, fitted), 5e-3 * 5e-3 + 1.1e-12);
    }
  }
}

TEST(FitArcs, JoinsPiecesOfAnArcButNotTinyOnes) {
  Contour pieces;
  for (const double start : {0.0, 40.0, 80.0})
    pieces.AddGeometry(MakeAutoPointer<Arc>(Point(), 2.0, start, 40.0));
  const Contour fitted = FitArcs(pieces, 100, 0.01);
  ASSERT_NE(GetSingleArc(fitted), nullptr);
  EXPECT_NEAR(GetSingleArc(fitted)->GetSweepAngle(), 120, 0.5);

  Contour tiny;  // a corner rounded within the tolerance
  tiny.AddGeometry(MakeAutoPointer<Line>(Point(-5, 0), Point(0, 0)));
  // This quarter circle leads from (0, 0) to (0.005, 0.005), so the whole corner is smaller than
  // the tolerance of 0.01.
  tiny.AddGeometry(MakeAutoPointer<Arc>(Point(0, 0.005), 0.005, 270.0, 90.0));
  tiny.AddGeometry(MakeAutoPointer<Line>(Point(0.005, 0.005), Point(0.005, 5)));
  const Contour corner = FitArcs(tiny, 100, 0.01);
  EXPECT_EQ(corner.GetStartPoint(), Point(-5, 0));
  EXPECT_EQ(corner.GetEndPoint(), Point(0.005, 5));
  EXPECT_EQ(GetSingleArc(corner), nullptr);
}

// Out along a circle and back beside it, closed or nearly so: the area between is next to nothing.
TEST(FitArcs, KeepsThinOutlinesAlongACircle) {
  for (const double sweep : {90.0, 170.0, 250.0, -250.0}) {
    // The strip between the radii 10 and 10.001 has an area of about 0.04 at 250 degrees, while an
    // arc that went round the wrong way would enclose a large part of the disc, whose area is 314.
    PolyLine outline = SampleArc(10, 0, sweep, 90), back = SampleArc(10.001, 0, sweep, 90);
    back.Reverse();
    for (const Point& p : back.GetPoints()) outline.AddPoint(p);
    outline.Close();
    // The outline has 91 points out and 91 back, so these starts lie at its corner, just after it,
    // midway out and on the way back.
    for (const int begin : {0, 1, 45, 95}) {
      for (const double gap : {0.0, 0.001}) {
        PolyLine turned = outline;
        turned.SetBegin(turned.GetPoints().begin() + begin);
        // Moving only the last point opens the outline by a gap smaller than the tolerance, and
        // the fitted contour must not close it.
        turned.GetPoints().back().y += gap;
        const Contour fitted = *ConvertToContour(turned, 100, 0.01);
        EXPECT_LE(std::abs(GetContourSignedArea(fitted.GetElements())), 0.5)
            << sweep << ' ' << begin << ' ' << gap;
        EXPECT_EQ(fitted.IsClosed(), gap == 0);
      }
    }
  }
}

// Of the circle only a point on its far side lies away from the lines, by a whole diameter.
TEST(FitArcs, KeepsLoops) {
  const Arc circle(Point(0, 0), 1, 355, 360);
  // The direction at 275 degrees is square to the radius at 355, so both lines touch the circle at
  // the joint.
  const Point joint = circle.GetStartPoint(), along = circle.GetPointAtAngle(275) * 5;
  Contour contour;
  contour.AddGeometry(MakeAutoPointer<Line>(joint - along, joint));
  contour.AddGeometry(MakeAutoPointer<Arc>(circle));
  contour.AddGeometry(MakeAutoPointer<Line>(joint, joint + along));
  // The lines are 5 long each and the circle adds 2 pi, about 16.28 in all; without the loop only
  // 10 would remain.
  EXPECT_NEAR(FitArcs(contour, 100, 0.02).GetLength(), contour.GetLength(), 0.1);
}

TEST(FitArcs, RefusesOtherElementsAndLeadingPoints) {
  Contour contour;
  contour.AddGeometry(MakeAutoPointer<kr2dPoint<double>>(Point(0, 0)));
  // A point on its own is handed back, but once a line follows it the contour is refused.
  EXPECT_EQ(FitArcs(contour, 1, 1).GetElements().size(), 1u);
  contour.AddGeometry(MakeAutoPointer<Line>(Point(0, 0), Point(1, 0)));
  EXPECT_THROW(FitArcs(contour, 1, 1), misc::krException);
  // Replaces the leading point by a line of no length, which is refused as well.
  contour.GetElements()[0] = MakeAutoPointer<Line>(Point(0, 0), Point(0, 0));
  EXPECT_THROW(FitArcs(contour, 1, 1), krcadcamException);
}

}  // namespace
}  // namespace cadcam
