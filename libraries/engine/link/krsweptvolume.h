// The room that the lower end of a tool has passed through, at any time of a job.
#pragma once

#include <span>
#include <vector>

#include "engine/cuts/tpcuts.h"
#include "engine/link/krtooloutline.h"
#include "mathdef/krboundingbox.h"

class krSweptVolume {
 public:
  using Point = CIntersectionPoint::Point;
  struct Place {
    Point tip, axis;
    size_t time;  // as the caller counts it

    // How the tool's axis moves from here, at a height above the tip.
    Point GetMoveTo(const Place& next, double height) const {
      return next.tip - tip + (next.axis - axis) * height;
    }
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
  // Places at which the tool stands nearly alike. Boxes round long tools that lean hold mostly air, and the
  // same for thousands of places; but they alone tell soon that a point lies off all of a large bundle.
  struct Bundle {
    cadcam::kr3dBoundingBox<double> box{};
    Point tip, axis;
    double tipSpread = 0, topSpread = 0;  // how far the ends of the tool lie from there
    size_t time = 0;                      // the earliest
    size_t first = 0, end = 0;            // of places that follow each other, or
    size_t halves = 0;                    // the first of two bundles
  };
  Bundle Enclose(std::span<const Bundle> parts) const;
  void AddHalves(size_t number, std::span<Bundle> runs);
  // Roughly how far the point lies outside the tool in its middle. Infinite where none of the places takes
  // it.
  double GetDistance(const Bundle& bundle, const Point& p, size_t time) const;

  krToolOutline tool_;
  double length_ = 0, widest_ = 0;
  std::vector<Place> places_;
  std::vector<double> widestUpTo_;  // by even parts of the length
  std::vector<Bundle> bundles_;     // the first one holds all
};
