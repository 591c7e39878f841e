/*
 * Makes the tool path of a turn-mill job from its parameters and geometry. CreateCuts checks the
 * tool, reads the settings, builds the meshes of part and stock, and completes the settings from
 * the stock's extent before krTurnMill calculates the cuts. The steps inherited from TPCreator
 * then turn these cuts into the written path. The factory tells whether a job is of this kind and
 * lets a host check its input beforehand.
 */
#include "toolpathstrategies/turnmill/tpcreatorturnmill.h"

#include <algorithm>

#include "collision/primitives/converttool.h"
#include "engine/job/kronthefly5axdata.h"
#include "params/kr5axparamshelper.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "toolpathstrategies/turnmill/krturnmill.h"
#include "toolpathstrategies/turnmill/turnmillintervaltree.h"

namespace {

using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
using StockType = krCollCtrlOpStockParams::StockType;

// What the calculation asks of it.
bool IsMill(const C5AxisTool& tool) try {
  // Both getters are called only because they may throw. Their exception means here that the tool
  // doesn't fit, so it becomes a plain no.
  tool.GetDiameter();
  tool.GetCornerRadius();
  return cc::CanConvertTool(*tool.GetTool());
} catch (const misc::krException&) {
  return false;
}

// Before the user has waited for anything.
void RequireMill(const C5AxisTool& tool) {
  if (IsMill(tool)) return;
  throw misc::krException(0,
                          L"Turn-milling takes end mills, ball mills and other mills with one corner radius, "
                          L"and tools of revolution that are given by their profile");
}

// A copy of its own: the meshes are the host's.
Mesh JoinForHost(const TurnMillMeshes& stock) {
  // Needs at least one mesh, which CreateStockGeometry provides. A single mesh is just copied.
  // With more, every one is checked before joining starts.
  const Mesh joined = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*stock.front());
  std::vector<const cadcam::krContainerMesh<double>*> meshes;
  for (const Mesh& mesh : stock) {
    joined->CheckCanJoin(*mesh);
    meshes.push_back(&*mesh);
  }
  if (meshes.size() > 1) joined->JoinSorted(meshes, true);
  return joined;
}

// Sets the range that the levels and cuts are laid out in. A bar from -5 to 105 with radius 20 and
// an offset of 1 gives maxU = 106, minU = -6 and maxV = 21. The box has the axial place in x and
// the radius in y. Limits that lie wholly outside this range are an error rather than an empty
// path.
void SetStockExtent(const TurnMillMeshes& stock, TurnMillSettings& settings) {
  const auto box = GetAxialRadialBoundingBox(stock, settings);
  // The condition is negated as a whole so that NaN fails it too.
  if (static_cast<StockType>(settings.stockType) == StockType::St2dContainment &&
      !(box.min.x < box.max.x && box.max.y > 0))
    throw misc::krException(0, L"Error: Stock volume is zero - please check the stock input curve!");
  settings.maxV = box.max.y + settings.stockOffset;
  settings.minU = box.min.x - settings.stockOffset;
  settings.maxU = box.max.x + settings.stockOffset;
  if (settings.minU > settings.axialLimitEnd || settings.axialLimitStart > settings.maxU ||
      settings.radialLimitStart > settings.maxV)
    throw misc::krException(30600, L"Error: Machining area does not overlap with geometry!");
}

// The body round the part, whatever stock the job has.
bool IsStockOfPart(const TurnMillSettings& settings) {
  const auto type = static_cast<StockType>(settings.stockType);
  return type == StockType::StBoundingBox || type == StockType::StBoundingCylinder;
}

// Refuses the first value that isn't positive, by name. As the comparison is negated, NaN is
// refused as well.
void RequireSteps(const TurnMillSettings& settings) {
  const std::pair<double, const wchar_t*> steps[] = {
      {settings.spiralStepdown, L"Spiral Stepdown"},
      {settings.spiralStepup, L"Spiral Stepup"},
      {settings.stepover, L"Stepover"},
      {settings.fastStepover, L"Fast Stepover"},
      {settings.depthStep, L"Depth Step"},
      {settings.cutTolerance, L"Cut Tolerance"},
      {settings.maxPointDistance, L"Point Distance"},
      {settings.maxAngleChange, L"Angle Change"},
      {settings.feedRate, L"Feed Rate"},
  };
  for (const auto& [value, name] : steps)
    if (!(value > 1e-12)) throw misc::krException(0, name + misc::krstring(L" must be greater than zero"));
}

}  // namespace

