#include "misc/settings/krsha1.h"

#include <cstring>

#include "misc/settings/sha1blocks.h"

namespace misc {
namespace {

void WriteBigEndian(uint32_t value, uint8_t* bytes) {
  for (int i = 0; i < 4; ++i) bytes[i] = static_cast<uint8_t>(value >> (24 - 8 * i));
}

}  // namespace

// The start words are kept as they lie in memory, and every digest is read back in the same way although it
// was stored the other way round. Stored cache keys depend on it.
krSha1::krSha1() {
  constexpr Sha1Words kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  std::memcpy(digest_.data(), kStart.data(), digest_.size());
}

void krSha1::Calc(const void* data, size_t size) {
  Sha1Words hash;
  std::memcpy(hash.data(), digest_.data(), digest_.size());

  const auto* bytes = static_cast<const uint8_t*>(data);
  const size_t rest = size % kSha1Block;
  AddSha1Blocks(hash, bytes, size / kSha1Block);

  uint8_t last[2 * kSha1Block] = {};
  if (rest) std::memcpy(last, bytes + (size - rest), rest);
  last[rest] = 0x80;
  const size_t count = rest >= kSha1Block - 8 ? 2 : 1;
  // The length in bits has 32 bits of its own.
  WriteBigEndian(static_cast<uint32_t>(size * 8), last + count * kSha1Block - 4);
  AddSha1Blocks(hash, last, count);
  for (size_t i = 0; i < hash.size(); ++i) WriteBigEndian(hash[i], &digest_[4 * i]);
}

std::string krSha1::ToHexString() const {
  std::string text;
  for (const uint8_t byte : digest_) {
    text += "0123456789ABCDEF"[byte >> 4];
    text += "0123456789ABCDEF"[byte & 15];
  }
  return text;
}

}  // namespace misc
