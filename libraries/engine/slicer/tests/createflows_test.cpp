/*
 * Checks how the free space round a cylinder is divided into flows, using bodies given by formulas
 * of u and v. Slice turns a formula into rays; CreateInterpolationFlows or CreateSliceFlows then
 * works on that same space, and the tests read its areas and flows back. Random discs are held
 * against rules that fit every layout, blades against numbers known beforehand. The maps and sets
 * in the tests hold pointers into the space, so it has to outlive them.
 */
#include "engine/slicer/createflows.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "engine/slicer/findareas.h"
#include "engine/slicer/krslicer.h"
#include "engine/slicer/tests/formulabody.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;

// Stops at the rays: areas and flows are left to the function under test.
krRotaryConfigurationSpace Slice(std::function<bool(double, double)> collides) {
  krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(), std::move(collides));
  // Discs reach from v = 0 to 30 at most (centres 5 to 25, radius up to 5) and blades from 5 to
  // 25. The margin of 2 on both sides thus leaves free rays below and above every body.
  params.vMin = -2;
  params.vMax = 32;
  krRotaryConfigurationSpace space;
  // CreateRays gets the list by reference, so it must exist before the call.
  space.rays = misc::krAutoPointer<std::list<krRay>>(new std::list<krRay>);
  krSlicer(params).CreateRays(*space.rays, {});
  return space;
}

// The seed alone fixes the layout, so a seed named by a failure brings the same discs back.
krRotaryConfigurationSpace SliceRandomDiscs(unsigned seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> share(0, 1);
  // One to nine discs, as the remainder is 0 to 8.
  std::vector<Disc> discs(1 + random() % 9);
  for (Disc& disc : discs) disc = {62.8 * share(random), 5 + 20 * share(random), 1 + 4 * share(random)};
  // Discs are laid out in lengths, not angles: on radius 10 an angle u is 10 * u along the
  // circumference, which closes after 20 * pi. A disc near the seam therefore collides on both
  // sides of it.
  return Slice([discs](double u, double v) { return GetDepth(discs, 10 * u, v, 20 * pi) > 0; });
}

// Areas of which none can be reached from another one upwards: at most so many, by a matching between areas
// and those above them.
size_t CountSideBySide(const krRotaryConfigurationSpace& space) {
  // Finds the areas anew from the rays, so that the expected number doesn't rest on the flows
  // being tested.
  std::list<krArea> areas;
  std::vector<krAreaPassage> passages;
  FindAreas(*space.rays, areas, passages);
  const size_t n = areas.size();
  std::vector<std::vector<char>> reaches(n, std::vector<char>(n));
  for (const auto& p : passages) reaches[p.lower][p.upper] = true;
  // Extends direct passages to whole chains: with 0 to 1 and 1 to 2, also 0 reaches 2. The area in
  // between, k, has to be the outermost loop, or longer chains could be missed.
  for (size_t k = 0; k < n; ++k)
    for (size_t i = 0; i < n; ++i)
      for (size_t j = 0; j < n; ++j) reaches[i][j] |= reaches[i][k] && reaches[k][j];
  // For each area the one below it that it is matched to, or -1.
  std::vector<int> partner(n, -1);
  std::vector<char> seen;
  // Finds an area above i that is still unmatched, or one whose partner can move to another.
  // Marking it as seen before the recursion keeps the search from running in circles.
  const std::function<bool(size_t)> match = [&](size_t i) {
    for (size_t j = 0; j < n; ++j) {
      if (!reaches[i][j] || seen[j]) continue;
      seen[j] = true;
      if (partner[j] >= 0 && !match(partner[j])) continue;
      partner[j] = static_cast<int>(i);
      return true;
    }
    return false;
  };
  size_t matched = 0;
  for (size_t i = 0; i < n; ++i) {
    // Each search may try all areas again; marks left from the last one would hide possible
    // matches.
    seen.assign(n, false);
    matched += match(i);
  }
  // Each match joins two areas into one chain, so n - matched chains cover everything, and by
  // Dilworth's theorem that is also the largest number side by side. If area 0 leads to 1 and 2,
  // only one of these can be matched to it: 3 - 1 = 2.
  return n - matched;
}

