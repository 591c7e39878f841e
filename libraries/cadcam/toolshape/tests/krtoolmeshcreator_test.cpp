/*
 * Checks tool meshes against volumes found in another way: from the tool's own contour, by
 * formulas, by sums over slabs or by counting points of a raster. Typically a test makes a tool,
 * calls GetMesh, asks IsClosed whether the faces fit together, and compares GetVolume with the
 * expected value, leaving some room because chords cut off a little of the round faces. Other
 * checks compare bounding boxes, units and error messages.
 */
#include "cadcam/toolshape/krtoolmeshcreator.h"

#include <tuple>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/toolshape/createsolidmesh.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "cadcam/toolshape/tests/randomtools.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using namespace test;
using Mesh = krTMesh<double>;
using Point3d = krTPoint3d<double>;
using krToolMeshCreator::GetMesh;

// Compares by x, then y, then z, without tolerance, so points count as one only where their
// coordinates are equal.
bool IsLess(const Point3d& a, const Point3d& b) {
  return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
}

// Parts that touch may share edges: each must run as often one way as the other.
bool IsClosed(const Mesh& mesh) {
  std::vector<std::array<Point3d, 2>> there, back;
  for (const auto& triangle : mesh.GetTriangles()) {
    for (int i = 0; i < 3; ++i) {
      const Point3d &a = mesh.GetPoints()[triangle.vertices[i]],
                    &b = mesh.GetPoints()[triangle.vertices[(i + 1) % 3]];
      // An edge that runs from the greater point to the lesser is stored turned round, so the
      // sorted lists agree if each edge has its counterpart. An edge from a point to itself lands
      // in back alone and makes the mesh count as open.
      IsLess(a, b) ? there.push_back({a, b}) : back.push_back({b, a});
    }
  }
  const auto sort = [](auto& edges) {
    std::sort(edges.begin(), edges.end(), [](const auto& x, const auto& y) {
      return x[0] == y[0] ? IsLess(x[1], y[1]) : IsLess(x[0], y[0]);
    });
  };
  sort(there);
  sort(back);
  return there == back;
}

// Positive where the faces look outwards.
double GetVolume(const Mesh& mesh) {
  return Measure(mesh).volume;
}

// Of the profile turned about the axis.
double GetRevolvedVolume(const kr2dContour<double>& profile) {
  const auto polyline = kr2dGeometryPolygonizer<double>::Polygonize(profile, 1e-4);
  const auto& points = polyline.GetPoints();
  double volume = 0;
  for (size_t i = 1; i < points.size(); ++i) {
    const double a = points[i - 1].x, b = points[i].x;
    // The volume of a cone's frustum, h * pi / 3 * (a * a + a * b + b * b): with a = b = 1 and h =
    // 3 it is 3 pi. Level pieces add nothing, and pieces that go down, as inside a cavity, are
    // subtracted.
    volume += (a * a + a * b + b * b) * (points[i].y - points[i - 1].y) * mathdef::kPi / 3;
  }
  return volume;
}

