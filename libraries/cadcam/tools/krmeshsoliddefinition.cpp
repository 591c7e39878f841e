#include "cadcam/tools/krmeshsoliddefinition.h"

namespace cadcam {

bool krMeshSolidDefinition::IsSameMesh(const krTMesh<double>& a, const krTMesh<double>& b) {
  if (&a == &b) return true;
  const size_t count = a.GetNumberOfTriangles();
  if (count != b.GetNumberOfTriangles() || a.GetPrecision() != b.GetPrecision() ||
      a.GetUnits() != b.GetUnits()) {
    return false;
  }
  for (size_t i = 0; i < count; ++i) {
    if (a.GetTriangles()[i].normal != b.GetTriangles()[i].normal) return false;
    for (uint32_t corner = 0; corner < 3; ++corner)
      if (a.GetTrianglePoint(i, corner) != b.GetTrianglePoint(i, corner)) return false;
  }
  return true;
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
