#include "toolpathstrategies/multiblade/swarf/krimpellerswarfing.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "mathdef/krlinearspline.h"
#include "misc/threads/krparallelfor.h"

namespace {

// What leans more than this away from a blade's side belongs to a fillet.
constexpr double kSteepest = 15 * mathdef::kDegToRad;

// What uneven steps and leads of the tool's upper end count against its misfit.
constexpr double kPace = 0.05, kSkew = 0.0005;

using Point = cc::krStaticPos::Point;
using Points = std::vector<Point>;
using Curve = mathdef::krLinearSpline<double, Point>;

std::map<int, const cadcam::krTMesh<double>*> NumberMeshes(const meshtools::krMeshes& meshes) {
  std::map<int, const cadcam::krTMesh<double>*> numbered;
  for (const auto& mesh : meshes) numbered.emplace(static_cast<int>(numbered.size()), mesh.Get());
  return numbered;
}

Curve MeasureCurve(Points::const_iterator first, Points::const_iterator last) {
  Curve curve;
  double length = 0;
  for (auto point = first; point != last; ++point) {
    if (point != first) length += cadcam::Distance(*std::prev(point), *point);
    curve.Insert(length, *point);
  }
  return curve;
}

// A point on the surface itself has only the surface's normal to leave it by.
Point GetWayOff(const Point& point, const distTool::krDistToolMeshPoint::Result& nearest) {
  return nearest.distance > 0 ? (point - nearest.closest) / nearest.distance : nearest.normal.Normalized();
}

// Where a rail that goes round the blade turns back.
Points::const_iterator FindFarthest(const Points& rail) {
  return std::max_element(rail.begin(), rail.end(), [&](const Point& a, const Point& b) {
    return cadcam::Distance(a, rail.front()) < cadcam::Distance(b, rail.front());
  });
}

using Rails = krImpellerSwarfing::Rails;

// Points that lie at the same part of the way along both rails, there and back.
std::vector<Rails> PairRails(const Points& lower, const Points& upper, double step) {
  std::vector<Rails> pairs;
  const auto lowerTurn = FindFarthest(lower), upperTurn = FindFarthest(upper);
  const auto add = [&](const Curve& a, const Curve& b) {
    const double lengthA = a.GetElements().back().parameter, lengthB = b.GetElements().back().parameter;
    const int count = static_cast<int>(std::ceil(std::max(lengthA, lengthB) / step));
    for (int i = pairs.empty() ? 0 : 1; i <= count; ++i)
      pairs.push_back({a.Evaluate(lengthA * i / count), b.Evaluate(lengthB * i / count)});
  };
  add(MeasureCurve(lower.begin(), lowerTurn + 1), MeasureCurve(upper.begin(), upperTurn + 1));
  if (lowerTurn + 1 != lower.end() && upperTurn + 1 != upper.end())
    add(MeasureCurve(lowerTurn, lower.end()), MeasureCurve(upperTurn, upper.end()));
  return pairs;
}

// Of the surface that the rail goes round, as a vector across it.
Point GetArea(const Points& rail) {
  Point area;
  for (size_t i = 1; i < rail.size(); ++i) area += (rail[i - 1] - rail.front()).Cross(rail[i] - rail.front());
  return area;
}

// Rails that go round the blade may do so either way.
bool RunOppositeWays(const Points& lower, const Points& upper) {
  const Point way = lower.back() - lower.front();
  if (FindFarthest(lower) + 1 == lower.end()) return way.Dot(upper.back() - upper.front()) < 0;
  return GetArea(lower).Dot(GetArea(upper)) < 0;
}

bool GoRoundBlade(const std::vector<Rails>& pairs) {
  constexpr double kSame = 1e-6;
  return cadcam::Distance(pairs.front().lower, pairs.back().lower) < kSame &&
         cadcam::Distance(pairs.front().upper, pairs.back().upper) < kSame;
}

// Unit vectors away from the blade, whichever way its surfaces face: outwards is where a rail that goes round
// the blade has its outside.
std::vector<Rails> FindWaysOut(const std::vector<Rails>& pairs) {
  std::vector<Rails> ways(pairs.size());
  Point middle;
  for (const Rails& pair : pairs) middle = middle + pair.lower / static_cast<double>(pairs.size());
  double outside = 0;
  const bool isClosed = GoRoundBlade(pairs);
  const size_t last = pairs.size() - 1;
  for (size_t i = 0; i <= last; ++i) {
    const Rails& before = pairs[i > 0 ? i - 1 : isClosed ? last - 1 : 0];
    const Rails& after = pairs[i < last ? i + 1 : isClosed ? 1 : last];
    const Point up = pairs[i].upper - pairs[i].lower;
    ways[i] = {(after.lower - before.lower).Cross(up), (after.upper - before.upper).Cross(up)};
    outside += (pairs[i].lower - middle).Dot(ways[i].lower);
  }
  const double sign = std::copysign(1.0, outside);
  for (Rails& way : ways) way = {way.lower.Normalized() * sign, way.upper.Normalized() * sign};
  return ways;
}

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

// Tools turn evenly.
krSwarfPathPoint GetBetween(const krSwarfPathPoint& from, const krSwarfPathPoint& to, double share) {
  const auto mix = [&](const auto& a, const auto& b) { return a * (1 - share) + b * share; };
  return {{mix(from.tool.point, to.tool.point), mathdef::TurnTowards(from.tool.axis, to.tool.axis, share),
           from.tool.reference},
          mix(from.reach, to.reach),
          mix(from.way, to.way)};
}

}  // namespace

