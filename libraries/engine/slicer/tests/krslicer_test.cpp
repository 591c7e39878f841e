#include "engine/slicer/krslicer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>

#include "cadcam/intersect/krpointlocation.h"
#include "engine/slicer/krplanelayerdefinition.h"
#include "engine/slicer/krraylistchecker.h"
#include "engine/slicer/krrayprobe.h"
#include "engine/slicer/linkrays.h"
#include "engine/slicer/raystopolylines.h"
#include "engine/slicer/tests/formulabody.h"
#include "misc/threads/krparallelfor.h"
#include "params/krtpengineex.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using std::numbers::pi;

// u and v are x and y.
misc::krAutoPointer<krLayerDefinition> MakePlane(double width, double height) {
  cadcam::krTPoint3d<double> toolAxis(0, 0, 1);
  return misc::MakeAutoPointer<krPlaneLayerDefinition>(
      cadcam::kr3dBoundingBox<double>({0, 0, 0}, {width, height, 0}), cadcam::krTPoint3d<double>(),
      cadcam::krTPoint3d<double>(0, 0, 1), cadcam::krTPoint3d<double>(1, 0, 0), toolAxis);
}

std::list<krRay> CreateRays(const krSlicerParams& params) {
  std::list<krRay> rays;
  krSlicer(params).CreateRays(rays, {});
  return rays;
}

std::vector<Disc> MakeDiscs(std::mt19937& random, double width, double height) {
  std::uniform_real_distribution<double> share(0, 1);
  std::vector<Disc> discs(1 + random() % 6);
  for (Disc& disc : discs) disc = {width * share(random), height * share(random), 2 + 6 * share(random)};
  return discs;
}

int CountAround(const std::vector<cadcam::kr2dPolyLine<double>>& outlines,
                const cadcam::krTPoint2d<double>& p, double tolerance) {
  int count = 0;
  for (const auto& outline : outlines) {
    const cadcam::PointLocation location = GetPointLocation(p, outline, tolerance);
    if (location == cadcam::PointLocation::OnBoundary) return -1;
    if (location == cadcam::PointLocation::Inside) ++count;
  }
  return count;
}

void ExpectClosedOutlines(const std::list<krRay>& rays) {
  for (const krRay& ray : rays)
    for (const krPosition& position : ray.GetPositions()) {
      EXPECT_EQ(&position.GetNext().GetPrevious(), &position) << position.u << ", " << position.GetV();
      EXPECT_EQ(&position.GetPrevious().GetNext(), &position) << position.u << ", " << position.GetV();
    }
}

// A shaft of radius 21 with a groove of radius 12, a flat mill of radius 5, and 0.5 to leave.
TEST(krSlicer, ShaftWithGroove) {
  krSlicerParams params = MakeParams(MakePlane(100, 21), [](double u, double v) {
    if (v >= 21.5 || u <= -5.5 || u >= 105.5) return false;
    return v < 12.5 || u < 45.5 || u > 64.5;
  });
  params.vMin = 0;
  const std::list<krRay> rays = CreateRays(params);
  const auto outlines = RaysToPolylines(rays);
  ASSERT_EQ(outlines.size(), 1);
  const cadcam::krTPoint2d<double> corners[] = {{-5.5, 0},    {-5.5, 21.5}, {45.5, 21.5},  {45.5, 12.5},
                                                {64.5, 12.5}, {64.5, 21.5}, {105.5, 21.5}, {105.5, 0}};
  for (const auto& corner : corners) {
    double distance = 1e9;
    for (const auto& p : outlines[0].GetPoints()) distance = std::min(distance, Distance(p, corner));
    EXPECT_LT(distance, 0.005) << corner.x << ", " << corner.y;
  }
  EXPECT_NEAR(outlines[0].SignedArea(), -(111 * 21.5 - 19 * 9), 0.5);
  EXPECT_LT(rays.size(), 100);
}

// A cylinder that goes over into a disc with a small bend.
class BentLayer : public CylinderLayer {
 public:
  static constexpr double kBendStart = 15, kBendRadius = 2;

