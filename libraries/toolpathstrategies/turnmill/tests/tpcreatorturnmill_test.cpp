// Whole turn-mill jobs, from the meshes to the toolpath.
#include "toolpathstrategies/turnmill/tpcreatorturnmill.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>

#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "cadcam/toolshape/tests/makebyoutline.h"
#include "engine/cuts/tests/calculation.h"
#include "examples/cutcheck.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "misc/tests/getexception.h"
#include "nurbs/surfaces/krcurvent.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krlinkparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "platform/os/messagebox.h"
#include "platform/os/tests/warnings.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Place = cadcam::krTPoint2d<double>;  // along the axis, and away from it

// The profile starts and ends on the axis, so the revolved shaft is closed by its end faces. The
// groove reaches from x = 40 to 70. A mill 10 wide that leaves 0.5 on the walls can therefore have
// its centre between 40 + 5 + 0.5 = 45.5 and 70 - 5 - 0.5 = 64.5, the numbers that many
// expectations below use.
const std::vector<Place> kProfile{{0, 0},   {0, 21},  {40, 21},  {40, 12},
                                  {70, 12}, {70, 21}, {100, 21}, {100, 0}};

// A shaft of radius 21 along x with a groove of radius 12, and a mill 10 wide.
struct Job : krTestCalculation {
  // Base has to be set before the body runs, since MakeShaft revolves the profile around an axis
  // through it. Tests take these settings as their start and change single ones before they call
  // Calculate.
  explicit Job(const Point& base = {}) : base(base) {
    geoSet.RotaryMachiningGeos.WallSurfaces =
        misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>(1,
                                                                                         MakeShaft(kProfile));
    tool = misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions());

    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmTurnMillingBased);
    methods.GetTurnMillingBasedTpCalcParams().SetPartType(
        krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
    methods.GetTriangleMeshBasedTpCalcParams().SetRampAngle(3);
    // GetPlace takes x as the way along the axis, so this direction must stay as it is.
    GetRotary().SetRotationAxisDirection({1, 0, 0});
    GetRotary().SetRotationAxisBasePoint(base);
    GetRotary().SetWallSurfacesStockToLeave(0.5);
    // Levels are counted from the axis, so a step of 2 gives 14, 16, 18 and 20 in the groove.
    // Level 12 lies below 12.5, the floor with its stock to leave, and has no cut.
    GetRotary().GetMachiningAreaRoughingParams().SetDepthStep(2);
    params.SetMachiningAreaMode(kr5axParams::machiningAreaMode::MachByRegions);
    params.SetMaxStepoverDistance(4);
    params.SetCutTolerance(0.01);
  }

  // Takes the profile relative to base and gives a metric mesh. A job in inches is therefore built
  // in mm first and converted by ChangeToInches afterwards.
  misc::krAutoPointer<cadcam::krTMesh<double>> MakeShaft(const std::vector<Place>& profile) const {
    return meshtools::RevolveProfileAroundAxis(cadcam::kr2dPolyLine<double>(profile), {1, 0, 0}, base, 0.001,
                                               measures::krUnitsFactory::Metric);
  }
  krRotaryMachiningBasedTpCalcParams& GetRotary() {
    return params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  }
  void SetStockType(krCollCtrlOpStockParams::StockType type) {
    params.GetCollCtrlOpStockParams().SetStockType(type);
  }
  // Call it last, once tool, meshes and lengths are set in mm, because it converts what is there
  // at that moment. In each list of meshes it converts the first one. Curves and base keep their
  // numbers, so it suits jobs with meshes whose base is the origin.
  void ChangeToInches() {
    constexpr auto kInch = measures::krUnitsFactory::Inch;
    params.ChangeUnits(kInch);
    tool->ChangeUnits(kInch);
    for (const kr5axMeshes& meshes : {geoSet.RotaryMachiningGeos.WallSurfaces, geoSet.StockDefinition})
      if (meshes) meshes->front()->ChangeUnits(kInch);
    onTheFlyData = krOnTheFly5axData(kInch);
  }
  // The switches replace those of the call before, so a job can be calculated again with others.
  // The call below needs the name of the base class, since this method hides the one it inherits.
  cadcam::krToolPath Calculate(const wchar_t* switches) {
    params.SetResearchProjectSettings(switches);
    return krTestCalculation::Calculate(GetTPCreatorFactoryTurnMill());
  }
  // Needs a finished Calculate on the same job, since the stock mesh is read from onTheFlyData.
  // The tool is described here once more by fixed numbers in mm and doesn't follow the member
  // tool, so the check fits jobs that keep the default mill.
  cutcheck::Report Check(const cadcam::krToolPath& path) const {
    const auto& part = *geoSet.RotaryMachiningGeos.WallSurfaces->front();
    return cutcheck::Check(
        part, *onTheFlyData.GetStockMesh(),
        cutcheck::MakeTool(
            {.diameter = 10, .fluteLength = 20, .shankLength = 40, .holderLength = 90, .holderDiameter = 30}),
        cutcheck::GetPositions(path), {.spacing = 1.5});
  }
  // Leaves out the angle round the axis, so that positions on all sides of the part can be
  // compared with a flat profile. With base (7, -3, -20) the position (52.5, -3, 0) has the offset
  // (45.5, 0, 20) and becomes the place (45.5, 20).
  Place GetPlace(const cadcam::krCNCMove& move) const {
    const Point offset = move.GetPosition() - base;
    return {offset.x, std::hypot(offset.y, offset.z)};
  }

  const Point base;
};

// In a plane through the axis x.
kr5axCurve MakeCurve(const std::vector<Place>& places) {
  std::vector<Point> points;
  // A curve of degree 1 needs two knots more than it has points, so the first and the last knot
  // stand twice. Three places give 0, 0, 1, 2, 2.
  std::vector<double> knots{0};
  for (const Place& place : places) {
    knots.push_back(static_cast<double>(points.size()));
    // As 0.36 + 0.64 = 1, the point keeps its distance from the axis, while neither y nor z alone
    // equals it. Code that took one of them for the radius would get a wrong profile.
    points.emplace_back(place.x, 0.6 * place.y, 0.8 * place.y);
  }
  knots.push_back(knots.back());
  return misc::MakeAutoPointer<krCurvEnt>(
      krCurveInt(points, std::vector<double>(points.size(), 1), 1, knots));
}

