// The lines of constant parameters at which a surface is cut into flat cells.
#pragma once

#include <array>
#include <cstdint>

#include "nurbs/kit/kitsurface.h"

namespace lattix {

struct GridSettings {
  double tolerance = 0;      // how far a cell's triangles may be from the surface
  double maxEdgeLength = 0;  // how far neighbouring lines may be apart; 0 = any distance
  bool hasCutCells = false;  // triangles may follow either diagonal of a cell
};

// Cuts a part of the grid in two, along one of its lines.
struct GridCut {
  int axis = -1;                   // 0: along a line of u, 1: of v; -1: a cell, which isn't cut
  uint32_t line = 0;               // its place in the grid
  std::array<uint32_t, 2> next{};  // the cuts on its low and its high side
};

struct SurfaceGrid {
  std::vector<double> u, v;  // ascending, from border to border
  // Where not all lines run from border to border. The first cut does, the next ones end at those before.
  std::vector<GridCut> cuts{};
  bool hasSmallCells = false;  // many are smaller than the surface needs
};

// The surface follows the two triangles of each cell, cut along its flatter diagonal or along any. Knots
// where the surface has an edge get a line. Raises krPyxMesherAdaptersException 9503 when it takes more than
// 20 million cells.
SurfaceGrid ChooseGrid(const kit::Surface& surface, const GridSettings& settings);

// How far a point is from two triangles, of which one has the corners a, b and c, and the other a, c and d.
double GetDistanceToQuadrangle(const kit::Point& p, const kit::Point& a, const kit::Point& b,
                               const kit::Point& c, const kit::Point& d);

}  // namespace lattix
