// The room that the lower end of a tool has passed through, at any time of a job.
#pragma once

#include <span>
#include <vector>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "engine/cuts/tpcuts.h"
#include "engine/link/krtooloutline.h"

class krSweptVolume {
 public:
  using Point = CIntersectionPoint::Point;
  struct Place {
    Point tip, axis;
    size_t time;  // as the caller counts it
  };
  // Of the tool's radius: what seems to stand between two places is thinner.
  static constexpr double kThinnest = 0.02;

  // The places of a tool on its way through the points, for its lower end up to this length. Their time
  // is the number of the point that they lead to.
  static std::vector<Place> FindPlaces(std::span<const CIntersectionPoint> way, double toolRadius,
                                       double length);

  krSweptVolume() = default;
  // Time never falls from one place to the next.
  krSweptVolume(const krToolOutline& tool, double length, std::vector<Place> places);

  // Whether the tool has been at the point before that time. The place of this volume that took a point
  // nearby, if there is one, mostly takes this one, too; else it is replaced.
  bool Contains(const Point& p, size_t time, const Place*& nearby) const;
  // The tool never gets to the place with this number.
  void LeaveOut(size_t place) { places_[place].time = SIZE_MAX; }

 private:
  using Box = cadcam::kr3dBoundingBox<double>;
  // Places that follow each other closely. A tree of single ones takes longer to build than it saves.
  struct Run {
    Box box;
    size_t first, end;
    size_t time;  // of the first
  };

  krToolOutline tool_;
  double length_ = 0, widest_ = 0;
  std::vector<Place> places_;
  cadcam::krBinarySpatialTree<Run, Box> runs_;
};
