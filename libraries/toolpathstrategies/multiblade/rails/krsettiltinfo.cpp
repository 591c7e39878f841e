#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"

#include <algorithm>

#include "mathdef/krbandsmoother.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/rails/krallrails.h"

namespace RotConfSpace {

namespace {

// U where the rail passes nearest to the tool, on its side of the blade.
double FindNearestPlace(const krTiltLinesData& rail, const krToolPosition& position) {
  const auto& side = position.flank == krFlank::Left ? rail.railPositions.GetTiltInfoLeft()
                                                     : rail.railPositions.GetTiltInfoRight();
  const krToolPosition::Point& center = position.GetSphereCenter();
  double place = 0, smallest = 1e308;
  for (size_t i = 1; i < side.size(); ++i) {
    const krToolPosition::Point &from = *side[i - 1].second, way = *side[i].second - from;
    const double squared = way.Dot(way);
    const double share = squared > 0 ? std::clamp(way.Dot(center - from) / squared, 0.0, 1.0) : 0;
    const double distance = cadcam::Distance(from + way * share, center);
    if (distance >= smallest) continue;
    smallest = distance;
    const double u = rail.kToU.Evaluate(side[i - 1].first.first);
    place = u + (rail.kToU.Evaluate(side[i].first.first) - u) * share;
  }
  return place;
}

double FindPlace(const krTiltLinesData& rail, const krToolPosition& position) {
  if (position.flank == krFlank::None) return 0;
  if (rail.runsBack) return FindNearestPlace(rail, position);
  return (position.flank == krFlank::Left ? rail.tuLeft : rail.tuRight).Evaluate(position.GetT());
}

}  // namespace

void krSetTiltInfo::operator()(krSlice& slice, krCut&, krToolPosition& position) {
  bool isLeadingToTrailing = slice.IsLeadingToTrailing();
  if (slice.IsAllAround()) isLeadingToTrailing = slice.IsClockwise() == (position.flank == krFlank::Right);
  position.SetLeadTilt(
      InterpolateMap(isLeadingToTrailing ? leadingToTrailing_ : trailingToLeading_, position.GetT()));
  creator_->UpdateToolDir(position);
}

void krApplyTiltLines::operator()(krSlice& slice) {
  krForEachSliceCutAndPos::operator()(slice);
  if (const auto complete = slice.GetHelicalCompleteSlice()) krForEachSliceCutAndPos::operator()(*complete);
}

void krApplyTiltLines::operator()(krSlice&, krCut&, krToolPosition& position) {
  krToolPosition::Point direction = position.GetHubDir();
  misc::krAutoPointer<krTiltLinesData> rail;
  if (currentBlade_) rail = currentBlade_->GetTiltRail();
  if (currentBlade_ && currentBlade_->rulings) {
    direction = currentBlade_->rulings->FindNearest(position.GetSphereCenter()).direction;
  } else if (rail && rail->allRails && !rail->allRails->rails.empty()) {
    const double place = FindPlace(*rail, position);
    direction = InterpolateTiltDirection(*rail->allRails, position.GetSphereCenter(), place).Normalized();
  }
  position.SetToolDir(direction);
  krToolPositionCreator::UpdateToolDirReverse(position);
}

void krUpdateTiltAroundForRoughing::operator()(krSlice& slice, krCut&, krToolPosition& position) {
  if (slice.IsOneSide()) creator_->UpdateSphereCenter(position, slice.IsLeadingToTrailing(), true, true);
}

}  // namespace RotConfSpace