// Where cuts start and end.
std::vector<Place> GetCutEnds(const Job& job, const cadcam::krToolPath& path) {
  // The result holds pairs: an even index is the start of a cut and the next one its end. GetBites
  // picks its cuts by the same rule, so change both together.
  std::vector<Place> ends;
  const auto& slice = *path.GetChildren().front()->GetChildren().front();
  for (const auto& section : slice.GetChildren()) {
    const auto moves = section->GetChildren().front();
    // Both ends are dereferenced, so a section must have at least one move.
    const Place start = job.GetPlace(**moves->begin()), end = job.GetPlace(**std::prev(moves->end()));
    // Besides links this drops sections that end more than 0.01 nearer to the axis than they
    // start, which are ways down into the material. One from radius 20 to 18 is dropped, a level
    // one at 18 stays.
    if (section->GetKind() == cadcam::krTPSectionKind::Link || start.y > end.y + 0.01) continue;
    ends.push_back(start);
    ends.push_back(end);
  }
  return ends;
}

// The sizes are compared first, since the loop reads both lists by the same index. A failing
// ASSERT leaves just this function, and the test that called it goes on.
void ExpectCorners(const std::vector<Place>& places, const std::vector<Place>& corners, double tolerance) {
  ASSERT_EQ(places.size(), corners.size());
  for (size_t i = 0; i < corners.size(); ++i)
    EXPECT_NEAR((places[i] - corners[i]).Length(), 0, tolerance) << places[i].x << ", " << places[i].y;
}

}  // namespace

// With this switch the moves follow the part's own outline, without the tool's width and without
// the stock to leave: the radii are 21 and 12, not 21.5 and 12.5.
TEST(TPCreatorTurnMill, WritesTheProfileOfThePart) {
  Job job;
  std::vector<Place> places;
  for (const auto& move : job.Calculate(L"turnMillTopPolylineOutput=true")) {
    places.push_back(job.GetPlace(*move));
    const Point axis(move->GetToolOrientation());
    EXPECT_NEAR(axis.x, 0, 1e-12);
    // The orientation has no share along x, so its product with the position is the distance from
    // the axis only if the tool points straight outwards there. It uses the position itself, which
    // works because base is the origin.
    EXPECT_NEAR(axis.Dot(move->GetPosition()), places.back().y, 1e-9) << "tools stand on the part";
  }
  // Six of the eight points of kProfile. The two on the axis aren't part of the path.
  ExpectCorners(places, {{0, 21}, {40, 21}, {40, 12}, {70, 12}, {70, 21}, {100, 21}}, 0.01);
}

// From a CAD file each face of it is a mesh. Joined one after the other, they take longer than all the rest.
TEST(TPCreatorTurnMill, JoinsManyMeshesOfTheStockAtOnce) {
  using Mesh = cadcam::krTMesh<double>;
  using Clock = std::chrono::steady_clock;
  Job job;
  job.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
  std::vector<misc::krAutoPointer<Mesh>> discs;
  // Gives 200 discs that touch at their faces. Multiples of 0.5 are exact in binary, so the loop
  // doesn't gain or lose one by rounding.
  constexpr double kWidth = 0.5;
  for (double x = 0; x < 100; x += kWidth)
    discs.push_back(job.MakeShaft({{x, 0}, {x, 30}, {x + kWidth, 30}, {x + kWidth, 0}}));
  job.geoSet.StockDefinition = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<Mesh>>>(discs);

  // The limit is relative, so it holds on slow and fast machines: if joining the discs one by one
  // takes 400 ms, the whole calculation has to be done in 200 ms. Nothing else should be put
  // between the three readings of the clock.
  const Clock::time_point start = Clock::now();
  job.Calculate(L"turnMillTopPolylineOutput=true");
  const Clock::time_point middle = Clock::now();
  Mesh joined(measures::krUnitsFactory::Metric);
  for (const auto& disc : discs) joined.Merge(*disc);
  EXPECT_LT(middle - start, (Clock::now() - middle) / 2);
  // Points and triangles must also come in the same order as from merging one by one, not just
  // describe the same shape.
  EXPECT_EQ(joined.GetPoints(), job.onTheFlyData.GetStockMesh()->GetPoints());
  EXPECT_EQ(joined.GetTriangles(), job.onTheFlyData.GetStockMesh()->GetTriangles());
}

// The stock to leave lies between the part and the tool, whatever the tool's shape.
TEST(TPCreatorTurnMill, FindsWhereTheToolTouchesThePart) {
  for (const bool isBall : {false, true}) {
    SCOPED_TRACE(isBall);
    Job job;
    if (isBall) job.tool = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions());
    // Where the flat tool would touch, or the ball's centre would lie on the part.
    const std::vector<Place> touching =
        isBall ? kProfile : std::vector<Place>{{-5, 0},  {-5, 21}, {45, 21},  {45, 12},
                                               {65, 12}, {65, 21}, {105, 21}, {105, 0}};
    // Positions are those of the tool's tip. The outline for the flat mill is the part widened by
    // half the mill, 5 on each side: the end faces move from 0 and 100 to -5 and 105, and the
    // groove shrinks to 45 to 65.
    std::vector<Place> places;
    for (const auto& move : job.Calculate(L"turnMillOnlySlicerOutput=true")) {
      places.push_back(job.GetPlace(*move));
      if (places.back().y < 1) continue;  // rays end at the axis
      // The centre of the ball lies its radius of 5 farther out than the tip. It keeps 5 + 0.5 =
      // 5.5 from the part itself, while the flat mill's tip keeps 0.5 from the widened outline.
      const Place place = places.back() + Place(0, isBall ? 5 : 0);
      double distance = 1e308;
      for (size_t i = 1; i < touching.size(); ++i)
        distance = std::min(
            distance, cadcam::kr2dPolyLineUtils::DistanceToSegment(place, touching[i - 1], touching[i]));
      EXPECT_NEAR(distance, isBall ? 5.5 : 0.5, 0.01) << place.x << ", " << place.y;
    }
    // Without enough places the checks in the loop above would say little. The next line wants a
    // closed outline.
    ASSERT_GT(places.size(), 50);
    EXPECT_EQ(places.front(), places.back());
    // Both tools give the same box. Sideways it is 5 + 0.5 beyond the end faces. On top the flat
    // mill stands at 21 + 0.5, and the ball's tip at 21 + 5.5 - 5, which is 21.5 too.
    const auto box = cadcam::kr2dPolyLine<double>(places).GetBoundingBox();
    EXPECT_NEAR(box.min.x, -5.5, 0.01);
    EXPECT_NEAR(box.max.x, 105.5, 0.01);
    EXPECT_NEAR(box.max.y, 21.5, 0.01);
  }
}

