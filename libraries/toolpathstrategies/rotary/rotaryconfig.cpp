/*
 * Gathers parameters, research switches, tool and geometry into one krRotaryConfig, and throws
 * with a readable reason where they can't be used. Percentages become factors and degrees become
 * radians on the way. The readers fill the same object one after another and build on fields set
 * before: lengths on the tool radius, bodies on the axis and the stock to leave, layers and neck
 * on the meshes and the cone angle. The outline helpers decide whether a neck counts as an
 * undercut or is filled for the calculation.
 */
#include "toolpathstrategies/rotary/rotaryconfig.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "cadcam/contours/transformcontour.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/profiles/krrevolvedprofilecomposition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/krtoolfinder.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "collision/primitives/converttool.h"
#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/job/rotationaxis.h"
#include "params/kr5axparams.h"
#include "params/kraxisdefinition.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krleadparams.h"
#include "params/krlinkparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/rotary/bore.h"

namespace rotary {
namespace {

using RotaryParams = krRotaryMachiningBasedTpCalcParams;
using StockParams = krCollCtrlOpStockParams;

[[noreturn]] void Fail(const misc::krstring& reason) {
  throw misc::krException(0, reason);
}

void RequirePositive(double value, const wchar_t* name) {
  // Written as a negated comparison so that a NaN fails as well.
  if (!(value > 0) || !std::isfinite(value)) Fail(L"The " + misc::krstring(name) + L" must be positive");
}

krRotaryLeadConfig ReadLead(const krLeadParams& lead) {
  krRotaryLeadConfig config;
  switch (lead.GetType()) {
    case krLeadParams::Type::TangentialArc:
      config.type = krRotaryLeadConfig::kTangentialArc;
      break;
    case krLeadParams::Type::TangentialLine:
      config.type = krRotaryLeadConfig::kTangentialLine;
      break;
    case krLeadParams::Type::OrthogonalLine:
      config.type = krRotaryLeadConfig::kOrthogonalLine;
      break;
    // Other types keep the one that krRotaryLeadConfig starts with; their sizes are still read.
    default:
      break;
  }
  config.arcSweep = lead.GetArcSweep();
  config.arcDiameterFactor = lead.GetArcDiaOverToolDia() / 100;
  config.width = lead.GetWidth();
  config.length = lead.GetLength();
  config.useWidthLength = lead.GetUseWidthLength();
  config.feedRateFactor = lead.GetFeedRatePercent() / 100;
  return config;
}

// One mesh of them all, without triangles that occur twice; none without meshes.
krRotaryConfig::MeshPointer JoinMeshes(const kr5axMeshes& meshes) {
  // An empty result is how callers learn that there is no such body: ReadBodies takes useStock
  // from it.
  if (!meshes.IsSet() || meshes->empty()) return {};
  std::vector<const cadcam::krContainerMesh<double>*> pointers;
  for (const auto& mesh : *meshes) pointers.push_back(&*mesh);
  auto joined = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*meshes->front());
  if (pointers.size() > 1) joined->JoinSorted(pointers, true);
  // Outside the condition above, because a single mesh may hold a triangle twice as well.
  cadcam::RemoveDuplicateTriangles(*joined);
  return joined;
}

void ReadTool(const kr5axParams& params, const RotaryParams& rotaryParams, krRotaryConfig& config) {
  // The kind of tool is checked before its dimensions are read and before an outline is asked for.
  if (!cadcam::krToolFinder::IsRevolvedTool(*config.tool->GetTool()))
    Fail(L"The tool must be a mill or another one that turns");
  if (!cc::CanConvertTool(*config.tool->GetTool()))
    Fail(L"Rotary machining doesn't take tools of this kind, but most mills, drills and reamers");
  config.toolRadius = config.tool->GetDiameter() / 2;
  config.flatRadius = config.tool->GetFlatRadius();
  // A tapered tool also has a flat smaller than its radius, but that comes from its flanks and not
  // from round corners.
  config.hasRoundCorners = config.flatRadius < config.toolRadius &&
                           !dynamic_cast<const cadcam::krTaperedTool*>(config.tool->GetTool().Get());
  config.stepOver = params.GetMaxStepoverDistance();
  config.depthStep = rotaryParams.GetMachiningAreaRoughingParams().GetDepthStep();
  config.cutTolerance = params.GetCutTolerance();
  // These are divisors or tolerances later on: passes are counted by the step-over, places by the
  // tool radius, and layers by the depth step. A zero must not get past this point.
  RequirePositive(config.toolRadius, L"tool radius");
  RequirePositive(config.stepOver, L"step-over");
  RequirePositive(config.depthStep, L"depth step");
  RequirePositive(config.cutTolerance, L"cut tolerance");
  config.depthStepFactor = rotaryParams.GetDepthStepPercentage() / 100;
  config.finishing = rotaryParams.GetMachiningType() != RotaryParams::MachiningType::RmbMtRoughing;
  config.conventional = params.GetMachDirForOneWay() == kr5axParams::direction::DirConventional;
  config.zigzag = params.GetCurMachType() == kr5axParams::machType::MachtypeZigzag;
  config.spiral = rotaryParams.GetPatternType() == RotaryParams::PatternType::RmbPtOffsetSpiral;
  // Without the flags both smoothing factors keep their defaults, whatever distances are set.
  if (rotaryParams.GetSmoothCornersFlg())
    config.smoothCornersFactor = rotaryParams.GetSmoothDistanceCorners() / 100;
  if (rotaryParams.GetSmoothFinalContourFlg()) {
    config.smoothFinalContourFactor = rotaryParams.GetSmoothDistanceFinalContour() / 100;
  }
  config.maxAngleChangeEnabled = params.GetMaxAngleChangeFlg();
  // Checked only when in use, so that a leftover value of a setting that is off doesn't stop the
  // calculation. The distance below is treated alike.
  if (config.maxAngleChangeEnabled) {
    config.maxAngleChange = params.GetMaxAngleChange() * mathdef::kDegToRad;
    RequirePositive(config.maxAngleChange, L"maximum angle change");
  }
  config.distanceEnabled = params.GetDistanceFlag();
  config.distance = params.GetDistance();
  if (config.distanceEnabled) RequirePositive(config.distance, L"distance");
  config.leadIn = ReadLead(params.GetLinkParams().GetLeadInDefaultParams());
  config.leadOut = ReadLead(params.GetLinkParams().GetLeadOutDefaultParams());
}

void ReadResearchSwitches(const kr5axParams& params, krRotaryConfig& config) {
  config.logFile = misc::ToNarrowString(research::kRotaryLog.Get(params));
  config.debugLevel = research::kRotaryDebug.Get(params);
  config.pattern = research::kRotaryPattern.Get(params);
  config.topLevelOrdering = research::kTopLevelOrdering.Get(params);
  // The switch is a share of the tool's diameter with its zero at 1: for a diameter of 10, a value
  // of 1 gives 0, 1.5 gives 5 and 0 gives -10.
  config.helixCutsOffset = 2 * config.toolRadius * (research::kUseHelixCuts.Get(params) - 1);
  config.subdivideFactor = research::kSubdivideFactor.Get(params);
  RequirePositive(config.subdivideFactor, research::kSubdivideFactor.name);
  config.offAxisOffset = research::kOffAxisOffset.Get(params);
  config.offAxisOffsetMode = research::kOffAxisOffsetMode.Get(params);
  config.coneAngle = research::kConeAngle.Get(params) * mathdef::kDegToRad;
  // Filled by position: whether it is on, the mode, the number of slices, the depth step.
  // Reordering the members of the struct would mix them up without a word where their types allow
  // it.
  config.islices = {research::kIslicesEnabled.Get(params) != 0, research::kIslicesMode.Get(params),
                    research::kIslicesCount.Get(params), research::kIslicesDepthStep.Get(params)};
}

// Parameters win over the research switches of the same purpose.
void ReadTrimming(const kr5axParams& params, const StockParams& stock, krRotaryConfig& config) {
  const auto getLength = [&](bool isUsed, const krPercentOrValueParameter& size,
                             const research::Number& replacement) {
    // A percentage is taken of the tool's diameter, so the tool must have been read. The switch
    // gives a plain length.
    return isUsed ? size.GetSyncronizedValue(2 * config.toolRadius) : replacement.Get(params);
  };
  config.smallGapLength =
      getLength(stock.GetAllowSmallGapFlg(), stock.GetAllowSmallGapSize(), research::kSmallGapLength);
  // The lower bound keeps the length above zero when it is set to 0 or nothing is set.
  config.smallPathLength =
      std::max(getLength(stock.GetIgnoreSmallContoursFlg(), stock.GetIgnoredSmallContoursSize(),
                         research::kSmallPathLength),
               1e-12);
  // Unlike the lengths above, either of the two is enough: a flag that is off doesn't overrule the
  // switch.
  config.trimOnlyFull = stock.GetTrimOnlyFullContoursFlg() || research::kTrimOnlyFull.Get(params) != 0;
}

void ReadBodies(const StockParams& stock, krRotaryConfig& config) {
  const kr5axGeoSet& geometry = *config.geometry;
  // Has to come first: without wall surfaces JoinMeshes may give no mesh, and the part's mesh is
  // dereferenced below.
  RequireWallSurfaces(geometry);
  config.partMesh = JoinMeshes(geometry.RotaryMachiningGeos.WallSurfaces);
  const bool hasStock = HasNonEmptyGeometry(geometry.StockDefinition);
  if (stock.GetStockType() == StockParams::StockType::StSurfaces) {
    // Without a stock definition the machining surfaces stand in for the stock. Stock of another
    // type than surfaces gives no mesh, and the calculation goes on without it.
    config.stockMesh = JoinMeshes(hasStock ? geometry.StockDefinition : geometry.MachiningSurfaces);
  }
  config.useStock = config.stockMesh.IsSet();
  config.stockTolerance = stock.GetStockDefTolerance();
  // From here on the sign carries the direction: positive grows the stock, negative shrinks it. An
  // offset of 0.5 that doesn't expand becomes -0.5, and later takes 0.5 off the end radius.
  if (stock.GetStockOffsetMode() != StockParams::StockOffsetMode::SomExpand) config.stockTolerance *= -1;

  config.partAxialRange = CalculateAxialRange(*config.partMesh, config.axis);
  // Machining surfaces that stand in for the stock don't set its range; the part's is used then,
  // before either is widened.
  config.stockAxialRange = config.useStock && hasStock ? CalculateAxialRange(*config.stockMesh, config.axis)
                                                       : config.partAxialRange;
  const auto widen = [](krRotaryConfig::Range& range, double width) {
    range = {range.first - width, range.second + width};
  };
  // A negative width narrows the range: -10 to 40 becomes -10.5 to 40.5 with 0.5, and -9.5 to 39.5
  // with -0.5. The copy for the stock was made before, so it doesn't contain the stock to leave on
  // the walls.
  widen(config.partAxialRange, config.wallStockToLeave);
  widen(config.stockAxialRange, config.stockTolerance);
}

// Radius and height, from the tip up.
std::vector<cadcam::krTPoint2d<double>> GetOutline(const C5AxisTool& tool, double tolerance) {
  // Only up to the shoulder: holder and arbor would look like places where the tool widens again.
  const auto profile =
      cadcam::krToolProfileContourExtractor::GetContour(*tool.GetTool(), cadcam::ShoulderParts);
  return cadcam::kr2dGeometryPolygonizer<double>::Polygonize(*profile, tolerance).GetPoints();
}

// Up to this height above its tip the tool gets no thinner. What widens again above a neck is the shank.
double GetWidestHeight(const C5AxisTool& tool, double tolerance) {
  // Follows the outline upwards and stops at the first point clearly thinner than the widest so
  // far. A radius of 5 up to height 20 and of 4 above gives 20. One half of the tolerance goes to
  // the polygon and the other to the comparison, so that facets of an arc don't pass for a neck.
  double widest = 0, height = 0;
  for (const auto& point : GetOutline(tool, tolerance / 2)) {
    widest = std::max(widest, point.x);
    if (point.x < widest - tolerance / 2) break;
    height = point.y;
  }
  return height;
}

// The neck of most mills only keeps off what they have cut. Mills for undercuts have a much thinner one above
// short flutes, or get thinner along their flutes.
bool HasReliefNeck(const C5AxisTool& tool, double tolerance) {
  // All conditions must hold. Flutes shorter than the diameter are accepted only with a shallow
  // neck: for a diameter of 10 with flutes of 8, a neck of radius 4.5 is a relief, while one of
  // 3.5 makes the mill an undercutting one. The last condition sorts out mills that get thinner
  // well before their flutes end.
  constexpr double kDeepest = 0.2, kFullFlutes = 0.8;  // shares of the radius and of the flutes' length
  const cadcam::krTool& mill = *tool.GetTool();
  const double length = mill.GetShoulderLength(), flutes = mill.GetFluteLength();
  return !dynamic_cast<const cadcam::krSlotMill*>(&mill) && !dynamic_cast<const cadcam::krLolMill*>(&mill) &&
         LeavesOverhang(tool, length, tolerance) &&
         (flutes >= tool.GetDiameter() || !LeavesOverhang(tool, length, kDeepest * tool.GetDiameter() / 2)) &&
         GetWidestHeight(tool, tolerance) >= kFullFlutes * flutes;
}

// The same mill, from its widest place up to the end of its shank as thick as there.
misc::krAutoPointer<cadcam::krTool> FillNeck(const C5AxisTool& tool, double tolerance) {
  using cadcam::krRevolvedSolidDefinition, cadcam::krToolProfileContourExtractor::GetContour;
  const cadcam::krTool& mill = *tool.GetTool();
  const auto units = mill.GetUnits();
  // Drawn cylinders keep a square edge when they grow by the stock to leave, which keeps them out of valleys.
  if (const auto* flat = dynamic_cast<const cadcam::krEndMill*>(&mill)) {
    // No size of a neck is handed over, so the new mill has none; holder and arbor are the old
    // ones.
    return misc::MakeAutoPointer<cadcam::krEndMill>(
        cadcam::krEndMill::Dimensions{.units = units,
                                      .diameter = flat->GetToolDiameter(),
                                      .fluteLength = flat->GetStoredFluteLength(),
                                      .shoulderLength = flat->GetStoredShoulderLength(),
                                      .holder = flat->GetHolder(),
                                      .arbor = flat->GetArbor()});
  }
  // Both outlines measure height from the tip of the whole tool. The rectangle made below relies
  // on that, since it spans from one to the other.
  const auto flutes = GetContour(mill, cadcam::CuttingPart), shank = GetContour(mill, cadcam::NonCuttingPart);
  const auto [radius, end] = flutes->GetBoundingBox().max;
  // Flutes often end in a chamfer, and drawn ones may have the neck in them, and no shank.
  const double low = std::min(end, GetWidestHeight(tool, tolerance)),
               high = std::max(end, shank->GetBoundingBox().max.y);
  // A rectangle of the full radius that is merged with the shank. With a chamfer that starts at
  // 19.5 on flutes ending at 20, and a shank up to 60, it runs from 19.5 to 60 and so covers the
  // chamfer too.
  const cadcam::kr2dPolyLine<double> neck{{0, low}, {radius, low}, {radius, high}, {0, high}};
  cadcam::krRevolvedProfileComposition::ComposeNormalized(*shank, cadcam::kr2dContour<double>(neck), 1e-5);
  cadcam::krMatrix<double, 3, 3> down;
  // As a part of the new tool the shank counts from the end of the flutes, not from the tip, so it
  // is moved down by their height.
  down(1, 2) = -end;
  cadcam::krGenericRevolvedTool::Parts parts{
      misc::MakeAutoPointer<cadcam::krCuttingPartDefinition>(krRevolvedSolidDefinition(*flutes, units)),
      misc::MakeAutoPointer<cadcam::krNonCuttingPartDefinition>(
          krRevolvedSolidDefinition(TransformContour(*shank, down), units))};
  // Holder and arbor go along unchanged. A drawn tool keeps them in its container of parts, other
  // mills hand out copies.
  if (const auto* drawn = dynamic_cast<const cadcam::krGenericRevolvedTool*>(&mill)) {
    for (const auto& placed :
         drawn->GetPartsContainer().GetPartDefinitions(cadcam::ArborPart | cadcam::HolderPart))
      parts.push_back(placed.part);
  } else {
    parts.insert(parts.end(), {mill.GetArbor().ClonePart(), mill.GetHolder().ClonePart()});
  }
  return misc::MakeAutoPointer<cadcam::krGenericRevolvedTool>(parts, units);
}

// Sorts the tools into three cases. With a relief neck the calculation uses the filled tool and no
// undercuts; with any other overhang it uses the tool as it is, with undercuts; without an
// overhang it uses the tool as it is, without them.
void ReadPartTool(krRotaryConfig& config) {
  const C5AxisTool& tool = *config.tool;
  const double tolerance = config.cutTolerance;
  const bool isRelieved = HasReliefNeck(tool, tolerance);
  config.partTool = isRelieved ? FillNeck(tool, tolerance) : tool.GetTool();
  config.undercuts = !isRelieved && LeavesOverhang(tool, tool.GetTool()->GetShoulderLength(), tolerance);
  if (!config.undercuts || config.coneAngle != 0) return;
  // The distance of the tip from the axis at which the widest height of the tool just reaches the
  // innermost wall. With a wall at 50, nothing left on it and a widest height of 20 that is 30.
  config.inBoreRadius = GetInnerRadius(*config.partMesh, config.axis) - config.wallStockToLeave -
                        GetWidestHeight(tool, tolerance);
  // At zero or below the bore is too narrow for this to happen, and no second tool is made.
  if (config.inBoreRadius > 0) config.toolInBore = FillNeck(tool, tolerance);
}

// Where the stock ends at a bore, and the part doesn't reach deeper.
void ReadBore(krRotaryConfig& config) {
  // In all these cases the two radii keep their defaults, and CalculateRadialLayers drops layers
  // only for a through radius above zero.
  if (!config.useStock || config.coneAngle != 0 || !IsHollow(*config.stockMesh, config.axis)) return;
  // Stock that grows narrows its bore, but stock that shrinks isn't taken to widen it: only a
  // positive tolerance counts.
  const double stock = GetInnerRadius(*config.stockMesh, config.axis),
               part = GetInnerRadius(*config.partMesh, config.axis),
               bore = std::min(stock - std::max(0.0, config.stockTolerance), part);
  // The rim of the tool lies farther out than its tip.
  const double rim = std::sqrt(std::max(0.0, bore * bore - config.toolRadius * config.toolRadius));
  // With its tip here, the widest height of the tool is level with the inner side of the wall.
  // Going deeper would bring thinner parts of the tool to the wall.
  config.underWallRadius =
      std::max(0.0, std::min(stock, part) - GetWidestHeight(*config.tool, config.cutTolerance));
  // The rounding of the corner is taken off as well, so that the full radius gets through. A bore
  // of 13 and a tool radius of 5 put the rim at sqrt(169 - 25) = 12; a flat radius of 3 leaves 10.
  // A tool wider than the bore has its rim at 0, and the under-wall radius decides.
  config.throughRadius = std::max(config.underWallRadius, rim - (config.toolRadius - config.flatRadius));
}

void ReadLayers(const RotaryParams& params, krRotaryConfig& config) {
  // Stock sets the range of the layers if there is any, since cutting starts at its outside.
  const auto [reference, start, largest] = CalculateConeDistance(
      config.useStock ? *config.stockMesh : *config.partMesh, config.axis, config.coneAngle);
  config.coneReferencePosition = reference;
  config.startRadius = start;
  config.endRadius = largest + config.stockTolerance;
  // Taken before the radial limit is applied, so it still tells how far out the material goes when
  // the layers start farther in.
  config.largestRadius = std::max(
      config.endRadius, CalculateConeDistance(*config.partMesh, config.axis, config.coneAngle).largest);
  ReadBore(config);
  if (params.GetRadialLimitFlg()) {
    // The limits may come in either order. The braces matter: this form of minmax returns values,
    // while the one with two arguments returns references, which could dangle here.
    const auto [innermost, outermost] =
        std::minmax({params.GetRadialLimitStart(), params.GetRadialLimitEnd()});
    // Has to be asked before the next line lowers the end radius. Limits of 60 and 20 on a range
    // from 5 to 50 give 20 to 50, and the limit doesn't count as applied because 50 lies below 60.
    config.radialLimitApplied = config.endRadius >= outermost;
    config.endRadius = std::min(config.endRadius, outermost);
    config.startRadius = std::max(config.startRadius, innermost);
  }
  // The linear mode is the only one that ignores lands and goes down in plain steps.
  config.flatLandDetection = params.GetDepthStepMode() != RotaryParams::DepthStepMode::DsmLinearTraversalMode;
  config.additionalCuts = params.GetAdditionalCutsFlg();
  config.axialLimitEnabled = params.GetAxialLimitFlg();
  // In either order, since the axis may point either way.
  std::tie(config.axialLimitStart, config.axialLimitEnd) =
      std::minmax({params.GetAxialLimitStart(), params.GetAxialLimitEnd()});
}

// More passes than any part needs would take all time and memory, and so would more places for the tool. A
// single point that lies far off is enough for that.
void RequireFewPasses(const krRotaryConfig& config) {
  constexpr double kMostPasses = 1e6, kMostPlaces = 1e5;
  const double length = config.GetAxialMax() - config.GetAxialMin();
  // Both comparisons are negated so that a NaN from the geometry is refused too.
  if (!(length / config.stepOver <= kMostPasses))
    Fail(L"The step-over is too small for this part, or a point of it lies far off");
  // The angle of 0 is on purpose, whatever the cone of the layers: what counts here is the
  // distance from the axis, for the circumference below.
  double radius = CalculateConeDistance(*config.partMesh, config.axis, 0).largest;
  if (config.useStock)
    radius = std::max(radius, CalculateConeDistance(*config.stockMesh, config.axis, 0).largest);
  // The longer of length and circumference, measured in tool radii. At a radius of 10000 the
  // circumference is about 62832, so a tool radius of 0.5 makes some 125664 places and is refused.
  if (!(std::max(length, 2 * mathdef::kPi * radius) / config.toolRadius <= kMostPlaces))
    Fail(L"The tool is too small for this part or its stock, or a point of them lies far off");
}

void ReadMachiningArea(const RotaryParams& params, krRotaryConfig& config) {
  using Mode = RotaryParams::MachiningAreaMode;
  config.allOffsetsAtStartRadius = !config.finishing;
  const Mode mode = params.GetMachiningAreaMode();
  // The mode matters to finishing only. Roughing takes all offsets whatever it says, and so isn't
  // stopped by an unknown value.
  if (config.finishing && mode != Mode::RmbMamWallOnly && mode != Mode::RmbMamHubOnly &&
      mode != Mode::RmbMamWallAndHub) {
    Fail(L"rotary::CreateConfiguration: unknown setting for Machining Area Mode");
  }
  config.allOffsets = !config.finishing || mode != Mode::RmbMamWallOnly;
  if (params.GetSlicesPattern() != RotaryParams::SlicesPattern::RmbSlpRadiusConstant) {
    Fail(L"rotary::CreateConfiguration: Invalid pattern. Only constant radius mode is supported.");
  }
}

}  // namespace

