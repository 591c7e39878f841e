#include "toolpathstrategies/multiblade/tilting/cheapestway.h"

#include <limits>
#include <optional>
#include <utility>

#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

constexpr float kBlocked = std::numeric_limits<float>::infinity();
constexpr uint32_t kUnknown = std::numeric_limits<uint32_t>::max();

// Goes from place to place, and keeps the costs of the cheapest ways to all choices there.
class WaySearch {
 public:
  using Choices = std::vector<krDirectionChoice>;

  // Of the choices so many count: behind them the first ones come again.
  WaySearch(const krDirectionLattice& lattice, const krDirectionChoices& choices, size_t count,
            const krTurnCosts& costs, const krCanTurn& canTurn)
      : lattice_(lattice),
        choices_(choices),
        count_(count),
        costs_(costs),
        canTurn_(canTurn),
        rise_(costs.sharp > 0 ? 10 / costs.sharp : 0),
        turnCostsAt_(lattice.GetCount(), kUnknown) {}

  // Both ends may be given.
  std::vector<uint16_t> Run(size_t first, size_t length, std::optional<uint16_t> end = {}) {
    first_ = first;
    known_.assign(lattice_.GetCount(), kBlocked);
    sums_.assign(length, {});
    for (const auto& [cell, cost] : GetChoices(0)) sums_[0].push_back(!end || *end == cell ? cost : kBlocked);
    for (size_t i = 1; i < length; ++i) {
      if (!GoOn(i)) return {};
    }
    const auto last = std::ranges::min_element(sums_.back()) - sums_.back().begin();
    return GoBack(end ? *end : GetChoices(length - 1)[static_cast<size_t>(last)].cell);
  }

 private:
  const Choices& GetChoices(size_t i) const { return choices_[(first_ + i) % count_]; }

  bool GoOn(size_t i) {
    Spread(i - 1);
    std::vector<float>& sums = sums_[i];
    sums.reserve(GetChoices(i).size());
    for (const auto& [cell, cost] : GetChoices(i))
      sums.push_back((canTurn_ ? FindOrigin(i, cell).sum : FindLeastSum(cell)) + cost);
    Clear(i - 1);
    return !sums.empty() && std::ranges::min(sums) != kBlocked;
  }

  std::vector<uint16_t> GoBack(uint16_t end) {
    std::vector<uint16_t> way(sums_.size());
    way.back() = end;
    for (size_t i = way.size() - 1; i > 0; --i) {
      Spread(i - 1);
      const Origin origin = FindOrigin(i, way[i]);
      if (origin.sum == kBlocked) return {};
      way[i - 1] = origin.cell;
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
  Origin FindOrigin(size_t i, uint16_t cell) {
    const std::vector<uint16_t>& cells = lattice_.GetNeighbours(cell).cells;
    const float* turnCosts = GetTurnCosts(cell);
    const auto canTurn = [&](const Origin& origin) {
      return !canTurn_ || canTurn_((first_ + i - 1) % count_, origin.cell, cell);
    };
    Origin best{kBlocked, 0};
    for (size_t k = 0; k < cells.size() && leastKnown_ + turnCosts[k] <= best.sum; ++k) {
      const Origin origin{known_[cells[k]] + turnCosts[k], cells[k]};
      if (origin < best) best = origin;
    }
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
    leastKnown_ = kBlocked;
    for (size_t k = 0; k < choices.size(); ++k) {
      known_[choices[k].cell] = sums_[i][k];
      leastKnown_ = std::min(leastKnown_, sums_[i][k]);
    }
  }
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
    for (const float squaredTurn : lattice_.GetNeighbours(cell).squaredTurns) {
      const float sharp = std::max(0.0F, squaredTurn - costs_.sharp);
      turnCosts_.push_back(costs_.weight * (squaredTurn + 100 * sharp * (1 + rise_ * sharp)));
    }
  }

  // Far turns mostly cost more than they could save.
  float FindLeastSum(uint16_t cell) {
    const std::vector<uint16_t>& cells = lattice_.GetNeighbours(cell).cells;
    const float* turnCosts = GetTurnCosts(cell);
    const auto getSum = [&](size_t k) { return known_[cells[k]] + turnCosts[k]; };
    float least = kBlocked;
    size_t k = 0;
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
  const krCanTurn& canTurn_;
  float rise_;                            // of what sharp turns cost
  std::vector<std::vector<float>> sums_;  // by place and choice
  std::vector<float> known_;              // by cell
  float leastKnown_ = kBlocked;
  std::vector<float> turnCosts_;
  std::vector<uint32_t> turnCostsAt_;  // by cell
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
}

std::vector<uint16_t> FindCheapestWay(const krDirectionLattice& lattice, const krDirectionChoices& choices,
                                      const krTurnCosts& costs, bool isClosed, const krCanTurn& canTurn) {
  if (!isClosed) return WaySearch(lattice, choices, choices.size(), costs, canTurn).Run(0, choices.size());
  const size_t count = choices.size() - 1;
  WaySearch search(lattice, choices, count, costs, canTurn);
  // Far from its ends, a way of more than one round doesn't depend on them.
  constexpr size_t kLongestOverlap = 80;
  const size_t overlap = std::min(count, kLongestOverlap);
  std::vector<uint16_t> round = search.Run(0, count + overlap + 1);
  if (round.empty()) return {};
  size_t start = overlap / 2;
  while (start <= overlap && round[start] != round[start + count]) ++start;
  if (start <= overlap) {
    round.erase(round.begin(), round.begin() + static_cast<std::ptrdiff_t>(start));
  } else {
    start = overlap / 2;
    round = search.Run(start, count + 1, round[start]);
    if (round.empty()) return {};
  }
  std::vector<uint16_t> way(count + 1);
  for (size_t i = 0; i < count; ++i) way[(start + i) % count] = round[i];
  way[count] = way[0];
  return way;
}

}  // namespace RotConfSpace
