#include "toolpathstrategies/rotary/slicebodies.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>
#include <utility>

#include "engine/cuts/collisioncontrol.h"
#include "engine/job/c5axistool.h"
#include "engine/slicer/krcollcheck2manifoldcontainer.h"
#include "engine/slicer/krcollcheck2manifoldtrimesh.h"
#include "engine/slicer/krslicer.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/rotary/createoffsets.h"
#include "toolpathstrategies/rotary/cylindricalmesh.h"
#include "toolpathstrategies/rotary/deeperlayerprobe.h"
#include "toolpathstrategies/rotary/groovecheck.h"
#include "toolpathstrategies/rotary/layermap.h"
#include "toolpathstrategies/rotary/narrowgrooves.h"
#include "toolpathstrategies/rotary/unrolled/raystoloops.h"

namespace kr::Rotary {
namespace {

using rotary::krRotaryConfig;
using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

constexpr double kSlicingToleranceFactor = 0.2;
constexpr double kLift = 0.1;  // of layers, in tolerances

cc::krCollOpPartsParams GetCheckedParts(const krRotaryConfig& config, bool isPart, double extenderLength) {
  cc::krCollOpPartsParams parts;
  if (isPart) parts = GetToolClearances(config.params->GetCollControl());
  parts.checkArbor = parts.checkHolder = isPart;
  parts.checkCuttingPart = parts.checkShoulder = parts.checkExtender = true;
  parts.extenderLength = extenderLength;
  return parts;
}

// Whether the tool collides all round, and all along the body. Slices of the part have one more line beyond
// either end.
bool IsSolid(const SlicerResult& slice, bool isPart, const krRotaryConfig::Range& body) {
  Loops loops = slice.GetLoops();
  if (loops.size() != (isPart ? 4 : 2)) return false;
  if (isPart) loops = {loops[1], loops[2]};
  const auto [low, high] = GetLoopsYRange(loops);
  return low <= body.first && body.second <= high && std::ranges::all_of(loops, [](const SegmentVec& loop) {
           return std::abs(loop.back().end.x - loop.front().start.x) > mathdef::kPi;
         });
}

// Where outlines count; everywhere without a value.
using OutlineHeights = decltype(RotConfSpace::krSlicerParams::outlineHeights);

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
    largestRadius_ = rotary::CalculateConeDistance(mesh, config.axis, 0).largest;
    const auto selected = rotary::SelectReaching(mesh, rotary::GetReaches(mesh, space_, config.coneAngle),
                                                 GetCone(innermost - offset_).radius);
    if (selected.GetNumberOfTriangles() == 0) return;
    const double start = config.GetAxialMin();
    // Holders touch the part farther out than mills, and would find its facets there.
    const double refined = isPart ? 2 * largestRadius_ : outermost - offset_ + 0.4 * config.toolRadius;
    refined_ = misc::MakeAutoPointer<cadcam::krTMesh<double>>(rotary::SubdivideCylindricalSurface(
        selected, {.axisStart = config.axis.base + config.axis.direction * start,
                   .axisVector = config.axis.direction * (config.GetAxialMax() - start),
                   .radius = refined,
                   .minimumTolerance = config.cutTolerance * config.subdivideFactor / 64,
                   .maximumDeviation = config.cutTolerance}));
    reaches_ = rotary::GetReaches(*refined_, space_, config.coneAngle);
    box_ = std::as_const(*refined_).GetBoundingBox();
    if (isPart) {
      grooveFinder_.emplace(selected,
                            rotary::GrooveSettings{.axis = config.axis,
                                                   .coneAngle = config.coneAngle,
                                                   .flatRadius = config.flatRadius,
                                                   .cornerRadius = config.toolRadius - config.flatRadius,
                                                   .offset = offset_ - GetExtraRoom(),
                                                   .mostPlay = GetRayDistance(),
                                                   .tolerance = config.cutTolerance});
    }
    body_ = CreateBody(refined_, outermost, progress);
    if (config.coneAngle == 0 && config.offAxisOffset == 0) {
      constexpr double kFields = 0.4;  // finer ones take longer than the checks that they save
      map_.emplace(*body_->GetEntries()[0].mesh, space_, innermost - offset_, kFields * config.toolRadius,
                   progress.Get());
    }
  }