// Follows the outline from the tip and looks for a place that is thinner, by more than the
// tolerance, than one below it. Heights above the shoulder are cut off, so the caller may pass any
// height.
bool LeavesOverhang(const C5AxisTool& tool, double height, double tolerance) {
  const auto points = GetOutline(tool, tolerance / 2);
  // Ends a tolerance early, so that a step right at the end of the stretch isn't taken for an
  // overhang.
  const double top = std::min(height, tool.GetTool()->GetShoulderLength()) - tolerance;
  double widest = 0;
  for (size_t i = 1; i < points.size() && points[i - 1].y < top; ++i) {
    const auto &low = points[i - 1], &high = points[i];
    // The piece that crosses the top is cut off there: from radius 5 at height 0 to 3 at height
    // 10, a top of 5 gives a share of 0.5 and a radius of 4. The division is fine for level
    // pieces, since it happens only when one end lies below the top and the other above.
    const double share = high.y > top ? (top - low.y) / (high.y - low.y) : 1;
    const double radius = std::lerp(low.x, high.x, share);
    // The lower end counts as well, or a first piece that gets thinner would have nothing to be
    // compared with.
    widest = std::max({widest, low.x, radius});
    if (radius < widest - tolerance) return true;
  }
  return false;
}

void RequireWallSurfaces(const kr5axGeoSet& geometry) {
  if (!HasNonEmptyGeometry(geometry.RotaryMachiningGeos.WallSurfaces)) Fail(L"There are no wall surfaces");
}