// Of a mill with a flat end, also half way between two positions.
TEST(TPCreatorTurnMill, FinishingKeepsTheTolerance) {
  // The radius swings between 16 and 20. Clamping keeps the radius of the end for x outside the
  // shaft, which the samples under the mill reach when it stands near an end.
  const auto getRadius = [](double x) { return 18 + 2 * std::sin(std::clamp(x, 0.0, 100.0) / 8); };
  Job job;
  std::vector<Place> wave{{0, 0}};
  for (double x = 0; x <= 100; x += 0.25) wave.emplace_back(x, getRadius(x));
  wave.emplace_back(100, 0);
  *job.geoSet.RotaryMachiningGeos.WallSurfaces = {job.MakeShaft(wave)};
  // With nothing left on the part, the depth below its surface can be compared with the tolerance
  // directly.
  job.GetRotary().SetWallSurfacesStockToLeave(0);
  const auto positions = cutcheck::GetPositions(job.Calculate(L"turnMillDoFinishing=true"));
  ASSERT_GT(positions.size(), 1000);
  double deepest = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    // The mean of two positions at different angles lies nearer to the axis than both. At radius
    // 18 and 3 degrees apart it is lower by 18 * (1 - cos 1.5°), about 0.006, which already uses
    // up more than half of the tolerance of 0.01.
    const Point middle = (positions[i - 1].tip + positions[i].tip) / 2;
    double highest = 0;  // place of the part below the mill
    // A flat end rests on the highest place under its whole width, not on the one below its
    // centre. On a slope that place lies at the mill's edge.
    for (double x = -5; x <= 5; x += 0.1) highest = std::max(highest, getRadius(middle.x + x));
    // Positive where the mill stands below that place. Starting from 0, deepest records cuts into
    // the part and ignores places where material remains.
    deepest = std::max(deepest, highest - std::hypot(middle.y, middle.z));
  }
  EXPECT_LT(deepest, 0.01);
  EXPECT_LT(positions.size(), 23000);  // each piece of the profile is one more cut
}

// With and without a way to the coordinate origin: the path moves with the part.
TEST(TPCreatorTurnMill, ClearsTheGroove) {
  // The second base is off the origin in all three coordinates. The expected places stay the same,
  // because GetPlace takes the base off again.
  for (const Point& base : {Point(), Point(7, -3, -20)}) {
    Job job(base);
    const cadcam::krToolPath path = job.Calculate(L"turnMillPreventExitChattering=false");
    // The four levels run back and forth, so the end of one cut and the start of the next have the
    // same x. Level 22 would lie outside the shaft's radius of 21, and level 12 below the 12.5 at
    // which the stock to leave begins.
    ExpectCorners(
        GetCutEnds(job, path),
        {{45.5, 20}, {64.5, 20}, {64.5, 18}, {45.5, 18}, {45.5, 16}, {64.5, 16}, {64.5, 14}, {45.5, 14}},
        0.01);

    // A bite may be as deep as the depth step of 2, with 0.05 for rounding. Links must not cut,
    // and neither shank nor holder may touch anything.
    const cutcheck::Report report = job.Check(path);
    EXPECT_LT(report.gouge.length, 0.01);
    EXPECT_LT(report.bite.length, 2.05);
    EXPECT_LT(report.linkCut.length, 0.01);
    EXPECT_EQ(report.shank.length, 0);
    EXPECT_EQ(report.holder.length, 0);
    for (const auto& needle : report.needles) {
      const double radius = std::hypot(needle.base.y - base.y, needle.base.z - base.z);
      // Picks needles that stand on the groove's floor between x = 41 and 69. That keeps 1 away
      // from the walls, where 0.5 is left on purpose. On the floor the last level, 14, leaves 14 -
      // 12 = 2.
      if (radius < 12.1 && std::abs(needle.base.x - base.x - 55) < 14) {
        EXPECT_NEAR(needle.GetLeft(), 2, 0.02);
      }
    }
  }
}

// The rounder a mill's end is, the nearer it gets to walls, also if the mill is given by its outline.
TEST(TPCreatorTurnMill, CutsByTheShapeOfTheMill) {
  const auto size = cadcam::test::MakeDimensions();
  // For a mill 10 wide a corner of 0 is a flat end and one of 5 a full ball, so both extremes and
  // a shape between them are covered.
  for (const double corner : {0.0, 2.0, 5.0}) {
    const cadcam::krBullMill mill(size, corner);
    // Both jobs get the same shape, one as a typed mill and one as a bare outline. They are
    // compared with each other, not with fixed numbers.
    Job typed, drawn;
    typed.tool = mill.Clone();
    drawn.tool = cadcam::test::MakeByOutline(mill).Clone();
    const std::vector<Place> ends = GetCutEnds(typed, typed.Calculate(L""));
    ExpectCorners(GetCutEnds(drawn, drawn.Calculate(L"")), ends, 0.001);
  }
}

// The part and its stock as profiles in a plane through the axis; the same path as from meshes.
TEST(TPCreatorTurnMill, TurnsProfileCurves) {
  const auto makeProfile = [](const std::vector<Place>& places) {
    return misc::MakeAutoPointer<std::vector<kr5axCurve>>(1, MakeCurve(places));
  };
  Job meshes, curves;
  const cadcam::krToolPath expected = meshes.Calculate(L"");
  curves.params.GetTpCalculationMethodsParams().GetTurnMillingBasedTpCalcParams().SetPartType(
      krTurnMillingBasedTpCalcParams::PD_PartType::PdPtTurnProfile);
  curves.SetStockType(krCollCtrlOpStockParams::StockType::St2dContainment);
  curves.geoSet.DriveCurves = makeProfile(kProfile);
  // An open line at the shaft's radius is enough for the stock, without end faces.
  curves.geoSet.Stock2dContainment = makeProfile({{0, 21}, {100, 21}});
  const cadcam::krToolPath path = curves.Calculate(L"");
  // The loop below watches the end of one path only, so equal counts keep the other iterator in
  // range.
  ASSERT_EQ(path.GetMovesCount(), expected.GetMovesCount());
  for (auto move = path.begin(), other = expected.begin(); move != path.end(); ++move, ++other)
    ASSERT_NEAR(((*move)->GetPosition() - (*other)->GetPosition()).Length(), 0, 0.01);

  // Gives an empty string if nothing is thrown, so a missing error shows up as a wrong text rather
  // than ending the test.
  const auto getMessage = [&] {
    try {
      curves.Calculate(L"");
    } catch (const misc::krException& exception) {
      return misc::ToNarrowString(exception.GetMessage());
    }
    return std::string();
  };
  // None of these encloses a volume when turned: a line on the axis, one so near to it that it
  // counts as lying on it, and a single upright line, which gives a disc without thickness.
  for (const std::vector<Place>& empty :
       {std::vector<Place>{{0, 0}, {100, 0}}, {{0, 1e-8}, {100, 0}}, {{50, 0}, {50, 20}}}) {
    // From the second round on, the stock is still the empty one of the round before. The message
    // about the part is expected all the same, so the part has to be examined before the stock.
    curves.geoSet.DriveCurves = makeProfile(empty);
    EXPECT_EQ(getMessage(), "Error: Part volume is zero - please check the part input curve!");
    // The part must be whole again, or its error would hide that of the stock.
    curves.geoSet.DriveCurves = makeProfile(kProfile);
    curves.geoSet.Stock2dContainment = makeProfile(empty);
    EXPECT_EQ(getMessage(), "Error: Stock volume is zero - please check the stock input curve!");
  }
}

