// Where blades go on below a border that lies above the hub.
#pragma once

#include <vector>

#include "mathdef/krsquaresum.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// One edge of the blade's lower border.
struct krFootSegment {
  cadcam::krTPoint3d<double> start, end;
  cadcam::krTPoint3d<double> normal;  // of the blade, of unit length or zero
};

// A vector without length has no direction, and stays as it is.
cadcam::krTPoint3d<double> GetUnitOrZero(const cadcam::krTPoint3d<double>& p);

// A strip below the border in the direction that the surface has there. Joint i lies before segment i. On a
// closed border the last joint is the first one.
class krFootStrip {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Space = cadcam::krTCylCoordSpace<double>;

  // The space and the hub, which has the blades to its right, must outlive the strip.
  krFootStrip(std::vector<krFootSegment> segments, bool isClosed, const Space& space, const krContour& hub);

  const std::vector<krFootSegment>& GetSegments() const { return segments_; }
  double GetLength() const { return length_; }
  double GetHubT(const Point& point) const;
  // Of unit length, into the hub.
  Point GetDown(const Point& point) const;
  // Which way the blade goes on at a joint. It follows the lines along which the normal turns least, as round
  // the blade's edges, and where that makes no difference the shortest way to the hub.
  Point GetWay(const Point& point, size_t joint) const;
  // Where the strip ends that way: as far below the hub as the border rises above it, or on the hub.
  Point GetTip(const Point& point, const Point& way, bool endsOnHub) const;

 private:
  void Measure();
  Point GetNormal(size_t joint) const;  // of unit length, or zero
  // Of a twentieth of the border to both sides.
  mathdef::krSquareSum SumNormalsNear(size_t joint) const;
  // From the start of the border to a place that may lie beyond its ends.
  mathdef::krSquareSum SumNormalsUpTo(double place) const;
  Point FindHub(const Point& above, const Point& below) const;

  const Space& space_;
  const krContour& hub_;
  bool isClosed_;
  std::vector<krFootSegment> segments_;
  std::vector<double> starts_;                       // of the segments along the border
  std::vector<mathdef::krSquareSum> normalsBefore_;  // of the segments before each one, by their lengths
  double length_ = 0, height_ = 0;                   // the border's, and how far it rises above the hub
  mathdef::krSquareSum normals_;                     // of all segments
};

}  // namespace RotConfSpace
