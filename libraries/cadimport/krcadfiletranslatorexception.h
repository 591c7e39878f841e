// What can go wrong while CAD files are read and written: each code has one fixed text.
#pragma once

#include "misc/krexception.h"

namespace kr_cad_file_translator {

class KR_EXPORT krCADFileTranslatorException : public misc::krExceptionOf<krCADFileTranslatorException> {
 public:
  explicit krCADFileTranslatorException(unsigned int code, const misc::krException* earlier = nullptr);
};

}  // namespace kr_cad_file_translator
