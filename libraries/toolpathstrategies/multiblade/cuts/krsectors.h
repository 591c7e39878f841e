// Most wheels repeat themselves round their axis: what was done in one sector serves the others, too.
//
// Of blades, channels or cuts that are alike, one is worked on. The others take what came of it, turned about
// the part, and check it where they are. Those where it doesn't fit are worked on, too.
#pragma once

#include <cmath>
#include <utility>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

// How many sectors a wheel has that are the same but for a turn; preparewheel.cpp counts them.
struct krSectors {
  int equal = 1;  // by their blades and fillets, as far as the slicer can tell
  int like = 1;   // the same for sectors that are meshed a little differently
  // By all that stands there, hub and clamps included, but for how it is parted into triangles; 1 where that
  // isn't known.
  int whole = 1;
  bool areHubsEqual = false;  // in the equal ones, as far as tools that cut the hub can tell
};

// The turn by whole sectors that is nearest to another one, in radians.
inline double RoundToSectors(double turn, int count) {
  const double sector = 2 * mathdef::kPi / count;
  return std::round(turn / sector) * sector;
}

// Blades, channels or cuts that are alike but for a turn about the part.
template <class Alike>
using krKind = std::vector<Alike>;

// Works on the first one of each kind, work(firstOnes), which the others then repeat, side by side: one of
// them with the number of its kind, repeat(other, kind). Returns those for which that was false, by kind.
template <class Alike, class Work, class Repeat>
std::vector<krKind<Alike>> RepeatFirstOnes(const std::vector<krKind<Alike>>& kinds, const Work& work,
                                           const Repeat& repeat) {
  std::vector<Alike> firstOnes;
  std::vector<std::pair<size_t, Alike>> others;  // with their kind
  for (size_t i = 0; i < kinds.size(); ++i) {
    firstOnes.push_back(kinds[i][0]);
    for (size_t k = 1; k < kinds[i].size(); ++k) others.emplace_back(i, kinds[i][k]);
  }
  work(firstOnes);
  std::vector<char> areDone(others.size());
  misc::krParallelForEach({.chunkSize = 1}, others, [&](const auto& other, size_t i) {
    areDone[i] = repeat(other.second, other.first);
  });
  std::vector<krKind<Alike>> left(kinds.size());
  for (size_t i = 0; i < others.size(); ++i) {
    if (!areDone[i]) left[others[i].first].push_back(others[i].second);
  }
  std::erase_if(left, [](const krKind<Alike>& kind) { return kind.empty(); });
  return left;
}

}  // namespace RotConfSpace
