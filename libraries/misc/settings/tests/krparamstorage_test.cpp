/*
 * Checks the stores in the user's settings and in the environment, and the one that chooses
 * between them and a host. ExpectRoundTrips puts the same edge values of each type through a
 * store, and KindOf turns an expected failure into its kind. The last tests install hosts that
 * count: Factory its open storages, PlainStorage the calls that run at once. An installed host
 * holds for the whole process, so these tests set null again before their host goes.
 */
#include "misc/settings/krparamstorage.h"

#include <gtest/gtest.h>

#include <any>
#include <atomic>
#include <boost/lexical_cast.hpp>
#include <cmath>
#include <fstream>
#include <limits>
#include <map>
#include <thread>

#include "misc/files/krfileutils.h"
#include "misc/settings/krcachingsettings.h"
#include "misc/settings/krenvparamstorage.h"
#include "misc/settings/krwinregorcustomparamstorage.h"
#include "misc/settings/krwinregparamstorage.h"
#include "misc/tests/settingsfixture.h"

namespace misc {
namespace {

// Needs at least two values for each type, as ExpectRoundTrips takes the second for its default.
template <class T>
std::vector<T> InterestingValues() {
  using Limits = std::numeric_limits<T>;
  // 1e-7 would be lost in a text with six decimals. NaN is left out, since it doesn't equal
  // itself.
  if constexpr (std::is_floating_point_v<T>)
    return {0, -1.5f, T(1e-7), T(0.1), Limits::max(), Limits::denorm_min(), Limits::infinity()};
  else if constexpr (std::is_same_v<T, krstring>)
    return {L"C:\\tools and parts\\", L"zw\u00f6lf \U0001F600", L" x\t"};
  else
    return {Limits::min(), Limits::max(), T(1), T(65)};
}

void ExpectRoundTrips(krParamStorage& storage){
// Reads each value both ways. The default Type{} differs from most of the values, so a read that
// wrongly falls back to it shows.
#define KR_CHECK(Name, Type, Argument)                   \
  for (const Type& value : InterestingValues<Type>()) {  \
    storage.Write##Name(#Name, value);                   \
    EXPECT_EQ(storage.Read##Name(#Name), value);         \
    EXPECT_EQ(storage.Read##Name(#Name, Type{}), value); \
  }                                                      \
  EXPECT_EQ(storage.Read##Name(L"missing", InterestingValues<Type>()[1]), InterestingValues<Type>()[1]);
    KR_PARAM_STORAGE_TYPES(KR_CHECK)
#undef KR_CHECK
}

// Exceptions of other types pass through and fail the test, and so does an action that succeeds.
krParamStorageError KindOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const krParamStorageException& exception) {
    return exception.GetKind();
  }
  throw std::runtime_error("no failure");
}

TEST_F(Settings, AllTypesRoundTrip) {
  krWinRegParamStorage storage(L"KR", L"tpengine", L"Test");
  ExpectRoundTrips(storage);
  // An empty string is not a missing one: the default x must not come back.
  storage.WriteString(L"String", L"");
  EXPECT_EQ(storage.ReadString(L"String", L"x").Wide(), L"");
  // The zero in the middle must not end the data.
  storage.WriteBinary(L"Binary", "a\0b", 3);
  EXPECT_EQ(storage.ReadBinary(L"Binary"), (std::vector<uint8_t>{'a', 0, 'b'}));
}

TEST_F(Settings, OnlyTheSizeTellsNumbersApart) {
  krWinRegParamStorage storage(L"KR", L"tpengine", L"Test");
  // Four bytes of 0xFF: the same size reads as an unsigned number, while a double needs eight
  // bytes.
  storage.WriteInt(L"n", -1);
  EXPECT_EQ(storage.ReadULong(L"n"), 0xFFFFFFFFu);
  EXPECT_EQ(KindOf([&] { storage.ReadDouble(L"n"); }), krParamStorageError::Read);
  EXPECT_EQ(storage.ReadDouble(L"n", 2.5), 2.5);
  // The number has no length value beside it, so it isn't taken for a string.
  EXPECT_EQ(storage.ReadString(L"n", L"x").Wide(), L"x");
}

TEST_F(Settings, SectionsAreApartAndCanBeListedAndDeleted) {
  krWinRegParamStorage storage(L"KR", L"tpengine", L"A");
  // The name must stay a plain name and not lead to a section B.
  storage.WriteInt(L"../B", 1);
  storage.WriteString(L"Path", L"p");
  // The backslash starts a new level, the slash belongs to the name. This is the section "inner/ü"
  // inside A.
  storage.SetSection(L"A\\inner/\u00fc");
  // The default 7 shows that the value of the outer section isn't seen here.
  EXPECT_EQ(storage.ReadInt(L"../B", 7), 7);
  storage.WriteInt(L"x", 3);
  storage.SetSection(L"A");
  EXPECT_EQ(storage.EnumerateParams(), (std::vector<krstring>{L"../B", L"Path", L"Pathwrps_string_length"}));
  EXPECT_EQ(storage.EnumerateSections(), std::vector<krstring>{L"inner/\u00fc"});
  storage.DeleteParam(L"Path");
  EXPECT_EQ(KindOf([&] { storage.ReadString(L"Path"); }), krParamStorageError::Read);
  // With an empty section the product's own level is open, and A is a section in it.
  storage.SetSection(L"");
  // A still has a section inside, which keeps it from being deleted; the inner one has none and
  // goes.
  EXPECT_EQ(KindOf([&] { storage.DeleteSection(L"A"); }), krParamStorageError::Delete);
  storage.SetSection(L"A");
  storage.DeleteSection(L"inner/\u00fc");
  EXPECT_TRUE(storage.EnumerateSections().empty());
}

TEST_F(Settings, FailuresNameTheKeyAndKeepTheOldValue) {
  krWinRegParamStorage storage(L"KR", L"tpengine", L"Test");
  try {
    storage.ReadInt(L"Count");
    FAIL();
  } catch (const krParamStorageException& exception) {
    EXPECT_EQ(
        exception.GetMessage().Wide(),
        L"Couldn't read parameter value: (Couldn't read registry value:Count [No such file or directory].)");
  }
  // The folder of KR exists since the storage above was made. A file now stands where the
  // product's folder belongs, so the constructor fails.
  std::ofstream(folder / "KR" / "blocked");
  EXPECT_EQ(KindOf([] { krWinRegParamStorage(L"KR", L"blocked", L"Test"); }), krParamStorageError::Open);
}

TEST(krEnvParamStorage, ReadsItsOwnTextAndWhatPeopleWrite) {
  krEnvParamStorage storage(L"KR", L"test", L"Env");
  ExpectRoundTrips(storage);
  // The last value written for this type, kept as a number and not as the letter A.
  EXPECT_EQ(GetEnvironmentText("KR_test_Env_UChar"), "65");
  storage.WriteDouble(L"short", 0.25);
  EXPECT_EQ(GetEnvironmentText("KR_test_Env_short"), "0.250000");
  storage.WriteString(L"n", L"A");
  // A single character that is no digit is read as itself.
  EXPECT_EQ(storage.ReadChar(L"n"), 'A');
  storage.WriteString(L"n", L"300");
  // 300 doesn't fit into eight bits. The default stands in for a missing value only, not for one
  // that can't be read, so this raises, as "12x" does below.
  EXPECT_THROW(storage.ReadUChar(L"n", 1), boost::bad_lexical_cast);
  storage.WriteString(L"n", L"12x");
  EXPECT_THROW(storage.ReadInt(L"n", 1), boost::bad_lexical_cast);
  EXPECT_THROW(storage.ReadDouble(L"n", 1), boost::bad_lexical_cast);
  EXPECT_THROW(storage.ReadString(L"missing"), boost::bad_lexical_cast);
  EXPECT_THROW(storage.EnumerateParams(), krException);
}

TEST(krEnvParamStorage, JobsReadTheirFoldersMeanwhile) {
  const VariableScope temporary("TMPDIR", "/tmp/of the user");
  // Declared before the thread, which sets it: the thread is joined first, even when the assertion
  // below leaves the test early.
  std::atomic<bool> isDone = false;
  const std::jthread host([&] {
    krEnvParamStorage storage(L"KR", L"test", L"Meanwhile");
    // Each turn adds a new variable, so the environment keeps growing while the other thread reads
    // TMPDIR.
    for (int i = 0; i < 4000; ++i) storage.WriteInt(ToString(i), i);
    isDone = true;
  });
  while (!isDone) ASSERT_EQ(krFileUtils::GetTempFolder().Wide(), L"\\tmp\\of the user\\");
}

// Gives the same storage for every section but "unknown" and counts the uses that haven't been
// released.
struct Factory : krParamsStorageCustomFactory {
  krParamStorage* CreateStorage(const krstring&, const krstring&, const krstring& section) override {
    if (section == krstring(L"unknown")) return nullptr;
    ++open;
    return &storage;
  }
  void ReleaseStorage(const krstring&, const krstring&, const krstring& section) override {
    // The release must bring the section that the storage was made for, not the one it was renamed
    // to, and must not come for "unknown", which got null.
    EXPECT_EQ(section.Wide(), L"A");
    --open;
  }
  krEnvParamStorage storage{L"KR", L"factory", L"All"};
  int open = 0;
};

TEST_F(Settings, EnvironmentComesBeforeTheHostBeforeTheSettings) {
  // Renames the section before writing, so a value that is found under the old one shows that the
  // place was settled when the store was made.
  const auto write = [](int value, const wchar_t* section = L"A") {
    krWinRegOrCustomParamStorage storage(L"KR", L"choice", section);
    storage.SetSection(L"renamed");
    storage.WriteInt(L"n", value);
  };
  write(1);
  Factory factory;
  SetCustomParamStorageFactory(&factory);
  write(2);
  write(3, L"unknown");
  // Both stores are gone when write returns, and the one for "unknown" was never opened here.
  EXPECT_EQ(factory.open, 0);
  krEnvParamStorage own(L"KR", L"own", L"All");
  // The factory stays installed, so 4 shows that the single storage comes first.
  SetCustomParamStorage(&own);
  EXPECT_TRUE(HasCustomParamStorage());
  write(4);
  {
    // Now both kinds of host are installed, and the environment still wins.
    const VariableScope scope("KR_USE_ENVIRONMENT_VARS", "1");
    write(5);
  }
  SetCustomParamStorage(nullptr);
  SetCustomParamStorageFactory(nullptr);
  EXPECT_FALSE(HasCustomParamStorage());
  // Each number tells which call wrote it: 1 and 3 went to the user's settings, 2 to the factory,
  // 4 to the single storage and 5 to the environment.
  EXPECT_EQ(krWinRegParamStorage(L"KR", L"choice", L"A").ReadInt(L"n"), 1);
  EXPECT_EQ(factory.storage.ReadInt(L"n"), 2);
  EXPECT_EQ(krWinRegParamStorage(L"KR", L"choice", L"unknown").ReadInt(L"n"), 3);
  EXPECT_EQ(own.ReadInt(L"n"), 4);
  EXPECT_EQ(krEnvParamStorage(L"KR", L"choice", L"A").ReadInt(L"n"), 5);
}

// Settings as a host may keep them: one thread at a time may call, and calls take their time.
class PlainStorage : public krParamStorage {
 public:
  PlainStorage() : krParamStorage(L"", L"", L"") {}
  // The end of a storage counts as a call too, so a release that overlaps another call is noticed.
  ~PlainStorage() override { const Call call; }

  struct Call {
    Call() {
      // A second thread inside would make this 2. The pause makes such an overlap likely enough to
      // be seen.
      EXPECT_EQ(++count, 1);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    ~Call() { --count; }
    // One count for all storages and the factory, so calls to different storages mustn't overlap
    // either.
    static inline std::atomic<int> count;
  };

// Each method makes one Call and none uses another, since a nested Call would count 2 and look
// like a second thread. any_cast wants the very type that was written.
#define KR_DEFINE(Name, Type, Argument)                                                   \
  void Write##Name(const krstring& name, Argument value) override {                       \
    const Call call;                                                                      \
    values_[name] = value;                                                                \
  }                                                                                       \
  Type Read##Name(const krstring& name) override {                                        \
    const Call call;                                                                      \
    return std::any_cast<Type>(values_.at(name));                                         \
  }                                                                                       \
  Type Read##Name(const krstring& name, Argument defaultValue) override {                 \
    const Call call;                                                                      \
    return values_.contains(name) ? std::any_cast<Type>(values_.at(name)) : defaultValue; \
  }
  KR_PARAM_STORAGE_TYPES(KR_DEFINE)
#undef KR_DEFINE
  std::vector<krstring> EnumerateSections() override { return {}; }
  std::vector<krstring> EnumerateParams() override { return {}; }
  void DeleteSection(const krstring&) override {}
  void DeleteParam(const krstring&) override {}
  std::vector<uint8_t> ReadBinary(const krstring&) override { return {}; }
  void WriteBinary(const krstring&, const void*, uint32_t) override {}

