// A cut as places at even distances, for tools that are to turn evenly along it.
#pragma once

#include <optional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/cheapestway.h"
#include "toolpathstrategies/multiblade/tilting/krcutmaps.h"
#include "toolpathstrategies/multiblade/tilting/krevenwish.h"
#include "toolpathstrategies/multiblade/tilting/krsamplemap.h"

namespace RotConfSpace {

// One of them: what is free there, asked for and given. Directions are in the rotator's frame.
struct krStation {
  using Point = krToolPosition::Point;

  Point cut, hub, target, current;
  // Sines.
  double lead = 0;
  double leastLead = -1, mostLead = 1, lowestLead = -1, highestLead = 1;  // as asked for, and what may be
  bool hasLead = false, hasTarget = false, isLimited = true;
  bool keepsAxisLimit = true;
  std::optional<krSampleMap> map{};  // of the samples there
  // Those of close samples before and behind the way to the next station; both or none.
  const krSampleMap *mapBefore = nullptr, *mapBehind = nullptr;
  std::optional<Point> fixed{};
  bool isKept = false;  // as it was in an earlier path
};

class krStations {
 public:
  using Point = krToolPosition::Point;

  // The cut has a length. Of closed ones the last station is the first one again.
  krStations(krCutMaps& maps, const krEvenWish& wish, const krCut& cut, bool isClosed);

  // So many of them follow each other on a short way. They are to be made anew then.
  void Divide(int steps);
  double GetShortWay() const { return shortWay_; }
  double GetStep() const { return step_; }
  size_t GetLast() const { return last_; }

  // Of a position, counted in stations.
  double GetPlace(const krToolPosition& position) const;
  double GetHeight(size_t station) const;

  // Those that are kept have to stay as the tool leans there.
  void Make(const std::vector<bool>& isKept = {});
  const krStation& operator[](size_t i) const { return stations_[i]; }

  bool IsWithinLimits(const krStation& station, const Point& d, double slack) const {
    const double lead = d.Dot(station.cut);
    // Without branches, which nobody could foresee.
    const bool isLeadFree = (lead >= station.lowestLead - slack) & (lead <= station.highestLead + slack);
    return (d.Dot(station.hub) >= lowestHeight_ - slack) & (isLeadFree | !station.isLimited);
  }
  // The nearest direction within the limit of the tool's axis, if it is so near.
  std::optional<Point> FindWithinAxisLimit(const krStation& station, const Point& d, double reach) const {
    return station.keepsAxisLimit ? FindWithinAxisLimit(d, reach) : d;
  }
  // Maps hold the limits, too.
  bool IsFree(const krStation& station, const Point& d) const {
    return station.map ? station.map->Contains(ToAngles(d))
                       : IsWithinLimits(station, d, 0) && FindWithinAxisLimit(station, d, 0);
  }
  // Ways from a station to the next one lead through nothing that is blocked before and behind.
  bool IsWayChecked(size_t i) const {
    return stations_[i].mapBefore && !stations_[i].fixed && !stations_[i + 1].fixed;
  }
  bool CanPass(size_t i, const Point& d, const krAnglePair& angles) const;

 private:
  krStation MakeStation(const std::shared_ptr<krToolPosition>& a, const std::shared_ptr<krToolPosition>& b,
                        double height);
  void SetLimits(const krLeadSlack& slack, krStation& station) const;
  void AddPositions(const std::vector<bool>& isKept);
  void SetMapsOfWays();
  // Given directions may lie beyond the limits. Up to the next sample the tool comes back from there.
  template <class Iterator>
  void ReleaseBesideFixedOnes(Iterator first, Iterator last) const;
  std::optional<Point> FindWithinAxisLimit(const Point& d, double reach) const;
  Point GetTarget(const krPositionTiltInfo& info) const;

  krCutMaps& maps_;
  const krNewTilter& tilter_;
  krPositionTiltInfos& infos_;
  const krEvenWish& wish_;
  const krCut& cut_;
  bool isClosed_;
  double lowestHeight_;  // of directions, above the hub's tangent plane
  double shortWay_, length_;
  size_t last_ = 0;
  double step_ = 0;
  std::optional<krToolPositionCreator::AxisLimit> axisLimit_{};
  std::vector<krStation> stations_;
};

}  // namespace RotConfSpace
