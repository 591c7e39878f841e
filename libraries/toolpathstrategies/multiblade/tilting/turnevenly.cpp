#include "toolpathstrategies/multiblade/tilting/turnevenly.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/cheapestway.h"
#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

using mathdef::kDegToRad;
using mathdef::kPi;
using Point = krToolPosition::Point;

// From one station to the next the tool turns no farther than this. Where it has to turn faster, there are
// more stations on the short way.
constexpr double kLargestTurn = 0.95 * kTurnOnTheSpot;
constexpr int kMostSteps = 4;
// The path goes back to its targets within about this part of the wheel's size.
constexpr double kWayBack = 0.08;
constexpr double kShortWayBack = 0.015;  // and to those that were given within this one
constexpr double kTargetWeight = 0.25;   // against that of the lead
constexpr double kUprightWeight = 0.5;   // the same where tools stand upright
constexpr double kLimitWeight = 100;     // of what lies outside the limits, against turns
// Beyond some 24 degrees from the lead that the job asks for, the tool comes back sooner.
constexpr double kReturnLead = 0.4, kReturnWeight = 5;
// And from there to 30 degrees a ball's cost rises by so much more: it rather turns aside than leads so far.
// Flat tips stay behind while they turn.
constexpr double kLeaningLead = 0.49, kLeaningCost = 0.5;

// Samples that lie no farther apart, as a part of the wheel's size, tell what is in the way between them.
// Round edges, where the cut bends farther between them, all that is free moves on too fast.
constexpr double kCloseSamples = 0.03, kStraight = 15 * kDegToRad;

// How a flat tip goes depends on how the tool leans: its turns are planned for so many short ways.
constexpr double kTipWays = 2;

// Some 4 and 2 degrees apart. The coarse one finds the way, the fine one follows it through narrow places.
constexpr double kCoarse = 4 * kDegToRad, kFine = 2 * kDegToRad;
const krDirectionLattice& GetCoarseLattice() {
  static const krDirectionLattice lattice(3000, kCoarse, kLargestTurn + kCoarse / 2);
  return lattice;
}
const krDirectionLattice& GetFineLattice() {
  static const krDirectionLattice lattice(12000, kFine, kLargestTurn);
  return lattice;
}

// A sample's map. Mostly it's small where it's asked most, and what lies far above or below is told at once.
class Map {
 public:
  explicit Map(const collMap::krSweepPolySet& region) : region_(&region) { Measure(); }
  // Unless nothing would be left.
  void Intersect(const collMap::krSweepPolySet& other) {
    auto common = std::make_shared<const collMap::krSweepPolySet>(collMap::Intersect(*region_, other));
    if (common->IsEmpty()) return;
    own_ = std::move(common);
    region_ = own_.get();
    Measure();
  }

  bool Contains(const krAnglePair& angles) const {
    return angles.y >= lowest_ && angles.y <= highest_ && IsInside(*region_, angles, true);
  }
  // The direction, which has these angles, or the nearest one within reach.
  std::optional<Point> Find(const Point& d, const krAnglePair& angles, double reach) const {
    if (angles.y < lowest_ - reach || angles.y > highest_ + reach) return {};
    if (Contains(angles)) return d;
    const double farthest = std::min(kPi, reach / std::max(1e-3, std::sqrt(d.x * d.x + d.y * d.y)));
    const double aside = std::abs(angles.x - middle_);
    if (std::min(aside, std::abs(2 * kPi - aside)) > halfWidth_ + farthest) return {};
    const collMap::krNearestPoint none{angles, farthest * farthest};
    const auto nearest = FindNearestPoint(*region_, angles, collMap::krXAxis::Angle, none);
    if (nearest.squaredDistance >= none.squaredDistance) return {};
    const double across = std::sin(nearest.point.y);
    const Point found(across * std::cos(nearest.point.x), across * std::sin(nearest.point.x),
                      std::cos(nearest.point.y));
    return found.Dot(d) >= std::cos(reach) ? std::optional(found) : std::nullopt;
  }

