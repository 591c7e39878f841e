// Lengthens slices beyond their ends, so that tools enter and leave the material smoothly.
//
// The new piece follows the layer: first straight on, then bending towards the meridian, then along it. The
// ball is turned aside where it would cut into a blade.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

class krSliceExtender : public krForEachSlice {
 public:
  struct Lengths {  // in t
    double tangential = 0, bend = 0, radial = 0;
  };
  struct Options {
    Lengths atLeadingEdge, atTrailingEdge;
    double stepLength = 0;  // between positions where the ball is turned aside; else how far ways may cut in
    double samplingDistance = 0;  // back from the end, for the cut's direction there
    // Reaches at least as far as these t, and as slices did before they were trimmed.
    std::optional<std::pair<double, double>> reach;
    bool reachesUntrimmedRange = false;
  };
  using Checker = misc::krAutoPointer<krBallOnContourCollisionChecker>;

  // The checker of check surfaces may be missing.
  krSliceExtender(const misc::krAutoPointer<krCachedContour>& contour, const Checker& blades,
                  const Checker& checkSurfaces, const misc::krAutoPointer<krToolPositionCreator>& creator,
                  const Options& options)
      : contour_(contour),
        blades_(blades),
        checkSurfaces_(checkSurfaces),
        creator_(creator),
        options_(options) {}

  using krForEachSlice::operator();
  void operator()(krSlice& slice) override;

  // By these lengths alone, whatever was trimmed. An incomplete start stays. The cut runs from the leading to
  // the trailing edge there, or back.
  void ExtendStart(krSlice& slice, const Lengths& lengths, bool isLeadingToTrailing) const;

 private:
  struct End;
  void ExtendPastTrim(krSlice& slice, const End& end, const Lengths& lengths) const;
  void Extend(krSlice& slice, const End& end, const Lengths& lengths) const;
  Lengths GetLengths(const krSlice& slice, const End& end, Lengths lengths, double t) const;

  misc::krAutoPointer<krCachedContour> contour_;
  Checker blades_, checkSurfaces_;
  misc::krAutoPointer<krToolPositionCreator> creator_;
  Options options_;
};

}  // namespace RotConfSpace
