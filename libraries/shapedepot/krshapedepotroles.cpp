// The geometry of a job, as a host sets and reads it.
#include "cadcam/toolparts/krmeshsoliddefinition.h"
#include "cadcam/toolparts/krtoolpartdefinition.h"
#include "shapedepot/krshapedepotint.h"

#define KR_ROLE(Role, Type, IsPresent)                 \
  bool krShapeDepot::IsPresent() const {               \
    return impl_->geoSet.IsPresent();                  \
  }                                                    \
  krRole<Type> krShapeDepot::Get##Role() const {       \
    return impl_->geoSet.Get##Role();                  \
  }                                                    \
  void krShapeDepot::Set##Role(const Type& geometry) { \
    impl_->geoSet.Set##Role(geometry);                 \
  }                                                    \
  void krShapeDepot::Remove##Role() {                  \
    impl_->geoSet.Remove##Role();                      \
  }
KR_GEOMETRY_ROLES(KR_ROLE)

#define KR_LIST(Entry, List, Type, Class)                             \
  void krShapeDepot::Add##Entry(const Type& geometry) {               \
    impl_->geoSet.List.Add(geometry);                                 \
  }                                                                   \
  bool krShapeDepot::Are##Entry##Present(size_t index) const {        \
    return impl_->geoSet.List.IsPresent(index);                       \
  }                                                                   \
  bool krShapeDepot::Are##List##Present() const {                     \
    return impl_->geoSet.List.IsAnyPresent();                         \
  }                                                                   \
  krRole<Type> krShapeDepot::Get##Entry(size_t index) const {         \
    return impl_->geoSet.List.Get(index);                             \
  }                                                                   \
  std::vector<krRole<Type>> krShapeDepot::Get##List() const {         \
    return impl_->geoSet.List.GetAll();                               \
  }                                                                   \
  size_t krShapeDepot::Get##List##Count() const {                     \
    return impl_->geoSet.List.Size();                                 \
  }                                                                   \
  void krShapeDepot::Set##Entry(const Type& geometry, size_t index) { \
    impl_->geoSet.List.Set(geometry, index);                          \
  }                                                                   \
  void krShapeDepot::Set##List(const std::vector<Type>& geometries) { \
    impl_->geoSet.List.SetAll(geometries);                            \
  }                                                                   \
  void krShapeDepot::Remove##Entry(size_t index) {                    \
    impl_->geoSet.List.Empty(index);                                  \
  }                                                                   \
  void krShapeDepot::Delete##Entry(size_t index) {                    \
    impl_->geoSet.List.Erase(index);                                  \
  }                                                                   \
  void krShapeDepot::Delete##List() {                                 \
    impl_->geoSet.List.Clear();                                       \
  }
KR_GEOMETRY_LISTS(KR_LIST)

#define KR_GROUP(Group)                                      \
  const kr##Group& krShapeDepot::Get##Group() const {        \
    return impl_->geoSet.Group;                              \
  }                                                          \
  void krShapeDepot::Set##Group(const kr##Group& geometry) { \
    impl_->geoSet.Group = geometry;                          \
  }
KR_GEOMETRY_GROUPS(KR_GROUP)

namespace {

bool IsMesh(const cadcam::krToolPartDefinition& part) {
  return dynamic_cast<const cadcam::krMeshSolidDefinition*>(&part.GetSolidDefinition()) != nullptr;
}

krRole<krMeshArray> GetPartMesh(const cadcam::krToolPartDefinition& part) {
  const auto array = misc::MakeAutoPointer<krMeshArray>();
  array->AddMesh(*cadcam::ExtractSolid<cadcam::krMeshSolidDefinition>(part.GetSolidDefinition()).GetMesh());
  return array;
}

}  // namespace

bool krShapeDepot::IsArborArrayPresent() const {
  return IsMesh(impl_->tool->GetArbor());
}
bool krShapeDepot::IsHolderArrayPresent() const {
  return IsMesh(impl_->tool->GetHolder());
}
krRole<krMeshArray> krShapeDepot::GetArborMesh() const {
  return GetPartMesh(impl_->tool->GetArbor());
}
krRole<krMeshArray> krShapeDepot::GetHolderMesh() const {
  return GetPartMesh(impl_->tool->GetHolder());
}

void krShapeDepot::SetOriginalToolPath(const cadcam::krToolPath& toolPath) {
  impl_->originalToolPath = misc::MakeAutoPointer<cadcam::krToolPath>(toolPath.Clone());
}

cadcam::krToolPath krShapeDepot::GetOriginalToolPath() const {
  if (!impl_->originalToolPath) throw krKRShapeDepotException(2029);
  return impl_->originalToolPath->Clone();
}

bool krShapeDepot::HasOriginalToolPathSet() const {
  return impl_->originalToolPath.IsSet();
}
void krShapeDepot::RemoveOriginalToolPath() {
  impl_->originalToolPath = {};
}

void krShapeDepot::SetOriginalTPOrthoList(const krOrthoList& list) {
  krOrthoList copy = list;
  if (!impl_->originalTPOrthoList) impl_->originalTPOrthoList = misc::MakeAutoPointer<krOrthoList>();
  *impl_->originalTPOrthoList = std::move(copy);  // the host may have a reference to it
}

void krShapeDepot::SetOrthoAtParameterization(double parameter, const cadcam::krTPoint3d<double>& direction) {
  if (!impl_->originalTPOrthoList) impl_->originalTPOrthoList = misc::MakeAutoPointer<krOrthoList>();
  (*impl_->originalTPOrthoList)[parameter] = direction;
}

const krShapeDepot::krOrthoList& krShapeDepot::GetOriginalTPOrthoList() const {
  return *impl_->originalTPOrthoList;
}

bool krShapeDepot::HasOriginalTPOrthoList() const {
  return impl_->originalTPOrthoList && !impl_->originalTPOrthoList->empty();
}

void krShapeDepot::RemoveOriginalTPOrthoList() {
  impl_->originalTPOrthoList = {};
}
