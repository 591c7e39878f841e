// Tools against meshes, compared with a plain loop over all triangles that asks the contact engine.
#include "collision/checking/krcheckcolltool.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <numbers>
#include <random>

#include "cadcam/intersect/krparameterintervals.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/krmills.h"
#include "collision/checking/krcollcontrolexception.h"
#include "collision/checking/krcolltoolbuilder.h"
#include "collision/checking/krretracttool.h"
#include "collision/contact/dreieck.h"
#include "misc/tests/getexception.h"
#include "misc/threads/krparallelfor.h"

namespace cc {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;
using Intervall = prof::Bewegung::Intervall;

CollOptMesh MakeMesh(const Mesh& mesh) {
  return {nullptr, {misc::MakeAutoPointer<Mesh>(mesh)}};
}

// Each three corners make one triangle, and no corner is shared. Their number has to be a multiple
// of three, else the last triangle names a corner beyond the list.
Mesh MakeTriangles(const std::vector<Point>& corners) {
  Mesh::Triangles triangles;
  for (uint32_t i = 0; i < corners.size(); i += 3) triangles.emplace_back(i, i + 1, i + 2);
  return {corners, triangles, measures::krUnitsFactory::Metric};
}

// A torus of 40 and 15 mm in a box of large triangles, some of them sloping.
CollOptMesh MakeScene() {
  const Point a(-80, -80, -30), b(80, -80, -30), c(80, 80, -30), d(-80, 80, -30), e(80, 80, 60);
  return {nullptr,
          {misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(60, 24, 40, 15)),
           misc::MakeAutoPointer<Mesh>(MakeTriangles({a, b, c, a, c, d, b, d, e}))}};
}

// A bull mill with shank and holder, and a ring that stands free above its tip.
const std::vector<krCollPrimitive> kBullMill = {
    krCollPrimitive({krCollTorus{3, 2}, 0}),
    krCollPrimitive({krCollCylinder{5, 28}, 2}),
    krCollPrimitive({krCollCone{9, 16, 30}, 30}),
};
// The bore gives the piece a hollow, which sends PlainLoop down other branches: what lies within
// the bore is free, and a move can have several contacts with one triangle.
const std::vector<krCollPrimitive> kRing = {
    krCollPrimitive({krCollCylinder{14, 10}, 4, krCollOrigin::Side, {}, krCollBore{11, 12}}),
};
const std::vector<krCollPrimitive> kFlatMill = {krCollPrimitive({krCollCylinder{9, 40}, 0})};
// The tip of a ball mill, which ends where its side begins.
const std::vector<krCollPrimitive> kHalfBall = {
    krCollPrimitive({krCollSphere{12}, 0, krCollOrigin::Side, krCollCut{0, 12}}),
};

// The same mill, grown by 1 mm with its holder, which has a bore.
const std::vector<krCollPrimitive>& GetGrownMill() {
  static const std::vector<krCollPrimitive> tool = [] {
    constexpr auto kMetric = measures::krUnitsFactory::Metric;
    const krCollToolPartsSettings::Group group{krTolerance(kMetric, 0.05), {1, 1, 1}, true},
        none{group.tolerance};
    const cadcam::krBullMill mill(
        {kMetric, 8, 12, 29,
         cadcam::CreateHolderFromPoints({{6, 0}, {8, 0}, {15, 20}, {15, 29}, {7, 29}, {6, 0}}, kMetric),
         cadcam::krArborDefinition(kMetric)},
        2);
    const krCollTool grown = BuildCollTool(mill, {group, group, group, group, none}, {});
    // The primitives are copied out, as the tool that holds them ends with this lambda.
    return std::vector(grown.GetPrimitives().begin(), grown.GetPrimitives().end());
  }();
  return tool;
}

// The plain loop takes long for many pieces.
int GetCases(int cases, const std::vector<krCollPrimitive>& tool) {
  // The number of cases and the counts demanded at the end both go through here and shrink
  // together: for a tool of four pieces 1000 cases become 200, and the demanded 100 become 20.
  return tool.size() > 3 ? cases / 5 : cases;
}

struct RandomPositions {
  std::mt19937 engine{7};
  double operator()(double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(engine);
  }
  Point Direction() {
    // Height and angle drawn evenly give directions that are even over the sphere. With z = 0.6
    // the other two share a length of 0.8.
    const double z = (*this)(-1, 1), angle = (*this)(0, 6.283), r = std::sqrt(1 - z * z);
    return {r * std::cos(angle), r * std::sin(angle), z};
  }
  // Mostly near the torus.
  krStaticPos Position() {
    const double angle = (*this)(0, 6.283), radius = (*this)(5, 75);
    Point axis = Direction();
    axis.z = std::abs(axis.z);
    return {{radius * std::cos(angle), radius * std::sin(angle), (*this)(-10, 30)}, axis, {1, 0, 0}};
  }
};

