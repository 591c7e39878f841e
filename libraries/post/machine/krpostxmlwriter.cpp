/*
 * Turns post definitions into XML elements below one section of the machine's file. IsOlder
 * decides for each definition which of two layouts it gets, and that settles where mode and type
 * go, whether tool directions or transforms are written, and how much of an axis is spelled out.
 * The public Append remembers the layout that readers expect at that point and puts a version
 * element before a definition whenever it changes, so the order of the elements in the section
 * matters.
 */
#include "post/machine/krpostxmlwriter.h"

#include "post/machine/postxml.h"
#include "post/machine/settingsxml.h"

using namespace post::xml;

namespace {

using Modes = krGenericPostDef::DetectionMode;
using Machines = krGenericPostDef::MachineType;

// In the older layout the directions of the tools stand in the post definition, in the newer one they come
// from the transforms. A definition from an older file needs none: its tools point up then.
bool IsOlder(const krGenericPostDef& definition) {
  // A definition with both versions 0 and no spindles gets the newer layout. One with a
  // machineDataVersion above 0 and postDataVersion 0 stays in the older layout even without
  // spindles.
  const bool isFromFile = definition.machineDataVersion > 0;
  return !definition.spindles.empty() || (isFromFile && definition.postDataVersion == 0);
}

void SetNumber(TiXmlElement& element, const krstring& name, double value) {
  Set(element, name, misc::ToString(value, 8));
}

void WriteModeAndType(TiXmlElement& element, const krGenericPostDef& definition) {
  const bool isSet = definition.detectionMode != Modes::NotSet;
  // A mode that isn't set is written as AutodetectFull, so the attribute is always there; a
  // machine type that isn't set is left out instead.
  Set(element, L"detection_mode",
      GetWord(isSet ? definition.detectionMode : Modes::AutodetectFull, kDetectionModes));
  if (definition.machineType != Machines::NotSet) {
    Set(element, L"machine_type", GetWord(definition.machineType, kMachineTypes));
  }
}

void WriteDynamics(TiXmlElement& parent, const krGenericPostDef& definition) {
  if (!definition.dynamics) return;
  TiXmlElement& element = Append(parent, "machine_dynamics");
  Set(element, L"feed_rate", misc::ToString(definition.dynamics->feedRate, 2));
  Set(element, L"rapid_rate", misc::ToString(definition.dynamics->rapidRate, 2));
  Set(element, L"tool_change_time", misc::ToString(definition.dynamics->toolChangeTime, 2));
}

void WriteTransforms(TiXmlElement& parent, const krGenericPostDef& definition) {
  for (const auto& [id, matrix] : definition.transforms) {
    krstring text;
    for (const double value : matrix.values) {
      text += (text.IsEmpty() ? L"" : L",") + misc::ToString(value, 8);
    }
    TiXmlElement& element = Append(parent, "transform");
    Set(element, L"id", id);
    Set(element, L"initialvalue", text);
  }
}

TiXmlElement& AppendAxis(TiXmlElement& parent, const GenericAxis& axis) {
  TiXmlElement& element = Append(parent, "axis");
  Set(element, L"id", axis.name);
  Set(element, L"type", axis.type == GenericAxis::Type::Rotation ? L"rotation" : L"translation");
  Set(element, L"order", GetWord(axis.order, kOrders));
  return element;
}

// Directions of translations are those of the tool against the workpiece; the file has those of the axes.
void WriteWholeAxis(TiXmlElement& parent, const GenericAxis& axis) {
  const bool isRotation = axis.type == GenericAxis::Type::Rotation;
  // A table translation recorded as (0, 0, 1) is written as (0, 0, -1), because the table has to
  // go down for the tool to rise against the workpiece. Rotations keep their sign.
  const bool isReversed = !isRotation && axis.position == GenericAxis::Position::Table;
  TiXmlElement& element = AppendAxis(parent, axis);
  Set(element, L"pos", GetWord(axis.position, kPositions));
  SetPoint(element, kDirection, axis.direction * (isReversed ? -1.0 : 1.0));
  if (axis.hasLimits) {
    SetNumber(element, L"minvalue", axis.minimum);
    SetNumber(element, L"maxvalue", axis.maximum);
  }
  if (isRotation) SetPoint(element, kRotationPoint, axis.rotationPoint);
}

// Everything but the value of a fixed axis comes from the kinematics.
void WriteNamedAxis(TiXmlElement& parent, const GenericAxis& axis) {
  TiXmlElement& element = AppendAxis(parent, axis);
  // Equal limits mark a fixed axis: 30 to 30 gives the value 30, while -90 to 90 writes no value
  // and the limits are dropped.
  if (axis.hasLimits && misc::krAreEqual(axis.minimum, axis.maximum))
    SetNumber(element, L"value", axis.minimum);
}

void WriteAxes(TiXmlElement& parent, const krGenericPostDef& definition) {
  for (const GenericAxis& axis : definition.axes) {
    // In Manual mode the definition itself is the source of the axes, so they are written whole in
    // the newer layout too.
    if (IsOlder(definition) || definition.detectionMode == Modes::Manual) {
      WriteWholeAxis(parent, axis);
    } else {
      WriteNamedAxis(parent, axis);
    }
  }
}

void WriteSpindles(TiXmlElement& parent, const krGenericPostDef& definition) {
  for (const auto& [tool, spindle] : definition.spindles) {
    // Tools share the element name of the real axes; the type "spindle" tells them apart.
    TiXmlElement& element = Append(parent, "axis");
    Set(element, L"id", tool);
    Set(element, L"type", L"spindle");
    SetPoint(element, kDirection, spindle.direction);
    if (spindle.cuttingDirection) SetPoint(element, kCuttingDirection, *spindle.cuttingDirection);
  }
}

void WriteAdditionalAxes(TiXmlElement& parent, const krGenericPostDef& definition) {
  for (const auto& [name, value] : definition.additionalAxes) {
    TiXmlElement& element = Append(parent, "additional_axis");
    Set(element, L"id", name);
    SetNumber(element, L"value", value);
  }
}

void WriteUse(TiXmlElement& parent, const krGenericPostDef& definition) {
  if (definition.toolName.IsEmpty() && definition.workpiece.IsEmpty() && definition.workpieceName.IsEmpty())
    return;
  TiXmlElement& element = Append(parent, "use");
  Set(element, L"tool_name", definition.toolName);
  // Only one of the two workpiece attributes is written, and the workpiece wins when both are set.
  if (definition.workpiece.IsEmpty()) {
    Set(element, L"workpiece_name", definition.workpieceName);
  } else {
    Set(element, L"workpiece", definition.workpiece);
  }
}

void WriteDefinition(TiXmlElement& parent, const krGenericPostDef& definition) {
  TiXmlElement& element = Append(parent, "post_settings");
  Set(element, L"id", definition.id);
  // The older layout nests mode and type in a "post_data" element of the definition, the newer one
  // has them on "post_settings" itself.
  WriteModeAndType(IsOlder(definition) ? Append(element, "post_data") : element, definition);
  WriteDynamics(element, definition);
  // Readers take all of this in every mode.
  if (IsOlder(definition)) {
    WriteSpindles(element, definition);
  } else {
    WriteTransforms(element, definition);
  }
  WriteAxes(element, definition);
  if (!IsOlder(definition) && definition.detectionMode != Modes::Manual)
    WriteAdditionalAxes(element, definition);
  WriteUse(element, definition);
  // A direction of zero length counts as none.
  if (definition.dynamicDirection && *definition.dynamicDirection != Point()) {
    SetPoint(Append(element, "dynamic_direction"), kDirection, *definition.dynamicDirection);
  }
  if (definition.settings) WriteSettings(*definition.settings, definition, Append(element, "orxParam"));
}

}  // namespace

void krPostXMLWriter::Append(TiXmlElement& machineDefinition,
                             const std::vector<krGenericPostDef>& definitions) {
  if (definitions.empty()) return;
  // The qualified name is needed: inside this member a plain Append would find the member itself,
  // which hides the helper.
  TiXmlElement& section = post::xml::Append(machineDefinition, "post_definition");
  bool isOlder = true;  // what readers expect at first
  for (const krGenericPostDef& definition : definitions) {
    // The version element holds for the definitions behind it until the next one. Older, newer,
    // newer gives a single "1.0" before the second definition; a list of older ones gets none.
    if (IsOlder(definition) != isOlder) {
      isOlder = !isOlder;
      Set(post::xml::Append(section, "post_data"), L"version", isOlder ? L"0.0" : L"1.0");
    }
    WriteDefinition(section, definition);
  }
}
