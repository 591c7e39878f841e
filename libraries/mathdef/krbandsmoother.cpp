/*
 * Redraws the values of a band of samples so that they run smoothly, or with few corners, between
 * a lower and an upper bound. Both smoothers walk forward from an anchor, the last sample already
 * decided: they look ahead for how far one parabola or one straight line stays inside the bounds,
 * write the samples it covers and move the anchor there. The two-way variant smooths a densified,
 * padded copy and its mirror image, strips the helper samples so that the indices match again, and
 * mixes both results. All of this relies on x ascending.
 */
#include "mathdef/krbandsmoother.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>
#include <iterator>
#include <optional>

#include "misc/krexception.h"

namespace RotConfSpace {
namespace {

constexpr double kUnlimited = kUnlimitedBandLength;
constexpr double kRounding = 1e-9;  // of a length: evenly spaced samples often lie just as far apart as it

double GetMiddle(const krBandSample& sample) {
  return (sample.lower + sample.upper) / 2;
}
bool IsPinned(const krBandSample& sample) {
  return sample.lower == sample.upper;
}

struct Line {
  double value, slope;
};

// The line from the first sample on that lies closest to the chords from there to the others, as far as the
// length. None when there are no others.
std::optional<Line> FitBandStart(const krBand& band, double maxLength) {
  const krBandSample& first = band.front();
  // Least squares over lengths, not points: for each chord the squared gap to the line is
  // integrated from 0 to w. Setting both derivatives to zero gives 2 w1 value + w2 slope = a and 3
  // w2 value + 2 w3 slope = b.
  double w1 = 0, w2 = 0, w3 = 0, c1 = 0, c2 = 0, m2 = 0, m3 = 0;
  for (const krBandSample& sample : band) {
    const double distance = sample.x - first.x;
    if (distance <= 0) continue;
    const double slope = (sample.value - first.value) / distance, start = first.value;
    const double w = std::min(distance, maxLength);
    w1 += w;
    w2 += w * w;
    w3 += w * w * w;
    c1 += start * w;
    c2 += start * w * w;
    m2 += slope * w * w;
    m3 += slope * w * w * w;
    // The first sample beyond the length still takes part, with its chord cut off there.
    if (distance > maxLength) break;
  }
  // w2 * w2 is at most w1 * w3, so apart from underflow this is zero only when no sample took
  // part.
  const double determinant = 4 * w1 * w3 - 3 * w2 * w2;
  if (determinant == 0) return {};
  const double a = 2 * c1 + m2, b = 3 * c2 + 2 * m3;
  const double value = (2 * a * w3 - b * w2) / determinant;
  if (value >= first.lower && value <= first.upper) {
    return Line{value, (2 * w1 * b - 3 * a * w2) / determinant};
  }
  // The best line would start outside the band. Its start is held at the bound it crossed, and the
  // second equation alone then gives the slope.
  const double bound = value >= first.lower ? first.upper : first.lower;
  return Line{bound, (3 * (c2 - bound * w2) + 2 * m3) / (2 * w3)};
}

// One parabola: value + slope X + curvature X^2, with X from the anchor on.
struct Piece {
  double x, value, slope, curvature, end;

  double GetValue(double at) const { return value + (at - x) * (slope + (at - x) * curvature); }
  double GetSlope(double at) const { return slope + 2 * (at - x) * curvature; }
};

struct Range {
  // Untouched limits cancel to a middle of 0, which means a straight line.
  double low = -kUnlimited, high = kUnlimited;

  double GetMiddle() const { return (low + high) / 2; }
};

// Makes one parabola after the other from the start of the band.
class ParabolicSmoother {
 public:
  // The slack lets three steps of 0.1, which add up to 0.30000000000000004, still count as a
  // length of 0.3. The cap makes an infinite length equal to kUnlimited, as IsLimited expects.
  ParabolicSmoother(krBand& band, double keepFraction, double blend, double maxLength)
      : band_(band),
        usedFraction_((1 - keepFraction) * (1 + kRounding)),
        blend_(blend),
        maxLength_(std::min(maxLength * (1 + kRounding), kUnlimited)) {}

  void Run() {
    if (band_.empty()) return;
    SetStart();
    while (anchor_ + 1 < band_.size()) Write(FindPiece());
  }

 private:
  bool IsLimited() const { return maxLength_ < kUnlimited; }

