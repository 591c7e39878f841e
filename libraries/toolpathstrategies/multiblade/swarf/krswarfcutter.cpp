/*
 * Cuts blades one after another with the tool's side and tells what each pass leaves. Cut looks in
 * known_ for a blade that can be turned onto the new one and takes over its way. Otherwise CutNew
 * makes a trial with the lean of the blade before, and if that isn't good enough, ChooseLean tries
 * others and keeps the cheapest. Each trial lays its way with krImpellerSwarfing and has
 * clearance_ cut it. Cut updates known_ and lean_, so the order of the blades can matter.
 */
#include "toolpathstrategies/multiblade/swarf/krswarfcutter.h"

#include <algorithm>
#include <cmath>

#include "engine/job/c5axistool.h"
#include "mathdef/krangles.h"
#include "params/krcollctrlparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

namespace RotConfSpace {

namespace {

using Helper = krImpellerParamsHelper;

krSwarfTool MakeTool(const cadcam::krTool& mill) {
  const krToolEnclosingBallExtractor ball(mill);
  // Where the shoulder reaches no higher than the flutes, there is no shank to measure and the
  // ball's radius is taken.
  const bool hasShank = mill.GetShoulderLength() > mill.GetFluteLength();
  return {.radius = ball.GetRadius(),
          .centerHeight = ball.GetCenterHeight(),
          .taperAngle = ball.taperAngle * mathdef::kDegToRad,
          .fluteLength = mill.GetFluteLength(),
          .shankRadius =
              hasShank ? mill.GetBoundingBox(cadcam::NonCuttingPart).GetSizeX() / 2 : ball.GetRadius()};
}

krSwarfParams MakeParams(const kr5axParams& job) {
  const krImpellerParams& impeller = Helper::GetImpellerParams(job);
  const auto& swarf = job.GetTpCalculationMethodsParams().GetSwarfMillingBasedTpCalcParams();
  krSwarfParams params;
  params.SetUnits(job.GetUnits());
  params.SetStockRemain(impeller.GetOffsetAndClearanceParams().GetBladeOffset());
  params.SetCutTolerance(job.GetCutTolerance());
  params.SetExtendPolylineLengthAtFront(swarf.GetExtensionAtStart());
  params.SetExtendPolylineLengthAtEnd(swarf.GetExtensionAtEnd());
  if (swarf.GetExtensionType() == krExtensionParams::ExtensionType::SetStartWithAngle)
    params.SetExtendAngle(swarf.GetExtensionStartAngle() * mathdef::kDegToRad);
  // This has to follow the general settings, as it replaces both lengths by a single one. An angle
  // set above stays unless a swarf pass is put out.
  if (Helper::IsSecondStyleSwarf(job)) {
    const double length = impeller.GetTrimAndExtendParams().GetTrailTangentialExtensionLen();
    params.SetExtendPolylineLengthAtFront(length);
    params.SetExtendPolylineLengthAtEnd(length);
    if (Helper::IsOutputSwarfPass(job))
      params.SetExtendAngle(job.GetCollControl().GetAngularClearance() * mathdef::kDegToRad);
  }
  return params;
}

// Only the place and the directions turn. The other values, such as way, reach and isAfterGap,
// stay, so that the turned way is split and measured as the first one was.
std::vector<krSwarfPathPoint> TurnWay(std::vector<krSwarfPathPoint> way, const krBladeShape::Turn& turn) {
  for (krSwarfPathPoint& position : way) {
    position.tool.point.Transform(turn);
    position.tool.axis.Transform(turn, true);
    position.tool.reference.Transform(turn, true);
  }
  return way;
}

// The hub, with the stock to leave on it.
krBullNoseDropper MakeFloor(const kr5axParams& job, const cadcam::krTool& mill, const krWheel& wheel) {
  const krToolEnclosingBallExtractor ball(mill);
  const double stock = Helper::GetImpellerParams(job).GetOffsetAndClearanceParams().GetHubOffset();
  return {*wheel.space, krVirtualContour::CreateReal(wheel.hubContour)->Offset(stock),
          2 * (ball.cornerRadius + ball.cornerOffset), ball.cornerRadius, job.GetCutTolerance() / 2};
}

// How many places a piece has depends on rounding.
bool CutAlike(const krSwarfPass& a, const krSwarfPass& b) {
  // Passes that cut 0.995 and 1 of the way are alike, 0.97 and 1 are not.
  constexpr double kSame = 0.01;
  return a.pieces.size() == b.pieces.size() && std::abs(a.cutWay - b.cutWay) < kSame;
}

}  // namespace

// A pass with the tool leaning in one of the ways.
struct krSwarfCutter::Trial {
  krSwarfLean lean;
  std::unique_ptr<krImpellerSwarfing> swarfing;
  krSwarfPass pass;
  double cost = 0, mostOnSides = 0;
};

// Where all trials are measured.
struct krSwarfCutter::Rests {
  krSwarfRest allRound, sides;
};

krSwarfCutter::krSwarfCutter(const kr5axParams& params, const C5AxisTool& tool, const krWheel& wheel)
    : tool_(MakeTool(*tool.GetTool())),
      params_(MakeParams(params)),
      clearance_(params, tool, wheel),
      floor_(MakeFloor(params, *tool.GetTool(), wheel)),
      space_(*wheel.space),
      fillets_(wheel.fillets),
      filletShape_(wheel.fillets, space_) {}

krSwarfedBlade krSwarfCutter::Cut(const meshtools::krMeshes& blade, const Rails& rails,
                                  const GetRulings& getRulings) {
  auto shape = std::make_unique<krBladeShape>(blade, space_);
  auto cut = RepeatAlike(*shape);
  if (!cut) {
    meshtools::krMeshes whole = blade;
    whole.insert(whole.end(), fillets_.begin(), fillets_.end());
    // The rulings are asked for only here, so a blade that repeats another doesn't need them.
    cut = CutNew(whole, rails, getRulings());
    known_.emplace_back(std::move(shape), *cut);
  }
  // New or repeated, its lean is the first that CutNew tries on the next new blade.
  lean_ = cut->lean;
  return *cut;
}

// Blades are often alike: the way round one serves the others, too.
std::optional<krSwarfedBlade> krSwarfCutter::RepeatAlike(const krBladeShape& shape) const {
  // With a cut tolerance of 0.01 the shapes are compared to 0.0005.
  const double tolerance = 0.05 * params_.GetCutTolerance();
  for (const auto& [alike, known] : known_) {
    const auto turn = alike->FindTurnOnto(shape, tolerance);
    if (!turn || !filletShape_.SurroundsAlike(*alike, shape, *turn, 2 * tool_.radius, tolerance)) continue;
    krSwarfedBlade blade = known;
    // The turned way is cut anew against what stands round this blade. The rest and the flags are
    // carried over from the known one, which holds only if both passes come out alike.
    blade.pass = clearance_.Cut(TurnWay(std::move(blade.pass.way), *turn));
    if (blade.worstPlace) blade.worstPlace->Transform(*turn);
    // Something may stand beside one of them.
    if (CutAlike(blade.pass, known.pass)) return blade;
  }
  return {};
}

krSwarfedBlade krSwarfCutter::CutNew(const meshtools::krMeshes& whole, const Rails& rails,
                                     const krBladeRulings& rulings) const {
  Trial trial = Try(whole, rails, rulings, lean_);
  // Made once from the first trial, so that the costs of all leans are measured alike, and before
  // that trial is moved away.
  const Rests rests{trial.swarfing->MakeRest(), trial.swarfing->MakeSideRest(rulings)};
  trial = ChooseLean(whole, rails, rests, rulings, std::move(trial));
  krSwarfedBlade blade{.pass = std::move(trial.pass), .lean = trial.lean};
  const bool hasGap = blade.pass.cutWay <= krSwarfPass::kWhole;
  blade.isWhole = !hasGap && !rails.others;
  // A whole blade shows neither this flag nor the next, even if its pass has them set.
  blade.isHeldAbove = !blade.isWhole && blade.pass.isHeldAbove;
  blade.meetsChecks = !blade.isWhole && blade.pass.meetsChecks;
  const krSwarfRest::Amount even = trial.swarfing->MakeEvenRest().Measure(blade.pass),
                            sides = rests.sides.Measure(blade.pass);
  blade.rest = std::max(even.most, sides.most);
  // A gap comes first, then a place in rails.others, then the larger rest. With 0.03 all over and
  // 0.05 on the sides, the rest is 0.05 and the place is that on the sides.
  blade.worstPlace = hasGap                   ? rests.allRound.Measure(blade.pass).place
                     : rails.others           ? rails.others
                     : even.most > sides.most ? even.place
                                              : sides.place;
  return blade;
}

krSwarfCutter::Trial krSwarfCutter::Try(const meshtools::krMeshes& whole, const Rails& rails,
                                        const krBladeRulings& rulings, krSwarfLean lean) const {
  // This captures the cutter but no local of Try, so swarfing may use it after the return for as
  // long as the cutter stays where it is.
  const auto isBlocked = [&](const cc::krStaticPos& tool) { return clearance_.IsBlocked(tool); };
  auto swarfing =
      std::make_unique<krImpellerSwarfing>(tool_, params_, rails.surfaces, rails.lower.GetPoints(),
                                           rails.upper.GetPoints(), floor_, lean, isBlocked, whole, rulings);
  krSwarfPass pass = clearance_.Cut(swarfing->CalculateToolpath());
  return {lean, std::move(swarfing), std::move(pass)};
}

// What isn't cut keeps the tool's width, and to lean far along the blade has to be worth it.
void krSwarfCutter::Rate(const Rests& rests, Trial& trial) const {
  constexpr double kLeaning = 1.1;
  const krSwarfRest::Amount sides = rests.sides.Measure(trial.pass);
  const double rest = (rests.allRound.Measure(trial.pass).rms + sides.rms) / 2;
  trial.mostOnSides = sides.most;
  // With radius 5, rms values of 0.02 and 0.04 give 0.03, or 0.033 for a far lean. A tenth of the
  // way left uncut adds 1, so gaps soon outweigh finer differences.
  trial.cost = rest * (MayLeanFar(trial.lean) ? kLeaning : 1) + (1 - trial.pass.cutWay) * 2 * tool_.radius;
}

// Leaning less along the blade, or more, the tool may leave less.
krSwarfCutter::Trial krSwarfCutter::ChooseLean(const meshtools::krMeshes& whole, const Rails& rails,
                                               const Rests& rests, const krBladeRulings& rulings,
                                               Trial first) const {
  Rate(rests, first);
  // A part may commonly deviate ten times as far as its paths.
  const double tolerance = params_.GetCutTolerance();
  // With a tolerance of 0.01 the cost may be 0.01 and the most on the sides 0.1. The other leans
  // are spared then, each of which takes a way and a pass of its own.
  if (first.cost <= tolerance && first.mostOnSides <= 10 * tolerance) return first;
  Trial best = std::move(first);
  // Copied, since best may change in the loop and the first lean shall not be tried twice.
  const krSwarfLean known = best.lean;
  for (const krSwarfLean lean : {krSwarfLean::Freely, krSwarfLean::Little, krSwarfLean::AsBlade,
                                 krSwarfLean::FreelyFromBlade, krSwarfLean::OffHolder}) {
    // Looks at the best so far. OffHolder has to stay last in the list: it's tried only if arbor
    // or holder still hold up the best of all leans before it.
    const bool isHeld = best.pass.isHeldAbove && best.pass.cutWay < krSwarfPass::kWhole;
    if (lean == known || (lean == krSwarfLean::OffHolder && !isHeld)) continue;
    Trial other = Try(whole, rails, rulings, lean);
    Rate(rests, other);
    if (other.cost < best.cost) best = std::move(other);
  }
  return best;
}

}  // namespace RotConfSpace
