/*
 * Links and cuts are drawn on surfaces of revolution that a profile of radius and height
 * describes. A place on such a curve is a pair: a runs along the profile, b is the angle round the
 * axis. The first tests check the curves themselves, then the links that join two of them. The
 * later ones feed the walls of a channel to krImpellerAdaptive with Do, call BuildWalls, and
 * sample what CreatePaths returns, in which cuts stand at even indices and the links between them
 * at odd ones. Most compare lengths or angles with values that follow from simple shapes.
 */
#include "toolpathstrategies/multiblade/adaptive/krimpelleradaptive.h"

#include <gtest/gtest.h>

#include <random>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/adaptive/connectbygeodesic.h"
#include "toolpathstrategies/multiblade/adaptive/createlink.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;

// In each point x is the radius and y the height along the axis.
misc::krAutoPointer<krCachedContour> MakeProfile(const std::vector<cadcam::krTPoint2d<double>>& points) {
  return misc::MakeAutoPointer<krCachedContour>(krContour::FromPoints(points));
}
// From a disc over a cone to a cylinder, as the hub of a wheel.
misc::krAutoPointer<krCachedContour> MakeHub(int degrees = 90) {
  std::vector<cadcam::krTPoint2d<double>> points;
  // A quarter of an ellipse: radius 100 at height 0 for i = 0, and radius 20 at height 60 for i =
  // 90. With fewer degrees the profile ends earlier, at radius 21.2 for 80.
  for (int i = 0; i <= degrees; ++i) {
    const double a = i * mathdef::kDegToRad;
    points.push_back({100 - 80 * std::sin(a), 60 - 60 * std::cos(a)});
  }
  return MakeProfile(points);
}

// Turns the profile's point at a round the axis by b, so that distances can be measured in space
// rather than in a and b, whose units differ.
cadcam::krTPoint3d<double> GetPoint(const krCachedContour& profile, const krImpPrim::Place& place) {
  const krContourElement element = profile.FindT(place.a);
  return {element.x * std::cos(place.b), element.x * std::sin(place.b), element.y};
}
// The curve's real length, its speed and its derivatives.
void ExpectSound(const krCachedContour& profile, const krImpPrim& curve, double tolerance) {
  // Adds up 400 chords between places evenly spread over the curve's own length. The sum comes
  // close to that length only if the places follow each other at unit speed, without gaps.
  constexpr int kSteps = 400;
  const double length = curve.GetLength();
  double way = 0;
  for (int i = 0; i < kSteps; ++i) {
    const krImpPrim::Place a = curve.Evaluate(length * i / kSteps),
                           b = curve.Evaluate(length * (i + 1) / kSteps);
    const double step = cadcam::Distance(GetPoint(profile, a), GetPoint(profile, b));
    // A chord should be about one 400th of the length. Three times that still passes, and the tiny
    // summand keeps very short curves from failing by rounding.
    ASSERT_LT(step, 3 * length / kSteps + 1e-9) << "jumps at " << i;
    way += step;
  }
  EXPECT_NEAR(way, length, tolerance * length);
}

TEST(ConnectByGeodesic, TakesTheShortestWay) {
  const auto hub = MakeHub();
  std::mt19937 random(2);
  // Places stay 5 away from both ends of the profile, so that ways have some room to bend beyond
  // their ends.
  std::uniform_real_distribution<double> t(5, hub->GetContour()->GetLength() - 5), angle(-1, 1);
  for (int i = 0; i < 200; ++i) {
    const double a1 = t(random), b1 = angle(random), a2 = t(random), b2 = angle(random);
    const krImpPrimPtr way = ConnectByGeodesic(*hub, a1, b1, a2, b2);
    ASSERT_TRUE(way);
    EXPECT_NEAR(way->GetEnd().a, a2, 1e-4);
    EXPECT_NEAR(way->GetEnd().b, b2, 1e-6);
    ExpectSound(*hub, *way, 0.01);
    // The line, straight in a and b, is one possible way, so the geodesic must not be clearly
    // longer. The second summand grants slack that vanishes when the places share a or b.
    EXPECT_LT(way->GetLength(), 1.001 * krImpPrimLine::Create(*hub, a1, b1, a2, b2)->GetLength() +
                                    std::abs(a1 - a2) * std::abs(b1 - b2));
  }
  // On a cylinder it's straight, and known.
  const auto cylinder = MakeProfile({{10, 0}, {10, 50}, {10, 100}});
  // Unrolled, the way is 60 - 20 = 40 along the axis and 10 * 3 = 30 round it, thus 50 long.
  EXPECT_NEAR(ConnectByGeodesic(*cylinder, 20, 0, 60, 3)->GetLength(), 50, 1e-6);
}

