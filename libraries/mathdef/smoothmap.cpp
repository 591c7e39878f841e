/*
 * Removes kinks from a piecewise quadratic map, held as samples in rising x, each with the
 * curvature of the piece that starts there. SmoothMap hands the samples to a helper object, which
 * goes over them in four passes and returns them for a new map. A pass compares the slopes on both
 * sides of inner samples and replaces the stretch around a kink by one parabola. The fitting only
 * plans ends and leaves the samples alone; Splice changes them, and sample indices from before it
 * may no longer hold afterwards.
 */
#include "mathdef/smoothmap.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace RotConfSpace {
namespace {

constexpr double kZero = 1e-12;

// Where a x^2 + b x + c is 0, in rising order. Roots that all but meet are one.
std::vector<double> FindRoots(double a, double b, double c) {
  // A tiny quadratic term leaves a straight line, and a line without slope counts as having no
  // root, even if it is zero everywhere.
  if (std::abs(a) <= kZero) return std::abs(b) <= kZero ? std::vector<double>{} : std::vector{-c / b};
  // The square is the discriminant over 4a^2: x^2 - 4x + 3 has middle 2 and square 1, hence the
  // roots 1 and 3. Values down to -1e-6 still give one root, since rounding can push a mere touch
  // below zero.
  const double middle = -b / (2 * a), square = middle * middle - c / a;
  if (square < -1e-6) return {};
  if (square < kZero) return {middle};
  return {middle - std::sqrt(square), middle + std::sqrt(square)};
}

// The smoothing of one map. Piece k runs from sample k to the next one.
class krConnectingParabola {
 public:
  krConnectingParabola(const krPiecewiseQuadraticMap& map, const krKinkSmoothing& smoothing)
      : samples_(map.GetSamples()), smoothing_(smoothing) {}

  // Can run only once per object, because it moves the samples out at the end.
  std::vector<krPiecewiseQuadraticMap::krSample> Run() {
    const double sign = smoothing_.isLower ? 1 : -1, curvature = sign * smoothing_.curvature;
    const double threshold = smoothing_.threshold;
    // The sign mirrors the tests, so that one code serves both kinds of map. With isLower an outer
    // kink turns upward, such as from slope 0 to 1, an angle of 0.785, and an inner one turns
    // downward.
    const auto isOuter = [&](double kink) { return sign * kink >= threshold; };
    const auto isInner = [&](double kink) { return sign * kink <= -threshold; };
    ForEachKink(isOuter, [&](size_t k) { return Connect(k, curvature); });
    // Only this pass spares the kept stretches. Inner kinks that it leaves there go on to the
    // rounding.
    keepsStretches_ = true;
    ForEachKink(isInner, [&](size_t k) { return Connect(k, -curvature); });
    keepsStretches_ = false;
    // This parabola is three times as curved and passes through the kink instead of cutting it
    // off. Where it comes back to the map it can leave new outer kinks, which the last pass
    // connects.
    ForEachKink(isInner, [&](size_t k) { return RoundKink(k, -3 * curvature); });
    ForEachKink(isOuter, [&](size_t k) { return Connect(k, curvature); });
    return std::move(samples_);
  }

 private:
  // A parabola between two places of the map. An end lies at a sample, or inside the piece that starts there.
  struct Bridge {
    double curvature;
    size_t left, right;
    bool isLeftAtSample = false, isRightAtSample = false;
    double x0 = 0, x1 = 0;
  };
  // Which ends have to move away from the kink; none when the bridge fits.
  struct Moves {
    bool left = false, right = false;
  };
  // A piece as curvature x^2 + b x + c.
  struct Coefficients {
    double b, c;
  };

