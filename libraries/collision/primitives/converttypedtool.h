// The pieces of the tools that are given by a few dimensions, without arbor and holder.
#pragma once

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "collision/primitives/krprimitivevector.h"

namespace cc {

struct krTypedToolPieces {
  krPrimitiveVector shoulder, tip, cutting;
};

inline constexpr auto kSide = krCollOrigin::Side;

inline double GetRadius(const cadcam::krTypedRevolvedTool& tool) {
  return tool.GetToolDiameter() / 2;
}

// The shank from the end of the flutes or the tip up, where that has the radius.
void AddShoulder(const cadcam::krTypedRevolvedTool& tool, double start, double radius,
                 krPrimitiveVector& shoulder);

// The height at which a corner of the tool radius meets a tip that is part of a ball, and the radius where
// the two touch. None if the corner lies outside of the ball.
struct krLensTip {
  double cornerHeight, tangentRadius;
};
std::optional<krLensTip> ComputeLensTipGeometry(double toolRadius, double tipRadius, double cornerRadius,
                                                double flatRadius);

void AddPieces(const cadcam::krEndMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBullMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krSpherMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krTaperMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krDoveMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krChamferMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krFaceMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krSlotMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krLolMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krThreadTapTool& tap, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krDrill& drill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krCtrDrill& drill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krReamer& reamer, krTypedToolPieces& pieces);

void AddPieces(const cadcam::krConvexTipMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelLensMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelAdvancedMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelTangentMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelTangentMillConicalShaft& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelTaperMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelBarrSecMill& mill, krTypedToolPieces& pieces);
void AddPieces(const cadcam::krBarrelDProfMill& mill, krTypedToolPieces& pieces);

}  // namespace cc
