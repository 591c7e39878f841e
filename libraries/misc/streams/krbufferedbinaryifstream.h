// Reads a file from front to end while a thread of its own fetches the next pages, so that parsing and
// reading overlap.
#pragma once

#include <cstddef>
#include <memory>
#include <string_view>

#include "misc/krstring.h"
#include "platform/os/krexport.h"

namespace misc {

class KR_EXPORT krBufferedBinaryIFStream {
 public:
  // Up to bufferSize bytes are read ahead, a page at a time. Sizes of 0, a page larger than the buffer and a
  // missing file raise.
  krBufferedBinaryIFStream(const krstring& path, size_t bufferSize, size_t pageSize);
  ~krBufferedBinaryIFStream();

  uint64_t GetFileSize() const;
  // Copies the next bytes and returns how many there were. A file that can't be read up to the size that it
  // had at first raises 10012.
  size_t Read(void* buffer, size_t count);
  // The next bytes in place, valid until the next call; empty at the end of the file.
  std::string_view ReadBlock();

 private:
  struct Data;
  std::unique_ptr<Data> data_;
  std::string_view unread_;  // of the current page
};

}  // namespace misc
