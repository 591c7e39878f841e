/*
 * Keeps the elements sorted by parameter, each with the slope of the piece ending there, so that
 * an evaluation needs one binary search and one line equation. An insertion renews just the two
 * slopes that touch the element.
 */
#include "mathdef/krlinearspline.h"

#include <algorithm>

namespace mathdef {
namespace {

// The first element at or after the parameter.
template <class Elements, class Parameter>
auto LowerBound(Elements& elements, Parameter parameter) {
  return std::lower_bound(elements.begin(), elements.end(), parameter,
                          [](const auto& element, Parameter p) { return element.parameter < p; });
}

}  // namespace

template <class Parameter, class Value>
void krLinearSpline<Parameter, Value>::UpdateSlope(size_t i) {
  // Insert also passes the index after the last element, which has no piece to update.
  if (i == 0 || i >= elements_.size()) return;
  const krSplineElement& previous = elements_[i - 1];
  krSplineElement& element = elements_[i];
  element.slope = (element.value - previous.value) / (element.parameter - previous.parameter);
}

template <class Parameter, class Value>
void krLinearSpline<Parameter, Value>::Insert(Parameter parameter, Value value) {
  auto element = LowerBound(elements_, parameter);
  if (element == elements_.end() || parameter < element->parameter) {
    element = elements_.insert(element, {parameter, value, Value()});
  }
  element->value = value;
  const size_t i = element - elements_.begin();
  UpdateSlope(i);
  UpdateSlope(i + 1);
}

template <class Parameter, class Value>
Value krLinearSpline<Parameter, Value>::Evaluate(Parameter parameter) const {
  if (elements_.empty()) return Value();
  if (elements_.size() == 1) return elements_[0].value;
  // The clamp selects the end pieces for parameters outside: with elements (0, 0) and (1, 2),
  // parameter 3 takes the last element and gives 2 * (3 - 1) + 2 = 6.
  const auto element =
      std::clamp(LowerBound(elements_, parameter), elements_.begin() + 1, elements_.end() - 1);
  return element->slope * (parameter - element->parameter) + element->value;
}

template class krLinearSpline<double, double>;
template class krLinearSpline<double, cadcam::krTPoint3d<double>>;

}  // namespace mathdef
