// Ways round the blades for tools that cut with their side, one a layer.
#include <algorithm>
#include <memory>

#include "collision/checking/krcollopmeshset.h"
#include "collision/checking/krretracttool.h"
#include "engine/cuts/collisioncontrol.h"
#include "mathdef/krangles.h"
#include "meshtools/blades/krbladespline.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krvirtualcontour.h"
#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/krresearchproject.h"
#include "params/krswarfmillingbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"
#include "toolpathstrategies/multiblade/swarf/krbladeshape.h"
#include "toolpathstrategies/multiblade/swarf/krimpellerswarfing.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Seen from outside, with the trailing edge below.
bool IsCounterClockwise(const std::vector<cadcam::krTPoint3d<double>>& rail,
                        const cadcam::krTCylCoordSpace<double>& space, const krContour& hub) {
  // Sums (angle step) times (t before + t after) along the rail, which is twice the signed area
  // between the rail and t = 0 in the plane of angle and contour parameter. Round the square
  // (0,0), (1,0), (1,1), (0,1), (0,0) only the step back along t = 1 counts, with -1 * 2 = -2, so
  // this way round gives true.
  double area = 0, previousAngle = 0, previousT = 0;
  for (const auto& point : rail) {
    const auto place = space.ToCylindrical(point);
    // Keeps the angle continuous over the seam of a full turn. After 3.1 an angle of -3.1 becomes
    // about 3.18; taken as it is, it would add a step of nearly a whole turn to the area.
    const double angle = mathdef::WrapToNearest(previousAngle, place.angle, 2 * mathdef::kPi);
    const double t = hub.GetTAtPoint(place.radius, place.height);
    if (&point != &rail.front()) area += (angle - previousAngle) * (previousT + t);
    previousAngle = angle;
    previousT = t;
  }
  return area < 0;
}

// Rails along both ends of a blade have four ends, or two where they go round it; none of them may touch. Nor
// may a rail come back the way it went: it has no outside.
bool AreUsable(const std::vector<cadcam::krTPoint3d<double>>& lower,
               const std::vector<cadcam::krTPoint3d<double>>& upper) {
  // Also keeps front() and back() below from being called on an empty rail.
  if (lower.size() < 2 || upper.size() < 2) return false;
  // Finds rails such as A, B, C, B, A, which read the same from both ends. Their area is 0, so
  // IsCounterClockwise could tell no direction.
  if (std::equal(lower.begin(), lower.end(), lower.rbegin()) ||
      std::equal(upper.begin(), upper.end(), upper.rbegin())) {
    return false;
  }
  const auto isApart = [](const auto& a, const auto& b) { return cadcam::Distance(a, b) > 1e-12; };
  return isApart(lower.front(), upper.front()) && isApart(lower.front(), upper.back()) &&
         isApart(lower.back(), upper.front()) && isApart(lower.back(), upper.back());
}

// Sideways, off what the tool touches, until it's free. Returns whether that takes no longer way than this.
bool MoveOff(cc::krCollOpMeshSet& check, double longest, cc::krStaticPos& tool) {
  // Each round checks first and moves afterwards. The move of the fifth round is not checked any
  // more, so a tool comes free by four moves at most.
  constexpr int kMostRounds = 5;
  // Works on a copy: the caller's tool changes only on success.
  cc::krStaticPos moved = tool;
  int64_t touched = -1;
  for (int i = 0; i < kMostRounds; ++i) {
    if (!check.CheckPosition(moved, touched)) {
      tool = moved;
      return true;
    }
    const cc::collTri& triangle = check.GetTriangleByIndex(touched);
    // The triangle's normal without its part along the tool axis, so that the tool moves square to
    // its axis and keeps its height. Nothing is left if the triangle lies square to the axis or
    // has no area; then there is no way sideways.
    cc::krPoint way = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
    way -= moved.axis * way.Dot(moved.axis);
    if (way.Length() == 0) return false;
    // The sign comes from the side of the triangle on which the tool's point lies, not from the
    // order of the triangle's corners.
    way = way.Normalized() * std::copysign(1.0, way.Dot(moved.point - triangle.p0));
    double distance = longest / 100;  // rounding shall not hold the tool
    // The longest retraction that one of the meshes asks for, and 1% more, so that one step clears
    // them all along this direction. Another triangle may be touched there, which the next round
    // finds.
    for (const auto& entry : check.GetEntries()) {
      distance = std::max(distance,
                          1.01 * cc::Retract(*entry.mesh, entry.tool->GetPrimitives(), moved, way).distance);
    }
    moved.point += way * distance;
    // Measured from the start and not summed up over the rounds, so a zigzag counts only by where
    // it ends.
    if (cadcam::Distance(moved.point, tool.point) > longest) return false;
  }
  return false;
}

