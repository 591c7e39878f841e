// What a machining job hands to the simulation of its machine. The simulation itself is the host's: nothing
// here moves a machine or finds a collision.
#pragma once

#include "misc/krstring.h"

namespace motrex {

// As jobs want it: machines move without cutting, and stop when they collide.
struct krSimulationOptions {
  bool automaticAsynchronousTriangulation = false;
  bool ignoreWorkpieceXMLNodes = false;
  bool incrementalChunkDetectionEnabled = false;
  bool cuttingEnabled = false;
  bool collisionCheckingEnabled = true;
  // Those that keep their distance from the stock: bits of cadcam::krToolPart.
  int safetyDistanceToolParts = 15;
  bool enforceAxisLimits = false;
  bool stopOnCollision = true;
  bool synchronizeVisualAxis = false;
  int stockMeshQualityRefreshDelay = 0;
  int revolvedProfileGenerationTime = 2;
};

struct krEngine {
  krSimulationOptions options{};
  misc::krstring machineFile{};  // of the machine's definition
};

}  // namespace motrex
