// The base of the machining parameter classes. Nested parameter objects have their owner's units; one that
// was assigned through its getter in others has them again after UnifyUnits.
#pragma once

#include <memory>
#include <vector>

#include "mathdef/krunits.h"

namespace krtpengine {
struct krParamsTable;
struct krParamsValue;
}  // namespace krtpengine

class KR_EXPORT krParamsBase : public measures::krMeasurable {
 public:
  using Units = measures::krUnitsFactory::Units;

  using krMeasurable::krMeasurable;

  virtual const krtpengine::krParamsTable& GetTable() const = 0;
  // Converts lengths, feeds and areas, never angles and numbers.
  void Scale(Units units, const double& factor) override;
  // Converts nested objects and elements of lists that are in other units into those of this object. Whoever
  // uses or stores a set that a host has filled calls it first.
  void UnifyUnits();

  // True for objects of one class with equal units and exactly equal values. Pointers are equal when they
  // share their object.
  friend KR_EXPORT bool operator==(const krParamsBase& a, const krParamsBase& b);

 protected:
  // A default that is given in millimetres.
  double FromMetric(double value) const {
    return GetUnits() == measures::krUnitsFactory::Metric ? value
                                                          : value / measures::krUnitsFactory::InchToMetric();
  }
  // What is stored here takes over this object's units.
  template <class T>
  T InOwnUnits(T value) const {
    value.ChangeUnits(GetUnits());
    return value;
  }
  template <class T>
  std::vector<T> InOwnUnits(std::vector<T> values) const {
    for (T& value : values) value.ChangeUnits(GetUnits());
    return values;
  }
};

// A nested object that copies like a member, and stays where it is when another one is assigned. Its class
// need not be known where it is declared, which keeps the headers of the parameter classes apart.
template <class T>
class krNestedParams {
 public:
  explicit krNestedParams(measures::krUnitsFactory::Units units) : object_(new T(units)) {}
  krNestedParams(const krNestedParams& other) : object_(new T(*other.object_)) {}
  krNestedParams(krNestedParams&&) noexcept = default;
  krNestedParams& operator=(krNestedParams other) noexcept {
    if (object_ && other.object_)
      *object_ = std::move(*other.object_);
    else  // one was moved from
      object_.swap(other.object_);
    return *this;
  }

  T& operator*() { return *object_; }
  const T& operator*() const { return *object_; }
  T* operator->() { return object_.get(); }
  const T* operator->() const { return object_.get(); }

 private:
  std::unique_ptr<T> object_;
};