// Only places and directions are turned. Reach, share of the way and gaps stay valid, as a turn
// changes no lengths. The flag marks axis and reference as directions.
krImpellerSwarfing::Section TurnWay(krImpellerSwarfing::Section way, const krBladeShape::Turn& turn) {
  for (krSwarfPathPoint& position : way) {
    position.tool.point.Transform(turn);
    position.tool.axis.Transform(turn, true);
    position.tool.reference.Transform(turn, true);
  }
  return way;
}

}  // namespace

// Blades that were calculated in full, kept so that SwarfBlade can turn their ways onto later
// blades of the same shape. Blades that got turned ways aren't entered.
struct krImpellerMultiLayerCreator::SwarfedBlades {
  struct Blade {
    std::unique_ptr<krBladeShape> shape;
    std::vector<krImpellerSwarfing::Section> ways;  // one a layer, whatever else stands there
    // What was left of the ways after the collision checks. A later blade must come out with the
    // same pieces to take over the result.
    std::vector<krSwarfRest::Pass> passes;
    SwarfResult result;
  };
  krBladeShape fillets;  // of the whole part
  std::vector<Blade> blades;
};

// Goes through the blades in order, as each one starts from the result of the one before. Fills
// geo_->swarfCurves and swarfPaths_. Warnings are for jobs that output the swarf pass itself;
// others only use the curves to lean the tool.
void krImpellerMultiLayerCreator::SetSwarfCurves() {
  SwarfResult all{true}, blade;
  SwarfedBlades known{{geo_->fillets, *cylCoordSpace_}, {}};
  const size_t count = geo_->bladesWithFillets.size();
  for (size_t i = 0; i < count; ++i) {
    if (Helper::IsOutputSwarfPass(params_)) progress_.SetExpectedLayers(count - i);  // nothing else follows
    // The last blade's result goes in as "before" and is replaced only when the call has returned.
    blade = SwarfBlade(i, blade, known, *progress_.GetCreateProgress());
    all.isWhole &= blade.isWhole;
    all.isHeldAbove |= blade.isHeldAbove;
    all.rest = std::max(all.rest, blade.rest);
  }
  if (!Helper::IsOutputSwarfPass(params_)) return;
  constexpr uint32_t kWarning = 0x2030;
  // A part may commonly deviate ten times as far as its paths. Stock for another tool may be a quarter
  // uneven.
  const double mostRest = std::max(10 * params_.GetCutTolerance(),
                                   impellerParams_.GetOffsetAndClearanceParams().GetBladeOffset() / 4);
  // At most one message is shown. This case has to come first: a blade is held above only if it
  // isn't whole either, so the next test would hide it. For the last one, a tolerance of 0.01 and
  // a stock of 0.2 allow max(0.1, 0.05) = 0.1.
  if (all.isHeldAbove) {
    os::ShowMessageBox(
        L"Some blades are cut only in part: the tool is too short there, or something is in its holder's "
        L"way.",
        {}, kWarning);
  } else if (!all.isWhole) {
    os::ShowMessageBox(
        L"Some blades are cut only in part: they leave the tool no room, run into each other, or lack their "
        L"edges.",
        {}, kWarning);
  } else if (all.rest > mostRest) {
    const bool isInch = params_.GetUnits() == measures::krUnitsFactory::Inch;
    os::ShowMessageBox(L"The tool's side can't follow some blades: it leaves " +
                           misc::ToString(all.rest, isInch ? 4 : 2).Wide() + (isInch ? L" inch" : L" mm") +
                           L" and more on some places.",
                       {}, kWarning);
  }
}

