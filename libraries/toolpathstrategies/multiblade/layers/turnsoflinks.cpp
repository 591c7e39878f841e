/*
 * Spreads the turn of the tool on short links over the cuts beside them. Spread gets the paths of
 * one layer at a time and strings them into chains, with an artificial link cut wherever the tool
 * stays down and has to turn far. Each chain with links goes to SpreadTurnsBetweenCuts. The last
 * path is remembered from call to call, so layers must come in the order of machining, all through
 * the same object.
 */
#include "toolpathstrategies/multiblade/layers/turnsoflinks.h"

#include <algorithm>
#include <utility>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmovehandling.h"
#include "params/krpercentorvalueparameter.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {
namespace {

constexpr double kPart = 0.3;  // of a sharp turn: beside links tools turn, too

// How long a link may be on which the tool stays down.
template <class Link>
double GetLongest(const Link& link, double toolDiameter) {
  using Action = krMoveHandling::Action;
  const Action action = link.GetSmallMoveHandling().GetAction();
  // For other actions the result is 0, which MakeLink takes as no link at all.
  const bool staysDown = action == Action::ActionGapDirect || action == Action::ActionGapBlendSpline;
  return staysDown ? link.GetGapSize().GetSyncronizedValue(toolDiameter) : 0;
}

std::vector<std::shared_ptr<krCut>> GetCuts(const krBlade& path) {
  std::vector<std::shared_ptr<krCut>> cuts;
  for (const auto& slice : path) {
    std::ranges::copy_if(*slice, std::back_inserter(cuts), [](const auto& cut) { return !cut->empty(); });
  }
  return cuts;
}

// Straight from one position to the other. Empty where the tool goes up between them, or needn't turn far.
std::shared_ptr<krSlice> MakeLink(const krImpellerLayer& layer, const krToolPosition& from,
                                  const krToolPosition& to, double longest) {
  const double radius = layer.GetPointCreator()->toolCenterToTipDist;
  const auto getTip = [&](const krToolPosition& position) {
    return position.GetSphereCenter() - position.GetToolDir() * radius;
  };
  // The way counts as short if either the sphere centres or the tips are close together, since a
  // tool that swings about one of them moves the other far.
  const double length = Distance(from.GetSphereCenter(), to.GetSphereCenter());
  // The turn that is worth spreading grows with the link: up to the short way of the tilter it is
  // 0.3 of a sharp turn, at twice that way 0.6.
  const double turn = mathdef::GetAngle3d(from.GetToolDir(), to.GetToolDir());
  if (longest <= 0 || std::min(length, Distance(getTip(from), getTip(to))) > longest ||
      turn <= kPart * kSharpTurn * std::max(1.0, length / layer.tilter->GetShortWay()))
    return {};
  constexpr int kSteps = 4;
  const auto link = std::make_shared<krCut>();
  // The ends are clones, so work on the link doesn't move the cuts it joins. With the three
  // positions between them it has five.
  link->push_back(from.Clone());
  for (int i = 1; i < kSteps; ++i)
    link->push_back(krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(
        from, to, static_cast<double>(i) / kSteps));
  link->push_back(to.Clone());
  const auto slice = std::make_shared<krSlice>();
  slice->push_back(link);
  if (layer.cutDirection.IsSet()) (*layer.cutDirection)(*slice, *link);
  // The next cut may begin on the spot, which is no way with a direction.
  if (link->empty()) link->assign({from.Clone(), to.Clone()});
  return slice;
}

}  // namespace

krTurnsOfLinks::krTurnsOfLinks(const kr5axParams& params, double toolDiameter)
    : longestInLayer_(GetLongest(params.GetLinkParams().GetLinkBetweenSlices(), toolDiameter)),
      longestBetweenLayers_(GetLongest(params.GetLinkParams().GetLinkBetweenPasses(), toolDiameter)) {}

void krTurnsOfLinks::Spread(const krImpellerLayer& layer, const std::vector<krBlade>& paths) {
  if (!layer.tilter) return;
  struct Chain {
    krBlade path{};
    bool keepsStart = false, hasLinks = false;
  };
  // The first chain starts with the path before this call. If no link leads on from it, it is
  // dropped below.
  std::vector<Chain> chains{{.path = last_, .keepsStart = true}};  // it may have come from a link itself
  double longest = longestBetweenLayers_;
  for (const krBlade& path : paths) {
    const auto cuts = GetCuts(path);
    if (cuts.empty()) continue;
    // Paths without cuts are never remembered, so this is empty only until the first path with
    // cuts has come.
    const auto before = GetCuts(last_);
    const auto link =
        before.empty() ? nullptr : MakeLink(layer, *before.back()->back(), *cuts.front()->front(), longest);
    if (!link) chains.emplace_back();
    // Taken only after a chain may have been added, as growing the vector can move the chains.
    Chain& chain = chains.back();
    // The link goes only into the chain, not into the paths of the layer. The slices added next
    // are shared with them, so new tilts show there.
    if (link) chain.path.push_back(link);
    chain.path.insert(chain.path.end(), path.begin(), path.end());
    chain.hasLinks |= link != nullptr;
    last_ = path;
    // Only the first path with cuts is reached from the layer above; the others follow within this
    // layer.
    longest = longestInLayer_;
  }
  std::erase_if(chains, [](const Chain& chain) { return !chain.hasLinks; });
  // A path belongs to one chain only, so the chains can be worked on side by side.
  misc::krParallelForEach({.chunkSize = 1}, chains, [&](Chain& chain) {
    SpreadTurnsBetweenCuts(*layer.tilter, chain.path, kSharpTurn, chain.keepsStart);
  });
}

}  // namespace RotConfSpace
