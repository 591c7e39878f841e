#include "toolpathstrategies/multiblade/tool/krbarrelrests.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/krnearesttree.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/tool/krbarrelcontacts.h"

namespace RotConfSpace {

std::vector<krBarrelContact> GetBarrelContacts(const krBlades& blades, double spacing) {
  std::vector<krBarrelContact> contacts;
  const auto add = [&](const krToolPosition& from, const krToolPosition& to) {
    if (from.IsExtended() || to.IsExtended() || !IsOnFlank(from) || !IsOnFlank(to)) return;
    const auto way = *to.referencePoint - *from.referencePoint;
    const int count = static_cast<int>(std::ceil(way.Length() / spacing));
    for (int i = 0; i < count; ++i)
      contacts.push_back({*from.referencePoint + way * ((i + 0.5) / count), way.Length() / count});
  };
  for (const auto& blade : blades) {
    for (const auto& slice : *blade) {
      if (slice->IsNonCutting()) continue;
      for (const auto& cut : *slice) {
        for (auto from = cut->begin(), to = from; from != cut->end() && ++to != cut->end(); from = to)
          add(**from, **to);
      }
    }
  }
  return contacts;
}

krFreeStretches krBarrelRests::AddCut(const std::vector<krToolStop>& stops, const krStaticPosCreator& tool,
                                      const krContactAndNormalFinder& blades) {
  krFreeStretches free =
      FindFreeStretches(stops, *tool.retractor, 2 * flank_.widestHeight, flank_.ballRadius);
  for (const auto& stretch : free.stretches) AddStands(stretch);
  for (const krToolStop& stop : free.touching)
    fittingWidth_ = std::min(fittingWidth_, FindFittingWidth(*stop.position, tool, blades));
  return free;
}

void krBarrelRests::AddStands(const std::vector<krToolStop>& stops) {
  const double step = flank_.ballRadius / 2;
  for (size_t i = 1; i < stops.size(); ++i) {
    const krToolStop &from = stops[i - 1], &to = stops[i];
    const auto start = from.position->GetSphereCenter(), way = to.position->GetSphereCenter() - start;
    const int steps = 1 + static_cast<int>(way.Length() / step);
    for (int k = i == 1 ? 0 : 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      stands_.push_back({start + way * share, from.tool.point + (to.tool.point - from.tool.point) * share,
                         (from.tool.axis + (to.tool.axis - from.tool.axis) * share).Normalized()});
    }
  }
}

double krBarrelRests::Find(double allowed, std::optional<krToolPosition::Point>* place) const {
  std::vector<cadcam::krNearestTree::Box> boxes;
  for (const Stand& stand : stands_) boxes.emplace_back(stand.center, stand.center);
  const cadcam::krNearestTree tree(boxes);
  // Farther up or down the flank than this, others leave as much.
  const double reach = 3 * flank_.ballRadius + std::sqrt(2 * flank_.profileRadius * flank_.ballRadius);
  std::vector<double> gaps(planned_.size());
  misc::krParallelForEach({}, planned_, [&](const krBarrelContact& contact, size_t i) {
    double least = flank_.ballRadius;
    tree.Visit(contact.point, reach * reach, [&](uint32_t number) {
      const Stand& stand = stands_[tree.GetOrder()[number]];
      least = std::min(least, flank_.GetGap(stand.tip, stand.axis, contact.point));
      return least <= allowed ? -1 : reach * reach;
    });
    gaps[i] = least;
  });
  std::vector<std::pair<double, krToolPosition::Point>> rests;
  double length = 0;
  for (size_t i = 0; i < gaps.size(); ++i) {
    if (gaps[i] <= allowed) continue;
    rests.emplace_back(gaps[i], planned_[i].point);
    length += planned_[i].length;
  }
  if (length <= 2 * flank_.ballRadius) return 0;
  const auto middle = rests.begin() + std::ssize(rests) / 2;
  std::ranges::nth_element(rests, middle);
  if (place) *place = middle->second;
  return middle->first;
}

}  // namespace RotConfSpace
