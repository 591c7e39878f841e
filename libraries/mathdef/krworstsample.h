// Finds the sample that a curve fits worst while the curve changes piece by piece.
#pragma once

#include <bit>
#include <cstddef>
#include <vector>

namespace mathdef {

// Knows which sample deviates most, the first one on a tie: a tree in which each node holds the winner of its
// two children.
class krWorstSample {
 public:
  explicit krWorstSample(size_t count)
      : leafCount_(std::bit_ceil(count)), deviations_(leafCount_, -1), winners_(2 * leafCount_) {
    for (size_t i = 0; i < leafCount_; ++i) winners_[leafCount_ + i] = i;
    // Updates never come to nodes that stand above padding alone: they mustn't name a sample.
    for (size_t node = leafCount_ - 1; node > 0; --node) winners_[node] = winners_[2 * node];
  }
  size_t GetWorst() const { return winners_[1]; }
  double GetWorstDeviation() const { return deviations_[GetWorst()]; }

  // Measures the samples [from, to) anew.
  template <class Measure>
  void Update(size_t from, size_t to, Measure measure) {
    if (from >= to) return;
    for (size_t i = from; i < to; ++i) deviations_[i] = measure(i);
    size_t first = leafCount_ + from, last = leafCount_ + to - 1;
    while (first > 1) {
      first /= 2, last /= 2;
      for (size_t node = first; node <= last; ++node) {
        const size_t a = winners_[2 * node], b = winners_[2 * node + 1];
        winners_[node] = deviations_[b] > deviations_[a] * (1 + kRounding) ? b : a;
      }
    }
  }

 private:
  static constexpr double kRounding = 1e-9;

  size_t leafCount_;
  std::vector<double> deviations_;
  std::vector<size_t> winners_;
};

}  // namespace mathdef
