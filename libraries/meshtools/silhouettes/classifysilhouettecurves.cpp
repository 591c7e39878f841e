/*
 * Turns the open borders of a mesh into curves, drops those where a surface merely goes on in
 * another mesh, and sorts the rest by which of two contours they run along.
 * ClassifySilhouetteCurves drives it: border loops are cut at corners, RemoveSeamPairs and
 * SplitAtEndPoints take turns, and MeasureAgainstContour compares what is left with both contours.
 * The curve numbers of a SeamFinder are places in the list it was built from, so a changed list
 * needs a new one. Halfedge i of a curve must belong to the line from point i to point i + 1.
 */
#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "cadcam/mesh/meshoutlines.h"
#include "mathdef/krangles.h"
#include "meshtools/silhouettes/curveends.h"
#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"

namespace RotConfSpace {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using Curves = std::vector<krSilhouetteCurve>;

constexpr size_t kNoCurve = ~size_t(0);

// Either way round.
bool IsAligned(const Point& a, const Point& b, double degrees) {
  // Squaring drops the sign and saves the roots: for 5 degrees the squared cosine between the
  // vectors must exceed about 0.992. A vector of length zero is aligned with nothing, as 0 > 0
  // fails.
  const double dot = a.Dot(b), cosine = std::cos(degrees * mathdef::kDegToRad);
  return dot * dot > a.SquaredLength() * b.SquaredLength() * cosine * cosine;
}

// Pairs curves that lie on top of each other with their triangles on opposite sides: there one surface goes
// on in another mesh. At sharp seams it bends.
class SeamFinder {
 public:
  SeamFinder(const krOpenMesh& mesh, const Curves& curves, double tolerance, bool findsSharpSeams)
      : mesh_(mesh), tolerance_(tolerance), findsSharpSeams_(findsSharpSeams), ends_(curves) {
    for (const krSilhouetteCurve& curve : curves) curves_.push_back(Measure(curve));
  }

  // The number of the curve that fits best, or kNoCurve.
  size_t FindPartner(size_t i) const {
    size_t partner = kNoCurve;
    double best = 1e308;
    // Looking around the first point is enough, since a partner must have an end there, within a
    // limit no larger than the tolerance. A curve with both ends near is visited twice, which
    // changes nothing.
    ends_.VisitNear(curves_[i].first, tolerance_, [&](size_t end, double) {
      const size_t k = end / 2;
      if (k == i) return;
      const double misfit = GetMisfit(curves_[i], curves_[k]);
      // The visits come in no certain order, so equal misfits go to the lower number. A misfit of
      // 1e308 doesn't beat the initial best, and the partner stays kNoCurve.
      if (misfit < best || (misfit == best && misfit < 1e308 && k < partner)) {
        best = misfit;
        partner = k;
      }
    });
    return partner;
  }

 private:
  struct Side {
    Point normal, inward;  // of the triangle at an end; of any length
  };
  struct Curve {
    Point first, last, middle;  // the middle by length
    double length;
    Side firstSide, lastSide, middleSide;
  };

  Curve Measure(const krSilhouetteCurve& curve) const {
    const std::vector<Point>& points = curve.points;
    Curve result = {points.front(), points.back(), points.front(), curve.GetLength(), {}, {}, {}};
    // What is still to walk up to half the length. With steps of 4 and 6 it is 5, then 1, so the
    // middle lies a sixth of the way along the second step.
    double rest = result.length / 2;
    for (size_t i = 1; i < points.size(); ++i) {
      const double step = Distance(points[i - 1], points[i]);
      if (rest <= step && step > 0) {
        result.middle = points[i - 1] + (points[i] - points[i - 1]) * (rest / step);
        result.middleSide = GetSide(curve.halfedges[i - 1]);
        break;
      }
      rest -= step;
    }
    result.firstSide = GetSide(curve.halfedges.front());
    result.lastSide = GetSide(curve.halfedges.back());
    return result;
  }

  Side GetSide(uint32_t halfedge) const {
    // This must be the halfedge inside the triangle, as the third corner is taken from the one
    // that follows it.
    const OpenMesh::HalfedgeHandle side(static_cast<int>(halfedge));
    const auto getPoint = [&](OpenMesh::VertexHandle vertex) {
      return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh_, vertex);
    };
    const Point start = getPoint(mesh_.from_vertex_handle(side));
    const Point way = getPoint(mesh_.to_vertex_handle(side)) - start;
    const Point normal =
        way.Cross(getPoint(mesh_.to_vertex_handle(mesh_.next_halfedge_handle(side))) - start);
    // With the way along x and the third corner towards y, the normal points along z, and z cross
    // x gives y: into the triangle.
    return {normal, normal.Cross(way)};
  }

