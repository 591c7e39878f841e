#include "toolpathstrategies/multiblade/tilting/turnevenly.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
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
constexpr double kTargetWeight = 0.25;  // against that of the lead
constexpr double kLimitWeight = 100;    // of what lies outside the limits, against turns
constexpr float kBlocked = std::numeric_limits<float>::infinity();

krAnglePair ToAngles(const Point& d) {
  return {std::atan2(d.y, d.x), mathdef::SafeAcos(d.z, 1e-9)};
}

// Directions spread evenly over the sphere: a spiral from pole to pole that goes on by the golden angle.
class Lattice {
 public:
  // In arrays of their own: that's what makes loops over them fast.
  struct Neighbours {
    std::vector<uint16_t> cells;
    std::vector<float> squaredTurns;
  };

  // The spacing is about that between neighbours.
  Lattice(int count, double spacing, double largestTurn)
      : spacing_(spacing), neighbours_(static_cast<size_t>(count)) {
    const double turn = kPi * (3 - std::sqrt(5.0));
    for (int i = 0; i < count; ++i) {
      const double z = 1 - (2 * i + 1.0) / count, r = std::sqrt(1 - z * z);
      directions_.emplace_back(r * std::cos(i * turn), r * std::sin(i * turn), z);
    }
    for (size_t i = 0; i < directions_.size(); ++i) {
      angles_.push_back(ToAngles(directions_[i]));
      VisitNear(directions_[i], largestTurn, [&](uint16_t cell, double cosine) {
        neighbours_[i].cells.push_back(cell);
        neighbours_[i].squaredTurns.push_back(static_cast<float>(2 - 2 * cosine));
      });
    }
  }

  size_t GetCount() const { return directions_.size(); }
  double GetSpacing() const { return spacing_; }
  const Point& GetDirection(size_t cell) const { return directions_[cell]; }
  const krAnglePair& GetAngles(size_t cell) const { return angles_[cell]; }
  // With the cell itself.
  const Neighbours& GetNeighbours(size_t cell) const { return neighbours_[cell]; }

  // Calls visit(cell, cosine of the angle between) in ascending order.
  template <class Visit>
  void VisitNear(const Point& direction, double angle, const Visit& visit) const {
    const double nearest = std::cos(angle), reach = 2 * std::sin(angle / 2);
    const auto getCell = [&](double z) {
      return std::clamp((1 - z) / 2 * static_cast<double>(GetCount()), 0.0, static_cast<double>(GetCount()));
    };
    const auto end = static_cast<size_t>(std::ceil(getCell(direction.z - reach)));
    for (auto cell = static_cast<size_t>(getCell(direction.z + reach)); cell < end; ++cell) {
      const double cosine = direction.Dot(directions_[cell]);
      if (cosine >= nearest) visit(static_cast<uint16_t>(cell), cosine);
    }
  }

 private:
  double spacing_;
  std::vector<Point> directions_;
  std::vector<krAnglePair> angles_;
  std::vector<Neighbours> neighbours_;
};

// Some 4 and 2 degrees apart. The coarse one finds the way, the fine one follows it through narrow places.
constexpr double kCoarse = 4 * kDegToRad, kFine = 2 * kDegToRad;
const Lattice& GetCoarseLattice() {
  static const Lattice lattice(3000, kCoarse, kLargestTurn + kCoarse / 2);
  return lattice;
}
const Lattice& GetFineLattice() {
  static const Lattice lattice(12000, kFine, kLargestTurn);
  return lattice;
}

// A place on the cut, in the rotator's frame.
struct Station {
  Point cut, hub, target, current;
  double lead = 0;
  bool hasLead = false, hasTarget = false, isLimited = true;
  std::optional<collMap::krSweepPolySet> map{};  // of the samples there
  std::optional<Point> fixed{};
};

// A direction that the tool may have at a station.
struct Candidate {
  uint16_t cell;
  float cost;
};
using Candidates = std::vector<std::vector<Candidate>>;