// Drawings round each curve's ends to 4 decimals, and hold the curves in any order, also the centre line.
TEST(TPCreatorTurnMill, TurnsDrawingsWithCurvesInAnyOrder) {
  // A fixed seed, so that a failing round can be repeated. The generator runs on through the
  // rounds, and each gets other shifts and another order.
  std::mt19937 random(3);
  for (int round = 0; round < 4; ++round) {
    SCOPED_TRACE(round);
    Job job;
    job.params.GetTpCalculationMethodsParams().GetTurnMillingBasedTpCalcParams().SetPartType(
        krTurnMillingBasedTpCalcParams::PD_PartType::PdPtTurnProfile);
    job.geoSet.DriveCurves = misc::MakeAutoPointer<std::vector<kr5axCurve>>();
    // Takes its points by value, since it shifts and swaps them and kProfile must stay as it is.
    // The end of one line and the start of the next are shifted separately, so they can lie up to
    // 0.0001 apart in each coordinate.
    const auto draw = [&](Place from, Place to) {
      for (Place* end : {&from, &to}) *end += Place(random() % 2 * 1e-4, random() % 2 * 1e-4);
      if (random() % 2) std::swap(from, to);
      job.geoSet.DriveCurves->push_back(MakeCurve({from, to}));
    };
    for (size_t i = 1; i < kProfile.size(); ++i) draw(kProfile[i - 1], kProfile[i]);
    // The centre line is longer than the part by 8 at both ends and belongs to no face of it.
    // Taken as a piece of the outline, it would spoil the profile.
    job.geoSet.DriveCurves->push_back(MakeCurve({{-8, 0}, {108, 0}}));
    std::ranges::shuffle(*job.geoSet.DriveCurves, random);
    // The same places as from the mesh in ClearsTheGroove, so neither the gaps nor the order may
    // change the cuts.
    ExpectCorners(
        GetCutEnds(job, job.Calculate(L"turnMillPreventExitChattering=false")),
        {{45.5, 20}, {64.5, 20}, {64.5, 18}, {45.5, 18}, {45.5, 16}, {64.5, 16}, {64.5, 14}, {45.5, 14}},
        0.01);
  }
}

// Down to the floor, on which a layer lies. Fillets may be as round as the mill's corners.
TEST(TPCreatorTurnMill, EntersGroovesThatAreNoNarrowerThanTheTool) {
  constexpr double kRadius = 21, kFloor = 12;
  const struct {
    double corner, stockToLeave;
    const wchar_t* switches;
  } cases[] = {{0, 0, L"turnMillPreventExitChattering=false"},
               {0, 0, L"turnMillDoFinishing=true"},
               {0, 0.5, L""},
               {2, 0, L""},
               {2, 0, L"turnMillDoFinishing=true"},
               {5, 0, L""}};
  for (const auto& [corner, stockToLeave, switches] : cases) {
    // The second start puts the walls off round numbers, so the result can't depend on where the
    // groove happens to begin.
    for (const double start : {40.0, 40.17}) {
      // Play is the room beyond the mill's width and the stock on both walls. Below 0 the groove
      // is too narrow, at 0 the mill just fits.
      for (const double play : {-0.01, 0.0, 0.002, 0.01, 0.2}) {
        SCOPED_TRACE(testing::Message() << "corner " << corner << ", leaves " << stockToLeave << ", play "
                                        << play << " at " << start << " " << misc::ToNarrowString(switches));
        Job job;
        const auto size = cadcam::test::MakeDimensions();
        if (corner > 0) job.tool = misc::MakeAutoPointer<cadcam::krBullMill>(size, corner);
        job.GetRotary().SetWallSurfacesStockToLeave(stockToLeave);
        // With 0.5 to leave and a play of 0.01 the groove ends at 40 + 10 + 1 + 0.01 = 51.01. The
        // floor is lowered to 11.5, so that the tip should reach 12 in each case, which is also a
        // multiple of the depth step.
        const double end = start + size.diameter + 2 * stockToLeave + play, floor = kFloor - stockToLeave;
        std::vector<Place> profile{{0, 0}, {0, kRadius}, {start, kRadius}};
        constexpr int kSteps = 30;
        // Negative steps draw the left fillet from the wall down, the others the right one from
        // the floor up. With a corner of 0 the points fall together at the two sharp corners, so
        // the profile then holds many equal points in a row.
        for (int i = -kSteps; i <= kSteps; ++i) {
          const double angle = std::numbers::pi / 2 * i / kSteps,
                       side = i < 0 ? start + corner : end - corner;
          profile.emplace_back(side + corner * std::sin(angle), floor + corner * (1 - std::cos(angle)));
        }
        profile.insert(profile.end(), {{end, kRadius}, {100, kRadius}, {100, 0}});
        job.geoSet.RotaryMachiningGeos.WallSurfaces->front() = job.MakeShaft(profile);
        // A path without moves leaves this value. That passes where the mill doesn't fit, and
        // fails where it has to reach the floor.
        double lowest = 1e308;
        for (const auto& move : job.Calculate(switches)) lowest = std::min(lowest, job.GetPlace(*move).y);
        if (play < 0) {
          // A rounded end can dip between the rims of a groove that is too narrow, but by no more
          // than its corner. A flat one has to stay at the rim, with 0.1 to spare.
          EXPECT_GT(lowest, kRadius - corner - 0.1);
        } else {
          EXPECT_NEAR(lowest, kFloor, 0.01);
        }
      }
    }
  }
}