void RequireRotationAxis(const kr5axParams& params) {
  RequireFiniteRotationAxis(params);
  const RotaryParams& rotary = params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  // A zero vector can't be normalized, which CreateConfiguration does right after this check.
  if (rotary.GetRotationAxisDirection() == cadcam::krTPoint3d<double>())
    Fail(L"The rotation axis has no direction: it must not be (0, 0, 0)");
}

krRotaryConfig CreateConfiguration(const kr5axParams& params, const C5AxisTool& tool,
                                   const kr5axGeoSet& geometry) {
  RequireRotationAxis(params);
  const RotaryParams& rotaryParams =
      params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  krRotaryConfig config;
  // Tool, parameters and geometry are kept as pointers, so the caller has to keep all three alive
  // as long as the configuration is used.
  config.tool = &tool;
  config.params = &params;
  config.geometry = &geometry;
  config.axis = {rotaryParams.GetRotationAxisBasePoint(),
                 rotaryParams.GetRotationAxisDirection().Normalized()};
  config.wallStockToLeave = rotaryParams.GetWallSurfacesStockToLeave();
  config.ensureFinishCut = rotaryParams.GetEnsureFinishCutFlg();
  ReadTool(params, rotaryParams, config);
  // After the tool, whose radius scales the helix offset, and before the part's tool and the
  // layers, which depend on the cone angle read here.
  ReadResearchSwitches(params, config);
  ReadTrimming(params, params.GetCollCtrlOpStockParams(), config);
  ReadBodies(params.GetCollCtrlOpStockParams(), config);
  ReadPartTool(config);
  // Needs the axial ranges and meshes from ReadBodies, and stops hopeless sizes before the layers
  // are set up.
  RequireFewPasses(config);
  ReadLayers(rotaryParams, config);
  ReadMachiningArea(rotaryParams, config);
  return config;
}

}  // namespace rotary
