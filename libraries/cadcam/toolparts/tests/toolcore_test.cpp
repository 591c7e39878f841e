/*
 * Tests the solids, the parts made from them and the tools built from the parts, mostly by
 * comparing bounding boxes, lengths and error codes with numbers worked out by hand. CodeOf turns
 * an expected exception into a number, and Cylinder and Chain supply the profiles. Several tests
 * change the units of one object and then look at another that shares or was copied from its data,
 * since such a change must stay with the object it was asked of.
 */
#include <gtest/gtest.h>

#include <functional>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/toolparts/krextrudedsoliddefinition.h"
#include "cadcam/toolparts/krgenericextrudedtool.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krtoolpartprofilevalidation.h"
#include "cadcam/toolparts/krwiresoliddefinition.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krgenerictool.h"

namespace {

using namespace cadcam;
using misc::MakeAutoPointer;
using Points = std::vector<krTPoint2d<double>>;
using Box = kr3dBoundingBox<double>;
constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr auto kInch = measures::krUnitsFactory::Inch;

// Exceptions that are not a misc::krException pass through and fail the test.
unsigned int CodeOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const misc::krException& exception) {
    return exception.GetErrorCode();
  }
  // Stands for no exception at all. It can't be 0, because some of the exceptions tested below
  // carry the code 0.
  return 0xFFFFFFFF;
}

// The profile runs from the axis along the bottom, up the side and back to the axis, so the end
// faces are part of it.
krRevolvedSolidDefinition Cylinder(double radius, double height) {
  return {kr2dPolyLine<double>(Points{{0, 0}, {radius, 0}, {radius, height}, {0, height}}), kMetric};
}

// The chain stays open unless the last point repeats the first.
kr2dContour<double> Chain(const Points& points) {
  return kr2dContour<double>(kr2dPolyLine<double>(points));
}

void ExpectBox(const Box& box, const Box& expected) {
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(box.min[i], expected.min[i], 1e-9) << i;
    EXPECT_NEAR(box.max[i], expected.max[i], 1e-9) << i;
  }
}

TEST(krSolidDefinition, Boxes) {
  ExpectBox(Cylinder(3, 10).GetBoundingBox(), {{-3, -3, 0}, {3, 3, 10}});
  // A side that is widest between two chords of its polyline.
  kr2dContour<double> bulge;
  bulge.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(krTPoint2d<double>(0.1, 0.2), 0.2, 270.0, 160.0));
  // The list is built once, before the first line is added, so its end and start points are those
  // of the arc. The end point read in the loop body moves on with each line: to the axis, down to
  // the origin and back to the start of the arc.
  for (const krTPoint2d<double>& p : Points{{0, bulge.GetEndPoint().y}, {0, 0}, bulge.GetStartPoint()}) {
    bulge.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(bulge.GetEndPoint(), p));
  }
  const krRevolvedSolidDefinition round(bulge, kInch);
  // The arc's centre is at radius 0.1 and the arc reaches 0.2 further, which makes 0.3.
  EXPECT_NEAR(round.GetMaxRadius(), 0.3, 1e-12);
  EXPECT_NEAR(round.GetHeight(), bulge.GetBoundingBox().max.y, 1e-12);
  EXPECT_FALSE(krRevolvedSolidDefinition(kMetric).GetBoundingBox().IsInitialized());
  EXPECT_EQ(krRevolvedSolidDefinition(kMetric).GetHeight(), 0);
  // Half of the diameter 0.5 to each side, and a negative length that hangs below zero.
  ExpectBox(krWireSolidDefinition(0.5, -20, kMetric, false).GetBoundingBox(),
            {{-.25, -.25, -20}, {.25, .25, 0}});
  EXPECT_TRUE(std::isinf(krWireSolidDefinition(kMetric).GetHeight()));

  // Contour in x from 1 to 3 and y from 0 to 5, swept by 7; the axis says where the plane's y goes.
  const krExtrudedSolidDefinition::ContourAndDirection contours{{Chain({{1, 0}, {3, 0}, {3, 5}, {1, 0}})}, 2};
  krExtrudedSolidDefinition extruded(contours, {0, 0, 7}, kMetric);
  // The contour's x stays x, its y from 0 to 5 becomes z, and the sweep goes along y from the
  // offset 2 to 2 + 7 = 9.
  ExpectBox(extruded.GetBoundingBox(), {{1, 2, 0}, {3, 9, 5}});
  // There and back again: contour, offset and sweep all have to be scaled, or the box would come
  // out different.
  extruded.ChangeUnits(kInch);
  extruded.ChangeUnits(kMetric);
  ExpectBox(extruded.GetBoundingBox(), {{1, 2, 0}, {3, 9, 5}});
  // A triangle with base 2 and height 5.
  EXPECT_NEAR(extruded.GetPolygons()[0].Area(), 5, 1e-9);
  auto turned = contours;
  turned.axisPoint = {1, 0, 0};
  // With this axis the contour's 1 to 3 lies along y and the sweep's 2 to 9 along x; z keeps 0 to
  // 5.
  ExpectBox(krExtrudedSolidDefinition(turned, {0, 0, 7}, kMetric).GetBoundingBox(), {{2, 1, 0}, {9, 3, 5}});
}