// Half-round, and shallower. Files hold such floors as facets, which stand in the way by half of the
// tolerance.
TEST(TPCreatorTurnMill, ReachesFloorsAsRoundAsABall) {
  constexpr double kFloor = 12, kBall = 5;
  constexpr int kSteps = 18;
  for (const double radius : {kBall, kBall - 0.1}) {
    for (const double depth : {1.0, 0.8, 0.5}) {
      SCOPED_TRACE(testing::Message() << "radius " << radius << ", depth " << depth);
      // Depth is a share of the radius, and the arc ends where it has risen by that much. A depth
      // of 0.5 at radius 5 gives a rim at 14.5 and an arc of 60 degrees to both sides, since 5 *
      // (1 - cos 60°) = 2.5.
      const double top = kFloor + depth * radius, half = std::acos(1 - depth);
      std::vector<Place> profile{{0, 0}, {0, top}};
      for (int i = -kSteps; i <= kSteps; ++i) {
        const double angle = half * i / kSteps;
        profile.emplace_back(40.17 + radius * std::sin(angle), kFloor + radius * (1 - std::cos(angle)));
      }
      profile.insert(profile.end(), {{100, top}, {100, 0}});
      Job job;
      job.tool = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions());
      job.GetRotary().SetWallSurfacesStockToLeave(0);
      // The floor at 12 is a multiple of this step, so a layer lies right on it.
      job.GetRotary().GetMachiningAreaRoughingParams().SetDepthStep(0.5);
      job.geoSet.RotaryMachiningGeos.WallSurfaces->front() = job.MakeShaft(profile);
      double lowest = 1e308;
      for (const auto& move : job.Calculate(L"turnMillPreventExitChattering=false"))
        lowest = std::min(lowest, job.GetPlace(*move).y);
      // A ball that is too wide stands on both rims.
      const double rim = radius * std::sin(half),
                   reached = radius == kBall ? kFloor : top - kBall + std::sqrt(kBall * kBall - rim * rim);
      EXPECT_GT(lowest, reached - 0.01);
      // A ball that fits must reach the layer on the floor. One that is too wide stops at the next
      // layer above the place where it rests, up to one depth step of 0.5 higher: 13 for a rest at
      // 12.895.
      EXPECT_LT(lowest, reached + (radius == kBall ? 0.01 : 0.51));
    }
  }
}

// A layer lies right on the floor, or a hair below it, and fillets take a little that the tolerance allows.
TEST(TPCreatorTurnMill, CutsFloorsBetweenFillets) {
  for (const double tolerance : {0.01, 0.02, 0.05}) {
    for (const double fillet : {1, 2, 3, 5}) {
      for (const bool isDrawing : {false, true}) {
        SCOPED_TRACE(testing::Message()
                     << "tolerance " << tolerance << ", fillet " << fillet << ", drawing " << isDrawing);
        // The drawing has its floor exactly on level 12. That of the mesh lies above the level by
        // less than the tolerance, 0.004 for 0.01, and the layer must be cut nevertheless.
        const double floor = isDrawing ? 12 : 12 + 0.4 * tolerance;
        std::vector<Place> groove{{0, 0}, {0, 21}, {40, 21}};
        constexpr int kSteps = 60;
        // Side is 1 for the left fillet and -1 for the right one, and x is the centre of its arc.
        // Angle 0 lies on the wall and 90 degrees on the floor, so the left one counts up and the
        // right one down. The index stops before to, hence kSteps + 1 and -1 in the calls.
        const auto addFillet = [&](double x, double side, int from, int to) {
          for (int i = from; i != to; i += to > from ? 1 : -1) {
            const double angle = std::numbers::pi / 2 * i / kSteps;
            groove.emplace_back(x - side * fillet * std::cos(angle), floor + fillet * (1 - std::sin(angle)));
          }
        };
        addFillet(40 + fillet, 1, 0, kSteps + 1);
        addFillet(80 - fillet, -1, kSteps, -1);
        groove.insert(groove.end(), {{80, 21}, {120, 21}, {120, 0}});

        Job job;
        *job.geoSet.RotaryMachiningGeos.WallSurfaces = {job.MakeShaft(groove)};
        if (isDrawing) {
          job.params.GetTpCalculationMethodsParams().GetTurnMillingBasedTpCalcParams().SetPartType(
              krTurnMillingBasedTpCalcParams::PD_PartType::PdPtTurnProfile);
          job.geoSet.DriveCurves = misc::MakeAutoPointer<std::vector<kr5axCurve>>(1, MakeCurve(groove));
        }
        job.GetRotary().SetWallSurfacesStockToLeave(0);
        job.params.SetCutTolerance(tolerance);
        const std::vector<Place> ends =
            GetCutEnds(job, job.Calculate(L"turnMillPreventExitChattering=false"));
        // Ends come in pairs, so the loop steps by two. Cuts on higher levels don't count, and the
        // layer must lie at exactly 12, not at the mesh's raised floor.
        double length = 0;  // along the floor
        for (size_t i = 1; i < ends.size(); i += 2)
          if (std::abs(ends[i].y - 12) < 1e-6) length += std::abs(ends[i].x - ends[i - 1].x);
        // A fillet of 2 leaves 40 - 4 - 10 = 26 for the centre of the mill. An arc rises by the
        // tolerance t over a width of about sqrt(2 * fillet * t), here sqrt(0.04) = 0.2 for t =
        // 0.01, and the mill may go that far into the fillet on both sides.
        EXPECT_NEAR(length, 40 - 2 * fillet - 10, 2 * std::sqrt(2 * fillet * tolerance));
      }
    }
  }
}

// The tool stays a stock to leave away from the end face, and the stock is the host's still.
TEST(TPCreatorTurnMill, StopsAtShoulders) {
  Job job;
  job.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
  // The two pieces of stock meet at x = 90, inside the part's length, and the second reaches 30
  // beyond its end face.
  const auto first = job.MakeShaft({{0, 0}, {0, 30}, {90, 30}, {90, 0}});
  const auto second = job.MakeShaft({{90, 0}, {90, 30}, {130, 30}, {130, 0}});
  // Counted before the calculation, which joins both pieces. Joining into the first mesh itself
  // would change the caller's data and this number.
  const size_t triangles = first->GetNumberOfTriangles();
  job.geoSet.StockDefinition =
      misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>(
          std::vector{first, second});
  const cadcam::krToolPath path = job.Calculate(L"turnMillPreventExitChattering=false");
  EXPECT_EQ(first->GetNumberOfTriangles(), triangles);
  EXPECT_EQ(job.onTheFlyData.GetStockMesh()->GetNumberOfTriangles(),
            triangles + second->GetNumberOfTriangles());
  double nearest = 1e308;
  for (const auto& move : path) {
    const Place place = job.GetPlace(*move);
    // Below radius 21 the tool stands either in the groove, where its centre gets no farther than
    // 64.5, or beyond the end face. The limit of 75 separates the two. The nearest place is 100 +
    // 5 + 0.5 = 105.5.
    if (place.y < 21 && place.x > 75) nearest = std::min(nearest, place.x);
  }
  EXPECT_NEAR(nearest, 105.5, 0.01);
  const cutcheck::Report report = job.Check(path);
  EXPECT_LT(report.gouge.length, 0.01);
  EXPECT_LT(report.linkCut.length, 0.01);
}

