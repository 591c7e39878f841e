/*
 * Builds and copies kinematic trees. Each node is owned by its parent's list, and in an attached
 * tree its object points back to it, which is the link along which matrices travel down. Cloning
 * runs from the top down, so that every copy finds its parent's copy in place.
 */
#include "rigkitmachdef/mkdkinematictree.h"

#include <algorithm>

namespace rigkit {

mkdKinematicNode::mkdKinematicNode(const Object& newObject, mkdKinematicNode* newParent, bool attach)
    : object(newObject), parent(newParent) {
  if (attach) object->treeNode_ = this;
}

mkdKinematicNode::~mkdKinematicNode() {
  // An object that was added to a later attached tree already points to its node there, and that
  // link has to outlive this one.
  if (object && object->treeNode_ == this) object->treeNode_ = nullptr;
}

namespace {

void CloneChildren(const mkdKinematicNode& source, mkdKinematicTree& target, mkdKinematicNode* parent,
                   bool withoutGeometry) {
  for (const auto& child : source.children) {
    mkdKinematicNode& copy = target.AddObject(child->object->Clone(withoutGeometry), parent);
    CloneChildren(*child, target, &copy, withoutGeometry);
  }
}

}  // namespace

mkdKinematicNode& mkdKinematicTree::AddObject(const Object& object, mkdKinematicNode* parent) {
  object.GetChecked();
  mkdKinematicNode& place = parent ? *parent : root_;
  place.children.push_back(std::make_unique<mkdKinematicNode>(object, &place, attach_));
  return *place.children.back();
}

void mkdKinematicTree::RemoveObject(const mkdKinematicNode& node) {
  std::erase_if(node.parent->children, [&](const auto& child) { return child.get() == &node; });
}

misc::krAutoPointer<mkdKinematicTree> mkdKinematicTree::Clone(bool withoutGeometry, bool attach) const {
  const auto copy = misc::MakeAutoPointer<mkdKinematicTree>(attach);
  CloneChildren(root_, *copy, nullptr, withoutGeometry);
  return copy;
}

}  // namespace rigkit
