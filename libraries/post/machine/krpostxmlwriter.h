// Writes post definitions into the file of their machine.
#pragma once

#include <vector>

#include "post/krgenericpostdef.h"

class TiXmlElement;

struct krPostXMLWriter {
  // Adds a "post_definition" element with all of them to the root element of the file; none for an empty
  // list.
  static void Append(TiXmlElement& machineDefinition, const std::vector<krGenericPostDef>& definitions);
};
