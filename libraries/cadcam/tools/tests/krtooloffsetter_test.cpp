/*
 * Grows and shrinks whole tools with krToolOffsetter::OffsetTool and checks the results from
 * several sides. Some tests compare sizes and outline points with numbers worked out by hand;
 * others measure the distance between the old and the new surface, or roll a ball along the inner
 * tool. As the tip moves by the offset too, heights of the old and the new tool differ by it, and
 * the helpers or formulas make up for that. The rest covers the class of the result and extreme
 * offsets.
 */
#include "cadcam/tools/krtooloffsetter.h"

#include <gtest/gtest.h>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/profiles/smoothcorners.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/toolcases.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using misc::MakeAutoPointer;
using test::kMetric;
using Tool = misc::krAutoPointer<krTool>;
using Points = std::vector<krTPoint2d<double>>;
using Dimensions = krTypedRevolvedTool::Dimensions;

// The parameters run from the cutter upwards, arbor first, but the aggregate takes the holder
// before the arbor. Diameter 10, flutes 20 and shoulder 40 are what the expected numbers below
// rest on.
Dimensions MakeDimensions(const Points& arbor, const Points& holder) {
  return {
      kMetric, 10, 20, 40, CreateHolderFromPoints(holder, kMetric), CreateArborFromPoints(arbor, kMetric)};
}

// Throws std::bad_cast if the result is no typed revolved tool, which ends the test instead of
// reading a wrong object.
const krTypedRevolvedTool& Typed(const Tool& tool) {
  return dynamic_cast<const krTypedRevolvedTool&>(*tool);
}

// Height and radius of everything above the tip, seen from the side.
std::vector<double> GetMeasures(const Tool& tool) {
  // A part without a box adds no numbers, so the length of the list also tells which parts exist.
  const auto getBox = [&](int part) {
    const auto box = tool->GetBoundingBox(part);
    return box.IsInitialized() ? std::vector{box.min.z, box.max.z, box.max.x} : std::vector<double>{};
  };
  std::vector<double> measures{Typed(tool).GetToolDiameter(), tool->GetFluteLength(),
                               tool->GetShoulderLength()};
  for (const int part : {ArborPart, HolderPart}) {
    const auto box = getBox(part);
    measures.insert(measures.end(), box.begin(), box.end());
  }
  return measures;
}

TEST(ToolOffsetter, MovesAllSurfaces) {
  const Points none, neck{{4, 0}, {4, 30}}, same{{5, 0}, {5, 30}}, holder{{20, 0}, {20, 25}};
  const struct {
    const char* name;
    Points arbor, holder;
    double offset;
    // Diameter, flutes and shoulder come first, then bottom, top and radius of arbor and holder,
    // counted from the new tip. Grown with both parts: the holder from 70 to 95 gets its lower
    // face at 69.5 and its top at 95.5, and the tip drops to -0.5, so it reads 70 to 96. Shrunk,
    // the tip rises to 0.5 and the top falls to 94.5, which reads 94.
    std::vector<double> measures;
  } cases[] = {
      {"plain, grown", none, none, 0.5, {11, 20.5, 41}},
      {"plain, shrunk", none, none, -0.5, {9, 19.5, 39}},
      {"thin arbor, grown", neck, none, 0.5, {11, 20.5, 41, 41, 71, 4.5}},
      {"arbor and holder, grown", neck, holder, 0.5, {11, 20.5, 41, 41, 70, 4.5, 70, 96, 20.5}},
      {"equal arbor, grown", same, none, 0.5, {11, 20.5, 41, 41, 71, 5.5}},
      {"arbor and holder, shrunk", neck, holder, -0.5, {9, 19.5, 39.5, 39.5, 69.5, 3.5, 69.5, 94, 19.5}},
  };
  for (const auto& c : cases) {
    const Tool tool = MakeAutoPointer<krEndMill>(MakeDimensions(c.arbor, c.holder));
    const Tool result = krToolOffsetter::OffsetTool(tool, c.offset, 0.01);
    const auto measures = GetMeasures(result);
    // Has to stop the test, since the loop indexes both lists with the same i.
    ASSERT_EQ(measures.size(), c.measures.size()) << c.name;
    for (size_t i = 0; i < measures.size(); ++i) EXPECT_NEAR(measures[i], c.measures[i], 1e-9) << c.name << i;
  }
}

