/*
 * Keeps a curve through samples sorted by parameter, made of cubic pieces, and fits such a curve
 * to given values. Each sample stores the polynomial of the piece that ends at it, in terms of the
 * offset from it, which is negative inside the piece. Insert and Remove mark a dirty range; Flush
 * recomputes the slopes and pieces around it and returns the interval in which the curve changed.
 * Build relies on that interval to recheck just the values that a new sample may have affected.
 * Evaluation raises while a deferred insertion waits for a flush.
 */
#include "mathdef/krexactspline.h"

#include <algorithm>
#include <type_traits>

#include "mathdef/krworstsample.h"

namespace mathdef {
namespace {

constexpr double kUnbounded = 1e308;

double GetSquaredSize(double value) {
  return value * value;
}
template <class Point>
double GetSquaredSize(const Point& p) {
  return p.SquaredLength();
}

template <class Value>
constexpr const wchar_t* kEvalName = L"mathdef::krExactSpline<double,double>::Eval";
template <>
constexpr const wchar_t* kEvalName<cadcam::krTPoint2d<double>> =
    L"mathdef::krExactSpline<double,struct cadcam::krTPoint2d<double> >::Eval";
template <>
constexpr const wchar_t* kEvalName<cadcam::krTPoint3d<double>> =
    L"mathdef::krExactSpline<double,struct cadcam::krTPoint3d<double> >::Eval";

}  // namespace

// The index of the first sample at or after the parameter.
template <class Parameter, class Value>
size_t krExactSpline<Parameter, Value>::FindFrom(Parameter parameter) const {
  return std::lower_bound(samples_.begin(), samples_.end(), parameter,
                          [](const krSample& sample, Parameter p) { return sample.parameter < p; }) -
         samples_.begin();
}

template <class Parameter, class Value>
auto krExactSpline<Parameter, Value>::SetPeriodic(Parameter begin, Parameter end) -> krInterval {
  periodic_ = true;
  begin_ = begin;
  end_ = end;
  // The end is the same place as the beginning, so a sample there would be a duplicate.
  std::erase_if(samples_, [&](const krSample& s) { return s.parameter < begin || s.parameter >= end; });
  return UpdateSegments(0, samples_.size());
}

template <class Parameter, class Value>
auto krExactSpline<Parameter, Value>::Insert(Parameter parameter, const Value& value, bool defer)
    -> krInterval {
  if (periodic_ && !(parameter >= begin_ && parameter < end_)) {
    misc::ThrowAssertion("libraries\\mathdef\\include\\krexactspline", 238,
                         "!m_periodic || (t >= m_beginPeriodic && t < m_endPeriodic)");
  }
  const size_t i = FindFrom(parameter);
  if (i < samples_.size() && samples_[i].parameter == parameter) {
    // A second value at the same parameter replaces the first, which keeps the parameters distinct
    // and the gaps different from zero.
    samples_[i].value = value;
  } else {
    samples_.insert(samples_.begin() + i, krSample{parameter, value, {}, {}, {}});
  }
  MarkDirty(parameter);
  // A deferred insertion only widens the dirty range. Several of them can then share one update.
  return defer ? krInterval{dirtyFrom_, dirtyTo_} : Flush();
}

template <class Parameter, class Value>
auto krExactSpline<Parameter, Value>::Remove(Parameter parameter) -> krInterval {
  const size_t i = FindFrom(parameter);
  // Nothing changed, so the interval is a single point. Insertions that were deferred before stay
  // pending.
  if (i == samples_.size() || samples_[i].parameter != parameter) return {parameter, parameter};
  samples_.erase(samples_.begin() + i);
  MarkDirty(parameter);
  return Flush();
}

template <class Parameter, class Value>
void krExactSpline<Parameter, Value>::MarkDirty(Parameter parameter) {
  dirtyFrom_ = dirty_ ? std::min(dirtyFrom_, parameter) : parameter;
  dirtyTo_ = dirty_ ? std::max(dirtyTo_, parameter) : parameter;
  dirty_ = true;
}

template <class Parameter, class Value>
auto krExactSpline<Parameter, Value>::Flush() -> krInterval {
  if (!dirty_) return {dirtyFrom_, dirtyTo_};
  dirty_ = false;
  size_t to = FindFrom(dirtyTo_);
  // A sample at the end of the range belongs to it. After a removal there is none, and the range
  // passed on may be empty.
  if (to < samples_.size() && samples_[to].parameter == dirtyTo_) ++to;
  const krInterval changed = UpdateSegments(FindFrom(dirtyFrom_), to);
  return {std::min(changed.low, dirtyFrom_), std::max(changed.high, dirtyTo_)};
}

// From the sample to its predecessor, which is negative. The first sample of a periodic spline follows the
// last one.
template <class Parameter, class Value>
Parameter krExactSpline<Parameter, Value>::GetGap(size_t i) const {
  if (i > 0) return samples_[i - 1].parameter - samples_[i].parameter;
  // With a period from 0 to 10, a first sample at 1 and a last one at 8, the gap is 8 - 10 - 1 =
  // -3.
  return samples_.back().parameter - (end_ - begin_) - samples_[0].parameter;
}

// The slope of the parabola through the sample and its neighbours. The end of an open spline has the slope
// that a parabola takes there which starts with the predecessor's slope.
template <class Parameter, class Value>
void krExactSpline<Parameter, Value>::UpdateTangent(size_t i) {
  const size_t count = samples_.size();
  krSample& sample = samples_[i];
  const krSample& previous = samples_[i > 0 ? i - 1 : count - 1];
  const size_t next = i + 1 < count ? i + 1 : 0;
  const Parameter a = GetGap(i);
  const Value toPrevious = previous.value - sample.value;
  if (!periodic_ && i + 1 == count) {
    const Value secant = toPrevious * (1 / a);
    // The mean slope of a parabola is the average of its end slopes, hence twice the secant less
    // the predecessor's slope. That slope must be up to date already. Two samples give a straight
    // line.
    sample.tangent = count == 2 ? secant : secant * 2.0 - previous.tangent;
    return;
  }
  // Solves the parabola through offsets a < 0 and b > 0 for its slope at 0. With a = -1, b = 2 and
  // value differences of 1 and 4, as for x^2, r is 1/6 and the slope 4/6 - 4/6 = 0.
  const Parameter b = -GetGap(next), r = 1 / (a * b * (a - b));
  sample.tangent = (samples_[next].value - sample.value) * (r * (a * a)) - toPrevious * (r * (b * b));
}

// The cubic between the values and slopes at both ends; the end pieces of an open spline are parabolas.
template <class Parameter, class Value>
void krExactSpline<Parameter, Value>::UpdatePiece(size_t i) {
  const size_t count = samples_.size();
  krSample& sample = samples_[i];
  const krSample& previous = samples_[i > 0 ? i - 1 : count - 1];
  const Parameter q = 1 / GetGap(i);
  const Value secant = (previous.value - sample.value) * q;
  // The sample's own slope and the two values fix the parabola. The first piece can't use its
  // predecessor's slope, since UpdateFirstSample derives that from this very piece.
  if (!periodic_ && (i == 1 || i + 1 == count)) {
    sample.cubic = {};
    sample.quadratic = (secant - sample.tangent) * q;
    return;
  }
  sample.cubic = (secant * -2.0 + previous.tangent + sample.tangent) * (q * q);
  sample.quadratic = (secant * -3.0 + previous.tangent + sample.tangent * 2.0) * -q;
}

// An open spline goes on before its first sample as its first piece does.
template <class Parameter, class Value>
void krExactSpline<Parameter, Value>::UpdateFirstSample() {
  krSample& first = samples_[0];
  const krSample& second = samples_[1];
  // Shifts the second sample's polynomial to the first one, h being negative. It has to follow
  // UpdatePiece for the second sample.
  const Parameter h = first.parameter - second.parameter;
  first.tangent = (second.cubic * (1.5 * h) + second.quadratic) * (2 * h) + second.tangent;
  first.quadratic = second.quadratic + second.cubic * (3 * h);
  first.cubic = second.cubic;
}

// Updates what depends on the samples [from, to) or, when the range is empty, on a sample removed there: the
// slopes of these and their neighbours, and all pieces that start or end with such a slope.
template <class Parameter, class Value>
auto krExactSpline<Parameter, Value>::UpdateSegments(size_t from, size_t to) -> krInterval {
  const size_t count = samples_.size();
  if (count < 2) {
    // A lone sample makes a constant curve, and coefficients left from former neighbours have to
    // go.
    for (krSample& sample : samples_) sample = {sample.parameter, sample.value, {}, {}, {}};
    return {-kUnbounded, kUnbounded};
  }
  // Signed, because the sample before the first one is -1 here; a periodic spline wraps it round
  // to the last.
  const ptrdiff_t n = count, first = static_cast<ptrdiff_t>(from) - 1, last = to + 1;
  const ptrdiff_t begin = periodic_ ? first : std::max<ptrdiff_t>(first, 1);
  // The limit keeps a small periodic spline from updating a sample twice.
  const ptrdiff_t end = periodic_ ? std::min(last, first + n - 1) : std::min(last, n - 1);
  for (ptrdiff_t i = begin; i <= end; ++i) UpdateTangent((i + n) % n);
  // A separate pass, because a piece needs the finished slopes at both of its ends.
  for (ptrdiff_t i = begin; i <= end; ++i) UpdatePiece((i + n) % n);
  if (periodic_) {
    // The change runs across the seam and is no longer one interval, so the whole curve is
    // reported.
    if (begin < 1 || end >= n) return {-kUnbounded, kUnbounded};
    return {samples_[begin - 1].parameter, samples_[end].parameter};
  }
  if (begin == 1) UpdateFirstSample();
  // Of ten samples at 0 to 9 in an open spline, a new value at 4 updates samples 3 to 6, and the
  // curve changes from 2 to 6. At an open end the change goes on without limit.
  return {begin == 1 ? -kUnbounded : samples_[begin - 1].parameter,
          end == n - 1 ? kUnbounded : samples_[end].parameter};
}

// The sample whose piece holds the parameter, and the parameter's offset from it.
template <class Parameter, class Value>
auto krExactSpline<Parameter, Value>::GetPiece(Parameter parameter, Parameter& offset) const
    -> const krSample& {
  if (periodic_ && !(parameter >= begin_ && parameter <= end_)) {
    misc::ThrowAssertion("libraries\\mathdef\\include\\krexactspline", 401,
                         "!m_periodic || (t >= m_beginPeriodic && t <= m_endPeriodic)");
  }
  const size_t i = FindFrom(parameter);
  // Beyond the last sample an open spline continues its last piece with a positive offset, while a
  // periodic one is already in the piece that ends at the first sample.
  const krSample& sample = i < samples_.size() ? samples_[i] : periodic_ ? samples_.front() : samples_.back();
  offset = parameter - sample.parameter;
  // With a period from 0 to 10 and the first sample at 1, parameter 9 has the offset 8 - 10 = -2.
  if (periodic_ && offset > 0) offset -= end_ - begin_;
  return sample;
}

template <class Parameter, class Value>
auto krExactSpline<Parameter, Value>::EvalWithDerivatives(Parameter parameter) const -> krDerivatives {
  if (dirty_) throw misc::krException(0, misc::krstring(kEvalName<Value>) + L": can't evaluate dirty spline");
  if (samples_.empty()) return {};
  if (samples_.size() == 1) return {samples_[0].value, {}, {}};
  Parameter s;
  const krSample& piece = GetPiece(parameter, s);
  return {((piece.cubic * s + piece.quadratic) * s + piece.tangent) * s + piece.value,
          (piece.cubic * (3 * s) + piece.quadratic * 2.0) * s + piece.tangent,
          piece.cubic * (6 * s) + piece.quadratic * 2.0};
}

template <class Parameter, class Value>
Value krExactSpline<Parameter, Value>::Eval(Parameter parameter) const {
  return EvalWithDerivatives(parameter).value;
}

template <class Parameter, class Value>
void krExactSpline<Parameter, Value>::PrepareBuild(std::span<const Parameter>& parameters,
                                                   std::span<const Value>& values, uint32_t mode) {
  // A kept spline stays as it is, and the periodic and first or last flags have no effect.
  if (mode & kBuildKeepSpline) return;
  Reset();
  if (mode & kBuildPeriodic) {
    SetPeriodic(parameters.front(), parameters.back());
    // The last value belongs to the same place as the first and is left out. A single value leaves
    // nothing to fit.
    parameters = parameters.first(parameters.size() - 1);
    values = values.first(parameters.size());
    if (parameters.empty()) return;
  }
  if (mode & kBuildFromFirst) Insert(parameters.front(), values.front());
  if (mode & kBuildFromLast) Insert(parameters.back(), values.back());
}

template <class Parameter, class Value>
void krExactSpline<Parameter, Value>::Build(std::span<const Parameter> parameters,
                                            std::span<const Value> values, Parameter tolerance,
                                            uint32_t mode) {
  if (parameters.empty() || parameters.size() != values.size()) return;
  PrepareBuild(parameters, values, mode);
  if (parameters.empty()) return;

  // A sample is taken once: of two values at one parameter the spline can hold only one.
  std::vector<bool> taken(parameters.size());
  const auto deviation = [&](size_t i) {
    // A taken value counts as exact even if another value at its parameter has replaced it.
    // Otherwise two such values could displace each other without end.
    return taken[i] ? 0.0 : GetSquaredSize(Eval(parameters[i]) - values[i]);
  };
  krWorstSample tournament(parameters.size());
  tournament.Update(0, parameters.size(), deviation);
  while (tournament.GetWorstDeviation() > tolerance * tolerance) {
    const size_t worst = tournament.GetWorst();
    taken[worst] = true;
    const krInterval changed = Insert(parameters[worst], values[worst]);
    // Parameters that don't ascend may lie anywhere.
    tournament.Update(worst, worst + 1, deviation);
    // The search needs ascending parameters. Only values inside the changed interval can have a
    // new deviation.
    const auto from = std::lower_bound(parameters.begin(), parameters.end(), changed.low);
    const auto to = std::upper_bound(from, parameters.end(), changed.high);
    tournament.Update(from - parameters.begin(), to - parameters.begin(), deviation);
  }
  // All values were close enough to what an empty spline gives, so one default value is enough.
  if (samples_.empty() && (mode & kBuildNeverEmpty)) Insert(parameters.front(), {});
  if (mode & kBuildThinOut) RemoveRedundantSamples(parameters, values, tolerance);
}

template <class Parameter, class Value>
void krExactSpline<Parameter, Value>::RemoveRedundantSamples(std::span<const Parameter> parameters,
                                                             std::span<const Value> values,
                                                             Parameter tolerance) {
  // The first and the last sample stay. After a successful removal i isn't advanced, because the
  // next sample has moved to its place.
  for (size_t i = 1; i + 1 < samples_.size();) {
    const krSample removed = samples_[i];
    const size_t count = samples_.size();
    const krInterval changed = Remove(removed.parameter);
    if (samples_.size() == count) {  // a parameter that is no number is never found
      ++i;
      continue;
    }
    size_t k = std::lower_bound(parameters.begin(), parameters.end(), changed.low) - parameters.begin();
    const auto isClose = [&](size_t k) {
      return GetSquaredSize(Eval(parameters[k]) - values[k]) <= tolerance * tolerance;
    };
    while (k < parameters.size() && parameters[k] <= changed.high && isClose(k)) ++k;
    // The scan got past the changed interval, so all values in it are still within the tolerance
    // and the removal stands.
    if (k == parameters.size() || parameters[k] > changed.high) continue;
    // The same parameter and value bring back the same neighbours, so the curve is restored before
    // the next sample is tried.
    Insert(removed.parameter, removed.value);
    ++i;
  }
}

// The template bodies are in this source file, so other code can link against these three value
// types only.
template class krExactSpline<double, double>;
template class krExactSpline<double, cadcam::krTPoint2d<double>>;
template class krExactSpline<double, cadcam::krTPoint3d<double>>;

}  // namespace mathdef
