// Raised by parsers of text files.
#pragma once

#include "misc/krexception.h"

namespace misc {

class KR_EXPORT krParserException : public krExceptionOf<krParserException> {
 public:
  // 6250: the parser isn't there. 6251: the text is a line with an unknown keyword.
  explicit krParserException(unsigned int code, const krException* earlier = nullptr,
                             const krstring& text = {});
};

}  // namespace misc
