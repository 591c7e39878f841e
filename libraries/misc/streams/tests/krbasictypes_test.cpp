/*
 * Checks the byte format of the basic types from both sides. Written collects in memory what a
 * lambda writes, and Source puts a reader in front of given bytes. The tests compare the written
 * bytes with literal ones, send values through both, and feed the reader older widths or damaged
 * data. The file test also checks what is left on disk after a failed read.
 */
#include "misc/streams/krbasictypes.h"

#include <gtest/gtest.h>

#include <functional>

#include "misc/krexception.h"
#include "misc/tests/scratchfolder.h"

namespace {

using misc::krBIBasicTypes;
using misc::krBinaryWidths;
using misc::krBOBasicTypes;

std::string Written(const std::function<void(krBOBasicTypes&)>& write, bool compact = false) {
  misc::krMemoryIOStream stream;
  krBOBasicTypes writer(stream, compact);
  write(writer);
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

// The stream is declared before the reader that is built on it. Writing moves the position that
// reading uses, so it must go back to 0.
struct Source {
  explicit Source(const std::string& bytes, const krBinaryWidths& widths = {}) : reader(stream, widths) {
    stream.Write(bytes.data(), bytes.size());
    stream.SetReadPosition(0);
  }
  misc::krMemoryIOStream stream;
  krBIBasicTypes reader;
};

// Takes int so that values above 0x7F need no cast in the lists.
std::string Bytes(std::initializer_list<int> values) {
  return {values.begin(), values.end()};
}

TEST(BasicTypes, BytesAreAsDocumented) {
  EXPECT_EQ(Written([](auto& w) { w.Write(L"abc"); }),
            Bytes({3, 0, 0, 0, 0, 0, 0, 0, 'a', 0, 'b', 0, 'c', 0}));
  // A character beyond 16 bits counts as two units: U+1F600 is the pair D83D DE00, each stored low
  // byte first.
  EXPECT_EQ(Written([](auto& w) { w.Write(L"\U0001F600"); }),
            Bytes({2, 0, 0, 0, 0, 0, 0, 0, 0x3D, 0xD8, 0x00, 0xDE}));
  EXPECT_EQ(Written([](auto& w) { w.Write(true); }), Bytes({1}));
  EXPECT_EQ(Written([](auto& w) { w.Write(-2); }), Bytes({0xFE, 0xFF, 0xFF, 0xFF}));
  // Compact form leaves size_t at eight bytes but cuts unsigned int to its low 16 bits: 70000 is
  // 0x11170, and 0x1170 remains, which reads back as 4464.
  EXPECT_EQ(Written([](auto& w) { w.Write(size_t{5}); }, true), Bytes({5, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(Written([](auto& w) { w.Write(70000u); }, true), Bytes({0x70, 0x11}));
}

TEST(BasicTypes, CompactValuesReadBackNarrowed) {
  const std::string integers = Written(
      [](auto& w) {
        w.Write(70000u);
        w.Write(-2);
      },
      true);
  Source source(integers, {.compact = true});
  EXPECT_EQ(source.reader.Read<uint32_t>(), 4464u);
  EXPECT_EQ(source.reader.Read<int32_t>(), -2);

  // Compact doubles come back rounded to six decimals. The comparison is exact, so the reader must
  // return the very double that the short literal stands for.
  const double cases[][2] = {
      {0.1234567, 0.123457}, {-0.1234567, -0.123457}, {3.14159265358979, 3.141593}, {1.0000005, 1.0}, {0, 0}};
  for (const auto& [value, restored] : cases) {
    Source one(Written([&](auto& w) { w.Write(value); }, true), {.compact = true});
    EXPECT_EQ(one.reader.Read<double>(), restored);
    // Arrays must round just as single values do.
    Source array(Written([&](auto& w) { w.template WriteArray<double>(&value, 1); }, true),
                 {.compact = true});
    std::vector<double> values;
    array.reader.ReadArray<double>(values, 1);
    EXPECT_EQ(values, std::vector<double>{restored});
  }
}

TEST(BasicTypes, OldWidthsAreUnderstood) {
  struct Case {
    std::string bytes;
    krBinaryWidths widths;
  };
  // The same text in four layouts: the count takes eight, four or two bytes, and a character two
  // or one.
  const Case cases[] = {
      {Bytes({2, 0, 0, 0, 0, 0, 0, 0, 'a', 0, 0xE9, 0}), {}},
      {Bytes({2, 0, 0, 0, 0, 0, 0, 0, 'a', 0xE9}), {.twoByteCharacters = false}},
      {Bytes({2, 0, 0, 0, 'a', 0, 0xE9, 0}), {.eightByteSizes = false}},
      {Bytes({2, 0, 'a', 0, 0xE9, 0}), {.compact = true, .eightByteSizes = false}},
  };
  for (const Case& row : cases) {
    Source source(row.bytes, row.widths);
    misc::krstring text;
    source.reader.Read(text);
    EXPECT_EQ(text, L"a\u00E9");
    // Bytes left over would show a wrong width even if the text came out right.
    EXPECT_EQ(source.stream.GetReadPosition(), row.bytes.size());
  }
}

// Three doubles without gaps, so that a record can be treated as 24 bytes of doubles.
struct Point {
  double x, y, z;
  bool operator==(const Point&) const = default;
};

TEST(BasicTypes, ArraysOfRecordsRoundTripAcrossBlocks) {
  std::vector<Point> points(200000);
  for (size_t i = 0; i < points.size(); ++i) points[i] = {i * 0.1, -1.0 * i, 1e300 / (i + 1)};
  Source source(Written([&](auto& w) { w.template WriteArray<double>(points.data(), points.size()); }));
  // The count given is one of records, and it isn't stored: 200000 points make exactly 4800000
  // bytes.
  ASSERT_EQ(source.stream.GetSize(), points.size() * 24);
  std::vector<Point> read;
  source.reader.ReadArray<double>(read, points.size());
  EXPECT_EQ(read, points);
}

// A damaged count must end in the coded error and not in an allocation of its size.
TEST(BasicTypes, ShortDataRaises2018) {
  const std::function<void(krBIBasicTypes&)> reads[] = {
      [](auto& r) { r.template Read<uint64_t>(); },
      [](auto& r) {
        misc::krstring text;
        r.Read(text);
      },
      [](auto& r) {
        std::vector<double> values;
        // Times 8 this stays just below 2^63, so the size in bytes doesn't wrap round to a small
        // one.
        r.template ReadArray<double>(values, UINT64_MAX / 16);
      },
  };
  for (const auto& read : reads) {
    // Seven bytes are too few for a count; twelve hold a gigantic count and four bytes of data.
    for (const std::string& bytes : {std::string(7, '\x7F'), std::string(12, '\x7F')}) {
      // Twelve bytes are enough for a single uint64_t, so that read would rightly succeed.
      if (bytes.size() == 12 && &read == &reads[0]) continue;
      Source source(bytes);
      try {
        read(source.reader);
        ADD_FAILURE();
      } catch (const krmiscException& error) {
        EXPECT_EQ(error.GetErrorCode(), 2018u);
      }
    }
  }
}

TEST(BasicTypes, FilesTravelInsideTheStream) {
  const ScratchFolder folder;
  std::string bytes(2000000, '\0');
  // The pattern repeats only after 2^21 bytes, more than the file has, so a lost, doubled or moved
  // block shows.
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 2654435761u >> 13);
  folder.Store("machine", bytes);
  folder.Store("empty", "");
  folder.Store("target", "old");
  Source source(Written([&](auto& w) {
    w.Write(misc::krFile(folder.Path("machine")));
    w.Write(misc::krFile(folder.Path("empty")));
    // Poses as a third file that announces five bytes and has one.
    w.Write(uint64_t{5});
    w.Write('x');
  }));
  const misc::krFile target(folder.Path("target")), copy(folder.Path("copy"));
  source.reader.Read(copy);
  EXPECT_TRUE(folder.Stored("copy") == bytes);
  // The empty file must replace the two million bytes of the first copy.
  source.reader.Read(copy);
  EXPECT_EQ(folder.Stored("copy"), "");
  EXPECT_THROW(source.reader.Read(target), krmiscException);
  EXPECT_EQ(folder.Stored("target"), "old");
  // The three stored files and the copy; the failed read may leave no partial file behind.
  EXPECT_EQ(folder.CountEntries(), 4u);

  try {
    Written([](auto& w) { w.Write(misc::krFile(L"\\no\\such")); });
    ADD_FAILURE();
  } catch (const misc::krException& error) {
    EXPECT_EQ(error.GetMessage(), L"File \\no\\such can not be open ");
  }
}

}  // namespace
