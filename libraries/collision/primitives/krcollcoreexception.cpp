/*
 * Gives tool errors their text by looking up the code in a table.
 */
#include "collision/primitives/krcollcoreexception.h"

namespace {

// Code 7003 is also raised in converttypedtool.cpp with its text written out, so a change here
// must be made there too.
constexpr misc::krExceptionText kTexts[] = {
    {2877, L"Internal Error: All determinants of triangle failed."},
    {7000, L"Collision core exception"},
    {7001, L"collCore line cylinder collision error"},
    {7002, L"split no overflow"},
    {7003, L"tool is defined wrong"},
    {7004, L"Internal Error: Error on the offseted profile , number of points < 2 "},
    {7005, L"Internal Error: The tool can not have gaps!!! "},
};

}  // namespace

krcollCoreException::krcollCoreException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kTexts, code), earlier) {}
