// What can go wrong with machines and their post-processor definitions: each code has one fixed text.
#pragma once

#include "misc/krexception.h"

namespace post {

class KR_EXPORT krPostException : public misc::krExceptionOf<krPostException> {
 public:
  explicit krPostException(unsigned int code, const misc::krException* earlier = nullptr);
};

}  // namespace post