// The half-profiles of everything above the flutes, closed along the axis; heights count from the tip.
std::vector<kr2dPolyLine<double>> GetSections(const Tool& tool, double tip) {
  const auto& shank = Typed(tool).GetShoulderDefinitionExtender();
  // The tip argument puts both tools into the old tool's heights: 0 for the old one and -0.5 for
  // one grown by 0.5.
  const double radius = shank.GetShoulderDiameter() / 2, top = tip + tool->GetShoulderLength();
  const double base = tip + shank.GetShoulderBaseLength();
  std::vector<kr2dPolyLine<double>> sections{{{0, base}, {radius, base}, {radius, top}, {0, top}, {0, base}}};
  double bottom = top;
  for (const krToolPartDefinition* part :
       std::initializer_list<const krToolPartDefinition*>{&tool->GetArbor(), &tool->GetHolder()}) {
    const auto& solid = ExtractSolid<krRevolvedSolidDefinition>(part->GetSolidDefinition());
    // An empty part adds no section and no height, so the next one sits directly on what came
    // before.
    if (solid.GetProfile().GetElements().empty()) continue;
    // The profile starts at the part's own zero, so it is lifted by the height stacked so far and
    // joined to the axis at both ends.
    kr2dPolyLine<double> section{{0, bottom}};
    const kr2dPolyLine<double> profile = solid.GetPolyLine(1e-4);
    for (const auto& p : profile.GetPoints()) section.AddPoint(p.x, p.y + bottom);
    section.AddPoint(0, section.GetEndPoint().y);
    section.Close();
    sections.push_back(section);
    // Must follow the use of bottom above, as it already holds the place of the next part.
    bottom += solid.GetBoundingBox().max.z;
  }
  return sections;
}

TEST(ToolOffsetter, GrownPartsKeepTheDistance) {
  // The low one vanishes in the holder.
  for (const auto& [arbor, height] : {std::pair(3.0, 30.0), {5.0, 30.0}, {7.0, 30.0}, {3.0, 0.4}}) {
    // Arbor and holder are in turn narrower than, as wide as and wider than the shank's radius of
    // 5, to get steps in both directions.
    for (const Points& holder : {Points{{3, 0}, {3, 20}}, Points{{5, 0}, {20, 5}, {20, 20}},
                                 Points{{7, 0}, {4, 10}, {4, 20}}, Points{{20, 0}, {20, 20}}}) {
      SCOPED_TRACE(std::to_string(arbor) + " below " + std::to_string(holder[0].x));
      const Tool tool = MakeAutoPointer<krEndMill>(MakeDimensions({{arbor, 0}, {arbor, height}}, holder));
      const auto old = GetSections(tool, 0);
      const auto grown = GetSections(krToolOffsetter::OffsetTool(tool, 0.5, 0.01), -0.5);
      // Section 0 is the shank, which is left out here; arbor and holder follow.
      for (size_t part = 1; part < grown.size(); ++part) {
        const auto& points = grown[part].GetPoints();
        for (size_t i = 1; i < points.size(); ++i) {
          // The middle of a segment is tested because its ends lie where two faces meet.
          const krTPoint2d<double> p = (points[i - 1] + points[i]) / 2;
          // Level segments may be cuts between stacked parts, and those on the axis only close the
          // section. Neither has to be 0.5 away from the old surface.
          const bool isCut = points[i - 1].y == points[i].y || p.x == 0;
          if (isCut) continue;
          double distance = HUGE_VAL;
          // The nearest old surface may belong to a neighbouring part, so the smallest distance
          // over all sections counts.
          for (const auto& section : old) {
            size_t segment;
            double t;
            krTPoint2d<double> nearest;
            distance = std::min(distance,
                                krMinSquaredDistance::CalculateToGeometry(p, section, segment, t, nearest));
          }
          // The distance is still squared, hence the root.
          EXPECT_NEAR(std::sqrt(distance), 0.5, 1e-3) << p.x << " " << p.y;
        }
      }
    }
  }
}

// The radius of the tool at a height above its tip.
class Outline {
 public:
  // Arcs become short lines here, so that GetRadius only has to deal with straight segments.
  explicit Outline(const Tool& tool)
      : points_(kr2dGeometryPolygonizer<double>::Polygonize(*krToolProfileContourExtractor::GetContour(*tool),
                                                            1e-4)
                    .GetPoints()) {}

