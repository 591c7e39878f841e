/*
 * Tests the import of parameters from a text file that has a name and a value on each line. Import
 * writes its text to a scratch file, runs the importer on the fixture's params and returns the
 * message of a failure or "none". The params last for the whole test, so later checks see what
 * earlier imports have set.
 */
#include "shapedepot/jobfile/kr5axparamsimporter.h"

#include <gtest/gtest.h>

#include <fstream>

#include "misc/tests/scratchfolder.h"
#include "params/kr5axparams.h"
#include "params/krfirstentry.h"
#include "params/krlinkparams.h"

namespace {

struct kr5axParamsImporterTest : testing::Test {
  // The message, or "none".
  std::string Import(const std::string& text) {
    const misc::krstring path = folder.Path("params.txt");
    std::ofstream(misc::ToNarrowString(path)) << text;
    try {
      kr5axParamsImporter::ImportFromTXT(params, misc::krFileName(path));
    } catch (const misc::krException& failure) {
      return misc::ToNarrowString(failure.GetMessage());
    }
    return "none";
  }
  const ScratchFolder folder;
  kr5axParams params{measures::krUnitsFactory::Metric};
};

TEST_F(kr5axParamsImporterTest, LinesSetValues) {
  // StartPointY may replace only the middle coordinate, so 1 and 3 have to remain. The flag starts
  // as true because the value 2 is expected to turn it off.
  params.SetStartPosition({1, 2, 3});
  params.SetStartPosFlag(true);
  EXPECT_EQ("none",
            Import("  FeedRate   1200  \r\n   \r\n\r\nStartPointY -4.5" + std::string(300, ' ') +
                   "\r\nUseStartPoint 2\r\nCutType 3\r\nFirstEntryType 1\r\nClearanceHeight \"70 mm\"\r\n"
                   "CutTolerance 1\r\nCutTolerance 0.25"));
  EXPECT_EQ(1200, params.GetFeedRate());
  EXPECT_EQ((cadcam::krTPoint3d<double>(1, -4.5, 3)), params.GetStartPosition());
  EXPECT_FALSE(params.GetStartPosFlag());
  EXPECT_EQ(kr5axParams::cutType::CutParallelCurves, params.GetCurCutType());
  EXPECT_EQ(krFirstEntry::Type(1), params.GetLinkParams().GetFirstEntry().GetType());
  EXPECT_EQ(70, params.GetLinkParams().GetClearancePlaneHeight());
  // The name occurs twice in the text, with 1 and then 0.25, and the later line counts.
  EXPECT_EQ(0.25, params.GetCutTolerance());
}

TEST_F(kr5axParamsImporterTest, WrongLinesEndTheImport) {
  const std::string format = "kr5axParamsImporter::ImportFromTXT: Unknown text file format.";
  for (const char* wrong : {"FeedRate\t7", "FeedRate 7 8", "FeedRate", "FeedRate \"\""})
    EXPECT_EQ(format, Import(std::string("StockRemain 5\n") + wrong + "\nStockRemain 6")) << wrong;
  // Lines take effect one by one: the 5 before the wrong line is kept, and the 6 after it is never
  // reached.
  EXPECT_EQ(5, params.GetStockRemain());
  // Names must match in case, so "feedrate" isn't taken for FeedRate.
  EXPECT_EQ("kr5axParamsImporter::ApplyValue: Unknown parameter name found in the text file:feedrate",
            Import("feedrate 7"));
  EXPECT_EQ("Decimal comma in the text file: CutTolerance 0,05", Import("CutTolerance 0,05"));
  EXPECT_EQ("Conversion from string to value failed", Import("FeedRate fast"));
  EXPECT_THROW(kr5axParamsImporter::ImportFromTXT(params, misc::krFileName(folder.Path("none.txt"))),
               misc::krException);
}

}  // namespace
