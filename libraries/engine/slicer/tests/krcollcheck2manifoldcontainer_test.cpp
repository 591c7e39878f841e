/*
 * Checks that a container of collision checks answers for all of them and keeps their witnesses
 * apart. Simple walls stand in for real bodies, and their witnesses are open to the test, so it
 * can see what the container passes on. The steps build on each other: each one starts from the
 * witnesses that the last one left in the walls.
 */
#include "engine/slicer/krcollcheck2manifoldcontainer.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"

namespace RotConfSpace {
namespace {

// Collides beyond a place; its witness is the place.
struct Wall : krCollCheck2Manifold {
  explicit Wall(uint64_t wallPlace) : place(wallPlace) {}
  bool Check(double u, double) override { return u >= static_cast<double>(place); }
  bool CheckAndStoreWitness(double u, double v) override {
    // The result serves as the count: one witness on a collision, none otherwise, so a free place
    // also clears an old one.
    witnesses.assign(Check(u, v), place);
    return Check(u, v);
  }
  bool CheckWitness(double u, double v) override { return !witnesses.empty() && Check(u, v); }
  void SetWitness(uint64_t witness) override { witnesses = {witness}; }
  void SetWitnesses(const std::vector<uint64_t>& others) override { witnesses = others; }
  void GetWitnesses(std::vector<uint64_t>& others) const override { others = witnesses; }
  uint64_t GetWitness() const override { return witnesses.empty() ? NoWitness : witnesses[0]; }
  misc::krstring GetKey() const override { return misc::ToString(place); }
  uint64_t place;
  std::vector<uint64_t> witnesses;
};

TEST(krCollCheck2ManifoldContainer, AsksAllAndKeepsTheirWitnesses) {
  const auto near = misc::MakeAutoPointer<Wall>(3), far = misc::MakeAutoPointer<Wall>(5);
  krCollCheck2ManifoldContainer both({far, near});
  EXPECT_FALSE(both.Check(2, 0));
  EXPECT_TRUE(both.Check(4, 0));
  // A plain check leaves no witness behind, even though it collided.
  EXPECT_EQ(both.GetWitness(), krCollCheck2Manifold::NoWitness);
  EXPECT_TRUE(both.CheckAndStoreWitness(6, 0));
  std::vector<uint64_t> witnesses;
  both.GetWitnesses(witnesses);
  // A witness is multiplied by 8 and the number of its check added. The far wall comes first in
  // the container, so 5 becomes 40, and 3 of the near one becomes 25.
  EXPECT_EQ(witnesses, (std::vector<uint64_t>{5 * 8, 3 * 8 + 1}));
  EXPECT_FALSE(both.CheckWitness(1, 0));
  EXPECT_EQ(far->witnesses.size(), 1);
  EXPECT_TRUE(both.CheckWitness(4, 0));
  EXPECT_TRUE(far->witnesses.empty());  // free by now
  // The last witness names check 5, which doesn't exist here, and reaches neither wall.
  both.SetWitnesses({7 * 8, 8 * 8 + 1, 9 * 8 + 5});
  EXPECT_EQ(far->witnesses, std::vector<uint64_t>{7});
  EXPECT_EQ(near->witnesses, std::vector<uint64_t>{8});
  EXPECT_THROW(both.SetWitness(uint64_t{1} << 61), misc::krException);
  // The order belongs to the key, as the numbers in the witnesses depend on it.
  EXPECT_NE(both.GetKey(), krCollCheck2ManifoldContainer({near, far}).GetKey());
  // Numbers below 8 tell eight checks apart; a ninth would mix with the next witness.
  EXPECT_THROW(krCollCheck2ManifoldContainer(krCollCheck2ManifoldContainer::Checks(9, near)),
               misc::krException);
}

}  // namespace
}  // namespace RotConfSpace