  cadcam::krFrame3d GetFrame(double u, double v) const override {
    const double angle = GetAngle(v);
    return {GetPoint(u, v),
            {std::cos(u) * std::cos(angle), std::sin(u) * std::cos(angle), std::sin(angle)},
            {-std::sin(u), std::cos(u), 0}};
  }
  cadcam::krTPoint3d<double> GetPoint(double u, double v) const override {
    const double angle = GetAngle(v), beyond = std::max(0.0, v - kBendStart - kBendRadius * pi / 2);
    const double radius = 10 - kBendRadius * (1 - std::cos(angle)) - beyond;
    return {radius * std::cos(u), radius * std::sin(u),
            std::min(v, kBendStart) + kBendRadius * std::sin(angle)};
  }
  double GetVMax() const override { return 23; }

 private:
  static double GetAngle(double v) { return std::clamp((v - kBendStart) / kBendRadius, 0.0, pi / 2); }
};

// Walls may run straight where the floor bends. From ray to ray the tool takes the short way.
TEST(krSlicer, BallsGoRoundBendsOfTheLayer) {
  const auto layer = misc::MakeAutoPointer<BentLayer>();
  const krSlicerParams params = MakeParams(layer, [](double u, double) { return u > 1 && u < 2; });
  krRotaryConfigurationSpace space;
  krSlicer(params).CreateRotaryConfigurationSpace(space);
  const auto getCenter = [&](double v) {
    const cadcam::krFrame3d frame = layer->GetFrame(1, v);
    return frame.GetOrigin() + frame.GetMainAxis() * params.toolRadius;
  };
  const krRay* last = nullptr;
  for (const krRay& ray : *space.rays) {
    if (last) {
      const auto from = getCenter(last->GetV()), way = getCenter(ray.GetV()) - from;
      const auto middle = getCenter((last->GetV() + ray.GetV()) / 2) - from;
      EXPECT_LT(way.Cross(middle).Length() / way.Length(), params.calcTol / 2) << ray.GetV();
    }
    last = &ray;
  }
  EXPECT_LT(space.rays->size(), 100);
}

// Where a wall swings from one side of a chord to the other, its middle lies on the chord.
TEST(krSlicer, FollowsWallsThatSwing) {
  for (const double wave : {2.5, 3.5, 5.0, 8.0}) {
    for (double phase = 0; phase < 1; phase += 0.05) {
      const auto getWall = [&](double v) { return 25 + 0.1 * wave * std::sin(2 * pi * (v / wave + phase)); };
      const krSlicerParams params = MakeParams(
          MakePlane(50, 20), [&](double u, double v) { return v > 0 && v < 20 && u > 0 && u < getWall(v); });
      for (const krRay& ray : CreateRays(params)) {
        // The first and last stretches of an outline have a neighbour at one end only.
        if (ray.GetV() < 2 || ray.GetV() > 18) continue;
        const krPosition &from = ray.GetPositions().back(), &to = *from.above;
        for (const double share : {0.2, 0.5, 0.8}) {
          const double v = std::lerp(from.GetV(), to.GetV(), share);
          ASSERT_NEAR(std::lerp(from.u, to.u, share), getWall(v), params.calcTol)
              << "wave " << wave << ", phase " << phase << ", v " << v;
        }
      }
    }
  }
}

// A wall along the rays that isn't quite even: the rays within its waves cross it all the way.
TEST(krSlicer, DoesNotTraceTheRoughnessOfWallsAlongTheRays) {
  std::atomic<int> checks = 0;
  const krSlicerParams params = MakeParams(MakePlane(1000, 20), [&](double u, double v) {
    ++checks;
    return u > 0 && u < 1000 && v > 0 && v < 10 + 0.002 * (std::sin(31 * u) + std::sin(43 * u));
  });
  const auto outlines = RaysToPolylines(CreateRays(params));
  ASSERT_FALSE(outlines.empty());
  double area = 0;
  for (const auto& outline : outlines) area += outline.SignedArea();
  EXPECT_NEAR(std::abs(area), 10000, 1000 * params.calcTol);
  EXPECT_LT(checks, 1'000'000);
}

