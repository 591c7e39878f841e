// A region of the plane as closed polylines: its outer boundary, and what lies inside that.
#pragma once

#include <cstddef>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

template <class T>
class kr2dMultipleClosedPolyLine;

// Each polyline comes with its inclusion number, the count of the others that enclose it: 0 for the outer
// boundary, odd for holes, even for islands in holes. Indices beyond the polylines raise.
template <>
class KR_EXPORT kr2dMultipleClosedPolyLine<double> {
 public:
  using PolyLine = kr2dPolyLine<double>;

  kr2dMultipleClosedPolyLine() = default;
  // One number for each polyline, with a single 0 among them; others raise.
  kr2dMultipleClosedPolyLine(std::vector<PolyLine> contours, std::vector<size_t> inclusionNumbers);

  size_t GetContourCount() const { return contours_.size(); }
  const std::vector<PolyLine>& GetContours() const& { return contours_; }
  std::vector<PolyLine> GetContours() && { return std::move(contours_); }
  const PolyLine& GetContour(size_t index) const;
  size_t GetInclusionNumber(size_t index) const;
  bool IsHole(size_t index) const;
  // Computes the numbers anew from the polylines.
  void UpdateInclusionNumbers();

 private:
  std::vector<PolyLine> contours_;
  std::vector<size_t> inclusionNumbers_;
};

namespace kr2dMultipleClosedPolyLineUtils {

using Sets = std::vector<kr2dMultipleClosedPolyLine<double>>;

// Groups polylines as CreateInclusionGroups does (krcontourinclusion.h). Even inclusion numbers run
// clockwise, odd ones counter-clockwise.
KR_EXPORT Sets SplitIntoGroups(std::vector<kr2dPolyLine<double>> contours, size_t period, bool validate);
// Splits each set in place; period 0 leaves them as they are.
KR_EXPORT void SplitAllIntoGroups(Sets& sets, size_t period);
// The polylines of all sets, in their order.
KR_EXPORT std::vector<kr2dPolyLine<double>> CollectContours(const Sets& sets);

}  // namespace kr2dMultipleClosedPolyLineUtils
}  // namespace cadcam
