#include "toolpathstrategies/multiblade/adaptive/turnsbetweencuts.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

// To both sides of a turn, as parts of the wheel's size.
constexpr double kReaches[] = {0.05, 0.15, 0.45};
// Looked at in any case: mostly nothing but the given directions asks for turns like these.
constexpr double kNoticeableTurn = kSharpTurn / 4;
constexpr double kLess = 0.9;  // of a turn, that is worth another path

// Cuts that go on as the one before ends, as one.
class Chain {
 public:
  bool Append(krCut& cut) {
    const auto isSame = [](const krCut::Point& a, const krCut::Point& b) {
      return (a - b).SquaredLength() <= 1e-12;
    };
    if (!path_.empty() && !(isSame(path_.back()->GetSphereCenter(), cut.front()->GetSphereCenter()) &&
                            isSame(path_.back()->GetToolDir(), cut.front()->GetToolDir())))
      return false;
    cuts_.push_back(&cut);
    for (const auto& position : cut) position->isMarked = position == cut.front();
    path_.splice(path_.end(), cut);
    return true;
  }

  void SpreadTurns(const krNewTilterInterface& tilter) {
    const double size = tilter.GetImpellerSize(), shortWay = tilter.GetShortWay();
    path_.SetHeights();
    for (auto turn = FindSharpTurn(shortWay, path_, -1, kNoticeableTurn); turn;
         turn = FindSharpTurn(shortWay, path_, turn->to, kNoticeableTurn)) {
      for (const double reach : kReaches) {
        if (TiltAnew(tilter, {turn->from - reach * size, turn->to + reach * size})) break;
      }
    }
  }

  // Every cut gets its positions back.
  void Release() {
    for (krCut* cut : cuts_) {
      do {
        cut->splice(cut->end(), path_, path_.begin());
      } while (!path_.empty() && !path_.front()->isMarked);
    }
  }

 private:
  // Keeps the directions at the stretch's ends, but not those at the chain's. Unless the tool turns clearly
  // less than before, all stays as it is. Returns whether there is a path without a sharp turn.
  bool TiltAnew(const krNewTilterInterface& tilter, const krTurn& stretch) {
    const auto isBefore = [&](const auto& position) { return position->GetHeight() < stretch.from; };
    const auto isInside = [&](const auto& position) { return position->GetHeight() <= stretch.to; };
    const auto first = std::find_if_not(path_.begin(), path_.end(), isBefore);
    const auto last = std::find_if_not(first, path_.end(), isInside);
    // In a short chain several turns, and all reaches, may ask for the same stretch.
    const std::pair ends{*first, *std::prev(last)};
    if (ends == lastEnds_) return wasEven_;
    lastEnds_ = ends;
    const auto cut = std::make_shared<krCut>();
    cut->assign(first, last);
    const std::shared_ptr<krCut> original = cut->Clone();
    for (const auto& position : *cut) position->keepsDirection = false;
    cut->front()->keepsDirection = first != path_.begin();
    cut->back()->keepsDirection = last != path_.end();
    krSlice slice;
    slice.push_back(cut);
    tilter.TiltLink(slice);
    const double shortWay = tilter.GetShortWay();
    const double sharpest = slice.IsIncomplete() ? mathdef::kPi : GetSharpestTurn(shortWay, *slice.front());
    if (sharpest < kLess * GetSharpestTurn(shortWay, *original)) {
      krCut& tilted = *slice.front();
      lastEnds_ = {tilted.front(), tilted.back()};  // from a cache come others
      path_.erase(first, last);
      path_.splice(last, tilted);
    } else {
      auto position = first;
      for (const auto& copy : *original) **position++ = *copy;
    }
    path_.SetHeights();
    return wasEven_ = sharpest < kSharpTurn;
  }

  krCut path_;  // where a cut begins, it's marked
  std::vector<krCut*> cuts_;
  // Of the stretch that was tilted last. Owned: others must not come to lie at their addresses.
  std::pair<std::shared_ptr<krToolPosition>, std::shared_ptr<krToolPosition>> lastEnds_;
  bool wasEven_ = false;
};

}  // namespace

void SpreadTurnsBetweenCuts(const krNewTilterInterface& tilter, krBlade& channel) {
  std::vector<Chain> chains(1);
  for (const auto& slice : channel) {
    for (const auto& cut : *slice) {
      if (!cut->empty() && !chains.back().Append(*cut)) chains.emplace_back().Append(*cut);
    }
  }
  for (Chain& chain : chains) {
    chain.SpreadTurns(tilter);
    chain.Release();
  }
}

}  // namespace RotConfSpace
