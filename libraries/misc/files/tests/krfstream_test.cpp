/*
 * Checks the text streams byte by byte: files are stored raw and read through krIFStream, or
 * written through krOFStream and compared raw. Only the number and long text tests send text
 * through both directions. Most writers are temporaries, whose destruction at the end of the
 * statement closes the file before Stored looks at it.
 */
#include "misc/files/krfstream.h"

#include <gtest/gtest.h>

#include <iterator>
#include <locale>

#include "misc/krexception.h"
#include "misc/tests/scratchfolder.h"

namespace {

using misc::krIFStream;
using misc::krOFStream;
using misc::krTextEncoding;
using std::ios_base;

class TextFile : public testing::Test, protected ScratchFolder {
 protected:
  std::wstring ReadAll(ios_base::openmode mode = ios_base::in) const {
    krIFStream file(path_, mode);
    // Stream buffer iterators skip no white space, so line ends show up in the result.
    return {std::istreambuf_iterator<wchar_t>(file), {}};
  }
  const misc::krstring path_ = Path("text.txt");
};

// Each character as a unit, low byte first.
std::string Units(std::u16string_view text) {
  // The length is passed along, because every ASCII character brings a zero byte that would end a
  // C string.
  return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
}

// Some literals are split because a hex escape takes all the hex digits that follow: "\x1ACD"
// would be one character. The lone surrogate case gives its length of five units itself.
TEST_F(TextFile, DecodesWhatTheMarkSays) {
  const struct {
    const char* name;
    std::string bytes;
    std::wstring text;
  } cases[] = {
      {"UTF-16 with line ends", Units(u"\uFEFFA\r\nB"), L"A\nB"},
      {"no mark", "A\r\nB\rC\n", L"A\nB\rC\n"},
      {"no mark, text ends at 1A",
       "AB\x1A"
       "CD",
       L"AB"},
      {"bytes above 127 stand for themselves", "\xE9", L"\u00E9"},
      {"half a UTF-8 mark",
       "\xEF\xBB"
       "A",
       L"\u00EF\u00BBA"},
      {"low byte of U+010D is no line end", Units(u"\uFEFF\u010Da"), L"\u010Da"},
      {"a lone return vanishes", Units(u"\uFEFFa\rb\r"), L"ab"},
      {"surrogate pair", Units(u"\uFEFFx\U0001F600y"), L"x\U0001F600y"},
      {"lone surrogate", Units({u"\uFEFF\xD83D\r\ny", 5}), {static_cast<wchar_t>(0xD83D), L'\n', L'y'}},
      {"mark only", "\xFF\xFE", L""},
      {"empty", "", L""},
  };
  for (const auto& row : cases) {
    Store("text.txt", row.bytes);
    EXPECT_EQ(ReadAll(), row.text) << row.name;
  }
  Store("text.txt", "\xFF\xFE\r\n");
  // In binary mode the mark is just two characters and the CR stays.
  EXPECT_EQ(ReadAll(ios_base::binary), L"\u00FF\u00FE\r\n");
}

// Every round reads to the end, so each seek has to undo the end state, including the one set by
// 1A, and restart UTF-16 behind its mark. The first seek goes through seekpos, the second through
// seekoff.
TEST_F(TextFile, CanBeReadOnceMore) {
  for (const std::string& bytes : {Units(u"\uFEFFA\r\nB"), std::string("A\r\nB\x1A")}) {
    Store("text.txt", bytes);
    krIFStream file(path_);
    for (int i = 0; i < 3; ++i) {
      std::wstring line, rest;
      getline(file, line) >> rest;
      EXPECT_EQ(line + L'/' + rest, L"A/B");
      i == 0 ? file.seekg(0) : file.seekg(0, ios_base::beg);
    }
  }
}

TEST_F(TextFile, RefusesUtf8AndMissingFiles) {
  Store("text.txt",
        "\xEF\xBB\xBF"
        "A");
  try {
    krIFStream file(path_);
    FAIL();
  } catch (const krmiscException& error) {
    EXPECT_EQ(error.GetErrorCode(), 8007u);
  }
  // One path is missing and the other is a folder; both must fail to open.
  for (const wchar_t* path : {L"\\no\\such.txt", L"/tmp"}) {
    EXPECT_TRUE(krIFStream(path, ios_base::binary).fail());
    try {
      krIFStream file(path);
      FAIL();
    } catch (const misc::krException& error) {
      const std::wstring start = L"File: " + std::wstring(path) + L" couldn't be opened.";
      EXPECT_TRUE(error.GetMessage().Wide().starts_with(start));
      // Longer than the fixed part, so the system's reason must follow it.
      EXPECT_GT(error.GetMessage().Length(), start.size());
    }
  }
}

TEST_F(TextFile, WritesMarkLineEndsAndAppends) {
  krOFStream(path_) << L"x\n";
  EXPECT_EQ(Stored("text.txt"), Units(u"\uFEFFx\r\n"));
  // The file already has text, so no second mark appears.
  krOFStream(path_, ios_base::app) << L"y\U0001F600";
  EXPECT_EQ(Stored("text.txt"), Units(u"\uFEFFx\r\ny\U0001F600"));
  krOFStream(path_, ios_base::out, krTextEncoding::Ascii) << L"\u00E9\n";
  EXPECT_EQ(Stored("text.txt"), "\xE9\r\n");
  krOFStream(path_, ios_base::binary) << L"\u00E9\n";
  EXPECT_EQ(Stored("text.txt"), "\xE9\n");
}

TEST_F(TextFile, FailsWhereTextWouldBeLost) {
  EXPECT_TRUE((krOFStream(path_) << L"\x1A").fail());
  EXPECT_TRUE((krOFStream(path_, ios_base::out, krTextEncoding::Ascii) << L"\u0100").fail());
  EXPECT_TRUE(krOFStream(L"\\no\\such.txt").fail());
  // This device reports a full disk on each write. The short text waits in the file's buffer, so
  // the error shows only at close.
  krOFStream full(L"/dev/full");
  full << L"text";
  full.close();
  EXPECT_TRUE(full.fail());
}

struct DecimalComma : std::numpunct<wchar_t> {
  wchar_t do_decimal_point() const override { return L','; }
};

TEST_F(TextFile, NumbersIgnoreTheHostsLocale) {
  // Set before the streams exist, because a new stream starts with the global locale. The locale
  // owns the facet and deletes it.
  const std::locale before = std::locale::global(std::locale(std::locale::classic(), new DecimalComma));
  krOFStream(path_) << 2.5;
  double value = 0;
  krIFStream(path_) >> value;
  std::locale::global(before);
  EXPECT_EQ(Stored("text.txt"), Units(u"\uFEFF2.5"));
  EXPECT_EQ(value, 2.5);
}

TEST_F(TextFile, LongTextsRoundTrip) {
  std::wstring text;
  // Far more than one refill of 2048 characters. The values run from 0x27 to 0x222F9, so they
  // include surrogate pairs but neither CR nor 1A.
  for (int i = 0; i < 20000; ++i) text += i % 50 ? static_cast<wchar_t>(0x20 + i * 7) : L'\n';
  // Lone surrogates could join into pairs when read back.
  std::erase_if(text, [](wchar_t c) { return c >= 0xD800 && c <= 0xDFFF; });
  krOFStream(path_) << text;
  EXPECT_EQ(ReadAll(), text);
}

}  // namespace
