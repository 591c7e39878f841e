// Checks for what must go on when the system gives no more threads.
#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <system_error>
#include <thread>

inline bool CanStartThread() {
  try {
    std::thread([] {}).join();
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

// Ends the process with 0 when it can't start threads and the function returns true all the same.
template <class Function>
[[noreturn]] void RunWithoutThreads(const Function& function) {
  const rlimit none{0, 0};
  setrlimit(RLIMIT_NPROC, &none);
  const bool isBound = geteuid() != 0 || setuid(65534) == 0;  // the limit doesn't bind root
  if (!isBound || CanStartThread()) _exit(2);
  _exit(function() ? 0 : 1);
}

template <class Function>
void ExpectWithoutThreads(const Function& function) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(RunWithoutThreads(function), testing::ExitedWithCode(0), "");
}
