/*
 * Links the cuts of a job and drops those the tool can't get to or leave without a collision. In
 * each round, cuts are shortened where shank or holder would meet stock, a copy of them gets
 * links, and that copy is searched for enclosed cuts; without these the next round begins anew.
 * The height methods tell how far up the tool axis something stands after a given number of cuts;
 * they read the stock models that PrepareStock fills, so it has to run before them. Leads are arcs
 * that touch a cut at its first or last point.
 */
#include "engine/link/krcartesianlinker.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/krarcchords.h"
#include "engine/link/gapbetweencuts.h"
#include "engine/link/removeemptyslices.h"
#include "mathdef/krangles.h"
#include "params/krfirstentry.h"
#include "params/krleadcontroller.h"
#include "params/krleadparams.h"
#include "params/krtpengineex.h"

using Point = CIntersectionPoint::Point;

namespace {

// With the slices and passes that have no others.
TPCuts LeaveOut(TPCuts cuts, const std::set<const CContour*>& contours) {
  // Contours are matched by address, not by content: the set has to point to contours that these
  // cuts share.
  for (pass& p : cuts.GetPassList()) {
    for (slice& s : p.GetSliceList())
      std::erase_if(s.GetContList(), [&](const auto& contour) { return contours.contains(contour.Get()); });
  }
  // LinkReachableCuts takes an empty pass list as the sign that no cut is left, so emptied slices
  // and passes have to go.
  RemoveEmptySlices(cuts);
  return cuts;
}

// First in the order of the job: the set itself is sorted by address. Of 5 points, the one with
// index 2 is taken.
std::optional<CIntersectionPoint> GetMiddleOfFirst(const TPCuts& cuts,
                                                   const std::set<const CContour*>& contours) {
  std::optional<CIntersectionPoint> middle;
  ForEachContour(cuts, [&](const CContour& contour) {
    if (!middle && contours.contains(&contour)) middle = contour.points[contour.points.size() / 2];
  });
  return middle;
}

// The cuts between a way down and the next way up.
struct Row {
  size_t cutsBefore = 0;
  std::vector<const CContour*> cuts{};
  bool hasWayIn = true, hasWayOut = true;
};

std::vector<Row> FindRows(const TPCuts& linked) {
  // One row is there from the start, so that rows.back() is valid even if the job doesn't begin
  // with an approach.
  std::vector<Row> rows(1);
  ForEachContour(linked, [&](const CContour& contour) {
    // Needs at least one point in each contour. The first one's flag stands for the whole contour.
    const bool isColliding = contour.points.front().isColliding;
    if (contour.linkType == cadcam::krTPLink::Approach) {
      // An approach in several contours still begins only one row, as the next needs cuts in the
      // last one. After rows of 3 and 2 cuts, the third has cutsBefore 5.
      if (const Row& last = rows.back(); !last.cuts.empty())
        rows.push_back({last.cutsBefore + last.cuts.size()});
      // One colliding contour is enough to spoil the way in, whatever the others of that approach
      // say.
      rows.back().hasWayIn &= !isColliding;
    } else if (contour.linkType == cadcam::krTPLink::Retract) {
      rows.back().hasWayOut &= !isColliding;
    } else if (!contour.linkType && !contour.sectionKind) {
      rows.back().cuts.push_back(&contour);
    }
  });
  return rows;
}

}  // namespace

// Without them others have other neighbours, and more stock round them.
bool krCartesianLinker::LinkReachableCuts(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress) {
  TPCuts left = cuts;
  // The first linked job, with all cuts, goes to the caller's cuts at once. It stays there if
  // later rounds leave nothing to link.
  TPCuts linked = cuts = LinkClearCuts(left, progress);
  for (bool hasLeftOut = false;; hasLeftOut = true) {
    const std::set<const CContour*> enclosed = FindEnclosedCuts(linked);
    if (enclosed.empty()) {
      cuts = std::move(linked);
      return hasLeftOut;
    }
    if (!enclosedPlace_) enclosedPlace_ = GetMiddleOfFirst(linked, enclosed);
    // Taken from the cuts without links: those in the linked copy belong to neighbours that may be
    // gone now.
    left = LeaveOut(left, enclosed);
    if (left.GetPassList().empty()) return false;
    linked = LinkClearCuts(left, progress);
  }
}

