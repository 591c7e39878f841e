// What hosts must be able to call whose floating-point errors trap.
#pragma once

#include <cfenv>

// Until the end of the scope an error of the calling thread ends the process.
struct TrappingErrors {
  static constexpr int kErrors = FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW;
  TrappingErrors() {
    std::feclearexcept(kErrors);
    feenableexcept(kErrors);
  }
  ~TrappingErrors() { fedisableexcept(kErrors); }
};
