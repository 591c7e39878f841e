/*
 * Turns the post definitions of a machine into krPostDefinition objects. The constructor of
 * krPostDefinitionInput runs one DefinitionReader for each id it reads, and that reader fills one
 * result from its own copy of the source definition. Read goes one of three ways, automatic,
 * semi-automatic or manual, which differ in how much comes from interpreting the kinematics and
 * how much from the definition. Each way sets names and flags first and calls Complete last, which
 * stores a clone of the machine.
 */
#include "post/machine/krpostdefinitioninput.h"

#include <algorithm>

#include "post/krpostexception.h"
#include "post/machine/assemblepostmachine.h"
#include "post/machine/krxmlinput.h"

using misc::krstring;
using post::krMachDef;
using post::krPostDefinition;
using post::krPostException;
using rigkit::krRigkitMachDef;

namespace {

using Options = krPostDefinitionInputOptions;
using Modes = krGenericPostDef::DetectionMode;
using Detections = krPostDefinition::DetectionKind;
using Machines = krGenericPostDef::MachineType;
using Point = krMachDef::Point;

// Gives back one of its arguments by reference, so the result has to be copied before a temporary
// argument dies.
const krstring& FirstOf(const krstring& a, const krstring& b) {
  return a.IsEmpty() ? b : a;
}

// Without post definitions an empty one counts.
krGenericPostDef FindDefinition(const krRigkitMachDef& machine, const krstring& id) {
  const std::vector<krGenericPostDef>& all = machine.GetPostDefinitions();
  // An empty id first finds a definition whose own id is empty. With the ids A and empty, an empty
  // request gives the second, not the first.
  const auto found = std::find_if(all.begin(), all.end(), [&](const auto& d) { return d.id == id; });
  if (found != all.end()) return *found;
  // An id that was asked for has to exist, even if the machine has no definitions.
  if (!id.IsEmpty()) throw krPostException(5071);
  return all.empty() ? krGenericPostDef() : all.front();
}

// Reads one definition.
class DefinitionReader {
 public:
  DefinitionReader(const krRigkitMachDef& machine, const Options& options, const krstring& id,
                   const krstring& tool, const krstring& workpiece);
  krPostDefinition Read();

 private:
  krXMLInputOptions MakeOptions(const krstring& workpieceName) const;
  void Take(const krXMLInput& kinematics);
  void ReadAutomatic(const krXMLInputOptions& options);
  void ReadSemiAutomatic();
  void ReadManual();
  void SetMachineType(krMachDef& machine) const;
  void Complete(krMachDef& machine);