 private:
  void Measure() {
    const auto bounds = GetPeriodicBounds(*region_);
    lowest_ = bounds.min.y;
    highest_ = bounds.max.y;
    middle_ = (bounds.min.x + bounds.max.x) / 2;
    halfWidth_ = (bounds.max.x - bounds.min.x) / 2;
  }

  const collMap::krSweepPolySet* region_;  // not empty
  std::shared_ptr<const collMap::krSweepPolySet> own_;
  double lowest_ = 0, highest_ = 0, middle_ = 0, halfWidth_ = 0;
};

// The free direction beside a blocked cell.
struct Moved {
  uint16_t cell;
  Point direction;
};

// A place on the cut, in the rotator's frame.
struct Station {
  Point cut, hub, target, current;
  // Sines.
  double lead = 0;
  double leastLead = -1, mostLead = 1, lowestLead = -1, highestLead = 1;  // as asked for, and what may be
  bool hasLead = false, hasTarget = false, isLimited = true;
  std::optional<Map> map{};  // of the samples there
  // Those of close samples before and behind the way to the next station; both or none.
  const Map *mapBefore = nullptr, *mapBehind = nullptr;
  std::optional<Point> fixed{};
  std::vector<Moved> moved{};  // of its choices, in their order
  bool isKept = false;         // as it was in an earlier path
};

class EvenPath {
 public:
  EvenPath(krCutMaps& maps, const krEvenWish& wish, krCut& cut, bool isClosed, krEvenTurns& turns)
      : maps_(maps),
        tilter_(maps.GetTilter()),
        params_(tilter_.GetParams()),
        cut_(cut),
        infos_(maps.GetInfos()),
        isClosed_(isClosed),
        wish_(wish),
        turns_(turns),
        lowestHeight_(-std::sin(maps.GetLeadSlack())),
        shortWay_(wish.tipWay ? kTipWays * tilter_.GetShortWayOfTip() : tilter_.GetShortWay()),
        wayBack_((wish.staysNearGiven ? kShortWayBack : kWayBack) * params_.impellerSize) {}

  bool Run() {
    if (!(cut_.GetLength() > 0)) return false;
    const double length = wish_.tipWay ? wish_.tipWay->GetLength() : cut_.GetLength();
    for (int& steps = turns_.steps; steps <= kMostSteps; steps *= 2) {
      count_ = std::max<size_t>(2, static_cast<size_t>(std::ceil(length * steps / shortWay_)));
      step_ = length / static_cast<double>(count_);
      turnWeight_ = std::pow(wayBack_ / step_, 2);
      // On the whole way there may be more room to turn than beside the samples.
      if (MendPath() &&
          (wish_.tipWay || GetSharpestTurn(tilter_.GetShortWay(), cut_, isClosed_) <= kTurnOnTheSpot))
        return true;
      MakeStations();
      hasLeapt_ = false;
      if (FindPath() || (hasLeapt_ && !std::exchange(turns_.mayLeap, true) && FindPath())) {
        if (turns_.parting) return true;
        Smooth();
        Apply();
        return true;
      }
      turns_.mayLeap = false;
    }
    return false;
  }

 private:
  // Most of an earlier path is still free. The tool only has to lean otherwise beside samples where it isn't.
  bool MendPath() {
    if (!turns_.isFound) return false;
    const std::vector<bool> isKept = FindKeptStations();
    if (std::ranges::all_of(isKept, std::identity())) return true;
    if (std::ranges::none_of(isKept, std::identity())) return false;
    MakeStations(isKept);
    if (!FindPath(false)) return false;
    Smooth();
    Apply();
    return true;
  }

  // Of a position, counted in stations.
  double GetPlace(const krToolPosition& position) const {
    const double height = position.GetHeight();
    return (wish_.tipWay ? wish_.tipWay->GetWay(height / cut_.GetLength()) : height) / step_;
  }
  double GetHeight(size_t station) const {
    const double way = step_ * static_cast<double>(station);
    return wish_.tipWay ? wish_.tipWay->GetPart(way) * cut_.GetLength() : way;
  }

