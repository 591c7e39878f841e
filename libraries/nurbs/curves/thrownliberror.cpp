/*
 * Throws the given code and text with a fixed exception as cause.
 */
#include "nurbs/curves/thrownliberror.h"

void ThrowNlibError(unsigned int code, const misc::krstring& text) {
  const misc::krException cause(0, L"Nlib error occurred: 0 - Nlib internal exception.");
  throw misc::krException(code, text, &cause);
}
