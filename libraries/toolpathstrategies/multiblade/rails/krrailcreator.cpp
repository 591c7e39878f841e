/*
 * Links three ways of naming a place on a blade: t on the layer, u along its two sides and k round
 * the blade. CreateRail samples the longest slice of each side, which fills the maps between t and
 * u. CreateKUMapping looks up the four system points in these maps, so it has to come after the
 * sampling. The finished k maps then give the rail positions their values and, for helical paths,
 * lead PlaceSpiralPoints to three places on the blade's first cut.
 */
#include "toolpathstrategies/multiblade/rails/krrailcreator.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/finishing/krpartitionbladeintoslices.h"

namespace RotConfSpace {
namespace {

using PointMap = mathdef::krSplineSampleSet::PointMap;

struct Sides {
  std::shared_ptr<krSlice> left, right;  // the longest ones; may be missing
};

// Partitions a clone, so the blade keeps its own slices. Of equally long slices the first one
// stays. A side without slices leaves its pointer empty, and CreateRail passes over it.
Sides SelectLongestSideSlices(const krBlade& blade, double toolRadius) {
  const auto copy = blade.Clone();
  krPartitionBladeIntoSlices::PartitionBladeIntoSlices(*copy, {}, toolRadius / 2);
  copy->SetHeights();
  Sides sides;
  for (const auto& slice : *copy) {
    if (!slice->IsOneSide()) continue;
    auto& longest = slice->IsLeft() ? sides.left : sides.right;
    if (!longest || slice->GetLength() > longest->GetLength()) longest = slice;
  }
  return sides;
}

// U runs evenly along the side, from the trailing to the leading edge and back on the other side.
// Returns whether it runs back for some way.
bool SampleSide(const krSlice& side, bool isLeft, krPiecewiseQuadraticMap& tToU,
                krPiecewiseQuadraticMap& uToT, PointMap& centers) {
  constexpr int kSamples = 1000;
  constexpr double kLeastWayBack = 1e-3;  // as a part of its length
  const auto slice = side.IsLeadingToTrailing() ? side.Reverse() : side.Clone();
  slice->SetHeights();
  krCut& cut = *slice->front();
  auto before = cut.begin();
  double previousT = 1e308, highestT = -1e308, way = 0;
  for (int k = 0; k < kSamples; ++k) {
    const double share = k / (kSamples - 1.0) * 0.999999998 + 1e-9;  // the ends belong to neither side
    // A share of 0.25 becomes u = 0.25 on the left side and 1.75 on the right one, so the two
    // sides meet near 1.
    const double u = isLeft ? share : 2 - share, height = share * cut.GetLength();
    // Heights rise from sample to sample, so the search can go on from the position found last.
    before = cut.AdvanceToHeight(before, height);
    const krToolPosition& from = **before;
    const krToolPosition& to = std::next(before) == cut.end() ? from : **std::next(before);
    const double rise = to.GetHeight() - from.GetHeight();
    // Without a rise, as at the last position, which then stands for both ends, the division would
    // be by zero.
    const double fraction = rise > 0 ? (height - from.GetHeight()) / rise : 0;
    const double t = from.GetT() + (to.GetT() - from.GetT()) * fraction;
    uToT.Insert(u, t);
    // Where t stands still, one t would otherwise get several u. The huge first previousT lets the
    // first sample in.
    if (std::abs(t - previousT) > 1e-12) tToU.Insert(t, u);
    previousT = t;
    highestT = std::max(highestT, t);
    // The farthest that t has dropped below its highest value so far: 0, 5, 3, 6 gives 2.
    way = std::max(way, highestT - t);
    centers.emplace(u, from.GetSphereCenter() + (to.GetSphereCenter() - from.GetSphereCenter()) * fraction);
  }
  return way > kLeastWayBack * cut.GetLength();
}

}  // namespace

void krRailCreator::CreateRail(krBlade& blade) const {
  const Sides sides = SelectLongestSideSlices(blade, options_.toolRadius);
  const auto rail = misc::MakeAutoPointer<krTiltLinesData>();
  PointMap centers;
  if (sides.left) rail->runsBack |= SampleSide(*sides.left, true, rail->tuLeft, rail->utLeft, centers);
  if (sides.right) rail->runsBack |= SampleSide(*sides.right, false, rail->tuRight, rail->utRight, centers);
  CreateKUMapping(blade, *rail);

  krBladeBothSidesTiltInfo<krTiltPosition>::SideInfo left, right;
  for (const auto& [u, center] : centers) {
    (u < 1 ? left : right)
        .push_back({{rail->uToK.Evaluate(u), options_.blendValue},
                    misc::MakeAutoPointer<krToolPosition::Point>(center)});
  }
  rail->railPositions = {left, right, {}};
  blade.SetTiltRail(rail);
  if (options_.spiral != Options::Spiral::None) PlaceSpiralPoints(centers, *rail, blade);
}

void krRailCreator::CreateKUMapping(const krBlade& blade, krTiltLinesData& rail) const {
  std::array<double, 4> ts;
  if (options_.usesSystemPoints && blade.GetSysPtTVals().size() >= 4) {
    std::copy_n(blade.GetSysPtTVals().begin(), 4, ts.begin());
  } else {
    double lowest = 1e308, highest = -1e308, from, to;
    for (const auto& slice : blade) {
      if (!slice->GetExtremeTs(from, to)) continue;
      lowest = std::min(lowest, from);
      highest = std::max(highest, to);
    }
    if (lowest > highest) {
      throw misc::krException(0, L"RotConfSpace::krRailCreator::CreateKUMapping: GetExtremeTs failed");
    }
    // At most a third of the range, so the two points can't meet or change places: between 0 and
    // 30 a margin of 12 becomes 10, which puts them at 10 and 20.
    const double margin = std::min(options_.margin, (highest - lowest) / 3);
    ts = {lowest + margin, highest - margin, highest - margin, lowest + margin};
  }
  const double u0 = rail.tuRight.Evaluate(ts[0]), u1 = rail.tuRight.Evaluate(ts[1]);
  const double u2 = rail.tuLeft.Evaluate(ts[2]), u3 = rail.tuLeft.Evaluate(ts[3]);
  constexpr double kStep = 1e-12;  // where one round ends and the next begins
  // As k rises, u falls. With u0 to u3 at 1.9, 1.1, 0.9 and 0.1, k runs from 0 at 1.9 to 3 at 0.1.
  // The entries at -0.1 and 2.1 belong to the neighbouring rounds and cover the rest of u from 0
  // to 2.
  const std::pair<double, double> ks[] = {{u0 - 2, 4}, {u3, 3},         {u2, 2},    {u1, 1},
                                          {u0, 0},     {u0 + kStep, 4}, {u3 + 2, 3}};
  for (const auto& [u, k] : ks) rail.uToK.Insert(u, k);
  // The k at which u has come down to 0 and goes on from 2. The inverse map needs a jump there,
  // between k = 3 and 4.
  const double seam = rail.uToK.Evaluate(2);
  const std::pair<double, double> us[] = {{-1, u3 + 2}, {0, u0},   {1, u1},           {2, u2},
                                          {3, u3},      {seam, 0}, {seam + kStep, 2}, {4, u0}};
  for (const auto& [k, u] : us) rail.kToU.Insert(k, u);
}

void krRailCreator::PlaceSpiralPoints(const PointMap& centers, const krTiltLinesData& rail,
                                      krBlade& blade) const {
  const bool isClockwise = blade.front()->IsClockwise();
  // The left side has k from 2 to 3, the right one from 0 to 1. A clockwise path from the trailing
  // edge takes the left side, where a shift of 0.1 gives 2.1, 2.5 and 2.9.
  const bool isLeft = isClockwise == (options_.spiral == Options::Spiral::FromTrailingEdge);
  const double first = isLeft ? 2 : 0, shift = options_.spiralShift;
  std::array<double, 3> ks = {first + shift, first + 0.5, first + 1 - shift};
  if (isClockwise) std::swap(ks[0], ks[2]);
  krCut& cut = *blade.front()->front();
  const auto getPoint = [&](double k) {
    const auto center = mathdef::krSplineSampleSet::InterpolateClamped(centers, rail.kToU.Evaluate(k));
    // The rail was sampled on slices of the clone, so its point is replaced by the closest centre
    // that this cut really has.
    return (*cut.FindClosestSphereCenter(cut.begin(), cut.end(), center))->GetSphereCenter();
  };
  blade.endReference = getPoint(ks[0]);
  blade.middleReference = getPoint(ks[1]);
  blade.startReference = getPoint(ks[2]);
}

}  // namespace RotConfSpace
