// Leads a tool round a blade that it cuts with its side.
#pragma once

#include <optional>
#include <vector>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/krmeshes.h"
#include "platform/tpengine/impeller/krbullnosedropper.h"

struct krSwarfParams {
  // Of the ball that touches the tool's flank at its lower end, and how high its centre lies above the tip.
  double radius = 0, centerHeight = 0;
  double taperAngle = 0;   // of the flank, in radians
  double bladeOffset = 0;  // that the flank keeps from the blade
  double tolerance = 0;    // how deep it may cut, beside what it leaves
  // How far the tool runs on straight beyond the ends of its way, and how much it turns away from the blade
  // at the start, in radians.
  double startExtension = 0, endExtension = 0;
  double startAngle = 0;
};

struct krSwarfPathPoint {
  cc::krStaticPos tool;
  // How far the blade's top lies above the tip; negative where the tool passes over the blade.
  double reach = 0;
  bool isAfterGap = false;  // the tool can't go there straight from the position before
};

class krImpellerSwarfing {
 public:
  using Point = cc::krStaticPos::Point;
  using Section = std::vector<krSwarfPathPoint>;

  krImpellerSwarfing(const krSwarfParams& params, const meshtools::krMeshes& driveSurfaces);

  // Along rails round the foot and the top of the blade, and down to what the dropper knows; the way of the
  // lower rail. Empty when the tool gets nowhere.
  Section CalculateToolpath(std::vector<Point> lowerRail, std::vector<Point> upperRail,
                            const krBullNoseDropper& dropper) const;

 private:
  // Two points of the tool's axis, beside the rails.
  struct Place {
    Point lower, upper;
    krSwarfPathPoint position;
  };
  struct Gouge {
    double depth = -1e308;
    Point place;  // on the axis
    Point way;    // out, of unit length
  };

  std::optional<Place> PlaceTool(const Point& lower, const Point& upper,
                                 const krBullNoseDropper& dropper) const;
  Gouge FindDeepestGouge(const krSwarfPathPoint& position) const;
  Point MoveOff(const Point& point) const;
  Section Extend(const krSwarfPathPoint& end, const Point& way, double length,
                 const krBullNoseDropper& dropper) const;
  void AddExtensions(const krBullNoseDropper& dropper, Section& section) const;
  void AddPlaces(const Place& from, const Place& to, const krBullNoseDropper& dropper, int depth,
                 Section& section) const;

  krSwarfParams params_;
  distTool::krDistToolMeshPoint surfaces_;
};
