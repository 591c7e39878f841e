/*
 * Checks the way from moves in the plane of the axis to tool positions in space, first for the
 * converter by itself and then for whole roughing and finishing runs. The results are measured
 * back into a place along the axis and a distance from it, so the expected values can stay in
 * plain profile coordinates. The tests share one set of settings, of which each takes its own copy
 * and changes what it needs.
 */
#include "toolpathstrategies/turnmill/krturnmill.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/job/c5axistool.h"
#include "mathdef/krmatrix.h"
#include "misc/krupdatehandlermanager.h"
#include "toolpathstrategies/turnmill/krturnmill2dto3dconverter.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr double kCutTolerance = 0.01, kStepover = 4;
// A base away from the origin and a slanting axis let a mixed-up coordinate or a forgotten base
// show. GetU and GetRadius need the axis to have length 1.
const Point kBase{3, -4, 5}, kAxis = Point(1, 2, -3).Normalized();

TurnMillSettings GetSettings() {
  // Static, because the settings hold a mere pointer to the tool and are returned from here.
  static const C5AxisTool tool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  TurnMillSettings settings;
  settings.tool = &tool;
  settings.axisBasePoint = kBase;
  settings.axisDirection = kAxis;
  settings.cutTolerance = kCutTolerance;
  settings.depthStep = 2;
  settings.stepover = kStepover;
  settings.fastStepover = 400;
  settings.rampAngle = 3;
  settings.transitionRadius = 5;
  settings.feedRate = 1000;
  settings.plungeFeedRate = 500;
  settings.retractFeedRate = 2000;
  settings.feedPlaneDistance = 5;
  settings.retractDistance = 10;
  return settings;
}

double GetU(const Point& point) {
  return (point - kBase).Dot(kAxis);
}
double GetRadius(const Point& point) {
  return (point - kBase).Cross(kAxis).Length();
}

TurnMillMove Cut(const TurnMillMove::Point& start, const TurnMillMove::Point& end, uint32_t side = 1) {
  return {TurnMillMove::RoughingCut, side, start, end, 0};
}

}  // namespace

TEST(krTurnMill2DTo3DConverter, PlacesTheToolLikeTurningThePart) {
  TurnMillSettings settings = GetSettings();
  settings.tiltingAngle = 20;
  krTurnMill2DTo3DConverter converter(settings);
  CContour contour;
  const TurnMillPosition position{7, 11, 2.5, -1.5};
  converter.AddPoint({0, 1, 0, 0}, 1, contour, false);  // tells where the part's angle 0 is
  converter.AddPoint(position, 0.5, contour);

  const Point zero(contour.points[0].toolAxis), across = kAxis.Cross(zero);
  // This first axis has to stand at right angles to the part's axis in spite of the tilt of 20
  // degrees, as the expected place below is built upon it.
  EXPECT_NEAR(zero.Dot(kAxis), 0, 1e-12);
  cadcam::krMatrix<double, 4, 4> tilt, turn;
  tilt.SetRotationAroundAxis(across, settings.tiltingAngle);
  // The position has its angle in radians, the matrix takes degrees.
  turn.SetRotationAroundAxis(kAxis, position.angle * 180 / std::acos(-1));
  Point place = kAxis * position.u + zero * position.v, axis = zero;
  place.Transform(tilt);
  // The tilt turns about this same direction and so leaves a shift along it as it is. The turn of
  // the part must come last, since it carries tilt and shift along.
  place += across * position.w;
  place.Transform(turn);
  axis.Transform(tilt).Transform(turn);
  EXPECT_NEAR((contour.points[1].position - kBase - place).Length(), 0, 1e-12);
  EXPECT_NEAR((Point(contour.points[1].toolAxis) - axis).Length(), 0, 1e-12);
  EXPECT_EQ(contour.points[1].feedRatePercent, 50);
}

