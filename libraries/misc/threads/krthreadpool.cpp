/*
 * Worker threads take tasks from one queue, which a mutex guards together with the counters and
 * flags. One condition variable tells of both a new task and the end of the pool. Wait and the
 * destructor both end in Finish, which asks for the end and joins the threads; the destructor
 * empties the queue first. Where the system gave no threads, the thread that calls Finish runs the
 * queue itself.
 */
#include "misc/threads/krthreadpool.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "misc/krexception.h"
#include "misc/threads/kropenmpparams.h"

namespace kr::Thread {

AbstractThreadPool::~AbstractThreadPool() = default;

namespace {

class DefaultThreadPool : public AbstractThreadPool {
 public:
  // The system may give fewer threads than there are processors. Without any, Wait runs the tasks.
  DefaultThreadPool() {
    try {
      while (threads_.size() < krOpenMPParams::GetProcessorCount()) threads_.emplace_back([this] { Work(); });
    } catch (const std::system_error&) {
    }
  }
  ~DefaultThreadPool() override {
    {
      const std::lock_guard guard(lock_);
      // Tasks that run now go on to their end, but what they post from here on is dropped.
      tasks_.clear();
      isDropping_ = true;
    }
    Finish();
  }

  void Post(std::function<void()> task) override {
    KR_ASSERT(task);
    const std::lock_guard guard(lock_);
    if (isDropping_) return;
    tasks_.push_back(std::move(task));
    changed_.notify_one();
  }
  void Wait() override {
    Finish();
    const std::lock_guard guard(lock_);
    // No thread is left to run a later task, so Post ignores it.
    isDropping_ = true;
  }
  uint32_t GetThreadCount() override { return std::max<uint32_t>(1, static_cast<uint32_t>(threads_.size())); }

 private:
  void Finish() {
    {
      const std::lock_guard guard(lock_);
      isEnding_ = true;
    }
    changed_.notify_all();
    if (threads_.empty()) Work();
    for (std::thread& thread : threads_) {
      // After a Wait the destructor comes here again and finds the threads joined.
      if (thread.joinable()) thread.join();
    }
  }

  // Runs tasks until the pool ends. Those that still run may post others.
  void Work() {
    std::unique_lock guard(lock_);
    for (;;) {
      // An empty queue isn't the end while a task runs, since that one may still post.
      changed_.wait(guard, [&] { return !tasks_.empty() || (isEnding_ && running_ == 0); });
      if (tasks_.empty()) return;
      const std::function<void()> task = std::move(tasks_.front());
      tasks_.pop_front();
      ++running_;
      guard.unlock();
      task();
      guard.lock();
      // The others may sleep with an empty queue, and no Post would wake them any more.
      if (--running_ == 0 && isEnding_) changed_.notify_all();
    }
  }

  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> tasks_;
  size_t running_ = 0;
  bool isEnding_ = false, isDropping_ = false;
  std::vector<std::thread> threads_;
};

}  // namespace

std::unique_ptr<AbstractThreadPool> CreateDefaultThreadPool() {
  return std::make_unique<DefaultThreadPool>();
}

}  // namespace kr::Thread
