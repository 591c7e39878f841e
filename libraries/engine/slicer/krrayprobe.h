// Where the tool begins and ceases to collide along one ray.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/slicer/krslicerparams.h"
#include "engine/slicer/linkrays.h"

namespace RotConfSpace {

struct krRayEnd {
  double u;
  bool opens;  // the tool collides towards larger u
  uint64_t witness = krCollCheck2Manifold::NoWitness;
};

// Many threads ask one probe at once.
class krRayProbe {
 public:
  static constexpr double kEndTolerance = 0.1;  // of the calculation tolerance

  virtual ~krRayProbe() = default;

  virtual bool Collides(double u, double v) = 0;
  // The same for the middle between two ends on a ray beside this one. Probes that see narrower gaps than the
  // tool find free say no where such a gap goes on.
  virtual bool CollidesInMiddle(double u, double v) { return Collides(u, v); }
  // The changes from u = from to u = to, rising. The hints are places worth a look.
  virtual std::vector<krRayEnd> FindEnds(double v, double from, double to,
                                         const std::vector<double>& hints) = 0;
  // The changes all round a ray between two others that differ so, if they can be told from theirs. What
  // neither of the two has is not seen.
  virtual std::optional<std::vector<krRayEnd>> FollowEnds(
      double /*v*/, const std::vector<krRayDifference>& /*differences*/) {
    return {};
  }
};

// Asks a manifold, which only answers for single places: what lies between two of them is not seen.
class KR_EXPORT krManifoldRayProbe : public krRayProbe {
 public:
  // The parameters must be complete and outlive the probe.
  explicit krManifoldRayProbe(const krSlicerParams& params) : params_(params) {}

  bool Collides(double u, double v) override { return params_.collCheck->Check(u, v); }
  std::vector<krRayEnd> FindEnds(double v, double from, double to, const std::vector<double>& hints) override;
  std::optional<std::vector<krRayEnd>> FollowEnds(double v,
                                                  const std::vector<krRayDifference>& differences) override;

 protected:
  struct Stretch {
    double from, to;
  };
  // Where the tool is known to collide on a ray, without a look at the manifold. Rising, and apart.
  virtual std::vector<Stretch> GetKnownCollisions(double /*v*/) { return {}; }
  // The end close to a place, if it can be told without a search.
  virtual std::optional<krRayEnd> FindEndNear(double /*u*/, double /*v*/, bool /*opens*/) { return {}; }

 private:
  class Ray;
  class Follower;  // krfollowends.cpp

  krRayEnd Bisect(double v, double free, double colliding);

  const krSlicerParams& params_;
};

class krManifoldRayProbe::Ray {
 public:
  Ray(krManifoldRayProbe& probe, double v) : probe_(probe), v_(v), known_(probe.GetKnownCollisions(v)) {}

  bool Collides(double u) const { return GetKnownEnd(u) || probe_.Collides(u, v_); }
  // The middles of what lies between known collisions, also across the seam.
  std::vector<double> GetUnknownPlaces() const;
  krCollCheck2Manifold::krStretch CheckFrom(double u) const {
    if (const std::optional<double> end = GetKnownEnd(u)) return {true, *end};
    return probe_.params_.collCheck->CheckFrom(u, v_);
  }

 private:
  std::optional<double> GetKnownEnd(double u) const {
    const auto next = std::ranges::upper_bound(known_, u, {}, &Stretch::from);
    if (next == known_.begin() || u > std::prev(next)->to) return {};
    return std::prev(next)->to;
  }

  krManifoldRayProbe& probe_;
  const double v_;
  const std::vector<Stretch> known_;
};

}  // namespace RotConfSpace
