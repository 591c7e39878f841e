/*
 * Builds the mesh of a tool on first request and keeps it until the tool is scaled or gets another
 * mesh. While toolMesh_ is set, GetMesh goes by it; SetMesh empties it, and from then on the mesh
 * of the base class counts.
 */
#include "rigkitmachdef/mkdheldtool.h"

#include "cadcam/mesh/krmeshconverter.h"
#include "cadcam/toolparts/krtool.h"
#include "cadcam/toolshape/krtoolmeshcreator.h"

namespace rigkit {

mkdHeldTool::mkdHeldTool(const misc::krstring& name, const cadcam::krTool& tool, double tolerance,
                         const misc::krstring& fileName, const krHeldToolLook& look, Units units)
    : mkdObjectOf(name, Mesh(), fileName, units),
      tool_(tool.Clone()),
      tolerance_(tolerance),
      look_(look),
      toolMesh_(misc::MakeAutoPointer<ToolMesh>()) {}

void mkdHeldTool::Scale(Units units, const double& factor) {
  mkdObjectOf::Scale(units, factor);
  // A once_flag cannot be reset, so a fresh ToolMesh is what makes the next GetMesh build again.
  if (toolMesh_) toolMesh_ = misc::MakeAutoPointer<ToolMesh>();
}

mkdGeometry::Mesh mkdHeldTool::GetMesh() const {
  if (!toolMesh_) return mkdObjectOf::GetMesh();
  // Threads that ask at the same time wait for one build. If it raises, the next call tries again.
  std::call_once(toolMesh_->once, [this] {
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<float>>(GetUnits());
    cadcam::krMeshConverter::DoubleToFloat(
        cadcam::krToolMeshCreator::GetMesh(*tool_, {.tolerance = tolerance_}), *mesh);
    mesh->ChangeUnits(GetUnits());
    toolMesh_->mesh = mesh;
  });
  return toolMesh_->mesh;
}

void mkdHeldTool::SetMesh(const Mesh& mesh) {
  mkdObjectOf::SetMesh(mesh);
  toolMesh_ = {};
}

void mkdHeldTool::DropGeometry() {
  mkdObjectOf::DropGeometry();
  look_ = {};
}

}  // namespace rigkit
