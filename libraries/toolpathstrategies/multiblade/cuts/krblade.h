// The slices round one blade of a layer.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "cadcam/geometry/kr3dline.h"
#include "cadcam/geometry/kr3dpolyline.h"
#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/cuts/krslice.h"

namespace RotConfSpace {

class krTiltLinesData;

// Of the ball on some cuts, one for each.
using krBallWays = std::vector<cadcam::kr3dPolyLine<double>>;

// How much of the planned ways lies so far from all that were made, or farther.
double MeasureLostLength(const krBallWays& planned, const krBallWays& made, double reach);

// Of the marked positions, as far as they follow each other. The last one may be empty.
krBallWays GetMarkedWays(const krCut& cut);

// Copies share their slices; Clone gives a blade of its own.
class krBlade : public std::list<std::shared_ptr<krSlice>> {
 public:
  using Point = krToolPosition::Point;

  std::shared_ptr<krBlade> Clone() const;  // shares the tilt rail and the rulings
  // Takes out cuts without positions, then slices without cuts.
  void Filter();
  void SetHeights();
  double GetLength() const;    // of all slices
  krBallWays GetWays() const;  // but for those that cut nothing

  // The t of the blade's four system points, in the order of blade positions 0 to 3: right flank at the
  // trailing and at the leading edge, left flank at the leading and at the trailing edge. Empty when they
  // weren't looked for.
  const std::vector<double>& GetSysPtTVals() const { return sysPtTVals_; }
  void SetSysPtTVals(const std::vector<double>& ts) { sysPtTVals_ = ts; }

  // How tools are tilted along the blade; may be empty.
  const misc::krAutoPointer<krTiltLinesData>& GetTiltRail() const { return tiltRail_; }
  void SetTiltRail(const misc::krAutoPointer<krTiltLinesData>& rail) { tiltRail_ = rail; }

  // The free areas beside the blade, by their number; true when the blade stands at the area's left.
  std::set<std::pair<uint64_t, bool>> areas;
  // Where blades are missing on this side.
  bool isLeftOutside = false, isRightOutside = false;
  // From the position with the lowest t to the one with the highest.
  cadcam::kr3dLine<double> chord;
  // Of helical paths: where they come from the layer before and go over to the next one, the places of these
  // points on the blade, and the tool's directions there.
  Point startReference, middleReference, endReference;
  double startBladePosition = -1, middleBladePosition = -1, endBladePosition = -1;
  Point startToolDir, endToolDir;
  // How the tool leans when it is to lie along the blade; may be empty.
  std::shared_ptr<const krBladeRulings> rulings;

 private:
  std::vector<double> sysPtTVals_;
  misc::krAutoPointer<krTiltLinesData> tiltRail_;
};

class krBlades : public std::list<std::shared_ptr<krBlade>> {
 public:
  krBlades Clone() const;
  void Filter();  // also takes out blades without slices
  // What is left of torn cuts between two gaps, where it's shorter than that.
  void EraseShreds(double shortest);
  void SetHeights();
  double MeasureLength();      // of all cuts as they are now, without the ways between them
  krBallWays GetWays() const;  // on the same cuts
};

}  // namespace RotConfSpace
