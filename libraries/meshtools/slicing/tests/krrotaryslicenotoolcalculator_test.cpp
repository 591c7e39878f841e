/*
 * Slices a torus and straight bars and compares the cuts with heights, angles and depths worked
 * out by plain geometry. A job goes into the calculator by SetInputParams, Calculate runs it, and
 * GetResult gives layers that hold a contour and its cuts. In a cut, u is the angle about the axis
 * in radians and v the length along the contour. Two tests pass lines straight to the result
 * converter, and the last two write jobs and results to files and read them back, also from
 * damaged or foreign files. Several tests start from GetTorusJob and change a few settings.
 */
#include "meshtools/slicing/krrotaryslicenotoolcalculator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "meshtools/slicing/krrotaryslicenotoolresultconverter.h"
#include "meshtools/slicing/krrotaryslicenotoolserializer.h"
#include "misc/streams/krbasictypes.h"
#include "misc/streams/krstdstream.h"
#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Profile = cadcam::kr2dPolyLine<double>;
using Result = krRotarySliceNoToolResult;
using CutType = Result::CutType;

constexpr double kPi = std::numbers::pi;

// A straight profile of (radius, height) points, which becomes a cylinder when it turns about the
// axis. Heights from -20 to 20 reach past the torus, whose tube ends at 15 on either side.
misc::krAutoPointer<Profile> MakeCylinder(double radius) {
  return misc::MakeAutoPointer<Profile>(Profile{{radius, -20}, {radius, 20}});
}

// Layers around the z axis, which cut a torus of 40 and 15 mm.
krRotarySliceNoToolParams GetTorusJob() {
  krRotarySliceNoToolParams params;
  params.SetMeshToBeSliced(misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(200, 100, 40, 15)));
  params.SetFloorContour(MakeCylinder(20));
  // The axis is two units long. The expected radii and heights are plain mm, so its length must
  // not scale anything.
  params.SetRotaryAxisDirection({0, 0, 2});
  params.SetFirstFloorOffset(7);
  params.SetFloorOffsetStep(8);
  params.SetTolerance(0.01);
  params.SetLineConnectTolerance(0.01);
  return params;
}

TEST(RotarySliceNoTool, LayersOfATorusAreRingsAtKnownHeights) {
  krRotarySliceNoToolCalculator calculator;
  EXPECT_FALSE(calculator.GetResult());
  calculator.SetInputParams(GetTorusJob());
  calculator.Calculate();
  const auto& layers = calculator.GetResult()->Layers;
  // Radii of 27, 35, 43 and 51 mm; the next one is out of the torus.
  ASSERT_EQ(layers.size(), 4u);
  for (size_t i = 0; i < layers.size(); ++i) {
    SCOPED_TRACE(i);
    const double radius = 27 + 8.0 * static_cast<double>(i);
    // A cylinder of radius r meets the tube at plus and minus sqrt(15 * 15 - (r - 40) * (r - 40)).
    // For the first layer, r = 27 gives sqrt(225 - 169) = 7.48.
    const double height = std::sqrt(15 * 15 - (radius - 40) * (radius - 40));
    EXPECT_EQ(layers[i].OffsetBlendValue, radius - 20);
    // The profile is 40 long and the contour goes on for 0.01 at either end, so v = 0 lies at a
    // height of -20.01 and the middle plane of the torus at v = 20.01.
    EXPECT_NEAR(layers[i].Contour.back().Parametric, 40.02, 1e-9);
    ASSERT_EQ(layers[i].Cuts.size(), 2u);
    double heights = 0;
    for (size_t j = 0; j < 2; ++j) {
      const Result::Cut& cut = layers[i].Cuts[j];
      // The test leaves the order of the two rings open and reads the side from the first point.
      const double sign = cut.Points[0].v < 20.01 ? -1 : 1;
      heights += sign * height;
      EXPECT_EQ(cut.Type, sign < 0 ? CutType::Deg360Below : CutType::Deg360Above);
      // With two cuts, 1 - j is the index of the other one: the rings below and above name each
      // other.
      EXPECT_EQ(cut.Partner, std::optional<uint64_t>(1 - j));
      for (const CutPoint& point : cut.Points) {
        EXPECT_NEAR(std::hypot(point.position.x, point.position.y), radius, 1e-9);
        EXPECT_NEAR(point.v, 20.01 + point.position.z, 1e-9);
        // The radius and the relation of v to the height hold to 1e-9, but the height itself gets
        // 0.05, since flat triangles stand in for the round tube.
        EXPECT_NEAR(point.v, 20.01 + sign * height, 0.05);
        EXPECT_NEAR(std::cos(point.u) * radius, point.position.x, 1e-9);
      }
    }
    // Equal heights of opposite sign cancel exactly, so zero means one ring below and one above.
    EXPECT_EQ(heights, 0);
  }
}

