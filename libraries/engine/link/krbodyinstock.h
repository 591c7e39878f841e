// Where the parts of a tool that don't cut run into what a job has left standing so far.
//
// Feed moves are followed in their order, in the job's coordinates. What reaches less than a tenth of the
// tool's radius into shank or holder is overlooked, and pieces much smaller than the radius may be.
#pragma once

#include <functional>
#include <optional>

#include "engine/link/krlinkcollisionutils.h"
#include "engine/link/krshrinkingstock.h"

class krBodyInStock {
 public:
  using Point = CIntersectionPoint::Point;
  struct Options {
    double length = 1e308;       // of the tool, as far as it is looked at
    double fastestTurn = 1e308;  // on detours, in radians for each unit of their way
  };

  enum class Ways { All, Links };
  struct ClearCuts {
    bool isAnyLeftOut = false;
    // Whether shank or holder meet something on a way behind the first cuts, for which its own flutes go
    // first. Several threads may ask, as long as this object lives.
    std::function<bool(const CContour& way, size_t cutsDone)> meetsStock{};
  };

  // Blank and tool must outlive the object.
  krBodyInStock(const krBlankMap& blank, const krToolOutline& tool, const Options& options)
      : blank_(blank), tool_(tool), options_(options) {}

  // The stock is what the same cuts leave at any time, here and below. Before the shank would meet something,
  // the tool goes up along its axis, cuts ahead with its flutes where the shank is to pass, and comes back.
  // Not where it would touch something on that way, and not for what only parts meet that are wider than the
  // flutes. Returns where something may still be met once these cuts are linked.
  Ways CutWayForShank(TPCuts& cuts, krShrinkingStock& stock, krLinkCollisionUtils& collisions,
                      interact::krUpdateHandlerExecutant& progress) const;
  // Cuts end before shank or holder would meet something, and go on where these are clear again. What they
  // leave may be in the way of later ones. Empty contours are removed.
  ClearCuts LeaveOutHits(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress) const;
  // Whether shank or holder meet anything. The place is that where they first do.
  bool Occurs(const TPCuts& cuts, krShrinkingStock& stock, interact::krUpdateHandlerExecutant& progress,
              Ways ways = Ways::All, std::optional<Point>* place = nullptr) const;

 private:
  class Search;

  const krBlankMap& blank_;
  const krToolOutline& tool_;
  Options options_;
};
