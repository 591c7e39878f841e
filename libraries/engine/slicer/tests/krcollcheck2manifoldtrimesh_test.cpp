// A mill of radius 5 that stands on a plane half way up a box of 20 x 30 x 10.
#include "engine/slicer/krcollcheck2manifoldtrimesh.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numbers>
#include <random>

#include "cadcam/shapes/convexhulltriangles.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/slicer/krcontourlayerdefinition.h"
#include "engine/slicer/krmeshmapper.h"
#include "engine/slicer/krplanelayerdefinition.h"
#include "engine/slicer/krslicer.h"
#include "engine/slicer/raystopolylines.h"
#include "misc/threads/kropenmpparams.h"

namespace {

using namespace RotConfSpace;
using Point = cadcam::krTPoint3d<double>;

const cadcam::kr3dBoundingBox<double> kBox({0, 0, 0}, {20, 30, 10});

// The origin lies on the z axis and the reference makes u run along x. With the normal upwards v
// then runs along y, so u and v are x and y of the box.
misc::krAutoPointer<krLayerDefinition> MakeLayer(double height = 5) {
  Point up(0, 0, 1);
  return misc::MakeAutoPointer<krPlaneLayerDefinition>(
      cadcam::kr3dBoundingBox<double>({0, 0, 0}, {20, 30, 10}), Point(0, 0, height), up, Point(1, 0, 0), up);
}

cc::CollOptMesh::Mesh MakeBoxMesh() {
  std::vector<Point> corners, points;
  for (int corner = 0; corner < 8; ++corner) corners.push_back(kBox.GetCorner(corner));
  cadcam::ConvexHullTriangles(corners, points, 1e-9);
  cadcam::krTMesh<double>::Triangles triangles;
  // ConvexHullTriangles gives three points for each triangle and shares none between them, so the
  // indices just count up. The 12 triangles of the box take 36 points.
  for (uint32_t i = 0; i < points.size(); i += 3) triangles.emplace_back(i, i + 1, i + 2);
  return misc::MakeAutoPointer<cadcam::krTMesh<double>>(points, triangles, measures::krUnitsFactory::Metric);
}

cc::krCollOpMeshSet MakeMeshes() {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krCollOpMeshSet meshes(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions()), parts);
  meshes.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{MakeBoxMesh()}), {}, 0.001);
  return meshes;
}

// Zero over the box, else the way to its nearest side or corner. At (-3, -4) it is hypot(3, 4) =
// 5, where the rim of the mill just reaches the corner.
double GetDistanceFromBox(double u, double v) {
  return std::hypot(std::max({0.0, -u, u - 20}), std::max({0.0, -v, v - 30}));
}

// One manifold serves all threads, and a witness is stored in one call and asked for in the next.
// The answers fit only if no other thread replaces it in between.
TEST(krCollCheck2ManifoldTriMesh, AnswersOnAllThreads) {
  const uint32_t threads = krOpenMPParams::GetWorkerCount();
  krCollCheck2ManifoldTriMesh manifold(MakeLayer(), MakeMeshes(), threads);
  misc::krParallelFor({.chunkSize = 1}, 0, 50, [&](int32_t seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> place(-10, 40);
    for (int i = 0; i < 100; ++i) {
      const double u = place(random), v = place(random), distance = GetDistanceFromBox(u, v);
      // Where the rim just touches the box, rounding decides the answer.
      if (std::abs(distance - 5) < 1e-6) continue;
      EXPECT_EQ(manifold.Check(u, v), distance < 5) << u << ", " << v;
      EXPECT_EQ(manifold.CheckAndStoreWitness(u, v), distance < 5) << u << ", " << v;
      // This asks only the triangles stored by the call before, so it has to follow that call at
      // the same place.
      EXPECT_EQ(manifold.CheckWitness(u, v), distance < 5) << u << ", " << v;
    }
  });
}

