/*
 * Turns a cut into a row of stations: directions and limits are mixed from the two positions
 * around a station, while maps of what is free and fixed directions come from the positions
 * nearest to it. Divide sets the count and step on which Make, GetPlace and GetHeight rest, so it
 * comes first, and Make has to run after it. Stations then point to each other's maps for the ways
 * between them. These pointers hold until the next Make.
 */
#include "toolpathstrategies/multiblade/tilting/krstations.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace RotConfSpace {
namespace {

using mathdef::kDegToRad;
using mathdef::kPi;
using Point = krToolPosition::Point;

// Samples that lie no farther apart, as a part of the wheel's size, tell what is in the way between them.
// Round edges, where the cut bends farther between them, all that is free moves on too fast.
constexpr double kCloseSamples = 0.03, kStraight = 15 * kDegToRad;

// How a flat tip goes depends on how the tool leans: its turns are planned for so many short ways.
constexpr double kTipWays = 2;

}  // namespace

// Keeps references to the maps, the wish and the cut, which must outlive it. With a way of the
// tip, length and short way are measured along that, while heights still count along the cut.
krStations::krStations(krCutMaps& maps, const krEvenWish& wish, const krCut& cut, bool isClosed)
    : maps_(maps),
      tilter_(maps.GetTilter()),
      infos_(maps.GetInfos()),
      wish_(wish),
      cut_(cut),
      isClosed_(isClosed),
      lowestHeight_(-std::sin(maps.GetLeadSlack())),
      shortWay_(wish.tipWay ? kTipWays * tilter_.GetShortWayOfTip() : tilter_.GetShortWay()),
      length_(wish.tipWay ? wish.tipWay->GetLength() : cut.GetLength()) {
  const krNewTilterParams& params = tilter_.GetParams();
  // From 0 to 180 degrees nothing is ruled out: axisLimit_ stays empty, and FindWithinAxisLimit
  // returns directions as they are.
  if (params.minAxisAngle <= 0 && params.maxAxisAngle >= kPi) return;
  // In the wrong order they leave a narrow band between them.
  const auto [lowest, highest] = std::minmax(params.minAxisAngle, params.maxAxisAngle);
  axisLimit_ = {{0, 0, 1}, lowest, highest};
}

void krStations::Divide(int steps) {
  // Rounded up, so that steps get no longer than asked for: a length of 10 with short ways of 3
  // and 4 steps gives 13.3, thus 14 steps of 0.71.
  last_ = std::max<size_t>(2, static_cast<size_t>(std::ceil(length_ * steps / shortWay_)));
  step_ = length_ / static_cast<double>(last_);
}

double krStations::GetPlace(const krToolPosition& position) const {
  const double height = position.GetHeight();
  return (wish_.tipWay ? wish_.tipWay->GetWay(height / cut_.GetLength()) : height) / step_;
}

double krStations::GetHeight(size_t station) const {
  const double way = step_ * static_cast<double>(station);
  return wish_.tipWay ? wish_.tipWay->GetPart(way) * cut_.GetLength() : way;
}

void krStations::Make(const std::vector<bool>& isKept) {
  stations_.assign(last_ + 1, {});
  // The cut needs two positions at least. Heights rise with i, so next moves on through the cut
  // once and doesn't start again for each station.
  auto next = std::next(cut_.begin());
  for (size_t i = 0; i <= last_; ++i) {
    const double height = GetHeight(i);
    while ((*next)->GetHeight() < height && std::next(next) != cut_.end()) ++next;
    stations_[i] = MakeStation(*std::prev(next), *next, height);
  }
  AddPositions(isKept);
  SetMapsOfWays();
  ReleaseBesideFixedOnes(stations_.begin(), stations_.end());
  ReleaseBesideFixedOnes(stations_.rbegin(), stations_.rend());
  // Fixed after the limits have been released, so that kept stations don't loosen those of their
  // neighbours.
  for (size_t i = 0; i < isKept.size(); ++i) {
    if (!isKept[i]) continue;
    stations_[i].fixed = stations_[i].current;
    stations_[i].isKept = true;
  }
}

void krStations::AddPositions(const std::vector<bool>& isKept) {
  for (const auto& position : cut_) {
    const krPositionTiltInfo& info = infos_[position];
    const double place = GetPlace(*position);
    const auto nearest = static_cast<size_t>(std::lround(place));
    const auto mark = [&](size_t i) {
      if (!isKept.empty() && isKept[i]) return;
      krStation& station = stations_[i];
      if (info.keepDirection) {
        station.fixed = tilter_.GetFrame().Rotate(position->GetToolDir());
      } else if (info.hasMap && station.map) {
        // Where several samples fall to one station, what is left is free in all of them.
        station.map->Intersect(info.rawMap);
      } else if (info.hasMap && !info.rawMap.IsEmpty()) {
        station.map.emplace(info.rawMap);
      }
    };
    const auto markAll = [&](size_t i) {
      mark(i);
      // First and last station of a closed cut are the same place and have to agree.
      if (isClosed_ && i == 0) mark(last_);
      if (isClosed_ && i == last_) mark(0);
    };
    markAll(nearest);
    if (!wish_.staysNearGiven || !info.keepDirection) continue;
    // The tool has to turn to there before it, and back behind it.
    const double other = static_cast<double>(nearest) > place ? std::floor(place) : std::ceil(place);
    const size_t beside = std::min(last_, static_cast<size_t>(other));
    if (!stations_[beside].fixed) markAll(beside);
  }
}

