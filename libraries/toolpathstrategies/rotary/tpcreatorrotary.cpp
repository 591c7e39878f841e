/*
 * Turns a rotary job into a toolpath. The factory accepts jobs, checks what they need and hands
 * out the creator, whose CreateToolPath has cuts made, collision-checked and written. For the
 * cuts, distances from the axis are chosen as layers, part and stock are sliced at each of them,
 * and the slices are split into pockets. The pockets are computed in parallel, put together in
 * processing order and then linked. Layers and slices belong together by index, so a change to one
 * vector needs the same change in the other. Cuts stay in cylinder coordinates until the end of
 * LinkCuts.
 */
#include "toolpathstrategies/rotary/tpcreatorrotary.h"

#include <algorithm>
#include <functional>

#include "engine/cuts/collisioncontrol.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/link/linkdistances.h"
#include "mathdef/lengthtext.h"
#include "misc/krupdatehandlerexecutantcollector.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparamshelper.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krcollctrlparams.h"
#include "params/krlinkparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/rotary/findmissinglength.h"
#include "toolpathstrategies/rotary/krrotaryadvancedlinker.h"

namespace {

using kr::Rotary::ConeNormalDistance;
using kr::Rotary::CreateCutsForRadiusResult;
using kr::Rotary::StockAndPartSlices;
using rotary::krRotaryConfig;
using Meshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;
using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

// The flat lands come first, as both the choice of layers and the later snapping need them.
// Raising to flats works on the distance that snapping returned, so it has the last word on where
// a layer lies.
std::vector<ConeNormalDistance> ChooseLayers(const krRotaryConfig& config) {
  const rotary::FlatLands lands = rotary::CalculateFlatLandsDescending(config);
  std::vector<ConeNormalDistance> layers = rotary::CalculateRadialLayers(config, lands);
  // At the end radius the tool only touches the stock.
  if (!config.radialLimitApplied) {
    // With an end radius of 50 and a cut tolerance of 0.1, a layer at 49.95 goes and one at 49.8
    // stays. Under a radial limit, none is dropped.
    std::erase_if(layers,
                  [&](const auto& layer) { return layer.distance > config.endRadius - config.cutTolerance; });
  }
  const std::vector<double> flats = rotary::FindFlats(*config.partMesh, {.axis = config.axis,
                                                                         .axialRange = config.partAxialRange,
                                                                         .offset = config.wallStockToLeave,
                                                                         .coneAngle = config.coneAngle,
                                                                         .tolerance = config.cutTolerance});
  for (ConeNormalDistance& layer : layers) {
    layer.distance = rotary::SnapRadiusToFlatLands(lands, layer.distance, config.cutTolerance / 2);
    layer.distance = rotary::RaiseRadiusToFlats(flats, layer.distance, config.cutTolerance);
  }
  return layers;
}

// Whether the tool gets anywhere between the ends of the part.
bool EntersPart(const kr::Rotary::SlicerResult& slice, const krRotaryConfig& config) {
  // The tolerance keeps points at the very ends of the part from counting: a part from 0 to 100
  // with a tolerance of 0.1 is tested between 0.1 and 99.9. The y of a loop point is its position
  // along the axis. A slice without loops gives false.
  const double low = config.partAxialRange.first + config.cutTolerance,
               high = config.partAxialRange.second - config.cutTolerance;
  return std::ranges::any_of(slice.GetLoops(), [=](const kr::Rotary::SegmentVec& loop) {
    return std::ranges::any_of(loop, [=](const auto& s) { return low < s.end.y && s.end.y < high; });
  });
}

// Slots and holes that go through the part would keep a web at the axis, up to two depth steps thick. They
// get one more layer, as near to the axis as tools can work.
void AddLayerAtAxis(const krRotaryConfig& config, const Progress& progress,
                    std::vector<ConeNormalDistance>& layers, std::vector<StockAndPartSlices>& slices) {
  // As a level, it is processed along with the other levels and counts as one in GetThickestLayer.
  const ConeNormalDistance last{ConeNormalDistance::kLevel,
                                rotary::GetAxisRadius(config) + config.cutTolerance};
  // Needs at least one layer, as the iterator is dereferenced without a check. CreateCuts returns
  // earlier when there are none.
  const auto above = std::ranges::min_element(layers, {}, &ConeNormalDistance::distance);
  // Nothing is added on cones, with a through radius, below the start radius, or within a
  // tolerance of the innermost layer: for a new layer at 1.1 and a tolerance of 0.1, the innermost
  // one has to lie at about 1.2 or farther out. Where the tool doesn't enter the part even there,
  // the costly slicing below is spared.
  if (config.coneAngle != 0 || config.throughRadius > 0 || last.distance < config.startRadius ||
      last.distance + config.cutTolerance > above->distance ||
      !EntersPart(slices[above - layers.begin()].part, config))
    return;
  // The first of the two results belongs to the layer above, which has its slice already. Just the
  // second one is kept, and only if the tool enters the part at that depth too.
  auto deeper = kr::Rotary::CreateStockAndPartSlices(config, {*above, last}, progress);
  if (!EntersPart(deeper[1].part, config)) return;
  layers.push_back(last);
  slices.push_back(std::move(deeper[1]));
}

// The levels from the outside in, then what lies between them from the inside out.
std::vector<int32_t> GetProcessingOrder(const std::vector<StockAndPartSlices>& pockets,
                                        const kr::Rotary::NestingTree& tree, bool isDepthFirst) {
  const std::vector<int32_t> all =
      isDepthFirst ? kr::Rotary::OrderDepthFirst(tree) : kr::Rotary::OrderLevelByLevel(tree);
  std::vector<int32_t> order = kr::Rotary::SelectRecordsOfKind(all, pockets, ConeNormalDistance::kLevel);
  const std::vector<int32_t> additional =
      kr::Rotary::SelectRecordsOfKind(all, pockets, ConeNormalDistance::kBetweenLevels);
  // Going backwards turns the selected order round: with 0 and 2 as levels and 1 and 3 in between,
  // the result is 0, 2, 3, 1.
  order.insert(order.end(), additional.rbegin(), additional.rend());
  return order;
}

// The numbers of all pockets from the outermost one down to this one.
std::string GetNestingPath(const kr::Rotary::NestingTree& tree, size_t pocket) {
  // The recursion ends at a pocket without a parent. For pocket 7 inside 3 inside 0, the path is
  // 0/3/7.
  const auto parent = tree.parents[pocket];
  const std::string name = std::to_string(pocket);
  return parent == kr::Rotary::NestingTree::kNoParent ? name : GetNestingPath(tree, parent) + "/" + name;
}

void ShowSlices(const std::vector<StockAndPartSlices>& slices,
                const std::function<std::string(size_t)>& getName, rotary::DebugHelper& debug) {
  // Names and scaled copies of the loops are made for debug output only, so other runs skip that
  // work.
  if (!debug.IsDebugOutputEnabled()) return;
  for (size_t i = 0; i < slices.size(); ++i) {
    const std::string name = "tree/" + getName(i) + "/" + std::to_string(slices[i].layer.distance);
    const auto show = [&](const kr::Rotary::SlicerResult& slice, const char* body) {
      const kr::Rotary::Loops& loops = slice.GetLoops();
      debug.ShowLoops(kr::Rotary::Geometry::ScaleX(loops, slice.GetRadius()),
                      name + body + std::to_string(loops.size()) + " loops");
    };
    show(slices[i].part, "/part/");
    if (slices[i].stock) show(*slices[i].stock, "/stock/");
  }
}

// One slice for each pocket with cuts. Returns the distances of their layers.
std::vector<double> ProcessPockets(const std::vector<StockAndPartSlices>& pockets,
                                   const krRotaryConfig& config, const Progress& progress,
                                   rotary::Logger& logger, rotary::DebugHelper& debug,
                                   std::list<slice>& slices) {
  const kr::Rotary::NestingTree tree = kr::Rotary::CreatePocketFirstNestingTreeForSlices(pockets);
  ShowSlices(pockets, [&](size_t i) { return "pocketing/" + GetNestingPath(tree, i); }, debug);
  const std::vector<int32_t> order = GetProcessingOrder(pockets, tree, config.topLevelOrdering == 1);
  // Results and loggers go by the position i in the order, pockets and tree nodes by order[i].
  // Mixing up the two would put cuts on the wrong layer.
  std::vector<CreateCutsForRadiusResult> results(order.size());
  // Each pocket has its own logger, so that threads don't write to a shared one. They are appended
  // in processing order afterwards, whichever pocket was done first.
  std::vector<rotary::Logger> loggers(order.size(), rotary::Logger(config.logFile));
  const auto count = static_cast<int32_t>(order.size());
  interact::krUpdateHandlerExecutantCollector collector(count, progress);
  // With debug output the loop doesn't run in parallel, as all pockets draw through the same
  // helper.
  const misc::krParallelForSettings settings{.chunkSize = 1, .enabled = !debug.IsDebugOutputEnabled()};
  misc::krParallelFor(settings, 0, count, [&](int32_t i) {
    const Progress indicator = collector.CreateIndicator();
    const StockAndPartSlices& pocket = pockets[order[i]];
    // Only pockets between levels get contours of their children in the tree to trim with. For
    // levels the set stays empty.
    const kr::Rotary::SegmentVec trimContours =
        pocket.layer.kind == ConeNormalDistance::kBetweenLevels
            ? kr::Rotary::CollectChildTrimContours(tree.children[order[i]], pockets)
            : kr::Rotary::SegmentVec();
    const std::string name = std::to_string(pocket.layer.distance) + "/" + std::to_string(order[i]) + "/";
    results[i] = kr::Rotary::CreateCutsForRadius(pocket, trimContours, config, loggers[i], debug, name,
                                                 indicator.Get());
    // Whatever progress the call has reported, the pocket counts as done now.
    indicator->SetFraction(1);
  });
  // From here on a single thread works through the results by index, so the slices end up in
  // processing order, no matter how the threads were scheduled.
  std::vector<double> cutLayers;
  for (size_t i = 0; i < order.size(); ++i) {
    logger.Append(loggers[i]);
    // The clock starts anew for each pocket, so that the logged duration covers its conversion
    // alone.
    logger.ResetStartTime();
    const double distance = pockets[order[i]].layer.distance;
    slice cuts;
    rotary::AddContours(results[i], config, distance, cuts);
    logger.LogDuration("conversion", distance);
    // A pocket without cuts leaves neither a slice nor a distance, so the returned distances match
    // the added slices one to one. The same distance can occur more than once, as several pockets
    // may share a layer.
    if (cuts.GetContList().empty()) continue;
    slices.push_back(std::move(cuts));
    cutLayers.push_back(distance);
  }
  progress->SetFraction(1);
  return cutLayers;
}

// Up to the next level or the outside of the stock. What stands outside a radial limit doesn't count.
double GetThickestLayer(const krRotaryConfig& config, const std::vector<ConeNormalDistance>& layers,
                        const std::vector<double>& cutLayers) {
  std::vector<double> levels;
  for (const ConeNormalDistance& layer : layers) {
    if (layer.kind == ConeNormalDistance::kLevel) levels.push_back(layer.distance);
  }
  if (!config.radialLimitApplied) levels.push_back(config.endRadius);
  std::ranges::sort(levels);
  double thickest = 0;
  for (const double layer : cutLayers) {
    // The tolerance makes the search pass over the level that the layer itself lies on. With
    // levels at 40, 45 and 50 and a cut layer at 40, it finds 45, which makes 5. A layer with no
    // level above it adds nothing.
    const auto above = std::ranges::upper_bound(levels, layer + config.cutTolerance);
    if (above != levels.end()) thickest = std::max(thickest, *above - layer);
  }
  return thickest;
}

// The farthest that any of them reaches from the axis.
double GetReach(const Meshes& meshes, const krRotaryConfig& config) {
  // Meshes without triangles are skipped, so the result is 0 if there is nothing to measure.
  double reach = 0;
  for (const auto& mesh : meshes) {
    if (!std::as_const(*mesh).GetTriangles().empty())
      reach = std::max(reach, rotary::CalculateConeDistance(*mesh, config.axis, 0).largest);
  }
  return reach;
}

// With what is left on it.
double GetReachOfPart(const krRotaryConfig& config) {
  // The angle is 0 even where the layers are cones, since the result is compared with the radii of
  // cylinders.
  return rotary::CalculateConeDistance(*config.partMesh, config.axis, 0).largest + config.wallStockToLeave;
}

// Bodies that a collision operation checks besides the part, and how far off them tools have to stay.
struct CheckSurfaces {
  Meshes meshes;
  double distance;
};

std::vector<CheckSurfaces> GetCheckSurfaces(const kr5axParams& params, const kr5axGeoSet& geometry) {
  std::vector<CheckSurfaces> found;
  const auto& operations = params.GetCollControl().GetCollCtrlOperations();
  // Operations and surfaces are paired by index, and what has no counterpart is ignored: of four
  // operations with two sets of surfaces, the last two are passed over.
  for (size_t i = 0; i < std::min(operations.size(), geometry.CheckSurfaces.size()); ++i) {
    const krCollCtrlOpParams& operation = operations[i];
    const kr5axMeshes& surfaces = geometry.CheckSurfaces[i];
    // The larger allowance holds in all directions, and it is never negative: 0.2 in XY and 0.5 in
    // Z give 0.5, while -0.3 and -0.1 give 0.
    if (operation.GetStatus() && operation.GetCheckSurfaces() && surfaces.IsSet())
      found.push_back(
          {*surfaces, std::max({0.0, operation.GetStockToLeaveXY(), operation.GetStockToLeaveZ()})});
  }
  return found;
}

// Cuts go round the part only: the host learns which of them run into other bodies. Whatever the job's
// collision control would do then, and with all of the tool, as links keep off these bodies.
void ReportWholeTool(krCollCtrlParams& control) {
  // A body can stand between two points that are both free, so the moves between them are checked
  // as well.
  control.SetCheckBetweenPts(true);
  control.SetCheckLinkMotionsFlg(false);
  // The status of the operations and their allowances are not touched, so those that are switched
  // off stay off.
  for (krCollCtrlOpParams& operation : control.GetCollCtrlOperations()) {
    operation.SetStrategy(collStrategy::CsReportCollisions);
    operation.SetCheckDriveSurfaces(false);
    operation.SetCheckMachiningSurfaces(false);
    operation.SetCheckToolTip(true);
    operation.SetCheckToolShaft(true);
    operation.SetCheckArbor(true);
    operation.SetCheckHolder(true);
  }
}

// A cylinder that the job asks for, if it clears everything; else one a little outside.
double GetClearanceRadius(const krLinkParams& links, double largestRadius) {
  const bool isUserDefined =
      links.GetClearanceType() == krLinkParams::ClearanceType::ClearanceCylinder &&
      links.GetCylinderClearanceRadiusDefinition() == krLinkParams::CylinderRadiusDefinition::RdUserDefined;
  // With a largest radius of 55, a radius of 60 from the job is taken as it is. One of 55 or less
  // would not clear everything, so the increment is added to the 55 instead.
  if (isUserDefined && links.GetClearanceRadius() > largestRadius) return links.GetClearanceRadius();
  return largestRadius + links.GetClearanceRadiusIncrement();
}

// The job goes on as without a stock.
void WarnOfMissingStock(const kr5axParams& params, const krRotaryConfig& config) {
  using StockType = krCollCtrlOpStockParams::StockType;
  if (config.useStock || params.GetCollCtrlOpStockParams().GetStockType() != StockType::StSurfaces) return;
  os::ShowWarning(
      L"The stock has no surfaces: the first layer lies at the part, however much stands above it.");
}

// Where they lie depends on the stock, and on what else the job says of them.
misc::krstring DescribeLayers(const krRotaryConfig& config, const std::vector<ConeNormalDistance>& layers) {
  std::vector<double> distances;
  for (const ConeNormalDistance& layer : layers) distances.push_back(layer.distance);
  misc::krstring text;
  if (layers.empty() || config.coneAngle == 0) text = GetLayersText(distances, config.params->GetUnits());
  if (config.flatLandDetection) {
    text +=
        L" Layers lie on round faces only where the part is meshed at least as finely as the cut tolerance.";
  }
  // This is empty for cones that have layers but no flat land detection.
  return text;
}

// Returns false where something lies between the axial limits. The text counts like these: users easily give
// them the wrong sign where the axis points backwards.
bool WarnOfLimitsBesidePart(const krRotaryConfig& config) {
  if (!config.axialLimitEnabled) return false;
  auto [low, high] = rotary::CalculateAxialRange(*config.partMesh, config.axis);
  if (config.useStock) {
    const auto [stockLow, stockHigh] = rotary::CalculateAxialRange(*config.stockMesh, config.axis);
    low = std::min(low, stockLow);
    high = std::max(high, stockHigh);
  }
  // The overlap has to exceed the tolerance: if the bodies reach from 0 to 100 and the tolerance
  // is 0.1, limits from 99.95 to 120 still bring the warning. False tells the caller that the
  // limits don't explain an empty toolpath, and it then gives the general warning.
  if (config.axialLimitStart < high - config.cutTolerance && config.axialLimitEnd > low + config.cutTolerance)
    return false;
  const auto getText = [&](double position) {
    return measures::GetPositionText(position, config.params->GetUnits()).Wide();
  };
  os::ShowWarning(L"The toolpath is empty: nothing lies between the axial limits. Along the axis, " +
                  std::wstring(config.useStock ? L"part and stock reach" : L"the part reaches") + L" from " +
                  getText(low) + L" to " + getText(high) + L".");
  return true;
}

}  // namespace

