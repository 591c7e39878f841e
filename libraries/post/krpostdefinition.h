// All that a post-processor needs to know about one machine.
#pragma once

#include "post/krgenericpostdef.h"
#include "post/krmachdef.h"

namespace post {

// Copies share nothing that could change.
struct krPostDefinition {
  using krstring = misc::krstring;
  // From the kinematics alone, from the kinematics and the names of the axes, or from the definition's own
  // axes.
  enum class DetectionKind : int { Automatic, SemiAutomatic, Manual };

  misc::krAutoPointer<const krMachDef> machine;
  DetectionKind detectionKind = DetectionKind::Automatic;
  krstring id;
  std::vector<krstring> axisNames;    // X, Y, Z, then the rotations
  std::vector<double> initialValues;  // of the same axes
  bool isOnTable[3] = {};             // whether X, Y and Z move the workpiece, not the tool
  krMachDynamics dynamics;
  krstring toolName = L"tool", workpieceName = L"workpiece";
  std::map<krstring, krSpindle> spindles;  // by tool
  std::map<krstring, krMachDef::Matrix> transforms;
  std::optional<krORXParam> settings;
  kr5axControlDef outputFormats;
  // A third rotation that was folded into the others, and axes that the post-processor doesn't know, with the
  // values at which they stand.
  std::optional<std::pair<krstring, double>> fixedAxis;
  std::vector<std::pair<krstring, double>> additionalAxes;
};

}  // namespace post
