// A lock that the thread holding it may take again; every Lock needs its Unlock.
#pragma once

#include <mutex>

namespace misc {

class krCriticalSection {
 public:
  krCriticalSection() = default;
  krCriticalSection(const krCriticalSection&) = delete;
  krCriticalSection& operator=(const krCriticalSection&) = delete;

  void Lock() { mutex_.lock(); }
  void Unlock() { mutex_.unlock(); }

 private:
  std::recursive_mutex mutex_;
};

// Holds a critical section to the end of the scope.
class krCriticalSectionGuard {
 public:
  explicit krCriticalSectionGuard(krCriticalSection& section) : section_(section) { section_.Lock(); }
  krCriticalSectionGuard(const krCriticalSectionGuard&) = delete;
  krCriticalSectionGuard& operator=(const krCriticalSectionGuard&) = delete;
  ~krCriticalSectionGuard() { section_.Unlock(); }

 private:
  krCriticalSection& section_;
};

}  // namespace misc
