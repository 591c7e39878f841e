// The room that the lower end of a tool has passed through, at any time of a job.
#pragma once

#include <atomic>
#include <memory>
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
  // The same without what it passes in rapid motion.
  static std::vector<Place> FindPlacesAtFeed(std::span<const CIntersectionPoint> way, double toolRadius,
                                             double length);

  krSweptVolume() = default;
  krSweptVolume(const krToolOutline& tool, double length, std::vector<Place> places = {});
  // Costs little more for each place than to hand in all at once.
  void Add(std::span<const Place> places);

  // The place that took the last point that was asked for.
  struct Taker {
    size_t place = SIZE_MAX;
  };
  // Whether the tool has been at the point before that time. What took a point nearby mostly takes this one,
  // too; else it is replaced.
  bool Contains(const Point& p, size_t time, Taker& nearby) const;
  // Asks that place only.
  bool IsTakenBy(Taker taker, const Point& p, size_t time) const;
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
  // Of places that were added one after the other.
  struct Tree {
    size_t first, end;
    std::vector<Bundle> bundles{};  // the first one holds all
  };
  Bundle Enclose(std::span<const Bundle> parts) const;
  // Of places that follow each other.
  std::vector<Bundle> MakeRuns(size_t first, size_t end) const;
  // The bundle with that number gets these runs; its halves and theirs begin at the next free one.
  void AddHalves(std::vector<Bundle>& bundles, size_t number, size_t next, std::span<Bundle> runs) const;
  Tree MakeTree(size_t first, size_t end);
  // Roughly how far the point lies outside the tool in its middle. Infinite where none of the places takes
  // it.
  double GetDistance(const Bundle& bundle, const Point& p, size_t time) const;
  bool IsTakenAt(const Place& place, const Point& p, size_t time) const;
  // SIZE_MAX if none of the tree takes it.
  size_t FindPlace(const Tree& tree, const Point& p, size_t time) const;

  krToolOutline tool_;
  double length_ = 0, widest_ = 0;
  std::vector<Place> places_;
  std::vector<double> widestUpTo_;  // by even parts of the length
  // By where a point lies, the place that took the last one there. It mostly takes others, too.
  using Memory = std::vector<std::atomic<uint32_t>>;
  std::atomic<uint32_t>& Recall(const Point& p) const;
  std::shared_ptr<Memory> memory_;  // of large volumes
  std::vector<Tree> trees_;         // each is larger than the next one
};