  // Whether a layer may have outlines at each of these heights.
  std::vector<char> FindOutlines(double distance, const std::vector<double>& heights) const {
    std::vector<char> found(heights.size(), body_ && !map_);
    if (!body_ || !map_) return found;
    const MapPointer map = CreateMap(distance, GetBody(distance));
    std::ranges::transform(heights, found.begin(), [&](double v) { return !map->IsSameAllRound(v); });
    return found;
  }

  // Nothing where the tool doesn't meet the body. A slice from farther out saves time.
  std::optional<SlicerResult> Slice(double distance, const SlicerResult* outer,
                                    const OutlineHeights& outlineHeights, const Progress& progress) const {
    const double radius = GetCone(distance).GetRadiusAt(config_.coneReferencePosition);
    Loops loops;
    std::vector<double> grooveHeights;
    if (const auto body = GetBodyOutside(distance, progress)) {
      std::list<RotConfSpace::krRay> rays;
      const bool isUpright = config_.coneAngle == 0 && config_.offAxisOffset == 0;
      const bool isKnownAbove = outer && isUpright && body->WidensUpwards();
      // Below a solid layer only the ends of the body are asked for: that pays for no map.
      const auto& range = isPart_ ? config_.partAxialRange : config_.stockAxialRange;
      MapPointer map;
      if (map_ && !(isKnownAbove && IsSolid(*outer, isPart_, range))) map = CreateMap(distance, *body);
      const CheckPointer roomyCheck = isPart_ ? CreateRoomyCheck(distance, *body) : CheckPointer();
      const CheckPointer grooveCheck =
          isPart_ && isUpright ? CreateGrooveCheck(distance, *body) : CheckPointer();
      const CheckPointer slotCheck = CreateSlotCheck(distance, *body, grooveCheck);
      const CheckPointer& middleCheck = config_.hasRoundCorners ? slotCheck : roomyCheck;
      RotConfSpace::krSlicerParams params = GetParams(distance, *body, map, roomyCheck, grooveCheck);
      params.outlineHeights = outlineHeights;
      grooveHeights = params.wantedHeights;
      if (isUpright && (outer || isPart_))
        params.rayProbe = misc::MakeAutoPointer<DeeperLayerProbe>(
            params, outer, body->WidensUpwards(),
            DeeperLayerProbe::RoomyChecks{roomyCheck, middleCheck, slotCheck},
            FindTightSlots(distance, *body, map));
      if (RotConfSpace::krSlicer(params).CreateRays(rays, progress)) {
        loops = RaysToLoops(rays, radius, tolerance_ / 10);
      }
    }
    if (loops.empty() && !isPart_) return std::nullopt;
    return SlicerResult(loops, radius, config_.cutTolerance,
                        isPart_ ? std::optional(GetBand(loops)) : std::nullopt, grooveHeights);
  }

 private:
  Cone GetCone(double distance) const {
    return {config_.coneAngle, distance / mathdef::FastCos(config_.coneAngle)};
  }

  // For the tool of a layer.
  cc::krCollOpMeshSet CreateBody(const cc::krCollOpMeshSet::MeshPointer& mesh, double offset,
                                 double distance) const {
    cc::krCollOpMeshSet body(
        isPart_ ? config_.GetPartTool(distance) : config_.tool->GetTool(),
        GetCheckedParts(config_, isPart_, 2 * config_.tool->GetOverallLength() + box_.GetDiagonalLength()));
    body.AddMesh(mesh, cc::krCollOpToolParams::FromOffset(offset), tolerance_);
    return body;
  }
  cc::krCollOpMeshSet CreateBody(const misc::krAutoPointer<cadcam::krTMesh<double>>& mesh, double distance,
                                 const Progress& progress) const {
    return CreateBody(misc::MakeAutoPointer<cc::CollOptMesh>(progress.Get(), std::vector{mesh}), offset_,
                      distance);
  }
  cc::krCollOpMeshSet GetBody(double distance) const {
    return isPart_ && distance < config_.inBoreRadius
               ? CreateBody(body_->GetEntries()[0].mesh, offset_, distance)
               : *body_;
  }