// Finds the rails of one blade, then either turns the ways of a like blade onto it or calculates
// them, the lowest layer first. Appends one curve a layer to geo_->swarfCurves and the
// collision-free pieces to swarfPaths_. The impeller size, contours and layer progression must be
// set before. Throws if the rails can't be used.
krImpellerMultiLayerCreator::SwarfResult krImpellerMultiLayerCreator::SwarfBlade(
    size_t blade, const SwarfResult& before, SwarfedBlades& known,
    interact::krUpdateHandlerExecutant& progress) {
  const double size = geo_->GetImpellerSize();
  // Both limits grow with the wheel: at a size of 200 they are 0.2 for spikes and 1 for joining.
  auto rails = krImpellerSilhouetteAnalyzer::FindSwarfRails(
      geo_->bladesWithFillets[blade], *cylCoordSpace_, *geo_->GetFloorContour(), *geo_->topContour,
      *geo_->trailContour, {.spike = 0.001 * size, .join = 0.005 * size});
  // Off unless the research parameter is set. An empty rail is passed on, to be refused by
  // AreUsable.
  if (!rails.lower.GetPoints().empty() &&
      krResearchProject::GetBoolParam(params_, L"SwarfCalcLowestSphereContactPath", false)) {
    const auto spline = MakeBladeSpline(geo_->bladesWithFillets[blade]);
    // Sides that aren't joined have a surface each, and none of them goes along the whole rail.
    if (spline->GetSplines().size() == 1) {
      rails.lower = meshtools::FindLowestSphereContactPath(*spline, 0, *geo_->GetFloorContour(),
                                                           *cylCoordSpace_, rails.lower);
    }
  }
  const std::string name = "SwarfCurves/" + std::to_string(blade);
  visualizer_->ShowPolyline(rails.upper, name + "/upper", krMultibladeDebugVisualizer::ProcessedGeometry,
                            false);
  visualizer_->ShowPolyline(rails.lower, name + "/lower", krMultibladeDebugVisualizer::ProcessedGeometry,
                            false);
  if (!AreUsable(rails.lower.GetPoints(), rails.upper.GetPoints())) {
    throw misc::krException(
        0, L"RotConfSpace::krImpellerMultiLayerCreator::SwarfBlade: Autodetection of swarf rails failed");
  }
  std::vector<cadcam::krTPoint3d<double>> lower = rails.lower.GetPoints();
  // The lower rail gives the direction of the cut, so it alone is reversed; the upper one is
  // handed on as it was found.
  if (IsCounterClockwise(lower, *cylCoordSpace_, *geo_->GetFloorContour()) !=
      Helper::IsCounterClockwise(params_, false))
    std::reverse(lower.begin(), lower.end());

  meshtools::krMeshes surfaces = rails.surfaces;
  surfaces.insert(surfaces.end(), geo_->fillets.begin(), geo_->fillets.end());
  const cadcam::krTool& mill = *tool_.GetTool();
  // Without a thicker or thinner part above the flutes the shank takes the ball's radius.
  const bool hasShank = mill.GetShoulderLength() > mill.GetFluteLength();
  const krSwarfTool tool{.radius = ball_.GetRadius(),
                         .centerHeight = ball_.GetCenterHeight(),
                         .taperAngle = ball_.taperAngle * mathdef::kDegToRad,
                         .fluteLength = mill.GetFluteLength(),
                         .shankRadius = hasShank ? mill.GetBoundingBox(cadcam::NonCuttingPart).GetSizeX() / 2
                                                 : ball_.GetRadius()};
  const double tolerance = params_.GetCutTolerance();
  // Positions may enter the surfaces by one tolerance, moves of the side by two. Otherwise two
  // positions that just pass could often not be joined, as the straight move between them may dip
  // a little deeper.
  cc::krCollOpMeshSet flankCheck = MakeSwarfCheck(SwarfParts::Side, tolerance);
  const cc::krCollOpMeshSet bodyCheck = MakeSwarfCheck(SwarfParts::Body, tolerance),
                            flankWayCheck = MakeSwarfCheck(SwarfParts::Side, 2 * tolerance);
  const auto canGo = [&](const cc::krStaticPos& from, const cc::krStaticPos& to) {
    return !flankWayCheck.CheckMove({from, to}) && !bodyCheck.CheckMove({from, to});
  };
  // The way and the curve hold all positions as calculated, even where nothing can be cut. Only
  // the pieces hold what the tool really runs.
  struct Pass {
    krImpellerSwarfing::Section way;
    std::vector<cc::krStaticPos> curve;
    // Where the tool passes over the blade, or something is in its way, the path has a gap.
    std::list<std::list<cc::krStaticPos>> pieces{1};
    // Share of the whole way that is cut, from 0 to 1.
    double cutWay = 0;
    bool isHeldAbove = false;
  };
  constexpr double kMostOff = 3;  // tolerances
  // Splits a calculated way into pieces free of collisions. The loop takes each position by value,
  // so that MoveOff shifts only what goes into the pieces, while pass.way stays fit to be turned
  // onto other blades.
  const auto cut = [&](krImpellerSwarfing::Section way) {
    Pass pass;
    pass.way = std::move(way);
    double wayBefore = 0;
    for (krSwarfPathPoint position : pass.way) {
      pass.curve.push_back(position.tool);
      // A side that lies a hair too deep in the blade tears no pass.
      bool isCutting = position.reach > 0 && MoveOff(flankCheck, kMostOff * tolerance, position.tool);
      // The side is free here, but holder or arbor is not. This decides which warning is shown
      // later.
      if (isCutting && bodyCheck.CheckPosition(position.tool)) {
        isCutting = false;
        pass.isHeldAbove = true;
      }
      // Each position that isn't cut opens a new piece, so that a gap leaves empty ones behind;
      // they are removed after the loop. Two free positions are parted as well if the move between
      // them collides.
      if (!isCutting || position.isAfterGap ||
          (!pass.pieces.back().empty() && !canGo(pass.pieces.back().back(), position.tool)))
        pass.pieces.emplace_back();
      if (!isCutting) continue;
      // The first position of a piece adds nothing, so gaps don't count. Positions at 0, 0.1 and
      // 0.2, then a gap, then 0.5 and 0.6 give 0.2 + 0.1 = 0.3.
      if (!pass.pieces.back().empty()) pass.cutWay += position.way - wayBefore;
      wayBefore = position.way;
      pass.pieces.back().push_back(position.tool);
    }
    pass.pieces.remove_if([](const auto& piece) { return piece.size() < 2; });
    return pass;
  };

  // On the lowest layer the tool meets all of the blade. Where tools only lean along the blades, the way
  // there tells how.
  const int last = progression_.layerCount - 1;
  // No layers, no ways: nothing is added, and the blade counts as whole unless it has other rails.
  if (last < 0) return {.isWhole = !rails.hasOthers};
  std::vector<krImpellerSwarfing::Section> ways;
  std::vector<krSwarfRest::Pass> passes;
  // Ways, curves and passes grow together, one entry a layer, in the order of the layers.
  const auto add = [&](Pass pass) {
    ways.push_back(std::move(pass.way));
    geo_->swarfCurves.push_back(std::move(pass.curve));
    passes.push_back(std::move(pass.pieces));
  };
  // Splicing empties the passes. Whatever still needs them, as the measuring of rests and the
  // entry in known, must come before this.
  const auto finish = [&](const SwarfResult& result) {
    for (krSwarfRest::Pass& pass : passes) swarfPaths_.splice(swarfPaths_.end(), pass);
    progress.SetFraction(1);
    return result;
  };
  constexpr double kAlike = 0.05;  // tolerances
  auto shape = std::make_unique<krBladeShape>(geo_->bladesWithFillets[blade], *cylCoordSpace_);
  // A blade is alike if a turn brings it onto this one within a twentieth of the tolerance, and if
  // the fillets within a tool's diameter match, too.
  for (const SwarfedBlades::Blade& alike : known.blades) {
    const auto turn = alike.shape->FindTurnOnto(*shape, kAlike * tolerance);
    if (!turn ||
        !known.fillets.SurroundsAlike(*alike.shape, *shape, *turn, 2 * tool.radius, kAlike * tolerance))
      continue;
    std::vector<Pass> turned;
    // Only the calculation is saved. The turned ways are checked again for collisions at their new
    // place.
    for (const krImpellerSwarfing::Section& way : alike.ways) turned.push_back(cut(TurnWay(way, *turn)));
    // Something may stand beside one of them.
    const auto isSame = [](const Pass& pass, const krSwarfRest::Pass& other) {
      // Compares the number of pieces and of positions in each, not the positions themselves.
      return std::ranges::equal(pass.pieces, other, {}, &std::list<cc::krStaticPos>::size,
                                &std::list<cc::krStaticPos>::size);
    };
    // If something differs, the next like blade is tried, and after the last one the blade is
    // calculated in full.
    if (!std::ranges::equal(turned, alike.passes, isSame)) continue;
    std::ranges::for_each(turned, add);
    return finish(alike.result);
  }

  const krBullNoseDropper lowest = MakeSwarfDropper(last);
  const cc::krCollOpMeshSet roughChecks[] = {MakeSwarfCheck(SwarfParts::Flutes, tolerance, true),
                                             MakeSwarfCheck(SwarfParts::Shoulder, tolerance, true),
                                             MakeSwarfCheck(SwarfParts::Body, tolerance, true)};
  // Takes the position by value, as it is dropped onto the lowest layer before the rough checks
  // look at it. Where it can't be dropped, it counts as blocked.
  const auto isBlocked = [&](cc::krStaticPos position) {
    return !lowest.Drop(position) ||
           std::ranges::any_of(roughChecks, [&](const auto& check) { return check.CheckPosition(position); });
  };
  const krSwarfParams swarfParams = MakeSwarfParams();
  const auto makeSwarfing = [&](const krBlockedTest& test) {
    return std::make_unique<krImpellerSwarfing>(tool, swarfParams, surfaces, lower, rails.upper.GetPoints(),
                                                test);
  };
  constexpr double kLeastCut = 0.95;
  // Elsewhere tools only lean as the blades do.
  const bool isOutput = Helper::IsOutputSwarfPass(params_);
  // An upright tool gets an empty test, a leaning one gets isBlocked. Output jobs begin with what
  // was chosen for the blade before, so that neighbours are mostly cut alike and the second try is
  // seldom needed.
  SwarfResult result{.isUpright = !isOutput || before.isUpright};
  auto swarfing = makeSwarfing(result.isUpright ? krBlockedTest() : isBlocked);
  Pass lowestPass = cut(swarfing->CalculateToolpath(lowest));
  // Made once and used for both tries, so that their costs are measured against the same thing.
  const krSwarfRest rest = swarfing->MakeRest();
  // What isn't cut keeps the tool's width, and to lean far along the blade has to be worth it.
  const auto getCost = [&](const Pass& pass, bool isUpright) {
    constexpr double kLeaning = 1.1;
    // With a radius of 5, a mean rest of 0.02 and 0.9 of the way cut, the cost is 0.02 + 0.1 * 10
    // = 1.02, and 1.122 if the tool leans. Uncut stretches thus soon outweigh small rests.
    return (rest.Measure({pass.pieces}).mean + (1 - pass.cutWay) * 2 * tool.radius) *
           (isUpright ? 1 : kLeaning);
  };
  if (isOutput) result.cost = getCost(lowestPass, result.isUpright);
  // The second try costs a whole calculation, so it is made only if the first is worse than the
  // tolerance and over 5% worse than the blade before. With 0.01 and 0.2 the limit is 0.21.
  if (result.cost > std::max(tolerance, 1.05 * before.cost)) {
    // Leaning less along the blade, or more, the tool may leave less.
    auto other = makeSwarfing(result.isUpright ? isBlocked : krBlockedTest());
    Pass otherPass = cut(other->CalculateToolpath(lowest));
    // The calculator is exchanged along with the pass, or the layers above would lean otherwise
    // than the lowest one.
    if (const double cost = getCost(otherPass, !result.isUpright); cost < result.cost) {
      result.isUpright = !result.isUpright;
      result.cost = cost;
      swarfing = std::move(other);
      lowestPass = std::move(otherPass);
    }
  }
  // Jobs that only lean the tool start at the last layer, so the loop does nothing and they get
  // the lowest way alone. With four layers, output jobs add 0, 1 and 2 here and the lowest after
  // them.
  for (int layer = isOutput ? 0 : last; layer < last; ++layer) {
    progress.SetFraction((layer + 1.0) / (last + 1));
    add(cut(swarfing->CalculateToolpath(MakeSwarfDropper(layer))));
  }
  // Judged by the lowest layer alone. Both flags must be read before the pass is moved away.
  result.isWhole = lowestPass.cutWay > kLeastCut && !rails.hasOthers;
  result.isHeldAbove = !result.isWhole && lowestPass.isHeldAbove;
  add(std::move(lowestPass));
  // The largest rest after all layers together, while the cost above goes by the mean of the
  // lowest.
  if (isOutput) result.rest = rest.Measure(passes).most;
  // The passes are copied, not moved, since finish still has to splice them into the output.
  known.blades.push_back({std::move(shape), std::move(ways), passes, result});
  return finish(result);
}

