// What a call raises, for tests that look at code or message.
#pragma once

#include <string>

#include "misc/krexception.h"

namespace misc {

template <class Function>
krException GetException(Function&& call) {
  try {
    call();
  } catch (const krException& exception) {
    return exception;
  }
  return {0, L"no exception"};
}

// 0 when it raises nothing.
template <class Function>
unsigned GetExceptionCode(Function&& call) {
  return GetException(call).GetErrorCode();
}

template <class Function>
std::wstring GetExceptionMessage(Function&& call) {
  return GetException(call).GetMessage().Wide();
}

}  // namespace misc
