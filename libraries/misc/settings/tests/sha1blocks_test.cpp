/*
 * Checks SHA-1 in two ways: the whole digest against a published value, and AddSha1Blocks against
 * AddSha1BlocksPortably on random states and data.
 */
#include "misc/settings/sha1blocks.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "misc/settings/krsha1.h"

namespace misc {
namespace {

// FIPS 180-1, appendix C.
TEST(krSha1, DigestsManyBlocks) {
  // These are 15625 whole blocks of 64 bytes, so the padding fills a block of its own.
  const std::string text(1'000'000, 'a');
  krSha1 sha1;
  sha1.Calc(text.data(), text.size());
  EXPECT_EQ(sha1.ToHexString(), "34AA973CD4C4DAA4F61EEB2BDBAD27316534016F");
}

TEST(krSha1, EveryProcessorGivesTheSameDigest) {
  std::mt19937 random(1);
  // The extra byte leaves room for 100 blocks from offset 1, which tests unaligned data.
  std::vector<uint8_t> bytes(100 * kSha1Block + 1);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  for (int i = 0; i < 300; ++i) {
    Sha1Words fast;
    for (uint32_t& word : fast) word = static_cast<uint32_t>(random());
    Sha1Words portable = fast;
    const size_t count = random() % 101, offset = random() % 2;
    AddSha1Blocks(fast, bytes.data() + offset, count);
    AddSha1BlocksPortably(portable, bytes.data() + offset, count);
    EXPECT_EQ(fast, portable) << count << " blocks";
  }
}

}  // namespace
}  // namespace misc
