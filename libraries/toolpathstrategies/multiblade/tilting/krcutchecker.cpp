#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

#include "cadcam/spatial/closestpointontriangle.h"
#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krmoveseries.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

constexpr double kLongestMove = 0.05;  // that is checked at once, as a part of the wheel's size
// And by which the tool turns there. On the way the ball goes straight, while checked moves lead the tip so.
constexpr double kLongestTurn = 5 * mathdef::kDegToRad;
constexpr double kFirstWidening = 0.5 * mathdef::kDegToRad;
// Directions tried at one place. Few are needed: triangles keep off twice as far each time they are touched.
constexpr int kMostTurns = 50;
// Looked at for each of them. Neighbours in a fine mesh block nearly the same, and what is left out is
// touched again where it matters.
constexpr size_t kMostTriangles = 250;

struct Place {
  const krToolPosition* position;
  krPositionTiltInfo* info;
  bool isColliding = false;  // there, or on the way to there
};

std::vector<Place> CollectPlaces(krCut& cut, krPositionTiltInfos& infos) {
  std::vector<Place> places;
  for (const auto& position : cut) places.push_back({position.get(), &infos[position]});
  return places;
}

bool WasFree(const krToolPosition& position, const krPositionTiltInfo& info) {
  return info.freeDirection == position.GetToolDir();
}

krPositionTiltInfo::krFreeWay MakeWay(const krToolPosition& from, const krToolPosition& to) {
  return {from.GetSphereCenter(), from.GetToolDir(), to.GetToolDir()};
}

template <class Function>
void ForEach(std::vector<Place>& places, const Function& check) {
  misc::krParallelForEach({}, places, check);
}

}  // namespace

bool krCutChecker::IsMoveColliding(const krToolPosition& from, const krToolPosition& to) const {
  return meshes_.CheckMove({GetFrame(from), GetFrame(to)});
}

// In steps along the cut, then at once, as machines may take it.
bool krCutChecker::IsMoveToNextColliding(const krCut& cut, const krToolPosition& from,
                                         const krToolPosition& to) const {
  const double length = to.GetHeight() - from.GetHeight();
  const double turn = mathdef::SafeAcos(from.GetToolDir().Dot(to.GetToolDir()), 1e-9);
  const int steps = static_cast<int>(
      std::ceil(std::max(length / (kLongestMove * params_.impellerSize), turn / kLongestTurn)));
  if (steps > 1) {
    std::shared_ptr<krToolPosition> last;
    for (int i = 1; i < steps; ++i) {
      const auto next = cut.GetPointByHeight(from.GetHeight() + length * i / steps);
      if (IsMoveColliding(last ? *last : from, *next)) return true;
      last = next;
    }
    if (IsMoveColliding(*last, to)) return true;
  }
  return IsMoveColliding(from, to);
}

bool krCutChecker::CheckCutAndSwell(krCut& cut) const {
  for (const auto& position : cut) position->isColliding = false;
  bool isFree = true;
  const auto mark = [&](krToolPosition& from, krToolPosition& to) {
    from.isColliding = to.isColliding = true;
    isFree = false;
  };
  std::vector<krToolPosition*> path;  // a run of moves of which one end at least may still turn
  const auto checkMoves = [&] {
    std::vector<cc::krStaticPos> frames;
    if (path.size() > 1) {
      for (const krToolPosition* position : path) frames.push_back(GetFrame(*position));
    }
    const std::vector<bool> isColliding = cc::krMoveSeries(std::move(frames)).CheckMoves(meshes_);
    for (size_t i = 0; i < isColliding.size(); ++i) {
      if (isColliding[i]) mark(*path[i], *path[i + 1]);
    }
    path.clear();
  };
  for (const auto& position : cut) {
    krToolPosition& to = *position;
    if (!to.keepsDirection && !(tilter_.LiesAlongBlade(to) && tilter_.KeepsAxisLimit(to))) mark(to, to);
    if (params_.checkPositionsOnly) {
      if (!to.keepsDirection && meshes_.CheckPosition(GetFrame(to))) mark(to, to);
      continue;
    }
    if (!path.empty() && path.back()->keepsDirection && to.keepsDirection) checkMoves();
    path.push_back(&to);
  }
  checkMoves();
  cut.SwellFlagByHeight(&krToolPosition::isColliding, params_.swellDistance);
  for (const auto& position : cut) position->keepsDirection |= !position->isColliding;
  return isFree;
}