  // Tools never reach into the layer. Leaving out what lies there pays if it is most of the body: mills stand
  // close to it on flat lands. A map spares most checks there.
  std::optional<cc::krCollOpMeshSet> GetBodyOutside(double distance, const Progress& progress) const {
    if (!body_) return std::nullopt;
    const double layer = GetCone(distance - offset_).radius;
    const auto count = std::ranges::count_if(reaches_, [=](double reach) { return reach > layer; });
    if (count == 0) return std::nullopt;
    if ((map_ ? 8 : 2) * count >= std::ssize(reaches_)) return GetBody(distance);
    return CreateBody(
        misc::MakeAutoPointer<cadcam::krTMesh<double>>(rotary::SelectReaching(*refined_, reaches_, layer)),
        distance, progress);
  }

  misc::krAutoPointer<RotConfSpace::krLayerDefinition> CreateLayer(double distance,
                                                                   double lateralOffset) const {
    // A little above the layer: on a face that lies in it, rounding would decide whether the tool touches.
    // The chords between positions take the rest of the tolerance.
    return misc::MakeAutoPointer<ConeLayerDefinition>(
        box_, space_, GetCone(distance + kLift * config_.cutTolerance), lateralOffset, config_.cutTolerance);
  }

  MapPointer CreateMap(double distance, const cc::krCollOpMeshSet& body) const {
    const auto layer = CreateLayer(distance, 0);
    const double radius = space_.ToCylindrical(layer->GetPoint(0, layer->GetVMin())).radius;
    return misc::MakeAutoPointer<const LayerMap>(*map_, *body.GetEntries()[0].tool, radius);
  }

  // For grooves round the part that the mill just fits: rounding would decide there. Facets of hollow floors
  // stand in the way of round corners, too.
  CheckPointer CreateRingCheck(double distance, const cc::krCollOpMeshSet& body, double mostPlay,
                               const CheckPointer& roomyCheck, const CheckPointer& grooveCheck) const {
    if (!config_.hasRoundCorners || !grooveCheck.IsSet()) return roomyCheck;
    return misc::MakeAutoPointer<GrooveCheck>(CreateLayer(distance, 0), body, grooveCheck,
                                              std::vector{GetRingCourse(distance, mostPlay)});
  }

  CheckPointer CreateCheck(double distance, const cc::krCollOpMeshSet& body) const {
    const auto create = [&](double lateralOffset) {
      return misc::MakeAutoPointer<RotConfSpace::krCollCheck2ManifoldTriMesh>(
          CreateLayer(distance, lateralOffset), body, krOpenMPParams::GetWorkerCount());
    };
    if (config_.offAxisOffset == 0) return create(0);
    // A tool beside the axis must be free on both sides, and between them.
    std::vector<CheckPointer> checks;
    for (const double share : {-1.0, -0.5, 0.0, 0.5, 1.0})
      checks.push_back(create(share * config_.offAxisOffset));
    return misc::MakeAutoPointer<RotConfSpace::krCollCheck2ManifoldContainer>(checks);
  }

  // On each side of a mill in a slot of its own width, where rounding would decide.
  double GetExtraRoom() const { return 0.05 * config_.cutTolerance; }

  cc::krCollOpMeshSet CreateRoomyBody(double distance, const cc::krCollOpMeshSet& body, double room) const {
    return CreateBody(body.GetEntries()[0].mesh, offset_ - room, distance);
  }
  // With it a mill fits such slots.
  CheckPointer CreateRoomyCheck(double distance, const cc::krCollOpMeshSet& body) const {
    return CreateCheck(distance, CreateRoomyBody(distance, body, GetExtraRoom()));
  }

