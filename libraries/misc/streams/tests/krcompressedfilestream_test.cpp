/*
 * Checks the compressed file streams against zlib and bzip2 themselves. Small helpers build
 * reference files with the libraries' one-call functions, and Write and Read pass data through the
 * streams under test in several pieces. The tests compare stored bytes, round trips and exact
 * failure texts. A zlib file is "ZLIB", a 32-bit compressed size, a 32-bit plain size and the
 * data, while a bzip2 file starts with a 64-bit plain size.
 */
#include "misc/streams/krcompressedfilestream.h"

#include <bzlib.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <cstring>
#include <functional>

#include "misc/krexception.h"
#include "misc/tests/scratchfolder.h"

namespace {

using pack::krCompressedInputFileStream;
using pack::krCompressedOutputFileStream;

// Text that compresses about as well as a job.
std::string Sample(size_t size) {
  std::string text;
  text.reserve(size + 16);
  // The product wraps at 32 bits before the remainder is taken, so each number has at most five
  // digits. With its space that is six characters, which the 16 spare bytes take without a
  // reallocation.
  for (uint32_t i = 0; text.size() < size; ++i) text += std::to_string(i * 2654435761u % 100003) + ' ';
  text.resize(size);
  return text;
}

template <class T>
std::string Bytes(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// The same file made by the library's one-call compression.
std::string ZlibFile(const std::string& data) {
  uLongf size = compressBound(data.size());
  std::string packed(size, '\0');
  // The size goes in as the room available and comes back as the bytes used. Level 1 matters,
  // because the writer's output is compared with this byte for byte.
  compress2(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(data.data()),
            data.size(), 1);
  packed.resize(size);
  return "ZLIB" + Bytes(static_cast<uint32_t>(size)) + Bytes(static_cast<uint32_t>(data.size())) + packed;
}

std::string Bzip2File(std::string data) {
  // Twice the data plus 600 bytes is beyond bzip2's worst case of 1 % and 600 bytes more than its
  // input.
  auto size = static_cast<unsigned int>(data.size() * 2 + 600);
  std::string packed(size, '\0');
  BZ2_bzBuffToBuffCompress(packed.data(), &size, data.data(), static_cast<unsigned int>(data.size()), 9, 0,
                           0);
  packed.resize(size);
  return Bytes(uint64_t{data.size()}) + packed;
}

void Write(const misc::krstring& path, const std::string& data, bool useBzip2) {
  krCompressedOutputFileStream stream(path, useBzip2);
  const size_t half = data.size() / 2;
  // Two calls make the writer join pieces. One byte of data gives a first piece of 0 bytes and a
  // second of 1.
  stream.Write(data.data(), half);
  stream.Write(data.data() + half, data.size() - half);
  // Closing here lets a failure raise, as AFullDiskRaisesOnClose expects of Close.
  stream.Close();
}

// Reads in two uneven pieces, for 5000 bytes 1666 and 3334, and returns as many bytes as the
// stream reported. A shorter result therefore means that the data ended early.
std::string Read(const misc::krstring& path, size_t size) {
  krCompressedInputFileStream stream(path);
  std::string data(size, '?');
  const size_t half = size / 3, first = stream.ReadCount(data.data(), half);
  data.resize(first + stream.ReadCount(data.data() + first, size - first));
  return data;
}

std::string Message(const std::function<void()>& action) {
  try {
    action();
  } catch (const misc::krException& error) {
    return misc::ToNarrowString(error.GetMessage());
  }
  return "no exception";
}

TEST(CompressedFile, SmallFilesAreByteForByteThoseOfTheLibraries) {
  const ScratchFolder folder;
  for (const std::string& data : {std::string(), std::string("x"), Sample(700000)}) {
    Write(folder.Path("zlib"), data, false);
    // Comparing inside EXPECT_TRUE keeps a failure from printing 700000 bytes; the size alone
    // names the case.
    EXPECT_TRUE(folder.Stored("zlib") == ZlibFile(data)) << data.size();
    Write(folder.Path("bzip2"), data, true);
    EXPECT_TRUE(folder.Stored("bzip2") == Bzip2File(data)) << data.size();
  }
}

// Beyond 32 MiB, where the writer stores its first blocks.
TEST(CompressedFile, LargeFilesRoundTrip) {
  const ScratchFolder folder;
  const std::string data = Sample((size_t{33} << 20) + 12345);
  Write(folder.Path("zlib"), data, false);
  EXPECT_TRUE(Read(folder.Path("zlib"), data.size()) == data);
  // Dividing the data into blocks may cost at most 0.5 % over compression in one go.
  EXPECT_LT(std::filesystem::file_size(folder.At("zlib")), ZlibFile(data).size() * 1.005);
}

// The writer's blocks are found by their ends. Data that look like one, and files from elsewhere, have to be
// read in another way.
TEST(CompressedFile, BlocksAreReadWhateverTheyHold) {
  const ScratchFolder folder;
  std::string noise(size_t{3} << 20, '\0');
  uint64_t seed = 1;
  for (char& c : noise) c = static_cast<char>((seed = seed * 6364136223846793005u + 1) >> 56);
  // 00 00 FF FF is how a zlib flush ends, so here it stands in the data as a false block end.
  // Random bytes don't shrink, so deflate tends to store them unchanged. The explicit length 4 is
  // needed because the text begins with zeros.
  noise.replace(1000, 4, std::string("\0\0\xFF\xFF", 4));
  const std::string plain = Sample(noise.size() + 1);
  Write(folder.Path("noise"), noise, false);
  Write(folder.Path("plain"), plain, false);
  folder.Store("elsewhere", ZlibFile(plain));
  EXPECT_TRUE(Read(folder.Path("noise"), noise.size()) == noise);
  EXPECT_TRUE(Read(folder.Path("plain"), plain.size()) == plain);
  EXPECT_TRUE(Read(folder.Path("elsewhere"), plain.size()) == plain);

  krCompressedInputFileStream stream(folder.Path("plain"));
  // For zlib data GetSize gives 0, and the plain size is found through GetSizeToReserve. Tagged
  // bzip2 files do report it in GetSize, as RecognisesTheMethod checks.
  EXPECT_EQ(0u, stream.GetSize());
  EXPECT_EQ(plain.size(), stream.GetSizeToReserve());
  std::string damaged = folder.Stored("plain");
  // A zlib stream ends in the Adler-32 of its plain data, so this flips a checksum bit and leaves
  // the compressed data intact.
  damaged[damaged.size() - 1] ^= 1;
  folder.Store("damaged", damaged);
  EXPECT_THROW(Read(folder.Path("damaged"), plain.size()), misc::krException);
}

TEST(CompressedFile, RecognisesTheMethod) {
  const ScratchFolder folder;
  const std::string data = Sample(300000);
  folder.Store("plain", Bzip2File(data) + "behind");
  folder.Store("tagged", "BZIP2" + Bzip2File(data));
  folder.Store("zlib", ZlibFile(data) + "behind");
  for (const char* name : {"plain", "tagged", "zlib"})
    EXPECT_TRUE(Read(folder.Path(name), data.size()) == data) << name;
  EXPECT_EQ(krCompressedInputFileStream(folder.Path("tagged")).GetSize(), data.size());
  // Asking for 9 bytes too many gives a short count with bzip2, but raises with zlib.
  EXPECT_EQ(Read(folder.Path("plain"), data.size() + 9).size(), data.size());
  EXPECT_EQ(Message([&] { Read(folder.Path("zlib"), data.size() + 9); }),
            "misc::krSimpleInputStream::Read: Not enough data in stream left");

  // A job may stand anywhere in the caller's stream.
  std::ifstream stream(folder.At("zlib"));
  // Construction alone must move the caller's stream exactly past the job, though nothing is read
  // from it.
  krCompressedInputFileStream job(stream);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(stream), {}), "behind");
}

