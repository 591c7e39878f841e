/*
 * Cuts curves into pieces, finds the pairs whose boxes meet and tests whether such a pair shares
 * more than it may. The functions at the end fill a Checker: Add for each piece in order,
 * EndMember after each curve, then RequireSimilarLengths before HasIntersections, because the test
 * of a pair divides by the lengths. The checker only points to the geometries, so they have to
 * stay in place until it is done. Pairs with a common joint get a lenient test; for others any
 * contact counts.
 */
#include "cadcam/intersect/kr2dselfintersectionchecker.h"

#include <algorithm>
#include <span>

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/intersect/krintersection.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krsegmentintersection.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam::kr2dSelfIntersectionChecker {
namespace {

using Point = krTPoint2d<double>;
using Geometry = kr2dGeometry<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Box = kr2dBoundingBox<double>;

constexpr double kTouchTolerance = 1e-12;

struct Piece {
  const Geometry* geometry;
  const Line* line;  // the same, when it is one
  double length;
  double scale;
  size_t member;  // of the set
};

// How the last piece of a polyline or contour lies to its first.
enum class Ends { Apart, Near, Joined };

class Checker {
 public:
  void Add(const Geometry& geometry, const Line* line) {
    const double scale = krScaleCalculator<double>::GetScale(geometry);
    // The count of finished members is the index that the current one gets from EndMember.
    pieces_.push_back({&geometry, line, geometry.GetLength(), scale, members_.size()});
    boxes_.push_back(geometry.GetBoundingBox());
    // Keeps rounding from parting the boxes of pieces that touch. Coordinates up to 1000 give
    // 1e-9; small ones never get less than 1e-12.
    boxes_.back().Inflate(kTouchTolerance * std::max(1.0, scale));
  }
  // Ends the member that the last pieces belong to.
  void EndMember(Ends ends) { members_.push_back({pieces_.size(), ends}); }

  void RequireSimilarLengths() const {
    // A single piece has no partner, so its length doesn't matter, even if it is 0.
    if (pieces_.size() < 2) return;
    const auto isShorter = [](const Piece& a, const Piece& b) { return a.length < b.length; };
    const auto [shortest, longest] = std::minmax_element(pieces_.begin(), pieces_.end(), isShorter);
    // The test for 0 guards the division. Lengths of 1e-7 and 1e6 give 1e13 and raise.
    if (shortest->length != 0 && longest->length / shortest->length <= 1e12) return;
    throw misc::krException(0,
                            L"cadcam::ValidateGeometriesLengths: kr2dSelfIntersectionChecker: Unsupported "
                            L"contour or polyline. There are too big and too small geometries together.");
  }

  bool HasIntersections() const {
    const krBoundingBoxesTree tree(boxes_);
    bool found = false;
    for (size_t i = 0; i < pieces_.size() && !found; ++i) {
      // Asking for j > i leaves out the piece itself and looks at each pair once. Intersect relies
      // on this order.
      tree.Traverse(boxes_[i], [&](size_t j) { return found = j > i && Intersect(i, j); });
    }
    return found;
  }

 private:
  struct Member {
    size_t end;  // of its pieces
    Ends ends;
  };

  bool Intersect(size_t i, size_t j) const {
    const Piece &a = pieces_[i], &b = pieces_[j];
    if (a.member == b.member) {
      const Member& member = members_[a.member];
      // Members store only their ends: with ends 4 and 7, member 1 owns the pieces 4 to 6.
      const size_t begin = a.member == 0 ? 0 : members_[a.member - 1].end;
      const bool areEnds = i == begin && j + 1 == member.end;
      if (j == i + 1 || (areEnds && member.ends == Ends::Joined)) return HasInnerIntersection(a, b);
      // The curve isn't closed, but its gap is within the tolerance, so a contact of these two
      // pieces says nothing.
      if (areEnds && member.ends == Ends::Near) return false;
    }
    return a.line && b.line ? krIntersection::LinesIntersect(*a.line, *b.line)
                            : krIntersection::HasIntersection(*a.geometry, *b.geometry);
  }

  // Whether a line runs back over another one from their joint. Rounding may part the two ways.
  static bool RunsBack(const Line& a, const Line& b, double tolerance) {
    const Point endsOfA[] = {a.GetStartPoint(), a.GetEndPoint()};
    const Point endsOfB[] = {b.GetStartPoint(), b.GetEndPoint()};
    // Either end of one line may be the joint with either end of the other.
    for (const int i : {0, 1}) {
      for (const int j : {0, 1}) {
        if (endsOfA[i] != endsOfB[j]) continue;
        const Point u = endsOfA[1 - i] - endsOfA[i], v = endsOfB[1 - j] - endsOfB[j];
        const double longer = std::sqrt(std::max(u.SquaredLength(), v.SquaredLength()));
        // The cross product divided by the longer length is the distance of the shorter line's far
        // end from the longer line. From a joint, (2, 0) and (1, 0) run back, while (2, 0) and
        // (-1, 0) have a negative dot product and go straight on.
        if (u.Dot(v) > 0 && std::abs(u.Cross(v)) <= tolerance * longer) return true;
      }
    }
    return false;
  }

  // Whether pieces with a common joint meet anywhere else.
  static bool HasInnerIntersection(const Piece& a, const Piece& b) {
    const double rounding = 1e-15 * std::max(a.scale, b.scale);
    if (a.line && b.line && RunsBack(*a.line, *b.line, rounding)) return true;
    const auto records = krIntersection::Intersect(*a.geometry, *b.geometry);
    if (records.size() >= 4) return true;
    // Parameters run from 0 to 1 along a piece, so those within the tolerance of either count as
    // its ends.
    const auto isInner = [](double t, double tolerance) { return t > tolerance && t < 1 - tolerance; };
    const auto getEnd = [](const Piece& piece, double t) {
      return t < 0.5 ? piece.geometry->GetStartPoint() : piece.geometry->GetEndPoint();
    };
    const double scale = kTouchTolerance * std::max(a.scale, b.scale);
    // Turns the distance into parameters. At scale 1, lengths of 1 and 0.001 give 1e-12 and 1e-9.
    // Neither length is 0, since RequireSimilarLengths has raised by then.
    const double toleranceA = scale / a.length, toleranceB = scale / b.length;
    const double larger = std::max(toleranceA, toleranceB);
    return std::any_of(records.begin(), records.end(), [&](const krIntersection::IntersectionRecord& record) {
      // The larger tolerance goes first, as a joint met at a flat angle may be located poorly on
      // both pieces.
      if (isInner(record.first, larger) || isInner(record.second, larger)) return true;
      // Both parameters are near ends now. If these are the same point, the record is the joint.
      // Otherwise each piece's own tolerance decides: in the example above, 1e-10 on the longer
      // piece is then an inner point.
      if (getEnd(a, record.first) == getEnd(b, record.second)) return false;
      return isInner(record.first, toleranceA) || isInner(record.second, toleranceB);
    });
  }

  std::vector<Piece> pieces_;
  std::vector<Box> boxes_;
  std::vector<Member> members_;
};

bool HasIntersections(std::span<const PolyLine> polylines) {
  std::vector<Line> lines;
  size_t count = 0;
  for (const PolyLine& polyline : polylines) count += polyline.GetPoints().size();
  // The checker keeps the addresses of the lines, so the vector must not grow later. There are
  // fewer segments than points, so this is enough.
  lines.reserve(count);
  Checker checker;
  for (const PolyLine& polyline : polylines) {
    const auto& points = polyline.GetPoints();
    for (size_t i = 1; i < points.size(); ++i) {
      const Line& line = lines.emplace_back(points[i - 1], points[i]);
      checker.Add(line, &line);
    }
    // The size is tested first because IsClosed raises on an empty polyline.
    checker.EndMember(points.size() > 1 && polyline.IsClosed() ? Ends::Joined : Ends::Apart);
  }
  checker.RequireSimilarLengths();
  return checker.HasIntersections();
}

Ends GetEnds(const Contour& contour) {
  // Without elements there are no end points to compare.
  if (contour.GetElements().empty()) return Ends::Apart;
  if (contour.IsClosed()) return Ends::Joined;
  const bool areNear =
      SquaredDistance(contour.GetStartPoint(), contour.GetEndPoint()) <= kTouchTolerance * kTouchTolerance;
  return areNear ? Ends::Near : Ends::Apart;
}

bool HasIntersections(std::span<const Contour> contours) {
  Checker checker;
  // Only noted during the loop, so that unsuitable lengths are reported before unsupported
  // elements.
  bool areSupported = true;
  for (const Contour& contour : contours) {
    for (const auto& element : contour.GetElements()) {
      const auto* line = dynamic_cast<const Line*>(element.GetChecked());
      areSupported = areSupported && (line || krGeometryUtils::IsArc(*element));
      checker.Add(*element, line);
    }
    checker.EndMember(GetEnds(contour));
  }
  checker.RequireSimilarLengths();
  if (!areSupported) {
    throw misc::krException(0,
                            L"kr2dSelfIntersectionChecker: Unsupported contour. Only Arc and Line geometries "
                            L"are supported.");
  }
  return checker.HasIntersections();
}

}  // namespace

bool HasSelfIntersections(const PolyLine& polyline) {
  return polyline.GetPoints().size() >= 3 && HasIntersections(std::span(&polyline, 1));
}
bool HasSelfIntersections(const Contour& contour) {
  return HasIntersections(std::span(&contour, 1));
}
bool HasSelfIntersections(const std::vector<PolyLine>& polylines) {
  return HasIntersections(std::span(polylines));
}
bool HasSelfIntersections(const std::vector<Contour>& contours) {
  return HasIntersections(std::span(contours));
}

bool HasSelfIntersectionsOrFoldBacks(const std::vector<PolyLine>& polylines) {
  const bool hasFoldBack = std::any_of(polylines.begin(), polylines.end(), [](const PolyLine& polyline) {
    return polyline.GetPoints().size() == 3 && polyline.IsClosed();
  });
  // A fold-back skips the second operand, and with it the check of lengths that might raise.
  return hasFoldBack || HasIntersections(std::span(polylines));
}

}  // namespace cadcam::kr2dSelfIntersectionChecker
