/*
 * Samples the sides of a blade at fixed places and measures how much material a pass leaves there.
 * The constructor finds the places once, in columns from the lower to the upper rail; measuring
 * doesn't change them, so several passes can be compared on equal terms. Measure fills up the pass
 * with positions between its own, takes the smallest gap to the flank at each place, and sums the
 * gaps up as a mean square root, a near maximum and the worst place.
 */
#include "toolpathstrategies/multiblade/swarf/krswarfrest.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "mathdef/krangles.h"
#include "mathdef/longestrun.h"
#include "misc/threads/krparallelfor.h"

krSwarfRest::krSwarfRest(const krSwarfFlank& flank, const std::vector<krRailPair>& rails)
    : tool_(flank.GetTool()), stock_(flank.GetStock()) {
  constexpr int kMostColumns = 100, kWithFlutes = 8;
  // Keeps at most 100 columns: 250 pairs give a step of 3 and 84 columns.
  const size_t step = 1 + rails.size() / kMostColumns;
  std::vector<std::vector<Place>> columns((rails.size() + step - 1) / step);
  misc::krParallelForEach({}, columns, [&](auto& column, size_t i) {
    const krRailPair& ends = rails[i * step];
    const double height = cadcam::Distance(ends.lower, ends.upper);
    if (height == 0) return;
    const Point axis = (ends.upper - ends.lower) / height;
    const double flutes = std::min(height, tool_.fluteLength);
    constexpr double kEdge = 10 * mathdef::kDegToRad;  // turns by more from one column to the next
    // Round the blade the last pair is the first one.
    const size_t round = rails.size() - 1;
    // A smaller cosine means a larger angle, as long as the ways out have unit length. Indices
    // wrap by one less than the number of pairs, so there must be at least two.
    const auto turnsTo = [&](size_t other) {
      return ends.upperOut.Dot(rails[other % round].upperOut) < std::cos(kEdge);
    };
    // Where the way turns on one side alone, the blade's side ends.
    const bool isOnEdge = turnsTo((i + 1) * step) && turnsTo(i * step + round - step);
    // Eight places per flute length, but at most 64: a height of 40 with flutes of 10 gives 32.
    const int count = static_cast<int>(std::ceil(kWithFlutes * height / std::max(flutes, height / 8)));
    for (int k = 0; k < count; ++k) {
      const double share = (k + 0.5) / count;
      const Point place = ends.lower + (ends.upper - ends.lower) * share;
      const Point out = ends.GetWayOut(share, axis);
      // The straight line between the rails may lie inside or outside a curved blade, so the
      // search starts well outside and ends as far inside. Where it meets nothing, no place is
      // added.
      const double far = tool_.radius + height / 8;
      if (const auto surface = flank.FindFromOutside(place, out, far, -far))
        column.push_back({place + out * *surface, out, isOnEdge});
    }
  });
  // Joined in order after the parallel part, as FindWorst looks for runs of neighbours.
  for (const auto& column : columns) places_.insert(places_.end(), column.begin(), column.end());
}

namespace {

// At which the ways between positions are as good as straight.
std::vector<cc::krStaticPos> MakeDense(const krSwarfPass& pass, const krSwarfTool& tool) {
  std::vector<cc::krStaticPos> dense;
  // A turn counts by how far it moves the tool at this height. The cap keeps the count finite for
  // flutes of 1e308. With radius 4 and flutes of 50, a move of 2 and a turn of 0.01 make 2.5, so 5
  // steps of 0.5.
  const double step = tool.radius / 8, height = std::min(tool.fluteLength, 20 * tool.radius);
  for (const auto& piece : pass.pieces) {
    // Each piece starts anew, so nothing is filled in across the gap between two pieces. A piece
    // must not be empty.
    cc::krStaticPos last = piece.front();
    dense.push_back(last);
    for (const cc::krStaticPos& position : piece) {
      const auto move = position.point - last.point, turn = position.axis - last.axis;
      const int count = static_cast<int>(std::ceil((move.Length() + turn.Length() * height) / step));
      for (int i = 1; i <= count; ++i) {
        const double share = i / static_cast<double>(count);
        dense.push_back({last.point + move * share, last.axis + turn * share, position.reference});
      }
      last = position;
    }
  }
  return dense;
}

}  // namespace

