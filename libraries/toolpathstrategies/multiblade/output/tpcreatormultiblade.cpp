/*
 * Makes the toolpath of an impeller job: tilted layers become raw cuts, these are linked, and the
 * steps of the base class check and write the result. CreateToolPath fixes the order.
 * CreateRawCuts fills the wheel, the stock, the leftovers and the contact finder, and linking, the
 * check of the axis limits and the contact output draw on them afterwards. What stays uncut is
 * gathered over both cutting and linking, and the user is told once, when the links are done. The
 * factory at the end chooses the strategy and turns down input that it can't work with.
 */
#include "toolpathstrategies/multiblade/output/tpcreatormultiblade.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "cadcam/spatial/closestpointontriangle.h"
#include "engine/cuts/collisioncontrol.h"
#include "engine/cuts/mergeshortmoves.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/link/krcartesianlinker.h"
#include "engine/link/linkdistances.h"
#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"
#include "params/kr5axparamshelper.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krimpellertiltparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/researchswitches.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/layers/completelayers.h"
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"
#include "toolpathstrategies/multiblade/layers/krleftovers.h"
#include "toolpathstrategies/multiblade/layers/preparewheel.h"
#include "toolpathstrategies/multiblade/output/adaptlinkparams.h"
#include "toolpathstrategies/multiblade/output/findbarends.h"
#include "toolpathstrategies/multiblade/output/heightbesidecollars.h"
#include "toolpathstrategies/multiblade/output/krlayerconverter.h"
#include "toolpathstrategies/multiblade/output/krroughingstock.h"
#include "toolpathstrategies/multiblade/output/krtpcontactinfostash.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

namespace RotConfSpace {
namespace {

using Point = CIntersectionPoint::Point;

// Stands in one table with the values of krTpOperationsProgressData, so it must differ from those
// used there.
constexpr int kCreateLinks = 17;  // an operation of this strategy

// What hosts want to know of contacts: 1 where the tool touches at the end, 2 where it was meant to.
int GetContactInfo(const kr5axParams& params) {
  return research::kContactInfo.Get(params);
}

// A job that asks for a spiral gets it, whatever its cut direction.
void MakeSpiral(kr5axParams& params) {
  using Direction = krImpellerCutParams::CutDirection;
  // A reference into the job's own parameters, so later steps see the new direction. A zigzag from
  // the leading edge, for example, becomes a helix that starts from the same edge.
  krImpellerCutParams& cuts = params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  const bool startsFromLeadingEdge = cuts.GetCutDirection() == Direction::CdZigStartFromLeadEdge ||
                                     cuts.GetCutDirection() == Direction::CdZigZagStartFromLeadEdge;
  cuts.SetCutDirection(startsFromLeadingEdge ? Direction::CdHelicalStartFromLeadingEdge
                                             : Direction::CdHelicalStartFromTrailingEdge);
}

// In channels, and round blades that stay open at an edge, there is no helix: all cuts run the same way.
void StraightenOpenCuts(kr5axParams& params) {
  using Direction = krImpellerCutParams::CutDirection;
  // Leaves only if neither holds: one open side is enough to rule out the helix. As this runs
  // after MakeSpiral, it also takes back a spiral that the job asked for.
  if (!krImpellerParamsHelper::NeedRoughAreas(params) &&
      !krImpellerParamsHelper::IsOpenAtTrailingEdge(params))
    return;
  // The starting edge stays the same, only the helix becomes a one-way cut. Directions that aren't
  // helical pass unchanged.
  krImpellerCutParams& cuts = params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  if (cuts.GetCutDirection() == Direction::CdHelicalStartFromLeadingEdge)
    cuts.SetCutDirection(Direction::CdZigStartFromLeadEdge);
  if (cuts.GetCutDirection() == Direction::CdHelicalStartFromTrailingEdge)
    cuts.SetCutDirection(Direction::CdZigStartFromTrailEdge);
}

void WarnOfAxisLimits(double degreesBeyond) {
  os::ShowWarning(L"On some places the tool leans beyond the limits of its axis, by up to " +
                  misc::ToString(degreesBeyond, 1).Wide() + L" degrees.");
}

// Tools are followed in steps that are as fine as their checks, of which most say nothing new.
void MergeShortMovesOfCuts(const kr5axParams& params, const C5AxisTool& tool, TPCuts& cuts) {
  // Converted to the job's units below: a job in inches gets about 0.0012.
  constexpr double kShort = 0.03;  // mm: machines pass that in a millisecond
  constexpr double kShare = 0.1;   // of the tolerance
  // Without the distance flag 1e308 stands for no limit on the length. With a cut tolerance of
  // 0.01, merging may use up 0.001 of it. The angle is given in degrees and passed on in radians.
  const krShortMoves options{.length = kShort * measures::krUnitsFactory::GetScaleFactor(
                                                    measures::krUnitsFactory::Metric, params.GetUnits()),
                             .longest = params.GetDistanceFlag() ? params.GetDistance() : 1e308,
                             .tolerance = kShare * params.GetCutTolerance(),
                             .toolLength = tool.GetOverallLength(),
                             .maxAngleChange = params.GetMaxAngleChange() * mathdef::kDegToRad};
  ForEachContour(cuts, [&](CContour& contour) { MergeShortMoves(options, contour); });
}

// Both CreateToolPath and RequireGeometry ask this, so the clearance type is checked exactly when
// links will be adapted.
bool AdaptsLinks(const kr5axParams& params) {
  return !research::kSurfBasedLinks.Get(params);
}

class TPCreatorMultiblade : public TPCreator {
 public:
  explicit TPCreatorMultiblade(const krTPCreatorArguments& arguments);
  void CreateToolPath() override;

