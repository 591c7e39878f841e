// Finds out from the kinematics of a machine what its post-processor needs to know.
//
// The post-processor's axes are either given by their names, or they are found: those that carry the tool or
// the workpiece.
#pragma once

#include "post/krgenericpostdef.h"
#include "post/krmachdef.h"
#include "post/krtransfmatrix.h"
#include "rigkitmachdef/krrigkitmachdef.h"

struct krXMLInputOptions {
  using krstring = misc::krstring;

  std::vector<krstring> axisNames{};  // X, Y, Z and up to three rotations; without any they are found
  cadcam::krTPoint3d<double> spindleDirection{};  // zero: the holder's transform says where the tool points
  krstring toolName{};                            // empty: the machine's own tool
  krstring workpieceName{};                       // or that of an object that carries it
  // Magazines that are mounted first, by the object that takes them.
  std::vector<std::pair<krstring, krstring>> magazineMounts{};
  // Axes that the post-processor doesn't know, and where they stand. The transforms take the place of those
  // in the kinematics. Both count for definitions of the newer layout only.
  std::vector<std::pair<krstring, double>> additionalAxes{};
  std::map<krstring, krTransfMatrix::Matrix> transforms{};
  bool validations = true;  // the post machine checks itself
  // Whether transforms that lie above an axis of the post-processor raise 5126.
  bool checkTransforms = true;
};

struct krXMLInput {
  misc::krAutoPointer<post::krMachDef> machine;
  std::vector<misc::krstring> axisNames;  // X, Y, Z, then the rotations from the workpiece to the tool
  std::vector<double> initialValues;      // of the same axes
  bool isReversed[3] = {};                // whether X, Y and Z move the workpiece
  misc::krstring toolName, workpieceName;
  krTransfMatrix transforms;

  // Raises krPostException for kinematics that no post-processor can handle.
  static krXMLInput Interpret(const rigkit::krRigkitMachDef& machine, const krXMLInputOptions& options);
};
