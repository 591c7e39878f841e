/*
 * Puts collars in the way of two channels and checks where their slices end afterwards. Each case
 * builds the channels anew, gives the collars to the checker, ends the cuts and then looks at both
 * ends of every slice. Along the straight contour t equals the height, so a face at 58 ends the
 * cuts of a ball of radius 1 at 57.
 */
#include "toolpathstrategies/multiblade/roughing/endbesidecollars.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using test::GetTs;
using Ts = std::vector<std::vector<double>>;
using Point = cadcam::krTPoint3d<double>;

constexpr double kRoom = 1e-4, kNear = 0.01;  // between the walls the ball is looked at in steps

krBallOnContourCollisionChecker::Mesh MakeRing(const cadcam::kr2dPolyLine<double>& profile) {
  const auto ring =
      meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 1e-4, measures::krUnitsFactory::Metric);
  return misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{ring});
}

// A ring round the hub, or a post of 0.2 at one angle, from this height on.
krBallOnContourCollisionChecker::Mesh MakeCollar(double from, double to, std::optional<double> angle = {}) {
  // The post is just two flat faces, at from and to, of two triangles each; its sides stay open. A
  // ball that comes along t meets a face first.
  cadcam::krTriangleCollector<double> triangles(1e-9);
  if (angle) {
    const Point out(std::cos(*angle), std::sin(*angle), 0), aside(-out.y * 0.1, out.x * 0.1, 0);
    for (const double z : {from, to}) {
      const Point foot = out * Channel::kHubRadius + Point(0, 0, z), top = foot + out * 3;
      triangles.AddTriangle(foot - aside, foot + aside, top + aside);
      triangles.AddTriangle(foot - aside, top + aside, top - aside);
    }
  } else {
    return MakeRing({{from, 9}, {from, 13}, {to, 13}, {to, 9}});
  }
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(triangles);
  return misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{mesh});
}

// The ball has a radius of 1. It touches a wall when its centre is as far in front of it.
TEST(EndBesideCollars, AllSlicesOfAChannelEndWhereTheBallTouches) {
  const Channel channel;
  // Channels run from 10 to 60. A ring up to 12 moves the start to 13, while those from 61.5 and
  // up to 8.5 stay 0.5 out of reach. The gentle ring rises by 0.1 per t: a centre at radius 11 is
  // 1 away from it where (1 - 0.1 * (t - 50)) / sqrt(1.01) = 1, at 49.95. The ring round 35 is to
  // shorten nothing, as the ends don't touch it.
  const struct {
    const char* name;
    std::vector<krBallOnContourCollisionChecker::Mesh> collars;
    double low, high;                          // of the channel from 0 to 1 radian
    double lowOfOther = 10, highOfOther = 60;  // of that from 2 to 3
  } cases[] = {
      {"a ring in front", {MakeCollar(58, 70)}, 10, 57, 10, 57},
      {"rings on both sides", {MakeCollar(58, 70), MakeCollar(2, 12)}, 13, 57, 13, 57},
      {"rings that the cuts don't reach", {MakeCollar(61.5, 70), MakeCollar(2, 8.5)}, 10, 60},
      {"a post between one channel's walls", {MakeCollar(58, 59, 0.5)}, 10, 57},
      {"a ring that rises gently", {MakeRing({{50, 10}, {70, 12}})}, 10, 49.95, 10, 49.95},
      {"a ring in the middle, between two ways", {MakeCollar(34.5, 36)}, 10, 60},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    krRoughingAreas areas;
    for (const double first : {0.0, 2.0}) {
      const auto area = std::make_shared<krRoughingArea>();
      area->first = std::make_shared<krDirRoughingArea>();
      // Only the two walls get slices, with positions at 10, 35 and 60. So an end at 57 has to be
      // made between positions, and the post at 0.5 has to be found between slices.
      for (const double place : {0.0, 1.0})
        (*area->first)[place] = channel.MakeSlice([&](double) { return first + place; }, {{10, 35, 60}});
      areas.push_back(area);
    }
    krBallOnContourCollisionChecker checker(misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(
                                                Point(0, 0, 0), Point(0, 0, 1), Point(1, 0, 0)),
                                            Channel::kBallRadius);
    for (const auto& collar : c.collars) checker.AddMesh(collar, 0);
    const krCachedContour layer(
        krContour::FromPoints({{Channel::kHubRadius, 0}, {Channel::kHubRadius, Channel::kLength}}));
    EndBesideCollars(checker, layer, kRoom, areas);
    for (const auto& [area, low, high] :
         {std::tuple(areas.front(), c.low, c.high), {areas.back(), c.lowOfOther, c.highOfOther}}) {
      for (const auto& [place, slice] : *area->first) {
        ASSERT_EQ(slice->size(), 1u);
        const krCut& cut = *slice->front();
        EXPECT_NEAR(cut.front()->GetT(), low, kNear);
        EXPECT_NEAR(cut.back()->GetT(), high, kNear);
        // Asks for a little less room than the ends were made with, so that one right at the limit
        // passes.
        for (const auto& end : {cut.front(), cut.back()})
          EXPECT_FALSE(checker.Check(end->GetSphereCenter(), 0.99 * kRoom));
        EXPECT_TRUE(cut.isStartComplete && cut.isEndComplete && !slice->IsIncomplete());
      }
    }
  }
}

}  // namespace