  // Gives 0 at heights that no segment crosses, such as above the tool.
  double GetRadius(double height) const {
    double radius = 0;
    for (size_t i = 1; i < points_.size(); ++i) {
      // minmax returns references; they stay valid because both points are elements of points_ and
      // not temporaries.
      const auto [low, high] =
          std::minmax(points_[i - 1], points_[i], [](auto& a, auto& b) { return a.y < b.y; });
      // Level segments would divide by zero below. Their ends still count through the neighbouring
      // segments that meet them.
      if (low.y > height || high.y < height || low.y == high.y) continue;
      // The outline can cross one height several times, for instance at a step, and the widest
      // crossing is the tool's radius.
      radius = std::max(radius, std::lerp(low.x, high.x, (height - low.y) / (high.y - low.y)));
    }
    return radius;
  }

 private:
  Points points_;
};

// A ball of the offset that rolls around the old tool stays within the new one, and one that rolls around a
// shrunk tool within the old one.
TEST(ToolOffsetter, MovesFilletsAndCones) {
  // A holder in two steps, 10 and then 22 in radius, whose corners are smoothed so that fillets
  // get offset as well.
  const kr2dPolyLine<double> steps{{0, 0}, {10, 0}, {10, 15}, {22, 15}, {22, 40}, {0, 40}, {0, 0}};
  Dimensions dimensions = MakeDimensions({{4, 0}, {4, 30}}, {});
  dimensions.holder =
      krHolderDefinition(krRevolvedSolidDefinition(SmoothCorners(steps, 4, {1, 2, 3}), kMetric));
  const krTaperedTool::Taper taper{8, 1, krCornerRadiusType::Corner};
  // The flutes of this one end in the holder, which is hardly wider.
  Dimensions inHolder = MakeDimensions({}, {{10.7, 0}, {10.7, 70}});
  // At height 40 the cone has the radius 4 + 1.01 + 5.48 = 10.49, just below the holder's 10.7.
  inHolder.fluteLength = 40;
  const struct {
    const char* name;
    Tool tool;
  } cases[] = {
      {"end mill", MakeAutoPointer<krEndMill>(dimensions)},
      {"cone that goes on up to the arbor", MakeAutoPointer<krTaperMill>(dimensions, taper)},
      {"cone above a thin neck", MakeAutoPointer<krTaperMill>(dimensions.WithShoulder(8, 23), taper)},
      {"cone without a neck", MakeAutoPointer<krTaperMill>(inHolder, taper)},
      {"cone below a wide shank", MakeAutoPointer<krTaperMill>(dimensions.WithShoulder(20, 23), taper)},
  };
  for (const auto& [name, tool] : cases) {
    for (const double offset : {0.7, -0.7}) {
      SCOPED_TRACE(testing::Message() << name << ", " << offset);
      const Outline old(tool), moved(krToolOffsetter::OffsetTool(tool, offset, 0.01));
      // Growing makes the old tool the inner one, shrinking the new one, so a single check serves
      // both directions.
      const Outline &inner = offset > 0 ? old : moved, &outer = offset > 0 ? moved : old;
      const double size = std::abs(offset);
      int missed = 0;
      // Shoulder, arbor and holder add up to 110 for the old tools, so 108 ends short of the top
      // face. The odd start keeps the samples off the round heights at which the radius jumps.
      for (double z = 0.013; z < 108; z += 0.1) {
        // The inner tool's tip stands higher by the offset.
        for (double angle = -80; angle <= 80; angle += 10) {
          // For an offset of 0.7 and an angle of 0, the ball reaches 0.7 farther out, at height z
          // + 0.7 above the outer tip.
          const double turn = angle * mathdef::kDegToRad, height = z + size + size * std::sin(turn);
          // Counts misses instead of expecting at every point, which would report thousands of
          // lines for one bad tool. The slack of 0.05 leaves room for the tolerance of 0.01 and
          // for the polygons.
          missed += inner.GetRadius(z) + size * std::cos(turn) > outer.GetRadius(height) + 0.05;
        }
      }
      EXPECT_EQ(missed, 0);
    }
  }
}

TEST(ToolOffsetter, NeedsNoTolerance) {
  const Tool mill = MakeAutoPointer<krEndMill>(MakeDimensions({{4, 0}, {4, 30}}, {{20, 0}, {20, 25}}));
  // A tolerance of zero must still give a result: 10 - 2 * 0.5 = 9.
  EXPECT_NEAR(Typed(krToolOffsetter::OffsetTool(mill, -0.5, 0)).GetToolDiameter(), 9, 1e-9);
}

