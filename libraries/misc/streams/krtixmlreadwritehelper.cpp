/*
 * Keeps a document's version and encoding, and converts names and values between krstring and
 * TinyXML's narrow texts.
 */
#include "misc/streams/krtixmlreadwritehelper.h"

#include <tinyxml.h>

#include "misc/krexception.h"

namespace misc {

namespace {

krstring NormalizeEncoding(const krstring& encoding) {
  return encoding.IsEmpty() || encoding == krstring(L"UTF8") ? krstring(L"UTF-8") : encoding;
}

// The document model takes texts up to their first null character.
std::string ToXmlText(const krstring& text) {
  return ToNarrowString(text).c_str();
}

}  // namespace

krTiXMLReadWriteHelper::krTiXMLReadWriteHelper(const krstring& version, const krstring& encoding)
    : version_(version), encoding_(NormalizeEncoding(encoding)) {}

void krTiXMLReadWriteHelper::ReadDeclaration(const TiXmlDeclaration* declaration) {
  if (!declaration) return;
  // A declaration without an encoding gives an empty text, which becomes "UTF-8"; the version is
  // taken as it is.
  encoding_ = NormalizeEncoding(declaration->Encoding());
  version_ = declaration->Version();
}

krstring krTiXMLReadWriteHelper::GetAttributeValue(const TiXmlElement* element, const krstring& name) {
  if (!element) throw krException(0, L"Trying to get attribute value for NULL XML element");
  // The c_str() selects the overload that returns characters; the one for std::string returns a
  // pointer to a std::string.
  return element->Attribute(ToXmlText(name).c_str());
}

krstring krTiXMLReadWriteHelper::GetName(const TiXmlElement* element) {
  if (!element) throw krException(0, L"Trying to get name for NULL XML element");
  return element->Value();
}

void krTiXMLReadWriteHelper::SetAttribute(TiXmlElement* element, const krstring& name,
                                          const krstring& value) {
  // Changes the attribute if the element has one of that name, and adds it otherwise.
  element->SetAttribute(ToXmlText(name), ToXmlText(value));
}

}  // namespace misc
