/*
 * Adds leads to the cuts of pockets that lie on one radius. InsertLeadsAtRadius unwraps a cut to a
 * polyline over the angle, keeps the stretches that turn the wanted way and hands each to
 * LeadPlacer. The placer scales x from angles to lengths, tries the leads there against the slice,
 * and scales the result back. LeadShape knows only the geometry of a lead; whether there is room
 * for it is up to LeadPlacer::IsFree.
 */
#include "toolpathstrategies/rotary/insertleads.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace kr::Rotary {
namespace {

using Orientation = LeadShape::Orientation;
using Lead = rotary::krRotaryLeadConfig;

Point WrapX(const Point& p, double period) {
  return {mathdef::PositiveModulo(p.x, period), p.y};
}

void ScaleX(std::vector<Point>& points, double factor) {
  for (Point& p : points) p.x *= factor;
}

// Leads for the cuts of one slice.
class LeadPlacer {
 public:
  // Slice, config and debug helper are kept by reference and must outlive the placer. Both lead
  // shapes are made here, so a lead type that isn't supported raises before a cut is handled.
  LeadPlacer(const SlicerResult& slice, const rotary::krRotaryConfig& config, rotary::DebugHelper& debug)
      : slice_(slice),
        leadIn_(config.leadIn, config.toolRadius, true),
        leadOut_(config.leadOut, config.toolRadius, false),
        circumference_(kTurn * slice.GetRadius()),
        step_(config.toolRadius / 10),
        shift_(config.GetToleranceAt(slice.GetRadius())),
        config_(config),
        debug_(debug) {
    SegmentVec all;
    for (const SegmentVec& loop : Geometry::ScaleX(slice.GetUnwrappedLoops(), slice.GetRadius())) {
      all.insert(all.end(), loop.begin(), loop.end());
    }
    boundary_ = Geometry::BuildSegmentTree(std::move(all), true, 8);
  }

  // Takes and gives angle space.
  CutWithLeads Place(std::vector<Point> points, bool useRightNormal) const {
    // A single point has no direction, and the index size() - 2 below would wrap round.
    if (points.size() < 2) {
      throw misc::krException(
          0,
          L"kr::Rotary::InsertLeadsAtRadius: pointsInRadians.size() must be greater than or equal "
          L"to 2");
    }
    // Left is the tangent turned by a quarter counterclockwise: (1, 0) gives (0, 1), and (0, -1)
    // with the right normal.
    const auto orient = [&](const Point& a, const Point& b) {
      const Point tangent = (b - a).Normalized(), left(-tangent.y, tangent.x);
      return Orientation{tangent, useRightNormal ? -left : left};
    };
    ScaleX(points, slice_.GetRadius());
    bool hasLeadIn, hasLeadOut;
    // The distance is squared: at a circumference of 100 the bound is 1e-7, so ends up to about
    // 0.0003 apart count as closed. A full turn is closed too, since the distance is taken across
    // the seam.
    if (Geometry::WrappedDistanceSquared(points.front(), points.back(), 0, circumference_) <
        circumference_ * 1e-9) {
      // A closed cut gets both leads or none. If no start is free for both, it keeps its points as
      // they are.
      auto restarted = RestartWhereFree(points, orient);
      hasLeadIn = hasLeadOut = restarted.has_value();
      if (restarted) points = std::move(*restarted);
    } else {
      // The ends of an open cut are tested apart, so it may have a lead at one end only.
      hasLeadIn = IsFree(leadIn_, points.front(), orient(points[0], points[1]));
      hasLeadOut = IsFree(leadOut_, points.back(), orient(points[points.size() - 2], points.back()));
    }
    CutWithLeads cut;
    // Copied, not moved, since the leads below are still built from these points.
    cut.cut.points = points;
    if (hasLeadIn) {
      cut.leadIn = {leadIn_.CreateLead(points.front(), orient(points[0], points[1])),
                    leadIn_.GetFeedFactor()};
    }
    if (hasLeadOut) {
      cut.leadOut = {leadOut_.CreateLead(points.back(), orient(points[points.size() - 2], points.back())),
                     leadOut_.GetFeedFactor()};
    }
    return ScaleCutWithLeads(std::move(cut), 1 / slice_.GetRadius());
  }

 private:
  // Behind an axial limit may stand the chuck. Cuts end on it, or along a wall there hardly behind it.
  bool IsWithinLimits(const Point& p) const {
    constexpr double kSlack = 3e-5;
    return !config_.axialLimitEnabled ||
           (p.y >= config_.axialLimitStart - kSlack && p.y <= config_.axialLimitEnd + kSlack);
  }

