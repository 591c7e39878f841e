// Surfaces whose parameters run differently from those of the surface below.
#pragma once

#include "mathdef/krlinearspline.h"
#include "mathdef/krtbcspline.h"
#include "meshtools/blades/splinesurfacedistances.h"

namespace meshtools {

class KR_EXPORT krTransformedSpline : public krAbstractSpline {
 public:
  explicit krTransformedSpline(const Pointer& base) : base_(base) {}

  std::vector<double> GetUEntries() const override { return base_->GetUEntries(); }
  std::vector<double> GetVEntries() const override { return base_->GetVEntries(); }
  bool IsUPeriodic() const override { return base_->IsUPeriodic(); }
  Pointer GetBaseSpline() const override { return base_; }
  const mathdef::krMonotoneCubicSpline& GetLowSphereTransformation() const override {
    return base_->GetLowSphereTransformation();
  }

 protected:
  Pointer base_;
};

// A transformation has TransformUV(u, v), which gives the parameters on the surface below, and
// IsEvaluationValid(u, v), which tells whether it may be asked.
template <class Transformation>
class krUVTransformedSpline : public krTransformedSpline {
 public:
  krUVTransformedSpline(const Pointer& base, Transformation transformation)
      : krTransformedSpline(base), transformation_(std::move(transformation)) {}

  const Transformation& GetTransformation() const { return transformation_; }

  void Evaluate(double u, double v, uint32_t wanted, krSplinePlace& place) const override {
    const auto inner = transformation_.TransformUV(u, v);
    base_->Evaluate(inner.x, inner.y, wanted, place);
  }
  bool IsEvaluationValid(double u, double v) const override {
    if (!transformation_.IsEvaluationValid(u, v)) return false;
    const auto inner = transformation_.TransformUV(u, v);
    return base_->IsEvaluationValid(inner.x, inner.y);
  }
  std::vector<double> GetUEntries() const override {
    if constexpr (requires { transformation_.TransformEntriesU({}); })
      return transformation_.TransformEntriesU(base_->GetUEntries());
    else
      return base_->GetUEntries();
  }
  bool IsUPeriodic() const override {
    if constexpr (requires { Transformation::kIsOpen; }) return false;
    return base_->IsUPeriodic();
  }

 private:
  Transformation transformation_;
};

// Puts the two ends of a blade at the same u for every v: one at 0, the other at 0.5.
class KR_EXPORT krHorizUTransformation {
 public:
  using UV = cadcam::krTPoint2d<double>;

  // An open surface that runs from one end of the blade to the other keeps its u.
  krHorizUTransformation(const krStartHalfTable& table, bool isPeriodic);
  UV TransformUV(double u, double v) const;
  bool IsEvaluationValid(double u, double v) const;

 private:
  mathdef::krLinearSpline<double, double> start_, half_;
  bool isPeriodic_, keepsU_ = false;
};

// Any smooth map of the parameters, given by a grid.
class KR_EXPORT krSplineUVTransformation {
 public:
  using UV = cadcam::krTPoint2d<double>;
  using Grid = mathdef::krTBCSpline<UV>;

  explicit krSplineUVTransformation(Grid grid) : grid_(std::move(grid)) {}
  // A value beyond the grid raises.
  UV TransformUV(double u, double v) const;
  bool IsEvaluationValid(double u, double v) const;

 private:
  Grid grid_;
};

// Lets v measure the same height everywhere: the part of the surface's length from hub to shroud, as all
// lines of the map have it on average.
KR_EXPORT krSplineUVTransformation CreateHeightCorrection(const krSplineSurfaceDistanceMap& map,
                                                          bool isPeriodic);

// Lets v measure the distance from v = 0, as a part of the longest line's length. On shorter lines the
// surface ends before v = 1.
class KR_EXPORT krConstantUVTransformation {
 public:
  using UV = cadcam::krTPoint2d<double>;

  explicit krConstantUVTransformation(const krSplineSurfaceDistanceMap& map);
  UV TransformUV(double u, double v) const { return {u, v * maxLength_ / lengthAtU_.Evaluate(u)}; }
  bool IsEvaluationValid(double u, double v) const;

  double GetLengthAtU(double u) const { return lengthAtU_.Evaluate(u); }
  double GetMaxLength() const { return maxLength_; }

 private:
  mathdef::krLinearSpline<double, double> lengthAtU_;
  double maxLength_ = 0;
};

// Winds u from 0 to 1 round the blade: once along its upper edge, then down in turns, and once along its
// lower edge. v has no meaning.
class KR_EXPORT krHelicalUVTransformation {
 public:
  using UV = cadcam::krTPoint2d<double>;
  static constexpr bool kIsOpen = true;

  // The turns are those on the way down and one of the two others: at least 2. The path may begin on the
  // opposite side of the blade, and run the other way round.
  explicit krHelicalUVTransformation(uint64_t turns = 3, bool startsOpposite = false,
                                     bool isReversed = false);
  UV TransformUV(double u, double v) const;
  bool IsEvaluationValid(double, double) const { return true; }
  std::vector<double> TransformEntriesU(std::vector<double> entries) const;

 private:
  double TurnU(double u) const;

  uint64_t turns_;
  double offset_;
  bool isReversed_;
};

}  // namespace meshtools