  void SetStart() {
    krBandSample& first = band_.front();
    value_ = GetMiddle(first);
    if (IsLimited()) {
      value_ = std::clamp(first.value, first.lower, first.upper);
      // The fit measures its chords from the old first value, so it has to come before that is
      // overwritten below.
      if (const auto line = FitBandStart(band_, maxLength_)) {
        value_ = line->value;
        slope_ = line->slope;
      }
    }
    // value_ stays the unmixed curve. The next piece joins this curve and not the blended values.
    first.value = blend_ * value_ + (1 - blend_) * first.value;
  }

  // What the next sample leaves of the slope at a pinned anchor.
  Range LimitSlope(const krBandSample& next) {
    const double distance = next.x - band_[anchor_].x;
    const double low = (next.lower - value_) / distance, high = (next.upper - value_) / distance;
    // A slope that already leads into the next sample's bounds stays. Otherwise it jumps to the
    // nearer limit and may bend only inwards: from value 0 with bounds 1 and 3 at distance 2 the
    // limits are 0.5 and 1.5, so a slope of 0 becomes 0.5 with a curvature of at least 0.
    if (low < slope_ && slope_ < high) return {};
    const bool isLow = low >= slope_;
    slope_ = isLow ? low : high;
    return isLow ? Range{0, kUnlimited} : Range{-kUnlimited, 0};
  }

  // The curvatures with which the parabola passes through the band at the sample and on the way there.
  Range Narrow(Range range, const krBandSample& before, const krBandSample& sample) const {
    const double from = before.x - band_[anchor_].x, to = sample.x - band_[anchor_].x;
    // Solves the parabola for the curvature at each bound. With value and slope 0, bounds 1 and 3
    // at distance 2 allow 0.25 to 0.75.
    range.low = std::max(range.low, (sample.lower - value_ - slope_ * to) / (to * to));
    range.high = std::min(range.high, (sample.upper - value_ - slope_ * to) / (to * to));
    // Where the parabola would touch the line between two corners of the band.
    const auto touch = [&](double bound, double boundBefore) -> std::optional<double> {
      // Measured against the edge, the parabola is -offset + bend X + curvature X^2, which touches
      // zero once, at X = 2 offset / bend. From value 0 with slope 1 under a level upper edge of
      // 1, bend and offset are 1: it touches at 2 with curvature -0.25. If the edge runs from 1 to
      // 3, that is stricter than the -2/9 its far corner asks for.
      const double bend = slope_ - (bound - boundBefore) / (to - from);
      const double offset = bound - value_ - (slope_ - bend) * to;
      if (std::abs(bend) <= 1e-12 || !(from < 2 * offset / bend && 2 * offset / bend < to)) return {};
      return -bend * bend / (4 * offset);
    };
    // Samples at one place have no edge between them, and touch would divide by zero.
    if (to <= from) return range;
    if (const auto curvature = touch(sample.lower, before.lower)) range.low = std::max(range.low, *curvature);
    if (const auto curvature = touch(sample.upper, before.upper)) {
      range.high = std::min(range.high, *curvature);
    }
    return range;
  }

  // The curvature that follows the old values best.
  double FitCurvature(size_t first) const {
    const krBandSample& anchor = band_[anchor_];
    double s1 = 0, s2 = 0, s3 = 0;
    for (size_t k = first; k < band_.size(); ++k) {
      // As in FitBandStart, each chord is compared with the curve along w. The value and slope are
      // fixed here, so one equation is left for the curvature. With a blend of 1 the anchor
      // already holds value_, and s1 stays 0.
      const double distance = band_[k].x - anchor.x, w = std::min(distance, maxLength_);
      const double slope = (band_[k].value - anchor.value) / distance;
      s1 += (anchor.value - value_) * std::pow(w, 3);
      s2 += (slope - slope_) * std::pow(w, 4);
      s3 += std::pow(w, 5);
      if (distance > maxLength_) break;
    }
    return (4 * s1 + 3 * s2) / (2.4 * s3);
  }

