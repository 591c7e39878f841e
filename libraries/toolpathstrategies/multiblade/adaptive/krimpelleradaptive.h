// Clears a channel in arcs of steady engagement, level by level.
#pragma once

#include <optional>
#include <utility>

#include "mathdef/krsegmentmap1d.h"
#include "toolpathstrategies/multiblade/adaptive/krimpprim.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"

namespace RotConfSpace {

// First it walks over the channel's sides, then it builds walls of them, and the paths between these.
class krImpellerAdaptive : public krForEachDirRoughingAreaPair {
 public:
  explicit krImpellerAdaptive(const misc::krAutoPointer<krCachedContour>& profile) : profile_(profile) {}

  struct Options {
    double step = 0;                          // between levels, in t
    double extendLow = 0, extendHigh = 0;     // of the levels' range
    double cornerRadius = 0, linkRadius = 0;  // 0: as small as can be
    double toolRadius = 0;
    bool isReverse = false;   // from larger to smaller t
    bool swapsSides = false;  // levels begin at the left wall
  };
  // A step that isn't positive raises a krException.
  void BuildWalls(const Options& options);
  // Cuts and links by turns, beginning with a cut. Links that would lead more than half round the part are
  // missing: beside few blades the short way is back over them.
  std::vector<krImpPrimPtr> CreatePaths() const;
  // By how much the other channel has to turn about the part to lie where this one does, with its paths.
  // Nothing if more than the tolerance is between their walls then.
  std::optional<double> FindTurn(const krImpellerAdaptive& other, double tolerance) const;

 private:
  using Point = cadcam::krTPoint2d<double>;  // t and angle
  struct Range {
    double lowest = 1e308, highest = -1e308;
    void Extend(double t);
  };
  struct Wall {
    mathdef::krSegmentMap1d envelope;  // of the angles; those of the right wall are negative
    std::optional<Point> previous;
    Range onSurface;
    std::vector<Point> points;

    double GetAngle(double t) const;
  };
  struct Corner {
    double center, contact;  // the angle of the arc's centre, and t where it touches the wall
  };
  struct Level {
    krImpPrimPtr path;
    double firstContact = 0, lastContact = 0, radius = 0;
  };
  struct Corners {
    krImpPrimPtr first, last;
    bool AreMissing() const { return !first || !last; }
  };

  void ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool isNewCut) override;
  static void Collect(const krToolPosition& position, double angle, double sign, Wall& wall);
  void BuildWall(double sign, Wall& wall) const;
  void EndBeforeAxis(Wall& wall) const;
  std::pair<double, double> GetReach() const;  // in t

  // Levels begin at one wall and end at the other.
  const Wall& GetFirstWall() const { return options_.swapsSides ? left_ : right_; }
  const Wall& GetLastWall() const { return options_.swapsSides ? right_ : left_; }
  std::optional<Corner> FindCorner(const Wall& wall, double centerT, double radius) const;
  krImpPrimPtr CreateSideArc(bool isFirst, double t, double radius) const;
  double FitCornerRadius(const Wall& wall, double t) const;
  Corners CreateCorners(double t, double radius) const;
  bool AreCrossing(const Corners& corners) const;
  krImpPrimPtr FollowWall(const Wall& wall, double from, double to) const;
  std::optional<Level> CreateLevel(const Level& previous, double t, double radius) const;
  krImpPrimPtr Link(const krImpPrim& from, const krImpPrim& to, double radius, double clearedT,
                    bool isToFirstWall) const;

  misc::krAutoPointer<krCachedContour> profile_;
  Wall left_, right_;  // the right one has the larger angles
  Range untrimmed_;
  Options options_;
};

}  // namespace RotConfSpace
