#include "toolpathstrategies/multiblade/wheel/floorsurfaces.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/pickpoints.h"
#include "meshtools/splitintosmoothregions.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/wheel/surfaceextents.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;

// Some thousand triangles from all over the surface.
cadcam::krTMesh<double> ThinOut(const cadcam::krTMesh<double>& surface,
                                const std::function<Point(const Point&)>& getPlace) {
  cadcam::krTMesh<double>::Points points;
  cadcam::krTMesh<double>::Triangles triangles;
  // An odd step doesn't stay in one column of a regular mesh.
  const size_t count = surface.GetNumberOfTriangles(), step = (count / 5000) | 1;
  for (size_t i = 0; i < count; i += step) {
    const auto first = static_cast<uint32_t>(points.size());
    for (uint32_t k = 0; k < 3; ++k) points.push_back(getPlace(surface.GetTrianglePoint(i, k)));
    triangles.emplace_back(first, first + 1, first + 2);
  }
  return {std::move(points), std::move(triangles), surface.GetUnits()};
}

struct Weighed {
  meshtools::krMeshes surfaces;  // the heaviest first
  std::vector<double> weights;
};

Weighed SortByWeight(const meshtools::krMeshes& surfaces, const std::vector<double>& weights) {
  std::vector<size_t> order(surfaces.size());
  std::iota(order.begin(), order.end(), size_t(0));
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return weights[i]; });
  Weighed weighed;
  for (const size_t i : order) {
    if (i != order[0] && weights[i] <= 0) break;
    weighed.surfaces.push_back(surfaces[i]);
    weighed.weights.push_back(weights[i]);
  }
  return weighed;
}

struct Weighings {
  Weighed pastFeet, withFeet;  // of fillets
};

// How high the blades' points lie above the surfaces that are nearest to them, summed up for each surface:
// what runs into the body counts little, and so does what lies beside a surface whose rim is nearest.
Weighings WeighSurfaces(const meshtools::krMeshes& surfaces, const meshtools::krMeshes& blades,
                        const cadcam::krTCylCoordSpace<double>& space) {
  // Turned about the axis into almost one plane: triangles keep an area.
  constexpr double kFlat = 1e-3;
  const auto getPlace = [&](const Point& point) {
    const auto place = space.ToCylindrical(point);
    return Point(place.radius, place.height, kFlat * place.radius * place.angle);
  };
  std::vector<cadcam::krTMesh<double>> samples;
  for (const auto& surface : surfaces) samples.push_back(ThinOut(*surface, getPlace));
  std::map<int, const cadcam::krTMesh<double>*> byNumber;
  for (const auto& sample : samples) byNumber[static_cast<int>(byNumber.size())] = &sample;
  const distTool::krDistToolMeshPoint distance(byNumber);
  struct Height {
    int surface;  // the nearest one
    double pastFeet, withFeet;
  };
  const std::vector<Point> points = meshtools::PickPoints(blades);
  std::vector<Height> heights(points.size());
  misc::krParallelForEach({}, heights, [&](Height& height, size_t i) {
    const Point place = getPlace(points[i]);
    const auto nearest = distance.FindClosest(place);
    const auto getHeight = [&](const Point& normal) {
      return std::abs((place - nearest.closest).Dot(normal.Normalized()));
    };
    // What rises a little on its way round the axis is a wall in that plane, and nearer than the floor.
    height = {nearest.meshKey, getHeight({nearest.normal.x, nearest.normal.y, kFlat * nearest.normal.z}),
              getHeight(nearest.normal)};
  });
  std::vector<double> pastFeet(surfaces.size()), withFeet(surfaces.size());
  for (const Height& height : heights) {
    pastFeet[height.surface] += height.pastFeet;
    withFeet[height.surface] += height.withFeet;
  }
  return {SortByWeight(surfaces, pastFeet), SortByWeight(surfaces, withFeet)};
}

constexpr int kSteps = 100;  // each a percent

// Along which steps of this stretch of the profile the body has surfaces that are so near to it.
std::vector<char> FindCoveredSteps(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                                   const krRange& stretch, const meshtools::krMeshes& body,
                                   double tolerance) {
  const auto getStep = [&](const Point& point) {
    const auto place = space.ToCylindrical(point);
    const double t = contour.GetTAtPoint(place.radius, place.height);
    return std::clamp((t - stretch.min) / (stretch.max - stretch.min), 0.0, 1.0) * kSteps;
  };
  std::vector<char> covered(kSteps);
  for (const auto& mesh : body) {
    std::vector<double> steps;
    for (const Point& point : std::as_const(*mesh).GetPoints()) {
      const bool isOnProfile = std::abs(contour.GetSignedDistance(space, point)) < tolerance;
      steps.push_back(isOnProfile ? getStep(point) : -1);
    }
    for (const auto& triangle : std::as_const(*mesh).GetTriangles()) {
      const auto& [a, b, c] = triangle.vertices;
      const auto [first, last] = std::minmax({steps[a], steps[b], steps[c]});
      if (first < 0) continue;
      std::fill(covered.begin() + std::lround(first), covered.begin() + std::lround(last), 1);
    }
  }
  return covered;
}

// Whether the body has surfaces along this stretch of the profile, from end to end. Grooves may leave gaps.
bool IsCovered(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
               const krRange& stretch, const meshtools::krMeshes& body) {
  const std::vector<char> covered =
      FindCoveredSteps(space, contour, stretch, body, kProfileTolerance * contour.GetLength());
  const auto first = std::ranges::find(covered, 1),
             last = std::find(covered.rbegin(), covered.rend(), 1).base();
  return last - first >= 0.95 * kSteps && std::count(first, last, 1) >= 0.5 * kSteps;
}

