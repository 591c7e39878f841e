// A profile curve through dense points of a plane, by arc length.
//
// Profiles of bodies of revolution lie in a half plane of their axis: x is the radius, y the height. The
// hub's profile, a layer's or a shroud's are evaluated and asked for their nearest point all the time, by
// many threads at once.
#pragma once

#include <utility>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "mathdef/krtcylcoordspace.h"
#include "misc/krautopointer.h"

namespace RotConfSpace {

struct krContourElement {
  using Point = cadcam::krTPoint2d<double>;

  double x = 0, y = 0;
  double t = 0;                       // length of the curve up to here
  double tangentX = 0, tangentY = 0;  // smoothed over the neighbours, about as long as 1
  double inverseLength = 0;           // 1 / distance to the next element; 0 for the last and between elements

  Point GetPoint() const { return {x, y}; }
  Point GetTangent() const { return {tangentX, tangentY}; }
  // To the right of the direction of travel. A zero tangent raises 2189.
  Point GetUnitNormal() const { return Point(tangentY, -tangentX).Normalized(); }

  template <class Archive>
  void serialize(Archive& archive, unsigned int) {
    archive & x & y & t & tangentX & tangentY & inverseLength;
  }
};

// After insertions call Update: all else relies on what it calculates.
class KR_EXPORT krContour {
 public:
  using Point = cadcam::krTPoint2d<double>;
  using Elements = std::vector<krContourElement>;
  using Iterator = Elements::const_iterator;

  krContour() = default;
  static misc::krAutoPointer<krContour> FromPolyLine(const cadcam::kr2dPolyLine<double>& polyline);
  static misc::krAutoPointer<krContour> FromPoints(const std::vector<Point>& points);
  cadcam::kr2dPolyLine<double> ToPolyLine() const;

  // Only the element's point counts.
  void AddElement(const krContourElement& element);
  void PrependElement(const krContourElement& element);
  // Points within 1e-12 of the one before are dropped, unless they are to keep their places.
  void Update(bool keepDuplicates = false);

  const Elements& GetElements() const { return elements_; }
  double GetLength() const { return elements_.empty() ? 0 : elements_.back().t; }

  // The curve at a length; it goes on straight beyond both ends. An empty contour raises.
  krContourElement FindT(double t) const;
  // The first element at or behind a length, or the end.
  Iterator FindSegmentIndex(double t) const;
  static krContourElement GetDataAtT(const krContourElement& a, const krContourElement& b, double t);

  // Where the curve passes the point sideways, and nearest if it does so several times: below 0 or above the
  // length for points beyond the ends. An empty contour raises.
  double GetTAtPoint(double x, double y) const;
  static double GetTOnElementPair(const krContourElement& a, const krContourElement& b, double x, double y);
  // The curve there.
  krContourElement FindNearest(const Point& point) const;
  // How far to the right of this profile the point lies, at its angle about the axis; negative to the left.
  double GetSignedDistance(const cadcam::krTCylCoordSpace<double>& space,
                           const cadcam::krTPoint3d<double>& point) const;

  // From which t to which it keeps to its side of the axis, with the straight ways on beyond its ends.
  // Infinite where these don't come to the axis. An empty contour raises.
  std::pair<double, double> FindEndsAtAxis() const;

  // Two points of the curve that its user wants to find again.
  void SetBoundaryPoints(double t1, double t2);
  bool HasBoundaryPoints() const { return hasBoundaryPoints_; }
  const Point& GetFirstBoundaryPoint() const { return boundaryPoints_[0]; }
  const Point& GetSecondBoundaryPoint() const { return boundaryPoints_[1]; }

  template <class Archive>
  void serialize(Archive& archive, unsigned int) {
    for (krContourElement& element : elements_) archive & element;
    archive & changed_ & hasBoundaryPoints_;
    for (Point& point : boundaryPoints_) archive & point.x & point.y;
  }

 private:
  struct Foot {
    Iterator second;  // of the two elements beside it
    double t;
    Point way;  // from the point
  };
  // Needs two elements.
  Foot FindFoot(const Point& point) const;
  void UpdateReach();

  Elements elements_;
  // How far to the left and to the right the normals of neighbours don't cross each other: nearer points have
  // one foot.
  double reach_[2] = {0, 0};
  bool changed_ = false, hasBoundaryPoints_ = false;
  Point boundaryPoints_[2];
};

// A direction in the plane of radius and height, at this angle about the axis.
cadcam::krTPoint3d<double> TurnAboutAxis(const cadcam::krTCylCoordSpace<double>& space,
                                         const cadcam::krTPoint2d<double>& direction, double angle);

// A contour that several objects evaluate.
class krCachedContour {
 public:
  krCachedContour() = default;
  explicit krCachedContour(misc::krAutoPointer<krContour> contour) : contour_(std::move(contour)) {}

  const misc::krAutoPointer<krContour>& GetContour() const { return contour_; }
  krContourElement FindT(double t) const { return contour_->FindT(t); }

  template <class Archive>
  void serialize(Archive& archive, unsigned int) {
    if (contour_) archive&* contour_;
  }

 private:
  misc::krAutoPointer<krContour> contour_;
};

}  // namespace RotConfSpace
