// Lines along which a surface of revolution cuts a mesh.
#pragma once

#include <cstdint>
#include <vector>

#include "mathdef/krtpoint.h"
#include "platform/os/krexport.h"

namespace meshtools {

struct CutLinePoint {
  cadcam::krTPoint3d<double> position;
  cadcam::krTPoint3d<double> normal;  // of the mesh
  uint64_t lineIndex = 0;             // the segment of the surface's profile that it lies on
  bool isPieceStart = false;          // the first point of a line that was joined to another
  bool isInnerEdge = true;            // false on the border of the mesh
};
using CutLine = std::vector<CutLinePoint>;

// Whether both ends are exactly the same place, as for a line of one point.
KR_EXPORT bool IsClosed(const CutLine& line);
// Ends the line with a copy of its first point, in place of points within 1e-12 of it.
KR_EXPORT void Close(CutLine& line);

// From a point near the end to the end; zero for fewer than two points.
KR_EXPORT cadcam::krTPoint3d<double> GetStartDirection(const CutLine& line);
KR_EXPORT cadcam::krTPoint3d<double> GetEndDirection(const CutLine& line);

}  // namespace meshtools