 private:
  void CreateRawCuts(TPCuts& cuts);
  void CreateLinks(TPCuts& cuts);
  using Ball = krBallOnContourCollisionChecker;
  void LinkCuts(krLinkCollisionUtils& collisions, const Ball& ball, TPCuts& cuts,
                interact::krUpdateHandlerExecutant& progress);
  void CheckAxisLimits(const TPCuts& cuts) const;
  void AttachContactInfo();

  krWheel wheel_;                         // as the layers have it
  std::optional<krRoughingStock> stock_;  // of other jobs it is gone before
  krLeftovers leftovers_;
  krTPContactInfoStash contacts_;
  misc::krAutoPointer<krContactAndNormalFinder> contactFinder_;  // empty without layers
};

}  // namespace

// The stash is told from the start whether contacts are wanted, as they arise while layers are
// converted. The base is constructed before the members, so params_ can be read here.
TPCreatorMultiblade::TPCreatorMultiblade(const krTPCreatorArguments& arguments)
    : TPCreator(arguments), contacts_(GetContactInfo(params_) >= 2) {
  // Each number is the share of the job that is done when the operation ends. Linking, for
  // example, runs from 0.9 to 0.96. The shares have to rise in the order in which CreateToolPath
  // runs the operations.
  progress_.SetOperationsInfo({{krTpOperationsProgressData::CreateCuts, 0.8},
                               {krTpOperationsProgressData::Tilt, 0.9},
                               {kCreateLinks, 0.96},
                               {krTpOperationsProgressData::CollCtrl, 0.97},
                               {krTpOperationsProgressData::CreateRealTP, 0.98},
                               {krTpOperationsProgressData::Write, 0.99},
                               {krTpOperationsProgressData::PostWrite, 1}});
}

void TPCreatorMultiblade::CreateToolPath() {
  // The wish for a spiral comes first and the geometry has the last word. The other way round,
  // open channels could end up with a helix.
  if (research::kSpiral.Get(params_)) MakeSpiral(params_);
  StraightenOpenCuts(params_);
  TPCuts cuts;
  CreateRawCuts(cuts);
  // Needs the finished cuts, and has to come before CreateLinks, which reads the link parameters
  // from params_.
  if (AdaptsLinks(params_))
    AdaptLinkParams(params_, *wheel_.space, arguments_.geoSet.ImpellerGeos, cuts, tool_.GetDiameter());

  // The layers have tilted the tool already, within the job's limits.
  krToolAxisControlParams toolAxisControl = params_.GetToolAxisControlParams();
  // Changes a copy only. The limits in params_ stay as the job has them, since LinkCuts and
  // CheckAxisLimits still need them.
  toolAxisControl.SetTiltStrategy(kr5axParams::tiltStrategy::NoTilt);
  toolAxisControl.SetLimitsFlg(false);
  Tilt(toolAxisControl);
  CreateLinks(cuts);
  // Waits for the links, so that what linking added to the cuts is measured as well.
  CheckAxisLimits(cuts);
  CollCtrl(cuts);  // with the detours and leads that cuts have by now, and with links if the job asks for it
  Write(CreateRealTP(cuts));
  PostWrite();
  SetDetailedCollisionInfo();
  AttachContactInfo();
}

void TPCreatorMultiblade::CreateRawCuts(TPCuts& cuts) {
  const auto progress = progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::CreateCuts,
                                                               L"TPCreator::CreateRawCuts");
  // The shares here are those of this operation. The layers take its first 0.8, which is 0.64 of
  // the whole job, completing them goes on to 0.85, and the conversion takes the rest.
  krImpellerMultiLayerCreator layerCreator(
      params_, arguments_.geoSet, tool_,
      progress->CreateChild(L"RotConfSpace::krImpellerMultiLayerCreator::Create", 0, 0, 0.8),
      arguments_.onTheFlyDataHandler, arguments_.onTheFlyData,
      krTiltCache::Create(params_, tool_, arguments_.geoSet, arguments_.cachingIOData));
  const auto space = layerCreator.Create();
  // Taken over before the return below: without layers CreateToolPath still goes on, and the later
  // steps use the wheel.
  wheel_ = layerCreator.GetWheel();
  if (!space) return;
  contactFinder_ = space->GetContactAndNormalFinder();
  // Only roughing has a stock. Later steps take a filled stock_ as the sign of a roughing job.
  if (krImpellerParamsHelper::IsRoughing(params_))
    stock_.emplace(params_, arguments_.geoSet, tool_, wheel_, space->GetRcs());

