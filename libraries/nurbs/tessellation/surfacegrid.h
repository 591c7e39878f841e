// The lines of constant parameters at which a surface is cut into flat cells.
#pragma once

#include "nurbs/kit/kitsurface.h"

namespace lattix {

struct GridSettings {
  double tolerance = 0;      // how far a cell's triangles may be from the surface
  double maxEdgeLength = 0;  // how far neighbouring lines may be apart; 0 = any distance
  bool hasCutCells = false;  // triangles may follow either diagonal of a cell
};

struct SurfaceGrid {
  std::vector<double> u, v;  // ascending, from border to border
};

// The surface follows the two triangles of each cell, cut along its flatter diagonal or along any. Knots
// where the surface has an edge get a line. Raises krPyxMesherAdaptersException 9503 when it takes more than
// 20 million cells.
SurfaceGrid ChooseGrid(const kit::Surface& surface, const GridSettings& settings);

// How far a point is from a straight piece.
double GetDistanceToSegment(const kit::Point& p, const kit::Point& a, const kit::Point& b);
// How far it is from two triangles, of which one has the corners a, b and c, and the other a, c and d.
double GetDistanceToQuadrangle(const kit::Point& p, const kit::Point& a, const kit::Point& b,
                               const kit::Point& c, const kit::Point& d);

}  // namespace lattix
