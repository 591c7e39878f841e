/*
 * Gives collision exceptions their text: the constructor looks the code up in one table and hands
 * code, text and earlier exception to the base.
 */
#include "collision/checking/krcollcontrolexception.h"

namespace {

constexpr misc::krExceptionText kControlTexts[] = {
    {4000, L"No surfaces for collision checking are found."},
    {4004, L"Internal Error. Unknown exception by allocating memory for mesh"},
    {6501, L"krTool must be set before setting toolinfo"},
};

}  // namespace

krcollControlException::krcollControlException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kControlTexts, code), earlier) {}
