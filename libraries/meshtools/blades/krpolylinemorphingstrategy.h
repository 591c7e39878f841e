// Profiles of layers between the hub and the shroud of a wheel.
#pragma once

#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/slicing/krpolylinecreationstrategy.h"

namespace meshtools {

// Goes over from the hub at 0 to the shroud at 1. Both are moved by their offsets first, to their right.
class KR_EXPORT krPolylineMorphingStrategy : public krPolylineCreationStrategy {
 public:
  Contour Offset(double value) const override;
  void SetInput(const Input& input) override;

 private:
  misc::krAutoPointer<RotConfSpace::krContour> hub_, shroud_;
};

// Straight lines from hub to shroud, from the trailing edge of the blade at 0 to its leading edge at 1.
class KR_EXPORT krVerticalPolylineMorphingStrategy : public krPolylineCreationStrategy {
 public:
  // The blade must outlive the strategy.
  krVerticalPolylineMorphingStrategy(const krMeshPointer& blade,
                                     const cadcam::krTCylCoordSpace<double>& space)
      : blade_(blade), space_(space) {}

  Contour Offset(double value) const override;
  // A blade without edges raises 2230.
  void SetInput(const Input& input) override;

 private:
  // Where the edges end on a profile, by its length.
  struct Range {
    misc::krAutoPointer<RotConfSpace::krContour> profile;
    double trailing, leading;
  };

  krMeshPointer blade_;
  cadcam::krTCylCoordSpace<double> space_;
  Range hub_, shroud_;
};

}  // namespace meshtools
