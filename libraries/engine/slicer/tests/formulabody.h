// Bodies that are given by formulas, for tests of what slices them.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <vector>

#include "engine/slicer/krslicerparams.h"

namespace RotConfSpace::test {

using std::numbers::pi;

// A body that is given by a formula.
class FormulaBody : public krCollCheck2Manifold {
 public:
  explicit FormulaBody(std::function<bool(double, double)> collides) : collides_(std::move(collides)) {}
  bool Check(double u, double v) override { return collides_(u, v); }
  // Remembers nothing; the formula is asked each time.
  bool CheckAndStoreWitness(double u, double v) override { return collides_(u, v); }
  // Never confirms a witness, so a caller has to go on to a full check.
  bool CheckWitness(double, double) override { return false; }
  void SetWitness(uint64_t) override {}
  void SetWitnesses(const std::vector<uint64_t>&) override {}
  // Always the same witness, whatever was set or checked before, so answers don't depend on the
  // order of calls.
  void GetWitnesses(std::vector<uint64_t>& witnesses) const override { witnesses = {7}; }
  uint64_t GetWitness() const override { return 7; }
  misc::krstring GetKey() const override { return {}; }

 private:
  std::function<bool(double, double)> collides_;
};

// A cylinder of radius 10: u is the angle.
class CylinderLayer : public krLayerDefinition {
 public:
  cadcam::krFrame3d GetFrame(double u, double v) const override {
    // The direction after the point leads straight out from the axis, the last one along it.
    return {GetPoint(u, v), {std::cos(u), std::sin(u), 0}, {0, 0, 1}};
  }
  cadcam::krTPoint3d<double> GetPoint(double u, double v) const override {
    return {10 * std::cos(u), 10 * std::sin(u), v};
  }
  // Length of arc, the same at each v. It doesn't take the shorter way over the seam: from 0.1 to
  // 2 * pi - 0.1 it measures nearly the whole circumference.
  double GetUDistance(double u0, double u1, double) const override { return 10 * std::abs(u1 - u0); }
  bool IsUPeriodic() const override { return true; }
  double GetUMin() const override { return 0; }
  double GetUMax() const override { return 2 * pi; }
  double GetVMin() const override { return 0; }
  double GetVMax() const override { return 30; }
  misc::krstring GetKey() const override { return {}; }
};

// Sets what the tests have in common; they change single values, such as the range of v,
// afterwards.
inline krSlicerParams MakeParams(misc::krAutoPointer<krLayerDefinition> layer,
                                 std::function<bool(double, double)> collides) {
  krSlicerParams params;
  params.layer = layer;
  params.collCheck = misc::MakeAutoPointer<FormulaBody>(std::move(collides));
  params.toolRadius = 5;
  // A length: on radius 10 it is 0.001 in u.
  params.calcTol = 0.01;
  params.partSize = 100;
  return params;
}

// The depth of a point in a union of discs; negative outside.
struct Disc {
  double u, v, radius;
};
// Takes u, v and period in the same unit, so callers with an angle scale it first. The default
// period is so long that nothing repeats.
inline double GetDepth(const std::vector<Disc>& discs, double u, double v, double period = 1e9) {
  // Also the result if there are no discs. Otherwise the deepest disc counts: with radius 5 round
  // (0, 8), the point (3, 12) is 5 away and has depth 0.
  double depth = -1e9;
  for (const Disc& disc : discs)
    depth = std::max(depth, disc.radius - std::hypot(std::remainder(u - disc.u, period), v - disc.v));
  return depth;
}

}  // namespace RotConfSpace::test
