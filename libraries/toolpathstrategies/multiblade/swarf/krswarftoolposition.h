// A position of a tool that cuts with its side, between a lower and an upper guide polyline.
#pragma once

#include <utility>

#include "mathdef/krtpoint.h"
#include "platform/os/krexport.h"

struct krParamPolylineSample {
  double t = 0;  // the polyline's parameter there
  cadcam::krTPoint3d<double> position, tangent;
};

// What a calculation notes about a position: type, name and first value.
#define KR_SWARF_POSITION_VALUES(X)    \
  X(double, MaxUnderCut, 0)            \
  X(double, MaxRestMaterial, 0)        \
  X(double, Error, 0)                  \
  X(double, ToolDropShiftVal, 0)       \
  X(double, DampShiftVal, 0)           \
  X(double, LowerSliceShift, 0)        \
  X(double, UpperSliceShift, 0)        \
  X(double, MoveDist, 0)               \
  X(double, BalanceValue, 0)           \
  X(double, FeedrateFactor, 1)         \
  X(bool, IsTiltLine, false)           \
  X(bool, CAxPos, false)               \
  X(bool, Deleted, false)              \
  X(bool, FixedPos, false)             \
  X(bool, Valid, false)                \
  X(bool, MeshUndernethPosition, true) \
  X(bool, AllowDamping, true)          \
  X(bool, NotDelete, false)            \
  X(bool, AddedPos, false)             \
  X(bool, Needed, true)                \
  X(bool, InnerCornerPos, false)       \
  X(bool, OuterCornerPos, false)

class KR_EXPORT krSwarfToolPosition {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Sample = krParamPolylineSample;

  krSwarfToolPosition() = default;
  // The centre points, which lie on the tool's axis, stay zero until they are set.
  krSwarfToolPosition(const Sample& lowerContact, const Sample& upperContact)
      : LowerContactPoint_(lowerContact), UpperContactPoint_(upperContact) {}
  krSwarfToolPosition(const Sample& lowerContact, const Sample& upperContact, bool isTiltLine, bool isFixed,
                      bool isCAxisPosition)
      : krSwarfToolPosition(lowerContact, upperContact) {
    IsTiltLine_ = isTiltLine;
    FixedPos_ = isFixed;
    CAxPos_ = isCAxisPosition;
  }

#define KR_VALUE(Type, Name, first)          \
  Type Get##Name() const { return Name##_; } \
  void Set##Name(Type value) { Name##_ = value; }
  KR_SWARF_POSITION_VALUES(KR_VALUE)
#undef KR_VALUE
#define KR_PLACE(Type, Name)                        \
  const Type& Get##Name() const { return Name##_; } \
  void Set##Name(const Type& value) { Name##_ = value; }
  KR_PLACE(Sample, LowerContactPoint)
  KR_PLACE(Sample, UpperContactPoint)
  KR_PLACE(Point, LowerCenterPoint)
  KR_PLACE(Point, UpperCenterPoint)
  KR_PLACE(Point, MoveDirection)
  KR_PLACE(Point, SixAxisToolDirSide)
#undef KR_PLACE

  // The lower one comes first.
  std::pair<Sample, Sample> GetContactPoints() const { return {LowerContactPoint_, UpperContactPoint_}; }
  std::pair<Point, Point> GetContactPositions() const { return {GetLower(), GetUpper()}; }
  std::pair<Point, Point> GetContactTangents() const {
    return {LowerContactPoint_.tangent, UpperContactPoint_.tangent};
  }
  std::pair<Point, Point> GetCenterPoints() const { return {LowerCenterPoint_, UpperCenterPoint_}; }
  std::pair<double, double> GetTValues() const { return {LowerContactPoint_.t, UpperContactPoint_.t}; }

  // From the lower to the upper point. The directions of unit length are zero where both are the same.
  Point CalcContactLine() const { return GetUpper() - GetLower(); }
  double CalcContactPointLength() const { return CalcContactLine().Length(); }
  Point CalcNormContacLineDir() const;
  Point CalcToolAxis() const { return UpperCenterPoint_ - LowerCenterPoint_; }
  double CalcCenterPointLength() const { return CalcToolAxis().Length(); }
  Point CalcNormToolAxis() const;
  // Straight up for a position of the C axis that leans less than 2 degrees.
  Point CalcSnappedToolAxisIfCAxPos() const;

  // Of unit length; a centre at the contact point raises 2189.
  Point CalcNormLowerContactToCenterDir() const { return (LowerCenterPoint_ - GetLower()).Normalized(); }
  Point CalcNormUpperContactToCenterDir() const { return (UpperCenterPoint_ - GetUpper()).Normalized(); }
  // Away from the contacts at the wanted ends; zero where there is no such way.
  Point CalcNormMoveDirection(bool lower, bool upper) const;

  // Centre points move along the tool's axis, contact points along the line between them.
  Point CalcShiftedLowerCenterPoint(double distance) const;
  Point CalcShiftedUpperCenterPoint(double distance) const;
  Point CalcShiftedLowerContactPoint(double distance) const;
  Point CalcShiftedUpperContactPoint(double distance) const;
  void ShiftCenterPoints(double distance);

 private:
  const Point& GetLower() const { return LowerContactPoint_.position; }
  const Point& GetUpper() const { return UpperContactPoint_.position; }

  Sample LowerContactPoint_, UpperContactPoint_;
  Point LowerCenterPoint_, UpperCenterPoint_, MoveDirection_, SixAxisToolDirSide_;
#define KR_VALUE(Type, Name, first) Type Name##_ = first;
  KR_SWARF_POSITION_VALUES(KR_VALUE)
#undef KR_VALUE
};