TEST(krSolidDefinition, ExtrudedContoursAreRepaired) {
  // The first contour ends 1e-7 beside its start and the second lacks its last side. Both must
  // come out closed, the second as a triangle with the area 0.5.
  const krExtrudedSolidDefinition solid(
      {Chain({{0, 0}, {4, 0}, {4, 3}, {1e-7, 0}}), Chain({{0, 0}, {1, 0}, {1, 1}})}, 1e-3, {0, 0, 1}, 0,
      kMetric);
  ASSERT_EQ(solid.GetPolygons().size(), 2);
  for (const auto& contour : solid.GetContourAndDirection().contours) EXPECT_TRUE(contour.IsClosed());
  EXPECT_NEAR(solid.GetPolygons()[1].Area(), 0.5, 1e-9);
}

// Damaged files hold such outlines; following them would take forever.
TEST(krSolidDefinition, RefusesUnusableOutlines) {
  const auto isRefused = [](const kr2dContour<double>& outline) {
    const krExtrudedSolidDefinition::ContourAndDirection contours{{outline}};
    // Refusal means an exception with code 0; an outline that is accepted gives 0xFFFFFFFF. Both
    // kinds of solid have to agree on each outline.
    const bool revolved = CodeOf([&] { krRevolvedSolidDefinition(outline, kMetric); }) == 0;
    EXPECT_EQ(CodeOf([&] { krExtrudedSolidDefinition(contours, {0, 0, 7}, kMetric); }) == 0, revolved);
    return revolved;
  };
  // Each value is tried as a height and as a radius, since a check of one coordinate would miss
  // the other.
  for (const double wrong : {double{NAN}, double{INFINITY}, 1e7, -1e300}) {
    EXPECT_TRUE(isRefused(Chain({{0, 0}, {5, 0}, {5, wrong}, {0, 5}, {0, 0}}))) << wrong;
    EXPECT_TRUE(isRefused(Chain({{0, 0}, {5, 0}, {wrong, 5}, {0, 5}, {0, 0}}))) << wrong;
  }
  // The ends of a circle say nothing of its size.
  kr2dContour<double> outline;
  // The circle starts and ends at (0, 0), so a check of end points alone would let a radius of
  // 1e12 pass.
  outline.AddGeometry(MakeAutoPointer<kr2dArc<double>>(krTPoint2d<double>(-1e12, 0), 1e12, 0, 360));
  EXPECT_TRUE(isRefused(outline));
  // Large but usable: the limit lies somewhere above 99999 and at or below 1e7.
  EXPECT_FALSE(isRefused(Chain({{0, 0}, {5, 0}, {5, 99999}, {0, 99999}, {0, 0}})));
}

