// All that a turn-mill calculation reads from its job.
//
// The calculation plans in a plane through the rotation axis: U runs along the axis, V is the distance from
// it, and W is the offset of the tool across both. Lengths are in the units of the job.
#pragma once

#include <cstdint>

#include "mathdef/krtpoint.h"
#include "mathdef/krunits.h"

class C5AxisTool;
class kr5axParams;

struct TurnMillSettings {
  static constexpr double kNoLimit = 1e308;

  const C5AxisTool* tool = nullptr;  // the job's
  measures::krUnitsFactory::Units units = measures::krUnitsFactory::Metric;
  cadcam::krTPoint3d<double> axisBasePoint, axisDirection;  // the direction has unit length

  // The stock's radius and its ends. ReadTurnMillParams leaves them to its caller.
  double maxV = 0, minU = 0, maxU = 0;
  double minV = 0;  // nothing is cut at this radius or below
  double radialLimitStart = -kNoLimit, radialLimitEnd = kNoLimit;
  double axialLimitStart = -kNoLimit, axialLimitEnd = kNoLimit;
  double wallStockToLeave = 0;
  double stockOffset = 0;  // negative where the stock is smaller than its geometry
  uint32_t stockType = 0;  // as the job's StockType

  double cutTolerance = 0, maxPointDistance = kNoLimit;
  double maxAngleChange = 90;  // degrees
  double depthStep = 0;

  // How far the tool travels along the axis and across it in one turn of the part: in cuts, and in links.
  double stepover = 0, fastStepover = 0;
  double spiralStepdown = 0, spiralStepup = 0;
  bool useRampDownAngle = true;  // in place of the last two
  double rampAngle = 0;          // degrees
  double transitionRadius = 0;   // of the arcs between turning on the spot and the helix
  double tiltingAngle = 0;       // degrees
  double axisOffset = 0;

  double feedRate = 0, plungeFeedRate = 0, retractFeedRate = 0;
  double retractDistance = 0, feedPlaneDistance = 0;  // clearances of links

  enum : uint32_t { kConventional = 0, kClimb = 1 };
  uint32_t cuttingMode = kConventional;
  enum : uint32_t { kOverPart = 0, kAroundPart = 2 };
  uint32_t linkType = kOverPart;
  bool preventExitChattering = true;
  bool biDirectional = true;
  bool machByLanes = true;
  bool negativeCutDirection = false;

  bool profilePart = true;         // the part is a turned profile, else a mesh
  bool slicesWholeMeshes = false;  // and not only what the tool can touch
  bool onlySlicerOutput = false, topPolylineOutput = false, doFinishing = false;
};

// Whether the part is a turned profile, else a mesh.
bool IsProfilePart(const kr5axParams& params);
// Raises for a feed distance of links that would lead the tool into the part.
void RequireFeedDistance(const kr5axParams& params);
// Raises when the job's rotation axis isn't finite or has no direction.
void RequireAxis(const kr5axParams& params);
// Raises for both.
TurnMillSettings ReadTurnMillParams(const kr5axParams& params, const C5AxisTool& tool);