  // 1e308 for curves that are no pair.
  double GetMisfit(const Curve& a, const Curve& b) const {
    // A squared distance, like those compared with it. The share of 0.1 means about 0.32 of a
    // curve's length, lest short curves pair with whatever is near. Lengths of 1 and 5 with a
    // tolerance of 2 give min(0.1, 2.5, 4) = 0.1.
    const double limit =
        std::min({0.1 * a.length * a.length, 0.1 * b.length * b.length, tolerance_ * tolerance_});
    const double starts = SquaredDistance(a.first, b.first), ends = SquaredDistance(a.last, b.last);
    const double startToEnd = SquaredDistance(a.first, b.last), endToStart = SquaredDistance(a.last, b.first);
    const double middles = SquaredDistance(a.middle, b.middle);
    const bool fits = (starts < limit && ends < limit) || (startToEnd < limit && endToStart < limit);
    // A curve that ends exactly where it starts has no direction from first to last point, so it
    // finds no partner here.
    if (!fits || middles >= limit || !IsAligned(a.last - a.first, b.last - b.first, 5)) return 1e308;
    const bool runsBack = startToEnd + endToStart <= starts + ends;
    const Side& besideFirst = runsBack ? b.lastSide : b.firstSide;
    const Side& besideLast = runsBack ? b.firstSide : b.lastSide;
    // Where a surface goes on smoothly, the inward directions point away from each other and their
    // product is negative. For sharp seams an angle above about 46 degrees is enough: a
    // right-angled fold gives 0 and passes, while nearly parallel directions fail.
    const auto goesOn = [&](const Side& side, const Side& other) {
      const double dot = side.inward.Dot(other.inward);
      if (!findsSharpSeams_) return IsAligned(side.normal, other.normal, 10) && dot < 0;
      // The sides of a thin blade end beside each other, too.
      return dot < 0.7 * std::sqrt(side.inward.SquaredLength() * other.inward.SquaredLength());
    };
    // Where two fillets meet, the flank between them runs out, and its last triangles may lie any way.
    const int votes = goesOn(a.firstSide, besideFirst) + goesOn(a.lastSide, besideLast) +
                      (findsSharpSeams_ && goesOn(a.middleSide, b.middleSide));
    // Without sharp seams the middle has no vote, so both ends must agree. With them, two of the
    // three places are enough.
    if (votes < 2) return 1e308;
    return std::min(starts + ends, startToEnd + endToStart) + middles;
  }

  // Held by reference, so the mesh must outlive the finder.
  const krOpenMesh& mesh_;
  double tolerance_;
  bool findsSharpSeams_;
  CurveEnds ends_;
  std::vector<Curve> curves_;
};

void RemoveSeamPairs(const krOpenMesh& mesh, Curves& curves, double tolerance, bool findsSharpSeams) {
  const SeamFinder finder(mesh, curves, tolerance, findsSharpSeams);
  std::vector<size_t> partners(curves.size());
  for (size_t i = 0; i < curves.size(); ++i) partners[i] = finder.FindPartner(i);
  Curves kept;
  for (size_t i = 0; i < curves.size(); ++i) {
    // Both curves of a pair go, or neither: if 0 and 1 choose each other and 2 chooses 1, curve 2
    // stays. The test for kNoCurve has to come first, as that is no valid index.
    if (partners[i] == kNoCurve || partners[partners[i]] != i) kept.push_back(std::move(curves[i]));
  }
  curves = std::move(kept);
}

// Cuts curves at the point nearest to each end of a curve that lies on them.
void SplitAtEndPoints(Curves& curves, double tolerance) {
  struct Nearest {
    double distance;
    size_t point;
  };
  const CurveEnds ends(curves);
  Curves pieces;
  for (const krSilhouetteCurve& curve : curves) {
    std::map<size_t, Nearest> nearest;  // by end
    for (size_t i = 0; i < curve.points.size(); ++i) {
      ends.VisitNear(curve.points[i], tolerance, [&](size_t end, double distance) {
        // Many points in a row may be within the tolerance of one end; keeping the nearest one
        // makes a single cut of them.
        Nearest& found = nearest.try_emplace(end, distance, i).first->second;
        if (distance < found.distance) found = {distance, i};
      });
    }
    // With its own ends among the cuts the curve is covered completely. Ten points and a foreign
    // end nearest to point 4 give the cuts 0, 4 and 9, so the pieces 0 to 4 and 4 to 9.
    std::set<size_t> cuts = {0, curve.points.size() - 1};
    for (const auto& [end, found] : nearest) cuts.insert(found.point);
    for (auto cut = cuts.begin(); std::next(cut) != cuts.end(); ++cut) {
      pieces.push_back(curve.GetPiece(*cut, *std::next(cut)));
    }
  }
  curves = std::move(pieces);
}

struct ContourFit {
  double distance = 0;  // the largest one
  double angle = 0;     // the mean one, in radians; a right angle if the curve has no direction
};

