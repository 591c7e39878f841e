/*
 * Computes the value at an index directly, without a stored list, for two search orders. One walks
 * an even grid from its middle to both ends; the other halves the spacing level by level and can
 * also name the neighbours already visited.
 */
#include "meshtools/revolved/krsequence.h"

#include <bit>

namespace RotConfSpace {
namespace {

// The value's place as a fraction of the range.
struct Fraction {
  uint64_t numerator, denominator;
};

Fraction GetFraction(uint32_t index) {
  // Index + 1 splits into a power of two, the level, and the place within it. Indices 0 to 6 give
  // 1/2, 1/4, 3/4, 3/8, 5/8, 1/8, 7/8. The wider type keeps the sum from overflowing.
  const uint64_t level = std::bit_floor(uint64_t(index) + 1), inLevel = uint64_t(index) + 1 - level;
  const uint64_t numerator = inLevel % 2 == 1 ? level + inLevel : level - inLevel - 1;
  return {index == 0 ? 1 : numerator, 2 * level};
}

uint32_t GetCoarseToFineCount(double steps) {
  if (!(steps > 1.000000000001)) return 1;  // also for a range without a length
  // Fills whole levels: 5 steps round up to 8, which makes 7 values an eighth of the range apart.
  return static_cast<uint32_t>(std::exp2(std::ceil(std::log2(steps)))) - 1;
}

}  // namespace

krSequenceFromMiddleToBorders::krSequenceFromMiddleToBorders(double min, double max, double step,
                                                             bool lowerFirst)
    : krSequenceFromMiddleToBorders(min, max, static_cast<uint32_t>(std::ceil((max - min) / step)) + 1,
                                    lowerFirst) {}

double krSequenceFromMiddleToBorders::GetValue(uint32_t index) const {
  const uint32_t n = GetCount(), half = n / 2, pair = index / 2;
  // Also avoids dividing by n - 1 = 0 below.
  if (n == 1) return min_;
  // Even numbers of values have two in the middle.
  const bool isSecond = index % 2 == 1;
  uint32_t place;
  if (n % 2 == 0) {
    // Four values come in the order 2, 1, 3, 0, or 1, 2, 0, 3 with the lower first. Five come as
    // 2, 3, 1, 4, 0, or 2, 1, 3, 0, 4.
    place = isSecond != lowerFirst_ ? half - pair - 1 : half + pair;
  } else if (lowerFirst_) {
    place = isSecond ? half - pair - 1 : half + pair;
  } else {
    place = isSecond ? half + pair + 1 : half - pair;
  }
  return min_ + place * (max_ - min_) / (n - 1);
}

krSequenceCoarseToFineMiddleToBorders::krSequenceCoarseToFineMiddleToBorders(double min, double max,
                                                                             double step)
    : krSequence(GetCoarseToFineCount((max - min) / step)), min_(min), max_(max) {}

double krSequenceCoarseToFineMiddleToBorders::GetValue(uint32_t index) const {
  const auto [numerator, denominator] = GetFraction(index);
  return min_ + static_cast<double>(numerator) / static_cast<double>(denominator) * (max_ - min_);
}

krSequenceCoarseToFineMiddleToBorders::Neighbours
krSequenceCoarseToFineMiddleToBorders::GetValueWithNeighbours(uint32_t index) const {
  const auto [numerator, denominator] = GetFraction(index);
  const double value = GetValue(index), step = (max_ - min_) / static_cast<double>(denominator);
  Neighbours neighbours = {value, std::nullopt, std::nullopt};
  // The numerator is odd, so one step either way gives an even one, a fraction of an earlier
  // level: 5/8 lies between 1/2 and 3/4. From 1/8 a step down would reach the end.
  if (numerator != 1) neighbours.lower = value - step;
  if (numerator != denominator - 1) neighbours.upper = value + step;
  return neighbours;
}

}  // namespace RotConfSpace