TEST(CompressedFile, DamageIsReported) {
  const ScratchFolder folder;
  const std::string zlib = ZlibFile(Sample(5000)), bzip2 = Bzip2File(Sample(5000));
  const std::string inflate =
      "pack::krCompressedInputFileStream::ZLIBReader::ZLIBReader: Failed to decompress data";
  // Overwrites bytes in place, so the length stays the same. Position 4 is the compressed size and
  // 8 the plain size.
  const auto replaced = [](std::string text, size_t position, const std::string& part) {
    return text.replace(position, part.size(), part);
  };
  // Each row damages one thing. "cut header" keeps 9 of the 12 header bytes, and "a byte too few"
  // promises 4999 bytes for a stream that holds 5000. In "no bzip2 data" the first eight
  // characters pass as the size, so the failure comes from what follows them.
  const struct {
    const char* name;
    std::string bytes, message;
  } cases[] = {
      {"cut header", zlib.substr(0, 9), inflate},
      {"cut data", zlib.substr(0, zlib.size() - 1), inflate},
      {"flipped byte", replaced(zlib, zlib.size() / 2, "\x7F\x7F"), inflate},
      {"4 GiB of compressed data", replaced(zlib, 4, "\xFF\xFF\xFF\xFF"), inflate},
      {"4 GiB of data", replaced(zlib, 8, "\xFF\xFF\xFF\xFF"), inflate},
      {"a byte too few", replaced(zlib, 8, Bytes(uint32_t{4999})), inflate},
      {"nothing", "", "pack::krCompressedFile::Open: Couldn't read from the given handle!"},
      {"no bzip2 data", "12345678 no such thing", "Unknown file format!"},
      {"cut bzip2", bzip2.substr(0, bzip2.size() / 2), "Unexpected EOF!"},
      {"flipped bzip2", replaced(bzip2, bzip2.size() / 2, "\x7F\x7F"), "Data error!"},
  };
  for (const auto& row : cases) {
    folder.Store("file", row.bytes);
    EXPECT_EQ(Message([&] { Read(folder.Path("file"), 5000); }), row.message) << row.name;
  }
  EXPECT_EQ(Message([] { Read(L"/no/such", 1); }),
            "pack::krCompressedInputFileStream::krCompressedInputFileStream: File open failed.\n"
            "File: '/no/such' doesn't exist\n");
}

