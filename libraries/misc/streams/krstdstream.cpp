/*
 * Passes block reads and writes on to standard streams and turns their failures into coded
 * exceptions. An object made from a path owns its file stream, and one made from a caller's stream
 * only points to it; the methods go through the same pointer in both cases. Sizes are found by
 * seeking in the stream buffer and going back. The memory stream works the other way round and
 * shows a block of memory as a standard input stream.
 */
#include "misc/streams/krstdstream.h"

#include "misc/krexception.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"

namespace misc {
namespace {

// Distance of the end from the beginning; the position stays. The stream's own state is left alone.
size_t SizeOf(std::streambuf* buffer, std::ios_base::openmode side) {
  const std::streambuf::pos_type failed(-1);
  if (!buffer) return 0;
  const auto position = buffer->pubseekoff(0, std::ios_base::cur, side);
  if (position == failed) return 0;
  const auto end = buffer->pubseekoff(0, std::ios_base::end, side);
  // Goes back before the result is judged, so a failed seek to the end doesn't move the position
  // either.
  buffer->pubseekpos(position, side);
  return end == failed ? 0 : static_cast<size_t>(std::streamoff(end));
}

}  // namespace

krStdInputStream::krStdInputStream(const krstring& path) {
  auto file = std::make_unique<std::ifstream>();
  if (!os::OpenInput(*file->rdbuf(), path.Wide())) throw krmiscException(3601);
  owned_ = std::move(file);
  stream_ = owned_.get();
}

void krStdInputStream::Read(void* buffer, size_t& count) {
  try {
    // A short read isn't good either: with 4 bytes left and 10 wanted, the count becomes 4 below,
    // and only the next call finds 0 and raises.
    if (stream_->read(static_cast<char*>(buffer), static_cast<std::streamsize>(count)).good()) return;
  } catch (const std::exception&) {
    throw krmiscException(10012);
  }
  count = static_cast<size_t>(stream_->gcount());
  if (count == 0) throw krmiscException(10012);
}

size_t krStdInputStream::GetSize() {
  return SizeOf(stream_->rdbuf(), std::ios_base::in);
}

// The file stream is declared before the pointer and so exists when the pointer is set.
krStdOutputStream::krStdOutputStream(const krstring& path)
    : owned_(std::make_unique<std::ofstream>(
          os::ToNativePath(path.Wide()), std::ios_base::out | std::ios_base::trunc | std::ios_base::binary)),
      stream_(owned_.get()) {
  if (!stream_->good()) throw krmiscException(2149);
}

void krStdOutputStream::Write(const void* data, size_t count) {
  try {
    if (stream_->write(static_cast<const char*>(data), static_cast<std::streamsize>(count)).good()) return;
  } catch (const std::exception&) {
  }
  throw krmiscException(2149);
}

void krStdOutputStream::Flush() {
  try {
    if (stream_->flush().good()) return;
  } catch (const std::exception&) {
  }
  throw krmiscException(2149);
}

void krStdOutputStream::Close() {
  Flush();
  // Closes the buffer itself because its result tells of a failure. A second Close on an owned
  // file raises too, since it is no longer open.
  if (owned_ && !owned_->rdbuf()->close()) throw krmiscException(2149);
}

size_t krStdOutputStream::GetSize() {
  return SizeOf(stream_->rdbuf(), std::ios_base::out);
}

krStdMemoryInputStream::krStdMemoryInputStream(const char* data, size_t size)
    : std::istream(nullptr), buffer_(data, size) {
  // The base is constructed before the buffer member, so it starts with none and is marked bad;
  // setting the buffer clears that mark.
  rdbuf(&buffer_);
}

krStdMemoryInputStream::MemoryBuffer::MemoryBuffer(const char* data, size_t size) {
  // The get area is never written to.
  char* begin = const_cast<char*>(data);
  setg(begin, begin, begin + size);
}

std::streambuf::pos_type krStdMemoryInputStream::MemoryBuffer::seekoff(off_type offset,
                                                                       std::ios_base::seekdir direction,
                                                                       std::ios_base::openmode which) {
  if (!(which & std::ios_base::in)) return pos_type(off_type(-1));
  const off_type size = egptr() - eback();
  const off_type base = direction == std::ios_base::beg   ? 0
                        : direction == std::ios_base::cur ? gptr() - eback()
                                                          : size;
  // Compares without adding first, so a huge offset can't overflow. With 10 bytes, -2 from the end
  // gives base 10 and position 8; 10 from the beginning is still inside, 11 isn't.
  const bool inside = offset >= -base && offset <= size - base;
  setg(eback(), inside ? eback() + base + offset : egptr(), egptr());
  return inside ? pos_type(base + offset) : pos_type(off_type(-1));
}

std::streambuf::pos_type krStdMemoryInputStream::MemoryBuffer::seekpos(pos_type position,
                                                                       std::ios_base::openmode which) {
  return seekoff(off_type(position), std::ios_base::beg, which);
}

}  // namespace misc
