/*
 * Decides whether the mill collides at a place of a layer, with exceptions for narrow grooves that
 * it may enter although the plain check says no. MappedCheck looks up what its map knows, and
 * otherwise passes heights within a groove's range to the groove check and the others to the mesh
 * check it inherits. GrooveCheck overrules a collision where a second check, the roomy one, finds
 * a free passage with walls on both sides.
 */
#include "toolpathstrategies/rotary/groovecheck.h"

#include <algorithm>
#include <array>

#include "mathdef/krangles.h"
#include "misc/threads/kropenmpparams.h"
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace kr::Rotary {

MappedCheck::MappedCheck(const misc::krAutoPointer<RotConfSpace::krLayerDefinition>& layer,
                         const cc::krCollOpMeshSet& body, const MapPointer& map,
                         const std::vector<rotary::NarrowGroove>& grooves, const CheckPointer& grooveCheck)
    : krCollCheck2ManifoldTriMesh(layer, body, krOpenMPParams::GetWorkerCount()),
      map_(map),
      grooves_(grooves),
      grooveCheck_(grooveCheck) {}

// The map comes first, as its answer spares a check of the body. CheckFrom() keeps the same order,
// so that both agree on a place.
bool MappedCheck::Check(double u, double v) {
  const std::optional<krStretch> known = map_->Find(u, v);
  if (known) return known->collides;
  return IsInGroove(v) ? grooveCheck_->Check(u, v) : krCollCheck2ManifoldTriMesh::Check(u, v);
}

MappedCheck::krStretch MappedCheck::CheckFrom(double u, double v) {
  const std::optional<krStretch> known = map_->Find(u, v);
  if (known) return *known;
  return IsInGroove(v) ? grooveCheck_->CheckFrom(u, v) : krCollCheck2ManifoldTriMesh::CheckFrom(u, v);
}

void MappedCheck::NarrowDown(double v, double& free, double& colliding,
                             const std::function<bool()>& isShort) {
  if (IsInGroove(v)) return grooveCheck_->NarrowDown(v, free, colliding, isShort);
  krCollCheck2ManifoldTriMesh::NarrowDown(v, free, colliding, isShort);
}

// Only the height is compared, ends included. Places at that height elsewhere round the axis go to
// the groove check too, which looks for itself whether they lie in a groove.
bool MappedCheck::IsInGroove(double v) const {
  return std::ranges::any_of(grooves_,
                             [=](const auto& groove) { return groove.low <= v && v <= groove.high; });
}

GrooveCheck::GrooveCheck(const misc::krAutoPointer<RotConfSpace::krLayerDefinition>& layer,
                         const cc::krCollOpMeshSet& body, const CheckPointer& roomyCheck,
                         const std::vector<GrooveCourse>& courses)
    : krCollCheck2ManifoldTriMesh(layer, body, krOpenMPParams::GetWorkerCount()),
      roomyCheck_(roomyCheck),
      courses_(courses) {}

bool GrooveCheck::Check(double u, double v) {
  // The groove is looked for only after a collision, as that takes several further checks.
  return krCollCheck2ManifoldTriMesh::Check(u, v) && !IsInGroove(u, v);
}

// Where the mill collides there may be a groove on the way.
GrooveCheck::krStretch GrooveCheck::CheckFrom(double u, double v) {
  const krStretch stretch = krCollCheck2ManifoldTriMesh::CheckFrom(u, v);
  // A collision is reported for this place alone, by ending the stretch at u, so that the caller
  // asks again further on. Free stretches stay as they are, since a groove never makes a free
  // place collide.
  return stretch.collides ? krStretch{!IsInGroove(u, v), u} : stretch;
}

void GrooveCheck::NarrowDown(double v, double& free, double& colliding,
                             const std::function<bool()>& isShort) {
  // The halving asks this class's Check(), so the border it finds takes grooves into account.
  HalveWay(free, colliding, isShort, [&](double u) { return Check(u, v); });
}

bool GrooveCheck::IsInGroove(double u, double v) const {
  return !roomyCheck_->Check(u, v) && std::ranges::any_of(courses_, [&](const GrooveCourse& course) {
    const auto& [along, aside, across, low, high] = course;
    if (v < low || high < v) return false;
    const auto collides = [&](double far, double beside) {
      // The angle is wrapped into one turn, as steps may cross the seam; the height isn't.
      return roomyCheck_->Check(mathdef::PositiveModulo(u + far * along.u + beside * aside.u, kTurn),
                                v + far * along.v + beside * aside.v);
    };
    // The groove must be free one step ahead and behind, and closed on both sides.
    if (collides(-1, 0) || collides(1, 0) || !collides(0, -across) || !collides(0, across)) return false;
    // A groove is as narrow some way before its end.
    constexpr double kSomeWay = 16;
    // If the mill is blocked 16 steps ahead, the groove ends there, and 16 steps behind there must
    // be walls one step to either side. The same holds the other way round. Where both far places
    // are free, nothing more is asked.
    return std::ranges::none_of(std::array{-kSomeWay, kSomeWay}, [&](double way) {
      return collides(way, 0) && (!collides(-way, -1) || !collides(-way, 1));
    });
  });
}

}  // namespace kr::Rotary