prof::Bewegung GetMotion(const krDynamicPos& move) {
  return {move.GetStart().point, move.GetStart().axis, move.GetEnd().point, move.GetEnd().axis};
}

// The same questions without a tree and without any test in front of the contact engine.
struct PlainLoop {
  const CollOptMesh& mesh;
  const std::vector<krCollPrimitive>& primitives;

  template <class Visit>
  void ForAll(const Visit& visit) const {
    for (const collTri& t : mesh.GetTriangles()) {
      prof::Dreieck triangle(t.p0, t.p1, t.p2);
      for (const krCollPrimitive& primitive : primitives) visit(primitive, triangle);
    }
  }
  static bool IsTouching(const krCollPrimitive& primitive, prof::Dreieck& triangle,
                         const krStaticPos& position) {
    const prof::Tippunkt tip(position.point, position.axis);
    // Distance zero counts as touching. The element itself is solid; the bore is taken off
    // afterwards by asking about the corners of the triangle.
    return triangle.AbstandWerkzeug(tip, primitive.GetElement()).abstand <= 0 &&
           !(primitive.GetHollow() && primitive.GetHollow()->IsInBohrung(tip, triangle.GetEcken()));
  }
  // The list ascends and has no repeats, since a triangle is left after the first piece that
  // touches it. So it can be compared with GetCollidingTriangles as it is.
  std::vector<uint32_t> GetTouched(const krStaticPos& position) const {
    std::vector<uint32_t> touched;
    for (uint32_t i = 0; i < mesh.GetTriangles().size(); ++i) {
      const collTri& t = mesh.GetTriangles()[i];
      prof::Dreieck triangle(t.p0, t.p1, t.p2);
      for (const krCollPrimitive& primitive : primitives) {
        if (!IsTouching(primitive, triangle, position)) continue;
        touched.push_back(i);
        break;
      }
    }
    return touched;
  }
  // Puts the contacts of all pieces and triangles together into one flat list of begins and ends,
  // with the first contact at the front. IsColliding reads this form.
  std::vector<double> GetIntervals(const krDynamicPos& move) const {
    const prof::Bewegung motion = GetMotion(move);
    std::vector<double> all;
    const auto add = [&](const Intervall& interval) {
      cadcam::krContourArcFitterInternal::AddInterval(all, interval.first, interval.second, 1e-12);
    };
    // A solid piece gives one contact or none per triangle. A hollow one may give several, because
    // a triangle can pass from the wall into the bore and back.
    ForAll([&](const krCollPrimitive& primitive, prof::Dreieck& triangle) {
      if (primitive.GetHollow()) {
        for (const Intervall& i : primitive.GetHollow()->KollisionsIntervalle(motion, triangle.GetEcken()))
          add(i);
      } else if (const auto interval = motion.KollisionsIntervall(primitive.GetElement(), triangle)) {
        add(*interval);
      }
    });
    return all;
  }
};

// The list must hold whole pairs, and their ends belong to the contact. With {0.2, 0.3, 0.6, 0.7}
// the time 0.3 collides and 0.5 doesn't.
bool IsColliding(const std::vector<double>& intervals, double t) {
  for (size_t i = 0; i < intervals.size(); i += 2) {
    if (intervals[i] <= t && t <= intervals[i + 1]) return true;
  }
  return false;
}

TEST(CheckCollTool, PositionsAgreeWithAPlainLoop) {
  const CollOptMesh mesh = MakeScene();
  for (const auto* tool : {&kBullMill, &kFlatMill, &kRing, &kHalfBall, &GetGrownMill()}) {
    RandomPositions random;
    int colliding = 0;
    for (int i = 0; i < GetCases(1000, *tool); ++i) {
      const krStaticPos position = random.Position();
      const std::vector<uint32_t> expected = PlainLoop{mesh, *tool}.GetTouched(position);
      ASSERT_EQ(GetCollidingTriangles(mesh, *tool, position), expected) << i;
      ASSERT_EQ(CheckPosition(mesh, *tool, position), !expected.empty()) << i;
      // A move that stays in place has to give the answer of the position.
      ASSERT_EQ(CheckMove(mesh, *tool, {position, position}), !expected.empty()) << i;
      if (!expected.empty()) {
        ++colliding;
        ASSERT_TRUE(IsTouching(*tool, position, mesh.GetTriangles()[expected.front()])) << i;
      }
    }
    EXPECT_GT(colliding, GetCases(100, *tool));
    EXPECT_LT(colliding, GetCases(900, *tool));
  }
}

