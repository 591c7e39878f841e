// Makes common surfaces from curves.
#pragma once

#include "mathdef/krmatrix.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurface.h"

namespace krSurfaceBuilder {

using Point = cadcam::krTPoint3d<double>;

// Four curves whose ends meet; the first two lie opposite each other. See kit::MakeCoonsPatch for the rest.
// Curves that enclose no patch raise "N_ascblc failed" or, in the bicubic forms, "N_ascbcc failed".
KR_EXPORT krSurface CreateBilinearCoonsPatch(const krCurve& first, const krCurve& second,
                                             const krCurve& third, const krCurve& fourth);
// The twists are the mixed derivatives at (u, v) = (0, 0), (0, 1), (1, 0) and (1, 1).
KR_EXPORT krSurface CreateBicubicCoonsPatch(const krCurve& first, const krCurve& second, const krCurve& third,
                                            const krCurve& fourth, const Point& twist1, const Point& twist2,
                                            const Point& twist3, const Point& twist4);
// With the twists of the bilinear patch.
KR_EXPORT krSurface CreateBicubicCoonsPatchWithAdiniTwist(const krCurve& first, const krCurve& second,
                                                          const krCurve& third, const krCurve& fourth);

// Turns the profile round the line through two points, by angles in radians. Raises "N_igs120 failed".
KR_EXPORT krSurface CreateRevolvedSurface(const Point& axisStart, const Point& axisEnd,
                                          const krCurve& profile, double startAngle, double endAngle);
// Passes all curves in their order. Raises "N_ascgsk failed" for less than two.
KR_EXPORT krSurface CreateSkinSurface(const krCurvArray& curves, short degree);

// A plane whose parameters are the coordinates in it: the loops, the outline first, say how much of it there
// is. Without a loop it raises 2079.
KR_EXPORT krSurface CreateTrimmedPlanSurface(const cadcam::krMatrix<double, 4, 4>& placement,
                                             const std::vector<krTrimLoop>& loops);
// The plane at a distance from the origin, in lengths of the normal. It is turned from the xy plane by the
// shortest way, and about the x axis if it looks down.
KR_EXPORT krSurface CreateTrimmedPlanSurface(const Point& normal, double distance,
                                             const std::vector<krTrimLoop>& loops);

}  // namespace krSurfaceBuilder
