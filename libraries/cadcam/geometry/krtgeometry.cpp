/*
 * Gives an exception about curves or surfaces its text: the constructor looks the code up in one
 * table and hands code, text and the earlier exception to the base class.
 */
#include "cadcam/geometry/krtgeometry.h"

namespace {

// A code without a row here still makes an exception, but its text is "Unknown error.", as for
// 2011.
constexpr misc::krExceptionText kTexts[] = {
    {2009, L"Curve constructor: Invalid net, 0-sized vector passed"},
    {2010, L"Curve constructor: Invalid nodes, 0-sized vector passed"},
    {2057, L"Relation lenUKnotVector == numberUControlPoints + DegreeP + 1 does not hold"},
    {2060, L"Cannot build trimmed surface. Invalid parameters."},
    {2065, L"Weights matrix should have same dimensions as euclidean points matrix"},
    {2066, L"Found a weight which is close to 0.0, cannot divide control points by that"},
    {2068, L"Weights vector should have same dimensions as euclidean points vector"},
    {2100, L"Cannot create a 0 sized matrix"},
};

}  // namespace

krgeoDefException::krgeoDefException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kTexts, code), earlier) {}
