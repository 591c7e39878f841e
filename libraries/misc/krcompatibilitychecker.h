// What this library is, and whether the code that uses it was compiled to fit.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "misc/krstring.h"

namespace misc {

// How one source file sees the standard library's types, which the library's interfaces pass around.
struct krBuildSettings {
  int32_t iteratorDebugging;  // 1 with _GLIBCXX_DEBUG, which changes the containers
  int32_t stringSize;
  int32_t vectorSize;
  int32_t iteratorSize;
  bool operator==(const krBuildSettings&) const = default;
};

class KR_EXPORT krCompatibilityChecker {
 public:
  // Records the settings of the source file that makes it: inlined everywhere, so that the linker can't put
  // one file's settings in place of another's.
  [[gnu::always_inline]] inline krCompatibilityChecker()
      : krCompatibilityChecker(krBuildSettings{
#ifdef _GLIBCXX_DEBUG
            1,
#else
            0,
#endif
            sizeof(std::string), sizeof(std::vector<double>), sizeof(std::vector<double>::iterator)}) {
  }
  explicit krCompatibilityChecker(const krBuildSettings& settings) : settings_(settings) {}

  // Asks the user, once for each process, whether to go on with code that doesn't fit. Cancel raises, now and
  // at each later check that fails.
  void Check() const;

  // For the constant below. Tells of code that doesn't fit on standard error, once for each process, and
  // leaves the question to Check: when a program is loaded there is nobody yet to answer it.
  static bool WarnOnLoad(const krCompatibilityChecker& file);

  static krstring GetCompilerName();
  static krstring GetPlatformName();
  static krstring GetVersionText();
  static int32_t GetBuildNumber();

 private:
  krBuildSettings settings_;
};

namespace {
// Checks every file that includes this header before any of its code runs.
[[maybe_unused]] const bool kIsCompatible = krCompatibilityChecker::WarnOnLoad({});
}  // namespace

}  // namespace misc
