// What ends the import of a drawing.
#pragma once

#include <exception>

#include "misc/krexception.h"

// Keeps its own copy of the message, which must not be null, so what() stays valid while the
// exception lives.
class KR_EXPORT VException : public misc::krExceptionOf<VException>, public std::exception {
 public:
  explicit VException(const char* message) : krExceptionOf(1, message), message_(message) {}
  const char* what() const noexcept override { return message_.c_str(); }

 private:
  std::string message_;
};