  // References, not copies: machine, options and both names have to outlive the reader.
  const krRigkitMachDef& machine_;
  const Options& options_;
  const krstring &tool_, &workpiece_;
  krGenericPostDef source_;
  krPostDefinition result_;
};

DefinitionReader::DefinitionReader(const krRigkitMachDef& machine, const Options& options, const krstring& id,
                                   const krstring& tool, const krstring& workpiece)
    : machine_(machine),
      options_(options),
      tool_(tool),
      workpiece_(workpiece),
      source_(FindDefinition(machine, id)) {
  // The id as asked for: where an empty one led to the first definition, the result's id stays
  // empty.
  result_.id = id;
  // Replaces the whole list, and does so before the result and MakeOptions take it from source_.
  if (const auto axes = options.additionalAxes.find(id); axes != options.additionalAxes.end()) {
    source_.additionalAxes = axes->second;
  }
  result_.additionalAxes = source_.additionalAxes;
  result_.outputFormats = source_.outputFormats;
  result_.transforms = source_.transforms;
  result_.settings = source_.settings;
  if (options.interpretOnly) return;
  if (source_.dynamics) result_.dynamics = *source_.dynamics;
  if (tool.IsEmpty()) return;
  source_.toolName = tool;
  // The direction has to follow the tool that was put in. A tool without an entry keeps the
  // direction that the definition had.
  const auto spindle = source_.spindles.find(tool);
  if (spindle != source_.spindles.end()) source_.spindleDirection = spindle->second.direction;
}

krXMLInputOptions DefinitionReader::MakeOptions(const krstring& workpieceName) const {
  krXMLInputOptions options;
  if (post::HasToolTransforms(source_)) {
    options.toolName = source_.toolName;
  } else {
    options.spindleDirection = source_.spindleDirection;
  }
  options.workpieceName = workpieceName;
  options.magazineMounts = options_.magazineMounts;
  options.validations = options_.validations;
  options.checkTransforms = options_.checkTransforms;
  // Transforms go along only together with additional axes. If a newer definition has transforms
  // alone, both options keep their defaults.
  if (source_.postDataVersion > 0 && !source_.additionalAxes.empty()) {
    options.additionalAxes = source_.additionalAxes;
    options.transforms = source_.transforms;
  }
  return options;
}

void DefinitionReader::Take(const krXMLInput& kinematics) {
  // Overwrites the flags of all axes, so corrections to single ones, as in ReadManual, have to
  // come later.
  std::copy(std::begin(kinematics.isReversed), std::end(kinematics.isReversed), result_.isOnTable);
  result_.initialValues = kinematics.initialValues;
}

// The handler belongs to the whole function, so it covers Complete, too. Codes 5038 and 5040 come
// out as 5120 with the first exception passed along; others go on unchanged.
void DefinitionReader::ReadAutomatic(const krXMLInputOptions& options) try {
  const krXMLInput kinematics = krXMLInput::Interpret(machine_, options);
  result_.detectionKind = Detections::Automatic;
  result_.axisNames = kinematics.axisNames;
  result_.toolName = FirstOf(tool_, kinematics.toolName);
  result_.workpieceName = FirstOf(workpiece_, kinematics.workpieceName);
  Take(kinematics);
  Complete(*kinematics.machine);
} catch (const krPostException& exception) {
  const unsigned int code = exception.GetErrorCode();
  if (code != 5038 && code != 5040) throw;
  throw krPostException(5120, &exception);
}

void DefinitionReader::SetMachineType(krMachDef& machine) const {
  machine.SetMachineDefinitionType(post::GetMachineDefinitionType(source_));
}

// The kinematics give the machine, and the definition names its axes and adjusts it. The machine
// type is set after a chain saw may have replaced the machine, and folding comes after
// ApplyTransforms, as it changes machine and result_ together.
void DefinitionReader::ReadSemiAutomatic() {
  krXMLInputOptions options = MakeOptions(source_.workpiece);
  options.axisNames = source_.axisNames;
  const krXMLInput kinematics = krXMLInput::Interpret(machine_, options);
  post::MachinePointer machine = kinematics.machine;
  if (source_.machineType == Machines::Contour) {
    machine = post::MakeChainSawMachine(machine, source_);
  } else if (machine->GetNumberOfAxes() == krMachDef::NumbersOfAxes::Six) {
    const auto isThird = [](const GenericAxis& axis) {
      return axis.type == GenericAxis::Type::Rotation && axis.order == 2;
    };
    const auto third = std::find_if(source_.axes.begin(), source_.axes.end(), isThird);
    // The fixed angle is the lower limit of the rotation with order 2: limits of 30 and 30 give
    // 30. Without such an axis it is 0.
    post::krMachDefUtils::Check6axMachDef(*machine).SetThirdAngle(
        third == source_.axes.end() ? 0 : third->minimum);
  }
  if (source_.postDataVersion < 1) machine->SetSpindleDirection(source_.spindleDirection);
  SetMachineType(*machine);
  result_.detectionKind = Detections::SemiAutomatic;
  result_.axisNames = kinematics.axisNames;
  result_.spindles = source_.spindles;
  result_.toolName = FirstOf(tool_, source_.toolName);
  // The caller's name wins. Next comes the definition's workpieceName if its workpiece is empty,
  // and otherwise the name that interpreting gave.
  result_.workpieceName =
      FirstOf(workpiece_, source_.workpiece.IsEmpty() ? source_.workpieceName : kinematics.workpieceName);
  Take(kinematics);
  post::ApplyTransforms(*machine, result_, kinematics.transforms, source_);
  const bool isSix = machine->GetNumberOfAxes() == krMachDef::NumbersOfAxes::Six;
  if (options_.checkSixAxes && isSix && source_.machineDataVersion >= 1.8f) {
    machine = post::FoldFixedThirdRotation(*machine, result_, kinematics.transforms, machine_);
  }
  Complete(*machine);
}

// The machine comes from the definition's own axes. The kinematics add only initial values, table
// flags, a workpiece name and transforms, so it is no error if they can't be interpreted.
void DefinitionReader::ReadManual() {
  const post::MachinePointer machine = post::BuildManualPostMachine(source_, options_.validations);
  result_.detectionKind = Detections::Manual;
  result_.axisNames = source_.axisNames;
  result_.spindles = source_.spindles;
  result_.toolName = FirstOf(tool_, source_.toolName);
  // Keeps its defaults if the version is 0 or Interpret throws, as the assignment doesn't happen
  // then.
  krXMLInput kinematics;
  if (source_.machineDataVersion != 0) {
    krXMLInputOptions options = MakeOptions(FirstOf(workpiece_, source_.workpiece));
    options.axisNames = source_.axisNames;
    options.validations = options.checkTransforms = false;
    try {
      kinematics = krXMLInput::Interpret(machine_, options);
    } catch (const krPostException&) {
      // The definition says all that matters.
    }
  }
  Take(kinematics);
  // For translations the definition has the last word on what is on the table. Rotations keep the
  // flag that Take copied.
  for (const GenericAxis& axis : source_.axes) {
    if (axis.type == GenericAxis::Type::Translation) {
      result_.isOnTable[axis.order] = axis.position == GenericAxis::Position::Table;
    }
  }
  result_.workpieceName = FirstOf(kinematics.workpieceName, workpiece_);
  if (workpiece_.IsEmpty() && source_.workpiece.IsEmpty()) result_.workpieceName = source_.workpieceName;
  post::ApplyTransforms(*machine, result_, kinematics.transforms, source_);
  Complete(*machine);
}

// Needs the final tool name as key for the spindle and the final machine to clone: later changes
// to machine wouldn't reach the result.
void DefinitionReader::Complete(krMachDef& machine) {
  if (machine.IsSpindleDefinedAsVector() && result_.spindles.empty()) {
    result_.spindles[result_.toolName] = {machine.GetSpindleDir(), {}};
  }
  machine.SetNames(source_.machineName, result_.id);
  result_.machine = machine.Clone();
}

krPostDefinition DefinitionReader::Read() {
  if (options_.interpretOnly) {
    krXMLInputOptions options = MakeOptions({});
    options.toolName = {};
    // Versions up to 1.4 get the Z direction: 1.2 gives (0, 0, 1), 1.5 a default Point.
    options.spindleDirection = source_.machineDataVersion > 1.4f ? Point() : Point(0, 0, 1);
    ReadAutomatic(options);
    return result_;
  }
  // Comes before any interpreting. A sixth axis from 30 to 30 passes, one from 0 to 90 raises
  // 5125.
  if (options_.checkSixAxes && source_.axes.size() == 6 && source_.machineType == Machines::Mill &&
      source_.axes[5].minimum != source_.axes[5].maximum) {
    throw krPostException(5125);
  }
  switch (source_.detectionMode) {
    case Modes::AutodetectSemiautomatic:
      ReadSemiAutomatic();
      break;
    case Modes::Manual:
      ReadManual();
      break;
    default:
      ReadAutomatic(MakeOptions(source_.workpiece));
  }
  return result_;
}

}  // namespace