TEST(RotarySliceNoTool, StepsMayLeadTowardsTheFloor) {
  krRotarySliceNoToolParams params = GetTorusJob();
  // Counting down by 8 gives 58, 50, 42, 34, 26, 18, 10 and 2. The torus lies between the offsets
  // 5 and 35, so 34 to 10 remain, and 2, a radius of 22, falls into its hole. Layers without cuts
  // are not in the result.
  params.SetFirstFloorOffset(58);  // beyond the torus
  params.SetFloorOffsetStep(-8);
  krRotarySliceNoToolCalculator calculator;
  calculator.SetInputParams(params);
  calculator.Calculate();
  std::vector<double> offsets;
  for (const auto& layer : calculator.GetResult()->Layers) offsets.push_back(layer.OffsetBlendValue);
  EXPECT_EQ(offsets, std::vector<double>({34, 26, 18, 10}));
}

// A shaft as CAD systems mesh it: two triangles for each side, and a fan for each end.
misc::krAutoPointer<Mesh> MakeBar(uint32_t sides, double radius, double halfLength,
                                  measures::krUnitsFactory::Units units = measures::krUnitsFactory::Metric) {
  std::vector<cadcam::krTPoint3d<double>> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 0; i < sides; ++i) {
    const double angle = 2 * kPi * i / sides;
    for (const double z : {-halfLength, halfLength})
      points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), z);
    // Corner i has the index 2 * i at the lower end and 2 * i + 1 at the upper one. The remainder
    // leads the last side back to the first corners. Seen from outside, the triangles run
    // anticlockwise, which makes their normals point outwards.
    const uint32_t a = 2 * i, b = 2 * ((i + 1) % sides);
    triangles.emplace_back(a, b, b + 1);
    triangles.emplace_back(a, b + 1, a + 1);
    // Both fans start from the first corner, so the two sides that touch it would give triangles
    // without area. A hexagon gets four triangles at either end.
    if (i == 0 || i + 1 == sides) continue;
    triangles.emplace_back(0, b, a);
    triangles.emplace_back(1, a + 1, b + 1);
  }
  return misc::MakeAutoPointer<Mesh>(points, triangles, units);
}

// Layers between the flats and the edges of a hexagon leave six ridges.
TEST(RotarySliceNoTool, LargeTrianglesAreCutBetweenTheirCorners) {
  for (const auto units : {measures::krUnitsFactory::Metric, measures::krUnitsFactory::Inch}) {
    // The inch bar is the same bar in other numbers, 30 mm being 1.18 inches, so the expected
    // angles do not change.
    const double size = units == measures::krUnitsFactory::Inch ? 1 / 25.4 : 1;
    krRotarySliceNoToolParams params;
    // All corners are 30 from the axis and so outside the floor at 28, while the flats come as
    // near as 30 * cos(30 degrees) = 25.98. A look at the corners alone would find none on the
    // other side of the floor.
    params.SetMeshToBeSliced(MakeBar(6, 30 * size, 60 * size, units));
    params.SetFloorContour(
        misc::MakeAutoPointer<Profile>(Profile{{28 * size, -90 * size}, {28 * size, 90 * size}}));
    params.SetRotaryAxisDirection({0, 0, 1});
    krRotarySliceNoToolCalculator calculator;
    calculator.SetInputParams(params);
    calculator.Calculate();
    ASSERT_EQ(calculator.GetResult()->Layers.size(), 1u);
    const auto& cuts = calculator.GetResult()->Layers[0].Cuts;
    EXPECT_EQ(cuts.size(), 6u);
    // Measured from an edge of the bar, the flat sinks below radius 28 at pi / 6 - acos(25.98 /
    // 28) = 0.5236 - 0.3821 = 0.1415, which is half the width of a ridge.
    const double halfWidth = kPi / 6 - std::acos(30 * std::cos(kPi / 6) / 28);
    for (const Result::Cut& cut : cuts) {
      EXPECT_EQ(cut.Type, CutType::ClosedOutside);
      const double edge = std::round(cut.Points[0].u / (kPi / 3)) * kPi / 3;
      for (const CutPoint& point : cut.Points) {
        // An edge at -pi and a point near pi may be neighbours; the remainder takes out the full
        // turn between them.
        const double aside = std::abs(std::remainder(point.u - edge, 2 * kPi));
        EXPECT_LT(aside, halfWidth + 1e-3);
        // A point belongs either to an end of the bar or to a long side of the ridge. Anything
        // else would be a line that runs across the ridge.
        EXPECT_TRUE(std::abs(point.position.z) > 59.999 * size || aside > halfWidth - 1e-3);
      }
    }
  }
}

