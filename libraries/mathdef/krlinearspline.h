// A piecewise linear function, continued along its first and last piece.
#pragma once

#include <cstddef>
#include <vector>

#include "mathdef/krtpoint.h"
#include "platform/os/krexport.h"

namespace mathdef {

template <class Parameter, class Value>
class krLinearSpline {
 public:
  struct krSplineElement {
    Parameter parameter;
    Value value;
    Value slope;  // of the piece that ends here; that of the first element means nothing
  };

  // An element at the same parameter gets the new value.
  void Insert(Parameter parameter, Value value);
  // 0 without elements.
  Value Evaluate(Parameter parameter) const;

  // In ascending order.
  const std::vector<krSplineElement>& GetElements() const { return elements_; }

 private:
  void UpdateSlope(size_t i);
  std::vector<krSplineElement> elements_;
};

extern template class KR_EXPORT krLinearSpline<double, double>;
extern template class KR_EXPORT krLinearSpline<double, cadcam::krTPoint3d<double>>;

}  // namespace mathdef