  Piece FindPiece() {
    const double x = band_[anchor_].x;
    size_t first = anchor_ + 1;  // samples at the anchor's own place leave no choice
    while (first < band_.size() && band_[first].x <= x) ++first;
    // What is left lies at the anchor's own place, and Write gives it the same value.
    if (first == band_.size()) return {x, value_, slope_, 0, x};

    Range range;
    if (IsPinned(band_[anchor_])) range = LimitSlope(band_[first]);
    for (size_t j = first; j < band_.size(); ++j) {
      const Range narrowed = Narrow(range, band_[j - 1], band_[j]);
      // The parabola is known to fit as far as the previous sample. With a keepFraction of 0.9 and
      // a reach of 10, about 1 is used, but at least up to the first sample.
      const double usedEnd = std::max(band_[first].x, x + usedFraction_ * (band_[j - 1].x - x));
      if (narrowed.high < narrowed.low) {
        if (j > first) return {x, value_, slope_, range.GetMiddle(), usedEnd};
        // Not even the first sample can be reached, which rounding can cause between two pinned
        // samples. A straight line to its middle, with a new slope, keeps the walk going.
        return {x, value_, (GetMiddle(band_[j]) - value_) / (band_[j].x - x), 0, band_[j].x};
      }
      range = narrowed;
      // A pinned sample ends the piece and all of it is used, since the curve has to pass through
      // that point anyway.
      if (IsPinned(band_[j])) return {x, value_, slope_, range.GetMiddle(), band_[j].x};
      if (IsLimited() && (band_[j].x - x > maxLength_ || j + 1 == band_.size())) {
        // The best fit may leave the band, so it's held within the curvatures that are still
        // allowed.
        return {x, value_, slope_, std::min(std::max(FitCurvature(first), range.low), range.high), usedEnd};
      }
    }
    return {x, value_, slope_, range.GetMiddle(), band_.back().x};
  }

  void Write(const Piece& piece) {
    // The first step is unconditional: each piece moves the anchor even if its end falls short of
    // the next sample, and Run can't hang.
    do {
      krBandSample& sample = band_[++anchor_];
      value_ = piece.GetValue(sample.x);
      sample.value = blend_ * value_ + (1 - blend_) * sample.value;
    } while (anchor_ + 1 < band_.size() && band_[anchor_ + 1].x <= piece.end);
    // Taken at the last sample written, not at the piece's end, because the next piece starts
    // there.
    slope_ = piece.GetSlope(band_[anchor_].x);
    if (std::abs(slope_) <= 1e-12) slope_ = 0;
  }

  krBand& band_;
  const double usedFraction_, blend_, maxLength_;
  size_t anchor_ = 0;
  double value_ = 0, slope_ = 0;  // of the curve at the anchor
};

// Draws one straight piece after the other. What the samples behind the anchor leave of its slope is kept as
// two chains, so that none is looked at again after a corner: the lower bounds seen from above, and the upper
// ones seen from below. The first link of each is the one that limits the slope.
class LinearSmoother {
 public:
  LinearSmoother(krBand& band, double maxLength, bool prefersLower)
      : band_(band),
        maxLength_(std::min(maxLength * (1 + kRounding), kUnlimited)),
        prefersLower_(prefersLower) {}

  // The first sample keeps its value, and the line starts from it. A turn doesn't advance next_,
  // so the same sample is tested again from the new corner.
  void Run() {
    while (anchor_ + 1 < band_.size()) {
      if (band_[anchor_ + 1].x <= band_[anchor_].x) {  // no room for a slope
        MoveTo(anchor_ + 1, band_[anchor_].value);
        Restart();
      } else if (next_ == band_.size()) {
        Finish();
      } else {
        Step();
      }
    }
  }

 private:
  struct Chain {
    double krBandSample::* bound;
    double sign;  // 1 for the lower bounds
    std::deque<size_t> links = {};
  };

  double GetSlope(size_t from, double value, size_t to, const Chain& chain) const {
    return (band_[to].*chain.bound - value) / (band_[to].x - band_[from].x);
  }
  double GetSlope(size_t to, const Chain& chain) const {
    return GetSlope(anchor_, band_[anchor_].value, to, chain);
  }

  void Step() {
    // A piece needs at least one sample in the chains to turn at, so a single gap longer than the
    // length is still crossed.
    const bool isTooLong = band_[next_].x - band_[anchor_].x > maxLength_ && next_ > anchor_ + 1;
    if (isTooLong) {
      TurnAtFirst(prefersLower_ ? lower_ : upper_);
      Restart();
    } else if (!upper_.links.empty() && GetSlope(next_, lower_) > GetSlope(upper_.links.front(), upper_)) {
      // The next lower bound lies above the steepest line that passes under the upper bounds, so
      // the line has to bend upwards at the first upper link.
      TurnAtFirst(upper_);
      // The lower bounds passed so far lie below the line to this corner. It goes on more steeply
      // from here, so they no longer matter.
      lower_.links.clear();
    } else if (!lower_.links.empty() && GetSlope(lower_.links.front(), lower_) > GetSlope(next_, upper_)) {
      TurnAtFirst(lower_);
      upper_.links.clear();
    } else {
      Add(lower_);
      Add(upper_);
      ++next_;
    }
  }

