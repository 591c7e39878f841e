/*
 * Checks the moves of a path against a set of meshes and tools, skipping whole stretches where a
 * piece has room enough. The constructor builds a pyramid of levels, in which a stretch bounds how
 * far the path strays from the straight move between its ends. CheckMoves then walks the path once
 * for each piece of each tool, and all these walks mark their hits in one shared vector.
 * CheckPiece moves up and down the levels, asking MayCollide about stretches and CheckMove about
 * single moves.
 */
#include "collision/checking/krmoveseries.h"

#include <algorithm>
#include <utility>

#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krmovingpiece.h"
#include "collision/primitives/krcontactfailure.h"

namespace cc {

namespace {

constexpr double kMostTurn = 0.5;  // of the axis on a stretch
// Where moves have to be checked one by one, so many pass before the next stretch is tried.
constexpr int kPause = 8;

// From the tip to the farthest point that a turn about it can move. A whole ball moves as its centre does;
// what is left of a cut one has a rim.
double GetLever(const krCollPrimitive& primitive) {
  const krCollPiece& piece = primitive.GetPiece();
  if (piece.As<krCollSphere>() && !piece.cut) return std::abs(detail_::Ball::GetHeight(primitive));
  return primitive.GetElement().GetHuellradius();
}

}  // namespace

// Five moves give levels of 5, 3, 2 and 1 stretches. A path of fewer than two positions has one
// empty level, and CheckMoves returns an empty answer.
krMoveSeries::krMoveSeries(std::vector<krStaticPos> path) : path_(std::move(path)) {
  std::vector<Stretch>& moves = levels_.emplace_back();
  for (size_t i = 1; i < path_.size(); ++i) {
    const krStaticPos &from = path_[i - 1], &to = path_[i];
    moves.push_back({Distance(from.point, to.point) + Distance(from.axis, to.axis), {}});
  }
  while (levels_.back().size() > 1) AddLevel();
}

void krMoveSeries::AddLevel() {
  // Refers into levels_, so nothing may be appended there before the last line of this method.
  const std::vector<Stretch>& parts = levels_.back();
  std::vector<Stretch> level;
  for (size_t i = 0; i < parts.size(); i += 2) {
    // An odd stretch at the end moves up unchanged. Its deviation stays valid because GetMove cuts
    // the end off at the last position, so it spans the same moves on both levels.
    if (i + 1 == parts.size()) {
      level.push_back(parts[i]);
      break;
    }
    const Stretch &a = parts[i], &b = parts[i + 1];
    constexpr double kUnknown = 1e150;  // its products are finite, too
    Stretch whole{a.length + b.length, {kUnknown, kUnknown}};
    // Stretch i of the level below begins at position i << level. With 8 positions and two levels
    // built, i = 2 gives first 4, middle 6 and last 7, cut down from 8.
    const size_t first = i << (levels_.size() - 1), middle = (i + 1) << (levels_.size() - 1),
                 last = std::min((i + 2) << (levels_.size() - 1), path_.size() - 1);
    const double turn =
        Distance(path_[first].axis, path_[middle].axis) + Distance(path_[middle].axis, path_[last].axis);
    // Also keeps the division below from a length of 0. A stretch that fails here keeps kUnknown,
    // and so do those built upon it, since deviations only grow on the way up.
    if (turn < kMostTurn && whole.length > 0 && whole.length < 1e300) {
      // The moves of both parts are farthest from the whole one where they meet.
      const prof::Tippunkt there =
          detail_::Motion({path_[first], path_[last]}).TippunktBei(a.length / whole.length);
      // The larger deviation of the halves plus the gap where they meet: 0.01 and 0.03 with a gap
      // of 0.05 give 0.08.
      whole.deviation = {
          std::max(a.deviation.tip, b.deviation.tip) + Distance(there.ursprung, path_[middle].point),
          std::max(a.deviation.axis, b.deviation.axis) + Distance(there.z, path_[middle].axis)};
    }
    level.push_back(whole);
  }
  levels_.push_back(std::move(level));
}

krDynamicPos krMoveSeries::GetMove(size_t level, size_t index) const {
  return {path_[index << level], path_[std::min((index + 1) << level, path_.size() - 1)]};
}

std::vector<bool> krMoveSeries::CheckMoves(const krCollOpMeshSet& meshes) const try {
  std::vector<bool> isColliding(levels_[0].size());
  for (const krCollOpMeshSet::Entry& entry : meshes.GetEntries()) {
    for (const krCollPrimitive& primitive : entry.tool->GetPrimitives())
      CheckPiece(*entry.mesh, primitive, isColliding);
  }
  return isColliding;
} catch (...) {
  ThrowContactFailure();
}

void krMoveSeries::CheckPiece(const CollOptMesh& mesh, const krCollPrimitive& primitive,
                              std::vector<bool>& isColliding) const {
  // Pieces that are meshes stay on level 0, where each move is checked by itself.
  const size_t count = levels_[0].size(), top = detail_::IsMesh(primitive) ? 0 : levels_.size() - 1;
  size_t level = top;
  int pause = 0;
  for (size_t i = 0; i < count;) {
    while (level > 0 && i % (size_t{1} << level) != 0) --level;
    // After a stretch that may collide on level 1, pause is 8, so eight single moves pass before
    // level 1 is tried again. A clean stretch raises the level by one, and the loop above lowers
    // it again where i isn't the beginning of so long a stretch.
    if (level == 0) {
      if (!isColliding[i]) isColliding[i] = CheckMove(mesh, {&primitive, 1}, GetMove(0, i));
      ++i;
      if (--pause <= 0) level = std::min<size_t>(1, top);
    } else if (MayCollide(mesh, primitive, level, i >> level)) {
      if (--level == 0) pause = kPause;
    } else {
      i += size_t{1} << level;
      level = std::min(level + 1, top);
    }
  }
}

bool krMoveSeries::MayCollide(const CollOptMesh& mesh, const krCollPrimitive& primitive, size_t level,
                              size_t index) const {
  const Deviation& deviation = levels_[level][index].deviation;
  // The most that any point of the piece strays from the straight move: a tip deviation of 0.02
  // and an axis deviation of 0.001 with a lever of 50 make 0.07.
  const double room = deviation.tip + deviation.axis * GetLever(primitive);
  // Written as a negation so that a NaN, too, leads on to the finer level.
  if (!(room < primitive.GetElement().GetHuellradius())) return true;
  const detail_::Motion motion(GetMove(level, index));
  // Keeps references to the motion and the primitive, so both must outlive it. Its answer is only
  // a bound: true sends the caller one level down and is no collision yet.
  const detail_::Moving piece(primitive, motion, 0, 1, room);
  return mesh.Visit(
      [&](const detail_::Box& box, const cadcam::krSlab& slab) { return piece.MayTouch(box, slab); },
      [&](uint32_t, const collTri& part) { return piece.MayTouch(part); });
}

}  // namespace cc
