/*
 * Looks up offsets by a place along the blade and a v across it, from tables filled by hand, from
 * offset values or from a text file. The factory fills an offsetter, and GetOffset then
 * interpolates in it.
 */
#include "toolpathstrategies/multiblade/cuts/krvariableoffsetter.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "misc/krexception.h"

namespace {

TEST(krVariableOffsetter, InterpolatesBetweenLayersAndAlongTheBlade) {
  RotConfSpace::krVariableOffsetter offsetter;
  EXPECT_EQ(offsetter.GetOffset(1, 0.5), 0);
  offsetter.firstV = 10, offsetter.lastV = 0;  // from the top down
  for (const double u : {0.0, 4.0}) {
    offsetter.tables[0.2].Insert(u, u);
    offsetter.tables[0.7].Insert(u, 10 + u);
  }
  // v becomes a share of the way from firstV to lastV: 8 gives 0.2 and 3 gives 0.7, the tables
  // themselves, while 5.5 gives 0.45, midway between 1 and 11. Beyond the outer tables or entries
  // the nearest one holds, so 5.2 counts as 4.
  const struct {
    double bladePosition, v, offset;
  } cases[] = {{1, 8, 1}, {1, 3, 11}, {1, 5.5, 6}, {2, 10, 2}, {2, 0, 12}, {5.2, 8, 4}, {-1, 8, 0}};
  for (const auto& c : cases) EXPECT_NEAR(offsetter.GetOffset(c.bladePosition, c.v), c.offset, 1e-12);
  // With no way between the two there is no share to work out, and the first table holds.
  offsetter.firstV = offsetter.lastV;
  EXPECT_EQ(offsetter.GetOffset(1, 7), 1);
}

// Positions 0 to 3 are the corners of a blade.
TEST(krVariableOffsetter, ClosesRoundTheBlade) {
  krImpellerOffsetValues values;
  values.SetOffsets({{0, 0.2}, {1, 0.6}, {2, 0.6}, {3, 0.1}});
  RotConfSpace::krVariableOffsetter offsetter;
  RotConfSpace::krVariableOffsetterFactory::CopyOffsetValues({values}, offsetter);
  // Past the last corner it goes back to the first: 3.5 lies between 0.1 and 0.2, and 4 is 0
  // again.
  const std::pair<double, double> offsets[] = {{0, 0.2}, {0.5, 0.4}, {3, 0.1}, {3.5, 0.15}, {4, 0.2}};
  for (const auto& [place, offset] : offsets) EXPECT_NEAR(offsetter.GetOffset(place, 0), offset, 1e-12);
}

TEST(krVariableOffsetter, ReadsFiles) {
  const std::string path = testing::TempDir() + "offsets.txt";
  const auto read = [&](const std::string& text) {
    std::ofstream(path) << text;
    RotConfSpace::krVariableOffsetter offsetter;
    RotConfSpace::krVariableOffsetterFactory::ParseFile(misc::krFileName(path), offsetter);
    return offsetter;
  };
  const auto offsetter = read("0 0 1\n0\t4 2\r\n\n1 0 -3.5e-1\n");
  EXPECT_EQ(offsetter.GetOffset(2, 0), 1.5);
  EXPECT_EQ(offsetter.GetOffset(2, 1), -0.35);
  for (const char* text : {"0 0", "0 0 1 2", "0 0 x", "0 0 nan", "0 inf 1"})
    EXPECT_THROW(read(text), misc::krException);
  std::filesystem::remove(path);
  // This file has no end, so the parser must give up by itself.
  RotConfSpace::krVariableOffsetter endless;
  EXPECT_THROW(RotConfSpace::krVariableOffsetterFactory::ParseFile(misc::krFileName(L"/dev/zero"), endless),
               misc::krException);
}

}  // namespace
