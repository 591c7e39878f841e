// Calls with what a host's own bugs hand in. Some may crash, never return or take all memory.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "misc/tests/childprocess.h"

struct WrongCall {
  const char* name;
  std::function<void()> call;
  const char* error;  // a part of its text; "" where any answer will do
};

inline void ExpectErrorsOrAnswers(const std::vector<WrongCall>& calls) {
  for (const auto& [name, call, error] : calls) {
    const std::string end = CallInChildProcess(call);
    EXPECT_TRUE(*error ? end.find(error) != std::string::npos : end.empty()) << name << ": " << end;
  }
}