  leftovers_ = CompleteLayers(params_, tool_.GetDiameter() / 2, space->GetRcs(),
                              *progress->CreateChild(L"RotConfSpace::CompleteLayers", 0, 0.8, 0.85));
  // Gets contacts_ by reference, and AttachContactInfo reads the same stash once the toolpath is
  // written.
  krLayerConverter converter(params_, *space->GetVariableOffsetter(), contacts_);
  // Swarf paths go into the cuts ahead of those from the layers.
  converter.AddSwarfPaths(space->GetSwarfPaths(), cuts);
  converter.AddLayers(
      space->GetRcs(),
      *progress->CreateChild(L"TPCreatorImpeller::CreateRawCuts::krImpellerLayer::iterator", 0, 0.85, 1),
      cuts, leftovers_);
  // Merging comes before the marking below, so steep contours are judged by the points that
  // remain.
  MergeShortMovesOfCuts(params_, tool_, cuts);
  const double minLeadAngle =
      krImpellerParamsHelper::GetImpellerParams(params_).GetTiltParams().GetMinLeadAngle();
  MarkSteepContours(cuts, minLeadAngle * mathdef::kDegToRad);
  progress->SetFraction(1);
}

void TPCreatorMultiblade::CreateLinks(TPCuts& cuts) {
  const auto progress =
      progress_.GetZeroProgressUpdateHandler(kCreateLinks, L"TPCreatorMultiblade::CreateLinks");
  const krImpellerOffsetAndClearanceParams& offsets =
      krImpellerParamsHelper::GetImpellerParams(params_).GetOffsetAndClearanceParams();
  // Collisions are resolved to a quarter of the cut tolerance: 0.01 gives 0.0025.
  krLinkCollisionUtils collisions(arguments_.tool, 0.25 * params_.GetCutTolerance(),
                                  GetToolClearances(params_.GetCollControl()));
  // Checks only the ball at the tool's end, while collisions gets the whole tool with its
  // clearances. Both are given the same obstacles below.
  Ball ball(wheel_.space, tool_.GetDiameter() / 2);
  // Cuts come as near. The shroud only says how high the blades are: tools reach through it.
  auto obstacles = wheel_.GetSurfaces({krWheel::Blades, krWheel::Fillets, krWheel::Hub});
  // Clamps are fetched apart from the wheel's own surfaces but count as obstacles like them.
  std::ranges::copy(wheel_.GetSurfaces(krWheel::kClamps), std::back_inserter(obstacles));
  for (const auto& [kind, mesh, points, distance] : obstacles) {
    // These fillets take the hub's offset where that is smaller. With a distance of 0.5, a hub
    // offset of 0.3 and a tolerance of 0.02 the tool may come as near as 0.28; with a hub offset
    // of 0.8 it would be 0.48. The tolerance is taken off because cuts may deviate by that much,
    // and links that begin at them would otherwise seem to collide.
    const bool isOfHub = kind == krWheel::Fillets && wheel_.hasOwnFillets;
    const double least =
        (isOfHub ? std::min(distance, offsets.GetHubOffset()) : distance) - params_.GetCutTolerance();
    collisions.AddMesh(mesh, least);
    ball.AddMesh(mesh, least);
  }
  LinkCuts(collisions, ball, cuts, *progress);
  // True where the ball keeps its distance from the obstacles added above, so it must not be used
  // before they are in.
  const auto hasRoom = [&](const Point& center) { return !ball.Check(center); };
  // Compares the stock with the linked cuts, and gets the leftovers before the user hears of them.
  if (stock_) stock_->Compare(cuts, hasRoom, *progress, leftovers_);
  leftovers_.WarnUser(params_);
}

