// Leads a tool round a blade that it cuts with its side.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "collision/checking/krcheckcolltool.h"
#include "meshtools/krmeshes.h"
#include "toolpathstrategies/multiblade/swarf/krswarfparams.h"
#include "toolpathstrategies/multiblade/tool/krbullnosedropper.h"

struct krSwarfTool {
  // Of the ball that touches the tool's flank at its lower end, and how high its centre lies above the tip.
  double radius = 0, centerHeight = 0;
  double taperAngle = 0;  // of the flank, in radians
};

struct krSwarfPathPoint {
  cc::krStaticPos tool;
  // How far the blade's top lies above the tip; negative where the tool passes over the blade.
  double reach = 0;
  double way = 0;           // along the blade, from 0 to 1
  bool isAfterGap = false;  // the tool can't go there straight from the position before
};

class krImpellerSwarfing {
 public:
  using Point = cc::krStaticPos::Point;
  using Section = std::vector<krSwarfPathPoint>;
  // Whether a tool that stands about there meets more than the blade's side.
  using krBlockedTest = std::function<bool(const cc::krStaticPos&)>;
  // Places that belong together on the rails, or beside them.
  struct Rails {
    Point lower, upper;
    double way = 0;               // from 0 to 1
    bool keepsDirection = false;  // the tool may only move aside
  };

  // The rails run round the foot and the top of the blade. The tool follows the lower one and leaves what
  // shall remain on the blade. Its way runs on straight at both ends by the lengths of the extensions, at the
  // start turned away from the blade by their angle.
  krImpellerSwarfing(const krSwarfTool& tool, const krSwarfParams& params,
                     const meshtools::krMeshes& driveSurfaces, const std::vector<Point>& lowerRail,
                     const std::vector<Point>& upperRail, const krBlockedTest& isBlocked = {});

  // Down to what the dropper knows. Empty when the tool gets nowhere.
  Section CalculateToolpath(const krBullNoseDropper& dropper) const;

 private:
  // Two points of the tool's axis, beside the rails.
  struct Place {
    Rails rails;  // from which it was found
    Point lower, upper;
    krSwarfPathPoint position;
  };
  struct Gouge {
    double depth = -1e308;
    Point place;  // on the axis
    Point way;    // out, of unit length
  };

  // An end mill with the stock to leave, a little slimmer for the tolerance.
  struct FlatTool {
    FlatTool(const meshtools::krMeshes& surfaces, const krSwarfTool& tool, const krSwarfParams& params,
             double height);
    cc::CollOptMesh surfaces;
    std::vector<cc::krCollPrimitive> tip, whole;
  };

  std::optional<Place> PlaceTool(const Rails& rails, const krBullNoseDropper& dropper) const;
  void LevelTurns(const krBullNoseDropper& dropper, std::vector<std::optional<Place>>& places) const;
  Gouge FindDeepestGouge(const krSwarfPathPoint& position) const;
  bool IsWayFree(const krSwarfPathPoint& from, const krSwarfPathPoint& to) const;
  bool StaysAboveHub(const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                     const krBullNoseDropper& dropper) const;
  double GetRadius(double height) const;
  bool IsBelow(const Point& wayOut, const Point& side) const;
  void LeaveFillets(const std::vector<Rails>& rails, std::vector<Rails>& places) const;
  bool Drop(const krBullNoseDropper& dropper, const Rails& rails, cc::krStaticPos& tool, double& lift) const;
  Point MoveToTouch(const cc::krStaticPos& tool, double height) const;
  std::vector<Rails> MoveBeside(const std::vector<Point>& lower, std::vector<Point> upper) const;
  Point FindWayOut(const Point& place) const;
  double MeasureMisfit(const Rails& ends, const Point& lowerOut) const;
  struct RailCurves;
  struct Lead;
  std::vector<Lead> FindLeads(const RailCurves& rails, double grid, int count) const;
  std::vector<Rails> FitRails(const std::vector<Rails>& rails) const;
  Section Extend(const krSwarfPathPoint& end, const Point& way, double length,
                 const krBullNoseDropper& dropper) const;
  void AddExtensions(const krBullNoseDropper& dropper, Section& section) const;
  void AddPlaces(const Place& from, const Place& to, const krBullNoseDropper& dropper, int depth,
                 Section& section) const;

  Section SlideDown(const krBullNoseDropper& dropper, const Section& section) const;

  krSwarfTool tool_;
  krSwarfParams params_;
  distTool::krDistToolMeshPoint surfaces_;
  krBlockedTest isBlocked_;
  std::optional<FlatTool> flat_;
  std::vector<Rails> rails_;  // beside the blade, as they fit it best
};
