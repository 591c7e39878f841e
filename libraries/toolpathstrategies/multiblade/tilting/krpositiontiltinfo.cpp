/*
 * Converts tool directions between vectors and two pairs of angles: azimuth and polar angle in a
 * rotator's frame, and lead and side tilt in a frame at the position itself. The constructor
 * builds that second frame from the cut and hub directions, and the tilt methods rely on its axes
 * being perpendicular unit vectors.
 */
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

#include <cmath>

#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

using Point = krToolPosition::Point;

constexpr double kPointSize = 1e-12;

}  // namespace

// With polar angle 0 this gives the axis, whatever the azimuth; with 90 degrees and azimuth 0, the
// zero degree vector.
Point DirectionFromAngles(const collMap::krVirtualRotator& frame, const krAnglePair& angles) {
  const double across = std::sin(angles.y);
  return frame.GetZeroDegreeVector() * (across * std::cos(angles.x)) +
         frame.Get90DegreeVector() * (across * std::sin(angles.x)) + frame.GetAxis() * std::cos(angles.y);
}

krAnglePair AnglesFromDirection(const collMap::krVirtualRotator& frame, const Point& direction) {
  const Point local = frame.Rotate(direction);
  // Both angles come from atan2, so the length of the direction doesn't matter, and the polar
  // angle stays exact near the axis. A local (0, 1, 1) gives 90 and 45 degrees.
  return {std::atan2(local.y, local.x), std::atan2(std::hypot(local.x, local.y), local.z)};
}

collMap::krSweepPolySet MakePointRegion(const krAnglePair& angles) {
  return collMap::MakeRectangle(kPointSize, kPointSize, angles);
}

krPositionTiltInfo::krPositionTiltInfo(const krToolPosition& position, bool isClockwise)
    : keepDirection(position.keepsDirection) {
  const Point& hub = position.GetHubDir();
  const Point& cut = position.GetCutDir();
  // A cut that runs towards or away from the hub, or nowhere, has no side: any will do.
  const Point right = cut.Cross(hub);
  const double length = right.Length();
  // Compared with both lengths, this is a limit for the sine of the angle between them, whatever
  // their size. A cut direction of zero fails it too, as 0 isn't greater than 0.
  if (length > 1e-9 * cut.Length() * hub.Length()) {
    sideDir = right.Normalized();
    cutDir = cut.Normalized();
  } else {
    cutDir = cut == Point() ? GetPerpendicular(hub) : cut.Normalized();
    sideDir = GetPerpendicular(cutDir);
  }
  // Must come before the side is flipped, or up would point towards the hub for clockwise cuts.
  // With the cut along x and the hub direction along z, the side is -y and up is z.
  upDir = sideDir.Cross(cutDir);
  // Away from the blade.
  if (isClockwise) sideDir = -sideDir;
}

Point krPositionTiltInfo::GetDirection(double lead, double side) const {
  // Lead 0 and side 0 give upDir. A lead of 30 degrees alone gives 0.87 of upDir and 0.5 of
  // cutDir.
  return (upDir * std::cos(side) + sideDir * std::sin(side)) * std::cos(lead) + cutDir * std::sin(lead);
}

double krPositionTiltInfo::GetLead(const Point& direction) const {
  return mathdef::SafeAsin(direction.Dot(cutDir));
}

double krPositionTiltInfo::GetSide(const Point& direction) const {
  // Both products contain the cosine of the lead, which cancels out, so the side tilt is found
  // without knowing the lead.
  return std::atan2(direction.Dot(sideDir), direction.Dot(upDir));
}

krPositionTiltInfo& krPositionTiltInfos::Add(const PositionPtr& position, const PositionPtr& before,
                                             const PositionPtr& behind) {
  // The references stay valid while the third record is made, as an unordered_map doesn't move its
  // elements.
  const krPositionTiltInfo &a = (*this)[before], &b = (*this)[behind];
  krPositionTiltInfo& info = (*this)[position];
  info.keepDirection = false;
  info.hasMap = true;
  info.leadTiltGiven = a.leadTiltGiven && b.leadTiltGiven;
  // Leads of 0.1 and 0.3 give 0.2 for the position between them, and the slack is averaged
  // likewise.
  info.prescribedLead = info.workingLead = (a.prescribedLead + b.prescribedLead) / 2;
  info.extended = a.extended || b.extended;
  info.leadSlack = {(a.leadSlack.below + b.leadSlack.below) / 2, (a.leadSlack.above + b.leadSlack.above) / 2};
  return info;
}

}  // namespace RotConfSpace