// Unrolled, a flat cone is a disc with a gap: more than half way round it, straight lines lead past the apex
// on the other side. Ways right up the profile turn by less than a rounding.
TEST(ConnectByGeodesic, LeadsEverywhere) {
  // The radius shrinks by 60 over a profile 63.25 long, so a turn by an angle unrolls to 0.949
  // times that angle. It reaches half a turn at 3.31: of the angles below 3.0 still has a straight
  // line on the near side of the apex, and 3.4 hasn't.
  const auto cone = MakeProfile({{100, 0}, {70, 10}, {40, 20}});
  const double length = cone->GetContour()->GetLength();
  for (const double angle : {1e-12, 0.5, 3.0, 3.4, 4.0, 5.8, 6.2}) {
    for (const double from : {0.1, 0.5, 0.9}) {
      SCOPED_TRACE(std::to_string(angle) + " from " + std::to_string(from));
      const krImpPrimPtr way = ConnectByGeodesic(*cone, from * length, 1, 0.6 * length, 1 - angle);
      EXPECT_NEAR(way->GetEnd().a, 0.6 * length, 1e-4);
      EXPECT_NEAR(way->GetEnd().b, 1 - angle, 1e-6);
      // Going along the profile and round a circle of radius 100, the cone's largest, would not
      // take longer than this.
      EXPECT_LT(way->GetLength(), length + 100 * angle);
    }
  }
}

// Between a disc and a tapered end the hub bulges. Ways almost round it lead past the disc's centre, or out
// over the end to the tip of its cone, or would run to and fro on the bulge for ever.
TEST(ConnectByGeodesic, LeadsAlmostRoundHubsThatBulge) {
  // The same shape in two sizes. The tolerances for the ends below are not scaled with it.
  for (const double scale : {1.0, 1 / 25.4}) {
    std::vector<cadcam::krTPoint2d<double>> points;
    for (int i = 0; i < 10; ++i) points.push_back({(16 + 0.6 * i) * scale, 0});
    // The radius starts at 22, swells to about 22.7 near i = 39, and has come down to 20.8 at i =
    // 100.
    for (int i = 0; i <= 100; ++i)
      points.push_back({(22 + 0.9 * std::sin(0.04 * i) - 0.005 * i) * scale, 0.25 * i * scale});
    // The tapered end loses 0.3 of radius over a height of 5, so the tip of its cone lies far
    // outside the profile.
    points.push_back({points.back().x - 0.3 * scale, points.back().y + 5 * scale});
    const auto hub = MakeProfile(points);
    const double length = hub->GetContour()->GetLength();
    std::mt19937 random(1);
    std::uniform_real_distribution<double> t(0.01 * length, 0.99 * length), angle(5, 6.27);
    for (int i = 0; i < 100; ++i) {
      // Odd runs turn towards larger angles and even ones towards smaller ones, by 5 to 6.27,
      // which stays just below a full turn.
      const double a1 = t(random), a2 = t(random), turn = i % 2 ? angle(random) : -angle(random);
      SCOPED_TRACE(std::to_string(a1) + " to " + std::to_string(a2) + " by " + std::to_string(turn));
      const krImpPrimPtr way = ConnectByGeodesic(*hub, a1, 0.1, a2, 0.1 + turn);
      EXPECT_NEAR(way->GetEnd().a, a2, 2e-6);
      EXPECT_NEAR(way->GetEnd().b, 0.1 + turn, 2e-6);
      // No radius of the hub reaches 23 * scale, so a way along the profile and round a circle
      // would fit within this limit. It rules out ways that run to and fro.
      EXPECT_LT(way->GetLength(), std::abs(a2 - a1) + 23 * scale * std::abs(turn));
    }
  }
}

