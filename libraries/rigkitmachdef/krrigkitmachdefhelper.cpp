/*
 * Answers questions about the objects of a machine and mounts magazines into its main tree.
 * Selections by kind run over an object map and so come in name order, while searches by place
 * follow the nodes' parent and children links. Functions that use Find treat an unknown name as an
 * empty or false result, and those that use FindObjectPosition raise 10 for it. Mounting changes
 * the tree through the machine's own methods, which keep its map in step.
 */
#include "rigkitmachdef/krrigkitmachdefhelper.h"

#include <algorithm>

#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/mkdcoordinatetransform.h"

namespace rigkit {

namespace {

using Names = krRigkitMachDefHelper::Names;
using misc::krstring;

// The preferred name if it is there, else the first.
krstring PickName(const Names& names, const krstring& preferred) {
  if (names.empty() || std::find(names.begin(), names.end(), preferred) != names.end())
    return names.empty() ? krstring() : preferred;
  return names.front();
}

// Null for an unknown name, which lets the callers return something empty instead of raising.
const mkdKinematicNode* Find(const krRigkitMachDef::ObjectMap& objects, const krstring& name) {
  const auto found = objects.find(name);
  return found == objects.end() ? nullptr : found->second.position;
}

// Depth first and without the node itself: a child's whole subtree comes before the next child.
// Example: if B and D are children of A, and C hangs below B, the order is B, C, D.
void Collect(const mkdKinematicNode& node, krObjType type, Names& names) {
  for (const auto& child : node.children) {
    if (krObjGetType::GetType(*child->object) == type) names.push_back(child->object->GetName());
    Collect(*child, type, names);
  }
}

void AddSubtree(krRigkitMachDef& machine, const mkdKinematicNode& node,
                const krRigkitMachDef::Object& parent) {
  // Parents go in before their children, because InsertObject looks the parent up by name in the
  // main tree. AddObject would not do: these names are still held by the magazine, so it would
  // raise 48.
  machine.InsertObject(node.object, parent);
  for (const auto& child : node.children) AddSubtree(machine, *child, node.object);
}

}  // namespace

// Example: HeldTool and WorkPiece add up to the mask 20. A workpiece has 16, and 16 & 20 is not 0,
// so it is taken; a fixture has 1024 and is left out. A mask of 0 takes all kinds.
Names krRigkitMachDefHelper::GetObjectNames(const ObjectMap& objects, uint32_t mask) {
  Names names;
  for (const auto& [name, entry] : objects) {
    if (mask == 0 || (entry.typeBit & mask)) names.push_back(name);
  }
  return names;
}

krstring krRigkitMachDefHelper::GetToolObjectName(const ObjectMap& objects) {
  return PickName(GetObjectNames(objects, HeldTool), L"tool");
}

// The name workpiece wins over werkstueck, and that over the first in name order. Example: from a
// and werkstueck the first pick is a, so the second pick runs and finds werkstueck. Without
// workpieces the result is empty.
krstring krRigkitMachDefHelper::GetWorkpieceObjectName(const ObjectMap& objects) {
  const Names names = GetObjectNames(objects, WorkPiece);
  const krstring first = PickName(names, L"workpiece");
  return first == krstring(L"workpiece") ? first : PickName(names, L"werkstueck");
}

krstring krRigkitMachDefHelper::GetWorkpieceOfObject(const ObjectMap& objects, const krstring& name) {
  const Names names = GetObjectNames(objects, WorkPiece);
  // A workpiece stands for itself, even if another one that sorts before it hangs below it.
  if (std::find(names.begin(), names.end(), name) != names.end()) return name;
  for (const krstring& workpiece : names) {
    if (IsInSubtree(objects, name, workpiece)) return workpiece;
  }
  throw krRigKitMachDefSemanticException(178, name);
}

// Climbs from the name towards the tree's root until it meets the wanted top. An object counts as
// part of its own subtree, and an unknown name on either side gives false.
bool krRigkitMachDefHelper::IsInSubtree(const ObjectMap& objects, const krstring& root,
                                        const krstring& name) {
  const mkdKinematicNode* top = Find(objects, root);
  const mkdKinematicNode* node = top ? Find(objects, name) : nullptr;
  while (node && node != top) node = node->parent;
  return node != nullptr;
}

Names krRigkitMachDefHelper::CollectDescendantNames(const ObjectMap& objects, const krstring& name,
                                                    krObjType type) {
  Names names;
  if (const mkdKinematicNode* node = Find(objects, name)) Collect(*node, type, names);
  return names;
}

// The first in depth-first order, which can lie deeper than a match among the later children.
krstring krRigkitMachDefHelper::FindDescendantOfType(const ObjectMap& objects, const krstring& name,
                                                     krObjType type) {
  const Names names = CollectDescendantNames(objects, name, type);
  return names.empty() ? krstring() : names.front();
}

// Looks one level down, unlike FindDescendantOfType.
krstring krRigkitMachDefHelper::FindChildOfType(const ObjectMap& objects, const krstring& name,
                                                krObjType type) {
  if (const mkdKinematicNode* node = Find(objects, name)) {
    for (const auto& child : node->children) {
      if (krObjGetType::GetType(*child->object) == type) return child->object->GetName();
    }
  }
  return {};
}

krRigkitMachDef::Object krRigkitMachDefHelper::GetParentObject(const krRigkitMachDef& machine,
                                                               const krstring& name,
                                                               const krstring& magazine) {
  const mkdKinematicNode* node = Find(machine.GetObjectMap(magazine), name);
  return node ? node->parent->object : Object();
}

misc::krAutoPointer<mkdCoordinateTransform> krRigkitMachDefHelper::GetParentTransform(
    const krRigkitMachDef& machine, const krstring& name) {
  const Object& parent = machine.FindObjectPosition(name).parent->object;
  // The kind is checked before the cast, so an axis gives an empty result whatever it derives
  // from. The empty parent object has to be caught first, as GetType needs an object.
  if (!parent || !(krObjGetType::GetType(*parent) & (CoordinateTransform | MountAdapter))) return {};
  return parent.DynamicCast<mkdCoordinateTransform>();
}

std::vector<krRigkitMachDef::Object> krRigkitMachDefHelper::CollectAncestors(const krRigkitMachDef& machine,
                                                                             const krstring& name,
                                                                             uint32_t mask) {
  std::vector<Object> ancestors;
  // Starts at the parent, so the object itself is left out, and stops at the node without a
  // parent, so the root is too. A mask of 0 selects nothing here, unlike in GetObjectNames.
  for (const mkdKinematicNode* node = machine.FindObjectPosition(name).parent; node->parent;
       node = node->parent) {
    if (krObjGetType::GetType(*node->object) & mask) ancestors.push_back(node->object);
  }
  // Collected from the nearest outwards, but returned with the outermost first.
  std::reverse(ancestors.begin(), ancestors.end());
  return ancestors;
}

void krRigkitMachDefHelper::MountMagazine(krRigkitMachDef& machine, const krstring& target,
                                          const krstring& magazine) {
  // An unknown target is passed over without an error.
  if (!machine.ObjectExists(target)) return;
  // Fetched before anything is removed, so an empty or unknown magazine name raises 176 while the
  // target still has its objects.
  const mkdKinematicTree& tree = machine.GetMagazineTree(magazine);
  // Also frees the names of what was mounted before, so the same magazine can be mounted again
  // without error 48.
  RemoveDescendants(machine, target);
  const Object& carrier = machine.GetObject(target);
  for (const auto& top : tree.GetRoot().children) AddSubtree(machine, *top, carrier);
  // What hung elsewhere before comes with the place that it had there.
  if (!carrier->HasMotrexHandle()) carrier->SetCoordinateSystem(carrier->GetCoordinateSystem());
}

// Takes away all that the object carries, but not the object, and raises 10 if it is unknown.
// RemoveObject changes the list of children, so the loop asks for the first one anew instead of
// iterating.
void krRigkitMachDefHelper::RemoveDescendants(krRigkitMachDef& machine, const krstring& name) {
  const mkdKinematicNode& node = machine.FindObjectPosition(name);
  while (!node.children.empty()) machine.RemoveObject(node.children.front()->object->GetName());
}

}  // namespace rigkit
