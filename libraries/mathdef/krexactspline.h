// A smooth curve through samples: piecewise cubic, with a continuous first derivative, open or periodic.
// Inserting or removing a sample recomputes only its neighbourhood.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mathdef/krtpoint.h"

namespace mathdef {

// How krExactSpline::Build starts and ends; the flags add up.
enum krSplineBuildMode : uint32_t {
  kBuildFromFirst = 1,    // the first sample becomes a sample of the spline
  kBuildFromLast = 2,     // so does the last one
  kBuildKeepSpline = 8,   // goes on with the spline as it is; the flags above and kBuildPeriodic do nothing
  kBuildNeverEmpty = 16,  // a spline that needs no sample gets a zero one at the first parameter
  kBuildPeriodic = 32,    // periodic over the parameters; the last sample repeats the first and is ignored
  kBuildThinOut = 64,     // removes samples that the tolerance doesn't need
};

template <class Parameter, class Value>
class krExactSpline {
 public:
  struct krInterval {
    Parameter low, high;
  };
  // On the piece that ends at the sample the curve is ((cubic s + quadratic) s + tangent) s + value, with
  // s = parameter - the sample's parameter.
  struct krSample {
    Parameter parameter;
    Value value, tangent, cubic, quadratic;
  };
  struct krDerivatives {
    Value value, first, second;
  };

  krExactSpline() = default;
  krExactSpline(bool periodic, Parameter begin, Parameter end)
      : periodic_(periodic), begin_(begin), end_(end) {}

  // Makes the spline periodic over [begin, end) and drops the samples outside.
  krInterval SetPeriodic(Parameter begin, Parameter end);
  // Back to an empty open spline.
  void Reset() { *this = {}; }

  // Adds a sample; one at the same parameter gets the new value. Both return the parameters between which the
  // curve may have changed. A deferred change waits for Flush, and until then the spline can't be evaluated.
  // Outside the period of a periodic spline an assertion fails.
  krInterval Insert(Parameter parameter, const Value& value, bool defer = false);
  krInterval Remove(Parameter parameter);
  krInterval Flush();

  // Exactly the sample's value at its parameter. An open spline goes on along its end pieces, a periodic one
  // may be asked from its begin to its end, inclusive.
  Value Eval(Parameter parameter) const;
  krDerivatives EvalWithDerivatives(Parameter parameter) const;

  // Chooses samples, the worst one first, until the curve passes within the tolerance of all values. The
  // parameters ascend. Different counts of parameters and values change nothing.
  void Build(std::span<const Parameter> parameters, std::span<const Value> values, Parameter tolerance,
             uint32_t mode);
  // Removes inner samples as long as the curve stays within the tolerance of all values.
  void RemoveRedundantSamples(std::span<const Parameter> parameters, std::span<const Value> values,
                              Parameter tolerance);

  const std::vector<krSample>& GetSamples() const { return samples_; }
  bool IsPeriodic() const { return periodic_; }
  Parameter GetBegin() const { return begin_; }
  Parameter GetEnd() const { return end_; }

 private:
  size_t FindFrom(Parameter parameter) const;
  void MarkDirty(Parameter parameter);
  krInterval UpdateSegments(size_t from, size_t to);
  Parameter GetGap(size_t i) const;
  void UpdateTangent(size_t i);
  void UpdatePiece(size_t i);
  void UpdateFirstSample();
  const krSample& GetPiece(Parameter parameter, Parameter& offset) const;
  void PrepareBuild(std::span<const Parameter>& parameters, std::span<const Value>& values, uint32_t mode);

  std::vector<krSample> samples_;  // ascending
  bool dirty_ = false;
  Parameter dirtyFrom_ = 0, dirtyTo_ = 0;
  bool periodic_ = false;
  Parameter begin_ = 0, end_ = 1;
};

extern template class KR_EXPORT krExactSpline<double, double>;
extern template class KR_EXPORT krExactSpline<double, cadcam::krTPoint2d<double>>;
extern template class KR_EXPORT krExactSpline<double, cadcam::krTPoint3d<double>>;

}  // namespace mathdef
