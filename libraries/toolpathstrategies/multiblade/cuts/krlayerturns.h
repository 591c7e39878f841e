// Layers that are made side by side take turns where each one goes on from what those before it have left.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <set>

namespace RotConfSpace {

class krLayerTurns {
 public:
  // Waits until all turns before this one have ended.
  void Await(size_t turn) {
    std::unique_lock guard(lock_);
    changed_.wait(guard, [&] { return turn <= next_; });
  }
  // Each turn has to end, also that of a layer which failed or had nothing to do. A second time does no harm.
  void End(size_t turn) {
    const std::lock_guard guard(lock_);
    if (turn >= next_) ended_.insert(turn);
    while (ended_.erase(next_) > 0) ++next_;
    changed_.notify_all();
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  size_t next_ = 0;         // all turns before it have ended,
  std::set<size_t> ended_;  // and these
};

}  // namespace RotConfSpace
