// Steps from what the file of a machine says to the machine of its post-processor.
#pragma once

#include "post/krpostdefinition.h"
#include "post/krtransfmatrix.h"
#include "rigkitmachdef/krrigkitmachdef.h"

namespace post {

using MachinePointer = misc::krAutoPointer<krMachDef>;

// Whether tools get their directions from transforms, and not from the spindle map.
bool HasToolTransforms(const krGenericPostDef& definition);
// Raises 5116 for a definition without machine type.
krMachDef::MachineDefinitionType GetMachineDefinitionType(const krGenericPostDef& definition);

// The machine that the definition's own axes make.
MachinePointer BuildManualPostMachine(const krGenericPostDef& definition, bool validations);
// A contour machine is a chain saw. Without a cutting direction, where the file gives them, it stays as it
// is.
MachinePointer MakeChainSawMachine(const MachinePointer& machine, const krGenericPostDef& definition);

// Places the holder and the workpiece that are in use, as the definition says or else as the kinematics do.
void ApplyTransforms(krMachDef& machine, const krPostDefinition& target, const krTransfMatrix& transforms,
                     const krGenericPostDef& definition);

// The machine of five axes that one of six with a fixed third rotation is. The target loses the sixth axis.
MachinePointer FoldFixedThirdRotation(krMachDef& machine, krPostDefinition& target,
                                      const krTransfMatrix& transforms,
                                      const rigkit::krRigkitMachDef& kinematics);

}  // namespace post
