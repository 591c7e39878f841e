#include "toolpathstrategies/turnmill/krturnmillslicecreator.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "engine/job/c5axistool.h"
#include "engine/slicer/krplanelayerdefinition.h"
#include "engine/slicer/krslicer.h"
#include "engine/slicer/krstraightrayprobe.h"
#include "engine/slicer/raystopolylines.h"
#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/cutmeshaboveplane.h"

using Point = cadcam::krTPoint3d<double>;

namespace {

// All but the cutting part belongs to the check against the part only.
cc::krCollOpPartsParams GetCheckedParts(bool isPart, double extenderLength) {
  cc::krCollOpPartsParams parts;
  parts.checkArbor = parts.checkHolder = parts.checkShoulder = isPart;
  parts.checkCuttingPart = parts.checkExtender = true;
  parts.extenderLength = extenderLength;
  return parts;
}

// The highest places of a body of revolution lie in the plane of the axis, those that the tool's own plane
// meets beside it. What lies beyond both is never the first to be touched.
krTurnMillSliceCreator::Mesh TrimToReachOfTool(const krTurnMillSliceCreator::Mesh& body,
                                               const TurnMillSettings& settings, const Point& across,
                                               const Point& out) {
  const double tolerance = settings.cutTolerance, offset = -settings.axisOffset;
  const double from = std::min(offset, 0.0) - tolerance, to = std::max(offset, 0.0) + tolerance;
  const auto getHeight = [&](const Point& normal) { return normal.Dot(settings.axisBasePoint); };
  krTurnMillSliceCreator::Mesh mesh =
      meshtools::CutMeshAbovePlane(*body, -across, getHeight(-across) - to, 0.1 * tolerance, false);
  mesh = meshtools::CutMeshAbovePlane(*mesh, across, getHeight(across) + from, 0.1 * tolerance, false);
  return meshtools::CutMeshAbovePlane(*mesh, out, getHeight(out), tolerance, false);
}

// In a groove of the mill's own width rounding would decide whether it is free. There, and nowhere else, it
// may come nearer to both walls by a little room.
class GrooveProbe : public RotConfSpace::krStraightRayProbe {
 public:
  struct Room {
    double walls, below;  // how much nearer the mill may come
    double mostPlay;      // of the mill in such a groove
    double gap;           // how wide those are that are put in
  };
  GrooveProbe(const misc::krAutoPointer<RotConfSpace::krLayerDefinition>& layer,
              const cc::CollOperation& operation, double offset, const Room& room)
      : krStraightRayProbe(layer, operation, cc::krCollOpToolParams::FromOffset(offset)),
        roomyProbe_(layer, operation, cc::krCollOpToolParams::FromOffset(offset - room.walls)),
        room_(room) {}

  // Facets of a hollow floor take more room than a groove may be too narrow. So high above it they are out of
  // the way of a mill as round as the floor, and a little room must do.
  void SetHigherProbe(const misc::krAutoPointer<krStraightRayProbe>& probe, double height) {
    higherProbe_ = probe;
    height_ = height;
  }

  std::vector<RotConfSpace::krRayEnd> FindEnds(double v, double from, double to,
                                               const std::vector<double>& hints) override {
    using RotConfSpace::krRayEnd;
    std::vector<krRayEnd> ends = krStraightRayProbe::FindEnds(v, from, to, hints);
    const std::vector<krRayEnd> roomyEnds =
        roomyProbe_.FindEnds(v - (room_.walls - room_.below), from, to, hints);
    for (size_t i = 1; i < roomyEnds.size(); ++i) {
      const double low = roomyEnds[i - 1].u, high = roomyEnds[i].u, play = high - low - 2 * room_.walls;
      if (!roomyEnds[i].opens || play >= room_.mostPlay) continue;
      // A gap that is free without that room lies inside. Outside it the tool must collide on both sides:
      // else all that follows on the ray would be turned round.
      const auto first = std::ranges::upper_bound(ends, low, {}, &krRayEnd::u),
                 last = std::ranges::lower_bound(first, ends.end(), high, {}, &krRayEnd::u);
      if (first == ends.begin() || !std::prev(first)->opens || (last - first) % 2 != 0) continue;
      const double middle = (low + high) / 2, start = middle - room_.gap / 2, end = middle + room_.gap / 2;
      if (higherProbe_.IsSet() && (HasRoom({first, last}) || higherProbe_->Collides(middle, v + height_)))
        continue;
      ends.insert(ends.erase(first, last), {{start, false}, {end, true}});
    }
    return ends;
  }

 private:
  // Between two ends where the tool collides on both sides, in a gap that is wide enough by itself.
  bool HasRoom(std::span<const RotConfSpace::krRayEnd> ends) const {
    for (size_t i = 1; i < ends.size(); i += 2)
      if (ends[i].u - ends[i - 1].u > room_.gap) return true;
    return false;
  }

  krStraightRayProbe roomyProbe_;
  const Room room_;
  misc::krAutoPointer<krStraightRayProbe> higherProbe_;
  double height_ = 0;
};

}  // namespace

