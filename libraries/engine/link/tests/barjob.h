// Cuts through a round bar, for tests.
#pragma once

#include <cmath>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/link/krturnedblank.h"
#include "mathdef/krangles.h"
#include "misc/krupdatehandlermanager.h"

namespace barjob {

using Point = CIntersectionPoint::Point;

// The tip of a cut at depth d is at z = 60 - d and the holder begins 45 above it, so only cuts
// deeper than 45 bring the holder of an upright tool into the bar.
inline constexpr double kRadius = 5, kShank = 45, kHolderRadius = 15, kBarRadius = 30, kTop = 60;

// A straight cut along x through the bar, which stands on the z axis.
struct Cut {
  double depth;      // of the tip below the bar's top
  double aside = 0;  // in y
  double lean = 0;   // towards y, in degrees
  // Becomes the markFlag of each point of the cut.
  bool isRapid = false;
};

struct BarJob {
  // The flutes end at the given height, and the shank goes on from there up to kShank. Degrees
  // above 0 replace the end mill by a tapered one of the same dimensions.
  BarJob(const std::vector<Cut>& ways, double flutes, double degrees = 0)
      : taper(std::tan(degrees * mathdef::kDegToRad)) {
    cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
    dimensions.fluteLength = flutes;
    dimensions.shoulderLength = kShank;
    dimensions.arbor = cadcam::CreateCylindricalArbor(2 * kHolderRadius, 10, dimensions.units);
    dimensions.holder = cadcam::CreateCylindricalHolder(2 * kHolderRadius, 10, dimensions.units);
    tool = misc::MakeAutoPointer<cadcam::krEndMill>(dimensions);
    if (degrees > 0)
      tool = misc::MakeAutoPointer<cadcam::krTaperMill>(dimensions,
                                                        cadcam::krTaperedTool::Taper{.angle = degrees});
    for (const Cut& way : ways) {
      const auto contour = misc::MakeAutoPointer<CContour>();
      const double angle = way.lean * mathdef::kDegToRad;
      // These are 41 points, one of them exactly at x = 0, where the tests look at the bar's
      // middle section. The ends lie 50 outside the bar, more than the holder's radius.
      for (double x = -80; x <= 80; x += 4) {
        contour->AddTail({{x, way.aside, kTop - way.depth},
                          CIntersectionPoint::Vector(Point(0, std::sin(angle), std::cos(angle)))});
        contour->points.back().markFlag = way.isRapid;
      }
      contours.push_back(contour);
    }
  }

  static krTurnedBlank GetBar() {
    // Radius and height, as a closed line: along the foot to the rim, up, inwards to the axis and
    // down again.
    const cadcam::kr2dPolyLine<double> outline(
        {{0, 0}, {kBarRadius, 0}, {kBarRadius, kTop}, {0, kTop}, {0, 0}});
    return {{Point(), Point(0, 0, 1)}, outline};
  }

  // A little above the holder of a tool that stands so deep in the bar's middle.
  misc::krAutoPointer<cadcam::krTMesh<double>> MakeClamp(double depth) const {
    // At a depth of 20 the tip is at 40 and the holder reaches from 85 to 105, so the clamp at 108
    // leaves the tool 3 to go up.
    const double height = kTop - depth + kShank + 20 + 3;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle({0, 0, height}, {5, 0, height}, {0, 5, height});
    const auto clamp = misc::MakeAutoPointer<cadcam::krTMesh<double>>(tool->GetUnits());
    clamp->Assign(triangles);
    return clamp;
  }

  std::vector<CIntersectionPoint> GetPoints() const {
    std::vector<CIntersectionPoint> points;
    for (const auto& contour : contours)
      points.insert(points.end(), contour->points.begin(), contour->points.end());
    return points;
  }

  // What the radius grows by for each unit of height; 0 for a straight mill.
  const double taper;
  misc::krAutoPointer<cadcam::krTool> tool;
  TPCuts cuts;
  // Refers into cuts, which therefore has to be declared first. A copied job would still refer to
  // the contours of the job it was copied from.
  ContourList& contours = cuts.GetPassList().emplace_back().GetSliceList().emplace_back().GetContList();
  interact::krUpdateHandlerExecutant progress =
      interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
};

}  // namespace barjob
