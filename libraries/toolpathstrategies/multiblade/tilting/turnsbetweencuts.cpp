#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

// To both sides of a turn, as parts of the wheel's size.
constexpr double kReaches[] = {0.1, 0.2, 0.45};
constexpr double kLongest = 0.45;  // of turns that are spread together
constexpr double kLess = 0.9;      // of a turn, that is worth another path
constexpr double kBeside = 1e-9;

// Cuts that go on as the one before ends, as one.
class Chain {
 public:
  explicit Chain(bool keepsStart = false) : keepsStart_(keepsStart) {}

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

  void SpreadTurns(const krSliceTilter& tilter, double limit) {
    const double size = tilter.GetImpellerSize(), shortWay = tilter.GetShortWay();
    path_.SetHeights();
    near_ = path_.begin();
    while (const auto turns = FindTurns(size, shortWay, limit)) {
      double done = turns->to;
      for (const double reach : kReaches) {
        if (!TiltAnew(tilter, {turns->from - reach * size, turns->to + reach * size})) continue;
        done = std::max(done, turns->to + reach * size - shortWay);
        break;
      }
      GoTo(done + kBeside);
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
  // The next one, and those that follow closely: round a corner the tool turns all the way, and what is taken
  // from one turn alone comes up beside it.
  std::optional<krTurn> FindTurns(double size, double shortWay, double limit) {
    std::optional<krTurn> turns = FindSharpTurn(shortWay, path_, near_, limit);
    while (turns) {
      GoTo(turns->to + kBeside);
      const auto next = FindSharpTurn(shortWay, path_, near_, limit);
      const bool isClose = next && next->from <= turns->to + kReaches[0] * size;
      if (!isClose || next->to > turns->from + kLongest * size) break;
      turns->to = next->to;
    }
    return turns;
  }

  // To the last position that isn't higher, or the first one of all.
  void GoTo(double height) {
    while (near_ != path_.begin() && (*near_)->GetHeight() > height) --near_;
    near_ = path_.AdvanceToHeight(near_, height);
  }

  // Keeps the directions at the stretch's ends, but those at the chain's only if it comes back there, or has
  // to keep its start. Unless the tool turns clearly less than before, all stays as it is. Returns whether
  // there is a path without a sharp turn.
  bool TiltAnew(const krSliceTilter& tilter, const krTurn& stretch) {
    GoTo(stretch.from - kBeside);
    auto first = (*near_)->GetHeight() < stretch.from ? std::next(near_) : near_;
    auto last = first;
    while (last != path_.end() && (*last)->GetHeight() <= stretch.to) ++last;
    // In a short chain several turns, and all reaches, may ask for the same stretch.
    const std::pair ends{*first, *std::prev(last)};
    if (ends == lastEnds_) return wasEven_;
    lastEnds_ = ends;
    const krTurn heights{ends.first->GetHeight(), ends.second->GetHeight()};
    const bool isClosed = path_.EndsAtStart();
    const auto cut = std::make_shared<krCut>();
    cut->assign(first, last);
    const std::shared_ptr<krCut> original = cut->Clone();
    for (const auto& position : *cut) position->keepsDirection = false;
    cut->front()->keepsDirection = isClosed || keepsStart_ || first != path_.begin();
    cut->back()->keepsDirection = isClosed || last != path_.end();
    krSlice slice;
    slice.push_back(cut);
    tilter.TiltLink(slice);
    const double shortWay = tilter.GetShortWay();
    const double sharpest = slice.IsIncomplete() ? mathdef::kPi : GetSharpestTurn(shortWay, *slice.front());
    if (sharpest < kLess * GetSharpestTurn(shortWay, *original)) {
      krCut& tilted = *slice.front();
      lastEnds_ = {tilted.front(), tilted.back()};                       // from a cache come others
      for (const auto& position : tilted) position->SetFollowedStop(0);  // as these, also at the ends
      path_.erase(first, last);
      first = tilted.begin();
      path_.splice(last, tilted);
    } else {
      auto position = first;
      for (const auto& copy : *original) **position++ = *copy;
    }
    near_ = first;
    RestoreHeights(heights, first, last);
    return wasEven_ = sharpest < kSharpTurn;
  }

  // They were counted from the stretch's start. Places that were added follow bends and make it longer by a
  // hair; the rest of the path stays as it is.
  static void RestoreHeights(const krTurn& ends, krCut::iterator first, krCut::iterator last) {
    const double length = (*std::prev(last))->GetHeight();
    const double scale = length > 0 ? (ends.to - ends.from) / length : 0;
    for (auto position = first; position != last; ++position)
      (*position)->SetHeight(ends.from + (*position)->GetHeight() * scale);
  }

  const bool keepsStart_;
  krCut path_;            // where a cut begins, it's marked
  krCut::iterator near_;  // the place that was looked at last
  std::vector<krCut*> cuts_;
  // Of the stretch that was tilted last. Owned: others must not come to lie at their addresses.
  std::pair<std::shared_ptr<krToolPosition>, std::shared_ptr<krToolPosition>> lastEnds_;
  bool wasEven_ = false;
};

}  // namespace

void SpreadTurns(const krSliceTilter& tilter, krCut& cut, double limit) {
  const bool isClosed = cut.IsClosed();
  const bool isRing = cut.EndsAtStart() && cut.front()->GetToolDir() == cut.back()->GetToolDir();
  const auto sharpest = FindMiddleOfSharpestTurn(tilter.GetShortWay(), cut, isRing, limit);
  if (!sharpest) return;
  // Stretches end where a ring begins: that's to be far away.
  const krCut::Point start = cut.front()->GetSphereCenter();
  const double length = cut.GetLength();
  const auto opposite = cut.GetPointByHeight(std::fmod(sharpest->GetHeight() + length / 2, length));
  const auto beginAt = [&](const krCut::Point& place) {
    if (isRing) cut.RotateTo(cut.FindClosestSphereCenter(cut.begin(), cut.end(), place));
  };
  cut.SetClosed(isRing);
  beginAt(opposite->GetSphereCenter());
  Chain chain;
  chain.Append(cut);
  chain.SpreadTurns(tilter, limit);
  chain.Release();
  beginAt(start);
  cut.SetClosed(isClosed);
  cut.SetHeights();
}

void SpreadTurnsBetweenCuts(const krSliceTilter& tilter, krBlade& path, double limit, bool keepsStart) {
  std::vector<Chain> chains;
  chains.emplace_back(keepsStart);
  for (const auto& slice : path) {
    for (const auto& cut : *slice) {
      if (!cut->empty() && !chains.back().Append(*cut)) chains.emplace_back().Append(*cut);
    }
  }
  for (Chain& chain : chains) {
    chain.SpreadTurns(tilter, limit);
    chain.Release();
  }
}

}  // namespace RotConfSpace
