// Plans roughing jobs for random shafts and follows the moves in the plane of the tool centre.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/job/c5axistool.h"
#include "toolpathstrategies/turnmill/krturnmilllinkcreator.h"
#include "toolpathstrategies/turnmill/turnmillintervaltree.h"

namespace {

using Polyline = cadcam::kr2dPolyLine<double>;

// The drawn parts run from 0 to kLength. Tests here rely on the tool being 10 wide, as free radii
// and wall distances are worked out from kDiameter or from that number.
constexpr double kLength = 100, kDiameter = 10, kTolerance = 0.01;
constexpr double kSlack = 2.5 * kTolerance;  // along the axis

// The radius of a polyline at u. Right at a wall the tool may stand in it by the slack.
double GetRadius(const Polyline& polyline, double u, double slack = kSlack) {
  // Taking the smallest of four samples forgives a position just inside a wall. At a shoulder from
  // 10 up to 20 at u = 50, asking at 50.01 also looks at 49.985 and gives 10. Places beyond the
  // ends count as radius 0.
  double smallest = 1e308;
  for (const double x : {u - slack, u - 1e-6, u + 1e-6, u + slack}) {
    double radius = 0;
    const auto& points = polyline.GetPoints();
    for (size_t i = 1; i < points.size(); ++i) {
      // The half-open test skips upright segments, so the division never meets a zero length.
      // Points have to run towards larger u, because a segment that runs back is skipped as well.
      const auto &a = points[i - 1], &b = points[i];
      if (a.x <= x && x < b.x) radius = a.y + (b.y - a.y) * (x - a.x) / (b.x - a.x);
    }
    smallest = std::min(smallest, radius);
  }
  return smallest;
}

// A random part in its bar, together with the cuts made so far. The test appends each cut once it
// has been checked, so GetMaterial tells what stands before the next move.
class Shaft {
 public:
  explicit Shaft(std::mt19937& random) {
    part = Profile(random, 0, kLength, 2, 28);
    // Half of the bars are cylinders of radius 30 that overhang both ends equally: a start of -8
    // gives an end of 108. The others are profiles of their own, which may dip below the part.
    if (random() % 2 == 0) {
      const double start = -std::uniform_real_distribution(0.0, 20.0)(random);
      const double end = kLength - start;
      stock = {{start, 0}, {start, 30}, {end, 30}, {end, 0}};
    } else {
      stock = Profile(random, -10, kLength + 10, 15, 30);
    }
  }

  // The radius of the material that still stands.
  double GetMaterial(double u, double slack = kSlack) const {
    // A cut lowers the bar to its level wherever its range, widened by the slack, reaches u. Only
    // start.v is read, as a cut stays on one level. The part's radius is the lower bound, also
    // where the bar was drawn smaller than the part.
    double radius = GetRadius(stock, u, slack);
    for (const TurnMillMove& cut : cuts)
      if (std::min(cut.start.u, cut.end.u) <= u + slack && u - slack <= std::max(cut.start.u, cut.end.u))
        radius = std::min(radius, cut.start.v);
    return std::max(radius, GetRadius(part, u));
  }

  Polyline part, stock;
  TurnMillMoves cuts;

