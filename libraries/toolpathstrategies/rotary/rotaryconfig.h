// The settings of one rotary job, read once from the job's parameters and geometry.
//
// Lengths are in the job's units, angles in radians. A radius is a cone distance (conedistance.h).
#pragma once

#include <algorithm>
#include <limits>
#include <string>

#include "cadcam/toolparts/krtool.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/rotary/conedistance.h"

class C5AxisTool;
class kr5axParams;
struct kr5axGeoSet;

namespace rotary {

struct krRotaryLeadConfig {
  enum Type { kNone, kTangentialArc, kTangentialLine, kOrthogonalLine };

  Type type = kNone;
  double arcSweep = 0;           // degrees
  double arcDiameterFactor = 1;  // of the tool's diameter
  double width = 0, length = 0;
  bool useWidthLength = false;
  double feedRateFactor = 1;
};

struct krRotaryConfig {
  using Range = std::pair<double, double>;  // along the axis
  using MeshPointer = misc::krAutoPointer<const cadcam::krTMesh<double>>;

  // Tool and way of cutting
  double toolRadius, stepOver, depthStep, cutTolerance;
  double flatRadius;     // of the tool's end: beside it ridges stay between passes
  bool hasRoundCorners;  // and an upright side above them, unlike tapers
  // Checked against the part. A neck that is a little thinner than the flutes counts as thick as they are: it
  // would come closer to a rim above them, and they would cut into that on their way out.
  misc::krAutoPointer<cadcam::krTool> partTool;
  bool undercuts;  // other necks keep their real thickness: such mills may stand under rims
  // Their necks count as thick as the flutes, too, on layers so deep that the widest part of the mill is
  // nearer to the axis than all of the part: it stands in a bore, and goes out through a window.
  misc::krAutoPointer<cadcam::krTool> toolInBore;
  double inBoreRadius = -std::numeric_limits<double>::infinity();  // below all layers, also those on cones
  const misc::krAutoPointer<cadcam::krTool>& GetPartTool(double distance) const {
    return distance < inBoreRadius ? toolInBore : partTool;
  }
  double depthStepFactor;  // the least share of the depth step between a flat land and the levels beside it
  bool finishing, conventional, zigzag, spiral;
  double smoothCornersFactor = 0, smoothFinalContourFactor = 0;  // of the step-over
  double maxAngleChange = 2 * mathdef::kPi, distance;
  bool maxAngleChangeEnabled, distanceEnabled;
  krRotaryLeadConfig leadIn, leadOut;

  // The part and its stock
  Axis axis;
  MeshPointer partMesh, stockMesh;          // the second is empty where no stock is used
  double wallStockToLeave, stockTolerance;  // the second is negative where the stock shrinks
  bool useStock;                            // without it all material around the part is to be cut
  Range partAxialRange, stockAxialRange;    // with what is left on the part, and with the stock's tolerance
  double GetAxialMin() const { return std::min(partAxialRange.first, stockAxialRange.first); }
  double GetAxialMax() const { return std::max(partAxialRange.second, stockAxialRange.second); }

  // Layers
  double startRadius, endRadius;  // of the innermost and the outermost one
  double largestRadius;           // of part and stock, also beyond a radial limit
  // For ways on a layer. The tool turns about the axis: deep in a hole its tip moves little, but its side
  // cuts the walls as far out as they stand.
  double GetToleranceAt(double radius) const {
    return cutTolerance * std::clamp(radius / largestRadius, 1e-3, 1.0);
  }
  // On a layer up to here the tool has cut through the wall of a tube: deeper ones hold only air.
  double throughRadius = 0;
  // On deeper layers the widest part of the tool would stand under that wall. Lollipops and dove mills would
  // cut into it on their way out.
  double underWallRadius = 0;
  double coneAngle, coneReferencePosition;
  bool radialLimitApplied = false;
  bool flatLandDetection, additionalCuts;
  bool axialLimitEnabled;
  double axialLimitStart, axialLimitEnd;

  // Paths of one layer
  bool allOffsets, allOffsetsAtStartRadius = false;
  bool ensureFinishCut, trimOnlyFull;
  double smallGapLength, smallPathLength;  // shorter gaps are bridged, shorter paths left out

  // Research switches
  std::string logFile;
  enum Pattern { kRings, kLinesRoundAxis, kLinesAlongAxis };
  int debugLevel, pattern, topLevelOrdering;
  double helixCutsOffset, subdivideFactor;
  double offAxisOffset;
  int offAxisOffsetMode;
  struct IntermediateSlices {
    bool enabled;
    int depthStepCalculationMode, numberOfSlices;
    double constantDepthStep;
  } islices;

  // They outlive the record.
  const C5AxisTool* tool;
  const kr5axParams* params;
  const kr5axGeoSet* geometry;
};

// Whether the tool is thinner somewhere up to this height above its tip than below, as dove mills are: stock
// stays above what it cuts.
bool LeavesOverhang(const C5AxisTool& tool, double height, double tolerance);

// Raises for jobs without a part.
void RequireWallSurfaces(const kr5axGeoSet& geometry);

// Raises when the job's rotation axis isn't finite or has no direction.
void RequireRotationAxis(const kr5axParams& params);

// Raises for both and other jobs that can't be calculated: with tools that can't be checked for collisions,
// with steps or tolerances that aren't positive, or with slices that aren't at a constant radius.
krRotaryConfig CreateConfiguration(const kr5axParams& params, const C5AxisTool& tool,
                                   const kr5axGeoSet& geometry);

}  // namespace rotary