  // Files have the hollow floors of grooves as facets, whose middles stand in the way of round corners. They
  // may do so by the tolerance. Other mills get less than half of it on each side, for keyways whose middle
  // lies a little beside the axis.
  double GetGrooveRoom() const { return (config_.hasRoundCorners ? 1 : 0.45) * config_.cutTolerance; }

  // Flat floors may stand in the way of round corners as well: the layer isn't lifted here. Other mills get
  // no more room below.
  CheckPointer CreateGrooveCheck(double distance, const cc::krCollOpMeshSet& body) const {
    const double room = GetGrooveRoom();
    const double lower = config_.hasRoundCorners ? kLift * config_.cutTolerance : room - GetExtraRoom();
    return CreateCheck(distance - lower, CreateRoomyBody(distance, body, room));
  }

  // The room is below the tool as well, and takes back half of this depth. Round faces are refined until
  // their facets stray by less than the other half. In grooves the mill has as much room as on the layer.
  CheckPointer CreateDeeperCheck(double distance, const cc::krCollOpMeshSet& body,
                                 const CheckPointer& grooveCheck,
                                 const std::vector<rotary::NarrowGroove>& rings, double mostPlay) const {
    const double deeper = distance - 2 * GetExtraRoom();
    if (!grooveCheck.IsSet()) return CreateRoomyCheck(deeper, body);
    std::vector<GrooveCourse> courses{GetSlotCourse(deeper)};
    for (const rotary::NarrowGroove& ring : rings) {
      courses.push_back(GetRingCourse(deeper, mostPlay));
      courses.back().low = ring.low, courses.back().high = ring.high;
    }
    return misc::MakeAutoPointer<GrooveCheck>(
        CreateLayer(deeper, 0), CreateRoomyBody(deeper, body, GetExtraRoom()), grooveCheck, courses);
  }

  // The room takes the mill so far on along them, also at their ends, and less far aside than the second way.
  double GetWayAlong() const { return 0.9 * GetGrooveRoom(); }
  double GetWayAside() const { return 1.5 * config_.cutTolerance; }

  GrooveCourse GetRingCourse(double distance, double mostPlay) const {
    return {.along = {GetWayAlong() / distance, 0},
            .aside = {0, GetWayAside()},
            .across = mostPlay / GetWayAside()};
  }
  // Along the part. On flat hollow floors the mill has room on a way of more than its radius; half as much
  // farther on it may be in the next groove.
  GrooveCourse GetSlotCourse(double distance) const {
    return {.along = {0, GetWayAlong()},
            .aside = {GetWayAside() / distance, 0},
            .across = 1.5 * config_.toolRadius / GetWayAside()};
  }

  CheckPointer CreateSlotCheck(double distance, const cc::krCollOpMeshSet& body,
                               const CheckPointer& grooveCheck) const {
    if (!grooveCheck.IsSet()) return {};
    return misc::MakeAutoPointer<GrooveCheck>(CreateLayer(distance, 0), body, grooveCheck,
                                              std::vector{GetSlotCourse(distance)});
  }

  std::optional<TightSlots> FindTightSlots(double distance, const cc::krCollOpMeshSet& body,
                                           const MapPointer& map) const {
    if (!isPart_ || !map.IsSet()) return {};
    // On a floor that lies right on the layer a mill would touch as soon as it turned: this one is lifted.
    const double thinner = 0.05 * config_.toolRadius, play = 2 * thinner / distance,
                 lift =
                     0.5 * play * config_.toolRadius + (config_.hasRoundCorners ? config_.cutTolerance : 0);
    const misc::krAutoPointer<RotConfSpace::krCollCheck2Manifold> thinMill =
        misc::MakeAutoPointer<RotConfSpace::krCollCheck2ManifoldTriMesh>(
            CreateLayer(distance - thinner + lift, 0),
            CreateBody(body.GetEntries()[0].mesh, offset_ - thinner, distance),
            krOpenMPParams::GetWorkerCount());
    TightSlots::Settings settings{.map = map,
                                  .thinMill = thinMill,
                                  .width = 2 * std::asin(std::min(1.0, config_.toolRadius / distance)),
                                  .leastPlay = 2 * thinner / largestRadius_,
                                  .mostPlay = 4 * play,  // at their mouths
                                  .tolerance = 0.01 * config_.cutTolerance / largestRadius_};
    if (config_.hasRoundCorners) {
      // On hollow floors that are hardly wider than the corner it has less play, and on flatter ones far
      // more.
      settings.leastPlay = std::min(settings.leastPlay, play * std::sqrt(2 * config_.toolRadius / distance));
      settings.mostPlay = settings.width *= 2;
    }
    return TightSlots(settings);
  }

