// How far the cuts of layers lie apart that are offset from the hub or from a blade.
#pragma once

#include <functional>
#include <map>

#include "cadcam/geometry/kr3dpolyline.h"

namespace RotConfSpace {

class krStepoverTable {
 public:
  struct Cut {
    cadcam::kr3dPolyLine<double> centers, contacts;  // of the ball
  };
  // The cut of the layer at this offset, which isn't negative. Offsets that are known already keep theirs.
  // Between two cuts there stays as much as on a plane that far apart: their distance is the geometric mean
  // of those of centres and contacts.
  void Add(double offset, const Cut& cut);

  // Two layers at least are needed to tell distances from offsets.
  size_t GetSize() const { return records_.size(); }
  double GetLastOffset() const { return records_.empty() ? 0 : records_.rbegin()->first; }
  double GetLength() const { return records_.empty() ? 0 : records_.rbegin()->second.distance; }

  // From the first cut to the one at the offset, step by step over all known cuts, and back. Between two
  // layers, and beyond the last one, both grow evenly; before the first one its own value holds.
  double GetDistanceAtParameter(double offset) const;
  double GetParameterAtDistance(double distance) const;

  // Adds layers midway between neighbours whose cuts are further apart than the distance, but none closer in
  // offset than half the gap, and none where distances grow evenly: each layer takes as long as one that is
  // machined.
  using GetCut = std::function<Cut(double offset)>;
  void Refine(double distance, double gap, const GetCut& getCut);

 private:
  struct Record {
    Cut cut;
    double step = 0;      // from the record before
    double distance = 0;  // from the first one
  };
  using Records = std::map<double, Record>;

  static double GetDistance(const Record& a, const Record& b);
  // Whether distances grow with the offset as they do on both sides.
  bool IsEven(Records::const_iterator record) const;

  Records records_;
};

}  // namespace RotConfSpace
