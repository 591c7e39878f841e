// From a job's parameters to the radii of its layers.
#include <gtest/gtest.h>

#include <fstream>
#include <numbers>
#include <sstream>

#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "mathdef/tests/units.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/rotary/debughelper.h"
#include "toolpathstrategies/rotary/logger.h"
#include "toolpathstrategies/rotary/radiallayers.h"
#include "toolpathstrategies/rotary/tests/viewerlog.h"

namespace {

using namespace rotary;
using Point3d = cadcam::krTPoint3d<double>;
using MeshPointer = misc::krAutoPointer<cadcam::krTMesh<double>>;
using RotaryParams = krRotaryMachiningBasedTpCalcParams;
using measures::kMetric;

// The base lies off the origin in all three coordinates, so a calculation that forgets to subtract
// it gets wrong numbers in the tests below.
const Axis kAxis{{5, 1, 2}, {1, 0, 0}};

MeshPointer Revolve(const cadcam::kr2dPolyLine<double>& profile, double tolerance = 0.0005) {
  return meshtools::RevolveProfileAroundAxis(profile, kAxis.direction, kAxis.base, tolerance, kMetric);
}

kr5axMeshes MakeList(const std::vector<MeshPointer>& meshes) {
  return misc::MakeAutoPointer<std::vector<MeshPointer>>(meshes);
}

// A job that can be calculated as it stands. Tests change its members and then call Read, as often
// as they like. The wall has radius 20 from -10 to 30 and radius 12 from there to 50.
struct Job {
  Job() {
    rotary.SetRotationAxisBasePoint(kAxis.base);
    // The length of 3 must not matter: the axial ranges expected below are in plain units, which
    // they would not be if positions were scaled by it.
    rotary.SetRotationAxisDirection(Point3d(3, 0, 0));
    geometry.RotaryMachiningGeos.WallSurfaces =
        MakeList({Revolve({{-10, 20}, {30, 20}, {30, 12}, {50, 12}})});
  }
  // Puts the copies back from the inside out, rotary into methods and methods into params, before
  // the configuration is made. Changes to rotary take effect only through this, and what a test
  // set in params' own calculation methods would be overwritten.
  krRotaryConfig Read() {
    methods.SetRotaryMachiningBasedTpCalcParams(rotary);
    params.SetTpCalculationMethodsParams(methods);
    return CreateConfiguration(params, tool, geometry);
  }

  // The order of these members matters: methods is initialized from params and rotary from
  // methods, so each has to be declared after its source.
  C5AxisTool tool{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions())};  // 10 wide
  kr5axGeoSet geometry;
  kr5axParams params{kMetric};
  krTpCalcMethodsParams methods = params.GetTpCalculationMethodsParams();
  RotaryParams rotary = methods.GetRotaryMachiningBasedTpCalcParams();
};

TEST(ConeDistance, CountsFromTheBasePointWithItsSign) {
  // The cone of 30 degrees through a point 5 from the axis, 3 before and behind the base point.
  const double c = std::sqrt(0.75), s = 0.5;
  // Less the base, the point is 3 along the axis and 5 away from it. The distance is radius times
  // cosine less position times sine, here 4.33 - 1.5 = 2.83. Behind the base point the second term
  // changes its sign, which gives 5.83.
  EXPECT_NEAR(ConeMeasure(mathdef::kPi / 6, kAxis).GetDistance({8, 1, 7}), 5 * c - 3 * s, 1e-12);
  EXPECT_NEAR(ConeMeasure(mathdef::kPi / 6, kAxis).GetDistance({2, 1, 7}), 5 * c + 3 * s, 1e-12);
  const auto [reference, start, largest] =
      CalculateConeDistance(*Revolve({{-10, 20}, {30, 20}}), kAxis, mathdef::kPi / 6);
  // The reference is the far end of the part at 30. The start is the distance of the axis itself
  // at that position, 0 - 30 * 0.5 = -15. The largest distance is found at the other end, at -10,
  // where the sine term adds 5.
  EXPECT_NEAR(reference, 30, 1e-9);
  EXPECT_NEAR(start, -15, 1e-9);
  EXPECT_NEAR(largest, 20 * c + 5, 1e-9);
  // A mesh without points has no extent to measure, so it is refused.
  EXPECT_THROW(CalculateConeDistance(cadcam::krTMesh<double>(kMetric), kAxis, 0), misc::krException);
}

