// Which profile each layer of a rotary slicing gets.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "misc/krautopointer.h"
#include "platform/os/krexport.h"

namespace meshtools {

// Profiles are given as (radius, height).
class KR_EXPORT krPolylineCreationStrategy {
 public:
  using Contour = misc::krAutoPointer<cadcam::kr2dPolyLine<double>>;

  struct Input {
    Contour floor, shroud;  // strategies that need no shroud go without it
    double tolerance = 0;
    double firstFloorOffset = 0,
           shroudOffset = 0;  // of the first layer from the floor, of the last from the shroud
  };

  virtual ~krPolylineCreationStrategy();
  // The profile of one layer, empty if there is none. Any number of threads may ask at once.
  virtual Contour Offset(double value) const = 0;
  // Comes before the first Offset.
  virtual void SetInput(const Input& input) = 0;
};

// Moves the floor to its right by the value of the layer. A floor that falls into pieces raises.
class KR_EXPORT krPolylineOffsetStrategy : public krPolylineCreationStrategy {
 public:
  Contour Offset(double value) const override;
  void SetInput(const Input& input) override;

 private:
  Contour floor_;
  double tolerance_ = 0;
};

}  // namespace meshtools
