/*
 * Slices walls along a surface of revolution, which comes from the profile of the floor, moved by
 * the floor offset. A place on this layer is a pair: u is the angle round the axis in radians, v
 * the length along the contour. SliceMesh checks the floor, joins and clips the walls, and then
 * either cuts them directly or sends rays round the axis and checks the tool for collisions.
 * Outlines that cross rays are traced from position to position; those that run right round
 * between two rays are added afterwards as rings.
 */
#include "shapedepot/slicers/krmeshslicerbyrotationaxisif.h"

#include <algorithm>
#include <numbers>

#include "cadcam/measure/krarcchords.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "engine/slicer/krcollcheck2manifoldtrimesh.h"
#include "engine/slicer/krcontourlayerdefinition.h"
#include "engine/slicer/raystopolylines.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "meshtools/revolved/profilecontour.h"
#include "meshtools/slicing/krrotaryslicenotoolcalculator.h"
#include "misc/threads/kropenmpparams.h"
#include "shapedepot/slicers/clipwalls.h"
#include "shapedepot/slicers/slicerstreams.h"
#include "shapedepot/slicers/toolslicing.h"

namespace {

using Point = krMeshSlicerBase::Point;
using Slices = krMeshSlicerBase::Slices;
using Space = cadcam::krTCylCoordSpace<double>;
using Contour = misc::krAutoPointer<RotConfSpace::krContour>;

constexpr uint32_t kAxisSlicerTag = 'M' | 'S' << 8 | 'R' << 16 | 'A' << 24;
constexpr double kRotationalTolerance = 0.01;  // a part of the profile's length

// Check and slicing both get their profile here, so they judge the same contour. Reversing swaps
// the side it is seen from along with its direction.
RotConfSpace::krProfile GetProfile(const krMeshSlicerBase::Meshes& floor, const Point& basePoint,
                                   const Point& direction, bool isReversed) {
  return RotConfSpace::ExtractFloorProfile(floor, basePoint, direction,
                                           {.seenFromLeft = !isReversed, .reverse = isReversed});
}

// The tool also collides where a body was cut off above it.
class ClippedCheck : public RotConfSpace::krCollCheck2ManifoldTriMesh {
 public:
  ClippedCheck(const misc::krAutoPointer<RotConfSpace::krLayerDefinition>& layer,
               const cc::krCollOpMeshSet& walls, CutBodies bodies)
      : krCollCheck2ManifoldTriMesh(layer, walls, krOpenMPParams::GetWorkerCount()),
        bodies_(std::move(bodies)) {}

  // The cut bodies are asked first, which spares the check against the mesh where they already
  // collide.
  bool Check(double u, double v) override {
    return bodies_.Contains(u, v) || krCollCheck2ManifoldTriMesh::Check(u, v);
  }
  // The mesh knows nothing of the cut bodies, so a free stretch it reports could run into one.
  // With bodies present, such a stretch is cut down to the place u itself: if the mesh is free
  // from 1 to 2 and a body begins at 1.4, the answer holds for 1 alone. A stretch that collides
  // with the mesh can stay as it is.
  krStretch CheckFrom(double u, double v) override {
    const krStretch stretch = krCollCheck2ManifoldTriMesh::CheckFrom(u, v);
    return stretch.collides || bodies_.IsEmpty() ? stretch : krStretch{bodies_.Contains(u, v), u};
  }
  // If the colliding end lies in a cut body, the mesh need not collide there. The mesh's own way
  // of narrowing down is then passed over for that of its base class.
  void NarrowDown(double v, double& free, double& colliding, const std::function<bool()>& isShort) override {
    if (bodies_.Contains(colliding, v))
      krCollCheck2Manifold::NarrowDown(v, free, colliding, isShort);
    else
      krCollCheck2ManifoldTriMesh::NarrowDown(v, free, colliding, isShort);
  }

