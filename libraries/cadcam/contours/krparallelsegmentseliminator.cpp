/*
 * Rebuilds a contour by sorting its elements into runs of arcs and chains of points, then merging
 * the former and thinning out the latter. The elements pass through the rebuilder in order, and
 * nested polylines and contours are unpacked on the way. Whenever the kind changes, the pending
 * run or chain is written to the result, so at most one of the two is filled at a time. The
 * caller's contour is replaced only at the very end.
 */
#include "cadcam/contours/krparallelsegmentseliminator.h"

#include "cadcam/contours/kr2darcmerger.h"
#include "cadcam/contours/reconstruct.h"
#include "cadcam/contours/removepoints.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/lengthtests.h"

namespace cadcam::krParallelSegmentsEliminator {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

// An arc counts as flat when it is short or when its middle lies close to the chord. With radius
// 10 and a sweep of 4 degrees the middle is about 0.006 away, which is flat at a tolerance of
// 0.01.
bool IsFlat(const Arc& arc, double tolerance) {
  if (arc.GetLength() <= tolerance) return true;
  const Point middle = krGeometryEvaluator::GetPointFromParameter(arc, 0.5);
  const Line chord(arc.GetStartPoint(), arc.GetEndPoint());
  return krMinSquaredDistance::CalculateToLine(middle, chord) <= tolerance * tolerance;
}

// Collects either a run of arcs or a chain of straight pieces, and writes it out when the other one begins.
class Rebuilder {
 public:
  explicit Rebuilder(double tolerance) : tolerance_(tolerance) {}

  void Add(const kr2dGeometry<double>& geometry) {
    VisitWith(geometry, krOverloaded{
                            [&](const Arc& arc) { AddArc(arc); },
                            [&](const PolyLine& polyline) {
                              for (const Point& p : polyline.GetPoints()) AddChainPoint(p);
                            },
                            [&](const Contour& contour) {
                              for (const Contour::Element& element : contour.GetElements()) Add(*element);
                            },
                            [&](const kr2dGeometry<double>& straight) { AddChord(straight); },
                        });
  }

  // Empty when the contour has no extent.
  Contour Finish(const Point& end, bool keepSeam) {
    FlushArcs();
    std::vector<Contour::Element>& elements = result_.GetElements();
    // A single chain point after other elements is a straight piece too short to draw. The last
    // element is stretched to the end instead, so that no gap remains.
    if (chain_.GetPoints().size() == 1 && !elements.empty()) {
      elements.back() =
          kr2dGeometryUtils::Reconstruct(*elements.back(), elements.back()->GetStartPoint(), end);
    } else {
      // The start of the chain may move only if the chain is the whole contour. Otherwise it has
      // to stay attached to the element before it.
      FlushChain(end, keepSeam || !elements.empty());
    }
    return std::move(result_);
  }

 private:
  void AddChainPoint(const Point& p) {
    FlushArcs();
    chain_.AddPoint(p);
  }
  void AddChord(const kr2dGeometry<double>& geometry) {
    AddChainPoint(geometry.GetStartPoint());
    AddChainPoint(geometry.GetEndPoint());
  }

  void AddArc(const Arc& arc) {
    const Point start = arc.GetStartPoint(), end = arc.GetEndPoint();
    if (arc.GetLength() == 0) {
      if (start != end) AddChord(arc);
      return;
    }
    // A closed arc has no chord to measure flatness against, so it stays an arc however small it
    // is.
    const bool isClosed = SquaredDistance(start, end) <= 1e-24;
    // A flat arc that carries on the circle of the arc before it stays in the run. The test looks
    // only backwards, so a flat arc ahead of a larger one goes into the chain.
    if (!isClosed && IsFlat(arc, tolerance_) && !ContinuesArcs(arc)) return AddChord(arc);
    // The lone point stands for a piece of practically no length. The arc is redrawn to start
    // there, which keeps it joined to what came before.
    if (chain_.GetPoints().size() == 1) {
      arcs_.push_back(kr2dGeometryUtils::Reconstruct(arc, chain_.GetStartPoint(), end));
      chain_.GetPoints().clear();
    } else {
      FlushChain(start, true);
      arcs_.push_back(misc::MakeAutoPointer<Arc>(arc));
    }
  }

  bool ContinuesArcs(const Arc& arc) const {
    const Arc* last = arcs_.empty() ? nullptr : krGeometryUtils::FindArc(*arcs_.back());
    if (!last) return false;
    Arc merged = *last;
    return kr2dArcMerger::IsPossibleToMergeArcs(*last, arc, tolerance_, merged);
  }

  void FlushArcs() {
    kr2dArcMerger::MergeArcs(arcs_, tolerance_);
    for (const Contour::Element& arc : arcs_) result_.AddGeometry(arc);
    arcs_.clear();
  }

  // The chain left out points that equal the one before but for rounding; its end is where the next curve
  // starts.
  void FlushChain(const Point& end, bool keepSeam) {
    if (chain_.GetPoints().empty()) return;
    chain_.GetPoints().back() = end;
    const PolyLine reduced = kr2dPolyLineUtils::CreateReduced(chain_, tolerance_, keepSeam);
    for (auto line = reduced.GetLinesBegin(); line != reduced.GetLinesEnd(); ++line) {
      result_.AddGeometry(misc::MakeAutoPointer<Line>(*line));
    }
    chain_.GetPoints().clear();
  }

  double tolerance_;
  Contour result_;
  std::vector<Contour::Element> arcs_;
  PolyLine chain_;
};

}  // namespace

void Eliminate(Contour& contour, double tolerance, bool keepSeam) {
  if (contour.GetElements().empty()) return;
  // This check comes before anything is rebuilt, so a contour that raises here is left as it was.
  if (!contour.IsValid(0)) {
    throw misc::krException(
        0, L"cadcam::krParallelSegmentsEliminator::Eliminate: Can't eliminate non continuous contour.");
  }
  Rebuilder rebuilder(tolerance);
  rebuilder.Add(contour);
  const Point start = contour.GetStartPoint(), end = contour.GetEndPoint();
  Contour result = rebuilder.Finish(end, keepSeam);
  // Everything collapsed. A contour without length stays untouched, while one that still leads
  // from one point to another becomes a single line.
  if (result.GetElements().empty()) {
    if (start == end || kr2dGeometryUtils::IsZeroLength(contour)) return;
    result.AddGeometry(misc::MakeAutoPointer<Line>(start, end));
  }
  contour = std::move(result);
}

}  // namespace cadcam::krParallelSegmentsEliminator
