/*
 * Builds blades, vanes and hubs from short profiles and checks how the wheel code takes them apart
 * and finds their direction. MakeMesh extrudes a flat profile along z, while the contours that go
 * with it hold radius and height about that same axis. The fillet tests hand a blade with its hub
 * and top contours to krFilletDetector and compare the two meshes that come back. The contour
 * tests let krAutoReverseContourFinder find the hub's profile and check on which side of it the
 * blades come to lie.
 */
#include "toolpathstrategies/multiblade/wheel/krfilletdetector.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"

namespace {

using namespace RotConfSpace;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;

constexpr double kFillet = 4, kHubRadius = 50, kTipRadius = 100;

// A segment of the profile becomes 20 cells of two triangles, so n points give 40 * (n - 1)
// triangles. Both triangles of a cell wind the same way, with the normal to the left of the way
// from a to b as seen from +z. The order of the profile's points thus decides which way the mesh
// faces.
meshtools::krMeshPointer MakeMesh(const std::vector<PlanePoint>& profile, double low, double high) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (size_t i = 1; i < profile.size(); ++i) {
    for (int k = 0; k < 20; ++k) {
      // The upper edge of a layer comes from the same formula as the lower edge of the next, so
      // their corners agree to the last bit.
      const double z = low + (high - low) * k / 20, next = low + (high - low) * (k + 1) / 20;
      const PlanePoint a = profile[i - 1], b = profile[i];
      triangles.AddTriangle({a.x, a.y, z}, {b.x, b.y, next}, {b.x, b.y, z});
      triangles.AddTriangle({a.x, a.y, z}, {a.x, a.y, next}, {b.x, b.y, next});
    }
  }
  meshtools::krMeshPointer mesh(new cadcam::krTMesh<double>(measures::krUnitsFactory::Units::Metric));
  mesh->Assign(triangles);
  return mesh;
}

// Across a blade that stands on a cylinder about z: x is about the radius, y across. Flanks lean by the
// angle, to the same side. A fillet joins each to the hub.
std::vector<PlanePoint> MakeProfile(double lean, int flankSteps) {
  std::vector<PlanePoint> profile;
  for (const int side : {-1, 1}) {
    std::vector<PlanePoint> flank;
    // From the direction of the hub to that of the flank.
    const double turn = mathdef::kPi / 2 + side * lean;
    // The arc leaves the hub along its surface at a = 0 and ends at a = turn with a slope of
    // tan(lean) on both sides, so the flank goes on without a kink. With a lean of 0.3 the fillet
    // ends 5.18 above the hub on side 1, but 2.82 on side -1.
    for (int i = 0; i <= 20; ++i) {
      const double a = turn * i / 20;
      flank.push_back({kHubRadius + kFillet * (1 - std::cos(a)), side * (1 + kFillet * (1 - std::sin(a)))});
    }
    const PlanePoint end = flank.back();
    const PlanePoint tip(kTipRadius, end.y + std::tan(lean) * (kTipRadius - end.x));
    for (int i = 1; i <= flankSteps; ++i) flank.push_back(end + (tip - end) * i / flankSteps);
    // The profile runs up side -1, across the tip and down side 1. Unless the second flank is
    // turned round, the joining segment would cut from one tip to the opposite foot.
    if (side > 0) std::reverse(flank.begin(), flank.end());
    profile.insert(profile.end(), flank.begin(), flank.end());
  }
  return profile;
}

TEST(krFilletDetector, FindsWhatRoundsOffTheFootOfABlade) {
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  // Radius and height: the contours reach 10 beyond the blade, which stands between 0 and 50, at
  // both ends.
  const auto hub = krContour::FromPoints({{kHubRadius, -10}, {kHubRadius, 60}});
  const auto top = krContour::FromPoints({{kTipRadius, -10}, {kTipRadius, 60}});
  // Flat flanks may have long triangles.
  const std::pair<double, int> cases[] = {{0, 10}, {0.3, 10}, {0.3, 1}};
  for (const auto& [lean, flankSteps] : cases) {
    SCOPED_TRACE(flankSteps);
    const auto blade = MakeMesh(MakeProfile(lean, flankSteps), 0, 50);
    const auto found = krFilletDetector::DetectFillets({blade}, space, *hub, *top);
    ASSERT_EQ(found.fillets.size(), 1);
    ASSERT_EQ(found.bladesWithoutFillets.size(), 1);
    // A triangle that is lost, or put into both meshes, would upset this sum.
    EXPECT_EQ(
        found.fillets[0]->GetNumberOfTriangles() + found.bladesWithoutFillets[0]->GetNumberOfTriangles(),
        blade->GetNumberOfTriangles());
    // The last ten degrees of the arc go over into the flank.
    for (const int side : {-1, 1}) {
      const double turn = mathdef::kPi / 2 + side * lean;
      double top = 0, foot = 1e9;
      for (const Point& p : found.fillets[0]->GetPoints())
        if (p.y * side > 0) top = std::max(top, p.x - kHubRadius);
      // With a lean of 0.3 the flank of side -1 crosses y = 0 about 6.6 above the hub and then
      // counts for side 1. That is higher than the fillet of side 1 reaches, so the minimum stays
      // right.
      for (const Point& p : found.bladesWithoutFillets[0]->GetPoints())
        if (p.y * side > 0) foot = std::min(foot, p.x - kHubRadius);
      EXPECT_NEAR(top, foot, kFillet * turn / 20);  // one row of triangles
      // Without a lean, turn is 90 degrees and the cut is expected at 4 * (1 - cos 80°) = 3.3,
      // where the whole fillet is 4 high.
      EXPECT_NEAR(top, kFillet * (1 - std::cos(turn - 10 * mathdef::kDegToRad)), 0.5);
    }
  }
}

