// The cutting end of a tool as a ball, or as a ring of balls about its axis.
#pragma once

#include <optional>

#include "cadcam/toolparts/krtool.h"
#include "cadcam/toolparts/krtoolvisitor.h"

namespace RotConfSpace {

// All is 0 for tools that impellers can't be cut with.
struct krToolEnclosingBallExtractor final : cadcam::krToolVisitor {
  explicit krToolEnclosingBallExtractor(const cadcam::krTool& tool);
  explicit krToolEnclosingBallExtractor(double radius) : cornerRadius(radius) {}  // of a ball itself

  double cornerRadius = 0;
  double cornerOffset = 0;             // from the axis to the corner's centre
  double taperAngle = 0;               // of the flank, in degrees
  std::optional<double> centerHeight;  // of barrels, where they are widest: their corner isn't what cuts
  double profileAngle = 0;             // of barrels, in radians

  bool IsBarrel() const { return centerHeight.has_value(); }
  // Of the ball that touches the flank where the corner does, and the height of its centre above the tip.
  double GetRadius() const;
  double GetCenterHeight() const;

  using krToolVisitor::Visit;
  void Visit(const cadcam::krBarrelAdvancedMill& mill) override;
  void Visit(const cadcam::krTaperMill& mill) override;
  void Visit(const cadcam::krSpherMill& mill) override;
  void Visit(const cadcam::krLolMill& mill) override;
  void Visit(const cadcam::krSlotMill& mill) override;
  void Visit(const cadcam::krBullMill& mill) override;
  void Visit(const cadcam::krEndMill& mill) override;
  void Default() override {}
};

}  // namespace RotConfSpace