// However a floor goes in and out of them: from a place inside the bar an odd number of cuts leads out of it.
TEST(RotarySliceNoTool, BentFloorsPassLongTrianglesManyTimes) {
  constexpr double kRadius = 20, kHalfLength = 80;
  for (unsigned seed = 0; seed < 60; ++seed) {
    SCOPED_TRACE(seed);
    // A fixed seed repeats the same floor and the same places, and the trace names the seed of a
    // failure.
    std::mt19937 random(seed);
    const auto any = [&](double from, double to) {
      return std::uniform_real_distribution<double>(from, to)(random);
    };
    // With a radius of 20, the flats of three sides come as near to the axis as 10 and those of
    // six sides 17.3, while 60 sides are nearly round.
    const uint32_t sides = seed % 3 == 0 ? 3 : seed % 3 == 1 ? 6 : 60;
    Profile floor;
    // Radii run from 8 to 26, so the floor dives in and out of the bar. Heights are 25 apart and
    // move by at most 12, which keeps them rising by at least 1, and the outermost ones, at 88 or
    // more, lie beyond the ends of the bar at 80.
    for (int i = -4; i <= 4; ++i) floor.AddPoint({any(0.4, 1.3) * kRadius, i * 25 + any(-12, 12)});
    // With two neighbouring heights swapped, the profile runs back for a piece, and some heights
    // have more than one radius.
    if (seed % 4 == 3) std::swap(floor.GetPoints()[3].y, floor.GetPoints()[4].y);  // a hook
    // A profile that runs the other way must tell inside from outside just as well.
    if (seed % 2) std::ranges::reverse(floor.GetPoints());
    krRotarySliceNoToolParams params;
    params.SetMeshToBeSliced(MakeBar(sides, kRadius, kHalfLength));
    params.SetFloorContour(misc::MakeAutoPointer<Profile>(floor));
    params.SetRotaryAxisDirection({0, 0, 1});
    krRotarySliceNoToolCalculator calculator;
    calculator.SetInputParams(params);
    calculator.Calculate();
    ASSERT_EQ(calculator.GetResult()->Layers.size(), 1u);
    const auto& layer = calculator.GetResult()->Layers[0];
    for (int k = 0; k < 500; ++k) {
      const double u = any(-kPi, kPi), v = any(0, layer.Contour.back().Parametric);
      // Finds the first contour point beyond v. As v stays below the last Parametric there is such
      // a point, and the one before it begins the piece on which the place, a radius and a height,
      // is interpolated.
      const auto next = std::ranges::upper_bound(layer.Contour, v, {}, &Result::ContourPoint::Parametric);
      const auto &a = *std::prev(next), &b = *next;
      const auto place =
          a.Location + (b.Location - a.Location) * ((v - a.Parametric) / (b.Parametric - a.Parametric));
      // The angle from the middle of the nearest flat: corners lie at multiples of 2 * pi / sides,
      // and the middles half a step further.
      const double toEdge = std::remainder(u - kPi / sides, 2 * kPi / sides);
      // The depth below the surface, negative outside. With six sides, a place at radius 10 and
      // height 0 that faces the middle of a flat gives min(80, 17.32 - 10) = 7.32.
      const double depth = std::min(kHalfLength - std::abs(place.y),
                                    kRadius * std::cos(kPi / sides) - place.x * std::cos(toEdge));
      // The lines follow the true curve with a small deviation, so places this near to the surface
      // could fall on either side.
      if (std::abs(depth) < 0.05) continue;
      int cuts = 0;
      for (const Result::Cut& cut : layer.Cuts) {
        // Starting from the last point adds the piece that closes the line.
        const CutPoint* last = &cut.Points.back();
        for (const CutPoint& point : cut.Points) {
          const double way = std::remainder(point.u - last->u, 2 * kPi);
          // Counts the pieces that pass the angle u at a greater v. The range 0 <= part < 1 takes
          // a point shared by two pieces once. A piece along v has a way of 0, and the division
          // then gives infinity or no number, which fails the range, so it is not counted.
          const double part = std::remainder(u - last->u, 2 * kPi) / way;
          cuts += part >= 0 && part < 1 && last->v + (point.v - last->v) * part > v;
          last = &point;
        }
      }
      EXPECT_EQ(cuts % 2 == 1, depth > 0) << u << ' ' << v << ' ' << depth;
    }
  }
}