  std::vector<bool> FindKeptStations() const {
    std::vector<bool> isKept(count_ + 1, true);
    const int reach = static_cast<int>(std::ceil(2 * wayBack_ / step_));
    const int last = static_cast<int>(count_);
    for (const auto& position : cut_) {
      const krPositionTiltInfo& info = infos_[position];
      const Point& direction = position->GetToolDir();
      if (!info.hasMap || info.keepDirection || info.freeDirection == direction ||
          IsInside(info.rawMap, AnglesFromDirection(tilter_.GetFrame(), direction), true))
        continue;
      const int middle = static_cast<int>(std::lround(GetPlace(*position)));
      for (int i = middle - reach; i <= middle + reach; ++i) {
        const int station = isClosed_ ? (i % last + last) % last : std::clamp(i, 0, last);
        isKept[static_cast<size_t>(station)] = false;
      }
    }
    if (isClosed_) isKept[count_] = isKept[0];
    return isKept;
  }

  Point ToFrame(const Point& direction) const { return tilter_.GetFrame().Rotate(direction); }
  Point ToPart(const Point& d) const {
    const collMap::krVirtualRotator& frame = tilter_.GetFrame();
    return frame.GetZeroDegreeVector() * d.x + frame.Get90DegreeVector() * d.y + frame.GetAxis() * d.z;
  }

  void MakeStations(const std::vector<bool>& isKept = {}) {
    stations_.assign(count_ + 1, {});
    auto next = std::next(cut_.begin());
    for (size_t i = 0; i <= count_; ++i) {
      const double height = GetHeight(i);
      while ((*next)->GetHeight() < height && std::next(next) != cut_.end()) ++next;
      stations_[i] = MakeStation(*std::prev(next), *next, height);
    }
    for (const auto& position : cut_) {
      const krPositionTiltInfo& info = infos_[position];
      const double place = GetPlace(*position);
      const auto nearest = static_cast<size_t>(std::lround(place));
      const auto mark = [&](size_t i) {
        if (!isKept.empty() && isKept[i]) return;
        Station& station = stations_[i];
        if (info.keepDirection) {
          station.fixed = ToFrame(position->GetToolDir());
        } else if (info.hasMap && station.map) {
          station.map->Intersect(info.rawMap);
        } else if (info.hasMap && !info.rawMap.IsEmpty()) {
          station.map.emplace(info.rawMap);
        }
      };
      const auto markAll = [&](size_t i) {
        mark(i);
        if (isClosed_ && i == 0) mark(count_);
        if (isClosed_ && i == count_) mark(0);
      };
      markAll(nearest);
      if (!wish_.staysNearGiven || !info.keepDirection) continue;
      // The tool has to turn to there before it, and back behind it.
      const double other = static_cast<double>(nearest) > place ? std::floor(place) : std::ceil(place);
      const size_t beside = std::min(count_, static_cast<size_t>(other));
      if (!stations_[beside].fixed) markAll(beside);
    }
    SetMapsOfWays();
    ReleaseBesideFixedOnes(stations_.begin(), stations_.end());
    ReleaseBesideFixedOnes(stations_.rbegin(), stations_.rend());
    for (size_t i = 0; i < isKept.size(); ++i) {
      if (!isKept[i]) continue;
      stations_[i].fixed = stations_[i].current;
      stations_[i].isKept = true;
    }
  }

  void SetMapsOfWays() {
    for (size_t before = 0, behind = 1; behind <= count_; ++behind) {
      if (!stations_[behind].map) continue;
      if (stations_[before].map && stations_[before].cut.Dot(stations_[behind].cut) > std::cos(kStraight) &&
          GetHeight(behind) - GetHeight(before) <= kCloseSamples * params_.impellerSize) {
        for (size_t i = before; i < behind; ++i) {
          stations_[i].mapBefore = &*stations_[before].map;
          stations_[i].mapBehind = &*stations_[behind].map;
        }
      }
      before = behind;
    }
  }

