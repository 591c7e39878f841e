// The exception of everything that works on geometry, tools and toolpaths: each code has one fixed text.
#pragma once

#include "misc/krexception.h"

class KR_EXPORT krcadcamException : public misc::krExceptionOf<krcadcamException> {
 public:
  explicit krcadcamException(int code, const misc::krException* earlier = nullptr);
};