TEST(krImpPrim, PartsAndReversesAreTheSameCurve) {
  const auto hub = MakeHub();
  // The last number is divided by the radius, as db is an angle: the direction is 0.6 along the
  // profile and 0.8 round it, which has length 1.
  const krImpPrimPtr arc = CreateTangentArc(hub, {40, 0, 0.6, 0.8 / hub->FindT(40).x}, 3, true, 7);
  const krImpPrimPtr curves[] = {
      arc, ConnectByGeodesic(*hub, 20, 0, 70, 0.5),
      krImpPrimSequence::Create({arc, nullptr, krImpPrimLine::Create(*hub, 1, 0, 5, 1)})};
  for (const krImpPrimPtr& curve : curves) {
    const double length = curve->GetLength();
    // Trim keeps the beginning: the part must agree with the whole curve at the same length from
    // its start, up to 0.6 of it.
    const krImpPrimPtr part = curve->Trim(0.6 * length), back = curve->Reverse();
    EXPECT_NEAR(part->GetLength(), 0.6 * length, 1e-9);
    for (double f = 0.05; f < 1; f += 0.1) {
      // Read backwards, a place at f of the length is found at 1 - f. For f = 0.05 the reversed
      // curve is asked at 0.95.
      const krImpPrim::Place place = curve->Evaluate(f * length), same = back->Evaluate((1 - f) * length);
      EXPECT_NEAR(place.a, same.a, 1e-9);
      EXPECT_NEAR(place.b, same.b, 1e-9);
      // The place is the same, but the reversed curve runs through it the other way, so the sign
      // changes.
      EXPECT_NEAR(place.da, -same.da, 1e-9);
      EXPECT_NEAR(part->Evaluate(0.6 * f * length).a, curve->Evaluate(0.6 * f * length).a, 1e-9);
    }
  }
  // With no part left there is no sequence: the result is null instead of a curve of length 0.
  EXPECT_FALSE(krImpPrimSequence::Create({nullptr}));
}

TEST(CreateLink, JoinsPathsWithoutCorners) {
  const auto hub = MakeHub();
  std::mt19937 random(3);
  std::uniform_real_distribution<double> share(0, 1);
  for (int i = 0; i < 100; ++i) {
    // The first path ends at a - 10 and the second one begins at a - 12, between 0.45 and 0.8
    // further round, so the link has to turn back towards larger a.
    const double a = 40 + 20 * share(random), b = 0.5 + 0.3 * share(random);
    // Down along one wall, and up again along the other one.
    const krImpPrimPtr from = krImpPrimLine::Create(*hub, a, 0, a - 10, 0.05 * share(random));
    const krImpPrimPtr to = krImpPrimLine::Create(*hub, a - 12, b, a, b + 0.05 * share(random));
    krLinkOptions options;
    options.radius = 1 + share(random);
    options.isShortest = i % 2 == 0;
    const krImpPrimPtr link = CreateLink(hub, *from, *to, options);
    const krImpPrim::Place end = from->GetEnd(), start = link->Evaluate(0), last = link->GetEnd(),
                           next = to->Evaluate(0);
    // Places must agree, and directions too, as a difference there would be a corner.
    const auto expectSame = [&](const krImpPrim::Place& p, const krImpPrim::Place& q) {
      EXPECT_NEAR(p.a, q.a, 1e-6);
      EXPECT_NEAR(p.b, q.b, 1e-6);
      const double r = hub->FindT(p.a).x;
      // The cosine of the angle between both directions, with db times the radius to have lengths
      // in both parts. A cosine of 0.999 allows about 2.6 degrees.
      EXPECT_GT((p.da * q.da + p.db * q.db * r * r) / std::hypot(p.da, p.db * r) / std::hypot(q.da, q.db * r),
                0.999);
    };
    expectSame(end, start);
    expectSame(last, next);
    ExpectSound(*hub, *link, 0.05);
  }
}

