/*
 * Builds the exceptions for reading and writing CAD files: the constructor looks up the fixed text
 * for a code in a table and passes both to the shared base class, along with an earlier exception
 * if there is one.
 */
#include "cadimport/krcadfiletranslatorexception.h"

namespace kr_cad_file_translator {
namespace {

// The codes have gaps, after 2008 and at 2036 for instance, so an entry's position says nothing
// about its code.
constexpr misc::krExceptionText kTexts[] = {
    {2002, L"CAD file writer resulted in failure"},
    {2003, L"CAD file Write: Problem in allocating memory"},
    {2004, L"CAD file reader resulted in failure"},
    {2005, L"Problem while reading untrimmed surfaces from CAD file"},
    {2006, L"Problem while reading trimmed surfaces from CAD file"},
    {2007, L"Problem while reading points from CAD file"},
    {2008, L"CAD file Read: Problem in allocating memory"},
    {2032, L"Problem in converting CAD file surface to native format"},
    {2033, L"Problem in allocating memory for surface net"},
    {2034, L"Trimmed surface passed but no trimloops information"},
    {2035, L"Trimmed surface passed but cannot convert any trimming loop to native format"},
    {2037, L"Cannot convert curve to native format"},
    {2038, L"CAD file surface definition seems to be wrong"},
    {2039, L"CAD file curve definition seems to be wrong"},
};

}  // namespace

krCADFileTranslatorException::krCADFileTranslatorException(unsigned int code,
                                                           const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kTexts, code), earlier) {}

}  // namespace kr_cad_file_translator