TEST(RotaryConfig, MeasuresPartAndStock) {
  Job job;
  job.rotary.SetWallSurfacesStockToLeave(0.5);
  krRotaryConfig config = job.Read();
  // No stock is defined yet, so the stock's range comes from the part. The part's own range grows
  // by the 0.5 left on the walls, from -10 to -10.5, while the stock's end stays at 50 and the end
  // radius at 20.
  EXPECT_FALSE(config.useStock);
  EXPECT_NEAR(config.partAxialRange.first, -10.5, 1e-9);
  EXPECT_NEAR(config.stockAxialRange.second, 50, 1e-9);
  EXPECT_NEAR(config.endRadius, 20, 1e-9);
  EXPECT_EQ(config.toolRadius, 5);
  EXPECT_TRUE(config.allOffsets && config.allOffsetsAtStartRadius);

  // This is a reference into params, so the settings need no writing back. Read replaces only the
  // calculation methods there.
  krCollCtrlOpStockParams& stock = job.params.GetCollCtrlOpStockParams();
  stock.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
  stock.SetStockDefTolerance(0.1);  // shrinks
  const MeshPointer half = Revolve({{-12, 25}, {20, 25}});
  // The same mesh comes first and last, with another between them, so comparing neighbours would
  // not be enough to find the double.
  job.geometry.StockDefinition = MakeList({half, Revolve({{20, 25}, {60, 25}}), half});
  job.rotary.SetRadialLimitFlg(true);
  job.rotary.SetRadialLimitStart(3);
  job.rotary.SetRadialLimitEnd(30);
  config = job.Read();
  EXPECT_TRUE(config.useStock);
  // The limit's end of 30 lies outside the stock and cuts nothing off, so the stock's 25 - 0.1 =
  // 24.9 becomes the end radius. The limit's start of 3 is used all the same.
  EXPECT_FALSE(config.radialLimitApplied);
  EXPECT_NEAR(config.endRadius, 24.9, 1e-9);
  EXPECT_EQ(config.startRadius, 3);
  EXPECT_NEAR(config.stockAxialRange.first, -11.9, 1e-9);
  EXPECT_NEAR(config.GetAxialMax(), 59.9, 1e-9);
  EXPECT_LT(config.stockMesh->GetNumberOfTriangles(),
            2.5 * half->GetNumberOfTriangles());  // one is there twice
}

TEST(RotaryConfig, TakesLimitsInEitherOrder) {
  Job job;
  job.rotary.SetRadialLimitFlg(true);
  // Both pairs are given the wrong way round. They lie within the part, whose radius goes up to 20
  // and whose positions go from -10 to 50, so sorting is the only change to expect.
  job.rotary.SetRadialLimitStart(18);
  job.rotary.SetRadialLimitEnd(13);
  job.rotary.SetAxialLimitFlg(true);
  job.rotary.SetAxialLimitStart(40);
  job.rotary.SetAxialLimitEnd(-5);
  const krRotaryConfig config = job.Read();
  EXPECT_EQ(config.startRadius, 13);
  EXPECT_EQ(config.endRadius, 18);
  EXPECT_EQ(config.axialLimitStart, -5);
  EXPECT_EQ(config.axialLimitEnd, 40);
}

