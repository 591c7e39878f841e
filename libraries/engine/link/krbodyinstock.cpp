#include "engine/link/krbodyinstock.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <span>

#include "engine/link/collectplaces.h"
#include "engine/link/krbodyatstops.h"
#include "engine/link/removeemptyslices.h"

namespace {

using Point = CIntersectionPoint::Point;

// Points may pass by the edge of what stands: much less is cut away than would be told of.
constexpr double kAvoidedDepth = 0.08, kToldDepth = 0.09;

// Of a slice that leaves more than was planned: ways that were to cut nothing may meet that.
misc::krAutoPointer<CContour> CopyPiece(const CContour& contour, size_t first, size_t end) {
  const auto piece = misc::MakeAutoPointer<CContour>(contour);
  piece->points.assign(contour.points.data() + first, contour.points.data() + end);
  for (CIntersectionPoint& point : piece->points)
    point.feedRatePercent = std::min(point.feedRatePercent, 100.0f);
  return piece;
}

}  // namespace

// Follows a whole job, or only its links.
class krBodyInStock::Search : public krBodyAtStops {
 public:
  Search(const krBodyInStock& owner, const std::vector<CContour*>& contours, krShrinkingStock& stock,
         Ways ways)
      : krBodyAtStops(owner.tool_, owner.options_.length, stock), owner_(owner) {
    for (const CContour* contour : contours)
      isLookedAt_.push_back(ways == Ways::All || contour->linkType || contour->sectionKind);
  }

  // Goes on detours wherever the flutes can help. Returns whether anything is met without them.
  bool MakeDetours(const std::vector<CContour*>& contours, krLinkCollisionUtils& collisions,
                   interact::krUpdateHandlerExecutant& progress) {
    constexpr size_t kBatch = 1024;  // stops that are looked at together
    std::atomic<bool> isAnythingMet = false;
    std::vector<char> needsDetour(stops_.size());
    krShankDetours detours(owner_.tool_,
                           {.taper = taper_,
                            .spacing = krShrinkingStock::kSpacing * toolRadius_,
                            .fastestTurn = owner_.options_.fastestTurn},
                           collisions, stock_);
    for (size_t first = 0, end = 0; first < contours.size(); first = end) {
      while (end < contours.size() && GetTime(end) < GetTime(first) + kBatch) ++end;
      progress.SetFraction(static_cast<double>(first) / static_cast<double>(contours.size()));
      krShrinkingStock::ForEachStretch(GetTime(first), GetTime(end), progress, [&](size_t from, size_t to) {
        Look look = MakeLook(0);
        look.asksForNarrow = true;
        for (size_t i = std::max<size_t>(from, 1); i < to; ++i) {
          look.isAnythingMet = isAnythingMet;
          look.isNarrowMet = false;
          LookAt(i, look);
          if (look.isAnythingMet) isAnythingMet = true;
          needsDetour[i] = look.isNarrowMet;
        }
      });
      for (size_t number = first; number < end; ++number) {
        const size_t begin = GetTime(number), last = GetTime(number + 1);
        if (!std::ranges::count(std::span(needsDetour).subspan(begin, last - begin), true)) continue;
        Look look = MakeLook(0);
        look.detours = &detours;
        detours.Begin(*contours[number]);
        for (size_t i = begin; i < last; ++i) {
          if (needsDetour[i]) LookAt(i, look);
        }
        detours.End();
      }
    }
    return isAnythingMet;
  }

  // The point that is met first. Only what reaches so much deeper than the rings counts, in radii of the
  // tool.
  std::optional<Point> FindFirstPoint(double deeper, interact::krUpdateHandlerExecutant& progress) const {
    std::atomic<size_t> first = stops_.size();
    std::optional<Point> met;
    std::mutex mutex;  // of what was met
    krShrinkingStock::ForEachStretch(0, stops_.size(), progress, [&](size_t from, size_t to) {
      Look look = MakeLook(deeper);
      for (size_t i = std::max<size_t>(from, 1); i < std::min(to, first.load()); ++i) {
        if (isLookedAt_[stops_[i].cut]) LookAt(i, look);
        if (!look.isAnythingMet) continue;
        const std::lock_guard lock(mutex);
        if (i < first) first = i, met = look.met;
      }
    });
    return met;
  }

