/*
 * Builds each kind of machine from krMachDefData and keeps its directions, limits and transforms
 * in step. CreateMachDef picks the class; the base constructor then normalizes the translation
 * axes and stores the transforms. With validations on, each derived constructor runs its own
 * Validate afterwards, because a virtual call from the base constructor can't reach it. Every
 * Validate starts with the checks of the base class. A spindle that isn't defined as a vector
 * follows the holder's transform in use, so a new transform also changes the directions of the
 * tool.
 */
#include "post/krmachdef.h"

namespace post {
namespace {

using Point = krMachDef::Point;
using Matrix = krMachDef::Matrix;
using MatrixPointer = krMachDef::MatrixPointer;
using Type = krMachDef::MachineDefinitionType;
using TurningType = krMachDef::MachineTurningType;

bool IsZero(const Point& direction) {
  // The length is squared: vectors up to 1e-6 long count as zero.
  return direction.SquaredLength() <= 1e-12;
}

bool IsSame(const Point& a, const Point& b) {
  // Opposite directions differ here, unlike in IsOnOneLine.
  return (a - b).SquaredLength() <= 1e-24;
}

// Whether two unit vectors lie on one line, whichever way they point.
bool IsOnOneLine(const Point& a, const Point& b) {
  // For (0, 0, 1) and (0, 0, -1) the product is -1, its absolute value 1, and the result true.
  return std::abs(std::abs(a.Dot(b)) - 1) <= 1e-12;
}

MatrixPointer Copy(const MatrixPointer& matrix) {
  return matrix ? misc::MakeAutoPointer<Matrix>(*matrix) : MatrixPointer();
}

MatrixPointer Invert(const MatrixPointer& matrix) {
  return matrix ? misc::MakeAutoPointer<Matrix>(matrix->Inverse()) : MatrixPointer();
}

// Works on a copy, since clones of a machine share the matrix and would be scaled with it. Column
// 3 is the translation; the rest has no length and stays.
MatrixPointer ScaleTranslation(const MatrixPointer& matrix, double factor) {
  const MatrixPointer scaled = Copy(matrix);
  if (scaled) scaled->SetColumn(3, scaled->GetColumn(3) * factor);
  return scaled;
}

// Applies with validations off, too: a zero vector has no direction to normalize. The caller's
// code tells which of the three axes it was.
Point NormalizeTranslation(const Point& direction, unsigned int code) {
  if (IsZero(direction)) throw krPostException(code);
  return direction.Normalized();
}

template <class T>
misc::krAutoPointer<krMachDef> CloneAs(const T& machine) {
  return misc::MakeAutoPointer<T>(machine);
}

}  // namespace

krMachDef::krMachDef(const krMachDefData& data, NumbersOfAxes numberOfAxes, size_t rotationAxes)
    : krMeasurable(data.units),
      rotationAxes_(data.rotationAxes, data.rotationAxes + rotationAxes),
      spindleDir_(data.spindleDir),
      numberOfAxes_(numberOfAxes),
      transAxisMinLimit_(data.transAxisMinLimit),
      transAxisMaxLimit_(data.transAxisMaxLimit),
      translationX_(data.translationX),
      translationY_(data.translationY),
      translationZ_(data.translationZ),
      machineDefinitionType_(data.machineDefinitionType),
      isSpindleDefinedAsVector_(!IsZero(data.spindleDir)),
      validations_(data.validations) {
  SetTranslationSystem();
  SetWorkpieceTransform(data.workpieceTransform, true);
  // Needs isSpindleDefinedAsVector_, which is set by now. During this constructor FollowHolder is
  // the one of the base class, whatever machine is being built.
  StoreHolderTransform(data.holderTransform, true);
  // Without validations the spindle direction keeps the length that the data or the holder gave
  // it.
  if (!validations_) return;
  krMachDef::Validate();
  spindleDir_.Normalize();
}

// The unit directions of the axes become the columns of a matrix that turns axis values into
// coordinates; its inverse does the reverse. With X (1, 0, 0), Y (0, 1, 0) and Z (0, 0.6, 0.8),
// the point (0, 0.6, 0.8) gives the axis values (0, 0, 1).
void krMachDef::SetTranslationSystem() {
  translationX_ = NormalizeTranslation(translationX_, 5106);
  translationY_ = NormalizeTranslation(translationY_, 5107);
  translationZ_ = NormalizeTranslation(translationZ_, 5108);
  Matrix system;
  system.SetColumn(0, translationX_);
  system.SetColumn(1, translationY_);
  system.SetColumn(2, translationZ_);
  const Matrix identity;
  for (int i = 0; i < 16; ++i) {
    // Compares with X, Y and Z themselves, so axes that are at right angles but turned or swapped
    // clear the flag, too.
    if (std::abs(system.values[i] - identity.values[i]) > 1e-5) isSystemOrthogonal_ = false;
  }
  // Axes in one plane have the determinant 0 and no inverse. Validations refuse them; otherwise
  // the matrix is kept as it is.
  const bool isSingular = std::abs(system.Determinant()) <= 1e-12;
  if (isSingular && validations_) throw krPostException(5080);
  transformationMatrix_ = misc::MakeAutoPointer<Matrix>(isSingular ? system : system.Inverse());
}

// Checks nothing, so the constructor can call it before the derived part exists. With setBoth both
// pointers share one copy; without it the given transform and its inverse stay.
void krMachDef::StoreHolderTransform(const MatrixPointer& transform, bool setBoth) {
  currentHolderTransform_ = Copy(transform);
  if (setBoth) {
    holderTransformInv_ = Invert(transform);
    holderTransform_ = currentHolderTransform_;
  }
  // Without a transform the identity makes the spindle (0, 0, 1).
  if (!isSpindleDefinedAsVector_) FollowHolder(transform ? *transform : Matrix());
}

void krMachDef::SetHolderTransform(const MatrixPointer& transform, bool setBoth) {
  StoreHolderTransform(transform, setBoth);
  // Only a spindle that follows the holder depends on the transform. The new transform is already
  // stored when Validate raises.
  if (!isSpindleDefinedAsVector_ && transform && validations_) Validate();
}

void krMachDef::SetWorkpieceTransform(const MatrixPointer& transform, bool setBoth) {
  currentWorkpieceTransform_ = Copy(transform);
  if (setBoth) workpieceTransform_ = currentWorkpieceTransform_;
}

void krMachDef::SetSpindleDefinedAsVector(bool isVector) {
  isSpindleDefinedAsVector_ = isVector;
  // Goes back to the given transform: another one that was in use is replaced by it.
  if (!isVector) SetHolderTransform(holderTransform_, true);
}

void krMachDef::SetSpindleDirection(const Point& direction) {
  if (!isSpindleDefinedAsVector_) throw krPostException(5132);
  spindleDir_ = direction;
  // Also normalizes the rotation axes and, in a kr6axCSMachDef, the cutting direction.
  NormalizeDirections();
}

void krMachDef::SetNames(const misc::krstring& machineName, const misc::krstring& postDefinitionId) {
  machineName_ = machineName;
  postDefinitionId_ = postDefinitionId;
}

void krMachDef::SetMachineDefinitionType(MachineDefinitionType type) {
  // Comes first, so that a refused type leaves the old one. It doesn't depend on validations.
  CheckType(type);
  machineDefinitionType_ = type;
}

// Limits of rotations are degrees, and transformationMatrix_ is made from directions alone, so
// both stay.
void krMachDef::Scale(measures::krUnitsFactory::Units, const double& factor) {
  workpieceTransform_ = ScaleTranslation(workpieceTransform_, factor);
  currentWorkpieceTransform_ = ScaleTranslation(currentWorkpieceTransform_, factor);
  holderTransform_ = ScaleTranslation(holderTransform_, factor);
  currentHolderTransform_ = ScaleTranslation(currentHolderTransform_, factor);
  // Must come after the scaling of holderTransform_, from which it is made.
  holderTransformInv_ = Invert(holderTransform_);
  for (RotationAxis& axis : rotationAxes_) axis.point *= factor;
  transAxisMinLimit_ *= factor;
  transAxisMaxLimit_ *= factor;
}

void krMachDef::FollowHolder(const Matrix& transform) {
  spindleDir_ = transform.GetColumn(2);
}

void krMachDef::NormalizeDirections() {
  spindleDir_.Normalize();
  for (RotationAxis& axis : rotationAxes_) axis.direction.Normalize();
}

void krMachDef::Validate() {
  validations_ = true;
  if (!isSpindleDefinedAsVector_ && IsZero(spindleDir_)) throw krPostException(5024);
}

void krMachDef::CheckType(MachineDefinitionType type) const {
  if (IsPossible(type)) return;
  switch (type) {
    case Type::Milling:
      throw krPostException(5113);
    case Type::Turning:
      throw krPostException(5114);
    case Type::Contour:
      throw krPostException(5115);
    case Type::Laser:
      throw krPostException(5139);
    case Type::KnifeGrinding:
      throw krPostException(5140);
  }
}

// A single axis has a message of its own.
void krMachDef::CheckRotationAxes() const {
  for (size_t i = 0; i < rotationAxes_.size(); ++i) {
    if (!IsZero(rotationAxes_[i].direction)) continue;
    // Among several axes the index picks the code: axis 0 raises 5026, axis 2 raises 5028.
    throw krPostException(rotationAxes_.size() == 1 ? 5025 : 5026 + static_cast<unsigned int>(i));
  }
}

kr3axMachDef::kr3axMachDef(const krMachDefData& data) : krMachDef(data, NumbersOfAxes::Three, 0) {
  if (data.validations) kr3axMachDef::Validate();
}

misc::krAutoPointer<krMachDef> kr3axMachDef::Clone() const {
  return CloneAs(*this);
}

bool kr3axMachDef::IsPossible(Type type) const {
  return type == Type::Milling;
}

void kr3axMachDef::Validate() {
  krMachDef::Validate();
  CheckType(GetMachineDefinitionType());
}

kr4axMachDef::kr4axMachDef(const krMachDefData& data)
    : krMachDef(data, NumbersOfAxes::Four, 1), fourAxisPosition_(data.fourAxisPosition) {
  if (data.validations) kr4axMachDef::Validate();
}

misc::krAutoPointer<krMachDef> kr4axMachDef::Clone() const {
  return CloneAs(*this);
}

TurningType kr4axMachDef::GetMachineTurningType() const {
  return GetMachineDefinitionType() == Type::Milling ? TurningType::None : TurningType::ThreeAndOne;
}

bool kr4axMachDef::IsPossible(Type type) const {
  return type == Type::Milling || type == Type::Turning;
}

void kr4axMachDef::Validate() {
  krMachDef::Validate();
  CheckType(GetMachineDefinitionType());
  CheckRotationAxes();
}

// The second axis, -y, is at right angles to the spindle and differs from the first, so this
// machine passes its own Validate.
kr5axMachDef::kr5axMachDef()
    : kr5axMachDef({.spindleDir = {0, 0, 1},
                    .rotationAxes = {{.direction = {0, 0, -1}}, {.direction = {0, -1, 0}}}}) {}

kr5axMachDef::kr5axMachDef(const krMachDefData& data)
    : krMachDef(data, NumbersOfAxes::Five, 2), fiveAxisType_(data.fiveAxisType) {
  if (data.validations) kr5axMachDef::Validate();
}

misc::krAutoPointer<krMachDef> kr5axMachDef::Clone() const {
  return CloneAs(*this);
}

TurningType kr5axMachDef::GetMachineTurningType() const {
  if (GetMachineDefinitionType() == Type::Milling) return TurningType::None;
  // Every type but milling gets here. A rotation with equal limits, such as 90 and 90, counts as
  // the turret; two that move give ThreeAndTwo.
  const bool hasTurret = rotationAxes_[0].IsFixed() || rotationAxes_[1].IsFixed();
  return hasTurret ? TurningType::ThreeAndOneWithTurret : TurningType::ThreeAndTwo;
}

bool kr5axMachDef::IsPossible(Type type) const {
  return type != Type::Contour;
}

void kr5axMachDef::Validate() {
  krMachDef::Validate();
  CheckRotationAxes();
  const auto& [first, second] = std::tie(rotationAxes_[0], rotationAxes_[1]);
  // The directions are compared only when both axes move; a fixed one just has to differ from
  // zero.
  if (!first.IsFixed() && !second.IsFixed()) {
    if (IsSame(first.direction, second.direction)) throw krPostException(5002);
    // Turning about the line of the spindle wouldn't change the tool's direction. Neither vector
    // is sure to have length 1 here, so both are normalized for the comparison. The code tells
    // whether the spindle came from a vector or from the holder.
    if (IsOnOneLine(second.direction.Normalized(), GetSpindleDir().Normalized())) {
      throw krPostException(IsSpindleDefinedAsVector() ? 5045 : 5134);
    }
  }
  if (fiveAxisType_ > 3) throw krPostException(5031);
  CheckType(GetMachineDefinitionType());
}

kr6axMachDef::kr6axMachDef(const krMachDefData& data) : krMachDef(data, NumbersOfAxes::Six, 3) {
  // Sets the lower limit to the upper one: data with 0 and 30 give an axis fixed at 30.
  SetThirdAngle(GetThirdAngle());
  if (data.validations) kr6axMachDef::Validate();
}

misc::krAutoPointer<krMachDef> kr6axMachDef::Clone() const {
  return CloneAs(*this);
}

void kr6axMachDef::SetThirdAngle(double angle) {
  rotationAxes_[2].min = rotationAxes_[2].max = angle;
}

bool kr6axMachDef::IsPossible(Type type) const {
  return type == Type::Milling;
}

void kr6axMachDef::Validate() {
  krMachDef::Validate();
  CheckRotationAxes();
  // The third axis is fixed and isn't compared. Unlike with five axes, the first two are compared
  // even if one of them is fixed.
  if (IsSame(rotationAxes_[0].direction, rotationAxes_[1].direction)) throw krPostException(5002);
  CheckType(GetMachineDefinitionType());
}

kr6axCSMachDef::kr6axCSMachDef(const krMachDefData& data)
    : krMachDef(data, NumbersOfAxes::SixContour, 3), cuttingDirection_(data.cuttingDirection) {
  // The base constructor couldn't reach the override of FollowHolder, so the cutting direction is
  // still that of the data. This call replaces it with the x axis of the holder.
  if (!IsSpindleDefinedAsVector()) {
    FollowHolder(data.holderTransform ? *data.holderTransform : Matrix());
  }
  if (data.validations) kr6axCSMachDef::Validate();
}

misc::krAutoPointer<krMachDef> kr6axCSMachDef::Clone() const {
  return CloneAs(*this);
}

bool kr6axCSMachDef::IsPossible(Type type) const {
  return type == Type::Contour;
}

void kr6axCSMachDef::NormalizeDirections() {
  krMachDef::NormalizeDirections();
  cuttingDirection_.Normalize();
}

void kr6axCSMachDef::FollowHolder(const Matrix& transform) {
  krMachDef::FollowHolder(transform);
  cuttingDirection_ = transform.GetColumn(0);
}

void kr6axCSMachDef::Validate() {
  krMachDef::Validate();
  CheckRotationAxes();
  const Point& second = rotationAxes_[1].direction;
  // Only neighbours in post order are compared: the first and the third axis may share a line, as
  // in z, y, z.
  if (IsOnOneLine(second, rotationAxes_[0].direction) || IsOnOneLine(rotationAxes_[2].direction, second)) {
    throw krPostException(5002);
  }
  if (!IsSpindleDefinedAsVector() && IsZero(cuttingDirection_)) throw krPostException(5100);
  CheckType(GetMachineDefinitionType());
}

misc::krAutoPointer<krMachDef> krMachDefUtils::CreateMachDef(krMachDef::NumbersOfAxes kind,
                                                             const krMachDefData& data) {
  using Kinds = krMachDef::NumbersOfAxes;
  switch (kind) {
    case Kinds::Three:
      return misc::MakeAutoPointer<kr3axMachDef>(data);
    case Kinds::Four:
      return misc::MakeAutoPointer<kr4axMachDef>(data);
    case Kinds::Five:
      return misc::MakeAutoPointer<kr5axMachDef>(data);
    case Kinds::Six:
      return misc::MakeAutoPointer<kr6axMachDef>(data);
    case Kinds::SixContour:
      return misc::MakeAutoPointer<kr6axCSMachDef>(data);
  }
  // A number cast to the enum can match no case and ends here.
  throw krPostException(5031);
}

kr6axMachDef& krMachDefUtils::Check6axMachDef(krMachDef& machine) {
  // A kr6axCSMachDef fails this cast although it has three rotations, because it derives from
  // krMachDef directly. The result is the caller's own object, so changes to it change the
  // machine.
  if (auto* six = dynamic_cast<kr6axMachDef*>(&machine)) return *six;
  throw krPostException(5043);
}

}  // namespace post
