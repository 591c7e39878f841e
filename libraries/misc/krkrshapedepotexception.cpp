/*
 * Gives the errors of geometry, curves, surfaces and tool paths their fixed texts. The constructor
 * looks the code up in kShapeDepotTexts and hands code, text and any earlier exception to the
 * base, which stores them. Throw and Clone come from krExceptionOf and keep the class, so a
 * handler for krKRShapeDepotException also catches a copy that was thrown again.
 */
#include "misc/krkrshapedepotexception.h"

namespace {

// Keep the rows in ascending order of code when adding one, since the lookup is a binary search;
// the number of rows is deduced from the array and needs no change. Codes belong to this table
// alone: 2018 has a text in the core's table but no row here, so the search stops at 2029, finds
// no match and the message becomes "Unknown error.". The text of 2150 is two adjacent literals,
// which the compiler joins, so the blank at the end of the first is needed.
constexpr misc::krExceptionText kShapeDepotTexts[] = {
    {1, L"Interface version mismatch!"},
    {1998, L"Maximum edge length for tesselation triangles must be greater or equal 0."},
    {1999, L"Patch exception: File patch.toolpath is missing..."},
    {2000, L"Unknown geometry."},
    {2001, L"Patch exception: Can't Create Process krPatch..."},
    {2011, L"KRSD binary log file version doesn't match logger version. Cannot process this file."},
    {2012, L"Index out of bounds"},
    {2013, L"KRSD binary marker not found. Cannot process this file."},
    {2014, L"Failed to extend the natural boundary loop of the periodic surface."},
    {2015, L"No tool passed to the calculation."},
    {2016, L"No update handler passed to the calculation."},
    {2017, L"Triangulation not available for specified tolerance."},
    {2029, L"There is no original tool path set!"},
    {2041, L"Error calling G_intlnl native nlib function"},
    {2042, L"Error calling N_surnor native nlib function"},
    {2043, L"Evaluate function called with deriv not being 0, 1, 2 or 3"},
    {2045, L"Error in nlib native surface definition"},
    {2053, L"Problem in allocating memory to hold new surface"},
    {2058, L"Relation lenVKnotVector == numberVControlPoints + DegreeQ + 1 does not hold"},
    {2059, L"Cannot build untrimmed surface. Invalid parameters"},
    {2062, L"Curve constructor: Relation lenKnotVector == lenControlPolygon + Degree + 1 does not hold"},
    {2064, L"Cannot build native surface"},
    {2067, L"Exception raised in calculation routine"},
    {2070, L"Cannot get pointer to native curve"},
    {2071, L"Error returned by N_GPRCLA: Piecewise linear (polygonal) approximation of a curve"},
    {2072, L"Cannot get pointer to native surface"},
    {2073, L"Cannot evaluate minmax bounding box"},
    {2074, L"Error call N_surder to compute surface derivatives"},
    {2075, L"Error calling N_curevn native nlib function"},
    {2078, L"Relation lenUKnotVector == numberUControlPoints + DegreeP + 1 does not hold"},
    {2079, L"Cannot build trimmed surface. Invalid parameters."},
    {2080, L"Weights matrix should have same dimensions as euclidean points matrix"},
    {2081, L"Found a weight which is close to 0.0, cannot divide control points by that"},
    {2082, L"Weights vector should have same dimensions as euclidean points vector"},
    {2083, L"Cannot get handle to native NL_SURFACE structure"},
    {2084, L"Cannot get handle to native NL_CURVE structure"},
    {2085, L"N_tesesa call resulted in failure"},
    {2086, L"N_mytesptc call resulted in failure"},
    {2088, L"Could not attach trim loops converted into native format. Constructor 3"},
    {2089, L"Could not attach trim loops converted into native format. Constructor 4"},
    {2090, L"Curve constructor: Invalid net, 0-sized vector passed"},
    {2091, L"Curve constructor: Invalid nodes, 0-sized vector passed"},
    {2092, L"Cannot build native curve"},
    {2093, L"Couldn't create composite curve!"},
    {2094, L"Cannot combine different types of curves."},
    {2096, L"Cannot build a trimming loop with this kind of curve. SpaceModel needs to be native or UV"},
    {2097, L"Cannot get curveUVNet vector from a curve which is neither UV nor HWNLIB"},
    {2098, L"An untrimmed surface doesn't contain trim loops"},
    {2150,
     L"Surface trim boundary could not be polygonised succesfully. Please check the surface trim boundary "
     L"data passed."},
    {20000, L"Contour must be closed, continuous and not self-intersected."},
    {21002, L"Non-standard machining direction cannot be utilized with non-standard WCS orientation."},
};

}  // namespace

// The earlier exception may be null, which leaves the history empty. Otherwise its contents are
// copied during construction, so a handler can pass the address of the exception it has just
// caught and let that one go afterwards. An unknown code raises no error of its own: it is stored
// unchanged beside the substitute text.
krKRShapeDepotException::krKRShapeDepotException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kShapeDepotTexts, code), earlier) {}