TEST(RotaryConfig, RefusesWhatCantBeCalculated) {
  // Each name is a piece of the message that the refusal has to contain, so a job refused for
  // another reason fails the test.
  const struct {
    const char* name;
    void (*spoil)(Job&);
  } cases[] = {
      {"wall surfaces", [](Job& job) { job.geometry.RotaryMachiningGeos.WallSurfaces = {}; }},
      {"step-over", [](Job& job) { job.params.SetMaxStepoverDistance(0); }},
      {"step-over is too small", [](Job& job) { job.params.SetMaxStepoverDistance(1e-8); }},
      {"tool is too small",
       [](Job& job) {
         // The cone widens to a radius of 1e8, against which a mill 10 wide is tiny. The coarse
         // tolerance of 1e4 keeps the number of facets low.
         job.geometry.RotaryMachiningGeos.WallSurfaces = MakeList({Revolve({{0, 20}, {30, 1e8}}, 1e4)});
       }},
      {"axis must be finite", [](Job& job) { job.rotary.SetRotationAxisBasePoint({0, std::nan(""), 0}); }},
      {"most mills, drills", [](Job& job) { job.tool = C5AxisTool(cadcam::krSpotDrill().Clone()); }},
      {"cut tolerance", [](Job& job) { job.params.SetCutTolerance(-1); }},
      {"subdivide_factor", [](Job& job) { job.params.SetResearchProjectSettings(L"subdivide_factor=0"); }},
      {"constant radius",
       [](Job& job) { job.rotary.SetSlicesPattern(RotaryParams::SlicesPattern::RmbSlpOffsetFromHub); }},
  };
  for (const auto& c : cases) {
    Job job;
    // The fresh job has to be readable first. Otherwise the exception below could come from
    // something other than the spoiled setting.
    EXPECT_NO_THROW(job.Read());
    c.spoil(job);
    // This stays empty if nothing is thrown, and then the search for the name fails as it should.
    std::string message;
    try {
      job.Read();
    } catch (const misc::krException& exception) {
      message = misc::ToNarrowString(exception.GetMessage());
    }
    EXPECT_NE(message.find(c.name), std::string::npos) << c.name << ": " << message;
  }
}

TEST(FlatLands, AreFacesAtOneRadius) {
  // The offset is added to the radii found, so the faces at 20 and 12 are reported at 20.5 and
  // 12.5. The cone from 50 to 90 and the step at 30 must not appear.
  const FlatLandSettings settings{.axis = kAxis, .axialRange = {-10, 90}, .offset = 0.5, .tolerance = 0.01};
  const auto part = Revolve({{-10, 20}, {30, 20}, {30, 12}, {50, 12}, {90, 30}});
  const Bands lands = FindFlatLands(*part, settings);
  ASSERT_EQ(lands.size(), 2);
  EXPECT_NEAR(lands[0].upper, 20.5, 1e-9);
  EXPECT_NEAR(lands[1].upper, 12.5, 1e-9);
  // The corners of a ring lie on the circle and the middles of its facets a little inside, by
  // about the mesh tolerance of 0.0005. A band reaches over this dip.
  EXPECT_LT(lands[1].upper - lands[1].lower, 0.001);
  // Coarse rings are polygons, not lands.
  EXPECT_TRUE(FindFlatLands(*Revolve({{-10, 20}, {30, 20}}, 0.05), settings).empty());

  // A cone, and behind the base point too.
  const double angle = std::atan(0.1);
  // The slope of 0.1 matches the cone angle, so the whole face has one distance. At -40 it is 10 *
  // cos + 40 * sin and at 60 it is 20 * cos - 60 * sin. As sin is 0.1 * cos, both are 14 * cos.
  const auto cone = Revolve({{-40, 10}, {60, 20}});
  const Bands onCone =
      FindFlatLands(*cone, {.axis = kAxis, .axialRange = {-40, 60}, .coneAngle = angle, .tolerance = 0.01});
  ASSERT_EQ(onCone.size(), 1);
  EXPECT_NEAR(onCone[0].upper, 14 * std::cos(angle), 1e-9);

  const FlatLands snap{{{49, 51}}, {{47, 50.8}}};
  // The offset of 0.5 belongs to the land: 51.2 is above both bands, but 50.7 is inside them, and
  // the higher result, 51 + 0.5, is taken. With 48.4 only the band from 47 to 50.8 fits, which
  // gives 51.3. A radius at no land comes back unchanged.
  EXPECT_EQ(SnapRadiusToFlatLands(snap, 51.2, 0.5), 51.5);
  EXPECT_EQ(SnapRadiusToFlatLands(snap, 48.4, 0.5), 51.3);
  EXPECT_EQ(SnapRadiusToFlatLands(snap, 40, 0.5), 40);
}

