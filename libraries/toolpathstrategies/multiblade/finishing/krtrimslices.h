// Shortens the slices of a layer at the blades' edges.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

// Remembers how far the slice reaches in t, for those that lengthen it again. Takes out what is empty.
void RecordUntrimmedTRange(krSlice& slice);
// What comes before the height, or behind it, goes; the cut then begins or ends there. It has its heights.
void TrimCutAtStart(krCut& cut, double height);
void TrimCutAtEnd(krCut& cut, double height);
// What lies beyond these t goes.
void TrimSliceByT(krSlice& slice, double lowest, double highest);

// By lengths in t. A slice that isn't longer than both loses all its cuts.
class krTrimSlices : public krForEachSlice {
 public:
  krTrimSlices(double atLeadingEdge, double atTrailingEdge)
      : atLeadingEdge_(atLeadingEdge), atTrailingEdge_(atTrailingEdge) {}

  using krForEachSlice::Do;
  void operator()(krSlice& slice) override;

 private:
  double atLeadingEdge_, atTrailingEdge_;
};

// Where a slice rolls round an edge, and so runs across the way that the channels take. Flanks stray from
// that way: they begin where the slice goes on as it runs, however wide the angle is within which edges are
// left out.
class krTrimSlicesByAngle : public krForEachSlice {
 public:
  struct Edge {
    bool isOpen = false;   // others stay
    double tolerance = 0;  // from a right angle, in radians
  };
  struct Options {
    Edge leading, trailing;
    double maxLength = 0;
    double lookAhead = 0;    // over which a cut's direction is measured
    double flankLength = 0;  // over which flanks keep their direction
  };
  // The twist is the angle between the channels' way and the meridian, by t; without one they follow it.
  krTrimSlicesByAngle(const std::function<double(double)>& twistAngle, const Options& options)
      : twistAngle_(twistAngle), options_(options) {}

  using krForEachSlice::Do;
  // Afterwards all slices of a channel cover the same range of t.
  void Do(krRoughingAreas& areas) override;
  void operator()(krSlice& slice) override;

 private:
  // How far the cut runs across the channels' way from this end on; 0 if it doesn't.
  double FindTrimLength(krCut& cut, bool isStart, double tolerance) const;

  std::function<double(double)> twistAngle_;
  Options options_;
};

}  // namespace RotConfSpace
