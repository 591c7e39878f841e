/*
 * Spreads sharp turns on short links over the cuts at both ends. MakeLink makes a trial link
 * between neighbouring cuts, and links that follow each other grow into one path, which ends where
 * no link is made. The paths hold the caller's own slices, so the new directions arrive in the
 * cuts, while the trial links are dropped at the end.
 */
#include "toolpathstrategies/multiblade/output/turnsoflinks.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmovehandling.h"
#include "params/krpercentorvalueparameter.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"

namespace RotConfSpace {
namespace {

// How long a link may be on which the tool stays down.
double GetLongestLink(const kr5axParams& params, double toolDiameter) {
  using Action = krMoveHandling::Action;
  const krLinkBetweenSlices& links = params.GetLinkParams().GetLinkBetweenSlices();
  const Action action = links.GetSmallMoveHandling().GetAction();
  const bool staysDown = action == Action::ActionGapDirect || action == Action::ActionGapBlendSpline;
  // The gap size may be a share of the tool's diameter, hence the argument. For other actions 0
  // makes SpreadTurnsOfLinks leave at once.
  return staysDown ? links.GetGapSize().GetSyncronizedValue(toolDiameter) : 0;
}

// Straight from the end of one cut to the start of the other. Empty where the tool goes up between them, or
// needn't turn far.
std::shared_ptr<krCut> MakeLink(const krSlice& before, const krSlice& after, double longest,
                                double shortWay) {
  if (before.empty() || after.empty() || before.back()->empty() || after.front()->empty()) return {};
  const krToolPosition &from = *before.back()->back(), &to = *after.front()->front();
  const double length = cadcam::Distance(from.GetSphereCenter(), to.GetSphereCenter());
  const double turn = mathdef::GetAngle3d(from.GetToolDir(), to.GetToolDir());
  // The turn allowed grows with the link, but not below kSharpTurn: a link twice as long as the
  // short way may turn by twice that angle before it counts.
  if (length > longest || turn <= kSharpTurn * std::max(1.0, length / shortWay)) return {};
  constexpr int kSteps = 4;
  const auto link = std::make_shared<krCut>();
  // The ends are clones because keepsDirection is changed below, and the cuts' own positions must
  // keep theirs.
  link->push_back(from.Clone());
  // Fills in the places at 1/4, 1/2 and 3/4, so a link has five positions with its ends.
  for (int i = 1; i < kSteps; ++i)
    link->push_back(krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(
        from, to, static_cast<double>(i) / kSteps));
  link->push_back(to.Clone());
  for (const auto& position : *link) position->keepsDirection = false;
  return link;
}

}  // namespace

void SpreadTurnsOfLinks(const kr5axParams& params, const krImpellerLayer& layer, double toolDiameter,
                        std::vector<krChannelCut>& cuts) {
  const double longest = GetLongestLink(params, toolDiameter);
  if (!layer.tilter || longest <= 0) return;
  std::vector<krBlade> paths(1);
  for (size_t i = 0; i + 1 < cuts.size(); ++i) {
    const auto &from = cuts[i].slice, &to = cuts[i + 1].slice;
    const auto link = MakeLink(*from, *to, longest, layer.tilter->GetShortWay());
    if (!link) {
      // An unused path is kept for the next link, so cuts without links don't pile up empty paths.
      if (!paths.back().empty()) paths.emplace_back();
      continue;
    }
    const auto slice = std::make_shared<krSlice>();
    slice->push_back(link);
    if (layer.cutDirection.IsSet()) (*layer.cutDirection)(*slice, *link);
    // Only a new path needs its first cut, since a longer one already ends with it. Links 0-1, 1-2
    // and 3-4 give one path through cuts 0, 1 and 2 and another through 3 and 4.
    if (paths.back().empty()) paths.back().push_back(from);
    paths.back().push_back(slice);
    paths.back().push_back(to);
  }
  // A cut lies in one path at most, so the threads don't change the same slices.
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(paths.size()), [&](int32_t i) {
    SpreadTurnsBetweenCuts(*layer.tilter, paths[static_cast<size_t>(i)], kSharpTurn);
  });
}

}  // namespace RotConfSpace