  double GetSecant(size_t piece) const {
    const auto &a = samples_[piece], &b = samples_[piece + 1];
    // Two samples at the same x form a jump, which counts as level to avoid a division by zero.
    return a.x == b.x ? 0 : (b.y - a.y) / (b.x - a.x);
  }
  double GetLength(size_t piece) const { return samples_[piece + 1].x - samples_[piece].x; }
  // The derivative at the start of a piece; GetSlopeBefore takes it at the end. For x^2 from 1 to
  // 3 the secant is 4 and the length 2, which gives 2 at the start and 6 at the end.
  double GetSlopeBehind(size_t k) const { return GetSecant(k) - samples_[k].curvature * GetLength(k); }
  double GetSlopeBefore(size_t k) const {
    return GetSecant(k - 1) + samples_[k - 1].curvature * GetLength(k - 1);
  }
  // Multiplies out the form that Evaluate uses, for comparing coefficients with a bridge.
  Coefficients GetCoefficients(size_t piece) const {
    const auto &a = samples_[piece], &b = samples_[piece + 1];
    const double secant = GetSecant(piece);
    return {secant - (a.x + b.x) * a.curvature, (a.curvature * b.x - secant) * a.x + a.y};
  }
  double Evaluate(size_t piece, double x) const {
    const auto &a = samples_[piece], &b = samples_[piece + 1];
    return a.y + (x - a.x) * (GetSecant(piece) + a.curvature * (x - b.x));
  }
  double Evaluate(double x) const {
    // Leaving out both outer samples makes places beyond the map use its first or last piece. With
    // samples at 0, 2 and 5, x = 3 falls into piece 1 and x = 2 into piece 0.
    const auto next = std::lower_bound(samples_.begin() + 1, samples_.end() - 1, x,
                                       [](const auto& sample, double value) { return sample.x < value; });
    return Evaluate(next - samples_.begin() - 1, x);
  }
  bool IsInner(size_t k) const { return k > 0 && k + 1 < samples_.size(); }

  template <class IsKink, class Mend>
  void ForEachKink(const IsKink& isKink, const Mend& mend) {
    for (size_t k = 1; k + 1 < samples_.size();) {
      // The difference of angles, not of slopes, so the threshold means the same on steep and flat
      // stretches.
      const double kink = std::atan(GetSlopeBehind(k)) - std::atan(GetSlopeBefore(k));
      // A parabola that starts at sample m ends at m + 1, so the search goes on at m + 2. The size
      // is read anew each time because mending changes it.
      k = isKink(kink) ? mend(k) + 2 : k + 1;
    }
  }

  // Puts a parabola over the kink, as long as it has to be. Gives the sample where it starts.
  size_t Connect(size_t k, double curvature) {
    // Begins with the shortest bridge, which touches the pieces on both sides of the kink, and
    // widens it only at the ends that don't fit.
    Bridge bridge{curvature, k - 1, k};
    while (true) {
      const Moves moves = Fit(bridge);
      if (!moves.left && !moves.right) return Splice(bridge);
      const bool hasMovedLeft = moves.left && MoveLeft(bridge);
      const bool hasMovedRight = moves.right && MoveRight(bridge);
      // No end that has to move can do so: the map stays as it is here.
      if (!hasMovedLeft && !hasMovedRight) return k + 1;
    }
  }
  bool MoveLeft(Bridge& bridge) const {
    // Each step goes from inside a piece to its start, then into the piece before. From piece 2
    // the places are sample 2, piece 1, sample 1 and so on; MoveRight mirrors this.
    if (bridge.isLeftAtSample && bridge.left == 0) return false;
    if (bridge.isLeftAtSample) --bridge.left;
    bridge.isLeftAtSample = !bridge.isLeftAtSample;
    return true;
  }
  bool MoveRight(Bridge& bridge) const {
    if (bridge.isRightAtSample && bridge.right + 1 == samples_.size()) return false;
    // The end of piece n is sample n + 1, so the index grows here, and not on the step from a
    // sample into the piece that starts there.
    if (!bridge.isRightAtSample) ++bridge.right;
    bridge.isRightAtSample = !bridge.isRightAtSample;
    return true;
  }

  Moves Fit(Bridge& bridge) const {
    // Each fit stores its ends in the bridge, and Splice uses those of the last one.
    if (bridge.isLeftAtSample && bridge.isRightAtSample) return FitThroughBoth(bridge);
    if (!bridge.isLeftAtSample && !bridge.isRightAtSample) return FitTangentToBoth(bridge);
    return FitTangentToPiece(bridge);
  }