// Shortens the cuts as far as need be, and returns them with their links.
TPCuts krCartesianLinker::LinkClearCuts(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress) {
  constexpr double kShareOfClearing = 0.7;  // of the time, roughly
  // Shortens the caller's cuts in place, before they are copied and linked. IsBodyInStock asks the
  // clear_ that is set here, which counts the cuts of this round only.
  if (body_) {
    clear_ = body_->LeaveOutHits(
        cuts, *progress.CreateChild(L"krBodyInStock::LeaveOutHits", 0, 0, kShareOfClearing));
    // Gathered over all rounds: a later one may find nothing more to shorten.
    hasShortenedCuts_ |= clear_.isAnyLeftOut;
  }
  TPCuts linked = cuts;
  AddRealLinks(linked, progress);
  return linked;
}

// The parts are joined to one way, since flutes clear stock for the shank that follows: what the
// first part cuts must be gone for the next. With a body, LinkClearCuts has to have set clear_
// before.
bool krCartesianLinker::IsBodyInStock(const Contours& way) const {
  if (!body_) return false;
  CContour whole;
  for (const Contour& part : way)
    whole.points.insert(whole.points.end(), part->points.begin(), part->points.end());
  return clear_.meetsStock(whole, GetCutsDone());
}

// Cuts between which the tool stays down have no ways up of their own yet. Those that would take the place of
// an enclosed one are asked at once: else the whole job would be linked anew for each of them.
std::set<const CContour*> krCartesianLinker::FindEnclosedCuts(const TPCuts& linked) {
  const std::vector<Row> rows = FindRows(linked);
  const krLeadController& lead = params_.GetLinkParams().GetFirstEntry().GetLeadController();
  std::vector<std::vector<const CContour*>> enclosed(rows.size());
  // Each row writes to its own list only, so the threads need no lock for the results.
  misc::krParallelForEach({.chunkSize = 1}, rows, [&](const Row& row, size_t i) {
    auto& own = enclosed[i];
    size_t first = 0, end = row.cuts.size();
    // From the front, cuts are enclosed until one is touched or can be approached on its own. The
    // first isn't tried again, as its approach is the one that collided. If only the third of four
    // can be reached, the first two are listed.
    for (; !row.hasWayIn && first < end; ++first) {
      const CContour& cut = *row.cuts[first];
      SetCutsDone(row.cutsBefore + first);
      if (IsTouching(cut.points.front()) ||
          (first > 0 && !IsAnyColliding(BuildApproach(cut, cut.points.front(), lead).parts)))
        break;
      own.push_back(&cut);
    }
    // The same from the back, down to where the first loop stopped, so no cut is listed twice.
    for (; !row.hasWayOut && end > first; --end) {
      const CContour& cut = *row.cuts[end - 1];
      // On the way out the cut itself is done, on the way in it isn't. With 5 cuts before the row,
      // its second cut is asked with 6 for the approach and 7 for the retract.
      SetCutsDone(row.cutsBefore + end);
      if (IsTouching(cut.points.back()) ||
          (end < row.cuts.size() && !IsAnyColliding(BuildRetract(cut).parts)))
        break;
      own.push_back(&cut);
    }
  });
  std::set<const CContour*> all;
  for (const auto& some : enclosed) all.insert(some.begin(), some.end());
  return all;
}

double krCartesianLinker::GetGap(const CContour& from, const CContour& to) const {
  const auto getLine = [](const CContour& cut) {
    cadcam::kr3dPolyLine<double> line;
    for (const CIntersectionPoint& point : cut.points) line.AddPoint(point.position);
    return line;
  };
  return GetGapBetweenCuts(getLine(from), getLine(to));
}