// The linker knows the stock at any time of the job, which takes much memory. It is gone before rests are
// looked for.
void TPCreatorMultiblade::LinkCuts(krLinkCollisionUtils& collisions, const Ball& ball, TPCuts& cuts,
                                   interact::krUpdateHandlerExecutant& progress) {
  // The clearance body has to enclose the raw stock as well as the wheel, where a stock is given.
  std::vector<krClearanceBody::Mesh> meshes = GetImpellerMeshes(arguments_.geoSet.ImpellerGeos, params_);
  if (const kr5axMeshes& stock = arguments_.geoSet.StockDefinition)
    meshes.insert(meshes.end(), stock->begin(), stock->end());
  krClearanceBody clearance(params_.GetLinkParams(), meshes, tool_.GetDiameter() / 2);
  // The same limits that CheckAxisLimits measures afterwards, here in radians. Without the flag
  // the clearance body gets no limits.
  if (const auto& control = params_.GetToolAxisControlParams(); control.GetWOrtAngleLimitFlg()) {
    clearance.LimitLean(wheel_.space->GetRotationAxis(),
                        control.GetWOrtAngleLimitStart() * mathdef::kDegToRad,
                        control.GetWOrtAngleLimitEnd() * mathdef::kDegToRad);
  }
  // The layer above was machined before. Tools that cut with their side have all that they take beside them.
  const double materialHeight =
      krImpellerParamsHelper::IsOutputSwarfPass(params_)
          ? tool_.GetTool()->GetFluteLength()
          : krImpellerParamsHelper::GetImpellerParams(params_).GetMachLayerDefParams().GetDistBetwLayers();
  krCartesianLinker linker(params_, tool_.GetDiameter(), collisions, clearance, materialHeight);
  // Beside blades that are finished nothing stands any more.
  if (krImpellerParamsHelper::IsBladeFinish(params_)) linker.LeadToSides();
  // With a stock, clearing the ways takes the first 0.4 and linking goes on to 0.9, which leaves
  // the last tenth for the comparison in CreateLinks. Without one, linking takes the whole
  // operation.
  const double cleared = stock_ ? 0.4 : 0, linked = stock_ ? 0.9 : 1;  // by when in this operation
  if (stock_) {
    stock_->ClearWays(cuts, linker, collisions,
                      *progress.CreateChild(L"krRoughingStock::ClearWays", 0, 0, cleared));
  }
  // Holds for finishing, which has no stock here, and for roughing that follows other jobs.
  // Roughing from the full stock skips it.
  if (!stock_ || stock_->FollowsOtherJobs()) {
    const auto clamps = GetClampMeshes(arguments_.geoSet.ImpellerGeos, params_);
    const auto ends = FindBarEnds(arguments_.geoSet.StockDefinition, clamps, wheel_, tool_.GetDiameter() / 2);
    // Without bar ends no rest is set, but the height beside the collars is set in either case.
    if (ends) linker.SetRest(*ends, krToolOutline(tool_));
    linker.SetRestHeight(FindHeightBesideCollars(wheel_, tool_.GetDiameter() / 2));
  }
  leftovers_.hasEnclosedCuts = linker.LinkReachableCuts(
      cuts, *progress.CreateChild(L"krCartesianLinker::LinkReachableCuts", 0, cleared, linked));
  // Can be asked only now, after LinkReachableCuts has run. The same goes for the enclosed place
  // below.
  leftovers_.hasShortenedCuts = linker.HasShortenedCuts();
  if (const auto& place = linker.GetEnclosedPlace()) {
    // The place is that of the tool's tip, and the ball's center lies one radius further along the
    // axis. With radius 3, a tip at the origin and an axis along z, the center is at (0, 0, 3).
    const Point center = place->position + Point(place->toolAxis) * ball.GetRadius();
    // Keeps the point of the obstacles that is nearest to the ball, found on its nearest triangle,
    // and not the tool's own place.
    leftovers_.offWays =
        cadcam::ClosestPointOnTriangle3d(ball.GetTriangleByIndex(ball.FindNearestTriangle(center)), center);
  }
}

