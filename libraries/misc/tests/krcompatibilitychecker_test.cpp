/*
 * Checks how a mismatch between the caller's build settings and the library's is reported.
 * WarnOnLoad writes to stderr and returns a result, while Check asks through the message box
 * handler and raises on refusal. Both remember what they said, so the order of the steps matters.
 */
#include "misc/krcompatibilitychecker.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"
#include "platform/os/messagebox.h"

namespace misc {
namespace {

TEST(krCompatibilityChecker, AsksOnceAndRemembersCancel) {
  int questions = 0;
  os::SetMessageBoxHandler([&](const std::wstring& text, const std::wstring&, uint32_t) {
    ++questions;
    EXPECT_TRUE(
        text.starts_with(L"Size of string Mismatch!\nYour setting: 40, KernRise compiled value: 32\n\nMake"));
    return 2;
  });
  krCompatibilityChecker().Check();
  // What was said when the file was loaded is no answer.
  testing::internal::CaptureStderr();
  for (int i = 0; i < 2; ++i)
    EXPECT_FALSE(krCompatibilityChecker::WarnOnLoad(krCompatibilityChecker({1, 32, 24, 8})));
  EXPECT_TRUE(krCompatibilityChecker::WarnOnLoad({}));
  const std::string warning = testing::internal::GetCapturedStderr();
  EXPECT_NE(warning.find("_GLIBCXX_DEBUG Mismatch!"), std::string::npos);
  EXPECT_EQ(warning.find("Mismatch!"), warning.rfind("Mismatch!"));
  EXPECT_EQ(questions, 0);
  // The string size of 40 against 32 is asked about once. The second Check raises from the
  // remembered answer.
  for (int i = 0; i < 2; ++i) EXPECT_THROW(krCompatibilityChecker({0, 40, 24, 8}).Check(), krException);
  EXPECT_EQ(questions, 1);
  krCompatibilityChecker().Check();
  // The handler refers to a local variable, so it has to go before the test returns.
  os::SetMessageBoxHandler({});
}

}  // namespace
}  // namespace misc
