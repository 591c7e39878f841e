// The exception of the collision operations: each code has one fixed text.
#pragma once

#include "misc/krexception.h"

class KR_EXPORT krcollControlException : public misc::krExceptionOf<krcollControlException> {
 public:
  explicit krcollControlException(unsigned int code, const misc::krException* earlier = nullptr);
};