TPCreatorRotaryAdvanced::TPCreatorRotaryAdvanced(const krTPCreatorArguments& arguments)
    : TPCreator(arguments) {
  // Each number is the share of the whole progress at which the step ends, so they have to rise up
  // to 1. Creating the cuts fills the first 90 percent, tilting the next one.
  progress_.SetOperationsInfo({{krTpOperationsProgressData::CreateCuts, 0.9},
                               {krTpOperationsProgressData::Tilt, 0.91},
                               {krTpOperationsProgressData::CollCtrl, 0.95},
                               {krTpOperationsProgressData::CreateRealTP, 0.97},
                               {krTpOperationsProgressData::Write, 0.99},
                               {krTpOperationsProgressData::PostWrite, 1}});
}

// The tool stands as the cuts say, whatever tilt the job has.
void TPCreatorRotaryAdvanced::CreateToolPath() {
  // The changed copy is stored before CreateCuts, which builds its configuration from the
  // parameters, and the same copy goes to Tilt, so that both see a job without tilt.
  krToolAxisControlParams toolAxisControl = params_.GetToolAxisControlParams();
  toolAxisControl.SetTiltStrategy(kr5axParams::tiltStrategy::NoTilt);
  params_.SetToolAxisControlParams(toolAxisControl);
  TPCuts cuts;
  CreateCuts(cuts);
  Tilt(toolAxisControl);
  // This has to wait until the cuts are made, as LinkCuts still reads the clearances and check
  // surfaces from the job's own collision control. It also has to precede CollCtrl, which is meant
  // to report and not to change the cuts.
  ReportWholeTool(params_.GetCollControl());
  CollCtrl(cuts);
  Write(CreateRealTP(cuts));
  PostWrite();
  SetDetailedCollisionInfo();
}

