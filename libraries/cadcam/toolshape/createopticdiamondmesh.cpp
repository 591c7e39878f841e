/*
 * Builds the mesh of a diamond insert from one or two convex bodies, which meet at the split plane
 * and are open there. The bounding planes come from the tool; the round nose is replaced by planes
 * that touch the clearance surface at a list of angles. GetNoseAngles picks these from the
 * tolerance, and both bodies use the same list so that their corners agree at the split.
 * CreateConvexMesh then does the cutting and welding.
 */
#include "cadcam/toolshape/createopticdiamondmesh.h"

#include <algorithm>
#include <cmath>

#include "cadcam/toolshape/createconvexmesh.h"
#include "mathdef/krangles.h"
#include "misc/krcadcamexception.h"

namespace cadcam {

namespace {

using Tool = krOpticDiamondTool;
using Point = Tool::Point;
using Plane = Tool::Plane;
using intersect::IntersectThreePlanes;
using mathdef::kDegToRad, mathdef::kPi;

// The places of the bounding planes.
enum { kFront, kBack, kRightSide, kLeftSide, kTop, kRake, kSplit, kEndLine, kNoseEnd, kOtherNoseEnd, kFlank };

// The insert as planes; angles run about the axis of the clearance surface, from the lowest point of the
// nose.
class Insert {
 public:
  // Keeps a reference to the tool, which must outlive the insert. The split moves with the offset:
  // for a rake of -15° and an offset of 0.1 it is tan(7.5°) * 0.1, about 0.0132, and without a
  // rake nothing.
  Insert(const Tool& tool, double offset)
      : tool_(tool),
        shape_(tool.GetShape()),
        offset_(offset),
        clearance_(shape_.clearanceAngle * kDegToRad),
        rake_(shape_.rakeAngle * kDegToRad),
        included_(shape_.includedAngle * kDegToRad),
        surface_(tool.GetClearanceSurface()),
        planes_(tool.ComputeBoundingPlanes(0, offset)) {
    // There rake and front meet.
    planes_[kSplit].offset += std::tan(-rake_ / 2) * offset;
  }

  std::vector<krBodyPlane> GetCuttingPart(const std::vector<double>& angles) const {
    return AddSides({{planes_[kSplit], true}, {planes_[kRake]}}, angles);
  }
  std::vector<krBodyPlane> GetNonCuttingPart(const std::vector<double>& angles) const {
    const Plane& split = planes_[kSplit];
    // Negating normal and offset gives the same plane facing the other way, so this body begins
    // where the cutting part ends.
    return AddSides({{{-split.normal, -split.offset}, true}, {planes_[kFront]}, {planes_[kTop]}}, angles);
  }
  std::vector<double> GetNoseAngles(double tolerance) const;
  double GetReach() const {
    // Needs to be ample, not exact: the squares of this size are cut back to the faces anyway.
    return 4 * (shape_.length + shape_.width + shape_.thickness + shape_.radius + surface_.origin.Length());
  }

 private:
  // A cone with hardly any clearance counts as a cylinder, since its apex would lie at radius /
  // tan(0).
  bool IsConical() const { return shape_.clearanceType == Tool::CT_CONICAL && clearance_ > 1e-12; }
  bool IsHalf() const { return shape_.radiusType != Tool::RT_FULL; }

  std::vector<krBodyPlane> AddSides(std::vector<krBodyPlane> planes,
                                    const std::vector<double>& angles) const {
    planes.push_back({planes_[kBack]});
    planes.push_back({planes_[kRightSide]});
    // On a half nose the flank takes the place of the left side.
    planes.push_back({planes_[IsHalf() ? kFlank : kLeftSide]});
    for (const double angle : angles) {
      const auto touched = Tool::GetClearanceSurfacePoint(surface_, angle, offset_);
      planes.push_back({BuildPlane(touched.normal, touched.point)});
    }
    if (shape_.radiusType == Tool::RT_RIGHT) {
      // The angles and planes are computed for one hand; negating y of the normals mirrors the
      // body at y = 0. This has to come last, so that no plane is left out.
      for (auto& [plane, isOpen] : planes) plane.normal.y = -plane.normal.y;
    }
    return planes;
  }

  // How far the flank of a half nose stands from the middle at the back.
  double GetBackWidth() const {
    // The offset is measured square to the flank, which leans by the clearance, hence the division
    // by the cosine.
    return std::tan(clearance_) * (shape_.thickness - offset_ - surface_.origin.x) +
           offset_ / std::cos(clearance_);
  }
  double GetRakeRadius() const;
  double GetFlankAngle() const;

