/*
 * Finds the cheapest sequence of directions, one for each place, by dynamic programming over a
 * lattice of directions. The lattice keeps the neighbours of its cells twice: singly by rising
 * turn, and in runs of eight for vector code. WaySearch spreads the sums of one place over an
 * array by cell, looks up neighbours there for the choices of the next place, and clears the array
 * again. It stores no origins, so the way is recovered by repeating these lookups backwards.
 */
#include "toolpathstrategies/multiblade/tilting/cheapestway.h"

#include <limits>
#include <map>
#include <optional>
#include <span>
#include <utility>

#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

constexpr float kBlocked = std::numeric_limits<float>::infinity();
constexpr uint32_t kUnknown = std::numeric_limits<uint32_t>::max();
constexpr size_t kRun = krDirectionLattice::kRun;

// Numbers that the processor takes at once.
using Four = float __attribute__((vector_size(4 * sizeof(float))));
static_assert(kRun == 8);
Four Load(const float* first) {
  return Four{first[0], first[1], first[2], first[3]};
}
Four Min(Four a, Four b) {
  return a < b ? a : b;
}

// Goes from place to place, and keeps the costs of the cheapest ways to all choices there.
class WaySearch {
 public:
  using Choices = std::vector<krDirectionChoice>;

  // Of the choices so many count: behind them the first ones come again.
  WaySearch(const krDirectionLattice& lattice, const krDirectionChoices& choices, size_t count,
            const krTurnCosts& costs, const krTurnChecks& checks)
      : lattice_(lattice),
        choices_(choices),
        count_(count),
        costs_(costs),
        checks_(checks),
        rise_(costs.sharp > 0 ? 10 / costs.sharp : 0),
        turnCostsAt_(lattice.GetCount(), kUnknown),
        runCostsAt_(lattice.GetCount() / kRun + 1, kUnknown) {}

  // Both ends may be given.
  krDirectionWay Run(size_t first, size_t length, std::optional<uint16_t> end = {}) {
    first_ = first;
    // Runs of neighbours may start up to 7 cells before the lattice and end up to 7 behind it. The
    // padding stays blocked, so it never wins a minimum. known_ is set after the assignment, which
    // may move the memory.
    room_.assign(lattice_.GetCount() + 3 * kRun, kBlocked);
    known_ = &room_[kRun];
    sums_.assign(length, {});
    // With a given end, only that cell is open at the first place, and GoBack starts from the same
    // cell at the last one.
    for (const auto& [cell, cost] : GetChoices(0)) sums_[0].push_back(!end || *end == cell ? cost : kBlocked);
    for (size_t i = 1; i < length; ++i) {
      if (!GoOn(i)) return {};
    }
    const auto last = std::ranges::min_element(sums_.back()) - sums_.back().begin();
    return GoBack(end ? *end : GetChoices(length - 1)[static_cast<size_t>(last)].cell);
  }

 private:
  const Choices& GetChoices(size_t i) const { return choices_[(first_ + i) % count_]; }
  // Of the turns that lead there; may be missing.
  const krCanTurn* GetCheck(size_t i) const {
    const size_t place = (first_ + i - 1) % count_;
    return place < checks_.size() && checks_[place] ? &checks_[place] : nullptr;
  }

  // Fills sums_[i] from sums_[i - 1], and returns false if no choice can be reached. Cells 16, 19,
  // 23 and 40 make one group of run 2, served at once, and a single lookup for 40. Choices in
  // another order than by cell give the same sums, but in more groups.
  bool GoOn(size_t i) {
    Spread(i - 1);
    std::vector<float>& sums = sums_[i];
    const Choices& choices = GetChoices(i);
    sums.resize(choices.size());
    const krCanTurn* canTurn = GetCheck(i);
    for (size_t first = 0, end = 0; first < choices.size(); first = end) {
      const size_t run = choices[first].cell / kRun;
      while (end < choices.size() && choices[end].cell / kRun == run) ++end;
      if (end - first == 1) {
        sums[first] = FindLeastSum(choices[first].cell);
        continue;
      }
      const Sums least = FindLeastSums(run);
      for (size_t k = first; k < end; ++k) sums[k] = least[choices[k].cell % kRun];
    }
    const float parted = GetPartedSum(i);
    float least = kBlocked;
    for (size_t k = 0; k < choices.size(); ++k) {
      // Up to here the sums ignore the check, so they are lower bounds: what is blocked stays
      // blocked, and only the rest needs the slower search.
      if (canTurn && sums[k] != kBlocked) sums[k] = FindOrigin(choices[k].cell, canTurn).sum;
      sums[k] = std::min(sums[k], parted) + choices[k].cost;
      least = std::min(least, sums[k]);
    }
    Clear(i - 1);
    return least != kBlocked;
  }