// As on a machine whose axis was typed with two decimals. A taper that rises as little is no land.
TEST(FlatLands, MayLieALittleBesideTheAxis) {
  for (const double meshTolerance : {0.0005, 0.008}) {
    for (const double aside : {0.005, 0.01, 0.02}) {
      SCOPED_TRACE(testing::Message() << meshTolerance << ' ' << aside);
      // The vector (0.6, -0.8) has length 1, so the axis moves by exactly the amount in aside.
      // Seen from there the radius of 20 varies between 20 - aside and 20 + aside, and the upper
      // edge is the larger value. With 0.02 this spread of 0.04 is four times the tolerance, and
      // the land must still be found.
      const Axis axis{kAxis.base + Point3d(0, 0.6 * aside, -0.8 * aside), kAxis.direction};
      const Bands lands = FindFlatLands(*Revolve({{0, 20}, {30, 20}, {30, 12}, {50, 12}}, meshTolerance),
                                        {.axis = axis, .axialRange = {0, 50}, .tolerance = 0.01});
      ASSERT_EQ(lands.size(), 2);
      EXPECT_NEAR(lands[0].upper, 20 + aside, 0.001);
      EXPECT_NEAR(lands[1].upper, 12 + aside, 0.001);
    }
  }
  cadcam::kr2dPolyLine<double> taper;
  // Each ring rises by just 0.001, a tenth of the tolerance, so it would pass if judged alone.
  // Over the whole length the rise is 0.04, as much as the widest spread above.
  for (int i = 0; i <= 40; ++i) taper.AddPoint(i, 20 + 0.001 * i);
  EXPECT_TRUE(
      FindFlatLands(*Revolve(taper), {.axis = kAxis, .axialRange = {0, 40}, .tolerance = 0.01}).empty());
}

// Of a square bar with a bore; the facets of round faces are none.
TEST(FlatLands, FlatsRaiseTheLayersBelowThem) {
  constexpr double kSide = 9.004;
  const auto part = Revolve({{0, 4}, {60, 4}});
  // The sides lie kSide from the axis, so the corners lie farther out by the root of 2, at about
  // 12.73.
  const double corner = kSide * std::numbers::sqrt2;
  std::vector<Point3d> corners;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 0; i < 4; ++i) {
    // The turn of 0.3 keeps the sides from being parallel to the coordinate axes.
    const double angle = 0.3 + i * mathdef::kPi / 2;
    for (const double x : {0.0, 60.0})
      corners.push_back(kAxis.base + Point3d(x, corner * std::cos(angle), corner * std::sin(angle)));
    // Corners come in pairs, the even index at position 0 and the odd one at 60. The remainder
    // joins the last pair to the first: for i = 3, a is 6 and b is 0.
    const uint32_t a = 2 * i, b = (a + 2) % 8;
    triangles.insert(triangles.end(), {{a, b, a + 1}, {b, b + 1, a + 1}});
  }
  part->Append({std::move(corners), std::move(triangles), kMetric});
  const std::vector<double> flats =
      FindFlats(*part, {.axis = kAxis, .axialRange = {0, 60}, .offset = 0.5, .tolerance = 0.01});
  // Four sides of two triangles each: there is one entry per triangle, and equal distances are not
  // merged.
  ASSERT_EQ(flats.size(), 8);
  for (const double distance : flats) EXPECT_NEAR(distance, kSide + 0.5, 1e-9);
  // The flats are at 9.504. A radius of 9.5 is 0.004 below, within the tolerance, and is raised.
  // 9.49 is 0.014 below and stays, and so does 9.51, since a radius is never lowered to a flat.
  EXPECT_EQ(RaiseRadiusToFlats(flats, 9.5, 0.01), flats.back());
  for (const double radius : {9.49, 9.51, 3.0, 12.0})
    EXPECT_EQ(RaiseRadiusToFlats(flats, radius, 0.01), radius);
}

