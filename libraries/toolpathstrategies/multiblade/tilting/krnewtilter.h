// Turns the tool along a cut so that all of it passes between the blades.
#pragma once

#include <algorithm>

#include "collision/checking/krcollopmeshset.h"
#include "collision/collmap/krtiltrotarymapcreator.h"
#include "engine/slicer/krmeshmapper.h"
#include "misc/krupdatehandlerexecutant.h"
#include "misc/settings/krsha1.h"
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"
#include "toolpathstrategies/multiblade/cuts/krsectors.h"
#include "toolpathstrategies/multiblade/cuts/krslice.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"
#include "toolpathstrategies/multiblade/tilting/krtipway.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

class krRecentMaps;

// How the directions of a cut are chosen. Of several, the first one of this order is tried first, and the
// others only where it fails.
enum krTiltMethods : uint32_t {
  kTiltSingleDirection = 4,  // one direction for the whole cut, 45 degrees off the rotator's axis
  kTiltCommonPolar = 2,      // one angle to that axis, 45 degrees or the next larger one
  kTiltWindowBand = 1,       // each position near its own best direction
};

// How the path between these directions is rounded off.
enum class krTiltSmoothing { None = 0, Spline = 1, Monotone = 2, Corridors = 3 };

// Lengths are in the units of the part, angles in radians.
struct krTiltSettings {
  double minLeadAngle = 0, maxLeadAngle = 0;
  double maxSideTiltAngle = 0;  // by which the tool leans away from the blade where nothing is in the way
  // Between the tool and the rotator's axis.
  double minAxisAngle = 0, maxAxisAngle = 3.141592653589793;

  double calcTolerance = 0;
  double impellerSize = 0;       // positive
  double leastShortWay = 0;      // see krNewTilter::GetShortWay
  double tipDescent = 0;         // by which a flat tip is lowered from its ball's centre onto the layer
  bool levelsFinalCuts = false;  // what is tilted are slices of channels, between which the cuts will run
  double sideTiltSmoothDistance = 0;  // targets within this distance are levelled out
  double swellDistance = 0;           // from a collision to where the tool may be turned: four ball radii

  uint32_t tiltMethods = kTiltWindowBand;
  krTiltSmoothing smoothing = krTiltSmoothing::None;
  bool keepCutEnds = false;    // the ends of all cuts have their directions already
  bool standsUpright = false;  // the tool leans only where something is in its way, whatever lead is given
  bool swarfTilt = false;      // cuts that are free as they stand aren't touched
  // Of a cut that is torn where no turn leads on, both parts get to the same place: nothing may stay between.
  bool comesFromBothEnds = false;
  bool closedCutsAllowed = true;
  bool checkPositionsOnly = false;  // not the moves between them

  // Tells them apart for caches. Each value has its letter: without one for a new value it doesn't compile.
  void AddTo(misc::krSha1& key) const {
    const auto& [a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, s, t] = *this;
    key.CalcValues(a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, s, t);
  }
};

struct krNewTilterParams : krTiltSettings {
  misc::krAutoPointer<interact::krUpdateHandlerExecutant> progress;  // may be empty
  // Makes the maps of free directions, in the frame of its rotator. Its tools and the meshes of the checker
  // belong together through the numbers of meshes.
  misc::krAutoPointer<const collMap::krTiltRotaryMapCreator> mapCreator;
  std::shared_ptr<krRecentMaps> recentMaps;  // may be empty
  misc::krAutoPointer<const cc::krCollOpMeshSet> collisionChecker;
  misc::krSha1 layerMeshes;    // of the checker's, those that other layers of the job don't have
  krMeshMapper checkedMeshes;  // by the checker's triangles
  krMeshMapper mapMeshes;      // with the number of the map creator's tool for the first triangle
  misc::krAutoPointer<const krStaticPosCreator> staticPosCreator;
  // Finds what cuts go along, which tells where flat tips will stand. May be empty.
  misc::krAutoPointer<const krContactAndNormalFinder> contactFinder;
  // Points of what stands beside the wheel, in the frame of the rotator; may be empty. Of cuts that are alike
  // those farthest from there are tilted first, and the others repeat them.
  std::shared_ptr<const std::vector<krToolPosition::Point>> obstacles;
  // The meshes of the checker that may not; may be empty.
  misc::krAutoPointer<const cc::krCollOpMeshSet> besideBlades;
  krSectors sectors;  // of the wheel

