/*
 * Turns loose elements into contours whose neighbours meet exactly. BuildContours first takes the
 * runs that already close, then sets circles aside and lets PieceConnector chain the rest, always
 * adding the nearest free end at either end of the growing chain. CloseJoints then moves the ends
 * of each chain onto common points, and what is too short is dropped. ConnectIntoOneContour builds
 * on this and insists on a single contour.
 */
#include "cadcam/contours/buildcontours.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/reconstruct.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/lengthtests.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Contour = kr2dContour<double>;
using Element = Contour::Element;
using Elements = std::vector<Element>;

Contour ToContour(Elements elements) {
  Contour contour;
  contour.GetElements() = std::move(elements);
  return contour;
}

// Takes the runs of consecutive elements that meet exactly and close; returns the other elements.
Contour SplitClosedRuns(const Contour& input, std::vector<Contour>& closed) {
  // adjacent_find stops at the first element whose successor doesn't start where it ends, so the
  // run reaches one past it. A run counts only as a whole: a closed loop with a line attached to
  // its end isn't closed and goes to the rest.
  const Elements& elements = input.GetElements();
  Contour rest;
  for (auto first = elements.begin(); first != elements.end();) {
    const auto last = std::adjacent_find(first, elements.end(), [](const Element& a, const Element& b) {
      return a->GetEndPoint() != b->GetStartPoint();
    });
    const auto end = last == elements.end() ? last : last + 1;
    const Contour run = ToContour(Elements(first, end));
    if (run.IsClosed() && !kr2dGeometryUtils::IsZeroLength(run)) {
      closed.push_back(run);
    } else {
      rest.AppendContour(run);
    }
    first = end;
  }
  return rest;
}

class PieceConnector {
 public:
  PieceConnector(const Contour& pieces, double tolerance)
      : pieces_(kr2dContourUtils::ExtractGeometries(pieces)),
        tolerance_(tolerance),
        ends_(GetSortedEnds(pieces_)),
        tree_(GetBoxes(ends_)),
        isUsed_(pieces_.size()) {}

  // Chains start at the lowest of the leftmost start points; points within the tolerance of the first count
  // as equally far left.
  std::vector<Contour> CollectChains() {
    std::vector<Contour> chains;
    for (size_t first = 0; first < ends_.size();) {
      std::vector<std::pair<double, size_t>> cluster;  // height and index
      // Measured from the first point, not from neighbour to neighbour: with tolerance 1, x values
      // 0, 0.6 and 1.2 give the clusters 0, 0.6 and 1.2 alone. As each piece has a start point in
      // the list, each lands in exactly one chain.
      const double x = ends_[first].point.x;
      for (; first < ends_.size() && ends_[first].point.x - x <= tolerance_; ++first) {
        cluster.emplace_back(ends_[first].point.y, first);
      }
      std::sort(cluster.begin(), cluster.end());
      for (const auto& [y, i] : cluster) {
        if (!isUsed_[ends_[i].piece] && !ends_[i].isEnd) chains.push_back(BuildChain(i));
      }
    }
    return chains;
  }

 private:
  // An end point of a piece.
  struct End {
    // The order of the members is the sort order, so the point must stay first.
    Point point;
    size_t piece;
    bool isEnd;  // not its start
    friend auto operator<=>(const End&, const End&) = default;
  };

  struct Candidate {
    double distance;
    size_t rank;
    size_t end;
    friend bool operator<(const Candidate& a, const Candidate& b) {
      return std::tie(a.distance, a.rank) < std::tie(b.distance, b.rank);
    }
  };

  static std::vector<End> GetSortedEnds(const Elements& pieces) {
    std::vector<End> ends;
    for (size_t i = 0; i < pieces.size(); ++i) {
      ends.push_back({pieces[i]->GetStartPoint(), i, false});
      ends.push_back({pieces[i]->GetEndPoint(), i, true});
    }
    // Must come before the sort, since NaN has no place in an ordering.
    for (const End& end : ends) {
      if (!std::isfinite(end.point.x) || !std::isfinite(end.point.y))
        throw misc::krException(0, L"An end of a curve is not finite");
    }
    std::sort(ends.begin(), ends.end());
    return ends;
  }
  static std::vector<Box> GetBoxes(const std::vector<End>& ends) {
    std::vector<Box> boxes;
    for (const End& end : ends) boxes.emplace_back(end.point, end.point);
    return boxes;
  }

  // Among equally near ends the one counts that is closest in the sorted list, and before an end as close
  // behind.
  std::optional<Candidate> FindNearest(const Point& p) const {
    const size_t position =
        static_cast<size_t>(std::lower_bound(ends_.begin(), ends_.end(), End{p, 0, false}) - ends_.begin());
    std::optional<Candidate> best;
    tree_.Traverse(Box(p, p).Inflate(tolerance_), [&](size_t i) {
      const double distance = Distance(p, ends_[i].point);
      // The box also reaches ends in its corners, up to 1.41 times the tolerance away; this test
      // drops them.
      if (isUsed_[ends_[i].piece] || !(distance <= tolerance_)) return;
      // Ranks alternate outwards from the position: for position 5, index 4 gets 0, 5 gets 1, 3
      // gets 2 and 6 gets 3. No two ends share a rank, so the order in which the tree visits them
      // doesn't matter.
      const size_t rank = i < position ? 2 * (position - 1 - i) : 2 * (i - position) + 1;
      const Candidate candidate{distance, rank, i};
      if (!best || candidate < *best) best = candidate;
    });
    return best;
  }

