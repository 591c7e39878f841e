/*
 * Revolves a profile into a mesh, slices it with a mill and compares the outline of the tip's
 * places with one worked out by hand, with the distance a ball must keep, or with a second run. A
 * job bundles profile, settings and tool; tests change these first and then call Run, which builds
 * mesh and slicer anew, so one job can run repeatedly.
 */
#include "toolpathstrategies/turnmill/krturnmillslicecreator.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/job/c5axistool.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "misc/krupdatehandlermanager.h"

namespace {

using PolyLine = cadcam::kr2dPolyLine<double>;
using Point = cadcam::krTPoint3d<double>;

template <class Mill>
C5AxisTool MakeMill() {
  return C5AxisTool(misc::MakeAutoPointer<Mill>(cadcam::test::MakeDimensions()));
}

struct SlicedPart {
  PolyLine profile;
  TurnMillSettings settings{};
  C5AxisTool tool = MakeMill<cadcam::krEndMill>();

  explicit SlicedPart(const PolyLine& profile) : profile(profile) {
    settings.axisDirection = {1, 0, 0};
    settings.cutTolerance = 0.01;
  }
  std::vector<PolyLine> Run(double offset = 0) {
    // Taken at each run, so that the pointer leads to this object's own tool even in a copy of the
    // job.
    settings.tool = &tool;
    // The slicer gives grooves a room of 0.25 * 0.01 = 0.0025, and the mesh should stray by half
    // of that at most. A tolerance of 0.001 keeps within these 0.00125.
    const auto mesh = meshtools::RevolveProfileAroundAxis(
        profile, settings.axisDirection, settings.axisBasePoint, 0.001, measures::krUnitsFactory::Metric);
    const auto progress = misc::MakeAutoPointer<interact::krUpdateHandlerExecutant>(
        interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"test"));
    return krTurnMillSliceCreator(mesh, settings, true).CreateToolCenterTopPolyline(offset, progress);
  }
};

const PolyLine kGroove{{0, 21}, {40, 21}, {40, 12}, {70, 12}, {70, 21}, {100, 21}};

double GetDistance(const cadcam::krTPoint2d<double>& p, const PolyLine& polyline) {
  double distance = 1e9;
  for (size_t i = 1; i < polyline.GetPoints().size(); ++i) {
    const auto a = polyline.GetPoints()[i - 1], ab = polyline.GetPoints()[i] - a;
    // A piece without length counts as its first point, which avoids a division by zero.
    const double t = ab.SquaredLength() > 0 ? std::clamp((p - a).Dot(ab) / ab.SquaredLength(), 0.0, 1.0) : 0;
    distance = std::min(distance, Distance(p, a + ab * t));
  }
  return distance;
}

// Both lie within the tolerance of each other.
void ExpectSameOutline(const std::vector<PolyLine>& a, const std::vector<PolyLine>& b, double tolerance) {
  ASSERT_EQ(a.size(), 1);
  ASSERT_EQ(b.size(), 1);
  // Measured both ways, since an outline that lacks a piece would still lie wholly on the other
  // one.
  for (const auto& [from, to] : {std::pair(a[0], b[0]), std::pair(b[0], a[0])})
    for (const auto& p : from.GetPoints()) EXPECT_LT(GetDistance(p, to), tolerance) << p.x << ", " << p.y;
}

TEST(krTurnMillSliceCreator, AxisMayLieAnywhere) {
  // The flat mill of radius 5 widens the part by 5 at both ends and narrows the groove from 40..70
  // to 45..65, while the heights stay.
  const PolyLine expected{{-5, 0},  {-5, 21},  {45, 21}, {45, 12}, {65, 12},
                          {65, 21}, {105, 21}, {105, 0}, {-5, 0}};
  for (const Point& axis : {Point(1, 0, 0), Point(0, 0, -1), Point(1, 1, 1).Normalized()}) {
    SlicedPart job(kGroove);
    job.settings.axisBasePoint = {3, 7, -20};
    job.settings.axisDirection = axis;
    ExpectSameOutline(job.Run(), {expected}, 0.02);
  }
}

TEST(krTurnMillSliceCreator, BallMillRollsOverThePart) {
  SlicedPart job({{0, 10}, {30, 10}, {50, 20}, {50, 8}, {90, 8}});
  job.tool = MakeMill<cadcam::krSpherMill>();
  const std::vector<PolyLine> outlines = job.Run();
  ASSERT_EQ(outlines.size(), 1);
  PolyLine body = job.profile;
  // Closes the profile far below the axis, so that this lower edge is never the nearest one to the
  // ball.
  body.AddPoint(90, -20);
  body.AddPoint(0, -20);
  body.Close();
  for (const auto& p : outlines[0].GetPoints()) {
    // Along v 0 the outline is merely closed, without the mill touching anything.
    if (p.y == 0) continue;
    EXPECT_NEAR(GetDistance({p.x, p.y + 5}, body), 5, 0.02) << p.x << ", " << p.y;
  }
}

// The middle between two rays lies on their chord here, the corner of the flat piece far beside it.
TEST(krTurnMillSliceCreator, FlatConesKeepTheirCorners) {
  SlicedPart job({{0, 9.969},
                  {2.936, 9.969},
                  {2.936, 7.808},
                  {11.672, 7.808},
                  {11.672, 8.341},
                  {16.093, 8.341},
                  {16.093, 5.145},
                  {29.325, 5.035},
                  {39.598, 5.035}});
  const std::vector<PolyLine> outlines = job.Run();
  ASSERT_EQ(outlines.size(), 1);
  // At u 42 the mill covers 37 to 47 and rests on the flat last piece. That piece shapes the
  // outline from 29.325 + 5 to 39.598 + 5, and a lost corner would lift it here.
  EXPECT_LT(GetDistance({42, 5.035}, outlines[0]), 0.02);
}

TEST(krTurnMillSliceCreator, WhatIsTrimmedAwayMakesNoDifference) {
  for (const double axisOffset : {0.0, 3.0, -3.0, 8.0, -8.0})
    for (const double tilt : {0.0, 10.0}) {
      SCOPED_TRACE(testing::Message() << "axis offset " << axisOffset << ", tilt " << tilt);
      SlicedPart job(kGroove);
      job.settings.axisBasePoint = {0, 5, -20};
      job.settings.axisOffset = axisOffset;
      job.settings.tiltingAngle = tilt;
      const std::vector<PolyLine> trimmed = job.Run();
      // The same job without trimming serves as the expected result, so no outline has to be known
      // for each offset and tilt.
      job.settings.slicesWholeMeshes = true;
      ExpectSameOutline(trimmed, job.Run(), 0.02);
    }
}

}  // namespace