TEST(krCollCheck2ManifoldTriMesh, WitnessesNarrowAndStay) {
  krCollCheck2ManifoldTriMesh manifold(MakeLayer(), MakeMeshes(), 1);
  std::vector<uint64_t> atCorner, atSide, now;
  EXPECT_EQ(manifold.GetWitness(), manifold.NoWitness);
  // The mill does collide at (0, 0), but without a stored witness there is no triangle to ask.
  EXPECT_FALSE(manifold.CheckWitness(0, 0));

  EXPECT_TRUE(manifold.CheckAndStoreWitness(0, 0));
  manifold.GetWitnesses(atCorner);
  EXPECT_TRUE(manifold.Check(10, -4));
  manifold.GetWitnesses(now);
  EXPECT_EQ(now, atCorner) << "a plain check leaves the witness alone";

  // Here the mill is 4 away from the side y = 0 but 10 from the side x = 0, which it also touched
  // at the corner. CheckWitness keeps only the stored triangles that still collide.
  EXPECT_TRUE(manifold.CheckWitness(10, -4));
  manifold.GetWitnesses(atSide);
  EXPECT_LT(atSide.size(), atCorner.size());
  EXPECT_EQ(manifold.GetWitness(), atSide.front());
  EXPECT_FALSE(manifold.CheckWitness(10, -6));
  manifold.GetWitnesses(now);
  EXPECT_EQ(now, atSide) << "nothing is forgotten when all are free";

  // Witnesses come back in ascending order and once each, however they were set.
  manifold.SetWitnesses({7, 3, 7});
  manifold.GetWitnesses(now);
  EXPECT_EQ(now, (std::vector<uint64_t>{3, 7}));
  // An empty list brings back the state before the first store: even a colliding place is not
  // found.
  manifold.SetWitnesses({});
  EXPECT_FALSE(manifold.CheckWitness(0, 0));
  EXPECT_EQ(manifold.GetWitness(), manifold.NoWitness);
}

TEST(krCollCheck2ManifoldTriMesh, KeyCoversTheLayer) {
  // Each call builds its own layer and meshes, so equal keys show that the key depends on their
  // contents and not on their addresses.
  const auto getKey = [](double height) {
    return krCollCheck2ManifoldTriMesh(MakeLayer(height), MakeMeshes(), 1).GetKey();
  };
  EXPECT_EQ(getKey(5), getKey(5));
  EXPECT_NE(getKey(5), getKey(6));
}

TEST(krCollCheck2ManifoldTriMesh, SlicedBoxIsRoundedByTheTool) {
  krSlicerParams params;
  params.layer = MakeLayer();
  params.collCheck = misc::MakeAutoPointer<krCollCheck2ManifoldTriMesh>(params.layer, MakeMeshes(),
                                                                        krOpenMPParams::GetWorkerCount());
  params.toolRadius = 5;
  params.calcTol = 0.01;
  params.partSize = 40;
  std::list<krRay> rays;
  krSlicer(params).CreateRays(rays, {});
  const auto outlines = RaysToPolylines(rays);
  ASSERT_EQ(outlines.size(), 1);
  // The box grows by the radius on all sides and gets round corners: 600 + 500 + 78.5 = 1178.5.
  // The sign is negative because outlines run clockwise.
  EXPECT_NEAR(outlines[0].SignedArea(), -(20 * 30 + 2 * 5 * (20 + 30) + 25 * std::numbers::pi), 0.5);
  // The box is the only mesh and has 12 triangles, so its witnesses are 0 to 11.
  for (const krRay& ray : rays)
    for (const krPosition& position : ray.GetPositions()) EXPECT_LT(position.witness, 12);
}

constexpr auto mm = measures::krUnitsFactory::Metric;

// A ball of radius 2 about round posts. Each has its number of sides, and getPoint(post, turn, end) tells its
// corners.
template <class GetPoint>
cc::krCollOpMeshSet MakePosts(const std::vector<uint32_t>& sides, const GetPoint& getPoint) {
  std::vector<Point> points;
  cadcam::krTMesh<double>::Triangles triangles;
  for (size_t post = 0; post < sides.size(); ++post) {
    // Indices count through the points of all posts, so each post starts where the one before
    // ended.
    const auto first = static_cast<uint32_t>(points.size());
    for (uint32_t i = 0; i < sides[post]; ++i) {
      for (const int end : {0, 1})
        points.push_back(getPoint(post, 2 * std::numbers::pi * i / sides[post], end));
      // Each side adds two points, end 0 and then end 1, so a + 1 is the other end of a. The last
      // side wraps to the first: with 24 sides, i = 23 gives a = first + 46 and b = first. The
      // ends of a post stay open.
      const uint32_t a = first + 2 * i, b = first + 2 * ((i + 1) % sides[post]);
      triangles.emplace_back(a, b, b + 1);
      triangles.emplace_back(a, b + 1, a + 1);
    }
  }
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krCollOpMeshSet ball(misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krSpherMill::Dimensions{
                               mm, 4, 2, 2, cadcam::krHolderDefinition(mm), cadcam::krArborDefinition(mm)}),
                           parts);
  ball.AddMesh(
      misc::MakeAutoPointer<cc::CollOptMesh>(
          nullptr, std::vector{misc::MakeAutoPointer<cadcam::krTMesh<double>>(points, triangles, mm)}),
      cc::krCollOpToolParams::FromOffset(0.1), 0);
  return ball;
}

