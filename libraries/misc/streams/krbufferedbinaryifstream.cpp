/*
 * Reads a file front to back through a ring of pages that a second thread fills ahead of the
 * consumer. Read copies out of the current page and ReadBlock hands out the rest of it without
 * copying; both call GetNextPage once it is used up, which frees its slot for the reader thread.
 * The counters produced and consumed, guarded by the mutex, decide who may touch a slot. If no
 * thread can be started, GetNextPage fetches the pages itself.
 */
#include "misc/streams/krbufferedbinaryifstream.h"

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <fstream>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include "misc/krexception.h"
#include "platform/os/files.h"
#include "platform/os/largepages.h"

namespace misc {

// Page p lies in slot p modulo the number of slots. The reader thread fills a slot only after the consumer
// has left it.
struct krBufferedBinaryIFStream::Data {
  Data(std::filebuf&& openFile, uint64_t size, size_t slots, size_t pageSize)
      : file(std::move(openFile)),
        fileSize(size),
        pageSize(pageSize),
        slots(slots),
        ring(std::make_unique_for_overwrite<char[]>(slots * pageSize)) {
    try {
      reader = std::thread([this] { ReadAhead(); });
    } catch (const std::system_error&) {
      // Without more threads each page is read when its turn comes.
    }
  }
  ~Data() {
    {
      // Setting the flag under the mutex keeps the reader from missing it between its test and its
      // sleep.
      const std::lock_guard lock(mutex);
      isStopped = true;
    }
    changed.notify_all();
    if (reader.joinable()) reader.join();
  }

  char* GetSlot(uint64_t page) { return ring.get() + page % slots * pageSize; }
  size_t GetSize(uint64_t page) const {
    // The last page may be shorter: 10 bytes in pages of 4 leave 2 for page 2.
    return static_cast<size_t>(std::min<uint64_t>(pageSize, fileSize - page * pageSize));
  }

  // Reads on from where the file stands, so pages must be fetched in order. An exception must not
  // leave the reader thread, as that would end the program.
  bool Fetch(uint64_t page) {
    try {
      const auto size = static_cast<std::streamsize>(GetSize(page));
      return file.sgetn(GetSlot(page), size) == size;
    } catch (const std::exception&) {
      return false;
    }
  }

  void ReadAhead() {
    os::UseLargePages(ring.get(), slots * pageSize);
    std::unique_lock lock(mutex);
    while (produced * pageSize < fileSize && !hasFailed) {
      // The page in use is not yet counted as consumed, so its slot is not overwritten.
      changed.wait(lock, [this] { return isStopped || produced - consumed < slots; });
      if (isStopped) return;
      // The consumer can take finished pages during the slow read, as this slot is not yet counted
      // as produced.
      lock.unlock();
      const bool isComplete = Fetch(produced);
      lock.lock();
      isComplete ? void(++produced) : void(hasFailed = true);
      changed.notify_all();
    }
  }

  // Gives back the page in use and waits for the next one.
  std::string_view GetNextPage() {
    std::unique_lock lock(mutex);
    if (std::exchange(isInUse, false)) ++consumed;
    changed.notify_all();
    if (consumed * pageSize >= fileSize) return {};
    if (!reader.joinable()) produced += Fetch(produced), hasFailed = produced <= consumed;
    changed.wait(lock, [this] { return produced > consumed || hasFailed; });
    // Pages read before a failure are still delivered; the error comes when the first missing one
    // is due.
    if (produced <= consumed) throw krmiscException(10012);
    isInUse = true;
    return {GetSlot(consumed), GetSize(consumed)};
  }

  std::filebuf file;
  const uint64_t fileSize;
  const size_t pageSize, slots;
  const std::unique_ptr<char[]> ring;

  std::mutex mutex;
  std::condition_variable changed;
  uint64_t produced = 0, consumed = 0;  // in pages
  bool isInUse = false, isStopped = false, hasFailed = false;
  std::thread reader;  // last, as it uses all the others
};

krBufferedBinaryIFStream::krBufferedBinaryIFStream(const krstring& path, size_t bufferSize, size_t pageSize) {
  if (pageSize > bufferSize)
    throw krException(0, L"Error! Buffer page size cannot be larger than the overall buffer size");
  if (bufferSize == 0) throw krException(0, L"Error! Buffer size cannot be zero");
  if (pageSize == 0) throw krException(0, L"Error! Buffer page size cannot be zero");
  std::filebuf file;
  if (!os::OpenInput(file, path.Wide()))
    throw krException(0, L"Error! File does not exist or is inaccessible");
  const std::streamoff end = file.pubseekoff(0, std::ios_base::end);
  const uint64_t size = end > 0 ? static_cast<uint64_t>(end) : 0;
  file.pubseekpos(0);
  const auto countPages = [&](uint64_t bytes) { return bytes / pageSize + (bytes % pageSize != 0); };
  // An empty file gets no slots, which is fine because no page of it is ever fetched.
  const auto slots = static_cast<size_t>(std::min(countPages(size), countPages(bufferSize)));
  data_ = std::make_unique<Data>(std::move(file), size, slots, pageSize);
}

krBufferedBinaryIFStream::~krBufferedBinaryIFStream() = default;

uint64_t krBufferedBinaryIFStream::GetFileSize() const {
  return data_->fileSize;
}

size_t krBufferedBinaryIFStream::Read(void* buffer, size_t count) {
  size_t done = 0;
  while (done < count) {
    if (unread_.empty()) unread_ = data_->GetNextPage();
    if (unread_.empty()) break;
    const size_t taken = std::min(count - done, unread_.size());
    std::memcpy(static_cast<char*>(buffer) + done, unread_.data(), taken);
    unread_.remove_prefix(taken);
    done += taken;
  }
  return done;
}

// The view points into the ring and holds until a later Read or ReadBlock asks for the next page.
// An empty view means the end of the file.
std::string_view krBufferedBinaryIFStream::ReadBlock() {
  if (unread_.empty()) unread_ = data_->GetNextPage();
  return std::exchange(unread_, {});
}

}  // namespace misc