// All quick tests may only tell free what the exact one does. They are tried with single triangles that the
// piece touches by a hair, or passes by a hair.
TEST(CheckCollTool, QuickTestsMissNothingThatIsTouchedByAHair) {
  struct Case {
    const char* name;
    krCollPiece piece;
  };
  const auto side = krCollOrigin::Side;
  // All sizes go through mm, so one list serves for millimetres and inches. The depths tried below
  // don't, so in inches the hairs are thicker in comparison with the shape.
  const auto makeCases = [&](double mm) -> std::vector<Case> {
    return {
        {"flat disc", {krCollCylinder{5 * mm, 0.4 * mm}, 0}},
        {"disc with a round rim", {krCollTorus{5 * mm, 0.2 * mm}, -0.2 * mm}},
        {"its lower half", {krCollTorus{5 * mm, 0.2 * mm}, 0, side, krCollCut{0, 0.2 * mm}}},
        {"bull nose", {krCollTorus{3 * mm, 2 * mm}, 0, side, krCollCut{0, 2 * mm}}},
        {"ball", {krCollSphere{5 * mm}, 0}},
        {"half ball", {krCollSphere{5 * mm}, 0, side, krCollCut{0, 5 * mm}}},
        {"slice of a ball", {krCollSphere{5 * mm}, 3 * mm, side, krCollCut{3 * mm, 6 * mm}}},
        {"holder", {krCollCone{9 * mm, 16 * mm, 30 * mm}, 30 * mm}},
        {"chamfer", {krCollCone{6 * mm, 2 * mm, 3 * mm}, 0}},
        {"lens", {krCollLens{6 * mm, 9 * mm}, 0}},
        {"flat lens", {krCollLens{6 * mm, 12 * mm, 3 * mm}, 0}},
        {"barrel", {krCollBarrel{12 * mm, 4 * mm, 5 * mm, 45 * mm}, 2 * mm}},
        {"other barrel", {krCollBarrelAdvanced{12 * mm, 4.3 * mm, 5 * mm, -25 * mm, 6 * mm}, 2 * mm}},
        {"ring", {krCollCylinder{14 * mm, 10 * mm}, 4 * mm, side, {}, krCollBore{11 * mm, 12 * mm}}},
    };
  };
  RandomPositions random;
  for (const double mm : {1.0, 1 / 25.4}) {
    for (const auto& [name, piece] : makeCases(mm)) {
      SCOPED_TRACE(testing::Message() << name << ", a millimetre is " << mm);
      const std::vector<krCollPrimitive> tool{krCollPrimitive(piece)};
      int touched = 0, free = 0;
      for (int i = 0; i < 1500; ++i) {
        const Point axes[] = {{1, 0, 0}, {0, -1, 0}, {0, 0, 1}};
        const Point axis = i % 3 ? random.Direction() : axes[i / 3 % 3];
        const krStaticPos position(random.Direction() * (i % 5 ? 50 * mm : 1000 * mm), axis, {1, 1, 1});
        const prof::Tippunkt tip(position.point, position.axis);
        // Some lie across the tool or along it, some are as thin as a hair.
        const double length = mm * std::pow(10, random(-2, 3)), width = i % 4 ? length : mm * 1e-7;
        // Remainders 0 and 1 give edges exactly along and exactly across the axis, which random
        // directions would hardly ever hit.
        const Point along = i % 7 == 0   ? position.axis
                            : i % 7 == 1 ? cadcam::GetPerpendicular(position.axis)
                                         : random.Direction();
        const Point start =
            position.point + position.axis * (mm * random(0, 20)) + random.Direction() * (mm * random(0, 40));
        collTri triangle{start, start + along * length,
                         start + along * (length * random(0, 1)) + random.Direction() * width};
        const Point middle = (triangle.p0 + triangle.p1 + triangle.p2) * (1 / 3.0);
        const Point across = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
        // The length of this product is twice the area. A triangle with almost none may be left
        // out of the mesh, as LeavesOutTrianglesWithoutASide shows, while the single check still
        // looks at it; the two answers couldn't be compared.
        if (across.Length() < 1e-8) continue;
        const auto contact =
            prof::Dreieck(triangle.p0, triangle.p1, triangle.p2).AbstandWerkzeug(tip, tool[0].GetElement());
        // Apart, the contact tells the direction from the tool to the triangle. If they overlap,
        // the one from the tip to the middle of the triangle is used.
        const Point away = contact.abstand > 0 ? contact.normale : (middle - position.point).Normalized();
        // Nearer than a nanometre it may count as touched.
        const double depths[] = {1e-10, 1e-9, 1e-8, 1e-7, 1e-6, -2e-9, -1e-8, -1e-6};
        // Moves the triangle towards the tool by its distance and then by the depth. At a distance
        // of 7 a depth of 1e-8 leads 1e-8 into the tool, and -1e-6 leaves a gap of that size. One
        // that overlaps already moves by the depth alone.
        const Point way = away * -(std::max(contact.abstand, 0.0) + depths[i % 8]);
        for (Point* p : {&triangle.p0, &triangle.p1, &triangle.p2}) *p += way;
        const CollOptMesh mesh = MakeMesh(MakeTriangles({triangle.p0, triangle.p1, triangle.p2}));
        // The single check is the measure here: a mesh of the same triangle has to give the same
        // answer.
        const bool isTouching = IsTouching(tool, position, triangle);
        ASSERT_EQ(CheckPosition(mesh, tool, position), isTouching) << i;
        ++(isTouching ? touched : free);
      }
      EXPECT_GT(touched, 300);
      EXPECT_GT(free, 200);
    }
  }
}

