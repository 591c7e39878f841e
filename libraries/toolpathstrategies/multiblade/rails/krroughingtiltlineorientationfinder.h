// Turns the tools that clear a channel into the directions that the job gives along the blades beside it.
#pragma once

#include <map>

#include "mathdef/krlinearspline.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareagroup.h"

namespace RotConfSpace {

// Across the channel the directions go over from one wall to the other, each of them taken along about the
// part. Where no blade stands, tools point away from the hub.
class krRoughingTiltLineOrientationFinder : public krForEachDirRoughingAreaGroup {
 public:
  // Where another blade or channel begins beside this one, the direction changes over the length, in t.
  krRoughingTiltLineOrientationFinder(const misc::krAutoPointer<krToolPositionCreator>& creator,
                                      const krBlades& blades, double fadeLength);

  // Two positions at the first and at the last wall of an area alone.
  void OrientPair(const krRoughingArea& area, krToolPosition& first, krToolPosition& last) const;

 private:
  using Point = krToolPosition::Point;
  using Segment = std::map<double, krRoughingArea::FreeArea>::const_iterator;
  using Angles = mathdef::krLinearSpline<double, double>;  // about the part, by t

  void ProcessRow(double t, Row& row) override;
  const krBlade* FindBlade(const krRoughingArea::FreeArea& free, bool isLeftWall) const;
  // The place runs across the channel, as that of its slices.
  static double GetShareOfRightBlade(const krRoughingArea::FreeArea& free, double place);
  bool LeanAlike(const krRoughingArea::FreeArea& a, const krRoughingArea::FreeArea& b, double place) const;
  Point GetRailDirection(const krToolPosition& position, const krRoughingArea::FreeArea& free, double t,
                         bool isLeftWall) const;
  Point GetSegmentDirection(const krToolPosition& position, const krRoughingArea& area, Segment segment,
                            double t, double place) const;
  Point GetTiltLineDirection(const krToolPosition& position, const krRoughingArea& area, double place) const;

  misc::krAutoPointer<krToolPositionCreator> creator_;
  krBlades blades_;
  double fadeLength_;
  std::map<std::pair<const krBlade*, krFlank>, Angles> flanks_;
};

}  // namespace RotConfSpace