 private:
  const CutBodies bodies_;
};

// Where a free ray stands beside one that collides all along: there the outline runs round the axis. The
// slicer has put such rays as close as the tolerance asks for.
struct Ring {
  // Halfway between the two rays: a free one at 2.0 and a colliding one at 2.1 give 2.05.
  double v;
  // True if the later of the two rays is the one that collides. It decides which way round the
  // ring runs.
  bool collidesBelow;
};
std::vector<Ring> FindRings(const std::list<RotConfSpace::krRay>& rays) {
  std::vector<Ring> rings;
  // The test for the end comes first, so that std::next isn't taken from the end of an empty list.
  for (auto ray = rays.begin(); ray != rays.end() && std::next(ray) != rays.end(); ++ray) {
    const RotConfSpace::krRay& next = *std::next(ray);
    // Rays with positions are left to TraceOutlines. Two neighbours without any make a ring only
    // if they differ, one free and one colliding.
    if (ray->GetPositions().empty() && next.GetPositions().empty() &&
        ray->IsCompleteRay() != next.IsCompleteRay())
      rings.push_back({(ray->GetV() + next.GetV()) / 2, next.IsCompleteRay()});
  }
  return rings;
}

// The parts of a way on the layer between which chords stay within the tolerance of it, without its ends.
std::vector<double> SplitWay(const RotConfSpace::krLayerDefinition& layer,
                             const cadcam::krTPoint2d<double>& from, const cadcam::krTPoint2d<double>& to,
                             double tolerance) {
  std::vector<double> parts;
  // A part runs from 0 to 1 and is measured on the layer's coordinates, not in space, so the point
  // follows the curved surface.
  const auto getPoint = [&](double part) {
    const auto place = from + (to - from) * part;
    return layer.GetPoint(place.x, place.y);
  };
  const auto split = [&](const auto& self, double start, double end) -> void {
    const double middle = (start + end) / 2;
    const Point a = getPoint(start), b = getPoint(end), between = getPoint(middle);
    // Both ends of a long way round can lie side by side.
    const bool isShort = std::abs(to.x - from.x) * (end - start) < 1;
    // The distance counts only for turns below one radian. A way of 6 radians is halved to 3, 1.5
    // and 0.75 before a chord can be accepted at all, which gives at least seven parts.
    if (isShort && cadcam::krMinSquaredDistance::PointToSegment3d(between, a, b) <= tolerance * tolerance)
      return;
    // Left half, middle, right half: this order lists the parts ascending, as in 0.25, 0.5, 0.75.
    // The caller strings its places together in just this order.
    self(self, start, middle);
    parts.push_back(middle);
    self(self, middle, end);
  };
  split(split, 0, 1);
  return parts;
}

Slices SliceWithoutTool(const krMeshSlicerBase::Mesh& walls, const Space& space, const Contour& layer) {
  meshtools::krRotarySliceNoToolPrivateParams params;
  params.SetMeshToBeSliced(walls);
  params.SetFloorContour(misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>(layer->ToPolyLine()));
  params.SetRotaryAxisBasePoint(space.GetOrigin());
  params.SetRotaryAxisDirection(space.GetRotationAxis());
  params.SetLineConnectTolerance(1e-6);
  meshtools::krPolylineOffsetStrategy strategy;
  const auto result = meshtools::CalculateRotarySlices(params, strategy);
  Slices slices;
  for (const auto& resultLayer : result->Layers) {
    for (const auto& cut : resultLayer.Cuts) {
      auto& slice = slices.emplace_back();
      for (const auto& point : cut.Points) {
        // The contour's normal belongs to the profile's plane, so it is turned by the angle u to
        // stand on the layer at the point itself.
        const auto normal = layer->FindT(point.v).GetUnitNormal();
        slice.emplace_back(point.position, RotConfSpace::TurnAboutAxis(space, normal, point.u));
      }
      // Closed outlines have to end with their first pair; open cuts keep their two ends.
      if (cut.Type != meshtools::krRotarySliceNoToolResult::CutType::Open) slice.push_back(slice.front());
    }
  }
  return slices;
}

}  // namespace

bool krMeshSlicerByRotationAxisIf::CheckFloorIsRotational(Profile& profile) const {
  const RotConfSpace::krProfile extracted = GetProfile(floor_, basePoint_, direction_, isReversed_);
  // The profile is filled even if the floor turns out not to be rotational. It stays empty only
  // where no contour was found or the contour has no elements.
  profile.clear();
  if (!extracted.contour) return false;
  for (const auto& element : extracted.contour->GetElements()) profile.emplace_back(element.x, element.y);
  return extracted.Fits(kRotationalTolerance);
}

bool krMeshSlicerByRotationAxisIf::SliceMesh(Slices& slices) const {
  interact::krUpdateHandlerGeneric handler;
  return SliceMesh(slices, handler);
}

