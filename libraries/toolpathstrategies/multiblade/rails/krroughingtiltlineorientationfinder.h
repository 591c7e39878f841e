// Turns the tools that clear a channel into the directions that the job gives along the blades beside it.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareagroup.h"

namespace RotConfSpace {

// Across the channel the directions go over from one wall to the other. Where no blade stands, tools point
// away from the hub.
class krRoughingTiltLineOrientationFinder : public krForEachDirRoughingAreaGroup {
 public:
  // Where another blade or channel begins beside this one, the direction changes over the length, in t.
  krRoughingTiltLineOrientationFinder(const krBlades& blades, double fadeLength)
      : blades_(blades), fadeLength_(fadeLength) {}

  // Two positions at the first and at the last wall of an area alone.
  void OrientPair(const krRoughingArea& area, krToolPosition& first, krToolPosition& last) const;

 private:
  using Point = krToolPosition::Point;
  using Segment = std::map<double, krRoughingArea::FreeArea>::const_iterator;

  void ProcessRow(double t, Row& row) override;
  const krBlade* FindBlade(const krRoughingArea::FreeArea& free, bool isLeftWall) const;
  static double GetShareOfRightBlade(const krRoughingArea::FreeArea& free, bool isLeftWall);
  bool LeanAlike(const krRoughingArea::FreeArea& a, const krRoughingArea::FreeArea& b, bool isLeftWall) const;
  Point GetRailDirection(const Point& point, const krRoughingArea::FreeArea& free, double t,
                         bool isLeftWall) const;
  Point GetSegmentDirection(const Point& point, const krRoughingArea& area, Segment segment, double t,
                            bool isLeftWall) const;
  Point GetTiltLineDirection(const krToolPosition& position, const krRoughingArea& area,
                             bool isLeftWall) const;

  krBlades blades_;
  double fadeLength_;
};

}  // namespace RotConfSpace
