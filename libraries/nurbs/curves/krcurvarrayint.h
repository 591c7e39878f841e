// An ordered list of NURBS curves, and their joining to chains.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "nurbs/curves/krcurveint.h"

class KR_EXPORT krCurvArrayInt {
 public:
  // An index beyond the end raises krKRShapeDepotException 2012 here and below.
  const krCurveInt& GetAt(size_t index) const;
  size_t Size() const { return curves_.size(); }

  void AddCurve(const krCurveInt& curve) { curves_.push_back(curve); }
  // Appends the curves of another list, or this one's a second time.
  void Append(const krCurvArrayInt& other);
  void SetCurve(const krCurveInt& curve, size_t index);
  // Appends a curve in space; see krCurveInt for the arguments and failures.
  void AddNurbsCurve(const std::vector<cadcam::krControlPoint>& points, short degree,
                     const std::vector<double>& knots, const krCurveInt::Geometry& geometry = {});

  // Joins curves whose ends touch, at most the tolerance apart, to chains that run on until they close or
  // nothing touches them any more; curves are turned round where needed. Curves that follow each other in the
  // list, each going on where the one before ends, are closed as soon as they are back at the first of them:
  // lines that end there stay apart, also those that were drawn before or behind them. Else, where several
  // ends touch, curves that follow each other belong together, then the nearest ends, and of those at one
  // place that of the first curve. Up to 0.002 count as rounding, but no more than a thousandth of the size
  // of all curves. Rings end where they begin, also where a gap was left. Chains stand in the order of their
  // first curves. Curves of different spaces that touch raise 2094; after a failure the list is as before.
  void ConcatenateCurves(double tolerance);

 private:
  std::vector<krCurveInt> curves_;
};

// Closed outlines whose curves follow each other in the list, and meet but for rounding: the first curve of
// each, and the one behind its last.
std::vector<std::pair<size_t, size_t>> FindOutlinesInOrder(const std::vector<krCurveInt>& curves);