  void Add(Chain& chain) {
    std::deque<size_t>& links = chain.links;
    while (!links.empty()) {
      const size_t last = links.back(), before = links.size() > 1 ? links[links.size() - 2] : anchor_;
      const double value = links.size() > 1 ? band_[before].*chain.bound : band_[anchor_].value;
      const double slope = GetSlope(before, value, last, chain);
      // Of links in a straight line the last one stays.
      if (chain.sign * (slope - GetSlope(before, value, next_, chain)) > kRounding * std::abs(slope)) break;
      links.pop_back();
    }
    links.push_back(next_);
  }

  void TurnAtFirst(Chain& chain) {
    // The other links of this chain stay valid, because the new anchor lies exactly on the bound
    // that they were measured from.
    const size_t corner = chain.links.front();
    chain.links.pop_front();
    MoveTo(corner, band_[corner].*chain.bound);
  }

  void MoveTo(size_t end, double value) {
    const krBandSample from = band_[anchor_];
    band_[end].value = value;
    for (size_t k = anchor_ + 1; k < end; ++k) {
      band_[k].value = from.value + (value - from.value) * (band_[k].x - from.x) / (band_[end].x - from.x);
    }
    anchor_ = end;
  }

  void Restart() {
    lower_.links.clear();
    upper_.links.clear();
    next_ = anchor_ + 1;
  }

  // Needs a link in both chains. next_ reaches the end right after Step has added the last sample
  // to both.
  void Finish() {
    const double lowest = GetSlope(lower_.links.front(), lower_);
    const double highest = GetSlope(upper_.links.front(), upper_);
    // Without a length the last piece takes the mean, 0.4 for slopes from 0.2 to 0.6. With one it
    // keeps to the preferred side.
    const double slope = maxLength_ == kUnlimited ? (lowest + highest) / 2 : prefersLower_ ? lowest : highest;
    const size_t last = band_.size() - 1;
    MoveTo(last, band_[anchor_].value + slope * (band_[last].x - band_[anchor_].x));
  }