TEST(CreateFlows, RandomLayersAreCoveredByTheFewestFlows) {
  for (unsigned seed = 0; seed < 100; ++seed) {
    SCOPED_TRACE(seed);
    krRotaryConfigurationSpace space = SliceRandomDiscs(seed);
    CreateInterpolationFlows(space, seed % 2 == 0, false);
    EXPECT_EQ(space.GetFlows().size(), CountSideBySide(space));

    // Each free interval belongs to one area.
    std::map<const krPosition*, int> covered;
    // An interval is known by the position at its left, where a colliding interval ends.
    for (const krArea& area : *space.areas)
      for (const krFreeInterval& interval : GetFreeIntervals(area)) ++covered[interval.left];
    // Positions that open a colliding interval have free space on their left and so never start a
    // free one. Looking up a missing position gives 0, which shows up a closing one that no area
    // covers.
    for (const krRay& ray : *space.rays)
      for (const krPosition& position : ray.GetPositions())
        EXPECT_EQ(covered[&position], position.opens ? 0 : 1);

    // The flows of an area lie side by side and leave nothing out.
    std::map<const krArea*, std::map<int, const krSelectedArea*>> shares;
    for (const krFlow& flow : space.GetFlows()) {
      // Below any t, so that the first area passes. After it, each area must start above the end
      // of the one before.
      double end = -1e308;
      for (const auto& [t, selected] : flow.GetSelectedAreas()) {
        EXPECT_GT(t, end);
        end = selected.GetArea().GetEndT();
        // The insertion fails if two flows claim the same place in an area.
        EXPECT_TRUE(shares[&selected.GetArea()].emplace(selected.GetSplitIndex(), &selected).second);
      }
    }
    EXPECT_EQ(shares.size(), space.areas->size());
    for (const auto& [area, parts] : shares) {
      if (area->IsCompleteRay()) continue;
      for (const krFreeInterval& interval : GetFreeIntervals(*area)) {
        // Parts come in the order of their index, from left to right. Each must begin exactly
        // where the last one ended, from 0 to 1; even a tiny gap or overlap fails.
        double end = 0;
        for (const auto& [index, part] : parts) {
          EXPECT_EQ(part->GetSplitCount(), parts.size());
          EXPECT_EQ(part->GetSplitValueLeft(interval.GetV()), end);
          end = part->GetSplitValueRight(interval.GetV());
        }
        EXPECT_EQ(end, 1);
      }
    }
  }
}

// Follows the finishing links from flow to flow until they return to the start, and strings the
// walls passed into one loop. This goes up the right side of a colliding area, which is the left
// of the free one, and down the other side.
TEST(CreateFlows, LinksOfSliceFlowsLeadRoundEachCollidingArea) {
  for (unsigned seed = 0; seed < 100; ++seed) {
    SCOPED_TRACE(seed);
    krRotaryConfigurationSpace space = SliceRandomDiscs(seed);
    CreateSliceFlows(space);
    std::set<const krPosition*> passed;
    std::set<const krFlow*> done;
    for (const krFlow& start : space.GetFlows()) {
      if (done.count(&start)) continue;
      std::vector<const krPosition*> loop;
      const krFlow* flow = &start;
      do {
        // Also ends the walk if a link is missing or leads into a flow that was already visited;
        // otherwise it might never come back to the start.
        ASSERT_TRUE(flow && done.insert(flow).second);
        std::vector<const krPosition*> wall;
        for (const auto& [t, selected] : flow->GetSelectedAreas()) {
          const krArea& area = selected.GetArea();
          // The loop stops at the last ray without storing its position, hence the extra push
          // after it.
          const krPosition* p = flow->IsFinishingLeft() ? area.left : area.right;
          for (; p->ray != area.lastRay; p = p->above) wall.push_back(p);
          wall.push_back(p);
        }
        // Walls are gathered upwards, but one finished on the right is passed downwards.
        if (!flow->IsFinishingLeft()) std::reverse(wall.begin(), wall.end());
        loop.insert(loop.end(), wall.begin(), wall.end());
        flow = flow->IsFinishingLeft() ? flow->GetFinishingLinkUp() : flow->GetFinishingLinkDown();
      } while (flow != &start);
      // The loop runs against the order of the positions, so the previous one of each is the next
      // in the loop; the remainder joins the last to the first.
      for (size_t i = 0; i < loop.size(); ++i) {
        EXPECT_EQ(&loop[i]->GetPrevious(), loop[(i + 1) % loop.size()]);
        EXPECT_TRUE(passed.insert(loop[i]).second);
      }
    }
    // With no position passed twice, equal numbers mean that none was left out.
    size_t count = 0;
    for (const krRay& ray : *space.rays) count += ray.GetPositions().size();
    EXPECT_EQ(passed.size(), count);
  }
}

