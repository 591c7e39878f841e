/*
 * Gives each code its fixed text and translates the status of a failed kit operation into such a
 * code.
 */
#include "nurbs/surfaces/krtsnlibexception.h"

namespace {

// A new code needs its text here, since both constructors look it up in this table.
constexpr misc::krExceptionText kTexts[] = {
    {2721, L"3D Curve wrongly defined."},
    {2722, L" Case not treated"},
    {2723, L"Null Pointer received"},
    {2724, L"TSNLIB Error allocating memory for IwContext"},
    {2725, L"TSNLIB Error allocating memory for IwGrid"},
    {2726, L"TSNLIB Error allocating memory for IwRayTracer"},
    {2727, L"TSNLIB Error allocating memory for IwBSplineSurface"},
    {2730, L"TSNLib Error not mapped"},
    {2731, L"TSNLIB Generic Error"},
    {2732, L"TSNLIB Out Of Memory"},
    {2733, L"TSNLIB Unknown Error"},
    {2734, L"TSNLIB Fatal Error"},
    {2735, L"TSNLIB Assert Failure"},
    {2736, L"TSNLIB KR_NULL Pointer"},
    {2737, L"TSNLIB Invalid Input"},
    {2738, L"TSNLIB Outside Of Domain"},
    {2739, L"TSNLIB Not Within Tolerance"},
    {2740, L"TSNLIB Not Converging"},
    {2741, L"TSNLIB Warning"},
    {2742, L"TSNLIB Message"},
    {2743, L"TSNLIB Axis Inside Face"},
    {2744, L"IwStatus=1026"},
    {2755, L" Drop Curve resulted in wrong number of output curves."},
};

// Four kinds of failure have codes of their own. Any other status becomes 2730, which is also what
// the conversion of several borders raises directly.
unsigned int GetCode(kit::Status failure) {
  switch (failure) {
    case kit::Status::InvalidInput:
      return 2737;
    case kit::Status::OutsideOfDomain:
      return 2738;
    case kit::Status::NotWithinTolerance:
      return 2739;
    case kit::Status::NotConverging:
      return 2740;
    default:
      return 2730;
  }
}

}  // namespace

krTSNLibException::krTSNLibException(unsigned int code)
    : krExceptionOf(code, misc::GetExceptionText(kTexts, code)) {}

// Goes through the other constructor, so a status gets the same text as its code:
// NotWithinTolerance becomes 2739 with "TSNLIB Not Within Tolerance".
krTSNLibException::krTSNLibException(kit::Status failure) : krTSNLibException(GetCode(failure)) {}