// The end of a shaft of facets: each is a shallow wave, and several rays lie within its height.
TEST(krSlicer, FindsAllWavesThatAreHigherThanTheDeviation) {
  for (int facets = 10; facets <= 60; ++facets) {
    const auto getHeight = [&](double u) {
      return 10 + 0.02 * std::pow(std::remainder(u, 2 * pi / facets) * facets / pi, 2);
    };
    krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(),
                                       [&](double u, double v) { return v > 5 && v < getHeight(u); });
    params.calcTol = 0.002;
    params.endDeviation = 0.005;
    params.maxRayDist = 0.7;
    params.freeStep = 3;
    for (const krRay& ray : CreateRays(params)) {
      for (double u = 0.005; u < 2 * pi; u += 0.01) {
        const double depth = getHeight(u) - ray.GetV();
        if (std::abs(depth) < params.endDeviation || ray.GetV() < 6) continue;
        ASSERT_EQ(CollidesAt(ray, u), depth > 0) << facets << " facets at " << u << ", " << ray.GetV();
      }
    }
  }
}

// A ball goes round the corners of a slanted end. Some crests lie between two places of the outline that are
// close together.
TEST(krSlicer, FindsCrestsBetweenCloseEnds) {
  for (int corners = 50; corners <= 120; ++corners) {
    krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(), {});
    const auto getHeight = [&](double u) {
      const double aside = 10 * std::remainder(u, 2 * pi / corners);
      return 10 + 0.3 * std::sin(u) - aside * aside / (2 * params.toolRadius);
    };
    params.collCheck =
        misc::MakeAutoPointer<FormulaBody>([&](double u, double v) { return v > 5 && v < getHeight(u); });
    params.calcTol = 0.0004;
    params.endDeviation = 0.001;
    params.maxRayDist = 0.7;
    for (const krRay& ray : CreateRays(params)) {
      for (double u = 0.005; u < 2 * pi; u += 0.01) {
        if (getHeight(u) - ray.GetV() < 2 * params.endDeviation || ray.GetV() < 6) continue;
        ASSERT_TRUE(CollidesAt(ray, u)) << corners << " corners, " << u << ", " << ray.GetV();
      }
    }
  }
}

// A wide mill touches a low crest on a shorter way round than the one on which it usually meets a body.
// Beyond the ends no other ray would find it.
TEST(krSlicer, ReachesBeyondTheEndsOfLowCrests) {
  constexpr double kMill = 8, kTop = 10.3;  // radii
  for (double crest = 0.05; crest < 2 * pi; crest += 0.3) {
    krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(), [=](double u, double v) {
      return kTop * std::cos(u - crest) > 10 && -kMill < v && v < 30 + kMill;
    });
    params.toolRadius = kMill;
    params.freeStep = 10 * kMill / kTop;
    const std::list<krRay> rays = CreateRays(params);
    EXPECT_LE(rays.front().GetV(), -kMill) << crest;
    EXPECT_GE(rays.back().GetV(), 30 + kMill) << crest;
  }
}

TEST(krSlicer, RaysAvoidRoundHeights) {
  for (const double height : {10.0, 21.0, 25.0, 37.5}) {
    krSlicerParams params =
        MakeParams(MakePlane(10, height), [&](double u, double v) { return u > 0 && u < 10 && v < height; });
    params.vMin = 0;
    for (const krRay& ray : CreateRays(params)) {
      const double halves = 2 * ray.GetV();
      EXPECT_TRUE(ray.GetV() == 0 || std::abs(halves - std::round(halves)) > 1e-9) << ray.GetV();
    }
  }
}

