#pragma once

#include <iosfwd>

#include "platform/os/krexport.h"

class kr5axParams;

struct KR_EXPORT kr5axParamsXmlSerializer {
  // Writes the stored values as an XML document: Object, List and Value elements with the key as their Name.
  // Numbers are exact; enumerations also carry their text. The stream decides on the encoding.
  static void Serialize(std::wostream& stream, const kr5axParams& params);
};