krPostDefinitionInput::krPostDefinitionInput(const krRigkitMachDef& machine, const Options& options)
    : id_(options.id) {
  const auto read = [&](const krstring& id, const krstring& tool, const krstring& workpiece) {
    const auto isSame = [&](const krPostDefinition& other) { return other.id == id; };
    // Ids have to be unique, as GetCurrent looks definitions up by them.
    if (std::any_of(definitions_.begin(), definitions_.end(), isSame)) throw krPostException(5112);
    definitions_.push_back(DefinitionReader(machine, options, id, tool, workpiece).Read());
  };
  const std::vector<krGenericPostDef>& all = machine.GetPostDefinitions();
  if (!options.readAll) {
    read(options.id, options.toolName, options.workpieceName);
    return;
  }
  // With an empty id and no definitions the reader works on an empty definition, which gives the
  // one entry. The loop below then has nothing to do.
  if (all.empty()) {
    if (options.additionalAxes.size() > 1) throw krPostException(5138);
    read({}, {}, {});
  }
  for (const krGenericPostDef& definition : all) {
    // The caller's tool and workpiece go only to the definition with the id asked for. The others
    // get empty names, which leave their own in force.
    const bool isAskedFor = !options.id.IsEmpty() && definition.id == options.id;
    read(definition.id, isAskedFor ? options.toolName : krstring(),
         isAskedFor ? options.workpieceName : krstring());
  }
}

const krPostDefinition* krPostDefinitionInput::GetCurrent() const {
  // There is a first one, as the constructor adds at least one definition or throws.
  if (id_.IsEmpty()) return &definitions_.front();
  const auto found = std::find_if(definitions_.begin(), definitions_.end(),
                                  [&](const krPostDefinition& definition) { return definition.id == id_; });
  return found == definitions_.end() ? nullptr : &*found;
}