void krStations::SetMapsOfWays() {
  for (size_t before = 0, behind = 1; behind <= last_; ++behind) {
    if (!stations_[behind].map) continue;
    if (stations_[before].map && stations_[before].cut.Dot(stations_[behind].cut) > std::cos(kStraight) &&
        GetHeight(behind) - GetHeight(before) <= kCloseSamples * tilter_.GetParams().impellerSize) {
      // With maps at stations 3 and 6, the ways from 3, 4 and 5 get both. Where samples lie too
      // far apart or the cut bends by 15 degrees or more, the pointers stay null and IsWayChecked
      // is false.
      for (size_t i = before; i < behind; ++i) {
        stations_[i].mapBefore = &*stations_[before].map;
        stations_[i].mapBehind = &*stations_[behind].map;
      }
    }
    before = behind;
  }
}

template <class Iterator>
void krStations::ReleaseBesideFixedOnes(Iterator first, Iterator last) const {
  bool isReleased = false, isBeyondAxisLimit = false;
  // Closed cuts are gone through twice, as a release near the end goes on behind the start. With 2
  // fixed and the next map at 5, stations 2, 3 and 4 are released in this direction.
  for (int round = 0; round < (isClosed_ ? 2 : 1); ++round) {
    for (Iterator station = first; station != last; ++station) {
      isReleased = station->fixed || (isReleased && !station->map);
      isBeyondAxisLimit = station->fixed ? !FindWithinAxisLimit(*station->fixed, krNewTilter::kAxisSlack)
                                         : isBeyondAxisLimit && !station->map;
      if (isReleased) station->isLimited = false;
      if (isBeyondAxisLimit) station->keepsAxisLimit = false;
    }
  }
}

std::optional<Point> krStations::FindWithinAxisLimit(const Point& d, double reach) const {
  if (!axisLimit_) return d;
  const Point nearest = axisLimit_->Keep(d);
  return nearest == d || mathdef::GetAngle3d(nearest, d) <= reach ? std::optional(nearest) : std::nullopt;
}

Point krStations::GetTarget(const krPositionTiltInfo& info) const {
  const bool isGiven = wish_.staysNearGiven && info.hasCurrentDirection;
  return DirectionFromAngles(tilter_.GetFrame(), isGiven ? info.current : info.target);
}

krStation krStations::MakeStation(const std::shared_ptr<krToolPosition>& a,
                                  const std::shared_ptr<krToolPosition>& b, double height) {
  const krPositionTiltInfo &infoA = infos_[a], &infoB = infos_[b];
  const double span = b->GetHeight() - a->GetHeight();
  // Positions at the same height would divide by zero; the first one counts then.
  const double share = span > 0 ? std::clamp((height - a->GetHeight()) / span, 0.0, 1.0) : 0;
  const auto mix = [&](const Point& from, const Point& to) {
    const Point sum = from * (1 - share) + to * share;
    // Opposite directions cancel each other out halfway and can't be normalized, so the first one
    // is taken.
    return tilter_.GetFrame().Rotate(sum.SquaredLength() > 1e-12 ? sum.Normalized() : from);
  };
  krStation station;
  station.cut = mix(infoA.cutDir, infoB.cutDir);
  station.hub = mix(a->GetHubDir(), b->GetHubDir());
  station.current = mix(a->GetToolDir(), b->GetToolDir());
  station.hasTarget = infoA.hasTarget && infoB.hasTarget;
  if (station.hasTarget) station.target = mix(GetTarget(infoA), GetTarget(infoB));
  station.hasLead = infoA.leadTiltGiven && infoB.leadTiltGiven;
  // Angles are mixed before the sine is taken, as leads are compared with dot products of
  // directions.
  station.lead = std::sin(std::lerp(infoA.prescribedLead, infoB.prescribedLead, share));
  station.isLimited = !a->IsNonCutting() && !b->IsNonCutting();
  SetLimits({std::lerp(infoA.leadSlack.below, infoB.leadSlack.below, share),
             std::lerp(infoA.leadSlack.above, infoB.leadSlack.above, share)},
            station);
  return station;
}

void krStations::SetLimits(const krLeadSlack& slack, krStation& station) const {
  const krNewTilterParams& params = tilter_.GetParams();
  const double margin = 2 * params.mapCreator->GetSectorTable().GetStep() + maps_.GetLeadSlack();
  const double least = params.minLeadAngle - slack.below, most = params.maxLeadAngle + slack.above;
  // Sines fall again beyond a right angle: at -100 degrees it would be -0.98, a tighter limit than
  // the -1 at -90.
  station.leastLead = std::sin(std::max(-kPi / 2, least));
  station.mostLead = std::sin(std::min(kPi / 2, most));
  // The wider pair, which IsWithinLimits checks. With a table step of 1 degree and a slack of 0.5
  // the margin is 2.5, so a least lead of 3 degrees lets 0.5 pass.
  station.lowestLead = std::sin(std::max(-kPi / 2, least - margin));
  station.highestLead = std::sin(std::min(kPi / 2, most + margin));
}

bool krStations::CanPass(size_t i, const Point& d, const krAnglePair& angles) const {
  constexpr double kGrazing = 0.75 * kDegToRad;
  // Both pointers must be set, which IsWayChecked tells beforehand. One of the two maps is enough
  // to let the tool pass.
  const krSampleMap &before = *stations_[i].mapBefore, &behind = *stations_[i].mapBehind;
  return behind.Contains(angles) || before.Find(d, angles, kGrazing) || behind.Find(d, angles, kGrazing);
}

}  // namespace RotConfSpace
