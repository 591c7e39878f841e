// Jobs keep their machine though its files go.
#include <gtest/gtest.h>

#include "mathdef/tests/units.h"
#include "misc/tests/settingsfixture.h"
#include "rigkitmachdef/files/krv2xmlwriter.h"
#include "rigkitmachdef/krrigkitmachdef.h"
#include "shapedepot/jobfile/codemachinedefinition.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"
#include "shapedepot/jobfile/tests/fulljob.h"
#include "shapedepot/jobfile/tests/machinefiles.h"

namespace {

using measures::kInch;
using test::GetBytes;

// The folder through which machines go, which a user can choose.
class MachineInJob : public misc::Settings {
 protected:
  // The setting is written before a test codes its first job, so machine files pass through an
  // empty folder that belongs to this test alone.
  MachineInJob() {
    std::filesystem::create_directories(scratch_.At("way"));
    misc::krWinRegOrCustomParamStorage(L"KR", L"krShapeDepot", L"BIN")
        .WriteString(L"Bin_IO_tmp_path", scratch_.Path("way"));
  }
  // Runs after a test whether its reads succeeded or threw, so files left behind on either path
  // make it fail. The scratch folder still exists here, as members are destroyed after this body.
  ~MachineInJob() override { EXPECT_TRUE(std::filesystem::is_empty(scratch_.At("way"))); }

  // Rewinds the stream that the test has just written and calls CodeMachineDefinition alone, so a
  // test can write by hand just the fields that this function reads.
  static void Read(misc::krMemoryIOStream& stream, krShapeDepotInt& job) {
    stream.SetReadPosition(0);
    std::vector<misc::krBILostData> lostData;
    krBinInput in(stream, lostData, true);
    CodeMachineDefinition(in, job);
  }

  ScratchFolder scratch_;
};

TEST_F(MachineInJob, ComesBackWithAllItsFiles) {
  test::FullJob job(kInch);
  {
    // The folder is deleted before the job is first saved, so whatever the saved bytes hold must
    // have been taken in by SetMachineDefinition.
    test::StoreMachine(scratch_);
    job.SetMachineDefinition(scratch_.Path("machine/mill.xml"));
    std::filesystem::remove_all(scratch_.At("machine"));
  }
  // The first machine was never written, so its file may have had another form.
  std::string bytes[3] = {GetBytes(job)};
  // Pass 1 opens the bytes of the original job and pass 2 those that pass 1 saved.
  for (int i = 1; i < 3; ++i) {
    misc::krMemoryIOStream stream;
    stream.Attach(bytes[i - 1].data(), bytes[i - 1].size());
    krShapeDepot opened(kInch);
    const auto toolPath = misc::MakeAutoPointer<cadcam::krToolPath>(kInch);
    opened.Deserialize(stream, false, toolPath);
    ASSERT_TRUE(opened.IsMachineDefinitionPresent());
    EXPECT_EQ(L"Mill 50/60", opened.GetMachineDefinition()->GetName());
    EXPECT_EQ(1u, opened.GetMachineDefinition()->GetPreprocessors().size());
    EXPECT_EQ(1u, opened.GetMachineDefinition()->GetPostDefinitions().size());
    for (const char* text : {"source", "blank", "base-1.stl"}) EXPECT_NE(bytes[0].npos, bytes[0].find(text));
    bytes[i] = GetBytes(opened);
  }
  EXPECT_TRUE(bytes[1] == bytes[2]);
}

TEST_F(MachineInJob, MayHaveAnyName) {
  // Common file systems allow 255 bytes for a file name, so saving would fail if the 300
  // characters were used as one.
  const std::string name(300, 'x');
  scratch_.Store("m.xml", "<machine_data units='metric' name='" + name + "'/>");
  test::FullJob job(kInch);
  job.SetMachineDefinition(scratch_.Path("m.xml"));
  EXPECT_NE(GetBytes(job).find(name), std::string::npos);
}

TEST_F(MachineInJob, FilesStayInTheirFolder) {
  // A step up, an absolute path, a bare parent, an empty name, a backslash and a colon: none is a
  // plain file name, and each must end in the same message.
  for (const char* name : {"../evil.xml", "/tmp/evil.xml", "..", "", "a\\b", "c:d"}) {
    misc::krMemoryIOStream stream;
    krBinOutput out(stream);
    // A record made by hand: the flag, the name, a length of 4 with its four bytes, and a closing
    // zero.
    out.CodeAll(true, misc::krstring(name), uint64_t{4}, 'e', 'v', 'i', 'l', uint64_t{0});
    krShapeDepotInt job(kInch);
    try {
      Read(stream, job);
      ADD_FAILURE() << name;
    } catch (const misc::krException& failure) {
      EXPECT_EQ(L"Cannot read machine definition", failure.GetMessage()) << name;
    }
  }
}

// Whatever a definition calls the files of the computer that opens the job, they don't become part of it.
TEST_F(MachineInJob, TakesNoFilesFromElsewhere) {
  // These names begin with a capital while the elements below ask for "letter", so a lookup that
  // ignores case would find them.
  for (const char* name : {"Letter", "Letter.wp", "posx.bmp"}) scratch_.Store(name, "secret");
  cadcam::krSTLWriter::WriteFile(scratch_.Path("Letter.stl"), test::MakeMesh(3, kInch));
  const std::string body = "<geometry clrr='1' clrg='1' clrb='1' name='a' objtype=", end = "letter'/>";
  // An absolute path, steps up with slashes, and steps up that start in a folder and mix both
  // separators.
  for (const std::string& folder :
       {scratch_.At("").string(), std::string("../../"), std::string("x\\..\\..\\../")}) {
    for (const std::string& element :
         {body + "'toolpath' geo='" + folder + end, body + "'tool' geo='" + folder + end,
          body + "'stock' geo='" + folder + "letter.wp'/>",
          body + "'geometry' geo='" + folder + "letter.stl'/>",
          body + "'geometry' reflectivityBitmapFileName='" + folder + end,
          "<preprocessor instance='a' fileName='" + folder + end}) {
      SCOPED_TRACE(element);
      scratch_.Store("evil.xml", "<machine_data units='metric'/>" + element);
      misc::krMemoryIOStream stream, saved;
      krBinOutput(stream).CodeAll(true, misc::krstring(L"evil.xml"), misc::krFile(scratch_.Path("evil.xml")),
                                  uint64_t{0});
      krShapeDepotInt job(kInch);
      try {
        Read(stream, job);
      } catch (const misc::krException&) {
        // Only a preprocessor may make the read fail. With the other elements the machine must
        // still open, and the check below applies.
        EXPECT_TRUE(element.starts_with("<preprocessor"));
        continue;
      }
      // The machine must come out as a single entry, so a file picked up through the element would
      // show as a second one.
      EXPECT_EQ(1u, rigkit::krV2XMLWriter::Write(scratch_.Path("saved.xml"), *job.machineDefinition).size());
    }
  }
}

struct MachineWithoutSettings : misc::Settings {};

TEST_F(MachineWithoutSettings, StaysInItsJob) {
  // A plain file at this path keeps a folder from being created there, and the machine has to get
  // into the job all the same.
  std::ofstream(folder) << "in the way";
  const ScratchFolder scratch;
  test::StoreMachine(scratch);
  test::FullJob job(kInch);
  job.SetMachineDefinition(scratch.Path("machine/mill.xml"));
  EXPECT_NE(std::string::npos, GetBytes(job).find("base-1.stl"));
}

}  // namespace
