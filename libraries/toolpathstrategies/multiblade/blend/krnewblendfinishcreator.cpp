/*
 * Builds the cuts that finish the corner between a blade and the hub, and spreads them over
 * heights from 0 to 1. Create turns two reference cuts into closed curves of ball centres, one
 * along the hub and one along the blade, and has the space between them filled with paths of a
 * rolling ball. Each path, and in helical jobs each round between two paths, becomes a blade of
 * its own. Create doesn't call CheckParams, so unsupported settings have to be turned away before.
 * SetBlendHeights works on the layers afterwards and relies on their being in the order of Create.
 */
#include "toolpathstrategies/multiblade/blend/krnewblendfinishcreator.h"

#include <algorithm>
#include <cmath>

#include "cadcam/planar/kr3dpolylineutils.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "misc/kruserbreak.h"
#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/finishing/assignbladepositions.h"
#include "toolpathstrategies/multiblade/finishing/detectbladeedges.h"

namespace RotConfSpace {

namespace {

using Helper = krImpellerParamsHelper;
using Params = krImpellerBlendFinishParams;
using Path = krGeodesicInterface::Path;
using Point = krToolPosition::Point;
using PolyLine = krNewBlendFinishCreator::PolyLine;
namespace Utils = cadcam::kr3dPolyLineUtils;

constexpr double kFootAngle = mathdef::kPi / 6;  // a blade rises more steeply than this from the hub

bool IsSteepLast(const kr5axParams& params) {
  return Helper::GetBlendFinishParams(params).GetSequencingMode() == Params::SequencingMode::SeqSteepLast;
}

PolyLine GetCenters(const Path& path) {
  PolyLine centers;
  for (const auto& point : path) centers.AddPoint(point.center);
  return centers;
}

// Starts a closed curve at its point nearest to the given one.
void StartAt(const Point& point, PolyLine& curve) {
  Utils::SetBeginAtParameter(Utils::GetClosestParameter(curve, point), curve);
}

// Where a ball nearly fits into a fillet both flanks of its way mix at a blade's ends: leaves out what leads
// back.
PolyLine RemoveFolds(const PolyLine& curve) {
  std::vector<Point> points;
  for (const Point& point : curve.GetPoints()) {
    // A point is dropped when the step to the new one goes against the step that led to it. On a
    // line, 0, 1, 2, 1.5, 3 becomes 0, 1, 1.5, 3: the 2 goes as soon as 1.5 arrives. The first
    // point stays in any case, and folds across the start of a closed curve aren't seen.
    while (points.size() > 1 && (point - points.back()).Dot(points.back() - points[points.size() - 2]) < 0)
      points.pop_back();
    points.push_back(point);
  }
  return PolyLine(points);
}

// The points between flanks and edges. A closed path may start anywhere.
std::vector<Point> FindEdgePoints(PolyLine centers, const Point& reference, bool isCounterClockwise) {
  StartAt(reference, centers);
  std::vector<Point> points;
  for (const double t : FindBladeSystemPoints(centers, isCounterClockwise))
    points.push_back(Utils::GetPointAtParameter(centers, t));
  // Callers pick from these points by index, 0 to 3, so any other count has to stop here.
  if (points.size() != 4)
    throw misc::krException(0, L"The edges of a blade were not found on a path round it");
  return points;
}

std::shared_ptr<krBlade> MakeBlade(const Path& path, const std::vector<Point>& edgePoints,
                                   bool isCounterClockwise) {
  const auto cut = std::make_shared<krCut>();
  for (const auto& point : path) {
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter(point.center);
    // The direction leads from the contact to the ball's centre, so going back along it gives the
    // place on the surface.
    position->referencePoint = point.center - point.direction;
    position->referenceNormal = point.direction;
    position->isMarked = point.isSpare;
    cut->push_back(position);
  }
  // A path ends at the very centre it began with. A round of the helix ends on the next path
  // instead, and so stays open.
  cut->SetClosed(path.front().center == path.back().center);
  AssignBladePositions(edgePoints, *cut);
  const auto slice = std::make_shared<krSlice>();
  slice->SetType(isCounterClockwise ? krSliceType::AllAroundCounterClockwise
                                    : krSliceType::AllAroundClockwise);
  slice->push_back(cut);
  const auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  return blade;
}

}  // namespace

void krNewBlendFinishCreator::CheckParams(const kr5axParams& params) {
  const Params& blend = Helper::GetBlendFinishParams(params);
  constexpr auto kReference = Params::RangeDeterminationMode::RdmReferenceTool;
  if (Helper::GetImpellerParams(params).GetCutParams().GetBladeFinishingMode() !=
      krImpellerCutParams::BladeFinishingMode::BfmFull)
    throw misc::krException(0, L"New blend finish only supports full contour.");
  if (blend.GetHubRangeDeterminationMode() != kReference ||
      blend.GetBladeRangeDeterminationMode() != kReference)
    throw misc::krException(0, L"New blend finish only supports reference tool.");
  if (blend.GetSequencingMode() != Params::SequencingMode::SeqSteepFirst && !IsSteepLast(params))
    throw misc::krException(0, L"New blend finish only supports steep first or steep last sequencing.");
  // NaN fails the comparison, and infinity the second test. The number of paths comes from a
  // division by the stepover.
  if (!(blend.GetStepover() > 0 && std::isfinite(blend.GetStepover())))
    throw misc::krException(0, L"The stepover of a blend finish must be above 0");
}

// Counter-clockwise, from the trailing edge or from the point farthest from there.
PolyLine krNewBlendFinishCreator::CreateBoundaryCurve(PolyLine curve, const krLongestCut& cut) const {
  if (curve.GetPoints().size() < 3) throw krcadcamException(2230);
  if (cut.slice->IsClockwise()) curve.Reverse();
  const auto startAtTrailingEdge = [&] {
    StartClosedPolylineAtLowestT(*input_.space, *input_.hubContour, curve);
  };
  startAtTrailingEdge();
  // Folds lie at the blade's ends, and RemoveFolds can't see across the start of the curve. So the
  // start moves a quarter of the length away from the trailing edge while folds are removed, and
  // goes back afterwards.
  Utils::SetBeginAtParameter(Utils::GetParameterAtLength(curve, curve.GetLength() / 4), curve);  // on a flank
  curve = RemoveFolds(curve);
  startAtTrailingEdge();
  if (Helper::IsStartFromTrailingEdge(params_)) return curve;
  const Point start = curve.GetPoints().front();
  StartAt(*std::ranges::max_element(curve.GetPoints(), {},
                                    [&](const Point& point) { return cadcam::Distance(point, start); }),
          curve);
  return curve;
}

PolyLine krNewBlendFinishCreator::CreateCurveOnHub() const {
  const distTool::krDistToolMeshPoint hub({{0, input_.hub.Get()}});
  const PolyLine above =
      GetHubContactCurve(input_.referenceOnHub, input_.referenceRadius - input_.toolRadius);
  PolyLine centers;
  for (const Point& point : above.GetPoints()) {
    const auto nearest = hub.FindClosest(point);
    if (!(nearest.distance > 0)) throw misc::krException(30636, L"Projection on hub failed");
    // Moves the point along its line to the hub until it is a ball radius away: from 5 above the
    // hub it comes down to 3 if the radius is 3. At distance 0 there would be no direction.
    centers.AddPoint(nearest.closest + (point - nearest.closest) * (input_.ballRadius / nearest.distance));
  }
  return CreateBoundaryCurve(centers, input_.referenceOnHub);
}

// A fillet that the larger ball nearly fits into touches it anywhere. From a little higher the wall is nearer
// than the fillet's foot. A ball inside the one that touches the blade there is free, too.
PolyLine krNewBlendFinishCreator::CreateCurveOnBlade() const {
  const double overlap = Helper::GetBlendFinishParams(params_).GetBladeOverlap();
  const double cosineAtFoot = std::cos(kFootAngle);
  PolyLine centers;
  for (const auto& position : *input_.referenceOnBlade.cut) {
    const Point up = position->GetHubDir();
    Point contact, away = up;
    // Climbs in steps of a tenth of the tool radius, beginning above the overlap. While the
    // direction from contact to centre is within 30 degrees of up, the contact still lies on the
    // flat foot and not on the blade. As the direction starts as up itself, at least one contact
    // is looked for. Below two tool radii the climb ends, and the last contact found is used.
    for (double rise = 0.1; rise < 2 && away.Dot(up) > cosineAtFoot; rise += 0.1) {
      const Point center = position->GetSphereCenter() + up * (overlap + rise * input_.toolRadius);
      contact = input_.finder->FindNearestBladePoint(center).value();
      away = (center - contact).Normalized();
    }
    centers.AddPoint(contact + away * input_.ballRadius);
  }
  return CreateBoundaryCurve(centers, input_.referenceOnBlade);
}

std::vector<std::shared_ptr<krBlade>> krNewBlendFinishCreator::Create() const {
  const Params& blend = Helper::GetBlendFinishParams(params_);
  if (!input_.referenceOnHub.cut || !input_.referenceOnBlade.cut)
    throw misc::krException(0, L"The reference tool of the blend finish does not reach blade and hub");
  PolyLine onHub = CreateCurveOnHub();
  const PolyLine onBlade = CreateCurveOnBlade();

  const Point reference = onHub.GetPoints().front();
  // The paths begin where the hub's curve does, so this choice of edge point sets the start of all
  // layers. The curve still runs counter-clockwise here, whatever the direction of the job. The
  // reference was copied before, and keeps the edges of each path counted from the same place.
  StartAt(FindEdgePoints(onHub, reference, true)[Helper::GetStartPoint(params_)], onHub);
  const bool isCounterClockwise = Helper::IsCounterClockwise(params_, false);
  meshtools::krMeshes surfaces = input_.surfaces;
  surfaces.push_back(input_.hub);
  const krGeodesicInterface geodesics(surfaces, input_.ballRadius, input_.progress);
  const double tolerance = 0.25 * params_.GetCutTolerance();
  const krGeodesicInterface::Paths found = [&] {
    try {
      return geodesics.CalculateGeodesicPathsByMorph(onHub, onBlade, blend.GetStepover(), tolerance,
                                                     !IsSteepLast(params_), isCounterClockwise);
    } catch (const misc::krException& e) {
      // A cancelled calculation must stay recognizable as such, and not turn into advice about the
      // reference tool.
      if (e.GetErrorCode() == interact::kUserBreak) throw;
      throw misc::krException(
          0, L"New blend finish found no way round the blade. Try another reference tool or overlap.", &e);
    }
  }();

  std::vector<std::vector<Point>> edgePoints;
  for (const Path& path : found.paths)
    edgePoints.push_back(FindEdgePoints(GetCenters(path), reference, isCounterClockwise));
  // All paths begin on the way between the edges of both curves, so that the tool goes straight on to the
  // next.
  std::vector<std::shared_ptr<krBlade>> blades;
  // Paths have one point for each section round the blade, and the helix has as many for each
  // round, so round i - 1 begins at (i - 1) * round. This holds only before GoRoundEdges adds
  // points.
  const size_t round = found.paths.front().size();
  for (size_t i = 0; i < found.paths.size(); ++i) {
    if (Helper::IsHelical(params_) && i > 0) {
      // One round of the helix, whose edges lie midway.
      const auto first = found.helicalPath.begin() + (i - 1) * round;
      std::vector<Point> points;
      for (int k = 0; k < 4; ++k) points.push_back((edgePoints[i - 1][k] + edgePoints[i][k]) / 2);
      blades.push_back(MakeBlade(geodesics.GoRoundEdges(Path(first, first + round), tolerance), points,
                                 isCounterClockwise));
    }
    blades.push_back(
        MakeBlade(geodesics.GoRoundEdges(found.paths[i], tolerance), edgePoints[i], isCounterClockwise));
  }
  return blades;
}

void krNewBlendFinishCreator::SetBlendHeights(const kr5axParams& params,
                                              krMultiLayerRotConfSpace::Layers& layers) {
  const bool isHelical = Helper::IsHelical(params);
  // Three paths with two transitions between them make 5 layers, and 5 / 2 + 1 gives the 3 paths
  // back.
  const size_t count = isHelical ? layers.size() / 2 + 1 : layers.size();
  // Heights rise in machining order for steep last with the switch on, and for steep first with it
  // off. Otherwise they fall.
  const bool isRising = IsSteepLast(params) == research::kKeepOldParameterDirection.Get(params);
  const auto getHeight = [&](size_t i) {
    const double share = count > 1 ? static_cast<double>(i) / static_cast<double>(count - 1) : 0;
    return isRising || count < 2 ? share : 1 - share;
  };
  for (size_t i = 0; i < layers.size(); ++i) {
    layers[i]->place = static_cast<int>(IsSteepLast(params) ? layers.size() - i : i);
    // Transitions run from the height of the layer before to that of the next one.
    const double start = getHeight(isHelical ? i / 2 : i), end = getHeight(isHelical ? (i + 1) / 2 : i);
    // With 5 helical layers and rising heights, layer 1 runs from 0 to 0.5, layer 2 stays at 0.5
    // and layer 3 runs from 0.5 to 1. Without a helix start and end are equal, so each layer keeps
    // one height.
    for (const auto& blade : layers[i]->GetBlades()) {
      for (const auto& slice : *blade) {
        for (const auto& cut : *slice) {
          cut->SetHeights();
          const double length = cut->GetLength();
          for (const auto& position : *cut) {
            // A cut without length gets the start height throughout, instead of a division by
            // zero.
            const double share = length > 0 ? position->GetHeight() / length : 0;
            position->v = start * (1 - share) + end * share;
          }
        }
      }
    }
  }
}

}  // namespace RotConfSpace
