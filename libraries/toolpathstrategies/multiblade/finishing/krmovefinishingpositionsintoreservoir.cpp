#include "toolpathstrategies/multiblade/finishing/krmovefinishingpositionsintoreservoir.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"
#include "mathdef/krlinearspline.h"
#include "mathdef/krpointdistributor.h"
#include "toolpathstrategies/multiblade/cuts/krcutline.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/finishing/krbladepointdistributiondata.h"

namespace RotConfSpace {
namespace {

using Spacing = cadcam::krPointDistributor::Spacing;
using Point = krToolPosition::Point;

constexpr double kRound = 4;  // blade positions begin again there
constexpr double kSameHeight = 1e-12;
// Where the cut bends less than beside a place, ways there miss the tolerance by a little.
constexpr double kSlack = 2;
constexpr double kScale = 0.8;  // of the longest steps

// How far apart positions may lie on a circle through three points.
double GetSpacing(const Point& a, const Point& b, const Point& c, double maxSpacing, double tolerance) {
  const double ab = cadcam::Distance(a, b), bc = cadcam::Distance(b, c), ca = cadcam::Distance(c, a);
  const double area = (ab + bc + ca) * (bc + ca - ab) * (ab - bc + ca) * (ab + bc - ca);
  if (!(area > 0)) return maxSpacing;
  const double radius = ab * bc * ca / std::sqrt(area);
  if (2 * radius <= tolerance) return maxSpacing;  // all of the circle is within the tolerance
  return std::min(maxSpacing, std::sqrt(4 * tolerance * (2 * radius - tolerance)));
}

std::vector<Spacing> FindSpacing(const krCut& cut,
                                 const krMoveFinishingPositionsIntoReservoir::Options& options) {
  std::vector<Spacing> spacing;
  const krCutLine line(cut);
  // Longer than half the ball's radius, the bend round a blade's edge would look flatter than it is.
  const double reach = options.ballRadius / 2;
  for (const auto& position : cut) {
    const double height = position->GetHeight();
    const double distance =
        options.tolerance ? GetSpacing(line.GetPoint(height - reach), position->GetSphereCenter(),
                                       line.GetPoint(height + reach), options.maxSpacing, *options.tolerance)
                          : options.maxSpacing;
    if (spacing.empty() || height > spacing.back().position) spacing.push_back({height, distance});
  }
  return spacing;
}

// Places that a cut before had where it bent more would crowd this one and all that follow. Those stay
// without which a way would be longer than a step. The start of closed cuts comes back as their end, off by a
// rounding.
std::vector<double> FindNeeded(const std::vector<double>& heights, double length,
                               const std::vector<Spacing>& spacing, double smallestGap) {
  std::vector<double> needed;
  double last = 0;
  for (size_t i = 0; i < heights.size(); ++i) {
    if (std::min(heights[i] - last, length - heights[i]) <= smallestGap) continue;
    const double next = i + 1 < heights.size() ? heights[i + 1] : length;
    if (cadcam::krPointDistributor::DistributePointsInternal(last, next, spacing, kScale).size() > 2)
      needed.push_back(last = heights[i]);
  }
  return needed;
}

// Heights along the cut and places round the blade. The places go on beyond 4.
struct PlaceMaps {
  explicit PlaceMaps(const krCut& cut) {
    double previous = -1;
    for (const auto& position : cut) {
      double place = position->GetBladePosition();
      if (place < 0) continue;
      if (place < previous - kRound / 2) place += kRound;
      toPlace.Insert(position->GetHeight(), place);
      toHeight.Insert(place, position->GetHeight());
      previous = place;
    }
  }
  // The place as the cut counts it, if the cut passes there.
  std::optional<double> FindOnCut(double place) const {
    const auto& places = toHeight.GetElements();
    if (places.empty()) return {};
    for (const double on : {place, place + kRound}) {
      if (on >= places.front().parameter && on < places.back().parameter) return on;
    }
    return {};
  }
  bool HasPlaceAt(double height) const {
    const auto& heights = toPlace.GetElements();
    return !heights.empty() && height >= heights.front().parameter && height < heights.back().parameter;
  }

