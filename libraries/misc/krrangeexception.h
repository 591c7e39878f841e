// Raised when a number is outside the range of the field that it was meant for.
#pragma once

#include "misc/krexception.h"

namespace misc {

template <class T>
class KR_EXPORT krRangeException : public krExceptionOf<krRangeException<T>, krBaseRangeException> {
 public:
  // Says which limit was violated. The precision is the number of decimals in the message; 0 means six.
  krRangeException(T minimum, T maximum, T value, unsigned short precision = 0);
  T GetMinimum() const { return minimum_; }
  T GetMaximum() const { return maximum_; }
  T GetValue() const { return value_; }

 private:
  T minimum_, maximum_, value_;
};

}  // namespace misc
