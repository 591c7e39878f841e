#include "toolpathstrategies/rotary/slicebodies.h"

#include <algorithm>
#include <cmath>

#include "misc/kropenmpparams.h"
#include "platform/tpengine/cuts/collisioncontrol.h"
#include "platform/tpengine/job/c5axistool.h"
#include "platform/tpengine/params/kr5axparams.h"
#include "platform/tpengine/slicer/krcollcheck2manifoldcontainer.h"
#include "platform/tpengine/slicer/krcollcheck2manifoldtrimesh.h"
#include "platform/tpengine/slicer/krslicer.h"
#include "toolpathstrategies/rotary/createoffsets.h"
#include "toolpathstrategies/rotary/cylindricalmesh.h"
#include "toolpathstrategies/rotary/raystoloops.h"

namespace kr::Rotary {
namespace {

using rotary::krRotaryConfig;
using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

constexpr double kSlicingToleranceFactor = 0.2;

cc::krCollOpPartsParams GetCheckedParts(const krRotaryConfig& config, bool isPart, double extenderLength) {
  cc::krCollOpPartsParams parts;
  if (isPart) parts = GetToolClearances(config.params->GetCollControl());
  parts.checkArbor = parts.checkHolder = isPart;
  parts.checkCuttingPart = parts.checkShoulder = parts.checkExtender = true;
  parts.extenderLength = extenderLength;
  return parts;
}

// The part or its stock, ready to be asked at any of the layers.
class BodySlicer {
 public:
  using Cone = ConeLayerDefinition::Cone;

  // Layers lie between the two distances.
  BodySlicer(const krRotaryConfig& config, bool isPart, double innermost, double outermost,
             const Progress& progress)
      : config_(config),
        isPart_(isPart),
        space_(config.axis.base, config.axis.direction),
        offset_(isPart ? config.wallStockToLeave : config.stockTolerance - config.cutTolerance),
        tolerance_(config.cutTolerance * kSlicingToleranceFactor) {
    const cadcam::krTMesh<double>& mesh = isPart ? *config.partMesh : *config.stockMesh;
    const auto selected = rotary::SelectTrianglesOutsideCone(mesh, space_, GetCone(innermost - offset_));
    if (selected.GetNumberOfTriangles() == 0) return;
    const double start = config.GetAxialMin();
    const auto refined = misc::MakeAutoPointer<cadcam::krTMesh<double>>(rotary::SubdivideCylindricalSurface(
        selected, {.axisStart = config.axis.base + config.axis.direction * start,
                   .axisVector = config.axis.direction * (config.GetAxialMax() - start),
                   .radius = outermost - offset_ + 0.4 * config.toolRadius,
                   .minimumTolerance = config.cutTolerance * config.subdivideFactor / 64,
                   .maximumDeviation = config.cutTolerance}));
    box_ = std::as_const(*refined).GetBoundingBox();
    const double diagonal = box_.GetDiagonalLength();
    body_.emplace(config.tool->GetTool(),
                  GetCheckedParts(config, isPart, 2 * config.tool->GetOverallLength() + diagonal));
    body_->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(progress.Get(), std::vector{refined}),
                   cc::krCollOpToolParams::FromOffset(offset_), tolerance_);
  }

  // Nothing where the tool doesn't meet the body.
  std::optional<SlicerResult> Slice(double distance, const Progress& progress) const {
    const double radius = GetCone(distance).GetRadiusAt(config_.coneReferencePosition);
    Loops loops;
    if (body_) {
      std::list<RotConfSpace::krRay> rays;
      if (RotConfSpace::krSlicer(GetParams(distance)).CreateRays(rays, progress)) {
        loops = RaysToLoops(rays, radius, tolerance_ / 10);
      }
    }
    if (loops.empty() && !isPart_) return std::nullopt;
    return SlicerResult(loops, radius, config_.cutTolerance,
                        isPart_ ? std::optional(GetBand(loops)) : std::nullopt);
  }

 private:
  Cone GetCone(double distance) const {
    return {config_.coneAngle, distance / mathdef::FastCos(config_.coneAngle)};
  }

