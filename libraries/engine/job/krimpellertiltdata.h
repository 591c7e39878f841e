// What an impeller calculation and its host tell each other about tilting the tool along the blades, and the
// rails along which layers are offset.
//
// A tilt position is a point, a tilt line the two ends of a line. Copies of these classes share the points.
#pragma once

#include <utility>
#include <vector>

#include "mathdef/krtpoint.h"
#include "misc/krautopointer.h"

using krTiltPosition = misc::krAutoPointer<cadcam::krTPoint3d<double>>;
using krTiltLine = misc::krAutoPointer<std::pair<krTiltPosition, krTiltPosition>>;

// Of one side of a blade. T is krTiltPosition or krTiltLine.
template <class T>
class krBladeOneSideTiltInfo {
 public:
  using TiltInfo = std::vector<std::pair<std::pair<double, double>, T>>;

  // Starts with an empty list, which GetTiltInfo then returns as it is.
  krBladeOneSideTiltInfo() = default;
  // Not explicit, so a bare list turns into this class where one is expected, as in
  // SetLeftBladeTiltPositions.
  krBladeOneSideTiltInfo(const TiltInfo& info) : info_(info) {}

  // The reference stays tied to this object: it shows what a later SetTiltInfo stores and must not
  // outlive the object.
  const TiltInfo& GetTiltInfo() const { return info_; }
  // Replaces the whole list and keeps the order given. Entries aren't sorted, merged or checked,
  // so duplicates stay.
  void SetTiltInfo(const TiltInfo& info) { info_ = info; }

 private:
  TiltInfo info_;
};

// Three independent lists. A side entry is placed by two numbers and a top entry by one, so the
// compiler catches a top list passed as a side, but not left and right passed in the wrong order,
// since both have the same type.
template <class T>
class krBladeBothSidesTiltInfo {
 public:
  using SideInfo = typename krBladeOneSideTiltInfo<T>::TiltInfo;
  using TopInfo = std::vector<std::pair<double, T>>;

  krBladeBothSidesTiltInfo() = default;
  krBladeBothSidesTiltInfo(const SideInfo& left, const SideInfo& right, const TopInfo& top)
      : left_(left), right_(right), top_(top) {}

  const SideInfo& GetTiltInfoLeft() const { return left_; }
  void SetTiltInfoLeft(const SideInfo& info) { left_ = info; }
  const SideInfo& GetTiltInfoRight() const { return right_; }
  void SetTiltInfoRight(const SideInfo& info) { right_ = info; }
  const TopInfo& GetTiltInfoTop() const { return top_; }
  void SetTiltInfoTop(const TopInfo& info) { top_ = info; }

 private:
  SideInfo left_, right_;
  TopInfo top_;
};

// The left and right members carry one side each and no top. Blades with both sides are entries of
// the vector, told apart by their index alone, so the order given to the setter must be kept; an
// empty vector is accepted.
class krImpellerRoughingTiltPositions {
 public:
  using OneSide = krBladeOneSideTiltInfo<krTiltPosition>;
  using BothSides = std::vector<krBladeBothSidesTiltInfo<krTiltPosition>>;

  krImpellerRoughingTiltPositions() = default;
  krImpellerRoughingTiltPositions(const OneSide& left, const BothSides& bothSides, const OneSide& right)
      : left_(left), bothSides_(bothSides), right_(right) {}

  const OneSide& GetLeftBladeTiltPositions() const { return left_; }
  void SetLeftBladeTiltPositions(const OneSide& positions) { left_ = positions; }
  const BothSides& GetBladesBothSidePositions() const { return bothSides_; }
  void SetBladesBothSidePositions(const BothSides& positions) { bothSides_ = positions; }
  const OneSide& GetRightBladeTiltPositions() const { return right_; }
  void SetRightBladeTiltPositions(const OneSide& positions) { right_ = positions; }

 private:
  OneSide left_;
  BothSides bothSides_;
  OneSide right_;
};

// Laid out like the positions class, but here each tilt is a pointer to a pair of pointers, so
// reaching the point at one end takes two dereferences.
class krImpellerRoughingTiltLines {
 public:
  using OneSide = krBladeOneSideTiltInfo<krTiltLine>;
  using BothSides = std::vector<krBladeBothSidesTiltInfo<krTiltLine>>;