  // Whether the lead stays in the free area. It is tested a little aside, since cuts touch the part.
  bool IsFree(const LeadShape& lead, const Point& position, const Orientation& orientation) const {
    std::vector<Point> points = lead.CreateLead(WrapX(position, circumference_), orientation);
    // Limits are asked before the points are shifted, so they hold for the lead as it will be cut.
    if (!std::ranges::all_of(points, [&](const Point& p) { return IsWithinLimits(p); })) return false;
    for (Point& p : points) p += orientation.normal * shift_;
    const SegmentVec segments = Geometry::PolylineToSegments(points);
    // Both tests are needed: a lead may cross a thin wall though all its points are free, and one
    // that lies wholly in the solid crosses nothing.
    const bool isInside = std::ranges::all_of(points, [&](const Point& p) { return slice_.IsInside(p); });
    const bool intersects = std::ranges::any_of(segments, [&](const Segment& s) {
      return Geometry::ForEachInBox(
          boundary_, s.GetBox(), [&](const Segment& other) { return Geometry::SegmentsIntersect(s, other); });
    });
    if (debug_.IsDebugOutputEnabled()) ShowTest(segments, lead.IsLeadIn(), intersects, isInside);
    return isInside && !intersects;
  }

  void ShowTest(const SegmentVec& segments, bool isLeadIn, bool intersects, bool isInside) const {
    const auto toText = [](bool value) { return std::string(value ? "true" : "false"); };
    const std::string reason =
        " : Intersects = " + toText(intersects) + " Outside solid = " + toText(isInside);
    // The reason is added to "Y" only; a free lead shows just "N".
    debug_.ShowSegments(segments,
                        debug_.MakeUniqueName(std::to_string(slice_.GetRadius()) + "/Lead Collision Tests/",
                                              isLeadIn ? "lead in" : "lead out") +
                            " Collision = " + (isInside && !intersects ? "N" : "Y" + reason) + "/test");
  }

  // The closed cut, begun at the first corner or place between corners where both leads are free.
  template <class Orient>
  std::optional<std::vector<Point>> RestartWhereFree(const std::vector<Point>& points,
                                                     const Orient& orient) const {
    // The last point repeats the first, so five points make four segments, and the one prior to
    // segment 0 is segment 3.
    const size_t segments = points.size() - 1;
    for (size_t i = 0; i < segments; ++i) {
      const size_t prior = (i + segments - 1) % segments;
      const Orientation after = orient(points[i], points[i + 1]),
                        before = orient(points[prior], points[prior + 1]);
      // The step as a share of this segment. With a tool radius of 5 places are 0.5 apart, so a
      // segment of length 2 is tried at t = 0, 0.25, 0.5 and 0.75.
      const double step = step_ / Distance(points[i], points[i + 1]);
      for (double t = 0; t < 1; t += step) {
        const Point position = points[i] + (points[i + 1] - points[i]) * t;
        // At a corner the cut will end along the segment before it and start along the one after
        // it, so the leads take different directions. Between corners both are the same.
        if (IsFree(leadIn_, position, after) && IsFree(leadOut_, position, t == 0 ? before : after)) {
          return Geometry::RotateAndSplitClosedLoopOnWrappedXSpace(points, i, t);
        }
      }
    }
    return std::nullopt;
  }

  const SlicerResult& slice_;
  const LeadShape leadIn_, leadOut_;
  const double circumference_, step_, shift_;
  Geometry::Tree boundary_;
  const rotary::krRotaryConfig& config_;
  rotary::DebugHelper& debug_;
};

int GetSign(double value) {
  return value > 0 ? 1 : value < 0 ? -1 : 0;
}

// Which way the angle goes in each step; steps along the axis go with their neighbours.
std::vector<int> GetTurnDirections(const std::vector<Point>& points) {
  // A step along the axis first takes the direction before it; those at the start have none yet
  // and get the first real one below. Angles 0, 0, 1, 1, 0 give 0, 1, 1, -1 and then 1, 1, 1, -1.
  // A path that runs along the axis throughout stays 0.
  std::vector<int> directions;
  for (size_t i = 1; i < points.size(); ++i) {
    const int direction = GetSign(points[i].x - points[i - 1].x);
    directions.push_back(direction != 0 || directions.empty() ? direction : directions.back());
  }
  const auto first = std::ranges::find_if(directions, [](int direction) { return direction != 0; });
  if (first != directions.end()) std::fill(directions.begin(), first, *first);
  return directions;
}

}  // namespace

LeadShape::LeadShape(const Lead& config, double toolRadius, bool isLeadIn)
    : config_(config), isLeadIn_(isLeadIn) {
  const auto fail = [](const wchar_t* reason) {
    throw misc::krException(0, misc::krstring(L"kr::Rotary::CreateLeadFunctor: ") + reason);
  };
  if (config.type == Lead::kNone) fail(L"Unhandled value in switch.");
  // Lines need neither radius nor sweep; CreateLead takes their length from the config.
  if (config.type != Lead::kTangentialArc) return;
  if (config.useWidthLength) {
    if (config.length == 0) fail(L"The length of the arc should not be zero.");
    // The arc that ends width along the tangent and length aside. Width 3 and length 1 give a
    // radius of 10 / 2 = 5 and a sweep of about 36.9 degrees: 5 * sin is 3 and 5 * (1 - cos) is 1.
    radius_ = (config.width * config.width + config.length * config.length) / (2 * config.length);
    sweep_ = 2 * std::atan2(config.length, config.width);
  } else {
    radius_ = toolRadius * config.arcDiameterFactor;
    sweep_ = config.arcSweep * mathdef::kDegToRad;
  }
}

