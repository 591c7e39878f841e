// The exception of the facade krShapeDepot and of the layers right under it: each code has one fixed text.
#pragma once

#include "misc/krexception.h"

class KR_EXPORT krKRShapeDepotException : public misc::krExceptionOf<krKRShapeDepotException> {
 public:
  explicit krKRShapeDepotException(unsigned int code, const misc::krException* earlier = nullptr);
};
