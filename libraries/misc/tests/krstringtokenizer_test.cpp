#include "misc/krstringtokenizer.h"

#include <gtest/gtest.h>

namespace {

// The tokens, each followed by a bar.
std::wstring Join(const misc::krStringTokenizer& tokenizer) {
  std::wstring text;
  for (const misc::krstring& token : tokenizer.GetTokens()) text += token.Wide() + L"|";
  return text;
}

TEST(krStringTokenizer, SplitsAndMindsQuotes) {
  const struct {
    bool characters;
    const wchar_t *text, *tokens;
  } cases[] = {
      {true, L"x 'a b' y", L"x|a b|y|"},
      {true, L"a''b", L"ab|"},
      {true, L"'a b", L"a b|"},
      {true, L"a  .b ", L"a|b|"},
      {true, L"'a \"b c", L"a b|c|"},
      {true, L"", L""},
      {false, L"name.ext", L"name|ext|"},
      {false, L".a..b.", L"a|b|"},
      {false, L"abc", L"abc|"},
      {false, L"", L""},
      {false, L"key='a.b'.ext", L"key=a.b|ext|"},
      {false, L"'a.b'.c", L"a.b|c|"},
      {false, L"'a.b'c.d", L"a.bc|d|"},
      {false, L"x.'a.b", L"x|a.b|"},
      {false, L"x.'a.b'c", L"x|a.bc|"},
  };
  for (const auto& row : cases) {
    misc::krStringTokenizer tokenizer(row.characters ? L" ." : L".", row.characters ? L"'\"" : L"'",
                                      row.characters);
    tokenizer.Tokenize(row.text);
    EXPECT_EQ(Join(tokenizer), row.tokens) << row.text;
  }
}

TEST(krStringTokenizer, OnlySeparatorModeKeepsEarlierTokens) {
  misc::krStringTokenizer tokenizer(L"", L"", false);
  tokenizer.Tokenize(L"a--b");
  tokenizer.SetSeparator(L"--");
  tokenizer.Tokenize(L"a--b-c");
  EXPECT_EQ(Join(tokenizer), L"a--b|a|b-c|");
  tokenizer.SetDelimiters(L"-");
  tokenizer.Tokenize(L"a--b-c");
  EXPECT_EQ(Join(tokenizer), L"a|b|c|");
}

}  // namespace