 private:
  std::map<krstring, std::any> values_;
};

struct PlainFactory : krParamsStorageCustomFactory {
  krParamStorage* CreateStorage(const krstring&, const krstring&, const krstring& section) override {
    const PlainStorage::Call call;
    // Jobs that use a section at the same time must share its storage; it is made anew only after
    // its release.
    EXPECT_FALSE(storages.contains(section));
    return &storages[section];
  }
  void ReleaseStorage(const krstring&, const krstring&, const krstring& section) override {
    // Erasing runs the storage's destructor, which makes the Call. One more here would be nested.
    EXPECT_EQ(storages.erase(section), 1);
  }
  std::map<krstring, PlainStorage> storages;
};

TEST_F(Settings, AHostIsCalledByOneThreadAtATime) {
  // Returns after all jobs have ended, as the vector joins its threads, so the host can be removed
  // right afterwards.
  const auto runJobs = [] {
    std::vector<std::jthread> jobs;
    for (int job = 0; job < 8; ++job) {
      jobs.emplace_back([job] {
        // Jobs share a storage, so each writes under its own number and can expect to read its own
        // value back.
        const krstring name = ToString(job);
        for (int i = 0; i < 2; ++i) {
          // B in the first turn and A in the second, so different jobs may hold different sections
          // at once.
          krWinRegOrCustomParamStorage storage(L"KR", L"tpengine", i % 2 ? L"A" : L"B");
          storage.WriteInt(name, i);
          EXPECT_EQ(storage.ReadInt(name), i);
          // Asks for settings of another group while this thread still holds a store; that must
          // not block. A host without values gives off.
          EXPECT_FALSE(krCachingSettings::IsEnabled());
        }
      });
    }
  };
  PlainFactory factory;
  SetCustomParamStorageFactory(&factory);
  runJobs();
  SetCustomParamStorageFactory(nullptr);
  // As many releases as storages made, those for the caching settings included.
  EXPECT_TRUE(factory.storages.empty());
  // The same jobs again, now with one storage for all groups and no factory.
  PlainStorage storage;
  SetCustomParamStorage(&storage);
  runJobs();
  SetCustomParamStorage(nullptr);
}

}  // namespace
}  // namespace misc
