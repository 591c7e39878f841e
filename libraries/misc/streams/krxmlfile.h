// XML files in TinyXML's document model, read and written safely. Hosts that hand in documents need
// TinyXML 2.6.2, compiled with TIXML_USE_STL as here.
#pragma once

#include "misc/krstring.h"

class TiXmlDocument;

namespace misc {

// Adds the file's nodes to an empty document. Raises code 0 with the reason and its place when the file can't
// be read, is no XML, has no element, nests its elements more than 200 deep, or gives one more than 1000
// attributes.
KR_EXPORT void LoadXmlFile(const krstring& path, TiXmlDocument& document);

// Replaces the file only when the new one is complete; every failure raises.
KR_EXPORT void SaveXmlFile(const krstring& path, const TiXmlDocument& document);

}  // namespace misc