// Tools that come down on a surface of many triangles stop at the same place with quick tests as without.
TEST(CheckCollTool, QuickTestsTellWhereASurfaceBegins) {
  const auto makeBull = [](double flat, double corner) -> std::vector<krCollPrimitive> {
    return {krCollPrimitive({krCollTorus{flat, corner}, 0, krCollOrigin::Side, krCollCut{0, corner}}),
            krCollPrimitive({krCollCylinder{flat + corner, 40}, corner})};
  };
  const std::vector<krCollPrimitive> tools[] = {makeBull(3, 2), makeBull(6, 0.3), makeBull(0.5, 3), kHalfBall,
                                                kFlatMill};
  const CollOptMesh mesh = MakeMesh(cadcam::test::MakeTorus(80, 40, 40, 15));
  RandomPositions random;
  for (const auto& tool : tools) {
    const PlainLoop plain{mesh, tool};
    for (int i = 0; i < 8; ++i) {
      // The tube spans 25 to 55, so a tip at height 0 lies inside it, at least 3 from its surface.
      const double angle = random(0, 6.283), radius = random(28, 52);
      const Point axis = (Point(0, 0, 1.5) + random.Direction()).Normalized();
      const auto getPosition = [&](double height) {
        return krStaticPos(Point(radius * std::cos(angle), radius * std::sin(angle), 0) + axis * height, axis,
                           {1, 1, 1});
      };
      // Halves the stretch between a place taken for free and one taken for colliding. From 60
      // down to 1e-8 that takes 33 steps, and the checked places crowd ever closer around the
      // contact, where a quick test that tells free too soon would show.
      double free = 60, colliding = 0;
      while (free - colliding > 1e-8) {
        const double middle = (free + colliding) / 2;
        const krStaticPos position = getPosition(middle);
        const bool collides = CheckPosition(mesh, tool, position);
        ASSERT_EQ(collides, !plain.GetTouched(position).empty()) << i << " at " << middle;
        (collides ? colliding : free) = middle;
      }
      EXPECT_GT(colliding, 0);
    }
  }
}

TEST(CheckCollTool, MovesAgreeWithAPlainLoop) {
  const CollOptMesh mesh = MakeScene();
  for (const auto* tool : {&kBullMill, &kRing, &GetGrownMill()}) {
    RandomPositions random;
    int partlyFree = 0;
    for (int i = 0; i < GetCases(400, *tool); ++i) {
      const krStaticPos start = random.Position();
      const double length = random(0, 30), turn = i % 3 == 0 ? 0 : random(0, 1.2);
      const krDynamicPos move(
          start,
          {start.point + random.Direction() * length, start.axis + random.Direction() * turn, {1, 0, 0}});
      const std::vector<double> expected = PlainLoop{mesh, *tool}.GetIntervals(move);
      const std::vector<double> intervals = GetCheckInfo(mesh, *tool, move);
      // Breaks and contacts of a few nanometres depend on the way the search came.
      for (int k = 0; k <= 200; ++k) {
        const double t = k / 200.0;
        bool isNearEnd = false;
        // At the ends of a contact rounding decides, so times within 1e-6 of one are passed over.
        for (const double end : expected) isNearEnd = isNearEnd || std::abs(end - t) < 1e-6;
        if (isNearEnd) continue;
        if (IsColliding(intervals, t) == IsColliding(expected, t)) continue;
        // A turning tool can leave a triangle and come back, which the loop takes for one contact.
        const prof::Tippunkt tip = GetMotion(move).TippunktBei(t);
        // Where the two differ, the place itself is asked, without any motion. It has to be free,
        // so a contact that the moves miss although the tool touches there fails the test.
        const krStaticPos position(tip.ursprung, tip.z, {1, 0, 0});
        ASSERT_TRUE((PlainLoop{mesh, *tool}.GetTouched(position).empty())) << i << " at " << t;
      }
      ASSERT_EQ(CheckMove(mesh, *tool, move), !expected.empty()) << i;
      const double free = GetCollisionFreeFraction(mesh, *tool, move);
      // The list is sorted, so its front is the first contact; without one the whole move is free.
      ASSERT_NEAR(free, expected.empty() ? 1 : expected.front(), 1e-6) << i;
      if (0 < free && free < 1) ++partlyFree;
    }
    EXPECT_GT(partlyFree, GetCases(20, *tool));
  }
}

