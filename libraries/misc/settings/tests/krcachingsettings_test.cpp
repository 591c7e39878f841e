/*
 * Checks what krCachingSettings answers from the user's settings, the environment and a host's
 * storage. Each test has TMPDIR pointing into the fixture's folder, so the default cache path is
 * known. The tests write through a second storage for the group KR, tpengine, Caching and then
 * ask; a change must show at the next question.
 */
#include "misc/settings/krcachingsettings.h"

#include <fstream>

#include "misc/settings/krenvparamstorage.h"
#include "misc/settings/krwinregorcustomparamstorage.h"
#include "misc/settings/krwinregparamstorage.h"
#include "misc/tests/fulldisk.h"
#include "misc/tests/settingsfixture.h"
#include "platform/os/debugoutput.h"
#include "platform/os/paths.h"

namespace misc {
namespace {

// The order of members matters: the variable and the default path are both built from temporary.
// The folder itself is made last, in the constructor's body.
struct Caching : Settings {
  Caching() { std::filesystem::create_directories(temporary); }
  std::filesystem::path temporary = folder / "temporary files";
  VariableScope temporaryVariable{"TMPDIR", temporary};
  krstring defaultPath = os::FromNativePath((temporary / "caching/").native());
};

TEST_F(Caching, FirstQuestionStoresTheDefaults) {
  EXPECT_TRUE(krCachingSettings::IsEnabled());
  EXPECT_FALSE(krCachingSettings::IsDebugCache());
  EXPECT_EQ(krCachingSettings::GetCachePath(), defaultPath);
  EXPECT_TRUE(std::filesystem::is_directory(temporary / "caching"));
  // Opened after the questions, so the values below can only come from them.
  krWinRegParamStorage storage(L"KR", L"tpengine", L"Caching");
  EXPECT_EQ(storage.ReadInt(L"Enabled"), 1);
  EXPECT_EQ(storage.ReadString(L"Path"), defaultPath);
  EXPECT_GT(storage.ReadDouble(L"MaxSizeInMb"), 0);
  EXPECT_EQ(storage.ReadInt(L"CacheCleanerRunIntervalInSeconds"), 300);
  EXPECT_EQ(storage.ReadInt(L"!InternalParam!_IgnoreExistingCache"), 0);
  EXPECT_EQ(storage.ReadInt(L"!InternalParam!_UseCacheCleaner"), 1);
}

TEST_F(Caching, StoredValuesStay) {
  krWinRegParamStorage storage(L"KR", L"tpengine", L"Caching");
  // Neither 0 nor 1: it counts as off, and the last check shows that it isn't corrected in the
  // store.
  storage.WriteInt(L"Enabled", 2);
  storage.WriteInt(L"!InternalParam!_DebugCache", 1);
  storage.WriteString(L"Path", L"D:\\cache");
  EXPECT_FALSE(krCachingSettings::IsEnabled());
  EXPECT_TRUE(krCachingSettings::IsDebugCache());
  EXPECT_EQ(krCachingSettings::GetCachePath().Wide(), L"D:\\cache");
  EXPECT_EQ(storage.ReadInt(L"Enabled"), 2);
}

TEST_F(Caching, IsOffWhileTheDefaultFolderCannotBeMade) {
  // A file with the folder's name keeps the folder from being made.
  std::ofstream(temporary / "caching") << "in the way";
  EXPECT_FALSE(krCachingSettings::IsEnabled());
  krWinRegParamStorage storage(L"KR", L"tpengine", L"Caching");
  // Off is just the answer here; what is stored still says on.
  EXPECT_EQ(storage.ReadInt(L"Enabled"), 1);
  // Only the default folder has to be makeable. With another path caching is on, and with the
  // default one again as soon as the file is gone.
  storage.WriteString(L"Path", L"/elsewhere/");
  EXPECT_TRUE(krCachingSettings::IsEnabled());
  storage.WriteString(L"Path", defaultPath);
  std::filesystem::remove(temporary / "caching");
  EXPECT_TRUE(krCachingSettings::IsEnabled());
}

TEST_F(Caching, OldFilesMakeRoom) {
  krWinRegParamStorage storage(L"KR", L"tpengine", L"Caching");
  // Room for two files of 1 MiB, while a third would make 3. So ages 0 and 1 stay, 2 and 3 go.
  storage.WriteDouble(L"MaxSizeInMb", 2.5);
  storage.WriteInt(L"CacheCleanerRunIntervalInSeconds", -1);  // each time
  storage.WriteString(L"Path", os::FromNativePath(temporary.native()));
  const auto now = std::filesystem::file_time_type::clock::now();
  for (int age = 0; age < 4; ++age) {
    // The .txt files must be neither deleted nor counted: they alone take 4 MiB, which would leave
    // no room for a result.
    for (const char* extension : {".result", ".txt"}) {
      const auto path = temporary / (std::to_string(age) + extension);
      std::ofstream(path) << std::string(1 << 20, ' ');
      // The stream above is closed by now; a later write would replace this time.
      std::filesystem::last_write_time(path, now - std::chrono::hours(age));
    }
  }
  krCachingSettings::LimitSize(L"result");
  for (int age = 0; age < 4; ++age) {
    EXPECT_EQ(std::filesystem::exists(temporary / (std::to_string(age) + ".result")), age < 2) << age;
    EXPECT_TRUE(std::filesystem::exists(temporary / (std::to_string(age) + ".txt"))) << age;
  }
}

TEST_F(Caching, IsOffWithoutSettings) {
  // A file where the settings' folder for KR belongs, so the section can't be opened.
  std::ofstream(folder / "KR") << "in the way";
  int notes = 0;
  os::SetDebugOutputSink([&](std::wstring_view) { ++notes; });
  EXPECT_FALSE(krCachingSettings::IsEnabled());
  EXPECT_EQ(krCachingSettings::GetCachePath(), defaultPath);
  // The sink refers to a local variable and has to go before it does.
  os::SetDebugOutputSink({});
  EXPECT_LE(notes, 1);  // not at each question of each job
}

TEST_F(Caching, SettingsThatCannotBeReadSwitchItOffAndAreNamed) {
  const VariableScope inEnvironment("KR_USE_ENVIRONMENT_VARS", "1");
  const VariableScope path("KR_tpengine_Caching_Path", "/elsewhere/");
  std::wstring notes;
  os::SetDebugOutputSink([&](std::wstring_view note) { notes += note; });
  // Shows that caching is on before a wrong value comes in, so each case below fails for its own
  // variable.
  EXPECT_TRUE(krCachingSettings::IsEnabled());
  const std::pair<const char*, const wchar_t*> cases[] = {
      {"KR_tpengine_Caching_Enabled", L"KR\\tpengine\\Caching\\Enabled"},
      {"KR_tpengine_Caching_MaxSizeInMb", L"KR\\tpengine\\Caching\\MaxSizeInMb"},
  };
  for (const auto& [variable, name] : cases) {
    // Not a number. It is gone at the end of each turn, so one setting at a time is wrong.
    const VariableScope wrong(variable, "off");
    EXPECT_FALSE(krCachingSettings::IsEnabled()) << variable;
    EXPECT_EQ(krCachingSettings::GetCachePath().Wide(), L"/elsewhere/");
    // The notes of all turns add up, but the two names differ, so each is found only if it was
    // reported.
    EXPECT_NE(notes.find(name), notes.npos) << variable;
  }
  os::SetDebugOutputSink({});
}

TEST_F(Caching, DefaultsNeedNotBeStored) {
  // Has to be stored before the disk is full. The other values are missing then, and their
  // defaults must serve although they can't be written.
  krWinRegParamStorage(L"KR", L"tpengine", L"Caching").WriteString(L"Path", L"/elsewhere/");
  const FullDisk disk(0);
  EXPECT_EQ(krCachingSettings::GetCachePath().Wide(), L"/elsewhere/");
  EXPECT_TRUE(krCachingSettings::IsEnabled());
}

// Other threads may be reading it.
TEST_F(Caching, DefaultsStayOutOfTheEnvironment) {
  const VariableScope inEnvironment("KR_USE_ENVIRONMENT_VARS", "1");
  const auto getVariables = [] {
    std::vector<std::string> variables;
    // Copies the texts, since the entries themselves may change later.
    for (char** variable = environ; *variable; ++variable) variables.push_back(*variable);
    return variables;
  };
  const std::vector<std::string> before = getVariables();
  EXPECT_TRUE(krCachingSettings::IsEnabled());
  EXPECT_EQ(krCachingSettings::GetCachePath(), defaultPath);
  EXPECT_EQ(getVariables(), before);
}

TEST_F(Caching, AHostsStorageGetsNoFolder) {
  // An empty storage of a host: the defaults are then off and no path, unlike those for the user's
  // settings.
  krEnvParamStorage host(L"KR", L"host", L"Caching");
  SetCustomParamStorage(&host);
  EXPECT_FALSE(krCachingSettings::IsEnabled());
  EXPECT_TRUE(krCachingSettings::GetCachePath().IsEmpty());
  // The storage isn't owned, so it must be removed before host goes out of scope.
  SetCustomParamStorage(nullptr);
  EXPECT_EQ(host.ReadInt(L"Enabled"), 0);
  EXPECT_FALSE(std::filesystem::exists(temporary / "caching"));
}

}  // namespace
}  // namespace misc
