#include "nurbs/opencascade/loadstep.h"

#include <Interface_Check.hxx>
#include <Interface_ReportEntity.hxx>
#include <StepData_Protocol.hxx>
#include <StepData_StepModel.hxx>
#include <StepGeom_CartesianPoint.hxx>
#include <StepGeom_Curve.hxx>
#include <StepGeom_Direction.hxx>
#include <StepGeom_Pcurve.hxx>
#include <StepRepr_DefinitionalRepresentation.hxx>
#include <StepRepr_HArray1OfRepresentationItem.hxx>
#include <StepSelect_WorkLibrary.hxx>
#include <StepShape_VertexPoint.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <XSControl_WorkSession.hxx>
#include <cmath>
#include <sstream>
#include <string_view>

#include "nurbs/opencascade/steptext.h"

namespace kit::exchange {
namespace {

// What the reader takes without complaint, and then crashes on or never ends with.
bool IsUnfit(const Handle(Standard_Transient) & entity) {
  if (const auto point = Handle(StepGeom_CartesianPoint)::DownCast(entity)) {
    constexpr double kFarthest = 1e9;  // it counts the turns up to there one by one
    for (int i = 1; i <= point->NbCoordinates(); ++i)
      if (!(std::abs(point->CoordinatesValue(i)) <= kFarthest)) return true;
    return false;
  }
  if (const auto direction = Handle(StepGeom_Direction)::DownCast(entity)) {
    return direction->DirectionRatios().IsNull();
  }
  if (const auto vertex = Handle(StepShape_VertexPoint)::DownCast(entity)) {
    const auto point = Handle(StepGeom_CartesianPoint)::DownCast(vertex->VertexGeometry());
    return point.IsNull() || point->NbCoordinates() != 3;
  }
  if (const auto curve = Handle(StepGeom_Pcurve)::DownCast(entity)) {
    const Handle(StepRepr_HArray1OfRepresentationItem) items = curve->ReferenceToCurve()->Items();
    return items.IsNull() || Handle(StepGeom_Curve)::DownCast(items->First()).IsNull();
  }
  return false;
}

// Names are never asked for.
bool LacksOnlyItsName(const Interface_Check& check) {
  return check.NbFails() == 1 && std::string_view(check.CFail(1)).find("(name)") != std::string_view::npos;
}

std::vector<int> FindBroken(const StepData_StepModel& model) {
  std::vector<int> numbers;
  for (int i = 1; i <= model.NbEntities(); ++i) {
    const bool isBroken =
        model.IsErrorEntity(i) ? !LacksOnlyItsName(*model.ReportEntity(i)->Check()) : IsUnfit(model.Value(i));
    if (isBroken) numbers.push_back(model.IdentLabel(model.Value(i)));
  }
  return numbers;
}

StepFaces FindFaces(const StepData_StepModel& model, const std::unordered_set<int>& numbers) {
  StepFaces faces;
  for (int i = 1; i <= model.NbEntities(); ++i) {
    if (numbers.contains(model.IdentLabel(model.Value(i)))) faces.push_back(model.Value(i));
  }
  faces.resize(numbers.size());
  return faces;
}

}  // namespace

Result<StepFaces> LoadStep(std::string given, STEPControl_Reader& reader) {
  StepText text(std::move(given));
  // Not by the reader itself, which looks into all entities at once.
  const StepSelect_WorkLibrary library;
  const Handle(XSControl_WorkSession) session = reader.WS();
  for (;;) {
    std::istringstream stream(text.Get());
    Handle(Interface_InterfaceModel) model;
    const int status = library.ReadStream("stream", stream, model, session->Protocol());
    if (status != 0) return {{}, status < 0 ? Status::OutsideOfDomain : Status::InvalidInput};
    const Handle(StepData_StepModel) entities = Handle(StepData_StepModel)::DownCast(model);
    if (text.LeaveOut(FindBroken(*entities))) continue;
    session->SetModel(model);
    session->InitTransferReader(4);  // as XSControl_Reader::ReadStream does
    return {FindFaces(*entities, text.GetFaces())};
  }
}

}  // namespace kit::exchange