  // Appends the piece so that it starts at the given one of its ends.
  void AddPiece(size_t end, Elements& chain) {
    const Element& piece = pieces_[ends_[end].piece];
    // Turned before it is appended. The entries in ends_ keep the old direction, but both are
    // passed over once the piece is used.
    if (ends_[end].isEnd) piece->Reverse();
    isUsed_[ends_[end].piece] = true;
    chain.push_back(piece);
  }

  Contour BuildChain(size_t first) {
    Elements forward, backward;  // the latter runs away from the start of the former
    AddPiece(first, forward);
    Point start = forward[0]->GetStartPoint(), end = forward[0]->GetEndPoint();
    for (;;) {
      const auto atEnd = FindNearest(end), atStart = FindNearest(start);
      if (!atEnd && !atStart) break;
      // The nearer side grows first; the 1e-12 lets the end win ties despite rounding. Growth goes
      // on while either side finds a free piece, even if the chain has closed meanwhile.
      if (atEnd && (!atStart || atEnd->distance - 1e-12 <= atStart->distance)) {
        AddPiece(atEnd->end, forward);
        end = forward.back()->GetEndPoint();
      } else {
        AddPiece(atStart->end, backward);
        start = backward.back()->GetEndPoint();
      }
    }
    // The pieces were collected from the start outwards, so both their order and their directions
    // are turned to lead up to it.
    std::reverse(backward.begin(), backward.end());
    for (const Element& element : backward) element->Reverse();
    // A closed chain starts with the piece that it was built from.
    const bool isClosed = Distance(end, start) <= tolerance_;
    Elements &head = isClosed ? forward : backward, &tail = isClosed ? backward : forward;
    head.insert(head.end(), tail.begin(), tail.end());
    return ToContour(std::move(head));
  }

  // Declared in the order in which each is computed from the one before; tree indices are indices
  // into ends_.
  const Elements pieces_;
  const double tolerance_;
  const std::vector<End> ends_;
  const krBoundingBoxesTree tree_;
  std::vector<bool> isUsed_;
};

// Makes consecutive elements meet in the middle of the gaps between them.
Contour CloseJoints(const Contour& contour, double tolerance) {
  const Elements& elements = contour.GetElements();
  const bool isClosed = Distance(contour.GetStartPoint(), contour.GetEndPoint()) <= tolerance;
  std::vector<Point> joints;  // before each element, and after the last
  for (size_t i = 0; i < elements.size(); ++i) {
    // For the first element this is the last one, which only matters if the contour is closed;
    // otherwise the joint is replaced by the true start below. Ends at (1, 0) and (1, 0.2) meet at
    // (1, 0.1).
    const Element& previous = elements[i > 0 ? i - 1 : elements.size() - 1];
    joints.push_back((previous->GetEndPoint() + elements[i]->GetStartPoint()) / 2);
  }
  joints.push_back(isClosed ? joints[0] : contour.GetEndPoint());
  if (!isClosed) joints[0] = contour.GetStartPoint();
  Contour result;
  for (size_t i = 0; i < elements.size(); ++i) {
    result.AddGeometry(kr2dGeometryUtils::Reconstruct(*elements[i], joints[i], joints[i + 1]));
  }
  return result;
}

}  // namespace

std::vector<Contour> kr2dGeometryUtils::BuildContours(const Contour& loose, double tolerance) {
  // NaN becomes 0 as well, because 0.0 is the first argument. With either a negative value or NaN,
  // the loop over clusters in CollectChains would never advance.
  tolerance = std::max(0.0, tolerance);
  std::vector<Contour> result, chains;
  Contour rest = SplitClosedRuns(loose, result);
  // A circle is no link of a chain, even where others end on it.
  std::erase_if(rest.GetElements(), [&](const Element& element) {
    // The length tells a circle from a tiny piece: with tolerance 0.1, ends 0.05 apart need more
    // than 0.4 of length between them, which no line has.
    const bool isCircle = Distance(element->GetStartPoint(), element->GetEndPoint()) <= tolerance &&
                          element->GetLength() > 4 * tolerance;
    if (isCircle) chains.push_back(ToContour({element}));
    return isCircle;
  });
  for (Contour& chain : PieceConnector(rest, tolerance).CollectChains()) chains.push_back(std::move(chain));
  for (const Contour& chain : chains) {
    Contour joined = CloseJoints(chain, tolerance);
    if (!IsLengthWithin(joined, tolerance)) result.push_back(std::move(joined));
  }
  return result;
}

kr2dPolyLine<double> kr2dContourConnector::ConnectIntoOneContour(const Contour& loose,
                                                                 double polygonizationTolerance,
                                                                 double connectionTolerance) {
  std::vector<Contour> contours = kr2dGeometryUtils::BuildContours(loose, connectionTolerance);
  // Also removes tiny runs that closed exactly, which BuildContours keeps whatever their size.
  std::erase_if(contours, [&](const Contour& contour) {
    return contour.GetBoundingBox().GetDiagonalLength() <= connectionTolerance + 1e-12;
  });
  if (contours.size() != 1) throw krcadcamException(2179);
  return kr2dGeometryPolygonizer<double>::Polygonize(contours[0], polygonizationTolerance);
}

}  // namespace cadcam
