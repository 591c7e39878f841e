// The outer lines of the tools that are given by a few dimensions, up to the shoulder length.
#pragma once

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/toolshape/krprofilepen.h"

namespace cadcam {

// The radius less the shrink; nothing left raises.
double GetShrunkRadius(const krTypedRevolvedTool& tool, double shrink);
// Goes on from the end of the tip: up to the end of the flutes, then to the shank where that has a diameter
// of its own, and on to the shoulder length.
krProfilePen& DrawShank(krProfilePen& pen, const krTypedRevolvedTool& tool, double shrink);

// The shrink is by how much radii are smaller and the tip is higher.
krProfilePen DrawProfile(const krEndMill& mill, double shrink);
krProfilePen DrawProfile(const krBullMill& mill, double shrink);
krProfilePen DrawProfile(const krSpherMill& mill, double shrink);
krProfilePen DrawProfile(const krRadMill& mill, double shrink);
krProfilePen DrawProfile(const krTaperMill& mill, double shrink);
krProfilePen DrawProfile(const krChamferMill& mill, double shrink);
krProfilePen DrawProfile(const krDoveMill& mill, double shrink);
krProfilePen DrawProfile(const krSlotMill& mill, double shrink);
krProfilePen DrawProfile(const krLolMill& mill, double shrink);
krProfilePen DrawProfile(const krFaceMill& mill, double shrink);

krProfilePen DrawProfile(const krDrill& drill, double shrink);
krProfilePen DrawProfile(const krSpotDrill& drill, double shrink);
krProfilePen DrawProfile(const krCtrDrill& drill, double shrink);
krProfilePen DrawProfile(const krCSink& sink, double shrink);
krProfilePen DrawProfile(const krCntrBore& bore, double shrink);
krProfilePen DrawProfile(const krTap& tap, double shrink);
krProfilePen DrawProfile(const krThreadTapTool& tap, double shrink);
krProfilePen DrawProfile(const krReamer& reamer, double shrink);
krProfilePen DrawProfile(const krBoreBar& bar, double shrink);
krProfilePen DrawProfile(const krPotGrinderTool& grinder, double shrink);

krProfilePen DrawProfile(const krBarrelTangentMill& mill, double shrink);
krProfilePen DrawProfile(const krBarrelTangentMillConicalShaft& mill, double shrink);
krProfilePen DrawProfile(const krBarrelAdvancedMill& mill, double shrink);
krProfilePen DrawProfile(const krBarrelMill& mill, double shrink);
krProfilePen DrawProfile(const krBarrelTaperMill& mill, double shrink);
krProfilePen DrawProfile(const krBarrelDProfMill& mill, double shrink);
krProfilePen DrawProfile(const krBarrelBarrSecMill& mill, double shrink);
krProfilePen DrawProfile(const krConvexTipMill& mill, double shrink);
krProfilePen DrawProfile(const krBarrelLensMill& mill, double shrink);

}  // namespace cadcam