// Discs that overlap, touch the ends of the layer, and enclose free places.
TEST(krSlicer, OutlinesEncloseAllCollisions) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> share(0, 1);
  for (int body = 0; body < 100; ++body) {
    SCOPED_TRACE(body);
    const std::vector<Disc> discs = MakeDiscs(random, 50, 25);
    krSlicerParams params =
        MakeParams(MakePlane(50, 25), [&](double u, double v) { return GetDepth(discs, u, v) > 0; });
    params.freeStep = body % 2 == 0 ? 0 : 2;  // the smallest radius
    const std::list<krRay> rays = CreateRays(params);
    ExpectClosedOutlines(rays);
    const auto outlines = RaysToPolylines(rays);
    for (int i = 0; i < 2000; ++i) {
      const cadcam::krTPoint2d<double> p(-10 + 70 * share(random), -10 + 45 * share(random));
      const double depth = GetDepth(discs, p.x, p.y);
      const int count = CountAround(outlines, p, 0.01);
      if (count < 0) continue;
      // Free places may be missed where they are smaller than the distance of the rays.
      if (depth <= 0 && depth >= -1) continue;
      ASSERT_EQ(count % 2, depth > 0 ? 1 : 0) << p.x << ", " << p.y << " depth " << depth;
    }
  }
}

TEST(krSlicer, PeriodicLayers) {
  std::mt19937 random(2);
  for (int body = 0; body < 100; ++body) {
    SCOPED_TRACE(body);
    std::vector<Disc> discs = MakeDiscs(random, 20 * pi, 30);
    const bool hasCollar = body % 3 == 0;
    const auto collides = [&](double u, double v) {
      return (hasCollar && v > 10 && v < 14) || GetDepth(discs, 10 * u, v, 20 * pi) > 0;
    };
    krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(), collides);
    params.freeStep = body % 2 == 0 ? 0 : 2;
    std::list<krRay> rays = CreateRays(params);
    ExpectClosedOutlines(rays);
    for (const krRay& ray : rays) {
      const double v = ray.GetV();
      double before = -1;
      for (const krPosition& position : ray.GetPositions()) {
        EXPECT_GT(position.u, before);
        EXPECT_LT(position.u, 2 * pi);
        before = position.u;
        const double inside = position.opens ? 1e-4 : -1e-4;
        EXPECT_TRUE(collides(position.u + inside, v) && !collides(position.u, v)) << position.u << ", " << v;
        EXPECT_EQ(position.witness, 7);
      }
      EXPECT_EQ(ray.IsCompleteRay(), ray.GetPositions().empty() && !collides(1, v));
    }
    EXPECT_TRUE(rays.front().IsCompleteRay() && rays.back().IsCompleteRay());
    // The ray below a place tells whether the tool collides there. What is smaller than the distance of the
    // rays may be missed.
    std::uniform_real_distribution<double> turn(0, 2 * pi), height(0, 30);
    const auto shared = misc::MakeAutoPointer<std::list<krRay>>();
    shared->splice(shared->end(), rays);
    const krRayListChecker checker(shared, true);
    for (int i = 0; i < 1000; ++i) {
      const double u = turn(random), v = height(random), depth = GetDepth(discs, 10 * u, v, 20 * pi);
      const double toCollar = hasCollar ? std::abs(v - 12) - 2 : 1e9;
      if (std::abs(depth) < 1 || std::abs(toCollar) < 1) continue;
      ASSERT_EQ(checker.Check(u, v), depth > 0 || toCollar < 0) << u << ", " << v;
    }
  }
}

// A gap that is much narrower than the distance of the places where the slicer looks.
TEST(krSlicer, FollowsNarrowGaps) {
  const double left = 23.456, right = left + 0.1;
  krSlicerParams params = MakeParams(MakePlane(50, 20), [&](double u, double v) {
    return u > 0 && u < 50 && v < 20 && (v < 5 || u < left || u > right);
  });
  params.vMin = 0;
  const auto outlines = RaysToPolylines(CreateRays(params));
  ASSERT_EQ(outlines.size(), 1);
  EXPECT_EQ(CountAround(outlines, {0.5 * (left + right), 5.01}, 0.001), 0);
  EXPECT_EQ(CountAround(outlines, {0.5 * (left + right), 19.9}, 0.001), 0);
  EXPECT_NEAR(outlines[0].SignedArea(), -(50 * 20 - 0.1 * 15), 0.2);
}

