/*
 * Checks FindCheapestWay on small lattices. The first test compares it with the least cost among
 * all combinations of choices, for which GetCost works out the price of a way independently; the
 * second one looks at how a large turn is divided. The random numbers have a fixed seed, so that
 * failures can be repeated.
 */
#include "toolpathstrategies/multiblade/tilting/cheapestway.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

namespace {

using namespace RotConfSpace;

constexpr double kLargestTurn = 0.6;
constexpr krTurnCosts kCosts{.weight = 2, .sharp = 0.1F};

// Depends on the order of the cells, so that swapped arguments show: at place 1, turning from 1 to
// 2 is forbidden, but from 2 to 1 allowed.
bool CanTurn(size_t place, uint16_t from, uint16_t to) {
  return (place + from + 2 * to) % 3 != 0;
}

// Infinite where the way leaves the choices, or where it turns too far or can't, and may not be left there.
double GetCost(const krDirectionLattice& lattice, const krDirectionChoices& choices,
               const std::vector<uint16_t>& way, const krTurnChecks& checks, double parting) {
  double sum = 0;
  for (size_t i = 0; i < way.size(); ++i) {
    const auto choice = std::ranges::find(choices[i], way[i], &krDirectionChoice::cell);
    if (choice == choices[i].end()) return std::numeric_limits<double>::infinity();
    sum += choice->cost;
    if (i == 0) continue;
    const double squared = (lattice.GetDirection(way[i]) - lattice.GetDirection(way[i - 1])).SquaredLength();
    // Squared chords up to the sharp limit of 0.1 cost only their weight: 0.05 costs 0.1. Beyond
    // it the price soars: 0.2 costs 2 * (0.2 + 10 * 11) = 220.4.
    const double excess = std::max(0.0, squared - kCosts.sharp);
    const double turn = kCosts.weight * (squared + 100 * excess * (1 + 10 * excess / kCosts.sharp));
    // The largest turn is an angle, so it is converted to a squared chord, about 0.35 for 0.6.
    // Check i - 1 belongs to the step from place i - 1 to i; an empty one forbids nothing.
    const bool canTurn =
        squared <= 2 - 2 * std::cos(kLargestTurn) && (!checks[i - 1] || checks[i - 1](way[i - 1], way[i]));
    sum += canTurn ? std::min(turn, parting) : parting;
  }
  return sum;
}

TEST(CheapestWay, IsFoundAmongAllWays) {
  const krDirectionLattice lattice(300, 0.2, kLargestTurn);
  std::mt19937 random(1);
  int found = 0, parted = 0;
  for (int round = 0; round < 300; ++round) {
    const bool isClosed = round % 3 == 0;
    krTurnCosts costs = kCosts;
    if (round % 5 < 2 && !isClosed) costs.parting = 8;
    krTurnChecks checks(4);
    if (round % 2 == 0) {
      // Place 2 keeps an empty check, so that both kinds occur together.
      for (const size_t place : {0, 1, 3}) checks[place] = std::bind_front(CanTurn, place);
    }
    krDirectionChoices choices(5);
    std::vector<uint16_t> near;
    lattice.VisitNear({1, 0, 0}, 0.5, [&](uint16_t cell, double) { near.push_back(cell); });
    for (auto& place : choices) {
      std::ranges::shuffle(near, random);
      for (size_t k = 0; k < 4; ++k)
        place.push_back({near[k], std::uniform_real_distribution<float>(0, 3)(random)});
    }
    if (isClosed) choices.back() = choices.front();

    double least = std::numeric_limits<double>::infinity();
    std::vector<uint16_t> way(choices.size());
    for (size_t combination = 0; combination < 1024; ++combination) {
      // Two bits for each of the five places give 4^5 = 1024 ways. Combination 27 takes choices 3,
      // 2, 1, 0 and 0.
      for (size_t i = 0; i < way.size(); ++i) way[i] = choices[i][combination >> (2 * i) & 3].cell;
      if (!isClosed || way.front() == way.back())
        least = std::min(least, GetCost(lattice, choices, way, checks, costs.parting));
    }
    const krDirectionWay cheapest = FindCheapestWay(lattice, choices, costs, isClosed, checks);
    way = cheapest.cells;
    parted += !cheapest.partings.empty();
    if (way.empty()) {
      // An open cut may go without a way only if no combination has a finite cost.
      EXPECT_TRUE(isClosed || std::isinf(least));
      continue;
    }
    ++found;
    ASSERT_EQ(way.size(), choices.size());
    if (isClosed) {
      // Short rounds depend on where they begin: the cheapest one may be missed.
      EXPECT_EQ(way.front(), way.back());
      EXPECT_LT(GetCost(lattice, choices, way, checks, costs.parting),
                std::numeric_limits<double>::infinity());
    } else {
      EXPECT_NEAR(GetCost(lattice, choices, way, checks, costs.parting), least, 1e-3 * least);
    }
  }
  // Keeps the test from passing without having compared anything. Partings are possible in 80 of
  // the 300 rounds.
  EXPECT_GT(found, 100);
  EXPECT_GT(parted, 10);
}

// The tool would stay on one side as long as it can.
TEST(CheapestWay, SharesOutSharpTurns) {
  constexpr double kTurn = 1.5;
  const krDirectionLattice lattice(3000, 0.07, kLargestTurn);
  const krToolPosition::Point start(1, 0, 0), end(std::cos(kTurn), std::sin(kTurn), 0);
  krDirectionChoices choices(5);
  for (size_t i = 0; i < choices.size(); ++i) {
    const bool isEnd = i == 0 || i + 1 == choices.size();
    lattice.VisitNear(i == 0 ? start : end, isEnd ? 0.07 : kTurn + 0.1, [&](uint16_t cell, double) {
      const double away = (lattice.GetDirection(cell) - start).SquaredLength();
      // The cost grows with the distance from the start, which tempts the way to stay there and
      // turn late.
      choices[i].push_back({cell, isEnd ? 0 : static_cast<float>(150 * away)});
    });
  }
  const std::vector<uint16_t> way = FindCheapestWay(lattice, choices, kCosts, false).cells;
  ASSERT_EQ(way.size(), choices.size());
  double sharpest = 0;
  for (size_t i = 1; i < way.size(); ++i) {
    const double cosine = lattice.GetDirection(way[i]).Dot(lattice.GetDirection(way[i - 1]));
    sharpest = std::max(sharpest, std::acos(cosine));
  }
  // Four even turns would be 0.375 each, and a quarter more is allowed for the lattice. By the
  // rule in GetCost such a turn costs about 38, but one of 0.6 almost 1300.
  EXPECT_LT(sharpest, 1.25 * kTurn / 4);
}

}  // namespace
