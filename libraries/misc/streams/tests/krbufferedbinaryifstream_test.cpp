/*
 * Tests a file stream that reads pages into a buffer, across many sizes of file, buffer and page.
 * Read and ReadBlock are mixed to show that they continue each other. Other cases cover leaving
 * early, running without threads, a file that shrinks and sizes that are refused.
 */
#include "misc/streams/krbufferedbinaryifstream.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"
#include "misc/tests/scratchfolder.h"
#include "misc/tests/withoutthreads.h"

namespace {

using misc::krBufferedBinaryIFStream;

TEST(krBufferedBinaryIFStream, DeliversTheFileWhateverThePages) {
  const ScratchFolder folder;
  std::string bytes(10000, '\0');
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 2654435761u >> 13);
  for (const size_t size : {0, 1, 10, 4096, 10000}) {
    folder.Store("file", bytes.substr(0, size));
    // Includes a buffer of a single page and buffers that aren't a multiple of the page, such as
    // 10 and 3.
    for (const auto& [buffer, page] :
         {std::pair{4, 4}, {10, 3}, {4096, 1024}, {1 << 20, 1 << 17}, {4097, 4096}}) {
      krBufferedBinaryIFStream stream(folder.Path("file"), buffer, page);
      std::string read;
      // Steps of 1 to 7 bytes in turn make the reads meet the page borders at changing places.
      for (size_t step = 1;; step = step % 7 + 1) {
        char part[7];
        const size_t count = stream.Read(part, step);
        read.append(part, count).append(stream.ReadBlock());
        if (count == 0) break;
      }
      EXPECT_TRUE(read == bytes.substr(0, size)) << size << " bytes, pages of " << page;
      EXPECT_EQ(stream.ReadBlock(), "");
    }
  }
}

TEST(krBufferedBinaryIFStream, CanBeLeftEarly) {
  const ScratchFolder folder;
  folder.Store("file", std::string(100000, 'x'));
  // Destroys the stream with nearly all of the file unread; the repeats give a fault of timing a
  // chance to show.
  for (int i = 0; i < 100; ++i)
    EXPECT_EQ(krBufferedBinaryIFStream(folder.Path("file"), 20, 10).ReadBlock().size(), 10u);
}

TEST(krBufferedBinaryIFStream, ReadsWithoutThreads) {
  ExpectWithoutThreads([] {
    krBufferedBinaryIFStream stream(L"/proc/self/exe", 20000, 10000);
    // One byte more than the file has, so that the read runs into the end and must return the true
    // count.
    std::string read(stream.GetFileSize() + 1, '\0');
    return stream.Read(read.data(), read.size()) == stream.GetFileSize();
  });
}

// A file that shrinks must not end in old bytes of the buffer.
TEST(krBufferedBinaryIFStream, AShortFileRaises) {
  const ScratchFolder folder;
  folder.Store("file", std::string(1 << 20, 'x'));
  krBufferedBinaryIFStream stream(folder.Path("file"), 20000, 10000);
  // The buffer holds 20000 bytes, so most of the file is still unread when it is cut.
  std::filesystem::resize_file(folder.At("file"), 100000);
  std::string read(1 << 20, '?');
  EXPECT_THROW(stream.Read(read.data(), read.size()), krmiscException);
}

TEST(krBufferedBinaryIFStream, RefusesBadSizes) {
  const struct {
    size_t buffer, page;
    const wchar_t* message;
  } cases[] = {
      {1000, 2000, L"Error! Buffer page size cannot be larger than the overall buffer size"},
      {0, 0, L"Error! Buffer size cannot be zero"},
      {1000, 0, L"Error! Buffer page size cannot be zero"},
      {1000, 1000, L"Error! File does not exist or is inaccessible"},
  };
  // The path never exists, so the first three messages also show that sizes are checked before the
  // file is opened, and the buffer's zero before the page's.
  for (const auto& row : cases) {
    try {
      krBufferedBinaryIFStream(L"/no/such", row.buffer, row.page);
      ADD_FAILURE();
    } catch (const misc::krException& error) {
      EXPECT_EQ(error.GetMessage(), row.message);
    }
  }
}

}  // namespace