  krBand& band_;
  const double maxLength_;
  const bool prefersLower_;
  size_t anchor_ = 0, next_ = 1;  // the first sample that isn't in the chains
  Chain lower_{&krBandSample::lower, 1}, upper_{&krBandSample::upper, -1};
};

// Where the choice between two curves changes, in ascending order.
struct Switches {
  bool startsForward;
  std::vector<double> places;
};

Switches FindSwitches(const krBand& band, const krBand& forward, const krBand& backward) {
  const auto isForward = [&](size_t i) {
    // On a tie the backward curve is taken.
    return std::abs(band[i].value - forward[i].value) < std::abs(band[i].value - backward[i].value);
  };
  Switches switches{isForward(0), {}};
  for (size_t i = 1; i < band.size(); ++i) {
    if (isForward(i) != isForward(i - 1)) switches.places.push_back((band[i - 1].x + band[i].x) / 2);
  }
  return switches;
}

// Drops changes that are closer to an end of the band, or to each other, than they are worth.
void PruneSwitches(Switches& switches, double start, double end, double length) {
  std::vector<double>& places = switches.places;
  size_t first = 0, last = places.size();
  while (last - first >= 2) {
    const double atStart = places[first] - start, atEnd = end - places[last - 1];
    if (atStart < atEnd) {
      // The stretch before the first change goes when it's shorter than the one after it. It then
      // takes over its neighbour's curve, so the starting choice flips: with a start of 0 and
      // places 1 and 4, the 1 is dropped.
      if (atStart >= places[first + 1] - places[first]) break;
      ++first;
      switches.startsForward = !switches.startsForward;
    } else {
      if (atEnd >= places[last - 1] - places[last - 2]) break;
      --last;
    }
  }
  std::vector<double> kept;
  for (size_t i = first; i < last; ++i) {
    // Close changes go in pairs, which leaves the choice after them as it was. With a length of 2,
    // places 5, 6 and 9 become 9.
    if (i + 1 < last && places[i + 1] - places[i] < length) {
      ++i;
    } else {
      kept.push_back(places[i]);
    }
  }
  places = std::move(kept);
}

void AppendMirroredBefore(krBand& band, double length, double factor) {
  // A copy, since push_back may move the samples.
  const krBandSample end = band.back();
  if (IsPinned(end)) return;
  for (size_t i = band.size() - 1; i-- > 0;) {
    krBandSample sample = band[i];
    // With the end at 10 and a factor of 2, a sample at 7 appears again at 16.
    sample.x = end.x + factor * (end.x - sample.x);
    sample.isInserted = true;
    band.push_back(sample);
    if (sample.x > end.x + length) break;
  }
}

}  // namespace

void SmoothBandParabolic(krBand& band, double keepFraction, double blend, double maxLength) {
  ParabolicSmoother(band, keepFraction, blend, maxLength).Run();
}

void SmoothBandBothWays(krBand& band, double length) {
  const auto isFar = [&](const krBandSample& a, const krBandSample& b) { return !(b.x - a.x <= length); };
  // Stops when no two neighbours are within the length, which covers bands of fewer than two
  // samples. FindSwitches needs the first one.
  if (!(length > 0) || std::adjacent_find(band.begin(), band.end(), std::not_fn(isFar)) == band.end()) return;

  krBand forward = band;
  DensifyBand(forward, length / 2);
  PadBandEnds(forward, 2 * length, 2);
  krBand backward = forward;
  SmoothBandParabolic(forward, 0.9, 1, length);
  // Mirroring turns the walk round, and the second mirroring restores the order, so that all three
  // bands share their indices.
  MirrorBand(backward);
  SmoothBandParabolic(backward, 0.9, 1, length);
  MirrorBand(backward);
  RemoveInsertedSamples(forward);
  RemoveInsertedSamples(backward);

  Switches switches = FindSwitches(band, forward, backward);
  PruneSwitches(switches, band.front().x, band.back().x, length);
  const std::vector<double>& places = switches.places;
  for (size_t i = 0, passed = 0; i < band.size(); ++i) {
    const double x = band[i].x;
    while (passed < places.size() && x >= places[passed]) ++passed;
    // Each place passed swaps the curves, so an odd count means the other one than at the start.
    const bool isForward = switches.startsForward != (passed % 2 == 1);
    const double chosen = (isForward ? forward : backward)[i].value;
    const double other = (isForward ? backward : forward)[i].value;
    double distance = length;
    if (passed > 0) distance = x - places[passed - 1];
    if (passed < places.size()) distance = std::min(distance, places[passed] - x);
    // At a change u is 0.5 and both curves count half, so the result doesn't jump. A quarter of
    // the length away the other curve has a weight of 0.15625, and from half the length on none.
    // Kept places are at least a length apart, so these zones don't overlap.
    const double u = std::max(0.0, 0.5 - distance / length);
    band[i].value = chosen + (other - chosen) * (3 - 2 * u) * u * u;
  }
}

void SmoothBandLinear(krBand& band, double maxLength, bool prefersLower) {
  LinearSmoother(band, maxLength, prefersLower).Run();
}

void DensifyBand(krBand& band, double spacing) {
  krBand dense;
  dense.reserve(band.size());
  for (krBandSample& sample : band) {
    // Marks from an earlier call are cleared: whatever is in the band now survives
    // RemoveInsertedSamples.
    sample.isInserted = false;
    if (!dense.empty() && sample.x - dense.back().x > spacing) {
      const krBandSample before = dense.back();
      // A gap of 1 with a spacing of 0.4 gives 3 parts and 2 new samples. The small deduction
      // keeps a quotient just above 3 from giving 4.
      const double parts = std::ceil((sample.x - before.x) / spacing - kRounding);
      if (parts > 1e7) throw misc::krException(0, L"RotConfSpace::DensifyBand: The spacing is too small");
      for (double k = 1; k < parts; ++k) {
        const auto mix = [&](double a, double b) { return a + (b - a) * k / parts; };
        dense.push_back({mix(before.x, sample.x), mix(before.lower, sample.lower),
                         mix(before.upper, sample.upper), mix(before.value, sample.value), true});
      }
    }
    dense.push_back(sample);
  }
  band = std::move(dense);
}

void PadBandEnds(krBand& band, double length, double factor) {
  if (band.empty()) return;
  // Samples are appended at the back only, so the front is done by mirroring the band, appending
  // and mirroring back.
  AppendMirroredBefore(band, length, factor);
  MirrorBand(band);
  AppendMirroredBefore(band, length, factor);
  MirrorBand(band);
}

void RemoveInsertedSamples(krBand& band) {
  std::erase_if(band, [](const krBandSample& sample) { return sample.isInserted; });
}

void MirrorBand(krBand& band) {
  // Reversing and negating together keep x ascending.
  std::reverse(band.begin(), band.end());
  for (krBandSample& sample : band) sample.x = -sample.x;
}

double InterpolateMap(const std::map<double, double>& map, double x) {
  if (map.empty()) return 0;
  const auto next = map.lower_bound(x);
  if (next == map.begin()) return next->second;
  const auto before = std::prev(next);
  if (next == map.end()) return before->second;
  // In a map with 10 at 0 and 30 at 4, x = 1 gives the fraction 0.25 and the value 15.
  const double fraction = (x - before->first) / (next->first - before->first);
  return before->second + (next->second - before->second) * fraction;
}

}  // namespace RotConfSpace