TEST(CheckCollTool, RetractsToTheFirstFreePlace) {
  const CollOptMesh mesh = MakeScene();
  for (const auto* tool : {&kBullMill, &kRing, &GetGrownMill()}) {
    RandomPositions random;
    int moved = 0;
    for (int i = 0; i < GetCases(200, *tool); ++i) {
      const krStaticPos position = random.Position();
      const Point direction = i % 2 ? position.axis : random.Direction();
      // The distance counts in lengths of the given vector. That is 2 long here, so a distance of
      // 3 means a way of 6 mm, and a result in plain millimetres would be noticed.
      const krRetraction retraction = Retract(mesh, *tool, position, direction * 2);
      const double way = retraction.distance * 2;
      const PlainLoop plain{mesh, *tool};
      if (plain.GetTouched(position).empty()) {
        ASSERT_EQ(way, 0) << i;
        continue;
      }
      ++moved;
      const auto at = [&](double distance) {
        return krStaticPos(position.point + direction * distance, position.axis, {1, 0, 0});
      };
      ASSERT_TRUE(plain.GetTouched(at(way + 1e-6)).empty()) << i;
      // No place on the way was free, but for gaps that a tool doesn't fit through.
      for (int k = 1; k < 20; ++k) ASSERT_FALSE(plain.GetTouched(at(way * k / 20)).empty()) << i << ", " << k;
      double nearest = 1e308;
      for (const krCollPrimitive& primitive : *tool) {
        // Takes the told contact point into the frame of the tool at its last place, to see how
        // far it is from the surface of the nearest piece.
        const prof::Tippunkt tip(at(way).point, position.axis);
        nearest = std::min(
            nearest,
            std::abs(
                primitive.GetElement().AbstandPunkt(prof::punktInWerkzeug(tip, retraction.contact)).abstand));
      }
      // The other two have bores. The distance is measured to the solid element, so a contact on
      // the wall of a bore lies inside it and not on its surface.
      if (tool == &kBullMill) {
        ASSERT_LT(nearest, 1e-6) << i;
      }
    }
    EXPECT_GT(moved, GetCases(50, *tool));
  }
}

TEST(CheckCollTool, PushedUpABallRollsOverTheTorus) {
  const CollOptMesh mesh = MakeMesh(cadcam::test::MakeTorus(800, 600, 40, 15));
  const std::vector<krCollPrimitive> tool{krCollPrimitive({krCollSphere{5}, 0}),
                                          krCollPrimitive({krCollCylinder{5, 100}, 5})};
  for (const double x : {20.5, 25.0, 33.0, 40.0, 48.0, 59.9}) {
    // At first the ball is below the torus and the shaft, from -55 to 45, stands in it. The tool
    // comes free only when the ball lies on top.
    const krRetraction drop = Retract(mesh, tool, {{x, 0, -60}, {0, 0, 1}, {1, 0, 0}}, {0, 0, 1});
    // The middle of the ball runs on a circle of radius 15 + 5 = 20 around the tube, and the tip
    // is 5 below it: x = 40 gives 20, so the tip ends at 15 after a way of 75.
    const double height = std::sqrt(20 * 20 - (x - 40) * (x - 40));
    EXPECT_NEAR(-60 + drop.distance, height - 5, 0.01) << x;
    // The contact lies on the line between the two middles, 15 of its 20 from that of the tube.
    EXPECT_NEAR(drop.contact.z, height * 15 / 20, 0.1) << x;
  }
}

// The cylinder stands in one triangle. On its way out the ball below runs into the other.
TEST(CheckCollTool, RetractsBeyondWhatLiesStraightAhead) {
  const CollOptMesh mesh =
      MakeMesh(MakeTriangles({{-5, 1, 6}, {0, 3, 6}, {0, 3, 7}, {4, 4, 2}, {4, 4, 4}, {6, 6, 3}}));
  const std::vector<krCollPrimitive> tool{krCollPrimitive({krCollSphere{2}, 0}),
                                          krCollPrimitive({krCollCylinder{4, 4}, 4})};
  const krStaticPos start({1, 1, 1}, {0, 0, 1}, {1, 0, 0});
  // The cylinder would leave the corner (0, 3) after about 2.9. There the middle of the ball is at
  // (3.9, 3.9, 3), close to the second triangle, which ends at (6, 6, 3). The ball is free when
  // its middle is 2 beyond that, which is sqrt(2) in x and in y: 6 + sqrt(2) - 1 in all.
  EXPECT_NEAR(Retract(mesh, tool, start, {1, 1, 0}).distance, 5 + std::sqrt(2), 1e-6);
}

