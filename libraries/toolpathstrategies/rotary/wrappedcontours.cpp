#include "toolpathstrategies/rotary/wrappedcontours.h"

#include <algorithm>
#include <cmath>

namespace rotary {
namespace {

using kr::Rotary::CutWithLeads;
using Point2d = kr::Rotary::Point;
using Point3d = cadcam::krTPoint3d<double>;
using Points = std::vector<Point2d>;

constexpr double kMostPoints = 1e7;  // of a contour; no control takes more

// Where the tool is beside the radial direction.
struct OffAxisPoint {
  double time;  // the number of the point; in between for inserted ones
  double x, y;  // without the angle
  double angle;
};

// The tool lags behind the turn by up to the limit, so that the material passes one side of it.
std::vector<OffAxisPoint> FollowTurn(const std::vector<OffAxisPoint>& points, double limit, double start) {
  std::vector<OffAxisPoint> result;
  double angle = start;
  for (size_t i = 0; i < points.size(); ++i) {
    const double x = points[i].x + points[i].angle;
    if (i > 0) angle = std::clamp(angle + x - (points[i - 1].x + points[i - 1].angle), -limit, limit);
    result.push_back({points[i].time, x - angle, points[i].y, angle});
  }
  return result;
}

std::vector<OffAxisPoint> ApplyOffAxisOffset(const Points& points, double limit) {
  std::vector<OffAxisPoint> records;
  for (size_t i = 0; i < points.size(); ++i)
    records.push_back({static_cast<double>(i), points[i].x, points[i].y, 0});
  if (limit == 0 || records.empty()) return records;
  // From the end to the start. The second run begins as the first one ended, as closed cuts do.
  std::ranges::reverse(records);
  const std::vector<OffAxisPoint> shifted =
      FollowTurn(records, limit, FollowTurn(records, limit, 0).back().angle);
  std::vector<OffAxisPoint> result;
  for (size_t i = 0; i < shifted.size(); ++i) {
    result.push_back(shifted[i]);
    if (i + 1 == shifted.size()) break;
    const OffAxisPoint &a = shifted[i], &b = shifted[i + 1];
    if (a.angle == b.angle || a.x == b.x) continue;
    // The tool changes sides first, and moves on then.
    const double share = (a.x - b.x) / (a.x + a.angle - b.x - b.angle);
    result.push_back({b.time + (a.time - b.time) * share, a.x, b.y + (a.y - b.y) * share, b.angle});
  }
  std::ranges::reverse(result);
  return result;
}

class ContourWriter {
 public:
  ContourWriter(const krRotaryConfig& config, double distance, const std::vector<Point3d>& rampPlaces,
                slice& target)
      : config_(config),
        radius_(distance),
        cone_{config.coneAngle, distance / mathdef::FastCos(config.coneAngle)},
        widestRadius_(std::max(config.cutTolerance, cone_.GetRadiusAt(config.coneReferencePosition))),
        rampPlaces_(rampPlaces),
        target_(target),
        step_(GetAngleStep()) {}

  void SetTags(uint64_t group, uint64_t sequence) {
    group_ = group;
    sequence_ = sequence;
  }

  void AddCut(const Points& points) {
    if (points.empty()) return;
    CContour& contour = StartContour();
    const double limit = config_.finishing ? 0 : std::atan2(config_.offAxisOffset, widestRadius_);
    for (const OffAxisPoint& p : ApplyOffAxisOffset(Subdivide(points), std::abs(limit))) {
      AddPoint(contour, {p.x, p.y}, widestRadius_ * std::tan(p.angle));
    }
    contour.points.front().marker = std::ranges::any_of(rampPlaces_, [&](const Point3d& place) {
      return kr::Rotary::Geometry::WrappedDistanceSquared({place.x, place.y}, points.front(), 0,
                                                          kr::Rotary::kTurn) <=
             kr::Rotary::Geometry::kSamePlace;
    });
  }

  void AddLead(const kr::Rotary::ValuedPolyline& lead, uint32_t kind) {
    if (lead.points.empty()) return;
    CContour& contour = StartContour();
    contour.sectionKind = kind;
    contour.leadValue = lead.value;
    for (const Point2d& p : Subdivide(lead.points)) AddPoint(contour, p, 0);
  }

