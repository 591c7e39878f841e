/*
 * Holds a triangle mesh through a shared pointer. Whenever units have to change, the conversion is
 * done on a fresh copy that then takes the pointer's place, so the shared mesh itself is never
 * written.
 */
#include "cadcam/toolparts/krmeshsoliddefinition.h"

namespace cadcam {

namespace {

krMeshSolidDefinition::Mesh MakeCopy(const krTMesh<double>& mesh, krSolidDefinition::Units units,
                                     bool keepValues) {
  auto copy = misc::MakeAutoPointer<krTMesh<double>>(mesh);
  copy->ChangeUnits(units, keepValues);
  return copy;
}

}  // namespace

bool krMeshSolidDefinition::IsSameMesh(const krTMesh<double>& a, const krTMesh<double>& b) {
  // Copies share their arrays until one of them changes.
  const auto isSame = [](const auto& first, const auto& second) {
    // The address comes first: a shared array matches at once, even if it holds values that don't
    // equal themselves.
    return &first == &second || first == second;
  };
  return a.GetNumberOfTriangles() == b.GetNumberOfTriangles() &&
         a.GetPoints().size() == b.GetPoints().size() && a.GetUnits() == b.GetUnits() &&
         a.GetPrecision() == b.GetPrecision() && isSame(a.GetPoints(), b.GetPoints()) &&
         isSame(a.GetTriangles(), b.GetTriangles()) && isSame(a.GetNormals(), b.GetNormals());
}

void krMeshSolidDefinition::SetMesh(const Mesh& mesh) {
  mesh_ = mesh && mesh->GetUnits() != GetUnits() ? MakeCopy(*mesh, GetUnits(), false) : mesh;
}

void krMeshSolidDefinition::Scale(Units units, const double& factor) {
  // The factor itself isn't applied: the mesh converts by its units, and a factor of exactly 1
  // keeps the coordinates as they are.
  mesh_ = MakeCopy(*mesh_, units, factor == 1.0);
}

misc::krAutoPointer<krSolidDefinition> krMeshSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krMeshSolidDefinition>(*this);
}

}  // namespace cadcam
