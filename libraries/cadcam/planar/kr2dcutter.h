// Regions of the plane that cut lines and arcs away.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/intersect/krpointlocation.h"

namespace intersect {

// A cutter never changes, so that many threads may use it.
class KR_EXPORT kr2dCutter {
 public:
  using Point = cadcam::krTPoint2d<double>;
  using Box = cadcam::kr2dBoundingBox<double>;
  using Arc = cadcam::kr2dArc<double>;
  using Line = cadcam::kr2dLine<double>;

  virtual ~kr2dCutter() = default;

  // The parts of a line or an arc that lie outside the region or run along its outline, as a set of intervals
  // (krparameterintervals.h) between 0 at the start of the curve and 1 at its end. Other curves raise "Not
  // implemented", and so does, with a text of its own, a curve of no length.
  std::vector<double> Cut(const cadcam::kr2dGeometry<double>& geometry) const;

  virtual Box GetBoundingBox() const = 0;
  // The outline of the region.
  virtual cadcam::kr2dContour<double> BuildBoundary() const = 0;

 private:
  // Whether the whole curve runs along the outline.
  virtual bool IsArcOnBoundary(const Arc& arc) const = 0;
  virtual bool IsLineOnBoundary(const Line& line) const = 0;
  // Appends where the curve meets the outline.
  virtual void GetSplitParameters(const cadcam::kr2dGeometry<double>& geometry,
                                  std::vector<double>& parameters) const = 0;
  virtual bool IsInside(const Point& p) const = 0;
};

class KR_EXPORT kr2dCircleCutter final : public kr2dCutter {
 public:
  kr2dCircleCutter(const Point& center, double radius) : circle_(center, radius, 0, 360) {}
  Box GetBoundingBox() const override;
  cadcam::kr2dContour<double> BuildBoundary() const override;

 private:
  bool IsArcOnBoundary(const Arc& arc) const override;
  bool IsLineOnBoundary(const Line&) const override { return false; }
  void GetSplitParameters(const cadcam::kr2dGeometry<double>& geometry,
                          std::vector<double>& parameters) const override;
  bool IsInside(const Point& p) const override;

  Arc circle_;
};

class KR_EXPORT kr2dPolygonBasedCutter : public kr2dCutter {
 public:
  // An open or an empty polygon raises.
  explicit kr2dPolygonBasedCutter(cadcam::kr2dPolyLine<double> polygon);
  Box GetBoundingBox() const override { return polygon_.GetBoundingBox(); }
  cadcam::kr2dContour<double> BuildBoundary() const override { return cadcam::kr2dContour<double>(polygon_); }

 private:
  bool IsArcOnBoundary(const Arc&) const override { return false; }
  bool IsLineOnBoundary(const Line& line) const override;
  void GetSplitParameters(const cadcam::kr2dGeometry<double>& geometry,
                          std::vector<double>& parameters) const override;
  bool IsInside(const Point& p) const override;

  cadcam::kr2dPolyLine<double> polygon_;
  cadcam::krPointLocator locator_;  // has the edges' boxes, too
};

// A segment with both its ends moved to the left of its direction, or to the right by negative offsets.
cadcam::kr2dLine<double> OffsetLine(const cadcam::krTPoint2d<double>& start,
                                    const cadcam::krTPoint2d<double>& end, double startOffset,
                                    double endOffset);

// The band along both sides of a segment, as far to each side as the offsets say at its start and its end.
class KR_EXPORT kr2dTrapezeCutter final : public kr2dPolygonBasedCutter {
 public:
  kr2dTrapezeCutter(const Point& start, const Point& end, double startOffset, double endOffset);
};

// Keeps the parts of the contour's lines and arcs that lie outside all cutters or along their outlines. What
// remains may have gaps.
KR_EXPORT void TrimContour(cadcam::kr2dContour<double>& contour,
                           const std::vector<misc::krAutoPointer<kr2dCutter>>& cutters);

}  // namespace intersect
