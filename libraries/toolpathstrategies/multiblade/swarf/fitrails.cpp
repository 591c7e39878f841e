#include "toolpathstrategies/multiblade/swarf/fitrails.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "mathdef/krlinearspline.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/swarf/layflank.h"

namespace {

using Point = krSwarfFlank::Point;
using Curve = mathdef::krLinearSpline<double, Point>;

// What uneven steps and leads of the tool's upper end count against its misfit.
constexpr double kPace = 0.05, kSkew = 0.0005;

// The cheapest way through rows of costs, at most two places aside from row to row. What it costs to go aside
// grows with the square. Closed ways end where they begin.
std::vector<int> FindCheapestWay(const std::vector<std::vector<double>>& costs, double aside, bool isClosed) {
  constexpr int kMostAside = 2;
  const int rows = static_cast<int>(costs.size()), places = static_cast<int>(costs.front().size());
  // Half a round more at each end: there the way no longer depends on where it began.
  const int first = isClosed ? -rows / 2 : 0, count = isClosed ? 2 * rows : rows;
  std::vector<std::vector<int>> before(count, std::vector<int>(places));
  std::vector<double> sums(places), previous(places);
  for (int i = 0; i < count; ++i) {
    std::swap(sums, previous);
    for (int k = 0; k < places; ++k) {
      double least = 1e308;
      for (int j = std::max(0, k - kMostAside); j <= std::min(places - 1, k + kMostAside); ++j) {
        const double sum = previous[j] + aside * (j - k) * (j - k);
        if (sum >= least) continue;
        least = sum;
        before[i][k] = j;
      }
      sums[k] = least + costs[(first + i + rows) % rows][k];
    }
  }
  std::vector<int> way(rows);
  int place = static_cast<int>(std::ranges::min_element(sums) - sums.begin());
  for (int i = count - 1; i >= 0; --i) {
    if (first + i >= 0 && first + i < rows) way[first + i] = place;
    place = before[i][place];
  }
  return way;
}

// How far the blade bends away from a flank that lies beside it at both ends, squared. The way out at the
// lower end is known. Beside short tools only the flutes may count.
double MeasureMisfit(const krSwarfFlank& flank, const krRailPair& ends, const Point& lowerOut,
                     bool countsFlutes) {
  Point way = ends.upper - ends.lower;
  if (countsFlutes) way *= std::min(1.0, flank.GetTool().fluteLength / std::max(way.Length(), 1e-300));
  const auto getWayOut = [&](double share) { return flank.FindWayOut(ends.lower + way * share); };
  const Point upperOut = getWayOut(1);
  const double first = lowerOut.Length() - flank.GetRadius(0),
               last = upperOut.Length() - flank.GetRadius(way.Length());
  double misfit = 0;
  for (const double share : {0.25, 0.5, 0.75}) {
    // A small tool would also fit into a thick blade.
    const Point out = getWayOut(share);
    const double distance = std::copysign(out.Length(), out.Dot(lowerOut * (1 - share) + upperOut * share));
    const double gap =
        distance - flank.GetRadius(way.Length() * share) - (first * (1 - share) + last * share);
    misfit += gap * gap;
  }
  return misfit;
}

// As the tool stands beside the blade in the end, and what its flutes leave there, squared.
cc::krStaticPos LayTool(const krSwarfFlank& flank, krRailPair ends, double& rest) {
  cc::krStaticPos tool;
  tool.point = ends.lower;
  if (ends.lower == ends.upper) return tool;
  ends.lowerOut = flank.FindNearest(ends.lower).wayOut;
  ends.upperOut = flank.FindNearest(ends.upper).wayOut;
  tool.axis = (ends.upper - ends.lower).Normalized();
  const krSwarfShift shift = LayFlank(flank, tool, ends);
  ends.lower += ends.GetWayOut(0, tool.axis) * shift.lower;
  ends.upper += ends.GetWayOut(1, tool.axis) * shift.upper;
  const double length = cadcam::Distance(ends.lower, ends.upper);
  tool.point = ends.lower;
  tool.axis = (ends.upper - ends.lower) / length;
  for (const double share : {0.0, 0.5, 1.0}) {
    const double height = share * std::min(length, flank.GetTool().fluteLength);
    const double gap = flank.FindNearest(tool.point + tool.axis * height).distance - flank.GetRadius(height);
    rest += gap * gap;
  }
  return tool;
}

struct RailCurves {
  Curve lower, upper;  // by the same parameter, up to the length
  double length = 0, height = 0;
  bool isClosed;

