// The settings of a post-processor as the "orxParam" element of a machine's file.
#pragma once

#include "post/krgenericpostdef.h"

class TiXmlElement;

namespace post {

// Fills the element with the settings, and with the output format of each rotation axis of the definition.
void WriteSettings(const krORXParam& settings, const krGenericPostDef& definition, TiXmlElement& element);
// Settings that the element doesn't name stay, output formats start anew. Raises 5123 for a value that can't
// be.
void ReadSettings(const TiXmlElement& element, krORXParam& settings, kr5axControlDef& outputFormats);

}  // namespace post