krSwarfParams krImpellerMultiLayerCreator::MakeSwarfParams() const {
  krSwarfParams swarfParams;
  swarfParams.SetUnits(params_.GetUnits());
  swarfParams.SetStockRemain(impellerParams_.GetOffsetAndClearanceParams().GetBladeOffset());
  swarfParams.SetCutTolerance(params_.GetCutTolerance());
  const krSwarfMillingBasedTpCalcParams& swarf =
      params_.GetTpCalculationMethodsParams().GetSwarfMillingBasedTpCalcParams();
  swarfParams.SetExtendPolylineLengthAtFront(swarf.GetExtensionAtStart());
  swarfParams.SetExtendPolylineLengthAtEnd(swarf.GetExtensionAtEnd());
  // Replaces both lengths set just above, so it has to come after them.
  if (Helper::IsSecondStyleSwarf(params_)) {
    const double length = impellerParams_.GetTrimAndExtendParams().GetTrailTangentialExtensionLen();
    swarfParams.SetExtendPolylineLengthAtFront(length);
    swarfParams.SetExtendPolylineLengthAtEnd(length);
  }
  if (swarf.GetExtensionType() == krExtensionParams::ExtensionType::SetStartWithAngle)
    swarfParams.SetExtendAngle(swarf.GetExtensionStartAngle() * mathdef::kDegToRad);
  // Comes last, so that for these jobs the angular clearance wins over a start angle set before.
  if (Helper::IsSecondStyleSwarf(params_) && Helper::IsOutputSwarfPass(params_))
    swarfParams.SetExtendAngle(params_.GetCollControl().GetAngularClearance() * mathdef::kDegToRad);
  return swarfParams;
}