TEST(krSolidDefinition, AUnitChangeLeavesTheMeshOfOthersAlone) {
  const auto mesh = MakeAutoPointer<krTMesh<double>>(test::MakeTorus(8, 6));
  krMeshSolidDefinition solid(mesh);
  // Taken before the unit change, so it shows the height in millimetres that the converted solid
  // is compared with.
  const auto clone = solid.Clone();
  solid.ChangeUnits(kInch);
  EXPECT_EQ(mesh->GetUnits(), kMetric);
  EXPECT_NEAR(solid.GetHeight() * 25.4, clone->GetHeight(), 1e-12);
  // The second torus is built anew, so equality is a matter of content and not of address.
  EXPECT_TRUE(krMeshSolidDefinition::IsSameMesh(*mesh, test::MakeTorus(8, 6)));
  EXPECT_FALSE(krMeshSolidDefinition::IsSameMesh(*mesh, *solid.GetMesh()));
}

TEST(krSolidDefinition, AMeshInOtherUnitsKeepsItsSize) {
  const auto mesh = MakeAutoPointer<krTMesh<double>>(test::MakeTorus(8, 6));
  mesh->ChangeUnits(kInch);
  krMeshSolidDefinition solid(kMetric);
  solid.SetMesh(mesh);
  // The mesh is in inches and the solid in millimetres, so taking the mesh over has to multiply
  // its height by 25.4.
  EXPECT_NEAR(solid.GetHeight(), krMeshSolidDefinition(mesh).GetHeight() * 25.4, 1e-9);
  EXPECT_EQ(mesh->GetUnits(), kInch);  // the host's own stays
  // Back in the unit of the mesh, the solid must have the mesh's own height again.
  solid.ChangeUnits(kInch);
  EXPECT_NEAR(solid.GetHeight(), krMeshSolidDefinition(mesh).GetHeight(), 1e-9);
}

TEST(krSolidDefinition, OtherKindsAreNamed) {
  const krWireSolidDefinition wire(kMetric);
  EXPECT_EQ(CodeOf([&] { ExtractSolid<krRevolvedSolidDefinition>(wire); }), 2173u);
  EXPECT_EQ(CodeOf([&] { ExtractSolid<krWireSolidDefinition>(Cylinder(1, 1)); }), 2170u);
  // The cast reports the same wire with code 0, where ExtractSolid has a code of its own.
  EXPECT_EQ(CodeOf([&] { CastToRevolvedSolid(wire); }), 0u);
}

TEST(krToolPartProfile, FaultsHaveTheCodeOfTheirPart) {
  // The segment from (2, 4) down to (2, -2) cuts the first one at (2, 0). The radius stays
  // positive and the lowest point is below zero, so the earlier checks let it pass.
  const auto crossing = Chain({{1, 0}, {4, 0}, {4, 4}, {2, 4}, {2, -2}, {5, -2}});
  const auto negative = Chain({{-1, 0}, {3, 0}, {3, 5}, {-1, 5}});
  const auto raised = Chain({{1, 0.5}, {3, 0.5}, {3, 5}});
  // Two points skip the crossing check, which leaves the direction as the only fault.
  const auto falling = Chain({{3, 5}, {3, 0}});
  // The default rules forgive nothing, so each of the four faults has a code.
  const krToolPartProfileRules any;
  const struct {
    const char* name;
    const kr2dContour<double>& profile;
    krToolPartProfileRules rules;
    unsigned int code;
  } cases[] = {
      {"crossing arbor", crossing, kArborProfileRules, 2317},
      {"crossing holder", crossing, kHolderProfileRules, 2318},
      {"crossing cutting part", crossing, kCuttingPartProfileRules, 2244},
      {"crossing shank", crossing, kNonCuttingPartProfileRules, 2245},
      {"crossing profile", crossing, any, 2243},
      {"negative arbor", negative, kArborProfileRules, 2208},
      {"negative holder", negative, kHolderProfileRules, 2209},
      {"negative cutting part", negative, kCuttingPartProfileRules, 2206},
      {"negative shank", negative, kNonCuttingPartProfileRules, 0xFFFFFFFF},
      {"raised profile", raised, any, 2160},
      {"raised holder", raised, kHolderProfileRules, 0xFFFFFFFF},
      {"falling profile", falling, any, 2146},
      {"falling arbor", falling, kArborProfileRules, 0xFFFFFFFF},
  };
  for (const auto& [name, profile, rules, code] : cases) {
    EXPECT_EQ(CodeOf([&] { ValidateToolPartProfile(profile, rules); }), code) << name;
  }
}

