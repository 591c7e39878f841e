/*
 * Reads the post definitions in the XML of a machine file into krGenericPostDef objects.
 * ReadMachine collects what stands before the post_settings elements in a common definition, and
 * each post_settings starts from a copy of it. Child elements go by name to the functions in two
 * tables, in the order of the document. That order matters, since version, units, detection mode
 * and tool name decide how later elements are read. Complete then derives axis names, spindle
 * direction and machine type and checks the whole.
 */
#include "post/machine/krpostxmlreader.h"

#include <algorithm>

#include "misc/files/krfileutils.h"
#include "misc/krstringtokenizer.h"
#include "misc/streams/krxmlfile.h"
#include "post/krpostexception.h"
#include "post/machine/postxml.h"
#include "post/machine/settingsxml.h"
#include "rigkitmachdef/krimachinestream.h"

using namespace post::xml;
using post::krPostException;

namespace {

using Modes = krGenericPostDef::DetectionMode;
using Machines = krGenericPostDef::MachineType;
using Types = GenericAxis::Type;
using Positions = GenericAxis::Position;

// The mode is required, the type is not: an empty one leaves machineType as it was, and Complete
// guesses it from the axes if it is still not set. The older layout has both on post_data, the
// newer one on each post_settings.
void ReadModeAndType(const TiXmlElement& element, krGenericPostDef& definition) {
  if (!FindWord(Get(element, L"detection_mode"), kDetectionModes, definition.detectionMode)) {
    throw krPostException(5062);
  }
  const krstring type = Get(element, L"machine_type");
  if (Is(type, L"chain_saw")) {
    definition.machineType = Machines::Contour;
  } else if (!type.IsEmpty() && !FindWord(type, kMachineTypes, definition.machineType)) {
    throw krPostException(5116);
  }
}

void ReadMachineData(const TiXmlElement& element, krGenericPostDef& definition) {
  definition.machineName = Get(element, L"name");
  const krstring version = Get(element, L"version"), units = Get(element, L"units");
  // A missing version counts as 1, which IsTooOld then takes as too old for post definitions.
  definition.machineDataVersion = version.IsEmpty() ? 1 : ToNumber(L"version", version);
  if (definition.machineDataVersion < 1.5f) return;  // there are no units for post definitions then
  if (units.IsEmpty()) throw krPostException(5060);
  const bool isInch = Is(units, L"inch");
  if (!isInch && !Is(units, L"metric")) throw krPostException(5061);
  definition.ChangeUnits(isInch ? measures::krUnitsFactory::Inch : measures::krUnitsFactory::Metric, true);
}

void ReadPostData(const TiXmlElement& element, krGenericPostDef& definition) {
  const krstring version = Get(element, L"version");
  // Without a version this is the older layout, and the mode stands right here. With one,
  // ReadDefinition gets the mode from each post_settings instead.
  if (version.IsEmpty()) return ReadModeAndType(element, definition);
  definition.postDataVersion = ToNumber(L"version", version);
}

// Rates that aren't given count as 0. The units are taken from the definition at this moment, so
// machine_data has to come first.
void ReadDynamics(const TiXmlElement& element, krGenericPostDef& definition) {
  const auto read = [&](const wchar_t* name) {
    const krstring text = Get(element, name);
    return text.IsEmpty() ? 0 : ToNumber<double>(name, text);
  };
  definition.dynamics.emplace(definition.GetUnits(), read(L"feed_rate"), read(L"rapid_rate"),
                              read(L"tool_change_time"));
}

// In the newer layout tools get their directions from transforms, and only manual definitions say all about
// their axes.
bool IsNewer(const krGenericPostDef& definition) {
  return definition.postDataVersion > 0;
}
bool HasWholeAxes(const krGenericPostDef& definition) {
  return !IsNewer(definition) || definition.detectionMode == Modes::Manual;
}

void ReadSpindle(const TiXmlElement& element, krGenericPostDef& definition) {
  if (IsNewer(definition)) throw krPostException(5133);
  post::krSpindle spindle{GetPoint<double>(element, kDirection), {}};
  // Stays unset if the file doesn't give it. GuessMachineType tells a chain saw from a mill by
  // that.
  if (HasPoint(element, kCuttingDirection))
    spindle.cuttingDirection = GetPoint<double>(element, kCuttingDirection);
  // A later spindle with the same id replaces the earlier one, also one that came with the common
  // definition.
  definition.spindles.insert_or_assign(Get(element, L"id"), spindle);
}

// A rotation that doesn't move may leave out its order: it comes behind the last one before it.
int ReadOrder(const TiXmlElement& element, const GenericAxis& axis, const krGenericPostDef& definition) {
  int order = 0;
  if (FindWord(Get(element, L"order"), kOrders, order)) return order;
  // Compares the limits, so ReadAxis has to fill them before it calls this.
  if (axis.minimum != axis.maximum) throw krPostException(5063);
  // After rotations of order 0 and 1 the new one gets 2. Any earlier rotation of order 2 raises
  // 5063, even if it isn't the last, as the check is made for each.
  for (const GenericAxis& other : definition.axes) {
    if (other.type != Types::Rotation) continue;
    order = other.order + 1;
    if (order > 2) throw krPostException(5063);
  }
  return order;
}

void ReadWholeAxis(const TiXmlElement& element, GenericAxis& axis) {
  axis.direction = GetPoint<double>(element, kDirection);
  const krstring minimum = Get(element, L"minvalue"), maximum = Get(element, L"maxvalue");
  // One limit is enough to make the axis a limited one.
  axis.hasLimits = !minimum.IsEmpty() || !maximum.IsEmpty();
  if (axis.hasLimits) {
    axis.minimum = ToLimit<double>(L"minvalue", minimum);
    axis.maximum = ToLimit<double>(L"maxvalue", maximum);
  }
  const bool isRotation = axis.type == Types::Rotation;
  // Only a rotation with equal limits may leave out its position, and then keeps the default one.
  // The limits have to be read before this.
  if (!FindWord(Get(element, L"pos"), kPositions, axis.position) &&
      !(isRotation && axis.minimum == axis.maximum)) {
    throw krPostException(5064);
  }
  if (isRotation) {
    axis.rotationPoint = GetPoint<double>(element, kRotationPoint);
  } else if (axis.position == Positions::Table) {
    // Moving the table one way is moving the tool the other way against the workpiece: (1, 0, 0)
    // on the table becomes (-1, 0, 0). Rotations keep their direction as written.
    axis.direction = -axis.direction;
  }
}

void ReadAxis(const TiXmlElement& element, krGenericPostDef& definition) {
  const krstring type = Get(element, L"type"), value = Get(element, L"value");
  if (Is(type, L"spindle")) return ReadSpindle(element, definition);
  GenericAxis axis;
  axis.name = Get(element, L"id");
  // Whatever isn't a rotation, or a spindle above, counts as a translation.
  axis.type = Is(type, L"rotation") ? Types::Rotation : Types::Translation;
  if (HasWholeAxes(definition)) {
    ReadWholeAxis(element, axis);
  } else {
    // Here a single value fixes the axis: 30 gives a minimum and a maximum of 30. Without a value
    // it has no limits.
    axis.hasLimits = !value.IsEmpty();
    if (axis.hasLimits) axis.minimum = axis.maximum = ToNumber<double>(L"value", value);
  }
  axis.order = ReadOrder(element, axis, definition);
  // Machines that are detected automatically have at most five axes, but for chain saws.
  const bool isSuperfluous = !HasWholeAxes(definition) && definition.axes.size() == 5 &&
                             definition.detectionMode != Modes::AutodetectSemiautomatic &&
                             definition.machineType != Machines::Contour;
  // The sixth axis is dropped only after its order was read, so a wrong order still raises 5063.
  if (!isSuperfluous) definition.axes.push_back(axis);
}

void ReadUse(const TiXmlElement& element, krGenericPostDef& definition) {
  definition.toolName = Get(element, L"tool_name");
  definition.workpieceName = Get(element, L"workpiece_name");
  // Read only if there is no workpiece_name, which goes first.
  if (definition.workpieceName.IsEmpty()) definition.workpiece = Get(element, L"workpiece");
}

void ReadDynamicDirection(const TiXmlElement& element, krGenericPostDef& definition) {
  const Point direction = GetPoint<double>(element, kDirection);
  // A direction equal to a default Point counts as not given, so one from the common definition
  // stays.
  if (direction != Point()) definition.dynamicDirection = direction;
}

void ReadSawDirection(const TiXmlElement& element, krGenericPostDef& definition) {
  if (IsNewer(definition)) throw krPostException(5133);
  const Point direction = GetPoint<double>(element, kDirection);
  // Works on the spindle of the tool in use, so the use element and that spindle have to come
  // before this one. Without that spindle the element has no effect.
  const auto spindle = definition.spindles.find(definition.toolName);
  if (direction != Point() && spindle != definition.spindles.end()) {
    spindle->second.cuttingDirection = direction;
  }
}

// A text without sixteen numbers gives a matrix that is singular.
void ReadTransform(const TiXmlElement& element, krGenericPostDef& definition) {
  // The older layout states directions with its spindles, so transforms are passed over there
  // without an error.
  if (!IsNewer(definition)) return;
  misc::krStringTokenizer tokens(L",", L"\"", true);
  tokens.Tokenize(Get(element, L"initialvalue"));
  Matrix matrix;
  if (tokens.GetTokenCount() == 16) {
    for (size_t i = 0; i < 16; ++i) matrix.values[i] = ToNumber<double>(L"initialvalue", tokens.GetToken(i));
  } else {
    matrix(0, 0) = 0;
  }
  definition.transforms.insert_or_assign(Get(element, L"id"), matrix);
}

void ReadAdditionalAxis(const TiXmlElement& element, krGenericPostDef& definition) {
  const krstring name = Get(element, L"id");
  // Leaves only the newer layout with a mode that is set and isn't manual.
  if (HasWholeAxes(definition) || definition.detectionMode == Modes::NotSet || name.IsEmpty()) return;
  const double value = GetNumber<double>(element, L"value");
  const auto isSame = [&](const auto& axis) { return axis.first == name; };
  auto& axes = definition.additionalAxes;
  // The first value for a name stays, unlike spindles and transforms, where the last one does.
  if (std::none_of(axes.begin(), axes.end(), isSame)) axes.emplace_back(name, value);
}

// One row of a table: an element's name and the function that reads it. To support another
// element, add a function of this signature and a row.
struct Element {
  const wchar_t* name;
  void (*read)(const TiXmlElement&, krGenericPostDef&);
};
// Those of the machine's own part of the file, too; axes and transforms mean something else there.
constexpr Element kCommonElements[] = {
    {L"machine_data", ReadMachineData}, {L"post_data", ReadPostData}, {L"machine_dynamics", ReadDynamics}};
constexpr Element kPostElements[] = {
    {L"axis", ReadAxis},
    {L"use", ReadUse},
    {L"dynamic_direction", ReadDynamicDirection},
    {L"saw_direction", ReadSawDirection},
    {L"transform", ReadTransform},
    {L"additional_axis", ReadAdditionalAxis},
};

// A name that isn't in the table is passed over without an error. The loop goes on after a match,
// so a name should stand only once in each table.
void ReadElement(std::span<const Element> elements, const TiXmlElement& element,
                 krGenericPostDef& definition) {
  const krstring name = element.Value();
  for (const auto& [word, read] : elements) {
    if (Is(name, word)) At(element, [&] { read(element, definition); });
  }
}

// X, Y and Z, then the rotations.
std::vector<krstring> GetAxisNames(const krGenericPostDef& definition) {
  // Each name goes to the place of its order, so the order of axes in the file doesn't matter. Of
  // two axes with the same type and order the later one counts.
  krstring translations[3], rotations[3];
  for (const GenericAxis& axis : definition.axes) {
    (axis.type == Types::Rotation ? rotations : translations)[axis.order] = axis.name;
  }
  std::vector<krstring> names(translations, translations + 3);
  // All three translations are required. The rotations are not.
  if (std::any_of(names.begin(), names.end(), [](const krstring& name) { return name.IsEmpty(); })) {
    throw krPostException(5070);
  }
  for (const krstring& name : rotations) {
    // Gaps close up: rotations C of order 0 and B of order 2 give X, Y, Z, C, B. Without a named
    // rotation of order 0 none is added.
    if (!rotations[0].IsEmpty() && !name.IsEmpty()) names.push_back(name);
  }
  return names;
}

// Goes by the number of axes. With five, a fixed fourth or fifth makes it a lathe, so a fifth
// fixed at 0 gives Turn. With six, a cutting direction of the spindle gives Contour. Other numbers
// than three to six leave it not set, which Complete turns into 5116.
Machines GuessMachineType(const krGenericPostDef& definition, const post::krSpindle* spindle) {
  const std::vector<GenericAxis>& axes = definition.axes;
  switch (axes.size()) {
    case 3:
    case 4:
      return Machines::Mill;
    case 5:
      return axes[3].IsFixed() || axes[4].IsFixed() ? Machines::Turn : Machines::Mill;
    case 6:
      return spindle && spindle->cuttingDirection ? Machines::Contour : Machines::Mill;
    default:
      return Machines::NotSet;
  }
}

// What follows from the definition as a whole.
void Complete(krGenericPostDef& definition) {
  // With fewer than three axes GetAxisNames would raise 5070, so such definitions simply get no
  // names.
  if (definition.axes.size() >= 3) definition.axisNames = GetAxisNames(definition);
  const auto found = definition.spindles.find(definition.toolName);
  const post::krSpindle* spindle = found == definition.spindles.end() ? nullptr : &found->second;
  if (spindle) definition.spindleDirection = spindle->direction;
  if (definition.machineType == Machines::NotSet && !definition.axes.empty()) {
    definition.machineType = GuessMachineType(definition, spindle);
    if (definition.machineType == Machines::NotSet) throw krPostException(5116);
  }
  const bool isNamed =
      definition.detectionMode == Modes::Manual || definition.detectionMode == Modes::AutodetectSemiautomatic;
  // In the older layout a named tool needs a spindle entry for its direction, or 5074 is raised.
  // The newer one gets directions from transforms, and a definition without a tool name passes as
  // well.
  if (isNamed && !IsNewer(definition) && !definition.toolName.IsEmpty() && !spindle) {
    throw krPostException(5074);
  }
}

// Files before version 1.5 have nothing to say about post-processors.
bool IsTooOld(const krGenericPostDef& definition) {
  // A version of 0 isn't too old, so elements that come before machine_data are still read.
  return definition.machineDataVersion > 0 && definition.machineDataVersion < 1.5f;
}

class PostSectionReader {
 public:
  explicit PostSectionReader(const std::optional<post::krORXParam>& defaultSettings)
      : defaultSettings_(defaultSettings) {}
  std::vector<krGenericPostDef> ReadMachine(const TiXmlElement& root) const;

