#include "misc/settings/krsha1.h"

#include <bit>
#include <cstring>

namespace misc {
namespace {

using Words = std::array<uint32_t, 5>;
constexpr size_t kBlock = 64;

uint32_t ReadBigEndian(const uint8_t* bytes) {
  return static_cast<uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}
void WriteBigEndian(uint32_t value, uint8_t* bytes) {
  for (int i = 0; i < 4; ++i) bytes[i] = static_cast<uint8_t>(value >> (24 - 8 * i));
}

// The compression function of FIPS 180-1.
void ProcessBlock(Words& hash, const uint8_t* block) {
  uint32_t w[80];
  for (int t = 0; t < 16; ++t) w[t] = ReadBigEndian(block + 4 * t);
  for (int t = 16; t < 80; ++t) w[t] = std::rotl(w[t - 3] ^ w[t - 8] ^ w[t - 14] ^ w[t - 16], 1);

  auto [a, b, c, d, e] = hash;
  for (int t = 0; t < 80; ++t) {
    const uint32_t mixed = t < 20   ? ((b & c) | (~b & d)) + 0x5A827999
                           : t < 40 ? (b ^ c ^ d) + 0x6ED9EBA1
                           : t < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC
                                    : (b ^ c ^ d) + 0xCA62C1D6;
    const uint32_t next = std::rotl(a, 5) + mixed + e + w[t];
    e = d;
    d = c;
    c = std::rotl(b, 30);
    b = a;
    a = next;
  }
  const Words sum = {a, b, c, d, e};
  for (size_t i = 0; i < hash.size(); ++i) hash[i] += sum[i];
}

}  // namespace

// The start words are kept as they lie in memory, and every digest is read back in the same way although it
// was stored the other way round. Stored cache keys depend on it.
krSha1::krSha1() {
  constexpr Words kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  std::memcpy(digest_.data(), kStart.data(), digest_.size());
}

void krSha1::Calc(const void* data, size_t size) {
  Words hash;
  std::memcpy(hash.data(), digest_.data(), digest_.size());

  const auto* bytes = static_cast<const uint8_t*>(data);
  const size_t rest = size % kBlock;
  for (const uint8_t* end = bytes + (size - rest); bytes != end; bytes += kBlock) ProcessBlock(hash, bytes);

  uint8_t last[kBlock] = {};
  if (rest) std::memcpy(last, bytes, rest);
  last[rest] = 0x80;
  if (rest >= kBlock - 8) {
    ProcessBlock(hash, last);
    std::memset(last, 0, sizeof last);
  }
  // The length in bits has 32 bits of its own.
  WriteBigEndian(static_cast<uint32_t>(size * 8), last + kBlock - 4);
  ProcessBlock(hash, last);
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