TEST(RadialLayers, StepDownThroughTheLands) {
  using Doubles = std::vector<double>;
  // The cases share the end 10, the step 3 and the factor 0.5. A land less than 3 * 0.5 = 1.5
  // below the last level becomes an extra level and leaves the others alone, as 9.5 below 10 or 5
  // below 6. One farther down is reached in equal steps: from 10 to 6 are 4, so two steps of 2 by
  // way of 8.
  const struct {
    Bands lands;
    double start;
    Doubles levels, extra;
  } cases[] = {
      {{}, 0, {10, 7, 4, 1}, {}},
      {{{7, 7}}, 0, {10, 7, 4, 1}, {}},
      {{{9.5, 9.5}}, 0, {10, 7, 4, 1}, {9.5}},
      {{{6, 6}, {5, 5}}, 0, {10, 8, 6, 3, 0}, {5}},
      {{{10, 10}, {2, 2}}, 2, {10, 7, 4}, {}},  // at the limits
  };
  for (const auto& c : cases) {
    const RadialLevels result = CalculateRadialLevels(c.lands, c.start, 10, 3, 0.5, 0.01);
    EXPECT_EQ(result.levels, c.levels);
    EXPECT_EQ(result.extraLevels, c.extra);
  }
  // A start above the end leaves no range to step through.
  EXPECT_THROW(CalculateRadialLevels({}, 11, 10, 3, 0.5, 0.01), misc::krException);
}

// 10 less five times 0.4 isn't 8, and bars and faces come from files with rounded numbers.
TEST(RadialLayers, LieOnTheLimitAfterWholeStepsAndWhereAFaceIs) {
  // A last step that misses the limit by less than the cut tolerance is put on it: 9.9963 less
  // five steps is 7.9963, which becomes 8. With a limit of 8.02 the fifth step would be 0.02 too
  // deep, so 8.4 stays the last. A land within rounding of the limit counts on either side of it,
  // giving 10, 9, 8. One at 7.9 doesn't, giving 10, 8.5.
  const struct {
    double start, end, step;
    Bands lands;
    size_t count;
    double last;
  } cases[] = {{8, 10, 0.4, {}, 6, 8},
               {0.3, 0.5, 0.02, {}, 11, 0.3},  // inches
               {8, 9.9963, 0.4, {}, 6, 8},
               {8.02, 10, 0.4, {}, 5, 8.4},
               {8, 10, 1.5, {{7.99, 8.0000002}}, 3, 8},
               {8, 10, 1.5, {{7.99, 7.9999998}}, 3, 8},
               {8, 10, 1.5, {{7.9, 7.9}}, 2, 8.5}};
  for (const auto& c : cases) {
    for (const bool withLands : {false, true}) {
      // Lands are used only with detection on. Cases without them must give the same layers either
      // way.
      if (!withLands && !c.lands.empty()) continue;
      SCOPED_TRACE(testing::Message() << c.start << " " << c.end << " " << c.step << " " << withLands);
      krRotaryConfig config{};
      config.startRadius = c.start;
      config.endRadius = c.end;
      config.depthStep = c.step;
      // An end below 1 marks the case in inches, which needs the smaller tolerance.
      config.cutTolerance = c.end < 1 ? 0.0004 : 0.01;
      config.depthStepFactor = 0.5;
      config.flatLandDetection = withLands;
      const auto layers = CalculateRadialLayers(config, {c.lands, {}});
      EXPECT_EQ(layers.size(), c.count);
      EXPECT_NEAR(layers.back().distance, c.last, 1e-12);
      // The check before allows 1e-12 to both sides, but no layer may pass the limit even by that.
      EXPECT_GE(layers.back().distance, c.start);
    }
  }
}