krImpellerSwarfing::FlatTool::FlatTool(const meshtools::krMeshes& surfaces, const krSwarfTool& tool,
                                       const krSwarfParams& params, double height)
    : surfaces(nullptr, surfaces) {
  const double tolerance = params.GetCutTolerance();
  const auto add = [&](double depth, std::vector<cc::krCollPrimitive>& pieces) {
    const double offset = params.GetStockRemain() - depth, radius = tool.radius + offset;
    const double corner = std::max(tool.centerHeight + offset, tolerance / 4);
    pieces.emplace_back(cc::krCollPiece{.shape = cc::krCollTorus{radius - corner, corner}, .z = -offset});
    return cc::krCollPiece{.shape = cc::krCollCylinder{radius, height}, .z = corner - offset};
  };
  add(tolerance / 2, tip);
  const cc::krCollPiece flank = add(tolerance, whole);
  whole.emplace_back(flank);
}

krImpellerSwarfing::krImpellerSwarfing(const krSwarfTool& tool, const krSwarfParams& params,
                                       const meshtools::krMeshes& driveSurfaces, const Points& lowerRail,
                                       const Points& upperRail, const krBlockedTest& isBlocked)
    : tool_(tool), params_(params), surfaces_(NumberMeshes(driveSurfaces)), isBlocked_(isBlocked) {
  rails_ = FitRails(MoveBeside(lowerRail, upperRail));
  if (tool.taperAngle > 0 || tool.centerHeight >= tool.radius || params.GetCutTolerance() >= tool.radius)
    return;
  double height = 0;
  for (const Rails& rails : rails_) height = std::max(height, cadcam::Distance(rails.lower, rails.upper));
  flat_.emplace(driveSurfaces, tool, params, height + 2 * tool.radius);
}

// Of the flank, square to the blade, at a height above the tip.
double krImpellerSwarfing::GetRadius(double height) const {
  return tool_.radius + params_.GetStockRemain() + (height - tool_.centerHeight) * std::sin(tool_.taperAngle);
}

// Sideways until the flank touches there, from either side. What is far away stands elsewhere.
Point krImpellerSwarfing::MoveToTouch(const cc::krStaticPos& tool, double height) const {
  const Point point = tool.point + tool.axis * height;
  const auto nearest = surfaces_.FindClosest(point);
  const Point way = GetWayOff(point, nearest);
  const double gap = std::min(nearest.distance - GetRadius(height), tool_.radius / 4);
  return point - (way - tool.axis * way.Dot(tool.axis)) * gap;
}

// Whether the blade turns away under the tool instead of standing beside it, as in a fillet.
bool krImpellerSwarfing::IsBelow(const Point& wayOut, const Point& side) const {
  return wayOut.Dot(side) > std::sin(tool_.taperAngle + kSteepest);
}