  misc::krAutoPointer<RotConfSpace::krLayerDefinition> CreateLayer(double distance,
                                                                   double lateralOffset) const {
    // A little above the layer: on a face that lies in it, rounding would decide whether the tool touches.
    return misc::MakeAutoPointer<ConeLayerDefinition>(
        box_, space_, GetCone(distance + config_.cutTolerance / 2), lateralOffset, config_.cutTolerance);
  }

  misc::krAutoPointer<RotConfSpace::krCollCheck2Manifold> CreateCheck(double distance) const {
    const auto create = [&](double lateralOffset) {
      return misc::MakeAutoPointer<RotConfSpace::krCollCheck2ManifoldTriMesh>(
          CreateLayer(distance, lateralOffset), *body_, krOpenMPParams::GetWorkerCount());
    };
    if (config_.offAxisOffset == 0) return create(0);
    // A tool beside the axis must be free on both sides, and between them.
    std::vector<misc::krAutoPointer<RotConfSpace::krCollCheck2Manifold>> checks;
    for (const double share : {-1.0, -0.5, 0.0, 0.5, 1.0})
      checks.push_back(create(share * config_.offAxisOffset));
    return misc::MakeAutoPointer<RotConfSpace::krCollCheck2ManifoldContainer>(checks);
  }

  RotConfSpace::krSlicerParams GetParams(double distance) const {
    RotConfSpace::krSlicerParams params;
    params.layer = CreateLayer(distance, 0);
    params.collCheck = CreateCheck(distance);
    params.wantsWitnesses = false;
    params.toolRadius = config_.toolRadius;
    params.calcTol = tolerance_;
    params.partSize = box_.GetDiagonalLength();
    params.maxRayDist = std::min(params.partSize * 0.01, config_.toolRadius * 0.2);
    params.minRayDist = std::max(1e-12, tolerance_ * 0.0001);
    params.linearDeviation = tolerance_ / 4;
    return params;
  }

  // Far enough beyond both ends for rings to fill the way there. Without a slice, one length of the part.
  SlicerResult::Band GetBand(const Loops& loops) const {
    const auto& [partStart, partEnd] = config_.partAxialRange;
    const double length = partEnd - partStart;
    if (loops.empty()) return {partStart - length, partEnd + length};
    const double reach = 5 * length + 2 * (config_.wallStockToLeave + config_.toolRadius);
    const auto [low, high] = GetLoopsYRange(loops);
    return {
        std::min({config_.stockAxialRange.first - reach, partStart - reach, low - 2 * config_.cutTolerance}),
        std::max({config_.stockAxialRange.second + reach, partEnd + reach, high + 2 * config_.cutTolerance})};
  }

  const krRotaryConfig& config_;
  const bool isPart_;
  const ConeLayerDefinition::Space space_;
  const double offset_, tolerance_;
  cadcam::kr3dBoundingBox<double> box_;
  std::optional<cc::krCollOpMeshSet> body_;  // none if the body lies inside all layers
};

}  // namespace

std::vector<StockAndPartSlices> CreateStockAndPartSlices(const krRotaryConfig& config,
                                                         const std::vector<ConeNormalDistance>& layers,
                                                         const Progress& progress) {
  std::vector<StockAndPartSlices> slices;
  if (layers.empty()) return slices;
  const auto [innermost, outermost] = std::ranges::minmax(layers, {}, &ConeNormalDistance::distance);
  double done = 0;
  const auto startStep = [&](const wchar_t* name) {
    const double start = done;
    done += 1.0 / static_cast<double>((layers.size() + 1) * (config.useStock ? 2 : 1));
    return progress.IsSet() ? progress->CreateChild(name, 0, start, done) : Progress();
  };
  const auto prepare = [&, from = innermost.distance, to = outermost.distance](bool isPart) {
    return BodySlicer(config, isPart, from, to, startStep(L"Prepare Body"));
  };
  const BodySlicer part = prepare(true);
  std::optional<BodySlicer> stock;
  if (config.useStock) stock.emplace(prepare(false));
  for (const ConeNormalDistance& layer : layers) {
    SlicerResult partSlice = *part.Slice(layer.distance, startStep(L"Process Radial Layer"));
    slices.push_back({std::move(partSlice),
                      stock ? stock->Slice(layer.distance, startStep(L"Process Radial Layer")) : std::nullopt,
                      layer});
  }
  return slices;
}

}  // namespace kr::Rotary
