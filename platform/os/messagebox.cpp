/*
 * Passes a message to the host's handler, or writes it to standard error if none is set. The
 * handler lives in one object for the whole process, behind a mutex. A call copies it under the
 * lock and runs the copy after unlocking, so that a handler may show another box or replace itself
 * without a deadlock.
 */
#include "platform/os/messagebox.h"

#include <cstdio>
#include <mutex>

#include "platform/os/codepage.h"

namespace os {

namespace {

struct Handler {
  std::mutex lock;
  MessageBoxHandler function;
};

// Never destroyed, so that destructors of the host's static objects may still warn.
Handler& GetHandler() {
  static Handler& handler = *new Handler;
  return handler;
}

}  // namespace

int32_t ShowMessageBox(const std::wstring& text, const std::wstring& caption, uint32_t style) {
  Handler& handler = GetHandler();
  std::unique_lock guard(handler.lock);
  const MessageBoxHandler function = handler.function;
  guard.unlock();
  if (function) return function(text, caption, style);
  // An empty caption adds no prefix; caption "A" with text "b" gives "A: b".
  const std::string line = ToAnsi(caption.empty() ? text : caption + L": " + text) + "\n";
  std::fwrite(line.data(), 1, line.size(), stderr);
  return 1;
}

void ShowWarning(const std::wstring& text) {
  constexpr uint32_t kStaysInFront = 0x2000, kWarningIcon = 0x30;  // and the OK button
  ShowMessageBox(text, {}, kStaysInFront | kWarningIcon);
}

void SetMessageBoxHandler(MessageBoxHandler handler) {
  const std::lock_guard guard(GetHandler().lock);
  GetHandler().function = std::move(handler);
}

}  // namespace os