TEST(ToolMeshCreator, EveryToolAndPart) {
  int revolved = 0;
  for (const auto units : {kMetric, kInch}) {
    for (const Tool& tool : MakeEveryTool()) {
      tool->ChangeUnits(units);
      // The tolerance is meant in millimetres; for inches it has to be divided by 25.4 to be as
      // fine.
      const double unit = units == kMetric ? 1 : 25.4;
      for (const int parts : {AllParts, CuttingPart, NonCuttingPart, ArborPart, HolderPart}) {
        SCOPED_TRACE(testing::Message() << typeid(*tool).name() << " " << parts);
        Mesh mesh(units);
        try {
          mesh = GetMesh(*tool, {.tolerance = 0.05 / unit, .parts = parts});
        } catch (const misc::krException& exception) {
          // A saw without a blade, and a holder that only a typed turning tool can show.
          EXPECT_TRUE(exception.GetErrorCode() == 3414 ||
                      exception.GetMessage() == L"krSawingToolMeshCreator: Not implemented!");
          continue;
        }
        EXPECT_EQ(mesh.GetUnits(), units);
        const bool isDiamond = dynamic_cast<const krOpticDiamondTool*>(tool.Get());
        // Cutting and non-cutting part of a diamond are expected to be open when shown alone,
        // while the whole tool is closed.
        const bool isHalfDiamond = isDiamond && (parts == CuttingPart || parts == NonCuttingPart);
        EXPECT_EQ(IsClosed(mesh), !isHalfDiamond);
        const double volume = GetVolume(mesh);
        // A part that the tool doesn't have gives no triangles, and then the volume must be 0.
        EXPECT_EQ(mesh.GetNumberOfTriangles() > 0, volume > 0);
        if (!dynamic_cast<const krRevolvedTool*>(tool.Get())) continue;
        ++revolved;
        const double expected = GetRevolvedVolume(*krToolProfileContourExtractor::GetContour(*tool, parts));
        EXPECT_NEAR(volume, expected, 0.03 * expected);
      }
    }
  }
  // Two units, five choices of parts and 32 revolved tools: 320. The count fails when a tool is
  // left out or raises one of the accepted errors, which the loop itself would pass over.
  EXPECT_EQ(revolved, 2 * 5 * 32);
}

TEST(ToolMeshCreator, RandomRevolvedTools) {
  RandomTools random(2);
  for (int i = 0; i < 5 * RandomTools::kKinds; ++i) {
    const Tool tool = random.Make(i);
    SCOPED_TRACE(testing::Message() << i << " " << typeid(*tool).name());
    const Mesh mesh = GetMesh(*tool, {.tolerance = 0.02});
    EXPECT_TRUE(IsClosed(mesh));
    const double expected = GetRevolvedVolume(*krToolProfileContourExtractor::GetContour(*tool));
    EXPECT_NEAR(GetVolume(mesh), expected, 0.03 * expected);
  }
}

