// Which values a machine's axis may take when it can't stop everywhere.
#pragma once

#include <vector>

#include "platform/os/krexport.h"

namespace misc {

// Validators never change, so that axes may share them.
class KR_EXPORT krValueValidator {
 public:
  virtual ~krValueValidator();
  virtual bool IsValid(double value) const = 0;
};

// Steps from the minimum up to the maximum. With step 0 nothing is valid.
class KR_EXPORT krSteppingBasedDiscreteValueValidator : public krValueValidator {
 public:
  krSteppingBasedDiscreteValueValidator(double minimum, double maximum, double step)
      : minimum_(minimum), maximum_(maximum), step_(step) {}
  bool IsValid(double value) const override;
  double GetStep() const { return step_; }

 private:
  double minimum_, maximum_, step_;
};

// An empty list accepts everything.
class KR_EXPORT krListBasedDiscreteValueValidator : public krValueValidator {
 public:
  explicit krListBasedDiscreteValueValidator(const std::vector<double>& values) : values_(values) {}
  bool IsValid(double value) const override;
  const std::vector<double>& GetValues() const { return values_; }

 private:
  std::vector<double> values_;
};

}  // namespace misc