  // Given directions may lie beyond the limits. Up to the next sample the tool comes back from there.
  template <class Iterator>
  void ReleaseBesideFixedOnes(Iterator first, Iterator last) const {
    bool isReleased = false;
    for (int round = 0; round < (isClosed_ ? 2 : 1); ++round) {
      for (Iterator station = first; station != last; ++station) {
        isReleased = station->fixed || (isReleased && !station->map);
        if (isReleased) station->isLimited = false;
      }
    }
  }

  Point GetTarget(const krPositionTiltInfo& info) const {
    const bool isGiven = wish_.staysNearGiven && info.hasCurrentDirection;
    return DirectionFromAngles(tilter_.GetFrame(), isGiven ? info.current : info.target);
  }

  Station MakeStation(const std::shared_ptr<krToolPosition>& a, const std::shared_ptr<krToolPosition>& b,
                      double height) {
    const krPositionTiltInfo &infoA = infos_[a], &infoB = infos_[b];
    const double span = b->GetHeight() - a->GetHeight();
    const double share = span > 0 ? std::clamp((height - a->GetHeight()) / span, 0.0, 1.0) : 0;
    const auto mix = [&](const Point& from, const Point& to) {
      const Point sum = from * (1 - share) + to * share;
      return ToFrame(sum.SquaredLength() > 1e-12 ? sum.Normalized() : from);
    };
    Station station;
    station.cut = mix(infoA.cutDir, infoB.cutDir);
    station.hub = mix(a->GetHubDir(), b->GetHubDir());
    station.current = mix(a->GetToolDir(), b->GetToolDir());
    station.hasTarget = infoA.hasTarget && infoB.hasTarget;
    if (station.hasTarget) {
      station.target = mix(GetTarget(infoA), GetTarget(infoB));
    }
    station.hasLead = infoA.leadTiltGiven && infoB.leadTiltGiven;
    station.lead = std::sin(std::lerp(infoA.prescribedLead, infoB.prescribedLead, share));
    station.isLimited = !a->IsNonCutting() && !b->IsNonCutting();
    SetLimits({std::lerp(infoA.leadSlack.below, infoB.leadSlack.below, share),
               std::lerp(infoA.leadSlack.above, infoB.leadSlack.above, share)},
              station);
    return station;
  }

  void SetLimits(const krLeadSlack& slack, Station& station) const {
    const double margin = 2 * params_.mapCreator->GetSectorTable().GetStep() + maps_.GetLeadSlack();
    const double least = params_.minLeadAngle - slack.below, most = params_.maxLeadAngle + slack.above;
    station.leastLead = std::sin(std::max(-kPi / 2, least));
    station.mostLead = std::sin(std::min(kPi / 2, most));
    station.lowestLead = std::sin(std::max(-kPi / 2, least - margin));
    station.highestLead = std::sin(std::min(kPi / 2, most + margin));
  }

  bool IsWithinLimits(const Station& station, const Point& d, double slack) const {
    const double lead = d.Dot(station.cut);
    // Without branches, which nobody could foresee.
    const bool isLeadFree = (lead >= station.lowestLead - slack) & (lead <= station.highestLead + slack);
    return (d.Dot(station.hub) >= lowestHeight_ - slack) & (isLeadFree | !station.isLimited);
  }
  // Maps hold the limits, too.
  bool IsFree(const Station& station, const Point& d) const {
    return station.map ? station.map->Contains(ToAngles(d)) : IsWithinLimits(station, d, 0);
  }