// Ruled faces are made of such strips. A ball that cuts into them by a hair is held by one after the other.
TEST(CheckCollTool, RetractsAlongAFaceOfManyStrips) {
  constexpr int kStrips = 20'000;
  constexpr double kHalf = 50, kRadius = 5, kDepth = 1e-6;
  const std::vector<krCollPrimitive> tool{krCollPrimitive({krCollSphere{kRadius}, 0}),
                                          krCollPrimitive({krCollCylinder{kRadius, 50}, kRadius})};
  const std::clock_t start = std::clock();
  // The way leads across the strips and aslant over a corner of the square face.
  for (const double turn : {0.0, std::numbers::pi / 4}) {
    const Point along(-std::sin(turn), std::cos(turn), 0), across(std::cos(turn), std::sin(turn), 0);
    std::vector<Point> corners;
    for (int i = 0; i < kStrips; ++i) {
      // A strip is 100 / 20000 = 0.005 wide, and the ball cuts the face in a circle of radius
      // 0.0032. So the next strip holds it before the last one lets go.
      const double width = 2 * kHalf / kStrips;
      const Point middle = across * (i * width - kHalf), next = middle + across * width, end = along * kHalf;
      corners.insert(corners.end(), {middle - end, next - end, next + end});
      corners.insert(corners.end(), {middle - end, next + end, middle + end});
    }
    const krRetraction found =
        Retract(MakeMesh(MakeTriangles(corners)), tool, {{0, 3, -kDepth}, {0, 0, 1}, {1, 0, 0}}, {1, 0, 0});
    // The way runs at y = 3. Turned by 45 degrees, the square has a corner at x = 70.7, y = 0, and
    // its edge falls back by as much as y grows, so the face ends at 67.7.
    const double edge = turn == 0 ? kHalf : kHalf * std::numbers::sqrt2 - 3;
    // At a depth of 1e-6 the circle has a radius of sqrt(2 * 5 * 1e-6) = 0.0032. Along x it leaves
    // a slanting edge later, by 1 / cos(45 degrees), which makes 0.0045.
    const double reach = std::sqrt(2 * kRadius * kDepth) / std::cos(turn);
    EXPECT_NEAR(found.distance, edge + reach, 1e-5) << turn;
    EXPECT_NEAR(found.contact.x, edge, 0.01);
  }
  // The right distance alone wouldn't show a search that gets from strip to strip far too slowly.
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}

TEST(CheckCollTool, StandsAndMovesOnAFloor) {
  const CollOptMesh mesh = MakeMesh(MakeTriangles({{-50, -50, 0}, {50, -50, 0}, {0, 50, 0}}));
  // Bare contact is free, and 1e-6 below it isn't. Otherwise no tool could rest on a floor or
  // slide along it.
  const krStaticPos standing({0, 0, 0}, {0, 0, 1}, {1, 0, 0}), deeper({0, 0, -1e-6}, {0, 0, 1}, {1, 0, 0});
  for (const krCollShape& shape : {krCollShape(krCollCylinder{5, 10}), krCollShape(krCollCone{5, 8, 10}),
                                   krCollShape(krCollSphere{5})}) {
    const std::vector<krCollPrimitive> tool{krCollPrimitive({shape, 0})};
    EXPECT_FALSE(CheckPosition(mesh, tool, standing));
    EXPECT_TRUE(CheckPosition(mesh, tool, deeper));
    EXPECT_FALSE(CheckMove(mesh, tool, {{0, 0, 0}, {20, 0, 0}, {0, 0, 1}}));
    EXPECT_FALSE(CheckMove(mesh, tool, {{0, 0, 5}, {0, 0, 0}, {0, 0, 1}}));
    EXPECT_DOUBLE_EQ(GetCollisionFreeFraction(mesh, tool, {{0, 0, 5}, {0, 0, -5}, {0, 0, 1}}), 0.5);
    EXPECT_EQ(Retract(mesh, tool, standing, {0, 0, 1}).distance, 0);
  }
}

// At both ends of its way the face below a mill, or the one above a disc, just touches the ridge of a roof.
// Half way the ridge is inside.
TEST(CheckCollTool, TurnsIntoARidgeThatBothEndsOnlyTouch) {
  const std::vector<krCollPrimitive> tool{krCollPrimitive({krCollCylinder{5, 20}, 0})};
  for (const double side : {1, -1}) {
    // With side 1 the ridge points up into the lower face of the mill; with -1 the roof is upside
    // down and meets the upper face.
    const Point front(0, -9, 0), back(0, 9, 0), left(-9, 0, -9 * side), right(9, 0, -9 * side);
    const CollOptMesh roof = MakeMesh(MakeTriangles({front, back, left, front, back, right}));
    for (const auto& [depth, sine] : {std::pair(1.5, 0.6), {0.3, 0.28}, {1e-3, 2.5e-4}}) {
      SCOPED_TRACE(testing::Message() << depth << " deep, side " << side);
      // Puts the ridge exactly into the plane of the face at both ends. For depth 1.5 and sine 0.6
      // the cosine is 0.8 and aside is 2: at x = 1 the middle of the face is (2, 0, -1.5), and 2 *
      // 0.6 - 1.5 * 0.8 = 0. Half way the axis is upright and the ridge 1.5 deep.
      const double cosine = std::sqrt(1 - sine * sine), aside = depth * cosine / sine;
      const auto at = [&](double x) {
        const Point axis(x * sine * side, 0, cosine), face(x * aside, 0, -depth * side);
        return krStaticPos(side > 0 ? face : face - axis * 20, axis, {0, 1, 0});
      };
      EXPECT_FALSE(CheckPosition(roof, tool, at(-1)));
      EXPECT_FALSE(CheckPosition(roof, tool, at(1)));
      const krDynamicPos move(at(-1), at(1));
      EXPECT_TRUE(CheckMove(roof, tool, move));
      // Looking at the two ends alone would find nothing, yet the contact begins right after the
      // start.
      EXPECT_LT(GetCollisionFreeFraction(roof, tool, move), 0.01);
      const std::vector<double> colliding = GetCheckInfo(roof, tool, move);
      EXPECT_TRUE(IsColliding(colliding, 0.01) && IsColliding(colliding, 0.5) &&
                  IsColliding(colliding, 0.99));
    }
  }
}

