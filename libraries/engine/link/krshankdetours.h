// Detours on which a tool cuts ahead with its flutes where its shank is to pass.
#pragma once

#include <span>
#include <vector>

#include "engine/link/krlinkcollisionutils.h"
#include "engine/link/krsweptvolume.h"

// Where a part of the tool that doesn't cut meets what stands.
struct krShankHit {
  CIntersectionPoint::Point stock, side;  // and the direction to it from the tool's axis
  double height;                          // on the tool
  size_t contour, point;                  // the tool is on its way to that
};

// What one detour has cut needs no other.
class krShankDetours {
 public:
  struct Options {
    double taper = 0;            // by so much flutes and shank both get wider for each unit of height
    double spacing = 0;          // between the points that were looked at
    double fastestTurn = 1e308;  // in radians for each unit of the way
  };
  // Tool and collisions must outlive the detours.
  krShankDetours(const krToolOutline& tool, const Options& options, krLinkCollisionUtils& collisions)
      : tool_(tool), options_(options), collisions_(collisions) {}

  // The hits are those of this contour.
  void Add(std::span<const krShankHit> hits, CContour& contour);

 private:
  using Place = krSweptVolume::Place;
  using Point = CIntersectionPoint::Point;
  using Points = std::vector<CIntersectionPoint>;
  struct Stretch {
    size_t first, last;      // points
    double lowest, highest;  // where on the tool it meets something
    Point side;
  };

  bool IsCut(const krShankHit& hit) const;
  // With what may stand between the points that were looked at.
  Stretch FindStretch(const Points& points, const krShankHit& hit) const;
  // For these points and those between, none below the least. A tool that turns has a place on its axis that
  // hardly moves. With its tip lifted to there it would turn on the spot: it goes on up, and slowly down
  // again.
  std::vector<double> FindLifts(const Points& points, size_t first, size_t last, double least) const;
  // Tapered flutes are thinner than the shank whose way they cut: they go up along its side.
  void AddPoint(CIntersectionPoint point, double lift, const Point& side, CContour& detour) const;
  // Along parts that overlap, in the order in which they begin; of the tool, what lies above this height is
  // to get room. Where one level of flutes doesn't reach all of that, the detour has detours of its own.
  void GoAndReturn(const Points& points, std::span<const Stretch> parts, double height,
                   CContour& detour) const;

  const krToolOutline& tool_;
  const Options options_;
  krLinkCollisionUtils& collisions_;
  std::vector<krSweptVolume> cut_;
};