  double Wrap(double place) const { return isClosed ? place - std::floor(place / length) * length : place; }
  Point GetLower(double place) const { return lower.Evaluate(Wrap(place)); }
  Point GetUpper(double place) const { return upper.Evaluate(Wrap(place)); }
};

// What it costs to lean along the blade at a place of the lower rail. To lean far is worth it only where the
// tool then lies clearly closer, so it counts as a gap.
class LeanCost {
 public:
  LeanCost() = default;
  LeanCost(const RailCurves& rails, const RotConfSpace::krBladeRulings& rulings, double place, double radius)
      : lower_(rails.GetLower(place)),
        line_(rulings.FindNearest(lower_).direction),
        way_(rails.GetLower(place + 2 * radius) - rails.GetLower(place - 2 * radius)),
        gap_(rails.height * kGap) {}

  double AddTo(double misfit, const Point& upper) const {
    // Steeply between the two: else a tool that gains a little with each degree goes all the way.
    constexpr double kFree = 26 * mathdef::kDegToRad, kFar = 31 * mathdef::kDegToRad;
    constexpr double kBeyond = 0.2;  // to lean still farther costs little more
    const double share = (MeasureLean(upper - lower_, line_, way_) - kFree) / (kFar - kFree);
    if (share <= 0) return misfit;
    const double gap = std::sqrt(misfit) + gap_ * std::min(share, 1 + (share - 1) * kBeyond);
    return gap * gap;
  }

 private:
  static constexpr double kGap = 0.004;  // of the blade's height, for a tool that leans far

