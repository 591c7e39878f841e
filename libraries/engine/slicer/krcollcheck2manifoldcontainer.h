// Several checks as one: the tool collides where any of them says so.
#pragma once

#include "engine/slicer/krcollcheck2manifold.h"
#include "misc/krautopointer.h"

namespace RotConfSpace {

// A witness is that of one check, with the check's number in its lowest three bits.
class KR_EXPORT krCollCheck2ManifoldContainer : public krCollCheck2Manifold {
 public:
  using Checks = std::vector<misc::krAutoPointer<krCollCheck2Manifold>>;

  // More than eight raise.
  explicit krCollCheck2ManifoldContainer(Checks checks);

  bool Check(double u, double v) override;
  bool CheckAndStoreWitness(double u, double v) override;
  bool CheckWitness(double u, double v) override;

  // Numbers of checks that aren't there are left out; a witness with any of its highest three bits set
  // raises.
  void SetWitness(uint64_t witness) override { SetWitnesses({witness}); }
  void SetWitnesses(const std::vector<uint64_t>& witnesses) override;
  void GetWitnesses(std::vector<uint64_t>& witnesses) const override;
  uint64_t GetWitness() const override;

  misc::krstring GetKey() const override;

 private:
  Checks checks_;
};

}  // namespace RotConfSpace
