// Jobs in files and streams, as hosts save and open them.
#include "shapedepot/jobfile/jobfile.h"

#include <gtest/gtest.h>

#include <fstream>

#include "mathdef/tests/units.h"
#include "misc/files/krfileutils.h"
#include "misc/settings/krcachingsettings.h"
#include "misc/streams/krdataintegrityutils.h"
#include "misc/streams/krstdstream.h"
#include "misc/tests/fulldisk.h"
#include "misc/tests/getexception.h"
#include "misc/tests/getfailure.h"
#include "misc/tests/scratchfolder.h"
#include "misc/tests/settingsfixture.h"
#include "platform/os/paths.h"
#include "platform/os/process.h"
#include "rigkitmachdef/krrigkitmachdef.h"
#include "shapedepot/jobfile/krcachingbinfileutils.h"
#include "shapedepot/jobfile/tests/fulljob.h"

namespace {

using measures::kInch;
using measures::kMetric;
using test::GetBytes;

TEST(JobFile, SavedJobsOpenAsTheyWere) {
  const ScratchFolder folder;
  for (const auto units : {kMetric, kInch}) {
    test::FullJob job(units);
    job.Serialize(folder.Path("job.bin"), "abc");
    const std::string file = folder.Stored("job.bin");
    // The text stands in front of the last 32 bytes of the file, so its three characters begin 3 +
    // 32 = 35 bytes from the end.
    EXPECT_EQ("abc", file.substr(file.size() - 35, 3));
    EXPECT_TRUE(misc::krDataIntegrityUtils::VerifyChecksumFromFile(folder.Path("job.bin")));

    // The opened job starts in metric for the inch job as well, so its units have to come from the
    // file.
    krShapeDepot opened(kMetric);
    // This reference is held across both calls of Deserialize, so the job has to fill the tool
    // path it has rather than replace it with another object.
    const cadcam::krToolPath& toolPath = opened.GetToolPath();
    cadcam::krToolPath read(kMetric);
    opened.Deserialize(folder.Path("job.bin"), read, false);
    // With false the tool path goes only to the caller's object; with true, as below, the job's
    // own is filled too.
    EXPECT_TRUE(toolPath.IsEmpty());
    EXPECT_FALSE(read.IsEmpty());
    opened.Deserialize(folder.Path("job.bin"), read, true);
    EXPECT_FALSE(toolPath.IsEmpty());
    EXPECT_TRUE(opened.GetLostData().empty());
    EXPECT_EQ(job.Get5axUIParams().GetFileNames(), opened.Get5axUIParams().GetFileNames());
    EXPECT_TRUE(GetBytes(job) == GetBytes(opened));
  }
}

TEST(JobFile, WhatAFileLacksStaysUnlessItBelongsToTheToolPath) {
  const ScratchFolder folder;
  // This file comes from a job in which nothing was set, so opening it shows what happens to the
  // content a full job already has.
  krShapeDepot(kMetric).Serialize(folder.Path("empty.job"));
  test::FullJob job(kMetric);
  const auto tool = job.GetToolInfo();
  const krShapeDepot::krOrthoList& directions = job.GetOriginalTPOrthoList();
  job.Deserialize(folder.Path("empty.job"));
  // Compares pointers: the job must still hold the same tool object and not just an equal one. The
  // tool path stays too, while surfaces, the original tool path and its directions go.
  EXPECT_EQ(tool.Get(), job.GetToolInfo().Get());
  EXPECT_FALSE(job.GetToolPath().IsEmpty());
  EXPECT_FALSE(job.AreMachiningSurfacesPresent());
  EXPECT_FALSE(job.HasOriginalToolPathSet());
  EXPECT_FALSE(job.HasOriginalTPOrthoList());
  EXPECT_TRUE(directions.empty());  // which a host may still look at
}

// A full job with a machine, as the first build saved it that had this version.
TEST(JobFile, StoredJobsStayReadable) {
  // The stored job is looked up from the library folder, two levels up, so the test depends on
  // where the build puts its libraries.
  const misc::krstring path =
      os::GetLibraryFolder() + L"../../libraries/shapedepot/jobfile/tests/full2242.job";
  krShapeDepot opened(kMetric);
  cadcam::krToolPath toolPath(kMetric);
  opened.Deserialize(path, toolPath, true);
  // Built anew on each run, so a change to what FullJob fills in makes the comparison with the
  // stored file fail.
  test::FullJob expected(kInch);
  EXPECT_EQ(L"Mill 50/60", opened.GetMachineDefinition()->GetName());
  EXPECT_EQ(expected.GetMachParam().GetCutTolerance(), opened.GetMachParam().GetCutTolerance());
  // Parameters and machines may have become more; the rest is the same.
  opened.SetMachineDefinition({});
  // The cut tolerance was checked above. With the parameters of the expected job in place, they
  // can no longer make the bytes differ.
  opened.SetMachParam(expected.GetMachParam());
  EXPECT_TRUE(GetBytes(expected) == GetBytes(opened));
}

TEST(JobFile, AFileThatCannotBeReadLeavesTheJob) {
  const ScratchFolder folder;
  test::FullJob(kMetric).Serialize(folder.Path("job.bin"));
  const std::string whole = folder.Stored("job.bin");
  std::string damaged = whole;
  // Flips a single bit in the middle. The length stays the same, so only a look at the content can
  // reveal the damage.
  damaged[whole.size() / 2] ^= 1;
  folder.Store("damaged.bin", damaged);
  folder.Store("short.bin", "short");

  krShapeDepot job(kInch);
  job.SetCalcTimeMs(5);
  const std::string before = GetBytes(job);
  // The undamaged file opens, so the failures below come from what was done to the others.
  EXPECT_EQ("none", GetFailure([&] { krShapeDepot(kMetric).Deserialize(folder.Path("job.bin")); }));
  folder.Store("empty.bin", "");
  for (const char* name : {"damaged.bin", "short.bin", "missing.bin", "empty.bin"}) {
    const misc::krException failure = misc::GetException([&] { job.Deserialize(folder.Path(name)); });
    // The path may stand anywhere in the chain of messages, not just in the last one.
    EXPECT_NE(failure.GetMessageWithHistory().Wide().find(folder.Path(name).Wide()), std::wstring::npos)
        << name;
  }
  EXPECT_EQ(
      misc::GetExceptionMessage([&] { job.Deserialize(folder.Path("missing.bin")); }),
      L"The job file " + folder.Path("missing.bin").Wide() + L" can't be opened: No such file or directory");
  EXPECT_THROW(job.Deserialize(folder.Path("empty.bin")), krmiscException);
  // Compared once after all the failed attempts, so a change made by any of them would show, such
  // as a lost calculation time of 5.
  EXPECT_TRUE(before == GetBytes(job));
}

TEST(JobFile, AJobThatCannotBeSavedLeavesTheFile) {
  const ScratchFolder folder;
  folder.Store("job.bin", "the old job");
  test::FullJob job(kMetric);
  job.GetInt().cachingInfoOut[0].SetCacheFileName(folder.Path("missing.dat"));
  // GetFailure puts the code before the message, so a position of 0 means that the failure has
  // code 0 and begins with these words.
  EXPECT_EQ(0u, GetFailure([&] { job.Serialize(folder.Path("job.bin"), "", true); }).find("0 File size for"));
  EXPECT_EQ("the old job", folder.Stored("job.bin"));

  // The disk may become full anywhere, also at the checksum.
  krShapeDepot small(kMetric);
  // Replaces the old text with a job that can be saved, which then has to survive each failure
  // below.
  small.Serialize(folder.Path("job.bin"));
  const std::string whole = folder.Stored("job.bin");
  // The new file would be 4 bytes longer than the stored one because of its text. A limit of
  // whole.size() - 33 ends one byte before the data does, and whole.size() - 1 ends within the
  // last 32 bytes, 5 short of the full length.
  for (const size_t size : {size_t{0}, size_t{20}, whole.size() - 33, whole.size() - 1}) {
    const FullDisk disk(size);
    EXPECT_NE("none", GetFailure([&] { small.Serialize(folder.Path("job.bin"), "text"); })) << size;
  }
  EXPECT_TRUE(whole == folder.Stored("job.bin"));
  // Just job.bin remains, so a failed save may not leave a partial or temporary file beside it.
  EXPECT_EQ(1u, folder.CountEntries());
  // Saving doesn't create folders that are missing from the path.
  EXPECT_NE("none", GetFailure([&] { job.Serialize(folder.Path("no/folder/job.bin")); }));
}

TEST(JobFile, StreamsHaveAChecksum) {
  test::FullJob job(kMetric);
  const std::string bytes = GetBytes(job);
  EXPECT_EQ("KRCP", bytes.substr(bytes.size() - 4));

  // Takes the data as a copy, because Attach gets a pointer into it and the copy outlives the
  // stream that reads from it.
  const auto open = [](std::string data, bool skipCheck) {
    misc::krMemoryIOStream stream;
    stream.Attach(data.data(), data.size());
    krShapeDepot opened(kMetric);
    const auto toolPath = misc::MakeAutoPointer<cadcam::krToolPath>(kMetric);
    opened.Deserialize(stream, skipCheck, toolPath);
    // The tool path goes to the object that was passed in, and the job's own stays empty.
    EXPECT_FALSE(toolPath->IsEmpty());
    EXPECT_TRUE(opened.GetToolPath().IsEmpty());
  };
  std::string damaged = bytes;
  damaged[20] ^= 1;
  EXPECT_EQ("none", GetFailure([&] { open(bytes, false); }));
  // The reader gets through the damaged data when the check is skipped, so it is the checksum
  // alone that stops it in the next case.
  EXPECT_EQ("none", GetFailure([&] { open(damaged, true); }));
  EXPECT_EQ("0 Bin file is corrupted, checksum failed.\nCannot process this file",
            GetFailure([&] { open(damaged, false); }));
  // Cuts off 32 bytes and the four of the mark KRCP, 36 in all.
  const std::string withoutChecksum = bytes.substr(0, bytes.size() - 36);
  EXPECT_EQ("3700 Memory stream doesn't have a checksum attached",
            GetFailure([&] { open(withoutChecksum, false); }));

  // Other streams needn't have one, but a wrong one counts.
  const auto openFile = [](const std::string& data) {
    std::istringstream file(data);
    misc::krStdInputStream stream(file);
    krShapeDepot(kMetric).Deserialize(stream);
  };
  EXPECT_EQ("none", GetFailure([&] { openFile(bytes); }));
  EXPECT_EQ("none", GetFailure([&] { openFile(withoutChecksum); }));
  EXPECT_NE("none", GetFailure([&] { openFile(damaged); }));
  std::ostringstream file;
  misc::krStdOutputStream stream(file);
  job.Serialize(stream);
  // A standard stream gets the same bytes as a memory stream, including the checksum and its mark.
  EXPECT_TRUE(bytes == file.str());
}

TEST(JobFile, JobsTooLargeForZlibAreReadAsWell) {
  const ScratchFolder folder;
  test::FullJob job(kMetric);
  // With 1000 as the last argument this small job takes the form without ZLIB at its start, so no
  // huge job has to be built to test it.
  WriteShapeDepot(folder.Path("job.bin"), job.GetInt(), 1000);
  EXPECT_NE("ZLIB", folder.Stored("job.bin").substr(0, 4));
  // Serialize isn't used here, so the checksum that belongs at the end of a job file is added
  // separately.
  misc::krDataIntegrityUtils::AddChecksumToFile(folder.Path("job.bin"));
  krShapeDepot opened(kMetric);
  cadcam::krToolPath toolPath(kMetric);
  opened.Deserialize(folder.Path("job.bin"), toolPath, true);
  EXPECT_TRUE(GetBytes(job) == GetBytes(opened));
}

// A job from elsewhere may name any file as its cache.
TEST(JobFile, OnlyTheCacheFolderIsSavedWithAJob) {
  const ScratchFolder folder;
  folder.Store("secret", "0123456789");
  const std::wstring outside = folder.Path("secret").Wide(),
                     cache = misc::krCachingSettings::GetCachePath().Wide();
  std::wstring up;
  for (const wchar_t c : cache) up += c == L'\\' ? L"..\\" : L"";
  test::FullJob job(kMetric);
  for (const std::wstring& name : {outside, cache + up + outside}) {
    job.GetInt().cachingInfoOut[0].SetCacheFileName(name);
    EXPECT_EQ(0u, GetFailure([&] {
                    job.Serialize(folder.Path("job.bin"), "", true);
                  }).find("0 Error opening cache"));
  }
  // Only the file "secret" is left, so neither refused save has created a job.bin.
  EXPECT_EQ(1u, folder.CountEntries());
}

TEST(JobFile, CacheFilesComeBack) {
  const ScratchFolder folder;
  // A folder of its own keeps these files apart from others in the cache folder, which this test
  // shares.
  const misc::krstring cache =
      misc::krFileUtils::CreateUniqueFolder(misc::krCachingSettings::GetCachePath(), L"test");
  const auto store = [](const misc::krstring& path, const char* text) {
    std::ofstream(os::ToNativePath(path.Wide())) << text;
  };
  store(cache + L"a.dat", "first");
  store(cache + L"b.tilt", "the second");
  test::FullJob job(kMetric);
  krCachingInfo& records = job.GetInt().cachingInfoOut;
  // Replaces the single record from FullJob with two blank ones. The sizes set below are the
  // lengths of the two texts, 5 and 10.
  records.assign(2, {});
  records[0].SetCacheFileName(cache + L"a.dat");
  records[0].SetCacheFileSize(5);
  records[1].SetCacheFileName(cache + L"b.tilt");
  records[1].SetCacheFileSize(10);
  records[1].SetRunIndex(12);
  job.Serialize(folder.Path("part.7.bin"), "text", true);
  // With the originals gone, the texts checked below can only come from the job file.
  misc::krFileUtils::DeleteFolder(cache);

  test::FullJob opened(kMetric);
  opened.Deserialize(folder.Path("part.7.bin"));
  const krCachingInfo& restored = opened.GetInt().cachingInfoIn;
  ASSERT_EQ(2u, restored.size());
  // A restored file is named after the job file without its last extension, the run index and the
  // cache file's own extension: part.7.bin, 12 and b.tilt give part.7_cache_runidx_12.tilt.
  const misc::krstring name = misc::krCachingSettings::GetCachePath() + L"part.7_cache_runidx_12.tilt";
  EXPECT_EQ(name, restored[0].GetCacheFileName());
  // Deletes each file after reading it, since the restored files lie directly in the shared cache
  // folder.
  const auto read = [](const krCachedOperationInfo& record) {
    misc::krStdInputStream file(record.GetCacheFileName());
    char bytes[20];
    const size_t count = file.ReadCount(bytes, sizeof bytes);
    misc::krFileUtils::DeleteFile(record.GetCacheFileName());
    return std::string(bytes, count);
  };
  // The records come back in reverse order, the second one first.
  EXPECT_EQ("the second", read(restored[0]));
  EXPECT_EQ("first", read(restored[1]));

  // Sizes from a file may be wrong.
  records[0].SetCacheFileSize(0xFFFFFFFF);
  // Only receives the result of a call that must fail, as the size set above, 4294967295 bytes, is
  // far more than the job file holds.
  std::vector<krCachedOperationInfo> none;
  EXPECT_EQ(
      "0 Error reading cache info from .bin file \nOccured in krCachingBinFileUtils::LoadCachingFromBin",
      GetFailure(
          [&] { krCachingBinFileUtils::LoadCachingFromBin(folder.Path("part.7.bin"), records, none); }));
}

// Jobs that are saved with their caches, which only save time.
struct JobWithCaches : misc::Settings {
  JobWithCaches() { EmptyCache(); }

