/*
 * Implements the stream over one block of memory, either its own from realloc or one attached by
 * the caller. Reading and writing move the same position, which never exceeds the size, just as
 * the size never exceeds the capacity; the subtractions below rely on this.
 */
#include "misc/streams/krbinstream.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "misc/krexception.h"
#include "platform/os/largepages.h"

namespace misc {

krBinStream::~krBinStream() = default;

krMemoryIOStream::~krMemoryIOStream() {
  if (!attached_) std::free(buffer_);
}

void krMemoryIOStream::Attach(void* memory, size_t size) {
  // Checked before anything changes, so a refused call leaves the old block in use.
  if (!memory) throw krMemoryException(size);
  if (!attached_) std::free(buffer_);
  buffer_ = static_cast<unsigned char*>(memory);
  size_ = capacity_ = size;
  position_ = 0;
  attached_ = true;
}

void krMemoryIOStream::Read(void* buffer, size_t& count) {
  count = std::min(count, size_ - position_);
  if (count) std::memcpy(buffer, buffer_ + position_, count);
  position_ += count;
}

void krMemoryIOStream::SetReadPosition(size_t position) {
  // The position equal to the size is allowed: reading there yields nothing and writing appends.
  if (position > size_) throw krIdxRangeException<size_t>(size_ ? size_ - 1 : 0, position);
  position_ = position;
}

// Whole blocks, but at least half as much again, so that many small writes cost linear time.
void krMemoryIOStream::Grow(size_t missing) {
  constexpr size_t kBlock = 2048;
  const size_t least = (missing / kBlock + 1) * kBlock;
  if (least < missing || least > SIZE_MAX - capacity_) throw krMemoryException(missing);
  // With a capacity of 8192 and 1 byte missing, least is 2048 but half the capacity is 4096, so
  // the block grows to 12288.
  size_t capacity = capacity_ + std::max(least, std::min(capacity_ / 2, SIZE_MAX - capacity_));
  void* grown = std::realloc(buffer_, capacity);
  // A failed realloc keeps the old block, so the smaller size can still be tried.
  if (!grown) {
    capacity = capacity_ + least;
    grown = std::realloc(buffer_, capacity);
  }
  if (!grown) throw krMemoryException(capacity);
  buffer_ = static_cast<unsigned char*>(grown);
  os::UseLargePages(buffer_, capacity);
  capacity_ = capacity;
}

void krMemoryIOStream::Write(const void* data, size_t count) {
  const size_t room = capacity_ - position_;
  if (room < count) {
    if (attached_)
      throw krException(0, L"krMemoryIOStream::Write -> Attempt to write beyond attached memory!");
    Grow(count - room);
  }
  if (count) std::memcpy(buffer_ + position_, data, count);
  position_ += count;
  size_ = std::max(size_, position_);
}

}  // namespace misc
