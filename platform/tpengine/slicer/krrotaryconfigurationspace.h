// Where a tool collides on a layer, told by rays.
//
// A ray runs along u at one v and holds the ends of its colliding intervals, in rising u. The ends of all
// rays are linked to the outlines of the colliding areas. With u to the right and v up, outlines run
// clockwise: up along the ends where an interval opens, down along those where one closes. On a periodic
// layer an interval may run on from the last position of a ray to the first.
#pragma once

#include <cstdint>
#include <list>

#include "misc/krautopointer.h"

namespace RotConfSpace {

class krRay;

// An end of a colliding interval. Positions never move, so that others may point to them.
class krPosition {
 public:
  krPosition(const krRay& onRay, double atU, bool opensInterval)
      : ray(&onRay), u(atU), opens(opensInterval) {}
  krPosition(const krPosition&) = delete;
  krPosition& operator=(const krPosition&) = delete;

  const krRay* ray;
  uint64_t witness = ~uint64_t{0};  // the number of what the tool touches here, all bits set if unknown
  double u;
  bool opens;  // the interval lies towards larger u

  // The same stretch of outline on the next ray (larger v) and on the previous one. Where there is none, the
  // outline turns back between the two rays, and goes on at a neighbour on this ray: across the free gap
  // beside this position, or across its colliding interval.
  const krPosition* above = nullptr;
  const krPosition* below = nullptr;
  bool turnsAcrossGapAbove = false;
  bool turnsAcrossGapBelow = false;

  double GetV() const;
  // The neighbour on the same ray; the last and the first position are neighbours.
  const krPosition& GetChainedPosition(bool towardsLargerU) const {
    return towardsLargerU ? *right_ : *left_;
  }

  // One step along the outline, clockwise, and one back.
  const krPosition& GetNext() const { return opens ? StepUp() : StepDown(); }
  const krPosition& GetPrevious() const { return opens ? StepDown() : StepUp(); }

 private:
  friend class krRay;
  const krPosition& StepUp() const {
    return above ? *above : GetChainedPosition(opens != turnsAcrossGapAbove);
  }
  const krPosition& StepDown() const {
    return below ? *below : GetChainedPosition(opens != turnsAcrossGapBelow);
  }

  krPosition* left_ = this;
  krPosition* right_ = this;
};

class krRay {
 public:
  explicit krRay(double v, bool isComplete = false) : v_(v), isComplete_(isComplete) {}
  krRay(const krRay&) = delete;  // its positions point to it
  krRay& operator=(const krRay&) = delete;

  double GetV() const { return v_; }
  // Whether the tool is free all along. Without positions it collides all along otherwise.
  bool IsCompleteRay() const { return isComplete_; }
  const std::list<krPosition>& GetPositions() const { return positions_; }
  std::list<krPosition>& GetPositions() { return positions_; }

  // Positions come in rising u, by turns opening and closing an interval.
  krPosition& AddPosition(double u, bool opens) {
    krPosition& added = positions_.emplace_back(*this, u, opens);
    krPosition& first = positions_.front();
    krPosition& last = *first.left_;  // the added one itself if it is the first
    last.right_ = &added;
    added.left_ = &last;
    added.right_ = &first;
    first.left_ = &added;
    return added;
  }

 private:
  double v_;
  bool isComplete_;
  std::list<krPosition> positions_;
};

inline double krPosition::GetV() const {
  return ray->GetV();
}

struct krRotaryConfigurationSpace {
  misc::krAutoPointer<std::list<krRay>> rays;  // in rising v
};

}  // namespace RotConfSpace
