// The directions in which a tool axis is free, while obstacles take away cone after cone.
//
// The sphere is cut into rows of equal polar angle, counted from z. Each keeps its free azimuths, and a cone
// takes from it what it covers in the row's middle.
#pragma once

#include <array>
#include <vector>

#include "collision/collmap/krsweeppolyset.h"

namespace collMap {

// What all maps with the same number of rows share.
class KR_EXPORT krSectorTable {
 public:
  // Without rows a krException is raised.
  explicit krSectorTable(uint32_t rowCount);

  struct krRow {
    double cosine, inverseSine;  // of the polar angle in the row's middle
  };
  const std::vector<krRow>& GetRows() const { return rows_; }
  double GetStep() const { return step_; }

 private:
  double step_;
  std::vector<krRow> rows_;
};

class KR_EXPORT krDirectionMap {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // All directions are free. The table has to outlive the map.
  explicit krDirectionMap(const krSectorTable& table);
  // Only the directions of this region are free, and half a row more above and below. What obstacles leave of
  // the region is the same as with a map that begins free, but what they take elsewhere costs no time.
  krDirectionMap(const krSectorTable& table, const krSweepPolySet& region);

  // Removes all directions within the angle of this one, which needs no unit length.
  void SubtractCap(const Point& direction, double angle);
  // Removes the directions that lead through a triangle with these corners, seen from the origin.
  void SubtractTriangle(const std::array<Point, 3>& corners);
  // Whether SubtractCap would remove anything.
  bool HasFreeDirection(const Point& direction, double angle) const;
  // Sooner told, and may be true for a cone that passes by a hair.
  bool MayHaveFreeDirection(const Point& direction, double angle) const;
  bool IsEmpty() const { return first_ == end_; }

  // The free region over azimuth and polar angle, without its outermost margin in either.
  krSweepPolySet ToSweepPolySet(double azimuthMargin, double polarMargin) const;

 private:
  // Arcs that hold the free azimuths of four rows. Most cones miss them, which is told far sooner than how
  // far they reach.
  using Four = float __attribute__((vector_size(4 * sizeof(float))));
  struct krArcs {
    Four x, y;                  // towards the middle
    Four halfCosine, halfSine;  // of half their lengths
    void Set(size_t row, double from, double to);
    // The largest scalar products of their points with a vector of this length.
    Four GetNearest(float toX, float toY, float length) const;
  };
  struct krFourRows {
    Four cosine, sine;  // of the polar angle; no number for rows in which nothing is free
    krArcs first, second;
    unsigned partedRows;  // a bit for each one whose arcs differ
  };
  template <class Visitor>
  bool VisitRowsNear(const Point& axis, double angle, const Visitor& visit) const;
  template <class Visitor>
  bool VisitCap(const Point& axis, double angle, const Visitor& visit) const;
  void MakeArcs();
  void UpdateArcs(size_t row);
  void SkipEmptyRows();

  const krSectorTable* table_;
  std::vector<krSweepPolySet::Boundaries> rows_;
  std::vector<krFourRows> arcs_;
  size_t first_ = 0, end_;  // no other row has free directions
};

}  // namespace collMap
