/*
 * Follows the finishing flows of a layer from link to link, up along left ones and down along
 * right ones, until the loop is back at its start. The positions along the walls become one closed
 * cut, whose first position is repeated at its end. SetBladePositions then measures heights along
 * that cut and gives the positions places from 0 up to 4 round the blade. This has to happen while
 * the cut still runs counter-clockwise, so slices are turned round only afterwards.
 */
#include "toolpathstrategies/multiblade/finishing/krfinishingcutcreator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <unordered_set>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/finishing/detectbladeedges.h"

namespace RotConfSpace {

namespace {

// The positions along the wall of a flow, in the order in which its loop passes them.
void AppendWall(const krFlow& flow, const krToolPositionCreator& creator, krBlade& blade, krCut& cut) {
  // Areas are walked upwards on both sides. A right wall is collected from the front, so that it
  // comes out downwards and continues the loop.
  const bool isLeft = flow.IsFinishingLeft();
  krCut wall;
  for (const auto& [t, selected] : flow.GetSelectedAreas()) {
    const krArea& area = selected.GetArea();
    blade.areas.emplace(area.id, isLeft);
    for (const krPosition* p = isLeft ? area.left : area.right; p;
         p = p->ray == area.lastRay ? nullptr : p->above) {
      const auto position = creator.CreateToolPositionOnSurface(*p, !isLeft, mathdef::kPi);
      isLeft ? wall.push_back(position) : wall.push_front(position);
    }
  }
  cut.splice(cut.end(), wall);
}

// Twice the area that the cut runs round counter-clockwise, in angle and t.
double GetDoubleArea(const krCut& cut) {
  // Sums trapezoids between the cut and t = 0, which needs a cut that ends where it starts. The
  // unit square (0,0), (1,0), (1,1), (0,1) gives (1 - 0) * (1 + 1) = 2; run the other way it gives
  // -2.
  double sum = 0, angle = 0, previousT = 0;
  bool isFirst = true;
  for (const auto& position : cut) {
    const double next = mathdef::WrapToNearest(angle, position->GetAngleAroundPart(), 2 * mathdef::kPi);
    if (!isFirst) sum += (angle - next) * (position->GetT() + previousT);
    angle = next;
    previousT = position->GetT();
    isFirst = false;
  }
  return sum;
}

// The height where t passes x, going on from a position of a closed cut.
double FindHeightOfPassage(const krCut& cut, krCut::const_iterator from, bool isForward, bool isUpward,
                           double x) {
  // The count ends the search after one round if t never gets past x.
  for (size_t i = 0; i <= cut.size(); ++i) {
    krCut::const_iterator to;
    if (isForward) {
      to = std::next(from) == cut.end() ? cut.begin() : std::next(from);
    } else {
      to = std::prev(from == cut.begin() ? cut.end() : from);
    }
    const double t = (*from)->GetT(), nextT = (*to)->GetT();
    // The step from the last position to its twin at the start has equal t and is skipped.
    // Otherwise the height would be interpolated across the jump from the cut's length to 0.
    if (t != nextT && (isUpward ? nextT > x : nextT < x)) {
      const double height = (*from)->GetHeight();
      return height + (x - t) / (nextT - t) * ((*to)->GetHeight() - height);
    }
    from = to;
  }
  return (*from)->GetHeight();
}

// The place between four heights that follow each other round a cut of this length; -1 when it has none.
double GetPlaceBetween(const std::array<double, 4>& heights, double height, double length) {
  for (int k = 0; k < 4; ++k) {
    double low = heights[k], high = heights[(k + 1) % 4];
    // This pair spans the start of the cut, so one end is shifted by a whole round. With length
    // 100 and a pair 90 and 10, height 95 gives (95 - 90) / 20 = 0.25 and height 5 gives (5 + 10)
    // / 20 = 0.75. Equal heights make an empty range, so nothing is divided by 0.
    if (high < low) (height >= low ? high : low) += height >= low ? length : -length;
    if (height >= low && height < high) return k + (height - low) / (high - low);
  }
  return -1;
}

}  // namespace

// Where a blade's end stays open, some positions inside of it seem to lie outside.
bool krFinishingCutCreator::IsInBlade(const krCut& cut) const {
  if (!options_.isInBlade) return false;
  const auto inside =
      std::ranges::count_if(cut, [&](const auto& position) { return options_.isInBlade(*position); });
  // Needs more than half: 6 of 10 positions are enough, 5 are not.
  return 2 * static_cast<size_t>(inside) > cut.size();
}

void krFinishingCutCreator::CreateCuts(const krRotaryConfigurationSpace& space,
                                       krImpellerLayer& layer) const {
  std::unordered_set<const krFlow*> visited;
  for (const krFlow& start : space.GetFlows()) {
    if (start.IsRoughing() || visited.count(&start)) continue;
    auto blade = std::make_shared<krBlade>();
    auto cut = std::make_shared<krCut>();
    const krFlow* flow = &start;
    // Stops at a missing link or at a flow already visited. Only when that flow is the start has
    // the loop closed.
    while (flow && visited.insert(flow).second) {
      AppendWall(*flow, *creator_.GetChecked(), *blade, *cut);
      flow = flow->IsFinishingLeft() ? flow->GetFinishingLinkUp() : flow->GetFinishingLinkDown();
    }
    if (flow != &start || cut->empty()) continue;  // it leaves the layer's range

    cut->push_back(cut->front()->Clone());
    cut->SetClosed(true);
    // Blades that meet have an outline on either side, round the part, and round what lies between them.
    const bool isHole = !cut->RunsRoundPart() && !(GetDoubleArea(*cut) > 0);
    // An outline that doesn't run round the part counts as a hole when its area isn't positive,
    // thus when it runs clockwise.
    if (isHole && IsInBlade(*cut)) continue;
    RemoveClosePositions(1e-6, *cut);
    if (options_.tolerance > 0) creator_->GoRoundPart(*cut, options_.tolerance);
    auto slice = std::make_shared<krSlice>();
    slice->SetType(krSliceType::AllAroundCounterClockwise);
    slice->push_back(cut);
    SetBladePositions(*slice, *blade);
    if (options_.isClockwise) slice->TurnRound();
    blade->push_back(slice);
    layer.GetBlades().push_back(blade);
  }

  if (!options_.keepsCompleteSlices) return;
  for (const auto& blade : layer.GetBlades()) {
    if (!blade->empty()) KeepCompleteSlice(layer, *blade->back());
  }
}

void KeepCompleteSlice(const krImpellerLayer& layer, krSlice& slice) {
  // The directions are applied to a clone, so the slice itself isn't handed to cutDirection.
  const auto complete = slice.Clone();
  for (const auto& cut : *complete) (*layer.cutDirection)(*complete, *cut);
  slice.SetHelicalCompleteSlice(complete);
}

void krFinishingCutCreator::RemoveClosePositions(double distance, krCut& cut) {
  const auto isClose = [distance](const auto& a, const auto& b) {
    return cadcam::Distance(a->GetSphereCenter(), b->GetSphereCenter()) < distance;
  };
  // A whole run of close positions goes, not every second one: for a distance of 0.5, places 0,
  // 0.4, 0.8, 1.2 and 3 leave only 0 and 3.
  if (cut.size() < 3) return;
  // Neighbours are those from before anything was taken out.
  std::vector<krCut::iterator> close;
  const auto last = std::prev(cut.end());
  for (auto position = std::next(cut.begin()); position != last; ++position) {
    // The last position can't go, so the one before it gives way when the two are close.
    if (isClose(*std::prev(position), *position) ||
        (std::next(position) == last && isClose(*position, *last)))
      close.push_back(position);
  }
  for (const auto position : close) cut.erase(position);
}

void krFinishingCutCreator::SetBladePositions(krSlice& slice, krBlade& blade) const {
  KR_ASSERT(slice.size() == 1);
  krCut& cut = *slice.front();
  if (cut.empty()) return;
  const auto hasLowerT = [](const auto& a, const auto& b) { return a->GetT() < b->GetT(); };
  const auto lowest = std::min_element(cut.begin(), cut.end(), hasLowerT);
  const auto highest = std::max_element(cut.begin(), cut.end(), hasLowerT);
  const double tMin = (*lowest)->GetT(), tMax = (*highest)->GetT(), third = (tMax - tMin) / 3;
  blade.chord = {(*lowest)->GetSphereCenter(), (*highest)->GetSphereCenter()};
  cut.SetHeights();
  blade.SetSysPtTVals(options_.detectsEdges ? FindBladeSystemPoints(cut, true) : std::vector<double>{});

  // At most a third of the extent keeps low below high: from 0 to 9 with an edge distance of 5,
  // they are 3 and 6.
  const double edgeDistance = std::min(options_.edgeDistance, third);
  const double low = tMin + edgeDistance, high = tMax - edgeDistance;
  // A cut without extent in t has no ends to tell apart; its positions get no places.
  if (std::abs(low - high) <= 1e-12) return;
  std::array<double, 4> ts = {low, high, high, low};
  // Detected system points replace the defaults from the front; if there are fewer than four, the
  // remaining defaults stay.
  std::copy_n(blade.GetSysPtTVals().begin(), std::min<size_t>(4, blade.GetSysPtTVals().size()), ts.begin());
  const double margin = std::min(1e-12, third);
  std::array<double, 4> heights;
  for (int i = 0; i < 4; ++i) {
    const bool isAtLowEnd = i == 0 || i == 3;
    // Points 0 and 3 are sought forward and backward from the lowest position, 2 and 1 likewise
    // from the highest. So 0 and 1 lie on the side where t rises, 2 and 3 on the one where it
    // falls. The clamp keeps each t between the extremes, where the cut does pass it.
    heights[i] = FindHeightOfPassage(cut, isAtLowEnd ? lowest : highest, i % 2 == 0, isAtLowEnd,
                                     std::clamp(ts[i], tMin + margin, tMax - margin));
  }
  for (const auto& position : cut) {
    const double place = GetPlaceBetween(heights, position->GetHeight(), cut.GetLength());
    if (place >= 0) position->SetBladePosition(place);
  }
  // Both are the same spot, though their heights differ by the whole length.
  cut.back()->SetBladePosition(cut.front()->GetBladePosition());
}

}  // namespace RotConfSpace