  // At a place that begins a part of the way.
  float GetPartedSum(size_t i) const {
    // There are i places before this one and sums_.size() - i from it on: with 10 places and a
    // shortest part of 3, i may be 3 to 7. leastKnown_ must belong to place i - 1, so Spread(i -
    // 1) has to come first.
    const bool mayPart = std::min(i, sums_.size() - i) >= costs_.shortestPart;
    return mayPart ? leastKnown_ + costs_.parting : kBlocked;
  }

  // Looks for origins with the same turn costs and checks as GoOn. The cost of the choice itself
  // is left out, as it is the same for all its origins. The way is empty if a given end can't be
  // reached.
  krDirectionWay GoBack(uint16_t end) {
    krDirectionWay way{std::vector<uint16_t>(sums_.size()), {}};
    std::vector<uint16_t>& cells = way.cells;
    cells.back() = end;
    for (size_t i = cells.size() - 1; i > 0; --i) {
      Spread(i - 1);
      Origin origin = FindOrigin(cells[i], GetCheck(i));
      if (const float parted = GetPartedSum(i); parted < origin.sum) {
        const auto least = std::ranges::min_element(sums_[i - 1]) - sums_[i - 1].begin();
        origin = {parted, GetChoices(i - 1)[static_cast<size_t>(least)].cell};
        way.partings.push_back(i - 1);
      }
      if (origin.sum == kBlocked) return {};
      cells[i - 1] = origin.cell;
      Clear(i - 1);
    }
    return way;
  }

  // From where the cheapest way comes to a cell.
  struct Origin {
    float sum;
    uint16_t cell;
    friend auto operator<=>(const Origin&, const Origin&) = default;
  };
  Origin FindOrigin(uint16_t cell, const krCanTurn* check) {
    const std::vector<uint16_t>& cells = lattice_.GetNeighbours(cell).cells;
    const float* turnCosts = GetTurnCosts(cell);
    const auto canTurn = [&](const Origin& origin) { return !check || (*check)(origin.cell, cell); };
    Origin best{kBlocked, 0};
    // Neighbours come by rising turn and so, unless the weight is negative, by rising cost. Once
    // the least sum of the place plus this turn exceeds the best, none behind can win. Equal sums
    // are still looked at, so that the lowest cell wins ties.
    for (size_t k = 0; k < cells.size() && leastKnown_ + turnCosts[k] <= best.sum; ++k) {
      const Origin origin{known_[cells[k]] + turnCosts[k], cells[k]};
      if (origin < best) best = origin;
    }
    // The check is asked about the cheapest origin first; the others are gathered and sorted only
    // if it refuses.
    if (best.sum == kBlocked || canTurn(best)) return best;
    origins_.clear();
    for (size_t k = 0; k < cells.size(); ++k) {
      if (known_[cells[k]] != kBlocked && cells[k] != best.cell)
        origins_.push_back({known_[cells[k]] + turnCosts[k], cells[k]});
    }
    std::sort(origins_.begin(), origins_.end());
    const auto found = std::ranges::find_if(origins_, canTurn);
    return found != origins_.end() ? *found : Origin{kBlocked, 0};
  }

  // Lays the sums of a place out over the whole lattice, where neighbours find them; and takes them away.
  void Spread(size_t i) {
    const Choices& choices = GetChoices(i);
    float least = kBlocked;
    for (size_t k = 0; k < choices.size(); ++k) {
      known_[choices[k].cell] = sums_[i][k];
      least = std::min(least, sums_[i][k]);
    }
    leastKnown_ = least;
  }
  // Resets just what Spread wrote. Otherwise sums of an older place would pass for ways from the
  // current one.
  void Clear(size_t i) {
    for (const krDirectionChoice& choice : GetChoices(i)) known_[choice.cell] = kBlocked;
  }