TEST(krFilletDetector, BladesStayWhole) {
  // Triangles with points of their own, and a root deep below the hub.
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  const auto hub = krContour::FromPoints({{kHubRadius, -10}, {kHubRadius, 60}});
  const auto top = krContour::FromPoints({{kTipRadius, -10}, {kTipRadius, 60}});
  std::vector<PlanePoint> profile = MakeProfile(0, 10);
  const PlanePoint foot = profile.front();
  // Each point goes to the front, so the profile now starts at x = 41 and climbs to the old foot
  // at 50. Only side -1 gets this root.
  for (int i = 1; i < 10; ++i) profile.insert(profile.begin(), {foot.x - i, foot.y});
  const auto welded = MakeMesh(profile, 0, 50);
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 0; i < welded->GetNumberOfTriangles(); ++i) {
    for (uint32_t k = 0; k < 3; ++k) points.push_back(welded->GetTrianglePoint(i, k));
    // No two triangles share an index, so neighbours can be told only by where their corners lie.
    triangles.emplace_back(3 * i, 3 * i + 1, 3 * i + 2);
  }
  const meshtools::krMeshPointer loose(
      new cadcam::krTMesh<double>(points, triangles, measures::krUnitsFactory::Units::Metric));
  const auto expected = krFilletDetector::DetectFillets({welded}, space, *hub, *top);
  const auto found = krFilletDetector::DetectFillets({loose}, space, *hub, *top);
  ASSERT_EQ(found.bladesWithoutFillets.size(), 1);
  EXPECT_EQ(found.bladesWithoutFillets[0]->GetNumberOfTriangles(),
            expected.bladesWithoutFillets[0]->GetNumberOfTriangles());
  // Neither the root nor the lower half of the fillet may stay with the blade.
  for (const Point& p : std::as_const(*found.bladesWithoutFillets[0]).GetPoints())
    EXPECT_GT(p.x, kHubRadius + kFillet / 2);
}

TEST(krAutoReverseContourFinder, BladesLieToTheRight) {
  std::vector<PlanePoint> ring;
  // The last point falls on the first, which closes the ring with 60 facets of 6 degrees.
  for (int i = 0; i <= 60; ++i)
    ring.push_back(
        {kHubRadius * std::cos(i * mathdef::kPi / 30), kHubRadius * std::sin(i * mathdef::kPi / 30)});
  const auto hub = MakeMesh(ring, 0, 50);
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  const struct {
    // The blade's radii: from 51 to 80 it stands outside the hub of 50, from 20 to 48 inside.
    double from, to;
    bool isReversed;
  } cases[] = {{51, 80, false}, {20, 48, true}};
  for (const auto& c : cases) {
    const auto blade = MakeMesh({{c.from, 1}, {c.to, 1}}, 5, 45);
    const auto found =
        krAutoReverseContourFinder::FindContourAutoReverse({hub}, {blade}, {0, 0, 0}, {0, 0, 1}, false);
    EXPECT_EQ(found.isReversed, c.isReversed);
    EXPECT_TRUE(found.profile.Fits(0.01));
    // The distance must be positive in both cases, so the contour has to change its direction
    // along with the side the blade is on.
    for (const Point& p : blade->GetPoints())
      EXPECT_GT(found.profile.contour->GetSignedDistance(space, p), 0);
  }

  // Triangles with corners of their own, whose feet reach below the hub.
  cadcam::krTMesh<double>::Points corners;
  cadcam::krTMesh<double>::Triangles triangles;
  // One corner in three lies at radius 45, below the hub, yet only (5 / 35)² or about 2 % of each
  // triangle's area does. The blade must still count as standing outside.
  for (uint32_t i = 0; i < 4000; ++i) {
    const double z = 5 + 0.01 * i;
    corners.insert(corners.end(), {{45, 0, z}, {80, 0, z}, {80, 0, z + 0.01}});
    triangles.emplace_back(3 * i, 3 * i + 1, 3 * i + 2, Point(0, -1, 0));
  }
  const meshtools::krMeshPointer blade(new cadcam::krTMesh<double>(std::move(corners), std::move(triangles),
                                                                   measures::krUnitsFactory::Metric));
  EXPECT_FALSE(
      krAutoReverseContourFinder::FindContourAutoReverse({hub}, {blade}, {}, {0, 0, 1}, false).isReversed);
}

