// Reads the post definitions in the file of a machine.
#pragma once

#include <vector>

#include "post/krgenericpostdef.h"

class KR_EXPORT krPostXMLReader {
 public:
  // The settings that a definition has where its file doesn't say otherwise. Without a call they are those of
  // a new krORXParam.
  void SetDefaultSettings(const post::krORXParam& settings) { defaultSettings_ = settings; }

  // All post definitions of the file, in its order; none for a machine without. Their axes may be incomplete:
  // see krGenericPostDef::ValidateAxes. What the post sections hold wrong raises krPostException, or 2579 for
  // a number that is none; a file that can't be read raises misc::krException.
  std::vector<krGenericPostDef> ReadFromMachineFile(const misc::krstring& path) const;

 private:
  std::optional<post::krORXParam> defaultSettings_;
};