// Parts stand on each other, whatever they are made of and in whatever units.
TEST(ToolMeshCreator, PartsOfAnyKindStandInTheirPlace) {
  const auto makeBlock = [](double size, double height) {
    const kr2dPolyLine<double> square{
        {-size, -size}, {size, -size}, {size, size}, {-size, size}, {-size, -size}};
    return krExtrudedSolidDefinition({{kr2dContour<double>(square)}, 0, {0, 0, 1}}, {0, 0, height}, kMetric);
  };
  const auto toMesh = [](const krSolidDefinition& solid) {
    Mesh mesh = CreateSolidMesh(solid, 0, 0.01);
    // Readers of files know their points less exactly.
    return krMeshSolidDefinition(
        misc::MakeAutoPointer<Mesh>(mesh.GetPoints(), mesh.GetTriangles(), mesh.GetUnits(), 1e-6));
  };
  const auto inInches = [](const auto& solid) {
    auto result = solid;
    result.ChangeUnits(kInch);
    return result;
  };
  const auto arbor = makeBlock(4, 10), holder = makeBlock(15, 40);
  const struct {
    const char* name;
    krArborDefinition arbor;
    krHolderDefinition holder;
  } cases[] = {
      {"extruded", krArborDefinition(arbor), krHolderDefinition(holder)},
      {"meshes", krArborDefinition(toMesh(arbor)), krHolderDefinition(toMesh(holder))},
      {"holder in inches", krArborDefinition(arbor), krHolderDefinition(inInches(toMesh(holder)))},
      {"revolved", CreateCylindricalArbor(8, 10, kMetric), CreateCylindricalHolder(30, 40, kMetric)},
  };
  for (const auto& [name, arborPart, holderPart] : cases) {
    const Tool tools[] = {
        krGenericRevolvedTool(holderPart, arborPart,
                              krNonCuttingPartDefinition(krRevolvedSolidDefinition(
                                  kr2dPolyLine<double>({{5, 0}, {5, 40}}), kMetric)),
                              krCuttingPartDefinition(kMetric), kMetric)
            .Clone(),
        krOpticDiamondTool(holderPart, arborPart, {.length = 40, .width = 5, .thickness = 5}, kMetric)
            .Clone()};
    for (const Tool& tool : tools) {
      SCOPED_TRACE(testing::Message() << name << " " << typeid(*tool).name());
      // What carries the parts is 40 high in both tools. The arbor of 10 stands on it from 40 to
      // 50, and the holder of 40 on that from 50 to 90.
      for (const auto& [part, bottom, top, width] :
           {std::tuple(ArborPart, 40, 50, 8), std::tuple(HolderPart, 50, 90, 30)}) {
        const auto box = GetMesh(*tool, {.tolerance = 0.001, .parts = part}).GetBoundingBox();
        EXPECT_NEAR(box.min.z, bottom, 1e-6);
        EXPECT_NEAR(box.max.z, top, 1e-6);
        EXPECT_NEAR(box.GetSizeX(), width, 0.01);
      }
      const Mesh mesh = GetMesh(*tool, {.tolerance = 0.01});
      EXPECT_TRUE(IsClosed(mesh));
      EXPECT_DOUBLE_EQ(GetVolume(GetMesh(*tool, {.tolerance = 0.01, .facesIn = true})), -GetVolume(mesh));
    }
  }

  // Parts in other units are as high as they are, and shrink by as much as the tool does.
  const krOpticDiamondTool diamond(krHolderDefinition(holder), krArborDefinition(inInches(arbor)),
                                   {.length = 40, .width = 5, .thickness = 5}, kMetric);
  // The arbor's 10 mm are about 0.394 inches; taken for millimetres, they would put the holder at
  // 40.394.
  EXPECT_NEAR(GetMesh(diamond, {.tolerance = 0.01, .parts = HolderPart}).GetBoundingBox().min.z, 50, 1e-6);
  auto dimensions = MakeDimensions();
  dimensions.holder = krHolderDefinition(inInches(holder));
  const Mesh shrunk = GetMesh(krEndMill(dimensions), {.tolerance = 0.01, .parts = HolderPart, .offset = 1});
  // The holder is 30 wide and loses 1 mm on both sides. A shrink by 1 inch would leave nothing of
  // it.
  EXPECT_NEAR(shrunk.GetBoundingBox().GetSizeX(), 28, 1e-6);
}

TEST(ToolMeshCreator, Wires) {
  const double r = 1, cylinder = mathdef::kPi * r * r;
  // The finite wire of length 5 has a half ball of radius 1 at one end, 2 / 3 pi, and 4 of
  // cylinder, 4 pi. The one of 0.5 is shorter than its radius and is expected as a plain cylinder,
  // as infinite wires are.
  const struct {
    krWireTool wire;
    double height, volume;
  } cases[] = {{{2 * r, 5, kMetric, false}, 5, cylinder * 4 + cylinder * 2 / 3},
               {{2 * r, 0.5, kMetric, false}, 0.5, cylinder * 0.5},
               {{2 * r, 5, kMetric, true}, 5, cylinder * 5},
               {{2 * r, 0, kMetric, true}, 10000, cylinder * 10000}};
  for (const auto& [wire, height, volume] : cases) {
    const Mesh mesh = GetMesh(wire, {.tolerance = 1e-4});
    EXPECT_EQ(mesh.GetBoundingBox().min.z, 0);
    EXPECT_EQ(mesh.GetBoundingBox().max.z, height);
    EXPECT_NEAR(GetVolume(mesh), volume, 0.001 * volume);
  }
}

