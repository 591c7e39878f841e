// The exceptions of the toolpath engine: a code, a message and what was raised before.
#pragma once

#include "misc/krexception.h"

class KR_EXPORT krTpengineEx : public misc::krExceptionOf<krTpengineEx> {
 public:
  using krExceptionOf::krExceptionOf;
};

// Raised for parameters that can't be used.
class KR_EXPORT kr5axParamsEx : public misc::krExceptionOf<kr5axParamsEx, krTpengineEx> {
 public:
  using krExceptionOf::krExceptionOf;
};
