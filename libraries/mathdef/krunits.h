// Units, and the base of every object that stores lengths.
#pragma once

#include <cstdint>

#include "misc/krexception.h"

namespace measures {

class KR_EXPORT krUnitsFactory {
 public:
  enum Units : int32_t { Metric = 1, Inch = 2 };  // mm, inch

  static constexpr double InchToMetric() { return 25.4; }
  static constexpr double MetricToInch() { return 0.03937007874015748; }
  // 1 for equal units; other pairs than metric and inch raise 2146.
  static double GetScaleFactor(Units from, Units to);
};

class KR_EXPORT krMeasurable {
 public:
  // Units other than metric and inch raise 2141.
  explicit krMeasurable(krUnitsFactory::Units units);
  krMeasurable(const krMeasurable&) = default;
  krMeasurable& operator=(const krMeasurable&) = default;
  virtual ~krMeasurable();

  // Multiplies every stored length by the factor and hands the units on to measurable members with
  // ChangeUnits(units, factor == 1.0).
  virtual void Scale(krUnitsFactory::Units units, const double& factor) = 0;

  krUnitsFactory::Units GetUnits() const { return units_; }
  // Converts all lengths, or keeps their values and changes only what they mean.
  void ChangeUnits(krUnitsFactory::Units units, bool keepValues = false);

  // Compares the units.
  friend bool operator==(const krMeasurable& a, const krMeasurable& b) { return a.units_ == b.units_; }

 private:
  krUnitsFactory::Units units_;
};

}  // namespace measures

class KR_EXPORT krmeasuresException : public misc::krExceptionOf<krmeasuresException> {
 public:
  explicit krmeasuresException(unsigned int code, const misc::krException* earlier = nullptr);
};