TEST(RotarySliceNoTool, TheFloorMayBeAMesh) {
  krRotarySliceNoToolParams params = GetTorusJob();
  std::vector<cadcam::krTPoint3d<double>> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  // A tube of 400 sides without ends. Its flats lie 0.0006 inside the radius of 20, far less than
  // the 0.01 allowed below.
  for (uint32_t i = 0; i < 400; ++i) {
    for (const double z : {-20.0, 20.0})
      points.push_back({20 * std::cos(i * kPi / 200), 20 * std::sin(i * kPi / 200), z});
    const uint32_t a = 2 * i, b = 2 * ((i + 1) % 400);
    triangles.push_back({a, b, b + 1});
    triangles.push_back({a, b + 1, a + 1});
  }
  params.SetFloorMesh(misc::MakeAutoPointer<Mesh>(points, triangles, measures::krUnitsFactory::Metric));
  // The job comes with a contour, which has to go so that the floor is taken from the mesh.
  params.SetFloorContour({});
  krRotarySliceNoToolCalculator calculator;
  calculator.SetInputParams(params);
  calculator.Calculate();
  ASSERT_EQ(calculator.GetResult()->Layers.size(), 4u);
  EXPECT_NEAR(std::hypot(calculator.GetResult()->Layers[0].Cuts[0].Points[0].position.x,
                         calculator.GetResult()->Layers[0].Cuts[0].Points[0].position.y),
              27, 0.01);
}

TEST(RotarySliceNoTool, SaysWhatIsMissing) {
  const struct {
    void (*change)(krRotarySliceNoToolParams&);
    const wchar_t* reason;
  } cases[] = {
      {[](auto& params) { params.SetMeshToBeSliced({}); }, L"No slicing possible without MeshToBeSliced"},
      {[](auto& params) { params.SetRotaryAxisDirection({}); },
       L"No slicing possible without rotation axis direction"},
      {[](auto& params) { params.SetTolerance(-1e-9); }, L"Tolerance must be positive"},
      {[](auto& params) { params.SetFloorContour({}); },
       L"No FloorContour nor FloorMesh was given. No slicing possible without contour"},
      {[](auto& params) { params.SetFloorMesh(params.GetMeshToBeSliced()), params.SetFloorContour({}); },
       L"Contour could not be extracted from floor mesh"},
      // All corners of a cube lie as far from the axis.
      {[](auto& params) {
         params.SetFloorMesh(misc::MakeAutoPointer<Mesh>(
             cadcam::test::MakeBox({40, 40, 40}, measures::krUnitsFactory::Metric)));
         params.SetFloorContour({});
         params.SetRotaryAxisBasePoint({20, 20, 0});
       },
       L"Contour could not be extracted from floor mesh"},
      {[](auto& params) { params.SetFloorContour(misc::MakeAutoPointer<Profile>(Profile{{1, 1}})); },
       L"No slicing possible without valid contour"},
      {[](auto& params) { params.SetFloorOffsetStep(1e-7); }, L"FloorOffsetStep gives too many layers"},
  };
  // Each row changes a job that works otherwise, so the message can be traced to that change. In
  // the last row, steps of 1e-7 from the offset 7 to the outer edge of the torus at 35 would make
  // 280 million layers.
  for (const auto& row : cases) {
    krRotarySliceNoToolParams params = GetTorusJob();
    row.change(params);
    krRotarySliceNoToolCalculator calculator;
    calculator.SetInputParams(params);
    EXPECT_EQ(misc::GetException([&] { calculator.Calculate(); }).GetMessage(),
              misc::krstring(L"meshtools::krRotarySliceNoToolCalculatorImpl::Calculate: ") + row.reason);
  }
}