// Paths that run across the channel, but for a little, begin and end in the direction of the way between
// them.
TEST(CreateLink, JoinsPathsThatRunAcross) {
  const auto hub = MakeHub();
  for (int i = 0; i < 400; ++i) {
    // The slant shrinks from 0.01 to about 1e-10 and changes its sign each time, so the second
    // path comes as close to running straight across as rounding can tell.
    const double slant = (i % 2 ? 1 : -1) * std::pow(10, -2 - 0.02 * i), a = 30 + 0.1 * i;
    const krImpPrimPtr from = krImpPrimLine::Create(*hub, a, 1, a + 2, 1.1);
    const krImpPrimPtr to = krImpPrimLine::Create(*hub, a + 1, 0.2, a + 1 + slant, 0.1);
    // The link leads from angle 1.1 down to 0.2, hence not towards larger angles.
    const krImpPrimPtr link = CreateLink(hub, *from, *to, {.radius = 0.6, .isTowardsLargerAngles = false});
    EXPECT_NEAR(link->GetEnd().a, a + 1, 1e-6);
    EXPECT_NEAR(link->GetEnd().b, 0.2, 1e-6);
  }
}

TEST(krImpellerAdaptive, PathsStayBetweenTheWallsAndClearTheChannel) {
  const Channel channel;
  const auto profile = MakeProfile({{10, 0}, {10, 50}, {10, 100}});
  const auto left = [](double t) { return 0.3 * std::sin(t / 12) + 6; };
  // As angles: the first width is about a fifth of a turn, the second one more than half a turn,
  // where links may be missing.
  for (const double width : {1.2, 5.8}) {  // between two blades, and round a single one
    const auto right = [width](double t) { return 0.2 * std::cos(t / 9) + 6 + width; };
    for (const int choice : {0, 1, 2, 3}) {
      // Four choices give each combination: 1 and 3 are reversed, 2 and 3 swap the sides.
      const bool isReverse = choice % 2 == 1, swapsSides = choice > 1;
      krDirRoughingArea area;
      std::vector<double> ts;
      for (int i = 0; i <= 160; ++i) ts.push_back(10 + 0.5 * i);
      area[0] = channel.MakeSlice(left, {ts});
      area[1] = channel.MakeSlice(right, {ts});
      for (const auto& [place, slice] : area) {
        for (const auto& position : *slice->front()) position->SetOnSurface(true);
      }
      krImpellerAdaptive adaptive(profile);
      adaptive.Do(area);
      krImpellerAdaptive::Options options;
      options.step = 1.5;
      options.cornerRadius = 2;
      options.linkRadius = 1;
      options.isReverse = isReverse;
      options.swapsSides = swapsSides;
      adaptive.BuildWalls(options);
      const auto paths = adaptive.CreatePaths();
      // A channel 80 long would take some 53 cuts at a step of 1.5, and about as many places for
      // links between them.
      ASSERT_GT(paths.size(), 80u);
      // An odd number, as the paths begin and end with a cut. That also makes paths[i + 1] below
      // exist for odd i.
      ASSERT_EQ(paths.size() % 2, 1u);
      std::vector<cadcam::krTPoint2d<double>> cleared;  // unrolled
      krImpPrim::Place before = paths.front()->Evaluate(0);
      for (size_t i = 0; i < paths.size(); ++i) {
        if (!paths[i]) {
          // A null path stands for a link that was left out. It may occur between cuts only, and
          // only where the channel is wider than half a turn.
          ASSERT_TRUE(i % 2 == 1 && width > mathdef::kPi);
          // Without a link the next cut need not start where the last one ended, so the check for
          // gaps begins anew there.
          before = paths[i + 1]->Evaluate(0);
          continue;
        }
        const double length = paths[i]->GetLength();
        const krImpPrim::Place start = paths[i]->Evaluate(0);
        ASSERT_NEAR(start.a, before.a, 1e-5);
        ASSERT_NEAR(start.b, before.b, 1e-5);
        for (int k = 0; k <= 200; ++k) {
          const krImpPrim::Place place = paths[i]->Evaluate(length * k / 200);
          // Links don't count as cutting. The angle times the radius of 10 gives the way round the
          // cylinder, so that distances are real ones.
          if (i % 2 == 0) cleared.push_back({place.a, 10 * place.b});
          if (place.a < 10 || place.a > 90) continue;  // beyond the walls
          ASSERT_GT(10 * (place.b - left(place.a)), -0.01) << i << " at " << place.a;
          ASSERT_GT(10 * (right(place.a) - place.b), -0.01) << i << " at " << place.a;
        }
        before = paths[i]->GetEnd();
      }
      for (double t = 14; t < 86; t += 3) {
        // Close to the left wall, in the middle, and close to the right wall.
        for (const double share : {0.05, 0.5, 0.95}) {
          const cadcam::krTPoint2d<double> point(t, 10 * (left(t) + (right(t) - left(t)) * share));
          double nearest = 1e9;
          for (const auto& p : cleared) nearest = std::min(nearest, cadcam::Distance(p, point));
          // Cuts exactly 1.5 apart would leave points at most 0.75 from the nearest one. The limit
          // adds slack for arcs and for the spacing of samples.
          ASSERT_LT(nearest, 1.1) << t << " " << share;
        }
      }
      // A step of 0 would never get through the channel, so BuildWalls must refuse it, even when
      // it has built walls before.
      options.step = 0;
      EXPECT_THROW(adaptive.BuildWalls(options), misc::krException);
    }
  }
  krImpellerAdaptive empty(profile);
  // No area was given with Do. That is no error: there are simply no paths.
  empty.BuildWalls({.step = 1});
  EXPECT_TRUE(empty.CreatePaths().empty());
}

