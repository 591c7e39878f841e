/*
 * Splits texts at delimiters and compares the tokens, with quotes protecting delimiters and being
 * removed themselves. Empty tokens vanish unless they were quoted, as in ''.c.
 */
#include "misc/krstringtokenizer.h"

#include <gtest/gtest.h>

namespace misc {
namespace {

struct Case {
  // True splits at any one of the delimiter characters, false only at the whole delimiter string,
  // so a single colon doesn't split at "::".
  bool atCharacters;
  const wchar_t* delimiters;
  const wchar_t* text;
  std::vector<krstring> tokens;
};

TEST(krStringTokenizer, SplitsOutsideQuotes) {
  const Case cases[] = {
      {true, L" ", L"x 'a b' y", {L"x", L"a b", L"y"}},
      {true, L" ", L"a''b", {L"ab"}},
      {true, L" ", L"'a b", {L"a b"}},
      {true, L" \t", L"  a \t b ", {L"a", L"b"}},
      {false, L".", L"name.ext", {L"name", L"ext"}},
      {false, L".", L".a..b.", {L"a", L"b"}},
      {false, L".", L"", {}},
      {false, L"", L"a.b", {L"a.b"}},
      {false, L".", L"key='a.b'.ext", {L"key=a.b", L"ext"}},
      {false, L".", L"'a.b'.c", {L"a.b", L"c"}},
      {false, L".", L"''.c", {L"", L"c"}},
      {false, L"::", L"a:b::'c::d'e::f", {L"a:b", L"c::de", L"f"}},
      {false, L".", L"a.b'c.d", {L"a", L"bc.d"}},
  };
  for (const Case& c : cases) {
    krStringTokenizer tokenizer(c.delimiters, L"'", c.atCharacters);
    tokenizer.Tokenize(c.text);
    EXPECT_EQ(tokenizer.GetTokens(), c.tokens) << krstring(c.text).c_str();
    // A second run starts afresh when splitting at characters, but otherwise appends, which
    // doubles the count.
    tokenizer.Tokenize(c.text);
    EXPECT_EQ(tokenizer.GetTokenCount(), c.tokens.size() * (c.atCharacters ? 1 : 2));
  }
}

}  // namespace
}  // namespace misc