// Moves the lower places up to where the blade's side begins above a fillet.
void krImpellerSwarfing::LeaveFillets(const std::vector<Rails>& rails, std::vector<Rails>& places) const {
  constexpr double kStep = 1.0 / 16, kExact = kStep / 16;
  const auto getPlace = [&](size_t i, double share) {
    return places[i].lower + (places[i].upper - places[i].lower) * share;
  };
  // Positive in a fillet. Round thin ends the places may lie on opposite sides of the blade, so it's the
  // rails that tell how it leans.
  const auto getSlope = [&](size_t i, double share) {
    const Point place = getPlace(i, share), side = (rails[i].upper - rails[i].lower).Normalized();
    return GetWayOff(place, surfaces_.FindClosest(place)).Dot(side) - std::sin(tool_.taperAngle + kSteepest);
  };
  std::vector<double> shares(places.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(places.size()), [&](int32_t i) {
    double share = 0.5, slope = -1, slopeAbove = -1;
    while (slope <= 0 && share > 0) {
      share -= kStep;
      slopeAbove = slope;
      slope = getSlope(i, share);
    }
    if (slope <= 0) return;
    double step = kStep;
    while (step > kExact) {
      step /= 2;
      const double between = getSlope(i, share + step);
      if (between > 0) share += step;
      (between > 0 ? slope : slopeAbove) = between;
    }
    share += step * slope / (slope - slopeAbove);
    shares[i] = share + kStep;  // the last degrees of a fillet are long
  });
  // Neighbours follow gently.
  const auto follow = [&](size_t from, size_t to) {
    const double way = cadcam::Distance(places[from].lower, places[to].lower);
    const double height = cadcam::Distance(places[to].lower, places[to].upper);
    shares[to] = std::max(shares[to], shares[from] - 0.25 * way / height);
  };
  for (size_t i = 1; i < places.size(); ++i) follow(i - 1, i);
  for (size_t i = places.size(); i-- > 1;) follow(i, i - 1);
  for (size_t i = 0; i < places.size(); ++i) places[i].lower = getPlace(i, shares[i]);
}

// Down to the hub, or to what turns away from the blade's side above it. The tool comes from beside the lower
// rail: within the blade nothing tells where its surface is. What lifted it off the hub before does so again:
// pushed aside a little, it would slide far down a steep fillet.
bool krImpellerSwarfing::Drop(const krBullNoseDropper& dropper, const Rails& rails, cc::krStaticPos& tool,
                              double& lift) const {
  if (!dropper.Drop(tool)) return false;
  const Point side = (rails.upper - rails.lower).Normalized();
  // How much higher the tool must stand, by the slope of what holds it.
  const auto getRise = [&](double height) {
    const Point center = tool.point + tool.axis * (tool_.centerHeight + height);
    const auto nearest = surfaces_.FindClosest(center);
    const double depth = GetRadius(tool_.centerHeight) - nearest.distance - params_.GetCutTolerance() / 4;
    const Point way = GetWayOff(center, nearest);
    return depth > 0 && IsBelow(way, side) ? depth / way.Dot(side) : 0;
  };
  const double step = tool_.radius / 8;
  double height = (rails.lower - tool.point).Dot(tool.axis) - tool_.centerHeight;
  // Far away the hub isn't below the blade.
  if (std::abs(height) > 2 * (cadcam::Distance(rails.lower, rails.upper) + tool_.radius)) return false;
  while (height > lift && getRise(height) == 0) height -= step;
  lift = std::max(lift, height);
  constexpr int kMostRises = 20;
  double rise = 1e308;
  for (int i = 0; i < kMostRises && rise > params_.GetCutTolerance() / 100; ++i) {
    rise = getRise(lift);
    lift += rise;
  }
  tool.point += tool.axis * lift;
  return true;
}

// Pairs the rails and leads them beside the blade, where the tool's axis goes.
std::vector<krImpellerSwarfing::Rails> krImpellerSwarfing::MoveBeside(const Points& lower,
                                                                      Points upper) const {
  if (RunOppositeWays(lower, upper)) std::reverse(upper.begin(), upper.end());
  const std::vector<Rails> rails = PairRails(lower, upper, tool_.radius / 10), ways = FindWaysOut(rails);
  std::vector<Rails> places = rails;
  for (size_t i = 0; i < rails.size(); ++i) {
    places[i].lower += ways[i].lower * GetRadius(0);
    places[i].upper += ways[i].upper * GetRadius(cadcam::Distance(rails[i].lower, rails[i].upper));
  }
  LeaveFillets(rails, places);
  for (Rails& place : places) {
    const auto nearest = surfaces_.FindClosest(place.lower);
    place.lower += GetWayOff(place.lower, nearest) * (GetRadius(0) - nearest.distance);
  }
  return places;
}

Point krImpellerSwarfing::FindWayOut(const Point& place) const {
  return place - surfaces_.FindClosest(place).closest;
}

// How far the blade bends away from a flank that lies beside it at both ends, squared. The way out at the
// lower end is known.
double krImpellerSwarfing::MeasureMisfit(const Rails& ends, const Point& lowerOut) const {
  const Point way = ends.upper - ends.lower;
  const auto getWayOut = [&](double share) { return FindWayOut(ends.lower + way * share); };
  const Point upperOut = getWayOut(1);
  const double first = lowerOut.Length() - GetRadius(0), last = upperOut.Length() - GetRadius(way.Length());
  double misfit = 0;
  for (const double share : {0.25, 0.5, 0.75}) {
    // A small tool would also fit into a thick blade.
    const Point out = getWayOut(share);
    const double distance = std::copysign(out.Length(), out.Dot(lowerOut * (1 - share) + upperOut * share));
    const double gap = distance - GetRadius(way.Length() * share) - (first * (1 - share) + last * share);
    misfit += gap * gap;
  }
  return misfit;
}

