/*
 * Draws a contour as a chain of lines and arcs: a step appends an element from the pen's position
 * to the new point and then moves the pen there, so the chain has no gaps. A step that is too
 * short changes neither, and the next one starts from the old position.
 */
#include "cadcam/toolshape/krprofilepen.h"

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"

namespace cadcam {

constexpr double kShortest = 1e-12;

krProfilePen& krProfilePen::LineTo(const Point& p) {
  if (Distance(position_, p) <= kShortest) return *this;
  profile_.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(position_, p));
  position_ = p;
  return *this;
}

krProfilePen& krProfilePen::ArcTo(const Point& centre, const Point& p, bool clockwise) {
  if (Distance(position_, p) <= kShortest) return *this;
  profile_.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(centre, position_, p, clockwise));
  position_ = p;
  return *this;
}

krProfilePen& krProfilePen::ArcTowards(const Point& centre, const Point& p) {
  const double radius = Distance(centre, position_), distance = Distance(centre, p);
  if (std::abs(distance - radius) <= kShortest * (1 + radius)) return ArcTo(centre, p);
  // With a radius of 5 and p at a distance of 10 the arc ends halfway between the centre and p,
  // and the line covers the other 5.
  return ArcTo(centre, centre + (p - centre) * (radius / distance)).LineTo(p);
}

krProfilePen& krProfilePen::ClimbTo(const Point& p) {
  return p.y > position_.y + kShortest ? LineTo(p) : *this;
}

krProfilePen& krProfilePen::AddCylinder(double radius, double top) {
  return top > position_.y + kShortest ? LineTo({radius, position_.y}).LineTo({radius, top}) : *this;
}

}  // namespace cadcam