TEST(ToolMeshCreator, SawBlades) {
  const krHolderDefinition holder = CreateCylindricalHolder(30, 40, kMetric);
  using Blade = krChainSawTool::Blade;
  // Both lower corners of a rectangle cut off by arcs.
  const auto getRounded = [](double width, double height, double r) {
    // A corner loses its square of r * r less a quarter circle; two of them lose (2 - pi / 2) * r
    // * r, which is 171.7 for r = 20.
    return width * height - (2 - mathdef::kPi / 2) * r * r;
  };
  const auto straight = [&](unsigned nose, double straightLength, double upperWidth) {
    return Blade{20, nose, 0, 100, 5, 500, straightLength, upperWidth};
  };
  // Above the straight 300 the blade narrows from 100 to 80, on average 90 over a length of 200. A
  // round nose is only 2 * 20 = 40 wide, so the average above it is 60. An offset of 1 comes off
  // every side: 98 by 498 with a radius of 19, and a thickness of 3 instead of 5, hence the factor
  // 3 / 5.
  const struct {
    const char* name;
    Blade blade;
    krToolMeshCreator::Settings settings;
    double area, top;
  } cases[] = {
      {"tapered end", straight(0, 300, 80), {.tolerance = 0.001}, getRounded(100, 300, 20) + 90 * 200, 500},
      {"straight to the end", straight(0, 500, 80), {.tolerance = 0.001}, getRounded(100, 500, 20), 500},
      {"round nose", straight(1, 300, 80), {.tolerance = 0.001}, getRounded(40, 300, 20) + 60 * 200, 500},
      {"longer",
       straight(0, 300, 80),
       {.tolerance = 0.001, .bladeExtension = 50},
       getRounded(100, 550, 20),
       550},
      {"smaller",
       straight(0, 500, 80),
       {.tolerance = 0.001, .offset = 1},
       getRounded(98, 498, 19) * 3 / 5,
       499},
      // Its sides lean by 10 on 480.
      {"tangent sides", Blade{20, 0, 1, 100, 5, 500, 1, 80}, {.tolerance = 0.001}, 45030.4, 500},
  };
  for (const auto& [name, blade, settings, area, top] : cases) {
    SCOPED_TRACE(name);
    auto bladeOnly = settings;
    bladeOnly.parts = CuttingPart;
    const Mesh mesh = GetMesh(krChainSawTool(holder, blade, kMetric), bladeOnly);
    EXPECT_TRUE(IsClosed(mesh));
    EXPECT_NEAR(GetVolume(mesh), area * 5, 0.001 * area * 5);
    EXPECT_NEAR(mesh.GetBoundingBox().max.z, top, 1e-9);
    EXPECT_NEAR(mesh.GetBoundingBox().max.y, 2.5 - settings.offset, 1e-9);
  }

  const krChainSawTool saw(holder, Blade(), kMetric);
  const auto onTop = GetMesh(saw, {.tolerance = 0.01, .parts = HolderPart}).GetBoundingBox();
  EXPECT_NEAR(onTop.min.z, 500, 1e-9);
  const auto onSide =
      GetMesh(saw, {.tolerance = 0.01, .parts = HolderPart, .isSideMounted = true}).GetBoundingBox();
  // On the side the holder's foot lies at half the thickness, and its 40 of height reach to -42.5.
  // Its radius of 15 about an axis at the corner radius of 20 puts the upper end at z = 35.
  EXPECT_NEAR(onSide.max.y, -2.5, 1e-9);
  EXPECT_NEAR(onSide.min.y, -42.5, 1e-9);
  EXPECT_NEAR(onSide.max.z, 35, 0.01);
  EXPECT_THROW(GetMesh(saw, {.tolerance = 0}), misc::krException);
  // Taking 3 from both sides is more than the thickness of 5, so nothing is left and that raises.
  EXPECT_THROW(GetMesh(saw, {.tolerance = 0.01, .offset = 3}), misc::krException);
}

