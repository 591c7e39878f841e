// Tilts the blades of all layers of a job together: a few slices with all their collisions, those between
// them by blending the directions.
#pragma once

#include <map>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"
#include "toolpathstrategies/multiblade/tilting/krslicelayout.h"

namespace RotConfSpace {

// Directions of the tool at rising places, linear between these and beyond them.
class krAngleMap {
 public:
  size_t GetSize() const { return angles_.size(); }
  void Set(double place, const krAnglePair& angles) { angles_[place] = angles; }
  krAnglePair Evaluate(double place) const;  // zero without any

 private:
  std::map<double, krAnglePair> angles_;
};

class krSliceSampler {
 public:
  using Layers = krMultiLayerRotConfSpace::Layers;

  // Of all layers that a blade has: how many are left out before the first slice that is tilted and behind
  // the last one, as shares. A negative end tilts only the first one and one in the middle.
  struct Range {
    double start = 0, end = 0;
    int between = 0;       // further ones, evenly spread
    double clearance = 0;  // radians by which the tool may tilt further without touching
  };

  // The layers have their tilters. Those without are left out.
  krSliceSampler(const Layers& layers, bool isHelical);

  // Interpolated slices are checked; where the tool would collide it is turned as far as needed.
  void Sample(const Range& range);

 private:
  struct Entry {
    std::shared_ptr<krSlice> slice;
    const krNewTilterInterface* tilter;
    size_t turn;  // of its layer, in the order of machining
    krSliceLayout layout = {};
    krAngleMap byCoordinate = {}, byPlace = {};  // of the tilted slice
    bool closesOnItself = false;
    bool isVisited = false;

    bool IsTilted() const { return byCoordinate.GetSize() > 1; }
  };
  // What lies one above the other on one blade.
  using Group = std::vector<Entry>;
  // Directions between those of two tilted entries. The share changes along the slice, if at all.
  struct Blend {
    const Entry *lower, *upper;
    double share = 0.5, shareAtEnd = 0.5;
  };

  void BuildGroups(const Layers& layers);
  void Sample(Group& group, const Range& range) const;
  // What is tilted and interpolated: of helical paths the whole round, which transitions don't have.
  krSlice* GetRound(const Entry& entry) const;
  bool Tilt(Group& group, size_t index, double clearance) const;
  void Record(krSlice& slice, Entry& entry) const;
  void Fill(Group& group, size_t index, double clearance) const;
  void Interpolate(krSlice& slice, const krSliceLayout& layout, const Blend& blend) const;
  void Complete(Group& group) const;
  static void JoinToLayers(Entry& entry, const Group& group);

  bool isHelical_;
  std::vector<Group> groups_;
};

}  // namespace RotConfSpace
