// The compression function of SHA-1, FIPS 180-1.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace misc {

using Sha1Words = std::array<uint32_t, 5>;
constexpr size_t kSha1Block = 64;

// Takes in whole blocks, with the processor's own instructions where it has them.
void AddSha1Blocks(Sha1Words& hash, const uint8_t* blocks, size_t count);
// The same on any processor.
void AddSha1BlocksPortably(Sha1Words& hash, const uint8_t* blocks, size_t count);

}  // namespace misc
