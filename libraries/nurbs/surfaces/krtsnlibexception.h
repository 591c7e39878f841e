// What goes wrong when curves are dropped onto a surface. Each code has one fixed text.
#pragma once

#include "misc/krexception.h"
#include "nurbs/kit/kitcurve.h"

class KR_EXPORT krTSNLibException : public misc::krExceptionOf<krTSNLibException> {
 public:
  explicit krTSNLibException(unsigned int code);
  explicit krTSNLibException(kit::Status failure);
};