// The volume of a speed shape as the sum over thin slabs.
double GetSpeedShapeVolume(const krSpeedShapeTool::Shape& s, double depth) {
  const double slope = std::tan(s.conicAngle * mathdef::kDegToRad), r = s.cornerRadius;
  const double rampSlope = std::tan(s.rampAngle * mathdef::kDegToRad);
  const int count = 400;
  double volume = 0;
  for (int i = 0; i < count; ++i) {
    // Each slab is measured at its middle. The ramp lifts its lower edge by rise: 10 behind the
    // front, a ramp of 5 degrees gives 0.875.
    const double behind = (i + 0.5) * depth / count, rise = behind * rampSlope;
    // How far the arc has drawn in at this depth: with a radius of 10 and 3 behind the front it is
    // 10 - sqrt(100 - 9) = 0.46.
    const double narrowing = s.arcRadius - std::sqrt(s.arcRadius * s.arcRadius - behind * behind);
    const double flat = s.width / 2 - r - narrowing + rise * slope, centre = rise + r;
    const double cone = s.conicAngle * mathdef::kDegToRad,
                 top = s.width / 2 + s.conicLength * slope - narrowing;
    // The corner arc ends where it touches the leaning side, at the cone's angle below its centre.
    // Up to this height the width follows the circle, above it the straight line to top.
    const double arcWidth = flat + r * std::cos(cone), arcTop = centre - r * std::sin(cone);
    for (int j = 0; j < count; ++j) {
      const double z = std::lerp(rise, s.conicLength, (j + 0.5) / count);
      const double width = z < arcTop ? flat + std::sqrt(std::max(0.0, r * r - (centre - z) * (centre - z)))
                                      : std::lerp(arcWidth, top, (z - arcTop) / (s.conicLength - arcTop));
      // Two halves, times the height of a cell, (conicLength - rise) / count, and its depth, depth
      // / count.
      volume += 2 * std::max(0.0, width) * (s.conicLength - rise) * depth / count / count;
    }
  }
  return volume;
}

TEST(ToolMeshCreator, SpeedShapes) {
  std::mt19937 random(4);
  const auto draw = [&](double from, double to) { return std::uniform_real_distribution(from, to)(random); };
  for (int i = 0; i < 100; ++i) {
    SCOPED_TRACE(i);
    // Every third shape is just as wide as its two corner arcs, so no flat piece is left between
    // them.
    const double r = draw(1, 4), width = i % 3 == 0 ? 2 * r : 2 * r + draw(0, 10);
    const krSpeedShapeTool::Shape shape{width,        0,          r, draw(10, 20), draw(0, 15), draw(0, 5),
                                        draw(10, 60), draw(3, 50)};
    const krSpeedShapeTool tool(krHolderDefinition{kMetric}, krArborDefinition{kMetric}, shape, kMetric);
    const Mesh mesh = GetMesh(tool, {.tolerance = 0.01});
    EXPECT_TRUE(IsClosed(mesh));
    // The depth is taken from the mesh, which reaches from the front at x = 0 backwards to
    // negative x.
    const double expected = GetSpeedShapeVolume(shape, -mesh.GetBoundingBox().min.x);
    EXPECT_NEAR(GetVolume(mesh), expected, 0.02 * expected);
  }
}

TEST(ToolMeshCreator, SmallSpeedShapeKeepsItsFormInInchesAndWithRounding) {
  const krSpeedShapeTool::Shape shape{
      .width = 0.8, .cornerRadius = 0.4, .conicLength = 10, .conicAngle = 5, .arcRadius = 10, .depth = 3};
  // The mesh is made in the tool's units, so 0.01 is 0.254 mm for the inch tool; the volumes can
  // be compared only after the mesh is converted back.
  const auto getVolume = [](const krSpeedShapeTool::Shape& s, auto units) {
    krSpeedShapeTool tool(krHolderDefinition{kMetric}, krArborDefinition{kMetric}, s, kMetric);
    tool.ChangeUnits(units);
    Mesh mesh = GetMesh(tool, {.tolerance = 0.01});
    mesh.ChangeUnits(kMetric);
    return GetVolume(mesh);
  };
  const double volume = getVolume(shape, kMetric);
  EXPECT_NEAR(getVolume(shape, kInch), volume, 0.02 * volume);
  auto wider = shape;
  // A flat piece of 1e-9 between the corner arcs, as rounding may leave it, mustn't change the
  // form.
  wider.width += 1e-9;
  EXPECT_NEAR(getVolume(wider, kMetric), volume, 1e-6 * volume);
}

