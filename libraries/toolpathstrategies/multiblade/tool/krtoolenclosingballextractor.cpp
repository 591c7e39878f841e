#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krmills.h"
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
  return cornerOffset / std::cos(taperAngle * mathdef::kDegToRad) + cornerRadius;
}

double krToolEnclosingBallExtractor::GetCenterHeight() const {
  return centerHeight.value_or(cornerOffset * std::tan(taperAngle * mathdef::kDegToRad) + cornerRadius);
}

double krToolEnclosingBallExtractor::GetExtraShroudOffset() const {
  return std::min(0.0, GetRadius() - GetCenterHeight());
}

void krToolEnclosingBallExtractor::Visit(const cadcam::krBarrelAdvancedMill& mill) {
  cornerRadius = mill.GetUpperDiameter() / 2;
  const double large = mill.GetProfileRadius() - mill.GetCornerRadius();
  const double beside = mill.GetProfileRadius() - cornerRadius;
  centerHeight = std::sqrt(large * large - beside * beside) + mill.GetCornerRadius();
  profileAngle = mathdef::kPi / 2 - std::acos(beside / large);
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