std::optional<krSwarfRest::Point> krSwarfRest::FindWorst(const std::vector<double>& rests) const {
  constexpr double kAsMuch = 0.99;
  double most = 0;
  for (const double rest : rests) most = std::max(most, rest);
  // Marks all that come within one per cent of the most, so that the middle of a patch is found
  // and not a chance peak. Places not asked are negative and stay unmarked, even if the most is 0.
  std::vector<char> areWorst;
  for (const double rest : rests) areWorst.push_back(rest >= kAsMuch * most);
  const auto middle = mathdef::FindMiddleOfLongestRun(areWorst);
  return middle ? std::optional(places_[*middle].point) : std::nullopt;
}

krSwarfRest::Amount krSwarfRest::Measure(const krSwarfPass& pass) const {
  const std::vector<cc::krStaticPos> positions = MakeDense(pass, tool_);
  // Without positions nothing is cut, which counts as a tool radius left everywhere.
  if (positions.empty())
    return {tool_.radius, tool_.radius, FindWorst(std::vector<double>(places_.size(), tool_.radius))};
  constexpr double kNotAsked = -1;
  // Square to the flank.
  const double cosine = std::cos(tool_.taperAngle), sine = std::sin(tool_.taperAngle);
  std::vector<double> rests(places_.size());
  misc::krParallelForEach({}, places_, [&](const auto& asked, size_t i) {
    double rest = tool_.radius, nearest = 1e308, height = 0;
    for (const cc::krStaticPos& position : positions) {
      const Point way = asked.point - position.point;
      // Below the ball's centre the distance is taken from that centre, above it square to the
      // axis.
      const double up = way.Dot(position.axis), beside = std::max(up, tool_.centerHeight);
      const Point fromAxis = way - position.axis * beside;
      if (fromAxis.Dot(asked.out) > 0) continue;  // on the other side of a thin blade
      const double distance = fromAxis.SquaredLength();
      // Comes before the check of the flute length, so that a place nearest to the shank is known
      // as such and left out below.
      if (distance < nearest) nearest = distance, height = up;
      if (up > tool_.fluteLength) continue;
      const double gap = up > tool_.centerHeight
                             ? std::sqrt(distance) * cosine - (up - tool_.centerHeight) * sine
                             : std::sqrt(distance);
      // With no taper, radius 5, stock 0.2 and a distance of 5.5, 0.3 stays.
      rest = std::min(rest, gap - tool_.radius - stock_);
    }
    const bool isBesideFlutes = height >= tool_.centerHeight && height <= tool_.fluteLength;
    rests[i] = isBesideFlutes ? std::max(rest, 0.0) : kNotAsked;
  });
  std::vector<double> onSides;
  for (size_t i = 0; i < rests.size(); ++i)
    if (!places_[i].isOnEdge && rests[i] != kNotAsked) onSides.push_back(rests[i]);
  // Must come before the erasure, while the indices still match places_.
  const std::optional<Point> place = FindWorst(rests);
  std::erase(rests, kNotAsked);
  if (rests.empty()) return {};
  Amount amount{
      .rms = std::sqrt(std::inner_product(rests.begin(), rests.end(), rests.begin(), 0.0) / rests.size()),
      .place = place};
  if (onSides.empty()) onSides = rests;  // of a round post
  // Leaves out the top half per cent: of 1000 values it takes index 995 and ignores the four
  // above. Up to 200 values it is the largest.
  const auto most = onSides.begin() + onSides.size() * 199 / 200;
  std::nth_element(onSides.begin(), most, onSides.end());
  amount.most = *most;
  return amount;
}