// Where a splitter ends the channel is wider all at once, and arcs may be larger than the tool.
TEST(krImpellerAdaptive, ClearsTheRoomBehindSplitters) {
  // The corner radius of 7 below is more than twice the tool's radius, so arcs sweep through the
  // room faster than the tool could clear it without care.
  constexpr double kSplitterEnd = 50, kToolRadius = 3;
  const Channel channel;
  const auto profile = MakeProfile({{10, 0}, {10, 50}, {10, 100}});
  std::vector<double> ts;
  for (int i = 0; i <= 160; ++i) ts.push_back(10 + 0.5 * i);
  for (const int choice : {0, 1, 2, 3}) {
    const bool isReverse = choice % 2 == 1, isAtLeft = choice > 1;
    // When reversed, the room without a splitter lies at t below 50, otherwise above it.
    const auto isBehind = [&](double t) { return isReverse ? t < kSplitterEnd : t > kSplitterEnd; };
    // The channel reaches from 6 to 9 where it is whole. The splitter at 7.5 takes away its left
    // half or its right one.
    const auto left = [&](double t) { return isAtLeft && !isBehind(t) ? 7.5 : 6.0; };
    const auto right = [&](double t) { return isAtLeft || isBehind(t) ? 9.0 : 7.5; };
    krDirRoughingArea area;
    area[0] = channel.MakeSlice(left, {ts});
    area[1] = channel.MakeSlice(right, {ts});
    krImpellerAdaptive adaptive(profile);
    adaptive.Do(area);
    adaptive.BuildWalls(
        {.step = 2, .cornerRadius = 7, .linkRadius = 1, .toolRadius = kToolRadius, .isReverse = isReverse});
    const auto paths = adaptive.CreatePaths();
    // The room that opens is 6 to 7.5 at the left, with its middle at 6.75, or 7.5 to 9 at the
    // right, with 8.25.
    const double middle = isAtLeft ? 6.75 : 8.25;  // of the room behind the splitter
    std::vector<double> ways = {0};                // from its edge to where paths cross there
    for (size_t i = 0; i < paths.size(); i += 2) {
      for (double length = 0; length < paths[i]->GetLength(); length += 0.1) {
        const krImpPrim::Place place = paths[i]->Evaluate(length);
        // On the radius of 10 this band is 1 wide, so samples 0.1 apart can't step across it
        // unseen.
        if (std::abs(place.b - middle) < 0.05) ways.push_back(std::abs(place.a - kSplitterEnd));
      }
    }
    std::ranges::sort(ways);
    // The room goes on for 40 beyond the splitter's edge, and cuts must come near its far end.
    EXPECT_GT(ways.back(), 35) << choice;
    // Sorted, neighbouring crossings must lie closer than the tool's diameter of 6. The 0 put in
    // first makes the gap at the edge count as well.
    for (size_t i = 1; i < ways.size(); ++i) EXPECT_LT(ways[i] - ways[i - 1], 2 * kToolRadius) << choice;
  }
}

