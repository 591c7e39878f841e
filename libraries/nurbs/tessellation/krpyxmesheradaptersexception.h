// The exception of the tessellator: each code has one fixed text.
#pragma once

#include "misc/krexception.h"

namespace PX_SPACE {

class KR_EXPORT krPyxMesherAdaptersException : public misc::krExceptionOf<krPyxMesherAdaptersException> {
 public:
  explicit krPyxMesherAdaptersException(unsigned int code, const misc::krException* earlier = nullptr);
};

}  // namespace PX_SPACE
