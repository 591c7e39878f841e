/*
 * Measures where tools lean away from what is asked, as a length or as a share of the way. Two
 * functions judge a single cut by its tilt infos, the other two compare slices cut by cut.
 * Positions are weighed by the way between them, so dense points don't count for more.
 */
#include "toolpathstrategies/multiblade/tilting/leaning.h"

#include <cmath>

namespace RotConfSpace {
namespace {

// Side tilt plays no part, and a position without a given lead is never far.
bool IsFar(const krPositionTiltInfo& info, double lead) {
  return info.leadTiltGiven && std::abs(lead - info.prescribedLead) > kFarLeaning;
}

}  // namespace

double MeasureLeaning(const krCut& cut, krPositionTiltInfos& infos) {
  double leaning = 0, last = 0;
  for (const auto& position : cut) {
    const krPositionTiltInfo& info = infos[position];
    // A position stands for the stretch before it. With heights 0, 2, 5 and 9, of which the last
    // two are far, the result is 3 + 4 = 7. The heights must have been set before.
    if (IsFar(info, info.GetLead(position->GetToolDir()))) leaning += position->GetHeight() - last;
    last = position->GetHeight();
  }
  return leaning;
}

bool LeansEarly(const krCut& cut, krPositionTiltInfos& infos, double wheelSize) {
  double leaning = 0, height = 0;
  bool wasNear = false;
  for (const auto& position : cut) {
    const krPositionTiltInfo& info = infos[position];
    if (IsFar(info, info.GetLead(position->GetToolDir()))) leaning += position->GetHeight() - height;
    height = position->GetHeight();
    if (!info.hasMap) continue;
    const bool isNear = info.leadTiltGiven && !IsFar(info, info.workingLead);
    // One near end is enough. For a wheel of size 200 more than 10 has to lean since the last
    // sample. What follows the last sample isn't judged.
    if ((wasNear || isNear) && leaning > kLongLeaning * wheelSize) return true;
    wasNear = isNear;
    leaning = 0;
  }
  return false;
}

double GetLeaningShare(const krSlice& slice, const krSlice& untilted, double far) {
  if (slice.size() != untilted.size()) return 0;
  double leaning = 0, all = 0;
  for (auto cut = slice.begin(), asked = untilted.begin(); cut != slice.end(); ++cut, ++asked) {
    if ((*cut)->empty() || (*asked)->empty()) continue;
    (*cut)->SetHeights();
    (*asked)->SetHeights();
    // Matches places by their share of the length: on a cut of 50 beside one of 100, height 10 is
    // compared with height 20.
    const double length = (*cut)->GetLength(), scale = length > 0 ? (*asked)->GetLength() / length : 0;
    auto beside = (*asked)->begin();
    double last = 0;
    for (const auto& position : **cut) {
      const double height = position->GetHeight();
      while (std::next(beside) != (*asked)->end() && (*beside)->GetHeight() < height * scale) ++beside;
      if (std::abs(position->GetLeadTilt() - (*beside)->GetLeadTilt()) > far) leaning += height - last;
      last = height;
    }
    all += length;
  }
  return all > 0 ? leaning / all : 0;
}

double GetNeedlessShare(const krNewTilter& tilter, const krSlice& slice, const krSlice& given) {
  constexpr double kStep = 0.03;  // as a part of the wheel's size
  constexpr double kClearlyLess = 10 * mathdef::kDegToRad;
  if (slice.size() != given.size()) return 0;
  int needless = 0, all = 0;
  for (auto cut = slice.begin(), asked = given.begin(); cut != slice.end(); ++cut, ++asked) {
    if ((*cut)->empty() || (*asked)->empty()) continue;
    (*cut)->SetHeights();
    (*asked)->SetHeights();
    const double step = kStep * tilter.GetParams().impellerSize, length = (*cut)->GetLength();
    const double scale = length > 0 ? (*asked)->GetLength() / length : 0;
    // Samples lie in the middle of their steps. For a size of 100 and a length of 10 they are at
    // 1.5, 4.5 and 7.5, and those skipped below count in the total, too.
    for (double height = step / 2; height < length; height += step, ++all) {
      const auto position = (*cut)->GetPointByHeight(height);
      const krToolPosition::Point wanted = (*asked)->GetPointByHeight(height * scale)->GetToolDir();
      const auto getTurn = [&](const krToolPosition::Point& direction) {
        return mathdef::SafeAcos(direction.Dot(wanted), 1e-9);
      };
      const double turn = getTurn(position->GetToolDir());
      // Spares the map where the tool isn't far off anyway.
      if (turn < kFarLeaning) continue;
      const double lead = krPositionTiltInfo(*position, slice.IsClockwise()).GetLead(wanted);
      const auto region = tilter.ComputeRawMap(*position, 0, tilter.FindLeadSlack(lead));
      if (region.IsEmpty()) continue;
      const krAnglePair nearest =
          FindNearestDirection(region, AnglesFromDirection(tilter.GetFrame(), wanted));
      // At a turn of 45 degrees, a free direction has to be less than 35 degrees away to count.
      if (getTurn(DirectionFromAngles(tilter.GetFrame(), nearest)) < turn - kClearlyLess) ++needless;
    }
  }
  return all > 0 ? static_cast<double>(needless) / all : 0;
}

}  // namespace RotConfSpace
