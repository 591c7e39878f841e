// Binary streams whose bytes are stored compressed.
//
// A zlib file is "ZLIB", the compressed and the uncompressed length (32 bits each) and one zlib stream. A
// bzip2 file is the uncompressed length (64 bits) and one bzip2 stream. More may follow behind either.
#pragma once

#include <fstream>
#include <memory>

#include "misc/streams/krbinstream.h"

namespace pack {

class KR_EXPORT krCompressedOutputFileStream : public misc::krBinOutputStream {
 public:
  // Creates or truncates the file.
  explicit krCompressedOutputFileStream(const misc::krstring& path, bool useBzip2 = false);
  // Starts at the stream's position. The stream must be seekable and outlive this one.
  explicit krCompressedOutputFileStream(std::ostream& stream, bool useBzip2 = false);
  // Closes the file if nobody did, but can't report a failure then.
  ~krCompressedOutputFileStream() override;

  // zlib takes up to 4 GiB - 1 bytes in all.
  void Write(const void* data, size_t count) override;
  // Completes the file. Call it before the file is put to use; nothing can be written afterwards. It raises
  // again when a write has failed, and the file then stays unreadable.
  void Close();

  class Writer;

 private:
  std::unique_ptr<std::ofstream> file_;
  std::unique_ptr<Writer> writer_;
  bool hasFailed_ = false;
};

class KR_EXPORT krCompressedInputFileStream : public misc::krBinInputStream {
 public:
  // Recognises the method. A zlib file is read and checked as a whole now, a bzip2 file as it is used.
  explicit krCompressedInputFileStream(const misc::krstring& path);
  explicit krCompressedInputFileStream(std::istream& stream);
  ~krCompressedInputFileStream() override;

  // zlib raises when there are fewer bytes, bzip2 delivers what there is.
  void Read(void* buffer, size_t& count) override;
  // The uncompressed size of a bzip2 file, 0 for zlib.
  size_t GetSize() override;
  size_t GetSizeToReserve() override;

  class Reader;

 private:
  void Open(std::istream& stream);

  std::unique_ptr<std::ifstream> file_;
  std::unique_ptr<Reader> reader_;
};

}  // namespace pack
