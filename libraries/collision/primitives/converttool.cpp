/*
 * Turns a tool definition into lists of collision primitives for its holder, arbor, shoulder, tip
 * and cutting part. ConvertTool visits the concrete tool type and chooses at compile time: a
 * Convert overload, else ConvertTypedTool around an AddPieces overload, else an exception.
 * CanConvertTool asks the same two traits, so both agree on the supported types. The tolerances
 * and the active flags in krCollToolParts are input and must be set before the call.
 */
#include "collision/primitives/converttool.h"

#include <algorithm>
#include <cmath>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krtoolpartprofilevalidation.h"
#include "cadcam/tools/krvisittool.h"
#include "cadcam/toolshape/krtoolmeshcreator.h"
#include "collision/primitives/converttypedtool.h"
#include "collision/primitives/krcollcoreexception.h"
#include "collision/primitives/krcontour2primitiveconversion.h"
#include "collision/primitives/piecejoints.h"

namespace cc {

namespace {

using Solid = cadcam::krSolidDefinition;

// Checks the profile of a revolved solid; a mesh passes unchecked, and a solid of another kind
// raises an exception.
void Validate(const Solid& solid, const cadcam::krToolPartProfileRules& rules) {
  if (const auto* revolved = dynamic_cast<const cadcam::krRevolvedSolidDefinition*>(&solid)) {
    cadcam::ValidateToolPartProfile(revolved->GetProfile(), rules);
  } else if (!dynamic_cast<const cadcam::krMeshSolidDefinition*>(&solid)) {
    throw misc::krException(
        0, L"cc::krTool2PrimitiveConversionFactory::ToolPartValidator::Visit: not implemented");
  }
}

// Moves the pieces out, so the list must not be used afterwards; an empty one leaves the part as
// it was.
void AddList(krPrimitiveVector& list, krCollToolPart& part) {
  if (!list.IsEmpty()) part.vectors.push_back(std::move(list));
}

void AddMesh(const cadcam::krMeshSolidDefinition& solid, double z, const krTolerance& tolerance,
             krCollToolPart& part) {
  if (std::as_const(*solid.GetMesh()).GetNumberOfTriangles() == 0) return;
  krPrimitiveVector list(tolerance);
  // A clone, since the solid may be a temporary, as it is for the diamond tool.
  list.SetSolid({solid.Clone(), z});
  list.Add(CreateMeshPiece(*solid.GetMesh(), z, tolerance));
  AddList(list, part);
}

void AddSolid(const Solid& solid, double z, const krTolerance& tolerance, krCollToolPart& part) {
  if (const auto* mesh = dynamic_cast<const cadcam::krMeshSolidDefinition*>(&solid)) {
    return AddMesh(*mesh, z, tolerance, part);
  }
  // Asked before the kind, so a solid without extent adds nothing even where its kind is not
  // supported.
  if (!solid.GetBoundingBox().IsInitialized()) return;
  const auto* revolved = dynamic_cast<const cadcam::krRevolvedSolidDefinition*>(&solid);
  if (!revolved) throw misc::krException(0, L"cc::Solid2PrimitiveConverter::Visit: Not implemented");

  krPrimitiveVector list(tolerance);
  list.SetSolid({solid.Clone(), z});
  const auto& elements = revolved->GetProfile().GetElements();
  const auto isArc = [](const auto& element) {
    return dynamic_cast<const cadcam::kr2dArc<double>*>(element.Get()) != nullptr;
  };
  // One arc sends the whole profile through ConvertContour; only a profile without arcs goes by
  // the polyline.
  if (std::any_of(elements.begin(), elements.end(), isArc)) {
    krContour2PrimitiveConversion::ConvertContour(revolved->GetProfile(), z, list);
  } else {
    krContour2PrimitiveConversion::ConvertPolyline(revolved->GetPolyLine(), z, list);
  }
  AddList(list, part);
}

void AddHolderAndArbor(const cadcam::krToolWithHolder& tool, krCollToolParts& parts) {
  const Solid &holder = tool.GetHolder().GetSolidDefinition(), &arbor = tool.GetArbor().GetSolidDefinition();
  // Both are checked before the first is added, so a bad arbor leaves the parts as they were.
  Validate(holder, {});
  Validate(arbor, {});
  AddSolid(holder, tool.GetOverallLength(), parts.cutting.tolerance, parts.holder);
  AddSolid(arbor, tool.GetShoulderLength(), parts.cutting.tolerance, parts.arbor);
}

template <class Tool>
void ConvertTypedTool(const Tool& tool, krCollToolParts& parts) {
  AddHolderAndArbor(tool, parts);
  // Gathered in local lists: if AddPieces throws, holder and arbor are already in parts, but no
  // shoulder, tip or cutting piece is.
  krTypedToolPieces pieces{krPrimitiveVector(parts.shoulder.tolerance),
                           krPrimitiveVector(parts.tip.tolerance),
                           krPrimitiveVector(parts.cutting.tolerance)};
  AddPieces(tool, pieces);
  AddList(pieces.shoulder, parts.shoulder);
  AddList(pieces.tip, parts.tip);
  AddList(pieces.cutting, parts.cutting);
}

void Convert(const cadcam::krGenericRevolvedTool& tool, krCollToolParts& parts) {
  cadcam::krToolPartProfileRules anyStart;
  anyStart.startAboveZero = 0;
  const struct {
    cadcam::krToolPart kind;
    krCollToolPart& part;
    cadcam::krToolPartProfileRules rules;
  } groups[] = {{cadcam::HolderPart, parts.holder, {}},
                {cadcam::ArborPart, parts.arbor, {}},
                {cadcam::NonCuttingPart, parts.shoulder, anyStart},
                {cadcam::CuttingPart, parts.cutting, anyStart}};
  const cadcam::krToolPartsContainer& container = tool.GetPartsContainer();
  // Validates all groups before the first solid is added, so a bad profile in the last group
  // leaves parts unfilled.
  for (const auto& [kind, part, rules] : groups) {
    for (const auto& placed : container.GetPartDefinitions(kind))
      Validate(placed.part->GetSolidDefinition(), rules);
  }
  for (const auto& [kind, part, rules] : groups) {
    for (const auto& placed : container.GetPartDefinitions(kind)) {
      AddSolid(placed.part->GetSolidDefinition(), placed.z, parts.cutting.tolerance, part);
    }
  }
}

// Both parts of the insert are meshes in the frame of the tool.
void Convert(const cadcam::krOpticDiamondTool& tool, krCollToolParts& parts) {
  AddHolderAndArbor(tool, parts);
  const auto add = [&](cadcam::krToolPart kind, krCollToolPart& part) {
    // Built with the tolerance of its own part, while holder and arbor take that of the cutting
    // part.
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(
        cadcam::krToolMeshCreator::GetMesh(tool, {.tolerance = part.tolerance.GetValue(), .parts = kind}));
    AddMesh(cadcam::krMeshSolidDefinition(mesh), 0, part.tolerance, part);
  };
  add(cadcam::NonCuttingPart, parts.shoulder);
  add(cadcam::CuttingPart, parts.cutting);
}

void Convert(const cadcam::krWireTool& wire, krCollToolParts& parts) {
  if (wire.IsInfinite()) throw misc::krException(0, L"Can't convert infinite wire tool to primitive.");
  krPrimitiveVector list(parts.cutting.tolerance);
  // A wire no longer than the tolerance leaves the cutting part empty.
  if (wire.GetWireLength() <= list.GetTolerance().GetValue()) return;
  list.AddCylinder(wire.GetWireDiameter() / 2, wire.GetWireLength(), 0, krCollOrigin::Side);
  AddList(list, parts.cutting);
}

// A new Convert overload must stand above this trait: argument-dependent lookup does not search
// the unnamed namespace, so a later one would not be found and its tool would go on to AddPieces
// or the exception.
template <class Tool>
constexpr bool kIsConverted = requires(const Tool& tool, krCollToolParts& parts) { Convert(tool, parts); };
template <class Tool>
constexpr bool kHasPieces =
    requires(const Tool& tool, krTypedToolPieces& pieces) { AddPieces(tool, pieces); };

}  // namespace

bool CanConvertTool(const cadcam::krTool& tool) {
  bool canConvert = false;
  // Only the type is judged: a wire tool passes here, yet ConvertTool throws for an infinite one.
  cadcam::VisitTool(tool,
                    [&]<class Tool>(const Tool&) { canConvert = kIsConverted<Tool> || kHasPieces<Tool>; });
  return canConvert;
}

void ConvertTool(const cadcam::krTool& tool, krCollToolParts& parts) {
  // Tested before anything is added: an active tip needs an active cutting part.
  if (parts.tip.isActive && !parts.cutting.isActive) throw krcollCoreException(7005);
  cadcam::VisitTool(tool, [&]<class Tool>(const Tool& concrete) {
    if constexpr (kIsConverted<Tool>) {
      Convert(concrete, parts);
    } else if constexpr (kHasPieces<Tool>) {
      ConvertTypedTool(concrete, parts);
    } else {
      throw misc::krException(0, L"krTool2PrimitiveConversionFactory: Not Implemented");
    }
  });
  // These work on the finished parts, so they come after the visit, whichever route has filled
  // them.
  CompleteCutPieces(parts);
  MarkFreeRims(parts);
}

}  // namespace cc