  krImpellerRoughingTiltLines() = default;
  // The flag has no default argument, so whoever passes lists must decide it; true is only what
  // default construction gives.
  krImpellerRoughingTiltLines(const OneSide& left, const BothSides& bothSides, const OneSide& right,
                              bool snapToPercentage)
      : left_(left), bothSides_(bothSides), right_(right), snapToPercentage_(snapToPercentage) {}

  const OneSide& GetLeftBladeTiltLines() const { return left_; }
  void SetLeftBladeTiltLines(const OneSide& lines) { left_ = lines; }
  const BothSides& GetBladesBothSideLines() const { return bothSides_; }
  void SetBladesBothSideLines(const BothSides& lines) { bothSides_ = lines; }
  const OneSide& GetRightBladeTiltLines() const { return right_; }
  void SetRightBladeTiltLines(const OneSide& lines) { right_ = lines; }
  bool GetSnapToPercentage() const { return snapToPercentage_; }
  void SetSnapToPercentage(bool snap) { snapToPercentage_ = snap; }

 private:
  OneSide left_;
  BothSides bothSides_;
  OneSide right_;
  bool snapToPercentage_ = true;
};

// Unlike the roughing class this one has no one-sided lists: its tilts sit in entries that have
// left, right and top.
class krImpellerFinishingTiltPositions {
 public:
  using BothSides = std::vector<krBladeBothSidesTiltInfo<krTiltPosition>>;

  krImpellerFinishingTiltPositions() = default;
  // Explicit, so a vector of blades isn't taken for this class unless the caller names it.
  explicit krImpellerFinishingTiltPositions(const BothSides& bothSides) : bothSides_(bothSides) {}

  const BothSides& GetBladesBothSidePositions() const { return bothSides_; }
  void SetBladesBothSidePositions(const BothSides& positions) { bothSides_ = positions; }

 private:
  BothSides bothSides_;
};

class krImpellerFinishingTiltLines {
 public:
  using BothSides = std::vector<krBladeBothSidesTiltInfo<krTiltLine>>;

  krImpellerFinishingTiltLines() = default;
  krImpellerFinishingTiltLines(const BothSides& bothSides, bool snapToPercentage)
      : bothSides_(bothSides), snapToPercentage_(snapToPercentage) {}

  const BothSides& GetBladesBothSideLines() const { return bothSides_; }
  void SetBladesBothSideLines(const BothSides& lines) { bothSides_ = lines; }
  bool GetSnapToPercentage() const { return snapToPercentage_; }
  void SetSnapToPercentage(bool snap) { snapToPercentage_ = snap; }

 private:
  BothSides bothSides_;
  // The same start value as in the roughing lines, so default-constructed objects of both classes
  // agree.
  bool snapToPercentage_ = true;
};

// Points along a blade at the height v between hub and shroud.
class krImpellerOffsetRail {
 public:
  using Points = std::vector<std::pair<double, cadcam::krTPoint3d<double>>>;

  // Explicit, so a bare number doesn't turn into a rail. Without an argument the height is 0, and
  // the list of points is empty either way.
  explicit krImpellerOffsetRail(double v = 0) : v_(v) {}

  double GetV() const { return v_; }
  // Stored without a range check. The points stay as they were, so a rail that moves needs
  // SetPoints too.
  void SetV(double v) { v_ = v; }
  const Points& GetPoints() const { return points_; }
  void SetPoints(const Points& points) { points_ = points; }

 private:
  double v_;
  Points points_;
};

// Offsets along the rail of the same height.
class krImpellerOffsetValues {
 public:
  using Offsets = std::vector<std::pair<double, double>>;

  // Nothing but an equal v ties these offsets to their rail, so changing it on one of the two
  // objects alone separates them.
  explicit krImpellerOffsetValues(double v = 0) : v_(v) {}

  double GetV() const { return v_; }
  void SetV(double v) { v_ = v; }
  const Offsets& GetOffsets() const { return offsets_; }
  // The number of offsets isn't compared with the number of points on the rail.
  void SetOffsets(const Offsets& offsets) { offsets_ = offsets; }

 private:
  double v_;
  Offsets offsets_;
};
