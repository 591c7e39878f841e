#include "nurbs/opencascade/loadstep.h"

#include <Interface_Check.hxx>
#include <Interface_ReportEntity.hxx>
#include <Standard_Version.hxx>
#include <StepBasic_ConversionBasedUnit.hxx>
#include <StepBasic_HArray1OfNamedUnit.hxx>
#include <StepBasic_ProductDefinition.hxx>
#include <StepData_Protocol.hxx>
#include <StepData_StepModel.hxx>
#include <StepGeom_Axis2Placement3d.hxx>
#include <StepGeom_BoundedSurface.hxx>
#include <StepGeom_CartesianPoint.hxx>
#include <StepGeom_Curve.hxx>
#include <StepGeom_Direction.hxx>
#include <StepGeom_GeomRepContextAndGlobUnitAssCtxAndGlobUncertaintyAssCtx.hxx>
#include <StepGeom_GeometricRepresentationContextAndGlobalUnitAssignedContext.hxx>
#include <StepGeom_Pcurve.hxx>
#include <StepRepr_DefinitionalRepresentation.hxx>
#include <StepRepr_GlobalUnitAssignedContext.hxx>
#include <StepRepr_HArray1OfRepresentationItem.hxx>
#include <StepRepr_NextAssemblyUsageOccurrence.hxx>
#include <StepRepr_RepresentationRelationship.hxx>
#include <StepSelect_WorkLibrary.hxx>
#include <StepShape_FaceSurface.hxx>
#include <StepShape_HArray1OfFaceBound.hxx>
#include <StepShape_VertexPoint.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TCollection_HAsciiString.hxx>
#include <XSControl_WorkSession.hxx>
#include <algorithm>
#include <cmath>
#include <sstream>
#include <string_view>
#include <unordered_map>

#include "nurbs/opencascade/extent.h"
#include "nurbs/opencascade/steptext.h"

