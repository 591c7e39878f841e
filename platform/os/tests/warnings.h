#pragma once

#include <string>
#include <vector>

#include "platform/os/messagebox.h"

namespace os::test {

// What is shown to the user while it lives.
class Warnings {
 public:
  Warnings() {
    SetMessageBoxHandler([this](const std::wstring& text, const std::wstring&, uint32_t) {
      texts.push_back(text);
      return 1;
    });
  }
  Warnings(const Warnings&) = delete;
  ~Warnings() { SetMessageBoxHandler({}); }

  std::vector<std::wstring> texts;
};

}  // namespace os::test
