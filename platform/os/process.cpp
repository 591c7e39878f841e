/*
 * Starts other programs directly, without a shell, and polls for their end, and finds the folder
 * that holds this code.
 */
#include "platform/os/process.h"

#include <dlfcn.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>
#include <thread>

#include "platform/os/paths.h"

namespace os {

int RunProgram(const std::vector<std::string>& arguments, std::chrono::milliseconds limit) {
  std::vector<char*> list;
  // The pointers borrow from the arguments, which outlive the call. The list must not be empty, as
  // its first entry is the program.
  for (const std::string& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
  list.push_back(nullptr);
  pid_t process;
  if (const int error = posix_spawn(&process, list[0], nullptr, nullptr, list.data(), environ)) return error;

  using Clock = std::chrono::steady_clock;
  using std::chrono::milliseconds;
  const Clock::time_point end = Clock::now() + limit;
  // Pauses run 1, 2, 4 up to 64 and then 100 ms, so a short program is noticed quickly and a long
  // one costs little.
  for (milliseconds pause(1);; pause = std::min(2 * pause, milliseconds(100))) {
    const pid_t ended = waitpid(process, nullptr, WNOHANG);
    // A host may have told the system to forget about its children.
    if (ended == process || (ended < 0 && errno == ECHILD)) return 0;
    if (Clock::now() >= end) return ETIMEDOUT;
    std::this_thread::sleep_for(pause);
  }
}

std::wstring GetLibraryFolder() {
  Dl_info info;
  if (!dladdr(reinterpret_cast<void*>(&GetLibraryFolder), &info)) return {};
  // A program's name may be relative.
  const std::unique_ptr<char, decltype(&std::free)> path(realpath(info.dli_fname, nullptr), std::free);
  const std::wstring file = FromNativePath(path ? path.get() : info.dli_fname);
  // Without a backslash, npos + 1 is 0 and the result is empty.
  return file.substr(0, file.find_last_of(L'\\') + 1);
}

}  // namespace os
