// Calls that may crash, never return or take all memory are tried in a process of their own.
#pragma once

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <exception>
#include <string>

#include "misc/krexception.h"
#include "misc/krstring.h"

// How the call ended: "" where it returned, the text of its misc::krException where it raised one, and else
// what no host catches: "signal 11", or another exception's name. The process gets 20 s of processor time and
// 4 GB of memory.
template <class Function>
std::string CallInChildProcess(const Function& call) {
  int ends[2];
  if (pipe(ends) != 0) return "no pipe";
  const pid_t child = fork();
  if (child < 0) return "no process";
  if (child == 0) {
    const rlimit noDump{0, 0}, time{20, 20};
    setrlimit(RLIMIT_CORE, &noDump);
    setrlimit(RLIMIT_CPU, &time);
#ifndef __SANITIZE_ADDRESS__  // which reserves terabytes
    const rlimit memory{rlim_t(4) << 30, rlim_t(4) << 30};
    setrlimit(RLIMIT_AS, &memory);
#endif
    alarm(200);  // for one that sleeps for ever
    std::string end;
    try {
      call();
    } catch (const misc::krException& exception) {
      end = misc::ToNarrowString(exception.GetMessageWithHistory());
      if (end.empty()) end = "an exception without a text";
    } catch (const std::exception& exception) {
      end = std::string("uncaught: ") + exception.what();
    }
    _exit(write(ends[1], end.data(), end.size()) == static_cast<ssize_t>(end.size()) ? 0 : 1);
  }
  close(ends[1]);
  std::string end;
  char buffer[1000];
  for (ssize_t count; (count = read(ends[0], buffer, sizeof buffer)) > 0;) end.append(buffer, count);
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  if (WIFSIGNALED(status)) return "signal " + std::to_string(WTERMSIG(status));
  return status == 0 ? end : "exit";
}
