/*
 * Compares the exact text that the indented writer puts into a string stream. Classes, keys and
 * parameters share one line state and one depth, which decide where a line break and tabs are
 * written. Breaks stand in front of lines, so the text doesn't end in one.
 */
#include "misc/streams/krindentedtxtwriter.h"

#include <gtest/gtest.h>

#include <sstream>

#include "misc/krexception.h"

namespace misc {
namespace {

TEST(krIndentedTxtWriter, NestsObjects) {
  std::wostringstream text;
  krIndentedTxtWriter writer(&text);
  writer.BeginClass(L"A");
  // A key leaves its line open, so the class that follows becomes its value on the same line.
  writer.WriteKey(L"BottomLeftCorner");
  writer.BeginClass(L"P");
  writer.WriteParam(L"x", 1.0);
  writer.WriteParam(L"y", 2.0);
  writer.EndClass();
  // The line is already due to end after y, and marking it again adds no second break. The next
  // key gets the single tab of the outer class.
  writer.MarkLineStart();
  writer.WriteParam(L"DiagonalLength", 2.8284271);
  writer.EndClass();
  EXPECT_EQ(text.str(),
            L"class A\n\tBottomLeftCorner = class P\n\t\tx = 1.000000\n\t\ty = 2.000000"
            L"\n\tDiagonalLength = 2.828427");
}

TEST(krIndentedTxtWriter, WritesEveryKindOfValueAndAlignsThem) {
  std::wostringstream text;
  // The 2 is the number of tabs put between "= " and each value.
  krIndentedTxtWriter writer(&text, 2);
  writer.EndClass();  // one level too many: no tabs
  writer.WriteParam(L"int", -7);
  writer.WriteParam(L"unsigned", 4294967295u);
  writer.WriteParam(L"size", ~uint64_t{0});
  writer.WriteParam(L"bool", true);
  // Without overloads for text, both literals would turn into bool and be written as "true".
  // Narrow text is read as UTF-8, so C3 A4 becomes one character.
  writer.WriteParam(L"text", L"a");
  writer.WriteParam(L"narrow", "\xc3\xa4");
  EXPECT_EQ(text.str(),
            L"int = \t\t-7\nunsigned = \t\t4294967295\nsize = \t\t18446744073709551615\nbool = \t\ttrue"
            L"\ntext = \t\ta\nnarrow = \t\t\u00e4");
}

TEST(krIndentedTxtWriter, RawTextKeepsTheLineOpen) {
  std::wostringstream text;
  krIndentedTxtWriter writer(&text);
  writer.WriteKey(L"a");
  writer.WriteRaw(L"1 ");
  writer.WriteKey(L"b");
  writer.MarkLineStart();
  writer.WriteKey(L"c");
  EXPECT_EQ(text.str(), L"a = 1 b = \nc = ");
}

TEST(krTxtOutputStream, MissingStreamsRaise) {
  krAutoPointer<krTxtOutputStream> none;
  EXPECT_THROW(none << 1, krException);
  // The whole expression is tested, so either the constructor or Write may raise.
  EXPECT_THROW(krStdTxtOutputStream(nullptr).Write(L"a"), krException);
}

}  // namespace
}  // namespace misc