  double GetRayDistance() const {
    return std::min(box_.GetDiagonalLength() * 0.01, config_.toolRadius * 0.2);
  }

  RotConfSpace::krSlicerParams GetParams(double distance, const cc::krCollOpMeshSet& body,
                                         const MapPointer& map, const CheckPointer& roomyCheck,
                                         const CheckPointer& grooveCheck) const {
    RotConfSpace::krSlicerParams params;
    params.layer = CreateLayer(distance, 0);
    params.wantsWitnesses = false;
    params.toolRadius = config_.toolRadius;
    params.calcTol = tolerance_;
    params.partSize = box_.GetDiagonalLength();
    params.maxRayDist = GetRayDistance();
    // Near the axis the ways are short, but holders touch the body far out.
    params.minSamples = std::max(
        params.minSamples, static_cast<int32_t>(std::ceil(kTurn * largestRadius_ / config_.toolRadius)));
    // A tool with a flat end meets all that stands on the layer within the radius of that end, so that no
    // body is narrower, seen from the axis.
    if (config_.coneAngle == 0) params.freeStep = distance * config_.flatRadius / largestRadius_;
    params.minRayDist = std::max(1e-12, tolerance_ * 0.0001);
    params.linearDeviation = tolerance_ / 4;
    // The same angle on all layers: mills fit a keyway at its mouth, or nowhere.
    params.leastGap = config_.GetToleranceAt(distance);
    // Facets make waves where a slope meets the layer. Following them down to their crests leads nowhere:
    // loops run round them on the free side. Finishing leaves less there, and round corners of a mill touch
    // rims where chords between positions add to that.
    const bool isFine = config_.finishing || config_.flatRadius < config_.toolRadius;
    params.endDeviation = config_.cutTolerance * (isFine ? 0.5 : 1);
    // Two places in each groove around the axis that is hardly wider than the tool: with a single ray the
    // layer would have hardly any width there.
    std::vector<rotary::NarrowGroove> grooves;
    if (grooveFinder_) grooves = grooveFinder_->Find(distance);
    for (const rotary::NarrowGroove& groove : grooves)
      params.wantedHeights.insert(params.wantedHeights.end(), {groove.low, groove.high});
    params.collCheck = map.IsSet()
                           ? misc::MakeAutoPointer<MappedCheck>(
                                 CreateLayer(distance, 0), body, map, grooves,
                                 CreateRingCheck(distance, body, params.maxRayDist, roomyCheck, grooveCheck))
                           : CreateCheck(distance, body);
    params.deeperCheck = CreateDeeperCheck(distance, body, grooveCheck, grooves, params.maxRayDist);
    return params;
  }

  // Far enough beyond both ends for rings to fill the way there. Above the whole part rings begin at the ends
  // of the band, which lie nearer if that clears the stock as well. Cuts along walls have nothing to do
  // there.
  SlicerResult::Band GetBand(const Loops& loops) const {
    const auto& [partStart, partEnd] = config_.partAxialRange;
    const double length = partEnd - partStart;
    const SlicerResult::Band besidePart{partStart - length, partEnd + length};
    if (loops.empty() && config_.allOffsets && ClearsStock(besidePart)) return besidePart;
    const double reach = 5 * length + 2 * (config_.wallStockToLeave + config_.toolRadius);
    const auto [low, high] = GetLoopsYRange(loops);
    return {
        std::min({config_.stockAxialRange.first - reach, partStart - reach, low - 2 * config_.cutTolerance}),
        std::max({config_.stockAxialRange.second + reach, partEnd + reach, high + 2 * config_.cutTolerance})};
  }

