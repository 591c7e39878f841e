/*
 * Checks how the clearance about a part is sized and how it reaches the link parameters. Both
 * tests use the same truncated cone and three cuts on its flank. The first compares the detected
 * sphere with a scan of centers along the axis, judged by how far the tool must back out at the
 * cuts' ends. The second adapts whole parameter sets, metric and inch, and reads back the
 * cylinder, the distances and the link action.
 */
#include "toolpathstrategies/multiblade/output/adaptlinkparams.h"

#include <gtest/gtest.h>

#include "cadcam/shapes/krmeshfactory.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmovehandling.h"
#include "params/krtpcalcmethodsparams.h"

namespace {

using namespace RotConfSpace;
using Point = cadcam::krTPoint3d<double>;
using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

Mesh MakeCone() {
  return misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::krMeshFactory::CreateRevolvedMesh(
      measures::krUnitsFactory::Metric, cadcam::kr2dPolyLine<double>({{0, 0}, {100, 0}, {20, 60}, {0, 60}}),
      0.1, cadcam::krRevolutionAxis::Z));
}

// Cuts whose ends lean outwards at several heights.
TPCuts MakeCuts() {
  TPCuts cuts;
  ContourList& contours = cuts.GetPassList().emplace_back().GetSliceList().emplace_back().GetContList();
  for (const double lean : {0.1, 0.5, 1.2}) {
    const auto cut = misc::MakeAutoPointer<CContour>();
    const CIntersectionPoint::Vector axis(std::sin(lean), 0, std::cos(lean));
    // Both ends stay on the cone's flank, which loses 80 of radius over 60 of height, just as 60 *
    // lean stands to 45 * lean: a lean of 0.5 gives radius 70 at height 22.5.
    cut->AddTail({{100 - 60 * lean, 0, 45 * lean}, axis});
    cut->AddTail({{0, 100 - 60 * lean, 45 * lean}, {0, axis.x, axis.z}});
    contours.push_back(cut);
  }
  return cuts;
}

// Adds up how far the tool goes along its axis from both ends of each cut until it leaves the
// sphere. The halving needs ends inside the sphere and ways out shorter than 1000: then the radius
// is crossed just once.
double GetWay(const TPCuts& cuts, const Point& center, double radius) {
  double sum = 0;
  for (const auto& cut : cuts.GetPassList().front().GetSliceList().front().GetContList()) {
    for (const CIntersectionPoint* end : {&cut->points.front(), &cut->points.back()}) {
      double low = 0, high = 1000;
      while (high - low > 1e-9) {
        const double middle = (low + high) / 2;
        (Distance(end->position + Point(end->toolAxis) * middle, center) < radius ? low : high) = middle;
      }
      sum += low;
    }
  }
  return sum;
}

TEST(AdaptLinkParams, SpheresEncloseThePartAndKeepWaysShort) {
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const Mesh cone = MakeCone();
  const TPCuts cuts = MakeCuts();
  const krClearanceDimensions found = DetectClearanceDimensions(space, {cone}, cuts, 12);
  EXPECT_NEAR(112, found.cylinderRadius, 1e-9);
  // The least radius about a center, with the margin of 12. At height 0 the rim decides: 100 + 12
  // = 112, as the top edge is only about 63 away.
  const auto getNeeded = [&](const Point& center) {
    double needed = 0;
    for (const Point& p : cone->GetPoints()) needed = std::max(needed, Distance(p, center) + 12);
    return needed;
  };
  EXPECT_GE(found.sphereRadius, getNeeded(found.sphereCenter) - 1e-9);
  EXPECT_LT(found.sphereRadius, getNeeded(found.sphereCenter) + 1);
  double shortest = 1e9;
  for (double z = -60; z <= 120; z += 0.5)
    shortest = std::min(shortest, GetWay(cuts, {0, 0, z}, getNeeded({0, 0, z})));
  // The scan moves in steps of 0.5 and takes the least radius, while the found sphere may be
  // almost 1 larger, so its way is given some slack.
  EXPECT_LT(GetWay(cuts, found.sphereCenter, found.sphereRadius), shortest * 1.01 + 1);
}

TEST(AdaptLinkParams, TheClearanceTurnsAboutThePart) {
  for (const auto units : {measures::krUnitsFactory::Metric, measures::krUnitsFactory::Inch}) {
    kr5axParams params(units);
    krLinkParams& links = params.GetLinkParams();
    EXPECT_THROW(CheckClearanceType(params), misc::krException);  // a plane
    links.SetClearanceType(krLinkParams::ClearanceType::ClearanceAutomatic);
    krImpellerCutParams& cutParams =
        params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
    cutParams.SetAutodetectDimensionAndPositionFlg(true);
    cutParams.SetAutomaticLinkBetweenSlicesFlg(true);
    kr5axImpellerGeos geometry;
    geometry.BladeSurfaces = misc::MakeAutoPointer<std::vector<Mesh>>(1, MakeCone());
    const Point axis = Point(1, 2, 2) / 3;
    AdaptLinkParams(params, cadcam::krTCylCoordSpace<double>(Point(0, 0, 5), axis), geometry, MakeCuts(), 6);
    EXPECT_EQ(krLinkParams::ClearanceType::ClearanceCylinder, links.GetClearanceType());
    EXPECT_EQ(axis, links.GetCylinderCustomDirection());
    EXPECT_GT(links.GetClearanceRadius(), 100);
    // Any point on the axis will do: as the direction has unit length, the cross product's length
    // is the distance from the line.
    EXPECT_LT((links.GetCylinderThroughPoint() - Point(0, 0, 5)).Cross(axis).Length(), 1e-9);
    // The expected distances are fixed in millimetres: 500 becomes about 19.69 in inches.
    const double mm = measures::krUnitsFactory::GetScaleFactor(measures::krUnitsFactory::Metric, units);
    EXPECT_NEAR(500 * mm, links.GetRetractPlaneIncremental(), 1e-9);
    EXPECT_NEAR(5 * mm, links.GetAirMoveSafetyDistance(), 1e-9);
    EXPECT_EQ(krMoveHandling::Action::ActionGapRapidPlane,
              links.GetLinkBetweenSlices().GetSmallMoveHandling().GetAction());
  }
}

}  // namespace
