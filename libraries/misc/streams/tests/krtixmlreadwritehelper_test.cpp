/*
 * Checks that wide text passes through TinyXML and back unchanged. The first test writes an
 * attribute, prints the document and parses the print, so escaping and encoding both take part.
 * The second reads a document in a single-byte code page.
 */
#include "misc/streams/krtixmlreadwritehelper.h"

#include <gtest/gtest.h>
#include <tinyxml.h>

#include "misc/krexception.h"

namespace misc {
namespace {

TEST(krTiXMLReadWriteHelper, TextsSurviveTheDocument) {
  TiXmlElement element("axis");
  krTiXMLReadWriteHelper::SetAttribute(&element, L"gr\u00f6\u00dfe", L"<\"1\">\n\u20ac");
  TiXmlDocument document;
  document.InsertEndChild(TiXmlDeclaration("1.1", "", ""));
  document.InsertEndChild(element);
  TiXmlPrinter printer;
  document.Accept(&printer);
  TiXmlDocument copy;
  copy.Parse(printer.CStr());
  krTiXMLReadWriteHelper helper(L"1.0", L"UTF8");
  // Without a declaration the version given to the constructor stays.
  helper.ReadDeclaration(nullptr);
  EXPECT_EQ(helper.GetVersion().Wide(), L"1.0");
  helper.ReadDeclaration(copy.FirstChild()->ToDeclaration());
  EXPECT_EQ(helper.GetVersion().Wide(), L"1.1");
  // The declaration names no encoding, and the answer is UTF-8 rather than the constructor's UTF8.
  EXPECT_EQ(helper.GetEncoding().Wide(), L"UTF-8");
  EXPECT_EQ(helper.GetName(copy.RootElement()).Wide(), L"axis");
  EXPECT_EQ(helper.GetAttributeValue(copy.RootElement(), L"gr\u00f6\u00dfe").Wide(), L"<\"1\">\n\u20ac");
  EXPECT_TRUE(helper.GetAttributeValue(copy.RootElement(), L"none").IsEmpty());
  EXPECT_THROW(helper.GetName(nullptr), krException);
}

TEST(krTiXMLReadWriteHelper, ReadsOldCodePages) {
  TiXmlDocument document;
  // F6 and DF are single characters in ISO-8859-1. The literal is divided because the e behind
  // \xDF would count as another hex digit.
  document.Parse(
      "<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?><a b=\"gr\xF6\xDF"
      "er\"/>");
  EXPECT_EQ(krTiXMLReadWriteHelper::GetAttributeValue(document.RootElement(), L"b").Wide(),
            L"gr\u00f6\u00dfer");
}

}  // namespace
}  // namespace misc