// Points are built from the cut outwards. For a lead in they go back against the tangent and are
// reversed at the end, so that its last point lies on the cut.
std::vector<Point> LeadShape::CreateLead(const Point& position, const Orientation& orientation) const {
  const auto& [tangent, normal] = orientation;
  const double side = isLeadIn_ ? -1 : 1;
  std::vector<Point> points{position};
  if (config_.type == Lead::kTangentialArc) {
    constexpr int kPoints = 20;
    for (int i = 1; i < kPoints; ++i) {
      // Dividing by kPoints - 1 lets the last point reach the full sweep; the place on the cut is
      // the first of the 20.
      const double angle = sweep_ * i / (kPoints - 1);
      points.push_back(position + tangent * (side * radius_ * std::sin(angle)) +
                       normal * (radius_ * (1 - std::cos(angle))));
    }
  } else {
    const Point direction = config_.type == Lead::kOrthogonalLine ? normal : tangent * side;
    points.push_back(position + direction * config_.length);
  }
  if (isLeadIn_) std::ranges::reverse(points);
  return points;
}

std::vector<std::vector<Point>> CutAndFilterToolpathAtCAxisDirectionChanges(const std::vector<Point>& points,
                                                                            int mode) {
  if (mode == 0) return {points};
  struct Stretch {
    int direction;
    std::vector<Point> points;
  };
  std::vector<Stretch> stretches;
  const std::vector<int> directions = GetTurnDirections(points);
  for (size_t i = 0; i < directions.size(); ++i) {
    // A new stretch begins with the point where the turn changes, so neighbours share it: angles
    // 0, 1, 2, 1 give 0, 1, 2 and 2, 1.
    if (stretches.empty() || stretches.back().direction != directions[i])
      stretches.push_back({directions[i], {points[i]}});
    stretches.back().points.push_back(points[i + 1]);
  }
  // The start of a closed path need not be a change of direction, so its last and first stretch
  // are joined. Angles 1, 2, 1, 0, 1 give 0, 1, 2 instead of 0, 1 and 1, 2. A lone stretch must
  // not be joined to itself.
  if (stretches.size() > 1 && stretches.front().direction == stretches.back().direction &&
      Geometry::WrappedDistanceSquared(points.front(), points.back(), 0, kTurn) <= Geometry::kSamePlace) {
    std::vector<Point>& last = stretches.back().points;
    // Whole turns between end and start, so that the angle runs on without a jump.
    const Point shift(last.back().x - points.front().x, 0);
    const std::vector<Point>& first = stretches.front().points;
    for (size_t i = 1; i < first.size(); ++i) last.push_back(first[i] + shift);
    stretches.front().points = std::move(last);
    stretches.pop_back();
  }
  std::vector<std::vector<Point>> kept;
  for (Stretch& stretch : stretches) {
    // A path that runs only along the axis has direction 0 and is dropped in either mode.
    if (stretch.direction == mode) kept.push_back(std::move(stretch.points));
  }
  return kept;
}

std::vector<PocketWithLeads> InsertLeadsAtRadius(const std::vector<rotary::Pocket>& pockets,
                                                 const SlicerResult& slice,
                                                 const rotary::krRotaryConfig& config,
                                                 rotary::DebugHelper& debug, bool leadsEnabled) {
  // Without pockets the lead config isn't looked at. Otherwise the placer is built and may raise,
  // even with leads switched off.
  if (pockets.empty()) return {};
  const LeadPlacer placer(slice, config, debug);
  std::vector<PocketWithLeads> result;
  for (const rotary::Pocket& pocket : pockets) {
    // Added before its cuts are known, so pockets and regions keep their index even if no cut
    // remains in them.
    PocketWithLeads& regions = result.emplace_back();
    for (const rotary::Region& region : pocket) {
      std::vector<CutWithLeads>& cuts = regions.emplace_back();
      for (const rotary::SortedCut& cut : region) {
        const auto points = Geometry::UnwrapLoopToPolyline(cut.segments, kTurn);
        for (auto& path : CutAndFilterToolpathAtCAxisDirectionChanges(points, config.offAxisOffsetMode)) {
          // Material lies on the other side where the cut runs the other way.
          const bool useRightNormal = cut.reversed != config.conventional;
          cuts.push_back(leadsEnabled ? placer.Place(std::move(path), useRightNormal)
                                      : CutWithLeads{{}, {std::move(path), 1}, {}});
          cuts.back().Validate();
        }
      }
    }
  }
  return result;
}

}  // namespace kr::Rotary