 private:
  // Cylinders, cones and shoulders.
  static Polyline Profile(std::mt19937& random, double from, double to, double low, double high) {
    // Up to 12 places between the ends give up to 13 sections. For each, a new radius at its start
    // (two in three) makes a shoulder, and another at its end (one in three) makes a cone.
    // Otherwise the section is a cylinder. The first and last points close the profile on the
    // axis.
    std::uniform_real_distribution radius(low, high), place(from, to);
    std::vector<double> places{from, to};
    for (int i = std::uniform_int_distribution(0, 12)(random); i > 0; --i) places.push_back(place(random));
    std::sort(places.begin(), places.end());
    Polyline profile{{from, 0}};
    double last = radius(random);
    for (size_t i = 0; i + 1 < places.size(); ++i) {
      if (random() % 3 > 0) last = radius(random);
      profile.AddPoint(places[i], last);
      if (random() % 3 == 0) last = radius(random);
      profile.AddPoint(places[i + 1], last);
    }
    profile.AddPoint(to, 0);
    return profile;
  }
};

// Everything is drawn from the generator that also made the shaft, so adding, dropping or moving a
// draw changes all later runs. The settings keep a pointer to the tool, which has to outlive them.
TurnMillSettings GetSettings(const C5AxisTool& tool, std::mt19937& random) {
  const auto flip = [&] { return random() % 2 == 0; };
  TurnMillSettings settings;
  settings.tool = &tool;
  // These bounds hold every bar that Shaft can draw: none is thicker than 30 or overhangs by more
  // than 20.
  settings.maxV = 30;
  settings.minU = -20;
  settings.maxU = kLength + 20;
  settings.cutTolerance = kTolerance;
  settings.depthStep = std::uniform_real_distribution(0.5, 5.0)(random);
  settings.axisOffset = flip() ? 0 : std::uniform_real_distribution(-3.0, 3.0)(random);
  settings.feedPlaneDistance = 5;
  settings.retractDistance = flip() ? 5 : 10;
  settings.cuttingMode = flip();
  settings.linkType = flip() ? 0 : 2;
  settings.preventExitChattering = flip();
  settings.biDirectional = flip();
  settings.machByLanes = flip();
  settings.negativeCutDirection = flip();
  // The lower limit has to be set in both places, since the settings hold it as a limit and as the
  // lowest level.
  if (flip()) settings.radialLimitStart = settings.minV = 6.5;
  if (flip()) {
    settings.axialLimitStart = 20;
    settings.axialLimitEnd = 70;
  }
  return settings;
}

// Layers 2 mm deep, up to the walls.
TurnMillSettings GetPlainSettings(const C5AxisTool& tool, double maxV) {
  TurnMillSettings settings;
  settings.tool = &tool;
  settings.maxV = maxV;
  settings.depthStep = 2;
  settings.cutTolerance = kTolerance;
  settings.preventExitChattering = false;
  return settings;
}

// Gives the distance from the axis to the nearest point of the tip. A tool at v = 12 and w = 10
// covers 5 to 15 sideways, so hypot(12, 5) = 13 is free. Up to an offset of 5 the tip still covers
// the middle, and v itself counts.
double GetFreeRadius(const TurnMillMove::Point& place) {
  // Beside the axis the tool's side may be further out than its tip.
  return std::hypot(place.v, std::max(std::abs(place.w) - kDiameter / 2, 0.0));
}

}  // namespace

// Replays the moves of each job in order against the material that is left. Links must stay out of
// it, cuts may go one step deep and must take something off, and in the end no more than a step
// may remain.
TEST(TurnMillPlan, CutsOneStepDeepAndLinksThroughTheAir) {
  constexpr double kMostBelow = 0.75 * kTolerance;  // that a level may lie below the part's surface
  const C5AxisTool tool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  std::mt19937 random(1);
  size_t cutCount = 0;
  // All runs share one generator with a fixed seed. A failing run can't be repeated alone, as its
  // shaft depends on the draws before it.
  for (int run = 0; run < 600; ++run) {
    SCOPED_TRACE(run);
    Shaft shaft(random);
    const TurnMillSettings settings = GetSettings(tool, random);
    TurnMillMoves moves;
    krTurnMillLinkCreatorFactory::CreateLinkCreator(settings)->CreateLinks(
        TurnMillIntervalTree(settings, {shaft.part}, {shaft.stock}).CreateMoves(), moves);

    for (size_t i = 0; i < moves.size(); ++i) {
      const TurnMillMove& move = moves[i];
      const bool isCut = move.type == TurnMillMove::RoughingCut;
      // The move right before a cut goes down to the cut's level, so it may enter the material as
      // deep as the cut does.
      const bool feedsIn = i + 1 < moves.size() && moves[i + 1].type == TurnMillMove::RoughingCut;
      // With a step of 2, cuts and the feeds before them may go 2.02 deep, and other moves 0.0075.
      const double allowed = (isCut || feedsIn ? settings.depthStep + 2 * kTolerance : kMostBelow) + 1e-6;
      constexpr int kSteps = 50;
      double removed = 0;
      for (int step = 0; step <= kSteps; ++step) {
        const auto at = [&](double a, double b) { return a + (b - a) * step / kSteps; };
        const TurnMillMove::Point place{at(move.start.u, move.end.u), at(move.start.v, move.end.v),
                                        at(move.start.w, move.end.w)};
        // The difference is how deep the tip stands in the material. It is taken at 51 places
        // along the move, and the first one that is too deep ends the test.
        ASSERT_LE(shaft.GetMaterial(place.u) - GetFreeRadius(place), allowed)
            << "move " << i << " of type " << move.type << " at " << place.u << ", " << place.v;
        if (isCut) {
          ASSERT_GE(place.u, settings.axialLimitStart - 1e-9);
          ASSERT_LE(place.u, settings.axialLimitEnd + 1e-9);
          ASSERT_GE(place.v, GetRadius(shaft.part, place.u) - kMostBelow - 1e-6) << place.u;
          // The slack is 0.02 here instead of 0.025, so that narrower remainders count as
          // something to cut.
          removed = std::max(removed, shaft.GetMaterial(place.u, 2 * kTolerance) - place.v);
        }
      }
      if (!isCut) continue;
      ASSERT_GT(removed, 0) << "move " << i << " at " << move.start.u << ", " << move.start.v;
      // Added only after its own checks. Earlier, the cut would count as made already and seem to
      // remove nothing.
      shaft.cuts.push_back(move);
    }
    cutCount += shaft.cuts.size();

    // With this switch cuts stop short of walls and leave material there on purpose, so the check
    // of what remains doesn't apply.
    if (settings.preventExitChattering) continue;
    const double start = std::max(settings.axialLimitStart, 0.0),
                 end = std::min(settings.axialLimitEnd, kLength);
    for (double u = start + 0.05; u < end - 0.05; u += 0.37) {
      // Material may stand up to one step over the part or over the lowest level, whichever is
      // higher: over a radius of 12 with a step of 2, up to 14. Next to a wall it may stand as
      // high as the wall.
      const double goal = std::max(GetRadius(shaft.part, u), settings.minV);
      const double wall = std::max(GetRadius(shaft.part, u - 0.05), GetRadius(shaft.part, u + 0.05));
      EXPECT_LE(shaft.GetMaterial(u), std::max(goal + settings.depthStep, wall) + 1e-6) << "at " << u;
    }
  }
  // Without moves the loops above would check nothing and pass.
  EXPECT_GT(cutCount, 5000);
}

