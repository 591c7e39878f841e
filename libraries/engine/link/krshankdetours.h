// Detours on which a tool cuts ahead with its flutes where its shank is to pass.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "engine/link/krdetouredcut.h"

// Where a part of the tool that doesn't cut meets what stands.
struct krShankHit {
  CIntersectionPoint::Point stock, side;  // and the direction to it from the tool's axis
  double height;                          // on the tool
  size_t point;                           // of the contour; the tool is on its way to that
  size_t time;                            // of the stock
};

// What one detour has cut needs no other.
class krShankDetours {
 public:
  struct Options {
    double taper = 0;            // by so much flutes and shank both get wider for each unit of height
    double spacing = 0;          // between the points that were looked at
    double fastestTurn = 1e308;  // in radians for each unit of the way
  };
  // All but the options must outlive the detours.
  krShankDetours(const krToolOutline& tool, const Options& options, krLinkCollisionUtils& collisions,
                 krShrinkingStock& stock)
      : tool_(tool), options_(options), collisions_(collisions), stock_(stock) {}

  // Of a tool that follows the contour. Hits come in the order in which it meets them, and none that
  // was cut before.
  void Begin(CContour& contour);
  // Returns false where a detour that was made only now has cut it.
  bool Add(const krShankHit& hit);
  void End();

 private:
  using Place = krSweptVolume::Place;
  using Point = CIntersectionPoint::Point;
  using Points = std::vector<CIntersectionPoint>;
  struct Stretch {
    size_t first, last;      // points
    double lowest, highest;  // where on the tool it meets something
    Point side;
  };

  // For the parts that overlap.
  void MakeDetour();
  // With what may stand between the points that were looked at.
  Stretch FindStretch(const Points& points, const krShankHit& hit) const;
  // Tapered flutes are thinner than the shank whose way they cut: they go up along its side.
  void AddPoint(const CIntersectionPoint& point, double lift, const Point& side, CContour& detour) const;
  // Along parts that overlap, in the order in which they begin; of the tool, what lies above this height is
  // to get room. Where one level of flutes doesn't reach all of that, the detour has detours of its own.
  void GoAndReturn(const Points& points, std::span<const Stretch> parts, double height,
                   CContour& detour) const;

  const krToolOutline& tool_;
  const Options options_;
  krLinkCollisionUtils& collisions_;
  krShrinkingStock& stock_;
  const Points* points_ = nullptr;  // of the contour
  std::optional<krDetouredCut> cut_;
  std::vector<Stretch> parts_;  // that wait for their detour
  size_t last_ = 0;             // of their points
};
