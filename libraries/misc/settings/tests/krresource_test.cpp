/*
 * Tests the lookup of message texts in a parsed text with sections, in string tables stored in
 * blocks of sixteen, and through the default locale, which also shows messages. Most failures are
 * checked by the exact wording of the krException they raise. Texts and the message box handler
 * are set through static or free functions rather than on an object, so the order of steps within
 * a test matters: a new text counts only once InitRes has parsed it.
 */
#include "misc/settings/krresource.h"

#include <gtest/gtest.h>

#include <functional>

#include "misc/krexception.h"
#include "misc/settings/krlocale.h"
#include "misc/settings/krresourcedll.h"
#include "platform/os/messagebox.h"

namespace misc {
namespace {

// An empty result stands for an action that raised nothing, so comparing with a non-empty text
// also proves that it raised. Exceptions of other types pass through.
std::wstring MessageOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const krException& exception) {
    return exception.GetMessage().Wide();
  }
  return L"";
}

std::wstring Get(uint32_t number, const krstring& section) {
  return krResource::GetMessage(number, section).Wide();
}

TEST(krResource, ReadsSectionsAndTexts) {
  const std::string longText(5000, 'x');
  krResource::SetMessageText(
      "7 a.b\r\n"
      "(a comment\n"
      "\n"
      "[Errors]\n"
      "100 \"The tool, 1.5 mm, is too sh\u00f6rt.\"\n"
      "101. \"No tool\"  \t\r\n"
      "12x first\n"
      "12 second\n"
      "13\n"
      "[ ]\n"
      "...\n"
      "14 \"" +
      longText +
      "\"\n"
      "[ More texts ]\n"
      "1 one");
  krResource::InitRes();
  // Entries ahead of the first header belong to the section " ". Text without quotes ends at the
  // period, so "a.b" gives "a", while the quoted text of 100 keeps its comma and period.
  EXPECT_EQ(Get(7, L" "), L"a");
  EXPECT_EQ(Get(100, L"Errors"), L"The tool, 1.5 mm, is too sh\u00f6rt.");
  EXPECT_EQ(Get(101, L"Errors"), L"No tool");
  // Of two entries with the same number the later one counts.
  EXPECT_EQ(Get(12, L"Errors"), L"second");
  EXPECT_EQ(Get(13, L"Errors"), L"");
  // The lines "[ ]" and "..." before this entry do not end the section Errors.
  EXPECT_EQ(Get(14, L"Errors").size(), longText.size());
  EXPECT_EQ(interact::krLocaleDefault().GetMessage(L"More", 1).Wide(), L"one");
  EXPECT_EQ(MessageOf([] { Get(1, L"none"); }), L"The requested section (none) doesn't exist!");
  EXPECT_EQ(MessageOf([] { Get(1, L"Errors"); }),
            L"The requested message (No. 1) doesn't exist in the specified section (Errors)!");

  krResource::SetMessageText("1 one\n\nx two");
  EXPECT_EQ(MessageOf([] { krResource::InitRes(); }), L"Parse exception in file:  at line 3 (x two)");
  // The failed parse has left the earlier messages in place.
  EXPECT_EQ(Get(7, L" "), L"a");
  krResource::SetMessageText("");
  EXPECT_EQ(MessageOf([] { krResource::InitRes(); }), L"The resource file was not setup.");
}

struct Tables : krStringTables {
  bool GetBlock(uint32_t block, uint16_t language, std::vector<uint8_t>& bytes) override {
    if (block != 3 || language != 0) return false;
    // Each string is a 16-bit count followed by that many 16-bit characters. Counts of 0, 1 and 0
    // lead to string 35, which is "ok"; string 36 claims 9 characters but has one.
    bytes = {0, 0,   1, 0,   'a', 0, 0, 0,   2,
             0, 'o', 0, 'k', 0,   9, 0, 'c', 0};  // strings 32 to 36, the last one cut
    return true;
  }
};

TEST(krResourceDll, FindsStringsInBlocksOfSixteen) {
  EXPECT_EQ(MessageOf([] { krResourceDll().GetMessage(1); }), L"Resource dll is not initialized!");
  // ID 35 lies in block 35 / 16 + 1 = 3 at index 35 % 16 = 3. ID 5 would lie in block 1, which
  // Tables refuses.
  const krResourceDll dll(MakeAutoPointer<Tables>(), {{{1, L"A"}, 35}, {{2, L"A"}, 36}, {{3, L"A"}, 5}}, L"A",
                          7);
  EXPECT_EQ(dll.GetMessage(1).Wide(), L"ok");
  EXPECT_EQ(MessageOf([&] { dll.GetMessage(2, L"A"); }), L"Failed loading specified resource!");
  EXPECT_EQ(MessageOf([&] { dll.GetMessage(3, L"A"); }),
            L"The message ID 5 was not found in the resource dll!");
  EXPECT_EQ(MessageOf([&] { dll.GetMessage(1, L"B"); }),
            L"The message ID 1 from section B was not found in the resource dll!");
  EXPECT_EQ(MessageOf([&] { dll.GetMessage(9); }), L"The requested message (No. 9) doesn't exist!");
}

TEST(krLocaleDefault, QuestionsGetTheirOwnButtons) {
  struct Case {
    uint32_t style, shownStyle;
    int32_t answer, result;
  };
  // With 0x4000 or 0x4004 the box is shown with style 6 and the answers 2 and 4 come back as 7 and
  // 6, while 11 stays. The styles 0xC000 and 1 pass unchanged, and so does their answer 2.
  const Case cases[] = {
      {0x4000, 6, 2, 7}, {0x4004, 6, 4, 6}, {0x4000, 6, 11, 11}, {0xC000, 0xC000, 2, 2}, {1, 1, 2, 2}};
  interact::krLocaleDefault locale;
  for (const Case& c : cases) {
    os::SetMessageBoxHandler([&](const std::wstring& text, const std::wstring& caption, uint32_t style) {
      EXPECT_EQ(text + caption, L"textcaption");
      EXPECT_EQ(style, c.shownStyle);
      return c.answer;
    });
    EXPECT_EQ(locale.ShowMessage(L"text", L"caption", c.style), c.result);
  }
  // The handler refers to variables of the loop, so it must go before the next message, which then
  // lands on stderr and returns 1.
  os::SetMessageBoxHandler({});
  testing::internal::CaptureStderr();
  EXPECT_EQ(locale.ShowMessage(L"text", L"caption", 0x30), 1);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "caption: text\n");
}

}  // namespace
}  // namespace misc
