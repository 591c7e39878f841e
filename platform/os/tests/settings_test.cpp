/*
 * Tests the settings on real folders: merging older keys, a write that fails, odd names, and
 * writers killed in the middle. The two helpers shorten access to a value by its key's path.
 * Several tests also list the names afterwards, to see that no temporary file shows up as a value.
 */
#include "platform/os/settings.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "misc/tests/fulldisk.h"
#include "misc/tests/settingsfixture.h"

namespace os {
namespace {

using Settings = misc::Settings;

// Errors are dropped, so a missing value reads as empty.
std::string Read(std::wstring_view key, std::wstring_view name) {
  std::string bytes;
  SettingsKey(key).Read(name, bytes);
  return bytes;
}

void Write(std::wstring_view key, std::wstring_view name, std::string_view bytes) {
  // An error code converts to true on failure, so false is success.
  ASSERT_FALSE(SettingsKey(key).Create());
  ASSERT_FALSE(SettingsKey(key).Write(name, bytes));
}

TEST_F(Settings, OlderKeysAreMergedIntoAMissingOne) {
  // Neither older key exists yet, so no new one may appear.
  InheritSettings(L"New", {L"A", L"B"});
  EXPECT_FALSE(SettingsKey(L"New").Exists());
  Write(L"A\\inner\\x", L"n", "1");
  Write(L"A\\inner", L"n", "2");
  Write(L"B\\inner", L"n", "3");
  Write(L"B\\inner", L"empty", "");
  // "none" is skipped without ending the merge, and B comes after A, so its "3" wins over "2".
  InheritSettings(L"New", {L"A", L"none", L"B"});
  EXPECT_EQ(Read(L"New\\inner\\x", L"n"), "1");
  EXPECT_EQ(Read(L"New\\inner", L"n"), "3");
  EXPECT_EQ(SettingsKey(L"New\\inner").GetNames(), (std::vector<std::wstring>{L"empty", L"n"}));
  EXPECT_EQ(Read(L"A\\inner", L"n"), "2");
  // The empty path is the top folder; a copy left aside would show up here.
  EXPECT_EQ(SettingsKey(L"").GetSubkeyNames(), (std::vector<std::wstring>{L"A", L"B", L"New"}));
  Write(L"A\\inner", L"n", "4");
  // The key exists by now, so the changed value in A must not reach it.
  InheritSettings(L"New", {L"A"});
  EXPECT_EQ(Read(L"New\\inner", L"n"), "3");
}

TEST_F(Settings, KeepTheOldValueWhenTheNewOneCantBeStored) {
  Write(L"A", L"n", "old value");
  std::error_code error;
  {
    const FullDisk disk(3);
    error = SettingsKey(L"A").Write(L"n", "new value");
  }
  EXPECT_TRUE(error);
  EXPECT_EQ(Read(L"A", L"n"), "old value");
  EXPECT_EQ(SettingsKey(L"A").GetNames(), std::vector<std::wstring>{L"n"});
}

TEST_F(Settings, ValuesWithoutANameAreListedAndDeleted) {
  Write(L"A\\inner", L"", "1");
  // This name is stored as "%2Evalue.value" and the empty one as ".value", so the two can't
  // collide.
  Write(L"A\\inner", L".value", "2");
  EXPECT_EQ(SettingsKey(L"A\\inner").GetNames(), (std::vector<std::wstring>{L"", L".value"}));
  EXPECT_FALSE(SettingsKey(L"A").DeleteSubkey(L"inner"));
  EXPECT_FALSE(SettingsKey(L"A\\inner").Exists());
}

// Processes that end at any moment, while others write the same value.
TEST_F(Settings, AreNeverHalfWritten) {
  // The lengths differ and are large, so that a mix or a cut-off value would be noticed.
  const std::string values[] = {std::string(200'000, 'a'), std::string(300'000, 'b')};
  Write(L"A", L"n", values[0]);
  for (int i = 0; i < 20; ++i) {
    const pid_t writer = fork();
    if (writer == 0) {
      while (true) SettingsKey(L"A").Write(L"n", values[i % 2]);
    }
    // The delay grows from 0 to 9.5 ms, to hit different moments of the write.
    usleep(500 * i);
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    const std::string read = Read(L"A", L"n");
    EXPECT_TRUE(read == values[0] || read == values[1]) << read.size();
  }
  EXPECT_EQ(SettingsKey(L"A").GetNames(), std::vector<std::wstring>{L"n"});
}

}  // namespace
}  // namespace os
