// A host that finishes the blades of a small wheel with a ball mill, and draws it with the tool's path.
#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>
#include <iostream>
#include <map>
#include <numbers>
#include <vector>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krmills.h"
#include "cutcheck.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krlinkparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "shapedepot/krshapedepot.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;

constexpr auto mm = measures::krUnitsFactory::Metric;
// Also the hub's key in the map of surfaces, after the blades' keys 0 to 4.
constexpr int kBlades = 5;
constexpr double kBallRadius = 3;

// On the hub at height 0 and at the blades' tips at height 1; the share runs from the outer to the inner end.
Point GetPoint(double share, double height, double angle) {
  // A quarter of an ellipse. At share 0 the radius is 100 and z is 8 * height, so the blade stands
  // up along the axis; at share 1 z is 60 and the radius 20 + 35 * height, so it stands out
  // radially.
  const double a = share * std::numbers::pi / 2;
  const double radius = 100 - (80 - 35 * height) * std::sin(a), z = 60 - (60 - 8 * height) * std::cos(a);
  return {radius * std::cos(angle), radius * std::sin(angle), z};
}

// Round a twisted blade of even thickness with round edges.
Point GetBladePoint(int blade, double round, double height) {
  constexpr double kHalfThickness = 1.2, kFrom = 0.02, kTo = 0.95, kStep = 1e-4;
  const auto getMiddle = [&](double share, double h) {
    // Adding the share to the angle twists the blade by one radian from the outer to the inner
    // end.
    return GetPoint(share, h, 2 * std::numbers::pi * blade / kBlades + share);
  };
  // Along one side, round the edge, back, and round the other edge.
  const double side = round < 0.5 ? 1 : -1, part = std::fmod(round, 0.5) / 0.4;
  const double way = kFrom + (kTo - kFrom) * std::min(part, 1.0), share = side > 0 ? way : kFrom + kTo - way;
  // Reaches pi at part = 1.25, a half circle. For round = 0.45, part is 1.125 and the turn pi / 2,
  // which puts the point 1.2 beyond the inner end. At round = 0.5 the side changes its sign as the
  // turn falls back to 0, so the outline has no jump.
  const double turn = std::max(0.0, part - 1) * 4 * std::numbers::pi;
  const Point along = (getMiddle(share + kStep, height) - getMiddle(share - kStep, height)).Normalized();
  // Needs no normalizing, because the cross product below is normalized.
  const Point up = getMiddle(share, height + kStep) - getMiddle(share, height - kStep);
  return getMiddle(share, height) +
         (along.Cross(up).Normalized() * std::cos(turn) + along * std::sin(turn)) * (side * kHalfThickness);
}

// The surface of a function of two shares; the first closes the surface.
template <class GetPlace>
misc::krAutoPointer<Mesh> MakeMesh(int around, int across, const GetPlace& getPlace) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // The remainder makes the last column use exactly the points of the first, so no gap can arise
  // from rounding. The other direction isn't wrapped and keeps two open rims.
  const auto get = [&](int i, int j) { return getPlace(double(i % around) / around, double(j) / across); };
  for (int i = 0; i < around; ++i) {
    for (int j = 0; j < across; ++j) {
      triangles.AddTriangle(get(i, j), get(i + 1, j), get(i + 1, j + 1));
      triangles.AddTriangle(get(i, j), get(i + 1, j + 1), get(i, j + 1));
    }
  }
  auto mesh = misc::MakeAutoPointer<Mesh>(mm);
  mesh->Assign(triangles);
  return mesh;
}