TEST(krTurnMill2DTo3DConverter, WindsCutsAroundThePart) {
  for (const uint32_t side : {0, 1}) {
    SCOPED_TRACE(side);
    krTurnMill2DTo3DConverter converter(GetSettings());
    const auto contour = converter.ConvertMove(Cut({10, 20, 0}, {33, 20, 0}, side));
    const auto& points = contour->points;
    ASSERT_GT(points.size(), 100);
    EXPECT_FALSE(contour->linkType);
    EXPECT_NEAR(GetU(points.front().position), 10, 1e-9);
    EXPECT_NEAR(GetU(points.back().position), 33, 1e-9);

    double turned = 0;
    std::vector<double> places{10};  // after each turn
    for (size_t i = 1; i < points.size(); ++i) {
      const Point &from = points[i - 1].position, &to = points[i].position;
      EXPECT_NEAR(GetRadius(to), 20, 1e-9);
      // The middle of a chord is where it cuts deepest. At radius 20 a depth of 0.01 allows steps
      // of about 0.063 rad, which makes some 100 points a turn.
      EXPECT_GE(GetRadius((from + to) / 2), 20 - kCutTolerance);
      const Point a(points[i - 1].toolAxis), b(points[i].toolAxis);
      // The signed angle between neighbouring tool axes, with its sign swapped for side 0, so that
      // the sum grows on both sides.
      turned += std::atan2(a.Cross(b).Dot(kAxis), a.Dot(b)) * (side == 1 ? 1 : -1);
      // The list starts with one entry, so its size is the number of the turn being waited for:
      // the second entry is the place after 2 pi.
      if (turned >= places.size() * 2 * std::acos(-1) - 1e-9) places.push_back(GetU(to));
    }
    EXPECT_NEAR(places[1], 10, 1e-9) << "first a whole turn on the spot";
    // A turn is noticed at the first point past it, up to one step late. That adds about 4 / 100 =
    // 0.04 to the stepover, which the 0.1 allows for.
    for (size_t i = 1; i < places.size(); ++i) EXPECT_LE(places[i] - places[i - 1], kStepover + 0.1);
  }
}

TEST(krTurnMill2DTo3DConverter, RefusesToTurnForEver) {
  TurnMillSettings settings = GetSettings();
  EXPECT_THROW(krTurnMill2DTo3DConverter(settings).ConvertMove(Cut({0, 20, 0}, {0, 1e-9, 0})),
               misc::krException);
  // The cut now goes down by just 2, so its depth cannot be the cause of the exception.
  settings.axisOffset = -2;  // the ramp then leads upwards
  EXPECT_THROW(krTurnMill2DTo3DConverter(settings).ConvertMove(Cut({0, 20, 0}, {0, 18, 0})),
               misc::krException);
}

TEST(krTurnMill, RoughingIsOnePath) {
  const TurnMillPolylines part{{{0, 0}, {0, 20}, {30, 12}, {60, 12}, {60, 20}, {90, 20}, {90, 0}}};
  const TurnMillPolylines stock{{{-5, 0}, {-5, 25}, {95, 25}, {95, 0}}};
  TurnMillSettings settings = GetSettings();
  settings.minU = -5;
  settings.maxU = 95;
  settings.maxV = 25;
  settings.cuttingMode = 1;
  settings.biDirectional = false;  // so that the part always turns the same way
  const auto progress = misc::MakeAutoPointer<interact::krUpdateHandlerExecutant>(
      interact::krUpdateHandlerManager::CreateFakeRootExecutant(L""));
  TPCuts cuts;
  krTurnMill(settings).CreateRoughingCuts(part, stock, progress, cuts);

  const auto& contours = cuts.GetPassList().front().GetSliceList().front().GetContList();
  // Without enough contours the loop below would have little or nothing to compare.
  ASSERT_GT(contours.size(), 20);
  const CContour* last = nullptr;
  for (const auto& contour : contours) {
    if (last) {
      // Compared in space, so the part's angle has to carry on from contour to contour as well,
      // not just u and radius.
      EXPECT_NEAR((last->points.back().position - contour->points.front().position).Length(), 0, 1e-6);
    }
    last = &*contour;
  }
}

TEST(krTurnMill, FinishingFollowsTheProfile) {
  // An upright wall, a groove, a cone, and a shoulder that reaches beyond the stock.
  const TurnMillPolylines part{
      {{-5, 0}, {-5, 15}, {20, 15}, {20, 8}, {40, 8}, {40, 20}, {60, 10}, {120, 10}, {120, 0}}};
  TurnMillSettings settings = GetSettings();
  settings.minU = -10;
  settings.maxU = 100;
  TPCuts cuts;
  krTurnMill(settings).CreateFinishingCuts(part, cuts);

  std::vector<cadcam::krTPoint2d<double>> corners;
  for (const auto& contour : cuts.GetPassList().front().GetSliceList().front().GetContList()) {
    const Point &start = contour->points.front().position, &end = contour->points.back().position;
    // The first contour gives its start and its end, the others their end: six contours make the
    // seven corners expected.
    if (corners.empty()) corners.emplace_back(GetU(start), GetRadius(start));
    corners.emplace_back(GetU(end), GetRadius(end));
  }
  // The last piece of the profile runs on to 120 but is cut off at maxU, hence the corner at 100.
  const cadcam::krTPoint2d<double> expected[] = {{-5, 15}, {20, 15}, {20, 8},  {40, 8},
                                                 {40, 20}, {60, 10}, {100, 10}};
  ASSERT_EQ(corners.size(), std::size(expected));
  for (size_t i = 0; i < corners.size(); ++i)
    EXPECT_NEAR((corners[i] - expected[i]).Length(), 0, kCutTolerance) << i;
}