// The ball on a cone: slicing by parts of the layer finds what single places tell.
TEST(krCollCheck2ManifoldTriMesh, PartsOfALayerAnswerAsTheirPlaces) {
  // The posts have radii from 1 to 5 and stand on a circle of radius 30. The term 0.1 * height
  // makes them lean, so their outlines shift from one v to the next.
  const cc::krCollOpMeshSet ball = MakePosts({24, 24, 24, 24, 24}, [](size_t post, double turn, int end) {
    const double angle = post * 1.2, radius = 1.0 + post, height = end ? 60 : -10;
    return Point(30 * std::cos(angle) + radius * std::cos(turn) + 0.1 * height,
                 30 * std::sin(angle) + radius * std::sin(turn), height);
  });
  // The profile has a corner, where the ball turns quickly.
  const auto layer = misc::MakeAutoPointer<krContourLayerDefinition>(
      krContourLayerDefinition::Space({0, 0, 0}, {0, 0, 1}),
      krContour::FromPoints({{22, 40}, {26, 25}, {30, 20}, {40, 18}}));
  const uint32_t threads = krOpenMPParams::GetWorkerCount();
  krCollCheck2ManifoldTriMesh manifold(layer, ball, threads);
  // These count how often the interesting cases occur, as the checks in the loop would also pass
  // if none did. They are atomic because the seeds run in parallel.
  std::atomic<int> longStretches = 0, ends = 0;
  misc::krParallelFor({.chunkSize = 1}, 0, 200, [&](int32_t seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> share(0, 1);
    const double v = layer->GetVMax() * share(random);
    double u = 0;
    while (u < layer->GetUMax()) {
      // The answer at u has to hold as far as end, which is tried at the start, at the far end and
      // somewhere between.
      const auto [collides, end] = manifold.CheckFrom(u, v);
      longStretches += end > u + 0.1;
      for (const double part : {0.0, share(random), 1.0})
        EXPECT_EQ(manifold.Check(u + part * (end - u), v), collides) << u << ", " << v;
      // CheckFrom may give an end no further than u. The random step carries the walk on, and
      // often across the edge of a post.
      const double next = std::max(u, end) + 0.02 * share(random);
      if (next < layer->GetUMax() && manifold.Check(next, v) != collides) {
        // NarrowDown needs one free and one colliding place, and which of the two is u depends on
        // the answer there.
        double free = collides ? next : u, colliding = collides ? u : next;
        double plainFree = free, plainColliding = colliding;
        manifold.NarrowDown(v, free, colliding, [&] { return std::abs(free - colliding) < 1e-7; });
        // The qualified name calls the base class's own search, past the override. Both must end
        // at exactly the same doubles, so the faster way can't change an outline. Each search has
        // its own pair, since isShort reads the places while they move.
        manifold.krCollCheck2Manifold::NarrowDown(
            v, plainFree, plainColliding, [&] { return std::abs(plainFree - plainColliding) < 1e-7; });
        EXPECT_EQ(free, plainFree);
        EXPECT_EQ(colliding, plainColliding);
        ++ends;
      }
      u = next;
    }
  });
  EXPECT_GT(longStretches, 1000);
  EXPECT_GT(ends, 500);
}