TEST(krImpellerAdaptive, FindsTurnedChannels) {
  const Channel channel;
  const auto profile = MakeProfile({{10, 0}, {10, 50}, {10, 100}});
  // Builds a channel that is turned round the axis, has a dent in its right wall at one place, and
  // ends where it's told to.
  const auto clear = [&](double turn, double dent, double end) {
    std::vector<double> ts;
    for (double t = 10; t <= end; t += 0.5) ts.push_back(t);
    krDirRoughingArea area;
    area[0] = channel.MakeSlice([&](double t) { return 0.3 * std::sin(t / 12) + turn; }, {ts});
    // Steps of 0.5 from 10 hit 40 exactly, so comparing with == works. Divided by the radius of
    // 10, the dent is a length.
    area[1] = channel.MakeSlice([&](double t) { return 1.2 + turn - (t == 40 ? dent / 10 : 0); }, {ts});
    krImpellerAdaptive adaptive(profile);
    adaptive.Do(area);
    adaptive.BuildWalls({.step = 1.5, .cornerRadius = 2, .linkRadius = 1});
    return adaptive;
  };
  constexpr double kTolerance = 0.01;
  const krImpellerAdaptive first = clear(0, 0, 90);
  EXPECT_NEAR(clear(2, 0, 90).FindTurn(first, kTolerance).value(), 2, 1e-9);
  // A dent as deep as the tolerance is accepted, but may shift the turn that is found: 0.01 on a
  // radius of 10 is an angle of 0.001.
  EXPECT_NEAR(clear(2, kTolerance, 90).FindTurn(first, kTolerance).value(), 2, kTolerance / 10);
  // Too deep a dent means another channel, whichever of the two is asked.
  EXPECT_FALSE(clear(2, 3 * kTolerance, 90).FindTurn(first, kTolerance));
  EXPECT_FALSE(first.FindTurn(clear(2, 3 * kTolerance, 90), kTolerance));
  // One place less on each wall is enough to make it another channel.
  EXPECT_FALSE(clear(2, 0, 89.5).FindTurn(first, kTolerance));
}

