/*
 * Slices a blade into layers from hub to shroud. The slices between the two come from the rotary
 * slicer; the outermost layers are built from the silhouette curves along which the blade ends,
 * with normals looked up at the nearest mesh vertex. The slices come first, because they decide
 * how many end curves are kept and whether these are closed. A blade that ends too far above the
 * hub raises an exception.
 */
#include <algorithm>
#include <limits>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "cadcam/spatial/krnearesttree.h"
#include "meshtools/blades/bladeslicing.h"
#include "meshtools/blades/cleancutresult.h"
#include "meshtools/blades/krpolylinemorphingstrategy.h"
#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "meshtools/slicing/krrotaryslicenotoolcalculator.h"
#include "meshtools/slicing/krrotaryslicenotoolresultconverter.h"
#include "misc/threads/krparallelfor.h"

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Analyzer = RotConfSpace::krImpellerSilhouetteAnalyzer;
using Layer = krRotarySliceNoToolResult::Layer;
using RotConfSpace::krContour;

krRotarySliceNoToolResult SliceBetween(const krBladeSlicingInput& input) {
  const auto box = input.blade->GetBoundingBox();
  krRotarySliceNoToolPrivateParams params;
  params.PreparedMesh = input.preparedBlade;
  params.PreparedMeshBox = box;
  params.SetRotaryAxisBasePoint(input.space.GetOrigin());
  params.SetRotaryAxisDirection(input.space.GetRotationAxis());
  params.SetFloorContour(input.hub);
  // The slices keep ten tolerances away from hub and shroud: a tolerance of 0.01 gives offsets of
  // 0.1 and -0.1. The layers on the contours themselves are added by SliceBlade.
  params.SetFirstFloorOffset(10 * input.tolerance);
  params.ShroudContour = input.shroud;
  params.ShroudOffset = -10 * input.tolerance;
  params.OffsetBlendValues = DetermineRotarySlicingSteps(input);
  params.SetTolerance(input.tolerance);
  params.SetLineConnectTolerance(0.05 * box.GetDiagonalLength());
  params.SilhouetteAngle = 15;
  params.IgnoreCutDirection = true;
  krPolylineMorphingStrategy strategy;
  return std::move(*CalculateRotarySlices(params, strategy));
}

struct BladeEnds {
  Analyzer::Curves onHub, onShroud;
};

// Along which lines the blade ends, those of most extent.
BladeEnds FindBladeTrailings(const krBladeSlicingInput& input, const krContour& hub, const krContour& shroud,
                             size_t count) {
  constexpr double kGapFactor = 10, kMostAngle = std::numbers::pi / 18;
  // The limits below scale with the longer contour: at a length of 200, 1 for classifying and
  // joining and 0.2 for spikes.
  const double length = std::max(hub.GetLength(), shroud.GetLength());
  Analyzer::ClassifiedCurves curves = Analyzer::ClassifySilhouetteCurves(
      *input.preparedBlade, input.space, hub, shroud, 0.005 * length, kMostAngle);
  // Joining goes on until no ends are left to join, and only then are the curves ranked, since a
  // piece may be too short to be kept until it is joined. Sorting has to come before the cut to
  // count, which drops the tail of the list. Hub and shroud share curves.others, the hub being
  // served first.
  const auto finish = [&](Analyzer::Curves& list, const krContour& profile) {
    while (Analyzer::JoinNearestEnds(list, curves.others, 0.005 * length, kGapFactor)) continue;
    for (auto& curve : list) Analyzer::RemoveSpikes(curve, 0.001 * length);
    SortCurvesByContourSpan(input.space, profile, list);
    KR_ASSERT(list.size() >= count);
    list.resize(count);
  };
  finish(curves.first, hub);
  finish(curves.second, shroud);
  return {std::move(curves.first), std::move(curves.second)};
}