  Point lower_, line_, way_;
  double gap_ = 0;
};

// How far ahead of the lower end the upper one runs on its rail.
struct Lead {
  double value = 0, least = -1e308, most = 1e308;
};

// The flank of a leaning blade is straight along a line that leans along the blade, often by 30 degrees and
// more: the best of all leads, at which the tool meets nothing else, and which follow each other gently.
std::vector<Lead> FindLeads(const krSwarfFlank& flank, const RailCurves& rails,
                            const RotConfSpace::krBladeRulings& rulings, const krBullNoseDropper& floor,
                            const krBlockedTest& isToolBlocked, bool keepsHolderOff, double grid, int count) {
  constexpr double kMostLead = 1.5;  // of the height
  constexpr int kMostRounds = 100;
  const int zero = static_cast<int>(kMostLead * rails.height / grid), places = 2 * zero + 1;
  const int rows = std::max(2, static_cast<int>(std::ceil(rails.length / grid)));
  const double step = rails.length / (rails.isClosed ? rows : rows - 1);
  std::vector<std::vector<double>> costs(rows, std::vector<double>(places, 1e9));
  std::vector<LeanCost> leanCosts(rows);
  misc::krParallelFor({}, 0, rows, [&](int32_t i) {
    leanCosts[i] = {rails, rulings, i * step, flank.GetTool().radius};
    const Point lower = rails.lower.Evaluate(i * step), out = flank.FindWayOut(lower);
    for (int k = 0; k < places; ++k) {
      const double lead = (k - zero) * grid, end = i * step + lead;
      if (!rails.isClosed && (end < 0 || end > rails.length)) continue;
      const Point upper = rails.GetUpper(end);
      costs[i][k] = leanCosts[i].AddTo(MeasureMisfit(flank, {lower, upper}, out, keepsHolderOff), upper) +
                    kSkew * lead * lead;
    }
  });

  // Leaning out of the way of something isn't worth more than this misfit: beside a bulging edge nothing but
  // lying across it would help.
  const double blocked = flank.GetTool().radius * flank.GetTool().radius;
  enum class State : char { Unknown, Free, Blocked };
  std::vector<std::vector<State>> states(rows, std::vector<State>(places));
  const auto isBlocked = [&](int row, int place) {
    State& state = states[row][place];
    if (state == State::Unknown) {
      const double lead = (place - zero) * grid;
      const krRailPair ends{rails.lower.Evaluate(row * step), rails.GetUpper(row * step + lead)};
      cc::krStaticPos tool;
      if (keepsHolderOff) {
        double rest = 0;
        tool = LayTool(flank, ends, rest);
        costs[row][place] =
            std::max(costs[row][place], leanCosts[row].AddTo(rest, ends.upper) + kSkew * lead * lead);
      } else {
        tool.point = ends.lower;
        if (ends.upper != ends.lower) tool.axis = (ends.upper - ends.lower).Normalized();
      }
      // A tip that went on down to the hub would stick in any wide fillet.
      double lift = 0;
      const bool stands = flank.Drop(floor, ends, tool, lift);
      state = !stands || isToolBlocked(tool) ? State::Blocked : State::Free;
      if (state == State::Blocked) costs[row][place] += blocked;
    }
    return state == State::Blocked;
  };
  // Only what lies on the way needs a test.
  const double fineSteps = step / (rails.length / count);
  const double aside = kPace * grid * grid / (fineSteps * fineSteps);
  std::vector<int> way;
  bool isNew = true;
  for (int round = 0; round < kMostRounds && isNew; ++round) {
    way = FindCheapestWay(costs, aside, rails.isClosed);
    std::vector<char> areNew(rows);
    misc::krParallelFor({}, 0, rows, [&](int32_t i) {
      areNew[i] = states[i][way[i]] == State::Unknown && (isBlocked(i, way[i]) || keepsHolderOff);
    });
    isNew = std::ranges::count(areNew, 1) > 0;
  }

  std::vector<Lead> found(rows), leads(count + 1);
  misc::krParallelFor({}, 0, rows, [&](int32_t i) {
    Lead& lead = found[i];
    lead.value = (way[i] - zero) * grid;
    if (isBlocked(i, way[i])) return;
    if (way[i] > 0 && isBlocked(i, way[i] - 1)) lead.least = lead.value;
    if (way[i] + 1 < places && isBlocked(i, way[i] + 1)) lead.most = lead.value;
  });
  for (int i = 0; i <= count; ++i) {
    const double row = rails.length * i / count / step;
    const int before = std::min(static_cast<int>(row), rows - 1);
    const int after = rails.isClosed ? (before + 1) % rows : std::min(before + 1, rows - 1);
    const Lead &a = found[before], &b = found[after];
    const double value = std::lerp(a.value, b.value, row - before);
    leads[i] = {value, std::min(value, std::max(a.least, b.least)),
                std::max(value, std::min(a.most, b.most))};
  }
  return leads;
}

}  // namespace

double MeasureLean(const Point& axis, const Point& line, const Point& way) {
  const Point out = way.Cross(line), up = out.Cross(way),
              along = way * out.Length();  // as long as each other
  const auto getAngle = [&](const Point& p) { return std::atan2(p.Dot(along), p.Dot(up)); };
  const double lean = getAngle(axis), usual = getAngle(line);
  return std::max({0.0, lean - std::max(usual, 0.0), std::min(usual, 0.0) - lean});
}

