#include "misc/threads/krfloatingpointstate.h"

#include <cfenv>

#ifdef __SSE2__
#include <immintrin.h>
#endif

namespace misc {

namespace {

// Flush-to-zero and denormals-are-zero: the two settings that the standard interface leaves out.
#ifdef __SSE2__
constexpr uint32_t kDenormalBits = 0x8040;
uint32_t GetDenormals() {
  return _mm_getcsr() & kDenormalBits;
}
void SetDenormals(uint32_t bits) {
  _mm_setcsr((_mm_getcsr() & ~kDenormalBits) | bits);
}
#else
uint32_t GetDenormals() {
  return 0;
}
void SetDenormals(uint32_t) {}
#endif

}  // namespace

krFloatingPointState::krFloatingPointState()
    : traps_(fegetexcept()), rounding_(std::fegetround()), denormals_(GetDenormals()) {}

krFloatingPointState::krFloatingPointState(const krFloatingPointState& other) : krFloatingPointState() {
  other.Apply();
}

krFloatingPointState::~krFloatingPointState() {
  Apply();
}

void krFloatingPointState::Apply() const {
  fedisableexcept(FE_ALL_EXCEPT & ~traps_);
  std::feclearexcept(traps_);  // errors that didn't trap when they came would do so now
  feenableexcept(traps_);
  std::fesetround(rounding_);
  SetDenormals(denormals_);
}

void ResetFloatingPoint() {
  std::feclearexcept(FE_ALL_EXCEPT);
  fedisableexcept(FE_ALL_EXCEPT);
}

}  // namespace misc