  // Ways from a station to the next one lead through nothing that is blocked before and behind.
  bool IsWayChecked(size_t i) const {
    return stations_[i].mapBefore && !stations_[i].fixed && !stations_[i + 1].fixed;
  }
  bool CanPass(size_t i, const Point& d, const krAnglePair& angles) const {
    constexpr double kGrazing = 0.75 * kDegToRad;
    const Map &before = *stations_[i].mapBefore, &behind = *stations_[i].mapBehind;
    return behind.Contains(angles) || before.Find(d, angles, kGrazing) || behind.Find(d, angles, kGrazing);
  }
  // At the next station, however the tool comes there.
  bool CanArrive(const krDirectionLattice& lattice, size_t i, uint16_t cell) const {
    return !IsWayChecked(i) || stations_[i + 1].map ||
           CanPass(i, lattice.GetDirection(cell), lattice.GetAngles(cell));
  }
  bool CanTurn(const krDirectionLattice& lattice, size_t i, uint16_t fromCell, uint16_t toCell) const {
    constexpr double kStep = 2 * kDegToRad;
    if (!IsWayChecked(i)) return true;
    const Point from = GetDirection(lattice, i, fromCell), to = GetDirection(lattice, i + 1, toCell);
    const int steps = 1 + static_cast<int>((to - from).Length() / kStep);
    for (int step = 1; step < steps; ++step) {
      const Point d = (to * (steps - step) + from * step).Normalized();
      if (!CanPass(i, d, ToAngles(d))) return false;
    }
    return true;
  }
  // For which a cell stands at a station.
  Point GetDirection(const krDirectionLattice& lattice, size_t i, uint16_t cell) const {
    const std::vector<Moved>& moved = stations_[i].moved;
    const auto found = std::ranges::lower_bound(moved, cell, {}, &Moved::cell);
    return found != moved.end() && found->cell == cell ? found->direction : lattice.GetDirection(cell);
  }

  float GetCost(const Station& station, const Point& d) const {
    // What is free nearest to upright may be out of reach, as the eye of a closed wheel is for tools that
    // come in at its rim. They aren't to lean along the cut to get nearer to it.
    const bool staysUpright = params_.standsUpright && !wish_.staysNearGiven;
    const double lead = station.hasLead || staysUpright ? d.Dot(station.cut) - station.lead : 0;
    const double away = station.hasTarget ? (d - station.target).SquaredLength() : 0;
    double cost = lead * lead + (station.hasLead ? kTargetWeight : staysUpright ? kUprightWeight : 1) * away;
    const double far = std::max(0.0, std::abs(lead) - kReturnLead);
    cost += kReturnWeight * far * far;
    if (params_.tipDescent == 0 && station.hasLead)
      cost += kLeaningCost * std::min(1.0, far / (kLeaningLead - kReturnLead));
    if (maps_.GetLeadSlack() > 0 && station.isLimited) {
      const double along = d.Dot(station.cut);
      const double outside = std::max({0.0, station.leastLead - along, along - station.mostLead});
      cost += kLimitWeight * turnWeight_ * outside * outside;
    }
    return static_cast<float>(cost);
  }

  void Collect(const krDirectionLattice& lattice, size_t i, const Point& middle, double reach) {
    Station& station = stations_[i];
    station.moved.clear();
    std::vector<krDirectionChoice>& choices = choices_[i];
    choices.clear();
    const auto add = [&](uint16_t cell, double) { choices.push_back({cell, 0}); };
    if (station.fixed) {
      lattice.VisitNear(*station.fixed, lattice.GetSpacing(), add);
    } else {
      choices.reserve(
          static_cast<size_t>((1.05 - std::cos(reach)) / 2 * static_cast<double>(lattice.GetCount())));
      lattice.VisitNear(middle, reach, add);
      KeepFreeOnes(lattice, station, choices);
    }
    for (auto& [cell, cost] : choices) cost = GetCost(station, lattice.GetDirection(cell));
  }

  // Gaps may be narrower than the lattice: cells stand for what is free beside them, too.
  void KeepFreeOnes(const krDirectionLattice& lattice, Station& station,
                    std::vector<krDirectionChoice>& choices) const {
    const double reach = lattice.GetSpacing() / 2;
    size_t count = 0;
    for (const krDirectionChoice choice : choices) {
      const Point& d = lattice.GetDirection(choice.cell);
      choices[count] = choice;
      if (!station.map) {
        count += IsWithinLimits(station, d, reach);
      } else if (const auto free = station.map->Find(d, lattice.GetAngles(choice.cell), reach)) {
        ++count;
        if (*free != d) station.moved.push_back({choice.cell, *free});
      }
    }
    choices.resize(count);
  }