// Shoulders of 7.2 and 4 below a bar of 12, as files hold them, and as meshes that keep a tolerance.
TEST(RadialLayers, RoundedShouldersLieWholeStepsApart) {
  krRotaryConfig config{};
  config.flatLandDetection = true;
  const auto getLevels = [&](const Bands& lands) {
    std::vector<double> levels;
    for (const auto& layer : CalculateRadialLayers(config, {lands, {}})) levels.push_back(layer.distance);
    return levels;
  };
  const struct {
    double step, factor;
    std::vector<double> levels;
  } cases[] = {
      {1.6, 0.5, {12, 10.4, 8.8, 7.2, 5.6, 4, 2.4, 0.8}}, {4.8, 1, {12, 7.2, 2.4}}, {6.4, 0.5, {12, 7.2, 4}}};
  for (const auto& c : cases) {
    for (const double beside : {2e-7, 0.004}) {
      SCOPED_TRACE(testing::Message() << c.step << ' ' << beside);
      config.endRadius = 12;
      config.depthStep = c.step;
      config.depthStepFactor = c.factor;
      config.cutTolerance = 2 * beside;
      // The shoulders are off in opposite directions, so one distance between them and the bar is
      // too long and the other too short. For a step of 1.6, 4.8 and a trifle must stay three
      // steps and not become four. For 6.4, the way from 7.2 to 4 falls just short of half a step
      // and must still give a level.
      const std::vector<double> levels = getLevels({{7.2 - beside, 7.2 - beside}, {4 + beside, 4 + beside}});
      ASSERT_EQ(levels.size(), c.levels.size());
      for (size_t i = 0; i < levels.size(); ++i) EXPECT_NEAR(levels[i], c.levels[i], 5 * beside);
    }
  }
  // On small parts the tolerance may be half a step. No layer becomes so much thicker.
  config.startRadius = 0.99;
  config.endRadius = 1.02;
  config.depthStep = 0.02;
  config.cutTolerance = 0.01;
  // The land is 0.022 below the end, over one step of 0.02 by less than the tolerance. Taking this
  // in one step would leave two levels, as the next would be at 0.978, too far below the start.
  // The factor is still 0.5 from the last case.
  EXPECT_EQ(getLevels({{0.998, 0.998}}).size(), 3);
}

TEST(RadialLayers, MayHaveOthersBetweenThem) {
  krRotaryConfig config{};
  config.startRadius = 2;
  config.endRadius = 10;
  config.depthStep = 3;
  config.cutTolerance = 0.9;
  config.depthStepFactor = 0.6;
  config.flatLandDetection = config.additionalCuts = true;
  config.islices = {
      .enabled = true, .depthStepCalculationMode = 1, .numberOfSlices = 2, .constantDepthStep = 1.4};
  const auto getLayers = [&] {
    std::vector<double> distances;
    for (const auto& layer : CalculateRadialLayers(config, {{{8.5, 8.5}}, {}})) {
      // The sign marks the layers of kind 1, which follow the main ones in the list.
      distances.push_back(layer.distance * (layer.kind == 1 ? -1 : 1));
    }
    return distances;
  };
  // The land at 8.5 is 1.5 below 10, less than 3 * 0.6 = 1.8, so it is an additional cut and not a
  // level. Two slices divide 7 to 4 at 5 and 6. There are none at 8 and 9, which would be 0.5 from
  // the cut at 8.5, nearer than the tolerance of 0.9.
  EXPECT_EQ(getLayers(), (std::vector<double>{10, 7, 4, -8.5, -5, -6}));
  config.additionalCuts = false;
  // Mode 0 goes by the constant step instead of the number of slices. A gap of 3 needs three
  // steps, which again makes two slices, now at 8 and 9 as well because the cut at 8.5 is gone.
  config.islices.depthStepCalculationMode = 0;  // two steps of 1.4 don't cover 3
  EXPECT_EQ(getLayers(), (std::vector<double>{10, 7, 4, -8, -9, -5, -6}));
  config.islices.enabled = config.flatLandDetection = false;
  config.startRadius = 0;
  config.toolRadius = 10;
  // The next step would be at 1, above the start of 0, but with a tool radius of 10 it is left
  // out.
  EXPECT_EQ(getLayers(), (std::vector<double>{10, 7, 4}));
}

TEST(RadialLayers, StopAtALandUnlessTheJobSaysOtherwise) {
  Job job;
  job.rotary.SetDepthStepMode(RotaryParams::DepthStepMode::DsmFlatlandDetectionMode);
  job.rotary.GetMachiningAreaRoughingParams().SetDepthStep(3);
  krRotaryConfig config = job.Read();
  config.startRadius = 0;
  std::vector<double> distances;
  for (const auto& layer : CalculateRadialLayers(config, {{{12, 12}}, {}}))
    distances.push_back(layer.distance);
  // More than four layers means that stepping goes on below the land. It also makes the index 3
  // valid.
  ASSERT_GT(distances.size(), 4);
  EXPECT_EQ(distances[3], 12) << "8 in three steps";
}