TEST(RotarySliceNoTool, AUserBreakEndsQuietlyWithoutAResult) {
  struct Handler : interact::krUpdateHandlerGeneric {
    bool IsAbortRequested() override { return true; }
  } handler;
  krRotarySliceNoToolCalculator calculator;
  calculator.SetInputParams(GetTorusJob());
  // The first run leaves a result behind, so the check below shows that a broken run takes the old
  // one away. The break raises no exception.
  calculator.Calculate();
  calculator.Calculate(handler);
  EXPECT_FALSE(calculator.GetResult());
}

// A square in the plane of u and v, on a cylinder of radius 1.
CutLine MakeSquare(double u, double v, double halfSize, bool isClockwise) {
  CutLine line;
  // Five points, the last like the first. With u to the right and v upwards they run
  // anticlockwise, and on a radius of 1 the angle equals the length of the arc.
  for (const auto& [du, dv] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}, {-1, -1}}) {
    const double angle = u + du * halfSize, height = v + dv * halfSize;
    line.push_back({{std::cos(angle), std::sin(angle), height}, {1, 0, 0}});
  }
  line.back() = line.front();
  if (isClockwise) std::reverse(line.begin(), line.end());
  return line;
}

TEST(RotarySliceNoTool, ClosedCutsFindTheirParentsAcrossTheSeam) {
  const Profile profile{{1, 0}, {1, 10}};
  const cadcam::krTCylCoordSpace<double> space({}, {0, 0, 1}, {1, 0, 0});
  // The seam is at u = pi. The first square spans pi - 1.05 to pi + 0.95 and the third pi - 0.5 to
  // pi + 0.5, so both cross it, while the second, from pi + 0.2 to pi + 0.4, lies wholly beyond
  // it.
  const auto layer = krRotarySliceNoToolResultConverter::Convert(
      profile, space,
      {MakeSquare(kPi - 0.05, 5, 1, false), MakeSquare(kPi + 0.3, 5, 0.1, true),
       MakeSquare(kPi, 5, 0.5, true), MakeSquare(0, 5, 0.3, false)});
  // The second square lies in the third and in the first, and its parent is the nearer one, index
  // 2. The type follows the direction and not the depth of nesting: both clockwise squares are
  // ClosedInside, although one lies within the other.
  const struct {
    CutType type;
    std::optional<uint64_t> parent;
  } expected[] = {{CutType::ClosedOutside, {}},
                  {CutType::ClosedInside, 2},
                  {CutType::ClosedInside, 0},
                  {CutType::ClosedOutside, {}}};
  ASSERT_EQ(layer.Cuts.size(), 4u);
  for (size_t i = 0; i < 4; ++i) {
    SCOPED_TRACE(i);
    EXPECT_EQ(layer.Cuts[i].Type, expected[i].type);
    EXPECT_EQ(layer.Cuts[i].Parent, expected[i].parent);
    // The repeated end point is dropped.
    EXPECT_EQ(layer.Cuts[i].Points.size(), 4u);
  }
}

TEST(RotarySliceNoTool, CutsKeepTheirTypeFarAlongTheProfile) {
  const Profile profile{{1, 0}, {1, 400}};
  const cadcam::krTCylCoordSpace<double> space({}, {0, 0, 1}, {1, 0, 0});
  for (const bool isClockwise : {false, true}) {
    std::vector<CutLine> lines;
    // Four squares apart from each other, each starting at another corner. Neither the start nor a
    // v of 200, large against a width of 0.2, may change the type.
    for (int start = 0; start < 4; ++start) {
      CutLine& line = lines.emplace_back(MakeSquare(start, 200, 0.1, isClockwise));
      // The repeated end point stays out of the rotation, and the next line closes the square at
      // its new start.
      std::rotate(line.begin(), line.begin() + start, line.end() - 1);
      line.back() = line.front();
    }
    for (const Result::Cut& cut : krRotarySliceNoToolResultConverter::Convert(profile, space, lines).Cuts)
      EXPECT_EQ(cut.Type, isClockwise ? CutType::ClosedInside : CutType::ClosedOutside);
  }
}

class RotarySliceFiles : public testing::Test, protected ScratchFolder {};

