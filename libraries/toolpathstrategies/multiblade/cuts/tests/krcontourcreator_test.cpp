/*
 * Checks the layer contours that krContourCreator makes from a wheel's hub, top and blade
 * silhouette, all given as profiles with the distance from the axis in x and the height in y. The
 * tests shape a wheel, choose offsets and blend values, create the layer and measure it against
 * the hub or the blades. A contour's t runs from the trailing end at 0 to the leading end at its
 * length. Where a ball is meant to roll on the layer, its centre is the contour's point moved
 * along the unit normal by the ball's radius.
 */
#include "toolpathstrategies/multiblade/cuts/krcontourcreator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "cadcam/measure/krdistcalcpolyline.h"
#include "meshtools/revolved/krcontour.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "toolpathstrategies/multiblade/tool/krretracttolayer.h"

namespace {

using namespace RotConfSpace;
using Point2d = krContour::Point;

constexpr double kBallRadius = 3;

// A piece of an ellipse about (100, 60), from the trailing end inwards and up. The hub's values,
// 80 and 60, lead from (100, 0) at 0 degrees to (20, 60) at 90; the top's, 45 and 52, would start
// 8 higher and end at (55, 60).
std::vector<Point2d> MakeProfile(double radiusLoss, double height, double from = 0, double to = 90) {
  std::vector<Point2d> points;
  for (int i = 0; i <= 300; ++i) {
    const double a = (from + (to - from) * i / 300) * std::numbers::pi / 180;
    points.push_back({100 - radiusLoss * std::sin(a), 60 - height * std::cos(a)});
  }
  return points;
}

// A wheel whose blades reach beyond the hub's profile at the leading end.
struct Wheel : krWheel {
  Wheel() {
    using Point = cadcam::krTPoint3d<double>;
    space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
    hubContour = krContour::FromPoints(MakeProfile(80, 60));
    topContour = krContour::FromPoints(MakeProfile(45, 52, 2, 86));
    for (const Point2d& point : MakeProfile(45, 52, 2, 86)) bladeSilhouette.AddPoint(point);
    // The hub ends at (20, 60). This point lies 4 higher, so a layer that merely copied the hub
    // would end too early for it.
    bladeSilhouette.AddPoint({25, 64});
  }
  krContourCreator Create(const krImpellerLayerInfo& info) const {
    return krContourCreator(krImpellerParams(measures::krUnitsFactory::Units::Metric), *this, info,
                            kBallRadius, 0.01);
  }
};

TEST(krContourCreator, LayersStandOnTheHubAndReachBeyondTheBlades) {
  const Wheel wheel;
  for (const double offset : {0.0, 5.0}) {
    krImpellerLayerInfo info;
    info.hubOffset = offset;
    const krContourCreator creator = wheel.Create(info);
    const krContour& layer = *creator.GetContour()->GetContour();
    for (const krContourElement& element : layer.GetElements()) {
      // The space's axis is z, so the profile's point (x, y) becomes (x, 0, y) in space, and the
      // signed distance is positive outside the hub.
      const double distance = wheel.hubContour->GetSignedDistance(*wheel.space, {element.x, 0, element.y});
      EXPECT_NEAR(distance, offset, 0.05);
      EXPECT_GT(element.x, 0);
    }
    for (const Point2d& point : wheel.bladeSilhouette.GetPoints()) {
      const double t = layer.GetTAtPoint(point.x, point.y);
      // Blade points must have a ball's radius of layer left on both sides, so that t is not just
      // one of the contour's ends.
      EXPECT_TRUE(t >= kBallRadius && t <= layer.GetLength() - kBallRadius) << t;
    }
    EXPECT_EQ(creator.GetLayerDefinition()->GetVMax(), layer.GetLength());
    EXPECT_FALSE(layer.HasBoundaryPoints());
    EXPECT_FALSE(creator.GetShroudContour());
    // The lowest centres don't move with the layer: with an offset of 5, too, they stay just the
    // ball's radius of 3 above the hub.
    const krContourElement lowest = creator.GetLowestCenterContour()->FindT(50);
    EXPECT_NEAR(wheel.hubContour->GetSignedDistance(*wheel.space, {lowest.x, 0, lowest.y}), 3, 0.02);
  }
}

TEST(krContourCreator, LayersBelowTheShroudStayAboveTheHub) {
  const Wheel wheel;
  krImpellerLayerInfo info;
  info.blendValue = 1;
  info.shroudOffset = -20;
  const krContourCreator creator = wheel.Create(info);
  const krContour& layer = *creator.GetContour()->GetContour();
  const auto getDistance = [&wheel](const krContour& contour, const krContourElement& element) {
    return contour.GetSignedDistance(*wheel.space, {element.x, 0, element.y});
  };
  double highest = 0;
  for (const krContourElement& element : layer.GetElements()) {
    const double toHub = getDistance(*wheel.hubContour, element);
    EXPECT_GT(toHub, -0.05);
    highest = std::max(highest, toHub);
    // An element lies either on the hub or 20 below the top; 0.5 leaves room for the place where
    // the one goes over into the other.
    EXPECT_TRUE(toHub < 0.5 || std::abs(getDistance(*wheel.topContour, element) + 20) < 0.5);
  }
  // Without this a layer that stayed on the hub all the way would pass the check in the loop, too.
  EXPECT_GT(highest, 5);
  // The blades are lower than 20 at the trailing end: there the layer runs on the hub.
  ASSERT_TRUE(layer.HasBoundaryPoints());
  // The boundary points enclose the stretch on the hub. At the second one the layer leaves it
  // towards the leading end, so there it has to be 20 below the top already.
  const Point2d end = layer.GetSecondBoundaryPoint();
  EXPECT_NEAR(wheel.topContour->GetSignedDistance(*wheel.space, {end.x, 0, end.y}), -20, 1);
}

// Also where it runs on straight beyond the hub's end, beside the blades.
TEST(krContourCreator, TheLowestLayerBelowTheShroudLiesOnTheHub) {
  krImpellerLayerInfo info;
  info.blendValue = 1;
  // Deeper than the blades are high anywhere, so the stretch on the hub has to cover the whole
  // layer, with its boundary points at t = 0 and at the full length.
  info.shroudOffset = -100;
  const krContourCreator creator = Wheel().Create(info);
  const krContour& layer = *creator.GetContour()->GetContour();
  ASSERT_TRUE(layer.HasBoundaryPoints());
  EXPECT_LT(cadcam::Distance(layer.GetFirstBoundaryPoint(), layer.FindT(0).GetPoint()), 1e-9);
  EXPECT_LT(cadcam::Distance(layer.GetSecondBoundaryPoint(), layer.FindT(layer.GetLength()).GetPoint()),
            1e-9);
}

// Below the hub's edge the shroud's offset meets the side of the disc. The ball rolls round that edge.
TEST(krContourCreator, LayersBelowTheShroudPassTheSideOfTheDisc) {
  Wheel wheel;
  std::vector<Point2d> hub = MakeProfile(80, 60);
  // The side of the disc goes 6 down from the edge at (100, 0). The top ends about 8 above that
  // edge, so offsets from 9 to 14 come out about 1 to 6 below it, beside the disc.
  hub.insert(hub.begin(), {100, -6});
  wheel.hubContour = krContour::FromPoints(hub);
  for (const double shroudOffset : {-9, -10, -12, -14, -40, -60}) {
    SCOPED_TRACE(shroudOffset);
    krImpellerLayerInfo info;
    info.blendValue = 1;
    info.shroudOffset = shroudOffset;
    const krContourCreator creator = wheel.Create(info);
    const krContour& layer = *creator.GetContour()->GetContour();
    double lowest = 1e308, highest = 0;
    // The range of t that the blades take up on the layer. It serves twice: for the room left at
    // the ends, and to tell whether the stretch on the hub goes beyond the blades on both sides.
    for (const Point2d& point : wheel.bladeSilhouette.GetPoints()) {
      const double t = layer.GetTAtPoint(point.x, point.y);
      lowest = std::min(lowest, t), highest = std::max(highest, t);
    }
    EXPECT_GE(lowest, kBallRadius);
    EXPECT_LE(highest, layer.GetLength() - kBallRadius);
    // Layers that lie on the hub all along the blades are the last ones.
    ASSERT_TRUE(layer.HasBoundaryPoints());
    const Point2d first = layer.GetFirstBoundaryPoint(), second = layer.GetSecondBoundaryPoint();
    const bool isOnHub =
        layer.GetTAtPoint(first.x, first.y) < lowest && layer.GetTAtPoint(second.x, second.y) > highest;
    EXPECT_EQ(isOnHub, shroudOffset <= -40);
  }
}

// Cuts round blades close only where the ball gets clear of them, which takes longer round an edge.
TEST(krContourCreator, LayersGoOnBelowTheRimUntilTheBallIsClearOfTheBlades) {
  for (const double beyondBlades : {0.5, 1.5, 4.0, 8.0}) {
    Wheel wheel;
    std::vector<Point2d> hub = MakeProfile(80, 60);
    // From the blades' foot at (100, 0) the hub runs level for this length and then drops by 5.
    // The ball has to go round that rim before it gets away from the blades.
    hub.insert(hub.begin(), {{100 + beyondBlades, -5}, {100 + beyondBlades, 0}});
    wheel.hubContour = krContour::FromPoints(hub);
    wheel.bladeSilhouette.AddPoint({100, 0});
    for (const double bladeOffset : {0.0, 4.0, 9.0}) {
      krImpellerLayerInfo info;
      info.bladeOffset = bladeOffset;
      const krContourElement end = wheel.Create(info).GetContour()->GetContour()->FindT(0);
      // The ball at the very end of the layer. With a blade offset of 9 its centre must be more
      // than 12 from the silhouette's points, farther than the drop of 5 alone would take it.
      const Point2d center = end.GetPoint() + end.GetUnitNormal() * kBallRadius;
      for (const Point2d& point : wheel.bladeSilhouette.GetPoints())
        EXPECT_GT(Distance(center, point), kBallRadius + bladeOffset) << beyondBlades << ' ' << bladeOffset;
    }
  }
}

// Beyond the trailing end, where the hub runs straight outwards. A chamfer goes on as it is, and so does a
// long straight end.
TEST(krContourCreator, LayersGoOnAsSmoothHubsDo) {
  struct Case {
    std::vector<Point2d> beforeCurve;
    double slope;
  };
  for (const Case& c : {Case{{}, 0}, {{{101, -1}}, -1}, {{{120, 0}}, 0}}) {
    std::vector<Point2d> hub = c.beforeCurve;
    const std::vector<Point2d> fine = MakeProfile(80, 60);
    // Taking one point in ten leaves chords of 3 degrees. The first falls outwards by 0.08 over
    // 4.2, so going on along it for 4 or more would miss the level line by more than the 0.02
    // allowed below.
    for (size_t i = 0; i < fine.size(); i += 10) hub.push_back(fine[i]);
    Wheel wheel;
    wheel.hubContour = krContour::FromPoints(hub);
    // A blade point 10 beyond the hub makes the layer go on, so that there is a lengthened end to
    // look at.
    wheel.bladeSilhouette.AddPoint({hub.front().x + 10, 8});
    const Point2d end = wheel.Create({}).GetContour()->GetContour()->FindT(0).GetPoint();
    EXPECT_GT(end.x, hub.front().x + 4);
    EXPECT_NEAR(end.y, hub.front().y + c.slope * (end.x - hub.front().x), 0.02);
  }
}

TEST(krContourCreator, BallsPassAboveTheValleyWhereALayerMeetsTheHub) {
  const Wheel wheel;
  for (const double shroudOffset : {-10, -15, -20, -25, -30}) {
    krImpellerLayerInfo info;
    info.blendValue = 1;
    info.shroudOffset = shroudOffset;
    const krContourCreator creator = wheel.Create(info);
    const krContour& layer = *creator.GetContour()->GetContour();
    double lowest = 1e308;
    for (double t = 5; t < layer.GetLength() - 5; t += 0.05) {
      const krContourElement element = layer.FindT(t);
      const Point2d center = element.GetPoint() + element.GetUnitNormal() * kBallRadius;
      const double distance = wheel.hubContour->GetSignedDistance(*wheel.space, {center.x, 0, center.y});
      lowest = std::min(lowest, distance);
    }
    // The check works both ways: a smaller value means that the ball cuts into the hub in the
    // valley, a larger one that it doesn't get down to the hub anywhere.
    EXPECT_NEAR(lowest, kBallRadius, 0.01) << shroudOffset;
  }
}

// Each of the layers between two others meets the hub at another place.
TEST(krContourCreator, BallsPassAboveTheValleysOfLevelsToo) {
  const Wheel wheel;
  krImpellerLayerInfo info;
  info.blendValue = 1;
  info.upperBlendValue = 1;
  info.shroudOffset = -25;
  info.upperShroudOffset = -15;
  const auto creator = misc::MakeAutoPointer<krContourCreator>(wheel.Create(info));
  krRetractToLayer retract(info, creator, *wheel.space, 0.01);
  const krContour& layer = *creator->GetContour()->GetContour();
  double lowest = 1e308;
  for (const double level : {0.25, 0.5, 0.75}) {
    krCut cut;
    // The positions start out as ball centres on the lower layer, the one 25 below the top.
    // ApplyRetract then moves them in place to the level, so distances may be measured only after
    // it.
    for (double t = 5; t < layer.GetLength() - 5; t += 0.2) {
      const krContourElement element = layer.FindT(t);
      const Point2d center = element.GetPoint() + element.GetUnitNormal() * kBallRadius;
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({center.x, 0, center.y});
    }
    retract.ApplyRetract(level, cut, true);
    for (const auto& position : cut) {
      lowest =
          std::min(lowest, wheel.hubContour->GetSignedDistance(*wheel.space, position->GetSphereCenter()));
    }
  }
  // The smallest distance over all three levels: none of them may cut into the hub, and at least
  // one has to touch it.
  EXPECT_NEAR(lowest, kBallRadius, 0.01);
}

// Hubs are turned from cylinders, cones and faces.
TEST(krContourCreator, BallsTouchHubsWithCorners) {
  const std::vector<Point2d> hubs[] = {
      {{60, 0}, {60, 40}, {30, 70}},            // towards the axis
      {{110, 0}, {60, 20}, {45, 60}},           // a valley
      {{100, 0}, {80, 2}, {60, 40}, {30, 60}},  // both
  };
  for (const std::vector<Point2d>& corners : hubs) {
    for (const double radius : {1.0, 3.0, 8.0}) {
      SCOPED_TRACE(std::to_string(corners[0].x) + ", ball of " + std::to_string(radius));
      krWheel wheel;
      wheel.space = Wheel().space;
      wheel.hubContour = krContour::FromPoints(corners);
      std::vector<Point2d> top;
      // The top is the hub moved by 20 outwards and up, and the silhouette consists of the hub's
      // own corners, so only the hub shapes the layer.
      for (const Point2d& corner : corners) top.push_back(corner + Point2d(20, 20));
      wheel.topContour = krContour::FromPoints(top);
      for (const Point2d& corner : corners) wheel.bladeSilhouette.AddPoint(corner);
      const krContourCreator creator(krImpellerParams(measures::krUnitsFactory::Units::Metric), wheel, {},
                                     radius, 0.01);
      const cadcam::kr2dPolyLine<double> hub = wheel.hubContour->ToPolyLine();
      const cadcam::kr2dDistCalcPolyLine distance(hub);
      const krContour& layer = *creator.GetContour()->GetContour();
      double lowest = 1e308, highest = 0;
      for (double t = 2 * radius; t < layer.GetLength() - 2 * radius; t += 0.05) {
        const krContourElement element = layer.FindT(t);
        // Below zero the ball cuts into the hub, above zero it hovers over it.
        const double gap =
            distance.GetPointDistance(element.GetPoint() + element.GetUnitNormal() * radius) - radius;
        lowest = std::min(lowest, gap);
        highest = std::max(highest, gap);
      }
      // The limits differ on purpose: cutting in is held to 0.005 for all balls, while the gap may
      // grow with the ball, to 0.06 for a radius of 1 and 0.48 for 8.
      EXPECT_GT(lowest, -0.005);
      EXPECT_LT(highest, 0.06 * radius);
    }
  }
}

// On a hollow hub straight ends would lead into it.
TEST(krContourCreator, LayersFollowTheHubAsFarAsCutsAreLengthened) {
  Wheel wheel;
  wheel.bladeSilhouette = {};
  // The blades cover only the hub's middle, from 30 to 60 degrees, which leaves hub on both sides
  // for the layer to follow.
  for (const Point2d& point : MakeProfile(80, 60, 30, 60)) wheel.bladeSilhouette.AddPoint(point);
  krImpellerParams params(measures::krUnitsFactory::Units::Metric);
  params.GetTrimAndExtendParams().SetTrailTangentialExtensionLen(10);
  params.GetTrimAndExtendParams().SetLeadRadialExtensionLen(15);
  const krContourCreator creator(params, wheel, {}, kBallRadius, 0.01);
  const krContour& layer = *creator.GetContour()->GetContour();
  const auto getT = [&layer](const Point2d& point) { return layer.GetTAtPoint(point.x, point.y); };
  // The trailing extension of 10 lies before the blades' start and the leading one of 15 behind
  // their end, as t grows from trailing to leading. In all of this range the layer must lie on the
  // hub.
  const double from = getT(wheel.bladeSilhouette.GetStartPoint()) - 10;
  const double to = getT(wheel.bladeSilhouette.GetEndPoint()) + 15;
  for (double t = from; t <= to; t += 0.5) {
    const krContourElement element = layer.FindT(t);
    EXPECT_NEAR(wheel.hubContour->GetSignedDistance(*wheel.space, {element.x, 0, element.y}), 0, 0.02) << t;
  }
}

// The layer bends just before the end, above which the blades' edge leans out.
TEST(krContourCreator, LayersReachBeyondEdgesThatLeanOut) {
  Wheel wheel;
  const std::vector<Point2d> hub = {{70, 0}, {69, 0}, {40, 17}}, edge = {{69, 0}, {70.2, 6}};
  wheel.hubContour = krContour::FromPoints(hub);
  wheel.topContour = krContour::FromPoints({{70.2, 6}, {45, 30}});
  wheel.bladeSilhouette = cadcam::kr2dPolyLine<double>({{69, 0}, {70.2, 6}, {45, 30}, {41, 16}, {69, 0}});
  const krContourCreator creator = wheel.Create({});
  const krContourElement end = creator.GetContour()->FindT(0);
  const Point2d ball = end.GetPoint() + end.GetUnitNormal() * kBallRadius;
  const Point2d way = edge[1] - edge[0];
  // The cross product divided by the length is the distance from the edge's line, positive on the
  // outside. A centre at (75, 3) would give (6 * 6 - 3 * 1.2) / 6.12 = 5.3, which is more than the
  // radius of 3.
  EXPECT_GT((ball - edge[0]).Cross(way) / way.Length(), kBallRadius);
}

// The top of blades that end above the hub, at a gap from a steep nose in front of them, goes down their
// leading edges.
TEST(krContourCreator, LayersBetweenHubAndTipsPassAboveANose) {
  Wheel wheel;
  std::vector<Point2d> hub = {{47.5, -4}, {47.5, 0}, {18, 16.6}};
  // The nose is a quarter of an ellipse from the blades' foot at (18, 16.6) to the axis at (0,
  // 28.6).
  for (int i = 1; i <= 30; ++i) {
    const double a = i * std::numbers::pi / 60;
    hub.push_back({18 * std::cos(a), 16.6 + 12 * std::sin(a)});
  }
  // The last stretch runs down the leading edge and ends at 19.1, which leaves the gap of 2.5
  // above the hub's 16.6.
  const std::vector<Point2d> top = {{47.4, 8}, {18, 24.2}, {18, 19.1}};
  wheel.hubContour = krContour::FromPoints(hub);
  wheel.topContour = krContour::FromPoints(top);
  wheel.bladeSilhouette = cadcam::kr2dPolyLine<double>({{47.4, 0}, top[0], top[1], {18, 16.6}, {47.4, 0}});
  const cadcam::kr2dPolyLine<double> profile(hub);
  const cadcam::kr2dDistCalcPolyLine distance(profile);
  for (const double blendValue : {0.2, 0.4, 0.6, 0.8}) {
    krImpellerLayerInfo info;
    info.blendValue = blendValue;
    const krContourCreator creator = wheel.Create(info);
    double lowest = 1e308;
    for (const krContourElement& element : creator.GetContour()->GetContour()->GetElements()) {
      const double gap =
          distance.GetPointDistance(element.GetPoint() + element.GetUnitNormal() * kBallRadius);
      lowest = std::min(lowest, gap - kBallRadius);
    }
    EXPECT_GT(lowest, -0.02) << blendValue;
  }
}

// Outlines are put together from what is seen of the blades from several sides, each with its own rounding.
TEST(krContourCreator, StandingOutlinesCloseWhereTheBladesOutlineAlmostDoes) {
  krImpellerLayerInfo info;
  info.upperHubOffset = 10;
  Wheel wheel;
  const std::vector<Point2d> hub = MakeProfile(80, 60);
  // Appended backwards, the hub makes an outline of the silhouette: along the top and back along
  // the hub. It ends at (100, 0) and so doesn't meet its start at about (98.4, 8).
  for (auto point = hub.rbegin(); point != hub.rend(); ++point) wheel.bladeSilhouette.AddPoint(*point);
  const auto getArea = [&] {
    double area = 0;
    for (const auto& outline : wheel.Create(info).GetStandingOutlines(info, 0.01)) area += outline.Area();
    return area;
  };
  const double expected = getArea();
  // Makes sure that there is an area at all; otherwise two empty results would count as equal
  // below.
  EXPECT_GT(expected, 100);
  const Point2d start = wheel.bladeSilhouette.GetStartPoint();
  // Near 8 doubles lie about 2e-15 apart, so this point remains distinct from the start. The
  // outline then closes with a piece 1e-14 long, which must not change the area.
  wheel.bladeSilhouette.AddPoint(start + Point2d(0, 1e-14));
  wheel.bladeSilhouette.AddPoint(start);
  EXPECT_NEAR(getArea(), expected, 1e-6);
}

TEST(krContourCreator, LayersEndAtTheAxis) {
  const Wheel wheel;
  krImpellerLayerInfo info;
  info.hubOffset = -30;  // the leading end would lie 10 beyond the axis
  const krContourCreator creator = wheel.Create(info);
  const auto& elements = creator.GetContour()->GetContour()->GetElements();
  // The last element is the leading end. It has to lie on the axis itself, as the layer is to be
  // ended there and not merely somewhere before it.
  EXPECT_NEAR(elements.back().x, 0, 1e-9);
  for (const krContourElement& element : elements) EXPECT_GE(element.x, 0);
}

}  // namespace
