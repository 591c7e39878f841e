/*
 * Numbers the contacts of calculated points and later hands them to the tool path's moves by that
 * number. RegisterContact gives each point a running index and, where contacts are kept, stores
 * one at that place; Append joins a part's numbering behind this one. AttachContacts walks the
 * path and reads the index back from each move's value, fractional between two points. Parts must
 * be appended before moves are made of their points, since only the points' indices are shifted.
 */
#include "toolpathstrategies/multiblade/output/krtpcontactinfostash.h"

#include <algorithm>
#include <cmath>
#include <utility>

void krTPContactInfoStash::RegisterContact(CIntersectionPoint& point,
                                           const RotConfSpace::krToolPosition& position, bool startsContour) {
  const uint64_t next = count_;
  if (startsContour) contourStarts_.push_back(next);
  if (position.IsExtended()) {
    // Ahead of a contour's first contact there is no last one, so the point takes the contact
    // still to come. With 7 counted, an extended start gets 7, an extended end 6.
    const bool isFirst = contourStarts_.empty() || contourStarts_.back() == next;
    point.contactIndex = static_cast<double>(isFirst ? next : next - 1);
    return;
  }
  // Counts without stored contacts too, so that indices are the same either way.
  ++count_;
  point.contactIndex = static_cast<double>(next);
  if (!keepsContacts_) return;
  Contact contact{position.GetSphereCenter(), position.GetHubDir()};
  if (position.referencePoint) {
    contact.point = *position.referencePoint;
    if (position.referenceNormal) {
      const Point way = position.GetSphereCenter() - contact.point;
      // Points from the contact to the ball's centre; of the reference normal only its presence
      // matters. Zero where both points coincide.
      contact.normal = way == Point() ? way : way.Normalized();
    }
  }
  contacts_.push_back(contact);
}

void krTPContactInfoStash::Append(const krTPContactInfoStash& part, const ContourList& contours) {
  // With 10 counted here, a part's contour start 4 becomes 14 and its point's index 3 becomes 13.
  const uint64_t first = std::exchange(count_, count_ + part.count_);
  contacts_.insert(contacts_.end(), part.contacts_.begin(), part.contacts_.end());
  for (const uint64_t start : part.contourStarts_) contourStarts_.push_back(first + start);
  for (const auto& contour : contours) {
    for (CIntersectionPoint& point : contour->points) {
      if (point.contactIndex != CIntersectionPoint::kNoContact)
        point.contactIndex += static_cast<double>(first);
    }
  }
}

void krTPContactInfoStash::AttachContact(cadcam::kr5axMove& move) const {
  double index = move.GetMoveValue();
  // Otherwise noise as in 7.0000000001 would put the move between 7 and 8, and it would get no
  // contact if 8 starts a contour.
  if (std::abs(index - std::round(index)) <= 1e-9) index = std::round(index);
  // Without stored contacts the upper limit is -1, so no move passes. The negated test turns away
  // NaN as well.
  if (!(index >= 0 && index <= static_cast<double>(contacts_.size()) - 1)) return;
  const auto above = static_cast<uint64_t>(std::ceil(index));
  const double share = static_cast<double>(above) - index;  // of the contact before
  Contact contact = contacts_[above];
  // Index 4.25 gives above 5 and share 0.75: three quarters of contact 4 and one of contact 5.
  if (share > 0) {
    // Between two contours there is nothing to touch.
    if (std::ranges::binary_search(contourStarts_, above)) return;
    const Contact& before = contacts_[above - 1];
    contact.point += (before.point - contact.point) * share;
    contact.normal += (before.normal - contact.normal) * share;
    if (contact.normal != Point()) contact.normal.Normalize();
  }
  move.SetContactPoint(contact.point);
  move.SetContactNormal(cadcam::kr5axMove::Vector(contact.normal));
}

void krTPContactInfoStash::AttachContacts(cadcam::krToolPath& toolPath) const {
  for (const auto& pass : toolPath.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        if (section->GetKind() == cadcam::krTPSectionKind::Link) continue;
        for (const auto& move : *section) {
          if (const auto own = dynamic_cast<cadcam::kr5axMove*>(move.Get())) AttachContact(*own);
        }
      }
    }
  }
}