// Its walls may lean by what coordinates are rounded.
TEST(TurnMillPlan, ClearsAGroove) {
  // Levels lie at 20, 18, 16 and 14. The next one, 12, would be below the bottom at 12.5, so four
  // cuts remain.
  const C5AxisTool tool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  const TurnMillPolylines stock{{{-5, 0}, {-5, 21}, {105, 21}, {105, 0}}};
  for (const double lean : {0.0, 1e-13, -1e-13}) {
    SCOPED_TRACE(lean);
    TurnMillSettings settings = GetPlainSettings(tool, 21);
    settings.retractDistance = 10;
    const TurnMillPolylines part{{{-5.5, 0},
                                  {-5.5, 21.5},
                                  {45.5, 21.5},
                                  {45.5 + lean, 12.5},
                                  {64.5 - lean, 12.5},
                                  {64.5, 21.5},
                                  {105.5, 21.5},
                                  {105.5, 0}}};

    TurnMillMoves cuts = TurnMillIntervalTree(settings, part, stock).CreateMoves();
    ASSERT_EQ(cuts.size(), 4);
    // The surface that a cut goes down from: first the bar, then the level before. The expected
    // top radii are 23.2, 22.2, 20.2 and 18.2.
    double above = 21;
    for (size_t i = 0; i < cuts.size(); ++i) {
      SCOPED_TRACE(i);
      // std::minmax returns references, here into cuts, so the names are valid only as long as
      // that list is left alone.
      const auto [start, end] = std::minmax(cuts[i].start.u, cuts[i].end.u);
      EXPECT_NEAR(start, 45.5, 1e-12);
      EXPECT_NEAR(end, 64.5, 1e-12);
      EXPECT_DOUBLE_EQ(cuts[i].start.v, 20 - 2.0 * i);
      EXPECT_EQ(cuts[i].start.u < cuts[i].end.u, i % 2 == 0) << "there and back";
      EXPECT_NEAR(cuts[i].topRadius, above + 2.2, 1e-9) << "links stay in the groove";
      above = cuts[i].start.v;
    }

    // Cuts end a tool diameter before walls; this groove is narrower.
    settings.preventExitChattering = true;
    // Keeping 10 from both walls would take 20, and the groove is 19 wide. Each cut shrinks to its
    // middle, (45.5 + 64.5) / 2 = 55.
    cuts = TurnMillIntervalTree(settings, part, stock).CreateMoves();
    ASSERT_EQ(cuts.size(), 4);
    for (const TurnMillMove& cut : cuts) {
      EXPECT_NEAR(cut.start.u, 55, 1e-12);
      EXPECT_NEAR(cut.end.u, 55, 1e-12);
    }
  }
}