  // Whether rings up to the ends of the band leave nothing beside it, but for what lies behind axial limits.
  bool ClearsStock(const SlicerResult::Band& band) const {
    const double flat = config_.flatRadius;
    double low = config_.stockAxialRange.first + flat, high = config_.stockAxialRange.second - flat;
    if (config_.axialLimitEnabled) {
      low = std::max(low, config_.axialLimitStart);
      high = std::min(high, config_.axialLimitEnd);
    }
    return band.low <= low && high <= band.high;
  }

  const krRotaryConfig& config_;
  const bool isPart_;
  const ConeLayerDefinition::Space space_;
  const double offset_, tolerance_;
  double largestRadius_;
  std::optional<rotary::NarrowGrooveFinder> grooveFinder_;  // none for the stock
  cadcam::kr3dBoundingBox<double> box_;
  misc::krAutoPointer<cadcam::krTMesh<double>> refined_;
  std::vector<double> reaches_;              // of its triangles
  std::optional<cc::krCollOpMeshSet> body_;  // none if the body lies inside all layers
  std::optional<BodyMap> map_;               // none for cones and for tools beside the axis
};

// Hands out steps of the progress, also to bodies that are sliced side by side.
class Steps {
 public:
  Steps(const Progress& progress, size_t slices)
      : progress_(progress), slices_(static_cast<double>(slices)) {}

  Progress StartBody() { return Start(L"Prepare Body", kPrepared / 2); }
  // Slices begin with what is known from farther out, and take less time the deeper they lie.
  Progress StartSlice(const wchar_t* name) {
    const double left = 1 - ++count_ / slices_;
    return Start(name, (1 - kPrepared) * (2 * left + 1 / slices_) / slices_);
  }

 private:
  static constexpr double kPrepared = 0.2;

  Progress Start(const wchar_t* name, double share) {
    if (!progress_.IsSet()) return {};
    const double end = std::min(1.0, done_ += share);
    return progress_->CreateChild(name, 0, std::max(0.0, end - share), end);
  }

  const Progress& progress_;
  const double slices_;
  std::atomic<int> count_ = 0;
  std::atomic<double> done_ = 0;
};

// Where each layer of the stock has to be known. Finishing of walls only cuts along the outlines of the part,
// which are short beside all those of a rough stock. Deeper layers begin with what is known from farther out,
// and need that where they have outlines themselves.
std::vector<OutlineHeights> FindStockHeights(const krRotaryConfig& config, const BodySlicer& part,
                                             const BodySlicer& stock,
                                             const std::vector<ConeNormalDistance>& layers) {
  std::vector<OutlineHeights> result(layers.size());
  const bool cutsOnlyWalls = config.finishing && !config.allOffsets && config.smoothCornersFactor == 0 &&
                             config.pattern == krRotaryConfig::kRings;
  if (!cutsOnlyWalls || config.coneAngle != 0 || config.offAxisOffset != 0) return result;

  // Finer than the fields of maps. Rays depend a little on those beside them.
  const double step = 0.2 * config.toolRadius, margin = 2 * config.toolRadius + config.wallStockToLeave;
  std::vector<double> heights;
  for (double v = config.GetAxialMin() - margin; v <= config.GetAxialMax() + margin; v += step)
    heights.push_back(v);
  const size_t count = heights.size(), beside = static_cast<size_t>(std::ceil(margin / step));
  std::vector<size_t> fromInside(layers.size());
  std::iota(fromInside.begin(), fromInside.end(), 0);
  std::ranges::stable_sort(fromInside, {}, [&](size_t i) { return layers[i].distance; });
  std::vector<char> neededBelow(count, false);
  for (const size_t layer : fromInside) {
    const double distance = layers[layer].distance;
    const std::vector<char> walls = part.FindOutlines(distance, heights),
                            outlines = stock.FindOutlines(distance, heights);
    std::vector<char> needed = neededBelow;
    for (size_t i = 0; i < count; ++i) {
      if (!walls[i]) continue;
      std::fill(needed.begin() + (i - std::min(i, beside)), needed.begin() + std::min(count, i + beside + 1),
                true);
    }
    auto& ranges = result[layer].emplace();
    for (size_t i = 0; i < count; ++i) {
      if (!needed[i]) continue;
      if (i == 0 || !needed[i - 1]) ranges.emplace_back(heights[i] - step, 0);
      ranges.back().second = heights[i] + step;
      if (outlines[i]) neededBelow[i] = true;
    }
  }
  return result;
}

