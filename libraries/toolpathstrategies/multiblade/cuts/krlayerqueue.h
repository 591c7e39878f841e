// Where layers that are made side by side go on from what those before them have left, they wait in a queue.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <set>

namespace RotConfSpace {

class krLayerQueue {
 public:
  // Waits until all before this place have left.
  void Await(size_t place) {
    std::unique_lock guard(lock_);
    changed_.wait(guard, [&] { return place <= next_; });
  }
  // Each layer has to leave, also one which failed or had nothing to do. A second time does no harm.
  void Leave(size_t place) {
    const std::lock_guard guard(lock_);
    if (place >= next_) left_.insert(place);
    while (left_.erase(next_) > 0) ++next_;
    changed_.notify_all();
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  size_t next_ = 0;        // all before it have left,
  std::set<size_t> left_;  // and these
};

}  // namespace RotConfSpace
