#include "cadcam/toolparts/krmeshsoliddefinition.h"

namespace cadcam {

bool krMeshSolidDefinition::IsSameMesh(const krTMesh<double>& a, const krTMesh<double>& b) {
  // Copies share their arrays until one of them changes.
  const auto isSame = [](const auto& first, const auto& second) {
    return &first == &second || first == second;
  };
  return a.GetNumberOfTriangles() == b.GetNumberOfTriangles() &&
         a.GetPoints().size() == b.GetPoints().size() && a.GetUnits() == b.GetUnits() &&
         a.GetPrecision() == b.GetPrecision() && isSame(a.GetPoints(), b.GetPoints()) &&
         isSame(a.GetTriangles(), b.GetTriangles()) && isSame(a.GetNormals(), b.GetNormals());
}

void krMeshSolidDefinition::Scale(Units units, const double& factor) {
  auto scaled = misc::MakeAutoPointer<krTMesh<double>>(std::as_const(*mesh_));
  scaled->ChangeUnits(units, factor == 1.0);
  mesh_ = scaled;
}

misc::krAutoPointer<krSolidDefinition> krMeshSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krMeshSolidDefinition>(*this);
}

}  // namespace cadcam
