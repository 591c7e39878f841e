// Texts of XML documents that are held in TinyXML's document model.
#pragma once

#include "misc/krstring.h"

class TiXmlDeclaration;
class TiXmlElement;

namespace misc {

// Base of the XML readers and writers. The narrow texts of a document are converted as everywhere, with
// krstring and ToNarrowString: they are UTF-8, and what isn't is read in the code page that older documents
// declare.
class KR_EXPORT krTiXMLReadWriteHelper {
 public:
  // An empty encoding and "UTF8" become "UTF-8".
  krTiXMLReadWriteHelper(const krstring& version, const krstring& encoding);

  const krstring& GetVersion() const { return version_; }
  const krstring& GetEncoding() const { return encoding_; }
  // Takes version and encoding from the document's declaration, if there is one.
  void ReadDeclaration(const TiXmlDeclaration* declaration);

  // Empty for an attribute that the element lacks. A null element raises.
  static krstring GetAttributeValue(const TiXmlElement* element, const krstring& name);
  static krstring GetName(const TiXmlElement* element);
  static void SetAttribute(TiXmlElement* element, const krstring& name, const krstring& value);

 private:
  krstring version_, encoding_;
};

}  // namespace misc