// Makes the round surface on which the tool's tip rests in this layer. Without a shroud it is the
// hub's contour, offset; with one it lies between hub and shroud by the layer's blend value.
krBullNoseDropper krImpellerMultiLayerCreator::MakeSwarfDropper(int layer) const {
  using Contour = krVirtualContour;
  // Taking the top of both contours keeps the shroud's side of the morph from running below the
  // hub's offset where the channel is shallow.
  auto guide = Contour::CreateReal(geo_->GetFloorContour())->Offset(progression_.GetHubOffset(layer));
  if (geo_->GetShroudContour()) {
    const auto shroud =
        Contour::CreateReal(geo_->GetShroudContour())->Offset(progression_.GetShroudOffset(layer));
    guide = Contour::CreateMorph(guide, Contour::CreateTop(guide, shroud), progression_.GetBlendValue(layer));
  }
  // The tip's diameter comes from its parts: a corner radius of 1 set off by 4 gives 10.
  return krBullNoseDropper(*cylCoordSpace_, guide, 2 * (ball_.cornerRadius + ball_.cornerOffset),
                           ball_.cornerRadius, params_.GetCutTolerance() / 2);
}

// Builds a check for one part of the tool against blades, fillets, hub and, unless rough, the
// check surfaces. Each surface keeps its own offset, and the depth is how far the tool may enter
// beyond that.
cc::krCollOpMeshSet krImpellerMultiLayerCreator::MakeSwarfCheck(SwarfParts checked, double depth,
                                                                bool isRough) const {
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  const double tolerance = params_.GetCutTolerance();
  cc::krCollOpPartsParams parts = GetToolClearances(params_.GetCollControl());
  // Body means arbor and holder; Side means flutes, tip and shoulder together, which the rough
  // checks take one by one.
  parts.checkArbor = parts.checkHolder = checked == SwarfParts::Body;
  parts.checkShoulder = checked == SwarfParts::Side || checked == SwarfParts::Shoulder;
  parts.checkCuttingPart = parts.checkTip = checked == SwarfParts::Side || checked == SwarfParts::Flutes;
  // No angle is left between the flank and the blade along which it lies.
  if (checked != SwarfParts::Body || Helper::IsSecondStyleSwarf(params_)) parts.clearance = 0;
  cc::krCollOpMeshSet check(tool_.GetTool(), parts);
  // Rough checks only ask whether there is room at all, so blades may be entered far deeper: with
  // a radius of 5, by 2.5 for the flutes and 0.25 for the other parts.
  const double bladeDepth = isRough ? ball_.GetRadius() / (checked == SwarfParts::Flutes ? 2 : 20) : depth;
  // Surfaces that the job lacks have no mesh and are passed over.
  const auto add = [&](const krRotaryConfigurationSpaceGeo::CollMesh& mesh, double mostDepth, double offset) {
    if (mesh) check.AddMesh(mesh, {mostDepth, offset, offset}, tolerance);
  };
  add(geo_->GetBladeSurfacesCollOpt(), bladeDepth, offsets.GetBladeOffset());
  add(geo_->filletMesh, bladeDepth, offsets.GetBladeOffset());
  if (!isRough) {
    add(geo_->GetCheckSurfacesCollOpt(), depth, offsets.GetCheckSurfacesClearance());
    add(geo_->GetCheck2SurfacesMesh(), depth, offsets.GetCheck2SurfacesClearance());
  }
  // The hub keeps the given depth even in rough checks.
  add(geo_->hubMesh, depth, offsets.GetHubOffset());
  return check;
}

}  // namespace RotConfSpace
