// A chain of SHA-1 digests that identifies a sequence of inputs, for the keys of caches.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>

#include "platform/os/krexport.h"

namespace misc {

// Each piece counts as a message of its own, digested from where the last one ended. The result of one piece
// is its SHA-1; of several it depends on how the data was cut.
class KR_EXPORT krSha1 {
 public:
  using Digest = std::array<uint8_t, 20>;

  krSha1();
  void Calc(const void* data, size_t size);
  // Numbers, choices and flags, each as a piece of its own.
  template <class... Values>
  void CalcValues(const Values&... values) {
    static_assert((std::is_scalar_v<Values> && ...));
    (Calc(&values, sizeof values), ...);
  }
  const Digest& GetDigest() const { return digest_; }
  // 40 upper-case digits.
  std::string ToHexString() const;

 private:
  Digest digest_;
};

}  // namespace misc
