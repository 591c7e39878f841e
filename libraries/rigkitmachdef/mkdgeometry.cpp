/*
 * Keeps a body's look and mesh in step with the node that a simulation may have attached. The
 * setters write to the node and then to the body's own fields, while GetMesh prefers what a
 * machine geometry node shows. GiveToNode decides by the node's type what a mesh means there: a
 * flag for a tool, a flag and perhaps a mesh for stock, and a mesh for the rest.
 */
#include "rigkitmachdef/mkdgeometry.h"

namespace rigkit {

void mkdGeometry::SetCoordinateSystem(const Matrix& matrix) {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdGeometry::SetCoordinateSystem");
  mkdKinematicObject::SetCoordinateSystem(matrix);
}

void mkdGeometry::SetAppearance(const mmedia::krAppearance& appearance) {
  if (HasMotrexHandle()) {
    const mmedia::krColor& color = appearance.GetColor();
    CastMotrexHandle<motrex::krGeometryNode>().GetDisplayInfo() = {{color.red, color.green, color.blue},
                                                                   appearance.GetTransparency(),
                                                                   appearance.GetReflectivity(),
                                                                   appearance.GetReflectionImageFile()};
  }
  appearance_ = appearance;
  // The first look set is kept as the defined one, and later looks leave it alone. DropGeometry
  // clears the flag, so the next look after it is kept again.
  if (!isAppearanceDefined_) definedAppearance_ = appearance;
  isAppearanceDefined_ = true;
}

void mkdGeometry::DropGeometry() {
  appearance_ = definedAppearance_ = {};
  isAppearanceDefined_ = false;
  fileName_ = {};
}

// The qualified call is not virtual, so copying a held tool does not build its tool mesh here.
mkdPolygonalGeometry::mkdPolygonalGeometry(const mkdPolygonalGeometry& other)
    : mkdObjectOf(other), mesh_(other.mkdPolygonalGeometry::GetMesh()), headerData_(other.headerData_) {}

void mkdPolygonalGeometry::Scale(Units units, const double& factor) {
  if (!mesh_) return;
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<float>>(*mesh_);
  mesh->ChangeUnits(units, factor == 1.0);
  mesh_ = mesh;
  // A body that is empty itself must not wipe out what the simulation shows in its place.
  if (mesh_->GetNumberOfTriangles() > 0 && HasMotrexHandle() &&
      motrex::krMachineGeometryNode::Serves(GetMotrexHandle().GetNodeType()))
    GiveToNode(mesh_);
}

mkdGeometry::Mesh mkdPolygonalGeometry::GetMesh() const {
  if (HasMotrexHandle() && motrex::krMachineGeometryNode::Serves(GetMotrexHandle().GetNodeType())) {
    const auto node = CastMotrexHandle<motrex::krMachineGeometryNode>();
    const auto& meshes = node.GetMeshes();
    // A node whose first mesh is missing or has no triangles does not count; the body's own mesh
    // is returned then.
    if (!meshes.empty() && meshes.front() && meshes.front()->GetNumberOfTriangles() > 0)
      return meshes.front();
  }
  return mesh_;
}

void mkdPolygonalGeometry::SetMesh(const Mesh& mesh) {
  // The node comes first: if it raises, the body keeps its old mesh.
  if (HasMotrexHandle()) GiveToNode(mesh);
  mesh_ = mesh;
}

void mkdPolygonalGeometry::SetMesh(const Mesh& mesh, const misc::krstring& fileName) {
  SetMesh(mesh);
  SetFileName(fileName);
}

// Tools are made by the simulation itself; it only learns whether there is one.
void mkdPolygonalGeometry::GiveToNode(const Mesh& mesh) const {
  const motrex::krNodeType type = GetMotrexHandle().GetNodeType();
  if (motrex::krToolNode::Serves(type)) {
    CastMotrexHandle<motrex::krToolNode>().SetIsActive(mesh && mesh->GetNumberOfTriangles() > 0);
  } else if (motrex::krStockNode::Serves(type)) {
    auto stock = CastMotrexHandle<motrex::krStockNode>();
    // A mesh without an initialized bounding box counts as no stock: the node is switched off and
    // is given no mesh.
    const bool isActive = mesh && mesh->GetBoundingBox().IsInitialized();
    stock.SetIsActive(isActive);
    if (isActive) stock.SetStockMesh(mesh);
  } else {
    mesh.GetChecked();
    CastMotrexHandle<motrex::krMachineGeometryNode>().SetMeshes({mesh});
  }
}

void mkdPolygonalGeometry::DropGeometry() {
  mkdObjectOf::DropGeometry();
  mesh_ = {};
  headerData_ = {};
}

}  // namespace rigkit