// Posts that stick out of the cone like spokes, and differ by some tolerances in place, size and facets.
TEST(krLikeSectorProbe, FindsTheOutlinesOfEachSectorWithoutASearch) {
  // The slicer calls NarrowDown through the base class, so this override counts the searches
  // without changing their results.
  struct Body : krCollCheck2ManifoldTriMesh {
    using krCollCheck2ManifoldTriMesh::krCollCheck2ManifoldTriMesh;
    void NarrowDown(double v, double& free, double& colliding,
                    const std::function<bool()>& isShort) override {
      ++searches;
      krCollCheck2ManifoldTriMesh::NarrowDown(v, free, colliding, isShort);
    }
    std::atomic<size_t> searches = 0;
  };
  constexpr int kSectors = 9;
  constexpr double kTolerance = 0.01;
  std::mt19937 random(4);
  std::uniform_real_distribution<double> share(0, 1);
  std::vector<uint32_t> sides;
  std::vector<double> angles, radii;
  for (int post = 0; post < kSectors; ++post) {
    sides.push_back(60 + 7 * post);
    // At radius 30 an angle of 0.001 is 0.03, or three tolerances. The radii differ by as much, so
    // outlines taken over from another sector unchanged would miss.
    angles.push_back(2 * std::numbers::pi * post / kSectors + 0.001 * share(random));
    radii.push_back(3 + 0.03 * share(random));
  }
  const cc::krCollOpMeshSet ball = MakePosts(sides, [&](size_t post, double turn, int end) {
    const Point out(std::cos(angles[post]), std::sin(angles[post]), 0), aside(-out.y, out.x, 0);
    // The posts run outwards from 10 to 60 at height 30. Their section is twice as high as wide:
    // with radius 3 it reaches from 24 to 36.
    return out * (end ? 60 : 10) + aside * (radii[post] * std::cos(turn)) +
           Point(0, 0, 30 + 2 * radii[post] * std::sin(turn));
  });
  krSlicerParams params;
  params.layer = misc::MakeAutoPointer<krContourLayerDefinition>(
      krContourLayerDefinition::Space({0, 0, 0}, {0, 0, 1}), krContour::FromPoints({{22, 60}, {30, 0}}));
  params.toolRadius = 2;
  params.calcTol = kTolerance;
  params.partSize = 100;
  size_t mostSearches = 0;
  // The run with one sector has to come first, as its count is the measure for the other.
  for (const int likeSectors : {1, kSectors}) {
    // A new body for each run starts the count at zero.
    const auto body = misc::MakeAutoPointer<Body>(params.layer, ball, krOpenMPParams::GetWorkerCount());
    params.collCheck = body;
    params.likeSectors = likeSectors;
    krRotaryConfigurationSpace space;
    krSlicer(params).CreateRotaryConfigurationSpace(space, {});
    if (likeSectors == 1) mostSearches = body->searches;
    EXPECT_LE(body->searches, likeSectors == 1 ? mostSearches : mostSearches / 4);

    const auto collides = [&](double u, double v) { return body->Check(u, v); };
    for (auto ray = space.rays->begin(); ray != space.rays->end(); ++ray) {
      // One radian at this v is as long as the radius, which turns differences of u into lengths
      // and back.
      const double v = ray->GetV(), radius = params.layer->GetUDistance(0, 1, v);
      for (const krPosition& position : ray->GetPositions()) {
        SCOPED_TRACE(std::to_string(position.u) + ", " + std::to_string(v));
        // One tolerance into the body: an opening position has it at greater u, a closing one at
        // smaller u. At radius 25 the step is 0.01 / 25 = 0.0004.
        const double deeper = position.u + (position.opens ? 1 : -1) * kTolerance / radius;
        EXPECT_FALSE(collides(position.u, v));
        // If this failed, the witnesses read below would not belong to this place, so the test
        // stops here.
        ASSERT_TRUE(body->CheckAndStoreWitness(deeper, v));
        std::vector<uint64_t> touched;
        body->GetWitnesses(touched);
        EXPECT_TRUE(std::ranges::binary_search(touched, position.witness));
        if (std::next(ray) == space.rays->end()) continue;
        const double height = std::next(ray)->GetV() - v;
        if (!position.above) {
          EXPECT_LT(height, kTolerance) << "here an outline turns back";
          continue;
        }
        // Between the rays outlines are straight.
        const double way = std::remainder(position.above->u - position.u, 2 * std::numbers::pi) * radius;
        // Scales the normal of the chord, (height, -way), to the length of one tolerance. A way of
        // 3 and a height of 4 give 0.01 / 5 = 0.002 and so the step (0.008, -0.006).
        const double scale = kTolerance / std::hypot(way, height);
        for (const double part : {0.25, 0.5, 0.75}) {
          const double u = position.u + part * way / radius, between = v + part * height;
          // One tolerance to either side of the chord the answers must differ, so the true outline
          // passes between the two places.
          EXPECT_NE(collides(u + height * scale / radius, between - way * scale),
                    collides(u - height * scale / radius, between + way * scale));
        }
      }
    }
  }
}

TEST(krMeshMapper, FindsTheMeshOfATriangle) {
  krMeshMapper mapper;
  mapper.AddMesh(4, 10);
  mapper.AddMesh(2, 30);
  // A mesh may come twice. Its id then holds for both ranges, 10 to 29 and from 50 on, while
  // GetFirstTriangle tells the first.
  mapper.AddMesh(4, 50);
  EXPECT_EQ(mapper.GetMeshId(10), 4);
  EXPECT_EQ(mapper.GetMeshId(29), 4);
  EXPECT_EQ(mapper.GetMeshId(30), 2);
  EXPECT_EQ(mapper.GetFirstTriangle(4), 10);
  // Triangle 9 lies before the first range, and mesh 3 was not added.
  EXPECT_THROW(mapper.GetMeshId(9), misc::krException);
  EXPECT_THROW(mapper.GetFirstTriangle(3), misc::krException);
}

}  // namespace
