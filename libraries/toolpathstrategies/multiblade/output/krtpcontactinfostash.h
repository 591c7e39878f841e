// Where the tool touches the part at the points of a calculation. Points and the moves made from them know
// their contact by its index.
#pragma once

#include <cstdint>
#include <vector>

#include "cadcam/toolpath/krtoolpath.h"
#include "engine/cuts/tpcuts.h"
#include "toolpathstrategies/multiblade/cuts/krtoolposition.h"

class krTPContactInfoStash {
 public:
  // Most hosts don't ask for contacts, and these take much memory: without them points only get their
  // indices.
  explicit krTPContactInfoStash(bool keepsContacts = true) : keepsContacts_(keepsContacts) {}
  // For a part of the calculation.
  krTPContactInfoStash MakePart() const { return krTPContactInfoStash(keepsContacts_); }

  // Of a point that was made from this position. Beyond the end of a blade the last contact holds.
  void RegisterContact(CIntersectionPoint& point, const RotConfSpace::krToolPosition& position,
                       bool startsContour);

  // Takes over those of a part, whose contours these are.
  void Append(const krTPContactInfoStash& part, const ContourList& contours);

  // Gives the moves of cuts their contact points and normals, also those that were put in between others.
  // Moves without contact stay as they are.
  void AttachContacts(cadcam::krToolPath& toolPath) const;

 private:
  using Point = cadcam::krTPoint3d<double>;
  struct Contact {
    Point point, normal;
  };

  void AttachContact(cadcam::kr5axMove& move) const;

  bool keepsContacts_;
  uint64_t count_ = 0;
  std::vector<Contact> contacts_;
  std::vector<uint64_t> contourStarts_;  // ascending
};
