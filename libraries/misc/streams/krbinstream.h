// Byte streams: what every binary reader and writer of the library works on.
//
// Positions and counts are in bytes. A stream is used by one thread at a time.
#pragma once

#include <cstddef>

#include "misc/krstring.h"
#include "platform/os/krexport.h"

namespace misc {

class KR_EXPORT krBinStream {
 public:
  krBinStream() = default;
  krBinStream(const krBinStream&) = delete;
  krBinStream& operator=(const krBinStream&) = delete;
  virtual ~krBinStream();

  // The stream's bytes when they lie in memory as one block of GetSize bytes, else null.
  virtual const void* GetHandle() const { return nullptr; }
  // Size of the whole stream; 0 when it is not known.
  virtual size_t GetSize() { return 0; }
  // How much there can be at most to read into memory. Zlib files tell it only here; 0 when it is not known.
  virtual size_t GetSizeToReserve() { return GetSize(); }
};

class KR_EXPORT krBinInputStream : public virtual krBinStream {
 public:
  // Copies at most count bytes and sets count to how many there were.
  virtual void Read(void* buffer, size_t& count) = 0;
  // The same, with the number returned.
  size_t ReadCount(void* buffer, size_t count) {
    Read(buffer, count);
    return count;
  }
};

class KR_EXPORT krBinOutputStream : public virtual krBinStream {
 public:
  // Stores all bytes or raises.
  virtual void Write(const void* data, size_t count) = 0;
  // Hands everything written so far to the system, or raises.
  virtual void Flush() {}
};

// A stream for writing and then reading, which share one position.
class KR_EXPORT krBinIOStream : public krBinInputStream, public krBinOutputStream {};

// A block of memory: its own one grows as needed, an attached one is fixed and stays the caller's.
class KR_EXPORT krMemoryIOStream : public krBinIOStream {
 public:
  krMemoryIOStream() = default;
  ~krMemoryIOStream() override;

  // Reads and writes the caller's memory from now on; all of it counts as data.
  // Null raises krMemoryException.
  void Attach(void* memory, size_t size);

  // Never raises; at the end there are 0 bytes.
  void Read(void* buffer, size_t& count) override;
  // Go back to 0 to read what was written. Positions beyond the end of the data raise krIdxRangeException.
  void SetReadPosition(size_t position);
  size_t GetReadPosition() const { return position_; }

  // Overwrites from the position on. Raises when an attached block is full or memory runs out; the stream
  // then stays as it was.
  void Write(const void* data, size_t count) override;

  const void* GetHandle() const override { return buffer_; }
  size_t GetSize() override { return size_; }

 private:
  void Grow(size_t missing);

  unsigned char* buffer_ = nullptr;
  size_t size_ = 0;
  size_t capacity_ = 0;
  size_t position_ = 0;
  bool attached_ = false;
};

}  // namespace misc