// Seen from above.
void Draw(std::ostream& svg, const std::vector<cutcheck::Position>& positions) {
  svg << "<svg xmlns=\"http://www.w3.org/2000/svg\" viewBox=\"-130 -130 260 260\" fill=\"none\">\n"
         "<circle r=\"100\" fill=\"gainsboro\"/><circle r=\"20\" fill=\"white\"/>\n";
  const auto draw = [&svg](const char* style, const std::vector<Point>& points) {
    svg << "<path " << style << " d=\"M";
    // SVG takes the coordinate pairs after the first one behind M as line ends. Its y axis points
    // down, hence the minus; coordinates are rounded to 0.05.
    for (const Point& p : points)
      svg << std::round(p.x * 20) / 20 << ' ' << -std::round(p.y * 20) / 20 << ' ';
    svg << "\"/>\n";
  };
  for (int blade = 0; blade < kBlades; ++blade) {
    std::vector<Point> tip;
    // Step 240 repeats point 0 and closes the outline.
    for (int i = 0; i <= 240; ++i) tip.push_back(GetBladePoint(blade, i % 240 / 240.0, 1));
    draw("fill=\"darkgray\"", tip);
  }
  std::vector<Point> line;
  for (size_t i = 0; i < positions.size(); ++i) {
    line.push_back(positions[i].tip);
    // A line is drawn when the next position is of the other kind or there is none; until then
    // points are collected.
    if (i + 1 < positions.size() && positions[i + 1].isLink == positions[i].isLink) continue;
    draw(positions[i].isLink ? "stroke=\"royalblue\" stroke-width=\"0.2\""
                             : "stroke=\"crimson\" stroke-width=\"0.2\"",
         line);
    // The next line starts at the last point of this one, so the drawn path has no gaps and the
    // joining piece takes the colour of what follows.
    line = {positions[i].tip};
  }
  svg << "</svg>\n";
}

}  // namespace

int main() try {
  krMeshArray blades, hubs;
  std::map<int, const Mesh*> surfaces;
  const auto hub = MakeMesh(
      180, 90, [](double around, double share) { return GetPoint(share, 0, 2 * std::numbers::pi * around); });
  hubs.AddMesh(*hub);
  surfaces[kBlades] = hub.Get();
  // These pointers and hub own the meshes, while the map holds bare addresses, so they must live
  // as long as the distance query at the end uses it.
  std::array<misc::krAutoPointer<Mesh>, kBlades> meshes;
  for (int blade = 0; blade < kBlades; ++blade) {
    meshes[blade] = MakeMesh(300, 20, [blade](double round, double height) {
      return GetBladePoint(blade, round, 1.05 * height - 0.05);  // from below the hub's surface
    });
    blades.AddMesh(*meshes[blade]);
    surfaces[blade] = meshes[blade].Get();
  }

  krShapeDepot job(mm);
  krImpellerGeos wheel;
  wheel.SetBladeSurfaces(blades);
  wheel.SetHubSurfaces(hubs);
  job.SetImpellerGeos(wheel);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(
      cadcam::krTypedRevolvedTool::Dimensions{.units = mm,
                                              .diameter = 2 * kBallRadius,
                                              .fluteLength = 20,
                                              .shoulderLength = 60,
                                              .holder = cadcam::CreateCylindricalHolder(30, 20, mm),
                                              .arbor = cadcam::CreateCylindricalArbor(30, 20, mm)}));
  kr5axParams& params = job.GetMachParam();
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  // The method chosen here and the parameter group filled below belong together: blade finishing
  // is set in the impeller parameters.
  methods.SetMethod(krTpCalcMethodsParams::Method::TcmMultiBladePartsBased);
  krImpellerParams& impeller = methods.GetImpellerParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBladeFinishing);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(3);
  impeller.GetCutParams().SetAutodetectDimensionAndPositionFlg(true);
  params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
  interact::krUpdateHandlerGeneric handler;
  job.SetUpdateHandler(handler);

  krShapeDepot::krCollisionsReport collisions;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(collisions));
  std::ofstream svg("wheel.svg");
  Draw(svg, positions);
  // Measures against the meshes built above, hub and blades alike, independently of what the
  // calculation reports.
  const distTool::krDistToolMeshPoint distance(surfaces);
  double deepest = 0;
  for (const cutcheck::Position& position : positions) {
    // The ball's centre lies one radius up the axis from the tip. A centre 2.99 from the nearest
    // surface means a cut of 0.01; positions that keep clear give a negative value, which the
    // start at 0 absorbs. Links are measured too.
    const Point center = position.tip + position.axis * kBallRadius;
    deepest = std::max(deepest, kBallRadius - distance.GetDistance(center));
  }
  std::cout << "The wheel's path has " << positions.size() << " positions; the ball cuts " << deepest
            << " mm into it; see wheel.svg\n";
  // Flushing first brings out write errors, which make the stream false. An empty path would leave
  // the deepest cut at 0 and so has to be ruled out separately.
  return svg.flush() && !positions.empty() && deepest <= params.GetCutTolerance() ? 0 : 1;
} catch (const misc::krException& exception) {
  std::cerr << misc::ToNarrowString(exception.GetMessageWithHistory()) << "\n";
  return 1;
}