// Blades 0.1 thick from v = 5 to 25, and shorter ones between them up to 15, a little to the right of the
// middle.
bool MeetsBlade(double u, double v, int first, int last, bool hasSplitters) {
  for (int blade = first; blade < last; ++blade) {
    // Blades stand at fifths of a turn however many there are, so leaving some out opens a wider
    // gap.
    const double at = 2 * pi * blade / 5 + 0.1;
    // The remainder is the shortest way round, so a blade is also met from the far side of the
    // seam.
    if (v > 5 && v < 25 && std::abs(std::remainder(u - at, 2 * pi)) < 0.05) return true;
    if (hasSplitters && v > 5 && v < 15 && std::abs(std::remainder(u - at - 0.7, 2 * pi)) < 0.05) return true;
  }
  return false;
}

// Five blades and five splitters make ten channels. Above the splitters two flows share each of
// the five gaps, which gives the ten shares counted at the end.
TEST(CreateFlows, ChannelsBesideASplitterPartAtItsTip) {
  for (const bool splitsAtFraction : {false, true}) {
    krRotaryConfigurationSpace space = Slice([](double u, double v) { return MeetsBlade(u, v, 0, 5, true); });
    CreateInterpolationFlows(space, splitsAtFraction, true);
    EXPECT_EQ(space.GetFlows().size(), 10);
    int shared = 0;
    for (const krFlow& flow : space.GetFlows())
      for (const auto& [t, selected] : flow.GetSelectedAreas()) {
        if (selected.GetSplitCount() != 2 || selected.GetArea().GetEndT() < 20) continue;
        ++shared;
        const double width = 2 * pi / 5 - 0.1;
        // Both flows of a gap name the same border, one as its right side and one as its left. It
        // should lie over the splitter: 0.65 from the gap's left side, in a width of about 1.157,
        // is 0.562.
        const double border =
            selected.GetSplitIndex() == 0 ? selected.GetSplitValueRight(20) : selected.GetSplitValueLeft(20);
        EXPECT_NEAR(border, (0.7 - 0.05) / width, 0.01);
      }
    EXPECT_EQ(shared, 10);
  }
}

// Each blade begins a little later than the one before, and at v = 12 it gets thicker: in front of that
// stands a short bay.
TEST(CreateFlows, ChannelsStayWholeBesideUnevenBlades) {
  // Makes both irregularities small: the blades start at most 0.04 apart, less than a tenth of the
  // radius, and the bay is 0.5 long, less than the radius.
  constexpr double kToolRadius = 1;
  krRotaryConfigurationSpace space = Slice([](double u, double v) {
    for (int blade = 0; blade < 5; ++blade) {
      const double beside = std::remainder(u - 2 * pi * blade / 5 - 0.1, 2 * pi);
      // From v = 12 to 12.5 only the strip beyond 0.1 is added. So 0.05 to 0.1 stays free there,
      // open from below and closed at 12.5.
      const bool isThick = v > 12.5 || (v > 12 && beside > 0.1);
      if (v > 5 + 0.01 * blade && v < 25 && beside > -0.05 && beside < (isThick ? 0.15 : 0.05)) return true;
    }
    return false;
  });
  CreateInterpolationFlows(space, false, false, kToolRadius);
  int channels = 0, bays = 0;
  for (const krFlow& flow : space.GetFlows()) {
    double from = 1e308, to = -1e308;
    for (const auto& [t, selected] : flow.GetSelectedAreas()) {
      if (selected.GetArea().IsCompleteRay()) continue;
      EXPECT_EQ(selected.GetSplitCount(), 1);
      from = std::min(from, selected.GetArea().GetStartT());
      to = std::max(to, selected.GetArea().GetEndT());
    }
    // The limits leave room for the staggered starts, up to 5.04, and for the distance between
    // rays.
    channels += from < 5.1 && to > 24.9;
    bays += from > 11.9 && to < 12.6;
  }
  // The bays get flows of their own instead of splitting the channels beside them.
  EXPECT_EQ(channels, 5);
  EXPECT_EQ(bays, 5);
  EXPECT_EQ(space.GetFlows().size(), 10);
}

// Three blades on five places leave two gaps of one fifth and one of three fifths; only the wide
// one may go. With five blades all gaps are alike, and the only gap of a single blade has to stay.
TEST(CreateFlows, OnlyTheGapOfMissingBladesIsLeftOut) {
  const struct {
    int blades;
    bool leavesOut;
    size_t flows;
  } cases[] = {{3, false, 3}, {3, true, 2}, {5, true, 5}, {1, true, 1}};
  for (const auto& c : cases) {
    krRotaryConfigurationSpace space =
        Slice([&c](double u, double v) { return MeetsBlade(u, v, 0, c.blades, false); });
    CreateInterpolationFlows(space, true, c.leavesOut);
    EXPECT_EQ(space.GetFlows().size(), c.flows) << c.blades;
  }
}

}  // namespace
