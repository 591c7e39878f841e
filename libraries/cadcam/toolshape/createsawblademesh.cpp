#include "cadcam/toolshape/createsawblademesh.h"

#include <cmath>

#include "cadcam/contours/transformcontour.h"
#include "cadcam/toolshape/createextrudedsolidmesh.h"
#include "cadcam/toolshape/krprofilepen.h"

namespace cadcam {

namespace {

using Blade = krChainSawTool::Blade;
using Point2d = krProfilePen::Point;

constexpr double kSlack = 1e-12;
// The modes of a blade that are no plain number: the lower end is one half circle, and the sides go straight
// up before they lead to the upper width.
constexpr unsigned kRoundNose = 1, kStraightSides = 0;

void Require(bool condition, const wchar_t* failure) {
  if (!condition) throw misc::krException(0, failure);
}

// Where a line from the upper corner touches the circle at the lower end.
Point2d GetTangentPoint(const Point2d& centre, double radius, const Point2d& corner) {
  const Point2d way = corner - centre;
  const double length = way.Length();
  Require(radius <= length,
          L" Tool can not be constructed. The upper tool width is to small for the choosen tool height. ");
  const double along = radius * radius / length, aside = std::sqrt((length - along) * along);
  const Point2d ahead = way / length;
  return centre + ahead * along + Point2d(ahead.y, -ahead.x) * aside;
}

// The half at positive x, from the middle of the lower end to the middle of the top.
kr2dContour<double> DrawHalf(const Blade& blade, double extension) {
  const double radius = blade.cornerRadius, length = blade.length, top = length + extension;
  const double width = blade.firstMode == kRoundNose ? radius : blade.width / 2;
  const Point2d centre(width - radius, radius);
  krProfilePen pen({0, 0});
  pen.LineTo({centre.x, 0});
  if (radius >= length) {
    pen.ArcTo(centre, {centre.x + std::sqrt(length * (2 * radius - length)), length});
    return pen.UpTo(top).LineTo({0, top}).GetProfile();
  }
  // An extended blade doesn't narrow.
  const bool isStraight = extension > 0 && width >= blade.upperWidth / 2;
  if (blade.secondMode == kStraightSides || isStraight) {
    pen.ArcTo(centre, {width, radius}).UpTo(isStraight ? top : blade.straightLength);
  } else {
    pen.ArcTo(centre, GetTangentPoint(centre, radius, {blade.upperWidth / 2, length}));
  }
  if (pen.GetPosition().y < length - kSlack) pen.LineTo({blade.upperWidth / 2, length});
  return pen.UpTo(top).LineTo({0, pen.GetPosition().y}).GetProfile();
}

}  // namespace

krTMesh<double> CreateSawBladeMesh(const Blade& blade, double extension, double offset, double tolerance,
                                   measures::krUnitsFactory::Units units) {
  Require(tolerance > kSlack, L" Profile Tolerance must be greater than zero. ");
  Require(blade.thickness / 2 >= offset, L" Blade thickness is not big enough for the coll det tolernace.");
  kr2dContour<double> outline = DrawHalf(blade, extension);
  const double width = outline.GetElements().front()->GetEndPoint().x;
  Require(width >= 0 && outline.GetBoundingBox().max.x >= offset && blade.upperWidth / 2 >= offset,
          L" Lower/ upper blade width is not big enough for the coll det tolernace.");
  krMatrix<double, 3, 3> mirror;
  mirror(0, 0) = -1;
  kr2dContour<double> left = TransformContour(outline, mirror);
  left.Reverse();
  outline.AppendContour(left);
  const krExtrudedSolidDefinition solid({{outline}, -blade.thickness / 2}, {0, 0, blade.thickness}, units);
  return *CreateExtrudedSolidMesh(solid, -offset, tolerance, 1);
}

}  // namespace cadcam