// Each place draws the upper end to where the misfit's parabola has its lowest point, and the neighbours keep
// pace with each other. Where the blade is flat, both ends do.
std::vector<krRailPair> FitRails(const krSwarfFlank& flank, const std::vector<krRailPair>& rails,
                                 const krBullNoseDropper& floor, krSwarfLean lean,
                                 const krBlockedTest& isBlocked,
                                 const RotConfSpace::krBladeRulings& rulings) {
  RailCurves curves;
  for (size_t i = 0; i < rails.size(); ++i) {
    if (i > 0) {
      curves.length += std::max(cadcam::Distance(rails[i - 1].lower, rails[i].lower),
                                cadcam::Distance(rails[i - 1].upper, rails[i].upper));
    }
    curves.height = std::max(curves.height, cadcam::Distance(rails[i].lower, rails[i].upper));
    curves.lower.Insert(curves.length, rails[i].lower);
    curves.upper.Insert(curves.length, rails[i].upper);
  }
  const double radius = flank.GetTool().radius;
  curves.isClosed = cadcam::Distance(rails.front().lower, rails.back().lower) < radius &&
                    cadcam::Distance(rails.front().upper, rails.back().upper) < radius;
  const int count = 1 + static_cast<int>(2 * curves.length / radius);
  const double step = curves.length / count;

  constexpr int kSweeps = 200;
  std::vector<Lead> leads(count + 1);
  const bool keepsHolderOff = lean == krSwarfLean::OffHolder;
  double reach = 2 * radius;
  if (MayLeanFar(lean)) {
    reach = std::max(curves.height / 16, step);
    leads = FindLeads(flank, curves, rulings, floor, isBlocked, keepsHolderOff, reach, count);
  }
  struct Pull {
    double strength = 0, lead = 0;
  };
  std::vector<Pull> pulls(count + 1);
  // Beside low ends of the blade many directions fit, and each millimetre lays the tool down farther.
  std::vector<double> skews(count + 1, kSkew);
  for (int i = 0; i <= count && lean == krSwarfLean::AsBlade; ++i) {
    const double height = cadcam::Distance(curves.lower.Evaluate(i * step), curves.upper.Evaluate(i * step));
    skews[i] *= curves.height / std::max(height, curves.height / 16);
  }
  std::vector<LeanCost> leanCosts(count + 1);
  misc::krParallelFor({}, 0, count + 1,
                      [&](int32_t i) { leanCosts[i] = {curves, rulings, i * step, radius}; });
  for (; reach > radius / 50; reach /= 2) {
    misc::krParallelFor({}, 0, count + 1, [&](int32_t i) {
      const Point place = curves.lower.Evaluate(i * step), out = flank.FindWayOut(place);
      const auto measure = [&](double further) {
        const Point upper = curves.GetUpper(i * step + leads[i].value + further);
        return leanCosts[i].AddTo(MeasureMisfit(flank, {place, upper}, out, keepsHolderOff), upper);
      };
      const double behind = measure(-reach), here = measure(0), ahead = measure(reach);
      const double slope = (ahead - behind) / (2 * reach);
      const double bend = (ahead - 2 * here + behind) / (reach * reach);
      const double strength = std::max(bend, std::abs(slope) / reach);
      pulls[i] = {strength, strength > 0 ? leads[i].value - slope / strength : 0};
    });
    for (int sweep = 0; sweep < kSweeps; ++sweep) {
      for (int i = curves.isClosed ? 0 : 1; i < count; ++i) {
        const double neighbours = leads[i > 0 ? i - 1 : count - 1].value + leads[i + 1].value;
        leads[i].value = std::clamp((pulls[i].strength * pulls[i].lead + kPace * neighbours) /
                                        (pulls[i].strength + skews[i] + 2 * kPace),
                                    leads[i].least, leads[i].most);
        if (i == 0) leads[count].value = leads[0].value;
      }
    }
  }
  std::vector<krRailPair> fitted;
  for (int i = 0; i <= count; ++i) {
    const Point lower = curves.lower.Evaluate(i * step), upper = curves.GetUpper(i * step + leads[i].value);
    fitted.push_back({lower, upper, static_cast<double>(i) / count, false, flank.FindNearest(lower).wayOut,
                      flank.FindNearest(upper).wayOut});
  }
  return fitted;
}