TEST(ToolMeshCreator, InchToolsAreDrawnAsFineAsMetricOnes) {
  const krHolderDefinition holder(
      MakeTurningSolid(krInsertType::Round, krHolderType::BoreA, {100, 70, 26, 30, 21, 20, 4, 3, 25}));
  const Tool tools[] = {
      krRoundTurningTool(holder, 3, 11).Clone(),
      krChainSawTool(krHolderDefinition{kMetric}, {21, 2, 3, 101, 6, 501, 301, 81}, kMetric).Clone(),
      krSpeedShapeTool(
          krHolderDefinition{kMetric}, krArborDefinition{kMetric},
          {.width = 8, .cornerRadius = 2, .conicLength = 10, .conicAngle = 5, .arcRadius = 30, .depth = 20},
          kMetric)
          .Clone()};
  for (const Tool& tool : tools) {
    SCOPED_TRACE(typeid(*tool).name());
    const Mesh metric = GetMesh(*tool, {.tolerance = 0.001});
    // Changes the tool itself, so the metric mesh has to be made first.
    tool->ChangeUnits(kInch);
    Mesh inch = GetMesh(*tool, {.tolerance = 0.001 / 25.4});
    inch.ChangeUnits(kMetric);
    EXPECT_EQ(inch.GetNumberOfTriangles(), metric.GetNumberOfTriangles());
    EXPECT_NEAR(GetVolume(inch), GetVolume(metric), 1e-9 * GetVolume(metric));
  }
}

// The volume of a diamond as the share of a raster that lies inside of its planes.
double CountVolume(const krOpticDiamondTool& tool, const kr3dBoundingBox<double>& box) {
  const auto planes = tool.ComputeBoundingPlanes(0, 0);
  const auto surface = tool.GetClearanceSurface();
  const auto& shape = tool.GetShape();
  std::vector<krTPlane<double>> sides{planes[1], planes[2], planes[4],
                                      planes[shape.radiusType == krOpticDiamondTool::RT_FULL ? 3 : 10]};
  // These 201 planes touch the clearance surface at angles from minus to plus the included angle
  // and stand in for it: a point inside of them all is behind the round face, but for tiny wedges
  // between neighbours.
  for (int i = -100; i <= 100; ++i) {
    const auto touched = krOpticDiamondTool::GetClearanceSurfacePoint(
        surface, i / 100.0 * shape.includedAngle * mathdef::kDegToRad, 0);
    sides.push_back(BuildPlane(touched.normal, touched.point));
  }
  constexpr int kCount = 40;
  int inside = 0;
  // One index counts through 40 * 40 * 40 cells: 4881 = 1 + 2 * 40 + 3 * 1600 is cell 1 in x, 2 in
  // y and 3 in z. The lambda returns the middle of the cell along one axis.
  for (int i = 0; i < kCount * kCount * kCount; ++i) {
    const auto get = [&](int place, int axis) {
      return std::lerp(box.min[axis], box.max[axis], (place % kCount + 0.5) / kCount);
    };
    Point3d p(get(i, 0), get(i / kCount, 1), get(i / kCount / kCount, 2));
    // For RT_RIGHT the point is mirrored instead of the planes.
    if (shape.radiusType == krOpticDiamondTool::RT_RIGHT) p.y = -p.y;
    const auto isInside = [&](const krTPlane<double>& plane) { return plane.normal.Dot(p) <= plane.offset; };
    // Only one of the planes 0 and 5 bounds a point, chosen by its height; the sides hold
    // everywhere.
    inside +=
        isInside(planes[p.z > planes[6].offset ? 0 : 5]) && std::all_of(sides.begin(), sides.end(), isInside);
  }
  return inside * box.GetSizeX() * box.GetSizeY() * box.GetSizeZ() / (kCount * kCount * kCount);
}