// Profiles of cylinders waver by less than the tolerance. A level right on one is cut over its whole length,
// and on one that rises as far as three quarters of the tolerance allow.
TEST(TurnMillPlan, CutsLevelsThatLieOnThePart) {
  const C5AxisTool tool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  const TurnMillSettings settings = GetPlainSettings(tool, 20);
  // In the first part the surface crosses level 14 by about 0.001, so both cylinders are cut
  // whole. In the second it climbs from 14.001 to 14.009 over 40, and the level may lie 0.0075
  // below it: (0.0075 - 0.001) / 0.008 * 40 = 32.5.
  const struct {
    Polyline part;
    double length;
  } cases[] = {
      {{{0, 0}, {0, 13.9988}, {37, 14.0011}, {37, 18}, {55, 18}, {55, 14.0011}, {78, 13.9988}, {78, 0}},
       37 + 23},
      {{{0, 0}, {0, 18}, {10, 18}, {10, 14.001}, {50, 14.009}, {50, 18}, {78, 18}, {78, 0}}, 32.5}};
  for (const auto& row : cases) {
    double length = 0;
    for (const TurnMillMove& cut :
         TurnMillIntervalTree(settings, {row.part}, {{{0, 0}, {0, 20}, {78, 20}, {78, 0}}}).CreateMoves())
      if (cut.start.v == 14) length += std::abs(cut.end.u - cut.start.u);
    EXPECT_NEAR(length, row.length, 4 * kTolerance);
  }
}

// The mill goes from one end of the bar to the other over a flange, and feeds only into what still stands.
TEST(TurnMillPlan, FeedsFromTheStockBelow) {
  const C5AxisTool tool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  const TurnMillPolylines part{
      {{-5, 0}, {-5, 10}, {40, 10}, {40, 29}, {60, 29}, {60, 10}, {105, 10}, {105, 0}}};
  const TurnMillPolylines stock{{{-7, 0}, {-7, 30}, {107, 30}, {107, 0}}};
  // Both orders of machining have to keep the same bound, here 2.1 * 2 + 1 = 5.2 for a feed.
  for (const bool machByLanes : {false, true}) {
    TurnMillSettings settings = GetPlainSettings(tool, 30);
    settings.machByLanes = machByLanes;
    settings.feedPlaneDistance = 1;
    settings.retractDistance = 10;
    TurnMillMoves moves;
    krTurnMillLinkCreatorFactory::CreateLinkCreator(settings)->CreateLinks(
        TurnMillIntervalTree(settings, part, stock).CreateMoves(), moves);
    size_t feeds = 0;
    for (const TurnMillMove& move : moves) {
      if (move.type != TurnMillMove::FeedIntoCut) continue;
      ++feeds;
      // A step stands above each layer, and a little more than one is kept clear.
      EXPECT_LE(move.start.v - move.end.v, 2.1 * settings.depthStep + settings.feedPlaneDistance + 1e-9)
          << move.start.u << ", " << move.end.v;
    }
    // The levels from 28 down to 2 are fourteen. The flange parts each one in two, and below the
    // part's radius of 10 the bar still overhangs by 2 at either end.
    EXPECT_GE(feeds, 2 * 14);
  }
}

// Beside the part, a bar that is hardly longer holds less than the tool keeps from walls: there is no cut.
TEST(TurnMillPlan, LeavesShortEndsOfTheBar) {
  const C5AxisTool tool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  const TurnMillPolylines part{{{-5, 0}, {-5, 15}, {105, 15}, {105, 0}}};
  constexpr double kNone = TurnMillSettings::kNoLimit;
  // With a step of 2, the levels 18 and 16 pass over the part of radius 15, and 14 down to 2 meet
  // only the overhanging ends. An overhang of 9 is less than the tool's 10, one of 12 is more. The
  // limit of -20 lies outside a bar that starts at -14, so it changes nothing.
  const struct {
    double longer, limit;
    size_t cuts;  // two levels lie above the part, and seven beside it
  } cases[] = {{0, -kNone, 2},
               {0.5, -kNone, 2},
               {9, -kNone, 2},
               {9, -20, 2},
               {12, -kNone, 2 + 2 * 7},
               // The tool stands in the bar there.
               {9, -9, 2 + 7},
               {30, -9, 2 + 2 * 7}};
  for (const auto& [longer, limit, cuts] : cases) {
    TurnMillSettings settings = GetPlainSettings(tool, 20);
    settings.preventExitChattering = true;
    settings.axialLimitStart = limit;
    const double start = -5 - longer, end = 105 + longer;
    const TurnMillPolylines stock{{{start, 0}, {start, 20}, {end, 20}, {end, 0}}};
    EXPECT_EQ(TurnMillIntervalTree(settings, part, stock).CreateMoves().size(), cuts)
        << longer << " longer, from " << limit;
  }
}

// Steps of 1e-9 over a radius of 21 would make 21 billion levels. The constructor itself has to
// throw, as no moves are asked for.
TEST(TurnMillPlan, RefusesLevelsWithoutNumber) {
  const C5AxisTool tool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()));
  TurnMillSettings settings;
  settings.tool = &tool;
  settings.maxV = 21;
  settings.depthStep = 1e-9;
  EXPECT_THROW(TurnMillIntervalTree(settings, {}, {}), misc::krException);
}
