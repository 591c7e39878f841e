/*
 * Checks the MD5 trailer that guards files, and the SHA-1 class. AddChecksumToFile appends the
 * digest of the contents as 32 lower-case hex digits, and the verifying functions recompute it
 * from everything in front of them. The tests damage, shorten and enlarge such data, and compare
 * digests with fixed values.
 */
#include "misc/streams/krdataintegrityutils.h"

#include <gtest/gtest.h>

#include <fstream>

#include "misc/krexception.h"
#include "misc/settings/krsha1.h"
#include "misc/tests/scratchfolder.h"

namespace {

using misc::krDataIntegrityUtils;

std::string MD5(const std::string& text) {
  return krDataIntegrityUtils::GetMD5(text.data(), text.size());
}

TEST(DataIntegrity, KnownDigests) {
  EXPECT_EQ(MD5(""), "d41d8cd98f00b204e9800998ecf8427e");
  // 14 characters fit into one 64-byte block of MD5, while the 80 digits below need a second one.
  EXPECT_EQ(MD5("message digest"), "f96b697d7cb7938d525a2f31aaf161d0");
  EXPECT_EQ(MD5("12345678901234567890123456789012345678901234567890123456789012345678901234567890"),
            "57edf4a22be3c955ac49da2e2107b67a");
}

TEST(DataIntegrity, TrailerGuardsEveryByte) {
  const ScratchFolder folder;
  const misc::krstring path = folder.Path("job");
  for (const std::string& bytes : {std::string(), std::string("job"), std::string(3 << 20, 'x')}) {
    folder.Store("job", bytes);
    krDataIntegrityUtils::AddChecksumToFile(path);
    std::string guarded = folder.Stored("job");
    EXPECT_EQ(guarded.substr(bytes.size()), MD5(bytes));
    EXPECT_TRUE(krDataIntegrityUtils::VerifyChecksumFromFile(path));
    // Flips a bit in the middle of the data. For the empty file index 0 is already the digest,
    // whose first letter d becomes e, so damage to the trailer is covered as well.
    guarded[bytes.size() / 2] ^= 1;
    folder.Store("job", guarded);
    EXPECT_FALSE(krDataIntegrityUtils::VerifyChecksumFromFile(path));
  }
}

TEST(DataIntegrity, StreamKeepsItsPosition) {
  std::istringstream stream("ab" + MD5("ab"));
  // The check covers the stream from its start, not from the current position: the digest is that
  // of "ab" although reading stands at b. Afterwards the position must be 1 again.
  stream.seekg(1);
  EXPECT_TRUE(krDataIntegrityUtils::VerifyChecksum(stream));
  EXPECT_EQ(stream.get(), 'b');
  // Three bytes can't hold a digest of 32, which raises instead of returning false. The position
  // is restored in this case too.
  std::istringstream tooShort("abc");
  EXPECT_THROW(krDataIntegrityUtils::VerifyChecksum(tooShort), krmiscException);
  EXPECT_EQ(tooShort.get(), 'a');
}

// A file of 4 GiB and 3 bytes whose digest covers its first 3 bytes only; the rest is a hole.
TEST(DataIntegrity, AcceptsTheDigestsOfOldLargeFiles) {
  const ScratchFolder folder;
  folder.Store("job", "abc");
  // In 32 bits the length 2^32 + 3 is 3, hence a digest of "abc". Such files must go on being
  // accepted.
  std::filesystem::resize_file(folder.At("job"), (uint64_t{1} << 32) + 3);
  std::ofstream(folder.At("job"), std::ios_base::app) << MD5("abc");
  EXPECT_TRUE(krDataIntegrityUtils::VerifyChecksumFromFile(folder.Path("job")));
}

TEST(DataIntegrity, FailuresNameTheFile) {
  try {
    krDataIntegrityUtils::VerifyChecksumFromFile(L"/no/such");
    FAIL();
  } catch (const misc::krException& error) {
    EXPECT_EQ(misc::ToNarrowString(error.GetMessage()),
              "misc::krDataIntegrityUtils::VerifyChecksumFromFile: Error 2 No such file or directory opening "
              "file for input : /no/such\nOccurred in krDataIntegrityUtils::VerifyChecksumFromFile");
  }
}

// Feeds the pieces to one state in order, one Calc for each. The digits come out in upper case.
std::string Sha1(std::initializer_list<std::string> pieces) {
  misc::krSha1 state;
  for (const std::string& piece : pieces) state.Calc(piece.data(), piece.size());
  return state.ToHexString();
}

TEST(krSha1, OnePieceGivesTheStandardDigest) {
  EXPECT_EQ(Sha1({""}), "DA39A3EE5E6B4B0D3255BFEF95601890AFD80709");
  EXPECT_EQ(Sha1({"abc"}), "A9993E364706816ABA3E25717850C26C9CD0D89D");
  // SHA-1 adds at least 9 bytes to a message. 55 + 9 just fills a block of 64, 56 spills into a
  // second one, and 64 needs a whole block of padding.
  EXPECT_EQ(Sha1({std::string(55, 'a')}), "C1C8BBDC22796E28C0E15163D20899B65621D65A");
  EXPECT_EQ(Sha1({std::string(56, 'a')}), "C2DB330F6083854C99D4B5BFB6E8F29F201BE699");
  EXPECT_EQ(Sha1({std::string(64, 'a')}), "0098BA824B5C16427BD7A1122A5A442A25EC644D");
}

TEST(krSha1, PiecesAreChained) {
  // Not the digest of "abc" above: where the calls divide the data is part of the result, so
  // callers must keep their pieces as they are.
  EXPECT_EQ(Sha1({"ab", "c"}), "E22A13721F35D49630F65FFB8ACFC1AFA85E35C4");
}

}  // namespace
