#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;
using Cuts = krUntouchedPlaces::Cuts;
using Purpose = krUntouchedPlaces::Purpose;

constexpr double kRadius = 8, kLength = 400, kTolerance = 0.01;

// All surfaces and cuts run along x.
meshtools::krMeshPointer Extrude(const std::vector<Point>& profile, double length = kLength) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const Point way(length, 0, 0);
  for (size_t i = 1; i < profile.size(); ++i) {
    triangles.AddTriangle(profile[i - 1], profile[i - 1] + way, profile[i] + way);
    triangles.AddTriangle(profile[i - 1], profile[i] + way, profile[i]);
  }
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(triangles);
  return mesh;
}

meshtools::krMeshPointer MakeFloor(double length = kLength) {
  return Extrude({{0, -1e4, 0}, {0, 1e4, 0}}, length);
}

// Between a floor and a wall.
meshtools::krMeshPointer MakeFillet(double radius, int facets, double top = 99) {
  std::vector<Point> profile{{0, 99, 0}};
  for (int i = 0; i <= facets; ++i) {
    const double angle = i * mathdef::kPi / 2 / facets;
    profile.emplace_back(0, radius * (1 - std::sin(angle)), radius * (1 - std::cos(angle)));
  }
  profile.emplace_back(0, 0, top);
  return Extrude(profile);
}

struct Finish : krUntouchedPlaces {
  Finish(Cuts cuts, const meshtools::krMeshPointer& mesh, double spacing, double corner = 0, double stock = 0)
      : krUntouchedPlaces(cuts, kRadius - corner, corner, kTolerance) {
    AddSurfaces({mesh}, stock);
    AddObstacle(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{mesh}), stock);
    AllowSpacing(spacing);
  }
  // The ball and the tool go on from where they stand first.
  void Cut(const Point& center, const Point& tip, const Point& axis, double length = kLength,
           Purpose purpose = Purpose::Finishes) {
    std::vector<krToolStop> stops;
    for (const Point& way : {Point(), Point(length, 0, 0)}) {
      const auto position = std::make_shared<krToolPosition>();
      position->SetSphereCenter(center + way);
      stops.push_back({position, {tip + way, axis, {1, 0, 0}}});
    }
    AddCut(stops, purpose);
  }
  // A disc leans aside, and its rim touches the floor where the ball does.
  void CutWithRim(const Point& touched, double degrees, double length = kLength) {
    const double sine = std::sin(degrees * mathdef::kDegToRad),
                 cosine = std::cos(degrees * mathdef::kDegToRad);
    Cut(touched + Point(0, 0, kRadius), touched + Point(0, -cosine, sine) * kRadius, {0, sine, cosine},
        length);
  }
};

// Between two rims that lean by half a right angle stands a roof, and what lies below it is so far from them
// as from its sides. The strips beside the outermost cuts are another job's.
TEST(krUntouchedPlaces, MeasuresTheStripsBetweenCuts) {
  constexpr double kSpacing = 4;
  constexpr int kStrips = 5;
  const double half = kSpacing / 2, slope = std::sqrt(0.5);
  const double allowed =
      std::hypot(half, kRadius) - kRadius + 0.25 * half * slope + 0.02 * kRadius + 2 * kTolerance;
  for (const double stock : {0.0, 1.5, -0.5}) {
    Finish hub(Cuts::OnHub, MakeFloor(), kSpacing, 0, stock);
    for (int i = 0; i <= kStrips; ++i) hub.CutWithRim({0, i * kSpacing, stock}, 45);
    const auto [finished, left, rest, place] = hub.Measure();
    EXPECT_NEAR(left / kLength / kStrips, kSpacing - 2 * allowed / slope, 0.05) << stock;
    EXPECT_NEAR(finished / kLength / (kStrips + 1), 2 * allowed / slope, 0.1) << stock;
    EXPECT_NEAR(rest, (allowed + half * slope) / 2, 0.02) << stock;
    // On the slope of a roof.
    EXPECT_NEAR(half - std::abs(std::fmod(place.y, kSpacing) - half), rest / slope, 0.05) << stock;
    EXPECT_GT(hub.FindRest(), 0);
  }
}