namespace kit::exchange {
namespace {

bool HasType(const Handle(Standard_Transient) & entity, std::string_view end) {
  return !entity.IsNull() && std::string_view(entity->DynamicType()->Name()).ends_with(end);
}

// Balls and rings are whole without a border, others have no end then.
bool LacksItsBorder(const StepShape_FaceSurface& face) {
  if (!face.Bounds().IsNull() && face.NbBounds() > 0) return false;
  const Handle(StepGeom_Surface) surface = face.FaceGeometry();
  return !HasType(surface, "SphericalSurface") && !HasType(surface, "ToroidalSurface") &&
         !HasType(surface, "SurfaceOfRevolution") &&
         Handle(StepGeom_BoundedSurface)::DownCast(surface).IsNull();
}

// What the reader takes without complaint, and then crashes on, never ends with or silently drops.
bool IsUnfit(const Handle(Standard_Transient) & entity) {
  if (const auto point = Handle(StepGeom_CartesianPoint)::DownCast(entity)) {
    constexpr double kFarthest = 1e8;  // it counts the turns up to there one by one
    for (int i = 1; i <= point->NbCoordinates(); ++i)
      if (!(std::abs(point->CoordinatesValue(i)) <= kFarthest)) return true;
    return false;
  }
  if (const auto direction = Handle(StepGeom_Direction)::DownCast(entity)) {
    return direction->DirectionRatios().IsNull();
  }
  const auto isInSpace = [](const Handle(StepGeom_CartesianPoint) & point) {
    return !point.IsNull() && point->NbCoordinates() == 3;
  };
  if (const auto vertex = Handle(StepShape_VertexPoint)::DownCast(entity))
    return !isInSpace(Handle(StepGeom_CartesianPoint)::DownCast(vertex->VertexGeometry()));
  if (const auto place = Handle(StepGeom_Axis2Placement3d)::DownCast(entity))
    return !isInSpace(place->Location());
  if (const auto curve = Handle(StepGeom_Pcurve)::DownCast(entity)) {
    const Handle(StepRepr_HArray1OfRepresentationItem) items = curve->ReferenceToCurve()->Items();
    return items.IsNull() || Handle(StepGeom_Curve)::DownCast(items->First()).IsNull();
  }
  if (const auto face = Handle(StepShape_FaceSurface)::DownCast(entity)) return LacksItsBorder(*face);
  if (const auto relation = Handle(StepRepr_RepresentationRelationship)::DownCast(entity))
    return relation->Rep1() == relation->Rep2();  // a part inside itself
  return false;
}

// Whether the sizes of a shape are known, also where one of its units isn't. Without these two the modeller
// would count mm and radians.
bool HasLengthAndAngle(const Handle(Standard_Transient) & context) {
  Handle(StepRepr_GlobalUnitAssignedContext) given;
  if (const auto plain =
          Handle(StepGeom_GeometricRepresentationContextAndGlobalUnitAssignedContext)::DownCast(context))
    given = plain->GlobalUnitAssignedContext();
  if (const auto exact =
          Handle(StepGeom_GeomRepContextAndGlobUnitAssCtxAndGlobUncertaintyAssCtx)::DownCast(context))
    given = exact->GlobalUnitAssignedContext();
  if (given.IsNull() || given->Units().IsNull()) return false;
  const auto has = [&](std::string_view type) {
    return std::any_of(given->Units()->begin(), given->Units()->end(),
                       [&](const auto& unit) { return HasType(unit, type); });
  };
  return has("LengthUnit") && has("PlaneAngleUnit");
}

// Nobody asks for texts, for the dimensions of units or for solid angles, which some programs leave out or
// write in their own way.
bool LacksWhatIsNeeded(const Interface_Check& check, const Handle(Standard_Transient) & entity) {
  if (HasType(entity, "SolidAngleUnit") || HasType(entity, "DimensionalExponents")) return false;
  for (int i = 1; i <= check.NbFails(); ++i) {
    const std::string_view fail(check.CFail(i));
    const auto tells = [&](std::string_view text) { return fail.find(text) != std::string_view::npos; };
    const bool isNeeded = !tells("not a quoted String") && !tells("(dimensions) not an Entity") &&
                          !(tells("(unit) : Entity has illegal type") && HasLengthAndAngle(entity));
    if (isNeeded) return true;
  }
  return false;
}

// The reader looks into the names of units, also of those that have none.
void NameUnits(const StepData_StepModel& model) {
  for (int i = 1; i <= model.NbEntities(); ++i) {
    const auto unit = Handle(StepBasic_ConversionBasedUnit)::DownCast(model.Value(i));
    if (!unit.IsNull() && unit->Name().IsNull()) unit->SetName(new TCollection_HAsciiString);
  }
}

// Of parts in assemblies: those that lie too many levels below the top, for each of which the modeller calls
// itself, and parts that hold themselves, which have no level at all.
std::vector<int> FindUsesWithoutEnd(const StepData_StepModel& model) {
  struct Part {
    std::vector<const Standard_Transient*> parts;
    int level = 0, openUses = 0;
  };
  using Use = Handle(StepRepr_NextAssemblyUsageOccurrence);
  std::vector<Use> uses;
  std::vector<int> numbers;
  std::unordered_map<const Standard_Transient*, Part> parts;
  for (int i = 1; i <= model.NbEntities(); ++i) {
    const auto use = Use::DownCast(model.Value(i));
    if (use.IsNull() || use->RelatingProductDefinition().IsNull() || use->RelatedProductDefinition().IsNull())
      continue;
    if (use->RelatingProductDefinition() == use->RelatedProductDefinition()) {
      numbers.push_back(model.IdentLabel(use));
      continue;
    }
    uses.push_back(use);
    parts[use->RelatingProductDefinition().get()].parts.push_back(use->RelatedProductDefinition().get());
    ++parts[use->RelatedProductDefinition().get()].openUses;
  }
  std::vector<const Part*> tops;
  for (const auto& [entity, part] : parts)
    if (part.openUses == 0) tops.push_back(&part);
  while (!tops.empty()) {
    const Part& whole = *tops.back();
    tops.pop_back();
    for (const Standard_Transient* entity : whole.parts) {
      Part& part = parts[entity];
      part.level = std::max(part.level, whole.level + 1);
      if (--part.openUses == 0) tops.push_back(&part);
    }
  }
  for (const Use& use : uses) {
    const Part& part = parts[use->RelatedProductDefinition().get()];
    if (part.openUses > 0 || part.level > Extent::kMostLevels) numbers.push_back(model.IdentLabel(use));
  }
  return numbers;
}

std::vector<int> FindBroken(const StepData_StepModel& model) {
  std::vector<int> numbers = FindUsesWithoutEnd(model);
  for (int i = 1; i <= model.NbEntities(); ++i) {
    const Handle(Standard_Transient) entity = model.Value(i);
    const bool isBroken =
        (model.IsErrorEntity(i) && LacksWhatIsNeeded(*model.ReportEntity(i)->Check(), entity)) ||
        IsUnfit(entity);
    if (isBroken) numbers.push_back(model.IdentLabel(entity));
  }
  return numbers;
}

// Neither faces nor any other part of a shape. The reader doesn't know all kinds of those either, such as the
// leader lines of notes.
std::unordered_set<int> FindNoElements(const StepData_StepModel& model) {
  std::unordered_set<int> numbers;
  for (int i = 1; i <= model.NbEntities(); ++i) {
    const Handle(Standard_Transient) entity = model.Value(i);
    if (Handle(StepRepr_RepresentationItem)::DownCast(entity).IsNull())
      numbers.insert(model.IdentLabel(entity));
  }
  return numbers;
}

std::vector<Handle(Standard_Transient)> FindFaces(const StepData_StepModel& model,
                                                  const std::unordered_set<int>& numbers) {
  std::vector<Handle(Standard_Transient)> faces;
  for (int i = 1; i <= model.NbEntities(); ++i) {
    if (numbers.contains(model.IdentLabel(model.Value(i)))) faces.push_back(model.Value(i));
  }
  faces.resize(numbers.size());
  return faces;
}

}  // namespace

Result<StepContents> LoadStep(std::string given, STEPControl_Reader& reader) {
  StepText text(std::move(given));
  // Not by the reader itself, which looks into all entities at once.
  const StepSelect_WorkLibrary library;
  const Handle(XSControl_WorkSession) session = reader.WS();
  for (;;) {
    std::istringstream stream(text.Get());
    Handle(Interface_InterfaceModel) model;
#if OCC_VERSION_HEX >= 0x070800  // Older versions make the model, with the host's settings.
    const Handle(StepData_StepModel) empty = new StepData_StepModel;
    empty->InternalParameters.InitFromStatic();
    model = empty;
#endif
    const int status = library.ReadStream("stream", stream, model, session->Protocol());
    if (status != 0) return {{}, status < 0 ? Status::OutsideOfDomain : Status::InvalidInput};
    const Handle(StepData_StepModel) entities = Handle(StepData_StepModel)::DownCast(model);
    const std::vector<int> broken = FindBroken(*entities);
    if (!broken.empty() && text.LeaveOut(broken, FindNoElements(*entities))) continue;
    NameUnits(*entities);
    session->SetModel(model);
    session->InitTransferReader(4);  // as XSControl_Reader::ReadStream does
    return {{FindFaces(*entities, text.GetFaces()), text.CountLostPlacements(), text.IsWhole()}};
  }
}

}  // namespace kit::exchange