// Those that matter together, and again without the lightest ones: a face at the floor's end may seem to be
// next to the blades, too, and so may the back that they reach through.
void AddHeaviest(const Weighed& weighed, std::vector<meshtools::krMeshes>& floors) {
  // The ends of blades may reach beyond the floor.
  const double enough = 0.9 * std::accumulate(weighed.weights.begin(), weighed.weights.end(), 0.0);
  meshtools::krMeshes floor;
  double sum = 0;
  for (size_t i = 0; i < weighed.surfaces.size() && (i == 0 || sum < enough); ++i) {
    floor.push_back(weighed.surfaces[i]);
    sum += weighed.weights[i];
  }
  // Fillets may leave dozens of slivers, and each attempt takes long.
  for (; !floor.empty(); floor.resize(floor.size() - 1 - floor.size() / 10)) floors.push_back(floor);
}

// Between flanges most of the blades may be nearer to these.
void AddEach(const Weighed& weighed, std::vector<meshtools::krMeshes>& floors) {
  for (const auto& surface : weighed.surfaces) floors.push_back({surface});
}

}  // namespace

meshtools::krMeshes SplitAtRounds(const meshtools::krMeshes& body, const meshtools::krMeshes& blades,
                                  const cadcam::krTCylCoordSpace<double>& space) {
  constexpr double kRoundEdge = 0.1;  // of the blades' size
  return meshtools::SplitMeshesAtRounds(body, kSharpCorner, kRoundEdge * GetSizeOfProfile(space, blades));
}

std::vector<meshtools::krMeshes> ListFloors(const meshtools::krMeshes& surfaces,
                                            const meshtools::krMeshes& blades,
                                            const cadcam::krTCylCoordSpace<double>& space) {
  if (surfaces.empty()) return {};
  const auto [pastFeet, withFeet] = WeighSurfaces(surfaces, blades, space);
  std::vector<meshtools::krMeshes> floors;  // the likeliest first
  AddHeaviest(pastFeet, floors);
  AddHeaviest(withFeet, floors);
  AddEach(withFeet, floors);
  return floors;
}

bool IsProfileOfFloor(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                      const meshtools::krMeshes& body, const krRange& feet) {
  const krRange floor = {0, contour.GetLength()};
  if (feet.min > feet.max) return true;  // there are no blades
  const krRange shared = {std::max(floor.min, feet.min), std::min(floor.max, feet.max)};
  // Along some surfaces that aren't the floor all feet lie at one place.
  return feet.min < feet.max && !IsBeside(floor, feet) && IsCovered(space, contour, shared, body);
}

krRange FindFeet(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                 const meshtools::krMeshes& blades) {
  std::vector<Point> points;
  for (const auto& mesh : blades) {
    const auto& own = std::as_const(*mesh).GetPoints();
    points.insert(points.end(), own.begin(), own.end());
  }
  std::vector<double> heights(points.size());
  misc::krParallelForEach(
      {}, heights, [&](double& height, size_t i) { height = contour.GetSignedDistance(space, points[i]); });
  krRange feet = {1e308, -1e308};
  if (points.empty()) return feet;
  const auto [lowest, highest] = std::ranges::minmax(heights);
  const double highestFoot = std::lerp(std::max(0.0, lowest), highest, 0.25);
  for (size_t i = 0; i < points.size(); ++i) {
    if (heights[i] > highestFoot) continue;
    const auto place = space.ToCylindrical(points[i]);
    const double t = contour.GetTAtPoint(place.radius, place.height);
    feet = {std::min(feet.min, t), std::max(feet.max, t)};
  }
  return feet;
}

double GetSizeOfFeet(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& body,
                     const meshtools::krMeshes& blades) {
  constexpr double kHighestFoot = 0.05;  // above the lowest one, as a part of the blades' size
  const distTool::krDistToolMeshPoint toBody(meshtools::NumberMeshes(body));
  const std::vector<Point> points = meshtools::PickPoints(blades);
  std::vector<double> distances(points.size());
  misc::krParallelForEach({}, distances,
                          [&](double& distance, size_t i) { distance = toBody.GetDistance(points[i]); });
  const double highest =
      *std::ranges::min_element(distances) + kHighestFoot * GetSizeOfProfile(space, blades);
  cadcam::kr2dBoundingBox<double> box;
  for (size_t i = 0; i < points.size(); ++i) {
    if (distances[i] > highest) continue;
    const auto place = space.ToCylindrical(points[i]);
    box.Extend({place.radius, place.height});
  }
  return box.GetDiagonalLength();
}

int GetShareFollowed(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                     const meshtools::krMeshes& body, const krRange& feet, double tolerance) {
  constexpr double kClose = 0.001;  // as a part of the feet's length
  if (feet.min > feet.max) return 100;
  // Blades may lean over the ends of the body, too: only what it has beyond those of the profile is missing.
  const double near = kProfileTolerance * contour.GetLength();
  const krRange reach = GetReach(space, contour, body, {-near, near});
  const krRange shared = {std::max(reach.min, feet.min), std::min(reach.max, feet.max)};
  const std::vector<char> followed =
      FindCoveredSteps(space, contour, shared, body, tolerance + kClose * (shared.max - shared.min));
  return static_cast<int>(std::ranges::count(followed, 1));
}

double GetShareBeyond(const krContour& contour, const krRange& feet) {
  if (feet.min >= feet.max) return 0;
  const double beyond = std::max(0.0, -feet.min) + std::max(0.0, feet.max - contour.GetLength());
  return 100 * beyond / (feet.max - feet.min);
}

}  // namespace RotConfSpace