// Blends have to lean so.
TEST(krUntouchedPlaces, RidgesThatTheSpacingExplainsAreNoRest) {
  const struct {
    Cuts cuts;
    double degrees;
  } cases[] = {{Cuts::OnHub, 10}, {Cuts::OnBlades, 65}, {Cuts::InBlends, 45}};
  for (const auto& [cuts, degrees] : cases) {
    Finish finish(cuts, MakeFloor(), 4);
    for (int i = 0; i < 3; ++i) finish.CutWithRim({0, i * 4.0, 0}, degrees);
    EXPECT_EQ(finish.Measure().left, 0) << degrees;
  }
}

// A rim that leans along the cut touches all of it, not only where it is looked at.
TEST(krUntouchedPlaces, ToolsCutOnTheirWay) {
  const double half = std::sqrt(0.5);
  Finish hub(Cuts::OnHub, MakeFloor(), 1);
  for (int i = 0; i < 3; ++i) {
    const Point touched(0, i, 0);
    hub.Cut(touched + Point(0, 0, kRadius), touched + Point(-half, 0, half) * kRadius, {half, 0, half});
  }
  EXPECT_EQ(hub.Measure().left, 0);
}

// Their own ways tell nothing of what is to be finished.
TEST(krUntouchedPlaces, CutsThatClearChannelsFinishOnTheirWay) {
  for (const bool isCleared : {false, true}) {
    Finish blades(Cuts::OnBlades, MakeFloor(), 4);
    blades.Cut({0, 0, kRadius}, {0, 0, 3}, {0, 0, 1});
    for (const double y : {0.0, 99.0}) {
      const Point tip(0, y, y > 0 ? 3 : 0);
      if (isCleared) blades.Cut({0, y, kRadius}, tip, {0, 0, 1}, kLength, Purpose::Clears);
    }
    EXPECT_EQ(blades.Measure().left > 0, !isCleared);
  }
}

// Behind the blades the tool still leans, and its rim leaves the hub before the cut ends.
TEST(krUntouchedPlaces, OnlyChannelsAreFinished) {
  constexpr double kFar = 1e5;
  const auto measure = [](double end) {
    Finish hub(Cuts::OnHub, MakeFloor(), 4);
    for (int i = 0; i < 3; ++i) hub.Cut({0, i * 4.0, kRadius}, {0, i * 4.0, 3}, {0, 0, 1});
    hub.SetChannels({cadcam::krTCylCoordSpace<double>({0, 0, 0}, {1, 0, 0}),
                     cadcam::kr2dPolyLine<double>({{0, 0}, {kFar, 0}, {kFar, end}, {0, end}, {0, 0}})});
    return hub.Measure().left;
  };
  EXPECT_GT(measure(kLength), 0);
  EXPECT_NEAR(measure(kLength / 4), measure(kLength) / 4, 0.01 * measure(kLength));
}

// The tips stay off the surface. What that may be depends on how far apart the layers' cuts lie on it.
TEST(krUntouchedPlaces, LayersThatCrowdLeaveLess) {
  constexpr double kLayers = 4;
  const struct {
    double spacing, lift;
    bool isMuch;
  } cases[] = {{kLayers, 1, false}, {kLayers / 4, 1, true}, {kLayers, 2, true}, {2 * kLayers, 2, false}};
  for (const auto& [spacing, lift, isMuch] : cases) {
    Finish blades(Cuts::OnBlades, MakeFloor(), kLayers);
    for (int i = 0; i < 4; ++i) blades.Cut({0, i * spacing, kRadius}, {0, i * spacing, lift}, {0, 0, 1});
    EXPECT_EQ(blades.FindRest() > 0, isMuch) << spacing << ' ' << lift;
  }
}

