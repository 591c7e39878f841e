/*
 * Tests the memory stream and the streams over standard ones, for their contents and for the
 * errors at their limits. Text reads through ReadCount and returns just what arrived, and
 * ErrorCode reduces an exception to its number. Paths such as /dev/full tie some cases to Linux.
 */
#include "misc/streams/krbinstream.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <sstream>
#include <vector>

#include "misc/krexception.h"
#include "misc/streams/krstdstream.h"
#include "misc/tests/scratchfolder.h"

namespace {

std::string Text(misc::krBinInputStream& stream, size_t count) {
  std::string text(count, '?');
  text.resize(stream.ReadCount(text.data(), count));
  return text;
}

unsigned int ErrorCode(const std::function<void()>& action) {
  try {
    action();
  } catch (const misc::krException& error) {
    return error.GetErrorCode();
  }
  // Stands for "nothing was raised" and differs from the codes expected below.
  return 1;
}

TEST(MemoryStream, KeepsTheTailWhenOverwritingInside) {
  misc::krMemoryIOStream stream;
  stream.Write("0123456789", 10);
  stream.SetReadPosition(3);
  // Reading and writing share one position: "abc" covers 3 to 5, and reading goes on at 6. Later
  // "XYZ" at 8 replaces two bytes and adds one.
  stream.Write("abc", 3);
  EXPECT_EQ(stream.GetSize(), 10u);
  EXPECT_EQ(Text(stream, 100), "6789");
  stream.SetReadPosition(8);
  stream.Write("XYZ", 3);
  stream.SetReadPosition(0);
  EXPECT_EQ(Text(stream, 100), "012abc67XYZ");
}

TEST(MemoryStream, ManySmallWritesReadBack) {
  misc::krMemoryIOStream stream;
  std::vector<uint32_t> values(3000000);
  std::iota(values.begin(), values.end(), 7u);
  // Makes 12000000 bytes in tiny steps; a buffer that was copied whole for each of them would take
  // far too long.
  for (const uint32_t value : values) stream.Write(&value, sizeof value);
  ASSERT_EQ(stream.GetSize(), values.size() * 4);
  EXPECT_EQ(std::memcmp(stream.GetHandle(), values.data(), values.size() * 4), 0);
}

TEST(MemoryStream, RefusesPositionsBeyondTheData) {
  misc::krMemoryIOStream stream;
  stream.Write("0123456789", 10);
  // The position just behind the last byte is valid and reads nothing; 11 is refused and changes
  // nothing.
  stream.SetReadPosition(10);
  EXPECT_EQ(Text(stream, 5), "");
  try {
    stream.SetReadPosition(11);
    FAIL();
  } catch (const misc::krIdxRangeException<size_t>& error) {
    EXPECT_EQ(error.GetMessage(), L"Index out of bounds. Max index accepted: 9, index given: 11.");
  }
  EXPECT_EQ(stream.GetReadPosition(), 10u);
}

TEST(MemoryStream, NeverWritesBeyondAttachedMemory) {
  // The 17th byte is the terminator, outside the attached 16, and EXPECT_STREQ relies on it.
  char memory[17] = "................";
  misc::krMemoryIOStream stream;
  stream.Write("old", 3);
  stream.Attach(memory, 16);
  stream.Write("0123456789abcde", 15);
  // One byte is free, so the write must fail as a whole: "f" still finds the last place empty.
  EXPECT_THROW(stream.Write("XY", 2), misc::krException);
  stream.Write("f", 1);
  EXPECT_STREQ(memory, "0123456789abcdef");
  EXPECT_THROW(stream.Attach(nullptr, 5), misc::krMemoryException);
}

TEST(StdStreams, ShortReadsAreCountedAndTheEndRaises) {
  std::istringstream source("abcdefghijklmn");
  misc::krStdInputStream stream(source);
  EXPECT_EQ(Text(stream, 10), "abcdefghij");
  // Asking for the size midway must not move the position; the next read goes on with "k".
  EXPECT_EQ(stream.GetSize(), 14u);
  EXPECT_EQ(Text(stream, 10), "klmn");
  EXPECT_EQ(ErrorCode([&] { Text(stream, 1); }), 10012u);
}

TEST(StdStreams, FilesRoundTripAndFailuresAreRaised) {
  const ScratchFolder folder;
  const misc::krstring path = folder.Path("bytes");
  // Bytes that a text mode could change or stop at; the length is given because the second one is
  // null.
  const std::string bytes("a\0\r\n\x1a\xff", 6);
  misc::krStdOutputStream(path).Write(bytes.data(), bytes.size());
  misc::krStdInputStream input(path);
  EXPECT_EQ(Text(input, 20), bytes);

  EXPECT_EQ(ErrorCode([] { misc::krStdInputStream(L"/no/such/file"); }), 3601u);
  // Linux lets a directory be opened for reading, so the constructor has to find out itself.
  EXPECT_EQ(ErrorCode([] { misc::krStdInputStream(L"/tmp"); }), 3601u);
  EXPECT_EQ(ErrorCode([] {
              // The device opens normally but refuses data like a full disk, at the latest when
              // the buffer is flushed.
              misc::krStdOutputStream full(L"\\dev\\full");
              full.Write("x", 1);
              full.Flush();
            }),
            2149u);
}

TEST(StdMemoryInputStream, SeeksInsideTheDataOnly) {
  misc::krStdMemoryInputStream stream("0123456789", 10);
  EXPECT_EQ(stream.seekg(4).get(), '4');
  EXPECT_EQ(stream.seekg(-2, std::ios_base::end).get(), '8');
  // A request for the output side fails without moving, so the next byte is still "9".
  EXPECT_EQ(stream.rdbuf()->pubseekoff(0, std::ios_base::beg, std::ios_base::out), std::streampos(-1));
  EXPECT_EQ(stream.get(), '9');
  EXPECT_TRUE(stream.seekg(11).fail());
  // tellg gives -1 while the stream is marked as failed; the position itself is at the end.
  stream.clear();
  EXPECT_EQ(stream.tellg(), std::streampos(10));
}

}  // namespace
