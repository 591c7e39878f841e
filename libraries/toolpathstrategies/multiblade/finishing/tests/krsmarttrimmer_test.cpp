/*
 * Runs cuts round the edges of a blade through the trimmer and checks where they end and what is
 * remembered of the part cut off. The cut and the mesh belong together only by triangle numbers:
 * positions on the flank carry triangle 0, those round an edge triangle 1, while the mesh itself
 * lies elsewhere. The options bring in the mesh through the blade checker, and a polyline through
 * triangle 1 marks it as an edge. Trimming works on the blades in place.
 */
#include "toolpathstrategies/multiblade/finishing/krsmarttrimmer.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

// Distance of the ball's centre from the blade's middle, beside the flank as well as round the
// edges.
constexpr double kRadius = 4;

// Along the right side of a blade, and round both of its edges as far as the given angle.
std::shared_ptr<krBlade> MakeBlade(const Channel& channel, double degrees) {
  auto cut = std::make_shared<krCut>();
  const auto add = [&](double x, double t, uint64_t triangle) {
    // Turns a length round the part into an angle at the ball centre's radius of 11, about a blade
    // that stands at 1 radian.
    cut->push_back(channel.MakePosition(1 + x / 11, t));
    cut->back()->SetOnSurface(true);
    cut->back()->SetSphereTriangle(triangle);
  };
  // Comes round the trailing edge towards the flank. With 60 degrees the cut begins at t = 20 - 4
  // * sin 60° = 16.54; with 170 it begins on the blade's other side, at about 19.3.
  for (double a = degrees; a > 0; a -= 2) {
    const double angle = a * mathdef::kDegToRad;
    add(kRadius * std::cos(angle), 20 - kRadius * std::sin(angle), 1);
  }
  for (double t = 20; t <= 80; t += 0.5) add(kRadius, t, 0);
  for (double a = 2; a <= degrees; a += 2) {
    const double angle = a * mathdef::kDegToRad;
    add(kRadius * std::cos(angle), 80 + kRadius * std::sin(angle), 1);
  }
  auto blade = std::make_shared<krBlade>();
  blade->push_back(std::make_shared<krSlice>());
  blade->front()->SetType(krSliceType::RightToLeading);
  blade->front()->push_back(cut);
  // The first two values are the limits that the right side gets when system points are used.
  blade->SetSysPtTVals({22, 77, 78, 23});
  return blade;
}

krSmartTrimmer::Options MakeOptions() {
  // The second triangle lies on an edge, the first one doesn't.
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle({0, 0, 0}, {10, 0, 0}, {0, 0, 10});
  // Tiny and far from the first triangle, so that the edge line through x = 50 meets this one
  // alone.
  triangles.AddTriangle({50, 0, 0}, {50.001, 0, 0}, {50, 0, 0.001});
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
  mesh->Assign(triangles);
  const auto space =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
  krSmartTrimmer::Options options;
  options.bladeChecker = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, Channel::kBallRadius);
  options.bladeChecker->AddMesh(
      misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{mesh}), 0);
  options.impellerSize = 60;
  options.toolRadius = 1;
  options.offset = 2;
  options.opensLeadingEdge = options.opensTrailingEdge = true;
  return options;
}

TEST(krSmartTrimmer, EndsWhereTheEdgeBegins) {
  const Channel channel;
  auto edge = misc::MakeAutoPointer<cadcam::kr3dDistCalcPolyLineOpt>();
  edge->AddLine({{50, -1, 0}, {50, 1, 0}});
  // The line has to be added before the initialization.
  edge->Init();
  struct Case {
    const char* name;
    double degrees;
    bool usesSystemPoints, hasEdges, opensTrailing, isOnSurface;
    double from, to;
  };
  // The last two numbers are the expected t of the trimmed ends. With the trailing edge closed,
  // the start stays at 16.54 where the cut began. Coming from 170 degrees must give the same ends
  // as from 60.
  const Case cases[] = {
      {"system points", 60, true, true, true, true, 22, 77},
      {"known edges, also off the surface", 60, false, true, true, false, 20, 81.5},
      {"turns back round the part", 60, false, false, true, true, 20, 80},
      {"the same from the other side", 170, false, false, true, true, 20, 80},
      {"closed trailing edge", 60, false, false, false, true, 16.54, 80},
      {"a part at both ends", 60, false, false, true, false, 18.5, 81.5},
  };
  for (const Case& c : cases) {
    const auto options = [&] {
      auto options = MakeOptions();
      options.usesSystemPoints = c.usesSystemPoints;
      if (c.hasEdges) options.edges = edge;
      options.opensTrailingEdge = c.opensTrailing;
      return options;
    }();
    krBlades blades;
    blades.push_back(MakeBlade(channel, c.degrees));
    // Overrides what the blade was made with, since several cases differ just in whether the balls
    // are on the surface.
    for (const auto& position : *blades.front()->front()->front()) position->SetOnSurface(c.isOnSurface);
    krSmartTrimmer(options).Do(blades);
    const krSlice& slice = *blades.front()->front();
    ASSERT_EQ(slice.size(), 1u) << c.name;
    // Positions are 0.5 apart along the flank, so the limit of 0.6 allows an end to be off by one
    // of them.
    EXPECT_NEAR(slice.front()->front()->GetT(), c.from, 0.6) << c.name;
    EXPECT_NEAR(slice.front()->back()->GetT(), c.to, 0.6) << c.name;
    // What was trimmed in t must be noted as additional extension, so that it can be made good
    // later. With system points this is about 83.46 - 77 = 6.46. At 170 degrees t rises to 84 and
    // falls again, so a difference in t no longer measures the way lost.
    const double lost = slice.GetUntrimmedTEnd() - slice.front()->back()->GetT();
    if (c.degrees < 90) {
      EXPECT_NEAR(slice.GetAdditionalEndExtension().distance, lost, 1e-9) << c.name;
    }
  }
}

TEST(krSmartTrimmer, RemovesCutsThatOnlyTouchAnEdge) {
  const Channel channel;
  auto options = MakeOptions();
  options.edges = misc::MakeAutoPointer<cadcam::kr3dDistCalcPolyLineOpt>();
  options.edges->AddLine({{50, -1, 0}, {50, 1, 0}});
  options.edges->Init();
  krBlades blades;
  blades.push_back(MakeBlade(channel, 60));
  // Now the flank's positions carry the edge triangle too, so no part of the cut is left to keep.
  for (const auto& position : *blades.front()->front()->front()) position->SetSphereTriangle(1);
  krSmartTrimmer(options).Do(blades);
  // The cut goes, but the blade keeps its slice, now empty.
  EXPECT_TRUE(blades.front()->front()->empty());
}

}  // namespace
