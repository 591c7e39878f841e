/*
 * Restores the order of the slices at each t by pooling neighbours that are out of order and
 * spreading each pool closely round its mean angle. The row is expected in the order in which
 * angles should rise.
 */
#include "toolpathstrategies/multiblade/roughing/krroughingcutcorrector.h"

namespace RotConfSpace {

void krRoughingCutCorrector::SetAngle(krToolPosition& position, double angle) const {
  position.SetAngleAroundPart(angle);
  position.SetReservoir({});
  creator_->UpdateSphereCenter(position);
}

// Positions that aren't in order join into groups, until the groups' middles are.
void krRoughingCutCorrector::ProcessRow(double t, Row& row) {
  constexpr double kGap = 2e-12;
  struct Group {
    std::vector<krToolPosition*> positions;
    double middle;
  };
  std::vector<Group> groups;
  for (const krSliceIterator& entry : row) {
    if (!entry.IsAt(t)) continue;
    krToolPosition& position = entry.GetPosition();
    groups.push_back({{&position}, position.GetAngleAroundPart()});
    // Equal angles join too. Angles 1, 3, 2 leave 1 alone and join 3 and 2 at 2.5. The loop goes
    // on backwards, as a lowered middle can now collide with the group before.
    while (groups.size() > 1 && groups.back().middle <= groups[groups.size() - 2].middle) {
      const Group last = std::move(groups.back());
      groups.pop_back();
      Group& group = groups.back();
      const auto size = static_cast<double>(group.positions.size());
      const auto lastSize = static_cast<double>(last.positions.size());
      // Weighted by size, so the middle remains the mean of all its positions.
      group.middle = (group.middle * size + last.middle * lastSize) / (size + lastSize);
      group.positions.insert(group.positions.end(), last.positions.begin(), last.positions.end());
    }
  }
  for (const Group& group : groups) {
    if (group.positions.size() == 1) continue;
    // Two positions at 2.5 end up 1e-12 below and above it, so they stay distinct and in order.
    double angle = group.middle - kGap * static_cast<double>(group.positions.size() - 1) / 2;
    for (krToolPosition* position : group.positions) {
      SetAngle(*position, angle);
      angle += kGap;
    }
  }
}

}  // namespace RotConfSpace