  // Through two samples. The curve may bend there only the way that the bridge does.
  Moves FitThroughBoth(Bridge& bridge) const {
    const size_t i = bridge.left, j = bridge.right;
    const double c = bridge.curvature;
    bridge.x0 = samples_[i].x;
    bridge.x1 = samples_[j].x;
    const double b = (samples_[j].y - samples_[i].y) / (bridge.x1 - bridge.x0) - (bridge.x0 + bridge.x1) * c;
    // Multiplying by c covers both signs. For c = 1 the left end moves on if the curve arrives
    // with slope 0.2 and the bridge leaves with 0.5. The outermost samples have no piece beyond
    // them and so no conflict.
    return {IsInner(i) && c * (2 * c * bridge.x0 + b) > c * GetSlopeBefore(i),
            IsInner(j) && c * GetSlopeBehind(j) > c * (2 * c * bridge.x1 + b)};
  }

  // Touches a piece at one end and runs through a sample at the other.
  Moves FitTangentToPiece(Bridge& bridge) const {
    const bool touchesLeft = !bridge.isLeftAtSample;
    const size_t i = touchesLeft ? bridge.left : bridge.right, j = touchesLeft ? bridge.right : bridge.left;
    const Moves touchingEnd{touchesLeft, !touchesLeft}, sampleEnd{!touchesLeft, touchesLeft};
    const double c = bridge.curvature, ci = samples_[i].curvature, xj = samples_[j].x;
    // Two parabolas of equal curvature differ by a straight line and can't touch at a single
    // place; the division below would fail too.
    if (std::abs(c - ci) <= kZero) return touchingEnd;
    const Coefficients piece = GetCoefficients(i);
    const double rest = samples_[j].y - c * xj * xj - piece.c;
    // The unknown is the x of the bridge's apex. Setting heights and slopes equal at the touching
    // place leaves this quadratic equation.
    const auto tops =
        FindRoots(4 * c * c, 4 * c * (piece.b + 2 * xj * (ci - c)), 4 * rest * (ci - c) + piece.b * piece.b);
    if (tops.empty()) return touchingEnd;

    const double from = samples_[i].x, to = samples_[i + 1].x;
    const auto touch = [&](double top) { return (2 * c * top + piece.b) / (2 * (c - ci)); };
    // Of two solutions the one nearer to the piece counts: for a piece from 2 to 5, a touch at 4
    // wins over one at 6.
    const auto beyond = [&](double x) { return std::max({0.0, from - x, x - to}); };
    double x = touch(tops.back());
    if (beyond(x) > beyond(touch(tops.front()))) x = touch(tops.front());

    // The slope of the bridge at the sample, from its secant to the touching place. If both places
    // coincide there is no secant, and the slope of the piece serves.
    const double slope = xj == x ? GetSecant(i) + ci * (2 * x - from - to)
                                 : (Evaluate(i, x) - samples_[j].y) / (x - xj) - c * (x - xj);
    const bool hasConflict =
        IsInner(j) && (touchesLeft ? c * GetSlopeBehind(j) > c * slope : c * slope > c * GetSlopeBefore(j));
    bridge.x0 = touchesLeft ? x : xj;
    bridge.x1 = touchesLeft ? xj : x;
    // Only a touch beyond the outer end of the piece moves this end; one beyond the inner end is
    // left to Splice.
    if (touchesLeft ? x < from : x > to) return touchingEnd;
    return hasConflict ? sampleEnd : Moves{};
  }

  Moves FitTangentToBoth(Bridge& bridge) const {
    const size_t i = bridge.left, j = bridge.right;
    const double c = bridge.curvature, ci = samples_[i].curvature, cj = samples_[j].curvature;
    if (std::abs(c - ci) <= kZero) return {true, false};
    if (std::abs(c - cj) <= kZero) return {false, true};
    const Coefficients a = GetCoefficients(i), b = GetCoefficients(j);
    // With equal curvatures on both sides the quadratic term vanishes and FindRoots solves a line.
    // For y = -x and y = x meeting at 0, and c = 1, the apex is at 0 and the touches are at -0.5
    // and 0.5.
    const auto tops =
        FindRoots(4 * c * c * (cj - ci), 4 * c * ((cj - c) * a.b + (c - ci) * b.b),
                  4 * (ci - c) * (cj - c) * (b.c - a.c) + b.b * b.b * (c - ci) + a.b * a.b * (cj - c));
    if (tops.empty()) return {true, false};
    const auto touchLeft = [&](double top) { return (a.b + 2 * c * top) / (2 * (c - ci)); };
    const auto touchRight = [&](double top) { return (b.b + 2 * c * top) / (2 * (c - cj)); };
    const double middle = (samples_[i + 1].x + samples_[j].x) / 2;
    // The right solution has its touches on either side of the gap between the two pieces.
    const bool isFirst = touchLeft(tops[0]) <= middle && middle <= touchRight(tops[0]);
    const double top = isFirst ? tops.front() : tops.back();
    bridge.x0 = touchLeft(top);
    bridge.x1 = touchRight(top);
    return {samples_[i].x > bridge.x0, bridge.x1 > samples_[j + 1].x};
  }