// The rim touches floor and wall, wherever the tool leans along the cut. What the ball has no room for is
// another tool's.
TEST(krUntouchedPlaces, TipsThatPointIntoAFilletLeaveItIfTheBallFits) {
  const struct {
    double fillet;
    int facets;
    bool isLeft;
  } cases[] = {
      {kRadius, 64, true}, {0.99 * kRadius, 64, true}, {kRadius, 7, true}, {0.75 * kRadius, 64, false}};
  for (const auto& [fillet, facets, isLeft] : cases) {
    for (const double lead : {0.0, 0.3}) {
      const double half = std::sqrt(0.5),
                   height = kRadius * std::sqrt((1 + std::sin(lead) * std::sin(lead)) / 2);
      const double center = kRadius * 1.002;
      Finish blades(Cuts::OnBlades, MakeFillet(fillet, facets), 7);
      blades.Cut({0, center, center}, {0, height, height},
                 {std::sin(lead), half * std::cos(lead), half * std::cos(lead)});
      EXPECT_EQ(blades.FindRest() > 0, isLeft) << fillet << ' ' << facets << ' ' << lead;
    }
  }
}

// The next cut is as far away on both walls. Over the top of the low one it touches nothing but the edge.
TEST(krUntouchedPlaces, CutsOverTheTopDontExplainWhatStaysInAFillet) {
  constexpr double kLow = 12, kRise = 11;
  const double half = std::sqrt(0.5),
               aside = std::sqrt(kRadius * kRadius - (kRadius + kRise - kLow) * (kRadius + kRise - kLow));
  for (const bool isLow : {false, true}) {
    Finish blades(Cuts::OnBlades, MakeFillet(kRadius, 64, isLow ? kLow : 99), 7);
    blades.Cut({0, kRadius, kRadius}, Point(0, half, half) * kRadius, {0, half, half});
    const Point next(0, isLow ? aside : kRadius, kRadius + kRise);
    blades.Cut(next, next, {0, 0, 1});
    EXPECT_EQ(blades.FindRest() > 0, isLow);
  }
}

// However much else is finished.
TEST(krUntouchedPlaces, LongStripsAreMuchAndSpotsAreNot) {
  constexpr double kWhole = 40'000 * kRadius;
  for (const double length : {2 * kRadius, 100 * kRadius}) {
    Finish hub(Cuts::OnHub, MakeFloor(kWhole), 4);
    hub.Cut({0, 0, kRadius}, {0, 0, 0}, {0, 0, 1}, kWhole);
    hub.Cut({0, 99, kRadius}, {0, 99, 3}, {0, 0, 1}, length);
    EXPECT_GT(hub.Measure().left, 0);
    EXPECT_EQ(hub.FindRest() > 0, length > 10 * kRadius);
  }
}

TEST(krUntouchedPlaces, LookOnlyUntilMuchIsFound) {
  constexpr double kWhole = 5000 * kRadius, kEnough = 10 * kRadius * kRadius;
  Finish hub(Cuts::OnHub, MakeFloor(kWhole), 4);
  hub.Cut({0, 0, kRadius}, {0, 0, 3}, {0, 0, 1}, kWhole);
  const double all = hub.Measure().left, some = hub.Measure(kEnough).left;
  EXPECT_NEAR(all, 4 * kWhole, 0.1 * kWhole);
  EXPECT_GE(some, kEnough);
  EXPECT_LT(some, all / 2);

  struct Cancelled : interact::krUpdateHandlerExecutant {
    Cancelled() : krUpdateHandlerExecutant(L"", nullptr, nullptr, {}, nullptr, 0, 0, 1) {}
    void CheckAbort() override { throw misc::krException(0, L"cancelled"); }
  } cancelled;
  EXPECT_THROW(hub.FindRest(&cancelled), misc::krException);
}

}  // namespace
