#include "misc/krparserexception.h"

namespace misc {

namespace {

krstring GetText(unsigned int code, const krstring& text) {
  switch (code) {
    case 0:
      return L"Unknown exception";
    case 6250:
      return L"Parser not implemented";
    case 6251:
      return text.IsEmpty() ? krstring(L"Unknown keyword!") : text + L" - " + L"Unknown keyword!";
    default:
      return L"Unknown exception.";
  }
}

}  // namespace

krParserException::krParserException(unsigned int code, const krException* earlier, const krstring& text)
    : krExceptionOf(code, GetText(code, text), earlier) {}

}  // namespace misc