TEST(krAutoReverseContourFinder, VanesMayHaveLongRoots) {
  constexpr double kHeight = 4;
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  const struct {
    const char* name;
    PlanePoint rim, bore;  // radius and height, with the vanes to the right of the way between them
    // How far the vanes go on below the floor. On the cylinder and the first cone that is 5, more
    // than the 4 they stand above it.
    double root;
    // If false, the angles run backwards, which flips the winding of the hub's triangles.
    bool looksAtVanes = true;
    std::vector<PlanePoint> wall = {};  // on from the rim: its outer side comes with the floor
  } cases[] = {{"cylinder", {50, 0}, {50, 40}, 5},
               {"cone", {60, 0}, {20, 15}, 5},
               {"cone that looks inwards", {60, 0}, {20, 15}, 3, false},
               {"hollow cone", {60, 15}, {20, 0}, 3},
               {"hollow cone with its rim", {60, 6}, {20, 0}, 3, true, {{60, 0}}},
               {"bowl with a round rim", {60, 10}, {20, 0}, 3, true, {{63.1, 10}, {65.8, 8.3}, {67.3, 5.6}}},
               {"inside a ring", {50, 40}, {50, 0}, 3},
               {"disc", {60, 0}, {20, 0}, 3}};
  for (const auto& c : cases) {
    // A quarter turn to the right of the way gives the side of the vanes. For the cylinder the way
    // is (0, 40) and up is (1, 0), outwards; inside the ring it is (-1, 0), towards the axis.
    const PlanePoint way = c.bore - c.rim, up = PlanePoint(way.y, -way.x).Normalized();
    std::vector<PlanePoint> profile = {c.bore, c.rim};
    profile.insert(profile.end(), c.wall.begin(), c.wall.end());
    const auto last = static_cast<uint32_t>(profile.size() - 1);
    const auto hub = meshtools::test::MakeGrid(last + 1, 60, true, [&](uint32_t i, uint32_t j) {
      const PlanePoint p = profile[last - i];
      const double angle = (c.looksAtVanes ? j : 60 - j) * mathdef::kPi / 30;
      return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
    });
    // With a single row the vane has corners only at the ends of its root and at its tip, none
    // near the floor.
    for (const uint32_t rows : {1, 10}) {
      SCOPED_TRACE(c.name + std::string(" with rows: ") + std::to_string(rows));
      const auto vane = meshtools::test::MakeGrid(rows + 1, 10, false, [&](uint32_t i, uint32_t j) {
        const PlanePoint p = c.rim + way * (j / 9.0) + up * (-c.root + (c.root + kHeight) * i / rows);
        return Point(p.x, 0, p.y);
      });
      const auto found =
          krAutoReverseContourFinder::FindContourAutoReverse({hub}, {vane}, {}, {0, 0, 1}, false);
      // Above the middle of the floor the distance must be the vane's height. A contour with the
      // wrong direction would give a negative value, and one along the roots a greater one.
      const PlanePoint tip = (c.rim + c.bore) / 2 + up * kHeight;
      EXPECT_NEAR(found.profile.contour->GetSignedDistance(space, {tip.x, 0, tip.y}), kHeight, 0.2);
    }
  }
}

TEST(krAutoReverseContourFinder, SpecksInTheHubCountForLittle) {
  // Three sides of a square. Their middles are nearest to the axis, at a radius of 35.4, and the
  // speck at 35 lies below even those.
  const auto hub = MakeMesh({{kHubRadius, 0}, {0, kHubRadius}, {-kHubRadius, 0}, {0, -kHubRadius}}, 0, 50);
  std::vector<PlanePoint> flank;
  for (int i = 0; i <= 1000; ++i) flank.push_back({51 + 0.029 * i, 1});
  meshtools::krMeshes blades = {MakeMesh(flank, 5, 45)};
  const meshtools::krMeshPointer speck(
      new cadcam::krTMesh<double>(std::vector<Point>{{35, 0, 20}, {35, 1, 20}, {35, 0, 21}}, {{0, 1, 2}},
                                  measures::krUnitsFactory::Units::Metric));
  // The speck outnumbers the flank by 6000 meshes to 1, and its repeated area of 3000 exceeds the
  // flank's 29 * 40 = 1160. By triangles the flank leads with 40000 to 6000, and it has to decide
  // the result.
  blades.insert(blades.end(), 6000, speck);
  EXPECT_FALSE(krAutoReverseContourFinder::FindContourAutoReverse({hub}, blades, {0, 0, 0}, {0, 0, 1}, false)
                   .isReversed);
}

}  // namespace
