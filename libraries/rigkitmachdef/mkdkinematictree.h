// The tree in which the objects of a machine hang below the objects that carry them.
#pragma once

#include <memory>
#include <vector>

#include "rigkitmachdef/mkdkinematicobject.h"

namespace rigkit {

// An object's place in a tree.
struct KR_EXPORT mkdKinematicNode {
  using Object = misc::krAutoPointer<mkdKinematicObject>;

  mkdKinematicNode() = default;
  mkdKinematicNode(const Object& newObject, mkdKinematicNode* newParent, bool attach);
  mkdKinematicNode(const mkdKinematicNode&) = delete;
  mkdKinematicNode& operator=(const mkdKinematicNode&) = delete;
  ~mkdKinematicNode();

  Object object;                                            // empty only at the tree's root
  mkdKinematicNode* parent = nullptr;                       // null only at the tree's root
  std::vector<std::unique_ptr<mkdKinematicNode>> children;  // in the order in which they were added
};

class KR_EXPORT mkdKinematicTree {
 public:
  using Object = mkdKinematicNode::Object;

  // In an attached tree a change of an object's coordinate system moves all that it carries. An object that
  // is added to several attached trees moves what it carries in the last one.
  explicit mkdKinematicTree(bool attach) : attach_(attach) {}

  const mkdKinematicNode& GetRoot() const { return root_; }
  // Adds the last child of a node, without one a top object. The new node stays where it is until it is
  // removed.
  mkdKinematicNode& AddObject(const Object& object, mkdKinematicNode* parent = nullptr);
  // With all that the object carries.
  void RemoveObject(const mkdKinematicNode& node);

  // The same shape with clones of all objects.
  misc::krAutoPointer<mkdKinematicTree> Clone(bool withoutGeometry, bool attach) const;

 private:
  mkdKinematicNode root_;
  bool attach_;
};

}  // namespace rigkit
