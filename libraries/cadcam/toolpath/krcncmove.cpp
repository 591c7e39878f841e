/*
 * Copies, scales and blends moves, and keeps the side direction of a 6-axis move consistent with
 * its orientation. The side is stored as an angle, and Turn links that angle to a vector in space:
 * ComputeSideVector turns forward from +z, ComputeSideAngle turns back. SetToolOrientation uses
 * both, reading the old side as a vector and storing it as an angle about the new orientation.
 */
#include "cadcam/toolpath/krcncmove.h"

#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Point = krCNCMove::Point;
using Vector = krCNCMove::Vector;

constexpr double kTolerance = 1e-12;
constexpr Vector kUp{0, 0, 1};

// The one that raises 2189 for a zero vector.
Vector Normalized(const Vector& v) {
  return Vector(Point(v).Normalized());
}

void Require(bool condition, const wchar_t* message) {
  if (!condition) throw misc::krException(0, message);
}

bool HasUnitLength(const Vector& v) {
  // Compares the squared length, so the length itself may be off by about half the tolerance.
  return std::abs(1 - v.Dot(v)) <= kTolerance;
}

void RequireUnitLength(const Vector& v, const wchar_t* message) {
  Require(HasUnitLength(v), message);
}

// The smallest turn that carries +z onto a unit vector; none where that is +z or -z.
struct Turn {
  // The squared sine is tested, so an orientation within about 1e-6 radians of the z axis counts
  // as parallel to it. The member axis must stay declared before exists, which is initialised from
  // it.
  explicit Turn(const Vector& up) : axis(kUp.Cross(up)), exists(axis.Dot(axis) > kTolerance) {
    if (!exists) return;
    axis = Normalized(axis);
    across = axis.Cross(kUp);
    angle = std::atan2(across.Dot(up), up.z);
  }
  // Turns forward for sign 1, back for -1.
  Vector Apply(const Vector& v, int sign) const {
    if (!exists) return v;
    // The part along the axis stays; the rest turns in the plane of across and +z, with theta
    // counted from +z. For up = +x the angle is pi/2, so v = +x goes from theta pi/2 to pi and
    // ends at -z.
    const double radius = std::hypot(across.Dot(v), v.z);
    const double theta = std::atan2(across.Dot(v), v.z) + sign * angle;
    return axis.Dot(v) * axis + radius * (mathdef::FastSin(theta) * across + mathdef::FastCos(theta) * kUp);
  }

  Vector axis;
  bool exists;
  Vector across;  // horizontal, perpendicular to the axis
  double angle = 0;
};

}  // namespace

krCNCMove::krCNCMove(double weightA, const krCNCMove& a, double weightB, const krCNCMove& b)
    : position_(weightA * a.position_ + weightB * b.position_),
      toolOrientation_(Normalized(weightA * a.toolOrientation_ + weightB * b.toolOrientation_)),
      moveScalar_(b.moveScalar_),
      moveValue_(weightA * a.moveValue_ + weightB * b.moveValue_),
      moveFlags_(b.moveFlags_),
      moveBoolean_(b.moveBoolean_) {}

krCNCMove::~krCNCMove() = default;

misc::krAutoPointer<krCNCMove> krCNCMove::Clone() const {
  // Copies as exactly this class, so a derived class without its own override would lose its data
  // here.
  return misc::MakeAutoPointer<krCNCMove>(*this);
}

misc::krAutoPointer<krCNCMove> kr3axMove::Clone() const {
  return misc::MakeAutoPointer<kr3axMove>(*this);
}

kr5axMove::kr5axMove(double weightA, const kr5axMove& a, double weightB, const kr5axMove& b)
    : krCNCMove(weightA, a, weightB, b),
      hasContactData_(a.hasContactData_ && b.hasContactData_),
      contactNormal_(kUp) {
  if (!hasContactData_) return;
  contactPoint_ = weightA * a.contactPoint_ + weightB * b.contactPoint_;
  // Unlike the orientation, the blended normal is not brought back to unit length.
  contactNormal_ = weightA * a.contactNormal_ + weightB * b.contactNormal_;
  contactId_ = a.contactId_ == b.contactId_ ? a.contactId_ : 0;
}

misc::krAutoPointer<krCNCMove> kr5axMove::Clone() const {
  return misc::MakeAutoPointer<kr5axMove>(*this);
}

void kr5axMove::Scale(double factor) {
  krCNCMove::Scale(factor);
  if (hasContactData_) contactPoint_ *= factor;
}

misc::krAutoPointer<krCNCMove> kr6axMove::Clone() const {
  return misc::MakeAutoPointer<kr6axMove>(*this);
}

void kr6axMove::SetToolOrientation(const Vector& orientation) {
  // Normalizing a unit vector again can change its last bits: a stored move would come back as another one.
  const Vector unit = HasUnitLength(orientation) ? orientation : Normalized(orientation);
  if (HasSideAngle()) {
    // The old orientation is still needed here, so the base class stores the new one last. The
    // double cross product removes the part of the side along unit: side +x and unit (0.6, 0, 0.8)
    // give (0.8, 0, -0.6).
    const Vector side = ComputeSideVector(GetToolOrientation(), sideAngle_);
    sideAngle_ = ComputeSideAngle(unit, unit.Cross(Normalized(side.Cross(unit))));
  }
  krCNCMove::SetToolOrientation(unit);
}

Vector kr6axMove::ComputeSideVector(const Vector& up, double angle) {
  RequireUnitLength(up, L"up not normalized");
  // Also refuses kNoSideAngle, so callers check HasSideAngle first.
  Require(angle >= -mathdef::kPi - kTolerance, L"angle smaller than -pi");
  Require(angle <= mathdef::kPi + kTolerance, L"angle bigger than pi");
  const Vector side = Turn(up).Apply({mathdef::FastCos(angle), mathdef::FastSin(angle), 0}, 1);
  // Takes out what rounding left along up, as ComputeSideAngle insists on a right angle.
  return Normalized(up.Cross(side).Cross(up));
}

double kr6axMove::ComputeSideAngle(const Vector& up, const Vector& side) {
  // Must come before the unit length check, which would raise for a zero vector.
  if (side.Length() <= kTolerance) return kNoSideAngle;
  RequireUnitLength(up, L"up not normalized");
  RequireUnitLength(side, L"side not normalized");
  Require(std::abs(up.Dot(side)) <= kTolerance, L"up and side don't have right angle");
  const Vector flat = Turn(up).Apply(side, -1);
  return std::atan2(flat.y, flat.x);
}

krMoveMark::~krMoveMark() = default;

misc::krAutoPointer<krCNCMove> kr5axMarkedMove::Clone() const {
  return misc::MakeAutoPointer<kr5axMarkedMove>(*this);
}

}  // namespace cadcam
