// What CAD files hold, as NURBS curves and surfaces.
//
// Lengths are those of the file. Files are read one after the other, even when several threads ask.
#pragma once

#include <iosfwd>
#include <string>

#include "nurbs/kit/kitsurface.h"

namespace kit::exchange {

enum class CurveKind { Line, Circle, Other };

struct ModelCurve {
  Curve curve;
  CurveKind kind = CurveKind::Other;
  Point centre{}, axis{};  // of a circle, which runs counter-clockwise round its axis
};
// A single curve, or several that follow each other.
using CurveChain = std::vector<ModelCurve>;

struct ModelFace {
  Surface surface;
  // Closed curves of the parameter plane: the outline, then the holes. Without any the whole surface counts.
  std::vector<Curve> loops;
  // Instead of the loops where a face ends beside its surface: the borders in space, each by curves that
  // follow each other.
  std::vector<std::vector<Curve>> borders{};
  bool isReversed = false;  // the outer side is not that of Su x Sv; never in IGES files
};

struct CadModel {
  double unit = 1;        // of the file's lengths, in mm
  double resolution = 0;  // the smallest distance that counts in an IGES file; else 0
  std::vector<Point> points;
  std::vector<CurveChain> curves;  // those that aren't borders of faces
  std::vector<ModelFace> faces;
  size_t failedFaces = 0;     // with an area, but couldn't be converted
  size_t emptyBorders = 0;    // of faces in an IGES file, without a length there: holes may be missing
  size_t lostPlacements = 0;  // of parts in an assembly: they are missing, or not in their place
};

// OutsideOfDomain for a file that isn't there or can't be read, InvalidInput for one that holds something
// else, nothing that is whole, or more copies of parts than memory has room for.
KR_EXPORT Result<CadModel> ReadStep(const std::string& path);
KR_EXPORT Result<CadModel> ReadStep(std::istream& stream);
KR_EXPORT Result<CadModel> ReadIges(const std::string& path);
// Faces have loops, or none. Curves that follow each other are joined. The unit is that of the model: mm or
// inches, others become mm. OutsideOfDomain when the file can't be written, InvalidInput for a face that
// can't be converted.
KR_EXPORT Status WriteIges(const std::string& path, const CadModel& model);

}  // namespace kit::exchange
