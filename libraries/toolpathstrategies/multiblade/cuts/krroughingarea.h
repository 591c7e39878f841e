// The channels between blades, as they are cleared: slices along both walls, between which others are made.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <tuple>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krslice.h"

namespace RotConfSpace {

// The slices for one direction of travel, by their place across the channel: from 0 at its left wall, seen
// from outside with the trailing edge below, to 1 at its right wall. Copies share their slices.
class krDirRoughingArea : public std::map<double, std::shared_ptr<krSlice>> {
 public:
  std::shared_ptr<krDirRoughingArea> Clone() const;
  // A copy in which every slice runs the other way.
  std::shared_ptr<krDirRoughingArea> Reverse() const;
  // Takes out cuts without positions, then slices without cuts.
  void Filter();
  void SetHeights();
  bool IsIncomplete() const;  // one of its slices is

  // Changes a slice made for this place across the channel, or gives nothing to leave it out. May be empty.
  std::function<std::shared_ptr<krSlice>(std::shared_ptr<krSlice>, double)> sliceFunction;
  // How much higher the tool has to stand here. May be empty.
  std::function<double(const krToolPosition&)> positionFunction;
  // What it was before it was tilted, when nothing was torn. May be empty.
  std::shared_ptr<const krDirRoughingArea> untilted;
  double angularSpan = 0;  // the widest angle between the first and the last slice
};

class krRoughingArea {
 public:
  std::shared_ptr<krRoughingArea> Clone() const;
  // Takes out what is empty, also a direction without slices.
  void Filter();
  void SetHeights();

  // Like those of a blade: the first two of the wall at the left, the last two of the wall at the right.
  const std::vector<double>& GetSysPtTVals() const { return sysPtTVals_; }
  void SetSysPtTVals(const std::vector<double>& ts) { sysPtTVals_ = ts; }

  // One for each direction of travel; either may be empty.
  std::shared_ptr<krDirRoughingArea> first, second;
  // The first one, or the other where that is empty.
  const krDirRoughingArea& GetDirection() const { return first ? *first : *second; }

  // The free areas that the channel runs through, by their lower t. Channels that share one are numbered from
  // left to right.
  struct FreeArea {
    uint64_t id = 0;
    double startT = 0, endT = 0;
    int splitIndex = 0, splitCount = 1;
  };
  std::map<double, FreeArea> freeAreas;

  // Channels of one kind are alike: turned back about the part by these angles, they lie at one place.
  std::optional<int> kind;
  double turn = 0;
  // Equal for cuts in alike channels that run at one place across them, in one direction. Only where the
  // channel has a kind.
  using CutKind = std::tuple<int, bool, int64_t>;
  CutKind GetCutKind(bool isSecond, double place) const;

  // Known once the widths were measured: how many cuts the channel needs, how wide it is at most, and the
  // distance of final cuts as a part of that width.
  std::optional<uint32_t> cutCount;
  std::optional<double> maxWidth;
  std::optional<double> finalCutStep;
  // How far cuts lie apart, as a part of the width.
  double GetCutStep() const { return 1.0 / std::max(1u, cutCount.value_or(2) - 1); }

 private:
  std::vector<double> sysPtTVals_;
};

class krRoughingAreas : public std::list<std::shared_ptr<krRoughingArea>> {
 public:
  krRoughingAreas Clone() const;
  void Filter();  // also takes out areas without any slice
  void SetHeights();
};

}  // namespace RotConfSpace