  bool TouchesKeptStretch(double from, double to) const {
    const std::vector<double>& stretches = smoothing_.keptStretches;
    // The stretches are pairs of start and end. Merely meeting at a border doesn't count: 4 to 6
    // leaves 2 to 4 alone.
    for (size_t i = 0; keepsStretches_ && i + 1 < stretches.size(); i += 2) {
      if (stretches[i] < to && stretches[i + 1] > from) return true;
    }
    return false;
  }

  // Splits the piece before sample i. Its two parts keep its shape.
  void Insert(size_t i, double x, double y) {
    // Copying the curvature is enough, since a piece is fixed by it and its two end samples.
    samples_.insert(samples_.begin() + i, {x, y, samples_[i - 1].curvature});
  }
  // One piece in place of all between the two samples.
  void Replace(size_t from, size_t to, double curvature) {
    // Both end samples stay; only those strictly between them go.
    samples_.erase(samples_.begin() + from + 1, samples_.begin() + to);
    samples_[from].curvature = curvature;
  }

  size_t Splice(const Bridge& bridge) {
    size_t from = bridge.left, to = bridge.right;
    // Nothing has changed yet, so the kink stays whole.
    if (TouchesKeptStretch(bridge.x0, bridge.x1)) return to;
    const double y0 = Evaluate(bridge.x0), y1 = Evaluate(bridge.x1);
    // A touch inside the piece becomes a new sample, which shifts the right index by one.
    // Otherwise the bridge starts at the sample where the piece ends.
    if (!bridge.isLeftAtSample && samples_[++from].x > bridge.x0) {
      Insert(from, bridge.x0, y0);
      ++to;
    }
    if (!bridge.isRightAtSample && bridge.x1 > samples_[to].x) Insert(++to, bridge.x1, y1);
    if (to > from) Replace(from, to, bridge.curvature);
    return from;
  }

  // A parabola through a kink, as far as it stays on one side of the map.
  struct Rounding {
    double x, y, slope, curvature;
    bool reachesStart = true, reachesEnd = true;
    size_t left = 0, right = 0;  // the pieces where it ends
    double x0 = 0, x1 = 0;

    double Evaluate(double at) const { return y + (at - x) * (slope + (at - x) * curvature); }
    double GetWidth() const { return x1 - x0; }
  };

  // Where the parabola comes back to a piece. The sign tells on which side it runs.
  std::optional<double> FindMeeting(const Rounding& rounding, size_t piece, double sign) const {
    // Measured from the kink.
    const auto &a = samples_[piece], &b = samples_[piece + 1];
    const double from = a.x - rounding.x, to = b.x - rounding.x, secant = GetSecant(piece);
    // The signed difference between parabola and piece is p t^2 + q t + r, with t counted from the
    // kink.
    const double p = sign * (rounding.curvature - a.curvature);
    const double q = sign * (rounding.slope - secant + (from + to) * a.curvature);
    const double r = sign * (rounding.y - a.y - (a.curvature * to - secant) * from);
    const std::vector<double> roots = FindRoots(p, q, r);
    if (roots.empty()) return {};
    // Wanted is the root where the difference rises. For y = -x right of a kink at 0, curvature
    // -3, slope 0 and sign -1, it is 3t^2 - t: it falls at 0 and rises at 1/3, so 1/3 counts and
    // the kink itself doesn't.
    const bool isRising = 2 * p * roots[0] + q >= 0;
    if (!isRising && roots.size() == 1) return {};
    return rounding.x + (isRising ? roots[0] : roots[1]);
  }

