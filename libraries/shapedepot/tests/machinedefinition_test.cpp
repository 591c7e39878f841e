#include <gtest/gtest.h>

#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "post/machine/krpostdefinitioninput.h"
#include "rigkitmachdef/files/krv2xmlwriter.h"
#include "rigkitmachdef/krrigkitmachdef.h"
#include "rigkitmachdef/tests/everymachineobject.h"
#include "shapedepot/krshapedepot.h"

namespace {

using Names = std::vector<misc::krstring>;

TEST(krShapeDepot, KeepsItsMachineUntilItGetsAnother) {
  const ScratchFolder folder;
  folder.Store("mill.xml", "<machine_data name='mill'/>");
  folder.Store("damaged.xml", "<machine_data");
  krShapeDepot job(measures::krUnitsFactory::Inch);
  EXPECT_FALSE(job.IsMachineDefinitionPresent());
  job.SetMachineDefinition(folder.Path("mill"));
  const auto machine = job.GetMachineDefinition();
  EXPECT_EQ(machine->GetName(), misc::krstring(L"mill"));
  EXPECT_EQ(machine->GetUnits(), measures::krUnitsFactory::Inch);
  EXPECT_TRUE(job.IsSimulationEnginePresent());

  EXPECT_THROW(job.SetMachineDefinition(folder.Path("damaged.xml")), misc::krException);
  EXPECT_EQ(job.GetMachineDefinition().Get(), machine.Get());
  const krShapeDepot copy(job);
  job.SetMachineDefinition({});
  EXPECT_FALSE(job.IsMachineDefinitionPresent());
  EXPECT_FALSE(job.IsSimulationEnginePresent());
  EXPECT_EQ(copy.GetMachineDefinition().Get(), machine.Get());
}

TEST(krShapeDepot, NamesTheRotationsOfItsMachine) {
  const ScratchFolder folder;
  std::string axes;
  for (const char* axis :
       {"id='X' type='translation' x='1' y='0' z='0'", "id='Y' type='translation' x='0' y='1' z='0'",
        "id='tilt' type='rotation' x='1' y='0' z='0' rzx='0' rzy='0' rzz='0'",
        "id='table' type='rotation' x='0' y='0' z='1' rzx='0' rzy='0' rzz='0'"}) {
    axes += "<axis " + std::string(axis) + ">";
  }
  folder.Store("m.xml", "<machine_definition><machine_data version='1.8' units='metric'/>" + axes +
                            "<geometry name='part' objtype='workpiece' clrr='1' clrg='1' clrb='1'/>"
                            "</axis></axis></axis></axis><axis id='Z' type='translation' x='0' y='0' z='1'>"
                            "<geometry name='tool' objtype='tool'/></axis></machine_definition>");
  krShapeDepot job(measures::krUnitsFactory::Metric);
  EXPECT_TRUE(job.GetRotationAxisNames().empty());
  job.SetMachineDefinition(folder.Path("m.xml"));
  EXPECT_EQ(job.GetRotationAxisNames(), (Names{L"table", L"tilt"}));
}

const char *const kX = "x='1' y='0' z='0'", *const kY = "x='0' y='1' z='0'", *const kZ = "x='0' y='0' z='1'";
const char* const kPart = "<geometry name='part' objtype='workpiece' clrr='1' clrg='1' clrb='1'/>";

std::string OpenAxis(const std::string& name, const char* type, const char* direction) {
  return "<axis id='" + name + "' type='" + type + "' " + direction + " rzx='0' rzy='0' rzz='0'>";
}

// A table turns the part about y, a head the tool. A tool that points along the head's axis only turns about
// itself: 5134. Post-processors can't go by turned transforms above an axis, but its name is known: 5126.
TEST(krShapeDepot, MachinesMayHaveAngleHeads) {
  const std::string tool = "<geometry name='tool' objtype='tool'/>",
                    other = "<geometry name='drill' objtype='tool'/>", end = "</transform>",
                    turn = "<transform id='angle head' initialvalue='0,0,1,0,0,1,0,0,-1,0,0,0,0,0,0,1'>",
                    shift = "<transform id='holder' initialvalue='1,0,0,0,0,1,0,0,0,0,1,-50,0,0,0,1'>",
                    headAboutX = OpenAxis("head", "rotation", kX),
                    headAboutZ = OpenAxis("head", "rotation", kZ);
  const std::pair<std::string, unsigned int> cases[] = {
      {headAboutX + tool + "</axis>", 0},
      {headAboutX + turn + tool + end + "</axis>", 5134},
      {headAboutZ + turn + tool + end + "</axis>", 0},
      {headAboutZ + turn + shift + tool + end + end + "</axis>", 0},
      {headAboutZ + turn + other + tool + end + "</axis>", 0},
      {turn + headAboutX + tool + "</axis>" + end, 5126},
  };
  const std::string definition =
      "<post_definition><post_data version='1.0'/><post_settings id='a' detection_mode='autodetect_full'>"
      "<use tool_name='tool'/></post_settings></post_definition>";
  for (const auto& [head, code] : cases) {
    for (const std::string& post : {std::string(), definition}) {
      SCOPED_TRACE(head + post);
      const ScratchFolder folder;
      folder.Store("m.xml", "<machine_definition><machine_data version='1.8' units='metric'/>" +
                                OpenAxis("X", "translation", kX) + OpenAxis("A", "rotation", kY) + kPart +
                                "</axis></axis>" + OpenAxis("Y", "translation", kY) +
                                OpenAxis("Z", "translation", kZ) + head + "</axis></axis>" + post +
                                "</machine_definition>");
      krShapeDepot job(measures::krUnitsFactory::Metric);
      job.SetMachineDefinition(folder.Path("m.xml"));
      EXPECT_EQ(misc::GetExceptionCode([&] { krPostDefinitionInput(*job.GetMachineDefinition()); }), code);
      if (code == 5134) {
        EXPECT_EQ(misc::GetExceptionCode([&] { job.GetRotationAxisNames(); }), code);
      } else {
        EXPECT_EQ(job.GetRotationAxisNames(), (Names{L"A", L"head"}));
      }
    }
  }
}

// Behind it the holder has another tool, whose name comes first.
TEST(krShapeDepot, SavedMachinesKeepTheAxesAndTheHolderOfTheToolInUse) {
  const ScratchFolder folder;
  folder.Store(
      "m.xml",
      "<machine_definition><machine_data version='1.8' units='metric'/>" + OpenAxis("X", "translation", kX) +
          OpenAxis("C", "rotation", kZ) + kPart + "</axis></axis>" + OpenAxis("Y", "translation", kY) +
          OpenAxis("Z", "translation", kZ) + OpenAxis("B", "rotation", kY) +
          "<geometry name='tool1' objtype='tool'/></axis>" + OpenAxis("A2", "rotation", kX) +
          "<transform id='holder' initialvalue='1,0,0,0,0,1,0,0,0,0,1,-50,0,0,0,1'>"
          "<geometry name='tool2' objtype='tool'/><geometry name='drill' objtype='tool'/>"
          "</transform></axis></axis></axis><post_definition><post_data version='1.0'/><post_settings id='a' "
          "detection_mode='autodetect_full'><use tool_name='tool2'/></post_settings>"
          "</post_definition></machine_definition>");
  krShapeDepot job(measures::krUnitsFactory::Metric);
  job.SetMachineDefinition(folder.Path("m.xml"));
  for (const char* saved : {"saved.xml", "again.xml"}) {
    EXPECT_EQ(job.GetRotationAxisNames(), (Names{L"C", L"A2"}));
    const krPostDefinitionInput input(*job.GetMachineDefinition());
    EXPECT_TRUE(input.GetCurrent()->machine->GetHolderTransform(false));
    rigkit::krV2XMLWriter::Write(folder.Path(saved), *job.GetMachineDefinition());
    job.SetMachineDefinition(folder.Path(saved));
  }
}

std::string WriteMachine(const krShapeDepot& job, const ScratchFolder& folder) {
  rigkit::krV2XMLWriter::Write(folder.Path("machine.xml"), *job.GetMachineDefinition());
  return folder.Stored("machine.xml");
}

TEST(krShapeDepot, MachinesKeepAllThatTheirFilesSaid) {
  krShapeDepot job(measures::krUnitsFactory::Metric);
  {
    const ScratchFolder folder;
    StoreEveryMachineObject(folder);
    job.SetMachineDefinition(folder.Path("mill.xml"));
  }
  std::string written;
  {
    const ScratchFolder folder;
    written = WriteMachine(job, folder);
    job.SetMachineDefinition(folder.Path("machine.xml"));
  }
  const ScratchFolder folder;
  EXPECT_EQ(WriteMachine(job, folder), written);
  const auto& definitions = job.GetMachineDefinition()->GetPostDefinitions();
  ASSERT_EQ(definitions.size(), 2u);
  EXPECT_EQ(definitions[1].dynamics->toolChangeTime, 3);
  EXPECT_EQ(definitions[1].transforms.at(L"tool")(2, 3), 7);
}

}  // namespace