// The ball rests on the part, and between the positions of a cut it may lie a little deeper than at them,
// however the tool leans.
krCutChecker::Contact krCutChecker::GetContact(const krToolPosition& position, uint64_t triangle) const {
  const double deeper = 0.25 * params_.calcTolerance;
  const auto& entries = meshes_.GetEntries();
  const auto& entry =
      *std::prev(std::ranges::upper_bound(entries, triangle, {}, &cc::krCollOpMeshSet::Entry::firstTriangle));
  const double reach = params_.staticPosCreator->toolCenterToTipDist + entry.offsets.GetOffsetValue();
  const cc::collTri& corners = meshes_.GetTriangleByIndex(triangle);
  const krToolPosition::Point& center = position.GetSphereCenter();
  const krToolPosition::Point away =
      center - cadcam::ClosestPointOnTriangle3d({corners.p0, corners.p1, corners.p2}, center);
  const double distance = away.Length();
  if (distance > reach) return Contact::Body;
  if (distance < reach - deeper) return entry.manager.GetParams().checkTip ? Contact::Tip : Contact::Body;
  // What stands above the ball may lean into the same triangle.
  cc::krStaticPos beside = GetFrame(position);
  beside.point += away * ((reach + deeper / 2) / distance - 1);
  const auto& touched = entry.mesh->GetTriangles()[triangle - entry.firstTriangle];
  return cc::IsTouching(entry.tool->GetPrimitives(), beside, touched) ? Contact::Body : Contact::Rest;
}

bool krCutChecker::IsTiltColliding(const krToolPosition& position) {
  return meshes_.CheckPositionParts(GetFrame(position)) &&
         std::ranges::any_of(meshes_.GetCollidingTriangles(), [&](uint64_t triangle) {
           return GetContact(position, triangle) != Contact::Rest;
         });
}

bool krCutChecker::IsTipInPart(const krToolPosition& position) const {
  const krToolPosition::Point& center = position.GetSphereCenter();
  return std::ranges::any_of(meshes_.GetEntries(), [&](const cc::krCollOpMeshSet::Entry& entry) {
    const double reach = params_.staticPosCreator->toolCenterToTipDist + entry.offsets.GetOffsetValue();
    return entry.manager.GetParams().checkTip &&
           entry.mesh->GetTree().Visit(
               [&](const auto& box) { return box.GetSquaredDistance(center) < reach * reach; },
               [&](uint32_t number, const cc::collTri&) {
                 return GetContact(position, entry.firstTriangle + number) == Contact::Tip &&
                        cc::IsTouching(entry.tool->GetPrimitives(), GetFrame(position),
                                       entry.mesh->GetTriangles()[number]);
               });
  });
}

bool krCutChecker::IsHolderColliding(const cc::krDynamicPos& way) const {
  return std::ranges::any_of(meshes_.GetEntries(), [&](const cc::krCollOpMeshSet::Entry& entry) {
    const auto isColliding = [&](cc::krCollTool::Part part) {
      return cc::CheckMove(*entry.mesh, entry.tool->GetPrimitives(part), way);
    };
    return isColliding(cc::krCollTool::Holder) || isColliding(cc::krCollTool::Arbor);
  });
}

