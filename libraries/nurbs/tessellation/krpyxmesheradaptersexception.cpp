/*
 * Builds the exception from a numeric code: the constructor has GetText look the code up in the
 * fixed table and hands the code, the text found and the earlier exception on to the base class.
 * The code itself is kept as given, even where the table has no row for it.
 */
#include "nurbs/tessellation/krpyxmesheradaptersexception.h"

namespace PX_SPACE {
namespace {

// A code added elsewhere needs a row here too, or its exception carries only the fallback text of
// GetText.
constexpr misc::krExceptionText kTexts[] = {
    {9501, L"PX Error allocating memory for data used for surface creation"},
    {9502, L"PX Error creating surface"},
    {9503, L"PX Error triangulating surface"},
    {9504, L"PX Error creating default outer bound for surface"},
    {9505, L"PX Error allocating memory for data used for curve creation"},
    {9506, L"PX Error creating curve"},
    {9507, L"PX Invalid number of vertices in panel"},
    {9508, L"PX Empty mesh resulted after triangulation"},
    {9509, L"PXReader -error opening input Pyxis file"},
    {9510, L"PXReader - error reading surface knots"},
    {9511, L"PXReader - error reading surface weights matrix"},
    {9512, L"PXReader - error reading surface control points matrix"},
    {9513, L"PXReader - error reading curve knot vector"},
    {9514, L"PXReader - error reading curve weights vector"},
    {9515, L"PXReader - error reading curve control points"},
    {9516, L"PXReader - unknown section readed from file"},
    {9517, L"PX Error allocating memory for data used for mesh creation"},
    {9518, L"PX Error creating tesselator"},
    {9519, L"PX Internal exception thrown by Pyxis tesselator"},
};

// The lookup yields null for a code without a row, so 9520 gives the fallback text instead of a
// string made from a null pointer.
misc::krstring GetText(unsigned int code) {
  const wchar_t* text = misc::FindExceptionText(kTexts, static_cast<int>(code));
  return text ? text : L"PX Unknown exception.";
}

}  // namespace

krPyxMesherAdaptersException::krPyxMesherAdaptersException(unsigned int code,
                                                           const misc::krException* earlier)
    : krExceptionOf(code, GetText(code), earlier) {}

}  // namespace PX_SPACE