  mathdef::krLinearSpline<double, double> toPlace, toHeight;
};

// Between two places the straight way may cut off a corner of the cut: at the hub's rim, or where facets meet
// round a blade's edge. Gives the position that lies farthest from it, if by more than the tolerance, else
// the last one. Loops that keep nothing but their start are too small to be cut.
krCut::iterator FindCorner(krCut::iterator first, krCut::iterator last, double tolerance) {
  const Point &start = (*first)->GetSphereCenter(), &end = (*last)->GetSphereCenter();
  krCut::iterator corner = last;
  for (auto position = std::next(first); position != last && start != end; ++position) {
    const double distance =
        std::sqrt(cadcam::krMinSquaredDistance::PointToSegment3d((*position)->GetSphereCenter(), start, end));
    if (distance <= tolerance) continue;
    tolerance = distance;
    corner = position;
  }
  return corner;
}

}  // namespace

krMoveFinishingPositionsIntoReservoir::krMoveFinishingPositionsIntoReservoir(
    const Options& options, std::vector<krBladePointDistributionData>& data)
    : options_(options), data_(data), isFirstLayer_(data.empty()) {}

void krMoveFinishingPositionsIntoReservoir::operator()(krSlice& slice, krCut& cut) {
  if (cut.size() < 3) return;
  // Blade positions rise counter-clockwise.
  if (slice.IsClockwise()) cut = *cut.Reverse();
  cut.SetHeights();
  if (cut.GetLength() > 0) Distribute(cut);
  if (slice.IsClockwise()) cut.TurnRound();
}

std::set<double>& krMoveFinishingPositionsIntoReservoir::GetBladePointSet() {
  if (isFirstLayer_ &&
      std::find(seenBlades_.begin(), seenBlades_.end(), currentBlade_) == seenBlades_.end()) {
    seenBlades_.push_back(currentBlade_);
    data_.push_back({currentBlade_->chord, {}});
  }
  const auto getDistance = [this](const auto& data) {
    return cadcam::krMinSquaredDistance::Calculate3dLineTo3dLine(currentBlade_->chord, data.chord);
  };
  const auto nearest = std::min_element(data_.begin(), data_.end(), [&](const auto& a, const auto& b) {
    return getDistance(a) < getDistance(b);
  });
  nearest->chord = currentBlade_->chord;
  return nearest->bladePositions;
}

void krMoveFinishingPositionsIntoReservoir::Distribute(krCut& cut) {
  const PlaceMaps maps(cut);
  // Round several blades that meet there are many more points than round one.
  std::set<double> own;
  std::set<double>& shared = cut.RunsRoundPart() ? own : GetBladePointSet();
  std::vector<double> fixed;
  for (auto place = shared.begin(); place != shared.end();) {
    const auto onCut = maps.FindOnCut(*place);
    if (onCut) fixed.push_back(maps.toHeight.Evaluate(*onCut));
    place = onCut ? shared.erase(place) : std::next(place);
  }
  std::sort(fixed.begin(), fixed.end());
  const std::vector<Spacing> spacing = FindSpacing(cut, options_);
  const std::vector<double> heights = cadcam::krPointDistributor::DistributePointsWithFixed(
      0, cut.GetLength(), spacing, FindNeeded(fixed, cut.GetLength(), spacing, GetSmallestGap()), kScale);
  KeepPositionsAtHeights(cut, heights);
  for (const double height : heights) {
    if (maps.HasPlaceAt(height))
      shared.insert(mathdef::PositiveModulo(maps.toPlace.Evaluate(height), kRound));
  }
}

// The first and the last position stay as well.
void krMoveFinishingPositionsIntoReservoir::KeepPositionsAtHeights(krCut& cut,
                                                                   const std::vector<double>& heights) const {
  for (const auto& position : cut) position->isMarked = false;
  cut.front()->isMarked = cut.back()->isMarked = true;
  auto wanted = heights.begin();
  for (auto next = std::next(cut.begin()); next != cut.end() && wanted != heights.end();) {
    krToolPosition &before = **std::prev(next), &behind = **next;
    const double fromBefore = *wanted - before.GetHeight(), toBehind = behind.GetHeight() - *wanted;
    if (fromBefore < -kSameHeight) {
      ++wanted;
    } else if (toBehind < -kSameHeight) {
      ++next;
    } else if (options_.createsPositions && std::min(fromBefore, toBehind) > GetSmallestGap()) {
      const auto created =
          krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByHeightUsingReservoir(before, behind,
                                                                                              *wanted);
      created->isMarked = true;
      cut.insert(next, created);
      ++wanted;
    } else {
      (fromBefore <= toBehind ? before : behind).isMarked = true;
      ++wanted;
    }
  }
  for (auto kept = cut.begin(); std::next(kept) != cut.end();) {
    auto next =
        std::find_if(std::next(kept), cut.end(), [](const auto& position) { return position->isMarked; });
    while (options_.tolerance) {
      const auto corner = FindCorner(kept, next, kSlack * *options_.tolerance);
      if (corner == next) break;
      next = corner;
    }
    cut.MovePositionsToReservoir(kept, next);
    kept = next;
  }
}

}  // namespace RotConfSpace