// A keyway that the tool just fits, also on the seam: on a few rays only it would be many places to plunge.
TEST(krSlicer, FindsNarrowGapsOnAllRaysOrNone) {
  for (const double middle : {0.0, 1.23}) {
    for (const double tolerances : {0.5, 1.5, 3.0, 4.8, 5.2, 8.0}) {
      krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(), [&](double u, double v) {
        const double aside = 10 * std::abs(std::remainder(u - middle, 2 * pi));
        return 0 < v && v < 20 && !(aside < tolerances * 0.01 / 2 && v > 5);
      });
      params.leastGap = 5 * params.calcTol;
      size_t rays = 0, open = 0;
      for (const krRay& ray : CreateRays(params)) {
        if (ray.GetV() <= 5 || ray.GetV() >= 20) continue;
        ++rays;
        open += !CollidesAt(ray, middle) || !ray.GetPositions().empty();
      }
      EXPECT_GT(rays, 10);
      EXPECT_TRUE(open == 0 || (open == rays && tolerances > 5))
          << open << " of " << rays << " " << tolerances << " at " << middle;
    }
  }
}

// A track that winds round the layer, and a rib that does so.
TEST(krSlicer, FollowsWhatIsNarrowAndRunsAslant) {
  for (const bool isTrack : {true, false}) {
    for (const double width : {0.05, 0.1, 0.3}) {
      const krSlicerParams params =
          MakeParams(misc::MakeAutoPointer<CylinderLayer>(), [=](double u, double v) {
            const double aside = (v - 15 - 6 * std::sin(u)) / std::hypot(1, 0.6 * std::cos(u));
            return 0 < v && v < 30 && (std::abs(aside) < width / 2) != isTrack;
          });
      const std::list<krRay> rays = CreateRays(params);
      EXPECT_EQ(TraceOutlines(rays).size(), 2) << isTrack << " " << width;
      EXPECT_LT(rays.size(), 2000) << isTrack << " " << width;
    }
  }
}

// A shaft with flanks that is felt with a coarse comb: its outline is full of small teeth, and rays that
// stand close still find new gaps on each other.
TEST(krSlicer, RoughBodiesComeToAnEnd) {
  const auto getHeight = [](double u) {
    return u < 0 || u > 50 ? -1 : 5 + 10 * std::abs(std::remainder(u, 13.7)) / 6.85;
  };
  krSlicerParams params = MakeParams(MakePlane(50, 15), [&](double u, double v) {
    for (int tooth = -100; tooth <= 100; ++tooth)
      if (getHeight(u + 0.05 * tooth) > v) return true;
    return false;
  });
  params.vMin = 0;
  const std::list<krRay> rays = CreateRays(params);
  ExpectClosedOutlines(rays);
  EXPECT_LT(rays.size(), 2000);
}

// Finds the same ends on all rays.
class SameEnds : public krRayProbe {
 public:
  explicit SameEnds(std::vector<krRayEnd> ends) : ends_(std::move(ends)) {}
  bool Collides(double u, double) override {
    const auto next = std::ranges::upper_bound(ends_, u, {}, &krRayEnd::u);
    return next == ends_.end() ? ends_.back().opens : !next->opens;
  }
  std::vector<krRayEnd> FindEnds(double, double, double, const std::vector<double>&) override {
    return ends_;
  }

 private:
  const std::vector<krRayEnd> ends_;
};

