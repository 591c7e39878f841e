// Imports the curves of drawings in the DXF format.
#pragma once

#include <istream>

#include "nurbs/curves/krcurvarrayint.h"

// Appends one curve for each line, arc, circle, ellipse, spline and polyline segment. First come the blocks
// where they are inserted, then those at their own coordinates that nothing inserts, and the drawing itself.
// Equal curves come once, unless closed outlines share them. Dimensions and the like are left out, and so is
// what lies on paper unless the drawing has nothing else. Lengths stay as the file has them. Raises
// VException for a file that can't be read, and for inserts that would give more than 10 million curves;
// nothing is appended then. Warns the user of a drawing without its end.
struct KR_EXPORT krDXFTranslatorInt {
  static void DXFRead(const std::wistream& stream, krCurvArrayInt& curves);
  static void DXFRead(const misc::krstring& path, krCurvArrayInt& curves);
};