// On short ways, where the ball often touches something between two free positions. A long tool that turns
// there still sweeps its shank far: steps are as short as its far end needs them. Holders have corners, which
// pass those of clamps between any steps; unlike the shank they never lie along what the ball rests on.
bool krCutChecker::IsTiltCollidingBetween(const krCut& cut, const krToolPosition& from,
                                          const krToolPosition& to) {
  constexpr int kFewestSteps = 4;
  const double length = to.GetHeight() - from.GetHeight(), shortWay = kShortWay * params_.impellerSize;
  if (length > shortWay || IsHolderColliding({GetFrame(from), GetFrame(to)})) return true;
  const double swing = meshes_.GetMaxPositionDistance(GetFrame(from), GetFrame(to));
  const int steps = std::max(kFewestSteps, static_cast<int>(std::ceil(2 * swing / shortWay)));
  for (int i = 1; i < steps; ++i) {
    // The tool goes straight, while the cut may bend between the two.
    const double part = static_cast<double>(i) / steps;
    const auto between = cut.GetPointByHeight(from.GetHeight() + length * part);
    between->SetSphereCenter(from.GetSphereCenter() + (to.GetSphereCenter() - from.GetSphereCenter()) * part);
    // On the spot the height doesn't tell how far it has turned.
    if (length <= 0)
      between->SetToolDir((from.GetToolDir() * (1 - part) + to.GetToolDir() * part).Normalized());
    if (IsTiltColliding(*between)) return true;
  }
  return false;
}

void krCutChecker::RemoveTouchedDirections(const krToolPosition& position, krPositionTiltInfo& info) {
  const auto& triangles = meshes_.GetCollidingTriangles();
  const auto isInTip = [&](uint64_t triangle) { return GetContact(position, triangle) == Contact::Tip; };
  if (std::ranges::any_of(triangles, isInTip)) return info.rawMap.Clear();
  const collMap::krTiltRotaryMapCreator& creator = *params_.mapCreator;
  collMap::krDirectionMap map(creator.GetSectorTable(), info.rawMap);
  const size_t step = triangles.size() / kMostTriangles + 1;
  for (size_t i = 0; i < triangles.size(); ++i) {
    const uint64_t triangle = triangles[i];
    const double widening = std::ldexp(kFirstWidening, info.hits[triangle]++);
    if (i % step != 0) continue;
    // Touched again and again, whatever the direction: the ball lies in the part.
    if (widening >= mathdef::kPi) return info.rawMap.Clear();
    const uint32_t mesh = params_.checkedMeshes.GetMeshId(triangle);
    const cc::collTri& corners = meshes_.GetTriangleByIndex(triangle);
    creator.AddTriangle(map, position.GetSphereCenter(), params_.mapMeshes.GetFirstTriangle(mesh),
                        {corners.p0, corners.p1, corners.p2}, widening + info.clearance);
  }
  info.rawMap = Intersect(info.rawMap, map.ToSweepPolySet(0, creator.GetSectorTable().GetStep() / 2));
  info.sideTiltSet = false;
}

std::optional<krToolPosition::Point> krCutChecker::FindFreeDirection(const krToolPosition& position,
                                                                     const krAnglePair& wanted,
                                                                     krPositionTiltInfo& info) {
  krToolPosition turned = position;
  for (int pass = 0; pass < kMostTurns && !info.rawMap.IsEmpty(); ++pass) {
    turned.SetToolDir(DirectionFromAngles(tilter_.GetFrame(), FindNearestDirection(info.rawMap, wanted)));
    if (!IsTiltColliding(turned)) return turned.GetToolDir();
    RemoveTouchedDirections(turned, info);
  }
  return {};
}

std::optional<krToolPosition::Point> krCutChecker::FindFreeDirection(const krToolPosition& position,
                                                                     const collMap::krSweepPolySet& region,
                                                                     const krAnglePair& wanted) {
  krPositionTiltInfo info(position, false);
  info.rawMap = region;
  return FindFreeDirection(position, wanted, info);
}

bool krCutChecker::CheckSampleDirections(krCut& cut, krPositionTiltInfos& infos, bool isLastResort) {
  bool isFree = true;
  for (const auto& position : cut) {
    krPositionTiltInfo& info = infos[position];
    if (!info.hasMap || info.keepDirection || WasFree(*position, info)) continue;
    if (!IsTiltColliding(*position)) {
      info.freeDirection = position->GetToolDir();
      continue;
    }
    isFree = false;
    if (isLastResort) {
      info.rawMap.Clear();
    } else {
      RemoveTouchedDirections(*position, info);
      FindFreeDirection(*position, AnglesFromDirection(tilter_.GetFrame(), position->GetToolDir()), info);
    }
  }
  return isFree;
}

