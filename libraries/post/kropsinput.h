// Reads the binary file that may lie beside the file of a machine, with "ops" in place of "xml".
#pragma once

#include "post/krbiposttypes.h"

class KR_EXPORT krOrbitranException : public misc::krExceptionOf<krOrbitranException> {
 public:
  explicit krOrbitranException(unsigned int code, const misc::krException* earlier = nullptr);
};

struct KR_EXPORT krOPSInput {
  // A file that isn't there leaves the definition without a machine. One of another kind raises 5302, and one
  // of another version 2335.
  explicit krOPSInput(const misc::krstring& path);
  explicit krOPSInput(misc::krBinInputStream& stream) { Read(stream); }

  post::krPostDefinition definition;  // machine, names of the axes, detection kind and dynamics
  post::krBIPostTypes::LostData lostData;

 private:
  void Read(misc::krBinInputStream& stream);
};
