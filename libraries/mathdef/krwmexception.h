// Raised by the checked wrappers around the geometric library that triangulates and fits.
#pragma once

#include "misc/krexception.h"

// Codes without a text have an empty message.
class KR_EXPORT krWMException : public misc::krExceptionOf<krWMException> {
 public:
  explicit krWMException(unsigned int code, const misc::krException* earlier = nullptr);
};