  misc::krAutoPointer<krMultibladeDebugVisualizer> visualizer;  // may be empty
  bool IsDrawn() const { return visualizer && visualizer->IsShown(krMultibladeDebugVisualizer::Tilting); }
};

// By which like sectors may differ, as a part of the wheel's size.
inline constexpr double kLikeSector = 0.0005;

// Constant, so threads share it.
class krNewTilter {
 public:
  // Raises for a size that isn't positive.
  explicit krNewTilter(const krNewTilterParams& params);

  struct krRun {
    // Leaves a cut as it is if nothing collides, else turns the tool only near collisions.
    bool checkFirst = false;
    // Positions that the caller marked keep their directions; otherwise old marks are taken off.
    bool keepMarks = false;
    // Of all ways past what is in the way, the tool takes the one on which it leaves the directions that were
    // given least, and leaves them late. That takes longer.
    bool staysNearGiven = false;
    // A cut is of no use in pieces: as soon as it would be split, the rest of the work is left out.
    bool isWholeOrNothing = false;
    double clearance = 0;  // radians that the tool may tilt further without touching
    // That of the slice's only cut, along which the tool is to turn evenly instead of along its ball's. May
    // be missing.
    const krTipWay* tipWay = nullptr;
    bool turnsFreeCut = false;  // the cut was tilted before: the directions that it has are the targets

    // As that of krTiltSettings.
    void AddTo(misc::krSha1& key) const {
      const auto& [a, b, c, d, e, f, g] = *this;
      key.CalcValues(a, b, c, d, e, f, g);
    }
  };
  // Gives the positions of a cut new directions. Where none is free, positions are taken out: the cut is
  // replaced by its pieces, the cursor stands at the last one, and the slice is marked incomplete. Returns
  // whether the cut was left as it is.
  bool TiltCut(krSlice& slice, krSlice::iterator& cut, const krRun& run) const;

  // All directions in which a tool with its ball there is free, within the limits. Those of the lead give way
  // by the slack, as does the right angle to the hub's normal that the tool doesn't lean beyond.
  collMap::krSweepPolySet ComputeRawMap(const krToolPosition& position, double clearance,
                                        const krLeadSlack& leadSlack = {}, double hubSlack = 0) const;

  // By which tools may leave the limits that lie along a blade with this lead. They do so wherever nothing is
  // in their way. Elsewhere they may lean as far: they would turn from one to the other, and leave the
  // blade's direction for nothing.
  krLeadSlack FindLeadSlack(double givenLead) const {
    return {std::max(0.0, params_.minLeadAngle - givenLead), std::max(0.0, givenLead - params_.maxLeadAngle)};
  }

  // Barrels touch blades with their flank only. True for all other tools.
  bool LiesAlongBlade(const krToolPosition& position) const;
  // Whether the tool's angle to the wheel's axis is allowed there. Between two places where it is, cuts may
  // pass the limit by the slack, in radians.
  static constexpr double kAxisSlack = 0.1 * 3.141592653589793 / 180;
  bool KeepsAxisLimit(const krToolPosition& position) const;

  const krNewTilterParams& GetParams() const { return params_; }
  // Over which the tool turns a little only, see sharpturns.h: on the way of its tip, and on that of the ball
  // that stands for it.
  double GetShortWayOfTip() const;
  double GetShortWay() const;
  const collMap::krVirtualRotator& GetFrame() const { return params_.mapCreator->GetRotator(); }
  void CheckAbort() const;

 private:
  // Where the ball touches a blade from above, so that no flank is left for a barrel.
  bool IsAboveBlade(const krToolPosition& position) const;
  // Of barrels away from the blade, for their tip to have room. The cone that their corner needs comes first.
  double GetLeastLean(const krToolPosition& position) const;
  struct Cone {
    krToolPosition::Point axis;
    double angle;
  };
  collMap::krSweepPolySet MakeRawMap(const krToolPosition::Point& center, double clearance,
                                     const std::vector<Cone>& excluded) const;
  krNewTilterParams params_;
  // The limits with a margin of two rows of a map, so that maps have room for the path.
  double minLeadAngleWide_, maxLeadAngleWide_, minAxisAngleWide_, maxAxisAngleWide_;
};

}  // namespace RotConfSpace