// If there are no layers or no pocket yields cuts, the user is warned and the cuts get no pass.
// The caller goes on with its other steps all the same.
void TPCreatorRotaryAdvanced::CreateCuts(TPCuts& cuts) {
  const krRotaryConfig config = rotary::CreateConfiguration(params_, tool_, arguments_.geoSet);
  WarnOfMissingStock(params_, config);
  // Hosts leave the first bar in jobs that finish.
  const kr5axMeshes& bar = arguments_.geoSet.StockDefinition;
  // The pointer is tested first because GetReach gets what it points to. The comparison is between
  // the bar, widened by the stock tolerance, and the part with its stock to leave.
  if (bar && !config.useStock && !config.finishing)
    WarnOfUnusedStock(GetReach(*bar, config) + config.stockTolerance, GetReachOfPart(config));
  rotary::DebugHelper debug(&config, true);
  rotary::Logger logger(config.logFile);
  debug.ShowPartMesh();
  const Progress progress = progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::CreateCuts,
                                                                   L"TPCreatorRotaryAdvanced::CreateCuts");
  std::vector<ConeNormalDistance> layers = ChooseLayers(config);
  // The layers are captured by reference, so the text describes them as they are at the time of
  // the call, including one that was added at the axis.
  const auto warnOfEmptyToolPath = [&] {
    if (!WarnOfLimitsBesidePart(config)) WarnOfEmptyToolPath(DescribeLayers(config, layers));
  };
  if (layers.empty()) return warnOfEmptyToolPath();
  logger.LogDuration("pre_global_init", rotary::Logger::kAllRadii);
  // Slicing takes the progress up to 80 percent, the layer at the axis up to 85, the pockets up to
  // 95 and linking the rest. These ranges have to adjoin.
  auto slices =
      kr::Rotary::CreateStockAndPartSlices(config, layers, progress->CreateChild(L"Slicing", 0, 0, 0.8));
  AddLayerAtAxis(config, progress->CreateChild(L"Slicing", 0, 0.8, 0.85), layers, slices);
  logger.LogDuration("slicing", rotary::Logger::kAllRadii);
  ShowSlices(slices, [](size_t i) { return "slicing/" + std::to_string(i + 1); }, debug);
  // The collision mesh is built once, for the search for missing length here and for the linker
  // later.
  const auto part = misc::MakeAutoPointer<cc::CollOptMesh>(
      nullptr, Meshes{misc::MakeAutoPointer<cadcam::krTMesh<double>>(*config.partMesh)});
  WarnOfMissingLength(kr::Rotary::FindMissingLength(config, part, slices, *progress));

  pass layerPass;
  // The cuts go straight into the slice list of the pass, and the returned distances serve to
  // measure the layers that were really cut.
  const std::vector<double> cutLayers = ProcessPockets(
      kr::Rotary::SplitIntoPockets(slices, config.cutTolerance, config.stepOver), config,
      progress->CreateChild(L"Creating Toolpaths", 0, 0.85, 0.95), logger, debug, layerPass.GetSliceList());
  debug.ShowVisualizerAtLevel(1);
  if (!layerPass.GetSliceList().empty()) {
    if (config.allOffsets) WarnOfRidges(config.stepOver);
    // Dropping, snapping and raising layers can leave other gaps than the depth step, so the
    // thickest one is measured and passed along with it.
    if (!config.finishing) WarnOfShortFlutes(config.depthStep, GetThickestLayer(config, layers, cutLayers));
    // The pass is moved away here, so the code after this has to work on the one in the cuts.
    cuts.GetPassList().push_back(std::move(layerPass));
    logger.ResetStartTime();
    // The outermost layer is searched for, not taken by position, as one added at the axis stands
    // last in the vector.
    LinkCuts(cuts, config, part, std::ranges::max(layers, {}, &ConeNormalDistance::distance).distance,
             *progress->CreateChild(L"Linking", 0, 0.95, 1));
    logger.LogDuration("post_linking", rotary::Logger::kAllRadii);
  } else {
    warnOfEmptyToolPath();
  }
  logger.WriteCSV();
}

