/*
 * Smooths cuts by turning their positions round the part, each within a band of allowed angles.
 * The call operator reduces a cut to its repeating stretch and looks that up in known_, so equal
 * stretches are worked out once. Otherwise FindTurns makes records with bounds, lifts the outer
 * ones over waves, narrows all towards the breaks and smooths the band. The resulting turns are
 * then applied to every repetition of the stretch.
 */
#include "toolpathstrategies/multiblade/finishing/kroffsettedtoolsmoother.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "mathdef/krangles.h"

namespace RotConfSpace {

// A position, and the angles between which it may move.
struct krOffsettedToolSmoother::Record {
  // Inner is the bound towards the wall, outer the one on the free side. For left flanks outer is
  // therefore the smaller angle.
  double angle, inner, outer;
  double way;  // along the cut, in t
  double radius;
  bool isRight;  // free angles are larger ones

  double GetSign() const { return isRight ? 1 : -1; }
};

// The second mirroring puts the samples back in order; FindTurns pairs them with its records by
// index.
void SmoothBandForthAndBack(krBand& band) {
  SmoothBandParabolic(band, 0.9, 1, kUnlimitedBandLength);
  MirrorBand(band);
  SmoothBandParabolic(band, 0.9, 0.5, kUnlimitedBandLength);
  MirrorBand(band);
}

// Needs at least two points. Distances run from one rise to the next and from one fall to the
// next, so each is a full wave, apart from those the curve's end cuts short. Values 0, 1, 0, 1, 0
// at x = 0 to 4 give 2, 2, 2 and 1, with median 2. Equal neighbours count as falling.
double krOffsettedToolSmoother::GetMedianPeriod(const Curve& curve) {
  // Where the current rise and the current fall began; a fall that hasn't begun yet gives no distance.
  struct Start {
    double x;
    bool isKnown;
  };
  bool wasRising = curve[1].second > curve[0].second;
  Start rise{curve[0].first, wasRising}, fall{curve[0].first, !wasRising};
  std::vector<double> distances;
  const auto close = [&](const Start& start, double x) {
    if (start.isKnown) distances.push_back(x - start.x);
  };
  for (size_t i = 1; i < curve.size(); ++i) {
    const bool isRising = curve[i].second > curve[i - 1].second;
    if (isRising != wasRising) {
      Start& start = isRising ? rise : fall;
      close(start, curve[i - 1].first);
      start = {curve[i - 1].first, true};
    }
    wasRising = isRising;
  }
  // One of the two starts is known from the first point on, so there is at least one distance even
  // if the curve never turns.
  close(rise, curve.back().first);
  close(fall, curve.back().first);
  const auto middle = distances.begin() + static_cast<ptrdiff_t>(distances.size() / 2);
  std::nth_element(distances.begin(), middle, distances.end());
  return *middle;
}

krOffsettedToolSmoother::Records krOffsettedToolSmoother::MakeRecords(const krCut& cut,
                                                                      std::vector<double>& breaks) const {
  Records records;
  const krToolPosition* previous = nullptr;
  bool surfaceChanged = false;  // at the position before
  for (const auto& position : cut) {
    Record record;
    // Angles go on from the record before without jumping by a full turn, so that bounds can be
    // compared and smoothed.
    record.angle = mathdef::WrapToNearest(records.empty() ? 0 : records.back().inner,
                                          position->GetAngleAroundPart(), 2 * mathdef::kPi);
    record.radius = position->GetR();
    record.isRight = position->flank == krFlank::Right;
    record.way = 0;
    double free = record.angle;
    if (position->HasSphereTriangle()) {
      const auto find = [&](bool isRight, double farthest) {
        return checker_
            ->MoveOutOfCollision({position->GetR(), position->GetH(), options_.minStep}, record.angle,
                                 isRight, position->GetSphereTriangle(), farthest)
            .angle;
      };
      free = find(record.isRight, 1e308);
      // Where channels share an area, the border between them may meet the far side of a blade.
      const double other = find(!record.isRight, std::abs(free - record.angle));
      if (std::abs(other - record.angle) < std::abs(free - record.angle)) {
        free = other;
        record.isRight = !record.isRight;
      }
    }
    // A change on or off the surface fixes two positions: the first one after the change and its
    // successor.
    bool isBreak = surfaceChanged;
    if (previous) {
      const double step = std::abs(position->GetT() - previous->GetT());
      // Steps without change in t still get a small length, so that ways keep rising along the
      // cut.
      record.way = records.back().way + (step > 1e-12 ? step : 0.01 * options_.minStep);
      surfaceChanged = position->IsOnSurface() != previous->IsOnSurface();
      isBreak = isBreak || surfaceChanged || record.isRight != records.back().isRight;
    }
    if (isBreak) {
      // Equal bounds hold the position where it is.
      record.inner = record.outer = record.angle;
      breaks.push_back(record.way);
    } else if (!position->HasSphereTriangle()) {
      // Dividing by the radius turns a length into an angle: 0.1 at radius 50 is 0.002.
      record.inner = record.angle - options_.tolerance / record.radius;
      record.outer = record.angle + options_.tolerance / record.radius;
    } else {
      record.inner = record.angle - record.GetSign() * options_.offset / record.radius;
      record.outer = free;
    }
    records.push_back(record);
    previous = position.get();
  }
  breaks.insert(breaks.begin(), 0);
  breaks.push_back(records.back().way);
  return records;
}

// Where a wall is wavy the outer bounds go over its crests.
void krOffsettedToolSmoother::LiftOverWaves(Records& records) const {
  Curve curve;
  for (const Record& record : records) curve.emplace_back(record.way, record.inner);
  // The outer bounds follow behind the inner ones, shifted by the whole way, so that one median
  // covers both.
  for (const Record& record : records) curve.emplace_back(records.back().way + record.way, record.outer);
  const double reach = 1.5 * GetMedianPeriod(curve);
  if (reach >= options_.longestWave) return;

  // Each run of records with the same free side gets its own band, since lifting goes to larger
  // angles on the right and to smaller ones on the left.
  for (auto first = records.begin(); first != records.end();) {
    const bool isRight = first->isRight;
    const auto last =
        std::find_if(first, records.end(), [&](const Record& r) { return r.isRight != isRight; });
    krBand band;
    for (auto record = first; record != last; ++record) {
      // No lift at the ends of a run, so they keep their bounds.
      const double lift = record == first || record + 1 == last ? 0 : options_.maxLift / record->radius;
      band.push_back({record->way, record->outer - (isRight ? 0 : lift), record->outer + (isRight ? lift : 0),
                      record->outer});
    }
    SmoothBandLinear(band, reach, isRight);
    // What the first pass reached becomes the near bound for the pass back, so the second can't
    // undo the first.
    for (krBandSample& sample : band) (isRight ? sample.lower : sample.upper) = sample.value;
    MirrorBand(band);
    SmoothBandLinear(band, reach, isRight);
    MirrorBand(band);
    for (const krBandSample& sample : band) (first++)->outer = sample.value;
  }
}

void krOffsettedToolSmoother::operator()(krSlice&, krCut& cut) {
  if (cut.size() < 2) return;
  Places places = GetPlaces(cut);
  // Of 41 positions that repeat after 20 steps, only the first 21 are worked on.
  const size_t period = FindPeriod(places);
  places.resize(period + 1);
  auto known = std::ranges::find(known_, places, &Known::places);
  if (known == known_.end()) {
    krCut stretch;
    std::copy_n(cut.begin(), places.size(), std::back_inserter(stretch));
    std::vector<double> turns = FindTurns(stretch);
    known = known_.insert(known_.end(), {std::move(places), std::move(turns)});
  }
  // Empty turns mean that the band was mostly too narrow; the cut stays as it is.
  if (known->turns.empty()) return;
  size_t i = 0;  // neither end of the stretch moves
  for (const auto& position : cut) {
    position->SetAngleAroundPart(position->GetAngleAroundPart() + known->turns[i++ % period]);
    // The reservoir would still describe the way before the turn.
    position->SetReservoir({});
    creator_->UpdateSphereCenter(*position);
  }
}

krOffsettedToolSmoother::Places krOffsettedToolSmoother::GetPlaces(const krCut& cut) {
  Places places;
  double angle = cut.front()->GetAngleAroundPart();
  for (const auto& position : cut) {
    const double before = std::exchange(angle, position->GetAngleAroundPart());
    // Steps in angle are stored instead of angles, so the same shape elsewhere round the part is
    // found again. The remainder takes the short way: from 3.1 to -3.1 it is about 0.083.
    places.push_back({position->GetT(), std::remainder(angle - before, 2 * mathdef::kPi), position->flank,
                      position->IsOnSurface(), position->HasSphereTriangle()});
  }
  return places;
}

size_t krOffsettedToolSmoother::FindPeriod(const Places& places) {
  const size_t steps = places.size() - 1;
  constexpr size_t kShortest = 10;  // circles repeat themselves with each step
  for (size_t period = kShortest; 2 * period <= steps; ++period) {
    // The first place has no step before it and is left out of the comparison.
    const auto first = places.begin() + 1;
    // The period must divide the steps, so that the cut consists of whole repetitions.
    if (steps % period == 0 && std::equal(first + static_cast<ptrdiff_t>(period), places.end(), first))
      return period;
  }
  return steps;
}

std::vector<double> krOffsettedToolSmoother::FindTurns(const krCut& cut) const {
  std::vector<double> breaks;
  Records records = MakeRecords(cut, breaks);
  LiftOverWaves(records);

  krBand band;
  size_t narrowCount = 0;
  auto nextBreak = breaks.begin();
  for (const Record& record : records) {
    while (nextBreak != breaks.end() && *nextBreak < record.way) ++nextBreak;
    double distance = nextBreak == breaks.end() ? 1e308 : *nextBreak - record.way;
    if (nextBreak != breaks.begin()) distance = std::min(distance, record.way - *std::prev(nextBreak));
    // Positions may move no farther than their way to the nearest break: 2 before one, at radius
    // 50, that is 0.04. At breaks and at both ends the reach is 0, so repetitions join without a
    // jump.
    const double reach = distance / record.radius;
    const double inner = std::clamp(record.inner, record.angle - reach, record.angle + reach);
    const double outer = std::clamp(record.outer, record.angle - reach, record.angle + reach);
    band.push_back({record.way, std::min(inner, outer), std::max(inner, outer), (inner + outer) / 2});
    if (std::abs(outer - inner) / 2 * record.radius <= options_.minStep) ++narrowCount;
  }
  // With more than half of the positions hardly free to move, smoothing isn't tried.
  if (2 * narrowCount > records.size()) return {};

  SmoothBandForthAndBack(band);
  std::vector<double> turns;
  auto record = records.begin();
  for (const krBandSample& sample : band) turns.push_back(sample.value - (record++)->angle);
  return turns;
}

}  // namespace RotConfSpace