  // From each neighbour, valid up to the next call. They are the same at all places.
  const float* GetTurnCosts(uint16_t cell) {
    if (turnCostsAt_[cell] == kUnknown) AddTurnCosts(cell);
    return &turnCosts_[turnCostsAt_[cell]];
  }
  void AddTurnCosts(uint16_t cell) {
    turnCostsAt_[cell] = static_cast<uint32_t>(turnCosts_.size());
    const std::vector<float>& squaredTurns = lattice_.GetNeighbours(cell).squaredTurns;
    turnCosts_.resize(turnCosts_.size() + squaredTurns.size());
    GetCosts(squaredTurns, &turnCosts_[turnCostsAt_[cell]]);
  }
  void GetCosts(std::span<const float> squaredTurns, float* costs) const {
    // With weight 1 and limit 0.01, rise is 1000: a squared turn of 0.02 exceeds the limit by 0.01
    // and costs 0.02 + 100 * 0.01 * (1 + 10) = 11.02, while one of 0.005 costs 0.005.
    const float weight = costs_.weight, limit = costs_.sharp, rise = rise_;
#pragma omp simd
    for (size_t k = 0; k < squaredTurns.size(); ++k) {
      const float excess = squaredTurns[k] - limit, sharp = (excess + std::abs(excess)) / 2;
      const float cost = weight * (squaredTurns[k] + 100 * sharp * (1 + rise * sharp));
      // Infinite turns can give NaN here, as 0 * infinity does when rise is 0. The comparison is
      // false for NaN, so that becomes blocked, too.
      costs[k] = cost < kBlocked ? cost : kBlocked;
    }
  }

  using Sums = std::array<float, kRun>;
  // Lane k stands for the turn from cell first + k to cell run * kRun + k. For run 2 and
  // neighbours from 21 on, lane 3 adds the sum of cell 24 to the cost of turning from there to 19.
  Sums FindLeastSums(size_t run) {
    const auto& neighbours = lattice_.GetNeighbourRuns(run);
    if (runCostsAt_[run] == kUnknown) {
      runCostsAt_[run] = static_cast<uint32_t>(runCosts_.size());
      for (const auto& others : neighbours) GetCosts(others.squaredTurns, runCosts_.emplace_back().data());
    }
    const Sums* costs = &runCosts_[runCostsAt_[run]];
    Four low = Four{} + kBlocked, high = low;
    for (size_t i = 0; i < neighbours.size(); ++i) {
      const float* known = known_ + neighbours[i].first;
      low = Min(low, Load(known) + Load(&costs[i][0]));
      high = Min(high, Load(known + 4) + Load(&costs[i][4]));
    }
    return {low[0], low[1], low[2], low[3], high[0], high[1], high[2], high[3]};
  }

  // Far turns mostly cost more than they could save.
  float FindLeastSum(uint16_t cell) {
    const std::vector<uint16_t>& cells = lattice_.GetNeighbours(cell).cells;
    const float* turnCosts = GetTurnCosts(cell);
    const auto getSum = [&](size_t k) { return known_[cells[k]] + turnCosts[k]; };
    float least = kBlocked;
    size_t k = 0;
    // One test serves four neighbours: turnCosts[k] is the least of those left, so nothing better
    // can follow once it fails.
    for (; k + 4 <= cells.size(); k += 4) {
      if (leastKnown_ + turnCosts[k] >= least) return least;
      least = std::min(least,
                       std::min(std::min(getSum(k), getSum(k + 1)), std::min(getSum(k + 2), getSum(k + 3))));
    }
    for (; k < cells.size(); ++k) least = std::min(least, getSum(k));
    return least;
  }

  const krDirectionLattice& lattice_;
  const krDirectionChoices& choices_;
  size_t count_, first_ = 0;
  krTurnCosts costs_;
  const krTurnChecks& checks_;
  float rise_;                            // of what sharp turns cost
  std::vector<std::vector<float>> sums_;  // by place and choice
  std::vector<float> room_;               // for the following, and runs that reach beyond
  float* known_ = nullptr;                // by cell
  float leastKnown_ = kBlocked;
  std::vector<float> turnCosts_;
  std::vector<uint32_t> turnCostsAt_;  // by cell
  std::vector<Sums> runCosts_;
  std::vector<uint32_t> runCostsAt_;  // by run
  std::vector<Origin> origins_;
};

}  // namespace