// Beside the axis a ball may stand lower than above it. On a way past the axis, while the part stands still,
// it would cut a notch into the groove's floor.
TEST(TPCreatorTurnMill, LinksRoundThePartDontCutIt) {
  using TurnMilling = krTurnMillingBasedTpCalcParams;
  // Level 11.8 would cut 0.2 into the floor if the tool stood above the axis. Set aside by 3, the
  // ball's centre is hypot(16.8, 3), about 17.07, from the axis, so its surface stays about 0.07
  // above the floor.
  constexpr double kBall = 5, kLevel = 11.8;  // the floor lies at 12
  for (const double offset : {-3.0, 3.0}) {
    for (const auto direction : {kr5axParams::direction::DirConventional, kr5axParams::direction::DirClimb}) {
      for (const double depthStep : {kLevel, kLevel / 2}) {  // one cut, or two with a link between them
        Job job;
        job.tool = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions());
        job.params.SetMachDirForOneWay(direction);
        job.GetRotary().SetWallSurfacesStockToLeave(0);
        job.GetRotary().GetMachiningAreaRoughingParams().SetDepthStep(depthStep);
        krTpCalcMethodsParams& methods = job.params.GetTpCalculationMethodsParams();
        methods.GetTriangleMeshBasedTpCalcParams().SetRampAngle(30);
        methods.GetTurnMillingBasedTpCalcParams().SetAxisOffsetDistance(offset);
        methods.GetTurnMillingBasedTpCalcParams().SetLinkType(TurnMilling::LinkType::LtTangential);
        std::vector<Place> centers;  // of the ball, seen along the axis
        for (const auto& move : job.Calculate(L"")) {
          // The orientation points from the tip up the tool, so this is the ball's centre. Its
          // distance from the axis, less 5, tells how deep the ball cuts, whatever way the tool
          // leans.
          const Point center = move->GetPosition() + Point(move->GetToolOrientation()) * kBall;
          centers.emplace_back(center.y, center.z);
        }
        double nearest = 1e308;
        // Distances are taken to the lines between the centres, since a link can have both ends
        // far enough out and still pass close to the axis on its way.
        for (size_t i = 1; i < centers.size(); ++i)
          nearest =
              std::min(nearest, cadcam::kr2dPolyLineUtils::DistanceToSegment({}, centers[i - 1], centers[i]));
        // A smaller value means that some way goes deeper than the cuts, a larger one that the
        // lowest cut is missing.
        EXPECT_NEAR(nearest, std::hypot(kLevel + kBall, offset), 0.02)  // as in the cuts
            << "offset " << offset << ", direction " << static_cast<int>(direction) << ", step " << depthStep;
      }
    }
  }
}

// How much each cut takes off a bar at most, which turns all round below it.
std::vector<double> GetBites(const Job& job, const cadcam::krToolPath& path, double corner,
                             const std::vector<Place>& bar) {
  constexpr double kStep = 0.02, kMill = 5;
  // The bar is kept as one radius for each 0.02 of its length. Its second point gives the radius
  // at the start, so a bar has to be listed from the axis outwards first.
  std::vector<double> radii(static_cast<size_t>((bar.back().x - bar.front().x) / kStep), bar[1].y), bites;
  for (const auto& section : path.GetChildren().front()->GetChildren().front()->GetChildren()) {
    const auto moves = section->GetChildren().front();
    const Place start = job.GetPlace(**moves->begin()), end = job.GetPlace(**std::prev(moves->end()));
    if (section->GetKind() == cadcam::krTPSectionKind::Link || start.y > end.y + 0.01) continue;
    double& bite = bites.emplace_back();
    for (size_t i = 0; i < radii.size(); ++i) {
      const double x = bar.front().x + kStep * static_cast<double>(i);
      // How far x lies outside the range that the mill's centre travels, and 0 within it. Beyond
      // half the mill's width the cut doesn't touch the bar, and the root below would get a
      // negative number.
      const double aside = std::abs(x - std::clamp(x, std::min(start.x, end.x), std::max(start.x, end.x)));
      if (aside > kMill) continue;
      const double beyondFlat = std::max(0.0, aside - (kMill - corner));
      // The height of the mill's outline at that distance. For a ball with corner 5, a place 3
      // aside is cut 5 - sqrt(25 - 9) = 1 higher than the tip. For a flat mill both terms with the
      // corner vanish.
      const double radius = start.y + corner - std::sqrt(corner * corner - beyondFlat * beyondFlat);
      // The bite has to be read before the radius is lowered, or it would come out as 0.
      bite = std::max(bite, radii[i] - radius);
      radii[i] = std::min(radii[i], radius);
    }
  }
  return bites;
}

// Bars are longer than the part, and seldom exactly as thick as the levels. Beside the part the tool can't
// get far into them.
TEST(TPCreatorTurnMill, CutsNoAir) {
  // Eight cuts are levels 28 to 22 above the part and 20 to 14 in the groove. A bar of 30.01 gets
  // no cut at level 30, as that would take off just 0.01.
  const struct {
    double longer, radius;
    size_t cuts, cutsOfBall;
  } rows[] = {{0, 30, 8, 8}, {0.5, 30, 8, 8}, {4, 30.01, 8, 8}, {8, 30, 8, 28}};
  for (const auto& row : rows) {
    for (const bool isBall : {false, true}) {
      SCOPED_TRACE(testing::Message()
                   << row.longer << " longer, radius " << row.radius << ", ball " << isBall);
      Job job;
      if (isBall) job.tool = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions());
      const std::vector<Place> bar{
          {-row.longer, 0}, {-row.longer, row.radius}, {100 + row.longer, row.radius}, {100 + row.longer, 0}};
      job.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
      job.geoSet.StockDefinition =
          misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>(
              1, job.MakeShaft(bar));
      // The bites follow the order of the cuts, since what one takes off is missing for the next.
      // The last check wants more than 0.02 from each, twice the tolerance, so a cut through air
      // fails.
      const std::vector<double> bites = GetBites(job, job.Calculate(L""), isBall ? 5 : 0, bar);
      EXPECT_EQ(bites.size(), isBall ? row.cutsOfBall : row.cuts);
      for (const double bite : bites) EXPECT_GT(bite, 2 * job.params.GetCutTolerance());
    }
  }
}

