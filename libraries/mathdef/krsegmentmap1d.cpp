#include "mathdef/krsegmentmap1d.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "misc/krexception.h"

namespace mathdef {
namespace {

using Piece = krSegmentMap1d::krPiece;

// The part of the segment's line between two places.
Piece GetPart(const Piece& line, double x0, double y0, double x1, double y1) {
  return {x0, y0, x1, y1, line.slope, line.tag};
}

// The part of the segment that lies above the piece, within the range of both; none where it is nowhere
// higher. Both lines cross at most once.
std::optional<Piece> GetHigherPart(const Piece& piece, const Piece& segment) {
  const double low = std::max(piece.x0, segment.x0), high = std::min(piece.x1, segment.x1);
  const double atLow = segment.GetValueAt(low), atHigh = segment.GetValueAt(high);
  const Piece whole = GetPart(segment, low, atLow, high, atHigh);
  if (piece.IsGap()) return whole;
  const double pieceAtLow = piece.GetValueAt(low), pieceAtHigh = piece.GetValueAt(high);
  const bool higherAtLow = atLow > pieceAtLow, higherAtHigh = atHigh > pieceAtHigh;
  if (!higherAtLow && !higherAtHigh) return std::nullopt;
  if (!(higherAtLow ? atHigh < pieceAtHigh : atLow < pieceAtLow)) return whole;

  if (piece.slope == segment.slope) return std::nullopt;  // only rounding makes parallels cross
  const double x = ((segment.y0 - piece.y0) - segment.slope * segment.x0 + piece.slope * piece.x0) /
                   (piece.slope - segment.slope);
  const double y = segment.GetValueAt(x);
  // A crossing at an end is a touch there: the line that is higher at the other end is so all the way.
  if (x <= low) return higherAtHigh ? std::optional(whole) : std::nullopt;
  if (x >= high) return higherAtLow ? std::optional(whole) : std::nullopt;
  return higherAtLow ? GetPart(segment, low, atLow, x, y) : GetPart(segment, x, y, high, atHigh);
}

}  // namespace

void krSegmentMap1d::InsertGap(double from, double to) {
  if (from < to) pieces_.emplace(to, Piece{from, kGapValue, to, kGapValue, 0, kGapTag});
}

// Lets the segment replace the piece where it is higher. Continued means that the piece before ends with the
// segment's own line, which then goes on. The answer is whether the segment's line reaches the piece's end.
bool krSegmentMap1d::UpdateOverlap(krPieces::iterator node, const krPiece& segment, bool continued) {
  const std::optional<krPiece> higher = GetHigherPart(node->second, segment);
  if (!higher) return false;
  krPiece middle = *higher;
  const krPiece old = node->second;
  // Where both lines cross, the pieces meet in one value; elsewhere the segment starts or ends.
  if (middle.x0 > old.x0) {
    const double y = middle.x0 == segment.x0 ? old.GetValueAt(middle.x0) : middle.y0;
    pieces_.emplace_hint(node, middle.x0, GetPart(old, old.x0, old.y0, middle.x0, y));
  } else if (continued) {
    const auto previous = std::prev(node);
    middle.x0 = previous->second.x0;
    middle.y0 = previous->second.y0;
    pieces_.erase(previous);
  }
  if (middle.x1 == old.x1) {
    node->second = middle;
    return true;
  }
  node->second.x0 = middle.x1;
  node->second.y0 = middle.x1 == segment.x1 ? old.GetValueAt(middle.x1) : middle.y1;
  pieces_.emplace_hint(node, middle.x1, middle);
  return false;
}

void krSegmentMap1d::InsertSegment(const krPiece& segment) {
  KR_ASSERT(segment.x0 < segment.x1);
  const auto add = [&](const krPiece& piece) { pieces_.emplace(piece.x1, piece); };
  if (pieces_.empty()) {
    add(segment);
    minX_ = segment.x0;
    maxX_ = segment.x1;
    return;
  }
  if (segment.x1 <= minX_) {
    add(segment);
    InsertGap(segment.x1, minX_);
    minX_ = segment.x0;
    return;
  }
  if (segment.x0 >= maxX_) {
    add(segment);
    InsertGap(maxX_, segment.x0);
    maxX_ = segment.x1;
    return;
  }

  double from = segment.x0;
  const bool startsBefore = segment.x0 < minX_;
  if (startsBefore) {
    add(GetPart(segment, segment.x0, segment.y0, minX_, segment.GetValueAt(minX_)));
    from = std::exchange(minX_, segment.x0);
  }
  bool continued = startsBefore;
  for (auto node = pieces_.upper_bound(from); node != pieces_.end() && node->second.x0 < segment.x1; ++node) {
    continued = UpdateOverlap(node, segment, continued);
  }
  if (segment.x1 <= maxX_) return;
  krPiece tail = GetPart(segment, maxX_, segment.GetValueAt(maxX_), segment.x1, segment.y1);
  if (continued) {
    const auto last = std::prev(pieces_.end());
    tail.x0 = last->second.x0;
    tail.y0 = last->second.y0;
    pieces_.erase(last);
  }
  add(tail);
  maxX_ = segment.x1;
}

}  // namespace mathdef