  // Of the first stop on that contour or a later one.
  size_t GetTime(size_t contour) const { return stock_.GetFirstStop(contour); }

  // The first stop from there on at which something is met that is to be avoided, or the end of all.
  // Thousands of cuts may ask, and it mostly is near: it isn't looked for in all of the job at once.
  size_t FindNextHit(size_t begin, interact::krUpdateHandlerExecutant& progress) const {
    std::atomic<size_t> first = stops_.size();
    for (size_t count = 1024, end = 0; end < first; begin = end, count *= 2) {
      end = std::min(begin + count, stops_.size());
      krShrinkingStock::ForEachStretch(begin, end, progress, [&](size_t from, size_t to) {
        if (from >= first) return;
        const size_t hit = FindHit(from, to, first);
        size_t known = first;
        while (hit < std::min(to, known) && !first.compare_exchange_weak(known, hit)) continue;
      });
    }
    return first;
  }

  struct Piece {
    size_t first, end;  // points
    size_t time;        // at which it begins
  };
  // Where along a contour nothing is met, from its first hit on. The rest of it cuts nothing from now on.
  std::vector<Piece> KeepClearPieces(size_t number, const CContour& contour, size_t hit) {
    const size_t begin = GetTime(number), end = GetTime(number + 1), count = contour.points.size();
    const auto isPoint = [&](size_t time) {
      return stops_[time].tip == contour.points[stops_[time].point].position;
    };
    const auto isFar = [&](size_t from, size_t to, double way) {
      return std::any_of(&stops_[from], &stops_[to],
                         [&](const Stop& stop) { return Distance(stop.tip, stops_[to].tip) > way; });
    };
    std::vector<Piece> pieces;
    Look look = MakeLook(0);
    for (size_t first = begin; first < end; hit = FindHit(std::min(first + 1, end), end)) {
      // It ends where it is well clear, and isn't worth its links if it is short.
      size_t last = std::max(hit, first + 1) - 1;
      while (hit < end && last > first && !(isPoint(last) && isFar(last, hit, toolRadius_ / 2))) --last;
      const bool isKept = isFar(first, last, 2 * toolRadius_);
      if (isKept)
        pieces.push_back(
            {first == begin ? 0 : stops_[first].point, hit == end ? count : stops_[last].point + 1, first});
      if (isKept) first = last + 1;
      // One look may pass by something small: it goes on where several have found nothing.
      for (size_t met = hit; first < end; stock_.LeaveOut(first++)) {
        if (first <= hit) continue;
        look.isAnythingMet = !IsClearAllRound(first, 0, look);
        if (!look.isAnythingMet) LookAlong(stops_[first - 1], stops_[first], look);
        if (look.isAnythingMet)
          met = first;
        else if (isPoint(first) && isFar(met, first, toolRadius_))
          break;
      }
    }
    return pieces;
  }

  // Whether something that is to be avoided is met on a way at that time.
  bool IsMet(const CContour& way, size_t time) const {
    if (stops_.empty()) return false;
    const CContour* const alone[] = {&way};
    const krShrinkingStock own(owner_.blank_, owner_.tool_, alone);
    Look look = MakeLook(kAvoided);
    look.time = time;
    look.own = &own;
    for (look.ownTime = 2; look.ownTime <= own.GetStops().size() && !look.isAnythingMet; ++look.ownTime)
      LookAlong(own.GetStops()[look.ownTime - 2], own.GetStops()[look.ownTime - 1], look);
    return look.isAnythingMet;
  }

 private:
  static constexpr double kAvoided = kAvoidedDepth - krShrinkingStock::kDepth;  // deeper than the rings