TEST_F(RotarySliceFiles, BinaryFilesGiveBackJobAndResult) {
  using Calculator = krRotarySliceNoToolCalculator;
  krRotarySliceNoToolParams params = GetTorusJob();
  // One mesh in two roles. Reading must give back one shared mesh and not two equal copies, which
  // the comparison of pointers below checks.
  params.SetFloorMesh(params.GetMeshToBeSliced());
  Calculator calculator;
  calculator.SetInputParams(params);
  calculator.Calculate();

  krRotarySliceNoToolParams read;
  Calculator::Result result;
  Calculator::SerializeBinary(Path("whole"), params, calculator.GetResult(), true);
  Calculator::DeserializeBinary(Path("whole"), read, result);
  EXPECT_TRUE(read == params);
  EXPECT_EQ(read.GetFloorMesh().Get(), read.GetMeshToBeSliced().Get());
  ASSERT_EQ(result->Layers.size(), 4u);
  const auto &layer = result->Layers[2], &source = calculator.GetResult()->Layers[2];
  EXPECT_EQ(layer.OffsetBlendValue, source.OffsetBlendValue);
  EXPECT_EQ(layer.Contour.back().Location, source.Contour.back().Location);
  EXPECT_EQ(layer.Cuts[1].Type, source.Cuts[1].Type);
  EXPECT_EQ(layer.Cuts[1].Partner, source.Cuts[1].Partner);
  EXPECT_FALSE(layer.Cuts[1].Parent);
  EXPECT_EQ(layer.Cuts[1].Points.back().v, source.Cuts[1].Points.back().v);
  EXPECT_EQ(layer.Cuts[1].Points.back().normal, source.Cuts[1].Points.back().normal);

  // With false as the last argument, the mesh to be sliced does not come back, and the one read
  // before is gone too. The contour is kept.
  Calculator::SerializeBinary(Path("small"), params, {}, false);
  Calculator::DeserializeBinary(Path("small"), read, result);
  EXPECT_FALSE(result);
  EXPECT_FALSE(read.GetMeshToBeSliced());
  EXPECT_EQ(read.GetFloorContour()->GetPoints(), params.GetFloorContour()->GetPoints());

  // A file that ends early, or is another one, changes nothing.
  const std::string whole = Stored("whole");
  // One missing byte is enough to fail. After the small file there is neither a mesh nor a result
  // in the variables, so anything taken over from the nearly complete file would show.
  Store("short", whole.substr(0, whole.size() - 1));
  Store("other", "other" + whole);
  EXPECT_THROW(Calculator::DeserializeBinary(Path("short"), read, result), misc::krException);
  EXPECT_EQ(misc::GetException([&] { Calculator::DeserializeBinary(Path("other"), read); }).GetMessage(),
            L"meshtools::krRotarySliceNoToolParams::Deserialize: Serialization error");
  EXPECT_FALSE(result);
  EXPECT_FALSE(read.GetMeshToBeSliced());
}

