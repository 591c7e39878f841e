// Cuts on a cylinder about z, for tests: the tool's tip moves at radius 10, t is the height.
#pragma once

#include <cmath>
#include <functional>
#include <vector>

#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace::test {

struct Channel {
  static constexpr double kHubRadius = 10, kBallRadius = 1, kLength = 100;

  Channel() {
    krToolPositionCreator::Layer layer;
    layer.cylCoordSpace = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(
        cadcam::krTPoint3d<double>(0, 0, 0), cadcam::krTPoint3d<double>(0, 0, 1),
        cadcam::krTPoint3d<double>(1, 0, 0));
    layer.contour = misc::MakeAutoPointer<krCachedContour>(
        krContour::FromPoints({{kHubRadius, 0}, {kHubRadius, kLength}}));
    layer.toolRadius = kBallRadius;
    creator = misc::MakeAutoPointer<krToolPositionCreator>(layer);
  }

  std::shared_ptr<krToolPosition> MakePosition(double angle, double t) const {
    auto position = std::make_shared<krToolPosition>();
    position->SetT(t);
    position->SetAngleAroundPart(angle);
    creator->UpdateSphereCenter(*position, false, true, true);
    return position;
  }
  using Way = std::function<double(double)>;
  // Through all t of the list, at the angle that the way gives.
  std::shared_ptr<krCut> MakeCut(const Way& angle, const std::vector<double>& ts) const {
    auto cut = std::make_shared<krCut>();
    for (const double t : ts) cut->push_back(MakePosition(angle(t), t));
    cut->SetHeights();
    return cut;
  }
  // A left wall's slice runs to larger t unless its cuts run back.
  std::shared_ptr<krSlice> MakeSlice(const Way& angle, const std::vector<std::vector<double>>& cuts) const {
    auto slice = std::make_shared<krSlice>();
    for (const auto& ts : cuts) slice->push_back(MakeCut(angle, ts));
    const bool isRising = cuts.empty() || cuts[0].front() <= cuts[0].back();
    slice->SetType(isRising ? krSliceType::LeftToLeading : krSliceType::LeftToTrailing);
    slice->SetHeights();
    return slice;
  }

  misc::krAutoPointer<krToolPositionCreator> creator;
};

inline std::vector<std::vector<double>> GetTs(const krSlice& slice) {
  std::vector<std::vector<double>> ts;
  for (const auto& cut : slice) {
    ts.emplace_back();
    for (const auto& position : *cut) ts.back().push_back(position->GetT());
  }
  return ts;
}

}  // namespace RotConfSpace::test