// The shortest way round the end of a wide channel leads far out, where the layer has ended.
TEST(krImpellerAdaptive, PathsStayOnTheLayer) {
  const Channel channel;
  const auto profile = MakeHub(80);
  const double end = profile->GetContour()->GetLength();
  std::vector<double> ts;
  // The walls stop 4 or a little more before the profile does, which is the room links have to
  // turn in.
  for (double t = 60; t < end - 4; t += 0.5) ts.push_back(t);
  krDirRoughingArea area;
  area[0] = channel.MakeSlice([](double) { return 0.0; }, {ts});
  // Just below half a turn. The loop below uses each path without asking whether it's null, which
  // relies on links not being left out.
  area[1] = channel.MakeSlice([](double) { return 3.1; }, {ts});
  for (const auto& [place, slice] : area) {
    for (const auto& position : *slice->front()) position->SetOnSurface(true);
  }
  krImpellerAdaptive adaptive(profile);
  adaptive.Do(area);
  adaptive.BuildWalls({.step = 2, .cornerRadius = 2, .linkRadius = 1});
  for (const krImpPrimPtr& path : adaptive.CreatePaths()) {
    for (int k = 0; k <= 200; ++k) ASSERT_LT(path->Evaluate(path->GetLength() * k / 200).a, end);
  }
}

// Cuts that are extended beyond an inlet that narrows come to the axis, round which no link finds its way.
TEST(krImpellerAdaptive, PathsEndBeforeTheAxis) {
  const Channel channel;
  for (const double height : {5.0, 50.0}) {
    // The radius falls from 50 to -20 and is 0 after 5/7 of the way, at 5/7 * 1.4 * height =
    // height. Hence the distance to the axis in the next line.
    const auto profile = MakeProfile({{50, 0}, {-20, 1.4 * height}});
    const double axis = std::hypot(50, height);
    // The walls end 1 before the axis, or go on past it to where the profile's radius is negative.
    for (const double beyond : {-1.0, 3.0, 10.0}) {
      for (const double linkRadius : {0.5, 2.0}) {
        for (const bool isReverse : {false, true}) {
          std::vector<double> ts;
          for (double t = 5; t < axis + beyond; t += 0.5) ts.push_back(t);
          krDirRoughingArea area;
          area[0] = channel.MakeSlice([](double) { return 0.0; }, {ts});
          area[1] = channel.MakeSlice([](double) { return 1.2; }, {ts});
          for (const auto& [place, slice] : area) {
            for (const auto& position : *slice->front()) position->SetOnSurface(true);
          }
          krImpellerAdaptive adaptive(profile);
          adaptive.Do(area);
          adaptive.BuildWalls(
              {.step = 3, .cornerRadius = 2 * linkRadius, .linkRadius = linkRadius, .isReverse = isReverse});
          double farthest = 0;
          for (const krImpPrimPtr& path : adaptive.CreatePaths()) {
            for (int k = 0; k <= 100; ++k)
              farthest = std::max(farthest, path->Evaluate(path->GetLength() * k / 100).a);
          }
          EXPECT_LT(farthest, axis);
          // Paths must not give up too early either: for a link radius of 0.5 they have to come
          // within 5.5 of the axis, for 2 within 13.
          EXPECT_GT(farthest, axis - 5 * linkRadius - 3);
        }
      }
    }
  }
}

// Then their envelope has pieces as short as rounding makes them.
TEST(krImpellerAdaptive, WallsMayBeNearlyTheSame) {
  const Channel channel;
  const auto profile = MakeProfile({{10, 0}, {10, 50}, {10, 100}});
  krImpellerAdaptive adaptive(profile);
  // Both runs give their walls to the same object before anything is built, so that BuildWalls has
  // two pairs to bring together.
  for (const bool isShifted : {false, true}) {
    std::vector<double> ts;
    for (int i = 0; i <= 100; ++i) ts.push_back(10 + 0.1 * i);
    // Moves each place by the smallest step a double can make.
    for (double& t : ts) t = isShifted ? std::nextafter(t, 100) : t;
    krDirRoughingArea area;
    area[0] = channel.MakeSlice([](double t) { return 6 + 0.1 * std::sin(t); }, {ts});
    area[1] = channel.MakeSlice([](double t) { return 7 + 0.1 * std::sin(t); }, {ts});
    adaptive.Do(area);
  }
  for (const double radius : {0.2, 0.5, 1.0}) {
    adaptive.BuildWalls({.step = 0.1, .cornerRadius = radius});
    EXPECT_GT(adaptive.CreatePaths().size(), 100u);
  }
}

}  // namespace