  Rounding FindKinkCandidate(size_t k, double curvature, double slope) const {
    Rounding rounding{samples_[k].x, samples_[k].y, slope, curvature};
    const double sign = curvature >= 0 ? 1 : -1;
    const auto isBeyond = [&](size_t i) {
      return sign * (rounding.Evaluate(samples_[i].x) - samples_[i].y) > 0;
    };
    rounding.x0 = samples_.front().x;
    // Goes outward piece by piece to the first meeting. Without one the parabola runs to the start
    // of the map, and reachesStart stays set.
    for (size_t piece = k; piece-- > 0 && rounding.reachesStart;) {
      auto x = FindMeeting(rounding, piece, -sign);
      // The parabola is already on the wrong side at the far end of the neighbouring piece, so
      // this half shrinks to the kink.
      if (!x && piece + 1 == k && isBeyond(piece)) x = rounding.x;
      if (!x || *x < samples_[piece].x) continue;
      rounding.reachesStart = false;
      rounding.left = piece;
      rounding.x0 = *x;
    }
    rounding.x1 = samples_.back().x;
    rounding.right = samples_.size() - 2;
    for (size_t piece = k; piece + 1 < samples_.size() && rounding.reachesEnd; ++piece) {
      auto x = FindMeeting(rounding, piece, sign);
      if (!x && piece == k && isBeyond(piece + 1)) x = rounding.x;
      if (!x || *x > samples_[piece + 1].x) continue;
      rounding.reachesEnd = false;
      rounding.right = piece;
      rounding.x1 = *x;
    }
    return rounding;
  }

  // Replaces the kink by the narrowest parabola through it. Gives the sample where that starts.
  size_t RoundKink(size_t k, double curvature) {
    constexpr int kSteps = 20, kFewest = 15;
    const double before = GetSlopeBefore(k), behind = GetSlopeBehind(k);
    // For a map from 0 to 100 with a kink at 3, candidates wider than 30 are out.
    const double widest =
        10 * std::min(samples_[k].x - samples_.front().x, samples_.back().x - samples_[k].x);
    std::optional<Rounding> best;
    int count = 0;
    for (int i = 0; i <= kSteps; ++i) {
      const double share = static_cast<double>(i) / kSteps;
      // Tries 21 slopes, evenly spread from the one before the kink to the one behind it.
      const Rounding rounding = FindKinkCandidate(k, curvature, before + share * (behind - before));
      if (rounding.GetWidth() > widest) continue;
      if (!best || best->GetWidth() > rounding.GetWidth()) {
        // Such a candidate would shift the height of an outer sample; it neither wins nor counts.
        if (smoothing_.keepsEnds && (rounding.reachesStart || rounding.reachesEnd)) continue;
        best = rounding;
      }
      ++count;
    }
    // With fewer than 15 usable slopes the kink stays.
    if (!best || count < kFewest || std::abs(best->GetWidth()) <= kZero) return k;
    return Splice(*best);
  }

  size_t Splice(const Rounding& rounding) {
    size_t from = rounding.left, to = rounding.right;
    const double x0 = rounding.x0, x1 = rounding.x1;
    if (rounding.reachesStart) {
      // The parabola replaces the map up to its border, so the outer sample takes the parabola's
      // height.
      samples_.front().y = rounding.Evaluate(x0);
    } else if (samples_[from].x < x0) {
      if (x0 < samples_[++from].x) {
        Insert(from, x0, rounding.Evaluate(x0));
        ++to;
      }
    }
    if (rounding.reachesEnd) {
      samples_[++to].y = rounding.Evaluate(x1);
    } else if (samples_[to].x < x1) {
      if (x1 < samples_[++to].x) Insert(to, x1, rounding.Evaluate(x1));
    }
    if (to > from) Replace(from, to, rounding.curvature);
    return from;
  }

  std::vector<krPiecewiseQuadraticMap::krSample> samples_;
  const krKinkSmoothing& smoothing_;
  bool keepsStretches_ = false;
};

}  // namespace

void SmoothMap(krPiecewiseQuadraticMap& map, const krKinkSmoothing& smoothing) {
  // Two samples or fewer have no inner one, and so no kink.
  if (map.GetSamples().size() > 2) map = krPiecewiseQuadraticMap(krConnectingParabola(map, smoothing).Run());
}

}  // namespace RotConfSpace