  // The first of these stops at which something is met that is to be avoided, or their end. It looks no
  // farther than to a hit that another thread knows.
  size_t FindHit(size_t begin, size_t end, const std::atomic<size_t>& known = SIZE_MAX) const {
    Look look = MakeLook(kAvoided);
    for (size_t i = begin; i < std::min(end, known.load(std::memory_order_relaxed)); ++i) {
      look.time = i + 1;
      if (i > 0 && stops_[i].cut == stops_[i - 1].cut)
        LookAlong(stops_[i - 1], stops_[i], look);
      else  // on their way down the flutes cut a hole
        look.isAnythingMet =
            !IsClearAllRound(i, owner_.tool_.GetWidestRadius(owner_.tool_.GetFluteLength()), look);
      if (look.isAnythingMet) return i;
    }
    return end;
  }

  const krBodyInStock& owner_;
  std::vector<char> isLookedAt_;  // by cut
};

krBodyInStock::Ways krBodyInStock::CutWayForShank(TPCuts& cuts, krShrinkingStock& stock,
                                                  krLinkCollisionUtils& collisions,
                                                  interact::krUpdateHandlerExecutant& progress) const {
  const std::vector<CContour*> contours = GetContours(cuts);
  const bool isAnythingMet =
      Search(*this, contours, stock, Ways::All).MakeDetours(contours, collisions, progress);
  return isAnythingMet ? Ways::All : Ways::Links;
}

krBodyInStock::ClearCuts krBodyInStock::LeaveOutHits(TPCuts& cuts,
                                                     interact::krUpdateHandlerExecutant& progress) const {
  const std::vector<CContour*> contours = GetContours(cuts);
  const auto stock = std::make_shared<krShrinkingStock>(blank_, tool_, contours);
  const auto search = std::make_shared<Search>(*this, contours, *stock, Ways::All);
  size_t nextHit = search->FindNextHit(0, progress);
  std::vector<size_t> times;  // at which the cuts that stay begin
  bool isAnyLeftOut = false;
  size_t number = 0;
  for (pass& cutsPass : cuts.GetPassList()) {
    for (slice& cutsSlice : cutsPass.GetSliceList()) {
      ContourList kept;
      bool isTorn = false;
      for (const auto& contour : cutsSlice.GetContList()) {
        progress.SetFraction(static_cast<double>(number) / static_cast<double>(contours.size()));
        const size_t count = contour->points.size();
        std::vector<Search::Piece> pieces{{0, count, search->GetTime(number)}};
        if (const size_t end = search->GetTime(number + 1); end > nextHit) {
          pieces = search->KeepClearPieces(number, *contour, nextHit);
          nextHit = search->FindNextHit(end, progress);
        }
        ++number;
        if (count == 0) continue;
        isTorn |= pieces.empty() || pieces.front().end - pieces.front().first < count;
        for (const Search::Piece& piece : pieces) {
          kept.push_back(isTorn ? CopyPiece(*contour, piece.first, piece.end) : contour);
          times.push_back(piece.time);
        }
      }
      cutsSlice.GetContList() = std::move(kept);
      isAnyLeftOut |= isTorn;
    }
  }
  RemoveEmptySlices(cuts);
  times.push_back(search->GetTime(number));
  return {isAnyLeftOut, [stock, search, times](const CContour& way, size_t cutsDone) {
            return search->IsMet(way, times[std::min(cutsDone, times.size() - 1)]);
          }};
}

bool krBodyInStock::Occurs(const TPCuts& cuts, krShrinkingStock& stock,
                           interact::krUpdateHandlerExecutant& progress, Ways ways,
                           std::optional<Point>* place) const {
  const auto met = Search(*this, GetContours(cuts), stock, ways)
                       .FindFirstPoint(kToldDepth - krShrinkingStock::kDepth, progress);
  if (met && place) *place = met;
  return met.has_value();
}
