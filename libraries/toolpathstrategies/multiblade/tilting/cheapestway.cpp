#include "toolpathstrategies/multiblade/tilting/cheapestway.h"

#include <limits>
#include <optional>

#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

constexpr float kBlocked = std::numeric_limits<float>::infinity();

// Goes from place to place, and keeps the costs of the cheapest ways to all choices there.
class WaySearch {
 public:
  using Neighbours = krDirectionLattice::Neighbours;
  using Choices = std::vector<krDirectionChoice>;

  // Of the choices so many count: behind them the first ones come again.
  WaySearch(const krDirectionLattice& lattice, const krDirectionChoices& choices, size_t count,
            const krTurnCosts& costs, const krCanTurn& canTurn)
      : lattice_(lattice),
        choices_(choices),
        count_(count),
        costs_(costs),
        canTurn_(canTurn),
        rise_(costs.sharp > 0 ? 10 / costs.sharp : 0) {}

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
      sums.push_back((canTurn_ ? FindOrigin(i, cell).sum : FindLeastSum(lattice_.GetNeighbours(cell))) +
                     cost);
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
  };
  Origin FindOrigin(size_t i, uint16_t cell) {
    const Neighbours& neighbours = lattice_.GetNeighbours(cell);
    origins_.resize(neighbours.cells.size());
    for (size_t k = 0; k < origins_.size(); ++k) origins_[k] = {GetSum(neighbours, k), neighbours.cells[k]};
    while (true) {
      Origin& best = *std::ranges::min_element(origins_, {}, &Origin::sum);
      if (best.sum == kBlocked || !canTurn_ || canTurn_((first_ + i - 1) % count_, best.cell, cell))
        return best;
      best.sum = kBlocked;
    }
  }

  // Lays the sums of a place out over the whole lattice, where neighbours find them; and takes them away.
  void Spread(size_t i) {
    for (size_t k = 0; k < sums_[i].size(); ++k) known_[GetChoices(i)[k].cell] = sums_[i][k];
  }
  void Clear(size_t i) {
    for (const krDirectionChoice& choice : GetChoices(i)) known_[choice.cell] = kBlocked;
  }

  float GetSum(const Neighbours& neighbours, size_t k) const {
    const float squaredTurn = neighbours.squaredTurns[k], excess = squaredTurn - costs_.sharp;
    const float sharp = excess > 0 ? excess : 0;
    return known_[neighbours.cells[k]] + costs_.weight * (squaredTurn + 100 * sharp * (1 + rise_ * sharp));
  }
  float FindLeastSum(const Neighbours& neighbours) const {
    float least = kBlocked;
#pragma omp simd reduction(min : least)
    for (size_t k = 0; k < neighbours.cells.size(); ++k) {
      const float sum = GetSum(neighbours, k);
      least = sum < least ? sum : least;
    }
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
    VisitNear(directions_[i], largestTurn, [&](uint16_t cell, double cosine) {
      neighbours_[i].cells.push_back(cell);
      neighbours_[i].squaredTurns.push_back(static_cast<float>(2 - 2 * cosine));
    });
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
