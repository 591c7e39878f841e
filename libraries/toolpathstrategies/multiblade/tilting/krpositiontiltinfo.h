// What is known about the positions of a cut while it is tilted.
#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "collision/collmap/krsweeppolyset.h"
#include "collision/collmap/krvirtualrotator.h"
#include "toolpathstrategies/multiblade/cuts/krcut.h"

namespace RotConfSpace {

// A tool direction as x, the azimuth about the rotator's axis, and y, the polar angle from it.
using krAnglePair = collMap::krMapPoint;
krToolPosition::Point DirectionFromAngles(const collMap::krVirtualRotator& frame, const krAnglePair& angles);
krAnglePair AnglesFromDirection(const collMap::krVirtualRotator& frame,
                                const krToolPosition::Point& direction);
// Holds nothing but this direction.
collMap::krSweepPolySet MakePointRegion(const krAnglePair& angles);

// By how much the lead may leave its limits, in radians.
struct krLeadSlack {
  double below = 0, above = 0;
};

struct krPositionTiltInfo {
  using Point = krToolPosition::Point;

  krPositionTiltInfo(const krToolPosition& position, bool isClockwise);

  bool keepDirection;   // the direction is never changed
  bool hasMap = false;  // a sample of the tilt path, with a map of its free directions
  bool noFreeDirection = false;
  bool splitBefore = false;  // the cut ends in front of this position, and another one begins here
  bool mapComputed = false;
  bool hasTarget = false;
  bool targetFilled = false;  // the target comes from other positions
  bool leadTiltGiven = false;
  bool sideTiltSet = false;
  bool sideTiltFailed = false;  // nothing is free at the lead tilt
  bool hasCurrentDirection = false;
  bool extended = false;
  bool leavesLeadLimits = false;  // nothing is free within them

  collMap::krSweepPolySet rawMap;      // all free directions
  collMap::krSweepPolySet reducedMap;  // those that the path may use
  double clearance = 0;                // of the map, in radians
  std::map<uint64_t, int> hits;        // how often a triangle was touched in spite of the map

  // What was free when it was checked last: the position, and the way there from another one. As long as the
  // tool leans as it did then, it needn't be checked again.
  struct krFreeWay {
    Point from, before, behind;  // where it begins, and the directions at its ends
    friend bool operator==(const krFreeWay&, const krFreeWay&) = default;
  };
  std::optional<Point> freeDirection;
  krFreeWay freeWay;

  krAnglePair target, current;
  krLeadSlack leadSlack;  // as far as the direction that was given leaves the limits
  double prescribedLead = 0, workingLead = 0;
  std::vector<double> sideTilts;  // free intervals at the working lead

  // The direction with these tilts, and the tilts of a direction.
  Point GetDirection(double lead, double side) const;
  double GetLead(const Point& direction) const;
  double GetSide(const Point& direction) const;
  // Unit vectors: forward, away from the hub, and away from the blade that the cut runs round.
  Point cutDir, upDir, sideDir;
};

// Records are made when they are first asked for, and stay where they are.
class krPositionTiltInfos {
 public:
  using PositionPtr = std::shared_ptr<krToolPosition>;

  // Of a cut that runs clockwise round the blade, or the other way.
  explicit krPositionTiltInfos(bool isClockwise) : isClockwise_(isClockwise) {}

  krPositionTiltInfo& operator[](const PositionPtr& position) {
    return infos_.try_emplace(position, *position, isClockwise_).first->second;
  }
  // Of a position that was put between two others, as a sample.
  krPositionTiltInfo& Add(const PositionPtr& position, const PositionPtr& before, const PositionPtr& behind);
  bool IsAnyMarked(const krCut& cut, bool krPositionTiltInfo::* mark) {
    return std::ranges::any_of(cut, [&](const auto& position) { return (*this)[position].*mark; });
  }
  void Remove(const PositionPtr& position) { infos_.erase(position); }

 private:
  bool isClockwise_;
  std::unordered_map<PositionPtr, krPositionTiltInfo> infos_;
};

}  // namespace RotConfSpace
