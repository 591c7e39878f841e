// How failures of the curve functions reach callers.
#pragma once

#include "misc/krexception.h"

// Raises misc::krException; its history tells that the failure lies below.
[[noreturn]] KR_EXPORT void ThrowNlibError(unsigned int code, const misc::krstring& text);
