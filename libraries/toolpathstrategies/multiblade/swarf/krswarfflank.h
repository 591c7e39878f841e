// The flank of a tool beside the blade that it cuts: where it touches, and whether it cuts too deep.
#pragma once

#include <optional>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "collision/primitives/krdynamicpos.h"
#include "meshtools/krmeshes.h"
#include "toolpathstrategies/multiblade/swarf/krflankdepth.h"
#include "toolpathstrategies/multiblade/swarf/krswarfparams.h"
#include "toolpathstrategies/multiblade/tool/krbullnosedropper.h"

struct krSwarfTool {
  // Of the ball that touches the tool's flank at its lower end, and how high its centre lies above the tip.
  double radius = 0, centerHeight = 0;
  double taperAngle = 0;       // of the flank, in radians
  double fluteLength = 1e308;  // above the tip
  double shankRadius = 0;      // above the flutes
};

struct krSwarfPathPoint {
  cc::krStaticPos tool;
  // How far the blade's top lies above the tip; negative where the tool passes over the blade.
  double reach = 0;
  double way = 0;           // along the blade, from 0 to 1
  bool isAfterGap = false;  // the tool can't go there straight from the position before
};

// Tools turn evenly.
krSwarfPathPoint GetBetween(const krSwarfPathPoint& from, const krSwarfPathPoint& to, double share);

// Two points at the foot and the top of a blade that belong together, or two of the tool's axis beside them.
struct krRailPair {
  cc::krStaticPos::Point lower, upper;
  double way = 0;                                       // from 0 to 1
  bool keepsDirection = false;                          // the tool may only move aside
  cc::krStaticPos::Point lowerOut = {}, upperOut = {};  // away from the blade

  // At a share of the way up, square to the axis and of unit length.
  cc::krStaticPos::Point GetWayOut(double share, const cc::krStaticPos::Point& axis) const;
};

class krSwarfFlank {
 public:
  using Point = cc::krStaticPos::Point;
  struct Nearest {
    Point point;  // of the blade
    double distance = 0;
    Point wayOut;  // of unit length, also for places on the blade
  };
  using Gouge = krFlankDepth::Gouge;

  // The tool lies along the surfaces. The whole blade may have others that close it, and none of them is cut
  // either.
  krSwarfFlank(const krSwarfTool& tool, const krSwarfParams& params, const meshtools::krMeshes& surfaces,
               const meshtools::krMeshes& whole = {});

  const krSwarfTool& GetTool() const { return tool_; }
  double GetStock() const { return stock_; }  // to leave
  // With the stock to leave, square to the blade, at a height above the tip.
  double GetRadius(double height) const;
  Nearest FindNearest(const Point& place) const;
  // From the blade to the place.
  Point FindWayOut(const Point& place) const { return place - FindNearest(place).point; }
  // Where a way from outside meets the blade: how far out of the place, between both distances. A blade that
  // bulges has an inside, where the nearest surface may be the other one.
  std::optional<double> FindFromOutside(const Point& place, const Point& out, double from, double to) const;
  // Positive where the blade turns away under the tool instead of standing beside it, as in a fillet.
  double GetSlope(const Nearest& nearest, const Point& side) const;

  // Down to the hub, or to what turns away from the blade's side above it. What lifted the tool off the hub
  // before does so again: pushed aside a little, it would slide far down a steep fillet. False where there is
  // no hub below.
  bool Drop(const krBullNoseDropper& floor, const krRailPair& rails, cc::krStaticPos& tool,
            double& lift) const;

  Gouge FindDeepestGouge(const krSwarfPathPoint& position) const;
  bool IsWayFree(const krSwarfPathPoint& from, const krSwarfPathPoint& to) const;
  bool StaysAboveHub(const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                     const krBullNoseDropper& floor) const;

 private:
  krSwarfTool tool_;
  double stock_, tolerance_;
  distTool::krDistToolMeshPoint surfaces_;
  krFlankDepth depth_;
};