struct krImpellerSwarfing::RailCurves {
  Curve lower, upper;  // by the same parameter, up to the length
  double length = 0, height = 0;
  bool isClosed;

  Point GetUpper(double place) const {
    return upper.Evaluate(isClosed ? place - std::floor(place / length) * length : place);
  }
};

// How far ahead of the lower end the upper one runs on its rail.
struct krImpellerSwarfing::Lead {
  double value = 0, least = -1e308, most = 1e308;
};

// The flank of a leaning blade is straight along a line that leans along the blade, often by 30 degrees and
// more: the best of all leads, at which the tool meets nothing else, and which follow each other gently.
std::vector<krImpellerSwarfing::Lead> krImpellerSwarfing::FindLeads(const RailCurves& rails, double grid,
                                                                    int count) const {
  constexpr double kMostLead = 1.5;  // of the height
  constexpr double kBlocked = 1000;
  constexpr int kMostRounds = 100;
  const int zero = static_cast<int>(kMostLead * rails.height / grid), places = 2 * zero + 1;
  const int rows = std::max(2, static_cast<int>(std::ceil(rails.length / grid)));
  const double step = rails.length / (rails.isClosed ? rows : rows - 1);
  std::vector<std::vector<double>> costs(rows, std::vector<double>(places, 1e9));
  misc::krParallelFor({}, 0, rows, [&](int32_t i) {
    const Point lower = rails.lower.Evaluate(i * step), out = FindWayOut(lower);
    for (int k = 0; k < places; ++k) {
      const double lead = (k - zero) * grid, end = i * step + lead;
      if (rails.isClosed || (end >= 0 && end <= rails.length))
        costs[i][k] = MeasureMisfit({lower, rails.GetUpper(end)}, out) + kSkew * lead * lead;
    }
  });

  enum class State : char { Unknown, Free, Blocked };
  std::vector<std::vector<State>> states(rows, std::vector<State>(places));
  const auto isBlocked = [&](int row, int place) {
    State& state = states[row][place];
    if (state == State::Unknown) {
      cc::krStaticPos tool;
      tool.point = rails.lower.Evaluate(row * step);
      const Point way = rails.GetUpper(row * step + (place - zero) * grid) - tool.point;
      if (way != Point()) tool.axis = way.Normalized();
      state = isBlocked_(tool) ? State::Blocked : State::Free;
      if (state == State::Blocked) costs[row][place] += kBlocked;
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
      areNew[i] = states[i][way[i]] == State::Unknown && isBlocked(i, way[i]);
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

// A flank fits a twisted blade best a little askew, however the rails were paired. So the upper end runs
// ahead or behind along its rail: each place draws it to where the misfit's parabola has its lowest point,
// and the neighbours keep pace with each other. Where the blade is flat, both ends do.
std::vector<krImpellerSwarfing::Rails> krImpellerSwarfing::FitRails(const std::vector<Rails>& rails) const {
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
  curves.isClosed = cadcam::Distance(rails.front().lower, rails.back().lower) < tool_.radius &&
                    cadcam::Distance(rails.front().upper, rails.back().upper) < tool_.radius;
  const int count = 1 + static_cast<int>(2 * curves.length / tool_.radius);
  const double step = curves.length / count;

  constexpr int kSweeps = 200;
  std::vector<Lead> leads(count + 1);
  double reach = 2 * tool_.radius;
  if (isBlocked_) {
    reach = std::max(curves.height / 16, step);
    leads = FindLeads(curves, reach, count);
  }
  struct Pull {
    double strength = 0, lead = 0;
  };
  std::vector<Pull> pulls(count + 1);
  for (; reach > tool_.radius / 50; reach /= 2) {
    misc::krParallelFor({}, 0, count + 1, [&](int32_t i) {
      const Point place = curves.lower.Evaluate(i * step), out = FindWayOut(place);
      const auto measure = [&](double lead) {
        return MeasureMisfit({place, curves.GetUpper(i * step + leads[i].value + lead)}, out);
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
                                        (pulls[i].strength + kSkew + 2 * kPace),
                                    leads[i].least, leads[i].most);
        if (i == 0) leads[count].value = leads[0].value;
      }
    }
  }
  std::vector<Rails> fitted;
  for (int i = 0; i <= count; ++i)
    fitted.push_back({curves.lower.Evaluate(i * step), curves.GetUpper(i * step + leads[i].value),
                      static_cast<double>(i) / count});
  return fitted;
}

// A corner of the blade may touch as deep as its side, elsewhere on the tool: each peak is looked at closely.
krImpellerSwarfing::Gouge krImpellerSwarfing::FindDeepestGouge(const krSwarfPathPoint& position) const {
  const cc::krStaticPos& tool = position.tool;
  // The blade's top also touches a ball in the tool whose centre lies up to a radius above it.
  const double top = std::max(tool_.centerHeight, position.reach + tool_.radius);
  struct Sample : Gouge {
    double height = 0, contactHeight = 0;
  };
  const auto measure = [&](double height) -> Sample {
    const Point place = tool.point + tool.axis * height;
    const auto nearest = surfaces_.FindClosest(place);
    return {{GetRadius(height) - nearest.distance, place, GetWayOff(place, nearest)},
            height,
            std::clamp((nearest.closest - tool.point).Dot(tool.axis), tool_.centerHeight, top)};
  };
  // One sample lies where the blade ends: its corner is easily missed.
  constexpr int kMostSamples = 12;
  const double edge = std::clamp(position.reach, tool_.centerHeight, top);
  const double spacing = std::max(tool_.radius / 2, (edge - tool_.centerHeight) / kMostSamples);
  const int below = static_cast<int>(std::ceil((edge - tool_.centerHeight) / spacing));
  std::vector<double> heights;
  for (int i = 0; i < below; ++i) {
    heights.push_back(std::lerp(tool_.centerHeight, edge, i / double(below)));
    if (i > 0) continue;
    // A fillet that the tool stands in may end just above.
    for (double up = tool_.radius / 4; up < spacing && up <= tool_.radius; up *= 2)
      heights.push_back(tool_.centerHeight + up);
  }
  for (const double share : {0.0, 0.5, 1.0}) heights.push_back(std::lerp(edge, top, share));
  std::vector<Sample> samples;
  for (size_t i = 0; i < heights.size(); ++i) {
    const double height = heights[i];
    Sample sample = measure(height);
    // The side of the blade begins just above a fillet that is touched below.
    const double next = i + 1 < heights.size() ? heights[i + 1] : height;
    if (sample.way.Dot(tool.axis) > 0.1 && height < edge && next - height > spacing / 2) {
      for (const double share : {0.75, 0.5, 0.25})
        heights.insert(heights.begin() + i + 1, std::lerp(height, next, share));
    }
    // The flank cuts deepest where it lies beside what it touches.
    if (std::abs(sample.contactHeight - sample.height) > spacing / 4) {
      const Sample beside = measure(sample.contactHeight);
      if (beside.depth > sample.depth) sample = beside;
    }
    samples.push_back(sample);
  }
  Gouge deepest;
  for (size_t i = 0; i < samples.size(); ++i) {
    Sample peak = samples[i];
    const double before = samples[i == 0 ? 0 : i - 1].depth;
    const double after = samples[std::min(i + 1, samples.size() - 1)].depth;
    if (peak.depth < before || peak.depth < after) continue;
    // Along a straight side, which is touched beside the sample, there is nothing to find between samples.
    const double aside = peak.contactHeight - peak.height;
    const bool isSharp = std::max(2 * peak.depth - before - after, aside * aside / tool_.radius) >
                         params_.GetCutTolerance() / 4;
    for (double step = spacing / 2; isSharp && step > tool_.radius / 50; step /= 2) {
      for (const double height : {peak.height - step, peak.height + step}) {
        const Sample other = measure(std::clamp(height, tool_.centerHeight, top));
        if (other.depth > peak.depth) peak = other;
      }
    }
    if (peak.depth > deepest.depth) deepest = peak;
  }
  return deepest;
}

// The flank is laid against the blade at both ends. Then they are pushed out, each by its share, until it is
// free everywhere.
std::optional<krImpellerSwarfing::Place> krImpellerSwarfing::PlaceTool(
    const Rails& rails, const krBullNoseDropper& dropper) const {
  constexpr int kMostRounds = 30, kFits = 3;
  const double height = cadcam::Distance(rails.lower, rails.upper);
  Place place{rails, rails.lower, rails.upper, {}};
  place.position.way = rails.way;
  double lift = 0;
  for (int i = 0; i < kMostRounds; ++i) {
    const Point way = place.upper - place.lower;
    const double length = way.Length();
    if (!(way.Dot(rails.upper - rails.lower) > 0.5 * length * height)) return {};
    cc::krStaticPos& tool = place.position.tool;
    tool.axis = way / length;
    tool.point = place.lower - tool.axis * tool_.centerHeight;
    if (!Drop(dropper, rails, tool, lift)) return {};
    place.position.reach = (place.upper - tool.point).Dot(tool.axis);
    if (i < kFits) {
      // Beside low blades, too, the tool leans as they do.
      const double middle = ((rails.lower + rails.upper) / 2 - tool.point).Dot(tool.axis);
      place.lower = MoveToTouch(tool, std::min(tool_.centerHeight, middle));
      place.upper = MoveToTouch(tool, place.position.reach);
      if (rails.keepsDirection) {
        const Point center = (place.lower + place.upper) / 2;
        const Point half = tool.axis * ((place.upper - place.lower).Dot(tool.axis) / 2);
        place.lower = center - half;
        place.upper = center + half;
      }
      lift = 0;
      continue;
    }
    const Gouge gouge = FindDeepestGouge(place.position);
    if (gouge.depth <= params_.GetCutTolerance() / 2) return place;
    const double share = rails.keepsDirection
                             ? 0.5
                             : std::clamp((gouge.place - place.lower).Dot(tool.axis) / length, 0.0, 1.0);
    const Point push = gouge.way * (gouge.depth / (share * share + (1 - share) * (1 - share)));
    place.lower += push * (1 - share);
    place.upper += push * share;
  }
  return {};
}

// While the tool turns, it may cut deepest anywhere between.
bool krImpellerSwarfing::IsWayFree(const krSwarfPathPoint& from, const krSwarfPathPoint& to) const {
  constexpr int kFewestSteps = 4;
  constexpr double kBetweenSteps = 0.15;  // of the tolerance: that much deeper it may cut between the steps
  const auto getTop = [](const krSwarfPathPoint& position) {
    return position.tool.point + position.tool.axis * position.reach;
  };
  const double length =
      std::max(cadcam::Distance(from.tool.point, to.tool.point), cadcam::Distance(getTop(from), getTop(to)));
  const int steps = std::max(kFewestSteps, static_cast<int>(std::ceil(4 * length / tool_.radius)));
  for (int i = 1; i < steps; ++i) {
    const krSwarfPathPoint between = GetBetween(from, to, static_cast<double>(i) / steps);
    if (FindDeepestGouge(between).depth > (1 - kBetweenSteps) * params_.GetCutTolerance()) return false;
  }
  return true;
}

// Deepest in the middle of its way a tool cuts into the hub.
bool krImpellerSwarfing::StaysAboveHub(const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                                       const krBullNoseDropper& dropper) const {
  const krSwarfPathPoint middle = GetBetween(from, to, 0.5);
  cc::krStaticPos onHub = middle.tool;
  return dropper.Drop(onHub) &&
         (onHub.point - middle.tool.point).Dot(onHub.axis) <= params_.GetCutTolerance() / 2;
}

// Where the way from one place to the next cuts too deep, others come between them.
void krImpellerSwarfing::AddPlaces(const Place& from, const Place& to, const krBullNoseDropper& dropper,
                                   int depth, Section& section) const {
  constexpr int kMostHalvings = 8;
  const auto canGo = [&](const krSwarfPathPoint& start, const krSwarfPathPoint& end) {
    return IsWayFree(start, end) && StaysAboveHub(start, end, dropper);
  };
  bool isFree = canGo(from.position, to.position);
  if (!isFree && depth < kMostHalvings) {
    if (const auto between = PlaceTool(
            {(from.rails.lower + to.rails.lower) / 2, (from.rails.upper + to.rails.upper) / 2,
             (from.rails.way + to.rails.way) / 2, from.rails.keepsDirection || to.rails.keepsDirection},
            dropper)) {
      AddPlaces(from, *between, dropper, depth + 1, section);
      AddPlaces(*between, to, dropper, depth + 1, section);
      return;
    }
  }
  if (!isFree) {
    // Where a fillet suddenly holds the tool higher, it rises first or sinks last.
    const double rise = (to.position.tool.point - from.position.tool.point).Dot(to.position.tool.axis);
    krSwarfPathPoint above = rise > 0 ? from.position : to.position;
    above.tool.point += above.tool.axis * std::abs(rise);
    above.reach -= std::abs(rise);
    isFree = canGo(from.position, above) && canGo(above, to.position);
    if (isFree) section.push_back(above);
  }
  section.push_back(to.position);
  section.back().isAfterGap = !isFree;
}

// Beside the end of a twisted blade the tool gives way a little. The extension ends where that doesn't help.
krImpellerSwarfing::Section krImpellerSwarfing::Extend(const krSwarfPathPoint& end, const Point& way,
                                                       double length,
                                                       const krBullNoseDropper& dropper) const {
  const Point center = end.tool.point + end.tool.axis * tool_.centerHeight;
  const Rails beside{center, center + end.tool.axis * std::max(end.reach, tool_.radius)};
  const auto isPlaced = [&](krSwarfPathPoint& position) {
    constexpr int kMostRounds = 10;
    double lift = 0;
    for (int i = 0; i < kMostRounds && Drop(dropper, beside, position.tool, lift); ++i) {
      const Gouge gouge = FindDeepestGouge(position);
      if (gouge.depth <= params_.GetCutTolerance() / 2) return true;
      position.tool.point += gouge.way * gouge.depth;
    }
    return false;
  };
  Section extension;
  constexpr int kMostHalvings = 6;
  // Whether the tool gets there without cutting too deep.
  const auto addBetween = [&](const auto& self, const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                              int halvings) -> bool {
    if (IsWayFree(from, to)) return true;
    krSwarfPathPoint middle = GetBetween(from, to, 0.5);
    if (halvings == 0 || !isPlaced(middle) || !self(self, from, middle, halvings - 1)) return false;
    extension.push_back(middle);
    return self(self, middle, to, halvings - 1);
  };
  for (double done = 0; done < length;) {
    done = std::min(done + tool_.radius / 4, length);
    krSwarfPathPoint position = end;
    position.isAfterGap = false;
    position.tool.point += way * done;
    if (!isPlaced(position)) break;
    if (!addBetween(addBetween, extension.empty() ? end : extension.back(), position, kMostHalvings)) break;
    extension.push_back(position);
  }
  return extension;
}

void krImpellerSwarfing::AddExtensions(const krBullNoseDropper& dropper, Section& section) const {
  // Neighbours may be as near as the tolerance, and their direction says little then.
  const auto findWay = [&](const Point& end, const auto& begin, const auto& last) {
    const auto other = std::find_if(begin, last, [&](const krSwarfPathPoint& position) {
      return cadcam::Distance(position.tool.point, end) > 10 * params_.GetCutTolerance();
    });
    return other == last ? Point() : (end - other->tool.point).Normalized();
  };
  if (section.empty()) return;
  const krSwarfPathPoint start = section.front(), end = section.back();
  Point startWay = findWay(start.tool.point, section.begin(), section.end());
  const Point endWay = findWay(end.tool.point, section.rbegin(), section.rend());
  if (startWay == Point()) return;
  const Point place = start.tool.point + start.tool.axis * tool_.centerHeight;
  const Point away = FindWayOut(place);
  startWay =
      (startWay * std::cos(params_.GetExtendAngle()) + away.Normalized() * std::sin(params_.GetExtendAngle()))
          .Normalized();

  const Section atEnd = Extend(end, endWay, params_.GetExtendPolylineLengthAtEnd(), dropper);
  section.insert(section.end(), atEnd.begin(), atEnd.end());
  const Section atStart = Extend(start, startWay, params_.GetExtendPolylineLengthAtFront(), dropper);
  if (atStart.empty()) return;
  section.front().isAfterGap = false;
  section.insert(section.begin(), atStart.rbegin(), atStart.rend());
  section.front().isAfterGap = true;
}

// So far the tool stood where a ball in its flank fits. Along its axis a flat tip gets down farther, while
// the flank stays against the blade.
krImpellerSwarfing::Section krImpellerSwarfing::SlideDown(const krBullNoseDropper& dropper,
                                                          const Section& section) const {
  const auto slide = [&](krSwarfPathPoint position) {
    cc::krStaticPos onHub = position.tool;
    if (!dropper.Drop(onHub)) return position;
    const double room = (position.tool.point - onHub.point).Dot(onHub.axis);
    if (room < params_.GetCutTolerance()) return position;
    const double way =
        room * cc::GetCollisionFreeFraction(flat_->surfaces, flat_->tip, {position.tool, onHub});
    position.tool.point -= onHub.axis * way;
    position.reach += way;
    return position;
  };
  const auto isFree = [&](const krSwarfPathPoint& from, const krSwarfPathPoint& to) {
    return !cc::CheckMove(flat_->surfaces, flat_->whole, {from.tool, to.tool}) &&
           StaysAboveHub(from, to, dropper);
  };
  Section low(section.size()), result;
  misc::krParallelFor({}, 0, static_cast<int32_t>(section.size()),
                      [&](int32_t i) { low[i] = slide(section[i]); });
  // Where the tool would cut between two low places, others come between them. If these don't help, it goes
  // there as before.
  constexpr int kMostHalvings = 4;
  const auto addWay = [&](const auto& self, const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                          const krSwarfPathPoint& lowFrom, const krSwarfPathPoint& lowTo,
                          int halvings) -> void {
    const bool isLower = lowFrom.reach > from.reach || lowTo.reach > to.reach;
    if (isLower && !isFree(lowFrom, lowTo)) {
      if (halvings > 0) {
        const krSwarfPathPoint middle = GetBetween(from, to, 0.5), lowMiddle = slide(middle);
        self(self, from, middle, lowFrom, lowMiddle, halvings - 1);
        self(self, middle, to, lowMiddle, lowTo, halvings - 1);
        return;
      }
      result.push_back(GetBetween(from, to, 0));
      result.push_back(to);
    }
    result.push_back(lowTo);
  };
  for (size_t i = 0; i < section.size(); ++i) {
    if (i > 0 && !section[i].isAfterGap) {
      addWay(addWay, section[i - 1], section[i], low[i - 1], low[i], kMostHalvings);
    } else if (i + 1 == section.size() || !section[i + 1].isAfterGap) {  // else the place stands alone
      low[i].isAfterGap = result.empty() || !isFree(result.back(), low[i]);
      result.push_back(low[i]);
    }
  }
  // What led over a step that the tool no longer takes.
  const auto isSame = [&](const krSwarfPathPoint& a, const krSwarfPathPoint& b) {
    return !b.isAfterGap && cadcam::Distance(a.tool.point, b.tool.point) < params_.GetCutTolerance() / 10 &&
           a.tool.axis.Dot(b.tool.axis) > 1 - 1e-9;
  };
  result.erase(std::unique(result.begin(), result.end(), isSame), result.end());
  return result;
}

// Where the blade's side turns sharply, or a fillet leaves nothing of it, the tool would turn on the spot.
// Neighbours share such turns: who stands beside more of the blade gives way less, and rather along the blade
// than away from it.
void krImpellerSwarfing::LevelTurns(const krBullNoseDropper& dropper,
                                    std::vector<std::optional<Place>>& places) const {
  struct Turn {
    Place* place;
    Point center, axis, wayOut;
    double weight;
  };
  std::vector<Turn> turns;
  double length = 0;
  for (auto& place : places) {
    if (!place) continue;
    const cc::krStaticPos& tool = place->position.tool;
    const Point center = tool.point + tool.axis * tool_.radius;
    if (!turns.empty()) length += cadcam::Distance(turns.back().center, center);
    const double height =
        std::max(cadcam::Distance(place->rails.lower, place->rails.upper), tool_.radius / 50);
    turns.push_back({&*place, center, tool.axis, FindWayOut((place->lower + place->upper) / 2).Normalized(),
                     height * height});
  }
  const auto isLevel = [&](Turn& from, Turn& to) {
    constexpr double kFastest = 1000 * mathdef::kDegToRad;  // over the whole way
    const double most = kFastest * cadcam::Distance(from.center, to.center) / length;
    const double angle = std::acos(std::clamp(from.axis.Dot(to.axis), -1.0, 1.0));
    if (angle <= 1.01 * most) return true;
    const Point way = (to.axis - from.axis).Normalized();
    const auto giveWay = [&](const Turn& turn) {
      return (way - turn.wayOut * (0.7 * turn.wayOut.Dot(way))) / turn.weight;
    };
    const Point first = giveWay(from), second = giveWay(to);
    const double share = (angle - most) / (first + second).Dot(way);
    from.axis = (from.axis + first * share).Normalized();
    to.axis = (to.axis - second * share).Normalized();
    return false;
  };
  constexpr int kMostRounds = 300;
  bool areLevel = false;
  for (int round = 0; round < kMostRounds && !areLevel; ++round) {
    areLevel = true;
    for (size_t i = 1; i < turns.size(); ++i) areLevel &= isLevel(turns[i - 1], turns[i]);
    for (size_t i = turns.size(); i-- > 1;) areLevel &= isLevel(turns[i - 1], turns[i]);
  }
  misc::krParallelFor({}, 0, static_cast<int32_t>(turns.size()), [&](int32_t i) {
    Place& place = *turns[i].place;
    const Point& axis = turns[i].axis;
    if (axis == place.position.tool.axis) return;
    Rails rails = place.rails;
    rails.upper = rails.lower + axis * cadcam::Distance(rails.lower, rails.upper);
    rails.keepsDirection = true;
    if (const auto levelled = PlaceTool(rails, dropper)) place = *levelled;
  });
}

krImpellerSwarfing::Section krImpellerSwarfing::CalculateToolpath(const krBullNoseDropper& dropper) const {
  std::vector<std::optional<Place>> places(rails_.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(rails_.size()),
                      [&](int32_t i) { places[i] = PlaceTool(rails_[i], dropper); });
  LevelTurns(dropper, places);
  Section section;
  const Place* last = nullptr;
  for (const auto& place : places) {
    if (!place) continue;
    if (last) {
      AddPlaces(*last, *place, dropper, 0, section);
    } else {
      section.push_back(place->position);
      section.back().isAfterGap = true;
    }
    last = &*place;
  }
  AddExtensions(dropper, section);
  return flat_ ? SlideDown(dropper, section) : section;
}
