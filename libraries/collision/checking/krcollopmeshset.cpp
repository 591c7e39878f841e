/*
 * Checks one tool against several meshes, each with its own offsets and so its own shape of the
 * tool, and numbers the triangles of all meshes in one sequence. CheckPositionParts and
 * CheckPositionWithOffset search the meshes and fill colliding_; the CollectCollisions functions
 * only test again what it holds, so they need such a search or SetCollidingTriangles first. They
 * go through it mesh by mesh, which is why colliding_ is kept in ascending order. The functions
 * that take the centre of a ball, and CheckNear, count on each tool being a single sphere, which
 * GetBallHeight finds out.
 */
#include "collision/checking/krcollopmeshset.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "collision/checking/krcheckcolltool.h"
#include "misc/settings/krkeyextractor.h"

namespace cc {

namespace {

// The whole tool counts, from its tip to the top of the highest part that is checked.
double GetCheckedLength(const cadcam::krTool& tool, const krCollOpPartsParams& parts) {
  int mask = cadcam::ShoulderParts;
  if (parts.checkArbor || parts.checkHolder) mask |= cadcam::ArborPart;
  if (parts.checkHolder) mask |= cadcam::HolderPart;
  return tool.GetPartsLength(mask);
}

// Needs a sphere as the first primitive, since the result of As isn't tested for null here.
double GetBallRadius(const krCollOpMeshSet::Entry& entry) {
  return entry.tool->GetPrimitives()[0].GetPiece().As<krCollSphere>()->radius;
}

double GetDistance(const collTri& triangle, const krStaticPos::Point& point) {
  return cadcam::Distance(cadcam::ClosestPointOnTriangle3d(triangle, point), point);
}

// Rounding may hide so much.
constexpr double kUnsure = 1e-6;

krCollOpToolParams AddOffsets(const krCollOpToolParams& own, const krCollOpToolParams& further) {
  own.GetOffsetValue();  // both raise if they have none
  further.GetOffsetValue();
  return own + further;
}

}  // namespace

krCollOpMeshSet::krCollOpMeshSet(const ToolPointer& tool, const krCollOpPartsParams& parts,
                                 bool hasRoughOffsets)
    : toolLength_(GetCheckedLength(*tool, parts)),
      tool_(tool),
      parts_(parts),
      hasRoughOffsets_(hasRoughOffsets) {}

// The count before the entry is added becomes its first number: after meshes with 100 and 50
// triangles the next starts at 150. Appending keeps the earlier numbers valid, but not references
// to entries.
void krCollOpMeshSet::AddMesh(const MeshPointer& mesh, const krCollOpToolParams& offsets, double tolerance,
                              const std::optional<krCollOpPartsParams>& parts) {
  mesh.GetChecked();
  Entry entry{GetTriangleCount(), offsets, mesh, tolerance, krToolManager(tolerance, hasRoughOffsets_), {}};
  entry.manager.SetTool(tool_, parts.value_or(parts_), tool_->GetUnits(), false);
  entry.tool = entry.manager.GetCollTool(offsets);
  entries_.push_back(std::move(entry));
}

uint64_t krCollOpMeshSet::GetTriangleCount() const {
  return entries_.empty() ? 0 : entries_.back().firstTriangle + entries_.back().mesh->GetTriangles().size();
}

// Earlier entries return first, so the subtraction can't go below zero: with meshes of 100 and 50
// triangles, 120 is triangle 20 of the second and 150 raises.
const collTri& krCollOpMeshSet::GetTriangleByIndex(uint64_t index) const {
  for (const Entry& entry : entries_) {
    const auto& triangles = entry.mesh->GetTriangles();
    if (index < entry.firstTriangle + triangles.size()) return triangles[index - entry.firstTriangle];
  }
  throw misc::krException(0, L"GetTriangleByIndex: index out of range");
}

bool krCollOpMeshSet::WidensUpwards() const {
  return std::all_of(entries_.begin(), entries_.end(),
                     [](const Entry& entry) { return entry.tool->WidensUpwards(); });
}

bool krCollOpMeshSet::CheckPosition(const krStaticPos& position) const {
  return std::any_of(entries_.begin(), entries_.end(), [&](const Entry& entry) {
    return cc::CheckPosition(*entry.mesh, entry.tool->GetPrimitives(), position);
  });
}

// Takes the triangle touched last as a hint and tries it first; if it is still touched, no mesh
// has to be searched.
bool krCollOpMeshSet::CheckPosition(const krStaticPos& position, int64_t& lastTouched) const {
  // Set to -1 at once, so that it holds after a free result and after an exception too.
  const int64_t last = std::exchange(lastTouched, -1);
  for (const Entry& entry : entries_) {
    const int64_t number = last - static_cast<int64_t>(entry.firstTriangle);
    const auto& triangles = entry.mesh->GetTriangles();
    if (last < 0 || number < 0 || number >= static_cast<int64_t>(triangles.size())) continue;
    // The number belongs to this entry alone, so a miss ends the loop and leads to the full
    // search.
    if (!IsTouching(entry.tool->GetPrimitives(), position, triangles[number])) break;
    lastTouched = last;
    return true;
  }
  return std::any_of(entries_.begin(), entries_.end(), [&](const Entry& entry) {
    uint32_t touched = 0;
    if (!cc::CheckPosition(*entry.mesh, entry.tool->GetPrimitives(), position, &touched)) return false;
    lastTouched = static_cast<int64_t>(entry.firstTriangle + touched);
    return true;
  });
}

bool krCollOpMeshSet::CheckMove(const krDynamicPos& move) const {
  return std::any_of(entries_.begin(), entries_.end(), [&](const Entry& entry) {
    return cc::CheckMove(*entry.mesh, entry.tool->GetPrimitives(), move);
  });
}

// Entries come in order and GetCollidingTriangles sorts within each, so colliding_ is ascending
// without sorting here.
template <class ToolOf>
bool krCollOpMeshSet::CheckAll(const krStaticPos& position, const ToolOf& toolOf) {
  colliding_.clear();
  for (Entry& entry : entries_) {
    const krCollToolPointer tool = toolOf(entry);
    for (const uint32_t triangle : cc::GetCollidingTriangles(*entry.mesh, tool->GetPrimitives(), position)) {
      colliding_.push_back(entry.firstTriangle + triangle);
    }
  }
  return !colliding_.empty();
}

// Splits colliding_ into one run per mesh: with 100 and 50 triangles, 5, 99 and 120 become 5 and
// 99 for the first mesh and triangle 20 for the second. New collisions aren't found, and an empty
// list gives false.
template <class ToolOf>
bool krCollOpMeshSet::CheckRemembered(const krStaticPos& position, const ToolOf& toolOf) {
  Triangles still;
  auto next = colliding_.begin();
  for (Entry& entry : entries_) {
    const auto& triangles = entry.mesh->GetTriangles();
    const auto end = std::lower_bound(next, colliding_.end(), entry.firstTriangle + triangles.size());
    if (next == end) continue;
    const krCollToolPointer tool = toolOf(entry);
    std::copy_if(next, end, std::back_inserter(still), [&](uint64_t triangle) {
      return IsTouching(tool->GetPrimitives(), position, triangles[triangle - entry.firstTriangle]);
    });
    next = end;
  }
  // The old list stays when nothing is touched any more, so it can be tried again at another
  // position.
  if (still.empty()) return false;
  colliding_.swap(still);
  return true;
}

bool krCollOpMeshSet::CheckPositionParts(const krStaticPos& position) {
  // Far fewer triangles are near a ball than in the box round it.
  if (const std::optional<double> height = GetBallHeight()) {
    colliding_ = FindNear(position.point + position.axis * *height, 0);
    std::erase_if(colliding_, [&](uint64_t triangle) {
      const Entry& entry = GetEntry(triangle);
      return !IsTouching(entry.tool->GetPrimitives(), position,
                         entry.mesh->GetTriangles()[triangle - entry.firstTriangle]);
    });
    // FindNear gives them in the order of its walk, but CheckRemembered needs them ascending.
    std::ranges::sort(colliding_);
    return !colliding_.empty();
  }
  return CheckAll(position, [](const Entry& entry) { return entry.tool; });
}

bool krCollOpMeshSet::CollectCollisions(const krStaticPos& position) {
  return CheckRemembered(position, [](const Entry& entry) { return entry.tool; });
}

// The offsets are added to each mesh's own. If one is lacking, AddOffsets raises after colliding_
// was cleared, so the old list is gone then.
bool krCollOpMeshSet::CheckPositionWithOffset(const krStaticPos& position, const krCollOpToolParams& offsets,
                                              double angle) {
  return CheckAll(position, [&](Entry& entry) {
    return entry.manager.GetCollToolForOffset(AddOffsets(entry.offsets, offsets), angle);
  });
}

bool krCollOpMeshSet::CollectCollisionsWithOffset(const krStaticPos& position,
                                                  const krCollOpToolParams& offsets) {
  return CheckRemembered(
      position, [&](Entry& entry) { return entry.manager.GetCollTool(AddOffsets(entry.offsets, offsets)); });
}

bool krCollOpMeshSet::CollectCollisionsWithOffsetAndTurn(const krStaticPos& position,
                                                         const krCollOpToolParams& offsets, double angle) {
  return CheckRemembered(position, [&](Entry& entry) {
    return entry.manager.GetCollToolForOffset(AddOffsets(entry.offsets, offsets), angle);
  });
}

// Restores the order that CheckRemembered and GetFirstCollidingIndex rely on, whatever the caller
// passes.
void krCollOpMeshSet::SetCollidingTriangles(Triangles triangles) {
  std::sort(triangles.begin(), triangles.end());
  triangles.erase(std::unique(triangles.begin(), triangles.end()), triangles.end());
  colliding_.swap(triangles);
}

int64_t krCollOpMeshSet::GetFirstCollidingIndex() const {
  return colliding_.empty() ? -1 : static_cast<int64_t>(colliding_.front());
}

// Gives the centre's height above the tip, so z -1 and radius 6 give 5, or nothing if there are no
// meshes or some tool isn't a single sphere without cut and bore. With several meshes the highest
// centre counts.
std::optional<double> krCollOpMeshSet::GetBallHeight() const {
  std::optional<double> height;
  for (const Entry& entry : entries_) {
    const krCollPrimitives primitives = entry.tool->GetPrimitives();
    if (primitives.size() != 1) return {};
    const krCollPiece& piece = primitives[0].GetPiece();
    const auto* sphere = piece.As<krCollSphere>();
    if (!sphere || piece.cut || piece.bore) return {};
    height = std::max(height.value_or(0), piece.z + sphere->radius);
  }
  return height;
}

// Answers for all centres within reach of this one. With radius 5 and reach 1, a triangle nearer
// than 4 is touched from each of them, nothing nearer than 6 means from none, and 5 leaves it
// open. One mesh is enough for Everywhere, while Nowhere needs all.
krCollOpMeshSet::Touch krCollOpMeshSet::CheckBall(const krStaticPos::Point& centre, double reach) const {
  bool isFree = true;
  for (const Entry& entry : entries_) {
    // Without the clamp a reach beyond the radius would square to a positive limit; at 0
    // Everywhere can't come out.
    const double radius = GetBallRadius(entry), inside = std::max(0.0, radius - reach),
                 enough = inside * inside;
    const double farthest = (radius + reach) * (radius + reach);
    double nearest = farthest;
    // The limit of -1 lies below every squared distance, so the search can stop at its first find.
    // What it then misses may turn Everywhere into Unknown, but never gives a wrong certainty.
    entry.mesh->GetTree().VisitNearest(
        [&](const auto& box) { return box.GetSquaredDistance(centre); },
        // Nearer boxes come first: what is found there decides, and the others hardly ever know better.
        [&] { return nearest < farthest ? -1 : farthest; },
        [&](uint32_t, const collTri& triangle) {
          nearest = std::min(
              nearest, cadcam::SquaredDistance(cadcam::ClosestPointOnTriangle3d(triangle, centre), centre));
        });
    if (nearest < enough) return Touch::Everywhere;
    isFree &= nearest == farthest;
  }
  return isFree ? Touch::Nowhere : Touch::Unknown;
}

krCollOpMeshSet::Triangles krCollOpMeshSet::FindNearest(const krStaticPos::Point& centre, double reach,
                                                        double farther) const {
  std::vector<std::pair<double, uint64_t>> found;
  double nearest = reach;
  for (const Entry& entry : entries_) {
    const double radius = GetBallRadius(entry);
    // Clamped because a negative sum would grow again when squared.
    const auto getFarthest = [&] { return std::max(0.0, radius + nearest + farther); };
    double farthest = getFarthest() * getFarthest();
    entry.mesh->GetTree().VisitNearest(
        [&](const auto& box) { return box.GetSquaredDistance(centre); }, [&] { return farthest; },
        [&](uint32_t number, const collTri& triangle) {
          const double squared =
              cadcam::SquaredDistance(cadcam::ClosestPointOnTriangle3d(triangle, centre), centre);
          if (squared > farthest) return;
          const double distance = std::sqrt(squared) - radius;
          found.emplace_back(distance, entry.firstTriangle + number);
          if (distance >= nearest) return;
          nearest = distance;
          farthest = getFarthest() * getFarthest();
        });
  }
  Triangles triangles;
  if (nearest == reach) return triangles;
  std::unordered_set<uint64_t> named;
  const auto isRepeated = [&](uint64_t triangle) {
    return GetEntry(triangle).mesh->GetTree().HasPieces() && !named.insert(triangle).second;
  };
  for (const auto& [distance, triangle] : found) {
    // The distance comes first: a part too far away must not enter its triangle in named, or a
    // nearer part would be dropped as a repeat.
    if (distance <= nearest + farther && !isRepeated(triangle)) triangles.push_back(triangle);
  }
  return triangles;
}

// Picks the triangle nearest to the ball's surface, the first among equals. An empty list gives
// the Contact as it was constructed.
krCollOpMeshSet::Contact krCollOpMeshSet::GetContact(const krStaticPos::Point& centre,
                                                     const Triangles& triangles) const {
  Contact contact;
  for (const uint64_t number : triangles) {
    const Entry& entry = GetEntry(number);
    const collTri& triangle = entry.mesh->GetTriangles()[number - entry.firstTriangle];
    const krStaticPos::Point away = centre - cadcam::ClosestPointOnTriangle3d(triangle, centre);
    const double distance = away.Length() - GetBallRadius(entry);
    if (distance < contact.distance) contact = {distance, away, number};
  }
  return contact;
}

// Takes the last entry that starts at or before the triangle: with starts 0 and 100, 99 is in the
// first and 100 in the second. The number must be below GetTriangleCount.
const krCollOpMeshSet::Entry& krCollOpMeshSet::GetEntry(uint64_t triangle) const {
  return *std::prev(std::ranges::upper_bound(entries_, triangle, {}, &Entry::firstTriangle));
}

krCollOpMeshSet::Triangles krCollOpMeshSet::FindNear(const krStaticPos::Point& centre, double reach) const {
  Triangles near;
  for (const Entry& entry : entries_) {
    const double farthest = GetBallRadius(entry) + reach + kUnsure;
    // Repeats are sought only among this mesh's finds, since numbers of other meshes differ.
    const size_t first = near.size();
    entry.mesh->GetTree().Visit(
        [&](const auto& box) { return box.GetSquaredDistance(centre) <= farthest * farthest; },
        [&](uint32_t number, const collTri& part) {
          // Long triangles come in several parts.
          const uint64_t triangle = entry.firstTriangle + number;
          if (GetDistance(part, centre) <= farthest &&
              std::find(near.begin() + static_cast<std::ptrdiff_t>(first), near.end(), triangle) ==
                  near.end())
            near.push_back(triangle);
          return false;
        });
  }
  return near;
}

// Thins out near in place while testing it: after a free result only triangles within reach
// remain.
bool krCollOpMeshSet::CheckNear(const krStaticPos& position, double reach, Triangles& near) const {
  size_t kept = 0;
  for (size_t i = 0; i < near.size(); ++i) {
    const Entry& entry = GetEntry(near[i]);
    const collTri& triangle = entry.mesh->GetTriangles()[near[i] - entry.firstTriangle];
    const krCollPiece& ball = entry.tool->GetPrimitives()[0].GetPiece();
    const double radius = GetBallRadius(entry);
    const double distance =
        GetDistance(triangle, position.point + position.axis * (ball.z + radius)) - radius;
    // Within kUnsure of the surface the distance alone can't tell, so only there the exact test
    // decides.
    if (distance < -kUnsure ||
        (distance < kUnsure && IsTouching(entry.tool->GetPrimitives(), position, triangle))) {
      // Drops what was rejected so far but keeps the hit and all not yet tested: if of a, b, c, d
      // the second is too far and the third touches, a, c, d remain.
      near.erase(near.begin() + static_cast<std::ptrdiff_t>(kept),
                 near.begin() + static_cast<std::ptrdiff_t>(i));
      return true;
    }
    if (distance <= reach + kUnsure) near[kept++] = near[i];
  }
  near.resize(kept);
  return false;
}

// Along the axis the shift changes linearly from tip to top, so its length is greatest at one of
// the ends. If the tip stays and the axis turns by 90 degrees, a length of 100 gives about 141.
double krCollOpMeshSet::GetMaxPositionDistance(const krStaticPos& a, const krStaticPos& b) const {
  return std::max(Distance(a.point, b.point),
                  Distance(a.point + a.axis * toolLength_, b.point + b.axis * toolLength_));
}

misc::krstring krCollOpMeshSet::GetCacheKey() const {
  misc::krKeyExtractor key;
  for (const Entry& entry : entries_) {
    key << entry.offsets.innerOffset << entry.offsets.xyOffset << entry.offsets.zOffset << entry.tolerance;
    // Read from the manager because AddMesh may have given the mesh parts of its own.
    const krCollOpPartsParams& parts = entry.manager.GetParams();
    key << parts.checkArbor << parts.checkHolder << parts.checkCuttingPart << parts.checkShoulder
        << parts.checkExtender << parts.extenderLength;
    for (const auto* offsets : {&parts.holderOffsets, &parts.arborOffsets, &parts.shoulderOffsets}) {
      key << offsets->lower << offsets->upper << offsets->axial;
    }
    key << parts.checkTip << parts.clearance << parts.clipShift << parts.clipMinimum << parts.clipMaximum;
  }
  key << toolLength_ << hasRoughOffsets_;
  return key.GetKey();
}

}  // namespace cc
