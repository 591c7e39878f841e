/*
 * Types axis positions field by field as each version stores them, and compares them with what
 * krBICadcamTypes2 reads. The typing helpers return the values they type, so the expected result
 * grows along with the file and follows the version too. TypeEveryAttribute fixes the order of the
 * attributes, and the last Expect relies on it by index. Two more tests cover positions that
 * disagree in their number of axes, and records with unknown kinds or impossible counts.
 */
#include <gtest/gtest.h>

#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/tests/oldfile.h"

namespace cadcam {
namespace {

using misc::krstring;
using test::OldFile;
using Positions = std::vector<krAxisPosition>;

// Positions are added to those already in the vector. If the reader throws, the exception passes
// through and the check of the end position is skipped.
void Append(Positions& positions, const OldFile& file) {
  misc::krMemoryIOStream stream;
  stream.Write(file.GetBytes().data(), file.GetBytes().size());
  stream.SetReadPosition(0);
  std::vector<misc::krBILostData> lostData;
  krBICadcamTypes2 reader(stream, file.GetFormat(), lostData);
  reader >> positions;
  EXPECT_EQ(stream.GetReadPosition(), stream.GetSize());
}

// Copies unit by unit, which is right only for characters that take a single UTF-16 unit, as those
// here do.
krstring ToText(const std::u16string& text) {
  return std::wstring(text.begin(), text.end());
}

// Types the count ahead of the texts and returns the list that the reader should make of them.
std::vector<krstring> TypeStringList(OldFile& file, std::initializer_list<std::u16string> texts) {
  file.Size(texts.size());
  std::vector<krstring> result;
  for (const std::u16string& text : texts) result.push_back(ToText(file.Text(text)));
  return result;
}

// Types consecutive values, so 5 and 3 give 5, 6, 7; a field read from the wrong place then shows
// up as a wrong number.
std::vector<float> TypeFloats(OldFile& file, int first, int count) {
  std::vector<float> result;
  for (int i = 0; i < count; ++i) result.push_back(file.Field(static_cast<float>(first + i)));
  return result;
}

// One record of every kind; each attribute is what a reader makes of it.
struct Attributes {
  krKeepPartsAttribute keepParts, keepLines;
  krThreadAttribute thread;
  krAdditionalInfoAttribute info;
  krArcAttribute arc;
  krChuckJawsStateChangeAttribute jaws, namedJaws;
  krShortestPathRotationAttribute rotation;
};

// The count of nine and the order of the kinds, 0, 3, 1, 2, 4, 5, 5, 6, 7, have to match the
// indexes in Expect. Kind 5 comes twice, without and with a name.
Attributes TypeEveryAttribute(OldFile& file) {
  Attributes expected;
  const auto typeKind = [&](int32_t kind) { file.Field(kind); };
  file.Size(9);
  typeKind(0);
  expected.keepParts.flag = file.Field(true, 427);
  expected.keepParts.name = ToText(file.Text(u"keep", 427));
  file.Size(1);
  TypeFloats(file, 1, 3);
  expected.keepParts.points = {{1, 2, 3}};
  // Older versions end the record after the points, and the expected parts stay empty.
  if (file.Has(477)) {
    file.Size(1);
    TypeFloats(file, 4, 6);
    expected.keepParts.parts = {{{4, 5, 6}, {7, 8, 9}}};
  }
  // Kind 3 is read into the same type as kind 0, but its list holds pairs of points, so the
  // expected points stay empty.
  typeKind(3);
  expected.keepLines.flag = file.Field(true);
  expected.keepLines.name = ToText(file.Text(u"lines"));
  file.Size(1);
  TypeFloats(file, 11, 6);
  expected.keepLines.parts = {{{11, 12, 13}, {14, 15, 16}}};
  typeKind(1);
  expected.thread.firstValue = file.Field(1.5);
  expected.thread.secondValue = file.Field(2.5);
  // No expected value takes this flag; the reader only has to step over it in the versions that
  // have it.
  file.Field(true, 370, 475);
  typeKind(2);
  file.Size(2);
  expected.info.rows.push_back(TypeStringList(file, {u"a", u"b"}));
  expected.info.rows.push_back(TypeStringList(file, {u"c"}));
  typeKind(4);
  // The values count on from 20 through both triples, so that no two are alike.
  float next = 20;
  for (float& value : expected.arc.firstTriple) value = file.Field(next++);
  for (float& value : expected.arc.secondTriple) value = file.Field(next++);
  expected.arc.firstFlag = file.Field(true, 458);
  expected.arc.firstNumber = file.Field(3.5f, 498);
  expected.arc.secondFlag = file.Field(true, 645);
  expected.arc.secondNumber = file.Field(4.5f, 773);
  typeKind(5);
  expected.jaws.texts = TypeStringList(file, {u"d", u"e"});
  expected.jaws.code = file.Field(6);
  expected.jaws.secondText = ToText(file.Text(u"f"));
  // With an empty name the reader has to ignore the 99 after it and keep the texts read before.
  file.Text(u"", 905);
  file.Field<int32_t>(99, 905);
  typeKind(5);
  expected.namedJaws.texts = TypeStringList(file, {u"g"});
  expected.namedJaws.code = file.Field(7);
  expected.namedJaws.secondText = ToText(file.Text(u"h"));
  // A name that isn't empty takes over: the list and the second text are expected to be empty
  // although they are in the file, while the code 7 stays.
  if (file.Has(905)) {
    expected.namedJaws.text = ToText(file.Text(u"name"));
    expected.namedJaws.secondCode = file.Field(8);
    expected.namedJaws.texts.clear();
    expected.namedJaws.secondText = {};
  }
  // Kind 6 has no fields; the next kind follows at once.
  typeKind(6);
  typeKind(7);
  if (file.Has(793)) {
    // The empty name is typed but not expected: three texts give two names.
    TypeStringList(file, {u"A", u"", u"B"});
    expected.rotation.names = {L"A", L"B"};
  }
  return expected;
}

// A wrong type or a missing attribute throws here, and the test fails.
template <class Attribute>
const Attribute& As(const krAxisPosition& position, size_t index) {
  return dynamic_cast<const Attribute&>(*position.attributes.at(index));
}

void Expect(const krKeepPartsAttribute& actual, const krKeepPartsAttribute& expected) {
  EXPECT_EQ(actual.flag, expected.flag);
  EXPECT_EQ(actual.name, expected.name);
  EXPECT_EQ(actual.points, expected.points);
  // Ends this function if the sizes differ, as the loop uses one index for both lists.
  ASSERT_EQ(actual.parts.size(), expected.parts.size());
  for (size_t i = 0; i < actual.parts.size(); ++i) {
    EXPECT_EQ(actual.parts[i].GetStartPoint(), expected.parts[i].GetStartPoint());
    EXPECT_EQ(actual.parts[i].GetEndPoint(), expected.parts[i].GetEndPoint());
  }
}

void Expect(const krChuckJawsStateChangeAttribute& actual, const krChuckJawsStateChangeAttribute& expected) {
  EXPECT_EQ(actual.code, expected.code);
  EXPECT_EQ(actual.text, expected.text);
  EXPECT_EQ(actual.secondCode, expected.secondCode);
  EXPECT_EQ(actual.secondText, expected.secondText);
  EXPECT_EQ(actual.texts, expected.texts);
}

void Expect(const krAxisPosition& position, const Attributes& expected) {
  Expect(As<krKeepPartsAttribute>(position, 0), expected.keepParts);
  Expect(As<krKeepPartsAttribute>(position, 1), expected.keepLines);
  const auto& thread = As<krThreadAttribute>(position, 2);
  EXPECT_EQ(thread.firstValue, expected.thread.firstValue);
  EXPECT_EQ(thread.secondValue, expected.thread.secondValue);
  EXPECT_EQ(As<krAdditionalInfoAttribute>(position, 3).rows, expected.info.rows);
  const auto& arc = As<krArcAttribute>(position, 4);
  EXPECT_EQ(arc.firstTriple, expected.arc.firstTriple);
  EXPECT_EQ(arc.secondTriple, expected.arc.secondTriple);
  EXPECT_EQ(arc.firstFlag, expected.arc.firstFlag);
  EXPECT_EQ(arc.firstNumber, expected.arc.firstNumber);
  EXPECT_EQ(arc.secondFlag, expected.arc.secondFlag);
  EXPECT_EQ(arc.secondNumber, expected.arc.secondNumber);
  Expect(As<krChuckJawsStateChangeAttribute>(position, 5), expected.jaws);
  Expect(As<krChuckJawsStateChangeAttribute>(position, 6), expected.namedJaws);
  // The cast is the whole check, as this kind has no values to compare.
  As<krCustomerMoveAttribute>(position, 7);
  EXPECT_EQ(As<krShortestPathRotationAttribute>(position, 8).names, expected.rotation.names);
}

TEST(krBIAxisPosition, ReadsEveryVersion) {
  for (uint32_t version = 3; version <= misc::krBinaryVersion::Current; ++version) {
    // Odd versions are typed with two-byte characters and eight-byte sizes, even ones with the
    // narrow forms, so both widths occur all through the range.
    const bool isWide = version % 2;
    OldFile file({.version = version, .widths = {.twoByteCharacters = isWide, .eightByteSizes = isWide}});
    file.Size(1);
    file.Size(3);
    for (const float value : {1.5f, 2.5f, 3.5f})
      file.Has(133) ? void(file.Field(value)) : void(file.Field<double>(value));
    file.Text(u"one");
    const auto secondText = file.Text(u"two", 787);
    file.Field(true);
    TypeFloats(file, 5, 3);
    const auto type = file.Field<int32_t>(7, 204, OldFile::kStill, 8);
    std::optional<Attributes> attributes;
    // Before 366 there is not even a count of attributes.
    if (file.Has(366)) attributes = TypeEveryAttribute(file);
    const bool secondFlag = file.Field(true, 417), thirdFlag = file.Field(true, 856);

    Positions positions;
    Append(positions, file);
    ASSERT_EQ(positions.size(), 1);
    const krAxisPosition& position = positions[0];
    EXPECT_EQ(position.values, (std::vector<float>{1.5f, 2.5f, 3.5f}));
    EXPECT_EQ(position.firstText, krstring(L"one"));
    EXPECT_EQ(position.secondText, ToText(secondText));
    EXPECT_EQ(position.scalars, (std::array<float, 3>{5, 6, 7}));
    EXPECT_EQ(position.type, type);
    EXPECT_TRUE(position.firstFlag);
    EXPECT_EQ(position.secondFlag, secondFlag);
    EXPECT_EQ(position.thirdFlag, thirdFlag);
    ASSERT_EQ(position.attributes.size(), attributes ? 9 : 0);
    if (attributes) Expect(position, *attributes);
    // Stops at the first version that fails, instead of repeating its errors for hundreds of later
    // ones.
    ASSERT_FALSE(HasFailure()) << version;
  }
}

TEST(krBIAxisPosition, AllPositionsHaveTheSameAxes) {
  const auto typePositions = [](std::initializer_list<int> axes) {
    // Version 133 already has float values but none of the fields that come with 204 and later, so
    // a position is just its values, one text, a flag and three numbers.
    OldFile file({.version = 133});
    file.Size(axes.size());
    for (const int count : axes) {
      file.Size(count);
      TypeFloats(file, 1, count);
      file.Text(u"");
      file.Field(false);
      TypeFloats(file, 0, 3);
    }
    return file;
  };
  Positions positions;
  Append(positions, typePositions({3, 3}));
  EXPECT_THROW(Append(positions, typePositions({3, 2})), krcadcamException);
  // Two positions come from the first file and one from the second: what was read before the
  // mismatch stays in the vector.
  EXPECT_EQ(positions.size(), 3);
}

TEST(krBIAxisPosition, RefusesDamagedRecords) {
  // A position without axes and with empty texts, complete up to its attributes; each case below
  // continues a copy of it.
  OldFile file;
  file.Size(1);
  file.Size(0);
  file.Text(u"");
  file.Text(u"");
  file.Field(false);
  TypeFloats(file, 0, 3);
  file.Field<int32_t>(0);
  // The kinds run from 0 to 7, so these are the nearest numbers outside.
  for (const int32_t kind : {8, -1}) {
    OldFile damaged = file;
    damaged.Size(1);
    damaged.Field(kind);
    Positions positions;
    EXPECT_THROW(Append(positions, damaged), krcadcamException);
  }
  // Lists of every kind that never come.
  for (const int32_t kind : {0, 2, 3, 5, 7}) {
    OldFile damaged = file;
    damaged.Size(uint64_t{1} << 40);
    damaged.Field(kind);
    // Kinds 0 and 3 have a flag and a name ahead of their first list; in the others the list comes
    // first.
    if (kind == 0 || kind == 3) {
      damaged.Field(false);
      damaged.Text(u"");
    }
    // The file ends right after this count, so the reader has to give up without making room for
    // the entries.
    damaged.Size(~uint64_t{0});
    Positions positions;
    EXPECT_THROW(Append(positions, damaged), krmiscException) << kind;
  }
}

}  // namespace
}  // namespace cadcam