// Bzip2 packs gigabytes of the same byte into some hundreds.
TEST(CompressedFile, SmallBzip2FilesHoldNoLargeOnes) {
  const ScratchFolder folder;
  const std::string most(size_t{64} << 20, '\0');
  const size_t more = 10 << 20;
  folder.Store("most", Bzip2File(most));
  folder.Store("bomb", Bzip2File(most + std::string(more, '\0')));
  // The same 74 MiB of zeros are accepted behind 100000 bytes that compress badly, because these
  // make the file itself larger.
  folder.Store("job", Bzip2File(Sample(100'000) + most + std::string(more, '\0')));
  EXPECT_EQ(Read(folder.Path("most"), most.size()).size(), most.size());
  EXPECT_EQ(Message([&] { Read(folder.Path("bomb"), most.size() + more); }), "Data error!");
  EXPECT_EQ(Read(folder.Path("job"), most.size() + more).size(), most.size() + more);

  // The header claims 2^60 bytes in front of an empty bzip2 stream, whose own 8-byte size is cut
  // off. The amount to reserve must not follow that claim.
  folder.Store("liar", Bytes(uint64_t{1} << 60) + Bzip2File("").substr(8));
  EXPECT_LE(krCompressedInputFileStream(folder.Path("liar")).GetSizeToReserve(), most.size() + more);
}

TEST(CompressedFile, AFullDiskRaisesOnClose) {
  for (const bool useBzip2 : {false, true}) {
    krCompressedOutputFileStream stream(L"/dev/full", useBzip2);
    // Three bytes stay in the buffer, so Write succeeds and the device's refusal shows up only in
    // Close. The failure must last: a second Close and a later Write raise too.
    stream.Write("job", 3);
    for (int i = 0; i < 2; ++i) EXPECT_THROW(stream.Close(), krmiscException);
    EXPECT_THROW(stream.Write("job", 3), krmiscException);
  }
}

}  // namespace