class EvenPath {
 public:
  EvenPath(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
           krEvenTurns& turns)
      : tilter_(tilter),
        params_(tilter.GetParams()),
        cut_(cut),
        infos_(infos),
        isClosed_(isClosed),
        turns_(turns) {
    const double margin = 2 * params_.mapCreator->GetSectorTable().GetStep();
    leastLead_ = std::sin(std::max(-kPi / 2, params_.minLeadAngle));
    mostLead_ = std::sin(std::min(kPi / 2, params_.maxLeadAngle));
    lowestLead_ = std::sin(std::max(-kPi / 2, params_.minLeadAngle - margin - turns.leadSlack));
    highestLead_ = std::sin(std::min(kPi / 2, params_.maxLeadAngle + margin + turns.leadSlack));
  }

  bool Run() {
    const double length = cut_.GetLength();
    if (!(length > 0)) return false;
    for (int& steps = turns_.steps; steps <= kMostSteps; steps *= 2) {
      count_ = std::max<size_t>(2, static_cast<size_t>(std::ceil(length * steps / tilter_.GetShortWay())));
      step_ = length / static_cast<double>(count_);
      turnWeight_ = std::pow(kWayBack * params_.impellerSize / step_, 2);
      MakeStations();
      if (!FindPath()) continue;
      Smooth();
      Apply();
      return true;
    }
    return false;
  }

 private:
  Point ToFrame(const Point& direction) const { return tilter_.GetFrame().Rotate(direction); }
  Point ToPart(const Point& d) const {
    const collMap::krVirtualRotator& frame = tilter_.GetFrame();
    return frame.GetZeroDegreeVector() * d.x + frame.Get90DegreeVector() * d.y + frame.GetAxis() * d.z;
  }

