/*
 * Turns a tool into the measures of a ball or ring of balls at its cutting end. The constructor
 * sends the tool through the visitor, the matching Visit fills in the fields, and the two getters
 * derive the ball from them afterwards. A Visit sets just what differs from the defaults of 0.
 */
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krmills.h"
#include "engine/job/c5axistool.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

namespace {

void SetCorner(krToolEnclosingBallExtractor& ball, const cadcam::krRoundedTool& mill) {
  ball.cornerRadius = mill.GetCornerRadius();
  ball.cornerOffset = mill.GetToolDiameter() / 2 - ball.cornerRadius;
}

}  // namespace

krToolEnclosingBallExtractor::krToolEnclosingBallExtractor(const cadcam::krTool& tool) {
  tool.Accept(*this);
}

double krToolEnclosingBallExtractor::GetRadius() const {
  // The corner's centre lies cornerOffset from the axis. Going from it to the axis along the
  // flank's normal takes offset / cos(taper) and climbs offset * tan(taper). A bull mill of
  // diameter 10 with corner 1 has offset 4 and taper 0, so radius 5 and height 1.
  return cornerOffset / std::cos(taperAngle * mathdef::kDegToRad) + cornerRadius;
}

double krToolEnclosingBallExtractor::GetCenterHeight() const {
  return centerHeight.value_or(cornerOffset * std::tan(taperAngle * mathdef::kDegToRad) + cornerRadius);
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krBarrelAdvancedMill& mill) {
  cornerRadius = C5AxisTool(mill.Clone()).GetDiameter() / 2;
  // Having a value here is what makes IsBarrel() true, and it replaces the height derived from the
  // corner.
  centerHeight = std::min(mill.GetAxialDistance(), mill.GetFluteLength());
  // Of the axis with the profile's normal where it runs into the corner.
  profileAngle = mathdef::SafeAcos(
      (mill.GetAxialDistance() - mill.GetCornerRadius()) / (mill.GetProfileRadius() - mill.GetCornerRadius()),
      1e-10);
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krTaperMill& mill) {
  SetCorner(*this, mill);
  taperAngle = mill.GetTaperAngle();
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krSpherMill& mill) {
  cornerRadius = mill.GetToolDiameter() / 2;
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krLolMill& mill) {
  cornerRadius = mill.GetToolDiameter() / 2;
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krSlotMill& mill) {
  SetCorner(*this, mill);
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krBullMill& mill) {
  SetCorner(*this, mill);
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krEndMill& mill) {
  cornerOffset = mill.GetToolDiameter() / 2;
}

}  // namespace RotConfSpace
