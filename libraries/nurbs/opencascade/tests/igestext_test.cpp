/*
 * Checks that an IGES record is refused when the counts it states can't fit its entries. MakeFile
 * wraps one record in a small file with the help of ToLine, and the tests hand that to
 * HasWholeRecords. The first test pairs each good record with a copy whose count alone is huge, so
 * only the count can make the difference.
 */
#include "nurbs/opencascade/igestext.h"

#include <gtest/gtest.h>

namespace {

using kit::exchange::HasWholeRecords;

// Fills 80 columns with end flush right; both texts together may have no more, or the unsigned
// padding wraps round.
std::string ToLine(const std::string& text, const std::string& end) {
  return text + std::string(80 - text.size() - end.size(), ' ') + end + "\n";
}

std::string MakeFile(const std::string& record) {
  constexpr size_t kWidth = 64;
  const std::string type = "     " + record.substr(0, 3);
  // 63 characters give 1 line; 64 give 2, the second one blank.
  const size_t lines = record.size() / kWidth + 1;
  const std::string count = std::to_string(lines);
  std::string text =
      ToLine("1H,,1H;,", "G      1") + ToLine(type + "       1", "D      1") +
      ToLine(type + "       0       0" + std::string(8 - count.size(), ' ') + count, "D      2");
  for (size_t i = 0; i < lines; ++i) text += ToLine(record.substr(kWidth * i, kWidth), "       1P      1");
  return text;
}

// The reader would take gigabytes for entries that aren't there.
TEST(IgesText, RecordsHoldAsManyEntriesAsTheySay) {
  std::string patch;
  for (int i = 0; i < 48; ++i) patch += ",1";
  const struct {
    std::string start, count, rest;
  } cases[] = {
      {"102,", "2", ",1,3;"},
      {"106,1,", "2", ",0.,0.,0.,1.,1.;"},
      {"112,3,3,2,", "1", ",0.,1.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0.,0.;"},
      {"114,3,1,", "1", ",1,0.,1.,0.,1." + patch + ";"},
      {"114,3,1,1,", "1", ",0.,1.,0.,1." + patch + ";"},
      {"141,1,3,1,", "1", ",1,1,1,1;"},
      {"143,1,5,", "1", ",7;"},
      {"144,5,1,", "1", ",7,9;"},
      {"212,", "1", ",4,1.,1.,1,1.5,0.,0,0,0.,0.,0.,4Hnote;"},
      {"402,", "1", ",3;"},
  };
  for (const auto& [start, count, rest] : cases) {
    EXPECT_TRUE(HasWholeRecords(MakeFile(start + count + rest))) << start;
    EXPECT_FALSE(HasWholeRecords(MakeFile(start + "10000000" + rest))) << start;
  }
}

// So many knots would reach far behind the record's end, though its length seems to be right.
TEST(IgesText, SurfacesHaveNoNegativeNumberOfPointsOrDegree) {
  std::string zeros;
  for (int i = 0; i < 1000000; ++i) zeros += ",0";
  // A direction has index + degree + 2 knots: 100000000 with 1 gives 100000003, but 0 with
  // -1000000000 gives -999999998, which pulls the sum of all entries below zero.
  for (const std::string numbers : {"1000000000,-2,1,1", "100000000,0,1,-1000000000"})
    EXPECT_FALSE(HasWholeRecords(MakeFile("128," + numbers + zeros + ";"))) << numbers;
}

}  // namespace