ContourFit MeasureAgainstContour(const Space& space, const krContour& contour,
                                 const krSilhouetteCurve& curve) {
  // The angle around the axis is dropped, so curves are compared with the contour by radius and
  // height alone.
  const auto toPlane = [&](const Point& p) {
    const auto place = space.ToCylindrical(p);
    return PlanePoint(place.radius, place.height);
  };
  const auto getNearest = [&](const PlanePoint& p) { return contour.FindT(contour.GetTAtPoint(p.x, p.y)); };
  ContourFit fit;
  double sum = 0, total = 0;
  PlanePoint previous;
  for (size_t i = 0; i < curve.points.size(); ++i) {
    const PlanePoint point = toPlane(curve.points[i]);
    fit.distance = std::max(fit.distance, Distance(getNearest(point).GetPoint(), point));
    const PlanePoint way = point - previous;
    previous = point;
    const double length = way.Length();
    // The first way starts at no point of the curve. A step straight around the axis has no length
    // in this plane, and so no direction.
    if (i == 0 || length == 0) continue;
    const PlanePoint middle = toPlane((curve.points[i - 1] + curve.points[i]) * 0.5);
    // For a tangent of unit length this is the step's length times the sine of its angle to the
    // contour, whichever way either runs.
    sum += std::abs(way.Cross(getNearest(middle).GetTangent()));
    total += length;
  }
  // The arcsine of the mean sine, weighted by length: half the way along the contour and half
  // across it give 0.5, so 30 degrees. The minimum catches sums that rounding lifts above 1.
  fit.angle = total > 0 ? mathdef::kPi / 2 - mathdef::SafeAcos(std::min(sum / total, 1.0)) : mathdef::kPi / 2;
  return fit;
}

std::set<Point> GetEndPoints(const Curves& curves) {
  std::set<Point> ends;
  for (const krSilhouetteCurve& curve : curves) {
    ends.insert(curve.points.front());
    ends.insert(curve.points.back());
  }
  return ends;
}

}  // namespace

Curves krImpellerSilhouetteAnalyzer::ExtractBoundaryLoops(const krOpenMesh& mesh) {
  const auto getPoint = [&](OpenMesh::VertexHandle vertex) {
    return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh, vertex);
  };
  Curves loops;
  for (std::vector<uint32_t>& halfedges : cadcam::GetBoundaryHalfedges(mesh)) {
    krSilhouetteCurve& loop = loops.emplace_back();
    // The start of the first halfedge, then the end of each: three halfedges around a hole give
    // four points, the last equal to the first.
    loop.points.push_back(
        getPoint(mesh.from_vertex_handle(OpenMesh::HalfedgeHandle(static_cast<int>(halfedges.front())))));
    for (const uint32_t side : halfedges) {
      loop.points.push_back(
          getPoint(mesh.to_vertex_handle(OpenMesh::HalfedgeHandle(static_cast<int>(side)))));
    }
    loop.halfedges = std::move(halfedges);
  }
  return loops;
}

auto krImpellerSilhouetteAnalyzer::ClassifySilhouetteCurves(const krOpenMesh& mesh, const Space& space,
                                                            const krContour& first, const krContour& second,
                                                            double tolerance, double maxAngle,
                                                            bool leavesOutSharpSeams) -> ClassifiedCurves {
  Curves curves;
  for (const krSilhouetteCurve& loop : ExtractBoundaryLoops(mesh)) {
    std::ranges::move(SplitClosedCurveAtCorners(loop), std::back_inserter(curves));
  }
  // Closely fitting seams first, lest a rough tolerance cuts them into unlike pieces.
  for (const double width : {0.1 * tolerance, tolerance}) {
    // Whole pairs go first. Cutting then gives a long curve and the shorter ones along it matching
    // ends, so that the second pass can pair the pieces.
    RemoveSeamPairs(mesh, curves, width, leavesOutSharpSeams);
    SplitAtEndPoints(curves, width);
    RemoveSeamPairs(mesh, curves, width, leavesOutSharpSeams);
  }

  ClassifiedCurves result;
  for (krSilhouetteCurve& curve : curves) {
    const ContourFit toFirst = MeasureAgainstContour(space, first, curve);
    const ContourFit toSecond = MeasureAgainstContour(space, second, curve);
    // The larger of the distances decides, so one far point outweighs a near rest. Equal distances
    // go to the second contour.
    const bool isFirst = toSecond.distance > toFirst.distance;
    const bool runsAlong = (isFirst ? toFirst : toSecond).angle < maxAngle;
    (!runsAlong ? result.others : isFirst ? result.first : result.second).push_back(std::move(curve));
  }
  const std::set<Point> firstEnds = GetEndPoints(result.first), secondEnds = GetEndPoints(result.second);
  // Drops what links a curve of the first contour to one of the second. Curves that touch just one
  // of them, or neither, remain in others.
  std::erase_if(result.others, [&](const krSilhouetteCurve& curve) {
    const Point &start = curve.points.front(), &end = curve.points.back();
    return (firstEnds.contains(start) || firstEnds.contains(end)) &&
           (secondEnds.contains(start) || secondEnds.contains(end));
  });
  return result;
}

}  // namespace RotConfSpace
