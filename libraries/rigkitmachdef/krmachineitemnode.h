// The items of a simulated machine, as a machine definition sees them.
//
// Nodes are handles: their copies, and the views of the derived classes, share one record. Who simulates
// writes the record; a definition's object that has a node reads its values there.
#pragma once

#include <array>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "mathdef/krmatrix.h"

namespace motrex {

// The simulation tells kinds of tools and of machine parts apart; here they are alike.
enum class krNodeType : int32_t {
  // ToString shows these numbers in messages. They have gaps, so they can't serve as indexes.
  RotationAxis = 0,
  TranslationAxis = 1,
  MachineGeometry = 3,
  Stock = 4,
  Tool = 5,
  Transformation = 6,
  MachineGeometry2 = 13,
  MachineGeometry3 = 14,
  Tool2 = 15,
  Tool3 = 16,
  OtherGeometry = 17
};

// Part of a node's record. krGeometryNode hands it out for changing, and each handle of that node
// sees the change.
struct krDisplayInfo {
  std::array<float, 3> color{};  // red, green, blue
  float transparency = 0;        // 1 is invisible
  float reflectivity = 0;
  misc::krstring reflectionBitmapFileName;
};

// One record serves all types of nodes, and each view offers the fields that suit its own. Nothing
// here ties a field to the type.
struct krMachineItemNodeImpl {
  using Matrix = cadcam::krMatrix<float, 4, 4>;
  using Point = cadcam::krTPoint3d<float>;
  using Mesh = misc::krAutoPointer<const cadcam::krTMesh<float>>;

  // Has no default: who makes a record must give the type, by which the views' Serves functions
  // decide.
  krNodeType type;
  misc::krstring name{};
  Matrix globalMatrix{}, baseMatrix{};
  Point axis{0, 0, 1}, rotationPoint{};
  // The setters check nothing, so neither the order of the limits nor an initial value between
  // them is assured.
  float value = 0, minValue = 0, maxValue = 0, initialValue = 0;
  std::vector<Mesh> meshes{};
  bool isActive = false;
  krDisplayInfo displayInfo{};
};

// Views add functions but no data, so a view can be copied to this class and its record attached
// to another view without loss. Attaching doesn't compare types; ask the view's Serves first.
class KR_EXPORT krMachineItemNode {
 public:
  using Impl = misc::krAutoPointer<krMachineItemNodeImpl>;
  using Matrix = krMachineItemNodeImpl::Matrix;
  using Point = krMachineItemNodeImpl::Point;
  using Mesh = krMachineItemNodeImpl::Mesh;

  // Invalid until AttachHandle gives it a record.
  krMachineItemNode() = default;
  explicit krMachineItemNode(const Impl& impl) : impl_(impl) {}
  // Redirects this handle alone; its copies keep the former record.
  void AttachHandle(const Impl& impl) { impl_ = impl; }

  // Everything else asked of an invalid handle raises.
  bool IsValidHandle() const { return impl_.IsSet(); }
  // Passed to the AttachHandle of another view, it makes both work on the same record.
  const Impl& GetPImpl() const { return impl_; }
  krNodeType GetNodeType() const { return impl_->type; }
  // Name and type, for messages.
  misc::krstring ToString() const;
  // Refers into the record, so it shows later changes and mustn't outlive the record.
  const Matrix& GetGlobalMatrix() const { return impl_->globalMatrix; }
  void SetName(const misc::krstring& name) { impl_->name = name; }

 protected:
  Impl impl_;
};

// Each view says which types of nodes it serves.
struct krTransformationNode : krMachineItemNode {
  static constexpr const wchar_t* kName = L"TransformationNode";
  // Static, so that a type can be tested before there is a view. Each view hides the Serves of its
  // base with its own.
  static bool Serves(krNodeType type) { return type == krNodeType::Transformation; }

  void SetBaseMatrix(const Matrix& matrix) { impl_->baseMatrix = matrix; }
};

struct krAxisNode : krMachineItemNode {
  static constexpr const wchar_t* kName = L"AxisNode";
  static bool Serves(krNodeType type) {
    return type == krNodeType::RotationAxis || type == krNodeType::TranslationAxis;
  }

  const Point& GetAxis() const { return impl_->axis; }
  float GetValue() const { return impl_->value; }
  float GetMinValue() const { return impl_->minValue; }
  float GetMaxValue() const { return impl_->maxValue; }
  float GetInitialValue() const { return impl_->initialValue; }
  void SetMinValue(float value) { impl_->minValue = value; }
  void SetMaxValue(float value) { impl_->maxValue = value; }
  void SetInitialValue(float value) { impl_->initialValue = value; }
};

// Serves less than its base: a TranslationAxis fits krAxisNode but not this view, as it has no use
// for a rotation point.
struct krRotationAxisNode : krAxisNode {
  static constexpr const wchar_t* kName = L"RotationAxisNode";
  static bool Serves(krNodeType type) { return type == krNodeType::RotationAxis; }

  const Point& GetRotationPoint() const { return impl_->rotationPoint; }
  void SetRotationPoint(const Point& point) { impl_->rotationPoint = point; }
};

struct krMachineGeometryNode : krMachineItemNode {
  static constexpr const wchar_t* kName = L"MachineGeometryNode";
  static bool Serves(krNodeType type) {
    return type == krNodeType::MachineGeometry || type == krNodeType::MachineGeometry2 ||
           type == krNodeType::MachineGeometry3;
  }

  const std::vector<Mesh>& GetMeshes() const { return impl_->meshes; }
  // Replaces the whole list. The meshes themselves are const and held by pointer, so they aren't
  // duplicated.
  void SetMeshes(const std::vector<Mesh>& meshes) { impl_->meshes = meshes; }
};

struct krStockNode : krMachineItemNode {
  static constexpr const wchar_t* kName = L"StockNode";
  static bool Serves(krNodeType type) { return type == krNodeType::Stock; }

  void SetIsActive(bool isActive) { impl_->isActive = isActive; }
  // Leaves exactly one entry, whatever was there. A null mesh makes a list with one null pointer,
  // not an empty list.
  void SetStockMesh(const Mesh& mesh) { impl_->meshes = {mesh}; }
};

struct krToolNode : krMachineItemNode {
  static constexpr const wchar_t* kName = L"ToolNode";
  static bool Serves(krNodeType type) {
    return type == krNodeType::Tool || type == krNodeType::Tool2 || type == krNodeType::Tool3;
  }

  void SetIsActive(bool isActive) { impl_->isActive = isActive; }
};

// Covers whatever has a body to show: type 15, Tool2, is served through krToolNode, while axes and
// transformations are not.
struct krGeometryNode : krMachineItemNode {
  static constexpr const wchar_t* kName = L"GeometryNode";
  static bool Serves(krNodeType type) {
    return krMachineGeometryNode::Serves(type) || krStockNode::Serves(type) || krToolNode::Serves(type) ||
           type == krNodeType::OtherGeometry;
  }

  // Changes through this reference go straight into the shared record.
  krDisplayInfo& GetDisplayInfo() { return impl_->displayInfo; }
};

}  // namespace motrex
