// Finds the ends on a ray beside those of its neighbours.
#include <algorithm>
#include <cmath>

#include "engine/slicer/krrayprobe.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

// One ray. Places may lie beyond the layer's range by less than a turn.
class krManifoldRayProbe::Follower {
 public:
  Follower(krManifoldRayProbe& probe, double v)
      : probe_(probe), params_(probe.params_), layer_(*probe.params_.layer), v_(v), ray_(probe, v) {}

  double GetWayUp(const krPosition& from, const krPosition& to) const {
    return mathdef::PositiveModulo(to.u - from.u, GetPeriod());
  }

  // The ends near a difference, which has so much room to either side. False if they leave it.
  bool Follow(const krRayDifference& difference, double leftRoom, double rightRoom) {
    const auto& [left, right] = difference;
    const double width = GetWayUp(*left, *right), length = layer_.GetUDistance(0, width, v_);
    lowest_ = left->u - leftRoom;
    highest_ = left->u + width + rightRoom;
    const bool collidesBefore = !left->opens, collidesAfter = right->opens;
    if (!difference.TurnsBack() && length <= params_.GetOutlineStep())
      return FollowOutline(left->u + 0.5 * width, collidesBefore);
    return SearchAll(left->u, width, length, collidesBefore, collidesAfter);
  }

  // In rising u, from the start of the layer. Nothing if two are the same but for rounding: their order would
  // tell whether the tool collides between them or everywhere else.
  std::optional<std::vector<krRayEnd>> TakeEnds() {
    for (krRayEnd& end : ends_) end.u = GetPlace(end.u);
    std::ranges::rotate(ends_, std::ranges::min_element(ends_, {}, &krRayEnd::u));
    for (size_t i = 0; i < ends_.size(); ++i) {
      const double next = i + 1 < ends_.size() ? ends_[i + 1].u : ends_[0].u + GetPeriod();
      if (next - ends_[i].u < 1e-12 * GetPeriod()) return {};
    }
    return std::move(ends_);
  }

 private:
  double GetPeriod() const { return layer_.GetUMax() - layer_.GetUMin(); }
  double GetPlace(double u) const {
    return u < layer_.GetUMin() ? u + GetPeriod() : u >= layer_.GetUMax() ? u - GetPeriod() : u;
  }
  double GetStep(double length) const { return length / layer_.GetUDistance(0, 1, v_); }
  bool Collides(double u) const { return ray_.Collides(GetPlace(u)); }

  void AddEnd(double from, double to, bool opens) {
    ends_.push_back(opens ? probe_.Bisect(v_, from, to) : probe_.Bisect(v_, to, from));
  }

  // Goes away from a place until the tool's state there is another one. Nothing if there is no room.
  std::optional<double> GoToChange(double place, bool upwards, bool collides, double& last) const {
    const double limit = upwards ? highest_ : lowest_;
    for (double step = GetStep(0.5 * params_.calcTol); place != limit; step *= 4) {
      last = place;
      place = upwards ? std::min(place + step, limit) : std::max(place - step, limit);
      if (Collides(place) != collides) return place;
    }
    return {};
  }

  // One end, close to the middle between those of the neighbours.
  bool FollowOutline(double expected, bool collidesBefore) {
    const std::optional<krRayEnd> end = probe_.FindEndNear(expected, v_, !collidesBefore);
    if (end && lowest_ < end->u && end->u < highest_) {
      ends_.push_back(*end);
      return true;
    }
    const bool here = Collides(expected), isAhead = here == collidesBefore;
    double last = expected;
    const std::optional<double> other = GoToChange(expected, isAhead, here, last);
    if (!other) return false;
    AddEnd(std::min(last, *other), std::max(last, *other), !collidesBefore);
    return true;
  }

  // Everything between two places beyond the difference.
  bool SearchAll(double start, double width, double length, bool collidesBefore, bool collidesAfter) {
    const double margin = GetStep(0.1 * params_.calcTol);
    std::vector<std::pair<double, bool>> samples;
    const auto addOutside = [&](double place, bool upwards, bool expected) {
      place = std::clamp(place, lowest_, highest_);
      double last = place;
      if (Collides(place) != expected) {
        const std::optional<double> other = GoToChange(place, upwards, !expected, last);
        if (!other) return false;
        place = *other;
      }
      samples.emplace_back(place, expected);
      return true;
    };
    if (!addOutside(start - margin, false, collidesBefore)) return false;
    const double count = std::max(4.0, std::ceil(length / params_.GetOutlineStep()));
    for (int i = 1; i < count; ++i) {
      const double place = start + width * (i / count);
      samples.emplace_back(place, Collides(place));
    }
    if (!addOutside(start + width + margin, true, collidesAfter)) return false;
    for (size_t i = 1; i < samples.size(); ++i) {
      const bool here = samples[i].second;
      if (samples[i - 1].second != here) AddEnd(samples[i - 1].first, samples[i].first, here);
    }
    return true;
  }

  krManifoldRayProbe& probe_;
  const krSlicerParams& params_;
  const krLayerDefinition& layer_;
  const double v_;
  const Ray ray_;
  double lowest_ = 0, highest_ = 0;
  std::vector<krRayEnd> ends_;
};

std::optional<std::vector<krRayEnd>> krManifoldRayProbe::FollowEnds(
    double v, const std::vector<krRayDifference>& differences) {
  if (!params_.layer->IsUPeriodic() || differences.empty()) return {};
  Follower follower(*this, v);
  const size_t count = differences.size();
  for (size_t i = 0; i < count; ++i) {
    const krRayDifference &before = differences[(i + count - 1) % count],
                          &after = differences[(i + 1) % count];
    if (!follower.Follow(differences[i], 0.5 * follower.GetWayUp(*before.right, *differences[i].left),
                         0.5 * follower.GetWayUp(*differences[i].right, *after.left))) {
      return {};
    }
  }
  return follower.TakeEnds();
}

}  // namespace RotConfSpace