TEST_F(RotarySliceFiles, XmlFilesGiveBackJobAndResult) {
  krRotarySliceNoToolParams params = GetTorusJob();
  params.SetFloorMesh(
      misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(8, 5, 0.1, 1.0 / 3)));  // numbers without an end
  // Above 2^53 doubles lie 2 apart, and this last number needs 17 digits to come back as the same
  // double. The comparison after reading is for equality, so the text must not lose a single bit.
  params.SetRotaryAxisBasePoint({1e-300, -0.1, 12345678901234567.0});
  krRotarySliceNoToolCalculator calculator;
  // The result comes from the plain torus job and not from params; the two need not belong
  // together to be written.
  calculator.SetInputParams(GetTorusJob());
  calculator.Calculate();
  namespace Serializer = krRotarySliceNoToolSerializer;
  Serializer::Serialize(Path("job.xml"), params, calculator.GetResult());

  krRotarySliceNoToolParams read;
  Serializer::Result result;
  Serializer::Deserialize(Path("job.xml"), read, result);
  EXPECT_TRUE(read == params);
  ASSERT_EQ(result->Layers.size(), 4u);
  for (size_t i = 0; i < 4; ++i) {
    const auto &layer = result->Layers[i], &source = calculator.GetResult()->Layers[i];
    EXPECT_EQ(layer.OffsetBlendValue, source.OffsetBlendValue);
    EXPECT_EQ(layer.Contour.back().Parametric, source.Contour.back().Parametric);
    ASSERT_EQ(layer.Cuts.size(), source.Cuts.size());
    EXPECT_EQ(layer.Cuts[0].Type, source.Cuts[0].Type);
    EXPECT_EQ(layer.Cuts[0].Partner, source.Cuts[0].Partner);
    ASSERT_EQ(layer.Cuts[0].Points.size(), source.Cuts[0].Points.size());
    EXPECT_EQ(layer.Cuts[0].Points.back().position, source.Cuts[0].Points.back().position);
    EXPECT_EQ(layer.Cuts[0].Points.back().normal, source.Cuts[0].Points.back().normal);
  }

  // As another program saves it: with comments, and with plain text.
  std::string text = Stored("job.xml");
  const auto replaceAll = [&](std::string_view from, std::string_view to) {
    // The search goes on behind the inserted text, so what was put in is not searched again.
    for (size_t at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
      text.replace(at, from.size(), to);
  };
  replaceAll("<![CDATA[", "<!-- part -->");
  replaceAll("]]>", "");
  Store("saved.xml", text);
  krRotarySliceNoToolParams readAgain;
  Serializer::Deserialize(Path("saved.xml"), readAgain, result);
  EXPECT_TRUE(readAgain == params);

  // Whoever wrote the file: what is missing stays, and what is wrong changes nothing.
  const struct {
    const char* content;
    const wchar_t* message;  // none for good files
  } cases[] = {
      {"<Tolerance value=' 5 '/>", L"no exception"},
      {"<ShroudMesh/><MeshToBeSliced>solid ascii endsolid</MeshToBeSliced>", L"no exception"},
      {"<Tolerance value='7'/><FloorMesh>solid ascii, facet normal 0 0 1, endsolid</FloorMesh>",
       L"::Load: no triangles in the text of FloorMesh"},
      {"<Tolerance value='7'/><Result/>", L"::Load: No such node (Layers)"},
      {"<Tolerance value='7'/><FirstFloorOffset value='x'/>",
       L"::Load: conversion of data to type double failed: x"},
      {"<Tolerance value='7'/><Units value='Mile'/>", L"::ReadUnits: Unknown units"},
      {"<Result><Layers><L><Cuts><C><Type value='Odd'/></C></Cuts></L></Layers></Result>",
       L"::ReadResult: Unknown type"},
  };
  // The rows share read and result, so their order counts: the first sets the tolerance to 5, with
  // blanks around the number, and the failing rows that carry a 7 must leave that 5 alone. The
  // floor mesh and the four layers stay from the file read before.
  for (const auto& row : cases) {
    Store("other.xml", std::string("<krRotarySliceNoTool>") + row.content + "</krRotarySliceNoTool>");
    const misc::krstring message =
        misc::GetException([&] { Serializer::Deserialize(Path("other.xml"), read, result); }).GetMessage();
    // Comparing the ends leaves open which names stand in front of the message.
    EXPECT_TRUE(message.Wide().ends_with(row.message)) << misc::ToNarrowString(message);
    EXPECT_EQ(read.GetTolerance(), 5);
    EXPECT_EQ(result->Layers.size(), 4u);
    EXPECT_TRUE(read.GetFloorMesh());
  }
  EXPECT_THROW(Serializer::Serialize(Path("missing/job.xml"), params, {}), misc::krException);

  // The library's own settings come along where they are asked for.
  krRotarySliceNoToolPrivateParams settings(params), readSettings;
  settings.IgnoreCutDirection = true;
  settings.ShroudMesh = params.GetFloorMesh();
  settings.ShroudContour = misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>(
      std::vector<cadcam::krTPoint2d<double>>{{1, 0.1}, {2, 3}});
  settings.ShroudOffset = -0.1;
  settings.NumberSlicingSteps = 7;
  Serializer::Serialize(Path("own.xml"), settings, {});
  Serializer::Deserialize(Path("own.xml"), readSettings, result);
  EXPECT_TRUE(readSettings == settings);
  EXPECT_TRUE(readSettings.IgnoreCutDirection);
  EXPECT_EQ(readSettings.ShroudMesh->GetNumberOfTriangles(), settings.ShroudMesh->GetNumberOfTriangles());
  EXPECT_EQ(readSettings.ShroudContour->GetPoints(), settings.ShroudContour->GetPoints());
  EXPECT_EQ(readSettings.ShroudOffset, -0.1);
  EXPECT_EQ(readSettings.NumberSlicingSteps, 7);
  // The plain parameters can be read from the same file; the additional settings in it do not
  // disturb them.
  Serializer::Deserialize(Path("own.xml"), read, result);
  EXPECT_TRUE(read == params);
}

}  // namespace
}  // namespace meshtools
