#include "misc/krrangeexception.h"

namespace misc {
namespace {

enum Kind : uint32_t { Greater, Less, Other };

template <class T>
Kind Classify(T minimum, T maximum, T value) {
  return minimum > value ? Less : value > maximum ? Greater : Other;
}

template <class T>
krstring Describe(T minimum, T maximum, T value, unsigned short precision) {
  const auto text = [=](T number) { return ToString(number, precision); };
  const krstring given = L"Given value (" + text(value);
  switch (Classify(minimum, maximum, value)) {
    case Less:
      return given + L") is less than allowed min value (" + text(minimum) + L")";
    case Greater:
      return given + L") is greater than allowed max value (" + text(maximum) + L")";
    default:
      return given + L") is out of range (" + text(minimum) + L" , " + text(maximum) + L")";
  }
}

}  // namespace

template <class T>
krRangeException<T>::krRangeException(T minimum, T maximum, T value, unsigned short precision)
    : krExceptionOf<krRangeException<T>, krBaseRangeException>(Describe(minimum, maximum, value, precision),
                                                               Classify(minimum, maximum, value)),
      minimum_(minimum),
      maximum_(maximum),
      value_(value) {}

template class krRangeException<double>;
template class krRangeException<float>;

}  // namespace misc
