// How far the cuts of layers lie apart that are offset from the hub or from a blade.
#pragma once

#include <cmath>
#include <functional>
#include <map>

#include "cadcam/geometry/kr3dpolyline.h"

namespace RotConfSpace {

class krStepoverTable {
 public:
  struct Cut {
    cadcam::kr3dPolyLine<double> centers, contacts;  // of the ball
    // The ball's lowest points, if it can rest on a blade's top: there a little more offset leads far along,
    // and no steps are measured.
    cadcam::kr3dPolyLine<double> feet = {};
  };
  // Between two cuts there stays as much as between two on a plane that lie the geometric mean of these
  // apart.
  struct Ways {
    double centers = 0, contacts = 0;

    double GetDistance() const { return std::sqrt(centers * contacts); }
  };

  // The cut of the layer at this offset, which isn't negative. Offsets that are known already keep theirs.
  // Cuts are as far apart as where they lie farthest apart.
  void Add(double offset, const Cut& cut);
  // A cut that lies so far from the last one. None can be added between these, and none behind it if it is
  // empty.
  void Append(double offset, const Ways& step, const Cut& cut);

  // Two layers at least are needed to tell distances from offsets.
  size_t GetSize() const { return records_.size(); }
  double GetLastOffset() const { return records_.empty() ? 0 : records_.rbegin()->first; }
  double GetLength() const { return records_.empty() ? 0 : records_.rbegin()->second.distance; }

  // From the first cut to the one at the offset, step by step over all known cuts, and back. Between two
  // layers, and beyond the last one, both grow evenly; before the first one its own value holds.
  double GetDistanceAtParameter(double offset) const;
  double GetParameterAtDistance(double distance) const;
  // Where the next cut lies so far from the one at the offset, measured between these two alone: over the end
  // of a fillet this is more than the sum of smaller steps.
  double GetParameterBeyond(double offset, double distance) const;

  // Adds layers midway between neighbours whose cuts are further apart than the distance, but none closer in
  // offset than half the gap, and none where distances grow evenly: each layer takes as long as one that is
  // machined.
  using GetCut = std::function<Cut(double offset)>;
  void Refine(double distance, double gap, const GetCut& getCut);

 private:
  struct Record {
    Cut cut;
    Ways step = {};       // from the record before
    double distance = 0;  // from the first one
  };
  using Records = std::map<double, Record>;

  static Ways Measure(const Cut& before, const Cut& next);
  void SetDistances();
  // Whether distances grow with the offset as they do on both sides.
  bool IsEven(Records::const_iterator record) const;

  Records records_;
};

}  // namespace RotConfSpace