// They turn evenly.
bool krCartesianLinker::IsTooSharp(const CContour& link) const {
  if (sharpTurn_ <= 0) return false;
  const CIntersectionPoint &from = link.points.front(), &to = link.points.back();
  // Measured half a diameter up the axis, so that a link that turns about a resting tip has a way,
  // too.
  const double way = Distance(Lift(from, toolDiameter_ / 2).position, Lift(to, toolDiameter_ / 2).position);
  const double turn = mathdef::GetAngle3d(Point(from.toolAxis), Point(to.toolAxis));
  // Up to shortWay_ the limit is sharpTurn_ itself; a way three times as long may turn three times
  // as far. With a blank, a sharp turn matters only if something stands in its way.
  return turn > sharpTurn_ * std::max(1.0, way / shortWay_) &&
         (!blank_ || standing_.IsInWay(link.points, GetCutsDone(), false));
}

krLayerLinker::Contour krCartesianLinker::ConvertToJob(const CContour& contour) const {
  const Contour result = misc::MakeAutoPointer<CContour>(contour);
  result->isConverted = true;
  return result;
}

CIntersectionPoint krCartesianLinker::Lift(const CIntersectionPoint& point, double height) const {
  CIntersectionPoint lifted = point;
  lifted.position += Point(point.toolAxis) * height;
  return lifted;
}

// A tool that leans over gains less height on its way.
double krCartesianLinker::GetMaterialHeight(const CIntersectionPoint& place) const {
  constexpr double kLeastRise = 0.1;  // flatter tools come from beside the material
  // For unit vectors the product is the cosine of the lean: at 60 degrees it is 0.5 and doubles
  // the height. The limit keeps it to ten times at most, also where the product is 0 or negative.
  return materialHeight_ / std::max(kLeastRise, static_cast<double>(place.toolAxis.Dot(place.normal)));
}

void krCartesianLinker::PrepareStock(const TPCuts& cuts) {
  // Needed with a blank as well: GetHeightInBlank takes its top from here.
  stock_ = {cuts, toolDiameter_ / 2, materialHeight_};
  progress_->CheckAbort();  // the next step takes seconds where fine tools clear a bar
  if (blank_) standing_ = {*blank_, tool_, cuts, isSolid_};
  // Where a cut's shank has run into it, its flutes mustn't follow in rapid motion.
  if (restOutline_) rest_ = {*restOutline_, tool_, cuts, [](const Point&) { return true; }};
}

double krCartesianLinker::GetStandingHeight(const std::function<CIntersectionPoint(double)>& getPlace,
                                            size_t cutsDone, double lowest, double highest) const {
  // Each source can only raise what those before it found. A rest height of 50 counts as 30 if
  // that is the highest asked for; with no source at all, the lowest comes back.
  double height = blank_ ? standing_.GetHeight(getPlace, cutsDone, lowest, highest) : lowest;
  if (getRestHeight_) height = std::max(height, std::min(highest, getRestHeight_(getPlace(0))));
  return restOutline_ ? rest_.GetHeight(getPlace, cutsDone, height, highest) : height;
}

double krCartesianLinker::GetUncutHeight(const CIntersectionPoint& place, size_t cutsDone,
                                         double lowest) const {
  const double height =
      blank_ ? GetHeightInBlank(place, cutsDone, lowest) : stock_.GetHeight(place, cutsDone, lowest);
  if (!restOutline_) return height;
  const auto goUp = [&](double above) { return Lift(place, above); };
  // The upper end is never below the height found so far, even if that is above the clearance
  // height.
  return rest_.GetHeight(goUp, cutsDone, height, std::max(height, GetClearanceHeight(place)));
}

