// The fixed transforms of a machine's kinematics, by the name of the tool or workpiece that they place.
#pragma once

#include <map>

#include "mathdef/krmatrix.h"
#include "misc/krautopointer.h"
#include "misc/krstring.h"

struct krTransfMatrix {
  using Matrix = cadcam::krMatrix<double, 4, 4>;
  using Transforms = std::map<misc::krstring, Matrix>;

  // Of the last transform above the object, if it lies below the last axis.
  Transforms workpieces, tools;
  // Of all transforms between the last axis and the object together. Machines have them from version 1.8 on.
  // Additional axes don't count: they stand still.
  Transforms workpieceChains, toolChains;

  // A copy; null for an object that has none.
  static misc::krAutoPointer<Matrix> Find(const Transforms& transforms, const misc::krstring& object) {
    const auto found = transforms.find(object);
    return found == transforms.end() ? nullptr : misc::MakeAutoPointer<Matrix>(found->second);
  }
};
