// What questions about collisions raise.
#pragma once

#include "misc/krexception.h"

namespace cc {

// Of moves and pieces that can't be checked, with a text of its own.
class KR_EXPORT CollCoreException : public misc::krExceptionOf<CollCoreException> {
 public:
  using krExceptionOf::krExceptionOf;
};

}  // namespace cc

// Of tools that can't be turned into pieces: each code has one fixed text.
class KR_EXPORT krcollCoreException : public misc::krExceptionOf<krcollCoreException> {
 public:
  explicit krcollCoreException(unsigned int code, const misc::krException* earlier = nullptr);
};
