// A shaft with two bosses, from its mesh to the cuts of each layer.
#include "toolpathstrategies/rotary/slicebodies.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "meshtools/krrevolvedprofilemeshcreator.h"
#include "platform/tpengine/job/c5axistool.h"
#include "platform/tpengine/job/kr5axgeoset.h"
#include "platform/tpengine/params/kr5axparams.h"
#include "platform/tpengine/params/krcollctrlopstockparams.h"
#include "platform/tpengine/params/krmachiningarearoughingparams.h"
#include "platform/tpengine/params/krrotarymachiningbasedtpcalcparams.h"
#include "platform/tpengine/params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/rotary/createcutsforradius.h"

namespace {

using namespace kr::Rotary;
using Mesh = cadcam::krTMesh<double>;
using Point3d = cadcam::krTPoint3d<double>;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

// A piece of a ring about the x axis, from one x, radius and angle to another, in steps of 2 degrees.
void AddRingPiece(Mesh& mesh, const Point3d& from, const Point3d& to) {
  const int steps = static_cast<int>(std::lround((to.z - from.z) / 2));
  std::vector<Point3d> points;
  for (int i = 0; i <= steps; ++i) {
    const double angle = (from.z + 2 * i) * mathdef::kDegToRad;
    for (const double radius : {from.y, to.y}) {
      for (const double x : {from.x, to.x})
        points.emplace_back(x, radius * std::cos(angle), radius * std::sin(angle));
    }
  }
  std::vector<cadcam::krTTriangle<double>> triangles;
  const auto addQuad = [&](uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    triangles.emplace_back(a, b, c);
    triangles.emplace_back(a, c, d);
  };
  for (uint32_t i = 0; i < static_cast<uint32_t>(steps); ++i) {
    const uint32_t p = 4 * i, q = p + 4;
    addQuad(p, q, q + 1, p + 1);          // inside
    addQuad(p + 2, p + 3, q + 3, q + 2);  // outside
    addQuad(p, p + 2, q + 2, q);          // at the lower x
    addQuad(p + 1, q + 1, q + 3, p + 3);
  }
  const uint32_t last = 4 * static_cast<uint32_t>(steps);
  addQuad(0, 1, 3, 2);
  addQuad(last, last + 2, last + 3, last + 1);
  mesh.Append(Mesh(std::move(points), std::move(triangles), kMetric));
}

struct Job {
  explicit Job(double turned = 0) {
    const auto shaft =
        meshtools::RevolveProfileAroundAxis({{0, 20}, {80, 20}}, {1, 0, 0}, {0, 0, 0}, 0.003, kMetric);
    for (const double center : {0.0, 120.0}) {
      AddRingPiece(*shaft, {30, 19, center + turned - 20}, {50, 25, center + turned + 20});
    }
    using List = std::vector<misc::krAutoPointer<Mesh>>;
    geometry.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{shaft});
    geometry.StockDefinition = misc::MakeAutoPointer<List>(
        List{meshtools::RevolveProfileAroundAxis({{0, 25}, {80, 25}}, {1, 0, 0}, {0, 0, 0}, 0.003, kMetric)});
    krCollCtrlOpStockParams& stock = params.GetCollCtrlOpStockParams();
    stock.SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
    stock.SetStockOffsetMode(krCollCtrlOpStockParams::StockOffsetMode::SomExpand);
    stock.SetStockDefTolerance(0.01);
    params.SetMaxStepoverDistance(2.4);
    params.SetResearchProjectSettings(L"subdivide_factor=16");  // the shaft is round enough
    auto& rotary = params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
    rotary.SetRotationAxisDirection({1, 0, 0});
    rotary.GetMachiningAreaRoughingParams().SetDepthStep(2.5);
  }
  rotary::krRotaryConfig Read() const { return rotary::CreateConfiguration(params, tool, geometry); }

  const C5AxisTool tool{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      kMetric, 6, 20, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
      cadcam::CreateCylindricalArbor(6, 10, kMetric)})};
  kr5axGeoSet geometry;
  kr5axParams params{kMetric};
};

double GetCutLength(const StockAndPartSlices& slices, const rotary::krRotaryConfig& config) {
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  double length = 0;
  for (const auto& pocket : CreateCutsForRadius(slices, {}, config, logger, debug, "").cuts) {
    for (const auto& region : pocket) {
      for (const CutWithLeads& cut : region) {
        length += Geometry::GetLength(Geometry::PolylineToSegments(cut.cut.points), slices.part.GetRadius());
      }
    }
  }
  return length;
}

TEST(SliceBodies, FindsBossesAtEachLayer) {
  for (const double turned : {0.0, 60.0}) {
    const Job job(turned);
    const rotary::krRotaryConfig config = job.Read();
    const auto slices = CreateStockAndPartSlices(config, {{0, 22.5}, {0, 20}}, {});
    ASSERT_EQ(slices.size(), 2);
    for (size_t i = 0; i < 2; ++i) {
      const SlicerResult& part = slices[i].part;
      const double radius = part.GetRadius();
      // From x = 27 to 53, and beside the walls.
      const struct {
        double degrees, x;
        bool isFree;
      } cases[] = {{0, 40, false},     {120, 40, false}, {120, 26.9, true}, {120, 27.1, false},
                   {120, 52.9, false}, {0, 53.1, true},  {60, 40, true},    {26, 40, false},
                   {30, 40, true},     {-30, 40, true}};
      for (const auto& c : cases) {
        EXPECT_EQ(part.IsInside({(c.degrees + turned) * mathdef::kDegToRad * radius, c.x}), c.isFree)
            << radius << ": " << c.degrees << " " << c.x;
      }
      ASSERT_TRUE(slices[i].stock.has_value());
      EXPECT_TRUE(slices[i].stock->IsInside({radius, 82.9}));
      EXPECT_FALSE(slices[i].stock->IsInside({radius, 83.1}));
    }
    EXPECT_NEAR(GetCutLength(slices[0], config), 4710, 47);
    EXPECT_NEAR(GetCutLength(slices[1], config), 4160, 42);
  }
}

}  // namespace
