/*
 * Builds the solids and parts of a tool from their records. A part is its units followed by a
 * solid, and a solid starts with a number that picks its reader from a table; the readers take
 * their numbers and contours through the krBIToolParts passed to them. ReadShank also knows the
 * older layouts of arbors and holders, and it checks their old profiles once the part is built. A
 * part that it replaces is noted in the list of lost data. Branches on IsFrom treat version 921 as
 * older than the version asked for.
 */
#include "cadcam/binary/krbitoolparts.h"

#include <cmath>

#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/toolparts/krextrudedsoliddefinition.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krtoolchecks.h"
#include "cadcam/toolparts/krtoolpartprofilevalidation.h"
#include "cadcam/toolparts/krwiresoliddefinition.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"

namespace cadcam {
namespace {

using Contour = kr2dContour<double>;
using Solid = misc::krAutoPointer<krSolidDefinition>;
using Units = krBIToolParts::Units;

constexpr uint32_t kFirstWithSoundProfiles = 365;

bool IsEqual(double a, double b) {
  return std::abs(a - b) <= kSlack;
}

// Whether the curve is a level line from the outside inwards; a last one is looked at from its end.
bool IsLevelInwards(const krTPoint2d<double>& outer, const krTPoint2d<double>& inner) {
  return IsEqual(outer.y, inner.y) && outer.x > inner.x + kSlack;
}

// Old profiles may begin or end with a level line that only closes them towards the axis.
void RemoveClosingLines(Contour& profile) {
  auto& elements = profile.GetElements();
  // Two elements are needed so that dropping the first still leaves one for the look at the last.
  while (elements.size() >= 2 && !krGeometryUtils::IsArc(*elements.front()) &&
         !krGeometryUtils::IsArc(*elements.back())) {
    const auto start = elements.front()->GetStartPoint(), end = elements.back()->GetEndPoint();
    const bool isOnAxis = IsEqual(start.x, 0) && IsEqual(end.x, 0);
    if (isOnAxis || (IsEqual(start.x, end.x) && IsEqual(start.y, end.y))) return;
    // Take (10, 0), (0, 0), (0, 50), (8, 50): the first line runs inwards from 10 to 0 at height
    // 0, and the last one, seen from its end, from 8 to 0 at height 50. Both go, and the single
    // line that is left ends the loop.
    const bool dropsFirst = IsLevelInwards(start, elements.front()->GetEndPoint());
    if (dropsFirst) elements.erase(elements.begin());
    const bool dropsLast = IsLevelInwards(end, elements.back()->GetStartPoint());
    if (dropsLast) elements.pop_back();
    if (!dropsFirst && !dropsLast) return;
  }
}

Solid ReadRevolvedSolid(krBIToolParts& in, Units units) {
  Contour profile;
  in.GetHelper() >> profile;
  if (in.GetVersion() < kFirstWithSoundProfiles) RemoveClosingLines(profile);
  return misc::MakeAutoPointer<krRevolvedSolidDefinition>(profile, units);
}

Solid ReadExtrudedSolid(krBIToolParts& in, Units units) {
  krBIHelper& helper = in.GetHelper();
  krExtrudedSolidDefinition::ContourAndDirection contours;
  for (uint64_t count = helper.GetBasicTypes().ReadSize(); count > 0; --count) {
    Contour& contour = contours.contours.emplace_back();
    // Version 921 takes the polygon here and reads no axis point below, although its number is
    // higher than 881 and 840.
    if (in.IsFrom(881)) {
      helper >> contour;
    } else {
      kr2dPolyLine<double> polygon;
      helper >> polygon;
      contour.AssignPolyLine(polygon);
    }
  }
  contours.planeOffset = in.Read<double>();
  if (in.IsFrom(840)) helper >> contours.axisPoint;
  krTPoint3d<double> extrusion;
  helper >> extrusion;
  return misc::MakeAutoPointer<krExtrudedSolidDefinition>(contours, extrusion, units);
}

Solid ReadMeshSolid(krBIToolParts& in, Units units) {
  auto solid = misc::MakeAutoPointer<krMeshSolidDefinition>(units);
  krMeshSolidDefinition::Mesh mesh;
  in.GetHelper() >> mesh;
  if (!mesh) return solid;
  // Such a mesh arrives marked as metric, whatever the part says, so it gets the units of the
  // part. Meshes have no numbers before 789, so this one isn't shared with another part.
  if (in.GetVersion() < krBIHelper::kFirstWithMeshUnits) mesh->ChangeUnits(units, true);
  solid->SetMesh(mesh);
  return solid;
}

Solid ReadTurningSolid(krBIToolParts& in, Units units) {
  krTurningSolidDefinitionParameters parameters(units);
  if (in.IsFrom(648)) {
    parameters.insertType = in.ReadEnumeration<krInsertType>();
    parameters.holderType = in.ReadEnumeration<krHolderType>();
    parameters.shankKind = in.ReadEnumeration<krShankKind>();
    parameters.hand = in.ReadEnumeration<krToolHand>();
    parameters.depth = in.Read<double>();
    for (double& dimension : parameters.dimensions) dimension = in.Read<double>();
  }
  return misc::MakeAutoPointer<krTurningSolidDefinition>(parameters);
}

Solid ReadWireSolid(krBIToolParts& in, Units units) {
  if (!in.IsFrom(836)) return misc::MakeAutoPointer<krWireSolidDefinition>(units);
  // These are read ahead of the call because the arguments of a call are evaluated in no fixed
  // order. Only one read, the last, may stand among the arguments.
  const double diameter = in.Read<double>(), length = in.Read<double>();
  return misc::MakeAutoPointer<krWireSolidDefinition>(diameter, length, units, in.Read<bool>());
}

Solid ReadContourTurningSolid(krBIToolParts& in, Units units) {
  if (!in.IsFrom(919)) return misc::MakeAutoPointer<krContourTurningSolidDefinition>(units);
  Contour contour;
  in.GetHelper() >> contour;
  const double depth = in.Read<double>();
  const auto hand = in.ReadEnumeration<krToolHand>();
  const auto shank = in.ReadEnumeration<krShankKind>();
  return misc::MakeAutoPointer<krContourTurningSolidDefinition>(contour, depth, hand, shank, units);
}

template <class Part>
void ValidateShank(const Part& part) {
  constexpr bool isArbor = std::is_same_v<Part, krArborDefinition>;
  ValidateRevolvedPart(part, isArbor ? kArborProfileRules : kHolderProfileRules);
}

}  // namespace

Units krBIToolParts::ReadUnits() {
  if (GetVersion() > 24) return ReadEnumeration<Units>();
  if (defaultUnits_ == Units{}) throw krcadcamException(2139);
  return defaultUnits_;
}

Solid krBIToolParts::ReadSolid(Units units) {
  // The place in the table is the number in the file: 0 is a revolved solid, 5 a contour turning
  // solid. A new kind has to go at the end, or existing files would get the wrong reader.
  constexpr Solid (*kReaders[])(krBIToolParts&, Units){ReadRevolvedSolid, ReadExtrudedSolid,
                                                       ReadMeshSolid,     ReadTurningSolid,
                                                       ReadWireSolid,     ReadContourTurningSolid};
  const uint32_t kind = Read<uint32_t>();
  if (kind >= std::size(kReaders)) throw krcadcamException(2183);
  return kReaders[kind](*this, units);
}

misc::krAutoPointer<krToolPartDefinition> krBIToolParts::ReadAnyPart() {
  switch (Read<uint32_t>()) {
    case 0:
      return misc::MakeAutoPointer<krCuttingPartDefinition>(ReadPart<krCuttingPartDefinition>());
    case 1:
      return misc::MakeAutoPointer<krNonCuttingPartDefinition>(ReadPart<krNonCuttingPartDefinition>());
    case 2:
      return misc::MakeAutoPointer<krArborDefinition>(ReadPart<krArborDefinition>());
    case 3:
      return misc::MakeAutoPointer<krHolderDefinition>(ReadPart<krHolderDefinition>());
  }
  throw krcadcamException(2184);
}

// Three layouts follow the units: from 61 on a solid with its kind, from 49 to 60 a bare contour,
// and before that a bare polyline.
template <class Part>
Part krBIToolParts::ReadShank() {
  const Units units = ReadUnits();
  Solid solid;
  if (GetVersion() > 60) {
    solid = ReadSolid(units);
  } else if (GetVersion() > 48) {
    Contour profile;
    helper_ >> profile;
    solid = misc::MakeAutoPointer<krRevolvedSolidDefinition>(profile, units);
  } else {
    kr2dPolyLine<double> profile;
    helper_ >> profile;
    solid = misc::MakeAutoPointer<krRevolvedSolidDefinition>(profile, units);
  }
  const Part part(*solid);
  if (GetVersion() >= kFirstWithSoundProfiles) return part;
  try {
    ValidateShank(part);
  } catch (const krcadcamException& exception) {
    const auto code = exception.GetErrorCode();
    // Just these three codes cost the part its profile; other failures go on to the caller.
    if (code != 2243 && code != 2317 && code != 2318) throw;
    // The rest of the tool can still be read: the part keeps its units but loses its profile, and
    // 28 notes this for an arbor, 29 for a holder.
    AddLostData(std::is_same_v<Part, krArborDefinition> ? 28 : 29);
    return Part(units);
  }
  return part;
}

krArborDefinition krBIToolParts::ReadArbor() {
  return ReadShank<krArborDefinition>();
}
krHolderDefinition krBIToolParts::ReadHolder() {
  return ReadShank<krHolderDefinition>();
}

krShoulderDefinitionExtender krBIToolParts::ReadShoulder() {
  // Shoulders have units of their own only from 131 on, while ReadUnits finds them for other parts
  // from 25 on.
  const Units units = GetVersion() < 131 ? defaultUnits_ : ReadUnits();
  const double diameter = Read<double>(), baseLength = Read<double>();
  return krShoulderDefinitionExtender(diameter, baseLength, units);
}

}  // namespace cadcam
