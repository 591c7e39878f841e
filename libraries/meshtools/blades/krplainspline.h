// A surface that is given by points and normals on a grid.
#pragma once

#include "mathdef/krtbcspline.h"
#include "meshtools/blades/krabstractspline.h"

namespace meshtools {

class KR_EXPORT krPlainSpline : public krAbstractSpline {
 public:
  using Grid = misc::krAutoPointer<const mathdef::krTBCSpline<Point>>;

  // The normals may have any length but 0.
  krPlainSpline(const Grid& points, const Grid& normals) : points_(points), normals_(normals) {}

  const Grid& GetPoints() const { return points_; }
  const Grid& GetNormals() const { return normals_; }

  void Evaluate(double u, double v, uint32_t wanted, krSplinePlace& place) const override;
  bool IsEvaluationValid(double u, double v) const override { return IsWithinUnit(u) && IsWithinUnit(v); }
  std::vector<double> GetUEntries() const override { return points_->GetUParams(); }
  std::vector<double> GetVEntries() const override { return points_->GetVParams(); }
  bool IsUPeriodic() const override { return points_->IsClosed(); }

 private:
  Grid points_, normals_;
};

}  // namespace meshtools
