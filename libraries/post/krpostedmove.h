// A move of a toolpath as a post-processor has turned it into axis values.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "mathdef/krtpoint.h"
#include "misc/krautopointer.h"
#include "post/krpostexception.h"

namespace post {

struct krPostedArcMove;

// What the post-processor keeps in the members without a meaning of their own is its business.
class KR_EXPORT krPostedMove {
 public:
  using Point = cadcam::krTPoint3d<double>;
  enum class Kind : int { ThreeAxis, FourAxis, FiveAxis, SixAxis };

  // Short moves go without it, to save memory in long toolpaths.
  struct Extended {
    std::optional<Point> firstVector;
    Point secondVector;
    uint64_t firstCount = 0, secondCount = 0;
    bool extraFlag = false;
  };

  explicit krPostedMove(Kind moveKind, bool isShort = false) : kind(moveKind) { SetShortMove(isShort); }

  bool IsShort() const { return !extended_; }
  // Drops the extended data, or makes new ones where there are none.
  void SetShortMove(bool isShort);
  // Raise 5048 for a short move.
  Extended& GetExtended();
  const Extended& GetExtended() const { return const_cast<krPostedMove*>(this)->GetExtended(); }
  // A short move has no report: true raises 5128.
  bool GetReportFlag() const { return reportFlag_; }
  void SetReportFlag(bool flag);

  Kind kind;
  int type = 0;  // up to 11
  Point firstPosition, secondPosition, orientation{0, 0, 1};
  double firstValue = 0, secondValue = 0;
  int thirdValue = 0;
  bool firstFlag = false, secondFlag = false;
  std::array<double, 3> rotaryValues{};  // as many as the kind has
  int kindValue = 0;                     // up to 2, for five and six axes
  std::optional<Point> cuttingDirection;
  misc::krAutoPointer<const krPostedArcMove> arc;  // of an arc or helix; copies share it

 private:
  std::optional<Extended> extended_;
  bool reportFlag_ = false;
};

struct krPostedArcMove {
  int firstNumber = 0, secondNumber = 0;
  double value = 0;
  krPostedMove::Point firstVector, secondVector;
  int thirdNumber = 1;
  krPostedMove::Point thirdVector;
  double firstTrailingValue = 0, secondTrailingValue = 0;
  std::vector<krPostedMove> moves;
};

}  // namespace post
