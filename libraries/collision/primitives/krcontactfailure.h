// What the contact engine throws carries no text and is no krException. Above it nobody gets to see that.
#pragma once

#include "collision/primitives/krdynamicpos.h"

namespace cc {

// Called while an exception is handled: raises a CollCoreException 7000 with the text of what the contact
// engine threw, and any other exception again.
[[noreturn]] KR_EXPORT void ThrowContactFailure();

template <class Function>
decltype(auto) CallContactEngine(const Function& function) {
  try {
    return function();
  } catch (...) {
    ThrowContactFailure();
  }
}

}  // namespace cc
