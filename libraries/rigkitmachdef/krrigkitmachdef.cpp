/*
 * Keeps a machine as one kinematic tree for each magazine name, with a map beside each tree that
 * leads from object names to tree nodes. The map holds plain pointers into its tree, so whatever
 * adds or removes nodes has to change both in step; InsertObject, RemoveObject and the private
 * Clone do so. Lookups go through GetModule and FindObjectPosition, which raise for unknown names,
 * while MakeModule creates what is absent. The remaining content sits in data_ and is copied in
 * one piece.
 */
#include "rigkitmachdef/krrigkitmachdef.h"

#include <algorithm>

#include "misc/files/krfileutils.h"
#include "platform/os/files.h"
#include "platform/os/messagebox.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/mkdcoordinatetransform.h"

namespace rigkit {

namespace {

using misc::krstring;

// Enters what lies below the node but not the node itself, so Clone can pass a tree's root and get
// all objects under it.
void RegisterSubtree(const mkdKinematicNode& node, krRigkitMachDef::ObjectMap& objects) {
  for (const auto& child : node.children) {
    objects[child->object->GetName()] = {krObjGetType::GetType(*child->object), child.get()};
    RegisterSubtree(*child, objects);
  }
}

// Unlike RegisterSubtree this includes the node itself. It reads the names from the nodes, so it
// has to run while they still exist.
void UnregisterSubtree(const mkdKinematicNode& node, krRigkitMachDef::ObjectMap& objects) {
  for (const auto& child : node.children) UnregisterSubtree(*child, objects);
  objects.erase(node.object->GetName());
}

// Turns the coordinate systems that objects got from their carriers into those in the carriers.
void DetachFrames(const mkdKinematicNode& node) {
  const auto* carrier = dynamic_cast<const mkdCoordinateTransform*>(node.object.Get());
  for (const auto& child : node.children) {
    // Goes deeper before the child is changed, so that the grandchildren are worked out from the
    // matrix that the child propagated while still attached.
    DetachFrames(*child);
    if (!carrier) continue;
    const krRigkitMachDef::Matrix &frame = child->object->GetCoordinateSystem(),
                                  &given = carrier->GetPropagatedMatrix();
    // Example: with a carrier that hands on a shift of 100 along X and a child at 130, the child
    // is left with 30. Equal matrices give the default matrix outright, which spares them the
    // rounding of an inverse and a product.
    child->object->SetCoordinateSystem(frame == given ? krRigkitMachDef::Matrix() : given.Inverse() * frame);
  }
}

// Into the coordinate system that its carrier hands on. What was placed before it was added keeps its place.
void PlaceOnCarrier(mkdKinematicObject& object, const mkdKinematicNode& place) {
  const auto* carrier = dynamic_cast<const mkdCoordinateTransform*>(place.object.Get());
  // A handle on either side leaves the object's coordinate system untouched.
  if (!carrier || carrier->HasMotrexHandle() || object.HasMotrexHandle()) return;
  // The default matrix counts as not placed yet.
  if (object.GetCoordinateSystem() == krRigkitMachDef::Matrix())
    object.SetCoordinateSystem(carrier->GetPropagatedMatrix());
}

}  // namespace

// The main tree is made at once under the empty name, so lookups with the default magazine
// argument find a module even in an empty definition.
krRigkitMachDef::krRigkitMachDef(Units units, bool attach) : krMeasurable(units), attach_(attach) {
  MakeModule({});
}

// The factor is not multiplied into anything here. Objects and definitions convert themselves to
// the units and learn just whether the factor is exactly 1.0.
void krRigkitMachDef::Scale(Units units, const double& factor) {
  for (const auto& [magazine, module] : modules_) {
    for (const auto& [name, entry] : module.objects) {
      entry.position->object->ChangeUnits(units, factor == 1.0);
    }
  }
  for (krGenericPostDef& definition : data_.postDefinitions) definition.ChangeUnits(units, factor == 1.0);
}

// The conversion works on a copy that is moved in at the end, so the caller's list stays as it is,
// and an exception halfway leaves the former definitions in place.
void krRigkitMachDef::SetPostDefinitions(const std::vector<krGenericPostDef>& definitions) {
  std::vector<krGenericPostDef> converted = definitions;
  for (krGenericPostDef& definition : converted) definition.ChangeUnits(GetUnits());
  data_.postDefinitions = std::move(converted);
}

misc::krAutoPointer<krRigkitMachDef> krRigkitMachDef::Clone(bool withoutGeometry) const {
  return Clone(withoutGeometry, attach_);
}

misc::krAutoPointer<krRigkitMachDef> krRigkitMachDef::CloneUnattached() const {
  return Clone(true, false);
}

// The maps can't be copied along, as their pointers lead into the source's trees; they are built
// anew from the cloned nodes.
misc::krAutoPointer<krRigkitMachDef> krRigkitMachDef::Clone(bool withoutGeometry, bool attach) const {
  const auto copy = misc::MakeAutoPointer<krRigkitMachDef>(GetUnits(), attach);
  for (const auto& [magazine, module] : modules_) {
    KinematicModule& target = copy->modules_[magazine];
    target.tree = module.tree->Clone(withoutGeometry, attach);
    // Needed just for the step from attached to unattached. In a source that is already unattached
    // the coordinate systems are relative to their carriers, and a second conversion would spoil
    // them.
    if (attach_ && !attach) DetachFrames(target.tree->GetRoot());
    RegisterSubtree(target.tree->GetRoot(), target.objects);
  }
  // Takes the kept file bytes and the list of missing files along, so the copy answers
  // GetFileBytes for those paths as the source does.
  copy->data_ = data_;
  return copy;
}

void krRigkitMachDef::AddCollisionGroup(const krstring& name, const Names& group1, const Names& group2,
                                        bool skipCheck) {
  pairCollisionGroup pair{name, group1, group2};
  if (!skipCheck) {
    const auto isUnfit = [&](const krstring& object) { return !CheckCollisionObject(object); };
    // Both groups are filtered in any case, so the user hears of the unfit names in both, once for
    // each occurrence.
    const size_t dropped = std::erase_if(pair.group1, isUnfit) + std::erase_if(pair.group2, isUnfit);
    // Example: of {A, B} and {C} with B unknown, dropped is 1 and the pair is kept as {A} and {C}.
    // Of {A} and {B} the second group ends up empty, and the return leaves an earlier pair of this
    // name as it was. A group that came in empty doesn't stop the pair as long as nothing was
    // dropped.
    if (dropped > 0 && (pair.group1.empty() || pair.group2.empty())) return;
  }
  data_.collisionGroups[name] = pair;
}

// Just names in the main tree pass. The check shows a message to the user as a side effect, so it
// is no silent query.
bool krRigkitMachDef::CheckCollisionObject(const krstring& name) const {
  if (ObjectExists(name)) return true;
  const krstring text = IsMagazineObject(name)
                            ? L"Magazine based object (" + name +
                                  L") can't be used in collision checking groups and will be ignored. Please "
                                  L"reference mount adapters instead."
                            : L"Undefined collision object: " + name;
  os::ShowWarning(text.Wide());
  return false;
}

void krRigkitMachDef::AddPreprocessor(const krRigKitPreprocessor& preprocessor) {
  AddReferencedFile(preprocessor.fileName);
  data_.preprocessors.push_back(preprocessor);
}

void krRigkitMachDef::AddReferencedFile(const krstring& path) {
  // Has to come before GetFileBytes, which answers with nothing for paths in this set. That way
  // adding a path again gives a file that was missing a new chance.
  data_.missingFiles.erase(path);
  // Tests the pointer and not the length, so an empty file counts as present. For a path that was
  // kept before, this returns the bytes of the first time.
  if (const FileBytes bytes = GetFileBytes(path))
    data_.referencedFiles[path] = bytes;
  else
    data_.missingFiles.insert(path);
}

// Asks the kept bytes first, then the list of missing files, and the disk last. Both lists are
// keyed by the path as given, not by the spelling that the search finds.
krRigkitMachDef::FileBytes krRigkitMachDef::GetFileBytes(const krstring& path) const {
  const auto kept = data_.referencedFiles.find(path);
  if (kept != data_.referencedFiles.end()) return kept->second;
  if (data_.missingFiles.contains(path)) return {};
  const krstring found = misc::krFileUtils::FindIgnoringCase(path);
  // Files that the system makes up, as in /proc, are of no size but may never end.
  const bool isEmpty = misc::krFileUtils::GetFileSize64(found) == 0;
  // Size 0 leads to an empty string, which still becomes a valid pointer; a failed read gives an
  // empty one.
  auto bytes = isEmpty ? std::string() : os::ReadFile(found.Wide());
  return bytes ? misc::MakeAutoPointer<const std::string>(std::move(*bytes)) : FileBytes();
}

krRigkitMachDef::Names krRigkitMachDef::GetMagazineNames() const {
  Names names;
  for (const auto& [magazine, module] : modules_) {
    if (!magazine.IsEmpty()) names.push_back(magazine);
  }
  return names;
}

// Raises for an unknown magazine and creates nothing, which keeps queries from adding modules.
const krRigkitMachDef::KinematicModule& krRigkitMachDef::GetModule(const krstring& magazine) const {
  const auto found = modules_.find(magazine);
  if (found == modules_.end()) throw krRigKitMachDefSemanticException(176, magazine);
  return found->second;
}

// Safe to call repeatedly: an existing tree is kept. References to a module stay valid when others
// are added, as std::map doesn't move its elements.
krRigkitMachDef::KinematicModule& krRigkitMachDef::MakeModule(const krstring& magazine) {
  KinematicModule& module = modules_[magazine];
  if (!module.tree) module.tree = misc::MakeAutoPointer<mkdKinematicTree>(attach_);
  return module;
}

const krRigkitMachDef::ObjectMap& krRigkitMachDef::GetObjectMap(const krstring& magazine) const {
  return GetModule(magazine).objects;
}

const mkdKinematicTree& krRigkitMachDef::GetKinematicTree(const krstring& magazine) const {
  return *GetModule(magazine).tree;
}

const mkdKinematicTree& krRigkitMachDef::GetMagazineTree(const krstring& magazine) const {
  if (magazine.IsEmpty()) throw krRigKitMachDefSemanticException(176, magazine);
  return GetKinematicTree(magazine);
}

bool krRigkitMachDef::ObjectExists(const krstring& name, const krstring& magazine) const {
  return GetObjectMap(magazine).contains(name);
}

// The main tree is among the modules searched, so its names are ruled out first.
bool krRigkitMachDef::IsMagazineObject(const krstring& name) const {
  return !ObjectExists(name) && std::any_of(modules_.begin(), modules_.end(), [&](const auto& module) {
    return module.second.objects.contains(name);
  });
}

// Example: with Table in the main tree and Drill in magazine M1, Table is free nowhere. Drill is
// taken in the main tree and in M1, but free in M2, even if M2 doesn't exist yet.
bool krRigkitMachDef::IsNameFree(const krstring& name, const krstring& magazine) const {
  if (ObjectExists(name)) return false;
  if (magazine.IsEmpty()) return !IsMagazineObject(name);
  const auto module = modules_.find(magazine);
  return module == modules_.end() || !module->second.objects.contains(name);
}

// Gives a changeable node from a const method, because the map stores pointers to non-const nodes.
// Changing the children directly would bypass the map.
mkdKinematicNode& krRigkitMachDef::FindObjectPosition(const krstring& name, const krstring& magazine) const {
  const ObjectMap& objects = GetObjectMap(magazine);
  const auto found = objects.find(name);
  if (found == objects.end()) throw krRigKitMachDefSemanticException(10, name);
  return *found->second.position;
}

const krRigkitMachDef::Object& krRigkitMachDef::GetObject(const krstring& name,
                                                          const krstring& magazine) const {
  return FindObjectPosition(name, magazine).object;
}

// Searches the parent's children, so the object itself can be the answer, and the order of the
// children decides between several.
krRigkitMachDef::Object krRigkitMachDef::FindSibling(const krstring& name, const krstring& magazine,
                                                     krObjType type) const {
  for (const auto& sibling : FindObjectPosition(name, magazine).parent->children) {
    if (krObjGetType::GetType(*sibling->object) == type) return sibling->object;
  }
  return {};
}

// The check in front turns an unknown name into an empty result instead of error 10. An unknown
// magazine still raises 176.
krRigkitMachDef::Object krRigkitMachDef::FindStockChild(const krstring& name,
                                                        const krstring& magazine) const {
  return ObjectExists(name, magazine) ? FindSibling(name, magazine, StockGeometry) : Object();
}

krRigkitMachDef::Object krRigkitMachDef::FindInitialStockChild(const krstring& name,
                                                               const krstring& magazine) const {
  return FindSibling(name, magazine, InitialStock);
}

void krRigkitMachDef::AddObject(const Object& object, const Object& parent, const krstring& magazine) {
  MakeModule(magazine);
  // Wider than the check in InsertObject: a name in the main tree blocks a magazine object, and
  // the other way round.
  if (!IsNameFree(object->GetName(), magazine)) throw krRigKitMachDefSemanticException(48, object->GetName());
  InsertObject(object, parent, magazine);
}

void krRigkitMachDef::InsertObject(const Object& object, const Object& parent, const krstring& magazine) {
  const krstring& name = object->GetName();
  KinematicModule& module = MakeModule(magazine);
  // Without this the assignment below would overwrite the entry, and the older node would stay in
  // the tree with no name leading to it.
  if (module.objects.contains(name)) throw krRigKitMachDefSemanticException(48, name);
  // The parent is looked up before the tree is touched, so an unknown one raises 10 and adds no
  // object.
  mkdKinematicNode* place = parent ? &FindObjectPosition(parent->GetName(), magazine) : nullptr;
  // The right side is evaluated first, so the name is entered once the tree has returned the node.
  module.objects[name] = {krObjGetType::GetType(*object), &module.tree->AddObject(object, place)};
  if (attach_ && place) PlaceOnCarrier(*object, *place);
}

void krRigkitMachDef::RemoveObject(const krstring& name, const krstring& magazine) {
  const mkdKinematicNode& position = FindObjectPosition(name, magazine);
  KinematicModule& module = MakeModule(magazine);
  // Must come before the tree removes the node, since the names are read through position, which
  // must not be used after the removal.
  UnregisterSubtree(position, module.objects);
  module.tree->RemoveObject(position);
}

}  // namespace rigkit