// Flutes leave something above them, where only the shank has been.
// What stood above the highest layer has gone before, or the tool wouldn't have come here, unless it is
// solid.
double krCartesianLinker::GetHeightInBlank(const CIntersectionPoint& place, size_t cutsDone,
                                           double lowest) const {
  const auto goUp = [&](double above) { return Lift(place, above); };
  double height = lowest, top = std::max(lowest, stock_.GetTop(place) + materialHeight_);
  // Goes on upward while the piece reaches the top of the range. With a top of 15 and a diameter
  // of 10, a result of 15 leads to a look from 15 to 20; if that gives 17, the piece ends there.
  for (; top > height; top += toolDiameter_ / 2) {
    const double past = standing_.GetHeight(goUp, cutsDone, height, top);
    height = past;
    if (past < top) break;  // else it is still in the same piece
  }
  // Above that top only solid stock counts, and if there is some, it overrides the height found
  // below.
  const double pastSolid = standing_.GetSolidHeight(goUp, cutsDone, top, GetClearanceHeight(place));
  return pastSolid > top ? pastSolid : height;
}

krLayerLinker::Contour krCartesianLinker::BuildBlendSplineLink(const CContour& from,
                                                               const CContour& to) const {
  return ConvertToJob(BuildSmoothConnection(from.points.back(), Point(from.GetMoveDirUnit(false)),
                                            to.points.front(), Point(to.GetMoveDirUnit(true))));
}

krLayerLinker::Contours krCartesianLinker::BuildLeads(const CContour& cut, bool isLeadIn,
                                                      const krLeadController& lead) const {
  if (!lead.GetIsUsed()) return {};
  const krLeadParams& leadParams = GetLeadParams(lead, isLeadIn);
  const bool isVertical = leadParams.GetType() == krLeadParams::Type::VerticalTangArc;
  if (!isVertical && leadParams.GetType() != krLeadParams::Type::TangentialArc)
    throw krTpengineEx(0, L"This calculation leads in and out on tangential arcs only");

  const CIntersectionPoint& end = isLeadIn ? cut.points.front() : cut.points.back();
  const Point direction(cut.GetMoveDirUnit(isLeadIn));
  // Away from the surface.
  const Point normal(isVertical ? end.toolAxis : end.normal);
  // The part of the normal that is square to the cut, so that the arc is tangential to it.
  const Point up = normal - direction * normal.Dot(direction);
  // The diameter is given in percent of the tool's: 50 with a tool of 12 makes a radius of 3.
  const double radius = leadParams.GetArcDiaOverToolDia() / 100 * toolDiameter_ / 2;
  // No arc can be laid where the cut has no direction, runs along the normal, or the radius is
  // nothing.
  if (direction == Point() || up.Length() < 1e-6 || radius <= 0) return {};

  const double sweep = leadParams.GetArcSweep();
  const auto steps =
      static_cast<int>(cadcam::GetArcChordCount(params_.GetCutTolerance(), 30, radius, std::abs(sweep)));
  const Point back = isLeadIn ? -direction : direction;
  const auto makeArc = [&](const Point& side) {
    const Contour arc = misc::MakeAutoPointer<CContour>();
    arc->sectionKind = isLeadIn ? CContour::kLeadIn : CContour::kLeadOut;
    arc->leadValue = leadParams.GetFeedRatePercent() / 100;
    arc->isConverted = true;
    for (int i = 0; i <= steps; ++i) {
      // A lead-in runs backwards, to end on the cut: for 90 degrees in 3 steps it takes 90, 60, 30
      // and 0, a lead-out the reverse. At 0 the point is exactly the cut's end.
      const double angle = sweep * mathdef::kDegToRad * (isLeadIn ? steps - i : i) / steps;
      CIntersectionPoint point = end;
      point.position += back * (radius * std::sin(angle)) + side * (radius * (1 - std::cos(angle)));
      arc->AddTail(point);
    }
    return arc;
  };
  Contours arcs{makeArc(up.Normalized())};
  if (leadsToSides_ && !isVertical) {
    // First on the holder's side: what lies deeper than the cut may still stand.
    Point aside = direction.Cross(up).Normalized();
    // Turned so that the first of the two side arcs leans towards the holder, whichever way the
    // cut runs.
    if (aside.Dot(Point(end.toolAxis)) < 0) aside = -aside;
    arcs.push_back(makeArc(aside));
    arcs.push_back(makeArc(-aside));
  }
  return arcs;
}