void TPCreatorRotaryAdvanced::LinkCuts(TPCuts& cuts, const krRotaryConfig& config,
                                       const misc::krAutoPointer<cc::CollOptMesh>& part,
                                       double outermostLayer, interact::krUpdateHandlerExecutant& progress) {
  // This radius covers what there may be to cut. The largest radius further down adds bodies that
  // only have to be avoided, so it serves the clearance alone.
  double stockRadius = GetReachOfPart(config);
  if (config.useStock) {
    const double stock = rotary::CalculateConeDistance(*config.stockMesh, config.axis, 0).largest;
    stockRadius = std::max(stockRadius, stock + config.stockTolerance);
  }
  krLinkCollisionUtils collisions(arguments_.tool, 0.25 * config.cutTolerance,
                                  GetToolClearances(params_.GetCollControl()));
  // As near as cuts come to the walls.
  collisions.AddMesh(part, config.wallStockToLeave - config.cutTolerance);
  double largestRadius = stockRadius;
  for (const auto& [meshes, distance] : GetCheckSurfaces(params_, arguments_.geoSet)) {
    collisions.AddMeshes(meshes, distance);
    // With 55 so far, a body that reaches 70 and needs a distance of 2 raises this to 72, and the
    // clearance radius is chosen from there.
    largestRadius = std::max(largestRadius, GetReach(meshes, config) + distance);
  }
  // The linker and the conversion at the end have to share this space, or points would land
  // elsewhere than they were planned.
  const rotary::CylinderSpace space(config.axis.base, config.axis.direction);
  // The first layer may take more than a depth step, so the overhang is judged by the larger of
  // the two: with stock up to 55, the outermost layer at 48 and a depth step of 5, that is 7. The
  // reach of a pass is capped by the tool: a step over of 8 with a tool radius of 5 gives 5.
  krRotaryAdvancedLinker::Settings settings{
      .space = space,
      .clearanceRadius = GetClearanceRadius(params_.GetLinkParams(), largestRadius),
      .stockRadius = stockRadius,
      .coneAngle = config.coneAngle,
      .uncutFrom = config.finishing ? 0 : outermostLayer,
      .depthStep = config.depthStep,
      .leavesOverhang = rotary::LeavesOverhang(
          *config.tool, std::max(config.depthStep, stockRadius - outermostLayer), config.cutTolerance),
      .passReach = std::min(config.stepOver, config.toolRadius),
      .allowsRamps = !config.finishing,
      .undercuts = config.undercuts,
      .cutsWholeLayers = config.allOffsets};
  // Finishing takes thin layers. When roughing, the tool would go down into full material.
  if (config.finishing && !settings.leavesOverhang) settings.deepestDrop = config.toolRadius / 5;
  if (config.axialLimitEnabled) settings.axialLimits = {config.axialLimitStart, config.axialLimitEnd};
  krRotaryAdvancedLinker(params_, 2 * config.toolRadius, collisions, settings).AddRealLinks(cuts, progress);
  // Converting comes after linking, so that cuts and links change to Cartesian coordinates
  // together and just once.
  rotary::ConvertCutsToCartesian(cuts, space);
}

// A research job with an ID other than 0 is declined even if it is rotary. With an ID of 0, the
// flag makes no difference.
bool TPCreatorFactoryRotary::IsApplicable(const kr5axParams& params) const {
  if (params.GetResearchProjectFlg() && params.GetResearchProjectID() != 0) return false;
  return kr5axParamsHelper::IsRotaryMachiningBased(params);
}

// Nothing is checked here: what a job has to bring along is tested in RequireGeometry.
std::unique_ptr<TPCreatorBase> TPCreatorFactoryRotary::Create(const krTPCreatorArguments& arguments) const {
  return std::make_unique<TPCreatorRotaryAdvanced>(arguments);
}

void TPCreatorFactoryRotary::RequireGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) const {
  rotary::RequireWallSurfaces(geometry);
  rotary::RequireRotationAxis(params);
  // The distances are checked as for a clearance cylinder whatever type the job has, because
  // GetClearanceRadius falls back on the radius increment for the other types as well.
  RequireLinkDistances(params.GetLinkParams(), krLinkParams::ClearanceType::ClearanceCylinder);
}

misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryRotary() {
  return misc::MakeAutoPointer<TPCreatorFactoryRotary>();
}
