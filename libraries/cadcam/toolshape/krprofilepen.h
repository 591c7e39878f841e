// Draws the outer line of a revolved tool from the tip up.
#pragma once

#include <optional>

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam {

// Points are (radius, height). Each step begins exactly where the last one ended.
class krProfilePen {
 public:
  using Point = krTPoint2d<double>;
  using Profile = kr2dContour<double>;

  explicit krProfilePen(const Point& start) : position_(start) {}

  // Steps up to 1e-12 are left out, here and in the arcs.
  krProfilePen& LineTo(const Point& p);
  // Raises when the point isn't as far from the centre as the pen.
  krProfilePen& ArcTo(const Point& centre, const Point& p, bool clockwise = false);
  // For a point that may lie beside the circle: a line leads there from the arc.
  krProfilePen& ArcTowards(const Point& centre, const Point& p);
  // Nothing where the pen is higher already.
  krProfilePen& ClimbTo(const Point& p);
  krProfilePen& UpTo(double height) { return ClimbTo({position_.x, height}); }
  // Puts a cylinder on what is drawn, unless that is as high.
  krProfilePen& AddCylinder(double radius, double top);
  // The cutting part ends here; else it does with the flutes.
  krProfilePen& EndCuttingPart() { return cuttingPartTop_ = position_.y, *this; }

  const Point& GetPosition() const { return position_; }
  const Profile& GetProfile() const { return profile_; }
  const std::optional<double>& GetCuttingPartTop() const { return cuttingPartTop_; }

 private:
  Point position_;
  Profile profile_;
  std::optional<double> cuttingPartTop_;
};

}  // namespace cadcam