  const Tool& tool_;
  const Tool::Shape& shape_;
  double offset_, clearance_, rake_, included_;
  Tool::ClearanceSurface surface_;
  Tool::BoundingPlanes planes_;
};

// Half the width of the ellipse in which the rake plane cuts the cone.
double Insert::GetRakeRadius() const {
  // A positive offset makes the nose radius smaller. On a cylinder the half width stays this
  // radius whatever the rake.
  const double radius = std::max(0.0, shape_.radius - offset_);
  if (!IsConical()) return radius;
  const double slope = std::tan(clearance_), apex = radius / slope, lower = radius / std::cos(rake_);
  // The law of sines in the triangle of the apex, the axis and the upper end of the ellipse; times
  // sin(clearance) it gives the distance from the axis to that end, measured in the rake plane.
  const double upper = (apex - radius * std::tan(rake_)) / std::sin(rake_ + kPi / 2 - clearance_);
  const double middle = (std::sin(clearance_) * upper + lower) / 2;
  // The radius of the cone at the middle of the ellipse and the height of that middle from the
  // axis; Pythagoras gives the half width. With a rake of 0 they are the radius and 0, so the
  // result is the radius.
  const double across = slope * (apex - std::sin(rake_) * middle), up = std::cos(rake_) * (lower - middle);
  return std::sqrt(std::max(0.0, (across - up) * (across + up)));
}

// Where the flank of a half nose leaves the clearance surface at the rake.
double Insert::GetFlankAngle() const {
  const auto getHigher = [&](const Plane& a, const Plane& b, const Plane& c, const Plane& d) {
    const Point p = IntersectThreePlanes(a, b, c), q = IntersectThreePlanes(a, b, d);
    return p.z > q.z ? p : q;
  };
  const Point start = getHigher(planes_[kFlank], planes_[kFront], planes_[kSplit], planes_[kNoseEnd]);
  const Point last = getHigher(planes_[kRake], planes_[kNoseEnd], planes_[kEndLine], planes_[kFlank]);
  const Point way = planes_[kRake].normal.Cross(planes_[kFlank].normal);

  // Puts the line start + t * way into the quadric, which gives a * t² + b * t + c = 0. Points
  // have 1 as fourth coordinate and directions 0.
  const auto quadric = tool_.ComputeClearanceQuadric(offset_);
  const auto multiply = [&](const Point& a, double aw, const Point& b, double bw) {
    const double left[] = {a.x, a.y, a.z, aw}, right[] = {b.x, b.y, b.z, bw};
    double sum = 0;
    for (int row = 0; row < 4; ++row) {
      for (int column = 0; column < 4; ++column) sum += left[row] * quadric(row, column) * right[column];
    }
    return sum;
  };
  const double a = multiply(way, 0, way, 0), b = multiply(start, 1, way, 0) + multiply(way, 0, start, 1),
               c = multiply(start, 1, start, 1);
  Point end = last;
  if (a != 0) {
    // Takes the smaller root: a = 1, b = -6, c = 8 give half = -3 and square = 1, so t = 2 and not
    // 4. Without a real root the end stays at last.
    const double half = b / a / 2, square = half * half - c / a;
    if (square >= 0) end = start + way * (-half - std::sqrt(square));
  } else if (b != 0) {
    end = start + way * (-c / b);
  }
  if (last.y > end.y) end = last;
  // Removing the part along the axis leaves the direction straight out from it.
  const Point outward = end - surface_.origin - surface_.axis * (end - surface_.origin).Dot(surface_.axis);
  // Written with a negation so that NaN from planes without a common point is refused too.
  if (!(outward.Length() > 1e-12)) throw krcadcamException(2189);
  return mathdef::SafeAsin(outward.y / outward.Length());
}

std::vector<double> Insert::GetNoseAngles(double tolerance) const {
  // A cone is narrower at the back by just that.
  const double backRadius = shape_.radius - (IsConical() ? GetBackWidth() : offset_);
  // The larger radius needs the finer step, so the tolerance is kept at the rake and at the back.
  const double radius = std::max(backRadius, GetRakeRadius());
  const double cosine = radius > tolerance ? 1 - tolerance / radius : 0;
  // Some 3,600 planes at most.
  const double step = std::clamp(2 * std::acos(std::min(cosine, 1.0)), kPi / 3600, kPi / 60);
  // An odd number has the lowest point of the nose among them.
  const int count = std::max(3, static_cast<int>(std::ceil(2 * included_ / step)) | 1);
  std::vector<double> angles;
  // Runs evenly from -included_ to included_. An included angle of 60° with a step of 3° makes 41
  // angles, and number 20 is 0.
  for (int i = 0; i < count; ++i) angles.push_back(included_ * (2.0 * i / (count - 1) - 1));
  if (!IsHalf()) return angles;
  // With no radius left at the back this is -90°, which the check below drops for included angles
  // under 90°.
  const double atBack = backRadius > 0 ? mathdef::SafeAsin(-GetBackWidth() / backRadius) : -kPi / 2;
  for (const double angle : {GetFlankAngle(), atBack}) {
    // Adds planes just where the flank leaves the nose. The list needn't be sorted, and a repeated
    // plane gives no second face in CreateConvexMesh.
    if (std::abs(angle) < included_) angles.push_back(angle);
  }
  return angles;
}

}  // namespace

krTMesh<double> CreateOpticDiamondMesh(const krOpticDiamondTool& tool, int parts, double offset,
                                       double tolerance) {
  std::vector<std::vector<krBodyPlane>> bodies;
  // Returns an empty mesh in the tool's units before any geometry is computed, which could raise
  // an error.
  if (!(parts & ShoulderParts)) return krTMesh<double>(tool.GetUnits());
  const Insert insert(tool, offset);
  const std::vector<double> angles = insert.GetNoseAngles(tolerance);
  if (parts & CuttingPart) bodies.push_back(insert.GetCuttingPart(angles));
  if (parts & NonCuttingPart) bodies.push_back(insert.GetNonCuttingPart(angles));
  return CreateConvexMesh(bodies, insert.GetReach(), tool.GetUnits());
}

}  // namespace cadcam