 private:
  void ReadPostElement(const TiXmlElement& element, krGenericPostDef& definition) const;
  krGenericPostDef ReadDefinition(const TiXmlElement& element, const krGenericPostDef& common) const;

  // A reference, so the settings given to the constructor have to outlive the reader.
  const std::optional<post::krORXParam>& defaultSettings_;
};

void PostSectionReader::ReadPostElement(const TiXmlElement& element, krGenericPostDef& definition) const {
  if (IsTooOld(definition)) return;
  ReadElement(kCommonElements, element, definition);
  ReadElement(kPostElements, element, definition);
  // Handled apart from the tables, as their functions don't get the default settings.
  if (element.ValueStr() != "orxParam") return;
  // Each orxParam starts again from the defaults, so one inside post_settings replaces the common
  // one as a whole and isn't merged with it.
  post::krORXParam settings = defaultSettings_.value_or(post::krORXParam(definition.GetUnits()));
  // Has to come before ReadSettings, so that defaults and values from the file are in the same
  // units.
  settings.ChangeUnits(definition.GetUnits());
  At(element, [&] { post::ReadSettings(element, settings, definition.outputFormats); });
  definition.settings = settings;
}

krGenericPostDef PostSectionReader::ReadDefinition(const TiXmlElement& element,
                                                   const krGenericPostDef& common) const {
  // Works on a copy, so that one definition's axes and settings don't get into the next.
  krGenericPostDef definition = common;
  definition.id = Get(element, L"id");
  // A file that is too old gives a definition with nothing but the common data, and an id in it
  // raises 5059.
  if (IsTooOld(common)) {
    if (!definition.id.IsEmpty()) throw krPostException(5059);
    return definition;
  }
  // Has to come before the children, since HasWholeAxes asks for the mode when axes are read.
  if (IsNewer(common)) At(element, [&] { ReadModeAndType(element, definition); });
  for (auto child = element.FirstChildElement(); child; child = child->NextSiblingElement()) {
    ReadPostElement(*child, definition);
  }
  // Only after all children, as names, type and spindle depend on the full list of axes and on the
  // tool.
  At(element, [&] { Complete(definition); });
  return definition;
}

// What stands before a definition counts for it, too.
std::vector<krGenericPostDef> PostSectionReader::ReadMachine(const TiXmlElement& root) const {
  const TiXmlElement* section = root.FirstChildElement("post_definition");
  // Without any post_settings the list stays empty, whatever else the section holds.
  if (!section || !section->FirstChildElement("post_settings")) return {};
  krGenericPostDef common;
  // Ends at the section itself, so common elements that stand after it don't count.
  for (auto element = root.FirstChildElement(); element != section; element = element->NextSiblingElement()) {
    if (!IsTooOld(common)) ReadElement(kCommonElements, *element, common);
  }
  std::vector<krGenericPostDef> definitions;
  for (auto element = section->FirstChildElement(); element; element = element->NextSiblingElement()) {
    if (element->ValueStr() == "post_settings") {
      definitions.push_back(ReadDefinition(*element, common));
    } else {
      // Changes only the definitions that follow: a use element between two post_settings reaches
      // the second, not the first.
      ReadPostElement(*element, common);
    }
  }
  return definitions;
}

}  // namespace

std::vector<krGenericPostDef> krPostXMLReader::ReadFromMachineFile(const misc::krstring& path) const {
  const krstring name = rigkit::krIMachineStream(path).GetFullName();
  if (!misc::krFileUtils::FileExists(name)) throw misc::krException(0, L"Xml file not found.");
  TiXmlDocument document;
  try {
    misc::LoadXmlFile(name, document);
  } catch (const misc::krException& exception) {
    // Keeps the loader's exception as the cause and gives callers one message for whatever
    // krException the loading raises.
    throw misc::krException(0, L"Corrupted Xml file.", &exception);
  }
  const TiXmlElement* root = document.FirstChildElement("machine_definition");
  // A file with another root element gives an empty list and no error.
  return root ? PostSectionReader(defaultSettings_).ReadMachine(*root) : std::vector<krGenericPostDef>();
}