// Each row spoils one thing in a job that would work otherwise and expects an exception. Its text
// isn't compared here.
TEST(TPCreatorTurnMill, SaysWhatIsMissing) {
  using StockType = krCollCtrlOpStockParams::StockType;
  struct Case {
    const char* name;
    StockType stock;
    // A plain function pointer, so the changes can't capture anything and work on the job alone.
    void (*change)(Job& job);
  };
  const Case cases[] = {
      {"no part", StockType::StSurfaces,
       [](Job& job) {
         // The shaft becomes the stock before it is taken away as the part. In the other order
         // both would be missing.
         job.geoSet.StockDefinition = job.geoSet.RotaryMachiningGeos.WallSurfaces;
         job.geoSet.RotaryMachiningGeos.WallSurfaces = {};
       }},
      {"no stock", StockType::StSurfaces, [](Job&) {}},
      {"no stock profile", StockType::St2dContainment, [](Job&) {}},
      {"a stock that isn't known here", StockType::StBox, [](Job&) {}},
      {"no depth step", StockType::StBoundingBox,
       [](Job& job) { job.GetRotary().GetMachiningAreaRoughingParams().SetDepthStep(0); }},
      {"no cut tolerance", StockType::StBoundingBox, [](Job& job) { job.params.SetCutTolerance(1e-13); }},
      {"no feed rate", StockType::StBoundingBox, [](Job& job) { job.params.SetFeedRate(0); }},
      {"limits beside the part", StockType::StBoundingBox,
       [](Job& job) {
         // The part ends at x = 100, so nothing of it lies between these limits.
         job.GetRotary().SetAxialLimitFlg(true);
         job.GetRotary().SetAxialLimitStart(101);
         job.GetRotary().SetAxialLimitEnd(110);
       }},
  };
  for (const Case& row : cases) {
    SCOPED_TRACE(row.name);
    Job job;
    job.SetStockType(row.stock);
    row.change(job);
    EXPECT_THROW(job.Calculate(L""), misc::krException);
  }
}

// Known before the calculation, which says the same.
TEST(TPCreatorTurnMill, RefusesLinksThatEndInThePart) {
  Job job;
  job.SetStockType(krCollCtrlOpStockParams::StockType::StBoundingBox);
  // Reads the job's parameters at the time of the call, so it can be used again after each change.
  // It runs the check of the input alone, without a calculation.
  const auto validate = [&] { GetTPCreatorFactoryTurnMill()->RequireGeometry(job.params, job.geoSet); };
  job.params.GetLinkParams().SetFeedPlaneIncremental(0);
  // Zero is still allowed, and the limit lies right below it.
  EXPECT_NO_THROW(validate());
  job.params.GetLinkParams().SetFeedPlaneIncremental(-12);
  const misc::krstring message = misc::GetException(validate).GetMessage();
  EXPECT_EQ(message.Wide().find(L"The feed distance FeedPlaneIncremental must not be negative"), 0);
  // Both ways must give the very same text, so a host that checks beforehand and one that just
  // calculates tell the user the same.
  EXPECT_EQ(misc::GetException([&] { job.Calculate(L""); }).GetMessage(), message);
}

// A drill and a krRadMill are refused. The message starts with the tools that are allowed, and the
// empty history shows that it isn't wrapped around another error.
TEST(TPCreatorTurnMill, NamesTheToolsThatItTakes) {
  Job job;
  job.SetStockType(krCollCtrlOpStockParams::StockType::StBoundingBox);
  for (const auto& tool : {cadcam::krDrill().Clone(), cadcam::krRadMill().Clone()}) {
    job.tool = tool;
    const misc::krException exception = misc::GetException([&] { job.Calculate(L""); });
    EXPECT_TRUE(exception.GetMessage().Wide().starts_with(L"Turn-milling takes end mills"));
    EXPECT_TRUE(exception.GetHistory().empty());
  }
}

TEST(TPCreatorTurnMill, TellsWhenNoLayerHasCuts) {
  std::wstring warning;
  // The handler writes into a local variable, so it has to be taken away before the test returns.
  // The last line does that.
  os::SetMessageBoxHandler([&](const std::wstring& text, const std::wstring&, uint32_t) {
    warning = text;
    return 1;
  });
  // Levels are counted from the axis. The groove's floor lies at 12, and 0.5 are to be left.
  const struct {
    // A layer needs at least 12 + 0.5 = 12.5. A step of 12.6 has one in the groove. With 12.4 the
    // first is too low and the second, at 24.8, is outside the stock of radius 21. With 22 even
    // the first is outside.
    double depthStep;
    std::wstring text;  // none where there are cuts
  } cases[] = {{12.6, L""},
               {12.4, L" The outermost layer lies 12.40 mm from the axis."},
               {22, L" No layer lies within the stock."}};
  for (const auto& [depthStep, text] : cases) {
    // The handler isn't called where there are cuts, so the text of the row before would remain.
    warning.clear();
    Job job;
    job.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
    job.geoSet.StockDefinition =
        misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>(
            1, job.MakeShaft({{0, 0}, {0, 21}, {100, 21}, {100, 0}}));
    job.GetRotary().GetMachiningAreaRoughingParams().SetDepthStep(depthStep);
    EXPECT_EQ(job.Calculate(L"").GetMovesCount() == 0, !text.empty()) << depthStep;
    EXPECT_EQ(warning.starts_with(L"The toolpath is empty"), !text.empty()) << depthStep;
    // Any text ends with an empty one, so this says nothing about the row with cuts. There the
    // line above makes sure that the message didn't come.
    EXPECT_TRUE(warning.ends_with(text)) << misc::ToNarrowString(warning);
  }
  os::SetMessageBoxHandler({});
}