// Where a tool only touches a body, or just fits between two, it may begin and cease to collide at one and
// the same angle.
TEST(krSlicer, TwoEndsAtOnePlaceAreNone) {
  const double seam = std::nextafter(2 * pi, 0);
  const struct {
    const char* name;
    std::vector<krRayEnd> ends;
    std::vector<double> kept;
    bool isFree;
  } cases[] = {
      {"touches", {{1, true}, {1, false}, {3, true}, {4, false}}, {3, 4}, false},
      {"touches by rounding",
       {{1, true}, {std::nextafter(1, 2), false}, {3, true}, {4, false}},
       {3, 4},
       false},
      {"touches on the seam", {{0, false}, {3, true}, {4, false}, {seam, true}}, {3, 4}, false},
      {"just fits", {{1, false}, {1, true}, {3, false}, {4, true}}, {3, 4}, false},
      {"only touches", {{1, true}, {1, false}}, {}, true},
      {"collides all round", {{1, false}, {1, true}}, {}, false},
      {"only touches on the seam", {{0, false}, {seam, true}}, {}, true},
      {"collides all but on the seam", {{0, true}, {seam, false}}, {}, false},
      {"collides all but there and on the seam",
       {{0, true}, {3, false}, {3, true}, {seam, false}},
       {},
       false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(), {});
    params.rayProbe = misc::MakeAutoPointer<SameEnds>(c.ends);
    krRotaryConfigurationSpace space;
    krSlicer(params).CreateRotaryConfigurationSpace(space);
    for (const krRay& ray : *space.rays) {
      std::vector<double> places;
      for (const krPosition& position : ray.GetPositions()) places.push_back(position.u);
      ASSERT_EQ(places, c.kept);
      EXPECT_EQ(ray.IsCompleteRay(), c.isFree);
    }
    for (const auto& outline : TraceOutlines(*space.rays)) {
      for (const krPosition* position : outline) EXPECT_LT(std::abs(GetWayToNext(*position, 2 * pi)), 6);
    }
  }
}

TEST(krSlicer, OneThreadAndManyGiveTheSameRays) {
  std::mt19937 random(3);
  const std::vector<Disc> discs = MakeDiscs(random, 50, 25);
  const krSlicerParams params =
      MakeParams(MakePlane(50, 25), [&](double u, double v) { return GetDepth(discs, u, v) > 0; });
  const auto getPoints = [&] {
    std::vector<cadcam::krTPoint2d<double>> points;
    for (const krRay& ray : CreateRays(params))
      for (const krPosition& position : ray.GetPositions()) points.emplace_back(position.u, position.GetV());
    return points;
  };
  const auto parallel = getPoints();
  // Inner loops run on one thread.
  std::vector<cadcam::krTPoint2d<double>> serial;
  misc::krParallelFor({}, 0, 2, [&](int32_t i) {
    if (i == 0) serial = getPoints();
  });
  EXPECT_GT(parallel.size(), 50);
  EXPECT_EQ(parallel, serial);
}

// The layer's own range cuts a disc off on all sides.
TEST(krSlicer, ConfigurationSpaceKeepsTheRange) {
  const std::vector<Disc> disc = {{5, 5, 6}};
  const krSlicer slicer(
      MakeParams(MakePlane(10, 10), [&](double u, double v) { return GetDepth(disc, u, v) > 0; }));
  krRotaryConfigurationSpace space;
  slicer.CreateRotaryConfigurationSpace(space);
  const auto outlines = RaysToPolylines(*space.rays);
  ASSERT_EQ(outlines.size(), 1);
  EXPECT_EQ(outlines[0].GetBoundingBox(), (cadcam::kr2dBoundingBox<double>({0, 0}, {10, 10})));
  // The disc less four segments.
  const double half = std::acos(5.0 / 6), segment = 36 * (half - std::sin(half) * std::cos(half));
  EXPECT_NEAR(outlines[0].SignedArea(), -(36 * pi - 4 * segment), 0.1);
}

TEST(krSlicer, EndlessBodiesAndZeroTolerancesRaise) {
  const auto everywhere = [](double, double) { return true; };
  const krSlicerParams params = MakeParams(MakePlane(10, 10), everywhere);
  EXPECT_THROW(CreateRays(params), krTpengineEx);
  for (double krSlicerParams::* value : {&krSlicerParams::calcTol, &krSlicerParams::partSize}) {
    krSlicerParams zero = params;
    zero.*value = 0;
    EXPECT_THROW(krSlicer{zero}, krTpengineEx);
  }
  // A body without points has an endless box.
  krSlicerParams endless = params;
  endless.layer = MakePlane(1e308, 1e308);
  EXPECT_THROW(CreateRays(endless), krTpengineEx);
}

TEST(krSlicer, NothingCollides) {
  std::list<krRay> rays;
  const krSlicer slicer(MakeParams(MakePlane(10, 10), [](double, double) { return false; }));
  EXPECT_FALSE(slicer.CreateRays(rays, {}));
  EXPECT_TRUE(RaysToPolylines(rays).empty());
}

}  // namespace
