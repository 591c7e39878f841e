// Finds out how an impeller is built from the surfaces that a job names: its axis, the profiles of hub and
// shroud, the sides and edges of its blades.
#pragma once

#include <optional>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "collision/collmap/krvirtualrotator.h"
#include "meshtools/silhouettes/partitionbladesilhouette.h"
#include "meshtools/splitintosmoothregions.h"
#include "misc/krupdatehandlerexecutant.h"
#include "params/krimpellerparams.h"
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"
#include "toolpathstrategies/multiblade/wheel/krfilletdetector.h"
#include "toolpathstrategies/multiblade/wheel/krhubfinder.h"
#include "toolpathstrategies/multiblade/wheel/surfaceextents.h"

namespace RotConfSpace {

// What a job wants to know.
struct krImpellerAnalysisOptions {
  enum class Fillets { PartOfBlades, Joined, Given, Detected };
  // Given and detected ones are told from the blades, which are continued to the hub without them. Joined
  // ones are given, but become a part of the blades. So do others where one reaches the tips: there no flank
  // is left that could be continued.
  Fillets fillets = Fillets::PartOfBlades;
  Fillets filletsOfHub = Fillets::PartOfBlades;  // where no others are given
  bool splitBlades = false;    // sort the surfaces by blades; the other options do so where they need it
  bool findEdgeCurves = true;  // where their surfaces meet along leading and trailing edges
  // The hub needn't be a surface of revolution. If its profile doesn't fit closely, a second attempt looks at
  // it from the other side. The fillets of parts that need it are detected.
  bool nonRotary = false;
};

struct krImpellerAnalysisInput {
  // Hub and shroud may be whole bodies if the surface next to the blades has sharp edges. Nothing may stand
  // out of a shroud's. The hub may have fillets, whether the blades have them, too, or not.
  meshtools::krMeshes blades, fillets, hub, shroud, stock;
  // Surfaces this near to each other are one blade, and the edges of blades lie this near to those of their
  // silhouette.
  double toolRadius = 0;
  std::optional<double> cornerRadius;  // of its tip, if that is no ball
  // Of the faces that close open blades; 0 leaves them open. Equal blades may be meshed so differently.
  double tolerance = 0;
  bool autoReverse = true;           // the hub's profile has the blades to its right; reversed doesn't matter
  bool reversed = false;             // it runs from the upper end of the hub to the lower one
  bool contactBasedSlicing = false;  // blades are continued only where they end above the hub, and to it
  // Writes the body that the blades sweep to an STL file, unless the tolerance is 0 or there is no name.
  double stockMeshTolerance = 0;
  misc::krstring stockFileName;
  // For the whole analysis. May be empty.
  misc::krAutoPointer<interact::krUpdateHandlerExecutant> progress;
};

class krImpellerAnalysis {
 public:
  using Contour = misc::krAutoPointer<krContour>;
  using Meshes = meshtools::krMeshes;
  using PolyLine = cadcam::kr2dPolyLine<double>;
  using Range = krRange;

  // Raises where hub, shroud or axis can't be found (3135, 3134, 0), and for points that aren't finite
  // (3514).
  krImpellerAnalysis(const krImpellerParams& params, krImpellerAnalysisInput input,
                     const krImpellerAnalysisOptions& options,
                     const krMultibladeDebugVisualizer& visualizer = krMultibladeDebugVisualizer());

  const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& GetCylCoordSpace() const { return hub_.space; }
  const misc::krAutoPointer<collMap::krVirtualRotator>& GetRotator() const { return rotator_; }