std::vector<TurnMillSplitTool::Reach> TurnMillSplitTool::FindReaches(double from, double to, double distance,
                                                                     double radius) const {
  std::vector<Reach> places;
  for (double u = from; u < to + distance; u += distance) places.push_back({u, 0, GetRest(u, radius)});
  if (std::ranges::all_of(places, [&](const Reach& r) { return r.rest <= radius + tolerance_; })) return {};
  std::vector<Reach> reaches;
  for (Reach& place : places) {
    place.cuttingPart = GetCuttingPart(place.u, radius);
    if (!reaches.empty()) {
      const Reach before = reaches.back();
      AddWalls(before, place, distance, radius, reaches);
    }
    reaches.push_back(place);
  }
  return reaches;
}

// Walls stand anywhere between two places.
void TurnMillSplitTool::AddWalls(const Reach& before, const Reach& after, double height, double radius,
                                 std::vector<Reach>& reaches) const {
  constexpr double kFinest = 1.0 / 16;  // of the height
  if (std::abs(after.cuttingPart - before.cuttingPart) <= height || after.u - before.u <= kFinest * height)
    return;
  const double u = (before.u + after.u) / 2;
  const Reach middle{u, GetCuttingPart(u, radius), GetRest(u, radius)};
  AddWalls(before, middle, height, radius, reaches);
  reaches.push_back(middle);
  AddWalls(middle, after, height, radius, reaches);
}

double TurnMillSplitTool::GetRest(double u, double radius) const {
  return radius + tool_.GetWayOutOfRest(GetPosition(u, radius)).distance;
}

double TurnMillSplitTool::GetCuttingPart(double u, double radius) const {
  const double wayOut = tool_.GetWayOut(GetPosition(u, radius));
  return wayOut > 0 ? radius + wayOut : 0;
}

cc::krStaticPos TurnMillSplitTool::GetPosition(double u, double v) const {
  const cadcam::krFrame3d frame = layer_->GetFrame(u, v);
  return {frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()};
}

krTurnMillSliceCreator::krTurnMillSliceCreator(const Mesh& mesh, const TurnMillSettings& settings,
                                               bool isPart)
    : settings_(settings), isPart_(isPart) {
  const cadcam::krTCylCoordSpace<double> space(settings.axisBasePoint, settings.axisDirection);
  const Point &axis = space.GetRotationAxis(), &zero = space.GetZeroDegreeVector(),
              &across = space.Get90DegreeVector();
  const double tilt = settings.tiltingAngle * mathdef::kDegToRad;
  const Point along = axis * std::cos(tilt) + zero * std::sin(tilt);
  Point out = zero * std::cos(tilt) - axis * std::sin(tilt);
  layer_ = misc::MakeAutoPointer<RotConfSpace::krPlaneLayerDefinition>(
      mesh->GetBoundingBox(), settings.axisBasePoint - settings.axisOffset * across, across, along, out);
  const Mesh body = settings.slicesWholeMeshes ? mesh : TrimToReachOfTool(mesh, settings, across, out);
  if (!std::as_const(*body).GetTriangles().empty())
    body_ = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{body});
}

TurnMillPolylines krTurnMillSliceCreator::CreateToolCenterTopPolyline(
    double offset, const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress) const {
  if (!body_) return {};
  RotConfSpace::krSlicerParams params;
  params.layer = layer_;
  params.partSize = body_->GetBoundingBox().GetDiagonalLength();
  cc::CollOperation operation(settings_.units, body_, GetCheckedParts(isPart_, params.partSize),
                              settings_.cutTolerance);
  operation.SetTool(settings_.tool->GetTool());
  const double tolerance = settings_.cutTolerance, room = kRoomInGrooves * tolerance,
               corner = isPart_ ? settings_.tool->GetCornerRadius() : 0;
  if (corner > 0) {
    const auto probe = misc::MakeAutoPointer<GrooveProbe>(
        params.layer, operation, offset,
        GrooveProbe::Room{
            .walls = tolerance, .below = 0.25 * tolerance, .mostPlay = 0.1 * corner, .gap = room});
    probe->SetHigherProbe(misc::MakeAutoPointer<RotConfSpace::krStraightRayProbe>(
                              params.layer, operation, cc::krCollOpToolParams::FromOffset(offset - room)),
                          std::sqrt(2 * tolerance * corner));
    params.rayProbe = probe;
  } else {
    params.rayProbe = misc::MakeAutoPointer<GrooveProbe>(
        params.layer, operation, offset,
        GrooveProbe::Room{.walls = room, .below = 0, .mostPlay = room, .gap = room});
  }
  params.leastGap = room / 2;
  params.toolRadius = settings_.tool->GetDiameter() * 0.5;
  params.calcTol = settings_.cutTolerance;
  params.vMin = 0;

  std::list<RotConfSpace::krRay> rays;
  RotConfSpace::krSlicer(params).CreateRays(rays, progress);
  return RotConfSpace::RaysToPolylines(rays);
}

std::optional<TurnMillSplitTool> krTurnMillSliceCreator::SplitTool(double offset) const {
  if (!body_) return {};
  const double tolerance = settings_.cutTolerance;
  return TurnMillSplitTool(
      layer_, {body_, settings_.tool->GetTool(), cc::krCollOpPartsParams(), offset, tolerance}, tolerance);
}