  // Leaves a cache folder that exists but is empty, whatever was there before.
  void EmptyCache() const {
    std::filesystem::remove_all(cache);
    std::filesystem::create_directories(cache);
  }
  // With a file for each text.
  void Save(const std::string& path, const std::vector<std::string>& texts) const {
    test::FullJob job(kMetric);
    krCachingInfo& records = job.GetInt().cachingInfoOut;
    records.clear();
    for (const std::string& text : texts) {
      // The record is added first, so the size already counts it and numbering starts at 1. The
      // first letter of the path keeps jobs apart in the common cache: a/part.job gets a1.tilt,
      // b/part.job gets b1.tilt.
      krCachedOperationInfo& record = records.emplace_back();
      const std::string name = path.substr(0, 1) + std::to_string(records.size()) + ".tilt";
      record.SetRunIndex(static_cast<int>(records.size()));
      record.SetCacheFileName(os::FromNativePath((cache / name).native()));
      record.SetCacheFileSize(static_cast<uint32_t>(text.size()));
      // An empty text leaves a record of size 0 that names a file which doesn't exist.
      if (!text.empty()) std::ofstream(cache / name) << text;
    }
    std::filesystem::create_directories(scratch.At(path).parent_path());
    job.Serialize(scratch.Path(path), "", true);
  }
  // A file that can't be opened yields an empty text, so missing and empty caches look the same to
  // the tests.
  std::vector<std::string> GetTexts(const test::FullJob& job) const {
    std::vector<std::string> texts;
    for (const krCachedOperationInfo& record : job.GetCachingInfo()) {
      std::ifstream file(os::ToNativePath(record.GetCacheFileName().Wide()));
      texts.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
    return texts;
  }

  // Must stay ahead of cache, which is initialized from it. The variables below last as long as
  // the fixture and lead the caching path to this folder.
  ScratchFolder scratch;
  const std::filesystem::path cache = scratch.At("cache");
  misc::VariableScope inEnvironment{"KR_USE_ENVIRONMENT_VARS", "1"};
  misc::VariableScope cachePath{"KR_tpengine_Caching_Path", cache};
};

TEST_F(JobWithCaches, CanAlwaysBeOpenedAndSavedAgain) {
  const std::vector<std::string> texts = {"first", "", "the third"};
  Save("a/part.job", texts);
  Save("b/part.job", {"another"});
  enum class Cache { Stands, IsElsewhere, IsOff, IsGone };
  // Stands has to come first: the other states delete the cache files that Save wrote, and these
  // aren't written again.
  for (const Cache state : {Cache::Stands, Cache::IsElsewhere, Cache::IsOff, Cache::IsGone}) {
    SCOPED_TRACE(static_cast<int>(state));
    if (state != Cache::Stands) EmptyCache();
    // EmptyCache has just created the folder again, so here it is removed altogether.
    if (state == Cache::IsGone) std::filesystem::remove_all(cache);
    const misc::VariableScope enabled("KR_tpengine_Caching_Enabled", state == Cache::IsOff ? "0" : "1");
    const bool isKept = state == Cache::Stands || state == Cache::IsElsewhere;

    test::FullJob job(kMetric), again(kMetric), other(kMetric);
    const auto save = [&] { job.Serialize(scratch.Path("again.job"), "", true); };
    ASSERT_EQ("none", GetFailure([&] { job.Deserialize(scratch.Path("a/part.job")); }));
    ASSERT_EQ("none", GetFailure(save));
    // Where caches are kept, all three texts return, the missing file as an empty one. Otherwise a
    // single record without a readable file is left.
    EXPECT_EQ(isKept ? texts : std::vector<std::string>{""}, GetTexts(job));
    again.Deserialize(scratch.Path("again.job"));
    // Two of the three records come back, as the one for the empty text had no file.
    EXPECT_EQ(isKept ? 2u : 0u, again.GetInt().cachingInfoIn.size());

    // Copies go by the name of the job's file, so these replace others.
    other.Deserialize(scratch.Path("b/part.job"));
    EXPECT_EQ("none", GetFailure(save));
    // Both files are called part.job and have a run index of 1. When the cache was emptied, the
    // first job relies on the copy part_cache_runidx_1.tilt, which now holds "another"; in Stands
    // its original files are still there and the texts remain.
    EXPECT_EQ(state == Cache::Stands, texts == GetTexts(job));
  }
}

}  // namespace
