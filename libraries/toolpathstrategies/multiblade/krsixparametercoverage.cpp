/*
 * Keeps those stretches of cuts that lie in a part of the blades, bounded by two values of v and
 * by a range of u that changes linearly between them. The constructor reads the limits and lays
 * the two ranges so that they can be interpolated. GetBlend and GetRange then give the range at
 * any v, on which both the inside test and the search for the entry rest. SplitCut gets the
 * heights of entries and exits from GetCoveredHeights, adds points there and copies the stretches
 * between them.
 */
#include "toolpathstrategies/multiblade/krsixparametercoverage.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "misc/krexception.h"
#include "platform/tpengine/params/krimpellermachlayerdefparams.h"
#include "platform/tpengine/params/krimpellerparams.h"
#include "platform/tpengine/params/krimpellerparamshelper.h"
#include "platform/tpengine/params/krresearchproject.h"

namespace RotConfSpace {

namespace {

constexpr double kPeriod = 4;                                      // of blade positions
// The shift by -4 serves GetEntryFraction, which may take u below 0: 3.8 becomes -0.2, and a range
// from 3 to 4 then meets it as -1 to 0.
constexpr double kShifts[] = {-kPeriod, 0, kPeriod, 2 * kPeriod};  // ranges may begin at -8

double ReadBladePosition(const kr5axParams& params, const wchar_t* name, double defaultValue) {
  const double u = krResearchProject::GetDoubleParam(params, name, defaultValue);
  // The condition is written as a negation so that a NaN, which fails every comparison, raises
  // too.
  if (!(u >= 0 && u <= kPeriod))
    throw misc::krException(0, misc::krstring(name) + L" must lie between 0 and 4");
  return u;
}

bool HasPlace(const krToolPosition& position) {
  return position.GetBladePosition() != -1 && position.v.has_value();
}

}  // namespace

krSixParameterCoverage::krSixParameterCoverage(const kr5axParams& params) {
  const auto readV = [&](const wchar_t* name, double defaultValue) {
    return krResearchProject::GetDoubleParam(params, name, defaultValue);
  };
  const bool isReversed = krResearchProject::GetBoolParam(params, L"KeepOldParameterDirection", false);
  double blendStart = 0, blendEnd = 1;
  if (krImpellerParamsHelper::IsBlendBetweenHubAndShroud(params)) {
    const auto& layers = krImpellerParamsHelper::GetImpellerParams(params).GetMachLayerDefParams();
    blendStart = layers.GetBlendStartPercent() * 0.01;
    blendEnd = layers.GetBlendEndPercent() * 0.01;
    // Turning v round swaps the limits and mirrors them: a blend from 0.2 to 0.5 becomes one from
    // 0.5 to 0.8.
    if (isReversed) {
      std::swap(blendStart, blendEnd);
      blendStart = 1 - blendStart;
      blendEnd = 1 - blendEnd;
    }
  }
  const double first = readV(isReversed ? L"StripeBottom" : L"StripeTop", 0);
  const double last = readV(isReversed ? L"StripeTop" : L"StripeBottom", 1);
  // The tightest limit wins. With a stripe from 0, CoverMinV 0.1 and a blend start of 0.3 the part
  // begins at 0.3.
  minV_ = std::clamp(std::max({first, readV(L"CoverMinV", 0), blendStart}), 0.0, 1.0);
  maxV_ = std::clamp(std::min({last, readV(L"CoverMaxV", 1), blendEnd}), 0.0, 1.0);

  const auto readRange = [&](const wchar_t* min, const wchar_t* max) {
    Range range{ReadBladePosition(params, min, 0), ReadBladePosition(params, max, 1)};
    // A range that passes the seam is given with min above max: 3.5 to 0.5 becomes -0.5 to 0.5.
    if (range.min > range.max) range.min -= kPeriod;
    return range;
  };
  atMinV_ = readRange(L"CoverMinVMinU", L"CoverMinVMaxU");
  atMaxV_ = readRange(L"CoverMaxVMinU", L"CoverMaxVMaxU");
  // Between the two the range moves the shorter way round the blade.
  const double turn = (atMinV_.min + atMinV_.max - atMaxV_.min - atMaxV_.max) / 2;
  // Take 3 to 3.8 at the lower v and 0 to 0.4 at the upper one. Their centres differ by 3.2, more
  // than half a turn, so the first becomes -1 to -0.2 and the centres are only 0.8 apart.
  if (std::abs(turn) > kPeriod / 2) {
    Range& higher = turn > 0 ? atMinV_ : atMaxV_;
    higher.min -= kPeriod;
    higher.max -= kPeriod;
  }
}

double krSixParameterCoverage::GetBlend(double v) const {
  // Equal limits would divide by zero. They make a step instead: up to the limit the first range
  // holds, above it the second.
  if (minV_ == maxV_) return v > minV_ ? 1 : 0;
  return std::clamp((v - minV_) / (maxV_ - minV_), 0.0, 1.0);
}

krSixParameterCoverage::Range krSixParameterCoverage::GetRange(double blend) const {
  return {std::lerp(atMinV_.min, atMaxV_.min, blend), std::lerp(atMinV_.max, atMaxV_.max, blend)};
}

bool krSixParameterCoverage::IsInside(double u, double v) const {
  const Range range = GetRange(GetBlend(v));
  return std::any_of(std::begin(kShifts), std::end(kShifts),
                     [&](double shift) { return range.min + shift <= u && u <= range.max + shift; });
}

// Cuts the way at the limits of v, since within each stretch both u and its limits change linearly
// and can be clipped like a line. With a fixed range from 1 to 2, going from u 0.5 to 1.5 gives
// 0.5. A start inside gives 0, a way that never meets the part 1.
double krSixParameterCoverage::GetEntryFraction(double u1, double v1, double u2, double v2) const {
  // From 0.2 to 3.9 the end becomes -0.1, so the way is 0.3 long instead of 3.7.
  if (u2 - u1 > kPeriod / 2) u2 -= kPeriod;
  if (u1 - u2 > kPeriod / 2) u1 -= kPeriod;
  if (u1 == u2 && v1 == v2) return 1;
  // Between these the limits of u are straight lines.
  std::vector<double> stops{0, 1};
  for (const double limit : {minV_, maxV_}) {
    // At constant v no limit is passed; the 0 is sorted out by the next line.
    const double stop = v1 == v2 ? 0 : (limit - v1) / (v2 - v1);
    if (stop > 0 && stop < 1) stops.push_back(stop);
  }
  std::sort(stops.begin(), stops.end());
  for (size_t i = 1; i < stops.size(); ++i) {
    const double start = stops[i - 1], end = stops[i];
    const double middle = GetBlend(std::lerp(v1, v2, (start + end) / 2));
    // Where the limits coincide the range jumps, and at the ends of a stretch it could belong to
    // the wrong side. The middle tells which side the stretch is on.
    const bool isStep = minV_ == maxV_;
    const Range atStart = GetRange(isStep ? middle : GetBlend(std::lerp(v1, v2, start)));
    const Range atEnd = GetRange(isStep ? middle : GetBlend(std::lerp(v1, v2, end)));
    const double uStart = std::lerp(u1, u2, start), uEnd = std::lerp(u1, u2, end);
    double first = 2;  // as a share of this stretch
    for (const double shift : kShifts) {
      double from = 0, to = 1;
      // Takes the distance inside one limit at both ends, negative when outside. From -1 to 3 the
      // crossing is at 0.25. If both are equal the quotient is invalid, but then neither branch
      // uses it. A from of 2 marks a stretch wholly outside.
      const auto clip = [&](double insideAtStart, double insideAtEnd) {
        const double crossing = insideAtStart / (insideAtStart - insideAtEnd);
        if (insideAtStart < 0) from = insideAtEnd < 0 ? 2 : std::max(from, crossing);
        if (insideAtStart >= 0 && insideAtEnd < 0) to = std::min(to, crossing);
      };
      clip(uStart - atStart.min - shift, uEnd - atEnd.min - shift);
      clip(atStart.max + shift - uStart, atEnd.max + shift - uEnd);
      if (from <= to) first = std::min(first, from);
    }
    // Stretches are visited in order, so the first hit is the earliest entry.
    if (first <= 1) return std::lerp(start, end, first);
  }
  return 1;
}

bool krSixParameterCoverage::IsInside(const krToolPosition& position) const {
  return HasPlace(position) && IsInside(position.GetBladePosition(), *position.v);
}

// The height where the way between two neighbours passes the limit, if only one of them lies inside.
double krSixParameterCoverage::GetCrossing(const krToolPosition& from, const krToolPosition& to) const {
  double fraction = 0;
  // If only one neighbour has a place, that is the one inside, and the stretch reaches just as far
  // as it.
  if (HasPlace(to) && !HasPlace(from)) {
    fraction = 1;
  } else if (HasPlace(to)) {
    // From outside to inside.
    const bool isEntry = IsInside(to);
    const krToolPosition &a = isEntry ? from : to, &b = isEntry ? to : from;
    fraction = GetEntryFraction(a.GetBladePosition(), *a.v, b.GetBladePosition(), *b.v);
    // An exit is searched backwards as an entry, so its share has to be counted from the other
    // end.
    if (!isEntry) fraction = 1 - fraction;
  }
  return std::lerp(from.GetHeight(), to.GetHeight(), fraction);
}

// Heights come in pairs of entry and exit. A cut that ends inside gets its length as the last
// exit, which keeps their number even, and SplitCut relies on that.
std::vector<double> krSixParameterCoverage::GetCoveredHeights(krCut& cut) const {
  cut.SetHeights();
  std::vector<double> heights;
  const krToolPosition* previous = nullptr;
  bool isInside = false;
  for (const auto& position : cut) {
    if (IsInside(*position) != isInside) {
      isInside = !isInside;
      heights.push_back(previous ? GetCrossing(*previous, *position) : position->GetHeight());
    }
    previous = position.get();
  }
  if (isInside) heights.push_back(cut.GetLength());
  return heights;
}

void krSixParameterCoverage::SplitCut(const std::shared_ptr<krCut>& cut, krSlice& pieces) const {
  const std::vector<double> heights = GetCoveredHeights(*cut);
  if (heights.empty()) return;
  const bool coversStart = heights.front() == 0, coversEnd = heights.back() == cut->GetLength();
  if (heights.size() == 2 && coversStart && coversEnd) {
    pieces.push_back(cut);
    return;
  }
  std::vector<krCut::iterator> ends;
  // All points are added before any stretch is copied, so that each stretch can include its own
  // entry and exit point.
  for (const double height : heights) ends.push_back(cut->AddInterpolatedPointByHeight(height));
  std::vector<std::shared_ptr<krCut>> covered;
  for (size_t i = 0; i < ends.size(); i += 2) {
    covered.push_back(std::make_shared<krCut>(cut->isStartComplete, cut->isEndComplete));
    covered.back()->assign(ends[i], std::next(ends[i + 1]));
  }
  // A closed cut that lies inside completely has returned above, so there are at least two
  // stretches here and first and last are different cuts.
  if (cut->IsClosed() && coversStart && coversEnd) {
    // One stretch runs round the end, which repeats the start.
    krCut &first = *covered.front(), &last = *covered.back();
    last.pop_back();
    last.splice(last.end(), first);
  }
  for (const auto& piece : covered) {
    // This also drops the first stretch if splicing has emptied it.
    if (piece->size() < 2) continue;
    piece->back()->SetReservoir({});
    pieces.push_back(piece);
  }
}

}  // namespace RotConfSpace