TEST(krGenericRevolvedTool, StacksItsParts) {
  // The holder is passed first, but the stack starts with the cutting part: cutting 0 to 10, shank
  // 10 to 15, arbor 15 to 35, holder 35 to 65.
  const krGenericRevolvedTool tool(krHolderDefinition(Cylinder(20, 30)), krArborDefinition(Cylinder(8, 20)),
                                   krNonCuttingPartDefinition(Cylinder(4, 5)),
                                   krCuttingPartDefinition(Cylinder(3, 10)), kMetric);
  EXPECT_NEAR(tool.GetToolDiameter(), 6, 1e-12);
  EXPECT_NEAR(tool.GetFluteLength(), 10, 1e-12);
  EXPECT_NEAR(tool.GetShoulderLength(), 15, 1e-12);
  // The overall length ends below the holder: 10 + 5 + 20.
  EXPECT_NEAR(tool.GetOverallLength(), 35, 1e-12);
  ExpectBox(tool.GetBoundingBox(ArborPart), {{-8, -8, 15}, {8, 8, 35}});
  ExpectBox(tool.GetBoundingBox(AllParts), {{-20, -20, 0}, {20, 20, 65}});
  const auto placed = tool.GetPartsContainer().GetPartDefinitions(NonCuttingPart | HolderPart);
  ASSERT_EQ(placed.size(), 2);
  // The result runs from the bottom up, so the holder comes second, on top of the 35 of the other
  // parts.
  EXPECT_NEAR(placed[1].z, 35, 1e-12);

  krGenericRevolvedTool copy(tool);
  // Keeping the values changes the unit only; the number 35 stays.
  copy.ChangeUnits(kInch, true);
  EXPECT_NEAR(copy.GetOverallLength(), 35, 1e-12);
  // Assigning the original again brings back millimetres, so that the next change starts from 35
  // mm.
  copy = tool;
  copy.ChangeUnits(kInch);
  EXPECT_NEAR(copy.GetOverallLength() * 25.4, 35, 1e-9);
  EXPECT_NEAR(tool.GetOverallLength(), 35, 1e-12);
  EXPECT_FALSE(krGenericRevolvedTool().GetBoundingBox(AllParts).IsInitialized());
  EXPECT_EQ(CodeOf([] {
              // The part accepts a wire as its solid; it is the tool that refuses it as a cutting
              // part.
              krGenericRevolvedTool({krCuttingPartDefinition(krWireSolidDefinition(kMetric)).ClonePart()},
                                    kMetric);
            }),
            2173u);
}

// Hosts build several tools from one list of parts.
TEST(krGenericRevolvedTool, AUnitChangeLeavesThePartsOfOthersAlone) {
  // Both tools are given the same part object, so converting it in place would also change the
  // other tool and this list.
  const krGenericRevolvedTool::Parts parts{krCuttingPartDefinition(Cylinder(3, 10)).ClonePart()};
  krGenericRevolvedTool changed(parts, kMetric);
  const krGenericRevolvedTool other(parts, kMetric);
  changed.ChangeUnits(kInch);
  EXPECT_NEAR(changed.GetToolDiameter() * 25.4, 6, 1e-9);
  EXPECT_NEAR(other.GetToolDiameter(), 6, 1e-12);
  EXPECT_EQ(parts[0]->GetUnits(), kMetric);
}