bool krMeshSlicerByRotationAxisIf::SliceMesh(Slices& slices,
                                             interact::krUpdateHandlerInterface& handler) const {
  const RotConfSpace::krProfile floor = GetProfile(floor_, basePoint_, direction_, isReversed_);
  // Thrown before the slices are cleared, so the caller keeps the old ones.
  if (!floor.Fits(kRotationalTolerance)) throw misc::krException(0, L"The floor is no surface of revolution");
  const Space space(basePoint_, direction_.Normalized());
  const Contour contour =
      RotConfSpace::krContourUtilities::OffsetContour(floor.contour, floorOffset_, tolerance_);
  slices.clear();
  Mesh walls = JoinWalls();
  // A contour with fewer than two points has no length along which rays could be placed.
  if (!walls || !contour || contour->GetElements().size() < 2) return false;
  CutBodies bodies;
  // Unlike the outline of the floor, the clip follows the offset contour. It is applied with and
  // without a tool, but the cut bodies are used by the tool's check alone.
  if (upperClip_ > 0) {
    const double widestGap = tool_ ? GetToolDiameter(tool_) : 0;
    ClippedWalls clipped = ClipWallsAbove(walls, space, *contour, upperClip_, tolerance_, widestGap);
    walls = clipped.mesh;
    bodies = std::move(clipped.bodies);
  }
  // Nothing may be left below the clip, which is no error but gives no slice.
  if (std::as_const(*walls).GetTriangles().empty()) return false;
  if (!tool_) {
    slices = SliceWithoutTool(walls, space, contour);
    return !slices.empty();
  }

  RotConfSpace::krSlicerParams params = GetSlicerParams(tool_, walls, tolerance_);
  params.layer = misc::MakeAutoPointer<RotConfSpace::krContourLayerDefinition>(space, contour);
  // The range is known here, from one end of the contour to the other, so both ends are set
  // outright.
  params.vMin = 0;
  params.vMax = contour->GetLength();
  params.leastGap = tolerance_;
  // A contour 200 long with 50 initial rays allows a distance of 4 at most.
  if (initialRays_ > 0) params.maxRayDist = contour->GetLength() / initialRays_;
  cc::krCollOpMeshSet body(tool_, GetWholeTool());
  body.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{walls}),
               cc::krCollOpToolParams::FromOffset(wallsOffset_), tolerance_);
  params.collCheck = misc::MakeAutoPointer<ClippedCheck>(params.layer, body, std::move(bodies));
  // The outlines below point to positions of these rays, so the list has to outlive them.
  const std::list<RotConfSpace::krRay> rays = CreateRays(params, handler);
  // Appends to the last slice, so one has to be opened before the first call. Origin and main axis
  // of the frame become tip and axis of the tool.
  const auto addPlace = [&](double u, double v) {
    const cadcam::krFrame3d frame = params.layer->GetFrame(u, v);
    slices.back().emplace_back(frame.GetOrigin(), frame.GetMainAxis());
  };
  for (const auto& outline : RotConfSpace::TraceOutlines(rays)) {
    slices.emplace_back();
    for (const RotConfSpace::krPosition* position : outline) {
      addPlace(position->u, position->GetV());
      // The signed turn to the next position is added to u below. The next position's own u could
      // lie on the other side of the full turn, and going straight to it would lead the wrong way
      // round.
      const double way = RotConfSpace::GetWayToNext(*position, 2 * std::numbers::pi);
      // SplitWay leaves out both ends: the start was added just now, and the end is added when its
      // own position comes up. Angle and height use the same part, so the places lie on the way
      // that was tested.
      for (const double part : SplitWay(*params.layer, {position->u, position->GetV()},
                                        {position->u + way, position->GetNext().GetV()}, tolerance_))
        addPlace(position->u + way * part, std::lerp(position->GetV(), position->GetNext().GetV(), part));
    }
    slices.back().push_back(slices.back().front());
  }
  for (const auto& [v, collidesBelow] : FindRings(rays)) {
    // The sign turns the ring so that the colliding side lies to its right, as for the other
    // outlines.
    const double turn = collidesBelow ? 2 * std::numbers::pi : -2 * std::numbers::pi;
    slices.emplace_back();
    // The contour's x is the distance from the axis, so wider rings get more chords for the same
    // tolerance.
    const uint64_t chords = cadcam::GetArcChordCount(tolerance_, 10, contour->FindT(v).x, 360);
    // Stops one step before the full turn, which the first pair then closes: 36 chords give angles
    // from 0 to 350 degrees and 37 pairs in all.
    for (uint64_t i = 0; i < chords; ++i)
      addPlace(turn * static_cast<double>(i) / static_cast<double>(chords), v);
    slices.back().push_back(slices.back().front());
  }
  return !slices.empty();
}

void krMeshSlicerByRotationAxisIf::Write(misc::krBinOutputStream& stream, bool withMeshes) const {
  krSlicerOutput output(stream, kAxisSlicerTag, withMeshes);
  WriteCommon(output);
  output.Write(floor_);
  output.WriteValues(direction_, floorOffset_, isReversed_);
}

void krMeshSlicerByRotationAxisIf::Read(misc::krBinInputStream& stream) {
  krSlicerInput input(stream, kAxisSlicerTag);
  // Base and own settings are read into a fresh object in the order of Write; this slicer changes
  // only if all of that succeeds.
  krMeshSlicerByRotationAxisIf read;
  read.ReadCommon(input);
  input.Read(read.floor_);
  input.ReadValues(read.direction_, read.floorOffset_, read.isReversed_);
  *this = read;
}

void krMeshSlicerByRotationAxisIf::Dump(krMeshSlicingDumpWriter& writer, const Slices* slices) const {
  writer.OpenSlice("rotationaxis");
  writer.WriteTool(tool_);
  writer.WriteValue("upperclip", upperClip_);
  writer.WriteValue("tolerance", tolerance_);
  writer.WriteValue("wallsoffset", wallsOffset_);
  writer.WriteValue("flooroffset", floorOffset_);
  writer.WriteValue("reversefloor", isReversed_);
  writer.WriteValue("initialrays", initialRays_);
  writer.WritePoint("basepoint", basePoint_);
  writer.WritePoint("direction", direction_);
  writer.WriteMeshes("walls", walls_);
  writer.WriteMeshes("floor", floor_);
  writer.CloseElement("slice");
  if (slices) writer.WriteSlices(*slices);
}