TEST(ToolOffsetter, ChoosesTheClassByTheCorner) {
  const Dimensions dimensions = MakeDimensions({{4, 0}, {4, 30}}, {{20, 0}, {20, 25}});
  const auto offset = [](const Tool& tool, double distance) {
    return krToolOffsetter::OffsetTool(tool, distance, 0.01);
  };
  const Tool end = MakeAutoPointer<krEndMill>(dimensions),
             bull = MakeAutoPointer<krBullMill>(dimensions, 1.0);
  // Moving a sharp edge outwards rounds it with the offset as its radius, so an end mill turns
  // into a bull mill.
  EXPECT_EQ(dynamic_cast<const krBullMill&>(*offset(end, 0.5)).GetCornerRadius(), 0.5);
  EXPECT_TRUE(dynamic_cast<const krEndMill*>(offset(end, -0.5).Get()));
  EXPECT_EQ(dynamic_cast<const krBullMill&>(*offset(bull, 0.5)).GetCornerRadius(), 1.5);
  // The corner of 1 shrinks to exactly 0, and the class goes back to the end mill.
  EXPECT_TRUE(dynamic_cast<const krEndMill*>(offset(bull, -1).Get()));
  // The comparison is exact and a double can hold 1 + 1e-13, so an offset this small has to leave
  // the radius untouched.
  EXPECT_EQ(dynamic_cast<const krBullMill&>(*offset(bull, 1e-13)).GetCornerRadius(), 1);
  const Tool ball = offset(MakeAutoPointer<krSpherMill>(dimensions), 1);
  // A ball stays a ball, with the radius 5 + 1.
  EXPECT_EQ(dynamic_cast<const krSpherMill&>(*ball).GetCornerRadius(), 6);
  const Tool taper = offset(
      MakeAutoPointer<krTaperMill>(dimensions, krTaperedTool::Taper{5, 0, krCornerRadiusType::None}), 0.5);
  EXPECT_EQ(dynamic_cast<const krTaperMill&>(*taper).GetCornerRadius(), 0.5);
  // The corner type has to change along with the radius, as None would mean a sharp edge.
  EXPECT_EQ(dynamic_cast<const krTaperMill&>(*taper).GetCornerRadiusType(), krCornerRadiusType::Corner);
  // Even a distance of 0 throws for a drill, so the class matters before any shortcut for an
  // offset that does nothing.
  for (const double distance : {0.0, 1.0}) {
    EXPECT_THROW(offset(MakeAutoPointer<krDrill>(), distance), misc::krException);
  }
}

// All faces move, and the gaps that this leaves are filled by necks.
TEST(ToolOffsetter, ShrunkPartsStayConnected) {
  // In the first row the arbor ends at 39.5 + 30 = 69.5 above the new tip, but the holder's lower
  // face has risen to 70. A neck of radius 3.5 and height 0.5 at the holder's foot closes that
  // gap. In the second row the arbor is wider than both neighbours, so it loses 0.5 at either end
  // and gets a neck of 4.5 there.
  const struct {
    double shoulder;
    Points arbor, holder;
    double shoulderLength, shoulderBase;
    Points newArbor, newHolder;
  } cases[] = {
      {8,
       {{4, 0}, {4, 30}},
       {{20, 0}, {20, 25}},
       39.5,
       24.5,
       {{3.5, 0}, {3.5, 30}},
       {{3.5, 0}, {3.5, 0.5}, {19.5, 0.5}, {19.5, 24.5}}},
      {10,
       {{7, 0}, {7, 30}},
       {{5, 0}, {5, 20}},
       39.5,
       19.5,
       {{4.5, 0}, {4.5, 0.5}, {6.5, 0.5}, {6.5, 29.5}, {4.5, 29.5}, {4.5, 30}},
       {{4.5, 0}, {4.5, 19.5}}},
  };
  for (const auto& c : cases) {
    const Tool tool =
        MakeAutoPointer<krEndMill>(MakeDimensions(c.arbor, c.holder).WithShoulder(c.shoulder, 25));
    const Tool shrunk = krToolOffsetter::OffsetTool(tool, -0.5, 0.01);
    EXPECT_NEAR(shrunk->GetShoulderLength(), c.shoulderLength, 1e-9);
    EXPECT_NEAR(Typed(shrunk).GetShoulderDefinitionExtender().GetShoulderBaseLength(), c.shoulderBase, 0.06);
    const auto expectPoints = [&](const krToolPartDefinition& part, const Points& expected) {
      const kr2dPolyLine<double> outline = CastToRevolvedSolid(part.GetSolidDefinition()).GetPolyLine();
      const Points& points = outline.GetPoints();
      // A failed ASSERT leaves only this lambda, so the other part is still checked.
      ASSERT_EQ(points.size(), expected.size() + 2);  // from the axis and back to it
      // Index i + 1 skips the point on the axis where the outline starts.
      for (size_t i = 0; i < expected.size(); ++i) EXPECT_LT(Distance(points[i + 1], expected[i]), 1e-9) << i;
    };
    expectPoints(shrunk->GetArbor(), c.newArbor);
    expectPoints(shrunk->GetHolder(), c.newHolder);
  }
}

