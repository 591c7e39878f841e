// What shank and holder meet of a job's stock where the tool stands, or on its way to there.
#pragma once

#include <vector>

#include "engine/link/krshankdetours.h"

class krBodyAtStops {
 public:
  using Point = CIntersectionPoint::Point;
  using Stop = krShrinkingStock::Stop;

  // Above the flutes, up to this length. The stock must outlive the object.
  krBodyAtStops(const krToolOutline& tool, double length, krShrinkingStock& stock);

 protected:
  // Points round the tool's axis, a little below its surface.
  struct Ring {
    double height, radius;
    double spacing;
    std::vector<cadcam::krTPoint2d<double>> points{};  // ahead and to the side
    bool isWide = false;                               // flutes can't cut its way
    double slack = 0;                                  // by so much higher it is in the tool, too
  };

  // What took a point of a ring at the last stop.
  struct Takers {
    krShrinkingStock::Taker ofJob{}, ofWay{};
  };
  struct Look {
    double deeper;                          // only what reaches so much deeper than the rings, in radii
    size_t time = 0;                        // the job's stops before it have cut
    const krShrinkingStock* own = nullptr;  // of a way that isn't part of the job: its stops have cut, too
    size_t ownTime = 0;
    bool asksForNarrow = false;         // whether the flutes could cut anything of it
    krShankDetours* detours = nullptr;  // that are to be made for it
    bool isAnythingMet = false, isNarrowMet = false;
    Point met{};  // the last such point
    std::vector<std::vector<Takers>> takers{};
    std::vector<Takers> takersAllRound[2]{};

    bool IsDone(const Ring& ring) const {
      if (detours) return ring.isWide;
      return isAnythingMet && (ring.isWide || isNarrowMet || !asksForNarrow);
    }
  };

  Look MakeLook(double deeper) const;
  // For a tool that begins here, in a hole of that radius.
  bool IsClearAllRound(size_t time, double hole, Look& look) const;
  // On its way to that stop of the job.
  void LookAt(size_t number, Look& look) const;
  void LookAlong(const Stop& before, const Stop& stop, Look& look) const;

  const double toolRadius_, taper_;  // by which flutes and shank both get wider for each unit of height
  krShrinkingStock& stock_;
  const std::vector<Stop>& stops_ = stock_.GetStops();

 private:
  static Ring MakeRing(double height, double radius, double spacing, bool isWhole);
  static std::vector<Ring> MakeRings(const krToolOutline& tool, double length);
  double Scatter(const Stop& stop, double factor) const;
  bool IsStanding(const Point& p, Takers& takers, Look& look) const;
  // Of a point on the ring round that centre.
  bool IsHit(const Point& p, const Point& center, const Point& axis, Takers& takers, Look& look) const;
  void LookRound(size_t number, double height, const Stop& before, const Stop& stop, Look& look) const;

  const std::vector<Ring> rings_;
};