 private:
  double GetAngleStep() const {
    // The chord over this angle keeps the tolerance, also where a cone is widest. On cones the mill leans:
    // its side touches the part as far out as that stands, and sways there between positions.
    const double distance = cone_.angle == 0 ? radius_ : std::max(radius_, config_.largestRadius);
    const double radius =
        kr::Rotary::ConeLayerDefinition::Cone{cone_.angle, distance / mathdef::FastCos(cone_.angle)}
            .GetRadiusAt(config_.coneReferencePosition);
    const double tolerance = GetChordTolerance(config_.cutTolerance);
    const double step = radius > tolerance ? 2 * std::acos(1 - tolerance / radius) : 10 * mathdef::kDegToRad;
    return config_.maxAngleChangeEnabled ? std::min(config_.maxAngleChange, step) : step;
  }

  Points Subdivide(const Points& points) const {
    Points result{points.front()};
    for (size_t i = 1; i < points.size(); ++i) {
      const Point2d &a = points[i - 1], way = points[i] - a;
      const double lengths =
          config_.distanceEnabled ? std::hypot(way.x * widestRadius_, way.y) / config_.distance : 1;
      const double pieces = std::ceil(std::max({1.0, lengths, std::abs(way.x) / step_}));
      if (!(static_cast<double>(result.size()) + pieces < kMostPoints))
        throw misc::krException(0, L"A rotary cut takes more than 10 million points");
      const auto count = static_cast<int>(pieces);
      for (int k = 1; k < count; ++k) result.push_back(a + way * (static_cast<double>(k) / count));
      result.push_back(points[i]);
    }
    return result;
  }

  CContour& StartContour() {
    const auto contour = misc::MakeAutoPointer<CContour>();
    contour->groupTag = group_;
    contour->sequenceTag = sequence_;
    target_.GetContList().push_back(contour);
    return *contour;
  }

  // The tool stands on the cone, beside the radial direction by the offset. Its tip turns back by as much as
  // the place was shifted, which counts at the widest radius.
  void AddPoint(CContour& contour, const Point2d& p, double offset) const {
    const auto [tip, outer] = cone_.StandTool(p.y, offset, config_.cutTolerance);
    const Point3d axis(outer.angle - tip.angle, outer.height - tip.height, outer.radius - tip.radius);
    contour.AddTail({{p.x + std::atan2(offset, widestRadius_), p.y, tip.radius},
                     CIntersectionPoint::Vector(axis.Normalized())});
  }

  const krRotaryConfig& config_;
  const double radius_;
  const kr::Rotary::ConeLayerDefinition::Cone cone_;
  const double widestRadius_;  // the distance of a cone is negative where its tip lies beyond the base point
  const std::vector<Point3d>& rampPlaces_;
  slice& target_;
  const double step_;
  uint64_t group_ = 0, sequence_ = 0;
};

Point3d ToCartesian(const Point3d& wrapped, const CylinderSpace& space) {
  return space.ToCartesian({wrapped.z, wrapped.y, wrapped.x});
}

}  // namespace

void AddContours(const kr::Rotary::CreateCutsForRadiusResult& cuts, const krRotaryConfig& config,
                 double distance, slice& target) {
  ContourWriter writer(config, distance, cuts.rampPlaces, target);
  for (const kr::Rotary::SegmentVec& helix : cuts.helicalLoops) {
    writer.AddCut(kr::Rotary::Geometry::UnwrapLoopToPolyline(helix, kr::Rotary::kTurn));
  }
  uint64_t pocketNumber = 0, regionNumber = 1;
  for (const kr::Rotary::PocketWithLeads& pocket : cuts.cuts) {
    for (const std::vector<CutWithLeads>& region : pocket) {
      writer.SetTags(pocketNumber, ++regionNumber);
      for (const CutWithLeads& cut : region) {
        writer.AddLead(cut.leadIn, CContour::kLeadIn);
        writer.AddCut(cut.cut.points);
        writer.AddLead(cut.leadOut, CContour::kLeadOut);
      }
    }
    ++pocketNumber;
  }
}

CIntersectionPoint ConvertPointToCartesian(const CIntersectionPoint& point, const CylinderSpace& space) {
  CIntersectionPoint converted = point;
  converted.position = ToCartesian(point.position, space);
  const Point3d axis = ToCartesian(point.GetOffsetPoint(), space) - converted.position;
  converted.toolAxis = converted.normal = CIntersectionPoint::Vector(axis.Normalized());
  return converted;
}

void ConvertCutsToCartesian(TPCuts& cuts, const CylinderSpace& space) {
  ForEachContour(cuts, [&](CContour& contour) {
    if (contour.isConverted) return;
    for (CIntersectionPoint& point : contour.points) point = ConvertPointToCartesian(point, space);
  });
}

}  // namespace rotary