// Rounding turns the normals of slivers, and with them the planes that tell what is free.
TEST(CheckCollTool, GrazesSliversWhateverTheirNormal) {
  RandomPositions random;
  const krStaticPos position({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  const krDynamicPos move({0, 0, 0}, {0, 0, 1e-6}, {0, 0, 1});
  for (int i = 0; i < 200; ++i) {
    Point normal = random.Direction();
    // Turned down, so that the contact lies on the lower half of the ball, which is all that the
    // piece has.
    normal.z = -std::abs(normal.z);
    const Point along = cadcam::GetPerpendicular(normal), across = normal.Cross(along) * 1e-11;
    // The middle of the ball is at 12. The sliver lies in a plane 12 - 1e-5 from it, so it cuts
    // 1e-5 into the ball, with the middle of its 300 mm at the contact.
    const Point start = Point(0, 0, 12) + normal * (12 - 1e-5) - along * 150;
    std::vector<Point> corners;
    // Among many of its size a triangle stays whole in the tree.
    for (int copy = 0; copy < 100; ++copy) {
      const Point from = start + normal * (100.0 * copy);
      corners.insert(corners.end(), {from, from + along * 300, from + along * random(0, 300) + across});
    }
    const CollOptMesh mesh = MakeMesh(MakeTriangles(corners));
    EXPECT_TRUE(CheckPosition(mesh, kHalfBall, position)) << i;
    EXPECT_TRUE(CheckMove(mesh, kHalfBall, move)) << i;
  }
}

// The tree cuts them into parts, some of which have corners on one line.
TEST(CheckCollTool, AnswersBesideSliversFarFromTheOrigin) {
  const std::vector<krCollPrimitive> mills[] = {
      kBullMill, kRing, {krCollPrimitive({krCollCylinder{5, 20}, 0})}};
  for (int i = 1; i < 40; ++i) {
    // Near 9000 neighbouring doubles are about 1.8e-12 apart. The width of 1e-11 in the first case
    // is just five or six such steps, so rounding a corner changes the shape of the triangle a
    // good deal.
    const CollOptMesh mesh =
        MakeMesh(MakeTriangles({{9000, 9000, 9000}, {10000, 9000, 9000}, {9500, 9000 + i * 1e-11, 9000}}));
    for (const double aside : {0.0, 20.0}) {
      SCOPED_TRACE(testing::Message() << i << ", " << aside);
      // The tip is 5 below the sliver, so each mill is crossed by it; the ring, too, whose wall
      // spans 4 to 14 above the tip. 20 aside is beyond the widest radius, 16.
      const krStaticPos start({9480, 9000 + aside, 8995}, {0, 0, 1}, {1, 0, 0});
      const krDynamicPos move(start, {start.point + Point(30, 0, 1), {0.1, 0, 1}, {1, 0, 0}});
      const bool isTouching = aside == 0;
      for (const auto& mill : mills) {
        EXPECT_EQ(CheckPosition(mesh, mill, start), isTouching);
        EXPECT_EQ(CheckMove(mesh, mill, move), isTouching);
        EXPECT_EQ(Retract(mesh, mill, start, {0, 1, 0}).distance > 0, isTouching);
      }
    }
  }
}

TEST(CheckCollTool, NamesThePartsThatCollide) {
  const CollOptMesh mesh = MakeMesh(MakeTriangles({{-50, -50, 20}, {50, -50, 20}, {0, 50, 20}}));
  std::array<std::vector<krCollPrimitive>, krCollTool::PartCount> parts;
  // Two cylinders on top of each other, 0 to 25 and 25 to 50. The surface at 20 meets the cutting
  // part at its height 20 for z = 0, and the holder at 30 for z = -10.
  parts[krCollTool::CuttingPart].emplace_back(krCollPiece{krCollCylinder{5, 25}, 0});
  parts[krCollTool::Holder].emplace_back(krCollPiece{krCollCylinder{10, 25}, 25});
  const krCollTool tool(parts, 60, 5);
  EXPECT_FALSE(tool.HasExtender());
  EXPECT_EQ(tool.GetPrimitives().size(), 2);
  const auto at = [](double z) { return krStaticPos({0, 0, z}, {0, 0, 1}, {1, 0, 0}); };
  // One bit per part: the cutting part is bit 0 and gives 1, the holder bit 3 and gives 8. The
  // move from one place to the other collects both, 9.
  EXPECT_EQ(CheckPositionParts(mesh, tool, at(0)), 1u);
  EXPECT_EQ(CheckPositionParts(mesh, tool, at(-10)), 8u);
  EXPECT_EQ(CheckPositionParts(mesh, tool, at(21)), 0u);
  EXPECT_EQ(CheckMoveParts(mesh, tool, {{0, 0, 0}, {0, 0, -10}, {0, 0, 1}}), 9u);
}

TEST(CheckCollTool, ThreadsShareToolAndMesh) {
  const CollOptMesh mesh = MakeScene();
  RandomPositions random;
  std::vector<krDynamicPos> moves;
  for (int i = 0; i < 200; ++i) moves.emplace_back(random.Position(), random.Position());
  const auto ask = [&](bool parallel) {
    // Sized before the threads start, so each call writes to its own element and the order in
    // which they finish doesn't matter.
    std::vector<std::vector<double>> answers(moves.size());
    misc::krParallelFor({.enabled = parallel}, 0, static_cast<int32_t>(moves.size()), [&](int32_t i) {
      answers[i] = GetCheckInfo(mesh, kBullMill, moves[i]);
      answers[i].push_back(Retract(mesh, kBullMill, moves[i].GetStart(), {0, 0, 1}).distance);
    });
    return answers;
  };
  // Compared without any tolerance: sharing mesh and tool must not change an answer, not even by
  // rounding.
  EXPECT_EQ(ask(true), ask(false));
}

TEST(CollOptMesh, LeavesOutTrianglesWithoutASide) {
  const Point a(0, 0, 0), b(10, 0, 0), c(0, 10, 0);
  // The second triangle has two corners 1e-7 apart, the third one a corner 5e-11 beside the
  // opposite edge; both go. The first and the fourth stay, in their order.
  const Mesh mesh =
      MakeTriangles({a, b, c, a, a + Point(1e-7, 0, 0), c, a, b, Point(5, 5e-11, 0), c, b, Point(0, 0, 30)});
  const Mesh other = MakeTriangles({a, c, b + Point(0, 0, 1)});
  const CollOptMesh both(nullptr, {misc::MakeAutoPointer<Mesh>(mesh), misc::MakeAutoPointer<Mesh>(other)});
  ASSERT_EQ(both.GetTriangles().size(), 3);
  EXPECT_EQ(both.GetTriangles()[1].p2, Point(0, 0, 30));
  EXPECT_EQ(both.GetTriangles()[2].p2, Point(10, 0, 1));
  EXPECT_EQ(both.GetBoundingBox().max, Point(10, 10, 30));

  std::vector<Point> many;  // every third one is a point
  for (int i = 0; i < 30'000; ++i) {
    const Point corner(i, 0, 0);
    many.insert(many.end(), {corner, corner + b * (i % 3), corner + c});
  }
  const CollOptMesh large(
      nullptr, {misc::MakeAutoPointer<Mesh>(other), misc::MakeAutoPointer<Mesh>(MakeTriangles(many))});
  ASSERT_EQ(large.GetTriangles().size(), 20'001);
  // The triangles left begin at x = 1, 2, 4, 5, 7 and so on: i = 2 gives 3 * 1 + 0 + 1 = 4. Index
  // 0 belongs to the other mesh, hence i + 1.
  for (int i = 0; i < 20'000; ++i) ASSERT_EQ(large.GetTriangles()[i + 1].p0.x, 3 * (i / 2) + i % 2 + 1);

  // A mesh of which nothing is left is no error: nothing collides, and the whole move is free. A
  // list without any mesh raises an exception.
  const CollOptMesh empty = MakeMesh(MakeTriangles({a, a, a}));
  EXPECT_TRUE(empty.GetTriangles().empty());
  EXPECT_FALSE(CheckPosition(empty, kBullMill, {}));
  EXPECT_EQ(GetCollisionFreeFraction(empty, kBullMill, {}), 1);
  try {
    CollOptMesh(nullptr, {});
    FAIL();
  } catch (const krcollControlException& e) {
    EXPECT_EQ(e.GetErrorCode(), 4000u);
    EXPECT_EQ(e.GetMessage(), L"No surfaces for collision checking are found.");
  }
}

// Left out, the tool would pass there.
TEST(CollOptMesh, RefusesTrianglesThatAreNowhere) {
  for (const double bad : {std::nan(""), double{INFINITY}, 1e100}) {
    EXPECT_EQ(misc::GetExceptionCode([&] { MakeMesh(MakeTriangles({{0, 0, 0}, {1, 0, 0}, {0, bad, 0}})); }),
              3514u);
  }
  Mesh damaged = MakeTriangles({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  // Set after the mesh was made, this leaves an index far beyond its three points. It has to end
  // in an exception, not in a read outside the list.
  damaged.ChangeTriangles([](auto& triangles) { triangles[0].vertices[2] = 1'000'000'000; });
  EXPECT_THROW(MakeMesh(damaged), misc::krIdxRangeException<size_t>);
}

}  // namespace
}  // namespace cc
