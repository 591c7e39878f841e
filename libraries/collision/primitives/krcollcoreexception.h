// The exception of tools that can't be turned into pieces: each code has one fixed text.
#pragma once

#include "misc/krexception.h"

class KR_EXPORT krcollCoreException : public misc::krExceptionOf<krcollCoreException> {
 public:
  explicit krcollCoreException(unsigned int code, const misc::krException* earlier = nullptr);
};
