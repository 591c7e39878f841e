// Tells corresponding places of slices at different depths, by the parts of a blade that they run along.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krslice.h"

namespace RotConfSpace {

// A slice changes its section wherever it passes a system point of its blade, or leaves the blade.
class krSliceLayout {
 public:
  krSliceLayout() = default;
  // Gives the slice its heights. Helical slices count as one piece.
  krSliceLayout(krSlice& slice, bool isHelical);

  // The slice ends on the blade where it began; places on the blade tell all about it.
  bool IsSingle() const { return isSingle_; }
  // Whether the sections of both run along the same parts of a blade.
  bool IsSameLayout(const krSliceLayout& other) const;
  // The number of the position's section and how far it lies in there, 0 to 1. Raises without sections.
  double GetSliceCoordinate(const krCut& cut, const krToolPosition& position) const;

 private:
  struct Section {
    int blade = 0;  // the whole part of the places on the blade; -1 beside it
    double startHeight = 0, endHeight = 0;
    double startPlace = 0, endPlace = 0;

    bool IsGap() const { return blade == -1; }
  };
  // The share of a place between two system points, in the direction of travel.
  double GetShare(double place, int blade) const;

  bool isSingle_ = false, isCounterClockwise_ = false;
  std::vector<Section> sections_;
};

}  // namespace RotConfSpace