bool krCutChecker::CheckUnsampledPositions(krCut& cut, krPositionTiltInfos& infos) const {
  std::vector<Place> places = CollectPlaces(cut, infos);
  ForEach(places, [&](Place& place) {
    if (place.info->hasMap || place.info->keepDirection || WasFree(*place.position, *place.info)) return;
    place.isColliding = !tilter_.LiesAlongBlade(*place.position) ||
                        !tilter_.KeepsAxisLimit(*place.position) ||
                        meshes_.CheckPosition(GetFrame(*place.position));
    if (!place.isColliding) place.info->freeDirection = place.position->GetToolDir();
  });
  bool isFree = true;
  std::vector<krPositionTiltInfo*> run;  // colliding positions since the last sample
  for (const Place& place : places) {
    if (place.info->hasMap) {
      if (!run.empty()) run[run.size() / 2]->hasMap = true;
      run.clear();
    } else if (place.isColliding) {
      run.push_back(place.info);
      isFree = false;
    }
  }
  return isFree;
}

bool krCutChecker::CheckMovesBetweenNeighbours(krCut& cut, krPositionTiltInfos& infos) const {
  if (params_.checkPositionsOnly) return true;
  std::vector<Place> places = CollectPlaces(cut, infos);
  const auto isLeftOut = [](const krPositionTiltInfo& a, const krPositionTiltInfo& b) {
    return (a.hasMap && b.hasMap) || (a.keepDirection && b.keepDirection);
  };
  ForEach(places, [&](Place& to) {
    if (&to == &places.front()) return;
    const Place& from = *(&to - 1);
    const krPositionTiltInfo::krFreeWay way = MakeWay(*from.position, *to.position);
    if (isLeftOut(*from.info, *to.info) || to.info->freeWay == way) return;
    to.isColliding = IsMoveToNextColliding(cut, *from.position, *to.position);
    if (!to.isColliding) to.info->freeWay = way;
  });
  bool isFree = true;
  for (size_t i = 1; i < places.size(); ++i) {
    krPositionTiltInfo &a = *places[i - 1].info, &b = *places[i].info;
    if (!places[i].isColliding || isLeftOut(a, b)) continue;
    a.hasMap = b.hasMap = true;
    isFree = false;
  }
  return isFree;
}

bool krCutChecker::CheckGapsBetweenSamples(krCut& cut, krPositionTiltInfos& infos) {
  if (params_.checkPositionsOnly) return true;
  bool isFree = true;
  std::vector<krPositionTiltInfo*> turns;
  for (auto from = cut.begin(), to = from; from != cut.end() && ++to != cut.end(); from = to) {
    const krToolPosition &a = **from, &b = **to;
    const krPositionTiltInfo& infoA = infos[*from];
    krPositionTiltInfo& infoB = infos[*to];
    // Kept neighbours were checked before, unless they are the given ends of a cut with nothing between them.
    const bool areKept = infoA.keepDirection && infoB.keepDirection;
    if (!infoA.hasMap || !infoB.hasMap || (areKept && cut.size() > 2)) continue;
    // A long tool that turns on the spot may still sweep through something.
    if ((b.GetSphereCenter() - a.GetSphereCenter()).Length() < params_.calcTolerance &&
        !IsTiltCollidingBetween(cut, a, b))
      continue;
    if (!areKept && b.GetHeight() - a.GetHeight() < kShortWay * params_.impellerSize &&
        a.GetToolDir().Dot(b.GetToolDir()) < std::cos(kTurnOnTheSpot)) {
      turns.push_back(&infoB);
      continue;
    }
    const krPositionTiltInfo::krFreeWay way = MakeWay(a, b);
    if (infoB.freeWay == way) continue;
    if (!IsMoveToNextColliding(cut, a, b) || !IsTiltCollidingBetween(cut, a, b)) {
      infoB.freeWay = way;
      continue;
    }
    const auto added = cut.AddInterpolatedPointByHeight((a.GetHeight() + b.GetHeight()) / 2);
    isFree = false;
    if (added == from || added == to) {
      infoB.splitBefore = true;
      continue;
    }
    infos.Add(*added, *from, *to);
    to = added;  // the second half comes next
  }
  if (isFree) {
    for (krPositionTiltInfo* info : turns) info->splitBefore = true;
  }
  return isFree;
}

}  // namespace RotConfSpace
