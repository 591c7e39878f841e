// What goes wrong with machine definitions: their files, and the names that they are asked for.
#pragma once

#include "misc/krexception.h"

namespace rigkit {

class KR_EXPORT krRigKitMachDefException : public misc::krExceptionOf<krRigKitMachDefException> {
 public:
  // A text that the locale has for the code wins over the library's own.
  explicit krRigKitMachDefException(unsigned int code, const misc::krException* earlier = nullptr);

  // A message of several parts. A part with code 0 gives its text, any other what the locale has for the
  // code. The exception gets the code of the first part.
  using Parts = History;
  explicit krRigKitMachDefException(const Parts& parts, const misc::krException* earlier = nullptr);

  // Leaves the text alone for an unknown code.
  static void GetDefaultMessage(unsigned int code, misc::krstring& text);

 protected:
  krRigKitMachDefException(unsigned int code, const misc::krstring& message, const misc::krException* earlier)
      : krExceptionOf(code, message, earlier) {}
};

// An error in the content of a definition. Its place and the cause stand in the history, before those of the
// earlier exception.
class KR_EXPORT krRigKitMachDefSemanticException
    : public misc::krExceptionOf<krRigKitMachDefSemanticException, krRigKitMachDefException> {
 public:
  // Under an XML element, which the id names further. Both have code 70.
  krRigKitMachDefSemanticException(const misc::krstring& element, const misc::krstring& id, unsigned int code,
                                   const misc::krstring& cause, const misc::krException* earlier = nullptr);
  krRigKitMachDefSemanticException(const misc::krstring& element, const misc::krstring& id,
                                   const misc::krException* earlier);
  // The code's own message, with the name or file that it is about.
  krRigKitMachDefSemanticException(unsigned int code, const misc::krstring& detail,
                                   const misc::krException* earlier = nullptr);

 private:
  krRigKitMachDefSemanticException(const Parts& parts, const misc::krException* earlier);
};

}  // namespace rigkit
