/*
 * Reads the processor's brand text with the CPUID instruction and the memory size with the Linux
 * sysinfo call.
 */
#include "shapedepot/krhostinfo.h"

#include <sys/sysinfo.h>

#include <cstring>
#include <string>
#if defined(__x86_64__) || defined(__i386__)
#include <cpuid.h>
#endif

namespace krHostInfo {

misc::krstring GetProcessorName() {
#if defined(__x86_64__) || defined(__i386__)
  constexpr unsigned int first = 0x80000002, last = 0x80000004;  // each has 16 bytes of the text
  // Three leaves of 16 bytes fill 48; the last byte stays zero and ends the text.
  char text[49] = {};
  for (unsigned int leaf = first; leaf <= last; ++leaf) {
    unsigned int registers[4];
    if (!__get_cpuid(leaf, &registers[0], &registers[1], &registers[2], &registers[3])) break;
    std::memcpy(text + 16 * (leaf - first), registers, sizeof registers);
  }
  return text + std::strspn(text, " \t\n\v\f\r");
#else
  return {};
#endif
}

uint64_t GetInstalledMemoryGb() {
  struct sysinfo info{};
  sysinfo(&info);
  return RoundUpToGb(uint64_t{info.totalram} * info.mem_unit);
}

uint64_t RoundUpToGb(uint64_t bytes) {
  // Whole GiB plus one for any remainder: 2^30 + 1 bytes give 2, and 0 gives 0.
  return (bytes >> 30) + ((bytes & ((uint64_t{1} << 30) - 1)) != 0);
}

}  // namespace krHostInfo
