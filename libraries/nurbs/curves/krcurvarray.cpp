/*
 * Joins the curves of a list in place; copies keep theirs.
 */
#include "nurbs/curves/krcurvarray.h"

void krCurveArrayUtils::ConcatenateCurves(krCurvArray& curves, double tolerance) {
  curves.ChangeInt().ConcatenateCurves(tolerance);
}
