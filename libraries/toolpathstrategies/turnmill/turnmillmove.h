// One move of the tool as the turn-mill calculation plans it, in the coordinates of TurnMillSettings.
#pragma once

#include <cstdint>
#include <vector>

struct TurnMillMove {
  struct Point {
    double u = 0, v = 0, w = 0;
  };
  enum Type : uint32_t {
    FeedIntoCut = 0,
    RoughingCut = 1,
    LinkFromCut = 4,
    TransferOnSide = 5,  // to a cut on the same side
    LinkToCut = 6,
    FinishingCut = 7,
    TransferToOtherSide = 8,
    Revolution = 9,     // one turn on the spot
    StraightLink = 10,  // while the part stands still
  };

  Type type = RoughingCut;
  uint32_t side = 1;  // 1: the part turns forwards during the move, else backwards
  Point start, end;
  double topRadius = 0;    // above it the tool is free of material, also on the way to the move
  double startRadius = 0;  // above it it is free at the start, and on into a cut as far as links reach
};

using TurnMillMoves = std::vector<TurnMillMove>;
