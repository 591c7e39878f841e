// Orders in which a range of values is searched, so that good ones are found early.
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>

#include "platform/os/krexport.h"

namespace RotConfSpace {

class KR_EXPORT krSequence {
 public:
  explicit krSequence(uint32_t count) : count_(count) {}
  virtual ~krSequence() = default;

  uint32_t GetCount() const { return count_; }
  void SetCount(uint32_t count) { count_ = count; }
  // For indices below the count.
  virtual double GetValue(uint32_t index) const = 0;

 private:
  uint32_t count_;
};

// Even steps from end to end: the middle first, then by turns above and below it.
class KR_EXPORT krSequenceFromMiddleToBorders : public krSequence {
 public:
  krSequenceFromMiddleToBorders(double min, double max, uint32_t count, bool lowerFirst)
      : krSequence(count), min_(min), max_(max), lowerFirst_(lowerFirst) {}
  // Steps are no longer than the given one.
  krSequenceFromMiddleToBorders(double min, double max, double step, bool lowerFirst);

  double GetValue(uint32_t index) const override;

 private:
  double min_, max_;
  bool lowerFirst_;
};

// The middle, both quarters, the eighths between them and so on, each level from the middle outwards. The
// ends are not among them.
class KR_EXPORT krSequenceCoarseToFineMiddleToBorders : public krSequence {
 public:
  // The last level's values lie no further apart than the step, as far as it is shorter than half the range.
  krSequenceCoarseToFineMiddleToBorders(double min, double max, double step);

  double GetValue(uint32_t index) const override;
  // With the values of all levels up to its own that lie next to it; none where that is an end.
  struct Neighbours {
    double value;
    std::optional<double> lower, upper;
  };
  Neighbours GetValueWithNeighbours(uint32_t index) const;

 private:
  double min_, max_;
};

}  // namespace RotConfSpace
