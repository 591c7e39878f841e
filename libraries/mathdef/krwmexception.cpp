/*
 * Gives an exception its message by looking up the code in a table.
 */
#include "mathdef/krwmexception.h"

namespace {

constexpr misc::krExceptionText kTexts[] = {
    {0, L"Unknown exception."},
    {1, L"Index out of range in WMAdapter"},
    {2, L"Negative Polynom degree"},
    {7051, L"Division by zero in polynom"},
    {7052, L"Different dimmensions of input data in Approx"},
    {7053, L"Contour triangulation error"},
};

}  // namespace

krWMException::krWMException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, L"", earlier) {
  // The base starts with an empty message, which stays when the search finds nothing.
  if (const wchar_t* text = misc::FindExceptionText(kTexts, static_cast<int>(code))) SetMessage(text);
}
