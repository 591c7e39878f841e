/*
 * Tests how mills are built from text files of names and values, and how the tool is taken out of
 * a job file. Read() stores a text as a file and imports it while the scratch folder still exists.
 * The text for a mill is the line with its type, which has to come first, followed by kRest with
 * the dimensions that all three mills share.
 */
#include "shapedepot/jobfile/krtoolimporter.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "mathdef/tests/units.h"
#include "misc/tests/getfailure.h"
#include "misc/tests/scratchfolder.h"
#include "shapedepot/krshapedepot.h"

namespace {

using measures::kMetric;

krToolImporter::Tool Read(const std::string& text) {
  const ScratchFolder folder;
  folder.Store("tool.txt", text);
  return krToolImporter::ImportFromTXT(misc::krFileName(folder.Path("tool.txt")));
}

// The blanks before the name, the quotes around the value and the empty line are there on purpose:
// the importer has to accept them.
const std::string kRest =
    "  ToolDiameter  \"10\"\n\nFluteLength 20\nShoulderLen 30\nHolderDiameter 40\nHolderHeight 20\n"
    "ArborDiameter 12\nArborHeight 15\nUnits 1\nCornerRadius 1\nCornerRadiusType 1\n";

TEST(krToolImporter, TextFilesDescribeMills) {
  const auto mill = Read("ToolType EndMill\n" + kRest).DynamicCast<cadcam::krEndMill>();
  ASSERT_TRUE(mill);
  EXPECT_EQ(10, mill->GetToolDiameter());
  // The shoulder's 30 and the arbor's 15; the holder's height of 20 is not part of it.
  EXPECT_EQ(45, mill->GetOverallLength());
  EXPECT_EQ(1, Read("ToolType SlotMill\n" + kRest).DynamicCast<cadcam::krSlotMill>()->GetCornerRadius());
  // Half the diameter of 10, although the file gives a corner radius of 1.
  EXPECT_EQ(5, Read("ToolType SpherMill\n" + kRest).DynamicCast<cadcam::krSpherMill>()->GetCornerRadius());
}

TEST(krToolImporter, FilesOfAnotherFormRaise) {
  // Each text breaks one rule: the type comes first, type and names must be known, and a blank,
  // not a tab, separates name and value.
  const struct {
    const char *text, *failure;
  } cases[] = {
      {"ToolDiameter 1", "ImportFromTXT: First parameter in the file must be ToolType"},
      {"ToolType Saw", "CreateTool: Unknown tool type found in the text file:Saw"},
      {"ToolType EndMill\nDiameter 1", "ApplyValue: Unknown parameter name found in the text file:Diameter"},
      {"ToolType EndMill\nToolDiameter\t1",
       "GetNextPairOfStrings: Unknown text file format on line:ToolDiameter\t1"},
  };
  for (const auto& row : cases)
    EXPECT_EQ("0 krToolImporter::" + std::string(row.failure), GetFailure([&] { Read(row.text); }));
  EXPECT_EQ("0 Decimal comma in the text file: ToolDiameter 9,5",
            GetFailure([] { Read("ToolType EndMill\nToolDiameter 9,5"); }));
  // Only that these raise is checked, not with which message: a file without content, and a mill
  // that lacks most of its dimensions.
  EXPECT_NE("none", GetFailure([] { Read(" \n"); }));
  EXPECT_NE("none", GetFailure([] { Read("ToolType EndMill\nToolDiameter 10"); }));
}

TEST(krToolImporter, JobsGiveTheirTool) {
  const ScratchFolder folder;
  krShapeDepot job(kMetric);
  // Has to be written before SetToolInfo(), as this file stands for a job without a tool.
  job.Serialize(folder.Path("empty.job"));
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>());
  job.Serialize(folder.Path("full.job"));
  const auto read = [&](const char* name) {
    return krToolImporter::ImportFromBinFile(kMetric, misc::krFileName(folder.Path(name)));
  };
  EXPECT_TRUE(read("full.job").DynamicCast<cadcam::krBullMill>());
  EXPECT_EQ("0 Accessing KR_NULL pointer", GetFailure([&] { read("empty.job"); }));
  EXPECT_EQ("0 krToolImporter::ImportFromBinFile: Bin file not found.", GetFailure([&] { read("no.job"); }));
}

}  // namespace