  // Profiles in radius and height. Hub and shroud run the same way. Without a shroud its contour is empty.
  const Contour& GetHubContour() const { return hub_.contour; }
  const Contour& GetShroudContour() const { return shroudContour_; }
  // What stands out of the hub beside that profile: a boss or a shaft before the blades, a flange behind
  // them.
  const Meshes& GetCollars() const { return hub_.collars; }
  double GetHighestRim() const { return hub_.highestRim; }  // what stands higher out of it is no rim
  // Its surfaces, without the fillets that came with them.
  const Meshes& GetHub() const { return hub_.surfaces; }
  const Contour& GetTopContour() const { return silhouette_.topContour; }
  const Contour& GetTrailContour() const { return trailContour_; }
  bool IsHubFromSecondAttempt() const { return hub_.isFromSecondAttempt; }
  bool IsReversed() const { return hub_.isReversed; }

  const krBladeSilhouette& GetBladeSilhouette() const { return silhouette_; }
  // How far the silhouette's points lie to the right of hub and shroud; without a shroud, of the blades'
  // tips.
  const Range& GetHubDistance() const { return hubDistance_; }
  const Range& GetShroudDistance() const { return shroudDistance_; }
  // Empty if the blades' surfaces don't end at their edges.
  const misc::krAutoPointer<cadcam::kr3dDistCalcPolyLineOpt>& GetBladeEdgesDist() const {
    return bladeEdgesDist_;
  }

  // As they were given, but with equal sectors where those were meshed a little differently, and led on to
  // the hub where they came without their fillets.
  const Meshes& GetBlades() const { return blades_; }
  // The same, with those of the hub.
  const Meshes& GetGivenFillets() const { return givenFillets_; }
  // The surfaces of each blade, in their order about the axis. Only where something needs them.
  const std::vector<Meshes>& GetSeparatedBlades() const { return separatedBlades_; }
  // The same with their fillets. Without them if one fillet belongs to several blades.
  const std::vector<Meshes>& GetBladesWithFillets() const { return bladesWithFillets_; }
  // Whether given ones became a part of the blades.
  bool HasJoinedFillets() const { return hasJoinedFillets_; }
  // Both only where fillets are told from the blades.
  const Meshes& GetFillets() const { return fillets_.fillets; }
  const Meshes& GetBladesWithoutFillets() const { return fillets_.bladesWithoutFillets; }
  // What continues blades without their fillets down to the hub.
  const Meshes& GetBladeExtensionsToHub() const { return bladeExtensionsToHub_; }
  // The faces at the tips and ends of blades that came without.
  const Meshes& GetLids() const { return lids_; }

 private:
  using Patches = std::vector<meshtools::krSurfacePatch>;

  // Blades may come without their fillets. Warns of those that the tool would cut.
  void LeadBladesOn(const krImpellerParams& params, krImpellerAnalysisInput& input) const;
  void ExtractShroudContour(const Meshes& shroud, const Meshes& blades);
  void ExtractBladeContours(const Meshes& bladesAndFillets);
  bool ReachTips(const Meshes& fillets) const;
  std::vector<Meshes> SplitBlades(Patches patches, const Meshes& fillets, double radius) const;
  void FindBladeExtensionsToHub(bool contactBasedSlicing);
  void FindLids(const krImpellerAnalysisInput& input, const Patches& patches);
  void WriteStockMesh(const krImpellerAnalysisInput& input) const;
  void Show(const krImpellerAnalysisInput& input, const krMultibladeDebugVisualizer& visualizer) const;

  krHub hub_;
  Meshes blades_, givenFillets_;
  misc::krAutoPointer<collMap::krVirtualRotator> rotator_;
  Contour shroudContour_, trailContour_;
  bool hasJoinedFillets_ = false;
  krBladeSilhouette silhouette_;
  Range hubDistance_, shroudDistance_;
  std::vector<cadcam::kr3dPolyLine<double>> bladeEdgeCurves_;
  misc::krAutoPointer<cadcam::kr3dDistCalcPolyLineOpt> bladeEdgesDist_;
  krFilletDetector::Result fillets_;
  std::vector<Meshes> separatedBlades_, bladesWithFillets_;
  Meshes bladeExtensionsToHub_, lids_;
};

}  // namespace RotConfSpace
