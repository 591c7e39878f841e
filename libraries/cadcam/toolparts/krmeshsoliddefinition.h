// A solid given by a triangle mesh.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krsoliddefinition.h"

namespace cadcam {

class KR_EXPORT krMeshSolidDefinition : public krSolidDefinition {
 public:
  using Mesh = misc::krAutoPointer<krTMesh<double>>;

  explicit krMeshSolidDefinition(Units units)
      : krSolidDefinition(units), mesh_(misc::MakeAutoPointer<krTMesh<double>>(units)) {}
  // Shares the mesh and takes its units. An empty pointer raises.
  explicit krMeshSolidDefinition(const Mesh& mesh) : krSolidDefinition(mesh->GetUnits()), mesh_(mesh) {}

  const Mesh& GetMesh() const { return mesh_; }
  // Shares the mesh too, unless it has other units: then the solid gets a converted copy.
  void SetMesh(const Mesh& mesh);

  // Exactly the same arrays, precision and units; not-a-numbers match only in arrays that are shared.
  static bool IsSameMesh(const krTMesh<double>& a, const krTMesh<double>& b);

  // Others who hold the mesh keep it as it is.
  void Scale(Units units, const double& factor) override;
  Box GetBoundingBox() const override { return std::as_const(*mesh_).GetBoundingBox(); }
  void AcceptVisitor(krSolidDefinitionVisitorGetter& visitor) const override { visitor.Visit(*this); }
  misc::krAutoPointer<krSolidDefinition> Clone() const override;

 private:
  Mesh mesh_;
};

}  // namespace cadcam
