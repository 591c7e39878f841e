// What a calculation reports about collisions, and the data that it keeps for the next one.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"

struct kr5axDetailedCollInfo {
  // A move that was taken out because the tool would have collided.
  struct TrimmedMoveInfo {
    cadcam::krTPoint3d<double> begin, end;
  };

  int collisionInfo = 0;  // the status of the whole calculation, 0 to 1023
  std::vector<int> distinctCollInfos;
  std::vector<std::vector<TrimmedMoveInfo>> trimmedMoveInfoSections;
  bool isContourTrimmed4Link = false;
};

// Identifies a chain of calculations that belong together.
struct kr5axDataProxy {};
