// MD5 guards files against damage: the last 32 bytes of a guarded file are the digest of all bytes before
// them, in lower-case hexadecimal digits. It is no protection against intent.
#pragma once

#include <cstddef>
#include <cstdint>
#include <istream>
#include <string>

#include "misc/krstring.h"
#include "platform/os/krexport.h"

namespace misc {

class KR_EXPORT krDataIntegrityUtils {
 public:
  krDataIntegrityUtils() = delete;

  static std::string GetMD5(const void* data, size_t size);
  static std::string GetChecksum(const krstring& path);
  // On failure the file is left as it was.
  static void AddChecksumToFile(const krstring& path);

  // Whether the trailer fits; the stream keeps its position. Less than 32 bytes raise 10012.
  static bool VerifyChecksum(std::istream& stream);
  static bool VerifyChecksumFromFile(const krstring& path);

  // "KRCP", which ends a job that is kept in a stream.
  static uint32_t GetChecksumTag() { return 0x5043524B; }
};

}  // namespace misc
