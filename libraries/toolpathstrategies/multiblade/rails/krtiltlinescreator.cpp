/*
 * Turns places on blades into short lines from a tool's sphere center along its direction, and
 * stores them in the blade's tilt rail. The mode, which has to be set before, decides two things:
 * where round the blade lines are placed, and how the tool found there is turned before its line
 * is taken. The maps between K, u and t must be in the rail by then, as a place starts as K or t,
 * becomes u, and is looked up by t on one flank.
 */
#include "toolpathstrategies/multiblade/rails/krtiltlinescreator.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"

namespace RotConfSpace {
namespace {

using Point = krToolPosition::Point;
using PositionPtr = std::shared_ptr<krToolPosition>;

// At the highest t of the blade.
PositionPtr FindTopPosition(const krBlade& blade) {
  PositionPtr top;
  for (const auto& slice : blade) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        // Of several positions at the same highest t the first one stays. Without positions the
        // result is empty, and the caller skips the line.
        if (!top || position->GetT() > top->GetT()) top = position;
      }
    }
  }
  return top;
}

// The first one on this flank, between two others if need be; empty where the blade has none.
PositionPtr FindPositionAtT(const krBlade& blade, krFlank flank, double t) {
  constexpr double kTolerance = 1e-12;
  for (const auto& slice : blade) {
    for (const auto& cut : *slice) {
      for (auto after = cut->begin(); after != cut->end(); ++after) {
        if ((*after)->flank != flank) continue;
        if (std::abs((*after)->GetT() - t) <= kTolerance) return *after;
        if (after == cut->begin()) continue;
        const krToolPosition& before = **std::prev(after);
        // The product is negative where t lies strictly between the two, whichever way the cut
        // runs: for t = 50 between 48 and 53 it is -2 * 3 = -6.
        if (before.flank == flank && (before.GetT() - t) * ((*after)->GetT() - t) < 0)
          return krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByT(before, **after, t);
      }
    }
  }
  return {};
}

}  // namespace

void krTiltLinesCreator::SetSideTiltMode(const misc::krAutoPointer<krSideTiltReportCreator>& reports,
                                         double maxSideTilt) {
  mode_ = Mode::SideTilt;
  reports_ = reports;
  maxSideTilt_ = maxSideTilt;
}

std::vector<double> krTiltLinesCreator::DefineTiltLineLocations(const krBlade& blade) const {
  const krTiltLinesData& rail = *blade.GetTiltRail();
  std::vector<double> places;
  if (mode_ == Mode::SideTilt) {
    for (const double k : {0, 1, 2, 3}) places.push_back(rail.kToU.Evaluate(k));
  } else if (mode_ == Mode::SwarfTilt) {
    // K goes from 0 to 3.9. Dividing the counter keeps rounding errors from adding up, so i = 20
    // gives exactly 2.
    for (int i = 0; i < 40; ++i) places.push_back(rail.kToU.Evaluate(i / 10.0));
  } else if (mode_ == Mode::SystemPoints) {
    const std::vector<double>& ts = blade.GetSysPtTVals();
    // With fewer than four values the list stays empty, and the blade's earlier lines are replaced
    // by none.
    if (ts.size() >= 4) {
      places = {rail.tuRight.Evaluate(ts[0]), rail.tuRight.Evaluate(ts[1]), rail.tuLeft.Evaluate(ts[2]),
                rail.tuLeft.Evaluate(ts[3])};
    }
  } else {
    throw misc::krException(0, L"RotConfSpace::krTiltLinesCreator::DefineTiltLineLocations: mode not set");
  }
  return places;
}

void krTiltLinesCreator::Tilt(const krBlade& blade, krToolPosition& position) const {
  if (mode_ == Mode::SideTilt) {
    reports_->CreateReport(position);
    // The report is read from the position, so it has to be created first. Tilts away from the
    // blade are negative here, hence the sign.
    const auto nearest = position.GetSideTiltReport()->FindNearest(-maxSideTilt_);
    position.SetSideTilt(nearest ? nearest->tilt : 0);
    positionCreator_->UpdateToolDir(position);
  } else if (mode_ == Mode::SwarfTilt && blade.rulings) {
    position.SetToolDir(blade.rulings->FindNearest(position.GetSphereCenter()).direction);
    krToolPositionCreator::UpdateToolDirReverse(position);
  }
}

void krTiltLinesCreator::CreateTiltLines(krBlades& blades) const {
  constexpr double kTopU = 1;
  for (const auto& blade : blades) {
    const auto& rail = blade->GetTiltRail();
    if (!rail) {
      blade->clear();
      continue;
    }
    blade->Filter();
    krBladeBothSidesTiltInfo<krTiltLine>::SideInfo left, right;
    krBladeBothSidesTiltInfo<krTiltLine>::TopInfo top;
    for (const double u : DefineTiltLineLocations(*blade)) {
      // The flanks meet at u = 1: 0.4 is looked up on the left, 1.6 on the right.
      PositionPtr position = u == kTopU  ? FindTopPosition(*blade)
                             : u < kTopU ? FindPositionAtT(*blade, krFlank::Left, rail->utLeft.Evaluate(u))
                                         : FindPositionAtT(*blade, krFlank::Right, rail->utRight.Evaluate(u));
      if (!position) continue;
      // The lookup can return the blade's own position. Without the clone, tilting would turn the
      // tool in the cut itself.
      position = position->Clone();
      Tilt(*blade, *position);
      const Point& center = position->GetSphereCenter();
      const krTiltLine line = misc::MakeAutoPointer<std::pair<krTiltPosition, krTiltPosition>>(
          misc::MakeAutoPointer<Point>(center),
          misc::MakeAutoPointer<Point>(center + position->GetToolDir()));
      if (u == kTopU) {
        top.emplace_back(blendValue_, line);
      } else {
        (u < kTopU ? left : right).push_back({{rail->uToK.Evaluate(u), blendValue_}, line});
      }
    }
    rail->tiltLines = {left, right, top};
  }
}

}  // namespace RotConfSpace
