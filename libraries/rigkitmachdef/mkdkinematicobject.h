// The base of everything that a machine is made of: axes, transforms and bodies.
//
// Objects hang in a kinematic tree and are known by their names. Each has a coordinate system, the frame in
// which it stands, which it gets from the object that carries it. Lengths are in the object's units.
//
// A simulation may take an object over by giving it a node. From then on the object reads its placement,
// values and mesh there, hands on to it what it is given, and refuses to move anything itself.
#pragma once

#include "misc/krexception.h"
#include "rigkitmachdef/krmachineitemnode.h"

namespace rigkit {

class mkdCoordinateTransform;
class mkdFixture;
class mkdHeldTool;
class mkdInitialStock;
class mkdMountAdapter;
class mkdPolygonalGeometry;
class mkdRevolvingSet;
class mkdRotationalAxis;
class mkdStockGeometry;
class mkdTailStock;
class mkdToolpathGeometry;
class mkdTranslationalAxis;
class mkdWireEDMHead;
class mkdWorkPiece;
struct mkdKinematicNode;

// Every object calls the one operation of its own class. What a visitor doesn't override does nothing.
class KR_EXPORT mkdKOConstVisitor {
 public:
  virtual ~mkdKOConstVisitor();
  virtual void Visit(const mkdMountAdapter&) {}
  virtual void Visit(const mkdWireEDMHead&) {}
  virtual void Visit(const mkdInitialStock&) {}
  virtual void Visit(const mkdTailStock&) {}
  virtual void Visit(const mkdStockGeometry&) {}
  virtual void Visit(const mkdFixture&) {}
  virtual void Visit(const mkdWorkPiece&) {}
  virtual void Visit(const mkdTranslationalAxis&) {}
  virtual void Visit(const mkdRotationalAxis&) {}
  virtual void Visit(const mkdRevolvingSet&) {}
  virtual void Visit(const mkdCoordinateTransform&) {}
  virtual void Visit(const mkdHeldTool&) {}
  virtual void Visit(const mkdToolpathGeometry&) {}
  virtual void Visit(const mkdPolygonalGeometry&) {}
};

class KR_EXPORT mkdKinematicObject : public measures::krMeasurable {
 public:
  using Matrix = cadcam::krMatrix<float, 4, 4>;
  using Point = cadcam::krTPoint3d<float>;
  using Units = measures::krUnitsFactory::Units;

  mkdKinematicObject(const misc::krstring& name, Units units) : krMeasurable(units), name_(name) {}
  mkdKinematicObject& operator=(const mkdKinematicObject&) = delete;

  const misc::krstring& GetName() const { return name_; }
  const Matrix& GetCoordinateSystem() const {
    return HasMotrexHandle() ? motrexHandle_.GetGlobalMatrix() : coordinateSystem_;
  }
  // Moves the object and all that it carries.
  virtual void SetCoordinateSystem(const Matrix& matrix);

  virtual void AcceptVisitor(mkdKOConstVisitor& visitor) const = 0;
  // The copy stands in no tree and has no node. Without geometry, bodies come without mesh, file and look; a
  // held tool still makes its mesh from the tool.
  virtual misc::krAutoPointer<mkdKinematicObject> Clone(bool withoutGeometry = false) const = 0;

  bool HasMotrexHandle() const { return motrexHandle_.IsValidHandle(); }
  const motrex::krMachineItemNode& GetMotrexHandle() const { return motrexHandle_; }
  // An invalid handle lets the object go.
  void SetMotrexHandle(const motrex::krMachineItemNode& node) { motrexHandle_ = node; }
  // Gives the node the object's name.
  void UpdateNodeName();

 protected:
  mkdKinematicObject(const mkdKinematicObject& other)
      : krMeasurable(other), name_(other.name_), coordinateSystem_(other.coordinateSystem_) {}

  // Makes a copy one without geometry.
  virtual void DropGeometry() {}
  // Gives the matrix to the objects right below this one.
  void PropagateMatrix(const Matrix& matrix) const;
  // A view of the object's node; raises for a node of another type.
  template <class Node>
  Node CastMotrexHandle() const;

 private:
  friend struct mkdKinematicNode;

  misc::krstring name_;
  Matrix coordinateSystem_;
  const mkdKinematicNode* treeNode_ = nullptr;  // where changes go on to what the object carries
  motrex::krMachineItemNode motrexHandle_;
};

// A view of the same node. An invalid node gives an invalid view; one of a type that the view doesn't serve
// raises.
template <class Node>
Node CastNode(const motrex::krMachineItemNode& node) {
  Node view;
  if (!node.IsValidHandle()) return view;
  if (!Node::Serves(node.GetNodeType()))
    throw misc::krException(0, L"Cannot cast node " + node.ToString() + L" to " + Node::kName);
  view.AttachHandle(node.GetPImpl());
  return view;
}

template <class Node>
Node mkdKinematicObject::CastMotrexHandle() const {
  return CastNode<Node>(motrexHandle_);
}

// Gives a concrete class its place among the visitors' operations, and its clone.
template <class Object, class Base>
class mkdObjectOf : public Base {
 public:
  void AcceptVisitor(mkdKOConstVisitor& visitor) const override {
    visitor.Visit(static_cast<const Object&>(*this));
  }
  misc::krAutoPointer<mkdKinematicObject> Clone(bool withoutGeometry = false) const override {
    const auto copy = misc::MakeAutoPointer<Object>(static_cast<const Object&>(*this));
    if (withoutGeometry) static_cast<mkdObjectOf&>(*copy).DropGeometry();
    return copy;
  }

 protected:
  using Base::Base;
  using Base::DropGeometry;
};

}  // namespace rigkit
