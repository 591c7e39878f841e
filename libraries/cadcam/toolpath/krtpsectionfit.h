// The runs of moves that a toolpath section consists of: plain ones, and those that lie on a helix.
#pragma once

#include <span>

#include "cadcam/geometry/createarc.h"
#include "cadcam/toolpath/krmovelist.h"

namespace cadcam {

enum class krTPFitKind : uint32_t { PolyLine = 1, Helix };

// Empty pointers to moves raise wherever they are given.
class KR_EXPORT krTPSectionFit {
 public:
  using Move = krMoveList::Move;
  using iterator = krMoveList::iterator;

  virtual ~krTPSectionFit();
  virtual krTPFitKind GetKind() const = 0;
  // A fit of the same class that shares the moves.
  virtual misc::krAutoPointer<krTPSectionFit> Clone() const = 0;
  // Multiplies the lengths that the fit itself stores; not its moves, which others may share.
  virtual void ScaleShape(double) {}

  iterator begin() const { return moves_.begin(); }
  iterator end() const { return moves_.end(); }
  size_t GetMovesCount() const { return moves_.GetCount(); }

  // The helix takes only moves that lie on it.
  virtual void AddMove(Move move) { InsertMove(end(), std::move(move)); }
  virtual void PrependMove(Move move) { InsertMove(begin(), std::move(move)); }

  // These take any move, also where the fit is a helix.
  iterator InsertMove(const iterator& position, Move move) {
    return moves_.Insert(position, std::move(move));
  }
  void ReplaceMove(const iterator& position, Move move) { moves_.Replace(position, std::move(move)); }
  // Removes the moves from first up to last and returns last.
  iterator EraseMoves(const iterator& first, const iterator& last) { return moves_.Erase(first, last); }

 private:
  krMoveList moves_;
};

class KR_EXPORT krTPPolyLineFit : public krTPSectionFit {
 public:
  krTPFitKind GetKind() const override { return krTPFitKind::PolyLine; }
  misc::krAutoPointer<krTPSectionFit> Clone() const override;
};

// Winds from a start move, which is not in the list, to the last move.
class KR_EXPORT krTPHelixFit : public krTPSectionFit {
 public:
  // The given moves must lie on the helix; only later ones are checked. Those may lie off it by less than the
  // distance tolerance and lean by less than the angle tolerance, in degrees. The fit keeps a copy of the
  // start move. Without moves both raise.
  krTPHelixFit(const Move& start, const geoDef::Helix3d& helix, double distanceTolerance,
               double angleTolerance, std::span<const Move> moves);
  // The axis is a unit vector; the bulge is that of the arc along it (CreateArcFromBulge).
  krTPHelixFit(const Move& start, const geoDef::Vector3& axis, double bulge, double distanceTolerance,
               double angleTolerance, std::span<const Move> moves);

  krTPFitKind GetKind() const override { return krTPFitKind::Helix; }
  misc::krAutoPointer<krTPSectionFit> Clone() const override;
  void ScaleShape(double factor) override;

  // Raises when the moves have been erased.
  const geoDef::Helix3d& GetHelix() const;
  const krCNCMove& GetStartMove() const { return *start_; }
  double GetDistanceTolerance() const { return distanceTolerance_; }
  double GetAngleTolerance() const { return angleTolerance_; }

  // Puts the move before the last one, which stays the end of the helix.
  void AddMove(Move move) override;
  // Always raises: nothing comes before the first move.
  void PrependMove(Move move) override { InsertMove(begin(), std::move(move)); }
  // Raises, and changes nothing, when the moves would leave the helix.
  iterator InsertMove(const iterator& position, Move move);

 private:
  Move start_;
  geoDef::Helix3d helix_;
  double distanceTolerance_, angleTolerance_;
};

}  // namespace cadcam