  template <class GetMiddle>
  bool Refine(const GetMiddle& getMiddle, double reach) {
    const krDirectionLattice& fine = GetFineLattice();
    choices_.resize(count_ + 1);
    for (size_t i = 0; i <= count_; ++i) Collect(fine, i, getMiddle(i), reach);
    const std::vector<uint16_t> way = FindWay(fine).cells;
    path_.clear();
    for (size_t i = 0; i < way.size(); ++i) {
      const size_t taken = isClosed_ ? i % count_ : i;  // whose choices were
      path_.push_back(stations_[taken].fixed.value_or(GetDirection(fine, taken, way[i])));
    }
    return !way.empty();
  }

  bool FindPath(bool mayPart = true) {
    if (turns_.isFound && Refine([&](size_t i) { return stations_[i].current; }, 2 * kCoarse)) return true;
    const krDirectionLattice& coarse = GetCoarseLattice();
    choices_.resize(count_ + 1);
    for (size_t i = 0; i <= count_; ++i)
      Collect(coarse, i, stations_[i].hub, kPi / 2 + maps_.GetLeadSlack() + kCoarse);
    const krDirectionWay way = FindWay(
        coarse, mayPart && wish_.staysNearGiven && !wish_.tipWay && !params_.keepCutEnds && !isClosed_);
    if (way.cells.empty()) return false;
    if (!way.partings.empty()) {
      turns_.parting = ChooseParting(coarse, way, way.partings.front());
      return true;
    }
    const auto getMiddle = [&](size_t i) { return coarse.GetDirection(way.cells[i]); };
    return Refine(getMiddle, 3 * kCoarse) || Refine(getMiddle, 8 * kCoarse);
  }

  // Behind a station the way is left. Both parts of the cut get to the same place, or else as far as they are
  // free.
  krEvenTurns::Parting ChooseParting(const krDirectionLattice& lattice, const krDirectionWay& way,
                                     size_t i) const {
    const auto getFarthest = [&](double from, double to, uint16_t cell) {
      constexpr int kRounds = 6;
      for (int round = 0; round < kRounds; ++round) {
        const double middle = (from + to) / 2;
        (IsFreeNear(middle, lattice.GetDirection(cell)) ? from : to) = middle;
      }
      return from;
    };
    // Between samples what is free is only guessed.
    const double end = getFarthest(GetHeight(i - 1), GetHeight(i + 1), way.cells[i]);
    const double start = getFarthest(GetHeight(i + 2), GetHeight(i), way.cells[i + 1]);
    if (end < start) return {end, start};
    return {(end + start) / 2, (end + start) / 2};
  }
  bool IsFreeNear(double height, const Point& d) const {
    constexpr double kClearance = 0.3 * kDegToRad;
    const auto position = cut_.GetPointByHeight(height);
    const auto behind =
        std::ranges::find_if(cut_, [&](const auto& other) { return other->GetHeight() >= height; });
    const auto region = maps_.MakeMap(*position, infos_[*behind], kClearance, maps_.GetLeadSlack());
    const auto free = krCutChecker(tilter_).FindFreeDirection(*position, region, ToAngles(d));
    return free && free->Dot(ToPart(d)) > std::cos(kLargestTurn);
  }

