// Where a tool collides on a layer, told by rays.
//
// A ray runs along u at one v and holds the ends of its colliding intervals, in rising u. The ends of all
// rays are linked to the outlines of the colliding areas. With u to the right and v up, outlines run
// clockwise: up along the ends where an interval opens, down along those where one closes. On a periodic
// layer an interval may run on from the last position of a ray to the first.
//
// Between the outlines lie free areas. Flows run through them, upwards: one for each channel that is to be
// cleared, one for each stretch of wall that is to be finished.
#pragma once

#include <cstdint>
#include <list>
#include <map>

#include "mathdef/krlinearspline.h"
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

// A run of free intervals on successive rays, with the same outlines at both sides; or of rays that are free
// all along.
struct krArea {
  uint64_t id = 0;
  const krRay* firstRay = nullptr;
  const krRay* lastRay = nullptr;
  // The ends of colliding intervals to the left and to the right on the first ray. On the next rays they go
  // on by `above`. Missing on free rays.
  const krPosition* left = nullptr;
  const krPosition* right = nullptr;

  bool IsCompleteRay() const { return !left; }
  double GetStartT() const { return firstRay->GetV(); }
  double GetEndT() const { return lastRay->GetV(); }
  // Free rays never are.
  bool IsShort(double shortest) const { return !IsCompleteRay() && GetEndT() - GetStartT() < shortest; }
  const krRay& GetLastRay() const { return *lastRay; }
};

// The part of an area that belongs to one flow.
class krSelectedArea {
 public:
  explicit krSelectedArea(const krArea& area) : area_(&area) {}

  const krArea& GetArea() const { return *area_; }
  // Several flows may run through the area side by side; they are numbered from left to right.
  int GetSplitCount() const { return splitCount_; }
  int GetSplitIndex() const { return splitIndex_; }
  // Where the flow's part begins and ends at t: 0 is the area's left wall, 1 its right one.
  double GetSplitValueLeft(double t) const { return splitIndex_ == 0 ? 0 : left_.Evaluate(t); }
  double GetSplitValueRight(double t) const {
    return splitIndex_ + 1 == splitCount_ ? 1 : right_.Evaluate(t);
  }

  using Border = mathdef::krLinearSpline<double, double>;
  void SetSplit(int index, int count, const Border& left, const Border& right) {
    splitIndex_ = index, splitCount_ = count;
    left_ = left, right_ = right;
  }
  // The flow gets the whole area.
  void ResetSplit() { SetSplit(0, 1, {}, {}); }

 private:
  const krArea* area_;
  int splitIndex_ = 0, splitCount_ = 1;
  Border left_, right_;
};

class krFlow {
 public:
  enum class Kind { Roughing, FinishingLeft, FinishingRight };
  explicit krFlow(Kind kind) : kind_(kind) {}

  bool IsRoughing() const { return kind_ == Kind::Roughing; }
  // The flow follows a wall with its areas to the right, so it's the left wall that is finished.
  bool IsFinishingLeft() const { return kind_ == Kind::FinishingLeft; }

  // By their lower t.
  const std::map<double, krSelectedArea>& GetSelectedAreas() const { return selectedAreas_; }
  std::map<double, krSelectedArea>& GetSelectedAreas() { return selectedAreas_; }

  // Where the outline of the colliding area goes on counter-clockwise: from the upper end of a left wall, and
  // from the lower end of a right one. Missing where the rays end.
  const krFlow* GetFinishingLinkUp() const { return linkUp_; }
  const krFlow* GetFinishingLinkDown() const { return linkDown_; }
  void SetFinishingLinkUp(const krFlow* flow) { linkUp_ = flow; }
  void SetFinishingLinkDown(const krFlow* flow) { linkDown_ = flow; }

 private:
  Kind kind_;
  std::map<double, krSelectedArea> selectedAreas_;
  const krFlow* linkUp_ = nullptr;
  const krFlow* linkDown_ = nullptr;
};

// Copies share all that they hold.
struct krRotaryConfigurationSpace {
  misc::krAutoPointer<std::list<krRay>> rays;  // in rising v
  misc::krAutoPointer<std::list<krArea>> areas;
  misc::krAutoPointer<std::list<krFlow>> flows;

  // Empty before flows were made.
  const std::list<krFlow>& GetFlows() const {
    static const std::list<krFlow> none;
    return flows ? *flows : none;
  }
};

}  // namespace RotConfSpace
