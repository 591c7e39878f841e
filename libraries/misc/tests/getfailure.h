// What a call raises, as text to compare with.
#pragma once

#include <string>

#include "misc/krexception.h"

// The failure's code and message, or "none".
template <class Function>
std::string GetFailure(Function&& action) {
  try {
    action();
  } catch (const misc::krException& failure) {
    return std::to_string(failure.GetErrorCode()) + " " + misc::ToNarrowString(failure.GetMessage());
  }
  return "none";
}