TEST(krGenericExtrudedTool, MeasuresPartsInTheirOwnFrames) {
  const auto extrude = [](double size, double way) {
    // A triangle with legs of the given size in x and z, swept along y; a negative way leads to
    // negative y.
    return krExtrudedSolidDefinition({{Chain({{0, 0}, {size, 0}, {0, size}, {0, 0}})}}, {0, 0, way}, kMetric);
  };
  const krCuttingPartDefinition insert(extrude(5, -3));
  const krGenericExtrudedTool tool(insert, krHolderDefinition(extrude(20, -10)), kMetric);
  // The insert covers y from -3 to 0 and the holder -10 to 0. Nothing is stacked, so the box is
  // simply the union of both.
  ExpectBox(tool.GetBoundingBox(AllParts), {{0, -10, 0}, {20, 0, 20}});
  ExpectBox(tool.GetBoundingBox(CuttingPart), {{0, -3, 0}, {5, 0, 5}});
  EXPECT_FALSE(tool.GetBoundingBox(NonCuttingPart | ArborPart).IsInitialized());
  // The depth of the sweep counts too, unless it runs upwards.
  EXPECT_EQ(tool.GetOverallLength(), 30);
  // With an empty holder the insert's height of 5 remains; with a holder that is a solid of
  // revolution the length is 0.
  EXPECT_EQ(krGenericExtrudedTool(insert, krHolderDefinition(kMetric), kMetric).GetOverallLength(), 5);
  EXPECT_EQ(krGenericExtrudedTool(insert, krHolderDefinition(Cylinder(5, 9)), kMetric).GetOverallLength(), 0);
}

TEST(krGenericTool, PartsStandWhereTheyArePlaced) {
  const auto place = [](double z) {
    auto matrix = MakeAutoPointer<krGenericTool::Matrix>();
    // A turn about z leaves heights alone but gives the matrix a rotation that a unit change must
    // not scale.
    matrix->SetRotationAroundAxis({0, 0, 1}, 30);
    (*matrix)(2, 3) = z;
    return matrix;
  };
  const auto holder = [](double height) { return MakeAutoPointer<krHolderDefinition>(Cylinder(5, height)); };
  // The first holder reaches from 50 to 70 and the second from 10 to 15, so together they span 10
  // to 70, which is 60.
  krGenericTool tool({{holder(20), place(50)}, {holder(5), place(10)}}, {}, {}, {}, kMetric);
  // Copied before the unit change; if it shared the matrices, its height would change too.
  const krGenericTool copy(tool);
  EXPECT_NEAR(tool.GetHoldersHeight(), 60, 1e-12);
  tool.ChangeUnits(kInch);
  EXPECT_NEAR(tool.GetHoldersHeight() * 25.4, 60, 1e-9);
  // Only the shift may be converted; scaling the rotation as well would stretch the part.
  EXPECT_TRUE(IsIsometric(*tool.GetHolders()[0].second));
  EXPECT_NEAR(copy.GetHoldersHeight(), 60, 1e-12);
  // Asking for the one holder raises here, where the tool has two.
  EXPECT_THROW(tool.GetHolder(), misc::krException);
  const auto stretched = place(0);
  (*stretched)(0, 0) = 2;
  // The 2 on the diagonal makes the matrix stretch, and the constructor raises instead of building
  // a distorted tool.
  EXPECT_EQ(CodeOf([&] { krGenericTool({{holder(1), stretched}}, {}, {}, {}, kMetric); }), 0u);
}

TEST(krToolVisitor, WhatIsNotHandledRaises) {
  // The using declaration keeps the inherited overloads visible beside the one that is overridden.
  struct Visitor : krToolVisitor {
    using krToolVisitor::Visit;
    void Visit(const krGenericTool&) override { found = true; }
    bool found = false;
  } visitor;
  krGenericTool().Accept(visitor);
  EXPECT_TRUE(visitor.found);
  // The visitor has no operation for this tool, so the call ends in Default.
  EXPECT_EQ(CodeOf([&] { krGenericExtrudedTool().Accept(visitor); }), 2020u);
}

}  // namespace
