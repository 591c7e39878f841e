#include "platform/os/settings.h"

#include <gtest/gtest.h>

#include "misc/tests/settingsfixture.h"

namespace os {
namespace {

using Settings = misc::Settings;

std::string Read(std::wstring_view key, std::wstring_view name) {
  std::string bytes;
  SettingsKey(key).Read(name, bytes);
  return bytes;
}

void Write(std::wstring_view key, std::wstring_view name, std::string_view bytes) {
  ASSERT_FALSE(SettingsKey(key).Create());
  ASSERT_FALSE(SettingsKey(key).Write(name, bytes));
}

TEST_F(Settings, OlderKeysAreMergedIntoAMissingOne) {
  InheritSettings(L"New", {L"A", L"B"});
  EXPECT_FALSE(SettingsKey(L"New").Exists());
  Write(L"A\\inner\\x", L"n", "1");
  Write(L"A\\inner", L"n", "2");
  Write(L"B\\inner", L"n", "3");
  Write(L"B\\inner", L"empty", "");
  InheritSettings(L"New", {L"A", L"none", L"B"});
  EXPECT_EQ(Read(L"New\\inner\\x", L"n"), "1");
  EXPECT_EQ(Read(L"New\\inner", L"n"), "3");
  EXPECT_EQ(SettingsKey(L"New\\inner").GetNames(), (std::vector<std::wstring>{L"empty", L"n"}));
  EXPECT_EQ(Read(L"A\\inner", L"n"), "2");
  EXPECT_EQ(SettingsKey(L"").GetSubkeyNames(), (std::vector<std::wstring>{L"A", L"B", L"New"}));
  Write(L"A\\inner", L"n", "4");
  InheritSettings(L"New", {L"A"});
  EXPECT_EQ(Read(L"New\\inner", L"n"), "3");
}

}  // namespace
}  // namespace os