TEST(ToolOffsetter, ShrinksNoFartherThanTheToolStands) {
  const Tool mill = MakeAutoPointer<krEndMill>(MakeDimensions({{4, 0}, {4, 30}}, {{20, 0}, {20, 25}}));
  // Ten is twice the radius of 5, so the offset has to stop while something is left of the tool.
  const Tool shrunk = krToolOffsetter::OffsetTool(mill, -10, 0.01);
  EXPECT_NEAR(Typed(shrunk).GetToolDiameter(), 0.02, 0.03);
  // The check above would accept anything from -0.01 to 0.05; this one rules out a tool without
  // any width.
  EXPECT_GT(Typed(shrunk).GetToolDiameter(), 0.019);
}

TEST(ToolOffsetter, ShrinksToolsWhoseFlutesReachTheirTop) {
  // Flutes and shoulder are equally long, and arbor and holder are empty, so the flutes end at the
  // top face.
  const Dimensions shortMill{kMetric, 10, 20, 20, krHolderDefinition(kMetric), krArborDefinition(kMetric)};
  Dimensions ball = shortMill;
  // These flutes end at the ball's centre. The length then stays equal to the radius, 4.5 after
  // shrinking, where the other tools lose 0.5 at both ends and go from 20 to 19.
  ball.fluteLength = ball.shoulderLength = 5;
  const krTaperedTool::Taper taper{5, 0.3, krCornerRadiusType::Corner};
  const struct {
    Tool tool;
    double diameter, length;
  } cases[] = {
      {MakeAutoPointer<krEndMill>(shortMill), 9, 19},
      {MakeAutoPointer<krBullMill>(shortMill, 1.0), 9, 19},
      {MakeAutoPointer<krSpherMill>(ball), 9, 4.5},
      {MakeAutoPointer<krTaperMill>(shortMill, taper), 9, 19},
  };
  for (const auto& [tool, diameter, length] : cases) {
    const Tool shrunk = krToolOffsetter::OffsetTool(tool, -0.5, 0.01);
    EXPECT_NEAR(Typed(shrunk).GetToolDiameter(), diameter, 1e-9) << diameter;
    EXPECT_NEAR(shrunk->GetFluteLength(), length, 1e-9);
    EXPECT_NEAR(shrunk->GetShoulderLength(), length, 1e-9);
  }
}

TEST(ToolOffsetter, HoldersStayOnThinNecks) {
  // The first two radii are no larger than the offset, so shrinking would use up the neck
  // entirely, yet the holder has to stay in its place.
  for (const double neck : {0.3, 0.5, 0.7, 3.0}) {
    const Tool mill = MakeAutoPointer<krEndMill>(
        MakeDimensions({{4, 0}, {4, 10}, {neck, 20}, {neck, 35}}, {{20, 0}, {20, 25}}));
    const Tool shrunk = krToolOffsetter::OffsetTool(mill, -0.5, 0.01);
    const auto before = mill->GetBoundingBox(HolderPart), after = shrunk->GetBoundingBox(HolderPart);
    // The tip has moved up by 0.5.
    EXPECT_NEAR(after.min.z + 0.5, before.min.z, 1e-6) << neck;
    // In old heights the holder's top may stay or come down by as much as the offset, but it must
    // not rise.
    EXPECT_LE(after.max.z + 0.5, before.max.z) << neck;
    EXPECT_GE(after.max.z + 0.5, before.max.z - 0.5 - 1e-6) << neck;
  }
}

}  // namespace
}  // namespace cadcam