TEST(ToolMeshCreator, OpticDiamonds) {
  std::mt19937 random(5);
  const auto draw = [&](double from, double to) { return std::uniform_real_distribution(from, to)(random); };
  using Diamond = krOpticDiamondTool;
  // The index grows only once a tool could be made, so shapes that raise are replaced and 60 tools
  // are checked.
  for (int i = 0; i < 60;) {
    SCOPED_TRACE(i);
    const Diamond::Shape shape{draw(0.2, 4),
                               draw(5, 90),
                               i % 2 ? Diamond::CT_CONICAL : Diamond::CT_CYLINDRICAL,
                               i % 7 ? draw(0, 40) : 0,
                               i % 5 ? draw(-40, 40) : 0,
                               Diamond::RadiusType(i % 3),
                               draw(5, 30),
                               draw(1, 20),
                               draw(1, 8)};
    std::optional<Diamond> tool;
    try {
      tool.emplace(krHolderDefinition{kMetric}, krArborDefinition{kMetric}, shape, kMetric);
    } catch (const misc::krException&) {
      continue;  // too narrow for its nose
    }
    ++i;
    const Mesh mesh = GetMesh(*tool, {.tolerance = 0.001});
    EXPECT_TRUE(IsClosed(mesh));
    const double expected = CountVolume(*tool, mesh.GetBoundingBox());
    EXPECT_NEAR(GetVolume(mesh), expected, 0.05 * expected);
    EXPECT_LT(GetVolume(GetMesh(*tool, {.tolerance = 0.001, .offset = 0.05})), GetVolume(mesh));
  }
}

// Stored jobs may hold such tools, so that they can be made.
TEST(ToolMeshCreator, SaysWhyAToolHasNoMesh) {
  const auto expectFailure = [](const auto& get, unsigned int code, const wchar_t* text) {
    try {
      get();
      ADD_FAILURE() << code;
    } catch (const misc::krException& exception) {
      EXPECT_EQ(exception.GetErrorCode(), code);
      EXPECT_EQ(exception.GetMessage(), text);
    }
  };
  // Their blends touch no more than one of the profile arcs.
  const krBarrelDProfMill::Shape shapes[] = {{77.722, 10.4836, 5.59706, 1.70837},
                                             {40.2801, 8.23024, 3.1392, 2.05297, 9.85459, true},
                                             {46.1626, 89.678, 77.4977, 5.93308}};
  const double diameters[] = {13.8374, 8.12312, 29.9212}, flutes[] = {33.9808, 11.6511, 84.1132};
  for (int i = 0; i < 3; ++i) {
    // The mill is made outside of expectFailure, since making it must succeed; its mesh and its
    // contour are what raises.
    const krBarrelDProfMill mill(
        {kMetric, diameters[i], flutes[i], 100, krHolderDefinition(kMetric), krArborDefinition(kMetric)},
        shapes[i]);
    expectFailure([&] { GetMesh(mill, {.tolerance = 0.01}); }, 3438, L"cadcam error 3438.");
    expectFailure([&] { krToolProfileContourExtractor::GetContour(mill); }, 3438, L"cadcam error 3438.");
  }

  const krTurningSolidDefinitionParameters usual(kMetric, krInsertType::Square, krHolderType::BoreA);
  const krSquareTurningTool large(krHolderDefinition(krTurningSolidDefinition(usual)), {4.76, 0.8, 15.875});
  expectFailure([&] { GetMesh(large, {.tolerance = 0.01}); }, 7053,
                L"The outline of the holder crosses itself: its dimensions don't suit the insert.");
  // The insert can still be shown, since leaving out HolderPart keeps the holder's outline from
  // being needed.
  EXPECT_GT(GetMesh(large, {.tolerance = 0.01, .parts = CuttingPart}).GetNumberOfTriangles(), 0);
}

}  // namespace
}  // namespace cadcam
