// Binary streams over the standard library's byte streams, and the reverse for memory.
#pragma once

#include <fstream>
#include <istream>
#include <memory>
#include <ostream>
#include <streambuf>

#include "misc/streams/krbinstream.h"

namespace misc {

class KR_EXPORT krStdInputStream : public krBinInputStream {
 public:
  // Reads the caller's stream, which must outlive this one.
  explicit krStdInputStream(std::istream& stream) : stream_(&stream) {}
  // Opens a file; 3601 when that fails.
  explicit krStdInputStream(const krstring& path);

  // The last bytes may be fewer than asked for; 10012 when there are none left.
  void Read(void* buffer, size_t& count) override;
  // 0 for a stream that has no end to seek to.
  size_t GetSize() override;

 private:
  std::unique_ptr<std::istream> owned_;
  std::istream* stream_;
};

// Every failure raises 2149.
class KR_EXPORT krStdOutputStream : public krBinOutputStream {
 public:
  // Writes to the caller's stream, which must outlive this one.
  explicit krStdOutputStream(std::ostream& stream) : stream_(&stream) {}
  // Creates or truncates a file.
  explicit krStdOutputStream(const krstring& path);

  void Write(const void* data, size_t count) override;
  void Flush() override;
  // Flushes, and closes a file that was opened by path. Call it before the file is put to use: the
  // destructor can't report a full disk.
  void Close();
  size_t GetSize() override;

 private:
  std::unique_ptr<std::ofstream> owned_;
  std::ostream* stream_;
};

// A standard stream that reads a block of memory, which stays the caller's.
class KR_EXPORT krStdMemoryInputStream : public std::istream {
 public:
  krStdMemoryInputStream(const char* data, size_t size);

 private:
  class MemoryBuffer : public std::streambuf {
   public:
    MemoryBuffer(const char* data, size_t size);

   protected:
    // A position outside the data fails and leaves the stream at its end.
    pos_type seekoff(off_type offset, std::ios_base::seekdir direction,
                     std::ios_base::openmode which) override;
    pos_type seekpos(pos_type position, std::ios_base::openmode which) override;
  };
  MemoryBuffer buffer_;
};

}  // namespace misc
