/*
 * Checks when the way found at a first blade is turned about the axis to serve a second one, and
 * when the second needs a search of its own. Each case builds a layer of two blades with one cut
 * each, puts obstacles beside them and passes in a simple search that counts its calls. A single
 * call means that the second way came from turning, and only then is its last stop compared.
 */
#include "toolpathstrategies/multiblade/output/alikeways.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krmills.h"
#include "collision/checking/krtoolmanager.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

constexpr auto kMetric = measures::krUnitsFactory::Metric;

// A short cut along the axis, beside a blade at this angle about it.
std::shared_ptr<krBlade> MakeBlade(double angle) {
  const auto cut = std::make_shared<krCut>();
  for (const double height : {0.0, 20.0}) {
    const auto position = std::make_shared<krToolPosition>();
    // Radius, height and angle describe the same spot as the ball's center, so they must change
    // together: 180 degrees and height 20 give (-50, 0, 20).
    const Point out(std::cos(angle), std::sin(angle), 0);
    position->SetR(50);
    position->SetH(height);
    position->SetAngleAroundPart(angle);
    position->SetSphereCenter(out * 50 + Point(0, 0, height));
    position->SetToolDir(out);
    position->SetHubDir(out);
    cut->push_back(position);
  }
  const auto slice = std::make_shared<krSlice>();
  slice->push_back(cut);
  const auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  return blade;
}

// Stands in the way of the tool at the second blade, and also at the first one if it is alike there.
krToolObstacle MakeObstacle(double height, double halfWidth, bool isAlike = false) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // Each triangle lies across the tool's axis, 10 beyond the ball's center at radius 50: x = -60
  // for a blade at 180 degrees, x = 60 for the one at 0.
  for (const double x : {-60, 60}) {
    if (x < 0 || isAlike)
      triangles.AddTriangle({x, -9, height - halfWidth}, {x, -9, height + halfWidth}, {x, 9, height});
  }
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
  mesh->Assign(triangles);
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krToolManager manager(0.001);
  manager.SetTool(
      misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
          kMetric, 6, 20, 30, cadcam::krHolderDefinition(kMetric), cadcam::krArborDefinition(kMetric)}),
      parts, kMetric, false);
  return {misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{mesh}), manager.GetCollTool({})};
}

// The tool lies 1 beside its ball, wherever it was brought up to the first blade.
TEST(FindWays, TurnsTheFirstOneUnlessSomethingIsInTheWay) {
  // The cut has places at heights 0 and 20, so a height of 100 keeps an obstacle away from it. Two
  // sectors repeat every 180 degrees, which rules out a turn by 170; a single sector rules out 180
  // as well.
  const struct {
    const char* name;
    int sectorCount;
    double secondAngle;  // in degrees
    double clampHeight;  // along the cut
    int searches;
    bool meetsClamp = false;  // at the first one
    double grazedHeight = 100;
    bool grazesBoth = false;
  } cases[] = {
      {"alike", 2, 180, 100, 1},
      {"clamp at its end", 2, 180, 20, 2},
      {"clamp between its places", 2, 180, 10, 2},
      {"nothing repeats itself", 1, 180, 100, 2},
      {"elsewhere in its sector", 2, 170, 100, 2},
      {"clamp at the first one", 2, 180, 100, 2, true},
      {"grazes the second blade", 2, 180, 100, 2, false, 20},
      {"grazes both", 2, 180, 100, 1, false, 20, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    krToolPositionCreator::Layer place;
    place.cylCoordSpace = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
    krImpellerLayer layer;
    layer.positionCreator = misc::MakeAutoPointer<krToolPositionCreator>(place);
    const auto approach = misc::MakeAutoPointer<krBladeApproach>(3, 3, 0.01);
    approach->AddClamp(MakeObstacle(c.clampHeight, 1));
    // Standing alike at both blades, this obstacle still allows the turn; at the second blade
    // alone it calls for another search.
    approach->AddObstacle(MakeObstacle(c.grazedHeight, 1, c.grazesBoth));
    const auto creator = misc::MakeAutoPointer<krStaticPosCreator>();
    creator->bladeApproach = approach;
    creator->sectorCount = c.sectorCount;
    layer.SetPointCreator(creator);
    for (const double degrees : {0.0, c.secondAngle})
      layer.GetBlades().push_back(MakeBlade(degrees * mathdef::kDegToRad));

    int searches = 0;
    // Shifts the tool by 1 along y at whichever blade it is asked for. That tells the results
    // apart at 180 degrees: a turned way has y = -1 there, a searched one y = 1.
    const auto ways = FindWays(layer, 0.01, [&](const krCut& cut) {
      ++searches;
      krCutConverter::Way way;
      way.meetsClamp = c.meetsClamp;
      for (const auto& position : cut)
        way.stops.push_back(
            {position, {position->GetSphereCenter() + Point(0, 1, 0), position->GetToolDir(), {0, 0, 1}}});
      return way;
    });
    const krCutConverter::Way& last = ways.at(layer.GetBlades().back()->front()->front().get());
    EXPECT_EQ(searches, c.searches);
    if (c.searches > 1) continue;
    // Ends the test on a mismatch, since back() below needs a stop to exist.
    ASSERT_EQ(last.stops.size(), 2);
    EXPECT_LT(Distance(last.stops.back().tool.point, Point(-50, -1, 20)), 1e-9);
    EXPECT_LT(Distance(last.stops.back().tool.axis, Point(-1, 0, 0)), 1e-9);
    // The turned stop must refer to the second blade's own position, not to the first one's.
    EXPECT_LT(Distance(last.stops.back().position->GetSphereCenter(), Point(-50, 0, 20)), 1e-9);
  }
}

}  // namespace
