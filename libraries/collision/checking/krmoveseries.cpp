#include "collision/checking/krmoveseries.h"

#include <algorithm>

#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krstandingpiece.h"
#include "collision/primitives/krcontactfailure.h"

namespace cc {

namespace {

// A room pays from a few moves on.
constexpr double kLeastGrowth = 4, kMostGrowth = 64;
constexpr int kPause = 8;

}  // namespace

krMoveSeries::krMoveSeries(const krCollOpMeshSet& meshes) {
  for (const krCollOpMeshSet::Entry& entry : meshes.GetEntries()) {
    for (const krCollPrimitive& primitive : entry.tool->GetPrimitives())
      pieces_.emplace_back(*entry.mesh, primitive);
  }
}

bool krMoveSeries::CheckMove(const krDynamicPos& move) {
  return std::ranges::any_of(pieces_, [&](Piece& piece) { return piece.CheckMove(move); });
}

krMoveSeries::Piece::Piece(const CollOptMesh& mesh, const krCollPrimitive& primitive)
    : mesh_(&mesh),
      primitive_(&primitive),
      height_(detail_::Ball::GetHeight(primitive)),
      radius_(primitive.GetPiece().As<krCollSphere>() ? 0 : detail_::Ball::GetRadius(primitive.GetPiece())),
      growth_(2 * kLeastGrowth) {}

bool krMoveSeries::Piece::CheckMove(const krDynamicPos& move) {
  if (room_ > 0 && GetWay(middle_, move) < room_) return false;
  if (pause_ > 0) {
    --pause_;
  } else if (FindRoom(move)) {
    return false;
  }
  return cc::CheckMove(*mesh_, {primitive_, 1}, move);
}

double krMoveSeries::Piece::GetWay(const krStaticPos& from, const krDynamicPos& move) const {
  const krStaticPos &start = move.GetStart(), &end = move.GetEnd();
  const auto centre = from.point + from.axis * height_;
  const double way = std::max(Distance(move.GetStartAxisPoint(height_), centre),
                              Distance(move.GetEndAxisPoint(height_), centre));
  const double turn = std::max(Distance(start.axis, from.axis), Distance(end.axis, from.axis));
  if (turn > 1) return 1e308;
  // While the axis turns its points leave the straight way between the ends.
  return way + turn * radius_ + std::abs(height_) * SquaredDistance(start.axis, end.axis) / 4;
}

bool krMoveSeries::Piece::FindRoom(const krDynamicPos& move) try {
  if (detail_::IsMesh(*primitive_)) return false;
  const krStaticPos& end = move.GetEnd();
  const double way = GetWay(end, move), room = growth_ * way;
  if (!(room > 0 && way < 1e300)) return false;
  const detail_::Standing piece(*primitive_, {end.point, end.axis});
  const bool isFree =
      !mesh_->GetTree().Visit([&](const detail_::Box& box) { return piece.MayComeWithin(room, box); },
                              [&](uint32_t, const collTri& part) { return piece.MayComeWithin(room, part); });
  if (isFree) {
    middle_ = end;
    room_ = room;
    growth_ = std::min(2 * growth_, kMostGrowth);
  } else {
    if (growth_ <= kLeastGrowth) pause_ = kPause;
    growth_ = std::max(growth_ / 2, kLeastGrowth);
  }
  return isFree;
} catch (...) {
  ThrowContactFailure();
}

}  // namespace cc
