// Tells each position where it lies between two profiles: 0 on the first, 1 on the last.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

class krApplyVCoordinates : public krForEachSlice {
 public:
  using Space = misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>;
  using Contour = misc::krAutoPointer<krContour>;

  krApplyVCoordinates(const Space& space, const Contour& first, const Contour& last)
      : space_(space), first_(first), last_(last) {}

  // Also of the closed round that a helical slice was made from.
  using krForEachSlice::operator();
  void operator()(krSlice& slice) override;

 private:
  double GetV(const krToolPosition& position) const;

  Space space_;
  Contour first_, last_;
};

}  // namespace RotConfSpace
