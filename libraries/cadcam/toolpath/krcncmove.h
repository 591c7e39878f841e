// The moves of a toolpath: where the tool's tip is and where its axis points.
//
// Positions and contact points are in the units of the toolpath, angles in radians. Orientations are stored
// as given; only the 6-axis move and the blends normalise them. Blending vectors that cancel out raises 2189.
#pragma once

#include <concepts>
#include <cstdint>

#include "cadcam/geometry/kroverloaded.h"
#include "mathdef/krtvector.h"
#include "misc/krautopointer.h"

namespace cadcam {

enum class krMoveType : uint32_t { CNC = 1, ThreeAxis, FiveAxis, SixAxis, MarkedFiveAxis };

class KR_EXPORT krCNCMove {
 public:
  using Point = krTPoint3d<double>;
  using Vector = mathdef::krTVector3<double>;

  static constexpr uint32_t kColliding = 2;  // the flags of a move that collides

  krCNCMove() = default;
  krCNCMove(const Point& position, const Vector& toolOrientation, double scalar, bool boolean, uint32_t flags,
            double value)
      : position_(position),
        toolOrientation_(toolOrientation),
        moveScalar_(scalar),
        moveValue_(value),
        moveFlags_(flags),
        moveBoolean_(boolean) {}
  // The weighted sum of two moves. Flags, scalar and boolean are those of b.
  krCNCMove(double weightA, const krCNCMove& a, double weightB, const krCNCMove& b);
  krCNCMove(const krCNCMove&) = default;
  krCNCMove& operator=(const krCNCMove&) = default;
  virtual ~krCNCMove();

  virtual krMoveType GetType() const { return krMoveType::CNC; }
  // A copy of the same class. A mark is shared.
  virtual misc::krAutoPointer<krCNCMove> Clone() const;
  // Multiplies all lengths; directions stay.
  virtual void Scale(double factor) { position_ *= factor; }

  const Point& GetPosition() const { return position_; }
  void SetPosition(const Point& position) { position_ = position; }
  const Vector& GetToolOrientation() const { return toolOrientation_; }
  virtual void SetToolOrientation(const Vector& orientation) { toolOrientation_ = orientation; }

  // What the producer of the move attached to it. A calculated toolpath has the feed rate as scalar; its
  // boolean means rapid motion, and its value is the index of the move's contact with the part, -1 without
  // one.
  uint32_t GetMoveFlags() const { return moveFlags_; }
  void SetMoveFlags(uint32_t flags) { moveFlags_ = flags; }
  double GetMoveScalar() const { return moveScalar_; }
  void SetMoveScalar(double scalar) { moveScalar_ = scalar; }
  bool GetMoveBoolean() const { return moveBoolean_; }
  void SetMoveBoolean(bool boolean) { moveBoolean_ = boolean; }
  double GetMoveValue() const { return moveValue_; }
  void SetMoveValue(double value) { moveValue_ = value; }

 private:
  // Small members last: ten million moves are an ordinary toolpath.
  Point position_;
  Vector toolOrientation_{0, 0, 1};
  double moveScalar_ = 0, moveValue_ = 0;
  uint32_t moveFlags_ = 0;
  bool moveBoolean_ = false;
};

class KR_EXPORT kr3axMove : public krCNCMove {
 public:
  using krCNCMove::krCNCMove;
  krMoveType GetType() const override { return krMoveType::ThreeAxis; }
  misc::krAutoPointer<krCNCMove> Clone() const override;
};

// Knows where the tool touches the part.
class KR_EXPORT kr5axMove : public krCNCMove {
 public:
  kr5axMove() = default;
  kr5axMove(const krCNCMove& move, const Point& contactPoint, const Vector& contactNormal, uint64_t contactId,
            bool hasContactData)
      : krCNCMove(move),
        hasContactData_(hasContactData),
        contactPoint_(contactPoint),
        contactNormal_(contactNormal),
        contactId_(contactId) {}
  // Has contact data when both moves have them, and their id when it is the same.
  kr5axMove(double weightA, const kr5axMove& a, double weightB, const kr5axMove& b);

