#include "mathdef/krsegmentmap1d.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "misc/krexception.h"
#include "misc/threads/krparallelfor.h"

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

using Segments = krSegmentMap1d::krSegments;

// Appends pieces to an envelope that grows to the right. What goes on along the same line stays one piece.
class EnvelopeWriter {
 public:
  explicit EnvelopeWriter(Segments& target) : target_(target) {}

  void Add(const Piece& line, double x0, double y0, double x1, double y1) {
    if (!(x0 < x1)) return;
    if (last_ == &line && target_.back().x1 == x0) {
      target_.back().x1 = x1;
      target_.back().y1 = y1;
    } else {
      target_.push_back(GetPart(line, x0, y0, x1, y1));
    }
    last_ = &line;
  }
  void Add(const Piece& line, double x0, double x1) {
    Add(line, x0, line.GetValueAt(x0), x1, line.GetValueAt(x1));
  }

 private:
  Segments& target_;
  const Piece* last_ = nullptr;
};

// Appends the envelope of two envelopes, which have holes in place of gaps. Where both are equal, the older
// one stays.
void MergeEnvelopes(std::span<const Piece> older, std::span<const Piece> newer, Segments& target) {
  EnvelopeWriter writer(target);
  auto a = older.begin(), b = newer.begin();
  double done = krSegmentMap1d::kGapValue;  // up to here the envelope is written
  while (a != older.end() && b != newer.end()) {
    const double low = std::max(a->x0, b->x0), high = std::min(a->x1, b->x1);
    const Piece& first = a->x0 < b->x0 ? *a : *b;
    writer.Add(first, std::max(done, first.x0), std::min(low, first.x1));
    if (low < high) {
      if (const auto higher = GetHigherPart(*a, *b)) {
        const auto getEnd = [&](double x, double y) { return x == low || x == high ? a->GetValueAt(x) : y; };
        writer.Add(*a, low, a->GetValueAt(low), higher->x0, getEnd(higher->x0, higher->y0));
        writer.Add(*b, higher->x0, higher->y0, higher->x1, higher->y1);
        writer.Add(*a, higher->x1, getEnd(higher->x1, higher->y1), high, a->GetValueAt(high));
      } else {
        writer.Add(*a, low, high);
      }
    }
    done = high;
    const bool aEnds = a->x1 == high, bEnds = b->x1 == high;
    if (aEnds) ++a;
    if (bEnds) ++b;
  }
  for (; a != older.end(); ++a) writer.Add(*a, std::max(done, a->x0), a->x1);
  for (; b != newer.end(); ++b) writer.Add(*b, std::max(done, b->x0), b->x1);
}

// Merges neighbours in pairs until one envelope is left.
Segments GetEnvelope(Segments segments) {
  Segments merged;
  std::vector<size_t> ends(segments.size());  // of the envelopes that stand one after the other
  for (size_t i = 0; i < ends.size(); ++i) ends[i] = i + 1;
  while (ends.size() > 1) {
    merged.clear();
    size_t begin = 0, count = 0;
    for (size_t i = 0; i < ends.size(); i += 2) {
      const size_t middle = ends[i], end = i + 1 < ends.size() ? ends[i + 1] : middle;
      const std::span all(segments);
      MergeEnvelopes(all.subspan(begin, middle - begin), all.subspan(middle, end - middle), merged);
      begin = end;
      ends[count++] = merged.size();
    }
    ends.resize(count);
    std::swap(segments, merged);
  }
  return segments;
}

}  // namespace

krSegmentMap1d::krSegmentMap1d(int32_t blocks, const std::function<krSegments(int32_t)>& getSegments) {
  std::vector<krSegments> envelopes(blocks);
  misc::krParallelFor({}, 0, blocks, [&](int32_t i) {
    krSegments segments = getSegments(i);
    for (const krPiece& segment : segments) KR_ASSERT(segment.x0 < segment.x1);
    envelopes[i] = GetEnvelope(std::move(segments));
  });
  for (int32_t step = 1; step < blocks; step *= 2) {
    misc::krParallelFor({}, 0, (blocks - step + 2 * step - 1) / (2 * step), [&](int32_t pair) {
      krSegments &older = envelopes[2 * step * pair], &newer = envelopes[2 * step * pair + step], merged;
      MergeEnvelopes(older, newer, merged);
      older = std::move(merged);
      newer = {};
    });
  }
  if (blocks == 0 || envelopes[0].empty()) return;
  minX_ = maxX_ = envelopes[0].front().x0;
  for (const krPiece& piece : envelopes[0]) {
    InsertGap(maxX_, piece.x0);
    pieces_.emplace_hint(pieces_.end(), piece.x1, piece);
    maxX_ = piece.x1;
  }
}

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

std::vector<std::vector<cadcam::krTPoint2d<double>>> SegmentMapToPolylines(const krSegmentMap1d& map) {
  std::vector<std::vector<cadcam::krTPoint2d<double>>> lists(1);
  for (const auto& [end, piece] : map.GetPieces()) {
    const bool hasPoints = !lists.back().empty();
    const bool isApart = piece.IsGap() || (hasPoints && std::abs(lists.back().back().y - piece.y0) > 1e-12);
    if (hasPoints && isApart) lists.emplace_back();
    if (piece.IsGap()) continue;
    if (lists.back().empty()) lists.back().emplace_back(piece.x0, piece.y0);
    lists.back().emplace_back(piece.x1, piece.y1);
  }
  return lists;
}

}  // namespace mathdef
