/*
 * Checks that debug output goes to the sink while one is set, and that an empty sink brings
 * standard error back, with text beyond ASCII intact.
 */
#include "platform/os/debugoutput.h"

#include <gtest/gtest.h>

namespace os {
namespace {

TEST(DebugOutput, GoesToStandardErrorUnlessReplaced) {
  std::wstring received;
  SetDebugOutputSink([&](std::wstring_view text) { received += text; });
  WriteDebugOutput(L"one\n");
  SetDebugOutputSink({});
  testing::internal::CaptureStderr();
  WriteDebugOutput(L"zw\u00f6lf\n");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "zw\u00f6lf\n");
  EXPECT_EQ(received, L"one\n");
}

}  // namespace
}  // namespace os
