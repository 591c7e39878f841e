// The question to the body that is sliced: does the tool collide where it stands at (u, v) of a layer?
//
// A check can leave a witness, the numbers of what the tool collided with. Places close by often collide with
// the same, which is quick to ask. Each worker of a parallel loop has witnesses of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "misc/krstring.h"

namespace RotConfSpace {

class KR_EXPORT krCollCheck2Manifold {
 public:
  static constexpr uint64_t NoWitness = ~uint64_t{0};

  virtual ~krCollCheck2Manifold() = default;

  // True when the tool collides at (u, v). The witness stays as it was.
  virtual bool Check(double u, double v) = 0;
  // The same, and up to which u this is known to be so all the way.
  struct krStretch {
    bool collides;
    double end;
  };
  virtual krStretch CheckFrom(double u, double v) { return {Check(u, v), u}; }
  // Places on a ray that are worth a look, since the tool may collide there on a short way only.
  virtual std::vector<double> GetNarrowPlaces(double /*v*/) { return {}; }
  // Halves the way between a free place and a colliding one until it is short enough, or no place lies
  // between.
  virtual void NarrowDown(double v, double& free, double& colliding, const std::function<bool()>& isShort) {
    HalveWay(free, colliding, isShort, [&](double u) { return Check(u, v); });
  }
  // The change from free to colliding or back, on its free side, where one is known to be close to a place;
  // and what the tool touches there. Nothing if that takes a search.
  struct krChange {
    double u;
    uint64_t witness;
  };
  virtual std::optional<krChange> FindChangeNear(double /*u*/, double /*v*/, bool /*opens*/,
                                                 double /*uTolerance*/) {
    return {};
  }
  // The same as Check, and what it collides with becomes the witness.
  virtual bool CheckAndStoreWitness(double u, double v) = 0;
  // Whether the tool collides at (u, v) with the witness; all else is left out.
  virtual bool CheckWitness(double u, double v) = 0;

  virtual void SetWitness(uint64_t witness) = 0;
  virtual void SetWitnesses(const std::vector<uint64_t>& witnesses) = 0;
  // Replaces what the vector holds.
  virtual void GetWitnesses(std::vector<uint64_t>& witnesses) const = 0;
  // The first one, or NoWitness.
  virtual uint64_t GetWitness() const = 0;

  // 40 hexadecimal digits that stand for all that the answers depend on.
  virtual misc::krstring GetKey() const = 0;

 protected:
  template <class Collides>
  static void HalveWay(double& free, double& colliding, const std::function<bool()>& isShort,
                       const Collides& collides) {
    while (!isShort()) {
      const double middle = 0.5 * (free + colliding);
      if (middle == free || middle == colliding) return;
      (collides(middle) ? colliding : free) = middle;
    }
  }
};

}  // namespace RotConfSpace