  krMoveType GetType() const override { return krMoveType::FiveAxis; }
  misc::krAutoPointer<krCNCMove> Clone() const override;
  void Scale(double factor) override;

  bool HasContactData() const { return hasContactData_; }
  const Point& GetContactPoint() const { return contactPoint_; }
  // The move has contact data from then on.
  void SetContactPoint(const Point& point) {
    contactPoint_ = point;
    hasContactData_ = true;
  }
  const Vector& GetContactNormal() const { return contactNormal_; }
  void SetContactNormal(const Vector& normal) { contactNormal_ = normal; }
  uint64_t GetContactId() const { return contactId_; }
  void SetContactId(uint64_t id) { contactId_ = id; }

 private:
  bool hasContactData_ = false;
  Point contactPoint_;
  Vector contactNormal_;
  uint64_t contactId_ = 0;
};

// Also knows where the tool's side points. The side angle, in [-pi, pi], is measured about the orientation
// from the side that a tool along +z turns to +x.
class KR_EXPORT kr6axMove : public kr5axMove {
 public:
  static constexpr double kNoSideAngle = -1e308;

  krMoveType GetType() const override { return krMoveType::SixAxis; }
  misc::krAutoPointer<krCNCMove> Clone() const override;

  // Normalises the orientation and keeps the side as near to its direction as it can be. A zero vector, or
  // one along the present side, raises 2189 and changes nothing.
  void SetToolOrientation(const Vector& orientation) override;
  bool HasSideAngle() const { return sideAngle_ != kNoSideAngle; }
  double GetSideAngle() const { return sideAngle_; }
  void SetSideAngle(double angle) { sideAngle_ = angle; }

  // The unit vector of the side, perpendicular to the unit vector up.
  static Vector ComputeSideVector(const Vector& up, double angle);
  // The inverse, and kNoSideAngle for a zero vector.
  static double ComputeSideAngle(const Vector& up, const Vector& side);

 private:
  double sideAngle_ = kNoSideAngle;
};

// What a host marks moves with: a class of its own.
class KR_EXPORT krMoveMark {
 public:
  virtual ~krMoveMark();
};

// Carries a mark, which its copies share. A blend has none.
class KR_EXPORT kr5axMarkedMove : public kr5axMove {
 public:
  using kr5axMove::kr5axMove;
  krMoveType GetType() const override { return krMoveType::MarkedFiveAxis; }
  misc::krAutoPointer<krCNCMove> Clone() const override;

  const misc::krAutoPointer<krMoveMark>& GetMark() const { return mark_; }
  void SetMark(const misc::krAutoPointer<krMoveMark>& mark) { mark_ = mark; }

 private:
  misc::krAutoPointer<krMoveMark> mark_;
};

namespace detail_ {

template <class Own, class Move>
auto& AsMove(Move& move) {
  return static_cast<std::conditional_t<std::is_const_v<Move>, const Own, Own>&>(move);
}

}  // namespace detail_

// Calls the function with the move as its own class and returns the answer. Of several lambdas the nearest
// base class is taken, so that one for kr5axMove also serves the marked and the 6-axis move:
//
//   VisitWith(move, krOverloaded{[](const kr5axMove& own) { ... }, [](const krCNCMove&) { ... }});
template <class Move, class Function>
  requires std::derived_from<std::remove_const_t<Move>, krCNCMove>
decltype(auto) VisitWith(Move& move, Function&& function) {
  switch (move.GetType()) {
    case krMoveType::CNC:
      return function(detail_::AsMove<krCNCMove>(move));
    case krMoveType::ThreeAxis:
      return function(detail_::AsMove<kr3axMove>(move));
    case krMoveType::FiveAxis:
      return function(detail_::AsMove<kr5axMove>(move));
    case krMoveType::SixAxis:
      return function(detail_::AsMove<kr6axMove>(move));
    case krMoveType::MarkedFiveAxis:
      return function(detail_::AsMove<kr5axMarkedMove>(move));
  }
  throw krcadcamException(2022);
}

}  // namespace cadcam
