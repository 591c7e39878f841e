/*
 * Cuts back the ends of a slice that lie at opened edges and notes how much t was taken, which
 * krSliceExtender adds to its lengths again. Up to four ways are tried in order: at the system
 * points, where the ball touches an edge, where the angle about the part turns back, and by a
 * quarter of the range in t. The first that trims an end closes it for the others, through the
 * open flags they hand on. They work on the slice's first cut, which may end up empty.
 */
#include "toolpathstrategies/multiblade/finishing/krsmarttrimmer.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "cadcam/spatial/closestpointontriangle.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krcutline.h"
#include "toolpathstrategies/multiblade/finishing/krtrimslices.h"

namespace RotConfSpace {
namespace {

// The position becomes the first one of the slice's first cut.
void TrimStart(krSlice& slice, krCut::iterator position, bool isRadial) {
  krCut& cut = *slice.front();
  slice.SetAdditionalStartExtension(std::abs(cut.front()->GetT() - (*position)->GetT()), isRadial);
  cut.erase(cut.begin(), position);
}

void TrimEnd(krSlice& slice, krCut::iterator position, bool isRadial) {
  krCut& cut = *slice.front();
  slice.SetAdditionalEndExtension(std::abs(cut.back()->GetT() - (*position)->GetT()), isRadial);
  cut.erase(std::next(position), cut.end());
  cut.back()->SetReservoir({});
}

// The last position before the angle about the part turns back; the end if it never does.
template <class Iterator>
Iterator FindTurn(Iterator first, Iterator last) {
  if (first == last) return last;
  double angle = (*first)->GetAngleAroundPart();
  bool isFirst = true, wasRising = false;
  for (auto next = std::next(first); next != last; ++next) {
    // An angle of 0.1 after 6.2 becomes 6.38 and still rises. The first step just sets the
    // direction, and a level one counts as falling.
    const double unwrapped = mathdef::WrapToNearest(angle, (*next)->GetAngleAroundPart(), 2 * mathdef::kPi);
    const bool isRising = unwrapped > angle;
    if (!isFirst && isRising != wasRising) return std::prev(next);
    isFirst = false;
    wasRising = isRising;
    angle = unwrapped;
  }
  return last;
}

// Between the first and the last of these heights, the cut bends less than half as much as where it bends
// most.
struct Heights {
  // Left like this, when no sample bends less than the limit, they let every height pass in
  // TrimWhereAngleTurns.
  double low = 1e308, high = -1e308;
};

Heights GetLowCurvatureHeights(krCut& cut) {
  constexpr int kSamples = 100;
  cut.SetHeights();
  Heights heights;
  if (!(cut.GetLength() > 0)) return heights;
  const krCutLine line(cut);
  const double step = cut.GetLength() / (kSamples - 1);
  std::vector<double> bends;  // the inverse radius of a circle through three samples
  for (int i = 1; i + 1 < kSamples; ++i) {
    const auto p = line.GetPoint((i - 1) * step), q = line.GetPoint(i * step),
               r = line.GetPoint((i + 1) * step);
    const double product = cadcam::Distance(p, q) * cadcam::Distance(q, r) * cadcam::Distance(p, r);
    // Three corners of a unit square give 2 * 1 / 1.414, the inverse of their circle's radius of
    // 0.707. Samples that coincide count as straight.
    bends.push_back(product > 0 ? 2 * (q - p).Cross(r - q).Length() / product : 0);
  }
  const auto [least, most] = std::minmax_element(bends.begin(), bends.end());
  const double limit = (*least + *most) / 2;
  // bends[i] belongs to sample i + 1, so both bounds are set one sample farther in than the bend
  // they come from.
  for (size_t i = 0; i < bends.size(); ++i) {
    if (!(bends[i] < limit)) continue;
    // A sample at the end of a bend sees only half of it.
    heights.low = std::min(heights.low, (i + 2) * step);
    heights.high = std::max(heights.high, i * step);
  }
  return heights;
}

double GetTSpan(krCut::iterator first, krCut::iterator last) {
  if (first == last) return 0;
  // Round an edge t turns back, so the difference between the two ends alone could come out too
  // small.
  const auto [lowest, highest] =
      std::minmax_element(first, last, [](const auto& a, const auto& b) { return a->GetT() < b->GetT(); });
  return (*highest)->GetT() - (*lowest)->GetT();
}

}  // namespace

void krSmartTrimmer::operator()(krSlice& slice) {
  // Has to come before the first trim, which loses the range.
  RecordUntrimmedTRange(slice);
  if (slice.empty()) return;
  const bool leading = options_.opensLeadingEdge, trailing = options_.opensTrailingEdge;
  // The ends at opened edges are open; atEdges are those of them at the trailing edge, the only
  // ones that TrimAtEdges may cut.
  Ends open, atEdges;
  if (slice.IsAllAround()) {
    const bool isLeading = slice.StartNearLeadingEdge();
    open.start = open.end = isLeading ? leading : trailing;
    if (!isLeading) atEdges = open;
  } else if (slice.IsTrailingToLeading()) {
    open = {trailing, leading};
    atEdges.start = trailing;
  } else {
    open = {leading, trailing};
    atEdges.end = trailing;
  }
  if (options_.usesSystemPoints) TrimAtSystemPoints(slice, open);
  TrimAtEdges(slice, atEdges, open);
  TrimWhereAngleTurns(slice, open);
  TrimQuarter(slice, open);
  slice.Filter();
}

void krSmartTrimmer::TrimAtSystemPoints(krSlice& slice, Ends& open) const {
  const std::vector<double> none;
  const std::vector<double>& ts = currentBlade_  ? currentBlade_->GetSysPtTVals()
                                  : currentArea_ ? currentArea_->GetSysPtTVals()
                                                 : none;
  if (ts.size() < 4) return;
  const bool isCounterClockwise = slice.IsCounterClockwise(), startsLeading = slice.StartNearLeadingEdge();
  // A cut all around ends at the edge it began at, another one at the opposite edge.
  const bool endsLeading = slice.IsAllAround() == startsLeading;
  krCut& cut = *slice.front();
  const auto isInside = [](bool isLeading, double bound) {
    return [=](const auto& position) {
      return isLeading ? position->GetT() <= bound : position->GetT() >= bound;
    };
  };
  if (open.start) {
    // Of these four, 0 and 1 belong to one flank, 2 and 3 to the other; 1 and 2 lie at the leading
    // edge, 0 and 3 at the trailing one. A counterclockwise slice from the leading edge is cut to
    // ts[2] here and to ts[3] at its end.
    const double bound = ts[startsLeading ? (isCounterClockwise ? 2 : 1) : (isCounterClockwise ? 0 : 3)];
    const auto position = std::find_if(cut.begin(), cut.end(), isInside(startsLeading, bound));
    if (position != cut.end()) {
      TrimStart(slice, position, false);
      open.start = false;
    }
  }
  if (open.end) {
    const double bound = ts[endsLeading ? (isCounterClockwise ? 1 : 2) : (isCounterClockwise ? 3 : 0)];
    const auto position = std::find_if(cut.rbegin(), cut.rend(), isInside(endsLeading, bound));
    if (position != cut.rend()) {
      // The base of a reverse iterator lies one position behind it, so this is the position that
      // was found.
      TrimEnd(slice, std::prev(position.base()), false);
      open.end = false;
    }
  }
}

bool krSmartTrimmer::TouchesEdge(const krToolPosition& position) const {
  constexpr double kClose = 1e-4;  // of the impeller's size
  // Without edges to measure from, no position touches one and TrimAtEdges does nothing. For a
  // size of 200, contact within 0.02 counts.
  if (!options_.edges || !position.HasSphereTriangle()) return false;
  const auto touched = cadcam::ClosestPointOnTriangle3d(
      options_.bladeChecker->GetTriangleByIndex(position.GetSphereTriangle()), position.GetSphereCenter());
  return options_.edges->Calculate(touched).distance < kClose * options_.impellerSize;
}

// The stretches of the cut that touch an edge. Gaps shorter than the tool's radius belong to them.
std::vector<krSmartTrimmer::Run> krSmartTrimmer::FindEdgeRuns(krCut& cut) const {
  std::vector<Run> runs;
  const auto touches = [this](const auto& position) { return TouchesEdge(*position); };
  for (auto position = cut.begin(); position != cut.end();) {
    const auto first = std::find_if(position, cut.end(), touches);
    if (first == cut.end()) break;
    position = std::find_if_not(first, cut.end(), touches);
    const auto before = runs.empty() ? cut.begin() : runs.back().last;
    // With a tool radius of 3, a stretch without contact that spans 2 in t is taken in, be it
    // between two runs or before the first.
    const bool isClose = GetTSpan(before, first) < options_.toolRadius;
    if (!runs.empty() && isClose) {
      runs.back().last = position;
    } else {
      runs.push_back({isClose ? before : first, position});
    }
  }
  if (!runs.empty() && GetTSpan(runs.back().last, cut.end()) < options_.toolRadius)
    runs.back().last = cut.end();
  return runs;
}

void krSmartTrimmer::TrimAtEdges(krSlice& slice, Ends atEdges, Ends& open) const {
  atEdges.start = atEdges.start && open.start;
  atEdges.end = atEdges.end && open.end;
  krCut& cut = *slice.front();
  if (!atEdges.start && !atEdges.end) return;
  const std::vector<Run> runs = FindEdgeRuns(cut);
  if (runs.empty()) return;
  const Run first = runs.front(), last = runs.back();
  const bool isAtStart = first.first == cut.begin(), isAtEnd = last.last == cut.end();
  // With this case gone, a run at the end has a position before it and a run at the start one
  // behind it, so the iterators below can be read.
  if (isAtStart && first.last == cut.end()) {
    cut.clear();
    return;
  }
  // An end that would lose no more than this stays open for the next steps.
  const double shortest = 0.01 * options_.offset;
  if (atEdges.end && isAtEnd) {
    const auto position = std::prev(last.first);
    if (std::abs((*position)->GetT() - cut.back()->GetT()) > shortest) {
      TrimEnd(slice, position, false);
      open.end = false;
    }
  }
  // Runs are parted by a gap that trimming the end leaves in place, so first.last is still valid.
  if (atEdges.start && isAtStart && std::abs((*first.last)->GetT() - cut.front()->GetT()) > shortest) {
    TrimStart(slice, first.last, false);
    open.start = false;
  }
}

void krSmartTrimmer::TrimWhereAngleTurns(krSlice& slice, Ends& open) const {
  krCut& cut = *slice.front();
  if (cut.empty() || (!open.start && !open.end)) return;
  if (open.start) {
    const auto turn = FindTurn(cut.begin(), cut.end());
    const double low = GetLowCurvatureHeights(cut).low;
    // GetLowCurvatureHeights has just set the heights compared here. A turn counts up to the first
    // gentle stretch of the cut, not farther along the flank.
    if (turn != cut.end() && (*turn)->IsOnSurface() && (*turn)->GetHeight() <= low) {
      // Marked as radial: straight on, the extension would follow a direction that is just turning
      // back.
      TrimStart(slice, turn, true);
      open.start = false;
    }
  }
  if (open.end) {
    const auto turn = FindTurn(cut.rbegin(), cut.rend());
    // Asked again, since the heights have to be measured anew once the start was trimmed.
    const double high = GetLowCurvatureHeights(cut).high;
    if (turn != cut.rend() && (*turn)->IsOnSurface() && (*turn)->GetHeight() >= high) {
      TrimEnd(slice, std::prev(turn.base()), true);
      open.end = false;
    }
  }
}

void krSmartTrimmer::TrimQuarter(krSlice& slice, Ends open) const {
  krCut& cut = *slice.front();
  if (cut.empty()) return;
  // With an offset of 3, ends at t = 0 and 8 give a length of 2, ends at 0 and 20 one of 3. It is
  // taken before the start is trimmed, so that it's the same for both ends.
  const double length = std::min(0.25 * std::abs(cut.front()->GetT() - cut.back()->GetT()), options_.offset);
  const auto isFar = [length](double end) {
    return [=](const auto& position) { return std::abs(position->GetT() - end) >= length; };
  };
  if (open.start) {
    const auto position = std::find_if(cut.begin(), cut.end(), isFar(cut.front()->GetT()));
    if (position == cut.end()) return cut.clear();
    TrimStart(slice, position, false);
  }
  if (open.end) {
    const auto position = std::find_if(cut.rbegin(), cut.rend(), isFar(cut.back()->GetT()));
    if (position == cut.rend()) return cut.clear();
    TrimEnd(slice, std::prev(position.base()), false);
  }
}

}  // namespace RotConfSpace
