/*
 * Checks the half outlines of tools, with the radius as x and the height above the tip as y. Tools
 * with fixed dimensions are compared joint by joint with known points, for the inset drawing
 * profile as well as for contours of selected tool parts. GetJoints reduces a contour to the
 * points where its segments meet, so arcs count only by their ends, and ExpectPoints compares the
 * result. Random tools are measured against their collision pieces at equal heights instead. A
 * last pass sorts a list of tools by whether they yield a contour, yield none or throw.
 */
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/profiles/tests/profilepoints.h"
#include "cadcam/tools/krvisittool.h"
#include "cadcam/toolshape/drawtoolprofile.h"
#include "cadcam/toolshape/krrevolvedtoolapproximation.h"
#include "cadcam/toolshape/tests/randomtools.h"
#include "collision/primitives/converttool.h"
#include "collision/primitives/tests/outline.h"

namespace cadcam {
namespace {

using namespace test;
using Points = std::vector<Point>;

krTypedRevolvedTool::Dimensions MakeShank(double diameter, double flutes, double shoulder) {
  return {kMetric, diameter, flutes, shoulder, krHolderDefinition(kMetric), krArborDefinition(kMetric)};
}

// The expected values are rounded to two places, so each coordinate can be off by 0.005 and a
// point by 0.0071, which the limit of 0.008 just covers. A size mismatch returns from this helper
// before the loop can index past the shorter list, but the calling test goes on.
void ExpectPoints(const Points& points, const Points& expected) {
  ASSERT_EQ(points.size(), expected.size());
  for (size_t i = 0; i < points.size(); ++i) EXPECT_LT(Distance(points[i], expected[i]), 0.008) << i;
}

// By hand, to two places.
TEST(DrawProfile, OutlinesInsideTheTool) {
  const auto dimensions = MakeShank(10, 20, 30);
  const struct {
    const char* name;
    Tool tool;
    // Joints from the tip upwards after an inset of 0.01: a mill of diameter 10 gets radius 4.99
    // and starts at height 0.01. The thread tap of diameter 8 and pitch 1.5 has flutes of radius
    // (8 + 1.5) / 2 - 0.01 = 4.74.
    Points points;
  } cases[] = {
      {"end mill", krEndMill(dimensions).Clone(), {{0, 0.01}, {4.99, 0.01}, {4.99, 30}}},
      {"stepped shank",
       krEndMill(dimensions.WithShoulder(14, 25)).Clone(),
       {{0, 0.01}, {4.99, 0.01}, {4.99, 20}, {6.99, 25}, {6.99, 30}}},
      {"bull mill", krBullMill(dimensions, 2).Clone(), {{0, 0.01}, {3, 0.01}, {4.99, 2}, {4.99, 30}}},
      {"ball mill", krSpherMill(dimensions).Clone(), {{0, 0.01}, {4.99, 5}, {4.99, 30}}},
      {"radius mill",
       krRadMill(MakeShank(6, 20, 30), 2).Clone(),
       {{0, 0.01}, {2.99, 0.01}, {4.98, 2}, {4.98, 30}}},
      {"taper mill",
       krTaperMill(MakeShank(10, 20, 40), {.angle = 10, .cornerRadius = 1}).Clone(),
       {{0, 0.01}, {4, 0.01}, {4.97, 0.83}, {11.88, 40}}},
      {"chamfer mill",
       krChamferMill(MakeShank(4, 20, 30), {.angle = 45, .cornerRadius = 0.5}, 12).Clone(),
       {{0, 0.01}, {1.79, 0.01}, {2.13, 0.15}, {5.99, 4}, {5.99, 30}}},
      {"dovetail mill",
       krDoveMill(MakeShank(20, 6, 30), {.angle = 45, .cornerRadius = 0.5}).Clone(),
       {{0, 0.01}, {9.5, 0.01}, {9.85, 0.85}, {4.68, 6}, {4.68, 30}}},
      {"slot mill",
       krSlotMill(MakeShank(20, 5, 5), {1, 1}).Clone(),
       {{0, 0.01}, {9, 0.01}, {9.99, 1}, {9.99, 4}, {9, 4.99}}},
      {"lollipop mill", krLolMill(dimensions, 6).Clone(), {{0, 0.01}, {2.99, 8.99}, {2.99, 30}}},
      {"face mill",
       krFaceMill(MakeShank(50, 20, 30), {.angle = 45, .cornerRadius = 1}, 60).Clone(),
       {{0, 0.01}, {24.99, 0.01}, {25.69, 0.3}, {29.99, 4.6}, {29.99, 30}}},
      {"drill", krDrill(dimensions, 118).Clone(), {{0, 0.01}, {4.99, 3.01}, {4.99, 30}}},
      {"spot drill", krSpotDrill(dimensions, 118).Clone(), {{0, 0.01}, {4.99, 3}, {4.99, 30}}},
      {"centre drill",
       krCtrDrill(MakeShank(6, 20, 30), {118, 60, 4, 3}).Clone(),
       {{0, 0.01}, {1.99, 1.2}, {1.99, 2.99}, {2.99, 4.72}, {2.99, 30}}},
      {"countersink",
       krCSink(MakeShank(20, 20, 30), {.tipAngle = 90, .cornerRadius = 0.5}).Clone(),
       {{0, 0.01}, {0.35, 0.15}, {9.99, 9.8}, {9.99, 30}}},
      {"thread tap",
       krThreadTapTool(MakeShank(8, 20, 30), 1.5).Clone(),
       {{0, 0.01}, {4.74, 0.01}, {4.74, 20}, {3.99, 20}, {3.99, 30}}},
      {"reamer",
       krReamer(dimensions, 0.2).Clone(),
       {{0, 0.01}, {3.99, 0.01}, {4.99, 1}, {4.99, 20}, {4.99, 30}}},
      {"bore bar",
       krBoreBar(MakeShank(20, 30, 40), {.angle = 1, .cornerRadius = 0.4}).Clone(),
       {{0, 0.01}, {9.6, 0.01}, {9.99, 0.41}, {9.47, 30}, {9.47, 40}}},
      {"lens mill with a sharp edge",
       krBarrelLensMill(dimensions, 0, 20).Clone(),
       {{0, 0.01}, {4.99, 0.64}, {4.99, 30}}},
      {"barrel taper mill without a flat",
       krBarrelTaperMill(dimensions, {20, 2, 250, 4}).Clone(),
       {{0, 0.01}, {1.86, 1.29}, {4.77, 9.26}, {4.99, 10.56}, {4.99, 20}, {4.99, 30}}},
      {"pot grinder",
       krPotGrinderTool(MakeShank(20, 12, 12), {5, 2, 3, 1}).Clone(),
       {{0, 7}, {7, 7}, {7, 0.99}, {8, 0}, {9.99, 0}, {9.99, 11.99}, {0, 11.99}}},
  };
  for (const auto& [name, tool, points] : cases) {
    SCOPED_TRACE(name);
    // The lambda is instantiated for each type that VisitTool can pass. The requires test keeps it
    // compiling for types DrawProfile does not accept, for which no points are compared.
    VisitTool(*tool, [&](const auto& mill) {
      if constexpr (requires { DrawProfile(mill, 0.01); }) {
        ExpectPoints(GetJoints(DrawProfile(mill, 0.01).GetProfile()), points);
      }
    });
  }
  // An inset equal to the radius of 5 leaves no profile, which has to throw.
  EXPECT_THROW(DrawProfile(krEndMill(dimensions), 5), misc::krException);
}

// Takes the outermost crossing of the polyline with a height, or 0 if there is none. An edge
// counts only if its ends lie on different sides, so level edges are skipped and the division is
// never by zero. The edge from (4, 0) to (6, 10) at height 2.5 gives lerp(4, 6, 0.25) = 4.5.
double GetRadiusAt(const kr2dPolyLine<double>& profile, double height) {
  const auto& points = profile.GetPoints();
  double radius = 0;
  for (size_t i = 1; i < points.size(); ++i) {
    const Point &a = points[i - 1], &b = points[i];
    if ((a.y > height) == (b.y > height)) continue;
    radius = std::max(radius, std::lerp(a.x, b.x, (height - a.y) / (b.y - a.y)));
  }
  return radius;
}

// The pieces that collision checks consist of come from formulas of their own. Some reach further out where
// the tip is higher than the flutes.
TEST(ToolProfileContourExtractor, RandomToolsAreChainsAsWideAsTheirPieces) {
  RandomTools random(1);
  int compared = 0;
  for (int i = 0; i < 50 * RandomTools::kKinds; ++i) {
    const Tool tool = random.Make(i);
    SCOPED_TRACE(testing::Message() << i << " " << typeid(*tool).name());
    const auto contour = krToolProfileContourExtractor::GetContour(*tool, ShoulderParts);
    ASSERT_TRUE(contour->IsValid(0));
    EXPECT_EQ(contour->GetStartPoint().x, 0);
    EXPECT_EQ(contour->GetEndPoint().x, 0);
    const auto profile = kr2dGeometryPolygonizer<double>::Polygonize(*contour, 1e-4);
    EXPECT_FALSE(kr2dSelfIntersectionChecker::HasSelfIntersections(profile));

    const cc::krCollToolPart part{{}, {kMetric, 0.001}};
    cc::krCollToolParts parts{part, part, part, part, part};
    try {
      // Kinds without pieces throw here, after their contour has already been checked for
      // validity, ends on the axis and self-intersections.
      cc::ConvertTool(*tool, parts);
    } catch (const misc::krException&) {
      continue;  // has no pieces
    }
    std::vector<cc::krCollPiece> pieces;
    for (const auto* group : {&parts.tip, &parts.cutting}) {
      for (const auto& vector : group->vectors) {
        pieces.insert(pieces.end(), vector.GetPieces().begin(), vector.GetPieces().end());
      }
    }
    const cc::Outline outline(pieces);
    for (int step = 0; step < 20; ++step) {
      // Samples lie between 2 and 97 percent of the flute length, clear of both ends, because only
      // the tip and cutting pieces were collected. Flutes of length 20 are measured at 0.4, 1.4
      // and so on up to 19.4.
      const double height = (step + 0.4) / 20 * tool->GetFluteLength();
      const double radius = GetRadiusAt(profile, height), pieceRadius = outline.GetRadius(height);
      // One-sided, since pieces may reach further out than the contour but the contour must not
      // reach past them. Samples that agree both ways are counted for the check at the end.
      EXPECT_LT(radius, pieceRadius + 0.001) << height;
      compared += std::abs(radius - pieceRadius) < 0.001;
    }
  }
  // Keeps the one-sided check from passing on pieces that are far too wide, or on tools that were
  // all skipped: 20790 samples have to agree, 99 percent of those from 21 kinds with 50 tools
  // each.
  EXPECT_GT(compared, 0.99 * 21 * 50 * 20);
}

TEST(ToolProfileContourExtractor, PartsStandOnEachOther) {
  const krEndMill mill(test::MakeDimensions());
  const struct {
    // A set of part flags. A single part keeps its height on the tool, so the arbor starts at 40
    // and not at 0. Joined parts lose the edges between them, and (5, 20) disappears where flutes
    // and shank have the same radius. No flags give an empty contour, not a null one.
    int parts;
    Points points;
  } cases[] = {
      {CuttingPart, {{0, 0}, {5, 0}, {5, 20}, {0, 20}}},
      {NonCuttingPart, {{0, 20}, {5, 20}, {5, 40}, {0, 40}}},
      {ArborPart, {{0, 40}, {4, 40}, {4, 50}, {0, 50}}},
      {HolderPart, {{0, 50}, {15, 50}, {15, 90}, {0, 90}}},
      {AllParts, {{0, 0}, {5, 0}, {5, 40}, {4, 40}, {4, 50}, {15, 50}, {15, 90}, {0, 90}}},
      {0, {}},
  };
  const auto generic = test::MakeGenericRevolvedTool();
  for (const auto& [parts, points] : cases) {
    SCOPED_TRACE(parts);
    ExpectPoints(GetJoints(*krToolProfileContourExtractor::GetContour(mill, parts)), points);
  }
  ExpectPoints(GetJoints(*krToolProfileContourExtractor::GetContour(generic)),
               {{0, 0}, {5, 0}, {5, 21}, {4, 21}, {4, 51}, {15, 51}, {15, 91}, {0, 91}});

  // Solids shrink on all sides; a holder with a through hole is a ring.
  auto dimensions = test::MakeDimensions();
  // Holder points count from the holder's own base and are moved up to 50, where the arbor ends.
  // The first point is repeated to close the ring, which never touches the axis.
  dimensions.holder = CreateHolderFromPoints({{10, 0}, {15, 0}, {15, 40}, {10, 40}, {10, 0}}, kMetric);
  // With 1 taken off every side, the arbor of radius 4 from 40 to 50 becomes radius 3 from 41 to
  // 49, and the ring wall from 10 to 15 becomes 11 to 14.
  const krRevolvedToolApproximation shrunk(krEndMill(dimensions), 1);
  ExpectPoints(GetJoints(shrunk.GetNormalizedProfile(ArborPart)), {{0, 41}, {3, 41}, {3, 49}, {0, 49}});
  ExpectPoints(GetJoints(shrunk.GetNormalizedProfile(HolderPart)),
               {{11, 51}, {14, 51}, {14, 89}, {11, 89}, {11, 51}});
  // Shrinking by 4.5 uses up both the arbor radius of 4 and the ring wall, which is 5 thick and
  // loses material on both sides.
  EXPECT_EQ(CodesOf([&] { krRevolvedToolApproximation(krEndMill(dimensions), 4.5); }).code, 3425);
}

TEST(ToolProfileContourExtractor, OtherTools) {
  // A function pointer carries no default arguments, so the parts must be passed in each call
  // below.
  const auto getContour = krToolProfileContourExtractor::GetContour;
  ExpectPoints(GetJoints(*getContour(krWireTool(0.2, 50, kMetric, false), AllParts)),
               {{0, 0}, {0.1, 0}, {0.1, 50}, {0, 50}});
  int profiles = 0, none = 0, refused = 0;
  for (const Tool& tool : MakeEveryTool()) {
    try {
      getContour(*tool, AllParts).IsSet() ? ++profiles : ++none;
    } catch (const misc::krException& exception) {
      // Any other krException fails the test here instead of passing as a refusal.
      EXPECT_EQ(exception.GetMessage(), L"krToolProfileContourExtractor: not implemented yet");
      ++refused;
    }
  }
  // The three counts add up to the 49 tools of MakeEveryTool, so a tool added there changes one of
  // them.
  EXPECT_EQ(profiles, 32);
  EXPECT_EQ(none, 5);      // infinite wire, saws, generic and generic extruded tools
  EXPECT_EQ(refused, 12);  // turning inserts, speed shape and optic diamond
}

}  // namespace
}  // namespace cadcam