  krDirectionWay FindWay(const krDirectionLattice& lattice, bool mayPart = false) {
    // Where the tool has to turn faster than it should, it's to do so evenly, and to begin early: the more
    // steps it takes, the less counts as sharp.
    const double sharp = std::pow(kLargestTurn * step_ / (turns_.steps * shortWay_), 2);
    krTurnCosts costs{.weight = static_cast<float>(turnWeight_), .sharp = static_cast<float>(sharp)};
    if (mayPart) {
      costs.parting = static_cast<float>(kParting * params_.impellerSize / step_);
      costs.shortestPart = static_cast<size_t>(std::ceil(kShredWays * shortWay_ / step_));
    }
    // Few ways leap, and looking at all turns takes longer.
    krDirectionWay way = FindCheapestWay(lattice, choices_, costs, isClosed_);
    const std::vector<uint16_t>& cells = way.cells;
    bool leaps = false;
    for (size_t i = 1; i < cells.size() && !turns_.mayLeap && !leaps; ++i) {
      leaps = std::ranges::count(way.partings, i - 1) == 0 &&
              (!CanArrive(lattice, i - 1, cells[i]) || !CanTurn(lattice, i - 1, cells[i - 1], cells[i]));
    }
    if (!leaps) return way;
    hasLeapt_ = true;
    krTurnChecks checks(count_);
    for (size_t i = 0; i < count_; ++i) {
      if (!IsWayChecked(i)) continue;
      checks[i] = std::bind_front(&EvenPath::CanTurn, this, std::cref(lattice), i);
      std::erase_if(choices_[isClosed_ ? (i + 1) % count_ : i + 1],
                    [&](const krDirectionChoice& choice) { return !CanArrive(lattice, i, choice.cell); });
    }
    return FindCheapestWay(lattice, choices_, costs, isClosed_, checks);
  }

  // Takes the lattice's steps out of the path, as far as it stays free.
  void Smooth() {
    constexpr int kRounds = 12;
    for (int round = 0; round < kRounds; ++round) {
      for (size_t i = 0; i <= count_; ++i) {
        if (stations_[i].fixed || (!isClosed_ && (i == 0 || i == count_))) continue;
        const Point& last = path_[i == 0 ? count_ - 1 : i - 1];
        const Point& next = path_[i == count_ ? 1 : i + 1];
        const Point smoothed = (last + path_[i] * 2 + next).Normalized();
        if (IsFree(stations_[i], smoothed)) path_[i] = smoothed;
      }
      if (isClosed_) path_[0] = path_[count_];
    }
  }

  // Beside a direction that is given no station heeds a sample's map.
  Point GetFreeDirection(const krPositionTiltInfo& info, const Point& direction) const {
    if (!info.hasMap) return direction;
    const krAnglePair angles = AnglesFromDirection(tilter_.GetFrame(), direction);
    if (IsInside(info.rawMap, angles, true)) return direction;
    const Point free = DirectionFromAngles(tilter_.GetFrame(), FindNearestDirection(info.rawMap, angles));
    return free.Dot(direction) >= std::cos(kLargestTurn / 2) ? free : direction;
  }

  void Apply() {
    for (const auto& position : cut_) {
      if (infos_[position].keepDirection) continue;
      const double place = GetPlace(*position);
      const size_t i = std::min(static_cast<size_t>(std::max(0.0, place)), count_ - 1);
      const double share = std::min(1.0, place - static_cast<double>(i));
      if (stations_[i].isKept && stations_[i + 1].isKept) continue;
      const Point direction = ToPart(path_[i] * (1 - share) + path_[i + 1] * share).Normalized();
      const Station& nearest = stations_[share < 0.5 ? i : i + 1];
      position->SetToolDir(nearest.fixed && !nearest.isKept ? GetFreeDirection(infos_[position], direction)
                                                            : direction);
      krToolPositionCreator::UpdateToolDirReverse(*position);
    }
  }

  krCutMaps& maps_;
  const krNewTilter& tilter_;
  const krNewTilterParams& params_;
  krCut& cut_;
  krPositionTiltInfos& infos_;
  bool isClosed_;
  const krEvenWish& wish_;
  krEvenTurns& turns_;
  double lowestHeight_;  // of directions, above the hub's tangent plane
  double shortWay_, wayBack_;
  bool hasLeapt_ = false;  // a way was turned down for that
  size_t count_ = 0;
  double step_ = 0, turnWeight_ = 0;
  std::vector<Station> stations_;
  krDirectionChoices choices_;
  std::vector<Point> path_;  // in the rotator's frame
};

}  // namespace

bool TurnEvenly(krCutMaps& maps, const krEvenWish& wish, krCut& cut, bool isClosed, krEvenTurns& turns) {
  return turns.isFound = EvenPath(maps, wish, cut, isClosed, turns).Run();
}

}  // namespace RotConfSpace
