// What a job has left standing of its blank: tools that come down feed through it.
#pragma once

#include <functional>
#include <vector>

#include "engine/link/krblankmap.h"
#include "engine/link/krsweptvolume.h"
#include "engine/link/krtooloutline.h"

class krStandingStock {
 public:
  // Of points in the blank: whether the job surely finds stock there. Asked from several threads.
  using IsSolid = std::function<bool(const CIntersectionPoint::Point&)>;
  using GetPlace = std::function<CIntersectionPoint(double height)>;

  krStandingStock() = default;
  // The cuts are in the job's coordinates. Where only the tool's shank or holder was, these may go again, but
  // its flutes are the first to cut. In solid stock they go again at feed only.
  krStandingStock(krBlankMap blank, const krToolOutline& tool, const TPCuts& cuts, IsSolid isSolid = {});

  // A tool comes down from the highest place to the lowest one: how high it stands just before it meets what
  // the first cuts have left. The lowest height if it meets nothing. One that goes up has passed it all
  // there.
  double GetHeight(const GetPlace& getPlace, size_t cutsDone, double lowest, double highest) const;
  // The same for what is left of solid stock.
  double GetSolidHeight(const GetPlace& getPlace, size_t cutsDone, double lowest, double highest) const;
  // Whether the tool, which may also move to its side and turn, meets on its way what the first cuts have
  // left.
  bool IsInWay(const std::vector<CIntersectionPoint>& way, size_t cutsDone, bool isRapid) const;
  // Whether the tool passes through the blank as a ball on a thin neck. Between its cuts stand ridges that
  // longer flutes would take, and that are too thin to be found.
  bool MayRidgesBeInWay(const std::vector<CIntersectionPoint>& way) const;

 private:
  using Point = CIntersectionPoint::Point;
  using Place = krSweptVolume::Place;
  static constexpr int kSides = 24, kRings = 3, kFineRings = 18;
  // Looks at many points near to each other.
  struct Look {
    size_t cutsDone;
    bool isRapid = true, isSolidOnly = false;
    int rings = kRings;  // round the tool's corner
    double turn = 0;  // of them, in steps between their points: ridges along the way would pass between them
    // By which the last points above and in the flutes are gone: each side of the tool has its own cuts.
    krSweptVolume::Taker last[2][kSides]{};
    int side = 0;  // of the point that is looked at
  };
  bool IsStanding(const Point& p, bool isInFlutes, Look& look) const;
  bool IsRingTouching(const CIntersectionPoint& place, double height, double radius, Look& look) const;
  bool IsTouching(const CIntersectionPoint& place, Look& look) const;
  // Whether it does so at any place on the way.
  bool DoesAlong(const std::vector<CIntersectionPoint>& way,
                 const std::function<bool(const CIntersectionPoint& place)>& does) const;
  double FindHeight(const GetPlace& getPlace, double lowest, double highest, Look look) const;

  krBlankMap blank_;
  krToolOutline tool_;
  IsSolid isSolid_;
  // Radius and height of rings that cover the faces by which the tool gets wider above its corner.
  std::vector<cadcam::krTPoint2d<double>> shoulders_;
  krSweptVolume cut_, passed_;  // by the flutes, and by any part of the tool
};
