// Settings that put another program in the place of the calculation, or keep a copy of each job.
#include <gtest/gtest.h>

#include "cadcam/binary/krbocadcamtypes.h"
#include "mathdef/tests/units.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krbinstream.h"
#include "misc/tests/scratchfolder.h"
#include "misc/tests/settingsfixture.h"
#include "platform/os/paths.h"
#include "platform/os/process.h"
#include "platform/os/settings.h"
#include "shapedepot/jobfile/tests/fulljob.h"

namespace {

using measures::kMetric;

class PatchRoute : public misc::Settings {
 protected:
  static void Write(const std::wstring& key, const std::wstring& name, const std::string& text) {
    const os::SettingsKey settings(L"KR\\krShapeDepot\\BIN" + key);
    ASSERT_FALSE(settings.Create());
    ASSERT_FALSE(settings.Write(name, text));
  }
  static std::string Read(const std::wstring& key, const std::wstring& name) {
    std::string text = "absent";
    os::SettingsKey(L"KR\\krShapeDepot\\BIN" + key).Read(name, text);
    return text;
  }

  // The second of two entries is for this library; its program is the given script.
  void InstallPatch(const std::string& script) {
    Write(L"", L"Number_Of_Patches", "2\n");
    Write(L"\\2", L"Path_To_KrShapeDepot_Dll", os::ToNativePath(os::GetLibraryFolder()));
    Write(L"\\2", L"Activate_PreRelease_Patch", "1\n");
    std::string folder = scratch_.At("patch").string();  // settings may have any length
    for (int i = 0; i < 150; ++i) folder += "/.";
    Write(L"\\2", L"Path_To_Folder_With_Patch", '"' + folder + '"');
    scratch_.Store("patch/krPatch", "#!/bin/sh\n" + script);
    std::filesystem::permissions(scratch_.At("patch/krPatch"), std::filesystem::perms::owner_all);
  }

  // The file that the program is to hand over. Its header may have an older version than the toolpath.
  void StoreResult(const std::string& name) {
    misc::krMemoryIOStream stream;
    misc::krBOBasicTypes(stream).WriteAll('-', 'S', 'a', 'T', uint32_t{500}, true, true);
    cadcam::krBOCadcamTypes(stream) << test::FullJob(kMetric).GetToolPath();
    scratch_.Store(name, {static_cast<const char*>(stream.GetHandle()), stream.GetSize()});
  }

  // What a job that can't be calculated raises, or 0.
  static unsigned int Calculate(krShapeDepot& job) {
    krShapeDepot::krCollisionsReport report;
    try {
      job.CalcToolPath(report);
    } catch (const misc::krException& failure) {
      failure_ = misc::ToNarrowString(failure.GetMessage());
      return failure.GetErrorCode();
    }
    return 0;
  }

  ScratchFolder scratch_;
  static inline std::string failure_;
};

TEST_F(PatchRoute, WithoutSettingsNothingHappens) {
  krShapeDepot job(kMetric);
  EXPECT_EQ(2067u, Calculate(job));
  EXPECT_EQ("absent", Read(L"", L"Number_Of_Patches"));

  ASSERT_FALSE(os::SettingsKey(L"KR\\krShapeDepot\\BIN").Create());
  EXPECT_EQ(2067u, Calculate(job));
  EXPECT_EQ("0", Read(L"", L"Number_Of_Patches"));
  EXPECT_EQ("0", Read(L"", L"TEST"));
}

// A process that has just begun may calculate before it reads any other settings.
TEST_F(PatchRoute, SettingsUnderTheirOlderNameCount) {
  InstallPatch("exit 0");
  std::filesystem::rename(folder / "KR", folder / "KernRise");
  krShapeDepot job(kMetric);
  EXPECT_EQ(1999u, Calculate(job));
}

TEST_F(PatchRoute, TheProgramMakesTheToolPath) {
  StoreResult("result");
  InstallPatch(
      "test -e \"$1\" && test -d \"$2\" && cp '" + scratch_.At("result").string() +
      "' \"${0%krPatch}patch.toolpath\"\nprintf 'a\\nb\\nc\\n' > \"${0%krPatch}patch.calctphostinfo\"\n");
  krShapeDepot job(kMetric);
  EXPECT_EQ(0u, Calculate(job)) << failure_;
  EXPECT_FALSE(job.GetToolPath().IsEmpty());
  const auto host = job.GetCalculatedToolpathHostInfo();
  EXPECT_EQ(L"a", host->GetVersionInfo());
  EXPECT_EQ(L"c", host->GetHardwareInfo());
  EXPECT_TRUE(host->GetUsePatchFlg());
  EXPECT_TRUE(std::filesystem::exists(scratch_.At("patch/patch.bin")));
  EXPECT_FALSE(std::filesystem::exists(scratch_.At("patch/patch.toolpath")));
  EXPECT_EQ("", Read(L"\\1", L"Path_To_KrShapeDepot_Dll"));  // there to be filled in
}

TEST_F(PatchRoute, FailuresAreReported) {
  krShapeDepot job(kMetric);
  InstallPatch("exit 1\n");
  StoreResult("patch/patch.toolpath");  // of an earlier run
  EXPECT_EQ(1999u, Calculate(job));
  std::filesystem::remove(scratch_.At("patch/krPatch"));
  Calculate(job);
  EXPECT_EQ("Error running krPatch App: ", failure_.substr(0, 27));
  Write(L"\\2", L"Activate_PreRelease_Patch", "yes");
  Calculate(job);
  EXPECT_EQ("registry entry invalid", failure_);
}

TEST_F(PatchRoute, CalculatedJobsAreKept) {
  StoreResult("result");
  InstallPatch("cp '" + scratch_.At("result").string() + "' \"${0%krPatch}patch.toolpath\"\n");
  scratch_.Store("kept.bin", "the one before");
  Write(L"", L"Save_KernRise_binary_files", "1");
  Write(L"", L"Path_to_save_KernRise_binary_files", scratch_.At("kept.bin").string());
  krShapeDepot job(kMetric), kept(kMetric);
  EXPECT_EQ(0u, Calculate(job)) << failure_;
  EXPECT_EQ("the one before", scratch_.Stored("kept.bin.BAK"));
  cadcam::krToolPath toolPath(kMetric);
  kept.Deserialize(scratch_.Path("kept.bin"), toolPath, false);
  EXPECT_FALSE(toolPath.IsEmpty());
}

}  // namespace
