// Takes the waves out of cuts on which the tool keeps another distance from the hub than from the blades.
#pragma once

#include <cmath>
#include <utility>
#include <vector>

#include "mathdef/krbandsmoother.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

class krOffsettedToolSmoother : public krForEachSliceAndCut {
 public:
  struct Options {
    double minStep = 0;      // cuts that could mostly move by less stay as they are
    double tolerance = 0;    // for positions that touch nothing
    double offset = 0;       // by which balls may cut deeper
    double longestWave = 0;  // only shorter waves are taken out
    double maxLift = 0;      // off the blades, for that
  };
  krOffsettedToolSmoother(const misc::krAutoPointer<krToolPositionCreator>& creator,
                          const misc::krAutoPointer<krBallOnContourCollisionChecker>& checker,
                          const Options& options)
      : creator_(creator), checker_(checker), options_(options) {}

  using krForEachSliceAndCut::operator();
  void operator()(krSlice& slice, krCut& cut) override;

  using Curve = std::vector<std::pair<double, double>>;
  // The typical distance, in x, from one maximum or minimum of a curve to the next. At least two points.
  static double GetMedianPeriod(const Curve& curve);

 private:
  // Where wheels repeat themselves from blade to blade, cuts do so to the last digits, and are smoothed once.
  struct Place {
    double t, angle;  // the latter from the place before
    krFlank flank;
    bool isOnSurface, touches;

    friend bool operator==(const Place& a, const Place& b) {
      constexpr double kRounding = 1e-12;
      return a.t == b.t && std::abs(a.angle - b.angle) < kRounding && a.flank == b.flank &&
             a.isOnSurface == b.isOnSurface && a.touches == b.touches;
    }
  };
  using Places = std::vector<Place>;
  static Places GetPlaces(const krCut& cut);
  // After how many steps a cut round all blades goes on as it began. Of other cuts, all their steps.
  static size_t FindPeriod(const Places& places);
  struct Known {
    Places places;
    std::vector<double> turns;  // none where the cut stays as it is
  };
  // By which the positions go about the part.
  std::vector<double> FindTurns(const krCut& cut) const;

  struct Record;
  using Records = std::vector<Record>;
  Records MakeRecords(const krCut& cut, std::vector<double>& breaks) const;
  void LiftOverWaves(Records& records) const;

  misc::krAutoPointer<krToolPositionCreator> creator_;
  misc::krAutoPointer<krBallOnContourCollisionChecker> checker_;
  Options options_;
  std::vector<Known> known_;
};

// The curve bends as little as the band allows, whichever end it's seen from.
void SmoothBandForthAndBack(krBand& band);

}  // namespace RotConfSpace
