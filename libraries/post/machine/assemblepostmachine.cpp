/*
 * Turns a generic definition, a list of axes with version numbers, into the machine that a
 * post-processor works with, and adapts machines that exist already. BuildManualPostMachine
 * collects the axes in a krMachDefData and has the machine created from it. MakeChainSawMachine
 * and FoldFixedThirdRotation go the other way first: they read a machine back into such data,
 * change it and build a machine of another kind, so callers must go on with the returned one.
 * ApplyTransforms instead changes the machine in place. The versions of the machine data and the
 * post data decide whether tools are placed by direction vectors or by matrices.
 */
#include "post/machine/assemblepostmachine.h"

#include "post/krpostexception.h"
#include "rigkitmachdef/krrigkitmachdefhelper.h"

namespace post {

namespace {

using misc::krstring;
using Kinds = krMachDef::NumbersOfAxes;
using Matrix = krMachDef::Matrix;
using MatrixPointer = krMachDef::MatrixPointer;
using Point = krMachDef::Point;

// Needed where the matrix is changed afterwards: a copied pointer would still refer to the matrix
// of the source machine. Null stays null.
MatrixPointer Copy(const MatrixPointer& matrix) {
  return matrix ? misc::MakeAutoPointer<Matrix>(*matrix) : nullptr;
}

// Empty both when the tool has no spindle entry and when its spindle has no cutting direction.
std::optional<Point> GetCuttingDirection(const krGenericPostDef& definition) {
  const auto spindle = definition.spindles.find(definition.toolName);
  return spindle == definition.spindles.end() ? std::nullopt : spindle->second.cuttingDirection;
}

// Gives 1 for two rotations in the head, 2 for one in the head and one in the table, and 3 for two
// in the table. Which of the two is on the table makes no difference.
int GetFiveAxisType(const krMachDef::RotationAxis& first, const krMachDef::RotationAxis& second) {
  return 1 + first.isOnTable + second.isOnTable;
}

// The order of an axis is its index among the axes of its type, so it must be 0 to 2. Two axes of
// one type with the same order would overwrite each other.
void AddAxis(const GenericAxis& axis, krMachDefData& data) {
  if (axis.type == GenericAxis::Type::Rotation) {
    data.rotationAxes[axis.order] = {axis.direction, axis.rotationPoint, axis.minimum, axis.maximum,
                                     axis.position == GenericAxis::Position::Table};
    return;
  }
  Point* const directions[] = {&data.translationX, &data.translationY, &data.translationZ};
  *directions[axis.order] = axis.direction;
  data.transAxisMinLimit[axis.order] = axis.minimum;
  data.transAxisMaxLimit[axis.order] = axis.maximum;
}

Kinds GetKind(const krGenericPostDef& definition, const krMachDefData& data) {
  // Three, four and five axes become 0, 1 and 2, so the enumeration has to keep that order and the
  // definition needs at least three axes.
  if (definition.axes.size() < 6) return static_cast<Kinds>(definition.axes.size() - 3);
  const bool isSaw = definition.postDataVersion > 0 || GetCuttingDirection(definition);
  // A third rotation that can't move gives the plain six-axis kind even if there is a cutting
  // direction.
  return isSaw && !data.rotationAxes[2].IsFixed() ? Kinds::SixContour : Kinds::Six;
}

// The data of a machine that exists.
krMachDefData GetData(const krMachDef& machine) {
  // Leaves the spindle and cutting directions, the five-axis type and the machine type at their
  // defaults; callers set what their new machine needs. The transforms are the given ones, not
  // those in use.
  krMachDefData data;
  data.units = machine.GetUnits();
  data.transAxisMinLimit = machine.GetTransAxisMinLimit();
  data.transAxisMaxLimit = machine.GetTransAxisMaxLimit();
  data.translationX = machine.GetTranslationX();
  data.translationY = machine.GetTranslationY();
  data.translationZ = machine.GetTranslationZ();
  std::copy(machine.GetRotationAxes().begin(), machine.GetRotationAxes().end(), data.rotationAxes);
  data.workpieceTransform = machine.GetWorkpieceTransform(true);
  data.holderTransform = machine.GetHolderTransform(true);
  return data;
}

using Setter = void (krMachDef::*)(const MatrixPointer&, bool);
using Getter = const MatrixPointer& (krMachDef::*)(bool) const;

// Where additional axes have moved the object, its transform in use stays.
void ApplyTransform(krMachDef& machine, Setter set, Getter get, const MatrixPointer& transform) {
  if (!transform) return;
  // Both are kept by value because the getters return references to what the setter is about to
  // change.
  const MatrixPointer given = (machine.*get)(true), current = (machine.*get)(false);
  // Compares the matrices and not the pointers: two equal matrices mean that the object hasn't
  // been moved. A transform in use without a given one counts as moved.
  const bool isMoved = current && (!given || *given != *current);
  (machine.*set)(transform, true);
  if (isMoved) (machine.*set)(current, false);
}

}  // namespace

bool HasToolTransforms(const krGenericPostDef& definition) {
  // Version 1.7 itself counts here, while ApplyTransforms takes the definition's transforms only
  // above it.
  return definition.machineDataVersion >= 1.7f && definition.postDataVersion > 0;
}

krMachDef::MachineDefinitionType GetMachineDefinitionType(const krGenericPostDef& definition) {
  if (definition.machineType == krGenericPostDef::MachineType::NotSet) throw krPostException(5116);
  // The two enumerations are the same list shifted by one, so a new machine type needs its
  // counterpart at the matching place. NotSet has none and is refused first.
  return static_cast<krMachDef::MachineDefinitionType>(static_cast<int>(definition.machineType) - 1);
}

MachinePointer BuildManualPostMachine(const krGenericPostDef& definition, bool validations) {
  definition.ValidateAxes();
  krMachDefData data;
  data.units = definition.GetUnits();
  if (!HasToolTransforms(definition)) data.spindleDir = definition.spindleDirection;
  // Has to run before the lines below and GetKind, which read the rotations that it fills in.
  for (const GenericAxis& axis : definition.axes) AddAxis(axis, data);
  data.fourAxisPosition = data.rotationAxes[0].isOnTable;
  data.fiveAxisType = GetFiveAxisType(data.rotationAxes[0], data.rotationAxes[1]);
  data.cuttingDirection = GetCuttingDirection(definition).value_or(Point());
  data.machineDefinitionType = GetMachineDefinitionType(definition);
  data.validations = validations;
  const MachinePointer machine = krMachDefUtils::CreateMachDef(GetKind(definition, data), data);
  if (definition.dynamicDirection) {
    machine->SetArrowDirection(misc::MakeAutoPointer<Point>(*definition.dynamicDirection));
  }
  return machine;
}

// Returns the same machine, not a copy, if it isn't of the plain six-axis kind or if old post data
// have no cutting direction.
MachinePointer MakeChainSawMachine(const MachinePointer& machine, const krGenericPostDef& definition) {
  if (machine->GetNumberOfAxes() != Kinds::Six) return machine;
  krMachDefData data = GetData(*machine);
  data.machineDefinitionType = krMachDef::MachineDefinitionType::Contour;
  // Older post data describe the saw by two vectors; for newer ones the holder transform copied by
  // GetData is what places it.
  if (definition.postDataVersion <= 0) {
    const std::optional<Point> cuttingDirection = GetCuttingDirection(definition);
    if (!cuttingDirection) return machine;
    data.cuttingDirection = *cuttingDirection;
    data.spindleDir = machine->GetSpindleDir();
  }
  // Takes the sixth axis of the list for the third rotation and gives the saw the limits from the
  // definition instead of the machine's.
  if (definition.axes.size() == 6) {
    data.rotationAxes[2].min = definition.axes[5].minimum;
    data.rotationAxes[2].max = definition.axes[5].maximum;
  }
  const auto saw = misc::MakeAutoPointer<kr6axCSMachDef>(data);
  // Additional axes may have moved the objects.
  saw->SetHolderTransform(machine->GetHolderTransform(false), false);
  saw->SetWorkpieceTransform(machine->GetWorkpieceTransform(false), false);
  return saw;
}

void ApplyTransforms(krMachDef& machine, const krPostDefinition& target, const krTransfMatrix& transforms,
                     const krGenericPostDef& definition) {
  const struct {
    const krstring& name;
    const krTransfMatrix::Transforms &single, &chains;
    Setter set;
    Getter get;
  } objects[] = {{target.toolName, transforms.tools, transforms.toolChains, &krMachDef::SetHolderTransform,
                  &krMachDef::GetHolderTransform},
                 {target.workpieceName, transforms.workpieces, transforms.workpieceChains,
                  &krMachDef::SetWorkpieceTransform, &krMachDef::GetWorkpieceTransform}};
  // Kept as float and compared with float constants: as a float 1.7 is slightly more than the
  // double 1.7, and 1.8 slightly less, so double constants would put these versions on the wrong
  // side.
  const float version = definition.machineDataVersion;
  const bool isGiven = version > 1.7f && definition.postDataVersion > 0;
  // Looks for each object's transform from the most specific source down. Machine data 1.6 use the
  // single transform. Machine data 1.8 with post data version 0 use the chain. With a later post
  // data version the definition's own transform comes first, then the chain, but in manual mode
  // there is no fallback. If nothing is found, the machine keeps what it has.
  for (const auto& [name, single, chains, set, get] : objects) {
    MatrixPointer transform = isGiven ? krTransfMatrix::Find(target.transforms, name) : nullptr;
    const bool isManual = target.detectionKind == krPostDefinition::DetectionKind::Manual;
    if (!transform && version > 1.7f && !(isGiven && isManual)) {
      transform = krTransfMatrix::Find(chains, name);
    }
    if (!transform && version < 1.8f && !isGiven) transform = krTransfMatrix::Find(single, name);
    ApplyTransform(machine, set, get, transform);
  }
}

// Builds a five-axis machine that stands as the six-axis one does with its third rotation at its
// fixed angle. The target must have six axis names and loses the sixth, so this can't be run twice
// on it.
MachinePointer FoldFixedThirdRotation(krMachDef& machine, krPostDefinition& target,
                                      const krTransfMatrix& transforms,
                                      const rigkit::krRigkitMachDef& kinematics) {
  const kr6axMachDef& six = krMachDefUtils::Check6axMachDef(machine);
  const krMachDef::RotationAxis& third = six.GetRotationAxes()[2];
  const double angle = six.GetThirdAngle();
  krMachDefData data = GetData(six);
  data.spindleDir = six.GetSpindleDir();
  data.fiveAxisType = GetFiveAxisType(data.rotationAxes[0], data.rotationAxes[1]);
  // Either way the data get matrices of their own, since the code below changes them in place and
  // the six-axis machine must stay as it is.
  if (target.additionalAxes.empty()) {
    data.holderTransform = krTransfMatrix::Find(transforms.toolChains, target.toolName);
    data.workpieceTransform = krTransfMatrix::Find(transforms.workpieceChains, target.workpieceName);
  } else {  // they may have moved the objects
    data.holderTransform = Copy(six.GetHolderTransform(false));
    data.workpieceTransform = Copy(six.GetWorkpieceTransform(false));
  }
  // At an angle of about zero the turn would change nothing.
  if (std::abs(angle) > 1e-12) {
    const Point axis = third.direction.Normalized();
    Matrix turn, turnAroundAxis;
    turn.SetRotationAroundAxis(axis, angle);
    // Positions turn around the line through the third axis's point; directions have no position
    // and use the plain turn.
    turnAroundAxis.SetRotationAroundAxis(axis, third.point, angle);
    for (size_t i = 0; i < 2; ++i) {
      const auto& objects = kinematics.GetObjectMap();
      // Names start with X, Y and Z, so rotation i has the name i + 3. One that fails this test
      // keeps its point and direction.
      if (!rigkit::krRigkitMachDefHelper::IsInSubtree(objects, target.axisNames[5],
                                                      target.axisNames[i + 3])) {
        continue;
      }
      data.rotationAxes[i].point.Transform(turnAroundAxis);
      data.rotationAxes[i].direction.Transform(turn, true);
    }
    // A third rotation in the head turns the spindle and the holder's position in column 3; one in
    // the table turns the workpiece instead.
    if (!third.isOnTable) {
      data.spindleDir.Transform(turn, true);
      if (data.holderTransform) {
        data.holderTransform->SetColumn(3, data.holderTransform->GetColumn(3).Transform(turnAroundAxis));
      }
    } else if (data.workpieceTransform) {
      *data.workpieceTransform = *data.workpieceTransform * turn;
    }
  }
  data.spindleDir.Normalize();
  // The first rotation of a head is measured from the second.
  if (data.fiveAxisType == 1) data.rotationAxes[0].point -= data.rotationAxes[1].point;
  // The name must be saved before the list is cut to X, Y, Z and two rotations.
  target.fixedAxis.emplace(target.axisNames[5], angle);
  target.axisNames.resize(5);
  // Without the check, a shorter list would be filled up with zeros as if they had been given.
  if (target.initialValues.size() > 5) target.initialValues.resize(5);
  return misc::MakeAutoPointer<kr5axMachDef>(data);
}

}  // namespace post
