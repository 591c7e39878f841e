/*
 * Keeps a run of moves on a stored helix, which is given or derived from an axis and a bulge.
 * Later insertions are tested against it, and scaling changes its lengths along with the start
 * move. The helix ends at the last move of the list, so most methods need at least one move.
 */
#include "cadcam/toolpath/krtpsectionfit.h"

#include "cadcam/toolpath/isinsertiononhelix.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using geoDef::Helix3d;
using geoDef::Vector3;
using Moves = std::span<const krTPSectionFit::Move>;

[[noreturn]] void Fail(const wchar_t* function, const wchar_t* message) {
  throw misc::krException(0, misc::krstring(L"cadcam::krTPHelixFit::") + function + L": " + message);
}

void RequireMoves(bool hasMoves, const wchar_t* function) {
  if (!hasMoves) Fail(function, L"Invalid helix fit parameters, empty list of points is not allowed");
}

Helix3d CreateHelix(const krTPSectionFit::Move& start, const Vector3& axis, double bulge, Moves moves) {
  // Checked here as well, since this runs before the other constructor's own check and back()
  // needs a move.
  RequireMoves(!moves.empty(), L"krTPHelixFit");
  const Vector3 p0(start->GetPosition()), p1(moves.back()->GetPosition());
  // The end is lowered by its height along the axis, so that the arc lies flat. With p0 (1,0,0),
  // p1 (-1,0,10) and axis z the height is 10 and the arc ends at (-1,0,0); a sweep of pi then
  // gives a rise of about 3.18 per radian.
  const double height = axis.Dot(p1 - p0);
  const geoDef::Arc3d arc = geoDef::CreateArcFromBulge(p0, p1 - height * axis, axis, bulge);
  return geoDef::CreateHelixFromArc(arc, height / arc.GetSweepAngle());
}

}  // namespace

krTPSectionFit::~krTPSectionFit() = default;

misc::krAutoPointer<krTPSectionFit> krTPPolyLineFit::Clone() const {
  return misc::MakeAutoPointer<krTPPolyLineFit>(*this);
}

krTPHelixFit::krTPHelixFit(const Move& start, const Helix3d& helix, double distanceTolerance,
                           double angleTolerance, Moves moves)
    : start_(start->Clone()),
      helix_(helix),
      distanceTolerance_(distanceTolerance),
      angleTolerance_(angleTolerance) {
  RequireMoves(!moves.empty(), L"krTPHelixFit");
  // The base method is named because the checked InsertMove refuses the first move.
  for (const Move& move : moves) krTPSectionFit::InsertMove(end(), move);
}

krTPHelixFit::krTPHelixFit(const Move& start, const Vector3& axis, double bulge, double distanceTolerance,
                           double angleTolerance, Moves moves)
    : krTPHelixFit(start, CreateHelix(start, axis, bulge, moves), distanceTolerance, angleTolerance, moves) {}

misc::krAutoPointer<krTPSectionFit> krTPHelixFit::Clone() const {
  return misc::MakeAutoPointer<krTPHelixFit>(*this);
}

void krTPHelixFit::ScaleShape(double factor) {
  // A cloned fit shares the start move with its source, so it gets its own before scaling.
  start_ = start_->Clone();
  start_->Scale(factor);
  auto frame = helix_.GetCoordSystem();
  frame.SetOrigin(factor * frame.GetOrigin());
  // Radius and rise are lengths and the sweep is not: factor 10 turns radius 2 and rise 0.5 into
  // 20 and 5.
  helix_ = {{factor * helix_.GetRadius(), helix_.GetSweepAngle(), factor * helix_.GetRisePerRadian()}, frame};
  distanceTolerance_ *= factor;
}

const Helix3d& krTPHelixFit::GetHelix() const {
  RequireMoves(GetMovesCount() > 0, L"GetHelix");
  return helix_;
}

void krTPHelixFit::AddMove(Move move) {
  // With moves a and b the new one goes between them. With one move or none, the position is the
  // first and InsertMove raises.
  InsertMove(GetMovesCount() > 0 ? std::prev(end()) : end(), std::move(move));
}

krTPHelixFit::iterator krTPHelixFit::InsertMove(const iterator& position, Move move) {
  // This also stops an empty list, whose begin is its end, before the moves ahead of the position
  // and at the end are read.
  if (position == begin())
    Fail(L"InsertMove", L"Moves can not be inserted before the first move of the helix");
  const krHelixOfMoves run{helix_, start_, *std::prev(end()), distanceTolerance_,
                           mathdef::CosDeg(angleTolerance_)};
  if (!IsInsertionOnHelix(run, move, *std::prev(position), *position)) {
    Fail(L"InsertMove", L"Move insertion does not approximate anymore to the helix parameters");
  }
  return krTPSectionFit::InsertMove(position, std::move(move));
}

}  // namespace cadcam