// The numbers are the progress reached at the end of each step, so they have to rise up to 1.
// Creating the cuts takes the first 80 percent.
TPCreatorTurnMill::TPCreatorTurnMill(const krTPCreatorArguments& arguments) : TPCreator(arguments) {
  progress_.SetOperationsInfo({{krTpOperationsProgressData::CreateCuts, 0.8},
                               {krTpOperationsProgressData::Tilt, 0.83},
                               {krTpOperationsProgressData::CreateRealTP, 0.98},
                               {krTpOperationsProgressData::Write, 0.99},
                               {krTpOperationsProgressData::PostWrite, 1}});
}

void TPCreatorTurnMill::CreateToolPath() {
  TPCuts cuts;
  CreateCuts(cuts);
  Tilt(params_.GetToolAxisControlParams());
  Write(CreateRealTP(cuts));
  PostWrite();
  SetDetailedCollisionInfo();
}

void TPCreatorTurnMill::CreateCuts(TPCuts& cuts) {
  // Comes first, so that an unsuitable tool is reported before any mesh is made.
  RequireMill(tool_);
  const kr5axGeoSet& geometry = arguments_.geoSet;
  TurnMillSettings settings = ReadTurnMillParams(params_, tool_);
  RequireTurnMillGeometry(params_, geometry);
  // The part comes before the stock, because a bounding stock is built around it.
  const TurnMillMeshes part = CreatePartGeometry(settings, geometry);
  // Both references point into the geometry and may hold null, so an empty list takes their place
  // below.
  const kr5axMeshes& stockMeshes = GetStockMeshes(geometry);
  const kr5axCurves& stockCurves = GetStockProfile(geometry);
  const TurnMillMeshes stock =
      CreateStockGeometry(settings, stockMeshes ? *stockMeshes : TurnMillMeshes(), part,
                          stockCurves ? *stockCurves : std::vector<kr5axCurve>());
  arguments_.onTheFlyData.SetStockMesh(JoinForHost(stock));
  // Fills in maxV, minU and maxU, which the warning about the bar and the calculation below read.
  SetStockExtent(stock, settings);
  RequireSteps(settings);
  // Finishing leaves the bar out of account anyway, and hosts leave the first one in the job.
  const kr5axMeshes& bar = geometry.StockDefinition;
  if (bar && !settings.doFinishing && IsStockOfPart(settings))
    WarnOfUnusedStock(GetAxialRadialBoundingBox(*bar, settings).max.y + settings.stockOffset, settings.maxV);
  // Finishing follows the part itself. Its hull, its profile and the chords around it each deviate by up to
  // the tolerance that they are given, or half of it, and more where they meet.
  if (settings.doFinishing) settings.cutTolerance /= 2;

  // The tolerance is halved only after part and stock were made, so their meshes still follow the
  // full one. krTurnMill gets the settings with extent, checked steps and final tolerance.
  const krTurnMill::Fit fit = krTurnMill(settings).CalculateCuts(
      part, stock,
      progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::CreateCuts,
                                             L"TpCreatorDemo::CreateRoughingCuts"),
      cuts);
  WarnOfMissingLength(fit.missing);
  WarnOfShortFlutes(settings.depthStep, fit.thickestLayer);
  // A pass may exist without holding any contour, so the slices are searched and not just counted.
  const auto hasCuts = [](const pass& p) {
    return std::ranges::any_of(p.GetSliceList(), [](const slice& s) { return !s.GetContList().empty(); });
  };
  if (std::ranges::any_of(cuts.GetPassList(), hasCuts))
    WarnOfRidges(settings.stepover);
  else
    WarnOfEmptyToolPath(settings.doFinishing ? misc::krstring()
                                             : GetLayersText(GetTurnMillLevels(settings), settings.units));
}

// A research project with an ID other than 0 is declined, even if the job is turn-milling.
bool TPCreatorFactoryTurnMill::IsApplicable(const kr5axParams& params) const {
  if (params.GetResearchProjectFlg() && params.GetResearchProjectID() != 0) return false;
  return kr5axParamsHelper::IsTurnMillBased(params);
}

std::unique_ptr<TPCreatorBase> TPCreatorFactoryTurnMill::Create(const krTPCreatorArguments& arguments) const {
  return std::make_unique<TPCreatorTurnMill>(arguments);
}

// Can be called without creating a tool path. CreateCuts calls the check of the geometry again
// itself.
void TPCreatorFactoryTurnMill::RequireGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) const {
  RequireTurnMillGeometry(params, geometry);
  RequireFeedDistance(params);
  RequireAxis(params);
}

misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryTurnMill() {
  return misc::MakeAutoPointer<TPCreatorFactoryTurnMill>();
}