// One for each layer; nothing where the body doesn't reach.
std::vector<std::optional<SlicerResult>> SliceBody(const krRotaryConfig& config, const BodySlicer& body,
                                                   bool isPart, const std::vector<ConeNormalDistance>& layers,
                                                   const std::vector<OutlineHeights>& outlineHeights,
                                                   Steps& steps) {
  // Below a radial limit the first layer needs one above it as well, which isn't cut.
  std::optional<SlicerResult> limit;
  if (isPart && config.radialLimitApplied) {
    const double outermost = std::ranges::max(layers, {}, &ConeNormalDistance::distance).distance;
    limit = body.Slice(outermost + config.depthStep, nullptr, {}, {});
  }
  std::vector<std::optional<SlicerResult>> slices;
  slices.reserve(layers.size());
  for (const ConeNormalDistance& layer : layers) {
    std::optional<size_t> outer;  // the next one that is known
    for (size_t i = 0; i < slices.size(); ++i) {
      if (layers[i].distance >= layer.distance && (!outer || layers[i].distance < layers[*outer].distance))
        outer = i;
    }
    const std::optional<SlicerResult>& above = outer ? slices[*outer] : limit;
    slices.push_back(body.Slice(layer.distance, above ? &*above : nullptr, outlineHeights[slices.size()],
                                steps.StartSlice(isPart ? L"Part Slicing" : L"Stock Slicking")));
  }
  return slices;
}

}  // namespace

std::vector<StockAndPartSlices> CreateStockAndPartSlices(const krRotaryConfig& config,
                                                         const std::vector<ConeNormalDistance>& layers,
                                                         const Progress& progress) {
  std::vector<StockAndPartSlices> slices;
  if (layers.empty()) return slices;
  std::vector<std::optional<SlicerResult>> bodies[2];  // the part and its stock
  const int count = config.useStock ? 2 : 1;
  Steps steps(progress, count * layers.size());
  const auto forEachBody = [&](const auto& run) {
    misc::krParallelFor({.chunkSize = 1, .sharesInnerLoops = true}, 0, count, run);
  };
  const auto [innermost, outermost] = std::ranges::minmax(layers, {}, &ConeNormalDistance::distance);
  std::optional<BodySlicer> slicers[2];
  forEachBody([&](int32_t body) {
    slicers[body].emplace(config, body == 0, innermost.distance, outermost.distance, steps.StartBody());
  });
  std::vector<OutlineHeights> outlineHeights[2]{std::vector<OutlineHeights>(layers.size()), {}};
  if (config.useStock) outlineHeights[1] = FindStockHeights(config, *slicers[0], *slicers[1], layers);
  forEachBody([&](int32_t body) {
    bodies[body] = SliceBody(config, *slicers[body], body == 0, layers, outlineHeights[body], steps);
  });
  for (size_t i = 0; i < layers.size(); ++i) {
    slices.push_back(
        {std::move(*bodies[0][i]), config.useStock ? std::move(bodies[1][i]) : std::nullopt, layers[i]});
  }
  return slices;
}

}  // namespace kr::Rotary