krAnglePair ToAngles(const krToolPosition::Point& direction) {
  return {std::atan2(direction.y, direction.x), mathdef::SafeAcos(direction.z, 1e-9)};
}

krDirectionLattice::krDirectionLattice(int count, double spacing, double largestTurn)
    : spacing_(spacing), neighbours_(static_cast<size_t>(count)) {
  const double turn = mathdef::kPi * (3 - std::sqrt(5.0));
  for (int i = 0; i < count; ++i) {
    // The middles of strips of equal height, which have equal areas on a sphere: 4 cells lie at
    // 0.75, 0.25, -0.25 and -0.75. VisitNear inverts this formula to find cells by height, so both
    // have to change together.
    const double z = 1 - (2 * i + 1.0) / count, r = std::sqrt(1 - z * z);
    directions_.emplace_back(r * std::cos(i * turn), r * std::sin(i * turn), z);
  }
  for (size_t i = 0; i < directions_.size(); ++i) {
    angles_.push_back(ToAngles(directions_[i]));
    std::vector<std::pair<float, uint16_t>> turns;
    VisitNear(directions_[i], largestTurn, [&](uint16_t cell, double cosine) {
      turns.emplace_back(static_cast<float>(2 - 2 * cosine), cell);
    });
    std::ranges::sort(turns);
    for (const auto& [squaredTurn, cell] : turns) {
      neighbours_[i].cells.push_back(cell);
      neighbours_[i].squaredTurns.push_back(squaredTurn);
    }
  }
  FindNeighbourRuns();
}

// Groups turns by the neighbour minus the place in the run: in run 2, those between 16 and 21 and
// between 19 and 24 share the entry that starts at 21. Lanes without a neighbour stay infinite,
// also those behind the end of a short last run.
void krDirectionLattice::FindNeighbourRuns() {
  for (size_t first = 0; first < GetCount(); first += kRun) {
    std::map<int, NeighbourRun> runs;
    for (size_t k = 0; k < std::min(kRun, GetCount() - first); ++k) {
      const auto& [cells, squaredTurns] = neighbours_[first + k];
      for (size_t i = 0; i < cells.size(); ++i) {
        const int start = cells[i] - static_cast<int>(k);
        const auto [run, isNew] = runs.try_emplace(start, NeighbourRun{start, {}});
        if (isNew) run->second.squaredTurns.fill(kBlocked);
        run->second.squaredTurns[k] = squaredTurns[i];
      }
    }
    auto& all = neighbourRuns_.emplace_back();
    for (const auto& [start, run] : runs) all.push_back(run);
  }
}

krDirectionWay FindCheapestWay(const krDirectionLattice& lattice, const krDirectionChoices& choices,
                               const krTurnCosts& costs, bool isClosed, const krTurnChecks& checks) {
  if (!isClosed) return WaySearch(lattice, choices, choices.size(), costs, checks).Run(0, choices.size());
  const size_t count = choices.size() - 1;
  WaySearch search(lattice, choices, count, costs, checks);
  // Far from its ends, a way of more than one round doesn't depend on them.
  constexpr size_t kLongestOverlap = 80;
  const size_t overlap = std::min(count, kLongestOverlap);
  std::vector<uint16_t> round = search.Run(0, count + overlap + 1).cells;
  if (round.empty()) return {};
  // Entries start and start + count are the same place. With 200 places the way has 281 entries,
  // and start goes from 40 to 80. Where both cells agree, the stretch between them is a closed
  // round. Beginning at half the overlap keeps it away from the free ends.
  size_t start = overlap / 2;
  while (start <= overlap && round[start] != round[start + count]) ++start;
  if (start <= overlap) {
    round.erase(round.begin(), round.begin() + static_cast<std::ptrdiff_t>(start));
  } else {
    // Without such a place, the cell in the middle is fixed as both ends and one round is searched
    // anew, which may find no way.
    start = overlap / 2;
    round = search.Run(start, count + 1, round[start]).cells;
    if (round.empty()) return {};
  }
  std::vector<uint16_t> way(count + 1);
  // The round begins at place start: with 43 of 200, round[0] goes to way[43] and round[157] to
  // way[0].
  for (size_t i = 0; i < count; ++i) way[(start + i) % count] = round[i];
  way[count] = way[0];
  return {way, {}};
}

}  // namespace RotConfSpace