// Bars as long as the part: beside their ends the mill goes down to the axis, where its holder would run into
// the part and nothing stands.
TEST(TPCreatorTurnMill, AsksForLongerMillsOnlyWhereStockStays) {
  constexpr auto mm = measures::krUnitsFactory::Metric;
  // To reach the journal past the flange the mill needs 45 - 12 = 33 and has 25, so 8 are missing.
  constexpr double kStickout = 25, kFlange = 45, kJournal = 12;
  constexpr double kMissing = kFlange - kJournal - kStickout;
  for (const double diameter : {6.0, 10.0, 17.0}) {
    // The groove is 1.2 wider than the mill, so the mill gets in for each diameter, while the
    // holder doesn't.
    const double grooveEnd = 40 + diameter + 1.2;
    const struct {
      const char* name;
      std::vector<Place> profile;
      double missing;
    } cases[] = {
        {"plain", {{0, 0}, {0, 35}, {100, 35}, {100, 0}}, 0},
        {"flange at the start",
         {{0, 0}, {0, kFlange}, {20, kFlange}, {20, kJournal}, {100, kJournal}, {100, 0}},
         kMissing},
        {"flange at the end",
         {{0, 0}, {0, kJournal}, {80, kJournal}, {80, kFlange}, {100, kFlange}, {100, 0}},
         kMissing},
        {"groove hardly wider than the mill",
         {{0, 0},
          {0, kFlange},
          {40, kFlange},
          {40, kJournal},
          {grooveEnd, kJournal},
          {grooveEnd, kFlange},
          {100, kFlange},
          {100, 0}},
         kMissing},
    };
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.name << ", mill " << diameter);
      Job job;
      *job.geoSet.RotaryMachiningGeos.WallSurfaces = {job.MakeShaft(c.profile)};
      job.SetStockType(krCollCtrlOpStockParams::StockType::StBoundingCylinder);
      job.GetRotary().SetWallSurfacesStockToLeave(0);
      job.tool = misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
          mm, diameter, 20, kStickout, cadcam::CreateCylindricalHolder(50, 60, mm),
          cadcam::CreateCylindricalArbor(50, 10, mm)});
      // Must exist before the calculation starts, since it collects the warnings from then on.
      const os::test::Warnings warnings;
      job.Calculate(L"turnMillPreventExitChattering=false");
      std::wstring text;
      for (const std::wstring& warning : warnings.texts) text += warning;
      const std::wstring before = L"The tool would have to stick out by ";
      const size_t at = text.find(before);
      // Wants the warning exactly where length is missing. It is an ASSERT because the number is
      // read from the place that was found. Reading stops by itself at the first character after
      // the number.
      ASSERT_EQ(at == std::wstring::npos, c.missing == 0) << misc::ToNarrowString(text);
      if (c.missing > 0) {
        EXPECT_NEAR(std::stod(text.substr(at + before.size())), c.missing, 0.1);
      }
    }
  }
}

// Each of them costs a tool or the spindle, or leaves what nobody expects.
TEST(TPCreatorTurnMill, TellsWhatAUserForgets) {
  using StockType = krCollCtrlOpStockParams::StockType;
  // Gives the job a new mill too, so a row that picks its own tool has to do so after this call.
  const auto setDepthStep = [](Job& job, double step, double fluteLength) {
    auto dimensions = cadcam::test::MakeDimensions();
    dimensions.fluteLength = fluteLength;
    job.tool = misc::MakeAutoPointer<cadcam::krEndMill>(dimensions);
    job.GetRotary().GetMachiningAreaRoughingParams().SetDepthStep(step);
  };
  // A row without texts expects that no warning comes.
  const struct {
    const char* name;
    std::function<void(Job&)> prepare;
    std::wstring warning = {}, inInches = {};
  } cases[] = {
      {"no stock type", [](Job&) {},
       L"The stock doesn't count, since its type isn't \"surfaces\": it reaches 30.00 mm from the axis, but "
       L"the "
       L"tool moves as if nothing stood beyond 21.00 mm.",
       L"The stock doesn't count, since its type isn't \"surfaces\": it reaches 1.1811 inch from the axis, "
       L"but "
       L"the tool moves as if nothing stood beyond 0.8268 inch."},
      {"the stock is a curve",
       [](Job& job) {
         job.SetStockType(StockType::St2dContainment);
         job.geoSet.Stock2dContainment =
             misc::MakeAutoPointer<std::vector<kr5axCurve>>(1, MakeCurve({{0, 21}, {100, 21}}));
       }},
      {"a wide stepover",
       [](Job& job) {
         // The stepover of 12 is wider than the mill of 10, so 2 remain between neighbouring cuts.
         job.SetStockType(StockType::StSurfaces);
         job.params.SetMaxStepoverDistance(12);
       },
       L"Ridges stay between the cuts: the stepover is 12.00 mm, but the tool is only 10.00 mm wide.",
       L"Ridges stay between the cuts: the stepover is 0.4724 inch, but the tool is only 0.3937 inch wide."},
      {"short flutes",
       [&](Job& job) {
         job.SetStockType(StockType::StSurfaces);
         setDepthStep(job, 4.2, 3);
       },
       L"The depth step is 4.20 mm, but the tool only cuts on 3.00 mm of its length.",
       L"The depth step is 0.1654 inch, but the tool only cuts on 0.1181 inch of its length."},
      // Levels are counted from the axis.
      {"a single layer that is thinner",
       [&](Job& job) {
         // The level lies at 17 and the shaft's radius is 21, so the layer is 4 thick. Flutes of 5
         // are enough for it although the depth step itself is 17.
         job.geoSet.StockDefinition = {};
         setDepthStep(job, 17, 5);
       }},
  };
  for (const auto& c : cases) {
    for (const bool isInch : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.name << ", inch " << isInch);
      Job job;
      job.geoSet.StockDefinition =
          misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>(
              1, job.MakeShaft({{0, 0}, {0, 30}, {100, 30}, {100, 0}}));
      // Rows set their values in mm, so the change to inches has to follow. It turns the stepover
      // of 12 into 0.4724 inch, which the expected text names.
      c.prepare(job);
      if (isInch && job.geoSet.Stock2dContainment) continue;  // the curve has no units
      if (isInch) job.ChangeToInches();
      const os::test::Warnings warnings;
      // The warnings don't stop the calculation, and a path must come out in each case.
      EXPECT_GT(job.Calculate(L"").GetMovesCount(), 0);
      const std::wstring& warning = isInch ? c.inInches : c.warning;
      // The whole list is compared, so a second warning fails as well as a missing one.
      EXPECT_EQ(warnings.texts,
                warning.empty() ? std::vector<std::wstring>() : std::vector<std::wstring>{warning});
    }
  }
}

// Both jobs describe the same part, so steps and tolerances that didn't follow the units would
// show as other moves or another count.
TEST(TPCreatorTurnMill, GivesTheSamePathInInches) {
  Job metric, inch;
  inch.ChangeToInches();
  const cadcam::krToolPath expected = metric.Calculate(L"");
  cadcam::krToolPath path = inch.Calculate(L"");
  // The path comes in the units of the job. It is turned back to mm afterwards, so that 0.001
  // means the same for both.
  EXPECT_EQ(path.GetUnits(), measures::krUnitsFactory::Inch);
  path.ChangeUnits(measures::krUnitsFactory::Metric);
  ASSERT_EQ(path.GetMovesCount(), expected.GetMovesCount());
  for (auto move = path.begin(), other = expected.begin(); move != path.end(); ++move, ++other)
    ASSERT_NEAR(((*move)->GetPosition() - (*other)->GetPosition()).Length(), 0, 0.001);
}