// Cuts with the tool's side follow the blades, whatever the limits say.
void TPCreatorMultiblade::CheckAxisLimits(const TPCuts& cuts) const {
  // Excess up to this much is passed over in silence: 0.05 degrees gives no warning, 0.3 does.
  constexpr double kSlack = 0.1;  // degrees
  const krToolAxisControlParams& control = params_.GetToolAxisControlParams();
  if (!control.GetWOrtAngleLimitFlg()) return;
  double beyond = 0;
  ForEachContour(cuts, [&](const CContour& contour) {
    for (const CIntersectionPoint& point : contour.points) {
      const double angle =
          mathdef::GetAngle3d(CIntersectionPoint::Point(point.toolAxis), wheel_.space->GetRotationAxis()) *
          mathdef::kRadToDeg;
      // With limits of 20 and 60 degrees, an angle of 65 is 5 beyond and an angle of 12 is 8
      // beyond. Within the limits both differences are negative or zero, so the greatest excess so
      // far stays.
      beyond = std::max(
          {beyond, angle - control.GetWOrtAngleLimitEnd(), control.GetWOrtAngleLimitStart() - angle});
    }
  });
  if (beyond > kSlack) WarnOfAxisLimits(beyond);
}

void TPCreatorMultiblade::AttachContactInfo() {
  // The threshold of 2 is the one with which the constructor set up the stash. For 1 the finder
  // works on the finished toolpath, but there is none if no layers were made. Other values attach
  // nothing.
  const int wanted = GetContactInfo(params_);
  if (wanted >= 2)
    contacts_.AttachContacts(*arguments_.toolPath);
  else if (wanted == 1 && contactFinder_)
    contactFinder_->AttachContactPointsAndNormals(*arguments_.toolPath);
}

}  // namespace RotConfSpace

bool TPCreatorFactoryMultiblade::IsApplicable(const kr5axParams& params) const {
  constexpr int kImpellerProject = 6;
  // A project number other than 0 decides alone: with the flag set and number 5 even an impeller
  // job is turned down. With number 0, or without the flag, the kind of job decides.
  if (params.GetResearchProjectFlg() && params.GetResearchProjectID() != 0)
    return params.GetResearchProjectID() == kImpellerProject;
  return kr5axParamsHelper::IsImpellerBased(params);
}

std::unique_ptr<TPCreatorBase> TPCreatorFactoryMultiblade::Create(
    const krTPCreatorArguments& arguments) const {
  return std::make_unique<RotConfSpace::TPCreatorMultiblade>(arguments);
}

void TPCreatorFactoryMultiblade::RequireGeometry(const kr5axParams& params,
                                                 const kr5axGeoSet& geometry) const {
  RotConfSpace::RequireWheelSurfaces(geometry.ImpellerGeos);
  const kr5axMeshes& stock = geometry.StockDefinition;
  // No stock, or an empty list of meshes, is allowed. Only meshes that are given but hold no
  // geometry raise the exception.
  if (stock && !stock->empty() && !HasNonEmptyGeometry(stock))
    throw misc::krException(0, L"The stock of the impeller job has no surfaces");
  // Jobs that keep their links as given aren't held to the clearance types that adapting can
  // handle.
  if (RotConfSpace::AdaptsLinks(params)) RotConfSpace::CheckClearanceType(params);
  RequireLinkDistances(params.GetLinkParams(), params.GetLinkParams().GetClearanceType());
  RequireReportsOnly(params.GetCollControl());
}

misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryMultiblade() {
  return misc::MakeAutoPointer<TPCreatorFactoryMultiblade>();
}