// Finds the nearest vertex that has a normal.
class NormalFinder {
 public:
  explicit NormalFinder(const cadcam::krOpenMesh& mesh) {
    std::vector<cadcam::krNearestTree::Box> boxes;
    for (const auto vertex : mesh.vertices()) {
      const auto& normal = mesh.normal(vertex);
      // Left out before normalizing, as a zero vector has no direction. Points, normals and boxes
      // are filled together, so one index serves all three.
      if (normal == cadcam::krOpenMesh::Normal(0, 0, 0)) continue;
      normals_.push_back(Point(normal[0], normal[1], normal[2]).Normalized());
      points_.push_back(OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh, vertex));
      boxes.emplace_back(points_.back(), points_.back());
    }
    tree_ = cadcam::krNearestTree(boxes);
  }

  // The mesh must have a vertex with a normal. The result refers into this object, which therefore
  // has to outlive it.
  const Point& GetNormal(const Point& place) const {
    std::pair<double, uint32_t> nearest{std::numeric_limits<double>::max(), 0};
    tree_.Visit(place, nearest.first, [&](uint32_t at) {
      const uint32_t vertex = tree_.GetOrder()[at];
      nearest = std::min(nearest, {SquaredDistance(points_[vertex], place), vertex});
      // The returned distance narrows the search as nearer vertices turn up. Equal distances go to
      // the lower index through the comparison of pairs.
      return nearest.first;
    });
    return normals_[nearest.second];
  }

 private:
  std::vector<Point> points_, normals_;
  cadcam::krNearestTree tree_;
};

// The segment of the profile beside which the point lies.
uint64_t FindSegment(const krContour& profile, const cadcam::krTCylPoint<double>& place) {
  const double t = profile.GetTAtPoint(place.radius, place.height);
  const auto& elements = profile.GetElements();
  // Leaving out the first and last element keeps the result on a real segment, even for a t beyond
  // the ends. With t values 0, 1, 2, 3 a place at 1.5 gives segment 1, and one at 3 gives segment
  // 2. The profile needs at least two elements.
  const auto next = std::upper_bound(elements.begin() + 1, elements.end() - 1, t,
                                     [](double value, const auto& element) { return value < element.t; });
  return static_cast<uint64_t>(next - elements.begin() - 1);
}

Layer MakeEndLayer(const Analyzer::Curves& curves, const krContour& profile, const krBladeSlicingInput& input,
                   const NormalFinder& normals, bool isClosed) {
  // Sized beforehand, so that each parallel task writes only to its own line and needs no lock.
  std::vector<CutLine> lines(curves.size());
  misc::krParallelForEach({}, curves, [&](const auto& curve, size_t i) {
    CutLine& line = lines[i];
    for (const Point& point : curve.points)
      line.push_back(
          {point, normals.GetNormal(point), FindSegment(profile, input.space.ToCylindrical(point))});
    if (isClosed) Close(line);
  });
  return krRotarySliceNoToolResultConverter::Convert(profile.ToPolyLine(), input.space, lines);
}

void RequireBladeOnHub(const Analyzer::Curves& onHub, const krContour& hub, const krContour& shroud,
                       const cadcam::krTCylCoordSpace<double>& space) {
  // The widest distance between points of the two contours sets the scale: at a width of 50 the
  // blade may end up to 0.5 above the hub. Points below the hub have a negative distance and pass.
  double width = 0;
  for (const auto& a : hub.GetElements()) {
    for (const auto& b : shroud.GetElements()) width = std::max(width, Distance(a.GetPoint(), b.GetPoint()));
  }
  for (const auto& curve : onHub) {
    for (const Point& point : curve.points) {
      if (hub.GetSignedDistance(space, point) <= 0.01 * width) continue;
      throw misc::krException(0,
                              L"meshtools::krFindHubShroudCut::ExtendByHubShroudCut: "
                              L"Distance from blade to hub too large. Missing fillet?");
    }
  }
}

}  // namespace

krRotarySliceNoToolResult SliceBlade(const krBladeSlicingInput& input) {
  krRotarySliceNoToolResult result = SliceBetween(input);
  std::vector<Layer>& layers = result.Layers;
  if (layers.empty()) return result;
  // Taken from the slices alone, before the end layers join the list; the end layers then follow
  // the majority.
  const bool isClosed = AreMostCutsClosed(layers);
  const auto hub = krContour::FromPolyLine(*input.hub), shroud = krContour::FromPolyLine(*input.shroud);
  const BladeEnds ends = FindBladeTrailings(input, *hub, *shroud, GetMedianCutCount(layers));
  RequireBladeOnHub(ends.onHub, *hub, *shroud, input.space);

  const NormalFinder normals(*input.preparedBlade);
  layers.insert(layers.begin(), MakeEndLayer(ends.onHub, *hub, input, normals, isClosed));
  layers.push_back(MakeEndLayer(ends.onShroud, *shroud, input, normals, isClosed));
  // Hub and shroud are the two ends of the blend range, and the order of the layers has to match
  // it.
  layers.front().OffsetBlendValue = 0;
  layers.back().OffsetBlendValue = 1;
  return result;
}

}  // namespace meshtools
