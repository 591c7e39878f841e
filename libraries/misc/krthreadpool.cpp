#include "misc/krthreadpool.h"

#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>

#include "misc/kropenmpparams.h"

namespace kr::Thread {

AbstractThreadPool::~AbstractThreadPool() = default;

namespace {

class AsioThreadPool : public AbstractThreadPool {
 public:
  AsioThreadPool() : pool_(krOpenMPParams::GetProcessorCount()) {}

  void Post(std::function<void()> task) override { boost::asio::post(pool_, std::move(task)); }
  void Wait() override { pool_.join(); }
  uint32_t GetThreadCount() override { return krOpenMPParams::GetProcessorCount(); }

 private:
  boost::asio::thread_pool pool_;
};

}  // namespace

std::unique_ptr<AbstractThreadPool> CreateDefaultThreadPool() {
  return std::make_unique<AsioThreadPool>();
}

}  // namespace kr::Thread
