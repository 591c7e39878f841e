/*
 * Checks which XML texts LoadXmlFile accepts, and that SaveXmlFile writes back what was loaded.
 * The helpers generate deep, wide or misleading documents, and GetFailure stores one, loads it and
 * returns the failure text. The limits under test are 200 nested elements and 1000 attributes for
 * one element.
 */
#include "misc/streams/krxmlfile.h"

#include <gtest/gtest.h>
#include <tinyxml.h>

#include "misc/krexception.h"
#include "misc/tests/scratchfolder.h"

namespace {

// Nest(2, "x") gives <a><a>x</a></a>.
std::string Nest(int levels, const std::string& core = {}) {
  std::string text;
  for (int i = 0; i < levels; ++i) text += "<a>";
  text += core;
  for (int i = 0; i < levels; ++i) text += "</a>";
  return text;
}

// An element with that many attributes, whose values look like more of them.
std::string MakeAttributes(int count) {
  std::string text = "<a";
  for (int i = 0; i < count; ++i) text += " b" + std::to_string(i) + "='c=d e=f'";
  return text + "/>";
}

std::string Repeat(const std::string& text, int times) {
  std::string result;
  for (int i = 0; i < times; ++i) result += text;
  return result;
}

// Empty when the text loads.
std::wstring GetFailure(const std::string& text) {
  const ScratchFolder folder;
  folder.Store("a.xml", text);
  try {
    TiXmlDocument document;
    misc::LoadXmlFile(folder.Path("a.xml"), document);
    return {};
  } catch (const misc::krException& exception) {
    return exception.GetMessage().Wide();
  }
}

TEST(krXmlFile, RefusesWhatWouldExhaustStackOrTime) {
  // Several rows try to mislead a count of the depth. In "ends in quotes" 150 + 100 elements are
  // open, but the quoted values hold 200 false end tags. The 1000 elements beside each other must
  // pass, although their values and comments contain > and <f>. Two elements with 1000 attributes
  // each pass as well, since the limit holds for each element alone.
  const struct {
    const char* name;
    std::string text;
    // Part of the expected message, or empty where the text has to load.
    const wchar_t* failure;
  } cases[] = {
      {"deepest", "<?xml version=\"1.0\" ?>" + Nest(200), L""},
      {"one more", Nest(201), L"too deep"},
      {"far more", Nest(1, Repeat("<a>", 1000000)), L"too deep"},
      {"many beside each other", Nest(1, Repeat("<b c='>'/><d e=\"/>\"></d><!-- <f> -->", 1000)), L""},
      {"ends in quotes", Nest(150, Repeat("<b c='</a></a>'>", 100)), L"too deep"},
      {"ends in a declaration", Nest(150, "<?XML version='" + Repeat("></a>", 150) + "'?>" + Nest(150)),
       L"declaration"},
      {"most attributes", Nest(100, MakeAttributes(1000) + MakeAttributes(1000)), L""},
      {"one attribute more", MakeAttributes(1001), L"too many attributes"},
      {"instruction in an element", "<a><?sort by='x'?><b/></a>", L""},
      {"damaged", "<a>\n<b></c></a>", L"a.xml, line 2"},
      {"ends in its declaration", "<?xml version=\"1.0\"", L"there is no element"},
      {"ends behind its first comment", "<?xml version=\"1.0\"?><!-- a -->", L"there is no element"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    const std::wstring failure = GetFailure(test.text);
    if (*test.failure)
      EXPECT_NE(failure.find(test.failure), failure.npos) << misc::ToNarrowString(failure);
    else
      EXPECT_EQ(failure, L"");
  }
}

TEST(krXmlFile, SavesWhatItLoads) {
  const ScratchFolder folder;
  // The text already has the layout that saving produces, with four spaces of indentation and a
  // blank before ?>, so the bytes can be compared directly.
  const std::string text =
      "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<a b=\"\xC3\xA9&amp;\">\n    <c />\n</a>\n";
  folder.Store("a.xml", text);
  TiXmlDocument document;
  misc::LoadXmlFile(folder.Path("a.xml"), document);
  misc::SaveXmlFile(folder.Path("b.xml"), document);
  EXPECT_EQ(folder.Stored("b.xml"), text);
  // A missing folder raises and isn't created.
  EXPECT_THROW(misc::SaveXmlFile(folder.Path("missing/b.xml"), document), misc::krException);
  TiXmlDocument none;
  EXPECT_THROW(misc::LoadXmlFile(folder.Path("c.xml"), none), misc::krException);
}

}  // namespace