// As of a part that lies beyond the axis' base point.
TEST(RadialLayers, OnConesMayLieAtNegativeDistances) {
  krRotaryConfig config{};
  config.coneAngle = 0.5;
  config.startRadius = -5;
  config.endRadius = 5;
  config.depthStep = 4;
  std::vector<double> distances;
  for (const auto& layer : CalculateRadialLayers(config, {})) distances.push_back(layer.distance);
  // The next layer would be at -7, below the start of -5. Zero is no lower bound here, as it would
  // be for a radius.
  EXPECT_EQ(distances, (std::vector<double>{5, 1, -3}));
}

// In the bore of a tube there is nothing to cut. The rim of the mill has to reach it, too.
TEST(RadialLayers, EndInTheBoreOfATube) {
  const auto makeTube = [](double bore) {
    return Revolve({{-10, bore}, {-10, 20}, {50, 20}, {50, bore}, {-10, bore}});
  };
  const MeshPointer bar = Revolve({{-10, 20}, {50, 20}}), pipe = makeTube(13.1);
  std::vector<cadcam::krTTriangle<double>> sides = std::as_const(*bar).GetTriangles();
  // Keeps just the triangles whose corners all lie near the radius of 20. This works on copies,
  // because bar itself is still needed as a part and as a stock.
  std::erase_if(sides, [&](const auto& triangle) {
    return std::ranges::any_of(triangle.vertices, [&](uint32_t corner) {
      const Point3d p = bar->GetPoints()[corner] - kAxis.base;
      return std::hypot(p.y, p.z) < 19;
    });
  });
  const auto openBar = misc::MakeAutoPointer<cadcam::krTMesh<double>>(
      cadcam::krTMesh<double>(std::vector(std::as_const(*bar).GetPoints()), std::move(sides), kMetric));
  // Layers go down in steps of 2 until the rim of the mill, 5 from its middle, is inside the bore.
  // At 12 the rim is at hypot(12, 5) = 13, just within 13.1. For a part with a bore of 11 that
  // takes 8, where the rim is at 9.43. Stock grown by 1.5 starts at 21.5 and has a bore of 11.6,
  // so 9.5 is the first to fit. The dove mill stops at the wall's own radius.
  const struct {
    const char* name;
    MeshPointer part, stock;
    double tolerance, lowest;  // of the stock
    bool isDoveMill = false;
  } cases[] = {{"bar", bar, bar, 0, 2},
               {"bar without end faces", bar, openBar, 0, 2},
               {"tube", pipe, pipe, 0, 12},
               {"deeper part", makeTube(11), pipe, 0, 8},
               {"wider stock", pipe, pipe, 1.5, 9.5},
               {"bore as wide as the mill", pipe, makeTube(5), 0, 2},
               {"no wide end under the wall", pipe, pipe, 1.5, 13.1, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job;
    if (c.isDoveMill) {
      job.tool = C5AxisTool(misc::MakeAutoPointer<cadcam::krDoveMill>(
          cadcam::test::MakeDimensions(), cadcam::krTaperedTool::Taper{.angle = 10}));
    }
    job.rotary.GetMachiningAreaRoughingParams().SetDepthStep(2);
    krCollCtrlOpStockParams& stock = job.params.GetCollCtrlOpStockParams();
    stock.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
    // The tolerance now widens the stock, whereas the default mode in MeasuresPartAndStock shrinks
    // it.
    stock.SetStockOffsetMode(krCollCtrlOpStockParams::StockOffsetMode::SomExpand);
    stock.SetStockDefTolerance(c.tolerance);
    job.geometry.RotaryMachiningGeos.WallSurfaces = MakeList({c.part});
    job.geometry.StockDefinition = MakeList({c.stock});
    const auto layers = CalculateRadialLayers(job.Read(), {});
    EXPECT_NEAR(std::ranges::min(layers, {}, &kr::Rotary::ConeNormalDistance::distance).distance, c.lowest,
                1e-3);
  }
}

TEST(RadialLayers, HaveALimit) {
  krRotaryConfig config{};
  config.endRadius = 10;
  config.cutTolerance = 0.01;
  for (const bool withLands : {false, true}) {
    config.flatLandDetection = withLands;
    // The configuration is shared by both passes, so the slices switched on at the end of the
    // first have to be off again here.
    config.islices.enabled = false;
    // 10 less 1e-18 is still 10 in a double, so stepping down like this would never arrive. It has
    // to be refused.
    config.depthStep = 1e-18;
    EXPECT_THROW(CalculateRadialLayers(config, {{{8, 8}}, {}}), misc::krException);
    config.depthStep = 2;
    // The main step is fine now, and the tiny one is that of the slices between the layers.
    config.islices = {true, 0, 0, 1e-18};
    EXPECT_THROW(CalculateRadialLayers(config, {{{8, 8}}, {}}), misc::krException);
  }
}

TEST(Logger, WritesOverNothingButItsOwnTables) {
  const std::string path = testing::TempDir() + "rotarylog.csv";
  const auto read = [&] {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  };
  // The temporary stream is closed at the end of the statement, so the text is on disk before the
  // logger writes.
  std::ofstream(path) << "precious";
  Logger logger(path);
  logger.WriteCSV();
  logger.LogDuration("slice", 12.5, "{}");
  logger.LogDuration("start", Logger::kAllRadii);
  logger.WriteCSV();
  EXPECT_EQ(read(), "precious");
  // Empties the file. An empty one may be written to, unlike one with foreign text.
  std::ofstream(path, std::ios::trunc).close();
  logger.WriteCSV();
  const std::string table = read();
  EXPECT_EQ(table.substr(0, table.find('\n')),
            "radius,slice - duration,slice - extra,start - duration,start - extra");
  // Each radius has one row, and the entry for all radii has "n/a" in its place. Where a row has
  // no entry for a column pair, the duration is 0 and the extra text empty.
  EXPECT_NE(table.find("\nn/a,0,,"), std::string::npos);
  EXPECT_NE(table.find(",{},0,\n"), std::string::npos);
  Logger other(path);
  other.Append(logger);
  EXPECT_EQ(other.GetTable(), table);
  other.LogDuration("more", 1);
  // The file now holds the table that the first logger wrote. Another logger may replace it.
  other.WriteCSV();
  EXPECT_EQ(read(), other.GetTable());
  std::remove(path.c_str());
}

TEST(DebugHelper, DrawsWhenSwitchedOn) {
  const auto viewer = std::make_shared<ViewerLog>();
  glimpse::Visualizer::SetViewer(viewer);
  const kr::Rotary::SegmentVec segments{{{0, 0}, {1, 0}}, {{1, 0}, {1, 0.1}}};
  krRotaryConfig config{};
  // The debug level is still 0, which keeps the helper silent although its second argument is
  // true.
  DebugHelper(&config, true).ShowSegments(segments, "loop");
  EXPECT_EQ(viewer->log, "");
  config.debugLevel = 2;
  {
    DebugHelper helper(&config, true);
    // The second loop has no segments. It still gets an entry of its own, marked as empty.
    helper.ShowLoops({segments, {}}, "part");
    // The result isn't needed. The call uses up the name, so the next one has to add a number to
    // the first part.
    helper.MakeUniqueName("a", "b");
    EXPECT_EQ(helper.MakeUniqueName("a", "b"), "a2 b");
  }
  EXPECT_EQ(viewer->log,
            "clear;part/loop 0;part/loop 0;part/loop 0;part/loop 0;show;part/loop 1 empty ;show;");
  // The menu works on when the job is done.
  ASSERT_EQ(viewer->callbacks.size(), 2);
  testing::internal::CaptureStderr();
  for (const auto& callback : viewer->callbacks) {
    // The helper is gone by now, so the callbacks must not depend on it. Together they write the
    // loop once as C++ code and once as plain braces. The unknown name adds nothing to the output.
    callback("part/loop 0");
    callback("unknown");
  }
  // The viewer is shared by the whole program and would otherwise stay set for later tests.
  glimpse::Visualizer::SetViewer(nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "kr::Rotary::SegmentVec{kr::Rotary::Segment(kr::Rotary::Point(0,0),kr::Rotary::Point(1,0)),\n"
            "kr::Rotary::Segment(kr::Rotary::Point(1,0),kr::Rotary::Point(1,0.100000000000000006))}\n"
            "{\n  {{0,0},{1,0}},\n  {{1,0},{1,0.100000000000000006}}\n}\n");
}

}  // namespace
