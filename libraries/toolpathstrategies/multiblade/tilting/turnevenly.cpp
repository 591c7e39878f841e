#include "toolpathstrategies/multiblade/tilting/turnevenly.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"
#include "toolpathstrategies/multiblade/tilting/krstations.h"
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

// The free direction beside a blocked cell.
struct Moved {
  uint16_t cell;
  Point direction;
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
        stations_(maps, wish, cut, isClosed),
        wayBack_((wish.staysNearGiven ? kShortWayBack : kWayBack) * params_.impellerSize) {}

  bool Run() {
    if (!(cut_.GetLength() > 0)) return false;
    for (int& steps = turns_.steps; steps <= kMostSteps; steps *= 2) {
      stations_.Divide(steps);
      last_ = stations_.GetLast();
      turnWeight_ = std::pow(wayBack_ / stations_.GetStep(), 2);
      // On the whole way there may be more room to turn than beside the samples.
      if (MendPath() &&
          (wish_.tipWay || GetSharpestTurn(tilter_.GetShortWay(), cut_, isClosed_) <= kTurnOnTheSpot))
        return true;
      stations_.Make();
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
    stations_.Make(isKept);
    if (!FindPath(false)) return false;
    Smooth();
    Apply();
    return true;
  }

  std::vector<bool> FindKeptStations() const {
    std::vector<bool> isKept(last_ + 1, true);
    const int last = static_cast<int>(last_);
    // Short pieces have far fewer stations than lie on the way back.
    const int reach = static_cast<int>(std::min<double>(last, std::ceil(2 * wayBack_ / stations_.GetStep())));
    for (const auto& position : cut_) {
      const krPositionTiltInfo& info = infos_[position];
      const Point& direction = position->GetToolDir();
      if (!info.hasMap || info.keepDirection || info.freeDirection == direction ||
          IsInside(info.rawMap, AnglesFromDirection(tilter_.GetFrame(), direction), true))
        continue;
      const int middle = static_cast<int>(std::lround(stations_.GetPlace(*position)));
      for (int i = middle - reach; i <= middle + reach; ++i) {
        const int station = isClosed_ ? (i % last + last) % last : std::clamp(i, 0, last);
        isKept[static_cast<size_t>(station)] = false;
      }
    }
    if (isClosed_) isKept[last_] = isKept[0];
    return isKept;
  }

  Point ToPart(const Point& d) const {
    const collMap::krVirtualRotator& frame = tilter_.GetFrame();
    return frame.GetZeroDegreeVector() * d.x + frame.Get90DegreeVector() * d.y + frame.GetAxis() * d.z;
  }

  // At the next station, however the tool comes there.
  bool CanArrive(const krDirectionLattice& lattice, size_t i, uint16_t cell) const {
    return !stations_.IsWayChecked(i) || stations_[i + 1].map ||
           stations_.CanPass(i, lattice.GetDirection(cell), lattice.GetAngles(cell));
  }
  bool CanTurn(const krDirectionLattice& lattice, size_t i, uint16_t fromCell, uint16_t toCell) const {
    constexpr double kStep = 2 * kDegToRad;
    if (!stations_.IsWayChecked(i)) return true;
    const Point from = GetDirection(lattice, i, fromCell), to = GetDirection(lattice, i + 1, toCell);
    const int steps = 1 + static_cast<int>((to - from).Length() / kStep);
    for (int step = 1; step < steps; ++step) {
      const Point d = (to * (steps - step) + from * step).Normalized();
      if (!stations_.CanPass(i, d, ToAngles(d))) return false;
    }
    return true;
  }
  // For which a cell stands at a station.
  Point GetDirection(const krDirectionLattice& lattice, size_t i, uint16_t cell) const {
    const std::vector<Moved>& moved = moved_[i];
    const auto found = std::ranges::lower_bound(moved, cell, {}, &Moved::cell);
    return found != moved.end() && found->cell == cell ? found->direction : lattice.GetDirection(cell);
  }

  float GetCost(const krStation& station, const Point& d) const {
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
    const krStation& station = stations_[i];
    moved_[i].clear();
    std::vector<krDirectionChoice>& choices = choices_[i];
    choices.clear();
    const auto add = [&](uint16_t cell, double) { choices.push_back({cell, 0}); };
    if (station.fixed) {
      lattice.VisitNear(*station.fixed, lattice.GetSpacing(), add);
    } else {
      choices.reserve(
          static_cast<size_t>((1.05 - std::cos(reach)) / 2 * static_cast<double>(lattice.GetCount())));
      lattice.VisitNear(middle, reach, add);
      KeepFreeOnes(lattice, i);
    }
    for (auto& [cell, cost] : choices) cost = GetCost(station, lattice.GetDirection(cell));
  }

  // Gaps may be narrower than the lattice: cells stand for what is free beside them, too.
  void KeepFreeOnes(const krDirectionLattice& lattice, size_t i) {
    const krStation& station = stations_[i];
    std::vector<krDirectionChoice>& choices = choices_[i];
    const double reach = lattice.GetSpacing() / 2;
    size_t count = 0;
    for (const krDirectionChoice choice : choices) {
      const Point& d = lattice.GetDirection(choice.cell);
      choices[count] = choice;
      if (!station.map && !stations_.IsWithinLimits(station, d, reach)) continue;
      const auto free = station.map ? station.map->Find(d, lattice.GetAngles(choice.cell), reach)
                                    : stations_.FindWithinAxisLimit(station, d, reach);
      if (!free) continue;
      ++count;
      if (*free != d) moved_[i].push_back({choice.cell, *free});
    }
    choices.resize(count);
  }

  template <class GetMiddle>
  bool Refine(const GetMiddle& getMiddle, double reach) {
    const krDirectionLattice& fine = GetFineLattice();
    choices_.resize(last_ + 1);
    moved_.resize(last_ + 1);
    for (size_t i = 0; i <= last_; ++i) Collect(fine, i, getMiddle(i), reach);
    const std::vector<uint16_t> way = FindWay(fine).cells;
    path_.clear();
    for (size_t i = 0; i < way.size(); ++i) {
      const size_t taken = isClosed_ ? i % last_ : i;  // whose choices were
      path_.push_back(stations_[taken].fixed.value_or(GetDirection(fine, taken, way[i])));
    }
    return !way.empty();
  }

  bool FindPath(bool mayPart = true) {
    if (turns_.isFound && Refine([&](size_t i) { return stations_[i].current; }, 2 * kCoarse)) return true;
    const krDirectionLattice& coarse = GetCoarseLattice();
    choices_.resize(last_ + 1);
    moved_.resize(last_ + 1);
    for (size_t i = 0; i <= last_; ++i)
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
    const double end = getFarthest(stations_.GetHeight(i - 1), stations_.GetHeight(i + 1), way.cells[i]);
    const double start = getFarthest(stations_.GetHeight(i + 2), stations_.GetHeight(i), way.cells[i + 1]);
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
    const double sharp =
        std::pow(kLargestTurn * stations_.GetStep() / (turns_.steps * stations_.GetShortWay()), 2);
    krTurnCosts costs{.weight = static_cast<float>(turnWeight_), .sharp = static_cast<float>(sharp)};
    if (mayPart) {
      costs.parting = static_cast<float>(kParting * params_.impellerSize / stations_.GetStep());
      costs.shortestPart =
          static_cast<size_t>(std::ceil(kShredWays * stations_.GetShortWay() / stations_.GetStep()));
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
    krTurnChecks checks(last_);
    for (size_t i = 0; i < last_; ++i) {
      if (!stations_.IsWayChecked(i)) continue;
      checks[i] = std::bind_front(&EvenPath::CanTurn, this, std::cref(lattice), i);
      std::erase_if(choices_[isClosed_ ? (i + 1) % last_ : i + 1],
                    [&](const krDirectionChoice& choice) { return !CanArrive(lattice, i, choice.cell); });
    }
    return FindCheapestWay(lattice, choices_, costs, isClosed_, checks);
  }

  // Takes the lattice's steps out of the path, as far as it stays free.
  void Smooth() {
    constexpr int kRounds = 12;
    for (int round = 0; round < kRounds; ++round) {
      for (size_t i = 0; i <= last_; ++i) {
        if (stations_[i].fixed || (!isClosed_ && (i == 0 || i == last_))) continue;
        const Point& last = path_[i == 0 ? last_ - 1 : i - 1];
        const Point& next = path_[i == last_ ? 1 : i + 1];
        const Point smoothed = (last + path_[i] * 2 + next).Normalized();
        if (stations_.IsFree(stations_[i], smoothed)) path_[i] = smoothed;
      }
      if (isClosed_) path_[0] = path_[last_];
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
      const double place = stations_.GetPlace(*position);
      const size_t i = std::min(static_cast<size_t>(std::max(0.0, place)), last_ - 1);
      const double share = std::min(1.0, place - static_cast<double>(i));
      if (stations_[i].isKept && stations_[i + 1].isKept) continue;
      const Point direction = ToPart(path_[i] * (1 - share) + path_[i + 1] * share).Normalized();
      const krStation& nearest = stations_[share < 0.5 ? i : i + 1];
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
  krStations stations_;
  double wayBack_;
  bool hasLeapt_ = false;  // a way was turned down for that
  size_t last_ = 0;        // station
  double turnWeight_ = 0;
  krDirectionChoices choices_;
  std::vector<std::vector<Moved>> moved_;  // of the choices, in their order
  std::vector<Point> path_;                // in the rotator's frame
};

}  // namespace

bool TurnEvenly(krCutMaps& maps, const krEvenWish& wish, krCut& cut, bool isClosed, krEvenTurns& turns) {
  return turns.isFound = EvenPath(maps, wish, cut, isClosed, turns).Run();
}

}  // namespace RotConfSpace
