/*
 * Folds blocks of 64 bytes into the five running words of a SHA-1 hash. AddSha1Blocks asks the
 * processor once what it can do, then takes the vector path or the plain loop, which must give the
 * same words. Padding and the message's length are left to the caller.
 */
#include "misc/settings/sha1blocks.h"

#include <bit>

#ifdef __x86_64__
#include <cpuid.h>
#include <immintrin.h>
#endif

namespace misc {
namespace {

uint32_t ReadBigEndian(const uint8_t* bytes) {
  return static_cast<uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

void AddBlock(Sha1Words& hash, const uint8_t* block) {
  uint32_t w[80];
  for (int t = 0; t < 16; ++t) w[t] = ReadBigEndian(block + 4 * t);
  // Each word needs earlier ones, the nearest three back, so the order can't change.
  for (int t = 16; t < 80; ++t) w[t] = std::rotl(w[t - 3] ^ w[t - 8] ^ w[t - 14] ^ w[t - 16], 1);

  auto [a, b, c, d, e] = hash;
  for (int t = 0; t < 80; ++t) {
    const uint32_t mixed = t < 20   ? ((b & c) | (~b & d)) + 0x5A827999
                           : t < 40 ? (b ^ c ^ d) + 0x6ED9EBA1
                           : t < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC
                                    : (b ^ c ^ d) + 0xCA62C1D6;
    // Must be computed before the shifts below overwrite a and e.
    const uint32_t next = std::rotl(a, 5) + mixed + e + w[t];
    e = d;
    d = c;
    c = std::rotl(b, 30);
    b = a;
    a = next;
  }
  const Sha1Words sum = {a, b, c, d, e};
  // The block's result is added to the words that it began with, modulo 2^32.
  for (size_t i = 0; i < hash.size(); ++i) hash[i] += sum[i];
}

#ifdef __x86_64__

// Allows these instructions in single functions while the rest stays fit for any x86-64 processor.
// Call such a function only after HasShaInstructions has agreed.
#define KR_SHA_INSTRUCTIONS __attribute__((target("sha,sse4.1")))

// SSE4.1 is needed as well, for taking a single word out of a vector.
bool HasShaInstructions() {
  unsigned a, b, c, d;
  if (!__get_cpuid(1, &a, &b, &c, &d) || !(c & bit_SSE4_1)) return false;
  return __get_cpuid_count(7, 0, &a, &b, &c, &d) && (b & bit_SHA);
}

// 20 rounds with one mixing function. A vector holds a, b, c, d from its highest word down; e of four rounds
// is a of the four before, turned.
template <int kMixing>
KR_SHA_INSTRUCTIONS inline void RunRounds(const __m128i* w, __m128i& abcd, __m128i& before) {
  for (int i = 0; i < 5; ++i) {
    // Turns the highest word of before by 30 and adds it to the four message words.
    const __m128i e = _mm_sha1nexte_epu32(before, w[i]);
    before = abcd;
    abcd = _mm_sha1rnds4_epu32(abcd, e, kMixing);
  }
}

KR_SHA_INSTRUCTIONS void AddBlocksByInstructions(Sha1Words& hash, const uint8_t* blocks, size_t count) {
  // hash has a in its lowest word, the instructions want it in the highest.
  constexpr int kReversedWords = 0x1B;
  // Reversing all 16 bytes mends the byte order and also puts the first message word highest.
  const __m128i reversedBytes = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
  __m128i abcd = _mm_loadu_si128(reinterpret_cast<const __m128i*>(hash.data()));
  abcd = _mm_shuffle_epi32(abcd, kReversedWords);
  uint32_t e = hash[4];
  for (; count > 0; --count, blocks += kSha1Block) {
    __m128i w[20];
    for (int i = 0; i < 4; ++i) {
      w[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(blocks) + i), reversedBytes);
    }
    for (int i = 4; i < 20; ++i) {
      const __m128i mixed = _mm_xor_si128(_mm_sha1msg1_epu32(w[i - 4], w[i - 3]), w[i - 2]);
      w[i] = _mm_sha1msg2_epu32(mixed, w[i - 1]);
    }
    const __m128i start = abcd;
    // The first step turns this word left by 30, so it is turned right beforehand and comes out as
    // e itself.
    __m128i before = _mm_set_epi32(std::rotr(e, 30), 0, 0, 0);
    RunRounds<0>(w, abcd, before);
    RunRounds<1>(w + 5, abcd, before);
    RunRounds<2>(w + 10, abcd, before);
    RunRounds<3>(w + 15, abcd, before);
    // before now holds the state after round 76; its a, turned, is e after round 80.
    e += std::rotl(static_cast<uint32_t>(_mm_extract_epi32(before, 3)), 30);
    abcd = _mm_add_epi32(abcd, start);
  }
  _mm_storeu_si128(reinterpret_cast<__m128i*>(hash.data()), _mm_shuffle_epi32(abcd, kReversedWords));
  hash[4] = e;
}

#endif

}  // namespace

void AddSha1BlocksPortably(Sha1Words& hash, const uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += kSha1Block) AddBlock(hash, blocks);
}

void AddSha1Blocks(Sha1Words& hash, const uint8_t* blocks, size_t count) {
#ifdef __x86_64__
  static const bool hasInstructions = HasShaInstructions();
  if (hasInstructions) return AddBlocksByInstructions(hash, blocks, count);
#endif
  AddSha1BlocksPortably(hash, blocks, count);
}

}  // namespace misc