  void MakeStations() {
    stations_.assign(count_ + 1, {});
    auto next = std::next(cut_.begin());
    for (size_t i = 0; i <= count_; ++i) {
      const double height = step_ * static_cast<double>(i);
      while ((*next)->GetHeight() < height && std::next(next) != cut_.end()) ++next;
      stations_[i] = MakeStation(*std::prev(next), *next, height);
    }
    for (const auto& position : cut_) {
      const krPositionTiltInfo& info = infos_[position];
      const auto i = static_cast<size_t>(std::lround(position->GetHeight() / step_));
      const auto mark = [&](Station& station) {
        if (info.keepDirection) {
          station.fixed = ToFrame(position->GetToolDir());
        } else if (info.hasMap) {
          collMap::krSweepPolySet common = station.map ? Intersect(*station.map, info.rawMap) : info.rawMap;
          if (!common.IsEmpty()) station.map = std::move(common);
        }
      };
      mark(stations_[i]);
      if (isClosed_ && i == 0) mark(stations_[count_]);
      if (isClosed_ && i == count_) mark(stations_[0]);
    }
    ReleaseBesideFixedOnes(stations_.begin(), stations_.end());
    ReleaseBesideFixedOnes(stations_.rbegin(), stations_.rend());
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
      station.target = mix(DirectionFromAngles(tilter_.GetFrame(), infoA.target),
                           DirectionFromAngles(tilter_.GetFrame(), infoB.target));
    }
    station.hasLead = infoA.leadTiltGiven && infoB.leadTiltGiven;
    station.lead = std::sin(std::lerp(infoA.prescribedLead, infoB.prescribedLead, share));
    station.isLimited = !a->IsNonCutting() && !b->IsNonCutting();
    return station;
  }

  bool IsWithinLimits(const Station& station, const Point& d, double slack) const {
    if (d.Dot(station.hub) < -slack) return false;
    const double lead = d.Dot(station.cut);
    return !station.isLimited || (lead >= lowestLead_ - slack && lead <= highestLead_ + slack);
  }
  // Maps hold the limits, too.
  bool IsFree(const Station& station, const Point& d) const {
    return station.map ? IsInside(*station.map, ToAngles(d), true) : IsWithinLimits(station, d, 0);
  }
  // The direction of a cell, or a free one near it: gaps may be narrower than the lattice.
  std::optional<Point> FindFree(const Station& station, const Lattice& lattice, size_t cell) const {
    const Point& d = lattice.GetDirection(cell);
    const double reach = lattice.GetSpacing() / 2;
    if (!station.map) return IsWithinLimits(station, d, reach) ? std::optional(d) : std::nullopt;
    const krAnglePair& angles = lattice.GetAngles(cell);
    if (IsInside(*station.map, angles, true)) return d;
    const double farthest = std::min(kPi, reach / std::max(1e-3, std::sin(angles.y)));
    const collMap::krNearestPoint none{angles, farthest * farthest};
    const auto nearest = FindNearestPoint(*station.map, angles, collMap::krXAxis::Angle, none);
    if (nearest.squaredDistance >= none.squaredDistance) return {};
    const double across = std::sin(nearest.point.y);
    const Point found(across * std::cos(nearest.point.x), across * std::sin(nearest.point.x),
                      std::cos(nearest.point.y));
    return found.Dot(d) >= std::cos(reach) ? std::optional(found) : std::nullopt;
  }

  void AddCandidate(const Station& station, const Point& d, uint16_t cell,
                    std::vector<Candidate>& candidates) const {
    const double lead = station.hasLead ? d.Dot(station.cut) - station.lead : 0;
    const double away = station.hasTarget ? (d - station.target).SquaredLength() : 0;
    double cost = lead * lead + (station.hasLead ? kTargetWeight : 1) * away;
    if (turns_.leadSlack > 0 && station.isLimited) {
      const double along = d.Dot(station.cut);
      const double outside = std::max({0.0, leastLead_ - along, along - mostLead_});
      cost += kLimitWeight * turnWeight_ * outside * outside;
    }
    candidates.push_back({cell, static_cast<float>(cost)});
  }

  bool FindPath() {
    const Lattice &coarse = GetCoarseLattice(), &fine = GetFineLattice();
    Candidates candidates(count_ + 1);
    const auto collect = [&](const Lattice& lattice, size_t i, const Point& middle, double reach) {
      const Station& station = stations_[i];
      candidates[i].clear();
      candidates[i].reserve(
          static_cast<size_t>((1 - std::cos(reach)) / 2 * static_cast<double>(lattice.GetCount())));
      const auto add = [&](uint16_t cell, double) {
        if (station.fixed || FindFree(station, lattice, cell))
          AddCandidate(station, lattice.GetDirection(cell), cell, candidates[i]);
      };
      if (station.fixed) {
        lattice.VisitNear(*station.fixed, lattice.GetSpacing(), add);
      } else {
        lattice.VisitNear(middle, reach, add);
      }
    };
    const auto refine = [&](const auto& getMiddle, double reach) {
      for (size_t i = 0; i <= count_; ++i) collect(fine, i, getMiddle(i), reach);
      const std::vector<uint16_t> way = FindWay(fine, candidates);
      path_.clear();
      for (size_t i = 0; i < way.size(); ++i) {
        const Station& station = stations_[isClosed_ ? i % count_ : i];  // whose candidates were taken
        path_.push_back(station.fixed ? *station.fixed : *FindFree(station, fine, way[i]));
      }
      return !way.empty();
    };
    if (turns_.isFound && refine([&](size_t i) { return stations_[i].current; }, 2 * kCoarse)) return true;
    for (size_t i = 0; i <= count_; ++i) collect(coarse, i, stations_[i].hub, kPi / 2 + kCoarse);
    const std::vector<uint16_t> way = FindWay(coarse, candidates);
    if (way.empty()) return false;
    const auto getMiddle = [&](size_t i) { return coarse.GetDirection(way[i]); };
    return refine(getMiddle, 3 * kCoarse) || refine(getMiddle, 8 * kCoarse);
  }

  std::vector<uint16_t> FindWay(const Lattice& lattice, const Candidates& candidates) const {
    if (!isClosed_) return FindWay(lattice, candidates, 0, count_ + 1, {});
    // Far from its ends, a way of more than one round doesn't depend on them.
    constexpr size_t kLongestOverlap = 80;
    const size_t overlap = std::min(count_, kLongestOverlap);
    const std::vector<uint16_t> around = FindWay(lattice, candidates, 0, count_ + overlap + 1, {});
    if (around.empty()) return {};
    size_t start = overlap / 2;
    while (start <= overlap && around[start] != around[start + count_]) ++start;
    std::vector<uint16_t> round;
    if (start <= overlap) {
      round.assign(around.begin() + static_cast<std::ptrdiff_t>(start), around.end());
    } else {
      start = overlap / 2;
      round = FindWay(lattice, candidates, start, count_ + 1, around[start]);
      if (round.empty()) return {};
    }
    std::vector<uint16_t> way(count_ + 1);
    for (size_t i = 0; i < count_; ++i) way[(start + i) % count_] = round[i];
    way[count_] = way[0];
    return way;
  }

  // The cheapest one from station to station, round the end of a closed cut. Both ends may be given.
  std::vector<uint16_t> FindWay(const Lattice& lattice, const Candidates& candidates, size_t first,
                                size_t length, std::optional<uint16_t> end) const {
    const auto weight = static_cast<float>(turnWeight_);
    // Where the tool has to turn faster, it's to do so evenly.
    const double share = step_ / tilter_.GetShortWay();
    const auto sharp = static_cast<float>(std::pow(kLargestTurn * share, 2)), sharpWeight = 100 * weight;
    const auto get = [&](size_t i) -> const std::vector<Candidate>& {
      return candidates[(first + i) % (isClosed_ ? count_ : count_ + 1)];
    };
    // Of the cheapest ways to the candidates of a station; and to all cells, for one station.
    std::vector<std::vector<float>> sums(length);
    std::vector<float> known(lattice.GetCount(), kBlocked);
    const auto spread = [&](size_t i) {
      for (size_t k = 0; k < sums[i].size(); ++k) known[get(i)[k].cell] = sums[i][k];
    };
    const auto clear = [&](size_t i) {
      for (const Candidate& candidate : get(i)) known[candidate.cell] = kBlocked;
    };
    const auto getSum = [&](const Lattice::Neighbours& neighbours, size_t k) {
      const float squaredTurn = neighbours.squaredTurns[k], excess = squaredTurn - sharp;
      return known[neighbours.cells[k]] + weight * squaredTurn + sharpWeight * (excess > 0 ? excess : 0);
    };
    const auto findLeastSum = [&](const Lattice::Neighbours& neighbours) {
      float least = kBlocked;
#pragma omp simd reduction(min : least)
      for (size_t k = 0; k < neighbours.cells.size(); ++k) {
        const float sum = getSum(neighbours, k);
        least = sum < least ? sum : least;
      }
      return least;
    };

    for (const auto& [cell, cost] : get(0)) sums[0].push_back(!end || *end == cell ? cost : kBlocked);
    for (size_t i = 1; i < length; ++i) {
      spread(i - 1);
      sums[i].reserve(get(i).size());
      for (const auto& [cell, cost] : get(i))
        sums[i].push_back(findLeastSum(lattice.GetNeighbours(cell)) + cost);
      if (sums[i].empty() || std::ranges::min(sums[i]) == kBlocked) return {};
      clear(i - 1);
    }
    std::vector<uint16_t> way(length);
    const auto last = std::ranges::min_element(sums.back()) - sums.back().begin();
    way.back() = end ? *end : get(length - 1)[static_cast<size_t>(last)].cell;
    for (size_t i = length - 1; i > 0; --i) {
      spread(i - 1);
      const Lattice::Neighbours& neighbours = lattice.GetNeighbours(way[i]);
      float least = kBlocked;
      for (size_t k = 0; k < neighbours.cells.size(); ++k) {
        const float sum = getSum(neighbours, k);
        if (sum >= least) continue;
        least = sum;
        way[i - 1] = neighbours.cells[k];
      }
      if (least == kBlocked) return {};
      clear(i - 1);
    }
    return way;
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

  void Apply() {
    for (const auto& position : cut_) {
      if (infos_[position].keepDirection) continue;
      const double place = position->GetHeight() / step_;
      const size_t i = std::min(static_cast<size_t>(std::max(0.0, place)), count_ - 1);
      const double share = std::min(1.0, place - static_cast<double>(i));
      position->SetToolDir(ToPart(path_[i] * (1 - share) + path_[i + 1] * share).Normalized());
      krToolPositionCreator::UpdateToolDirReverse(*position);
    }
  }

  const krNewTilter& tilter_;
  const krNewTilterParams& params_;
  krCut& cut_;
  krPositionTiltInfos& infos_;
  bool isClosed_;
  krEvenTurns& turns_;
  double leastLead_, mostLead_, lowestLead_, highestLead_;  // as sines: as asked for, and what may be
  size_t count_ = 0;
  double step_ = 0, turnWeight_ = 0;
  std::vector<Station> stations_;
  std::vector<Point> path_;  // in the rotator's frame
};

}  // namespace

bool TurnEvenly(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
                krEvenTurns& turns) {
  return turns.isFound = EvenPath(tilter, cut, infos, isClosed, turns).Run();
}

}  // namespace RotConfSpace
